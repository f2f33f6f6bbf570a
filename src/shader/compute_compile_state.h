// What the client's state asks of one compile of a compute shader.
#pragma once

#include <cstdint>

namespace OXA {

struct SComputeCompileState
{
    // The numbers of groups lie in a buffer. The thread brings the entry of the binding table that has it.
    bool readsGroupCount = false;

    uint32_t addressBytes = 4; // of OpenCL's buffers: 4 or 8

    // Some chips of FamD keep threads free that a group could have; 0 for none.
    bool limitsThreads = false;
    uint32_t mostThreads = 0;
};

} // namespace OXA
