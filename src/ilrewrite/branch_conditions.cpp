/*
 * Turns a branch into a statement about one component of a temporary, such as r3.x is 0 or r3.x is
 * not 0, and matches it with the known values. Describe makes that statement both for
 * DecideCondition, which holds it against what is known so far, and for AssumeCondition, which
 * notes it. Decide before assuming, since a condition once noted only confirms itself. A branch
 * that cannot be put this way leaves the known values alone and is decided only from constant
 * operands.
 */
#include "ilrewrite/branch_conditions.h"

#include "il/token_builders.h"
#include "ilrewrite/constants.h"

#include <cmath>

namespace OXA {
namespace {

using Op = ILOpcode;

// One component, which is a value or is not.
struct Condition
{
    uint32_t temporary;
    uint32_t component;
    // Raw bits, for floats too: 1.0 is held as 0x3F800000.
    uint32_t value;
    bool isEqual;
};

// With a negate or an absolute, the branch would ask about another value than the one in the
// register, and nothing could be noted for the register itself.
bool IsPlainTemporary(const SShaderSourceRegisterToken& token)
{
    return token.kind == ILRegister::Temporary && SourceTokenHasNoModifiers(token) &&
           token.precision == ILPrecision::Full;
}

bool IsPlainImmediate(const SShaderSourceRegisterToken& token)
{
    return token.kind == ILRegister::Immediate && !token.negate && !token.absolute;
}

std::optional<Condition> Describe(const CShaderInstruction& branch)
{
    const SShaderOpcodeToken& header = branch.GetHeader();
    const SShaderSourceRegisterToken& source = branch.GetSourceRegister(0);
    if (!IsPlainTemporary(source))
        return {};
    Condition condition{source.number, source.Selector(0), 0, header.test == ILTest::Zero};
    if (header.opcode == Op::If)
        return condition;
    // A comparison such as less than pins down no single value. The constant has to be the second
    // operand, for the two are not swapped.
    if ((header.comparison != ILComparison::Equal && header.comparison != ILComparison::NotEqual) ||
        !IsPlainImmediate(branch.GetSourceRegister(1)))
        return {};
    condition.value = branch.GetSourceImmediateValue(1, 0);
    condition.isEqual = header.comparison == ILComparison::Equal;
    // Zeros are equal whatever their sign, and to numbers that the hardware takes for zero.
    if (header.opcode == Op::IfCompareFloat && !std::isnormal(std::bit_cast<float>(condition.value)))
        return {};
    return condition;
}

void Assume(const Condition& condition, CKnownValues& known)
{
    // That a value is not 5 says less than a constant already known, so it must not replace one.
    // An equality replaces whatever was there.
    if (condition.isEqual || !known.Find(condition.temporary, condition.component).IsConstant())
        known.Assume(condition.temporary, condition.component,
                     {condition.isEqual ? SKnownValue::Constant : SKnownValue::Other, ILPrecision::Full,
                      condition.value});
}

std::optional<uint32_t> FindConstant(const CShaderInstruction& branch, uint32_t source,
                                     const CKnownValues& known)
{
    const SShaderSourceRegisterToken& token = branch.GetSourceRegister(source);
    if (IsPlainImmediate(token))
        return branch.GetSourceImmediateValue(source, 0);
    const SKnownValue value =
        IsPlainTemporary(token) ? known.Find(token.number, token.Selector(0)) : SKnownValue();
    return value.IsConstant() ? std::optional(value.value) : std::nullopt;
}

} // namespace

std::optional<bool> DecideCondition(const CShaderInstruction& branch, const CKnownValues& known)
{
    const SShaderOpcodeToken& header = branch.GetHeader();
    const std::optional<uint32_t> a = FindConstant(branch, 0, known);
    if (header.opcode == Op::If) {
        if (a)
            return PassesTest(header.test, *a);
    } else if (const std::optional<uint32_t> b = FindConstant(branch, 1, known); a && b) {
        return DecideComparison(header.comparison, GetOpcodeSourceDataType(header, 0), *a, *b);
    }
    // An excluded value can decide as well: if r3.x is known not to be 0, a test for zero fails
    // and one for nonzero passes. It has to be the very value that the branch asks for.
    const std::optional<Condition> condition = Describe(branch);
    if (!condition)
        return {};
    const SKnownValue value = known.Find(condition->temporary, condition->component);
    return value.kind == SKnownValue::Other && value.value == condition->value
               ? std::optional(!condition->isEqual)
               : std::nullopt;
}

// Valid for the block behind the if; in an else block the opposite holds.
void AssumeCondition(const CShaderInstruction& branch, CKnownValues& known)
{
    if (const std::optional<Condition> condition = Describe(branch))
        Assume(*condition, known);
}

void AssumeCase(const CShaderInstruction& switchInstruction, const CShaderInstruction& label,
                CKnownValues& known)
{
    const SShaderSourceRegisterToken& selector = switchInstruction.GetSourceRegister(0);
    // A default label names no value, so nothing is noted. Behind case 4 of a switch on r2.x, r2.x
    // is the constant 4.
    if (label.GetHeader().opcode == Op::Case && IsPlainTemporary(selector) &&
        IsPlainImmediate(label.GetSourceRegister(0)))
        Assume({selector.number, selector.Selector(0), label.GetSourceImmediateValue(0, 0), true}, known);
}

} // namespace OXA
