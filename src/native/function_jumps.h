// What the emission puts between the functions of one kernel.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

class CNativeCodeEmitter;

// Lets the main function of a hull kernel go on behind the functions that follow it.
ErrorCode EmitJumpToLabel(CNativeCodeEmitter& emitter, uint32_t label);

// On hardware with Workaround::CallBeforeMainEnd, the main function of a kernel with subroutines
// needs a call before it ends. This one goes in front of the last instruction and calls just that.
ErrorCode InsertCallBeforeLast(CNativeCodeEmitter& emitter);

} // namespace OXA
