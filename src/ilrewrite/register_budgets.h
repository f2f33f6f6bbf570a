// How many registers a shader can spare for what is faster in a register than in memory.
#pragma once

#include "client_types.h"

namespace OXA {

class CShader;
class CShaderCompiler;

// What the threads of a compute shader find in their payload beside constants.
struct SComputePayloadUse
{
    uint32_t groupSize[3] = {1, 1, 1};
    bool synchronizes = false; // the threads of a group wait for each other, so that all of them must run
    bool hasFlatId = false;
    uint32_t globalIds = 0; // a bit for each dimension, as with local IDs
    uint32_t localIds = 0;
};

// In registers of four channels. Compute shaders give their payload.
uint32_t GetPushConstantLimit(const CShaderCompiler& compiler, const CShader& shader,
                              const SComputePayloadUse* compute);

// Chooses the channels of indexed arrays that stay in registers, for each kind of kernel.
void PromoteIndexedTempArrays(const CShaderCompiler& compiler, CShader& shader);

} // namespace OXA
