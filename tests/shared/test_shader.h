// A shader object of any stage, without what the stages add, and a compiler object for it.
#pragma once

#include "device/compiler.h"
#include "shader/shader.h"

namespace OXA::TestTools {

struct TestShaderSetup
{
    SHADER_TYPE stage = SHADER_TYPE::Vertex;
    SHADER_VERSION_TYPE version = SHADER_VERSION_TYPE::V4;
    COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::Direct3D10;
    RenderCoreFamily family = RenderCoreFamily::FamA;
    SShaderInputDescriptor bindings = {};
};

class TestShader : public CShader
{
public:
    static constexpr uint32_t kRegisters = 34;

    static RefPtr<TestShader> Create(const TestShaderSetup& setup = {})
    {
        const RefPtr<CShaderCompiler> compiler = CreateCompiler(setup);
        return compiler ? Initialized(MakeRef<TestShader>(setup, compiler)) : nullptr;
    }
    TestShader(const TestShaderSetup& setup, const RefPtr<CShaderCompiler>& compiler)
        : CShader(setup.stage, setup.version, compiler.Get(), setup.bindings), owner_(compiler)
    {
    }
    static RefPtr<CShaderCompiler> CreateCompiler(const TestShaderSetup& setup)
    {
        PLATFORM_STR platform = {};
        platform.renderCore = setup.family;
        const RefPtr<CShaderCompiler> compiler = MakeRef<CShaderCompiler>(setup.client, platform);
        if (compiler)
            compiler->hardware.unrollBudget = 49152; // as on most chips
        return compiler;
    }

    ErrorCode Initialize() override
    {
        const ErrorCode status = CShader::Initialize();
        return Ok(status) ? program->CreateStageDeclarations(kRegisters, kRegisters) : status;
    }

    SHardwareFlags& Hardware() { return owner_->flags; }

private:
    RefPtr<CShaderCompiler> owner_;
};

} // namespace OXA::TestTools
