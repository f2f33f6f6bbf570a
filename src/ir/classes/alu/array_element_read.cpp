/*
 * Copies a header and puts into it a handle fetched from an array of registers through the address
 * register. The address is an immediate or is computed from an index, with destination 1 as work
 * space. A header of one register serves two objects, whose handles go to dwords 0 and 1; a longer
 * one serves a single object. The address must be written before the indirect move that reads
 * through it.
 */
#include "ir/classes/alu/register_arrays.h"
#include "ir/emit/emit_helpers.h"
#include "ir/operand_layout.h"

namespace OXA {
namespace {

// The array's size belongs to the instruction, the header's to the program.
constexpr SIROperandLayout kOperands[] = {
    {IROpcode::ArrayElementRead, {kNoRegister}, {kNoRegister, kValue}},
    {IROpcode::ArrayElementReadIndexed, {kNoRegister, 1}, {kNoRegister, kValue, 1}},
};
static_assert(IsOrdered(kOperands));

constexpr uint32_t kHalfRegister = 16; // bytes

// Into the dword of that object, or from there on of several.
void ReadHandle(EmitContext& code, uint32_t object, uint32_t addressElement, uint32_t objects = 1)
{
    code.SetUp(NativeOpcode::Move, NativeType::U32, objects)
        .Dst(code.Destination(0).At(object))
        .Src(Indirect(addressElement).Element(0));
}

void SetAddress(EmitContext& code, uint32_t address)
{
    code.SetUp(NativeOpcode::Move, NativeType::U32, 1).Dst(code.Address()).Src(Immediate(address));
}

void ReadAtConstant(EmitContext& code, const CIRArrayElementRead& ir)
{
    const uint32_t array = ByteAddress(code.Source(1));
    const uint32_t objects = ir.Source(0).span == 1 ? 2 : 1;
    // One address is enough for a single object or a shared handle: handles then lie dword after
    // dword.
    if (objects == 1 || !ir.handle.isPerObject) {
        SetAddress(code, array + 4 * ir.handle.element);
        ReadHandle(code, 0, 0, objects);
        return;
    }
    // Handles of two objects alternate by halves, four to a half. Handle 5 lies 32 + 4 = 36 bytes
    // into the array for object 0 and at 52 for object 1.
    for (uint32_t object = 0; object < 2; ++object) {
        SetAddress(code, array + 32 * (ir.handle.element / 4) + 4 * (ir.handle.element % 4) +
                             kHalfRegister * object);
        ReadHandle(code, object, 0);
    }
}

// Handle i of an object lies in register i / 4, dword i % 4 of its half.
void AddressHandlesPerObject(EmitContext& code, const NativeOperand& work, uint32_t element)
{
    const NativeOperand offset = work.Plain(); // x and y of each half
    NativeOperand total = offset;
    total.swizzle = ReplicateSwizzle(0);
    constexpr uint8_t kX = 1, kY = 2;

    // The offset comes in as index times 4. Index 4 and element 1 add up to 20: y becomes 20 & 15
    // = 4, x becomes 40 & ~31 = 32, or 48 in the second half, which gives 36 and 52.
    code.SetUp(NativeOpcode::Add, NativeType::U32, 8).Dst(offset).Src(offset).Src(Immediate(4 * element));
    // This must come before the shift, as y is made from the unshifted x.
    code.Vec4SetUp(NativeOpcode::And, NativeType::U32, 8)
        .Dst(offset.Masked(kY))
        .Src(total)
        .Src(Immediate(15));
    code.Vec4SetUp(NativeOpcode::ShiftLeft, NativeType::U32, 8)
        .Dst(offset.Masked(kX))
        .Src(offset)
        .Src(Immediate(1));
    code.Vec4SetUp(NativeOpcode::And, NativeType::U32, 8)
        .Dst(offset.Masked(kX))
        .Src(offset)
        .Src(Immediate(~31u));
    code.Vec4SetUp(NativeOpcode::Or, NativeType::U32, 4)
        .Dst(offset.At(4).Masked(kX))
        .Src(offset.At(4))
        .Src(Immediate(kHalfRegister));
    // The regions pick elements 0 and 4, then 1 and 5. The two parts share no bits, so Or adds
    // them.
    code.SetUp(NativeOpcode::Or, NativeType::U32, 2)
        .Dst(code.Address())
        .Src(offset.Rows(8, 2, 4))
        .Src(offset.At(1).Rows(8, 2, 4));
    code.SetUp(NativeOpcode::Add, NativeType::U32, 2)
        .Dst(code.Address())
        .Src(code.Address())
        .Src(Immediate(ByteAddress(code.Source(1))));
}

void ReadAtIndex(EmitContext& code, const CIRArrayElementRead& ir)
{
    const bool servesTwo = ir.Source(0).span == 1;
    const NativeOperand work = code.Destination(1).Plain();
    code.Vec4SetUp(NativeOpcode::Multiply, NativeType::U32, servesTwo ? 8 : 4)
        .Dst(work)
        .Src(2)
        .Src(Immediate(4));
    if (servesTwo && ir.handle.isPerObject)
        AddressHandlesPerObject(code, work, ir.handle.element);
    else
        code.SetUp(NativeOpcode::Add, NativeType::U32, servesTwo ? 2 : 1)
            .Dst(code.Address())
            .Src(servesTwo ? work.Rows(8, 2, 4) : work)
            .Src(Immediate(ByteAddress(code.Source(1)) + 4 * ir.handle.element));
    ReadHandle(code, 0, 0);
    if (servesTwo)
        ReadHandle(code, 1, 2);
}

} // namespace

ErrorCode CIRArrayElementRead::Initialize(const SIRArguments& arguments)
{
    // The header's span is set after the layout, which goes by the array's registers.
    const ErrorCode status = LayOutOperands(kOperands, arguments.arrayRegisters, false);
    if (Ok(status))
        Source(0).span = Destination(0).span = static_cast<uint8_t>(arguments.registers);
    return status;
}

bool CIRArrayElementRead::IsEquivalentTo(const CIRInstruction& other) const
{
    const auto& read = As<CIRArrayElementRead>(other);
    return handle == read.handle && Source(0).span == read.Source(0).span;
}

void CIRArrayElementRead::Emit(EmitContext& code)
{
    // The copy goes first, since the handles then replace dwords in it.
    if (Destination(0).reg != Source(0).reg)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(0).Src(0);
    if (opcode == IROpcode::ArrayElementRead)
        ReadAtConstant(code, *this);
    else
        ReadAtIndex(code, *this);
}

} // namespace OXA
