// What an opcode alone says about an instruction: one row an opcode, read from opcodes/*.def.
#pragma once

#include "ir/kinds.h"
#include "ir/opcodes.h"
#include "ir/operand.h"

#include <array>

namespace OXA {

enum class IRTrait : uint8_t
{
    // Moving and removing. Movable beats what the kind or the other answers say, Immovable beats both.
    AlwaysKept,      // has effects beyond its results
    Movable,         // a computation like any other: may be repeated, merged and moved
    Immovable,       // never that
    NotHoistable,    // stays in its block
    VariesByPlace,   // means something else at another place: depends on which channels are enabled there
    StopsSinking,    // looks at other channels, so that neither it nor what it reads may go into a branch
    ReadsAnyChannel, // takes values of channels that the program names, also of those that wait elsewhere
    EndsBlock,       // nothing may follow it in its block
    EndsBlockAlone,  // the same, and nothing may stand before it
    MarksBlock,      // its block is treated as a whole
    SubroutineFrame, // opens a subroutine body or calls it
    IndirectJump,    // goes on at an address from a table

    // Arithmetic.
    Commutative,      // sources 0 and 1 may change places; selects and compares then adapt their condition
    Compare,          // sets a flag register from two values
    WholeFlags,       // reads or writes the flags of all channels, enabled or not
    DotProduct,       // reads a fixed set of components
    ImmediateLoad,    // puts a constant into a register where its source is one
    UniformCandidate, // may become one scalar value for all channels
    NeverUniform,     // not so, although the rest of the kind may
    Math,             // runs on the extended-math unit

    // What sources and destinations may be.
    LikeResult,          // the sources have the type that the creator gave the first destination
    ElementSources,      // reads one element of a register as well as all of it
    WholeSources,        // not so, although the rest of the kind does
    WriteMask,           // its write masks choose components
    SourceSwizzle,       // its swizzles do
    NoComponents,        // neither, although the rest of the kind works on components
    FixedSources,        // no source may become a one-element read
    SourceModifiers,     // sources may be negated or made absolute
    SignedModifiers,     // the same where the result is a float or has a sign
    ByteSources,         // reads packed bytes
    ByteSourcesOnSome,   // does so on some product families only
    DistinctDestination, // must not overwrite its sources
    KeepsSources,        // its sources stay the registers that they are
    SurvivesHalfSplit,   // may overwrite its sources though it is emitted in halves
    WritesRuns,          // a result may span several registers, each a value of its own channels
    FixedPayload,        // operands are packed as the message prescribes, not channel by channel
    FixedWidth,          // cannot be rebuilt at another width
    WideData,            // computes on 64-bit channels
    KeepsWidth,          // its destinations keep their size when code is rebuilt at another width

    // Memory.
    Spill, // scratch memory for registers that found no place
    Fill,
    ScratchArrayRead, // register arrays held in memory
    GroupedRead,      // buffer reads whose registers may be combined
    ComponentRead,    // buffer reads at one offset a channel
    AlignableLoad,    // compute memory accesses whose offsets may be proved aligned
    AlignableStore,
    AlignableAccess,
    LoweredRead, // a compute read that a pass may rebuild

    AccessRecord, // reports its register accesses native instruction by native instruction
    Undefined,    // names a register that no instruction has written yet
};

constexpr uint64_t BitOf(IRTrait trait) { return uint64_t{1} << static_cast<uint32_t>(trait); }

struct SIROpcodeTraits
{
    const char* name = nullptr; // null: no such opcode
    IRKind kind = IRKind::Transfer;
    IRDataType sourceType = IRDataType::None;
    IRDataType resultType = IRDataType::None;
    uint64_t traits = 0; // those of the kind included
    // Of an operation with one result that spans what a value takes; 0: see the kind's layouts.
    uint8_t sources = 0;
    // One that stays the register that it is when code is rebuilt at another width. Others see KeepsSources.
    uint8_t keptSource = kNoKeptSource;
    static constexpr uint8_t kNoKeptSource = 0xFF;

    constexpr bool Has(IRTrait trait) const { return (traits & BitOf(trait)) != 0; }
};

// By opcode. One without a row has no name and no traits. Numbers behind the table never get here:
// CreateInstruction refuses them.
extern const std::array<SIROpcodeTraits, kIROpcodeCount> kOpcodeTraits;

inline const SIROpcodeTraits& TraitsOf(IROpcode opcode)
{
    return kOpcodeTraits[static_cast<uint32_t>(opcode)];
}

} // namespace OXA
