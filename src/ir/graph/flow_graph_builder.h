// Cuts the instructions of a function into basic blocks: all at once, or while they are translated.
#pragma once

#include "ir/graph/flow_graph.h"
#include "support/hash_map.h"
#include "support/small_stack.h"

namespace OXA {

class CIRBlock;
class CIRLabel;
class CReachedBlocks;

// Jumps and the labels that they name, until the edges between their blocks can be drawn. Both are
// kept as instructions, so that they may still move to other blocks.
class CJumpResolver
{
public:
    ErrorCode AddJump(CIRInstruction& jump);
    ErrorCode AddLabel(CIRLabel& label);
    void RemoveLabel(const CIRLabel& label);
    const CIRInstruction* FindLabel(const SIRSource& name) const
    {
        return name.isImmediate ? labels_.Get(name.Immediate()) : nullptr;
    }
    ErrorCode Connect() const;

private:
    Array<CIRInstruction*> jumps_;
    HashMap<uint32_t, CIRInstruction*> labels_;
};

class CFlowGraphBuilder
{
public:
    // With followsChannels no edge leads from the first arm of a branch to the second, nor from a jump out of
    // a loop or its round to the code behind it.
    CFlowGraphBuilder(CFlowGraph& graph, CIRBlock& code, bool followsChannels)
        : graph_(graph), code_(code), followsChannels_(followsChannels)
    {
    }
    // Takes what is in the code now. The last instruction waits for the one behind it.
    ErrorCode Cut();
    // Takes the rest, and builds what needs all blocks.
    ErrorCode Run();

private:
    struct SLoop
    {
        uint32_t branchDepth = 0;
        bool singlePass = false;
    };

    // Cutting, instruction by instruction.
    ErrorCode Add(RefPtr<CIRInstruction> instruction, const CIRInstruction* next);
    bool EndsRun(const CIRInstruction& instruction, const CIRInstruction* next);
    ErrorCode Place(RefPtr<CIRInstruction> instruction);
    ErrorCode PlaceLabel(RefPtr<CIRInstruction> instruction);
    ErrorCode PlaceFlow(RefPtr<CIRInstruction> instruction);
    ErrorCode PlaceBlockEnd(RefPtr<CIRInstruction> instruction);
    ErrorCode InlineCall(RefPtr<CIRInstruction> call);
    ErrorCode OpenBlock(CBasicBlock* previous);

    // What needs all blocks.
    ErrorCode JoinBranchEnds();
    ErrorCode MoveBranchEnds(CBasicBlock& first, CBasicBlock& last);
    ErrorCode EmbedFunctions();
    ErrorCode EmbedAt(CIRLabel& label, const CFlowGraph& function);
    CIRLabel* FindLabelOf(uint32_t attribute) const;
    ErrorCode ConnectSubroutines();
    void CutBehindJumps();
    ErrorCode RemoveUnreachableBlocks();
    ErrorCode DropLoopsWithoutEnd(const CReachedBlocks& reached);
    ErrorCode DropEndsWithoutBranch(const CReachedBlocks& reached);
    ErrorCode ConnectReached(const CReachedBlocks& reached);
    void CountLoopDepths();

    CFlowGraph& graph_;
    CIRBlock& code_;
    const bool followsChannels_;

    RefPtr<CIRInstruction> waiting_;
    CBasicBlock* current_ = nullptr;
    SBlockDepths depths_;
    CJumpResolver jumps_;
    SmallStack<CBasicBlock*> branches_;
    SmallStack<SLoop> loops_;

    bool inGroup_ = false;   // block ends that belong together
    bool endsBlock_ = false; // the instruction that closed such a group
    bool endsAfterCall_ = false;
    bool endsBeforeReturn_ = false;
    // Whether a loop's end was the last instruction to end a run, and the one before.
    bool loopEnded_[2] = {};
};

} // namespace OXA
