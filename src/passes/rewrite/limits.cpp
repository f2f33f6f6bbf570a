// Maxima and minima of constants.
#include "ir/values/replacement.h"
#include "passes/rewrite/rewrite_values.h"
#include "passes/rewrite/rules.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;
using enum CompileOption;

constexpr uint32_t kNegativeZero = 0x80000000;

// The constant as something that an instruction can read.
std::optional<SIRSource> Load(CRewritePass& pass, CIRInstruction& reader, const Vec4Constant& value)
{
    if (const std::optional<uint32_t> uniform = value.Uniform())
        return ImmediateSource(*uniform);
    const std::optional<uint32_t> packed = value.Packed();
    if (!packed || reader.GetSourceDataType(0) != IRDataType::F32)
        return {};
    return pass.ComputeFor(reader, Vec4LoadPackedImmediate, {ImmediateSource(*packed)});
}

// Whether a value may be the opposite of the lowest integer, which its type lacks. Limits then apply to the
// larger number that it is: it loses its highest bit only where it is written.
bool MayExceedType(const CIRInstruction& limit, const SIRSource& value)
{
    return value.HasModifier() && !IsFloat(limit.GetSourceDataType(0));
}

// max(max(x, 2), 5) is max(x, 5).
bool JoinLimits(CRewritePass& pass, CIRInstruction& outer)
{
    for (uint32_t i = 0; i < 2; ++i) {
        const CIRInstruction* inner = FindOperation(pass, outer, i, outer.opcode);
        const std::optional<Vec4Constant> limit = FindConstant(pass, outer, 1 - i);
        if (!inner || !limit || inner->ExtraDestinationCount() != 0 || outer.ExtraDestinationCount() != 0 ||
            outer.IsPredicated() || outer.Source(i).HasModifier() || !ReadsInOrder(outer, i))
            continue;
        for (uint32_t k = 0; k < 2; ++k) {
            const std::optional<Vec4Constant> innerLimit = FindConstant(pass, *inner, k);
            const std::optional<SIRSource> value = ReadBehind(outer, i, *inner, 1 - k);
            if (!innerLimit || !value || value->isImmediate || MayExceedType(*inner, *value))
                continue;
            Vec4Constant both = *innerLimit;
            both.mask = limit->mask;
            const std::optional<Vec4Constant> stricter = FoldMinMax(outer.opcode, *limit, both);
            const std::optional<SIRSource> joined = stricter ? Load(pass, outer, *stricter) : std::nullopt;
            return joined && pass.Replace(outer, outer.opcode, {*value, *joined});
        }
    }
    return false;
}

// The range that a saturated result of each type has, by the operations that limit to it.
struct Range
{
    IROpcode maximum;
    IROpcode minimum;
    uint32_t lowest;
    uint32_t highest;
};

constexpr Range kRanges[] = {
    {Vec4Maximum, Vec4Minimum, 0, std::bit_cast<uint32_t>(1.0f)},
    {Vec4MaximumS32, Vec4MinimumS32, 0x80000000, 0x7FFFFFFF},
    {Vec4MaximumU32, Vec4MinimumU32, 0, 0xFFFFFFFF},
    {ScalarMaximum, ScalarMinimum, 0, std::bit_cast<uint32_t>(1.0f)},
    {ScalarMaximumS32, ScalarMinimumS32, 0x80000000, 0x7FFFFFFF},
    {ScalarMaximumU32, ScalarMinimumU32, 0, 0xFFFFFFFF},
};

// max(min(x, 1), 0) is saturate(x). Limits to an integer's whole range do nothing.
bool SaturateInstead(CRewritePass& pass, CIRInstruction& outer)
{
    const Range* range = std::ranges::find_if(kRanges, [&](const Range& row) {
        return row.maximum == outer.opcode || row.minimum == outer.opcode;
    });
    const bool isMaximum = outer.opcode == range->maximum;
    const CIRInstruction* inner = FindOperation(pass, outer, 0, isMaximum ? range->minimum : range->maximum);
    const bool isFloat = IsFloat(outer.GetSourceDataType(0));
    // A NaN becomes 1 if that limit comes first, and 0 if it saturates.
    if (!inner || outer.IsPredicated() || outer.ExtraDestinationCount() != 0 ||
        inner->ExtraDestinationCount() != 0 || outer.Source(0).HasModifier() ||
        (isFloat && isMaximum && pass.program.options[IgnoreNonFinite] == 0))
        return false;
    const auto isLimit = [&](const CIRInstruction& ir, uint32_t limit) {
        const std::optional<Vec4Constant> constant = FindConstant(pass, ir, 1);
        const uint32_t value = constant ? constant->Uniform().value_or(~limit) : ~limit;
        return value == limit ||
               (isFloat && limit == 0 && value == kNegativeZero && pass.program.options[IgnoreZeroSign] != 0);
    };
    const std::optional<SIRSource> value = ReadBehind(outer, 0, *inner, 0);
    if (!value || MayExceedType(*inner, *value) ||
        !isLimit(outer, isMaximum ? range->lowest : range->highest) ||
        !isLimit(*inner, isMaximum ? range->highest : range->lowest))
        return false;
    RefPtr<CIRInstruction> move = CreateReplacement(outer, TwinOf(outer, ScalarMove));
    if (move) {
        move->Source(0) = *value;
        move->Destination(0).type = outer.Destination(0).type;
        move->Destination(0).saturate |= isFloat; // integers have no other values
    }
    return pass.Replace(outer, std::move(move));
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {{ScalarMaximum, ScalarMinimumU32}, JoinLimits,      kBeforeLastRound, Exactness::SameBits, {ReassociateMinMax}},
    {{Vec4Maximum, Vec4MinimumU32},     JoinLimits,      kBeforeLastRound, Exactness::SameBits, {ReassociateMinMax}},
    {{ScalarMaximum, ScalarMinimumU32}, SaturateInstead, kInSecondRound,   Exactness::SameBits, {ReassociateMinMax}},
    {{Vec4Maximum, Vec4MinimumU32},     SaturateInstead, kInSecondRound,   Exactness::SameBits, {ReassociateMinMax}},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kLimitRules = kRules;

} // namespace OXA
