#include "builder.h"

#include "il/builder_tables.h"
#include "il/declarations_in_out.h"
#include "il/hashing.h"
#include "il_instruction.h"
#include "support/heap.h"
#include "support/status.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <utility>

namespace OXA {

namespace {

template <class Entry>
void FreeTable(SShaderIfcRegisterTable<Entry>& table)
{
    FreeBytes(table.entries);
}

template <class Record>
void FreeTable(SShaderIfcRegisterTable<Record*>& table)
{
    std::for_each_n(table.entries, table.capacity, FreeBytes);
    FreeBytes(table.entries);
}

template <class Entry>
void FreeLists(SShaderIfcRegisterTable<Entry>& table, uint32_t* Entry::*list)
{
    std::for_each_n(table.entries, table.capacity, [=](Entry& entry) { FreeBytes(entry.*list); });
    FreeBytes(table.entries);
}

// The register that selects the function table of an interface call must hold one value.
bool CanSelectInterface(const SShaderSourceRegisterToken& source)
{
    switch (source.kind) {
    case ILRegister::Immediate:
        return true;
    case ILRegister::Temporary:
    case ILRegister::Input:
    case ILRegister::Constant:
    case ILRegister::OutputControlPointID:
        return source.Swizzle().IsReplicate();
    default:
        return false;
    }
}

} // namespace

s_shader* AllocateShaderIfc() { return static_cast<s_shader*>(AllocateZeroedBytes(sizeof(s_shader))); }

void FreeShaderOpenGL(s_shader*& shader)
{
    s_shader* freed = std::exchange(shader, nullptr);
    if (!freed)
        return;
    for (CShaderInOutDeclIfc* table :
         {&freed->inputs, &freed->patchConstantInputs, &freed->outputControlPointInputs, &freed->outputs,
          &freed->patchConstants, &freed->inputSignature, &freed->domainPatchConstantSignature,
          &freed->outputSignature, &freed->hullPatchConstantSignature})
        FreeTable(*table);
    for (SShaderIfcRegisterTable<bool>* table : std::initializer_list<SShaderIfcRegisterTable<bool>*>{
             &freed->temporaries, &freed->pixelToSampleRegisters, &freed->constantRegisters,
             &freed->constantBuffers, &freed->functionBodies})
        FreeTable(*table);
    FreeTable(freed->indexedTemporaryArrays);
    FreeTable(freed->resources);
    FreeTable(freed->views);
    FreeTable(freed->samplers);
    FreeTable(freed->sharedMemory);
    FreeLists(freed->functionTables, &SShaderIfcFunctionTable::bodies);
    FreeLists(freed->interfaces, &SShaderIfcInterface::tables);
    FreeBytes(freed->immediateConstants);
    FreeBytes(freed->stream);
    if (freed->stage == SHADER_TYPE::Pixel)
        std::for_each_n(freed->pixel.shadingPhases, freed->pixel.shadingPhaseCount, FreeShaderOpenGL);
    FreeBytes(freed);
}

SHADER_TYPE CShaderIfc::GetType() const { return stage; }

// Inputs and outputs

void CShaderIfc::DeclareInput(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask)
{
    Note(*this, DeclareInputChannels(inputs, number, mask, usage));
}

void CShaderIfc::DeclareInput(uint32_t number, SHADER_USAGE usage, uint32_t usageIndex, SHADER_MASK mask,
                              SHADER_INTERPOLATION_MODE mode)
{
    Note(*this, DeclareInputChannels(inputs, number, mask, usage, usageIndex, mode));
}

void CShaderIfc::DeclareInputSignature(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask)
{
    Note(*this, DeclareInputChannels(inputSignature, number, mask, usage));
}

void CShaderIfc::DeclareOutput(uint32_t number, SHADER_USAGE usage, uint32_t usageIndex, SHADER_MASK mask)
{
    if (usage != SHADER_USAGE::Stencil) {
        Note(*this, DeclareOutputChannels(outputs, number, mask, usage, usageIndex));
        return;
    }
    // Other stages keep their own properties where this flag lies.
    if (stage == SHADER_TYPE::Pixel || stage == SHADER_TYPE::Vertex)
        pixel.writesStencil = true;
}

void CShaderIfc::DeclareOutputSignature(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask)
{
    Note(*this, DeclareOutputChannels(outputSignature, number, mask, usage));
}

void CShaderIfc::DeclareIndexedInput(uint32_t first, uint32_t last) { MarkIndexed(inputs, first, last); }
void CShaderIfc::DeclareIndexedOutput(uint32_t first, uint32_t last) { MarkIndexed(outputs, first, last); }

void CShaderIfc::SetOutputInvariant(uint32_t number)
{
    if (SShaderIfcChannelRecord* output = EntryAt(outputs, number))
        output->channels[0].invariant = true;
}

bool CShaderIfc::HasClipCullDistances() const
{
    return AnyChannel(outputs,
                      [](SHADER_CHANNEL, const SShaderIfcChannel& entry) { return IsDistance(entry.usage); });
}

// Temporaries and constants

void CShaderIfc::DeclareTemporaryRegisters(uint32_t count)
{
    Note(*this, DeclareFirstFlags(temporaries, count));
}
void CShaderIfc::DeclareTemporaryRegister(uint32_t number)
{
    Note(*this, DeclareValue(temporaries, number, true));
}

void CShaderIfc::DeclareIndexedTemporaryArray(uint32_t number, uint32_t size)
{
    const auto kept = static_cast<uint16_t>(size); // all that the table has room for
    Note(*this, kept == size && DeclareValue(indexedTemporaryArrays, number, kept));
}

void CShaderIfc::DeclareConstantRegister(uint32_t number)
{
    Note(*this, DeclareValue(constantRegisters, number, true));
}
void CShaderIfc::DeclareConstantBuffer(uint32_t number)
{
    Note(*this, DeclareValue(constantBuffers, number, true));
}

void CShaderIfc::DeclareImmConstantBuffer(uint32_t count, const uint32_t* values)
{
    if (immediateConstants || !values)
        return;
    immediateConstants = CopyWords(values, count);
    Note(*this, immediateConstants);
    if (immediateConstants)
        immediateConstantCount = count;
}

// Resources

void CShaderIfc::DeclareResource(uint32_t number, SHADER_RESOURCE_TYPE type,
                                 SHADER_RESOURCE_RETURN_TYPE returnType)
{
    Note(*this,
         DeclareRecord(
             resources, number,
             {type, returnType, SURFACE_FORMAT::Undeclared, SHADER_UAV_ACCESS_MODE::Undeclared, {}, false}));
}

void CShaderIfc::DeclareUAVTyped(uint32_t number, SHADER_RESOURCE_TYPE type, SURFACE_FORMAT format,
                                 SHADER_UAV_ACCESS_MODE access, SHADER_RESOURCE_RETURN_TYPE returnType,
                                 bool coherent)
{
    Note(*this, DeclareRecord(views, number, {type, returnType, format, access, {}, coherent}));
}

void CShaderIfc::DeclareUAVRaw(uint32_t number, bool coherent)
{
    DeclareUAVTyped(number, SHADER_RESOURCE_TYPE::Buffer, SURFACE_FORMAT::Undeclared,
                    SHADER_UAV_ACCESS_MODE::Undeclared, SHADER_RESOURCE_RETURN_TYPE::Raw, coherent);
}

void CShaderIfc::DeclareSampler(uint32_t number, SHADER_SAMPLER_TYPE type)
{
    Note(*this, DeclareRecord(samplers, number, {type}));
}

// Subroutines

void CShaderIfc::DeclareFunctionBody(uint32_t number)
{
    Note(*this, DeclareValue(functionBodies, number, true));
}

void CShaderIfc::DeclareFunctionTable(uint32_t number, uint32_t count, const uint32_t* bodies)
{
    Note(*this, DeclareFunctionTableEntry(functionTables, number, count, bodies));
}

void CShaderIfc::DeclareInterface(uint32_t number, uint32_t arraySize, uint32_t methodCount,
                                  uint32_t tableCount, const uint32_t* tables)
{
    Note(*this, DeclareInterfaceEntry(interfaces, number, arraySize, methodCount, tableCount, tables));
}

// Modes

void CShaderIfc::DeclareFloatDenormMode(OXA_FLOAT_PRECISION precision, OXA_FLOAT_DENORM_MODE mode)
{
    if (static_cast<uint32_t>(precision) < std::size(denormModes))
        denormModes[static_cast<uint32_t>(precision)] = mode;
}

void CShaderIfc::DeclareEarlyDepthStencilTestMode(OXA_EARLY_DEPTH_STENCIL_TEST_MODE mode)
{
    earlyDepthStencilTestMode = mode;
}

void CShaderIfc::SetNeedsPrecise(bool needed) { needsPrecise = needed; }

// Instructions

ErrorCode CShaderIfc::AddInstruction(CShaderInstruction& instruction)
{
    const ErrorCode status = instruction.Compile(version);
    if (!Ok(status))
        return status;
    if (instruction.GetHeader().opcode == ILOpcode::InterfaceCall &&
        !CanSelectInterface(instruction.GetSourceRegister(0)))
        return Refused();
    return AppendInstructionToStream(this, &instruction) ? status : Fail(status, ErrorCode{});
}

uint32_t CShaderIfc::GetInstructionCount() const { return instructionCount; }
ErrorCode CShaderIfc::Compile() { return ErrorCode::Success; }

uint64_t CShaderIfc::HashCode() const
{
    const std::atomic_ref<uint64_t> known = HashCodeOf(*this);
    uint64_t code = known.load(std::memory_order_relaxed);
    if (code == 0 && streamBytes != 0) {
        code = HashStream(stream, streamBytes, needsPrecise);
        known.store(code, std::memory_order_relaxed);
    }
    return code;
}

void CShaderIfc::SetHashCode(uint64_t code) { HashCodeOf(*this).store(code, std::memory_order_relaxed); }

// Views

const CShaderInOutDeclIfc* CShaderIfc::GetInputRegisterDeclarations() const { return &inputs; }
const CShaderInOutDeclIfc* CShaderIfc::GetOutputRegisterDeclarations() const { return &outputs; }
const CShaderTemporaryDeclIfc* CShaderIfc::GetTemporaryRegisterDeclarations() const { return &temporaries; }
const CShaderDeclIfc* CShaderIfc::GetConstantRegisterDeclarations() const { return &constantRegisters; }
const CShaderDeclIfc* CShaderIfc::GetConstantBufferDeclarations() const { return &constantBuffers; }
const CShaderResourceDeclIfc* CShaderIfc::GetResourceDeclarations() const { return &resources; }
const CShaderViewDeclIfc* CShaderIfc::GetViewDeclarations() const { return &views; }
const CShaderSamplerDeclIfc* CShaderIfc::GetSamplerDeclarations() const { return &samplers; }

} // namespace OXA
