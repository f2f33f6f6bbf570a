#include "ir/classes/alu/fold/vec4_constant.h"

#include <bit>
#include <cstring>

namespace OXA {

std::optional<uint32_t> Vec4Constant::Uniform() const
{
    const uint32_t first = mask ? values[std::countr_zero(mask)] : 0;
    for (uint32_t c = 0; c < 4; ++c)
        if (Has(c) && values[c] != first)
            return std::nullopt;
    return first;
}

std::optional<uint32_t> Vec4Constant::Packed() const
{
    float floats[4];
    std::memcpy(floats, values.data(), sizeof floats);
    uint32_t packed;
    return PackVectorFloat4(floats, packed) ? std::optional(packed) : std::nullopt;
}

std::optional<Vec4Constant> FindSourceConstant(const CIRInstruction& ir, uint32_t source, uint8_t components,
                                               const CConstantRegisterTable& constants)
{
    // An element of 16 bits has its sign there, too.
    const IRDataType type =
        ir.opcode == IROpcode::Vec4F16ToF32 ? IRDataType::F16 : ir.GetSourceDataType(source);
    const SIRSource& operand = ir.Source(source);
    Vec4Constant result{components};
    for (uint32_t c = 0; c < 4; ++c) {
        if (!result.Has(c))
            continue;
        const auto value = FindSourceConstant(operand, type, SwizzleComponent(operand.swizzle, c), constants);
        if (!value)
            return std::nullopt;
        result.values[c] = value->value;
    }
    return result;
}

} // namespace OXA
