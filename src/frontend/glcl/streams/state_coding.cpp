#include "frontend/glcl/streams/state_coding.h"

#include <iterator>

namespace OXA {
namespace {

template <class Stream>
class StateCoder
{
public:
    explicit StateCoder(Stream& stream) : bits_(stream) {}

    void Code(SCompilerInputStateOpenGL& state)
    {
        constexpr uint32_t kSelectors = 4, kSelectorBits = 3;
        constexpr uint16_t kIsOn = 1 << kSelectors * kSelectorBits;
        CodeUsed(
            state.textureSwizzles, [](uint16_t swizzle) { return (swizzle & kIsOn) != 0; },
            [this](uint16_t& swizzle) {
                uint32_t carried = kIsOn;
                for (uint32_t i = 0; i < kSelectors; ++i)
                    carried |= bits_.Below(swizzle >> i * kSelectorBits & 7, 6) << i * kSelectorBits;
                bits_.Keep(swizzle, carried);
            });
        CodeArray(state.switches, [this](uint8_t& value) { bits_.CodeBits(value, 1); });
        for (auto& modes : state.wrapModes)
            CodeArray(modes, [this](uint32_t& mode) { bits_.CodeBits(mode, 2); });
        CodeUsed(
            state.borderValues,
            [](const uint32_t(&border)[4]) { return std::ranges::any_of(border, IsSet<uint32_t>); },
            [this](uint32_t(&border)[4]) {
                for (uint32_t& value : border)
                    bits_.CodeNumber(value);
            });
        bits_.CodeNumber(state.clientState);
    }

    void Code(SCompilerInputStateVertexShaderOpenGL& state)
    {
        Code(state.common);
        CodeFlag(state.fixesInputs);
        CodeArray(state.convertsElement, [this](ClientBool& value) { CodeFlag(value); });
        CodeUsed(state.elementFormats, IsSet<VERTEX_ELEMENT_FORMAT>, [this](VERTEX_ELEMENT_FORMAT& format) {
            constexpr uint32_t kFormats = 21;
            bits_.Keep(format, bits_.Below(static_cast<uint32_t>(format) - 1, kFormats) + 1);
        });
        CodeFlag(state.clampsColors);
        bits_.CodeBits(state.clipPlanes, 8);
    }

    void Code(SCompilerInputStateHullShaderOpenGL& state)
    {
        Code(state.common);
        for (uint8_t& option : state.options)
            bits_.CodeBits(option, 1);
        CodeFlag(state.hasDefaultLevels);
        bits_.CodeNumber(state.controlPoints);
    }

    void Code(SCompilerInputStateDomainShaderOpenGL& state)
    {
        Code(state.common);
        CodeFlag(state.option);
        bits_.CodeNumber(state.controlPoints);
        bits_.CodeBits(state.clipPlanes, 8);
    }

    void Code(SCompilerInputStateGeometryShaderOpenGL& state)
    {
        Code(state.common);
        CodeFlag(state.option);
        bits_.CodeBits(state.clipPlanes, 8);
    }

    void Code(SCompilerInputStateComputeShaderOpenGL& state)
    {
        Code(state.common);
        CodeFlag(state.usesSecondOffset);
        CodeFlag(state.optionFamD);
        bits_.CodeNumber(state.valueFamD);
    }

    void Code(SCompilerInputStatePixelShaderOpenGL& state)
    {
        const auto number = [this](auto& value) { bits_.CodeNumber(value); };
        Code(state.common);
        CodeArray(state.convertsVideo, [this](ClientBool& value) { CodeFlag(value); });
        CodeArray(state.carriedSamplerBytes, [this](uint8_t& value) { bits_.CodeBits(value, 1); });
        CodeArray(state.videoStandards, number);
        CodeArray(state.swapsChroma, number);
        number(state.colorInterpolation);
        number(state.textureInterpolation);
        CodeFlag(state.appliesFog);
        if (state.appliesFog) {
            for (uint32_t* word : {&state.fogMode, &state.fogSource, &state.fogInput, &state.fogVariant})
                number(*word);
            number(state.fogInterpolation);
            std::ranges::for_each(state.carriedFogWords, number);
        }
        CodeFlag(state.negatesDerivativesY);
        bits_.CodeBits(state.carriedWord, 4);
        CodeFlag(state.clampsColors);
        bits_.CodeBits(state.clampedTargets, 8);
        CodeFlag(state.hasOutputPass);
        bits_.CodeBits(state.outputPass, 4);
        bits_.CodeBits(state.renderTargets, 8);
        CodeFlag(state.ignoresCoverageOutput);
        CodeFlag(state.optionA);
        CodeArray(state.videoPlanes, [this](uint32_t& planes) { bits_.CodeBits(planes, 2); });
        if (bits_.Flag(state.blendEquation != 0)) {
            bits_.CodeBits(state.blendEquation, 4);
            CodeFlag(state.runsPerSample);
        }
        bits_.CodeBits(state.sampleOptions[0], 8);
        bits_.CodeBits(state.sampleOptions[1], 1);
    }

private:
    template <class T>
    static bool IsSet(const T& value)
    {
        return value != T{};
    }

    void CodeFlag(ClientBool& flag) { bits_.CodeBits(flag, 1); }

    // Up to the last entry that says something.
    template <class T, size_t size>
    uint32_t CodeCount(const T (&entries)[size], const auto& isUsed)
    {
        uint32_t count = size;
        while (count != 0 && !isUsed(entries[count - 1]))
            --count;
        count = bits_.Number(Stream::kReads ? 0 : count);
        if (count <= size)
            return count;
        bits_.Fail();
        return 0;
    }

    template <class T, size_t size>
    void CodeArray(T (&entries)[size], const auto& code)
    {
        const uint32_t count = CodeCount(entries, IsSet<T>);
        std::for_each_n(entries, count, code);
    }

    // The others are a bit.
    template <class T, size_t size>
    void CodeUsed(T (&entries)[size], const auto& isUsed, const auto& code)
    {
        const uint32_t count = CodeCount(entries, isUsed);
        for (uint32_t i = 0; i < count; ++i)
            if (bits_.Flag(isUsed(entries[i])))
                code(entries[i]);
    }

    CBitFields<Stream> bits_;
};

} // namespace

template <class Stream, class InputState>
void CodeState(Stream& stream, InputState& state)
{
    StateCoder<Stream>(stream).Code(state);
}
#define OXA_STATE(Stage)                                                                                     \
    template void CodeState(CBitStreamWriter&, SCompilerInputState##Stage##ShaderOpenGL&);                   \
    template void CodeState(CBitStreamReader&, SCompilerInputState##Stage##ShaderOpenGL&);
OXA_STATE(Vertex)
OXA_STATE(Hull)
OXA_STATE(Domain)
OXA_STATE(Geometry)
OXA_STATE(Pixel)
OXA_STATE(Compute)
#undef OXA_STATE

} // namespace OXA
