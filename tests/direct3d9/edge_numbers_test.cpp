// Zeros, denormals and the largest numbers in programs of Direct3D 9: kernels compute the same from them
// whether the program defines its constants itself, so that the compiler knows them, or the client has them.
// Threads have no infinities, as the API's programs want it.
#include "frontend/direct3d9_client.h"
#include "shared/draws.h"
#include "shared/process_floats.h"
#include "shared/random_programs.h"

#include <cmath>

namespace OXA::TestTools {
namespace {

constexpr float kLargest = 0x1.FFFFFEp127f;
// The largest ones come from reciprocals, roots and logarithms of zeros. Sums of several depend on their
// order.
constexpr float kNumbers[] = {0, -0.0f, 1, -1, 0.5f, 2, -4, 0x1p-130f, -0x1p-140f};
constexpr uint32_t kTemporaries = 2, kConstants = 4;

enum Trait : uint8_t
{
    kPlain = 0,
    kSum = 1,     // of values that are best no large ones: these may outgrow each other in another order
    kGrows = 2,   // may make the largest number of a zero
    kScalar = 4,  // reads one component
    kThree = 8,   // writes three
    kVertex = 16, // of these programs alone
    kPixel = 32,
    kLastScalar = 64, // reads one component of its last source
    kAbsolute = 128,  // has other results for zeros of the other sign, which programs may get instead
};
struct Operation
{
    const char* name;
    uint32_t sources;
    uint32_t traits = kPlain;
};
constexpr Operation kOperations[] = {
    {"mov", 1},
    {"abs", 1},
    {"add", 2, kSum},
    {"sub", 2, kSum},
    {"mul", 2},
    {"mad", 3, kSum},
    {"min", 2},
    {"max", 2},
    {"dp3", 2, kSum},
    {"dp4", 2, kSum},
    {"lrp", 3, kSum},
    {"rcp", 1, kScalar | kGrows | kAbsolute},
    {"rsq", 1, kScalar | kGrows},
    {"exp", 1, kScalar},
    {"log", 1, kScalar | kGrows},
    {"pow", 2, kScalar | kGrows},
    {"nrm", 1, kSum},
    {"slt", 2, kVertex},
    {"sge", 2, kVertex},
    {"lit", 1, kVertex},
    {"frc", 1},
    {"dst", 2, kVertex},
    {"crs", 2, kSum | kThree},
    {"cmp", 3, kPixel},
    {"dp2add", 3, kPixel | kSum | kLastScalar},
};

class ProgramWriter : Draws
{
public:
    ProgramWriter(uint32_t seed, bool isPixel) : Draws(seed), isPixel(isPixel)
    {
        for (Vec4& constant : constants)
            for (float& value : constant)
                value = Number();
        if (Below(2)) // which rewrites look for
            for (Vec4& constant : constants)
                constant.fill(constant[0]);
        for (Vec4& input : inputs)
            for (float& value : input)
                value = Number();
        for (uint32_t count = 1 + seed % 3; count > 0; --count)
            AddInstruction();
    }

    const bool isPixel;
    Vec4 constants[kConstants], inputs[2];

    std::string Text(bool definesConstants) const
    {
        std::string text = isPixel
                               ? "ps_3_0\ndcl_texcoord v1\ndcl_texcoord1 v2\n"
                               : "vs_3_0\ndcl_position v0\ndcl_normal v1\ndcl_texcoord v2\ndcl_position o0\n"
                                 "dcl_texcoord o1\ndcl_texcoord1 o2\nmov o0, v0\n";
        for (uint32_t i = 0; i < kConstants && definesConstants; ++i) {
            text += "def c" + std::to_string(i);
            for (const float value : constants[i]) {
                char number[32];
                std::snprintf(number, sizeof number, ", %.9g", value);
                text += number;
            }
            text += "\n";
        }
        return text + "mov r0, v1\nmov r1, c0\n" + body_ +
               (isPixel ? "mov oC0, r0\nmov oC1, r1\n" : "mov o1, r0\nmov o2, r1\n");
    }

private:
    float Number() { return kNumbers[Below(std::size(kNumbers))]; }

    std::string Source(bool isScalar, bool isAbsolute)
    {
        const uint32_t number = Below(8);
        std::string text = Below(4) == 0 ? "-" : "";
        text += number < 2   ? "r" + std::to_string(number)
                : number < 4 ? "v" + std::to_string(number - 1)
                             : "c" + std::to_string(number - 4);
        if (isAbsolute || Below(6) == 0)
            text += "_abs";
        if (isScalar || Below(3) == 0)
            text += std::string(".") + "xyzw"[Below(4)];
        return text;
    }

    void AddInstruction()
    {
        const Operation& operation = kOperations[Below(std::size(kOperations))];
        if ((hasGrown_ && (operation.traits & kSum) != 0) ||
            (operation.traits & (isPixel ? kVertex : kPixel)))
            return;
        hasGrown_ |= (operation.traits & kGrows) != 0;
        // The target isn't among the sources of all of them.
        body_ += "mov r3, r" + std::to_string(Below(kTemporaries)) + "\n" + operation.name +
                 (Below(6) == 0 ? "_sat" : "") + (operation.traits & kThree ? " r3.xyz" : " r3");
        for (uint32_t i = 1; i <= operation.sources; ++i) {
            const uint32_t scalar = i == operation.sources ? kScalar | kLastScalar : kScalar;
            body_ += ", " + Source(operation.traits & scalar, operation.traits & kAbsolute);
        }
        body_ += "\nmov r" + std::to_string(Below(kTemporaries)) + ", r3\n";
    }

    std::string body_;
    bool hasGrown_ = false;
};

// What the program leaves in o1 and o2, or as colours.
std::array<Vec4, 2> ResultsOf(Direct3D9Client& client)
{
    std::array<Vec4, 2> results = {};
    if (client.isPixel) {
        for (const PixelWrite& write : client.RunPixels(0))
            results.at(write.target) = ColorOf(write);
        return results;
    }
    const std::vector<Vec4> rows = client.RunVertices().registers[0];
    for (uint32_t i = 0; i < 2; ++i)
        if (client.FirstRow() + 1 + i < rows.size())
            results[i] = rows[client.FirstRow() + 1 + i];
    return results;
}

std::array<Vec4, 2> Run(const ProgramWriter& program, RenderCoreFamily family, OPTIMIZER_LEVEL level,
                        bool definesConstants)
{
    Direct3D9Client client(family);
    client.level = level;
    std::vector<Vec4>& buffer = client.vertices.buffers[0];
    buffer.assign(std::begin(program.constants), std::end(program.constants));
    buffer.resize(320);
    client.vertices.inputs[0] = {Vec4{1, 2, 3, 1}, Vec4{4, 5, 6, 1}};
    for (uint32_t i = 0; i < 2; ++i) {
        client.vertices.inputs[1 + i] = {program.inputs[i], program.inputs[i]};
        for (uint32_t c = 0; c < 4; ++c)
            client.pixels.inputs[3 + i][c] = {.constant = program.inputs[i][c]};
    }
    if (!client.Compile(program.Text(definesConstants))) {
        ADD_FAILURE() << "refused";
        return {};
    }
    return ResultsOf(client);
}

// Programs of this API let the compiler round otherwise, and don't tell a zero from its neighbours.
bool AreAlike(float a, float b)
{
    constexpr float kRounding = 1e-3f, kNearlyZero = 0x1p-120f, kNearlyLargest = 0x1p120f;
    if (!std::isfinite(a) || !std::isfinite(b))
        return false;
    if (std::abs(a) > kNearlyLargest && std::abs(b) > kNearlyLargest)
        return std::signbit(a) == std::signbit(b);
    return std::abs(a - b) <= kNearlyZero + kRounding * std::max(std::abs(a), std::abs(b));
}

std::string FaultOf(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    const ProgramWriter program(seed, seed % 2 != 0);
    const std::array<Vec4, 2> expected = Run(program, family, OPTIMIZER_LEVEL::None, false);
    for (const bool definesConstants : {false, true}) {
        const std::array<Vec4, 2> actual = Run(program, family, level, definesConstants);
        for (uint32_t i = 0; i < 8; ++i)
            if (const float is = actual[i / 4][i % 4], was = expected[i / 4][i % 4]; !AreAlike(is, was))
                return "r" + std::to_string(i / 4) + "." + "xyzw"[i % 4] + " is " + std::to_string(is) +
                       " instead of " + std::to_string(was) + (definesConstants ? ", defined" : ", loaded") +
                       "\n" + program.Text(true) + "v1: " + testing::PrintToString(program.inputs[0]) +
                       ", v2: " + testing::PrintToString(program.inputs[1]);
    }
    return "";
}

// What the API says of numbers that others have no result for.
TEST(Direct3D9EdgeNumbers, HaveResults)
{
    constexpr struct
    {
        const char* text;
        float result; // in the first component
    } kCases[] = {
        {"rcp r0, c0.x", kLargest},
        {"rsq r0, c0.x", kLargest},
        {"log r0, c0.x", -kLargest},
        {"rsq r0, -c0.w", 0.5f},
        {"log r0, -c0.w", 2},
        {"pow r0, -c0.w, c0.z", 64},
        {"rcp r0, c0.x; mul r0, r0, c0", 0},
        {"nrm r0, c0.xxxw", 0},
        {"lit r0, c0", 1},
        {"lit r0, c0.zxxx; mov r0, r0.z", 0},
        {"rsq r0, c0.x; mul r0, r0, c0", 0},
    };
    for (const auto& [text, result] : kCases)
        for (const RenderCoreFamily family : kFamilies)
            for (const OPTIMIZER_LEVEL level : kLevels)
                for (const std::string definition : {"", "def c0, 0, 0, 3, 4; "})
                    for (const bool isPixel : {false, true}) {
                        const std::string body = definition + text;
                        if (isPixel && body.find("lit") != std::string::npos)
                            continue;
                        SCOPED_TRACE(testing::Message()
                                     << body << ", family " << int(family) << (isPixel ? ", pixels" : ""));
                        Direct3D9Client client(family);
                        client.level = level;
                        client.vertices.buffers[0].assign(320, {0, 0, 3, 4});
                        ASSERT_TRUE(client.Compile(
                            isPixel ? "ps_3_0; " + body + "; mov oC0, r0"
                                    : "vs_3_0; dcl_position v0; dcl_position o0; dcl_texcoord o1; " + body +
                                          "; mov o0, v0; mov o1, r0"));
                        EXPECT_EQ(ResultsOf(client)[0][0], result);
                    }
}

TEST(Direct3D9EdgeNumbers, AreTheSameWhenCompilersKnowThem) { ExpectNoFaultsOnFamilies(150, FaultOf); }

// The first models limit their constants, of which one may be no number.
TEST(Direct3D9EdgeNumbers, AreTheSameForProcessesThatRoundOtherwise)
{
    for (const RenderCoreFamily family : kFamilies) {
        Direct3D9Client client(family);
        ASSERT_TRUE(client.Create(Assemble("ps_1_4; def c0, nan, 3, -3, 0.7; mad r0, c0, c0.w, c0")));
        std::span<const uint8_t> kernels[2];
        for (std::span<const uint8_t>& kernel : kernels) {
            std::optional<ProcessFloats> floats;
            if (&kernel != kernels)
                floats.emplace();
            const bool isCompiled = client.Compile();
            EXPECT_TRUE(!floats || floats->AreUntouched());
            floats.reset();
            ASSERT_TRUE(isCompiled);
            kernel = PixelThreads::KernelOf(client.PixelRecord(), 0); // the shader keeps them all
        }
        EXPECT_TRUE(std::ranges::equal(kernels[0], kernels[1]));
    }
}

} // namespace
} // namespace OXA::TestTools
