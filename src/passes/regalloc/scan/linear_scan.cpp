#include "passes/regalloc/scan/linear_scan.h"

#include "ir/program/translation_context.h"
#include "ir/spills.h"
#include "passes/analysis/lifetimes.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/bank_balancing.h"
#include "passes/regalloc/constant_definitions.h"
#include "passes/regalloc/input_moves.h"
#include "passes/regalloc/redundant_reloads.h"
#include "passes/regalloc/renumbering.h"
#include "passes/regalloc/scan/range_building.h"
#include "passes/regalloc/scan/range_placement.h"
#include "passes/regalloc/scan/range_pressure.h"
#include "passes/regalloc/scan/value_moves.h"
#include "passes/regalloc/spill_code.h"
#include "passes/regalloc/spill_costs.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace OXA {
namespace {

constexpr uint32_t kMostOrders = 20;  // in which groups choose their places
constexpr uint32_t kMostLong = 10;    // of a long program
constexpr uint32_t kMostHomeless = 8; // where more groups find no place, another order hardly helps

// The orders that were tried under the same rules. One that comes again would leave the same groups without a
// place, and so would all that follow.
class CTriedOrders
{
public:
    bool IsNew(const CSparseSet& urgent)
    {
        uint64_t hash = 1;
        for (const uint32_t group : urgent)
            hash = (hash + group) * 0x9E3779B97F4A7C15;
        uint64_t* const end = hashes_ + count_;
        if (std::find(hashes_, end, hash) != end)
            return false;
        hashes_[count_++] = hash;
        return true;
    }

private:
    uint64_t hashes_[kMostOrders];
    uint32_t count_ = 0;
};

} // namespace

CLinearScanRegisterPass::CLinearScanRegisterPass(CIRProgram& program, const SRegisterBudget& budget,
                                                 const SCompileOptions& options)
    : CPass(program), budget_(budget), options_(options), context_(*program.context),
      spillsBefore_(context_.scratch.spills)
{
}

bool CLinearScanRegisterPass::HasSpilled() const { return context_.scratch.spills != spillsBefore_; }

void CLinearScanRegisterPass::VisitProgram()
{
    program.awaitsRegisters = true;
    // From here on, register names are not unique.
    chains.enabled = false;
    CountChange();
    if (!Check(RenumberRegisters(program)))
        return;
    namesBefore_ = context_.registers;
    constexpr uint32_t kMany = 10000; // registers, before they get their places
    isLong = context_.allocated > kMany;
    // Every round leaves fewer values that live long.
    constexpr uint32_t kMostRounds = 20;
    Outcome outcome = Outcome::MadeRoom;
    for (; outcome == Outcome::MadeRoom && round_ < kMostRounds && Ok(Status()); ++round_)
        outcome = TryAllocate();
    hasPlaces = outcome == Outcome::Placed && Ok(Status());
    if (hasPlaces && hasLoads_)
        Check(RunPass<CRedundantReloadsPass>(program, budget_.registers, budget_.extraRegisters));
    if (!hasPlaces && Ok(Status())) {
        lacksRoomForLoads = sharesLoads && budget_.maySpill && HasSpilled();
        TakeBack();
    }
    program.valid.liveness = false;
}

// Registers that became one have one name from here on. At first this notes the program as it was, for
// TakeBack; always the registers that must keep their places.
void CLinearScanRegisterPass::NameClasses(const UnionFind& classes)
{
    const bool isFirst = round_ == 0;
    fixed_.ClearAll();
    ForEachBlock(program, [&](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions()) {
            if (isFirst)
                Check(instructions_.PushBack(RefPtr<CIRInstruction>(&ir)));
            ForEachRegisterOperand(ir, [&](SIROperand& operand) {
                if (isFirst)
                    Check(names_.PushBack(operand.reg));
                operand.reg = classes.Find(operand.reg);
            });
            Check(AddFixedRegisters(ir, classes, fixed_));
        }
        if (isFirst)
            Check(instructions_.PushBack(nullptr));
    });
}

// Restores the program: the next allocator chooses anew which copies to join and which values to spill.
void CLinearScanRegisterPass::TakeBack()
{
    context_.scratch.spills = spillsBefore_;
    context_.scratchHeader = context_.headerPlace; // a corrected copy goes with the spills
    context_.registers = namesBefore_;
    context_.allocated = namesBefore_.Bound();
    if (!instructions_.Empty())
        RestoreNotedProgram();
    while (!idleCopies_.Empty()) {
        SIdleCopy copy = idleCopies_.PopBack();
        Check(copy.block->InsertInstructionBefore(copy.next, std::move(copy.ir)));
    }
}

void CLinearScanRegisterPass::RestoreNotedProgram()
{
    const uint32_t* name = names_.begin();
    RefPtr<CIRInstruction>* next = instructions_.begin();
    ForEachBlock(program, [&](CBasicBlock& block) {
        CIRInstruction* at = block.Instructions().First();
        const auto removeUpTo = [&](const CIRInstruction* end) {
            while (at != end)
                block.RemoveInstruction(*std::exchange(at, at->next));
        };
        for (; *next; ++next) {
            CIRInstruction& ir = **next;
            ForEachRegisterOperand(ir, [&name](SIROperand& operand) { operand.reg = *name++; });
            if (ir.block) {
                removeUpTo(&ir);
                at = ir.next;
            } else { // it was removed, for its result was not read
                Check(block.InsertInstructionBefore(at, std::move(*next)));
            }
        }
        removeUpTo(nullptr);
        ++next;
    });
}

ErrorCode CLinearScanRegisterPass::FindRanges(CRegisterFootprints* footprints, CLiveRanges& ranges)
{
    const ProgramPath& path = program.path;
    ErrorCode status = ranges.Initialize();
    if (Ok(status) && isLong && round_ == 0 && budget_.maySpill)
        status = CheckLongBlockEnds(ranges);
    if (Ok(status))
        status = BuildRegisterGroups(program, {path.isVec4, path.hasHalfRegisters, budget_.simdWidth > 16},
                                     ranges, footprints);
    if (Ok(status))
        status = CRangeBuilder(program, ranges, footprints != nullptr).Run();
    bool changed = false;
    if (Ok(status) && round_ == 0 && IsOn(CompileOption::CoalesceCopies)) {
        CCopyCoalescer coalescer(context_, ranges, footprints, options_);
        coalescer.removed = &idleCopies_;
        status = coalescer.Run(ranges.ties, changed);
    }
    if (Ok(status))
        status = ranges.SortGroups();
    return status;
}

// Gives a long program up before its live ranges take many seconds, where registers and memory lack room for
// even half of the values at some block's end. Copies may share theirs, and constants are loaded again.
ErrorCode CLinearScanRegisterPass::CheckLongBlockEnds(const CLiveRanges& ranges) const
{
    const WordSet* most = nullptr;
    uint32_t highest = 0;
    ForEachBlock(program, [&](const CBasicBlock& block) {
        // Functions keep what is alive behind any of their calls: names of one variable, for the most part.
        if (!block.graph->function.isMain || block.graph->hasSubroutines)
            return;
        uint32_t alive = 0;
        block.registers.liveOut.ForEachWord([&](const SetWord& word) { alive += std::popcount(word.bits); });
        if (alive > highest) {
            highest = alive;
            most = &block.registers.liveOut;
        }
    });
    const uint32_t room = CountPlaces();
    if (highest / 2 <= room)
        return ErrorCode::Success;
    CConstantDefinitions constants;
    const ErrorCode status = constants.Run(program, ranges);
    for (const uint32_t reg : *most)
        highest -= constants.DefinitionOf(reg) || program.extraRegisters.TestBit(reg);
    return Ok(status) ? AcceptIf(highest / 2 <= room) : status;
}

// Results of samples get no bank, for they would take turns in its few free places. Each sample would wait
// for an earlier one then, which takes far longer than two reads from one bank.
ErrorCode CLinearScanRegisterPass::BalanceBanks(CLiveRanges& ranges)
{
    const ErrorCode status = BalanceGroupBanks(ranges, context_.registers.base);
    for (const CLiveRanges::SSample& sample : ranges.samples)
        if (const uint32_t group = ranges.GroupOf(sample.result); group != CRegisterGroupSet::kNoGroup)
            ranges.Group(group).bank = kNoBank;
    return status;
}

SPlacingRules CLinearScanRegisterPass::ChooseRules(bool isSingleBlock, uint32_t alive) const
{
    SPlacingRules rules(program, budget_, options_);
    rules.movedInputs = movedInputs_;
    rules.newPlaces = &newPlaces_;
    if (!isSingleBlock && !onlyPlaces) {
        const bool isTight = alive > budget_.registers * 3 / 4;
        rules.rotates &= !isTight;
        rules.repacks = isTight; // otherwise some run of registers finds no place, and all begins anew
        rules.rotatesBehindSamples = true;
    }
    rules.keepsPlaces = HasSpilled();
    // Otherwise groups would miss the places that were cleared for them.
    if (movingRounds_ != 0 || rules.keepsPlaces) {
        rules.balancesBanks = rules.rotates = false;
        rules.repacks = true;
    }
    return rules;
}

CLinearScanRegisterPass::Outcome CLinearScanRegisterPass::TryAllocate()
{
    const bool isSingleBlock = program.IsSingleBlock();
    if (!isSingleBlock && !Check(FindLifetimes(program, {context_.allocated, true})))
        return Outcome::GaveUp;
    CRegisterFootprints found;
    CRegisterFootprints* const footprints =
        isSingleBlock || !IsOn(CompileOption::LinkBlocks) ? nullptr : &found;
    CLiveRanges ranges(context_.allocated, footprints);
    if (!Check(FindRanges(footprints, ranges)))
        return Outcome::GaveUp;
    const SRangePressure measured = MeasurePressure(ranges);
    const uint32_t alive = measured.highest;
    if (round_ == 0)
        pressure = alive;

    SPlacingRules rules = ChooseRules(isSingleBlock, alive);
    const bool mayFit = alive <= budget_.registers;
    if (mayFit && rules.balancesBanks && !Check(BalanceBanks(ranges)))
        return Outcome::GaveUp;
    CSparseSet urgent;
    if (mayFit && FindPlaces(ranges, rules, urgent))
        return Outcome::Placed;
    const bool lacksFlags = std::ranges::any_of(
        urgent, [&](uint32_t group) { return ranges.Group(group).space == RegisterSpace::Extra; });
    // A long program would be analysed again for each value that makes room: another kernel has to do.
    if (isLong && isOptional && urgent.Size() > kMostHomeless && !lacksFlags)
        return Outcome::GaveUp;
    // A long program is not coloured, but translated again where it may not spill.
    const bool isLastChance = isLong && mayFit;
    if (!Ok(Status()) || (onlyPlaces && !isLastChance && !SpillsBest(measured)))
        return Outcome::GaveUp;
    NameClasses(ranges.classes);
    // A single block did without lifetimes so far.
    if (isSingleBlock && !Check(FindLifetimes(program, {context_.allocated, true})))
        return Outcome::GaveUp;
    if (!urgent.Empty() && round_ == 0) {
        ErrorCode status = Status();
        movedInputs_ = MoveInputs(program, ranges, fixed_, {urgent.begin(), urgent.end()}, status);
        if (!Check(status))
            return Outcome::GaveUp;
        if (movedInputs_ != 0)
            return Outcome::MadeRoom;
    }
    // The lifetimes of several blocks still name registers that became one. Spill code can deal with that.
    if (!isSingleBlock && round_ == 0 && mayFit && !Check(FindLifetimes(program, {context_.allocated, true})))
        return Outcome::GaveUp;
    rules.balancesBanks = rules.rotates = false;
    const bool mayMove = program.functions.Size() == 1; // other functions may look for a value where it was
    if (mayFit && mayMove && !HasSpilled()) {
        const Outcome outcome = MoveValues(ranges, footprints, rules);
        if (outcome != Outcome::GaveUp || !Ok(Status()))
            return outcome;
    }
    rules.repacks = alive <= budget_.registers * 5 / 4; // otherwise there is hardly any room
    rules.maySpill &= SpillsBest(measured);
    return rules.maySpill || lacksFlags || IsOn(CompileOption::SpillConstants) ? Spill(ranges, rules)
                                                                               : Outcome::GaveUp;
}

// Where all values fit, or nearly so, the colouring finds more places for runs of registers. Its time grows
// faster than the program, though. And where a function keeps the values of many callers, it would rather
// spill many of the function's own than one of each caller.
bool CLinearScanRegisterPass::SpillsBest(const SRangePressure& measured) const
{
    return budget_.maySpill && (measured.ofAllCallers > budget_.registers * 9 / 8 || HasSpilled() || isLong);
}

// Runs of registers get in each other's way, so groups that found no place come first in the next order.
bool CLinearScanRegisterPass::FindPlaces(const CLiveRanges& ranges, SPlacingRules rules, CSparseSet& urgent)
{
    CTriedOrders tried;
    const uint32_t most = isLong ? kMostLong : kMostOrders;
    for (uint32_t order = 0, homeless = 0; order < most && homeless <= kMostHomeless; ++order) {
        const bool areRulesFinal = rules.repacks && !rules.balancesBanks && !rules.rotates;
        if (areRulesFinal && !tried.IsNew(urgent))
            return false;
        CRangePlacement placement(context_, ranges, rules, settled_);
        // Rotation leaves gaps all over a long program: many homeless groups say nothing of the next order.
        const bool isTrial = isLong && rules.rotates;
        // Before spills, all homeless groups count: they show which inputs to move, and if flags lack room.
        if (!rules.repacks)
            placement.mostHomeless = 0;
        else if (isTrial || (isLong && isOptional) || (budget_.maySpill && HasSpilled()))
            placement.mostHomeless = kMostHomeless;
        else
            placement.goesBack = isLong && !rules.keepsPlaces;
        if (!Check(placement.Run(nullptr, nullptr, urgent)))
            return false;
        if (placement.hasPlaces)
            return Apply(ranges, placement);
        if (rules.repacks && (!isTrial || placement.homeless.Size() <= kMostHomeless))
            homeless = AddTo(urgent, placement.homeless);
        // Balanced banks and rotation may cost registers.
        rules.balancesBanks = false;
        rules.rotates &= onlyPlaces && !rules.repacks;
        rules.repacks = true;
    }
    return false;
}

// Makes room for the first group that finds no place in the order of the code.
CLinearScanRegisterPass::Outcome CLinearScanRegisterPass::MoveValues(const CLiveRanges& ranges,
                                                                     const CRegisterFootprints* footprints,
                                                                     SPlacingRules rules)
{
    constexpr uint32_t kMostMovingRounds = 8;
    if (movingRounds_ == kMostMovingRounds)
        return Outcome::GaveUp;
    ++movingRounds_;
    rules.repacks = true;
    CRangePlacement placement(context_, ranges, rules, settled_);
    placement.mostHomeless = 0;
    if (!Check(placement.Run(nullptr, nullptr, {})))
        return Outcome::GaveUp;
    if (placement.hasPlaces)
        return Apply(ranges, placement) ? Outcome::Placed : Outcome::GaveUp;
    if (placement.homeless.Empty()) // the payload is too long
        return Outcome::GaveUp;
    const SRegisterGroup& group = ranges.Group(placement.homeless[0]);
    ErrorCode status = Status();
    CValueMoves moves(program, ranges, footprints, fixed_, placement.places, budget_.registers);
    const bool hasMoved = group.space == RegisterSpace::Ordinary && moves.MakeRoom(group, newPlaces_, status);
    return Check(status) && hasMoved ? Outcome::MadeRoom : Outcome::GaveUp;
}

uint32_t CLinearScanRegisterPass::AddTo(CSparseSet& urgent, const Array<uint32_t>& groups)
{
    for (const uint32_t group : groups) {
        urgent.Remove(group);
        Check(urgent.Insert(group));
    }
    return groups.Size();
}

bool CLinearScanRegisterPass::Apply(const CLiveRanges& ranges, const CRangePlacement& placement)
{
    for (uint32_t reg = 0; reg < ranges.registerCount; ++reg)
        placement.places[reg] = placement.places[ranges.classes.Find(reg)];
    registersUsed = placement.registersUsed;
    return Check(ApplyPlaces(program, placement.places, budget_.registers, budget_.extraRegisters));
}

CLinearScanRegisterPass::Outcome CLinearScanRegisterPass::Spill(CLiveRanges& ranges,
                                                                const SPlacingRules& rules)
{
    CConstantDefinitions found;
    const CConstantDefinitions* constants = nullptr;
    if (IsOn(CompileOption::SpillConstants)) {
        constants = &found;
        Check(found.Run(program, ranges));
    }
    if (rules.maySpill && !Check(AcceptIf(HasRoomSomewhere(ranges, constants))))
        return Outcome::GaveUp;
    if (rules.maySpill)
        KeepScratchHeader(ranges);
    CSpillCosts costs;
    if (!Check(ranges.Status()) || !Ok(Status()) ||
        !Check(costs.Measure(program, ranges, constants, settled_, sharesLoads)))
        return Outcome::GaveUp;
    for (const bool beginsWithStaying : {false, true}) {
        CSparseSet urgent;
        CTriedOrders tried;
        if (beginsWithStaying && !rules.maySpill) // then hardly any group could make way
            break;
        for (uint32_t order = 0, homeless = 0;
             order < kMostLong && homeless <= kMostHomeless && tried.IsNew(urgent); ++order) {
            CRangePlacement placement(context_, ranges, rules, settled_);
            placement.beginsWithStaying = beginsWithStaying;
            if (!Check(placement.Run(&costs, constants, urgent)))
                return Outcome::GaveUp;
            if (placement.hasPlaces && placement.hasSpills)
                return InsertSpills(ranges, costs, constants, placement);
            if (placement.hasPlaces)
                return Apply(ranges, placement) ? Outcome::Placed : Outcome::GaveUp;
            homeless = AddTo(urgent, placement.homeless);
        }
    }
    return Outcome::GaveUp;
}

// Counts the registers, and the places in the thread's memory that are still free. Arrays make way for
// spills.
uint32_t CLinearScanRegisterPass::CountPlaces() const
{
    const uint32_t taken = std::min(context_.scratch.spills, budget_.scratchRegisters);
    return budget_.registers + budget_.scratchRegisters - taken;
}

// Without room for all values, many rounds would only end where the thread's memory does. Constants need
// none: they are loaded again.
bool CLinearScanRegisterPass::HasRoomSomewhere(const CLiveRanges& ranges,
                                               const CConstantDefinitions* constants)
{
    const uint32_t room = CountPlaces();
    return HasSpilled() || pressure <= room || MeasurePressure(ranges, constants).highest <= room;
}

// The messages of later spills read the header: a value that took its place would have to leave again.
void CLinearScanRegisterPass::KeepScratchHeader(CLiveRanges& ranges)
{
    const SScratchHeader header = ScratchHeaderOf(program);
    for (uint32_t reg = header.first; reg < header.first + header.registers; ++reg)
        if (reg < ranges.registerCount)
            ranges.KeepThroughout(reg);
}

CLinearScanRegisterPass::Outcome CLinearScanRegisterPass::InsertSpills(const CLiveRanges& ranges,
                                                                       const CSpillCosts& costs,
                                                                       const CConstantDefinitions* constants,
                                                                       const CRangePlacement& placement)
{
    ErrorCode status = Status();
    // Code that runs again may read in front of the place where a value leaves what was written behind it.
    const bool leavesLate = !RunsAgain(program);
    const Array<uint32_t> room = placement.FindRoom(leavesLate, status);
    if (!Check(status))
        return Outcome::GaveUp;
    const SSpillRequest request{.spilled = placement.spilled,
                                .sharesLoads = sharesLoads,
                                .leaving = leavesLate ? &placement.leaving : nullptr,
                                .ranges = &ranges,
                                .room = &room};
    for (CDynamicBitSet* set : {&settled_, &spilledOnce_})
        Check(set->Resize(ranges.registerCount));
    // A value that leaves late may be spilled once more, where it still has its register. Others are settled.
    for (uint32_t reg = 0; reg < ranges.registerCount; ++reg)
        if (placement.spilled.Test(reg))
            Check((!leavesLate || spilledOnce_.Test(reg) ? settled_ : spilledOnce_).Set(reg));
    hasLoads_ = true;
    CSpillCode code(program, ranges, costs, constants, request, values_);
    if (!Check(code.Insert()))
        return Outcome::GaveUp;
    Check(settled_.Resize(context_.allocated));
    for (uint32_t reg = code.firstOfLoads; reg < context_.allocated; ++reg)
        Check(settled_.Set(reg));
    if (HasSpilled())
        NotePlaces(ranges, placement);
    return Outcome::MadeRoom;
}

// The registers that stay fit together already: only those of loads and stores have to find places now.
void CLinearScanRegisterPass::NotePlaces(const CLiveRanges& ranges, const CRangePlacement& placement)
{
    newPlaces_.Clear();
    if (!Check(newPlaces_.Resize(ranges.registerCount)))
        return;
    for (uint32_t i = 0; i < ranges.GroupCount(); ++i) {
        const SRegisterGroup& group = ranges.Group(i);
        for (uint32_t reg = group.first; reg < group.End() && group.space == RegisterSpace::Ordinary; ++reg)
            if (placement.places[reg] < budget_.registers)
                newPlaces_[reg] = placement.places[reg] + 1;
    }
}

SRangePressure CLinearScanRegisterPass::MeasurePressure(const CLiveRanges& ranges,
                                                        const CConstantDefinitions* leftOut)
{
    ErrorCode status = Status();
    const SRangePressure measured =
        OXA::MeasurePressure(ranges, context_, budget_.extraRegisters, leftOut, status);
    Check(status);
    return measured;
}

} // namespace OXA
