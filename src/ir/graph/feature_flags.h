// What kinds of instruction a program holds, so that passes without a subject are skipped.
#pragma once

#include "ir/instruction.h"

namespace OXA {

enum class IRFeature : uint8_t
{
    Changed, // the last pass changed the program
    Vec4Alu,
    AddWithCarry, // ScalarAddCarryFromFlag
    PlainAdd,     // a float add or multiplication whose result may stay in the accumulator
    Move,         // data moves other than those of whole registers
    Alu,          // vec4 or scalar
    TypedMove,
    SurfaceAccess, // and compute atomics
    Broadcast,     // of an element or a quad
    SurfaceRead,   // and compute reads
    SurfaceWrite,  // and compute writes
    CombinableLoad,
    Width8,
    PlainWidth16, // scalar arithmetic on 16 channels without a flag
    BatchCandidate,
    GroupedRead,
    ComponentRead,
    PlaneEquation,
    ControlFlow,
    Loop,
    Goto,
    Reorderable,
    ScatteredRead,
    DominatorTree, // some block dominates another
    MovesOrPhis,
    RemovableRead, // a surface read without side effects
    TypedOperands,
    LongLatency, // vec4 form, or operations worth moving away from their users
    SynchronisedMemory,
    SeveralBlocks,       // some function has more than one
    PrivateMemoryAccess, // to arrays of a work item, which may fit in registers

    UnalignedAccess = 32, // a compute access whose offset is not proved aligned yet
    EarlyEndOfThread,     // before the block that all paths reach
    MaskedEndOfThread,    // an output write that ends the thread and carries a mask
    SecondIndexPreferred, // a thread group is better laid along y
    RequestHeader,
    FirstIndexPreferred, // and the order of groups, too: no instruction here asks for it
    SubroutineCall,
    RegisterCopy, // a data move whose source is a register
    SpareResult,  // a computation or a read with several results, some of which may be of no use
    SplitOrJoin,  // of registers that lie side by side
    WidePair,     // two dwords that become one wide value
};

class CIRFeatures
{
public:
    // Off while a program is translated: much of it goes at once, and then all that is left gets counted.
    bool enabled = true;

    bool Has(IRFeature feature) const { return (bits_ >> static_cast<uint32_t>(feature)) & 1; }
    void Set(IRFeature feature, bool present = true)
    {
        const uint64_t bit = uint64_t{1} << static_cast<uint32_t>(feature);
        bits_ = present ? bits_ | bit : bits_ & ~bit;
    }
    void Clear() { bits_ = 0; }
    // One that changes in its block adds nothing. No step that kernels need may ask for what changes bring.
    void Record(const CIRInstruction& instruction);

private:
    uint64_t bits_ = 0;
};

// A float addition or multiplication whose result needs no register if only additions behind it read it.
bool MayStayInAccumulator(const CIRInstruction& ir);

} // namespace OXA
