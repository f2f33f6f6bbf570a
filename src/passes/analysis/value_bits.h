// How many bits the numbers of a program need: a sum of two bytes has nine, and the high word of a widened
// value none.
#pragma once

#include "ir/instruction.h"
#include "support/arrays.h"

#include <array>

namespace OXA {

class CPass;

// The bits of the low and of the high word. For a value of 32 bits, the second number means nothing.
using SWordBits = std::array<uint8_t, 2>;

class CValueBits
{
public:
    // The pass's program needs its chains, and stays as it is.
    ErrorCode Find(const CPass& pass);

    // All bits for registers that are newer than the search.
    SWordBits Of(uint32_t reg) const;
    // The bits of an operand. Constants are extended to 64 bits.
    SWordBits Read(const SIRSource& source) const;

private:
    bool Update(const CPass& pass, const CIRInstruction& ir);
    SWordBits Judge(const CPass& pass, const CIRInstruction& ir, uint32_t destination) const;

    Array<SWordBits> bits_; // by register
};

// More than 32 when the sum of two such words may carry.
uint32_t BitsOfSum(uint32_t a, uint32_t b);

} // namespace OXA
