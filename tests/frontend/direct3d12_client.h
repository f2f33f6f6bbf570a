// A driver of Direct3D 12: a compiler, and the description of a pipeline that grows with the test's needs.
//
//     Direct3D12Client client(RenderCoreFamily::FamC);
//     client.Bind(D3D12RangeType::UnorderedAccessViews, SPipelineBinding::Kind::UnorderedAccessViews, 1, 1,
//     80); client.functions.compileComputeShader(client.compiler, program, client.Pipeline(), ...);
#pragma once

#include "direct3d10.h"
#include "shared/kernel/rules.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <deque>
#include <optional>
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
        chip_.emplace(KernelChip(Device{platform, adapter}));
        description.threadGroupMemory = kThreadGroupMemory;
        description.nullSurface = kNullSurface;
    }
    ~Direct3D12Client() { functions.deleteCompiler(&compiler); }
    Direct3D12Client(const Direct3D12Client&) = delete;

    SD3D12CompilerFunctions functions = {};
    CShaderCompiler* compiler = nullptr;
    SPipelineLayoutDesc description = {};

    std::optional<SHADER_TYPE> onlyStage; // which has its bindings; the tables of others are empty
    uint32_t signatureFlags = 0;
    std::vector<SD3D12StaticSampler> staticSamplers;

    // Ranges with resources need a place in the binding table, too.
    void AddTable(const std::vector<SD3D12DescriptorRange>& ranges, uint32_t visibility = 0)
    {
        const auto& kept = tables_.emplace_back(ranges);
        SD3D12RootParameter parameter = {
            .type = SD3D12RootParameter::Type::DescriptorTable, .table = {}, .visibility = visibility};
        parameter.table = {static_cast<uint32_t>(kept.size()), kept.data()};
        parameters_.push_back(parameter);
    }
    void AddBinding(const SPipelineBinding& binding) { bindings_.push_back(binding); }
    void AddValue(SD3D12RootParameter::Type type, const SD3D12RootParameter::Register& value,
                  uint32_t visibility = 0)
    {
        SD3D12RootParameter parameter = {.type = type, .table = {}, .visibility = visibility};
        parameter.value = value;
        parameters_.push_back(parameter);
    }
    // Registers of a space, from an entry of the binding table on. The driver's own binding begins in front
    // of them, where there are others.
    void Bind(D3D12RangeType type, SPipelineBinding::Kind kind, uint32_t firstRegister, uint32_t count,
              uint32_t entry, uint32_t space = 0)
    {
        AddTable({{type, count, firstRegister, space, 0}});
        const uint32_t passed = (firstRegister + 1) / 2;
        AddBinding({kind, passed + count, firstRegister - passed, space, entry - passed});
    }
    // All of space 0, from 0 on. The payload has where their states lie in memory.
    void BindSamplers(uint32_t count) { AddTable({{D3D12RangeType::Samplers, count, 0, 0, 0}}); }
    // By an address that the client puts into the payload.
    void BindAddress(SD3D12RootParameter::Type type, uint32_t reg) { AddValue(type, {reg, 0, 0}); }
    // Values that the client puts into the payload themselves, one register's behind the other's.
    void BindConstants(uint32_t reg, uint32_t count)
    {
        AddValue(SD3D12RootParameter::Type::Constants, {reg, 0, count});
    }
    void BindRenderTargets(uint32_t count, uint32_t entry)
    {
        AddBinding({SPipelineBinding::Kind::Base, count, 0, 0, entry});
    }
    const SPipelineLayoutDesc* Pipeline()
    {
        signature_ = {.parameterCount = static_cast<uint32_t>(parameters_.size()),
                      .parameters = parameters_.data(),
                      .staticSamplerCount = static_cast<uint32_t>(staticSamplers.size()),
                      .staticSamplers = staticSamplers.data(),
                      .flags = signatureFlags};
        description.rootSignature = &signature_;
        for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
            if (static_cast<SHADER_TYPE>(stage) == onlyStage.value_or(static_cast<SHADER_TYPE>(stage)))
                description.bindingTables[description.tables[stage]] = {
                    static_cast<uint32_t>(bindings_.size()), bindings_.data()};
        return &description;
    }

private:
    std::deque<std::vector<SD3D12DescriptorRange>> tables_;
    std::vector<SD3D12RootParameter> parameters_;
    std::vector<SPipelineBinding> bindings_;
    SD3D12RootSignature signature_ = {};
    std::optional<KernelsFor> chip_;
};

} // namespace OXA::TestTools
