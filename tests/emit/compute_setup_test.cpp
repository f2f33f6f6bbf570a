// Small computations of compute programs: places of lanes, fields of results, headers of requests.
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <cstring>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

// Both halves that the tests use mix channels that are on and off: the low byte 0xDA turns on
// channels 1, 3, 4, 6 and 7, and 0xB6 above it adds 9, 10, 12, 13 and 15.
constexpr uint32_t kChannels = 0x3A5CB6DA;

// One instruction with its register file. Tests set sources up through Of, which gives access to
// the registers themselves, then run the instruction and compute the expected result from the same
// registers.
struct Computation : EmitHarness
{
    Computation(RenderCoreFamily family, IROpcode opcode, uint32_t width = 8)
        : EmitHarness(family), ir(Create(opcode, width, {.registers = width / 8}))
    {
    }
    // A reference to the first register of a source, so writing through it before a run changes
    // what the instruction reads.
    std::array<uint32_t, 8>& Of(uint32_t source) { return registers.general[ir->Source(source).reg]; }
    uint16_t Word(uint32_t source, uint32_t index)
    {
        // Words count from the low half of each dword: word 5 is the high half of dword 2.
        return static_cast<uint16_t>(Of(source)[index / 2] >> (16 * (index % 2)));
    }

    RefPtr<CIRInstruction> ir;
};

// The value of every enabled channel; what others hold stays as it was.
template <class Meaning>
void ExpectChannels(Computation& setup, Meaning meaning)
{
    SCOPED_TRACE(testing::Message() << TraitsOf(setup.ir->opcode).name << " family "
                                    << int(setup.platform.renderCore) << " width " << int(setup.ir->width));
    const Registers after = setup.Run(*setup.ir, kChannels);
    // Starting from the registers as they were before the run makes the comparison cover
    // everything: a write to a disabled channel or to an unrelated register shows as a difference.
    Registers expected = setup.registers;
    const SIRDestination& result = setup.ir->Destination(0);
    for (uint32_t c = 0; c < setup.ir->width; ++c)
        if (kChannels >> c & 1)
            expected.general[result.reg + c / 8][c % 8] = meaning(c);
    EXPECT_EQ(after.ChangesSince(expected), "");
}

TEST(ComputeSetup, TellsWhereALaneStands)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16}) {
            Computation widen(family, ComputeWidenWord, width);
            ExpectChannels(widen, [&](uint32_t c) { return widen.Word(0, c); });

            Computation scaled(family, ComputeScaledIndex, width);
            // Element 6 instead of 0 catches code that ignores which element of the register the
            // source names.
            scaled.ir->SetSourceElement(0, scaled.ir->Source(0).reg, 6);
            scaled.ir->Source(2).MakeImmediate(24);
            ExpectChannels(scaled, [&](uint32_t c) {
                return scaled.Of(0)[6] * 24 + scaled.registers.Value(scaled.ir->Source(1), c);
            });

            for (bool isImmediate : {false, true}) {
                Computation global(family, ComputeScaledIndexWord, width);
                // The register holds the same 24 that the immediate form uses, so one expectation
                // serves both.
                global.Of(1)[3] = 24;
                global.ir->SetSourceElement(0, global.ir->Source(0).reg, 1);
                global.ir->SetSourceElement(1, global.ir->Source(1).reg, 3);
                global.ir->SetSourceElement(3, global.ir->Source(3).reg, 2);
                // This must come after the element is set, because it replaces the register
                // source.
                if (isImmediate)
                    global.ir->Source(1).MakeImmediate(24);
                ExpectChannels(global, [&](uint32_t c) {
                    return global.Of(0)[1] * 24 + global.Of(3)[2] + global.Word(2, c);
                });
            }
        }
}

TEST(ComputeSetup, GivesFieldsOfResultsToAllChannels)
{
    struct Case
    {
        IROpcode opcode;
        // The field is read as size bytes at this byte offset from the start of source 0, then
        // shifted right and masked. The offset may pass 32 and reach later registers: 196 is 6 *
        // 32 + 4, dword 1 of register 6.
        uint32_t byte, size, shift = 0, mask = 0xFFFFFFFF;
    };
    for (RenderCoreFamily family : {FamC, FamD})
        for (uint32_t width : {8, 16})
            for (const Case& c : {
                     // The first entry names its type because the braced ones after it cannot tell
                     // the compiler what the list holds.
                     Case{ComputeFieldRegister1Dword0, 32, 4},
                     {ComputeFieldRegister5Word0, 160, 2},
                     {ComputeFieldBits4To5, 0, 1, 4, 3},
                     {ComputeFieldWord6, 12, 2},
                     {ComputeFieldRegister6Dword1, 196, 4},
                     {ComputeFieldWord4, 8, 2},
                     {ComputeFieldBits0To1, 0, 1, 0, 3},
                     {ComputeFieldByte25, 25, 1},
                     {ComputeFieldByte26, 26, 1},
                     {ComputeFieldBit15, 0, 2, 15, 1},
                 }) {
                Computation setup(family, c.opcode, width);
                // Zero beforehand, since fields of one or two bytes fill only the low part of it.
                uint32_t field = 0;
                std::memcpy(&field, reinterpret_cast<const uint8_t*>(&setup.Of(0)) + c.byte, c.size);
                ExpectChannels(setup, [&](uint32_t) { return field >> c.shift & c.mask; });
            }
}

// Registers of results that channels have fields of their own in, and fields of 64 bits.
TEST(ComputeSetup, GivesWideAndOwnFields)
{
    for (RenderCoreFamily family : {FamC, FamD})
        for (uint32_t width : {8, 16}) {
            Computation words(family, ComputeFieldRegister5Words, width);
            const std::array<uint32_t, 8>& row = words.registers.general[words.ir->Source(0).reg + 5];
            // Each channel has a word of its own here: channel 13 reads the high half of dword 6.
            ExpectChannels(words, [&](uint32_t c) { return row[c / 2] >> 16 * (c % 2) & 0xFFFF; });

            // The step is in dwords per channel: 0 gives all channels the same 64 bits, while 2
            // gives each channel its own.
            for (const auto& [opcode, reg, dword, step] : {std::tuple(ComputeFieldQword2, 0u, 4u, 0u),
                                                           {ComputeFieldRegister6Qword1, 6u, 2u, 0u},
                                                           {ComputeFieldRegister1Qwords, 1u, 0u, 2u}}) {
                SCOPED_TRACE(testing::Message() << TraitsOf(opcode).name << int(family) << ' ' << width);
                Computation setup(family, opcode, width);
                const uint32_t from = setup.ir->Source(0).reg + reg, to = setup.ir->Destination(0).reg;
                Registers expected = setup.registers;
                for (uint32_t c = 0; c < width; ++c)
                    for (uint32_t half = 0; half < 2 && (kChannels >> c & 1); ++half) {
                        // Channel 9 of the own fields has its low half at place 18, which is dword
                        // 2 of the third register counted from the start of the fields.
                        const uint32_t place = dword + step * c + half;
                        // Only four results of 64 bits fit a register, so channel 9 writes dwords
                        // 2 and 3 of the third destination register.
                        expected.general[to + c / 4][c % 4 * 2 + half] =
                            setup.registers.general[from + place / 8][place % 8];
                    }
                EXPECT_EQ(setup.Run(*setup.ir, kChannels).ChangesSince(expected), "");
            }
        }
}

TEST(ComputeSetup, SelectsFields)
{
    for (RenderCoreFamily family : {FamC, FamD})
        for (uint32_t choice : {0, 1})
            for (uint32_t selector : {0, 1, 2, 3})
                for (bool isWord : {false, true}) {
                    SCOPED_TRACE(testing::Message() << choice << ' ' << selector << ' ' << isWord);
                    Computation setup(family, isWord ? ComputeSelectFieldWord : ComputeSelectFieldDword, 16);
                    // Selector and choice are given as immediates here, while the results they
                    // pick from stay in registers.
                    setup.ir->Source(3).MakeImmediate(selector);
                    setup.ir->Source(4).MakeImmediate(choice);
                    // Single fields and words lie in a second register, others in that of the next result.
                    const uint32_t first = setup.ir->Source(choice).reg,
                                   next = setup.ir->Source(choice + 1).reg;
                    // With choice 1 the next result is source 2, so the three sources 0 to 2 serve
                    // both choices.
                    const auto* result = reinterpret_cast<const uint8_t*>(
                        &setup.registers.general[isWord || selector == 0 ? first + 1 : next]);
                    const uint32_t starts[] = {isWord ? 16u : 20u, 0, isWord ? 4u : 8u, isWord ? 8u : 16u};
                    // Channels take this many neighbouring fields in turn and then begin again.
                    // For dwords and selector 2, channel 5 reads byte 8 + 5 % 2 * 4 = 12.
                    const uint32_t turns[] = {1, 2, 2, 4};
                    ExpectChannels(setup, [&](uint32_t c) {
                        const uint32_t size = isWord ? 2 : 4;
                        uint32_t value = 0;
                        std::memcpy(&value, result + starts[selector] + c % turns[selector] * size, size);
                        return value;
                    });
                }
    for (uint32_t selector : {1, 2}) {
        Computation nibble(FamC, ComputeFieldByte4Nibble);
        nibble.ir->Source(0).MakeImmediate(selector);
        // Selector 1 takes the low four bits of byte 4 and selector 2 the high four: a byte of
        // 0xA7 gives 7 and then 10.
        ExpectChannels(nibble, [&](uint32_t) { return nibble.Of(1)[1] >> 4 * (selector - 1) & 15; });
    }
    Computation none(FamC, ComputeFieldByte4Nibble);
    none.ir->Source(0).MakeImmediate(3);
    // A selector of 3 has no nibble to name, so emission must report an error; the instruction is
    // never run.
    EXPECT_NE(none.ir->EmitNativeCode(none.emitter), ErrorCode::Success);
}

// --- Headers of requests

using Bytes = std::array<uint8_t, 128>;

// Up to four registers of 32 bytes, addressed by byte or dword offset from the first. The changing
// methods return the block itself, so the calls of a chain apply from left to right and a later
// one wins where they overlap.
struct Block : Bytes
{
    // Overwrites size bytes with the value, low byte first. Shorter sizes cut the value off, so a
    // sum put into two bytes wraps at 16 bits.
    Block& Put(size_t first, size_t size, uint32_t value)
    {
        // Bytes past the fourth become zero, because shifting a 32-bit value by 32 or more is
        // undefined.
        for (size_t i = 0; i < size; ++i)
            (*this)[first + i] = static_cast<uint8_t>(i < 4 ? value >> 8 * i : 0);
        return *this;
    }
    // Only adds bits and keeps those that are already there; clearing a field takes Put.
    Block& Set(size_t dword, uint32_t bits) { return Put(4 * dword, 4, Dword(dword) | bits); }
    Block& Fill(size_t first, size_t size, uint8_t value)
    {
        std::fill_n(begin() + first, size, value);
        return *this;
    }
    // The bytes come from an offset in the other block but go to the start of this one.
    Block& Take(const Block& other, size_t first, size_t size)
    {
        std::copy_n(other.begin() + first, size, begin());
        return *this;
    }
    uint32_t Dword(size_t index) const
    {
        uint32_t value;
        // Copying avoids reading bytes through a pointer to a wider type, which alignment and
        // aliasing rules forbid.
        std::memcpy(&value, data() + 4 * index, 4);
        return value;
    }
};

// What the destinations hold, after the blocks and the single values of the sources.
struct Header
{
    IROpcode opcode;
    // A plain function pointer, so the lambdas in the table cannot capture anything. Each gets
    // zeroed destinations and describes only what differs from zero; sources keep their
    // instruction's numbering in both from and values.
    void (*fill)(std::array<Block, 4>& to, const std::vector<Block>& from,
                 const std::vector<uint32_t>& values);
};
using To = std::array<Block, 4>;
using From = std::vector<Block>;
using Values = std::vector<uint32_t>;

// The part that two opcodes share. They differ in which source holds the second field of dword 3,
// so the caller passes it in.
void FillFourParts(To& to, const From& from, const Values& values, uint32_t second)
{
    // The second field starts at bit 20 and source 6 at bit 12: 5 and 3 give 0x503000. The values
    // of CheckHeader stay below 200, so the lower field cannot run into the upper one.
    to[0].Put(8, 2, values[0]).Put(10, 2, values[1]).Set(3, (second << 8 | values[6]) << 12);
    to[1].Put(20, 1, values[3]).Put(21, 1, values[4]).Put(22, 1, values[5]);
    // Source 2 is four registers long and is split evenly between the last two destinations.
    to[2].Take(from[2], 0, 64);
    to[3].Take(from[2], 64, 64);
}

// clang-format off
const Header kHeaders[] = {
    {ComputeHeaderClearOffset, [](To& to, const From& from, const Values&) { to[0] = from[0]; to[0].Put(8, 4, 0); }},
    {ComputeMessageHeader, [](To& to, const From& from, const Values&) {
        to[0] = from[0];
        // Dword 2 is cleared and dword 5 keeps its low ten bits, while dword 7 only gains its low
        // half and keeps the high half of the source.
        to[0].Put(8, 4, 0).Put(20, 4, from[0].Dword(5) & 0x3FF).Set(7, 0xFFFF);
    }},
    {ComputeRequestHeaderSetBytes, [](To& to, const From& from, const Values& values) {
        to[0] = from[0];
        to[0].Put(32, 1, values[1]).Put(60, 1, values[2]);
    }},
    {ComputeBlockHeaderWords, [](To& to, const From&, const Values& values) {
        // Source 2 starts at bit 24 and source 3 at bit 20. Values of 16 and more in source 3
        // reach into the upper field, where the two are joined by OR, not added: 1 and 17 give
        // 0x01100000.
        to[0].Put(8, 2, values[0]).Put(10, 2, values[1]).Set(3, (values[2] << 4 | values[3]) << 20);
    }},
    {ComputeHeaderSetDword1Bit28, [](To& to, const From& from, const Values&) { to[0] = from[0]; to[0].Set(9, 1 << 28); }},
    {ComputeHeaderSetDword1Bit29, [](To& to, const From& from, const Values&) { to[0] = from[0]; to[0].Set(9, 1 << 29); }},
    {ComputeHeaderSetDword0Bit2, [](To& to, const From& from, const Values&) { to[0] = from[0]; to[0].Set(8, 1 << 2); }},
    {ComputeHeaderSetDword0Bit7, [](To& to, const From& from, const Values&) { to[0] = from[0]; to[0].Set(8, 1 << 7); }},
    {ComputeHeaderSetDword7Bit18, [](To& to, const From& from, const Values&) { to[0] = from[0]; to[0].Set(15, 1 << 18); }},
    {ComputeHeaderSetDword7Bit21, [](To& to, const From& from, const Values&) { to[0] = from[0]; to[0].Set(15, 1 << 21); }},
    {ComputeHeaderSetDword3, [](To& to, const From& from, const Values& values) {
        to[0] = from[1];
        // Dword 3 in the opcode's name counts from the second register, so it is byte 32 + 12 = 44
        // of the block.
        to[0].Put(44, 4, values[0]).Set(15, 1 << 20);
    }},
    {ComputeBlockHeaderCoordinates, [](To& to, const From&, const Values& values) {
        to[0].Put(8, 2, values[0]).Put(10, 2, values[1]);
    }},
    {ComputeBlockHeaderFourRegisters, [](To& to, const From& from, const Values& values) {
        FillFourParts(to, from, values, values[7]);
        // Source 6 covers bits 12 to 19 and may already have set bit 18, so the bit has to be
        // joined in rather than added.
        to[0].Set(3, 1 << 18);
    }},
    {ComputeBlockHeaderFourRegistersExtra, [](To& to, const From& from, const Values& values) {
        // Source 7 goes to byte 38 here, which moves the second field of dword 3 on to source 8.
        FillFourParts(to, from, values, values[8]);
        to[0].Put(38, 1, values[7]);
    }},
    {ComputeBlockHeaderSetBytes, [](To& to, const From& from, const Values& values) {
        to[0] = from[7];
        to[1] = from[8];
        to[0].Put(60, 1, values[0]).Put(61, 1, values[1]).Set(3, values[6]);
        // The value 0x100 clears byte 36 and sets byte 37 to 1, right beside the byte at 39 that
        // source 3 fills. The two fills cover bytes 40 to 63, the rest of the register.
        to[1].Put(39, 1, values[3]).Fill(40, 16, uint8_t(values[4])).Fill(56, 8, uint8_t(values[5])).Put(36, 2, 0x100);
        to[2].Fill(0, 16, uint8_t(values[2]));
    }},
    {ComputeBlockHeaderSetFields, [](To& to, const From& from, const Values& values) {
        to[0] = from[5];
        // Dword 3 is replaced by the two values joined, so nothing of the copied header survives
        // there, whereas dword 15 keeps its old bits and gains new ones.
        to[0].Put(12, 4, values[0] | values[4]).Put(32, 1, 1).Set(15, values[1]).Put(38, 1, values[3]);
        // Only one register is taken from source 2; the register after it is zero except for dword
        // 9.
        to[1].Take(from[2], 0, 32).Put(36, 4, 0x200);
    }},
    {ComputeBlockHeaderSetQword, [](To& to, const From& from, const Values&) {
        to[0] = from[1];
        to[1] = from[2];
        to[0].Set(3, 1 << 17);
        // The 64 bits of source 0 become dwords 6 and 7, low half first.
        to[1].Put(24, 4, from[0].Dword(0)).Put(28, 4, from[0].Dword(1));
    }},
    {ComputeBlockHeaderSetRegister, [](To& to, const From& from, const Values& values) {
        to[0] = from[4];
        to[0].Set(15, values[3] << 16 | 0x20);
        to[1].Take(from[5], 0, 32).Put(12, 4, values[1]).Put(16, 4, values[2]);
        // The whole second register of this destination repeats source 0, dword by dword.
        for (size_t i = 8; i < 16; ++i)
            to[1].Put(4 * i, 4, values[0]);
    }},
};
// clang-format on

enum class ValuesIn : uint8_t
{
    Registers,
    Immediates,
};

void CheckHeader(RenderCoreFamily family, uint32_t width, const Header& header, ValuesIn where,
                 bool isInPlace)
{
    SCOPED_TRACE(testing::Message() << TraitsOf(header.opcode).name << " family " << int(family) << " width "
                                    << width << " immediates " << int(where) << " in place " << isInPlace);
    // Used only to tell blocks from single values. At width 16 a single value may span two
    // registers as well, so spans separate the two only at width 8.
    const Computation narrow(family, header.opcode);
    Computation setup(family, header.opcode, width);
    CIRInstruction& ir = *setup.ir;
    // Puts a tied source into the very registers of its destination, so that code which overwrites
    // a part before reading it fails. This has to happen before the contents of the sources are
    // recorded below.
    if (isInPlace)
        for (uint32_t i = 0; i < ir.DestinationCount(); ++i)
            if (const SIRTie tie = ir.GetTiedSource(i, 0); tie && tie.offset == 0)
                ir.Source(tie.source).reg = ir.Destination(i).reg;

    From from(ir.SourceCount());
    Values values(ir.SourceCount());
    for (uint32_t i = 0; i < ir.SourceCount(); ++i) {
        const uint32_t reg = ir.Source(i).reg;
        // All 128 bytes are copied whatever the source's length; the fill functions use just the
        // part that belongs to it.
        std::memcpy(from[i].data(), &setup.registers.general[reg], 128);
        // Sources of the opcodes up to ComputeMessageHeader count as blocks whatever their span,
        // so this line depends on the order of the opcodes.
        const bool isBlock = narrow.ir->Source(i).span > 1 || header.opcode <= ComputeMessageHeader;
        if (isBlock)
            continue;
        // The register itself is reduced too, so instruction and expectation see the same number.
        // Below 200 it fits a byte field whole, and a different element for neighbouring sources
        // shows up code that reads the wrong one.
        values[i] = setup.registers.general[reg][i % 8] %= 200;
        ir.SetSourceElement(i, reg, i % 8);
        if (where == ValuesIn::Immediates)
            ir.Source(i).MakeImmediate(values[i]);
    }
    To to{};
    header.fill(to, from, values);
    // Taken after the values were reduced, or those changes would appear as differences.
    Registers expected = setup.registers;
    // As many registers as the destination spans are expected, including those that must be zero
    // because the fill function left them alone.
    for (uint32_t i = 0; i < ir.DestinationCount(); ++i)
        std::memcpy(&expected.general[ir.Destination(i).reg], to[i].data(), 32 * ir.Destination(i).span);
    // Headers are whole, whoever asks for them.
    EXPECT_EQ(setup.Run(ir, 0x0420).ChangesSince(expected), "");
}

TEST(ComputeSetup, FillsHeaders)
{
    for (RenderCoreFamily family : {FamC, FamD})
        for (const Header& header : kHeaders)
            for (uint32_t width : {8, 16})
                for (ValuesIn where : {ValuesIn::Registers, ValuesIn::Immediates})
                    for (bool isInPlace : {false, true}) {
                        CheckHeader(family, width, header, where, isInPlace);
                        // Each header is tried in sixteen ways, so stopping at the first failure
                        // keeps one mistake from filling the log.
                        if (HasFailure())
                            return;
                    }
}

// Some fields depend on what sources are equal to, known to the compiler or not.
Block RunHeader(Computation& setup, ValuesIn where, const Values& values, uint32_t destination = 0)
{
    // Only as many sources as there are values are touched. With an empty list the instruction
    // runs with its sources as the caller left them.
    for (uint32_t i = 0; i < values.size(); ++i) {
        const uint32_t reg = setup.ir->Source(i).reg;
        setup.registers.general[reg][3] = values[i];
        setup.ir->SetSourceElement(i, reg, 3);
        if (where == ValuesIn::Immediates)
            setup.ir->Source(i).MakeImmediate(values[i]);
    }
    const Registers after = setup.Run(*setup.ir, 0x0420);
    const SIRDestination& block = setup.ir->Destination(destination);
    // Zeroed, so registers past the end of a shorter destination compare equal to an expected
    // block that has nothing there.
    Block result{};
    std::memcpy(result.data(), &after.general[block.reg], 32 * block.span);
    return result;
}

TEST(ComputeSetup, ChoosesFieldsOfRequests)
{
    for (ValuesIn where : {ValuesIn::Registers, ValuesIn::Immediates}) {
        for (RenderCoreFamily family : kFamilies) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << " immediates " << int(where));
            const bool isOld = family == FamA;
            Computation request(family, ComputeRequestHeader);
            Block expected{};
            expected.Put(0, 4, 0xFFFCFFFC)
                .Put(4, 4, 0xFFFCFFFC)
                .Put(12, 4, 0x3F203000)
                .Put(20, 4, 0x18180000);
            // FamA differs in dword 9 and also fills dwords 11 and 15, which stay zero in the
            // other families.
            expected.Put(36, 4, isOld ? 0x0F000010 : 0x10).Put(40, 4, 0x404);
            if (isOld)
                expected.Put(44, 4, 0xAF0000).Put(60, 4, 0xC00000);
            expected.Put(12, 4, 0x3F000000 | 0x3000 | 0x200000);
            EXPECT_EQ(RunHeader(request, where, {2, 2, 1, 1}), expected);
            Computation other(family, ComputeRequestHeader);
            // With 0, 0, 0 and 2 the parts 0x3000 and 0x200000 are gone, and 0x3F000000 has
            // doubled to 0x7E000000.
            EXPECT_EQ(RunHeader(other, where, {0, 0, 0, 2}).Dword(3), 0x7E000000u);

            for (uint32_t value : {0, 1, 2}) {
                Computation table(family, ComputeRequestTable);
                const Block filled = RunHeader(table, where, {value});
                // What counts is whether the value equals 1: both 0 and 2 give the other table.
                EXPECT_EQ(filled.Dword(0), value == 1 ? 0xF1001u : 0x01010101u);
                EXPECT_EQ(filled.Dword(11), value == 1 ? 0 : 0x000F0F0Fu);
            }
        }
        for (RenderCoreFamily family : {FamB, FamC, FamD}) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << " immediates " << int(where));
            Computation fresh(family, ComputeRequestHeaderFromZero);
            Block expected{};
            expected.Put(8, 2, 70)
                .Put(10, 2, 71)
                .Put(12, 4, 0xA00000 | 3)
                .Put(38, 1, 6)
                .Put(60, 2, 5)
                .Put(63, 1, 7);
            // The values differ from each other, so two sources that were swapped would show in
            // the fields.
            EXPECT_EQ(RunHeader(fresh, where, {1, 70, 71, 3, 4, 5, 6, 7}), expected);

            for (uint32_t mode : {0, 1, 2})
                for (uint32_t width : {8, 16}) {
                    Computation replicate(family, ComputeReplicateByMode, width);
                    SIRSource& source = replicate.ir->Source(1);
                    replicate.registers.general[source.reg][0] = mode;
                    if (where == ValuesIn::Immediates)
                        source.MakeImmediate(mode);
                    const Registers after = replicate.Run(*replicate.ir, 0x0420);
                    // Every channel is checked although only 5 and 10 are on. Channel 6 gets the
                    // value of channel 0 in mode 0, of channel 4 in mode 1, and its own in mode 2.
                    for (uint32_t c = 0; c < width; ++c)
                        EXPECT_EQ(after.Value(replicate.ir->Destination(0), c),
                                  replicate.registers.Value(replicate.ir->Source(0), mode == 0   ? 0
                                                                                     : mode == 1 ? c & ~3u
                                                                                                 : c));
                }
        }
    }
}

// Later generations keep the last two values in a register more.
TEST(ComputeSetup, AdjustsARequest)
{
    for (RenderCoreFamily family : {FamB, FamC, FamD})
        for (ValuesIn where : {ValuesIn::Registers, ValuesIn::Immediates}) {
            Computation setup(family, ComputeRequestHeaderAdjust);
            Block expected{};
            // Three registers of source 0 are carried over; a fourth, where the family has one,
            // starts from zero.
            std::memcpy(expected.data(), &setup.Of(0), 96);
            for (uint32_t i = 1; i < 8; ++i) {
                const uint32_t reg = setup.ir->Source(i).reg;
                setup.registers.general[reg][2] = 100 + i;
                setup.ir->SetSourceElement(i, reg, 2);
                if (where == ValuesIn::Immediates)
                    setup.ir->Source(i).MakeImmediate(100 + i);
            }
            const uint32_t words = expected.Dword(2);
            // Both halves of dword 2 grow on their own, as each Put cuts its sum to 16 bits. The
            // 105 is joined to the old bits of dword 15 instead.
            expected.Put(8, 2, words + 101).Put(10, 2, (words >> 16) + 102).Set(15, 105);
            expected.Put(76, 4, 106).Put(80, 4, 107);
            // FamB has the pair once, in dword 12 of the copied part. The other families repeat it
            // in every second dword of the fourth register, and the dwords between stay zero.
            for (size_t at :
                 family == FamB ? std::vector<size_t>{48} : std::vector<size_t>{96, 104, 112, 120})
                expected.Put(at, 2, 4 * 103).Put(at + 2, 2, 4 * 104);
            // The sources were already placed in the loop above, so there are no values left to
            // hand over.
            EXPECT_EQ(RunHeader(setup, where, {}), expected);
        }
}

TEST(ComputeSetup, PlacesBlocksByMode)
{
    for (RenderCoreFamily family : {FamC, FamD})
        for (bool hasTwoPairs : {false, true}) {
            const IROpcode opcode = hasTwoPairs ? ComputeBlockHeaderByModeTwoPairs : ComputeBlockHeaderByMode;
            const uint32_t coordinates = hasTwoPairs ? 4 : 2;
            for (uint32_t mode : {0, 2, 4}) {
                SCOPED_TRACE(testing::Message() << "mode " << mode << " pairs " << 1 + hasTwoPairs);
                Computation setup(family, opcode);
                Block expected{};
                // The block that is adjusted comes right after the mode, so its source number
                // depends on how many coordinates there are.
                std::memcpy(expected.data(), &setup.Of(coordinates + 1), 64);
                for (uint32_t i = 0; i < coordinates; ++i) {
                    // Distances are subtracted from coordinates 100, 200 and so on. One pair in
                    // mode 0 gives 100 - 16 = 84 and 200 - 12 = 188; in mode 2 each loses 4.
                    const uint32_t distance = mode == 2 ? 4 : hasTwoPairs ? 8 : i ? 12 : 16;
                    expected.Put(2 * i, 2, 100 * (i + 1) - distance);
                }
                // The mode is an immediate in both runs below; only the coordinates change between
                // registers and immediates.
                setup.ir->Source(coordinates).MakeImmediate(mode);
                const uint32_t word11 = mode == 2 ? 0x1818 : hasTwoPairs ? 0x2020 : 0x2830;
                expected.Put(22, 2, word11).Put(36, 1, 0x20);
                // The mode is the index, so the zeros at 1 and 3 only fill gaps and are not read.
                const uint32_t word20[] = {hasTwoPairs ? 0x1010u : 0x3030u, 0, 0x0404, 0,
                                           hasTwoPairs ? 0x3907u : 0x3910u};
                expected.Put(40, 2, word20[mode]);
                // In mode 2 this word must keep what the source block held.
                if (mode != 2)
                    expected.Put(42, 2, hasTwoPairs ? 0x2222 : 0x0034);
                if (mode == 4)
                    expected.Put(32, 1, 2);
                if (hasTwoPairs)
                    expected.Set(3, 0x700);
                Values values;
                for (uint32_t i = 0; i < coordinates; ++i)
                    values.push_back(100 * (i + 1));
                // The run with registers comes first, because the second one turns the coordinates
                // into immediates for good.
                EXPECT_EQ(RunHeader(setup, ValuesIn::Registers, values), expected);
                const uint32_t first[] = {0x0101F00F, 0, 0x000F1001, 0, 0x120FF10F};
                // The second destination depends on the mode but not on the number of pairs, so
                // one table serves both opcodes.
                EXPECT_EQ(RunHeader(setup, ValuesIn::Immediates, values, 1).Dword(0), first[mode]);
            }
        }
}

} // namespace
} // namespace OXA::TestTools
