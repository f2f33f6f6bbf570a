/*
 * Works out the value of a source whose register holds a known constant, and can write it into the
 * instruction. Both forms of FindSourceConstant look the register up and leave the rest to
 * Evaluate, which picks the part that is read and then applies absolute and negate. FoldSource
 * turns the operand into an immediate with that value, and Copy hands known constants on to
 * another register.
 */
#include "ir/values/folding.h"

#include "ir/type_codes.h"

#include <algorithm>

namespace OXA {
namespace {

std::optional<SIRConstant> Evaluate(const SIRSource& source, IRDataType type, const SIRConstant* known)
{
    if (source.isImmediate)
        return SIRConstant{source.Immediate(), IsFloat(type), source.packing};
    if (!source.IsRegister() || !known || (source.elementScaled && (IsFloat(type) || known->isFloat)))
        return std::nullopt;
    // A whole float has bits like any integer, of which readers may take the lowest ones. One of 16 bits may
    // still become whole, and is so for them.
    const bool isFloat = known->isFloat && (IsFloat(type) || known->packing != Packing::Dword);
    // A byte or a word of the dword.
    const uint32_t partBits = 8 * GetDataTypeBytes(type);
    // For a 16-bit type partBits is 16, so element 1 of 0xAAAABBBB is shifted down to 0xAAAA. The
    // remainder keeps the shift below 32: element 2 gives 0 and reads the low part again.
    uint32_t read = source.elementScaled ? known->value >> partBits * source.element % 32 : known->value;
    // A short integer gets its sign before an instruction changes that.
    IRDataType modifiedType = type;
    if (source.HasModifier() && !IsFloat(type) && !isFloat && source.packing != Packing::Dword) {
        read = ExtendConstant(read, type, source.packing);
        if (IsSigned(type))
            modifiedType = source.packing == Packing::Word ? IRDataType::S16 : IRDataType::S8;
    }
    const std::optional<uint32_t> value = ModifyConstant(read, modifiedType, source.absolute, source.negate);
    if (!value)
        return std::nullopt;
    return SIRConstant{*value, isFloat, known->packing};
}

} // namespace

ErrorCode CConstantRegisterTable::Copy(uint32_t reg, const SIRDestination& destination)
{
    ErrorCode status = ErrorCode::Success;
    for (uint32_t component = 0; component <= kWhole && Ok(status) && KnowsAnyOf(reg); ++component)
        if (const SIRConstant* known = Find(reg, component))
            status = Insert(destination.reg, component, ConvertConstantForDestination(destination, *known));
    return status;
}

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

void FoldSource(CIRInstruction& ir, uint32_t source, SIRFolding& folding)
{
    const SIRSource& operand = ir.Source(source);
    if (!operand.IsRegister())
        return;
    const auto constant = FindSourceConstant(operand, ir.GetSourceDataType(source), folding.constants);
    // Evaluate passes on the packing under which the constant is known, so one known as a dword is
    // not folded into an operand that reads a word.
    if (!constant || constant->packing != operand.packing)
        return;
    ir.SetSourceImmediate(source, constant->value, folding.chains);
    if (!IsFloat(ir.GetSourceDataType(source)))
        ir.Source(source).packing = Packing::Dword; // it has all its bits
    ++folding.changes;
}

bool SIRFolding::KeepsDenormals(const CIRInstruction& instruction) const
{
    // The lowest packing in the order of the enum decides, over sources and destinations together.
    // Where all are Byte, neither setting applies and the answer is false.
    Packing lowest = Packing::Byte;
    for (const SIRSource& source : instruction.Sources())
        lowest = std::min(lowest, source.packing);
    for (const SIRDestination& destination : instruction.Destinations())
        lowest = std::min(lowest, destination.packing);
    return (lowest == Packing::Dword && keepsDenormals32) || (lowest == Packing::Word && keepsDenormals16);
}

} // namespace OXA
