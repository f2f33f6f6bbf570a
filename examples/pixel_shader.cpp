// A client with a pixel shader, which brings kernels of several widths: compiles one for each GPU generation,
// and shows what a driver sets up for it. See vertex_shader.cpp first.
#include "il_instruction.h"
#include "opengl.h"

#include <cstdio>

using namespace OXA;

namespace {

// The program:
//
//     color = texture(place) * inputColor;
//     if (color.w < constant0.x) discard;
struct Step
{
    // A whole token instead of a bare opcode, because the discard carries a comparison along with
    // its opcode.
    SShaderOpcodeToken operation;
    SShaderDestinationRegisterToken destination = {};
    // Three, because Sample needs a place, a texture and a sampler. Shorter steps leave the rest
    // at their defaults.
    SShaderSourceRegisterToken sources[3] = {};
};

// Fill declares the inputs under these numbers and kProgram reads them, so both must keep using
// the same constants.
constexpr uint32_t kPlaceInput = 0, kColorInput = 1;
constexpr SShaderDestinationRegisterToken kColor{ILRegister::Temporary, 0};

// The opcode converts to a token, but the comparison has to be set separately. Being constexpr,
// the result can stand in the kProgram table.
constexpr SShaderOpcodeToken DiscardIfLess()
{
    SShaderOpcodeToken operation = ILOpcode::DiscardCompareFloat;
    operation.comparison = ILComparison::Less;
    return operation;
}

// With a texel alpha of 0.5, an input alpha of 0.5 and 0.3 in constant0.x, the product is 0.25,
// which is less than 0.3, so the pixel is discarded. An alpha equal to the constant stays. The
// product is kept in temporary 0 because the discard has to read it before it is moved to the
// output.
constexpr Step kProgram[] = {
    {ILOpcode::Sample,
     kColor,
     {{ILRegister::Input, kPlaceInput}, {ILRegister::Resource, 0}, {ILRegister::Sampler, 0}}},
    {ILOpcode::MultiplyFloat, kColor, {{ILRegister::Temporary, 0}, {ILRegister::Input, kColorInput}}},
    {DiscardIfLess(),
     {},
     {{ILRegister::Temporary, 0, SShaderSwizzle::WWWW}, {ILRegister::Constant, 0, SShaderSwizzle::XXXX}}},
    {ILOpcode::Move, {ILRegister::Output, 0}, {{ILRegister::Temporary, 0}}},
    {ILOpcode::EndProgram},
};

ErrorCode Fill(CPixelShaderIfc& program)
{
    constexpr SHADER_MASK kAll = SHADER_MASK::XYZW;
    // Each register that kProgram names is declared before the first instruction is added. A step
    // that uses another register needs its declaration here as well.
    program.DeclareInput(kPlaceInput, SHADER_USAGE::TextureCoordinate, 0, kAll,
                         SHADER_INTERPOLATION_MODE::Linear);
    program.DeclareInput(kColorInput, SHADER_USAGE::Color, 0, kAll, SHADER_INTERPOLATION_MODE::Linear);
    program.DeclareOutput(0, SHADER_USAGE::Color, 0, kAll);
    program.DeclareTemporaryRegister(0);
    program.DeclareConstantRegister(0);
    program.DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float);
    program.DeclareSampler(0, SHADER_SAMPLER_TYPE::Default);

    // Keeps the first failure: once it is set, the loop still runs but adds nothing more, so a
    // later success can't hide the error.
    ErrorCode status = ErrorCode::Success;
    for (const Step& step : kProgram) {
        CShaderInstruction instruction;
        instruction.SetHeader(step.operation);
        instruction.SetDestinationRegister(0, step.destination);
        for (uint32_t i = 0; i < 3; ++i)
            instruction.SetSourceRegister(i, step.sources[i]);
        if (Ok(status))
            status = program.AddInstruction(instruction);
    }
    return status;
}

// Where the driver puts surfaces into the binding table: render targets first, then textures.
SBindingTableLayout Layout()
{
    // Targets get entries 0 to 7 and textures 8 to 39, so target 0 is entry 0 and texture 0 is
    // entry 8. The two ranges must not overlap, or a texture and a target would claim the same
    // entry.
    SBindingTableLayout layout = {};
    SStageBindingLayout& pixel = layout.stages[static_cast<uint32_t>(SHADER_TYPE::Pixel)];
    pixel.firstRenderTarget = pixel.renderTargetBaseOpenGL = 0;
    pixel.lastRenderTarget = 7;
    pixel.firstResource = 8;
    pixel.lastResource = 39;
    return layout;
}

void Print(const SCompilerOutputPixelShader_FamA& record)
{
    // The three slots stand for 8, 16 and 32 pixels, as 8 << i gives them. A width without a
    // kernel is skipped, and its sizes are not read.
    for (uint32_t i = 0; i < 3; ++i)
        if (record.code.isPresent[i])
            std::printf("  for %2u pixels        %u bytes, constants from register %u\n", 8u << i,
                        record.code.kernelBytes[i], record.payloadRegisters[i]);
    std::printf("  inputs               %u, set up by the hardware\n", record.attributes);
    std::printf("  may discard          %s\n", record.discards ? "yes" : "no");
    std::printf("  binding table        %u entries, %u groups of samplers\n", record.bindingTableEntries,
                record.samplerGroups);
}

// The type of the record chooses the generation.
template <class Output>
bool CompileFor(const char* name, RenderCoreFamily renderCore, ProductFamily product,
                CPixelShaderIfc* program)
{
    PLATFORM_STR platform = {};
    platform.renderCore = renderCore;
    platform.product = product;
    const SBindingTableLayout layout = Layout();
    const _SOxaAdapterInfo adapter = {};
    SCompilerInputStatePixelShaderOpenGL state;
    // Matches the program, which writes output 0 and no other.
    state.renderTargets = 1;

    // All three start as null because the deletes below are reached even when a create call fails
    // and leaves later ones unmade.
    void* compiler = nullptr;
    void* shader = nullptr;
    Output* output = nullptr;
    // The shader is made from the compiler and the record from the shader. A failure ends the
    // chain, and output is looked into only when the whole chain succeeded.
    const bool isCompiled =
        CreateShaderCompilerOpenGL(&platform, &layout, &adapter, compiler) &&
        CreatePixelShaderOpenGL(program, nullptr, compiler, shader) &&
        CompilePixelShaderOpenGL(shader, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::All, &state, output);
    std::printf("%s%s\n", name, isCompiled ? "" : ": failed");
    if (isCompiled)
        Print(*output->core); // later generations only add fields
    // Gives things back in the reverse order of their making. The program is not among them: it
    // belongs to main, which passes it on to the next generation.
    DeleteCompilerOutputPixelShaderOpenGL(output);
    DeletePixelShaderOpenGL(shader);
    DeleteShaderCompilerOpenGL(compiler);
    return isCompiled;
}

} // namespace

int main()
{
    CPixelShaderIfc* program = nullptr;
    if (!Ok(CPixelShaderIfc::Create(SHADER_VERSION_TYPE::V4, program)))
        return 1;
    // A program that could not be filled is not compiled, but it still reaches the free at the
    // end.
    const bool isComplete = Ok(Fill(*program));
    using enum RenderCoreFamily;
    // One program serves all four compiles, one after the other. The first generation that fails
    // ends the chain, so the ones after it print nothing.
    const bool areCompiled =
        isComplete &&
        CompileFor<SCompilerOutputPixelShaderOpenGL_FamB>("FamA", FamA, ProductFamily::Product13, program) &&
        CompileFor<SCompilerOutputPixelShaderOpenGL_FamB>("FamB", FamB, ProductFamily::KRT, program) &&
        CompileFor<SCompilerOutputPixelShaderOpenGL_FamC>("FamC", FamC, ProductFamily::NEB, program) &&
        CompileFor<SCompilerOutputPixelShaderOpenGL_FamD>("FamD", FamD, ProductFamily::TUL, program);
    // Only now is no compile left that uses the program. The call gets it as a pointer to its
    // base, s_shader.
    s_shader* finished = program;
    FreeShaderOpenGL(finished);
    return areCompiled ? 0 : 1;
}
