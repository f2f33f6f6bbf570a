// Buffers without a format: dwords at a byte address, or at a byte within a structure.
#include "translate/scalar/handlers.h"
#include "translate/scalar/memory_access.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

struct BufferMessages
{
    ILRegister kind;
    IROpcode read[2]; // raw, structured
    IROpcode write[2];
};

constexpr BufferMessages kMessages[] = {
    {ILRegister::Resource, {SurfaceReadResource, SurfaceReadResourceStructured}, {None, None}},
    {ILRegister::ConstantBuffer, {SurfaceReadRaw, None}, {None, None}},
    {ILRegister::UAV, {SurfaceReadRaw, SurfaceReadStructured}, {SurfaceWriteRaw, SurfaceWriteStructured}},
    {ILRegister::SharedMemory,
     {SurfaceReadShared, SurfaceReadShared},
     {SurfaceWriteShared, SurfaceWriteShared}},
};

// Source 0 is a byte address, or a structure and source 1 a byte within it.
bool IsStructured(const ScalarOperation& op)
{
    const ILOpcode opcode = op.il.GetHeader().opcode;
    return opcode == ILOpcode::LoadStructured || opcode == ILOpcode::StoreStructured;
}

// The memory of a thread group is one buffer for all its variables.
IRValue AddressInGroup(ScalarOperation& op, const MemoryOperand& memory, IRValue offset,
                       const IRValue* structure)
{
    const IRTarget into(op.Scratch(0), SShaderWriteMask::X);
    const auto stride = IRValue::Immediate(memory.stride);
    if (structure && std::has_single_bit(memory.stride)) {
        const auto shift = static_cast<uint32_t>(std::countr_zero(memory.stride));
        op.Op(Vec4ShiftLeft).Dst(into).Src(*structure).Src(IRValue::Immediate(shift));
        op.Op(Vec4AddS32).Dst(into).Src(into.reg).Src(offset);
        offset = into.reg;
    } else if (structure) {
        const IROpcode multiplyAdd =
            memory.stride <= INT16_MAX ? ScalarMultiplyAddS32ByS16 : ScalarMultiplyAddU32;
        op.Op(multiplyAdd).Dst(into).Src(*structure).Src(stride).Src(offset);
        offset = into.reg;
    }
    if (memory.base != 0) {
        op.Op(Vec4AddS32).Dst(into).Src(offset).Src(IRValue::Immediate(memory.base));
        offset = into.reg;
    }
    return offset;
}

MemoryRequest Begin(ScalarOperation& op, const MemoryOperand& memory, IROpcode (BufferMessages::*opcodes)[2])
{
    MemoryRequest request;
    const auto inGroup = [&](const IRValue& offset, const IRValue* structure) {
        IRValue address = 0; // has one component, whatever the program writes
        op.WithComponents(SShaderWriteMask::X,
                          [&] { address = AddressInGroup(op, memory, offset, structure); });
        return address;
    };
    const BufferMessages* row = std::ranges::find(kMessages, memory.kind, &BufferMessages::kind);
    if (row != std::end(kMessages))
        request.opcode = (row->*opcodes)[IsStructured(op)];

    const IRValue first = ReadMemorySource(op, 0);
    if (!IsStructured(op)) {
        request.Add(memory.IsShared() ? inGroup(first, nullptr) : first);
        return request;
    }
    const IRValue offset = ReadMemorySource(op, 1);
    if (memory.IsShared()) {
        request.Add(inGroup(offset, &first));
    } else {
        request.Add(first);
        request.Add(offset);
    }
    return request;
}

} // namespace

void TranslateBufferLoad(ScalarOperation& op)
{
    const uint32_t buffer = 1 + IsStructured(op);
    const SShaderSwizzle swizzle = op.il.GetSourceRegister(buffer).Swizzle();
    const MemoryOperand memory = FindMemorySource(op.ir, op.setup, op.stage, op.il, buffer);
    MemoryRequest request = Begin(op, memory, &BufferMessages::read);
    request.components = ComponentsOfResult(op, swizzle);
    const uint32_t dwords = op.Scratch(1);
    ReadMemory(op, memory, request, dwords);
    StoreMemoryResult(op, dwords, swizzle);
}

void TranslateBufferStore(ScalarOperation& op)
{
    const MemoryOperand memory = FindMemoryDestination(op.ir, op.setup, op.stage, op.il, 0);
    MemoryRequest request = Begin(op, memory, &BufferMessages::write);
    request.components = op.il.GetDestinationRegister(0).writeMask;
    WriteMemory(op, memory, request, ReadMemorySource(op, 1 + IsStructured(op), request.components));
}

} // namespace OXA
