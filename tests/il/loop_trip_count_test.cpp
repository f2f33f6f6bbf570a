/*
 * Checks how many rounds a counted loop is predicted to run, and which values in its body are
 * followed back to the counter. The first half skips scanning: Describe fills in a CILLoopAnalysis
 * by hand from a Counter and Count asks it for the number, which is compared with a table and with
 * a plain simulation. The second half starts from the same description, but feeds instructions
 * through Body::Scan one at a time, so the records come from the analysis itself. Order matters
 * there, since each scan depends on what earlier ones recorded and marked as written.
 */
#include "il/loop_trip_count.h"

#include "il/token_builders.h"

#include <gtest/gtest.h>

#include <bit>
#include <random>
#include <vector>

namespace OXA {
namespace {

using enum ILOpcode;

// Start, step and bound are raw 32-bit patterns, and type decides how they are read. A step down
// is therefore written -1u, and floats go through Bits.
struct Counter
{
    ILData type;
    uint32_t start;
    uint32_t step;
    ILComparison relation; // to go on
    uint32_t bound;
};

SLoopOperand Immediate(uint32_t value) { return {MakeImmediateSourceOperand(value).token, value}; }

// Tests the counter at the top, or at the end of each round.
void Describe(CILLoopAnalysis& loop, const Counter& c, bool isBottomTested = false)
{
    // ASSERT only leaves this function, which is why it returns void. The calling test goes on,
    // marked as failed.
    ASSERT_TRUE(Ok(loop.Initialize(8)));
    loop.hasCounterExit = true;
    loop.isBottomTested = isBottomTested;
    loop.open = 5;
    // The step stands at 8, so a compare at 6 sees the value before it and a compare at 9 the
    // value after it. That is the whole difference between the two kinds of loop here.
    loop.compare = isBottomTested ? 9 : 6;
    loop.firstExit = isBottomTested ? 6 : 7;
    CILValueRecord& counter = loop.Counter();
    counter.isTracked = true;
    counter.reg = 0;
    counter.type = c.type;
    counter.start = Immediate(c.start);
    counter.step = c.step;
    counter.relation = c.relation;
    counter.bound = Immediate(c.bound);
    counter.Define(8);
}

std::optional<uint64_t> Count(const Counter& counter, bool isBottomTested = false)
{
    CILLoopAnalysis loop;
    Describe(loop, counter, isBottomTested);
    return loop.ComputeTripCount();
}

constexpr uint32_t Bits(float value) { return std::bit_cast<uint32_t>(value); }

TEST(LoopTripCount, CountsRounds)
{
    // Worked by hand: from 0 by 3 while below 10 the body sees 0, 3, 6 and 9, which is 4 rounds.
    // Tested at the end, the values 3, 6 and 9 go on and 12 stops, again 4. The two kinds differ
    // when the test fails at once: from 10 while below 10 gives 0 rounds at the top but 1 at the
    // bottom.
    constexpr ILData Int = ILData::Int, UInt = ILData::UInt, Float = ILData::Float;
    constexpr ILComparison Greater = ILComparison::Greater, GreaterEqual = ILComparison::GreaterEqual,
                           Less = ILComparison::Less, LessEqual = ILComparison::LessEqual;
    // No count is the required answer when the end can't be relied on. Unsigned 0 plus 0x80000001
    // twice wraps round to 2 and misses the bound. A float stepping by 1 sticks at 16777216, where
    // adding 1 rounds back to the same value. 0x1p-125 less 0x1.8p-126 leaves 0x1p-127, a denormal
    // that is above 0 only if it isn't flushed.
    constexpr std::nullopt_t kNone = std::nullopt;
    struct Case
    {
        Counter counter;
        std::optional<uint64_t> rounds;
        std::optional<uint64_t> untested; // when the first round runs anyway
    };
    for (const Case& c : std::vector<Case>{
             {{Int, 0, 1, Less, 10}, 10, 10},
             {{Int, 0, 3, Less, 10}, 4, 4},
             {{Int, 0, 1, LessEqual, 10}, 11, 11},
             {{Int, -5u, 1, Less, 2}, 7, 7},
             {{UInt, 10, -1u, Greater, 0}, 10, 10},
             {{UInt, 10, -1u, GreaterEqual, 0}, kNone, kNone}, // never ends
             {{Int, 10, -1u, GreaterEqual, 0}, 11, 11},
             {{Int, 10, 1, Less, 10}, 0, 1},
             {{Int, 0, 0, Less, 10}, kNone, kNone},
             {{Int, 0, 0x80000000, Greater, -5u}, kNone, kNone},
             {{Int, 0, 1, ILComparison::Equal, 10}, kNone, kNone},
             {{UInt, 0, 0x80000001, Less, 0xFFFFFFFF}, kNone, kNone}, // steps over the end
             {{UInt, 0, 1, LessEqual, 0xFFFFFFFF}, kNone, kNone},
             {{Float, Bits(0), Bits(0.5f), Less, Bits(2)}, 4, 4},
             {{Float, Bits(0), Bits(0.5f), LessEqual, Bits(2)}, 5, 5},
             {{Float, Bits(3), Bits(-1), Greater, Bits(0)}, 3, 3},
             {{Float, Bits(0), Bits(-1), Less, Bits(2)}, kNone, kNone}, // away from the end
             {{Float, Bits(0), Bits(1), Less, Bits(4294901760.0f)}, kNone, kNone},
             {{Float, Bits(0x1p-125f), Bits(-0x1.8p-126f), Greater, Bits(0)}, kNone, kNone}, // flushed?
             {{ILData::Double, 0, 1, Less, 10}, kNone, kNone},
         }) {
        // Prints the raw patterns, so a step of -1 shows up as 4294967295.
        SCOPED_TRACE(testing::Message()
                     << c.counter.start << " " << c.counter.step << " "
                     << static_cast<uint32_t>(c.counter.relation) << " " << c.counter.bound);
        EXPECT_EQ(Count(c.counter), c.rounds);
        EXPECT_EQ(Count(c.counter, true), c.untested);
    }
}

// Whatever is counted is what running the loop would give.
TEST(LoopTripCount, AgreesWithTheLoop)
{
    // The fixed seed gives the same cases in every run. The draws are also made in a fixed order,
    // since a braced list is evaluated from left to right.
    std::mt19937 random(7);
    // The bound takes the type of the value, so both sides compare as signed or both as unsigned.
    // Any relation not named falls through to >=, so kRelations may hold only these four.
    const auto goesOn = [](const Counter& c, auto value, decltype(value) bound) {
        return c.relation == ILComparison::Less        ? value < bound
               : c.relation == ILComparison::LessEqual ? value <= bound
               : c.relation == ILComparison::Greater   ? value > bound
                                                       : value >= bound;
    };
    constexpr ILComparison kRelations[] = {ILComparison::Greater, ILComparison::GreaterEqual,
                                           ILComparison::Less, ILComparison::LessEqual};
    uint32_t counted = 0;
    for (uint32_t i = 0; i < 20000; ++i) {
        const auto pick = [&] { return static_cast<uint32_t>(random()); };
        const bool isSigned = pick() & 1, isBottomTested = pick() & 1;
        // Half of the steps are any 32 bits, the others lie between -3 and 3: a remainder of 1
        // gives 1 - 3, which wraps to the pattern of -2. Starts and bounds are mixed likewise,
        // with small ones from -25 to 24.
        const uint32_t step = pick() & 1 ? pick() : pick() % 7 - 3;
        const uint32_t start = pick() & 1 ? pick() : pick() % 50 - 25;
        const Counter c = {isSigned ? ILData::Int : ILData::UInt, start, step, kRelations[pick() % 4],
                           pick() & 1 ? pick() : pick() % 50 - 25};
        const std::optional<uint64_t> rounds = Count(c, isBottomTested);
        // Only a count that was given is checked, so declining to count is no failure here. The
        // limit keeps the simulation short.
        if (!rounds || *rounds > 2000)
            continue;
        ++counted;
        // Kept unsigned so that stepping past the end wraps as the register would. Only the
        // comparison reads it as signed.
        uint32_t value = c.start, expected = 0;
        // The first round runs before any test and has already stepped the counter when the test
        // comes.
        if (isBottomTested) {
            value += c.step;
            ++expected;
        }
        const auto isOpen = [&] {
            return isSigned ? goesOn(c, static_cast<int32_t>(value), static_cast<int32_t>(c.bound))
                            : goesOn(c, value, c.bound);
        };
        // Gives up one round past the prediction. If 4 was predicted and the loop would run on,
        // expected stops at 5 and the check fails instead of hanging.
        for (; expected <= *rounds && isOpen(); value += c.step)
            ++expected;
        ASSERT_EQ(*rounds, expected) << c.start << " " << c.step << " " << c.bound;
    }
    // Without this the test would also pass if nothing were ever counted.
    EXPECT_GT(counted, 5000u);
}

// --- Following values. The counter is r0.x.

struct Body
{
    // Describe has already defined the counter once, at 8. Clearing definitions lets the first
    // scanned write count as the only one, and the step of 0 has to be replaced by what the scan
    // finds.
    Body() { Describe(loop, {ILData::Int, 0, 0, ILComparison::Less, 10}), loop.Counter().definitions = 0; }

    // The components that the loop knows afterwards.
    uint8_t Scan(ILOpcode opcode, const SShaderDestinationRegisterToken& destination,
                 const SShaderSourceRegisterToken& source, std::optional<uint32_t> immediate = {},
                 bool isPredicated = false)
    {
        CShaderInstruction il;
        SShaderOpcodeToken header = opcode;
        header.hasPredicate = isPredicated;
        il.SetHeader(header);
        il.SetDestinationRegister(0, destination);
        il.SetSourceRegister(0, source);
        if (immediate) {
            il.SetSourceRegister(1, MakeImmediateSourceOperand(*immediate).token);
            il.SetSourceImmediateValue(1, 0, &*immediate);
        }
        SILComponents followed;
        EXPECT_TRUE(Ok(loop.ScanInstruction(il, ++index, followed)));
        // Marked after the scan, and also when the scan followed nothing, so the next instruction
        // finds every earlier write. Components are numbered through all registers: register
        // number times kChannelCount, plus the channel.
        for (uint32_t i = 0; i < kChannelCount; ++i) {
            const uint32_t component = kChannelCount * destination.number + i;
            EXPECT_TRUE(!destination.Writes(i) || Ok(loop.written.Set(component)));
        }
        return followed.mask;
    }

    CILLoopAnalysis loop;
    // Raised before each scan, so the first instruction stands at 10, behind the compare at 6.
    uint32_t index = 9;
};

constexpr SShaderDestinationRegisterToken X(uint32_t reg)
{
    return {ILRegister::Temporary, reg, SShaderWriteMask::X};
}
constexpr SShaderSourceRegisterToken XXXX(uint32_t reg)
{
    return {ILRegister::Temporary, reg, SShaderSwizzle::XXXX};
}

TEST(LoopValues, CounterStepsByWhatReachesIt)
{
    Body direct;
    EXPECT_EQ(direct.Scan(AddInt, X(0), XXXX(0), 2), SShaderWriteMask::X);
    EXPECT_EQ(direct.loop.ComputeTripCount(), 5u);
    // Two steps in a round would make it 4, not the 2 on record, so the second isn't followed and
    // the definition stays at the first one, 10.
    EXPECT_EQ(direct.Scan(AddInt, X(0), XXXX(0), 2), 0); // a second step
    EXPECT_EQ(direct.loop.Counter().definition, 10u);

    // By way of another register, between uses of other sums.
    Body indirect;
    // Only the sum that is moved back into r0.x is the step. With 2 the values are 0, 2, 4, 6 and
    // 8, so 5 rounds; taking the 7 by mistake would give 2.
    EXPECT_EQ(indirect.Scan(AddInt, X(1), XXXX(0), 2), SShaderWriteMask::X);
    EXPECT_EQ(indirect.Scan(AddInt, X(2), XXXX(0), 7), SShaderWriteMask::X);
    EXPECT_EQ(indirect.Scan(Move, X(0), XXXX(1)), SShaderWriteMask::X);
    EXPECT_EQ(indirect.loop.ComputeTripCount(), 5u);

    // A value that has nothing to do with the counter, a float sum, a step in some rounds only.
    Body unrelated;
    EXPECT_EQ(unrelated.Scan(AddInt, X(1), XXXX(5), 2), SShaderWriteMask::X);
    // The sum in r1 is followed, but it starts from r5, so it can't serve as a step of r0.
    EXPECT_EQ(unrelated.Scan(Move, X(0), XXXX(1)), 0);
    EXPECT_EQ(Body().Scan(AddFloat, X(0), XXXX(0), 2), 0);
    EXPECT_EQ(Body().Scan(AddInt, X(0), XXXX(0), 2, true), 0);
}

TEST(LoopValues, FollowsWhatIsMadeOfTheCounter)
{
    Body body;
    // One component of the counter's register, another of nothing known.
    EXPECT_EQ(body.Scan(DivideUInt, {ILRegister::Temporary, 1, SShaderWriteMask::XY},
                        {ILRegister::Temporary, 0}, 4),
              SShaderWriteMask::X);
    const CILValueRecord* half = body.loop.FindRecord(1, 0);
    ASSERT_TRUE(half);
    EXPECT_EQ(half->parent, CILLoopAnalysis::kCounter);
    // For a derived value, step holds the immediate operand, here the divisor, and opcode says how
    // to apply it to the parent.
    EXPECT_EQ(half->step, 4u);
    EXPECT_EQ(half->opcode, DivideUInt);
    EXPECT_EQ(half->definition, 10u);
    EXPECT_EQ(body.loop.FindRecord(1, 1), nullptr);

    EXPECT_EQ(body.Scan(AddInt, X(2), XXXX(1), 1), SShaderWriteMask::X);
    EXPECT_EQ(body.Scan(AddInt, X(3), XXXX(7), 1), SShaderWriteMask::X); // steps by itself, for all we know
    EXPECT_EQ(body.Scan(MultiplyInt, X(4), XXXX(0), 3), 0);

    // Losing track of a value stops new ones from being derived from it at once. Those recorded
    // earlier, like r2, lose it only in FinishLoop, while r3 came from r7 and stays.
    body.loop.FindRecord(1, 0)->isTracked = false;
    EXPECT_EQ(body.Scan(Move, X(5), XXXX(1)), 0);
    body.loop.FinishLoop();
    EXPECT_FALSE(body.loop.FindRecord(2, 0)->isTracked);
    EXPECT_TRUE(body.loop.FindRecord(3, 0)->isTracked);
}

} // namespace
} // namespace OXA
