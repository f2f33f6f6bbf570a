// Unique names: what programs do before and after, and that every value then has one definition that comes
// before its uses.
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/program/translation_context.h"
#include "passes/analysis/lifetimes.h"
#include "passes/random_flow.h"
#include "passes/ssa/resolve_phis.h"
#include "passes/ssa/unique_names.h"
#include "shared/allocation_failure.h"
#include "shared/compile_host.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

#include <set>

namespace OXA {
namespace {

using TestTools::Behaviour;
using TestTools::IRProgramText;

// Points the program at a context within this same object, so the object must stay where it is
// while the program is in use.
struct Translated : IRProgramText
{
    explicit Translated(const std::string& text) : IRProgramText(text)
    {
        if (program)
            program->context = &context;
    }

    // Each step runs only if those before it succeeded, and the first error is what comes back.
    // This starts with the status of the text, so Graph isn't touched after a failure there. A
    // single block goes without lifetimes.
    ErrorCode NameUniquely()
    {
        ErrorCode result = status;
        if (Ok(result) && Graph().BlockCount() > 1)
            result = FindLifetimes(*program, {1000});
        if (Ok(result))
            result = CUniqueNamesPass(*program, 8).Run();
        if (Ok(result))
            result = RunPass<CResolvePhisPass>(*program);
        return result;
    }
    CTranslationContext context{{}, 1};
};

uint32_t CountMerges(const CIRProgram& program)
{
    uint32_t count = 0;
    for (const CBasicBlock& block : program.functions[0]->flowGraph->Blocks())
        count += static_cast<uint32_t>(std::ranges::distance(block.Phis()));
    return count;
}

// One source of a phi can stand for several predecessors in a row, from FirstWayOf up to but
// without PastWaysOf: with 1 and 3 these are predecessors 1 and 2. The loop stops at the first
// that fails the test, so only a full walk ends at PastWaysOf.
template <class Test>
bool AllWaysOf(const CIRPhi& phi, uint32_t source, const Test& test)
{
    uint32_t way = phi.FirstWayOf(source);
    while (way < phi.PastWaysOf(source) && test(*phi.block->predecessors[way]))
        ++way;
    return way == phi.PastWaysOf(source);
}

// Walks the function twice, because a phi at the head of a loop can read what comes later. All
// positions have to be set before a use is compared with its definition.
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
                // Within one block the definition has to come first, and from another block it has
                // to dominate. For a phi the block asked about is a predecessor, which has run to
                // its end before the phi reads, so the place within it doesn't matter.
                const auto isThereIn = [&](const CBasicBlock& user) {
                    return definition->block == &user ? ir.IsPhi() || definition->position < ir.position
                                                      : CFlowGraph::Dominates(*definition->block, user);
                };
                EXPECT_TRUE(ir.IsPhi() ? AllWaysOf(As<CIRPhi>(ir), i, isThereIn) : isThereIn(block))
                    << "read before it is defined: " << TestTools::ToText(ir);
                EXPECT_TRUE(program.chains.IsUser(ir.Source(i).reg, ir));
            }
        }
    }
}

void ExpectSameProgram(const std::string& text)
{
    Translated program(text);
    // Taken first, because the passes change the program in place.
    const std::string before = Behaviour(*program);
    ASSERT_TRUE(Ok(program.NameUniquely()));
    ExpectUniqueNames(*program);
    EXPECT_EQ(Behaviour(*program), before);
    const uint32_t merges = CountMerges(*program);
    // A second look at lifetimes must find no merge to drop, so the count has to stay as it was.
    // Registers have new names by now, hence the bound from the context instead of 1000.
    ASSERT_TRUE(Ok(FindLifetimes(*program, {program.context.registers.Bound()})));
    EXPECT_EQ(CountMerges(*program), merges) << "some that nobody needs";
    if (testing::Test::HasFailure())
        std::puts(text.c_str());
}

TEST(UniqueNames, KeepWhatRandomProgramsDo)
{
    for (const uint32_t seed : TestTools::Seeds(300)) {
        SCOPED_TRACE(seed);
        const TestTools::CrowdedMerges crowded(seed);
        ExpectSameProgram(TestTools::RandomFlowProgram(seed, {.blocks = 2 + seed % 14}));
        ExpectSameProgram(TestTools::RandomIRProgram(
            seed, {.isVec4 = seed % 2 != 0, .length = 40, .hasUniqueNames = false}));
    }
}

TEST(UniqueNames, ReadThroughPlainCopiesOnly)
{
    struct Case
    {
        const char* copy;
        bool goes;
    };
    // Only the first copy hands on r1 whole and unchanged. The others negate it, pick or reorder
    // elements, write a part, ignore the mask or are another operation, so whoever reads r2 must
    // keep the copy.
    const Case cases[] = {
        {"RegisterMove r2 = r1", true},
        {"RegisterMove r2 = -r1", false},
        {"RegisterMove r2 = r1[2]", false},
        {"RegisterMove r2 = r1.yyyy", false},
        {"RegisterMove r2.xy = r1, old r1.zw", false},
        {"RegisterMove r2 = r1 {no-mask}", false},
        {"ScalarMove r2 = r1", false},
    };
    for (const Case& c : cases) {
        Translated program("b0\n ChannelIndex r1\n " + std::string(c.copy) +
                           "\n ChannelIndex r1\n KeepAlive = r2");
        ASSERT_TRUE(Ok(program.NameUniquely()));
        const CIRInstruction& last = *program.Graph().entry->Instructions().Last();
        const CIRInstruction& value = *program->chains.Definition(last.Source(0).reg);
        EXPECT_EQ(value.opcode == IROpcode::ChannelIndex, c.goes) << c.copy;
    }
}

TEST(UniqueNames, SomeInstructionsWantWhatTheThreadBrought)
{
    // r5 is overwritten with 1 before TypedMove reads it. The move still has to get the header
    // that arrived in r5, because readsDeclaredRegisters is set on it, while the KeepAlive of r5
    // behind it gets the 1.
    Translated program(R"(
        b0
          RegisterMove r2 = r5
          ScalarMove r5 = 1
          TypedMove r3 = r5
          KeepAlive = r3
          KeepAlive = r5
          KeepAlive = r7)");
    program.context.Attach(program->home, program->declarations);
    ErrorCode status = ErrorCode::Success;
    program.context.DeclareSpecialRegister(status, {PayloadKind::ThreadHeader}, 5);
    program.context.DeclareSpecialRegister(status, {PayloadKind::Undefined}, 7);
    const CFlowGraph& graph = program.Graph();
    // This counts to the third instruction, so a line added in front of TypedMove would set the
    // flag on another one.
    CIRInstruction* typedMove = graph.entry->Instructions().First()->next->next;
    As<CIRTransfer>(typedMove)->access.readsDeclaredRegisters = true;
    ASSERT_TRUE(Ok(status) && Ok(program.NameUniquely()));

    ASSERT_EQ(program->declarations.Count(), 1u) << "nothing arrives in r7";
    const uint32_t header = program->declarations.First()->Destination(0).reg;
    EXPECT_EQ(typedMove->Source(0).reg, header);
    const CIRInstruction* last = graph.entry->Instructions().Last();
    // Nobody writes r7, so its reader ends at a DeclareRegister too, though the list of
    // declarations holds just the header.
    EXPECT_EQ(program->chains.Definition(last->Source(0).reg)->opcode, IROpcode::DeclareRegister);
    EXPECT_NE(last->previous->Source(0).reg, header);
}

// The blocks of a function that all others may call lead back to each of them, so that values seem to be
// missing on ways that no program takes. Those of a condition are missing indeed.
TEST(UniqueNames, MergeValuesOfConditionsWithNothing)
{
    // Only b1 writes r2, so b2 merges it with nothing for channels that skipped b1. b3 doesn't
    // write it, so b4 needs no merge of its own, and the count is 1 with and without a shared
    // function.
    const char* text = R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarCompareU32 ; r9 = r1, 3 {less}
          If = 0, 0; r9
        b1 -> b2
          ScalarAddS32 r2 = r1, 1
        b2 -> b3, b4
          If = 0, 0; r9
        b3 -> b4
          NoOperation
        b4
          KeepAlive = r2)";
    for (const bool hasSharedFunctions : {false, true}) {
        Translated program(text);
        TestTools::CompileHost host;
        program->host = &host;
        if (hasSharedFunctions)
            host.AddFunction(ILFunctionKind::Shared, 7);
        ASSERT_TRUE(Ok(program.NameUniquely()));
        EXPECT_EQ(CountMerges(*program), 1u);
        const CIRInstruction& last = *program.Graph().exit->Instructions().Last();
        EXPECT_EQ(program->chains.Definition(last.Source(0).reg)->opcode, IROpcode::Phi);
    }
}

// Values of 64 bits take more registers than others. Nobody between the functions may take them for one.
TEST(UniqueNames, KeepTheSizeOfResults)
{
    Translated program(R"(
        b0 -> b1
          ChannelIndex r1
          FunctionCall = 4, 0, r90
        b1
          ScalarUnpack64 r7, r8 = r5..6
          KeepAlive = r8
      function 4
        b0 -> b1, b2
          ScalarPack64 r5..6 = r1, r1
          If = 0, 0; r9
        b1 -> b2
          ScalarPack64 r5..6 = r1, 7
        b2
          FunctionReturn = 0, r90)");
    ASSERT_TRUE(Ok(program.NameUniquely()));
    // The first source of ScalarUnpack64 is what the call left in r5..6. Its writers are in
    // another function, so here a declaration of 2 registers has to stand for them.
    uint32_t reg = program.Graph().exit->Instructions().First()->Source(0).reg;
    const CIRInstruction* result = program->chains.Definition(reg);
    ASSERT_TRUE(result && result->opcode == IROpcode::DeclareRegisterBlock);
    EXPECT_EQ(result->Destination(0).span, 2u);

    // functions[1] is function 4, found by its place in the list. Its two ScalarPack64 meet in a
    // phi, and a move brings that into the output name. Each link has to keep the span of 2, or
    // half of the value would be lost.
    const CIRInstruction* copy = program->chains.Definition(program->functions[1]->registers.firstOutputName);
    ASSERT_TRUE(copy && copy->IsMove());
    EXPECT_EQ(copy->Destination(0).span, 2u);
    const CIRInstruction* merge = program->chains.Definition(copy->Source(0).reg);
    ASSERT_TRUE(merge && merge->IsPhi());
    EXPECT_EQ(merge->Destination(0).span, 2u);
}

TEST(UniqueNames, FailCleanlyWithoutMemory)
{
    constexpr uint32_t kCrowdedSeed = 3;
    const TestTools::CrowdedMerges crowded(kCrowdedSeed);
    const std::string text = TestTools::RandomFlowProgram(kCrowdedSeed, {.blocks = 6});
    // The text is made outside, so that failures strike while it is read and named, and each round
    // starts with a fresh program. The limit below makes sure that enough of them took place.
    const uint64_t failures = TestTools::ForEachAllocationFailure([&text] {
        Translated program(text);
        const ErrorCode status = program.NameUniquely();
        EXPECT_TRUE(Ok(status) || status == ErrorCode::OutOfMemory);
    });
    EXPECT_GT(failures, 50u);
}

} // namespace
} // namespace OXA
