// Unique names: what programs do before and after, and that every value then has one definition that comes
// before its uses.
#include "ir/classes/control/declaration.h"
#include "ir/classes/control/subroutine.h"
#include "passes/analysis/lifetimes.h"
#include "passes/random_flow.h"
#include "passes/ssa/head_resolution.h"
#include "passes/ssa/unique_names.h"
#include "pipeline/translation_context.h"
#include "shared/allocation_failure.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"
#include "shared/random_ir.h"

#include <gmock/gmock.h>

#include <set>

namespace OXA {
namespace {

using TestTools::Behaviour;
using TestTools::IRProgramText;

struct Translated : IRProgramText
{
    explicit Translated(const std::string& text) : IRProgramText(text) { program->context = &context; }

    ErrorCode NameUniquely()
    {
        ErrorCode result = status;
        if (Ok(result) && Graph().BlockCount() > 1)
            result = FindLifetimes(*program, {1000});
        if (Ok(result))
            result = CUniqueNamesPass(*program, 8).Run();
        if (Ok(result))
            result = RunPass<CResolveHeadsPass>(*program);
        return result;
    }
    CTranslationContext context{{}, 1};
};

uint32_t CountMerges(const CIRProgram& program)
{
    uint32_t count = 0;
    for (const CBasicBlock& block : program.functions[0]->flowGraph->Blocks())
        count += static_cast<uint32_t>(std::ranges::distance(block.Heads()));
    return count;
}

void ExpectUniqueNames(const CIRProgram& program)
{
    std::set<uint32_t> defined;
    uint32_t position = 0;
    for (const CBasicBlock& block : program.functions[0]->flowGraph->Blocks()) {
        for (CIRInstruction& ir : block.Instructions()) {
            ir.position = ++position;
            for (const SIRDestination& destination : ir.AllDestinations())
                EXPECT_TRUE(!destination.IsRegister() || defined.insert(destination.reg).second)
                    << "defined again: " << TestTools::ToText(ir);
        }
    }
    for (const CBasicBlock& block : program.functions[0]->flowGraph->Blocks()) {
        for (CIRInstruction& ir : block.Instructions()) {
            for (uint32_t i = 0; i < ir.AllSourceCount(); ++i) {
                if (!ir.Source(i).IsRegister())
                    continue;
                const CIRInstruction* definition = program.chains.Definition(ir.Source(i).reg);
                ASSERT_TRUE(definition) << TestTools::ToText(ir);
                const CBasicBlock& user = ir.IsHeadMerge() ? *block.predecessors[i] : block;
                EXPECT_TRUE(definition->block == &user
                                ? ir.IsHeadMerge() || definition->position < ir.position
                                : CFlowGraph::Dominates(*definition->block, user))
                    << "read before it is defined: " << TestTools::ToText(ir);
                EXPECT_TRUE(program.chains.IsUser(ir.Source(i).reg, ir));
            }
        }
    }
}

void ExpectSameProgram(const std::string& text)
{
    Translated program(text);
    const std::string before = Behaviour(*program);
    ASSERT_TRUE(Ok(program.NameUniquely()));
    ExpectUniqueNames(*program);
    EXPECT_EQ(Behaviour(*program), before);
    const uint32_t merges = CountMerges(*program);
    ASSERT_TRUE(Ok(FindLifetimes(*program, {program.context.registers.Bound()})));
    EXPECT_EQ(CountMerges(*program), merges) << "some that nobody needs";
    if (testing::Test::HasFailure())
        std::puts(text.c_str());
}

TEST(UniqueNames, KeepWhatRandomProgramsDo)
{
    for (uint32_t seed = 0; seed < 300 && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        ExpectSameProgram(TestTools::RandomFlowProgram(seed, {.blocks = 2 + seed % 14}));
        ExpectSameProgram(TestTools::RandomIRProgram(
            seed, {.isVec4 = seed % 2 != 0, .length = 40, .hasUniqueNames = false}));
    }
}

} // namespace
} // namespace OXA
