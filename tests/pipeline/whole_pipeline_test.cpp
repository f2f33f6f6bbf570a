// Random programs through the whole pass pipeline: after every step they do what they did before.
#include "pipeline/pass_pipeline.h"
#include "shared/allocation_failure.h"
#include "shared/ir_interpreter.h"
#include "shared/random_ir.h"
#include "shared/translated_program.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::Behaviour;
using TestTools::TranslatedProgram;

class BehaviourCheck : public IPipelineObserver
{
public:
    BehaviourCheck(const CIRProgram& program, bool hasWideValues)
        : expected_(Behaviour(program)), hasWideValues_(hasWideValues)
    {
    }
    void AfterStep(const char* step, const CIRProgram& program) override
    {
        // Merges don't know yet how large they are, or registers overlap.
        if (hasWideValues_ && (step == std::string("unique names") || !program.chains.enabled))
            return;
        isColored |= step == std::string("graph colouring");
        if (Behaviour(program) != expected_ && !testing::Test::HasFailure())
            ADD_FAILURE() << "after " << step << TestTools::ToText(*program.functions[0]->flowGraph);
    }
    bool isColored = false; // otherwise its registers come from the linear scan

private:
    const std::string expected_;
    const bool hasWideValues_;
};

TEST(WholePipeline, KeepsWhatProgramsDo)
{
    uint32_t scanned = 0;
    for (uint32_t seed = 0; seed < 200 && !HasFailure(); ++seed) {
        const bool isVec4 = seed % 2 == 1, hasWideValues = seed % 8 == 0;
        const std::string text = TestTools::RandomIRProgram(seed, {.isVec4 = isVec4,
                                                                   .length = 10 + seed % 60,
                                                                   .hasUniqueNames = false,
                                                                   .hasWideValues = hasWideValues,
                                                                   .hasBytes = seed % 4 == 0});
        const TranslatedProgram program(text, isVec4);
        ASSERT_TRUE(Ok(program.status));
        program->subject.stage = seed % 4 < 2 ? SHADER_TYPE::Pixel : SHADER_TYPE::Vertex;
        BehaviourCheck check(*program, hasWideValues);
        SExecutionLimits limits;
        if (seed % 3 == 0)
            limits.generalRegisters = hasWideValues ? 16 : 8; // some values must go to memory
        SPipelineResult result;
        const ErrorCode status = RunPassPipeline(
            *program, {.limits = limits, .simdWidth = isVec4 ? 0u : 8u, .observer = &check}, result);
        scanned += !check.isColored;
        EXPECT_TRUE(Ok(status));
        EXPECT_TRUE(!result.overBudget || seed % 3 == 0);
        if (HasFailure())
            ADD_FAILURE() << "seed " << seed << "\n" << text;
    }
    EXPECT_NE(scanned, 0u);
}

TEST(WholePipeline, FailsCleanlyWithoutMemory)
{
    const std::string text =
        TestTools::RandomIRProgram(8, {.isVec4 = true, .length = 12, .hasUniqueNames = false});
    const uint64_t failures = TestTools::ForEachAllocationFailure([&text] {
        const TranslatedProgram program(text, true);
        if (!Ok(program.status))
            return;
        const SExecutionLimits limits;
        SPipelineResult result;
        const ErrorCode status = RunPassPipeline(*program, {.limits = limits}, result);
        EXPECT_TRUE(Ok(status) || status == ErrorCode::OutOfMemory);
    });
    EXPECT_GT(failures, 100u);
}

} // namespace
} // namespace OXA
