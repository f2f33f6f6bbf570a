/*
 * Removes conversions between full and half floats next to messages by letting the message carry
 * halves itself. A sample returns halves if all that is read of its texel gets converted to them;
 * a render target write takes halves if its colours were converted from them or are constants that
 * fit. Either way it is all or nothing for one message. HasOnlyHalves leaves the splits and
 * conversions it has found in splits_ and conversions_, which ReturnHalves then rewrites.
 */
#include "passes/transform/half_messages.h"

#include "ir/classes/message/render_target_write.h"
#include "ir/classes/message/sampling.h"
#include "ir/constants.h"
#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"

namespace OXA {
namespace {

bool IsDenseHalf(const SIROperand& operand) { return operand.packing == Packing::Word && operand.halfStride; }

// Of a float, which is read as it is.
bool IsConversion(const CIRInstruction& ir)
{
    return ir.opcode == IROpcode::ScalarMove && !ir.IsPredicated() && ir.TiedSourceCount() == 0 &&
           ir.AllDestinationCount() == 1 && ir.Destination(0).type == IRDataType::F32 &&
           !ir.Destination(0).saturate && ReadsPlainRegister(ir.Source(0));
}

bool ConvertsToHalf(const CIRInstruction& ir)
{
    return IsConversion(ir) && IsDenseHalf(ir.Destination(0)) && !ir.Source(0).IsPacked();
}

bool ConvertsFromHalf(const CIRInstruction& ir)
{
    return IsConversion(ir) && IsDenseHalf(ir.Source(0)) && !ir.Destination(0).IsPacked();
}

void MakeDenseHalf(SIROperand& operand, uint32_t registers)
{
    operand.packing = Packing::Word;
    operand.halfStride = true;
    operand.span = static_cast<uint8_t>(registers);
}

} // namespace

bool CHalfMessagesPass::Visit(CIRInstruction& ir)
{
    if (ir.kind == IRKind::RenderTargetWrite)
        return WriteHalves(static_cast<CIRRenderTargetWrite&>(ir));
    return ir.kind == IRKind::Sample && ReturnHalves(static_cast<CIRSample&>(ir));
}

// --- Texels

// Whether all that the program reads of a texel becomes halves.
bool CHalfMessagesPass::HasOnlyHalves(const CIRSample& sample)
{
    splits_.Clear();
    conversions_.Clear();
    for (CIRInstruction& split : chains.UsersOf(sample.Destination(0).reg)) {
        // Any other reader of the texel, or a split of only a part of it, would still expect full
        // floats once the layout changes, so one such user rules the sample out.
        if (split.opcode != IROpcode::RegisterSplit || !RunOnSameChannels(split, sample) ||
            split.Source(0).span != sample.Destination(0).span || !Check(splits_.PushBack(&split)))
            return false;
        for (const SIRDestination& component : split.Destinations())
            for (CIRInstruction& reader : chains.UsersOf(component.IsRegister() ? component.reg : 0))
                if (!ConvertsToHalf(reader) || !RunOnSameChannels(reader, sample) ||
                    !Check(conversions_.PushBack(&reader)))
                    return false;
    }
    // Without a conversion there is nothing to save.
    return !conversions_.Empty();
}

bool CHalfMessagesPass::ReturnHalves(CIRSample& sample)
{
    SIRDestination& texel = sample.Destination(0);
    // All checks come before the first change. HasOnlyHalves stands last, as it walks all the
    // readers and fills the lists used below.
    if (!sample.home.HasPackedHalves() || sample.GetResultChannels() == 0 || sample.IsPredicated() ||
        sample.sampling.status != Sampling::Status::None || !texel.IsRegister() || sample.ReturnsHalves() ||
        !HasOnlyHalves(sample))
        return false;
    MakeDenseHalf(texel, 1);
    // The response is measured once the texel is marked as halves; the span of 1 from the line
    // above is replaced at once.
    texel.span = static_cast<uint8_t>(sample.ResponseRegisters());
    for (CIRInstruction* split : splits_) {
        MakeDenseHalf(split->Source(0), texel.span);
        for (SIRDestination& component : split->Destinations())
            if (component.IsRegister()) {
                MakeDenseHalf(component, 1);
                // A half has the type F32 as well, and only its packing sets it apart, which is
                // also how IsConversion and IsDenseHalf know it.
                component.type = IRDataType::F32;
            }
    }
    for (CIRInstruction* conversion : conversions_) {
        // Both registers are noted before the conversion is removed. Readers of its result then
        // read the component, which now has that same layout.
        const uint32_t component = conversion->Source(0).reg, half = conversion->Destination(0).reg;
        Remove(*conversion);
        if (!Rename(half, component))
            return false;
    }
    return true;
}

// --- Colours

bool CHalfMessagesPass::WriteHalves(CIRRenderTargetWrite& write)
{
    bool hasHalves = false;
    for (uint32_t i = 0; i < write.GetRegularSourceCount(); ++i) {
        if (!write.MayBeHalf(i))
            continue;
        const SIRSource& color = write.Source(i);
        const CIRInstruction* conversion = color.elementSelected ? nullptr : DefinitionOf(color);
        // A colour that was converted must have been so on the channels of the write. One without
        // a definition to follow must be a constant that fits, so a selected element of a register
        // fails here.
        if (conversion ? !ConvertsFromHalf(*conversion) || conversion->width != write.width ||
                             conversion->channelGroup != write.channelGroup
                       : !color.isImmediate || !FitsHalf(color.Immediate()))
            return false;
        hasHalves |= conversion != nullptr;
    }
    // Constants alone save no conversion, so at least one colour must come from one.
    if (!hasHalves || write.access.hasHalves)
        return false;
    RefPtr<CIRInstruction> smaller = write.WithHalves();
    for (uint32_t i = 0; smaller && i < write.GetRegularSourceCount(); ++i)
        if (const CIRInstruction* conversion = write.MayBeHalf(i) ? DefinitionOf(write.Source(i)) : nullptr)
            static_cast<SIROperand&>(smaller->Source(i)) = conversion->Source(0); // with the signs
    return Replace(write, std::move(smaller));
}

} // namespace OXA
