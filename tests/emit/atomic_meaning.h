// What atomic operations make of the value in memory.
#pragma once

#include "native/message_codes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>

namespace OXA::TestTools {

inline uint32_t Apply(AtomicOperation operation, uint32_t old, uint32_t value, uint32_t second)
{
    const auto asSigned = [](uint32_t bits) { return static_cast<int32_t>(bits); };
    switch (operation) {
    case AtomicOperation::And:
        return old & value;
    case AtomicOperation::Or:
        return old | value;
    case AtomicOperation::Xor:
        return old ^ value;
    case AtomicOperation::Exchange:
        return value;
    case AtomicOperation::Increment:
        return old + 1;
    case AtomicOperation::Add:
        return old + value;
    case AtomicOperation::Subtract:
        return old - value;
    case AtomicOperation::MaximumSigned:
        return asSigned(old) > asSigned(value) ? old : value;
    case AtomicOperation::MinimumSigned:
        return asSigned(old) < asSigned(value) ? old : value;
    case AtomicOperation::MaximumUnsigned:
        return std::max(old, value);
    case AtomicOperation::MinimumUnsigned:
        return std::min(old, value);
    case AtomicOperation::CompareExchange:
        return old == value ? second : old;
    case AtomicOperation::PreDecrement:
        return old - 1;
    default:
        ADD_FAILURE() << "no meaning";
        return 0;
    }
}

inline uint32_t Apply(SecondAtomicOperation operation, uint32_t old, uint32_t value, uint32_t second)
{
    const float a = std::bit_cast<float>(old), b = std::bit_cast<float>(value);
    switch (operation) {
    case SecondAtomicOperation::Unnamed1:
        return a < b ? value : old;
    case SecondAtomicOperation::Unnamed2:
        return b < a ? value : old;
    case SecondAtomicOperation::CompareExchange:
        return a == b ? second : old;
    }
    ADD_FAILURE() << "no meaning";
    return 0;
}

} // namespace OXA::TestTools
