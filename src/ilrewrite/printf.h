// Output of kernels.
#pragma once

#include "support/status.h"

namespace OXA {

class CComputeShader;

// Lets a kernel append what it prints to a buffer. The first dword of the buffer says where the next record
// goes. A record has the number of the format, and of each argument its type and its value; the constant
// register that the shader's properties name has the address where the buffer ends.
//
// The program learns 0, or all ones when the record did not fit. Then all ones are in its place, if there is
// room for them.
ErrorCode LowerPrintf(CComputeShader& shader);

} // namespace OXA
