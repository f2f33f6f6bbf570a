/*
 * Keeps a block's instructions, its edges and the records about them in step. Insertion goes
 * through Link, which also threads phis into a list of their own, and then records features and
 * definition-use chains; removal takes the instruction out of the chains and calls Unlink. Moving
 * between blocks uses Link and Unlink alone, so the chains stay as they are. Link adds to what a
 * block notes about its contents and Unlink takes nothing back, so a note may outlive its
 * instruction.
 */
#include "ir/graph/basic_block.h"

#include "ir/graph/flow_graph.h"
#include "ir/graph/flow_roles.h"
#include "ir/program/ir_program.h"

#include <algorithm>

namespace OXA {
namespace {

// Shifting keeps the order of the rest, because source i of a phi belongs to predecessor i. Phis
// are not touched here; their source has to go along with the edge.
ErrorCode Erase(BlockEdges& blocks, const CBasicBlock& block)
{
    CBasicBlock** found = std::ranges::find(blocks, &block);
    if (found == blocks.end())
        return Refused();
    std::move(found + 1, blocks.end(), found);
    blocks.PopBack();
    return ErrorCode::Success;
}

// The new block takes the old one's slot, so phi sources keep matching their predecessors.
ErrorCode Replace(BlockEdges& blocks, const CBasicBlock& oldBlock, CBasicBlock& newBlock)
{
    CBasicBlock** found = std::ranges::find(blocks, &oldBlock);
    if (found == blocks.end())
        return Refused();
    *found = &newBlock;
    return ErrorCode::Success;
}

} // namespace

CBasicBlock::CBasicBlock(CFlowGraph& graph, uint32_t number, const SBlockDepths& depths)
    : number(number), graph(&graph), depths(depths), registers(graph.program.pool)
{
}

// Reads the program through the graph, so both must outlive their blocks.
CBasicBlock::~CBasicBlock()
{
    // Instructions own nothing but memory of the pool.
    if (graph->program.isEnding)
        instructions_.Abandon();
}

bool CBasicBlock::HasPredecessor(const CBasicBlock& block) const
{
    // A block has few successors, but may have a predecessor for every jump of the program.
    return std::ranges::find(block.successors, this) != block.successors.end();
}

ErrorCode CBasicBlock::RemovePredecessor(const CBasicBlock& block) { return Erase(predecessors, block); }
ErrorCode CBasicBlock::RemoveSuccessor(const CBasicBlock& block) { return Erase(successors, block); }

ErrorCode CBasicBlock::ReplacePredecessor(const CBasicBlock& oldBlock, CBasicBlock& newBlock)
{
    return Replace(predecessors, oldBlock, newBlock);
}

// Walks without a stack: to the first child, or else to the sibling of the nearest block upwards
// that has one. For a root A with children B and C, and D below B, the order is A, B, D, C. The
// climb ends because ImmediateDominator gives null for the root.
CBasicBlock* CBasicBlock::NextInDominatorTree() const
{
    if (dominators.firstChild)
        return dominators.firstChild;
    const CBasicBlock* at = this;
    while (at && !at->dominators.nextSibling)
        at = at->ImmediateDominator();
    return at ? at->dominators.nextSibling : nullptr;
}

void CBasicBlock::Link(CIRInstruction* place, RefPtr<CIRInstruction> instruction)
{
    CIRInstruction& added = *instruction;
    instructions_.InsertBefore(place, std::move(instruction));
    added.block = this;
    added.removed = false;
    kinds.Add(added.kind);
    holdsCall |= added.IsCall();
    holdsSubroutineCall |= added.opcode == IROpcode::SubroutineCall;
    isMarked |= added.MarksBlock();
    if (added.IsPhi()) {
        auto& phi = As<CIRPhi>(added);
        // New phis go to the front, so Phis() visits them in reverse order of insertion.
        // previousPhi is not set here and has to be null on arrival, which is why Unlink clears
        // it.
        phi.nextPhi = firstPhi_;
        if (firstPhi_)
            firstPhi_->previousPhi = &phi;
        firstPhi_ = &phi;
    }
}

RefPtr<CIRInstruction> CBasicBlock::Unlink(CIRInstruction& instruction)
{
    if (instruction.IsPhi()) {
        auto& phi = As<CIRPhi>(instruction);
        (phi.previousPhi ? phi.previousPhi->nextPhi : firstPhi_) = phi.nextPhi;
        if (phi.nextPhi)
            phi.nextPhi->previousPhi = phi.previousPhi;
        phi.previousPhi = phi.nextPhi = nullptr;
    }
    instruction.block = nullptr;
    return instructions_.Remove(instruction);
}

ErrorCode CBasicBlock::InsertInstructionBefore(CIRInstruction* place, RefPtr<CIRInstruction> instruction)
{
    if (!instruction)
        return ErrorCode::OutOfMemory;
    CIRInstruction& added = *instruction;
    Link(place, std::move(instruction));
    graph->program.features.Record(added);
    return graph->program.chains.Register(added);
}

CIRInstruction* CBasicBlock::InsertNew(CIRInstruction* place, RefPtr<CIRInstruction> instruction)
{
    CIRInstruction* added = instruction.Get();
    if (added && place)
        added->sourceIndex = place->sourceIndex;
    return Ok(InsertInstructionBefore(place, std::move(instruction))) ? added : nullptr;
}

CIRInstruction* CBasicBlock::InsertFlagCopyBefore(CIRInstruction* place, uint32_t width, uint32_t destination,
                                                  uint32_t source)
{
    // Needs scratch registers besides the flags: two for 16 or 32 channels, one for 8. All
    // operands are set before InsertNew registers the instruction in the chains.
    RefPtr<CIRInstruction> copy = CreateInstruction(graph->program.home, IROpcode::FlagCopyPerChannel, width,
                                                    {.registers = width > 8 ? 2u : 1u});
    if (copy) {
        SIRDestination& scratch = copy->Destination(0);
        scratch.reg = graph->program.NewRegister(scratch.span);
        copy->ExtraDestination(0).reg = destination;
        copy->ExtraSource(0).reg = source;
    }
    return InsertNew(place, std::move(copy));
}

CIRInstruction* CBasicBlock::InsertMoveBefore(CIRInstruction* place, uint32_t width,
                                              const SIRDestination& destination, uint32_t source)
{
    RefPtr<CIRInstruction> move = CreateInstruction(graph->program.home, IROpcode::RegisterMove, width,
                                                    {.registers = destination.span});
    if (move) {
        move->Destination(0) = destination;
        static_cast<SIROperand&>(move->Source(0)) = destination; // the same packing
        move->Source(0).reg = source;
    }
    return InsertNew(place, std::move(move));
}

CIRInstruction* CBasicBlock::InsertDeclarationBefore(CIRInstruction* place, uint32_t reg, uint32_t span,
                                                     IROpcode opcode)
{
    RefPtr<CIRInstruction> declaration =
        CreateInstruction(graph->program.home, opcode, 0, {.registers = span});
    if (declaration)
        declaration->Destination(0).reg = reg;
    return InsertNew(place, std::move(declaration));
}

// Null, for an empty block or one with leading instructions only, works as a place too: insertion
// takes it as the end.
CIRInstruction* CBasicBlock::FindFirstNonLeadingInstruction(bool skipPhis) const
{
    CIRInstruction* at = instructions_.First();
    while (at && (LeadsBlock(*at) || (skipPhis && at->IsPhi())))
        at = at->next;
    return at;
}

// The result can be passed on as a place, since null means the end. A call at the end gives null,
// so what is inserted lands behind it.
CIRInstruction* CBasicBlock::FindEndPlace() const
{
    CIRInstruction* last = instructions_.Last();
    if (!last || LeadsBlock(*last) || last->IsCall() ||
        (!last->IsControlFlow() && !last->IsSubroutineInstruction()))
        return nullptr;
    // A branch of 32 channels joins its two flags; nothing may come between.
    const CIRInstruction* before = last->previous;
    const bool joinsFlags = last->width == 32 && before && before->opcode == IROpcode::FlagJoin;
    return joinsFlags ? last->previous : last;
}

RefPtr<CIRInstruction> CBasicBlock::TakeInstruction(CIRInstruction& instruction)
{
    CIRProgram& program = graph->program;
    program.chains.Unregister(instruction);
    // A walk over the program may stand on this instruction; the extra reference keeps it alive
    // when the caller drops its own.
    if (&instruction == program.visited)
        program.removedWhileVisited = RefPtr(&instruction);
    return Unlink(instruction);
}

void CBasicBlock::PurgeRemovedInstructions()
{
    for (CIRInstruction& instruction : instructions_)
        if (instruction.removed)
            RemoveInstruction(instruction);
}

// The place must belong to this block, or be null for the end.
void CBasicBlock::MoveInstructionHere(CIRInstruction& instruction, CIRInstruction* place)
{
    Link(place, instruction.block->Unlink(instruction));
}

void CBasicBlock::MoveInstructionsFrom(CIRInstruction* first)
{
    // Within one block the walk could keep meeting what it has just put at the end.
    if (first && first->block == this) // already at the end
        return;
    for (CIRInstruction& instruction : LinkedList<CIRInstruction>::Forward(first))
        MoveInstructionHere(instruction);
}

bool CBasicBlock::IsOutsideMarkedRegion() const
{
    const CIRProgram& program = graph->program;
    // Programs other than OpenCL pass at once. For the others, holdsCall stays set after a call
    // has left, so the answer may still be no then.
    return !program.isOpenCL || (program.functions.Size() == 1 && !holdsCall &&
                                 std::ranges::none_of(predecessors, &CBasicBlock::holdsCall));
}

} // namespace OXA
