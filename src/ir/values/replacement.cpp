#include "ir/values/replacement.h"

#include "ir/classes/factories.h"

#include <algorithm>

namespace OXA {

void RunLike(CIRInstruction& ir, const CIRInstruction& other)
{
    ir.channelGroup = other.channelGroup;
    ir.precise = other.precise;
    ir.secondHalf = other.secondHalf;
    ir.noMask = other.noMask;
    ir.sourceIndex = other.sourceIndex;
}

RefPtr<CIRInstruction> CreateReplacement(const CIRInstruction& old, IROpcode opcode, uint32_t destination)
{
    const SIRDestination& written = old.Destination(destination);
    RefPtr<CIRInstruction> replacement = CreateInstruction(
        old.home, opcode, old.width, {.registers = written.span, .predicated = old.IsPredicated()});
    if (!replacement)
        return {};
    RunLike(*replacement, old);
    replacement->uniformity = old.uniformity;
    replacement->narrowingClass = old.narrowingClass;
    replacement->widthPlan = old.widthPlan;

    SIRDestination& result = replacement->Destination(0);
    const IRDataType type = result.type;
    result = written;
    result.type = type;

    const uint32_t flags = std::min(replacement->ExtraSourceCount(), old.ExtraSourceCount());
    for (uint32_t i = 0; i < flags; ++i)
        replacement->ExtraSource(i) = old.ExtraSource(i);
    replacement->SetPredicateInverse(old.GetPredicateInverse(), replacement->SourceCount());

    if (destination < old.TiedSourceCount() && old.TiedSource(destination).IsRegister()) {
        replacement->AppendTiedSource(1);
        replacement->TiedSource(0) = old.TiedSource(destination);
    }
    return replacement;
}

IRDataType TypeOfCopy(const CIRInstruction& reader, uint32_t index)
{
    const IRDataType type = reader.GetSourceDataType(index);
    if (IsFloat(type))
        return IRDataType::F32;
    // A move of 32 bits may change the sign, but must widen a narrow value as its reader did.
    const SIRSource& source = reader.Source(index);
    const bool isUnsigned = (source.IsPacked() || source.elementScaled) && !IsSigned(type);
    return isUnsigned ? IRDataType::U32 : IRDataType::S32;
}

} // namespace OXA
