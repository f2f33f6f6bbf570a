// The fast register allocator. It knows from where to where each value is alive, and hands out places in the
// order of the code, which needs no graph. Where the register file is full, values go to the thread's scratch
// memory. Where it gives up, it takes back what it joined and spilled, so that the colouring of graphs can
// follow.
#pragma once

#include "ir/register_numbers.h"
#include "passes/base/pass.h"
#include "passes/regalloc/copy_coalescing.h"
#include "passes/regalloc/register_places.h"
#include "passes/regalloc/spill_code.h"
#include "support/sparse_set.h"

namespace OXA {

class CConstantDefinitions;
class CLiveRanges;
class CRangePlacement;
class CRegisterFootprints;
class CSpillCosts;
struct SRangePressure;

class CLinearScanRegisterPass : public CPass
{
public:
    CLinearScanRegisterPass(CIRProgram& program, const SRegisterBudget& budget,
                            const SCompileOptions& options);

    // The colouring follows, and finds places for more values. So this one gives up where it finds none,
    // instead of making room, unless the program is long or has clearly too many values.
    bool onlyPlaces = false;
    // The driver can do without this kernel, so a long program that hardly has room is given up.
    bool isOptional = false;
    // See SSpillRequest.
    bool sharesLoads = true;

    // --- After the run.
    bool hasPlaces = false; // otherwise the registers have their numbers only
    bool isLong = false;    // too long for graph colouring
    // Values were spilled, but the loads that instructions share found no places.
    bool lacksRoomForLoads = false;
    uint32_t registersUsed = 0;
    uint32_t pressure = 0; // registers alive at a time, at most

private:
    enum class Outcome
    {
        Placed,
        MadeRoom, // values went elsewhere, and the others may have places now
        GaveUp,
    };

    void VisitProgram() override;
    void NameClasses(const UnionFind& classes);
    void TakeBack();
    void RestoreNotedProgram();
    Outcome TryAllocate();
    ErrorCode CheckLongBlockEnds(const CLiveRanges& ranges) const;
    ErrorCode FindRanges(CRegisterFootprints* footprints, CLiveRanges& ranges);
    ErrorCode BalanceBanks(CLiveRanges& ranges);
    SPlacingRules ChooseRules(bool isSingleBlock, uint32_t alive) const;
    bool FindPlaces(const CLiveRanges& ranges, SPlacingRules rules, CSparseSet& urgent);
    Outcome MoveValues(const CLiveRanges& ranges, const CRegisterFootprints* footprints, SPlacingRules rules);
    Outcome Spill(CLiveRanges& ranges, const SPlacingRules& rules);
    void KeepScratchHeader(CLiveRanges& ranges);
    Outcome InsertSpills(const CLiveRanges& ranges, const CSpillCosts& costs,
                         const CConstantDefinitions* constants, const CRangePlacement& placement);
    void NotePlaces(const CLiveRanges& ranges, const CRangePlacement& placement);
    uint32_t AddTo(CSparseSet& urgent, const Array<uint32_t>& groups);
    bool Apply(const CLiveRanges& ranges, const CRangePlacement& placement);
    SRangePressure MeasurePressure(const CLiveRanges& ranges, const CConstantDefinitions* leftOut = nullptr);
    uint32_t CountPlaces() const;
    bool HasRoomSomewhere(const CLiveRanges& ranges, const CConstantDefinitions* constants);
    bool IsOn(CompileOption option) const { return options_[option] != 0; }
    bool HasSpilled() const;
    bool SpillsBest(const SRangePressure& measured) const;

    const SRegisterBudget budget_;
    const SCompileOptions& options_;
    CTranslationContext& context_;
    const uint32_t spillsBefore_;  // of the whole program
    SRegisterNumbers namesBefore_; // values that leave their registers get new ones
    uint32_t round_ = 0;
    Array<SIdleCopy> idleCopies_;
    // The program before values left their registers, for TakeBack. Empty as long as none did.
    Array<RefPtr<CIRInstruction>> instructions_; // null behind the last one of each block
    Array<uint32_t> names_;                      // by register operand
    CDynamicBitSet fixed_;                       // registers that must keep their places
    uint32_t movedInputs_ = 0;                   // see MoveInputs
    Array<uint32_t> newPlaces_;                  // see SPlacingRules
    uint32_t movingRounds_ = 0;
    bool hasLoads_ = false; // of spilled values
    SStoredValues values_;
    CDynamicBitSet spilledOnce_; // registers that may still be read in front of the place where they left
    CDynamicBitSet settled_;     // registers that spilling gains nothing from any more
};

} // namespace OXA
