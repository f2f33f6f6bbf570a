// GPU generations, and products of each.
#pragma once

#include "client_types.h"
#include "shared/environment.h"

#include <random>
#include <vector>

namespace OXA::TestTools {

inline constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                                 RenderCoreFamily::FamC, RenderCoreFamily::FamD};

// All that the compiler knows.
inline constexpr ProductFamily kProducts[] = {
    ProductFamily::Product13, ProductFamily::KRT, ProductFamily::Product15, ProductFamily::NEB,
    ProductFamily::TUL,       ProductFamily::OSK, ProductFamily::Product19, ProductFamily::LIM};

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

// One chip for each way in which the compiler treats products and revisions of the generation.
const std::vector<PLATFORM_STR>& SortsOfChips(RenderCoreFamily family);

// Any that the generation has, chosen by a number: its sort and what its adapter reports.
Device AnyDevice(RenderCoreFamily family, uint32_t number);

// Always the same product of the generation, for tests that know its limits.
inline PLATFORM_STR UsualPlatformOf(RenderCoreFamily family)
{
    using enum ProductFamily;
    constexpr ProductFamily kUsual[] = {Product13, KRT, NEB, TUL}; // by family
    return Platform(family,
                    kUsual[static_cast<uint32_t>(family) - static_cast<uint32_t>(RenderCoreFamily::FamA)]);
}

// Random programs take other chips in turn. 0 is the usual one.
inline uint32_t deviceInTurn = 0;
inline void TakeDeviceFor(uint32_t program) { deviceInTurn = program * 0x9E3779B1u >> 16; }

// The chip that tests run on: DEVICE=300 takes another one for all of them.
inline Device DeviceOf(RenderCoreFamily family)
{
    static const uint32_t asked = NumberFrom("DEVICE", 0);
    const uint32_t device = asked != 0 ? asked : deviceInTurn;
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
