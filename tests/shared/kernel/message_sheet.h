// The data sheet of all messages: which there are on each family, what their payloads hold, and what comes
// back. It shares nothing with the library's tables, so that an error there shows as a disagreement.
//
// clang-format off
//
// Descriptor      payload registers in bits 25 to 28, response registers in 20 to 24, 19 with a header, 31 at
//                 the end of the thread, place in the binding table in 0 to 7
// r               registers of one value: 1 for 8 channels, 2 for 16. Two objects of four components (vec4)
//                 lie side by side in one register.
//
// Target 2, the sampler: type in bits 12 to 16, sampler in 8 to 11, channels in 17 to 18 and 29
//   header        dword 2: offsets r, v and u in bits 0, 4 and 8; components that nobody wants in 12 to 15;
//                 gathered channel in 16 to 17; 23 asks for the mapping status
//                 dword 3: pointer to the states of the samplers, 16 bytes each
//   payload       parameters in the order of kSamplerMessages, r registers each (16-bit ones: 1); vec4: four
//                 to a register. What the end lacks counts as 0.
//   response      the wanted components without gaps, r registers each (16-bit ones, bit 30: 1). FamA and
//                 FamB may leave gaps for 8 channels, FamD may want fewer at the end. The mapping status is a
//                 bit for each channel in dword 0 of one more register. Without a response, the sample is the
//                 colour of a pixel in the target that bits 24 to 31 of dword 2 name.
//
// Target 3, the gateway: function in bits 0 to 2; 4 is the barrier, and the answer to 3 is made up here
//   header        dword 2: number of threads in bits 9 to 14, if bit 15 is set; bit 30 with flags in dword 3
//   response      with bit 30: the number of flags that are set in all threads, in 16 bits
//
// Target 5, output targets: form in bits 8 to 10, last target in 12, 16-bit colours in 30
//   header        two registers. Dword 0 bit 11: with the first target's alpha; dword 2: the target;
//                 dword 15: mask of pixels
//   payload       [alpha: r] [coverage: 1, a word for each pixel] four colours: r each [four colours of the
//                 second source: 1 each] [depth: r] [stencil: 1, a byte for each pixel]
//                 16-bit colours of two sources share registers, and four are left free behind them.
//                 Form 1 has one register of four floats for the colours of all pixels.
//   response      of a read (FamD), four colours: r each
//
// Target 6, stage data: operation in bits 0 to 3, offset in 4 to 14, two objects or components in 15, offsets
//                 in the header in 17 (FamA and FamB: 0 to 2, 3 to 13, 14, 16)
//   0 rows        header: handles of two objects in dwords 0 and 1, offsets in 3 and 4, components to write
//                 in dword 5 bits 8 to 11 and 12 to 15; payload: a register for each row of both objects, or
//                 for two rows of one. The offset counts pairs of rows.
//   1 row         the same with one register. One object: dword 5 bit 16 tells which half holds its row.
//   2, 3          read what 0 and 1 write
//   4, 5, 6       store, count, add: handle in dword 0, value in dword 2; response: the old value in dword 0
//   7 values      eight handles [offsets: 1] [components in bits 16 to 23: 1] up to 8 values of each object
//   8             reads what 7 writes
//
// Target 7 ends a thread. Targets 8 and 13 serve media requests, whose answer is made up here.
//
// Target 11, interpolation weights: mode in bits 12 to 13, 16 channels with 16, linear with 14, pixels from
//                 16 on with 11, position in 0 to 7
//   payload       any register; for offsets of each pixel (mode 3), x: r, y: r
//   response      both weights of 8 pixels, then those of the next 8
//
// Targets 4, 5, 9, 10 and 12, memory: type in bits 14 to 17 or 18, control in 8 to 13. kPortMessages tells
// which messages there are, kForms what they hold.
//
// clang-format on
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
