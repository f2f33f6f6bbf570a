// Waits for what the thread wrote to memory, for both paths. Threads of a compute group wait for each other,
// too: their stage has an operation of its own.
#pragma once

#include "il/il_state.h"
#include "ir/classes/message/synchronise.h"
#include "translate/translator.h"

namespace OXA {

// All unordered accesses of the program. FamA has two ways to memory, which its fences serve one by one.
inline void CoverUAVs(const CShaderResourceDecl& uavs, Generation generation, Fence& fence)
{
    if (generation > Generation::FamA) {
        fence.coversMemory = true;
        return;
    }
    for (uint32_t uav = uavs.GetMinNumber(); uav <= uavs.GetMaxNumber(); ++uav) {
        if (!uavs.IsDeclared(uav))
            continue;
        fence.coversTexels |= HasTexels(uavs.GetReturnType(uav));
        fence.coversMemory |= !HasTexels(uavs.GetReturnType(uav));
    }
}

template <class Operation>
void TranslateMemoryFence(Operation& op)
{
    constexpr uint32_t kUAVs = ILScope::GroupUAVMemory | ILScope::GlobalUAVMemory | ILScope::Ordered;
    constexpr uint8_t kSampledMemory = 16;
    const uint32_t scope = op.il.GetHeader().scope;
    const bool isComplete = (scope & ILScope::Fence) != 0 && op.setup.generation != Generation::FamA;
    const CShaderResourceDecl& uavs = *op.setup.program->uavs;
    if (uavs.GetCount() == 0 || (!isComplete && !(scope & kUAVs)))
        return;

    Fence fence;
    CoverUAVs(uavs, op.setup.generation, fence);
    // Only who waits is sure of the order between two ways to memory.
    fence.awaitsMemory = isComplete || (fence.coversTexels && fence.coversMemory);
    fence.awaitsPixels = (scope & ILScope::Ordered) != 0;
    const bool reachesSampler = isComplete && op.setup.generation >= Generation::FamC;
    if (reachesSampler)
        fence.caches = kSampledMemory;
    op.stage.counters.hasFence |= isComplete && !reachesSampler;

    constexpr uint32_t kRegisterDwords = 8;
    op.ir.Op(IROpcode::MemoryFence, kRegisterDwords)
        .NoMask()
        .Src(op.context.threadHeader())
        .Set(&CIRSynchronise::fence, fence);
    if (reachesSampler)
        op.ir.Op(IROpcode::SampleFence, kRegisterDwords).Src(op.context.threadHeader());
}

} // namespace OXA
