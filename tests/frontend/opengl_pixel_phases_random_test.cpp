// Random pixel programs whose second part runs for each sample, with values that the first one found for the
// whole pixel.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "device/compiler.h"
#include "frontend/pixel_client.h"
#include "frontend/random_objects.h"
#include "il/program.h"
#include "shared/environment.h"
#include "shared/failures.h"
#include "shared/il_interpreter.h"

#include <cmath>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::PixelClient;
using TestTools::PixelWrite;
using TestTools::StatementText;
using Mask = SHADER_MASK;
using Mode = SHADER_INTERPOLATION_MODE;
using Usage = SHADER_USAGE;

constexpr uint32_t kPairs = 2, kSamples = 4;
constexpr uint32_t kPixelOutput = 2; // the samples have those in front of it
constexpr Mode kModes[] = {Mode::Linear, Mode::LinearNoPerspective, Mode::Constant}; // by input
constexpr uint32_t kSampleIndex = std::size(kModes);
constexpr uint32_t kLongValues = 40, kFirstLong = 20; // registers that are needed all the time

struct Program
{
    std::vector<StatementText> pixel, sample;
    uint32_t longValues = 0; // of each part

    std::string Text(const std::vector<StatementText>& part, const char* outputs) const
    {
        std::string text = TestTools::RandomObjects::kStart + std::string(outputs);
        for (uint32_t i = 0; i < longValues; ++i)
            text += "MultiplyAddFloat r" + std::to_string(kFirstLong + i) + " = v" + std::to_string(i % 3) +
                    ", (0.5, 0.25, 1.0, 2.0), c" + std::to_string(i % 2) + "\n";
        return text + TestTools::ToText(part) + "EndProgram\n";
    }
    std::string PixelText() const { return Text(pixel, "Move o2 = 0\nMove pair0 = 1.0\nMove pair1 = 2\n"); }
    std::string SampleText() const { return Text(sample, "Move o0 = 0\nMove o1 = 0\n"); }
};

class Generator : private TestTools::RandomObjects
{
public:
    using RandomObjects::RandomObjects;

    Program Make()
    {
        Program program;
        longValues_ = program.longValues = Chance(3) ? kLongValues >> Below(4) : 0;
        program.pixel = Block();
        Use(program.pixel);
        isSample_ = true;
        program.sample = Block();
        Use(program.sample);
        return program;
    }

private:
    void Use(std::vector<StatementText>& part)
    {
        for (uint32_t i = 0; i < longValues_; ++i)
            part.push_back({"MaximumFloat r0 = r0, r" + std::to_string(kFirstLong + i) + Swizzle()});
        part.push_back({WriteOutput()});
    }
    std::string ReadInput(bool isInteger) override
    {
        if (!isInteger && Chance(4))
            return (Chance() ? "c1" : "cb3[2]") + Swizzle();
        if (!isInteger && longValues_ && Chance(4))
            return "r" + std::to_string(kFirstLong + Below(longValues_)) + Swizzle();
        if (isInteger)
            return !isSample_ ? ""
                   : Chance() ? "v" + std::to_string(kSampleIndex) + ".xxxx"
                              : "pair1" + Swizzle();
        return isSample_ && Chance() ? "pair0" + Swizzle()
                                     : "v" + std::to_string(Below(std::size(kModes))) + Swizzle();
    }
    std::string Leave() override
    {
        return Chance(isSample_ ? 2 : 4) ? Condition("Discard")
               : Chance()                ? TestBit() + "ReturnConditional.NonZero r9.z"
                                         : "";
    }
    std::string WriteOutput() override
    {
        if (isSample_)
            return "Move o" + std::to_string(Below(kPixelOutput)) + MaskText() + " = " + Value(false);
        const uint32_t kind = Below(3);
        return (kind == 0   ? "Move o2"
                : kind == 1 ? "Move pair0"
                            : "Move pair1") +
               MaskText() + " = " + Value(kind == 2);
    }

    bool isSample_ = false;
    uint32_t longValues_ = 0;
};

ILInterpreter::Vector ValueOf(const PixelClient& client, uint32_t input, uint32_t pixel,
                              std::optional<uint32_t> sample)
{
    const bool isLinear = kModes[input] == Mode::LinearNoPerspective;
    std::array<float, 2> place = PixelClient::PositionOf(pixel, isLinear ? 3 : 0);
    if (sample) {
        const TestTools::InterpolationRequest weights{
            .mode = 1, .isLinear = isLinear, .position = *sample, .pixel = pixel};
        place = {std::bit_cast<float>(weights.Weight(0)), std::bit_cast<float>(weights.Weight(1))};
    }
    ILInterpreter::Vector value;
    for (uint32_t c = 0; c < 4; ++c) {
        const TestTools::Plane& plane = client.inputs.at(input)[c];
        value[c] =
            std::bit_cast<uint32_t>(kModes[input] == Mode::Constant ? plane.constant : plane.At(place));
    }
    return value;
}

void ExpectColor(const std::map<std::array<uint32_t, 3>, PixelWrite>& writes,
                 const std::array<uint32_t, 3>& place, const ILInterpreter::Vector& color)
{
    const auto found = writes.find(place);
    ASSERT_TRUE(found != writes.end()) << "not written";
    for (uint32_t c = 0; c < 4; ++c) {
        const float expected = std::bit_cast<float>(color[c]);
        EXPECT_NEAR(std::bit_cast<float>(found->second.color[c]), expected,
                    1e-4f * std::max(1.0f, std::abs(expected)))
            << "channel " << c;
    }
}

void Declare(CPixelShaderIfc& part, uint32_t firstOutput, uint32_t outputs)
{
    part.DeclarePixelToSampleRegisters(kPairs);
    for (uint32_t i = 0; i < std::size(kModes); ++i)
        part.DeclareInput(i, Usage::None, 0, Mask::XYZW, kModes[i]);
    for (uint32_t i = firstOutput; i < firstOutput + outputs; ++i)
        part.DeclareOutput(i, Usage::Color, i, Mask::XYZW);
    for (const uint32_t temporary : TestTools::RandomObjects::kTemporaries)
        part.DeclareTemporaryRegister(temporary);
    for (uint32_t i = 0; i < kLongValues; ++i)
        part.DeclareTemporaryRegister(kFirstLong + i);
    part.DeclareConstantRegister(0);
    part.DeclareConstantRegister(1);
    part.DeclareConstantBuffer(3);
}

void ExpectPixels(const Program& program, OPTIMIZER_LEVEL level)
{
    PixelClient client(RenderCoreFamily::FamD);
    static_cast<CShaderCompiler*>(client.compiler)->hardware.executionUnits = 5;
    ASSERT_EQ(client.program->SetIsMultiRateShader(), ErrorCode::Success);
    client.program->SetShadingRate(OXA_SHADING_RATE::Pixel);
    CPixelShaderIfc* phase = nullptr;
    ASSERT_EQ(client.program->CreateShadingPhase(OXA_SHADING_RATE::Sample, phase), ErrorCode::Success);
    Declare(*client.program, kPixelOutput, 1);
    Declare(*phase, 0, kPixelOutput);
    phase->DeclareInput(kSampleIndex, Usage::SampleIndex, 0, Mask::X, Mode::Constant);
    client.Write("LaneIndex r9.x =\n" + program.PixelText());
    ASSERT_EQ(TestTools::AddProgram(*phase, "LaneIndex r9.x =\n" + program.SampleText()), ErrorCode::Success);
    float start = 0.25f;
    for (uint32_t i = 0; i < std::size(kModes); ++i) {
        client.NoteAttribute(i);
        for (TestTools::Plane& plane : client.inputs[i]) {
            plane = {0.5f * start, 1 - start, start - 1};
            start += 0.25f;
        }
    }
    client.constants = {{0, {1, 2, 3, 4}}, {1, {-1, 0.5f, 0.25f, 5}}};
    client.buffers[3] = {{}, {}, {9, 8, 7, 6.5f}, {}};
    const auto bind = [&](ILInterpreter& to) {
        for (const auto& [reg, value] : client.constants)
            to.registers[{ILRegister::Constant, reg}] = std::bit_cast<ILInterpreter::Vector>(value);
        to.registers[{ILRegister::ConstantBuffer, 3, 2}] =
            std::bit_cast<ILInterpreter::Vector>(client.buffers[3][2]);
    };
    ASSERT_TRUE(client.Compile(nullptr, level));
    client.units.textures[PixelClient::kFirstTarget] = {.samples = kSamples};
    client.covered = 0xD0BBFFE0;

    const auto pixelList = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4),
               sampleList = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    TestTools::ParseIL(program.PixelText(), *pixelList);
    TestTools::ParseIL(program.SampleText(), *sampleList);
    for (uint32_t kernel = 0; kernel < 3; ++kernel) {
        if (!client.HasKernel(kernel))
            continue;
        std::map<std::array<uint32_t, 3>, PixelWrite> writes; // by target, pixel and sample
        for (const PixelWrite& write : client.Run(kernel))
            EXPECT_TRUE(writes
                            .emplace(std::array{write.binding - PixelClient::kFirstTarget, write.pixel,
                                                write.sample.value_or(0)},
                                     write)
                            .second)
                << "written twice";
        size_t expected = 0;
        for (uint32_t pixel = 0; pixel < client.width; ++pixel) {
            SCOPED_TRACE(testing::Message() << "pixel " << pixel << " of " << client.width);
            if (!(client.covered >> pixel & 1))
                continue;
            ILInterpreter whole(*pixelList);
            whole.keepsSignOfZero = false;
            bind(whole);
            whole.registers[{ILRegister::Temporary, 9}] = {pixel};
            for (uint32_t i = 0; i < std::size(kModes); ++i)
                whole.registers[{ILRegister::Input, i}] = ValueOf(client, i, pixel, {});
            if (whole.Run().find("discard") != std::string::npos)
                continue;
            ExpectColor(writes, {kPixelOutput, pixel, 0},
                        whole.registers[{ILRegister::Output, kPixelOutput}]);
            ++expected;
            for (uint32_t sample = 0; sample < kSamples; ++sample) {
                SCOPED_TRACE(testing::Message() << "sample " << sample);
                ILInterpreter one(*sampleList);
                one.keepsSignOfZero = false;
                bind(one);
                one.registers[{ILRegister::Temporary, 9}] = {pixel};
                for (uint32_t i = 0; i < std::size(kModes); ++i)
                    one.registers[{ILRegister::Input, i}] = ValueOf(client, i, pixel, sample);
                one.registers[{ILRegister::Input, kSampleIndex}].fill(sample);
                for (uint32_t i = 0; i < kPairs; ++i)
                    one.registers[{ILRegister::PairedValue, i}] =
                        whole.registers[{ILRegister::PairedValue, i}];
                if (one.Run().find("discard") != std::string::npos)
                    continue;
                for (uint32_t target = 0; target < kPixelOutput; ++target, ++expected)
                    ExpectColor(writes, {target, pixel, sample}, one.registers[{ILRegister::Output, target}]);
            }
        }
        EXPECT_EQ(writes.size(), expected);
    }
}

TEST(OpenGLPixelPhasesRandom, SamplesGoOnFromTheirPixel)
{
    constexpr OPTIMIZER_LEVEL kLevels[] = {OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full,
                                           OPTIMIZER_LEVEL::None};
    const TestTools::ProgramRange range(60);
    for (uint32_t seed = range.first; seed < range.end && !HasFailure(); ++seed) {
        Program program = Generator(seed).Make();
        const OPTIMIZER_LEVEL level = kLevels[seed % 3];
        std::string fault;
        const auto fails = [&] {
            const std::string found = TestTools::FailuresOf([&] { ExpectPixels(program, level); });
            fault = found.empty() ? fault : found;
            return !found.empty();
        };
        if (!fails())
            continue;
        TestTools::Shrink(program.pixel, fails);
        TestTools::Shrink(program.sample, fails);
        ADD_FAILURE() << "program " << seed << ", level " << static_cast<int>(level) << "\n"
                      << program.PixelText() << "--- for each sample\n"
                      << program.SampleText() << fault;
    }
}

// Though all of them read the same sample.
TEST(OpenGLPixelPhasesRandom, PixelsBranchApart)
{
    const Program program = {
        .pixel = {},
        .sample = {{"IfCompareFloat.Less v1.z, 0.25", {}, "Else", {{"Move o1 = 0.5"}}, "EndIf"}}};
    ExpectPixels(program, OPTIMIZER_LEVEL::Default);
}

} // namespace
} // namespace OXA
