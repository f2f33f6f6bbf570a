// Random programs through the whole pass pipeline: after every step they do what they did before.
#include "pipeline/pass_pipeline.h"
#include "pipeline/translation_context.h"
#include "shared/compile_host.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"
#include "shared/random_ir.h"
#include "translate/translator.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::Behaviour;

// As a translator leaves it.
struct Translated : TestTools::IRProgramText
{
    Translated(const std::string& text, bool isVec4) : IRProgramText(text)
    {
        translator = MakeRef<CILTranslator>(STranslationSetup{.context = *context,
                                                              .hardware = program->hardware,
                                                              .platform = program->platform,
                                                              .client = COMPILER_CLIENT_TYPE::Direct3D10,
                                                              .stage = SHADER_TYPE::Vertex,
                                                              .isVec4 = isVec4,
                                                              .simdMode = 8});
        program->translator = translator.Get();
        program->context = context.Get();
        program->host = context->host = &host;
        context->Attach(program->home, program->declarations);
        for (const CBasicBlock& block : Graph().Blocks())
            for (const CIRInstruction& ir : block.Instructions())
                for (const SIRDestination& destination : ir.AllDestinations())
                    context->translated.used = std::max(context->translated.used, destination.reg + 1);
    }

    TestTools::CompileHost host;
    RefPtr<CTranslationContext> context = MakeRef<CTranslationContext>(SRegisterCounts{}, 1u);
    RefPtr<CILTranslator> translator;
};

class BehaviourCheck : public IPipelineObserver
{
public:
    explicit BehaviourCheck(const CIRProgram& program) : expected_(Behaviour(program)) {}
    void AfterStep(const char* step, const CIRProgram& program) override
    {
        if (Behaviour(program) != expected_ && !testing::Test::HasFailure())
            ADD_FAILURE() << "after " << step << TestTools::ToText(*program.functions[0]->flowGraph);
    }

private:
    const std::string expected_;
};

TEST(WholePipeline, KeepsWhatProgramsDo)
{
    for (uint32_t seed = 0; seed < 200 && !HasFailure(); ++seed) {
        const bool isVec4 = seed % 2 == 1;
        const std::string text = TestTools::RandomIRProgram(
            seed, {.isVec4 = isVec4, .length = 10 + seed % 60, .hasUniqueNames = false});
        const Translated program(text, isVec4);
        ASSERT_TRUE(Ok(program.status));
        for (uint32_t& option : program->options.values)
            option = 1;
        BehaviourCheck check(*program);
        SExecutionLimits limits;
        if (seed % 3 == 0)
            limits.generalRegisters = 8; // some values must go to memory
        SPipelineResult result;
        const ErrorCode status = RunPassPipeline(
            *program, {.limits = limits, .simdWidth = isVec4 ? 0u : 8u, .observer = &check}, result);
        EXPECT_TRUE(Ok(status));
        EXPECT_FALSE(result.overBudget);
        if (HasFailure())
            ADD_FAILURE() << "seed " << seed << "\n" << text;
    }
}

} // namespace
} // namespace OXA
