// Every code that stands in a native instruction, by name.
#pragma once

#include <cstdint>

namespace OXA {

// Opcodes, bits 0..6 of an instruction.
enum class NativeOpcode : uint8_t
{
    Move = 1,   // copies source 0, converts between data types
    Select = 2, // source 0 or 1 by the flag; with a condition: maximum or minimum
    Not = 4,
    And = 5,
    Or = 6,
    Xor = 7,
    ShiftRight = 8, // logical shift right
    ShiftLeft = 9,
    MaskedMove = 10,          // copies source 0 for the channels set in source 1; FamB: MoveImmediate64
    MoveImmediate64 = 10,     // FamB only: moves a 64-bit immediate
    ShiftRightSigned = 12,    // arithmetic shift right
    Compare = 16,             // compares by the condition modifier, writes the flag register
    CompareNan = 17,          // as Compare, form for f32 operands that may be NaN
    SelectByZeroCompare = 18, // source 0 or 1 by comparing source 2 with zero; FamC, FamD
    F32ToF16 = 19,            // converts 32-bit float to 16-bit float
    F16ToF32 = 20,            // converts 16-bit float to 32-bit float
    ReverseBits = 23,         // reverses the order of the 32 bits
    BitExtract = 24,          // extracts a bit field, signed or unsigned; sources width, offset, value
    BitMask = 25,             // mask of source 0 bits that starts at bit source 1
    BitMerge = 26,            // inserts source 1 into source 2 at the mask in source 0
    Jump = 32,                // jumps by a byte or unit distance, relative to the next instruction
    JumpToRegister = 33,      // jumps to the address in a register; interface function calls
    If = 34,                  // opens a conditional block
    Branch = 35,              // branches to a label or by a distance in a register; interface returns
    Else = 36,                // begins the other arm of a conditional block
    EndIf = 37,               // closes a conditional block
    Unnamed38 = 38,
    LoopEnd = 39,      // jumps back to the loop start
    LoopBreak = 40,    // leaves the loop
    LoopContinue = 41, // goes on with the next iteration
    Leave = 42,        // leaves all enclosing conditional blocks to a label
    Unnamed43 = 43,
    Call = 44,             // calls a subroutine, destination receives the return address
    Return = 45,           // returns to the address in source 0
    Goto = 46,             // unstructured jump to a label; FamC, FamD
    GotoJoin = 47,         // label where channels of unstructured jumps come together; FamC, FamD
    Wait = 48,             // waits for a notification
    Send = 49,             // sends a message to a shared unit, destination receives the response
    SendChecked = 50,      // as Send, after a dependency check against earlier threads
    SplitSend = 51,        // as Send, payload in two register blocks; FamD
    SplitSendChecked = 52, // as SendChecked, payload in two register blocks; FamD
    Math = 56,             // extended math, operation in the math-function field
    Add = 64,              // addition; with the instruction pointer as destination, a relative jump
    Multiply = 65,
    Unnamed66 = 66,
    Fraction = 67,           // fraction of a float
    RoundUp = 68,            // rounds a float up to an integral value
    RoundDown = 69,          // rounds a float down to an integral value
    RoundToNearestEven = 70, // rounds a float to the nearest integral value, ties to even
    RoundToZero = 71,        // rounds a float toward zero
    MultiplyAccumulate = 72, // product plus accumulator, f32
    MultiplyHigh = 73,       // high half of an integer product, completes a Multiply into the accumulator
    LeadingZeros = 74,       // counts leading zero bits
    FirstBitHigh = 75,       // index of the highest set bit; signed type: highest bit unlike the sign
    FirstBitLow = 76,        // index of the lowest set bit
    CountBits = 77,          // counts set bits
    AddCarry = 78,           // integer addition, carry into the accumulator
    SubtractBorrow = 79,     // integer subtraction, borrow into the accumulator
    Unnamed80 = 80,
    Unnamed81 = 81,
    Dot4 = 84,           // f32 dot product of four components
    DotHomogeneous = 85, // f32 dot product with w of source 0 taken as 1
    Dot3 = 86,           // f32 dot product of three components
    Dot2 = 87,           // f32 dot product of two components
    Unnamed89 = 89,
    Plane = 90,            // evaluates a plane equation, f32, interpolates pixel inputs
    MultiplyAdd = 91,      // source 1 times source 2 plus source 0: addend comes first
    Interpolate = 92,      // source 0 times source 1 plus (1 - source 0) times source 2, f32
    MultiplyAddMacro = 93, // multiply-add inside divide and root sequences; FamC, FamD
    NoOperation = 126,
};

// What NativeOpcode::Math computes.
enum class MathFunction : uint8_t
{
    Reciprocal = 1,           // 1 divided by source 0, f32
    Log2 = 2,                 // base-2 logarithm, f32
    Exp2 = 3,                 // base-2 exponential, f32
    SquareRoot = 4,           // square root, f32
    ReciprocalSquareRoot = 5, // 1 divided by the square root, f32
    Sine = 6,                 // sine, f32
    Cosine = 7,               // cosine, f32
    Divide = 9,               // source 0 divided by source 1, f32
    Power = 10,               // source 0 to the power of source 1, f32
    Quotient = 12,            // integer quotient, signed or unsigned by type
    Remainder = 13,           // integer remainder, signed or unsigned by type
    DivideMacro = 14,         // first approximation of a division, flags finished channels; FamC, FamD
    ReciprocalSquareRootMacro =
        15, // first approximation of a reciprocal root, flags finished channels; FamC, FamD
};

// What an instruction tests to set its flag bits.
enum class ConditionModifier : uint8_t
{
    None = 0,
    Equal = 1,        // equal, or result zero
    NotEqual = 2,     // not equal, or result not zero
    Greater = 3,      // greater than, or result above zero
    GreaterEqual = 4, // greater or equal; on Select: maximum
    Less = 5,         // less than; on Select: minimum
    LessEqual = 6,    // less or equal
    Overflow = 8,     // result does not fit: carry or borrow out
    Unnamed10 = 10,
};

// How flag bits gate an instruction.
enum class PredicateControl : uint8_t
{
    None = 0,
    Normal = 1,          // each channel by its own flag bit
    ComponentX = 2,      // align16: all components by the flag of x
    ComponentY = 3,      // align16: all components by the flag of y
    ComponentZ = 4,      // align16: all components by the flag of z
    ComponentW = 5,      // align16: all components by the flag of w
    AnyComponent = 6,    // align16: when any of the four component flags is set
    AnyOfEight = 8,      // align1: when any of 8 flag bits is set
    AllOfEight = 9,      // align1: when all of 8 flag bits are set
    AnyOfSixteen = 10,   // align1: when any of 16 flag bits is set
    AllOfSixteen = 11,   // align1: when all of 16 flag bits are set
    AnyOfThirtyTwo = 12, // align1: when any of 32 flag bits is set
    AllOfThirtyTwo = 13, // align1: when all of 32 flag bits are set
};

enum class RegisterFile : uint8_t
{
    Architecture = 0, // architecture register, see ArchitectureRegister
    General = 1,      // general register of 32 bytes
    Immediate = 3,    // immediate value in the instruction
};

// Classes of architecture registers: the number of the class's first register.
enum class ArchitectureRegister : uint8_t
{
    Null = 0x00,          // reads nothing, drops what is written
    Address = 0x10,       // base of indirect operands; run-time message descriptor
    Accumulator = 0x20,   // accumulator, index 0 or 1
    Flag = 0x30,          // flag registers: one predicate bit per channel
    ChannelEnable = 0x40, // mask of the enabled channels
    Unnamed80 = 0x50,
    Unnamed96 = 0x60,
    State = 0x70,              // thread state: identification, dispatch
    Control = 0x80,            // float modes: rounding, denormals, exceptions
    Notification = 0x90,       // count that Wait waits for
    InstructionPointer = 0xa0, // address of the current instruction
    Unnamed176 = 0xb0,
    TimeCounter = 0xc0, // time counter
    Unnamed208 = 0xd0,
    SystemScratch = 0xf0, // holds the flag register during the system routine
};

constexpr ArchitectureRegister ClassOf(uint32_t reg) { return static_cast<ArchitectureRegister>(reg & 0xf0); }

// Element types of register operands.
enum class NativeType : uint8_t
{
    U32 = 0,  // unsigned 32-bit integer
    S32 = 1,  // signed 32-bit integer
    U16 = 2,  // unsigned 16-bit integer
    S16 = 3,  // signed 16-bit integer
    U8 = 4,   // unsigned 8-bit integer
    S8 = 5,   // signed 8-bit integer
    F64 = 6,  // 64-bit float
    F32 = 7,  // 32-bit float
    U64 = 8,  // unsigned 64-bit integer; FamC, FamD
    S64 = 9,  // signed 64-bit integer; FamC, FamD
    F16 = 10, // 16-bit float; FamC, FamD
};

constexpr bool Is64Bit(NativeType type)
{
    return type == NativeType::F64 || type == NativeType::U64 || type == NativeType::S64;
}

// Types of immediates: the same field as NativeType, but some codes mean something else.
enum class ImmediateType : uint8_t
{
    U32 = 0,          // unsigned 32-bit integer
    S32 = 1,          // signed 32-bit integer
    U16 = 2,          // unsigned 16-bit integer, stored twice
    S16 = 3,          // signed 16-bit integer, stored twice
    PackedU4 = 4,     // eight unsigned 4-bit integers, one for each channel
    PackedFloat8 = 5, // four 8-bit restricted floats, one for each component
    PackedS4 = 6,     // eight signed 4-bit integers, one for each channel
    F32 = 7,          // 32-bit float
    U64 = 8,          // unsigned 64-bit integer; FamC, FamD
    S64 = 9,          // signed 64-bit integer; FamC, FamD
    F64 = 10,         // 64-bit float; FamC, FamD
    F16 = 11,         // 16-bit float, stored twice; FamC, FamD
};

// Type codes of the three-source form.
enum class ThreeSourceType : uint8_t
{
    F32 = 0, // 32-bit float
    S32 = 1, // signed 32-bit integer
    U32 = 2, // unsigned 32-bit integer
    F64 = 3, // 64-bit float
    F16 = 4, // 16-bit float; FamC, FamD
};

enum class AccessMode : uint8_t
{
    Align1 = 0,  // operands with byte sub-registers and regions
    Align16 = 1, // operands with write masks and swizzles, also the three-source form
};

enum class MaskControl : uint8_t
{
    EnabledChannels = 0, // only enabled channels write
    AllChannels = 1,     // ignores the channel mask
};

enum class ThreadControl : uint8_t
{
    Normal = 0,       // no thread switch asked for
    KeepWithNext = 1, // stays with the next instruction; sends move down to the next send
    Switch = 2,       // switches threads after it; needed when control registers are touched
};

enum class DependencyControl : uint8_t
{
    Normal = 0,       // no independent write beside it
    FirstOfPair = 1,  // next instruction writes the same register, independently of this one
    SecondOfPair = 2, // previous instruction wrote the same register, independently of this one
    MiddleOfRun = 3,  // both, inside a run of such writes
};

enum class ExecutionSize : uint8_t
{
    Channels1 = 0,
    Channels2 = 1,
    Channels4 = 2,
    Channels8 = 3,
    Channels16 = 4,
    Channels32 = 5,
};

// A region is <vertical stride; width, horizontal stride>, counted in elements.
enum class HorizontalStride : uint8_t
{
    Elements0 = 0,
    Elements1 = 1,
    Elements2 = 2,
    Elements4 = 3,
};

enum class RegionWidth : uint8_t
{
    Elements1 = 0,
    Elements2 = 1,
    Elements4 = 2,
    Elements8 = 3,
    Elements16 = 4,
};

enum class VerticalStride : uint8_t
{
    Elements0 = 0,
    Elements1 = 1,
    Elements2 = 2,
    Elements4 = 3, // direct align16 sources
    Elements8 = 4, // indirect align16 sources
    Elements16 = 5,
    Elements32 = 6,
    AddressPerRow = 15, // indirect sources: one address register element for each row
};

// The unit that a send addresses.
enum class MessageTarget : uint8_t
{
    None = 0,             // no unit; what encoders write for a data-port kind they lack
    Sampler = 2,          // texture sampling, texel loads, resource queries
    Gateway = 3,          // thread-group barriers and other messages between threads
    ReadPort = 4,         // read-only data port; on FamD CompositeSurface
    CompositeSurface = 4, // FamD only: surface access at base plus offset with an element count
    RenderTarget = 5,     // pixel output writes, 2-D blocks; FamA also typed surfaces
    StageData = 6,        // inputs and outputs passed between stages; hidden counters
    ThreadEnd = 7,        // end of a compute thread
    SurfaceGroup = 8,     // compute requests over two or three consecutive surfaces, return a register block
    BufferReadPort = 9,   // reads of bound buffers; FamD also the read-only port
    Memory = 10,          // block, scattered and scratch memory access, fences; FamA also untyped surfaces
    InterpolationWeights = 11, // interpolation weights at an offset, sample or centroid
    Surface = 12,              // typed and untyped surface access, atomics, 64-bit addresses; from FamB on
    SurfaceGroupSecond = 13,   // as SurfaceGroup, on another unit; FamC, FamD
    Unparsed = 14,             // compiler's own mark: message not parsed yet
};

// Names the data ports independently of the generation; the encoder knows the target of each.
enum class DataPortKind : uint8_t
{
    Memory = 0,           // MessageTarget::Memory
    RenderTarget = 1,     // MessageTarget::RenderTarget
    ReadPort = 2,         // MessageTarget::ReadPort, on FamD BufferReadPort
    BufferReadPort = 3,   // MessageTarget::BufferReadPort
    Surface = 4,          // MessageTarget::Surface; from FamB on
    CompositeSurface = 5, // MessageTarget::CompositeSurface; FamD
    WriteDefault = 6,     // what write emitters pass where the builder ignores the kind
};

} // namespace OXA
