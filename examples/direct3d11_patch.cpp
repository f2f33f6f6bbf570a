// Hull and domain shaders of Direct3D 11: each finds by its signatures what the other one has. Shows where
// the rows of a patch and of its vertices lie.
#include "direct3d10.h"

#include <cstdio>

using namespace OXA;

namespace {

// The runtime hands over these tokens for
//
//     hs_5_0
//     dcl_input_control_point_count 3
//     dcl_output_control_point_count 3
//     dcl_tessellator_domain domain_tri
//     dcl_tessellator_partitioning partitioning_integer
//     dcl_tessellator_output_primitive output_triangle_cw
//     hs_fork_phase
//     dcl_output_siv o0.x, finalTriUeq0EdgeTessFactor          and o1 to o3 for the others
//     mov o0.x, l(4.0)                                         likewise
//     ret
constexpr uint32_t kHullProgram[] = {
    0x00030050, 46,                                 // version, all tokens
    0x01000071, 0x01001893, 0x01001894, 0x01001095, // hs_decls, control points, domain
    0x01000896, 0x01001897, 0x01000073,             // partitioning, output primitive, hs_fork_phase
    0x04000067, 0x00102012, 0,          17,         // dcl_output_siv
    0x04000067, 0x00102012, 1,          18,         //
    0x04000067, 0x00102012, 2,          19,         //
    0x04000067, 0x00102012, 3,          20,         //
    0x05000036, 0x00102012, 0,          0x00004001, 0x40800000, // mov
    0x05000036, 0x00102012, 1,          0x00004001, 0x40800000, //
    0x05000036, 0x00102012, 2,          0x00004001, 0x40800000, //
    0x05000036, 0x00102012, 3,          0x00004001, 0x40800000, //
    0x0100003E,                                                 // ret
};

//     ds_5_0
//     dcl_input_control_point_count 3
//     dcl_tessellator_domain domain_tri
//     dcl_input vDomain.xyz
//     dcl_input vicp[3][0].xyzw
//     dcl_output_siv o0.xyzw, position
//     dcl_output o2.xyzw
//     mov o0.xyzw, vicp[0][0].xyzw
//     mov o2.xyzw, vDomain.xyzz
//     ret
constexpr uint32_t kDomainProgram[] = {
    0x00040050, 28,                              // version, all tokens
    0x01001893,                                  // dcl_input_control_point_count
    0x01001095,                                  // dcl_tessellator_domain
    0x0200005F, 0x0001C072,                      // dcl_input
    0x0400005F, 0x002190F2, 3, 0,                // dcl_input
    0x04000067, 0x001020F2, 0, 1,                // dcl_output_siv
    0x03000065, 0x001020F2, 2,                   // dcl_output
    0x06000036, 0x001020F2, 0, 0x00219E46, 0, 0, // mov
    0x04000036, 0x001020F2, 2, 0x0001CA46,       // mov
    0x0100003E,                                  // ret
};

constexpr uint32_t kPosition = 1;

// Control points have a position and, in register 3, something that the domain shader doesn't read. It has to
// know of it nevertheless, and of the factors.
constexpr SD3D10SignatureElement kPoint[] = {{kPosition, 0, 0b1111, {}}, {0, 3, 0b1111, {}}};
constexpr SD3D10SignatureElement kFactors[] = {
    {17, 0, 0b0001, {}}, {18, 1, 0b0001, {}}, {19, 2, 0b0001, {}}, {20, 3, 0b0001, {}}};
constexpr SD3D10SignatureElement kVertex[] = {{kPosition, 0, 0b1111, {}}, {0, 2, 0b1111, {}}};
constexpr SD3D10SignatureSet kHullSignatures = {{kPoint, 2}, {kPoint, 2}, {kFactors, 4}};
constexpr SD3D10SignatureSet kDomainSignatures = {{kPoint, 2}, {kVertex, 2}, {kFactors, 4}};

void Print(const SCompilerOutputHullShader_FamC& hull, const SCompilerOutputDomainShader_FamC& domain)
{
    std::printf("a patch                %u bytes\n", 64 * hull.entrySizeHalf);
    std::printf("a control point        %u rows\n", 2 * hull.entrySize);
    std::printf("rows that are brought  %u, from %u on\n", 2 * domain.inputReadLength,
                2 * domain.inputReadOffset);
    // Output n of any stage lies there, and is input n of the pixel shader. Its attributes leave out some
    // inputs, see output_pixel.h.
    const uint32_t firstRow = domain.clipDistances != 0 || domain.cullDistances != 0 ? 4 : 2;
    for (const SD3D10SignatureElement& output : kVertex)
        std::printf("output %u of a vertex   row %u\n", output.reg, firstRow + output.reg);
}

} // namespace

int main()
{
    PLATFORM_STR platform = {};
    platform.renderCore = RenderCoreFamily::FamC;
    platform.product = ProductFamily::NEB;
    const _SOxaAdapterInfo adapter = {};
    const SBindingTableLayout layout = {}; // these shaders use no resources

    SD3D10CompilerFunctions functions = {};
    SOpenCompilerArgs open = {};
    open.interfaceVersion = 0xB0004;
    open.renderCore = platform.renderCore;
    open.functions = &functions;
    OpenCompiler10(&open);

    CShaderCompiler* compiler = nullptr;
    SCompilerOutputCommon *hull = nullptr, *domain = nullptr; // the first part of each generation's records
    const bool isCompiled = functions.createCompiler(&platform, &layout, &adapter, &compiler) &&
                            functions.compileHullShader(compiler, kHullProgram, &kHullSignatures, nullptr,
                                                        OPTIMIZER_LEVEL::Default, &hull) &&
                            functions.compileDomainShader(compiler, kDomainProgram, &kDomainSignatures,
                                                          nullptr, OPTIMIZER_LEVEL::Default, &domain);
    if (isCompiled)
        Print(*reinterpret_cast<const SCompilerOutputHullShader_FamC*>(hull),
              *reinterpret_cast<const SCompilerOutputDomainShader_FamC*>(domain));
    else
        std::printf("failed\n");
    functions.deleteDomainOutput(&domain);
    functions.deleteHullOutput(&hull);
    functions.deleteCompiler(&compiler);
    return isCompiled ? 0 : 1;
}
