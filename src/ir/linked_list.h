// Instructions of a block, blocks of a function: objects in order, linked through themselves, so
// that nothing here allocates or searches.
#pragma once

#include "support/ref_ptr.h"

#include <cassert>
#include <cstddef>
#include <cstdint>

namespace OXA {

// Where objects of a long list mostly lie in its order, a walk fetches those that are some way ahead: each
// would otherwise be waited for. Addresses that hold nothing do no harm, but no pointer may be moved there.
inline void FetchAhead(const void* object, ptrdiff_t bytes)
{
    const uintptr_t there = reinterpret_cast<uintptr_t>(object) + static_cast<uintptr_t>(bytes);
    __builtin_prefetch(reinterpret_cast<const void*>(there));
    __builtin_prefetch(reinterpret_cast<const void*>(there + 64));
}

// Bytes to fetch ahead: as T says, or 0.
template <class T>
constexpr ptrdiff_t kFetchAhead = [] {
    if constexpr (requires { T::kBytesAhead; })
        return T::kBytesAhead;
    else
        return ptrdiff_t{0};
}();

// Walks along one of the links. Knows the next object before the loop's body runs, so the body may
// take out, replace or move the one it is given; what it inserts right behind that one is not visited.
// Ahead: so many bytes further on memory is asked for what will be read soon.
template <class T, T* T::*Link, ptrdiff_t Ahead = 0>
class LinkWalk
{
public:
    using difference_type = ptrdiff_t;
    using value_type = T;

    LinkWalk() = default;
    explicit LinkWalk(T* at) : at_(at), then_(at ? at->*Link : nullptr)
    {
        if constexpr (Ahead != 0)
            FetchAhead(at, Ahead);
    }
    T& operator*() const { return *at_; }
    T* operator->() const { return at_; }
    LinkWalk& operator++() { return *this = LinkWalk(then_); }
    LinkWalk operator++(int)
    {
        const LinkWalk old = *this;
        ++*this;
        return old;
    }
    bool operator==(const LinkWalk& other) const { return at_ == other.at_; }
    // A walk is a range of its own.
    LinkWalk begin() const { return *this; }
    LinkWalk end() const { return {}; }

private:
    T* at_ = nullptr;
    T* then_ = nullptr;
};

// Holds one reference to each object. T has the public members `T* previous` and `T* next`, which
// are null while it is in no list.
template <class T>
class LinkedList
{
public:
    using Forward = LinkWalk<T, &T::next, kFetchAhead<T>>;
    using Backward = LinkWalk<T, &T::previous, -kFetchAhead<T>>;

    LinkedList() = default;
    LinkedList(const LinkedList&) = delete;
    LinkedList& operator=(const LinkedList&) = delete;
    ~LinkedList() { Clear(); }

    bool IsEmpty() const { return !first_; }
    uint32_t Count() const { return count_; }
    T* First() const { return first_; }
    T* Last() const { return last_; }
    Forward begin() const { return Forward(first_); }
    Forward end() const { return {}; }
    Backward Reversed() const { return Backward(last_); }

    void Append(RefPtr<T> object) { InsertBefore(nullptr, std::move(object)); }
    // At the end when there is no place.
    void InsertBefore(T* place, RefPtr<T> object)
    {
        T* added = object.Detach();
        assert(!added->previous && !added->next && added != first_);
        added->previous = place ? place->previous : last_;
        added->next = place;
        (added->previous ? added->previous->next : first_) = added;
        (place ? place->previous : last_) = added;
        ++count_;
    }
    // Hands the list's reference to the caller.
    RefPtr<T> Remove(T& object)
    {
        (object.previous ? object.previous->next : first_) = object.next;
        (object.next ? object.next->previous : last_) = object.previous;
        object.previous = object.next = nullptr;
        --count_;
        return RefPtr<T>::Adopt(&object);
    }
    void Clear()
    {
        while (first_)
            Remove(*first_);
    }
    // Without a look at the objects: for those whose memory goes with that of their pool.
    void Abandon()
    {
        first_ = last_ = nullptr;
        count_ = 0;
    }

private:
    T* first_ = nullptr;
    T* last_ = nullptr;
    uint32_t count_ = 0;
};

} // namespace OXA
