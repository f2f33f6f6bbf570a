// Temporaries and outputs, which a program may index. An array of temporaries lies in registers or in
// scratch memory.
#include "translate/vec4/operands.h"

#include "ir/classes/alu/transfer/transfer.h"
#include "ir/program/vec4_contexts.h"
#include "translate/translator.h"

namespace OXA {

namespace {

// The number that an index and an offset make, up to the last one that there is: what lies behind that
// belongs to others, maybe to another thread.
uint32_t ChooseNumber(Vec4Operation& op, const RegisterIndex& index, uint32_t offset, uint32_t count)
{
    // The result stays in address register 0, which LoadAddress fills and the steps below
    // overwrite in place. Whoever calls this has to use it before another address is loaded there.
    const uint32_t number = op.AddressRegister(0);
    LoadAddress(op, 0, *index.addressing, index.addressingOffset);
    IRValue chosen = {number, index.addressing->Swizzle()};
    // The first step that runs applies the index's swizzle. After the add, `chosen` is the bare
    // register, because a second swizzle would pick components from a value that is already in
    // order.
    if (offset != 0) {
        op.Op(IROpcode::Vec4AddS32).Dst(number).Src(chosen).Src(IRValue::Immediate(offset));
        chosen = number;
    }
    // The minimum is unsigned, so a negative index looks huge and also ends at the last one: with
    // a count of 4, both 9 and -1 become 3. A count of 0 would wrap to the largest number and
    // limit nothing.
    op.Op(IROpcode::Vec4MinimumU32).Dst(number).Src(chosen).Src(IRValue::Immediate(count - 1));
    return number;
}
uint32_t ChooseElement(Vec4Operation& op, const RegisterIndex& index, const SIndexedArray& array)
{
    return ChooseNumber(op, index, index.offset, array.registers);
}

// Scratch memory counts in halves of the thread's registers.
uint32_t ScaleElement(Vec4Operation& op, uint32_t element)
{
    // Where a register is whole, an element takes two halves, so element 3 becomes 6. The shift
    // overwrites the register that ChooseElement returned.
    if (!op.setup.HasHalfRegisters())
        op.Op(IROpcode::Vec4ShiftLeft).Dst(element).Src(element).Src(IRValue::Immediate(1u));
    return element;
}

// Outputs have registers of their own. An index needs those that it may reach side by side.
template <class Visit>
void ForEachElement(Vec4Operation& op, const SIndexedArray& array, const Visit& visit)
{
    // The outputs are known by the address of their description, not by what it holds. A copy of
    // it would be taken for temporaries and visited as consecutive registers, so IndexedOutputs
    // hands out a reference.
    if (&array != &op.context.indexedOutputs)
        for (uint32_t i = 0; i < array.registers; ++i)
            visit(array.firstRegister + i);
    else
        for (uint32_t i = 0; i < op.context.outputs.Count(); ++i)
            if (op.stage.IsOutputDeclared(i) && op.stage.IsOutputIndexed(i))
                visit(op.context.outputs(i));
}

void JoinArray(Vec4Operation& op, const SIndexedArray& array)
{
    // An array of one register is accessed where it is. `firstRegister` then names the register
    // that holds the value, for outputs too, so there is nothing to gather or give back.
    if (array.registers == 1)
        return;
    // The number of parts has to equal the number of sources added below. For outputs this holds
    // because IndexedOutputs counts with the same two conditions by which ForEachElement visits.
    CIRStep join = op.Op(IROpcode::RegisterJoinPacked, {.parts = array.registers});
    join.Dst(array.firstRegister);
    ForEachElement(op, array, [&](uint32_t reg) { join.Src(reg); });
}

void SplitArray(Vec4Operation& op, const SIndexedArray& array)
{
    // This has to be the same test as in JoinArray, so that each join has its split.
    if (array.registers == 1)
        return;
    // The reverse of the join, with the elements in the same order: part i goes back to the
    // register that it came from. After a write this is what brings the new value to the registers
    // that plain accesses use.
    CIRStep split = op.Op(IROpcode::RegisterSplit, {.parts = array.registers});
    split.Src(array.firstRegister);
    ForEachElement(op, array, [&](uint32_t reg) { split.Dst(reg); });
}

void ReadRegisterArray(Vec4Operation& op, const SIndexedArray& array, uint32_t into, uint32_t index)
{
    JoinArray(op, array);
    op.Op(IROpcode::IndexedArrayRead, {.arrayRegisters = array.registers})
        .Dst(into)
        .Src(array.firstRegister)
        .Src(IRValue(index).Channel(0))
        .Src(IRValue::Immediate(0u));
    SplitArray(op, array);
}

void WriteRegisterArray(Vec4Operation& op, const SIndexedArray& array, uint32_t index, uint32_t from)
{
    JoinArray(op, array);
    // The array is a source as well as the destination. Each channel replaces one element, and the
    // others have to keep what the join put there.
    op.Op(IROpcode::IndexedArrayWrite, {.arrayRegisters = array.registers})
        .Dst(array.firstRegister)
        .Src(array.firstRegister)
        .Src(IRValue(index).Channel(0))
        .Src(from)
        .Src(IRValue::Immediate(0u));
    SplitArray(op, array);
}

} // namespace

// Register arrays take the index from the first component.
uint32_t MoveIndex(Vec4Operation& op, const RegisterIndex& index, uint32_t into)
{
    // Address register 0 is overwritten. The swizzle on the move below brings the chosen component
    // to the first place, whichever one the program named. The constant part of the index is not
    // added, so callers pass it on separately.
    LoadAddress(op, 0, *index.addressing, index.addressingOffset);
    op.Op(IROpcode::Vec4Move)
        .Dst({into, kAllComponents, IRDataType::S32})
        .Src({op.AddressRegister(0), index.addressing->Swizzle()});
    return into;
}

// --- Temporaries

void ReadTemporary(Vec4Operation& op, const RegisterIndex& index, uint32_t into)
{
    const SIndexedArray array = op.context.arrays.Get(index.number);
    if (index.isPlain)
        Move(op, into, op.context.temporaries(index.number));
    else if (!index.addressing)
        ReadArrayElement(op, into, index.number, index.offset);
    else if (array.isInRegisters)
        ReadRegisterArray(op, array, into, ChooseElement(op, index, array));
    else {
        // The limit counts elements, so it comes before the scaling: in an array of 8, index 9
        // becomes 7 and then 14. The other way round, valid elements from the second half would be
        // cut off.
        const uint32_t scaled = ScaleElement(op, ChooseElement(op, index, array));
        // The read carries the number of scratch writes translated before it. Two reads of the
        // same place with a write between them therefore differ in this number.
        op.Op(IROpcode::ScratchPairedOffsetReadIndexed, {.registers = op.RegistersPerValue()})
            .Set(&CIRTransfer::access, {.writesBefore = op.stage.counters.indexedTemporaryWrites})
            .Dst(into)
            .Src(op.context.threadHeader())
            .Src(scaled)
            .Src(IRValue::Immediate(array.scratchOffset));
        op.SplitParts(into);
    }
}

// There is nothing behind an array: it reads as 0, and writes are lost.
void ReadArrayElement(Vec4Operation& op, uint32_t into, uint32_t number, uint32_t element)
{
    const SIndexedArray array = op.context.arrays.Get(number);
    // A constant element is not limited as an index is. In an array of 4, constant element 4 reads
    // 0 here, while an index of 4 reads element 3.
    if (element >= array.registers) {
        op.Op(IROpcode::Vec4Move).Dst(into).Src(IRValue::Immediate(0u));
        return;
    }
    if (array.isInRegisters) {
        Move(op, into, array.firstRegister + element);
        return;
    }
    op.JoinParts(into);
    // The element is known, so it joins the immediate offset as it is. ScaleElement is for numbers
    // that lie in a register.
    op.Op(IROpcode::ScratchPairedOffsetRead, {.registers = op.RegistersPerValue()})
        .Set(&CIRTransfer::access, {.writesBefore = op.stage.counters.indexedTemporaryWrites})
        .Dst(into)
        .Src(op.context.threadHeader())
        .Src(IRValue::Immediate(array.scratchOffset + element));
    op.SplitParts(into);
}

void WriteTemporary(Vec4Operation& op, const RegisterIndex& index, uint32_t from)
{
    const SIndexedArray array = op.context.arrays.Get(index.number);
    if (index.isPlain) {
        Move(op, op.context.temporaries(index.number), from);
        return;
    }
    // This has to come before both kinds of storage are written. Otherwise a constant offset
    // behind the array would overwrite the register or the scratch memory that follows it.
    if (!index.addressing && index.offset >= array.registers)
        return;
    if (array.isInRegisters) {
        if (index.addressing)
            WriteRegisterArray(op, array, ChooseElement(op, index, array), from);
        else
            Move(op, array.firstRegister + index.offset, from);
        return;
    }

    if (index.addressing) {
        // Choosing the element overwrites address register 0 before the message is sent, so `from`
        // has to be another register.
        const uint32_t scaled = ScaleElement(op, ChooseElement(op, index, array));
        op.Op(IROpcode::ScratchPairedOffsetWrite, {.registers = op.RegistersPerValue()})
            .Src(op.context.threadHeader())
            .Src(scaled)
            .Src(from)
            .Src(IRValue::Immediate(array.scratchOffset));
    } else {
        op.Op(IROpcode::ScratchPairedOffsetWriteImmediate)
            .Src(op.context.threadHeader())
            .Src(from)
            .Src(IRValue::Immediate(array.scratchOffset + index.offset));
    }
    // Plain temporaries and arrays in registers have returned by now, so this counts writes to
    // scratch memory alone. It is raised after the write, and reads that follow carry the higher
    // number.
    ++op.stage.counters.indexedTemporaryWrites;
}

// --- Outputs

// The prologue wrote down which place a register has among those that lie side by side: a byte each.
void FindPlace(Vec4Operation& op, uint32_t place, NamedRegisters<2>& map, uint32_t number)
{
    // The byte read treats both registers as one array that starts at the first, so they have to
    // be consecutive. The second is asked for although its number is not used here.
    const uint32_t first = map(0);
    map(1); // behind it
    op.Op(IROpcode::IndexedArrayReadByte, {.arrayRegisters = 2})
        .Dst(place)
        .Src(first)
        .Src(IRValue(number).Channel(0));
}

namespace {

const SIndexedArray& IndexedOutputs(Vec4Operation& op)
{
    // The description is made at the first indexed access and kept in the context. Later accesses
    // find a count other than 0 and share the same registers.
    SIndexedArray& array = op.context.indexedOutputs;
    if (array.registers != 0)
        return array;
    uint32_t only = 0;
    for (uint32_t i = 0; i < op.context.outputs.Count(); ++i)
        if (op.stage.IsOutputDeclared(i) && op.stage.IsOutputIndexed(i)) {
            only = op.context.outputs(i);
            ++array.registers;
        }
    // No declared output can be reached by an index. Both callers test `op.ir` after this call,
    // before they emit anything.
    if (array.registers == 0)
        op.Refuse();
    // If outputs 1, 2 and 5 are indexed, three new registers are taken for the joined copy. A
    // single indexed output needs no copy and is used itself.
    array.firstRegister = array.registers == 1 ? only : op.context.translated.Take(array.registers);
    return array;
}

uint32_t OutputIndex(Vec4Operation& op, const RegisterIndex& index)
{
    // The index first becomes an output number, limited to the outputs that there are, and then a
    // place in the joined run. With outputs 1, 2 and 5 indexed, number 5 has to map to place 2,
    // the order in which ForEachElement visits.
    const uint32_t number = ChooseNumber(op, index, index.Fixed(), op.context.outputs.Count());
    const uint32_t place = op.AddressRegister(1);
    FindPlace(op, place, op.context.outputMap, number);
    return place;
}

} // namespace

void ReadOutput(Vec4Operation& op, const RegisterIndex& index, uint32_t into)
{
    if (!index.addressing)
        Move(op, into, op.context.outputs(index.Fixed()));
    else if (const SIndexedArray& outputs = IndexedOutputs(op); op.ir)
        ReadRegisterArray(op, outputs, into, OutputIndex(op, index));
}

void WriteOutput(Vec4Operation& op, const RegisterIndex& index, uint32_t from)
{
    if (!index.addressing)
        Move(op, op.context.outputs(index.Fixed()), from);
    else if (const SIndexedArray& outputs = IndexedOutputs(op); op.ir)
        WriteRegisterArray(op, outputs, OutputIndex(op, index), from);
}

} // namespace OXA
