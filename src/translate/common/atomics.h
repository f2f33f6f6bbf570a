// Atomic operations, for both paths: on dwords of buffers and of the thread group's memory, on texels, and on
// the counters that buffers have beside their data.
#pragma once

#include "translate/common/buffers.h"
#include "translate/common/typed_surfaces.h"

namespace OXA {

// Puts the address into the request, in one of three ways. Formatted memory is addressed as
// texels, and only there does hasSample matter. Other buffers take source 0 as their single
// address. Structured ones have two components in it: the second goes where the others pass their
// address, the first is the additional last argument.
template <class Operation>
SurfaceAddress AddAtomicPlace(Operation& op, const MemoryOperand& memory, MemoryRequest& request,
                              bool hasSample)
{
    if (memory.HasFormat())
        return AddTexelPlace(op, memory, request, hasSample);
    if (memory.data != SHADER_RESOURCE_RETURN_TYPE::Structured)
        return AddBufferPlace(op, memory, request, ReadMemorySource(op, 0), {});
    const IRValue place = ReadMemorySource(op, 0, SShaderWriteMask::XY);
    return AddBufferPlace(op, memory, request, place.Channel(1), place.Channel(0));
}

// The row names the operation on a raw buffer. The programs' decrement is an addition; it returns the new
// value.
template <class Operation>
void TranslateAtomic(Operation& op)
{
    constexpr SShaderSwizzle kOnlyX = ReplicateSwizzle(0);
    const SurfaceForm& form = SurfaceFormOf(op.row.opcode);
    const bool isDecrement = op.il.GetHeader().opcode == ILOpcode::AtomicReturnDecrement;
    // A decrement reads no operand from the program, as its -1 is made below.
    const uint32_t values = isDecrement ? 0 : form.OperandCount();
    const MemoryOperand memory =
        FindMemoryDestination(op.ir, op.setup, op.stage, op.il, form.returns, MemoryPlace::Anywhere);
    MemoryRequest request{.components = SShaderWriteMask::X};
    // Source 0 is the place and the operands follow; one source more is the sample. With two
    // operands, four sources have a sample and three have none.
    const SurfaceAddress address = AddAtomicPlace(op, memory, request, op.SourceCount() > 1 + values);

    const uint32_t old = op.NewValue();
    // Needs the address, so the place has to be added before.
    request.opcode = AtomicOpcode(form, address, PathOf(op.setup));
    for (uint32_t i = 1; i <= values; ++i)
        request.Add(ReadMemorySource(op, i));
    const auto minusOne = IRValue::Immediate(~0u);
    if (isDecrement) {
        const IRTarget step(op.NewValue(), SShaderWriteMask::X, IRDataType::U32);
        op.WithComponents(SShaderWriteMask::X, [&] { op.Op(IROpcode::Vec4Move).Dst(step).Src(minusOne); });
        request.Add(step.reg);
    }
    ChangeMemory(op, memory, request, old);
    // Memory hands back what it held before the addition, so -1 is added once more. A 5 becomes 4
    // in memory, 5 arrives in old, and the program gets 4.
    if (isDecrement)
        op.WithComponents(SShaderWriteMask::X, [&] {
            op.Op(IROpcode::Vec4AddS32).Dst({old, SShaderWriteMask::X}).Src(old).Src(minusOne);
        });
    if (form.returns)
        StoreMemoryResult(op, old, kOnlyX);
}

// The count is stored as it arrives, without the correction that TranslateAtomic makes for its
// decrement.
template <class Operation>
void TranslateCounter(Operation& op)
{
    const MemoryOperand memory = FindMemoryDestination(op.ir, op.setup, op.stage, op.il, 1);
    if (memory.kind != ILRegister::UAV)
        op.Refuse();
    const bool isShared = op.setup.sharesCounters;
    const bool isUp = op.il.GetHeader().opcode == ILOpcode::CounterIncrement;
    MemoryRequest request{.opcode =
                              CounterOpcode(isUp ? AtomicOperation::Increment : AtomicOperation::PreDecrement,
                                            PathOf(op.setup), isShared),
                          .components = SShaderWriteMask::X};
    // One message counts for all channels, which no predicate divides.
    if (isShared && op.il.GetHeader().hasPredicate)
        op.Refuse();
    // The shared counter takes its step as an operand on this path. It is 1 in both directions,
    // because the opcode already says which way to count.
    if (isShared && !Operation::kIsVec4) {
        const IRTarget step(op.NewValue(), SShaderWriteMask::X, IRDataType::U32);
        op.WithComponents(SShaderWriteMask::X,
                          [&] { op.Op(IROpcode::Vec4Move).Dst(step).Src(IRValue::Immediate(1u)); });
        request.Add(step.reg);
    }
    const uint32_t count = op.NewValue();
    ChangeMemory(op, memory, request, count);
    StoreMemoryResult(op, count, ReplicateSwizzle(0));
}

} // namespace OXA
