// Removes loads of spilled values that some register still holds. Runs when registers have their places.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CRedundantReloadsPass : public CPass
{
public:
    CRedundantReloadsPass(CIRProgram& program, uint32_t registers, uint32_t flags)
        : CPass(program), registers_(registers), flags_(flags)
    {
    }

private:
    // What the value in a register or flag is a copy of.
    struct Copy
    {
        uint32_t of = kNothing; // the place in scratch memory, or the register that keeps the flag
        bool isWhole = false;   // in all channels, enabled or not
    };
    static constexpr uint32_t kNothing = 0xFFFFFFFF;

    void VisitBlock(CBasicBlock& block) override;
    void VisitFill(CIRInstruction& fill);
    void VisitSpill(const CIRInstruction& spill);
    void VisitFlagLoad(CIRInstruction& load);
    void VisitFlagStore(const CIRInstruction& store);
    void Forget(const CIRInstruction& ir);
    // The first register that holds the loaded value already, or kNothing.
    uint32_t FindHolder(const CIRInstruction& fill) const;
    void MoveInstead(CIRInstruction& fill, uint32_t holder);

    const uint32_t registers_;
    const uint32_t flags_;
    Array<Copy> inRegisters_;
    Array<Copy> inFlags_;
};

} // namespace OXA
