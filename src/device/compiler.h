// What a client driver creates once for its device: all that stays the same from one compile to the next.
#pragma once

#include "device/hardware_info.h"
#include "support/arrays.h"
#include "support/ref_ptr.h"
#include "support/system.h"

namespace OXA {

class CShader;

// The first of two pixel shaders that hand values to each other waits for the second one.
struct SFirstPixelShader
{
    SystemLock lock;
    uint32_t name = 0;        // by which the second one asks for it
    Array<uint32_t> bytecode; // empty when there is none
};

class CShaderCompiler : public RefCounted
{
public:
    // Direct3D 12 has no layout: it describes the bindings of each pipeline. Empty without memory, for
    // hardware that the library doesn't know, and for a layout whose ranges don't hold what they should.
    static RefPtr<CShaderCompiler> Create(COMPILER_CLIENT_TYPE client, const PLATFORM_STR& platform,
                                          const _SOxaAdapterInfo& adapter, const SBindingTableLayout* layout);
    CShaderCompiler(COMPILER_CLIENT_TYPE client, const PLATFORM_STR& platform)
        : client(client), platform(platform)
    {
    }

    const COMPILER_CLIENT_TYPE client;
    const PLATFORM_STR platform;
    bool hasLayout = false;
    SBindingTableLayout layout = {};
    SHardwareFlags flags;
    SHardwareInfo hardware;
    SFirstPixelShader firstPixelShader; // all else stays as it was created

    // Whether clients compile a shader several times. Others hand over its program each time anew.
    bool KeepsShaders() const { return client == COMPILER_CLIENT_TYPE::OpenCL; }

    // preparation.cpp: brings the shader's program into the form that its stage translates. Once is enough:
    // further calls do nothing. The caller holds the shader's lock.
    ErrorCode PrepareShader(CShader& shader) const;
};

} // namespace OXA
