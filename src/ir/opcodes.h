// The operations of the intermediate representation.
#pragma once

#include <cstdint>

namespace OXA {

// One row an operation stands in opcodes/*.def; enumerators, properties and names all come from there.
enum class IROpcode : uint16_t
{
#define IR_OPCODE(number, name, ...) name = number,
#include "ir/opcodes/all.def"
#undef IR_OPCODE
    None = 1203, // what selection tables answer for a combination that no instruction covers
};

constexpr uint32_t kIROpcodeCount = 1204;

} // namespace OXA
