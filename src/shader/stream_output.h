// What a Direct3D geometry shader streams into buffers, with the signatures of the shader that it belongs to.
#pragma once

#include "il/declarations_in_out.h"
#include "il/owned_declaration.h"
#include "support/arrays.h"
#include "support/compile_input.h"

namespace OXA {

// Some channels of an output register, or a gap in a buffer.
struct SStreamOutputEntry
{
    static constexpr uint32_t kGap = 0xFFFFFFFF;

    uint32_t buffer = 0;
    uint32_t reg = 0;
    SHADER_MASK channels = SHADER_MASK::None;
    uint32_t stream = 0;
};

class CShaderSignature : public RefCounted
{
public:
    static constexpr uint32_t kBuffers = 4;
    static constexpr uint32_t kInputs = 204;
    static constexpr uint32_t kOutputs = 34;

    static RefPtr<CShaderSignature> Create(const SShaderInputDescriptor& bindings, uint32_t entryCount);
    explicit CShaderSignature(const SShaderInputDescriptor& bindings) : bindings(bindings) {}
    ErrorCode Initialize(uint32_t entryCount);

    const SShaderInputDescriptor bindings;
    uint32_t strides[kBuffers] = {};
    uint32_t strideCount = 0;

    // Fails for an entry beyond the count, and for a buffer that there isn't.
    ErrorCode SetEntry(uint32_t index, const SStreamOutputEntry& entry);
    void DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels);
    void DeclareOutput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels);

    const Array<SStreamOutputEntry>& Entries() const { return entries_; }
    bool IsBufferUsed(uint32_t buffer) const { return usedBuffers_ >> buffer & 1; }
    const CShaderInputDecl& Inputs() const { return *inputs_; }
    const CShaderInOutDecl& Outputs() const { return *outputs_; }
    bool ReadsPrimitiveId() const { return readsPrimitiveId_; }

private:
    Array<SStreamOutputEntry> entries_;
    uint32_t usedBuffers_ = 0;
    OwnedDeclaration<CShaderInputDecl> inputs_;
    OwnedDeclaration<CShaderInOutDecl> outputs_;
    bool readsPrimitiveId_ = false;
};

} // namespace OXA
