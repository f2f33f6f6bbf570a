#include "ir/classes/control/subroutine.h"
#include "ir/graph/merge_edges.h"
#include "passes/analysis/block_worklist.h"
#include "passes/analysis/lifetimes.h"
#include "passes/analysis/remove_dead_code.h"
#include "passes/base/program_walks.h"

#include <algorithm>

namespace OXA {
namespace {

class CLiveRegisters
{
public:
    CLiveRegisters(CIRProgram& program, const SOperandRegisters& registers)
        : program_(program), registers_(registers)
    {
    }

    ErrorCode Run()
    {
        // What callers must keep alive for a function does not depend on what they read of its results.
        // Without that, a value that one caller keeps across the call would seem alive in all others.
        ErrorCode status = live_.Resize(registers_.count);
        if (program_.functions.Size() > 1 && Ok(status))
            status = Solve(Phase::FunctionInputs);
        if (Ok(status))
            status = Solve(Phase::Lifetimes);
        if (!Ok(status))
            return status;
        for (uint32_t i = 0; i < results_.Size(); ++i)
            if (results_[i].unneeded != 0)
                blocks_.At(i).PurgeRemovedInstructions();
        ForEachFunction(program_, [](CIRFunction& function) {
            function.registers.results.CopyFrom(function.registers.alwaysWritten);
            function.registers.results.IntersectWith(function.registers.liveOut);
        });
        return program_.pool.Status();
    }

private:
    struct SBlockResults
    {
        uint32_t first = 0; // of the words that it has written
        uint32_t past = 0;
        uint32_t unneeded = 0; // instructions, until now
        bool knowsWritten = false;
        bool isAsked = false; // by a predecessor that came before it
    };
    struct SWrittenWord : SetWord
    {
        uint64_t unneeded = 0; // those that an instruction writes which is not needed until now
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
        loopEnd_ = 0;
        if (Ok(status))
            status = FindEdges();
        while (Ok(status)) {
            CBasicBlock* block = blocks_.Take();
            if (!block)
                break;
            Visit(*block);
            status = program_.pool.Status();
            Merge(status, live_.Status());
            Merge(status, status_);
        }
        return status;
    }

    ErrorCode FindEdges()
    {
        uint32_t blocks = 0;
        ForEachFunction(program_,
                        [&](const CIRFunction& function) { blocks += function.flowGraph->BlockCount(); });
        ErrorCode status = edges_.Reset(blocks);
        results_.Clear();
        Merge(status, results_.Resize(blocks));
        if (Ok(status))
            ForEachFunction(program_, [&](const CIRFunction& function) {
                Merge(status, edges_.Add(*function.flowGraph));
            });
        return status;
    }

    void Reset()
    {
        registers_.Reset(program_.extraRegisters);
        ForEachFunction(program_, [this](CIRFunction& function) {
            if (phase_ == Phase::FunctionInputs)
                registers_.Reset(function.registers.liveIn);
            registers_.Reset(function.registers.liveOut);
        });
    }

    // When its turn comes for the first time.
    void Reset(CBasicBlock& block)
    {
        SBlockRegisters& known = block.registers;
        for (WordSet* set : {&known.liveIn, &known.liveOut, &known.behindPhis})
            set->Reset(registers_.count);
        // Until somebody turns out to read them. Predecessors ask.
        for (CIRPhi& phi : block.Phis())
            phi.removed = !isAllNeeded_;
    }
    // Blocks that are still to come keep what an earlier analysis found.
    bool HasCome(const CBasicBlock& successor, const CBasicBlock& block) const
    {
        return blocks_.HasHandedOutAll() || successor.position < block.position;
    }

    void NoteExtraRegisters(const CIRInstruction& ir)
    {
        for (uint32_t i = ir.SourceCount(); i < ir.AllSourceCount(); ++i)
            registers_.Add(program_.extraRegisters, ir.Source(i));
        for (uint32_t i = ir.DestinationCount(); i < ir.AllDestinationCount(); ++i)
            registers_.Add(program_.extraRegisters, ir.Destination(i));
    }

    void Visit(CBasicBlock& block)
    {
        if (!blocks_.HasHandedOutAll())
            Reset(block);
        FindLiveOut(block);
        SBlockResults& results = results_[block.position];
        // What a block needs already keeps its sources alive, so that later rounds ask only what is new
        // behind it. Calls hand on all that is alive there.
        const bool isAgain = blocks_.HasHandedOutAll() && !block.holdsCall;
        if (isAgain) {
            live_.SubtractWith(block.registers.liveOut);
            if (live_.IsEmpty())
                return;
        }
        Note(block.registers.liveOut);
        if (!isAgain)
            VisitInstructions(block, results);
        else if (!results.knowsWritten || (results.unneeded != 0 && MeetsUnneeded(results)))
            VisitInstructionsAgain(block, results);
        else
            for (uint32_t i = results.first; i < results.past; ++i)
                live_.Subtract(written_[i]);
        const bool hasPhis = block.Phis() != block.Phis().end();
        const bool readsMore = hasPhis && VisitPhis(block, results, isAgain);
        const bool isNew = Note(block.registers.liveIn);
        if (hasPhis ? readsMore : isNew)
            TellOthers(block);
    }

    void VisitInstructions(CBasicBlock& block, SBlockResults& results)
    {
        results.first = written_.Size();
        results.unneeded = 0;
        results.knowsWritten = block.position <= loopEnd_;
        for (CIRInstruction& ir : block.Instructions().Reversed()) {
            if (ir.IsPhi())
                continue;
            const bool isNeeded = RemoveResults(ir) || IsNeededAnyway(ir);
            ir.removed = !isNeeded;
            results.unneeded += !isNeeded;
            if (results.knowsWritten)
                for (const SIRDestination& destination : ir.AllDestinations())
                    registers_.ForEach(destination,
                                       [&](uint32_t reg) { NoteWritten(results, reg, isNeeded); });
            if (isNeeded)
                Need(ir);
        }
        results.past = written_.Size();
    }

    void NoteWritten(const SBlockResults& results, uint32_t reg, bool isNeeded)
    {
        // Neighbours mostly write registers of one word.
        if (written_.Size() == results.first || written_.Back().index != reg / 64)
            Merge(status_, written_.PushBack({{reg / 64, 0}}));
        if (!Ok(status_))
            return;
        const uint64_t bit = uint64_t{1} << (reg % 64);
        written_.Back().bits |= bit;
        written_.Back().unneeded |= isNeeded ? 0 : bit;
    }

    bool MeetsUnneeded(const SBlockResults& results) const
    {
        for (uint32_t i = results.first; i < results.past; ++i)
            if (live_.Meets({written_[i].index, written_[i].unneeded}))
                return true;
        return false;
    }

    void VisitInstructionsAgain(CBasicBlock& block, SBlockResults& results)
    {
        for (CIRInstruction& ir : block.Instructions().Reversed())
            if (!ir.IsPhi() && RemoveResults(ir) && ir.removed) {
                ir.removed = false;
                --results.unneeded;
                Need(ir);
            }
    }

    // Adds what is alive now to what is known. Whether that had to grow.
    bool Note(WordSet& known)
    {
        if (blocks_.HasHandedOutAll())
            return known.UnionWith(live_);
        live_.Sort();
        known.CopyFrom(live_);
        return known.begin() != known.end();
    }

    void TellOthers(CBasicBlock& block)
    {
        // Others are waiting anyway.
        if (blocks_.HasHandedOutAll() || results_[block.position].isAsked)
            blocks_.Add(block.predecessors);
        CIRFunction& function = block.graph->function;
        if (phase_ == Phase::FunctionInputs && &block == block.graph->entry) {
            // What only some callers bring along is alive with them.
            const bool hasPhis = block.Phis().begin() != block.Phis().end();
            registers_.Reset(function.registers.liveIn);
            for (const uint32_t reg : hasPhis ? block.registers.behindPhis : block.registers.liveIn)
                function.registers.liveIn.SetBit(reg);
            blocks_.Add(function.callers);
        }
    }

    void FindLiveOut(const CBasicBlock& block)
    {
        live_.ClearAll();
        if (&block == block.graph->exit)
            live_.UnionWith(block.graph->function.registers.liveOut);
        for (const CBasicBlock* successor : block.successors) {
            if (!HasCome(*successor, block)) {
                loopEnd_ = std::max(loopEnd_, successor->position);
                results_[successor->position].isAsked = true;
                continue;
            }
            const auto heads = successor->Phis();
            if (heads == heads.end()) {
                live_.UnionWith(successor->registers.liveIn);
                continue;
            }
            live_.UnionWith(successor->registers.behindPhis);
        }
        edges_.ForEachPhi(block, [&](const CIRPhi& phi, uint32_t source) {
            const bool isRead = HasCome(*phi.block, block) ? !phi.removed : isAllNeeded_;
            if (isRead && source < phi.AllSourceCount())
                registers_.Add(live_, phi.Source(source));
        });
    }

    // Returns whether predecessors have more to bring along.
    bool VisitPhis(CBasicBlock& block, SBlockResults& results, bool isAgain)
    {
        bool readsMore = false;
        needed_.Clear();
        for (CIRPhi& phi : block.Phis()) {
            const bool isKnown = isAgain && !phi.removed;
            if (!isKnown &&
                (registers_.Meets(live_, phi.Destination(0)) || (!isAgain && IsNeededAnyway(phi)))) {
                Merge(status_, needed_.PushBack(&phi));
                results.unneeded -= isAgain;
                readsMore |= phi.removed;
                phi.removed = false;
            }
            results.unneeded += !isAgain && phi.removed;
        }
        for (const CIRPhi& phi : block.Phis())
            registers_.Remove(live_, phi.Destination(0));
        readsMore |= Note(block.registers.behindPhis);
        for (const CIRPhi* phi : needed_) {
            AddSources(*phi);
            NoteExtraRegisters(*phi);
        }
        return readsMore;
    }

    // Of an instruction whose results are no longer alive.
    void Need(CIRInstruction& ir)
    {
        if (ir.ExtraSourceCount() + ir.ExtraDestinationCount() != 0)
            NoteExtraRegisters(ir);
        if (CIRFunction* callee = FindCallee(program_, ir))
            VisitCall(static_cast<const CIRSubroutine&>(ir), *callee);
        AddSources(ir);
    }

    // Whether somebody reads one of them.
    bool RemoveResults(const CIRInstruction& ir)
    {
        bool isAlive = false;
        for (const SIRDestination& destination : ir.AllDestinations())
            registers_.ForEach(destination, [&](uint32_t reg) { isAlive |= live_.TakeBit(reg); });
        return isAlive;
    }

    // Whatever reads its results.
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
    CMergeEdges edges_{&CBasicBlock::position};
    // Most blocks that come again lie in loops: some way leads from one to a block that comes behind it. Only
    // for these it pays to know what they write.
    Array<SWrittenWord> written_;
    uint32_t loopEnd_ = 0;         // the last position of such a block
    Array<SBlockResults> results_; // of each block, by position
    Array<CIRPhi*> needed_;        // that were not until now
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
