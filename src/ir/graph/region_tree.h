// The shapes of control flow that a function is made of: sequences, branches and loops, one within
// the other, down to its blocks. Jumps that leave a loop or start its next round are part of the loop.
#pragma once

#include "ir/linked_list.h"
#include "support/arrays.h"

namespace OXA {

class CBasicBlock;
class CFlowGraph;

enum class RegionKind : uint8_t
{
    Block,
    Sequence,
    IfThen,
    IfThenElse,
    CompoundCondition, // two tests with a target in common
    IfExit,            // an arm leaves the loop
    Switch,            // more than two arms that meet
    SelfLoop,
    WhileLoop, // tested where it begins
    BottomTestLoop,
    EndlessLoop,
};

constexpr bool IsLoop(RegionKind kind) { return kind >= RegionKind::SelfLoop; }

struct SRegion
{
    RegionKind kind = RegionKind::Block;
    uint32_t id = 0; // counts the blocks first
    uint32_t loopDepth = 0;
    CBasicBlock* block = nullptr; // of a region that is one
    SRegion* firstMember = nullptr;
    SRegion* nextMember = nullptr; // of the region around it

    LinkWalk<SRegion, &SRegion::nextMember> Members() const
    {
        return LinkWalk<SRegion, &SRegion::nextMember>(firstMember);
    }
};

class CRegionTree
{
public:
    // Needs the dominator tree. Tells every block how many loops are around it, those that are made of
    // gotos included.
    ErrorCode Build(const CFlowGraph& graph);

    // Null when the function is not made of such shapes.
    const SRegion* Root() const { return root_; }
    bool IsStructured() const { return root_ != nullptr; }

private:
    Array<SRegion> regions_;
    const SRegion* root_ = nullptr;
};

} // namespace OXA
