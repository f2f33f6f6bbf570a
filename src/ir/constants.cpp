#include "ir/constants.h"

#include "ir/type_codes.h"
#include "ir/values/value_fold.h"
#include "native/packing.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>

namespace OXA {
namespace {

constexpr uint32_t kSign = 0x80000000;
constexpr uint32_t kHalfSign = 0x8000;
constexpr uint32_t kInfinity = 0x7F800000;
constexpr uint32_t kNan = 0x7FFFFFFF;

bool IsNan(uint32_t bits) { return (bits & ~kSign) > kInfinity; }

uint32_t Flush(IRDataType type, uint32_t value)
{
    return IsFloat(type) ? std::bit_cast<uint32_t>(FlushDenormal(std::bit_cast<float>(value), false)) : value;
}

// Keeps what fits into a narrow integer: the nearest value when saturating, else the low bits.
uint32_t NarrowSigned(uint32_t value, int32_t limit, bool saturate)
{
    if (saturate)
        return static_cast<uint32_t>(std::clamp(static_cast<int32_t>(value), -limit - 1, limit));
    return value & (2 * static_cast<uint32_t>(limit) + 1);
}

uint32_t NarrowUnsigned(uint32_t value, uint32_t limit, bool saturate)
{
    return saturate ? std::min(value, limit) : value & limit;
}

uint32_t Narrow(uint32_t value, const SIRDestination& destination)
{
    const bool isWord = destination.packing == Packing::Word;
    switch (destination.type) {
    case IRDataType::S32:
        return NarrowSigned(value, isWord ? 0x7FFF : 0x7F, destination.saturate);
    case IRDataType::U32:
        return NarrowUnsigned(value, isWord ? 0xFFFF : 0xFF, destination.saturate);
    case IRDataType::F32:
        if (!destination.halfPrecision)
            return value;
        return IsNan(value) ? kNan : HalfToFloat(NearestHalf(value));
    default:
        return value;
    }
}

} // namespace

SIRConstant ConvertConstantForDestination(const SIRDestination& destination, SIRConstant constant)
{
    const bool toFloat = IsFloat(destination.type);
    if (constant.isFloat != toFloat && constant.packing == Packing::Word) {
        if (toFloat)
            constant.value = HalfToFloat(static_cast<uint16_t>(constant.value));
        else
            constant.value = NearestHalf(constant.value);
    }
    constant.isFloat = toFloat;
    if (destination.saturate && destination.type == IRDataType::F32)
        constant.value = std::bit_cast<uint32_t>(SaturateFloat(std::bit_cast<float>(constant.value)));
    const bool isNarrow = destination.packing == Packing::Word || destination.packing == Packing::Byte;
    if (isNarrow && (destination.halfPrecision || destination.saturate))
        constant.value = Narrow(constant.value, destination);
    constant.packing = std::max(constant.packing, destination.packing);
    return constant;
}

bool CompareConstants(IRDataType type, uint32_t a, uint32_t b, Comparison comparison)
{
    if (IsFloat(type))
        return EvaluateComparison(std::bit_cast<float>(a), std::bit_cast<float>(b), comparison);
    if (IsSigned(type))
        return EvaluateComparison(static_cast<int32_t>(a), static_cast<int32_t>(b), comparison);
    return EvaluateComparison(a, b, comparison);
}

std::optional<bool> DecideComparison(IRDataType type, uint32_t a, uint32_t b, Comparison comparison)
{
    const bool holds = CompareConstants(type, a, b, comparison);
    return holds == CompareConstants(type, Flush(type, a), Flush(type, b), comparison) ? std::optional(holds)
                                                                                       : std::nullopt;
}

uint32_t ExtendConstant(uint32_t value, IRDataType type, Packing packing)
{
    const uint32_t packedBytes = packing == Packing::Dword ? 4 : packing == Packing::Word ? 2 : 1;
    const uint32_t above = 32 - 8 * std::min({GetDataTypeBytes(type), packedBytes, 4u});
    return IsSigned(type) ? static_cast<uint32_t>(static_cast<int32_t>(value << above) >> above)
                          : value << above >> above;
}

std::optional<uint32_t> ModifyConstant(uint32_t value, IRDataType type, bool absolute, bool negate)
{
    if (type == IRDataType::F32 && (absolute || negate) && Flush(type, value) != value)
        return std::nullopt;
    if (type == IRDataType::U32 || type == IRDataType::U64)
        return negate ? std::nullopt : std::optional(value);
    if (type == IRDataType::F32 || type == IRDataType::F16) {
        const uint32_t sign = type == IRDataType::F16 ? kHalfSign : kSign;
        return (absolute ? value & ~sign : value) ^ (negate ? sign : 0);
    }
    if (!absolute && !negate)
        return value;
    const uint32_t above = 32 - 8 * std::min(GetDataTypeBytes(type), 4u);
    const int32_t number = static_cast<int32_t>(value << above) >> above;
    // The lowest integer has no opposite: what an instruction makes of it depends on its width.
    if (static_cast<uint32_t>(number) << above == kSign)
        return std::nullopt;
    const uint32_t size = absolute ? std::abs(number) : number;
    return negate ? -size : size;
}

uint32_t HalfToFloat(uint16_t half)
{
    const uint32_t sign = (half & 0x8000u) << 16;
    const uint32_t exponent = half >> 10 & 31;
    const uint32_t fraction = half & 0x3FF;
    if (exponent == 31)
        return sign | kInfinity | fraction << 13;
    if (exponent != 0)
        return sign | (exponent + 112) << 23 | fraction << 13;
    // A denormal is its fraction times 2^-24, which a float holds as a normal number.
    return sign | std::bit_cast<uint32_t>(std::ldexp(static_cast<float>(fraction), -24));
}

bool FitsHalf(uint32_t value) { return HalfToFloat(FloatBitsToHalf(value)) == value; }

float SaturateFloat(float value) { return value > 0 ? std::min(value, 1.0f) : 0.0f; }

} // namespace OXA
