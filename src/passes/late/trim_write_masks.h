// Lets vec4 instructions compute only the components that something reads.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// Instructions no longer write components that nothing reads. One that has nothing left to compute goes, and
// its readers take the old value of its destination.
class CTrimWriteMasksPass : public CPass
{
public:
    using CPass::CPass;

private:
    BlockOrder Order() const override { return BlockOrder::Backward; }
    bool Visit(CIRInstruction& ir) override;

    // The old value that a destination completes, null when it has none.
    static SIRSource* OldValueOf(CIRInstruction& ir, uint32_t destination);
    uint32_t ComponentsRead(const SIRDestination& destination, bool isExtra) const;

    bool TrimDestination(CIRInstruction& ir, uint32_t destination);
    bool ReplaceByOldValue(const SIRDestination& destination, const SIRSource* old);
    void DropOldValue(CIRInstruction& ir, const SIRSource& old)
    {
        DropSource(ir, static_cast<uint32_t>(&old - ir.AllSources().data()));
    }
    bool RemoveUndefinedMerge(CIRInstruction& merge);
};

} // namespace OXA
