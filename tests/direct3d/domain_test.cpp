// Domain shaders as the drivers of Direct3D 11 meet them.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"
#include "frontend/patches.h"
#include "output_domain.h"

namespace OXA::TestTools {
namespace {

// Builds one domain shader for triangles with three control points, compiles it for four families,
// and checks the record that comes back: a kernel that is not empty, the count of register pairs
// that the patch brings, and the domain. The kernel is not run.
TEST(Direct3DDomain, CompilesWithWhatThePatchBrings)
{
    using enum RenderCoreFamily;
    constexpr uint32_t kPoints = 3, kTriangle = 2, kVertexId = 6;
    BytecodeProgram program(ProgramType::Domain);
    program.Add(Opcode::DclInputControlPointCount, {}, {kPoints << 11});
    program.Add(Opcode::DclTessDomain, {}, {kTriangle << 11});
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputDomainPoint, Mask(0b0111))});
    // In a declaration the first index is the number of points, 3. In the multiplication below it
    // is the point itself, and 2 is the last.
    program.Add(Opcode::DclInputSgv, {Element(OperandType::InputControlPoint, kPoints, 0, Mask(15))},
                {.words = {kVertexId}});
    program.Add(Opcode::DclInput, {Masked(OperandType::InputPatchConstant, 3)});
    program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, 0)}, {.words = {kPosition}});
    program.Add(Opcode::DclOutput, {Masked(OperandType::Output, 1)});
    // Only the last point is read, yet the count below expects a pair for each of the three, so 3
    // + 2 = 5.
    program.Add(Opcode::Mul, {Masked(OperandType::Output, 0), Element(OperandType::InputControlPoint, 2, 0),
                              MakeOperand(OperandType::InputDomainPoint, Swizzle(SShaderSwizzle::XXXX))});
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 1), Swizzled(OperandType::InputPatchConstant, 3)});
    program.Add(Opcode::Ret);
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD}) {
        Direct3DClient client(family);
        SCompilerOutputCommon* output = nullptr;
        ASSERT_TRUE(client.functions.compileDomainShader(client.compiler, program.Tokens(), nullptr, nullptr,
                                                         OPTIMIZER_LEVEL::Default, &output));
        const auto& record = *reinterpret_cast<const SCompilerOutputDomainShader_FamA*>(output);
        EXPECT_GT(record.kernelBytes, 0u);
        // A pair of each point, and two pairs of constants.
        EXPECT_EQ(CountPatchPairs(record, family), kPoints + 2);
        EXPECT_EQ(record.domain, static_cast<uint32_t>(TESSELLATOR_DOMAIN_TYPE::Triangle));
        // Takes the address of the pointer, because it has to clear it as well.
        client.functions.deleteDomainOutput(&output);
        EXPECT_FALSE(output);
    }
}

} // namespace
} // namespace OXA::TestTools
