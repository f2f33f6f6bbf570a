// Sets of small numbers that are emptied often: that takes no time, whatever they held.
#pragma once

#include "support/arrays.h"

namespace OXA {

// Iterates in the order of insertion, until a member is removed.
class CSparseSet
{
public:
    uint32_t Size() const { return members_.Size(); }
    bool Empty() const { return members_.Empty(); }
    const uint32_t* begin() const { return members_.begin(); }
    const uint32_t* end() const { return members_.end(); }

    bool Contains(uint32_t value) const
    {
        const uint32_t position = positions_.Get(value);
        return position < members_.Size() && members_[position] == value;
    }
    ErrorCode Insert(uint32_t value)
    {
        if (Contains(value))
            return ErrorCode::Success;
        if (!Ok(positions_.SetAt(value, members_.Size())))
            return ErrorCode::OutOfMemory;
        return members_.PushBack(value);
    }
    void Remove(uint32_t value)
    {
        if (!Contains(value))
            return;
        const uint32_t position = positions_[value];
        const uint32_t last = members_.PopBack();
        if (last != value) {
            members_[position] = last;
            positions_[last] = position;
        }
    }
    void Clear() { members_.Clear(); }

private:
    Array<uint32_t> positions_; // where each member stands; stale for the others
    Array<uint32_t> members_;
};

} // namespace OXA
