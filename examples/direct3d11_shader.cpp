// A driver of Direct3D 10 and 11, as short as it gets: compiles a pixel shader, and shows what it gets.
#include "direct3d10.h"

#include <cstdio>

using namespace OXA;

namespace {

// The runtime hands over these tokens for
//
//     ps_4_0
//     dcl_constantbuffer cb0[1], immediateIndexed
//     dcl_input_ps linear v1.xyzw
//     dcl_output o0.xyzw
//     mul o0.xyzw, v1.xyzw, cb0[0].xyzw
//     ret
constexpr uint32_t kProgram[] = {
    0x00000040, 21,                                             // version, all tokens
    0x04000059, 0x00208E46, 0, 1,                               // dcl_constantbuffer
    0x03001062, 0x001010F2, 1,                                  // dcl_input_ps
    0x03000065, 0x001020F2, 0,                                  // dcl_output
    0x08000038, 0x001020F2, 0, 0x00101E46, 1, 0x00208E46, 0, 0, // mul
    0x0100003E,                                                 // ret
};

void PrintRecord(const SCompilerOutputPixelShader_FamA& record)
{
    for (uint32_t i = 0; i < 3; ++i)
        if (record.code.isPresent[i])
            std::printf("kernel for %2u pixels   %u bytes\n", 8u << i, record.code.kernelBytes[i]);
    std::printf("attributes             %u\n", record.attributes);
    std::printf("constant buffers       %X\n", record.common.constantBufferMask);
    std::printf("render targets         %X\n", record.renderTargets);
}

} // namespace

int main()
{
    PLATFORM_STR platform = {};
    platform.renderCore = RenderCoreFamily::FamC;
    platform.product = ProductFamily::NEB;
    const _SOxaAdapterInfo adapter = {};
    // Where the driver binds what pixel shaders use; everything else is 0 here.
    SBindingTableLayout layout = {};
    SStageBindingLayout& pixel = layout.stages[static_cast<int>(SHADER_TYPE::Pixel)];
    pixel.lastRenderTarget = 7;
    pixel.firstConstantBuffer = 16;
    pixel.lastConstantBuffer = 31;

    SD3D10CompilerFunctions functions = {};
    SOpenCompilerArgs open = {};
    open.interfaceVersion = 0xB0004;
    open.renderCore = platform.renderCore;
    open.functions = &functions;
    OpenCompiler10(&open);

    CShaderCompiler* compiler = nullptr;
    SCompilerOutputCommon* output = nullptr; // the first part of each generation's record
    SPixelOutputExtension* extension = nullptr;
    const SD3D10PixelByteTest* const noTest = nullptr;
    const bool isCompiled =
        functions.createCompiler(&platform, &layout, &adapter, &compiler) &&
        functions.compilePixelShader(compiler, kProgram, nullptr, nullptr, OPTIMIZER_LEVEL::Default,
                                     SIMD_LEVEL::All, &noTest, &output, &extension);
    if (isCompiled)
        PrintRecord(*reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output));
    else
        std::printf("failed\n");
    functions.deletePixelOutput(&output, &extension);
    functions.deleteCompiler(&compiler);
    return isCompiled ? 0 : 1;
}
