// Results that nobody reads.
#include "passes/late/trim_results.h"

#include "ir/classes/factories.h"
#include "ir/classes/message/sampling.h"
#include "ir/program/translation_context.h"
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
    // The text reads r10 onwards without defining it. The read that does so is put in front before
    // the chains are made, so that they connect it with the split.
    const IRProgramText program(text);
    CBasicBlock& block = *program.Graph().entry;
    auto read =
        MakePooled<PlainInstruction>(program->pool, program->home, IROpcode::SurfaceReadResource, width);
    EXPECT_TRUE(read && Ok(read->InitOperands({.sources = 1, .destinations = 1})));
    read->Source(0).reg = 1;
    read->Source(0).span = 1;
    read->Destination(0).reg = 10;
    // Four components of width / 8 registers each: r10..13 for 8 channels and r10..17 for 16.
    read->Destination(0).span = static_cast<uint8_t>(width / 2);
    read->resultChannels = 15;
    EXPECT_TRUE(Ok(block.InsertInstructionBefore(block.Instructions().First(), read)));
    EXPECT_TRUE(Ok(program.EnableChains()));
    EXPECT_TRUE(Ok(RunPass<CTrimResultsPass>(*program, TrimRound::First)));
    // Also asked where the pass has taken the read out of its block; the mask is then still the
    // full one.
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
    // Bit 0 of the mask is the first component, so readers of r3 and r5 give 0b1010. What is left
    // moves together into r10..11, and the split keeps its four places with a dash for each that
    // is missing. A single component of 8 channels goes straight to r4, while one of 16 keeps its
    // split. A reader of r10..13 as a whole keeps all four, even if nobody reads the results of
    // the split.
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
    // The number is that of the result to look for, and a flag is found in the same way. With
    // {precise} r4 stays although nobody reads it. The last two differ only in the factor: 70000
    // doesn't fit into 16 bits and keeps the second result, 7000 fits and loses it.
    const Case cases[] = {
        {"ScalarAddCarryToFlag r3; r9 = r1, r2 \n KeepAlive = r3", 9, false},
        {"ScalarAddCarryToFlag r3; r9 = r1, r2 \n FlagToInteger r4 = ; r9 \n KeepAlive = r4", 9, true},
        {"ScalarMultiplyWideU32 r3, r4 = r1, r2 \n KeepAlive = r4", 3, false},
        {"ScalarMultiplyWideU32 r3, r4 = r1, r2 \n KeepAlive = r3", 3, true},
        {"ScalarMultiplyWideU32 r3, r4 = r1, r2 {precise} \n KeepAlive = r1", 4, true},
        {"ScalarMultiplyAddU32 r3, r4 = r1, 70000, r2 \n KeepAlive = r3", 4, true},
        {"ScalarMultiplyAddU32 r3, r4 = r1, 7000, r2 \n KeepAlive = r3", 4, false},
    };
    for (const Case& c : cases) {
        const IRProgramText program(c.program);
        EXPECT_TRUE(Ok(program.EnableChains()));
        EXPECT_TRUE(Ok(RunPass<CTrimResultsPass>(*program, TrimRound::Second)));
        EXPECT_EQ(program->chains.Definition(c.reg) != nullptr, c.stays) << c.program;
    }
}

// A header pays for one or two components. FamD returns the first ones without.
TEST(TrimResults, SamplesReturnWhatIsRead)
{
    using enum RenderCoreFamily;
    // The hardware comes last and has a default, so only the cases that depend on it name it.
    struct Case
    {
        const char* what;
        const char* read;
        RenderCoreFamily family;
        uint32_t width;
        const char* expected;
        SHardwareFlags hardware = {};
    };
    SHardwareFlags whole;
    whole.workarounds.Set(Workaround::KeepsMaskedSampleChannels);
    SHardwareFlags first;
    // The features are a mask of bits, with the enumerator as the position.
    first.adapterFeatures = 1u << static_cast<uint32_t>(AdapterFeature::FirstVariant);
    // Where a header is used, it appears as the third source r1, and the second result grows from
    // r20..21 to r20..22. Three components get no header: FamC still returns four, while FamD can
    // stop after r10..12 because they are the first ones. FamB returns four for 8 channels but can
    // leave some out for 16, unless the chip is a first variant.
    const Case cases[] = {
        {"one", "r4", FamC, 8, "Sample(8) r4, r20..22 = r6, r7, r1\n  KeepAlive"},
        {"two", "r3 \n KeepAlive = r4", FamC, 8,
         "Sample(8) r10..11, r20..22 = r6, r7, r1\n  RegisterSplit(8) -, r3, r4, - = r10..11"},
        {"three", "r2 \n KeepAlive = r3 \n KeepAlive = r4", FamC, 8, "Sample(8) r10..13, r20..21 = r6, r7\n"},
        {"three, the first ones", "r2 \n KeepAlive = r3 \n KeepAlive = r4", FamD, 8,
         "Sample(8) r10..12, r20..21 = r6, r7\n"},
        {"one, on a chip that always returns four", "r4", FamB, 8, "Sample(8) r10..13, r20..21 = r6, r7\n"},
        {"or has to", "r4", FamC, 8, "Sample(8) r10..13, r20..21 = r6, r7\n", whole},
        {"one, of sixteen pixels", "r4", FamB, 16, "Sample(16) r4, r20..22 = r6, r7, r1\n"},
        {"but not on a first variant", "r4", FamB, 16, "Sample(16) r10..13, r20..21 = r6, r7\n", first},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        // The case continues the last line, so it starts with a register and may add more readers
        // after it.
        const std::string text = "RegisterSplit r2, r3, r4, r5 = r10..13 \n KeepAlive = ";
        const IRProgramText program(text + c.read, c.family, c.hardware);
        CTranslationContext context{{}, 1};
        context.Attach(program->home, program->declarations);
        ErrorCode status = ErrorCode::Success;
        // Makes r1 the thread header, which is where the r1 in the expected texts comes from.
        context.DeclareSpecialRegister(status, {PayloadKind::ThreadHeader}, 1);
        const Sampling sampling;
        const RefPtr<CIRInstruction> sample = CreateInstruction(program->home, IROpcode::Sample, c.width,
                                                                {.registers = 1, .sampling = &sampling});
        ASSERT_TRUE(sample);
        // r6 and r7 are the operands, r10 begins the four components, and r20 begins the second
        // result.
        sample->Source(0).reg = 6;
        sample->Source(1).reg = 7;
        sample->Destination(0).reg = 10;
        sample->Destination(1).reg = 20;
        CBasicBlock& block = *program.Graph().entry;
        // Before the chains are made, for the same reason as in TrimRead: otherwise r10 would have
        // a reader but no definition.
        ASSERT_TRUE(Ok(block.InsertInstructionBefore(block.Instructions().First(), sample)));
        ASSERT_TRUE(Ok(program.EnableChains()));
        EXPECT_TRUE(Ok(RunPass<CTrimResultsPass>(*program, TrimRound::Last)));
        EXPECT_THAT(TestTools::ToText(program.Graph()), HasSubstr(c.expected));
    }
}

} // namespace
} // namespace OXA
