// Lets one lane add up for all.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CIRSurfaceAccess;

// Channels that add to one place in memory wait for each other there. So the sum of what they add goes out at
// once, and each channel finds out from the answer what it would have been told by itself. Counters beside
// buffers know no other way. Wants the uniformity of instructions.
class CSingleLaneSumsPass : public CPass
{
public:
    using CPass::CPass;

private:
    bool Visit(CIRInstruction& ir) override;

    bool HasOnePlace(const CIRSurfaceAccess& access) const;
    RefPtr<CIRInstruction> Create(const CIRSurfaceAccess& access, IROpcode opcode, size_t sources);
    // The result of an operation in front of the access, on the same channels.
    SIRSource Compute(CIRSurfaceAccess& access, IROpcode opcode, std::initializer_list<SIRSource> sources,
                      bool noMask = false);
    void ReadPlaceInOneChannel(CIRSurfaceAccess& access);
    SIRSource SumUp(CIRSurfaceAccess& access, uint32_t data);
    void TellChannels(CIRSurfaceAccess& access, const SIRSource& sum, const SIRSource& data);
};

} // namespace OXA
