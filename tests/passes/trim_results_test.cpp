// Results that nobody reads.
#include "passes/late/trim_results.h"
#include "shared/ir_program_text.h"
#include "shared/plain_instruction.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using TestTools::IRProgramText;
using TestTools::PlainInstruction;

// A read of four channels in front of a program that splits them.
std::string TrimRead(const char* text, uint32_t width, uint8_t& channels)
{
    const IRProgramText program(text);
    CBasicBlock& block = *program.Graph().entry;
    auto read =
        MakePooled<PlainInstruction>(program->pool, program->home, IROpcode::SurfaceReadResource, width);
    EXPECT_TRUE(read && Ok(read->InitOperands({.sources = 1, .destinations = 1})));
    read->Source(0).reg = 1;
    read->Source(0).span = 1;
    read->Destination(0).reg = 10;
    read->Destination(0).span = static_cast<uint8_t>(width / 2);
    read->resultChannels = 15;
    EXPECT_TRUE(Ok(block.InsertInstructionBefore(block.Instructions().First(), read)));
    EXPECT_TRUE(Ok(program.EnableChains()));
    EXPECT_TRUE(Ok(RunPass<CTrimResultsPass>(*program, true)));
    channels = read->resultChannels;
    return TestTools::ToText(program.Graph());
}

TEST(TrimResults, ReadsFewerChannels)
{
    struct Case
    {
        const char* what;
        const char* program;
        uint32_t width;
        uint8_t channels;
        const char* expected;
    };
    const Case cases[] = {
        {"two of them", "RegisterSplit r2, r3, r4, r5 = r10..13 \n KeepAlive = r3 \n KeepAlive = r5", 8,
         0b1010, "SurfaceReadResource(8) r10..11 = r1\n  RegisterSplit(8) -, r3, -, r5 = r10..11\n"},
        {"one, which needs no split", "RegisterSplit r2, r3, r4, r5 = r10..13 \n KeepAlive = r4", 8, 0b0100,
         "SurfaceReadResource(8) r4 = r1\n  KeepAlive(8) = r4"},
        {"one of 16 channels",
         "RegisterSplit(16) r2..3, r4..5, r6..7, r8..9 = r10..17 \n KeepAlive(16) = r6..7", 16, 0b0100,
         "SurfaceReadResource(16) r10..11 = r1\n  RegisterSplit(16) -, -, r6..7, - = r10..11\n"},
        {"all", "RegisterSplit r2, r3, r4, r5 = r10..13 \n KeepAlive = r10..13", 8, 0b1111, "r10..13 = r1"},
        {"none", "RegisterSplit r2, r3, r4, r5 = r10..13 \n KeepAlive = r1", 8, 0b1111, "b0\n  KeepAlive"},
    };
    for (const Case& c : cases) {
        uint8_t channels = 0;
        EXPECT_THAT(TrimRead(c.program, c.width, channels), HasSubstr(c.expected)) << c.what;
        EXPECT_EQ(channels, c.channels) << c.what;
    }
}

TEST(TrimResults, DropsHalvesAndCarriesThatNobodyReads)
{
    struct Case
    {
        const char* program;
        uint32_t reg;
        bool stays;
    };
    const Case cases[] = {
        {"ScalarAddCarryToFlag r3; r9 = r1, r2 \n KeepAlive = r3", 9, false},
        {"ScalarAddCarryToFlag r3; r9 = r1, r2 \n FlagToInteger r4 = ; r9 \n KeepAlive = r4", 9, true},
        {"ScalarMultiplyWideU32 r3, r4 = r1, r2 \n KeepAlive = r4", 3, false},
        {"ScalarMultiplyWideU32 r3, r4 = r1, r2 \n KeepAlive = r3", 3, true},
        {"ScalarMultiplyAddU32 r3, r4 = r1, 70000, r2 \n KeepAlive = r3", 4, true},
        {"ScalarMultiplyAddU32 r3, r4 = r1, 7000, r2 \n KeepAlive = r3", 4, false},
    };
    for (const Case& c : cases) {
        const IRProgramText program(c.program);
        EXPECT_TRUE(Ok(program.EnableChains()));
        EXPECT_TRUE(Ok(RunPass<CTrimResultsPass>(*program, false)));
        EXPECT_EQ(program->chains.Definition(c.reg) != nullptr, c.stays) << c.program;
    }
}

} // namespace
} // namespace OXA
