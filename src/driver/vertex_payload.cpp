// What a vertex thread brings, in the order in which the hardware delivers it: the header,
// what the client's driver computed, constants, and the inputs of both vertices.
#include "device/compiler.h"
#include "driver/payload_layout.h"
#include "driver/vertex_driver.h"
#include "shader/shader.h"
#include "shader/vertex_compile_state.h"

#include <bit>

namespace OXA {
namespace {

// Rounds up: 5 registers take 3 pairs, and none take 0.
constexpr uint32_t PairsFor(uint32_t registers) { return (registers + 1) / 2; }

} // namespace

// Each call on the payload places the next part, so the order of the calls is the layout of the
// registers. The sizes for the output record are noted along the way.
ErrorCode CVertexCompileDriver::LayoutPayloadRegisters(CTranslationContext& context,
                                                       CRegisterClasses* classes)
{
    constexpr uint32_t kVertexHeader = 2;   // registers in front of a vertex's outputs
    constexpr uint32_t kPlaneDistances = 2; // further ones
    constexpr uint32_t kMatrixRegisters = 2;
    const SHardwareFlags& hardware = compiler_.flags;
    const Generation generation = GenerationOf(compiler_.platform);

    CPayloadLayout payload(context, program_);
    payload.Place({PayloadKind::ThreadHeader});
    // Has to be read right here, while the base stands just behind the header; the next part
    // placed would move it.
    payloadStart = context.registers.base;

    // One register serves up to 32 inputs; the 33rd calls for a second.
    if (state_.fixesInputs && hardware.Has(Workaround::VertexFormatFixUp))
        payload.PlaceDriverValues(PayloadKind::VertexFixUp, program_.inputs->GetCount() > 32 ? 2 : 1);
    // The mask has a bit for each plane, and two planes share a register: 0b10110 has three planes
    // and takes 2 registers.
    payload.PlaceDriverValues(PayloadKind::VertexClipPlanes, PairsFor(std::popcount(state_.clipPlanes)));
    // The condition serves as the count: one register or none.
    payload.PlaceDriverValues(PayloadKind::VertexId, state_.addsVertexId && program_.vertexId.isDeclared);
    payload.PlaceDriverValues(PayloadKind::VertexTransform, state_.transformsPosition ? kMatrixRegisters : 0);
    payload.PlaceDriverValues(PayloadKind::VertexPlanePosition,
                              state_.transformsForPlanes ? kMatrixRegisters : 0);
    if (generation <= Generation::FamB) {
        payload.PlaceDriverValues(PayloadKind::VertexExtraPosition, state_.writesExtraPosition);
        payload.PlaceDriverValues(PayloadKind::VertexSecondExtraPosition, state_.flipsExtraPosition);
    }
    payload.PlaceConstants(PayloadKind::VertexConstants);
    if (hardware.Has(Workaround::EvenConstantRegisters))
        payload.AlignConstants();
    payload.PlacePreparedValues(shader_.bindings);

    const uint32_t inputs = PlaceInputs(context, payload);
    inputReadLength = PairsFor(inputs);
    const uint32_t outputs =
        program_.CountLeavingOutputs() + kVertexHeader + (program_.hasClipOutputs ? kPlaneDistances : 0);
    // Outputs replace the inputs in the same entry, so the larger side sets its size. Five outputs
    // with clip distances make 5 + 2 + 2 = 9 registers or 5 pairs; 12 inputs would raise that to
    // 6.
    entrySize = std::max(PairsFor(outputs), inputReadLength);
    headerPairs = program_.hasClipOutputs ? 2 : 1;
    outputPairs = PairsFor(program_.CountLeavingOutputs());
    return payload.Finish(classes);
}

// The hardware delivers pairs, and at least one.
uint32_t CVertexCompileDriver::PlaceInputs(CTranslationContext& context, CPayloadLayout& payload)
{
    MarkDeclaredInputs(context, findings);
    // Pruning whole inputs works for all generations. Pruning channels drops unread inputs only
    // from FamC on.
    const bool leavesOut =
        options_[CompileOption::PruneInputs] ||
        (GenerationOf(compiler_.platform) >= Generation::FamC && options_[CompileOption::PruneInputChannels]);
    const CShaderInputDecl& declared = *program_.inputs;
    constexpr uint32_t kAllChannels = 0xF;
    uint32_t inputs = 0;
    for (uint32_t reg = 0; reg <= declared.GetMaxNumber(); ++reg) {
        // An input that is left out leaves no gap: the next one takes its place.
        if (!declared.IsDeclared(reg) || (leavesOut && !findings.ReadsInput(reg)))
            continue;
        payload.Place({PayloadKind::VertexInput, reg});
        findings.MarkInput(reg, kAllChannels, 0);
        ++inputs;
    }
    // Three inputs give 4 registers, and none give 2. The surplus is reserved below, because the
    // hardware fills those registers too.
    const uint32_t delivered = std::max(2 * PairsFor(inputs), 2u);
    context.ReserveRegisters(delivered - inputs);
    return delivered;
}

} // namespace OXA
