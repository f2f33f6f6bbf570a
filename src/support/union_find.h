// Numbers that belong together, merged class by class.
#pragma once

#include "support/arrays.h"

namespace OXA {

class UnionFind
{
public:
    // Every number below the size is a class of its own.
    ErrorCode Initialize(uint32_t size)
    {
        if (!Ok(parents_.Resize(size)))
            return ErrorCode::OutOfMemory;
        for (uint32_t i = 0; i < size; ++i)
            parents_[i] = i;
        return ErrorCode::Success;
    }

    uint32_t Size() const { return parents_.Size(); }
    // One more, by itself.
    ErrorCode Add() { return parents_.PushBack(Size()); }

    // The member that stands for the class; a number past the size stands for itself.
    uint32_t Find(uint32_t member) const
    {
        if (member >= parents_.Size())
            return member;
        while (parents_[member] != member)
            member = parents_[member] = parents_[parents_[member]];
        return member;
    }
    bool Same(uint32_t a, uint32_t b) const { return Find(a) == Find(b); }

    // The class of `into` takes the other one in and keeps its representative.
    void Merge(uint32_t from, uint32_t into) { parents_[Find(from)] = Find(into); }

private:
    Array<uint32_t> parents_;
};

} // namespace OXA
