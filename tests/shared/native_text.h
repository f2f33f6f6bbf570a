// One readable line for a native instruction, and one that the compiler itself never writes.
#pragma once

#include "native/instruction_format.h"

#include <cstddef>

namespace OXA {

class CNativeDecoder;

// Writes the decoder's current instruction as
//   (!f0.1) add.greater.f0.1.sat(8) r12.0<1>:f32, -r4.0<8;8,1>:f32, 1.5:f32 {no-mask}
// always terminated and cut at the buffer's end. Returns the length of the whole line.
size_t WriteInstructionText(const CNativeDecoder& decoder, char* buffer, size_t capacity);

// A message of two payload blocks, the second one r30 and r31. FamD's hardware takes them, and clients may
// have cached some; the compiler writes none.
constexpr SNativeInstruction TwoBlockSend(MessageTarget target, uint32_t descriptor)
{
    return {0x00600033 | static_cast<uint32_t>(target) << 24, 0x0501e018, 0x00000282, descriptor};
}

} // namespace OXA
