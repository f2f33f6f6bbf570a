// What a client driver creates once for its device: all that stays the same from one compile to the next.
#pragma once

#include "compiler/hardware_info.h"
#include "support/ref_ptr.h"

namespace OXA {

class CShaderCompiler : public RefCounted
{
public:
    CShaderCompiler(COMPILER_CLIENT_TYPE client, const PLATFORM_STR& platform)
        : client(client), platform(platform)
    {
    }

    const COMPILER_CLIENT_TYPE client;
    const PLATFORM_STR platform;
    SHardwareFlags flags;
    SHardwareInfo hardware;
};

} // namespace OXA
