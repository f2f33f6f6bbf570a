// One readable line for a native instruction.
#pragma once

#include <cstddef>

namespace OXA {

class CNativeDecoder;

// Writes the decoder's current instruction as
//   (!f0.1) add.greater.f0.1.sat(8) r12.0<1>:f32, -r4.0<8;8,1>:f32, 1.5:f32 {no-mask}
// always terminated and cut at the buffer's end. Returns the length of the whole line.
size_t WriteInstructionText(const CNativeDecoder& decoder, char* buffer, size_t capacity);

} // namespace OXA
