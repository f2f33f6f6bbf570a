#include "ir/graph/dominators.h"

#include <algorithm>
#include <ranges>

namespace OXA {
namespace {

constexpr uint32_t kNone = 0xFFFFFFFF;
constexpr uint32_t kRoot = 0;

// One tree after the other, in the same memory.
class CTreeBuilder
{
public:
    explicit CTreeBuilder(std::span<CBasicBlock* const> code) : code_(code) {}

    ErrorCode Build(const CEdgeTable& ahead, const CEdgeTable& back, const CBasicBlock& root,
                    SDominance CBasicBlock::*tree, Array<uint32_t>& immediate);
    // The blocks that the last walk reached, each behind everything that it leads to.
    std::span<const uint32_t> Finished() const { return {finished_.Data(), finished_.Size()}; }

private:
    // A block where the walk came by. One that dominates another has the smaller index.
    struct SVertex
    {
        uint32_t block;
        uint32_t parent;
        uint32_t semi;              // smallest index that reaches it past its parents
        uint32_t best;              // the vertex with the smallest semi on the compressed path up
        uint32_t ancestor = kNone;  // in the forest of finished vertices
        uint32_t immediate = kNone; // until the end, one that has the same dominator
        uint32_t firstWaiting = kNone;
        uint32_t nextWaiting = kNone; // among those with the same semidominator
    };
    struct SOpen
    {
        uint32_t vertex;
        uint32_t edges; // not yet followed; the last one goes first
    };
    struct SNode
    {
        uint32_t size = 1;  // of the subtree
        uint32_t first = 0; // of the consecutive numbers that it takes
        uint32_t next = 1;  // for another child
        uint32_t firstChild = kNone;
        uint32_t nextSibling = kNone;
    };

    ErrorCode MakeRoom();
    void Walk(const CEdgeTable& ahead, const CEdgeTable& back, uint32_t root);
    void Enter(uint32_t block, uint32_t parent, uint32_t edges);
    void Follow(const CEdgeTable& ahead);
    uint32_t Evaluate(uint32_t vertex);
    void FindImmediate(const CEdgeTable& back);
    void NumberNodes();

    std::span<CBasicBlock* const> code_;
    Array<SVertex> vertices_;
    Array<uint32_t> vertexOf_; // by block
    Array<uint32_t> finished_;
    Array<SOpen> open_;
    Array<uint32_t> path_;
    Array<SNode> nodes_; // by vertex
};

ErrorCode CTreeBuilder::Build(const CEdgeTable& ahead, const CEdgeTable& back, const CBasicBlock& root,
                              SDominance CBasicBlock::*tree, Array<uint32_t>& immediate)
{
    ErrorCode status = MakeRoom();
    Merge(status, immediate.Resize(static_cast<uint32_t>(code_.size())));
    if (!Ok(status))
        return status;
    Walk(ahead, back, root.number);
    FindImmediate(back);
    NumberNodes();
    const auto blockOf = [this](uint32_t vertex) {
        return vertex == kNone ? nullptr : code_[vertices_[vertex].block];
    };
    for (uint32_t i = 0; i < code_.size(); ++i) {
        const SNode& node = nodes_[vertexOf_[i]];
        immediate[i] = vertices_[vertices_[vertexOf_[i]].immediate].block;
        code_[i]->*tree = {.immediate = code_[immediate[i]],
                           .firstChild = blockOf(node.firstChild),
                           .nextSibling = blockOf(node.nextSibling),
                           .first = node.first,
                           .last = node.first + node.size};
    }
    return status;
}

ErrorCode CTreeBuilder::MakeRoom()
{
    const auto blocks = static_cast<uint32_t>(code_.size());
    vertices_.Clear();
    finished_.Clear();
    nodes_.Clear();
    ErrorCode status = vertices_.Reserve(blocks);
    Merge(status, finished_.Reserve(blocks));
    Merge(status, open_.Reserve(blocks));
    Merge(status, path_.Reserve(blocks));
    Merge(status, nodes_.Resize(blocks));
    Merge(status, vertexOf_.Resize(blocks));
    return status;
}

// --- A depth-first walk over all blocks, with a stack of its own: its depth follows the program.

void CTreeBuilder::Enter(uint32_t block, uint32_t parent, uint32_t edges)
{
    const uint32_t vertex = vertices_.Size();
    vertexOf_[block] = vertex;
    (void)open_.PushBack({vertex, edges});
    (void)vertices_.PushBack({.block = block, .parent = parent, .semi = vertex, .best = vertex});
}

void CTreeBuilder::Follow(const CEdgeTable& ahead)
{
    while (!open_.Empty()) {
        SOpen& top = open_.Back();
        const uint32_t block = vertices_[top.vertex].block;
        if (top.edges != 0) {
            const uint32_t next = ahead.Of(block)[--top.edges];
            if (vertexOf_[next] == kNone)
                Enter(next, top.vertex, static_cast<uint32_t>(ahead.Of(next).size()));
            continue;
        }
        if (top.vertex != kRoot)
            (void)finished_.PushBack(block);
        open_.PopBack();
    }
}

void CTreeBuilder::Walk(const CEdgeTable& ahead, const CEdgeTable& back, uint32_t root)
{
    std::ranges::fill(vertexOf_, kNone);
    Enter(root, kRoot, static_cast<uint32_t>(ahead.Of(root).size()));
    Follow(ahead);
    // What the root does not reach hangs on it: first the other ends, with all that they lead to,
    // then the loops that nothing enters or leaves, block by block.
    const uint32_t blocks = vertexOf_.Size();
    for (uint32_t block = 0; block < blocks && vertices_.Size() < blocks; ++block) {
        if (vertexOf_[block] == kNone && back.Of(block).empty()) {
            Enter(block, kRoot, static_cast<uint32_t>(ahead.Of(block).size()));
            Follow(ahead);
        }
    }
    for (uint32_t block = 0; block < blocks && vertices_.Size() < blocks; ++block) {
        if (vertexOf_[block] == kNone) {
            Enter(block, kRoot, 0);
            Follow(ahead);
        }
    }
    (void)finished_.PushBack(root);
}

// --- Semidominators with path compression (Lengauer and Tarjan): near linear on every graph.

uint32_t CTreeBuilder::Evaluate(uint32_t vertex)
{
    if (vertices_[vertex].ancestor == kNone)
        return vertex;
    path_.Clear();
    for (uint32_t at = vertex; vertices_[vertices_[at].ancestor].ancestor != kNone;
         at = vertices_[at].ancestor)
        (void)path_.PushBack(at);
    for (; !path_.Empty(); path_.PopBack()) {
        SVertex& at = vertices_[path_.Back()];
        const SVertex& above = vertices_[at.ancestor];
        if (vertices_[above.best].semi < vertices_[at.best].semi)
            at.best = above.best;
        at.ancestor = above.ancestor;
    }
    return vertices_[vertex].best;
}

void CTreeBuilder::FindImmediate(const CEdgeTable& back)
{
    const uint32_t count = vertices_.Size();
    for (uint32_t i = count - 1; i != kRoot; --i) {
        SVertex& vertex = vertices_[i];
        const uint32_t parent = vertex.parent;
        vertex.semi = parent;
        for (const uint32_t from : back.Of(vertex.block))
            vertex.semi = std::min(vertex.semi, vertices_[Evaluate(vertexOf_[from])].semi);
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
}

void CTreeBuilder::NumberNodes()
{
    const uint32_t count = vertices_.Size();
    for (uint32_t i = count - 1; i != kRoot; --i)
        nodes_[vertices_[i].immediate].size += nodes_[i].size;
    for (uint32_t i = 1; i < count; ++i) {
        SNode& node = nodes_[i];
        uint32_t& next = nodes_[vertices_[i].immediate].next;
        node.first = std::exchange(next, next + node.size);
        node.next = node.first + 1;
    }
    // Last to first, so that children stand in the order of the code.
    for (uint32_t block = count; block-- > 0;)
        if (const uint32_t i = vertexOf_[block]; i != kRoot)
            nodes_[i].nextSibling = std::exchange(nodes_[vertices_[i].immediate].firstChild, i);
}

} // namespace

ErrorCode FindDominators(SFlowTables& tables, const CBasicBlock& entry, const CBasicBlock& exit,
                         Array<CBasicBlock*>& order)
{
    const std::span<CBasicBlock* const> code(tables.code.Data(), tables.code.Size());
    ErrorCode status = tables.successors.Fill(code);
    if (Ok(status))
        status = tables.predecessors.Reverse(tables.successors);
    CTreeBuilder builder(code);
    if (Ok(status))
        status = builder.Build(tables.successors, tables.predecessors, entry, &CBasicBlock::dominators,
                               tables.dominators);
    order.Clear();
    if (Ok(status))
        status = order.Reserve(tables.code.Size());
    if (!Ok(status))
        return status;
    for (const uint32_t block : std::views::reverse(builder.Finished())) {
        code[block]->order = order.Size();
        (void)order.PushBack(code[block]);
    }
    return builder.Build(tables.predecessors, tables.successors, exit, &CBasicBlock::postDominators,
                         tables.postDominators);
}

} // namespace OXA
