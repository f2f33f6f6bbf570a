// What only vectors of four components have: products of all components, and writes of some.
#include "ir/constants.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "ir/values/value_identity.h"
#include "passes/rewrite/rewrite_values.h"
#include "passes/rewrite/rules.h"

#include <bit>

namespace OXA {
namespace {

using enum IROpcode;
using enum CompileOption;

// --- Products of all components

// The constant factor of one term, as it is read.
std::optional<float> FindFactor(const CRewritePass& pass, const CIRInstruction& dot, uint32_t source,
                                uint32_t term)
{
    const SIRSource& read = dot.Source(source);
    std::optional<uint32_t> value =
        pass.GetSourceComponentConstant(dot, source, SwizzleComponent(read.swizzle, term));
    if (value && !read.isImmediate)
        value = ModifyConstant(*value, IRDataType::F32, read.absolute, read.negate);
    return value ? std::optional(std::bit_cast<float>(*value)) : std::nullopt;
}

uint32_t CountTerms(const CIRInstruction& dot)
{
    return dot.opcode == Vec4Dot2 ? 2 : dot.opcode == Vec4Dot3 ? 3 : 4;
}

// Moves the factors of some terms to the components where an operation with fewer terms reads them. The last
// one is repeated.
SIRSource SelectTerms(SIRSource source, std::span<const uint8_t> terms)
{
    const uint8_t old = source.swizzle;
    source.swizzle = 0;
    for (uint32_t c = 0; c < 4; ++c)
        source.swizzle |= SwizzleComponent(old, terms[std::min<size_t>(c, terms.size() - 1)]) << 2 * c;
    return source;
}

// Terms with a factor of zero are left out, but where a product has no sum of two.
bool DropZeroTerms(CRewritePass& pass, CIRInstruction& dot)
{
    constexpr IROpcode kByTerms[] = {Vec4Move, Vec4Multiply, Vec4Dot2, Vec4Dot3};
    uint8_t terms[4] = {};
    uint32_t count = 0;
    for (uint32_t term = 0; term < CountTerms(dot); ++term)
        if (FindFactor(pass, dot, 0, term) != 0.0f && FindFactor(pass, dot, 1, term) != 0.0f)
            terms[count++] = static_cast<uint8_t>(term);
    if (count == CountTerms(dot) || (count == 2 && dot.home.hardware.Has(Workaround::Dot2AsDot3)))
        return false;
    if (count == 0)
        return pass.Replace(dot, Vec4Move, {ImmediateSource(0)});
    const std::span kept(terms, count);
    return pass.Replace(dot, kByTerms[count],
                        {SelectTerms(dot.Source(0), kept), SelectTerms(dot.Source(1), kept)});
}

// A term with a factor of one is only added, as the homogeneous product does with the last component of its
// second source. The first source can't be a constant.
bool SumLastTerm(CRewritePass& pass, CIRInstruction& dot)
{
    for (uint32_t source = 0; source < 2; ++source)
        for (uint8_t term = 0; term < 4; ++term) {
            if (dot.Source(source).isImmediate || FindFactor(pass, dot, source, term) != 1.0f)
                continue;
            uint8_t order[] = {0, 1, 2, 3};
            std::swap(order[term], order[3]);
            return pass.Replace(
                dot, Vec4DotHomogeneous,
                {SelectTerms(dot.Source(source), order), SelectTerms(dot.Source(1 - source), order)});
        }
    return false;
}

// Three products and a summand from one of their registers are a homogeneous product, too.
bool AddToProducts(CRewritePass& pass, CIRInstruction& sum)
{
    if (sum.IsPredicated())
        return false;
    for (uint32_t i = 0; i < 2; ++i) {
        const SIRSource& read = sum.Source(i);
        const CIRInstruction* dot = FindOperation(pass, sum, i, Vec4Dot3);
        if (!dot || read.HasModifier() || read.quadReplicated ||
            (GetSourceChannelsRead(sum, i) & ~dot->Destination(0).writeMask) != 0)
            continue;
        const uint32_t added = GetSourceChannelsRead(sum, 1 - i);
        if (!std::has_single_bit(added))
            continue;
        SIRSource addend = sum.Source(1 - i);
        for (uint32_t k = 0; k < 2; ++k) {
            SIRSource factor = dot->Source(k);
            addend.swizzle = factor.swizzle;
            if (!factor.IsRegister() || factor != addend || !dot->Source(1 - k).IsRegister())
                continue;
            factor.swizzle = static_cast<uint8_t>((factor.swizzle & 0x3F) | std::countr_zero(added) << 6);
            return pass.Replace(sum, Vec4DotHomogeneous, {dot->Source(1 - k), factor});
        }
    }
    return false;
}

// --- Writes of some components

bool HoldSameQuad(const CIRInstruction* a, const CIRInstruction* b)
{
    return a && b && a->opcode == BroadcastQuad && b->opcode == BroadcastQuad && a->Source(0) == b->Source(0);
}

// Removes a move that puts components where they are already.
bool RemoveIdleMove(CRewritePass& pass, CIRInstruction& move)
{
    const SIRSource& moved = move.Source(0);
    const SIRSource* old = move.TiedSourceCount() == 1 ? &move.TiedSource(0) : nullptr;
    if (!old || !old->IsRegister() || move.IsPredicated() || move.Destination(0).saturate ||
        moved.HasModifier() || !moved.IsRegister() || move.Destination(0).type != IRDataType::F32 ||
        !ReadsInOrder(move, 0))
        return false;
    const CIRInstruction* before = pass.DefinitionOf(*old);
    const bool readsQuad = moved.quadReplicated && before && before->opcode == BroadcastQuad &&
                           before->Source(0).reg == moved.reg && before->Source(0).element == moved.element;
    if (!readsQuad && (moved.quadReplicated || !HoldSameQuad(before, pass.DefinitionOf(moved))))
        return false;
    const uint32_t result = move.Destination(0).reg;
    if (!pass.Rename(result, old->reg))
        return false;
    pass.Remove(move);
    return true;
}

// Whether two operations read the same but for the components that they choose.
bool DifferInSwizzles(const CIRInstruction& a, const CIRInstruction& b)
{
    for (uint32_t i = 0; i < a.GetRegularSourceCount(); ++i) {
        SIRSource source = a.Source(i);
        const SIRSource& other = b.Source(i);
        if (source.quadReplicated && source.swizzle != other.swizzle)
            return false;
        source.swizzle = other.swizzle;
        if (source != other)
            return false;
    }
    return true;
}

// An operation that adds components to what the same operation has written computes all of them.
bool JoinPartialWrites(CRewritePass& pass, CIRInstruction& later)
{
    if (later.TiedSourceCount() != 1 || !later.TiedSource(0).IsRegister() ||
        later.AllDestinationCount() != 1 || later.IsDotProduct() || !later.AllowsSourceSwizzle() ||
        later.ExtraSourceCount() != 0)
        return false;
    const SIRSource& old = later.TiedSource(0);
    const CIRInstruction* first = pass.DefinitionOf(old);
    const SIRDestination result = later.Destination(0);
    if (!first || first->opcode != later.opcode || first->block != later.block || first->IsPredicated() ||
        first->AllDestinationCount() != 1 || first->ExtraSourceCount() != 0 ||
        !RunOnSameChannels(*first, later) || pass.chains.OnlyUser(old.reg) != &later ||
        first->precise != later.precise || first->GetRegularSourceCount() != later.GetRegularSourceCount())
        return false;
    const SIRDestination& written = first->Destination(0);
    if ((written.writeMask & result.writeMask) != 0 || written.saturate != result.saturate ||
        written.type != result.type || written.packing != result.packing || !DifferInSwizzles(*first, later))
        return false;
    // The later operation may read the old register itself as well.
    for (uint32_t i = 0; i < later.GetRegularSourceCount(); ++i)
        if (later.Source(i).IsRegister(old.reg))
            return false;

    const uint32_t tied = later.GetRegularSourceCount();
    for (uint32_t i = 0; i < tied; ++i) {
        SIRSource source = later.Source(i);
        source.swizzle = 0;
        for (uint32_t c = 0; c < 4; ++c) {
            const CIRInstruction& writer = written.writeMask >> c & 1 ? *first : later;
            source.swizzle |= SwizzleComponent(writer.Source(i).swizzle, c) << 2 * c;
        }
        if (!pass.SetSource(later, i, source))
            return false;
    }
    SIRDestination both = result;
    both.writeMask |= written.writeMask;
    SIRSource older = first->TiedSourceCount() != 0 ? first->TiedSource(0) : SIRSource();
    older.swizzle = static_cast<uint8_t>(older.IsRegister() ? older.TiedMask() & ~both.writeMask : 0);
    if (older.TiedMask() == 0) {
        older = SIRSource();
        older.swizzle = 0;
    }
    return pass.SetSource(later, tied, older) && pass.SetDestination(later, 0, both);
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {{Vec4Dot2, Vec4Dot4}, DropZeroTerms, kBeforeLastRound, Exactness::MayRound, {FoldDotProducts, IgnoreZeroSign, IgnoreNonFinite, ChangeRounding}},
    {Vec4Dot4, SumLastTerm,     kBeforeLastRound, Exactness::MayRound, {FoldDotProducts, ChangeRounding}},
    {Vec4Add,  AddToProducts,   kBeforeLastRound, Exactness::MayRound, {FoldDotProductAdds, ChangeRounding}},
    {Vec4Move, RemoveIdleMove,  kBeforeLastRound, Exactness::SameBits, {GatherComponents}},
    {{Vec4U32ToF32, Vec4MultiplyAdd}, JoinPartialWrites, kBeforeLastRound, Exactness::SameBits, {GatherComponents}},
    {{Vec4Maximum, Vec4Interpolate},  JoinPartialWrites, kBeforeLastRound, Exactness::SameBits, {GatherComponents}},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kVec4Rules = kRules;

} // namespace OXA
