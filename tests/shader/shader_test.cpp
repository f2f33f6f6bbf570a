/*
 * Checks what a shader does for its stages before and around a compile: it merges client settings
 * with defaults, admits one compile at a time, keeps source locations and copes with failed
 * allocations. Settings go in by number through SetCompileOption and SetCompileControl and take
 * effect when FillOptions and FillControls run. Each test creates its own shader, so none depends
 * on another.
 */
#include "shader/shader.h"

#include "shared/allocation_failure.h"
#include "shared/il_program.h"
#include "shared/test_shader.h"

#include <gtest/gtest.h>

#include <thread>

namespace OXA {
namespace {

using namespace TestTools;

TEST(Shader, ClientSettingsGoBeforeDefaults)
{
    const auto shader = TestShader::Create();
    SCompileOptions options;
    shader->FillOptions(true, options);
    EXPECT_EQ(options[CompileOption::FoldConstants], 1u);
    EXPECT_EQ(options[CompileOption::ReadCoalescingLimit], 0u);

    // Client numbers aren't those of CompileOption: 34 switches off FoldConstants and 90 sets
    // ReadCoalescingLimit, as the second FillOptions shows.
    EXPECT_TRUE(Ok(shader->SetCompileOption(34, 0)));
    EXPECT_TRUE(Ok(shader->SetCompileOption(90, 7)));
    EXPECT_TRUE(Ok(shader->SetCompileControl(38, 12)));
    shader->FillOptions(true, options);
    shader->FillControls();
    EXPECT_EQ(options[CompileOption::FoldConstants], 0u);
    EXPECT_EQ(options[CompileOption::ReadCoalescingLimit], 7u);
    // An option that the client didn't set keeps its default beside those that it did.
    EXPECT_EQ(options[CompileOption::PropagateMoves], 1u);
    EXPECT_EQ(shader->controls[CompileControl::PredicationLimit], 12u);

    for (uint32_t number : {133u, 0xFFFFFFFFu})
        EXPECT_FALSE(Ok(shader->SetCompileOption(number, 1)));
    EXPECT_FALSE(Ok(shader->SetCompileControl(39, 1)));
}

TEST(Shader, FusesNoProductsAgainstTheClientsWish)
{
    const auto shader = TestShader::Create();
    EXPECT_TRUE(Ok(shader->SetCompileOption(111, 1)));
    // The program's own ban wins over the settings, both in the options and in the controls.
    shader->program->forbidsFusing = true;
    SCompileOptions options;
    shader->FillOptions(false, options);
    shader->FillControls();
    EXPECT_EQ(options[CompileOption::FuseMultiplyAdds], 0u);
    EXPECT_EQ(shader->controls[CompileControl::FuseMultiplyAdds], 0u);
}

// A second compile of the same object doesn't wait for the first.
TEST(Shader, CompilesOnOneThreadAtATime)
{
    const auto shader = TestShader::Create();
    // Tries the lock on a second thread and waits for that thread to end. The join makes it fine
    // to write status by reference, and the lock is gone again before the result is returned.
    const auto compileElsewhere = [&shader] {
        ErrorCode status = ErrorCode::Failure;
        std::thread([&] {
            const CCompileLock lock(*shader);
            status = lock.Status();
        }).join();
        return status;
    };
    {
        const CCompileLock lock(*shader);
        EXPECT_EQ(lock.Status(), ErrorCode::Success);
        // If the second lock waited for the first, the join would never return, as this thread
        // holds the lock meanwhile.
        EXPECT_EQ(compileElsewhere(), ErrorCode::Busy);
        EXPECT_EQ(compileElsewhere(), ErrorCode::Busy); // the refused one took nothing and left nothing
    }
    EXPECT_EQ(compileElsewhere(), ErrorCode::Success);
    // The temporary lock lives until the end of the statement, so its status is read while it is
    // held.
    EXPECT_EQ(CCompileLock(*shader).Status(), ErrorCode::Success);
}

TEST(Shader, InstructionsRememberWhereTheyStoodInTheSource)
{
    const auto shader = TestShader::Create();
    CShaderInstruction move;
    MakeMove(move);
    EXPECT_TRUE(Ok(shader->AddInstruction(move, 3u << 24 | 17, 2)));
    EXPECT_TRUE(Ok(shader->AddInstruction(move, 18, 2)));
    // Locations are looked up only after this call.
    shader->locations->Finalize();
    const CShaderInstruction& second = *shader->program->mainProgram->GetInstruction(1);
    EXPECT_EQ(second.GetILLineNumber(shader->locations.Get()), 18u);
    EXPECT_EQ(shader->locations->GetColumnNumber(0), 3u);
}

TEST(Shader, SurvivesRunningOutOfMemory)
{
    const uint64_t failures = ForEachAllocationFailure([] {
        const auto shader = TestShader::Create();
        // The creation of the shader is among the steps that may fail, and then there is nothing
        // left to test.
        if (!shader)
            return;
        shader->DeclareInput(2, SHADER_USAGE::Normal, SHADER_MASK::XYZW);
        shader->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
        shader->program->temporaries->Declare(1);
        ErrorCode status = ErrorCode::Success;
        for (MakeInstruction make : kProgram) {
            CShaderInstruction instruction;
            make(instruction);
            Merge(status, shader->AddInstruction(instruction, 5, 0));
        }
        shader->locations->Finalize();
        // After a failure, it is enough to get here without a crash. Only a run that succeeded
        // must have the whole program.
        if (Ok(status) && Ok(shader->PrepareStage())) {
            EXPECT_EQ(shader->program->mainProgram->GetInstructionCount(), 3u);
            EXPECT_TRUE(Ok(shader->PackDeclarations()));
        }
    });
    // Makes sure that many allocations really failed, as the test would otherwise pass without
    // having tried anything.
    EXPECT_GT(failures, 50u);
}

} // namespace
} // namespace OXA
