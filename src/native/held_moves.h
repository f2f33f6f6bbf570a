// Moves whose results still lie where they put them, so that there is no need to repeat them: the payloads of
// neighbouring messages often have registers and values in common.
#pragma once

#include "native/post_pass/instruction_facts.h"
#include "support/arrays.h"

#include <bitset>

namespace OXA {

constexpr uint32_t kNoElement = 0xFF;

// Reads the code only once a move comes that looks like an earlier one: most programs never have any.
class CHeldMoves
{
public:
    // What comes next may run behind other code, or for other channels.
    void Forget();
    // Follows the code.
    void Note(const SNativeInstruction& instruction);
    // Whether a move would write what is there already. The instruction behind it may replace one dword of
    // that.
    bool Holds(const SNativeInstruction& instruction, uint32_t replacedElement, CNativeDecoder& decoder);

private:
    static constexpr uint32_t kLookBits = 12;

    struct Move
    {
        SNativeInstruction instruction = {};
        uint32_t time = 0;
    };
    struct Register
    {
        Move whole;
        Move element; // written later, if ever
        uint32_t place = 0;
    };
    static uint32_t LookOf(const SNativeInstruction& move);
    InstructionFacts FactsOf(const SNativeInstruction& instruction, CNativeDecoder& decoder);
    void Read(const SNativeInstruction& instruction, CNativeDecoder& decoder);
    bool Stands(const InstructionFacts& move, uint32_t time, uint32_t lastWrite) const;

    Array<SNativeInstruction> unread_;   // what was noted since Holds last had to look
    std::bitset<1u << kLookBits> looks_; // of the moves that were noted
    CFactsReader reader_;
    std::array<Register, Unit::kArchitecture> registers_; // by the first one that a move fills
    std::array<uint32_t, Unit::kCount> written_{};        // when that was last
    uint32_t time_ = 0;
    uint32_t start_ = 1; // of what is known
};

} // namespace OXA
