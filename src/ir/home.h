// Where the IR instructions of a compile live.
#pragma once

#include "client_types.h"
#include "device/hardware_info.h"

namespace OXA {

class CObjectAllocator;

// One per compile, owned by the IR program; every instruction refers to it, so it outlives them all.
struct SIRHome
{
    CObjectAllocator& pool;
    const PLATFORM_STR& platform;
    const SHardwareFlags& hardware;
    const Generation generation = GenerationOf(platform);
};

} // namespace OXA
