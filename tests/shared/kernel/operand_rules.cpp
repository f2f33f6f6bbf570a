#include "shared/kernel/operand_rules.h"

#include <algorithm>

namespace OXA::TestTools {
namespace {

constexpr unsigned kRegisterBytes = 32;

bool IsNull(const Source& source) { return source.file == File::Architecture && source.reg >> 4 == 0; }
bool IsNull(const Destination& place) { return place.file == File::Architecture && place.reg >> 4 == 0; }

// FamA counts 64-bit elements in halves.
unsigned Step(const Instruction& instruction, Type type)
{
    return instruction.family == Family::A ? std::min(SizeOf(type), 4u) : SizeOf(type);
}

// Which register each channel reads or writes, counted from the operand's own.
struct Reach
{
    unsigned verticalStride, width, horizontalStride, first, step;

    unsigned Register(unsigned channel) const
    {
        const unsigned element = channel / width * verticalStride + channel % width * horizontalStride;
        return (first + step * element) / kRegisterBytes;
    }
};

Reach ReachOf(const Instruction& instruction, const Source& source)
{
    return {source.verticalStride, source.width, source.horizontalStride, source.byte,
            Step(instruction, source.type)};
}
Reach ReachOf(const Instruction& instruction, const Destination& result)
{
    return {0, 32, result.horizontalStride, result.byte, Step(instruction, result.type)};
}

std::string BrokenRegion(const Instruction& instruction, const Source& source)
{
    const unsigned size = instruction.executionSize;
    const unsigned vertical = source.verticalStride, width = source.width,
                   horizontal = source.horizontalStride;
    if (width > size)
        return "rows longer than the instruction";
    if (width == 1 && horizontal != 0)
        return "a step between the elements of rows that have one";
    if (width == size && (size == 1 ? vertical != 0 : horizontal != 0 && vertical != width * horizontal))
        return "a second row where there is one";
    if (vertical == 0 && horizontal == 0 && width != 1)
        return "a row of one element";
    if (!source.indirect && ReachOf(instruction, source).Register(size - 1) > 1)
        return "a source of more than two registers";
    return {};
}

// What a channel computes with. Bytes become words.
unsigned ComputedSize(const Instruction& instruction)
{
    unsigned size = 2;
    for (const Source& source : instruction.sources)
        if (!IsNull(source) && !(source.file == File::Immediate && source.type == Type::F64)) // eight numbers
            size = std::max(size, Step(instruction, source.type));
    return size;
}

bool CopiesBits(const Instruction& instruction)
{
    const Source& source = instruction.sources[0];
    return instruction.opcode == 1 && !instruction.saturate && !source.negate && !source.absolute &&
           source.file != File::Immediate && SizeOf(source.type) == SizeOf(instruction.destination->type);
}

std::string BrokenResult(const Instruction& instruction)
{
    const Destination& result = *instruction.destination;
    const unsigned spacing = result.horizontalStride * Step(instruction, result.type);
    const Type from = instruction.sources[0].type;
    if (spacing == 0)
        return "one place for all results";
    if (!result.indirect && ReachOf(instruction, result).Register(instruction.executionSize - 1) > 1)
        return "a result of more than two registers";
    if (instruction.executionSize == 1 || CopiesBits(instruction))
        return {};
    if (result.type == Type::F16 && from != Type::ImmediateF16 && !IsFloat(from) && spacing != 4)
        return "integers that become halves side by side";
    const bool isRounded = IsNew(instruction.family) && result.type == Type::F16;
    if (!isRounded && spacing < ComputedSize(instruction))
        return "results closer together than they are computed";
    return {};
}

// The first two families: both registers of a result come from one register each.
std::string BrokenPair(const Instruction& instruction)
{
    const Reach result = ReachOf(instruction, *instruction.destination);
    const unsigned last = instruction.executionSize - 1;
    if (result.Register(last) == 0)
        return {};
    for (const Source& source : instruction.sources) {
        const bool isScalar = source.verticalStride == 0 && source.width == 1;
        const bool widensWords =
            SizeOf(source.type) * source.horizontalStride == 2 && result.step * result.horizontalStride == 4;
        if (source.file == File::Immediate || source.indirect || isScalar || IsNull(source) || widensWords)
            continue;
        const Reach reach = ReachOf(instruction, source);
        for (unsigned channel = 0; channel <= last; ++channel)
            if (reach.Register(channel) != result.Register(channel))
                return "two registers that don't come from two";
    }
    return {};
}

std::string BrokenMath(const Instruction& instruction)
{
    constexpr unsigned kFirstInteger = 12, kLastInteger = 13;
    if (instruction.function >= kFirstInteger && instruction.function <= kLastInteger &&
        instruction.executionSize > 8)
        return "a division of more than eight integers";
    for (const Source& source : instruction.sources)
        if (source.file == File::Immediate ? !IsNew(instruction.family)
                                           : source.file == File::Architecture && !IsNull(source))
            return "a function of something that is no general register";
    return {};
}

} // namespace

std::string BrokenRule(const Instruction& instruction)
{
    constexpr unsigned kMultiply = 65, kMath = 56;
    const bool computes = instruction.opcode < 32 || instruction.opcode >= kMath;
    if (!computes || !instruction.destination || instruction.sources.empty())
        return {};
    if (instruction.form == Instruction::Form::ThreeSource)
        return instruction.family == Family::A && instruction.executionSize > 8
                   ? "sixteen channels of three sources"
                   : "";
    if (instruction.opcode == kMath)
        if (const std::string broken = BrokenMath(instruction); !broken.empty())
            return broken;
    if (instruction.form != Instruction::Form::Align1)
        return {};
    for (const Source& source : instruction.sources)
        if (source.file != File::Immediate && !IsNull(source) && !source.addressPerRow)
            if (const std::string broken = BrokenRegion(instruction, source); !broken.empty())
                return broken;
    if (instruction.opcode == kMultiply && SizeOf(instruction.sources[0].type) < 4 &&
        SizeOf(instruction.sources[1].type) == 4 && !IsFloat(instruction.sources[1].type))
        return "a product whose second factor is the larger one";
    if (IsNull(*instruction.destination))
        return {};
    if (const std::string broken = BrokenResult(instruction); !broken.empty())
        return broken;
    return IsNew(instruction.family) || instruction.destination->indirect ? std::string()
                                                                          : BrokenPair(instruction);
}

} // namespace OXA::TestTools
