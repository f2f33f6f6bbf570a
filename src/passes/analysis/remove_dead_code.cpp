#include "passes/analysis/remove_dead_code.h"

#include "il/il_state.h"
#include "ir/classes/control/declaration.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

bool IsWantedByClient(const CIRProgram& program, const CIRPayloadDeclaration& declaration)
{
    const SShaderILState* state = program.path.shader;
    return declaration.payloadKind == PayloadKind::PixelAttribute && state &&
           state->inputs->IsDeclared(declaration.index) &&
           state->inputs->GetUsage(declaration.index, static_cast<SHADER_CHANNEL>(declaration.argument)) ==
               SHADER_USAGE::Whole17;
}

bool IsDead(const CIRInstruction& ir, const CDefUseChains& chains)
{
    return std::ranges::none_of(ir.AllDestinations(),
                                [&chains](const SIRDestination& result) {
                                    return result.IsRegister() && chains.HasUses(result.reg);
                                }) &&
           !HasEffects(ir);
}

} // namespace

bool HasEffects(const CIRInstruction& ir)
{
    // The next instruction finds the result of some in the accumulator.
    return ir.MustKeep() || ir.IsControlFlow() || ir.AllDestinationCount() == 0 ||
           ir.HasImplicitDestination();
}

void RemoveDeadCode(CBasicBlock& block)
{
    const CDefUseChains& chains = block.graph->program.chains;
    for (CIRInstruction& ir : block.Instructions().Reversed())
        if (IsDead(ir, chains))
            block.RemoveInstruction(ir);
}

void CRemoveDeadCodePass::VisitProgram()
{
    if (std::exchange(chains.maybeAllUnread, false))
        CPass::VisitProgram();
    else if (chains.maybeUnread.Empty())
        return;
    while (!chains.maybeUnread.Empty()) {
        CIRInstruction* const definition = chains.Definition(chains.maybeUnread.PopBack());
        if (definition && definition->block && IsDead(*definition, chains))
            definition->block->RemoveInstruction(*definition);
    }
    RemoveUnusedDeclarations(program);
}

void RemoveUnusedDeclarations(CIRProgram& program)
{
    for (CIRInstruction& ir : program.declarations) {
        const auto& declaration = static_cast<const CIRPayloadDeclaration&>(ir);
        if (program.chains.HasUses(ir.Destination(0).reg) ||
            declaration.payloadKind == PayloadKind::ThreadHeader || IsWantedByClient(program, declaration))
            continue;
        program.chains.Unregister(ir);
        program.declarations.Remove(ir);
    }
}

} // namespace OXA
