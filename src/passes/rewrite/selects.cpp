// Selects that choose between the same, or whose result one of their operands has already.
#include "ir/type_codes.h"
#include "passes/rewrite/rewrite_values.h"
#include "passes/rewrite/rules.h"

#include <cmath>

namespace OXA {
namespace {

using enum IROpcode;
using enum CompileOption;

// What a select asks, if a float is compared with a constant.
struct Question
{
    SIRSource value;
    float constant;
    Comparison comparison;
};

std::optional<Question> FindQuestion(const CRewritePass& pass, const CIRInstruction& select)
{
    const CIRInstruction* compare =
        select.ExtraSourceCount() != 0 ? pass.DefinitionOf(select.ExtraSource(0)) : nullptr;
    if (!compare || compare->opcode != ScalarCompare || compare->IsPredicated() ||
        !pass.FindsSameValues(*compare, select))
        return {};
    const std::optional<float> constant = FindNumber(pass, *compare, 1);
    if (!constant)
        return {};
    const Comparison comparison = compare->GetComparison();
    return Question{compare->Source(0), *constant,
                    select.GetPredicateInverse() ? NegateComparison(comparison) : comparison};
}

bool SelectsFloats(const CIRInstruction& select) { return select.Destination(0).type == IRDataType::F32; }

bool SelectBetweenEquals(CRewritePass& pass, CIRInstruction& select)
{
    return !select.IsPredicated() && select.Source(0) == select.Source(1) &&
           pass.Replace(select, ScalarMove, {select.Source(0)});
}

// |x| > 0 ? |x| : 0 is |x|, if that is a number.
bool SelectSize(CRewritePass& pass, CIRInstruction& select)
{
    const std::optional<Question> question = FindQuestion(pass, select);
    const SIRSource& size = select.Source(0);
    if (!question || !SelectsFloats(select) || question->comparison != Comparison::Greater ||
        question->constant != 0 || question->value != size || !size.IsRegister() || !size.absolute ||
        size.negate)
        return false;
    const std::optional<float> zero = FindNumber(pass, select, 1);
    return zero == 0.0f && (!std::signbit(*zero) || pass.program.options[IgnoreZeroSign] != 0) &&
           pass.Replace(select, ScalarMove, {size});
}

// So is max(|x|, 0), which most such selects have become, and min(-|x|, 0) is -|x|.
bool DropLimitOfSize(CRewritePass& pass, CIRInstruction& limit)
{
    const bool isMinimum = limit.opcode == TwinOf(limit, ScalarMinimum);
    for (uint32_t i = 0; i < 2 && !limit.IsPredicated() && limit.ExtraDestinationCount() == 0; ++i) {
        const SIRSource& size = limit.Source(i);
        if (size.IsRegister() && size.absolute && size.negate == isMinimum &&
            FindNumber(pass, limit, 1 - i) == 0.0f)
            return pass.Replace(limit, TwinOf(limit, ScalarMove), {size});
    }
    return false;
}

// t == 0 ? b : t * a + (1 - t) * b is the interpolation alone, and so it is with t == 1 ? a.
bool SelectBesideInterpolation(CRewritePass& pass, CIRInstruction& select)
{
    std::optional<Question> question = FindQuestion(pass, select);
    const CIRInstruction* blend = question ? FindOperand(pass, select, 1, ScalarInterpolate) : nullptr;
    if (!blend || !SelectsFloats(select) || question->comparison != Comparison::Equal ||
        (question->constant != 0 && question->constant != 1) || select.Source(1).HasModifier() ||
        question->value != blend->Source(0) ||
        select.Source(0) != blend->Source(question->constant == 0 ? 2 : 1))
        return false;
    return pass.Replace(select, ScalarMove, {select.Source(1)});
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {ScalarSelect,  SelectBetweenEquals,       kBeforeLastRound, Exactness::SameBits, {SimplifySelects}},
    {ScalarSelect,  SelectSize,                kBeforeLastRound, Exactness::MayRound, {SimplifySelects, IgnoreNonFinite}},
    {ScalarMaximum, DropLimitOfSize,           kBeforeLastRound, Exactness::MayRound, {SimplifySelects, IgnoreNonFinite}},
    {ScalarMinimum, DropLimitOfSize,           kBeforeLastRound, Exactness::MayRound, {SimplifySelects, IgnoreNonFinite}},
    {Vec4Maximum,   DropLimitOfSize,           kBeforeLastRound, Exactness::MayRound, {SimplifySelects, IgnoreNonFinite}},
    {Vec4Minimum,   DropLimitOfSize,           kBeforeLastRound, Exactness::MayRound, {SimplifySelects, IgnoreNonFinite}},
    {ScalarSelect,  SelectBesideInterpolation, kBeforeLastRound, Exactness::MayRound, {SimplifySelects, IgnoreZeroSign, IgnoreNonFinite}},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kSelectRules = kRules;

} // namespace OXA
