// Registers that front ends declare.
#include "il/declare_registers.h"
#include "il/il_state.h"

namespace OXA {
namespace {

// Writes declared registers into the state's declaration objects and, in the same step, updates
// the flags and masks derived from them, such as clip distances, system values and the constant
// buffer mask. Callers should therefore come through these methods rather than change the objects
// directly, as the copying of declarations does. Inputs and outputs may be declared channel by
// channel, with repeated calls for one register; for the instance and vertex ID the first call
// wins. Resources, UAVs and shared memory share one helper that declares the register before
// setting its properties. Immediate constants live in an array of their own beside the constant
// buffer declared for them.
void NoteFirst(SSystemValueInput& input, uint32_t reg, SHADER_MASK channels)
{
    if (!input.isDeclared)
        input = {true, reg, channels};
}

// A null range leaves bounds and space as Declare made them, which is how shared memory is
// declared.
template <class Declaration>
void SetRange(Declaration& declaration, uint32_t reg, const SRegisterRange* range)
{
    if (!range)
        return;
    declaration.SetBounds(reg, range->lower, range->upper);
    declaration.SetSpace(reg, range->space);
}

// Writes the full set of properties, so a second declaration of a register replaces those of the
// first.
void Declare(CShaderResourceDecl& declaration, uint32_t reg, const SResourceProperties& properties,
             const SRegisterRange* range)
{
    declaration.Declare(reg);
    SetRange(declaration, reg, range);
    declaration.SetResourceType(reg, properties.type);
    declaration.SetReturnType(reg, properties.returnType);
    declaration.SetStride(reg, properties.stride);
    declaration.SetSurfaceFormat(reg, properties.format);
    declaration.SetUAVAccessMode(reg, properties.accessMode);
    declaration.SetAccessCoherency(reg, properties.coherent);
    declaration.SetRasterizerOrdered(reg, properties.rasterizerOrdered);
}

} // namespace

void SShaderILState::DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels, uint32_t usageIndex)
{
    DeclareRegister(*inputs, reg, usage, channels, usageIndex);
    if (usage == SHADER_USAGE::InstanceID)
        NoteFirst(instanceId, reg, channels);
    if (usage == SHADER_USAGE::VertexID)
        NoteFirst(vertexId, reg, channels);
    // The flag only accumulates: a later input without a clip or cull usage does not clear it.
    hasClipInputs |= IsDistance(usage);
}

void SShaderILState::DeclareOutput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels,
                                   uint32_t usageIndex)
{
    DeclareRegister(*outputs, reg, usage, channels, usageIndex);
    hasClipOutputs |= IsDistance(usage);
    // Both flags follow from the usage alone, whichever register and channels carry it.
    hasRenderTargetIndexOutput |= usage == SHADER_USAGE::RenderTargetArrayIndex;
    hasViewportIndexOutput |= usage == SHADER_USAGE::ViewportArrayIndex;
}

void SShaderILState::DeclareExtraInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels)
{
    DeclareRegister(*extraInputs, reg, usage, channels);
}

void SShaderILState::DeclareExtraOutput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels)
{
    DeclareRegister(*extraOutputs, reg, usage, channels);
}

void SShaderILState::DeclareIndexedInputs(uint32_t first, uint32_t last)
{
    DeclareIndexed(*inputs, first, last);
}

void SShaderILState::DeclareIndexedOutputs(uint32_t first, uint32_t last)
{
    DeclareIndexed(*outputs, first, last);
}

void SShaderILState::SetOutputInvariant(uint32_t reg)
{
    // An invariant mark before the declaration is dropped without an error, so the output has to
    // be declared first.
    if (!outputs->IsDeclared(reg))
        return;
    outputs->SetInvariant(reg);
    hasInvariantOutput = true;
}

void SShaderILState::DeclareResource(uint32_t reg, const SResourceProperties& properties,
                                     const SRegisterRange* range)
{
    Declare(*resources, reg, properties, range);
}

void SShaderILState::DeclareUAV(uint32_t reg, const SResourceProperties& properties,
                                const SRegisterRange* range)
{
    Declare(*uavs, reg, properties, range);
}

void SShaderILState::DeclareSampler(uint32_t reg, SHADER_SAMPLER_TYPE type, const SRegisterRange* range)
{
    samplers->Declare(reg);
    samplers->SetSamplerType(reg, type);
    SetRange(*samplers, reg, range);
}

void SShaderILState::DeclareSharedMemory(uint32_t reg, uint32_t bytes)
{
    // The first declaration of a register stands, and a size that is zero or no multiple of 4 is
    // ignored silently: 16 bytes are accepted, 6 are not.
    if (!sharedMemory->IsDeclared(reg) && bytes != 0 && bytes % sizeof(uint32_t) == 0)
        Declare(*sharedMemory, reg, SResourceProperties::Structured(bytes), nullptr);
}

void SShaderILState::DeclareConstantBuffer(uint32_t reg)
{
    constantBuffers->Declare(reg);
    // The mask has 32 bits, and a shift by 32 or more would be undefined. Register 40 is declared
    // above but leaves no trace in the mask.
    if (reg < 32)
        constantBufferMask |= 1u << reg;
}

void SShaderILState::DeclareConstantBuffer(uint32_t reg, const SRegisterRange& range, uint32_t size)
{
    // Declares the register and its mask bit first; bounds, space and size are then set on the
    // existing register.
    DeclareConstantBuffer(reg);
    SetRange(*constantBuffers, reg, &range);
    constantBuffers->SetSize(reg, size);
}

ErrorCode SShaderILState::DeclareImmediateConstants(const SShaderInputDescriptor& bindings, uint32_t count,
                                                    const uint32_t* values)
{
    const uint32_t slot = bindings.Layout().immediateConstantSlot;
    // The size counts vectors, not single values: with four channels, 12 values make a buffer of
    // size 3. Other versions get the register without range or size.
    if (version == SHADER_VERSION_TYPE::V5)
        DeclareConstantBuffer(slot, {}, count / kChannelCount);
    else
        DeclareConstantBuffer(slot);
    // Starts over, so a second call replaces the constants, while CopyDeclarations appends to
    // them.
    immediateConstants.Clear();
    return AppendImmediateConstants(count, values);
}

ErrorCode SShaderILState::AppendImmediateConstants(uint32_t count, const uint32_t* values)
{
    // Read before Resize, because it is also the place where the new values begin.
    const uint32_t old = immediateConstants.Size();
    // The subtraction avoids a sum that could wrap: with 3 numbers left below the 32-bit limit, a
    // count of 4 is refused before Resize sees a small, wrong size.
    if (count > UINT32_MAX - old || !Ok(immediateConstants.Resize(old + count)))
        return ErrorCode::OutOfMemory;
    std::copy_n(values, count, immediateConstants.Data() + old);
    return ErrorCode::Success;
}

} // namespace OXA
