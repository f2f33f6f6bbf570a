// Random pixel programs under random states of their client: inputs of every interpolation, any outputs
// beside each other, and what the state adds to them.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "device/compiler.h"
#include "frontend/blend_equations.h"
#include "frontend/pixel_client.h"
#include "frontend/random_objects.h"
#include "frontend/stored_shader.h"
#include "il/program.h"
#include "shared/failures.h"
#include "shared/il_interpreter.h"
#include "shared/il_textures.h"
#include "shared/random_programs.h"

#include <algorithm>
#include <cfenv>
#include <cmath>

namespace OXA {
namespace {

using TestTools::ColorOf;
using TestTools::ILInterpreter;
using TestTools::PixelClient;
using TestTools::PixelWrite;
using TestTools::Plane;
using TestTools::StatementText;
using TestTools::Vec4;
using Mask = SHADER_MASK;
using Mode = SHADER_INTERPOLATION_MODE;
using Usage = SHADER_USAGE;

// Slot s of pixel p is dword p * kSlots + s: slot 1 of pixel 3 is dword 7, at byte 28. WriteOutput
// and Check both count this way, so a change of kSlots reaches both.
constexpr uint32_t kNone = ~0u, kPixels = 32, kSlots = 2;      // dwords of memory for each pixel
// The 32 pixels take dwords 0 to 63, so this is dword 64, at byte 256. ExpectPixels makes the
// buffer one dword longer to hold it.
constexpr uint32_t kCount = kPixels * kSlots;                  // the dword to which all of them add
constexpr uint32_t kEvaluated = 5, kRead = 6, kFirstLong = 20; // temporaries that the program begins with
constexpr uint32_t kTextures = 2, kTableDwords = 64;           // of a buffer that is never written
constexpr uint32_t kFogInput = 20, kPointInput = 21;           // that no program declares
// Only a marker: MakeSituation replaces it by a real register before anything else sees the
// number.
constexpr uint32_t kFirstFree = 31;                            // stands for the first one of these
constexpr uint32_t kPrimitive = 37;                            // its number
constexpr float kHeight = 480, kHeldScale = 1.0f / 256;        // of the colours in targets
// ApplyFog takes the parameters apart as offset, scale, density and density for the squared form.
// The fourth part of the colour is large on purpose of the test: alpha isn't fogged, so an 8 in a
// result would stand out.
constexpr Vec4 kFog = {0.125f, 0.25f, 1, 8}, kFogParameters = {1.25f, 0.75f, 1.5f, 0.5f};
// The first number is the squared radius, here 2.5 squared. The second row holds thresholds for
// what is left of it after the squared distance is taken away; RoundPoint shows their order.
constexpr Vec4 kPointEdge[2] = {{6.25f, 0, 0, 1}, {1.75f, -2.25f, -1.0625f, 0.9375f}};
constexpr Vec4 kUnknown = {-1e9f, -1e9f, -1e9f, -1e9f}; // any colour will do
constexpr std::array<float, 2> kPoint = {103, 40.5f};

uint32_t U(float value) { return std::bit_cast<uint32_t>(value); }
float F(uint32_t bits) { return std::bit_cast<float>(bits); }

// Computed from the number alone, so that Declare and Check fill their copies of the table alike.
// Dword 8 holds 1 - 2 = -1, as the bits of a float.
uint32_t InTable(uint32_t dword)
{
    return U(static_cast<float>(dword % 7) - 0.25f * static_cast<float>(dword));
}

// The channels are a mask that mustn't be 0, as the first channel in use is found by counting its
// trailing zeros. Mask 6 begins with y.
struct Input
{
    uint32_t reg;
    Usage usage;
    Mode mode;
    uint32_t channels;

    // ReadInput compares this with the type that an operand needs, and Text puts r0 in place of
    // such inputs where it calculates with floats.
    bool IsInteger() const
    {
        return usage == Usage::FrontFacing || usage == Usage::SampleIndex || usage == Usage::PrimitiveID;
    }
};

// How the client compiles the program, and runs it.
struct Situation
{
    PixelClient::InputState state = {};
    SIMD_LEVEL widths = SIMD_LEVEL::All;
    uint32_t covered = ~0u;
};
// That some programs have, with one of several values.
struct Setting
{
    // ChooseSettings gives the rarity to Chance and the number of values to Below, so apply gets a
    // value less than that number and has to take several choices out of it.
    const char* name;
    uint32_t rarity, values;
    void (*apply)(Situation& situation, uint32_t value);
};
constexpr uint32_t kFogModes = 4, kFogSources = 3;
constexpr uint32_t kSampler = 1, kVideoStandards = 3; // one for all textures
constexpr float kTexelScale = 1.0f / 256;             // so that colours of video aren't all cut off
// The order counts. Settings are drawn and applied from first to last, and later ones change what
// earlier ones have set: blending switches fog off again, and the empty squares are cut out of the
// covered pixels. Several share one number between fields by division and remainder, so the number
// of values has to be the product of the fields' ranges.
const Setting kSettings[] = {
    {"interpolation of colours", 2, 7,
     [](Situation& s, uint32_t value) { s.state.colorInterpolation = static_cast<Mode>(2 + value); }},
    {"interpolation of texture coordinates", 2, 7,
     [](Situation& s, uint32_t value) { s.state.textureInterpolation = static_cast<Mode>(2 + value); }},
    {"interpolation of fog", 2, 7,
     [](Situation& s, uint32_t value) { s.state.fogInterpolation = static_cast<Mode>(2 + value); }},
    {"fog", 4, kFogModes* kFogSources * 12,
     [](Situation& s, uint32_t value) {
         // The value is below 144. 77, for example, gives mode 77 % 4 = 1, source 19 % 3 = 1, and
         // from 77 / 12 = 6 channel 6 % 4 = 2 and input 6 / 4 = 1, which is kFogInput.
         s.state.appliesFog = true;
         s.state.fogMode = value % kFogModes;
         s.state.fogSource = value / kFogModes % kFogSources;
         s.state.fogVariant = value / (kFogModes * kFogSources) % 4;
         constexpr uint32_t kInputs[] = {0, kFogInput, kFirstFree};
         s.state.fogInput = kInputs[value / (kFogModes * kFogSources) / 4];
     }},
    {"lines from below", 3, 1, [](Situation& s, uint32_t) { s.state.negatesDerivativesY = true; }},
    {"clamped targets", 3, 256,
     [](Situation& s, uint32_t value) {
         // One bit for each target, which ExpectColor looks up before it compares.
         s.state.clampsColors = true;
         s.state.clampedTargets = value;
     }},
    {"targets", 3, 256,
     [](Situation& s, uint32_t value) { s.state.renderTargets = static_cast<uint8_t>(value); }},
    {"without coverage", 4, 1, [](Situation& s, uint32_t) { s.state.ignoresCoverageOutput = true; }},
    {"halved primitives", 3, 1, [](Situation& s, uint32_t) { s.state.optionA = true; }},
    {"whole coverage", 3, 1, [](Situation& s, uint32_t) { s.state.seesWholeCoverage = true; }},
    {"a thread for each sample", 5, 1, [](Situation& s, uint32_t) { s.state.runsPerSample = true; }},
    {"inputs for each sample", 5, 1, [](Situation& s, uint32_t) { s.state.interpolatesPerSample = true; }},
    {"targets without header", 3, 256,
     [](Situation& s, uint32_t value) { s.state.sampleOptions[0] = static_cast<uint8_t>(value); }},
    {"without source alpha", 4, 1, [](Situation& s, uint32_t) { s.state.sampleOptions[1] = 1; }},
    {"with sample information", 6, 1, [](Situation& s, uint32_t) { s.state.sampleOptions[2] = 1; }},
    {"blending", 5, 15,
     [](Situation& s, uint32_t value) {
         // 0 stands for no blending everywhere in this test, so the equations begin with 1.
         s.state.blendEquation = 1 + value;
         s.state.appliesFog = false; // colours stay below their alpha
     }},
    {"round points", 6, 2,
     [](Situation& s, uint32_t value) {
         s.state.readsScreenPosition = true;
         s.state.screenPositionInput = kPointInput;
         s.state.hasNoScreenConstants = value != 0;
     }},
    {"channels of textures", 3, 1 << 24,
     [](Situation& s, uint32_t value) {
         // Each texture takes 12 bits of the value, three for each of four channels, and bit 12
         // says that they count. The first entry also keeps some bits of the second one above
         // that; SampleSwizzled doesn't look at them.
         for (uint32_t i = 0; i < kTextures; ++i, value >>= 12)
             s.state.common.textureSwizzles[i] = static_cast<uint16_t>(value | 1 << 12);
     }},
    {"video", 5, kVideoStandards * 2 * 32,
     [](Situation& s, uint32_t value) {
         // 100, for example, gives standard 1 and leaves 33, which is 100001 in binary: chroma is
         // swapped, sampling doesn't convert, texture 0 has no further planes, and texture 1 has
         // plane kind 2.
         s.state.videoStandards[kSampler] = value % kVideoStandards;
         value /= kVideoStandards;
         s.state.swapsChroma[kSampler] = value & 1;
         s.state.convertsVideo[kSampler] = (value >> 1 & 1) != 0;
         for (uint32_t i = 0; i < kTextures; ++i)
             s.state.videoPlanes[i] = value >> (2 + 2 * i) & 3;
     }},
    {"widths", 3, 2,
     [](Situation& s, uint32_t value) { s.widths = value ? SIMD_LEVEL::NoSimd8 : SIMD_LEVEL::Simd8Only; }},
    {"covered pixels", 2, ~0u, [](Situation& s, uint32_t value) { s.covered = value; }},
    {"squares without covered pixels", 2, 255,
     [](Situation& s, uint32_t value) {
         // Each bit of the value clears the four pixels of one square: value 2 clears pixels 4 to
         // 7. As 255 is out of range, the value can't name all eight squares at once.
         for (uint32_t square = 0; square < 8; ++square)
             s.covered &= value >> square & 1 ? ~(15u << 4 * square) : ~0u;
     }},
};

// A plain value that can be copied and cut down. FaultOfSmallest removes statements and settings
// from it and leaves the other members alone, so the text and the situation are made anew from the
// members whenever they are needed.
struct Program
{
    std::vector<Input> inputs;
    // In ascending order, on which Check relies: the first one here is also the first one in its
    // map by target, and that is the one that gets fog and is copied to further targets.
    std::vector<uint32_t> colors; // outputs by their render target
    Usage depth = Usage::None;
    uint32_t depthOutput = 0, depthChannel = 0, coverageOutput = kNone;
    bool hasStencil = false, hasMemory = false, hasTextures = false, hasTable = false;
    // An index into both kEvaluations of Start and the requests of EvaluatedAt, which must keep
    // the same order.
    std::optional<uint32_t> evaluation; // of the first input at another place
    bool saturatesEvaluated = false;
    // Without a sample of its own, the read is of the sample that the pixel runs for.
    uint32_t readTarget = kNone, readSample = kNone;
    uint32_t halfColors = 0; // for which 16 bits will do
    uint32_t longValues = 0; // registers that are needed all the time
    uint32_t elements = 0;   // of its array
    bool hasFewRegisters = false;
    // The input whose change down the lines the program begins with.
    uint32_t derived = kNone, derivedChannel = 0;
    bool isTurned = false;     // positions count from the other side than lines
    bool countsPixels = false; // positions are no centres
    std::vector<StatementText> statements;
    // The pointers lead into kSettings, which lives as long as the program, so copies of this
    // object may share them.
    std::vector<std::pair<const Setting*, uint32_t>> settings; // with their values

    // The lines in front of the statements give each declared output a value. Random statements
    // may write only some channels, or none, or return early, and the interpreter and the kernel
    // still have to agree on what comes out.
    std::string Text() const
    {
        std::string text = TestTools::RandomObjects::kStart;
        for (const uint32_t color : colors)
            text += "Move " + ColorText(color) + " = 0\n";
        if (depth != Usage::None)
            text += "Move o" + std::to_string(depthOutput) + "." + "xyzw"[depthChannel] + " = 0.75\n";
        if (coverageOutput != kNone)
            text += "Move o" + std::to_string(coverageOutput) + ".x = 7\n";
        if (hasStencil)
            text += "Move stencil0.x = 9\n";
        // These are calculated at the start and read at the end of what Make builds, so that they
        // are all alive in between. Inputs are taken in turn, and the number of the value goes
        // into the addend: value 2 adds (2.0, 2.5, -2.0, 2.25), which keeps values from the same
        // input apart.
        for (uint32_t i = 0; i < longValues; ++i) {
            const Input& input = inputs[i % inputs.size()];
            const std::string from = input.IsInteger() ? "r0" : "v" + std::to_string(input.reg),
                              n = std::to_string(i);
            text += "MultiplyAddFloat r" + std::to_string(kFirstLong + i) + " = " + from + "." +
                    "xyzw"[std::countr_zero(input.channels)] + ", (0.5, 0.25, 1.0, 2.0), (" + n + ".0, " + n +
                    ".5, -" + n + ".0, " + n + ".25)\n";
        }
        // Stands before the random statements, so that a pixel has added its number even if it is
        // discarded later. Check counts it in the same way.
        if (hasMemory)
            text += "AtomicAdd u0 = " + std::to_string(4 * kCount) + ", r9.x\n";
        // The first input is the one meant, and Check's answer for derivatives is computed from
        // that input and not from the operand.
        if (derived != kNone)
            text += "DerivativeY r2 = v" + std::to_string(derived) + "." + "xyzw"[derivedChannel] + "\n";
        return text + TestTools::RandomObjects::Whole(TestTools::ToText(statements));
    }
    // Odd ones have the number of the one in front, and an offset.
    std::string ColorText(uint32_t color) const
    {
        // With bit 3 set in halfColors, colour 3 becomes "half o2[1]", while colour 2 without its
        // bit is "o2".
        return (halfColors >> color & 1 ? "half o" : "o") + std::to_string(color & ~1u) +
               (color & 1 ? "[1]" : "");
    }
    // What the interpreter is told.
    std::string Start() const
    {
        // Only the kernel gets these lines. The interpreter's list is parsed from Text alone, and
        // Check puts the results that it expects of them into r9, r5 and r6 beforehand. A line
        // added here therefore needs its counterpart in Check.
        constexpr const char* kEvaluations[][2] = {
            {"Offset", ", (3, -2, 0, 0)"}, {"Sample", ", 5"}, {"Centroid", ""}};
        std::string text = "LaneIndex r9.x =\n";
        if (evaluation)
            text += std::string("EvaluateAt") + kEvaluations[*evaluation][0] +
                    (saturatesEvaluated ? " sat r" : " r") + std::to_string(kEvaluated) + " = v" +
                    std::to_string(inputs[0].reg) + kEvaluations[*evaluation][1] + "\n";
        if (readTarget != kNone)
            text += (readSample == kNone ? "ReadRenderTarget r" : "ReadRenderTargetSample r") +
                    std::to_string(kRead) + " = " + std::to_string(readTarget) +
                    (readSample == kNone ? "" : ", " + std::to_string(readSample)) + "\n";
        return text;
    }
    // Made from the settings each time, as FaultOfSmallest removes some of them between runs. The
    // corrections after the loop keep combinations out that the test has no answer for, and so
    // have to come after all settings.
    Situation MakeSituation() const
    {
        Situation situation;
        for (const auto& [setting, value] : settings)
            setting->apply(situation, value);
        // Nobody knows where to add in a half without pixels. It adds nothing there.
        if (hasMemory)
            situation.covered |= 0x00010001;
        if (readSample != kNone) // that blending would find, too
            situation.state.blendEquation = 0;
        // Counts up from 0 to the first register that no input has: with inputs in v0 and v2 it is
        // v1. ChooseInputs doesn't get beyond v12, so a free one is found long before the marker's
        // own number, and the outer loop ends after one turn.
        for (uint32_t& input = situation.state.fogInput; input == kFirstFree;)
            for (input = 0; std::ranges::find(inputs, input, &Input::reg) != inputs.end();)
                ++input;
        if (hasStencil && situation.widths == SIMD_LEVEL::NoSimd8) // there is no such message
            situation.widths = SIMD_LEVEL::All;
        return situation;
    }
};

// The base class builds the statements and asks the three overridden methods for what is special
// to pixels: what can be read, how a pixel ends early, and what is written. They answer from
// program_, which has to be filled in by then.
class Generator : private TestTools::RandomObjects
{
public:
    using RandomObjects::RandomObjects;

    // Inputs come first, because textures depend on them, then outputs and settings. All of them
    // are needed before Block, whose calls of ReadInput and WriteOutput look at them; WriteOutput
    // even asks for the whole situation to see whether there is blending.
    Program Make(bool isLast)
    {
        program_ = {};
        ChooseInputs();
        ChooseOutputs(isLast);
        ChooseSettings();
        ChooseFunctions();
        program_.statements = Block();
        // WriteOutput returns nothing for a program without anything to write, and such a line is
        // dropped here.
        const auto add = [&](const std::string& line) {
            if (!line.empty())
                program_.statements.push_back({"", {}, "", {}, line});
        };
        // Reads each long value once more at the very end, so that it is needed across the whole
        // block. Every fifth one is followed by a write, which may carry the sum to an output.
        for (uint32_t i = 0; i < program_.longValues; ++i) {
            add("MaximumFloat r0 = r0, r" + std::to_string(kFirstLong + i) + Swizzle());
            if (i % 5 == 0)
                add(WriteOutput());
        }
        // The result is the size of the indexed array, which Declare has to announce before the
        // text is compiled.
        program_.elements = AddFunctions(program_.statements);
        program_.hasFewRegisters = Chance(4);
        return program_;
    }

private:
    // Registers are given out in ascending order and with gaps. The first input is an attribute,
    // since the loop runs at least once, and it gets v0. The evaluation, the derivative and the
    // fog setting for input 0 all depend on that.
    void ChooseInputs()
    {
        constexpr Usage kAttributes[] = {Usage::None, Usage::TextureCoordinate, Usage::Color,
                                         Usage::SecondaryColor, Usage::FogFactor};
        uint32_t reg = 0;
        for (uint32_t count = 1 + Below(4); count > 0; --count) {
            const Usage usage = kAttributes[Below(std::size(kAttributes))];
            // The mask is drawn from 1 to 15 and so isn't empty.
            program_.inputs.push_back({reg, usage, static_cast<Mode>(1 + Below(8)), 1 + Below(15)});
            reg += 1 + Below(2);
        }
        if (Chance(3))
            program_.inputs.push_back({reg++, Usage::Position,
                                       Chance()   ? Mode::LinearNoPerspective
                                       : Chance() ? Mode::LinearNoPerspectiveCentroid
                                                  : Mode::LinearNoPerspectiveSample,
                                       1 + Below(15)});
        if (Chance(6))
            program_.inputs.push_back({reg++, Usage::FrontFacing, Mode::Constant, 1});
        if (Chance(8))
            program_.inputs.push_back({reg++, Usage::SampleIndex, Mode::Constant, 1});
        if (Chance(8))
            program_.inputs.push_back({reg++, Usage::SamplePosition, Mode::Constant, 3});
        if (Chance(6))
            program_.inputs.push_back({reg++, Usage::PrimitiveID, Mode::Constant, 1});
        program_.isTurned = Chance(3);
        program_.countsPixels = Chance(4);
        // Takes the first channel in use of the first input, as Check's derivative only knows that
        // input.
        if (Chance(3)) {
            program_.derived = program_.inputs[0].reg;
            program_.derivedChannel = static_cast<uint32_t>(std::countr_zero(program_.inputs[0].channels));
        }
    }

    // Colours have o0 to o7, depth o8 and coverage o9, so they can't meet. Declare and WriteOutput
    // repeat some of these numbers.
    void ChooseOutputs(bool isLast)
    {
        const uint32_t targets = Chance(8) ? 0 : 1 + Below(255);
        // The choice between the random mask and the first two targets is made anew for each
        // target. That makes the pair 0 and 1 frequent, for which Check also compares the second
        // colour. At most four are taken.
        for (uint32_t i = 0; i < 8 && program_.colors.size() < 4; ++i)
            if (Chance() ? targets >> i & 1 : i < 2)
                program_.colors.push_back(i);
        // The loop may have added targets 0 and 1 even with an empty mask, and programs without
        // colours are wanted, too.
        if (targets == 0)
            program_.colors.clear();
        if (Chance(3)) {
            constexpr Usage kDepths[] = {Usage::Depth, Usage::DepthGreaterEqual, Usage::DepthLessEqual};
            program_.depth = kDepths[Below(3)];
            program_.depthOutput = 8;
            program_.depthChannel = Below(4);
        }
        if (Chance(4))
            program_.coverageOutput = 9;
        // The number is drawn before isLast is looked at, so that the draws after it don't depend
        // on the family.
        program_.hasStencil = Chance(6) && isLast;
        program_.hasMemory = Chance(4);
        // Places have to be exact, which component w of positions isn't.
        program_.hasTextures = Chance() && std::ranges::none_of(program_.inputs, [](const Input& input) {
                                   return input.usage == Usage::Position && (input.channels & 8) != 0;
                               });
        program_.hasTable = Chance(3);
        program_.halfColors = Chance(4) ? Below(256) : 0;
        if (Chance(5))
            program_.evaluation = Below(3), program_.saturatesEvaluated = Chance();
        // Only a target that the program itself writes is read.
        if (Chance(6) && !program_.colors.empty()) {
            program_.readTarget = program_.colors[Below(static_cast<uint32_t>(program_.colors.size()))];
            program_.readSample = Chance() ? Below(4) : kNone;
        }
        constexpr uint32_t kLong[] = {6, 14, 30, 60};
        program_.longValues = Chance(3) ? kLong[Below(std::size(kLong))] : 0;
    }

    void ChooseSettings()
    {
        // Some programs run under the plain state, so that a fault in them can't be due to a
        // setting.
        const bool isPlain = Chance(4);
        for (const Setting& setting : kSettings)
            if (!isPlain && Chance(setting.rarity))
                program_.settings.push_back({&setting, Below(setting.values)});
    }

    // Offers the values that Start and Text have put into registers before it tries a declared
    // input. Channels are limited to the declared ones by Swizzle. An empty answer means that the
    // input drawn has the wrong type; it isn't drawn again.
    std::string ReadInput(bool isInteger) override
    {
        if (!isInteger && program_.evaluation && Chance(3))
            return "r" + std::to_string(kEvaluated) + Swizzle(program_.inputs[0].channels);
        if (!isInteger && program_.readTarget != kNone && Chance(3))
            return "r" + std::to_string(kRead) + Swizzle();
        if (!isInteger && program_.longValues && Chance())
            return "r" + std::to_string(kFirstLong + Below(program_.longValues)) + Swizzle();
        const Input& input = program_.inputs[Below(static_cast<uint32_t>(program_.inputs.size()))];
        if (input.IsInteger() == isInteger)
            return "v" + std::to_string(input.reg) + Swizzle(input.channels);
        return isInteger && Chance(6) ? "coverage0.xxxx" : "";
    }
    // Either ends the pixel without writes, or returns early with the outputs as they are then.
    // The initial values from Text matter for the latter, as the lines that Make appends are
    // skipped.
    std::string Leave() override
    {
        return Chance() ? Condition("Discard") : Chance() ? TestBit() + "ReturnConditional.NonZero r9.z" : "";
    }
    // The lines in front only prepare indices, in r9.y and r4.x. They leave r9.x alone, which
    // holds the number of the pixel and leads to its memory.
    std::string SampleTexture()
    {
        constexpr const char* kKinds[][2] = {{"Sample", ""},
                                             {"SampleBias", ", r1.y"},
                                             {"SampleLevel", ", r2.x"},
                                             {"Gather", ""},
                                             {"SampleCompareLevelZero", ", r0.x"},
                                             {"SampleCompare", ", r2.w"}};
        const auto& [operation, further] = kKinds[Below(std::size(kKinds))];
        const bool loads = Chance(6);
        const uint32_t number = Below(kTextures);
        // The index is calculated as r3 & 0 plus the number, so it is the same as the fixed one
        // while the text shows a register. The operation then names the shape of the texture, as
        // t0 with an index doesn't tell which one is meant.
        const bool isChosen = Chance(4); // by an index that all pixels have in common
        const std::string chosen = "And r9.y = r3, 0\nAddInt r9.y = r9.y, " + std::to_string(number) + "\n",
                          into = (isChosen ? std::string(".") + TestTools::kTextureShapes[number].name : "") +
                                 (Chance(3) ? " half r" : " r") + std::to_string(Below(3)) + MaskText(),
                          texture = ", t" + (isChosen ? "0[r9.y]" : std::to_string(number)) + Swizzle();
        // r4.x is 0, so s0[r4.x+1] is s1 again, the one sampler that has settings. A load has no
        // sampler and needs r4 for its coordinates, which are cut to 0 to 31, so the index isn't
        // prepared for it.
        const bool choosesSampler = Chance(4); // likewise, but by an index of its own
        const std::string sampler = choosesSampler ? ", s0[r4.x+1].z" : ", s1.z";
        return (isChosen ? chosen : "") + (choosesSampler && !loads ? "And r4.x = r3, 0\n" : "") +
               (loads ? "And r4 = " + Value(true) + ", 31\nLoadTexel" + into + " = r4" + texture
                      : operation + into + " = " + Value(false) + texture + sampler + further);
    }
    // At places that are known when the program is compiled, or nearly so.
    std::string ReadTable()
    {
        // The index is 0 here, and u0[r4.x+1] is u1. This form starts at u0, which is declared
        // only for programs with memory. The address ends at dword 60, so that the four dwords
        // read stay within the 64.
        const bool isIndexed = program_.hasMemory && Chance(4);
        return (isIndexed ? "And r4 = r3, 0\n" : "") + std::string("LoadRaw r") + std::to_string(Below(3)) +
               MaskText() + " = " + std::to_string(4 * Below(kTableDwords - 3)) +
               (isIndexed ? ", u0[r4.x+1]" : ", u1") + Swizzle();
    }
    // In the pixel's own memory, for what only living pixels see there.
    std::string Wait()
    {
        // Each loop works on the slot at r9.y and ends for a pixel whose writes arrive. From 0,
        // the second takes four turns, with old values 0, 1, 2 and 3, and leaves 4; the third
        // reads 0, then 6. A pixel whose writes are dropped wouldn't see such values, so the
        // kernel mustn't wait for it.
        constexpr const char* kWaits[] = {
            "Loop\nLoadRaw r4.x = r9.y, u0\nAddInt r4.y = r4.x, 5\n"
            "AtomicReturnCompareExchange r4.z, u0 = r9.y, r4.x, r4.y\nCompareInt.Equal r4.w = r4.z, r4.x",
            "Loop\nAtomicReturnAdd r4.x, u0 = r9.y, 1\nAnd r4.x = r4.x, 3\nCompareInt.Equal r4.w = r4.x, 3",
            "Loop\nAtomicReturnMaximumUInt r4.w, u0 = r9.y, 6",
            "StoreRaw u0.x = r9.y, 9\nLoop\nLoadRaw r4.x = r9.y, u0\nCompareInt.Equal r4.w = r4.x, 9"};
        return kWaits[Below(std::size(kWaits))] + std::string("\nBreakConditional.NonZero r4.w\nEndLoop");
    }
    std::string WriteOutput() override
    {
        if (program_.hasTable && Chance(3))
            return ReadTable();
        if (program_.hasTextures && Chance(3))
            return SampleTexture();
        // A kind whose output the program lacks falls through to the next ones: 0 to 4 may all
        // become memory, and what remains becomes a colour.
        const uint32_t kind = Below(8);
        if (kind == 0 && program_.depth != Usage::None)
            return "Move o" + std::to_string(program_.depthOutput) + "." + "xyzw"[program_.depthChannel] +
                   " = " + Value(false);
        if (kind == 1 && program_.coverageOutput != kNone)
            return "And o9.x = " + Value(true) + ", 255";
        if (kind == 2 && program_.hasStencil)
            return "And stencil0.x = " + Value(true) + ", 255";
        // Pixel 3 with slot 1 gets 3 * 8 + 4 = 28. The address is calculated anew for each write,
        // since SampleTexture uses r9.y as well.
        if (kind < 5 && program_.hasMemory)
            return "MultiplyAddInt r9.y = r9.x, " + std::to_string(4 * kSlots) + ", " +
                   std::to_string(4 * Below(kSlots)) + "\n" +
                   (Chance(3)
                        ? Wait()
                        : (Chance() ? "StoreRaw u0.x = r9.y, " : "AtomicAdd u0 = r9.y, ") + Value(true));
        if (program_.colors.empty())
            return "";
        const std::string color =
            program_.ColorText(program_.colors[Below(static_cast<uint32_t>(program_.colors.size()))]);
        // With blending, the colour is cut to 0 to 1 and multiplied by its alpha, so that it can't
        // exceed it: (1, 0.5, 0.25, 0.5) becomes (0.5, 0.25, 0.125, 0.5). Blend has no answer for
        // some equations otherwise.
        if (program_.MakeSituation().state.blendEquation == 0)
            return "Move " + color + MaskText() + " = " + Value(false);
        return "Move sat r4 = " + Value(false) + "\nMultiplyFloat " + color + ".xyz = r4, r4.w\nMove " +
               color + ".w = r4.w";
    }

    Program program_;
};

// What becomes of the pixels, as the client's record says that they run.
class Expectation
{
public:
    // Keeps references only, so the program, the situation, the client and the list have to
    // outlive it. The client must have compiled already, as its record is read for runs per
    // sample.
    Expectation(const Program& program, const PixelClient::InputState& state, PixelClient& client,
                CShaderInstructionList& list)
        : program_(program), state_(state), client_(client), list_(list)
    {
    }

    // Set back to 0 for each kernel by ExpectPixels, which compares it with the shared dword once
    // all pixels are through.
    uint32_t count = 0; // that the pixels have added up

    // Runs the program for this pixel alone and compares the result with what the kernel wrote for
    // it. The interpreter knows no neighbours, textures or targets, so inputs, derivatives, texels
    // and held colours are worked out here. Then the effects of the state follow in a fixed order:
    // round points, fog, copies to further targets, blending, clamping.
    void Check(uint32_t pixel, const std::map<uint32_t, PixelWrite>& written)
    {
        ILInterpreter interpreter(list_);
        interpreter.keepsSignOfZero = false;
        for (const Input& input : program_.inputs)
            interpreter.registers[{ILRegister::Input, input.reg}] = ValueOf(input, pixel);
        interpreter.registers[{ILRegister::Temporary, 9}] = {pixel};
        interpreter.registers[{ILRegister::CoverageMask, 0}] = {CoverageOf(pixel)};
        // The registers of memory are named by byte address. Only the pixel's own slots are
        // needed, as it doesn't touch those of others.
        for (uint32_t slot = 0; slot < kSlots; ++slot)
            interpreter.registers[{ILRegister::UAV, 0, 0, 4 * (pixel * kSlots + slot)}] = {};
        hasVideo_ = false;
        bool followsVideo = false;
        // Notes any sample after a video one, whether or not its place really depends on it.
        // hasVideo_ has to be read before the new sample sets it.
        interpreter.texture = [&](const CShaderInstruction& il, const std::vector<Vector>& sources) {
            followsVideo |= hasVideo_;
            const Vector texel = SampleSwizzled(il, sources);
            std::feclearexcept(FE_ALL_EXCEPT); // colours of video are rounded, and compared nearly
            return texel;
        };
        if (program_.evaluation)
            interpreter.registers[{ILRegister::Temporary, kEvaluated}] = EvaluatedAt(pixel);
        if (program_.readTarget != kNone)
            interpreter.registers[{ILRegister::Temporary, kRead}] = std::bit_cast<ILInterpreter::Vector>(
                client_.HeldBy(program_.readTarget, pixel,
                               program_.readSample == kNone ? client_.SampleOf(pixel) : program_.readSample));
        // Pixels of a square are numbered by rows, so bit 1 tells its lines apart: for pixel 5
        // this is the value at 7 minus that at 5. It is negated when the state counts lines from
        // below.
        interpreter.derivative = [&](ILOpcode, const ILInterpreter::Vector&) {
            const Input& input = program_.inputs[0];
            const auto at = [&](uint32_t place) { return F(ValueOf(input, place)[program_.derivedChannel]); };
            const float change = at(pixel | 2) - at(pixel & ~2u);
            const uint32_t bits = U(state_.negatesDerivativesY ? -change : change);
            return ILInterpreter::Vector{bits, bits, bits, bits};
        };
        // Starts from 0 for each pixel, so that what is found there afterwards is this pixel's
        // share of the sum.
        interpreter.registers[{ILRegister::UAV, 0, 0, 4 * kCount}] = {};
        for (uint32_t dword = 0; dword < kTableDwords; ++dword)
            interpreter.registers[{ILRegister::UAV, 1, 0, 4 * dword}] = {InTable(dword)};
        bool isWritten = interpreter.Run().find("discard") == std::string::npos;
        std::map<uint32_t, Vec4> none;
        // The empty map asks only whether the pixel stays. No colours exist yet whose alpha could
        // be changed.
        const bool isCovered = (client_.covered >> pixel & 1) != 0 && RoundPoint(pixel, none);
        // A discarded pixel still counts, as it added its number before it could be discarded. A
        // pixel that isn't covered or lies outside the round point doesn't.
        if (isCovered)
            count += interpreter.registers[{ILRegister::UAV, 0, 0, 4 * kCount}][0];
        // Stands after the count, which doesn't depend on texels and so remains exact even for a
        // pixel that is not compared further.
        if (followsVideo) // to a place that is rounded, and so to any texel
            return;
        for (uint32_t slot = 0; slot < kSlots && program_.hasMemory; ++slot) {
            const uint32_t dword = pixel * kSlots + slot,
                           value = interpreter.registers[{ILRegister::UAV, 0, 0, 4 * dword}][0];
            // A pixel that isn't covered must have left its slots at 0, although the interpreter
            // has run its writes.
            EXPECT_EQ(client_.units.surfaces[PixelClient::kFirstUAV].Dword(dword), isCovered ? value : 0)
                << "memory";
        }

        const auto output = [&](uint32_t reg) { return interpreter.registers[{ILRegister::Output, reg}]; };
        float depth = program_.depth != Usage::None ? F(output(program_.depthOutput)[program_.depthChannel])
                                                    : PixelClient::DepthOf(pixel);
        std::map<uint32_t, Vec4> colors;
        for (const uint32_t color : program_.colors)
            colors[color] = ColorOf(output(color));
        // This second call multiplies alpha by the edge, and has to happen before fog and
        // blending. The compound assignment evaluates it for discarded pixels, too.
        isWritten &= RoundPoint(pixel, colors) && isCovered;
        if (!colors.empty()) {
            // Fog goes to the first colour alone and uses the depth as the program wrote it,
            // before it is limited further down.
            ApplyFog(pixel, depth, colors.begin()->second);
            // The copies are made after fog, so they have it as well. Targets with a colour of
            // their own keep it.
            for (uint32_t target = 0; target < 8; ++target)
                if (state_.renderTargets >> target & 1)
                    colors.try_emplace(target, colors.at(program_.colors[0]));
            // Comes last, because each target holds other colours and even copies of one colour
            // part here.
            if (state_.blendEquation != 0)
                for (auto& [target, color] : colors)
                    Blend(pixel, target, color);
        }
        // A program without colours still makes one write, to the null surface, which carries
        // depth, coverage and stencil.
        const size_t targets = std::max<size_t>(colors.size(), 1);
        ASSERT_EQ(written.size(), isWritten ? targets : 0);
        const float own = PixelClient::DepthOf(pixel);
        // An output that promises to be greater or less is held to its promise against the pixel's
        // own depth: with 0.5 of its own, a written 0.25 counts as 0.5 for DepthGreaterEqual.
        depth = program_.depth == Usage::DepthGreaterEqual ? std::max(depth, own)
                : program_.depth == Usage::DepthLessEqual  ? std::min(depth, own)
                                                           : depth;
        for (const auto& [binding, write] : written) {
            SCOPED_TRACE(testing::Message() << "binding " << binding);
            if (program_.depth != Usage::None)
                ExpectNear(F(write.depth), depth, "depth");
            if (program_.coverageOutput != kNone && !state_.ignoresCoverageOutput) {
                EXPECT_EQ(write.coverage, output(program_.coverageOutput)[0]);
            }
            if (program_.hasStencil) {
                EXPECT_EQ(write.stencil, (interpreter.registers[{ILRegister::StencilReference, 0}][0]));
            }
            // The map is in order of bindings, so only the write with the highest one may be
            // marked.
            EXPECT_EQ(write.isLastTarget, binding == written.rbegin()->first);
            const uint32_t target = binding - PixelClient::kFirstTarget;
            if (colors.empty()) {
                EXPECT_EQ(binding, PixelClient::kNullSurface);
                continue;
            }
            ASSERT_TRUE(colors.contains(target));
            ExpectColor(write.color, target, colors[target]);
            // Exactly the colours 0 and 1, without further targets from the state, is the case in
            // which the first write also brings the second colour.
            if (program_.colors == std::vector<uint32_t>{0, 1} && colors.size() == 2 && target == 0)
                ExpectColor(write.secondColor, target, colors[1]);
        }
    }

private:
    using Vector = ILInterpreter::Vector;

    // --- Textures, whose state FamA's kernels have to know
    Vector SampleSwizzled(const CShaderInstruction& il, const std::vector<Vector>& sources) const
    {
        // Selectors 0 to 3 name channels, 5 gives 1.0, and the others give 0. The swizzle counts
        // only on FamA and with bit 12 set; otherwise each channel selects itself.
        constexpr uint32_t kOne = 5, kIsOn = 1 << 12;
        const uint32_t swizzle = state_.common.textureSwizzles[sources[1][0]];
        const auto select = [&](uint32_t c) {
            const bool isOn = client_.family == RenderCoreFamily::FamA && (swizzle & kIsOn) != 0;
            return isOn ? swizzle >> 3 * c & 7 : c;
        };
        const auto channel = [](const Vector& texel, uint32_t selected) {
            return selected < texel.size() ? texel[selected] : U(selected == kOne);
        };
        // A gather returns one channel of four texels, so the swizzle applies to the channel that
        // it asks for, not to the result. A constant selector fills the whole result; the & 3 only
        // keeps the copied instruction valid in that case.
        if (il.GetHeader().opcode == ILOpcode::Gather) {
            CShaderInstruction gather;
            EXPECT_EQ(gather.CopyInstruction(il), ErrorCode::Success);
            const uint32_t selected = select(il.GetSourceRegister(2).Selector(0));
            gather.GetSourceRegister(2).swizzle = selected & 3;
            const Vector texels = TexelAt(sources[1][0], gather, sources);
            return selected < texels.size() ? texels
                                            : Vector{channel({}, selected), channel({}, selected),
                                                     channel({}, selected), channel({}, selected)};
        }
        const Vector texel = SampleVideo(il, sources);
        return {channel(texel, select(0)), channel(texel, select(1)), channel(texel, select(2)),
                channel(texel, select(3))};
    }
    // Scales like the textures that Declare sets up, whose scale is the same constant.
    static Vector TexelAt(uint32_t number, const CShaderInstruction& il, const std::vector<Vector>& sources)
    {
        Vector texel = TestTools::SampleTextureAt(number, il, sources);
        for (uint32_t& channel : texel)
            channel = U(F(channel) * kTexelScale);
        return texel;
    }
    Vector SampleVideo(const CShaderInstruction& il, const std::vector<Vector>& sources) const
    {
        constexpr struct
        {
            float redOfV, greenOfU, greenOfV, blueOfU, scale, black;
        } kStandards[kVideoStandards] = {{1.596f, -0.392f, -0.813f, 2.017f, 1.164f, 0.0625f},
                                         {1.793f, -0.213f, -0.533f, 2.112f, 1.164f, 0.0625f},
                                         {1.402f, -0.3441f, -0.7141f, 1.772f, 1, 0}};
        // Kind 0 is a single plane, kind 1 has two more, and kinds 2 and 3 have one more.
        const uint32_t texture = sources[1][0], planes = state_.videoPlanes[texture];
        const auto sample = [&](uint32_t plane) {
            // Further planes have the registers behind those of the program.
            uint32_t number = plane == 0 ? texture : kTextures + plane - 1;
            // Skips the planes of the textures in front. If texture 0 is of kind 1 it has numbers
            // 2 and 3, and the first further plane of texture 1 is 4. Declare hands the numbers
            // out in the same order.
            for (uint32_t i = 0; i < texture && plane != 0; ++i)
                number += state_.videoPlanes[i] == 1 ? 2 : state_.videoPlanes[i] != 0;
            return ColorOf(TexelAt(number, il, sources));
        };
        const ILOpcode opcode = il.GetHeader().opcode;
        const bool isLoad = opcode == ILOpcode::LoadTexel, // without a sampler
            isColor = isLoad || opcode == ILOpcode::Sample || opcode == ILOpcode::SampleBias ||
                      opcode == ILOpcode::SampleLevel;
        const Vec4 first = sample(0);
        // Gathers and comparisons keep their texels. A load has no sampler that could ask for
        // conversion, so for it only further planes do.
        if (!isColor || (planes == 0 && (isLoad || !state_.convertsVideo[kSampler])))
            return std::bit_cast<Vector>(first);
        const bool isSwapped = !isLoad && state_.swapsChroma[kSampler] != 0;
        Vec4 video = first; // v, luma, u and alpha
        // Kind 1 has v, luma and u in three planes, each read from another channel. Kinds 2 and 3
        // have both chroma values in one plane, and luma in x of the first.
        if (planes == 1)
            video = {sample(1)[0], first[1], sample(2)[2], 1};
        else if (planes != 0)
            video = {sample(1)[1], first[0], sample(1)[0], 1};
        // Kind 3 already has its chroma the other way round. Together with the sampler's swap it
        // is still exchanged once, not twice. Alpha becomes 1 here even for a single plane.
        if (planes == 3 || isSwapped)
            video = {video[2], video[1], video[0], 1};
        hasVideo_ = true;
        const auto& standard = kStandards[isLoad ? 0 : state_.videoStandards[kSampler]];
        // Chroma lies around 0.5, so a neutral colour is grey: with luma 0.5625 the first standard
        // gives 0.5 * 1.164 = 0.582 for red, green and blue.
        const float v = video[0] - 0.5f, u = video[2] - 0.5f,
                    luma = (video[1] - standard.black) * standard.scale;
        const auto cut = [](float value) { return U(std::clamp(value, 0.0f, 1.0f)); };
        return {cut(luma + standard.redOfV * v), cut(luma + standard.greenOfU * u + standard.greenOfV * v),
                cut(luma + standard.blueOfU * u), U(video[3])};
    }

    // The state and the program may each turn the lines, and two turns cancel each other.
    bool TurnsPositions() const { return state_.negatesDerivativesY != program_.isTurned; }
    // Asks the compiled record and not the state, as it is the kernel's way of running that
    // decides which sample a pixel stands for.
    bool RunsPerSample() const { return client_.output->core->runsPerSample != 0; }

    // Only inputs in default mode take theirs from the state. The switch returns for each of them,
    // so interpolation for each sample changes just the modes that the program named itself.
    Mode ModeOf(const Input& input, uint32_t channel = 0) const
    {
        const auto orLinear = [](Mode mode) { return mode == Mode::None ? Mode::Linear : mode; };
        if (input.mode == Mode::Default)
            switch (input.usage) {
            case Usage::TextureCoordinate:
                return state_.textureInterpolation == Mode::None ? Mode::LinearNoPerspective
                                                                 : state_.textureInterpolation;
            case Usage::SecondaryColor:
            case Usage::FogFactor:
                // Channel w of the secondary colour carries fog and may differ from the channels
                // beside it, which is why the mode is asked for by channel.
                if (channel == 3 || input.usage == Usage::FogFactor)
                    return state_.appliesFog ? orLinear(state_.fogInterpolation) : Mode::Linear;
                [[fallthrough]];
            case Usage::Color:
                return orLinear(state_.colorInterpolation);
            default:
                return Mode::Constant;
            }
        if (state_.interpolatesPerSample && input.mode == Mode::Linear)
            return Mode::LinearSample;
        if (state_.interpolatesPerSample && input.mode == Mode::LinearNoPerspective)
            return Mode::LinearNoPerspectiveSample;
        return input.mode;
    }
    // The hardware has one answer for a register: that of its first channel. The state may add one for fog.
    bool IsFlat(uint32_t reg) const
    {
        // A register that no input has can only be the one for fog, so fog's mode decides.
        const auto input = std::ranges::find(program_.inputs, reg, &Input::reg);
        return (input == program_.inputs.end()
                    ? state_.fogInterpolation
                    : ModeOf(*input, static_cast<uint32_t>(std::countr_zero(input->channels)))) ==
               Mode::Constant;
    }
    float ValueAt(uint32_t reg, uint32_t channel, Mode mode, const std::array<float, 2>& position) const
    {
        const Plane& plane = client_.inputs[reg][channel];
        if (IsFlat(reg))
            return plane.Flat();
        // What is flat beside something that isn't has the value of the first corner.
        return mode == Mode::Constant ? plane.constant : plane.At(position);
    }
    float AttributeAt(uint32_t reg, uint32_t channel, Mode mode, uint32_t pixel) const
    {
        // Indexed by the distance from Constant, so modes in front of it mustn't arrive here:
        // ModeOf's results and a fog mode with None replaced are what callers pass. The entry for
        // Constant is a placeholder, as ValueAt ignores the position then.
        constexpr uint32_t kKinds[] = {0, 0, 1, 3, 4, 2, 5}; // of positions, from Constant on
        return ValueAt(
            reg, channel, mode,
            PixelClient::PositionOf(
                pixel, kKinds[static_cast<uint32_t>(mode) - static_cast<uint32_t>(Mode::Constant)]));
    }

    ILInterpreter::Vector EvaluatedAt(uint32_t pixel) const
    {
        const Input& input = program_.inputs[0];
        // In the order of kEvaluations. The offset (3, -2) is packed into two fields of four bits,
        // where -2 is 14; with turned lines y becomes 2. The second asks for sample 5, as the text
        // does.
        const TestTools::InterpolationRequest requests[] = {
            {.position = 3u | (TurnsPositions() ? 2u : 14u) << 4}, {.mode = 1, .position = 5}, {.mode = 2}};
        TestTools::InterpolationRequest request = requests[*program_.evaluation];
        request.pixel = pixel;
        ILInterpreter::Vector value;
        // Weights depend on whether perspective is left out, which can differ between the channels
        // of a secondary colour.
        for (uint32_t c = 0; c < 4; ++c) {
            const Mode mode = ModeOf(input, c);
            request.isLinear = mode == Mode::LinearNoPerspective ||
                               mode == Mode::LinearNoPerspectiveCentroid ||
                               mode == Mode::LinearNoPerspectiveSample;
            const float number = ValueAt(input.reg, c, mode, {F(request.Weight(0)), F(request.Weight(1))});
            value[c] = U(program_.saturatesEvaluated ? std::clamp(number, 0.0f, 1.0f) : number);
        }
        return value;
    }

    std::array<float, 2> PlaceOf(uint32_t pixel, Mode mode) const
    {
        const auto [x, y] = PixelClient::PlaceOf(pixel);
        std::array<float, 2> offset = {0.5f, 0.5f};
        if (program_.countsPixels)
            return {static_cast<float>(x),
                    TurnsPositions() ? kHeight - static_cast<float>(y) : static_cast<float>(y)};
        // Only from FamC on, and only when the kernel doesn't run per sample, does a centroid
        // position move to a sample. In the other cases it is the centre.
        const bool isCentroid = mode == Mode::LinearNoPerspectiveCentroid && !RunsPerSample() &&
                                client_.family >= RenderCoreFamily::FamC;
        if (mode == Mode::LinearNoPerspectiveSample || isCentroid)
            offset = PixelClient::PositionOfSample(client_.SampleOf(pixel));
        const auto line = static_cast<float>(y);
        return {static_cast<float>(x) + offset[0],
                TurnsPositions() ? kHeight - line + 1 - offset[1] : line + offset[1]};
    }

    ILInterpreter::Vector ValueOf(const Input& input, uint32_t pixel) const
    {
        ILInterpreter::Vector value = {};
        switch (input.usage) {
        case Usage::Position: {
            const auto [x, y] = PlaceOf(pixel, ModeOf(input));
            return {U(x), U(y), U(PixelClient::DepthOf(pixel)), U(1 / PixelClient::WOf(pixel))};
        }
        case Usage::FrontFacing:
            value.fill(client_.isFrontFacing ? ~0u : 0);
            return value;
        case Usage::SampleIndex:
            value.fill(client_.SampleOf(pixel));
            return value;
        case Usage::SamplePosition: {
            const auto [x, y] = PixelClient::PositionOfSample(client_.SampleOf(pixel));
            return {U(x), U(TurnsPositions() ? 1 - y : y)};
        }
        case Usage::PrimitiveID:
            // With optionA two primitives in a row count as one: 37 becomes 18.
            value.fill(kPrimitive >> state_.optionA);
            return value;
        default:
            for (uint32_t c = 0; c < 4; ++c)
                value[c] = U(AttributeAt(input.reg, c, ModeOf(input, c), pixel));
            // The state uses this channel for fog, and the program reads 0 there.
            if (input.usage == Usage::SecondaryColor && state_.appliesFog)
                value[3] = 0;
            return value;
        }
    }

    uint32_t CoverageOf(uint32_t pixel) const
    {
        const bool isFamA = client_.family == RenderCoreFamily::FamA;
        // On FamA only a run per sample narrows the mask, and seesWholeCoverage has no effect. On
        // the others sample information narrows it as well, unless the whole coverage is asked
        // for. A narrowed mask has at most the bit of the pixel's own sample.
        const bool isLimited = (RunsPerSample() || (state_.sampleOptions[2] && !isFamA)) &&
                               (isFamA || !state_.seesWholeCoverage);
        return PixelClient::SamplesCovered(pixel) & (isLimited ? 1u << client_.SampleOf(pixel) : ~0u);
    }

    // Whether the pixel stays.
    bool RoundPoint(uint32_t pixel, std::map<uint32_t, Vec4>& colors) const
    {
        if (!state_.readsScreenPosition)
            return true;
        // A declared position input decides where in the pixel the distance is measured, since it
        // can be at a sample instead of the centre.
        Mode mode = Mode::LinearNoPerspective;
        for (const Input& input : program_.inputs)
            if (input.usage == Usage::Position)
                mode = ModeOf(input);
        const auto [x, y] = PlaceOf(pixel, mode);
        // PlaceOf gives corners in this case, but the distance is meant from centres.
        const float half = program_.countsPixels ? 0.5f : 0;
        const float dx = x + half - kPoint[0], dy = y + half - kPoint[1],
                    depth = kPointEdge[0][0] - dx * dx - dy * dy;
        const Vec4& edge = kPointEdge[1];
        // From the inside outwards alpha falls in steps. At a squared distance of 5.5, 0.75 is
        // left of 6.25, which is below 0.9375 and gives 0.625. The order of the tests matters, as
        // the second one would otherwise be hidden by the third.
        for (auto& [target, color] : colors)
            color[3] *= depth >= edge[0]  ? 1.0f
                        : depth < edge[2] ? 0.125f
                        : depth < 0       ? 0.375f
                        : depth == 0      ? 0.5f
                        : depth < edge[3] ? 0.625f
                                          : 0.875f;
        // Pixels stay up to a squared distance of 8.5, a little outside the radius, with an alpha
        // of 0.125 at the end.
        return depth >= edge[1];
    }

    void ApplyFog(uint32_t pixel, float depth, Vec4& color) const
    {
        if (!state_.appliesFog)
            return;
        float distance = state_.fogSource == 0 ? depth : PixelClient::WOf(pixel);
        // Mode 0 takes the factor itself from the attribute, whatever the source; source 2 takes
        // the distance from it. A mode that a declared input names itself goes before that of the
        // state.
        if (state_.fogMode == 0 || state_.fogSource == 2) {
            Mode mode = state_.fogInterpolation;
            for (const Input& input : program_.inputs)
                if (input.reg == state_.fogInput && input.mode != Mode::Default)
                    mode = ModeOf(input);
            distance = AttributeAt(state_.fogInput, state_.fogVariant,
                                   mode == Mode::None ? Mode::Linear : mode, pixel);
        }
        const auto [offset, scale, density, squaredDensity] = kFogParameters;
        // At distance 2, mode 1 gives 2 to the power of -3, which is 0.125, mode 2 gives 0.5, and
        // the linear one 1.25 - 1.5, which is cut to 0.
        const float factor = std::clamp(
            state_.fogMode == 0   ? distance
            : state_.fogMode == 1 ? std::exp2(-density * std::abs(distance))
            : state_.fogMode == 2 ? std::exp2(-squaredDensity * squaredDensity * distance * distance)
                                  : offset - scale * std::abs(distance),
            0.0f, 1.0f);
        for (uint32_t c = 0; c < 3; ++c)
            color[c] = factor * color[c] + (1 - factor) * kFog[c];
    }

    void Blend(uint32_t pixel, uint32_t target, Vec4& color) const
    {
        // A kernel that runs per sample blends with what that sample holds; otherwise no sample is
        // named.
        const Vec4 held = client_.HeldBy(
            target, pixel, RunsPerSample() ? std::optional(client_.SampleOf(pixel)) : std::nullopt);
        constexpr uint32_t kHue = 12; // it and those behind it say nothing of colours above their alpha
        const bool isKnown = state_.blendEquation < kHue ||
                             (std::ranges::max(color) == color[3] && std::ranges::max(held) == held[3]);
        // kUnknown makes ExpectColor skip the comparison, while the number of writes is still
        // checked.
        color = isKnown ? TestTools::Blend(state_.blendEquation, color, held) : kUnknown;
    }

    void ExpectNear(float is, float expected, const char* what) const
    {
        // Other texels have numbers that 16 bits hold, too.
        const bool hasVideo =
            state_.convertsVideo[kSampler] ||
            std::ranges::any_of(state_.videoPlanes, [](auto planes) { return planes != 0; });
        // Relative for numbers above 1 and absolute below: 8 may be off by 8e-4 in the strictest
        // case. Half precision in any colour loosens it for the whole program, since rounded
        // values may be read again.
        const float step = program_.halfColors != 0 ? 1e-2f : hasVideo ? 0x1p-11f : 1e-4f;
        EXPECT_NEAR(is, expected, step * std::max(1.0f, std::abs(expected))) << what;
    }
    void ExpectColor(const std::array<uint32_t, 4>& is, uint32_t target, Vec4 expected) const
    {
        const bool isClamped = state_.clampsColors && (state_.clampedTargets >> target & 1);
        // Clamping is the last step, after blending. The string holds the four names with a zero
        // behind each, so that the address of character 2 * c is the name of channel c.
        for (uint32_t c = 0; c < 4 && expected != kUnknown; ++c)
            ExpectNear(F(is[c]), isClamped ? std::clamp(expected[c], 0.0f, 1.0f) : expected[c],
                       &"x\0y\0z\0w"[2 * c]);
    }

    const Program& program_;
    const PixelClient::InputState& state_;
    PixelClient& client_;
    CShaderInstructionList& list_;
    // Set by SampleVideo, which is const, and cleared by Check for each pixel.
    mutable bool hasVideo_ = false; // among what the pixel has sampled
};

// Announces to the client what the text uses, and fills its memory, textures and planes with
// values that Expectation can compute again. Names or numbers changed here have to be changed
// there, too.
void Declare(const Program& program, const Situation& situation, PixelClient& client)
{
    client.program->SetIsYPositionInverted(program.isTurned);
    client.program->SetIsPositionCenter(!program.countsPixels);
    float start = 0.25f;
    for (const Input& input : program.inputs) {
        client.DeclareInput(input.reg, input.usage, input.mode, Mask(input.channels));
        // Every channel gets a plane of its own, also those outside the mask, so that a mixed-up
        // channel or register shows in the numbers.
        for (Plane& plane : client.inputs[input.reg]) {
            plane = {0.5f * start, 1 - start, start - 1};
            start += 0.25f;
        }
    }
    client.primitive = kPrimitive;
    for (const uint32_t color : program.colors)
        client.program->DeclareOutput(color, Usage::Color, color, Mask::XYZW);
    if (program.depth != Usage::None)
        client.program->DeclareOutput(program.depthOutput, program.depth, 0, Mask(1 << program.depthChannel));
    if (program.coverageOutput != kNone)
        client.program->DeclareOutput(program.coverageOutput, Usage::CoverageMask, 0, Mask::X);
    if (program.hasStencil)
        client.program->DeclareOutput(10, Usage::Stencil, 0, Mask::X);
    if (program.hasMemory)
        client.program->DeclareUAVRaw(0, false);
    if (program.hasTable) {
        client.program->DeclareUAVRaw(1, false);
        std::vector<uint32_t> dwords(kTableDwords);
        for (uint32_t i = 0; i < kTableDwords; ++i)
            dwords[i] = InTable(i);
        client.units.surfaces[PixelClient::kFirstUAV + 1] = TestTools::Surface::Buffer(dwords);
    }
    // Counts across both textures, in the order that SampleVideo assumes.
    uint32_t furtherPlanes = 0;
    for (uint32_t i = 0; i < kTextures && program.hasTextures; ++i) {
        client.program->DeclareResource(i, TestTools::kTextureShapes[i].type,
                                        SHADER_RESOURCE_RETURN_TYPE::Float);
        client.units.textures[TestTools::kFirstTexture + i] = {.coordinates = i + 2, .scale = kTexelScale};
        const uint32_t planes = situation.state.videoPlanes[i];
        for (uint32_t plane = 0; plane < (planes == 1 ? 2 : planes != 0); ++plane)
            client.units.textures[TestTools::kFirstTexture + kTextures + furtherPlanes++] = {
                .coordinates = i + 2, .scale = kTexelScale};
    }
    // Sampler 0 has to be there besides 1, as the indexed form s0[r4.x+1] starts from it.
    for (const uint32_t sampler : {0, 1, 2})
        if (program.hasTextures)
            client.program->DeclareSampler(sampler, SHADER_SAMPLER_TYPE::Default);
    for (const uint32_t temporary : {kEvaluated, kRead})
        client.program->DeclareTemporaryRegister(temporary);
    for (uint32_t i = 0; i < program.longValues; ++i)
        client.program->DeclareTemporaryRegister(kFirstLong + i);
    for (const uint32_t temporary : TestTools::RandomObjects::kTemporaries)
        client.program->DeclareTemporaryRegister(temporary);
    client.program->DeclareIndexedTemporaryArray(0, program.elements);

    const PixelClient::InputState& state = situation.state;
    // True only for a register that the program doesn't declare; a declared one has its planes
    // already, and they must stay.
    const bool hasFogInput =
        state.appliesFog && (state.fogMode == 0 || state.fogSource == 2) &&
        std::ranges::find(program.inputs, state.fogInput, &Input::reg) == program.inputs.end();
    if (hasFogInput)
        client.inputs[state.fogInput].fill({0.25f, 0.125f, 0.5f});
    client.inputs[kPointInput] = {Plane{0, 0, kPoint[0]}, Plane{0, 0, kPoint[1]}, Plane{0, 0, 2},
                                  Plane{0, 0, kPointEdge[0][0]}};
    if (state.readsScreenPosition)
        client.NoteAttribute(kPointInput);
    // Comes after the point's attribute, so that with both in use the number for fog is the one
    // that remains.
    if (hasFogInput)
        client.lastAttribute = state.fogInput;
    client.covered = situation.covered;
    for (uint32_t target = 0; target < 8; ++target)
        client.units.textures[PixelClient::kFirstTarget + target] = {.samples = 8, .scale = 1.0f / 256};
    // On FamD other messages read them, which shall find the same.
    for (uint32_t pixel = 0; pixel < kPixels && program.readTarget != kNone; ++pixel)
        for (uint32_t target = 0; target < 8; ++target) {
            client.held[{target, pixel}] = client.HeldBy(target, pixel, client.SampleOf(pixel));
            for (uint32_t sample = 0; sample < 8 && program.readSample != kNone; ++sample)
                client.units.targetSamples[{{PixelClient::kFirstTarget + target, pixel}, sample}] =
                    std::bit_cast<std::array<uint32_t, 4>>(client.HeldBy(target, pixel, sample));
        }
}

// What the record asks the driver for, in registers of 32 bytes.
void PutDriverConstants(PixelClient& client)
{
    const SPixelDriverConstants& places = client.output->driverConstants;
    // Filled with a conspicuous value, so that a constant read from the wrong place leads to a
    // wrong result instead of a plausible 0.
    client.driverConstants.resize(client.output->driverConstantBytes / sizeof(Vec4), kUnknown);
    const auto put = [&](uint32_t place, std::span<const float> values) {
        // Places are in bytes: place 40 is dword 10, the third number of the third vector. A
        // constant that the record doesn't ask for is skipped, and one beyond the buffer makes
        // at() throw.
        for (uint32_t i = 0; i < values.size() && place != kNoDriverConstants; ++i)
            client.driverConstants.at((place / 4 + i) / 4)[(place / 4 + i) % 4] = values[i];
    };
    put(places.fogColor, kFog);
    for (uint32_t i = 0; i < 4; ++i)
        put(places.fogValues[i], {&kFogParameters[i], 1});
    put(places.position, {&kHeight, 1});
    put(places.screenPosition, kPointEdge[0]);
    // Without this test the marker plus 16 would no longer look like the marker, and put would
    // take it for a place.
    if (places.screenPosition != kNoDriverConstants)
        put(places.screenPosition + sizeof(Vec4), kPointEdge[1]);
}

// Has to tell everything that makes up the case, as this text is what a failed test leaves behind.
std::string Describe(const Program& program)
{
    std::ostringstream text;
    for (const Input& input : program.inputs)
        text << "v" << input.reg << ": usage " << static_cast<int>(input.usage) << ", mode "
             << static_cast<int>(input.mode) << ", channels " << input.channels << "\n";
    for (const auto& [setting, value] : program.settings)
        text << setting->name << ": " << value << "\n";
    if (program.hasFewRegisters)
        text << "few registers\n";
    if (program.isTurned)
        text << "positions from the other side\n";
    if (program.countsPixels)
        text << "positions of corners\n";
    return text.str() + program.Start() + program.Text();
}

// Runs one program in each width that the client has a kernel for. The order is fixed:
// declarations before the text, compilation before the driver's constants, whose places are in its
// record, and both before Expectation asks what was compiled.
void ExpectPixels(const Program& program, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    const std::string text = program.Text();
    const Situation situation = program.MakeSituation();
    const auto list = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    TestTools::ParseIL(text, *list);
    PixelClient client(family);
    static_cast<CShaderCompiler*>(client.compiler)->hardware.executionUnits = 5;
    Declare(program, situation, client);
    client.Write(program.Start() + text);
    // At this level the program also goes through storing and reading before it is compiled.
    if (level == OPTIMIZER_LEVEL::Default)
        TestTools::StoreAndRead(client);
    // Wide kernels keep no values in memory: there would be none.
    client.hasFewRegisters = program.hasFewRegisters && situation.widths != SIMD_LEVEL::NoSimd8;
    ASSERT_TRUE(client.Compile(&situation.state, level, situation.widths));
    PutDriverConstants(client);
    Expectation expectation(program, situation.state, client, *list);
    for (uint32_t kernel = 0; kernel < 3; ++kernel) {
        if (!client.HasKernel(kernel))
            continue;
        // Fresh memory for each kernel, as all pixels add to the last dword and slots are expected
        // to start at 0.
        client.units.surfaces[PixelClient::kFirstUAV] = TestTools::Surface::Zeros(4 * (kCount + 1));
        expectation.count = 0;
        std::map<uint32_t, std::map<uint32_t, PixelWrite>> pixels;
        // A second write of the same pixel to the same binding fails here, as the map would
        // silently keep only the first.
        for (const PixelWrite& write : client.Run(kernel))
            EXPECT_TRUE(pixels[write.pixel].emplace(write.binding, write).second) << "written twice";
        for (uint32_t pixel = 0; pixel < client.width; ++pixel) {
            // Also called for pixels without any write, for which pixels[pixel] is an empty map:
            // Check then demands that there was none to expect. The first pixel that fails ends
            // the run, which keeps the report short.
            const std::string fault = TestTools::FailuresOf([&] { expectation.Check(pixel, pixels[pixel]); });
            if (!fault.empty()) {
                ADD_FAILURE() << "pixel " << pixel << " of " << client.width << "\n" << fault;
                return;
            }
        }
        // With pixels 0 to 7 covered the sum is 28. It shows an addition that was lost or done by
        // a pixel that isn't alive, which the single slots can't.
        EXPECT_EQ(client.units.surfaces[PixelClient::kFirstUAV].Dword(kCount), expectation.count);
    }
}

// Of the smallest program that still has one.
std::string FaultOfSmallest(Program program, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    std::string fault;
    // Keeps the last failure found, so after a removal that made the fault vanish the text still
    // belongs to the program as it is restored.
    const auto fails = [&] {
        const std::string found = TestTools::FailuresOf([&] { ExpectPixels(program, family, level); });
        fault = found.empty() ? fault : found;
        return !found.empty();
    };
    if (!fails())
        return "";
    // If the fault stays without a setting, the next one has moved to the same index, so i doesn't
    // advance. Otherwise the setting goes back to its old place, since their order matters when
    // they are applied, and i moves on.
    for (size_t i = 0; i < program.settings.size();) {
        const auto setting = program.settings[i];
        program.settings.erase(program.settings.begin() + static_cast<std::ptrdiff_t>(i));
        if (!fails())
            program.settings.insert(program.settings.begin() + static_cast<std::ptrdiff_t>(i++), setting);
    }
    TestTools::Shrink(program.statements, fails);
    return Describe(program) + fault;
}

TEST(OpenGLPixelRandom, PixelsAreWhatProgramAndStateSay)
{
    TestTools::ExpectNoFaultsOnFamilies(
        100, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
            // The seed alone decides the program, so a failure can be repeated. Only FamD gets
            // programs that write stencil.
            return FaultOfSmallest(Generator(seed).Make(family == RenderCoreFamily::FamD), family, level);
        });
}

} // namespace
} // namespace OXA
