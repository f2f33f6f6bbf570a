// One readable line for an IR instruction.
#pragma once

#include <cstddef>
#include <cstdint>

namespace OXA {

class CIRInstruction;
enum class Comparison : uint8_t;

// Writes the instruction as
//   ScalarMultiplyAdd(16) r12..13:f32.sat = -r4..5, |r6[3]|, 0x3f800000; r40 {no-mask}
// Destinations stand before the equals sign, extra operands behind a semicolon, and the old value
// that a partial write keeps as "old r12.zw". The text is always terminated and cut at the
// buffer's end. Returns the length of the whole line.
// A comparison ends with its condition, as in "{less}".
size_t WriteInstructionText(const CIRInstruction& instruction, char* buffer, size_t capacity);

const char* NameOf(Comparison comparison);

} // namespace OXA
