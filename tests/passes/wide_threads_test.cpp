// What speaks against threads of 32 lanes.
#include "passes/analysis/wide_threads.h"

#include "shared/program_of_path.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using enum CompileOption;

constexpr uint32_t kBudget = 100;

bool IsRejected(const std::string& text, CompileOption option, uint32_t pressure = 10,
                int32_t levelInLoop = kUniform, uint8_t narrowing = 0)
{
    const TestTools::ProgramOfPath program(text, false, RenderCoreFamily::FamC);
    EXPECT_TRUE(Ok(program.status));
    for (CBasicBlock& block : program.Graph().Blocks())
        block.controlLevel = block.depths.loop != 0 ? levelInLoop : kUniform;
    for (CBasicBlock& block : program.Graph().Blocks())
        for (CIRInstruction& ir : block.Instructions())
            ir.narrowingClass = narrowing;
    EXPECT_FALSE(IsBetterNarrow(*program, pressure, kBudget)); // nobody asks
    program->options[option] = 1;
    return IsBetterNarrow(*program, pressure, kBudget);
}

std::string Repeat(const std::string& line, uint32_t count)
{
    std::string text;
    for (uint32_t i = 0; i < count; ++i)
        text += line + "\n";
    return text;
}

// A loop of one block, so deep.
std::string InLoop(uint32_t depth, const std::string& body)
{
    return "b0 -> b1 \n ChannelIndex r1 \n b1 loop " + std::to_string(depth) + " -> b1, b2 \n" + body +
           "b2 \n KeepAlive = r1 \n";
}

TEST(WideThreads, NeedRoom)
{
    const char* const program = "ChannelIndex r1 \n KeepAlive = r1";
    EXPECT_FALSE(IsRejected(program, RejectPressure, 75));
    EXPECT_TRUE(IsRejected(program, RejectPressure, 76));
}

TEST(WideThreads, SampleLittleInLoops)
{
    const std::string sample = "Sample r9..12 = r1";
    EXPECT_FALSE(IsRejected(Repeat(sample, 32), RejectManyClusters));
    EXPECT_TRUE(IsRejected(Repeat(sample, 33), RejectManyClusters));
    EXPECT_FALSE(IsRejected(InLoop(7, Repeat(sample, 2)), RejectManyClusters)); // as in four loops
    EXPECT_TRUE(IsRejected(InLoop(7, Repeat(sample, 3)), RejectManyClusters));
}

TEST(WideThreads, DoLittleAtATime)
{
    const std::string work = "ScalarXor r2 = r1, 3";
    EXPECT_TRUE(IsRejected(Repeat(work, 65), RejectDenseBlocks));
    EXPECT_FALSE(IsRejected(Repeat(work, 64), RejectDenseBlocks));
    // Light loops make up for dense code around them.
    EXPECT_FALSE(IsRejected(InLoop(3, Repeat(work, 5)) + Repeat(work, 100), RejectDenseBlocks));
    EXPECT_TRUE(IsRejected(InLoop(3, Repeat(work, 12)) + Repeat(work, 100), RejectDenseBlocks));
}

// But for reads, of which few are worth it.
TEST(WideThreads, ComputeSharedValuesSoon)
{
    const auto isRejected = [](const std::string& text) {
        return IsRejected(text, RejectDenseBlocks, 10, kUniform, kNarrowedToOneRun);
    };
    const std::string work = "ScalarXor r2 = r1, 3", wide = "ScalarXor64 r2..3 = r4..5, r6..7",
                      read = "MemoryReadElementLowered r8, r9 = 5, r1",
                      wideRead = "MemoryReadElementAddress64 r8, r9 = 5, r6..7";
    EXPECT_FALSE(isRejected(Repeat(work, 129)));
    EXPECT_TRUE(isRejected(Repeat(work, 130)));
    EXPECT_FALSE(isRejected(Repeat(wide, 259)));
    EXPECT_TRUE(isRejected(Repeat(wide, 260)));
    EXPECT_TRUE(isRejected(Repeat(work, 130) + Repeat(read, 4)));
    EXPECT_FALSE(isRejected(Repeat(work, 130) + Repeat(read, 5)));
    EXPECT_TRUE(isRejected(Repeat(work, 130) + Repeat(wideRead, 2)));
    EXPECT_FALSE(isRejected(Repeat(work, 130) + Repeat(wideRead, 3)));
}

// What leaves a block for a merge is work, too.
TEST(WideThreads, HandValuesOn)
{
    const auto branch = [](uint32_t instructions) {
        return "b0 -> b1, b2 \n ChannelIndex r1 \n ScalarCompareU32 ; r3 = r1, 4 {less} \n If = L1; r3 \n"
               "b1 -> b2 \n" +
               Repeat("ScalarXor r2 = r1, 3", instructions) + "b2 \n Phi r5 = r1, r2 \n EndIf = L1 \n";
    };
    // Each predecessor has one, and two instructions stand in front of the branch.
    EXPECT_FALSE(IsRejected(branch(60), RejectDenseBlocks));
    EXPECT_TRUE(IsRejected(branch(61), RejectDenseBlocks));
}

TEST(WideThreads, LeaveLoopsTogether)
{
    const std::string loop = InLoop(1, "ScalarXor r2 = r1, 3 \n");
    EXPECT_FALSE(IsRejected(loop, RejectCostlyLoops));
    EXPECT_TRUE(IsRejected(loop, RejectCostlyLoops, 10, kVarying));
}

} // namespace
} // namespace OXA
