// Gives a shader's program the shape that rewrites and translators work on.
#pragma once

#include "support/status.h"

namespace OXA {

class CShader;
struct SShaderILState;

// Numbers instructions without a place in the client's text on from the one before them.
ErrorCode FillILInstructionIndices(SShaderILState& program);

// Cuts the main program into its functions. It keeps only its stored form, from which the next attempt
// begins should this one fail.
ErrorCode SplitFunctions(CShader& shader);

// Subroutines become functions that the hardware calls. Fails for programs with other calls, and for
// recursion of the main function.
ErrorCode ConvertSubroutines(SShaderILState& program);

} // namespace OXA
