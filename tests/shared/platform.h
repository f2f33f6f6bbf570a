// GPU generations, and products of each.
#pragma once

#include "client_types.h"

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

// A product that the generation has.
inline PLATFORM_STR PlatformOf(RenderCoreFamily family)
{
    using enum ProductFamily;
    constexpr ProductFamily kProducts[] = {Product13, KRT, NEB, TUL}; // by family
    return Platform(family,
                    kProducts[static_cast<uint32_t>(family) - static_cast<uint32_t>(RenderCoreFamily::FamA)]);
}

} // namespace OXA::TestTools
