// Two sources of which at most one is a known constant.
#include "ir/classes/alu/vec4_alu/fold.h"
#include "ir/values/value_fold.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

enum class Outcome : uint8_t
{
    Stays,
    Other, // the source that is not constant
    NegatedOther,
    Zero,
};

// Which liberties an identity takes with floats.
enum class Liberty : uint8_t
{
    None,
    ZeroSign,
    ZeroSignAndNonFinite,
};

// What becomes of an operation when one of its sources is the constant.
struct Identity
{
    IROpcode opcode;
    uint32_t constant; // of floats, zeros of both signs
    Outcome asFirst;
    Outcome asSecond;
    Liberty liberty = Liberty::None;
};

constexpr Identity kIdentities[] = {
    {Vec4ShiftRightSigned, 0, Outcome::Zero, Outcome::Other},
    {Vec4ShiftLeft, 0, Outcome::Zero, Outcome::Other},
    {Vec4ShiftRight, 0, Outcome::Zero, Outcome::Other},
    {Vec4ShiftLeftAlternate, 0, Outcome::Zero, Outcome::Other},
    {Vec4ShiftRightSignedAlternate, 0, Outcome::Zero, Outcome::Other},
    {Vec4Add, 0, Outcome::Other, Outcome::Other, Liberty::ZeroSign},
    {Vec4AddS32, 0, Outcome::Other, Outcome::Other},
    {Vec4Multiply, 0, Outcome::Zero, Outcome::Zero, Liberty::ZeroSignAndNonFinite},
    {Vec4Multiply, kFloatOne, Outcome::Other, Outcome::Other},
    {Vec4Multiply, kFloatMinusOne, Outcome::NegatedOther, Outcome::NegatedOther},
    {Vec4MultiplyWideS32, 0, Outcome::Zero, Outcome::Zero},
    {Vec4MultiplyWideS32, 1, Outcome::Other, Outcome::Other},
    {Vec4MultiplyWideS32, 0xFFFFFFFF, Outcome::NegatedOther, Outcome::NegatedOther},
    {Vec4MultiplyWideU32, 0, Outcome::Zero, Outcome::Zero},
    {Vec4MultiplyWideU32, 1, Outcome::Other, Outcome::Other},
    {Vec4Divide, kFloatOne, Outcome::Stays, Outcome::Other},
    {Vec4Divide, kFloatMinusOne, Outcome::Stays, Outcome::NegatedOther},
};

// The same operand twice, apart from the sign.
struct PairIdentity
{
    IROpcode opcode;
    bool oppositeSigns;
    Outcome outcome;
    Liberty liberty = Liberty::None;
};

constexpr PairIdentity kPairIdentities[] = {
    {Vec4And, false, Outcome::Other},  {Vec4Or, false, Outcome::Other},
    {Vec4Xor, false, Outcome::Zero},   {Vec4Add, true, Outcome::Zero, Liberty::ZeroSignAndNonFinite},
    {Vec4AddS32, true, Outcome::Zero},
};

bool Permits(const Vec4Folding& folding, Liberty liberty)
{
    return liberty == Liberty::None ||
           (folding.IgnoresZeroSign() && (liberty == Liberty::ZeroSign || folding.IgnoresNonFinite()));
}

ErrorCode Apply(Vec4Folding& folding, Outcome outcome, uint32_t other)
{
    if (outcome == Outcome::Zero)
        return folding.BecomeConstant(0);
    return folding.BecomeSource(other, outcome == Outcome::NegatedOther);
}

Outcome FindIdentity(const Vec4Folding& folding, uint32_t constantSource, uint32_t value)
{
    if (value == kFloatSign && IsFloat(folding.ir.GetSourceDataType(0)))
        value = 0;
    for (const Identity& identity : kIdentities)
        if (identity.opcode == folding.ir.opcode && identity.constant == value &&
            Permits(folding, identity.liberty))
            return constantSource == 0 ? identity.asFirst : identity.asSecond;
    return Outcome::Stays;
}

bool IsSameOperand(const SIRSource& a, const SIRSource& b)
{
    return a.IsRegister() && a.reg == b.reg && a.span == b.span && a.element == b.element &&
           a.swizzle == b.swizzle && a.elementSelected == b.elementSelected &&
           a.quadReplicated == b.quadReplicated && a.absolute == b.absolute;
}

ErrorCode SimplifyPair(Vec4Folding& folding)
{
    const SIRSource& a = folding.ir.Source(0);
    const SIRSource& b = folding.ir.Source(1);
    if (!IsSameOperand(a, b))
        return ErrorCode::Success;
    for (const PairIdentity& identity : kPairIdentities)
        if (identity.opcode == folding.ir.opcode && identity.oppositeSigns == (a.negate != b.negate) &&
            Permits(folding, identity.liberty))
            return Apply(folding, identity.outcome, 0);
    return ErrorCode::Success;
}

ErrorCode SimplifyDivide(Vec4Folding& folding, uint32_t constantSource, uint32_t value)
{
    if (constantSource == 0)
        return value == kFloatOne ? folding.BecomeOperation(Vec4Reciprocal, std::array{1u})
                                  : ErrorCode::Success;
    if (!folding.ChangesRounding())
        return ErrorCode::Success;
    const uint32_t factor =
        std::bit_cast<uint32_t>(FoldFloatDivide(1, std::bit_cast<float>(value), folding.KeepsDenormals()));
    return folding.BecomeOperationOnConstant(Vec4Multiply, 0, factor);
}

// A factor of 16 bits needs one step of the multiplier instead of two.
constexpr IROpcode ShortMultiply(IROpcode opcode, uint32_t factor)
{
    if (factor >= 0xFFFF)
        return IROpcode::None;
    return opcode == Vec4MultiplyWideS32   ? Vec4MultiplyImmediateS32
           : opcode == Vec4MultiplyWideU32 ? Vec4MultiplyImmediateU32
                                           : IROpcode::None;
}

constexpr bool IsShift(IROpcode opcode)
{
    return (opcode >= Vec4ShiftRightSigned && opcode <= Vec4ShiftRight) || opcode == Vec4ShiftLeftAlternate ||
           opcode == Vec4ShiftRightSignedAlternate;
}

// Only source 1 can be an immediate.
ErrorCode PutImmediateSecond(Vec4Folding& folding, uint32_t constantSource, uint32_t value)
{
    CIRVec4Alu& ir = folding.ir;
    if (constantSource == 0 && !ir.IsCommutative())
        return ErrorCode::Success;
    const ErrorCode status = folding.MakeImmediate(constantSource, value);
    if (constantSource == 0) {
        std::swap(ir.Source(0), ir.Source(1));
        if (ir.opcode == Vec4Select)
            ir.SetPredicateInverse(!ir.GetPredicateInverse(), ir.SourceCount());
    }
    return status;
}

ErrorCode SimplifyWithPackedConstant(Vec4Folding& folding, uint32_t constantSource)
{
    const IROpcode opcode = folding.ir.opcode;
    if (opcode != Vec4Add && opcode != Vec4Multiply &&
        !(opcode == Vec4Select && folding.ir.Destination(0).type == IRDataType::F32))
        return ErrorCode::Success;
    const ErrorCode status =
        folding.BecomeOperationOnConstant(opcode, 1 - constantSource, *folding.Constant(constantSource));
    CIRInstruction* packed = folding.propagation.replacement.Get();
    if (Ok(status) && packed && opcode == Vec4Select && constantSource == 0)
        packed->SetPredicateInverse(!packed->GetPredicateInverse(), packed->SourceCount());
    return status;
}

} // namespace

ErrorCode SimplifyVec4TwoSources(Vec4Folding& folding)
{
    if (!folding.Constant(0) && !folding.Constant(1))
        return SimplifyPair(folding);
    const IROpcode opcode = folding.ir.opcode;
    const bool isDivide = opcode == Vec4Divide;
    const bool takesImmediate = folding.ir.IsCommutative() || IsShift(opcode);
    if (folding.ir.Source(1).isImmediate || !(isDivide || takesImmediate))
        return ErrorCode::Success;

    const uint32_t constantSource = folding.Constant(1) ? 1 : 0;
    const std::optional<uint32_t> value = folding.UniformConstant(constantSource);
    if (!value)
        return isDivide ? ErrorCode::Success : SimplifyWithPackedConstant(folding, constantSource);
    const Outcome outcome = FindIdentity(folding, constantSource, *value);
    if (outcome != Outcome::Stays)
        return Apply(folding, outcome, 1 - constantSource);
    if (isDivide)
        return SimplifyDivide(folding, constantSource, *value);
    if (const IROpcode shorter = ShortMultiply(opcode, *value); shorter != IROpcode::None)
        return folding.BecomeOperationOnConstant(shorter, 1 - constantSource, *value);
    return PutImmediateSecond(folding, constantSource, *value);
}

} // namespace OXA
