// A builder's program in a stored shader.
#pragma once

#include "builder_record.h"
#include "frontend/glcl/streams/bit_stream.h"

namespace OXA {

// Reads into an empty program. The writer fails for one that would not come back as it is.
template <class Stream>
void CodeProgram(Stream& stream, s_shader& program);

extern template void CodeProgram(CBitStreamWriter&, s_shader&);
extern template void CodeProgram(CBitStreamReader&, s_shader&);

} // namespace OXA
