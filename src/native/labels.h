// Places in the code of a kernel that jumps name until their distances are known.
#pragma once

#include "support/hash_map.h"

#include <algorithm>

namespace OXA {

constexpr uint32_t kNoLabel = 0xFFFFFFFF;
// Each program of a kernel numbers its labels from 0 up to here.
constexpr uint32_t kMostLabels = 1 << 20;

// Where a branch lets channels go on: see NativeOpcode for what the two mean to each.
struct JumpLabels
{
    uint32_t jump = kNoLabel;
    uint32_t update = kNoLabel;

    bool HasAny() const { return jump != kNoLabel || update != kNoLabel; }
};

class CCodeLabels
{
public:
    // For jumps that emitters make of their own. The labels of the IR are numbered from below.
    uint32_t New() { return nextOwn_++; }

    // Each program of a kernel numbers its labels from 0 on. Here those of the next one follow the others.
    void BeginProgram() { firstOfProgram_ = next_; }
    uint32_t InKernel(uint32_t label)
    {
        if (label >= kFirstOwn)
            return label;
        next_ = std::max(next_, firstOfProgram_ + label + 1);
        return firstOfProgram_ + label;
    }

    ErrorCode Mark(uint32_t label, uint32_t instruction)
    {
        return label == kNoLabel ? Refused() : positions_.Insert(InKernel(label), instruction);
    }
    // The instruction behind the label; null when it was never marked.
    const uint32_t* Find(uint32_t label) const { return positions_.Find(label); }

    void Clear()
    {
        positions_.Clear();
        nextOwn_ = kFirstOwn;
        next_ = firstOfProgram_ = 0;
    }

private:
    static constexpr uint32_t kFirstOwn = 0x80000000;

    HashMap<uint32_t, uint32_t> positions_;
    uint32_t nextOwn_ = kFirstOwn;
    uint32_t next_ = 0; // of the IR
    uint32_t firstOfProgram_ = 0;
};

} // namespace OXA
