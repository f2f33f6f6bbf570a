// The list by which a driver copies constants from their buffers into a thread's payload.
#pragma once

#include "error_code.h"
#include "output_common.h"

namespace OXA {

class CPushedConstantTable;

// Registers with up to 256 rows a buffer; Direct3D 9 has one buffer of 512 rows, which counts as two.
ErrorCode GatherConstants(const CPushedConstantTable& constants, bool hasLongBuffer,
                          SCompilerOutputCommon& output);

} // namespace OXA
