// A place for the IR instructions of a test.
#pragma once

#include "ir/home.h"
#include "shared/platform.h"
#include "support/object_pool.h"

namespace OXA::TestTools {

struct IRHome
{
    explicit IRHome(RenderCoreFamily family = RenderCoreFamily::FamC) : platform{{}, {}, family, 0, 0, 0, 0}
    {
    }
    // With all that the chip's faults ask of the code.
    explicit IRHome(const Device& device) : platform(device.platform)
    {
        hardware.adapterFeatures = device.adapter.features;
        SetProductWorkarounds(platform, hardware.adapterFeatures, hardware.workarounds);
    }
    operator const SIRHome&() const { return home; }

    CObjectAllocator pool;
    PLATFORM_STR platform;
    SHardwareFlags hardware;
    SIRHome home{pool, platform, hardware};
};

} // namespace OXA::TestTools
