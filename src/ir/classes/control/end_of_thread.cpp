/*
 * Sends the message that ends the thread, from the register of the destination, which is filled
 * from source 0 first.
 */
#include "ir/classes/control/end_of_thread.h"

#include "ir/emit/emit_helpers.h"

namespace OXA {

ErrorCode CIREndOfThread::Initialize(const SIRArguments&)
{
    const ErrorCode status = InitOperands({.sources = 1, .destinations = 1});
    if (Ok(status))
        Source(0).span = 1;
    return status;
}

void CIREndOfThread::Emit(EmitContext& code)
{
    const NativeOperand message = code.Destination(0);
    // When both share a register the message is already in place, and no move is needed.
    if (Destination(0).reg != Source(0).reg)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(message).Src(0);
    code.Send(MessageTarget::ThreadEnd, code.Descriptors().BuildThreadEndDescriptor(), {message.reg, 1},
              NativeType::U32, 8);
}

} // namespace OXA
