// What an opcode alone says about an instruction: one row an opcode, read from opcodes/*.def.
#pragma once

#include "ir/kinds.h"
#include "ir/opcodes.h"

namespace OXA {

enum class IRTrait : uint8_t
{
    AlwaysKept,      // has effects beyond its results
    Commutative,     // sources 0 and 1 may change places; selects and compares then adapt their condition
    Compare,         // sets a flag register from two values
    FlagResult,      // its flag registers are written whole
    DotProduct,      // reads a fixed set of components
    Math,            // runs on the extended-math unit
    UsesAccumulator, // destroys what the accumulator holds
    SubroutineFrame, // opens a subroutine body or calls it
    IndirectJump,    // goes on at an address from a table
    EndsBlock,       // nothing may follow it in its block
    EndsBlockAlone,  // the same, and nothing may stand before it
    MarksBlock,      // its block is treated as a whole
    StopsSinking,    // computations do not sink into it
    FixedPayload,    // operands keep the packing that the message prescribes
    FixedWidth,      // cannot be rebuilt at another width
    Spill,           // scratch memory for registers that found no place
    Fill,
    ScratchArrayRead, // register arrays held in memory
    LoadsFlag,        // ordinary registers into a flag register
    GroupedRead,      // buffer reads whose registers may be combined
    ElementRead,      // buffer reads at a register offset
    ComponentRead,    // buffer reads at one offset a channel
    AlignableLoad,    // compute memory accesses whose offsets may be proved aligned
    AlignableStore,
    AlignableAccess,
    ByteSources,         // reads packed bytes
    ByteSourcesOnSome,   // does so on some product families only
    KeepsWidth,          // its destinations keep their size when code is rebuilt at another width
    SurvivesHalfSplit,   // may overwrite its sources though it is emitted in halves
    DistinctDestination, // must not overwrite its sources
    LoweredRead,         // a compute read that a pass may rebuild
    AccessRecord,        // reports its register accesses native instruction by native instruction
};

struct SIROpcodeTraits
{
    const char* name = nullptr; // null: no such opcode
    IRKind kind = IRKind::Transfer;
    uint64_t traits = 0;

    constexpr bool Has(IRTrait trait) const { return (traits >> static_cast<uint32_t>(trait)) & 1; }
};

// Total: an opcode without a row has no name and no traits.
const SIROpcodeTraits& TraitsOf(IROpcode opcode);

} // namespace OXA
