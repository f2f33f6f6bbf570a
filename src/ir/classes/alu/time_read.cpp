/*
 * Copies the time counter into a register, after bringing over the old elements that a tied source
 * holds in another register.
 */
#include "ir/classes/alu/time_read.h"

#include "ir/emit/emit_helpers.h"

namespace OXA {

ErrorCode CIRTimeRead::Initialize(const SIRArguments& arguments)
{
    const ErrorCode status = InitOperands({.destinations = 1});
    if (Ok(status))
        Destination(0).span = static_cast<uint8_t>(arguments.registers);
    return status;
}

void CIRTimeRead::Emit(EmitContext& code)
{
    if (TiedSourceCount() != 0 && TiedSource(0).IsRegister() && TiedSource(0).reg != Destination(0).reg) {
        const SIRSource& old = TiedSource(0);
        code.Vec4SetUp(NativeOpcode::Move, NativeType::U32, old.span == 2 ? 8 : width)
            .Dst(code.Destination(0).Masked(old.TiedMask()))
            .Src(code.Register(old.reg));
    }
    // The region repeats the same four elements, so eight channels are enough: a width of 16 is
    // cut to 8.
    code.Vec4SetUp(NativeOpcode::Move, NativeType::U32, std::min<uint32_t>(width, 8))
        .Dst(0)
        .Src(code.Architecture(ArchitectureRegister::TimeCounter).Rows(0, 4, 1));
}

} // namespace OXA
