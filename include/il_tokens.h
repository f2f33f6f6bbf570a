// The tokens that instructions of the input language are made of. Their bits are a stored format:
// programs are kept and exchanged as these tokens, little-endian.
#pragma once

#include "export.h"
#include "il_opcodes.h"

#include <bit>
#include <cstdint>

namespace OXA {

// What a register token names. Its number selects the register of that kind.
enum class ILRegister : uint32_t
{
    None = 0, // labels, and operands that are not set
    Temporary = 1,
    Input = 2,
    Output = 3,
    Sampler = 4,
    Resource = 5,
    ConstantBuffer = 6, // the number is the buffer, the indirect offset the element
    Constant = 7,       // one of 96 constants that reach the kernel in registers
    Predicate = 8,
    Immediate = 9, // the number is the count of values, 1 or 4
    PrimitiveID = 10,
    Null = 11, // destination that is thrown away
    Rasterizer = 12,
    PatchConstant = 13,
    OutputControlPoint = 14, // in Direct3D's phases for patches; OpenGL's programs read Output
    OutputControlPointID = 15,
    ForkInstanceID = 16,
    JoinInstanceID = 17,
    DomainPoint = 18,
    UAV = 19,
    SharedMemory = 20,  // of the thread group
    PrivateMemory = 21, // of the single work item, by addresses only
    // Pointers whose memory is only known at run time.
    SharedOrPrivateMemory = 22,
    AnyMemory = 23,
    UAVOrSharedMemory = 24,
    UAVOrPrivateMemory = 25,
    // In Direct3D. Programs of builders declare inputs with these usages, and read Input.
    ThreadID = 26,
    ThreadGroupID = 27,
    ThreadIDInGroup = 28,
    ThreadIndexInGroup = 29,
    Pointer = 30,
    GeometryInstanceID = 31,
    CycleCounter = 33,
    PatchOutput = 34, // patch constants that the hull shader's program writes
    Carried36 = 36,   // accepted in instructions, without a meaning to the compiler
    CoverageMask = 37,
    StencilReference = 38,
    StageValue = 39,  // a constant that the compiler knows for the stage
    PairedValue = 40, // hands values between the two kernels of a paired pixel shader
};

enum class SHADER_CHANNEL : uint32_t
{
    X = 0,
    Y = 1,
    Z = 2,
    W = 3,
};
constexpr uint32_t kChannelCount = 4;

// Relation of two values, as opcodes with a comparison need it.
enum class ILComparison : uint32_t
{
    None = 0,
    Greater = 1,
    Equal = 2,
    GreaterEqual = 3,
    Less = 4,
    NotEqual = 5,
    LessEqual = 6,
};

// When a condition held in one value counts as met.
enum class ILTest : uint32_t
{
    None = 0,
    Zero = 1,
    NonZero = 2,
};

// How large the number in an operand's register is. Graphics programs only say how precise a float has to be
// there, and chips that save nothing by it ignore that. Kernels of OpenCL have halves and short integers: who
// reads one says the same as who wrote it, also where ways meet that left different numbers in a register.
// Operations on halves and those on integers then see each other's bits.
//
// FloatToHalf rounds, and so does the way to memory or to an operation on integers that takes the bits of a
// half. Until then other results may have more digits than a half, and lie beyond its range: always on FamA
// and FamB, now and then on FamC and FamD. Constants of operations on floats are whole floats, also where the
// client put them into a register or buffer: with Bits16, too, 0x4000 isn't 2.0, but nearly 0. Integers may
// be written with their sign or as their bits: with Bits16, 65533 and -3 are the same number.
//
// What lies above a short integer in its register is no part of it. Only StoreRaw and StoreStructured store
// the whole register, and copies without a type hand it on: Move, ConditionalMove, CompareSelectInt and its
// like, SwapConditional and PackComponents. MoveInt and MoveUInt make a larger integer of a short one.
// Indices and places in memory have no sign there: an offset is added to a number from 0 to 65535, or 255.
// Numbers that MemoryAtomicAdd adds have one, those of AtomicAdd and AtomicReturnAdd have none.
enum class ILPrecision : uint32_t
{
    Full = 0,
    Bits16 = 1, // a half, or an integer of that size
    Bits8 = 2,  // an integer
};

enum class SHADER_RESOURCE_TYPE : uint32_t
{
    Undeclared = 0,
    Buffer = 1,
    Texture1D = 2,
    Texture1DArray = 3,
    Texture2D = 4, // multisampled ones too
    Texture2DArray = 5,
    Texture3D = 6,
    TextureCube = 7,
    TextureCubeArray = 8,
    Carried9 = 9,
    Texture2DAlternate = 10, // sized like Texture2D
};

// Revision of the input language that a program is written in; up to V4, a later one allows all
// that the earlier ones do.
enum class SHADER_VERSION_TYPE : uint32_t
{
    V0 = 0, // straight-line programs: no flow control, predicates or constant buffers
    V1 = 1,
    V2 = 2, // adds UAVs, shared memory and thread identifiers
    V3 = 3, // adds tessellation and instance identifiers
    V4 = 4, // adds pointers into memory that is only known at run time
    V5 = 5, // for Direct3D 12: operands name a range and a place in it. Programs of builders end with V4
    V6 = 6, // known by name only: no program of it compiles
};

// What a source of ILOpcode::Printf is. The records of a print buffer say so in front of each value, see
// output_opencl.h.
enum class ILPrinted : uint32_t
{
    None = 0,
    Dword1 = 1, // numbers of 32 bits, which the runtime tells apart as it likes
    Dword2 = 2,
    Format = 3, // the number of the format, in source 0
    Dword4 = 4,
    Text = 5,    // the number of a text
    Pair6 = 6,   // numbers of 64 bits, in channels x and y
    Pointer = 7, // recorded as Pair6
    Pair8 = 8,
};

// Which value feeds each of an operand's four channels: two bits a channel, x lowest.
struct SShaderSwizzle
{
    enum Value : uint8_t
    {
        XXXX = 0x00,
        YYYY = 0x55,
        ZZZZ = 0xAA,
        WWWW = 0xFF,
        XYZW = 0xE4, // every channel feeds itself
    };

    uint8_t value;

    constexpr SShaderSwizzle(uint32_t bits = XYZW) : value(static_cast<uint8_t>(bits)) {}
    static constexpr SShaderSwizzle Of(uint32_t x, uint32_t y, uint32_t z, uint32_t w)
    {
        return x | y << 2 | z << 4 | w << 6;
    }
    static constexpr SShaderSwizzle Replicate(uint32_t channel)
    {
        return Of(channel, channel, channel, channel);
    }

    constexpr uint32_t operator[](uint32_t channel) const { return value >> 2 * channel & 3; }
    constexpr bool IsReplicate() const { return value == Replicate(value & 3).value; }
    constexpr operator uint8_t() const { return value; }
};
static_assert(sizeof(SShaderSwizzle) == 1);

// Which channels a destination writes: bit c stands for SHADER_CHANNEL c.
struct SShaderWriteMask
{
    enum Value : uint8_t
    {
        None = 0,
        X = 1,
        Y = 2,
        Z = 4,
        W = 8,
        XY = 3,
        XYZ = 7,
        XYZW = 15,
    };

    uint8_t value;

    constexpr SShaderWriteMask(uint32_t bits = XYZW) : value(bits & XYZW) {}

    constexpr bool operator[](uint32_t channel) const { return (value >> channel & 1) != 0; }
    constexpr operator uint8_t() const { return value; }
};
static_assert(sizeof(SShaderWriteMask) == 1);

// Bits of SShaderOpcodeToken::scope.
struct ILScope
{
    enum Value : uint32_t
    {
        // What ILOpcode::Synchronise waits for.
        ThreadsInGroup = 1,
        SharedMemory = 2,
        GroupUAVMemory = 4,
        GlobalUAVMemory = 8,
        Fence = 32,
        // On accesses to a UAV: pixels at one position take turns.
        Ordered = 16,
    };
};

// First token of an instruction.
struct SShaderOpcodeToken
{
    ILOpcode opcode : 10 = ILOpcode::None;
    ILComparison comparison : 3 = ILComparison::None;
    ILTest test : 2 = ILTest::None;
    bool partialPrecision : 1 = false;
    bool hasPredicate : 1 = false; // only some channels run: CShaderInstruction::GetPredicateRegister
    bool carried17 : 1 = false;
    uint32_t scope : 6 = 0;
    bool hasResourceType : 1 = false;      // CShaderInstruction::GetResourceType is set
    bool precise : 1 = false;              // no rewrite may change the result's rounding
    bool returnsMappingStatus : 1 = false; // a further destination tells whether the memory is mapped
    uint32_t reserved : 5 = 0;

    constexpr SShaderOpcodeToken() = default;
    constexpr SShaderOpcodeToken(ILOpcode operation) : opcode(operation) {}
    static constexpr SShaderOpcodeToken FromBits(uint32_t bits)
    {
        return std::bit_cast<SShaderOpcodeToken>(bits);
    }
    constexpr uint32_t Bits() const { return std::bit_cast<uint32_t>(*this); }
    friend constexpr bool operator==(const SShaderOpcodeToken& a, const SShaderOpcodeToken& b)
    {
        return a.Bits() == b.Bits();
    }
};
static_assert(sizeof(SShaderOpcodeToken) == 4);

// A register that an instruction reads. Predicates, and the registers that address other
// operands ("indirect" the register within its kind, "access" the array element, buffer, vertex
// or control point before it), are tokens of the same form.
struct alignas(8) SShaderSourceRegisterToken
{
    uint32_t number = 0;
    ILRegister kind : 6 = ILRegister::None;
    uint32_t swizzle : 8 = SShaderSwizzle::XYZW;
    bool negate : 1 = false; // applied after absolute
    bool absolute : 1 = false;
    bool hasAddressOffsets : 1 = false; // the instruction's offsets U, V, W move this coordinate
    bool hasIndirect : 1 = false;
    bool hasIndirectOffset : 1 = false; // an offset is present: the element of a constant buffer or an array
    bool hasAccess : 1 = false;
    bool hasAccessOffset : 1 = false;
    ILPrecision precision : 2 = ILPrecision::Full;
    bool nonUniformIndex : 1 = false; // lanes may disagree about the addressed resource
    uint32_t reserved : 8 = 0;

    constexpr SShaderSourceRegisterToken() = default;
    constexpr SShaderSourceRegisterToken(ILRegister kind, uint32_t number, SShaderSwizzle swizzle = {})
        : number(number), kind(kind), swizzle(swizzle)
    {
    }
    static constexpr SShaderSourceRegisterToken FromBits(uint64_t bits)
    {
        return std::bit_cast<SShaderSourceRegisterToken>(bits);
    }
    constexpr uint64_t Bits() const { return std::bit_cast<uint64_t>(*this); }
    friend constexpr bool operator==(const SShaderSourceRegisterToken& a, const SShaderSourceRegisterToken& b)
    {
        return a.Bits() == b.Bits();
    }

    constexpr SShaderSwizzle Swizzle() const { return swizzle; }
    // The value that feeds a channel.
    constexpr uint32_t Selector(uint32_t channel) const { return Swizzle()[channel]; }
};
static_assert(sizeof(SShaderSourceRegisterToken) == 8);

// A register that an instruction writes.
struct alignas(8) SShaderDestinationRegisterToken
{
    uint32_t number = 0;
    ILRegister kind : 6 = ILRegister::None;
    uint32_t writeMask : 4 = SShaderWriteMask::XYZW;
    // Floats are clamped to 0..1, sums, differences and conversions of integers to what their type holds:
    // AddInt8 makes 127 of 100 + 100. FamA and FamB lack AddUInt64: AddInt64 does, but clamps to signed ones.
    // SubtractUInt may do so, too, except in pixel and compute shaders.
    bool saturate : 1 = false;
    bool hasIndirect : 1 = false;
    bool hasIndirectOffset : 1 = false;
    ILPrecision precision : 2 = ILPrecision::Full;
    bool storesPrecision : 1 = false; // the register itself holds values of that precision
    bool nonUniformIndex : 1 = false; // lanes may disagree about the addressed resource
    uint32_t reserved : 15 = 0;

    constexpr SShaderDestinationRegisterToken() = default;
    constexpr SShaderDestinationRegisterToken(ILRegister kind, uint32_t number,
                                              SShaderWriteMask writeMask = {})
        : number(number), kind(kind), writeMask(writeMask)
    {
    }
    static constexpr SShaderDestinationRegisterToken FromBits(uint64_t bits)
    {
        return std::bit_cast<SShaderDestinationRegisterToken>(bits);
    }
    constexpr uint64_t Bits() const { return std::bit_cast<uint64_t>(*this); }
    friend constexpr bool operator==(const SShaderDestinationRegisterToken& a,
                                     const SShaderDestinationRegisterToken& b)
    {
        return a.Bits() == b.Bits();
    }

    constexpr SShaderWriteMask WriteMask() const { return writeMask; }
    constexpr bool Writes(uint32_t channel) const { return WriteMask()[channel]; }
};
static_assert(sizeof(SShaderDestinationRegisterToken) == 8);

// What a new token holds. The same values as the default constructors give, for clients that
// fill tokens of their own.
OXA_EXPORT extern const SShaderOpcodeToken g_cInitShaderOpcodeToken;
OXA_EXPORT extern const SShaderSourceRegisterToken g_cInitShaderSourceRegisterToken;
OXA_EXPORT extern const SShaderDestinationRegisterToken g_cInitShaderDestinationRegisterToken;
OXA_EXPORT extern const SShaderSwizzle g_cInitShaderSwizzle;
OXA_EXPORT extern const SShaderWriteMask g_cInitShaderWriteMask;
OXA_EXPORT extern const SShaderWriteMask g_cShaderWriteMask[kChannelCount]; // one channel each

OXA_EXPORT SShaderOpcodeToken getInitShaderOpcodeToken();
OXA_EXPORT SShaderSourceRegisterToken getInitShaderSourceRegisterToken();
OXA_EXPORT SShaderDestinationRegisterToken getInitShaderDestinationRegisterToken();
OXA_EXPORT SShaderSwizzle getInitShaderSwizzle();
OXA_EXPORT SShaderWriteMask getInitShaderWriteMask();
OXA_EXPORT const SShaderWriteMask (&getShaderWriteMask())[kChannelCount];

} // namespace OXA
