// The rows in front of a vertex's outputs, which the hardware reads: they follow from the usages of outputs
// and from the client's planes.
#pragma once

#include "client_types.h"
#include "declaration_codes.h"
#include "shared/vertices.h"

#include <algorithm>
#include <string>

namespace OXA::TestTools {

struct VertexOutput
{
    uint32_t reg;
    uint32_t channels;
    SHADER_USAGE usage;

    bool IsInteger() const
    {
        return usage == SHADER_USAGE::RenderTargetArrayIndex || usage == SHADER_USAGE::ViewportArrayIndex;
    }
    bool IsDistance() const
    {
        return usage == SHADER_USAGE::ClipDistance || usage == SHADER_USAGE::CullDistance;
    }
    bool Has(uint32_t channel) const { return (channels >> channel & 1) != 0; }
    std::string Name() const
    {
        std::string name = "o" + std::to_string(reg) + ".";
        for (uint32_t c = 0; c < 4; ++c)
            if (Has(c))
                name += "xyzw"[c];
        return name;
    }
};

// Of the client, as many as are enabled.
constexpr Vec4 kPlanes[] = {{1, 0, 0, 2}, {0, 3, 0, 0},  {0, 1, 1, 0}, {0, 0, 0, 5},
                            {1, 1, 1, 1}, {2, 0, 0, -1}, {0, 0, 4, 0}, {-1, 0, 1, 0}};

inline float Product(const Vec4& a, const Vec4& b)
{
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];
}

// Four rows, of which vertices without distances have two. `values` has those of all outputs by register;
// planes clip the vertex that the program names, or the one given.
template <class Outputs, class Values>
std::array<Vec4, 4> HeaderOf(const Outputs& outputs, Values& values, const Vec4& position, Vec4 clipped,
                             uint32_t planes)
{
    using enum SHADER_USAGE;
    std::array<Vec4, 4> header = {Vec4{}, position};
    uint32_t distances = 0;
    for (const VertexOutput& output : outputs)
        for (uint32_t c = 0; c < 4; ++c) {
            const float value = values[output.reg][c];
            if (!output.Has(c))
                continue;
            if (output.usage == PointSize)
                header[0][3] = value;
            else if (output.usage == ViewportArrayIndex)
                header[0][2] = value;
            else if (output.usage == RenderTargetArrayIndex)
                header[0][1] = std::bit_cast<float>(std::clamp(std::bit_cast<int32_t>(value), 0, 2047));
            else if (output.usage == ClipVertex)
                clipped[c] = value;
            else if (output.IsDistance() && planes == 0)
                header[2 + distances / 4][distances % 4] = value, ++distances;
        }
    for (uint32_t plane = 0, place = 0; plane < 8; ++plane)
        if (planes >> plane & 1)
            header[2 + plane / 4][plane % 4] = Product(clipped, kPlanes[place++]);
    return header;
}

} // namespace OXA::TestTools
