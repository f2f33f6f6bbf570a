// What is the same for all channels is computed once, and nobody sees a difference.
#include "passes/analysis/uniform_values.h"
#include "passes/transform/narrow_execution.h"
#include "shared/processor_time.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using TestTools::ProgramOfPath;

// Checks that narrowing computes values equal in all channels once, by running uniform-value
// analysis and then the transformation on the same program. A failing analysis ends it there, and
// its error code is what the caller gets. One table compares printed programs, while random
// programs are interpreted before and after and must do the same. The remaining tests hold the
// time for a constant with thousands of readers to a bound, and let allocations fail one after the
// other.
ErrorCode Narrow(CIRProgram& program)
{
    const ErrorCode status = RunPass<CUniformValuesPass>(program, true);
    return Ok(status) ? RunPass<CNarrowExecutionPass>(program) : status;
}

// One program and the text it must become. A null narrow says that the pass must leave the program
// alone; its text is then searched for in the output, so it has to be written as the printer
// writes it, with types and hexadecimal constants.
struct Case
{
    const char* what;
    const char* program;
    const char* narrow;
};

// Of sixteen channels. r1 is another one in each.
const Case kCases[] = {
    {"whoever can reads the one value",
     R"(ScalarMultiply(16) r3..4:f32 = r1[2], r1[3]
        ScalarAdd(16) r5..6:f32 = -r3..4, r1..2
        KeepAlive(16) = r5..6)",
     R"(ScalarMultiply(8) r3:f32 = r1[2], r1[3] {no-mask}
        ScalarAdd(16) r5..6:f32 = -r3[0], r1..2
        KeepAlive(16) = r5..6)"},
    {"one after the other",
     R"(ScalarAddS32(16) r3..4 = r1[2], 7
        ScalarAddS32(16) r5..6 = r3..4, r1[9]
        ScalarXor(16) r7..8 = r1..2, r5..6
        KeepAlive(16) = r7..8)",
     R"(ScalarAddS32(8) r3:s32 = r1[2], 0x7 {no-mask}
        ScalarAddS32(8) r5:s32 = r3, r1[9] {no-mask}
        ScalarXor(16) r7..8:b32 = r1..2, r5[0]
        KeepAlive(16) = r7..8)"},
    {"constants of 16 bits",
     R"(ScalarMove(16) r3..4:f32/word = 0.5
        ScalarAdd(16) r5..6:f32 = r1..2, r3..4/word
        KeepAlive(16) = r5..6)",
     R"(ScalarMove(8) r3:f32/word = 0x3f000000 {no-mask}
        ScalarAdd(16) r5..6:f32 = r1..2, r3[0]/word
        KeepAlive(16) = r5..6)"},
    {"64 bits for who reads those",
     R"(ScalarLoadImmediate64(16) r3..6:u64 = 7, 9
        ScalarU32ToU64(16) r7..10:u64 = r1..2
        ScalarAddU64(16) r11..14:u64 = r3..6, r7..10
        KeepAlive(16) = r11..14)",
     R"(ScalarLoadImmediate64(8) r3..4:u64 = 0x7, 0x9 {no-mask}
        ScalarU32ToU64(16) r7..10:u64 = r1..2
        ScalarAddU64(16) r11..14:u64 = r3[0], r7..10
        KeepAlive(16) = r11..14)"},
    {"64 bits for who reads one of those, and for who copies them all",
     R"(ScalarLoadImmediate64(16) r3..6:u64 = 7, 9
        ScalarU32ToU64(16) r7..10:u64 = r1[2]
        ScalarAddU64(16) r11..14:u64 = r3..6, r7..10
        ScalarU32ToU64(16) r15..18:u64 = r1..2
        ScalarAddU64(16) r19..22:u64 = r11..14, r15..18
        RegisterSplit(16) r23..24, r25..26 = r3..6
        ScalarOr(16) r27..28 = r23..24, r25..26
        KeepAlive(16) = r19..22
        KeepAlive(16) = r27..28)",
     R"(ScalarLoadImmediate64(8) r3..4:u64 = 0x7, 0x9 {no-mask}
        ScalarU32ToU64(16) r7..10:u64 = r1[2]
        ScalarAddU64(16) r11..14:u64 = r3[0], r7..10
        ScalarU32ToU64(16) r15..18:u64 = r1..2
        ScalarAddU64(16) r19..22:u64 = r11..14, r15..18
        RegisterSplit(8) r23, r25 = r3..4 {no-mask}
        ScalarOr(8) r27:b32 = r23, r25 {no-mask}
        KeepAlive(16) = r19..22
        KeepAlive(16) = r27[0])"},
    {"not 64 bits for who reads them whole",
     R"(ScalarLoadImmediate64(16) r3..6:u64 = 0x7, 0x9
        ScalarU32ToU64(16) r7..10:u64 = r1..2
        ScalarAddU64(16) r11..14:u64 = r3..6, r7..10
        RegisterJoin(16) r15..20:b32 = r3..6, r1..2
        KeepAlive(16) = r11..14
        KeepAlive(16) = r15..20)",
     nullptr},
    {"not for who reads them whole",
     R"(ScalarMove(16) r3..4:f32/word = 0x3f000000
        RegisterJoin(16) r5..8:b32 = r3..4/word, r1..2
        KeepAlive(16) = r5..6)",
     nullptr},
    {"what is wanted for each channel alone stays wide",
     R"(ScalarAddS32(16) r3..4:s32 = r1[2], 0x7
        RegisterJoin(16) r5..8:b32 = r3..4, r1..2
        KeepAlive(16) = r5..6)",
     nullptr},
    {"who wants it for each channel gets a copy where others read one",
     R"(ScalarAddS32(16) r3..4 = r1[2], 7
        ScalarAddS32(16) r5..6 = r3..4, 1
        RegisterJoin(16) r7..10 = r3..4, r1..2
        ScalarXor(16) r11..12 = r1..2, r5..6
        KeepAlive(16) = r7..8
        KeepAlive(16) = r11..12)",
     R"(ScalarAddS32(8) r3:s32 = r1[2], 0x7 {no-mask}
        ScalarMove(16) r12..13:u32 = r3[0]
        ScalarAddS32(8) r5:s32 = r3, 0x1 {no-mask}
        RegisterJoin(16) r7..10 = r12..13, r1..2
        ScalarXor(16) r11..12:b32 = r1..2, r5[0]
        KeepAlive(16) = r7..8
        KeepAlive(16) = r11..12)"},
};

// Only spaces go, line breaks stay. So indentation doesn't count, but instructions must still
// follow each other line by line.
std::string LinesOf(std::string text)
{
    std::erase(text, ' ');
    return text;
}

TEST(NarrowExecution, ComputesOneValueForAllChannels)
{
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.what);
        // Defines the pair r1..2 that each case reads, as r1..2 for each channel's own value or as
        // r1[2] for one element that is the same for all.
        const std::string start = "ChannelIndex(16) r1..2\n";
        const ProgramOfPath program(start + c.program, false, RenderCoreFamily::FamC);
        ASSERT_TRUE(Ok(program.status) && Ok(Narrow(*program)));
        // What is searched for is a piece of the output, since the line that defines r1..2 comes
        // before it.
        EXPECT_THAT(LinesOf(TestTools::ToText(program.Graph())),
                    HasSubstr(LinesOf(c.narrow ? c.narrow : c.program)));
        TestTools::ExpectTrueChains(*program);
    }
}

// Random programs may take the element of a channel that is elsewhere and never wrote it, or left the loop
// that goes on writing the others. What they do then depends on what was in the register before.
bool ReadsUnwritten(const CIRProgram& program, uint32_t channels, const std::string& behaviour)
{
    // Masks may hide some of the bits.
    return std::ranges::any_of(std::array{0xA5A5A5A5u, 0x5A5A5A5Au}, [&](uint32_t value) {
        // Put into each register that the program writes before it runs. The two values are
        // complements, so a bit that is set in one run is clear in the other, and a read of
        // something unwritten shows up in at least one of them unless it has no effect.
        TestTools::IRInterpreter::Register stale;
        stale.fill(value);
        TestTools::IRInterpreter interpreter(program, channels);
        interpreter.valueElsewhere = value;
        // Since try_emplace adds only what is missing, a register that the interpreter already
        // holds keeps its value.
        ForEachBlock(program, [&](const CBasicBlock& block) {
            for (const CIRInstruction& ir : block.Instructions())
                for (const SIRDestination& destination : ir.Destinations())
                    interpreter.registers.try_emplace(destination.reg, stale);
        });
        // Any difference from the given behaviour means that stale contents matter. That behaviour
        // must come from the same program with the same number of channels.
        return interpreter.Run() != behaviour;
    });
}

// Draws the shape of each program from its seed. Seed 45, for example, is odd and so runs on
// sixteen channels, has length 55, has broadcasts and predicates as 45 divides by 3 and by 5, and
// no wide values as 45 % 4 is 1.
TEST(NarrowExecution, KeepsWhatRandomProgramsDo)
{
    uint32_t narrow = 0;
    for (const uint32_t seed : TestTools::Seeds(3000)) {
        const bool isWide = seed % 2 != 0;
        const ProgramOfPath program(TestTools::RandomIRProgram(seed, {.length = 10 + seed % 50,
                                                                      .hasBroadcasts = seed % 3 == 0,
                                                                      .partsInLoops = true,
                                                                      .hasWideValues = seed % 4 > 1,
                                                                      .hasPredicates = seed % 5 == 0}),
                                    false, RenderCoreFamily::FamC);
        ASSERT_TRUE(Ok(program.status));
        // Has to come before text and behaviour are taken, so that both describe the program that
        // the pass gets.
        if (isWide)
            TestTools::RunOnSixteen(*program);
        const uint32_t channels = isWide ? 16 : 8;
        const std::string before = TestTools::Behaviour(*program, channels);
        const std::string text = TestTools::ToText(program.Graph());
        // Asked before narrowing, which changes the program in place.
        const bool isDefined = !ReadsUnwritten(*program, channels, before);
        ASSERT_TRUE(Ok(Narrow(*program)));
        const std::string after = TestTools::Behaviour(*program, channels);
        // Where stale contents matter, before is compared with itself and nothing is demanded of
        // the results. The pass still has to succeed and to keep its chains true.
        EXPECT_EQ(isDefined ? after : before, before);
        TestTools::ExpectTrueChains(*program);
        ForEachBlock(*program, [&narrow](const CBasicBlock& block) {
            for (const CIRInstruction& ir : block.Instructions())
                narrow += ir.narrowingClass == kNarrowedToOneRun;
        });
        if (HasFailure())
            ADD_FAILURE() << "seed " << seed << "\n" << text << "\n" << TestTools::ToText(program.Graph());
    }
    // Without this a pass that narrows nothing would succeed, as it changes no behaviour.
    EXPECT_GT(narrow, 3000u);
}

// Each reader that turns out to be wide could ask what all others of the constant do.
TEST(NarrowExecution, TakesTimeAsLongAsTheReadersOfConstants)
{
    // Builds a chain of 64-bit sums that all read the constant r3..6, and measures the
    // transformation alone. The chain starts at r7..10, the same for all channels, and only its
    // last sum takes in r11..14, which differs between them. So the need to be wide is found at
    // the end and travels back from reader to reader.
    const auto secondsToNarrow = [](uint32_t readers) {
        std::string text =
            "ChannelIndex(16) r1..2 \n ScalarLoadImmediate64(16) r3..6:u64 = 7, 9 \n "
            "ScalarU32ToU64(16) r7..10:u64 = r1[2] \n ScalarU32ToU64(16) r11..14:u64 = r1..2 \n ";
        const auto value = [](uint32_t reg) {
            return "r" + std::to_string(reg) + ".." + std::to_string(reg + 3);
        };
        uint32_t sum = 7;
        // With two readers, r15..18 is made from r7..10, r23..26 from r15..18, and the last sum
        // writes r31..34. Steps of 8 keep clear of r11..14.
        for (uint32_t i = 0; i < readers; ++i, sum += 8)
            text += "ScalarAddU64(16) " + value(sum + 8) + ":u64 = " + value(sum) + ", r3..6 \n ";
        text += "ScalarAddU64(16) " + value(sum + 8) + ":u64 = r11..14, " + value(sum) +
                " \n KeepAlive(16) = " + value(sum + 8);
        // The least of three runs, for other work on the machine can only add time.
        double least = 1e9;
        for (uint32_t run = 0; run < 3; ++run) {
            // Built anew for each run, since the pass changes the program. Building and analysis
            // stay outside the measured time.
            const ProgramOfPath program(text, false, RenderCoreFamily::FamC);
            // EXPECT instead of ASSERT, as the latter returns without a value and this lambda
            // returns a number.
            EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CUniformValuesPass>(*program, true)));
            const double start = TestTools::ProcessorSeconds();
            EXPECT_TRUE(Ok(RunPass<CNarrowExecutionPass>(*program)));
            least = std::min(least, TestTools::ProcessorSeconds() - start);
        }
        return least;
    };
    // Ten times the readers may take up to forty times as long. Linear work takes about ten times,
    // quadratic work about a hundred, so there is room for noise on both sides.
    EXPECT_LT(secondsToNarrow(8000), 40 * secondsToNarrow(800));
}

TEST(NarrowExecution, FailsCleanlyWithoutMemory)
{
    TestTools::ForEachAllocationFailure([] {
        // The last case of the table, whose result has an additional move, so the pass must create
        // an instruction. A case appended behind it would take its place here.
        const ProgramOfPath program("ChannelIndex(16) r1..2 \n " + std::string(std::end(kCases)[-1].program),
                                    false);
        // The allocation that fails may already be one for building the program, and then there is
        // nothing to narrow.
        if (!Ok(program.status))
            return;
        const ErrorCode status = Narrow(*program);
        EXPECT_TRUE(Ok(status) || status == ErrorCode::OutOfMemory);
    });
}

} // namespace
} // namespace OXA
