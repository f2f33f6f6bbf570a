// Removes pixel outputs that have no value.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CIRRenderTargetWrite;

// A pixel shader writes every target that it declares. Where it never computed a colour, the message is
// not sent, as long as the one before it can take over what else it did: end the thread, or let the next
// one have the pixels.
class CRedundantOutputsPass : public CPass
{
public:
    using CPass::CPass;

private:
    BlockOrder Order() const override { return BlockOrder::Code; }
    void VisitBlock(CBasicBlock& block) override;

    bool HasValues(const CIRRenderTargetWrite& write) const;
    // Lets the previous message take over what else this one did. False when there is none that can.
    static bool HandOver(const CIRRenderTargetWrite& write, CIRRenderTargetWrite* previous,
                         const CIRRenderTargetWrite* last);
};

} // namespace OXA
