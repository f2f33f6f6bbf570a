// A byte for each pixel that a shader tests and changes by itself, when the fixed functions behind it
// can't: the block is read, compared, and written back with the new bytes.
#include "ir/classes/message/surface_access.h"

#include "ir/emit/emit_flags.h"
#include "ir/emit/emit_message.h"

namespace OXA {
namespace {

// Both go to the binding that the creator names.
constexpr uint32_t kReadBlock = 0x02106E00;
constexpr uint32_t kWriteBlock = 0x04026E00;

// Of eight pixels, side by side.
NativeOperand Bytes(const NativeOperand& block, uint32_t half)
{
    return GeneralRegister(block.reg, 8 * half).As(NativeType::U8).Rows(8, 8, 1);
}

void Send(EmitContext& code, const CIRSurfaceAccess& ir, uint32_t descriptor, const MessagePayload& payload,
          const NativeOperand& answer)
{
    code.Send(MessageTarget::Surface, descriptor | ir.access.slot, payload, NativeType::U32, 8)
        .Checked()
        .NoMask()
        .Dst(answer);
}

} // namespace

// The block comes behind its header, where the write wants it.
void EmitSurfaceByteRead(EmitContext& code, const CIRSurfaceAccess& ir)
{
    const NativeOperand header = code.Destination(0).Plain();
    if (ir.Source(0).reg != ir.Destination(0).reg)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(header).Src(code.Source(0).Plain());
    Send(code, ir, kReadBlock, {header.reg, 1}, header.Next());
}

void EmitSurfaceByteCompareWrite(EmitContext& code, const CIRSurfaceAccess& ir)
{
    const uint32_t flag = ir.ExtraDestination(0).reg;
    const NativeOperand block = code.Source(0).Plain().Next();
    // Dword 1 is the mask under which bytes are compared, dword 2 the bits that change. The operand names the
    // reference among those behind them.
    NativeOperand values = code.Source(1).Plain();
    const NativeOperand reference = values.Element(0);
    values.element = 0;
    const NativeOperand mask = values.Element(1), written = values.Element(2);
    const NativeOperand bytes = code.Destination(0).Plain(), masked = code.Destination(1).Plain();
    const NativeOperand maskedReference = code.Destination(2).Plain();
    const NativeOperand message = code.Destination(3).Plain();
    const auto all = [&](NativeOpcode opcode) { return code.SetUp(opcode, NativeType::U32, ir.width); };

    for (uint32_t half = 0; half < ir.width / 8; ++half)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(bytes.Next(half)).Src(Bytes(block, half));
    all(NativeOpcode::And).Dst(masked).Src(bytes).Src(mask);
    all(NativeOpcode::And).Dst(maskedReference).Src(reference).Src(mask);
    if (ir.access.test == SurfaceAccess::ByteTest::Compare)
        ForEachCompare(code, [&](uint32_t half) {
            code.SetUp(NativeOpcode::Compare, NativeType::U32, code.Width())
                .Quarter(half)
                .Condition(ir.access.condition, flag)
                .Dst(code.Null())
                .Src(maskedReference.Next(half))
                .Src(masked.Next(half));
        });
    else
        code.SetUp(NativeOpcode::Move, NativeType::U16, 1)
            .Dst(code.Flag(flag))
            .Src(Immediate(ir.access.test == SurfaceAccess::ByteTest::Always ? 0xFFFF : 0));
    // Pixels that are not there have no say.
    const NativeOperand pixels = code.Source(2).Plain().As(NativeType::U16).Element(7);
    code.SetUp(NativeOpcode::And, NativeType::U16, 1).Dst(code.Flag(flag)).Src(code.Flag(flag)).Src(pixels);
    if (!ir.access.writesPassed)
        code.SetUp(NativeOpcode::Xor, NativeType::U16, 1)
            .Dst(code.Flag(flag))
            .Src(code.Flag(flag))
            .Src(pixels);
    all(NativeOpcode::And).If(flag).Dst(bytes).Src(written).Src(reference);

    code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(message).Src(code.Source(0).Plain());
    code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(message.Next()).Src(block);
    for (uint32_t half = 0; half < ir.width / 8; ++half)
        code.SetUp(NativeOpcode::Move, NativeType::U8, 8)
            .Dst(Bytes(message.Next(), half))
            .Src(bytes.Next(half).Rows(32, 8, 4));
    Send(code, ir, kWriteBlock, {message.reg, 2}, code.Null());
}

} // namespace OXA
