// What the compiler does to a shader's program before any stage translates it. The order stands in
// compiler/preparation.cpp; all of them need the main program cut into functions.
#pragma once

#include "client_types.h"
#include "support/status.h"

#include <cstdint>

namespace OXA {

struct SCompileControls;
struct SShaderILState;

// Fills CShaderILFunction::Calls. A step that changes calls runs it again.
ErrorCode BuildCallGraph(SShaderILState& program);

// Puts calls under a condition into blocks of their own.
ErrorCode LowerConditionalCalls(SShaderILState& program);

// Leaves each function one return, at its end.
ErrorCode StructureReturns(SShaderILState& program);

// Lets every continue of a repeat loop ask the loop's condition.
ErrorCode ConvertRepeatLoops(SShaderILState& program);

// Turns switches into branches.
ErrorCode LowerSwitches(SShaderILState& program);

// Replaces short sequences of instructions by shorter ones. `isPrecise` keeps all rounding as it is.
ErrorCode PeepholeOptimizeIL(SShaderILState& program, const SCompileControls& controls, bool isPrecise);

// Computes what is known before the program runs. `replaceReads` also puts constants in the place of
// temporaries that hold them.
ErrorCode PropagateILConstants(SShaderILState& program, bool replaceReads, bool& changed);

// Gives each element of an array a register of its own when no index is chosen at run time.
ErrorCode ScalarizeConstantIndexedTemps(SShaderILState& program);

// Narrows what the client declared as indexed to what the program indexes.
ErrorCode RefineIndexedRegisters(SShaderILState& program, bool hasOutputs);

// Carries out the requests that a program writes into the compiler's own UAV.
ErrorCode LowerShaderExtensions(SShaderILState& program, SHADER_TYPE stage);

// Drops the work for outputs without a reader.
ErrorCode RemoveUnconsumedOutputs(SShaderILState& program);
// What the driver knows about them: a bit for each register that has an entry in `channels`, which names
// the channels that are read. Without a call, and for the first constant, all are.
constexpr uint32_t kAllOutputsConsumed = 0xFFFFFFFF;
void SetConsumedOutputs(SShaderILState& program, uint32_t registers, const uint32_t* channels);

} // namespace OXA
