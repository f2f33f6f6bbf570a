// The parts of the builder that only one stage has.
#include "builder.h"

#include "il/builder_tables.h"

#include <iterator>

namespace OXA {

namespace {

// Only GetRenderTargetActive applies this bound, so index 9 can be active and index 10 cannot,
// whatever was declared there.
constexpr uint32_t kMostRenderTargets = 10;

// Every builder is the same record, seen through its stage's class.
template <class Builder>
ErrorCode CreateBuilder(SHADER_VERSION_TYPE version, SHADER_TYPE stage, Builder*& builder)
{
    // The cast below treats a plain s_shader record as the stage's class. A field added to a stage
    // class would lie beyond the allocated record, so the state of a stage has to live in s_shader
    // itself.
    static_assert(sizeof(Builder) == sizeof(s_shader));
    // The record arrives zeroed: its tables are empty and its flags false until something is
    // declared. Without memory `builder` is left null, which CPixelShaderIfc::Create relies on.
    builder = static_cast<Builder*>(AllocateShaderIfc());
    if (!builder)
        return Refused();
    builder->version = version;
    builder->stage = stage;
    return ErrorCode::Success;
}

bool IsAnyOf(SHADER_USAGE usage, SHADER_USAGE a, SHADER_USAGE b) { return usage == a || usage == b; }

// Inputs whose interpolation the client's state decides.

bool IsDefaultColor(SHADER_CHANNEL channel, const SShaderIfcChannel& input)
{
    if (input.interpolationMode != SHADER_INTERPOLATION_MODE::Default)
        return false;
    // A secondary colour register is split between two predicates: x, y and z count as colour
    // here, while w counts as fog in IsDefaultFog. Change both together, or a channel is claimed
    // twice or not at all.
    return IsAnyOf(input.usage, SHADER_USAGE::Color, SHADER_USAGE::BackColor) ||
           (channel != SHADER_CHANNEL::W &&
            IsAnyOf(input.usage, SHADER_USAGE::SecondaryColor, SHADER_USAGE::BackSecondaryColor));
}

bool IsDefaultFog(SHADER_CHANNEL channel, const SShaderIfcChannel& input)
{
    if (input.interpolationMode != SHADER_INTERPOLATION_MODE::Default)
        return false;
    // The w channel of a secondary colour is the one that IsDefaultColor leaves out.
    return IsAnyOf(input.usage, SHADER_USAGE::FogCoordinate, SHADER_USAGE::FogFactor) ||
           (channel == SHADER_CHANNEL::W &&
            IsAnyOf(input.usage, SHADER_USAGE::SecondaryColor, SHADER_USAGE::BackSecondaryColor));
}

bool IsDefaultTextureCoordinate(SHADER_CHANNEL, const SShaderIfcChannel& input)
{
    return input.interpolationMode == SHADER_INTERPOLATION_MODE::Default &&
           input.usage == SHADER_USAGE::TextureCoordinate;
}

// One bit for each attribute, set when its channel x matches. The position and the sample index
// don't come from vertices and take no bit.
template <class Predicate>
uint32_t AttributeMask(const CShaderInOutDeclIfc& inputs, Predicate&& matches)
{
    uint32_t mask = 0;
    uint32_t bit = 1;
    // The bit becomes zero after 32 shifts, which ends the loop: attributes past the 32nd are not
    // reported. An empty table still gets one pass for number 0, where EntryAt returns null.
    for (uint32_t number = 0; number <= inputs.highest && bit != 0; ++number) {
        const SShaderIfcChannelRecord* record = EntryAt(inputs, number);
        // Skipped registers don't move the bit, so bits follow the order of attributes and not
        // register numbers. With the position in register 0, a match in 1, nothing in 2, a
        // mismatch in 3 and a match in 4, the bits 0 and 2 are set and the mask is 5.
        if (!record || !record->channels[0].declared ||
            IsAnyOf(record->channels[0].usage, SHADER_USAGE::Position, SHADER_USAGE::SampleIndex))
            continue;
        if (matches(record->channels[0]))
            mask |= bit;
        bit <<= 1;
    }
    return mask;
}

uint32_t DefaultInterpolationMask(const CShaderInOutDeclIfc& inputs, SHADER_USAGE a, SHADER_USAGE b)
{
    // A caller with a single usage passes it twice, as GetDefaultTextureInterpolationMask does.
    return AttributeMask(inputs, [=](const SShaderIfcChannel& input) {
        return input.interpolationMode == SHADER_INTERPOLATION_MODE::Default && IsAnyOf(input.usage, a, b);
    });
}

bool IsRenderTarget(const SShaderIfcChannelRecord* output)
{
    // One declared colour channel is enough, and it need not be x. A missing record gives false,
    // so callers can pass the result of EntryAt unchecked.
    return output && AnyChannel(*output, [](SHADER_CHANNEL, const SShaderIfcChannel& entry) {
               return entry.usage == SHADER_USAGE::Color;
           });
}

} // namespace

ErrorCode CVertexShaderIfc::Create(SHADER_VERSION_TYPE version, CVertexShaderIfc*& builder)
{
    return CreateBuilder(version, SHADER_TYPE::Vertex, builder);
}

ErrorCode CStreamOutputIfc::Create(SHADER_VERSION_TYPE, CStreamOutputIfc*& builder)
{
    // Refuses for each version, and clears the pointer so that the caller doesn't keep an old one.
    builder = nullptr;
    return Refused();
}

// Hull

ErrorCode CHullShaderIfc::Create(SHADER_VERSION_TYPE version, CHullShaderIfc*& builder)
{
    return CreateBuilder(version, SHADER_TYPE::Hull, builder);
}

// These setters only store the value: a later call replaces an earlier one, and no range is
// checked here.
void CHullShaderIfc::DeclareInputControlPointCount(uint32_t count) { hull.inputControlPointCount = count; }
void CHullShaderIfc::DeclareOutputControlPointCount(uint32_t count) { hull.outputControlPointCount = count; }
void CHullShaderIfc::DeclarePrimitiveID() { hull.usesPrimitiveID = true; }
void CHullShaderIfc::DeclareOutputControlPointID() { hull.usesOutputControlPointID = true; }

void CHullShaderIfc::DeclareTessellatorPartitioning(TESSELLATOR_PARTITIONING_TYPE partitioning)
{
    hull.partitioning = partitioning;
}

void CHullShaderIfc::DeclarePatchConstant(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask)
{
    // The method returns nothing, so Note keeps a failure in isIncomplete. A later declaration
    // that succeeds doesn't clear it.
    Note(*this, DeclareOutputChannels(patchConstants, number, mask, usage));
}

void CHullShaderIfc::DeclarePatchConstantSignature(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask)
{
    Note(*this, DeclareOutputChannels(hullPatchConstantSignature, number, mask, usage));
}

const CShaderInOutDeclIfc* CHullShaderIfc::GetPatchConstantInputDeclarations() const
{
    // Points into this builder, so it must not be used after the builder is gone, and it shows
    // declarations made later.
    return &patchConstantInputs;
}

const CShaderInOutDeclIfc* CHullShaderIfc::GetOutputControlPointInputDeclarations() const
{
    return &outputControlPointInputs;
}

// Domain

ErrorCode CDomainShaderIfc::Create(SHADER_VERSION_TYPE version, CDomainShaderIfc*& builder)
{
    return CreateBuilder(version, SHADER_TYPE::Domain, builder);
}

void CDomainShaderIfc::DeclareInputControlPointCount(uint32_t count)
{
    domain.inputControlPointCount = count;
}
void CDomainShaderIfc::DeclareTessellatorDomain(TESSELLATOR_DOMAIN_TYPE type) { domain.domain = type; }
void CDomainShaderIfc::DeclareDomain(SHADER_MASK mask) { domain.domainMask = mask; }
void CDomainShaderIfc::DeclarePrimitiveID() { domain.usesPrimitiveID = true; }

void CDomainShaderIfc::DeclareTessellatorPartitioning(TESSELLATOR_PARTITIONING_TYPE partitioning)
{
    domain.partitioning = partitioning;
}

void CDomainShaderIfc::DeclareTessellatorOutputPrimitive(TESSELLATOR_OUTPUT_PRIMITIVE_TYPE primitive)
{
    domain.outputPrimitive = primitive;
}

void CDomainShaderIfc::DeclarePatchConstantInput(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask)
{
    // The domain stage reads patch constants, so they go through the input writer here, with usage
    // index 0 and no interpolation mode. The hull stage declares its own as outputs.
    Note(*this, DeclareInputChannels(patchConstantInputs, number, mask, usage));
}

void CDomainShaderIfc::DeclareIndexedPatchConstantInput(uint32_t first, uint32_t last)
{
    // Marks only registers that already have a record, so the patch constants must be declared
    // before their indexed range. Numbers without a record are passed over, and there is no
    // failure to note.
    MarkIndexed(patchConstantInputs, first, last);
}

void CDomainShaderIfc::DeclarePatchConstantSignature(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask)
{
    Note(*this, DeclareInputChannels(domainPatchConstantSignature, number, mask, usage));
}

const CShaderInOutDeclIfc* CDomainShaderIfc::GetPatchConstantInputDeclarations() const
{
    return &patchConstantInputs;
}

// Geometry

ErrorCode CGeometryShaderIfc::Create(SHADER_VERSION_TYPE version, CGeometryShaderIfc*& builder)
{
    return CreateBuilder(version, SHADER_TYPE::Geometry, builder);
}

void CGeometryShaderIfc::DeclareInputPrimitive(GSHADER_INPUT_PRIMITIVE_TYPE primitive)
{
    geometry.inputPrimitive = primitive;
}

void CGeometryShaderIfc::DeclareOutputTopology(PRIMITIVE_TOPOLOGY_TYPE topology)
{
    geometry.outputTopology = topology;
}

void CGeometryShaderIfc::DeclareMaxOutputVertexCount(uint32_t count)
{
    geometry.maxOutputVertexCount = count;
}
void CGeometryShaderIfc::DeclareInvocationCount(uint32_t count) { geometry.invocationCount = count; }
void CGeometryShaderIfc::DeclarePrimitiveID() { geometry.usesPrimitiveID = true; }
void CGeometryShaderIfc::DeclareInvocationID() { geometry.usesInvocationID = true; }

// Compute

ErrorCode CComputeShaderIfc::Create(SHADER_VERSION_TYPE version, CComputeShaderIfc*& builder)
{
    return CreateBuilder(version, SHADER_TYPE::Compute, builder);
}

// Assigns all three sizes at once, so a second call leaves nothing of the first.
void CComputeShaderIfc::DeclareThreadGroupSize(uint32_t x, uint32_t y, uint32_t z) { compute = {{x, y, z}}; }

void CComputeShaderIfc::DeclareTGSMRaw(uint32_t number, uint32_t byteCount, uint32_t alignment)
{
    Note(*this, DeclareRecord(sharedMemory, number, {byteCount, alignment}));
}

// Pixel

ErrorCode CPixelShaderIfc::Create(SHADER_VERSION_TYPE version, CPixelShaderIfc*& builder)
{
    const ErrorCode status = CreateBuilder(version, SHADER_TYPE::Pixel, builder);
    // The zeroed record would say false, so the default of true is set here, before any caller can
    // use SetIsPositionCenter. The builder is null when creation failed.
    if (builder)
        builder->pixel.positionIsPixelCenter = true;
    return status;
}

void CPixelShaderIfc::SetIsPositionCenter(bool isCenter) { pixel.positionIsPixelCenter = isCenter; }
void CPixelShaderIfc::SetIsYPositionInverted(bool isInverted) { pixel.yPositionInverted = isInverted; }
void CPixelShaderIfc::SetClearShaderType(CLEAR_PS type) { pixel.clearShaderType = type; }
void CPixelShaderIfc::SetShadingRate(OXA_SHADING_RATE rate) { pixel.shadingRate = rate; }

ErrorCode CPixelShaderIfc::SetIsMultiRateShader()
{
    // A phase can't have phases of its own, which keeps the nesting one level deep.
    if (pixel.isShadingPhase)
        return Refused();
    pixel.multiRate = true;
    return ErrorCode::Success;
}

bool CPixelShaderIfc::IsMultiRateShader() const { return pixel.multiRate; }
uint32_t CPixelShaderIfc::GetNumShadingPhases() const { return pixel.shadingPhaseCount; }

ErrorCode CPixelShaderIfc::CreateShadingPhase(OXA_SHADING_RATE rate, CPixelShaderIfc*& phase)
{
    phase = nullptr;
    // SetIsMultiRateShader has to come first. A full array is refused before anything is
    // allocated.
    if (!pixel.multiRate || pixel.shadingPhaseCount == std::size(pixel.shadingPhases))
        return Refused();
    if (!Ok(CPixelShaderIfc::Create(version, phase)))
        return ErrorCode::OutOfMemory;
    // These settings are copied once. Calling the setters on the parent afterwards doesn't change
    // a phase that already exists, so they belong before this call.
    phase->pixel.positionIsPixelCenter = pixel.positionIsPixelCenter;
    phase->pixel.clearShaderType = pixel.clearShaderType;
    // Makes SetIsMultiRateShader refuse on the phase, and lets DeclarePixelToSampleRegisters take
    // effect on it.
    phase->pixel.isShadingPhase = true;
    phase->pixel.shadingRate = rate;
    // The parent stores the same pointer that the caller receives. GetShadingPhase reads through
    // it later, so the phase must stay alive as long as the parent is searched.
    pixel.shadingPhases[pixel.shadingPhaseCount++] = phase;
    return ErrorCode::Success;
}

ErrorCode CPixelShaderIfc::GetShadingPhase(OXA_SHADING_RATE rate, CPixelShaderIfc*& phase) const
{
    phase = nullptr;
    if (!pixel.multiRate)
        return Refused();
    // Runs from the newest phase to the oldest: with two phases it visits 1, then 0, and with none
    // it doesn't start. CreateShadingPhase accepts a repeated rate, and the newest phase with that
    // rate is the one found.
    for (uint32_t index = pixel.shadingPhaseCount; index-- > 0;) {
        // Compares the rate the phase holds now, so calling SetShadingRate on a phase changes the
        // rate it is found under.
        if (pixel.shadingPhases[index]->pixel.shadingRate == rate) {
            // The array is filled only by CreateShadingPhase, with pixel builders, which is what
            // makes this downcast valid.
            phase = static_cast<CPixelShaderIfc*>(pixel.shadingPhases[index]);
            return ErrorCode::Success;
        }
    }
    return Refused();
}

bool CPixelShaderIfc::HasShadingPhase(OXA_SHADING_RATE rate) const
{
    // Needs no initial value, since GetShadingPhase sets it to null before its first check. A
    // program that isn't multi-rate gives false, just like a missing rate.
    CPixelShaderIfc* phase;
    return Ok(GetShadingPhase(rate, phase));
}

void CPixelShaderIfc::DeclarePixelToSampleRegisters(uint32_t count)
{
    // For other pixel shaders the call does nothing and doesn't mark the program incomplete. On a
    // parent it must therefore follow SetIsMultiRateShader.
    if (pixel.multiRate || pixel.isShadingPhase)
        Note(*this, DeclareFirstFlags(pixelToSampleRegisters, count));
}

bool CPixelShaderIfc::DeclaresInputPosition() const
{
    return AnyChannel(inputs, [](SHADER_CHANNEL, const SShaderIfcChannel& input) {
        return input.usage == SHADER_USAGE::Position;
    });
}

// These queries look at each declared channel, while the masks below test only x. A register that
// declares just w of a secondary colour makes the fog query true but sets no bit in the fog mask.
bool CPixelShaderIfc::UsesDefaultColorInterpolation() const { return AnyChannel(inputs, IsDefaultColor); }
bool CPixelShaderIfc::UsesDefaultFogInterpolation() const { return AnyChannel(inputs, IsDefaultFog); }

bool CPixelShaderIfc::UsesDefaultTextureCoordinateInterpolation() const
{
    return AnyChannel(inputs, IsDefaultTextureCoordinate);
}

uint32_t CPixelShaderIfc::GetConstantInterpolationMask() const
{
    // The usage doesn't matter here, apart from the two that AttributeMask skips.
    return AttributeMask(inputs, [](const SShaderIfcChannel& input) {
        return input.interpolationMode == SHADER_INTERPOLATION_MODE::Constant;
    });
}

uint32_t CPixelShaderIfc::GetDefaultColorInterpolationMask() const
{
    return DefaultInterpolationMask(inputs, SHADER_USAGE::Color, SHADER_USAGE::SecondaryColor);
}

uint32_t CPixelShaderIfc::GetDefaultTextureInterpolationMask() const
{
    return DefaultInterpolationMask(inputs, SHADER_USAGE::TextureCoordinate, SHADER_USAGE::TextureCoordinate);
}

uint32_t CPixelShaderIfc::GetDefaultFogInterpolationMask() const
{
    return DefaultInterpolationMask(inputs, SHADER_USAGE::FogCoordinate, SHADER_USAGE::FogFactor);
}

uint32_t CPixelShaderIfc::GetRenderTargetCount() const
{
    uint32_t count = 0;
    // Counts registers, not the span of their numbers: colour outputs 0 and 2 give 2. Outputs
    // without a colour channel, such as depth, add nothing.
    for (uint32_t number = 0; number <= outputs.highest; ++number)
        count += IsRenderTarget(EntryAt(outputs, number));
    return count;
}

// The highest number among outputs of whatever usage. It is 0 both when only output 0 exists and
// when there is none.
uint32_t CPixelShaderIfc::GetMaxRenderTargetIndex() const { return outputs.highest; }

bool CPixelShaderIfc::GetRenderTargetActive(uint32_t index) const
{
    const SShaderIfcChannelRecord* output = EntryAt(outputs, index);
    // IsRenderTarget is false for a null record, so it has to stand before the read of channel x.
    // Unlike GetRenderTargetCount, this also requires x to be declared.
    return index < kMostRenderTargets && IsRenderTarget(output) && output->channels[0].declared;
}

} // namespace OXA
