// Takes out copies that only spread one element, or four, of a register across the channels: their readers
// can read the element itself. Constants and other values of the payload then need no register of their own.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CForwardComponentsPass : public CPass
{
public:
    explicit CForwardComponentsPass(CIRProgram& program) : CPass(program)
    {
        VisitOnly({IRKind::Transfer, IRKind::PackWide});
    }

private:
    void VisitProgram() override;
    bool Visit(CIRInstruction& ir) override;
};

} // namespace OXA
