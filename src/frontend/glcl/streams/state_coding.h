// What a stored shader keeps of the state that it was made for.
#pragma once

#include "frontend/glcl/streams/bit_stream.h"
#include "input_records.h"

namespace OXA {

// Reads into an empty state: what no stream has stays as it is there.
template <class Stream, class InputState>
void CodeState(Stream& stream, InputState& state);

} // namespace OXA
