/*
 * Turns the bytes of kernel code into Instruction records for the test tools. DecodeAll walks the
 * code and calls Decode for each instruction, which brings a compacted one to its full four words
 * before DecodeWords interprets them. DecodeWords finds the opcode in a table, settles the form,
 * reads the fields common to all forms and then hands over to a reader for that form, which adds
 * the operands. Nearly all readers depend on the family, since the same field sits at different
 * bits, so family, words and form have to be set first. Encodings without meaning end in a
 * DecodeError.
 */
#include "shared/kernel/decode.h"

#include "shared/kernel/expand.h"

#include <algorithm>
#include <cstring>

namespace OXA::TestTools {

namespace {

// Both ends are included: Bits(0xABCD, 4, 7) is 0xC. A range of all 64 bits isn't allowed, as it
// would shift by 64.
constexpr uint64_t Bits(uint64_t value, unsigned low, unsigned high)
{
    return value >> low & ((uint64_t{1} << (high - low + 1)) - 1);
}

// Moves the field's top bit to bit 63 and back, which copies the sign: width 10 turns 0x3FF into
// -1 and 0x200 into -512. Bits above the width drop out, but the width must not be 0.
constexpr int32_t Signed(uint64_t value, unsigned width)
{
    return static_cast<int32_t>(static_cast<int64_t>(value << (64 - width)) >> (64 - width));
}

[[noreturn]] void Refuse(const std::string& what) { throw DecodeError(what); }

// One bit per family, counted from Family::A as FindOpcode does. kNew joins the last two bits, 4
// and 8.
enum Families : uint8_t
{
    kA = 1,
    kB = 2,
    kNew = 12,
    kAll = 15
};

// The source count serves ordinary instructions, and 3 also selects the three-source form. Jumps
// and split sends get their operands from their own readers, whatever the count says.
struct OpcodeRow
{
    uint8_t opcode;
    const char* name;
    uint8_t sources;
    uint8_t families;
};

// An opcode absent here, or without the family's bit, is refused. A number that means something
// else on one family needs handling in DecodeWords too, as opcode 10 does.
constexpr OpcodeRow kOpcodes[] = {
    {1, "move", 1, kAll},
    {2, "select", 2, kAll},
    {4, "not", 1, kAll},
    {5, "and", 2, kAll},
    {6, "or", 2, kAll},
    {7, "xor", 2, kAll},
    {8, "shift-right", 2, kAll},
    {9, "shift-left", 2, kAll},
    {10, "masked-move", 2, kB | kNew},
    {12, "shift-right-signed", 2, kAll},
    {16, "compare", 2, kAll},
    {17, "compare-nan", 2, kAll},
    {18, "select-by-zero-compare", 3, kNew},
    {19, "f32-to-f16", 1, kAll},
    {20, "f16-to-f32", 1, kAll},
    {23, "reverse-bits", 1, kAll},
    {24, "bit-extract", 3, kAll},
    {25, "bit-mask", 2, kAll},
    {26, "bit-merge", 3, kAll},
    {32, "jump", 2, kAll},
    {33, "jump-by-register", 1, kAll},
    {34, "if", 0, kAll},
    {35, "branch", 1, kAll},
    {36, "else", 0, kAll},
    {37, "end-if", 0, kAll},
    {39, "loop-end", 0, kAll},
    {40, "loop-exit", 0, kAll},
    {41, "loop-continue", 0, kAll},
    {42, "leave", 0, kAll},
    {43, "op43", 0, kB | kNew},
    {44, "call", 0, kAll},
    {45, "return", 1, kAll},
    {46, "goto", 0, kNew},
    {47, "join", 0, kNew},
    {48, "wait", 1, kAll},
    {49, "send", 2, kAll},
    {50, "send-ordered", 2, kAll},
    {51, "split-send", 2, 8},
    {52, "split-send-ordered", 2, 8},
    {56, "math", 2, kAll},
    {64, "add", 2, kAll},
    {65, "multiply", 2, kAll},
    {66, "op66", 2, kAll},
    {67, "fraction", 1, kAll},
    {68, "round-up", 1, kAll},
    {69, "round-down", 1, kAll},
    {70, "round-even", 1, kAll},
    {71, "round-to-zero", 1, kAll},
    {72, "multiply-accumulate", 2, kAll},
    {73, "multiply-high", 2, kAll},
    {74, "leading-zeros", 1, kAll},
    {75, "first-bit-high", 1, kAll},
    {76, "first-bit-low", 1, kAll},
    {77, "count-bits", 1, kAll},
    {78, "add-carry", 2, kAll},
    {79, "subtract-borrow", 2, kAll},
    {80, "op80", 2, kAll},
    {81, "op81", 2, kAll},
    {84, "dot4", 2, kAll},
    {85, "dot-homogeneous", 2, kAll},
    {86, "dot3", 2, kAll},
    {87, "dot2", 2, kAll},
    {89, "op89", 2, kAll},
    {90, "plane", 2, kAll},
    {91, "multiply-add", 3, kAll},
    {92, "interpolate", 3, kAll},
    {93, "macro-multiply-add", 3, kNew},
    {126, "no-operation", 0, kAll},
};

// Opcodes whose last words hold distances instead of sources. Other jumps, such as 32 and 33, have
// ordinary operands and must stay out of this list.
constexpr uint8_t kJumpFields[] = {34, 35, 36, 37, 39, 40, 41, 42, 44, 46, 47};
// Those that carry a second distance in each family; opcode 36 has one on the new families alone,
// which ReadJump adds.
constexpr uint8_t kTwoTargets[] = {34, 35, 40, 41, 42, 46};

bool Contains(std::span<const uint8_t> set, unsigned opcode)
{
    return std::find(set.begin(), set.end(), opcode) != set.end();
}

// Family::A maps to bit 1 and the enumerator after it to bit 2, so the order of Family has to
// match Families.
const OpcodeRow* FindOpcode(unsigned opcode, Family family)
{
    const unsigned bit = 1u << (static_cast<int>(family) - static_cast<int>(Family::A));
    for (const OpcodeRow& row : kOpcodes)
        if (row.opcode == opcode && (row.families & bit))
            return &row;
    return nullptr;
}

// Refusing 2 here lets later code rely on the file being one of the other three values of the
// two-bit field.
File CheckedFile(uint64_t value, const char* what)
{
    if (value == 2)
        Refuse(std::string("register file 2 in ") + what);
    return static_cast<File>(value);
}

// Code 11 exists for immediates alone, so the operand's file has to be known before its type is
// checked.
Type CheckedType(uint64_t value, const char* what, bool immediate)
{
    if (value > 11 || (value == 11 && !immediate))
        Refuse("type code " + std::to_string(value) + " in " + what);
    return static_cast<Type>(value);
}

constexpr uint8_t kHorizontalStrides[] = {0, 1, 2, 4};

Destination ReadDestination(const Instruction& instruction)
{
    const uint32_t d1 = instruction.words[1];
    const bool isNew = IsNew(instruction.family);
    const bool align16 = instruction.form == Instruction::Form::Align16;
    Destination result;
    result.file = CheckedFile(isNew ? Bits(d1, 3, 4) : Bits(d1, 0, 1), "the destination");
    result.type = CheckedType(isNew ? Bits(d1, 5, 8) : Bits(d1, 2, 4), "the destination", false);
    if (result.file == File::Immediate)
        Refuse("immediate destination");
    // Align16 uses bits 16 to 19 as a component mask, which leaves only bit 20 for the position:
    // byte 0 or 16.
    result.horizontalStride = align16 ? 1 : kHorizontalStrides[Bits(d1, 29, 30)];
    if (align16)
        result.mask = Bits(d1, 16, 19);
    result.indirect = Bits(d1, 31, 31);
    if (!result.indirect) {
        result.reg = Bits(d1, 21, 28);
        result.byte = align16 ? Bits(d1, 20, 20) << 4 : Bits(d1, 16, 20);
    } else if (isNew) {
        result.addressElement = Bits(d1, 25, 28);
        // The ten-bit offset is split, with its sign in bit 15 far from the rest: all ten bits set
        // give -1. Align16 stores no low four bits, so its offsets are multiples of 16.
        const uint64_t low = align16 ? Bits(d1, 20, 24) << 4 : Bits(d1, 16, 24);
        result.addressOffset = Signed(low | Bits(d1, 15, 15) << 9, 10);
    } else {
        result.addressElement = Bits(d1, 26, 28);
        // Align16 counts in steps of 16 bytes here: six set bits are -1 and mean -16.
        result.addressOffset = align16 ? Signed(Bits(d1, 20, 25), 6) * 16 : Signed(Bits(d1, 16, 25), 10);
    }
    return result;
}

void ReadSourceAddress(Source& source, const Instruction& instruction, unsigned index, uint32_t word)
{
    const bool align16 = instruction.form == Instruction::Form::Align16;
    if (IsNew(instruction.family)) {
        source.addressElement = Bits(word, 9, 12);
        const uint64_t low = align16 ? Bits(word, 4, 8) << 4 : Bits(word, 0, 8);
        // Taken from the instruction and not from word, because ReadSource replaces the upper half
        // of that for some sends.
        const uint64_t top = index ? Bits(instruction.words[3], 25, 25) : Bits(instruction.words[2], 31, 31);
        source.addressOffset = Signed(low | top << 9, 10);
    } else {
        source.addressElement = Bits(word, 10, 12);
        source.addressOffset = align16 ? Signed(Bits(word, 4, 9), 6) * 16 : Signed(Bits(word, 0, 9), 10);
    }
}

// Reads one operand in the order file, type, then immediate or register, since each step depends
// on the one before. File and type lie outside the operand's own word on the older families; on
// the new ones source 1 keeps them in the word of source 0.
Source ReadSource(const Instruction& instruction, unsigned index)
{
    const auto& [d0, d1, d2, d3] = instruction.words;
    const bool isNew = IsNew(instruction.family);
    const char* what = index ? "source 1" : "source 0";
    uint64_t file, kind;
    if (isNew) {
        file = index ? Bits(d2, 25, 26) : Bits(d1, 9, 10);
        kind = index ? Bits(d2, 27, 30) : Bits(d1, 11, 14);
        // The type field of a send's source 1 holds part of the extended descriptor there.
        if (instruction.IsSend() && index && instruction.family == Family::D)
            kind = 0;
    } else {
        file = index ? Bits(d1, 10, 11) : Bits(d1, 5, 6);
        kind = index ? Bits(d1, 12, 14) : Bits(d1, 7, 9);
    }
    Source source;
    source.file = CheckedFile(file, what);
    source.type = CheckedType(kind, what, source.file == File::Immediate);
    if (source.file == File::Immediate) {
        // A 64-bit immediate fills both last words, low half first: 1 and 2 give 0x200000001.
        // Shorter ones lie in the last word alone.
        source.immediate64 =
            (instruction.opcode == 10 && instruction.family == Family::B) ||
            (isNew && (source.type == Type::U64 || source.type == Type::S64 || source.type == Type::F16));
        source.immediate = source.immediate64 ? d2 | static_cast<uint64_t>(d3) << 32 : d3;
        // Stops here because the bits read below belong to the value of an immediate.
        return source;
    }
    // The constant stands in for the region bits that such a send lacks: stride code 1, width code
    // 3 and vertical code 4, which decode below to rows of 8 elements, 8 apart, with a step of 1.
    uint32_t word = index ? d3 : d2;
    if (instruction.IsSend() && instruction.family == Family::D && !index)
        word = (word & 0xFFF0) | 0x8D << 16; // the other bits carry the extended descriptor
    source.absolute = Bits(word, 13, 13);
    source.negate = Bits(word, 14, 14);
    source.indirect = Bits(word, 15, 15);
    // Codes 1 to 6 mean 1 to 32 elements, so 4 gives 1 << 3 = 8, and 0 means no step. Code 15
    // takes a separate address for each row and so makes sense only for indirect operands.
    const unsigned code = Bits(word, 21, 24);
    if (code == 15) {
        source.addressPerRow = true;
        if (!source.indirect)
            Refuse(std::string("vertical stride code 15 on the direct ") + what);
    } else if (code > 6) {
        Refuse("vertical stride code " + std::to_string(code) + " in " + what);
    } else {
        source.verticalStride = code ? 1u << (code - 1) : 0;
    }
    const bool align16 = instruction.form == Instruction::Form::Align16;
    if (align16) {
        // The swizzle takes the bits that Align1 uses for the low byte offset, the horizontal
        // stride and part of the width. That is why neither width nor horizontal stride is read in
        // this form, and why only bit 4 remains for the byte.
        source.swizzle = {static_cast<uint8_t>(Bits(word, 0, 1)), static_cast<uint8_t>(Bits(word, 2, 3)),
                          static_cast<uint8_t>(Bits(word, 16, 17)), static_cast<uint8_t>(Bits(word, 18, 19))};
    } else {
        // Codes 0 to 4 mean 1 to 16 elements.
        const unsigned width = Bits(word, 18, 20);
        if (width > 4)
            Refuse("width code " + std::to_string(width) + " in " + what);
        source.width = 1u << width;
        source.horizontalStride = kHorizontalStrides[Bits(word, 16, 17)];
    }
    if (source.indirect) {
        ReadSourceAddress(source, instruction, index, word);
    } else {
        source.reg = Bits(word, 5, 12);
        source.byte = align16 ? Bits(word, 4, 4) << 4 : Bits(word, 0, 4);
    }
    return source;
}

// Three-source instructions number their types on their own, so these codes can't go through
// CheckedType. The fifth, F16, exists on the new families alone.
Type ThreeSourceType(uint64_t code, bool isNew)
{
    constexpr Type kTypes[] = {Type::F32, Type::S32, Type::U32, Type::F64, Type::F16};
    if (code >= (isNew ? 5u : 4u))
        Refuse("three-source type code " + std::to_string(code));
    return kTypes[code];
}

void ReadThreeSource(Instruction& instruction)
{
    const auto& [d0, d1, d2, d3] = instruction.words;
    const bool isNew = IsNew(instruction.family);
    const Type sourceType = ThreeSourceType(isNew ? Bits(d1, 11, 13) : Bits(d1, 10, 11), isNew);
    Destination destination;
    destination.type = ThreeSourceType(isNew ? Bits(d1, 14, 16) : Bits(d1, 12, 13), isNew);
    destination.reg = Bits(d1, 24, 31);
    // Counted in dwords; for a 16-bit float the lowest bit is the odd element instead.
    destination.byte =
        destination.type == Type::F16 ? Bits(d1, 21, 21) << 1 | Bits(d1, 22, 23) << 3 : Bits(d1, 21, 23) << 2;
    destination.mask = Bits(d1, 17, 20);
    instruction.destination = destination;

    // Each source takes 21 bits without regard to word borders: source 1 covers bits 21 to 41 and
    // so spans both words. Joining them first allows one plain shift per source.
    const unsigned __int128 groups = d2 | static_cast<unsigned __int128>(d3) << 32;
    for (unsigned i = 0; i < 3; ++i) {
        const uint32_t group = static_cast<uint32_t>(groups >> (21 * i)) & 0x1FFFFF;
        Source source;
        source.type = sourceType;
        // Sources 1 and 2 may mix the two float sizes: bit 4 decides for source 1 and bit 3 for
        // source 2, whatever the shared type field says. Source 0 keeps the shared type.
        if (isNew && i && (sourceType == Type::F32 || sourceType == Type::F16))
            source.type = Bits(d1, 5 - i, 5 - i) ? Type::F16 : Type::F32;
        // Pairs of absolute and negate bits, one per source: they start at bits 5, 7 and 9 on the
        // new families and one bit lower on the others.
        const unsigned modifier = (isNew ? 5 : 4) + 2 * i;
        source.absolute = d1 >> modifier & 1;
        source.negate = d1 >> (modifier + 1) & 1;
        source.replicate = group & 1;
        std::array<uint8_t, 4> swizzle;
        for (unsigned c = 0; c < 4; ++c)
            swizzle[c] = Bits(group, 1 + 2 * c, 2 + 2 * c);
        source.swizzle = swizzle;
        source.reg = Bits(group, 12, 19);
        // Counted in dwords, with bit 20 adding an odd half on the new families: 3 with that bit
        // set is byte 14.
        source.byte = Bits(group, 9, 11) << 2 | (isNew ? Bits(group, 20, 20) << 1 : 0);
        source.verticalStride = 4;
        instruction.sources.push_back(source);
    }
}

void ReadJump(Instruction& instruction)
{
    const auto& [d0, d1, d2, d3] = instruction.words;
    const bool isNew = IsNew(instruction.family);
    const bool twoTargets = Contains(kTwoTargets, instruction.opcode);
    // A branch may take its distance from a register. It then has a source and no targets, so the
    // last words must not be read as distances.
    if (instruction.opcode == 35 &&
        (isNew ? Bits(d1, 9, 10) : Bits(d1, 5, 6)) == static_cast<uint64_t>(File::General)) {
        instruction.sources.push_back(ReadSource(instruction, 0));
        return;
    }
    // The new families give each distance a whole word, in units that JumpBytes knows; the value
    // is stored here as it stands.
    if (isNew) {
        instruction.jumpTarget = static_cast<int32_t>(d3);
        if (twoTargets || instruction.opcode == 36)
            instruction.updateTarget = static_cast<int32_t>(d2);
    } else if (instruction.opcode == 44 && instruction.family == Family::B) {
        instruction.jumpTarget = static_cast<int32_t>(d3); // calls hold bytes in the whole word there
    } else {
        // Both distances share one word as signed halves: 0x0002FFFE means a jump of -2 and an
        // update of 2.
        instruction.jumpTarget = Signed(Bits(d3, 0, 15), 16);
        if (twoTargets)
            instruction.updateTarget = Signed(Bits(d3, 16, 31), 16);
    }
    // Among the opcodes handled here only the call has a destination.
    if (instruction.opcode == 44)
        instruction.destination = ReadDestination(instruction);
}

// Expects both sources to be read already, and the common fields too, since it overrides one of
// them.
void ReadSend(Instruction& instruction)
{
    const uint32_t d2 = instruction.words[2], d3 = instruction.words[3];
    // With a register as source 1 the descriptor is known only at run time and stays unset.
    if (instruction.sources[1].file == File::Immediate)
        instruction.descriptor = d3;
    instruction.endOfThread = d3 >> 31;
    instruction.extendedDescriptor = 0;
    if (instruction.family == Family::D) {
        // Four pieces of four bits, put together to 16. They sit where source 0 would have its low
        // byte offset and region and source 1 its type, which is why ReadSource leaves those bits
        // out for these sends.
        instruction.extendedDescriptor =
            Bits(d2, 0, 3) | Bits(d2, 16, 19) << 4 | Bits(d2, 21, 24) << 8 | Bits(d2, 27, 30) << 12;
        // Undoes what ReadCommonFields took from bit 28.
        instruction.accumulatorWrite = false;
    }
}

void ReadSplitSend(Instruction& instruction)
{
    const auto& [d0, d1, d2, d3] = instruction.words;
    // Only direct registers are supported here, so indirect ones are refused before the fields are
    // read as register numbers.
    if (Bits(d1, 31, 31) || Bits(d2, 15, 15) || Bits(d1, 10, 10))
        Refuse("register-indirect operand of a split send");
    Destination destination;
    // A one-bit field, so the value is 0 or 1 and needs no check against the refused file 2.
    destination.file = static_cast<File>(Bits(d1, 3, 3));
    destination.reg = Bits(d1, 21, 28);
    destination.byte = Bits(d1, 20, 20) << 4;
    destination.type = CheckedType(Bits(d1, 5, 8), "the destination", false);
    instruction.destination = destination;
    Source first, second;
    first.reg = Bits(d2, 5, 12);
    first.byte = Bits(d2, 4, 4) << 4;
    second.file = static_cast<File>(Bits(d1, 4, 4));
    second.reg = Bits(d1, 12, 19);
    // The encoding has no region for these payloads; both are given plain rows of 8 consecutive
    // elements.
    for (Source* source : {&first, &second}) {
        source->verticalStride = source->width = 8;
        source->horizontalStride = 1;
        instruction.sources.push_back(*source);
    }
    instruction.extendedLength = Bits(d2, 0, 3);
    instruction.endOfThread = d3 >> 31;
    instruction.accumulatorWrite = false;
    // A set bit says that the descriptor comes from elsewhere, so it is left unset rather than
    // filled with the wrong bits. The same goes for the extended one and its own bit below.
    if (!Bits(d2, 13, 13))
        instruction.descriptor = d3;
    if (!Bits(d1, 29, 29))
        instruction.extendedDescriptor = Bits(d2, 16, 31);
}

// Needs family and form, because several fields move with them. Runs before the readers of each
// form, which may overrule it.
void ReadCommonFields(Instruction& instruction)
{
    const auto& [d0, d1, d2, d3] = instruction.words;
    const bool isNew = IsNew(instruction.family);
    const bool three = instruction.form == Instruction::Form::ThreeSource;
    const unsigned sizeCode = Bits(d0, 21, 23);
    // Codes 0 to 5 mean 1 to 32 channels.
    if (sizeCode > 5)
        Refuse("execution size code " + std::to_string(sizeCode));
    instruction.executionSize = 1u << sizeCode;
    const unsigned nibble = isNew ? Bits(d0, 11, 11) : Bits(d1, 15, 15);
    // Bits 12 and 13 count groups of 8 channels and the nibble adds 4: 2 with the nibble set
    // starts at channel 20. An instruction of 32 channels covers them all and starts at 0.
    instruction.firstChannel = sizeCode == 5 ? 0 : Bits(d0, 12, 13) * 8 + nibble * 4;
    instruction.noMask = isNew ? Bits(d1, 2, 2) : Bits(d0, 9, 9);
    instruction.dependency = isNew ? Bits(d0, 9, 10) : Bits(d0, 10, 11);
    instruction.threadControl = Bits(d0, 14, 15);
    instruction.predicate = Bits(d0, 16, 19);
    instruction.predicateInverse = Bits(d0, 20, 20);
    // On the older families three-source instructions need the third word for their operands, so
    // the flag moves to the second.
    instruction.flag = isNew ? Bits(d1, 0, 1) : three ? Bits(d1, 1, 2) : Bits(d2, 25, 26);
    instruction.function = Bits(d0, 24, 27);
    instruction.accumulatorWrite = Bits(d0, 28, 28);
    instruction.marker = Bits(d0, 7, 7);
    instruction.saturate = Bits(d0, 31, 31);
}

void DecodeWords(Instruction& instruction)
{
    const uint32_t d0 = instruction.words[0];
    instruction.opcode = Bits(d0, 0, 6);
    const OpcodeRow* row = FindOpcode(instruction.opcode, instruction.family);
    if (!row)
        Refuse("opcode " + std::to_string(instruction.opcode) + " is not defined on this family");
    instruction.name = row->name;
    unsigned sources = row->sources;
    // The table lists two sources for opcode 10, but on this family it moves one 64-bit immediate,
    // and reading a source 1 would take half of the value for an operand.
    if (instruction.opcode == 10 && instruction.family == Family::B) {
        instruction.name = "move-immediate64";
        sources = 1;
    }
    const bool split = instruction.opcode == 51 || instruction.opcode == 52;
    // The opcode comes first: bit 8 tells the alignment only for instructions that have neither
    // three sources nor a split payload.
    instruction.form = sources == 3     ? Instruction::Form::ThreeSource
                       : split          ? Instruction::Form::SplitSend
                       : Bits(d0, 8, 8) ? Instruction::Form::Align16
                                        : Instruction::Form::Align1;
    ReadCommonFields(instruction);
    if (instruction.form == Instruction::Form::ThreeSource) {
        ReadThreeSource(instruction);
    } else if (split) {
        ReadSplitSend(instruction);
    } else if (Contains(kJumpFields, instruction.opcode)) {
        ReadJump(instruction);
    } else if (instruction.opcode != 43 && instruction.opcode != 126) {
        // Opcodes 43 and 126 are kept out because they carry no operands.
        instruction.destination = ReadDestination(instruction);
        for (unsigned i = 0; i < sources; ++i)
            instruction.sources.push_back(ReadSource(instruction, i));
        // An immediate source 0 would occupy the last word, which source 1 needs for itself.
        // Opcode 32 is exempt.
        if (sources == 2 && instruction.sources[0].file == File::Immediate && instruction.opcode != 32)
            Refuse(std::string(instruction.name) + " with an immediate source 0 and a second source");
        if (instruction.IsSend())
            ReadSend(instruction);
    }
}

// Copies the bytes because the code need not be aligned for a dword. It doesn't check bounds; the
// caller has to.
uint32_t Word(std::span<const uint8_t> code, uint32_t offset)
{
    uint32_t word;
    std::memcpy(&word, code.data() + offset, sizeof word);
    return word;
}

} // namespace

// Indexed by the type code, so the entries must follow the order of Type.
unsigned SizeOf(Type type)
{
    constexpr uint8_t kSizes[] = {4, 4, 2, 2, 1, 1, 8, 4, 8, 8, 2, 2};
    return kSizes[static_cast<unsigned>(type)];
}

bool IsFloat(Type type) { return type == Type::F64 || type == Type::F32 || type == Type::F16; }

// Opcodes 32 and 44 store bytes except on family A, while the other jumps store bytes on the new
// families alone. Elsewhere the unit is 8 bytes, so a stored -2 means -16.
int64_t Instruction::JumpBytes(int64_t stored) const
{
    if (opcode == 32 || opcode == 44)
        return family == Family::A ? stored * 8 : stored;
    return IsNew(family) ? stored : stored * 8;
}

Instruction Decode(std::span<const uint8_t> code, uint32_t offset, Family family, bool packsHalves)
{
    // Widened to 64 bits so that an offset near the end of its range can't wrap round and pass.
    if (offset + uint64_t{8} > code.size())
        Refuse("offset " + std::to_string(offset) + " lies outside the code");
    Instruction instruction;
    instruction.family = family;
    instruction.offset = offset;
    const uint32_t first = Word(code, offset), second = Word(code, offset + 4);
    // Bit 29 marks a compacted instruction of 8 bytes. It is tested before 16 bytes are demanded,
    // so that such an instruction may be the last in the code.
    if (Bits(first, 29, 29)) {
        instruction.size = 8;
        instruction.words = ExpandCompacted(first, second, family, packsHalves);
    } else if (offset + uint64_t{16} > code.size()) {
        Refuse("the instruction at " + std::to_string(offset) + " is cut off by the end of the code");
    } else {
        instruction.words = {first, second, Word(code, offset + 8), Word(code, offset + 12)};
    }
    // Errors from the readers name just the field, so offset and words are added here. For a
    // compacted instruction these are the expanded words, not the bytes in the code.
    try {
        DecodeWords(instruction);
    } catch (const DecodeError& error) {
        char words[64];
        std::snprintf(words, sizeof words, " [%08x %08x %08x %08x]", instruction.words[0],
                      instruction.words[1], instruction.words[2], instruction.words[3]);
        Refuse("at " + std::to_string(offset) + ": " + error.what() + words);
    }
    return instruction;
}

std::vector<Instruction> DecodeAll(std::span<const uint8_t> code, Family family, bool packsHalves)
{
    // Trailing zero bytes are treated as padding. The end may then fall inside the last
    // instruction, whose own final bytes can be zero, so Decode is given the whole code and not
    // the shortened range.
    size_t end = code.size();
    while (end && !code[end - 1])
        --end;
    std::vector<Instruction> result;
    for (uint32_t offset = 0; offset < end;) {
        // A zero dword inside the code is skipped in steps of 8 bytes, the smallest instruction
        // size; opcode 0 isn't in the table and would be refused.
        if (Word(code, offset) == 0) {
            offset += 8;
            continue;
        }
        // The first instruction that can't be decoded ends the walk with its exception, and no
        // partial list is returned.
        result.push_back(Decode(code, offset, family, packsHalves));
        offset = result.back().Next();
    }
    return result;
}

} // namespace OXA::TestTools
