// Takes over what another program declares: a hull shader has several.
#include "il/declarations_functions.h"
#include "il/declarations_indexed_temp.h"
#include "il/il_state.h"

#include <algorithm>

namespace OXA {
namespace {

// Declares what the other declaration has. `copy` adds what belongs to a register.
template <class Declaration, class Copy>
void CopyRegisters(const Declaration& from, Declaration& to, const Copy& copy)
{
    // An empty declaration ends here, so the bounds below are never asked of a set that has none.
    if (from.GetCount() == 0)
        return;
    // Both bounds are inclusive and the numbers between them may have gaps. With registers 2 and 5
    // declared, the loop visits 2, 3, 4 and 5 and copies two of them.
    for (uint32_t reg = from.GetMinNumber(); reg <= from.GetMaxNumber(); ++reg) {
        if (!from.IsDeclared(reg))
            continue;
        // Declaring comes before `copy`, because the callbacks set properties of a register that
        // has to exist by then. Many of them declare the same number once more through the state's
        // own methods, so a repeated Declare must do no harm.
        to.Declare(reg);
        copy(reg);
    }
}

// The order lower, upper, space has to match SRegisterRange, which SetRange later takes apart
// again.
template <class Declaration>
SRegisterRange RangeOf(const Declaration& declaration, uint32_t reg)
{
    return {declaration.GetLBound(reg), declaration.GetUBound(reg), declaration.GetSpace(reg)};
}

// Merges rather than replaces: array sizes take the larger value, while masks, flags and marks are
// only added. Several parts can therefore be copied into one declaration one after another.
void Copy(const CShaderIndexedTempDecl& from, CShaderIndexedTempDecl& to)
{
    CopyRegisters(from, to, [&](uint32_t reg) {
        // If one part declares 8 elements and another 12, the result is 12 in either order, so
        // indices that were valid in one part stay valid.
        to.SetArraySize(reg, std::max(from.GetArraySize(reg), to.GetArraySize(reg)));
        to.AddChannelMask(reg, from.GetChannelMask(reg));
        if (from.IsExcluded(reg))
            to.SetExcluded(reg);
        if (from.GetKindFlag(reg))
            to.SetKindFlag(reg);
        for (uint32_t row = 0; row < SShaderIndexedTempDeclType::kRows; ++row)
            for (uint32_t channel = 0; channel < kChannelCount; ++channel)
                if (from.IsChannelMarked(reg, row, channel))
                    to.MarkChannel(reg, row, channel);
    });
}

// Each channel of an input or output may have a usage of its own.
template <class Declaration, class Declare>
void CopyChannels(const Declaration& from, Declaration& to, const Declare& declare)
{
    // Splits a register into one `declare` call per channel, each with a mask of that single
    // channel. A register with x and y of one usage and z of another gives three calls, and no
    // usage spreads to a channel it does not belong to.
    CopyRegisters(from, to, [&](uint32_t reg) {
        for (uint32_t i = 0; i < kChannelCount; ++i)
            if (const auto channel = static_cast<SHADER_CHANNEL>(i); Contains(from.GetMask(reg), channel))
                declare(reg, from.GetUsage(reg, channel), MaskOf(channel), from.GetUsageIndex(reg, channel));
        // The flag is set but never cleared here, so a register that an earlier copy made indexed
        // stays so.
        if (from.IsIndexed(reg))
            to.SetIndexed(reg, true);
    });
}

template <class Declare>
void CopyOutputs(const CShaderInOutDecl& from, CShaderInOutDecl& to, const Declare& declare)
{
    CopyChannels(from, to, declare);
    // These three values are assigned, not merged as the channels are: those of the program copied
    // last remain.
    to.SetMinIndexedRegister(from.GetMinIndexedRegister());
    to.SetMaxIndexedRegister(from.GetMaxIndexedRegister());
    to.SetIndexedRegisterCount(from.GetIndexedRegisterCount());
}

} // namespace

// The reverse of what Declare does with the properties of a resource. A property added to
// SResourceProperties has to be read here too, or copied resources lose it.
SResourceProperties PropertiesOf(const SShaderResourceDeclType& record)
{
    return {.type = record.resourceType,
            .returnType = record.returnType,
            .stride = record.stride,
            .format = record.surfaceFormat,
            .accessMode = record.accessMode,
            .coherent = record.coherent,
            .rasterizerOrdered = record.rasterizerOrdered};
}

bool HasCoherentView(const CShaderResourceDecl& uavs)
{
    bool isCoherent = false;
    // Numbers are asked without a test for IsDeclared, from 0 through the highest, so
    // GetAccessCoherency must have an answer for gaps as well.
    for (uint32_t uav = 0; uav <= uavs.GetMaxNumber(); ++uav)
        isCoherent |= uavs.GetAccessCoherency(uav);
    return isCoherent;
}

// Takes over the whole set of declarations, with resources, constants and interfaces.
// TakeRegistersOf is the smaller variant that merges only what the parts of one program declare as
// registers.
ErrorCode SShaderILState::CopyDeclarations(const SShaderILState& other)
{
    // Tested before anything changes, so a refused state keeps its declarations as they were.
    if (isPacked)
        return Refused();
    CopyStageDeclarations(other);
    *temporaries = *other.temporaries;
    Copy(*other.indexedTemporaries, *indexedTemporaries);
    // One body serves both resources and UAVs; `declare` picks the method of the state. The range
    // is a local whose address is valid only during that call.
    const auto copyResources = [](const CShaderResourceDecl& from, CShaderResourceDecl& to,
                                  const auto& declare) {
        CopyRegisters(from, to, [&](uint32_t reg) {
            const SRegisterRange range = RangeOf(from, reg);
            declare(reg, PropertiesOf(from.GetResourceDeclElement(reg)), &range);
        });
    };
    copyResources(*other.resources, *resources, [&](auto... declared) { DeclareResource(declared...); });
    copyResources(*other.uavs, *uavs, [&](auto... declared) { DeclareUAV(declared...); });
    // Only register 0 is taken over. A stride of 0 declares nothing, since DeclareSharedMemory
    // ignores zero bytes.
    DeclareSharedMemory(0, other.sharedMemory->GetResourceStride(0));
    CopyRegisters(*other.samplers, *samplers, [&](uint32_t reg) {
        const SRegisterRange range = RangeOf(*other.samplers, reg);
        DeclareSampler(reg, other.samplers->GetSamplerType(reg), &range);
    });
    CopyRegisters(*other.constantRegisters, *constantRegisters, [](uint32_t) {});
    CopyRegisters(*other.constantBuffers, *constantBuffers, [&](uint32_t reg) {
        DeclareConstantBuffer(reg, RangeOf(*other.constantBuffers, reg), other.constantBuffers->GetSize(reg));
    });
    // The calls above set bits of their own through DeclareConstantBuffer; this replaces the
    // entire mask with that of the other program.
    constantBufferMask = other.constantBufferMask;

    // From here on the other program's settings are assigned, whereas TakeRegistersOf combines
    // usesPrimitiveId with the old value.
    usesPrimitiveId = other.usesPrimitiveId;
    allowsGeometryInstanceId = other.allowsGeometryInstanceId;
    allowsCycleCounter = other.allowsCycleCounter;
    forbidsRefactoring = other.forbidsRefactoring;
    forbidsFusing = other.forbidsFusing;
    extraAttributeOutput = other.extraAttributeOutput;
    std::ranges::copy(other.denormModes, denormModes);

    // The constants are appended even if the interfaces failed, and Merge joins both results. They
    // go behind those already present: 8 here and 4 there make 12.
    ErrorCode status = CopyInterfaces(other);
    Merge(status, AppendImmediateConstants(other.immediateConstants.Size(), other.immediateConstants.Data()));
    return status;
}

// Can be called for one part after another. Resources, samplers and constant buffers are left
// alone, and one part that uses the primitive ID is enough to keep the flag set.
void SShaderILState::TakeRegistersOf(const SShaderILState& part)
{
    CopyStageDeclarations(part);
    CopyRegisters(*part.temporaries, *temporaries, [](uint32_t) {});
    Copy(*part.indexedTemporaries, *indexedTemporaries);
    usesPrimitiveId |= part.usesPrimitiveId;
}

ErrorCode SShaderILState::ShareConstantRegisters(const SShaderILState& other)
{
    // Packed declarations have no room for more.
    const ErrorCode status = isPacked ? constantRegisters.Create(kConstantRegisters) : ErrorCode::Success;
    // After a failed Create there is no declaration to copy into, so the step is skipped and the
    // status tells why.
    if (Ok(status))
        CopyRegisters(*other.constantRegisters, *constantRegisters, [](uint32_t) {});
    return status;
}

void SShaderILState::CopyStageDeclarations(const SShaderILState& other)
{
    // Goes through DeclareInput instead of writing to `inputs`, so flags derived from usages, such
    // as hasClipInputs, follow along.
    CopyChannels(*other.inputs, *inputs,
                 [&](uint32_t reg, SHADER_USAGE usage, SHADER_MASK channel, uint32_t index) {
                     DeclareInput(reg, usage, channel, index);
                     inputs->SetInterpolationMode(reg, other.inputs->GetInterpolationMode(reg));
                 });
    inputs->SetMinIndexedInputRegisterNum(other.inputs->GetMinIndexedInputRegisterNum());
    inputs->SetMaxIndexedInputRegisterNum(other.inputs->GetMaxIndexedInputRegisterNum());
    inputs->SetNumIndexedInputRegisters(other.inputs->GetNumIndexedInputRegisters());
    // Replaces what DeclareInput has just noted for these two system values with the other
    // program's own record.
    instanceId = other.instanceId;
    vertexId = other.vertexId;

    CopyOutputs(*other.outputs, *outputs,
                [&](uint32_t reg, SHADER_USAGE usage, SHADER_MASK channel, uint32_t index) {
                    DeclareOutput(reg, usage, channel, index);
                    // Must follow DeclareOutput, because SetOutputInvariant ignores a register
                    // that is not declared yet.
                    if (other.outputs->IsInvariant(reg))
                        SetOutputInvariant(reg);
                });
    CopyOutputs(*other.extraInputs, *extraInputs,
                [&](uint32_t reg, SHADER_USAGE usage, SHADER_MASK channel, uint32_t) {
                    DeclareExtraInput(reg, usage, channel);
                });
    CopyOutputs(*other.extraOutputs, *extraOutputs,
                [&](uint32_t reg, SHADER_USAGE usage, SHADER_MASK channel, uint32_t) {
                    DeclareExtraOutput(reg, usage, channel);
                });
}

// `done` carries the first failure through all steps: once it is false, the short-circuiting
// conditions keep later tables, interfaces and list entries from being added.
ErrorCode SShaderILState::CopyInterfaces(const SShaderILState& other)
{
    CopyRegisters(*other.functionBodies, *functionBodies, [](uint32_t) {});
    bool done = true;
    CopyRegisters(*other.functionTables, *functionTables, [&](uint32_t table) {
        const SShaderFunctionTableDeclType* record = other.functionTables->FindTable(table);
        done = done && record && functionTables->DeclareTable(table, record->bodyCount, record->bodies);
    });
    CopyRegisters(*other.interfaces, *interfaces, [&](uint32_t reg) {
        SShaderInterfaceDeclType from, to;
        other.interfaces->GetInterface(reg, from);
        // An interface array has one record that can be reached from any of its registers, so it
        // is declared just once, at its first. For an array of 3 at register 4, registers 5 and 6
        // return here.
        if (!done || from.firstRegister != reg)
            return;
        // Passing the old base slot keeps the slot numbers of the other program, which the
        // counters copied below continue.
        done = interfaces->DeclareInterface(reg, from.arraySize, from.methodCount, from.tableCount,
                                            from.tables, from.baseSlot, to);
        // `bodies` is a table of methods times function tables. The product is formed in size_t so
        // that it cannot wrap in 32 bits.
        if (done)
            std::copy_n(from.bodies, size_t{from.methodCount} * from.tableCount, to.bodies);
    });
    for (const SSharedBody& body : other.sharedBodies_)
        done = done && Ok(sharedBodies_.PushBack(body));
    for (const uint32_t table : other.newTables_)
        done = done && Ok(newTables_.PushBack(table));
    for (const uint32_t copy : other.lastCopies_)
        done = done && Ok(lastCopies_.PushBack(copy));
    interfaceDataSlots_ = other.interfaceDataSlots_;
    interfaceSlots_ = other.interfaceSlots_;
    interfaceBodies_ = other.interfaceBodies_;
    // Any failure above is reported as lack of memory, even a table that has no record.
    return SuccessIf(done, ErrorCode::OutOfMemory);
}

} // namespace OXA
