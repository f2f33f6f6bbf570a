/*
 * Shortens 16-byte native instructions to 8 bytes, expands them again, and packs a whole code
 * buffer this way. Groups of fields are gathered into keys; a key must stand in a constant list,
 * and the short form holds its place there, while other fields are copied as they are. A layout
 * joins the lists, keys and copies for one kind of instruction, and CInstructionCompactor picks it
 * by platform and opcode. CNativeCode::Compact settles all lengths first, then has the distances
 * rewritten, shortens the jumps again and only then moves the bytes.
 */
#include "native/compaction.h"

#include "device/hardware_info.h"
#include "device/products.h"
#include "native/code_buffer.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

namespace OXA {

namespace {

// An immediate takes the place of what would describe a register.
enum class Needs : uint8_t
{
    Nothing,
    // Drops out of the key when source 0 is an immediate.
    RegisterAsSource0,
    // Drops out as soon as either source is an immediate.
    TwoRegisters,
};

// A field of the long form and its place in a key, or in the short form.
struct KeyPart
{
    NativeField field;
    // Bit of the 64-bit key where the lowest bit of the field lands. Parts of one key must not
    // overlap.
    uint8_t shift;
    Needs needs = Needs::Nothing;
};
// The bits go over unchanged, so both fields need the same width.
struct Copy
{
    NativeField field;
    NativeField compacted;
};

// Tells where a value stands in its list, mostly at once.
class PlacesOfValues
{
public:
    // A taken slot sends the value on to the next one, wrapping from 127 to 0. The constant tables
    // do this at compile time.
    constexpr explicit PlacesOfValues(std::span<const uint64_t> values) : values_(values)
    {
        for (uint32_t i = 0; i < values.size(); ++i) {
            uint32_t slot = SlotOf(values[i]);
            while (places_[slot] != 0)
                slot = (slot + 1) % kSlots;
            places_[slot] = static_cast<uint8_t>(i + 1);
        }
    }
    // An empty slot ends the search. There is always one, since at most 32 values share 128 slots.
    constexpr std::optional<uint32_t> Find(uint64_t value) const
    {
        for (uint32_t slot = SlotOf(value); places_[slot] != 0; slot = (slot + 1) % kSlots)
            if (values_[places_[slot] - 1] == value)
                return places_[slot] - 1;
        return std::nullopt;
    }

private:
    static constexpr uint32_t kSlots = 128; // four times as many as the longest list has values
    // The product wraps at 64 bits and its top 7 bits are the slot, 0 to 127. Another kSlots needs
    // another shift.
    static constexpr uint32_t SlotOf(uint64_t value) { return value * 0x9E3779B97F4A7C15 >> 57; }

    // Only refers to the list, which has to outlive this.
    std::span<const uint64_t> values_;
    std::array<uint8_t, kSlots> places_{}; // counted from 1
};

// The short form has the place of a key in the list of values.
struct Lookup
{
    std::span<const uint64_t> values;
    std::span<const KeyPart> key;
    // The second part stays empty where one field holds the whole place.
    NativeField index[2]; // from the low bits up
    // Built from values, which therefore has to be declared first.
    PlacesOfValues places{values};
};

// The short form stores a position, so the order of the entries is part of the encoding and must
// stay. This list and the next four have 32 values each, exactly what a 5-bit index can name.
constexpr uint64_t kControls[] = {
    0x2,    0x4000, 0x4001, 0x4002, 0x4003,  0x4004,  0x4005,  0x4007,  0x4008,  0x4009,  0x400d,
    0x6000, 0x6001, 0x6002, 0x6003, 0x6004,  0x6005,  0x6007,  0x6009,  0x600d,  0x6010,  0x6100,
    0x8000, 0x8002, 0x8004, 0x8100, 0x16000, 0x16010, 0x18000, 0x18100, 0x28000, 0x28100,
};
constexpr uint64_t kTypesAB[] = {
    0x8001, 0x8020, 0x8021, 0x8061, 0x80bd, 0x82fd, 0x83a1, 0x83a5, 0x83bd, 0x8421, 0x8c20,
    0x8c21, 0x94a5, 0x9ca4, 0x9ca5, 0xf3bd, 0xf79d, 0xf7bc, 0xf7bd, 0xffbc, 0x20c,  0x803d,
    0x80a5, 0x8420, 0x94a4, 0x9c84, 0xa509, 0xdfbd, 0xffbd, 0xbdac, 0xa528, 0xad28,
};
constexpr uint64_t kTypesCD[] = {
    0x40001, 0x40040, 0x40041, 0x400c1, 0x4015d, 0x405dd, 0x40741, 0x40745, 0x4075d, 0x41041, 0x43040,
    0x43041, 0x45145, 0x47144, 0x47145, 0x5c75d, 0x5d71d, 0x5d75c, 0x5d75d, 0x5f75c, 0x40c,   0x4005d,
    0x40145, 0x41040, 0x45144, 0x47104, 0x49209, 0x5775d, 0x5f75d, 0x4f34c, 0x49248, 0x4b248,
};
constexpr uint64_t kSubregisters[] = {
    0x0,    0x1,    0x8,    0xf,    0x10,   0x80,   0x100,  0x180,  0x200,  0x210,  0x280,
    0x1000, 0x1001, 0x1081, 0x1082, 0x1083, 0x1084, 0x1087, 0x1088, 0x108e, 0x108f, 0x1180,
    0x11e8, 0x2000, 0x2180, 0x3000, 0x3c87, 0x4000, 0x5000, 0x6000, 0x7000, 0x701c,
};
constexpr uint64_t kSources[] = {
    0x0,   0x2,   0x10,  0x12,  0x18,  0x20,  0x28,  0x48,  0x50,  0x70,  0x78,
    0x300, 0x302, 0x308, 0x310, 0x312, 0x320, 0x328, 0x338, 0x340, 0x342, 0x348,
    0x350, 0x360, 0x368, 0x370, 0x371, 0x378, 0x468, 0x469, 0x46a, 0x588,
};
// The three-source lists have four values each, for indexes of 2 bits.
constexpr uint64_t kThreeSourceControlsC[] = {0x806001, 0x6001, 0x8001, 0x8021};
constexpr uint64_t kThreeSourceControlsD[] = {0x806001, 0x6001, 0x8001, 0x8041};
// No entry has a bit above 47, so an instruction only matches if its key parts from bit 48 up are
// zero.
constexpr uint64_t kThreeSourceOperands[] = {0xe4e4'0720f000, 0xe4e4'0720f002, 0xe4e4'0720f008,
                                             0xe4e4'0720f020};

// Key 0x28100, the last entry of kControls, stands for 0x8100 in bits 8 to 23 of word 0, 0 in bit
// 31, and 1 in the two bits from bit 25 of word 2.
constexpr KeyPart kControlKeyAB[] = {{{0, 8, 16}, 0}, {{0, 31, 1}, 16}, {{2, 25, 2}, 17}};
// Gathers 19 bits of key as kControlKeyAB does, but from other places, so that both can use
// kControls.
constexpr KeyPart kControlKeyCD[] = {{{0, 8, 1}, 0},   {{1, 2, 1}, 1},   {{0, 9, 2}, 2},
                                     {{0, 12, 12}, 4}, {{0, 31, 1}, 16}, {{1, 0, 2}, 17}};
constexpr KeyPart kTypeKeyAB[] = {{{1, 0, 15}, 0}, {{1, 29, 3}, 15}};
constexpr KeyPart kTypeKeyCD[] = {{{1, 3, 12}, 0}, {{2, 25, 6}, 12}, {{1, 29, 3}, 18}};
// Entry 0x1081 splits into 1, 4 and 4 from the low part up. With an immediate as source 1 the last
// part is ignored, and only the low 0x81 has to agree.
constexpr KeyPart kSubregisterKey[] = {
    {{1, 16, 5}, 0}, {{2, 0, 5}, 5, Needs::RegisterAsSource0}, {{3, 0, 5}, 10, Needs::TwoRegisters}};
constexpr KeyPart kSource0Key[] = {{{2, 13, 12}, 0, Needs::RegisterAsSource0}};
constexpr KeyPart kSource1Key[] = {{{3, 13, 12}, 0, Needs::TwoRegisters}};

// The types come before what depends on the register files among them.
constexpr Lookup kLookupsAB[] = {{kControls, kControlKeyAB, {{0, 8, 5}}},
                                 {kTypesAB, kTypeKeyAB, {{0, 13, 5}}},
                                 {kSubregisters, kSubregisterKey, {{0, 18, 5}}},
                                 {kSources, kSource0Key, {{0, 30, 2}, {1, 0, 3}}},
                                 {kSources, kSource1Key, {{1, 3, 5}}}};
// Differs from kLookupsAB in the control and type keys and in the list of types; the index fields
// are the same.
constexpr Lookup kLookupsCD[] = {{kControls, kControlKeyCD, {{0, 8, 5}}},
                                 {kTypesCD, kTypeKeyCD, {{0, 13, 5}}},
                                 {kSubregisters, kSubregisterKey, {{0, 18, 5}}},
                                 {kSources, kSource0Key, {{0, 30, 2}, {1, 0, 3}}},
                                 {kSources, kSource1Key, {{1, 3, 5}}}};
// These targets share no bit with the index fields. The last one, in the top 8 bits of word 1,
// gives way to the low bits of an immediate.
constexpr Copy kCopies[] = {{{0, 0, 7}, {0, 0, 7}},   {{0, 30, 1}, {0, 7, 1}}, {{0, 28, 1}, {0, 23, 1}},
                            {{0, 24, 4}, {0, 24, 4}}, {{1, 21, 8}, {1, 8, 8}}, {{2, 5, 8}, {1, 16, 8}},
                            {{3, 5, 8}, {1, 24, 8}}};

constexpr KeyPart kThreeSourceControlKeyC[] = {{{0, 8, 21}, 0}, {{1, 0, 3}, 21}};
constexpr KeyPart kThreeSourceControlKeyD[] = {{{0, 8, 21}, 0}, {{1, 0, 5}, 21}};
constexpr KeyPart kThreeSourceOperandKeyC[] = {{{1, 5, 19}, 0},  {{2, 1, 8}, 19},  {{2, 22, 8}, 32},
                                               {{3, 11, 8}, 40}, {{2, 19, 1}, 48}, {{3, 8, 1}, 49},
                                               {{3, 29, 1}, 50}};
// Reads two bits for each of the last three parts where the key for C reads one, so their shifts
// differ too.
constexpr KeyPart kThreeSourceOperandKeyD[] = {{{1, 5, 19}, 0},  {{2, 1, 8}, 19},  {{2, 22, 8}, 32},
                                               {{3, 11, 8}, 40}, {{2, 19, 2}, 48}, {{3, 8, 2}, 50},
                                               {{3, 29, 2}, 52}};
constexpr Lookup kThreeSourceLookupsC[] = {{kThreeSourceControlsC, kThreeSourceControlKeyC, {{0, 8, 2}}},
                                           {kThreeSourceOperands, kThreeSourceOperandKeyC, {{0, 10, 2}}}};
constexpr Lookup kThreeSourceLookupsD[] = {{kThreeSourceControlsD, kThreeSourceControlKeyD, {{0, 8, 2}}},
                                           {kThreeSourceOperands, kThreeSourceOperandKeyD, {{0, 10, 2}}}};
constexpr Copy kThreeSourceCopies[] = {
    {{0, 0, 7}, {0, 0, 7}},   {{1, 24, 7}, {0, 12, 7}}, {{2, 0, 1}, {0, 28, 1}},  {{0, 30, 2}, {0, 30, 2}},
    {{2, 21, 1}, {1, 0, 1}},  {{3, 10, 1}, {1, 1, 1}},  {{2, 9, 3}, {1, 2, 3}},   {{2, 30, 2}, {1, 5, 2}},
    {{3, 0, 1}, {1, 7, 1}},   {{3, 19, 3}, {1, 8, 3}},  {{2, 12, 7}, {1, 11, 7}}, {{3, 1, 7}, {1, 18, 7}},
    {{3, 22, 7}, {1, 25, 7}},
};

// 13 bits with a sign.
constexpr NativeField kShortImmediate[] = {{1, 24, 8}, {1, 3, 5}};
// The range of 13 bits, -2^12 to 2^12 - 1. kShortImmediate puts the low 8 bits where source 1's
// copy would stand and the upper 5 where its index would.
constexpr int32_t kLeastImmediate = -4096, kMostImmediate = 4095;

// The first part takes the lowest bits, which are then shifted out. Place 13 of source 0 goes as 1
// into the 2-bit part and as 3 into the 3-bit part. Write must drop what is wider than the part.
void WriteParts(std::span<const NativeField> parts, SNativeInstruction& instruction, uint32_t value)
{
    for (const NativeField part : parts) {
        part.Write(instruction, value);
        value >>= part.width;
    }
}

// Undoes WriteParts, given the parts in the same order: 1 | 3 << 2 is 13 again.
uint32_t ReadParts(std::span<const NativeField> parts, const SNativeInstruction& instruction)
{
    uint32_t value = 0, shift = 0;
    for (const NativeField part : parts) {
        value |= part.Read(instruction) << shift;
        shift += part.width;
    }
    return value;
}

// Which sources are immediates.
class Immediates
{
public:
    // For layouts without immediates: every part of a key counts.
    Immediates() = default;
    Immediates(const NativeLayout& layout, const SNativeInstruction& instruction)
        : is0_(IsImmediate(layout.sources[0], instruction)), is1_(IsImmediate(layout.sources[1], instruction))
    {
    }
    bool Any() const { return is0_ || is1_; }
    bool Both() const { return is0_ && is1_; }
    bool First() const { return is0_; }
    // Whether a field still describes a register, or never did, and so counts in the key.
    bool Leave(Needs needs) const
    {
        return needs == Needs::Nothing || (needs == Needs::RegisterAsSource0 ? !is0_ : !Any());
    }

private:
    static bool IsImmediate(const NativeLayout::Operand& source, const SNativeInstruction& instruction)
    {
        return source.file.Read(instruction) == static_cast<uint32_t>(RegisterFile::Immediate);
    }

    bool is0_ = false;
    bool is1_ = false;
};

// The first entry that agrees in all that counts.
constexpr std::optional<uint32_t> Find(const Lookup& lookup, const SNativeInstruction& instruction,
                                       const Immediates& immediates)
{
    // The mask gathers the bits of the parts that count, so that entries can be compared without
    // the others.
    uint64_t key = 0, mask = 0;
    bool isWhole = true;
#pragma GCC unroll 16
    for (const KeyPart& part : lookup.key) {
        if (!immediates.Leave(part.needs)) {
            isWhole = false;
            continue;
        }
        key |= uint64_t{part.field.Read(instruction)} << part.shift;
        mask |= uint64_t{part.field.Mask()} << part.shift;
    }
    // A whole key has to match an entry exactly, which the hashed places can answer.
    if (isWhole)
        return lookup.places.Find(key);
    // With parts left out, hashing can't help and the list is searched in order. If no part
    // counts, key and mask are 0 and place 0 fits, as for source 1 when it is an immediate.
    for (uint32_t i = 0; i < lookup.values.size(); ++i)
        if ((lookup.values[i] & mask) == key)
            return i;
    return std::nullopt;
}

// Distances to two places don't fit, and a call through a register is changed once it is placed.
constexpr bool MayBeShort(NativeOpcode opcode)
{
    return !HasJumpTarget(opcode) || opcode == NativeOpcode::Jump || opcode == NativeOpcode::Call;
}

} // namespace

// Stands outside the unnamed namespace because compaction.h declares it for the compactor's
// members.
struct CompactedLayout
{
    using Shortener = std::optional<SNativeInstruction>(const SNativeInstruction&, const Immediates&);

    constexpr CompactedLayout(std::span<const Lookup> lookups, std::span<const Copy> copies,
                              bool hasImmediates, Shortener* shorten)
        : lookups(lookups), copies(copies), hasImmediates(hasImmediates), shorten(shorten)
    {
        // Keys and copies together make up the covered bits; a field missing from both would be
        // lost in the short form.
        for (const Lookup& lookup : lookups)
            for (const KeyPart& part : lookup.key)
                part.field.Write(covered, UINT32_MAX);
        for (const Copy& copy : copies)
            copy.field.Write(covered, UINT32_MAX);
    }

    // Whether the short form tells every bit that is set.
    bool Covers(const SNativeInstruction& instruction) const
    {
        // Expand leaves such bits zero, so one that is set here can't come back.
        uint32_t others = 0;
        for (uint32_t i = 0; i < std::size(instruction.word); ++i)
            others |= instruction.word[i] & ~covered.word[i];
        return others == 0;
    }

    std::span<const Lookup> lookups;
    std::span<const Copy> copies;
    bool hasImmediates;
    Shortener* shorten;
    SNativeInstruction covered{};
};

namespace {

// Without the immediate. Every layout has a function of its own, where all fields are constants.
template <const CompactedLayout& kLayout>
std::optional<SNativeInstruction> Shorten(const SNativeInstruction& instruction, const Immediates& immediates)
{
    SNativeInstruction compacted{};
#pragma GCC unroll 16
    for (const Lookup& lookup : kLayout.lookups) {
        const std::optional<uint32_t> index = Find(lookup, instruction, immediates);
        // One key that isn't in its list keeps the whole instruction long.
        if (!index)
            return std::nullopt;
        WriteParts(lookup.index, compacted, *index);
    }
#pragma GCC unroll 16
    for (const Copy& copy : kLayout.copies)
        copy.compacted.Write(compacted, copy.field.Read(instruction));
    return compacted;
}

// The layout names itself in its own initializer. That works because only the address of the
// function is taken there, and the layout isn't read.
constexpr CompactedLayout kLayoutAB{kLookupsAB, kCopies, true, Shorten<kLayoutAB>};
constexpr CompactedLayout kLayoutCD{kLookupsCD, kCopies, true, Shorten<kLayoutCD>};
constexpr CompactedLayout kThreeSourceLayoutC{kThreeSourceLookupsC, kThreeSourceCopies, false,
                                              Shorten<kThreeSourceLayoutC>};
constexpr CompactedLayout kThreeSourceLayoutD{kThreeSourceLookupsD, kThreeSourceCopies, false,
                                              Shorten<kThreeSourceLayoutD>};

// Null where three-source instructions have no short form; they then stay long. Some platforms of
// FamC already use the layout of FamD.
const CompactedLayout* ThreeSourceLayoutOf(const PLATFORM_STR& platform)
{
    switch (GenerationOf(platform)) {
    case Generation::FamC:
        return HasPackedHalves(platform) ? &kThreeSourceLayoutD : &kThreeSourceLayoutC;
    case Generation::FamD:
        return &kThreeSourceLayoutD;
    default:
        return nullptr;
    }
}

} // namespace

// The render core must have a native generation, as its layout is kept by reference. The
// comparisons rely on the generations being declared in ascending order.
CInstructionCompactor::CInstructionCompactor(const PLATFORM_STR& platform)
    : native_(*FindNativeGeneration(platform.renderCore)->layout),
      twoSource_(GenerationOf(platform) < Generation::FamC ? kLayoutAB : kLayoutCD),
      threeSource_(ThreeSourceLayoutOf(platform)), isOld_(GenerationOf(platform) < Generation::FamC)
{
}

// May be null for a three-source opcode, so callers check it.
const CompactedLayout* CInstructionCompactor::LayoutOf(NativeOpcode opcode) const
{
    return IsThreeSource(opcode) ? threeSource_ : &twoSource_;
}

std::optional<SNativeInstruction> CInstructionCompactor::Compact(const SNativeInstruction& instruction) const
{
    const auto opcode = static_cast<NativeOpcode>(NativeFields::kOpcode.Read(instruction));
    const CompactedLayout* layout = LayoutOf(opcode);
    if (!layout || !MayBeShort(opcode) || (isOld_ && opcode == NativeOpcode::MoveImmediate64))
        return std::nullopt;

    const Immediates immediates = layout->hasImmediates ? Immediates(native_, instruction) : Immediates();
    // Instructions with an immediate skip Covers, since the immediate itself sits in bits that the
    // fields of a register don't all cover. Expanding the result again checks them instead.
    const bool hasImmediate = immediates.Any();
    if (hasImmediate) {
        const auto value = static_cast<int32_t>(NativeFields::kImmediate.Read(instruction));
        // Old generations and sends refuse even small negative values such as -1, which 13 bits
        // could hold.
        const bool isRefused = value < 0 && (isOld_ || IsSend(opcode));
        // The value is judged by its raw bits: a float 1.0 is 0x3f800000, far above 4095, and
        // stays long.
        if (isRefused || immediates.Both() || value < kLeastImmediate || value > kMostImmediate)
            return std::nullopt;
    }

    // Some forms use bits that no table covers.
    if (!hasImmediate && !layout->Covers(instruction))
        return std::nullopt;
    std::optional<SNativeInstruction> compacted = layout->shorten(instruction, immediates);
    if (!compacted)
        return std::nullopt;
    // Has to be set before Expand is called, which returns anything without this flag unchanged.
    NativeFields::kCompacted.Write(*compacted, 1);
    if (!hasImmediate)
        return compacted;

    // What doesn't survive the way back stays long.
    WriteParts(kShortImmediate, *compacted, NativeFields::kImmediate.Read(instruction));
    SNativeInstruction original = instruction;
    SNativeInstruction expanded = Expand(*compacted);
    if (immediates.First()) {
        // With an immediate as source 0 these bits were left out of the keys, so expanding may
        // fill them differently. If the lowest key part is 2, the first fit is 0x1082, which
        // writes 4 here. Bits from 25 up belong to other keys and are still compared.
        constexpr NativeField kRegisterOfSource0{2, 0, 25};
        kRegisterOfSource0.Write(original, 0);
        kRegisterOfSource0.Write(expanded, 0);
    }
    return original == expanded ? compacted : std::nullopt;
}

// Serves Compact as the check for immediates, so both must agree on every field.
SNativeInstruction CInstructionCompactor::Expand(const SNativeInstruction& instruction) const
{
    const CompactedLayout* layout =
        LayoutOf(static_cast<NativeOpcode>(NativeFields::kOpcode.Read(instruction)));
    if (!layout || !NativeFields::kCompacted.Read(instruction))
        return instruction;
    // Bits that no key or copy names stay zero, just as Covers demands.
    SNativeInstruction expanded{};
    for (const Lookup& lookup : layout->lookups) {
        // Never reaches past the list, even when an immediate's upper bits stand in source 1's
        // index: 5 bits name 32 values, 2 bits name 4.
        const uint64_t key = lookup.values[ReadParts(lookup.index, instruction)];
        for (const KeyPart& part : lookup.key)
            part.field.Write(expanded, static_cast<uint32_t>(key >> part.shift));
    }
    for (const Copy& copy : layout->copies)
        copy.field.Write(expanded, copy.compacted.Read(instruction));
    // Can only be asked now, because the register files come out of the type key.
    if (layout->hasImmediates && Immediates(native_, expanded).Any()) {
        constexpr uint32_t kUnused = 32 - 13;
        // Moves the sign to bit 31, and the signed shift back spreads it. For -2 the 13 bits are
        // 0x1ffe, which become 0xfff00000 and then 0xfffffffe.
        const uint32_t value = ReadParts(kShortImmediate, instruction) << kUnused;
        NativeFields::kImmediate.Write(expanded,
                                       static_cast<uint32_t>(static_cast<int32_t>(value) >> kUnused));
    }
    return expanded;
}

// Expects code in which all instructions are still long. Empty code and code that loads distances
// are left as they are, which counts as success.
ErrorCode CNativeCode::Compact(const PLATFORM_STR& platform, const SExecutionLimits& limits)
{
    const std::span<const SNativeInstruction> code = Instructions();
    if (code.empty() || LoadsDistances())
        return ErrorCode::Success;

    const CInstructionCompactor compactor(platform);
    Array<SNativeInstruction> shortForms; // of the instructions that have one
    // One position more than there are instructions, so that the end of the last one has a place
    // too.
    if (!Ok(positions_.Resize(Count() + 1)) || !Ok(shortForms.Resize(Count())))
        return ErrorCode::OutOfMemory;
    uint32_t end = 0, jumpsEnd = 0; // of those to bodies, which all kernels have at the same distance
    for (uint32_t i = 0; i < code.size(); ++i) {
        // The jumps that follow stay long, up to where SkipBodyJumps ends.
        if (static_cast<NativeOpcode>(NativeFields::kOpcode.Read(code[i])) == NativeOpcode::JumpToRegister)
            jumpsEnd = SkipBodyJumps(code, i + 1);
        const std::optional<SNativeInstruction> shortForm =
            i < jumpsEnd ? std::nullopt : compactor.Compact(code[i]);
        if (shortForm)
            shortForms[i] = *shortForm;
        // In bytes of the packed code. Short, long, short gives 0, 8, 24 and the end 32.
        positions_[i] = end;
        end += shortForm ? kCompactedBytes : sizeof(SNativeInstruction);
    }
    positions_.Back() = end;
    const auto isShort = [this](uint32_t i) { return positions_[i + 1] - positions_[i] == kCompactedBytes; };

    // Distances only become smaller, so that what was short enough for them still is.
    ErrorCode status = WriteDistances(GenerationOf(platform), limits);
    // The short forms of jumps still hold the old distances, so they are made anew from the
    // rewritten instructions.
    for (const Jump& jump : jumps_)
        if (isShort(jump.instruction) && Ok(status)) {
            const std::optional<SNativeInstruction> shortForm = compactor.Compact(code[jump.instruction]);
            // The length is already part of all positions, so a jump that no longer fits can't go
            // back to 16 bytes and fails the whole call.
            status = AcceptIf(shortForm.has_value());
            shortForms[jump.instruction] = shortForm.value_or(SNativeInstruction{});
        }
    // Leaves before any instruction has been moved; a failed jump's zeroed short form is never
    // copied.
    if (!Ok(status))
        return status;
    auto* const start = static_cast<std::byte*>(bytes_.Flatten());
    // Has to go upwards. Instruction i ends at 16 * (i + 1) at the latest, so it never lies over
    // one that hasn't been read.
    for (uint32_t i = 0; i < code.size(); ++i) {
        const SNativeInstruction instruction = code[i]; // what moves up may lie over it
        std::memcpy(start + positions_[i], isShort(i) ? &shortForms[i] : &instruction,
                    positions_[i + 1] - positions_[i]);
    }
    bytes_.Truncate(end);
    constexpr uint32_t kLongBytes = sizeof(SNativeInstruction);
    // Turns a byte position in the long code into one in the packed code. With short, long, short,
    // position 32 is instruction 2 and becomes 24; the old end 48 becomes 32.
    const auto moved = [&](uint32_t position) { return positions_[position / kLongBytes]; };
    subroutines.Relocate(moved, moved);
    return status;
}

} // namespace OXA
