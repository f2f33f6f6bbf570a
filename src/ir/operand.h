// Operands of IR instructions: eight bytes each, copied by value.
#pragma once

#include "native/packing.h"

#include <cstdint>
#include <type_traits>

namespace OXA {

// Bits 0-1 are the element size, bits 2-3 the class.
enum class IRDataType : uint8_t
{
    None = 0, // untyped; reads as 32 bits
    F16 = 1,
    F32 = 2,
    F64 = 3,
    S8 = 4,
    S16 = 5,
    S32 = 6,
    S64 = 7,
    U8 = 8,
    U16 = 9,
    U32 = 10,
    U64 = 11,
    Bits8 = 12,
    Bits16 = 13,
    Bits32 = 14,
    Bits64 = 15,
};

constexpr bool IsFloat(IRDataType type) { return type >= IRDataType::F16 && type <= IRDataType::F64; }
constexpr bool IsSigned(IRDataType type) { return type >= IRDataType::S8 && type <= IRDataType::S64; }
constexpr bool IsUnsigned(IRDataType type) { return type >= IRDataType::U8 && type <= IRDataType::U64; }
constexpr bool Is64Bit(IRDataType type) { return (static_cast<uint8_t>(type) & 3) == 3; }

constexpr uint8_t kAllComponents = 0xF;
constexpr uint8_t kIdentitySwizzle = 0xE4;
// One component for all four.
constexpr uint8_t ReplicateSwizzle(uint32_t component)
{
    return static_cast<uint8_t>((component & 3) * 0x55);
}
constexpr uint32_t SwizzleComponent(uint8_t swizzle, uint32_t component)
{
    return (swizzle >> (2 * component)) & 3;
}

// What sources and destinations share.
struct SIROperand
{
    uint32_t reg = 0;        // IR register number; the value when a source is an immediate
    uint8_t span = 0;        // number of consecutive registers covered; 0: no register
    uint8_t element : 5 = 0; // first element within the register
    bool halfStride : 1 = false;
    Packing packing : 2 = Packing::Dword;

    // Only register operands take part in definition-use chains and register sets.
    bool IsRegister() const { return span != 0; }
    bool IsRegister(uint32_t number) const { return span != 0 && reg == number; }
    bool Covers(uint32_t number) const { return number - reg < span; }
    bool IsPacked() const { return packing != Packing::Dword; } // holds values of 8 or 16 bits
    bool operator==(const SIROperand&) const = default;
};

struct SIRSource : SIROperand
{
    uint8_t swizzle = kIdentitySwizzle; // 2 bits a component; a tied source keeps its component mask here
    bool elementSelected : 1 = false;   // one element, broadcast to all channels
    bool quadReplicated : 1 = false;    // four elements, repeated across the channels
    bool absolute : 1 = false;
    bool negate : 1 = false;
    bool isImmediate : 1 = false;
    bool elementScaled : 1 = false; // the element counts in units of the stride already
    bool readUnsigned : 1 = false;  // a packed element of a signed type extends with zeros all the same
    bool isUnused : 1 = false;      // whoever compares all bits at once finds none unset

    uint32_t Immediate() const { return reg; }
    uint8_t TiedMask() const { return swizzle; }
    bool HasModifier() const { return absolute || negate; }
    bool operator==(const SIRSource&) const = default;
    // Packing and type bits stay: they say how the value is stored.
    constexpr void MakeImmediate(uint32_t value)
    {
        reg = value;
        span = 0;
        absolute = negate = false;
        isImmediate = true;
    }
};
static_assert(sizeof(SIRSource) == 8 && std::has_unique_object_representations_v<SIRSource>);

constexpr SIRSource ImmediateSource(uint32_t value)
{
    SIRSource source;
    source.MakeImmediate(value);
    return source;
}

struct SIRDestination : SIROperand
{
    uint8_t writeMask : 4 = kAllComponents;
    IRDataType type : 4 = IRDataType::None;
    bool saturate : 1 = false;
    bool halfPrecision : 1 = false; // with a packed element the value is a 16-bit float

    bool operator==(const SIRDestination&) const = default;
    // The same, but for the register.
    bool WritesLike(const SIRDestination& other) const
    {
        SIRDestination there = *this;
        there.reg = other.reg;
        return there == other;
    }
};
static_assert(sizeof(SIRDestination) == 8);

} // namespace OXA
