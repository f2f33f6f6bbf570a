// What folding makes of scalar instructions whose sources are known.
#include "ir/classes/alu/fold/fold.h"

#include "shared/folding.h"
#include "shared/ir_program_text.h"
#include "shared/operation_harness.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

using namespace Folding;
using enum IROpcode;
using enum RenderCoreFamily;

// Checks what Fold makes of scalar instructions when a table of constants describes some of their
// sources. The random tests run an instruction, fold it, run whatever took its place from the same
// starting registers and compare the channels; the others compare the text of a rewrite or expect
// none. ChooseConstants ties the two sides together, as it writes a value into the registers and
// the same value into the table. It has to follow ChooseOperands and FillSources, which decide
// where sources lie and what they hold, and precede both the first run and Fold.
class ScalarFoldTest : public OperationHarness
{
public:
    using OperationHarness::OperationHarness;

    // Describes the registers of the current round only. Fold may add what it learns about a
    // result, so the tests also look here afterwards.
    std::optional<CConstantRegisterTable> constants;

    // Some sources hold the same value in all channels, which is known.
    void ChooseConstants(const CIRInstruction& ir)
    {
        // Starts empty each time, since entries from the last round would be false for newly
        // filled registers.
        constants.emplace();
        const OperationMeaning& meaning = *MeaningOf(ir.opcode);
        for (uint32_t i = 0; i < meaning.sources.size(); ++i) {
            const SIRSource& source = ir.Source(i);
            // Immediates need no entry. A quarter of the registers stay unknown, so that Fold also
            // meets instructions with only some known sources.
            if (!source.IsRegister() || Next() % 4 == 0)
                continue;
            const IRDataType type = meaning.sources[i].type;
            const auto value =
                static_cast<uint32_t>(meaning.sources[i].values[Next() % meaning.sources[i].values.size()]);
            // An entry leaves 0 in the upper half, and a double with such an upper half could only
            // be zero or a denormal.
            if (type == IRDataType::F64)
                continue;
            // The upper half of a known 64-bit value is 0.
            const bool isWide = Is64Bit(type);
            // A span counts registers of eight dwords, so for a span of 2, dword 9 is element 1 of
            // the second register. Every channel gets the value, because an entry speaks for all
            // of them.
            for (uint32_t dword = 0; dword < 8u * source.span; ++dword)
                registers.general[source.reg + dword / 8][dword % 8] = isWide && dword % 2 ? 0 : value;
            // The key is the first register of the source, even if the source spans several.
            EXPECT_EQ(constants->Insert(source.reg, {value, IsFloat(type)}), ErrorCode::Success);
        }
    }
};

// What users find in a channel of the result, without whatever lies above a narrow value. Hardware may take
// denormals for zero, or not.
uint32_t ValueIn(const Registers& state, uint32_t reg, IRDataType type, uint32_t channel)
{
    // Meant for types of up to four bytes: nothing is cut from a dword, while a word loses 16
    // bits, so 0xABCD1234 becomes 0x1234. WholeValueIn takes care of 64-bit types.
    const uint32_t unused = 32 - 8 * GetDataTypeBytes(type);
    const uint32_t value = state.general[reg + channel / 8][channel % 8] << unused >> unused;
    // With an exponent of 0 only the sign is left: 0x80000001 becomes 0x80000000. Zeros of
    // different sign therefore still differ.
    return type == IRDataType::F32 && !(value & 0x7F800000) ? value & 0x80000000 : value;
}

// Goes through all scalar opcodes that have a value fold and compares two runs with each other,
// not with the computed meaning. The first run and the text are taken before Fold, so neither
// depends on whether Fold alters the instruction itself.
TEST(ScalarFold, LeavesTheValueThatTheProgramWouldHaveComputed)
{
    for (const RenderCoreFamily family : {FamA, FamC}) {
        ScalarFoldTest test(family);
        for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
            const auto opcode = static_cast<IROpcode>(number);
            // Value folds are looked up by the vec4 opcode, hence the detour through the twin.
            if (TraitsOf(opcode).kind != IRKind::ScalarAlu || !FindValueFold(Vec4TwinOf(opcode)))
                continue;
            bool isFolded = false;
            // Lives outside the loop because the last check needs to know whether this family
            // could create the instruction at all.
            RefPtr<CIRInstruction> ir;
            for (uint32_t round = 0; round < 200; ++round) {
                ir = test.CreateFor(opcode, test.Chance() ? 8 : 16, test.Next() % 4 == 0);
                if (!ir || MeaningOf(opcode)->judged != Judged::Alone)
                    break;
                test.ChooseOperands(*ir);
                test.FillSources(*ir, test.Next() % 1000);
                test.ChooseConstants(*ir);
                // Of a product only the low half is read.
                const uint32_t result = opcode == ScalarMultiplyWideS32 || opcode == ScalarMultiplyWideU32;
                const uint32_t reg = ir->Destination(result).reg;
                const std::string before = ToText(*ir);
                const Registers expected = test.Run(*ir);
                // A product that is rounded before the sum may be far away from one that is not.
                const bool changesRounding = opcode != ScalarMultiplyAdd && test.Chance();
                const Folded folded =
                    Fold(ir, result, *test.constants, changesRounding ? kChangesRounding : kStrict);
                isFolded |= folded.isChanged;
                // Without an instruction the value must already lie in folded.reg, so it is read
                // from the registers as they were before any run.
                const Registers actual = folded.instruction ? test.Run(*folded.instruction) : test.registers;
                const OperationMeaning& meaning = *MeaningOf(opcode);
                const IRDataType type = meaning.results[result].type;
                for (uint32_t channel = 0; channel < ir->width; ++channel) {
                    const uint32_t was = ValueIn(expected, reg, type, channel);
                    const uint32_t is = ValueIn(actual, folded.reg, type, channel);
                    // The result index may be 0 or 1, so the earlier value is put in both places.
                    if (!IsAsGood(meaning, result, is, {.values = {was, was}})) {
                        ADD_FAILURE()
                            << before << " became "
                            << (folded.instruction ? ToText(*folded.instruction) : "nothing") << std::hex
                            << "\nchannel " << channel << ": " << is << " instead of " << was;
                        // The break leaves only the loop over channels; this ends the rounds too,
                        // so an opcode reports one wrong channel at most.
                        round = 200;
                        break;
                    }
                }
            }
            // One change in all rounds is enough. Without this check, a fold that never applied
            // would pass unnoticed.
            EXPECT_TRUE(!ir || isFolded) << TraitsOf(opcode).name;
        }
    }
}

// One of 32 or 64 bits.
uint64_t WholeValueIn(const Registers& state, uint32_t reg, IRDataType type, uint32_t channel)
{
    if (!Is64Bit(type))
        return ValueIn(state, reg, type, channel);
    // Four channels share a register, lower dword first: channel 5 is in dwords 2 and 3 of the
    // second register.
    const auto& pair = state.general[reg + channel / 4];
    return pair[channel % 4 * 2] | uint64_t{pair[channel % 4 * 2 + 1]} << 32;
}

// Folds strictly and expects equal bits, unlike the test above. It also checks what Fold enters in
// the table about the result.
TEST(ScalarFold, KnowsLowerHalvesOfWideValues)
{
    for (const RenderCoreFamily family : {FamB, FamC}) {
        ScalarFoldTest test(family);
        uint32_t changed = 0, known = 0;
        for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
            const auto opcode = static_cast<IROpcode>(number);
            const SIROpcodeTraits& traits = TraitsOf(opcode);
            const bool isWide = traits.kind == IRKind::ScalarAlu && traits.Has(IRTrait::WideData);
            if (!isWide && opcode != ScalarPack64 && opcode != ScalarUnpack64)
                continue;
            // A failure ends the rounds of this opcode and, as it stays recorded, those of all
            // later ones.
            for (uint32_t round = 0; round < 200 && !testing::Test::HasFailure(); ++round) {
                const RefPtr<CIRInstruction> ir =
                    test.CreateFor(opcode, test.Chance() ? 8 : 16, test.Next() % 4 == 0);
                if (!ir || MeaningOf(opcode)->judged != Judged::Alone)
                    break;
                // ChooseOperands may move the result onto a source. The entry found for it later
                // could then be the one of that source, so the register is kept here and put back.
                const uint32_t reg = ir->Destination(0).reg; // not that of a source
                test.ChooseOperands(*ir);
                ir->Destination(0).reg = reg;
                test.FillSources(*ir, test.Next() % 1000);
                test.ChooseConstants(*ir);
                SCOPED_TRACE(ToText(*ir));
                const Registers expected = test.Run(*ir);
                const Folded folded = Fold(ir, 0, *test.constants, kStrict);
                changed += folded.isChanged;
                const Registers actual = folded.instruction ? test.Run(*folded.instruction) : test.registers;
                const IRDataType type = MeaningOf(opcode)->results[0].type;
                const SIRConstant* constant = test.constants->Find(reg);
                known += constant != nullptr;
                for (uint32_t channel = 0; channel < ir->width; ++channel) {
                    const uint64_t value = WholeValueIn(expected, reg, type, channel);
                    EXPECT_EQ(WholeValueIn(actual, folded.reg, type, channel), value);
                    if (constant) {
                        // All 64 bits count: an entry of 7 is wrong for 0xFFFFFFFF00000007.
                        EXPECT_EQ(constant->value, value);
                    }
                }
            }
        }
        // Both counts add up over all opcodes of a family, and make sure that the comparisons
        // above had something to compare.
        EXPECT_GT(changed, 100u);
        EXPECT_GT(known, 20u);
    }
}

// Gives the form in which the table and the expected texts hold floats: 1 is 0x3F800000 and 3 is
// 0x40400000.
constexpr uint32_t Bits(float value) { return std::bit_cast<uint32_t>(value); }

// What the rows below know; r60 and r61 are flags.
constexpr std::pair<uint32_t, SIRConstant> kKnown[] = {
    {40, {Bits(1), true}},
    {41, {Bits(-1), true}},
    {42, {Bits(0), true}},
    {43, {Bits(4), true}},
    {44, {Bits(3), true}},
    {50, {0}},
    {51, {1}},
    {52, {7}},
    {53, {8}},
    {54, {0xFFFFFFFF}},
    {60, {0}},
    {61, {1}},
};

// Registers in a row that kKnown doesn't list, such as r1, r2 and r9, are unknown to the fold.
struct Rewrite
{
    const char* from;
    const char* to; // or where its users look for the value from then on
    // Rows that are only right with looser rules name them; the others must hold under strict
    // ones.
    int options = kStrict;
};

// Operands read through kKnown: 7 * 8 becomes 0x38, a remainder by 8 the mask 0x7, a division by 4
// a product with 0.25. Some rows expect the instruction to stay, since an unsigned extract of the
// low 8 bits is a mask, but a signed one must also extend the sign. A known first operand of
// ScalarSelect moves to second place, which inverts the condition.
constexpr Rewrite kRewrites[] = {
    // It makes zeros of denormals.
    {"ScalarMultiply r10 = r1, r40", "ScalarMultiply(8) r10:f32 = r1, 0x3f800000"},
    {"ScalarMultiply r10 = r1, r40", "r1", kChangesRounding},
    {"ScalarMultiply r10 = r41, r1", "ScalarMove(8) r10:f32 = -r1", kChangesRounding},
    {"ScalarAdd r10 = r44, r1", "ScalarAdd(8) r10:f32 = r1, 0x40400000"},
    {"ScalarAdd r10 = r1, r42", "r1", kIgnoresZeroSign},
    {"ScalarAddS32 r10 = r1[3], r50", "BroadcastElement(8) r10 = r1[3]"},
    {"ScalarAnd r10 = r1, r54", "r1"},
    {"ScalarMinimumU32 r10 = r50, r1", "ScalarMove(8) r10:u32 = 0x0"},
    // -7 / 4 is -1, a shift gives -2.
    {"ScalarQuotientS32 r10 = r1, r53", "ScalarQuotientS32(8) r10:s32 = r1, 0x8"},
    {"ScalarQuotientU32 r10 = r1, r53", "ScalarShiftRight(8) r10:b32 = r1, 0x3"},
    {"ScalarRemainderU32 r10 = r1, r53", "ScalarAnd(8) r10:b32 = r1, 0x7"},
    {"ScalarDivide r10 = r40, r1", "ScalarReciprocal(8) r10:f32 = r1"},
    {"ScalarDivide r10 = r1, r43", "ScalarMultiply(8) r10:f32 = r1, 0x3e800000", kChangesRounding},
    {"ScalarMultiplyAdd r10 = r1, r41, r2", "ScalarAdd(8) r10:f32 = -r1, r2"},
    {"ScalarMultiplyAddS32 r10, r11 = r52, r53, r1", "ScalarAddS32(8) r10:s32 = r1, 0x38"},
    {"ScalarMultiplyAddS32 r10, r11 = r1, r53, r50", "ScalarShiftLeft(8) r10:b32 = r1, 0x3"},
    {"ScalarMultiplyAddS32 r10, r11 = |r1|, r53, r50",
     "ScalarMultiplyAddS32(8) r10:s32, r11:s32 = |r1|, 0x8, 0x0"},
    {"ScalarMultiplyAddS32 r10, r11 = r52, r1, r2", "ScalarMultiplyAddS32(8) r10:s32, r11:s32 = r1, 0x7, r2"},
    {"ScalarMultiplyAddU32 r10, r11 = r1, r52, r53",
     "ScalarMultiplyAddU32(8) r10:u32, r11:u32 = r1, 0x7, 0x8"},
    {"ScalarBitExtractU32 r10 = r53, r50, r1", "ScalarAnd(8) r10:b32 = r1, 0xff"},
    {"ScalarBitExtractU32 r10 = r54, r53, r1", "ScalarShiftRight(8) r10:b32 = r1, 0x8"},
    {"ScalarBitExtractS32 r10 = r54, r53, r1", "ScalarShiftRightSigned(8) r10:b32 = r1, 0x8"},
    {"ScalarBitExtractS32 r10 = r53, r50, r1", "ScalarBitExtractS32(8) r10:s32 = r53, r50, r1"},
    {"ScalarBitExtractS32 r10 = r50, r2, r1", "ScalarMove(8) r10:s32 = 0x0"},
    {"ScalarPack64 r10..11 = r52, r54", "ScalarLoadImmediate64(8) r10..11:f64 = 0x7, 0xffffffff"},
    {"ScalarSelect r10:f32 = r44, r1; r9", "ScalarSelect(8) r10:f32 = r1, 0x40400000; r9 {inverse}"},
    {"ScalarSelect r10:f32 = r1, r2; r60", "r2"},
    {"ScalarSelect r10:f32 = r1, r2; r61", "r1"},
};

TEST(ScalarFold, RewritesByKnownIdentities)
{
    IRHome home(FamC);
    for (const Rewrite& row : kRewrites) {
        SCOPED_TRACE(row.from);
        // Made anew for each row, so that nothing Fold learned about r10 reaches the next one.
        CConstantRegisterTable constants;
        for (const auto& [reg, constant] : kKnown)
            ASSERT_EQ(constants.Insert(reg, constant), ErrorCode::Success);
        const RefPtr<CIRInstruction> ir = ParseInstruction(home, row.from);
        ASSERT_TRUE(ir);
        const Folded folded = Fold(ir, 0, constants, row.options);
        // Without a new instruction the register's name is compared, which is how rows such as
        // "r1" are met.
        EXPECT_EQ(folded.instruction ? ToText(*folded.instruction) : "r" + std::to_string(folded.reg),
                  row.to);
    }
}

// A precise product stays though nothing reads it. What it became would write to any register.
TEST(ScalarFold, LeavesProductsWithoutARegisterForTheLowHalf)
{
    IRHome home(FamC);
    for (const char* type : {"S32", "U32"})
        for (const char* factors : {"r1, r50", "r1, r51", "r1, r53", "r52, r53"}) {
            // The factors 0, 1, 8 and the pair 7 and 8 would otherwise invite a constant, a copy,
            // a shift and a product known in advance.
            CConstantRegisterTable constants;
            for (const auto& [reg, constant] : kKnown)
                ASSERT_EQ(constants.Insert(reg, constant), ErrorCode::Success);
            // The dash leaves out destination 1, the low half, which is the one Fold is asked
            // about below.
            const RefPtr<CIRInstruction> ir = ParseInstruction(
                home, std::string("ScalarMultiplyWide") + type + " r10, -, r12 = " + factors + " {precise}");
            ASSERT_TRUE(ir);
            EXPECT_FALSE(Fold(ir, 1, constants, kStrict).isChanged) << type << " " << factors;
        }
}

// Ignores what Fold returns and runs the same instruction again, so whatever Fold did to it must
// leave every register and flag as before.
TEST(ScalarFold, ComparesAsBefore)
{
    for (const RenderCoreFamily family : {FamA, FamD}) {
        ScalarFoldTest test(family);
        uint32_t known = 0;
        for (const IROpcode opcode : {ScalarCompare, ScalarCompareS32, ScalarCompareU32})
            for (uint32_t round = 0; round < 200; ++round) {
                const RefPtr<CIRInstruction> ir = test.CreateFor(opcode, 16, test.Chance());
                test.ChooseOperands(*ir);
                test.FillSources(*ir, test.Next() % 1000);
                test.ChooseConstants(*ir);
                SCOPED_TRACE(ToText(*ir));
                const Registers expected = test.Run(*ir);
                Fold(ir, 0, *test.constants, kStrict);
                EXPECT_EQ(test.Run(*ir).ChangesSince(expected), "") << ToText(*ir);
                const uint32_t flag = ir->ExtraDestination(0).reg;
                if (const SIRConstant* constant = test.constants->Find(flag)) {
                    // All compares here have 16 channels, so a known flag is set for all of them
                    // or for none.
                    EXPECT_EQ(expected.flags[flag], constant->value ? 0xFFFF : 0);
                    ++known;
                }
            }
        // Of the 600 rounds of each family more than 100 must end with a known flag, or the check
        // above would say little.
        EXPECT_GT(known, 100u);
    }
}

} // namespace
} // namespace OXA::TestTools
