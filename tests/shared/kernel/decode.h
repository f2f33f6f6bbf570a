// The tests' own reading of native instructions. It shares nothing with the library's decoder,
// so that a mistake in a field's place shows as a disagreement.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

namespace OXA::TestTools {

enum class Family
{
    A = 9,
    B,
    C,
    D
};
inline bool IsNew(Family family) { return family >= Family::C; }

enum class Type : uint8_t
{
    U32,
    S32,
    U16,
    S16,
    U8,
    S8,
    F64,
    F32,
    U64,
    S64,
    F16,
    ImmediateF16
};
unsigned SizeOf(Type type);
bool IsFloat(Type type);
inline bool IsWide(Type type) { return SizeOf(type) == 8; }

enum class File : uint8_t
{
    Architecture = 0,
    General = 1,
    Immediate = 3
};

// Classes of architecture registers: the high half of the register number.
enum ArchitectureRegister : uint8_t
{
    kNullRegister = 0x00,
    kAddressRegister = 0x10,
    kAccumulator = 0x20,
    kFlagRegister = 0x30,
    kChannelEnables = 0x40,
    kStateRegister = 0x70,
    kControlRegister = 0x80,
    kNotifyRegister = 0x90,
    kInstructionPointer = 0xA0,
    kTimeRegister = 0xC0,
};

struct DecodeError : std::runtime_error
{
    using std::runtime_error::runtime_error;
};

struct Source
{
    File file = File::General;
    unsigned reg = 0;
    unsigned byte = 0;
    Type type = Type::U32;
    bool negate = false;
    bool absolute = false;
    bool indirect = false;
    unsigned addressElement = 0; // 16-bit elements of the address register
    int addressOffset = 0;
    bool addressPerRow = false; // one address for each row of `width` channels
    unsigned verticalStride = 0;
    unsigned width = 1;
    unsigned horizontalStride = 0;
    std::optional<std::array<uint8_t, 4>> swizzle; // align16 and three-source forms
    bool replicate = false;
    uint64_t immediate = 0;
    bool immediate64 = false;
};

struct Destination
{
    File file = File::General;
    unsigned reg = 0;
    unsigned byte = 0;
    Type type = Type::U32;
    unsigned horizontalStride = 1;
    bool indirect = false;
    unsigned addressElement = 0;
    int addressOffset = 0;
    std::optional<uint8_t> mask; // align16: bit 0 = x
};

struct Instruction
{
    enum class Form
    {
        Align1,
        Align16,
        ThreeSource,
        SplitSend
    };

    Family family = Family::A;
    uint32_t offset = 0;
    uint32_t size = 16;
    std::array<uint32_t, 4> words{};
    unsigned opcode = 0;
    const char* name = "";
    Form form = Form::Align1;
    unsigned executionSize = 1;
    unsigned firstChannel = 0;
    bool noMask = false;
    unsigned dependency = 0;
    unsigned threadControl = 0;
    unsigned predicate = 0;
    bool predicateInverse = false;
    unsigned flag = 0;     // flag register * 2 + sub-register
    unsigned function = 0; // conditional modifier, math function or message target
    bool accumulatorWrite = false;
    bool marker = false;
    bool saturate = false;
    std::optional<Destination> destination;
    std::vector<Source> sources;
    std::optional<int32_t> jumpTarget; // as stored; JumpBytes gives the distance
    std::optional<int32_t> updateTarget;
    std::optional<uint32_t> descriptor; // of a send; absent when it stands in the address register
    std::optional<uint32_t> extendedDescriptor;
    unsigned extendedLength = 0;
    bool endOfThread = false;

    uint32_t Next() const { return offset + size; }
    int64_t JumpBytes(int64_t stored) const;
    bool IsSend() const { return opcode >= 49 && opcode <= 52; }
    bool AwaitsEarlierThreads() const { return opcode == 50 || opcode == 52; } // that cover the same pixels
};

// One product of FamC packs its halves as FamD does.
Instruction Decode(std::span<const uint8_t> code, uint32_t offset, Family family, bool packsHalves);

// Every instruction. Kernels that were joined have zeros behind each.
std::vector<Instruction> DecodeAll(std::span<const uint8_t> code, Family family, bool packsHalves);
inline std::vector<Instruction> DecodeAll(std::span<const uint8_t> code, Family family)
{
    return DecodeAll(code, family, family == Family::D);
}

std::string Text(const Instruction& instruction);
std::string Disassemble(std::span<const uint8_t> code, Family family);

} // namespace OXA::TestTools
