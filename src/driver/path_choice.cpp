/*
 * Decides whether a shader may compile on the scalar path and whether it should start there. The
 * preference is worked out for every generation, but CompileOnEitherPath heeds it only where the
 * scalar path exists.
 */
#include "driver/path_choice.h"

#include "device/compiler.h"
#include "il/declarations_indexed_temp.h"
#include "shader/shader.h"

namespace OXA {
namespace {

// Scratch memory is slower for eight objects than for two.
bool FindsAllArraysInRegisters(const CShaderIndexedTempDecl& arrays)
{
    constexpr uint32_t kEightObjects = 0;
    // The count is tested first, so that no maximum is used when no array is declared. One
    // unmarked channel of a non-empty array decides against the scalar path.
    for (uint32_t i = 0; arrays.GetCount() != 0 && i <= arrays.GetMaxNumber(); ++i)
        for (uint32_t channel = 0;
             arrays.IsDeclared(i) && arrays.GetArraySize(i) != 0 && channel < kChannelCount; ++channel)
            if (!arrays.IsChannelMarked(i, kEightObjects, channel))
                return false;
    return true;
}

bool PrefersScalarPath(const CShader& shader)
{
    constexpr uint32_t kFewOutputs = 8;
    const SShaderILState& program = *shader.program;
    if (GenerationOf(shader.compiler->platform) == Generation::FamD &&
        shader.compiler->client == COMPILER_CLIENT_TYPE::OpenGL)
        return true;
    // Only indexed outputs are limited: a highest number of 7 passes, 8 does not.
    return (!program.outputs->HasIndexing() || program.outputs->GetMaxNumber() < kFewOutputs) &&
           FindsAllArraysInRegisters(*program.indexedTemporaries);
}

} // namespace

SPathChoice ChoosePath(const CShader& shader)
{
    return {GenerationOf(shader.compiler->platform) >= Generation::FamC, PrefersScalarPath(shader)};
}

} // namespace OXA
