#include "ir/classes/control/phi.h"

#include "ir/graph/basic_block.h"
#include "ir/values/def_use.h"
#include "ir/values/folding.h"

namespace OXA {

ErrorCode CIRPhi::Initialize(const SIRArguments& arguments)
{
    const auto sources = static_cast<uint16_t>(arguments.sources);
    if (sources != arguments.sources)
        return Refused();
    if (opcode == IROpcode::PhiFlag)
        return InitOperands({.extraSources = sources, .extraDestinations = 1});
    const ErrorCode status = InitOperands({.sources = sources, .destinations = 1});
    if (Ok(status))
        SetSpan(1);
    return status;
}

void CIRPhi::SetSpan(uint8_t registers)
{
    for (SIRSource& source : AllSources())
        source.span = registers;
    Destination(0).span = registers;
}

RefPtr<CIRInstruction> CIRPhi::Clone() const
{
    RefPtr<CIRInstruction> copy = CloneAs(*this);
    if (copy) {
        auto* phi = As<CIRPhi>(copy.Get());
        phi->previousPhi = phi->nextPhi = nullptr;
    }
    return copy;
}

ErrorCode CIRPhi::Fold(SIRFolding& propagation)
{
    if (opcode != IROpcode::Phi || !block || !propagation.chains)
        return ErrorCode::Success;
    const SIRConstant* common = nullptr;
    for (const SIRSource& source : Sources()) {
        if (!source.IsRegister())
            return ErrorCode::Success;
        const CIRInstruction* definition = propagation.chains->Definition(source.reg);
        const SIRConstant* constant = propagation.constants.Find(source.reg);
        // What a caller passes belongs to the caller's function, and may still change there.
        if (!constant || !definition || !definition->block || definition->block->graph != block->graph)
            return ErrorCode::Success;
        if (common && *common != *constant)
            return ErrorCode::Success;
        common = constant;
    }
    if (!common)
        return ErrorCode::Success;
    return propagation.constants.Insert(Destination(0).reg,
                                        ConvertConstantForDestination(Destination(0), *common));
}

ErrorCode CIRPhi::AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const
{
    if (opcode != IROpcode::Phi)
        return CIRInstruction::AddDestinationsToSet(divisor, registers, changed);
    for (uint32_t i = 0; i < SourceCount(); ++i)
        if (!IsSourceFreeOfSet(i, divisor, registers))
            return MarkDestinationInSet(0, registers, changed);
    return ErrorCode::Success;
}

RefPtr<CIRInstruction> CreatePhi(const SIRHome& home, IROpcode opcode, uint32_t sources,
                                 uint32_t mergedRegister)
{
    RefPtr<CIRInstruction> phi = CreateInstruction(home, opcode, 0, {.sources = sources});
    if (phi)
        As<CIRPhi>(phi.Get())->mergedRegister = mergedRegister;
    return phi;
}

} // namespace OXA
