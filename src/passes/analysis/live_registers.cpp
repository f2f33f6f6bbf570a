// Where registers are alive: from their readers back through the code, until nothing changes any more.
#include "ir/classes/control/subroutine.h"
#include "ir/graph/merge_edges.h"
#include "passes/analysis/block_worklist.h"
#include "passes/analysis/lifetimes.h"
#include "passes/analysis/remove_dead_code.h"
#include "passes/base/program_walks.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace OXA {
namespace {

class CLiveRegisters
{
public:
    CLiveRegisters(CIRProgram& program, const SOperandRegisters& registers)
        : program_(program), registers_(registers), heads_(program.pool)
    {
    }

    ErrorCode Run()
    {
        // What a function needs from its callers is found first, with nothing alive behind it. Otherwise a
        // value that one caller keeps across the call would seem alive in all others.
        ErrorCode status = live_.Resize(registers_.count);
        if (program_.functions.Size() > 1 && Ok(status))
            status = Solve(Phase::FunctionInputs);
        if (Ok(status))
            status = Solve(Phase::Lifetimes);
        if (!Ok(status)) { // what an earlier analysis found is lost, too
            ForEachBlock(program_, [](CBasicBlock& block) { HandOut({}, block); });
            return status;
        }
        for (uint32_t i = 0; i < nodes_.Size(); ++i) {
            if (nodes_[i].hasComeAgain)
                HandOut(nodes_[i], blocks_.At(i));
            if (nodes_[i].unneeded != 0)
                blocks_.At(i).PurgeRemovedInstructions();
        }
        ForEachFunction(program_, [](CIRFunction& function) {
            function.registers.results.CopyFrom(function.registers.alwaysWritten);
            function.registers.results.IntersectWith(function.registers.liveOut);
        });
        return program_.pool.Status();
    }

private:
    // What each round reads of a block. Nodes lie close together, the blocks of a long program far apart.
    struct SNode
    {
        WordSet liveIn, liveOut, behindPhis; // see SBlockRegisters
        uint32_t first = 0;                  // of the block's range in written_ or writers_
        uint32_t past = 0;
        uint32_t unneeded = 0; // instructions that seem dead until now
        uint32_t lastPhi = 0;  // of its own in latePhis_; 0: none
        uint32_t seenPhis = 0; // the last one in latePhis_ when it looked at those that it leads to
        bool knowsWritten : 1 = false;
        bool isAsked : 1 = false; // a predecessor was visited earlier, and waits for its sets
        bool hasPhis : 1 = false;
        bool holdsCall : 1 = false;
        bool isExit : 1 = false;
        bool hasComeAgain : 1 = false; // visited since its sets were handed out
        bool isToldOfPhis : 1 = false; // latePhis_ has new entries that it leads to
        bool hasIndex : 1 = false;     // the range is one of writers_, not of written_
        uint8_t visitsAgain = 0;       // in later rounds, until it has an index
    };
    // All that a visit in a later round depends on, but for what the block writes.
    struct SSituation
    {
        WordSet liveIn, liveOut;
        WordSet arriving[2]; // alive where its successors begin

        bool operator==(const SSituation& other) const
        {
            return liveIn.SharesWords(other.liveIn) && liveOut.SharesWords(other.liveOut) &&
                   arriving[0].SharesWords(other.arriving[0]) && arriving[1].SharesWords(other.arriving[1]);
        }
    };
    struct SWrittenWord : SetWord
    {
        uint64_t unneeded = 0; // bits of registers whose writer seems dead until now
    };
    // A register that an instruction writes. Blocks that are visited often have an index of these: where
    // thousands of values change places in a loop, each round finds only one more of them alive.
    struct SWriter
    {
        uint32_t reg = 0;
        uint32_t place = 0; // of the instruction in the block; phis have 0
        CIRInstruction* ir = nullptr;

        bool operator<(const SWriter& other) const
        {
            return reg != other.reg ? reg < other.reg : place < other.place;
        }
    };
    // A phi that was found to be needed behind the visit of a predecessor. What it reads becomes alive there
    // with the next one. Thousands of them may have thousands of predecessors each.
    struct SLatePhi
    {
        const CIRPhi* phi = nullptr;
        uint32_t before = 0; // the one before it in the same block; 0: none, as no phi is the first entry
    };
    enum class Phase
    {
        FunctionInputs, // nothing is alive behind a function, and all that it does is needed
        Lifetimes,
    };

    ErrorCode Solve(Phase phase)
    {
        phase_ = phase;
        isAllNeeded_ = phase == Phase::FunctionInputs || program_.valid.allNeeded;
        Reset();
        const auto functions =
            phase == Phase::FunctionInputs ? CBlockWorklist::kCalleesFirst : CBlockWorklist::kCallersFirst;
        ErrorCode status = blocks_.Fill(program_, functions | CBlockWorklist::kFromEnd);
        written_.Clear();
        writers_.Clear();
        loopStart_ = blocks_.Size();
        knowsLast_ = isHeld_ = false;
        if (Ok(status))
            status = MakeRoom();
        // Sets that lack memory no longer grow: the loop ends without a look at their status, too.
        while (Ok(status) && Ok(program_.pool.Status())) {
            const uint32_t position = TakePosition();
            if (position == CBlockWorklist::kNone)
                break;
            if (blocks_.HasHandedOutAll()) {
                nodes_[position].hasComeAgain = true;
                Visit(position);
            } else {
                Enter(position);
                Visit(position);
                HandOut(nodes_[position], blocks_.At(position));
            }
        }
        for (const ErrorCode more :
             {program_.pool.Status(), live_.Status(), program_.liveSets.Status(), status_})
            Merge(status, more);
        return status;
    }

    // The ends of loops only come again when nothing else waits, and those of inner loops behind the outer
    // one's: what that keeps alive is so in all of them, which would otherwise hear of it bit by bit.
    uint32_t TakePosition()
    {
        if (const uint32_t position = blocks_.TakePosition(); position != CBlockWorklist::kNone)
            return position;
        uint32_t end = 0; // of the loop before
        for (uint32_t head = heads_.FindNextSetIndex(0); head < heads_.Size();
             head = heads_.FindNextSetIndex(end + 1)) {
            heads_.ClearBit(head);
            end = head;
            for (const uint32_t before : predecessors_.Of(head))
                if (before >= head) {
                    blocks_.Add(before);
                    end = std::max(end, before);
                }
        }
        return blocks_.TakePosition();
    }
    // Lets a predecessor of the block come again.
    void AddBefore(uint32_t position, uint32_t before)
    {
        if (before < position)
            blocks_.Add(before);
        else
            heads_.SetBit(position);
    }

    ErrorCode MakeRoom()
    {
        nodes_.Clear();
        successors_.Clear();
        predecessors_.Clear();
        latePhis_.Clear();
        heads_.ClearAll();
        heads_.Resize(blocks_.Size());
        ErrorCode status = nodes_.Resize(blocks_.Size());
        Merge(status, latePhis_.Resize(1));
        Merge(status, merges_.Reset(blocks_.Size()));
        for (uint32_t i = 0; i < blocks_.Size(); i += blocks_.At(i).graph->BlockCount()) {
            const SFlowTables& tables = blocks_.At(i).graph->Tables();
            Merge(status, successors_.Append(tables.successors));
            Merge(status, predecessors_.Append(tables.predecessors));
        }
        return status;
    }

    // Notes what the visits of a block must know.
    void Enter(uint32_t position)
    {
        const CBasicBlock& block = blocks_.At(position);
        SNode& node = nodes_[position];
        node.liveIn = node.liveOut = node.behindPhis = {{}, registers_.count};
        node.hasPhis = block.Phis() != block.Phis().end();
        node.holdsCall = block.holdsCall;
        node.isExit = &block == block.graph->exit;
        if (!node.isAsked)
            AddMerges(position);
    }

    // Lets the predecessors of a block find the sources of its phis.
    void AddMerges(uint32_t position)
    {
        const CBasicBlock& block = blocks_.At(position);
        Merge(status_, merges_.Add(block, block.graph->firstPosition));
    }

    static void HandOut(const SNode& node, CBasicBlock& block)
    {
        block.registers.liveIn = node.liveIn;
        block.registers.liveOut = node.liveOut;
        block.registers.behindPhis = node.behindPhis;
    }

    void Reset()
    {
        program_.liveSets.Clear();
        registers_.Reset(program_.extraRegisters);
        ForEachFunction(program_, [this](CIRFunction& function) {
            if (phase_ == Phase::FunctionInputs)
                registers_.Reset(function.registers.liveIn);
            registers_.Reset(function.registers.liveOut);
        });
    }

    // Whether a successor has been visited: the first round goes from the last position to the first.
    bool HasCome(uint32_t successor, uint32_t position) const
    {
        return blocks_.HasHandedOutAll() || successor > position;
    }

    void NoteExtraRegisters(const CIRInstruction& ir)
    {
        for (uint32_t i = ir.SourceCount(); i < ir.AllSourceCount(); ++i)
            registers_.Add(program_.extraRegisters, ir.Source(i));
        for (uint32_t i = ir.DestinationCount(); i < ir.AllDestinationCount(); ++i)
            registers_.Add(program_.extraRegisters, ir.Destination(i));
    }

    void Visit(uint32_t position)
    {
        // Blocks with calls are always visited in full: callees must know all that is alive behind the call.
        if (!blocks_.HasHandedOutAll() || nodes_[position].holdsCall) {
            knowsLast_ = false;
            FindLiveOut(position);
            FindLiveIn(position, false);
            return;
        }
        // In a long loop, many blocks in a row have the same sets. The last one's result then holds for them.
        SNode& node = nodes_[position];
        const std::span<const uint32_t> successors = successors_.Of(position);
        const bool isPlain = node.knowsWritten && !node.hasIndex && !node.hasPhis && !node.isExit &&
                             !node.isToldOfPhis && !successors.empty() && successors.size() <= 2;
        SSituation before{node.liveIn, node.liveOut, {}};
        for (uint32_t i = 0; i < successors.size() && isPlain; ++i)
            before.arriving[i] = Arriving(nodes_[successors[i]]);
        if (isPlain && knowsLast_ && before == last_ && !WritesAlive(node)) {
            node.liveIn = learnt_.liveIn;
            node.liveOut = learnt_.liveOut;
            if (!node.liveIn.SharesWords(before.liveIn))
                TellOthers(position);
            return;
        }
        FindLiveOut(position);
        // The sources of needed instructions are alive already, so that only newly alive registers count.
        live_.SubtractWith(node.liveOut);
        knowsLast_ = isPlain && !WritesAlive(node);
        if (!live_.IsEmpty())
            FindLiveIn(position, true);
        last_ = before;
        learnt_ = {node.liveIn, node.liveOut, {}};
    }

    // live_ holds what is alive behind the block, and in a later round only what is new there.
    void FindLiveIn(uint32_t position, bool isAgain)
    {
        SNode& node = nodes_[position];
        Note(node.liveOut);
        needed_.Clear();
        if (!isAgain)
            VisitInstructions(position);
        else if (HasIndex(position))
            VisitWriters(position);
        else if (!node.knowsWritten || (node.unneeded != 0 && MeetsUnneeded(node)))
            VisitInstructionsAgain(blocks_.At(position), node);
        else
            for (uint32_t i = node.first; i < node.past; ++i)
                live_.Subtract(written_[i]);
        const WordSet before = Arriving(node);
        if (node.hasPhis) {
            if (!node.hasIndex)
                VisitPhis(blocks_.At(position), node, isAgain);
            Note(node.behindPhis);
            for (const CIRPhi* phi : needed_) {
                AddSources(*phi);
                NoteExtraRegisters(*phi);
            }
        }
        isHeld_ = !isAgain && node.liveIn.Words().empty();
        Note(node.liveIn);
        held_ = node.liveIn;
        if (!Arriving(node).SharesWords(before))
            TellOthers(position);
    }

    void VisitInstructions(uint32_t position)
    {
        SNode& node = nodes_[position];
        node.first = written_.Size();
        node.unneeded = 0;
        node.knowsWritten = position >= loopStart_;
        for (CIRInstruction& ir : blocks_.At(position).Instructions().Reversed()) {
            if (ir.IsPhi())
                continue;
            const bool isNeeded = RemoveResults(ir) || IsNeededAnyway(ir);
            ir.removed = !isNeeded;
            node.unneeded += !isNeeded;
            if (node.knowsWritten)
                for (const SIRDestination& destination : ir.AllDestinations())
                    registers_.ForEach(destination, [&](uint32_t reg) { NoteWritten(node, reg, isNeeded); });
            if (isNeeded)
                Need(ir);
        }
        node.past = written_.Size();
    }

    void NoteWritten(const SNode& node, uint32_t reg, bool isNeeded)
    {
        // Neighbouring instructions mostly write registers of the same word.
        if (written_.Size() == node.first || written_.Back().index != reg / 64)
            Merge(status_, written_.PushBack({{reg / 64, 0}}));
        if (!Ok(status_))
            return;
        const uint64_t bit = uint64_t{1} << (reg % 64);
        written_.Back().bits |= bit;
        written_.Back().unneeded |= isNeeded ? 0 : bit;
    }

    bool WritesAlive(const SNode& node) const
    {
        return std::any_of(written_.begin() + node.first, written_.begin() + node.past,
                           [this](const SWrittenWord& word) { return live_.Meets(word); });
    }
    bool MeetsUnneeded(const SNode& node) const
    {
        for (uint32_t i = node.first; i < node.past; ++i)
            if (live_.Meets({written_[i].index, written_[i].unneeded}))
                return true;
        return false;
    }

    void VisitInstructionsAgain(CBasicBlock& block, SNode& node)
    {
        for (CIRInstruction& ir : block.Instructions().Reversed())
            if (!ir.IsPhi() && RemoveResults(ir) && ir.removed) {
                ir.removed = false;
                --node.unneeded;
                Need(ir);
            }
    }

    // Whether a block has an index of its writers. It gets one when it has been visited often.
    bool HasIndex(uint32_t position)
    {
        constexpr uint8_t kOften = 8;
        SNode& node = nodes_[position];
        if (node.hasIndex || ++node.visitsAgain < kOften)
            return node.hasIndex;
        const uint32_t first = writers_.Size();
        uint32_t place = 0;
        for (CIRInstruction& ir : blocks_.At(position).Instructions()) {
            place += !ir.IsPhi();
            for (const SIRDestination& destination : ir.AllDestinations())
                registers_.ForEach(destination, [&](uint32_t reg) {
                    Merge(status_, writers_.PushBack({reg, place, &ir}));
                });
        }
        if (!Ok(status_))
            return false;
        node.first = first;
        node.past = writers_.Size();
        std::sort(writers_.begin() + node.first, writers_.begin() + node.past);
        return node.hasIndex = true;
    }

    // Visits only the writers of newly alive registers, and of what these writers read.
    void VisitWriters(uint32_t position)
    {
        SNode& node = nodes_[position];
        reads_.Clear();
        live_.ForEachWord([this](const SetWord& word) {
            for (uint64_t bits = word.bits; bits != 0; bits &= bits - 1)
                NoteRead(word.index * 64 + static_cast<uint32_t>(std::countr_zero(bits)), UINT32_MAX);
        });
        live_.ClearAll();
        while (!reads_.Empty()) {
            const SWriter read = reads_.PopBack();
            const SWriter* writer =
                std::lower_bound(writers_.begin() + node.first, writers_.begin() + node.past, read);
            if (writer == writers_.begin() + node.first || (--writer)->reg != read.reg) {
                live_.SetBit(read.reg);
                continue;
            }
            CIRInstruction& ir = *writer->ir;
            if (!ir.removed)
                continue;
            --node.unneeded;
            if (ir.IsPhi()) {
                NeedPhi(As<CIRPhi>(ir));
                continue;
            }
            ir.removed = false;
            NoteExtraRegisters(ir);
            for (const SIRSource& source : ir.AllSources())
                registers_.ForEach(source, [&](uint32_t reg) { NoteRead(reg, writer->place); });
        }
    }
    void NoteRead(uint32_t reg, uint32_t place) { Merge(status_, reads_.PushBack({reg, place})); }

    // Adds live_ to a set that a block has until now.
    void Note(WordSet& known)
    {
        live_.Sort();
        program_.liveSets.Grow(known, live_);
    }

    // More is alive where the block begins: those that lead to it need another visit.
    void TellOthers(uint32_t position)
    {
        const SNode& node = nodes_[position];
        // In the first round, predecessors still wait for their first visit, but for those that asked.
        if (blocks_.HasHandedOutAll() || node.isAsked)
            for (const uint32_t before : predecessors_.Of(position))
                if (!Arriving(node).SharesWords(nodes_[before].liveOut))
                    AddBefore(position, before);
        if (phase_ != Phase::FunctionInputs)
            return;
        const CFlowGraph& graph = *blocks_.At(position).graph;
        if (&blocks_.At(position) == graph.entry) {
            // What the phis of the entry read is alive only at the call that it comes from: see VisitCall.
            CIRFunction& function = graph.function;
            registers_.Reset(function.registers.liveIn);
            for (const uint32_t reg : Arriving(node))
                function.registers.liveIn.SetBit(reg);
            blocks_.Add(function.callers);
        }
    }

    // What is alive at the end of every predecessor: phis read something else from each.
    static const WordSet& Arriving(const SNode& node) { return node.hasPhis ? node.behindPhis : node.liveIn; }

    // Whether live_, as the last visit left it, is alive where a successor begins, and needn't be filled
    // anew. Not if many of its words are empty by now: they would stay for the next blocks.
    bool FollowsLast(uint32_t position)
    {
        const std::span<const uint32_t> successors = successors_.Of(position);
        return std::exchange(isHeld_, false) && live_.MostWords() <= 2 * held_.Words().size() &&
               std::ranges::any_of(successors, [&](uint32_t successor) {
                   return HasCome(successor, position) && Arriving(nodes_[successor]).SharesWords(held_);
               });
    }

    void FindLiveOut(uint32_t position)
    {
        const bool isThere = FollowsLast(position);
        if (!isThere)
            live_.ClearAll();
        if (nodes_[position].isExit)
            live_.UnionWith(blocks_.At(position).graph->function.registers.liveOut);
        for (const uint32_t successor : successors_.Of(position)) {
            if (HasCome(successor, position)) {
                if (const WordSet& arriving = Arriving(nodes_[successor]);
                    !isThere || !arriving.SharesWords(held_))
                    live_.UnionWith(arriving);
                continue;
            }
            loopStart_ = std::min(loopStart_, successor);
            if (!nodes_[successor].isAsked)
                AddMerges(successor);
            nodes_[successor].isAsked = true;
        }
        if (blocks_.HasHandedOutAll() && !nodes_[position].holdsCall) {
            // Of what phis read, a later visit adds only what is new.
            if (nodes_[position].isToldOfPhis)
                AddLatePhis(position);
            return;
        }
        NoteSeenPhis(position);
        merges_.ForEachMerge(position, [&](const CBasicBlock& merge, uint32_t way) {
            const bool hasCome = HasCome(CBlockWorklist::PositionOf(merge), position);
            for (const CIRPhi& phi : merge.Phis())
                if ((hasCome ? !phi.removed : isAllNeeded_) && way < phi.WayCount())
                    registers_.Add(live_, phi.FromWay(way));
        });
    }

    void VisitPhis(CBasicBlock& block, SNode& node, bool isAgain)
    {
        for (CIRPhi& phi : block.Phis()) {
            // A phi counts as removed until its result is read: predecessors look at that.
            if (!blocks_.HasHandedOutAll())
                phi.removed = !isAllNeeded_;
            const bool isKnown = isAgain && !phi.removed;
            if (!isKnown &&
                (registers_.Meets(live_, phi.Destination(0)) || (!isAgain && IsNeededAnyway(phi)))) {
                node.unneeded -= isAgain;
                NeedPhi(phi);
            }
            node.unneeded += !isAgain && phi.removed;
        }
        for (const CIRPhi& phi : block.Phis())
            registers_.Remove(live_, phi.Destination(0));
    }

    void NeedPhi(CIRPhi& phi)
    {
        Merge(status_, needed_.PushBack(&phi));
        if (!phi.removed)
            return;
        phi.removed = false;
        const BlockEdges& predecessors = phi.block->predecessors;
        const uint32_t position = CBlockWorklist::PositionOf(*phi.block);
        bool isLate = false;
        for (uint32_t source = 0; source < phi.AllSourceCount(); ++source) {
            if (!phi.Source(source).IsRegister())
                continue;
            const uint32_t past = std::min(predecessors.Size(), phi.PastWaysOf(source));
            for (uint32_t way = phi.FirstWayOf(source); way < past; ++way) {
                // Predecessors that are still to be visited look at the phi themselves.
                const uint32_t before = CBlockWorklist::PositionOf(*predecessors[way]);
                if (!HasCome(before, position) && before != position)
                    continue;
                nodes_[before].isToldOfPhis = isLate = true;
                AddBefore(position, before);
            }
        }
        if (!isLate)
            return;
        const uint32_t last = std::exchange(nodes_[position].lastPhi, latePhis_.Size());
        Merge(status_, latePhis_.PushBack({&phi, last}));
    }
    void NoteSeenPhis(uint32_t position)
    {
        nodes_[position].isToldOfPhis = false;
        nodes_[position].seenPhis = latePhis_.Size() - 1;
    }
    void AddLatePhis(uint32_t position)
    {
        const uint32_t seen = nodes_[position].seenPhis;
        merges_.ForEachMerge(position, [&](const CBasicBlock& merge, uint32_t way) {
            uint32_t late = nodes_[CBlockWorklist::PositionOf(merge)].lastPhi;
            for (; late > seen && Ok(status_); late = latePhis_[late].before)
                registers_.Add(live_, latePhis_[late].phi->FromWay(way));
        });
        NoteSeenPhis(position);
    }

    // Makes alive what a needed instruction reads. Its results have left live_ before.
    void Need(CIRInstruction& ir)
    {
        if (ir.ExtraSourceCount() + ir.ExtraDestinationCount() != 0)
            NoteExtraRegisters(ir);
        if (CIRFunction* callee = FindCallee(program_, ir))
            VisitCall(As<CIRSubroutine>(ir), *callee);
        AddSources(ir);
    }

    // Takes the results out of live_. Returns whether one of them was alive.
    bool RemoveResults(const CIRInstruction& ir)
    {
        bool isAlive = false;
        for (const SIRDestination& destination : ir.AllDestinations())
            registers_.ForEach(destination, [&](uint32_t reg) { isAlive |= live_.TakeBit(reg); });
        return isAlive;
    }

    // Even if nothing reads its results.
    bool IsNeededAnyway(const CIRInstruction& ir) const { return isAllNeeded_ || HasEffects(ir); }

    void AddSources(const CIRInstruction& ir)
    {
        for (const SIRSource& source : ir.AllSources())
            registers_.Add(live_, source);
    }

    void VisitCall(const CIRSubroutine& call, CIRFunction& callee)
    {
        SFunctionRegisters& known = callee.registers;
        if (phase_ == Phase::Lifetimes && Grow(known.liveOut, live_))
            blocks_.Add(*callee.flowGraph->exit);
        live_.SubtractWith(known.alwaysWritten);
        live_.UnionWith(known.liveIn);
        for (const CIRPhi& phi : callee.flowGraph->entry->Phis())
            if (call.site < phi.AllSourceCount())
                registers_.Add(live_, phi.Source(call.site));
    }

    CIRProgram& program_;
    const SOperandRegisters& registers_;
    WorkingSet live_;
    CBlockWorklist blocks_;
    CTreeBitSet heads_;  // of loops whose ends lack some of what is alive there
    Array<SNode> nodes_; // by position
    CEdgeTable successors_, predecessors_;
    CMergeEdges merges_;
    // What blocks write, from loopStart_ on. Most blocks that are visited again lie in loops, and for others
    // it doesn't pay to know that.
    Array<SWrittenWord> written_;
    uint32_t loopStart_ = 0; // the first position to which a loop is known to lead back
    Array<CIRPhi*> needed_;  // phis that this visit has found to be needed
    Array<SWriter> writers_; // of each block, sorted by register and place
    Array<SWriter> reads_;   // registers whose writers are still to be found, with the readers' places
    Array<SLatePhi> latePhis_;
    // The sets of the last block before and after its visit in a later round, while live_ holds what was new.
    SSituation last_, learnt_;
    bool knowsLast_ = false;
    WordSet held_; // the last block's liveIn, which live_ is equal to while isHeld_
    bool isHeld_ = false;
    ErrorCode status_ = ErrorCode::Success;
    Phase phase_ = Phase::Lifetimes;
    bool isAllNeeded_ = false;
};

} // namespace

ErrorCode FindLiveRegisters(CIRProgram& program, const SOperandRegisters& registers)
{
    return CLiveRegisters(program, registers).Run();
}

} // namespace OXA
