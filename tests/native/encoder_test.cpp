#include "native/encoder.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                          RenderCoreFamily::FamC, RenderCoreFamily::FamD};

PLATFORM_STR Platform(RenderCoreFamily family)
{
    PLATFORM_STR platform{};
    platform.renderCore = family;
    return platform;
}

TEST(NativeEncoder, ExistsForEveryGenerationWithNativeCode)
{
    for (RenderCoreFamily family : kFamilies) {
        EXPECT_TRUE(CreateAlign1Encoder(Platform(family)));
        EXPECT_TRUE(CreateAlign16Encoder(Platform(family)));
    }
    EXPECT_FALSE(CreateAlign1Encoder(Platform(RenderCoreFamily::Next)));
    EXPECT_FALSE(CreateAlign16Encoder(Platform(static_cast<RenderCoreFamily>(8))));
}

} // namespace
} // namespace OXA
