// Gives a value and what it is copied into the same register, so that the copy needs no instruction.
#pragma once

#include "passes/regalloc/group_building.h"
#include "support/sparse_set.h"

namespace OXA {

class CBasicBlock;
class CTranslationContext;
struct SCompileOptions;

// A copy that left the program, and where it stood.
struct SIdleCopy
{
    RefPtr<CIRInstruction> ir;
    CBasicBlock* block = nullptr;
    CIRInstruction* next = nullptr;
};

class CCopyCoalescer
{
public:
    // The groups know what interferes. Footprints are null where channels never follow different branches.
    CCopyCoalescer(CTranslationContext& context, CRegisterGroupSet& groups, CRegisterFootprints* footprints,
                   const SCompileOptions& options)
        : context_(context), groups_(groups), footprints_(footprints), options_(options)
    {
    }
    // One walk over the program. Copies that became idle are removed. True in changed when registers
    // became one.
    ErrorCode Run(const CIRProgram& program, bool& changed);
    // The same walk over a list of all instructions with tied sources, the last one in the code first.
    ErrorCode Run(const Array<CIRInstruction*>& ties, bool& changed);
    uint32_t joined = 0;                 // registers, by the last walk
    Array<SIdleCopy>* removed = nullptr; // gets the removed copies, if a caller may put them back

private:
    ErrorCode EndWalk(bool& changed);
    void Visit(CIRInstruction& ir); // with tied sources
    bool IsWanted(const CIRInstruction& ir) const;
    // Returns how many registers were joined to others.
    uint32_t Coalesce(const CIRInstruction& ir);
    uint32_t CoalesceDestination(const CIRInstruction& ir, uint32_t destination);
    // Whether a value brings neighbours along that take the places of more others than it fills.
    bool Displaces(const CIRInstruction& ir, uint32_t index, uint32_t offset, uint32_t value) const;
    // Lays the group of one register over that of another.
    uint32_t TryJoin(uint32_t reg, uint32_t into);
    bool PrefersOtherWay(uint32_t from, uint32_t target) const;
    bool CanJoin(const SRegisterGroup& group, const SRegisterGroup& into, uint32_t offset) const;
    bool IsTaken(const SIROperand& operand) const;

    CTranslationContext& context_;
    CRegisterGroupSet& groups_;
    CRegisterFootprints* const footprints_;
    const SCompileOptions& options_;
    // Payload registers that took over what they send. Other messages that want these keep their copies.
    CSparseSet taken_;
    const CBasicBlock* block_ = nullptr; // that the walk has reached
    bool isFirstWalk_ = true;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
