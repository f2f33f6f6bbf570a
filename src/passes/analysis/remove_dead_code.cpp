#include "passes/analysis/remove_dead_code.h"

#include "il/il_state.h"
#include "ir/classes/control/declaration.h"

#include <algorithm>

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
    // Some instructions leave a result in the accumulator, where the next one finds it.
    return ir.MustKeep() || ir.IsControlFlow() || ir.AllDestinationCount() == 0 ||
           ir.HasImplicitDestination();
}

void CRemoveDeadCodePass::VisitProgram()
{
    uint32_t& below = chains.maybeUnreadBelow;
    if (below == 0 && chains.maybeUnread.Empty())
        return;
    // Later values first, for what served only them goes then.
    while (const uint32_t bound = std::min(below, chains.DefinitionCount())) {
        below = bound - 1;
        RemoveUnread(below);
    }
    below = 0;
    while (!chains.maybeUnread.Empty())
        RemoveUnread(chains.maybeUnread.PopBack());
    RemoveUnusedDeclarations(program);
}

void CRemoveDeadCodePass::RemoveUnread(uint32_t reg)
{
    if (chains.HasUses(reg))
        return;
    CIRInstruction* const definition = chains.Definition(reg);
    if (definition && definition->block && IsDead(*definition, chains))
        definition->block->RemoveInstruction(*definition);
}

void RemoveUnusedDeclarations(CIRProgram& program)
{
    for (CIRInstruction& ir : program.declarations) {
        const auto& declaration = As<CIRPayloadDeclaration>(ir);
        if (program.chains.HasUses(ir.Destination(0).reg) ||
            declaration.payloadKind == PayloadKind::ThreadHeader || IsWantedByClient(program, declaration))
            continue;
        program.chains.Unregister(ir);
        program.declarations.Remove(ir);
    }
}

} // namespace OXA
