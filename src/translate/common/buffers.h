// Buffers without a format, for both paths: dwords at a byte address, or at a byte within a structure.
#pragma once

#include "device/products.h"
#include "translate/common/mapping_status.h"
#include "translate/operand_location.h"
#include "translate/translator.h"

namespace OXA {

// Clients bind buffers of structures like any other where the hardware is slow with them.
inline bool IsBoundAsRaw(const STranslationSetup& setup)
{
    return setup.generation >= Generation::FamD && setup.client == COMPILER_CLIENT_TYPE::Direct3D10 &&
           setup.hardware.Has(Workaround::UntypedStructuredAccess);
}

// The number of a structure whose bytes the kernel counts itself. Far behind the buffer's end they would
// begin at 0 again, and the hardware couldn't see that nothing is there.
template <class Operation>
IRValue LimitStructure(Operation& op, const MemoryOperand& memory, const IRValue& structure)
{
    if (memory.IsShared() || memory.HasAddress() || memory.stride == 0)
        return structure;
    const IRTarget limited(op.NewValue(), SShaderWriteMask::X);
    const auto last = IRValue::Immediate(UINT32_MAX / memory.stride - 1);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4MinimumU32).Dst(limited).Src(structure.Channel(0)).Src(last);
    });
    return limited.reg;
}

// In bytes from the buffer's begin. The memory of a thread group is one buffer for all its variables.
template <class Operation>
IRValue AddressInBuffer(Operation& op, const MemoryOperand& memory, IRValue offset,
                        std::optional<IRValue> structure)
{
    using enum IROpcode;
    if (structure)
        structure = LimitStructure(op, memory, *structure);
    const IRTarget into(op.NewValue(), SShaderWriteMask::X);
    const auto stride = IRValue::Immediate(memory.stride);
    op.WithComponents(SShaderWriteMask::X, [&] {
        if (structure && std::has_single_bit(memory.stride)) {
            const auto shift = static_cast<uint32_t>(std::countr_zero(memory.stride));
            op.Op(Vec4ShiftLeft).Dst(into).Src(structure->Channel(0)).Src(IRValue::Immediate(shift));
            op.Op(Vec4AddS32).Dst(into).Src(into.reg).Src(offset.Channel(0));
            offset = into.reg;
        } else if (structure) {
            const bool isShort = !Operation::kIsVec4 && memory.stride <= INT16_MAX;
            op.Op(isShort ? ScalarMultiplyAddS32ByS16 : Vec4MultiplyAddU32)
                .Dst(into)
                .Src(structure->Channel(0))
                .Src(stride)
                .Src(offset.Channel(0));
            offset = into.reg;
        }
        const auto add = [&](const IRValue& bytes) {
            op.Op(Vec4AddS32).Dst(into).Src(offset.Channel(0)).Src(bytes);
            offset = into.reg;
        };
        if (memory.variable.bytes != 0)
            add(IRValue::Immediate(memory.variable.bytes));
        if (const std::optional<SRegisterPart>& added = memory.variable.added)
            add(DwordOf(op, added->reg, added->element));
    });
    return offset;
}

// Buffers in no table, where addresses have 32 bits: messages add a multiple of this, which their header has,
// to the offsets of the channels.
constexpr uint32_t kAddressUnit = 1024;

template <class Operation>
IRValue AddLowAddress(Operation& op, const MemoryOperand& memory, const IRValue& offset)
{
    const IRTarget into(op.NewValue(), SShaderWriteMask::X);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4And)
            .Dst(into)
            .Src(DwordOf(op, memory.address.first, memory.address.second))
            .Src(IRValue::Immediate(kAddressUnit - 1));
        op.Op(IROpcode::Vec4AddS32).Dst(into).Src(into.reg).Src(offset.Channel(0));
    });
    return into.reg;
}

// Where an access goes: sources of the request, and how messages take them.
template <class Operation>
SurfaceAddress AddBufferPlace(Operation& op, const MemoryOperand& memory, MemoryRequest& request,
                              const IRValue& offset, const std::optional<IRValue>& structure)
{
    if (memory.HasAddress()) {
        if (memory.index)
            op.Refuse();
        const IRValue byte = AddressInBuffer(op, memory, offset, structure);
        if (HasWideBufferAddresses(op.setup.platform)) {
            request.Add(byte);
            return SurfaceAddress::Address64;
        }
        request.Add(AddLowAddress(op, memory, byte));
        return SurfaceAddress::Raw;
    }
    if (memory.IsShared() || (structure && IsBoundAsRaw(op.setup))) {
        request.Add(AddressInBuffer(op, memory, offset, structure));
        return memory.IsShared() ? SurfaceAddress::Shared : SurfaceAddress::Raw;
    }
    if (structure)
        request.Add(*structure);
    request.Add(offset);
    return structure ? SurfaceAddress::Structured : SurfaceAddress::Raw;
}

// Source 0 is a byte address, or a structure and source 1 a byte within it.
inline bool NamesStructure(const CShaderInstruction& il)
{
    const ILOpcode opcode = il.GetHeader().opcode;
    return opcode == ILOpcode::LoadStructured || opcode == ILOpcode::StoreStructured;
}
struct BufferPlace
{
    IRValue offset;
    std::optional<IRValue> structure;
};
template <class Operation>
BufferPlace ReadBufferPlace(Operation& op)
{
    const IRValue first = ReadMemorySource(op, 0);
    return NamesStructure(op.il) ? BufferPlace{ReadMemorySource(op, 1), first} : BufferPlace{first, {}};
}

// FamD's messages find constant parts of small structures in the memory of the thread group by themselves.
template <class Operation>
SurfaceAddress AddPlaceOfAccess(Operation& op, const MemoryOperand& memory, MemoryRequest& request,
                                const BufferPlace& place)
{
    constexpr uint32_t kMostStride = 62, kMostOffset = UINT16_MAX - 1;
    const std::optional<uint32_t> part = FindImmediate(op.il, 1, 0);
    if (!memory.IsShared() || !place.structure || !part || op.setup.generation < Generation::FamD ||
        memory.stride == 0 || memory.stride > kMostStride ||
        uint64_t{memory.variable.bytes} + *part > kMostOffset)
        return AddBufferPlace(op, memory, request, place.offset, place.structure);
    request.Add(*place.structure);
    request.stride = static_cast<uint8_t>(memory.stride);
    request.offset = static_cast<uint16_t>(memory.variable.bytes + *part);
    return SurfaceAddress::SharedStrided;
}

template <class Operation>
void TranslateBufferLoad(Operation& op)
{
    const uint32_t buffer = 1 + NamesStructure(op.il);
    const SShaderSwizzle swizzle = op.il.GetSourceRegister(buffer).Swizzle();
    const MemoryOperand memory =
        FindMemorySource(op.ir, op.setup, op.stage, op.il, buffer, MemoryPlace::Anywhere);
    MemoryRequest request{.components = ComponentsOfResult(op.il, swizzle)};
    const BufferPlace place = ReadBufferPlace(op);
    request.opcode = ReadMessageAt(op.setup, memory, AddPlaceOfAccess(op, memory, request, place));
    const uint32_t dwords = op.NewValue();
    ReadMemory(op, memory, request, dwords);
    const uint32_t isMapped =
        op.il.GetHeader().returnsMappingStatus
            ? AskIfMapped(op, memory, AddressInBuffer(op, memory, place.offset, place.structure),
                          request.components)
            : 0;
    StoreMemoryResult(op, dwords, swizzle, isMapped);
}

template <class Operation>
void TranslateBufferStore(Operation& op)
{
    const MemoryOperand memory =
        FindMemoryDestination(op.ir, op.setup, op.stage, op.il, 0, MemoryPlace::Anywhere);
    MemoryRequest request{.components = op.il.GetDestinationRegister(0).WriteMask()};
    const BufferPlace place = ReadBufferPlace(op);
    request.opcode = WriteMessageAt(op.setup, memory, AddPlaceOfAccess(op, memory, request, place));
    WriteMemory(op, memory, request, ReadMemorySource(op, 1 + NamesStructure(op.il), request.components));
}

} // namespace OXA
