// Arrays in the thread's own memory: temporaries and outputs that the program indexes.
#include "ir/classes/alu/transfer/emitters.h"
#include "ir/emit/emit_message.h"

namespace OXA {
namespace {

// Reads and writes indexed arrays in scratch memory through data port messages, either one value
// for each channel or a vec4 for each vertex. All four emitters keep one order: leave room for the
// header, put in the offsets, then the value if it is a write, and the header last. The constant
// part of an offset is the instruction's last source and must be an immediate. At width 4 the
// thread serves one vertex, and messages still have eight channels, so four values are repeated
// and the mask is ignored.
uint32_t ThreadMemory(const EmitContext& code)
{
    return code.emitter.GetGeneration() <= Generation::FamB ? 255 : 253;
}

// A thread that serves one vertex does everything twice.
bool ServesOne(const EmitContext& code) { return code.ir.width == 4; }

// --- One value for each channel

// The offset counts registers, the message dwords.
void PutOffsets(EmitContext& code, PayloadWriter& payload)
{
    // Counts registers of the array. A register holds 8 dwords, or 4 when one vertex is served, so
    // a constant of 3 adds 24 or 12 dwords.
    const uint32_t registers = code.ir.Source(code.ir.SourceCount() - 1).Immediate();
    if (ServesOne(code)) {
        code.SetUp(NativeOpcode::Add, NativeType::S32, 8)
            .Dst(payload.Take())
            .Src(code.Source(1).Plain().Rows(0, 4, 1))
            .Src(Immediate(4 * registers));
        return;
    }
    code.Op(NativeOpcode::Add, NativeType::S32, MessageChannels(code.ir))
        .Dst(payload.Take(MessageChannels(code.ir) / 8))
        .Src(1)
        .Src(Immediate(8 * registers));
}

uint32_t LanesOf(const CIRInstruction& ir)
{
    return static_cast<uint32_t>(MessageChannels(ir) == 16 ? ScatteredLanes::Lanes16
                                                           : ScatteredLanes::Lanes8);
}

// --- A vec4 for each of two vertices, 16 bytes apart

void PutVertexPlaces(EmitContext& code, PayloadWriter& payload, bool isIndexed)
{
    const uint32_t element = code.ir.Source(code.ir.SourceCount() - 1).Immediate();
    const uint32_t vertices = ServesOne(code) ? 1 : 2;
    const NativeOperand offsets = payload.Take();
    for (uint32_t vertex = 0; vertex < vertices; ++vertex) {
        const NativeOperand place = offsets.At(4 * vertex);
        // Places count vec4s. Two vertices lie interleaved, so element 3 is at 6 for the first and
        // 7 for the second; with one vertex it is simply 3.
        const NativeOperand offset = Immediate(vertices * element + vertex);
        // For one vertex a single pass fills all 8 dwords; for two, each pass fills the four of
        // its vertex.
        const uint32_t channels = 8 / vertices;
        if (isIndexed)
            code.SetUp(NativeOpcode::Add, NativeType::S32, channels)
                .Dst(place)
                .Src(code.Source(1).Plain().At(4 * vertex).Rows(0, 4, 1))
                .Src(offset);
        else
            code.SetUp(NativeOpcode::Move, NativeType::S32, channels).Dst(place).Src(offset);
    }
}

} // namespace

void EmitScratchScatteredRead(EmitContext& code, const CIRTransfer& ir)
{
    // The instruction's own width of 4 would not pass the check below, so the message's size is
    // used for one vertex.
    const uint32_t registers = ServesOne(code) ? 1 : ir.Destination(0).span;
    const uint32_t channels = ServesOne(code) ? 8 : MessageChannels(ir);
    if (!code.Require(channels == 8 * registers))
        return;
    PayloadWriter payload(code, ir);
    payload.LeaveHeader();
    PutOffsets(code, payload);
    payload.Header(code.Source(0));
    const uint32_t descriptor =
        code.Descriptors().BuildReadDescriptor(payload.Shape(registers), DataPortKind::Memory,
                                               ReadMessage::Scattered, LanesOf(ir), ThreadMemory(code));
    // One vertex enables at most four channels of its own, while the response has eight, so the
    // mask must not apply.
    payload.Send(ir.GetDataPort(), descriptor, channels).NoMask(ir.noMask || ServesOne(code)).Dst(0);
}

void EmitScratchScatteredWrite(EmitContext& code, const CIRTransfer& ir)
{
    const bool allChannels = ir.noMask || ServesOne(code);
    PayloadWriter payload(code, ir);
    payload.LeaveHeader();
    PutOffsets(code, payload);
    // The value is doubled just like its offsets, so the upper half stores the same values to the
    // same dwords again.
    if (ServesOne(code))
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8)
            .Dst(payload.Take())
            .Src(code.Source(2).Plain().Rows(0, 4, 1));
    else
        payload.Add(code.Source(2));
    payload.Header(code.Source(0));
    const uint32_t descriptor = code.Descriptors().BuildWriteDescriptor(
        payload.Shape(), DataPortKind::Memory, WriteMessage::Scattered, LanesOf(ir), ThreadMemory(code));
    payload.Send(DataPortKind::Memory, descriptor, ServesOne(code) ? 8 : MessageChannels(ir))
        .NoMask(allChannels);
}

void EmitScratchVertexRead(EmitContext& code, const CIRTransfer& ir)
{
    PayloadWriter payload(code, ir);
    payload.LeaveHeader();
    PutVertexPlaces(code, payload, ir.opcode == IROpcode::ScratchPairedOffsetReadIndexed);
    payload.Header(code.Source(0));
    const uint32_t descriptor = code.Descriptors().BuildReadDescriptor(
        payload.Shape(1), DataPortKind::Memory, ReadMessage::PairedOffset, 0, ThreadMemory(code));
    // The response is one register, a vec4 for each half.
    payload.Send(ir.GetDataPort(), descriptor, 8).NoMask(ir.noMask || ServesOne(code)).Dst(0);
}

void EmitScratchVertexWrite(EmitContext& code, const CIRTransfer& ir)
{
    const bool isIndexed = ir.opcode == IROpcode::ScratchPairedOffsetWrite;
    const bool allChannels = ir.noMask || ServesOne(code);
    PayloadWriter payload(code, ir);
    payload.LeaveHeader();
    PutVertexPlaces(code, payload, isIndexed);
    // Without an index there is no offset source, and the value moves up from source 2 to source
    // 1.
    NativeOperand value = code.Source(isIndexed ? 2 : 1).Plain();
    if (ServesOne(code))
        value = value.Rows(0, 4, 1);
    // The payload needs all eight dwords for one vertex, so this move ignores the mask as the
    // message does.
    code.Op(NativeOpcode::Move, NativeType::U32, 8).NoMask(allChannels).Dst(payload.Take()).Src(value);
    payload.Header(code.Source(0));
    const uint32_t descriptor = code.Descriptors().BuildWriteDescriptor(
        payload.Shape(), DataPortKind::Memory, WriteMessage::PairedOffset, 0, ThreadMemory(code));
    payload.Send(DataPortKind::Memory, descriptor, 8).NoMask(allChannels);
}

} // namespace OXA
