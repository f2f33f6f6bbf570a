// What needs the whole kernel: where branches lead, how threads end, and what follows the code.
#include "shared/kernel/rules_branches.h"

#include <algorithm>
#include <set>

namespace OXA::TestTools {
namespace {

constexpr unsigned kIf = 34, kBranch = 35, kElse = 36, kEndIf = 37, kLoopEnd = 39, kLoopExit = 40,
                   kLoopContinue = 41, kCall = 44, kReturn = 45, kGoto = 46, kJoin = 47;
constexpr unsigned kRenderTarget = 5;

const Instruction* Find(const KernelView& kernel, auto isBroken)
{
    const auto found = std::ranges::find_if(kernel.instructions, isBroken);
    return found == kernel.instructions.end() ? nullptr : &*found;
}

bool LeadsTo(const KernelView& kernel, int64_t offset, unsigned opcode)
{
    const Instruction* target = kernel.At(offset);
    return target && target->opcode == opcode;
}

const Instruction* FindLostBranch(const KernelView& kernel)
{
    // Behind the end of a thread one may lead past all functions, to where other kernels may follow.
    std::set<int64_t> ends;
    for (const Instruction& i : kernel.instructions)
        if (!kernel.At(i.Next()))
            ends.insert(i.Next());
    const auto isLost = [&](int64_t target) {
        return target != 0 && !kernel.At(target) && !ends.contains(target);
    };
    return Find(kernel, [&](const Instruction& i) {
        const Targets targets = TargetsOf(i);
        return isLost(targets.jump) || isLost(targets.update);
    });
}

const Instruction* FindWrongEnd(const KernelView& kernel)
{
    return Find(kernel, [&](const Instruction& i) {
        const Targets targets = TargetsOf(i);
        switch (i.opcode) {
        case kIf:
            return !LeadsTo(kernel, targets.update, kEndIf);
        case kElse:
            return !LeadsTo(kernel, targets.jump, kEndIf);
        case kLoopExit:
            return !LeadsTo(kernel, targets.update, kLoopEnd);
        case kLoopContinue: // to the first place where lanes of the round may come back
            return !LeadsTo(kernel, targets.update, kLoopEnd) && !LeadsTo(kernel, targets.update, kEndIf);
        default:
            return false;
        }
    });
}

// Without lanes, execution goes on from the end of a branch: inside of another construct at that one's end,
// and otherwise right behind, or where code begins that such lanes need not have run.
const Instruction* FindSkippedBranch(const KernelView& kernel)
{
    return Find(kernel, [&](const Instruction& i) {
        const Instruction* const target = i.opcode == kEndIf ? kernel.At(TargetsOf(i).jump) : nullptr;
        return target > &i && !Branches(*target) && std::find_if(&i + 1, target, Branches) != target;
    });
}

// The `else` that ends right at an offset.
std::optional<int64_t> ElseBefore(const KernelView& kernel, int64_t offset)
{
    for (const unsigned size : {8, 16})
        if (const Instruction* i = kernel.At(offset - size); i && i->opcode == kElse && i->size == size)
            return i->offset;
    return std::nullopt;
}

// Lanes that branched off wait at the place that their branch names. A jump that no lane is left for goes on
// behind it, so they would wait for ever. Those of jumps to any place wait at joins, which only such jumps
// may leave without a lane. Jumps that never happen have lost theirs.
const Instruction* FindJumpPastWaitingLanes(const KernelView& kernel)
{
    std::set<int64_t> ends, joins;
    for (const Instruction& i : kernel.instructions) {
        if (!i.jumpTarget || i.opcode == kBranch || i.opcode == kCall || i.opcode == kReturn ||
            i.opcode == kJoin)
            continue;
        const Targets targets = TargetsOf(i);
        const auto isPassed = [&](const std::set<int64_t>& places) {
            const auto place = places.upper_bound(i.offset);
            return place != places.end() && *place < targets.jump;
        };
        if (isPassed(ends) || (i.opcode == kGoto && isPassed(joins)))
            return &i;
        if (i.opcode == kIf)
            ends.insert(ElseBefore(kernel, targets.jump).value_or(targets.jump));
        else if (i.opcode == kElse)
            ends.insert(targets.jump);
        else if (i.opcode == kLoopExit || i.opcode == kLoopContinue)
            ends.insert(targets.update);
        else if (i.opcode == kGoto && LeadsTo(kernel, targets.update, kJoin))
            joins.insert(targets.update);
    }
    return nullptr;
}

// Without one of its lanes the thread would stay. Pixels that are gone may be left out of their colours.
const Instruction* FindEndForSomeLanes(const KernelView& kernel)
{
    return Find(kernel, [&](const Instruction& i) {
        return i.endOfThread && i.predicate != 0 &&
               (i.function != kRenderTarget || kernel.chip.Has(Workaround::HeaderForDiscard));
    });
}

// The hardware fetches ahead.
const Instruction* FindMissingSpace(const KernelView& kernel)
{
    constexpr size_t kSpace = 512;
    const Instruction& last = kernel.instructions.back();
    return last.Next() + kSpace > kernel.code.size() ? &last : nullptr;
}

bool HasAddress(const Instruction& i)
{
    return (i.destination && i.destination->indirect) || std::ranges::any_of(i.sources, &Source::indirect);
}
const Instruction* FindAddressBehindBranch(const KernelView& kernel)
{
    if (!kernel.chip.Has(Workaround::NopAfterBranchToIndirect))
        return nullptr;
    return Find(kernel, [&](const Instruction& i) {
        const Instruction* next = kernel.At(i.Next());
        return Branches(i) && next && HasAddress(*next);
    });
}

const KernelRule kRules[] = {
    {"branches lead to instructions", FindLostBranch},
    {"branches name the ends of what they leave", FindWrongEnd},
    {"no jump passes a place where lanes wait", FindJumpPastWaitingLanes},
    {"no end of a branch leads past others", FindSkippedBranch},
    {"a thread ends whatever its lanes do", FindEndForSomeLanes},
    {"512 bytes of zeros follow", FindMissingSpace},
    {"this chip reads no address right behind a branch", FindAddressBehindBranch},
};

} // namespace

const std::span<const KernelRule> kFlowRules = kRules;

} // namespace OXA::TestTools
