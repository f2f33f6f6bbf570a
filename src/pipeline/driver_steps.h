// Steps of the pipeline that are no transformations: they mark what later ones and the compile driver
// want to know.
#pragma once

#include "pipeline/pass_pipeline.h"

namespace OXA {

// Whether the threads of a group should rather follow one another along y: its surfaces' places are told by
// x more often.
void FindPreferredDimension(CIRProgram& program);

// Chooses the dimension of the thread group along which the threads of a dispatch should follow one
// another, so that they access memory side by side.
void ArrangeThreadGroup(CIRProgram& program, uint32_t simdMode, SThreadGroup& group);

// Long programs that mostly work on 64-bit integers are faster when the logic on these is emitted as two
// halves.
void HalveLogic(CIRProgram& program);

// Notes which channels of its inputs a pixel shader still reads.
void MarkInputsRead(const CIRProgram& program);

} // namespace OXA
