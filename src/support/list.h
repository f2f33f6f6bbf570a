// Doubly linked lists whose nodes come from the pools of the thread: a list stays on one thread.
#pragma once

#include "support/status.h"
#include "support/thread_pool.h"

#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>

namespace OXA {

struct SListLinks
{
    SListLinks* next = this;
    SListLinks* previous = this;
};

// What lists of all types share. A few nodes of removed entries are kept, so that moving an entry
// needs no memory and can't fail.
class ListBase
{
public:
    ListBase() = default;
    ListBase(const ListBase&) = delete;
    ListBase& operator=(const ListBase&) = delete;

    uint32_t Size() const { return size_; }
    bool Empty() const { return size_ == 0; }

protected:
    ~ListBase();

    void* AcquireNode(size_t bytes);
    void RecycleNode(void* node);
    void Link(SListLinks* node, SListLinks* before);
    void Unlink(SListLinks* node);
    void TakeOver(ListBase& other);

    SListLinks ends_; // next: the first node; previous: the last

private:
    struct SpareNode
    {
        SpareNode* next;
    };

    uint32_t size_ = 0;
    uint32_t spareCount_ = 0;
    SpareNode* spares_ = nullptr;
};

// List<T*> refers to objects of others, List<RefPtr<T>> keeps them alive. Iterators stay valid
// until their own entry is erased.
template <class T>
class List : public ListBase
{
    struct Node : SListLinks
    {
        explicit Node(T&& value) : value(std::move(value)) {}
        T value;
    };
    static_assert(sizeof(Node) <= kLargestThreadBlock && alignof(Node) <= 8);

public:
    class Iterator
    {
    public:
        Iterator() = default;
        T& operator*() const { return static_cast<Node*>(node_)->value; }
        T* operator->() const { return &**this; }
        Iterator& operator++()
        {
            node_ = node_->next;
            return *this;
        }
        Iterator& operator--()
        {
            node_ = node_->previous;
            return *this;
        }
        friend bool operator==(Iterator, Iterator) = default;

    private:
        friend List;
        explicit Iterator(SListLinks* node) : node_(node) {}
        SListLinks* node_ = nullptr;
    };

    List() = default;
    List(List&& other) noexcept { TakeOver(other); }
    List& operator=(List&& other) noexcept
    {
        if (this != &other) {
            Clear();
            TakeOver(other);
        }
        return *this;
    }
    ~List() { Clear(); }

    Iterator begin() const { return Iterator(ends_.next); }
    Iterator end() const { return Iterator(const_cast<SListLinks*>(&ends_)); }

    // Of a list that is not empty.
    T& Front() const { return *begin(); }
    T& Back() const { return *--end(); }

    ErrorCode PushFront(T value) { return InsertBefore(begin(), std::move(value)); }
    ErrorCode PushBack(T value) { return InsertBefore(end(), std::move(value)); }
    ErrorCode InsertBefore(Iterator position, T value)
    {
        void* block = AcquireNode(sizeof(Node));
        if (!block)
            return ErrorCode::OutOfMemory;
        Link(new (block) Node(std::move(value)), position.node_);
        return ErrorCode::Success;
    }

    // Copies of the other list's entries, in their order, before this list's first. All or none.
    ErrorCode Prepend(const List& other)
    {
        const Iterator first = begin();
        for (T& value : other) {
            if (!Ok(InsertBefore(first, value))) {
                while (begin() != first)
                    Erase(begin());
                return ErrorCode::OutOfMemory;
            }
        }
        return ErrorCode::Success;
    }

    // Returns the position behind the erased one.
    Iterator Erase(Iterator position)
    {
        Node* node = static_cast<Node*>(position.node_);
        const Iterator next(node->next);
        Unlink(node);
        node->~Node();
        RecycleNode(node);
        return next;
    }

    // Removes the first entry with this value; false when there is none.
    bool Remove(const T& value)
    {
        const Iterator position = Find(value);
        if (position == end())
            return false;
        Erase(position);
        return true;
    }

    Iterator Find(const T& value) const
    {
        Iterator position = begin();
        while (position != end() && !(*position == value))
            ++position;
        return position;
    }

    void Clear()
    {
        while (!Empty())
            Erase(begin());
    }
};

} // namespace OXA
