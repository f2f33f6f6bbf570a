// Bytes and words taken out of the 32 bits of each channel, and put into them.
#include "ir/classes/alu/transfer/emitters.h"

namespace OXA {
namespace {

struct Part
{
    NativeType type;
    uint32_t index;
};

// By opcode, from UnpackByteLowest on.
constexpr Part kUnpackedParts[] = {
    {NativeType::U8, 0}, {NativeType::U8, 1},  {NativeType::U8, 2},
    {NativeType::U8, 3}, {NativeType::U16, 0}, {NativeType::U16, 1},
};

} // namespace

void EmitUnpackElement(EmitContext& code, const CIRTransfer& ir)
{
    const Part part =
        kUnpackedParts[static_cast<uint32_t>(ir.opcode) - static_cast<uint32_t>(IROpcode::UnpackByteLowest)];
    code.ForEachHalf([&] {
        code.Op(NativeOpcode::Move, NativeType::U32)
            .Dst(0)
            .Src(PartOf(code.Source(0), part.type, part.index));
    });
}

// The sources are the values, then for each of them the part of it to take.
void EmitPackElements(EmitContext& code, const CIRTransfer& ir)
{
    const NativeType type = ir.opcode == IROpcode::PackBytes ? NativeType::U8 : NativeType::U16;
    const uint32_t count = ir.opcode == IROpcode::PackBytes ? 4 : 2;
    for (uint32_t part = 0; part < count; ++part) {
        const SIRSource& offset = ir.Source(count + part);
        if (!code.Require(offset.isImmediate))
            return;
        code.ForEachHalf([&] {
            // A value that is packed already has no other parts.
            const NativeOperand value = code.Source(part);
            const bool isWhole = ir.Source(part).packing == Packing::Dword;
            code.Op(NativeOpcode::Move, type)
                .Dst(PartOf(code.Destination(0), type, part))
                .Src(isWhole ? PartOf(value, type, offset.Immediate())
                             : value.As(NativeType::U32).At(offset.Immediate()));
        });
    }
}

} // namespace OXA
