// Atomic operations: on dwords of buffers and of the thread group's memory, on texels, and on the counters
// that buffers have beside their data.
#include "translate/scalar/handlers.h"
#include "translate/scalar/memory_access.h"

namespace OXA {
namespace {

// Atomics return a single dword, which every component of the result takes.
constexpr SShaderSwizzle kOnlyX = ReplicateSwizzle(0);

SurfaceAddress AddPlace(ScalarOperation& op, const MemoryOperand& memory, MemoryRequest& request,
                        bool hasSample)
{
    // Adds the address to the request. It has to run before the operands of the operation are
    // added, since they follow the address.
    if (memory.HasFormat())
        return AddTexelPlace(op, memory, request, hasSample);
    if (memory.data != SHADER_RESOURCE_RETURN_TYPE::Structured)
        return AddBufferPlace(op, memory, request, ReadMemorySource(op, 0), {});
    // Source 0 has the structure in x and the byte within it in y, while AddBufferPlace takes the
    // byte first.
    const IRValue place = ReadMemorySource(op, 0, SShaderWriteMask::XY);
    return AddBufferPlace(op, memory, request, place.Channel(1), place.Channel(0));
}

// An exchange of a value for itself.
bool ChangesNothing(const ScalarOperation& op, const SurfaceForm& form)
{
    // Exchanging 7 for 7 leaves memory as it was, so a read gives the same result. The raw
    // immediates are compared, which is why negated ones don't qualify.
    const SShaderSourceRegisterToken& expected = op.il.GetSourceRegister(1);
    const SShaderSourceRegisterToken& stored = op.il.GetSourceRegister(2);
    return form.returns && form.OperandCount() == 2 && expected.kind == ILRegister::Immediate &&
           stored.kind == ILRegister::Immediate && !expected.negate && !stored.negate &&
           op.il.GetSourceImmediateValue(1, 0) == op.il.GetSourceImmediateValue(2, 0);
}

} // namespace

// The row names the operation on a raw buffer. The programs' decrement is an addition; it returns the new
// value.
void TranslateAtomic(ScalarOperation& op)
{
    const SurfaceForm& form = SurfaceFormOf(op.row.opcode);
    const bool isDecrement = op.il.GetHeader().opcode == ILOpcode::AtomicReturnDecrement;
    // The decrement has no operand in the program. Its -1 is made below.
    const uint32_t values = isDecrement ? 0 : form.OperandCount();
    // The last argument is the index of the destination that names the memory: where a value is
    // returned, destination 0 is the result and the memory comes second.
    const MemoryOperand memory = FindMemoryDestination(op.ir, op.setup, op.stage, op.il, form.returns);
    MemoryRequest request{.components = SShaderWriteMask::X};
    // Sources are the place, then the values. One more than that is the sample: with two values, a
    // fourth source.
    const SurfaceAddress address = AddPlace(op, memory, request, op.SourceCount() > 1 + values);

    // Scratch 0 may hold the computed address, so the old value and the -1 use 1 and 2.
    const uint32_t old = op.Scratch(1);
    if (ChangesNothing(op, form)) {
        request.opcode = ReadMessageAt(memory, address);
        ReadMemory(op, memory, request, old);
        return StoreMemoryResult(op, old, kOnlyX);
    }
    request.opcode = AtomicOpcode(form, address, SurfacePath::Scalar);
    for (uint32_t i = 1; i <= values; ++i)
        request.Add(ReadMemorySource(op, i));
    const IRTarget step(op.Scratch(2), SShaderWriteMask::X, IRDataType::U32);
    const auto minusOne = IRValue::Immediate(~0u);
    if (isDecrement) {
        op.WithComponents(SShaderWriteMask::X, [&] { op.Op(IROpcode::Vec4Move).Dst(step).Src(minusOne); });
        request.Add(step.reg);
    }
    ChangeMemory(op, memory, request, old);
    if (isDecrement)
        op.WithComponents(SShaderWriteMask::X, [&] {
            // The addition returns the value from before it. If memory held 5 it now holds 4, and
            // adding -1 again gives the program 4. At 0 both wrap to 0xFFFFFFFF.
            op.Op(IROpcode::Vec4AddS32).Dst({old, SShaderWriteMask::X}).Src(old).Src(minusOne);
        });
    if (form.returns)
        StoreMemoryResult(op, old, kOnlyX);
}

void TranslateCounter(ScalarOperation& op)
{
    const MemoryOperand memory = FindMemoryDestination(op.ir, op.setup, op.stage, op.il, 1);
    // Only UAVs have such a counter.
    if (memory.kind != ILRegister::UAV)
        op.Refuse();
    const uint32_t count = op.Scratch(1);
    // The request has neither address nor operands, as the opcode of the row says all that is done
    // to the counter.
    ChangeMemory(op, memory, {.opcode = op.row.opcode, .components = SShaderWriteMask::X}, count);
    StoreMemoryResult(op, count, kOnlyX);
}

} // namespace OXA
