// Where a shader of one stage finds its resources, as the client laid them out.
#pragma once

#include "client_types.h"
#include "support/arrays.h"
#include "support/ref_ptr.h"

#include <algorithm>

namespace OXA {

// Registers from `first` on. Those that have no end go up to the last register that there is.
struct SRegisterRun
{
    uint32_t first;
    uint32_t count;

    bool Has(uint32_t reg) const { return reg >= first && reg - first < count; }
    uint32_t Last() const { return first + std::min(count - 1, UINT32_MAX - first); }
};

// Registers of a space that a descriptor table or a root descriptor serves.
struct SBindingRecord
{
    enum class Kind : uint32_t
    {
        Empty = 0,
        TableRange = 2,
        RootDescriptor = 3,
    };

    Kind kind = Kind::Empty;
    uint32_t firstRegister = 0;
    uint32_t space = 0;
    uint32_t count = 0;       // of a range; a root descriptor has its slot number here
    uint32_t tableOffset = 0; // binding-table index of the range's first register

    SRegisterRun Registers() const { return {firstRegister, kind == Kind::TableRange ? count : 1}; }
    bool Covers(uint32_t reg, uint32_t inSpace) const
    {
        return kind != Kind::Empty && space == inSpace && Registers().Has(reg);
    }
};

struct SSamplerRange
{
    static constexpr uint32_t kAppend = 0xFFFFFFFF; // follows the range before it in the table

    uint32_t table = 0;
    uint32_t firstRegister = 0;
    uint32_t space = 0;
    uint32_t count = 0;
    uint32_t tableOffset = 0;

    SRegisterRun Registers() const { return {firstRegister, count}; }
    bool Covers(uint32_t reg, uint32_t inSpace) const { return space == inSpace && Registers().Has(reg); }
};

struct SStaticSampler
{
    uint32_t reg = 0;
    uint32_t space = 0;
    uint32_t index = 0; // in the root signature
};

// Constants that the client writes straight into the thread's payload.
struct SRootConstants
{
    uint32_t reg = 0;
    uint32_t space = 0;
    uint32_t count = 0;
    uint32_t block = 0; // payload register of 8 dwords
    uint32_t dword = 0; // within it
};

// A block of the constant payload, in bytes; size 0 when the shader has none.
struct SConstantBlock
{
    uint32_t offset = 0;
    uint32_t size = 0;
};

// What a Direct3D 12 pipeline says about one of its stages. The front end fills it before the
// compile, which only reads it.
class CCompilerInput : public RefCounted
{
public:
    static constexpr uint32_t kUnset = 0xFFFFFFFF;
    static constexpr uint32_t kBlockDwords = 8;
    static constexpr uint32_t kConstantBlocks = 3;
    static constexpr uint32_t kSamplerBytes = 64; // of a place in a table of samplers

    SStageBindingLayout layout = {};
    SHADER_TYPE stage = static_cast<SHADER_TYPE>(kShaderTypeCount); // none yet

    // Dwords of the payload that a root descriptor and a pointer to a sampler table take.
    uint32_t rootDescriptorDwords = 1;
    uint32_t samplerTableDwords = 1;

    uint32_t renderTargets = 0; // that have a place in the binding table

    Array<SBindingRecord> constantBuffers;
    Array<SBindingRecord> resources;
    Array<SBindingRecord> uavs;
    Array<SSamplerRange> samplers;
    Array<SStaticSampler> staticSamplers;
    Array<SRootConstants> rootConstants;
    uint32_t rootConstantBlocks = 0;

    // The binding table's first entry for a buffer with constants of the driver.
    uint32_t firstDriverConstantBuffer = kUnset;
    // Where the first two constant blocks begin in the payload, and which of the three there are.
    uint32_t constantBlockOffsets[2] = {kUnset, kUnset};
    bool hasConstantBlock[kConstantBlocks] = {};

    // Constants reach the thread in registers. Otherwise all of them lie in buffers.
    bool constantsInRegisters = false;
    uint32_t computeOffsets[5] = {}; // of what the thread finds there, in blocks; none: all 0

    uint32_t CountRootDescriptors() const;
    const SRootConstants* FindRootConstants(uint32_t reg, uint32_t space) const;
    // Compute always has the first block, at the payload's start.
    SConstantBlock GetConstantBlock(uint32_t index) const;
    bool ReadsPayloadConstants() const;
};

// The description of one stage that a shader object carries.
struct SShaderInputDescriptor
{
    // By the fixed ranges of the client's layout, or by the pipeline's own description. With
    // neither the shader can't use resources.
    bool hasLayout = false;
    SStageBindingLayout layout = {};
    RefPtr<CCompilerInput> input = {};

    bool IsPresent() const { return hasLayout || input; }
    const SStageBindingLayout& Layout() const { return input ? input->layout : layout; }
    bool HasConstantsInRegisters() const { return input && input->constantsInRegisters; }
};

} // namespace OXA
