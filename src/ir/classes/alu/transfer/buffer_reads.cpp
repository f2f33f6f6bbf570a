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
    // The index and slot of the access lead to the entry; for a dynamic descriptor,
    // CompleteDescriptor later adds the index from a register.
    return FindResource(code, ir.GetResourceKind(), ir.access.resourceIndex, ir.access.resourceSlot);
}

// An offset has 28 bits, so that it is one in bytes, too.
uint32_t OffsetOf(const SIRSource& source)
{
    // Drops the upper four bits and extends the sign from bit 27: 0x0FFFFFFF becomes 0xFFFFFFF0
    // and then -1, while 2 stays 2.
    return static_cast<uint32_t>(static_cast<int32_t>(source.Immediate() << 4) >> 4);
}

// One read message after the other, with the same header.
class BufferReader
{
public:
    BufferReader(EmitContext& code, const CIRTransfer& ir)
        : payload(code, ir), code_(code), ir_(ir), binding_(BindingOf(code, ir))
    {
        // Room for the header is left at once, because callers take registers for their offsets
        // before PutHeader fills it.
        if (ir.GetHeaderRegisterCount() != 0)
            payload.LeaveHeader();
    }

    // A buffer that is not in the binding table has its address in a register. The header takes the
    // upper bits as they are, and adds the others to the offset, counted in its units.
    void PutHeader(uint32_t unitBits, uint32_t offset = 0)
    {
        // Messages without a header carry their offsets in the payload alone, and the offset given
        // here is then not used.
        if (ir_.GetHeaderRegisterCount() == 0)
            return;
        payload.Header(code_.Source(0));
        // Has to come before PutOffset, which adds to what this leaves in element 0.
        if (ir_.UsesNoBindingTable())
            PutAddress(Address(), unitBits);
        PutOffset(offset);
    }
    NativeOperand Address() const { return code_.Source(ir_.GetPayloadSourceIndex()).Plain().Element(0); }
    // Splits the address at bit 10. For 0x12345 and four unit bits, 0x12000 goes into element 5
    // and 0x345 >> 4 = 0x34 stays in element 0.
    void PutAddress(const NativeOperand& address, uint32_t unitBits)
    {
        constexpr uint32_t kLowBits = 0x3FF;
        const NativeOperand upper = payload.HeaderElement(5), lower = payload.HeaderElement(0);
        // Keeps the low ten bits that element 5 already has and clears the place for the address.
        Step(NativeOpcode::And, upper, upper, kLowBits);
        Step(NativeOpcode::And, lower, address, ~kLowBits);
        code_.SetUp(NativeOpcode::Or, NativeType::U32, 1).Dst(upper).Src(upper).Src(lower);
        // Element 0 served as a temporary for the upper bits until the Or above, so it can take
        // the lower ones only now.
        Step(NativeOpcode::And, lower, address, kLowBits);
        Step(NativeOpcode::ShiftRight, lower, lower, unitBits);
    }
    void PutOffset(uint32_t offset)
    {
        // The sum goes to element 2 and element 0 stays as it was, so every further block can
        // start from the same base again.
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
        // The descriptor holds the binding index known now; CompleteDescriptor makes it a dynamic
        // one if the index is in a register.
        return payload.Send(port, CompleteDescriptor(code_, ir_, descriptor, binding_), channels);
    }

    PayloadWriter payload;

private:
    void Step(NativeOpcode opcode, const NativeOperand& to, const NativeOperand& from, uint32_t value)
    {
        // One channel wide, so that only the named header element changes.
        code_.SetUp(opcode, NativeType::U32, 1).Dst(to).Src(from).Src(Immediate(value));
    }

    EmitContext& code_;
    const CIRTransfer& ir_;
    const ResourceBinding binding_;
};

// The header of messages that name memory by 64-bit addresses: one for each half of a register, or one in
// all.
class WideAddresses
{
public:
    WideAddresses(EmitContext& code, const CIRTransfer& ir) : payload(code, ir), code_(code), ir_(ir)
    {
        code.Require(!ir.HasDynamicDescriptor()); // there is no table to index
        // Clears the whole header first, so that the elements that get no address are zero.
        payload.Header(Immediate(0));
    }

    NativeOperand Base() const { return code_.Source(ir_.GetPayloadSourceIndex()).Plain().Element(0); }
    // An address takes two dwords: half 0 starts at element 0, half 1 at element 2.
    NativeOperand Address(uint32_t half = 0) const { return payload.HeaderElement(2 * half); }
    // The offset counts 16 bytes, as those of all buffers do.
    void Add(const NativeOperand& address, const NativeOperand& to, const SIRSource& offset,
             uint32_t count = 1)
    {
        // An offset of 3 becomes 48 bytes. The signed type lets a negative offset lower the 64-bit
        // address.
        const NativeOperand bytes = Immediate(offset.Immediate() << 4).As(ImmediateType::S32);
        code_.SetUp(NativeOpcode::Add, NativeType::S64, count).Dst(address).Src(to).Src(bytes);
    }
    void Step(uint32_t count, uint32_t bytes)
    {
        // Two addresses need a region that moves on to the second one, where a single one is read
        // as it is.
        const NativeOperand addresses = count == 1 ? Address() : Both();
        code_.SetUp(NativeOpcode::Add, NativeType::S64, count)
            .Dst(Address())
            .Src(addresses)
            .Src(Immediate(bytes).As(ImmediateType::S32));
    }
    NativeOperand Both() const { return Address().Rows(2, 2, 1); }

    NativeStep Send(uint32_t control, uint32_t response, uint32_t channels)
    {
        const DataPortKind port = ir_.GetDataPort();
        const ResourceBinding binding = BindingOf(code_, ir_);
        const uint32_t descriptor = code_.Descriptors().BuildReadDescriptor(
            payload.Shape(response), port, ReadMessage::BlockAddress64, control, binding.index);
        // The descriptor goes out as built, since the constructor requires that it is not dynamic.
        return payload.Send(port, descriptor, channels);
    }

    PayloadWriter payload;

private:
    EmitContext& code_;
    const CIRTransfer& ir_;
};

// Control values of messages with an address for each half of a register.
constexpr uint32_t kPairedAddresses = 16;
// The added number is a code for the size and not a count: four vec4s are 3, which makes 19.
constexpr uint32_t kOneVec4 = kPairedAddresses + 1, kFourVec4s = kPairedAddresses + 3;

// In whole registers: with a register for two vertices, each value has half of one.
uint32_t ResponseRegisters(const EmitContext& code)
{
    // With two indices per register a span of 4 is a response of 2 registers. Response goes the
    // opposite way, from register 1 to offset 2.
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
    // The index is the last source, so a source appended behind it would be taken for the index.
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
    // Vec4 offsets become dwords: component 2 at offset 3 adds 2 + 4 * 3 = 14 to each channel.
    code.Op(NativeOpcode::Add, NativeType::S32, channels)
        .Dst(buffer.payload.Take(channels / 8))
        .Src(first)
        .Src(Immediate(ir.access.component + 4 * ir.Source(first + 1).Immediate()));
    // Two unit bits, as this message counts dwords; the vec4 messages pass 4 for units of 16
    // bytes.
    buffer.PutHeader(2);
    const ScatteredLanes lanes = channels == 16 ? ScatteredLanes::Lanes16 : ScatteredLanes::Lanes8;
    buffer.Send(ReadMessage::Scattered, static_cast<uint32_t>(lanes), channels / 8, channels).Dst(0);
}

void PutVertexOffsets(EmitContext& code, const CIRTransfer& ir, const NativeOperand& offsets)
{
    const uint32_t first = ir.GetHeaderRegisterCount();
    const NativeOperand from = code.Source(first);
    const uint32_t fixed = OffsetOf(ir.Source(first + 1));
    // Both halves start from the same run-time offset, and each adds an immediate of its own. The
    // two immediates lie behind that source.
    if (ir.access.pairedOffsets) {
        for (uint32_t half = 0; half < 2; ++half)
            code.SetUp(NativeOpcode::Add, NativeType::S32, 4)
                .Dst(offsets.At(4 * half))
                .Src(from.Plain().Element(0))
                .Src(Immediate(OffsetOf(ir.Source(first + 1 + half))));
        return;
    }
    // One vertex reads twice.
    const bool isInPlace = ir.width == 8 && from.reg == offsets.reg && from.element == 0 &&
                           SwizzleComponent(from.swizzle, 0) == 0;
    // The move is saved only if there is nothing to add and the offsets already lie in the payload
    // register. For one vertex the region repeats its four elements, so both halves of the payload
    // are filled.
    if (fixed != 0 || !isInPlace)
        code.Vec4Op(NativeOpcode::Add, NativeType::S32, 8)
            .Dst(offsets)
            .Src(ir.width == 4 ? from.Rows(0, 4, 1) : from)
            .Src(Immediate(fixed));
}

void StepVertexOffsets(EmitContext& code, const NativeOperand& offsets)
{
    // The unit is 16 bytes, so adding 1 moves each offset on to the next vec4.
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
    // Paired offsets take two moves of four channels, one for each half; otherwise a single move
    // of eight fills both alike.
    const uint32_t count = ir.access.pairedOffsets ? 2 : 1;
    for (uint32_t half = 0; half < count; ++half)
        code.SetUp(NativeOpcode::Move, NativeType::S32, 8 / count)
            .Dst(offsets.At(4 * half))
            .Src(Immediate(OffsetOf(ir.Source(first + half))));
    buffer.PutHeader(4);
    // With paired offsets the halves are two reads of their own, so the enabled channels must not
    // hold back either of them.
    buffer.Send(ReadMessage::PairedOffset, static_cast<uint32_t>(PairedSize::Bytes16), 1, 8)
        .NoMask(ir.noMask || ir.access.pairedOffsets)
        .Dst(0);
}

// One to four consecutive ones for each vertex.
void EmitBoundVertexRead(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t registers = ResponseRegisters(code);
    if (!code.Require((ir.width == 4 || ir.width == 8 || ir.access.pairedOffsets) && registers >= 1 &&
                      registers <= 4))
        return;
    BufferReader buffer(code, ir);
    const NativeOperand offsets = buffer.payload.Take();
    PutVertexOffsets(code, ir, offsets);
    buffer.PutHeader(4);

    // Four registers come in one message of 64 bytes per half. Fewer are read one by one, so three
    // take three messages with a step between them.
    const bool isWhole = registers == 4;
    const PairedSize size = isWhole ? PairedSize::Bytes64 : PairedSize::Bytes16;
    for (uint32_t i = 0; i < (isWhole ? 1 : registers); ++i) {
        if (i != 0)
            StepVertexOffsets(code, offsets);
        buffer.Send(ReadMessage::PairedOffset, static_cast<uint32_t>(size), isWhole ? 4 : 1, 8)
            .NoMask(ir.noMask || ir.access.pairedOffsets)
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
    // LargestBlock has to return at least 1 for the loop to advance. A failure in emission ends it
    // early.
    for (uint32_t done = 0, count; done < registers && Ok(code.Status()); done += count) {
        count = LargestBlock(registers - done);
        // A register is 32 bytes or two units: with first 3 and four registers done, the next
        // block starts at 3 + 8 = 11.
        if (done != 0)
            buffer.PutOffset(first + 2 * done);
        buffer.Send(ReadMessage::Block, static_cast<uint32_t>(BlockSizeOf(count)), count, 16)
            .NoMask()
            .Dst(Response(code, done));
    }
}

// --- At 64-bit addresses

// The addresses are the payload.
void EmitAddressScatteredRead(EmitContext& code, const CIRTransfer& ir)
{
    constexpr uint32_t kDwords = 1;
    if (!code.Require(ir.width >= 8))
        return;
    const ResourceBinding binding = BindingOf(code, ir);
    const DataPortKind port = ir.GetDataPort();
    const uint32_t descriptor = code.Descriptors().BuildReadDescriptor(
        {2, 1}, port, ReadMessage::ElementAddress64, kDwords, binding.index);
    code.ForEachHalf([&](uint32_t half) {
        // Eight addresses of 64 bits fill two registers, so the second half of the channels starts
        // two further on.
        const uint32_t addresses = code.Register(ir.Source(0).reg).reg + 2 * half;
        code.Send(code.emitter.Encoder(AccessMode::Align1).TargetOf(port), descriptor, {addresses, 2},
                  NativeType::U32, 8)
            .Dst(code.Destination(0, half).Plain());
    });
}

// One to four consecutive vec4s for each half of a register.
void EmitAddressVertexRead(EmitContext& code, const CIRTransfer& ir)
{
    const bool isIndexed = ir.opcode == IROpcode::AddressPairedOffsetReadVec4;
    const uint32_t registers = ResponseRegisters(code);
    if (!code.Require((ir.width == 8 || (isIndexed && ir.width == 4)) && registers >= 1 && registers <= 4))
        return;
    WideAddresses addresses(code, ir);
    // The fixed offsets start at source 1, or at 2 if an index comes before them.
    const uint32_t firstOffset = 1 + isIndexed;
    if (isIndexed) {
        // An index for each vertex. One vertex reads twice.
        const NativeOperand index = code.Source(1);
        // Four dwords further lies the index of the second vertex; a step of 0 uses the first
        // index for both halves.
        const uint32_t step = ir.width == 8 && !ir.access.pairedOffsets ? 4 : 0;
        // Turns indices into bytes, 3 into 48. The destination stride of 2 puts them into dwords 0
        // and 2, where the lower halves of the two addresses belong.
        code.SetUp(NativeOpcode::ShiftLeft, NativeType::U32, 2)
            .Dst(addresses.Address())
            .Src(index.Plain().At(index.swizzle & 3).Rows(step, 1, 0))
            .Src(Immediate(4))
            .Encoder()
            .SetDstHorzStride(2);
        // Reads dwords 0 and 2 back with their signs and widens them while adding the base, so the
        // shifted indices are replaced by full addresses in place.
        code.SetUp(NativeOpcode::Add, NativeType::S64, 2)
            .Dst(addresses.Address())
            .Src(addresses.Address().As(NativeType::S32).Rows(2, 1, 0))
            .Src(addresses.Base());
    }
    const auto add = [&](uint32_t half, uint32_t count) {
        // With an index the header already holds base plus index; without one the base has yet to
        // be brought in.
        const NativeOperand start =
            isIndexed ? (count == 2 ? addresses.Both() : addresses.Address(half)) : addresses.Base();
        addresses.Add(addresses.Address(half), start, ir.Source(firstOffset + half), count);
    };
    if (ir.access.pairedOffsets) {
        add(0, 1);
        add(1, 1);
    } else if (!isIndexed || ir.Source(firstOffset).Immediate() != 0) {
        // Without an index this runs even for an offset of 0, because it is what writes the base
        // into the header.
        add(0, 2);
    }

    const bool isWhole = registers == 4;
    for (uint32_t i = 0; i < (isWhole ? 1 : registers); ++i) {
        if (i != 0)
            addresses.Step(2, 16);
        // One message covers both halves. Between messages both addresses move on by 16 bytes, a
        // vec4 each.
        addresses.Send(isWhole ? kFourVec4s : kOneVec4, isWhole ? 4 : 1, 8)
            .NoMask(ir.noMask || ir.access.pairedOffsets)
            .Dst(Response(code, i));
    }
}

void EmitAddressBlockRead(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t registers = ResponseRegisters(code);
    WideAddresses addresses(code, ir);
    addresses.Add(addresses.Address(), addresses.Base(), ir.Source(1));
    for (uint32_t done = 0, count; done < registers && Ok(code.Status()); done += count) {
        count = LargestBlock(registers - done);
        addresses.Send(static_cast<uint32_t>(BlockSizeOf(count)), count, 16)
            .NoMask()
            .Dst(Response(code, done));
        // Only if another block follows are the addresses moved, by 32 bytes a register: a block
        // of 4 gives 128.
        if (done + count < registers)
            addresses.Step(1, 32 * count);
    }
}

} // namespace OXA
