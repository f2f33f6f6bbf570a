// The operations of the intermediate representation.
#pragma once

#include <cstdint>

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

} // namespace OXA
