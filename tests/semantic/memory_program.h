// Programs that read and change memory, and whether their kernels do that. The interpreter runs them for one
// object after the other; each then has places of its own, unless an operation is atomic.
#pragma once

#include "client_types.h"
#include "semantic/numbered_objects.h"

namespace OXA::TestTools {

inline constexpr uint32_t kConstantBuffers = 8, kResources = 16, kUAVs = 32; // in the binding table

struct MemoryProgram
{
    const char* name;
    const char* text;         // r0 and r1 hold the object's number, and r1 leaves
    uint32_t groupStride = 0; // of the group's variable, if it has structures
};

// With 8, 16 or 32 channels, or as vertices: those have no memory of a group. There are a constant buffer,
// the resources t0 to t2 and the UAVs u0 to u2, of which the last ones have structures of 24 and 20 bytes,
// and the surfaces u3 to u10 with texels.
void ExpectMemory(const MemoryProgram& program, RenderCoreFamily family, uint32_t channels,
                  OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default,
                  COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::Direct3D10);

} // namespace OXA::TestTools
