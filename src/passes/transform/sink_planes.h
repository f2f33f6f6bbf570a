// Moves the inputs of a pixel from where the program begins to the block that reads them, in front of the
// first reader. They need no registers until then, and pixels that never get there are spared the work.
#pragma once

#include "passes/base/pass.h"
#include "support/bit_set.h"

namespace OXA {

class CSinkPlanesPass : public CPass
{
public:
    // Some readers compare an input with that of neighbouring pixels, which must all compute it then. Once
    // uniform control flow is known, that holds wherever all channels of the thread come together.
    enum class Neighbours : uint8_t
    {
        MayBeAway,
        AsKnown,
    };
    CSinkPlanesPass(CIRProgram& program, Neighbours neighbours) : CPass(program), neighbours_(neighbours) {}

private:
    void VisitFunction(CIRFunction& function) override;
    bool Choose(const CBasicBlock& from);
    CBasicBlock* FindTarget(const CBasicBlock& from, uint32_t reg) const;
    void SinkInto(CBasicBlock& block);

    const Neighbours neighbours_;
    CDynamicBitSet chosen_; // registers of planes that go elsewhere
    uint32_t chosenCount_ = 0;
    Array<CBasicBlock*> targets_;
};

} // namespace OXA
