/*
 * Answers which operands and properties an opcode has in a given generation. One hand-written
 * table holds a row for each opcode, with a mask of the generations that know it. From it a second
 * table is computed at compile time, which maps generation and opcode code to a row number, so a
 * lookup needs no search. Row 0 is the common answer for whatever has no row.
 */
#include "native/opcode_table.h"

#include <array>
#include <iterator>

namespace OXA {

namespace {

// A destination plus the first one, two or three sources: 9, 11 and 15 as numbers. SourceCount
// takes the bit width of the low three bits, so kBinary gives 11 & 7 = 3, which is 2 bits wide.
// That works only while a row sets its sources without a gap from kSource0 up.
constexpr uint8_t kUnary = kDestination | kSource0;
constexpr uint8_t kBinary = kUnary | kSource1;
constexpr uint8_t kTernary = kBinary | kSource2;

// Generation masks with FamA in bit 0 and FamD in bit 3. kFromC, 0b1100, therefore means FamC and
// FamD. Two opcodes may share a code as long as their masks do not overlap.
constexpr uint8_t kAll = 0b1111;
constexpr uint8_t kOnlyB = 0b0010;
constexpr uint8_t kFromB = 0b1110;
constexpr uint8_t kFromC = 0b1100;
constexpr uint8_t kOnlyD = 0b1000;

using enum NativeOpcode;

// clang-format off
constexpr NativeOpcodeInfo kOpcodes[] = {
    {static_cast<NativeOpcode>(0), "unknown", 0, 0}, // stands for every opcode without a row
    {Move, "move", kUnary, kAll},
    {Select, "select", kBinary, kAll},
    {Not, "not", kUnary, kAll},
    {And, "and", kBinary, kAll},
    {Or, "or", kBinary, kAll},
    {Xor, "xor", kBinary, kAll},
    {ShiftRight, "shift-right", kBinary, kAll},
    {ShiftLeft, "shift-left", kBinary, kAll},
    {MoveImmediate64, "move-immediate64", kUnary, kOnlyB},
    {MaskedMove, "masked-move", kBinary, kFromC},
    {ShiftRightSigned, "shift-right-signed", kBinary, kAll},
    {Compare, "compare", kBinary, kAll},
    {CompareNan, "compare-nan", kBinary, kAll},
    {SelectByZeroCompare, "select-by-zero-compare", kTernary, kFromC},
    {F32ToF16, "f32-to-f16", kUnary, kAll},
    {F16ToF32, "f16-to-f32", kUnary, kAll},
    {ReverseBits, "reverse-bits", kUnary, kAll},
    {BitExtract, "bit-extract", kTernary, kAll},
    {BitMask, "bit-mask", kBinary, kAll},
    {BitMerge, "bit-merge", kTernary, kAll},
    {Jump, "jump", kSource0 | kSource1 | kFlowControl, kAll},
    {JumpToRegister, "jump-to-register", kSource0 | kFlowControl, kAll},
    {If, "if", kDestination | kFlowControl, kAll},
    {Branch, "branch", kSource0 | kFlowControl, kAll},
    {Else, "else", kDestination | kFlowControl, kAll},
    {EndIf, "end-if", kDestination | kFlowControl, kAll},
    {Unnamed38, "op38", kFlowControl, kAll},
    {LoopEnd, "loop-end", kDestination | kFlowControl, kAll},
    {LoopBreak, "loop-break", kDestination | kFlowControl, kAll},
    {LoopContinue, "loop-continue", kDestination | kFlowControl, kAll},
    {Leave, "leave", kDestination | kFlowControl, kAll},
    {Unnamed43, "op43", kDestination, kFromB},
    {Call, "call", kDestination | kFlowControl, kAll},
    {Return, "return", kSource0 | kFlowControl, kAll},
    {Goto, "goto", kDestination | kFlowControl, kFromC},
    {GotoJoin, "goto-join", kDestination | kFlowControl, kFromC},
    {Wait, "wait", kSource0, kAll},
    {Send, "send", kBinary, kAll},
    {SendChecked, "send-checked", kBinary, kAll},
    {SplitSend, "split-send", kBinary, kOnlyD},
    {SplitSendChecked, "split-send-checked", kBinary, kOnlyD},
    {Math, "math", kBinary, kAll},
    {Add, "add", kBinary | kWritesAccumulator, kAll},
    {Multiply, "multiply", kBinary | kWritesAccumulator, kAll},
    {Unnamed66, "op66", kBinary | kWritesAccumulator, kAll},
    {Fraction, "fraction", kUnary | kWritesAccumulator, kAll},
    {RoundUp, "round-up", kUnary | kWritesAccumulator, kAll},
    {RoundDown, "round-down", kUnary | kWritesAccumulator, kAll},
    {RoundToNearestEven, "round-to-nearest-even", kUnary | kWritesAccumulator, kAll},
    {RoundToZero, "round-to-zero", kUnary | kWritesAccumulator, kAll},
    {MultiplyAccumulate, "multiply-accumulate", kBinary | kWritesAccumulator | kReadsAccumulator, kAll},
    {MultiplyHigh, "multiply-high", kBinary | kWritesAccumulator | kReadsAccumulator, kAll},
    {LeadingZeros, "leading-zeros", kUnary | kWritesAccumulator, kAll},
    {FirstBitHigh, "first-bit-high", kUnary, kAll},
    {FirstBitLow, "first-bit-low", kUnary, kAll},
    {CountBits, "count-bits", kUnary, kAll},
    {AddCarry, "add-carry", kBinary | kWritesAccumulator, kAll},
    {SubtractBorrow, "subtract-borrow", kBinary | kWritesAccumulator, kAll},
    {Unnamed80, "op80", kBinary | kWritesAccumulator, kAll},
    {Unnamed81, "op81", kBinary | kWritesAccumulator, kAll},
    {Dot4, "dot4", kBinary | kWritesAccumulator, kAll},
    {DotHomogeneous, "dot-homogeneous", kBinary | kWritesAccumulator, kAll},
    {Dot3, "dot3", kBinary | kWritesAccumulator, kAll},
    {Dot2, "dot2", kBinary | kWritesAccumulator, kAll},
    {Unnamed89, "op89", kBinary | kWritesAccumulator, kAll},
    {Plane, "plane", kBinary | kWritesAccumulator, kAll},
    {MultiplyAdd, "multiply-add", kTernary | kWritesAccumulator, kAll},
    {Interpolate, "interpolate", kTernary | kWritesAccumulator, kAll},
    {MultiplyAddMacro, "multiply-add-macro", kTernary, kFromC},
    {NoOperation, "no-operation", 0, kAll},
};
// clang-format on

constexpr uint32_t kGenerations = 4;
// Opcodes take seven bits of an instruction, so 128 codes cover them all. A row with a larger code
// would index past the array and fail to compile.
constexpr uint32_t kOpcodeCodes = 128;

// Counts from FamA as 0, matching the bit order of the generation masks. The subtraction is
// unsigned, so a family below FamA wraps to a huge number and fails the same upper bound check as
// one that is too new.
constexpr uint32_t IndexOf(RenderCoreFamily family)
{
    return static_cast<uint32_t>(family) - static_cast<uint32_t>(RenderCoreFamily::FamA);
}

// The row of every opcode in every generation.
constexpr auto kRows = [] {
    // Zero-filled, so each code that no row claims for a generation already points to row 0. Row
    // numbers are stored in a byte, which limits the table to 256 rows.
    std::array<std::array<uint8_t, kOpcodeCodes>, kGenerations> rows{};
    // Code 10 shows the effect: generation 1 gets the row of MoveImmediate64, generations 2 and 3
    // that of MaskedMove, and generation 0 keeps 0. If masks of the same code overlapped, the
    // later row would silently win.
    for (uint32_t generation = 0; generation < kGenerations; ++generation)
        for (uint32_t row = 1; row < std::size(kOpcodes); ++row)
            if (kOpcodes[row].generations >> generation & 1)
                rows[generation][static_cast<uint32_t>(kOpcodes[row].opcode)] = static_cast<uint8_t>(row);
    return rows;
}();

} // namespace

// The reference points into the constant table and stays valid for the whole run. For an opcode
// without a row, the result's own opcode field is 0, not the code that was asked for.
const NativeOpcodeInfo& GetOpcodeInfo(RenderCoreFamily family, NativeOpcode opcode)
{
    const uint32_t generation = IndexOf(family), code = static_cast<uint32_t>(opcode);
    // Both indices are checked before kRows is read, since the enum's byte can hold codes from 128
    // to 255.
    return kOpcodes[generation < kGenerations && code < kOpcodeCodes ? kRows[generation][code] : 0];
}

} // namespace OXA
