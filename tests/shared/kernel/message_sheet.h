// The data sheet of all messages: which there are on each family, what their payloads hold, and what comes
// back. It shares nothing with the library's tables, so that an error there shows as a disagreement.
//
// Descriptor, everywhere: payload registers in bits 25 to 28, response registers in 20 to 24, bit 19 with a
// header, bit 31 at the end of the thread, the binding-table index in 0 to 7. `r` is the number of registers
// of one value: 1 for 8 channels, 2 for 16. Two objects of four components (vec4) lie side by side in one
// register.
//
// Target 2, the sampler. Type in bits 12 to 16, sampler in 8 to 11, channels in 17 to 18 and 29.
//   header    dword 2: offsets r, v, u in bits 0, 4, 8 (4 each); components not wanted in 12 to 15; gathered
//             channel in 16 to 17; bit 23 asks for the mapping status. A vec4 message always has one on FamA
//             to FamD, except for loads from buffers.
//   payload   the parameters in the order of the rows below, r registers each; 16-bit ones take one register.
//             vec4: the same order, four to a register. What the end lacks counts as 0.
//   response  r registers for each component that is wanted, without gaps (FamA and FamB, 8 channels: with
//             gaps). 16-bit results (bit 30): one register each. The status follows in dword 0 of one more
//             register, a bit for each channel.
//
// Target 3, the gateway. Function in bits 0 to 2; 4 is the barrier.
//   header    dword 2: bit 15 with a number of threads in bits 9 to 14.
//
// Target 5, output targets. Form in bits 8 to 10, last target in 12, 16-bit colours in 30.
//   header    two registers: dword 0 bit 11 with the first target's alpha, dword 2 the target's number,
//             dword 15 the mask of the pixels.
//   payload   [alpha: r] [coverage: 1, a word for each pixel] four colours: r each [four colours of the
//             second source: 1 each] [depth: r] [stencil: 1, a byte for each pixel]. One register of four
//             floats stands for the colours of all pixels in form 1.
//   response  none; of a read on FamD, four colours: r each.
//
// Target 6, stage data. Operation in bits 0 to 3, offset in rows of four dwords from bit 4 on (FamA, FamB:
// 3).
//   See StageSheet.
//
// Target 7 ends a thread. Targets 8 and 13 serve media requests, whose answer is made up here.
//
// Target 11, interpolation weights. Mode in bits 12 to 13, 16 channels with 16, linear with 14, pixels from 8
// on with 11, position in 0 to 7.
//   payload   1 register; for a mode with an offset for each pixel, x: r, y: r
//   response  both weights of 8 pixels in two registers, then those of the next 8
//
// Targets 4, 9, 10 and 12, memory: see PortSheet.
#pragma once

#include "shared/kernel/samples.h"

namespace OXA::TestTools {

struct SamplerSheet
{
    uint8_t type;
    uint8_t families; // a bit each
    bool isVec4;
    SampleOperation operation;
    SampleLevel level;
    bool needsHeader;
    std::span<const SampleParameter> parameters;
};
const SamplerSheet& FindSamplerMessage(const Message& message);

enum class PortForm : uint8_t
{
    Untyped,
    Typed,
    Element,
    Scattered,
    Paired,
    Block,
    ByteBlock,
    Block2D,
    Counter,
    Fence,
    Scratch,
};

enum class PortAccess : uint8_t
{
    Read,
    Write,
    Atomic,
    FloatAtomic,
};

enum PortFlags : uint8_t
{
    kPlain = 0,
    kVec4 = 1,
    kAddress64 = 2,
    kStrided = 4, // address x stride + offset, both from the descriptor or the header
};

struct PortSheet
{
    uint8_t target;
    uint8_t type;
    uint8_t families;
    PortForm form;
    PortAccess access;
    uint8_t flags;
};
const PortSheet* FindPortMessage(const Message& message);

// Payload and response of each form, for people.
struct FormSheet
{
    PortForm form;
    const char* name;
    const char* payload;
    const char* response;
};
const FormSheet& SheetOf(PortForm form);

} // namespace OXA::TestTools
