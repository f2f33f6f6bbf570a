#include "support/list.h"

namespace OXA {

namespace {

constexpr uint32_t kMaxSpares = 33;

} // namespace

ListBase::~ListBase()
{
    while (SpareNode* node = spares_) {
        spares_ = node->next;
        FreeThreadBlock(node);
    }
}

void* ListBase::AcquireNode(size_t bytes)
{
    SpareNode* node = spares_;
    if (!node)
        return AllocateThreadBlock(bytes);
    spares_ = node->next;
    --spareCount_;
    return node;
}

void ListBase::RecycleNode(void* node)
{
    if (spareCount_ == kMaxSpares) {
        FreeThreadBlock(node);
        return;
    }
    spares_ = new (node) SpareNode{spares_};
    ++spareCount_;
}

void ListBase::Link(SListLinks* node, SListLinks* before)
{
    node->next = before;
    node->previous = before->previous;
    node->previous->next = node;
    before->previous = node;
    ++size_;
}

void ListBase::Unlink(SListLinks* node)
{
    node->previous->next = node->next;
    node->next->previous = node->previous;
    --size_;
}

// The other list ends up empty; this one must be.
void ListBase::TakeOver(ListBase& other)
{
    if (other.Empty())
        return;
    ends_.next = std::exchange(other.ends_.next, &other.ends_);
    ends_.previous = std::exchange(other.ends_.previous, &other.ends_);
    ends_.next->previous = ends_.previous->next = &ends_;
    size_ = std::exchange(other.size_, 0);
}

} // namespace OXA
