// Every operation of the vec4 path, run by the tests' interpreter on random registers.
#include "shared/vec4_harness.h"

#include "ir/constants.h"
#include "native/packing.h"

#include <bit>
#include <cmath>

namespace OXA {
namespace {

using TestTools::Dot;
using TestTools::Each;
using TestTools::Vec4Component;
using TestTools::Vec4Harness;
using TestTools::Vec4Meaning;
using enum IROpcode;

struct Case
{
    IROpcode opcode;
    Vec4Meaning meaning;
    uint32_t steps = 0;              // floats that the result may be away from the exact one
    float low = -8, high = 8;        // of float sources
    Vec4Meaning second = {};         // what destination 1 receives
    uint32_t immediate = 0x50484030; // 1, 2, 3, 4 where it is packed
};

using U = uint32_t;
using S = int32_t;

constexpr U Ones(U width) { return (1u << (width & 31)) - 1; }
constexpr S SignExtend(S value, U width)
{
    const U unused = -width & 31;
    return unused ? static_cast<S>(static_cast<U>(value) << unused) >> unused : 0;
}

const Case kCases[] = {
    {Vec4LoadPackedImmediate, Each(+[](float a) { return a; })},
    {Vec4F32ToS32, Each(+[](float a) { return static_cast<S>(a); })},
    {Vec4S32ToF32, Each(+[](S a) { return static_cast<float>(a); })},
    {Vec4S16ToS32, Each(+[](U a) { return S{static_cast<int16_t>(a)}; })},
    {Vec4S8ToS32, Each(+[](U a) { return S{static_cast<int8_t>(a)}; })},
    {Vec4S8ToF32, Each(+[](U a) -> float { return static_cast<int8_t>(a); })},
    {Vec4U8ToF32, Each(+[](U a) -> float { return static_cast<uint8_t>(a); })},
    {Vec4U8ToU32, Each(+[](U a) { return U{static_cast<uint8_t>(a)}; })},
    {Vec4S16ToF32, Each(+[](U a) -> float { return static_cast<int16_t>(a); })},
    {Vec4U16ToF32, Each(+[](U a) -> float { return static_cast<uint16_t>(a); })},
    {Vec4F32ToU32, Each(+[](float a) { return a > 0 ? static_cast<U>(a) : 0; })},
    {Vec4U32ToF32, Each(+[](U a) { return static_cast<float>(a); })},
    {Vec4Move, Each(+[](U a) { return a; })},
    {Vec4Cos, Each(+[](float a) { return std::cos(a); }), 2},
    {Vec4Exp2, Each(+[](float a) { return std::exp2(a); }), 2},
    {Vec4Fraction, Each(+[](float a) { return a - std::floor(a); })},
    {Vec4Log2, Each(+[](float a) { return std::log2(a); }), 2, 0.1f},
    {Vec4Reciprocal, Each(+[](float a) { return 1 / a; })},
    {Vec4ArcCos, Each(+[](float a) { return std::acos(a); }), 20, -1, 1},
    {Vec4ArcSin, Each(+[](float a) { return std::asin(a); }), 20, -1, 1},
    {Vec4ArcTan, Each(+[](float a) { return std::atan(a); }), 20},
    {Vec4RoundDown, Each(+[](float a) { return std::floor(a); })},
    {Vec4RoundEven, Each(+[](float a) { return std::nearbyint(a); })},
    {Vec4RoundToZero, Each(+[](float a) { return std::trunc(a); })},
    {Vec4RoundUp, Each(+[](float a) { return std::ceil(a); })},
    {Vec4Rsqrt, Each(+[](float a) { return 1 / std::sqrt(a); }), 2, 0.1f},
    {Vec4Sin, Each(+[](float a) { return std::sin(a); }), 2},
    {Vec4Sqrt, Each(+[](float a) { return std::sqrt(a); }), 0, 0},
    {Vec4Not, Each(+[](U a) { return ~a; })},
    {Vec4LeadingZeros, Each(+[](U a) { return static_cast<U>(std::countl_zero(a)); })},
    {Vec4AddPackedImmediate, Each(+[](float a, float b) { return a + b; })},
    {Vec4MultiplyPackedImmediate, Each(+[](float a, float b) { return a * b; })},
    {Vec4AddImmediateU32, Each(+[](U a, U b) { return a + b; })},
    {Vec4MultiplyImmediateS32, Each(+[](U a, U b) { return a * b; }), 0, 0, 0, {}, 1000},
    {Vec4MultiplyImmediateU32, Each(+[](U a, U b) { return a * b; }), 0, 0, 0, {}, 50000},
    {Vec4And, Each(+[](U a, U b) { return a & b; })},
    {Vec4Or, Each(+[](U a, U b) { return a | b; })},
    {Vec4ShiftRightSigned, Each(+[](S a, U b) { return a >> (b & 31); })},
    {Vec4ShiftLeft, Each(+[](U a, U b) { return a << (b & 31); })},
    {Vec4ShiftRight, Each(+[](U a, U b) { return a >> (b & 31); })},
    {Vec4Xor, Each(+[](U a, U b) { return a ^ b; })},
    {Vec4Add, Each(+[](float a, float b) { return a + b; })},
    {Vec4Multiply, Each(+[](float a, float b) { return a * b; })},
    {Vec4Power, Each(+[](float a, float b) { return std::pow(a, b); }), 2, 0.1f},
    {Vec4AddS32, Each(+[](U a, U b) { return a + b; })},
    {Vec4Dot2, Dot(2)},
    {Vec4Dot3, Dot(3)},
    {Vec4Dot4, Dot(4)},
    {Vec4DotHomogeneous, Dot(3, true)},
    {Vec4MultiplyWideS32, Each(+[](S a, S b) { return static_cast<S>(int64_t{a} * b >> 32); }), 0, 0, 0,
     Each(+[](U a, U b) { return a * b; })},
    {Vec4MultiplyWideU32, Each(+[](U a, U b) { return static_cast<U>(uint64_t{a} * b >> 32); }), 0, 0, 0,
     Each(+[](U a, U b) { return a * b; })},
    {Vec4QuotientS32, Each(+[](S a, S b) { return a / b; })},
    {Vec4RemainderS32, Each(+[](S a, S b) { return a % b; })},
    {Vec4QuotientU32, Each(+[](U a, U b) { return a / b; })},
    {Vec4RemainderU32, Each(+[](U a, U b) { return a % b; })},
    {Vec4MultiplyAdd, Each(+[](float a, float b, float c) { return std::fma(a, b, c); })},
    {Vec4MultiplyAddS32, Each(+[](U a, U b, U c) { return a * b + c; })},
    {Vec4MultiplyAddU32, Each(+[](U a, U b, U c) { return a * b + c; })},
    {Vec4Select, [](const Vec4Component& at) { return at.Source(at.flag ? 0 : 1); }},
    {Vec4SelectPackedImmediate, [](const Vec4Component& at) { return at.Source(at.flag ? 0 : 1); }},
    {Vec4Maximum, Each(+[](float a, float b) { return std::fmax(a, b); })},
    {Vec4MaximumS32, Each(+[](S a, S b) { return std::max(a, b); })},
    {Vec4MaximumU32, Each(+[](U a, U b) { return std::max(a, b); })},
    {Vec4Minimum, Each(+[](float a, float b) { return std::fmin(a, b); })},
    {Vec4MinimumS32, Each(+[](S a, S b) { return std::min(a, b); })},
    {Vec4MinimumU32, Each(+[](U a, U b) { return std::min(a, b); })},
    {Vec4Interpolate, Each(+[](float a, float b, float c) { return a * b + (1 - a) * c; }), 8, 0, 1},
    {Vec4F32ToF16, Each(+[](float a) { return U{FloatBitsToHalf(std::bit_cast<U>(a))}; }), 1},
    {Vec4F16ToF32, Each(+[](U a) { return HalfToFloat(static_cast<uint16_t>(a)); })},
    {Vec4FirstBitHigh, Each(+[](U a) { return static_cast<U>(std::countl_zero(a)); })},
    {Vec4FirstBitLow, Each(+[](U a) { return static_cast<U>(std::countr_zero(a)); })},
    {Vec4FirstBitHighSigned, Each(+[](S a) { return static_cast<U>(std::countl_zero(U(a < 0 ? ~a : a))); })},
    {Vec4ShiftLeftAlternate, Each(+[](U a, U b) { return a << (b & 31); })},
    {Vec4ShiftRightSignedAlternate, Each(+[](S a, U b) { return a >> (b & 31); })},
    {Vec4BitExtractU32, Each(+[](U width, U offset, U a) { return a >> (offset & 31) & Ones(width); })},
    {Vec4BitExtractS32, Each(+[](U width, U offset, S a) { return SignExtend(a >> (offset & 31), width); })},
    {Vec4CountBits, Each(+[](U a) { return static_cast<U>(std::popcount(a)); })},
    {Vec4BitInsert, Each(+[](U width, U offset, U value, U base) {
         return (value << (offset & 31) & Ones(width) << (offset & 31)) |
                (base & ~(Ones(width) << (offset & 31)));
     })},
    {Vec4BitMask, Each(+[](U width, U offset) { return Ones(width) << (offset & 31); })},
    {Vec4BitMerge, Each(+[](U mask, U value, U base) {
         return (value << std::countr_zero(mask) & mask) | (base & ~mask);
     })},
    {Vec4AddCarry, Each(+[](U a, U b) { return a + b; }), 0, 0, 0,
     Each(+[](U a, U b) { return U{a + b < a}; })},
    {Vec4SubtractBorrow, Each(+[](U a, U b) { return a - b; }), 0, 0, 0,
     Each(+[](U a, U b) { return U{a < b}; })},
    {Vec4Divide, Each(+[](float a, float b) { return a / b; })},
};

void RunCases(std::span<const Case> cases, Vec4Harness& test, uint32_t rounds = 20)
{
    for (const Case& c : cases)
        for (uint32_t round = 0; round < rounds; ++round) {
            const RefPtr<CIRInstruction> ir = test.CreateRandom(c.opcode, c.low < 0);
            if (!ir)
                continue;
            for (SIRSource& source : ir->Sources())
                if (source.isImmediate)
                    source.MakeImmediate(c.immediate);
            test.FillRandom();
            if (test.ReadsFloats(*ir))
                test.FillFloats(c.low, c.high);
            SCOPED_TRACE(testing::PrintToString(test.LinesOf(*ir)));
            const TestTools::Registers after = test.Run(*ir);
            test.ExpectResult(*ir, after, 0, c.meaning, c.steps);
            if (c.second)
                test.ExpectResult(*ir, after, 1, c.second, c.steps);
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
            ir->Source(1).MakeImmediate(0x89ABCDEF);
            const TestTools::Registers after = test.Run(*ir);
            test.ExpectResult(*ir, after, 0, c.meaning);
            if (c.second)
                test.ExpectResult(*ir, after, 1, c.second);
        }
}

// Whole results need no detour where single channels are converted.
TEST(Vec4Alu, ConvertsWholeHalvesInPlace)
{
    Vec4Harness test(RenderCoreFamily::FamD);
    EXPECT_EQ(test.LinesOf(*test.Create(Vec4F16ToF32, 8)).size(), 1u);
    EXPECT_EQ(test.LinesOf(*test.Create(Vec4F32ToF16, 8)).size(), 3u);
}

// One byte of a register, which is the only channel.
TEST(Vec4Alu, ExtractsByte)
{
    Vec4Harness test(RenderCoreFamily::FamA);
    auto ir = test.Create(Vec4ByteExtract, 1);
    ir->Source(0).element = 13;
    const uint32_t expected = test.registers.general[ir->Source(0).reg][3] >> 8 & 0xFF;
    EXPECT_EQ(test.Run(*ir).general[ir->Destination(0).reg][0], expected);
    EXPECT_EQ(test.Create(Vec4ByteExtract, 8)->EmitNativeCode(test.emitter), ErrorCode::Failure);
}

} // namespace
} // namespace OXA
