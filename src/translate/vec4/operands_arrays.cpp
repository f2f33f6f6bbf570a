// Temporaries and outputs, which a program may index. An array of temporaries lies in registers or in
// scratch memory.
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/register_index.h"
#include "translate/vec4/translator.h"

namespace OXA {

void CVec4Translator::ReadTemporary(IR ir, const SVec4RegisterIndex& index, uint32_t into)
{
    const SIndexedArray array = context.arrays.Get(index.number);
    if (index.isPlain)
        Move(ir, into, context.temporaries(index.number));
    else if (!index.addressing)
        ReadArrayElement(ir, into, index.number, index.offset);
    else if (array.isInRegisters)
        ReadRegisterArray(ir, array, into, MoveIndex(ir, index, AddressRegister(0)), index.offset);
    else {
        const uint32_t scaled = ScaleIndex(ir, index);
        ir.Op(IROpcode::ScratchPairedOffsetReadIndexed, {.registers = RegistersPerValue()})
            .Set(&CIRTransfer::writesBefore, stage.counters.indexedTemporaryWrites)
            .Dst(into)
            .Src(context.threadHeader())
            .Src(scaled)
            .Src(IRValue::Immediate(array.scratchOffset + index.offset));
        SplitParts(ir, into);
    }
}

void CVec4Translator::ReadArrayElement(IR ir, uint32_t into, uint32_t number, uint32_t element)
{
    const SIndexedArray array = context.arrays.Get(number);
    if (array.isInRegisters) {
        Move(ir, into, array.firstRegister + element);
        return;
    }
    JoinParts(ir, into);
    ir.Op(IROpcode::ScratchPairedOffsetRead, {.registers = RegistersPerValue()})
        .Set(&CIRTransfer::writesBefore, stage.counters.indexedTemporaryWrites)
        .Dst(into)
        .Src(context.threadHeader())
        .Src(IRValue::Immediate(array.scratchOffset + element));
    SplitParts(ir, into);
}

void CVec4Translator::WriteTemporary(IR ir, const SVec4RegisterIndex& index, uint32_t from, uint8_t mask)
{
    const SIndexedArray array = context.arrays.Get(index.number);
    if (index.isPlain) {
        StoreRegister(ir, context.temporaries(index.number), from, mask);
        return;
    }
    if (array.isInRegisters) {
        if (index.addressing)
            WriteRegisterArray(ir, array, MoveIndex(ir, index, AddressRegister(0)), index.offset, from);
        else
            Move(ir, array.firstRegister + index.offset, from);
        return;
    }

    const IRValue element = IRValue::Immediate(array.scratchOffset + index.offset);
    if (index.addressing) {
        const uint32_t scaled = ScaleIndex(ir, index);
        ir.Op(IROpcode::ScratchPairedOffsetWrite, {.registers = RegistersPerValue()})
            .Src(context.threadHeader())
            .Src(scaled)
            .Src(from)
            .Src(element);
    } else {
        ir.Op(IROpcode::ScratchPairedOffsetWriteImmediate).Src(context.threadHeader()).Src(from).Src(element);
    }
    ++stage.counters.indexedTemporaryWrites;
}

// Scratch memory counts in halves of the thread's registers.
uint32_t CVec4Translator::ScaleIndex(IR ir, const SVec4RegisterIndex& index)
{
    const uint32_t scaled = AddressRegister(0);
    EmitRegisterMove(ir, 0, *index.addressing, index.addressingOffset);
    ir.Op(IROpcode::Vec4ShiftLeft)
        .Dst(scaled)
        .Src({scaled, index.addressing->Swizzle()})
        .Src(IRValue::Immediate(setup.HasHalfRegisters() ? 0u : 1u));
    return scaled;
}

// Register arrays take the index from the first component.
uint32_t CVec4Translator::MoveIndex(IR ir, const SVec4RegisterIndex& index, uint32_t into)
{
    EmitRegisterMove(ir, 0, *index.addressing, index.addressingOffset);
    ir.Op(IROpcode::Vec4Move)
        .Dst({into, kAllComponents, IRDataType::S32})
        .Src({AddressRegister(0), index.addressing->Swizzle()});
    return into;
}

// --- Arrays in registers

// Outputs have registers of their own. An index needs those that it may reach side by side.
template <class Visit>
void CVec4Translator::ForEachElement(const SIndexedArray& array, const Visit& visit)
{
    if (&array != &context.indexedOutputs)
        for (uint32_t i = 0; i < array.registers; ++i)
            visit(array.firstRegister + i);
    else
        for (uint32_t i = 0; i < context.outputs.Count(); ++i)
            if (stage.IsOutputDeclared(i) && stage.IsOutputIndexed(i))
                visit(context.outputs(i));
}

void CVec4Translator::JoinArray(IR ir, const SIndexedArray& array)
{
    if (array.registers == 1)
        return;
    CIRStep join = ir.Op(IROpcode::RegisterJoinPacked, {.parts = array.registers});
    join.Dst(array.firstRegister);
    ForEachElement(array, [&](uint32_t reg) { join.Src(reg); });
}

void CVec4Translator::SplitArray(IR ir, const SIndexedArray& array)
{
    if (array.registers == 1)
        return;
    CIRStep split = ir.Op(IROpcode::RegisterSplit, {.parts = array.registers});
    split.Src(array.firstRegister);
    ForEachElement(array, [&](uint32_t reg) { split.Dst(reg); });
}

void CVec4Translator::ReadRegisterArray(IR ir, const SIndexedArray& array, uint32_t into, uint32_t index,
                                        uint32_t offset)
{
    JoinArray(ir, array);
    ir.Op(IROpcode::IndexedArrayRead, {.arrayRegisters = array.registers})
        .Dst(into)
        .Src(array.firstRegister)
        .Src(IRValue(index).Channel(0))
        .Src(IRValue::Immediate(offset));
    SplitArray(ir, array);
}

void CVec4Translator::WriteRegisterArray(IR ir, const SIndexedArray& array, uint32_t index, uint32_t offset,
                                         uint32_t from)
{
    JoinArray(ir, array);
    ir.Op(IROpcode::IndexedArrayWrite, {.arrayRegisters = array.registers})
        .Dst(array.firstRegister)
        .Src(array.firstRegister)
        .Src(IRValue(index).Channel(0))
        .Src(from)
        .Src(IRValue::Immediate(offset));
    SplitArray(ir, array);
}

// --- Outputs

const SIndexedArray& CVec4Translator::IndexedOutputs(IR ir)
{
    SIndexedArray& array = context.indexedOutputs;
    if (array.registers != 0)
        return array;
    uint32_t only = 0;
    for (uint32_t i = 0; i < context.outputs.Count(); ++i)
        if (stage.IsOutputDeclared(i) && stage.IsOutputIndexed(i)) {
            only = context.outputs(i);
            ++array.registers;
        }
    if (array.registers == 0)
        ir.Refuse();
    array.firstRegister = array.registers == 1 ? only : context.translated.Take(array.registers);
    return array;
}

uint32_t CVec4Translator::OutputIndex(IR ir, const SVec4RegisterIndex& index)
{
    const uint32_t number = AddressRegister(0), place = AddressRegister(1);
    EmitRegisterMove(ir, 0, *index.addressing, index.addressingOffset);
    ir.Op(IROpcode::Vec4AddS32)
        .Dst(number)
        .Src({number, index.addressing->Swizzle()})
        .Src(IRValue::Immediate(index.Fixed()));
    FindPlace(ir, place, context.outputMap, number);
    return place;
}

// The prologue wrote down which place a register has among those that lie side by side: a byte each.
void CVec4Translator::FindPlace(IR ir, uint32_t place, NamedRegisters<2>& map, uint32_t number)
{
    const uint32_t first = map(0);
    map(1); // behind it
    ir.Op(IROpcode::IndexedArrayReadByte, {.arrayRegisters = 2})
        .Dst(place)
        .Src(first)
        .Src(IRValue(number).Channel(0));
}

void CVec4Translator::ReadOutput(IR ir, const SVec4RegisterIndex& index, uint32_t into)
{
    if (!index.addressing)
        Move(ir, into, context.outputs(index.Fixed()));
    else if (const SIndexedArray& outputs = IndexedOutputs(ir); ir)
        ReadRegisterArray(ir, outputs, into, OutputIndex(ir, index), 0);
}

void CVec4Translator::WriteOutput(IR ir, const SVec4RegisterIndex& index, uint32_t from, uint8_t mask)
{
    if (!index.addressing)
        StoreRegister(ir, context.outputs(index.Fixed()), from, mask);
    else if (const SIndexedArray& outputs = IndexedOutputs(ir); ir)
        WriteRegisterArray(ir, outputs, OutputIndex(ir, index), 0, from);
}

} // namespace OXA
