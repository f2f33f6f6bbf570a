#include "passes/regalloc/link_blocks.h"

#include "ir/graph/flow_roles.h"
#include "passes/base/program_walks.h"
#include "support/bit_set.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

// Whether a jump names both the place where execution goes on and the one where its channels wait.
bool HasBothPlaces(const CIRInstruction* last)
{
    const FlowRole role = RoleOf(last);
    return role == FlowRole::StartsRound || role == FlowRole::LeavesLoop || role == FlowRole::Goto;
}

// Whether a block ends with a call of a subroutine, or a return, which leave the order of the code.
bool LeavesOrder(const CIRInstruction* last)
{
    return last && (last->opcode == IROpcode::SubroutineCall || last->opcode == IROpcode::SubroutineReturn);
}

} // namespace

void CLinkBlocksPass::VisitProgram()
{
    CPass::VisitProgram();
    if (program.functions.Size() > 1)
        LinkCallees();
}

void CLinkBlocksPass::VisitFunction(CIRFunction& function)
{
    tables_ = &function.flowGraph->Tables();
    const uint32_t blocks = tables_->code.Size();
    jumps_.Clear();
    if (!Check(leavesOrder_.Resize(blocks)) || !Check(waitsFrom_.Resize(blocks)))
        return;
    for (uint32_t i = 0; i < blocks; ++i) {
        CBasicBlock& block = *tables_->code[i];
        const CIRInstruction* const last = block.Instructions().Last();
        block.elsewhere = nullptr;
        waitsFrom_[i] = i;
        leavesOrder_[i] = LeavesOrder(last);
        if (HasBothPlaces(last))
            Check(jumps_.PushBack(last));
    }
    if (!Ok(Status()))
        return;
    FindWaits();
    FindEmptyRuns();
    if (Ok(Status()))
        LinkCode();
    if (function.flowGraph->hasSubroutines)
        LinkSubroutines();
}

void CLinkBlocksPass::FindWaits()
{
    // Code that runs again, as a loop does.
    struct SRound
    {
        uint32_t end; // where it jumps back
        uint32_t start;
    };
    // By block: how far back channels get that jump back at its end. Jumps on their way may lead further.
    Array<uint32_t> starts;
    Array<SRound> rounds; // so far, without those that lie inside others
    const uint32_t blocks = tables_->code.Size();
    if (!Check(starts.Resize(blocks)))
        return;
    for (uint32_t i = 0; i < blocks && Ok(Status()); ++i) {
        uint32_t& start = starts[i];
        start = i + 1;
        for (const uint32_t target : tables_->successors.Of(i))
            if (!leavesOrder_[i])
                start = std::min(start, target);
        if (start > i)
            continue;
        const SRound* const met =
            std::ranges::partition_point(rounds, [start](const SRound& round) { return round.end < start; });
        if (met != rounds.end())
            start = std::min(start, met->start);
        while (!rounds.Empty() && rounds.Back().start >= start)
            rounds.PopBack();
        Check(rounds.PushBack({i, start}));
    }

    // From the last block to the first one. A round is dropped when one that ends earlier starts as early.
    rounds.Clear();
    for (uint32_t i = blocks; i-- > 0 && Ok(Status());) {
        if (starts[i] <= i) {
            while (!rounds.Empty() && rounds.Back().start >= starts[i])
                rounds.PopBack();
            Check(rounds.PushBack({i, starts[i]}));
        }
        for (const uint32_t target : tables_->successors.Of(i)) {
            if (target <= i)
                continue;
            uint32_t& first = waitsFrom_[target];
            if (!leavesOrder_[i])
                first = std::min(first, i + 1);
            // Channels that leave a loop wait behind it while the others go round.
            const SRound* const left = std::ranges::partition_point(
                rounds, [target](const SRound& round) { return round.end >= target; });
            if (left != rounds.end() && left->start <= i)
                first = std::min(first, left->start);
        }
    }
}

// Lists of waiting places change little from block to block: some places are reached, and others are added. A
// place behind all others needs a new list, though. Where many wait, places are added a little early, so that
// runs of blocks share one.
void CLinkBlocksPass::LinkCode()
{
    constexpr uint32_t kMany = 256, kRun = 64;
    // By block: the last of the places where channels may wait from that block on. `before` leads from it to
    // the others, and 0 ends them, for no channel waits at the first block.
    Array<uint32_t> added, before;
    Array<uint32_t> counts; // of waiting places, by block
    const Array<CBasicBlock*>& code = tables_->code;
    if (!Check(added.Resize(code.Size())) || !Check(before.Resize(code.Size())) ||
        !Check(counts.Resize(code.Size())))
        return;
    for (uint32_t place = 0; place < code.Size(); ++place) {
        ++counts[waitsFrom_[place]];
        --counts[place];
    }
    for (uint32_t i = 1; i < code.Size(); ++i)
        counts[i] += counts[i - 1];
    for (uint32_t place = 0; place < code.Size(); ++place)
        if (const uint32_t from = waitsFrom_[place]; from < place)
            before[place] = std::exchange(added[counts[from] > kMany ? from - from % kRun : from], place);
    const SWaitingPlace* waiting = nullptr; // the next one in the code comes first
    Array<uint32_t> nearer;
    for (uint32_t i = 0; i < code.Size() && Ok(Status()); ++i) {
        while (waiting && waiting->block->number <= i)
            waiting = waiting->others;
        for (; waiting && waiting->block->number < added[i]; waiting = waiting->others)
            Check(nearer.PushBack(waiting->block->number));
        for (uint32_t place = added[i]; place != 0 || !nearer.Empty();) {
            const bool isNext = nearer.Empty() || nearer.Back() < place; // the farthest one goes first
            waiting = NewPlace(*code[isNext ? place : nearer.PopBack()], waiting);
            place = isNext ? before[place] : place;
        }
        if (waiting && (code[i]->controlLevel != kUniform || runsEmpty_[i])) {
            code[i]->elsewhere = waiting;
            CountChange();
        }
    }
}

// The places are freed with the memory of the compile.
const SWaitingPlace* CLinkBlocksPass::NewPlace(const CBasicBlock& block, const SWaitingPlace* others)
{
    void* const memory = program.pool.Allocate(sizeof(SWaitingPlace));
    return Check(SuccessIf(memory, ErrorCode::OutOfMemory))
               ? new (memory) SWaitingPlace{&block, others, others ? others->count + 1 : 1}
               : others;
}

// When all channels of a thread leave a loop or its round, or jump ahead, the code between the two labels of
// their jump runs for none of them. Instructions without a mask write all the same. Only first arms of
// branches are jumped over there.
void CLinkBlocksPass::FindEmptyRuns()
{
    struct SArm
    {
        uint32_t end;
        uint32_t runsUpTo; // what goes on behind it
    };
    const Array<CBasicBlock*>& code = tables_->code;
    Array<uint32_t> landings; // by position: up to where it runs for nobody from there on
    runsEmpty_.Clear();
    if (!Check(runsEmpty_.Resize(code.Size())) || jumps_.Empty() || !Check(landings.Resize(code.Size())))
        return;
    HashMap<uint32_t, uint32_t> places; // by label
    for (uint32_t i = 0; i < code.Size(); ++i)
        for (const CIRInstruction* ir = code[i]->Instructions().First(); ir && LeadsBlock(*ir); ir = ir->next)
            if (ir->kind == IRKind::Label)
                Check(places.Insert(ir->Source(0).Immediate(), i));
    for (const CIRInstruction* jump : jumps_) {
        const uint32_t* const next = places.Find(jump->Source(0).Immediate());
        const uint32_t* const waiting = places.Find(jump->Source(1).Immediate());
        if (next && waiting)
            landings[*next] = std::max(landings[*next], *waiting);
    }
    Array<SArm> arms;
    for (uint32_t i = 0, runsUpTo = 0; i < code.Size() && Ok(Status()); ++i) {
        while (!arms.Empty() && arms.Back().end <= i)
            runsUpTo = std::max(runsUpTo, arms.PopBack().runsUpTo);
        runsUpTo = std::max(runsUpTo, landings[i]);
        runsEmpty_[i] = i < runsUpTo;
        const CIRInstruction* const last = code[i]->Instructions().Last();
        const uint32_t* const end =
            RoleOf(last) == FlowRole::OpensBranch ? places.Find(last->Source(0).Immediate()) : nullptr;
        if (end && *end > i)
            Check(arms.PushBack({*end, std::exchange(runsUpTo, 0)}));
    }
}

// Channels that wait while a block runs wait for the subroutines that it calls, too. Each one ends with its
// only return.
void CLinkBlocksPass::LinkSubroutines()
{
    const auto findNext = [](const CBasicBlock& block) {
        const CIRInstruction* const last = block.Instructions().Last();
        return last && last->opcode == IROpcode::SubroutineReturn ? nullptr : block.next;
    };
    Array<CBasicBlock*> callers;
    for (CBasicBlock* block : tables_->code)
        if (block->holdsSubroutineCall)
            Check(callers.PushBack(block));
    while (Ok(Status()) && !callers.Empty()) {
        const CBasicBlock& caller = *callers.PopBack();
        for (CBasicBlock* entry : caller.successors)
            for (CBasicBlock* block = entry->isSubroutineEntry ? entry : nullptr; block;
                 block = findNext(*block))
                if (AddWaiting(*block, caller.elsewhere) && block->holdsSubroutineCall)
                    Check(callers.PushBack(block));
    }
}

// Channels that wait during a call wait for all that the function runs and calls. All blocks of a function
// get the same places behind their own, which liveness counts on to be fast.
void CLinkBlocksPass::LinkCallees()
{
    Array<CBasicBlock*> blocks;
    ForEachBlock(program, [&](CBasicBlock& block) {
        block.position = blocks.Size();
        Check(blocks.PushBack(&block));
    });
    HashMap<uint64_t, CDynamicBitSet> waiting; // by function: blocks where channels wait during its calls
    const auto waitingFor = [&](const CIRFunction& function) {
        return waiting.Find(reinterpret_cast<uintptr_t>(&function));
    };
    Array<CIRFunction*> callers;
    ForEachFunction(program, [&](CIRFunction& function) {
        Check(waiting.Insert(reinterpret_cast<uintptr_t>(&function), {}));
        Check(callers.PushBack(&function));
    });
    while (Ok(Status()) && !callers.Empty()) {
        const CIRFunction& caller = *callers.PopBack();
        for (const CBasicBlock& block : caller.flowGraph->Blocks())
            ForEachCall(program, block, [&](const CIRInstruction&, CIRFunction& callee) {
                if (!Ok(Status()))
                    return;
                CDynamicBitSet& known = *waitingFor(callee);
                bool added = false;
                for (const SWaitingPlace* at = block.elsewhere; at; at = at->others)
                    if (!known.Test(at->block->position))
                        added = Check(known.Set(at->block->position));
                Check(known.UnionWith(*waitingFor(caller), added));
                if (added)
                    Check(callers.PushBack(&callee));
            });
    }

    ForEachFunction(program, [&](const CIRFunction& function) {
        const CDynamicBitSet* const known = waitingFor(function);
        const SWaitingPlace* places = nullptr;
        for (uint32_t i = known ? known->FindNext(0) : 0; known && i < known->Size() && Ok(Status());
             i = known->FindNext(i + 1))
            places = NewPlace(*blocks[i], places);
        HashMap<uint64_t, const SWaitingPlace*> extended;
        for (CBasicBlock& block : function.flowGraph->Blocks())
            if (places && Ok(Status()))
                block.elsewhere = Extend(block.elsewhere, places, extended);
    });
}

// Returns the list with more places at its end. Lists share their ends: `known` has what was extended before.
const SWaitingPlace* CLinkBlocksPass::Extend(const SWaitingPlace* places, const SWaitingPlace* more,
                                             HashMap<uint64_t, const SWaitingPlace*>& known)
{
    Array<const SWaitingPlace*> nearer;
    const SWaitingPlace* extended = more;
    for (; places; places = places->others) {
        if (const SWaitingPlace* const* const found = known.Find(reinterpret_cast<uintptr_t>(places))) {
            extended = *found;
            break;
        }
        Check(nearer.PushBack(places));
    }
    while (!nearer.Empty()) {
        const SWaitingPlace* const place = nearer.PopBack();
        extended = NewPlace(*place->block, extended);
        Check(known.Insert(reinterpret_cast<uintptr_t>(place), extended));
    }
    return extended;
}

// Returns whether this adds places where channels wait while the block runs.
bool CLinkBlocksPass::AddWaiting(CBasicBlock& block, const SWaitingPlace* waiting)
{
    const auto waits = [&block](const CBasicBlock* other) {
        const SWaitingPlace* place = block.elsewhere;
        while (place && place->block != other)
            place = place->others;
        return place != nullptr;
    };
    const SWaitingPlace* const before = block.elsewhere;
    for (; waiting && Ok(Status()); waiting = waiting->others)
        if (!waits(waiting->block))
            block.elsewhere = NewPlace(*waiting->block, block.elsewhere);
    return block.elsewhere != before;
}

} // namespace OXA
