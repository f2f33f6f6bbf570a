#include "frontend/d3d9/usages.h"

#include "frontend/d3d9/tokens.h"

namespace OXA::Tokens {
namespace {

using enum SHADER_USAGE;

constexpr uint32_t kTransformedPosition = 9;

// What the compiler makes of a name, and its code in signatures. The runtime's codes count the first rows.
constexpr struct
{
    SHADER_USAGE usage;
    uint32_t code;
} kNames[] = {
    {Position, 8},
    {BlendWeight, 3},
    {BlendIndices, 2},
    {Normal, 7},
    {PointSize, 9},
    {TextureCoordinate, 12},
    {Tangent, 10},
    {Binormal, 1},
    {TessellationFactor, 11},
    {None, 14}, // a transformed position
    {Color, 4},
    {FogFactor, 6},
    {Depth, 5},
    {None, 15}, // a sample
    // Without a code of the runtime.
    {SecondaryColor, 4},
    {FogCoordinate, 6},
    {FrontFacing, 13},
};
constexpr uint32_t kRuntimeNames = 14;

// The index of a link holds its name, too.
constexpr uint32_t kIndexBits = 4, kMostIndices = 1 << kIndexBits;

} // namespace

DeclaredUsage::DeclaredUsage(uint32_t token)
    : name(Bits(token, 0, 5)), index(Bits(token, 16, kIndexBits)),
      isTransformedPosition(name == kTransformedPosition)
{
    usage = name < kRuntimeNames ? kNames[name].usage : None;
    if (usage == Color && index == 1)
        usage = SecondaryColor;
}

DeclaredUsage DeclaredUsage::BetweenStages() const
{
    const bool isLink = usage == None || usage == TessellationFactor ||
                        (index != 0 && (usage == Position || usage == PointSize || usage == FogFactor));
    DeclaredUsage link = *this;
    if (!isLink || name >= kRuntimeNames)
        return link;
    link.usage = None;
    link.index |= kNames[name].code << kIndexBits;
    return link;
}

SD3D9SignatureEntry SignatureEntryOf(SHADER_USAGE usage, uint32_t index, uint32_t reg)
{
    for (const auto& row : kNames)
        if (row.usage == usage && usage != None)
            return {row.code, usage == SecondaryColor ? 1 : index, reg};
    return {index >> kIndexBits, index % kMostIndices, reg};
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
