#include "ir/graph/flow_graph_builder.h"

#include "ir/classes/control/label.h"
#include "ir/flat_list.h"
#include "ir/graph/flow_roles.h"
#include "ir/program/ir_program.h"

#include <algorithm>

namespace OXA {
namespace {

// Steps of a program's start and of profiling that share the block of the one before them.
bool ContinuesGroup(const CIRInstruction* instruction)
{
    using enum IROpcode;
    constexpr IROpcode kOpcodes[] = {
        SharedMemoryStateLoad,      DenormModeFlush,           DenormModeKeep,
        ProfilingStartMode1,        ProfilingStartMode2,       ProfilingStartMode4,
        ProfilingStoreValueKind16,  ProfilingStoreValueKind32, ProfilingStoreValueKind64,
        ProfilingStartMode1Compute, ScalarScratchHeader,
    };
    return instruction && std::ranges::find(kOpcodes, instruction->opcode) != std::end(kOpcodes);
}

const CIRInstruction* LastOf(const CBasicBlock& block) { return block.Instructions().Last(); }

bool EndsWith(const CBasicBlock& block, IROpcode opcode)
{
    const CIRInstruction* last = LastOf(block);
    return last && last->opcode == opcode;
}

// The end of a branch, where the block begins with one behind its labels.
const CIRInstruction* FindBranchEnd(const CBasicBlock* block)
{
    const CIRInstruction* ir = block ? block->Instructions().First() : nullptr;
    while (ir && ir->kind == IRKind::Label)
        ir = ir->next;
    return RoleOf(ir) == FlowRole::ClosesBranch ? ir : nullptr;
}

bool EndsThread(const CIRInstruction* instruction)
{
    return instruction && (instruction->IsEndOfThread() || instruction->opcode == IROpcode::EndOfThread);
}

} // namespace

// The blocks to which a program comes.
class CReachedBlocks
{
public:
    CReachedBlocks(CFlowGraph& graph, const CJumpResolver& jumps) : graph_(graph), jumps_(jumps) {}

    ErrorCode Find()
    {
        ErrorCode status = reached_.Resize(graph_.BlockCount());
        Merge(status, open_.Reserve(graph_.BlockCount()));
        if (Ok(status)) {
            Add(*graph_.entry);
            Follow(false);
        }
        return status;
    }
    // Code behind an endless loop still ends the thread. Channels that leave a branch or a round wait for the
    // others at places that nobody may get to otherwise.
    void AddMeetingPlaces()
    {
        for (CBasicBlock& block : graph_.Blocks())
            if (Has(block))
                (void)open_.PushBack(&block);
        Add(*graph_.exit);
        Follow(true);
        for (CBasicBlock& block : graph_.Blocks()) {
            // Where no channel is left, the end of an arm leads past the other one.
            if (RoleOf(LastOf(block)) == FlowRole::SwitchesArm && block.next && Has(*block.next))
                Add(block);
            Follow(true);
        }
    }
    bool Has(const CBasicBlock& block) const { return reached_[block.number]; }
    bool AreAll() const { return count_ == graph_.BlockCount(); }

private:
    void Add(CBasicBlock& block)
    {
        if (std::exchange(reached_[block.number], true))
            return;
        (void)open_.PushBack(&block);
        ++count_;
    }
    void Follow(bool followsNames)
    {
        while (!open_.Empty()) {
            const CBasicBlock& block = *open_.PopBack();
            for (CBasicBlock* successor : block.successors)
                Add(*successor);
            for (const CIRInstruction* ir = followsNames ? block.Instructions().First() : nullptr; ir;
                 ir = ir->next)
                for (const SIRSource& name : ir->Sources().first(LabelSourceCount(*ir)))
                    if (const CIRInstruction* label = jumps_.FindLabel(name))
                        Add(*label->block);
        }
    }

    CFlowGraph& graph_;
    const CJumpResolver& jumps_;
    Array<bool> reached_;
    Array<CBasicBlock*> open_; // whose successors are still to come
    uint32_t count_ = 0;
};

ErrorCode CJumpResolver::AddJump(CIRInstruction& jump)
{
    return JumpTargetCount(jump) != 0 ? jumps_.PushBack(&jump) : ErrorCode::Success;
}

ErrorCode CJumpResolver::AddLabel(CIRLabel& label) { return labels_.Insert(label.Identifier(), &label); }

void CJumpResolver::RemoveLabel(const CIRLabel& label) { labels_.Remove(label.Identifier()); }

ErrorCode CJumpResolver::Connect() const
{
    for (const CIRInstruction* jump : jumps_) {
        for (uint32_t i = 0; i < JumpTargetCount(*jump); ++i) {
            const CIRInstruction* label = labels_.Get(JumpTarget(*jump, i));
            if (!label)
                return Refused();
            if (label->block->HasPredecessor(*jump->block) || (ClosesLoop(jump) && jump->singlePass))
                continue;
            if (!Ok(CFlowGraph::Connect(*jump->block, *label->block)))
                return ErrorCode::OutOfMemory;
        }
    }
    return ErrorCode::Success;
}

ErrorCode CFlowGraphBuilder::Run()
{
    ErrorCode status = Cut();
    if (Ok(status) && waiting_)
        status = Add(std::move(waiting_), nullptr);
    if (!Ok(status))
        return status;
    graph_.entry = graph_.Blocks().First();
    graph_.exit = current_;

    if (graph_.function.isMain)
        status = EmbedFunctions();
    if (Ok(status))
        status = JoinBranchEnds();
    if (Ok(status))
        status = jumps_.Connect();
    if (Ok(status))
        status = ConnectSubroutines();
    graph_.RenumberBlocks();
    if (Ok(status) && followsChannels_)
        CutBehindJumps();
    if (Ok(status))
        status = RemoveUnreachableBlocks();
    if (!Ok(status))
        return status;
    if (graph_.hasLoops)
        CountLoopDepths();
    return graph_.LeaveEndlessLoops();
}

// --- Cutting.

ErrorCode CFlowGraphBuilder::Cut()
{
    ErrorCode status = current_ ? ErrorCode::Success : OpenBlock(nullptr);
    for (CIRInstruction& instruction : code_.instructions) {
        if (Ok(status) && waiting_)
            status = Add(std::move(waiting_), &instruction);
        if (!Ok(status))
            break;
        waiting_ = code_.instructions.Remove(instruction);
    }
    return status;
}

ErrorCode CFlowGraphBuilder::Add(RefPtr<CIRInstruction> instruction, const CIRInstruction* next)
{
    graph_.hasWideData |= instruction->IsWideData();
    if (!EndsRun(*instruction, next))
        return current_->AppendInstruction(std::move(instruction));
    const bool endsLoop = ClosesLoop(instruction.Get());
    const ErrorCode status = Place(std::move(instruction));
    loopEnded_[1] = std::exchange(loopEnded_[0], endsLoop);
    return status;
}

bool CFlowGraphBuilder::EndsRun(const CIRInstruction& instruction, const CIRInstruction* next)
{
    const bool endsBlock = instruction.EndsBlock();
    const bool nextContinues = (endsBlock || inGroup_) && ContinuesGroup(next);
    const bool opensGroup = endsBlock && nextContinues;
    inGroup_ |= opensGroup;
    const bool closesGroup = inGroup_ && !nextContinues;
    if (closesGroup) {
        inGroup_ = false;
        endsBlock_ = true;
    }
    if (graph_.program.isOpenCL && !opensGroup && !closesGroup) {
        endsAfterCall_ |= instruction.IsCall();
        endsBeforeReturn_ |= instruction.opcode == IROpcode::FunctionReturn;
    }
    return instruction.IsControlFlow() || instruction.IsIndirectJump() || instruction.kind == IRKind::Label ||
           (endsBlock && !inGroup_) || instruction.EndsBlockAlone() || endsBlock_ || endsAfterCall_ ||
           endsBeforeReturn_;
}

ErrorCode CFlowGraphBuilder::OpenBlock(CBasicBlock* previous)
{
    current_ = graph_.CreateBlockAfter(previous, depths_);
    return SuccessIf(current_ != nullptr, ErrorCode::OutOfMemory);
}

ErrorCode CFlowGraphBuilder::Place(RefPtr<CIRInstruction> instruction)
{
    if (instruction->IsIndirectJump())
        return InlineCall(std::move(instruction));
    if (instruction->kind == IRKind::Label)
        return PlaceLabel(std::move(instruction));
    if (instruction->IsControlFlow())
        return PlaceFlow(std::move(instruction));
    return PlaceBlockEnd(std::move(instruction));
}

ErrorCode CFlowGraphBuilder::PlaceBlockEnd(RefPtr<CIRInstruction> instruction)
{
    ErrorCode status = ErrorCode::Success;
    if (endsBlock_ || instruction->EndsBlock() || instruction->EndsBlockAlone()) {
        if (!endsBlock_ && !current_->Instructions().IsEmpty())
            status = OpenBlock(current_);
        endsBlock_ = false;
    } else if (endsAfterCall_) {
        endsAfterCall_ = false;
    } else {
        endsBeforeReturn_ = false;
        status = OpenBlock(current_);
        return Ok(status) ? current_->AppendInstruction(std::move(instruction)) : status;
    }
    if (Ok(status))
        status = current_->AppendInstruction(std::move(instruction));
    return Ok(status) ? OpenBlock(current_) : status;
}

ErrorCode CFlowGraphBuilder::PlaceLabel(RefPtr<CIRInstruction> instruction)
{
    CIRLabel& label = *AsLabel(instruction.Get());
    const CIRInstruction* last = LastOf(*current_);
    ErrorCode status = graph_.program.labels.Note(label.Identifier());
    if (label.attribute != 0) // names a place within its block
        current_->labelAttribute = label.attribute;
    else if (Ok(status) && last && (last->kind != IRKind::Label || loopEnded_[1]))
        status = OpenBlock(FallsThrough(*last) ? current_ : nullptr);
    if (Ok(status))
        status = current_->AppendInstruction(std::move(instruction));
    return Ok(status) ? jumps_.AddLabel(label) : status;
}

ErrorCode CFlowGraphBuilder::PlaceFlow(RefPtr<CIRInstruction> instruction)
{
    CIRInstruction& flow = *instruction;
    CBasicBlock* block = current_;
    ErrorCode status = block->AppendInstruction(std::move(instruction));
    Merge(status, jumps_.AddJump(flow));
    if (!Ok(status))
        return status;

    switch (FlowRoleOf(flow.opcode).role) {
    case FlowRole::OpensBranch:
        ++depths_.branchInLoop;
        ++depths_.branch;
        status = branches_.Push(block);
        return Ok(status) ? OpenBlock(block) : status;
    case FlowRole::SwitchesArm: {
        if (branches_.Empty())
            return Refused();
        CBasicBlock* opening = branches_.Pop();
        status = branches_.Push(block);
        Merge(status, OpenBlock(opening));
        return Ok(status) && !followsChannels_ ? CFlowGraph::Connect(*block, *current_) : status;
    }
    case FlowRole::ClosesBranch:
        if (branches_.Empty())
            return Refused();
        branches_.Pop();
        --depths_.branchInLoop;
        --depths_.branch;
        block->depths.branchInLoop = depths_.branchInLoop;
        block->depths.branch = depths_.branch;
        return status;
    case FlowRole::OpensLoop:
        graph_.hasLoops = true;
        block->isLoopHeader = true;
        ++depths_.loop;
        depths_.branchInLoop = 0;
        return loops_.Push({depths_.branch, flow.singlePass});
    case FlowRole::ClosesLoop:
        if (loops_.Empty())
            return Refused();
        flow.singlePass = loops_.Pop().singlePass;
        --depths_.loop;
        depths_.branchInLoop = depths_.branch - loops_.Top().branchDepth;
        return status;
    case FlowRole::LeavesLoop:
        flow.singlePass = loops_.Top().singlePass;
        return OpenBlock(block);
    case FlowRole::Goto:
    case FlowRole::JoinsGotos:
        graph_.hasGotos = true;
        return OpenBlock(block);
    case FlowRole::StartsRound:
    case FlowRole::EndsBlock:
        return OpenBlock(block);
    case FlowRole::None:
        break;
    }
    return Refused();
}

// --- What needs all blocks.

// Where many branches end together, as those of a long chain of else-ifs do, their ends become one block.
// What the arms leave meets there once. With phis at each end, programs would grow by the square of such a
// chain.
ErrorCode CFlowGraphBuilder::JoinBranchEnds()
{
    constexpr uint32_t kMany = 20;    // where fewer meet one after the other, more is known of their values
    constexpr uint32_t kMost = 30000; // each may bring two ways: merges have room for 65,535
    ErrorCode status = ErrorCode::Success;
    CBasicBlock* first = nullptr;
    uint32_t ends = 0; // from the first one on
    for (CBasicBlock& block : graph_.Blocks()) {
        const CIRInstruction* const end = FindBranchEnd(&block);
        if (!end)
            continue;
        if (ends++ == 0)
            first = &block;
        // Those of callees have their edges already: their ends stay apart.
        if (ends < kMost && !end->next && FindBranchEnd(block.next) && block.next->predecessors.Size() == 1)
            continue;
        if (ends >= kMany)
            Merge(status, MoveBranchEnds(*first, block));
        ends = 0;
    }
    return status;
}

// Only the code in front of the first one leads there: the jumps of this function have no edges yet.
ErrorCode CFlowGraphBuilder::MoveBranchEnds(CBasicBlock& first, CBasicBlock& last)
{
    ErrorCode status = CFlowGraph::Disconnect(*last.previous, last);
    while (!first.predecessors.Empty() && Ok(status)) {
        CBasicBlock& before = *first.predecessors.Back();
        status = CFlowGraph::Disconnect(before, first);
        Merge(status, CFlowGraph::Connect(before, last));
    }
    CIRInstruction* const place = last.Instructions().First();
    for (CBasicBlock* block = &first; block != &last;) {
        for (CIRInstruction& ir : block->Instructions())
            last.MoveInstructionHere(ir, place);
        CBasicBlock& moved = *std::exchange(block, block->next);
        graph_.RemoveBlock(moved);
    }
    return status;
}

// Calls and returns of subroutines lead to each other, not to the code behind them.
ErrorCode CFlowGraphBuilder::ConnectSubroutines()
{
    bool found = false;
    for (CBasicBlock& block : graph_.Blocks()) {
        if (!block.MayUseSubroutine() ||
            (!EndsWith(block, IROpcode::SubroutineCall) && !EndsWith(block, IROpcode::SubroutineReturn)))
            continue;
        found = true;
        if (block.next)
            (void)CFlowGraph::Disconnect(block, *block.next);
    }
    if (!found)
        return ErrorCode::Success;

    ErrorCode status = ErrorCode::Success;
    SmallStack<CBasicBlock*> entries;
    uint32_t exits = 0;
    for (CBasicBlock& block : graph_.Blocks()) {
        const CIRInstruction* last = LastOf(block);
        if (EndsThread(last) || (last && EndsThread(last->previous))) {
            graph_.exit = &block;
            ++exits;
        }
        if (EndsWith(block, IROpcode::SubroutineEntry)) {
            block.isSubroutineEntry = graph_.hasSubroutines = true;
            Merge(status, entries.Push(&block));
            for (uint32_t i = block.predecessors.Size(); i-- > 0;)
                if (CBasicBlock* from = block.predecessors[i]; !EndsWith(*from, IROpcode::SubroutineCall))
                    (void)CFlowGraph::Disconnect(*from, block);
        } else if (EndsWith(block, IROpcode::SubroutineReturn)) {
            while (!block.successors.Empty())
                (void)CFlowGraph::Disconnect(block, *block.successors.Back());
            const CBasicBlock* entry = entries.Pop();
            if (!entry)
                return Refused();
            for (const CBasicBlock* caller : entry->predecessors)
                if (caller->next)
                    Merge(status, CFlowGraph::Connect(block, *caller->next));
        }
        if (!Ok(status))
            return status;
    }
    return AcceptIf(exits == 1);
}

// Those that all channels take lead nowhere else: what others bring to the code behind needs no merge, nor
// does what nobody runs in between. Where nobody else gets there it keeps its edge, for it may hold the end
// of the loop.
void CFlowGraphBuilder::CutBehindJumps()
{
    for (CBasicBlock& block : graph_.Blocks()) {
        if (!block.next || block.successors.Size() < 2)
            continue;
        const FlowRole role = RoleOf(LastOf(block));
        const bool leaves = role == FlowRole::LeavesLoop || role == FlowRole::StartsRound;
        if (!leaves || FallsThrough(*LastOf(block)))
            continue;
        const auto comesFromBefore = [&block](const CBasicBlock* before) {
            return before->number < block.number;
        };
        const CBasicBlock* behind = block.next;
        while (behind->predecessors.Size() == 1 && behind->successors.Size() == 1 &&
               behind->successors[0] == behind->next && RoleOf(LastOf(*behind)) == FlowRole::None)
            behind = behind->next;
        if (std::ranges::any_of(behind->predecessors, comesFromBefore))
            (void)CFlowGraph::Disconnect(block, *block.next);
    }
}

ErrorCode CFlowGraphBuilder::RemoveUnreachableBlocks()
{
    CReachedBlocks reached(graph_, jumps_);
    ErrorCode status = reached.Find();
    if (!Ok(status) || reached.AreAll())
        return status;
    reached.AddMeetingPlaces();
    Merge(status, DropLoopsWithoutEnd(reached));
    Merge(status, DropEndsWithoutBranch(reached));
    Merge(status, ConnectReached(reached));
    for (CBasicBlock& block : graph_.Blocks())
        if (!reached.Has(block))
            graph_.RemoveBlock(block);
    return status;
}

// A loop whose end nothing reaches is none.
ErrorCode CFlowGraphBuilder::DropLoopsWithoutEnd(const CReachedBlocks& reached)
{
    ErrorCode status = ErrorCode::Success;
    Array<CBasicBlock*> headers; // of the loops around a block
    for (CBasicBlock& block : graph_.Blocks()) {
        if (block.isLoopHeader)
            Merge(status, headers.PushBack(&block));
        if (block.isLoopHeader || !ClosesLoop(LastOf(block)) || headers.Empty())
            continue;
        CBasicBlock& header = *headers.PopBack();
        if (reached.Has(block) || !reached.Has(header))
            continue;
        for (CIRInstruction& instruction : header.Instructions().Reversed()) {
            if (instruction.opcode != IROpcode::LoopStart)
                continue;
            header.RemoveInstruction(instruction);
            break;
        }
        header.isLoopHeader = false;
    }
    return status;
}

// Of some branches only the end stays, as it may in the block where the arm around it ends.
ErrorCode CFlowGraphBuilder::DropEndsWithoutBranch(const CReachedBlocks& reached)
{
    ErrorCode status = ErrorCode::Success;
    Array<const CBasicBlock*> branches;
    for (CBasicBlock& block : graph_.Blocks()) {
        for (CIRInstruction* ir = block.Instructions().First(); ir && LeadsBlock(*ir);) {
            CIRInstruction& leading = *std::exchange(ir, ir->next);
            if (RoleOf(&leading) == FlowRole::ClosesBranch && !branches.Empty() &&
                !reached.Has(*branches.PopBack()) && reached.Has(block))
                block.RemoveInstruction(leading);
        }
        if (RoleOf(LastOf(block)) == FlowRole::OpensBranch)
            Merge(status, branches.PushBack(&block));
    }
    return status;
}

// What lost all its predecessors stays as if the code in front of it went on there.
ErrorCode CFlowGraphBuilder::ConnectReached(const CReachedBlocks& reached)
{
    ErrorCode status = ErrorCode::Success;
    CBasicBlock* before = nullptr;
    for (CBasicBlock& block : graph_.Blocks()) {
        CBasicBlock** const kept =
            std::remove_if(block.predecessors.begin(), block.predecessors.end(),
                           [&](const CBasicBlock* predecessor) { return !reached.Has(*predecessor); });
        while (block.predecessors.end() != kept)
            block.predecessors.PopBack();
        if (!reached.Has(block))
            continue;
        if (before && block.predecessors.Empty())
            Merge(status, CFlowGraph::Connect(*before, block));
        before = &block;
    }
    return status;
}

void CFlowGraphBuilder::CountLoopDepths()
{
    uint32_t depth = 0;
    for (CBasicBlock& block : graph_.Blocks()) {
        block.depths.loop = depth;
        if (block.isLoopHeader)
            ++depth;
        else if (ClosesLoop(LastOf(block)) && depth > 0)
            --depth;
    }
}

} // namespace OXA
