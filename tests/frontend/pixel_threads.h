// Threads of pixel kernels, as every client's driver starts them: by the record of the compile, with values
// that the tests know.
//
// The pixels of a thread are squares of 2 x 2 side by side, from kFirstX and kFirstY on.
#pragma once

#include "frontend/record_checks.h"
#include "output_pixel.h"
#include "shared/kernel/shared_units.h"
#include "shared/platform.h"
#include "shared/vertices.h"

#include <gmock/gmock.h>

#include <bit>
#include <map>
#include <optional>
#include <span>
#include <vector>

namespace OXA::TestTools {

// An input over the primitive: x and y weigh the position between its corners.
struct Plane
{
    float x = 0;
    float y = 0;
    float constant = 0;

    float At(const std::array<float, 2>& position) const
    {
        return x * position[0] + y * position[1] + constant;
    }
    // The same all over the primitive: what its last corner has.
    float Flat() const { return y != 0 ? constant + y : constant; }
};

// Two registers, as the hardware sets an attribute up. Only one that the record calls constant has the value
// of the last corner; the others have that of the first one, and the ways to the next two.
inline void SetAttribute(NativeThread& thread, unsigned reg, const std::array<Plane, 4>& planes, bool isFlat)
{
    for (unsigned pair = 0; pair < 2; ++pair) {
        std::array<float, 8> values;
        for (unsigned i = 0; i < 2; ++i) {
            const Plane& own = planes[2 * pair + i];
            const Plane plane = isFlat ? Plane{.constant = own.Flat()} : own;
            std::ranges::copy(std::array{plane.x, plane.y, std::bit_cast<float>(Noise()), plane.constant},
                              &values[4 * i]);
        }
        thread.SetFloats(reg + pair, values);
    }
}

class PixelThreads
{
public:
    static constexpr unsigned kFirstX = 100, kFirstY = 40;
    static constexpr unsigned kWidths[] = {8, 16, 32};
    // In the binding table.
    static constexpr unsigned kFirstTarget = 3, kFirstConstants = 16;
    static constexpr unsigned kScratch = 0x5400;

    explicit PixelThreads(RenderCoreFamily family) : PixelThreads(PlatformOf(family)) {}
    explicit PixelThreads(const PLATFORM_STR& platform)
        : family(platform.renderCore), halfSpacing(HalfSpacingOf(platform))
    {
    }

    const RenderCoreFamily family;
    const uint32_t halfSpacing;

    // --- Of the next run. What is missing is 0.
    std::map<uint32_t, std::array<Plane, 4>> inputs;
    std::map<uint32_t, std::vector<Vec4>> buffers;
    // A bit for each pixel. The others run as well where a square of four has some, and are off elsewhere,
    // where their values are noise.
    uint32_t covered = ~0u;
    // Four bits for each square of four pixels: the sample that they run for. FamA and FamB count it from the
    // one that the thread begins with.
    uint32_t samples = 0x67452301;
    bool isFrontFacing = true;
    std::optional<uint32_t> primitive; // its number, which arrives where the record asks for it
    SharedUnits units;
    std::map<std::pair<unsigned, unsigned>, Vec4> held; // by target and pixel, as FamD reads it

    bool writesStencil = false;
    bool flushesTinyHalves = false; // where the thread begins
    bool namesSamples = false;      // the client's state, whether or not the program asks for them
    bool listsTargets = true; // the record, those of the program; else it has those of the client's state

    unsigned width = 0;           // of the last run, in pixels
    bool servesFewPixels = false; // the program needs messages for one width only
    // Inputs that the client's state adds: among those of the program, or behind them.
    void NoteAttribute(uint32_t reg, std::optional<bool> isConstant = {})
    {
        isAttribute_[reg] = true;
        isConstant_[reg] = isConstant;
    }
    std::optional<uint32_t> lastAttribute;

    static std::array<unsigned, 2> PlaceOf(unsigned pixel)
    {
        return {kFirstX + pixel / 4 * 2 + pixel % 2, kFirstY + pixel / 2 % 2};
    }
    // Between the corners, as a kind of interpolation has it: see SCompilerOutputPixelShader_FamA.
    static std::array<float, 2> PositionOf(unsigned pixel, unsigned kind)
    {
        return {0.25f * static_cast<float>(pixel % 2 + pixel / 4) + static_cast<float>(kind),
                0.5f * static_cast<float>(pixel / 2 % 2) - static_cast<float>(kind)};
    }
    unsigned SampleOf(unsigned pixel) const { return (samples >> pixel / 4 * 4 & 15) + FirstSample(width); }
    unsigned FirstSample(unsigned pixels) const
    {
        return family <= RenderCoreFamily::FamB && pixels <= 16 ? kFirstSample : 0;
    }
    // From the pixel's corner, where it has eight.
    static std::array<float, 2> PositionOfSample(unsigned sample)
    {
        constexpr float kPositions[][2] = {{0.0625f, -0.1875f},  {-0.0625f, 0.1875f}, {0.3125f, 0.0625f},
                                           {-0.1875f, -0.3125f}, {-0.3125f, 0.3125f}, {-0.4375f, -0.0625f},
                                           {0.1875f, 0.4375f},   {0.4375f, -0.4375f}};
        return {kPositions[sample][0] + 0.5f, kPositions[sample][1] + 0.5f};
    }
    static uint32_t SamplesCovered(unsigned pixel) { return pixel % 7 == 4 ? 0 : (pixel * 37 + 6) & 0xFF; }
    // Has one value in the upper row of each quad, and another one in the lower.
    static Plane PlaneOfRows(float upper, float lower)
    {
        // Integers may look like no numbers, which have no distance.
        const bool isFlat = std::bit_cast<uint32_t>(upper) == std::bit_cast<uint32_t>(lower);
        return {.y = isFlat ? 0 : 2 * (lower - upper), .constant = upper};
    }
    static float DepthOf(unsigned pixel) { return 0.5f + static_cast<float>(pixel) / 64; }
    static float WOf(unsigned pixel) { return static_cast<float>(1u << pixel % 4); }

    static std::span<const uint8_t> KernelOf(const SCompilerOutputPixelShader_FamA& core, unsigned kernel)
    {
        EXPECT_EQ(core.code.kernelBytes[kernel] % 64, 0u); // where another kernel may begin
        return {static_cast<const uint8_t*>(core.code.kernels[kernel]), core.code.kernelBytes[kernel]};
    }
    // The constants lie behind what the hardware brings.
    std::vector<PixelWrite> Run(const SCompilerOutputPixelShader_FamA& core, unsigned kernel,
                                const std::vector<Vec4>& constants)
    {
        width = kWidths[kernel];
        units.pixels.clear();
        units.messages.clear();
        units.reached.clear();
        units.written.clear();
        if (!units.surfaces.contains(kFirstTarget)) // other layouts have something else there
            units.textures.try_emplace(kFirstTarget, Texture{.samples = 8});
        units.pixelValues = {.color = !core.hasNoEffect,
                             .coverage = core.writesCoverage != 0,
                             .depth = core.depthOutput != 0,
                             .stencil = writesStencil};
        units.coveredPixels = covered;
        for (const auto& [place, color] : held)
            for (unsigned c = 0; c < 4; ++c)
                units.targets[{kFirstTarget + place.first, place.second}][c] =
                    std::bit_cast<uint32_t>(color[c]);
        for (const auto& [number, values] : buffers) {
            const std::span<const std::byte> bytes = std::as_bytes(std::span(values));
            std::vector<uint8_t>& surface = units.surfaces[kFirstConstants + number].bytes;
            surface.resize(bytes.size());
            std::ranges::transform(bytes, surface.begin(), std::to_integer<uint8_t>);
        }
        units.PutScratch(kScratch, core.scratchBytes);
        NativeThread thread(KernelOf(core, kernel), static_cast<Family>(family), units.Target(),
                            RunningPixels(core));
        thread.halfSpacing = halfSpacing;
        thread.hasInfinities = !core.isOfDirect3D9;
        if (core.isSingleBlock)
            ForbidBranches(thread);
        if (flushesTinyHalves)
            thread.SetArchitecture(kControlRegister, 0, 0);
        FillRegisters(thread);
        unsigned next = FillHardwareValues(thread, core, kernel);
        EXPECT_EQ(next, core.payloadRegisters[kernel]);
        for (size_t i = 0; i < constants.size(); i += 2)
            thread.SetFloats(next++, {constants[i].data(), 8});
        FillAttributes(thread, core, next);
        const size_t firstSample = units.samples.size();
        thread.Run();
        EXPECT_THAT(thread.notes, testing::IsEmpty());
        // Kernels ask the first target how many samples there are. Clients have it bound for that.
        if (core.runsPerSample || core.queriesSamplePositions)
            units.reached.erase(kFirstTarget);
        ExpectBindingsOf(core, units, family);
        ExpectUsesOf(core, firstSample);
        LeaveOutChannels(core);
        return units.pixels;
    }

private:
    static constexpr unsigned kFirstSample = 2;

    uint32_t RunningPixels(const SCompilerOutputPixelShader_FamA& core) const
    {
        const auto all = static_cast<uint32_t>((uint64_t{1} << width) - 1);
        uint32_t running = core.needsDerivatives ? 0 : covered;
        for (uint32_t square = 15; square != 0 && core.needsDerivatives; square <<= 4)
            running |= covered & square ? square : 0;
        return running & all ? running & all : all;
    }

    // What the client's driver switches on by the record, for all that the thread did.
    void ExpectUsesOf(const SCompilerOutputPixelShader_FamA& core, size_t firstSample) const
    {
        const bool isApart = core.common.hasIndexedHighSamplers; // two places for each
        const uint32_t count = 32 << isApart;
        uint32_t samplers = 0, written = 0;
        for (const SampleRequest& request : std::span(units.samples).subspan(firstSample))
            if (request.operation <= SampleOperation::GatherCompare ||
                request.operation == SampleOperation::QueryLevel)
                samplers |= request.sampler < count ? 1u << (request.sampler >> isApart) : 0;
        // Pipelines of Direct3D 12 have places of their own for them.
        EXPECT_TRUE(units.pipeline || (samplers & ~core.samplers) == 0) << samplers;
        for (const PixelWrite& write : units.pixels)
            written |= 1u << write.pixel;
        EXPECT_TRUE(core.discards || written == (RunningPixels(core) & covered)) << written;
        // What the client's state has written stands in front of the program's views.
        const bool writesViews = std::ranges::any_of(
            units.written, [](unsigned place) { return place >= kFirstConstants && IsOfProgram(place); });
        EXPECT_TRUE(!writesViews || (core.accessesMemory && !core.hasNoEffect));
        for (const PixelWrite& write : units.pixels)
            EXPECT_TRUE(core.hasNoEffect || !listsTargets || (core.renderTargets >> write.target & 1))
                << "target " << write.target;
    }

    // Targets of the last generation keep what the record doesn't name.
    void LeaveOutChannels(const SCompilerOutputPixelShader_FamA& core)
    {
        if (family < RenderCoreFamily::FamD)
            return;
        const auto& channels = static_cast<const SCompilerOutputPixelShader_FamD&>(core).outputChannels;
        for (PixelWrite& write : units.pixels)
            for (unsigned c = 0; c < 4; ++c)
                if (!(channels[listsTargets ? write.target : write.binding - kFirstTarget] >> c & 1))
                    write.color[c] = Noise();
    }

    unsigned FillHardwareValues(NativeThread& thread, const SCompilerOutputPixelShader_FamA& core,
                                unsigned kernel) const
    {
        const unsigned channels = std::min(kWidths[kernel], 16u), halves = kWidths[kernel] / channels;
        const uint32_t running = RunningPixels(core);
        const auto runs = [running](unsigned pixel) { return (running >> pixel & 1) != 0; };
        // Sides and samples have a meaning where the record asks for them.
        const bool hasSide = family < RenderCoreFamily::FamC ||
                             static_cast<const SCompilerOutputPixelShader_FamC&>(core).readsFrontFacing;
        const uint32_t side = isFrontFacing == hasSide ? 0 : 0x8000,
                       squares = core.runsPerSample || namesSamples ? samples : ~samples;
        thread.SetRegister(
            0, StageHeader((Noise() & 0xFFFF0000) | side | kFirstSample / 2 << 6, Noise(), 0, kScratch));
        unsigned next = 1;
        for (unsigned half = 0; half < halves; ++half) {
            std::vector<uint32_t> header(8, Noise());
            for (unsigned quad = 0; quad < 4; ++quad) {
                const auto [x, y] = PlaceOf(half * channels + 4 * quad);
                const bool isThere = (running >> (half * channels + 4 * quad) & 15) != 0;
                header[2 + quad] = isThere ? x | y << 16 : Noise();
            }
            header[0] = (squares >> 16 * half & 0xFFFF) | (Noise() & 0xFFFF0000);
            header[7] = (covered >> half * channels & 0xFFFF) | (Noise() & 0xFFFF0000);
            thread.SetRegister(next++, header);
        }
        for (unsigned half = 0; half < halves; ++half) {
            const auto fill = [&](auto valueOf) {
                for (unsigned block = 0; block < channels / 8; ++block, ++next) {
                    std::array<float, 8> values;
                    for (unsigned i = 0; i < 8; ++i) {
                        const unsigned pixel = half * channels + 8 * block + i;
                        values[i] = runs(pixel) ? valueOf(pixel) : std::bit_cast<float>(Noise());
                    }
                    thread.SetFloats(next, values);
                }
            };
            for (unsigned kind = 0; kind < 6; ++kind)
                for (unsigned block = 0; core.barycentrics[kind] && block < channels / 8; ++block)
                    for (unsigned axis = 0; axis < 2; ++axis, ++next) {
                        std::array<float, 8> values;
                        for (unsigned i = 0; i < 8; ++i) {
                            const unsigned pixel = half * channels + 8 * block + i;
                            values[i] =
                                runs(pixel) ? PositionOf(pixel, kind)[axis] : std::bit_cast<float>(Noise());
                        }
                        thread.SetFloats(next, values);
                    }
            if (core.bringsDepth)
                fill(DepthOf);
            if (core.bringsW)
                fill(WOf);
            if (core.positionOffset != 0) {
                std::vector<uint32_t> offsets(8, Noise());
                std::fill_n(offsets.begin(), channels / 2, 0);
                for (unsigned i = 0; i < 2 * channels; ++i) {
                    const auto offset = PositionOfSample(SampleOf(half * channels + i / 2))[i % 2] * 16;
                    offsets[i / 4] |= static_cast<uint32_t>(offset) << i % 4 * 8;
                }
                thread.SetRegister(next++, offsets);
            }
            for (unsigned block = 0; core.bringsCoverage && block < channels / 8; ++block) {
                std::vector<uint32_t> samples(8);
                for (unsigned i = 0; i < 8; ++i) {
                    const unsigned pixel = half * channels + 8 * block + i;
                    samples[i] = runs(pixel) ? SamplesCovered(pixel) : Noise();
                }
                thread.SetRegister(next++, samples);
            }
        }
        return next;
    }

    void FillAttributes(NativeThread& thread, const SCompilerOutputPixelShader_FamA& core, unsigned next)
    {
        unsigned attributes = 0;
        const auto fill = [&](uint32_t reg) {
            for (unsigned c = 0; c < 4 && primitive && core.readsPrimitiveId; ++c)
                if (attributes == core.primitiveIdAttribute && core.primitiveIdChannels[c])
                    inputs[reg][c] = {.constant = std::bit_cast<float>(*primitive)};
            const bool isConstant = (core.constantAttributes >> attributes++ & 1) != 0;
            EXPECT_EQ(isConstant, isConstant_[reg].value_or(isConstant)) << "input " << reg;
            SetAttribute(thread, next, inputs[reg], isConstant);
            next += 2;
        };
        for (uint32_t reg = 0; reg < SCompilerOutputCommon::kInputs; ++reg)
            if ((core.common.declaredInputs >> reg & 1) && isAttribute_[reg])
                fill(reg);
        if (lastAttribute)
            fill(*lastAttribute);
        EXPECT_EQ(attributes, core.attributes);
    }

    std::array<bool, SCompilerOutputCommon::kInputs> isAttribute_{};
    std::array<std::optional<bool>, SCompilerOutputCommon::kInputs> isConstant_{}; // as far as it's known
};

inline Vec4 ColorOf(const std::array<uint32_t, 4>& bits)
{
    Vec4 color;
    for (unsigned i = 0; i < 4; ++i)
        color[i] = std::bit_cast<float>(bits[i]);
    return color;
}
inline Vec4 ColorOf(const PixelWrite& write) { return ColorOf(write.color); }

} // namespace OXA::TestTools
