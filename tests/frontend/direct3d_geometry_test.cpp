// Geometry shaders as the drivers of Direct3D 10 and 11 meet them.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"
#include "frontend/geometry_thread.h"

namespace OXA::TestTools {
namespace {

constexpr uint32_t kTriangle = 3, kTriangleStrip = 5; // as bytecode has them

// Emits the corners from the last to the first, each with input 1 of the one before it.
BytecodeProgram TurnedTriangle()
{
    BytecodeProgram program(ProgramType::Geometry);
    const auto input = [](uint32_t vertex, uint32_t reg) {
        return MakeOperand(OperandType::Input, Swizzle(), {vertex, reg});
    };
    // The first index is the number of corners, the second the register: the inputs of a triangle
    // are declared as arrays of three.
    program.Add(Opcode::DclInputSiv, {MakeOperand(OperandType::Input, Mask(15), {3u, 0u})},
                {.words = {kPosition}});
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::Input, Mask(15), {3u, 1u})});
    program.Add(Opcode::DclGsInputPrimitive, {}, {.controls = kTriangle << 11});
    program.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = kTriangleStrip << 11});
    program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, 0, 15)}, {.words = {kPosition}});
    program.Add(Opcode::DclOutput, {Masked(OperandType::Output, 1, 15)});
    // As many as the loop below emits. Change both together.
    program.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {3}});
    for (const uint32_t vertex : {2, 1, 0}) {
        program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 15), input(vertex, 0)});
        // Taken from another corner than the position, so that mixed-up corners show: corner 2
        // gets input 1 of corner 1, corner 1 that of corner 0, and corner 0 that of corner 2.
        program.Add(Opcode::Mov, {Masked(OperandType::Output, 1, 15), input((vertex + 2) % 3, 1)});
        program.Add(Opcode::Emit);
    }
    program.Add(Opcode::Ret);
    return program;
}

// Where no stage reads positions, threads of FamA and FamB run a program that leaves them out.
TEST(Direct3DGeometry, VerticesLeaveWithAndWithoutPosition)
{
    using enum RenderCoreFamily;
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD}) {
        Direct3DClient client(family);
        SCompilerOutputCommon* output = nullptr;
        // The program is a temporary, but lives until the call is over, so its tokens are valid
        // for the whole compile.
        ASSERT_TRUE(client.functions.compileGeometryShader(
            client.compiler, TurnedTriangle().Tokens(), nullptr, nullptr, OPTIMIZER_LEVEL::Default, &output));
        const auto& record = *reinterpret_cast<const SCompilerOutputGeometryShader_FamA*>(output);
        for (const bool runsFirst : {false, true}) {
            GeometryThread thread(family, record, 3);
            thread.runsFirstProgram = runsFirst;
            // Scalar threads are checked with the whole program only.
            if (runsFirst && thread.isScalar)
                continue;
            const std::vector<Emitted> objects = thread.Run();
            for (uint32_t object = 0; object < thread.objects; ++object) {
                ASSERT_EQ(objects[object].size(), 3u);
                for (uint32_t i = 0; i < 3; ++i) {
                    const EmittedVertex& vertex = objects[object][i];
                    // Vertex i is corner 2 - i, as the program emits them backwards. Its input 1
                    // is that of corner (4 - i) % 3: 1, 0 and 2 for the three vertices, which is
                    // the program's (vertex + 2) % 3.
                    const Vec4 position = thread.Input(0, 2 - i, object);
                    EXPECT_THAT(vertex.outputs,
                                testing::ElementsAre(position, thread.Input(1, (4 - i) % 3, object)));
                    // The whole program writes a row of zeros and the position in front of the
                    // outputs. The first program leaves both rows out, but its outputs have to be
                    // the same.
                    const std::vector<Vec4> header = {Vec4{}, position};
                    EXPECT_EQ(vertex.header, runsFirst ? std::vector<Vec4>() : header);
                }
            }
        }
        // After the last thread, since record refers to what this deletes.
        client.functions.deleteGeometryOutput(&output);
        EXPECT_FALSE(output);
    }
}

} // namespace
} // namespace OXA::TestTools
