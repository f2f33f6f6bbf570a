#include "ir/classes/message/block_transfer.h"

#include "ir/emit/emit_message.h"
#include "ir/values/folding.h"

#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kRegisterBytes = 32;
constexpr uint32_t kLongestBlock = 128;
constexpr uint32_t kShortestBlock = 16;
constexpr uint32_t kLongestMessage = 15;

bool Is2D(IROpcode opcode) { return opcode == BlockRead2D || opcode == BlockWrite2D; }
bool HasAddress64(IROpcode opcode) { return opcode == BlockReadAddress64 || opcode == BlockWriteAddress64; }

// Bytes of an element in memory. In registers it may have a dword to itself.
uint32_t ElementBytes(Packing packing)
{
    return GetDataTypeSize(NarrowDataType({packing}, NativeType::U32).type, 1);
}
Packing PackingOf(IRDataType data)
{
    const uint32_t size = static_cast<uint32_t>(data) & 3;
    return size == 0 ? Packing::Byte : size == 1 ? Packing::Word : Packing::Dword;
}
PackedFormat DenseFormat(const SIROperand& value) { return {value.packing, true, true}; }

// Elements one after the other, as they lie in memory.
NativeOperand DenseElement(const NativeOperand& first, const SIROperand& value, uint32_t byte)
{
    return first.Next(byte / kRegisterBytes)
        .In(DenseFormat(value))
        .At(byte % kRegisterBytes / ElementBytes(value.packing));
}

DataPortKind PortOf(const CIRBlockTransfer& ir)
{
    if (!Is2D(ir.opcode))
        return HasAddress64(ir.opcode) ? DataPortKind::Surface : DataPortKind::Memory;
    const Generation firstWithSurface = ir.IsRead() ? Generation::FamC : Generation::FamB;
    if (ir.home.generation >= firstWithSurface)
        return DataPortKind::Surface;
    return ir.block.usesReadPort ? DataPortKind::ReadPort : DataPortKind::RenderTarget;
}

// `registers` is what the message moves behind its header, or returns.
void Send(EmitContext& code, const CIRBlockTransfer& ir, const NativeOperand& payload, uint32_t registers,
          uint32_t control, const NativeOperand& answer)
{
    const SIRSource& entry = ir.Source(ir.GetRegularSourceCount() - 2);
    const uint32_t binding = entry.isImmediate ? entry.Immediate() : 0;
    const DataPortKind port = PortOf(ir);
    const MessageShape shape{ir.IsRead() ? 1 : 1 + registers, ir.IsRead() ? registers : 0, true};
    uint32_t descriptor;
    if (ir.IsRead())
        descriptor =
            code.Descriptors().BuildReadDescriptor(shape, port,
                                                   Is2D(ir.opcode)           ? ReadMessage::Block2D
                                                   : HasAddress64(ir.opcode) ? ReadMessage::BlockAddress64
                                                                             : ReadMessage::BlockUnaligned,
                                                   control, binding);
    else
        descriptor =
            code.Descriptors().BuildWriteDescriptor(shape, port,
                                                    Is2D(ir.opcode)           ? WriteMessage::Block2D
                                                    : HasAddress64(ir.opcode) ? WriteMessage::BlockAddress64
                                                                              : WriteMessage::Block,
                                                    control, binding);

    constexpr uint32_t kLastEntry = 255;
    const MessageDescriptor message =
        entry.isImmediate
            ? MessageDescriptor(descriptor)
            : DynamicDescriptor(code, descriptor,
                                code.Source(ir.GetRegularSourceCount() - 2).Plain().Element(0), kLastEntry);
    const uint32_t channels = Is2D(ir.opcode) ? ir.width : 16;
    code.Send(code.emitter.Encoder(AccessMode::Align1).TargetOf(port), message, {payload.reg, shape.payload},
              channels == 16 ? NativeType::U16 : NativeType::U32, channels)
        .NoMask()
        .Dst(answer);
}

void PutHeader(EmitContext& code, const CIRBlockTransfer& ir, const NativeOperand& payload)
{
    const auto set = [&](uint32_t element, const NativeOperand& value, NativeType type = NativeType::U32) {
        code.SetUp(NativeOpcode::Move, type, 1).Dst(payload.At(element)).Src(value);
    };
    const auto address = [&](uint32_t i) { return code.Source(i).Plain().Element(0); };
    code.SetUp(NativeOpcode::Move, NativeType::U32, 8)
        .Dst(payload)
        .Src(code.Source(ir.GetRegularSourceCount() - 1).Plain());
    if (Is2D(ir.opcode)) {
        set(0, address(0));
        set(1, address(1));
        set(2, Immediate((ir.block.rows - 1u) << 16 | (ir.block.rowBytes - 1u)));
        set(3, Immediate(0));
    } else if (HasAddress64(ir.opcode)) {
        set(0, address(0), NativeType::U64);
    } else {
        set(2, address(0));
    }
}

// Moves the header's offset to the next block.
void Advance(EmitContext& code, const CIRBlockTransfer& ir, const NativeOperand& payload, uint32_t bytes)
{
    constexpr uint32_t kWriteUnit = 16;
    const bool isWide = HasAddress64(ir.opcode);
    const NativeOperand offset = payload.Element(isWide ? 0 : 2);
    code.SetUp(NativeOpcode::Add, isWide ? NativeType::U64 : NativeType::U32, 1)
        .Dst(offset)
        .Src(offset)
        .Src(Immediate(ir.opcode == BlockWriteLinear ? bytes / kWriteUnit : bytes).As(ImmediateType::U32));
}

// Values from memory have no gaps. Where theirs have some, they spread from the last register to the first,
// so that none is overwritten before it is read.
void Spread(EmitContext& code, const CIRBlockTransfer& ir, uint32_t count)
{
    const SIRDestination& values = ir.Destination(0);
    const uint32_t size = ElementBytes(values.packing), valueBytes = ir.width * size;
    if (valueBytes == ir.registersPerValue * kRegisterBytes)
        return;
    const NativeOperand first = code.Register(values.reg);
    const uint32_t channels = ir.width / ir.registersPerValue;
    for (uint32_t i = count * ir.registersPerValue; i-- > 0;)
        code.SetUp(NativeOpcode::Move, NativeType::U32, channels)
            .Dst(first.Next(i).In({values.packing, values.halfStride}))
            .Src(DenseElement(first, values, i * channels * size));
}

uint32_t RegistersOfRows(const CIRBlockTransfer& ir)
{
    return (ir.block.Bytes() + kRegisterBytes - 1) / kRegisterBytes;
}

// Cuts a run of bytes into blocks that messages have, the longest first. The body sends one that begins at a
// given byte and fills so many registers.
template <class Body>
void ForEachBlock(EmitContext& code, const CIRBlockTransfer& ir, const NativeOperand& payload, uint32_t bytes,
                  Body send)
{
    for (uint32_t at = 0; at < bytes && code.Require(bytes - at >= kShortestBlock);) {
        const uint32_t length = std::min(std::bit_floor(bytes - at), kLongestBlock);
        const uint32_t registers = std::max(length / kRegisterBytes, 1u);
        const BlockSize size = length < kRegisterBytes ? BlockSize::Bytes16 : BlockSizeOf(registers);
        send(at, length, registers, static_cast<uint32_t>(size));
        at += length;
        if (at < bytes)
            Advance(code, ir, payload, length);
    }
}

void EmitRead(EmitContext& code, const CIRBlockTransfer& ir)
{
    const SIRDestination& values = ir.Destination(0);
    const NativeOperand answer = code.Register(values.reg);
    const NativeOperand payload = code.Register(ir.Destination(1).reg);
    const uint32_t count = values.span / ir.registersPerValue;
    const uint32_t bytes = count * ir.width * ElementBytes(values.packing);
    PutHeader(code, ir, payload);
    if (!Is2D(ir.opcode))
        ForEachBlock(code, ir, payload, bytes, [&](uint32_t at, uint32_t, uint32_t registers, uint32_t size) {
            Send(code, ir, payload, registers, size, answer.Next(at / kRegisterBytes));
        });
    else if (code.Require(RegistersOfRows(ir) <= values.span))
        Send(code, ir, payload, RegistersOfRows(ir), 0, answer);
    Spread(code, ir, count);
}

void EmitWrite(EmitContext& code, const CIRBlockTransfer& ir)
{
    const uint32_t first = ir.AddressCount(), end = ir.GetRegularSourceCount() - 2;
    const NativeOperand payload = code.Register(ir.Destination(0).reg);
    const uint32_t valueBytes = ir.width * ElementBytes(ir.Source(first).packing);
    const uint32_t bytes = (end - first) * valueBytes;
    const auto pack = [&](uint32_t from, uint32_t length) {
        for (uint32_t at = 0; at < length; at += valueBytes) {
            const uint32_t source = first + (from + at) / valueBytes;
            code.SetUp(NativeOpcode::Move, NativeType::U32, ir.width)
                .Dst(DenseElement(payload.Next(), ir.Source(source), at))
                .Src(code.Source(source));
        }
    };
    PutHeader(code, ir, payload);
    if (!Is2D(ir.opcode)) {
        ForEachBlock(code, ir, payload, bytes,
                     [&](uint32_t at, uint32_t length, uint32_t registers, uint32_t size) {
                         pack(at, length);
                         Send(code, ir, payload, registers, size, code.Null());
                     });
    } else if (code.Require(RegistersOfRows(ir) < ir.Destination(0).span)) {
        pack(0, bytes);
        Send(code, ir, payload, RegistersOfRows(ir), 0, code.Null());
    }
}

} // namespace

uint32_t CIRBlockTransfer::AddressCount() const { return Is2D(opcode) ? 2 : 1; }

ErrorCode CIRBlockTransfer::Initialize(const SIRArguments& arguments)
{
    const uint32_t value = arguments.registers, all = arguments.blockRegisters;
    const bool isWrite = Has(IRTrait::AlwaysKept);
    if ((width != 8 && width != 16) || value == 0 || all % value != 0 ||
        (HasAddress64(opcode) && home.generation < Generation::FamC))
        return Refused();
    constexpr uint32_t kLongestRun = kLongestBlock / kRegisterBytes;
    const Packing packing = PackingOf(arguments.data);
    const uint32_t message = (all * ElementBytes(packing) + 3) / 4;
    const uint32_t payload = 1 + (!isWrite ? 0 : Is2D(opcode) ? message : std::min(message, kLongestRun));
    const uint32_t address = AddressCount(), data = isWrite ? all / value : 0;
    if (payload > kLongestMessage || (isWrite && data == 0))
        return Refused();
    const ErrorCode status = InitOperands({.sources = static_cast<uint16_t>(address + data + 2),
                                           .destinations = static_cast<uint8_t>(isWrite ? 1 : 2)});
    if (!Ok(status))
        return status;
    for (uint32_t i = 0; i < address + data; ++i)
        Source(i).span = static_cast<uint8_t>(i < address && HasAddress64(opcode) ? 2 * value : value);
    for (uint32_t i = 0; i < data; ++i)
        Source(address + i).packing = packing;
    Source(address + data).span = Source(address + data + 1).span = 1;
    if (!isWrite) {
        Destination(0).span = static_cast<uint8_t>(all);
        Destination(0).packing = packing;
    }
    Destination(DestinationCount() - 1).span = static_cast<uint8_t>(payload);
    return status;
}

ErrorCode CIRBlockTransfer::Fold(SIRFolding& folding)
{
    FoldSource(*this, GetRegularSourceCount() - 2, folding);
    return ErrorCode::Success;
}

void CIRBlockTransfer::Emit(EmitContext& code) { IsRead() ? EmitRead(code, *this) : EmitWrite(code, *this); }

} // namespace OXA
