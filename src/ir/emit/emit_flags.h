// Flags of single channels. Only a compare writes those: any other instruction sets a whole flag register.
#pragma once

#include "ir/emit/emit_helpers.h"

namespace OXA {

// Some products compare no more than eight channels at a time.
inline uint32_t ChannelsOfCompare(const EmitContext& code)
{
    return code.emitter.Hardware().Has(Workaround::FlagWritesInHalves) ? 8 : 16;
}
// Inside, Op means as many channels as one compare takes.
template <class Body>
void ForEachCompare(EmitContext& code, Body body)
{
    code.ForEachPart(ChannelsOfCompare(code), body);
}

// Gives every enabled channel of the instruction the same flag, from this flag register on.
void SetFlagsOfEnabledChannels(EmitContext& code, uint32_t flag, bool value);

// Enabled channels get their flags of the other register, unless it is the same.
void MoveFlags(EmitContext& code, uint32_t to, uint32_t from);

// Each channel gets 1 where its flag is set, and otherwise 0.
void NumberFlags(EmitContext& code, uint32_t flag, const NativeOperand& into);

// Each channel gets its flag of the other register. The scratch register holds a value a channel.
void CopyFlagsOfChannels(EmitContext& code, uint32_t to, uint32_t from, const NativeOperand& scratch);

} // namespace OXA
