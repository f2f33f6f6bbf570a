// Temporaries of random programs that have no value until some branch, round or call gives them one.
#pragma once

#include "shared/draws.h"
#include "shared/kept_values.h"

namespace OXA::TestTools {

constexpr uint32_t kFirstKept = 32;  // of the registers for what programs keep for another round or call
constexpr uint32_t kFirstMany = 100; // from there on, for ManyValues

class RegistersWithoutValue
{
public:
    RegistersWithoutValue() = default;
    // Those for what programs keep, and some others: a bit for each number.
    explicit RegistersWithoutValue(uint32_t others) : hasAny_(true), others_(others) {}
    // In half of the programs, others are some of those that operations compute with.
    static RegistersWithoutValue Of(uint32_t seed)
    {
        constexpr uint32_t kAll = 1 << 10;
        Draws random(seed);
        return RegistersWithoutValue(random.Chance() ? random.Below(kAll) & random.Below(kAll) : 0);
    }

    bool HasAny() const { return hasAny_; }
    bool Holds(uint32_t number) const
    {
        return hasAny_ && (IsKept(number) || (number < 32 && (others_ >> number & 1) != 0));
    }
    static bool IsKept(uint32_t number)
    {
        return number - kFirstKept < KeptValues::kRegisters || number >= kFirstMany;
    }

private:
    bool hasAny_ = false;
    uint32_t others_ = 0;
};

} // namespace OXA::TestTools
