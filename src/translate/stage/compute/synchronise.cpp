// Threads of a group that wait for each other, and for what they wrote to memory.
#include "ir/classes/message/synchronise.h"
#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "shader/compute_shader.h"
#include "translate/common/synchronise.h"
#include "translate/scalar/lanes.h"
#include "translate/scalar/translator.h"
#include "translate/stage/compute/operations.h"
#include "translate/stage/compute/translator.h"

namespace OXA {
namespace {

// Of the thread's header: which barrier is that of its group. FamD has twice as many.
constexpr uint32_t kBarrierElement = 2;
uint32_t BarrierNumberField(Generation generation)
{
    return generation >= Generation::FamD ? 0x8F000000 : 0x0F000000;
}

} // namespace

void TranslateSynchronise(ScalarOperation& op)
{
    constexpr uint8_t kSampledMemory = 16;
    const auto& stage = static_cast<const CComputeShaderTranslator&>(op.stage);
    const uint32_t scope = op.il.GetHeader().scope;
    const CShaderResourceDecl& uavs = *op.setup.program->uavs;
    // Pointers may come with the arguments, and lead to buffers that nobody declares.
    const bool writesMemory = uavs.GetCount() != 0 || stage.Properties().use.accessesAnyMemory;

    Fence fence = {.awaitsMemory = true,
                   .awaitsGroup = (scope & ILScope::ThreadsInGroup) != 0 && stage.HasSeveralThreads()};
    if ((scope & (ILScope::GroupUAVMemory | ILScope::GlobalUAVMemory)) != 0 && writesMemory)
        CoverUAVs(uavs, op.setup.generation, fence);
    const bool reachesSampler = (scope & ILScope::Fence) != 0 && op.setup.generation >= Generation::FamC;
    if (reachesSampler && fence.coversMemory)
        fence.caches = kSampledMemory;

    const uint32_t message = op.context.translated.Take(1);
    op.ir.Op(IROpcode::ScalarAnd, 8)
        .NoMask()
        .Dst(message)
        .Src(op.context.threadHeader())
        .Src(IRValue::Immediate(BarrierNumberField(op.setup.generation)));
    op.ir.Op(IROpcode::MemoryFence, 8).NoMask().Src(message).Set(&CIRSynchronise::fence, fence);
    if (reachesSampler)
        op.ir.Op(IROpcode::SampleFence, 8).Src(op.context.threadHeader());
}

// Counts the lanes of the group whose source is zero, or those where it is not.
void TranslateSynchroniseWithResult(ScalarOperation& op)
{
    constexpr uint32_t kCountsNonZero = 13, kMostLanes = 0xFFFF;
    const bool countsNonZero = op.il.GetHeader().scope == kCountsNonZero;
    const uint32_t votes = op.Scratch(0), lanes = op.translator.DispatchedChannels();
    LoadBallot(op, countsNonZero ? ILComparison::NotEqual : ILComparison::Equal, votes);
    // Every lane has the votes of all. The last thread of a group may have none in its upper half.
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const uint32_t word = op.context.translated.Take(op.context.registersPerValue);
        op.One(IROpcode::ScalarShiftRight, half)
            .NoMask()
            .Dst(word)
            .Src(IRValue(op.RegisterOf(votes, 0, 0)).Element(0))
            .Src(IRValue::Immediate(half * op.setup.simdMode));
        op.One(IROpcode::FlagLoadWord, half)
            .Src(IRValue(word).Element(0))
            .ExtraDst(op.context.flags(op.Flag(), 0, half));
    }

    const IRValue flags = op.Tested(0);
    const uint32_t message = op.context.translated.Take(1), count = op.context.translated.Take(1);
    // This barrier looks for its number in the first dword.
    op.ir.Op(IROpcode::ScalarAnd, 8)
        .NoMask()
        .Dst(message)
        .Src(IRValue(op.context.threadHeader()).Element(kBarrierElement))
        .Src(IRValue::Immediate(BarrierNumberField(op.setup.generation)));
    CIRStep barrier = op.ir.Op(IROpcode::ThreadGroupBarrierWithFlag, lanes);
    barrier.Dst(count).Src(message).ExtraSrc(flags).Set(&CIRSynchronise::fence, Fence{.awaitsGroup = true});
    if (CIRInstruction* ir = barrier.Get())
        ir->ExtraSource(0).span = static_cast<uint8_t>(op.HalfCount());
    op.Compute(IROpcode::Vec4And).Src(IRValue(count).Element(0)).Src(IRValue::Immediate(kMostLanes));
    op.Store();
}

} // namespace OXA
