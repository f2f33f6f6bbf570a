#include "frontend/glcl/vertex_state.h"

#include "device/compiler.h"
#include "input_records.h"
#include "output_records.h"
#include "shader/vertex_compile_state.h"
#include "shader/vertex_shader.h"

#include <bit>
#include <iterator>

namespace OXA {
namespace {

// By VERTEX_ELEMENT_FORMAT. SVertexAttributeFormat says what the bits mean.
constexpr uint32_t kElementFormats[] = {
    0,                                        // none
    0x3D0, 0x3D2, 0x3D4, 0x3D1, 0x3D3, 0x3D5, // unsigned and signed: as floats, normalized, as integers
    0x3D8, 0x3DA, 0x3DC, 0x3D9, 0x3DB, 0x3DD, // the same with x and z swapped
    0x3F0, 0x3F2, 0x3F1, 0x3F3,               // packed
    0x061, 0x0E1, 0x1E1, 0x3E1,               // fixed point
    0x1D0,                                    // unsigned, three channels
};

// Four floats for each plane, in whole registers.
uint32_t PlaneRegisters(uint32_t planes) { return (std::popcount(planes) + 1) / 2; }

} // namespace

ErrorCode TranslateVertexState(const SCompilerInputStateVertexShaderOpenGL& state, SVertexCompileState& to)
{
    to.clipPlanes = state.clipPlanes;
    to.fixesInputs = state.fixesInputs;
    to.addsVertexId = state.addsToVertexId;
    to.transformsPosition = state.transformsPosition;
    to.transformsForPlanes = state.transformsForPlanes;
    to.writesExtraPosition = state.writesScreenPosition;
    to.flipsExtraPosition = state.flipsScreenPosition;
    to.clampsColors = state.clampsColors;
    to.keepsPositionInHeader = state.keepsPositionInHeader;
    for (uint32_t i = 0; i < std::size(state.elementFormats); ++i) {
        const auto format = static_cast<uint32_t>(state.elementFormats[i]);
        if (!state.convertsElement[i] || format == 0)
            continue;
        if (format >= std::size(kElementFormats))
            return Refused();
        to.attributes[i] = {true, {kElementFormats[format]}};
    }
    return ErrorCode::Success;
}

uint32_t PlaceVertexDriverConstants(const SVertexCompileState& state, const CVertexShader& shader,
                                    uint32_t inputs, SVertexDriverConstants& constants)
{
    constexpr uint32_t kRegisterBytes = 32;
    constexpr uint32_t kMatrixRegisters = 2;
    const bool fixesInputs = state.fixesInputs && shader.compiler->flags.Has(Workaround::VertexFormatFixUp);
    const bool hasScreenPosition = GenerationOf(shader.compiler->platform) <= Generation::FamB;
    const bool addsVertexId = state.addsVertexId && shader.program->vertexId.isDeclared;
    const struct
    {
        uint32_t& offset;
        uint32_t registers;
    } blocks[] = {
        {constants.inputFixUps, fixesInputs ? (inputs > kRegisterBytes ? 2u : 1u) : 0},
        {constants.clipPlanes, PlaneRegisters(state.clipPlanes)},
        {constants.vertexIdOffset, addsVertexId},
        {constants.positionMatrix, state.transformsPosition ? kMatrixRegisters : 0},
        {constants.planeMatrix, state.transformsForPlanes ? kMatrixRegisters : 0},
        {constants.viewport, state.writesExtraPosition && hasScreenPosition},
        {constants.windowHeight, state.flipsExtraPosition && hasScreenPosition},
    };
    uint32_t bytes = 0;
    for (const auto& block : blocks) {
        block.offset = block.registers ? bytes : kNoDriverConstants;
        bytes += block.registers * kRegisterBytes;
    }
    return bytes;
}

} // namespace OXA
