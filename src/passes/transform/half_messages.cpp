#include "passes/transform/half_messages.h"

#include "ir/classes/message/sampling.h"
#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"

namespace OXA {
namespace {

bool IsDenseHalf(const SIROperand& operand) { return operand.packing == Packing::Word && operand.halfStride; }

// Of a float, which is read as it is.
bool ConvertsToHalf(const CIRInstruction& ir)
{
    return ir.opcode == IROpcode::ScalarMove && !ir.IsPredicated() && ir.TiedSourceCount() == 0 &&
           ir.AllDestinationCount() == 1 && ir.Destination(0).type == IRDataType::F32 &&
           IsDenseHalf(ir.Destination(0)) && !ir.Destination(0).saturate && ReadsPlainDwords(ir.Source(0));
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
    return ir.kind == IRKind::Sample && ReturnHalves(static_cast<CIRSample&>(ir));
}

// --- Texels

// Whether all that the program reads of a texel becomes halves.
bool CHalfMessagesPass::HasOnlyHalves(const CIRSample& sample)
{
    splits_.Clear();
    conversions_.Clear();
    for (CIRInstruction& split : chains.UsersOf(sample.Destination(0).reg)) {
        if (split.opcode != IROpcode::RegisterSplit || !RunOnSameChannels(split, sample) ||
            split.Source(0).span != sample.Destination(0).span || !Check(splits_.PushBack(&split)))
            return false;
        for (const SIRDestination& component : split.Destinations())
            for (CIRInstruction& reader : chains.UsersOf(component.IsRegister() ? component.reg : 0))
                if (!ConvertsToHalf(reader) || !RunOnSameChannels(reader, sample) ||
                    !Check(conversions_.PushBack(&reader)))
                    return false;
    }
    return !conversions_.Empty();
}

bool CHalfMessagesPass::ReturnHalves(CIRSample& sample)
{
    SIRDestination& texel = sample.Destination(0);
    if (!sample.home.HasPackedHalves() || sample.GetResultChannels() == 0 || sample.IsPredicated() ||
        sample.sampling.status != Sampling::Status::None || !texel.IsRegister() || sample.ReturnsHalves() ||
        !HasOnlyHalves(sample))
        return false;
    MakeDenseHalf(texel, 1);
    texel.span = static_cast<uint8_t>(sample.ResponseRegisters());
    for (CIRInstruction* split : splits_) {
        MakeDenseHalf(split->Source(0), texel.span);
        for (SIRDestination& component : split->Destinations())
            if (component.IsRegister()) {
                MakeDenseHalf(component, 1);
                component.type = IRDataType::F32;
            }
    }
    for (CIRInstruction* conversion : conversions_) {
        const uint32_t component = conversion->Source(0).reg, half = conversion->Destination(0).reg;
        Remove(*conversion);
        if (!Rename(half, component))
            return false;
    }
    return true;
}

} // namespace OXA
