// One run of the pass pipeline: what its steps work with and leave for one another.
#pragma once

#include "ir/program/translation_context.h"
#include "passes/base/pass.h"
#include "pipeline/pass_pipeline.h"

#include <span>

namespace OXA {

struct SPipelineStep;

class CPipelineRun
{
public:
    CPipelineRun(CIRProgram& program, const SPipelineRequest& request, SPipelineResult& result);

    // Up to the first step that fails.
    void Run(std::span<const SPipelineStep> steps);

    CIRProgram& program;
    const SPipelineRequest& request;
    SPipelineResult& result;
    SCompileOptions options; // of the program, without the steps that are left out
    ErrorCode status = ErrorCode::Success;

    // --- Facts about the compile.
    const SHADER_TYPE stage;
    const bool isVec4;
    const uint32_t simdMode;       // of the translator
    const uint32_t registers;      // that a thread has, as the program counts them
    const bool hasSharedFunctions; // that every function may call
    const bool hasTiedFunctions;   // the registers of callers and callees depend on one another
    const bool batchesMessages;

    bool IsFor(COMPILER_CLIENT_TYPE client) const { return program.subject.client == client; }
    bool IsSingleBlock() const { return program.IsSingleBlock(); }
    // The SIMD8 compile of the same shader has run the main steps.
    bool IsOptimizedBefore() const;
    // It has also moved the code to where it stays.
    bool HasMovedBefore() const { return IsOptimizedBefore() && program.savedCodeHasMoved; }
    // An earlier compile of the shader put constants into the payload.
    bool HasPromotedConstants() const;
    // Calls may go through them.
    bool DeclaresInterfaces() const;
    // May be folded further than others.
    bool IsShortPixelShader() const;
    // Above all registers that the program names.
    uint32_t RegisterBound() const { return program.context ? program.context->registers.Bound() : 0; }

    // --- What the last step did that stands for itself.
    bool changed = false;
    bool addedRegisters = false;

    // --- What steps leave for later ones.
    bool foundConstantCompares = false; // branches may go one way only
    bool foundEqualValues = false;      // that folding made
    bool combinedLoads = false;
    bool narrowsInBranches = false; // see CNarrowExecutionPass
    bool movesForBoth = false;      // the SIMD16 compile leaves code where this one moves it
    uint32_t pressure = 0;          // registers alive at a time, at most
    uint32_t previousPressure = 0;
    uint32_t widestInstruction = 0; // registers that one instruction names, at most
    bool usesLinearScan = false;
    bool usesSingleBlockAllocator = false;
    bool maySpill;
    bool isTooLong = false; // to get registers without spills

    // That moved code may keep alive. The SIMD16 compile needs two for each.
    uint32_t RegistersToFill() const { return movesForBoth ? registers / 2 : registers; }
    bool ColorsGraph() const { return !usesLinearScan && !usesSingleBlockAllocator; }

private:
    bool RunStep(const SPipelineStep& step);
};

} // namespace OXA
