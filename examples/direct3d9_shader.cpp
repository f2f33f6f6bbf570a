// A driver of Direct3D 9, as short as it gets: compiles a vertex shader for each GPU generation, and shows
// what it gets.
#include "direct3d9.h"

#include <cstdio>

using namespace OXA;

namespace {

// The runtime hands over these tokens for
//
//     vs_1_1
//     dcl_position v0
//     dcl_color v1
//     m4x4 oPos, v0, c0       ; the client's matrix lies in c0 to c3
//     mov oD0, v1
constexpr uint32_t kProgram[] = {
    0xFFFE0101,                                     // version
    0x0000001F, 0x80000000, 0x900F0000,             // dcl_position v0
    0x0000001F, 0x8000000A, 0x900F0001,             // dcl_color v1
    0x00000014, 0xC00F0000, 0x90E40000, 0xA0E40000, // m4x4 oPos, v0, c0
    0x00000001, 0xD00F0000, 0x90E40001,             // mov oD0, v1
    0x0000FFFF,
};

constexpr struct
{
    const char* name;
    RenderCoreFamily renderCore;
    ProductFamily product;
} kDevices[] = {{"FamA", RenderCoreFamily::FamA, ProductFamily::Product13},
                {"FamB", RenderCoreFamily::FamB, ProductFamily::KRT},
                {"FamC", RenderCoreFamily::FamC, ProductFamily::NEB},
                {"FamD", RenderCoreFamily::FamD, ProductFamily::TUL}};

bool CompileAndShow(const SD3D9CompilerFunctions& functions, SD3D9CompilerHandle* compiler)
{
    CD3D9Shader* shader = nullptr;
    if (!functions.createVertexShader(sizeof kProgram, kProgram, compiler, nullptr, &shader))
        return false;
    const SD3D9VertexCompileInput state = {}; // no planes that clip
    SCompilerOutputCommon* output = nullptr;
    SD3D9ShaderInfo* info = nullptr;
    SD3D9ClipPlaneInfo* clipPlanes = nullptr;
    const bool isCompiled = functions.compileVertexShader(shader, OPTIMIZER_LEVEL::Default, 0, &state,
                                                          nullptr, nullptr, &output, &info, &clipPlanes);
    if (isCompiled) {
        // Later generations only add fields behind these.
        const auto& record = *reinterpret_cast<const SCompilerOutputVertexShader_FamA*>(output);
        std::printf("model %u.%u, %u bytes of code, %u outputs\n", info->majorVersion, info->minorVersion,
                    record.kernelBytes, record.outputCount);
    }
    functions.deleteVertexShader(&shader); // with its records
    return isCompiled;
}

} // namespace

int main()
{
    // Where the driver binds constants; everything else is 0 here.
    SBindingTableLayout layout = {};
    SStageBindingLayout& vertex = layout.stages[static_cast<int>(SHADER_TYPE::Vertex)];
    vertex.firstConstantBuffer = 16;
    vertex.lastConstantBuffer = 31;
    const _SOxaAdapterInfo adapter = {};
    constexpr uint32_t kCurrentRuntime = 2;

    for (const auto& device : kDevices) {
        PLATFORM_STR platform = {};
        platform.renderCore = device.renderCore;
        platform.product = device.product;
        SD3D9CompilerFunctions functions = {};
        SOpenCompiler9Args open = {};
        open.renderCore = device.renderCore;
        open.functions = &functions;
        OpenCompiler9(&open);

        SD3D9CompilerHandle* compiler = nullptr;
        std::printf("%s: ", device.name);
        const bool isCompiled =
            functions.createCompiler(&platform, &layout, &adapter, kCurrentRuntime, &compiler) &&
            CompileAndShow(functions, compiler);
        functions.deleteCompiler(&compiler);
        if (!isCompiled) {
            std::printf("the shader did not compile\n");
            return 1;
        }
    }
    return 0;
}
