// What an opcode of a bytecode program reads, and what it becomes.
#pragma once

#include "frontend/d3d10/bytecode.h"

namespace OXA::Bytecode {

// What follows the operands. Programs of model 5.1 have register spaces; others leave theirs out.
enum class Words : uint8_t
{
    None,
    One,
    Two,
    Three,
    Second,       // behind a word that says nothing
    Space,        // of registers
    WordAndSpace, // where the word is always there
    SizeAndSpace, // where both are new in model 5.1
    Bodies,       // two words, of which the second counts those behind it
    Tables,       // three words; the low half of the last one counts those behind it
    Block,        // its length, which replaces that of the instruction
};

struct OpcodeInfo
{
    // What only some opcodes have.
    struct Trait
    {
        ILComparison comparison = ILComparison::None;
        bool tests = false; // a source, for zero or not, as the opcode's token says
        Words words = Words::None;

        constexpr Trait() = default;
        constexpr Trait(ILComparison comparison) : comparison(comparison) {}
        constexpr Trait(Words words) : words(words) {}
        explicit constexpr Trait(bool tests) : tests(tests) {}
    };

    Opcode opcode;
    uint8_t destinations = 0;
    uint8_t sources = 0;
    ILOpcode translation = ILOpcode::None; // none for declarations, and for what has no effect
    Trait trait = {};

    uint32_t Operands() const { return destinations + sources; }
};

// Null for codes that no program may have.
const OpcodeInfo* FindOpcode(uint32_t code);

} // namespace OXA::Bytecode
