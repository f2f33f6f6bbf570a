// Removes copies: the readers of a move read what it copied, or the instruction that computes its source
// writes the move's result at once. Where no copy is left, the program's features say so.
#pragma once

#include "passes/analysis/remove_dead_code.h"

namespace OXA {

class CPropagateMovesPass : public CTidyPass
{
public:
    using CTidyPass::CTidyPass;

private:
    void VisitProgram() override;
    bool Visit(CIRInstruction& ir) override;

    // What both paths do.
    bool MergeModifiers(const CIRInstruction& user, uint32_t index, const CIRInstruction& move,
                        SIRSource& read) const;
    void RemoveUnused(CIRInstruction& move);

    // The scalar path.
    void ReadThroughScalarMoves(CIRInstruction& user);
    void ReadThroughScalarMove(CIRInstruction& user, uint32_t index, CIRInstruction& move);
    void ReadThroughTypedMove(CIRInstruction& user, uint32_t index, const CIRInstruction& move);
    void MergeIntoDefinition(CIRInstruction& move);
    bool WidensColor(const CIRInstruction& move, const SIRDestination& half) const;
    bool MayMergeIntoDefinition(const CIRInstruction& move, const CIRInstruction& definition) const;

    // vec4_moves.cpp
    void ReadThroughVec4Moves(CIRInstruction& user);
    bool ReadThroughVec4Move(CIRInstruction& user, uint32_t index, const CIRInstruction& move);
    bool ReadOldValueThrough(CIRInstruction& user, uint32_t index, const CIRInstruction& move);
    void SimplifyVec4Move(CIRInstruction& move);
    void SaturateDefinitions(CIRInstruction& move);
    bool TakeOverDefinition(CIRInstruction& move);
    bool RenameResult(CIRInstruction& move);

    // move_signs.cpp: whether a move copies a value that its absolute flag cannot change.
    bool IsNeverNegative(const CIRInstruction& move) const;
    bool IsPositiveMaximum(const CIRInstruction& maximum, uint32_t components) const;
    bool IsSumOfSquares(const CIRInstruction& sum) const;

    Array<uint32_t> copies_; // results of the copies that the walk left in place
};

} // namespace OXA
