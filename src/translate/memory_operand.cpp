/*
 * Turns a source or destination of an instruction into a MemoryOperand: which memory it names,
 * what was declared for it, its run-time index into the binding table and, for Direct3D 12, where
 * its address lies. Both lookups first resolve the operand to a binding, then share one step that
 * fills in the description, and add the index last, because it counts from the first slot of that
 * binding. Errors collect in the IR builder. A refused operand still comes back partly filled, so
 * the builder's status, not the result, tells whether it may be used.
 */
#include "translate/memory_operand.h"

#include "translate/operand_location.h"
#include "translate/translator.h"

namespace OXA {
namespace {

// The stage is asked by the number that the program uses, while the slot keeps the number that the
// binding was resolved to. The two may differ.
MemoryOperand Describe(CIRBuilder& ir, const STranslationSetup& setup, const IStageServices& stage,
                       const SRegisterBinding& location, uint32_t number, MemoryPlace place)
{
    MemoryOperand memory;
    memory.kind = location.kind;
    memory.number = number;
    memory.slot = location.number;
    switch (memory.kind) {
    case ILRegister::ConstantBuffer:
    case ILRegister::Resource:
    case ILRegister::UAV:
    case ILRegister::SharedMemory:
        break;
    // Any other kind, a sampler for instance, is refused with just its kind, number and slot
    // filled in.
    default:
        ir.Refuse();
        return memory;
    }
    memory.shape = stage.GetResourceType(memory.kind, number);
    memory.data = stage.GetReturnType(memory.kind, number);
    memory.stride = stage.GetResourceStride(memory.kind, number);
    if (memory.kind == ILRegister::UAV)
        memory.format = stage.GetSurfaceFormat(number);
    if (memory.IsShared())
        memory.variable = stage.FindSharedVariable(number);
    // A buffer whose address is in the payload has no table entry to go through, so it is refused
    // unless the caller passed Anywhere and can work with the address.
    if (setup.client == COMPILER_CLIENT_TYPE::Direct3D12) {
        memory.address = ResolveRegisterLocation(setup, stage, location);
        if (!memory.address || (memory.HasAddress() && place == MemoryPlace::InTable))
            ir.Refuse();
    }
    return memory;
}

} // namespace

std::optional<RegisterIndex> FindTableIndex(const CShaderInstruction& il, uint32_t source, uint32_t first)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    if (!token.hasAccess)
        return token.hasIndirect ? std::optional(RegisterIndex::OfSource(il, source)) : std::nullopt;
    // Programs count registers from 0, the table from the first one of the range.
    RegisterIndex index = RegisterIndex::OfAccess(il, source);
    // In a range that begins at register 4, an offset of 6 becomes 2.
    index.offset -= first;
    return index;
}

MemoryOperand FindMemorySource(CIRBuilder& ir, const STranslationSetup& setup, const IStageServices& stage,
                               const CShaderInstruction& il, uint32_t source, MemoryPlace place)
{
    SRegisterBinding location;
    if (!ir.Check(GetSourceOperandLocation(stage, il, source, location)))
        return {};
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    MemoryOperand memory = Describe(ir, setup, stage, location, token.number, place);
    memory.index = FindTableIndex(il, source, location.number);
    const CCompilerInput* pipeline = stage.GetInputDescriptor().input.Get();
    if (pipeline && memory.index && token.hasAccess) {
        // Behind the table there are entries that lead to all of memory. What lies in no table is alone.
        uint32_t last = 0;
        ir.Check(FindRangeEnd(*pipeline, location, last));
        // The most that the index may add: slots 4 to 7 give 3. With 0 there is a single place,
        // and the operand becomes one at a fixed slot.
        memory.index->most = last - location.number;
        if (memory.index->most == 0)
            memory.index.reset();
    }
    if (token.hasIndirect && il.GetHeader().hasResourceType) // the index may reach several declarations
        memory.shape = il.GetResourceType();
    return memory;
}

MemoryOperand FindMemoryDestination(CIRBuilder& ir, const STranslationSetup& setup,
                                    const IStageServices& stage, const CShaderInstruction& il,
                                    uint32_t destination, MemoryPlace place)
{
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(destination);
    SRegisterBinding location = {token.kind, token.number};
    // UAVs alone go through the stage's bindings here. Shared memory keeps its own number as its
    // slot.
    if (token.kind == ILRegister::UAV) {
        SResourceOperand operand = {token.kind, token.number, token.hasIndirect, {}};
        if (token.hasIndirectOffset)
            operand.element = il.GetDestinationIndirectOffset(destination);
        if (!ir.Check(stage.ResolveResourceBinding(operand, location)))
            return {};
    }
    MemoryOperand memory = Describe(ir, setup, stage, location, token.number, place);
    // From V5 on, an index offset of 5 in a range that begins at 3 becomes 2. For older programs
    // it stays 5.
    if (token.hasIndirect) {
        memory.index = RegisterIndex::OfDestination(il, destination);
        // Where a register stands for a range, its index counts from 0, too.
        if (setup.program && setup.program->version >= SHADER_VERSION_TYPE::V5)
            memory.index->offset -= location.number;
    }
    return memory;
}

} // namespace OXA
