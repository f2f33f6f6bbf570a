/*
 * Fetches the colours that a render target holds at the moment, with one message whose payload is
 * just the header. The constructor forces a header on the access, Initialize checks the width and
 * sizes the operands, and Emit copies the header, sends it and takes four values a pixel. The
 * later steps build on the layout from Initialize: GetTiedRegister on the order of the sources,
 * Emit on the span of the answer.
 */
#include "ir/classes/message/render_target_read.h"

namespace OXA {

CIRRenderTargetRead::CIRRenderTargetRead(const SIRHome& home, IROpcode opcode, uint32_t width,
                                         const SIRArguments& arguments)
    : CIRMessage(home, IRKind::RenderTargetRead, opcode, width)
{
    if (arguments.renderTarget)
        access = *arguments.renderTarget;
    access.hasHeader = true;
}

ErrorCode CIRRenderTargetRead::Initialize(const SIRArguments&)
{
    if (width != (opcode == IROpcode::RenderTargetReadWide ? 16 : 8) || access.hasHalves)
        return Refused();
    const ErrorCode status = InitOperands(
        {.sources = static_cast<uint16_t>(access.isPerSample + kTargetHeaderRegisters), .destinations = 2});
    if (!Ok(status))
        return status;
    for (SIRSource& source : Sources())
        source.span = 1;
    // A register holds 8 channels of 32 bits, so 16 channels take 4 * 16 / 8 = 8 registers and 8
    // channels take 4. Emit requests the same length.
    Destination(0).span = static_cast<uint8_t>(4 * width / 8);
    Destination(1).span = kTargetHeaderRegisters;
    return status;
}

SIRTie CIRRenderTargetRead::GetTiedRegister(uint32_t destination, uint32_t offset) const
{
    // The sample changes the header.
    if (destination != 1 || access.isPerSample)
        return {};
    // Without a sample the header is sources 0 and 1, so the offset in the payload is also the
    // number of the source.
    return {SIRTie::kOverlaps, offset, 0};
}

void CIRRenderTargetRead::Emit(EmitContext& code)
{
    const NativeOperand payload = code.Register(Destination(1).reg);
    PutTargetHeader(code, *this, access, payload);

    constexpr uint32_t kOneRegisterEach = 1, kHighHalf = 2, kAlways = 4;
    const bool isWide = width == 16;
    // Together with kAlways, 8 channels give 5, 16 channels in group 2 give 6, and other reads of
    // 16 give 4.
    const uint32_t lanes = !isWide ? kOneRegisterEach : channelGroup == 2 ? kHighHalf : 0;
    const MessageShape shape{kTargetHeaderRegisters, Destination(0).span, true};
    const uint32_t descriptor = code.Descriptors().BuildReadDescriptor(
        shape, DataPortKind::RenderTarget, ReadMessage::RenderTarget, kAlways | lanes,
        code.emitter.RenderTargetBinding(access.target));
    code.Send(MessageTarget::RenderTarget, descriptor, {payload.reg, shape.payload},
              isWide ? NativeType::U16 : NativeType::U32)
        .Checked()
        .Dst(code.Destination(0).Plain());

    // On some chips nothing may follow before the answer is there.
    if (code.emitter.Hardware().Has(Workaround::SendWithConditionSequence)) {
        // Adding 0 in place keeps the values, but has to read them, and so waits for the message.
        const NativeOperand answer = code.Destination(0).Plain();
        code.SetUp(NativeOpcode::Add, NativeType::U32, width).Dst(answer).Src(answer).Src(Immediate(0));
        code.SetUp(NativeOpcode::Move, NativeType::U32, 1)
            .Dst(code.Architecture(ArchitectureRegister::Notification))
            .Src(Immediate(0));
    }
}

} // namespace OXA
