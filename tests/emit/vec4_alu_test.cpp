// Every operation of the vec4 path, run by the tests' interpreter on random registers.
#include "shared/operation_meanings.h"
#include "shared/vec4_harness.h"

#include <bit>
#include <cmath>

namespace OXA {
namespace {

using TestTools::Dot;
using TestTools::Each;
using TestTools::MeaningOf;
using TestTools::OperationRun;
using TestTools::Vec4Component;
using TestTools::Vec4Harness;
using TestTools::Vec4Meaning;
using enum IROpcode;

using U = uint32_t;

// Runs each operation of a table on random registers and compares what it writes with a meaning
// computed by the test. RunCases creates the instruction, sets its immediates, fills the
// registers, runs it and checks one result or two. The same table serves four families, another
// product and a set of workarounds, because the results must not depend on the instructions
// chosen. A case with no meaning of its own takes it from MeaningOf, so its opcode must be known
// there.
struct Case
{
    IROpcode opcode;
    uint32_t steps = 0;              // floats that the result may be away from the exact one
    float low = -8, high = 8;        // of float sources
    Vec4Meaning meaning = {};        // of operations that the table of meanings lacks
    uint32_t immediate = 0x50484030; // 1, 2, 3, 4 where it is packed

    // What a destination receives.
    Vec4Meaning Meaning(uint32_t result) const
    {
        if (meaning)
            return meaning;
        // The lambda keeps a pointer to the case, which therefore has to outlive it; the entries
        // of kCases do. Only the component asked for is filled in, and its flag is moved to that
        // component's bit.
        return [this, result](const Vec4Component& at) {
            OperationRun run;
            for (uint32_t i = 0; i < at.sources.size(); ++i)
                run.sources[i][at.component] = at.Source(i);
            run.flags = uint32_t{at.flag} << at.component;
            return static_cast<uint32_t>(MeaningOf(opcode)->compute(run, at.component).values[result]);
        };
    }
    bool HasTwoResults() const { return !meaning && MeaningOf(opcode)->results.size() > 1; }
};

// A row with nothing but an opcode must be exact for floats from -8 to 8. The ranges follow the
// functions: logarithm, power and reciprocal root start at 0.1 to stay clear of zero and negative
// numbers, and the arc cosine keeps to -1 to 1. The constant 50000 fits 16 bits only without a
// sign, 1000 with one too.
const Case kCases[] = {
    {Vec4LoadPackedImmediate, 0, -8, 8, Each(+[](float a) { return a; })},
    {Vec4F32ToS32},
    {Vec4S32ToF32},
    {Vec4S16ToS32},
    {Vec4S8ToS32},
    {Vec4S8ToF32},
    {Vec4U8ToF32},
    {Vec4U8ToU32},
    {Vec4S16ToF32},
    {Vec4U16ToF32},
    {Vec4F32ToU32},
    {Vec4U32ToF32},
    {Vec4Move},
    {Vec4Cos, 2},
    {Vec4Exp2, 2},
    {Vec4Fraction},
    {Vec4Log2, 2, 0.1f},
    {Vec4Reciprocal},
    {Vec4ArcCos, 20, -1, 1, Each(+[](float a) { return std::acos(a); })},
    {Vec4ArcSin, 20, -1, 1, Each(+[](float a) { return std::asin(a); })},
    {Vec4ArcTan, 20, -8, 8, Each(+[](float a) { return std::atan(a); })},
    {Vec4RoundDown},
    {Vec4RoundEven},
    {Vec4RoundToZero},
    {Vec4RoundUp},
    {Vec4Rsqrt, 2, 0.1f},
    {Vec4Sin, 2},
    {Vec4Sqrt, 0, 0},
    {Vec4Not},
    {Vec4LeadingZeros},
    {Vec4AddPackedImmediate, 0, -8, 8, Each(+[](float a, float b) { return a + b; })},
    {Vec4MultiplyPackedImmediate, 0, -8, 8, Each(+[](float a, float b) { return a * b; })},
    {Vec4MultiplyImmediateS32, 0, 0, 0, Each(+[](U a, U b) { return a * b; }), 1000},
    {Vec4MultiplyImmediateU32, 0, 0, 0, Each(+[](U a, U b) { return a * b; }), 50000},
    {Vec4And},
    {Vec4Or},
    {Vec4ShiftRightSigned},
    {Vec4ShiftLeft},
    {Vec4ShiftRight},
    {Vec4Xor},
    {Vec4Add},
    {Vec4Multiply},
    {Vec4Power, 2, 0.1f},
    {Vec4AddS32},
    {Vec4Dot2, 0, -8, 8, Dot(2)},
    {Vec4Dot3, 0, -8, 8, Dot(3)},
    {Vec4Dot4, 0, -8, 8, Dot(4)},
    {Vec4DotHomogeneous, 0, -8, 8, Dot(3, true)},
    {Vec4MultiplyWideS32},
    {Vec4MultiplyWideU32},
    {Vec4QuotientS32},
    {Vec4RemainderS32},
    {Vec4QuotientU32},
    {Vec4RemainderU32},
    {Vec4MultiplyAdd},
    {Vec4MultiplyAddS32},
    {Vec4MultiplyAddU32},
    {Vec4Select},
    {Vec4SelectPackedImmediate, 0, -8, 8, [](const Vec4Component& at) { return at.Source(at.flag ? 0 : 1); }},
    {Vec4Maximum},
    {Vec4MaximumS32},
    {Vec4MaximumU32},
    {Vec4Minimum},
    {Vec4MinimumS32},
    {Vec4MinimumU32},
    {Vec4Interpolate, 8, 0, 1},
    {Vec4F32ToF16},
    {Vec4F16ToF32},
    {Vec4FirstBitHigh},
    {Vec4FirstBitLow},
    {Vec4FirstBitHighSigned},
    {Vec4ShiftLeftAlternate},
    {Vec4ShiftRightSignedAlternate},
    {Vec4BitExtractU32},
    {Vec4BitExtractS32},
    {Vec4CountBits},
    {Vec4ReverseBits},
    {Vec4BitInsert},
    {Vec4BitMerge},
    {Vec4AddCarry},
    {Vec4SubtractBorrow},
    {Vec4Divide},
};

void RunCases(std::span<const Case> cases, Vec4Harness& test, uint32_t rounds = 20)
{
    for (const Case& c : cases)
        for (uint32_t round = 0; round < rounds; ++round) {
            const RefPtr<CIRInstruction> ir = test.CreateRandom(c.opcode, c.low < 0);
            // An operation that cannot be created here is passed over without a failure.
            if (!ir)
                continue;
            for (SIRSource& source : ir->Sources())
                if (source.isImmediate)
                    source.MakeImmediate(c.immediate);
            // The order matters: random bits go in first and floats within the case's range
            // replace them. The other way round, an operation could meet NaNs or numbers outside
            // its domain.
            test.FillRandom();
            if (test.ReadsFloats(*ir))
                test.FillFloats(c.low, c.high);
            SCOPED_TRACE(testing::PrintToString(test.LinesOf(*ir)));
            const TestTools::Registers after = test.Run(*ir);
            test.ExpectResult(*ir, after, 0, c.Meaning(0), c.steps);
            if (c.HasTwoResults())
                test.ExpectResult(*ir, after, 1, c.Meaning(1), c.steps);
        }
}

TEST(Vec4Alu, ComputesWhatTheOperationMeans)
{
    for (RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
        Vec4Harness test(family);
        RunCases(kCases, test);
    }
}

// Some products and samples choose other instructions for the same results.
TEST(Vec4Alu, ComputesTheSameInOtherWays)
{
    Vec4Harness later(RenderCoreFamily::FamC);
    later.platform.product = ProductFamily::TUL;
    RunCases(kCases, later);

    Vec4Harness sample(RenderCoreFamily::FamC);
    sample.hardware.workarounds.Set(Workaround::FloatToHalfAlign1);
    sample.hardware.workarounds.Set(Workaround::AccumulatorProductAlign1);
    // With 50 rounds instead of 20, more of the random operand combinations meet the changed
    // paths.
    RunCases(kCases, sample, 50);
}

// The first step of a product takes the lower half of a constant factor, the second all of it.
TEST(Vec4Alu, MultipliesByConstants)
{
    for (RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const Case& c : kCases) {
            if (c.opcode != Vec4MultiplyWideS32 && c.opcode != Vec4MultiplyWideU32 &&
                c.opcode != Vec4MultiplyAddS32 && c.opcode != Vec4MultiplyAddU32)
                continue;
            Vec4Harness test(family);
            const RefPtr<CIRInstruction> ir = test.Create(c.opcode, 8);
            // Both halves have their top bit set. If the lower half, 0xCDEF = 52719, were taken as
            // signed, it would count as -12817 and spoil the product.
            ir->Source(1).MakeImmediate(0x89ABCDEF);
            const TestTools::Registers after = test.Run(*ir);
            test.ExpectResult(*ir, after, 0, c.Meaning(0));
            if (c.HasTwoResults())
                test.ExpectResult(*ir, after, 1, c.Meaning(1));
        }
}

// Whole results need no detour where single channels are converted.
TEST(Vec4Alu, ConvertsWholeHalvesInPlace)
{
    Vec4Harness test(RenderCoreFamily::FamD);
    // The number of lines is checked because a detour would give the same result.
    EXPECT_EQ(test.LinesOf(*test.Create(Vec4F16ToF32, 8)).size(), 1u);
    EXPECT_EQ(test.LinesOf(*test.Create(Vec4F32ToF16, 8)).size(), 3u);
}

// One byte of a register, which is the only channel.
TEST(Vec4Alu, ExtractsByte)
{
    Vec4Harness test(RenderCoreFamily::FamA);
    auto ir = test.Create(Vec4ByteExtract, 1);
    ir->Source(0).element = 13;
    // Byte 13 is byte 13 % 4 = 1 of dword 13 / 4 = 3, hence the shift by 8.
    const uint32_t expected = test.registers.general[ir->Source(0).reg][3] >> 8 & 0xFF;
    EXPECT_EQ(test.Run(*ir).general[ir->Destination(0).reg][0], expected);
    // With eight channels the instruction can still be created, and it is the emission that
    // reports the failure.
    EXPECT_EQ(test.Create(Vec4ByteExtract, 8)->EmitNativeCode(test.emitter), ErrorCode::Failure);
}

} // namespace
} // namespace OXA
