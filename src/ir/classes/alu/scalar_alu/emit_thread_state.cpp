// What belongs to the thread: its headers with the masks in them, and registers that the hardware keeps.
#include "ir/classes/alu/header_mask.h"
#include "ir/classes/alu/scalar_alu/emitters.h"
#include "ir/classes/alu/scalar_alu/scalar_alu.h"

namespace OXA {
namespace {

using enum NativeOpcode;
using enum NativeType;

// The immediate tells which register, or which dword of it.
template <class Place>
void ReadNumbered(EmitContext& code, Place place)
{
    const SIRSource& number = code.ir.Source(0);
    if (code.Require(number.isImmediate))
        code.Op(Move, U32).Dst(0).Src(place(number.Immediate()));
}

} // namespace

// Thread t of a group has 2^n KB of scratch memory behind those of the threads before it. The header was made
// for n + 1 of them, and both keep other bits below that.
void EmitScratchHeader(EmitContext& code, const AluEmission&)
{
    constexpr uint32_t kLogOfKilobyte = 10;
    const NativeOperand old = code.Source(0).Plain(), result = code.Destination(0).Plain();
    const NativeOperand start = result.Element(5), size = result.Element(3), step = result.Element(7);
    const auto compute = [&](NativeOpcode opcode, const NativeOperand& to, const NativeOperand& a,
                             const NativeOperand& b) { code.SetUp(opcode, U32, 1).Dst(to).Src(a).Src(b); };
    CopyHeader(code, 0);
    compute(And, size, old.Element(3), Immediate(0xF));
    code.SetUp(Move, U32, 1).Dst(step).Src(Immediate(1 << kLogOfKilobyte));
    compute(ShiftLeft, step, step, size);
    compute(Add, size, size, Immediate(1));
    compute(ShiftLeft, size, size, Immediate(kLogOfKilobyte));
    compute(Add, step, step, -size);
    compute(And, size, old.Element(5), Immediate(0xFF));
    compute(Multiply, step, step, size);
    compute(Add, start, start, step);
    for (const uint32_t dword : {3, 7})
        code.SetUp(Move, U32, 1).Dst(result.At(dword)).Src(old.Element(dword));
}

// Where each two by two pixels lie in tiled memory. The low bits of their coordinates take turns there, and
// the pitch counts from one row of tiles to the next.
void EmitTiledOffset(EmitContext& code, const AluEmission&)
{
    struct Bits
    {
        uint8_t coordinate;
        uint16_t mask;
        uint8_t shift;
    };
    constexpr uint8_t kX = 0, kY = 1;
    constexpr Bits kBits[] = {{kX, 0x1, 0}, {kX, 0x2, 1}, {kX, 0x4, 2}, {kX, 0xFFF8, 6},
                              {kY, 0x1, 1}, {kY, 0x2, 2}, {kY, 0x3C, 3}};
    constexpr uint32_t kRowsOfTiles = 0xFFC0, kFirstCoordinates = 2, kNoOffset = 1;

    const uint32_t quads = code.Width() / 4;
    const NativeOperand pixels = code.Source(1), result = code.Destination(0).Plain();
    const NativeOperand offsets = code.Destination(1).Plain(), part = code.Destination(2).Plain();
    const auto compute = [&](NativeOpcode opcode, const NativeOperand& to, const NativeOperand& a,
                             const NativeOperand& b) {
        code.SetUp(opcode, U32, quads).Dst(to).Src(a).Src(b);
    };
    const auto coordinate = [&](uint32_t which) { return PartOf(pixels.At(kFirstCoordinates), U16, which); };

    compute(And, part, coordinate(kY), Immediate(kRowsOfTiles));
    compute(Multiply, offsets, code.Source(0).Element(0), part.As(U16));
    for (const Bits& bits : kBits) {
        compute(And, part, coordinate(bits.coordinate), Immediate(bits.mask));
        if (bits.shift != 0)
            compute(ShiftLeft, part, part, Immediate(bits.shift));
        compute(Add, offsets, offsets, part);
    }
    if (As<CIRScalarAlu>(code.ir).details.swizzlesAddress) {
        compute(And, part, offsets, Immediate(1 << 9));
        compute(ShiftRight, part, part, Immediate(3));
        compute(Xor, offsets, offsets, part);
    }

    // Only where one of the four is covered.
    const uint32_t flag = code.ir.ExtraDestination(0).reg;
    for (uint32_t quad = 0; quad < quads; ++quad)
        code.SetUp(And, U32, 1).Dst(part.At(quad)).Src(MaskWord(pixels)).Src(Immediate(0xF << 4 * quad));
    code.SetUp(Compare, U32, quads)
        .Condition(ConditionModifier::NotEqual, flag)
        .Dst(code.Null())
        .Src(part)
        .Src(Immediate(0));
    code.SetUp(Move, U32, 8).Dst(result).Src(Immediate(kNoOffset));
    code.SetUp(Move, U32, quads).If(flag).Dst(result).Src(offsets);
}

void EmitReadLowNineBits(EmitContext& code, const AluEmission&)
{
    code.Op(And, U32).Dst(0).Src(code.Source(0).Element(0)).Src(Immediate(0x1FF));
}

void EmitReadStateField(EmitContext& code, const AluEmission&)
{
    code.Op(And, U32).Dst(0).Src(code.Architecture(ArchitectureRegister::State).Element(0)).Src(0);
}

void EmitReadFixedRegister(EmitContext& code, const AluEmission&)
{
    const PackedFormat format{code.ir.Source(0).packing, code.ir.Source(0).halfStride};
    ReadNumbered(code, [&](uint32_t reg) { return GeneralRegister(reg).InLanes().In(format); });
}

void EmitReadFlagRegister(EmitContext& code, const AluEmission&)
{
    ReadNumbered(code, [&](uint32_t flag) { return code.Flag(flag); });
}

void EmitReadControlRegister(EmitContext& code, const AluEmission&)
{
    ReadNumbered(code, [&](uint32_t dword) {
        return code.Architecture(ArchitectureRegister::Control).Element(dword);
    });
}

} // namespace OXA
