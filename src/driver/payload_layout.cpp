/*
 * Hands out the registers in which a thread's payload arrives, in the order in which the Place
 * methods are called, and marks the inputs that declarations ask for. Failures of constant pairs
 * gather in status_ until Finish, which places the declarations only if all went well.
 */
#include "driver/payload_layout.h"

#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "translate/payload_registers.h"

namespace OXA {

void CPayloadLayout::PlaceDriverValues(PayloadKind kind, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
        Place({kind, i});
    // AlignConstants needs this count, so driver values have to be placed before it runs.
    driverValues += count;
}

void CPayloadLayout::PlaceConstants(PayloadKind kind)
{
    const CShaderFiniteDecl& constants = *program_.constantRegisters;
    // Constants go in pairs, and one declared half brings the other: declaring only 3 places 2 and
    // 3.
    for (uint32_t i = 0; constants.GetCount() != 0 && i <= constants.GetMaxNumber(); i += 2)
        if (constants.IsDeclared(i) || constants.IsDeclared(i + 1))
            PlaceConstantPair(kind, i);

    // All kernels of a shader get those that one of them asked for.
    if (program_.promotedConstants.count != 0)
        PlaceConstantPair(kind, program_.promotedConstants.firstRegister);
}

void CPayloadLayout::PlaceConstantPair(PayloadKind kind, uint32_t first)
{
    const uint32_t reg = context_.ReserveRegisters(unit_);
    Merge(status_, context_.PlaceItem({kind, first}, reg));
    // With a unit of 1 both constants share the register; with 2 the second gets the next one.
    Merge(status_, context_.PlaceItem({kind, first + 1}, reg + unit_ - 1));
    ++constantPairs;
}

void CPayloadLayout::AlignConstants()
{
    // Makes the sum even with an empty pair that counts as a constant: 3 driver values and 2 pairs
    // become 3 and 3.
    if ((driverValues + constantPairs) % 2 == 0)
        return;
    context_.ReserveRegisters(unit_);
    ++constantPairs;
}

void CPayloadLayout::PlacePreparedValues(const SShaderInputDescriptor& bindings)
{
    const SPreparedPayload payload = MeasurePreparedPayload(bindings);
    const auto place = [&](PayloadKind kind, uint32_t blocks) {
        // A block takes as many vec4 items as the unit has registers, so the index runs over
        // items, not blocks.
        for (uint32_t i = 0; i < blocks * unit_; ++i)
            PlaceVec4(PreparedItem(kind, i, unit_ == 2));
    };
    place(PayloadKind::Prepared96, payload.constants);
    place(PayloadKind::Prepared97, payload.descriptors);
    place(PayloadKind::Prepared98, payload.samplerTables);
    place(PayloadKind::Prepared99, payload.driverConstants);
    if (payload.hasSampleInfo)
        Place({PayloadKind::SampleInfo});
    if (payload.hasUnpackSelect)
        Place({PayloadKind::UnpackSelect});
}

ErrorCode CPayloadLayout::Finish(CRegisterClasses* classes)
{
    // After a failure no declarations are placed, and the stored status is returned.
    return Ok(status_) ? context_.PlaceDeclarations(classes) : status_;
}

void MarkDeclaredInputs(const CTranslationContext& context, SCompileFindings& findings)
{
    constexpr uint32_t kAllChannels = 0xF;
    for (const CIRInstruction& ir : context.Declarations()) {
        const auto& declared = As<CIRPayloadDeclaration>(ir);
        const uint32_t reg = declared.index;
        if (declared.payloadKind == PayloadKind::VertexInput) {
            // A run holds all inputs from the first one on, for programs that index them.
            const uint32_t end = ir.Destination(0).span > 1 ? SCompileFindings::kInputs : reg + 1;
            for (uint32_t input = reg; input < end; ++input)
                findings.MarkInput(input, kAllChannels, kAllChannels);
        } else if (declared.payloadKind == PayloadKind::ScalarVertexInput) {
            // The argument counts channels across registers, so its remainder picks one: 6 gives
            // channel 2, mask 0b0100.
            const uint32_t channel = 1u << declared.argument % kChannelCount;
            findings.MarkInput(reg, channel, channel);
        } else if (declared.payloadKind == PayloadKind::PixelAttribute && reg < SCompileFindings::kInputs) {
            // Channels arrive in pairs.
            const uint32_t pair = declared.argument % kChannelCount < 2 ? 0b0011 : 0b1100;
            // The cast relies on pixel attributes being declared in pixel contexts only. The first
            // mask has the whole pair that arrives, the second just what is read: pair 0b1100 with
            // 0b0101 read gives 0b0100.
            const auto& pixel = static_cast<const CPixelTranslationContext&>(context);
            findings.MarkInput(reg, pair, pair & pixel.inputChannelsRead[reg]);
        }
    }
}

} // namespace OXA
