/*
 * Finds how large a number can be, and whether it may be negative, by walking back through the
 * instructions that define it. Each known opcode combines the bounds of its sources, and whatever
 * isn't understood counts as any number. A phi is listed before its sources are followed, so a
 * walk around a loop stops at that entry and brings back what a round adds. The list and the
 * budget of looks last as long as the finder.
 */
#include "passes/analysis/number_bounds.h"

#include "ir/classes/control/declaration.h"

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kMostGroups = 1u << 16; // in a direction
constexpr uint32_t kMostThreads = 1024;    // of a group

NumberBounds BoundsOfPayload(PayloadKind kind)
{
    switch (kind) {
    case PayloadKind::ThreadHeader:
        return NumberBounds::UpTo(kMostGroups - 1);
    case PayloadKind::ComputeLocalId:
    case PayloadKind::ComputeLocalIndex:
        return NumberBounds::UpTo(kMostThreads - 1);
    default:
        return {};
    }
}

NumberBounds ShiftRight(NumberBounds bounds, uint32_t shift)
{
    // Any shift but 0 clears the sign bit: by 28, even a negative number becomes at most 15.
    if (bounds.mayBeNegative)
        return shift != 0 ? NumberBounds::UpTo(UINT32_MAX >> shift) : NumberBounds();
    bounds.most >>= shift;
    return bounds;
}

// A limit above says nothing of negative numbers. One of those may come from a round before.
NumberBounds LimitAbove(NumberBounds a, NumberBounds b)
{
    // Least prefers numbers that can't be negative. With the signs left in, any number against 7
    // would come out as 0 to 7, though the minimum may be -5.
    const bool mayBeNegative = a.mayBeNegative || b.mayBeNegative;
    a.mayBeNegative = b.mayBeNegative = false;
    NumberBounds smaller = a.Least(b);
    smaller.mayBeNegative = mayBeNegative;
    smaller.merge = std::min(a.merge, b.merge);
    smaller.added = std::max(a.added, b.added);
    return smaller;
}

} // namespace

NumberBounds CBoundsFinder::BoundsOf(const SIRSource& value)
{
    if (value.isImmediate) {
        const auto number = static_cast<int32_t>(value.Immediate());
        return {.most = number, .mayBeNegative = number < 0};
    }
    const CIRInstruction* const ir = pass_.DefinitionOf(value);
    // A predicated instruction may leave an older value in place. The budget also ends long
    // chains; running out only makes the answer looser.
    if (!ir || value.HasModifier() || ir->IsPredicated() || ir->TiedSourceCount() != 0 || looksLeft_ == 0)
        return {};
    --looksLeft_;
    const auto source = [this, ir](uint32_t i) { return BoundsOf(ir->Source(i)); };
    switch (ir->opcode) {
    case ScalarLoadImmediate:
    case RegisterMove:
    case ScalarMove:
    case BroadcastElement:
        return source(0);
    case DeclarePayloadRegister:
        return BoundsOfPayload(As<CIRPayloadDeclaration>(*ir).payloadKind);
    case ComputeScaledIndex: { // the number of a thread: its group's times the size, and its own there
        const std::optional<uint32_t> size = pass_.GetConstantSourceValue(*ir, 2);
        // In 64 bits the product can't wrap: a size of 8 gives at most 524287, and one above 32768
        // gives any number.
        return size ? NumberBounds::UpTo(int64_t{kMostGroups} * *size - 1) : NumberBounds();
    }
    case ComputeWidenWord:
        return source(0).Least(NumberBounds::UpTo(UINT16_MAX));
    case ScalarAddS32:
        return source(0).Plus(source(1));
    case ScalarShiftLeft: {
        const std::optional<uint32_t> shift = pass_.GetConstantSourceValue(*ir, 1);
        return shift ? source(0).Times(NumberBounds::UpTo(int64_t{1} << (*shift & 31))) : NumberBounds();
    }
    case ScalarShiftRight:
        // An unknown shift counts as 0, the loosest case.
        return ShiftRight(source(0), pass_.GetConstantSourceValue(*ir, 1).value_or(0) & 31);
    case ScalarAnd:
    case ScalarMinimumU32:
        // One source that can't be negative is enough: any number and 255 give at most 255.
        return source(0).Least(source(1));
    case ScalarMinimumS32:
        return LimitAbove(source(0), source(1));
    case ScalarMaximumS32: {
        const NumberBounds a = source(0), b = source(1);
        NumberBounds larger = a.Or(b);
        larger.mayBeNegative = a.mayBeNegative && b.mayBeNegative;
        return larger;
    }
    case ScalarMultiplyWideS32:
    case ScalarMultiplyWideU32:
        return ir->Destination(1).IsRegister(value.reg) ? source(0).Times(source(1)) : NumberBounds();
    case ScalarMultiplyAddS32:
    case ScalarMultiplyAddU32:
        return ir->Destination(0).IsRegister(value.reg) ? source(0).Times(source(1)).Plus(source(2))
                                                        : NumberBounds();
    case Phi:
        return BoundsOfMerge(*ir);
    default:
        return {};
    }
}

// In a loop, a source leads back to the merge itself.
NumberBounds CBoundsFinder::BoundsOfMerge(const CIRInstruction& phi)
{
    // Threads end long before that, whatever the loop counts.
    constexpr int64_t kMostRounds = 1 << 20;
    for (const Merge& known : merges_)
        if (known.ir == &phi)
            return known.bounds;
    const uint32_t index = merges_.Size();
    // INT32_MIN loses against every other limit in Or, so the entry adds only its link to the
    // loop. Outer merges are listed first, hence the smallest index is the outermost.
    if (!Ok(merges_.PushBack({&phi, {.most = INT32_MIN, .mayBeNegative = false, .merge = index}})))
        return {};
    NumberBounds all = {.most = INT32_MIN, .mayBeNegative = false};
    for (const SIRSource& source : phi.Sources())
        if (all = all.Or(BoundsOf(source)); all.mayBeNegative && all.most == INT32_MAX)
            break;
    // Numbers that grow too much are negative one day, also where they belong to a loop around.
    const NumberBounds atEnd = NumberBounds::UpTo(all.most + kMostRounds * all.added);
    // For a phi of 0 and itself plus 4, the limit is 4 * 2^20 = 4194304. With steps of 2048 it
    // would be 2^31, which UpTo turns into any number.
    if (all.mayBeNegative ? all.most == INT32_MAX || all.IsFromRoundBefore() : atEnd.mayBeNegative)
        all = {};
    else if (all.merge == index)
        all = atEnd;
    // What belongs to a loop around is only known there.
    merges_[index] = {all.IsFromRoundBefore() ? nullptr : &phi, all};
    // An entry set to null matches no phi, so a later question walks this one again.
    return all;
}

} // namespace OXA
