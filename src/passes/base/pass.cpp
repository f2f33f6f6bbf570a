#include "passes/base/pass.h"

#include <ranges>

namespace OXA {

CPass::CPass(CIRProgram& program) : program(program), chains(program.chains)
{
    program.features.Set(IRFeature::Changed, false);
}

void CPass::ReportChanged()
{
    if (changes_ > 0)
        program.features.Set(IRFeature::Changed);
}

ErrorCode CPass::Run()
{
    VisitProgram();
    if (changes_ > 0)
        program.valid.KeepOnly(Keeps());
    return status_;
}

void CPass::VisitProgram()
{
    for (uint32_t i = program.functions.Size(); i-- > 0 && Ok(status_);)
        if (CIRFunction* function = program.functions[i].Get(); function && function->flowGraph)
            VisitFunction(*function);
}

void CPass::VisitFunction(CIRFunction& function)
{
    const CFlowGraph& graph = *function.flowGraph;
    const auto visit = [this](const auto& blocks) {
        for (CBasicBlock& block : blocks) {
            if (!Ok(status_))
                return;
            VisitBlock(block);
        }
    };
    switch (Order()) {
    case BlockOrder::Code:
        return visit(graph.Blocks());
    case BlockOrder::CodeFromEnd:
        return visit(graph.Blocks().Reversed());
    case BlockOrder::Forward:
        return visit(graph.ForwardOrder() |
                     std::views::transform([](CBasicBlock* b) -> CBasicBlock& { return *b; }));
    case BlockOrder::Backward:
        return visit(graph.ForwardOrder() | std::views::reverse |
                     std::views::transform([](CBasicBlock* b) -> CBasicBlock& { return *b; }));
    }
}

void CPass::VisitBlock(CBasicBlock& block)
{
    for (CIRInstruction& ir : block.Instructions()) {
        changes_ += Visit(ir);
        if (!Ok(status_))
            return;
    }
}

} // namespace OXA
