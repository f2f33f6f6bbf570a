// How many bits the numbers of a program need: a sum of two bytes has nine, and the high word of a widened
// value none.
#pragma once

#include "ir/instruction.h"
#include "support/arrays.h"

#include <array>

namespace OXA {

class CIRProgram;

// Of the low and the high word. That of a value of 32 bits has no high word, and what stands there means
// nothing.
using SWordBits = std::array<uint8_t, 2>;

class CValueBits
{
public:
    // The program needs its chains, and stays as it is.
    ErrorCode Find(const CIRProgram& program);

    // Nothing is known of registers that came into being later.
    SWordBits Of(uint32_t reg) const;
    // What an instruction reads, extended to 64 bits when it is a constant.
    SWordBits Read(const SIRSource& source) const;

private:
    bool Update(const CIRInstruction& ir);
    SWordBits Judge(const CIRInstruction& ir, uint32_t destination) const;

    Array<SWordBits> bits_; // by register
};

// Of a sum of words; more than 32 when it may carry.
uint32_t BitsOfSum(uint32_t a, uint32_t b);

} // namespace OXA
