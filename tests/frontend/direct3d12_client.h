// A driver of Direct3D 12: a compiler, and the description of a pipeline that grows with the test's needs.
//
//     Direct3D12Client client(RenderCoreFamily::FamC);
//     client.Bind(D3D12RangeType::UnorderedAccessViews, SPipelineBinding::Kind::UnorderedAccessViews, 1, 1,
//     80); client.functions.compileComputeShader(client.compiler, program, client.Pipeline(), ...);
#pragma once

#include "direct3d10.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <deque>
#include <vector>

namespace OXA::TestTools {

class Direct3D12Client
{
public:
    static constexpr uint32_t kNullSurface = 100, kThreadGroupMemory = 254;

    explicit Direct3D12Client(RenderCoreFamily family) : Direct3D12Client(PlatformOf(family)) {}
    explicit Direct3D12Client(const PLATFORM_STR& platform)
    {
        SOpenCompilerArgs arguments = {};
        arguments.renderCore = platform.renderCore;
        arguments.functions = &functions;
        OpenCompiler12(&arguments);
        const _SOxaAdapterInfo adapter = AdapterOf(platform);
        EXPECT_TRUE(functions.createCompiler(&platform, nullptr, &adapter, &compiler));
        description.threadGroupMemory = kThreadGroupMemory;
        description.nullSurface = kNullSurface;
    }
    ~Direct3D12Client() { functions.deleteCompiler(&compiler); }
    Direct3D12Client(const Direct3D12Client&) = delete;

    SD3D12CompilerFunctions functions = {};
    CShaderCompiler* compiler = nullptr;
    SPipelineLayoutDesc description = {};

    // Registers of a space, from an entry of the binding table on. The driver's own binding begins in front
    // of them, where there are others.
    void Bind(D3D12RangeType type, SPipelineBinding::Kind kind, uint32_t firstRegister, uint32_t count,
              uint32_t entry, uint32_t space = 0)
    {
        ranges_.push_back({type, count, firstRegister, space, 0});
        SD3D12RootParameter parameter = {
            .type = SD3D12RootParameter::Type::DescriptorTable, .table = {}, .visibility = 0};
        parameter.table = {1, &ranges_.back()};
        parameters_.push_back(parameter);
        const uint32_t passed = (firstRegister + 1) / 2;
        bindings_.push_back({kind, passed + count, firstRegister - passed, space, entry - passed});
    }
    // All of space 0, from 0 on. The payload has where their states lie in memory.
    void BindSamplers(uint32_t count)
    {
        ranges_.push_back({D3D12RangeType::Samplers, count, 0, 0, 0});
        SD3D12RootParameter parameter = {
            .type = SD3D12RootParameter::Type::DescriptorTable, .table = {}, .visibility = 0};
        parameter.table = {1, &ranges_.back()};
        parameters_.push_back(parameter);
    }
    // By an address that the client puts into the payload.
    void BindAddress(SD3D12RootParameter::Type type, uint32_t reg)
    {
        SD3D12RootParameter parameter = {.type = type, .table = {}, .visibility = 0};
        parameter.value = {reg, 0, 0};
        parameters_.push_back(parameter);
    }
    // Values that the client puts into the payload themselves, one register's behind the other's.
    void BindConstants(uint32_t reg, uint32_t count)
    {
        SD3D12RootParameter parameter = {
            .type = SD3D12RootParameter::Type::Constants, .table = {}, .visibility = 0};
        parameter.value = {reg, 0, count};
        parameters_.push_back(parameter);
    }
    void BindRenderTargets(uint32_t count, uint32_t entry)
    {
        bindings_.push_back({SPipelineBinding::Kind::Base, count, 0, 0, entry});
    }
    const SPipelineLayoutDesc* Pipeline()
    {
        signature_ = {.parameterCount = static_cast<uint32_t>(parameters_.size()),
                      .parameters = parameters_.data(),
                      .staticSamplerCount = 0,
                      .staticSamplers = nullptr,
                      .flags = 0};
        description.rootSignature = &signature_;
        for (auto& table : description.bindingTables)
            table = {static_cast<uint32_t>(bindings_.size()), bindings_.data()};
        return &description;
    }

private:
    std::deque<SD3D12DescriptorRange> ranges_;
    std::vector<SD3D12RootParameter> parameters_;
    std::vector<SPipelineBinding> bindings_;
    SD3D12RootSignature signature_ = {};
};

} // namespace OXA::TestTools
