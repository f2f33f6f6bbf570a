#include "ir/classes/alu/half_register_move.h"

#include "ir/emit/emit_helpers.h"

namespace OXA {
namespace {

constexpr uint32_t kHalf = 4; // dwords

// Each half gets a dword of its own. The second one first: it may lie where the first half goes.
void FillHalves(EmitContext& code)
{
    for (const uint32_t half : {1, 0})
        code.SetUp(NativeOpcode::Move, NativeType::U32, kHalf)
            .Dst(code.Destination(0).Plain().At(half * kHalf))
            .Src(code.Source(0).Plain().Element(half));
}

// One element for the channels of the first half, and the one that lies a half further for the others.
void ReplicateElement(EmitContext& code)
{
    if (code.Require(code.ir.width == 8 || code.ir.width == 16))
        code.Op(NativeOpcode::Move, NativeType::U32, 8)
            .Dst(0)
            .Src(code.Source(0).Plain().Rows(kHalf, kHalf, 0));
}

} // namespace

ErrorCode CIRHalfRegisterMove::Initialize(const SIRArguments& arguments)
{
    const ErrorCode status = InitOperands({.sources = 1, .destinations = 1});
    if (Ok(status))
        Source(0).span = Destination(0).span = static_cast<uint8_t>(arguments.registers);
    return status;
}

void CIRHalfRegisterMove::Emit(EmitContext& code)
{
    switch (opcode) {
    case IROpcode::HalfRegisterBroadcast:
        return FillHalves(code);
    case IROpcode::HalfRegisterReplicate:
        return ReplicateElement(code);
    default:
        return code.Fail();
    }
}

} // namespace OXA
