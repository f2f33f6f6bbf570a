// Translators hold values of 64 bits as two words. Where phis merge both words of such values in the same way
// before they come together again, one phi merges the values themselves.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CIRPhi;

class CMergeWordPairsPass : public CPass
{
public:
    using CPass::CPass;

private:
    // The phis of the low and of the high words, in whose place one phi merges the values.
    struct Merge
    {
        CIRPhi* words[2];
        uint32_t whole = 0; // result of the phi of whole values
    };

    void VisitProgram() override;
    bool Visit(CIRInstruction& ir) override;

    bool SplitJoined(CIRInstruction& split);
    bool ReadMerged(CIRInstruction& pack);

    const Merge* Find(uint32_t low, uint32_t high) const;
    bool Follow(uint32_t low, uint32_t high);
    bool FollowAll(uint32_t low, uint32_t high);
    void Forget(uint32_t size);
    const CIRInstruction* FindSplit(const CIRPhi& merge, uint32_t low, uint32_t high) const;
    void Add(Merge& merge);
    void RemoveUnread();

    Array<Merge> merges_;
    Array<uint32_t> places_; // in merges_, by a phi's result: 1 + 2 * merge + word
};

} // namespace OXA
