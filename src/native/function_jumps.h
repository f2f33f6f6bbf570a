// What the emission puts between the functions of one kernel.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

class CNativeCodeEmitter;

// Lets the main function of a hull kernel go on behind the functions that follow it.
ErrorCode EmitJumpToLabel(CNativeCodeEmitter& emitter, uint32_t label);

// A thread with one object has no use for the channels of a second one. Where it starts with them, they would
// never leave a loop, so that they wait for the thread's end. What is emitted between the two calls runs
// without them. The first one makes the label that the second one needs.
ErrorCode EmitSecondObjectWait(CNativeCodeEmitter& emitter, uint32_t& end);
ErrorCode InsertSecondObjectReturn(CNativeCodeEmitter& emitter, uint32_t end);

// On hardware with Workaround::CallBeforeMainEnd, the main function of a kernel with subroutines
// needs a call before it ends. This one goes in front of the last instruction and calls just that.
ErrorCode InsertCallBeforeLast(CNativeCodeEmitter& emitter);

} // namespace OXA
