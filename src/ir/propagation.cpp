#include "ir/propagation.h"

#include <algorithm>

namespace OXA {
namespace {

std::optional<SIRConstant> Evaluate(const SIRSource& source, IRDataType type, const SIRConstant* known)
{
    if (source.isImmediate)
        return SIRConstant{source.Immediate(), IsFloat(type), source.packing};
    if (!source.IsRegister() || !known)
        return std::nullopt;
    const std::optional<uint32_t> value = ModifyConstant(known->value, type, source.absolute, source.negate);
    if (!value)
        return std::nullopt;
    return SIRConstant{*value, known->isFloat, known->packing};
}

} // namespace

std::optional<SIRConstant> FindSourceConstant(const SIRSource& source, IRDataType type,
                                              const CConstantRegisterTable& constants)
{
    return Evaluate(source, type, constants.Find(source.reg));
}

std::optional<SIRConstant> FindSourceConstant(const SIRSource& source, IRDataType type, uint32_t component,
                                              const CConstantRegisterTable& constants)
{
    return Evaluate(source, type, constants.Find(source.reg, component));
}

bool SIRPropagation::KeepsDenormals(const CIRInstruction& instruction) const
{
    Packing lowest = Packing::Byte;
    for (const SIRSource& source : instruction.Sources())
        lowest = std::min(lowest, source.packing);
    for (const SIRDestination& destination : instruction.Destinations())
        lowest = std::min(lowest, destination.packing);
    return (lowest == Packing::Dword && keepsDenormals32) || (lowest == Packing::Word && keepsDenormals16);
}

} // namespace OXA
