/*
 * Surrounds a compute program with what its threads need, and answers questions about the memory
 * that the program names. Initialize creates the scalar translator, which the instructions, the
 * prologue, the epilogue and HasSeveralThreads all use, so it has to succeed before any of them
 * runs. An instruction loses its pointers first, then goes to the stage's own table of operations
 * or, without a row there, to the scalar translator. The prologue prepares headers before it sets
 * up the inputs, and the epilogue ends the thread.
 */
#include "translate/stage/compute/translator.h"

#include "device/compiler.h"
#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "shader/compute_compile_state.h"
#include "shader/compute_shader.h"
#include "translate/payload_registers.h"
#include "translate/profiling.h"
#include "translate/scalar/translator.h"
#include "translate/stage/compute/operations.h"

namespace OXA {

// The context is cast without a check, so the setup must carry that of a compute translation. Most
// members are references into the arguments and copy nothing.
CComputeShaderTranslator::CComputeShaderTranslator(const STranslationSetup& setup,
                                                   const SComputeTranslation& translation)
    : CILTranslator(setup), shader_(translation.shader), properties_(*translation.shader.properties),
      state_(translation.state), numbers_(translation.numbers), runtimeValues_(translation.runtimeValues),
      context_(static_cast<CComputeTranslationContext&>(setup.context)),
      usesEarlyAddresses_(translation.usesEarlyAddresses)
{
}

// The class header only declares CScalarTranslator, so the destructor that releases it stands
// here, where the full type is included.
CComputeShaderTranslator::~CComputeShaderTranslator() = default;

ErrorCode CComputeShaderTranslator::Initialize()
{
    scalar_ = CScalarTranslator::Create(setup, *this);
    // Creation reports no reason of its own: a null pointer becomes OutOfMemory.
    return SuccessIf(static_cast<bool>(scalar_), ErrorCode::OutOfMemory);
}

ErrorCode CComputeShaderTranslator::PrepareInputRegisters()
{
    return PlaceScalarArrays(context_, *setup.program);
}

const CShaderResourceDecl* CComputeShaderTranslator::FindResources(ILRegister kind) const
{
    if (kind == ILRegister::SharedMemory)
        return properties_.sharedMemory.Get();
    return kind == ILRegister::PrivateMemory ? properties_.privateMemory.Get()
                                             : CILTranslator::FindResources(kind);
}

bool CComputeShaderTranslator::HasSeveralThreads() const
{
    // A group of undeclared size counts as several threads, since nothing here limits it. A
    // declared group of 16 lanes fits one thread of 16 and needs no waiting, while one of 17 does.
    return !properties_.group.isDeclared || properties_.group.Product() > scalar_->DispatchedChannels();
}

uint32_t CComputeShaderTranslator::AddressBytes() const { return state_.addressBytes; }

ComputeWindow CComputeShaderTranslator::WindowOf(ILRegister memory) const
{
    // The comparison yields 1 for shared memory and 0 for any other kind. Begins fill the first
    // two places and sizes the last two, so shared memory takes places 1 and 3.
    const uint32_t window = memory == ILRegister::SharedMemory;
    return {windows_[window], windows_[2 + window]};
}

// Kernels of OpenCL have no layout but the compiler's.
const SStageBindingLayout& CComputeShaderTranslator::Layout() const
{
    const SShaderInputDescriptor& bindings = GetInputDescriptor();
    return bindings.IsPresent() ? bindings.Layout() : shader_.compiler->layout[SHADER_TYPE::Compute];
}

// Variables whose size only the dispatch knows lie behind the others.
SharedPlace CComputeShaderTranslator::FindSharedVariable(uint32_t number) const
{
    const CShaderResourceDecl& variables = *properties_.sharedMemory;
    if (!variables.IsTGSMVariable(number))
        return CILTranslator::FindSharedVariable(number);
    // The first of these variables starts right where the bytes of known size end, so it needs
    // nothing added. Later ones also depend on sizes known at run time, which a register supplies.
    SharedPlace place = {properties_.sharedBytes};
    if (number != variables.GetMinNumber())
        place.added = {context_.sharedVariables.registers(number), context_.sharedVariables.offsets[number]};
    return place;
}

uint32_t CComputeShaderTranslator::EmptyBinding() const { return Layout().defaultIndex; }

bool CComputeShaderTranslator::KnowsMemoryAt(uint32_t binding) const
{
    // The last UAV is included. The entries of shared and private memory count only when the
    // program declares something in them.
    const SStageBindingLayout& layout = Layout();
    return binding <= layout.lastUAV ||
           (binding == layout.threadGroupMemory && properties_.sharedMemory->GetCount() != 0) ||
           (binding == layout.registerKind21Memory && properties_.privateMemory->GetCount() != 0);
}

std::optional<uint32_t> CComputeShaderTranslator::FindBinding(ILRegister memory, uint32_t number) const
{
    const SStageBindingLayout& layout = Layout();
    // Shared and private memory have one entry each, whatever the number.
    if (memory == ILRegister::SharedMemory)
        return layout.threadGroupMemory;
    if (memory == ILRegister::PrivateMemory)
        return layout.registerKind21Memory;
    SRegisterBinding location;
    // A binding that fails to resolve and one that resolves to something other than a table entry
    // both give an empty result, not an error.
    if (!Ok(ResolveResourceBinding({memory, number, false, {}}, location)))
        return {};
    const SResourceBinding found = ResolveBindingTableRange(GetInputDescriptor(), location);
    return found.kind == SResourceBinding::Kind::TableEntry ? std::optional(found.first) : std::nullopt;
}

ErrorCode CComputeShaderTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    const auto translate = [&](const CShaderInstruction& plain) {
        const ScalarRow* row = FindComputeRow(plain.GetHeader().opcode);
        return row ? TranslateByRow<ScalarOperation>(*scalar_, row, plain, block)
                   : scalar_->TranslateInstruction(plain, block);
    };
    // Without pointers the instruction goes on as it is, and the copy below is spared.
    if (properties_.pointers->GetCount() == 0)
        return translate(il);
    CShaderInstruction withoutPointers;
    // A failed replacement ends here with its status, and nothing of the instruction is emitted.
    const ErrorCode status = ReplacePointers(il, withoutPointers);
    return Ok(status) ? translate(withoutPointers) : status;
}

// Some chips forget where the memory of the thread group lies, unless the thread keeps its header.
bool CComputeShaderTranslator::KeepsMemoryState() const
{
    // The prologue and the epilogue both ask this, so that the load at the start and the use at
    // the end come together or not at all.
    return setup.hardware.Has(Workaround::SharedMemoryState) && properties_.sharedMemory->GetCount() != 0;
}

ErrorCode CComputeShaderTranslator::EmitPrologue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    EmitProfilingStart(setup, *this, ir);
    if (KeepsMemoryState())
        ir.Op(IROpcode::SharedMemoryStateLoad);
    EmitDenormModeSetup(setup, *this, ir);
    if (context_.returnStackSize != 0)
        ir.Op(IROpcode::ReturnStackInitialise).Src(context_.returnStack());
    if (setup.client == COMPILER_CLIENT_TYPE::OpenCL && setup.generation >= Generation::FamC)
        ir.Op(IROpcode::ComputeMessageHeader, 8).Dst(context_.addressHeader()).Src(context_.threadHeader());
    // With crowded scratch memory the array header is built from a changed copy in a register of
    // its own. The thread header itself stays as it came, since the epilogue still ends the thread
    // with it.
    uint32_t header = context_.threadHeader();
    if (setup.hardware.Has(AdapterFeature::CrowdsScratch)) {
        header = context_.translated.Take(1);
        ir.Op(IROpcode::ScalarScratchHeader, 8).NoMask().Dst(header).Src(context_.threadHeader());
    }
    ir.Op(IROpcode::ComputeHeaderClearOffset, 8).Dst(context_.ArrayHeader()).Src(header);
    WidenNumbers(op);
    LoadGroupCount(op);
    SetUpInputs(op);
    StoreIndexedInputs(op);
    // The steps above return no status, so a failure among them shows only here.
    return ir.Status();
}

ErrorCode CComputeShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    EmitProfilingEnd(setup, *this, ir);
    ir.Op(IROpcode::EndOfThread).Src(context_.threadHeader());
    // This use stands behind the end of the thread on purpose: it keeps the header's register live
    // through the whole program, so that nothing else is placed there.
    if (KeepsMemoryState())
        ir.Op(IROpcode::KeepAlive, 8).Src(context_.threadHeader());
    return ir.Status();
}

} // namespace OXA
