// What the table of meanings leaves out: operations that only make sense together, and rare forms of
// operands.
#include "ir/classes/alu/scalar_alu/scalar_alu.h"

#include "shared/ir_program_text.h"
#include "shared/operation_harness.h"
#include "shared/operation_signature.h"
#include "support/bit_set.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>

namespace OXA::TestTools {
namespace {

using enum IROpcode;
using enum RenderCoreFamily;

// Opcode numbers without a name have no description to go by, so the name is tested before the
// kind. Opcodes with wide data are left out too, which lets the loops below run over the plain
// range of numbers.
bool IsScalarAlu(IROpcode opcode)
{
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    return traits.name && traits.kind == IRKind::ScalarAlu && !traits.Has(IRTrait::WideData);
}
// The reference points into the object that the pointer holds. With a temporary pointer it lasts
// until the end of the full expression, which is enough for the one-line checks below.
CIRScalarAlu& AsAlu(const RefPtr<CIRInstruction>& ir) { return As<CIRScalarAlu>(*ir); }

// --- Quotients and roots: an approximation, which multiply-adds refine where it is not final.

struct Value
{
    uint32_t reg;
    // Says which step's extra precision the register carries. Plain floats keep kNotExact.
    uint8_t place = kNotExact;
    bool negate = false;

    // Sets the flag rather than flipping it, so it is meant for a value that is not negated yet.
    constexpr Value operator-() const { return {reg, place, true}; }
};
// kResult and kLast are the same register 10. With place 0 it is read as the approximation with
// its extra bits; with no place the last step writes it as an ordinary float.
constexpr Value kResult{10, 0}, kLast{10}, kA{50}, kB{54}, kZero{58}, kOne{62}, kHalf{66};
// Place n lives in register 20 + n, so the six intermediate values take registers 21 to 26 and
// stay clear of the inputs and constants.
constexpr Value P(uint32_t place) { return {20 + place, static_cast<uint8_t>(place)}; }

struct Step // result = addend + a * b
{
    Value result, addend, a, b;
};
// Starts from y, an approximation of 1/b. For a = 1, b = 3, y = 0.33: P1 = 0.33 is the first
// quotient, P2 = 0.01 the error of y, P3 = 0.3333 a better y, P4 = 0.01 the remainder, P5 =
// 0.333333 a better quotient, P6 = 0.000001 its remainder, and the last step adds P6 * P3. The
// order matters, as steps read what earlier ones wrote.
constexpr Step kQuotient[] = {
    {P(1), kZero, kA, kResult}, {P(2), kOne, -kB, kResult}, {P(3), kResult, P(2), kResult},
    {P(4), kA, -kB, P(1)},      {P(5), P(1), P(4), P(3)},   {P(6), kA, -kB, P(5)},
    {kLast, P(5), P(6), P(3)},
};
// Starts from y, an approximation of 1/sqrt(a). For a = 4, y = 0.49: P1 = 0.245 is half of y, P2 =
// 1.96 the first root, P3 = 0.0198 the error, P4 = 0.24985 and P5 = 1.99881 are both improved by
// it, P6 = 0.00477 is what P5 squared lacks of a, and the last step adds P4 * P6, about 0.00119.
constexpr Step kRoot[] = {
    {P(1), kZero, kHalf, kResult}, {P(2), kZero, kA, kResult}, {P(3), kHalf, -P(2), P(1)},
    {P(4), P(1), P(3), P(1)},      {P(5), P(2), P(3), P(2)},   {P(6), kA, -P(5), P(5)},
    {kLast, P(5), P(4), P(6)},
};

struct Sequence
{
    IROpcode first;
    std::span<const Step> steps;
    // Takes two numbers for the sake of one signature; the root ignores the second.
    float (*meaning)(float, float);
};
const Sequence kSequences[] = {
    {ScalarMacroDivide, kQuotient, [](float a, float b) { return a / b; }},
    {ScalarMacroRsqrt, kRoot, [](float a, float) { return std::sqrt(a); }},
};

TEST(ScalarMacros, GiveRoundedQuotientsAndRoots)
{
    for (const RenderCoreFamily family : {FamC, FamD})
        for (const Sequence& sequence : kSequences) {
            EmitHarness harness(family);
            harness.FillFloats(0.01f, 1000);
            // The constants go in after the random floats, which would otherwise overwrite them.
            // The first pair spells out its type and the braces after it follow that type.
            for (const auto& [value, number] : {std::pair(kZero, 0.0f), {kOne, 1.0f}, {kHalf, 0.5f}})
                harness.registers.general[value.reg].fill(std::bit_cast<uint32_t>(number));
            // A zero numerator or radicand in channel 3 is the case where the first instruction
            // already has the final answer and must say so in its flag.
            harness.registers.general[kA.reg][3] = 0;

            LinkedList<CIRInstruction> code;
            const RefPtr<CIRInstruction> first = harness.Create(sequence.first, 8);
            ASSERT_TRUE(first);
            first->Source(0).reg = kA.reg;
            // The quotient reads a and b, the root only a.
            if (first->GetRegularSourceCount() == 2)
                first->Source(1).reg = kB.reg;
            const SIRDestination flag = first->ExtraDestination(0);
            code.Append(first);
            for (const Step& step : sequence.steps) {
                const RefPtr<CIRInstruction> ir = harness.Create(ScalarMacroMultiplyAdd, 8);
                ir->Destination(0).reg = step.result.reg;
                const Value sources[] = {step.addend, step.a, step.b};
                // The order is result, addend, a, b: the destination first, then the sources as
                // they are numbered. It has to match the array above, or a step would read extra
                // bits of the wrong value.
                AsAlu(ir).details.exactPlaces = {step.result.place, step.addend.place, step.a.place,
                                                 step.b.place};
                for (uint32_t i = 0; i < 3; ++i) {
                    ir->Source(i).reg = sources[i].reg;
                    ir->Source(i).negate = sources[i].negate;
                }
                code.Append(ir);
            }
            const Registers after = harness.Run(code);
            // Inputs are read from the harness, whose registers still hold the state before the
            // run; results come from the returned copy.
            for (uint32_t i = 0; i < 8; ++i) {
                const float a = std::bit_cast<float>(harness.registers.general[kA.reg][i]);
                const float b = std::bit_cast<float>(harness.registers.general[kB.reg][i]);
                const bool isFinal = after.Flag(flag, i);
                EXPECT_EQ(isFinal, i == 3);
                // The steps write register 10 in channel 3 as well, so what is left there is not
                // the first instruction's answer and is not compared.
                if (!isFinal) {
                    // Compared for equality, not closeness: the last step has to round exactly as
                    // a single division or square root does.
                    EXPECT_EQ(std::bit_cast<float>(after.general[kLast.reg][i]), sequence.meaning(a, b))
                        << a << ", " << b;
                }
            }
        }
}

// What registers lack of a value is kept for eight channels, and not for those that wait.
TEST(ScalarMacros, TakeEightChannels)
{
    EmitHarness harness(FamC);
    // The width is refused at creation, whereas noMask is set afterwards and so can be refused
    // only when code is emitted.
    EXPECT_FALSE(CreateInstruction(harness.home, ScalarMacroDivide, 16, {}));
    const RefPtr<CIRInstruction> ir = harness.Create(ScalarMacroDivide, 8);
    ir->noMask = true;
    EXPECT_FALSE(Ok(ir->EmitNativeCode(harness.emitter)));
}

// --- The result compared with zero, into a flag.

bool ComparesWithZero(IRDataType type, uint32_t value, Comparison comparison)
{
    switch (type) {
    case IRDataType::F32:
        return EvaluateComparison(std::bit_cast<float>(value), 0.0f, comparison);
    case IRDataType::S8:
        // The cast drops the bits above the type and brings back the sign: 0xFF becomes -1 and is
        // less than zero.
        return EvaluateComparison<int8_t>(static_cast<int8_t>(value), 0, comparison);
    case IRDataType::S16:
        return EvaluateComparison<int16_t>(static_cast<int16_t>(value), 0, comparison);
    case IRDataType::S32:
        return EvaluateComparison(static_cast<int32_t>(value), 0, comparison);
    default:
        // Types without a case of their own are judged as unsigned. Shifting the value to the top
        // discards bits that are not part of it and keeps zero apart from nonzero: the byte in
        // 0x1234FF00 is shifted by 24 and gives 0. The size must be one to four bytes for the
        // shift to be valid.
        const uint32_t unused = 32 - 8 * GetDataTypeBytes(type);
        return EvaluateComparison(value << unused, 0u, comparison);
    }
}

TEST(ScalarComparedResults, SetTheFlagsOfTheirChannels)
{
    uint32_t compared = 0;
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD}) {
        OperationHarness harness(family);
        // Twelve numbers per opcode cover six comparisons in two widths. A remainder of 5 gives
        // comparison 1 + 5 / 2 = 3 and width 8 << 1 = 16.
        for (uint32_t number = 0; number < 12 * kIROpcodeCount; ++number) {
            const auto opcode = static_cast<IROpcode>(number / 12);
            const auto comparison = static_cast<Comparison>(1 + number / 2 % 6);
            if (!IsScalarAlu(opcode))
                continue;
            const RefPtr<CIRInstruction> ir = harness.CreateFor(opcode, 8 << number % 2);
            // Not every opcode exists in this width on this family, and not every one can compare
            // its result this way; such combinations are passed over.
            if (!ir || !AsAlu(ir).CanCompareResult(comparison))
                continue;
            // The flag destination has to exist before it can be given a register.
            ASSERT_TRUE(Ok(ir->AppendExtraDestination()));
            ir->ExtraDestination(0).reg = 2;
            ir->SetComparison(comparison);
            harness.FillSources(*ir, harness.Next() % 100);
            // The ordinary result must stay right although the instruction now writes a flag as
            // well.
            harness.ExpectMeaning(*ir);
            // Bits 6 and 7 of the mask are clear, so both widths contain two channels that are
            // switched off.
            const Registers after = harness.Run(*ir, 0xFF3F);
            const IRDataType type = ir->GetDestinationDataType(0);
            // Channels that ran must hold the comparison of their own stored result, in the
            // destination's type. Channels 6 and 7 must keep the flag they had before.
            for (uint32_t i = 0; i < ir->width; ++i)
                EXPECT_EQ(after.Flag(ir->ExtraDestination(0), i),
                          0xFF3F >> i & 1
                              ? ComparesWithZero(type, after.Value(ir->Destination(0), i), comparison)
                              : harness.registers.Flag(ir->ExtraDestination(0), i))
                    << ToText(*ir) << " channel " << i << " " << static_cast<int>(comparison);
            ++compared;
        }
    }
    // Guards against a pass in which nearly everything was skipped.
    EXPECT_GT(compared, 1500u);
}

TEST(ScalarComparedResults, NeedTheFlagRegisterForThemselves)
{
    // A predicated instruction already reads a flag, so ScalarAdd loses the comparison it could
    // otherwise make. ScalarAnd shows that the answer depends on the comparison too: Equal is
    // possible, Less is not.
    const EmitHarness harness(FamC);
    const auto create = [&](IROpcode opcode, bool isPredicated) {
        return CreateInstruction(harness.home, opcode, 8, {.predicated = isPredicated});
    };
    EXPECT_TRUE(AsAlu(create(ScalarAdd, false)).CanCompareResult(Comparison::Less));
    EXPECT_FALSE(AsAlu(create(ScalarAdd, true)).CanCompareResult(Comparison::Less));
    EXPECT_TRUE(AsAlu(create(ScalarAnd, false)).CanCompareResult(Comparison::Equal));
    EXPECT_FALSE(AsAlu(create(ScalarAnd, false)).CanCompareResult(Comparison::Less));
}

// --- What an instruction says of its result holds for the code.

// Some sources hold multiples of four, and so do the results of which the instruction says it.
TEST(ScalarMultiples, AreSuch)
{
    constexpr uint32_t kDivisor = 4, kRounds = 40;
    for (const RenderCoreFamily family : {FamA, FamC}) {
        OperationHarness harness(family);
        uint32_t checked = 0;
        // Forty numbers in a row stand for one opcode, so that different random operands are
        // tried.
        for (uint32_t number = 0; number < kRounds * kIROpcodeCount; ++number) {
            const auto opcode = static_cast<IROpcode>(number / kRounds);
            if (!IsScalarAlu(opcode) || !MeaningOf(opcode) || MeaningOf(opcode)->judged != Judged::Alone)
                continue;
            const RefPtr<CIRInstruction> ir = harness.CreateFor(opcode, 8, harness.Next() % 8 == 0);
            if (!ir)
                break;
            harness.ChooseOperands(*ir);
            harness.FillSources(*ir, harness.Next() % 100);
            // Registers not known to hold multiples of four. It starts with such sources, and the
            // instruction then adds destinations for which it cannot promise a multiple.
            CDynamicBitSet others;
            for (const SIRSource& source : ir->Sources()) {
                if (!source.IsRegister())
                    continue;
                // About half of the sources keep arbitrary values. So do those the destination
                // overlaps, since the set names registers and could not tell the old content from
                // the new.
                if (harness.Chance() || ir->Destination(0).Covers(source.reg)) {
                    EXPECT_TRUE(Ok(others.Set(source.reg)));
                    continue;
                }
                // Rounds down across the whole span of the source, so 11 becomes 8.
                for (uint32_t reg = source.reg; reg < source.reg + source.span; ++reg)
                    for (uint32_t& dword : harness.registers.general[reg])
                        dword -= dword % kDivisor;
            }
            bool changed = false;
            // Asked before the run: the promise must follow from the instruction and the set
            // alone. Whether the set changed is of no interest here.
            EXPECT_TRUE(Ok(ir->AddDestinationsToSet(kDivisor, others, changed)));
            const Registers after = harness.Run(*ir);
            // A destination that landed in the set carries no promise and is skipped. A multiple
            // there would be no mistake, merely an opportunity not claimed.
            for (const SIRDestination& destination : ir->Destinations())
                for (uint32_t i = 0; i < 8 && !others.Test(destination.reg); ++i, ++checked)
                    EXPECT_EQ(after.Value(destination, i) % kDivisor, 0u) << ToText(*ir) << " channel " << i;
        }
        // An instruction class that promised nothing would pass the loop above; this demands that
        // enough promises were made.
        EXPECT_GT(checked, 1000u);
    }
}

// --- Rare forms.

// Some products reach eight channels of it at a time.
TEST(ScalarAccumulator, HandsOverSixteenChannels)
{
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (const bool inHalves : {false, true}) {
            EmitHarness harness(family);
            harness.hardware.workarounds.Set(Workaround::AccumulatorInHalves, inHalves);
            harness.FillFloats(1, 100);
            const RefPtr<CIRInstruction> product = harness.Create(ScalarMultiply, 16, {.registers = 2});
            // Makes the product leave its result in the accumulator, from which the sum takes it
            // as source 0. The two must follow each other directly in the list.
            product->SetImplicitDestination(true);
            const RefPtr<CIRInstruction> sum = harness.Create(ScalarAdd, 16, {.registers = 2});
            ReadAccumulator(*sum, 0);
            const SIRSource a = product->Source(0), b = product->Source(1), c = sum->Source(1);
            LinkedList<CIRInstruction> code;
            code.Append(product);
            code.Append(sum);
            const Registers after = harness.Run(code);
            // With the workaround both instructions are split into two halves of eight channels,
            // hence four instead of two.
            EXPECT_EQ(harness.emittedInstructions, inHalves ? 4u : 2u);
            const auto value = [&](const SIRSource& source, uint32_t channel) {
                return std::bit_cast<float>(harness.registers.Value(source, channel));
            };
            for (uint32_t i = 0; i < 16; ++i) {
                // The product is rounded to a float before the addition, unlike in a fused
                // multiply-add, and the sum is then rounded again.
                const float multiplied = value(a, i) * value(b, i);
                EXPECT_EQ(std::bit_cast<float>(after.Value(sum->Destination(0), i)),
                          multiplied + value(c, i));
            }
        }
}

TEST(ScalarHalfPairs, ReadOnePairForAllChannels)
{
    EmitHarness harness(FamC);
    const RefPtr<CIRInstruction> ir = harness.Create(ScalarAddF16Pair, 16, {.registers = 2});
    // Selects element 5 of the register, so that sixteen channels read the same pair of halves.
    ir->Source(1).elementSelected = true;
    ir->Source(1).element = 5;
    harness.registers.general[ir->Source(0).reg].fill(0x3C004000);     // 1, 2
    harness.registers.general[ir->Source(0).reg + 1].fill(0x44000000); // 4, 0
    harness.registers.general[ir->Source(1).reg][5] = 0x40003C00;      // 2, 1
    const Registers after = harness.Run(*ir);
    // Channel 7 reads the first register: 2 + 1 in the low half and 1 + 2 in the high half, both
    // 3, which is 0x4200.
    EXPECT_EQ(after.Value(ir->Destination(0), 7), 0x42004200u);
    // Channel 8 is the first to read the second register: 0 + 1 = 1 is 0x3C00 in the low half, 4 +
    // 2 = 6 is 0x4600 in the high half. Had the pair advanced with the channels, the result would
    // differ.
    EXPECT_EQ(after.Value(ir->Destination(0), 8), 0x46003C00u);
}

// Some products compute dense halves from floats of both sizes in vec4 form only.
TEST(ScalarDenseHalves, MixSizesInVec4Form)
{
    for (const IROpcode opcode : {ScalarAdd, ScalarMultiply}) {
        EmitHarness harness(Device{Platform(FamD, ProductFamily::TUL)});
        harness.registers = {};
        const RefPtr<CIRInstruction> ir = harness.Create(opcode, 8);
        // The destination and source 1 become halves packed two bytes apart, while source 0
        // remains a float of 32 bits.
        for (SIROperand* const half :
             {static_cast<SIROperand*>(&ir->Destination(0)), static_cast<SIROperand*>(&ir->Source(1))}) {
            half->packing = Packing::Word;
            half->halfStride = true;
        }
        harness.registers.general[ir->Source(0).reg].fill(std::bit_cast<uint32_t>(1.5f));
        harness.registers.general[ir->Source(1).reg].fill(0x40004000); // 2
        // 1.5 + 2 = 3.5 is 0x4300 and 1.5 * 2 = 3 is 0x4200. Channel 5 lies in the second group of
        // four.
        EXPECT_EQ(harness.Run(*ir).Value(ir->Destination(0), 5), opcode == ScalarAdd ? 0x4300u : 0x4200u);
        const std::vector<std::string> lines = harness.LinesOf(*ir);
        // One instruction has to do it, without a conversion before or after.
        EXPECT_EQ(lines.size(), 1u);
        EXPECT_TRUE(harness.emitter.Decoder().IsAlign16()) << lines[0];
    }
}

// Products that multiply 32 bits at once take constants of any size.
TEST(ScalarMultiplyWide, TakesWholeConstants)
{
    for (const uint32_t factor : {7u, 0x12345678u, 0xFFFFFFF8u}) {
        EmitHarness harness(FamC);
        const RefPtr<CIRInstruction> ir = harness.Create(ScalarMultiplyWideS32, 8);
        // Destination 0 is the high half and destination 1 the low half, which is read below.
        ir->Destination(0).span = 0; // nobody wants the high half
        ir->Source(1).MakeImmediate(factor);
        harness.registers.general[ir->Source(0).reg].fill(0x10003);
        // The low 32 bits are the same for signed and unsigned factors, so wrapping unsigned
        // arithmetic gives the expected value: 7 * 0x10003 = 0x70015, and 0x12345678 * 0x10003
        // wraps to 0x8D150368.
        EXPECT_EQ(harness.Run(*ir).Value(ir->Destination(1), 3), factor * 0x10003);
    }
}

// Offsets that grow in equal steps come from packed digits.
TEST(ScalarConstantVector, TakesFewInstructionsForSteps)
{
    using Elements = std::array<uint32_t, 8>;
    // Next to the elements stands the number of instructions allowed. Plain digits take two,
    // digits times a step three, and a start added to that four. In the fourth row 75 lies seven
    // steps of 10 above 5 and still fits; in the fifth, 85 would need the digit 8, and the vector
    // falls back to one instruction per element. Equal elements take one.
    for (const auto& [elements, instructions] :
         {std::pair{Elements{0, 1, 2, 3, 4, 5, 6, 7}, 2u},
          {{56, 60, 64, 68, 72, 76, 76, 76}, 4},
          {{0, 12, 24, 36, 48, 60, 72, 84}, 3},
          {{75, 5, 15, 25, 35, 45, 55, 65}, 4},
          {{85, 5, 15, 25, 35, 45, 55, 65}, 8},
          {{0xFFFFFFF8, 0xFFFFFFFC, 0xFFFFFFF8, 0xFFFFFFFC, 0xFFFFFFF8, 0xFFFFFFFC, 0xFFFFFFF8, 0xFFFFFFFC},
           4},
          {{0, 4, 8, 12, 16, 20, 24, 64}, 8},
          {{0, 0x10000, 0, 0, 0, 0, 0, 0}, 8},
          {{9, 9, 9, 9, 9, 9, 9, 9}, 1}})
        for (const RenderCoreFamily family : kFamilies) {
            SCOPED_TRACE(testing::Message()
                         << elements[0] << ", " << elements[1] << " ... on " << int(family));
            EmitHarness harness(family);
            const RefPtr<CIRInstruction> ir = harness.Create(ScalarConstantVector, 8, {.sources = 8});
            for (uint32_t i = 0; i < elements.size(); ++i)
                ir->Source(i).MakeImmediate(elements[i]);
            // Only channels 1 and 3 are switched on, yet all eight elements are expected: the
            // constants must be written whatever the mask.
            const Registers after = harness.Run(*ir, 0b1010);
            for (uint32_t i = 0; i < elements.size(); ++i)
                EXPECT_EQ(after.Value(ir->Destination(0), i), elements[i]);
            EXPECT_EQ(harness.LinesOf(*ir).size(), instructions);
        }
}

// Where memory has two channels, bit 9 of an offset decides about bit 6.
TEST(ScalarTiledOffset, TakesTurnsBetweenMemoryChannels)
{
    for (const uint32_t width : {8, 16}) {
        EmitHarness harness(FamB);
        const RefPtr<CIRInstruction> ir = harness.Create(ScalarTiledOffset, width);
        auto& pixels = harness.registers.general[ir->Source(1).reg];
        // Elements 2 to 5 are the four positions. An 8 in the low word moves the offset by 0x200,
        // an 8 in the high word by 0x40. The 0xFFFF in the last element must not reach the result.
        pixels = {0, 0, 8, 0, 8 << 16 | 8, 8 << 16, 0, 0xFFFF}; // x and y of the first pixel of each four
        const Registers plain = harness.Run(*ir);
        AsAlu(ir).details.swizzlesAddress = true;
        const Registers swizzled = harness.Run(*ir);
        // Plain offset first, swizzled second. Bit 9 is 0x200 and flips bit 6, which is 0x40:
        // 0x200 becomes 0x240 and 0x240 becomes 0x200, while 0 and 0x40 lack bit 9 and stay.
        const uint32_t expected[][2] = {{0x200, 0x240}, {0, 0}, {0x240, 0x200}, {0x40, 0x40}};
        // There is one offset for four pixels, so eight channels check two rows and sixteen check
        // four.
        for (uint32_t quad = 0; quad < width / 4; ++quad) {
            EXPECT_EQ(plain.Value(ir->Destination(0), quad), expected[quad][0]);
            EXPECT_EQ(swizzled.Value(ir->Destination(0), quad), expected[quad][1]);
        }
    }
}

// c0 x + c1 y + c3 with values of 16 bits. Where they lie close together, as they do on FamD, all of x come
// before y. On FamC each has a dword of its own beside those of 32 bits.
TEST(ScalarPlane, TakesValuesOfSixteenBits)
{
    struct Form
    {
        bool hasHalfResult, hasHalfPositions;
    };
    const auto x = [](uint32_t channel) { return static_cast<float>(channel); };
    // Quarters and small integers are exact in 16 bits, and so are the sums made of them, so the
    // test can ask for equality. Channel 7 has x = 7 and y = 0.5, which gives 14 + 1.5 + 0.5 = 16.
    const auto y = [](uint32_t channel) { return 0.25f * static_cast<float>(channel % 5); };
    for (const RenderCoreFamily family : {FamC, FamD})
        for (const uint32_t width : {8, 16})
            for (const Form form : {Form{true, false}, Form{false, true}, Form{true, true}}) {
                EmitHarness harness(family);
                // The dense layout below is put together with OR, which needs registers that start
                // at zero.
                harness.registers = {};
                const RefPtr<CIRInstruction> ir =
                    harness.Create(ScalarPlane, width, {.registers = width / 8});
                const bool isDense = family == FamD;
                const auto makeHalf = [&](SIROperand& operand, bool isHalf) {
                    operand.packing = isHalf ? Packing::Word : Packing::Dword;
                    // On FamC a half keeps the stride of a dword; only FamD packs two into one.
                    operand.halfStride = isHalf && isDense;
                };
                makeHalf(ir->Destination(0), form.hasHalfResult);
                makeHalf(ir->Source(1), form.hasHalfPositions);

                // The third coefficient takes no part in the formula.
                constexpr float kPlane[] = {2, 3, 0, 0.5f};
                for (uint32_t i = 0; i < 4; ++i)
                    harness.registers.general[ir->Source(0).reg][i] = std::bit_cast<uint32_t>(kPlane[i]);
                auto* const positions = &harness.registers.general[ir->Source(1).reg];
                // Dense halves put all x in the first register and all y in the second: y of
                // channel 5 is the upper word of dword 2 in register 1. Otherwise registers
                // alternate between x and y for eight channels at a time: y of channel 9 is dword
                // 1 of register 3.
                const auto place = [&](uint32_t coordinate, uint32_t channel, float value) {
                    const uint32_t half = ToHalf(value).bits;
                    if (form.hasHalfPositions && isDense)
                        positions[coordinate][channel / 2] |= half << 16 * (channel % 2);
                    else
                        positions[channel / 8 * 2 + coordinate][channel % 8] =
                            form.hasHalfPositions ? half : std::bit_cast<uint32_t>(value);
                };
                for (uint32_t i = 0; i < width; ++i) {
                    place(0, i, x(i));
                    place(1, i, y(i));
                }
                const Registers after = harness.Run(*ir);
                for (uint32_t i = 0; i < width; ++i) {
                    const float wanted = 2 * x(i) + 3 * y(i) + 0.5f;
                    EXPECT_EQ(after.Value(ir->Destination(0), i),
                              form.hasHalfResult ? ToHalf(wanted).bits : std::bit_cast<uint32_t>(wanted))
                        << ToText(*ir) << " channel " << i;
                }
            }
}

} // namespace
} // namespace OXA::TestTools
