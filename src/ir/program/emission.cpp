// From the IR of a shader to native code, once the passes are done.
#include "ir/program/ir_program.h"
#include "native/emitter.h"
#include "native/function_jumps.h"

namespace OXA {
ErrorCode CIRProgram::EmitNativeCode(CNativeCodeEmitter& emitter)
{
    if (!emitter.Code() || awaitsRegisters)
        return Refused();
    // The functions stand behind the main program, which must not run into them.
    const bool hasFunctions = functions.Size() > 1;
    const bool jumpsOver = hasFunctions && subject.stage == SHADER_TYPE::Hull;
    const uint32_t end = jumpsOver ? emitter.Code()->NewLabel() : 0;

    // Hull kernels do that for all their phases at once.
    const bool leavesOutSecond =
        path.hasHalfRegisters && subject.stage != SHADER_TYPE::Hull && !IsSingleBlock();
    uint32_t endOfFirst = 0;

    ErrorCode status = leavesOutSecond ? EmitSecondObjectWait(emitter, endOfFirst) : ErrorCode::Success;
    for (uint32_t i = 0; i < functions.Size() && Ok(status); ++i) {
        if (functions[i])
            status = functions[i]->flowGraph->EmitNativeCode(emitter);
        if (Ok(status) && i == 0 && leavesOutSecond)
            status = InsertSecondObjectReturn(emitter, endOfFirst);
        if (!Ok(status) || i > 0 || !hasFunctions)
            continue;
        if (jumpsOver)
            status = EmitJumpToLabel(emitter, end);
        else if (emitter.Hardware().Has(Workaround::CallBeforeMainEnd))
            status = InsertCallBeforeLast(emitter);
    }
    return Ok(status) && jumpsOver ? emitter.Code()->MarkLabel(end) : status;
}

} // namespace OXA
