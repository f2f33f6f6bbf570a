/*
 * Turns a driver's request into a shader object that holds the translated program. The bindings
 * come first, from a Direct3D 12 pipeline or else from the compiler's own layout, and the object
 * is created from them and from the version in the program's head. Hull, domain and geometry
 * shaders then take in the signatures, before the bytecode is translated into the object. A step
 * that fails ends the build with a null pointer. Stream output takes the same path, after a check
 * of its buffers.
 */
#include "frontend/d3d10/shader_input.h"

#include "device/compiler.h"
#include "frontend/d3d10/pending_registers.h"
#include "frontend/d3d10/pipeline_input.h"
#include "frontend/d3d10/translator.h"
#include "il/declare_registers.h"
#include "shader/compute_shader.h"
#include "shader/domain_shader.h"
#include "shader/geometry_shader.h"
#include "shader/hull_shader.h"
#include "shader/pixel_shader.h"
#include "shader/vertex_shader.h"

namespace OXA {
namespace {

// A class without a specialization gets the zero value and no compile error, so a new stage needs
// a line here as well as an instantiation below.
template <class Shader>
constexpr SHADER_TYPE kStageOf = {};
template <>
constexpr SHADER_TYPE kStageOf<CVertexShader> = SHADER_TYPE::Vertex;
template <>
constexpr SHADER_TYPE kStageOf<CHullShader> = SHADER_TYPE::Hull;
template <>
constexpr SHADER_TYPE kStageOf<CDomainShader> = SHADER_TYPE::Domain;
template <>
constexpr SHADER_TYPE kStageOf<CGeometryShader> = SHADER_TYPE::Geometry;
template <>
constexpr SHADER_TYPE kStageOf<CPixelShader> = SHADER_TYPE::Pixel;
template <>
constexpr SHADER_TYPE kStageOf<CComputeShader> = SHADER_TYPE::Compute;

constexpr uint32_t kImmediateConstants = 255;

SHADER_MASK ChannelsOf(uint8_t bits) { return static_cast<SHADER_MASK>(bits & 0b1111); }

template <class Declare>
void ForEachElement(const SD3D10Signature& signature, bool isLong, const Declare& declare)
{
    // The stride follows the real form, but the fields are read through the short one. This relies
    // on register, system value and channels lying at the same offsets in both.
    const size_t bytes = isLong ? sizeof(SD3D10SignatureElementEx) : sizeof(SD3D10SignatureElement);
    const auto* at = static_cast<const uint8_t*>(signature.elements);
    // A null array counts as empty, whatever the count says.
    for (uint32_t i = 0; at && i < signature.count; ++i, at += bytes) {
        const auto& element = *reinterpret_cast<const SD3D10SignatureElement*>(at);
        declare(element.reg, Bytecode::UsageOf(element.systemValue), ChannelsOf(element.channels));
    }
}

// Every element has channels of its own. Long ones that are read as short ones seem to share them, or to have
// none.
bool LooksLong(const SD3D10Signature& signature)
{
    bool isLong = false;
    uint32_t taken[PendingRegisters::kRegisters] = {};
    ForEachElement(signature, false, [&](uint32_t reg, SHADER_USAGE, SHADER_MASK mask) {
        const auto channels = static_cast<uint32_t>(mask);
        // Two short elements in register 0 with channels 0b0011 and 0b1100 don't overlap, so the
        // form stays short. If the second seems to have 0b0001, the overlap makes it long.
        // Registers past the table are only tested for having no channels.
        isLong |= channels == 0 || (reg < std::size(taken) && (taken[reg] & channels) != 0);
        if (reg < std::size(taken))
            taken[reg] |= channels;
    });
    return isLong;
}

// Shaders behind the vertex stage learn what the stages beside them have.
template <class Shader>
void ApplySignatures(const SD3D10Request& request, Shader& shader)
{
    if (!request.signatures)
        return;
    SShaderILState& program = *shader.program;
    // Guessing is only for requests that can't tell the form. A request that states long elements
    // is taken at its word.
    const bool isLong =
        request.hasLongElements || (request.hasEitherForm && LooksLong(request.signatures->inputs));
    ForEachElement(request.signatures->inputs, isLong,
                   [&](uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels) {
                       program.DeclareExtraInput(reg, usage, channels);
                       program.hasClipInputs |= IsDistance(usage); // which the program may not read
                   });
    ForEachElement(request.signatures->outputs, request.hasLongElements,
                   [&](auto... element) { program.DeclareExtraOutput(element...); });
    // Geometry shaders have no patch constants, and the constexpr condition keeps this access from
    // being compiled for them.
    if constexpr (!std::is_same_v<Shader, CGeometryShader>)
        ForEachElement(request.signatures->patchConstants, request.hasLongElements, [&](auto... element) {
            DeclareRegister(*shader.properties->patchConstantSignature, element...);
        });
}

ErrorCode DescribeBindings(const SD3D10Request& request, SHADER_TYPE stage, SHADER_TYPE layoutStage,
                           SShaderInputDescriptor& bindings)
{
    const CShaderCompiler& compiler = *request.compiler;
    const ErrorCode status = DescribePipelineStage(request.pipeline, stage, compiler, bindings.input);
    // The compiler's layout is only a fallback for when no pipeline input came out. With neither
    // of the two there is nothing to bind to, and the request isn't accepted.
    if (Ok(status) && !bindings.input && compiler.hasLayout) {
        bindings.hasLayout = true;
        bindings.layout = compiler.layout[layoutStage];
    }
    return Ok(status) ? AcceptIf(bindings.IsPresent()) : status;
}

template <class Shader>
RefPtr<Shader> BuildShader(const SD3D10Request& request, SHADER_TYPE stage, SHADER_TYPE layoutStage,
                           uint32_t rasterizedStream = 0)
{
    SShaderInputDescriptor bindings;
    // The order matters: DescribeBindings dereferences the compiler and the reader starts on the
    // bytecode, so both pointers are tested before.
    if (!Ok(AcceptIf(request.compiler && request.bytecode)) ||
        !Ok(DescribeBindings(request, stage, layoutStage, bindings)))
        return nullptr;
    const Bytecode::Reader reader(request.bytecode);
    if (bindings.input && reader.HasRegisterSpaces()) // whose programs number their buffers as they like
        bindings.input->layout.immediateConstantSlot = kImmediateConstants;
    RefPtr<Shader> shader = Shader::Create(request.compiler, bindings, reader.Version());
    if (!shader)
        return nullptr;
    if (request.profiling)
        shader->profiling = *request.profiling;
    if constexpr (std::is_same_v<Shader, CHullShader> || std::is_same_v<Shader, CDomainShader> ||
                  std::is_same_v<Shader, CGeometryShader>)
        ApplySignatures(request, *shader);
    // Has to be set before the translation, which compares it with the stream of each output
    // declaration.
    if constexpr (std::is_same_v<Shader, CGeometryShader>)
        shader->properties->rasterizedStream = rasterizedStream;
    shader->clientFlag = true;
    if (!Ok(Bytecode::TranslateBytecode(request.bytecode, *shader)))
        return nullptr;
    // Only the translation finds out whether the program brings immediate constants, so this can't
    // move up.
    if (bindings.input)
        bindings.input->hasConstantBlock[0] = !shader->program->immediateConstants.Empty();
    return shader;
}

// The rest of it is for the driver alone, who tells the hardware what to stream out: kernels are the same.
bool NamesBuffersThatThereAre(const SD3D10StreamOutputRequest& request)
{
    constexpr uint32_t kBuffers = 4;
    bool areThere = request.strideCount <= kBuffers;
    // Stops at the first entry that names buffer 4 or above. Long entries take precedence if they
    // are given.
    for (uint32_t i = 0; i < request.entryCount && areThere; ++i)
        areThere =
            (request.longEntries ? request.longEntries[i].entry : request.entries[i]).buffer < kBuffers;
    return areThere;
}

} // namespace

template <class Shader>
RefPtr<Shader> BuildShader(const SD3D10Request& request)
{
    return BuildShader<Shader>(request, kStageOf<Shader>, kStageOf<Shader>);
}
// The template is defined in this source file, so other files can link only against the classes
// instantiated here.
template RefPtr<CVertexShader> BuildShader(const SD3D10Request&);
template RefPtr<CHullShader> BuildShader(const SD3D10Request&);
template RefPtr<CDomainShader> BuildShader(const SD3D10Request&);
template RefPtr<CGeometryShader> BuildShader(const SD3D10Request&);
template RefPtr<CPixelShader> BuildShader(const SD3D10Request&);
template RefPtr<CComputeShader> BuildShader(const SD3D10Request&);

RefPtr<CGeometryShader> BuildStreamOutputShader(const SD3D10Request& request,
                                                const SD3D10StreamOutputRequest& streamOutput)
{
    constexpr uint32_t kStreams = 4; // others stand for none, which the first one may do as well
    const uint32_t rasterized = streamOutput.rasterizedStream < kStreams ? streamOutput.rasterizedStream : 0;
    // Without entries there is nothing to check, and neither pointer may be followed.
    if ((streamOutput.entries || streamOutput.longEntries) &&
        !Ok(AcceptIf(NamesBuffersThatThereAre(streamOutput))))
        return nullptr;
    return BuildShader<CGeometryShader>(request, SHADER_TYPE::Geometry, SHADER_TYPE::Compute, rasterized);
}

} // namespace OXA
