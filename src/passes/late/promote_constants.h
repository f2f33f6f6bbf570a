// Puts the constants that a program uses most into one register, of which every instruction can read a single
// element. Loads of them go, and instructions get shorter that an immediate would keep from being compacted.
//
// Where the client sends constants along with the threads, the chosen ones come with them: they are appended
// to the program's own, and every later compile of the shader finds them there. Otherwise the program loads
// them when it starts.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

struct SShaderILState;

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
        uint32_t reg = 0;
        uint8_t element = 0;
        bool negate = false; // the register holds the opposite number
    };

    void VisitProgram() override;
    bool Visit(CIRInstruction& ir) override;

    ErrorCode CountUses(const CIRInstruction& ir);
    ErrorCode CountUse(uint32_t value, bool mayNegate);
    bool Choose(); // false: there are none
    std::optional<Choice> FindChoice(uint32_t value, bool mayNegate) const;
    bool TakesOperand(const CIRInstruction& ir, uint32_t source) const;
    static bool ComparesWithZero(const CIRInstruction& ir, uint32_t source);
    SShaderILState* FindSender() const;
    void ChooseForPayload(SShaderILState& shader);
    ErrorCode SendWithPayload(SShaderILState& shader);
    ErrorCode DeclareInPayload(uint32_t firstConstant);
    ErrorCode LoadAtEntry();

    Array<Constant> found_;
    uint32_t comparesWithZero_ = 0;
    HashMap<uint32_t, uint32_t> places_; // in found_, by value
    Constant chosen_[kMostConstants];
    uint32_t chosenCount_ = 0;
    // On the vec4 path the payload has a name for each half of the register.
    uint32_t registers_[2] = {};
};

} // namespace OXA
