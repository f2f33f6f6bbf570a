// Stacks for what is nested in a program: four levels deep, they need no memory of their own.
#pragma once

#include "support/arrays.h"

namespace OXA {

// A program that closes more than it opened meets an empty stack: a T{} lies there, and taking
// it away changes nothing.
template <class T>
class SmallStack
{
public:
    uint32_t Size() const { return size_; }
    bool Empty() const { return size_ == 0; }

    ErrorCode Push(T value)
    {
        if (size_ >= kInline && !Ok(deeper_.PushBack(value)))
            return ErrorCode::OutOfMemory;
        if (size_ < kInline)
            inline_[size_] = value;
        ++size_;
        return ErrorCode::Success;
    }
    T Top() const
    {
        if (size_ > kInline)
            return deeper_.Back();
        return size_ ? inline_[size_ - 1] : T{};
    }
    T Pop()
    {
        if (size_ == 0)
            return T{};
        return --size_ >= kInline ? deeper_.PopBack() : inline_[size_];
    }

private:
    static constexpr uint32_t kInline = 4;

    uint32_t size_ = 0;
    T inline_[kInline] = {};
    Array<T> deeper_;
};

} // namespace OXA
