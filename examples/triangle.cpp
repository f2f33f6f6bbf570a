// One triangle on paper: compiles a vertex and a pixel shader that belong together, and prints what a driver
// binds to draw with them. See vertex_shader.cpp and pixel_shader.cpp first.
#include "triangle.h"

#include <cstdio>

using namespace OXA;

namespace {

// Texture register 2 of the triangle's pixel shader becomes entry 8 + 2 = 10, and color 0 becomes
// entry 0. Fields not set here stay 0, among them the first render target.
SBindingTableLayout Layout()
{
    SBindingTableLayout layout = {};
    SStageBindingLayout& pixel = layout.stages[static_cast<uint32_t>(SHADER_TYPE::Pixel)];
    pixel.lastRenderTarget = 7;
    pixel.firstResource = 8;
    pixel.lastResource = 39;
    return layout;
}

void Print(const std::vector<Triangle::Binding>& table)
{
    // Indexed by Binding::Kind, so the rows must keep the order of that enum, and a new kind needs
    // a row here. Each second string is a format for printf and must take exactly one unsigned
    // number.
    constexpr const char* kNames[][2] = {
        {"vertex  input     v", "row %u of what is fetched for the vertex\n"},
        {"vertex  constant  c", "byte %u of its constants\n"},
        {"pixel   input     v", "row %u of what the vertex leaves\n"},
        {"pixel   constant  c", "byte %u of its constants\n"},
        {"pixel   texture   t", "entry %u of the binding table\n"},
        {"pixel   sampler   s", "sampler state %u\n"},
        {"pixel   color     o", "entry %u of the binding table\n"},
    };
    for (const Triangle::Binding& binding : table) {
        // A texture binding with number 2 and place 10 picks row 4 and prints as t2, entry 10 of
        // the binding table.
        const auto& [name, place] = kNames[static_cast<uint32_t>(binding.kind)];
        std::printf("  %s%u    ", name, binding.number);
        std::printf(place, binding.place);
    }
}

} // namespace

int main()
{
    CVertexShaderIfc* vertexProgram = nullptr;
    CPixelShaderIfc* pixelProgram = nullptr;
    if (!Ok(CVertexShaderIfc::Create(SHADER_VERSION_TYPE::V4, vertexProgram)) ||
        !Ok(CPixelShaderIfc::Create(SHADER_VERSION_TYPE::V4, pixelProgram)))
        return 1;
    PLATFORM_STR platform = {};
    platform.renderCore = RenderCoreFamily::FamC;
    platform.product = ProductFamily::NEB;
    // The same layout goes to the compiler and later to ListBindings. If they differed, the
    // printed entries would not be those the kernels use.
    const SBindingTableLayout layout = Layout();
    const _SOxaAdapterInfo adapter = {};
    SCompilerInputStatePixelShaderOpenGL pixelState;
    pixelState.renderTargets = 1;
    void *compiler = nullptr, *vertex = nullptr, *pixel = nullptr;
    SCompilerOutputVertexShaderOpenGL_FamC* vertexOutput = nullptr;
    SCompilerOutputPixelShaderOpenGL_FamC* pixelOutput = nullptr;

    // The pixel shader comes first: it tells what the vertex shader has to leave.
    const bool hasPixel =
        Ok(Triangle::Fill(*vertexProgram)) && Ok(Triangle::Fill(*pixelProgram)) &&
        CreateShaderCompilerOpenGL(&platform, &layout, &adapter, compiler) &&
        CreatePixelShaderOpenGL(pixelProgram, nullptr, compiler, pixel) &&
        CompilePixelShaderOpenGL(pixel, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::All, &pixelState, pixelOutput);
    // Stays at its defaults unless the pixel shader compiled, as only then is there a record to
    // read. If that record declares inputs 1 and 3, the mask is binary 1010 and two outputs get
    // all four channels.
    SCompilerInputStateVertexShaderOpenGL vertexState;
    if (hasPixel)
        vertexState = Triangle::StateFor(pixelOutput->core->common);
    // Uses the compiler that the pixel shader was made with, and is skipped when the pixel shader
    // failed.
    const bool hasBoth =
        hasPixel && CreateVertexShaderOpenGL(vertexProgram, nullptr, compiler, vertex) &&
        CompileVertexShaderOpenGL(vertex, OPTIMIZER_LEVEL::Default, &vertexState, vertexOutput);
    // Needs both records at once, so neither may be deleted before this. With pixel inputs 1 and 3
    // and no clip or cull distances, v1 comes from row 3 and v3 from row 4: rows are packed, and
    // the unused number 2 takes none.
    if (hasBoth)
        Print(Triangle::ListBindings(*vertexOutput, *pixelOutput, layout));

    // Reached after every failure past the creation of the two programs, so some of these may
    // still be null. Records go first, then shaders, then the compiler both shaders were made
    // with.
    DeleteCompilerOutputVertexShaderOpenGL(vertexOutput);
    DeleteCompilerOutputPixelShaderOpenGL(pixelOutput);
    DeleteVertexShaderOpenGL(vertex);
    DeletePixelShaderOpenGL(pixel);
    DeleteShaderCompilerOpenGL(compiler);
    // The programs are freed last, as pointers to their base, s_shader.
    s_shader *finishedVertex = vertexProgram, *finishedPixel = pixelProgram;
    FreeShaderOpenGL(finishedVertex);
    FreeShaderOpenGL(finishedPixel);
    return hasBoth ? 0 : 1;
}
