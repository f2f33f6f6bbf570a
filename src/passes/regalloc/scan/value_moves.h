// Values that end and begin at different times may leave enough registers free, but none of them side by
// side. Some values then go elsewhere in the middle of their lives, which costs a copy each and no memory.
#pragma once

#include "passes/regalloc/live_ranges.h"
#include "support/bit_set.h"

namespace OXA {

class CBasicBlock;
class CIRInstruction;
class CIRProgram;

class CValueMoves
{
public:
    // The places are those of all groups that begin before the one that found none. Without footprints,
    // channels never follow different branches.
    CValueMoves(CIRProgram& program, const CLiveRanges& ranges, const CRegisterFootprints* footprints,
                const CDynamicBitSet& fixed, const Array<uint32_t>& places, uint32_t registers)
        : program_(program), ranges_(ranges), footprints_(footprints), fixed_(fixed), places_(places),
          registers_(registers)
    {
    }

    // Clears the run of registers whose values are the cheapest to move, in front of the instruction that
    // writes the group. Adds the places of their new registers, counted from 1. The live registers are to be
    // found anew then. Returns false when nothing could be moved.
    bool MakeRoom(const SRegisterGroup& group, Array<uint32_t>& newPlaces, ErrorCode& status);

private:
    static constexpr uint32_t kNone = CLiveRanges::kNone;

    // The registers that have this place.
    struct SPlace
    {
        Array<uint32_t> moving; // their groups are alive when the new one begins
        Array<uint32_t> others;
        bool goesOn = false; // some of these groups lies in the next place, too
        uint32_t run = kNone;
    };
    // Places that change together, for values reach across them or share them.
    struct SRun
    {
        uint32_t first = 0;
        uint32_t count = 0;
        uint32_t cost = 0;
        bool stays = false;
        bool isAligned = false;
        bool hasTargets = false;
        CDynamicBitSet targets; // where it may begin instead
    };
    struct SMove
    {
        uint32_t run;
        uint32_t place;
    };
    struct SCopyPlace
    {
        CBasicBlock* block;
        CIRInstruction* instruction; // that follows; null at the end of the block
    };

    CIRInstruction* FindWriter(const SRegisterGroup& group);
    ErrorCode FindPinned();
    ErrorCode FindOccupants();
    ErrorCode FindRuns();
    ErrorCode FindTargets(SRun& run);
    void LeaveOutTaken(SRun& run, int32_t position, ErrorCode& status) const;
    bool IsAlive(uint32_t reg) const;
    bool MayMove(const SRegisterGroup& group) const;
    uint32_t CostOf(const SRegisterGroup& group) const;

    template <class Visit>
    void ForEachRegister(const SRun& run, Visit visit) const;
    bool FollowValues(const SRun& run, ErrorCode& status);
    bool Arrives(const SRun& run, const CBasicBlock& block) const;
    bool MayCopyAt(const SRun& run, const CBasicBlock& block) const;

    uint32_t CostOfWindow(const SRegisterGroup& group, uint32_t start) const;
    bool FindMoves(const SRegisterGroup& group, uint32_t start, Array<SMove>& moves, ErrorCode& status);
    ErrorCode Apply(const Array<SMove>& moves, Array<uint32_t>& newPlaces);
    ErrorCode CopyValues(const SRun& run, uint32_t to, const SCopyPlace& at);
    void Rename(const SRun& run, uint32_t to);

    CIRProgram& program_;
    const CLiveRanges& ranges_;
    const CRegisterFootprints* const footprints_;
    const CDynamicBitSet& fixed_; // registers that must keep their places
    const Array<uint32_t>& places_;
    const uint32_t registers_;
    CBasicBlock* block_ = nullptr;
    CIRInstruction* writer_ = nullptr;
    int32_t start_ = 0;     // where it writes the group
    CDynamicBitSet pinned_; // the fixed ones and those that the writer names
    Array<SPlace> file_;
    Array<SRun> runs_;

    // What FollowValues found for a run.
    CDynamicBitSet arriving_; // blocks that find its values in new registers, by number
    Array<SCopyPlace> copies_;
    int32_t firstCopy_ = 0; // nothing reads the new registers in front of it
};

} // namespace OXA
