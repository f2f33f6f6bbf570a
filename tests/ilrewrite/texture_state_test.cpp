/*
 * Applies texture and sampler state to small shader programs, then compares the text of the result
 * or runs it. Synthesis parses a program, and its Run applies the state that a test has set since,
 * keeping the old list for comparison. To run a program, an ILInterpreter gets a callback that
 * answers texture reads. Most answers encode where a texel lies, so the outputs tell which texels
 * and channels were read. State and further declarations must be set before Run, and the result
 * interpreted after it.
 */
#include "ilrewrite/texture_state.h"

#include "il/opcode_table.h"
#include "shared/il_interpreter.h"
#include "shared/il_shader.h"
#include "shared/random_programs.h"

#include <array>
#include <cmath>
#include <random>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::ILShader;
using TestTools::Lines;
using Vector = ILInterpreter::Vector;
using Wrap = STextureState::Wrap;

// Registers hold plain 32-bit values, so floats are passed in and out as their bit patterns.
uint32_t Bits(float value) { return std::bit_cast<uint32_t>(value); }

// A shader with textures 0 and 1, and what becomes of its program.
struct Synthesis
{
    // The return type and the family decide what becomes of gathers: with integers, FamA has them
    // taken apart into loads, while FamB keeps them.
    explicit Synthesis(const std::string& text, SHADER_RESOURCE_TYPE type = SHADER_RESOURCE_TYPE::Texture2D,
                       SHADER_RESOURCE_RETURN_TYPE returnType = SHADER_RESOURCE_RETURN_TYPE::Float,
                       RenderCoreFamily family = RenderCoreFamily::FamA)
        : shader("", {.client = COMPILER_CLIENT_TYPE::OpenGL, .family = family})
    {
        for (uint32_t texture : {0, 1})
            shader.Program().DeclareResource(texture, {type, returnType});
        TestTools::ParseIL(text, *shader.Program().mainProgram);
    }
    // Gives the new program as text, or an empty string if the pass fails. Tests that assert a
    // nonempty text thereby assert success.
    std::string Run()
    {
        // This reference keeps the old list alive. Comparing it with the result relies on the pass
        // giving the program a new list instead of editing this one.
        before = shader.Program().mainProgram;
        status = ApplyTextureState(shader, state);
        return Ok(status) ? TestTools::TextOf(Result()) : "";
    }
    CShaderInstructionList& Result() { return *shader.Program().mainProgram; }

    ILShader shader;
    STextureState state;
    RefPtr<CShaderInstructionList> before;
    ErrorCode status = ErrorCode::Success;
};

// Selects 0 to 3 name a channel, 4 is zero and 5 is one. With {2, 1, 0, 3} the read goes to a new
// register, and a move takes its z, y, x and w. With {4, 5, 0, 1} only x and y are read, and a
// second move fills in the constants.
TEST(TextureState, SelectsWhatChannelsBecome)
{
    struct Case
    {
        std::array<uint8_t, 4> selects;
        const char* program;
        const char* result;
    };
    // A texture's swizzle passes through the selects: .wzyx with {2, 1, 0, 3} becomes .wxyz. A
    // gather names its channel in the sampler's swizzle, so s0.x becomes s0.z, and a constant
    // channel needs no read. An indexed read gets a branch for the index that means texture 1:
    // t0[r2.y+3] does when r2.y is -2, and s0[r2.y+3] is then s1. Texture 1 is declared 2D, so a
    // 3D read gets no such branch.
    for (const Case& c : {
             Case{{0, 1, 2, 3}, "Sample r1 = r0, t1, s0", "Sample r1 = r0, t1, s0"},
             Case{{2, 1, 0, 3}, "Sample r1 = r0, t1, s0", R"(Sample r10 = r0, t1, s0
                                                             Move r1 = r10.zyxw)"},
             Case{{4, 5, 0, 1},
                  "Sample r1 = r0, t1, s0",
                  R"(Sample r10.xy = r0, t1, s0
                     Move r1.zw = r10.xyxy
                     Move r1.xy = (0, 1.0, 0, 0))"},
             Case{{2, 1, 0, 3},
                  "Sample r1.x = r0, t1.wzyx, s0",
                  R"(Sample r10 = r0, t1, s0
                     Move r1.x = r10.wxyz)"},
             Case{{2, 1, 0, 3}, "Sample r1 = r0, t0, s0", "Sample r1 = r0, t0, s0"}, // of another texture
             Case{{2, 1, 0, 3}, "LevelOfDetail r1 = r0, t1, s0", "LevelOfDetail r1 = r0, t1, s0"},
             Case{{2, 1, 0, 3}, "Gather r1 = r0, t1, s0.x", "Gather r1 = r0, t1, s0.zxxx"},
             Case{{5, 1, 0, 3}, "Gather r1.xy = r0, t1, s0.x", "Move r1.xy = 1.0"},
             Case{{5, 1, 0, 3}, "(!p0.y) Gather r1.xy = r0, t1, s0.x", "(!p0.y) Move r1.xy = 1.0"},
             Case{{2, 1, 0, 3},
                  "Sample.2D r1 = r0, t0[r1.x], s0",
                  R"(IfCompareUInt.Equal r1.x, 1
                         Sample.2D r10 = r0, t1, s0
                         Move r1 = r10.zyxw
                     Else
                         Sample.2D r1 = r0, t0[r1.x], s0
                     EndIf)"},
             Case{{2, 1, 0, 3},
                  "Sample.2D r1 = r0, t0[r2.y+3], s0[r2.y+3]",
                  R"(IfCompareUInt.Equal r2.y, -2
                         Sample.2D r10 = r0, t1, s1
                         Move r1 = r10.zyxw
                     Else
                         Sample.2D r1 = r0, t0[r2.y+3], s0[r2.y+3]
                     EndIf)"},
             Case{{2, 1, 0, 3}, "Sample.3D r1 = r0, t0[r1.x], s0", "Sample.3D r1 = r0, t0[r1.x], s0"},
         }) {
        Synthesis synthesis(c.program);
        // Only texture 1 has selects, so reads that name texture 0 without an index must come out
        // unchanged.
        synthesis.state.selects[1].isPresent = true;
        std::ranges::copy(c.selects, synthesis.state.selects[1].channels);
        EXPECT_EQ(synthesis.Run(), Lines(c.result));
    }
}

// A constant one must have the type of the texels, so it is the integer 1 and not the bits of 1.0.
// Select 5 stands for w here: the load reads only xyz, and the gather of w becomes a move.
TEST(TextureState, OneIsAnIntegerAmongIntegers)
{
    for (const auto& [program, result] :
         {std::pair{"LoadTexel r1 = r0, t1",
                    "LoadTexel r10.xyz = r0, t1\nMove r1.xyz = r10\nMove r1.w = (0, 0, 0, 1)"},
          std::pair{"Gather r1 = r0, t1, s0.w", "Move r1 = 1"}}) {
        Synthesis synthesis(program, SHADER_RESOURCE_TYPE::Texture2D,
                            SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, RenderCoreFamily::FamB);
        synthesis.state.selects[1] = {.isPresent = true, .channels = {0, 1, 2, 5}};
        EXPECT_EQ(synthesis.Run(), Lines(result));
    }
}

// Reads of both textures, of which some components are written.
std::string RandomReads(uint32_t seed)
{
    // The text depends on nothing but the seed, because the failure message generates the same
    // program a second time.
    std::mt19937 random(seed);
    const auto below = [&random](uint32_t count) { return static_cast<uint32_t>(random() >> 4) % count; };
    const auto components = [&] {
        std::string text = ".";
        for (uint32_t c = 0; c < 4; ++c)
            text += "xyzw"[below(4)];
        return text;
    };
    const auto reg = [&] { return "r" + std::to_string(below(3)); };
    // One that the read replaces may choose its own place.
    const auto target = [&] { return below(4) ? reg() : std::string(below(4) ? "x0[x0[1].x]" : "x0[1]"); };
    // About half of the reads have no predicate. The others get p0 with a random swizzle, and the
    // bracket is closed below.
    constexpr const char* kPredicates[] = {"", "", "(p0", "(!p0"};
    constexpr const char* kMasks[] = {"", ".x", ".yw", ".xyz", ".zw", ".y"};
    std::string text = "Move r0 = v0\nMove r1 = v1\nMove r2 = v2\nCompareFloat.Less p0 = v0, v1\n";
    for (uint32_t i = 0; i < 6; ++i) {
        const std::string predicate = kPredicates[below(4)], texture = ", t" + std::to_string(below(2));
        const std::string begin = predicate.empty() ? "" : predicate + components() + ") ";
        const std::string end =
            (below(4) ? " " : " sat ") + target() + kMasks[below(6)] + " = " + reg() + components() + texture;
        const std::string reads[] = {
            "Sample" + end + components() + ", s0", "SampleLevel" + end + components() + ", s0, r1",
            "LoadTexel" + end + components(), "Gather" + end + ", s0." + "xyzw"[below(4)],
            "GatherCompare" + end + ", s0, r1"};
        // Half of the time the index in x0[1].x is set to 1, so that x0[x0[1].x] is the very
        // element that holds its index.
        text += (below(2) ? "Move x0[1].x = 1\n" : "") + begin + reads[below(5)] + "\n";
    }
    // Plain temporaries are left out of the comparison below, so r0 to r2 must go to outputs to be
    // seen.
    return text + "Move o0 = r0\nMove o1 = r1\nMove o2 = r2\nEndProgram\n";
}

// What a component of the answer shows: a gather has one channel of four texels, and depths that are compared
// are the first one unless they are constant.
uint32_t ChannelOf(const CShaderInstruction& il, uint32_t component, const uint8_t (&selects)[4])
{
    const SShaderOpcodeToken& header = il.GetHeader();
    // This is asked first because GatherCompare names no channel in its sampler. With {2, 1, 0,
    // 3}, a comparison shows channel 0, a gather of s0.x shows channel 2 in its four components,
    // and a sample shows 2, 1, 0 and 3.
    if (OpcodeComparesTexels(header))
        return selects[0] > 3 ? selects[0] : 0;
    return selects[IsGather(header.opcode)
                       ? il.GetSourceRegister(GetOpcodeSamplerSourceIndex(header)).Selector(0)
                       : component];
}

// The old list runs with the selects applied by the texture callback, and the new one with plain
// channels. Both must give the same values, since the pass has moved the selects into the program.
TEST(TextureState, SelectsTheSameInAnyProgram)
{
    TestTools::ExpectNoFaults(300, [](uint32_t seed) -> std::string {
        Synthesis synthesis(RandomReads(seed));
        for (uint32_t reg = 0; reg < 3; ++reg)
            synthesis.shader.Program().temporaries->Declare(reg);
        std::mt19937 random(seed);
        for (uint32_t texture : {0, 1}) {
            // About three in four textures have selects. Values from 0 to 5 cover the four
            // channels and both constants.
            synthesis.state.selects[texture].isPresent = random() % 4 != 0;
            for (uint8_t& select : synthesis.state.selects[texture].channels)
                select = random() % 6;
        }
        const std::string text = synthesis.Run();
        const auto run = [&](CShaderInstructionList& program, bool selects) {
            ILInterpreter interpreter(program);
            interpreter.keepsSignOfZero = false;
            interpreter.texture = [&](const CShaderInstruction& il, const std::vector<Vector>& sources) {
                constexpr uint8_t kIdentity[] = {0, 1, 2, 3};
                const bool usesSampler = OpcodeUsesSampler(il.GetHeader());
                // LoadTexel has no sampler, and its texture is source 1 in the texts of
                // RandomReads.
                const uint32_t resource = usesSampler ? GetOpcodeResourceSourceIndex(il.GetHeader()) : 1;
                const uint32_t texture = il.GetSourceRegister(resource).number;
                const STextureState::Selects& state = synthesis.state.selects[texture];
                const uint8_t(&channels)[4] = selects && state.isPresent ? state.channels : kIdentity;
                // Coordinates are raw bits here, and the remainders keep the sum at 60 + 30 + 7 =
                // 97 or less. The texture takes part so that a read of the other one gives other
                // texels.
                const uint32_t place = sources[0][0] % 61 + sources[0][1] % 31 + 7 * texture;
                Vector value;
                for (uint32_t c = 0; c < 4; ++c) {
                    const uint32_t channel = ChannelOf(il, c, channels);
                    // The texels of a gather lie 3 apart, so that a wrong order shows.
                    const uint32_t texel = place + (IsGather(il.GetHeader().opcode) ? 3 * c : 0);
                    // Sixty-fourths are exact in a float. Channel 0 gives 0 to 15/64, channel 1
                    // begins at 32/64, channel 2 at 64/64 and channel 3 at 96/64. The ranges do
                    // not overlap, and the last two go beyond 1, so a lost sat shows too. Of the
                    // constants, 5 gives 1.0 and 4 gives 0.
                    value[c] = Bits(channel > 3 ? channel == 5 : (texel % 16 + 32 * channel) / 64.0f);
                }
                return value;
            };
            std::string result = interpreter.Run();
            // Elements of x0 are counted from 1 here, and plain temporaries have element 0. Those
            // are skipped because the new program may use registers that the old one lacks.
            for (const auto& [reg, value] : interpreter.registers)
                for (uint32_t c = 0; c < 4 && reg.kind == ILRegister::Temporary && reg.element != 0; ++c)
                    result +=
                        "x0[" + std::to_string(reg.element - 1) + "] " + std::to_string(value[c]) + "\n";
            return result;
        };
        const std::string wanted = run(*synthesis.before, true);
        const std::string is = run(synthesis.Result(), false);
        return is == wanted ? "" : RandomReads(seed) + "--\n" + text + is + "instead of\n" + wanted;
    });
}

// Texels say where they lie and which channel was asked for.
constexpr int32_t kWidth = 5, kHeight = 3, kLayers = 4;

// Loads are answered with x + 100 * y, and 10000 more for each further channel: y of texel (3, 2)
// is 10203. The fourth coordinate is the level and must be 0. A question about the size gets the
// constants above.
Vector Texel(const CShaderInstruction& il, const std::vector<Vector>& sources)
{
    if (il.GetHeader().opcode == ILOpcode::ResourceInfoUInt)
        return {kWidth, kHeight, kLayers};
    const Vector& at = sources[0];
    const uint32_t place = at[0] + 100 * at[1];
    EXPECT_EQ(at[3], 0u);
    return {place, 10000 + place, 20000 + place, 30000 + place};
}

// The coordinate that an axis reads; none beyond a border.
std::optional<int32_t> Wrapped(Wrap wrap, int32_t at, int32_t size)
{
    // A remainder in C++ has the sign of the dividend, so the period is added once: with a period
    // of 5, -1 becomes (-1 + 5) % 5 = 4.
    const auto repeat = [](int32_t value, int32_t period) { return (value % period + period) % period; };
    switch (wrap) {
    case Wrap::Repeat:
        return repeat(at, size);
    case Wrap::MirroredRepeat: {
        // One period is the texture followed by its mirror image, so edge texels appear twice.
        // With a size of 5, place 5 is texel 10 - 1 - 5 = 4 again, and -1 is place 9 and so texel
        // 0.
        const int32_t place = repeat(at, 2 * size);
        return place < size ? place : 2 * size - 1 - place;
    }
    case Wrap::ClampToEdge:
        return std::clamp(at, 0, size - 1);
    default:
        return at < 0 || at >= size ? std::nullopt : std::optional(at);
    }
}

TEST(TextureState, GathersIntegersTexelByTexel)
{
    constexpr uint32_t kBorder = 77;
    constexpr struct
    {
        const char* gather;
        // The sampler that the form reaches when r0.x is 2 and r1.x is 1: s0[r0.x+1] is sampler 3.
        uint32_t sampler;
        int32_t i, j; // the texels are others by so many
    } kForms[] = {{"Gather o1 = v0, t1, s0.y", 0, 0, 0},
                  {"Gather.offset(3,-2,0) o1 = v0, t1, s0.y", 0, 3, -2},
                  {"Gather o1 = v0, t1, s0[r0.x].y", 2, 0, 0},
                  {"Gather.offset(-1,1,0) o1 = v0, t1, s0[r0.x+1].y", 3, -1, 1},
                  {"Gather.2D o1 = v0, t0[r1.x], s0[r0.x].y", 2, 0, 0},
                  {"Gather.2D o1 = v0, t0[r1.x], s0[r1.x].y", 1, 0, 0}};
    // Each form runs with sixteen pairs of wraps. Of i % 16, the remainder by 4 is the wrap of u
    // and the quotient that of v, so 6 means wrap 2 for u and 1 for v.
    for (uint32_t i = 0; i < 16 * std::size(kForms); ++i) {
        const auto& form = kForms[i / 16];
        const uint32_t wraps = i % 16;
        const Wrap wrap[] = {static_cast<Wrap>(wraps % 4), static_cast<Wrap>(wraps / 4)};
        Synthesis synthesis("Move r0.x = 2\nMove r1.x = 1\n" + std::string(form.gather) + "\nEndProgram",
                            SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger);
        for (uint32_t sampler = 0; sampler < 4; ++sampler)
            synthesis.shader.Program().DeclareSampler(sampler, SHADER_SAMPLER_TYPE::Default);
        // Only the sampler that the form reaches gets these wraps and the border, so using another
        // one's state shows wherever the two differ.
        STextureState::Sampler& sampler = synthesis.state.samplers[form.sampler];
        std::copy_n(wrap, 2, sampler.wrap);
        // The gathers ask for y, so this is the part of the border that they return.
        sampler.border[1] = kBorder;
        ASSERT_NE(synthesis.Run(), "");

        // The points lie in the middle, near the edges and beyond them on both sides. With a width
        // of 5, u = 0.02 starts at floor(0.1 - 0.5) = -1, and u = 2.4 at floor(12 - 0.5) = 11.
        for (const auto& [u, v] : {std::pair{0.5f, 0.5f}, {0.02f, 0.9f}, {-1.3f, 1.6f}, {2.4f, -0.4f}}) {
            ILInterpreter interpreter(synthesis.Result());
            interpreter.registers[{ILRegister::Input, 0}] = {Bits(u), Bits(v)};
            interpreter.texture = Texel;
            interpreter.Run();
            // Texel centres lie at halves, so half a texel is subtracted to find the first of the
            // two texels round the point. The floor is needed because the cast alone would turn
            // -0.4 into 0 instead of -1.
            const auto x0 = static_cast<int32_t>(std::floor(u * kWidth - 0.5f)) + form.i;
            const auto y0 = static_cast<int32_t>(std::floor(v * kHeight - 0.5f)) + form.j;
            const int32_t offsets[][2] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}};
            for (uint32_t c = 0; c < 4; ++c) {
                const auto x = Wrapped(wrap[0], x0 + offsets[c][0], kWidth);
                const auto y = Wrapped(wrap[1], y0 + offsets[c][1], kHeight);
                // One coordinate beyond a border is enough for the border's value. At u = v = 0.5
                // the first form starts at texel (2, 1). Its first component lies one further in
                // v, at (2, 2), and is 10000 + 2 + 200 = 10202.
                const uint32_t expected = x && y ? 10000u + *x + 100 * *y : kBorder;
                EXPECT_EQ((interpreter.registers[{ILRegister::Output, 1}][c]), expected)
                    << form.gather << ", wrap " << wraps << " at " << u << ", " << v << ", texel " << c;
            }
        }
    }
}

TEST(TextureState, GathersKeepTheProgramsPredicate)
{
    // The move to o1 reads p0 after the gather, so the loads that replace the gather must leave p0
    // as it was, even if they need predicates themselves.
    Synthesis synthesis(R"(
        CompareFloat.Less p0 = v0, 1.0
        GatherOffset r1 = v0, (1, 63, 0, 0), t1, s0.x
        (p0) Move o1 = 7
        Move o2 = r1
        EndProgram
    )",
                        SHADER_RESOURCE_TYPE::Texture2DArray, SHADER_RESOURCE_RETURN_TYPE::SignedInteger);
    ASSERT_NE(synthesis.Run(), "");
    ILInterpreter interpreter(synthesis.Result());
    interpreter.registers[{ILRegister::Input, 0}] = {Bits(0.5f), Bits(0.5f), Bits(1.4f), Bits(3.0f)};
    interpreter.texture = [](const CShaderInstruction& il, const std::vector<Vector>& sources) {
        // The third coordinate is 1.4, and a load needs a whole number.
        if (il.GetHeader().opcode != ILOpcode::ResourceInfoUInt) {
            EXPECT_EQ(sources[0][2], 1u); // the layer
        }
        return Texel(il, sources);
    };
    interpreter.Run();
    EXPECT_EQ((interpreter.registers[{ILRegister::Output, 1}]), (Vector{7, 7, 0, 0}));
    // The offset's second part is -1.
    EXPECT_EQ((interpreter.registers[{ILRegister::Output, 2}]), (Vector{103, 104, 4, 3}));
}

TEST(TextureState, GathersWriteWhatTheirPredicateLetsPass)
{
    for (const SHADER_RESOURCE_TYPE type :
         {SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_TYPE::TextureCube}) {
        Synthesis synthesis(R"(
            CompareFloat.Less p0 = v0, 1.0
            Move o1 = 7
            (p0.zxyw) Gather o1.xyz = v0, t1, s0.x
            (p0) Move o2 = 8
            EndProgram
        )",
                            type, SHADER_RESOURCE_RETURN_TYPE::SignedInteger);
        ASSERT_NE(synthesis.Run(), "");
        ILInterpreter interpreter(synthesis.Result());
        // Only y is not below 1, so p0 holds for x, z and w. Read as zxyw it lets x, y and w pass.
        // The mask leaves out w, so the gather writes x and y, and z and w keep their 7. The last
        // move reads p0 unswizzled and must find it unchanged.
        interpreter.registers[{ILRegister::Input, 0}] = {Bits(0.5f), Bits(1.5f), Bits(0.5f), Bits(0.5f)};
        // Starts from zero, because p0 keeps the move from writing y.
        interpreter.registers[{ILRegister::Output, 2}] = {};
        interpreter.texture = [](const CShaderInstruction& il, const std::vector<Vector>&) {
            return il.GetHeader().opcode == ILOpcode::ResourceInfoUInt ? Vector{4, 4, 4} : Vector{5, 5, 5, 5};
        };
        interpreter.Run();
        EXPECT_EQ((interpreter.registers[{ILRegister::Output, 1}]), (Vector{5, 5, 7, 7}));
        EXPECT_EQ((interpreter.registers[{ILRegister::Output, 2}]), (Vector{8, 0, 8, 8}));
    }
}

// The first texel replaces the index.
TEST(TextureState, GathersStayWhereTheirIndexLed)
{
    // The index is 1, so the gather writes the element that holds its own index. If the first
    // texel, 202, went there before the others were placed, they would follow the new index
    // elsewhere.
    Synthesis synthesis(R"(
        Move x0[1] = 1
        Gather x0[x0[1].x] = v0, t1, s0.x
        Move o1 = x0[1]
        EndProgram
    )",
                        SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::SignedInteger);
    ASSERT_NE(synthesis.Run(), "");
    ILInterpreter interpreter(synthesis.Result());
    interpreter.registers[{ILRegister::Input, 0}] = {Bits(0.5f), Bits(0.5f)};
    interpreter.texture = Texel;
    interpreter.Run();
    EXPECT_EQ((interpreter.registers[{ILRegister::Output, 1}]), (Vector{202, 203, 103, 102}));
}

// A point on a face of the cube with edges of length 2.
std::array<double, 3> PointOn(uint32_t face, double s, double t)
{
    // The faces are +x, -x, +y, -y, +z and -z in turn. On each, s and t run from -1 to 1 in the
    // direction in which its texels are counted.
    switch (face) {
    case 0:
        return {1, -t, -s};
    case 1:
        return {-1, -t, s};
    case 2:
        return {s, 1, t};
    case 3:
        return {s, -1, -t};
    case 4:
        return {s, -t, 1};
    default:
        return {-s, -t, -1};
    }
}

// Wherever a direction points, the four texels lie round that point, also across edges.
TEST(TextureState, CubesContinueOnTheNextFace)
{
    constexpr uint32_t kSize = 4, kFaces = 6;
    // Layer 0 stands for a plain cube, and layer 2 for an array with six slices to a layer.
    for (const uint32_t layer : {0, 2}) {
        Synthesis synthesis(R"(Gather o1 = v0, t1, s0.x
                               EndProgram)",
                            layer ? SHADER_RESOURCE_TYPE::TextureCubeArray
                                  : SHADER_RESOURCE_TYPE::TextureCube,
                            SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger);
        ASSERT_NE(synthesis.Run(), "");
        for (uint32_t face = 0; face < kFaces; ++face) {
            for (double s = -0.96; s < 1; s += 0.24) {
                for (double t = -0.96; t < 1; t += 0.24) {
                    const std::array<double, 3> point = PointOn(face, s, t);
                    ILInterpreter interpreter(synthesis.Result());
                    Vector& direction = interpreter.registers[{ILRegister::Input, 0}];
                    // The length of a direction must not matter, so the point is moved out to
                    // three times its distance.
                    std::ranges::transform(point, direction.begin(),
                                           [](double v) { return Bits(static_cast<float>(v * 3)); });
                    // The fraction must not lead to another layer.
                    direction[3] = Bits(static_cast<float>(layer) + 0.25f);
                    interpreter.texture = [&](const CShaderInstruction& il,
                                              const std::vector<Vector>& sources) {
                        if (il.GetHeader().opcode == ILOpcode::ResourceInfoUInt)
                            return Vector{kSize, kSize, 3};
                        // Packs x into bits 0 to 7, y into bits 8 to 15 and the slice above them.
                        // Slice 15 is face 3 of layer 2, since 15 / 6 is 2 and 15 % 6 is 3.
                        return Vector{sources[0][0] | sources[0][1] << 8 | sources[0][2] << 16};
                    };
                    interpreter.Run();
                    for (uint32_t texel : interpreter.registers[{ILRegister::Output, 1}]) {
                        const double pitch = 2.0 / kSize;
                        ASSERT_EQ((texel >> 16) / kFaces, layer);
                        const auto centre =
                            PointOn((texel >> 16) % kFaces, ((texel & 0xFF) + 0.5) * pitch - 1,
                                    ((texel >> 8 & 0xFF) + 0.5) * pitch - 1);
                        const double distance =
                            std::hypot(centre[0] - point[0], centre[1] - point[1], centre[2] - point[2]);
                        // On a flat face, the four centres are at most one texel away along either
                        // axis, so at most 1.4142 texels in all, and 1.42 leaves room for
                        // rounding. Across an edge the straight line is no longer than the way
                        // over the faces. With 4 texels to a length of 2, the bound is 0.71.
                        ASSERT_LT(distance, pitch * 1.42) << "face " << face << " at " << s << ", " << t;
                    }
                }
            }
        }
    }
}

// Each texture has steps of its own.
TEST(TextureState, ManyChoicesAreRefusedEarly)
{
    const auto run = [](uint32_t gathers) {
        std::string text;
        for (uint32_t i = 0; i < gathers; ++i)
            text += "Gather.2D r1 = r0, t0[r2.x], s0.x\n";
        Synthesis synthesis(text, SHADER_RESOURCE_TYPE::Texture2D,
                            SHADER_RESOURCE_RETURN_TYPE::SignedInteger);
        // The remaining textures get the same type as the first two, so that the index of a gather
        // may mean any of them.
        for (uint32_t texture = 2; texture < STextureState::kTextures; ++texture)
            synthesis.shader.Program().DeclareResource(
                texture, {SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::SignedInteger});
        synthesis.Run();
        return std::pair(synthesis.status, synthesis.Result().GetInstructionCount());
    };
    EXPECT_EQ(run(100).first, ErrorCode::Success);
    const auto [status, written] = run(5000);
    EXPECT_EQ(status, ErrorCode::Failure);
    // Failure alone is not enough, as the pass must also stop before it has written out the
    // choices of all the gathers. The bound is 60 instructions for each of the 5000.
    EXPECT_LT(written, 300'000u);
}

// FamB keeps the single Gather, so the count stays 1. FamA would need loads in its place, and the
// pass refuses that for a 3D texture.
TEST(TextureState, LaterHardwareGathersIntegersItself)
{
    const auto run = [](SHADER_RESOURCE_TYPE type, RenderCoreFamily family) {
        Synthesis synthesis("Gather r1 = r0, t1, s0.x", type, SHADER_RESOURCE_RETURN_TYPE::SignedInteger,
                            family);
        synthesis.Run();
        return std::pair(synthesis.status, synthesis.Result().GetInstructionCount());
    };
    EXPECT_EQ(run(SHADER_RESOURCE_TYPE::Texture2D, RenderCoreFamily::FamB),
              std::pair(ErrorCode::Success, 1u));
    EXPECT_EQ(run(SHADER_RESOURCE_TYPE::Texture3D, RenderCoreFamily::FamA).first, ErrorCode::Failure);
}

} // namespace
} // namespace OXA
