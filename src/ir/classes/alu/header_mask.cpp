/*
 * Copies a message header into destination 0, unless the source is no register or is that same
 * register already.
 */
#include "ir/classes/alu/header_mask.h"

namespace OXA {

void CopyHeader(EmitContext& code, uint32_t source)
{
    const SIRSource& header = code.ir.Source(source);
    if (header.IsRegister() && header.reg != code.ir.Destination(0).reg)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8)
            .Dst(code.Register(code.ir.Destination(0).reg))
            .Src(code.Register(header.reg));
}

} // namespace OXA
