// What compute programs read, write and change in memory, by every message and width.
#include "emit/atomic_meaning.h"
#include "ir/classes/message/memory_message.h"
#include "ir/classes/message/synchronise.h"
#include "ir/values/folding.h"
#include "ir/values/operand_edits.h"
#include "shared/emit_harness.h"
#include "shared/kernel/rules.h"
#include "shared/kernel/thread_group.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <cstring>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

// A binding picks where the bytes lie: an entry such as kBuffer names a surface in units.surfaces,
// while kNoTable means that the message addresses units.memory directly. Composite forms without a
// header go to the kSharedMemory entry whatever binding the case has.
constexpr uint32_t kBuffer = 20, kSharedMemory = 254, kNoTable = 255;
// A composite access number n starts at 20 * n + 8, so number 15 starts at 308 and its four dwords
// end well inside the 1024 bytes. The stride leaves room for these 16 bytes, so two numbers never
// share a byte.
constexpr uint32_t kBytes = 1024, kStride = 20, kFixedOffset = 8;
constexpr uint64_t kFarAway = 0x7'FFFF'FE00; // the buffer crosses a multiple of 4 GB
// Three parts have to add up to kNear when a header is used without a table: 0x3FC00 in dword 5 of
// the header, 64 in dword 2, and 0x3C0 in the address of the channel give 0x40000.
constexpr uint32_t kNear = 0x40000, kBeyondBase = 64;

// Describes one instruction and how it finds its memory. The defaults stand for an eight-wide
// access through kBuffer with nothing special, so a test names just the fields in which it
// differs.
struct Case
{
    RenderCoreFamily family;
    IROpcode opcode;
    uint32_t width = 8;
    // Counted in eights of channels: group 3 at width 8 means channels 24 to 31 of the mask given
    // to Run.
    uint8_t group = 0;
    MemoryAccess access = {};
    uint32_t binding = kBuffer;
    bool hasIndex = false; // in a register
    // Sources lie in the payload wherever the register allocator may put them.
    bool isOverlaid = false;
};

// Printed by SCOPED_TRACE in Check, so that a failure tells which combination it belongs to. The
// small integers are converted to int because a stream would print a uint8_t as a character.
std::ostream& operator<<(std::ostream& out, const Case& test)
{
    return out << TraitsOf(test.opcode).name << " family " << int(test.family) << " width " << test.width
               << " group " << int(test.group) << " components " << int(test.access.components) << " bytes "
               << int(test.access.elementBytes) << " header " << test.access.hasHeader << " predicated "
               << test.access.isPredicated << " binding " << test.binding << " index " << test.hasIndex
               << " overlaid " << test.isOverlaid;
}

// Builds the instruction of a case, gives it a buffer with a known pattern, and keeps a pointer to
// those bytes. A test then points the channels at places with Aim, notes what it expects, calls
// Run, and looks at Bytes or Read, which show the live buffer and therefore what the program
// stored.
class MemoryHarness : public EmitHarness
{
public:
    explicit MemoryHarness(const Case& test) : EmitHarness(test.family), test(test)
    {
        ir = Create(test.opcode, test.width, {.memory = &test.access});
        // An instruction that can't be created leaves ir and the pointer to the bytes null. Check
        // asserts ir first, since nearly all other methods dereference one of the two.
        if (!ir)
            return;
        ir->channelGroup = test.group;
        // Has to come before PutMemory, which writes the header and the base into whatever
        // registers the sources name at that time. Moved afterwards, the sources would name
        // registers that never got these values.
        if (test.isOverlaid)
            Overlay();
        PutMemory();
        const CIRMemoryMessage& message = Message();
        SIRSource& binding = ir->Source(message.BindingSource());
        // A 64-bit address is complete by itself, so such messages get kNoTable whatever the case
        // says.
        binding.MakeImmediate(IsFar() ? kNoTable : test.binding);
        // Replaces the immediate by element 5 of register 100, which then holds the same binding.
        // The program must therefore fetch the index at run time, and from an element other than
        // the first.
        if (test.hasIndex) {
            ir->SetSourceElement(message.BindingSource(), 100, 5);
            registers.general[100][5] = test.binding;
        }
    }

    const CIRMemoryMessage& Message() const { return As<CIRMemoryMessage>(*ir); }
    SurfaceAddress Address() const { return Message().Form().address; }
    bool IsFar() const
    {
        return Address() == SurfaceAddress::Address64 || Address() == SurfaceAddress::CompositeAddress64;
    }

    std::vector<uint8_t>& Bytes() const { return *bytes_; }
    // Copies bytes, so the place needn't be a multiple of four. With a size below four the rest of
    // the value stays zero.
    uint32_t Read(uint32_t place, uint32_t size = 4) const
    {
        uint32_t value = 0;
        std::memcpy(&value, Bytes().data() + place, size);
        return value;
    }
    // Eight channels share a register: channel 10 of a source lies in the register after its
    // first, at element 2. The source must still be a register, not an immediate.
    uint32_t& Of(uint32_t source, uint32_t channel)
    {
        return registers.general[ir->Source(source).reg + channel / 8][channel % 8];
    }

    // Lets a channel access one of some 16 places, and returns its first byte.
    uint32_t Aim(uint32_t channel, uint32_t number)
    {
        const CIRMemoryMessage& message = Message();
        const uint32_t source = message.AddressSource();
        // Just the index goes into a register here. The program itself must multiply by the stride
        // and add the offset that PutMemory made immediates: number 3 has to reach byte 20 * 3 + 8
        // = 68.
        if (IsComposite(Address())) {
            Of(source + 1, channel) = number;
            return kStride * number + kFixedOffset;
        }
        // Elements may be narrower than a dword, and steps of 7 also put them at odd addresses,
        // such as 21 for number 3. The other forms step by 16, which holds four components without
        // overlap.
        const bool isElement = message.Form().action == SurfaceAction::ElementRead ||
                               message.Form().action == SurfaceAction::ElementWrite;
        const uint32_t place = number * (isElement ? 7 : 16);
        if (Address() != SurfaceAddress::Address64) {
            // Without a table the address counts from where the header says.
            const uint32_t start = message.HasHeaderSource() ? 0x400 - kBeyondBase : kNear;
            // The result counts from the start of the buffer, the register from wherever the
            // message counts. For number 2 without table or header the channel gets 0x40020, and
            // the caller gets 32.
            Of(source, channel) = (test.binding == kNoTable ? start : 0) + place;
            return place;
        }
        // A 64-bit address takes two dwords, so four channels fill a register: channel 5 has
        // dwords 2 and 3 of the second one.
        uint32_t* address = &registers.general[ir->Source(source).reg + channel / 4][channel % 4 * 2];
        // The sum is formed in 64 bits before it is split, so that a carry would reach the upper
        // dword: place 0x200 would give 0 here and 8 above.
        address[0] = static_cast<uint32_t>(kFarAway + place);
        address[1] = static_cast<uint32_t>((kFarAway + place) >> 32);
        return place;
    }

    const Case test;
    // Null if the family has no such instruction.
    RefPtr<CIRInstruction> ir;

private:
    // Moves sources into the payload, which is the last destination. GetTiedRegister tells which
    // source register, if any, belongs at a given register of the payload. A source of two
    // registers tied to payload registers 1 and 2 is moved to the payload's register plus 1, so
    // the program finds it in place already.
    void Overlay()
    {
        const uint32_t payload = ir->DestinationCount() - 1;
        for (uint32_t first = 0; first < ir->Destination(payload).span; ++first) {
            // A tie with another offset lies in the middle of a source, which was handled at its
            // first register or doesn't begin in the payload.
            const SIRTie tie = ir->GetTiedRegister(payload, first);
            if (!tie || tie.offset != 0)
                continue;
            // A source moves as a whole or not at all, because it has a single register number.
            // All its registers must follow one another in the payload in their own order.
            bool isWhole = true;
            for (uint32_t i = 1; i < ir->Source(tie.source).span; ++i) {
                const SIRTie next = ir->GetTiedRegister(payload, first + i);
                isWhole &= next && next.source == tie.source && next.offset == i;
            }
            if (isWhole)
                ir->Source(tie.source).reg = ir->Destination(payload).reg + first;
        }
    }

    // Sets up the sources that are the same for all channels, then chooses the container that the
    // message will reach and fills it. The choice must agree with the addresses that Aim hands
    // out, as both start from the same constants.
    void PutMemory()
    {
        const CIRMemoryMessage& message = Message();
        const uint32_t source = message.AddressSource();
        if (message.HasHeaderSource()) {
            auto& header = registers.general[ir->Source(0).reg];
            header[2] = kBeyondBase;
            // Replaces just the bits from 10 upwards and keeps the lower ten as they were, so the
            // program has to cope with whatever else that dword contains.
            header[5] = (header[5] & 0x3FF) | (kNear - 0x400);
            header[7] = 0xFFFF;
        }
        if (IsComposite(Address())) {
            ir->Source(source + 2).MakeImmediate(kStride);
            ir->Source(source + 3).MakeImmediate(kFixedOffset);
            auto& base = registers.general[ir->Source(source).reg];
            // The base goes into the register while the source still names one; without a header
            // the source then becomes the constant 0, and the bytes lie in the surface of shared
            // memory instead.
            base[0] = static_cast<uint32_t>(IsFar() ? kFarAway : kNear);
            base[1] = kFarAway >> 32;
            if (!message.HasHeaderSource())
                ir->Source(source).MakeImmediate(0);
        }
        // With a header a composite message counts from the base above, not from a table entry, so
        // its buffer is memory at kNear.
        const bool isNear = message.HasHeaderSource() && IsComposite(Address());
        if (IsFar() || isNear || test.binding == kNoTable) {
            bytes_ = &units.memory[IsFar() ? kFarAway : kNear];
        } else {
            const uint32_t entry = IsComposite(Address()) ? kSharedMemory : test.binding;
            bytes_ = &units.surfaces[entry].bytes;
        }
        bytes_->resize(kBytes);
        // 37 is odd, so the 256 bytes of a block all differ, and i / 256 shifts the next block:
        // byte 0 is 0, byte 256 is 1. A program that reads from a wrong place nearby, or 256 bytes
        // off, gets other values.
        for (uint32_t i = 0; i < kBytes; ++i)
            (*bytes_)[i] = static_cast<uint8_t>(i * 37 + i / 256);
    }

    std::vector<uint8_t>* bytes_ = nullptr;
};

// The operation number of a form belongs to one of two enumerations, and the action says which.
// Reading it as the other one would silently compute a different operation.
uint32_t Combine(const SurfaceForm& form, uint32_t old, uint32_t value, uint32_t second)
{
    return form.action == SurfaceAction::FloatAtomic
               ? Apply(static_cast<SecondAtomicOperation>(form.operation), old, value, second)
               : Apply(static_cast<AtomicOperation>(form.operation), old, value, second);
}

// Works out in plain C++ what each acting channel does to copies of the memory and the registers,
// then runs the emitted program once and compares both completely. Bytes and registers that nobody
// should touch are thus checked as well. The mask covers 32 channels, of which the instruction
// looks at those of its group.
void Check(const Case& test, uint32_t channels)
{
    SCOPED_TRACE(testing::Message() << test);
    MemoryHarness harness(test);
    ASSERT_TRUE(harness.ir);
    CIRInstruction& ir = *harness.ir;
    const CIRMemoryMessage& message = harness.Message();
    const SurfaceForm& form = message.Form();
    const bool isElement =
        form.action == SurfaceAction::ElementRead || form.action == SurfaceAction::ElementWrite;
    // Size is the number of bytes moved per value. Elements and atomic operations handle one
    // value, so their component mask is 1 whatever the case asks for.
    const uint32_t size = isElement ? test.access.elementBytes : 4;
    const uint32_t components = isElement || form.IsAtomic() ? 1 : test.access.components;
    const uint32_t data = message.FirstDataSource();

    std::vector<uint32_t> places(test.width); // atomic operations meet at few of them
    // For plain accesses 5 and 16 have no common factor, so sixteen channels get sixteen different
    // numbers: 2, 7, 12, 1 and so on. Stores then never collide, and their order can't matter.
    for (uint32_t c = 0; c < test.width; ++c)
        places[c] = harness.Aim(c, form.IsAtomic() ? c % 3 : (c * 5 + 2) % 16);
    // Gives every other channel the bytes already at its place as first value, so that an
    // operation which compares it with memory can find a match. The remaining channels keep what
    // their registers held. A channel that shares the place may still change it earlier.
    if (message.DataCount() == 2 && form.IsAtomic())
        for (uint32_t c = 0; c < test.width; c += 2)
            harness.Of(data, c) = harness.Read(places[c]);
    // Predication takes its bits from two 16-bit flag registers, the second of which serves
    // channels 16 to 31.
    const uint32_t flags = harness.registers.flags[0] | uint32_t{harness.registers.flags[1]} << 16;
    const uint32_t acting = test.access.isPredicated ? channels & flags : channels;

    // Both copies are taken after the last input is written and before Run, because they are the
    // state from which the expectation starts.
    Registers expected = harness.registers;
    std::vector<uint8_t> bytes = harness.Bytes();
    // Going upwards matters for atomic operations: channel 3 shares its place with channel 0 and
    // must see, and return, what channel 0 left there.
    for (uint32_t c = 0; c < test.width; ++c) {
        // For group 2, channel 5 is decided by bit 21.
        if (!(acting >> (8 * test.group + c) & 1))
            continue;
        // Values are packed in registers but not in memory. With the mask 0b1010 value 0 belongs
        // to byte offset 4 and value 1 to offset 12, which is why two counters run here.
        for (uint32_t component = 0, value = 0; component < 4; ++component) {
            if (!(components >> component & 1))
                continue;
            uint8_t* place = &bytes[places[c] + 4 * component];
            // Starting at zero makes a narrow read return its bytes with zeros above them.
            uint32_t old = 0, next = 0;
            std::memcpy(&old, place, size);
            if (form.returns)
                expected.general[ir.Destination(0).reg + value * message.RegistersPerValue() + c / 8][c % 8] =
                    old;
            // An operation without data, such as an increment, gets zeros, and one with a single
            // value gets zero as its second.
            if (form.IsAtomic())
                next = Combine(form, old, message.DataCount() > 0 ? harness.Of(data, c) : 0,
                               message.DataCount() > 1 ? harness.Of(data + 1, c) : 0);
            else if (!form.returns)
                next = harness.Of(data + value, c);
            // Atomic operations change memory whether or not they return the old value. A narrow
            // store writes just the low bytes, so its neighbours stay as they were.
            if (form.IsAtomic() || !form.returns)
                std::memcpy(place, &next, size);
            ++value;
        }
    }

    // Run gets the mask before predication, since applying the flags is the task of the emitted
    // program.
    const Registers after = harness.Run(ir, channels);
    EXPECT_EQ(harness.Bytes(), bytes);
    // Nothing else changes but the payload; sources that lie there keep their values.
    const SIRDestination& payload = ir.Destination(ir.DestinationCount() - 1);
    // The payload is scratch space, so its outcome is adopted as expected, except for registers
    // that a source covers: an overlaid source may be used again later and must survive.
    for (uint32_t reg = payload.reg; reg < payload.reg + payload.span; ++reg)
        if (std::ranges::none_of(ir.Sources(), [reg](const SIRSource& source) { return source.Covers(reg); }))
            expected.general[reg] = after.general[reg];
    EXPECT_EQ(after.ChangesSince(expected), "");
}

// Chooses the opcodes whose effect Check can predict. The size query and the block read follow
// other rules and have tests of their own below. It is asked about all opcodes, so the kind has to
// be tested as well as the form.
bool IsAccess(IROpcode opcode)
{
    const SurfaceForm& form = SurfaceFormOf(opcode);
    return TraitsOf(opcode).kind == IRKind::MemoryMessage &&
           !TraitsOf(opcode).Has(IRTrait::AlignableAccess) && form.action != SurfaceAction::SizeQuery &&
           form.action != SurfaceAction::BlockRead;
}

TEST(MemoryMessages, ReachTheRightBytes)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
            const auto opcode = static_cast<IROpcode>(number);
            const SurfaceForm& form = SurfaceFormOf(opcode);
            // The family and the generation are different enumerations, so each is turned into a
            // distance from its own FamA before they are compared. A form that first appears later
            // than the family is skipped.
            if (!IsAccess(opcode) ||
                static_cast<uint32_t>(family) - static_cast<uint32_t>(FamA) <
                    static_cast<uint32_t>(FirstGenerationOf(form)) - static_cast<uint32_t>(Generation::FamA))
                continue;
            const bool isElement =
                form.action == SurfaceAction::ElementRead || form.action == SurfaceAction::ElementWrite;
            for (uint32_t width : {8, 16})
                for (bool isOverlaid : {false, true}) {
                    const Case plain{
                        .family = family, .opcode = opcode, .width = width, .isOverlaid = isOverlaid};
                    // First all channels, then a mixture in which the low byte 0xDA leaves out
                    // channels 0, 2 and 5.
                    for (uint32_t channels : {0xFFFFFFFFu, 0x3A5CB6DAu})
                        Check(plain, channels);
                    Case test = plain;
                    // Both choices end at channel 31, away from the start of the mask: width 8 is
                    // governed by the byte 0x3A and width 16 by 0x3A5C.
                    test.group = width == 8 ? 3 : 2;
                    Check(test, 0x3A5CB6DA);
                    test = plain;
                    test.access.isPredicated = true;
                    // All channels are dispatched, so whatever is left out must be left out by the
                    // flags.
                    Check(test, 0xFFFFFFFF);
                    if (form.address == SurfaceAddress::Raw) {
                        test = plain;
                        test.hasIndex = true;
                        Check(test, 0xB6DA);
                        // The three raw variants build on one another: the index goes back to an
                        // immediate before the binding changes.
                        test.hasIndex = false;
                        test.binding = kSharedMemory;
                        Check(test, 0xB6DA);
                        test.binding = kNoTable;
                        Check(test, 0xB6DA);
                    }
                    // The case is deliberately not reset. A raw message still has kNoTable here,
                    // so its header supplies the base, and a composite one is still predicated
                    // from above.
                    if (form.address == SurfaceAddress::Raw || form.address == SurfaceAddress::Composite) {
                        test.access.hasHeader = true;
                        Check(test, 0xB6DA);
                    }
                    // One component, two with gaps, and three in a row. For element messages the
                    // same choices mean one byte for the first and two for the others. Atomic
                    // operations have neither and are left out.
                    for (uint8_t choice : {0b0001, 0b1010, 0b0111}) {
                        test = plain;
                        test.access.components = choice;
                        test.access.elementBytes = static_cast<uint8_t>(choice == 1 ? 1 : 2);
                        if (!form.IsAtomic())
                            Check(test, isElement ? 0xFFFF : 0xB6DA);
                    }
                    // An assertion inside Check returns from Check alone, so the test has to stop
                    // here itself; otherwise one fault would be reported for a great many
                    // combinations.
                    if (HasFailure())
                        return;
                }
        }
}

// One place for all lanes: the response has the bytes side by side, whoever is enabled.
TEST(MemoryMessages, ReadBlocks)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {4, 8, 16})
            for (uint32_t offset : {64, 68})
                for (bool isImmediate : {true, false}) {
                    // The width counts dwords of the response here, not channels with addresses of
                    // their own.
                    SCOPED_TRACE(testing::Message() << int(family) << " width " << width << " offset "
                                                    << offset << " immediate " << isImmediate);
                    MemoryHarness harness(
                        {.family = family, .opcode = MemoryReadBlockLowered, .width = width});
                    SIRSource& place = harness.ir->Source(harness.Message().AddressSource());
                    // The register is written while the source still names it. The immediate
                    // variant then holds the same offset, so both must read the same bytes.
                    harness.registers.general[place.reg][0] = offset;
                    if (isImmediate)
                        place.MakeImmediate(offset);
                    // Just channel 1 is enabled, yet all values are expected: with width 16 and
                    // offset 68 they are the dwords at 68 to 128.
                    const Registers after = harness.Run(*harness.ir, 0x0002);
                    for (uint32_t i = 0; i < width; ++i)
                        EXPECT_EQ(after.Value(harness.ir->Destination(0), i), harness.Read(offset + 4 * i));
                }
}

TEST(MemoryMessages, AskForTheSizeOfABuffer)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16})
            for (bool hasIndex : {false, true}) {
                const Case test{.family = family,
                                .opcode = MemoryResourceSizeLowered,
                                .width = width,
                                .hasIndex = hasIndex};
                MemoryHarness harness(test);
                harness.ir->Source(2).MakeImmediate(0);
                // The answer comes from the description of the resource, not from its bytes, so
                // the size is one that the 1024-byte buffer of the harness couldn't give by
                // accident.
                harness.units.textures[kBuffer] = {.coordinates = 1, .size = {4711, 1, 1}};
                const Registers after = harness.Run(*harness.ir, 0x5A5A);
                // Channels missing from the mask must keep what the destination held before.
                for (uint32_t c = 0; c < width; ++c)
                    EXPECT_EQ(after.Value(harness.ir->Destination(0), c),
                              0x5A5A >> c & 1 ? 4711
                                              : harness.registers.Value(harness.ir->Destination(0), c));
            }
}

// A pass summed up what the lanes ask for: the sum is in the last one, the answer in the first.
TEST(MemoryMessages, OneLaneActsForAll)
{
    for (RenderCoreFamily family : kFamilies)
        for (IROpcode opcode :
             {MemoryAtomicAddLowered, MemoryAtomicSubtractLowered, MemoryAtomicAddAddress64})
            for (uint32_t width : {8, 16})
                for (bool isOverlaid : {false, true}) {
                    // This form needs at least FamC; creating it for an earlier family would leave
                    // the harness without an instruction.
                    if (opcode == MemoryAtomicAddAddress64 && family < FamC)
                        continue;
                    SCOPED_TRACE(testing::Message() << TraitsOf(opcode).name << int(family) << ' ' << width);
                    const Case test{.family = family,
                                    .opcode = opcode,
                                    .width = width,
                                    .access = {.isSingleLane = true},
                                    .isOverlaid = isOverlaid};
                    MemoryHarness harness(test);
                    // The mask below has channel 0 switched off, and yet that lane must act for
                    // the others, so the instruction has to ignore the mask.
                    harness.ir->noMask = true;
                    // Just lane 0 gets an address, and the old value must be read before Run
                    // changes it.
                    const uint32_t place = harness.Aim(0, 5), old = harness.Read(place);
                    const uint32_t sum = harness.Of(harness.Message().FirstDataSource(), width - 1);
                    const Registers after = harness.Run(*harness.ir, 0xF0F0);
                    // The single operation uses the value of the last lane, number 7 or 15.
                    // Unsigned arithmetic wraps like the operation in memory.
                    EXPECT_EQ(harness.Read(place),
                              opcode == MemoryAtomicSubtractLowered ? old - sum : old + sum);
                    EXPECT_EQ(after.Value(harness.ir->Destination(0), 0), old);
                }
}

// One flag of any channel lets the lane act, and without one nothing changes.
TEST(MemoryMessages, AskWhetherAnybodyIsThere)
{
    for (uint32_t width : {8, 16})
        for (uint16_t flags : {0x0000, 0x0040}) {
            const PredicateControl any =
                width == 8 ? PredicateControl::AnyOfEight : PredicateControl::AnyOfSixteen;
            MemoryHarness harness({.family = FamC,
                                   .opcode = MemoryAtomicAddAddress64,
                                   .width = width,
                                   .access = {.isSingleLane = true, .isPredicated = true, .predicate = any}});
            harness.ir->noMask = true;
            // The flag register is the one the instruction names as its extra source, so it is set
            // after creation.
            harness.registers.flags[harness.ir->ExtraSource(0).reg] = flags;
            const uint32_t place = harness.Aim(0, 5), old = harness.Read(place);
            const uint32_t sum = harness.Of(harness.Message().FirstDataSource(), width - 1);
            harness.Run(*harness.ir);
            EXPECT_EQ(harness.Read(place), flags != 0 ? old + sum : old);
        }
}

// Sixteen channels that want the same thing leave it to eight, whichever are on.
TEST(MemoryMessages, ServeEqualChannelsAtOnce)
{
    for (RenderCoreFamily family : {FamC, FamD})
        for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
            const auto opcode = static_cast<IROpcode>(number);
            const SurfaceForm& form = SurfaceFormOf(opcode);
            // Atomic operations can't be narrowed this way: sixteen channels adding 1 must add 16,
            // whereas reading or storing the same value twice changes nothing.
            if (!IsAccess(opcode) || form.IsAtomic() ||
                (family == FamC && FirstGenerationOf(form) == Generation::FamD))
                continue;
            SCOPED_TRACE(testing::Message() << TraitsOf(opcode).name << int(family));
            MemoryHarness harness({.family = family, .opcode = opcode, .width = 16});
            // An instruction created eight wide from the start, as the measure for the spans after
            // narrowing.
            const MemoryHarness eight({.family = family, .opcode = opcode});
            CIRInstruction& ir = *harness.ir;
            uint32_t place = 0;
            // All channels get the same place and the same data. The data differs between sources,
            // 1000 plus the source's number, so that mixing up two of them is noticed.
            for (uint32_t c = 0; c < 16; ++c) {
                place = harness.Aim(c, 3);
                for (uint32_t i = harness.Message().FirstDataSource(); i < ir.SourceCount(); ++i)
                    harness.Of(i, c) = 1000 + i;
            }
            NarrowToSimd8(ir);
            for (uint32_t i = 0; i < ir.DestinationCount(); ++i)
                EXPECT_EQ(ir.Destination(i).span, eight.ir->Destination(i).span);
            const uint32_t first = harness.Message().FirstDataSource();
            // Just channel 10 is on, which is beyond the eight that remain. The access must happen
            // all the same, and a read must fill all eight lanes.
            const Registers after = harness.Run(ir, 0x0400);
            if (form.returns)
                for (uint32_t c = 0; c < 8; ++c)
                    EXPECT_EQ(after.Value(ir.Destination(0), c), harness.Read(place));
            else
                EXPECT_EQ(harness.Read(place), 1000 + first);
        }
}

// Each lane stores two values, reads those of the next thread, adds one to what all share, and sees the sum.
TEST(MemoryMessages, ServeTheThreadsOfAGroup)
{
    // The first 64 bytes of shared memory hold the counter at offset 0. Behind them each lane has
    // eight bytes for its two values, so 16 lanes in 3 threads need 64 + 384 bytes.
    constexpr uint32_t kThreads = 3, kFirst = 64, kFence = 5;
    // Register numbers. At width 16 each offset or value takes two registers, so the two received
    // values fill 70 to 73 and end right before Total.
    enum Place : uint32_t
    {
        OwnOffset = 60,
        NextOffset = 62,
        CounterOffset = 64,
        Received = 70,
        Total = 74,
        FirstPayload = 80,
        Values = 90, // in the payload already, behind the offset
        AtomicPayload = 100,
    };
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16}) {
            SCOPED_TRACE(testing::Message() << int(family) << " width " << width);
            // Registers per value: one or two.
            const uint32_t value = width / 8;
            EmitHarness harness(family);
            harness.units.surfaces[kSharedMemory] = Surface::Zeros(kFirst + 8 * width * kThreads);
            LinkedList<CIRInstruction> program;
            // Appends one message to shared memory. Source 0 is always the binding, so the listed
            // registers start at source 1; destinations start at 0 with the payload last.
            const auto add = [&](IROpcode opcode, std::initializer_list<uint32_t> sources,
                                 std::initializer_list<uint32_t> destinations) {
                const MemoryAccess access{.components = 0b0011};
                RefPtr<CIRInstruction> ir = harness.Create(opcode, width, {.memory = &access});
                ir->Source(0).MakeImmediate(kSharedMemory);
                for (uint32_t i = 1; uint32_t reg : sources)
                    ir->Source(i++).reg = reg;
                for (uint32_t i = 0; uint32_t reg : destinations)
                    ir->Destination(i++).reg = reg;
                program.Append(std::move(ir));
            };
            // Waits until this thread's accesses are done and the whole group has arrived. Without
            // the first one a thread could read before its neighbour has stored, and without the
            // second one it could read the counter before all have added.
            const auto synchronise = [&] {
                RefPtr<CIRInstruction> fence = harness.Create(MemoryFence, 8);
                As<CIRSynchronise>(*fence).fence = {
                    .coversMemory = true, .awaitsMemory = true, .awaitsGroup = true};
                fence->Source(0).reg = kFence;
                program.Append(std::move(fence));
            };
            // The payload begins one value before Values, so the offset is put in front and the
            // two values already lie where the message wants them: 88, 90 and 92 at width 16.
            add(MemoryWriteChannelsLowered, {OwnOffset, Values, Values + value}, {Values - value});
            synchronise();
            add(MemoryReadChannelsLowered, {NextOffset}, {Received, FirstPayload});
            // Adds the second received value. The old counter returned in Total depends on the
            // order of the threads, so it isn't checked; the read after the fence overwrites it.
            add(MemoryAtomicAddLowered, {CounterOffset, Received + value}, {Total, AtomicPayload});
            synchronise();
            add(MemoryReadElementLowered, {CounterOffset}, {Total, FirstPayload});
            RefPtr<CIRInstruction> end = harness.Create(EndOfThread, 8);
            const uint32_t last = end->Source(0).reg = 6;
            program.Append(std::move(end));

            ThreadGroup group(harness.Emit(program), static_cast<Family>(family), harness.units.Target(),
                              kThreads, (1u << width) - 1);
            // Lanes stay below 48, so 1000 plus lane and 2000 plus lane can't be confused, and a
            // wrong value shows both its lane and its kind.
            const auto valueOf = [](uint32_t lane, uint32_t which) { return 1000 * (which + 1) + lane; };
            for (uint32_t thread = 0; thread < kThreads; ++thread) {
                group[thread].SetRegister(kFence, std::vector<uint32_t>(8));
                group[thread].SetRegister(last, std::vector<uint32_t>(8));
                // Registers are set eight channels at a time, so width 16 needs two rounds.
                for (uint32_t half = 0; half < value; ++half) {
                    std::vector<uint32_t> own, next, values[2];
                    for (uint32_t c = 8 * half; c < 8 * half + 8; ++c) {
                        // At width 8, channel 2 of thread 1 is lane 10 and owns the bytes from 64
                        // + 80 = 144. The next offset wraps, so the last thread reads what the
                        // first one stored.
                        own.push_back(kFirst + 8 * (width * thread + c));
                        next.push_back(kFirst + 8 * (width * ((thread + 1) % kThreads) + c));
                        for (uint32_t i = 0; i < 2; ++i)
                            values[i].push_back(valueOf(width * thread + c, i));
                    }
                    group[thread].SetRegister(OwnOffset + half, own);
                    group[thread].SetRegister(NextOffset + half, next);
                    group[thread].SetRegister(CounterOffset + half, std::vector<uint32_t>(8));
                    for (uint32_t i = 0; i < 2; ++i)
                        group[thread].SetRegister(Values + i * value + half, values[i]);
                }
            }
            const KernelsFor anything(std::nullopt);
            group.Run();

            // The threads read in a ring, so each second value is added exactly once, though by a
            // different lane than the one that stored it. At width 8 that makes 24 * 2000 + 276 =
            // 48276.
            uint32_t total = 0;
            for (uint32_t lane = 0; lane < width * kThreads; ++lane)
                total += valueOf(lane, 1);
            for (uint32_t thread = 0; thread < kThreads; ++thread)
                for (uint32_t c = 0; c < width; ++c) {
                    const auto read = [&](uint32_t first) {
                        return group[thread].Register(first + c / 8)[c % 8];
                    };
                    const uint32_t lane = (thread + 1) % kThreads * width + c;
                    EXPECT_EQ(read(Received), valueOf(lane, 0));
                    EXPECT_EQ(read(Received + value), valueOf(lane, 1));
                    EXPECT_EQ(read(Total), total);
                }
        }
}

// Constants go into the message as they are; adding one needs none.
TEST(MemoryMessages, TakeConstants)
{
    for (RenderCoreFamily family : kFamilies)
        for (IROpcode opcode : {MemoryAtomicAddLowered, MemoryAtomicAddAddress64, MemoryAtomicXorLowered,
                                MemoryWriteChannelsLowered})
            for (uint32_t constant : {1, 7}) {
                // The 64-bit form begins with FamC.
                if (opcode == MemoryAtomicAddAddress64 && family < FamC)
                    continue;
                SCOPED_TRACE(testing::Message() << TraitsOf(opcode).name << int(family) << ' ' << constant);
                MemoryHarness harness(
                    {.family = family, .opcode = opcode, .width = 16, .access = {.components = 1}});
                const uint32_t data = harness.Message().FirstDataSource();
                // Measured before folding, to see below whether the payload has shrunk.
                const uint32_t payload = harness.ir->Destination(harness.ir->DestinationCount() - 1).span;
                std::vector<uint8_t> bytes = harness.Bytes();
                // Sixteen different places, so the expected bytes follow from the old ones without
                // regard to order.
                for (uint32_t c = 0; c < 16; ++c) {
                    const uint32_t place = harness.Aim(c, c), old = harness.Read(place);
                    const uint32_t next = opcode == MemoryAtomicXorLowered       ? old ^ constant
                                          : opcode == MemoryWriteChannelsLowered ? constant
                                                                                 : old + constant;
                    std::memcpy(&bytes[place], &next, 4);
                }
                CConstantRegisterTable constants;
                // Tells the folding that the register of the data holds the constant. Its actual
                // contents remain what they were, so a program that still read the register would
                // store something else.
                ASSERT_TRUE(Ok(constants.Insert(harness.ir->Source(data).reg, {.value = constant})));
                SIRFolding folding{.constants = constants, .replacement = {}};
                EXPECT_EQ(harness.ir->Fold(folding), ErrorCode::Success);
                EXPECT_TRUE(harness.ir->Source(data).isImmediate);
                // Adding 1 becomes an increment without data, which saves the two registers that
                // sixteen dwords fill. Exclusive or with 1 and adding 7 still have to send their
                // constant, so their payload keeps its size.
                const bool isIncrement = constant == 1 && harness.Message().DataCount() == 0;
                EXPECT_EQ(isIncrement, constant == 1 && (opcode == MemoryAtomicAddLowered ||
                                                         opcode == MemoryAtomicAddAddress64));
                EXPECT_EQ(harness.ir->Destination(harness.ir->DestinationCount() - 1).span,
                          payload - 2 * isIncrement);
                harness.Run(*harness.ir);
                EXPECT_EQ(harness.Bytes(), bytes);
            }
}

TEST(MemoryMessages, HaveNoCodeBeforeTheirLastForm)
{
    MemoryAccess twoBytes{.elementBytes = 2}, threeBytes{.elementBytes = 3}, some{.components = 0b0101};
    Emission old(FamB), emission(FamD);
    const auto create = [&emission](IROpcode opcode, uint32_t width, const MemoryAccess& access) {
        return CreateInstruction(emission, opcode, width, {.memory = &access});
    };
    // Each of these must be refused at creation by returning null: an element of three bytes, a
    // width of 32, and 64-bit addresses on FamB.
    EXPECT_FALSE(create(MemoryReadElementLowered, 8, threeBytes));
    EXPECT_FALSE(create(MemoryReadElementLowered, 32, twoBytes));
    EXPECT_FALSE(CreateInstruction(old, MemoryReadElementAddress64, 8, {}));

    // A destination for each channel, where passes look for it.
    const RefPtr<CIRInstruction> read = create(MemoryRead, 16, some);
    ASSERT_TRUE(read);
    // The mask 0b0101 has its highest component at 2, so there are three destinations and the
    // middle one is left empty rather than closed up. A lowered read packs its values instead.
    ASSERT_EQ(read->DestinationCount(), 3u);
    EXPECT_TRUE(read->Destination(2).IsRegister());
    EXPECT_FALSE(read->Destination(1).IsRegister());
    EXPECT_NE(read->EmitNativeCode(emission.emitter), ErrorCode::Success);
}

} // namespace
} // namespace OXA::TestTools
