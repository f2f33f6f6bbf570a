// Random programs make whatever computes, or the operation is named here, as all others are.
#include "il/opcode_table.h"
#include "semantic/random_program.h"
#include "shared/il_interpreter.h"
#include "shared/il_text.h"
#include "translate/scalar/translator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <random>
#include <span>
#include <string>

namespace OXA {
namespace {

using enum ILOpcode;

// Random programs of other sorts have these: kernels of OpenCL, pixels with neighbours, arrays.
constexpr ILOpcode kMadeByOthers[] = {
    FloatToHalfTowardZero,
    FloatToHalfRoundMode1,
    FloatToHalfRoundMode2,
    IntToFloatRoundMode1,
    IntToFloatRoundMode2,
    IntToFloatTowardZero,
    UIntToFloatRoundMode1,
    UIntToFloatRoundMode2,
    UIntToFloatTowardZero,
    MoveFloatTowardZero,
    MoveFloatRoundMode0,
    MoveFloatRoundMode1,
    MoveFloatRoundMode2,
    AddUInt,
    IntToUInt,
    UIntToInt,
    DoubleToInt16,
    DoubleToUInt16,
    DoubleToInt8,
    DoubleToUInt8,
    UInt16ToDouble,
    UInt8ToDouble,
    DerivativeX,
    DerivativeY,
    DerivativeXCoarse,
    DerivativeXFine,
    DerivativeYCoarse,
    DerivativeYFine,
    LoadIndexedTemporary,
    StoreIndexedTemporary,
    AddHalfPair,
    MultiplyHalfPair,
    MultiplyAddHalfPair,
    CompareHalfPair,
};
// Only tests with fixed programs do: what these give is rounded, each in its own way.
constexpr ILOpcode kTriedAlone[] = {
    DivideFloatMacro, SquareRootFloatMacro,       DivideDouble, ReciprocalDouble,
    SquareRootDouble, ReciprocalSquareRootDouble, RgbToYuv,     YuvToRgb,
};

// Other lanes, registers of the hardware and memory are no matter of arithmetic.
bool Computes(ILOpcode opcode)
{
    const ILOpcodeInfo& info = InfoOf(opcode);
    // Both ranges go by the order of ILOpcode: whatever stands between LaneCount and
    // LaneReadRelative8, or between CheckFullyMapped and ReadStateBits0To2, is left out. An
    // arithmetic opcode put there would escape the test.
    const bool isOfLanes = opcode == LaneWindow || (opcode >= LaneCount && opcode <= LaneReadRelative8);
    const bool readsHardware = opcode >= CheckFullyMapped && opcode <= ReadStateBits0To2;
    return FindScalarRow(Generation::FamD, opcode) && info.destinations != 0 && info.sources != 0 &&
           info.places.access == ILAccess::None && !IsFlowControl(opcode) && !isOfLanes && !readsHardware;
}

TEST(MadeOperations, AreAllThatCompute)
{
    for (uint32_t i = 0; i < kILOpcodeCount; ++i) {
        const auto opcode = static_cast<ILOpcode>(i);
        if (!Computes(opcode))
            continue;
        const bool isMade = TestTools::FindMadeOperation(opcode) != nullptr;
        const bool isNamed = std::ranges::find(kMadeByOthers, opcode) != std::end(kMadeByOthers) ||
                             std::ranges::find(kTriedAlone, opcode) != std::end(kTriedAlone);
        // Of two truth values, this is an exclusive or. It fails for an operation that nobody
        // covers, and also for one that still stands in a list above after random programs have
        // learned to make it.
        EXPECT_NE(isMade, isNamed) << TestTools::NameOf(opcode);
    }
}

// Who converts halves counts on what the table says. Copies have the type of what they copy.
TEST(MadeOperations, GiveWhatTheTableSays)
{
    for (uint32_t i = 0; i < kILOpcodeCount; ++i) {
        const auto opcode = static_cast<ILOpcode>(i);
        const TestTools::Operation* const made = TestTools::FindMadeOperation(opcode);
        const ILOperandData& data = InfoOf(opcode).data;
        if (!made || data.copied.end != 0)
            continue;
        // This holds in both directions: a float in the table must be one in the random programs,
        // and the reverse. An integer passes as false on both sides, here and below.
        EXPECT_EQ(data.result == ILData::Float, made->gives == TestTools::Numbers::Floats)
            << TestTools::NameOf(opcode);
        EXPECT_EQ(data.result == ILData::Double, made->gives == TestTools::Numbers::Doubles)
            << TestTools::NameOf(opcode);
    }
}

// It also counts on which bits of integers matter, and what is a copy.
TEST(MadeOperations, TakeTheBitsThatTheTableSays)
{
    // It has the default seed, so each run tries the same numbers and a failure comes back.
    std::mt19937 random;
    for (uint32_t i = 0; i < kILOpcodeCount; ++i) {
        const auto opcode = static_cast<ILOpcode>(i);
        const TestTools::ILOperation* const operation = TestTools::FindILOperation(opcode);
        const ILOperandData& data = InfoOf(opcode).data;
        if (!operation || data.ReadAs(0) == ILData::Float)
            continue;
        bool takesLowest = true, keepsLowest = true, copies = true;
        for (uint32_t trial = 0; trial < 500; ++trial) {
            TestTools::ILLane lanes[2];
            for (uint32_t s = 0; s < std::size(lanes[0].s); ++s) {
                // The product binds before the shift, so a value moves up by 16 bits or by none.
                // In the first case its lower half is zero.
                lanes[0].s[s] = random() << 16 * (random() % 2);
                // The shift binds before the exclusive or, so the lanes differ in their upper
                // halves alone: 0x00051234 may meet 0x7A011234.
                lanes[1].s[s] = lanes[0].s[s] ^ random() << 16;
            }
            uint32_t results[2][2] = {};
            for (uint32_t lane = 0; lane < 2; ++lane) {
                lanes[lane].comparison = ILComparison::Less;
                lanes[lane].test = ILTest::NonZero;
                operation->run(lanes[lane], results[lane]);
            }
            // Bits of the results that depend on the upper halves of the sources. An addition
            // changes bits 16 and up but leaves the lower ones, hence keepsLowest without
            // takesLowest.
            const uint32_t changed = (results[0][0] ^ results[1][0]) | (results[0][1] ^ results[1][1]);
            takesLowest &= changed == 0;
            keepsLowest &= (changed & 0xFFFF) == 0;
            const std::span copied(lanes[0].s + data.copied.first, lanes[0].s + data.copied.end);
            copies &= std::ranges::find(copied, results[0][0]) != copied.end();
        }
        const bool isNarrow = IsShort(data.ReadAs(0));
        // If the upper halves never mattered, the table must call the first source or the result
        // short; if they did, the first source must not be short.
        EXPECT_TRUE(takesLowest ? isNarrow || IsShort(data.result) : !isNarrow) << TestTools::NameOf(opcode);
        // A wrapping operation or a bitwise copy promises that the lower bits of the result come
        // from the lower bits of the sources. One that keeps them without such a claim passes too.
        EXPECT_TRUE(keepsLowest || !(data.wraps || data.copied.isBitwise)) << TestTools::NameOf(opcode);
        EXPECT_TRUE(copies || data.copied.end == 0 || data.copied.isBitwise) << TestTools::NameOf(opcode);
    }
}

// Short integers get a sign, or none, as what the operation computes needs it.
TEST(MadeOperations, ReadTheSignThatTheirMeaningHas)
{
    for (uint32_t i = 0; i < kILOpcodeCount; ++i) {
        const ILOpcodeInfo& info = InfoOf(static_cast<ILOpcode>(i));
        const TestTools::ILOperation* const operation = TestTools::FindILOperation(info.opcode);
        if (!operation || !IsInteger(operation->reads))
            continue;
        // A source of type None is free. Each other one must have the very type that the
        // interpreter's operation reads, since a short 0xFFFF is -1 or 65535 by its sign.
        for (uint32_t s = 0; s < info.sources; ++s)
            EXPECT_TRUE(info.data.ReadAs(s) == ILData::None || info.data.ReadAs(s) == operation->reads)
                << TestTools::NameOf(info.opcode) << ", " << s;
    }
}

// Where no meaning tells it, names do: "AddUInt".
TEST(MadeOperations, ReadTheSignThatTheirNamesTell)
{
    using enum ILData;
    constexpr ILData kSigned[] = {Int, Int16, Int8, Int64}, kUnsigned[] = {UInt, UInt16, UInt8, UInt64};
    for (uint32_t i = 0; i < kILOpcodeCount; ++i) {
        const ILOpcodeInfo& info = InfoOf(static_cast<ILOpcode>(i));
        const std::string name(TestTools::NameOf(info.opcode));
        // A word ends where no small letter follows, so "Int" is found in "Int16" but not in
        // "Interpolate". At the end of the name the index meets the closing zero, which is no
        // small letter.
        const auto hasWord = [&name](size_t at, const std::string& word) {
            return name.compare(at, word.size(), word) == 0 && !std::islower(name[at + word.size()]);
        };
        size_t sign = 0;
        // "AddUInt" stops at 3, at the U, before the scan can see the "Int" at 4. So the letter
        // found there tells the sign.
        while (sign < name.size() && !hasWord(sign, "UInt") && !hasWord(sign, "Int") &&
               !hasWord(sign, "Signed"))
            ++sign;
        // A word after "To" names the result: "DoubleToInt16" stops at 8, behind "DoubleTo", and
        // is skipped. "UIntToInt" stops at 0 and goes on as unsigned.
        if (sign == name.size() || name.substr(0, sign).ends_with("To") ||
            info.places.access == ILAccess::Asks)
            continue;
        // Both lists need the same length: arrays of different sizes would become pointers here,
        // from which no span can be made.
        const std::span<const ILData> wanted(name[sign] == 'U' ? kUnsigned : kSigned);
        // Conditions come first.
        bool readsIt = false;
        for (uint32_t s = 0; s < info.sources; ++s) {
            const bool isWanted = std::ranges::find(wanted, info.data.ReadAs(s)) != wanted.end();
            readsIt |= isWanted;
            EXPECT_TRUE(isWanted || s == 0 || Contains(info.places.pointers, s) ||
                        info.data.ReadAs(s) == None)
                << name << ", " << s;
        }
        // The exceptions above could excuse all sources of an operation, so at least one must have
        // the sign of the name.
        EXPECT_TRUE(readsIt) << name;
    }
}

} // namespace
} // namespace OXA
