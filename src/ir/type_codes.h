// Comparisons and data types, and how the languages of this system translate them into each other.
#pragma once

#include "ir/operand.h"
#include "native/opcodes.h"

#include <iterator>

namespace OXA {

// The IL and the IR share these numbers.
enum class Comparison : uint8_t
{
    None = 0,
    Greater = 1,
    Equal = 2,
    GreaterEqual = 3,
    Less = 4,
    NotEqual = 5,
    LessEqual = 6,
    Unnamed7 = 7, // known to native instructions only
};

constexpr ConditionModifier ToNativeConditionModifier(Comparison comparison)
{
    constexpr ConditionModifier kModifiers[] = {
        ConditionModifier::None,         ConditionModifier::Greater,   ConditionModifier::Equal,
        ConditionModifier::GreaterEqual, ConditionModifier::Less,      ConditionModifier::NotEqual,
        ConditionModifier::LessEqual,    ConditionModifier::Unnamed10,
    };
    const auto index = static_cast<uint8_t>(comparison);
    return index < std::size(kModifiers) ? kModifiers[index] : ConditionModifier::None;
}

constexpr bool AsksForEquality(Comparison comparison)
{
    return comparison == Comparison::Equal || comparison == Comparison::NotEqual;
}

// The condition that holds when the given one doesn't; anything but a comparison of two values
// counts as NotEqual.
constexpr Comparison NegateComparison(Comparison comparison)
{
    const bool comparesValues = comparison >= Comparison::Greater && comparison <= Comparison::LessEqual;
    return comparesValues ? static_cast<Comparison>(7 - static_cast<uint8_t>(comparison)) : Comparison::Equal;
}

// The condition that holds when the two compared operands change places.
constexpr Comparison SwapComparisonOperands(Comparison comparison)
{
    switch (comparison) {
    case Comparison::Greater:
        return Comparison::Less;
    case Comparison::Less:
        return Comparison::Greater;
    case Comparison::GreaterEqual:
        return Comparison::LessEqual;
    case Comparison::LessEqual:
        return Comparison::GreaterEqual;
    default:
        return comparison;
    }
}

// With a NaN only NotEqual holds.
template <class Value>
constexpr bool EvaluateComparison(Value a, Value b, Comparison comparison)
{
    switch (comparison) {
    case Comparison::Greater:
        return a > b;
    case Comparison::Equal:
        return a == b;
    case Comparison::GreaterEqual:
        return a >= b;
    case Comparison::Less:
        return a < b;
    case Comparison::NotEqual:
        return a != b;
    case Comparison::LessEqual:
        return a <= b;
    default:
        return false;
    }
}

enum class DataTypeClass : uint8_t
{
    Float = 0,
    Signed = 1,
    Unsigned = 2,
    Untyped = 3,
};

constexpr DataTypeClass GetDataTypeClass(IRDataType type)
{
    return type == IRDataType::None ? DataTypeClass::Untyped
                                    : static_cast<DataTypeClass>(static_cast<uint8_t>(type) >> 2 & 3);
}

constexpr uint32_t GetDataTypeBytes(IRDataType type)
{
    return type == IRDataType::None ? 4 : 1u << (static_cast<uint8_t>(type) & 3);
}

constexpr NativeType ToNativeType(IRDataType type)
{
    constexpr NativeType kTypes[] = {
        NativeType::U32, NativeType::F16, NativeType::F32, NativeType::F64, //
        NativeType::S8,  NativeType::S16, NativeType::S32, NativeType::S64, //
        NativeType::U8,  NativeType::U16, NativeType::U32, NativeType::U64, //
        NativeType::U8,  NativeType::U16, NativeType::U32, NativeType::U64, //
    };
    return kTypes[static_cast<uint8_t>(type) & 15];
}

// The one type that all uses of a value agree on. An untyped use leaves the class to the others;
// after a conflict there is no type any more.
struct MergedDataType
{
    IRDataType type = IRDataType::None;
    bool conflict = false;

    constexpr void Merge(IRDataType other)
    {
        if (other == type || conflict)
            return;
        const bool sameSize = GetDataTypeBytes(type) == GetDataTypeBytes(other);
        if (type == IRDataType::None || (sameSize && GetDataTypeClass(type) == DataTypeClass::Untyped))
            type = other;
        else if (!sameSize || GetDataTypeClass(other) != DataTypeClass::Untyped)
            // Whatever they are, values of 64 bits must stay known as such: they lie in registers otherwise.
            *this = {sameSize && GetDataTypeBytes(type) == 8 ? IRDataType::Bits64 : IRDataType::None, true};
    }
};

} // namespace OXA
