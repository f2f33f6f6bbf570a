// Buffers without a format: dwords at a byte address, or at a byte within a structure.
#include "translate/scalar/handlers.h"
#include "translate/scalar/memory_access.h"
#include "translate/translator.h"

#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

// Source 0 is a byte address, or a structure and source 1 a byte within it.
bool IsStructured(const ScalarOperation& op)
{
    const ILOpcode opcode = op.il.GetHeader().opcode;
    return opcode == ILOpcode::LoadStructured || opcode == ILOpcode::StoreStructured;
}

// In bytes from the buffer's begin. The memory of a thread group is one buffer for all its variables.
IRValue AddressInBuffer(ScalarOperation& op, const MemoryOperand& memory, IRValue offset,
                        const std::optional<IRValue>& structure)
{
    // The sum is built up in scratch 0, and `offset` is still read after the first write to it. So
    // the offset passed in must not lie there itself.
    const IRTarget into(op.Scratch(0), SShaderWriteMask::X);
    const auto stride = IRValue::Immediate(memory.stride);
    op.WithComponents(SShaderWriteMask::X, [&] {
        // A stride that is a power of two needs only a shift: structure 3 with stride 16 and byte
        // 4 gives (3 << 4) + 4 = 52.
        if (structure && std::has_single_bit(memory.stride)) {
            const auto shift = static_cast<uint32_t>(std::countr_zero(memory.stride));
            op.Op(Vec4ShiftLeft).Dst(into).Src(structure->Channel(0)).Src(IRValue::Immediate(shift));
            op.Op(Vec4AddS32).Dst(into).Src(into.reg).Src(offset.Channel(0));
            offset = into.reg;
        } else if (structure) {
            // Other strides are multiplied: structure 3 with stride 12 and byte 4 gives 40. The
            // form with a signed 16-bit factor holds strides up to 32767, and larger ones need the
            // 32-bit form.
            const IROpcode multiplyAdd =
                memory.stride <= INT16_MAX ? ScalarMultiplyAddS32ByS16 : ScalarMultiplyAddU32;
            op.Op(multiplyAdd).Dst(into).Src(structure->Channel(0)).Src(stride).Src(offset.Channel(0));
            offset = into.reg;
        }
        // Moves the address to where the variable begins: with a base of 256, byte 52 becomes 308.
        if (memory.base != 0) {
            op.Op(Vec4AddS32).Dst(into).Src(offset.Channel(0)).Src(IRValue::Immediate(memory.base));
            offset = into.reg;
        }
    });
    // Without a structure and a base this is the offset as it came, and no instruction was
    // emitted.
    return offset;
}

// Clients bind buffers of structures like any other where the hardware is slow with them.
bool IsBoundAsRaw(const STranslationSetup& setup)
{
    return setup.generation >= Generation::FamD && setup.client == COMPILER_CLIENT_TYPE::Direct3D10 &&
           setup.hardware.Has(Workaround::UntypedStructuredAccess);
}

SurfaceAddress AddPlace(ScalarOperation& op, const MemoryOperand& memory, MemoryRequest& request)
{
    // Structured operations name the structure first and the byte second, the reverse of the
    // parameters of AddBufferPlace.
    const IRValue first = ReadMemorySource(op, 0);
    if (!IsStructured(op))
        return AddBufferPlace(op, memory, request, first, {});
    return AddBufferPlace(op, memory, request, ReadMemorySource(op, 1), first);
}

} // namespace

SurfaceAddress AddBufferPlace(ScalarOperation& op, const MemoryOperand& memory, MemoryRequest& request,
                              const IRValue& offset, const std::optional<IRValue>& structure)
{
    // In both cases the address becomes a single number of bytes. Shared memory takes this way
    // even for structures, because its variables differ only by their base.
    if (memory.IsShared() || (structure && IsBoundAsRaw(op.setup))) {
        request.Add(AddressInBuffer(op, memory, offset, structure));
        return memory.IsShared() ? SurfaceAddress::Shared : SurfaceAddress::Raw;
    }
    // The structure goes before the byte within it. What is returned must match the parameters
    // added here, since callers choose the message by it.
    if (structure)
        request.Add(*structure);
    request.Add(offset);
    return structure ? SurfaceAddress::Structured : SurfaceAddress::Raw;
}

void TranslateBufferLoad(ScalarOperation& op)
{
    // The buffer follows its address: source 1 for raw loads, source 2 for structured ones.
    const uint32_t buffer = 1 + IsStructured(op);
    const SShaderSwizzle swizzle = op.il.GetSourceRegister(buffer).Swizzle();
    const MemoryOperand memory = FindMemorySource(op.ir, op.setup, op.stage, op.il, buffer);
    // The same swizzle decides which components are read and, after the read, how they are spread
    // over the result.
    MemoryRequest request{.components = ComponentsOfResult(op, swizzle)};
    // AddPlace runs first, as an argument: it puts the address into the request and returns the
    // form that the opcode depends on.
    request.opcode = ReadMessageAt(memory, AddPlace(op, memory, request));
    const uint32_t dwords = op.Scratch(1);
    ReadMemory(op, memory, request, dwords);
    StoreMemoryResult(op, dwords, swizzle);
}

void TranslateBufferStore(ScalarOperation& op)
{
    const MemoryOperand memory = FindMemoryDestination(op.ir, op.setup, op.stage, op.il, 0);
    MemoryRequest request{.components = op.il.GetDestinationRegister(0).WriteMask()};
    request.opcode = WriteMessageAt(memory, AddPlace(op, memory, request));
    // The data is the source after the address, so 1 or 2. It is read with the write mask of the
    // destination, so that it matches the components of the request.
    WriteMemory(op, memory, request, ReadMemorySource(op, 1 + IsStructured(op), request.components));
}

} // namespace OXA
