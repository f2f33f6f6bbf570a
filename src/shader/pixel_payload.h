// What a thread of a pixel shader brings in front of its constants and attributes, as the program and the
// client's state need it. The translator declares the registers, the compile driver lays them out and the
// record tells the client; all three go by this one answer.
#pragma once

#include "ir/payload_kinds.h"
#include "shader/pixel_compile_state.h"
#include "support/status.h"

#include <cstdint>

namespace OXA {

class CPixelShader;
class CShaderInputDecl;

// Where in a pixel something is measured.
enum class PixelPlace : uint8_t
{
    Center,
    Centroid, // of the covered samples
    Sample,
};

struct SPixelPayload
{
    static constexpr uint32_t kFirstBarycentrics = static_cast<uint32_t>(PayloadKind::PerspectivePixel);
    static constexpr uint32_t kFirstSingle = static_cast<uint32_t>(PayloadKind::SampleInfo);

    bool barycentrics[6] = {}; // kinds from PerspectivePixel on
    bool hasDepth = false;
    bool hasW = false;
    bool hasCoverage = false;
    PixelPlace positionOffset = PixelPlace::Center;
    PixelPlace positionInterpolation = PixelPlace::Center;
    bool singleValues[8] = {}; // kinds from SampleInfo on: the client's driver fills them
    // What it knows of samples and centroids comes with the constants that the pipeline prepares.
    bool arePrepared = false;
    bool runsPerSample = false;
    bool mixesCentroidAndSample = false; // on FamA
    bool hasFogAttribute = false;        // an input that only the client's state reads
    bool writesDepth = false;
    bool limitsDepth = false; // the primitive's is a bound for what the program writes

    bool HasBarycentrics(PayloadKind kind) const
    {
        return barycentrics[static_cast<uint32_t>(kind) - kFirstBarycentrics];
    }
    bool HasSingle(PayloadKind kind) const
    {
        return singleValues[static_cast<uint32_t>(kind) - kFirstSingle];
    }
    bool IsPrepared(PayloadKind kind) const
    {
        return arePrepared && (kind == PayloadKind::SampleInfo || kind == PayloadKind::UnpackSelect);
    }

    // In the order in which the hardware delivers them: `span` registers hold a value of all pixels.
    template <class Visit>
    void ForEachHardwareValue(uint32_t halves, uint32_t span, Visit visit) const
    {
        for (uint32_t half = 0; half < halves; ++half)
            visit(PayloadKind::PixelHeader, half, 1);
        for (uint32_t half = 0; half < halves; ++half) {
            for (uint32_t i = 0; i < 6; ++i)
                if (barycentrics[i])
                    visit(static_cast<PayloadKind>(kFirstBarycentrics + i), half, 2 * span);
            if (hasDepth)
                visit(PayloadKind::SourceDepth, half, span);
            if (hasW)
                visit(PayloadKind::SourceW, half, span);
            if (positionOffset != PixelPlace::Center)
                visit(PayloadKind::PositionOffset, half, 1);
            if (hasCoverage)
                visit(PayloadKind::SampleCoverage, half, span);
        }
    }
    // Behind those of the hardware.
    template <class Visit>
    void ForEachSingleValue(Visit visit) const
    {
        for (uint32_t i = 0; i < 8; ++i)
            if (const auto kind = static_cast<PayloadKind>(kFirstSingle + i);
                singleValues[i] && !IsPrepared(kind))
                visit(kind);
    }
};

// Fails for a mode of interpolation that does not exist.
ErrorCode AnalysePixelPayload(const CPixelShader& shader, const SPixelCompileState& state,
                              SPixelPayload& payload);

// How a channel of an input varies. The hardware sets up whole registers, so that the usage of the last
// channel decides what the default mode stands for.
SHADER_INTERPOLATION_MODE ResolveInterpolation(const SPixelCompileState& state,
                                               const CShaderInputDecl& inputs, uint32_t reg,
                                               SHADER_CHANNEL channel);
SHADER_INTERPOLATION_MODE FogInterpolation(const SPixelCompileState& state, const CShaderInputDecl& inputs);
// Where a kernel runs for pixels, samples have no inputs of their own before their phase begins.
SHADER_INTERPOLATION_MODE AtPixels(SHADER_INTERPOLATION_MODE mode);

// The payload that a mode computes with; None for modes that need none.
PayloadKind PositionsOf(SHADER_INTERPOLATION_MODE mode);

// The interpolator finds no centroids: the kernel computes them from the covered samples.
bool TakesCentroidsFromPayload(const CPixelShader& shader);

// Whether the hardware sets up an input with this usage, or the thread has it from elsewhere.
bool IsSetUp(const CPixelShader& shader, SHADER_USAGE usage);
// An input whose channels have several usages is set up when one of them is.
bool NeedsAttribute(const CPixelShader& shader, uint32_t input);

} // namespace OXA
