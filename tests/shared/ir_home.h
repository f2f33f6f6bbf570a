// A place for the IR instructions of a test.
#pragma once

#include "ir/home.h"
#include "support/object_pool.h"

namespace OXA::TestTools {

struct IRHome
{
    explicit IRHome(RenderCoreFamily family = RenderCoreFamily::FamC) : platform{{}, {}, family, 0, 0, 0, 0}
    {
    }
    operator const SIRHome&() const { return home; }

    CObjectAllocator pool;
    PLATFORM_STR platform;
    SHardwareFlags hardware;
    SIRHome home{pool, platform, hardware};
};

} // namespace OXA::TestTools
