/*
 * Finds out which constants an instruction's source holds, and condenses them for use as
 * immediates. The vec4 path looks up each requested component through the swizzle and gives up at
 * the first unknown one. The scalar path looks up a single value, widens it through Extended and
 * stores it as component x. Both let TypeOf choose the type to read the source as.
 */
#include "ir/classes/alu/fold/vec4_constant.h"

#include "ir/type_codes.h"
#include "native/packing.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace OXA {
namespace {

// An element of 16 bits has its sign there, too.
IRDataType TypeOf(const CIRInstruction& ir, uint32_t source)
{
    const bool isHalf = ir.opcode == IROpcode::Vec4F16ToF32 || ir.opcode == IROpcode::ScalarF16ToF32;
    return isHalf ? IRDataType::F16 : ir.GetSourceDataType(source);
}

// A narrow value as 32 bits: extended as its type says.
uint32_t Extended(uint32_t value, IRDataType type, Packing packing)
{
    // A float in a word keeps only the precision of a half, so it is rounded to one and expanded
    // again.
    if (type == IRDataType::F32)
        return packing == Packing::Word ? HalfToFloat(NearestHalf(value)) : value;
    return ExtendConstant(value, type, packing);
}

} // namespace

std::optional<uint32_t> Vec4Constant::Uniform() const
{
    // An empty mask has no first component to index, so the answer is 0.
    const uint32_t first = mask ? values[std::countr_zero(mask)] : 0;
    for (uint32_t c = 0; c < 4; ++c)
        if (Has(c) && values[c] != first)
            return std::nullopt;
    return first;
}

std::optional<uint32_t> Vec4Constant::Packed() const
{
    float floats[4];
    // Components outside the mask take part as 0.0.
    std::memcpy(floats, values.data(), sizeof floats);
    uint32_t packed;
    return PackVectorFloat4(floats, packed) ? std::optional(packed) : std::nullopt;
}

std::optional<Vec4Constant> FindSourceConstant(const CIRInstruction& ir, uint32_t source, uint8_t components,
                                               const CConstantRegisterTable& constants)
{
    const IRDataType type = TypeOf(ir, source);
    const SIRSource& operand = ir.Source(source);
    Vec4Constant result{components};
    for (uint32_t c = 0; c < 4; ++c) {
        if (!result.Has(c))
            continue;
        // The swizzle picks what is read; the result stays under the instruction's own component
        // c.
        const auto value = FindSourceConstant(operand, type, SwizzleComponent(operand.swizzle, c), constants);
        if (!value)
            return std::nullopt;
        result.values[c] = value->value;
    }
    return result;
}

std::optional<Vec4Constant> FindScalarConstant(const CIRInstruction& ir, uint32_t source,
                                               const CConstantRegisterTable& constants)
{
    const SIRSource& operand = ir.Source(source);
    if (operand.IsRegister() && !constants.Find(operand.reg))
        return std::nullopt;
    const IRDataType type = TypeOf(ir, source);
    const std::optional<SIRConstant> constant = FindSourceConstant(operand, type, constants);
    // A component has room for 32 bits only.
    if (!constant || Is64Bit(type))
        return std::nullopt;
    // Who reads the bits of a float gets all 32 of them, whatever its precision.
    const bool readsBitsOfFloat = operand.IsRegister() && constant->isFloat && !IsFloat(type);
    const bool isWhole =
        operand.IsRegister() && operand.HasModifier() && !IsFloat(type) && !constant->isFloat;
    // Such an integer skips the extension below.
    if (isWhole)
        return Vec4Constant{1, {constant->value}};
    const uint32_t value =
        readsBitsOfFloat ? Extended(constant->value, IRDataType::F32, operand.packing) : constant->value;
    // A float's packing was already used up one step earlier, so Dword keeps it from being applied
    // twice.
    return Vec4Constant{1, {Extended(value, type, readsBitsOfFloat ? Packing::Dword : operand.packing)}};
}

} // namespace OXA
