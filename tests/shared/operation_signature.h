// Reads from a function's type what an operation's operands are, so that a row of the table of meanings is
// just a function. Parameters in the order of the sources:
//
//     float, int16_t, Half ...   the source's value in the channel
//     Among<U, kCounts>          the same, where only some values are interesting
//     All<U>                     the source's values in all channels
//     Constant<kShifts>          an immediate
//
// and anywhere among them: Flag, Comparison, Element (the channel's index) and const OperationRun&.
// Results: a number; Exact where the integer may saturate; Truth of a compare; WithFlag; a pair where there
// are two destinations; Whole where every element of a register is written, whatever the channels.
#pragma once

#include "shared/operation_meanings.h"

#include <bit>
#include <cmath>
#include <limits>
#include <type_traits>
#include <utility>

namespace OXA::TestTools {

struct Half
{
    uint16_t bits;
};
inline double ToDouble(Half half) { return static_cast<double>(FromBits(half.bits, Type::F16).real); }
inline Half ToHalf(double value, Rounding rounding = Rounding::Even)
{
    return {static_cast<uint16_t>(RoundToBits(value, Type::F16, rounding))};
}

// --- Types and values.

template <class T>
constexpr IRDataType DataTypeOf()
{
    if constexpr (std::is_same_v<T, Half>)
        return IRDataType::F16;
    else if constexpr (std::is_floating_point_v<T>)
        return sizeof(T) == 8 ? IRDataType::F64 : IRDataType::F32;
    else {
        constexpr auto first = std::is_signed_v<T> ? IRDataType::S8 : IRDataType::U8;
        return static_cast<IRDataType>(static_cast<uint32_t>(first) + std::countr_zero(sizeof(T)));
    }
}

template <class T>
using BitsOf = std::conditional_t<
    sizeof(T) == 8, uint64_t,
    std::conditional_t<sizeof(T) == 4, uint32_t, std::conditional_t<sizeof(T) == 2, uint16_t, uint8_t>>>;

template <class T>
T FromRaw(uint64_t raw)
{
    return std::bit_cast<T>(static_cast<BitsOf<T>>(raw));
}
template <class T>
uint64_t ToRaw(T value)
{
    return std::bit_cast<BitsOf<T>>(value);
}

template <class T, class... Values>
constexpr std::array<uint64_t, sizeof...(Values)> RawValues(Values... values)
{
    return {std::bit_cast<BitsOf<T>>(static_cast<T>(values))...};
}

constexpr float kInfinite = std::numeric_limits<float>::infinity();
constexpr float kNoNumber = std::numeric_limits<float>::quiet_NaN();
// Both zeros, ties, the limits of integers, a denormal, the largest number, and what is none.
inline constexpr auto kAnyFloat = RawValues<float>(
    1, 0, -0.0f, -1, 0.5f, -1.5f, 2.5f, 3.75f, -7.3f, 127.9f, -129, 255.5f, 32768, -40000, 65536.5f,
    2147483648.0f, -3e9f, 5e9f, 1e20f, -1e-20f, 1e-40f, 3.4028235e38f, kInfinite, -kInfinite, kNoNumber);
inline constexpr auto kAnyDouble =
    RawValues<double>(1, 0, -0.0, -1, 0.1, -1.5, 2.5, 100.7, -7.3, 2147483647.5, -2147483649.0, 4294967295.0,
                      1e15, -1e19, 2e19, 1e-300, 1e300, kInfinite, -kInfinite, kNoNumber);
inline constexpr auto kAnyHalf =
    std::to_array<uint64_t>({0x3C00, 0, 0x8000, 0xBC00, 0x3555, 0x4248, 0xC500, 0x7BFF, 0x0001, 0x83FF,
                             0x0400, 0x7C00, 0xFC00, 0x7E00});
// The limits of all integer types, in this place or that of narrower ones.
inline constexpr auto kAnyInteger = std::to_array<uint64_t>(
    {1,          0,          2,          3,          100,        0x7F,      0x80,
     0xFF,       0x100,      0x7FFF,     0x8000,     0xFFFF,     0x10000,   0x12345678,
     0x7FFFFFFF, 0x80000000, 0x80000001, 0xFFFF8000, 0xFFFFFF80, 0xFFFFFFFF});
inline constexpr auto kAnyLong =
    std::to_array<uint64_t>({1, 0, 2, 100, 0x80, 0x7FFF, 0xFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF,
                             0x100000000, 0x123456789ABCDEF0, 0x7FFFFFFFFFFFFFFF, 0x8000000000000000,
                             0xFFFFFFFF00000000, 0xFFFFFFFF80000000, 0xFFFFFFFFFFFFFF80, ~uint64_t{0}});

template <class T>
constexpr std::span<const uint64_t> AnyValue()
{
    if constexpr (std::is_same_v<T, Half>)
        return kAnyHalf;
    else if constexpr (std::is_floating_point_v<T>)
        return sizeof(T) == 8 ? std::span<const uint64_t>(kAnyDouble) : kAnyFloat;
    else
        return sizeof(T) == 8 ? std::span<const uint64_t>(kAnyLong) : kAnyInteger;
}
template <class T>
inline constexpr std::span<const uint64_t> kAnyValue = AnyValue<T>();

// --- Parameters.

struct Flag
{
    bool value;
    operator bool() const { return value; }
};
struct Element
{
    uint32_t value;
    operator uint32_t() const { return value; }
};
template <class T, const auto& kValues>
struct Among
{
    T value;
    operator T() const { return value; }
};
template <class T, Extent kExtent = Extent::Channels, const auto& kValues = kAnyValue<T>>
struct All
{
    const std::array<uint64_t, OperationRun::kMostElements>& values;
    T operator[](uint32_t element) const { return FromRaw<T>(values[element]); }
};
template <const auto& kValues>
struct Constant
{
    uint32_t value;
    operator uint32_t() const { return value; }
};

// What a parameter says about the operation, and where its argument comes from.
template <class T>
struct Parameter
{
    static constexpr bool kIsSource = true;
    static constexpr OperandMeaning Operand() { return {.type = DataTypeOf<T>(), .values = kAnyValue<T>}; }
    static T Read(const OperationRun& run, uint32_t source, uint32_t element)
    {
        return FromRaw<T>(run.sources[source][element]);
    }
};
template <class T, const auto& kValues>
struct Parameter<Among<T, kValues>> : Parameter<T>
{
    static constexpr OperandMeaning Operand() { return {.type = DataTypeOf<T>(), .values = kValues}; }
    static Among<T, kValues> Read(const OperationRun& run, uint32_t source, uint32_t element)
    {
        return {Parameter<T>::Read(run, source, element)};
    }
};
template <class T, Extent kExtent, const auto& kValues>
struct Parameter<All<T, kExtent, kValues>> : Parameter<T>
{
    static constexpr OperandMeaning Operand()
    {
        return {.type = DataTypeOf<T>(), .extent = kExtent, .isShared = true, .values = kValues};
    }
    static All<T, kExtent, kValues> Read(const OperationRun& run, uint32_t source, uint32_t)
    {
        return {run.sources[source]};
    }
};
template <const auto& kValues>
struct Parameter<Constant<kValues>> : Parameter<uint32_t>
{
    static constexpr OperandMeaning Operand()
    {
        return {.type = IRDataType::U32, .isImmediate = true, .values = kValues};
    }
    static Constant<kValues> Read(const OperationRun& run, uint32_t source, uint32_t)
    {
        return {static_cast<uint32_t>(run.sources[source][0])};
    }
};

struct NoSource
{
    static constexpr bool kIsSource = false;
};
template <>
struct Parameter<Flag> : NoSource
{
    static Flag Read(const OperationRun& run, uint32_t, uint32_t element)
    {
        return {(run.flags >> element & 1) != 0};
    }
};
template <>
struct Parameter<Element> : NoSource
{
    static Element Read(const OperationRun&, uint32_t, uint32_t element) { return {element}; }
};
template <>
struct Parameter<Comparison> : NoSource
{
    static Comparison Read(const OperationRun& run, uint32_t, uint32_t) { return run.comparison; }
};
template <>
struct Parameter<const OperationRun&> : NoSource
{
    static const OperationRun& Read(const OperationRun& run, uint32_t, uint32_t) { return run; }
};

// --- Results.

template <class T>
struct Exact
{
    Integer value;
};
struct Truth
{
    bool holds;
};
template <class T>
struct WithFlag
{
    T value;
    bool flag;
};
// A sum of rounded numbers.
struct Sum
{
    double value;
    double largestSummand;
};
template <class T>
struct Whole
{
    T value;
};

template <class T>
struct ResultOf
{
    static constexpr bool kSaturates = IsFloat(DataTypeOf<T>());
    static void Describe(OperationMeaning& meaning)
    {
        meaning.results.push_back({.type = DataTypeOf<T>(), .saturates = kSaturates});
    }
    static void Put(OperationResult& result, uint32_t index, T value, bool saturate)
    {
        if (kSaturates && saturate) {
            if constexpr (std::is_same_v<T, Half>)
                value = ToDouble(value) > 0 ? ToHalf(std::fmin(ToDouble(value), 1)) : Half{0};
            else
                value = value > 0 ? std::fmin(value, T{1}) : T{0};
        }
        result.values[index] = ToRaw(value);
    }
};
template <class T>
struct ResultOf<Exact<T>>
{
    static void Describe(OperationMeaning& meaning)
    {
        meaning.results.push_back({.type = DataTypeOf<T>(), .saturates = true});
    }
    static void Put(OperationResult& result, uint32_t index, Exact<T> exact, bool saturate)
    {
        using Limits = std::numeric_limits<T>;
        if (saturate)
            exact.value = std::clamp<Integer>(exact.value, Limits::min(), Limits::max());
        result.values[index] = ToRaw(static_cast<T>(exact.value));
    }
};
template <>
struct ResultOf<Truth>
{
    static void Describe(OperationMeaning& meaning)
    {
        meaning.results.push_back({.type = IRDataType::U32});
        meaning.writesFlag = true;
    }
    static void Put(OperationResult& result, uint32_t index, Truth truth, bool)
    {
        result.values[index] = truth.holds ? ~0u : 0;
        result.flag = truth.holds;
    }
};
template <class T>
struct ResultOf<WithFlag<T>>
{
    static void Describe(OperationMeaning& meaning)
    {
        meaning.results.push_back({.type = DataTypeOf<T>()});
        meaning.writesFlag = true;
    }
    static void Put(OperationResult& result, uint32_t index, const WithFlag<T>& both, bool)
    {
        result.values[index] = ToRaw(both.value);
        result.flag = both.flag;
    }
};
template <>
struct ResultOf<Sum> : ResultOf<float>
{
    static void Put(OperationResult& result, uint32_t index, Sum sum, bool saturate)
    {
        ResultOf<float>::Put(result, index, static_cast<float>(sum.value), saturate);
        result.summand = std::fabs(sum.largestSummand);
    }
};
template <class A, class B>
struct ResultOf<std::pair<A, B>>
{
    static void Describe(OperationMeaning& meaning)
    {
        ResultOf<A>::Describe(meaning);
        ResultOf<B>::Describe(meaning);
    }
    static void Put(OperationResult& result, uint32_t, const std::pair<A, B>& both, bool saturate)
    {
        ResultOf<A>::Put(result, 0, both.first, saturate);
        ResultOf<B>::Put(result, 1, both.second, saturate);
    }
};
template <class T>
struct ResultOf<Whole<T>>
{
    static void Describe(OperationMeaning& meaning)
    {
        meaning.results.push_back({.type = DataTypeOf<T>(), .extent = Extent::Register});
    }
    static void Put(OperationResult& result, uint32_t index, Whole<T> whole, bool)
    {
        result.values[index] = ToRaw(whole.value);
    }
};

// --- The function as a whole.

template <class Result, class... Parameters, class Function>
OperationMeaning MeaningBySignature(Function function)
{
    OperationMeaning meaning;
    const auto describe = [&]<class P>(P*) {
        if constexpr (P::kIsSource)
            meaning.sources.push_back(P::Operand());
    };
    (describe(static_cast<Parameter<Parameters>*>(nullptr)), ...);
    meaning.readsFlag = (std::is_same_v<Parameters, Flag> || ...);
    meaning.compares = (std::is_same_v<Parameters, Comparison> || ...);
    ResultOf<Result>::Describe(meaning);

    // The source that each parameter stands for: as many as there are sources before it.
    static constexpr auto kSources = [] {
        std::array<uint32_t, sizeof...(Parameters) + 1> sources{};
        uint32_t parameter = 0;
        ((sources[parameter + 1] = sources[parameter] + Parameter<Parameters>::kIsSource, ++parameter), ...);
        return sources;
    }();
    meaning.compute = [function](const OperationRun& run, uint32_t element) {
        OperationResult result;
        const auto call = [&]<size_t... kIndex>(std::index_sequence<kIndex...>)
        {
            return function(Parameter<Parameters>::Read(run, kSources[kIndex], element)...);
        };
        ResultOf<Result>::Put(result, 0, call(std::index_sequence_for<Parameters...>()), run.saturate);
        return result;
    };
    return meaning;
}

template <class Result, class... Parameters>
OperationMeaning MeaningFrom(Result (*function)(Parameters...))
{
    return MeaningBySignature<Result, Parameters...>(function);
}
template <class Function>
OperationMeaning MeaningFrom(Function function)
{
    return [&]<class Result, class... Parameters>(Result (Function::*)(Parameters...) const) {
        return MeaningBySignature<Result, Parameters...>(function);
    }(&Function::operator());
}

} // namespace OXA::TestTools
