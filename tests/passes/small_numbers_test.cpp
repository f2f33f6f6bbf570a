// Masks and conversions that change nothing.
#include "passes/transform/small_numbers.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

// Always on FamC and without options. The caller that tries random programs drops the text, so
// there a seed can fail only in here.
std::string Simplify(const std::string& text)
{
    return TestTools::TextAfter<CSmallNumbersPass>(
        TestTools::ProgramOfPath(text, false, RenderCoreFamily::FamC));
}

TEST(SmallNumbers, NeedNoMasks)
{
    struct Case
    {
        const char* program; // of a byte in r3 and any number in r2, with the result in r9
        const char* result;
    };
    // A result of r9 means that the operation stays; another register means that the reader now
    // takes the operand itself. The largest possible value decides: r3 + r3 is at most 510, so 511
    // masks nothing, but 255 turns 200 + 200 = 400 into 144. r3 << 8 | r3 is at most 0xffff, and
    // r2 >> 24 at most 255. Negating a byte or inverting its bits may set the high bits, so there
    // the mask is needed.
    const Case cases[] = {
        {"ScalarAnd r9 = r3, 255", "r3"},
        {"ScalarAnd r9 = r2, 255", "r9"},
        {"ScalarAnd r9 = r3, 127", "r9"},
        {"UnpackByteLowest r9 = r3", "r3"},
        {"ScalarU8ToU32 r9 = r3", "r3"},
        {"ScalarS32ToU32 r9 = r3", "r3"},
        {"ScalarS32ToU32 r9 = r2", "r9"},
        {"ScalarAddS32 r4 = r3, r3 \n ScalarAnd r9 = r4, 255", "r9"},
        {"ScalarAddS32 r4 = r3, r3 \n ScalarAnd r9 = r4, 511", "r4"},
        {"ScalarShiftLeft r4 = r3, 8 \n ScalarOr r5 = r4, r3 \n ScalarAnd r9 = r5, 0xffff", "r5"},
        {"ScalarShiftRight r4 = r2, 24 \n ScalarAnd r9 = r4, 255", "r4"},
        {"ScalarSubtractU32 r4 = 0, r3 \n ScalarAnd r9 = r4, 255", "r9"},
        {"ScalarXor r4 = r3, 0xffffffff \n ScalarAnd r9 = r4, 255", "r9"},
    };
    // Only the last line is compared, since the register that KeepAlive reads tells whether r9 was
    // replaced.
    for (const Case& c : cases)
        EXPECT_THAT(Simplify("ChannelIndex r1 \n ScalarMultiplyAddS32ByS16 r2 = r1, 0x1357, 0 \n "
                             "UnpackByteLowest r3 = r2 \n" +
                             std::string(c.program) + "\n KeepAlive = r9"),
                    testing::EndsWith(std::string("KeepAlive(8) = ") + c.result + "\n"))
            << c.program;
}

TEST(SmallNumbers, KeepWhatRandomProgramsDo)
{
    // Bytes are in each program, as they give the pass something to find; the other features
    // depend on the seed.
    for (const uint32_t seed : TestTools::Seeds(400))
        Simplify(TestTools::RandomIRProgram(seed, {.length = 40,
                                                   .hasBroadcasts = seed % 5 == 0,
                                                   .partsInLoops = seed % 4 < 2,
                                                   .hasWideValues = seed % 2 == 0,
                                                   .hasBytes = true,
                                                   .hasPredicates = seed % 3 == 0}));
}

TEST(SmallNumbers, SurviveFailedAllocations)
{
    for (uint32_t seed : {1, 2, 3})
        TestTools::ExpectCleanFailuresOn<CSmallNumbersPass>(
            RenderCoreFamily::FamC, TestTools::RandomIRProgram(seed, {.length = 30, .hasBytes = true}),
            false);
}

} // namespace
} // namespace OXA
