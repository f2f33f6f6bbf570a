// One product of each GPU generation.
#pragma once

#include "client_types.h"

namespace OXA::TestTools {

inline PLATFORM_STR PlatformOf(RenderCoreFamily family)
{
    using enum ProductFamily;
    constexpr ProductFamily kProducts[] = {Product13, KRT, NEB, TUL}; // by family
    PLATFORM_STR platform = {};
    platform.renderCore = family;
    platform.product =
        kProducts[static_cast<uint32_t>(family) - static_cast<uint32_t>(RenderCoreFamily::FamA)];
    return platform;
}

} // namespace OXA::TestTools
