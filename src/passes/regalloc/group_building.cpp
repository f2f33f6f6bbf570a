#include "passes/regalloc/group_building.h"

#include "ir/type_codes.h"
#include "ir/values/other_channels.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/bank_balancing.h"

#include <algorithm>

namespace OXA {
namespace {

// Whether a part of a payload may share the register of the value that it sends, or of another payload:
// messages that end the thread lie over one another, and the header of one may be the colour of another.
bool TakesOver(const CIRInstruction& ir, uint32_t destination, uint32_t part)
{
    return ir.IsScratchDestination(destination) &&
           (ir.IsEndOfThread() || ir.GetTiedSource(destination, part).IsCopy());
}

} // namespace

void CRegisterFootprints::Record(const CIRInstruction& ir)
{
    for (uint32_t i = 0; i < ir.DestinationCount(); ++i) {
        for (uint32_t part = 0; part < ir.Destination(i).span; ++part) {
            const uint32_t footprint =
                TakesOver(ir, i, part) ? Footprint::kNone : ir.GetDestinationFootprint(i, part);
            const uint32_t reg = ir.Destination(i).reg + part;
            uint8_t& known = footprints_[reg];
            // Written in two ways, a register may change in any channel.
            if (footprint == Footprint::kNone)
                known |= ir.kind == IRKind::Declaration ? 0 : kCrossesChannels;
            else if (FootprintOf(reg) == Footprint::kNone)
                known |= footprint;
            else if (FootprintOf(reg) != footprint)
                known = Footprint::kWhole;
        }
    }
    const bool readsDisabled = ReadsDisabledChannels(ir);
    for (const SIRSource& source : ir.Sources())
        if (readsDisabled || CrossesChannels(source))
            for (uint32_t part = 0; part < source.span; ++part)
                footprints_[source.reg + part] |= kCrossesChannels;
}

bool ReadsAfterWriting(const CIRInstruction& ir)
{
    // Some instructions begin by copying old values into the result, others work in several steps.
    if (ir.NeedsTiedSources() && (!ir.HasPartialWriteMask() || ir.IsPredicated()))
        return true;
    return ir.RequiresDistinctDestination() || ir.HasSwizzleMaskConflict();
}

bool WritesInStep(const CIRInstruction& ir)
{
    if (ir.kind != IRKind::ScalarAlu || !ir.Has(IRTrait::AccessRecord) || ir.DestinationCount() != 1 ||
        ir.ExtraSourceCount() + ir.ExtraDestinationCount() != 0 || ir.NeedsTiedSources())
        return false;
    constexpr uint32_t kChannelsInRegister = 8;
    const SIRDestination& result = ir.Destination(0);
    const auto hasDwords = [&ir](const SIROperand& operand, IRDataType type) {
        return !operand.IsPacked() && !operand.halfStride && operand.element == 0 &&
               operand.span * kChannelsInRegister == ir.width && GetDataTypeBytes(type) == 4;
    };
    const IRDataType type = ir.GetSourceDataType(0);
    return hasDwords(result, ir.GetDestinationDataType(0)) &&
           std::ranges::all_of(ir.Sources(), [&](const SIRSource& source) {
               return source.elementSelected
                          ? source.span <= 1
                          : !source.IsRegister() || (hasDwords(source, type) && !source.quadReplicated);
           });
}

bool MayTakeOver(const CIRInstruction& ir, const SIRTie& tie, uint32_t destination, uint32_t offset,
                 const UnionFind& classes)
{
    if (!tie || !ir.Source(tie.source).IsRegister())
        return false;
    const uint32_t tied = classes.Find(ir.Source(tie.source).reg + tie.offset);
    // The tied register must not be read again behind the first write, or be another destination's old value.
    const uint32_t firstReadAgain = tie.IsCopy()                       ? ir.SourceCount()
                                    : ir.RequiresDistinctDestination() ? 0
                                                                       : ir.GetRegularSourceCount();
    for (uint32_t i = firstReadAgain; i < ir.SourceCount(); ++i)
        for (uint32_t part = 0; i != tie.source && part < ir.Source(i).span; ++part)
            if (classes.Find(ir.Source(i).reg + part) == tied)
                return false;
    // Another destination may lie there already.
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i)
        for (uint32_t part = 0; part < ir.Destination(i).span; ++part)
            if ((i != destination || part != offset) && classes.Find(ir.Destination(i).reg + part) == tied)
                return false;
    return true;
}

namespace {

class CGroupBuilder
{
public:
    CGroupBuilder(const SGroupRules& rules, CRegisterGroupSet& groups) : rules_(rules), groups_(groups) {}

    ErrorCode Add(const CIRInstruction& ir)
    {
        for (const SIRSource& source : ir.Sources())
            AddOrdinary(source);
        for (const SIRDestination& destination : ir.Destinations())
            AddOrdinary(destination);
        for (uint32_t i = 0; i < ir.ExtraSourceCount(); ++i)
            AddRange(ir.ExtraSource(i), RegisterSpace::Extra);
        for (uint32_t i = 0; i < ir.ExtraDestinationCount(); ++i)
            AddFlag(ir, ir.ExtraDestination(i));
        return status_;
    }

    // For an instruction that ends the thread, see lastMessage.
    void PinPayload(const CIRInstruction& ir)
    {
        // The first destination of a sampling message is its result.
        for (uint32_t i = ir.IsClusterSource(); i < ir.DestinationCount(); ++i) {
            const SIRDestination& payload = ir.Destination(i);
            if (payload.IsRegister())
                PinGroup(groups_.GroupOf(payload.reg));
        }
    }

private:
    void AddRange(const SIROperand& operand, RegisterSpace space)
    {
        if (operand.IsRegister())
            Merge(status_, groups_.AddRange(operand.reg, operand.span, space));
    }

    void AddOrdinary(const SIROperand& operand)
    {
        AddRange(operand, RegisterSpace::Ordinary);
        if (!rules_.alignsPairs || !operand.IsRegister())
            return;
        // Where registers are halves, a message begins with a whole one.
        if (operand.span % 2 == 0 || (rules_.hasHalfRegisters && operand.span > 1))
            Align(operand.reg, RegisterAlignment::Even);
    }

    void AddFlag(const CIRInstruction& ir, const SIROperand& flag)
    {
        AddRange(flag, RegisterSpace::Extra);
        const bool isDeclared = ir.kind == IRKind::Declaration;
        if (rules_.alignsFlags && flag.IsRegister() && !isDeclared && ir.channelGroup < 4)
            Align(flag.reg, ir.channelGroup < 2 ? RegisterAlignment::Even : RegisterAlignment::Odd);
    }

    // Where the register must lie decides for its whole group.
    void Align(uint32_t reg, RegisterAlignment alignment)
    {
        if (!Ok(status_))
            return;
        SRegisterGroup& group = groups_.Group(groups_.GroupOf(reg));
        group.alignment = Flipped(alignment, reg - group.first);
    }

    // Threads may end in several ways, each with a message of its own in the same registers.
    void PinGroup(uint32_t group)
    {
        uint32_t& pinned = groups_.lastMessage;
        if (pinned == CRegisterGroupSet::kNoGroup)
            pinned = group;
        if (pinned == group)
            return;
        const bool isLarger = groups_.Group(group).count > groups_.Group(pinned).count;
        const uint32_t smaller = isLarger ? pinned : group;
        pinned = isLarger ? group : pinned;
        groups_.JoinGroups(smaller, pinned, 0);
    }

    const SGroupRules& rules_;
    CRegisterGroupSet& groups_;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace

ErrorCode BuildRegisterGroups(const CIRProgram& program, const SGroupRules& rules, CRegisterGroupSet& groups,
                              CRegisterFootprints* footprints)
{
    CGroupBuilder builder(rules, groups);
    ErrorCode status = footprints ? footprints->Reset(groups.registerCount) : ErrorCode::Success;
    Array<const CIRInstruction*> ends; // of threads
    ForEachBlock(program, [&](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions()) {
            if (!Ok(status))
                return;
            status = builder.Add(ir);
            if (const std::optional<SRegisterPair> pair = FindPair(block, ir))
                Merge(status, groups.pairs.PushBack(*pair));
            if (footprints)
                footprints->Record(ir);
            if (ir.IsEndOfThread())
                Merge(status, ends.PushBack(&ir));
        }
    });
    // Groups are complete now, so those of messages can become one.
    if (Ok(status))
        for (const CIRInstruction* end : ends)
            builder.PinPayload(*end);
    return status;
}

} // namespace OXA
