/*
 * Copies one run of registers out of an array into a block with dword moves. Initialize sets the
 * spans that Emit works from, and the tie offers the block a place inside the array, where Emit
 * finds nothing to move.
 */
#include "ir/classes/alu/register_arrays.h"
#include "ir/emit/emit_helpers.h"

namespace OXA {

ErrorCode CIRRegisterBlockCopy::Initialize(const SIRArguments& arguments)
{
    if (width < 8)
        return Refused();
    const ErrorCode status = InitOperands({.sources = 2, .destinations = 1});
    if (Ok(status)) {
        Source(1).span = static_cast<uint8_t>(arguments.arrayRegisters);
        Destination(0).span = static_cast<uint8_t>(arguments.blockRegisters);
    }
    return status;
}

SIRTie CIRRegisterBlockCopy::GetTiedSource(uint32_t destination, uint32_t offset) const
{
    if (destination != 0 || !Source(0).isImmediate)
        return CIRInstruction::GetTiedSource(destination, offset);
    return {SIRTie::kPartOfArray, 1, FirstRegister() + offset};
}

void CIRRegisterBlockCopy::Emit(EmitContext& code)
{
    if (!code.Require(Source(0).isImmediate))
        return;
    const uint32_t from = Source(1).reg + FirstRegister();
    const uint32_t to = Destination(0).reg;
    if (from == to)
        return;

    // Array and block may overlap.
    const uint32_t count = Destination(0).span;
    // At width 16 a move covers two registers. A count of 4 takes two moves, while 3 falls back to
    // single registers, since a last pair would run past the end.
    const uint32_t step = count % (width / 8) == 0 ? width / 8 : 1;
    for (uint32_t done = 0; done < count; done += step) {
        // Upward moves start at the top: from 10 to 11 with three single registers, 12 goes to 13
        // before 11 overwrites it.
        const uint32_t i = from < to ? count - step - done : done;
        code.Op(NativeOpcode::Move, NativeType::U32, 8 * step)
            .Quarter(channelGroup + i % (width / 8))
            .Dst(code.Register(to + i))
            .Src(code.Register(from + i));
    }
}

} // namespace OXA
