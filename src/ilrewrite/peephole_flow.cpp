// Rules for branches and loops.
#include "ilrewrite/constants.h"
#include "ilrewrite/peephole.h"
#include "ilrewrite/registers.h"

#include <algorithm>

namespace OXA {
namespace {

// In every channel.
bool AlwaysHolds(const CShaderInstruction& il)
{
    const SShaderSourceRegisterToken& a = il.GetSourceRegister(0);
    const SShaderSourceRegisterToken& b = il.GetSourceRegister(1);
    if (a.kind != ILRegister::Immediate || b.kind != ILRegister::Immediate)
        return false;
    const auto value = [&](uint32_t s, uint32_t c) {
        return il.GetSourceImmediateValue(s, il.GetSourceRegister(s).number == 1 ? 0 : c);
    };
    for (uint32_t c = 0; c < std::max(a.number, b.number); ++c)
        if (!DecideComparison(il.GetHeader().comparison, GetOpcodeSourceDataType(il.GetHeader(), 0),
                              value(0, c), value(1, c))
                 .value_or(false))
            return false;
    return true;
}

bool AlwaysDiscards(const CShaderInstruction& il)
{
    if (il.GetHeader().hasPredicate)
        return false;
    switch (il.GetHeader().opcode) {
    case ILOpcode::DiscardCompareFloat:
    case ILOpcode::DiscardCompareInt:
    case ILOpcode::DiscardCompareUInt:
        return AlwaysHolds(il);
    case ILOpcode::Discard:
        return il.GetSourceRegister(0).kind == ILRegister::Immediate &&
               PassesTest(il.GetHeader().test, il.GetSourceImmediateValue(0, 0));
    default:
        return false;
    }
}

// A select that writes one component of a temporary and has a value known for all but its first source.
bool ChoosesBetweenConstants(const CShaderInstruction& il)
{
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(0);
    for (uint32_t s : {1u, 2u, 3u})
        if (il.GetSourceRegister(s).kind != ILRegister::Immediate)
            return false;
    return token.kind == ILRegister::Temporary && token.writeMask == SShaderWriteMask::X &&
           !token.hasIndirect && !token.hasIndirectOffset && !il.GetHeader().hasPredicate;
}

bool ReadsFirstComponent(const SShaderSourceRegisterToken& token, uint32_t temporary)
{
    return token.kind == ILRegister::Temporary && token.number == temporary &&
           SourceTokenHasNoModifiers(token) && token.Selector(0) == 0;
}

} // namespace

// if (c) discard always;  ->  discard if c
uint32_t PeepholeRewriter::DiscardUnderIf(CILEmitter& emit)
{
    if (!Is(2, ILOpcode::EndIf) || !AlwaysDiscards(At(1)))
        return 0;
    emit.Op(Testing(ILOpcode::Discard, At(0).GetHeader().test)).SrcOf(At(0), 0);
    return 3;
}

// if (c) break;  ->  break if c
uint32_t PeepholeRewriter::BreakUnderIf(CILEmitter& emit)
{
    if (!Is(1, ILOpcode::Break) || !Is(2, ILOpcode::EndIf))
        return 0;
    emit.Op(Testing(ILOpcode::BreakConditional, At(0).GetHeader().test)).SrcOf(At(0), 0);
    return 3;
}

// Nothing runs between a continue and what follows it, and the end of the loop continues anyway.
uint32_t PeepholeRewriter::MergeContinues(CILEmitter& emit)
{
    uint32_t count = 0;
    while (Is(count, ILOpcode::Continue))
        ++count;
    if (count > 1 && !Is(count, ILOpcode::EndLoop))
        emit.Move(*program_, at_);
    return count > 1 || Is(count, ILOpcode::EndLoop) ? count : 0;
}

// continue if c; break;  ->  break if not c, at the end of a loop. A break under the opposite condition
// leaves the continue nothing to do there.
uint32_t PeepholeRewriter::ContinueBeforeBreak(CILEmitter& emit)
{
    if (!Is(2, ILOpcode::EndLoop))
        return 0;
    const CShaderInstruction& proceed = At(0);
    const ILTest opposite = Opposite(proceed.GetHeader().test);
    if (Is(1, ILOpcode::Break)) {
        emit.Op(Testing(ILOpcode::BreakConditional, opposite)).SrcOf(proceed, 0);
        return 2;
    }
    return Is(1, ILOpcode::BreakConditional) && At(1).GetHeader().test == opposite &&
           IsSameSource(proceed, 0, At(1), 0);
}

// At the head of a loop:  t = a < 5 ? 1 : 0; u = t == 0 ? 1 : 0; break if u;  ->  u = a >= 5; break if u;
// Integers only: with no number at all, a float is neither less nor greater.
uint32_t PeepholeRewriter::LoopHeadSelects(CILEmitter& emit)
{
    if (previous_ != ILOpcode::Loop || !Is(1, ILOpcode::CompareSelectInt) ||
        (!Is(2, ILOpcode::If) && !Is(2, ILOpcode::BreakConditional)))
        return 0;
    const CShaderInstruction& first = At(0);
    const CShaderInstruction& second = At(1);
    if (!ChoosesBetweenConstants(first) || !ChoosesBetweenConstants(second))
        return 0;
    const uint32_t between = first.GetDestinationRegister(0).number;
    const uint32_t result = second.GetDestinationRegister(0).number;
    const uint32_t chosen = first.GetSourceImmediateValue(2, 0);
    const ILComparison comparison = first.GetHeader().comparison;
    const bool isNegation =
        second.GetHeader().comparison == ILComparison::Equal && chosen != 0 &&
        first.GetSourceImmediateValue(3, 0) == 0 && second.GetSourceImmediateValue(1, 0) == 0 &&
        second.GetSourceImmediateValue(2, 0) == chosen && second.GetSourceImmediateValue(3, 0) == 0;
    if ((comparison != ILComparison::Less && comparison != ILComparison::LessEqual) || !isNegation ||
        between == result || !ReadsFirstComponent(second.GetSourceRegister(0), between) ||
        !ReadsFirstComponent(At(2).GetSourceRegister(0), result) || !HasOneReader(between, emit) ||
        !HasOneReader(result, emit))
        return 0;

    SShaderOpcodeToken header = first.GetHeader();
    header.opcode = ILOpcode::CompareInt;
    header.comparison = static_cast<ILComparison>(NegateComparison(static_cast<Comparison>(comparison)));
    emit.Op(header).DstOf(second).SrcOf(first, 0).Src(ILImmediate(first.GetSourceImmediateValue(1, 0)));
    return 2;
}

} // namespace OXA
