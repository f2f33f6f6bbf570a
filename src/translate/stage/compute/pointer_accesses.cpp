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

// The width that the opcode names wins over the precision. Only the element forms go by precision:
// 8 bits are 1 byte, 16 bits are 2, and the rest are 4.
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

// The composed forms have one more source behind the four terms: the memory for a load, the data
// for a store.
bool IsComposed(const ScalarOperation& op) { return op.SourceCount() > kAddressTerms; }

// The composed forms leave first, because their source 2 is the bytes of an element and would be
// mistaken for an alignment.
bool IsAligned(const ScalarOperation& op)
{
    if (IsComposed(op) || op.il.GetSourceRegister(2).kind != ILRegister::Immediate)
        return false;
    const uint32_t alignment = op.il.GetSourceImmediateValue(2, 0);
    // Zero would pass the remainder test, so it is ruled out by itself.
    return alignment != 0 && alignment % CIRMemoryMessage::kAlignment == 0;
}

IRValue ReadAddress(ScalarOperation& op, uint32_t source)
{
    return ReadMemorySource(op, source, SShaderWriteMask::XY);
}

struct Place
{
    IRValue address;
    // Empty when the address alone says where the access goes.
    std::optional<PointedElement> element = {};
};

// base + index * stride + begin, with all 64 bits.
IRValue AddWideDistance(ScalarOperation& op, const IRValue& base, const IRValue& index, const IRValue& stride,
                        const IRValue& begin)
{
    using enum IROpcode;
    const uint32_t low = op.NewValue(), other = op.NewValue(), sum = op.NewValue();
    // The product of two 32-bit numbers needs 64 bits: the upper half goes to other, the lower to
    // low. 0x10000 * 0x10000 leaves 0 in low and 1 in other.
    op.WithComponents(SShaderWriteMask::X,
                      [&] { op.Op(Vec4MultiplyWideU32).Dst(other).Dst(low).Src(index).Src(stride); });
    op.WithComponents(SShaderWriteMask::XY, [&] {
        const auto move = [&](uint32_t into, uint8_t component, const IRValue& value) {
            op.Op(Vec4Move).Dst({into, component, IRDataType::U32}).Src(value);
        };
        // The upper half joins the lower in low.xy. This must come before the next move, which
        // writes over other.x.
        move(low, SShaderWriteMask::Y, IRValue(other).Channel(0));
        move(other, SShaderWriteMask::X, begin.Channel(0));
        // Begin has 32 bits, so a zero above it makes it a 64-bit number for the addition.
        move(other, SShaderWriteMask::Y, IRValue::Immediate(0u));
        const uint32_t distance = op.JoinedFor(low), address = op.JoinedFor(sum);
        const IRValue product = op.Join(low), offset = op.Join(other), from = op.Join(base);
        // Both additions have 64 bits, so a carry out of the lower dword reaches the upper one.
        op.Op(ScalarAddU64).Dst(distance).Src(product).Src(offset);
        op.Op(ScalarAddU64).Dst(address).Src(from).Src(distance);
        op.Split(address, sum);
    });
    return sum;
}

// Settles the address once for all messages of an operation. Composed forms end in one of three
// ways: constants handed on with the index, a full 64-bit sum, or an address with a 32-bit offset
// beside it.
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
    // With both numbers known nothing is computed here. The index goes on with its stride and
    // begin.
    if (isKnown(2) && isKnown(3))
        return {address, PointedElement{index, op.il.GetSourceImmediateValue(2, 0),
                                        op.il.GetSourceImmediateValue(3, 0)}};
    const IRValue stride = ReadMemorySource(op, 2), begin = ReadMemorySource(op, 3);
    if (HasWideAddresses(op))
        return {AddWideDistance(op, address, index, stride, begin)};
    // Index 5 with stride 12 and begin 4 gives 64. Loads keep their result in scratch 1, so this
    // offset lasts until their last message.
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
    // Each half has its own flag, and both are copied before the branch tests them. The copy
    // leaves out the negation, which the branch applies.
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        op.One(IROpcode::FlagCopy, half)
            .ExtraSrc(op.PredicateFlag(component, half))
            .ExtraDst(op.context.flags(op.Flag(), 0, half));
    OpenConditional(op, {op.Tested(0), op.il.GetPredicateRegister().negate});
    body();
    CloseConditional(op);
}

// Elements of 8 and 16 bits that fill dwords: a message has several dwords, but only one of such elements.
struct FilledDwords
{
    uint32_t elements = 1; // of each
    // Bits of the dwords that the packed message has, and bits of the components that they cover.
    uint8_t dwords = 0, components = 0;
};
FilledDwords FindFilledDwords(const ScalarOperation& op, ILRegister memory, uint8_t components, uint8_t bytes)
{
    // Four elements of a byte, two of a word or one of four bytes. With no bits set, this also
    // means that nothing is packed.
    FilledDwords filled = {4u / bytes};
    // Small arrays of a work item go to registers, where elements need no message.
    if (bytes == 4 || !IsAligned(op) || memory == ILRegister::PrivateMemory)
        return filled;
    const uint32_t all = (1u << filled.elements) - 1;
    // Only a dword whose elements are all wanted is taken. Words with components 0b0111 give
    // dwords 0b01 and components 0b0011, and z is left for a message of its own.
    for (uint32_t first = 0; first < kChannelCount; first += filled.elements)
        if ((components >> first & all) == all) {
            filled.dwords |= 1 << first / filled.elements;
            filled.components |= all << first;
        }
    return filled;
}

// Words of integers have others above them. FamA and FamB pack two of them for sixteen channels in more steps
// than the message takes that goes away, unless there are four.
bool PaysToPack(const ScalarOperation& op, uint8_t components, uint8_t bytes)
{
    // Full precision makes the element forms count as 4 bytes, so 2 comes back only when the
    // opcode itself is for words.
    const bool hasOthersAbove = bytes == 2 && BytesOf(op.il.GetHeader().opcode, ILPrecision::Full) == 2;
    return op.setup.generation >= Generation::FamC || op.setup.simdMode == 8 || !hasOthersAbove ||
           components == kAllComponents;
}

void LoadFilledDwords(ScalarOperation& op, ILRegister memory, PointerAccess access,
                      const FilledDwords& filled, uint32_t into)
{
    const uint32_t packed = op.NewValue();
    // The access is a copy, so the caller can still use its own for the components that are left.
    access.form.components = filled.dwords;
    access.form.elementBytes = 4;
    AccessMemory(op, memory, access, packed);
    // The opcodes for the parts of a dword must follow each other in IROpcode, lowest part first,
    // as the part is added to this number.
    const auto first =
        static_cast<uint32_t>(filled.elements == 2 ? IROpcode::UnpackWordLow : IROpcode::UnpackByteLowest);
    for (uint32_t c = 0; c < kChannelCount; ++c) {
        const auto component = static_cast<uint8_t>(filled.components & 1u << c);
        if (component != 0)
            op.WithComponents(component, [&] {
                // For words, component 3 is part 3 % 2 = 1 of dword 3 / 2 = 1. For bytes it is
                // part 3 of dword 0.
                op.Op(static_cast<IROpcode>(first + c % filled.elements))
                    .Dst({into, component, IRDataType::U32})
                    .Src(IRValue(packed).Channel(c / filled.elements));
            });
    }
}

void StoreFilledDwords(ScalarOperation& op, ILRegister memory, PointerAccess access,
                       const FilledDwords& filled, const IRValue& data)
{
    const uint32_t packed = op.NewValue();
    access.form.components = filled.dwords;
    access.form.elementBytes = 4;
    for (uint32_t d = 0; d < kChannelCount; ++d) {
        const auto dword = static_cast<uint8_t>(filled.dwords & 1u << d);
        if (dword == 0)
            continue;
        op.WithComponents(dword, [&] {
            ScalarStep pack = op.Op(filled.elements == 2 ? IROpcode::PackWords : IROpcode::PackBytes);
            pack.Dst({packed, dword, IRDataType::U32});
            // Dword 1 of words takes components 2 and 3.
            for (uint32_t i = 0; i < filled.elements; ++i)
                pack.Src(data.Channel(d * filled.elements + i));
            for (uint32_t i = 0; i < filled.elements; ++i)
                pack.Src(IRValue::Immediate(0u)); // the part of each that counts
        });
        // Values are added in rising order and only for dwords in the mask, so they match the
        // components of the form.
        access.Add(IRValue(packed).Channel(d));
    }
    AccessMemory(op, memory, access, 0);
}

} // namespace

void TranslatePointerLoad(ScalarOperation& op)
{
    // The register is read only for its kind and swizzle here. The address comes from ReadPlace.
    const SShaderSourceRegisterToken& memory = op.il.GetSourceRegister(IsComposed(op) ? kAddressTerms : 1);
    const uint8_t bytes = BytesOf(op.il.GetHeader().opcode, op.il.GetDestinationRegister(0).precision);
    const uint32_t value = op.Scratch(1);
    const Place place = ReadPlace(op);
    for (uint8_t left = op.il.GetDestinationRegister(0).writeMask; left != 0;) { // a message for each flag
        const uint8_t part = ComponentsOfFirstFlag(op.il, left);
        // The destination's part is translated through the swizzle into components of memory, and
        // the value is held in that order until the end.
        const uint8_t components = ComponentsOfResult(op.il, memory.Swizzle(), part);
        const FilledDwords filled = FindFilledDwords(op, memory.kind, components, bytes);
        const PointerAccess access = {
            .opcode = IROpcode::MemoryRead,
            .form = {.components = static_cast<uint8_t>(components & ~filled.components),
                     .elementBytes = bytes,
                     .isAligned = IsAligned(op)},
            .address = place.address,
            .element = place.element};
        // Both messages stand under one condition and fill different components of the same value.
        ForPredicatedLanes(op, std::countr_zero(left), [&] {
            if (filled.dwords != 0)
                LoadFilledDwords(op, memory.kind, access, filled, value);
            if (access.form.components != 0)
                AccessMemory(op, memory.kind, access, value);
        });
        left &= ~part;
    }
    // Runs once after all messages, as it brings the swizzle and the destination into play.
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
        const uint8_t components = ComponentsOfFirstFlag(op.il, left);
        const FilledDwords filled = PaysToPack(op, components, bytes)
                                        ? FindFilledDwords(op, memory.kind, components, bytes)
                                        : FilledDwords{};
        // A store gives its predicate to the message itself, where a load opens a branch around
        // it.
        PointerAccess access = {.opcode = IROpcode::MemoryWrite,
                                .form = {.components = static_cast<uint8_t>(components & ~filled.components),
                                         .elementBytes = bytes,
                                         .isAligned = IsAligned(op),
                                         .isPredicated = hasPredicate},
                                .address = place.address,
                                .element = place.element};
        if (hasPredicate)
            access.predicate = first;
        // Must come before the loop below: the callee gets a copy of the access, and single values
        // added earlier would be sent along with the packed ones.
        if (filled.dwords != 0)
            StoreFilledDwords(op, memory.kind, access, filled, data);
        for (uint32_t c = first; c < kChannelCount; ++c)
            if (access.form.components >> c & 1)
                access.Add(data.Channel(c));
        left &= ~components;
        // Nothing is left when the packed dwords covered all the components.
        if (access.form.components != 0)
            AccessMemory(op, memory.kind, access, 0);
    }
}

// The row names the operation. What it changed is gone before the store asks for the program's predicate.
void TranslatePointerAtomic(ScalarOperation& op)
{
    constexpr uint8_t kOnlyX = SShaderWriteMask::X;
    const SShaderSourceRegisterToken& data = op.il.GetSourceRegister(2);
    // Adding a negated value is the same as subtracting it, which saves a step to negate. With an
    // absolute value the source still has to be changed first, so it stays an addition.
    const bool isSubtraction = op.row.opcode == IROpcode::MemoryAtomicAdd && data.negate && !data.absolute;
    PointerAccess access = {.opcode = isSubtraction ? IROpcode::MemoryAtomicSubtract : op.row.opcode,
                            .form = {.components = kOnlyX, .isAligned = true},
                            .address = ReadAddress(op, 1)};
    if (isSubtraction) {
        op.FetchSource(2, kOnlyX);
        // Only register and swizzle are passed on. The negation is already in the opcode, and
        // keeping it would apply it twice.
        access.Add(IRValue(op.Source(2).reg, op.Source(2).swizzle));
    } else {
        access.Add(ReadMemorySource(op, 2));
    }
    // Compare and exchange bring a second value.
    if (op.SourceCount() > 3)
        access.Add(ReadMemorySource(op, 3));

    const uint32_t old = op.Scratch(1);
    // An empty mask means that nobody wants the old value. Counting zeros in eight empty bits
    // gives 8, and 8 % 4 picks component 0.
    ForPredicatedLanes(op, std::countr_zero(op.il.GetDestinationRegister(0).writeMask) % kChannelCount,
                       [&] { AccessMemory(op, op.il.GetSourceRegister(0).kind, access, old); });
    // The old value is in x alone, so x is repeated for whichever component is written.
    StoreMemoryResult(op, old, ReplicateSwizzle(0));
}

} // namespace OXA
