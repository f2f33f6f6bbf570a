// Platforms for tests of the native layer.
#pragma once

#include "client_types.h"

namespace OXA::TestTools {

// Tests loop over kFamilies to cover each listed core family, and Platform value-initializes the
// whole structure before setting product and core, leaving nothing indeterminate.
inline constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                                 RenderCoreFamily::FamC, RenderCoreFamily::FamD};

inline PLATFORM_STR Platform(RenderCoreFamily family, ProductFamily product = ProductFamily::KRT)
{
    PLATFORM_STR platform{};
    platform.product = product;
    platform.renderCore = family;
    return platform;
}

} // namespace OXA::TestTools
