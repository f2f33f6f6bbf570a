#include "native/code_buffer.h"

#include <algorithm>
#include <cstring>

namespace OXA {

ErrorCode CNativeCode::Append(const SNativeInstruction& instruction, const JumpLabels& labels)
{
    if (labels.HasAny()) {
        const bool oneEarlier = NativeFields::kMarker.Read(instruction);
        const ErrorCode status = jumps_.PushBack(
            {Count(), labels_.InKernel(labels.jump), labels_.InKernel(labels.update), oneEarlier});
        if (!Ok(status))
            return status;
    }
    void* place = bytes_.Allocate(sizeof instruction);
    if (!place)
        return ErrorCode::OutOfMemory;
    std::memcpy(place, &instruction, sizeof instruction);
    if (labels.HasAny())
        NativeFields::kMarker.Write(*static_cast<SNativeInstruction*>(place), 0);
    return ErrorCode::Success;
}

uint32_t CNativeCode::NewLabelOfBody(uint32_t body)
{
    const uint32_t label = NewLabel();
    return Ok(bodyLabels_.Insert(body, label)) ? label : kNoLabel;
}

uint32_t CNativeCode::TakeLabelOfBody(uint32_t body)
{
    const uint32_t* const newest = bodyLabels_.Find(body);
    const uint32_t label = newest ? *newest : kNoLabel;
    bodyLabels_.Remove(body); // the one before is the newest again
    return label;
}

ErrorCode CNativeCode::InsertBranchBeforeLast(const SNativeInstruction& branch, uint32_t label)
{
    const std::span<const SNativeInstruction> before = Instructions();
    if (before.empty())
        return ErrorCode::OutOfMemory;
    const uint32_t last = NewLabel();
    ErrorCode status = MarkLabel(last);
    if (label != kNoLabel)
        Merge(status, labels_.Mark(label, Count() - 1));
    Merge(status, jumps_.PushBack({Count() - 1, last}));
    Merge(status, Append(SNativeInstruction(before.back())));
    const std::span<SNativeInstruction> after = Instructions();
    if (!Ok(status) || after.empty())
        return ErrorCode::OutOfMemory;
    after[after.size() - 2] = branch;
    if (!blockEnds_.Empty())
        blockEnds_.Back() = Count() - 1;
    return status;
}

std::span<SNativeInstruction> CNativeCode::Instructions()
{
    auto* first = static_cast<SNativeInstruction*>(bytes_.Flatten());
    return {first, first ? Count() : 0};
}

ErrorCode CNativeCode::EndBlock()
{
    ++runs_;
    const uint32_t last = Count() - 1;
    const bool isNew = Count() > 0 && (blockEnds_.Empty() || blockEnds_.Back() != last);
    return isNew ? blockEnds_.PushBack(last) : ErrorCode::Success;
}

ErrorCode CNativeCode::IsolateLastInstruction()
{
    ErrorCode status = ErrorCode::Success;
    if (Count() > 1 && (blockEnds_.Empty() || blockEnds_.Back() < Count() - 2))
        status = blockEnds_.PushBack(Count() - 2);
    Merge(status, EndBlock());
    return status;
}

ErrorCode CNativeCode::InsertBefore(std::span<const uint32_t> places, const SNativeInstruction& instruction,
                                    bool branchesSkip)
{
    const uint32_t oldCount = Count();
    if (!bytes_.Allocate(static_cast<uint32_t>(places.size_bytes() / sizeof(uint32_t) * sizeof instruction)))
        return ErrorCode::OutOfMemory;
    const std::span<SNativeInstruction> code = Instructions();
    if (code.empty())
        return ErrorCode::OutOfMemory;

    // From the end, so that everything moves once.
    uint32_t end = oldCount;
    for (size_t i = places.size(); i-- > 0;) {
        std::move_backward(&code[places[i]], &code[0] + end, &code[0] + end + i + 1);
        code[places[i] + i] = instruction;
        end = places[i];
    }

    const auto moved = [&](uint32_t index) {
        const auto inFront = std::upper_bound(places.begin(), places.end(), index) - places.begin();
        return index + static_cast<uint32_t>(inFront);
    };
    const auto movedTarget = [&](uint32_t index) {
        const auto inFront = std::lower_bound(places.begin(), places.end(), index) - places.begin();
        return index + static_cast<uint32_t>(inFront);
    };
    const auto opcodeAt = [&](uint32_t index) {
        return static_cast<NativeOpcode>(NativeFields::kOpcode.Read(code[index]));
    };
    // Channels that wait for an instruction are found only right behind the branch in front of it, unless
    // that branch leads to the instruction anyway, as it does where a block ends.
    const auto mayWaitBehindBranch = [&](const Jump& jump, uint32_t index) {
        if (index <= jump.instruction || opcodeAt(moved(jump.instruction)) == NativeOpcode::Jump)
            return false;
        if (index < oldCount) {
            const NativeOpcode target = opcodeAt(moved(index));
            if (IsJoin(target) || target == NativeOpcode::GotoJoin)
                return false;
        }
        const NativeOpcode inFront = opcodeAt(movedTarget(index) - 1);
        return HasJumpTarget(inFront) && inFront != NativeOpcode::Jump;
    };
    const auto newTarget = [&](const Jump& jump, uint32_t index) {
        return branchesSkip && !mayWaitBehindBranch(jump, index) ? moved(index) : movedTarget(index);
    };
    for (Jump& jump : jumps_) {
        jump.jump = newTarget(jump, jump.jump);
        if (jump.update != kNoLabel)
            jump.update = newTarget(jump, jump.update);
        jump.instruction = moved(jump.instruction);
    }
    for (uint32_t& blockEnd : blockEnds_)
        blockEnd = moved(blockEnd);
    constexpr uint32_t kBytes = sizeof(SNativeInstruction);
    subroutines.Relocate([&](uint32_t call) { return moved(call / kBytes) * kBytes; },
                         [&](uint32_t body) {
                             const uint32_t index = body / kBytes;
                             return (branchesSkip ? moved(index) : movedTarget(index)) * kBytes;
                         });
    return ErrorCode::Success;
}

bool CNativeCode::LoadsDistances()
{
    const std::span<const SNativeInstruction> code = Instructions();
    return !code.empty() && std::ranges::any_of(Jumps(), [&](const Jump& jump) {
        return static_cast<NativeOpcode>(NativeFields::kOpcode.Read(code[jump.instruction])) ==
               NativeOpcode::Move;
    });
}

void CNativeCode::Reset()
{
    ++runs_;
    bytes_.Reset();
    labels_.Clear();
    bodyLabels_.Clear();
    jumps_.Clear();
    blockEnds_.Clear();
    positions_.Clear();
    subroutines.Clear();
    hasFarTargets = false;
}

} // namespace OXA
