// Compiles vertex shaders on the vec4 path, where a thread works on two vertices. The scalar path has a
// driver of its own: see scalar_vertex_driver.h.
#pragma once

#include "driver/compile_driver.h"

namespace OXA {

class CPayloadLayout;
struct SVertexCompileState;

class CVertexCompileDriver : public CCompileDriver
{
public:
    // Compiles, on the path that suits the shader. Empty when that fails. The state outlives the driver.
    static RefPtr<CVertexCompileDriver> Create(CShader& shader, const SVertexCompileState& state);
    CVertexCompileDriver(CShader& shader, const SVertexCompileState& state);
    ErrorCode Initialize();

    // --- In registers, for the output record.
    uint32_t payloadStart = 0;    // behind the thread's header
    uint32_t inputReadLength = 0; // counts pairs
    uint32_t headerPairs = 0;     // of a vertex, in front of its outputs
    uint32_t outputPairs = 0;
    bool fetchesInputs = false; // from the data of its stage: they don't fit into the payload
    bool isScalar = false;
    uint32_t entrySize = 0; // of a vertex between the stages, in pairs: it comes and leaves in the same place

    ErrorCode LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes) override;

protected:
    RefPtr<CTranslationContext> CreateContext() override;
    RefPtr<CILTranslator> CreateTranslator(CTranslationContext& context) override;

    const SVertexCompileState& state_;

private:
    uint32_t PlaceInputs(CTranslationContext& context, CPayloadLayout& payload);
};

} // namespace OXA
