// Restores the block structure after passes moved and merged code.
#include "ir/classes/control/label.h"
#include "ir/graph/flow_graph_builder.h"
#include "ir/graph/flow_roles.h"

namespace OXA {
namespace {

// Cuts one block where a label or a branch stands inside it. Every instruction moves at most once.
class BlockSplitter
{
public:
    BlockSplitter(CFlowGraph& graph, CJumpResolver& jumps) : graph_(graph), jumps_(jumps) {}
    ErrorCode Split(CBasicBlock& block);

private:
    bool StartsBlock(const CIRInstruction& instruction) const;
    ErrorCode OpenBlock(const CIRInstruction& first);
    // Notes what a control-flow instruction means for the block that it stands in.
    ErrorCode Note(CIRInstruction& flow, bool isLast);

    CFlowGraph& graph_;
    CJumpResolver& jumps_;
    CBasicBlock* target_ = nullptr;
    const CIRInstruction* last_ = nullptr;
    const CIRInstruction* beforeLast_ = nullptr;
    bool branchOpened_ = false;
};

// Labels that follow one another share a block, except behind a loop: there the first one belongs to
// those that leave it.
bool BlockSplitter::StartsBlock(const CIRInstruction& instruction) const
{
    return branchOpened_ || (instruction.kind == IRKind::Label && last_ &&
                             (last_->kind != IRKind::Label || ClosesLoop(beforeLast_)));
}

ErrorCode BlockSplitter::OpenBlock(const CIRInstruction& first)
{
    SBlockDepths depths = target_->depths;
    if (first.kind == IRKind::Label && ClosesLoop(last_) && depths.loop > 0)
        --depths.loop;
    if (first.kind == IRKind::Label && last_->opcode == IROpcode::LoopStart)
        ++depths.loop;
    CBasicBlock* block = graph_.CreateBlockBefore(target_->next, depths);
    if (!block)
        return ErrorCode::OutOfMemory;
    if (graph_.exit == target_)
        graph_.exit = block;
    const ErrorCode status = CFlowGraph::TakeOverSuccessors(*block, *target_);
    target_ = block;
    return status;
}

ErrorCode BlockSplitter::Note(CIRInstruction& flow, bool isLast)
{
    const FlowRole role = FlowRoleOf(flow.opcode).role;
    if (role == FlowRole::OpensLoop)
        graph_.hasLoops = target_->isLoopHeader = true;
    if (isLast) // its edges are there already
        return ErrorCode::Success;
    branchOpened_ = role == FlowRole::OpensBranch;
    switch (role) {
    case FlowRole::SwitchesArm:
    case FlowRole::StartsRound:
    case FlowRole::LeavesLoop:
    case FlowRole::Goto:
    case FlowRole::EndsBlock:
        return Refused();      // they stand at a block's end only
    case FlowRole::JoinsGotos: // only execution goes on elsewhere, where no channel is there
        return ErrorCode::Success;
    default:
        return jumps_.AddJump(flow);
    }
}

ErrorCode BlockSplitter::Split(CBasicBlock& block)
{
    ErrorCode status = ErrorCode::Success;
    target_ = &block;
    block.isLoopHeader = false;
    bool isHead = true; // where several branches may end, each behind its labels
    for (CIRInstruction& instruction : block.Instructions()) {
        const bool isLast = !instruction.next;
        isHead &= LeadsBlock(instruction);
        if (!isHead && StartsBlock(instruction))
            status = OpenBlock(instruction);
        branchOpened_ = false;
        if (Ok(status) && target_ != &block)
            target_->MoveInstructionHere(instruction);
        if (CIRLabel* label = AsLabel(&instruction))
            Merge(status, jumps_.AddLabel(*label));
        if (instruction.IsControlFlow())
            Merge(status, Note(instruction, isLast));
        if (!Ok(status))
            return status;
        beforeLast_ = std::exchange(last_, &instruction);
    }
    return status;
}

} // namespace

ErrorCode CFlowGraph::SplitBlocks()
{
    CJumpResolver jumps;
    for (CBasicBlock& block : blocks_) {
        const ErrorCode status = BlockSplitter(*this, jumps).Split(block);
        if (!Ok(status))
            return status;
    }
    const ErrorCode status = jumps.Connect();
    return Ok(status) ? LeaveEndlessLoops() : status;
}

ErrorCode CFlowGraph::ResolveJoinTargets()
{
    const auto findLast = [](const CBasicBlock& block, auto&& matches) -> CIRInstruction* {
        for (CIRInstruction& instruction : block.Instructions().Reversed())
            if (matches(instruction))
                return &instruction;
        return nullptr;
    };
    const auto isFlow = [](const CIRInstruction& ir) { return ir.IsControlFlow(); };
    // A join that opens its block has no label to jump to.
    const auto isJoin = [](const CIRInstruction& ir) {
        return ir.previous && ir.opcode == IROpcode::GotoJoin;
    };

    const CIRInstruction* nextJoin = nullptr;
    for (CBasicBlock& block : blocks_.Reversed()) {
        CIRInstruction* jump = findLast(block, isFlow);
        if (jump && nextJoin && IsGoto(jump->opcode)) {
            const CIRLabel* label = AsLabel(nextJoin->previous);
            if (!label)
                return Refused();
            jump->Source(0).MakeImmediate(label->Identifier());
        }
        if (const CIRInstruction* join = findLast(block, isJoin))
            nextJoin = join;
    }
    return ErrorCode::Success;
}

} // namespace OXA
