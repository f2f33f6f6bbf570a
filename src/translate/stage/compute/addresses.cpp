// Addresses of memory that the program declares, and questions about them.
#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "shader/compute_shader.h"
#include "translate/common/memory_access.h"
#include "translate/scalar/translator.h"
#include "translate/stage/compute/operations.h"
#include "translate/stage/compute/pointers.h"
#include "translate/stage/compute/translator.h"

#include <optional>

namespace OXA {
namespace {

using enum IROpcode;

// An address fills two components, so a vector holds up to two: low parts in x and z, high parts
// in y and w.
constexpr uint8_t kLow = SShaderWriteMask::X | SShaderWriteMask::Z, kHigh = kAllComponents & ~kLow;
constexpr uint8_t kOnlyX = SShaderWriteMask::X;

// The cast is unchecked; these operations must be translated by a compute stage.
const CComputeShaderTranslator& StageOf(const ScalarOperation& op)
{
    return static_cast<const CComputeShaderTranslator&>(op.stage);
}

// The two parts of an address, in components x and y of a value.
void Load(ScalarOperation& op, uint32_t into, const IRValue& low, const IRValue& high)
{
    // The low part is written first, so high must not be read from component x of the same value.
    op.WithComponents(SShaderWriteMask::XY, [&] {
        op.Op(Vec4Move).Dst({into, SShaderWriteMask::X, IRDataType::U32}).Src(low);
        op.Op(Vec4Move).Dst({into, SShaderWriteMask::Y, IRDataType::U32}).Src(high);
    });
}

void StoreAddress(ScalarOperation& op, const IRValue& low, const IRValue& high)
{
    const uint8_t written = op.il.GetDestinationRegister(0).writeMask;
    const uint32_t result = op.ResultTemporary();
    const auto move = [&](uint8_t components, const IRValue& from) {
        // A part that the program does not write is skipped, rather than computed with an empty
        // mask.
        if (written & components)
            op.ComputeInto({result, static_cast<uint8_t>(written & components), IRDataType::U32}, Vec4Move)
                .Src(from);
    };
    move(kLow, low);
    move(kHigh, high);
    op.Store();
}

// Shared and private memory pass through this test too when their address is taken, so the stage
// has to report them as raw buffers.
bool IsRawBuffer(const IStageServices& stage, ILRegister kind, uint32_t number)
{
    return kind == ILRegister::ConstantBuffer ||
           (stage.GetReturnType(kind, number) == SHADER_RESOURCE_RETURN_TYPE::Raw &&
            stage.GetResourceType(kind, number) == SHADER_RESOURCE_TYPE::Buffer);
}

void LoadBufferAddress(ScalarOperation& op, ILRegister kind, uint32_t number, uint32_t into)
{
    // Without an address space, an address is a byte offset and a place in the binding table. The
    // start of a buffer is therefore offset 0 with its binding.
    if (!HasAddressSpace(op)) {
        const std::optional<uint32_t> binding = StageOf(op).FindBinding(kind, number);
        if (!binding)
            op.Refuse();
        return Load(op, into, IRValue::Immediate(0u), IRValue::Immediate(binding.value_or(0)));
    }
    auto& context = static_cast<CComputeTranslationContext&>(op.context);
    SBufferAddresses& addresses = kind == ILRegister::UAV        ? context.unorderedAccessViews
                                  : kind == ILRegister::Resource ? context.resources
                                                                 : context.constantBuffers;
    // The number is checked before it indexes the offsets below.
    if (op.setup.client != COMPILER_CLIENT_TYPE::OpenCL || number >= addresses.offsets.Size())
        return op.Refuse();
    const IRValue reg = addresses.registers(number);
    const uint32_t place = addresses.offsets[number];
    // The bool adds 1 for wide addresses: with place 4, elements 4 and 5 are the two parts. Narrow
    // addresses read element 4 twice, and the high part is a mere copy.
    Load(op, into, reg.Element(place), reg.Element(place + HasWideAddresses(op)));
}

IRValue OffsetOfShared(ScalarOperation& op, uint32_t number)
{
    const SharedPlace variable = op.stage.FindSharedVariable(number);
    const auto bytes = IRValue::Immediate(variable.bytes);
    // Without an added part the offset is known now and costs no instruction. Otherwise it is
    // summed in Scratch(1), because TranslateAddressOf keeps the address in Scratch(0).
    if (!variable.added)
        return bytes;
    const IRTarget offset(op.Scratch(1), kOnlyX);
    op.WithComponents(kOnlyX, [&] {
        op.Op(Vec4AddS32)
            .Dst(offset)
            .Src(IRValue(variable.added->reg).Element(variable.added->element))
            .Src(bytes);
    });
    return IRValue(offset.reg).Channel(0);
}

// Each hardware thread has a part of the memory, and there each variable one copy for every lane.
IRValue OffsetOfPrivate(ScalarOperation& op, uint32_t number)
{
    constexpr uint32_t kThreadNumber = 0x1FF, kNumberElement = 5; // of the thread's header
    const SComputeProperties& properties = StageOf(op).Properties();
    const CShaderResourceDecl& variables = *properties.privateMemory;
    const uint32_t lanes = op.translator.DispatchedChannels();
    const uint32_t place = op.Scratch(1), lane = op.Scratch(2);
    op.ForEachRegister(kOnlyX, [&](uint32_t, uint32_t half) {
        const uint32_t reg = op.RegisterOf(lane, 0, half);
        op.One(ChannelIndex, half).Dst(reg);
        // The second half counts on from the first: with a simdMode of 16 its lanes are 16 to 31.
        if (const uint32_t before = half * op.setup.simdMode)
            op.One(ScalarAddS32, half).Dst(reg).Src(reg).Src(IRValue::Immediate(before));
    });
    const auto multiplyAdd = [&](const IRValue& a, uint32_t b, const IRValue& c) {
        // In both calls a source may be the place itself, so the sum is formed apart and then
        // copied back.
        const uint32_t sum = op.Scratch(3); // which no source may be
        op.Op(ScalarMultiplyAddU32).Dst(sum).Src(a).Src(IRValue::Immediate(b)).Src(c);
        op.Op(Vec4Move).Dst({place, kOnlyX, IRDataType::U32}).Src(sum);
    };
    op.WithComponents(kOnlyX, [&] {
        const IRValue header = op.context.threadHeader();
        op.Op(Vec4And).Dst(place).Src(header.Element(kNumberElement)).Src(IRValue::Immediate(kThreadNumber));
        // First the start of this thread's part plus that of the variable, then the lane's copy.
        // With 64 private bytes, 16 lanes, a variable of 4 bytes at offset 8, thread 2 and lane 3:
        // 2 * 1024 + 128 = 2176, and 3 * 4 more make 2188.
        multiplyAdd(place, properties.privateBytes * lanes,
                    IRValue::Immediate(variables.GetOffset(number) * lanes));
        multiplyAdd(lane, variables.GetByteOrStructCount(number), place);
    });
    return IRValue(place).Channel(0);
}

// --- Null

// No address of theirs has all bits, but each has a variable at zero. The address space has none there.
IRValue NullOf(const ScalarOperation& op, ILRegister kind)
{
    const bool isOwn = kind == ILRegister::SharedMemory || kind == ILRegister::PrivateMemory;
    const bool hasWindows = HasAddressSpace(op) && StageOf(op).Properties().use.accessesAnyMemory;
    // Callers tell the two kinds of null apart by testing whether reg is 0.
    return IRValue::Immediate(isOwn && !hasWindows ? ~0u : 0u);
}

bool IsPointerTarget(ILRegister kind)
{
    using enum ILRegister;
    // The range relies on the order of the enumeration: whatever stands between UAV and
    // UAVOrPrivateMemory counts as memory that pointers can reach.
    return kind == Resource || kind == ConstantBuffer || (kind >= UAV && kind <= UAVOrPrivateMemory);
}

// --- Answers

// All ones where the flag is set.
void StoreFlag(ScalarOperation& op)
{
    // The caller must have left its result in op.Flag(). Scratch(1) may be reused here, since the
    // comparison that read it is done by then.
    const IRTarget answer(op.Scratch(1), kOnlyX, IRDataType::U32);
    op.WithComponents(kOnlyX, [&] {
        op.Op(Vec4Move).Dst(answer).Src(IRValue::Immediate(~0u));
        op.Select(answer, answer.reg, IRValue::Immediate(0u), op.Flag());
    });
    // The answer exists in x alone, and Channel(0) spreads it to the components that the program
    // writes.
    op.Compute(Vec4Move, IRDataType::U32).Src(IRValue(answer.reg).Channel(0));
    op.StoreMasks();
}

} // namespace

void TranslateAddressOf(ScalarOperation& op)
{
    const SShaderSourceRegisterToken& variable = op.il.GetSourceRegister(0);
    const ILRegister kind = variable.kind;
    if (!IsRawBuffer(op.stage, kind, variable.number))
        return op.Refuse();
    const uint32_t address = op.Scratch(0);
    switch (kind) {
    case ILRegister::Resource:
    case ILRegister::UAV:
    case ILRegister::ConstantBuffer:
        LoadBufferAddress(op, kind, variable.number, address);
        break;
    default: {
        const IRValue offset = kind == ILRegister::SharedMemory ? OffsetOfShared(op, variable.number)
                                                                : OffsetOfPrivate(op, variable.number);
        // Without an address space the second part is the binding. With one it starts as 0, and
        // EnterWindow, where there is a window, works on the address in place.
        const uint32_t binding = HasAddressSpace(op) ? 0 : StageOf(op).FindBinding(kind, 0).value_or(0);
        Load(op, address, offset, IRValue::Immediate(binding));
        if (HasWindow(op, kind))
            EnterWindow(op, kind, address);
        break;
    }
    }
    // Channel(1) is the high part or the binding. A narrow address has just one part, which then
    // goes to both components.
    const bool hasParts = !HasAddressSpace(op) || HasWideAddresses(op);
    StoreAddress(op, IRValue(address).Channel(0), IRValue(address).Channel(hasParts));
}

void TranslateNullAddress(ScalarOperation& op)
{
    const ILRegister kind = op.il.GetSourceRegister(0).kind;
    if (!IsPointerTarget(kind))
        return op.Refuse();
    const IRValue null = NullOf(op, kind);
    // A null of zero still needs a binding to go with it, and takes the stage's empty one. A null
    // of all bits fills both parts.
    const bool hasBinding = !HasAddressSpace(op) && null.reg == 0;
    StoreAddress(op, null, hasBinding ? IRValue::Immediate(StageOf(op).EmptyBinding()) : null);
}

// A buffer of FamA is null when it has no bytes: the client may have bound none.
void TranslateAddressCompareNull(ScalarOperation& op)
{
    const ILRegister kind = op.il.GetSourceRegister(1).kind;
    const ILComparison comparison = op.il.GetHeader().comparison;
    const IRValue address = ReadMemorySource(op, 0, SShaderWriteMask::XY), null = NullOf(op, kind);
    if (!IsPointerTarget(kind))
        return op.Refuse();
    // The offset cannot tell here, as the start of a bound buffer is 0 as well. So the size of the
    // buffer behind the binding is asked for and compared with 0.
    if (!HasAddressSpace(op) && null.reg == 0) {
        const uint32_t bytes = op.Scratch(1);
        AccessMemory(op, kind, {.opcode = MemoryResourceSize, .address = address}, bytes);
        op.Test(Vec4CompareU32, comparison, bytes, null);
    } else if (HasWideAddresses(op) && null.reg == 0) {
        // Both parts have to be compared: 0x1_00000000 has a low part of 0 and is not null. The
        // zero is loaded into a value so that it can be joined to 64 bits like the address.
        const uint32_t zero = op.Scratch(1);
        Load(op, zero, null, null);
        op.WithComponents(SShaderWriteMask::XY, [&] {
            const IRValue a = op.Join(address), b = op.Join(zero);
            op.Compare(ScalarCompareU64, comparison, a, b);
        });
    } else {
        // One part suffices here: either the address is narrow, or null is the offset of all bits.
        op.Test(Vec4CompareU32, comparison, address, null);
    }
    StoreFlag(op);
}

// Memory without a window has no addresses that the program could ask about.
void TranslateAddressWindow(ScalarOperation& op)
{
    using enum ILRegister;
    const ILOpcode opcode = op.il.GetHeader().opcode;
    const bool isGlobal = opcode == ILOpcode::AddressIsGlobal;
    if (!HasAddressSpace(op))
        return op.Refuse();
    const IRValue address = ReadMemorySource(op, 0, SShaderWriteMask::XY);
    const IRTarget answer(op.Scratch(1), kOnlyX, IRDataType::U32);
    // A global address is one outside the windows, so its answer starts as true and each window
    // that holds the address clears it. The other questions start as false, and their own window
    // sets it.
    op.WithComponents(kOnlyX,
                      [&] { op.Op(Vec4Move).Dst(answer).Src(IRValue::Immediate(isGlobal ? ~0u : 0u)); });
    for (const ILRegister memory : {SharedMemory, PrivateMemory}) {
        // For shared memory both comparisons must be true, for private memory both false; a global
        // question asks about each.
        const bool isAsked = isGlobal || (opcode == ILOpcode::AddressIsShared) == (memory == SharedMemory);
        // Memory without a window leaves the answer as it started: false for its own question,
        // unchanged for the global one.
        if (!isAsked || !HasWindow(op, memory))
            continue;
        TestWindow(op, memory, address, op.Scratch(3));
        op.WithComponents(kOnlyX, [&] {
            // The flag is used up at once, because the next window's test may write it again. The
            // results gather in the answer.
            op.Op(ScalarMove).Dst(answer).Src(IRValue::Immediate(isGlobal ? 0u : ~0u)).Predicate(op.Flag());
        });
    }
    op.Compute(Vec4Move, IRDataType::U32).Src(IRValue(answer.reg).Channel(0));
    op.Store();
}

} // namespace OXA
