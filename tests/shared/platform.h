// GPU generations, and products of each.
#pragma once

#include "client_types.h"
#include "shared/environment.h"

#include <random>

namespace OXA::TestTools {

inline constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                                 RenderCoreFamily::FamC, RenderCoreFamily::FamD};

inline PLATFORM_STR Platform(RenderCoreFamily family, ProductFamily product = ProductFamily::KRT)
{
    PLATFORM_STR platform{};
    platform.product = product;
    platform.renderCore = family;
    return platform;
}

// A chip as a client describes it.
struct Device
{
    PLATFORM_STR platform;
    _SOxaAdapterInfo adapter = {};
};

// Any that the generation has, chosen by a number.
inline Device AnyDevice(RenderCoreFamily family, uint32_t number)
{
    using enum ProductFamily;
    constexpr ProductFamily kEarly[] = {Product13, Product15}, kLate[] = {NEB, TUL, OSK, Product19, LIM};
    std::mt19937 random(number);
    const auto below = [&random](uint32_t limit) { return static_cast<uint32_t>(random() >> 4) % limit; };
    Device device{Platform(family, family == RenderCoreFamily::FamA   ? kEarly[below(2)]
                                   : family == RenderCoreFamily::FamB ? KRT
                                                                      : kLate[below(5)])};
    // Early revisions have most faults.
    device.platform.revision = static_cast<uint16_t>(below(2) != 0 ? 15 : below(8));
    device.platform.platformValue = 1 + below(3); // which tells it from the usual ones
    device.adapter.features = below(2) != 0 ? 0 : static_cast<uint32_t>(random());
    if (device.platform.product == Product15)
        device.adapter.features &= ~1u; // is for variants of other products
    return device;
}

// Always the same product of the generation, for tests that know its limits.
inline PLATFORM_STR UsualPlatformOf(RenderCoreFamily family)
{
    using enum ProductFamily;
    constexpr ProductFamily kProducts[] = {Product13, KRT, NEB, TUL}; // by family
    return Platform(family,
                    kProducts[static_cast<uint32_t>(family) - static_cast<uint32_t>(RenderCoreFamily::FamA)]);
}

// A chip that the generation has: DEVICE=300 takes another one for all tests.
inline Device DeviceOf(RenderCoreFamily family)
{
    static const uint32_t device = NumberFrom("DEVICE", 0);
    return device != 0 ? AnyDevice(family, device) : Device{UsualPlatformOf(family)};
}
inline PLATFORM_STR PlatformOf(RenderCoreFamily family) { return DeviceOf(family).platform; }
// What its client reports of it. Tests that choose a product know its limits, too.
inline _SOxaAdapterInfo AdapterOf(const PLATFORM_STR& platform)
{
    const Device device = DeviceOf(platform.renderCore);
    return device.platform.platformValue == platform.platformValue ? device.adapter : _SOxaAdapterInfo{};
}

// Bytes between 16-bit floats that stand beside larger ones.
inline uint32_t HalfSpacingOf(const PLATFORM_STR& platform)
{
    return platform.renderCore == RenderCoreFamily::FamC && platform.product != ProductFamily::TUL ? 4 : 2;
}

// Whether constants of Direct3D 12 lie at addresses of 64 bits.
inline bool HasWideAddresses(const PLATFORM_STR& platform)
{
    return platform.renderCore == RenderCoreFamily::FamC && platform.product == ProductFamily::NEB;
}

} // namespace OXA::TestTools
