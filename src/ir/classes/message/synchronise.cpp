/*
 * Emits memory fences and the barriers at which the threads of a group meet. Initialize refuses
 * what the chip cannot do and reserves the registers, and Emit then picks one of three sequences.
 * A fence goes to one or two data ports, is awaited if asked, and may end in a barrier; the
 * barriers build a message, send it to the gateway and wait for the notification. The register
 * counts in Initialize must match what these sequences write.
 */
#include "ir/classes/message/synchronise.h"

#include "ir/emit/emit_message.h"

namespace OXA {
namespace {

constexpr uint32_t kBarrierNumber = 0x0F000000; // in dword 2 of a barrier's message

// The message is a register that the program has filled.
NativeStep SendToGateway(EmitContext& code, const NativeOperand& message, uint32_t response,
                         uint32_t channels)
{
    // One register goes out, and response says how many come back.
    const uint32_t descriptor =
        code.Descriptors().BuildGatewayDescriptor({1, response}, GatewayFunction::Barrier);
    return code.Send(MessageTarget::Gateway, descriptor, {message.reg, 1}, NativeType::U32, channels);
}

// The wait names the notification register as both destination and source. It has to follow the
// gateway message, since that is what brings the notification.
void AwaitNotification(EmitContext& code)
{
    const NativeOperand notification = code.Architecture(ArchitectureRegister::Notification);
    code.SetUp(NativeOpcode::Wait, NativeType::U32, 1).Dst(notification).Src(notification.Element(0));
}

// The value is thrown away. Reading the register makes the thread depend on the send that fills
// it.
void AwaitAnswer(EmitContext& code, const NativeOperand& answer)
{
    code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(code.Null()).Src(answer);
}

// With an answer, unless the register is null.
void SendFence(EmitContext& code, const Fence& fence, DataPortKind port, const NativeOperand& answer)
{
    constexpr uint32_t kAnswers = 32;
    const bool answers = answer.file == RegisterFile::General;
    // The descriptor names Memory even when the fence goes to another port; the target of the send
    // is what tells the ports apart.
    const uint32_t descriptor =
        code.Descriptors().BuildWriteDescriptor({1, answers, true}, DataPortKind::Memory, WriteMessage::Fence,
                                                (answers ? kAnswers : 0) | fence.caches, 0);
    NativeStep send = code.Send(code.emitter.Encoder(AccessMode::Align1).TargetOf(port), descriptor,
                                {code.Source(0).reg, 1}, NativeType::U32, 8);
    send.NoMask().Dst(answer);
    if (fence.awaitsPixels)
        send.Checked();
}

// Some chips answer with data that nobody has; there a read that waits for the fence tells.
void AwaitByRead(EmitContext& code, const NativeOperand& zeros)
{
    // With the register of zeros sent as the header, this takes three registers in a row, which is
    // the 3 in Initialize.
    constexpr uint32_t kResponse = 2;
    code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(zeros).Src(Immediate(0));
    const uint32_t descriptor = code.Descriptors().BuildReadDescriptor({1, kResponse}, DataPortKind::ReadPort,
                                                                       ReadMessage::FenceReply, 0, 0);
    code.Send(code.emitter.Encoder(AccessMode::Align1).TargetOf(DataPortKind::ReadPort), descriptor,
              {zeros.reg, 1}, NativeType::U32, 8)
        .NoMask()
        .Dst(zeros.Next());
    AwaitAnswer(code, zeros.Next());
}

// Fences are all sent before the first is awaited, so two ports can work at once. On FamB a fence
// over memory and texels answers in the destination and the register behind it; on later
// generations one fence to Memory covers both.
void EmitFence(EmitContext& code, const Fence& fence)
{
    const NativeOperand answers = code.Destination(0).Plain();
    const bool hasTwoPorts = code.emitter.GetGeneration() <= Generation::FamB;
    const bool readsReply =
        fence.awaitsMemory && !hasTwoPorts && code.emitter.Hardware().Has(Workaround::FenceReturnsData);
    const bool isAnswered = fence.awaitsMemory && !readsReply;
    const bool fencesMemory = fence.coversMemory || (fence.coversTexels && !hasTwoPorts);
    const bool fencesTexels = fence.coversTexels && hasTwoPorts;

    if (fencesMemory)
        SendFence(code, fence, DataPortKind::Memory, isAnswered ? answers : code.Null());
    // Uses the second register even when no memory fence was sent, so each port keeps its place.
    if (fencesTexels)
        SendFence(code, fence, DataPortKind::RenderTarget, isAnswered ? answers.Next() : code.Null());
    if (isAnswered && fencesMemory)
        AwaitAnswer(code, answers);
    if (isAnswered && fencesTexels)
        AwaitAnswer(code, answers.Next());
    // These fences were sent without an answer, so the read must come after them.
    if (readsReply && (fencesMemory || fencesTexels))
        AwaitByRead(code, answers);

    // Only now may the others read what this thread wrote.
    if (fence.awaitsGroup) {
        SendToGateway(code, code.Source(0), 0, 8).NoMask();
        AwaitNotification(code);
    }
}

// The thread's header has the number of the barrier further down; source 1 is how many threads meet.
void EmitBarrier(EmitContext& code)
{
    // Brings the number to bits 24 to 27, where the mask keeps it: it starts at bit 12 of the
    // header on FamA and at bit 13 on the others.
    const uint32_t shift = code.emitter.GetGeneration() == Generation::FamA ? 12 : 11;
    const NativeOperand message = code.Destination(0).Plain();
    const NativeOperand control = message.Element(2);
    if (!code.Require(code.ir.Source(1).isImmediate))
        return;
    constexpr uint32_t kHasThreads = 0x40;
    const uint32_t threads = code.ir.Source(1).Immediate() & 0x3F;
    // Threads go to bits 9 to 14, the mark that they are given to bit 15, and the message's own
    // register to bits 16 to 23. With 8 threads and register 5 this is 0x2C8 << 9 = 0x59000.
    const uint32_t fields = (threads | kHasThreads | (message.reg & 0xFF) << 7) << 9;
    code.SetUp(NativeOpcode::ShiftLeft, NativeType::U32, 1)
        .Dst(control)
        .Src(code.Source(0).Plain().Element(2))
        .Src(Immediate(shift));
    // Must come before the Or, as it clears the bits that the fields then fill.
    code.SetUp(NativeOpcode::And, NativeType::U32, 1)
        .Dst(control)
        .Src(control)
        .Src(Immediate(kBarrierNumber));
    code.SetUp(NativeOpcode::Or, NativeType::U32, 1).Dst(control).Src(control).Src(Immediate(fields));
    SendToGateway(code, message, 0, 8).NoMask();
    AwaitNotification(code);
}

// Each thread hands in a flag and learns in how many channels of the group it is set.
void EmitCountingBarrier(EmitContext& code)
{
    constexpr uint32_t kCounts = 0x40000000;
    const NativeOperand message = code.Destination(1).Plain();
    const NativeOperand control = message.Element(2);
    const uint32_t flag = code.ir.ExtraSource(0).reg;
    code.SetUp(NativeOpcode::Move, NativeType::U32, 1).Dst(control).Src(code.Source(0).Element(0));
    code.SetUp(NativeOpcode::Or, NativeType::U32, 1).Dst(control).Src(control).Src(Immediate(kCounts));
    // With 32 channels the flag is read as a whole register. Flags are numbered in halves, so flag
    // 2 is register 1.
    code.SetUp(NativeOpcode::Move, NativeType::U32, 1)
        .Dst(message.Element(3))
        .Src(code.ir.width == 32 ? code.Architecture(ArchitectureRegister::Flag, flag >> 1).Element(0)
                                 : code.Flag(flag));
    SendToGateway(code, message, 1, code.ir.width).NoMask().Dst(code.Destination(0).Plain());
    AwaitNotification(code);
}

} // namespace

ErrorCode CIRSynchronise::Initialize(const SIRArguments&)
{
    // Four channels fill half a register, so a whole one takes a span of 2.
    const uint32_t inRegister = width == 4 ? 2 : 1;
    uint32_t message = 1;
    SIROperandCounts counts{.sources = 1, .destinations = 1};
    switch (opcode) {
    case IROpcode::MemoryFence: // one answer for each port, or what AwaitByRead needs
        message = home.generation <= Generation::FamB               ? 2
                  : home.hardware.Has(Workaround::FenceReturnsData) ? 3
                                                                    : 1;
        break;
    case IROpcode::ThreadGroupBarrier:
        counts.sources = 2;
        break;
    case IROpcode::ThreadGroupBarrierWithFlag:
        // Narrower programs and other generations have no such message here.
        if (home.generation != Generation::FamD || width < 8)
            return Refused();
        counts.destinations = 2;
        counts.extraSources = 1;
        break;
    default:
        return Refused();
    }
    const ErrorCode status = InitOperands(counts);
    if (!Ok(status))
        return status;
    Source(0).span = static_cast<uint8_t>(inRegister);
    if (counts.extraSources)
        ExtraSource(0).span = width == 32 ? 2 : 1;
    // The last destination is the one in which the message or the answers are kept. On FamB a
    // fence at width 4 gets 2 * 2 = 4.
    Destination(counts.destinations - 1).span = static_cast<uint8_t>(message * inRegister);
    return status;
}

// Initialize has refused other opcodes, so the last branch is the barrier with a flag.
void CIRSynchronise::Emit(EmitContext& code)
{
    if (opcode == IROpcode::MemoryFence)
        EmitFence(code, fence);
    else if (opcode == IROpcode::ThreadGroupBarrier)
        EmitBarrier(code);
    else
        EmitCountingBarrier(code);
}

} // namespace OXA
