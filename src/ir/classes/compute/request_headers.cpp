// Headers of requests: blocks of registers, most of them copies of another block with some fields new.
// A table says for each opcode which fields, in their order.
#include "ir/classes/compute/header_writer.h"

#include "support/opcode_table.h"

namespace OXA {
namespace {

using enum IROpcode;
using enum NativeType;
using Step = HeaderStep;
using Action = HeaderStep::Action;

// clang-format off
constexpr Step kClearOffset[] = {{Action::Copy, 0, 0}, {Action::Set, 0, 0, U32, 2, 0}};
// Dword 5 keeps just its low ten bits, so 0x12345678 would become 0x278, and dword 7 gets its low
// sixteen bits set. The copy comes first because both steps change what it brought.
constexpr Step kMessageHeader[] = {
    {Action::Copy,     0, 0},
    {Action::Set,      0, 0, U32, 2, 0},
    {Action::KeepBits, 0, 0, U32, 5, 0x3FF}, // no base address
    {Action::SetBits,  0, 0, U32, 7, 0xFFFF},
};

constexpr Step kAdjust[] = {
    {Action::Copy,      0, 0},
    {Action::AddGiven,  0, 1, S16, 4},
    {Action::AddGiven,  0, 2, S16, 5},
    {Action::Insert,    0, 5, U32, 15},
    {Action::PutGiven,  0, 6, U32, 19},
    {Action::PutGiven,  0, 7, U32, 20},
};
constexpr Step kSetBytes[] = {{Action::Copy, 0, 0}, {Action::Put, 0, 1, U8, 32}, {Action::Put, 0, 2, U8, 60}};

// Word 7 covers bytes 14 and 15, and byte 15 also takes source 2. The insert has to stay behind
// the scaled put, which would otherwise overwrite it.
constexpr Step kHeaderWords[] = {
    {Action::Clear,     0},
    {Action::Put,       0, 0, U16, 4},
    {Action::Put,       0, 1, U16, 5},
    {Action::PutScaled, 0, 3, U16, 7, 4},
    {Action::Insert,    0, 2, U8, 15},
};
// Offsets count in units of the step's type: dword 9 is 8 + 1, dword 1 of the second eight, and
// 0x10000000 is 1 << 28. The tables up to kDword7Bit21 follow the same pattern, a copy of source 0
// with one bit set.
constexpr Step kDword1Bit28[] = {{Action::Copy, 0, 0}, {Action::SetBits, 0, 0, U32, 9, 0x10000000}};
constexpr Step kDword1Bit29[] = {{Action::Copy, 0, 0}, {Action::SetBits, 0, 0, U32, 9, 0x20000000}};
constexpr Step kDword0Bit2[] = {{Action::Copy, 0, 0}, {Action::SetBits, 0, 0, U32, 8, 4}};
constexpr Step kDword0Bit7[] = {{Action::Copy, 0, 0}, {Action::SetBits, 0, 0, U32, 8, 0x80}};
constexpr Step kDword7Bit18[] = {{Action::Copy, 0, 0}, {Action::SetBits, 0, 0, U32, 15, 0x40000}};
constexpr Step kDword7Bit21[] = {{Action::Copy, 0, 0}, {Action::SetBits, 0, 0, U32, 15, 0x200000}};
// Here source 0 is the new value and source 1 the block to copy, unlike in the one-bit tables
// above.
constexpr Step kDword3[] = {
    {Action::Copy,    0, 1},
    {Action::SetBits, 0, 0, U32, 15, 0x100000},
    {Action::Put,     0, 0, U32, 11},
};
constexpr Step kCoordinates[] = {{Action::Clear, 0}, {Action::Put, 0, 0, U16, 4}, {Action::Put, 0, 1, U16, 5}};

// Bytes 12 and 13 are the low half of dword 3 and must be in place before it moves up by 12 bits.
// With 3 and 1 in them the dword goes from 0x103 to 0x103000, and bit 18 makes it 0x143000. Set
// before the move, that bit would end up as bit 30.
constexpr Step kFourParts[] = {
    {Action::Clear,    0},
    {Action::Clear,    1},
    {Action::Put,      0, 0, U16, 4},
    {Action::Put,      0, 1, U16, 5},
    {Action::Copy,     2, 2},
    {Action::CopyNext, 3, 2},
    {Action::Put,      1, 3, U8, 20},
    {Action::Put,      1, 4, U8, 21},
    {Action::Put,      1, 5, U8, 22},
    {Action::Put,      0, 6, U8, 12},
    {Action::Put,      0, 7, U8, 13},
    {Action::MoveUp,   0, 0, U32, 3, 12},
    {Action::SetBits,  0, 0, U32, 3, 0x40000},
};
// Unlike in kFourParts, byte 13 comes from source 8, source 7 goes to byte 38, and no bit is added
// to dword 3 after the move.
constexpr Step kFourPartsExtra[] = {
    {Action::Clear,    0},
    {Action::Clear,    1},
    {Action::Put,      0, 0, U16, 4},
    {Action::Put,      0, 1, U16, 5},
    {Action::Copy,     2, 2},
    {Action::CopyNext, 3, 2},
    {Action::Put,      1, 3, U8, 20},
    {Action::Put,      1, 4, U8, 21},
    {Action::Put,      1, 5, U8, 22},
    {Action::Put,      0, 6, U8, 12},
    {Action::Put,      0, 8, U8, 13},
    {Action::MoveUp,   0, 0, U32, 3, 12},
    {Action::Put,      0, 7, U8, 38},
};
constexpr Step kBlockBytes[] = {
    {Action::Copy,     0, 7},
    {Action::Copy,     1, 8},
    {Action::Clear,    2},
    {Action::PutGiven, 0, 0, U8, 60},
    {Action::PutGiven, 0, 1, U8, 61},
    {Action::PutEach,  2, 2, U8, 0, 16},
    {Action::Put,      1, 3, U8, 39},
    {Action::PutEach,  1, 4, U8, 40, 16},
    {Action::PutEach,  1, 5, U8, 56, 8},
    {Action::Insert,   0, 6, U32, 3},
    {Action::Set,      1, 0, U16, 18, 0x100},
};
// Dword 3 is put from source 0 before source 4 is inserted into it, so these two steps can't
// change places.
constexpr Step kBlockFields[] = {
    {Action::Copy,     0, 5},
    {Action::PutGiven, 0, 0, U32, 3},
    {Action::Set,      0, 0, U8, 32, 1},
    {Action::Insert,   0, 1, U32, 15},
    {Action::PutGiven, 0, 3, U8, 38},
    {Action::Insert,   0, 4, U32, 3},
    {Action::Clear,    1},
    {Action::PutEach,  1, 2, U64, 0, 4},
    {Action::Set,      1, 0, U32, 9, 0x200},
};
constexpr Step kBlockQword[] = {
    {Action::Copy,    0, 1},
    {Action::Copy,    1, 2},
    {Action::SetBits, 0, 0, U32, 3, 0x20000},
    {Action::Put,     1, 0, U64, 6},
};
// Source 5 fills dwords 0 to 7, then sources 1 and 2 replace dwords 3 and 4, so they have to come
// later. Word 31 is the upper half of dword 15, while the bit set last, bit 5, lies in the lower
// half.
constexpr Step kBlockRegister[] = {
    {Action::Copy,    0, 4},
    {Action::PutEach, 1, 5, U32, 0, 8},
    {Action::PutEach, 1, 0, U32, 8, 8},
    {Action::Put,     1, 1, U32, 3},
    {Action::Put,     1, 2, U32, 4},
    {Action::Insert,  0, 3, U16, 31},
    {Action::SetBits, 0, 0, U32, 15, 0x20},
};

// Fields of these depend on more; see block_headers.cpp.
constexpr Step kByMode[] = {{Action::Copy, 0, 3}};
constexpr Step kByModeTwoPairs[] = {{Action::Copy, 0, 5}};

struct HeaderRow
{
    IROpcode opcode;
    std::span<const Step> steps;
};
// Rows have to stand in the order of the opcodes, or the assertion below stops the build. A new
// row goes to its place, not to the end.
constexpr HeaderRow kHeaders[] = {
    {ComputeHeaderClearOffset,             kClearOffset},
    {ComputeMessageHeader,                 kMessageHeader},
    {ComputeRequestHeaderAdjust,           kAdjust},
    {ComputeRequestHeaderSetBytes,         kSetBytes},
    {ComputeBlockHeaderWords,              kHeaderWords},
    {ComputeBlockHeaderByMode,             kByMode},
    {ComputeBlockHeaderByModeTwoPairs,     kByModeTwoPairs},
    {ComputeHeaderSetDword1Bit28,          kDword1Bit28},
    {ComputeHeaderSetDword3,               kDword3},
    {ComputeBlockHeaderFourRegisters,      kFourParts},
    {ComputeBlockHeaderFourRegistersExtra, kFourPartsExtra},
    {ComputeHeaderSetDword0Bit2,           kDword0Bit2},
    {ComputeBlockHeaderCoordinates,        kCoordinates},
    {ComputeBlockHeaderSetBytes,           kBlockBytes},
    {ComputeBlockHeaderSetFields,          kBlockFields},
    {ComputeBlockHeaderSetQword,           kBlockQword},
    {ComputeBlockHeaderSetRegister,        kBlockRegister},
    {ComputeHeaderSetDword7Bit21,          kDword7Bit21},
    {ComputeHeaderSetDword1Bit29,          kDword1Bit29},
    {ComputeHeaderSetDword7Bit18,          kDword7Bit18},
    {ComputeHeaderSetDword0Bit7,           kDword0Bit7},
};
// clang-format on
static_assert(IsSortedByOpcode(kHeaders));

} // namespace

std::span<const HeaderStep> HeaderStepsOf(IROpcode opcode)
{
    // An opcode without a row gives an empty span. Otherwise the span points into the constant
    // tables above and stays valid for good.
    const HeaderRow* row = FindRow<kHeaders>(opcode);
    return row ? row->steps : std::span<const HeaderStep>();
}

void EmitHeader(EmitContext& code) { HeaderWriter(code).Run(HeaderStepsOf(code.ir.opcode)); }

} // namespace OXA
