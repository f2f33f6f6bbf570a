/*
 * Describes the shape of Direct3D 9 shader instructions in one constant table and finds the row
 * that fits an opcode and a model. The reader takes from a row how many parameters and words
 * follow the opcode, and the row also names the operation it becomes where a single one will do.
 * An opcode whose form differs between models has several neighbouring rows, whose sets of models
 * don't overlap, so at most one of them fits. Rows have to stay in the order of their opcodes,
 * since the lookup is a binary search; the assertion behind the table stops the build otherwise.
 */
#include "frontend/d3d9/opcodes.h"

#include <algorithm>
#include <iterator>

namespace OXA::Tokens {
namespace {

using enum Opcode;
using IL = ILOpcode;

constexpr Models kVertex = Vs1 | Vs2 | Vs3;
// Ps14 has a bit of its own because some opcodes change shape there: Tex and TexCoord have no
// source in Ps1 but one in Ps14.
constexpr Models kPs1x = Ps1 | Ps14;
constexpr Models kPixelSince2 = Ps2 | Ps3;
// Leaves out Vs1 as well as both early pixel sets. Loop and EndLoop can't use it, as their rows
// leave out Ps2.
constexpr Models kSince2 = Vs2 | Vs3 | kPixelSince2;
constexpr Models kPixel = kPs1x | kPixelSince2;
constexpr Models kAll = kVertex | kPixel;
// For operations that work on the magnitude of their first source. Abs depends on it entirely: its
// translation is a plain Move, so without this flag it would only copy.
constexpr auto kAbsolute = OpcodeInfo::First::Absolute;

// Models, destinations, sources, words behind them, translation. Sources that the translation doesn't take
// are there for older hardware.
// clang-format off
constexpr OpcodeInfo kInfos[] = {
    {Nop,          kAll},
    {Mov,          kVertex, 1, 1}, // also into the address register
    {Mov,          kPixel, 1, 1, 0, IL::Move},
    {Add,          kAll, 1, 2, 0, IL::AddFloat},
    {Sub,          kAll, 1, 2},
    {Mad,          kAll, 1, 3, 0, IL::MultiplyAddFloat},
    {Mul,          kAll, 1, 2, 0, IL::MultiplyFloat},
    {Rcp,          kVertex | kPixelSince2, 1, 1, 0, IL::ReciprocalFloat},
    {Rsq,          kVertex | kPixelSince2, 1, 1, 0, IL::ReciprocalSquareRootFloat, kAbsolute},
    {Dp3,          kAll, 1, 2, 0, IL::Dot3},
    {Dp4,          kAll, 1, 2, 0, IL::Dot4},
    {Min,          kVertex | kPixelSince2, 1, 2, 0, IL::MinimumFloat},
    {Max,          kVertex | kPixelSince2, 1, 2, 0, IL::MaximumFloat},
    {Slt,          kVertex, 1, 2},
    {Sge,          kVertex, 1, 2},
    {Exp,          kVertex | kPixelSince2, 1, 1, 0, IL::ExponentBase2},
    {Log,          kVertex | kPixelSince2, 1, 1, 0, IL::LogarithmBase2, kAbsolute},
    {Lit,          kVertex, 1, 1},
    {Dst,          kVertex, 1, 2},
    {Lrp,          kPs1x | kSince2, 1, 3, 0, IL::Lerp},
    {Frc,          kVertex | kPixelSince2, 1, 1, 0, IL::Fraction},
    {M4x4,         kVertex | kPixelSince2, 1, 2},
    {M4x3,         kVertex | kPixelSince2, 1, 2},
    {M3x4,         kVertex | kPixelSince2, 1, 2},
    {M3x3,         kVertex | kPixelSince2, 1, 2},
    {M3x2,         kVertex | kPixelSince2, 1, 2},
    {Call,         kSince2, 0, 1},
    {CallNz,       kSince2, 0, 2},
    {Loop,         Vs2 | Vs3 | Ps3, 0, 2},
    {Ret,          kSince2},
    {EndLoop,      Vs2 | Vs3 | Ps3},
    {Label,        kSince2, 0, 1},
    {Dcl,          kVertex | kPixelSince2, 0, 0, 2},
    {Pow,          kSince2, 1, 2, 0, IL::Power, kAbsolute},
    {Crs,          kSince2, 1, 2, 0, IL::CrossProduct},
    {Sgn,          kSince2, 1, 3, 0, IL::SignFloat},
    {Abs,          kSince2, 1, 1, 0, IL::Move, kAbsolute},
    {Nrm,          kSince2, 1, 1},
    {SinCos,       Vs2 | Ps2, 1, 3, 0, IL::SineCosineLegacy},
    {SinCos,       Vs3 | Ps3, 1, 1, 0, IL::SineCosineLegacy},
    {Rep,          kSince2, 0, 1},
    {EndRep,       kSince2},
    {If,           kSince2, 0, 1},
    {IfC,          kSince2, 0, 2, 0, IL::IfCompareFloat},
    {Else,         kSince2, 0, 0, 0, IL::Else},
    {EndIf,        kSince2, 0, 0, 0, IL::EndIf},
    {Break,        kSince2, 0, 0, 0, IL::Break},
    {BreakC,       kSince2, 0, 2, 0, IL::BreakCompareFloat},
    {MovA,         Vs2 | Vs3, 1, 1},
    {DefB,         kSince2, 0, 0, 2},
    {DefI,         kSince2, 0, 0, 5},
    {TexCoord,     Ps1, 1, 0},
    {TexCoord,     Ps14, 1, 1},
    {TexKill,      kPixel, 1, 0},
    {Tex,          Ps1, 1, 0},
    {Tex,          Ps14, 1, 1},
    {Tex,          kPixelSince2, 1, 2},
    {TexBem,       Ps1, 1, 1},
    {TexBemL,      Ps1, 1, 1},
    {TexReg2Ar,    Ps1, 1, 1},
    {TexReg2Gb,    Ps1, 1, 1},
    {TexM3x2Pad,   Ps1, 1, 1},
    {TexM3x2Tex,   Ps1, 1, 1},
    {TexM3x3Pad,   Ps1, 1, 1},
    {TexM3x3Tex,   Ps1, 1, 1},
    {TexM3x3Spec,  Ps1, 1, 2},
    {TexM3x3VSpec, Ps1, 1, 1},
    {ExpP,         Vs1, 1, 1},
    {ExpP,         Vs2 | Vs3, 1, 1, 0, IL::ExponentBase2},
    {LogP,         Vs1, 1, 1},
    {LogP,         Vs2 | Vs3, 1, 1, 0, IL::LogarithmBase2, kAbsolute},
    {Cnd,          kPs1x, 1, 3},
    {Def,          kAll, 0, 0, 5},
    {TexReg2Rgb,   Ps1, 1, 1},
    {TexDp3Tex,    Ps1, 1, 1},
    {TexM3x2Depth, Ps1, 1, 1},
    {TexDp3,       Ps1, 1, 1},
    {TexM3x3,      Ps1, 1, 1},
    {TexDepth,     Ps14, 1, 0},
    {Cmp,          kPixel, 1, 3},
    {Bem,          Ps14, 1, 2},
    {Dp2Add,       kPixelSince2, 1, 3},
    {Dsx,          kPixelSince2, 1, 1, 0, IL::DerivativeX},
    {Dsy,          kPixelSince2, 1, 1, 0, IL::DerivativeY},
    {TexLdd,       kPixelSince2, 1, 4},
    {SetP,         kSince2, 1, 2, 0, IL::CompareFloat},
    {TexLdl,       Vs3 | Ps3, 1, 2},
    {BreakP,       kSince2, 0, 1},
    {Phase,        Ps14},
};
// clang-format on
static_assert(std::ranges::is_sorted(kInfos, {}, &OpcodeInfo::opcode));

} // namespace

// The result points into the constant table, so it stays valid for as long as the program runs and
// an Instruction can hold on to it.
const OpcodeInfo* FindOpcode(Opcode opcode, Model model)
{
    // Narrows the table to the rows of this opcode, then takes the one whose set has the model's
    // bit. SinCos for Vs3 passes over the row of Vs2 and Ps2, with three sources, and gets the
    // next one, with one source.
    for (const OpcodeInfo& info : std::ranges::equal_range(kInfos, opcode, {}, &OpcodeInfo::opcode))
        if (info.models & model)
            return &info;
    // Reached by an unknown opcode, whose range is empty, and by a known one that this model
    // lacks, such as Slt in a pixel shader. The reader can't tell the instruction's length then
    // and gives up.
    return nullptr;
}

} // namespace OXA::Tokens
