/*
 * Holds what a shader streams out, along with its input and output declarations. Create makes the
 * object and runs Initialize, which sizes the entry table before SetEntry may fill it and creates
 * the declarations that DeclareInput and DeclareOutput dereference.
 */
#include "shader/stream_output.h"

#include "il/declare_registers.h"

namespace OXA {

RefPtr<CShaderSignature> CShaderSignature::Create(const SShaderInputDescriptor& bindings, uint32_t entryCount)
{
    return Initialized(MakeRef<CShaderSignature>(bindings), entryCount);
}

ErrorCode CShaderSignature::Initialize(uint32_t entryCount)
{
    ErrorCode status = entries_.Resize(entryCount);
    if (Ok(status))
        status = inputs_.Create(kInputs);
    return Ok(status) ? outputs_.Create(kOutputs) : status;
}

ErrorCode CShaderSignature::SetEntry(uint32_t index, const SStreamOutputEntry& entry)
{
    if (index >= entries_.Size() || entry.buffer >= kBuffers)
        return Refused();
    entries_[index] = entry;
    // Buffer 2 sets bit 4, which IsBufferUsed(2) shifts back down. Bits add up over calls, and the
    // check above keeps the shift below 4.
    usedBuffers_ |= 1u << entry.buffer;
    return ErrorCode::Success;
}

void CShaderSignature::DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels)
{
    // The number of the primitive has no register.
    if (reg == CShaderFiniteDecl::kUndeclared && usage == SHADER_USAGE::PrimitiveID) {
        readsPrimitiveId_ = true;
        return;
    }
    DeclareRegister(*inputs_, reg, usage, channels);
}

void CShaderSignature::DeclareOutput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels)
{
    DeclareRegister(*outputs_, reg, usage, channels, reg);
}

} // namespace OXA
