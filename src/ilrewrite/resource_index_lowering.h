// Resources that a program chooses by an index. Where messages have to name the resource, each access becomes
// one for every resource that the index may reach.
//
//     sample r1, r2, t0[r0.x + 2]     if r0.x <= 1
//                                         if r0.x == 0: sample r1, r2, t0[2]  else: sample r1, r2, t0[3]
//                                     else
//                                         sample r1, r2, t0[4]
//                                     endif
#pragma once

#include "client_types.h"
#include "support/status.h"

namespace OXA {

struct SShaderILState;
struct SShaderInputDescriptor;

// The most for all such accesses of a program together. With more a short one would compile for many seconds.
constexpr uint32_t kMostResourceChoices = 0x10000;

// In all functions of the program. Messages of pixel and compute kernels take the index of a texture or
// buffer, and those of all kernels that of a sampler. These stay, but for a choice between few that differs
// from channel to channel: for one between many the translation makes a loop (`ServeLanesInTurn`). Fails
// where a range of the program has no place in the client's layout.
ErrorCode LowerResourceIndices(SShaderILState& program, const SShaderInputDescriptor& bindings,
                               SHADER_TYPE stage);

} // namespace OXA
