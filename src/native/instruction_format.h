// Where each field of a 16-byte native instruction lies. Encoder and decoder read the same
// tables, so they cannot disagree.
#pragma once

#include "client_types.h"
#include "native/opcodes.h"

#include <cstddef>

namespace OXA {

struct SNativeInstruction
{
    uint32_t word[4];

    bool operator==(const SNativeInstruction&) const = default;
};
static_assert(sizeof(SNativeInstruction) == 16);

// A field that a generation lacks has width 0: writing it changes nothing, reading it gives 0.
struct NativeField
{
    uint8_t word = 0;
    uint8_t shift = 0;
    uint8_t width = 0;

    constexpr uint32_t Mask() const { return static_cast<uint32_t>((uint64_t{1} << width) - 1); }
    constexpr uint32_t Read(const SNativeInstruction& instruction) const
    {
        return (instruction.word[word] >> shift) & Mask();
    }
    constexpr void Write(SNativeInstruction& instruction, uint32_t value) const
    {
        uint32_t& target = instruction.word[word];
        target = (target & ~(Mask() << shift)) | ((value & Mask()) << shift);
    }
    // What remains of the field when its low bits serve another purpose.
    constexpr NativeField Above(uint8_t bits) const
    {
        return {word, static_cast<uint8_t>(shift + bits), static_cast<uint8_t>(width - bits)};
    }
};

// Fields with the same place in every generation and form.
namespace NativeFields {

inline constexpr NativeField kOpcode{0, 0, 7};
inline constexpr NativeField kMarker{0, 7, 1}; // tells the code buffer to come back to this instruction
inline constexpr NativeField kAccessMode{0, 8, 1};
inline constexpr NativeField kQuarterControl{0, 12, 2};
inline constexpr NativeField kThreadControl{0, 14, 2};
inline constexpr NativeField kPredicateControl{0, 16, 4};
inline constexpr NativeField kPredicateInverse{0, 20, 1};
inline constexpr NativeField kExecutionSize{0, 21, 3};
inline constexpr NativeField kFunction{0, 24, 4}; // condition modifier, math function or message target
inline constexpr NativeField kAccumulatorWrite{0, 28, 1};
inline constexpr NativeField kCompacted{0, 29, 1};
inline constexpr NativeField kSaturate{0, 31, 1};

// The destination of the align1 form. The align16 form has its write mask in the low four bits of
// the byte sub-register, as it addresses halves of a register only.
inline constexpr NativeField kDestinationSubregister{1, 16, 5};
inline constexpr NativeField kDestinationMask{1, 16, 4};
inline constexpr NativeField kDestinationRegister{1, 21, 8};
inline constexpr NativeField kDestinationStride{1, 29, 2};
inline constexpr NativeField kDestinationIndirect{1, 31, 1};

// Fields of source 0; those of source 1 lie in the next word.
inline constexpr NativeField kSourceSubregister{2, 0, 5};
inline constexpr NativeField kSourceRegister{2, 5, 8};
inline constexpr NativeField kSourceAbsolute{2, 13, 1};
inline constexpr NativeField kSourceNegate{2, 14, 1};
inline constexpr NativeField kSourceIndirect{2, 15, 1};
inline constexpr NativeField kSourceHorizontalStride{2, 16, 2};
inline constexpr NativeField kSourceWidth{2, 18, 3};
inline constexpr NativeField kSourceVerticalStride{2, 21, 4};
inline constexpr NativeField kSourceRegion{2, 16, 9}; // the three above as one
inline constexpr NativeField kSourceSwizzleXY{2, 0, 4};
inline constexpr NativeField kSourceSwizzleZW{2, 16, 4};

constexpr NativeField OfSource(NativeField field, uint32_t source)
{
    return source < 2 ? NativeField{static_cast<uint8_t>(field.word + source), field.shift, field.width}
                      : NativeField{};
}

inline constexpr NativeField kImmediate{3, 0, 32};
inline constexpr NativeField kImmediateLow{2, 0, 32}; // of a 64-bit immediate

// Sends. The descriptor stands in the instruction unless source 1 is the address register.
inline constexpr NativeField kDescriptor{3, 0, 32};
inline constexpr NativeField kResponseLength{3, 20, 5};
inline constexpr NativeField kMessageLength{3, 25, 4};
inline constexpr NativeField kEndOfThread{3, 31, 1};

// FamD: the extended descriptor of a send fills what source 0's region and source 1's type leave free.
inline constexpr NativeField kExtendedDescriptorParts[] = {{2, 0, 4}, {2, 16, 4}, {2, 21, 4}, {2, 27, 4}};

// FamD: sends with two payload blocks.
inline constexpr NativeField kSplitDestinationFile{1, 3, 1};
inline constexpr NativeField kSplitSource1File{1, 4, 1};
inline constexpr NativeField kSplitSource1Indirect{1, 10, 1};
inline constexpr NativeField kSplitSource1Register{1, 12, 8};
inline constexpr NativeField kSplitExtendedInRegister{1, 29, 1};
inline constexpr NativeField kSplitExtendedLength{2, 0, 4};
inline constexpr NativeField kSplitDescriptorInRegister{2, 13, 1};
inline constexpr NativeField kSplitExtendedDescriptor{2, 16, 16};

// The three-source form.
inline constexpr NativeField kThreeSourceMask{1, 17, 4};
inline constexpr NativeField kThreeSourceSubregister{1, 21, 3};
inline constexpr NativeField kThreeSourceRegister{1, 24, 8};
inline constexpr NativeField kThreeSourceDword{1, 21, 11}; // the two above as one

} // namespace NativeFields

// Each operand of the three-source form is a group of 21 bits in words 2 and 3 taken together.
struct ThreeSourceField
{
    uint8_t shift = 0;
    uint8_t width = 0;

    static constexpr uint32_t kGroupBits = 21;

    constexpr uint64_t Mask() const { return (uint64_t{1} << width) - 1; }
    constexpr uint32_t Read(const SNativeInstruction& instruction, uint32_t source) const
    {
        const uint64_t groups = instruction.word[2] | static_cast<uint64_t>(instruction.word[3]) << 32;
        return source < 3 ? static_cast<uint32_t>((groups >> (shift + kGroupBits * source)) & Mask()) : 0;
    }
    constexpr void Write(SNativeInstruction& instruction, uint32_t source, uint32_t value) const
    {
        if (source >= 3)
            return;
        const uint32_t place = shift + kGroupBits * source;
        uint64_t groups = instruction.word[2] | static_cast<uint64_t>(instruction.word[3]) << 32;
        groups = (groups & ~(Mask() << place)) | ((value & Mask()) << place);
        instruction.word[2] = static_cast<uint32_t>(groups);
        instruction.word[3] = static_cast<uint32_t>(groups >> 32);
    }
};

namespace NativeFields {

inline constexpr ThreeSourceField kGroupReplicate{0, 1};
inline constexpr ThreeSourceField kGroupSwizzle{1, 8};
inline constexpr ThreeSourceField kGroupSubregister{9, 3}; // in dwords
inline constexpr ThreeSourceField kGroupRegister{12, 8};
inline constexpr ThreeSourceField kGroupDword{9, 11}; // the two above as one

} // namespace NativeFields

// The fields that moved between the generations.
struct NativeLayout
{
    NativeField maskControl;
    NativeField dependencyControl;
    NativeField nibbleControl;
    NativeField branchControl;
    NativeField flagRegister;
    NativeField jumpTarget;
    NativeField updateTarget;

    // A register-indirect operand: immediate byte offset, its sign if that lies apart, and element
    // of the address register. The align16 form keeps the offset's low four bits for its mask or
    // swizzle.
    struct Indirect
    {
        NativeField offset;
        NativeField sign;
        NativeField address;
    };
    struct Operand
    {
        NativeField file;
        NativeField type;
        Indirect indirect;
    };
    Operand destination;
    Operand sources[3]; // the last has no fields: answers for sources that the form lacks

    struct ThreeSource
    {
        NativeField flagRegister;
        NativeField destinationType;
        NativeField sourceType;
        NativeField absolute[4]; // the last again without a place
        NativeField negate[4];
        NativeField isHalf[4];            // sources 1 and 2 may be 16-bit floats beside 32-bit ones
        ThreeSourceField subregisterWord; // bit 1 of the byte offset
    };
    ThreeSource threeSource;

    // Jump opcodes carry their distance as an immediate source 0.
    bool jumpsAreImmediates;
    // Emitters mark independent writes themselves; elsewhere only the pass over the finished code does.
    bool emittersMarkDependencies;

    // What every instruction starts from, by AccessMode.
    SNativeInstruction nop[2];
    SNativeInstruction send[2];

    constexpr const Operand& Source(uint32_t source) const { return sources[source < 2 ? source : 2]; }
};

struct NativeGeneration
{
    RenderCoreFamily family;
    const NativeLayout* layout;
    MessageTarget dataPorts[7]; // by DataPortKind

    constexpr bool HasExtendedDescriptors() const { return family == RenderCoreFamily::FamD; }
};

// Null for a family that no code can be made for.
const NativeGeneration* FindNativeGeneration(RenderCoreFamily family);

constexpr bool IsSend(NativeOpcode opcode)
{
    return opcode == NativeOpcode::Send || opcode == NativeOpcode::SendChecked;
}
constexpr bool IsSplitSend(NativeOpcode opcode)
{
    return opcode == NativeOpcode::SplitSend || opcode == NativeOpcode::SplitSendChecked;
}
// Carries distances in the jump fields instead of operands.
constexpr bool HasJumpTarget(NativeOpcode opcode)
{
    switch (opcode) {
    case NativeOpcode::Jump:
    case NativeOpcode::JumpToRegister:
    case NativeOpcode::If:
    case NativeOpcode::Branch:
    case NativeOpcode::Else:
    case NativeOpcode::EndIf:
    case NativeOpcode::LoopEnd:
    case NativeOpcode::LoopBreak:
    case NativeOpcode::LoopContinue:
    case NativeOpcode::Leave:
    case NativeOpcode::Call:
    case NativeOpcode::Goto:
    case NativeOpcode::GotoJoin:
        return true;
    default:
        return false;
    }
}
// Channels may rejoin there.
constexpr bool IsJoin(NativeOpcode opcode)
{
    return opcode == NativeOpcode::Else || opcode == NativeOpcode::EndIf || opcode == NativeOpcode::LoopEnd;
}
constexpr bool IsThreeSource(NativeOpcode opcode)
{
    switch (opcode) {
    case NativeOpcode::SelectByZeroCompare:
    case NativeOpcode::BitExtract:
    case NativeOpcode::BitMerge:
    case NativeOpcode::MultiplyAdd:
    case NativeOpcode::Interpolate:
    case NativeOpcode::MultiplyAddMacro:
        return true;
    default:
        return false;
    }
}

} // namespace OXA
