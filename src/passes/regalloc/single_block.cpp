#include "passes/regalloc/single_block.h"

#include "ir/program/translation_context.h"
#include "passes/regalloc/bank_balancing.h"
#include "passes/regalloc/copy_coalescing.h"
#include "passes/regalloc/interval_groups.h"
#include "passes/regalloc/renumbering.h"

#include <algorithm>
#include <limits>

namespace OXA {
namespace {

// Hands out places in the order of the code.
class CIntervalPlacement
{
public:
    CIntervalPlacement(const CTranslationContext& context, CIntervalGroups& groups,
                       const SPlacingRules& rules)
        : context_(context), groups_(groups), rules_(rules),
          unplaced_(std::max(rules.registers, rules.extraRegisters))
    {
    }

    // False in hasPlaces when some group found none.
    ErrorCode Run(bool& hasPlaces)
    {
        ErrorCode status = places.Resize(groups_.registerCount);
        Merge(status, ordinary_.Resize(rules_.registers));
        Merge(status, extra_.Resize(rules_.extraRegisters));
        Merge(status, blocked_.Resize(unplaced_));
        hasPlaces =
            Ok(status) && PlaceFixedGroups() && Ok(status = SortGroups()) &&
            std::ranges::all_of(order_, [this](uint32_t index) { return Place(groups_.Group(index)); });
        return status;
    }

    Array<uint32_t> places; // by register
    uint32_t registersUsed = 0;

private:
    // What one place is taken for: by values that have it already, and by the last message.
    struct Use
    {
        int32_t last = std::numeric_limits<int32_t>::min();
        int32_t message = std::numeric_limits<int32_t>::max();
    };

    bool PlaceFixedGroups()
    {
        const uint32_t base = context_.registers.base;
        registersUsed = base;
        std::ranges::fill(places, unplaced_);
        if (base > rules_.registers)
            return false;
        for (uint32_t reg = 0; reg < std::min(base, places.Size()); ++reg) {
            places[reg] = reg;
            ordinary_[reg].last = groups_.IntervalOf(reg).last;
        }
        PlaceLastMessage(groups_, {.limit = rules_.registers, .places = places});
        for (const uint32_t pinned : groups_.pending) {
            if (pinned == CRegisterGroupSet::kNoGroup)
                continue;
            const SRegisterGroup& group = groups_.Group(pinned);
            for (uint32_t reg = group.first; reg < group.End(); ++reg) {
                if (places[reg] >= rules_.registers)
                    return false;
                Use& use = ordinary_[places[reg]];
                use.message = groups_.IntervalOf(reg).first;
                if (use.last >= use.message)
                    return false;
            }
            registersUsed = rules_.registers;
        }
        return true;
    }

    int32_t StartOf(const SRegisterGroup& group) const
    {
        int32_t start = std::numeric_limits<int32_t>::max();
        for (uint32_t reg = group.first; reg < group.End(); ++reg)
            start = std::min(start, groups_.IntervalOf(reg).first);
        return start;
    }

    ErrorCode SortGroups()
    {
        ErrorCode status = ErrorCode::Success;
        Array<int32_t> starts;
        Merge(status, starts.Resize(groups_.GroupCount()));
        for (uint32_t i = 0; i < groups_.GroupCount() && Ok(status); ++i) {
            const SRegisterGroup& group = groups_.Group(i);
            if (group.count == 0 || places[group.first] != unplaced_)
                continue;
            starts[i] = StartOf(group);
            Merge(status, order_.PushBack(i));
        }
        std::ranges::sort(order_, [&starts](uint32_t a, uint32_t b) {
            return starts[a] != starts[b] ? starts[a] < starts[b] : a < b;
        });
        return status;
    }

    bool Place(const SRegisterGroup& group)
    {
        const bool isOrdinary = group.space == RegisterSpace::Ordinary;
        Array<Use>& uses = isOrdinary ? ordinary_ : extra_;
        const SRegisterPlaces file{uses.Size(), isOrdinary ? rules_.bankDivisor : 1, unplaced_, places};
        // Part of what arrives in the payload, and reaches behind it.
        if (group.count > file.limit || places[group.End() - 1] != unplaced_)
            return false;
        std::fill_n(blocked_.begin(), file.limit, 0);
        for (uint32_t i = 0; i < group.count; ++i) {
            const CIntervalGroups::Interval interval = groups_.IntervalOf(group.first + i);
            for (uint32_t place = i; place < file.limit; ++place)
                blocked_[place - i] |=
                    uses[place].last >= interval.first || uses[place].message <= interval.last;
        }
        const uint32_t place = PlaceAtFirst(
            group, file, {.start = isOrdinary ? start_ : 0, .useBank = isOrdinary && rules_.balancesBanks},
            blocked_);
        if (place == file.limit)
            return false;
        for (uint32_t i = 0; i < group.count; ++i)
            uses[place + i].last = std::max(uses[place + i].last, groups_.IntervalOf(group.first + i).last);
        if (isOrdinary) {
            registersUsed = std::max(registersUsed, place + group.count);
            start_ = rules_.rotates ? (place + group.count) % file.limit : 0;
        }
        return true;
    }

    const CTranslationContext& context_;
    CIntervalGroups& groups_;
    const SPlacingRules& rules_;
    const uint32_t unplaced_;
    Array<Use> ordinary_;
    Array<Use> extra_;
    Array<uint32_t> order_;
    Array<uint8_t> blocked_;
    uint32_t start_ = 0;
};

} // namespace

void CSingleBlockRegisterPass::FindIntervals(CIntervalGroups& groups)
{
    // An instruction reads at an even position and writes at the next one.
    int32_t position = 0;
    ForEachBlock(program, [&](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions()) {
            UseSources(groups, ir, position++);
            UseDestinations(groups, ir, position++);
        }
    });
    for (uint32_t reg = 0; reg < std::min(context_.registers.base, groups.registerCount); ++reg)
        if (groups.IsUsed(reg))
            groups.Use(reg, -1);
}

void CSingleBlockRegisterPass::UseSources(CIntervalGroups& groups, const CIRInstruction& ir,
                                          int32_t position) const
{
    const bool readsLate = ReadsAfterWriting(ir) || ir.IsMultiRegisterMove() || ir.HasRegisterAccessRecord();
    for (const SIRSource& source : ir.AllSources()) {
        // Some code serves sixteen channels in two parts: the second eight read when the first have got their
        // results.
        for (uint32_t part = 0; part < source.span; ++part) {
            const bool isLate = readsLate || (ir.width == 16 && (part != 0 || source.elementSelected));
            groups.Use(source.reg + part, position + isLate);
        }
    }
}

void CSingleBlockRegisterPass::UseDestinations(CIntervalGroups& groups, const CIRInstruction& ir,
                                               int32_t position) const
{
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i)
        for (uint32_t part = 0; part < ir.Destination(i).span; ++part)
            groups.Write(ir.Destination(i).reg + part, position);
    for (uint32_t i = 0; i < ir.AllDestinationCount() && ir.NeedsTiedSources(); ++i)
        for (uint32_t part = 0; part < ir.Destination(i).span; ++part)
            if (const SIRTie tie = ir.GetTiedSource(i, part); MayTakeOver(ir, tie, i, part, groups.classes))
                groups.TakeOver(ir.Source(tie.source).reg + tie.offset, ir.Destination(i).reg + part,
                                tie.IsCopy());
}

// As many as begin to be alive and have not ended.
void CSingleBlockRegisterPass::MeasurePressure(const CIntervalGroups& groups)
{
    Array<int32_t> changes; // at each position
    for (uint32_t i = 0; i < groups.GroupCount(); ++i) {
        const SRegisterGroup& group = groups.Group(i);
        for (uint32_t reg = group.first; reg < group.End() && group.space == RegisterSpace::Ordinary; ++reg) {
            const CIntervalGroups::Interval interval = groups.IntervalOf(reg);
            const uint32_t first = static_cast<uint32_t>(interval.first + 1);
            const uint32_t end = static_cast<uint32_t>(interval.last + 2);
            Check(changes.SetAt(end, changes.Get(end) - 1));
            Check(changes.SetAt(first, changes.Get(first) + 1));
        }
    }
    int32_t alive = 0, most = 0;
    for (const int32_t change : changes)
        most = std::max(most, alive += change);
    pressure = std::max(context_.registers.base, static_cast<uint32_t>(most));
}

void CSingleBlockRegisterPass::VisitProgram()
{
    program.awaitsRegisters = true;
    // Names are not unique any more.
    chains.enabled = false;
    CountChange();
    if (!Check(RenumberRegisters(program)))
        return;
    CIntervalGroups groups(context_.allocated);
    const ProgramPath& path = program.path;
    if (!Check(groups.Initialize()) ||
        !Check(BuildRegisterGroups(program, {path.isVec4, path.hasHalfRegisters, budget_.simdWidth > 16},
                                   groups)))
        return;
    FindIntervals(groups);
    bool changed = false;
    if (options_[CompileOption::CoalesceCopies] &&
        !Check(CCopyCoalescer(context_, groups, nullptr, options_).Run(program, changed)))
        return;
    ForEachRegisterOperand(
        program, [&groups](SIROperand& operand) { operand.reg = groups.classes.Find(operand.reg); });
    MeasurePressure(groups);

    const SPlacingRules rules(program, budget_, options_);
    if (rules.balancesBanks)
        Check(BalanceGroupBanks(program, groups, context_.registers.base, rules.bankDivisor));
    CIntervalPlacement placement(context_, groups, rules);
    if (!Ok(Status()) || !Check(placement.Run(hasPlaces)) || !hasPlaces)
        return;
    registersUsed = placement.registersUsed;
    Check(ApplyPlaces(program, placement.places, budget_.registers, budget_.extraRegisters));
    program.valid.liveness = false;
}

} // namespace OXA
