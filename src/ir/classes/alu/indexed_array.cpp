/*
 * Emits reads and writes of array elements whose index is known only at run time, by way of the
 * address register. Initialize admits widths 4 and 8, for one or two objects of four channels, and
 * lays out the operands. A read computes its addresses and then moves indirectly through them. A
 * write first copies the old array to the destination, unless both share their registers, and then
 * changes one element there for each object.
 */
#include "ir/classes/alu/register_arrays.h"
#include "ir/emit/emit_helpers.h"
#include "ir/operand_layout.h"

#include <bit>

namespace OXA {
namespace {

constexpr SIROperandLayout kOperands[] = {
    {{IROpcode::IndexedArrayRead, IROpcode::IndexedArrayReadHalfRegister}, {1}, {kValue, 1, kNoRegister}},
    {IROpcode::IndexedArrayReadByte, {1}, {kValue, 1}},
    {IROpcode::IndexedArrayWrite, {kValue, 1}, {kValue, 1, 1, kNoRegister}},
};
// A thread that serves one object writes under its channel mask and needs no spare register.
constexpr SIROperandLayout kOperandsOfOneObject[] = {
    {IROpcode::IndexedArrayWrite, {kValue}, {kValue, 1, 1, kNoRegister}},
};
static_assert(IsOrdered(kOperands) && IsOrdered(kOperandsOfOneObject));

constexpr uint32_t kHalfRegister = 16; // bytes

// Puts the address of each object's element into address elements 2 and 3.
void LoadAddresses(EmitContext& code, const NativeOperand& array, uint32_t constantIndex)
{
    const CIRInstruction& ir = code.ir;
    const bool servesTwo = ir.width == 8;
    const bool readsHalves = ir.opcode == IROpcode::IndexedArrayReadHalfRegister;
    // With two objects an element fills a whole register, 16 bytes for each. Constant index 2 and
    // run-time index 3 then give 64 + 96 = 160 bytes behind the array for the first object and 176
    // for the second.
    const uint32_t elementBytes = servesTwo && !readsHalves ? 32 : kHalfRegister;
    const uint32_t secondObject = readsHalves ? 0 : kHalfRegister;
    const uint32_t base = ByteAddress(array) + constantIndex * elementBytes;

    // The shift leaves this in place for a disabled object, whose element is then the spare register.
    if (ir.DestinationCount() > 1)
        code.SetUp(NativeOpcode::Move, NativeType::U16, 8)
            .Dst(code.Address())
            .Src(Immediate(ByteAddress(code.Destination(1)) - secondObject - base));
    // Multiplies the index by the element size: a shift by 5 for 32 bytes, by 4 for 16.
    code.SetUp(NativeOpcode::ShiftLeft, NativeType::U16, ir.width)
        .NoMask(ir.noMask)
        .Dst(code.Address())
        .Src(code.Source(1).Plain())
        .Src(Immediate(std::countr_zero(elementBytes)));
    const uint32_t component = SwizzleComponent(ir.Source(1).swizzle, 0);
    // Only elements 2 and 3 are overwritten from here on, so the second object's offset in
    // elements 4 to 7 survives until it is read.
    code.SetUp(NativeOpcode::Add, NativeType::U16, 1)
        .Dst(code.Address(2))
        .Src(code.Address(component))
        .Src(Immediate(base));
    // For a disabled second object, the amounts added here cancel those subtracted above, and the
    // address is exactly the start of the spare register.
    if (servesTwo)
        code.SetUp(NativeOpcode::Add, NativeType::U16, 1)
            .Dst(code.Address(3))
            .Src(code.Address(component + 4))
            .Src(Immediate(base + secondObject));
}

void EmitRead(EmitContext& code)
{
    LoadAddresses(code, code.Source(0), code.ir.Source(2).Immediate());
    // Each address element serves a row of four channels: element 2 the first object, element 3
    // the second.
    code.SetUp(NativeOpcode::Move, NativeType::U32, code.ir.width)
        .NoMask(code.ir.noMask)
        .Dst(0)
        .Src(Indirect(2))
        .Encoder()
        .SetSrc0RegionVxH(4, 1);
}

void EmitByteRead(EmitContext& code)
{
    const CIRInstruction& ir = code.ir;
    const uint32_t component = SwizzleComponent(ir.Source(1).swizzle, 0);
    const uint32_t array = ByteAddress(code.Source(0));
    const NativeOperand result = code.Destination(0).Plain();
    NativeOperand index = code.Source(1).Plain();

    if (ir.width == 8) {
        // Sixteen bytes lie in each object's half, the next sixteen in the register behind.
        code.SetUp(NativeOpcode::And, NativeType::U32, 8)
            .NoMask(ir.noMask)
            .Dst(result)
            .Src(index)
            .Src(Immediate(16));
        // Index 20 becomes 16 + 20 = 36, byte 4 of the next register; index 5 stays 5. The second
        // object's 16 bytes are added with the array's address.
        code.SetUp(NativeOpcode::Add, NativeType::U32, 8)
            .NoMask(ir.noMask)
            .Dst(result)
            .Src(result)
            .Src(index);
        index = result;
    }
    // All four channels of an object get the same address, so the byte is repeated across them.
    for (uint32_t object = 0; object < ir.width / 4; ++object)
        code.SetUp(NativeOpcode::Add, NativeType::U16, 4)
            .Dst(code.Address(4 * object))
            .Src(index.Element(component + 4 * object))
            .Src(Immediate(array + kHalfRegister * object));
    code.SetUp(NativeOpcode::Move, NativeType::U32, ir.width)
        .NoMask(ir.noMask)
        .Dst(result)
        .Src(IndirectPerChannel(0).As(NativeType::U8));
}

void CopyArray(EmitContext& code)
{
    const uint32_t from = code.ir.Source(0).reg;
    const uint32_t to = code.ir.Destination(0).reg;
    const uint32_t count = code.ir.Destination(0).span;
    if (from == to)
        return;
    for (uint32_t done = 0; done < count; ++done) {
        // The ranges may overlap. Moving three registers from 10 to 11 has to start with 12 to 13,
        // or register 11 would be overwritten before it is read.
        const uint32_t i = from > to ? done : count - 1 - done;
        code.SetUp(NativeOpcode::Move, NativeType::U32, code.ir.width)
            .NoMask(code.ir.noMask)
            .Dst(code.Register(to + i))
            .Src(code.Register(from + i));
    }
}

void EmitWrite(EmitContext& code)
{
    const CIRInstruction& ir = code.ir;
    // The copy has to come first, or it would overwrite the new element with the old one.
    CopyArray(code);
    LoadAddresses(code, code.Destination(0), ir.Source(3).Immediate());
    const NativeOperand value = code.Source(2).Plain();
    const uint32_t objects = ir.width / 4;
    // The first object's move obeys the channel mask. The second one's ignores it and relies on
    // its address, which points to the spare register if the object is disabled.
    for (uint32_t object = 0; object < objects; ++object)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 4)
            .NoMask(ir.noMask || object == 1)
            .Dst(Indirect(2 + object))
            .Src(value.At(4 * object).Rows(4, 4, 1));
}

} // namespace

ErrorCode CIRIndexedArray::Initialize(const SIRArguments& arguments)
{
    if (width != 4 && width != 8)
        return Refused();
    std::span<const SIROperandLayout> rows = kOperands;
    // Goes with LoadAddresses, which prepares a spare address only if there is a second
    // destination.
    if (IsWrite() && width == 4)
        rows = kOperandsOfOneObject;
    return LayOutOperands(rows, arguments.arrayRegisters, false);
}

uint32_t CIRIndexedArray::GetDestinationFootprint(uint32_t destination, uint32_t) const
{
    return noMask || IsScratchDestination(destination) || channelGroup != 0 ? Footprint::kWhole
                                                                            : Footprint::kQuarter;
}

SIRTie CIRIndexedArray::GetTiedRegister(uint32_t destination, uint32_t offset) const
{
    // An immediate array has no registers to share. Otherwise register n of the new array may lie
    // on register n of the old one, and if all do, CopyArray emits nothing.
    if (!IsWrite() || destination != 0 || Source(0).isImmediate)
        return {};
    return {SIRTie::kOverlaps, 0, offset};
}

// A write changes one element, so that who still reads the old array has another.
SIRTie CIRIndexedArray::GetTiedSource(uint32_t destination, uint32_t offset) const
{
    SIRTie tie = GetTiedRegister(destination, offset);
    if (tie)
        tie.code = SIRTie::kOldValue;
    return tie;
}

void CIRIndexedArray::Emit(EmitContext& code)
{
    if (IsWrite())
        EmitWrite(code);
    else if (opcode == IROpcode::IndexedArrayReadByte)
        EmitByteRead(code);
    else
        EmitRead(code);
}

} // namespace OXA
