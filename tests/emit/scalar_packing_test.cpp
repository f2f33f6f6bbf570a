// Operands may hold narrower values than the operation computes with: 16-bit floats, or integers of 8 and 16
// bits, each in a dword of its own or two to a dword.
#include "device/products.h"
#include "ir/type_codes.h"
#include "shared/ir_program_text.h"
#include "shared/operation_harness.h"
#include "shared/operation_signature.h"
#include "shared/random_programs.h"

#include <gtest/gtest.h>

#include <cstring>

namespace OXA::TestTools {
namespace {

using enum IROpcode;
using enum RenderCoreFamily;

// Runs scalar operations whose operands are bytes, words or 16-bit floats and compares each
// channel with what the table of meanings computes from the widened values. For each opcode and
// seed a PackedOperation decides on the operands in Choose; Check then fills the registers, runs
// the code and judges the result. Compares have a path of their own, CheckCompare, which makes its
// choices itself. The harness keeps the registers from before the run, and both checks still read
// them afterwards for predicates, so nothing may refill them in between.
constexpr IROpcode kOperations[] = {
    ScalarMove,
    ScalarNot,
    ScalarAnd,
    ScalarOr,
    ScalarXor,
    ScalarShiftLeft,
    ScalarShiftRight,
    ScalarShiftRightSigned,
    ScalarAddS32,
    ScalarAddU32,
    ScalarSubtractU32,
    ScalarMaximumS32,
    ScalarMaximumU32,
    ScalarMinimumS32,
    ScalarMinimumU32,
    ScalarSelect,
    ScalarQuotientS32,
    ScalarMultiplyAddS32,
    ScalarMultiplyAddU32,
    // Floats.
    ScalarAdd,
    ScalarMultiply,
    ScalarMaximum,
    ScalarMinimum,
    ScalarFraction,
    ScalarRoundDown,
    ScalarRoundEven,
    ScalarMultiplyAdd,
    ScalarInterpolate,
    ScalarSqrt,
    ScalarReciprocal,
    ScalarPower,
    ScalarDivide,
    ScalarCos,
    ScalarSin,
    ScalarExp2,
    ScalarLog2,
    ScalarRsqrt,
    // Conversions.
    ScalarS32ToF32,
    ScalarU32ToF32,
    ScalarF32ToS32,
    ScalarF32ToU32,
    ScalarCountBits,
};

// Whatever is neither a dword nor a word counts as a byte.
uint32_t BytesOf(const SIROperand& operand)
{
    return operand.packing == Packing::Dword ? 4 : operand.packing == Packing::Word ? 2 : 1;
}
// True for 16-bit integers as well, so callers that mean floats ask for the type too.
bool IsHalf(const SIROperand& operand) { return operand.packing == Packing::Word; }

// One operation with operands by chance.
class PackedOperation
{
public:
    // The seed decides on the device as well as on all later choices, so the same family and seed
    // repeat a case.
    PackedOperation(RenderCoreFamily family, uint32_t seed) : harness(AnyDevice(family, seed), seed) {}

    // Open to the tests, which create the instruction with it before they pass it to the methods
    // below.
    OperationHarness harness;

    // Has to come before Check, which relies on the packings, the channel group and the tied
    // source set here.
    void Choose(CIRInstruction& ir);
    bool Check(CIRInstruction& ir);
    // Takes the place of both Choose and Check.
    bool CheckCompare(CIRInstruction& ir);

private:
    void ChoosePacking(CIRInstruction& ir);
    void ChooseChannels(CIRInstruction& ir);
    void TakeOver(SIRSource& source, SIRDestination& result);
    // What the source's channels are for the operation.
    uint64_t PutValue(const CIRInstruction& ir, uint32_t source, uint32_t channel);
    bool IsRight(const CIRInstruction& ir, uint32_t value, const OperationResult& expected) const;
};

void PackedOperation::ChoosePacking(CIRInstruction& ir)
{
    const OperationMeaning& meaning = *MeaningOf(ir.opcode);
    // The result comes first, so operands[1] is the first source. The conversion rule below
    // depends on this order.
    std::vector<std::pair<SIROperand*, bool>> operands = {
        {&ir.Destination(0), IsFloat(meaning.results[0].type)}};
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i)
        operands.emplace_back(&ir.Source(i), IsFloat(meaning.sources[i].type));
    const bool hasHalves = harness.home.generation >= Generation::FamC;
    constexpr Packing kPackings[] = {Packing::Dword, Packing::Word, Packing::Byte};
    for (const auto& [operand, isFloat] : operands) {
        // The number of choices limits the packing: floats get a dword, or also a word from FamC
        // on, but never a byte, while integers get all three.
        operand->packing = kPackings[harness.Next() % (isFloat ? 1 + hasHalves : 3)];
        operand->halfStride = operand->packing != Packing::Dword && harness.Chance();
    }
    // Conversions to narrow integers clamp, so nobody asks for them.
    if (!operands[0].second && operands[1].second)
        ir.Destination(0).packing = Packing::Dword;
    // In vec4 form halves lie close together, on some chips only among themselves.
    const bool isSpaced = !HasPackedHalves(harness.home.platform);
    // One operand that isn't a word is enough, be it the result or an integer.
    const bool isMixed = !std::ranges::all_of(operands, [](const auto& o) { return IsHalf(*o.first); });
    // Replaces the random stride of floats: halves lie close together wherever the chip allows it.
    // On a chip that needs them apart in mixed company, each keeps a dword of its own.
    for (const auto& [operand, isFloat] : operands)
        if (isFloat)
            operand->halfStride = IsHalf(*operand) && !(isSpaced && isMixed);
    // At two bytes per channel 16 channels fill one register. Eight channels would give 8 / 16 =
    // 0, hence the minimum of 1.
    for (const auto& [operand, isFloat] : operands)
        if (operand->halfStride)
            operand->span = static_cast<uint8_t>(std::max(ir.width / 16, 1));
}

// The flags of channels from 16 on have an odd number.
void PackedOperation::ChooseChannels(CIRInstruction& ir)
{
    // Counts in units of eight channels: a width of 8 allows groups 0 to 3, a width of 16 only 0
    // and 2, so the channels stay within 32.
    ir.channelGroup = static_cast<uint8_t>(harness.Next() % (32 / ir.width) * (ir.width / 8));
    const bool isUpper = ir.channelGroup >= 2;
    // Written flags go to register 2 or 3 and read ones come from 0 or 1, so the two never overlap
    // here.
    if (ir.ExtraDestinationCount() != 0)
        ir.ExtraDestination(0).reg = 2 + isUpper;
    if (ir.ExtraSourceCount() != 0) {
        ir.ExtraSource(0).reg = isUpper;
        ir.SetPredicateInverse(ir.IsPredicated() && harness.Chance(), 0);
    }
}

// Packings come first, because the tied source copies that of the result and TakeOver compares the
// spans that follow from it.
void PackedOperation::Choose(CIRInstruction& ir)
{
    ChoosePacking(ir);
    const OperationMeaning& meaning = *MeaningOf(ir.opcode);
    ChooseChannels(ir);
    // Only floats saturate here, even if the meaning would allow it for an integer result.
    ir.Destination(0).saturate =
        meaning.results[0].saturates && IsFloat(meaning.results[0].type) && harness.Chance();
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i)
        if (IsFloat(meaning.sources[i].type) && ir.AcceptsSourceModifiers()) {
            ir.Source(i).absolute = harness.Next() % 4 == 0;
            ir.Source(i).negate = harness.Next() % 4 == 0;
        }
    // What a predicate leaves out has an old value, which lies as the new one does.
    ir.AddTiedSources();
    if (ir.TiedSourceCount() != 0) {
        // Assigns only the part that sources and destinations have in common, so the old value
        // gets the packing, stride and span of the result.
        static_cast<SIROperand&>(ir.TiedSource(0)) = ir.Destination(0);
        // In a register of its own the old value must first find its way into the result; in the
        // same one it is already there.
        ir.TiedSource(0).reg = harness.Chance() ? 100 : ir.Destination(0).reg;
    } else if (!ir.RequiresDistinctDestination() && !ir.HasRegisterAccessRecord() && harness.Chance()) {
        // The overlap is left out where the instruction asks for a separate destination or keeps a
        // record of its register accesses.
        TakeOver(ir.Source(harness.Next() % ir.GetRegularSourceCount()), ir.Destination(0));
    }
}

// Allocators let a result have any register of a source that is read before it is written.
void PackedOperation::TakeOver(SIRSource& source, SIRDestination& result)
{
    source.reg = 100; // away from the others
    // A source in r100 and a wider result in r99 and r100 share the last register. A wider source
    // in r100 and r101 gives either of them to the result, and equal spans coincide.
    result.reg = source.span < result.span   ? source.reg - 1
                 : source.span > result.span ? source.reg + harness.Next() % 2
                                             : source.reg;
}

// Stores a value as the operand lays it out and returns it as the operation should see it, widened
// to 32 bits and with modifiers applied. The expected result is computed from the returned value,
// so both must describe the same number.
uint64_t PackedOperation::PutValue(const CIRInstruction& ir, uint32_t source, uint32_t channel)
{
    const SIRSource& operand = ir.Source(source);
    const OperandMeaning& meaning = MeaningOf(ir.opcode)->sources[source];
    constexpr uint32_t kDenormal = 0x116C2;
    uint64_t value = meaning.values[harness.Next() % meaning.values.size()];
    // As a float this value is a denormal, which hardware may or may not take for zero. The swap
    // happens before the type is looked at, so integers lose it too.
    if (value == kDenormal)
        value = 0;
    const bool isFloat = IsFloat(meaning.type), isHalf = isFloat && IsHalf(operand);
    if (isHalf)
        value = ToHalf(FromRaw<float>(value)).bits;
    // Channel 5 starts at byte 10 with half the stride and at byte 20 otherwise. Bytes also lie
    // two apart, never one.
    auto* const place = reinterpret_cast<uint8_t*>(harness.registers.general[operand.reg].data()) +
                        channel * (operand.halfStride ? 2 : 4);
    // Copies just the low bytes. What lies between narrow values stays random, so code that reads
    // too much gets a wrong result.
    std::memcpy(place, &value, BytesOf(operand));
    if (isFloat) {
        // Converts back from the half, as rounding may have changed the value and the register
        // holds only the rounded one.
        if (isHalf)
            value = ToRaw(static_cast<float>(ToDouble({static_cast<uint16_t>(value)})));
        constexpr uint32_t kSign = 0x80000000;
        // The absolute value is taken before the negation, so with both modifiers 2 and -2 turn
        // into -2.
        return (operand.absolute ? value & ~kSign : value) ^ (operand.negate ? kSign : 0);
    }
    // Shifting up and down again extends the value: a byte 0xFE becomes 0xFFFFFFFE if signed and
    // 0xFE if not.
    const uint32_t unused = 64 - 8 * BytesOf(operand);
    return static_cast<uint32_t>(IsSigned(meaning.type) ? static_cast<int64_t>(value << unused) >> unused
                                                        : value << unused >> unused);
}

// The expected value was computed with 32 bits, so it is narrowed here to what the result can
// hold.
bool PackedOperation::IsRight(const CIRInstruction& ir, uint32_t value, const OperationResult& expected) const
{
    const OperationMeaning& meaning = *MeaningOf(ir.opcode);
    const SIRDestination& result = ir.Destination(0);
    const bool isFloat = IsFloat(meaning.results[0].type);
    if (isFloat && IsHalf(result)) {
        const double half = ToDouble({static_cast<uint16_t>(value)});
        const double wanted = ToDouble(ToHalf(FromRaw<float>(expected.values[0])));
        // Allows a relative error of 1/500, which near 1 is about two steps of a half.
        return half == wanted || !(std::fabs(half - wanted) > std::fabs(wanted) / 500);
    }
    // Made with 64 bits so that the shift by 32 for a dword is valid. For a byte, 0x1FE expects
    // 0xFE.
    const uint64_t mask = (uint64_t{1} << 8 * BytesOf(result)) - 1;
    constexpr double kSmallest = std::numeric_limits<float>::min();
    // Besides equal bits, the tolerance of the meaning counts, and so does a zero of either sign
    // in place of a float below the normal range.
    return value == (expected.values[0] & mask) || IsAsGood(meaning, 0, value, expected) ||
           (isFloat && (value & 0x7FFFFFFF) == 0 &&
            std::fabs(FromRaw<float>(expected.values[0])) < kSmallest);
}

bool PackedOperation::Check(CIRInstruction& ir)
{
    const OperationMeaning& meaning = *MeaningOf(ir.opcode);
    const SIRDestination& result = ir.Destination(0);
    OperationRun run{};
    run.width = ir.width;
    run.firstChannel = 8 * ir.channelGroup;
    run.saturate = result.saturate;
    // Must come before PutValue, whose values it would overwrite.
    harness.FillRandom();
    for (uint32_t channel = 0; channel < ir.width; ++channel) {
        for (uint32_t i = 0; i < meaning.sources.size(); ++i)
            run.sources[i][channel] = PutValue(ir, i, channel);
        // A flag register has 16 places, so channels from 24 on begin at place 8 of theirs. In
        // run.flags they are numbered from 0 again.
        if (ir.ExtraSourceCount())
            run.flags |= uint32_t{harness.registers.Flag(ir.ExtraSource(0), run.firstChannel % 16 + channel)}
                         << channel;
    }
    const Registers after = harness.Run(ir);
    for (uint32_t channel = 0; channel < ir.width; ++channel) {
        const uint32_t value = after.Value(result, channel);
        // A plain predicate leaves out channels whose flag is 0, an inverse one those whose flag
        // is 1.
        const bool isLeftOut =
            ir.IsPredicated() && (run.flags >> channel & 1) == uint32_t{ir.GetPredicateInverse()};
        OperationResult expected = meaning.compute(run, channel);
        // Left-out channels must show the old value bit for bit, read from the registers before
        // the run; no tolerance applies to them.
        if (isLeftOut)
            expected.values[0] = harness.registers.Value(ir.TiedSource(0), channel);
        if (isLeftOut ? value == expected.values[0] : IsRight(ir, value, expected))
            continue;
        harness.code.Reset();
        ADD_FAILURE() << ToText(ir) << " channel " << channel << ": " << std::hex << value << " instead of "
                      << expected.values[0] << " of " << run.sources[0][channel] << ", "
                      << run.sources[1][channel] << "\n"
                      << testing::PrintToString(harness.LinesOf(ir));
        return false;
    }
    return true;
}

bool PackedOperation::CheckCompare(CIRInstruction& ir)
{
    const OperationMeaning& meaning = *MeaningOf(ir.opcode);
    const bool isFloat = IsFloat(meaning.sources[0].type);
    const bool hasHalves = harness.home.generation >= Generation::FamC;
    constexpr Packing kPackings[] = {Packing::Dword, Packing::Word, Packing::Byte};
    for (SIRSource& source : ir.Sources()) {
        source.packing = kPackings[harness.Next() % (isFloat ? 1 + hasHalves : 3)];
        // Halves lie close together wherever the platform has that form; the stride of narrow
        // integers is left to chance. No result takes part in this choice, as the mask is always
        // 32 bits wide.
        source.halfStride = source.packing != Packing::Dword &&
                            (isFloat ? HasPackedHalves(harness.home.platform) : harness.Chance());
        if (source.halfStride)
            source.span = static_cast<uint8_t>(std::max(ir.width / 16, 1));
    }
    // Picks one of the values 1 to 6 and so never 0.
    ir.SetComparison(static_cast<Comparison>(1 + harness.Next() % 6));
    ChooseChannels(ir);
    OperationRun run{};
    run.width = ir.width;
    run.firstChannel = 8 * ir.channelGroup;
    run.comparison = ir.GetComparison();
    harness.FillRandom();
    for (uint32_t channel = 0; channel < ir.width; ++channel)
        for (uint32_t i = 0; i < 2; ++i)
            run.sources[i][channel] = PutValue(ir, i, channel);
    const Registers after = harness.Run(ir);
    // With a predicate the first destination doesn't count as a mask, so there must be a second
    // one.
    const bool hasResult = ir.DestinationCount() > ir.IsPredicated();
    for (uint32_t channel = 0; channel < ir.width; ++channel) {
        const uint32_t place = run.firstChannel % 16 + channel;
        const bool takesPart = !ir.IsPredicated() ||
                               harness.registers.Flag(ir.ExtraSource(0), place) != ir.GetPredicateInverse();
        const OperationResult expected = meaning.compute(run, channel);
        const bool flag = after.Flag(ir.ExtraDestination(0), place);
        // The mask is judged only in channels that take part; the others may hold anything.
        const bool isMaskRight =
            !hasResult || !takesPart ||
            after.Value(ir.Destination(0), channel) == static_cast<uint32_t>(expected.values[0]);
        // A left-out channel must end with the value that left it out, 0 for a plain predicate and
        // 1 for an inverse one.
        if (flag == (takesPart ? expected.flag : ir.GetPredicateInverse()) && isMaskRight)
            continue;
        harness.code.Reset();
        ADD_FAILURE() << ToText(ir) << " channel " << channel << std::hex << " of " << run.sources[0][channel]
                      << ", " << run.sources[1][channel] << "\n"
                      << testing::PrintToString(harness.LinesOf(ir));
        return false;
    }
    return true;
}

class PackedOperands : public testing::TestWithParam<RenderCoreFamily>
{
};

TEST_P(PackedOperands, HoldNarrowValues)
{
    const Seeds rounds(64);
    for (const IROpcode opcode : kOperations)
        for (const uint32_t round : rounds) {
            // The opcode is part of the seed, so operations don't all repeat the same choices in a
            // round.
            PackedOperation operation(GetParam(), round * 10000 + static_cast<uint32_t>(opcode));
            // The remainder binds tighter than the shift, so widths alternate between 8 and 16.
            const RefPtr<CIRInstruction> ir =
                operation.harness.CreateFor(opcode, 8 << round % 2, operation.harness.Chance());
            ASSERT_TRUE(ir);
            operation.Choose(*ir);
            // Ends the rounds of this opcode only; the next one still gets its turn.
            if (!operation.Check(*ir))
                break;
        }
}

// A flag for each channel, and a mask of 32 bits where somebody wants one.
TEST_P(PackedOperands, AreCompared)
{
    const Seeds rounds(64);
    for (const IROpcode opcode : {ScalarCompare, ScalarCompareS32, ScalarCompareU32})
        for (const uint32_t round : rounds) {
            PackedOperation operation(GetParam(), round * 10000 + static_cast<uint32_t>(opcode));
            const RefPtr<CIRInstruction> ir =
                operation.harness.CreateFor(opcode, 8 << round % 2, operation.harness.Chance());
            ASSERT_TRUE(ir);
            if (!operation.CheckCompare(*ir))
                break;
        }
}

// Two constants share a dword, which all channels read.
TEST(PackedHalfForm, MayBeAPartOfTheFirstDword)
{
    for (const uint32_t width : {8, 16})
        for (const uint32_t part : {0, 1}) {
            OperationHarness harness{FamD};
            const RefPtr<CIRInstruction> ir = harness.CreateFor(ScalarAdd, width);
            ASSERT_TRUE(ir);
            harness.FillRandom();
            // The second source becomes one 16-bit element, 0 or 1, of its first dword.
            ir->SetSourceElement(1, ir->Source(1).reg, part);
            ir->Source(1).elementScaled = true;
            ir->Source(1).packing = Packing::Word;
            // The low half 0x3800 is 0.5 and the high half 0x4200 is 3, so part 0 gives 2 + 0.5 =
            // 2.5 and part 1 gives 2 + 3 = 5.
            const uint32_t constants = 0x42003800; // 3 and 0.5
            // Sets only the first dword. The rest of the register stays random, so a channel that
            // read further along would be wrong.
            std::memcpy(harness.registers.general[ir->Source(1).reg].data(), &constants, 4);
            const float two = 2;
            for (uint32_t channel = 0; channel < width; ++channel)
                std::memcpy(reinterpret_cast<uint8_t*>(harness.registers.general[ir->Source(0).reg].data()) +
                                4 * channel,
                            &two, 4);
            const Registers after = harness.Run(*ir);
            for (uint32_t channel = 0; channel < width; ++channel)
                EXPECT_EQ(FromRaw<float>(after.Value(ir->Destination(0), channel)), part ? 5 : 2.5);
        }
}

// All four families take part, since narrow integers exist before FamC even though halves don't.
INSTANTIATE_TEST_SUITE_P(, PackedOperands, testing::Values(FamA, FamB, FamC, FamD));

} // namespace
} // namespace OXA::TestTools
