// Copies of whole registers, and values that all channels share.
#include "ir/classes/alu/transfer/emitters.h"

namespace OXA {

// Emits native moves for values copied register by register, shared by channels, or derived from a
// channel's number. EmitRegisterMove picks between a single move, a 64-bit move in parts, and
// CopyRegisters, which splits a run of registers into several moves. CopyRegisters takes its
// operands from Destination(0) and Source(0) of the context's instruction, so
// EmitRegisterArrayReplace can use it to bring over an array before changing an element. An
// emitter stops where Require returns false for a width it has no form for.
void CopyRegisters(EmitContext& code, uint32_t registers)
{
    const uint32_t channelsInRegister = code.emitter.GetExecutionWidth();
    // A move covers as many registers as the instruction's width fills, and one register if the
    // width is smaller than that.
    const uint32_t step = std::max(code.ir.width / channelsInRegister, 1u);
    const uint32_t steps = (registers + step - 1) / step;
    // Where source and destination overlap, nothing may be overwritten before it is copied.
    const bool isUpward = code.ir.Destination(0).reg < code.ir.Source(0).reg;
    for (uint32_t i = 0; i < steps; ++i) {
        // For 5 registers at width 16 with 8 channels in each, step is 2 and steps is 3. Upward
        // the blocks start at 0, 2, 4, downward at 4, 2, 0; the block at 4 is cut to one register.
        const uint32_t first = (isUpward ? i : steps - 1 - i) * step;
        const uint32_t count = std::min(step, registers - first);
        code.Op(NativeOpcode::Move, NativeType::U32, count * channelsInRegister)
            .Dst(code.Destination(0, first).Plain())
            .Src(code.Source(0, first));
    }
}

void EmitRegisterMove(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t from = ir.Source(0).reg;
    const uint32_t to = ir.Destination(0).reg;
    if (from == to)
        return;
    // One element, or a packed value, may lie in fewer registers than the other side takes.
    const uint32_t registers = std::max(ir.Source(0).span, ir.Destination(0).span);
    const uint32_t channelsInRegister = code.emitter.GetExecutionWidth();
    const uint32_t channels = channelsInRegister * registers;
    const bool isPackedHalf = ir.Destination(0).halfStride && registers == 1 && ir.width >= 8;
    if (ir.width == channels || isPackedHalf) {
        code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(0);
        return;
    }
    // A 64-bit value takes two dwords for each channel: width 8 over 2 registers of 8 makes 16.
    // The parts go in the order that keeps an overlapping source intact.
    if (ir.IsWideData() && 2 * ir.width == channels) {
        code.ForEachWidePart([&] { code.Op(NativeOpcode::Move, NativeType::F64).Dst(0).Src(0); },
                             to < from ? EmitContext::Order::LowerFirst : EmitContext::Order::UpperFirst);
        return;
    }

    // Several values side by side.
    if (code.Require(ir.width == 4 || ir.width == 8 || ir.width == 16))
        CopyRegisters(code, registers);
}

void EmitChannelIndex(EmitContext& code, const CIRTransfer& ir)
{
    if (!code.Require(8u * ir.Destination(0).span == ir.width))
        return;
    const NativeOperand lower = code.Destination(0).Plain();
    code.ForEachHalf([&](uint32_t half) {
        const NativeOperand index = code.Destination(0).Plain();
        // The lower half may only be read again when it was written on all channels.
        const bool continuesLower = half == 1 && ir.noMask;
        // The first move also writes the lower four channels, so the narrower one has to follow it
        // to set those.
        if (!continuesLower) {
            // A dword takes two of the eight elements.
            code.Op(NativeOpcode::Move, NativeType::U32)
                .Dst(index)
                .Src(Immediate(0x77665544).As(ImmediateType::PackedS4));
            code.Op(NativeOpcode::Move, NativeType::U32, 4)
                .Dst(index)
                .Src(Immediate(0x33221100).As(ImmediateType::PackedS4));
        }
        // The number counts within sixteen channels: an odd group of eight starts at 8, and so
        // does the second half of a wider instruction.
        if (half == 1 || ir.channelGroup % 2 == 1)
            code.Op(NativeOpcode::Add, NativeType::U32)
                .Dst(index)
                .Src(continuesLower ? lower : index)
                .Src(Immediate(8));
    });
}

void EmitBroadcastElement(EmitContext& code, const CIRTransfer& ir)
{
    if (!code.Require(ir.width == 8 || ir.width == 16))
        return;
    const Generation generation = code.emitter.GetGeneration();
    const IRDataType type = ir.Destination(0).type;
    const bool isWide = Is64Bit(type);
    NativeType copied = NativeType::U32;
    if (isWide)
        copied = generation <= Generation::FamB ? NativeType::F64 : NativeType::U64;
    else if (type == IRDataType::F16)
        copied = NativeType::F16;
    const auto copy = [&] {
        NativeOperand value = code.Source(0);
        value.isScalar = true;
        code.Op(NativeOpcode::Move, copied).Dst(0).Src(value);
    };
    // Before FamD a 64-bit copy is split into parts, also on FamC, where the type is already U64.
    if (isWide && generation < Generation::FamD)
        code.ForEachWidePart(copy);
    else
        copy();
}

void EmitBroadcastQuad(EmitContext& code, const CIRTransfer& ir)
{
    // With a row step of 0, channels 4 to 7 read the same four elements as channels 0 to 3.
    if (code.Require(ir.width == 8))
        code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(code.Source(0).Rows(0, 4, 1));
}

} // namespace OXA
