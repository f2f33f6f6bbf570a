// What needs the whole kernel: where branches lead, and what follows the code.
#include "shared/kernel/rules/rules.h"

#include <algorithm>

namespace OXA::TestTools {
namespace {

constexpr unsigned kJump = 32, kIf = 34, kElse = 36, kEndIf = 37, kLoopEnd = 39, kLoopExit = 40,
                   kLoopContinue = 41, kCall = 44;

// Where else an instruction leads than to the next one. 0 where it has no such target.
struct Targets
{
    int64_t jump = 0, update = 0;
};
Targets TargetsOf(const Instruction& i)
{
    Targets targets;
    if (i.jumpTarget && i.opcode != kCall)
        targets.jump = i.offset + i.JumpBytes(*i.jumpTarget);
    if (i.updateTarget && *i.updateTarget != 0)
        targets.update = i.offset + i.JumpBytes(*i.updateTarget);
    return targets;
}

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
    return Find(kernel, [&](const Instruction& i) {
        const Targets targets = TargetsOf(i);
        return (targets.jump != 0 && !kernel.At(targets.jump)) ||
               (targets.update != 0 && !kernel.At(targets.update));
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
        return (i.jumpTarget || i.opcode == kJump) && next && HasAddress(*next);
    });
}

const KernelRule kRules[] = {
    {"branches lead to instructions", FindLostBranch},
    {"branches name the ends of what they leave", FindWrongEnd},
    {"512 bytes of zeros follow", FindMissingSpace},
    {"this chip reads no address right behind a branch", FindAddressBehindBranch},
};

} // namespace

const std::span<const KernelRule> kFlowRules = kRules;

} // namespace OXA::TestTools
