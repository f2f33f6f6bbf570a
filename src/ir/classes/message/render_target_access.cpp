/*
 * Puts the header of a render target message at the front of its payload, skipping registers that
 * need no copy, then sets the sample in dword 0.
 */
#include "ir/classes/message/render_target_access.h"

namespace OXA {

void PutTargetHeader(EmitContext& code, const CIRMessage& message, const RenderTargetAccess& access,
                     const NativeOperand& payload)
{
    const uint32_t first = message.GetRegularSourceCount() - kTargetHeaderRegisters;
    for (uint32_t i = 0; i < kTargetHeaderRegisters; ++i)
        if (message.NeedsPayloadCopy(i, 1))
            code.SetUp(NativeOpcode::Move, NativeType::U32, 8)
                .Dst(payload.Next(i))
                .Src(code.Source(first + i));

    // Must follow the copy, which would overwrite it. No shift is made: the source has to hold the
    // sample in bits 6 to 9 already, 3 as 0xC0.
    if (!access.isPerSample || message.Source(first - 1).isImmediate)
        return;
    constexpr uint32_t kSample = 0x3C0;
    const NativeOperand fields = payload.Element(0);
    code.SetUp(NativeOpcode::And, NativeType::U32, 1).Dst(fields).Src(fields).Src(Immediate(~kSample));
    code.SetUp(NativeOpcode::Or, NativeType::U32, 1)
        .Dst(fields)
        .Src(fields)
        .Src(code.Source(first - 1).Element(0));
}

} // namespace OXA
