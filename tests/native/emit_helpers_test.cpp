#include "ir/emit_message.h"

#include "shared/ir_home.h"
#include "shared/plain_instruction.h"
#include "support/chunk_buffer.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

// The examples of ir/emit_helpers.h.
void EmitVec4TwoSources(EmitContext& code, NativeOpcode opcode, NativeType type)
{
    code.Vec4Op(opcode, type).Dst(0).Src(0).Src(1);
}

void EmitMultiplyAdd32(EmitContext& code, NativeType type)
{
    code.ForEachHalf([&] {
        code.Op(NativeOpcode::Multiply, type)
            .Dst(code.Accumulator())
            .Src(0)
            .Src(code.Source(1).As(NativeType::U16));
        code.Op(NativeOpcode::MultiplyHigh, type).WriteAccumulator().Dst(code.Null()).Src(0).Src(1);
        code.Op(NativeOpcode::Add, type).Dst(0).Src(code.Accumulator()).Src(2);
    });
}

void EmitStageWrite(EmitContext& code, const CIRInstructionEx& message, uint32_t offset)
{
    PayloadWriter payload(code, message);
    payload.Header(code.Source(0));
    payload.AddSources(1, message.GetRegularSourceCount());
    payload.Send(MessageTarget::StageData, code.Descriptors().BuildStageDataDescriptor(
                                               payload.Shape(), StageDataOperation::ScalarWrite, offset));
}

TEST(EmitHelpers, Compile)
{
    (void)EmitVec4TwoSources;
    (void)EmitMultiplyAdd32;
    (void)EmitStageWrite;
}

} // namespace
} // namespace OXA
