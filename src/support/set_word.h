// 64 neighbouring members of a set of numbers.
#pragma once

#include <cstdint>

namespace OXA {

struct SetWord
{
    uint32_t index = 0; // the first number, by 64
    uint64_t bits = 0;

    bool operator==(const SetWord&) const = default;
};

} // namespace OXA
