// Registers that will share a place, and the number that each class gets.
#pragma once

#include "support/union_find.h"

namespace OXA {

class CRegisterClasses : public UnionFind
{
public:
    // Every register is a class of its own, numbered 0.
    ErrorCode Initialize(uint32_t registers)
    {
        numbers_.Clear();
        return Ok(numbers_.Resize(registers)) ? UnionFind::Initialize(registers) : ErrorCode::OutOfMemory;
    }

    uint32_t Size() const { return numbers_.Size(); }
    // Merging keeps the number of the class that takes the other one in.
    uint32_t NumberOf(uint32_t reg) const { return numbers_.Get(Find(reg)); }
    void SetNumber(uint32_t reg, uint32_t number) { numbers_[Find(reg)] = number; }

private:
    Array<uint32_t> numbers_;
};

} // namespace OXA
