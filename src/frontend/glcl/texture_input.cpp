#include "frontend/glcl/texture_input.h"

#include "device/compiler.h"
#include "ilrewrite/texture_state.h"
#include "input_records.h"
#include "shader/shader.h"

#include <algorithm>

namespace OXA {
namespace {

void TranslateTextures(const SCompilerInputStateOpenGL& state, STextureState& textures)
{
    constexpr uint32_t kSelectBits = 3;
    for (uint32_t i = 0; i < STextureState::kTextures; ++i) {
        STextureState::Selects& selects = textures.selects[i];
        const uint32_t swizzle = state.textureSwizzles[i];
        for (uint32_t c = 0; c < kChannelCount; ++c)
            selects.channels[c] = swizzle >> kSelectBits * c & 7;
        selects.isPresent = swizzle >> kSelectBits * kChannelCount & 1;

        STextureState::Sampler& sampler = textures.samplers[i];
        for (uint32_t axis = 0; axis < std::size(sampler.wrap); ++axis)
            sampler.wrap[axis] = static_cast<STextureState::Wrap>(state.wrapModes[axis][i]);
        std::ranges::copy(state.borderValues[i], sampler.border);
    }
}

} // namespace

ErrorCode EmulateTextures(CShader& shader, const SCompilerInputStateOpenGL* state)
{
    if (GenerationOf(shader.compiler->platform) != Generation::FamA ||
        shader.program->resources->GetCount() == 0)
        return ErrorCode::Success;
    STextureState textures;
    if (state)
        TranslateTextures(*state, textures);
    return ApplyTextureState(shader, textures);
}

} // namespace OXA
