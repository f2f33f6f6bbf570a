// Hidden counters of buffers that lie in the data of the stages: one message adds what all channels ask
// for, and returns the counter as it was before.
#include "ir/classes/message/surface_access.h"

#include "ir/emit/emit_message.h"

namespace OXA {
namespace {

constexpr uint32_t kCounterArea = 0x1FC; // of compute shaders, in their stage's data
constexpr uint32_t kAreaElement = 0;     // of the request
constexpr uint32_t kSumElement = 2;

// Counters are numbered as the unordered-access buffers.
uint32_t CounterOf(EmitContext& code, const CIRSurfaceAccess& ir)
{
    if (!code.Require(ir.access.resource == ILRegister::UAV))
        return 0;
    code.emitter.usedCounters |= uint64_t{1} << (ir.access.slot & 63);
    const SStageBindingLayout* layout = code.emitter.stage.layout;
    if (!layout)
        return ir.access.slot;
    return FindResource(code, ILRegister::UAV, ir.access.number, ir.access.slot).index - layout->firstUAV;
}

void SendRequest(EmitContext& code, const CIRSurfaceAccess& ir, const NativeOperand& request,
                 const NativeOperand& answer)
{
    code.SetUp(NativeOpcode::Move, NativeType::U32, 1)
        .Dst(request.At(kAreaElement))
        .Src(Immediate(ir.access.stage == SHADER_TYPE::Compute ? kCounterArea : 0));
    const uint32_t descriptor = code.Descriptors().BuildStageDataDescriptor(
        {.payload = 1, .response = 1}, StageDataOperation::CounterAdd, CounterOf(code, ir));
    code.Send(MessageTarget::StageData, descriptor, {request.reg, 1}, NativeType::U32, 8)
        .NoMask()
        .Dst(answer);
}

} // namespace

// The last channel of source 0 has the sum. The first element of the answer is the counter.
void EmitCounterMessage(EmitContext& code, const CIRSurfaceAccess& ir)
{
    const NativeOperand request = code.Destination(1).Plain();
    const bool subtracts = ir.Form().operation == static_cast<uint8_t>(AtomicOperation::Subtract);
    NativeOperand sum = code.Source(0);
    if (sum.file == RegisterFile::Immediate)
        sum.reg = subtracts ? 0 - sum.reg : sum.reg;
    else
        sum = code.Source(0, ir.width / 8 - 1).Plain().Element(7);
    if (subtracts && sum.file != RegisterFile::Immediate)
        sum = -sum;
    code.SetUp(NativeOpcode::Move, NativeType::S32, 1).Dst(request.At(kSumElement)).Src(sum);
    SendRequest(code, ir, request, code.Destination(0).Plain());
}

// Of two vertices that ask, the second one goes on where the first one stopped. An increment returns the
// counter before it, a decrement the one behind it.
void EmitVec4CounterMessage(EmitContext& code, const CIRSurfaceAccess& ir)
{
    const bool increments = ir.Form().operation == static_cast<uint8_t>(AtomicOperation::Increment);
    const uint32_t step = increments ? 1 : 0xFFFFFFFF;
    const uint32_t firstChange = increments ? 0 : 0xFFFFFFFF;
    const NativeOperand request = code.Destination(1).Plain();
    const auto add = [&code](const NativeOperand& to, const NativeOperand& a, const NativeOperand& b) {
        code.SetUp(NativeOpcode::Add, NativeType::S32, 1).Dst(to).Src(a).Src(b);
    };

    if (ir.width == 4) {
        code.SetUp(NativeOpcode::Move, NativeType::S32, 1).Dst(request.At(kSumElement)).Src(Immediate(step));
        SendRequest(code, ir, request, request);
        add(request, request.Element(0), Immediate(firstChange));
        NativeOperand result = request.Rows(0, 4, 1);
        result.swizzle = ReplicateSwizzle(0);
        code.Vec4Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(result);
        return;
    }

    const NativeOperand steps = request.Next();
    code.SetUp(NativeOpcode::Move, NativeType::S32, 8).Dst(steps).Src(Immediate(0));
    code.Vec4Op(NativeOpcode::Move, NativeType::S32).Dst(steps).Src(Immediate(step));
    add(request.At(kSumElement), steps.Element(0), steps.Element(4));
    // What the first vertex did, if the second one asks, too: all but one step.
    add(steps.At(1), request.Element(kSumElement), Immediate(0 - step));
    SendRequest(code, ir, request, request);
    add(steps, request.Element(0), Immediate(firstChange));
    add(steps.At(4), steps.Element(0), steps.Element(1));
    NativeOperand result = steps;
    result.swizzle = ReplicateSwizzle(0);
    code.Vec4Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(result);
}

} // namespace OXA
