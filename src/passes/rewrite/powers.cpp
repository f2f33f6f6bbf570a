// Powers, roots and what undoes them.
#include "passes/rewrite/rewrite_values.h"
#include "passes/rewrite/rules.h"

#include <bit>
#include <cmath>

namespace OXA {
namespace {

using enum IROpcode;
using enum CompileOption;

SIRSource Number(float value) { return ImmediateSource(std::bit_cast<uint32_t>(value)); }

// 1 / rsqrt(x) is sqrt(x), and the other way round.
bool InvertRoot(CRewritePass& pass, CIRInstruction& reciprocal)
{
    struct Pair
    {
        IROpcode root;
        IROpcode inverse;
    };
    for (const Pair pair : {Pair{ScalarSqrt, ScalarRsqrt}, Pair{ScalarRsqrt, ScalarSqrt}}) {
        const CIRInstruction* root = FindOperation(pass, reciprocal, 0, TwinOf(reciprocal, pair.root));
        const std::optional<SIRSource> value = root ? ReadBehind(reciprocal, 0, *root, 0) : std::nullopt;
        if (value && !reciprocal.IsPredicated() && !reciprocal.Source(0).HasModifier())
            return pass.Replace(reciprocal, TwinOf(reciprocal, pair.inverse), {*value});
    }
    return false;
}

// exp2(log2(x) * y) is a power.
bool RecognizePower(CRewritePass& pass, CIRInstruction& exponential)
{
    const CIRInstruction* product = FindOperation(pass, exponential, 0, TwinOf(exponential, ScalarMultiply));
    if (!product || exponential.IsPredicated() || exponential.Source(0).HasModifier() ||
        exponential.home.hardware.Has(Workaround::PowerThroughLogarithm))
        return false;
    for (uint32_t i = 0; i < 2; ++i) {
        const CIRInstruction* logarithm = FindOperation(pass, *product, i, TwinOf(exponential, ScalarLog2));
        const std::optional<SIRSource> inner = logarithm && !product->Source(i).HasModifier()
                                                   ? ReadBehind(*product, i, *logarithm, 0)
                                                   : std::nullopt;
        std::optional<SIRSource> exponent = ReadBehind(exponential, 0, *product, 1 - i);
        if (!inner || !exponent || !ReadBehind(exponential, 0, *product, i))
            continue;
        const std::optional<SIRSource> base =
            SelectLike(exponential.Source(0), *inner, exponential.kind == IRKind::Vec4Alu);
        if (!base)
            continue;
        // The exponent is a plain register for all generations.
        if (exponent->isImmediate || exponent->HasModifier())
            exponent = pass.ComputeFor(exponential, TwinOf(exponential, ScalarMove), {*exponent});
        return Ok(pass.Status()) &&
               pass.Replace(exponential, TwinOf(exponential, ScalarPower), {*base, *exponent});
    }
    return false;
}

// What a power costs as products, beside roots and reciprocals.
uint32_t CountProducts(uint32_t exponent)
{
    return exponent != 0 ? std::bit_width(exponent) + std::popcount(exponent) - 2 : 0;
}

// Few products, a root and a reciprocal take less time than a power, if its exponent is a small number of
// halves. The sign of the base doesn't count.
bool ExpandPower(CRewritePass& pass, CIRInstruction& power)
{
    constexpr float kLargestExponent = 1024;
    const auto& options = pass.program.options;
    const std::optional<float> exponent = FindNumber(pass, power, 1);
    const auto compute = [&](IROpcode operation, std::initializer_list<SIRSource> sources) {
        return pass.ComputeFor(power, TwinOf(power, operation), sources);
    };
    const auto finish = [&](const SIRSource& result) {
        return Ok(pass.Status()) && pass.Replace(power, TwinOf(power, ScalarMove), {result});
    };
    if (const std::optional<float> base = FindNumber(pass, power, 0); base && std::fabs(*base) == 1.0f)
        return finish(Number(1));
    if (!exponent || !(std::fabs(*exponent) <= kLargestExponent) || !power.Source(0).IsRegister())
        return false;
    if (*exponent == 0)
        return finish(Number(1));
    const float size = std::fabs(*exponent);
    const auto whole = static_cast<uint32_t>(size);
    const bool hasRoot = size - whole == 0.5f;
    const bool isInverse = *exponent < 0;
    if (size != whole && !hasRoot)
        return false;

    const bool isInverseRoot = whole == 0 && isInverse;
    const uint32_t cost = CountProducts(whole) + (hasRoot ? options[SquareRootCost] + (whole != 0) : 0) +
                          (isInverse ? options[ReciprocalCost] : 0);
    if (!isInverseRoot && cost > options[PowerBudget])
        return false;

    SIRSource base = power.Source(0);
    base.absolute = true;
    base.negate = false;
    base = compute(ScalarMove, {base});
    if (isInverseRoot)
        return finish(compute(ScalarRsqrt, {base}));
    SIRSource result = hasRoot ? compute(ScalarSqrt, {base}) : SIRSource{};
    SIRSource square = base;
    for (uint32_t left = whole; left != 0 && Ok(pass.Status()); left >>= 1) {
        if (left & 1)
            result = result.IsRegister() ? compute(ScalarMultiply, {result, square}) : square;
        if (left > 1)
            square = compute(ScalarMultiply, {square, square});
    }
    return finish(isInverse ? compute(ScalarReciprocal, {result}) : result);
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {ScalarReciprocal, InvertRoot,     kBeforeLastRound, Exactness::MayRound, {FoldReciprocalRoots, ChangeRounding}},
    {Vec4Reciprocal,   InvertRoot,     kBeforeLastRound, Exactness::MayRound, {FoldReciprocalRoots, ChangeRounding}},
    {ScalarExp2,       RecognizePower, kBeforeLastRound, Exactness::MayRound, {RecognizePowers, IgnoreNonFinite, ChangeRounding}},
    {Vec4Exp2,         RecognizePower, kBeforeLastRound, Exactness::MayRound, {RecognizePowers, IgnoreNonFinite, ChangeRounding}},
    {ScalarPower,      ExpandPower,    kBeforeLastRound, Exactness::MayRound, {ExpandPowers, ChangeRounding}},
    {Vec4Power,        ExpandPower,    kBeforeLastRound, Exactness::MayRound, {ExpandPowers, ChangeRounding}},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kPowerRules = kRules;

} // namespace OXA
