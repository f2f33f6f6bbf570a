// One readable line an instruction, for the messages of failing tests.
#include "shared/kernel/decode.h"

#include <bit>
#include <cstdio>
#include <cstring>

namespace OXA::TestTools {

namespace {

// Indexed by the number of a Type, so the order has to follow that enumeration. Two numbers carry
// the name f16, but in a 64-bit immediate ImmediateText reads Type::F16 as a double.
constexpr const char* kTypeNames[] = {"u32", "s32", "u16", "s16", "u8",  "s8",
                                      "f64", "f32", "u64", "s64", "f16", "f16"};
constexpr const char* kMathNames[] = {
    "0", "reciprocal", "log2",  "exp2", "sqrt",     "rsqrt",     "sin",          "cos",
    "8", "divide",     "power", "11",   "quotient", "remainder", "macro-divide", "macro-rsqrt"};
// Indexed by the function of an instruction that is neither math, a send nor a jump. Text asks
// only for 1 to 8; the empty first entry keeps the numbers in place.
constexpr const char* kConditions[] = {"", "eq", "ne", "gt", "ge", "lt", "le", "rounded", "overflow"};

template <class... Arguments>
std::string Format(const char* format, Arguments... arguments)
{
    // Longer results are cut to 159 characters and the final zero. Whole lines are therefore
    // joined from strings, and only short pieces pass through here.
    char text[160];
    std::snprintf(text, sizeof text, format, arguments...);
    return text;
}

std::string RegisterText(File file, unsigned reg, unsigned byte, unsigned size)
{
    // The offset is told in elements where it falls on one, else in bytes: with elements of 4
    // bytes, byte 8 of r5 gives r5.2 and byte 6 gives r5.byte6.
    if (file == File::General)
        return byte % size ? Format("r%u.byte%u", reg, byte) : Format("r%u.%u", reg, byte / size);
    constexpr const char* kClasses[] = {"null",    "addr",    "acc",     "flag",   "enabled", "arch50.",
                                        "arch60.", "state",   "control", "notify", "ip",      "archB0.",
                                        "time",    "archD0.", "archE0.", "archF0."};
    if (reg < 16)
        return "null";
    // The upper four bits of the number choose the class, the lower four the register in it: 0x31
    // gives flag1. Class names that end in a digit have a dot to keep the two apart, as in
    // arch50.2 for 0x52.
    return Format("%s%u", kClasses[reg >> 4 & 15], reg & 15) + (byte ? Format(".%u", byte / size) : "");
}

std::string ImmediateText(const Source& source)
{
    const char* type = kTypeNames[static_cast<unsigned>(source.type)];
    if (source.immediate64)
        return source.type == Type::F16
                   ? Format("%.17g:f64", std::bit_cast<double>(source.immediate))
                   : Format("0x%llx:%s", static_cast<unsigned long long>(source.immediate), type);
    const uint32_t raw = static_cast<uint32_t>(source.immediate);
    // Nine significant digits tell any two floats apart, as 17 do for the doubles above, so
    // different numbers never print alike.
    if (source.type == Type::F32)
        return Format("%.9g:f32", static_cast<double>(std::bit_cast<float>(raw)));
    if (source.type == Type::S32)
        return Format("%d:s32", static_cast<int32_t>(raw));
    return Format("0x%x:%s", raw, type);
}

std::string SourceText(const Source& source)
{
    if (source.file == File::Immediate)
        return ImmediateText(source);
    std::string text = source.indirect
                           ? Format("r[addr.%u%+d]", source.addressElement, source.addressOffset)
                           : RegisterText(source.file, source.reg, source.byte, SizeOf(source.type));
    if (source.swizzle) {
        text += '.';
        for (uint8_t channel : *source.swizzle)
            text += "xyzw"[channel];
        if (source.replicate)
            text += "(one)";
        else if (source.verticalStride != 4 && !source.indirect)
            text += Format("<%u>", source.verticalStride);
    } else if (source.addressPerRow) {
        text += Format("<each;%u,%u>", source.width, source.horizontalStride);
    } else {
        text += Format("<%u;%u,%u>", source.verticalStride, source.width, source.horizontalStride);
    }
    // The bars go on before the sign because negation applies to the absolute value, as in
    // -|r5.0<8;8,1>|:f32.
    if (source.absolute)
        text = "|" + text + "|";
    return (source.negate ? "-" : "") + text + ":" + kTypeNames[static_cast<unsigned>(source.type)];
}

std::string DestinationText(const Destination& destination)
{
    std::string text =
        destination.indirect
            ? Format("r[addr.%u%+d]", destination.addressElement, destination.addressOffset)
            : RegisterText(destination.file, destination.reg, destination.byte, SizeOf(destination.type));
    // Where there is a mask, it is told instead of the stride: 0b0101 gives .xz.
    if (destination.mask) {
        text += '.';
        for (unsigned c = 0; c < 4; ++c)
            if (*destination.mask >> c & 1)
                text += "xyzw"[c];
    } else {
        text += Format("<%u>", destination.horizontalStride);
    }
    return text + ":" + kTypeNames[static_cast<unsigned>(destination.type)];
}

std::string PredicateText(const Instruction& instruction)
{
    if (!instruction.predicate)
        return "";
    constexpr const char* kModes[] = {"", "", ".x", ".y", ".z", ".w", ".any4"};
    std::string mode =
        instruction.predicate < 7 ? kModes[instruction.predicate] : Format(".mode%u", instruction.predicate);
    // From 8 to 13 an even mode asks for any and an odd one for all lanes of a group, whose size
    // doubles with each pair: 11 gives 8 << 1 and so .all16. Modes 7, 14 and above keep the plain
    // number.
    if (instruction.predicate >= 8 && instruction.predicate <= 13)
        mode =
            Format(".%s%u", instruction.predicate & 1 ? "all" : "any", 8u << (instruction.predicate - 8) / 2);
    // The lowest bit of the flag number selects the 16-bit half, the rest the register: 3 gives
    // f1.1.
    return Format("(%sf%u.%u%s) ", instruction.predicateInverse ? "!" : "", instruction.flag >> 1,
                  instruction.flag & 1, mode.c_str());
}

std::string OptionsText(const Instruction& instruction)
{
    std::string options;
    const auto add = [&](bool wanted, const std::string& text) {
        if (wanted)
            options += (options.empty() ? "" : ", ") + text;
    };
    add(instruction.noMask, "no-mask");
    add(instruction.firstChannel, Format("channel%u", instruction.firstChannel));
    // The same field goes by another name on instructions with a jump target.
    add(instruction.accumulatorWrite, instruction.jumpTarget ? "branch-control" : "acc-write");
    add(instruction.threadControl, Format("thread%u", instruction.threadControl));
    add(instruction.dependency, Format("dependency%u", instruction.dependency));
    add(instruction.marker, "marked");
    add(instruction.endOfThread, "end-of-thread");
    add(instruction.size == 8, "compact");
    return options.empty() ? "" : " {" + options + "}";
}

} // namespace

std::string Text(const Instruction& instruction)
{
    std::string line = PredicateText(instruction) + instruction.name;
    // What the function field means depends on the instruction: a math function under opcode 56,
    // the target of a send, otherwise a condition with the flag it goes to. Function 3 with flag 1
    // gives .gt.f0.1. Jumps get no condition, and numbers from 9 on are left out.
    if (instruction.opcode == 56)
        line += std::string(".") + kMathNames[instruction.function];
    else if (instruction.IsSend())
        line += Format(".target%u", instruction.function);
    else if (instruction.function && instruction.function < 9 && !instruction.jumpTarget)
        line += Format(".%s.f%u.%u", kConditions[instruction.function], instruction.flag >> 1,
                       instruction.flag & 1);
    if (instruction.saturate)
        line += ".sat";
    line += Format("(%u)", instruction.executionSize);
    const char* separator = " ";
    const auto add = [&](const std::string& operand) {
        line += separator + operand;
        separator = ", ";
    };
    if (instruction.destination)
        add(DestinationText(*instruction.destination));
    for (const Source& source : instruction.sources)
        add(SourceText(source));
    if (instruction.IsSend()) {
        add(instruction.descriptor ? Format("descriptor=0x%08x", *instruction.descriptor)
                                   : "descriptor=addr");
        if (instruction.extendedDescriptor.value_or(0))
            add(Format("extended=0x%x", *instruction.extendedDescriptor));
    }
    // Told is the place a jump leads to, not its distance: offset 32 and -16 bytes give JT=16.
    if (instruction.jumpTarget)
        add(Format("JT=%lld", static_cast<long long>(instruction.offset +
                                                     instruction.JumpBytes(*instruction.jumpTarget))));
    if (instruction.updateTarget)
        add(Format("UT=%lld", static_cast<long long>(instruction.offset +
                                                     instruction.JumpBytes(*instruction.updateTarget))));
    return line + OptionsText(instruction);
}

std::string Disassemble(std::span<const uint8_t> code, Family family)
{
    std::string text;
    // Offsets stand here in hexadecimal but jump targets in decimal, so JT=64 leads to the line
    // that begins with 40.
    for (const Instruction& instruction : DecodeAll(code, family))
        text += Format("%6x: ", instruction.offset) + Text(instruction) + "\n";
    return text;
}

} // namespace OXA::TestTools
