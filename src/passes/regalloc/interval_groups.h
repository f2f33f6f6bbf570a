// Groups of registers in code without branches, where a value is alive from one position to another.
#pragma once

#include "passes/regalloc/register_groups.h"

#include <limits>

namespace OXA {

class CIntervalGroups : public CRegisterGroupSet
{
public:
    // An instruction reads at one position and writes at the next: where an old value ends, the new one may
    // take its register.
    struct Interval
    {
        int32_t first = std::numeric_limits<int32_t>::max(); // nowhere
        int32_t last = std::numeric_limits<int32_t>::min();
    };

    using CRegisterGroupSet::CRegisterGroupSet;
    ErrorCode Initialize() override;

    // Of the values that share the register.
    Interval& IntervalOf(uint32_t reg) { return values_[classes.Find(reg)].alive; }
    const Interval& IntervalOf(uint32_t reg) const { return values_[classes.Find(reg)].alive; }
    bool IsUsed(uint32_t reg) const { return IntervalOf(reg).first <= IntervalOf(reg).last; }
    // The register is alive at this position, too. Whoever fills the intervals goes through the code in its
    // order.
    void Use(uint32_t reg, int32_t position);
    void Write(uint32_t reg, int32_t position);
    // The second register, just written, begins with the value of the first one, which may end there. If that
    // is all that it ever holds, both may be one although the first is still needed.
    void TakeOver(uint32_t old, uint32_t reg, bool isCopy);

    // A value that begins where another one ends meets it there, unless it takes that one over.
    bool Interferes(uint32_t a, uint32_t b) const override;
    void JoinGroups(uint32_t from, uint32_t into, uint32_t offset) override;

private:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    struct Value
    {
        Interval alive;
        int32_t lastWrite = std::numeric_limits<int32_t>::min();
        int32_t lastCopy = std::numeric_limits<int32_t>::min(); // to another register that became this one
        uint32_t heir = kNone;                                  // takes over what ends last here
        uint32_t original = kNone;                              // of a register that is nothing but a copy
    };

    bool IsHeir(uint32_t old, uint32_t reg) const;
    bool IsCopy(uint32_t old, uint32_t reg) const;

    Array<Value> values_; // by the register that stands for a class
};

} // namespace OXA
