/*
 * Settles what the steps of the vertex stage ask before they emit: whether a wish of the client's
 * state applies, and which channels of an input may be converted. The payload is declared by the
 * same tests as the code that reads it, so the two agree.
 */
#include "translate/stage/vertex/vec4_translator.h"

#include "il/il_state.h"
#include "ir/program/vec4_contexts.h"
#include "shader/vertex_compile_state.h"
#include "translate/payload_registers.h"
#include "translate/vec4/translator.h"

namespace OXA {
CVec4VertexShaderTranslator::CVec4VertexShaderTranslator(const STranslationSetup& setup,
                                                         const SVertexCompileState& state)
    : CVec4StageTranslator(setup, state), context_(static_cast<CVec4VertexTranslationContext&>(setup.context))
{
}

bool CVec4VertexShaderTranslator::FixesInputs() const
{
    return state_.fixesInputs && setup.hardware.Has(Workaround::VertexFormatFixUp);
}

bool CVec4VertexShaderTranslator::AddsVertexId() const
{
    return state_.addsVertexId && setup.program->vertexId.isDeclared;
}

// The threads of later generations don't bring what it takes.
bool CVec4VertexShaderTranslator::WritesExtraPosition() const
{
    return state_.writesExtraPosition && setup.generation <= Generation::FamB;
}

uint8_t CVec4VertexShaderTranslator::SentChannels(uint32_t input) const
{
    uint32_t ids = 0;
    for (const SSystemValueInput& id : {setup.program->vertexId, setup.program->instanceId})
        if (id.isDeclared && id.reg == input)
            ids |= static_cast<uint32_t>(id.channels);
    // With the vertex ID in x and the instance ID in y of this input, ids is 0b0011 and 0b1100 is
    // left.
    return static_cast<uint8_t>(kAllComponents & ~ids);
}

} // namespace OXA
