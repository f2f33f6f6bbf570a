// Constants and other buffers, at offsets that count 16 bytes unless said otherwise.
#include "ir/classes/alu/transfer/emitters.h"
#include "ir/emit/emit_message.h"

namespace OXA {
namespace {

ResourceBinding BindingOf(EmitContext& code, const CIRTransfer& ir)
{
    // The compute prologue got the entry of the binding table in its payload.
    if (ir.opcode == IROpcode::BoundBlockReadPrologue && ir.HasDynamicDescriptor())
        return {.index = 0, .further = 0xFF};
    return FindResource(code, static_cast<ILRegister>(ir.GetResourceKind()), ir.resourceIndex,
                        ir.resourceSlot);
}

// An offset has 28 bits, so that it is one in bytes, too.
uint32_t OffsetOf(const SIRSource& source)
{
    return static_cast<uint32_t>(static_cast<int32_t>(source.Immediate() << 4) >> 4);
}

// One read message after the other, with the same header.
class BufferReader
{
public:
    BufferReader(EmitContext& code, const CIRTransfer& ir)
        : payload(code, ir), code_(code), ir_(ir), binding_(BindingOf(code, ir))
    {
        if (ir.GetHeaderRegisterCount() != 0)
            payload.LeaveHeader();
    }

    // A buffer that is not in the binding table has its address in a register. The header takes the
    // upper bits as they are, and adds the others to the offset, counted in its units.
    void PutHeader(uint32_t unitBits, uint32_t offset = 0)
    {
        if (ir_.GetHeaderRegisterCount() == 0)
            return;
        payload.Header(code_.Source(0));
        if (ir_.UsesNoBindingTable())
            PutAddress(Address(), unitBits);
        PutOffset(offset);
    }
    NativeOperand Address() const { return code_.Source(ir_.GetPayloadSourceIndex()).Plain().Element(0); }
    void PutAddress(const NativeOperand& address, uint32_t unitBits)
    {
        constexpr uint32_t kLowBits = 0x3FF;
        const NativeOperand upper = payload.HeaderElement(5), lower = payload.HeaderElement(0);
        Step(NativeOpcode::And, upper, upper, kLowBits);
        Step(NativeOpcode::And, lower, address, ~kLowBits);
        code_.SetUp(NativeOpcode::Or, NativeType::U32, 1).Dst(upper).Src(upper).Src(lower);
        Step(NativeOpcode::And, lower, address, kLowBits);
        Step(NativeOpcode::ShiftRight, lower, lower, unitBits);
    }
    void PutOffset(uint32_t offset)
    {
        if (ir_.UsesNoBindingTable())
            Step(NativeOpcode::Add, payload.HeaderElement(2), payload.HeaderElement(0), offset);
        else
            payload.HeaderField(2, Immediate(offset));
    }

    NativeStep Send(ReadMessage message, uint32_t control, uint32_t response, uint32_t channels)
    {
        const DataPortKind port = ir_.GetDataPort();
        const uint32_t descriptor = code_.Descriptors().BuildReadDescriptor(payload.Shape(response), port,
                                                                            message, control, binding_.index);
        return payload.Send(port, CompleteDescriptor(code_, ir_, descriptor, binding_), channels);
    }

    PayloadWriter payload;

private:
    void Step(NativeOpcode opcode, const NativeOperand& to, const NativeOperand& from, uint32_t value)
    {
        code_.SetUp(opcode, NativeType::U32, 1).Dst(to).Src(from).Src(Immediate(value));
    }

    EmitContext& code_;
    const CIRTransfer& ir_;
    const ResourceBinding binding_;
};

// In whole registers: with a register for two vertices, each value has half of one.
uint32_t ResponseRegisters(const EmitContext& code)
{
    return code.ir.Destination(0).span / code.emitter.GetIndicesPerRegister();
}

NativeOperand Response(const EmitContext& code, uint32_t reg)
{
    return code.Destination(0, reg * code.emitter.GetIndicesPerRegister());
}

} // namespace

MessageDescriptor CompleteDescriptor(EmitContext& code, const CIRTransfer& ir, uint32_t descriptor,
                                     const ResourceBinding& binding)
{
    if (!ir.HasDynamicDescriptor())
        return descriptor;
    const NativeOperand index = code.Source(ir.SourceCount() - 1).Plain().Element(0);
    return DynamicDescriptor(code, descriptor, index, binding.further);
}

// Each channel has its own offset, counted in dwords.
void EmitBoundScatteredRead(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t channels = MessageChannels(ir);
    if (!code.Require(channels >= 8))
        return;
    BufferReader buffer(code, ir);
    const uint32_t first = ir.GetHeaderRegisterCount();
    code.Op(NativeOpcode::Add, NativeType::S32, channels)
        .Dst(buffer.payload.Take(channels / 8))
        .Src(first)
        .Src(Immediate(ir.component + 4 * ir.Source(first + 1).Immediate()));
    buffer.PutHeader(2);
    const ScatteredLanes lanes = channels == 16 ? ScatteredLanes::Lanes16 : ScatteredLanes::Lanes8;
    buffer.Send(ReadMessage::Scattered, static_cast<uint32_t>(lanes), channels / 8, channels).Dst(0);
}

void PutVertexOffsets(EmitContext& code, const CIRTransfer& ir, const NativeOperand& offsets)
{
    const uint32_t first = ir.GetHeaderRegisterCount();
    const NativeOperand from = code.Source(first);
    const uint32_t fixed = OffsetOf(ir.Source(first + 1));
    if (ir.pairedOffsets) {
        for (uint32_t half = 0; half < 2; ++half)
            code.SetUp(NativeOpcode::Add, NativeType::S32, 4)
                .Dst(offsets.At(4 * half))
                .Src(from.Plain().Element(0))
                .Src(Immediate(OffsetOf(ir.Source(first + 1 + half))));
        return;
    }
    const bool isInPlace =
        from.reg == offsets.reg && from.element == 0 && from.swizzle == NativeOperand::kAllInOrder;
    // One vertex reads twice.
    if (fixed != 0 || !isInPlace)
        code.Vec4Op(NativeOpcode::Add, NativeType::S32, 8)
            .Dst(offsets)
            .Src(ir.width == 4 ? from.Rows(0, 4, 1) : from)
            .Src(Immediate(fixed));
}

void StepVertexOffsets(EmitContext& code, const NativeOperand& offsets)
{
    code.SetUp(NativeOpcode::Add, NativeType::S32, 8).Dst(offsets).Src(offsets).Src(Immediate(1));
}

// A vec4 for both halves of a register, or one for each.
void EmitBoundVertexReadAtImmediate(EmitContext& code, const CIRTransfer& ir)
{
    if (!code.Require(ir.width == 8))
        return;
    BufferReader buffer(code, ir);
    const uint32_t first = ir.GetHeaderRegisterCount();
    const NativeOperand offsets = buffer.payload.Take();
    const uint32_t count = ir.pairedOffsets ? 2 : 1;
    for (uint32_t half = 0; half < count; ++half)
        code.SetUp(NativeOpcode::Move, NativeType::S32, 8 / count)
            .Dst(offsets.At(4 * half))
            .Src(Immediate(OffsetOf(ir.Source(first + half))));
    buffer.PutHeader(4);
    buffer.Send(ReadMessage::PairedOffset, static_cast<uint32_t>(PairedSize::Bytes16), 1, 8)
        .NoMask(ir.noMask || ir.pairedOffsets)
        .Dst(0);
}

// One to four consecutive ones for each vertex.
void EmitBoundVertexRead(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t registers = ResponseRegisters(code);
    if (!code.Require((ir.width == 4 || ir.width == 8 || ir.pairedOffsets) && registers >= 1 &&
                      registers <= 4))
        return;
    BufferReader buffer(code, ir);
    const NativeOperand offsets = buffer.payload.Take();
    PutVertexOffsets(code, ir, offsets);
    buffer.PutHeader(4);

    const bool isWhole = registers == 4;
    const PairedSize size = isWhole ? PairedSize::Bytes64 : PairedSize::Bytes16;
    for (uint32_t i = 0; i < (isWhole ? 1 : registers); ++i) {
        if (i != 0)
            StepVertexOffsets(code, offsets);
        buffer.Send(ReadMessage::PairedOffset, static_cast<uint32_t>(size), isWhole ? 4 : 1, 8)
            .NoMask(ir.noMask || ir.pairedOffsets)
            .Dst(Response(code, i));
    }
}

// Consecutive registers, in as few messages as they take.
void EmitBoundBlockRead(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t first = ir.Source(1).Immediate();
    const uint32_t registers = ResponseRegisters(code);
    BufferReader buffer(code, ir);
    buffer.PutHeader(4, first);
    for (uint32_t done = 0, count; done < registers && Ok(code.Status()); done += count) {
        count = LargestBlock(registers - done);
        if (done != 0)
            buffer.PutOffset(first + 2 * done);
        buffer.Send(ReadMessage::Block, static_cast<uint32_t>(BlockSizeOf(count)), count, 16)
            .NoMask()
            .Dst(Response(code, done));
    }
}

// Half a register, at an offset that a register holds.
void EmitBoundBlockReadIndexed(EmitContext& code, const CIRTransfer& ir)
{
    BufferReader buffer(code, ir);
    buffer.payload.Header(code.Source(0));
    const NativeOperand offset = buffer.payload.HeaderElement(2);
    const NativeOperand index = code.Source(1).Plain().Element(0);
    const NativeOperand fixed = Immediate(ir.Source(2).Immediate());
    const auto step = [&code](NativeOpcode opcode) { return code.SetUp(opcode, NativeType::S32, 1); };
    if (ir.UsesNoBindingTable()) {
        step(NativeOpcode::ShiftLeft).Dst(offset).Src(index).Src(Immediate(4));
        step(NativeOpcode::Add).Dst(offset).Src(offset).Src(buffer.Address());
        buffer.PutAddress(offset, 4);
        buffer.PutOffset(fixed.reg);
    } else {
        step(NativeOpcode::Add).Dst(offset).Src(index).Src(fixed);
    }
    buffer.Send(ReadMessage::Block, static_cast<uint32_t>(BlockSize::Bytes16), 1, 8).NoMask().Dst(0);
}

} // namespace OXA
