#include "passes/regalloc/coloring/graph_coloring.h"

#include "ir/program/translation_context.h"
#include "passes/analysis/lifetimes.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/bank_balancing.h"
#include "passes/regalloc/coloring/group_coloring.h"
#include "passes/regalloc/coloring/interference_build.h"
#include "passes/regalloc/constant_definitions.h"
#include "passes/regalloc/copy_coalescing.h"
#include "passes/regalloc/input_moves.h"
#include "passes/regalloc/redundant_reloads.h"
#include "passes/regalloc/renumbering.h"
#include "passes/regalloc/spill_code.h"
#include "passes/regalloc/spill_costs.h"

#include <algorithm>

namespace OXA {
namespace {

// Takes back from the spilled groups those that must lie at a fixed place, and the pieces of earlier spills:
// to spill these again would only double them.
ErrorCode KeepGroups(const CRegisterGroupSet& groups, const CSpillCosts& costs, const CDynamicBitSet& settled,
                     CDynamicBitSet& spilled)
{
    ErrorCode status = ErrorCode::Success;
    for (uint32_t reg = spilled.FindNext(0); reg < spilled.Size();) {
        const SRegisterGroup& group = groups.Group(groups.GroupOf(reg));
        bool isSettled = true, isFixed = false;
        for (uint32_t i = group.first; i < group.End(); ++i) {
            isSettled &= settled.Test(i);
            isFixed |= costs.data[i] == ScratchData::Fixed;
        }
        if (isSettled || isFixed)
            for (uint32_t i = group.first; i < group.End(); ++i)
                Merge(status, spilled.ClearBit(i));
        reg = spilled.FindNext(group.End());
    }
    return status;
}

} // namespace

CGraphColoringRegisterPass::CGraphColoringRegisterPass(CIRProgram& program, const SRegisterBudget& budget,
                                                       const SCompileOptions& options)
    : CPass(program), budget_(budget), options_(options), context_(*program.context),
      isVec4_(program.path.isVec4), hasHalfRegisters_(program.path.hasHalfRegisters)
{
}

void CGraphColoringRegisterPass::VisitProgram()
{
    program.awaitsRegisters = true;
    // A register may have several definitions from here on.
    chains.enabled = false;
    CountChange();
    if (!Check(RenumberRegisters(program)))
        return;
    // Every round leaves fewer long-lived values.
    constexpr uint32_t kMostRounds = 40;
    for (; round_ < kMostRounds; ++round_)
        if (TryAllocate() || !Ok(Status()) || overBudget)
            break;
    Check(AcceptIf(round_ < kMostRounds));
    if (Ok(Status()) && insertedSpills_ && !overBudget)
        Check(RunPass<CRedundantReloadsPass>(program, budget_.registers, budget_.extraRegisters));
    program.valid.liveness = false;
}

ErrorCode CGraphColoringRegisterPass::BuildInterferences(CInterferenceGraph& graph)
{
    // Removed copies no longer keep others from being coalesced, but soon there is little left to gain.
    constexpr uint32_t kMostWalks = 8;
    const uint32_t few = graph.registerCount / 256;
    const SGroupRules rules{isVec4_, hasHalfRegisters_, budget_.simdWidth > 16};
    CRegisterFootprints footprints;
    CRegisterFootprints* const known = IsOn(CompileOption::LinkBlocks) ? &footprints : nullptr;
    ErrorCode status = graph.Initialize();
    if (Ok(status))
        status = BuildRegisterGroups(program, rules, graph, known);

    CCopyCoalescer coalescer(context_, graph, known, options_);
    bool changed = Ok(status);
    for (uint32_t walk = 0; changed && Ok(status) && walk < kMostWalks; ++walk) {
        graph.ClearInterferences();
        status = CInterferenceBuilder(program, graph, known).Run();
        changed = false;
        if (Ok(status) && round_ == 0 && IsOn(CompileOption::CoalesceCopies))
            status = coalescer.Run(program, changed);
        changed &= coalescer.joined > few;
    }
    if (Ok(status))
        ForEachRegisterOperand(
            program, [&graph](SIROperand& operand) { operand.reg = graph.classes.Find(operand.reg); });
    return status;
}

bool CGraphColoringRegisterPass::TryAllocate()
{
    if (!Check(FindLifetimes(program, {context_.allocated, true})) ||
        (round_ == 0 && !Check(DeclareEntryRegisters(program, context_.registers.base))))
        return false;
    CInterferenceGraph graph(program.pool, context_.allocated);
    if (!Check(BuildInterferences(graph)))
        return false;

    CConstantDefinitions found;
    const CConstantDefinitions* constants = nullptr;
    if (IsOn(CompileOption::SpillConstants)) {
        constants = &found;
        Check(found.Run(program, graph));
    }
    CSpillCosts costs;
    if (!Ok(Status()) || !Check(costs.Measure(program, graph, constants, settled_, sharesLoads_)))
        return false;
    if (round_ == 0)
        pressure = std::max(context_.registers.base, costs.pressure);

    SPlacingRules rules(program, budget_, options_);
    rules.movedInputs = movedInputs_;
    if (rules.balancesBanks && !Check(BalanceGroupBanks(graph, context_.registers.base)))
        return false;
    constexpr uint32_t kMostOrders = 30;
    CSparseSet urgent;
    for (uint32_t order = 0;; ++order) {
        CGroupColoring coloring(context_, graph, costs, constants, rules);
        if (!Check(coloring.Run(urgent)))
            return false;
        if (!coloring.HasSpills()) {
            registersUsed = coloring.registersUsed;
            return Check(ApplyPlaces(program, coloring.places, budget_.registers, budget_.extraRegisters));
        }
        if (rules.balancesBanks && budget_.registers > costs.pressure) {
            rules.balancesBanks = false; // the better banks may cost registers
        } else if (order == kMostOrders || coloring.GainsFromSpills() || !coloring.MayGoOn()) {
            MakeRoom(graph, costs, constants, coloring);
            return false;
        } else {
            // Groups got in each other's way. Those that found no place choose first the next time.
            Check(coloring.AddSpilledGroups(urgent));
        }
    }
}

void CGraphColoringRegisterPass::MakeRoom(const CInterferenceGraph& graph, const CSpillCosts& costs,
                                          const CConstantDefinitions* constants,
                                          const CGroupColoring& coloring)
{
    if (!coloring.GainsFromSpills() && !triedInputs_) {
        triedInputs_ = true;
        CSparseSet homeless;
        Check(coloring.AddSpilledGroups(homeless));
        CDynamicBitSet fixed;
        ForEachBlock(program, [&](const CBasicBlock& block) {
            for (const CIRInstruction& ir : block.Instructions())
                Check(AddFixedRegisters(ir, graph.classes, fixed));
        });
        ErrorCode status = Status();
        movedInputs_ = MoveInputs(program, graph, fixed, {homeless.begin(), homeless.end()}, status);
        if (!Check(status) || movedInputs_ != 0)
            return;
    }
    if (!coloring.MayGoOn() || (!budget_.maySpill && !coloring.GainsFromSpills())) {
        overBudget = true;
        return;
    }
    // Instructions that share registers for scratch results tie their values to one place: first each gets
    // its own.
    if (coloring.spillsOrdinary && IsOn(CompileOption::SpillOnce) && !separatedResults_ &&
        costs.scratchResults.CountSet() != 0) {
        separatedResults_ = true;
        SeparateScratchResults(costs.scratchResults);
        return;
    }
    if (!coloring.GainsFromSpills()) {
        // Without shared loads more values are worth spilling. If none is, an instruction needs too many
        // registers: spilling what it reads would go on forever, in pieces that double.
        if (!Check(AcceptIf(sharesLoads_)))
            return;
        sharesLoads_ = false;
        settled_.ClearAll();
        return;
    }
    insertedSpills_ = true;
    SStoredValues values;
    CDynamicBitSet spilled;
    const SSpillRequest request{.spilled = spilled, .sharesLoads = sharesLoads_};
    // With nothing left to spill the next round would end the same, unless this one alone joined copies.
    CSpillCode code(program, graph, costs, constants, request, values);
    if (!Check(spilled.CopyFrom(coloring.spilled)) || !Check(KeepGroups(graph, costs, settled_, spilled)) ||
        !Check(AcceptIf(round_ == 0 || spilled.CountSet() != 0)) || !Check(code.Insert()))
        return;
    // What is left of the spilled values lives as short as it can: spilling it again gains nothing.
    for (uint32_t reg = 0; reg < context_.allocated; ++reg)
        if (reg >= code.firstOfLoads || spilled.Test(reg))
            Check(settled_.Set(reg));
}

void CGraphColoringRegisterPass::SeparateScratchResults(const CDynamicBitSet& shared)
{
    ForEachBlock(program, [&](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions()) {
            bool isShared = false;
            for (uint32_t i = 0; i < ir.DestinationCount(); ++i)
                for (uint32_t part = 0; part < ir.Destination(i).span; ++part)
                    isShared |= ir.IsScratchDestination(i) && shared.Test(ir.Destination(i).reg + part);
            if (isShared)
                RenumberDestinations(ir, context_.registers);
        }
    });
    context_.allocated = context_.registers.Bound();
}

} // namespace OXA
