/*
 * Collects the declarations, instructions and settings of an OpenCL kernel and hands them on to
 * the shader behind it or to that shader's program. Declarations go either to Program() or to the
 * shader and its properties, where what belongs to the thread group is kept; the getters read from
 * the same places. Once the program is packed, AddInstruction and SetCompiler refuse, and Attach
 * takes a compiler for the same device alone. GetInstruction unpacks the program's list before it
 * looks anything up.
 */
#include "frontend/glcl/compute_kernel.h"

#include "device/compiler.h"
#include "il/declarations_functions.h"
#include "il/declarations_indexed_temp.h"

#include <cstring>

namespace OXA {

using Form = SHADER_RESOURCE_RETURN_TYPE;

// --- Registers

void COpenCLKernel::DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels)
{
    shader->DeclareInput(reg, usage, channels);
}
void COpenCLKernel::DeclareIndexedInputs(uint32_t first, uint32_t last)
{
    Program().DeclareIndexedInputs(first, last);
}
void COpenCLKernel::DeclareIndexedOutputs(uint32_t first, uint32_t last)
{
    Program().DeclareIndexedOutputs(first, last);
}
// Here the index comes before the channels; the shader takes them the other way round.
void COpenCLKernel::DeclareOutput(uint32_t reg, SHADER_USAGE usage, uint32_t usageIndex, SHADER_MASK channels)
{
    shader->DeclareOutput(reg, usage, channels, usageIndex);
}
void COpenCLKernel::DeclareTemporaryRegister(uint32_t reg) { Program().temporaries->Declare(reg); }
void COpenCLKernel::DeclareTemporaryRegisters(uint32_t count)
{
    // All registers between two that are declared count, too.
    if (count != 0) {
        Program().temporaries->Declare(0);
        // For a count of 10 these are 0 and 9. Without the test above, a count of 0 would wrap to
        // the largest register number.
        Program().temporaries->Declare(count - 1);
    }
}
void COpenCLKernel::DeclareIndexedTemporaryArray(uint32_t reg, uint32_t size)
{
    Program().indexedTemporaries->Declare(reg);
    Program().indexedTemporaries->SetArraySize(reg, size);
}
void COpenCLKernel::DeclareConstantRegister(uint32_t reg) { Program().constantRegisters->Declare(reg); }
void COpenCLKernel::AllowCycleCounter() { Program().allowsCycleCounter = true; }

// --- Memory

void COpenCLKernel::DeclareConstantBuffer(uint32_t reg) { Program().DeclareConstantBuffer(reg); }
void COpenCLKernel::DeclareSampler(uint32_t reg, SHADER_SAMPLER_TYPE type)
{
    Program().DeclareSampler(reg, type);
}
void COpenCLKernel::DeclareUAVTyped(uint32_t reg, SHADER_RESOURCE_TYPE type, Form returnType, bool coherent)
{
    Program().DeclareUAV(reg, {.type = type, .returnType = returnType, .coherent = coherent});
}
void COpenCLKernel::DeclareUAVRaw(uint32_t reg, bool coherent)
{
    // Raw takes no flag, so coherence is set on the result; DeclareUAVStructured does the same.
    SResourceProperties properties = SResourceProperties::Raw();
    properties.coherent = coherent;
    Program().DeclareUAV(reg, properties);
}
void COpenCLKernel::DeclareUAVStructured(uint32_t reg, uint32_t stride, bool coherent)
{
    SResourceProperties properties = SResourceProperties::Structured(stride);
    properties.coherent = coherent;
    Program().DeclareUAV(reg, properties);
}
// Goes to the program's own sharedMemory, which GetSharedBlockDeclarations returns. The memory of
// the thread group further down is another set, in the shader's properties.
void COpenCLKernel::DeclareSharedBlock(uint32_t reg, uint32_t bytes)
{
    Program().DeclareSharedMemory(reg, bytes);
}
void COpenCLKernel::DeclareResource(uint32_t reg, SHADER_RESOURCE_TYPE type, Form returnType)
{
    Program().DeclareResource(reg, {.type = type, .returnType = returnType});
}
void COpenCLKernel::DeclareRawResource(uint32_t reg)
{
    Program().DeclareResource(reg, SResourceProperties::Raw());
}
void COpenCLKernel::DeclareStructuredResource(uint32_t reg, uint32_t stride)
{
    Program().DeclareResource(reg, SResourceProperties::Structured(stride));
}

// --- The thread group

void COpenCLKernel::DeclareThreadGroupSize(uint32_t x, uint32_t y, uint32_t z)
{
    shader->DeclareGroupSize(x, y, z);
}
void COpenCLKernel::DeclareVariableThreadGroupSize() { shader->DeclareVariableGroupSize(); }
void COpenCLKernel::SetRequiredSimdWidth(uint32_t lanes) { shader->RequireWidth(lanes); }
void COpenCLKernel::DeclareRawSharedMemory(uint32_t reg, uint32_t bytes, uint32_t alignment)
{
    // Raw memory has a stride of 0, and the fourth argument is its size in bytes; for structured
    // memory below it is a count of elements.
    shader->DeclareSharedMemory(reg, Form::Raw, 0, bytes, alignment);
}
void COpenCLKernel::DeclareStructuredSharedMemory(uint32_t reg, uint32_t stride, uint32_t count)
{
    shader->DeclareSharedMemory(reg, Form::Structured, stride, count);
}
void COpenCLKernel::DeclareVariableSharedMemory(uint32_t reg, uint32_t alignment)
{
    // Declared with a size of 0 and then marked as variable; the mark needs the declared register,
    // so the order matters.
    shader->DeclareSharedMemory(reg, Form::Raw, 0, 0, alignment);
    shader->properties->sharedMemory->SetTGSMVariable(reg);
}
void COpenCLKernel::DeclareRawPrivateMemory(uint32_t reg, uint32_t bytes, uint32_t alignment)
{
    shader->DeclarePrivateMemory(reg, bytes, alignment);
}
void COpenCLKernel::DeclarePointer(uint32_t reg) { shader->properties->pointers->Declare(reg); }
void COpenCLKernel::DeclareRegister28(uint32_t reg) { shader->properties->carriedRegisters->Declare(reg); }

void COpenCLKernel::DeclareFloatDenormModeAlias(OXA_FLOAT_PRECISION precision, OXA_FLOAT_DENORM_MODE mode)
{
    DeclareFloatDenormMode(precision, mode);
}
void COpenCLKernel::DeclareFloatDenormMode(OXA_FLOAT_PRECISION precision, OXA_FLOAT_DENORM_MODE mode)
{
    const auto index = static_cast<uint32_t>(precision);
    // The precision serves as an index. A value beyond the array is ignored without an error.
    if (index < std::size(Program().denormModes))
        Program().denormModes[index] = mode;
}

bool COpenCLKernel::HasThreadGroupSize() const { return shader->properties->group.isDeclared; }
bool COpenCLKernel::HasVariableThreadGroupSize() const { return shader->properties->group.isVariable; }
// Points to the sizes inside the shader's properties, so it must not outlive them.
// HasThreadGroupSize tells whether they were declared.
const uint32_t* COpenCLKernel::GetThreadGroupSize() const { return shader->properties->group.size; }

// --- Instructions

ErrorCode COpenCLKernel::AddInstruction(CShaderInstruction& instruction, uint32_t location,
                                        uint32_t fileIndex)
{
    // What comes behind a compile would be in no kernel.
    return IsPacked() ? Refused() : shader->AddInstruction(instruction, location, fileIndex);
}
ErrorCode COpenCLKernel::CopyInstructionTo(uint32_t index, CShaderInstruction& target)
{
    CShaderInstruction* instruction;
    const ErrorCode status = GetInstruction(index, instruction);
    return Ok(status) ? target.CopyInstruction(*instruction) : status;
}
ErrorCode COpenCLKernel::GetInstruction(uint32_t index, CShaderInstruction*& instruction)
{
    CShaderInstructionList& program = *Program().mainProgram;
    const ErrorCode status = program.Unpack();
    instruction = Ok(status) ? program.GetInstruction(index) : nullptr;
    // Three outcomes: the instruction with success, the error of Unpack with null, or
    // kNoInstruction with null where the list has nothing at this index.
    return instruction || !Ok(status) ? status : CShaderInstructionList::kNoInstruction;
}

// Refuses any compiler once the program is packed, even the present one. Unlike Attach, it doesn't
// record the device, so device_ keeps what the last Attach put there.
bool COpenCLKernel::SetCompiler(CShaderCompiler* compiler)
{
    if (IsPacked())
        return false;
    shader->compiler = compiler;
    return true;
}
bool COpenCLKernel::Attach(CShaderCompiler& compiler)
{
    const PLATFORM_STR& platform = compiler.platform;
    const Device device = {platform.product, platform.renderCore, compiler.flags.adapterFeatures,
                           compiler.flags.workarounds};
    // A packed program stays tied to its device. Another compiler object will do if product,
    // render core, adapter features and workarounds are equal; a difference in one of them is
    // refused and changes nothing.
    if (IsPacked() && device != device_)
        return false;
    device_ = device;
    shader->compiler = &compiler;
    return true;
}
bool COpenCLKernel::IsPacked() const { return Program().isPacked; }
bool COpenCLKernel::AccessesAnyMemory() const { return shader->properties->use.accessesAnyMemory; }
bool COpenCLKernel::HasPrintConstant() const { return shader->properties->hasPrintConstant; }
uint32_t COpenCLKernel::GetPrintConstant() const { return shader->properties->printConstant; }

// Takes the first record that has the kernel's name and a mode other than None. Without a match,
// or with a null name or list, the shader's profiling stays as it was.
void COpenCLKernel::SetProfiling(const char* name, uint32_t count, const SShaderProfilingInfo* records)
{
    for (uint32_t i = 0; name && records && i < count; ++i) {
        const SShaderProfilingInfo& record = records[i];
        // A nameless record must be sorted out before strcmp. A match with mode None doesn't end
        // the search: a later record of the same name can still apply.
        if (!record.kernelName || std::strcmp(record.kernelName, name) != 0 ||
            record.mode == ProfilingMode::None)
            continue;
        constexpr uint32_t kRecordBytes = 4; // that the threads of a group share
        // A shared block that the kernel declared itself is kept; otherwise 4 bytes are added at
        // register 0. The kernel's own blocks have to be declared before this call for the test to
        // see them.
        if (Program().sharedMemory->GetCount() == 0)
            Program().DeclareSharedMemory(0, kRecordBytes);
        shader->profiling = record;
        return;
    }
}
void COpenCLKernel::SetClientFlag(bool flag) { shader->clientFlag = flag; }
void COpenCLKernel::SetHashCode(uint64_t code) { shader->hashCode = code; }

// --- What was declared

CShaderInterfaceDecl* COpenCLKernel::GetInterfaceDeclarations() const { return Program().interfaces.Get(); }
// Like the getters around it, lends the pointer: Get leaves ownership with the program.
CShaderFunctionTableDecl* COpenCLKernel::GetFunctionTableDeclarations() const
{
    return Program().functionTables.Get();
}
CShaderFunctionBodyDecl* COpenCLKernel::GetFunctionBodyDeclarations() const
{
    return Program().functionBodies.Get();
}
CShaderDecl* COpenCLKernel::GetInputDeclarations() const { return Program().inputs.Get(); }
CShaderDecl* COpenCLKernel::GetOutputDeclarations() const { return Program().outputs.Get(); }
CShaderDecl* COpenCLKernel::GetTemporaryDeclarations() const { return Program().temporaries.Get(); }
CShaderDecl* COpenCLKernel::GetIndexedTemporaryDeclarations() const
{
    return Program().indexedTemporaries.Get();
}
CShaderDecl* COpenCLKernel::GetResourceDeclarations() const { return Program().resources.Get(); }
CShaderDecl* COpenCLKernel::GetSamplerDeclarations() const { return Program().samplers.Get(); }
CShaderDecl* COpenCLKernel::GetUAVDeclarations() const { return Program().uavs.Get(); }
// These are the blocks of DeclareSharedBlock; GetSharedMemoryDeclarations below has those of the
// thread group.
CShaderDecl* COpenCLKernel::GetSharedBlockDeclarations() const { return Program().sharedMemory.Get(); }
CShaderDecl* COpenCLKernel::GetConstantRegisterDeclarations() const
{
    return Program().constantRegisters.Get();
}
CShaderDecl* COpenCLKernel::GetConstantBufferDeclarations() const { return Program().constantBuffers.Get(); }
CShaderDecl* COpenCLKernel::GetSharedMemoryDeclarations() const
{
    return shader->properties->sharedMemory.Get();
}
CShaderDecl* COpenCLKernel::GetPrivateMemoryDeclarations() const
{
    return shader->properties->privateMemory.Get();
}
CShaderDecl* COpenCLKernel::GetDeclarations28() const { return shader->properties->carriedRegisters.Get(); }

// --- Where instructions stand in the client's text

CShaderDebugLocationInfo* COpenCLKernel::GetLocations() const { return shader->locations.Get(); }
void COpenCLKernel::GetLocation(uint32_t index, uint32_t& location, uint32_t& fileIndex) const
{
    const uint64_t entry = shader->locations->GetLocation(index);
    // The low half holds the location, the high half the file: 0x0000000200000015 gives location
    // 21 and file 2.
    location = static_cast<uint32_t>(entry);
    fileIndex = static_cast<uint32_t>(entry >> 32);
}
void COpenCLKernel::GetSourcePosition(uint32_t index, uint32_t& line, uint32_t& column,
                                      uint32_t& fileIndex) const
{
    line = shader->locations->GetLineNumber(index);
    column = shader->locations->GetColumnNumber(index);
    fileIndex = shader->locations->GetFileIndex(index);
}
ErrorCode COpenCLKernel::FinishLocations()
{
    // No result of Finalize is passed on, so the caller gets success in any case.
    shader->locations->Finalize();
    return ErrorCode::Success;
}

} // namespace OXA
