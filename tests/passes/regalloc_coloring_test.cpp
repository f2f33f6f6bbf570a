// The graph-colouring allocator: whatever it does, every operand finds its value, and the program does what
// it did.
#include "passes/regalloc/block_linking.h"
#include "passes/regalloc/graph_coloring.h"
#include "passes/regalloc/head_isolation.h"
#include "passes/regalloc/renumbering.h"
#include "pipeline/translation_context.h"
#include "shared/allocation_checker.h"
#include "shared/compile_host.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"
#include "shared/random_ir.h"
#include "translate/translator.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using TestTools::AllocationChecker;
using TestTools::Behaviour;
using TestTools::IRProgramText;
using TestTools::ToText;

struct Allocation
{
    explicit Allocation(const std::string& text) : program(text)
    {
        program->context = context.Get();
        context->Attach(program->home, program->declarations);
        context->host = &host;
        translator =
            MakeRef<CILTranslator>(STranslationSetup{.context = *context,
                                                     .hardware = hardware,
                                                     .platform = program->platform,
                                                     .client = COMPILER_CLIENT_TYPE::Direct3D10,
                                                     .stage = SHADER_TYPE::Vertex,
                                                     .isVec4 = text.find("Vec4") != std::string::npos,
                                                     .simdMode = 8});
        program->translator = translator.Get();
        using enum CompileOption;
        for (const CompileOption option :
             {CoalesceCopies, CoalesceMoves, CoalesceTypedMoves, CoalesceSplits, CoalesceJoins, BalanceBanks,
              RotateRegisters, LinkBlocks, SpillConstants})
            options[option] = 1;
    }
    // What arrives in the thread's payload.
    void Declare(PayloadKind kind, uint32_t reg, uint32_t span = 1)
    {
        ErrorCode status = ErrorCode::Success;
        context->DeclareSpecialRegister(status, {kind, 0, 0}, reg, span);
        EXPECT_TRUE(Ok(status));
    }
    void Run(const SRegisterBudget& budget)
    {
        AllocationChecker checker(*program);
        ForEachRegisterOperand(*program, [this](const SIROperand& operand) {
            context->registers.used = std::max(context->registers.used, operand.reg + 1);
        });
        EXPECT_TRUE(Ok(program.EnableChains()));
        EXPECT_TRUE(Ok(RunPass<CIsolateHeadsPass>(*program)));
        EXPECT_TRUE(Ok(RunPass<CLinkBlocksPass>(*program)));
        CGraphColoringRegisterPass pass(*program, budget, options);
        EXPECT_TRUE(Ok(pass.Run()));
        EXPECT_FALSE(pass.overBudget);
        used = pass.registersUsed;
        checker.Check(*program, {budget.registers, budget.extraRegisters});
    }

    IRProgramText program;
    SHardwareFlags hardware;
    TestTools::CompileHost host;
    RefPtr<CTranslationContext> context = MakeRef<CTranslationContext>(SRegisterCounts{}, 1u);
    RefPtr<CILTranslator> translator;
    SCompileOptions options;
    uint32_t used = 0;
};

TEST(GraphColoring, KeepsWhatProgramsDo)
{
    for (uint32_t seed = 0; seed < 300; ++seed) {
        SCOPED_TRACE(seed);
        const std::string text = TestTools::RandomIRProgram(seed, {.isVec4 = seed % 2 == 1, .length = 40});
        Allocation allocation(text);
        const std::string before = Behaviour(*allocation.program);
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        allocation.Run({.registers = seed % 3 ? 7u : 40u, .extraRegisters = seed % 5 ? 4u : 1u});
        EXPECT_EQ(Behaviour(*allocation.program), before);
        if (HasFailure()) {
            ADD_FAILURE() << text << ToText(allocation.program.Graph());
            return;
        }
    }
}

} // namespace
} // namespace OXA
