/*
 * Splits the words of a bytecode program into instructions with their operands, indices and
 * trailing words. Read drives the rest: instruction token, extended tokens, opcode lookup,
 * operands, trailing words, and then a skip to the stated length. Words of the instruction stream
 * come through Take, which never passes the end and sets isBroken_ instead. That flag is not
 * cleared here, so the helpers may go on with zeros after an error and Read reports it at the end.
 */
#include "frontend/d3d10/reader.h"

#include <algorithm>
#include <iterator>

namespace OXA::Bytecode {
namespace {

constexpr uint32_t kHeadWords = 2; // version and length

// How an index may be written.
constexpr struct
{
    uint32_t forms;
    bool hasWord;
} kRepresentations[] = {
    {OperandIndex::HasImmediate, true}, {0, false}, // of 64 bits: no program has one
    {OperandIndex::HasRegister, false}, {OperandIndex::HasImmediate | OperandIndex::HasRegister, true},
    {OperandIndex::HasRegister, false},
};

uint32_t RepresentationOf(uint32_t operandToken, uint32_t index)
{
    // Each index has three bits, starting at bit 22, so index 1 uses bits 25 to 27. They can hold
    // values up to 7, more than the table has rows, hence the check in ReadIndex.
    return Bits(operandToken, 22 + 3 * index, 3);
}

} // namespace

// A stated length below the head is raised to it, so that the span covers the two words already
// read, and the program is marked as broken.
Reader::Reader(const uint32_t* program)
    : version_(program[0]), program_(program, std::max(program[1], kHeadWords)),
      isBroken_(program[1] < kHeadWords || Type() > ProgramType::Compute)
{
}

SHADER_VERSION_TYPE Reader::Version() const
{
    const uint32_t major = Bits(version_, 4, 4);
    const uint32_t minor = Bits(version_, 0, 4);
    // Versions 4.x and 5.0 share a type, 5.1 has its own, and all above falls under V6.
    if (major < 5)
        return SHADER_VERSION_TYPE::V3;
    if (major > 5 || minor > 1)
        return SHADER_VERSION_TYPE::V6;
    return minor == 0 ? SHADER_VERSION_TYPE::V3 : SHADER_VERSION_TYPE::V5;
}

uint32_t Reader::Next()
{
    const std::span<const uint32_t> word = Take(1);
    return word.empty() ? 0 : word[0];
}

std::span<const uint32_t> Reader::Take(size_t words)
{
    // Compares with what is left instead of adding to the position, so a huge count cannot wrap.
    // On failure the position stays.
    if (words > program_.size() - position_) {
        isBroken_ = true;
        return {};
    }
    position_ += words;
    return program_.subspan(position_ - words, words);
}

ErrorCode Reader::Read(Instruction& instruction)
{
    instruction = {};
    const size_t start = position_;
    uint32_t last = instruction.token = Next();
    // Each token tells whether another follows. After one that does not, last no longer changes
    // and the remaining rounds read nothing.
    for (uint32_t& token : instruction.extended)
        if (IsExtended(last))
            last = token = Next();
    instruction.info = FindOpcode(Bits(instruction.token, 0, 11));
    if (!instruction.info || isBroken_)
        return Refused();

    // The number of the function that is called.
    if (instruction.Code() == Opcode::InterfaceCall)
        instruction.words[0] = Next();
    for (uint32_t i = 0; i < instruction.info->Operands(); ++i)
        ReadOperand(instruction.operands[i]);
    ReadWords(instruction, start);

    const size_t read = position_ - start;
    const size_t length = Bits(instruction.token, 24, 7);
    // Skips what the instruction holds beyond the words read so far. Custom data is left out
    // because its length is a word of its own, which ReadWords handles.
    if (length > read && instruction.Code() != Opcode::CustomData)
        Take(length - read);
    return AcceptIf(!isBroken_);
}

void Reader::ReadWords(Instruction& instruction, size_t start)
{
    uint32_t(&words)[3] = instruction.words;
    const auto read = [&](uint32_t count) { std::generate_n(words, count, [this] { return Next(); }); };
    bool hasSpace = false;
    switch (instruction.info->trait.words) {
    case Words::None:
        return;
    case Words::One:
    case Words::Two:
    case Words::Three:
        // The enumerator's value is used as the count, so these three have to keep the values 1 to
        // 3.
        return read(static_cast<uint32_t>(instruction.info->trait.words));
    case Words::Second:
        Next();
        return read(1);
    case Words::WordAndSpace:
        read(1);
        hasSpace = true;
        break;
    case Words::SizeAndSpace:
        // The flag acts as a count: one word with register spaces, none without.
        read(HasRegisterSpaces());
        hasSpace = true;
        break;
    case Words::Space:
        hasSpace = true;
        break;
    case Words::Bodies:
        read(2);
        instruction.list = Take(words[1]);
        return;
    case Words::Tables:
        read(3);
        // Only the low 16 bits are the length of the list.
        instruction.list = Take(words[2] & 0xFFFF);
        return;
    case Words::Block: {
        const size_t length = Next();
        const size_t before = position_ - start;
        // The length counts from the start of the instruction, words already read included: with
        // length 10 and 2 words read, 8 remain. A smaller length than that would wrap in the
        // subtraction, so it breaks the program.
        isBroken_ |= length < before;
        if (!isBroken_)
            instruction.list = Take(length - before);
        return;
    }
    }
    if (hasSpace && HasRegisterSpaces())
        instruction.space = Next();
}

// Immediates carry values and registers carry indices. Other types end after their tokens.
void Reader::ReadOperand(Operand& operand)
{
    operand.token = Next();
    if (IsExtended(operand.token))
        operand.extended = Next();
    const OperandType type = operand.Type();
    if (type == OperandType::Immediate32 || type == OperandType::Immediate64)
        std::generate_n(operand.values, operand.CountComponents(), [this] { return Next(); });
    else if (IsRegister(type))
        for (uint32_t i = 0; i < operand.Dimension(); ++i)
            ReadIndex(operand.indices[i], RepresentationOf(operand.token, i));
}

void Reader::ReadIndex(OperandIndex& index, uint32_t representation)
{
    if (representation >= std::size(kRepresentations)) {
        isBroken_ = true;
        return;
    }
    index.forms = kRepresentations[representation].forms;
    if (kRepresentations[representation].hasWord)
        index.immediate = Next();
    if (index.forms & OperandIndex::HasRegister)
        ReadRegister(index);
}

// An index is a value of a register whose own place is fixed.
void Reader::ReadRegister(OperandIndex& index)
{
    Operand reg;
    reg.token = index.registerToken = Next();
    // The extended token is read only to get past it; its content is not kept.
    if (IsExtended(reg.token))
        Next();
    isBroken_ |= !IsRegister(reg.Type());
    if (isBroken_)
        return;
    for (uint32_t i = 0; i < reg.Dimension(); ++i) {
        // Only a plain immediate, representation 0, is allowed here. That keeps an index from
        // nesting further registers.
        isBroken_ |= RepresentationOf(reg.token, i) != 0;
        index.registerIndices[i] = Next();
    }
}

} // namespace OXA::Bytecode
