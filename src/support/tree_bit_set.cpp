/*
 * Keeps a set of bits as a tree with 64-bit words at the bottom and 32 children per node, where an
 * all-clear or all-set subtree is just the value 0 or ~0 in its slot. Single bits are reached by a
 * walk down from root_; ranges and set operations recurse through Fill and Combine. Whoever writes
 * below a uniform slot first calls Expand to give it a node, and Replace frees the nodes that a
 * slot loses.
 */
#include "support/tree_bit_set.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace OXA {

namespace {

constexpr uint64_t kNone = 0;
constexpr uint64_t kAll = ~uint64_t{0};

// SpanBits adds 5 per level because 32 is 1 << 5, so the two change together.
constexpr uint32_t kChildren = 32;

// A subtree of this level covers 1 << SpanBits(level) bits.
constexpr uint32_t SpanBits(uint32_t level) { return 6 + 5 * level; }

// Above level 0 this also tells a value from a node's address, which is never 0 or ~0.
constexpr bool IsUniform(uint64_t slot) { return slot == kNone || slot == kAll; }

// Needs a level of at least 1. Bit 2100 lies in child 1 at level 2 (2100 >> 11), and there in
// child 0 at level 1 (2100 >> 6 is 32, modulo 32).
constexpr uint32_t ChildIndex(uint64_t bit, uint32_t level)
{
    return (bit >> SpanBits(level - 1)) % kChildren;
}

// Up to 64 bits need depth 0, up to 2048 depth 1, up to 65536 depth 2. The largest sizes reach a
// span of 1 << 36, hence the 64-bit shift.
constexpr uint32_t DepthFor(uint32_t size)
{
    uint32_t depth = 0;
    while (uint64_t{1} << SpanBits(depth) < size)
        ++depth;
    return depth;
}

} // namespace

struct CTreeBitSet::Node
{
    Slot slots[kChildren];
};

void CTreeBitSet::Resize(uint32_t size)
{
    const uint32_t depth = DepthFor(size);
    while (depth_ < depth) {
        // The old root holds the lowest bits, so it becomes child 0 of the new one. An empty root
        // needs no node at any depth.
        if (root_ != kNone) {
            Slot above = kNone;
            // size_ stays as it was, which is how Exchange and CombineWith notice the failure.
            if (!Expand(above))
                return;
            NodeOf(above).slots[0] = root_;
            root_ = above;
        }
        ++depth_;
    }
    while (depth_ > depth) {
        if (!IsUniform(root_)) {
            // Child 0 is taken out first, because Replace frees everything that still hangs below
            // the old root.
            const Slot first = std::exchange(NodeOf(root_).slots[0], kNone);
            Replace(root_, depth_, first);
        }
        --depth_;
    }
    // Growing clears nothing, so bits cut off here would otherwise reappear later.
    if (size < size_)
        ClearRange(size, size_);
    size_ = size;
}

bool CTreeBitSet::TestBit(uint32_t bit) const { return bit < size_ && (WordOf(bit) >> (bit % 64) & 1) != 0; }

// Past the size, it may have any bits.
uint64_t CTreeBitSet::WordOf(uint32_t bit) const
{
    Slot slot = root_;
    for (uint32_t level = depth_; level > 0 && !IsUniform(slot); --level)
        slot = NodeOf(slot).slots[ChildIndex(bit, level)];
    // A uniform slot met on the way down is also the right value for each word below it.
    return slot;
}

bool CTreeBitSet::Exchange(uint32_t bit, bool value)
{
    // For UINT32_MAX, bit + 1 would wrap to 0 and empty the set.
    if (bit >= size_ && bit != UINT32_MAX)
        Resize(bit + 1);
    if (bit >= size_)
        return false;
    const Slot unchanged = value ? kAll : kNone;
    Slot* slot = &root_;
    for (uint32_t level = depth_; level > 0; --level) {
        // A slot that is uniformly `value` already has the bit so, and nothing is written.
        if (*slot == unchanged || !Expand(*slot))
            return value;
        slot = &NodeOf(*slot).slots[ChildIndex(bit, level)];
    }
    const Slot mask = Slot{1} << (bit % 64);
    const bool before = (*slot & mask) != 0;
    *slot = value ? *slot | mask : *slot & ~mask;
    return before;
}

uint32_t CTreeBitSet::FindNextSetIndex(uint32_t from) const
{
    // 64 bits wide, so that a step past the last subtree can't wrap around to 0.
    uint64_t bit = from;
    while (bit < size_) {
        Slot slot = root_;
        uint32_t level = depth_;
        while (level > 0 && !IsUniform(slot)) {
            const Node& node = NodeOf(slot);
            uint32_t index = ChildIndex(bit, level);
            slot = node.slots[index];
            --level;
            // The neighbours are at hand.
            while (slot == kNone && ++index < std::size(node.slots)) {
                slot = node.slots[index];
                // On to the start of the next sibling: at level 0, bit 70 becomes 128.
                bit = ((bit >> SpanBits(level)) + 1) << SpanBits(level);
            }
        }
        // Drops the bits before `bit`, so that countr_zero counts from there.
        if (level == 0)
            slot >>= bit % 64;
        // Above level 0 the slot can only be all set here, so `bit` itself is the answer.
        if (slot != kNone)
            return static_cast<uint32_t>(
                std::min<uint64_t>(level ? bit : bit + std::countr_zero(slot), size_));
        // Skips the rest of a clear subtree: at level 1, bit 100 becomes 2048.
        bit = ((bit >> SpanBits(level)) + 1) << SpanBits(level);
    }
    return size_;
}

void CTreeBitSet::SetRange(uint32_t from, uint32_t to)
{
    Fill(root_, depth_, 0, from, std::min(to, size_), kAll);
}

void CTreeBitSet::ClearRange(uint32_t from, uint32_t to)
{
    Fill(root_, depth_, 0, from, std::min(to, size_), kNone);
}

void CTreeBitSet::UnionWith(const CTreeBitSet& other)
{
    CombineWith(other, [](Slot a, Slot b) { return a | b; });
}

void CTreeBitSet::IntersectWith(const CTreeBitSet& other)
{
    CombineWith(other, [](Slot a, Slot b) { return a & b; });
}

void CTreeBitSet::SubtractWith(const CTreeBitSet& other)
{
    CombineWith(other, [](Slot a, Slot b) { return a & ~b; });
}

void CTreeBitSet::CopyFrom(const CTreeBitSet& other)
{
    if (this == &other)
        return;
    Resize(other.size_);
    if (size_ == other.size_) // where the nodes are that it has already
        Combine(root_, depth_, other.root_, other.depth_, [](Slot, Slot b) { return b; });
}

void CTreeBitSet::Swap(CTreeBitSet& other) noexcept
{
    // Later nodes must come from the pool that belongs to the tree, so it moves along.
    std::swap(pool_, other.pool_);
    std::swap(root_, other.root_);
    std::swap(size_, other.size_);
    std::swap(depth_, other.depth_);
}

bool CTreeBitSet::operator==(const CTreeBitSet& other) const
{
    return size_ == other.size_ && Equal(root_, other.root_, depth_);
}

// A uniform slot answers for each of its children.
CTreeBitSet::Slot CTreeBitSet::Child(Slot slot, uint32_t index)
{
    return IsUniform(slot) ? slot : NodeOf(slot).slots[index];
}

bool CTreeBitSet::Equal(Slot a, Slot b, uint32_t level)
{
    if (a == b)
        return true;
    if (level == 0 || (IsUniform(a) && IsUniform(b)))
        return false;
    // A node can have 32 equal uniform children, since Exchange and Fill don't collapse it, and
    // then equals a uniform slot.
    for (uint32_t i = 0; i < kChildren; ++i) {
        if (!Equal(Child(a, i), Child(b, i), level - 1))
            return false;
    }
    return true;
}

// Gives a uniform slot a node of its own; false without memory.
bool CTreeBitSet::Expand(Slot& slot)
{
    if (!IsUniform(slot))
        return true;
    auto* node = static_cast<Node*>(pool_->Allocate(sizeof(Node)));
    if (!node)
        return false;
    // The children take on the slot's value, so the set has the same bits as before.
    std::fill_n(node->slots, kChildren, slot);
    slot = reinterpret_cast<Slot>(node);
    return true;
}

void CTreeBitSet::Replace(Slot& slot, uint32_t level, Slot replacement)
{
    if (level > 0 && !IsUniform(slot)) {
        // At level 1 the children are words, which must not be followed as node addresses.
        if (level > 1)
            for (Slot& child : NodeOf(slot).slots)
                Replace(child, level - 1, kNone);
        CObjectAllocator::Free(&NodeOf(slot));
    }
    slot = replacement;
}

void CTreeBitSet::CollapseUniform(Slot& slot)
{
    const Slot first = NodeOf(slot).slots[0];
    // Uniform children own no nodes, so level 1 is enough to free this one node, whatever its real
    // level.
    if (IsUniform(first) && std::ranges::count(NodeOf(slot).slots, first) == kChildren)
        Replace(slot, 1, first);
}

// Makes the bits from..to-1 of a subtree that begins at `start` all clear or all set.
void CTreeBitSet::Fill(Slot& slot, uint32_t level, uint64_t start, uint64_t from, uint64_t to, Slot uniform)
{
    const uint64_t end = start + (uint64_t{1} << SpanBits(level));
    from = std::max(from, start);
    to = std::min(to, end);
    if (from >= to)
        return;
    if (from == start && to == end) {
        Replace(slot, level, uniform);
    } else if (level == 0) {
        // Bits 3 to 9 of the word at 0 give kAll << 3 and kAll >> 54. Both shifts stay below 64
        // because the range isn't empty.
        const Slot mask = (kAll << (from - start)) & (kAll >> (end - to));
        slot = (slot & ~mask) | (uniform & mask);
    } else if (slot != uniform && Expand(slot)) {
        // Children outside the range return at once, as their clipped range is empty.
        for (Slot& child : NodeOf(slot).slots) {
            Fill(child, level - 1, start, from, to, uniform);
            start += uint64_t{1} << SpanBits(level - 1);
        }
    }
}

template <class Operation>
void CTreeBitSet::CombineWith(const CTreeBitSet& other, Operation operation)
{
    if (size_ < other.size_)
        Resize(other.size_);
    // Without memory to grow, the whole operation is left out.
    if (size_ >= other.size_)
        Combine(root_, depth_, other.root_, other.depth_, operation);
}

// The operations are such that a uniform side either decides the result or leaves the other side
// as it is, so whole subtrees are settled at once.
template <class Operation>
void CTreeBitSet::Combine(Slot& slot, uint32_t level, Slot other, uint32_t otherLevel, Operation operation)
{
    if (level == 0) {
        slot = operation(slot, other);
        return;
    }
    // The bits of a less deep set all lie under the first child; the rest of it is clear.
    const bool higher = level > otherLevel;
    if (other == kNone || (other == kAll && !higher)) {
        // Tries both uniform values to see whether `other` alone decides. With `other` all set, a
        // union gives ~0 twice and replaces the subtree; an intersection gives 0 and ~0, so the
        // slot stays.
        if (operation(kNone, other) == operation(kAll, other))
            Replace(slot, level, operation(kNone, other));
        return;
    }
    // The same test from this side: an all-set slot survives any union, a clear one any
    // intersection.
    if (IsUniform(slot) && operation(slot, kNone) == operation(slot, kAll))
        return;
    if (!Expand(slot))
        return;
    Slot* children = NodeOf(slot).slots;
    if (level == 1 && !higher) { // most of the time: words on both sides
        const Slot* words = NodeOf(other).slots;
        for (uint32_t i = 0; i < kChildren; ++i)
            children[i] = operation(children[i], words[i]);
    } else {
        for (uint32_t i = 0; i < kChildren; ++i) {
            // A less deep `other` is handed down unchanged to child 0 until the levels meet; the
            // remaining children are combined with nothing.
            const Slot otherChild = !higher ? NodeOf(other).slots[i] : i == 0 ? other : kNone;
            if (!higher && IsUniform(children[i]) && IsUniform(otherChild))
                children[i] = operation(children[i], otherChild);
            else
                Combine(children[i], level - 1, otherChild, std::min(otherLevel, level - 1), operation);
        }
    }
    // Gives the node back if the result came out uniform, as after an intersection that leaves no
    // bits.
    CollapseUniform(slot);
}

} // namespace OXA
