// Elements of a run of registers. An immediate index counts elements, one in a register counts bytes.
#include "ir/classes/alu/indirect_read.h"
#include "ir/classes/alu/transfer/emitters.h"

namespace OXA {
namespace {

// Reads and writes single elements of arrays that lie in consecutive registers, and reads one
// channel of a value. With an immediate index the register is known here, so one direct move is
// enough. With an index in a register, byte addresses go into the address register first and the
// moves then go through Indirect. Array accesses start from the first register's byte address plus
// arrayOffset. EmitRegisterArrayReplace makes a changed copy of an array, while
// EmitRegisterArrayWrite stores into the array itself.
constexpr uint32_t kRegisterBytes = 32;
// An indirect operand adds no more to its address.
constexpr uint32_t kLargestOffset = 511;

NativeType ElementType(const CIRTransfer& ir)
{
    return ir.access.elementBytes == 1   ? NativeType::U8
           : ir.access.elementBytes == 2 ? NativeType::U16
                                         : NativeType::U32;
}

// Registers from the first of an array to the element at an immediate index.
uint32_t RegistersTo(const CIRTransfer& ir, const SIRSource& index)
{
    // An element takes one register for every 8 channels. At width 16, with arrayOffset 64 and
    // index 3, this gives 2 + 3 * 2 = 8 registers.
    return ir.access.arrayOffset / kRegisterBytes + index.Immediate() * std::max(ir.width / 8, 1);
}

uint32_t AddressOf(EmitContext& code, const CIRTransfer& ir, uint32_t array)
{
    return ByteAddress(code.Register(ir.Source(array).reg)) + ir.access.arrayOffset;
}

} // namespace

void EmitRegisterArrayRead(EmitContext& code, const CIRTransfer& ir)
{
    const NativeType type = ElementType(ir);
    const SIRSource& index = ir.Source(0);
    if (index.isImmediate) {
        const NativeOperand element = code.Source(1, RegistersTo(ir, index)).Plain();
        // The source has the element's type and the destination is a dword, so a byte or word
        // arrives with zeros above it.
        code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(element.As(type));
        return;
    }
    ReadPerChannel(code, type, AddressOf(code, ir, 1), 0);
}

// Each channel has a place of its own, so they write one after the other. The disabled ones write to the
// destination, which nothing reads.
void EmitRegisterArrayWrite(EmitContext& code, const CIRTransfer& ir)
{
    if (!code.Require(ir.width == 8))
        return;
    // All eight addresses must point to the destination before LoadAddresses puts in those of the
    // enabled channels; in the other order it would undo them.
    code.SetUp(NativeOpcode::Move, NativeType::U16, 8)
        .Dst(code.Address())
        .Src(Immediate(ByteAddress(code.Destination(0))));
    LoadAddresses(code, AddressOf(code, ir, 0), 1);
    const NativeOperand value = code.Source(2).Plain();
    // The moves go by rising channel, so where two channels have the same index, the higher one's
    // value remains.
    for (uint32_t channel = 0; channel < 8; ++channel)
        code.SetUp(NativeOpcode::Move, ElementType(ir), 1)
            .Dst(Indirect(channel))
            .Src(value.isScalar ? value : value.At(channel));
}

// Moves for one channel each. They add the channel's place to the address, which is that of the element.
void WriteMaskedElements(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t first = ByteAddress(code.Register(ir.Destination(0).reg)) + ir.access.arrayOffset;
    code.Op(NativeOpcode::Add, NativeType::U16).Dst(code.Address()).Src(1).Src(Immediate(first));
    const NativeOperand value = code.Source(2).Plain();
    // Each move goes through its own channel's address and its mask has that channel's bit alone:
    // group 1, channel 3 gives bit 11. From channel 8 on, the value comes from the next register.
    for (uint32_t channel = 0; channel < ir.width; ++channel)
        code.Op(NativeOpcode::MaskedMove, NativeType::U32)
            .Dst(Indirect(channel))
            .Src(value.isScalar ? value : value.Next(channel / 8).Element(channel % 8))
            .Src(Immediate(1u << (8 * ir.channelGroup + channel) % 32));
}

void EmitRegisterArrayReplace(EmitContext& code, const CIRTransfer& ir)
{
    const SIRSource& index = ir.Source(1);
    const bool hasMaskedMoves = ir.home.generation >= Generation::FamC;
    if (!code.Require(index.isImmediate || (hasMaskedMoves && ir.width <= 16)))
        return;
    // The other elements must keep their old values, so the whole array is copied before one is
    // replaced. If GetTiedSource's wish was met, both registers are the same and no copy is
    // needed.
    if (ir.Destination(0).reg != ir.Source(0).reg)
        CopyRegisters(code, ir.Destination(0).span);
    if (index.isImmediate)
        code.Op(NativeOpcode::Move, NativeType::U32).Dst(code.Destination(0, RegistersTo(ir, index))).Src(2);
    else
        WriteMaskedElements(code, ir);
}

void EmitChannelRead(EmitContext& code, const CIRTransfer& ir)
{
    const auto step = [&code](NativeOpcode opcode) { return code.SetUp(opcode, NativeType::U32, 1); };
    const NativeOperand result = code.Destination(0).Plain();
    const SIRSource& value = ir.Source(0);
    const uint32_t component = SwizzleComponent(value.swizzle, 0);
    // All channels share one element here, so the channel's number is not looked at.
    if (value.elementSelected || value.quadReplicated) {
        const uint32_t further = value.quadReplicated ? component : 0;
        step(NativeOpcode::Move).Dst(result).Src(code.Source(0).Plain().Element(further));
        return;
    }

    uint32_t first = value.reg;
    // One address has to reach all 32 channels, so the halves must be adjacent. If the second is
    // not two registers after the first, both are gathered in Destination(1).
    if (ir.width == 32 && ir.Source(1).reg != value.reg + 2) {
        first = ir.Destination(1).reg;
        for (uint32_t half = 0; half < 2; ++half)
            code.SetUp(NativeOpcode::Move, NativeType::U32, 16)
                .Dst(code.Destination(1, 2 * half).Plain())
                .Src(code.Source(half).Plain());
    }
    const uint32_t offset = ByteAddress(code.Register(first)) + 4 * component;
    const NativeOperand address = code.Address(2).As(NativeType::U16);
    // An offset of 480 stays in the indirect operand; 512 is added to the address instead, and the
    // operand's offset becomes 0.
    const bool isFar = offset > kLargestOffset;
    step(NativeOpcode::ShiftLeft)
        .Dst(address)
        .Src(code.Source(ir.GetRegularSourceCount() - 1).Plain().Element(0))
        .Src(Immediate(2));
    if (isFar)
        step(NativeOpcode::Add).Dst(address).Src(address).Src(Immediate(offset));
    step(NativeOpcode::Move).Dst(result).Src(Indirect(2, isFar ? 0 : offset));
}

} // namespace OXA
