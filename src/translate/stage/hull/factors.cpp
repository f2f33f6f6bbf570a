/*
 * Maps the outputs that a program declares as tessellation factors to the eight dwords of the
 * patch's header. The constructor fills `sources` by usage, and the queries tell from its filled
 * and empty entries which domain the factors suit.
 */
#include "translate/stage/hull/factors.h"

#include <algorithm>
#include <iterator>

namespace OXA {
namespace {

struct Place
{
    SHADER_USAGE usage;
    uint8_t dword;
};

using enum SHADER_USAGE;

constexpr Place kPlaces[] = {
    {QuadEdgeFactorU0, 7},     {TriangleEdgeFactorU0, 7}, {LineDetailFactor, 7},  {QuadEdgeFactorV0, 6},
    {TriangleEdgeFactorV0, 6}, {LineDensityFactor, 6},    {QuadEdgeFactorU1, 5},  {TriangleEdgeFactorW0, 5},
    {QuadEdgeFactorV1, 4},     {TriangleInsideFactor, 4}, {QuadInsideFactorU, 3}, {QuadInsideFactorV, 2},
};

} // namespace

STessellationFactors::STessellationFactors(const CShaderInOutDecl& outputs)
{
    for (uint32_t reg = 0; outputs.GetCount() != 0 && reg <= outputs.GetMaxNumber(); ++reg)
        for (uint32_t i = 0; outputs.IsDeclared(reg) && i < kChannelCount; ++i)
            for (const Place& place : kPlaces)
                if (Contains(outputs.GetMask(reg), kChannels[i]) &&
                    outputs.GetUsage(reg, kChannels[i]) == place.usage)
                    sources[place.dword] = {reg, i};
}

uint32_t STessellationFactors::FirstOfRegister(uint32_t factor) const
{
    uint32_t first = 0;
    // `factor` must have a source itself. The search then ends there at the latest.
    while (!sources[first] || sources[first]->reg != sources[factor]->reg)
        ++first;
    return first;
}

bool STessellationFactors::HasAny() const
{
    return std::ranges::any_of(sources, [](const auto& source) { return source.has_value(); });
}

bool STessellationFactors::HasFrom(uint32_t first) const
{
    return std::all_of(sources + first, std::end(sources),
                       [](const auto& source) { return source.has_value(); });
}

bool STessellationFactors::IsWhole() const
{
    constexpr uint32_t kQuad = 2, kTriangle = 4, kLine = 6; // where their factors begin
    uint32_t first = 0;
    // If only dwords 5 to 7 have sources, `first` is 5, where no domain begins. Without any source
    // it becomes 8, which fails as well.
    while (first < kDwords && !sources[first])
        ++first;
    return (first == kQuad || first == kTriangle || first == kLine) && HasFrom(first);
}

} // namespace OXA
