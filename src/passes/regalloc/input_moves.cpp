#include "passes/regalloc/input_moves.h"

#include "ir/classes/factories.h"
#include "ir/program/translation_context.h"
#include "passes/base/program_walks.h"
#include "support/bit_set.h"

#include <algorithm>

namespace OXA {
namespace {

// Inputs stay where the hardware or code that follows looks for them, and where their group reaches behind
// the payload.
bool MayMove(const CTranslationContext& context, const SRegisterGroup& group, const CDynamicBitSet& fixed)
{
    if (group.space != RegisterSpace::Ordinary || group.End() > context.registers.base)
        return false;
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        if (context.IsReservedRegister(reg) || fixed.Test(reg))
            return false;
    return true;
}

bool IsInTheWay(const CRegisterGroupSet& groups, const SRegisterGroup& input,
                std::span<const uint32_t> homeless)
{
    return std::ranges::any_of(homeless, [&](uint32_t index) {
        const SRegisterGroup& group = groups.Group(index);
        if (group.space != input.space)
            return false;
        for (uint32_t reg = input.first; reg < input.End(); ++reg)
            for (uint32_t other = group.first; other < group.End(); ++other)
                if (groups.Interferes(reg, other))
                    return true;
        return false;
    });
}

} // namespace

ErrorCode CopyRegister(CIRProgram& program, CBasicBlock& block, CIRInstruction* place, uint32_t to,
                       uint32_t from, std::optional<uint32_t> channelGroup)
{
    const uint32_t width = program.path.hasHalfRegisters ? 4 : 8;
    RefPtr<CIRInstruction> move = CreateInstruction(program.home, IROpcode::RegisterMove, width, {});
    if (!move)
        return ErrorCode::OutOfMemory;
    move->Source(0).reg = from;
    move->Destination(0).reg = to;
    move->noMask = !channelGroup;
    move->channelGroup = static_cast<uint8_t>(channelGroup.value_or(0));
    return block.InsertInstructionBefore(place, std::move(move));
}

uint32_t MoveInputs(CIRProgram& program, const CRegisterGroupSet& groups, const CDynamicBitSet& fixed,
                    std::span<const uint32_t> homeless, ErrorCode& status)
{
    CTranslationContext& context = *program.context;
    const uint32_t inputs = std::min(context.registers.base, groups.registerCount);
    CDynamicBitSet moved;
    Merge(status, moved.Resize(inputs));
    for (uint32_t reg = 0; reg < inputs && Ok(status); ++reg) {
        const uint32_t index = groups.GroupOf(reg);
        if (index == CRegisterGroupSet::kNoGroup || groups.Group(index).first != reg)
            continue;
        const SRegisterGroup& group = groups.Group(index);
        if (MayMove(context, group, fixed) && IsInTheWay(groups, group, homeless))
            for (uint32_t i = reg; i < group.End(); ++i)
                Merge(status, moved.Set(i));
    }
    if (!Ok(status) || moved.CountSet() == 0)
        return 0;

    const uint32_t first = program.NewRegister(inputs);
    context.allocated = context.registers.Bound();
    ForEachRegisterOperand(program, [&](SIROperand& operand) {
        if (operand.reg < inputs && moved.Test(operand.reg))
            operand.reg += first;
    });
    CBasicBlock& entry = *program.functions[0]->flowGraph->entry;
    CIRInstruction* const place = entry.FindFirstNonLeadingInstruction(false);
    CDynamicBitSet arriving; // inputs to copy, each class once
    for (const uint32_t live : entry.registers.liveIn)
        if (const uint32_t reg = groups.classes.Find(live); reg < inputs && moved.Test(reg))
            Merge(status, arriving.Set(reg));
    for (uint32_t reg = arriving.FindNext(0); reg < arriving.Size(); reg = arriving.FindNext(reg + 1))
        Merge(status, CopyRegister(program, entry, place, first + reg, reg));
    return Ok(status) ? first : 0;
}

} // namespace OXA
