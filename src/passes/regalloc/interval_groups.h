// Groups of registers in code without branches, where a value is alive from one position to another.
#pragma once

#include "passes/regalloc/register_groups.h"

namespace OXA {

class CIntervalGroups : public CRegisterGroupSet
{
public:
    // An instruction reads at one position and writes at the next: where an old value ends, the new one may
    // take its register.
    struct Interval
    {
        int32_t first = 0;
        int32_t last = 0;
    };

    using CRegisterGroupSet::CRegisterGroupSet;
    ErrorCode Initialize() override;

    // Of the values that share the register.
    Interval& IntervalOf(uint32_t reg) { return intervals_[classes.Find(reg)]; }

    // A value that begins where another one ends meets it there.
    bool Interferes(uint32_t a, uint32_t b) const override;
    void JoinGroups(uint32_t from, uint32_t into, uint32_t offset) override;

private:
    Array<Interval> intervals_; // by the register that stands for a class
};

} // namespace OXA
