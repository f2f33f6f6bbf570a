// Loops of which only the kernel knows the rounds, or which have too many, do several of them in one.
#pragma once

#include "il/il_state.h"
#include "ilrewrite/loop_analysis.h"

namespace OXA {

class CILEmitter;

class CPartialUnroller
{
public:
    // So many rounds become one.
    CPartialUnroller(SShaderILState& program, uint32_t factor) : program_(program), factor_(factor) {}

    // The instructions that it adds; nothing for loops that stay as they are.
    std::optional<int64_t> FindGrowth(const CShaderInstructionList& instructions,
                                      const CILLoopAnalysis& loop) const;
    // In front of the old loop stands one that runs while that many rounds are left:
    //
    //     Loop; leave if the counter comes to its bound within n rounds; n rounds; EndLoop
    //     the old loop, unless the new one was left within a round
    void Write(CShaderInstructionList& old, const CILLoopAnalysis& loop, CILEmitter& emit) const;

private:
    uint32_t StepsToLastTest(const CILLoopAnalysis& loop) const;
    uint64_t FindReach(const CILLoopAnalysis& loop) const;

    struct Writer;

    SShaderILState& program_;
    const uint32_t factor_;
};

} // namespace OXA
