// One basic block of a function: its instructions, its edges and its place in the dominator trees.
#pragma once

#include "ir/classes/control/phi.h"
#include "ir/linked_list.h"
#include "support/arrays.h"
#include "support/short_array.h"
#include "support/word_set.h"

namespace OXA {

class CBasicBlock;
class CFlowGraph;
class CIRProgram;

constexpr uint32_t kNotNumbered = 0xFFFFFFFF;

// How many constructs are open around a block.
struct SBlockDepths
{
    uint32_t branchInLoop = 0; // since the innermost loop opened
    uint32_t branch = 0;
    uint32_t loop = 0;

    SBlockDepths operator+(const SBlockDepths& more) const
    {
        return {branchInLoop + more.branchInLoop, branch + more.branch, loop + more.loop};
    }
};

// Most blocks have two at most, which then lie in the block.
using BlockEdges = ShortArray<CBasicBlock*, 2>;

// A block in the dominator tree, or in that of the post-dominators. Valid until edges change.
struct SDominance
{
    CBasicBlock* immediate = nullptr; // the root is its own
    CBasicBlock* firstChild = nullptr;
    CBasicBlock* nextSibling = nullptr;
    // A block dominates those whose first number lies in its range.
    uint32_t first = 0;
    uint32_t last = 0;

    bool Holds(const SDominance& other) const { return other.first >= first && other.first < last; }
};

// The blocks that another one dominates at once.
class DominatedBlocks
{
public:
    DominatedBlocks(CBasicBlock* at, SDominance CBasicBlock::*tree) : at_(at), tree_(tree) {}
    CBasicBlock& operator*() const { return *at_; }
    DominatedBlocks& operator++();
    bool operator==(const DominatedBlocks& other) const { return at_ == other.at_; }
    DominatedBlocks begin() const { return *this; }
    DominatedBlocks end() const { return {nullptr, tree_}; }

private:
    CBasicBlock* at_;
    SDominance CBasicBlock::*tree_;
};

// Registers that the dataflow analyses record for a block.
struct SBlockRegisters
{
    explicit SBlockRegisters(CObjectAllocator& pool) : writtenAtExit(pool) {}
    WordSet liveIn; // with whatever the block's phis read
    WordSet liveOut;
    WordSet behindPhis;        // alive there, without the results of the merges; empty in other blocks
    CTreeBitSet writtenAtExit; // on every path from the function's entry
};

// A block where channels may wait while others run, one of a list. Lists of neighbouring blocks share what
// they have in common: the places behind the constructs around both.
struct SWaitingPlace
{
    const CBasicBlock* block = nullptr;
    const SWaitingPlace* others = nullptr; // null behind the last one
    uint32_t count = 0;                    // of the list from here on
};

// Instructions enter and leave a block through its operations only: they keep the instruction's
// block, the definition-use chains and the program's features true.
class CBasicBlock : public PooledObject
{
public:
    CBasicBlock(CFlowGraph& graph, uint32_t number, const SBlockDepths& depths);
    ~CBasicBlock() override;

    // Blocks begin in the middle of a line of the cache, as instructions do. What walks read of every block
    // fills the line behind, and what few programs need stands last.
    uint32_t number; // unique in the graph, below its BlockNumberLimit
    CFlowGraph* graph;

    // Kept by the graph: its blocks in the order of the code.
    CBasicBlock* previous = nullptr;
    // --- The line begins here.
    CBasicBlock* next = nullptr;

private:
    LinkedList<CIRInstruction> instructions_;
    CIRPhi* firstPhi_ = nullptr;

public:
    // That the block holds, or held once. Who looks for others needn't walk through it.
    KindSet kinds;
    uint32_t position = 0; // among the blocks of the program, where an analysis counted them
    // kUniform when all channels of the thread are here, or none. As long as nobody knows, some may have gone
    // another way.
    int32_t controlLevel = kVarying;
    bool isLoopHeader = false; // ends by opening a loop
    bool isSubroutineEntry = false;
    bool holdsCall = false; // of a function
    bool holdsSubroutineCall = false;
    bool holdsUniformValue = false; // see CIRInstruction::narrowingClass
    bool isMarked = false;          // holds an instruction that answers MarksBlock

    // Source i of a phi is the value that arrives from predecessor i.
    BlockEdges predecessors;
    BlockEdges successors;
    bool HasPredecessor(const CBasicBlock& block) const;
    // One side of an edge; the first one found. Failure when there is none.
    ErrorCode RemovePredecessor(const CBasicBlock& block);
    ErrorCode RemoveSuccessor(const CBasicBlock& block);
    ErrorCode ReplacePredecessor(const CBasicBlock& oldBlock, CBasicBlock& newBlock);

    uint32_t order = 0; // its place in the graph's forward order
    // What the region tree found: it also sees loops that are made of gotos.
    uint32_t regionLoopDepth = 0;
    SDominance dominators;
    SDominance postDominators;
    // Null for the root of the tree.
    CBasicBlock* ImmediateDominator() const { return ParentIn(dominators); }
    CBasicBlock* ImmediatePostDominator() const { return ParentIn(postDominators); }
    DominatedBlocks Dominated() const { return {dominators.firstChild, &CBasicBlock::dominators}; }

    // Visits a whole tree from the entry on, dominators first; null at the end.
    CBasicBlock* NextInDominatorTree() const;

    SBlockDepths depths;
    // Where channels that went another way may wait meanwhile. Their values stay in the register file.
    const SWaitingPlace* elsewhere = nullptr;

    SBlockRegisters registers;

    bool halvesWideLogic = false; // emits logic on 64-bit integers as two halves
    uint32_t labelAttribute = 0;  // of the label that opened it

    // What a pass keeps to start over with another width.
    LinkedList<CIRInstruction> savedInstructions;

    const LinkedList<CIRInstruction>& Instructions() const { return instructions_; }
    using PhiWalk = LinkWalk<CIRPhi, &CIRPhi::nextPhi, CIRPhi::kBytesAhead>;
    PhiWalk Phis() const { return PhiWalk(firstPhi_); }

    // These take what a factory returned: an empty pointer means that it had no memory. Without a
    // place the instruction goes to the end.
    ErrorCode AppendInstruction(RefPtr<CIRInstruction> instruction)
    {
        return InsertInstructionBefore(nullptr, std::move(instruction));
    }
    ErrorCode InsertInstructionBefore(CIRInstruction* place, RefPtr<CIRInstruction> instruction);
    ErrorCode InsertInstructionAfter(CIRInstruction& place, RefPtr<CIRInstruction> instruction)
    {
        return InsertInstructionBefore(place.next, std::move(instruction));
    }
    // Before the first instruction that may stand behind phis.
    ErrorCode InsertAtHead(RefPtr<CIRInstruction> phi)
    {
        return InsertInstructionBefore(FindFirstNonLeadingInstruction(false), std::move(phi));
    }
    // Behind labels and whatever else must stand first; null when nothing follows.
    CIRInstruction* FindFirstNonLeadingInstruction(bool skipPhis) const;
    // In front of the jump that ends the block; null when none does.
    CIRInstruction* FindEndPlace() const;

    // New instructions; null when memory ran out. They take the block number of the one at the place.
    // A flag copy leaves the flags of channels that took another way as they are.
    CIRInstruction* InsertFlagCopyBefore(CIRInstruction* place, uint32_t width, uint32_t destination,
                                         uint32_t source);
    CIRInstruction* InsertMoveBefore(CIRInstruction* place, uint32_t width, const SIRDestination& destination,
                                     uint32_t source);
    CIRInstruction* InsertDeclarationBefore(CIRInstruction* place, uint32_t reg, uint32_t span,
                                            IROpcode opcode = IROpcode::DeclareRegister);

    void RemoveInstruction(CIRInstruction& instruction) { TakeInstruction(instruction)->removed = true; }
    // For an instruction that goes on elsewhere.
    RefPtr<CIRInstruction> TakeInstruction(CIRInstruction& instruction);
    // Those that a pass marked as removed while it still walked over them.
    void PurgeRemovedInstructions();

    // To this block, out of the one where it stands. It keeps its uses.
    void MoveInstructionHere(CIRInstruction& instruction, CIRInstruction* place = nullptr);
    // The same with all that follow.
    void MoveInstructionsFrom(CIRInstruction* first);

    // Most blocks call no subroutine and return from none, and tell so without a look at their code.
    bool MayUseSubroutine() const { return holdsSubroutineCall || kinds.Has(IRKind::Subroutine); }
    // Whether values may be reused across the block's ends.
    bool IsOutsideMarkedRegion() const;

    // Tells runs of neighbouring messages that they may be sent as a batch.
    ErrorCode MarkBatches();
    ErrorCode EmitNativeCode(CNativeCodeEmitter& emitter) const;

private:
    CIRInstruction* InsertNew(CIRInstruction* place, RefPtr<CIRInstruction> instruction);
    CBasicBlock* ParentIn(const SDominance& tree) const
    {
        return tree.immediate == this ? nullptr : tree.immediate;
    }
    void Link(CIRInstruction* place, RefPtr<CIRInstruction> instruction);
    RefPtr<CIRInstruction> Unlink(CIRInstruction& instruction);
};

inline DominatedBlocks& DominatedBlocks::operator++()
{
    at_ = (at_->*tree_).nextSibling;
    return *this;
}

} // namespace OXA
