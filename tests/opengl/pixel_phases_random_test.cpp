// Random pixel programs whose second part runs for each sample, with values that the first one found for the
// whole pixel, under random states of their client.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "device/compiler.h"
#include "frontend/blend_equations.h"
#include "frontend/pixel_client.h"
#include "frontend/random_objects.h"
#include "il/program.h"
#include "shared/failures.h"
#include "shared/il_interpreter.h"
#include "shared/random_programs.h"

#include <cmath>
#include <numeric>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::PixelClient;
using TestTools::PixelWrite;
using TestTools::StatementText;
using TestTools::Vec4;
using Mask = SHADER_MASK;
using Mode = SHADER_INTERPOLATION_MODE;
using Usage = SHADER_USAGE;

// Pairs carry results from the pixel's part to its samples: pair0 holds floats and pair1 integers.
// PixelText, ReadInput and WriteOutput name both registers literally, so a change of this count
// must reach them too.
constexpr uint32_t kPairs = 2, kSamples = 4;
constexpr uint32_t kOutputs = 2; // of each part: the samples have the first ones
constexpr Mode kModes[] = {Mode::Linear, Mode::LinearNoPerspective, Mode::Constant}; // by input
constexpr Usage kUsages[] = {Usage::Color, Usage::TextureCoordinate, Usage::None};
// The sample index becomes v3 and the position v4, right behind the interpolated inputs v0 to v2.
constexpr uint32_t kSampleIndex = std::size(kModes), kPosition = kSampleIndex + 1;
constexpr float kHeight = 480;
// Offsets from the centre of the pixel, right and down: sample 1 lies 6/16 = 0.375 to the right
// and 2/16 = 0.125 up.
constexpr float kPlaces[kSamples][2] = {{-2, -6}, {6, -2}, {-6, 2}, {2, 6}}; // of samples, in sixteenths
constexpr uint32_t kRead = 6;   // the register for what a target holds
constexpr uint32_t kShared = 3; // depth, coverage and stencil, which belong to the whole pixel
constexpr Usage kSharedUsages[kShared] = {Usage::Depth, Usage::CoverageMask, Usage::Stencil};
constexpr uint32_t kLongValues = 40, kFirstLong = 20; // registers that are needed all the time

// The compiler and the interpreter both get their text from PixelText and SampleText, which build
// it anew from the statements at each call. That lets the test shrink the statements and try again
// without touching anything else here.
struct Program
{
    std::vector<StatementText> pixel, sample;
    uint32_t longValues = 0;    // of each part
    uint32_t elements[2] = {};  // of the array of each
    bool indexes[2] = {};       // registers, by r9.y: the pixels and the samples
    bool readsTarget = false;   // in each sample
    bool turnsPosition = false; // counts lines from the other side than the client
    bool leavesModes = false;   // of its inputs to the client's state
    bool hasFewRegisters = false;
    bool changesMemory = false;     // for each sample
    bool declaresLittle = false;    // each part, nothing but what it uses itself
    // Bit 0 stands for the pixel's part and bit 1 for the samples', so 2 means that the sample
    // part alone declares the value. PixelText writes it for any number but 0, whichever part
    // declares it.
    uint32_t sharers[kShared] = {}; // parts that declare the value, as bits; 0: the program hasn't any
    PixelClient::InputState state = {};

    std::string Text(const std::vector<StatementText>& part, const char* outputs) const
    {
        // Expects the number of the lane in r9.x, which the caller must supply. r9.y then holds
        // its lowest bit, so an index by r9.y stays at 0 or 1 and differs between neighbouring
        // lanes.
        std::string text =
            TestTools::RandomObjects::kStart + std::string("And r9.y = r9.x, 1\n") + std::string(outputs);
        // The long values are found before the body and read again only by the statements that Use
        // puts behind it, or by chance in between, so they stay alive throughout. For i = 4, r24
        // is v1 times the four factors plus c0.
        for (uint32_t i = 0; i < longValues; ++i)
            text += "MultiplyAddFloat r" + std::to_string(kFirstLong + i) + " = v" + std::to_string(i % 3) +
                    ", (0.5, 0.25, 1.0, 2.0), c" + std::to_string(i % 2) + "\n";
        return text + TestTools::RandomObjects::Whole(TestTools::ToText(part));
    }
    std::string PixelText() const
    {
        constexpr const char* kWrites[kShared] = {"Move o8.x = 0.75\n", "Move o9.x = 5\n",
                                                  "Move stencil0.x = 9\n"};
        // Random statements may skip an output or write some of its channels, so all get a value
        // first. The pairs need one as well, because the sample part may read them whatever the
        // pixel's part did.
        std::string outputs = "Move o2 = 0\nMove o3 = 0\nMove pair0 = 1.0\nMove pair1 = 2\n";
        for (uint32_t i = 0; i < kShared; ++i)
            outputs += sharers[i] ? kWrites[i] : "";
        return Text(pixel, outputs.c_str());
    }
    std::string SampleText() const
    {
        const std::string outputs = "Move o0 = 0\nMove o1 = 0\n";
        // The address is that of the pixel's own dword: lane 5 adds at byte 20. The addition
        // stands before the random body, so a sample that is discarded later has already counted,
        // and the body may reuse r9.z.
        return Text(
            sample,
            (outputs + (changesMemory ? "ShiftLeft r9.z = r9.x, 2\nAtomicAdd u0 = r9.z, 1\n" : "")).c_str());
    }
    std::string Describe() const
    {
        const auto name = [](bool is, const char* text) { return is ? std::string(text) + "\n" : ""; };
        return name(state.runsPerSample, "a thread for each sample") +
               name(state.seesWholeCoverage, "whole coverage") +
               name(state.negatesDerivativesY, "lines from below") + name(turnsPosition, "other positions") +
               name(leavesModes, "modes of the state") + name(hasFewRegisters, "few registers") +
               name(state.interpolatesPerSample, "inputs for each sample") +
               name(readsTarget, "reads a target") + name(declaresLittle, "each declares its own") +
               "depth, coverage and stencil: " + std::to_string(sharers[0]) + std::to_string(sharers[1]) +
               std::to_string(sharers[2]) + "\nblending: " + std::to_string(state.blendEquation) + "\n" +
               PixelText() + "--- for each sample\n" + SampleText();
    }
};

// Random statements come from the base class, while the overrides supply what they read, how they
// leave early and what they write. A generator makes one program: isSample_ stays set after Make.
class Generator : private TestTools::RandomObjects
{
public:
    using RandomObjects::RandomObjects;

    Program Make()
    {
        // The overrides look into program_ while Block runs, so the long values, indexes, target
        // reads and blending must be chosen before the first block. What is drawn after the blocks
        // has no influence on the statements.
        Program& program = program_;
        // Either no long values or 40, 20, 10 or 5 of them, the same number in both parts.
        longValues_ = program.longValues = Chance(3) ? kLongValues >> Below(4) : 0;
        program.indexes[0] = Chance(3);
        program.indexes[1] = Chance(3);
        program.readsTarget = Chance(4);
        program.turnsPosition = Chance(3);
        program.state.negatesDerivativesY = Chance(3);
        program.state.runsPerSample = Chance(4);
        program.state.seesWholeCoverage = Chance(3);
        program.state.blendEquation = Chance(3) ? 1 + Below(2) : 0;
        ChooseFunctions();
        program.pixel = Block();
        Use(program.pixel);
        program.elements[0] = AddFunctions(program.pixel);
        // From here on ReadInput offers pairs, the sample index and the target's colour, and
        // WriteOutput turns from o2 and o3 to o0 and o1. The pixel's part must be complete by
        // then.
        isSample_ = true;
        ChooseFunctions(false); // whose calls all become what they call
        program.sample = Block();
        Use(program.sample);
        program.elements[1] = AddFunctions(program.sample);
        program.leavesModes = Chance(3);
        const bool wantsSamples = Chance(); // which whole pixels don't have
        program.state.interpolatesPerSample = wantsSamples;
        // Apart from the sampling, these are the modes that kModes gives the first two inputs.
        // ValueOf can therefore expect the same values whether the parts declare their modes or
        // leave them to the state.
        program.state.colorInterpolation = wantsSamples ? Mode::LinearSample : Mode::Linear;
        program.state.textureInterpolation =
            wantsSamples ? Mode::LinearNoPerspectiveSample : Mode::LinearNoPerspective;
        program.hasFewRegisters = Chance(4);
        program.changesMemory = Chance(3);
        program.declaresLittle = Chance();
        for (uint32_t& parts : program.sharers)
            parts = Chance(4) ? 1 + Below(3) : 0;
        return program;
    }

private:
    void Use(std::vector<StatementText>& part)
    {
        // Taking the maximum with all long values behind the body keeps their registers occupied
        // across the whole of it. The last WriteOutput then comes after them.
        for (uint32_t i = 0; i < longValues_; ++i)
            part.push_back({"MaximumFloat r0 = r0, r" + std::to_string(kFirstLong + i) + Swizzle()});
        part.push_back({WriteOutput()});
    }
    std::string ReadInput(bool isInteger) override
    {
        // Later choices are reached only if the earlier ones fail. Whatever is named here must be
        // declared by Declare and set for the interpreter by ExpectPixels, or the two sides would
        // read different things.
        if (!isInteger && Chance(4))
            return (Chance() ? "c1" : "cb3[2]") + Swizzle();
        if (!isInteger && longValues_ && Chance(4))
            return "r" + std::to_string(kFirstLong + Below(longValues_)) + Swizzle();
        if (isInteger && Chance(4))
            return "coverage0.xxxx";
        // The pixel's part has no integers to offer but the coverage, and answers with an empty
        // string otherwise. The samples can also take their index or the integers in pair1.
        if (isInteger)
            return !isSample_ ? ""
                   : Chance() ? "v" + std::to_string(kSampleIndex) + ".xxxx"
                              : "pair1" + Swizzle();
        // Position is declared with x and y alone, and PositionOf finds no more, hence the mask of
        // two channels.
        if (Chance(6))
            return "v" + std::to_string(kPosition) + Swizzle(0b11);
        if (isSample_ && program_.readsTarget && Chance(3))
            return "r" + std::to_string(kRead) + Swizzle();
        // The base is v0 or v1 and r9.y adds at most 1, so the highest register is v2. In an odd
        // lane, v1[r9.y] reads v2, which is constant across the triangle, where an even lane reads
        // the interpolated v1.
        if (program_.indexes[isSample_] && Chance())
            return "v" + std::to_string(Below(2)) + "[r9.y]" + Swizzle();
        return isSample_ && Chance() ? "pair0" + Swizzle()
                                     : "v" + std::to_string(Below(std::size(kModes))) + Swizzle();
    }
    // Loops without a counter lose the pixels that nobody needs, be it for a difference.
    std::string Leave() override
    {
        // r9.z goes from 1 over 2 and 4 to 8, which is above 7 and ends the loop, so r0.x becomes
        // 8 + r0.y. It uses r9.z and r9.w, since r9.x and r9.y must keep the lane and the index.
        constexpr const char* kLoop =
            "DerivativeX r9.w = 1.0\nMove r9.z = 1.0\nLoop\n"
            "MultiplyFloat r9.z = r9.z, 2.0\nCompareFloat.Greater r9.w = r9.z, 7.0\n"
            "BreakConditional.NonZero r9.w\nEndLoop\nAddFloat r0.x = r9.z, r0.y";
        return Chance(4)                   ? kLoop
               : Chance(isSample_ ? 2 : 4) ? Condition("Discard")
               : Chance()                  ? TestBit() + "ReturnConditional.NonZero r9.z"
                                           : "";
    }
    std::string WriteOutput() override
    {
        // This choice writes a temporary register and no output, so the colours keep what they had
        // before.
        if (Chance(6)) // constants of 64 bits, whose words the other part may take one by one
            return std::string("MultiplyDouble r11 = cb3[2].") + (Chance() ? "xyzw" : "zwxy") +
                   ", (0, 1055916032, 0, 1055916032)\nDoubleToFloat r" + std::to_string(Below(3)) +
                   ".xy = r11";
        // One output can be named in three ways. For the pixel's part these are o2[r9.y], o2[1]
        // and o3, where the first means o2 or o3 depending on the lane.
        const uint32_t first = isSample_ ? 0 : kOutputs;
        const uint32_t output = Below(kOutputs);
        const std::string color =
            "o" + (program_.indexes[isSample_] && Chance() ? std::to_string(first) + "[r9.y]"
                   : Chance() ? std::to_string(first) + "[" + std::to_string(output) + "]"
                              : std::to_string(first + output));
        // Only the pixel's part may write the pairs; the samples read them. pair1 takes integer
        // values, pair0 floats.
        const uint32_t kind = isSample_ ? 0 : Below(3);
        if (kind != 0)
            return (kind == 1 ? "Move pair0" : "Move pair1") + MaskText() + " = " + Value(kind == 2);
        if (program_.state.blendEquation == 0)
            return "Move " + color + MaskText() + " = " + Value(false);
        // The value is clamped to 0 to 1 before it is multiplied: (0.8, 0.4, 1, 0.5) gives (0.4,
        // 0.2, 0.5, 0.5). Both moves use the same string, so they reach the same output, and
        // together they replace all four channels.
        return "Move sat r4 = " + Value(false) + "\nMultiplyFloat " + color + ".xyz = r4, r4.w\nMove " +
               color + ".w = r4.w"; // no colour above its alpha
    }

    Program program_;
    bool isSample_ = false;
    uint32_t longValues_ = 0;
};

// Finds what an input should hold, one plane for each channel. Without a sample the place is that
// of the pixel, with one it comes from the weights of the sample. A constant input ignores the
// place and takes the flat value of its plane.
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
        value[c] = std::bit_cast<uint32_t>(kModes[input] == Mode::Constant ? plane.Flat() : plane.At(place));
    }
    return value;
}

// Nothing names the sample of a whole pixel, unless its thread runs for one.
Vec4 HeldColor(const PixelClient& client, const Program& program, uint32_t target, uint32_t pixel,
               std::optional<uint32_t> sample)
{
    // The order of the two tests matters: a program that reads its target has this sample for
    // whole pixels even if its threads run for single samples. If neither holds, HeldBy gets no
    // sample at all.
    constexpr uint32_t kSampleOfHeader = 1;
    if (!sample && program.readsTarget)
        sample = kSampleOfHeader;
    else if (!sample && program.state.runsPerSample)
        sample = client.SampleOf(pixel);
    return client.HeldBy(target, pixel, sample);
}

ILInterpreter::Vector PositionOf(const Program& program, uint32_t pixel, std::optional<uint32_t> sample)
{
    const auto [x, y] = PixelClient::PlaceOf(pixel);
    const float right = sample ? kPlaces[*sample][0] / 16 : 0, down = sample ? kPlaces[*sample][1] / 16 : 0;
    const auto line = static_cast<float>(y);
    const bool isTurned = program.state.negatesDerivativesY != program.turnsPosition;
    return {std::bit_cast<uint32_t>(static_cast<float>(x) + 0.5f + right),
            std::bit_cast<uint32_t>(isTurned ? kHeight - line + 0.5f - down : line + 0.5f + down)};
}

// Checks one write, found by target, pixel and sample. A missing one ends this function but not
// its caller, which goes on to compare the other writes.
void ExpectColor(const std::map<std::array<uint32_t, 3>, PixelWrite>& writes,
                 const std::array<uint32_t, 3>& place, const ILInterpreter::Vector& color,
                 const Program& program, const Vec4& held)
{
    const auto found = writes.find(place);
    ASSERT_TRUE(found != writes.end()) << "not written";
    const PixelWrite& write = found->second;
    // These must agree with the constants that PixelText writes. They are checked with every
    // colour, also those of the samples, because the pixel's part finds them for all.
    const uint32_t shared[kShared] = {write.depth, write.coverage, write.stencil},
                   values[kShared] = {std::bit_cast<uint32_t>(0.75f), 5, 9};
    for (uint32_t i = 0; i < kShared; ++i)
        EXPECT_TRUE(program.sharers[i] == 0 || shared[i] == values[i]) << "value " << i << ": " << shared[i];
    Vec4 blended = TestTools::ColorOf(color);
    if (program.state.blendEquation != 0)
        blended = TestTools::Blend(program.state.blendEquation, blended, held);
    for (uint32_t c = 0; c < 4; ++c) {
        const float expected = blended[c];
        // The tolerance is absolute for small values and relative for those above 1: 0.0001 at
        // 0.5, but 0.002 at 20.
        EXPECT_NEAR(std::bit_cast<float>(found->second.color[c]), expected,
                    1e-4f * std::max(1.0f, std::abs(expected)))
            << "channel " << c;
    }
}

// Declares one part to match its text. With declaresLittle, inputs, constants and the buffer are
// left out unless their name occurs in that text, so the two parts may declare different sets.
void Declare(CPixelShaderIfc& part, const Program& program, bool isSample)
{
    const std::string text = isSample ? program.SampleText() : program.PixelText();
    const auto needs = [&](const std::string& reg) {
        return !program.declaresLittle || text.find(reg) != std::string::npos;
    };
    const uint32_t firstOutput = isSample ? 0 : kOutputs;
    part.DeclarePixelToSampleRegisters(kPairs);
    // With indexed reads, v1[r9.y] may reach v2 although the text never names it, so all of the
    // inputs are declared then.
    for (uint32_t i = 0; i < std::size(kModes); ++i)
        if (program.indexes[isSample] || needs("v" + std::to_string(i)))
            part.DeclareInput(i, kUsages[i], 0, Mask::XYZW, program.leavesModes ? Mode::Default : kModes[i]);
    if (needs("v" + std::to_string(kPosition)))
        part.DeclareInput(kPosition, Usage::Position, 0, Mask::X | Mask::Y, Mode::LinearNoPerspective);
    // The shift picks the bit of this part: with 3 both declare the value, with 2 only the
    // samples. Depth and coverage thereby get the numbers 8 and 9 that PixelText writes.
    for (uint32_t i = 0; i < kShared; ++i)
        if (program.sharers[i] >> isSample & 1)
            part.DeclareOutput(8 + i, kSharedUsages[i], 0, Mask::X);
    if (isSample && program.changesMemory)
        part.DeclareUAVRaw(0, false);
    for (uint32_t i = firstOutput; i < firstOutput + kOutputs; ++i)
        part.DeclareOutput(i, Usage::Color, i, Mask::XYZW);
    part.DeclareIndexedTemporaryArray(0, program.elements[isSample]);
    if (program.indexes[isSample]) {
        // The ranges cover what r9.y can reach: v0 to v2, and the two outputs that belong to this
        // part.
        part.DeclareIndexedInput(0, std::size(kModes) - 1);
        part.DeclareIndexedOutput(firstOutput, firstOutput + kOutputs - 1);
    }
    part.DeclareTemporaryRegister(kRead);
    for (const uint32_t temporary : TestTools::RandomObjects::kTemporaries)
        part.DeclareTemporaryRegister(temporary);
    for (uint32_t i = 0; i < kLongValues; ++i)
        part.DeclareTemporaryRegister(kFirstLong + i);
    for (const uint32_t constant : {0, 1})
        if (needs("c" + std::to_string(constant)))
            part.DeclareConstantRegister(constant);
    if (needs("cb3"))
        part.DeclareConstantBuffer(3);
}

// Compiles the program and runs its kernels in the client, then interprets the same text: once for
// each covered pixel and, from the pairs this leaves, once for each of its samples. Both sides
// must agree on the colours, on which writes happen and on the number of additions to memory.
void ExpectPixels(const Program& program, OPTIMIZER_LEVEL level)
{
    PixelClient client(RenderCoreFamily::FamD);
    static_cast<CShaderCompiler*>(client.compiler)->hardware.executionUnits = 5;
    CPixelShaderIfc* const phase = client.AddPhase();
    client.program->SetIsYPositionInverted(program.turnsPosition);
    Declare(*client.program, program, false);
    Declare(*phase, program, true);
    // The pixel's part doesn't get this input, as ReadInput offers it to samples only.
    phase->DeclareInput(kSampleIndex, Usage::SampleIndex, 0, Mask::X, Mode::Constant);
    // The line for the lane is added just for the compiler. The interpreter has no lanes and gets
    // the number of the pixel in r9.x instead.
    client.Write("LaneIndex r9.x =\n" + program.PixelText());
    // The 1 names the target. Below, the interpreter finds what target 1 holds in the same
    // register instead of executing this line.
    const std::string read =
        program.readsTarget ? "ReadRenderTarget r" + std::to_string(kRead) + " = 1\n" : "";
    ASSERT_EQ(TestTools::AddProgram(*phase, "LaneIndex r9.x =\n" + read + program.SampleText()),
              ErrorCode::Success);
    float start = 0.25f;
    for (uint32_t i = 0; i < std::size(kModes); ++i) {
        client.NoteAttribute(i);
        for (TestTools::Plane& plane : client.inputs[i]) {
            // Every channel of every input gets another plane, so that a mixed up register or
            // channel shows. The first is (0.125, 0.75, -0.75), the next (0.25, 0.5, -0.5).
            plane = {0.5f * start, 1 - start, start - 1};
            start += 0.25f;
        }
    }
    client.constants = {{0, {1, 2, 3, 4}}, {1, {-1, 0.5f, 0.25f, 5}}};
    client.buffers[3] = {{}, {}, {9, 8, 7, 6.5f}, {}};
    // Gives an interpreter the very constants that the client has, including the one element of
    // cb3 that programs read.
    const auto bind = [&](ILInterpreter& to) {
        for (const auto& [reg, value] : client.constants)
            to.registers[{ILRegister::Constant, reg}] = std::bit_cast<ILInterpreter::Vector>(value);
        to.registers[{ILRegister::ConstantBuffer, 3, 2}] =
            std::bit_cast<ILInterpreter::Vector>(client.buffers[3][2]);
    };
    client.hasFewRegisters = program.hasFewRegisters;
    ASSERT_TRUE(client.Compile(&program.state, level));
    // The kernel has to turn its lines by the same height as PositionOf.
    client.driverConstants = {Vec4{kHeight}, Vec4{}};
    for (uint32_t target = 0; target < 2 * kOutputs; ++target)
        client.units.textures[PixelClient::kFirstTarget + target] = {.samples = kSamples,
                                                                     .scale = 1.0f / 256};
    // Messages that read targets themselves shall find the same.
    for (uint32_t pixel = 0; pixel < 32 && program.readsTarget; ++pixel)
        for (uint32_t target = 0; target < 2 * kOutputs; ++target)
            for (uint32_t sample = 0; sample < kSamples; ++sample)
                client.units.targetSamples[{{PixelClient::kFirstTarget + target, pixel}, sample}] =
                    std::bit_cast<std::array<uint32_t, 4>>(client.HeldBy(target, pixel, sample));
    // A mask with holes, one bit for each pixel: 0 to 4 are missing, 5 to 17 are there, 18 is
    // missing again. Among the first eight pixels only 5, 6 and 7 are drawn.
    client.covered = 0xD0BBFFE0;

    const auto pixelList = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4),
               sampleList = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    TestTools::ParseIL(program.PixelText(), *pixelList);
    TestTools::ParseIL(program.SampleText(), *sampleList);
    for (uint32_t kernel = 0; kernel < 3; ++kernel) {
        if (!client.HasKernel(kernel))
            continue;
        // The memory starts from zero for each kernel, with a dword for each of up to 32 pixels,
        // so that the sum at the end belongs to this kernel alone.
        TestTools::Surface& memory = client.units.surfaces[PixelClient::kFirstUAV];
        memory = TestTools::Surface::Zeros(32 * sizeof(uint32_t));
        uint32_t changes = 0;
        std::map<std::array<uint32_t, 3>, PixelWrite> writes; // by target, pixel and sample
        // Writes for whole pixels name no sample and are kept under 0, which can't collide with
        // those of samples because the targets differ. A second write to the same place fails
        // here.
        for (const PixelWrite& write : client.Run(kernel))
            EXPECT_TRUE(writes
                            .emplace(std::array{write.binding - PixelClient::kFirstTarget, write.pixel,
                                                write.sample.value_or(0)},
                                     write)
                            .second)
                << "written twice";
        // Counts the writes that should exist. ExpectColor finds only those that are missing;
        // comparing this count with the size of the map also finds writes by pixels or samples
        // that should have none.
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
            whole.registers[{ILRegister::Input, kPosition}] = PositionOf(program, pixel, {});
            const uint32_t covered = PixelClient::SamplesCovered(pixel);
            // If the pixel covers samples 1 and 2, that is 0b0110, sample 1 sees 0b0010, or 0b0110
            // if the state asks for whole coverage.
            const auto seen = [&](uint32_t sample) {
                return covered & (program.state.seesWholeCoverage ? ~0u : 1u << sample);
            };
            // A thread that runs for one sample sees the coverage of that one even in the pixel's
            // part.
            whole.registers[{ILRegister::CoverageMask, 0}] = {
                program.state.runsPerSample ? seen(client.SampleOf(pixel)) : covered};
            // A pixel discarded in the first part takes all its samples with it, so neither writes
            // nor additions to memory are expected.
            if (whole.Run().find("discard") != std::string::npos)
                continue;
            for (uint32_t target = kOutputs; target < 2 * kOutputs; ++target, ++expected)
                ExpectColor(writes, {target, pixel, 0}, whole.registers[{ILRegister::Output, target}],
                            program, HeldColor(client, program, target, pixel, {}));
            for (uint32_t sample = 0; sample < kSamples; ++sample) {
                SCOPED_TRACE(testing::Message() << "sample " << sample);
                // The hardware leaves these out, if the kernel doesn't.
                if (program.changesMemory && !(covered >> sample & 1))
                    continue;
                // Counted before the sample runs, since its addition precedes any discard.
                changes += program.changesMemory;
                ILInterpreter one(*sampleList);
                // The dword that the addition in the text refers to must exist here too. Its
                // result isn't used: the number of additions is checked in the client's memory.
                one.registers[{ILRegister::UAV, 0, 0, 4 * pixel}] = {};
                one.keepsSignOfZero = false;
                bind(one);
                one.registers[{ILRegister::Temporary, 9}] = {pixel};
                for (uint32_t i = 0; i < std::size(kModes); ++i)
                    one.registers[{ILRegister::Input, i}] = ValueOf(client, i, pixel, sample);
                one.registers[{ILRegister::Input, kSampleIndex}].fill(sample);
                one.registers[{ILRegister::Input, kPosition}] = PositionOf(program, pixel, sample);
                one.registers[{ILRegister::CoverageMask, 0}] = {seen(sample)};
                if (program.readsTarget)
                    one.registers[{ILRegister::Temporary, kRead}] =
                        std::bit_cast<ILInterpreter::Vector>(client.HeldBy(1, pixel, sample));
                // This is where the samples go on from their pixel: they start with the pairs as
                // the first part left them, defaults included if it returned early.
                for (uint32_t i = 0; i < kPairs; ++i)
                    one.registers[{ILRegister::PairedValue, i}] =
                        whole.registers[{ILRegister::PairedValue, i}];
                // A discard in the second part drops this sample alone; the others and the colours
                // of the whole pixel remain.
                if (one.Run().find("discard") != std::string::npos)
                    continue;
                for (uint32_t target = 0; target < kOutputs; ++target, ++expected)
                    ExpectColor(writes, {target, pixel, sample}, one.registers[{ILRegister::Output, target}],
                                program, HeldColor(client, program, target, pixel, sample));
            }
        }
        EXPECT_EQ(writes.size(), expected);
        // Only the sum is compared, so a lost or additional change shows, but not one that reached
        // the dword of another pixel.
        const std::vector<uint32_t> dwords = memory.Dwords();
        EXPECT_EQ(std::accumulate(dwords.begin(), dwords.end(), 0u), changes);
    }
}

TEST(OpenGLPixelPhasesRandom, SamplesGoOnFromTheirPixel)
{
    constexpr OPTIMIZER_LEVEL kLevels[] = {OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full,
                                           OPTIMIZER_LEVEL::None};
    for (const uint32_t seed : TestTools::Seeds(60)) {
        Program program = Generator(seed).Make();
        // The level follows from the seed, so the number of a program is enough to repeat its
        // failure.
        const OPTIMIZER_LEVEL level = kLevels[seed % 3];
        std::string fault;
        // Shrink calls this for smaller versions of the program, which it changes in place. One
        // that passes leaves the text of the last failure as it was, so the report at the end
        // still has a fault to show.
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
                      << program.Describe() << fault;
    }
}

// Though all of them read the same sample.
TEST(OpenGLPixelPhasesRandom, PixelsBranchApart)
{
    // Where v1.z is below 0.25, o1 keeps the 0 that SampleText writes first; elsewhere it becomes
    // 0.5. The branch depends on an interpolated value, so it can go either way within one thread.
    // The empty pixel part still writes its defaults.
    const Program program = {
        .pixel = {},
        .sample = {{"IfCompareFloat.Less v1.z, 0.25", {}, "Else", {{"Move o1 = 0.5"}}, "EndIf"}}};
    ExpectPixels(program, OPTIMIZER_LEVEL::Default);
}

} // namespace
} // namespace OXA
