// A driver of Direct3D 12, as short as it gets: describes where a pipeline has its resources, compiles a
// compute shader for it, and shows what it gets.
#include "direct3d10.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

using namespace OXA;

namespace {

// The runtime hands over these tokens for
//
//     cs_5_0
//     dcl_constantbuffer cb0[1], immediateIndexed
//     dcl_uav_raw u0
//     dcl_input vThreadIDInGroupFlattened
//     dcl_temps 1
//     dcl_thread_group 64, 1, 1
//     ishl r0.x, vThreadIDInGroupFlattened.x, l(2)
//     iadd r0.y, vThreadIDInGroupFlattened.x, cb0[0].x
//     store_raw u0.x, r0.x, r0.y
//     ret
constexpr uint32_t kProgram[] = {
    0x00050050, 38,                                                   // version, all tokens
    0x04000059, 0x00208E46, 0, 1,                                     // dcl_constantbuffer
    0x0300009D, 0x0011E000, 0,                                        // dcl_uav_raw
    0x0200005F, 0x00024000,                                           // dcl_input
    0x02000068, 1,                                                    // dcl_temps
    0x0400009B, 64,         1, 1,                                     // dcl_thread_group
    0x06000029, 0x00100012, 0, 0x0002400A, 0x00004001, 2,             // ishl
    0x0700001E, 0x00100022, 0, 0x0002400A, 0x0020800A, 0,          0, // iadd
    0x070000A6, 0x0011E012, 0, 0x0010000A, 0,          0x0010001A, 0, // store_raw
    0x0100003E,                                                       // ret
};

} // namespace

int main()
{
    PLATFORM_STR platform = {};
    platform.renderCore = RenderCoreFamily::FamC;
    platform.product = ProductFamily::NEB;
    const _SOxaAdapterInfo adapter = {};

    SD3D12CompilerFunctions functions = {};
    SOpenCompilerArgs open = {};
    open.renderCore = platform.renderCore;
    open.functions = &functions;
    OpenCompiler12(&open);

    // The application's root signature: a table with one view that shaders write to, and a constant.
    const SD3D12DescriptorRange range = {D3D12RangeType::UnorderedAccessViews, 1, 0, 0, 0};
    const SD3D12RootParameter parameters[] = {
        {.type = SD3D12RootParameter::Type::DescriptorTable, .table = {1, &range}, .visibility = 0},
        {.type = SD3D12RootParameter::Type::Constants, .value = {0, 0, 1}, .visibility = 0}};
    SD3D12RootSignature signature = {};
    signature.parameterCount = 2;
    signature.parameters = parameters;
    // What the driver makes of it: the view is entry 4 of the binding table.
    const SPipelineBinding binding = {SPipelineBinding::Kind::UnorderedAccessViews, 1, 0, 0, 4};
    SPipelineLayoutDesc pipeline = {};
    pipeline.rootSignature = &signature;
    for (SPipelineLayoutDesc::BindingTable& table : pipeline.bindingTables)
        table = {1, &binding};
    // The constant is the first dword of the payload. Behind its register come neither root descriptors nor
    // samplers, then the driver's own part. The compile checks that.
    const uint32_t ends[] = {0, 32, 32, 32, 64};
    std::copy(std::begin(ends), std::end(ends), pipeline.computeOffsets);

    CShaderCompiler* compiler = nullptr;
    SCompilerOutputCommon* output = nullptr; // the first part of each generation's record
    const bool isCompiled = functions.createCompiler(&platform, nullptr, &adapter, &compiler) &&
                            functions.compileComputeShader(compiler, kProgram, &pipeline, nullptr, nullptr,
                                                           OPTIMIZER_LEVEL::Default, &output);
    if (isCompiled) {
        const auto& record = *reinterpret_cast<const SCompilerOutputComputeShader_FamC*>(output);
        std::printf("kernel               %u bytes\n", record.kernelBytes);
        std::printf("threads of a group   %u\n", record.threads);
        std::printf("payload of each      %u bytes, the constant first\n", ends[4]);
    } else {
        std::printf("failed\n");
    }
    functions.deleteComputeOutput(&output);
    functions.deleteCompiler(&compiler);
    return isCompiled ? 0 : 1;
}
