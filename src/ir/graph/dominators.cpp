#include "ir/graph/dominators.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kNone = 0xFFFFFFFF;
constexpr uint32_t kRoot = 0;

// A depth-first walk over all blocks, with a stack of its own: its depth follows the program.
class DepthFirstWalk
{
public:
    struct Visit
    {
        CBasicBlock* block;
        uint32_t parent; // index of a visit
    };

    Array<Visit> visits;          // in the order in which blocks were reached
    Array<CBasicBlock*> finished; // a block behind everything that it leads to
    Array<uint32_t> visitOf;      // by block number

    ErrorCode Run(const LinkedList<CBasicBlock>& blocks, uint32_t numberLimit, CBasicBlock& root,
                  const SFlowDirection& direction);

private:
    struct Open
    {
        uint32_t visit;
        uint32_t edges; // not yet followed; the last one goes first
    };

    bool IsVisited(const CBasicBlock& block) const { return visitOf[block.number] != kNone; }
    // Run made room for every block.
    void Enter(CBasicBlock& block, uint32_t parent, uint32_t edges)
    {
        visitOf[block.number] = visits.Size();
        (void)open_.PushBack({visits.Size(), edges});
        (void)visits.PushBack({&block, parent});
    }
    void Follow(Array<CBasicBlock*> CBasicBlock::*ahead);

    Array<Open> open_;
};

void DepthFirstWalk::Follow(Array<CBasicBlock*> CBasicBlock::*ahead)
{
    while (!open_.Empty()) {
        Open& top = open_.Back();
        CBasicBlock* block = visits[top.visit].block;
        if (top.edges != 0) {
            CBasicBlock* next = (block->*ahead)[--top.edges];
            if (!IsVisited(*next))
                Enter(*next, top.visit, (next->*ahead).Size());
            continue;
        }
        if (top.visit != kRoot)
            (void)finished.PushBack(block);
        open_.PopBack();
    }
}

ErrorCode DepthFirstWalk::Run(const LinkedList<CBasicBlock>& blocks, uint32_t numberLimit, CBasicBlock& root,
                              const SFlowDirection& direction)
{
    ErrorCode status = visits.Reserve(blocks.Count());
    Merge(status, finished.Reserve(blocks.Count()));
    Merge(status, open_.Reserve(blocks.Count()));
    Merge(status, visitOf.Resize(numberLimit));
    if (!Ok(status))
        return status;
    std::ranges::fill(visitOf, kNone);

    Enter(root, kRoot, (root.*direction.ahead).Size());
    Follow(direction.ahead);
    // What the root does not reach hangs on it: first the other ends, with all that they lead to,
    // then the loops that nothing enters or leaves, block by block.
    for (CBasicBlock& block : blocks) {
        if (!IsVisited(block) && (block.*direction.back).Empty()) {
            Enter(block, kRoot, (block.*direction.ahead).Size());
            Follow(direction.ahead);
        }
    }
    for (CBasicBlock& block : blocks) {
        if (!IsVisited(block)) {
            Enter(block, kRoot, 0);
            Follow(direction.ahead);
        }
    }
    return finished.PushBack(&root);
}

// Semidominators with path compression (Lengauer and Tarjan): near linear on every graph. Vertices
// are the visits of the walk.
class DominatorFinder
{
public:
    ErrorCode Run(const DepthFirstWalk& walk, Array<CBasicBlock*> CBasicBlock::*back);
    // A vertex that dominates another one has the smaller number.
    uint32_t ImmediateOf(uint32_t vertex) const { return vertices_[vertex].immediate; }

private:
    struct Vertex
    {
        uint32_t semi;              // smallest number that reaches it past its parents
        uint32_t best;              // the vertex with the smallest semi on the compressed path up
        uint32_t ancestor = kNone;  // in the forest of finished vertices
        uint32_t immediate = kNone; // until the end, one that has the same dominator
        uint32_t firstWaiting = kNone;
        uint32_t nextWaiting = kNone; // among those with the same semidominator
    };

    uint32_t Evaluate(uint32_t vertex);

    Array<Vertex> vertices_;
    Array<uint32_t> path_;
};

uint32_t DominatorFinder::Evaluate(uint32_t vertex)
{
    if (vertices_[vertex].ancestor == kNone)
        return vertex;
    path_.Clear();
    for (uint32_t at = vertex; vertices_[vertices_[at].ancestor].ancestor != kNone;
         at = vertices_[at].ancestor)
        (void)path_.PushBack(at);
    for (; !path_.Empty(); path_.PopBack()) {
        Vertex& at = vertices_[path_.Back()];
        const Vertex& above = vertices_[at.ancestor];
        if (vertices_[above.best].semi < vertices_[at.best].semi)
            at.best = above.best;
        at.ancestor = above.ancestor;
    }
    return vertices_[vertex].best;
}

ErrorCode DominatorFinder::Run(const DepthFirstWalk& walk, Array<CBasicBlock*> CBasicBlock::*back)
{
    const uint32_t count = walk.visits.Size();
    ErrorCode status = vertices_.Resize(count);
    Merge(status, path_.Reserve(count));
    if (!Ok(status))
        return status;
    for (uint32_t i = 0; i < count; ++i)
        vertices_[i] = {.semi = i, .best = i};

    for (uint32_t i = count - 1; i != kRoot; --i) {
        Vertex& vertex = vertices_[i];
        const uint32_t parent = walk.visits[i].parent;
        vertex.semi = parent;
        for (const CBasicBlock* from : walk.visits[i].block->*back)
            vertex.semi = std::min(vertex.semi, vertices_[Evaluate(walk.visitOf[from->number])].semi);
        vertex.nextWaiting = std::exchange(vertices_[vertex.semi].firstWaiting, i);
        vertex.ancestor = parent;
        for (uint32_t waiting = std::exchange(vertices_[parent].firstWaiting, kNone); waiting != kNone;
             waiting = vertices_[waiting].nextWaiting) {
            const uint32_t best = Evaluate(waiting);
            vertices_[waiting].immediate = vertices_[best].semi < vertices_[waiting].semi ? best : parent;
        }
    }
    vertices_[kRoot].immediate = kRoot;
    for (uint32_t i = 1; i < count; ++i)
        if (vertices_[i].immediate != vertices_[i].semi)
            vertices_[i].immediate = vertices_[vertices_[i].immediate].immediate;
    return status;
}

} // namespace

ErrorCode OrderBlocks(const LinkedList<CBasicBlock>& blocks, uint32_t numberLimit, CBasicBlock& root,
                      const SFlowDirection& direction, Array<CBasicBlock*>& order)
{
    DepthFirstWalk walk;
    const ErrorCode status = walk.Run(blocks, numberLimit, root, direction);
    if (!Ok(status))
        return status;
    std::ranges::reverse(walk.finished);
    order.Swap(walk.finished);
    for (uint32_t i = 0; i < order.Size(); ++i)
        (order[i]->*direction.tree).order = i;
    return status;
}

ErrorCode BuildDominatorTree(const LinkedList<CBasicBlock>& blocks, uint32_t numberLimit, CBasicBlock& root,
                             const SFlowDirection& direction)
{
    DepthFirstWalk walk;
    DominatorFinder finder;
    ErrorCode status = walk.Run(blocks, numberLimit, root, direction);
    if (Ok(status))
        status = finder.Run(walk, direction.back);
    if (!Ok(status))
        return status;

    const uint32_t count = walk.visits.Size();
    Array<uint32_t> sizes; // of the subtrees
    status = sizes.Resize(count);
    if (!Ok(status))
        return status;
    for (uint32_t i = count - 1; i != kRoot; --i)
        sizes[finder.ImmediateOf(i)] += ++sizes[i];

    // A subtree takes consecutive numbers: each child the next that its parent has left.
    Array<uint32_t>& unused = sizes;
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t parent = finder.ImmediateOf(i);
        const uint32_t size = i == kRoot ? count : sizes[i];
        const uint32_t first = i == kRoot ? 0 : std::exchange(unused[parent], unused[parent] + size);
        SDominance& node = walk.visits[i].block->*direction.tree;
        node = {.immediate = walk.visits[parent].block,
                .order = node.order,
                .first = first,
                .last = first + size};
        unused[i] = first + 1;
    }
    // Last to first, so that children stand in the order of the code.
    for (CBasicBlock& block : blocks.Reversed()) {
        SDominance& node = block.*direction.tree;
        if (node.immediate != &block)
            node.nextSibling = std::exchange((node.immediate->*direction.tree).firstChild, &block);
    }
    return status;
}

} // namespace OXA
