// Steps of the pipeline that are no transformations: they mark what later ones and the compile driver
// want to know.
#pragma once

#include "passes/base/pass.h"
#include "pipeline/pass_pipeline.h"

namespace OXA {

// A call through a table reads the callee's address of every channel, enabled or not. Whatever computes
// it must run on all of them.
class CUnmaskCallTargetsPass : public CPass
{
public:
    using CPass::CPass;

private:
    bool Visit(CIRInstruction& ir) override;
};

// Lets runs of neighbouring messages leave as a batch.
class CMarkBatchesPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitBlock(CBasicBlock& block) override { Check(block.MarkBatches()); }
};

// Chooses the dimension of the thread group along which the threads of a dispatch should follow one
// another, so that they access memory side by side.
void ArrangeThreadGroup(CIRProgram& program, uint32_t simdMode, SThreadGroup& group);

// Notes which channels of its inputs a pixel shader still reads.
void MarkInputsRead(const CIRProgram& program);

} // namespace OXA
