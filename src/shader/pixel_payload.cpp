#include "shader/pixel_payload.h"

#include "device/compiler.h"
#include "shader/pixel_shader.h"

#include <bit>

namespace OXA {
namespace {

using Mode = SHADER_INTERPOLATION_MODE;

// Payload kinds of the modes from Linear on.
constexpr PayloadKind kPositions[] = {PayloadKind::PerspectivePixel,  PayloadKind::PerspectiveCentroid,
                                      PayloadKind::LinearPixel,       PayloadKind::LinearCentroid,
                                      PayloadKind::PerspectiveSample, PayloadKind::LinearSample};

bool IsCentroid(Mode mode)
{
    return mode == Mode::LinearCentroid || mode == Mode::LinearNoPerspectiveCentroid;
}
bool IsSample(Mode mode) { return mode == Mode::LinearSample || mode == Mode::LinearNoPerspectiveSample; }
bool IsDirect3D(const CPixelShader& shader)
{
    const COMPILER_CLIENT_TYPE client = shader.compiler->client;
    return client == COMPILER_CLIENT_TYPE::Direct3D10 || client == COMPILER_CLIENT_TYPE::Direct3D12;
}
bool IsSampleValue(SHADER_USAGE usage)
{
    return usage == SHADER_USAGE::SampleIndex || usage == SHADER_USAGE::SamplePosition;
}

class Analysis
{
public:
    Analysis(const CPixelShader& shader, const SPixelCompileState& state, SPixelPayload& payload)
        : shader_(shader), state_(state), payload_(payload), client_(shader.compiler->client),
          generation_(GenerationOf(shader.compiler->platform)), isDirect3D_(IsDirect3D(shader))
    {
    }

    ErrorCode Run()
    {
        payload_.runsPerSample = state_.runsPerSample || shader_.properties->use.readsRenderTargets;
        payload_.hasCoverage = shader_.properties->use.readsCoverage || shader_.HasPhaseWithEffects();
        ScanInputs();
        // A phase counts the samples by itself.
        if (shader_.program->FunctionsOf(ILFunctionKind::Entry))
            payload_.runsPerSample = state_.runsPerSample;
        ScanOutputs();
        ScanFog();
        PlacePosition();
        ApplyCentroidWorkarounds();
        ChooseSingleValues();
        return status_;
    }

private:
    bool Has(Workaround workaround) const { return shader_.compiler->flags.Has(workaround); }

    void Apply(Mode mode)
    {
        if (mode == Mode::Constant)
            return;
        const PayloadKind kind = PositionsOf(mode);
        if (kind == PayloadKind::None) {
            Merge(status_, Refused());
            return;
        }
        payload_.barycentrics[static_cast<uint32_t>(kind) - SPixelPayload::kFirstBarycentrics] = true;
        payload_.runsPerSample |= IsSample(mode);
        hasCentroid_ |= IsCentroid(mode);
        hasLinear_ |= kind >= PayloadKind::LinearPixel;
        hasSample_ |= IsSample(mode);
    }

    void ScanInputs()
    {
        const CShaderInputDecl& inputs = *shader_.program->inputs;
        for (uint32_t reg = 0; reg <= inputs.GetMaxNumber(); ++reg) {
            if (!inputs.IsDeclared(reg))
                continue;
            Mode last = inputs.GetInterpolationMode(reg);
            for (const SHADER_CHANNEL channel : kChannels) {
                if (!Contains(inputs.GetMask(reg), channel))
                    continue;
                last = ResolveInterpolation(state_, inputs, reg, channel);
                Apply(last);
            }
            for (const SHADER_CHANNEL channel : kChannels)
                if (Contains(inputs.GetMask(reg), channel))
                    NoteSystemValue(inputs.GetUsage(reg, channel), channel, last);
        }
    }

    void NoteSystemValue(SHADER_USAGE usage, SHADER_CHANNEL channel, Mode mode)
    {
        readsSampleValue_ |= IsSampleValue(usage);
        hasSample_ |= IsSampleValue(usage);
        payload_.runsPerSample |= IsSampleValue(usage);
        if (usage != SHADER_USAGE::Position)
            return;
        readsPosition_ = true;
        positionMode_ = mode;
        readsPlace_ |= channel <= SHADER_CHANNEL::Y;
        payload_.hasDepth |= channel == SHADER_CHANNEL::Z;
        payload_.hasW |= channel == SHADER_CHANNEL::W;
    }

    void ScanOutputs()
    {
        const CShaderInOutDecl& outputs = *shader_.program->outputs;
        for (uint32_t reg = 0; reg <= outputs.GetMaxNumber(); ++reg)
            for (const SHADER_CHANNEL channel : kChannels) {
                if (!outputs.IsDeclared(reg))
                    continue;
                const SHADER_USAGE usage = outputs.GetUsage(reg, channel);
                const bool limits =
                    usage == SHADER_USAGE::DepthGreaterEqual || usage == SHADER_USAGE::DepthLessEqual;
                payload_.limitsDepth |= limits;
                payload_.writesDepth |= limits || usage == SHADER_USAGE::Depth;
            }
        payload_.hasDepth |= payload_.limitsDepth;
    }

    void ScanFog()
    {
        const SPixelFog& fog = state_.fog;
        if (!fog.isApplied)
            return;
        Apply(FogInterpolation(state_, *shader_.program->inputs));
        payload_.hasFogAttribute = fog.ReadsInput() && !shader_.program->inputs->IsDeclared(fog.input);
        if (fog.formula == SPixelFog::Formula::None)
            return;
        payload_.hasDepth |= fog.coordinate == SPixelFog::Coordinate::Depth && !payload_.writesDepth;
        payload_.hasW |= fog.coordinate == SPixelFog::Coordinate::W;
    }

    void PlacePosition()
    {
        const bool isCentroid = positionMode_ == Mode::LinearNoPerspectiveCentroid;
        if (payload_.hasDepth && payload_.hasW)
            payload_.positionInterpolation = payload_.runsPerSample ? PixelPlace::Sample
                                             : isCentroid           ? PixelPlace::Centroid
                                                                    : PixelPlace::Center;
        if (!readsPlace_)
            return;
        if (payload_.runsPerSample) {
            payload_.positionInterpolation = PixelPlace::Sample;
            if (positionMode_ == Mode::LinearNoPerspectiveSample)
                payload_.positionOffset = PixelPlace::Sample;
        } else if (isCentroid) {
            payload_.positionInterpolation = PixelPlace::Centroid;
            if (generation_ >= Generation::FamC)
                payload_.positionOffset = PixelPlace::Centroid;
        }
    }

    // Centroids that the hardware gets wrong are computed from the covered samples, or replaced.
    void ApplyCentroidWorkarounds()
    {
        const bool computes = TakesCentroidsFromPayload(shader_);
        if (computes && shader_.properties->use.evaluatesCentroid) {
            Apply(Mode::LinearCentroid);
            if (hasLinear_)
                Apply(Mode::LinearNoPerspectiveCentroid);
        }
        if (!isDirect3D_ || !hasCentroid_)
            return;
        payload_.hasCoverage |= computes;
        if (!hasSample_ || !Has(Workaround::CentroidFromPayloadSelection))
            return;
        payload_.barycentrics[0] |= payload_.barycentrics[1];
        payload_.barycentrics[3] |= payload_.barycentrics[4];
    }

    void ChooseSingleValues()
    {
        const bool isOpenGL = client_ == COMPILER_CLIENT_TYPE::OpenGL,
                   isFamA = generation_ == Generation::FamA;
        payload_.arePrepared = shader_.bindings.HasConstantsInRegisters();
        payload_.mixesCentroidAndSample = isFamA && hasSample_ && hasCentroid_;
        // Blending looks for the colour of the thread's sample.
        const bool countsSamples =
            readsSampleValue_ || shader_.properties->use.readsRenderTargets || state_.runsPerSample ||
            (hasSample_ && ((isOpenGL && payload_.hasCoverage) || state_.blendEquation != 0));
        const bool values[] = {
            generation_ <= Generation::FamB && (countsSamples || state_.needsSampleInfo),
            client_ != COMPILER_CLIENT_TYPE::Direct3D9 && state_.fog.isApplied,
            isOpenGL && readsPosition_,
            isDirect3D_ && payload_.mixesCentroidAndSample,
            isOpenGL && Has(Workaround::AdjustsAlphaForOpenGL) && shader_.CountRenderTargets() > 1,
            isFamA && payload_.hasCoverage,
            isDirect3D_ && hasCentroid_ && Has(Workaround::CentroidFromPayload),
            isOpenGL && state_.roundsPoints && !state_.hasPointSizeInInput,
        };
        static_assert(std::size(values) == std::size(SPixelPayload().singleValues));
        std::ranges::copy(values, payload_.singleValues);
    }

    const CPixelShader& shader_;
    const SPixelCompileState& state_;
    SPixelPayload& payload_;
    const COMPILER_CLIENT_TYPE client_;
    const Generation generation_;
    const bool isDirect3D_;
    ErrorCode status_ = ErrorCode::Success;

    Mode positionMode_ = Mode::None;
    bool readsPosition_ = false;
    bool readsPlace_ = false; // of the position: x or y
    bool readsSampleValue_ = false;
    bool hasCentroid_ = false;
    bool hasLinear_ = false; // any mode without perspective
    bool hasSample_ = false; // inputs of a sample, or its number or place
};

} // namespace

ErrorCode AnalysePixelPayload(const CPixelShader& shader, const SPixelCompileState& state,
                              SPixelPayload& payload)
{
    return Analysis(shader, state, payload).Run();
}

SHADER_INTERPOLATION_MODE ResolveInterpolation(const SPixelCompileState& state,
                                               const CShaderInputDecl& inputs, uint32_t reg,
                                               SHADER_CHANNEL channel)
{
    const Mode mode = inputs.GetInterpolationMode(reg);
    if (mode != Mode::Default)
        return mode;
    const int last = std::bit_width(static_cast<uint32_t>(inputs.GetMask(reg)) | 1) - 1;
    // A state that says nothing asks for the ordinary.
    const auto orLinear = [](Mode chosen) { return chosen == Mode::None ? Mode::Linear : chosen; };
    switch (inputs.GetUsage(reg, static_cast<SHADER_CHANNEL>(last))) {
    case SHADER_USAGE::Position:
        return Mode::LinearNoPerspective;
    case SHADER_USAGE::TextureCoordinate:
        return orLinear(state.textureInterpolation);
    case SHADER_USAGE::Color:
        return orLinear(state.colorInterpolation);
    case SHADER_USAGE::SecondaryColor:
        return orLinear(channel == SHADER_CHANNEL::W ? state.fog.interpolation : state.colorInterpolation);
    case SHADER_USAGE::FogCoordinate:
    case SHADER_USAGE::FogFactor:
        return orLinear(state.fog.interpolation);
    default:
        return Mode::Constant;
    }
}

SHADER_INTERPOLATION_MODE AtPixels(SHADER_INTERPOLATION_MODE mode)
{
    using enum SHADER_INTERPOLATION_MODE;
    return mode == LinearSample ? Linear : mode == LinearNoPerspectiveSample ? LinearNoPerspective : mode;
}

SHADER_INTERPOLATION_MODE FogInterpolation(const SPixelCompileState& state, const CShaderInputDecl& inputs)
{
    const SPixelFog& fog = state.fog;
    const Mode declared =
        inputs.IsDeclared(fog.input) ? inputs.GetInterpolationMode(fog.input) : Mode::Default;
    const Mode mode = declared == Mode::Default ? fog.interpolation : declared;
    return mode == Mode::None ? Mode::Linear : mode;
}

PayloadKind PositionsOf(SHADER_INTERPOLATION_MODE mode)
{
    const uint32_t place = static_cast<uint32_t>(mode) - static_cast<uint32_t>(Mode::Linear);
    return place < std::size(kPositions) ? kPositions[place] : PayloadKind::None;
}

bool TakesCentroidsFromPayload(const CPixelShader& shader)
{
    return IsDirect3D(shader) && shader.compiler->flags.Has(Workaround::CentroidFromPayload);
}

bool IsSetUp(const CPixelShader& shader, SHADER_USAGE usage)
{
    switch (usage) {
    case SHADER_USAGE::FrontFacing:
    case SHADER_USAGE::SampleIndex:
    case SHADER_USAGE::SamplePosition:
        return false;
    case SHADER_USAGE::Position:
        return IsDirect3D(shader);
    default:
        return true;
    }
}

bool NeedsAttribute(const CPixelShader& shader, uint32_t input)
{
    const CShaderInputDecl& inputs = *shader.program->inputs;
    if (!inputs.IsDeclared(input))
        return false;
    const SHADER_MASK mask = inputs.GetMask(input);
    if (mask == SHADER_MASK::None)
        return true;
    for (const SHADER_CHANNEL channel : kChannels)
        if (Contains(mask, channel) && IsSetUp(shader, inputs.GetUsage(input, channel)))
            return true;
    return false;
}

} // namespace OXA
