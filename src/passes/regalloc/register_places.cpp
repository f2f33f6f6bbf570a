#include "passes/regalloc/register_places.h"

#include "ir/program/translation_context.h"
#include "passes/base/program_walks.h"

#include <algorithm>

namespace OXA {

SPlacingRules::SPlacingRules(const CIRProgram& program, const SRegisterBudget& budget,
                             const SCompileOptions& options)
    : registers(budget.registers), extraRegisters(budget.extraRegisters),
      balancesBanks(options[CompileOption::BalanceBanks] != 0 &&
                    program.subject.stage != SHADER_TYPE::Geometry &&
                    program.subject.stage != SHADER_TYPE::Hull),
      rotates(options[CompileOption::RotateRegisters] != 0), maySpill(budget.maySpill),
      inputs(program.context->registers.base)
{
}

void Place(const SRegisterGroup& group, Array<uint32_t>& places, uint32_t start)
{
    for (uint32_t i = 0; i < group.count; ++i)
        places[group.first + i] = start + i;
}

void Unplace(const SRegisterGroup& group, const SRegisterPlaces& file)
{
    std::fill_n(file.places.begin() + group.first, group.count, file.unplaced);
}

void PlaceLastMessage(const CRegisterGroupSet& groups, const SRegisterPlaces& file)
{
    if (groups.lastMessage == CRegisterGroupSet::kNoGroup)
        return;
    const SRegisterGroup& group = groups.Group(groups.lastMessage);
    if (group.count >= file.limit)
        return;
    uint32_t place = file.limit - group.count;
    if (!MayStartAt(group, place))
        --place;
    Place(group, file.places, place);
}

ErrorCode ApplyPlaces(CIRProgram& program, const Array<uint32_t>& places, uint32_t registers,
                      uint32_t extraRegisters)
{
    ErrorCode status = ErrorCode::Success;
    const auto apply = [&](SIROperand& operand, uint32_t limit) {
        if (!operand.IsRegister())
            return;
        const uint32_t first = places.Get(operand.reg);
        if (operand.reg >= places.Size() || first + operand.span > limit)
            status = Refused();
        operand.reg = first;
    };
    ForEachBlock(program, [&](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions()) {
            for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i)
                apply(ir.Destination(i), i < ir.DestinationCount() ? registers : extraRegisters);
            for (uint32_t i = 0; i < ir.AllSourceCount(); ++i)
                apply(ir.Source(i), i < ir.SourceCount() ? registers : extraRegisters);
        }
    });
    program.awaitsRegisters = !Ok(status);
    return status;
}

} // namespace OXA
