// What the blend equations mean that kernels compute themselves: see the client's state of pixel shaders.
#pragma once

#include "shared/vertices.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace OXA::TestTools {
namespace BlendEquations {

// Colours in these are as they are, not multiplied by their alpha.
using Color = std::array<double, 3>;
using OfChannel = double (*)(double s, double d);

// Indexed by equation - 1, so the order is fixed: eleven entries for equations 1 to 11. The two
// that divide test their limits first, which keeps 1 - s and s from being zero as divisors.
inline constexpr OfChannel kOfChannels[] = {
    [](double s, double d) { return s * d; },
    [](double s, double d) { return s + d - s * d; },
    [](double s, double d) { return d <= 0.5 ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d); },
    [](double s, double d) { return std::min(s, d); },
    [](double s, double d) { return std::max(s, d); },
    [](double s, double d) { return d <= 0   ? 0
                                    : s >= 1 ? 1
                                             : std::min(1.0, d / (1 - s)); },
    [](double s, double d) { return d >= 1   ? 1
                                    : s <= 0 ? 0
                                             : 1 - std::min(1.0, (1 - d) / s); },
    [](double s, double d) { return s <= 0.5 ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d); },
    [](double s, double d) {
        // The pieces meet at their borders: s = 0.5 gives d on both sides, and at d = 0.25 both
        // upper forms add (2 * s - 1) * 0.25.
        return s <= 0.5    ? d - (1 - 2 * s) * d * (1 - d)
               : d <= 0.25 ? d + (2 * s - 1) * d * ((16 * d - 12) * d + 3)
                           : d + (2 * s - 1) * (std::sqrt(d) - d);
    },
    [](double s, double d) { return std::abs(d - s); },
    [](double s, double d) { return s + d - 2 * s * d; },
};

// The weights add up to 1, so adding an amount to all channels raises the luminosity by just that
// amount. WithLuminosity relies on it.
inline double LuminosityOf(const Color& c) { return 0.3 * c[0] + 0.59 * c[1] + 0.11 * c[2]; }

inline Color WithLuminosity(Color color, double wanted)
{
    const double change = wanted - LuminosityOf(color);
    for (double& c : color)
        c += change;
    // Copies, not references, so they stay valid while the loop below overwrites the channels.
    const auto [least, most] = std::ranges::minmax(color);
    // Pulls the channels towards the wanted luminosity, which keeps it, until the one outside
    // lands on 0 or 1. Channels that started within 0 to 1 are at most 1 apart and can't cross
    // both limits.
    for (double& c : color)
        c = least < 0  ? wanted + (c - wanted) * wanted / (wanted - least)
            : most > 1 ? wanted + (c - wanted) * (1 - wanted) / (most - wanted)
                       : c;
    return color;
}

// Stretches the channels so that the least becomes 0 and the most the spread of the other colour:
// {0.2, 0.4, 0.6} with a spread of 0.5 becomes {0, 0.25, 0.5}. A grey has no spread to divide by
// and becomes 0.
inline Color WithSaturation(Color color, const Color& as)
{
    const auto [low, high] = std::ranges::minmax(as);
    const auto [least, most] = std::ranges::minmax(color);
    for (double& c : color)
        c = most > least ? (c - least) * (high - low) / (most - least) : 0;
    return color;
}

inline Color Mix(uint32_t equation, const Color& s, const Color& d)
{
    // Expects 1 to 15. Equations 12 to 15 need whole colours; saturation goes first there, because
    // changing it moves the luminosity.
    switch (equation) {
    case 12:
        return WithLuminosity(WithSaturation(s, d), LuminosityOf(d));
    case 13:
        return WithLuminosity(WithSaturation(d, s), LuminosityOf(d));
    case 14:
        return WithLuminosity(s, LuminosityOf(d));
    case 15:
        return WithLuminosity(d, LuminosityOf(s));
    default:
        const OfChannel mix = kOfChannels[equation - 1];
        return {mix(s[0], d[0]), mix(s[1], d[1]), mix(s[2], d[2])};
    }
}

} // namespace BlendEquations

// Both colours are multiplied by their alpha. One that is not there has none.
inline Vec4 Blend(uint32_t equation, const Vec4& source, const Vec4& target)
{
    const double sa = source[3], da = target[3];
    BlendEquations::Color s = {}, d = {};
    for (unsigned c = 0; c < 3; ++c) {
        // Division undoes the multiplication by alpha. With an alpha of 0 the colour doesn't
        // matter, as each of its terms below is multiplied by that alpha.
        s[c] = sa > 0 ? source[c] / sa : 0;
        d[c] = da > 0 ? target[c] / da : 0;
    }
    const BlendEquations::Color mixed = BlendEquations::Mix(equation, s, d);
    Vec4 result;
    // Adds up where both colours cover, where the source covers alone and where the target does.
    // With both alphas 0.5 these are 0.25 each, which makes the 0.75 of the resulting alpha.
    for (unsigned c = 0; c < 3; ++c)
        result[c] = static_cast<float>(mixed[c] * sa * da + s[c] * sa * (1 - da) + d[c] * da * (1 - sa));
    result[3] = static_cast<float>(sa + da - sa * da);
    return result;
}

} // namespace OXA::TestTools
