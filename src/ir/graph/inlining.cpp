// Functions that become part of their caller: callees of interface calls, and the parts of a pixel
// shader that run at a rate of their own.
#include "ir/classes/control/label.h"
#include "ir/flat_list.h"
#include "ir/graph/flow_graph_builder.h"
#include "ir/graph/flow_roles.h"
#include "ir/program/ir_program.h"

#include <algorithm>

namespace OXA {
namespace {

// Two copies of a function may not share labels: jumps of one would lead into the other.
class CLabelRenamer
{
public:
    explicit CLabelRenamer(CIRLabelNumbers& labels) : labels_(labels) {}

    // Records which number the copy gets for the old one. The old number is the key, so it is read
    // before the label is overwritten.
    ErrorCode Rename(CIRLabel& label)
    {
        const uint32_t fresh = labels_.TakeForCopy();
        if (fresh == CIRLabelNumbers::kNone)
            return Refused();
        const ErrorCode status = renamed_.Insert(label.Identifier(), fresh);
        label.Source(0).MakeImmediate(fresh);
        return status;
    }
    // Needs every label of the copy renamed first, since a jump may stand before its label. Only
    // the label sources are looked at, so that other immediates with the same value stay as they
    // are. A number that was not renamed is kept.
    void UpdateJump(CIRInstruction& instruction) const
    {
        for (SIRSource& source : instruction.Sources().first(LabelSourceCount(instruction)))
            if (const uint32_t* fresh = source.isImmediate ? renamed_.Find(source.Immediate()) : nullptr)
                source.MakeImmediate(*fresh);
    }

private:
    CIRLabelNumbers& labels_;
    HashMap<uint32_t, uint32_t> renamed_;
};

void CopyFlags(const CBasicBlock& from, CBasicBlock& to)
{
    to.labelAttribute = from.labelAttribute;
    to.isLoopHeader = from.isLoopHeader;
    to.isSubroutineEntry = from.isSubroutineEntry;
}

} // namespace

ErrorCode CFlowGraph::CopyBlocksFrom(const CFlowGraph& function, CBasicBlock* place,
                                     const SBlockDepths& around, SBlockCopy& copy)
{
    hasLoops |= function.hasLoops;
    hasSubroutines |= function.hasSubroutines;
    hasWideData |= function.hasWideData;
    hasGotos |= function.hasGotos;

    // Indexed by block number, so the limit of the numbers gives its size, not the count of
    // blocks.
    Array<CBasicBlock*> copies; // by the number of the original
    ErrorCode status = copies.Resize(function.BlockNumberLimit());
    CLabelRenamer renamer(program.labels);
    for (const CBasicBlock& block : function.Blocks()) {
        CBasicBlock* copied = Ok(status) ? CreateBlockBefore(place, block.depths + around) : nullptr;
        if (!copied)
            return Fail(status, ErrorCode::OutOfMemory);
        CopyFlags(block, *copied);
        copies[block.number] = copied;
        for (const CIRInstruction& instruction : block.Instructions()) {
            Merge(status, copied->AppendInstruction(instruction.Clone()));
            if (CIRLabel* label = Ok(status) ? AsLabel(copied->Instructions().Last()) : nullptr)
                status = renamer.Rename(*label);
        }
        // InlineCall turns these counts into jump distances.
        copy.instructions += copied->Instructions().Count();
    }
    // Edges and jumps wait for a second pass because they may lead to blocks and labels further
    // on. Pushing the predecessors in their old order keeps the ways of cloned phis right.
    for (const CBasicBlock& block : function.Blocks()) {
        CBasicBlock* copied = copies[block.number];
        for (const CBasicBlock* predecessor : block.predecessors)
            Merge(status, copied->predecessors.PushBack(copies[predecessor->number]));
        for (const CBasicBlock* successor : block.successors)
            Merge(status, copied->successors.PushBack(copies[successor->number]));
        for (CIRInstruction& instruction : copied->Instructions())
            renamer.UpdateJump(instruction);
    }
    copy.entry = copies[function.entry->number];
    copy.exit = copies[function.exit->number];
    return status;
}

// The callees follow one another, and the return of each but the last leads to the code behind the
// call.
ErrorCode CFlowGraphBuilder::InlineCall(RefPtr<CIRInstruction> call)
{
    // The returns will jump to whatever follows the call, so a label has to stand there.
    const CIRLabel* behind = AsLabel(code_.instructions.First());
    const std::span<const uint32_t> callees = call->GetJumpTable();
    if (!behind || callees.empty())
        return Refused();

    struct Callee
    {
        CBasicBlock* exit;
        CIRInstruction* jumpBack; // null for the last one
        uint32_t instructions;
    };
    Array<Callee> inlined;
    CBasicBlock* caller = current_;
    // The jump table was read above because the call is given away here.
    ErrorCode status = caller->AppendInstruction(std::move(call));
    for (const uint32_t identifier : callees) {
        const CIRFunction* function = graph_.program.subroutines.Get(identifier).Get();
        if (Ok(status) && !function)
            status = Refused();
        SBlockCopy copy;
        if (Ok(status))
            status =
                graph_.CopyBlocksFrom(*function->flowGraph, nullptr, {0, depths_.branch, depths_.loop}, copy);
        if (Ok(status))
            status = CFlowGraph::Connect(*caller, *copy.entry);
        if (!Ok(status))
            return status;

        // The exit block has to end in the callee's return, which is either dropped or turned into
        // a jump below.
        CIRInstruction* jumpBack = copy.exit->Instructions().Last();
        if (!jumpBack || !jumpBack->IsSubroutineInstruction())
            return Refused();
        // True for the last callee: with three of them, two are already in the list. Its return
        // can go, since its code runs on into the block opened behind the loop.
        if (inlined.Size() + 1 == callees.size()) {
            copy.exit->RemoveInstruction(*jumpBack);
            jumpBack = nullptr;
        } else {
            // With a single immediate, in the first source, the rewrite below is sure to change
            // the return's target.
            if (jumpBack->CountImmediateSources() != 1 || !jumpBack->Source(0).isImmediate)
                return Refused();
            jumpBack->Source(0).MakeImmediate(behind->Identifier());
        }
        status = inlined.PushBack({copy.exit, jumpBack, copy.instructions});
    }

    // Makes current_ the block behind the call, which the exits are connected to below. It comes
    // after the copies so that it lies behind them.
    Merge(status, OpenBlock(nullptr));
    uint32_t distance = 0;
    // Backwards, distance is the size of all callees after this one. With counts of 10, 6 and 4,
    // the second jumps over 4 instructions and the first over 10.
    for (uint32_t i = inlined.Size(); i-- > 0;) {
        if (inlined[i].jumpBack)
            inlined[i].jumpBack->SetJumpDistance(distance);
        distance += inlined[i].instructions;
    }
    for (const Callee& callee : inlined)
        if (Ok(status))
            status = CFlowGraph::Connect(*callee.exit, *current_);
    return status;
}

// Searches from the last block back, and takes the first fitting label within a block. Zero
// matches no block, so EmbedFunctions refuses a function whose identifier is 0.
CIRLabel* CFlowGraphBuilder::FindLabelOf(uint32_t attribute) const
{
    for (const CBasicBlock& block : graph_.Blocks().Reversed()) {
        if (attribute == 0 || block.labelAttribute != attribute)
            continue;
        for (CIRInstruction& instruction : block.Instructions())
            if (CIRLabel* label = AsLabel(&instruction); label && label->attribute == attribute)
                return label;
    }
    return nullptr;
}

// A rate without a function is skipped, but a function without its label is refused. Each label is
// looked up only after the previous function is in place, as EmbedAt moves instructions between
// blocks.
ErrorCode CFlowGraphBuilder::EmbedFunctions()
{
    constexpr uint32_t kRates = 3;
    ErrorCode status = ErrorCode::Success;
    for (uint32_t rate = 0; rate < kRates && Ok(status); ++rate) {
        const auto& functions = graph_.program.embedded;
        const auto function = std::ranges::find_if(
            functions, [rate](const RefPtr<CIRFunction>& f) { return f && f->identifier == rate; });
        if (function == functions.end())
            continue;
        CIRLabel* label = FindLabelOf(rate);
        status = label ? EmbedAt(*label, *(*function)->flowGraph) : Refused();
    }
    return status;
}

// The label gives way to the function: its entry block goes on in the block before, and the code
// behind the label goes on in its exit block.
ErrorCode CFlowGraphBuilder::EmbedAt(CIRLabel& label, const CFlowGraph& function)
{
    // If the block holds a, label, b and the function has an entry with x and an exit with y, the
    // block ends up with a, x and the exit with y, b. If entry and exit are one block holding x,
    // everything ends up in the first block as a, x, b.
    CBasicBlock& block = *label.block;
    SBlockCopy copy;
    ErrorCode status = graph_.CopyBlocksFrom(function, block.next, block.depths, copy);
    if (!Ok(status))
        return status;
    // Successors keep their place among the predecessors, so that phis need no change.
    const auto handOver = [&status](CBasicBlock& from, CBasicBlock& to) {
        for (CBasicBlock* successor : from.successors) {
            Merge(status, successor->ReplacePredecessor(from, to));
            Merge(status, to.successors.PushBack(successor));
        }
        from.successors.Clear();
        to.isLoopHeader = from.isLoopHeader;
    };
    // The code behind the label has to leave before the entry's code is appended to the block, or
    // the two would mix. The same holds for the successors: handing over the block's own first
    // leaves its list empty for those of the entry.
    copy.exit->MoveInstructionsFrom(label.next);
    handOver(block, *copy.exit);
    // Comes before the removal, which may end the label's life.
    jumps_.RemoveLabel(label);
    block.RemoveInstruction(label);

    block.MoveInstructionsFrom(copy.entry->Instructions().First());
    handOver(*copy.entry, block);
    // When entry and exit are the same block, its code has already moved into this one, which then
    // stays the graph's exit.
    if (graph_.exit == &block && copy.exit != copy.entry)
        graph_.exit = copy.exit;
    // Only now is the entry without instructions and successors, so nothing is lost with it.
    graph_.RemoveBlock(*copy.entry);
    return status;
}

} // namespace OXA
