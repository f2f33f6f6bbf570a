// Reads of a run of registers in which every channel has its own place.
#pragma once

#include "ir/emit/emit_helpers.h"

namespace OXA {

// Gives each channel the address of its element: that of the run, and the bytes that source `index` tells.
// Channels that are switched off keep the old one.
void LoadAddresses(EmitContext& code, uint32_t run, uint32_t index);
// Destination 0 receives the elements.
void ReadPerChannel(EmitContext& code, NativeType type, uint32_t run, uint32_t index);

} // namespace OXA
