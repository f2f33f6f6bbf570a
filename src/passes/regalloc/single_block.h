// The register allocator for programs of one block. Every value keeps its place from where it is written
// first to where it is read last, and places are handed out in the order of the code. That needs no graph.
// When some value finds none, the colouring of graphs has to follow, which can also use memory.
#pragma once

#include "passes/base/pass.h"
#include "passes/regalloc/register_places.h"

namespace OXA {

class CIntervalGroups;

class CSingleBlockRegisterPass : public CPass
{
public:
    CSingleBlockRegisterPass(CIRProgram& program, const SRegisterBudget& budget,
                             const SCompileOptions& options)
        : CPass(program), budget_(budget), options_(options), context_(*program.context)
    {
    }

    // --- After the run.
    bool hasPlaces = false; // otherwise the registers have their numbers only
    uint32_t registersUsed = 0;
    uint32_t pressure = 0; // registers alive at a time, at most

private:
    void VisitProgram() override;
    void FindIntervals(CIntervalGroups& groups);
    void UseSources(CIntervalGroups& groups, const CIRInstruction& ir, int32_t position) const;
    void UseDestinations(CIntervalGroups& groups, const CIRInstruction& ir, int32_t position) const;
    void MeasurePressure(const CIntervalGroups& groups);

    const SRegisterBudget budget_;
    const SCompileOptions& options_;
    CTranslationContext& context_;
};

} // namespace OXA
