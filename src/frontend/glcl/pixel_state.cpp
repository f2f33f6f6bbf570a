/*
 * Turns the input state of an OpenGL pixel shader into the settings that its compile uses, and
 * later tells the driver where to put its constants. The two halves run at different times: the
 * state is translated before the shader is prepared, while the constants are placed from the
 * finished payload after the compile has succeeded. Codes from the client are either checked and
 * refused, cut to their valid bits, or passed over in favour of a default, depending on the field.
 */
#include "frontend/glcl/pixel_state.h"

#include "input_records.h"
#include "output_records.h"
#include "shader/pixel_payload.h"
#include "shader/pixel_shader.h"

namespace OXA {
namespace {

using Mode = SHADER_INTERPOLATION_MODE;

// The mode is set even without fog, since a phase adjusts it whether or not fog is applied. The
// other fields are then left alone and their codes aren't checked.
ErrorCode TranslateFog(const SCompilerInputStatePixelShaderOpenGL& state, SPixelFog& fog)
{
    fog.interpolation = Mode::Linear;
    fog.isApplied = state.appliesFog;
    if (!fog.isApplied)
        return ErrorCode::Success;
    constexpr uint32_t kFormulas = 4, kCoordinates = 3, kInputs = 32, kChannels = 4;
    // The ranges are checked before the casts, so no enum gets a value outside its codes: a
    // fogMode of 3 is accepted, 4 is refused.
    if (state.fogMode >= kFormulas || state.fogSource >= kCoordinates || state.fogInput >= kInputs ||
        state.fogVariant >= kChannels)
        return Refused();
    fog.formula = static_cast<SPixelFog::Formula>(state.fogMode);
    fog.coordinate = static_cast<SPixelFog::Coordinate>(state.fogSource);
    fog.input = state.fogInput;
    fog.channel = state.fogVariant;
    fog.interpolation = state.fogInterpolation;
    return ErrorCode::Success;
}

} // namespace

// Writes into the target as it goes, so after a refusal the target is partly filled and should not
// be used.
ErrorCode TranslatePixelState(const SCompilerInputStatePixelShaderOpenGL& state, SPixelCompileState& to)
{
    to.colorInterpolation = state.colorInterpolation;
    // A client that names no mode for textures gets linear interpolation without perspective.
    to.textureInterpolation =
        state.textureInterpolation == Mode::None ? Mode::LinearNoPerspective : state.textureInterpolation;
    to.halvesPrimitiveId = state.optionA;
    to.countsLinesFromBelow = state.negatesDerivativesY;
    // The mask counts only while clamping is on; otherwise it becomes 0 and no target is clamped.
    to.clampedTargets = state.clampsColors ? static_cast<uint8_t>(state.clampedTargets) : 0;
    to.copiedTargets = state.renderTargets;
    to.ignoresCoverageOutput = state.ignoresCoverageOutput;
    to.seesWholeCoverage = state.seesWholeCoverage;
    to.roundsPoints = state.readsScreenPosition;
    to.hasPointSizeInInput = state.hasNoScreenConstants;
    to.blendEquation = state.blendEquation;
    constexpr uint32_t kPlaneCodes = 4, kStandardMask = 3;
    for (uint32_t i = 0; i < SVideoTextures::kRegisters; ++i) {
        // An unknown code isn't an error here: the texture keeps the planes it had by default.
        if (state.videoPlanes[i] < kPlaneCodes)
            to.video.textures[i].planes = static_cast<SVideoTextures::Planes>(state.videoPlanes[i]);
        // Only the low bits count: a swap value of 3 swaps and 2 doesn't, and a standard of 5
        // becomes 1.
        to.video.samplers[i] = {.isConverted = state.convertsVideo[i],
                                .isSwapped = (state.swapsChroma[i] & 1) != 0,
                                .standard = static_cast<uint8_t>(state.videoStandards[i] & kStandardMask)};
    }
    to.runsPerSample = state.runsPerSample;
    to.headerlessTargets = state.sampleOptions[0];
    to.ignoresSourceAlpha = state.sampleOptions[1] != 0;
    to.needsSampleInfo = state.sampleOptions[2] != 0;
    // Marks of written pixels aren't built yet.
    if (state.hasOutputPass ||
        (state.readsScreenPosition && state.screenPositionInput >= CPixelShader::kInputs))
        return Refused();
    return TranslateFog(state, to.fog);
}

// Every value that the payload visits takes one register of 32 bytes, in the order of the visit.
// With SampleInfo and then Fog, sampleInfo is 0 and 8, fogColor is 32, fogValues are 48, 52, 56
// and 60, and the result is 64.
uint32_t PlacePixelDriverConstants(const SPixelPayload& payload, SPixelDriverConstants& constants)
{
    constexpr uint32_t kRegisterBytes = 32;
    uint32_t bytes = 0;
    // Offset 0 is a valid place, so constants that the payload doesn't have need a mark of their
    // own, set before the visit.
    constants.sampleInfo[0] = constants.sampleInfo[1] = constants.fogColor = constants.position =
        constants.screenPosition = constants.sampleMasks = kNoDriverConstants;
    for (uint32_t& value : constants.fogValues)
        value = kNoDriverConstants;
    payload.ForEachSingleValue([&](PayloadKind kind) {
        switch (kind) {
        case PayloadKind::SampleInfo:
            constants.sampleInfo[0] = bytes;
            constants.sampleInfo[1] = bytes + 8;
            break;
        case PayloadKind::Fog:
            constants.fogColor = bytes;
            // Four values of 4 bytes follow the 16 bytes of the colour and fill the register
            // exactly.
            for (uint32_t i = 0; i < 4; ++i)
                constants.fogValues[i] = bytes + 16 + 4 * i;
            break;
        case PayloadKind::PositionCoverage:
            constants.position = bytes;
            break;
        case PayloadKind::MaskSelect:
            constants.sampleMasks = bytes;
            break;
        case PayloadKind::Pixel19:
            constants.screenPosition = bytes;
            break;
        default: // the driver knows what is there
            break;
        }
        // Runs for kinds without an offset here, too, as they still take up their register and
        // move what follows.
        bytes += kRegisterBytes;
    });
    return bytes;
}

} // namespace OXA
