// Rules for instructions that compute values.
#include "ilrewrite/peephole.h"
#include "ilrewrite/registers.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

constexpr uint32_t kOne = 0x3F800000; // 1.0

bool IsTemporary(const SShaderDestinationRegisterToken& token)
{
    return token.kind == ILRegister::Temporary && !token.hasIndirect && !token.hasIndirectOffset;
}
bool IsPlainTemporary(const SShaderDestinationRegisterToken& token)
{
    return IsTemporary(token) && !token.saturate;
}
bool IsPlainTemporary(const SShaderSourceRegisterToken& token)
{
    return token.kind == ILRegister::Temporary && SourceTokenHasNoModifiers(token);
}
bool HasNoAddress(const SShaderSourceRegisterToken& token)
{
    return !IsChosenAtRunTime(token) && !token.hasAddressOffsets && !token.hasIndirectOffset &&
           !token.hasAccessOffset;
}

bool ReadsEachComponentAsItIs(const SShaderSourceRegisterToken& token, SShaderWriteMask written)
{
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (written[c] && token.Selector(c) != c)
            return false;
    return true;
}

bool IsImmediate(const CShaderInstruction& il, uint32_t source, uint32_t value)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    for (uint32_t c = 0; token.kind == ILRegister::Immediate && c < token.number; ++c)
        if (il.GetSourceImmediateValue(source, c) != value)
            return false;
    return token.kind == ILRegister::Immediate;
}

SShaderOpcodeToken WithOpcode(SShaderOpcodeToken header, ILOpcode opcode)
{
    header.opcode = opcode;
    return header;
}

bool IsLess(ILComparison comparison)
{
    return comparison == ILComparison::Less || comparison == ILComparison::LessEqual;
}
bool IsOrdered(ILComparison comparison)
{
    return comparison != ILComparison::Equal && comparison != ILComparison::NotEqual;
}

} // namespace

// t = a * b; t = t + c  ->  t = a * b + c
uint32_t PeepholeRewriter::FuseMultiplyAdd(CILEmitter& emit)
{
    if (!Is(1, ILOpcode::AddFloat))
        return 0;
    const CShaderInstruction& multiply = At(0);
    const CShaderInstruction& add = At(1);
    const SShaderOpcodeToken& header = add.GetHeader();
    const SShaderDestinationRegisterToken& product = multiply.GetDestinationRegister(0);
    const SShaderDestinationRegisterToken& sum = add.GetDestinationRegister(0);
    const SShaderWriteMask mask = product.WriteMask();
    const bool isRun = std::has_single_bit(mask + 1u) && mask != 0; // x, xy, xyz or xyzw
    if (multiply.GetHeader().hasPredicate || multiply.GetHeader().precise || header.hasPredicate ||
        header.precise || !IsPlainTemporary(product) || !IsTemporary(sum) || sum.number != product.number ||
        sum.WriteMask() != mask || !isRun)
        return 0;

    for (uint32_t s : {0u, 1u}) {
        const SShaderSourceRegisterToken& factorSum = add.GetSourceRegister(s);
        if (factorSum.kind != ILRegister::Temporary || factorSum.number != product.number ||
            !HasNoAddress(factorSum) || !ReadsEachComponentAsItIs(factorSum, mask))
            continue;
        // The other operand would see the register from before the multiplication.
        if (ReadsTemporary(add, 1 - s, mask, product.number, mask))
            return 0;
        CILStep fused = emit.Op(WithOpcode(multiply.GetHeader(), ILOpcode::MultiplyAddFloat));
        fused.DstOf(add).SrcOf(multiply, 0).SrcOf(multiply, 1).SrcOf(add, 1 - s);
        if (CShaderInstruction* il = fused.Get()) {
            il->GetDestinationRegister(0).precision = std::min(product.precision, sum.precision);
            if (factorSum.absolute) {
                il->ForcePositiveSource(0);
                il->ForcePositiveSource(1);
            }
            if (factorSum.negate)
                il->NegateSource(0);
        }
        return 2;
    }
    return 0;
}

// t = a < b; if (t) d = p; else d = q;  ->  t = a < b; d = a < b ? p : q
uint32_t PeepholeRewriter::MovesToSelect(CILEmitter& emit)
{
    constexpr uint32_t kLength = 6;
    const CShaderInstruction& compare = At(0);
    const bool isCompare = Is(0, ILOpcode::CompareFloat) && IsImmediate(compare, 1, 0);
    const bool isSelect =
        Is(0, ILOpcode::CompareSelectFloat) && IsImmediate(compare, 2, kOne) && IsImmediate(compare, 3, 0);
    if ((!isCompare && !isSelect) || !Has(kLength) || !Is(1, ILOpcode::If) || !IsMove(2) ||
        !Is(3, ILOpcode::Else) || !IsMove(4) || !Is(5, ILOpcode::EndIf))
        return 0;

    const SShaderDestinationRegisterToken& condition = compare.GetDestinationRegister(0);
    const SShaderSourceRegisterToken& tested = At(1).GetSourceRegister(0);
    const SShaderDestinationRegisterToken& result = At(2).GetDestinationRegister(0);
    if (!IsPlainTemporary(condition) || condition.writeMask != SShaderWriteMask::X ||
        compare.GetHeader().hasPredicate || !IsPlainTemporary(tested) || tested.number != condition.number ||
        tested.Selector(0) != 0 || !IsPlainTemporary(result) || result != At(4).GetDestinationRegister(0))
        return 0;
    // The select compares again, after the condition was written.
    for (uint32_t s : {0u, 1u})
        if (!HasNoAddress(compare.GetSourceRegister(s)) ||
            ReadsTemporary(compare, s, SShaderWriteMask::X, condition.number, SShaderWriteMask::X))
            return 0;
    for (uint32_t move : {2u, 4u}) {
        const SShaderSourceRegisterToken& moved = At(move).GetSourceRegister(0);
        const ILData data = GetOpcodeSourceDataType(At(move).GetHeader(), 0);
        const bool isInteger = data == ILData::Int || data == ILData::UInt;
        if (At(move).GetHeader().hasPredicate || (isInteger && (moved.negate || moved.absolute)))
            return 0;
    }

    const uint32_t whenTrue = At(1).GetHeader().test == ILTest::NonZero ? 2 : 4;
    emit.Move(*program_, at_);
    CILStep select = emit.Op(WithOpcode(compare.GetHeader(), ILOpcode::CompareSelectFloat));
    select.DstOf(At(2));
    // Every component goes by the one that was compared.
    for (uint32_t s : {0u, 1u}) {
        if (compare.GetSourceRegister(s).kind == ILRegister::Immediate)
            select.Src(ILImmediate(compare.GetSourceImmediateValue(s, 0)));
        else
            select.SrcOf(compare, s, SShaderSwizzle::Replicate(compare.GetSourceRegister(s).Selector(0)));
    }
    select.SrcOf(At(whenTrue), 0).SrcOf(At(6 - whenTrue), 0);
    return kLength;
}

// d = 1 ? a : b  ->  d = a, or nothing when it is there already
uint32_t PeepholeRewriter::DecideConditionalMove(CILEmitter& emit)
{
    const CShaderInstruction& il = At(0);
    if (il.GetSourceRegister(0).kind != ILRegister::Immediate)
        return 0;
    const SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
    const bool isScalar = il.GetSourceRegister(0).number == 1;
    uint32_t zeros = 0;
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (il.GetSourceImmediateValue(0, isScalar ? 0 : c) == 0)
            zeros |= 1u << c;
    zeros &= destination.writeMask;
    const bool isZero = zeros != 0;
    if (destination.kind != ILRegister::Temporary || (isZero && zeros != destination.writeMask))
        return 0;

    const uint32_t chosen = isZero == (il.GetHeader().test == ILTest::Zero) ? 1 : 2;
    const SShaderSourceRegisterToken& source = il.GetSourceRegister(chosen);
    const bool isThere = IsPlainTemporary(destination) && IsPlainTemporary(source) &&
                         source.number == destination.number &&
                         ReadsEachComponentAsItIs(source, destination.WriteMask());
    if (!isThere)
        emit.Op(ILOpcode::Move).DstOf(il).SrcOf(il, chosen).PredicateOf(il);
    return 1;
}

uint32_t PeepholeRewriter::DropIdleMove(CILEmitter&)
{
    const SShaderDestinationRegisterToken& destination = At(0).GetDestinationRegister(0);
    const SShaderSourceRegisterToken& source = At(0).GetSourceRegister(0);
    return IsPlainTemporary(destination) && IsPlainTemporary(source) && source.number == destination.number &&
           !destination.storesPrecision && source.precision == destination.precision &&
           ReadsEachComponentAsItIs(source, destination.WriteMask());
}

// Loads of one dword each from the start of a structure  ->  one load
uint32_t PeepholeRewriter::MergeStructuredLoads(CILEmitter& emit)
{
    CShaderInstruction& first = At(0);
    const SShaderDestinationRegisterToken result = first.GetDestinationRegister(0);
    const SShaderSourceRegisterToken buffer = first.GetSourceRegister(2);
    if (!IsPlainTemporary(result) || result.writeMask != SShaderWriteMask::X || !IsImmediate(first, 1, 0) ||
        !HasNoAddress(buffer) || buffer.swizzle != SShaderSwizzle::XXXX || first.GetHeader().hasPredicate ||
        first.GetHeader().returnsMappingStatus)
        return 0;

    uint32_t count = 1;
    for (; count < kChannelCount && Is(count, ILOpcode::LoadStructured); ++count) {
        const CShaderInstruction& next = At(count);
        SShaderDestinationRegisterToken expected = result;
        expected.writeMask = 1u << count;
        const SShaderWriteMask loaded = (1u << count) - 1;
        // The index must not be one of the values that came before.
        if (next.GetHeader() != first.GetHeader() || next.GetDestinationRegister(0) != expected ||
            !IsImmediate(next, 1, 4 * count) || next.GetSourceRegister(2) != buffer ||
            !IsSameSource(first, 0, next, 0) ||
            ReadsTemporary(next, 0, SShaderWriteMask::X, result.number, loaded))
            break;
    }
    if (count == 1)
        return 0;
    first.GetDestinationRegister(0).writeMask = (1u << count) - 1;
    first.GetSourceRegister(2).swizzle = SShaderSwizzle::XYZW & ((1u << 2 * count) - 1);
    emit.Move(*program_, at_);
    return count;
}

// Exponents, or logarithms, of single components of one register  ->  one instruction
uint32_t PeepholeRewriter::MergeExponents(CILEmitter& emit)
{
    CShaderInstruction& first = At(0);
    const SShaderDestinationRegisterToken result = first.GetDestinationRegister(0);
    const SShaderSourceRegisterToken source = first.GetSourceRegister(0);
    if (result.hasIndirect || result.hasIndirectOffset || source.kind == ILRegister::Immediate ||
        !HasNoAddress(source) || first.GetHeader().hasPredicate)
        return 0;

    const auto select = [](uint32_t swizzle, const SShaderSourceRegisterToken& from,
                           SShaderWriteMask written) {
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (written[c])
                swizzle = (swizzle & ~(3u << 2 * c)) | from.Selector(c) << 2 * c;
        return swizzle;
    };
    uint32_t written = result.writeMask;
    uint32_t swizzle = select(SShaderSwizzle::XYZW, source, written);
    uint32_t count = 1;
    for (; Has(count) && At(count).GetHeader() == first.GetHeader(); ++count) {
        const CShaderInstruction& next = At(count);
        SShaderDestinationRegisterToken destination = next.GetDestinationRegister(0);
        SShaderSourceRegisterToken operand = next.GetSourceRegister(0);
        const SShaderWriteMask mask = destination.writeMask;
        destination.writeMask = result.writeMask;
        operand.swizzle = source.swizzle;
        const bool readsResult = result.kind == ILRegister::Temporary
                                     ? ReadsTemporary(next, 0, mask, result.number, written)
                                     : result.kind == source.kind;
        if (destination != result || operand != source || (mask & written) != 0 || readsResult)
            break;
        swizzle = select(swizzle, next.GetSourceRegister(0), mask);
        written |= mask;
    }
    if (count == 1)
        return 0;
    first.GetDestinationRegister(0).writeMask = written;
    first.GetSourceRegister(0).swizzle = swizzle;
    emit.Move(*program_, at_);
    return count;
}

// a < b ? b : a  ->  max(a, b)
uint32_t PeepholeRewriter::SelectToMinMax(CILEmitter&)
{
    CShaderInstruction& il = At(0);
    SShaderOpcodeToken& header = il.GetHeader();
    if (header.precise || !IsOrdered(header.comparison))
        return 0;
    // a < 0 is the same as -a > 0, and the select may have -a.
    SShaderSourceRegisterToken& a = il.GetSourceRegister(0);
    const bool isStrict =
        header.comparison == ILComparison::Less || header.comparison == ILComparison::Greater;
    if (a.kind != ILRegister::Immediate && IsImmediate(il, 1, 0) && isStrict) {
        a.negate = !a.negate;
        if (IsSameSource(il, 0, il, 2) || IsSameSource(il, 0, il, 3))
            header.comparison =
                header.comparison == ILComparison::Less ? ILComparison::Greater : ILComparison::Less;
        else
            a.negate = !a.negate;
    }
    const bool takesOther = IsSameSource(il, 0, il, 3) && IsSameSource(il, 1, il, 2);
    const bool takesOwn = IsSameSource(il, 0, il, 2) && IsSameSource(il, 1, il, 3);
    if (!takesOther && !takesOwn)
        return 0;
    header.opcode = IsLess(header.comparison) == takesOther ? ILOpcode::MaximumFloat : ILOpcode::MinimumFloat;
    header.comparison = ILComparison::None;
    for (uint32_t s : {2u, 3u})
        il.SetSourceRegister(s, {});
    return 0;
}

// t = a > b; if (t) b = a;  ->  t = a > b; b = max(a, b)
uint32_t PeepholeRewriter::MoveToMinMax(CILEmitter& emit)
{
    if (!Is(1, ILOpcode::If) || !Is(2, ILOpcode::Move) || !Is(3, ILOpcode::EndIf))
        return 0;
    const CShaderInstruction& compare = At(0);
    const CShaderInstruction& move = At(2);
    const SShaderOpcodeToken& header = compare.GetHeader();
    const SShaderDestinationRegisterToken& condition = compare.GetDestinationRegister(0);
    const SShaderSourceRegisterToken& a = compare.GetSourceRegister(0);
    const SShaderSourceRegisterToken& b = compare.GetSourceRegister(1);
    const SShaderSourceRegisterToken& tested = At(1).GetSourceRegister(0);
    const SShaderDestinationRegisterToken& result = move.GetDestinationRegister(0);
    const SShaderWriteMask mask = condition.WriteMask();
    if ((header.comparison != ILComparison::Greater && header.comparison != ILComparison::Less) ||
        header.hasPredicate || header.precise || move.GetHeader().hasPredicate ||
        !std::has_single_bit(mask.value) || !IsPlainTemporary(condition) || !IsPlainTemporary(a) ||
        !IsPlainTemporary(b) || !IsPlainTemporary(tested) || !IsPlainTemporary(result))
        return 0;
    // The condition is about the very component that the move replaces, and it overwrites neither operand.
    const uint32_t c = static_cast<uint32_t>(std::countr_zero(mask.value));
    if (At(1).GetHeader().test != ILTest::NonZero || tested.number != condition.number ||
        tested.Selector(0) != c || result.number != b.number || result.WriteMask() != mask ||
        b.Selector(c) != c || !IsSameSource(move, 0, compare, 0) ||
        ReadsTemporary(compare, 0, mask, condition.number, mask) || condition.number == b.number)
        return 0;

    SShaderOpcodeToken choice = header;
    choice.opcode =
        header.comparison == ILComparison::Greater ? ILOpcode::MaximumFloat : ILOpcode::MinimumFloat;
    choice.comparison = ILComparison::None;
    // The condition stays for its other readers. The new program still has the operands behind it.
    emit.Move(*program_, at_);
    emit.Op(choice).DstOf(move).SrcOf(move, 0).SrcOf(compare, 1);
    return 4;
}

// Calls hand their values over in registers of full precision.
uint32_t PeepholeRewriter::KeepMoveAtReturn(CILEmitter&)
{
    if (keepsMovesAtReturns_ && (Is(1, ILOpcode::Return) || previous_ == ILOpcode::Kind5FunctionCall))
        At(0).GetHeader().precise = true;
    return 0;
}

} // namespace OXA
