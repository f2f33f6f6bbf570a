// Puts the constants that a program uses most into one register, of which every instruction can read a single
// element. Loads of them go, and instructions get shorter that an immediate would keep from being compacted.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CPromoteConstantsPass : public CPass
{
public:
    using CPass::CPass;

private:
    static constexpr uint32_t kMostConstants = 8; // the elements of a register

    struct Constant
    {
        uint32_t value = 0;
        uint32_t uses = 0;
    };
    struct Choice
    {
        uint32_t element = 0;
        bool negate = false; // the register holds the opposite number
    };

    void VisitProgram() override;
    bool Visit(CIRInstruction& ir) override;

    ErrorCode CountUses(const CIRInstruction& ir);
    ErrorCode CountUse(uint32_t value, bool mayNegate);
    void Choose();
    std::optional<Choice> FindChoice(uint32_t value, bool mayNegate) const;
    bool TakesOperand(const CIRInstruction& ir, uint32_t source) const;
    ErrorCode LoadAtEntry();

    Array<Constant> found_;
    HashMap<uint32_t, uint32_t> places_; // in found_, by value
    Constant chosen_[kMostConstants];
    uint32_t chosenCount_ = 0;
    uint32_t register_ = 0; // that holds them
};

} // namespace OXA
