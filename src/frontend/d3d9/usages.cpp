#include "frontend/d3d9/usages.h"

#include "frontend/d3d9/tokens.h"

#include <iterator>

namespace OXA::Tokens {
namespace {

using enum SHADER_USAGE;

constexpr uint32_t kTransformedPosition = 9;

// By the runtime's code.
constexpr SHADER_USAGE kUsages[] = {
    Position,           BlendWeight, BlendIndices, Normal,    PointSize, TextureCoordinate, Tangent, Binormal,
    TessellationFactor, None,        Color,        FogFactor, Depth,
};

constexpr struct
{
    SHADER_USAGE usage;
    uint32_t code;
} kCodes[] = {
    {Position, 8},
    {Depth, 5},
    {BlendWeight, 3},
    {BlendIndices, 2},
    {Normal, 7},
    {PointSize, 9},
    {TextureCoordinate, 12},
    {Tangent, 10},
    {Binormal, 1},
    {TessellationFactor, 11},
    {Color, 4},
    {SecondaryColor, 4},
    {FogCoordinate, 6},
    {FogFactor, 6},
    {FrontFacing, 13},
};

} // namespace

DeclaredUsage::DeclaredUsage(uint32_t token)
    : index(Bits(token, 16, 4)), isTransformedPosition(Bits(token, 0, 5) == kTransformedPosition)
{
    const uint32_t code = Bits(token, 0, 5);
    usage = code < std::size(kUsages) ? kUsages[code] : None;
    if (usage == Color && index == 1)
        usage = SecondaryColor;
}

SD3D9SignatureEntry SignatureEntryOf(SHADER_USAGE usage, uint32_t index, uint32_t reg)
{
    for (const auto& row : kCodes)
        if (row.usage == usage)
            return {row.code, usage == SecondaryColor ? 1 : index, reg};
    return {0, index, reg};
}

SHADER_RESOURCE_TYPE DeclaredTextureType(uint32_t token)
{
    constexpr uint32_t kCube = 3, kVolume = 4;
    const uint32_t type = Bits(token, 27, 4);
    return type == kCube     ? SHADER_RESOURCE_TYPE::TextureCube
           : type == kVolume ? SHADER_RESOURCE_TYPE::Texture3D
                             : SHADER_RESOURCE_TYPE::Texture2D;
}

} // namespace OXA::Tokens
