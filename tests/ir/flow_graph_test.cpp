// Flow graphs built from translated code, and cut again after passes moved it.
#include "ir/classes/control/subroutine.h"
#include "shared/allocation_failure.h"
#include "shared/ir_program_text.h"

#include <gtest/gtest.h>
#include <set>

namespace OXA {
namespace {

using TestTools::IRProgramText;
using TestTools::ToText;

// Names what is expected in the same form.
std::string Graph(std::string_view text) { return ToText(IRProgramText(text).Graph()); }

// One piece of code together with the blocks it should be cut into. The expected text names each
// block with its successors, in the order the graph keeps them.
struct Case
{
    const char* what;
    const char* code;
    const char* blocks;
};

TEST(FlowGraph, CutsStructuredCodeIntoBlocks)
{
    // Both texts are parsed by the same reader. Without block headings the code is cut by the
    // builder; with headings such as b0 -> b1, b2 the graph is taken as written. Labels keep their
    // numbers, so the expected text has to repeat them exactly.
    const Case cases[] = {
        {"straight code is one block", R"(
            ScalarMove r1 = 1.5
            EndOfThread)",
         R"(b0
            ScalarMove r1 = 1.5
            EndOfThread)"},
        {"branch with two arms", R"(
            If = L1, L2; r9
            ScalarAdd r2 = r1, r1
            Else = L2
          L1:
            ScalarAdd r2 = r1, 3
          L2:
            EndIf = L2
            EndOfThread)",
         R"(b0 -> b1, b2
            If = L1, L2; r9
          b1 -> b2, b3
            ScalarAdd r2 = r1, r1
            Else = L2
          b2 -> b3
          L1:
            ScalarAdd r2 = r1, 3
          b3
          L2:
            EndIf = L2
            EndOfThread)"},
        {"loop with a way out", R"(
            LoopStart
          L1:
            LoopBreakConditional = L2, L3; r9
            ScalarAdd r1 = r1, 1
          L2:
            LoopEnd = L1
          L3:
            EndOfThread)",
         R"(b0 -> b1
            LoopStart
          b1 loop 1 -> b2, b4
          L1:
            LoopBreakConditional = L2, L3; r9
          b2 loop 1 -> b3
            ScalarAdd r1 = r1, 1
          b3 loop 1 -> b1
          L2:
            LoopEnd = L1
          b4
          L3:
            EndOfThread)"},
        {"labels behind a loop stand alone: the first belongs to those that leave it", R"(
            LoopStart
          L1:
            LoopBreakConditional = L2, L3; r9
            LoopEndConditional = L1; r8
          L2:
          L3:
            EndOfThread)",
         R"(b0 -> b1
            LoopStart
          b1 loop 1 -> b2, b4
          L1:
            LoopBreakConditional = L2, L3; r9
          b2 loop 1 -> b3, b1
            LoopEndConditional = L1; r8
          b3 -> b4
          L2:
          b4
          L3:
            EndOfThread)"},
        {"elsewhere they share a block", R"(
            ScalarMove r1 = 1
          L1:
          L2:
            EndOfThread)",
         R"(b0 -> b1
            ScalarMove r1 = 1
          b1
          L1:
          L2:
            EndOfThread)"},
        {"code behind an endless loop goes, but the thread's end stays", R"(
            LoopStart
          L1:
            ScalarMove r1 = 1
            LoopEnd = L1
          L2:
            LoopStart
          L3:
            ScalarMove r2 = 1
            LoopEnd = L3
          L4:
            EndOfThread)",
         R"(b0 -> b1
            LoopStart
          b1 loop 1 -> b1, b2
          L1:
            ScalarMove r1 = 1
            LoopEnd = L1
          b2
          L4:
            EndOfThread)"},
        {"so does the end of an arm, without that of a branch behind the loop", R"(
            If = L1, L2; r9
            LoopStart
          L3:
            LoopEnd = L3
          L4:
            If = L5, L5; r8
            ScalarMove r1 = 1
          L5:
            EndIf = L1
            Else = L2
          L1:
            ScalarMove r1 = 2
          L2:
            EndIf = L6
          L6:
            EndOfThread)",
         R"(b0 -> b1, b4
            If = L1, L2; r9
          b1 -> b2
            LoopStart
          b2 loop 1 -> b2, b3
          L3:
            LoopEnd = L3
          b3 -> b4, b5
          L5:
            Else = L2
          b4 -> b5
          L1:
            ScalarMove r1 = 2
          b5 -> b6
          L2:
            EndIf = L6
          b6
          L6:
            EndOfThread)"},
        {"a fence stands alone, but steps of the program's start stay together", R"(
            ScalarMove r1 = 1
            MemoryFence
            SharedMemoryStateLoad
            DenormModeKeep
            ScalarMove r2 = 1)",
         R"(b0 -> b1
            ScalarMove r1 = 1
            MemoryFence
            SharedMemoryStateLoad
            DenormModeKeep
          b1
            ScalarMove r2 = 1)"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        const IRProgramText program(c.code);
        EXPECT_TRUE(Ok(program.status));
        // The expected text is read and printed again before it is compared, so indentation does
        // not matter, but blocks, edges, loop depth and instructions do.
        EXPECT_EQ(ToText(program.Graph()), Graph(c.blocks));
    }
}

TEST(FlowGraph, FollowsChannelsWhereTheAllocatorsKnowWhoWaits)
{
    // Without a heading the blocks are: 1 the first If, 2 its break, 3 the second If, 4 the
    // continue, 5 the Else, 6 and 7 the rest of that branch, 8 the move behind the last break, 9
    // the end of the loop and 10 the end of the thread.
    const std::string code = R"(
        LoopStart
      L1:
        If = L2, L3; r9
        ScalarMove r1 = 1
        LoopBreak = L2, L5
      L2:
      L3:
        EndIf = L4
        If = L6, L7; r8
        LoopContinue = L6, L4
        Else = L7
      L6:
        ScalarMove r1 = 2
      L7:
        EndIf = L4
        LoopBreak = L4, L5
        ScalarMove r1 = 3
      L4:
        LoopEnd = L1
      L5:
        EndOfThread)";
    // Writes the edges in block order, each followed by a space, so the expected strings end in
    // one too.
    const auto edgesOf = [](const IRProgramText& program) {
        std::string edges;
        for (const CBasicBlock& block : program.Graph().Blocks())
            for (const CBasicBlock* successor : block.successors)
                edges += std::to_string(block.number) + "-" + std::to_string(successor->number) + " ";
        return edges;
    };
    // Jumps keep an edge to the code right behind them: the break in block 2 leads to 3 as well as
    // to 10, and the Else in block 5 to 6 as well as to 7.
    EXPECT_EQ(edgesOf(IRProgramText(code)),
              "0-1 1-2 1-3 2-3 2-10 3-4 3-6 4-5 4-9 5-6 5-7 6-7 7-8 7-10 8-9 9-1 ");
    // In linked form block 2 leads only out of the loop and the Else only past its arm. The move
    // behind the last break is gone, so the end of the loop becomes block 8 and the end of the
    // thread block 9.
    EXPECT_EQ(edgesOf(IRProgramText("linked" + code)), "0-1 1-2 1-3 2-9 3-4 3-6 4-5 4-8 5-7 6-7 7-9 8-1 ")
        << "nobody runs what stands behind the last break";
    // Block 2, behind the break, stays here because it is the only way to the LoopEnd in block 3.
    // Without edge 1-2 the loop would have no end in the graph.
    EXPECT_EQ(edgesOf(IRProgramText(R"(linked
        LoopStart
      L1:
        LoopBreak = L4, L5
        ScalarMove r1 = 3
      L4:
        LoopEnd = L1
      L5:
        EndOfThread)")),
              "0-1 1-2 1-4 2-3 3-1 ")
        << "the end of a loop is there though only a jump leads to it";
    // The loop runs once, so its conditional end in block 4 leads on to 5 and has no edge back to
    // 1. Block 4 itself is kept by edge 3-4, although the break in front of it names only L5.
    EXPECT_EQ(edgesOf(IRProgramText(R"(linked
        LoopStart {single pass}
      L1:
        If = L2, L3; r9
        LoopBreak = L2, L5
      L2:
      L3:
        EndIf = L5
        LoopBreak = L5, L5
      L4:
        LoopEndConditional = L1; r8
      L5:
        EndOfThread)")),
              "0-1 1-2 1-3 2-5 3-4 3-5 4-5 ")
        << "also where all jumps lead past it";
}

TEST(FlowGraph, RefusesCodeThatDoesNotNest)
{
    // An Else, an EndIf and a LoopEnd that nothing opened, and an If whose label never comes. Each
    // has to be reported as a failure through the status.
    for (const char* code : {"Else = L1", "EndIf = L1", "LoopEnd = L1\nL1:", "If = L1; r9\nEndOfThread"}) {
        SCOPED_TRACE(code);
        EXPECT_EQ(IRProgramText(code).status, ErrorCode::Failure);
    }
}

TEST(FlowGraph, PutsCalleesWhereTheyAreCalled)
{
    // The first call may go to two methods and the second to one, so the body of subroutine 4 is
    // copied twice and that of 5 once. The copies stand right behind their call, and the call
    // leads to the first block of each.
    const IRProgramText program(R"(
        InterfaceCall = r1, 0, 0 {calls 4 5}
      L1:
        ScalarMove r2 = 2
        InterfaceCall = r1, 0, 0 {calls 4}
      L2:
        EndOfThread
      subroutine 4
        LoopStart
      L7:
        ScalarAdd r3 = r3, 1
        LoopEndConditional = L7; r9
      L8:
        InterfaceReturn = 0
      subroutine 5
        ScalarMove r3 = 5
        InterfaceReturn = 0)");
    // New labels count down from 1048575, far from those of the program. Each copy of the loop
    // takes two, one for its start and one for its exit. The copy of 4 in front of that of 5 ends
    // in a jump to L1, while the last copy at each call simply runs on into the code behind it.
    ASSERT_TRUE(Ok(program.status));
    // Each copy has labels of its own, and the last callee needs no jump back.
    EXPECT_EQ(ToText(program.Graph()), Graph(R"(
      b0 -> b1, b4
        InterfaceCall = r1, 0, 0
      b1 -> b2
        LoopStart
      b2 loop 1 -> b3, b2
      L1048575:
        ScalarAdd r3 = r3, 1
        LoopEndConditional = L1048575; r9
      b3 -> b5
      L1048574:
        InterfaceReturn = L1
      b4 -> b5
        ScalarMove r3 = 5
      b5 -> b6
      L1:
        ScalarMove r2 = 2
        InterfaceCall = r1, 0, 0
      b6 -> b7
        LoopStart
      b7 loop 1 -> b8, b7
      L1048573:
        ScalarAdd r3 = r3, 1
        LoopEndConditional = L1048573; r9
      b8 -> b9
      L1048572:
      b9
      L2:
        EndOfThread)"));
    // The main program has no loop of its own, so this must come from the copied callees.
    EXPECT_TRUE(program.Graph().hasLoops);
    const auto& jumpBack = As<CIRSubroutine>(*program.Block(3).Instructions().Last());
    EXPECT_EQ(jumpBack.jumpDistance, 2u) << "the instructions of the callee behind it";

    EXPECT_EQ(IRProgramText("InterfaceCall = r1, 0, 0 {calls 4}\nL1:").status, ErrorCode::Failure)
        << "no callee";
    // The callee exists, but the call has no label behind it for the callees to return to.
    EXPECT_EQ(
        IRProgramText("InterfaceCall = r1, 0, 0 {calls 4}\nEndOfThread\nsubroutine 4\nInterfaceReturn = 0")
            .status,
        ErrorCode::Failure)
        << "nowhere to go on";
}

TEST(FlowGraph, PutsPartsOfAPixelShaderAtTheirLabels)
{
    // L3/2 marks the place where embedded part 2 goes. Both texts use L1, so the part's own label
    // has to be renamed or its branch would end at the EndIf of the main program.
    const IRProgramText program(R"(
        If = L1, L1; r9
        ScalarMove r1 = 1
      L3/2:
        ScalarMove r3 = 3
        LoopBreakConditional = L1, L1; r8
        ScalarMove r4 = 4
      L1:
        EndIf = L1
        EndOfThread
      embedded 2
        ScalarMove r2 = 20
        If = L1, L1; r7
        ScalarMove r2 = 21
      L1:
        EndIf = L1)");
    ASSERT_TRUE(Ok(program.status));
    // The inserted code joins the block around it: b1 starts with the move of the main program and
    // goes on with that of the part. Likewise b3 begins with the EndIf of the part and runs on to
    // the break behind the marked place.
    EXPECT_EQ(ToText(program.Graph()), Graph(R"(
      b0 -> b1, b5
        If = L1, L1; r9
      b1 -> b2, b3
        ScalarMove r1 = 1
        ScalarMove r2 = 20
        If = L1048575, L1048575; r7
      b2 -> b3
        ScalarMove r2 = 21
      b3 -> b4, b5
      L1048575:
        EndIf = L1048575
        ScalarMove r3 = 3
        LoopBreakConditional = L1, L1; r8
      b4 -> b5
        ScalarMove r4 = 4
      b5
      L1:
        EndIf = L1
        EndOfThread)"));
    EXPECT_EQ(IRProgramText("EndOfThread\nembedded 1\nScalarMove r1 = 1").status, ErrorCode::Failure)
        << "no label";
}

TEST(FlowGraph, LeadsSubroutinesBackToTheirCallers)
{
    // Both calls lead only to the subroutine and not to the code behind them. The way back is the
    // edge from the return in b4 to b1 and b2, one for each call.
    const IRProgramText program(R"(
        SubroutineCall = L5
        ScalarMove r1 = 1
        SubroutineCall = L5
        EndOfThread
      L5:
        SubroutineEntry = L5
        ScalarMove r2 = 2
        SubroutineReturn)");
    ASSERT_TRUE(Ok(program.status));
    EXPECT_EQ(ToText(program.Graph()), Graph(R"(
      b0 -> b3
        SubroutineCall = L5
      b1 -> b3
        ScalarMove r1 = 1
        SubroutineCall = L5
      b2
        EndOfThread
      b3 -> b4
      L5:
        SubroutineEntry = L5
      b4 -> b1, b2
        ScalarMove r2 = 2
        SubroutineReturn)"));
    // The exit is the block that ends the thread, although the blocks of the subroutine come after
    // it.
    EXPECT_EQ(program.Graph().exit, &program.Block(2));
}

TEST(FlowGraph, CutsBlocksAgainWherePassesJoinedCode)
{
    // All the constructs stand in b0 under one heading, as if passes had merged them. Splitting
    // has to find the branch, the loop and the labels again, and must leave b1 as the last block.
    const IRProgramText program(R"(
      b0 -> b1
        ScalarMove r1 = 1
        If = L1, L1; r9
        ScalarMove r2 = 2
      L1:
        EndIf = L1
        LoopStart
      L2:
      L3:
        ScalarMove r3 = 3
        LoopEndConditional = L2; r8
      L4:
      L5:
        ScalarMove r4 = 4
      b1
        EndOfThread)");
    // The chains are on before the split, so that the check of register 9 below sees whether they
    // still hold once instructions have changed blocks.
    ASSERT_TRUE(Ok(program.EnableChains()));
    // The trees have to be computed anew for the new blocks, and only if the split succeeded.
    ASSERT_TRUE(Ok(program.Graph().SplitBlocks()) && Ok(program.Graph().ComputeTrees()));
    // The old b1 becomes b6 and keeps its place at the end. L2 and L3 share the head of the loop,
    // while L4, right behind it, gets a block without instructions.
    EXPECT_EQ(ToText(program.Graph()), Graph(R"(
      b0 -> b1, b2
        ScalarMove r1 = 1
        If = L1, L1; r9
      b1 -> b2
        ScalarMove r2 = 2
      b2 -> b3
      L1:
        EndIf = L1
        LoopStart
      b3 loop 1 -> b4, b3
      L2:
      L3:
        ScalarMove r3 = 3
        LoopEndConditional = L2; r8
      b4 -> b5
      L4:
      b5 -> b6
      L5:
        ScalarMove r4 = 4
      b6
        EndOfThread)"));
    EXPECT_TRUE(program.Block(2).isLoopHeader);
    EXPECT_FALSE(program.Block(0).isLoopHeader);
    // The If is the only reader of r9 and stays in the first block.
    EXPECT_EQ(program->chains.OnlyUser(9)->block, &program.Block(0)) << "moved instructions keep their uses";

    // Splitting reports the same nesting errors as building does: an Else that nothing opened, and
    // an If whose label is missing.
    EXPECT_EQ(IRProgramText("b0\nElse = L1\nEndOfThread").Graph().SplitBlocks(), ErrorCode::Failure);
    EXPECT_EQ(IRProgramText("b0\nIf = L1; r9\nEndOfThread").Graph().SplitBlocks(), ErrorCode::Failure)
        << "no label";
}

TEST(FlowGraph, TellsJumpsTheNextJoin)
{
    // The first operand of each jump is 0 here and is filled in by the call below. Both jumps name
    // L7 as their second operand, yet the next place where channels join is L5.
    const char* code = R"(
        GotoConditional = 0, L7; r9
        ScalarMove r1 = 1
        Goto = 0, L7
      L5:
        GotoJoin = 0
      L7:
        GotoJoin = 0
        EndOfThread)";
    const IRProgramText program(code);
    ASSERT_TRUE(Ok(program.Graph().ResolveJoinTargets()));
    std::vector<uint32_t> targets;
    for (const CBasicBlock& block : program.Graph().Blocks())
        for (const CIRInstruction& instruction : block.Instructions())
            if (instruction.IsControlFlow())
                targets.push_back(instruction.Source(0).Immediate());
    // In order: the conditional jump and the plain one get 5, the join at L5 gets 7, and the join
    // at L7 keeps 0.
    EXPECT_EQ(targets, std::vector<uint32_t>({5, 5, 7, 0})) << "behind the last join nothing joins";
}

TEST(FlowGraph, KeepsCallsApartForOpenCL)
{
    constexpr const char* kCode = R"(
        ScalarMove r1 = 1
        FunctionCall = 0
        ScalarMove r2 = 2
        FunctionReturn = 0
        EndOfThread)";
    // Without the OpenCL heading neither the call nor the return cuts the code, so everything
    // stays in one block.
    EXPECT_EQ(IRProgramText(kCode).Graph().BlockCount(), 1u);

    // With the heading a block ends behind the call and a new one starts at the return, which
    // gives three.
    const IRProgramText program("opencl" + std::string(kCode));
    EXPECT_EQ(ToText(program.Graph()), Graph(R"(
      b0 -> b1
        ScalarMove r1 = 1
        FunctionCall = 0
      b1 -> b2
        ScalarMove r2 = 2
      b2
        FunctionReturn = 0
        EndOfThread)"));
    EXPECT_FALSE(program.Block(0).IsOutsideMarkedRegion());
    EXPECT_FALSE(program.Block(1).IsOutsideMarkedRegion()) << "behind a call";
    EXPECT_TRUE(program.Block(2).IsOutsideMarkedRegion()) << "a return ends functions, not the main program";
}

// Otherwise a chain of else-ifs would have values to merge at each of its ends.
TEST(FlowGraph, EndsManyBranchesInOneBlock)
{
    for (const uint32_t branches : {5u, 50u}) {
        std::string code;
        // Nests the branches, each jumping to a label of its own, with L100 as their common end.
        // The loop below closes them from the inside out, as nesting demands.
        for (uint32_t i = 0; i < branches; ++i)
            code += "If = L" + std::to_string(i) + ", L100; r9\n";
        code += "ScalarMove r1 = 1\n";
        for (uint32_t i = branches; i-- > 0;)
            code += "L" + std::to_string(i) + ":\nEndIf = L100\n";
        const IRProgramText program(code + "ScalarMove r2 = r1\nL100:\nEndOfThread");
        ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
        // Every If fills a block, the move another, then come the ends and the block at L100. Five
        // branches keep five ends, 5 + 1 + 5 + 1 = 12 blocks; fifty share one, 50 + 1 + 1 + 1 =
        // 53.
        const uint32_t ends = branches == 5 ? 5 : 1, blocks = branches + 1 + ends + 1;
        EXPECT_EQ(program.Graph().BlockCount(), blocks);
        // This is the last block of ends. When shared, it is reached from every If and from the
        // move, 51 ways for fifty branches. Otherwise only the end before it and the outermost If
        // lead there.
        EXPECT_EQ(program.Block(branches + ends).predecessors.Size(), ends == 1 ? branches + 1 : 2);
        // A second cut must apply the same rule, or the shared block would fall apart into one for
        // each EndIf.
        ASSERT_TRUE(Ok(program.Graph().SplitBlocks()));
        EXPECT_EQ(program.Graph().BlockCount(), blocks) << "they stay together where blocks are cut again";
    }
}

// The branches of methods lead to their ends before those around the call do.
TEST(FlowGraph, KeepsEndsOfCalleesApartFromManyAroundTheCall)
{
    // Thirty nested branches around the call are enough for their ends to share a block. Each
    // callee has five blocks: two Ifs, the move and two ends.
    constexpr uint32_t kBranches = 30, kCallees = 2, kBlocksOfCallee = 5;
    std::string code;
    // Labels start at 10, so they stay clear of L1 and L2, which the callees use.
    for (uint32_t i = 0; i < kBranches; ++i)
        code += "If = L" + std::to_string(10 + i) + ", L100; r9\n";
    code += "InterfaceCall = r1, 0, 0 {calls 4 5}\nL200:\n";
    for (uint32_t i = kBranches; i-- > 0;)
        code += "L" + std::to_string(10 + i) + ":\nEndIf = L100\n";
    code += "L100:\nEndOfThread\n";
    for (const char* callee : {"4", "5"})
        code += std::string("subroutine ") + callee + R"(
            If = L2, L2; r8
            If = L1, L2; r7
            ScalarMove r2 = 1
          L1:
            EndIf = L2
          L2:
            EndIf = L2
            InterfaceReturn = 0
)";
    const IRProgramText program(code);
    ASSERT_TRUE(Ok(program.status));
    // The blocks are collected first, because a successor may come later in the program than the
    // block that names it.
    std::set<const CBasicBlock*> blocks;
    for (const CBasicBlock& block : program.Graph().Blocks())
        blocks.insert(&block);
    for (const CBasicBlock* block : blocks)
        for (const CBasicBlock* successor : block->successors)
            EXPECT_TRUE(blocks.contains(successor))
                << "block " << block->number << " leads out of the program";
    // 30 blocks of branches, 1 for the call, 2 * 5 for the callees, then the shared ends and the
    // end of the thread, 43 in all.
    EXPECT_EQ(program.Graph().BlockCount(), kBranches + 1 + kCallees * kBlocksOfCallee + 2);
    const CBasicBlock& end = program.Block(program.Graph().BlockCount() - 2);
    // Both callees return to the shared block and each of the 30 Ifs jumps there, which makes 32.
    // The ends inside the callees must not be counted among them.
    EXPECT_EQ(end.predecessors.Size(), kCallees + kBranches);
}

// Where values meet, there is room for 65,535 of them.
TEST(FlowGraph, FewerWaysLeadToABlockThanMergesHaveRoomFor)
{
    // More branches than one merge can take, so the shared block of ends has to be divided.
    constexpr uint32_t kBranches = 70'000;
    std::string code;
    for (uint32_t i = 0; i < kBranches; ++i)
        code += "If = L" + std::to_string(10 + i) + ", L1; r9\n";
    code += "ScalarMove r1 = 1\n";
    for (uint32_t i = kBranches; i-- > 0;)
        code += "L" + std::to_string(10 + i) + ":\nEndIf = L1\n";
    const IRProgramText program(code + "L1:\nEndOfThread\n");
    ASSERT_TRUE(Ok(program.status));
    for (const CBasicBlock& block : program.Graph().Blocks())
        EXPECT_LT(block.predecessors.Size(), 0xFFFFu);
    // The Ifs, the move and the last block make 70,002, so this leaves room for no more than seven
    // blocks of ends.
    EXPECT_LT(program.Graph().BlockCount(), kBranches + 10) << "most ends share a block";
}

// Thousands of jumps to one label, and as many constructs inside each other.
TEST(FlowGraph, StaysFastOnLongPrograms)
{
    // Every construct holds a break to L3, so one label collects 10,000 jumps, while the branches
    // nest just as deep.
    constexpr uint32_t kConstructs = 10'000;
    std::string code = "LoopStart\nL1:\n";
    for (uint32_t i = 0; i < kConstructs; ++i)
        code += "If = L" + std::to_string(i + 10) + ", L2; r9\nLoopBreakConditional = L2, L3; r8\n";
    for (uint32_t i = kConstructs; i-- > 0;)
        code += "ScalarAdd r1 = r1, r2\nL" + std::to_string(i + 10) + ":\nEndIf = L2\n";
    code += "L2:\nLoopEnd = L1\nL3:\nEndOfThread";
    const IRProgramText program(code);
    ASSERT_TRUE(Ok(program.status));
    // One edge comes from each conditional break. The end of the loop jumps back without a
    // condition and adds none.
    EXPECT_EQ(program.Graph().exit->predecessors.Size(), kConstructs);

    ASSERT_TRUE(Ok(program.EnableChains()));
    // Each ScalarAdd reads r1 once, so one register has 10,000 uses, and renaming it has to update
    // them all.
    EXPECT_EQ(program->chains.CountUses(1), kConstructs);
    ASSERT_TRUE(Ok(program->chains.ReplaceRegister(1, 3)));
    ASSERT_TRUE(Ok(program.Graph().SplitBlocks()));
    // The walk has to go on from an instruction it has just removed. Removal must also take the
    // uses out of the chains; one left behind would show as a use of r3 below.
    for (CBasicBlock& block : program.Graph().Blocks())
        for (CIRInstruction& instruction : block.Instructions())
            block.RemoveInstruction(instruction);
    EXPECT_FALSE(program->chains.HasUses(3));
}

} // namespace
} // namespace OXA
