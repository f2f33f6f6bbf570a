// Products of floats that need fewer operations than the program says.
#include "device/products.h"
#include "ir/constants.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "ir/values/value_identity.h"
#include "passes/rewrite/rewrite_values.h"
#include "passes/rewrite/rules.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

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
    const auto readsOperand = [&read](const SIRSource& other) { return other.IsRegister(read.reg); };
    return operand && pass.chains.OnlyUser(read.reg) == &reader &&
                   std::ranges::count_if(reader.AllSources(), readsOperand) == 1 && !read.absolute
               ? operand
               : nullptr;
}

// 1 / x * y is y / x. Only for reciprocals that take no signs: those of the oldest generation.
bool FormDivision(CRewritePass& pass, CIRInstruction& product)
{
    if (product.AllSourceCount() != 2 || product.Source(1).isImmediate)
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

// Whether two sources read the same in the components that count.
bool ReadSame(const CIRInstruction& ir, SIRSource a, const SIRSource& b)
{
    for (uint32_t c = 0; c < 4 && ir.kind == IRKind::Vec4Alu; ++c)
        if ((ir.Destination(0).writeMask >> c & 1) != 0 &&
            SwizzleComponent(a.swizzle, c) != SwizzleComponent(b.swizzle, c))
            return false;
    a.swizzle = b.swizzle;
    return a == b;
}

struct Multiple
{
    SIRSource value;
    float times;
};

// What a source of a sum is a multiple of: of x for x * 3 and for x + x. Only if nothing else reads that:
// another product is no shorter than the sum.
std::optional<Multiple> FindMultiple(const CRewritePass& pass, const CIRInstruction& sum, uint32_t source)
{
    const SIRSource& read = sum.Source(source);
    const CIRInstruction* ir = FindOperation(pass, sum, source, TwinOf(sum, ScalarMultiply));
    if (!ir)
        ir = FindOperation(pass, sum, source, sum.opcode);
    if (!ir || read.absolute || ir->ExtraDestinationCount() != 0 || pass.chains.OnlyUser(read.reg) != &sum)
        return {};
    for (uint32_t i = 0; i < 2; ++i) {
        std::optional<float> times;
        if (ir->opcode != sum.opcode)
            times = FindNumber(pass, *ir, 1 - i);
        else if (ir->Source(0) == ir->Source(1))
            times = 2.0f;
        const std::optional<SIRSource> value = times ? ReadBehind(sum, source, *ir, i) : std::nullopt;
        if (value && value->IsRegister())
            return Multiple{*value, read.negate ? -*times : *times};
    }
    return {};
}

// a + a * c is a * (c + 1).
bool AddToFactor(CRewritePass& pass, CIRInstruction& sum, const SIRSource& addend, Multiple multiple)
{
    if (ReadSame(sum, Negated(multiple.value), addend))
        multiple.times = -multiple.times;
    else if (!ReadSame(sum, multiple.value, addend))
        return false;
    // Zero and its opposite are a positive zero, whichever comes first.
    if (std::signbit(multiple.times) && pass.program.options[IgnoreZeroSign] == 0)
        return false;
    const SIRSource factor = ImmediateSource(std::bit_cast<uint32_t>(multiple.times + 1.0f));
    return pass.Replace(sum, TwinOf(sum, ScalarMultiply), {addend, factor});
}

bool FoldRepeatedAddend(CRewritePass& pass, CIRInstruction& sum)
{
    for (uint32_t i = 0; i < 2 && !sum.IsPredicated() && sum.ExtraDestinationCount() == 0; ++i) {
        const std::optional<Multiple> multiple = FindMultiple(pass, sum, 1 - i);
        if (multiple && AddToFactor(pass, sum, sum.Source(i), *multiple))
            return true;
    }
    return false;
}

// a * c + a is a * (c + 1) also where one operation does both.
bool FoldAddendOfProduct(CRewritePass& pass, CIRInstruction& sum)
{
    for (uint32_t i = 0; i < 2 && !sum.IsPredicated() && sum.ExtraDestinationCount() == 0; ++i) {
        const SIRSource& value = sum.Source(i);
        if (!value.IsRegister() || !sum.Source(2).IsRegister(value.reg))
            continue;
        const std::optional<float> times = FindNumber(pass, sum, 1 - i);
        if (times && AddToFactor(pass, sum, sum.Source(2), {value, *times}))
            return true;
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
        if (!product || !product->Source(0).IsRegister() || !product->Source(1).IsRegister() ||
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
    // The sum gets a new register, and the product the one that others read.
    SIRDestination renamed = sum.Destination(0);
    renamed.reg = pass.NewRegister(renamed.span);
    pass.SetDestination(sum, 0, renamed);
    scaled->Source(0) = multiplier;
    static_cast<SIROperand&>(scaled->Source(1)) = sum.Destination(0);
    return pass.InsertAfter(sum, std::move(scaled));
}

// Whether a source reads four elements for every vertex, and in an order of its own: instructions with three
// sources can't.
bool ReadsMixedQuad(const CRewritePass& pass, const SIRSource& source)
{
    const CIRInstruction* definition = pass.DefinitionOf(source);
    return (source.quadReplicated || (definition && definition->opcode == BroadcastQuad)) &&
           source.swizzle != ReplicateSwizzle(SwizzleComponent(source.swizzle, 0));
}

// a * b + c is one operation.
bool FuseMultiplyAdd(CRewritePass& pass, CIRInstruction& sum)
{
    if (sum.IsPredicated() || sum.ExtraDestinationCount() != 0 || sum.Source(0).isImmediate ||
        sum.Source(1).isImmediate || sum.Source(0).reg == sum.Source(1).reg)
        return false;
    for (uint32_t i = 0; i < 2; ++i) {
        const SIRSource& read = sum.Source(i);
        CIRInstruction* product = FindOperation(pass, sum, i, TwinOf(sum, ScalarMultiply));
        if (!product || pass.chains.OnlyUser(read.reg) != &sum || product->Source(0).isImmediate ||
            product->Source(1).isImmediate || ReadsMixedQuad(pass, sum.Source(1 - i)))
            continue;
        std::optional<SIRSource> a = ReadBehind(sum, i, *product, 0);
        std::optional<SIRSource> b = ReadBehind(sum, i, *product, 1);
        if (!a || !b)
            continue;
        const auto isPackedElement = [](const SIRSource& s) { return s.elementSelected && s.IsPacked(); };
        const SIRSource operands[] = {*a, *b, sum.Source(1 - i)};
        if (!HasPackedHalves(sum.home.platform) && std::ranges::any_of(operands, isPackedElement))
            return false;
        if (read.absolute)
            for (SIRSource* factor : {&*a, &*b}) {
                factor->absolute = true;
                factor->negate = false;
            }
        a->negate ^= read.negate;
        const bool mixed[] = {ReadsMixedQuad(pass, *a), ReadsMixedQuad(pass, *b)};
        if ((mixed[0] && mixed[1]) || (mixed[0] && !a->quadReplicated) || (mixed[1] && !b->quadReplicated))
            continue;
        RefPtr<CIRInstruction> fused = CreateReplacement(sum, TwinOf(sum, ScalarMultiplyAdd));
        CIRInstruction* inserted = fused.Get();
        if (fused) {
            fused->Source(0) = *a;
            fused->Source(1) = *b;
            fused->Source(2) = sum.Source(1 - i);
        }
        return pass.Replace(sum, std::move(fused)) &&
               ((!mixed[0] && !mixed[1]) || HoistQuad(pass, *inserted, mixed[1], *product));
    }
    return false;
}

struct Difference
{
    const CIRInstruction* ir;
    SIRSource minuend;
};

// The x of x - y, where y is what the sum adds again.
std::optional<Difference> FindDifference(const CRewritePass& pass, const CIRInstruction& sum, uint32_t source)
{
    const CIRInstruction* difference = FindOperation(pass, sum, source, TwinOf(sum, ScalarAdd));
    if (!difference || difference->ExtraDestinationCount() != 0 || sum.Source(source).HasModifier())
        return {};
    for (uint32_t i = 0; i < 2; ++i) {
        const std::optional<SIRSource> subtrahend = ReadBehind(sum, source, *difference, i);
        const std::optional<SIRSource> minuend = ReadBehind(sum, source, *difference, 1 - i);
        if (subtrahend && minuend && subtrahend->IsRegister() &&
            ReadSame(sum, Negated(*subtrahend), sum.Source(2)))
            return Difference{difference, *minuend};
    }
    return {};
}

// t * (x - y) + y interpolates between x and y.
bool FormInterpolation(CRewritePass& pass, CIRInstruction& sum)
{
    const auto isWhole = [](const SIROperand& operand) { return !operand.IsPacked(); };
    if (sum.IsPredicated() || sum.Destination(0).saturate || !isWhole(sum.Destination(0)) ||
        !std::ranges::all_of(sum.Sources().first(3), isWhole) ||
        !std::ranges::all_of(sum.Sources().first(3), [](const SIRSource& s) { return s.IsRegister(); }) ||
        sum.Source(0).reg == sum.Source(1).reg)
        return false;
    for (uint32_t i = 0; i < 2; ++i) {
        const std::optional<Difference> difference = FindDifference(pass, sum, i);
        if (!difference || !difference->minuend.IsRegister() || difference->minuend.IsPacked() ||
            pass.chains.OnlyUser(sum.Source(i).reg) != &sum)
            continue;
        const SIRSource sources[] = {sum.Source(1 - i), difference->minuend, sum.Source(2)};
        if (std::ranges::any_of(sources, [&](const SIRSource& s) { return ReadsMixedQuad(pass, s); }))
            return false;
        return pass.Replace(sum, TwinOf(sum, ScalarInterpolate), {sources[0], sources[1], sources[2]});
    }
    return false;
}

// A weight that is 1 where a flag holds and 0 elsewhere, or the other way round.
struct Weight
{
    SIRSource flag;
    bool isInverse = false;
};

std::optional<Weight> FindWeight(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source)
{
    const SIRSource& read = reader.Source(source);
    if (read.HasModifier())
        return {};
    const bool isVec4 = reader.kind == IRKind::Vec4Alu;
    const auto find = isVec4 ? FindOperation : FindOperand; // a scalar flag has no elements to choose from
    const CIRInstruction* select = find(pass, reader, source, TwinOf(reader, ScalarSelect));
    if (select && ReadBehind(reader, source, *select, 0) && FindNumber(pass, *select, 0) == 1.0f &&
        FindNumber(pass, *select, 1) == 0.0f)
        return Weight{*SelectLike(read, select->ExtraSource(0), isVec4), select->GetPredicateInverse()};
    // Some programs have the mask of a comparison keep the bits of 1.
    const CIRInstruction* step = FindOperand(pass, reader, source, ScalarAnd);
    if (!step || FindNumber(pass, *step, 1) != 1.0f || step->Source(0).HasModifier())
        return {};
    for (const IROpcode comparison : {ScalarCompare, ScalarCompareS32, ScalarCompareU32}) {
        const CIRInstruction* compare = FindOperand(pass, *step, 0, comparison);
        if (!compare || !pass.FindsSameValues(*compare, reader))
            continue;
        Weight weight;
        static_cast<SIROperand&>(weight.flag) = compare->ExtraDestination(0);
        return weight;
    }
    return {};
}

// Takes one value where the weight is 1, and another one elsewhere.
bool Select(CRewritePass& pass, CIRInstruction& ir, const Weight& weight, const SIRSource& whereOne,
            const SIRSource& elsewhere)
{
    // Vectors choose by a component for all, or each by its own.
    const uint8_t chosen = weight.flag.swizzle;
    SIRSource inOrder = weight.flag;
    inOrder.swizzle = kIdentitySwizzle;
    if (chosen != ReplicateSwizzle(SwizzleComponent(chosen, 0)) && !ReadSame(ir, weight.flag, inOrder))
        return false;
    RefPtr<CIRInstruction> select = CreateReplacement(ir, TwinOf(ir, ScalarSelect));
    if (select) {
        select->Destination(0).type = IRDataType::F32;
        select->Source(0) = whereOne;
        select->Source(1) = elsewhere;
        select->ExtraSource(0) = weight.flag;
        select->SetPredicateInverse(weight.isInverse, select->SourceCount());
    }
    return pass.Replace(ir, std::move(select));
}

// t * (x - y) + y, where a flag makes t 1 or 0, selects x or y by that flag.
bool SelectByWeight(CRewritePass& pass, CIRInstruction& sum)
{
    for (uint32_t i = 0; i < 2 && !sum.IsPredicated(); ++i) {
        const std::optional<Weight> weight = FindWeight(pass, sum, i);
        const std::optional<Difference> difference = weight ? FindDifference(pass, sum, 1 - i) : std::nullopt;
        if (difference)
            return Select(pass, sum, *weight, difference->minuend, sum.Source(2));
    }
    return false;
}

// An interpolation between x and y selects one of them by such a flag, too.
bool SelectEnd(CRewritePass& pass, CIRInstruction& ir)
{
    const std::optional<Weight> weight = ir.IsPredicated() ? std::nullopt : FindWeight(pass, ir, 0);
    return weight && Select(pass, ir, *weight, ir.Source(1), ir.Source(2));
}

// Whether an operation with one constant takes back what another one did. Divisions by constants have mostly
// become products.
bool TakesBack(IROpcode outer, float constant, IROpcode inner, float other)
{
    const float a = std::fabs(constant), b = std::fabs(other);
    return std::isnormal(a) && std::isnormal(b) && (inner != outer ? a == b : 1 / a == b || a == 1 / b);
}

// x / c * c and x * c / c are x, but for numbers that get too large or too small in between.
bool CancelConstant(CRewritePass& pass, CIRInstruction& outer, uint32_t source, IROpcode operation)
{
    const SIRSource& read = outer.Source(source);
    const CIRInstruction* inner = FindOperation(pass, outer, source, TwinOf(outer, operation));
    const std::optional<float> constant = inner ? FindNumber(pass, outer, 1 - source) : std::nullopt;
    if (!constant || outer.IsPredicated() || read.absolute)
        return false;
    for (uint32_t i = operation == ScalarDivide; i < 2; ++i) {
        const std::optional<float> other = FindNumber(pass, *inner, i);
        const std::optional<SIRSource> value = ReadBehind(outer, source, *inner, 1 - i);
        if (other && value && TakesBack(outer.opcode, *constant, inner->opcode, *other))
            return pass.Replace(outer, TwinOf(outer, ScalarMove),
                                {read.negate != (std::signbit(*other) != std::signbit(*constant))
                                     ? Negated(*value)
                                     : *value});
    }
    return false;
}

bool CancelProduct(CRewritePass& pass, CIRInstruction& quotient)
{
    return CancelConstant(pass, quotient, 0, ScalarMultiply);
}

bool CancelQuotient(CRewritePass& pass, CIRInstruction& product)
{
    for (const IROpcode inner : {ScalarDivide, ScalarMultiply})
        if (CancelConstant(pass, product, 0, inner) || CancelConstant(pass, product, 1, inner))
            return true;
    return false;
}

// x minus its fraction is the next lower integer.
bool RoundDown(CRewritePass& pass, CIRInstruction& sum)
{
    for (uint32_t i = 0; i < 2 && !sum.IsPredicated() && sum.ExtraDestinationCount() == 0; ++i) {
        const SIRSource& read = sum.Source(i);
        if (!read.negate || read.absolute)
            continue;
        const CIRInstruction* limit = FindOperand(pass, sum, i, ScalarMinimum);
        const bool isLimited =
            limit && FindNumber(pass, *limit, 1) == kLargestFraction && !limit->Source(0).negate;
        const CIRInstruction& reader = isLimited ? *limit : sum;
        const uint32_t source = isLimited ? 0 : i;
        const CIRInstruction* fraction = FindOperation(pass, reader, source, ScalarFraction);
        const std::optional<SIRSource> value =
            fraction ? ReadBehind(reader, source, *fraction, 0) : std::nullopt;
        if (value && value->IsRegister() && *value == sum.Source(1 - i))
            return pass.Replace(sum, ScalarRoundDown, {*value});
    }
    return false;
}

// Interpolations that need no weight, or only one product.
bool SimplifyInterpolation(CRewritePass& pass, CIRInstruction& ir)
{
    const SIRSource weight = ir.Source(0), from = ir.Source(2);
    if (ir.IsPredicated() || ir.AllSourceCount() != 3)
        return false;
    if (ir.Source(1) == from || FindNumber(pass, ir, 0) == 0.0f)
        return pass.Replace(ir, ScalarMove, {from});
    if (FindNumber(pass, ir, 1) == 0.0f)
        return pass.Replace(ir, ScalarMultiplyAdd, {Negated(weight), from, from});
    return false;
}

// Interpolations between x and 1 are t * x + (1 - t), or (1 - t) * x + t.
bool InterpolateWithOne(CRewritePass& pass, CIRInstruction& ir)
{
    const bool endsAtOne = FindNumber(pass, ir, 2) == 1.0f;
    const SIRSource weight = ir.Source(0), other = ir.Source(endsAtOne ? 1 : 2);
    if (ir.IsPredicated() || !weight.IsRegister() || (!endsAtOne && FindNumber(pass, ir, 1) != 1.0f))
        return false;
    // The constant stays an immediate: this is no difference that could be taken for an interpolation again.
    const SIRSource rest =
        pass.ComputeFor(ir, ScalarAdd, {Negated(weight), ImmediateSource(std::bit_cast<uint32_t>(1.0f))});
    return rest.IsRegister() && (endsAtOne ? pass.Replace(ir, ScalarMultiplyAdd, {weight, other, rest})
                                           : pass.Replace(ir, ScalarMultiplyAdd, {rest, other, weight}));
}

// Whether two results have the same precision: what takes part in both may then have it, too.
bool IsAsPrecise(const SIRDestination& a, const SIRDestination& b)
{
    return a.packing == b.packing && a.halfPrecision == b.halfPrecision;
}

// Whether a source has the same value in every round of the loop that the instruction stands in.
bool IsInvariant(const CRewritePass& pass, const CIRInstruction& ir, const SIRSource& source)
{
    const CIRInstruction* definition = pass.DefinitionOf(source);
    return source.isImmediate ||
           (definition && (definition->kind == IRKind::Declaration ||
                           pass.GetBlockLoopDepth(*definition->block) < pass.GetBlockLoopDepth(*ir.block)));
}

// In a loop, a + (b + x) is x + (b + a) if x alone changes: b + a can then be computed in front of the loop.
bool JoinInvariants(CRewritePass& pass, CIRInstruction& ir)
{
    if (ir.IsPredicated() || ir.ExtraDestinationCount() != 0 || pass.GetBlockLoopDepth(*ir.block) == 0)
        return false;
    const uint32_t fixed = IsInvariant(pass, ir, ir.Source(0)) ? 0 : 1;
    const SIRSource& read = ir.Source(1 - fixed);
    const CIRInstruction* inner = FindOperation(pass, ir, 1 - fixed, ir.opcode);
    if (!IsInvariant(pass, ir, ir.Source(fixed)) || !inner || inner->block != ir.block || read.absolute ||
        inner->ExtraDestinationCount() != 0 || pass.chains.OnlyUser(read.reg) != &ir ||
        !IsAsPrecise(inner->Destination(0), ir.Destination(0)))
        return false;
    const uint32_t innerFixed = IsInvariant(pass, *inner, inner->Source(0)) ? 0 : 1;
    std::optional<SIRSource> constant = ReadBehind(ir, 1 - fixed, *inner, innerFixed);
    std::optional<SIRSource> changing = ReadBehind(ir, 1 - fixed, *inner, 1 - innerFixed);
    if (!IsInvariant(pass, *inner, inner->Source(innerFixed)) || !constant || !changing ||
        IsInvariant(pass, *inner, inner->Source(1 - innerFixed)) ||
        (constant->isImmediate && ir.Source(fixed).isImmediate))
        return false;
    if (read.negate) {
        // Zeros of both signs add up to a positive one, and so do their opposites.
        if (ir.opcode == ScalarAdd && pass.program.options[IgnoreZeroSign] == 0)
            return false;
        changing = Negated(*changing);
        if (ir.opcode == ScalarAdd)
            constant = Negated(*constant);
    }
    const bool isLast = constant->isImmediate;
    const SIRSource first = isLast ? ir.Source(fixed) : *constant;
    const SIRSource joined = pass.ComputeFor(ir, ir.opcode, {first, isLast ? *constant : ir.Source(fixed)});
    return joined.IsRegister() && pass.Replace(ir, ir.opcode, {*changing, joined});
}

// Products like (x * a) * b and (y * a) * b, which share a, the inner operand, and b, the outer one. Or such
// sums. They stand in a row, but for the inputs that each reads first.
struct SharedOperands
{
    struct Member
    {
        SIRSource own;
        CIRInstruction* user;
    };
    std::array<Member, 4> members;
    uint32_t count = 0;
    SIRSource inner;
    SIRSource outer;
};

// The operand with which the user combines the result; none if it does something else.
std::optional<SIRSource> FindOuterOperand(const CRewritePass& pass, const CIRInstruction& ir,
                                          const CIRInstruction& user)
{
    const bool isFused = ir.opcode == ScalarMultiply && user.opcode == ScalarMultiplyAdd;
    const uint32_t reg = ir.Destination(0).reg;
    if ((user.opcode != ir.opcode && !isFused) || user.block != ir.block || user.IsPredicated() ||
        user.ExtraDestinationCount() != 0 || !RunOnSameChannels(ir, user) || !pass.MayRound(user) ||
        !IsAsPrecise(ir.Destination(0), user.Destination(0)) || (isFused && user.Source(2).IsRegister(reg)))
        return {};
    const uint32_t read = user.Source(0).IsRegister(reg) ? 0 : 1;
    const SIRSource& other = user.Source(1 - read);
    if (!ReadsPlainRegister(user.Source(read)) || other.IsRegister(reg) || (isFused && other.isImmediate))
        return {};
    return other;
}

SharedOperands FindSharedOperands(const CRewritePass& pass, CIRInstruction& first, uint32_t shared)
{
    SharedOperands found;
    found.inner = first.Source(shared);
    for (CIRInstruction* ir = &first; ir && found.count < found.members.size(); ir = ir->next) {
        if (ir->opcode == ScalarPlane)
            continue;
        CIRInstruction* user =
            ir->opcode == first.opcode ? pass.chains.OnlyUser(ir->Destination(0).reg) : nullptr;
        const std::optional<SIRSource> outer = user ? FindOuterOperand(pass, *ir, *user) : std::nullopt;
        if (!outer || ir->Source(shared) != found.inner || !RunOnSameChannels(*ir, first) ||
            ir->IsPredicated() || ir->Destination(0).saturate || ir->ExtraDestinationCount() != 0 ||
            !IsAsPrecise(ir->Destination(0), first.Destination(0)) || !pass.MayRound(*ir) ||
            (found.count != 0 && *outer != found.outer))
            break;
        if (user->opcode == ScalarMultiplyAdd && ir->Source(1 - shared).isImmediate)
            break;
        found.outer = *outer;
        found.members[found.count++] = {ir->Source(1 - shared), user};
    }
    return found;
}

float Combine(const CIRInstruction& ir, const SharedOperands& operands)
{
    const float a = std::bit_cast<float>(operands.inner.Immediate());
    const float b = std::bit_cast<float>(operands.outer.Immediate());
    return ir.opcode == ScalarAdd ? a + b : a * b;
}

// Where the first of the members' users stands; null if that is far away.
CIRInstruction* FindFirstUser(const CIRInstruction& first, std::span<const SharedOperands::Member> members)
{
    constexpr uint32_t kFarthest = 64;
    CIRInstruction* place = first.next;
    for (uint32_t i = 0; i < kFarthest && place; ++i, place = place->next)
        if (std::ranges::find(members, place, &SharedOperands::Member::user) != members.end())
            return place;
    return nullptr;
}

// (x * a) * b and (y * a) * b need a * b only once. Sums likewise.
bool FactorSharedOperand(CRewritePass& pass, CIRInstruction& first)
{
    SharedOperands found = FindSharedOperands(pass, first, 0);
    if (found.count < 2)
        found = FindSharedOperands(pass, first, 1);
    if (found.count < 2)
        return false;
    const bool areConstant = found.inner.isImmediate && found.outer.isImmediate;
    const float constant = areConstant ? Combine(first, found) : 1;
    // a * b may be too large or too small for a float where x * a isn't.
    if (first.opcode == ScalarAdd ? !std::isfinite(constant) : !std::isnormal(constant))
        return false;
    const std::span members(found.members.data(), found.count);
    CIRInstruction* const place = FindFirstUser(first, members);
    if (!place)
        return false;
    const SIRSource joined =
        areConstant
            ? pass.ComputeFor(*place, ScalarMove, {ImmediateSource(std::bit_cast<uint32_t>(constant))})
            : pass.ComputeFor(*place, first.opcode, {found.inner, found.outer});
    for (const auto& [own, user] : members) {
        if (!Ok(pass.Status()))
            return false;
        user->opcode == ScalarMultiplyAdd ? pass.Replace(*user, user->opcode, {own, joined, user->Source(2)})
                                          : pass.Replace(*user, user->opcode, {own, joined});
    }
    return true;
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {ScalarMultiplyAdd, FactorCommonMultiplier, kBeforeLastRound, Exactness::MayRound, {FactorMultipliers, IgnoreZeroSign, IgnoreNonFinite, ChangeRounding}, ScalarMultiply},
    {{ScalarAdd, ScalarMultiply}, FactorSharedOperand, kInSecondRound, Exactness::MayRound, {FactorSharedOperands, IgnoreNonFinite, ChangeRounding}},
    {{ScalarAdd, ScalarMultiply}, JoinInvariants, kBeforeLastRound, Exactness::MayRound, {IgnoreNonFinite, ChangeRounding}},
    {ScalarMultiply,    CancelQuotient,         kBeforeLastRound, Exactness::MayRound, {CancelProducts, IgnoreNonFinite, ChangeRounding}},
    {Vec4Multiply,      CancelQuotient,         kBeforeLastRound, Exactness::MayRound, {CancelProducts, IgnoreNonFinite, ChangeRounding}},
    {ScalarDivide,      CancelProduct,          kBeforeLastRound, Exactness::MayRound, {CancelProducts, IgnoreNonFinite, ChangeRounding}},
    {Vec4Divide,        CancelProduct,          kBeforeLastRound, Exactness::MayRound, {CancelProducts, IgnoreNonFinite, ChangeRounding}},
    {ScalarMultiply,    FormDivision,           kInSecondRound,   Exactness::MayRound, {FormDivisions, IgnoreNonFinite, ChangeRounding}, ScalarReciprocal},
    {ScalarInterpolate, SelectEnd,              kBeforeLastRound, Exactness::MayRound, {IgnoreZeroSign, IgnoreNonFinite, ChangeRounding}},
    {Vec4Interpolate,   SelectEnd,              kBeforeLastRound, Exactness::MayRound, {IgnoreZeroSign, IgnoreNonFinite, ChangeRounding}},
    {ScalarInterpolate, SimplifyInterpolation,  kBeforeLastRound, Exactness::MayRound, {SimplifyInterpolations, IgnoreZeroSign, IgnoreNonFinite, ChangeRounding}},
    {ScalarInterpolate, InterpolateWithOne,     kBeforeLastRound, Exactness::MayRound, {FoldInterpolationsOfOne, IgnoreNonFinite, ChangeRounding}},
    {ScalarMultiplyAdd, SelectByWeight,         kBeforeLastRound, Exactness::MayRound, {IgnoreZeroSign, IgnoreNonFinite, ChangeRounding}, ScalarSelect},
    {ScalarMultiplyAdd, SelectByWeight,         kBeforeLastRound, Exactness::MayRound, {IgnoreZeroSign, IgnoreNonFinite, ChangeRounding}, ScalarAnd},
    {Vec4MultiplyAdd,   SelectByWeight,         kBeforeLastRound, Exactness::MayRound, {IgnoreZeroSign, IgnoreNonFinite, ChangeRounding}, Vec4Select},
    {ScalarMultiplyAdd, FormInterpolation,      kBeforeLastRound, Exactness::MayRound, {FormInterpolations, IgnoreZeroSign, IgnoreNonFinite, ChangeRounding}, ScalarAdd},
    {Vec4MultiplyAdd,   FormInterpolation,      kBeforeLastRound, Exactness::MayRound, {FormInterpolations, IgnoreZeroSign, IgnoreNonFinite, ChangeRounding}, Vec4Add},
    {ScalarMultiplyAdd, FoldAddendOfProduct,    kBeforeLastRound, Exactness::MayRound, {FoldRepeatedAddends, IgnoreNonFinite, ChangeRounding}},
    {Vec4MultiplyAdd,   FoldAddendOfProduct,    kBeforeLastRound, Exactness::MayRound, {FoldRepeatedAddends, IgnoreNonFinite, ChangeRounding}},
    {ScalarAdd,         RoundDown,              kBeforeLastRound, Exactness::MayRound, {FormFloor, IgnoreNonFinite, ChangeRounding}, ScalarFraction},
    {ScalarAdd,         RoundDown,              kBeforeLastRound, Exactness::MayRound, {FormFloor, IgnoreNonFinite, ChangeRounding}, ScalarMinimum},
    {ScalarAdd,         FoldRepeatedAddend,     kBeforeLastRound, Exactness::MayRound, {FoldRepeatedAddends, IgnoreNonFinite, ChangeRounding}},
    {Vec4Add,           FoldRepeatedAddend,     kBeforeLastRound, Exactness::MayRound, {FoldRepeatedAddends, IgnoreNonFinite, ChangeRounding}},
    {ScalarAdd,         FuseMultiplyAdd,        kBeforeLastRound, Exactness::MayRound, {FuseMultiplyAdds}, ScalarMultiply},
    {ScalarAddF64,      FuseMultiplyAdd,        kBeforeLastRound, Exactness::MayRound, {FuseMultiplyAdds}, ScalarMultiplyF64},
    {Vec4Add,           FuseMultiplyAdd,        kBeforeLastRound, Exactness::MayRound, {FuseMultiplyAdds}, Vec4Multiply},
    {Vec4AddF64,        FuseMultiplyAdd,        kBeforeLastRound, Exactness::MayRound, {FuseMultiplyAdds}, Vec4MultiplyF64},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kProductRules = kRules;

} // namespace OXA
