// Moves whose results still lie where they put them, so that there is no need to repeat them: the payloads of
// neighbouring messages often have registers and values in common.
#pragma once

#include "native/post_pass/instruction_facts.h"

namespace OXA {

constexpr uint32_t kNoElement = 0xFF;

class CHeldMoves
{
public:
    // What comes next may run behind other code, or for other channels.
    void Forget() { start_ = time_ + 1; }
    // Follows the code.
    void Note(const SNativeInstruction& instruction, CNativeDecoder& decoder);
    // Whether a move would write what is there already. The instruction behind it may replace one dword of
    // that.
    bool Holds(const SNativeInstruction& instruction, uint32_t replacedElement) const;

private:
    struct Move
    {
        SNativeInstruction instruction = {};
        InstructionFacts facts;
        uint32_t time = 0;
    };
    struct Register
    {
        Move whole;
        Move element; // written later
        uint32_t place = kNoElement;
    };
    bool Stands(const Move& move, uint32_t lastWrite) const;

    CFactsReader reader_;
    std::array<Register, Unit::kArchitecture> registers_; // by the first one that a move fills
    std::array<uint32_t, Unit::kCount> written_{};        // when that was last
    uint32_t time_ = 0;
    uint32_t start_ = 1; // of what is known
};

} // namespace OXA
