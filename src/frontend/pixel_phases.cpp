#include "frontend/pixel_phases.h"

#include "driver/compile_entry.h"
#include "il/declarations_indexed_temp.h"
#include "ilrewrite/small_arrays.h"

namespace OXA {

ErrorCode PreparePhase(CPixelShader& main, CPixelShader& phase)
{
    main.properties->hasPhases = phase.properties->hasPhases = true;
    ErrorCode status = phase.compiler->PrepareShader(phase);
    if (Ok(status))
        status = main.DeclareRegistersOf(phase);
    return Ok(status) ? CloseEmptyProgram(main) : status;
}

ErrorCode AddPhase(CPixelShader& main, CPixelShader& phase)
{
    const ErrorCode status = main.AddPhase(phase);
    const bool hasArrays = phase.program->indexedTemporaries->GetCount() != 0;
    if (Ok(status) && hasArrays && main.controls[CompileControl::PromoteIndexedTemporaries])
        PromoteIndexedTempArrays(*main.compiler, main);
    return status;
}

} // namespace OXA
