// Programs in which something is wrong: they are refused, or become something that ends.
#include "shared/damaged_il.h"
#include "shared/random_il.h"
#include "shared/random_programs.h"
#include "shared/test_shader.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::DamagedIL;
using TestTools::TestShader;
using TestTools::TestShaderSetup;

// Turns each seed into a random program, copies it with damage into a fresh shader and asks the
// compiler to prepare the result. The seed also drives the choice of stage, client and family, and
// the values of some compile controls. Either verdict of PrepareShader is accepted for a single
// program. The test counts the successes and judges only their number at the end.
TEST(DamagedPrograms, AreRefusedOrPrepared)
{
    using enum COMPILER_CLIENT_TYPE;
    constexpr COMPILER_CLIENT_TYPE kClients[] = {Direct3D9, Direct3D10, Direct3D12, OpenGL, OpenCL};
    constexpr SHADER_TYPE kStages[] = {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel, SHADER_TYPE::Compute};
    constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamA, RenderCoreFamily::FamD};
    const TestTools::Seeds programs(200);
    const uint32_t count = programs.Count();
    uint32_t prepared = 0;
    for (const uint32_t seed : programs) {
        DamagedIL damage(seed);
        const RefPtr<TestShader> shader = TestShader::Create({.stage = damage.OneOf(kStages),
                                                              .client = damage.OneOf(kClients),
                                                              .family = damage.OneOf(kFamilies)});
        SShaderILState& program = *shader->program;
        TestTools::WriteRandomProgram(program, seed, {.depth = 1 + seed % 3});
        for (uint32_t buffer = 0; buffer < 4; ++buffer)
            program.DeclareConstantBuffer(buffer);
        // The exchange leaves an empty list in the program for Copy to fill, while whole keeps the
        // undamaged one alive as its source.
        const RefPtr<CShaderInstructionList> whole =
            std::exchange(program.mainProgram, CShaderInstructionList::Create(program.version));
        damage.Copy(*whole, *program.mainProgram, program.version);

        using enum CompileControl;
        const struct
        {
            CompileControl control;
            uint32_t value;
        } controls[] = {{PredicationLimit, 20 * damage.Below(2)},
                        {PartialUnrollFactor, 1 + damage.Below(3)},
                        {PushRawLoads, damage.Below(2)},
                        {FoldConstantPointers, 1},
                        {LowerPrecisionOpcodes, 1},
                        {PushConstants, 1}};
        for (const auto& [control, value] : controls)
            EXPECT_EQ(shader->SetCompileControl(static_cast<uint32_t>(control), value), ErrorCode::Success);
        prepared += Ok(shader->compiler->PrepareShader(*shader));
    }
    // A verdict that is the same nearly everywhere would prove little: of 200 programs at least 67
    // must be prepared and at least one refused.
    EXPECT_GT(prepared, count / 3);
    EXPECT_LT(prepared, count);
}

} // namespace
} // namespace OXA
