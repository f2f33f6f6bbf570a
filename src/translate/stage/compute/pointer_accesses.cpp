// Loads, stores and atomic operations at an address.
#include "ir/program/scalar_contexts.h"
#include "translate/common/flow_control.h"
#include "translate/common/memory_access.h"
#include "translate/scalar/translator.h"
#include "translate/stage/compute/operations.h"
#include "translate/stage/compute/pointers.h"

#include <bit>

namespace OXA {
namespace {

uint8_t BytesOf(ILOpcode opcode, ILPrecision precision)
{
    switch (opcode) {
    case ILOpcode::StoreByte:
    case ILOpcode::LoadByte:
    case ILOpcode::StoreByteComposed:
    case ILOpcode::LoadByteComposed:
        return 1;
    case ILOpcode::StoreWord:
    case ILOpcode::LoadWord:
    case ILOpcode::StoreWordComposed:
    case ILOpcode::LoadWordComposed:
        return 2;
    default:
        return precision == ILPrecision::Bits8 ? 1 : precision == ILPrecision::Bits16 ? 2 : 4;
    }
}

// Sources 0 to 3 of the composed forms are the begin of an array, an index, the bytes of an element, and a
// byte within it. The others have the address in source 0, and in source 2 how it is aligned, if that is
// known.
constexpr uint32_t kAddressTerms = 4;

bool IsComposed(const ScalarOperation& op) { return op.SourceCount() > kAddressTerms; }

bool IsAligned(const ScalarOperation& op)
{
    if (IsComposed(op) || op.il.GetSourceRegister(2).kind != ILRegister::Immediate)
        return false;
    const uint32_t alignment = op.il.GetSourceImmediateValue(2, 0);
    return alignment != 0 && alignment % CIRMemoryMessage::kAlignment == 0;
}

IRValue ReadAddress(ScalarOperation& op, uint32_t source)
{
    return ReadMemorySource(op, source, SShaderWriteMask::XY);
}

struct Place
{
    IRValue address;
    std::optional<PointedElement> element = {};
};

// base + index * stride + begin, with all 64 bits.
IRValue AddWideDistance(ScalarOperation& op, const IRValue& base, const IRValue& index, const IRValue& stride,
                        const IRValue& begin)
{
    using enum IROpcode;
    const uint32_t low = op.NewValue(), other = op.NewValue(), sum = op.NewValue();
    op.WithComponents(SShaderWriteMask::X,
                      [&] { op.Op(Vec4MultiplyWideU32).Dst(other).Dst(low).Src(index).Src(stride); });
    op.WithComponents(SShaderWriteMask::XY, [&] {
        const auto move = [&](uint32_t into, uint8_t component, const IRValue& value) {
            op.Op(Vec4Move).Dst({into, component, IRDataType::U32}).Src(value);
        };
        move(low, SShaderWriteMask::Y, IRValue(other).Channel(0));
        move(other, SShaderWriteMask::X, begin.Channel(0));
        move(other, SShaderWriteMask::Y, IRValue::Immediate(0u));
        const uint32_t distance = op.JoinedFor(low), address = op.JoinedFor(sum);
        const IRValue product = op.Join(low), offset = op.Join(other), from = op.Join(base);
        op.Op(ScalarAddU64).Dst(distance).Src(product).Src(offset);
        op.Op(ScalarAddU64).Dst(address).Src(from).Src(distance);
        op.Split(address, sum);
    });
    return sum;
}

Place ReadPlace(ScalarOperation& op)
{
    const IRValue address = ReadAddress(op, 0);
    if (!IsComposed(op))
        return {address};
    if (op.setup.generation < Generation::FamD)
        op.Refuse();
    const auto isKnown = [&](uint32_t source) {
        return op.il.GetSourceRegister(source).kind == ILRegister::Immediate;
    };
    const IRValue index = ReadMemorySource(op, 1);
    if (isKnown(2) && isKnown(3))
        return {address, PointedElement{index, op.il.GetSourceImmediateValue(2, 0),
                                        op.il.GetSourceImmediateValue(3, 0)}};
    const IRValue stride = ReadMemorySource(op, 2), begin = ReadMemorySource(op, 3);
    if (HasWideAddresses(op))
        return {AddWideDistance(op, address, index, stride, begin)};
    const uint32_t offset = op.Scratch(0);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::ScalarMultiplyAddU32).Dst(offset).Src(index).Src(stride).Src(begin);
    });
    return {address, PointedElement{offset}};
}

// Messages of the body leave out the lanes that the program's predicate does, for one component of the
// result: what these hold may be no address.
template <class Body>
void ForPredicatedLanes(ScalarOperation& op, uint32_t component, Body body)
{
    if (!op.il.GetHeader().hasPredicate)
        return body();
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        op.One(IROpcode::FlagCopy, half)
            .ExtraSrc(op.PredicateFlag(component, half))
            .ExtraDst(op.context.flags(op.Flag(), 0, half));
    OpenConditional(op, {op.Tested(0), op.il.GetPredicateRegister().negate});
    body();
    CloseConditional(op);
}

} // namespace

void TranslatePointerLoad(ScalarOperation& op)
{
    const SShaderSourceRegisterToken& memory = op.il.GetSourceRegister(IsComposed(op) ? kAddressTerms : 1);
    const uint8_t bytes = BytesOf(op.il.GetHeader().opcode, op.il.GetDestinationRegister(0).precision);
    const uint32_t value = op.Scratch(1);
    const Place place = ReadPlace(op);
    for (uint8_t left = op.il.GetDestinationRegister(0).writeMask; left != 0;) { // a message for each flag
        const uint8_t part = ComponentsOfFirstFlag(op.il, left);
        const PointerAccess access = {
            .opcode = IROpcode::MemoryRead,
            .form = {.components = ComponentsOfResult(op.il, memory.Swizzle(), part),
                     .elementBytes = bytes,
                     .isAligned = IsAligned(op)},
            .address = place.address,
            .element = place.element};
        ForPredicatedLanes(op, std::countr_zero(left), [&] { AccessMemory(op, memory.kind, access, value); });
        left &= ~part;
    }
    StoreMemoryResult(op, value, memory.Swizzle());
}

void TranslatePointerStore(ScalarOperation& op)
{
    const SShaderDestinationRegisterToken& memory = op.il.GetDestinationRegister(0);
    const uint32_t source = IsComposed(op) ? kAddressTerms : 1;
    const uint8_t bytes = BytesOf(op.il.GetHeader().opcode, op.il.GetSourceRegister(source).precision);
    const Place place = ReadPlace(op);
    const IRValue data = ReadMemorySource(op, source, memory.writeMask);
    const bool hasPredicate = op.il.GetHeader().hasPredicate;
    for (uint8_t left = memory.writeMask; left != 0;) { // a message for each flag
        const auto first = static_cast<uint32_t>(std::countr_zero(left));
        PointerAccess access = {.opcode = IROpcode::MemoryWrite,
                                .form = {.components = ComponentsOfFirstFlag(op.il, left),
                                         .elementBytes = bytes,
                                         .isAligned = IsAligned(op),
                                         .isPredicated = hasPredicate},
                                .address = place.address,
                                .element = place.element};
        if (hasPredicate)
            access.predicate = first;
        for (uint32_t c = first; c < kChannelCount; ++c)
            if (access.form.components >> c & 1)
                access.Add(data.Channel(c));
        left &= ~access.form.components;
        AccessMemory(op, memory.kind, access, 0);
    }
}

// The row names the operation. What it changed is gone before the store asks for the program's predicate.
void TranslatePointerAtomic(ScalarOperation& op)
{
    constexpr uint8_t kOnlyX = SShaderWriteMask::X;
    const SShaderSourceRegisterToken& data = op.il.GetSourceRegister(2);
    const bool isSubtraction = op.row.opcode == IROpcode::MemoryAtomicAdd && data.negate && !data.absolute;
    PointerAccess access = {.opcode = isSubtraction ? IROpcode::MemoryAtomicSubtract : op.row.opcode,
                            .form = {.components = kOnlyX, .isAligned = true},
                            .address = ReadAddress(op, 1)};
    if (isSubtraction) {
        op.FetchSource(2, kOnlyX);
        access.Add(IRValue(op.Source(2).reg, op.Source(2).swizzle));
    } else {
        access.Add(ReadMemorySource(op, 2));
    }
    if (op.SourceCount() > 3)
        access.Add(ReadMemorySource(op, 3));

    const uint32_t old = op.Scratch(1);
    ForPredicatedLanes(op, std::countr_zero(op.il.GetDestinationRegister(0).writeMask) % kChannelCount,
                       [&] { AccessMemory(op, op.il.GetSourceRegister(0).kind, access, old); });
    StoreMemoryResult(op, old, ReplicateSwizzle(0));
}

} // namespace OXA
