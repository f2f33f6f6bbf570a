// What single products have or do that others of their generation don't. Who adds a product answers each of
// these questions for it. Its workarounds stand in workarounds.cpp, its sizes in hardware_info.cpp.
#pragma once

#include "device/hardware_info.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

namespace OXA {

constexpr bool IsOneOf(const PLATFORM_STR& platform, std::initializer_list<ProductFamily> products)
{
    return std::ranges::find(products, platform.product) != products.end();
}

// --- Numbers

// Operations on 16-bit floats take as many at a time as others, and mix them with larger ones.
constexpr bool HasPackedHalves(const PLATFORM_STR& platform)
{
    return GenerationOf(platform) >= Generation::FamD || IsOneOf(platform, {ProductFamily::TUL});
}

// Operations with three sources can't name single halves.
constexpr bool LacksHalvesInThreeSources(const PLATFORM_STR& platform)
{
    return IsOneOf(platform, {ProductFamily::NEB});
}

// Those that compute dense halves from sources of both sizes do so in vec4 form only.
constexpr bool MixesSizesInVec4Form(const PLATFORM_STR& platform)
{
    return IsOneOf(platform, {ProductFamily::TUL, ProductFamily::LIM});
}

// Operations that name a part of a channel's 32 bits take eight channels at a time.
constexpr bool HalvesPartsOfDwords(const PLATFORM_STR& platform)
{
    return IsOneOf(platform, {ProductFamily::TUL, ProductFamily::LIM});
}

// Products of two integers with 32 bits take several steps, whose results lie in the accumulator.
constexpr bool SplitsMultiplies(const PLATFORM_STR& platform)
{
    return IsOneOf(platform, {ProductFamily::TUL, ProductFamily::LIM});
}

// Integers of 64 bits cost more than two of 32.
constexpr bool HasSlowWideIntegers(const PLATFORM_STR& platform)
{
    return IsOneOf(platform, {ProductFamily::TUL, ProductFamily::LIM});
}

// Operands of 64 bits stand only beside registers whose elements lie equally far apart.
constexpr bool AlignsWideOperands(const PLATFORM_STR& platform)
{
    return IsOneOf(platform, {ProductFamily::TUL, ProductFamily::Product20, ProductFamily::LIM});
}

// Full products take factors of 8 bits.
constexpr bool TakesByteFactors(const PLATFORM_STR& platform)
{
    return IsOneOf(platform, {ProductFamily::NEB, ProductFamily::OSK});
}

// --- Memory

// Buffers that are in no table are found by addresses of 64 bits. Elsewhere a header has the place, to which
// messages add 32 bits.
constexpr bool HasWideBufferAddresses(const PLATFORM_STR& platform)
{
    return platform.renderCore == RenderCoreFamily::FamC && IsOneOf(platform, {ProductFamily::NEB});
}

// Threads of pixel shaders share the scratch memory of a group of units.
constexpr bool SharesPixelScratch(const PLATFORM_STR& platform)
{
    return platform.product >= ProductFamily::NEB;
}

// Threads of geometry shaders get twice the scratch memory that they ask for.
constexpr bool DoublesGeometryScratch(const PLATFORM_STR& platform)
{
    return IsOneOf(platform, {ProductFamily::NEB, ProductFamily::TUL});
}

// --- Threads

// One thread of pixel shaders has to stay free.
constexpr bool KeepsPixelThreadBack(const PLATFORM_STR& platform)
{
    return IsOneOf(platform, {ProductFamily::NEB, ProductFamily::TUL});
}

// Wider threads of pixels pay although others could run while one waits.
constexpr bool PrefersWidePixels(const PLATFORM_STR& platform)
{
    return IsOneOf(platform, {ProductFamily::LIM});
}

// Samplers write the colours of short pixel shaders themselves.
constexpr bool WritesSamplesAsColors(const PLATFORM_STR& platform)
{
    return platform.product >= ProductFamily::TUL;
}

// Units that lie together run the threads of one group of a compute shader.
constexpr bool PoolsUnits(const PLATFORM_STR& platform)
{
    return GenerationOf(platform) == Generation::FamD && IsOneOf(platform, {ProductFamily::LIM});
}

// Large groups get threads of 32 lanes although none waits for another.
constexpr bool KeepsWidestThreads(const PLATFORM_STR& platform)
{
    return IsOneOf(platform, {ProductFamily::Product15});
}

// What names of prebuilt system routines begin with. Empty where there are none.
constexpr std::string_view SystemRoutineCode(const PLATFORM_STR& platform)
{
    switch (platform.product) {
    case ProductFamily::KRT:
        return "KRT";
    case ProductFamily::NEB:
        return "NEB";
    case ProductFamily::TUL:
        return "TUL";
    case ProductFamily::OSK:
        return "OSK";
    case ProductFamily::LIM:
        return "LIM";
    default:
        return {};
    }
}

} // namespace OXA
