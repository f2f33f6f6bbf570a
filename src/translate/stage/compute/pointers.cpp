/*
 * Turns reads, writes and atomics through pointers into messages to memory. AccessMemory asks
 * FindPlace for the binding, address and header, and Send builds a message for each half of the
 * lanes. Where an address may or may not mean the thread group's memory, TestWindow first sets a
 * flag, and a branch on it separates the two kinds of message. EnterWindow does the reverse of
 * that test's subtraction, making an address of the common space from a count of bytes. The
 * helpers share scratch registers: number 2 is for passing values, while number 3 keeps the
 * distance in the window until the message is sent.
 */
#include "translate/stage/compute/pointers.h"

#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "shader/compute_shader.h"
#include "translate/common/flow_control.h"
#include "translate/scalar/translator.h"
#include "translate/stage/compute/translator.h"

#include <bit>
#include <utility>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kAddressSpace = 255; // in place of a buffer's number
constexpr uint8_t kOnlyX = SShaderWriteMask::X, kBoth = SShaderWriteMask::XY;

// The cast has no check, so only operations of the compute stage may come here.
const CComputeShaderTranslator& StageOf(const ScalarOperation& op)
{
    return static_cast<const CComputeShaderTranslator&>(op.stage);
}

// Takes the forms of the table, or one of the atomics whose wide forms follow in the same order.
// Other opcodes must not come here, as the distance added at the end would lead them to an
// unrelated one.
IROpcode WithWideAddress(IROpcode opcode)
{
    constexpr std::pair<IROpcode, IROpcode> kForms[] = {
        {MemoryRead, MemoryReadAddress64},
        {MemoryWrite, MemoryWriteAddress64},
        {MemoryReadComposite, MemoryReadCompositeAddress64},
        {MemoryWriteComposite, MemoryWriteCompositeAddress64},
        {MemoryAtomicFloatCode1, MemoryAtomicFloatCode1Address64},
        {MemoryAtomicFloatCode2, MemoryAtomicFloatCode2Address64},
        {MemoryAtomicCompareExchangeSecond, MemoryAtomicCompareExchangeSecondAddress64},
    };
    for (const auto& [narrow, wide] : kForms)
        if (narrow == opcode)
            return wide;
    // The distance between the two forms of the addition serves for the whole run, which holds
    // only while both runs in the enumeration keep the same order.
    constexpr auto kAtomics =
        static_cast<uint32_t>(MemoryAtomicAddAddress64) - static_cast<uint32_t>(MemoryAtomicAdd);
    return static_cast<IROpcode>(static_cast<uint32_t>(opcode) + kAtomics);
}

// With a single declaration the highest number is that buffer's own, even if it is not 0. With
// none or several the result is empty, and component y of the address has to tell.
std::optional<uint32_t> BindingOfOnly(const ScalarOperation& op, ILRegister kind, const CShaderDecl& buffers)
{
    return buffers.GetCount() == 1 ? StageOf(op).FindBinding(kind, buffers.GetMaxNumber()) : std::nullopt;
}

// The only buffer that the program has, if it has one, is what all pointers mean that it follows. What is
// read may be bound as either kind.
std::optional<uint32_t> FindOnlyBuffer(const ScalarOperation& op, ILRegister memory, SurfaceAction action)
{
    const SShaderILState& program = *op.setup.program;
    const bool isRead = action == SurfaceAction::Read;
    if (action == SurfaceAction::SizeQuery)
        return {}; // which is how null is found
    if (memory == ILRegister::ConstantBuffer)
        return BindingOfOnly(op, memory, *program.constantBuffers);
    // With resources declared, an address that is read could mean one of them or a UAV, so even a
    // single UAV proves nothing.
    if (isRead && program.resources->GetCount() != 0)
        return {};
    return BindingOfOnly(op, ILRegister::UAV, *program.uavs);
}

// Only messages to the memory of the thread group and those with 64 bits for an address know elements.
uint32_t AddElement(ScalarOperation& op, const IRValue& address, const PointedElement& element)
{
    // Index 3 with stride 16 and offset 4 gives 52 bytes, so that address 0x100 becomes 0x134. The
    // address must not lie in this scratch register, since the product overwrites x before the
    // address is added.
    const uint32_t sum = op.Scratch(2);
    op.WithComponents(kBoth, [&] {
        op.Op(Vec4Move).Dst({sum, SShaderWriteMask::Y, IRDataType::U32}).Src(address);
    });
    // Only x is summed; y keeps the buffer's place that was copied above.
    op.WithComponents(kOnlyX, [&] {
        op.Op(ScalarMultiplyAddU32)
            .Dst(sum)
            .Src(element.index)
            .Src(IRValue::Immediate(element.stride))
            .Src(IRValue::Immediate(element.offset));
        op.Op(Vec4AddS32).Dst(sum).Src(address).Src(sum);
    });
    return sum;
}

// The element is settled before the width, because the table of wide forms knows the composite
// ones. Elements go with plain reads and writes only: whatever is not MemoryRead becomes a
// composite write.
IROpcode OpcodeFor(const PointerAccess& access, bool isWide)
{
    IROpcode opcode = access.opcode;
    if (access.element)
        opcode = opcode == MemoryRead ? MemoryReadComposite : MemoryWriteComposite;
    return isWide ? WithWideAddress(opcode) : opcode;
}

// Operands are appended in the order of the message: header, binding, address, element, data.
// Leaving one out or moving it would shift all that follow.
void SendHalf(ScalarOperation& op, const PointerAccess& access, const PointedPlace& place, uint32_t joined,
              uint32_t half, uint32_t into)
{
    // Follows the swizzle of the value, so that component 0 means whatever the value shows as its
    // x.
    const auto part = [&](const IRValue& value, uint32_t component) -> IRValue {
        return op.RegisterOf(value.reg, SwizzleComponent(value.swizzle, component), half);
    };
    MemoryAccess form = access.form;
    form.memory = place.memory;
    CIRStep step = op.One(OpcodeFor(access, place.isWide), half, {.memory = &form});
    const auto* const message = As<CIRMemoryMessage>(step.Get());
    if (!message)
        return;
    if (message->HasHeaderSource())
        step.Src(place.header);
    // A known binding becomes a constant; otherwise each lane brings its own in y.
    step.Src(place.binding ? IRValue::Immediate(*place.binding) : part(place.address, 1));
    // Where the data begin at the address's own place, the form has no operand for an address, and
    // none may be added.
    if (message->FirstDataSource() != message->AddressSource())
        step.Src(place.isWide ? op.context.WideRegisterOf(joined, 0, half) : part(place.address, 0));
    if (access.element)
        step.Src(part(access.element->index, 0))
            .Src(IRValue::Immediate(access.element->stride))
            .Src(IRValue::Immediate(access.element->offset));
    for (uint32_t i = 0; i < access.dataCount; ++i)
        step.Src(part(access.data[i], 0));
    if (access.predicate)
        step.Predicate(op.PredicateFlag(*access.predicate, half), op.il.GetPredicateRegister().negate);
    const bool isRead = message->Form().action == SurfaceAction::Read;
    // A read returns the components that the access asks for; for other actions the form itself
    // tells what comes back.
    const uint8_t results = isRead ? access.form.components : message->Form().returns;
    // Runs up to the highest bit set. For the mask 0b1010 it skips x, writes y, skips z and writes
    // w; for 0, as with a plain write, there are no destinations at all.
    for (uint32_t c = 0; c < std::bit_width(results); ++c) {
        if (results >> c & 1)
            step.Dst(op.RegisterOf(into, c, half));
        else
            step.SkipDst();
    }
}

void Send(ScalarOperation& op, const PointerAccess& access, const PointedPlace& place, uint32_t into)
{
    // Narrow messages outside the thread group's memory can't take an element, so its bytes are
    // added to the address first. The copy has no element left, which ends the recursion after one
    // turn.
    if (access.element && !place.isWide &&
        place.binding != StageOf(op).FindBinding(ILRegister::SharedMemory, 0)) {
        PointerAccess plain = access;
        plain.element.reset();
        PointedPlace sum = place;
        sum.address = AddElement(op, place.address, *access.element);
        return Send(op, plain, sum, into);
    }
    // The halves of a wide address are joined once for all lanes, and each message then takes its
    // part of the joined value.
    uint32_t joined = 0;
    if (place.isWide)
        op.WithComponents(kBoth, [&] { joined = op.Join(place.address).reg; });
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        SendHalf(op, access, place, joined, half, into);
}

void LoadPart(ScalarOperation& op, uint32_t into, uint8_t component, const SRegisterPart& part)
{
    op.Op(Vec4Move).Dst({into, component, IRDataType::U32}).Src(IRValue(part.reg).Element(part.element));
}

} // namespace

bool HasAddressSpace(const ScalarOperation& op)
{
    return op.setup.generation >= Generation::FamC && !StageOf(op).UsesEarlyAddresses();
}

bool HasWideAddresses(const ScalarOperation& op)
{
    return HasAddressSpace(op) && StageOf(op).AddressBytes() == 8;
}

// There is a window only if the program has pointers that may lead anywhere and declares variables
// in that memory. Every kind but SharedMemory is taken for private memory, so callers pass one of
// these two.
bool HasWindow(const ScalarOperation& op, ILRegister memory)
{
    const SComputeProperties& properties = StageOf(op).Properties();
    const CShaderDecl& variables =
        memory == ILRegister::SharedMemory ? *properties.sharedMemory : *properties.privateMemory;
    return HasAddressSpace(op) && properties.use.accessesAnyMemory && variables.GetCount() != 0;
}

// Works in place. With wide addresses y takes part in the sum, so it must already hold the upper
// half of the count, usually zero.
void EnterWindow(ScalarOperation& op, ILRegister memory, uint32_t address)
{
    const SRegisterPart begin = StageOf(op).WindowOf(memory).begin;
    if (!HasWideAddresses(op)) {
        op.WithComponents(kOnlyX, [&] {
            op.Op(Vec4AddS32).Dst(address).Src(address).Src(IRValue(begin.reg).Element(begin.element));
        });
        return;
    }
    const uint32_t start = op.Scratch(2);
    op.WithComponents(kBoth, [&] {
        LoadPart(op, start, SShaderWriteMask::X, begin);
        // The upper half of the begin lies in the element behind the lower one.
        LoadPart(op, start, SShaderWriteMask::Y, {begin.reg, begin.element + 1});
        const uint32_t sum = op.JoinedFor(address);
        const IRValue a = op.Join(address), b = op.Join(start);
        op.Op(ScalarAddU64).Dst(sum).Src(a).Src(b);
        op.Split(sum, address);
    });
}

// One unsigned comparison covers both ends. With a begin of 0x1000 and 0x100 bytes, 0x1040 gives
// 0x40 and passes, while 0x0FF0 wraps to 0xFFFFFFF0 and fails, as does 0x1100, the first byte
// behind the window.
void TestWindow(ScalarOperation& op, ILRegister memory, const IRValue& address, uint32_t distance)
{
    const ComputeWindow window = StageOf(op).WindowOf(memory);
    const IRValue bytes = IRValue(window.bytes.reg).Element(window.bytes.element);
    if (!HasWideAddresses(op)) {
        op.WithComponents(kOnlyX, [&] {
            op.Op(Vec4AddS32)
                .Dst(distance)
                .Src(address)
                .Src(-IRValue(window.begin.reg).Element(window.begin.element));
            op.Compare(Vec4CompareU32, ILComparison::Less, distance, bytes);
        });
        return;
    }
    const uint32_t other = op.Scratch(2);
    op.WithComponents(kBoth, [&] {
        LoadPart(op, other, SShaderWriteMask::X, window.begin);
        LoadPart(op, other, SShaderWriteMask::Y, {window.begin.reg, window.begin.element + 1});
        const uint32_t difference = op.JoinedFor(distance);
        const IRValue from = op.Join(address), begin = op.Join(other);
        op.Op(ScalarSubtractU64).Dst(difference).Src(from).Src(begin);
        op.Split(difference, distance);
        // The begin is no longer needed once the difference is formed, so its register now takes
        // the size, extended with zero to 64 bits.
        LoadPart(op, other, SShaderWriteMask::X, window.bytes);
        op.Op(Vec4Move).Dst({other, SShaderWriteMask::Y, IRDataType::U32}).Src(IRValue::Immediate(0u));
        op.Compare(ScalarCompareU64, ILComparison::Less, difference, op.Join(other));
    });
}

// For memory with a window this also emits the test and leaves its flag set, so a caller that
// branches on it must do so before anything else sets flags.
PointedPlace FindPlace(ScalarOperation& op, ILRegister memory, const IRValue& address, SurfaceAction action)
{
    using enum ILRegister;
    const uint32_t header = op.context.threadHeader();
    if (memory == SharedMemory || (memory == PrivateMemory && !HasWindow(op, memory))) {
        const std::optional<uint32_t> binding = StageOf(op).FindBinding(memory, 0);
        // Without a window the address already counts from the begin of this memory.
        if (!HasWindow(op, memory))
            return {binding, address, header, false, memory};
        const uint32_t distance = op.Scratch(3);
        TestWindow(op, memory, address, distance);
        // The distance from the window's begin is the address in the buffer itself. It is below
        // the window's size, so component x suffices even if addresses are wide.
        return {binding, distance, header, false, memory};
    }
    const bool isBuffer = memory == Resource || memory == ConstantBuffer || memory == UAV;
    // Relies on the order of the enumeration: the kinds between these two must stay together.
    const bool mayLeadAnywhere = memory >= PrivateMemory && memory <= UAVOrPrivateMemory;
    if (isBuffer && !HasAddressSpace(op))
        return {FindOnlyBuffer(op, memory, action), address, header};
    if (!HasAddressSpace(op) || !(isBuffer || mayLeadAnywhere))
        op.Refuse();
    return {kAddressSpace, address, static_cast<CComputeTranslationContext&>(op.context).addressHeader(),
            HasWideAddresses(op)};
}

void AccessMemory(ScalarOperation& op, ILRegister memory, const PointerAccess& access, uint32_t into)
{
    const SurfaceAction action = SurfaceFormOf(access.opcode).action;
    const bool mayBeShared =
        memory >= ILRegister::SharedOrPrivateMemory && memory <= ILRegister::UAVOrSharedMemory;
    // One message is enough if the kind rules out the thread group's memory, or if that memory has
    // no window for an address to fall into.
    if (!mayBeShared || !HasWindow(op, ILRegister::SharedMemory))
        return Send(op, access, FindPlace(op, memory, access.address, action), into);
    // Must come before the branch, which asks the flag that the test sets here. The arm below uses
    // the distance that was computed with it.
    const PointedPlace shared = FindPlace(op, ILRegister::SharedMemory, access.address, action);
    OpenConditional(op, {op.Tested(0)}); // the window
    Send(op, access, shared, into);
    TranslateElse(op);
    // Lanes outside the window use the address as it stands. Both arms write to the same
    // registers, but each lane passes through only one of them.
    Send(op, access, FindPlace(op, memory, access.address, action), into);
    CloseConditional(op);
}

} // namespace OXA
