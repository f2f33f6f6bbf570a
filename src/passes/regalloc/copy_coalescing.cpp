#include "passes/regalloc/copy_coalescing.h"

#include "ir/program/translation_context.h"
#include "passes/base/program_walks.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

// Ways to give a copied value and the result one register: the bits of SIRTie::code that allow each.
enum CopyForm : uint8_t
{
    kIntoResult = 1 | 4,    // the value is computed where it is wanted
    kIntoValue = 2 | 4 | 8, // the copy stays where the value is
    kIntoArray = 8,
};

} // namespace

ErrorCode CCopyCoalescer::Run(const CIRProgram& program, bool& changed)
{
    joined = 0;
    ForEachBlock(program, [this](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions())
            if (ir.NeedsTiedSources())
                Visit(ir);
    });
    return EndWalk(changed);
}

ErrorCode CCopyCoalescer::Run(const Array<CIRInstruction*>& ties, bool& changed)
{
    joined = 0;
    for (uint32_t i = ties.Size(); i-- > 0;)
        Visit(*ties[i]);
    return EndWalk(changed);
}

ErrorCode CCopyCoalescer::EndWalk(bool& changed)
{
    isFirstWalk_ = false;
    changed = joined != 0;
    return status_;
}

void CCopyCoalescer::Visit(CIRInstruction& ir)
{
    if (!Ok(status_))
        return;
    CBasicBlock& block = *ir.block;
    if (&block != std::exchange(block_, &block) && isFirstWalk_ &&
        !options_[CompileOption::CoalesceMessagesFreely])
        taken_.Clear();
    if (ir.IsMove() || !ir.IsCopyWithinClass(&groups_.classes))
        joined += Coalesce(ir);
    const bool isIdle =
        ir.opcode == IROpcode::FlagCopyPerChannel
            ? groups_.classes.Same(ir.ExtraDestination(0).reg, ir.ExtraSource(0).reg)
            : (ir.IsMove() || ir.opcode == IROpcode::FlagJoin) && ir.IsCopyWithinClass(&groups_.classes);
    if (!isIdle)
        return;
    if (removed)
        Merge(status_, removed->PushBack({RefPtr<CIRInstruction>(&ir), &block, ir.next}));
    block.RemoveInstruction(ir);
}

bool CCopyCoalescer::IsWanted(const CIRInstruction& ir) const
{
    if (ir.IsMove())
        return options_[CompileOption::CoalesceMoves];
    if (ir.opcode == IROpcode::TypedMove)
        return options_[CompileOption::CoalesceTypedMoves];
    if (ir.kind == IRKind::RegisterSplit)
        return options_[CompileOption::CoalesceSplits];
    return ir.kind != IRKind::RegisterJoin || options_[CompileOption::CoalesceJoins];
}

uint32_t CCopyCoalescer::Coalesce(const CIRInstruction& ir)
{
    if (!IsWanted(ir))
        return 0;
    uint32_t count = 0;
    for (uint32_t i = 0; i < ir.AllDestinationCount() && Ok(status_); ++i)
        if (ir.Destination(i).IsRegister())
            count += CoalesceDestination(ir, i);
    return count;
}

bool CCopyCoalescer::IsTaken(const SIROperand& operand) const
{
    for (uint32_t i = 0; i < operand.span; ++i)
        if (taken_.Contains(groups_.classes.Find(operand.reg + i)))
            return true;
    return false;
}

uint32_t CCopyCoalescer::CoalesceDestination(const CIRInstruction& ir, uint32_t index)
{
    const SIRDestination& destination = ir.Destination(index);
    const bool isPayload = index < ir.DestinationCount() && ir.IsScratchDestination(index);
    const bool isProtected = isPayload && !options_[CompileOption::CoalesceMessagesFreely] &&
                             (ir.MustKeep() || ir.IsClusterSource());
    if (isProtected && (!isFirstWalk_ || IsTaken(destination)))
        return 0;
    // The first register is the header, which has most users: it may be joined last.
    const bool startsWithSecond = isPayload && options_[CompileOption::CoalesceHeadersLast] &&
                                  ir.HasFixedLastSources() && ir.GetHeaderRegisterCount() != 0;

    uint32_t count = 0;              // of registers that were joined
    uint32_t end = destination.span; // twice as much where some values wait for the others
    for (uint32_t i = 0; i < end; ++i) {
        const uint32_t offset = (i + startsWithSecond) % destination.span;
        const SIRTie tie = ir.GetTiedSource(index, offset);
        if (!tie || !ir.Source(tie.source).IsRegister())
            continue;
        const uint32_t value = groups_.classes.Find(ir.Source(tie.source).reg + tie.offset);
        const uint32_t result = groups_.classes.Find(destination.reg + offset);
        if (isProtected && taken_.Contains(value))
            break;
        if (value == result)
            continue;
        if (isPayload && options_[CompileOption::CoalesceMessagesFreely] && i < destination.span &&
            Displaces(ir, index, offset, value)) {
            end = 2 * destination.span;
            continue;
        }
        uint32_t registers = tie.code & kIntoResult ? TryJoin(value, result) : 0;
        if (registers == 0 && tie.code & kIntoValue)
            registers = TryJoin(result, value);
        if (registers == 0 && tie.code & kIntoArray)
            registers = TryJoin(value, result);
        count += registers;
    }
    if (isProtected && count != 0)
        for (uint32_t i = 0; i < destination.span; ++i)
            Merge(status_, taken_.Insert(groups_.classes.Find(destination.reg + i)));
    return count;
}

bool CCopyCoalescer::Displaces(const CIRInstruction& ir, uint32_t index, uint32_t offset,
                               uint32_t value) const
{
    const uint32_t from = groups_.GroupOf(value);
    if (from == CRegisterGroupSet::kNoGroup || groups_.Group(from).count == 1)
        return false;
    const SRegisterGroup& group = groups_.Group(from);
    // 0 is the thread's header, which no value joins: it stands for what isn't copied.
    const auto valueAt = [&](uint32_t part) {
        const SIRTie tie = ir.GetTiedSource(index, part);
        const bool isCopied = tie && ir.Source(tie.source).IsRegister();
        return isCopied ? groups_.classes.Find(ir.Source(tie.source).reg + tie.offset) : 0;
    };
    // What is sent twice has one place only.
    const auto isKnown = [&](uint32_t other, uint32_t part) {
        while (part != 0)
            if (valueAt(--part) == other)
                return true;
        return false;
    };
    uint32_t filled = 0, lost = 0;
    for (uint32_t i = 0; i < ir.Destination(index).span; ++i) {
        const uint32_t neighbour = value + i - offset, other = valueAt(i);
        const uint32_t others = groups_.GroupOf(other);
        if (neighbour < group.first || neighbour >= group.End() || other == 0 ||
            others == CRegisterGroupSet::kNoGroup)
            continue;
        // Inputs are copied anyway. But in front, that is the message's header, which an earlier one may have
        // left there.
        if (groups_.Group(others).first < context_.registers.base)
            filled += i == 0 && neighbour == group.first;
        else if (other == neighbour)
            ++filled;
        else if (groups_.Group(others).count < group.count && groups_.Interferes(other, neighbour) &&
                 !isKnown(other, i))
            ++lost;
    }
    return lost > filled;
}

uint32_t CCopyCoalescer::TryJoin(uint32_t reg, uint32_t into)
{
    uint32_t from = groups_.GroupOf(reg);
    uint32_t target = groups_.GroupOf(into);
    if (from == target || from == CRegisterGroupSet::kNoGroup || target == CRegisterGroupSet::kNoGroup ||
        from == groups_.lastMessage)
        return 0;
    const uint32_t offset = into - groups_.Group(target).first - (reg - groups_.Group(from).first);
    if (!CanJoin(groups_.Group(from), groups_.Group(target), offset))
        return 0;
    if (PrefersOtherWay(from, target))
        std::swap(from, target);
    const SRegisterGroup group = groups_.Group(from);
    groups_.JoinGroups(from, target, offset);
    for (uint32_t i = 0; i < group.count && footprints_; ++i)
        footprints_->Join(group.first + i, groups_.Group(target).first + offset + i);
    return group.count;
}

// Between groups of one size, the one that fewer groups have joined moves. Otherwise a value that is copied
// again and again along a program would take ever more neighbours to each copy.
bool CCopyCoalescer::PrefersOtherWay(uint32_t from, uint32_t target) const
{
    const SRegisterGroup& group = groups_.Group(from);
    const SRegisterGroup& into = groups_.Group(target);
    return group.count == into.count && group.joined > into.joined && target != groups_.lastMessage &&
           into.first >= context_.registers.base && !taken_.Contains(into.first);
}

bool CCopyCoalescer::CanJoin(const SRegisterGroup& group, const SRegisterGroup& into, uint32_t offset) const
{
    // Inputs stay where they arrive in the thread's payload.
    if (group.first < context_.registers.base || group.space != into.space)
        return false;
    if (group.count > into.count || offset > into.count - group.count)
        return false;
    const RegisterAlignment wanted = Flipped(group.alignment, offset);
    if (wanted != RegisterAlignment::Any && into.alignment != RegisterAlignment::Any &&
        wanted != into.alignment)
        return false;
    for (uint32_t i = 0; i < group.count; ++i) {
        const uint32_t reg = group.first + i, other = into.first + offset + i;
        if (context_.IsReservedRegister(reg) || context_.IsReservedRegister(other) ||
            (footprints_ && !footprints_->CanJoin(reg, other)) || groups_.Interferes(reg, other))
            return false;
    }
    return true;
}

} // namespace OXA
