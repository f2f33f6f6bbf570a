// The register allocator for programs of any shape. It finds out which values are alive at the same time,
// lets copies share their registers, and colours that graph with the registers there are. Values that find
// none go to the thread's scratch memory, and the allocator starts over.
#pragma once

#include "passes/base/pass.h"
#include "passes/regalloc/register_places.h"
#include "support/bit_set.h"

namespace OXA {

class CConstantDefinitions;
class CGroupColoring;
class CInterferenceGraph;
class CSpillCosts;

class CGraphColoringRegisterPass : public CPass
{
public:
    CGraphColoringRegisterPass(CIRProgram& program, const SRegisterBudget& budget,
                               const SCompileOptions& options);

    // --- After the run.
    bool overBudget = false;
    uint32_t registersUsed = 0;
    uint32_t pressure = 0; // registers alive at a time, at most

private:
    void VisitProgram() override;
    // Renames the registers to their places if all have one, and returns whether they do.
    bool TryAllocate();
    ErrorCode BuildInterferences(CInterferenceGraph& graph);
    void MakeRoom(const CInterferenceGraph& graph, const CSpillCosts& costs,
                  const CConstantDefinitions* constants, const CGroupColoring& coloring);
    void SeparateScratchResults(const CDynamicBitSet& shared);
    bool IsOn(CompileOption option) const { return options_[option] != 0; }

    const SRegisterBudget budget_;
    const SCompileOptions& options_;
    CTranslationContext& context_;
    const bool isVec4_;
    const bool hasHalfRegisters_;
    uint32_t round_ = 0;
    bool separatedResults_ = false;
    bool insertedSpills_ = false;
    uint32_t movedInputs_ = 0; // see MoveInputs
    bool triedInputs_ = false;
    bool sharesLoads_ = true; // see CSpillCode
    CDynamicBitSet settled_;  // registers that spilling gains nothing from any more
};

} // namespace OXA
