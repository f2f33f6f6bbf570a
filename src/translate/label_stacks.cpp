#include "translate/label_stacks.h"

namespace OXA {

ErrorCode CLabelStacks::AllocateLabel(uint32_t& label)
{
    if (next_ == kMostLabels)
        return Refused();
    label = next_++;
    return ErrorCode::Success;
}

ErrorCode CLabelStacks::Push(SmallStack<uint32_t>& stack)
{
    uint32_t label = 0;
    const ErrorCode status = AllocateLabel(label);
    return Ok(status) ? stack.Push(label) : status;
}

ErrorCode CLabelStacks::Pop(SmallStack<uint32_t>& stack)
{
    if (stack.Empty())
        return Refused();
    stack.Pop();
    return ErrorCode::Success;
}

ErrorCode CLabelStacks::AllocateLoopLabels()
{
    ErrorCode status = Push(loopHeads_);
    if (Ok(status))
        status = Push(continues_);
    if (Ok(status))
        status = Push(breaks_);
    return status;
}

ErrorCode CLabelStacks::ReleaseLoopLabels()
{
    if (loopHeads_.Empty() || continues_.Empty() || breaks_.Empty())
        return Refused();
    loopHeads_.Pop();
    continues_.Pop();
    breaks_.Pop();
    return ErrorCode::Success;
}

ErrorCode CLabelStacks::GetFunctionLabel(uint32_t function, uint32_t& label)
{
    if (const uint32_t* known = functions_.Find(function)) {
        label = *known;
        return ErrorCode::Success;
    }
    const ErrorCode status = AllocateLabel(label);
    return Ok(status) ? functions_.Insert(function, label) : status;
}

ErrorCode CNamedLabels::GetLabel(CLabelStacks& stacks, uint32_t name, bool define, uint32_t& label)
{
    Entry* entry = labels_.Find(name);
    if (!entry) {
        ErrorCode status = stacks.AllocateLabel(label);
        if (Ok(status))
            status = labels_.Insert(name, {label, define});
        return status;
    }
    if (define && entry->defined)
        return Refused();
    entry->defined |= define;
    label = entry->label;
    return ErrorCode::Success;
}

} // namespace OXA
