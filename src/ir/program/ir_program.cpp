/*
 * Builds and ends the program and its functions, and indexes every function behind the main one by
 * identifier for FindFunctionById.
 */
#include "ir/program/ir_program.h"

#include "il/functions.h"
#include "ir/program/translation_context.h"
#include "ir/values/access_versions.h"

namespace OXA {

CIRFunction::CIRFunction(CIRProgram& program, uint32_t identifier, bool isMain)
    : program(program), source(nullptr), identifier(identifier), isMain(isMain), registers(program.pool)
{
}

CIRFunction::CIRFunction(CIRProgram& program, CShaderILFunction& source)
    : program(program), source(&source), identifier(source.Number()),
      isMain(source.Kind() == ILFunctionKind::Main), registers(program.pool)
{
}

CIRFunction::~CIRFunction() = default;

uint32_t CIRFunction::GetCallSiteCount() const { return source ? source->Calls().callSites : 0; }

bool CIRFunction::IsRecursive() const { return source && source->Calls().recursive; }

CIRProgram::CIRProgram(const PLATFORM_STR& platform, const SHardwareFlags& hardware)
    : platform(platform), hardware(hardware)
{
}

// The body runs before members are destroyed, so the flag is already set while the pool and what
// lives in it go.
CIRProgram::~CIRProgram() { isEnding = true; }

uint32_t CIRProgram::NewRegister(uint32_t count) { return context->registers.Take(count); }

ErrorCode CIRProgram::IndexFunctions()
{
    ErrorCode status = ErrorCode::Success;
    // Skips index 0, the main program, which must not be found by identifier. The first failed
    // insert ends the loop.
    for (uint32_t i = 1; i < functions.Size() && Ok(status); ++i)
        status = called_.Insert(functions[i]->identifier, functions[i].Get());
    return status;
}

} // namespace OXA
