// Compares whose operands say more than the program asks.
#include "ir/type_codes.h"
#include "ir/values/replacement.h"
#include "passes/rewrite/rewrite_values.h"
#include "passes/rewrite/rules.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;
using enum CompileOption;

// The number of which a source is the square.
std::optional<SIRSource> FindRoot(const CRewritePass& pass, const CIRInstruction& compare, uint32_t source)
{
    const CIRInstruction* square = FindOperation(pass, compare, source, ScalarMultiply);
    const bool isSquare = square && square->Source(0).IsRegister() && square->Source(0) == square->Source(1);
    return isSquare ? ReadBehind(compare, source, *square, 0) : std::nullopt;
}

bool IsZero(const CRewritePass& pass, const CIRInstruction& ir, uint32_t source)
{
    return pass.GetConstantSourceValue(ir, source) == 0u;
}

// a * a > 0 is |a| > 0, and so it is with all conditions. a * a > -(a * a) asks the same.
bool CompareWithoutSquare(CRewritePass& pass, CIRInstruction& compare)
{
    if (compare.IsPredicated() || !compare.AcceptsSourceModifiers())
        return false;
    for (uint32_t i = 0; i < 2; ++i) {
        const SIRSource& read = compare.Source(i);
        const SIRSource& other = compare.Source(1 - i);
        const std::optional<SIRSource> root = FindRoot(pass, compare, i);
        const bool isOpposite = other.IsRegister(read.reg) && other.negate != read.negate &&
                                other.absolute == read.absolute && other.element == read.element;
        if (!root || !(isOpposite || IsZero(pass, compare, 1 - i)))
            continue;
        SIRSource size = *root;
        size.absolute = true;
        size.negate = read.negate;
        return pass.SetSource(compare, i, size) && pass.SetSource(compare, 1 - i, ImmediateSource(0));
    }
    return false;
}

// A select by the flag of x < 0 compares by itself.
bool SelectByZeroCompare(CRewritePass& pass, CIRInstruction& select)
{
    const IRDataType type = select.Destination(0).type;
    if (select.home.generation < Generation::FamC ||
        select.home.hardware.Has(Workaround::NoSelectByZeroCompare) || select.IsPredicated() ||
        IsSigned(type) || IsUnsigned(type) || select.ExtraSourceCount() == 0 ||
        !select.Source(0).IsRegister() || !select.Source(1).IsRegister())
        return false;
    const CIRInstruction* compare = FindOperand(pass, select, select.SourceCount(), ScalarCompare);
    if (!compare)
        return false;
    const uint32_t zero = IsZero(pass, *compare, 0) ? 0 : 1;
    const SIRSource& compared = compare->Source(1 - zero);
    if (!IsZero(pass, *compare, zero) || !compared.IsRegister())
        return false;
    const Comparison comparison = compare->GetComparison();
    const bool swaps = select.GetPredicateInverse();
    RefPtr<CIRInstruction> fused = CreateReplacement(select, ScalarSelectByZeroCompare);
    if (fused) {
        fused->SetPredicateInverse(false, fused->SourceCount());
        fused->Source(0) = select.Source(swaps);
        fused->Source(1) = select.Source(!swaps);
        fused->Source(2) = compared;
        fused->SetComparison(zero == 0 ? SwapComparisonOperands(comparison) : comparison);
    }
    return pass.Replace(select, std::move(fused));
}

constexpr RewriteRule kRules[] = {
    {ScalarCompare, CompareWithoutSquare, kBeforeLastRound, Exactness::MayRound, {SimplifyCompares}},
    {ScalarSelect, SelectByZeroCompare, kBeforeLastRound, Exactness::SameBits, {FuseZeroCompares}},
};

} // namespace

const std::span<const RewriteRule> kCompareRules = kRules;

} // namespace OXA
