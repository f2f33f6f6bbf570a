// Vertex shaders of Direct3D 9: what their kernels compute is what the documentation of each instruction
// says.
#include "frontend/direct3d9_client.h"

#include <cmath>

namespace OXA::TestTools {
namespace {

struct Case
{
    std::string version;
    std::string body; // writes the first texture coordinates from v1, v2 and constants
    Vec4 expected;
};

constexpr Vec4 kV1 = {0.5f, -2, 3, 4}, kV2 = {2, 0.25f, -1, 8};
// Of the client: c20 and so on.
const std::vector<Vec4> kConstants = {{1, 2, 3, 4}, {5, 6, 7, 8}, {-1, 0.5f, 2, 1}, {0, 1, 0, 2}};

class Direct3D9Vertex : public testing::TestWithParam<RenderCoreFamily>
{
protected:
    Direct3D9Client client{GetParam()};

    Direct3D9Vertex()
    {
        client.vertices.inputs[0] = {Vec4{1, 2, 3, 1}, Vec4{4, 5, 6, 1}};
        client.vertices.inputs[1] = {kV1, kV1};
        client.vertices.inputs[2] = {kV2, kV2};
        std::vector<Vec4>& buffer = client.vertices.buffers[0];
        buffer.resize(20);
        buffer.insert(buffer.end(), kConstants.begin(), kConstants.end());
        buffer.resize(320);
    }
    // Position and texture coordinates are the only outputs.
    Vec4 Run() { return client.RunVertices().registers[0].at(client.FirstRow() + 1); }
};

void ExpectNear(const Vec4& actual, const Vec4& expected)
{
    for (uint32_t c = 0; c < 4; ++c)
        EXPECT_NEAR(actual[c], expected[c], 1e-3f * std::max(1.0f, std::abs(expected[c]))) << "channel " << c;
}

const std::vector<Case> kFirstModel = {
    {"", "mov oT0, v1", {0.5f, -2, 3, 4}},
    {"", "mov oT0, -v1.yxwz", {2, -0.5f, -4, -3}},
    {"", "add oT0, v1, v2", {2.5f, -1.75f, 2, 12}},
    {"", "sub oT0, v1, v2", {-1.5f, -2.25f, 4, -4}},
    {"", "sub oT0, v1, -c20", {1.5f, 0, 6, 8}},
    {"", "mad oT0, v1, v2, c20", {2, 1.5f, 0, 36}},
    {"", "mul oT0, v1, v2", {1, -0.5f, -3, 32}},
    {"", "rcp oT0, v1.w", {0.25f, 0.25f, 0.25f, 0.25f}},
    {"", "rsq oT0, -v1.w", {0.5f, 0.5f, 0.5f, 0.5f}},
    {"", "dp3 oT0, v1, v2", {-2.5f, -2.5f, -2.5f, -2.5f}},
    {"", "dp4 oT0, v1, v2", {29.5f, 29.5f, 29.5f, 29.5f}},
    {"", "min oT0, v1, v2", {0.5f, -2, -1, 4}},
    {"", "max oT0, v1, v2", {2, 0.25f, 3, 8}},
    {"", "slt oT0, v1, v2", {1, 1, 0, 1}},
    {"", "sge oT0, v1, v2", {0, 0, 1, 0}},
    {"", "exp oT0, v1.z", {8, 8, 8, 8}},
    {"", "log oT0, -v2.w", {3, 3, 3, 3}},
    {"", "frc oT0, v1", {0.5f, 0, 0, 0}},
    {"", "lit oT0, c21.xxxz", {1, 5, 78125, 1}},
    {"", "lit oT0, v1", {1, 0.5f, 0, 1}},
    {"", "lit oT0, -v1", {1, 0, 0, 1}},
    {"", "mov r0, v1; dst r0, r0, v2; mov oT0, r0", {1, -0.5f, 3, 8}},
    {"", "mov oT0, c20; dst oT0.xz, v1, v2", {1, 2, 3, 4}},
    {"", "m4x4 oT0, v1, c20", {0.5f - 4 + 9 + 16, 2.5f - 12 + 21 + 32, -0.5f - 1 + 6 + 4, -2 + 8}},
    {"", "mov oT0, c20; m4x3 oT0.xyz, v1, c20", {21.5f, 43.5f, 8.5f, 4}},
    {"", "m3x4 oT0, v1, c20", {5.5f, 11.5f, 4.5f, -2}},
    {"", "mov r0, v1; m3x3 r0.xyz, r0, c20; mov oT0, r0", {5.5f, 11.5f, 4.5f, 4}},
    {"", "mov oT0, c20; m3x2 oT0.xy, v1, c20", {5.5f, 11.5f, 3, 4}},
    {"", "mov a0.x, v1.z; mov oT0, c[a0.x + 18]", {5, 6, 7, 8}},
    {"", "mov a0.x, -v1.x; mov oT0, c[a0.x + 22]", {5, 6, 7, 8}},
    {"", "def c0, 1, -2, 3, 0.5; mov oT0, -c0.wzyx", {-0.5f, -3, 2, -1}},
    {"", "nop; mov r5.xy, v1; mov r5.zw, v2; mov oT0, r5", {0.5f, -2, -1, 8}},
};
const std::vector<Case> kOnlyFirst = {
    {"vs_1_1", "expp oT0, c21.x", {32, 0, 32, 1}},
    {"vs_1_1", "expp oT0, -v1.x", {0.5f, 0.5f, 0.70710678f, 1}},
    {"vs_1_1", "logp oT0, -c21.y", {2, 1.5f, 2.5849625f, 1}},
    {"vs_1_1", "logp oT0, c23.x", {-3.40282347e38f, 1, -3.40282347e38f, 1}},
};
const std::vector<Case> kLater = {
    {"", "expp oT0, v1.z", {8, 8, 8, 8}},
    {"", "logp oT0, v2.w", {3, 3, 3, 3}},
    {"", "abs oT0, v1", {0.5f, 2, 3, 4}},
    {"", "abs oT0, -v1.y", {2, 2, 2, 2}},
    {"", "crs r0.xyz, v1, v2; mov r0.w, v1; mov oT0, r0", {1.25f, 6.5f, 4.125f, 4}},
    {"", "lrp oT0, c22.y, v1, v2", {1.25f, -0.875f, 1, 6}},
    {"",
     "nrm oT0, c21",
     {5 / std::sqrt(110.0f), 6 / std::sqrt(110.0f), 7 / std::sqrt(110.0f), 8 / std::sqrt(110.0f)}},
    {"", "nrm oT0, c23.xxxx", {0, 0, 0, 0}},
    {"", "pow oT0, -c21.x, v1.z", {125, 125, 125, 125}},
    {"", "sgn oT0, v1, r0, r1", {1, -1, 1, 1}},
    {"", "mova a0.x, -v1.x; mov oT0, c[a0.x + 21]", {5, 6, 7, 8}},
    {"", "mova a0.xy, c20.zy; mov oT0, c[a0.y + 18]", {1, 2, 3, 4}},
    {"", "mova a0.y, c20.y; m4x4 oT0, v1, c[a0.y + 18]", {21.5f, 43.5f, 8.5f, 6}},
    {"", "mov r0, c23.x; loop aL, i5; add r0, r0, c[aL]; endloop; mov oT0, r0", {6, 8, 10, 12}},
    {"",
     "mov r0, c23.x; loop aL, i5; call l0; endloop; mov oT0, r0; ret; label l0; add r0, r0, c[aL]; call l1; "
     "ret; label l1; add r0.x, r0.x, c20.x; ret",
     {8, 8, 10, 12}},
    {"",
     "defi i0, 3, 18, 1, 0; mov r0, c23.x; loop aL, i0; add r0, r0, c[aL + 2]; endloop; mov oT0, r0",
     {5, 8.5f, 12, 13}},
    {"",
     "defi i0, 2, 20, 2, 0; defi i1, 2, 21, 1, 0; mov r0, c23.x; loop aL, i0; loop aL, i1; add r0.x, r0.x, "
     "c[aL].x; endloop; add r0.y, r0.y, c[aL].y; endloop; mov oT0, r0",
     {8, 2.5f, 0, 0}},
    {"", "defi i0, 4, 0, 0, 0; mov r0, c20; rep i0; add r0, r0, r0; endrep; mov oT0, r0", {16, 32, 48, 64}},
    {"", "defi i0, 4, 0, 0, 0; rep i0; endrep; loop aL, i0; endloop; mov oT0, v1", {0.5f, -2, 3, 4}},
    {"", "mov r0, v1; if b1; mov r0, v2; endif; mov oT0, r0", {2, 0.25f, -1, 8}},
    {"", "if !b1; mov r0, v2; else; mov r0, v1; endif; mov oT0, r0", {0.5f, -2, 3, 4}},
    {"", "mov r0, v1; if b2; mov r0, v2; endif; mov oT0, r0", {0.5f, -2, 3, 4}},
    {"", "mov r0, v1; call l0; call l0; mov oT0, r0; ret; label l0; add r0, r0, c20; ret", {2.5f, 2, 9, 12}},
    {"",
     "mov r0, v1; callnz l3, b1; callnz l3, b2; callnz l5, !b2; mov oT0, r0; ret; label l3; add r0, r0, c20; "
     "ret; label l5; mul r0, r0, c20.y; ret",
     {3, 0, 12, 16}},
    {"",
     "defi i0, 3, 1, 1, 0; mov r0, c23.x; loop aL, i0; call l0; add r0.y, r0.y, c[aL + 19].x; endloop; mov "
     "oT0, "
     "r0; ret; label l0; loop aL, i0; add r0.x, r0.x, c20.x; endloop; ret",
     {9, 5, 0, 0}},
};
const std::vector<Case> kDynamic = {
    {"", "mov r0, v1; if_lt v1.x, v2.x; mov r0, v2; endif; mov oT0, r0", {2, 0.25f, -1, 8}},
    {"", "mov r0, v1; if_ge v1.x, v2.x; mov r0, v2; endif; mov oT0, r0", {0.5f, -2, 3, 4}},
    {"",
     "defi i0, 9, 0, 0, 0; mov r0, c20; rep i0; add r0, r0, c20.x; break_gt r0.x, c20.w; endrep; mov oT0, r0",
     {5, 6, 7, 8}},
    {"",
     "defi i0, 9, 0, 0, 0; mov r0, c20; rep i0; add r0, r0, c20.x; if_ne r0.w, c21.w; else; break; endif; "
     "endrep; "
     "mov oT0, r0",
     {5, 6, 7, 8}},
    {"", "setp_gt p0, v1, v2; mov r0, c20; (p0) mov r0, v1; mov oT0, r0", {1, 2, 3, 4}},
    {"", "setp_lt p0, v1, v2; mov r0, c20; (!p0) add r0, v1, v1; mov oT0, r0", {1, 2, 6, 4}},
    {"", "setp_lt p0, v1, v2; mov r0, c20; (p0.z) max r0, v1, v2; mov oT0, r0", {1, 2, 3, 4}},
    {"", "setp_lt p0, v1, v2; mov r0, c20; (p0.x) max r0, v1, v2; mov oT0, r0", {2, 0.25f, 3, 8}},
    {"",
     "setp_le p0, v1, v2; mov r0, c20; if p0.x; mov r0, v1; endif; if !p0.x; mov r0, v2; endif; mov oT0, r0",
     {0.5f, -2, 3, 4}},
    {"",
     "defi i0, 9, 0, 0, 0; mov r0, c20; rep i0; add r0, r0, c20.x; setp_eq p0, r0, c21.x; breakp p0.x; "
     "endrep; "
     "mov oT0, r0",
     {5, 6, 7, 8}},
    {"",
     "setp_gt p0, v1, v2; (!p0) setp_lt p0, v1, c23.y; mov r0, c20.x; (p0) mov r0, v1; mov oT0, r0",
     {0.5f, -2, 3, 1}},
    {"",
     "setp_ne p0, v1, v2; mov r0, v1; callnz l0, p0.y; mov oT0, r0; ret; label l0; mov r0, v2; ret",
     {2, 0.25f, -1, 8}},
};
const std::vector<Case> kSines = {
    {"vs_2_0",
     "mov r0, c20; sincos r0.xy, v1.x, c0, c1; mov oT0, r0",
     {std::cos(0.5f), std::sin(0.5f), 3, 4}},
    {"vs_3_0", "mov r0, c20; sincos r0.xy, v1.x; mov oT0, r0", {std::cos(0.5f), std::sin(0.5f), 3, 4}},
};

std::string ProgramOf(const std::string& version, const Case& c)
{
    std::string text = version + "\ndcl_position v0; dcl_normal v1; dcl_texcoord v2;";
    std::string body = c.body;
    if (version == "vs_3_0") {
        text += "dcl_position o0; dcl_texcoord o1;";
        for (size_t at; (at = body.find("oT0")) != std::string::npos;)
            body.replace(at, 3, "o1");
    }
    return text + "mov " + (version == "vs_3_0" ? "o0" : "oPos") + ", v0;" + body;
}

TEST_P(Direct3D9Vertex, ComputesWhatTheDocumentationSays)
{
    const struct
    {
        std::vector<std::string> versions;
        const std::vector<Case>& cases;
    } kGroups[] = {
        {{"vs_1_0", "vs_1_1", "vs_2_0", "vs_3_0"}, kFirstModel},
        {{"vs_1_1"}, kOnlyFirst},
        {{"vs_2_0", "vs_2_1", "vs_3_0"}, kLater},
        {{"vs_2_1", "vs_3_0"}, kDynamic},
        {{"vs_2_0"}, {kSines[0]}},
        {{"vs_3_0"}, {kSines[1]}},
    };
    // i5 is 2, 21, -1.
    client.vertices.buffers[0].at(261) = {std::bit_cast<float>(2), std::bit_cast<float>(21),
                                          std::bit_cast<float>(-1), 0};
    // b1 is set: four of them share a row behind the integers.
    for (const uint32_t row : {272u, 288u})
        client.vertices.buffers[0].at(row) = {0, 1, 0, 0};
    for (const auto& group : kGroups)
        for (const std::string& version : group.versions)
            for (const Case& c : group.cases) {
                SCOPED_TRACE(version + ": " + c.body);
                ASSERT_TRUE(client.Create(Assemble(ProgramOf(version, c))));
                for (const OPTIMIZER_LEVEL level : kLevels) {
                    client.level = level;
                    ASSERT_TRUE(client.Compile());
                    ExpectNear(Run(), c.expected);
                }
            }
}

// Before model 3 each has its place, and colours leave between 0 and 1.
TEST_P(Direct3D9Vertex, NamedOutputsHaveTheirPlaces)
{
    const std::string outputs =
        "dcl_position v0; dcl_normal v1; dcl_texcoord v2; mov oT7, v2; mov oFog, v1.z; mov oPts, "
        "v1.w; mov oD1, v2; mov oD0.xyz, v1; mov oPos, v0";
    for (const std::string version : {"vs_1_1;", "vs_2_0;", "vs_2_1;"}) {
        SCOPED_TRACE(version);
        ASSERT_TRUE(client.Compile(version + outputs));
        const std::vector<Vec4> rows = client.RunVertices().registers[0];
        const bool isCut = version != "vs_2_1;";
        const auto at = [&](uint32_t place) { return rows.at(client.FirstRow() + place); };
        EXPECT_EQ(at(0), (Vec4{1, 2, 3, 1}));
        EXPECT_EQ(at(1)[0], 4);
        EXPECT_EQ(at(2)[1], isCut ? 0 : -2);
        EXPECT_EQ(at(3), (isCut ? Vec4{1, 0.25f, 0, 1} : kV2));
        EXPECT_EQ(at(4)[0], 3);
        EXPECT_EQ(at(5), kV2);
        std::vector<uint32_t> registers;
        for (const SD3D9SignatureEntry& entry : client.info->outputs)
            registers.push_back(entry.reg);
        registers.resize(6);
        EXPECT_EQ(registers, (std::vector<uint32_t>{0, 1, 2, 3, 4, 12}));
    }
}

TEST_P(Direct3D9Vertex, ColorsAreWholeWhateverTheProgramWrites)
{
    const struct
    {
        std::string body;
        Vec4 expected;
    } kCases[] = {
        {"mov oD0.x, v2.y; mov oD0.z, v1.x", {0.25f, 0, 0.5f, 1}},
        {"mov oD0.yw, v2.y", {0, 0.25f, 0, 0.25f}},
        {"if b1; mov oD0, v2.y; endif", {0, 0, 0, 1}},
        {"call l0; mov oD0.x, v2.y; ret; label l0; if !b1; mov oD0.xy, v1.x; endif; ret",
         {0.25f, 0.5f, 0, 1}},
    };
    for (const std::string color : {"oD0", "oD1"})
        for (const std::string version : {"vs_1_1", "vs_2_0", "vs_2_1"})
            for (const auto& c : kCases) {
                std::string text =
                    version + "; dcl_position v0; dcl_normal v1; dcl_texcoord v2; mov oPos, v0;" + c.body;
                for (size_t at = 0; (at = text.find("oD0", at)) != std::string::npos; at += color.size())
                    text.replace(at, color.size(), color);
                if (version == "vs_1_1" && text.find("if") != std::string::npos)
                    continue;
                SCOPED_TRACE(text);
                ASSERT_TRUE(client.Compile(text));
                EXPECT_EQ(Run(), c.expected);
            }
}

TEST_P(Direct3D9Vertex, EarlyModelsHaveOneMoreInput)
{
    client.vertices.inputs[16] = {kV2, kV2};
    for (const std::string text : {"vs_1_1; dcl_position v0; dcl_normal1 v16; mov oPos, v0; mov oT0, v16",
                                   "vs_1_1; mov oPos, v0; mov oT0, v16"}) {
        ASSERT_TRUE(client.Compile(text));
        EXPECT_EQ(Run(), kV2);
    }
}

TEST_P(Direct3D9Vertex, RegistersOfTheLastModelAreShared)
{
    ASSERT_TRUE(
        client.Compile("vs_3_0; dcl_position v0; dcl_normal v1; dcl_texcoord v2; dcl_position o0; "
                       "dcl_texcoord1 o2.xy; dcl_color1 o2.zw; dcl_texcoord o1; mov o0, v0; mov o1, v1; mov "
                       "o2.xy, v1; mov o2.zw, v2"));
    EXPECT_EQ(client.RunVertices().registers[0].at(client.FirstRow() + 2), (Vec4{0.5f, -2, -1, 8}));

    ASSERT_TRUE(client.Compile(
        "vs_3_0; dcl_position v0; dcl_normal v1; dcl_texcoord v2; dcl_position o0; dcl_texcoord "
        "o1; dcl_texcoord1 o2; defi i0, 2, 0, 1, 0; mov o0, v0; loop aL, i0; mov o[aL + 1], "
        "-v[aL + 1]; endloop"));
    const std::vector<Vec4> rows = client.RunVertices().registers[0];
    EXPECT_EQ(rows.at(client.FirstRow() + 1), (Vec4{-0.5f, 2, -3, -4}));
    EXPECT_EQ(rows.at(client.FirstRow() + 2), (Vec4{-2, -0.25f, 1, -8}));
}

TEST_P(Direct3D9Vertex, SamplesTexturesAtALevel)
{
    client.vertices.textures[3] = {};
    ASSERT_TRUE(client.Compile("vs_3_0; dcl_position v0; dcl_normal v1; dcl_2d s3; dcl_position o0; "
                               "dcl_texcoord o1; mov o0, v0; texldl o1, v1, s3"));
    SampleRequest request{SampleOperation::Sample, SampleLevel::Given, client.vertices.firstResource + 3, 3};
    request.Set(SampleParameter::U, 0.5f).Set(SampleParameter::V, -2.0f).Set(SampleParameter::Level, 4.0f);
    for (uint32_t c = 0; c < 4; ++c)
        EXPECT_EQ(Run()[c], std::bit_cast<float>(request.Component(c)));
}

INSTANTIATE_TEST_SUITE_P(Generations, Direct3D9Vertex, testing::ValuesIn(kFamilies));

} // namespace
} // namespace OXA::TestTools
