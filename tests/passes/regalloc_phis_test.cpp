// Values that meet are copied in front of that place, where an allocator could not give them one register.
#include "passes/register_allocation.h"
#include "shared/allocation_failure.h"
#include "shared/ir_interpreter.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using TestTools::Allocation;
using TestTools::Behaviour;
using TestTools::ToText;

// For merges, the program's behaviour being the same.
uint32_t CountCopies(Allocation& allocation)
{
    const std::string before = Behaviour(*allocation.program);
    allocation.Prepare();
    EXPECT_EQ(Behaviour(*allocation.program), before);
    uint32_t copies = 0;
    ForEachBlock(*allocation.program, [&copies](const CBasicBlock& block) {
        copies += static_cast<uint32_t>(
            std::ranges::count(block.Instructions(), IROpcode::RegisterMove, &CIRInstruction::opcode));
    });
    return copies;
}

TEST(IsolatedPhis, HaveCopiesWhereValuesMeet)
{
    const auto countCopies = [](const std::string& text) {
        Allocation allocation(text, false);
        return CountCopies(allocation);
    };
    const std::string branch = R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarAddS32 r2 = r1, 5
          ScalarCompareU32 ; r3 = r1, 4 {less}
          If = L1; r3
        b1 -> b2
          ScalarAddS32 r4 = r1, 50
        b2
          Phi r5 = r2, r4
          EndIf = L1
          KeepAlive = r5)";
    EXPECT_EQ(countCopies(branch), 0u);
    EXPECT_EQ(countCopies(branch + "\n KeepAlive = r2"), 1u);
    // One value for all channels shares no register with others. A constant is loaded where its copy would
    // be.
    std::string constant = branch;
    constant.replace(constant.find("ScalarAddS32 r2 = r1, 5"), 23, "ScalarMove r2 = 5 {no-mask}");
    EXPECT_EQ(countCopies(constant), 0u);
    EXPECT_EQ(countCopies(constant + "\n KeepAlive = r2"), 1u);
    // Where nobody has written the value, any will do.
    EXPECT_EQ(countCopies(R"(
        b0 -> b1, b2
          ChannelIndex r1
          DeclareRegister r2
          ScalarCompareU32 ; r3 = r1, 4 {less}
          If = L1; r3
        b1 -> b2
          ScalarAddS32 r4 = r1, 50
        b2
          Phi r5 = r2, r4
          EndIf = L1
          ScalarSelect r6 = r5, r1; r3
          KeepAlive = r2
          KeepAlive = r6)"),
              0u);

    const std::string loop = R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 0
        b1 loop 1 -> b1, b2
          Phi r3 = r2, r5
          ScalarAddS32 r4 = r3, 1
          ScalarAddS32 r5 = r1, r4
          ScalarCompareU32 ; r6 = r5, 50 {less}
          LoopEndConditional = 0; r6
        b2
          KeepAlive = )";
    EXPECT_EQ(countCopies(loop + "r5"), 0u);
    EXPECT_EQ(countCopies(loop + "r3"), 1u); // the round before

    EXPECT_EQ(countCopies(R"(
        b0 -> b1
          ScalarMove r2 = 0
        b1 loop 1 -> b1, b2
          Phi r3 = r2, r4
          ScalarAddS32 r4 = r3, 1
          ScalarCompareU32 ; r5 = r4, 50 {less}
          LoopEndConditional = 0; r5
        b2
          KeepAlive = r4)"),
              0u); // each value takes the place of the one before
}

// One copy serves all breaks of a loop that take out the same value, each right behind the other.
TEST(IsolatedPhis, CopyOnceForBreaksInARow)
{
    struct Case
    {
        uint32_t breaks;
        uint32_t changes; // of the value, in front of the first breaks
        uint32_t copies;
        bool isNeededLater = false; // the first change, beside the merge
    };
    // Among few values, the last one is computed where the merge wants it, and among many the one that comes
    // from most breaks. Otherwise the result of a merge of many has a copy, too.
    for (const Case& c : {Case{3, 0, 1}, Case{3, 1, 1}, Case{3, 2, 1}, Case{40, 1, 0}, Case{40, 2, 0},
                          Case{40, 1, 2, true}, Case{40, 2, 1, true}}) {
        SCOPED_TRACE(std::to_string(c.breaks) + " breaks, " + std::to_string(c.changes) + " changes" +
                     (c.isNeededLater ? ", needed later" : ""));
        const std::string last = std::to_string(c.breaks + 1), out = std::to_string(c.breaks + 2);
        std::string text = "b0 -> b1\n ChannelIndex r1\n ScalarMove r2 = 0\n", merged;
        uint32_t value = 3;
        for (uint32_t i = 1; i <= c.breaks; ++i) {
            const std::string flag = std::to_string(100 + i), before = std::to_string(value);
            text += "b" + std::to_string(i) + " loop 1 -> b" + std::to_string(i + 1) + ", b" + out + "\n";
            text += i == 1 ? " Label = 1\n Phi r3 = r2, r99\n" : "";
            text += i <= c.changes ? " ScalarAddS32 r" + std::to_string(++value) + " = r" + before + ", r1\n"
                                   : "";
            text += " ScalarCompareU32 ; r" + flag + " = r3, " + std::to_string(90 - i) + " {greater}\n";
            text += " LoopBreakConditional = 1, 2; r" + flag + "\n";
            merged += (i == 1 ? "r" : ", r") + std::to_string(value);
        }
        text += "b" + last + " loop 1 -> b1\n ScalarAddS32 r99 = r3, 1\n LoopEnd = 1\n";
        text += "b" + out + "\n Label = 2\n Phi r98 = " + merged + "\n KeepAlive = r98\n" +
                (c.isNeededLater ? " KeepAlive = r4\n" : "");
        Allocation allocation(text, false);
        EXPECT_EQ(CountCopies(allocation), c.copies);
    }
}

// The last of many branches within one another leaves what its condition found: they share a copy. Of all
// ways to the place where they end together, the one through that branch comes first, as in every program.
TEST(IsolatedPhis, CopyOnceForTheLastOfManyBranches)
{
    constexpr uint32_t kBranches = 20;
    const std::string end = "b" + std::to_string(kBranches + 1);
    std::string text, merged;
    for (uint32_t i = 0; i < kBranches; ++i) {
        const std::string value = std::to_string(10 + i), flag = std::to_string(100 + i);
        text += "b" + std::to_string(i) + " -> b" + std::to_string(i + 1) + ", " + end + "\n";
        text += i == 0 ? " ChannelIndex r1\n" : "";
        text += " ScalarAddS32 r" + value + " = r1, " + value + "\n ScalarCompareU32 ; r" + flag + " = r1, " +
                std::to_string(90 - i) + " {less}\n If = 1; r" + flag + "\n";
        merged += ", r" + value;
    }
    text += "b" + std::to_string(kBranches) + " -> " + end + "\n ScalarAddS32 r2 = r1, 1\n KeepAlive = r2\n";
    text += end + "\n Phi r3 = r" + std::to_string(10 + kBranches - 1) + merged + "\n";
    for (uint32_t i = 0; i < kBranches; ++i)
        text += " EndIf = 1\n";
    Allocation allocation(text + " KeepAlive = r3\n", false);
    CBasicBlock& last = *allocation.program->functions[0]->flowGraph->Blocks().Last();
    for (CBasicBlock& block : allocation.program->functions[0]->flowGraph->Blocks())
        if (block.number < kBranches) {
            ASSERT_TRUE(Ok(CFlowGraph::Disconnect(block, last)));
            ASSERT_TRUE(Ok(CFlowGraph::Connect(block, last)));
        }
    EXPECT_EQ(CountCopies(allocation), kBranches + 1) << "with that of the result";
}

// Their registers change whatever channels run, so that they keep their copies where some wait.
TEST(IsolatedPhis, KeepValuesOfTheThreadForWhoWaits)
{
    for (const int32_t level : {kUniform, kVarying}) {
        Allocation allocation(R"(
            b0 -> b1
              ChannelIndex r1
              ScalarAnd r2 = r1, r1[0]
            b1 loop 1 -> b2, b4
              Label = 0
              Phi r3 = r2, r4
              ScalarCompareU32 ; r5 = r3, 50 {greater}
              LoopBreakConditional = 1, 2; r5
            b2 loop 1 -> b3
              ScalarAddS32 r4 = r3, 1
            b3 loop 1 -> b1
              Label = 1
              LoopEnd = 0
            b4
              Label = 2
              KeepAlive = r3)",
                              false);
        ForEachBlock(*allocation.program, [level](CBasicBlock& block) {
            block.controlLevel = level;
            for (CIRInstruction& ir : block.Instructions())
                if (ir.kind == IRKind::ScalarAlu || ir.IsPhi()) {
                    ir.noMask = true;
                    ir.narrowingClass = kNarrowedToOneRun;
                }
        });
        EXPECT_EQ(CountCopies(allocation), level == kUniform ? 0u : 3u);
    }
}

// The copies for the next round stand in the branches, so that the merge behind them has no reader left.
TEST(IsolatedPhis, GoWithTheirLastReader)
{
    Allocation allocation(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 0
        b1 loop 1 -> b2, b3
          Phi r3 = r2, r8
          ScalarAddS32 r4 = r3, 1
          ScalarCompareU32 ; r5 = r1, 2 {less}
          ScalarCompareU32 ; r6 = r4, 50 {less}
          If = L1; r5
        b2 loop 1 -> b3
          ScalarAddS32 r7 = r4, 5
        b3 loop 1 -> b1, b4
          Phi r8 = r4, r7
          EndIf = L1
          LoopEndConditional = 0; r6
        b4
          KeepAlive = r3)",
                          false);
    const std::string before = Behaviour(*allocation.program);
    allocation.Prepare();
    ASSERT_TRUE(Ok(FindLifetimes(*allocation.program, {.count = allocation.context->registers.Bound()})));
    EXPECT_THAT(ToText(allocation.program.Graph()), testing::Not(testing::HasSubstr("r8 ")));
    EXPECT_EQ(Behaviour(*allocation.program), before);
}

// So many merges that what is known of them grows on the way.
TEST(IsolatedPhis, FailCleanlyWithoutMemory)
{
    std::string phis, rest, readers;
    for (uint32_t i = 10; i < 90; ++i) {
        const std::string merged = "r" + std::to_string(i), next = "r" + std::to_string(100 + i);
        phis += "Phi " + merged + " = r1, " + next + "\n";
        rest += "ScalarAddS32 " + next + " = " + merged + ", 1\n";
        readers += "KeepAlive = " + next + "\n";
    }
    const std::string text = "b0 -> b1\n ChannelIndex r1\n b1 loop 1 -> b1, b2\n" + phis + rest +
                             "ScalarCompareU32 ; r7 = r110, 9 {less}\n LoopEndConditional = 0; r7\n"
                             "b2\n" +
                             readers;
    bool happened = true;
    for (uint64_t allowed = 0; happened && !HasFailure(); ++allowed) {
        Allocation allocation(text, false);
        allocation.Analyze();
        const TestTools::FailAllocation failure(allowed);
        const ErrorCode status = RunPass<CIsolatePhisPass>(*allocation.program, 128u);
        happened = failure.Happened();
        EXPECT_EQ(status, happened ? ErrorCode::OutOfMemory : ErrorCode::Success) << "allocation " << allowed;
    }
}

} // namespace
} // namespace OXA
