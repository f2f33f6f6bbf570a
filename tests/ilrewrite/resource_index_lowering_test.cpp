/*
 * Lowers one instruction with indexed operands and checks where branches replace the index and
 * where it stays. The fixture holds a program, its bindings and the instruction. A test changes
 * these and calls Lower, which puts the instruction into a fresh function, runs the pass and
 * renders the result as short strings. The outcome of the last call is kept in status, so that has
 * meaning only after a Lower. The program and bindings live through the whole test, so a flag such
 * as use.hasFlowControl carries over from one Lower to the next.
 */
#include "ilrewrite/resource_index_lowering.h"

#include "il/il_state.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::ElementsAre;
using enum ILRegister;

// This is r0.x. Lower expects it as the first operand of the comparisons, so a test that indexes
// by another register would fail there.
constexpr SShaderSourceRegisterToken kIndex = {Temporary, 0, SShaderSwizzle::XXXX};

// Resource 1 is declared over registers 2 to 5, and sampler 0 from register 0 without an end. The
// layout offers resources 0 to 99 and samplers 0 and 1. An index may reach what both have in
// common, so at first t2 to t5, s0 and s1.
class ResourceIndices : public testing::Test
{
protected:
    ResourceIndices()
    {
        const SRegisterRange resources = {2, 5, 0};
        const SRegisterRange samplers = {0, 0xFFFFFFFF, 0};
        program->DeclareResource(1, {.type = SHADER_RESOURCE_TYPE::Texture2D}, &resources);
        program->DeclareSampler(0, SHADER_SAMPLER_TYPE::Default, &samplers);
        bindings.input = MakeRef<CCompilerInput>();
        EXPECT_TRUE(Ok(bindings.input->resources.PushBack({SBindingRecord::Kind::TableRange, 0, 0, 100, 0})));
        EXPECT_TRUE(Ok(bindings.input->samplers.PushBack({0, 0, 0, 2, 0})));

        // sample r1, r2, t1[r0.x + 2], s0[0]
        il.SetHeader(ILOpcode::Sample);
        il.SetDestinationRegister(0, {Temporary, 1});
        il.SetSourceRegister(0, {Temporary, 2});
        il.SetSourceRegister(1, {Resource, 1});
        il.GetSourceRegister(1).hasAccess = il.GetSourceRegister(1).hasAccessOffset = true;
        il.SetSourceAccessRegister(1, kIndex);
        // The index counts from register 0 and not from the start of the range: r0.x + 2 is t2
        // when r0.x is 0, and t5 when it is 3.
        il.SetSourceAccessOffset(1, 2);
        il.SetSourceRegister(2, {Sampler, 0});
        // An offset without an index makes this a fixed s0 until a test sets hasAccess.
        il.GetSourceRegister(2).hasAccessOffset = true;
    }

    // "if <= 1", "else", "endif", and for the instruction the registers that it names.
    std::vector<std::string> Lower(SHADER_TYPE stage = SHADER_TYPE::Vertex)
    {
        const auto function =
            CShaderILFunction::Create(SHADER_VERSION_TYPE::V5, ILFunctionKind::Main, 0, nullptr);
        for (uint32_t i = 0; i < copies; ++i)
            EXPECT_TRUE(Ok(function->GetInstructions()->AddInstruction(il)));
        EXPECT_TRUE(Ok(program->CreateFunctionLists()));
        // The pass gets the program and not the function, so the function must be in it first. The
        // pointer kept here is used to read the result.
        EXPECT_TRUE(Ok(program->AddFunction(function)));
        status = LowerResourceIndices(*program, bindings, stage);

        std::vector<std::string> lines;
        CShaderInstructionList& lowered = *function->GetInstructions();
        for (uint32_t i = 0; i < lowered.GetInstructionCount(); ++i) {
            const CShaderInstruction& instruction = *lowered.GetInstruction(i);
            const SShaderOpcodeToken& header = instruction.GetHeader();
            if (header.opcode == ILOpcode::IfCompareInt) {
                EXPECT_EQ(instruction.GetSourceRegister(0), kIndex);
                // Immediates are unsigned, and the cast brings back the negative ones: with an
                // offset of 4, register 2 is chosen by 2 - 4 = -2.
                lines.push_back(
                    (header.comparison == ILComparison::Equal ? "if == " : "if <= ") +
                    std::to_string(static_cast<int32_t>(instruction.GetSourceImmediateValue(1, 0))));
            } else if (header.opcode == ILOpcode::Sample) {
                lines.push_back(Place(instruction, 1) + Place(instruction, 2));
            } else if (header.opcode == ILOpcode::Move) {
                lines.push_back("read");
            } else if (header.opcode == ILOpcode::MultiplyAddFloat) {
                lines.push_back("mad");
            } else {
                lines.push_back(header.opcode == ILOpcode::Else ? "else" : "endif");
            }
        }
        return lines;
    }
    // Gives t2 or s0 once the register is fixed, and t[] or s[] while an index is left. The number
    // is taken from the offset, so it is the register and not the number of the declaration.
    static std::string Place(const CShaderInstruction& instruction, uint32_t source)
    {
        const SShaderSourceRegisterToken& token = instruction.GetSourceRegister(source);
        return (token.kind == Sampler ? "s" : "t") +
               (token.hasAccess ? "[]" : std::to_string(instruction.GetSourceAccessOffset(source)));
    }

    RefPtr<SShaderILState> program = SShaderILState::Create(SHADER_VERSION_TYPE::V5, {});
    SShaderInputDescriptor bindings;
    CShaderInstruction il;
    uint32_t copies = 1;
    ErrorCode status = ErrorCode::Success;
};

// Branches halve the choices: an index up to 1 leads to t2 and t3, and one equality then tells two
// apart. Nothing tests for indices out of range, so they end at some register of the range: 7
// reaches t5.
TEST_F(ResourceIndices, BecomeBranchesToEachResource)
{
    EXPECT_THAT(Lower(), ElementsAre("if <= 1",                                  //
                                     "if == 0", "t2s0", "else", "t3s0", "endif", //
                                     "else",                                     //
                                     "if == 2", "t4s0", "else", "t5s0", "endif", //
                                     "endif"));
    EXPECT_TRUE(Ok(status));
    EXPECT_TRUE(program->use.hasFlowControl);

    // An offset beyond the first resource: the index may be negative.
    bindings.input->resources[0].count = 4; // the layout ends before the declaration does
    // Only t2 and t3 are left. r0.x + 4 reaches them at -2 and -1, and one equality is enough.
    il.SetSourceAccessOffset(1, 4);
    EXPECT_THAT(Lower(), ElementsAre("if == -2", "t2s0", "else", "t3s0", "endif"));
}

// Both operands use r0.x, yet they are lowered as if unrelated: the sampler's branches stand
// inside those of the resource. That gives 2 * 2 = 4 samples, among them t2 with s1, which one
// index could not choose.
TEST_F(ResourceIndices, EachOperandHasItsOwn)
{
    const SRegisterRange pair = {2, 3, 0};
    program->DeclareResource(1, {}, &pair);
    il.GetSourceRegister(2).hasAccess = il.GetSourceRegister(2).nonUniformIndex = true;
    il.SetSourceAccessRegister(2, kIndex);
    EXPECT_THAT(Lower(), ElementsAre("if == 0",                                  //
                                     "if == 0", "t2s0", "else", "t2s1", "endif", //
                                     "else",                                     //
                                     "if == 0", "t3s0", "else", "t3s1", "endif", //
                                     "endif"));
}

// The index stays in the message if the layout covers the declared range, even when lanes differ
// in it. A layout of 5 registers leaves t2 to t4, and branches return: 3 samples and 2 branches of
// three lines are 9.
TEST_F(ResourceIndices, PixelMessagesTakeTheIndexOfAResource)
{
    EXPECT_THAT(Lower(SHADER_TYPE::Pixel), ElementsAre("t[]s0"));
    il.GetSourceRegister(1).nonUniformIndex = true;
    EXPECT_THAT(Lower(SHADER_TYPE::Pixel), ElementsAre("t[]s0"));
    bindings.input->resources[0].count = 5; // three that the program may choose
    EXPECT_EQ(Lower(SHADER_TYPE::Pixel).size(), 9u);
}

// Kernels compute where its states lie. Where each lane has its own, few have branches, and the translation
// makes a loop for many.
TEST_F(ResourceIndices, SamplersAreChosenWithoutBranches)
{
    // The offset of 2 still stands without the index, so the resource is a fixed t2 and only the
    // sampler varies.
    il.GetSourceRegister(1).hasAccess = false;
    il.GetSourceRegister(2).hasAccess = true;
    il.SetSourceAccessRegister(2, kIndex);
    EXPECT_THAT(Lower(), ElementsAre("t2s[]"));
    EXPECT_FALSE(program->use.hasFlowControl);
    il.GetSourceRegister(2).nonUniformIndex = true;
    EXPECT_THAT(Lower(), ElementsAre("if == 0", "t2s0", "else", "t2s1", "endif"));
    // The flag outlives a Lower, so it is cleared to show that the last one sets it by itself,
    // although its result contains no branch.
    program->use.hasFlowControl = false;
    bindings.input->samplers[0].count = 4;
    EXPECT_THAT(Lower(), ElementsAre("t2s[]"));
    EXPECT_TRUE(program->use.hasFlowControl);
}

// Declaration and layout must share a register. A layout of registers 0 and 1 has none of t2 to
// t5, and resource 9 was never declared, so both fail.
TEST_F(ResourceIndices, NeedAPlaceInTheLayout)
{
    bindings.input->resources[0].count = 2; // ends before the range begins
    Lower();
    EXPECT_EQ(status, ErrorCode::Failure);
    bindings.input.Reset(); // without a layout there is one register only
    EXPECT_THAT(Lower(), ElementsAre("t2s0"));
    il.GetSourceRegister(1).number = 9;
    Lower();
    EXPECT_EQ(status, ErrorCode::Failure);
}

// A client's unbounded range must not become a program without end.
TEST_F(ResourceIndices, RefusesRangesThatNoKernelCanHold)
{
    const SRegisterRange unbounded = {2, 0xFFFFFFFF, 0};
    program->DeclareResource(1, {}, &unbounded);
    bindings.input->resources[0].count = 0xFFFFFFFF;
    Lower();
    EXPECT_EQ(status, ErrorCode::Failure);

    // Each operand has few enough, but not all their combinations.
    constexpr uint32_t kMany = kMostResourceChoices / 3 + 1;
    // This is just over a third of the limit. Were the limit 1000, there would be 334 registers,
    // which fit alone as 334 samples and 333 branches of three lines. Three samplers make them
    // 1002 combinations, which is too many.
    const SRegisterRange many = {2, kMany + 1, 0};
    program->DeclareResource(1, {}, &many);
    EXPECT_EQ(Lower().size(), kMany + 3 * (kMany - 1));
    EXPECT_EQ(status, ErrorCode::Success);
    il.GetSourceRegister(2).hasAccess = il.GetSourceRegister(2).nonUniformIndex = true;
    il.SetSourceAccessRegister(2, kIndex);
    bindings.input->samplers[0].count = 3;
    Lower();
    EXPECT_EQ(status, ErrorCode::Failure);
    il.GetSourceRegister(2).hasAccess = false;

    // The choices of all instructions count together.
    const SRegisterRange thousand = {2, 1001, 0};
    program->DeclareResource(1, {}, &thousand);
    // Registers 2 to 1001 need 999 comparisons to tell them apart. The division rounds down, so
    // the comparisons of these copies stay within the limit, and one copy more exceeds it.
    copies = kMostResourceChoices / 999;
    Lower();
    EXPECT_EQ(status, ErrorCode::Success);
    ++copies;
    Lower();
    EXPECT_EQ(status, ErrorCode::Failure);
}

// Three buffers of fourteen would otherwise be thousands of combinations.
TEST_F(ResourceIndices, ReadEachBufferByItself)
{
    program->DeclareConstantBuffer(1, {0, 13, 0}, 16);
    EXPECT_TRUE(
        Ok(bindings.input->constantBuffers.PushBack({SBindingRecord::Kind::TableRange, 0, 0, 14, 0})));
    il.SetHeader(ILOpcode::MultiplyAddFloat);
    il.SetDestinationRegister(0, {Temporary, 1});
    for (uint32_t s = 0; s < 3; ++s) {
        il.SetSourceRegister(s, {ConstantBuffer, 1});
        il.GetSourceRegister(s).hasAccess = true;
        il.SetSourceAccessRegister(s, kIndex);
    }
    const std::vector<std::string> lines = Lower();
    EXPECT_EQ(status, ErrorCode::Success);
    // Two operands are read by moves of their own, 14 for each, and the third is chosen by 14
    // copies of the instruction. The choices add up to 42 instead of multiplying to 14 * 14 * 14 =
    // 2744.
    EXPECT_EQ(std::ranges::count(lines, "read"), 2 * 14);
    EXPECT_EQ(std::ranges::count(lines, "mad"), 14);
}

} // namespace
} // namespace OXA
