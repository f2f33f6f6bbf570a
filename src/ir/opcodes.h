// The operations of the intermediate representation.
#pragma once

#include <cstdint>
#include <initializer_list>

namespace OXA {

// The number of a new operation: tables by opcode are in the order of the numbers.
constexpr uint16_t kNextIROpcode = [] {
    uint16_t next = 0;
#define IR_OPCODE(number, ...) next = next <= number ? number + 1 : next;
#include "ir/opcodes/all.def"
#undef IR_OPCODE
    return next;
}();

// One row an operation stands in opcodes/*.def; enumerators, properties and names all come from there.
enum class IROpcode : uint16_t
{
#define IR_OPCODE(number, name, ...) name = number,
#include "ir/opcodes/all.def"
#undef IR_OPCODE
    None = kNextIROpcode, // what selection tables answer for a combination that no instruction covers
};

constexpr uint32_t kIROpcodeCount = kNextIROpcode + 1;

// For sets that every instruction is looked up in.
class OpcodeSet
{
public:
    constexpr OpcodeSet(std::initializer_list<IROpcode> opcodes)
    {
        for (const IROpcode opcode : opcodes)
            words_[static_cast<uint32_t>(opcode) / 64] |= uint64_t{1} << static_cast<uint32_t>(opcode) % 64;
    }
    constexpr bool Has(IROpcode opcode) const
    {
        return words_[static_cast<uint32_t>(opcode) / 64] >> static_cast<uint32_t>(opcode) % 64 & 1;
    }

private:
    uint64_t words_[(kIROpcodeCount + 63) / 64] = {};
};

} // namespace OXA
