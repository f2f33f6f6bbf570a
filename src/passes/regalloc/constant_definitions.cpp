#include "passes/regalloc/constant_definitions.h"

#include "ir/values/operand_queries.h"
#include "passes/base/program_walks.h"

#include <algorithm>

namespace OXA {
namespace {

bool LoadsConstant(const CIRInstruction& ir)
{
    return LoadsOneValue(ir) && !ir.IsPredicated() && !ir.HasPartialWriteMask() && ir.AllSourceCount() != 0 &&
           ir.AllDestinationCount() == 1 && ir.CountImmediateSources() == ir.AllSourceCount();
}

bool LoadSame(const CIRInstruction& a, const CIRInstruction& b)
{
    return a.opcode == b.opcode && a.Destination(0).WritesLike(b.Destination(0)) &&
           std::ranges::equal(a.AllSources(), b.AllSources());
}

} // namespace

ErrorCode CConstantDefinitions::Run(const CIRProgram& program, const CRegisterGroupSet& groups)
{
    definitions_.Clear();
    if (!Ok(definitions_.Resize(groups.registerCount)))
        return ErrorCode::OutOfMemory;
    // Registers that are alive when a function starts get their values from outside.
    for (const RefPtr<CIRFunction>& function : program.functions)
        if (function && function->flowGraph)
            for (const uint32_t reg : function->flowGraph->entry->registers.liveIn)
                Write(groups.classes.Find(reg), {State::Varying});
    // A register only ever goes on from unwritten to constant to varying, so this ends.
    do {
        changed_ = false;
        ForEachBlock(program, [this](const CBasicBlock& block) {
            for (const CIRInstruction& ir : block.Instructions())
                Visit(ir);
        });
    } while (changed_);
    return ErrorCode::Success;
}

const CIRInstruction* CConstantDefinitions::DefinitionOf(const SRegisterGroup& group) const
{
    const CIRInstruction* load = DefinitionOf(group.first);
    if (!load || load->Destination(0).span != group.count)
        return nullptr;
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        if (const CIRInstruction* other = DefinitionOf(reg); !other || !LoadSame(*load, *other))
            return nullptr;
    return load;
}

void CConstantDefinitions::Visit(const CIRInstruction& ir)
{
    if (LoadsConstant(ir)) {
        for (uint32_t i = 0; i < ir.Destination(0).span; ++i)
            Write(ir.Destination(0).reg + i, {State::Constant, &ir});
        return;
    }
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i) {
        const SIRDestination& destination = ir.Destination(i);
        const bool isMoved = ir.IsMove() && i < ir.AllSourceCount() && ir.Source(i).span == destination.span;
        for (uint32_t part = 0; part < destination.span; ++part) {
            const Definition source =
                isMoved ? definitions_.Get(ir.Source(i).reg + part) : Definition{State::Varying};
            if (source.state != State::Unwritten)
                Write(destination.reg + part, source);
        }
    }
}

void CConstantDefinitions::Write(uint32_t reg, const Definition& written)
{
    Definition& known = definitions_[reg];
    if (known.state == State::Varying)
        return;
    const bool isFirst = known.state == State::Unwritten;
    if (isFirst && written.state == State::Constant) {
        known = written;
        changed_ = true;
    } else if (written.state == State::Varying || !LoadSame(*known.load, *written.load)) {
        known = {State::Varying};
        changed_ = true;
    }
}

} // namespace OXA
