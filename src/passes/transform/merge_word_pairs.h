// Translators hold values of 64 bits as two words. Where both words of such values merge in the same way
// before they come together again, the values themselves merge.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CIRPhi;

class CMergeWordPairsPass : public CPass
{
public:
    using CPass::CPass;

private:
    // Of the low and of the high words.
    struct Merge
    {
        CIRPhi* words[2];
        uint32_t whole = 0; // the register of the merged values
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
    Array<uint32_t> places_; // of merged words among them: 1 + 2 * merge + word
};

} // namespace OXA
