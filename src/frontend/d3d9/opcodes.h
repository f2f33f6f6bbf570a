// What an instruction of a program has behind its opcode, and what it becomes.
#pragma once

#include "frontend/d3d9/tokens.h"
#include "il_opcodes.h"

namespace OXA::Tokens {

struct OpcodeInfo
{
    // What becomes of the first source, beside what the program says.
    enum class First : uint8_t
    {
        AsWritten,
        Absolute,
    };

    Opcode opcode;
    Models models; // that have it; others may have it in another form
    uint8_t destinations = 0;
    uint8_t sources = 0;
    uint8_t words = 0;                     // of declarations
    ILOpcode translation = ILOpcode::None; // none where that takes more than one operation
    First first = First::AsWritten;
};

// Null for an opcode that the model doesn't have.
const OpcodeInfo* FindOpcode(Opcode opcode, Model model);

} // namespace OXA::Tokens
