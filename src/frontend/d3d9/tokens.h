// The tokens that programs of shader models 1 to 3 are made of.
#pragma once

#include <cstdint>

namespace OXA::Tokens {

constexpr uint32_t Bits(uint32_t token, uint32_t shift, uint32_t width)
{
    return token >> shift & ((1u << width) - 1);
}

enum class Opcode : uint16_t
{
    Nop = 0,
    Mov,
    Add,
    Sub,
    Mad,
    Mul,
    Rcp,
    Rsq,
    Dp3,
    Dp4,
    Min,
    Max,
    Slt,
    Sge,
    Exp,
    Log,
    Lit,
    Dst,
    Lrp,
    Frc,
    M4x4,
    M4x3,
    M3x4,
    M3x3,
    M3x2,
    Call,
    CallNz,
    Loop,
    Ret,
    EndLoop,
    Label,
    Dcl,
    Pow,
    Crs,
    Sgn,
    Abs,
    Nrm,
    SinCos,
    Rep,
    EndRep,
    If,
    IfC,
    Else,
    EndIf,
    Break,
    BreakC,
    MovA,
    DefB,
    DefI,
    TexCoord = 64, // texcrd in model 1.4
    TexKill,
    Tex, // texld from model 1.4 on
    TexBem,
    TexBemL,
    TexReg2Ar,
    TexReg2Gb,
    TexM3x2Pad,
    TexM3x2Tex,
    TexM3x3Pad,
    TexM3x3Tex,
    TexM3x3Spec = 76,
    TexM3x3VSpec,
    ExpP,
    LogP,
    Cnd,
    Def,
    TexReg2Rgb,
    TexDp3Tex,
    TexM3x2Depth,
    TexDp3,
    TexM3x3,
    TexDepth,
    Cmp,
    Bem,
    Dp2Add,
    Dsx,
    Dsy,
    TexLdd,
    SetP,
    TexLdl,
    BreakP,
    Phase = 0xFFFD,
    Comment = 0xFFFE,
    End = 0xFFFF,
};

// Versions that have the same instructions and registers. Bits, so that a table can name several.
enum Model : uint8_t
{
    NoModel = 0,
    Vs1 = 1,
    Vs2 = 2,
    Vs3 = 4,
    Ps1 = 8, // up to 1.3, and programs made from texture stages
    Ps14 = 16,
    Ps2 = 32,
    Ps3 = 64,
};
using Models = uint8_t;

// The first token of a program.
struct Version
{
    static constexpr uint32_t kTextureStages = 0xFFFF0000;

    uint32_t token = 0;

    constexpr uint8_t Minor() const { return static_cast<uint8_t>(token); }
    constexpr uint8_t Major() const { return static_cast<uint8_t>(token >> 8); }
    constexpr bool IsPixel() const { return Bits(token, 16, 1); }
    // None for a version that doesn't exist.
    constexpr Model GetModel() const
    {
        constexpr struct
        {
            uint32_t first, last;
            Model model;
        } kModels[] = {
            {0xFFFE0100, 0xFFFE0101, Vs1}, {0xFFFE0200, 0xFFFE0201, Vs2},
            {0xFFFE0300, 0xFFFE0300, Vs3}, {kTextureStages, kTextureStages, Ps1},
            {0xFFFF0100, 0xFFFF0103, Ps1}, {0xFFFF0104, 0xFFFF0104, Ps14},
            {0xFFFF0200, 0xFFFF0201, Ps2}, {0xFFFF0300, 0xFFFF0300, Ps3},
        };
        for (const auto& row : kModels)
            if (token >= row.first && token <= row.last)
                return row.model;
        return NoModel;
    }
};

// Some numbers mean something else in vertex and pixel shaders.
enum class RegisterType : uint8_t
{
    Temporary = 0,
    Input = 1,
    Constant = 2,
    Address = 3,
    Texture = 3,
    RasterizerOutput = 4, // position, fog and point size
    ColorOutput = 5,      // of vertices
    Output = 6,           // texture coordinates before model 3
    IntegerConstant = 7,
    Color = 8, // of pixels
    Depth = 9,
    Sampler = 10,
    BoolConstant = 14,
    Loop = 15,
    Miscellaneous = 17,
    Label = 18,
    Predicate = 19,
};

// Changes to a source on the way.
enum class Modifier : uint8_t
{
    None = 0,
    Negate = 1,
    Bias = 2, // these only in models 1.x
    BiasNegate = 3,
    Sign = 4,
    SignNegate = 5,
    Complement = 6,
    Double = 7,
    DoubleNegate = 8,
    DivideByZ = 9,
    DivideByW = 10,
    Absolute = 11,
    AbsoluteNegate = 12,
    Not = 13,
};

// A register that an instruction names.
struct Parameter
{
    uint32_t token = 0;
    uint32_t address = 0; // the token of the register whose value is added to the number

    RegisterType Type() const
    {
        return static_cast<RegisterType>(Bits(token, 28, 3) | Bits(token, 11, 2) << 3);
    }
    uint32_t Number() const { return Bits(token, 0, 11); }
    bool Is(RegisterType type) const { return Type() == type; }
    bool IsRelative() const { return Bits(token, 13, 1); }
    bool HasLowPrecision() const { return Bits(token, 14, 2) == 1 || Bits(token, 14, 2) == 2; }

    // Of destinations. The shift is a power of two by which the result is multiplied.
    uint32_t Mask() const { return Bits(token, 16, 4); }
    Parameter Whole() const { return {token | 0xF0000, address}; }
    bool Saturates() const { return Bits(token, 20, 1); }
    bool IsPartiallyPrecise() const { return Bits(token, 21, 1); }
    bool IsCentroid() const { return Bits(token, 22, 1); }
    int32_t Shift() const { return static_cast<int32_t>(Bits(token, 24, 4) ^ 8) - 8; }

    // Of sources.
    uint32_t Swizzle() const { return Bits(token, 16, 8); }
    Modifier GetModifier() const { return static_cast<Modifier>(Bits(token, 24, 4)); }
};

} // namespace OXA::Tokens
