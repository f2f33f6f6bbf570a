// Flag registers: one bit for each channel.
#include "ir/classes/alu/transfer/emitters.h"

namespace OXA {

void EmitFlagCopy(EmitContext& code, const CIRKind0Instruction& ir)
{
    const uint32_t to = ir.ExtraDestination(0).reg;
    const uint32_t from = ir.ExtraSource(0).reg;
    if (to != from)
        code.SetUp(NativeOpcode::Move, NativeType::U16, 1).Dst(code.Flag(to)).Src(code.Flag(from));
}

} // namespace OXA
