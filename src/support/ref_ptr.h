// Ownership by reference count.
#pragma once

#include "support/heap.h"
#include "support/status.h"

#include <cstdint>
#include <utility>

namespace OXA {

// Base of shared objects. The count is plain: one compile runs on one thread.
class RefCounted : public HeapAllocated
{
public:
    RefCounted() = default;
    RefCounted(const RefCounted&) : RefCounted() {}
    RefCounted& operator=(const RefCounted&) { return *this; }

    void AddReference() const { ++references_; }
    void Release() const
    {
        if (--references_ == 0)
            delete this; // by the operator of the object's own class, which knows its pool
    }
    uint32_t ReferenceCount() const { return references_; }

protected:
    virtual ~RefCounted() = default;

private:
    mutable uint32_t references_ = 0;
};

// Holds one reference. A factory returns it empty when it failed; a plain pointer beside it
// always means "not mine".
template <class T>
class RefPtr
{
public:
    RefPtr() = default;
    RefPtr(std::nullptr_t) {}
    explicit RefPtr(T* object) : object_(object)
    {
        if (object_)
            object_->AddReference();
    }
    RefPtr(const RefPtr& other) : RefPtr(other.object_) {}
    RefPtr(RefPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class U>
    RefPtr(const RefPtr<U>& other) : RefPtr(other.Get())
    {
    }
    template <class U>
    RefPtr(RefPtr<U>&& other) noexcept : object_(other.Detach())
    {
    }
    ~RefPtr() { Reset(); }

    RefPtr& operator=(RefPtr other) noexcept
    {
        std::swap(object_, other.object_);
        return *this;
    }

    void Reset()
    {
        if (T* object = std::exchange(object_, nullptr))
            object->Release();
    }

    // Hands the reference to the caller; Adopt takes one over.
    [[nodiscard]] T* Detach() { return std::exchange(object_, nullptr); }
    static RefPtr Adopt(T* object)
    {
        RefPtr pointer;
        pointer.object_ = object;
        return pointer;
    }

    T* Get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    friend bool operator==(const RefPtr& a, const RefPtr& b) { return a.object_ == b.object_; }

private:
    T* object_ = nullptr;
};

// A new heap object, or an empty pointer when there is no memory.
template <class T, class... Arguments>
RefPtr<T> MakeRef(Arguments&&... arguments)
{
    return RefPtr<T>(new T(std::forward<Arguments>(arguments)...));
}

// Ends a factory: `return Initialized(MakeRef<T>(...), ...)`. Constructors can't fail, Initialize
// can; the object is then released and the pointer empty.
template <class T, class... Arguments>
RefPtr<T> Initialized(RefPtr<T> object, Arguments&&... arguments)
{
    if (object && !Ok(object->Initialize(std::forward<Arguments>(arguments)...)))
        object.Reset();
    return object;
}

} // namespace OXA
