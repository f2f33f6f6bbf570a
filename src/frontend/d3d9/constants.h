// Constants that a program defines itself.
#pragma once

#include "direct3d9.h"
#include "frontend/d3d9/reader.h"
#include "support/arrays.h"

#include <bitset>

namespace OXA::Tokens {

enum class ConstantType : uint8_t
{
    Float,
    Integer,
    Bool,
};
constexpr uint32_t kConstantTypes = 3;
constexpr uint32_t kConstantsOfType[kConstantTypes] = {256, 16, 16};

class DefinedConstants
{
public:
    // For registers that don't exist, nothing happens.
    void Define(ConstantType type, uint32_t reg, std::span<const uint32_t, 4> values);
    // Null for those that the program leaves to the client.
    const uint32_t* Find(ConstantType type, uint32_t reg) const;

private:
    static constexpr uint32_t kMost = 256 + 16 + 16;
    static uint32_t PlaceOf(ConstantType type, uint32_t reg); // kMost without one

    std::bitset<kMost> isDefined_;
    uint32_t values_[kMost][4];
};

// Constants that models 1.x compute with are among them, in registers that their programs don't have: clients
// put them into the buffer. `isClamped` cuts the program's own to the range of those models.
void CollectConstants(std::span<const uint32_t> program, bool isClamped, DefinedConstants& constants);

// The same as records name them, in ascending order.
class ConstantLists
{
public:
    ErrorCode Fill(const DefinedConstants& constants);
    ErrorCode CopyFrom(const ConstantLists& other);
    template <class Record>
    void Describe(Record& record) const
    {
        const auto& [floats, integers, bools] = entries_;
        record.floatCount = floats.Size();
        record.integerCount = integers.Size();
        record.boolCount = bools.Size();
        record.floats = floats.Data();
        record.integers = integers.Data();
        record.bools = bools.Data();
    }

private:
    Array<SD3D9ConstantEntry> entries_[kConstantTypes];
};

} // namespace OXA::Tokens
