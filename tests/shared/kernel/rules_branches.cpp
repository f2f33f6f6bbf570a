#include "shared/kernel/rules_branches.h"

namespace OXA::TestTools {
namespace {

constexpr unsigned kJump = 32, kIf = 34, kElse = 36, kEndIf = 37, kLastBranch = 47, kAdd = 64;

// Jumps that are too far for a branch add to the instruction pointer.
bool AddsToPointer(const Instruction& i)
{
    return i.opcode == kAdd && i.destination->file == File::Architecture &&
           (i.destination->reg & 0xF0) == kInstructionPointer;
}

} // namespace

Targets TargetsOf(const Instruction& i)
{
    Targets targets;
    if (i.opcode == kJump && i.sources[1].file == File::Immediate)
        targets.jump = i.Next() + i.JumpBytes(static_cast<int32_t>(i.sources[1].immediate));
    if (AddsToPointer(i) && i.sources[1].file == File::Immediate)
        targets.jump = i.offset + static_cast<int32_t>(i.sources[1].immediate);
    if (i.jumpTarget)
        targets.jump = i.offset + i.JumpBytes(*i.jumpTarget);
    if (i.updateTarget && *i.updateTarget != 0)
        targets.update = i.offset + i.JumpBytes(*i.updateTarget);
    return targets;
}

bool Branches(const Instruction& i)
{
    return (i.opcode >= kJump && i.opcode <= kLastBranch) || AddsToPointer(i);
}

const Instruction* FindNextOfAll(const KernelView& kernel, const Instruction& i)
{
    const bool isForAll = AddsToPointer(i) && i.noMask && i.predicate == 0;
    return isForAll && i.sources[1].file == File::Immediate ? kernel.At(TargetsOf(i).jump) : nullptr;
}

std::vector<bool> FindArithmeticBranches(const KernelView& kernel)
{
    struct Construct
    {
        size_t begin, otherwise;
    };
    std::vector<bool> found(kernel.instructions.size());
    std::vector<Construct> open;
    for (size_t i = 0; i < found.size(); ++i) {
        const Instruction& instruction = kernel.instructions[i];
        if (instruction.opcode == kIf) {
            open.push_back({i, i});
        } else if (instruction.opcode == kElse && !open.empty()) {
            open.back().otherwise = i;
        } else if (instruction.opcode == kEndIf && !open.empty()) {
            found[open.back().begin] = found[open.back().otherwise] = found[i] = true;
            open.pop_back();
        } else if (instruction.IsSend() || Branches(instruction)) {
            open.clear();
        }
    }
    return found;
}

std::vector<bool> FindStarts(const KernelView& kernel, const std::vector<bool>& passedBranches)
{
    std::vector<bool> starts(kernel.instructions.size());
    const auto note = [&](int64_t offset) {
        if (const Instruction* i = kernel.At(offset))
            starts[static_cast<size_t>(i - kernel.instructions.data())] = true;
    };
    note(0);
    for (size_t number = 0; number < starts.size(); ++number) {
        const Instruction& i = kernel.instructions[number];
        if (!Branches(i) || (!passedBranches.empty() && passedBranches[number]))
            continue;
        const Targets targets = TargetsOf(i);
        note(i.Next());
        note(targets.jump);
        note(targets.update);
    }
    return starts;
}

} // namespace OXA::TestTools
