// A vertex shader whose values don't fit into the register file.
#include "shared/vertex_compile.h"

namespace OXA {
namespace {

using TestTools::Vec4;
using enum ILRegister;

TEST(VertexCompile, ValuesWithoutARegisterGoThroughMemory)
{
    constexpr uint32_t kValues = 150, kSum = kValues;
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
        for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
            SCOPED_TRACE(testing::Message() << "family " << static_cast<uint32_t>(family) << ", level "
                                            << static_cast<uint32_t>(level));
            TestTools::VertexCompile vertex(family);
            vertex.shader->DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
            vertex.shader->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
            for (uint32_t i = 0; i <= kSum; ++i)
                vertex.shader->program->temporaries->Declare(i);
            // Multiples of the input, each made of the one before, and summed up in another order.
            vertex.Add(ILOpcode::Move, {Temporary, 0}, {{Input, 0}});
            for (uint32_t i = 1; i < kValues; ++i)
                vertex.Add(ILOpcode::AddFloat, {Temporary, i}, {{Temporary, i - 1}, {Input, 0}});
            vertex.Add(ILOpcode::Move, {Temporary, kSum}, {{Temporary, 0}});
            for (uint32_t i = 1; i < kValues; ++i)
                vertex.Add(ILOpcode::AddFloat, {Temporary, kSum},
                           {{Temporary, kSum}, {Temporary, i * 7 % kValues}});
            vertex.Add(ILOpcode::Move, {Output, 0}, {{Temporary, kSum}});
            ASSERT_EQ(vertex.Compile(level), ErrorCode::Success);
            EXPECT_GT(vertex.output->scratchBytes, 0u);

            vertex.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{-1, 0, 5, 0.5}};
            constexpr float kFactor = kValues * (kValues + 1) / 2;
            const TestTools::Vertices vertices = vertex.Run();
            for (uint32_t i = 0; i < 2; ++i)
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(vertices.registers[i].back()[c], kFactor * vertex.inputs[0][i][c]);
        }
    }
}

} // namespace
} // namespace OXA
