// Hull shaders as OpenGL's driver meets them: one program for all control points of a patch.
#include "frontend/patches.h"
#include "frontend/vertex_client.h"

namespace OXA::TestTools {
namespace {

using testing::ElementsAre;
using InputState = SCompilerInputStateHullShaderOpenGL;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Owns a compiler, a builder, a shader and the output of the latest compile. The order of use is
// to declare and Write through program, then Compile, then Run, which reads the record that
// Compile left.
class HullClient
{
public:
    explicit HullClient(RenderCoreFamily family) : family(family)
    {
        const PLATFORM_STR platform = PlatformOf(family);
        const SBindingTableLayout layout = PlainLayout();
        const _SOxaAdapterInfo adapter = {};
        // The order matters: the shader is made from both the builder and the compiler, and &&
        // stops at the first step that fails.
        EXPECT_TRUE(CreateShaderCompilerOpenGL(&platform, &layout, &adapter, compiler_) &&
                    Ok(CHullShaderIfc::Create(SHADER_VERSION_TYPE::V4, program)) &&
                    CreateHullShaderOpenGL(program, nullptr, compiler_, shader_));
    }
    // Things go in the reverse order of their making, so the compiler outlives the shader made
    // with it.
    ~HullClient()
    {
        DeleteOutput();
        DeleteHullShaderOpenGL(shader_);
        s_shader* builder = program;
        FreeShaderOpenGL(builder);
        DeleteShaderCompilerOpenGL(compiler_);
    }
    // A copy would hold the same pointers and free them a second time.
    HullClient(const HullClient&) = delete;

    const RenderCoreFamily family;
    CHullShaderIfc* program = nullptr;
    // Points into the output of the latest compile, so the next Compile ends its life. It is null
    // before the first compile and after one that gave no output.
    const SCompilerOutputHullShader_FamA* record = nullptr;

    void Write(const std::string& text) { EXPECT_EQ(AddProgram(*program, text), ErrorCode::Success); }
    bool Compile(const InputState* state = nullptr, OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default)
    {
        DeleteOutput();
        // The output's type differs by generation, so the lambda is generic and takes the member
        // by reference for the compiler to fill.
        const auto compile = [&](auto*& output) {
            const bool isCompiled = CompileHullShaderOpenGL(shader_, level, state, output) == 1;
            EXPECT_EQ(isCompiled, output != nullptr);
            record = output ? output->core : nullptr;
            return isCompiled;
        };
        // FamA and FamB share one type of output; the comparison relies on these two coming first
        // in the enumeration.
        return family <= RenderCoreFamily::FamB   ? compile(outputAB_)
               : family == RenderCoreFamily::FamC ? compile(outputC_)
                                                  : compile(outputD_);
    }
    // Needs a successful Compile, as the record is dereferenced unchecked. Only the first patch of
    // the result is returned.
    Rows Run(const ControlPoints& points)
    {
        SharedUnits units;
        return RunHull(*record, family, points, units)[0];
    }

private:
    void DeleteOutput()
    {
        record = nullptr;
        DeleteCompilerOutputHullShaderOpenGL(outputAB_);
        DeleteCompilerOutputHullShaderOpenGL(outputC_);
        DeleteCompilerOutputHullShaderOpenGL(outputD_);
    }

    void* compiler_ = nullptr;
    void* shader_ = nullptr;
    SCompilerOutputHullShaderOpenGL_FamA* outputAB_ = nullptr;
    SCompilerOutputHullShaderOpenGL_FamC* outputC_ = nullptr;
    SCompilerOutputHullShaderOpenGL_FamD* outputD_ = nullptr;
};

constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                          RenderCoreFamily::FamC, RenderCoreFamily::FamD};

// Point 2, register 1 gives 211 to 214. The values stay distinct for fewer than ten registers, and
// such small whole numbers are exact in a float, so the test may compare for equality.
Vec4 Numbers(uint32_t point, uint32_t reg)
{
    const auto first = static_cast<float>(100 * point + 10 * reg);
    return {first + 1, first + 2, first + 3, first + 4};
}

ControlPoints MakePoints(uint32_t count, uint32_t registers)
{
    ControlPoints points;
    for (uint32_t point = 0; point < count; ++point) {
        points.inputs.emplace_back();
        for (uint32_t reg = 0; reg < registers; ++reg)
            points.inputs.back().push_back(Numbers(point, reg));
    }
    return points;
}

TEST(OpenGLHull, ControlPointsAndFactorsReachThePatch)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t points : {1u, 2u, 3u, 4u, 8u, 9u, 32u}) {
            HullClient client(family);
            client.program->DeclareInputControlPointCount(points);
            client.program->DeclareOutputControlPointCount(points);
            client.program->DeclareOutputControlPointID();
            client.program->DeclarePrimitiveID();
            // Inputs 0 and 1 face outputs 0 and 2. Output 1 stays undeclared, which leaves a gap
            // between the rows of each point.
            for (const uint32_t reg : {0u, 1u}) {
                client.program->DeclareInput(reg, Usage::None, Mask::XYZW);
                client.program->DeclareOutput(2 * reg, Usage::None, 0, Mask::XYZW);
            }
            client.program->DeclarePatchConstant(0, Usage::QuadEdgeFactorU0, Mask::X);
            client.program->DeclarePatchConstant(0, Usage::QuadInsideFactorV, Mask::Y);
            client.program->DeclarePatchConstant(3, Usage::None, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            // The program serves each control point, but only point 0 passes the If and writes the
            // patch constants. Adding the point's number to o2 shows whether each point saw its
            // own number.
            client.Write(R"(
                Move o0 = v0@[point0.x]
                IntToFloat r0 = point0
                AddFloat o2 = v1@[point0.x], r0
                If.Zero point0.x
                    IntToFloat shared0.x = primitive0
                    Move shared0.y = 2.5
                    Move shared3 = v1@[0]
                EndIf
                EndProgram)");
            // Stops the test on failure, since Run would have no record to read.
            ASSERT_TRUE(client.Compile());
            const Rows patch = client.Run(MakePoints(points, 2));
            // shared0.x, the edge factor, is expected in the last component of row 1, and
            // shared0.y, the inside factor, in row 0. Register 3 of the patch constants is row 5,
            // that is 2 + 3.
            EXPECT_EQ(RowAt(patch, 1)[3], 77);
            EXPECT_EQ(RowAt(patch, 0)[2], 2.5f);
            EXPECT_EQ(RowAt(patch, 5), Numbers(0, 1));
            for (uint32_t point = 0; point < points; ++point) {
                const auto number = static_cast<float>(point);
                Vec4 second = Numbers(point, 1);
                for (float& component : second)
                    component += number;
                // Points begin at row 6, behind two rows of factors and four of patch constants,
                // and are four rows apart. Point 2 has o0 in row 14 and o2 in row 16, where the
                // first component is 211 + 2 = 213.
                EXPECT_EQ(RowAt(patch, 6 + 4 * point), Numbers(point, 0));
                EXPECT_EQ(RowAt(patch, 8 + 4 * point), second);
            }
        }
}

} // namespace
} // namespace OXA::TestTools
