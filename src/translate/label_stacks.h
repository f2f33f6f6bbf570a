// The labels of one translation: who jumps where in structured control flow.
#pragma once

#include "native/labels.h"
#include "support/hash_map.h"
#include "support/small_stack.h"

namespace OXA {

// Hands out label numbers and remembers those of the constructs that are open, innermost on top.
// One per stage translator; its back translator uses it as well.
class CLabelStacks
{
public:
    ErrorCode AllocateLabel(uint32_t& label);

    // A loop has three consecutive labels.
    ErrorCode AllocateLoopLabels();
    ErrorCode ReleaseLoopLabels();
    uint32_t GetLoopHeadLabel() const { return loopHeads_.Top(); }
    uint32_t GetContinueLabel() const { return continues_.Top(); }
    uint32_t GetBreakLabel() const { return breaks_.Top(); }

    // Where the channels that left the innermost construct early wait for the others.
    ErrorCode PushBranchLabel() { return Push(branches_); }
    ErrorCode PopBranchLabel() { return Pop(branches_); }
    uint32_t GetBranchLabel() const { return branches_.Top(); }
    bool IsBranchLabelStackEmpty() const { return branches_.Empty(); }

    // The same label for the same function, whether it is called or defined first.
    ErrorCode GetFunctionLabel(uint32_t function, uint32_t& label);

private:
    ErrorCode Push(SmallStack<uint32_t>& stack);
    static ErrorCode Pop(SmallStack<uint32_t>& stack);

    uint32_t next_ = 0;
    SmallStack<uint32_t> loopHeads_;
    SmallStack<uint32_t> continues_;
    SmallStack<uint32_t> breaks_;
    SmallStack<uint32_t> branches_;
    HashMap<uint32_t, uint32_t> functions_;
};

// Labels that the program itself names by a number, for jumps between any two places.
class CNamedLabels
{
public:
    bool Empty() const { return labels_.Empty(); }

    // The label of a name, made on first use. Only one place may define it.
    ErrorCode GetLabel(CLabelStacks& stacks, uint32_t name, bool define, uint32_t& label);
    bool IsDefined(uint32_t name) const { return labels_.Get(name).defined; }

private:
    struct Entry
    {
        uint32_t label = 0;
        bool defined = false;
    };
    HashMap<uint32_t, Entry> labels_;
};

} // namespace OXA
