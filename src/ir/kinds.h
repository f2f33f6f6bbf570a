// The families of IR instructions: a kind selects the class.
#pragma once

#include <cstdint>
#include <initializer_list>

namespace OXA {

// The classes carry the number in their name: CIRScalarAlu is the class of ScalarAlu.
enum class IRKind : uint8_t
{
    Transfer = 0,      // register and flag moves, broadcasts, indexed register access, raw memory messages
    RegisterJoin = 1,  // several narrow registers into one wide block
    RegisterSplit = 2, // one wide block into narrow registers
    RegisterBlockCopy = 3,   // run of registers out of a register array at a constant offset
    ControlFlow = 4,         // if, else, loops, breaks, joins
    Subroutine = 5,          // calls, returns, return stack, indirect jumps
    EndOfThread = 6,         // end-of-thread message of compute
    Synchronise = 7,         // memory fence, thread-group barrier
    Scratch = 8,             // register spill and fill
    Vec4Alu = 9,             // vec4 arithmetic, logic, conversion
    Vec4Compare = 10,        // vec4 compare into a flag
    Vec4Sample = 11,         // vec4 sampling, texel load, resource query
    Vec4BufferRead = 13,     // vec4 data-port read
    Vec4StageMessage = 14,   // stage inputs and outputs of the vec4 path
    FieldWrite = 15,         // one field of one dword of a register
    ArrayElementRead = 16,   // element of a register array
    ScalarAlu = 17,          // per-channel arithmetic, logic, conversion, moves
    ScalarCompare = 18,      // compare into a flag or mask word
    Sample = 19,             // scalar-path sampling
    BlockTransfer = 21,      // linear and two-dimensional block reads and writes
    PackWide = 23,           // two 32-bit halves into a 64-bit value
    UnpackWide = 24,         // a 64-bit value into its halves
    SurfaceRead = 26,        // surface reads, atomics with result
    SurfaceWrite = 27,       // surface writes, atomics without result
    PixelAuxiliary = 30,     // pixel positions, fog factor, payload flags, interpolation weights
    RenderTargetWrite = 31,  // pixel output write
    Declaration = 33,        // names a register that is defined outside the stream
    Label = 34,              // code label
    NoOperation = 35,        // one native no-operation
    Phi = 36,                // value that enters a block from several predecessors
    ComputeSetup = 42,       // compute payload fields and message headers
    MemoryMessage = 44,      // compute memory reads, writes, atomics
    ComputeMessage = 45,     // compute messages with a header block and several bindings
    IndexedArray = 50,       // register array at a run-time index
    TimeRead = 51,           // time counter
    Profiling = 52,          // per-thread profiling record
    Vec4SurfaceRead = 53,    // vec4 surface reads, atomics with result
    Vec4SurfaceWrite = 54,   // vec4 surface writes, atomics without result
    ScalarStageMessage = 56, // stage inputs and outputs of the scalar path
    RenderTargetRead = 57,   // reads an output target back
    HalfRegisterMove = 58,   // moves on halves of a register
};

constexpr uint32_t kIRKindCount = 59;

class KindSet
{
public:
    constexpr KindSet() = default;
    constexpr KindSet(std::initializer_list<IRKind> kinds)
    {
        for (const IRKind kind : kinds)
            Add(kind);
    }
    static constexpr KindSet All() { return KindSet(~uint64_t{0}); }
    constexpr void Add(IRKind kind) { bits_ |= uint64_t{1} << static_cast<uint32_t>(kind); }
    constexpr bool Has(IRKind kind) const { return bits_ >> static_cast<uint32_t>(kind) & 1; }
    constexpr bool HasAnyOf(const KindSet& other) const { return (bits_ & other.bits_) != 0; }

private:
    explicit constexpr KindSet(uint64_t bits) : bits_(bits) {}

    uint64_t bits_ = 0;
};
static_assert(kIRKindCount <= 64);

} // namespace OXA
