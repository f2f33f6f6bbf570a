// Threads of a group that wait for each other, and for what they wrote to memory.
#include "ir/classes/message/synchronise.h"
#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "translate/fences.h"
#include "translate/scalar/translator.h"
#include "translate/stage/compute/operations.h"
#include "translate/stage/compute/translator.h"

namespace OXA {
namespace {

// Of the thread's header: which barrier is that of its group.
constexpr uint32_t kBarrierNumber = 0x0F000000;

} // namespace

void TranslateSynchronise(ScalarOperation& op)
{
    constexpr uint8_t kSampledMemory = 16;
    const auto& stage = static_cast<const CComputeShaderTranslator&>(op.stage);
    const uint32_t scope = op.il.GetHeader().scope;
    const CShaderResourceDecl& uavs = *op.setup.program->uavs;

    Fence fence = {.awaitsMemory = true,
                   .awaitsGroup = (scope & ILScope::ThreadsInGroup) != 0 && stage.HasSeveralThreads()};
    if ((scope & (ILScope::GroupUAVMemory | ILScope::GlobalUAVMemory)) != 0 && uavs.GetCount() != 0)
        CoverUAVs(uavs, op.setup.generation, fence);
    const bool reachesSampler = (scope & ILScope::Fence) != 0 && op.setup.generation >= Generation::FamC;
    if (reachesSampler && fence.coversMemory)
        fence.caches = kSampledMemory;

    const uint32_t message = op.context.translated.Take(1);
    op.ir.Op(IROpcode::ScalarAnd, 8)
        .NoMask()
        .Dst(message)
        .Src(op.context.threadHeader())
        .Src(IRValue::Immediate(kBarrierNumber));
    op.ir.Op(IROpcode::MemoryFence, 8).NoMask().Src(message).Set(&CIRSynchronise::fence, fence);
    if (reachesSampler)
        op.ir.Op(IROpcode::SampleFence, 8).Src(op.context.threadHeader());
}

} // namespace OXA
