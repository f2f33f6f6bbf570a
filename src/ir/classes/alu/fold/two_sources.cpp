// Two sources of which at most one is a known constant.
#include "ir/classes/alu/fold/fold.h"
#include "ir/type_codes.h"
#include "ir/values/value_fold.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace OXA {
namespace {

using enum IROpcode;

// Simplifies operations on two sources, mostly by looking them up in tables of algebraic
// identities. With no constant the two operands are compared with each other; with one, the
// identities come first, then cheaper operations for divisions and products, and last the constant
// is placed as an immediate in source 1. A constant whose components differ skips all this and is
// tried as a packed immediate. Identities on floats name the liberty they take, which is checked
// against what the instruction and the propagation allow. A select may arrive with both sources
// constant, and source 1 is then the one treated as such.
enum class Outcome : uint8_t
{
    Stays,
    Constant,
    Other, // the source that is not constant
    NegatedOther,
};

// Which liberties an identity takes with floats.
enum class Liberty : uint8_t
{
    None,
    Denormals, // which arithmetic would make zeros
    ZeroSign,
    ZeroSignAndNonFinite,
};

// What becomes of an operation when one of its sources is the constant.
struct Identity
{
    IROpcode opcode;
    uint32_t constant; // of floats, zeros of both signs
    // Outcome when the constant is source 0; the next field is for source 1. They differ where
    // order matters: 0 shifted by x is 0, but x shifted by 0 is x.
    Outcome asFirst;
    Outcome asSecond;
    Liberty liberty = Liberty::None;
};

constexpr uint32_t kAllOnes = 0xFFFFFFFF;

// In the rows that end in a constant, the result is the very constant that was matched, as in x &
// 0 = 0 or x | ~0 = ~0, so no separate result is stored. Liberty is named only for floats, as the
// integer rows hold for all values.
constexpr Identity kIdentities[] = {
    {Vec4And, 0, Outcome::Constant, Outcome::Constant},
    {Vec4And, kAllOnes, Outcome::Other, Outcome::Other},
    {Vec4Or, 0, Outcome::Other, Outcome::Other},
    {Vec4Or, kAllOnes, Outcome::Constant, Outcome::Constant},
    {Vec4Xor, 0, Outcome::Other, Outcome::Other},
    {Vec4ShiftRightSigned, 0, Outcome::Constant, Outcome::Other},
    {Vec4ShiftLeft, 0, Outcome::Constant, Outcome::Other},
    {Vec4ShiftRight, 0, Outcome::Constant, Outcome::Other},
    {Vec4ShiftLeftAlternate, 0, Outcome::Constant, Outcome::Other},
    {Vec4ShiftRightSignedAlternate, 0, Outcome::Constant, Outcome::Other},
    {Vec4Add, 0, Outcome::Other, Outcome::Other, Liberty::ZeroSign},
    {Vec4AddS32, 0, Outcome::Other, Outcome::Other},
    {ScalarAddU32, 0, Outcome::Other, Outcome::Other},
    {ScalarSubtractU32, 0, Outcome::Stays, Outcome::Other},
    {Vec4Multiply, 0, Outcome::Constant, Outcome::Constant, Liberty::ZeroSignAndNonFinite},
    {Vec4Multiply, kFloatOne, Outcome::Other, Outcome::Other, Liberty::Denormals},
    {Vec4Multiply, kFloatMinusOne, Outcome::NegatedOther, Outcome::NegatedOther, Liberty::Denormals},
    {Vec4MultiplyWideS32, 0, Outcome::Constant, Outcome::Constant},
    {Vec4MultiplyWideS32, 1, Outcome::Other, Outcome::Other},
    {Vec4MultiplyWideS32, kAllOnes, Outcome::NegatedOther, Outcome::NegatedOther},
    {Vec4MultiplyWideU32, 0, Outcome::Constant, Outcome::Constant},
    {Vec4MultiplyWideU32, 1, Outcome::Other, Outcome::Other},
    {Vec4QuotientS32, 1, Outcome::Stays, Outcome::Other},
    {Vec4QuotientU32, 1, Outcome::Stays, Outcome::Other},
    {Vec4Divide, kFloatOne, Outcome::Stays, Outcome::Other, Liberty::Denormals},
    {Vec4Divide, kFloatMinusOne, Outcome::Stays, Outcome::NegatedOther, Liberty::Denormals},
    {Vec4MaximumU32, 0, Outcome::Other, Outcome::Other},
    {Vec4MaximumU32, kAllOnes, Outcome::Constant, Outcome::Constant},
    {Vec4MinimumU32, 0, Outcome::Constant, Outcome::Constant},
    {Vec4MinimumU32, kAllOnes, Outcome::Other, Outcome::Other},
};

// The same operand twice, apart from the sign: that operand, or zero.
struct PairIdentity
{
    IROpcode opcode;
    bool oppositeSigns;
    // Here the constant outcome means zero, as in x ^ x.
    Outcome outcome;
    Liberty liberty = Liberty::None;
};

// The float sum x + -x needs finite values, since infinity minus infinity is NaN. Its integer
// counterpart holds even when the negation wraps.
constexpr PairIdentity kPairIdentities[] = {
    {Vec4And, false, Outcome::Other},      {Vec4Or, false, Outcome::Other},
    {Vec4Xor, false, Outcome::Constant},   {Vec4Add, true, Outcome::Constant, Liberty::ZeroSignAndNonFinite},
    {Vec4AddS32, true, Outcome::Constant},
};

bool Permits(const AluFolding& folding, Liberty liberty)
{
    switch (liberty) {
    case Liberty::None:
        return true;
    // Replacing x * 1 by x lets a denormal through that the multiplication might have flushed.
    // That is fine if denormals are kept anyway, if they may be, or if small changes of the result
    // are allowed.
    case Liberty::Denormals:
        return folding.KeepsDenormals() || folding.propagation.mayKeepDenormals || folding.ChangesRounding();
    case Liberty::ZeroSign:
        return folding.IgnoresZeroSign();
    default:
        return folding.IgnoresZeroSign() && folding.IgnoresNonFinite();
    }
}

ErrorCode Apply(AluFolding& folding, Outcome outcome, uint32_t other, uint32_t constant)
{
    if (outcome == Outcome::Constant)
        return folding.BecomeConstant(constant);
    return folding.BecomeSource(other, outcome == Outcome::NegatedOther);
}

// Compares bit patterns, so the caller must have turned a float -0 into 0 first, or the rows for
// zero would not match it.
Outcome FindIdentity(const AluFolding& folding, uint32_t constantSource, uint32_t value)
{
    for (const Identity& identity : kIdentities)
        if (identity.opcode == folding.operation && identity.constant == value &&
            Permits(folding, identity.liberty))
            return constantSource == 0 ? identity.asFirst : identity.asSecond;
    return Outcome::Stays;
}

// Apart from the sign.
bool IsSameOperand(const SIRSource& a, SIRSource b)
{
    b.negate = a.negate;
    return a.IsRegister() && a == b;
}

ErrorCode SimplifyPair(AluFolding& folding)
{
    const SIRSource& a = folding.ir.Source(0);
    const SIRSource& b = folding.ir.Source(1);
    if (!IsSameOperand(a, b))
        return ErrorCode::Success;
    // Both operands negated count as equal signs: -x & -x gives source 0 together with its
    // negation.
    for (const PairIdentity& identity : kPairIdentities)
        if (identity.opcode == folding.operation && identity.oppositeSigns == (a.negate != b.negate) &&
            Permits(folding, identity.liberty))
            return Apply(folding, identity.outcome, 0, 0);
    return ErrorCode::Success;
}

ErrorCode SimplifyDivide(AluFolding& folding, uint32_t constantSource, uint32_t value)
{
    // A constant dividend helps only if it is 1, as 1 / x is the reciprocal of source 1. Any other
    // would need a multiplication on top.
    if (constantSource == 0)
        return value == kFloatOne ? folding.BecomeOperation(Vec4Reciprocal, std::array{1u})
                                  : ErrorCode::Success;
    // Turns x / 4 into x * 0.25. For a divisor such as 3 the reciprocal is itself rounded, which
    // is why SimplifyTwoSources comes here with a constant divisor only when rounding may change.
    // A divisor of zero gives an infinite factor, which isn't normal, and the division stays.
    const float factor = FoldFloatDivide(1, std::bit_cast<float>(value), folding.KeepsDenormals());
    // The reciprocal of a large divisor could be lost among the denormals.
    return std::isnormal(factor)
               ? folding.BecomeOperationOnConstant(Vec4Multiply, 0, std::bit_cast<uint32_t>(factor))
               : ErrorCode::Success;
}

// Divisions of unsigned integers that shorter operations do as well.
ErrorCode SimplifyUnsignedDivision(AluFolding& folding, uint32_t divisor)
{
    return folding.operation == Vec4QuotientU32
               ? folding.BecomeOperationOnConstant(Vec4ShiftRight, 0, std::countr_zero(divisor))
               : folding.BecomeOperationOnConstant(Vec4And, 0, divisor - 1);
}

// On the vec4 path a factor of 16 bits needs one step of the multiplier instead of two.
constexpr IROpcode ShortMultiply(IROpcode opcode, uint32_t factor)
{
    if (factor >= 0xFFFF)
        return IROpcode::None;
    return opcode == Vec4MultiplyWideS32   ? Vec4MultiplyImmediateS32
           : opcode == Vec4MultiplyWideU32 ? Vec4MultiplyImmediateU32
                                           : IROpcode::None;
}

// Math functions take an immediate only on the scalar path and from FamC on; elsewhere their
// constants stay in registers.
bool TakesImmediate(const AluFolding& folding)
{
    return !folding.ir.IsMathFunction() ||
           (!folding.isVec4 && folding.ir.home.generation >= Generation::FamC);
}

// Only source 1 can be an immediate.
ErrorCode PutImmediateSecond(AluFolding& folding, uint32_t constantSource)
{
    CIRInstruction& ir = folding.ir;
    if (constantSource == 0 && !ir.IsCommutative())
        return ErrorCode::Success;
    const ErrorCode status = folding.MakeImmediate(constantSource);
    // After the swap the constant is source 1. A select must then pick the other way round to give
    // the same values: choosing 5 or x by a flag becomes choosing x or 5 by its inverse.
    if (constantSource == 0) {
        std::swap(ir.Source(0), ir.Source(1));
        if (folding.operation == Vec4Select)
            ir.SetPredicateInverse(!ir.GetPredicateInverse(), ir.SourceCount());
    }
    return status;
}

ErrorCode SimplifyWithPackedConstant(AluFolding& folding, uint32_t constantSource)
{
    const IROpcode opcode = folding.operation;
    // These are the operations that PackedForm knows. Packed immediates hold floats, so a select,
    // which otherwise only moves bits, qualifies only when its result is F32.
    if (opcode != Vec4Add && opcode != Vec4Multiply &&
        !(opcode == Vec4Select && folding.ir.Destination(0).type == IRDataType::F32))
        return ErrorCode::Success;
    const ErrorCode status =
        folding.BecomeOperationOnConstant(opcode, 1 - constantSource, *folding.Constant(constantSource));
    CIRInstruction* packed = folding.propagation.replacement.Get();
    // The packed form has the register first and the constant second. If the select had them the
    // other way round, its condition is inverted to match. There may be no packed instruction at
    // all, when some component has no short form.
    if (Ok(status) && packed && opcode == Vec4Select && constantSource == 0)
        packed->SetPredicateInverse(!packed->GetPredicateInverse(), packed->SourceCount());
    return status;
}

} // namespace

ErrorCode SimplifyTwoSources(AluFolding& folding)
{
    if (!folding.Constant(0) && !folding.Constant(1))
        return SimplifyPair(folding);
    const IROpcode opcode = folding.operation;
    // Source 1 is preferred because that is where an immediate can go without a swap.
    const uint32_t constantSource = folding.Constant(1) ? 1 : 0;
    const std::optional<uint32_t> value = folding.UniformConstant(constantSource);
    if (!value)
        return SimplifyWithPackedConstant(folding, constantSource);
    const bool isFloat = IsFloat(folding.ir.GetSourceDataType(0));
    // Makes one row of the table serve zeros of both signs. For integers the same bits are an
    // ordinary number and must be left alone.
    const uint32_t unsignedZero = isFloat && *value == kFloatSign ? 0 : *value;
    const Outcome outcome = FindIdentity(folding, constantSource, unsignedZero);
    if (outcome != Outcome::Stays)
        return Apply(folding, outcome, 1 - constantSource, unsignedZero);
    if (opcode == Vec4Divide && (constantSource == 0 || folding.ChangesRounding()))
        return SimplifyDivide(folding, constantSource, *value);
    // Only a power of two as the divisor qualifies. A constant dividend, or a divisor of 0, which
    // has no bit set, goes on to the steps below.
    if ((opcode == Vec4QuotientU32 || opcode == Vec4RemainderU32) && constantSource == 1 &&
        std::has_single_bit(*value))
        return SimplifyUnsignedDivision(folding, *value);
    if (const IROpcode shorter = ShortMultiply(opcode, *value); folding.isVec4 && shorter != IROpcode::None)
        return folding.BecomeOperationOnConstant(shorter, 1 - constantSource, *value);
    // Nothing made the operation simpler, but an immediate still saves it from reading the
    // register that holds the constant.
    return TakesImmediate(folding) ? PutImmediateSecond(folding, constantSource) : ErrorCode::Success;
}

} // namespace OXA
