/*
 * Creates the translator of the vertex stage and decides which wishes of the client's state take
 * effect. Each of the three tests joins a flag of the state with a condition on the hardware, the
 * program or the generation, so a flag alone turns nothing on.
 */
#include "translate/stage/vertex/translator.h"

#include "il/il_state.h"
#include "ir/program/vec4_contexts.h"
#include "shader/vertex_compile_state.h"
#include "translate/payload_registers.h"
#include "translate/vec4/translator.h"

namespace OXA {
RefPtr<CVertexShaderTranslator> CVertexShaderTranslator::Create(const STranslationSetup& setup,
                                                                const SVertexCompileState& state)
{
    return Initialized(MakeRef<CVertexShaderTranslator>(setup, state));
}

// The cast is unchecked: the setup must come with a CVertexTranslationContext.
CVertexShaderTranslator::CVertexShaderTranslator(const STranslationSetup& setup,
                                                 const SVertexCompileState& state)
    : CVec4StageTranslator(setup, state), context_(static_cast<CVertexTranslationContext&>(setup.context))
{
}

bool CVertexShaderTranslator::FixesInputs() const
{
    return state_.fixesInputs && setup.hardware.Has(Workaround::VertexFormatFixUp);
}

bool CVertexShaderTranslator::AddsVertexId() const
{
    return state_.addsVertexId && setup.program->vertexId.isDeclared;
}

// The threads of later generations don't bring what it takes.
bool CVertexShaderTranslator::WritesExtraPosition() const
{
    return state_.writesExtraPosition && setup.generation <= Generation::FamB;
}

} // namespace OXA
