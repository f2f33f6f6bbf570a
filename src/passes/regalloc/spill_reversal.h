// Brings spilled values back into their registers, for an allocator that found no places in the end: the next
// one chooses anew what has to leave.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CRevertSpillsPass : public CPass
{
public:
    // What lies in scratch memory in front of the first place was there before.
    CRevertSpillsPass(CIRProgram& program, uint32_t firstPlace) : CPass(program), firstPlace_(firstPlace) {}

private:
    void VisitProgram() override;
    bool IsSpill(const CIRInstruction& ir) const;
    void NoteStore(const CIRInstruction& ir);
    bool NoteLoad(const CIRInstruction& ir);
    // The register whose value another one loaded. Whoever writes that one stores it, so that it always has
    // the value, too.
    uint32_t OriginalOf(uint32_t reg) const
    {
        const uint32_t original = originals_.Get(reg);
        return original != 0 ? original : reg;
    }

    const uint32_t firstPlace_;
    // The header is register 0, which is never stored and stands for none here.
    Array<uint32_t> stored_;    // by place in scratch memory: whose value is there
    Array<uint32_t> flags_;     // by ordinary register: the flag that it keeps
    Array<uint32_t> originals_; // by register
};

} // namespace OXA
