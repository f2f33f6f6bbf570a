// What folding makes of vec4 instructions whose sources are known.
#include "shared/folding.h"
#include "shared/ir_program_text.h"
#include "shared/vec4_harness.h"

#include <gmock/gmock.h>

#include <bit>
#include <cmath>
#include <set>

namespace OXA {
namespace {

using namespace TestTools::Folding;
using TestTools::Registers;
using TestTools::Vec4Harness;
using enum IROpcode;

// Kept in the order of the enumeration, because the test compares it element by element with a
// std::set, which iterates in that order. An opcode that starts to fold has to leave this list,
// and a new one that no round folds has to join it.
constexpr IROpcode kNeverFolded[] = {
    Vec4LoadPackedImmediate,
    Vec4AddPackedImmediate,
    Vec4MultiplyPackedImmediate,
    Vec4MultiplyImmediateS32,
    Vec4MultiplyImmediateU32,
    Vec4Dot2,
    Vec4Dot3,
    Vec4Dot4,
    Vec4DotHomogeneous,
    Vec4SelectPackedImmediate,
    Vec4BitMerge,
    Vec4AddCarry,
    Vec4SubtractBorrow,
};

// Runs random instructions as they are and as they are after folding.
class Vec4FoldTest : public Vec4Harness
{
public:
    using Vec4Harness::Vec4Harness;

    std::optional<CConstantRegisterTable> constants;

    // Draws from small tables so that zeros, ones and minus ones, on which the identities depend,
    // turn up often. Integers come from the table about half the time; otherwise a second draw
    // fills the low eight bits that the shift leaves empty.
    uint32_t Value(bool isFloat)
    {
        static constexpr float kFloats[] = {0, -0.0f, 1, -1, 2, 0.5f, 1.5f, 3.25f, 1e10f, -7.3f};
        static constexpr int32_t kIntegers[] = {0, 1, -1, 7, 40000, 0x7FFFFFFF, 32};
        if (isFloat)
            return std::bit_cast<uint32_t>(kFloats[Next() % std::size(kFloats)]);
        return Chance() ? Next() << 8 | (Next() & 0xFF) : kIntegers[Next() % std::size(kIntegers)];
    }

    // Both vertices hold the same vector; some vectors become known.
    void SetSources(const CIRInstruction& ir)
    {
        // Replaces the table of the round before, whose constants would no longer match the
        // registers.
        constants.emplace();
        for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i) {
            const SIRSource& source = ir.Source(i);
            if (!source.IsRegister())
                continue;
            const bool isUniform = Chance();
            // About three vectors in four become known. The others get values all the same, but
            // folding isn't told of them.
            const bool isKnown = Next() % 4 != 0;
            // Drawn ahead of the loop so that a uniform vector keeps one value for its four
            // components; otherwise the loop draws anew for each.
            uint32_t value = Value(ReadsFloats(ir));
            for (uint32_t c = 0; c < 4; ++c) {
                value = isUniform ? value : Value(ReadsFloats(ir));
                for (uint32_t vertex = 0; vertex < ir.width / 4u; ++vertex)
                    registers.general[emitter.MapRegisterIndex(source.reg)]
                                     [emitter.MapElementOffset(source.reg) + 4 * vertex + c] = value;
                // The table has one entry per component and none per vertex, which is why the loop
                // above writes the same value to both vertices.
                if (isKnown) {
                    EXPECT_EQ(constants->Insert(source.reg, c, {value, ReadsFloats(ir)}), ErrorCode::Success);
                }
            }
        }
    }
};

// Compares raw bits by type. For halves the unsigned sum accepts a difference of one step either
// way: -1, 0 and 1 become 0, 1 and 2, while -2 wraps round to 0xFFFFFFFF and fails. Integers have
// to match exactly.
bool IsClose(uint32_t a, uint32_t b, IRDataType type)
{
    // Folding cuts off what a half cannot hold, the hardware rounds.
    if (type == IRDataType::F16)
        return a - b + 1 <= 2;
    if (a == b || type != IRDataType::F32)
        return a == b;
    const float x = std::bit_cast<float>(a);
    const float y = std::bit_cast<float>(b);
    // Zeros of either sign count as equal, and so do two NaNs whatever their bits. The remaining
    // tolerance is relative to x and leaves room for folding that changes rounding.
    return x == y || (std::isnan(x) && std::isnan(y)) || std::fabs(x - y) <= 1e-6f * std::fabs(x);
}

TEST(Vec4Fold, LeavesTheValueThatTheProgramWouldHaveComputed)
{
    Vec4FoldTest test(RenderCoreFamily::FamB);
    // Starts out with each opcode under test and loses those that folding changed at least once,
    // so what remains can be held against kNeverFolded.
    std::set<IROpcode> neverFolded;
    for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
        const auto opcode = static_cast<IROpcode>(number);
        if (TraitsOf(opcode).kind != IRKind::Vec4Alu || TraitsOf(opcode).Has(IRTrait::WideData) ||
            opcode == Vec4ByteExtract)
            continue;
        neverFolded.insert(opcode);
        for (uint32_t round = 0; round < 200; ++round) {
            const RefPtr<CIRInstruction> ir = test.CreateRandom(opcode);
            // Without an instruction nothing was tried, so the opcode must not count as one that
            // never folds.
            if (!ir) {
                neverFolded.erase(opcode);
                break;
            }
            test.SetSources(*ir);
            // Of a product only the low half is read.
            const uint32_t result = opcode == Vec4MultiplyWideS32 || opcode == Vec4MultiplyWideU32;
            SCOPED_TRACE(TestTools::ToText(*ir));
            // Destination and reference run are both taken before Fold gets hold of the
            // instruction.
            const SIRDestination destination = ir->Destination(result);
            const Registers expected = test.Run(*ir);
            const Folded folded =
                Fold(ir, result, *test.constants, test.Chance() ? kChangesRounding : kStrict);
            if (folded.isChanged)
                neverFolded.erase(opcode);
            SCOPED_TRACE(folded.instruction ? TestTools::ToText(*folded.instruction) : "none");
            // Where folding leaves no instruction, the value has to be in a register already, so
            // the registers are read as they were before any run.
            const Registers actual = folded.instruction ? test.Run(*folded.instruction) : test.registers;
            // Reads as the destination would be read, with the register that folding names in its
            // place.
            SIROperand read = destination;
            read.reg = folded.reg;
            for (uint32_t lane = 0; lane < ir->width; ++lane) {
                const uint32_t before = test.Component(expected, destination, lane / 4, lane % 4);
                const uint32_t now = test.Component(actual, read, lane / 4, lane % 4);
                EXPECT_TRUE(IsClose(before, now, destination.type))
                    << "lane " << lane << std::hex << ": " << now << " instead of " << before;
            }
        }
    }
    EXPECT_THAT(neverFolded, testing::ElementsAreArray(kNeverFolded));
}

// The constants that the rows below know.
constexpr std::pair<uint32_t, std::array<float, 4>> kKnownVectors[] = {
    {40, {1, 1, 1, 1}}, {41, {-1, -1, -1, -1}}, {42, {0, 0, 0, 0}}, {43, {1, 2, 0.5f, 1}},
    {44, {2, 2, 2, 2}}, {45, {3, 3, 3, 3}},     {46, {4, 4, 4, 4}}, {47, {0, 1, 0, 0}},
};
// Each value is inserted for all four components, without the mark that the float vectors above
// carry.
constexpr std::pair<uint32_t, uint32_t> kKnownIntegers[] = {{50, 0},          {51, 1}, {52, 7},   {53, 8},
                                                            {54, 0xFFFFFFFF}, {55, 4}, {56, 0xAB}};

// One row of the table: an instruction as text, what folding has to make of it, and what it may
// disregard. With the default nothing may be disregarded, so the result has to be exact.
struct Rewrite
{
    const char* from;
    const char* to; // or where its users look for the value from then on
    int options = kStrict;
};

// Rows that differ in their options show what each one permits. Multiplying by zero stays under
// kStrict, as -1 * 0 is -0 and infinity * 0 is NaN; it takes both kIgnoresZeroSign and
// kIgnoresNonFinite to make it 0. Packed immediates hold x in the lowest byte: r43 is 0x30204030,
// and 0x4030 where just x and y are written. The last bit insert puts 8 bits of 0xAB at bit 4 into
// all ones: 0xFFFFF00F | 0xAB0 = 0xFFFFFABF.
constexpr Rewrite kRewrites[] = {
    {"Vec4Multiply r10:f32 = r1.yyyy, r40", "Vec4Move(8) r10:f32 = r1.yyyy", kChangesRounding},
    {"Vec4Multiply r10:f32 = r1, r40", "r1", kChangesRounding},
    {"Vec4Multiply r10:f32 = r41, r1", "Vec4Move(8) r10:f32 = -r1", kChangesRounding},
    {"Vec4Multiply r10:f32 = r1, r42", "Vec4Multiply(8) r10:f32 = r1, 0x0"},
    {"Vec4Multiply r10:f32 = r1, r42", "Vec4Multiply(8) r10:f32 = r1, 0x0", kIgnoresZeroSign},
    {"Vec4Multiply r10:f32 = r1, r42", "Vec4Move(8) r10:f32 = 0x0", kIgnoresZeroSign | kIgnoresNonFinite},
    {"Vec4Add r10:f32 = r45, r1", "Vec4Add(8) r10:f32 = r1, 0x40400000"},
    {"Vec4Add r10:f32 = r1, r42", "Vec4Add(8) r10:f32 = r1, 0x0"},
    {"Vec4Add r10:f32 = r1, r42", "r1", kIgnoresZeroSign},
    {"Vec4Add r10:f32 = r1, r43", "Vec4AddPackedImmediate(8) r10:f32 = r1, 0x30204030"},
    {"Vec4Add r10.xy:f32 = r1, r43", "Vec4AddPackedImmediate(8) r10.xy:f32 = r1, 0x4030"},
    {"Vec4ShiftRight r10:u32 = r52, r1", "Vec4ShiftRight(8) r10:u32 = r52, r1"},
    {"Vec4ShiftRight r10:u32 = r50, r1", "Vec4Move(8) r10:u32 = 0x0"},
    {"Vec4ShiftRight r10:u32 = -r1, r50", "Vec4Move(8) r10:s32 = -r1"},
    {"Vec4MultiplyWideU32 r10:u32, r11:u32 = r1, r52", "Vec4MultiplyImmediateU32(8) r11:u32 = r1, 0x7"},
    {"Vec4MultiplyWideS32 r10:s32, r11:s32 = r54, r1", "Vec4Move(8) r11:s32 = -r1"},
    {"Vec4Divide r10:f32 = r40, r1", "Vec4Reciprocal(8) r10:f32 = r1"},
    {"Vec4Divide r10:f32 = r1, r46", "Vec4Divide(8) r10:f32 = r1, r46"},
    {"Vec4Divide r10:f32 = r1, r46", "Vec4Multiply(8) r10:f32 = r1, 0x3e800000", kChangesRounding},
    {"Vec4Xor r10:u32 = r1, r1", "Vec4Move(8) r10:u32 = 0x0"},
    {"Vec4And r10:u32 = r1.xxxx, r1.xxxx", "Vec4Move(8) r10:s32 = r1.xxxx"},
    {"Vec4Select r10:f32 = r45, r1; r0", "Vec4Select(8) r10:f32 = r1, 0x40400000; r0 {inverse}"},
    {"Vec4Select r10:f32 = r43, r1; r0",
     "Vec4SelectPackedImmediate(8) r10:f32 = r1, 0x30204030; r0 {inverse}"},
    {"Vec4Select r10:f32 = r44, r45; r0", "Vec4Select(8) r10:f32 = r44, 0x40400000; r0"},
    {"Vec4MultiplyAdd r10:f32 = r44, r45, r1", "Vec4MultiplyAdd(8) r10:f32 = r44, r45, r1"},
    {"Vec4MultiplyAdd r10:f32 = r44, r45, r1", "Vec4Add(8) r10:f32 = r1, 0x40c00000", kChangesRounding},
    {"Vec4MultiplyAdd r10:f32 = r42, r2, r1", "r1", kIgnoresZeroSign | kIgnoresNonFinite},
    {"Vec4MultiplyAdd r10:f32 = r41, r1, r42", "Vec4Move(8) r10:f32 = -r1", kIgnoresZeroSign},
    {"Vec4MultiplyAdd r10:f32 = r40, r1, r43", "Vec4AddPackedImmediate(8) r10:f32 = r1, 0x30204030"},
    {"Vec4MultiplyAdd r10:f32 = r1, r41, r2", "Vec4Add(8) r10:f32 = -r1, r2"},
    {"Vec4MultiplyAdd r10:f32 = r1, r2, r42", "Vec4Multiply(8) r10:f32 = r1, r2", kIgnoresZeroSign},
    {"Vec4MultiplyAdd r10:f32 = r1, r44, r42", "Vec4Multiply(8) r10:f32 = r1, 0x40000000", kIgnoresZeroSign},
    {"Vec4Interpolate r10:f32 = r42, r1, r2", "r2", kIgnoresZeroSign | kIgnoresNonFinite},
    {"Vec4Interpolate r10:f32 = r40, r1, r2", "r1", kIgnoresZeroSign | kIgnoresNonFinite},
    {"Vec4Interpolate r10:f32 = r40, r1, r2",
     "Vec4Interpolate(8) r10:f32 = r40, r1, r2"}, // r2 may be infinite
    {"Vec4Interpolate r10:f32 = r47, r1, r2", "Vec4Interpolate(8) r10:f32 = r47, r1, r2"},
    {"Vec4BitInsert r10:u32 = r53, r55, r56, r1", "Vec4BitInsert(8) r10:u32 = r53, 0x4, r56, r1"},
    {"Vec4BitInsert r10:u32 = r53, r55, r56, r54", "Vec4Move(8) r10:u32 = 0xfffffabf"},
    {"Vec4S32ToF32 r10:f32 = r52", "Vec4Move(8) r10:f32 = 0x40e00000"},
};

TEST(Vec4Fold, RewritesByKnownIdentities)
{
    TestTools::IRHome home(RenderCoreFamily::FamB);
    for (const Rewrite& row : kRewrites) {
        SCOPED_TRACE(row.from);
        CConstantRegisterTable constants;
        for (const auto& [reg, vector] : kKnownVectors)
            for (uint32_t c = 0; c < 4; ++c)
                ASSERT_EQ(constants.Insert(reg, c, {std::bit_cast<uint32_t>(vector[c]), true}),
                          ErrorCode::Success);
        for (const auto& [reg, value] : kKnownIntegers)
            for (uint32_t c = 0; c < 4; ++c)
                ASSERT_EQ(constants.Insert(reg, c, {value}), ErrorCode::Success);

        const RefPtr<CIRInstruction> ir = TestTools::ParseInstruction(home, row.from);
        ASSERT_TRUE(ir);
        // The last destination, which is the low half for the wide products and the sole one in
        // the other rows.
        const Folded folded = Fold(ir, ir->DestinationCount() - 1, constants, row.options);
        // A row such as "r1" expects no instruction at all, just the register that users read from
        // then on.
        EXPECT_EQ(folded.instruction ? TestTools::ToText(*folded.instruction)
                                     : "r" + std::to_string(folded.reg),
                  row.to);
    }
}

} // namespace
} // namespace OXA
