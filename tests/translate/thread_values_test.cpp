// What programs read that the thread has once, or numbers for each object.
#include "shared/il_text.h"
#include "translate/scalar_execution.h"
#include "translate/texture_program.h"

namespace OXA::TestTools {
namespace {

// All objects see the same time. Its second component counts what overflows from the first.
TEST(ThreadValues, HaveBothHalvesOfTheTime)
{
    for (const Target& target : kTargets) {
        SCOPED_TRACE(testing::Message()
                     << "family " << int(target.family) << ", channels " << target.channels);
        // The first Move fills all four components with 7 and the second overwrites only x, y and
        // z. A 7 left in w therefore shows that the write mask held. The swizzle yxyy puts the
        // second component of the time on both sides of the first.
        TextureProgram program(target, k2D, "Move o0 = 7\nMove o0.xyz = cycles0.yxyy");
        program.compile.shader->program->allowsCycleCounter = true;
        ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
        const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
        // Object 0, output 0, component y: the first half of the time. Its value can't be known
        // beforehand, so it must only differ from 0, and then serves as the expected value for
        // each object. The overflow count is expected to still be 0.
        const uint32_t time = objects[0][0][1];
        EXPECT_NE(time, 0u);
        for (uint32_t object = 0; object < target.Objects(); ++object)
            EXPECT_EQ(objects[object][0], (std::array<uint32_t, 4>{0, time, 0, 7})) << "object " << object;
    }
}

// A pipeline may write fewer than a whole vector of them. The others are 0.
TEST(ThreadValues, HaveTheConstantsThatAPipelineWrites)
{
    for (const Target& target : kTargets) {
        if (target.IsVec4())
            continue;
        SCOPED_TRACE(testing::Message()
                     << "family " << int(target.family) << ", channels " << target.channels);
        for (const std::string components : {"xy", "xyz"}) {
            const auto compile =
                CompileOnPath(target.family, target.channels, COMPILER_CLIENT_TYPE::Direct3D12);
            SShaderILState& program = *compile->shader->program;
            program.DeclareOutput(0, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW);
            program.DeclareConstantBuffer(2);
            // The 7 is what a component keeps if the second Move leaves it alone. With "xy" z
            // stays 7, with "xyz" it must become 0.
            ParseIL("Move o0 = 7\nMove o0." + components + " = cb2[1]", *program.mainProgram);
            const auto input = MakeRef<CCompilerInput>();
            input->constantsInRegisters = true;
            input->rootConstantBlocks = 1;
            // Six dwords starting at dword 1 of the block: cb2[0] takes dwords 1 to 4, so cb2[1]
            // has only dwords 5 and 6 for x and y, and its z lies past the end.
            ASSERT_TRUE(Ok(input->rootConstants.PushBack({.reg = 2, .count = 6, .block = 0, .dword = 1})));
            compile->shader->bindings = {.input = input};
            ASSERT_TRUE(Ok(compile->Compile(OPTIMIZER_LEVEL::Default)));
            // Dword 7 holds 8 and not 7, so a z read from behind the six constants would differ
            // both from the expected 0 and from the 7 of the first Move.
            compile->descriptors = {{0, 1, 2, 3, 4, 5, 6, 8}};
            EXPECT_EQ(compile->RunObjects().back()[0],
                      (std::array<uint32_t, 4>{5, 6, components == "xy" ? 7u : 0u, 7}));
        }
    }
}

// Kernels of OpenCL declare these numbers as inputs, in whatever order they like.
TEST(ThreadValues, HaveNoRegistersOfTheirOwnInOpenCL)
{
    // Direct3D10 is the control: the same instruction must translate there, so a refusal under
    // OpenCL comes from the client and not from a malformed instruction.
    for (const COMPILER_CLIENT_TYPE client : {COMPILER_CLIENT_TYPE::Direct3D10, COMPILER_CLIENT_TYPE::OpenCL})
        for (const ILRegister kind : {ILRegister::ThreadID, ILRegister::ThreadGroupID,
                                      ILRegister::ThreadIDInGroup, ILRegister::ThreadIndexInGroup}) {
            ScalarExecution run(RenderCoreFamily::FamC);
            run.ChangeSetup([client](STranslationSetup& setup) { setup.client = client; });
            CShaderInstruction il;
            il.SetHeader(ILOpcode::Move);
            il.SetDestinationRegister(0, {ILRegister::Temporary, 1});
            il.SetSourceRegister(0, {kind, 0});
            EXPECT_EQ(Ok(run.translator->TranslateInstruction(il, *MakeRef<CIRBlock>(run.home))),
                      client != COMPILER_CLIENT_TYPE::OpenCL);
        }
}

} // namespace
} // namespace OXA::TestTools
