// Products of floats that need fewer operations than the program says.
#include "ir/values/operand_edits.h"
#include "ir/values/replacement.h"
#include "passes/rewrite/rewrite_values.h"
#include "passes/rewrite/rules.h"

#include <bit>

namespace OXA {
namespace {

using enum IROpcode;
using enum CompileOption;

// The instruction that computes a source for one reader only, if nothing else depends on how it does that.
CIRInstruction* FindOwnOperand(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source,
                               IROpcode opcode)
{
    const SIRSource& read = reader.Source(source);
    CIRInstruction* operand = FindOperand(pass, reader, source, opcode);
    return operand && pass.chains.OnlyUser(read.reg) == &reader && !read.absolute ? operand : nullptr;
}

// 1 / x * y is y / x. Only for reciprocals that take no signs: those of the oldest generation.
bool FormDivision(CRewritePass& pass, CIRInstruction& product)
{
    if (product.AllSourceCount() != 2 || product.Source(1).isImmediate ||
        product.Source(0).reg == product.Source(1).reg)
        return false;
    for (uint32_t i = 0; i < 2; ++i) {
        CIRInstruction* reciprocal = FindOwnOperand(pass, product, i, ScalarReciprocal);
        if (!reciprocal || reciprocal->AllSourceCount() != 1 || reciprocal->AcceptsSourceModifiers() ||
            product.Source(0).HasModifier() || product.Source(1).HasModifier())
            continue;
        return pass.Replace(product, ScalarDivide, {product.Source(1 - i), reciprocal->Source(0)});
    }
    return false;
}

// a + a * c is a * (c + 1), and a + (a + a) is a * 3.
bool FoldRepeatedAddend(CRewritePass& pass, CIRInstruction& sum)
{
    if (sum.IsPredicated() || sum.ExtraDestinationCount() != 0)
        return false;
    for (uint32_t i = 0; i < 2; ++i) {
        const SIRSource& addend = sum.Source(i);
        const CIRInstruction* multiple = FindOperand(pass, sum, 1 - i, ScalarMultiply);
        if (!multiple)
            multiple = FindOperand(pass, sum, 1 - i, ScalarAdd);
        if (!addend.IsRegister() || !multiple || sum.Source(1 - i).HasModifier() ||
            multiple->ExtraDestinationCount() != 0 || multiple->Source(0) != addend)
            continue;
        const SIRSource& factor = multiple->Source(1);
        const bool isDouble = multiple->opcode == ScalarAdd && factor == addend;
        if (!isDouble && !(multiple->opcode == ScalarMultiply && factor.isImmediate))
            continue;
        const float times = isDouble ? 2.0f : std::bit_cast<float>(factor.Immediate());
        return pass.Replace(sum, ScalarMultiply,
                            {addend, ImmediateSource(std::bit_cast<uint32_t>(times + 1.0f))});
    }
    return false;
}

// a * p * s + (a * q * t + a * r * u) multiplies by a once, at the end.
bool FactorCommonMultiplier(CRewritePass& pass, CIRInstruction& sum)
{
    CIRInstruction* rest = FindOwnOperand(pass, sum, 2, ScalarMultiplyAdd);
    CIRInstruction* last = rest ? FindOwnOperand(pass, *rest, 2, ScalarMultiply) : nullptr;
    if (!last || sum.Destination(0).saturate || sum.IsPredicated() || sum.Source(2).negate ||
        rest->Source(2).negate)
        return false;
    CIRInstruction* const terms[] = {&sum, rest, last};
    CIRInstruction* products[3];
    for (uint32_t i = 0; i < 3; ++i) {
        CIRInstruction* product = FindOwnOperand(pass, *terms[i], 0, ScalarMultiply);
        if (!product || !pass.MayRound(*terms[i]) || terms[i]->Source(0).elementSelected ||
            !product->Source(0).IsRegister() || !product->Source(1).IsRegister() ||
            product->Source(0).HasModifier() || product->Source(0).elementSelected ||
            (i > 0 && product->Source(0) != products[0]->Source(0)))
            return false;
        products[i] = product;
    }

    RefPtr<CIRInstruction> scaled = CreateReplacement(sum, ScalarMultiply);
    if (!pass.Check(scaled ? ErrorCode::Success : ErrorCode::OutOfMemory))
        return false;
    const SIRSource multiplier = products[0]->Source(0);
    for (uint32_t i = 0; i < 3; ++i) {
        SIRSource factor = products[i]->Source(1);
        factor.negate ^= terms[i]->Source(0).negate;
        pass.SetSource(*terms[i], 0, factor);
        pass.Remove(*products[i]);
    }
    // The sum gets another name, and the product the one that everybody reads.
    SIRDestination renamed = sum.Destination(0);
    renamed.reg = pass.NewRegister(renamed.span);
    pass.SetDestination(sum, 0, renamed);
    scaled->Source(0) = multiplier;
    static_cast<SIROperand&>(scaled->Source(1)) = sum.Destination(0);
    return pass.InsertAfter(sum, std::move(scaled));
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {ScalarMultiplyAdd, FactorCommonMultiplier, kBeforeLastRound, Exactness::MayRound, {FactorMultipliers}},
    {ScalarMultiply,    FormDivision,           kInSecondRound,   Exactness::MayRound, {FormDivisions, IgnoreNonFinite, ChangeRounding}},
    {ScalarAdd,         FoldRepeatedAddend,     kBeforeLastRound, Exactness::MayRound, {FoldRepeatedAddends, ChangeRounding}},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kProductRules = kRules;

} // namespace OXA
