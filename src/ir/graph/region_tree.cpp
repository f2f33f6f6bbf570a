#include "ir/graph/region_tree.h"

#include "ir/graph/flow_graph.h"
#include "ir/graph/flow_roles.h"

#include <algorithm>

namespace OXA {
namespace {

struct Node;
using Edges = ShortArray<Node*, 2>;

// A region while the graph collapses: step by step, those that form a shape become one.
struct Node
{
    SRegion* region = nullptr;
    Edges predecessors;
    Edges successors;
    // Where a jump out of a loop leads. No edge until the loop has become a region.
    Node* exitTarget = nullptr;
    // All that jump here: one loop may have thousands of breaks.
    Node* firstSource = nullptr;
    uint32_t sources = 0;
    Node* previousSource = nullptr; // of the same target
    Node* nextSource = nullptr;
    Node* latch = nullptr; // where the loop that begins here jumps back
    Node* loop = nullptr;  // the header of the innermost one around it
    Node* outermost = nullptr;
    bool isListed = false;
    // Among those that no region took in.
    uint32_t place = 0;
    Node* previous = nullptr;
    Node* next = nullptr;

    uint32_t Depth() const { return region->loopDepth; }
    LinkWalk<Node, &Node::nextSource> ExitSources() const
    {
        return LinkWalk<Node, &Node::nextSource>(firstSource);
    }
    void SetExit(Node* target);
};

void Node::SetExit(Node* target)
{
    if (exitTarget) {
        (previousSource ? previousSource->nextSource : exitTarget->firstSource) = nextSource;
        if (nextSource)
            nextSource->previousSource = previousSource;
        --exitTarget->sources;
    }
    exitTarget = target;
    previousSource = nullptr;
    nextSource = target ? target->firstSource : nullptr;
    if (nextSource)
        nextSource->previousSource = this;
    if (target) {
        target->firstSource = this;
        ++target->sources;
    }
}

bool Contains(const Edges& nodes, const Node* node) { return std::ranges::find(nodes, node) != nodes.end(); }

void Remove(Edges& nodes, const Node* node)
{
    if (std::remove(nodes.begin(), nodes.end(), node) != nodes.end())
        nodes.PopBack();
}

void Replace(Edges& nodes, Node* old, Node* replacement, bool isKnown)
{
    if (isKnown)
        Remove(nodes, old);
    else
        std::ranges::replace(nodes, old, replacement);
}

bool HasEdges(const Node& node, uint32_t predecessors, uint32_t successors)
{
    return node.predecessors.Size() == predecessors && node.successors.Size() == successors;
}

class CRegionBuilder
{
public:
    CRegionBuilder(const CFlowGraph& graph, Array<SRegion>& regions) : graph_(graph), regions_(regions) {}

    // The root comes back null when shapes remain that are none of ours.
    ErrorCode Build(const SRegion*& root);

private:
    Node* AddNode(RegionKind kind);
    void LinkBehind(Node* previous, Node& node); // at the front without one
    void Unlink(Node& node);
    void AddBlocks();
    void AddEdges(CBasicBlock& block);
    void ComputeLoopDepths();

    void Collapse();
    RegionKind MatchSequence(Node& start);
    RegionKind MatchBranch(Node& start);
    RegionKind MatchTwoWayBranch(Node& start);
    RegionKind MatchSwitch(Node& start);
    RegionKind MatchLoop(Node& header);

    // Puts a node on the list unless it is there.
    void List(Node& node)
    {
        if (!std::exchange(node.isListed, true))
            Merge(status_, list_.PushBack(&node));
    }
    RegionKind List(RegionKind kind, std::initializer_list<Node*> members)
    {
        for (Node* member : members)
            List(*member);
        return kind;
    }
    void ClearList();
    bool ListLoop(Node& header, uint32_t most);
    Node& OutermostHeader(Node& node);
    void FindLoop(Node& header);

    void MakeExitAnEdge(Node& node);
    bool RestoreRegionExits();
    void RestoreLoopExits();

    Node* Reduce(Node& at, RegionKind kind);
    void TakeOverEdges(Node& region, Node& member);

    const CFlowGraph& graph_;
    Array<SRegion>& regions_;
    Array<Node> nodes_;
    Array<Node*> nodeOf_; // by block number
    Array<Node*> list_;   // of those that may form a region
    Node* first_ = nullptr;
    ErrorCode status_ = ErrorCode::Success;
};

ErrorCode CRegionBuilder::Build(const SRegion*& root)
{
    // Every region takes in two others or ends a loop, so that there is room for all of them, and none
    // of them ever moves.
    const uint32_t most = 3 * graph_.BlockCount();
    Merge(status_, regions_.Reserve(most));
    Merge(status_, nodes_.Reserve(most));
    Merge(status_, nodeOf_.Resize(graph_.BlockNumberLimit()));
    if (!Ok(status_))
        return status_;
    AddBlocks();
    ComputeLoopDepths();
    Collapse();
    if (Ok(status_) && first_ && !first_->next)
        root = first_->region;
    return status_;
}

Node* CRegionBuilder::AddNode(RegionKind kind)
{
    (void)regions_.PushBack({.kind = kind, .id = regions_.Size()});
    (void)nodes_.PushBack(Node{});
    nodes_.Back().region = &regions_.Back();
    return &nodes_.Back();
}

void CRegionBuilder::LinkBehind(Node* previous, Node& node)
{
    Node*& link = previous ? previous->next : first_;
    node.previous = previous;
    node.next = std::exchange(link, &node);
    if (node.next)
        node.next->previous = &node;
}

void CRegionBuilder::Unlink(Node& node)
{
    (node.previous ? node.previous->next : first_) = node.next;
    if (node.next)
        node.next->previous = node.previous;
}

// The last block comes first: what is nested deeper collapses before what is around it.
void CRegionBuilder::AddBlocks()
{
    uint32_t place = graph_.BlockCount();
    for (CBasicBlock& block : graph_.Blocks()) {
        Node* node = AddNode(RegionKind::Block);
        node->place = place--;
        node->region->block = &block;
        nodeOf_[block.number] = node;
        LinkBehind(nullptr, *node);
    }
    for (CBasicBlock& block : graph_.Blocks())
        AddEdges(block);
}

void CRegionBuilder::AddEdges(CBasicBlock& block)
{
    Node& node = *nodeOf_[block.number];
    const auto add = [&](CBasicBlock& successor) {
        Node& target = *nodeOf_[successor.number];
        Merge(status_, node.successors.PushBack(&target));
        Merge(status_, target.predecessors.PushBack(&node));
        if (CFlowGraph::Dominates(successor, block))
            target.latch = &node;
    };
    const CIRInstruction* last = block.Instructions().Last();
    const FlowRole role = RoleOf(last);
    const bool leavesLoop = role == FlowRole::LeavesLoop;
    const bool jumps = leavesLoop || role == FlowRole::StartsRound;
    for (uint32_t i = 0; i + jumps < block.successors.Size(); ++i)
        add(*block.successors[i]);
    if (!jumps || block.successors.Empty())
        return;
    // The code behind a jump belongs to the same shape, whether or not somebody gets there.
    if (block.successors.Size() == 1 && block.next && block.next != block.successors[0])
        add(*block.next);
    if (leavesLoop && !last->singlePass)
        node.SetExit(nodeOf_[block.successors.Back()->number]);
}

void CRegionBuilder::ClearList()
{
    for (Node* node : list_)
        node->isListed = false;
    list_.Clear();
}

// What lies between a loop's header and the jump back to it; the header comes last. False when that is
// more than the given number of nodes.
bool CRegionBuilder::ListLoop(Node& header, uint32_t most)
{
    ClearList();
    header.isListed = true;
    List(*header.latch);
    for (uint32_t i = 0; i < list_.Size() && list_.Size() <= most && Ok(status_); ++i)
        for (Node* predecessor : list_[i]->predecessors)
            List(*predecessor);
    Merge(status_, list_.PushBack(&header));
    return list_.Size() <= most;
}

// Of the loops found so far. Each is passed once, so that many around each other take no longer.
Node& CRegionBuilder::OutermostHeader(Node& node)
{
    Node* header = &node;
    while (header->outermost)
        header = header->outermost;
    for (Node* at = &node; at != header;)
        at = std::exchange(at->outermost, header);
    return *header;
}

// Inner loops come first. To those around them they are one node. The code behind a jump may be that of
// another loop: each would be around the other then, and the first one stays there.
void CRegionBuilder::FindLoop(Node& header)
{
    if (header.outermost)
        return;
    ClearList();
    header.isListed = true;
    List(OutermostHeader(*header.latch));
    for (uint32_t i = 0; i < list_.Size() && Ok(status_); ++i) {
        for (Node* predecessor : list_[i]->predecessors)
            List(OutermostHeader(*predecessor));
        for (Node& source : list_[i]->ExitSources())
            List(OutermostHeader(source));
    }
    for (Node* node : list_)
        node->loop = node->outermost = &header;
    header.isListed = false;
    ClearList();
}

void CRegionBuilder::ComputeLoopDepths()
{
    Array<Node*> order; // dominators first
    for (CBasicBlock* block = graph_.entry; block; block = block->NextInDominatorTree())
        Merge(status_, order.PushBack(nodeOf_[block->number]));
    for (uint32_t i = order.Size(); i-- > 0;)
        if (order[i]->latch)
            FindLoop(*order[i]);
    for (const Node* node : order)
        node->region->loopDepth = (node->loop ? node->loop->Depth() : 0) + (node->latch != nullptr);
    for (Node& node : nodes_) {
        node.region->block->regionLoopDepth = node.Depth();
        if (node.exitTarget && node.exitTarget->Depth() == node.Depth())
            node.SetExit(nullptr); // it leaves no loop
    }
}

void CRegionBuilder::Collapse()
{
    for (bool changed = true; changed && Ok(status_);) {
        changed = false;
        for (Node* at = first_; at && first_->next && Ok(status_);) {
            RegionKind kind = MatchSequence(*at);
            if (kind == RegionKind::Block)
                kind = MatchBranch(*at);
            if (kind == RegionKind::Block && at->latch)
                kind = MatchLoop(*at);
            if (kind == RegionKind::Block) {
                at = at->next;
                continue;
            }
            at = Reduce(*at, kind);
            changed = true;
        }
    }
}

// A straight chain through the node. Jumps out of it must lead to one place.
RegionKind CRegionBuilder::MatchSequence(Node& start)
{
    ClearList();
    const Node* exit = nullptr;
    const auto fits = [&exit](const Node& node) {
        if (node.latch || (node.exitTarget && exit && node.exitTarget != exit))
            return false;
        exit = node.exitTarget ? node.exitTarget : exit;
        return true;
    };
    // Ahead as long as one edge leads on to a node that has no other way in ...
    for (Node* at = &start;; at = at->successors[0]) {
        if (at->isListed || at->predecessors.Size() > 1 || !fits(*at))
            break;
        List(*at);
        if (at->successors.Size() != 1)
            break;
    }
    // ... and back to where several ways meet.
    const uint32_t ahead = list_.Size();
    if (start.successors.Size() < 2 && fits(start)) {
        List(start);
        for (Node* at = &start; at->predecessors.Size() == 1;) {
            at = at->predecessors[0];
            if (at->isListed || at->successors.Size() != 1 || !fits(*at))
                break;
            List(*at);
        }
    }
    if (list_.Size() < 2)
        return RegionKind::Block;
    std::reverse(list_.begin() + ahead, list_.end());
    std::rotate(list_.begin(), list_.begin() + ahead, list_.end());
    RestoreRegionExits();
    return RegionKind::Sequence;
}

RegionKind CRegionBuilder::MatchBranch(Node& start)
{
    ClearList();
    if (start.successors.Size() < 2)
        return RegionKind::Block;
    const RegionKind kind = start.successors.Size() == 2 ? MatchTwoWayBranch(start) : MatchSwitch(start);
    // Arms that meet in front of the branch are a loop.
    return start.latch && start.latch->isListed ? RegionKind::Block : kind;
}

RegionKind CRegionBuilder::MatchSwitch(Node& start)
{
    const Node& first = *start.successors[0];
    for (const Node* arm : start.successors)
        if (!HasEdges(*arm, 1, 1) || arm->successors[0] != first.successors[0])
            return RegionKind::Block;
    List(start);
    for (Node* arm : start.successors)
        List(*arm);
    return RegionKind::Switch;
}

RegionKind CRegionBuilder::MatchTwoWayBranch(Node& start)
{
    Node& a = *start.successors[0];
    Node& b = *start.successors[1];
    // The second test may go where the first one goes.
    if (HasEdges(a, 2, 1) && HasEdges(b, 1, 2) && Contains(b.successors, a.successors[0]))
        return List(RegionKind::CompoundCondition, {&start, &b, &a});
    if (HasEdges(b, 2, 1) && HasEdges(a, 1, 2) && Contains(a.successors, b.successors[0]) &&
        Contains(a.successors, &b))
        return List(RegionKind::CompoundCondition, {&start, &a, &b});
    if (HasEdges(a, 1, 1) && HasEdges(b, 1, 1) && a.successors[0] == b.successors[0])
        return List(RegionKind::IfThenElse, {&start, &a, &b});
    if (HasEdges(a, 1, 1) && a.successors[0] == &b)
        return List(RegionKind::IfThen, {&start, &a});
    if (HasEdges(b, 1, 1) && b.successors[0] == &a)
        return List(RegionKind::IfThen, {&start, &b});

    if (start.latch || a.latch || b.latch || (!a.successors.Empty() && !b.successors.Empty()))
        return RegionKind::Block;
    List(start);
    if (a.exitTarget == &b)
        List(a);
    if (b.exitTarget == &a)
        List(b);
    return RestoreRegionExits() ? RegionKind::IfExit : RegionKind::Block;
}

RegionKind CRegionBuilder::MatchLoop(Node& header)
{
    constexpr uint32_t kMostNodes = 3;
    if (!ListLoop(header, kMostNodes))
        return RegionKind::Block;

    RegionKind kind = RegionKind::Block;
    if (list_.Size() == 1) {
        kind = RegionKind::SelfLoop;
    } else if (list_.Size() == 2) {
        const Node& other = *list_[0];
        if (HasEdges(header, 2, 2) && HasEdges(other, 1, 1))
            kind = RegionKind::WhileLoop;
        else if (HasEdges(header, 2, 1) && HasEdges(other, 1, 2))
            kind = RegionKind::BottomTestLoop;
        else if (HasEdges(header, 2, 1) && HasEdges(other, 1, 1))
            kind = RegionKind::EndlessLoop;
    } else if (HasEdges(header, 2, 1)) {
        const Node& middle = *header.successors[0];
        if (middle.successors.Size() == 1 && middle.successors[0]->successors.Size() == 2 &&
            Contains(middle.successors[0]->successors, &header))
            kind = RegionKind::BottomTestLoop;
    }
    if (kind != RegionKind::Block) {
        RestoreLoopExits();
        header.latch = nullptr;
    }
    return kind;
}

void CRegionBuilder::MakeExitAnEdge(Node& node)
{
    Node& target = *node.exitTarget;
    node.SetExit(nullptr);
    if (Contains(node.successors, &target))
        return;
    Merge(status_, node.successors.PushBack(&target));
    Merge(status_, target.predecessors.PushBack(&node));
}

// Jumps out of the listed nodes become edges when nobody else goes there.
bool CRegionBuilder::RestoreRegionExits()
{
    const auto leaves = [](const Node* node) { return node->exitTarget != nullptr; };
    Node* const* first = std::ranges::find_if(list_, leaves);
    if (first == list_.end())
        return false;
    const Node& target = *(*first)->exitTarget;
    if (target.sources != std::ranges::count_if(list_, leaves) || list_[0]->Depth() > target.Depth())
        return false;
    for (Node* node : list_)
        if (node->exitTarget)
            MakeExitAnEdge(*node);
    return true;
}

// A jump that leaves just this loop becomes an edge of it; those that go further belong to the loops
// around it.
void CRegionBuilder::RestoreLoopExits()
{
    for (Node* node : list_) {
        if (!node->exitTarget)
            continue;
        const uint32_t depthBehind = node->exitTarget->Depth() + 1;
        if (node->Depth() == depthBehind)
            MakeExitAnEdge(*node);
        else if (node->Depth() > depthBehind)
            node->SetExit(nullptr);
    }
}

// Makes one region of the listed nodes, in the place of the last one. Returns where to look next.
Node* CRegionBuilder::Reduce(Node& at, RegionKind kind)
{
    Node& region = *AddNode(kind);
    region.region->loopDepth = list_[0]->Depth() - (IsLoop(kind) && list_[0]->Depth() > 0);
    SRegion** link = &region.region->firstMember;
    Node* last = list_[0];
    for (Node* member : list_) {
        *link = member->region;
        link = &member->region->nextMember;
        last = member->place > last->place ? member : last;
        TakeOverEdges(region, *member);
    }
    region.place = last->place;
    LinkBehind(last, region);
    Node* next = &at;
    while (next->isListed)
        next = next->next;
    for (Node* member : list_)
        Unlink(*member);
    return next;
}

// Where an edge starts tells whether it is there: thousands of jumps may lead to one place.
void CRegionBuilder::TakeOverEdges(Node& region, Node& member)
{
    for (Node* predecessor : member.predecessors) {
        if (predecessor->isListed)
            continue;
        const bool isKnown = Contains(predecessor->successors, &region);
        Replace(predecessor->successors, &member, &region, isKnown);
        if (!isKnown)
            Merge(status_, region.predecessors.PushBack(predecessor));
    }
    for (Node* successor : member.successors) {
        if (successor->isListed)
            continue;
        if (successor->latch == &member)
            successor->latch = &region;
        const bool isKnown = Contains(region.successors, successor);
        Replace(successor->predecessors, &member, &region, isKnown);
        if (!isKnown)
            Merge(status_, region.successors.PushBack(successor));
    }
    for (Node& source : member.ExitSources())
        if (!source.isListed)
            source.SetExit(&region);
    // A region has one way out of its loop: the last one counts.
    if (Node* target = member.exitTarget; target && !target->isListed) {
        member.SetExit(nullptr);
        region.SetExit(target);
    }
    if (member.latch)
        region.latch = member.latch;
}

} // namespace

ErrorCode CRegionTree::Build(const CFlowGraph& graph)
{
    root_ = nullptr;
    regions_.Clear();
    return CRegionBuilder(graph, regions_).Build(root_);
}

} // namespace OXA
