// What tests of whole programs ask of a compile, whichever path the program takes. A test writes the program
// into the shader, compiles it, and runs the kernel on objects (vertices here, whatever the stage calls
// them):
//
//     compile.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
//     const std::vector<ObjectOutputs> objects = compile.RunObjects();
#pragma once

#include "device/compiler.h"
#include "shader/vertex_shader.h"
#include "shared/platform.h"
#include "shared/vertices.h"

#include <map>
#include <span>

namespace OXA::TestTools {

// The registers that the program writes, in the order of their numbers.
using ObjectOutputs = std::vector<std::array<uint32_t, 4>>;

class ProgramCompile
{
public:
    ProgramCompile(RenderCoreFamily family, COMPILER_CLIENT_TYPE client, SHADER_VERSION_TYPE version)
        : family(family)
    {
        const PLATFORM_STR platform = PlatformOf(family);
        compiler = MakeRef<CShaderCompiler>(client, platform);
        EXPECT_TRUE(Ok(DescribeHardware(platform, {}, compiler->flags, compiler->hardware)));
        shader = CVertexShader::Create(compiler.Get(), {}, version);
    }
    virtual ~ProgramCompile() = default;
    // Before anything is compiled.
    void UseDevice(const Device& device)
    {
        compiler = MakeRef<CShaderCompiler>(compiler->client, device.platform);
        EXPECT_TRUE(
            Ok(DescribeHardware(device.platform, device.adapter, compiler->flags, compiler->hardware)));
        shader->compiler = compiler.Get();
    }

    const RenderCoreFamily family;
    RefPtr<CShaderCompiler> compiler;
    RefPtr<CVertexShader> shader;

    // Of the next run. What an object misses here is 0.
    std::map<uint32_t, std::array<Vec4, 2>> inputs; // of objects with even and odd numbers
    std::map<uint32_t, Vec4> constants;
    std::map<uint32_t, std::vector<Vec4>> buffers; // by their place in the binding table
    std::map<uint32_t, Texture> textures;          // likewise
    std::map<uint32_t, Surface> surfaces;          // likewise, those that the program changes
    // Buffers by their addresses, and the payload's registers in which a pipeline hands these over.
    std::map<uint64_t, std::vector<uint8_t>> memory;
    std::vector<std::array<uint32_t, 8>> descriptors;
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> counters; // of the stages: by handle and offset

    bool lacksObjects = false; // the last ones of the thread, which then bring noise

    std::vector<SampleRequest> samples; // that the last run asked for

    virtual ErrorCode Compile(OPTIMIZER_LEVEL level) = 0;
    virtual bool IsCompiled() const = 0;
    virtual std::span<const uint8_t> Kernel() const = 0;
    virtual std::vector<ObjectOutputs> RunObjects() = 0;

protected:
    void PutResources(SharedUnits& units) const
    {
        units.textures.insert(textures.begin(), textures.end());
        for (const auto& [binding, values] : buffers) {
            std::vector<uint8_t>& bytes = units.surfaces[binding].bytes;
            const std::span<const std::byte> source = std::as_bytes(std::span(values));
            bytes.resize(source.size());
            std::ranges::transform(source, bytes.begin(), std::to_integer<uint8_t>);
        }
        for (const auto& [binding, surface] : surfaces)
            units.surfaces[binding] = surface;
        units.memory.insert(memory.begin(), memory.end());
        units.counters = counters;
    }
    void TakeBuffers(const SharedUnits& units)
    {
        for (auto& [binding, surface] : surfaces)
            surface = units.surfaces.at(binding);
        for (auto& [address, bytes] : memory)
            bytes = units.memory.at(address);
        counters = units.counters;
    }
    // As the program's declaration has them, two a register.
    template <class Set>
    void PutConstants(const Set& set)
    {
        const CShaderFiniteDecl& declared = *shader->program->constantRegisters;
        for (uint32_t i = 0; declared.GetCount() != 0 && i <= declared.GetMaxNumber(); i += 2)
            if (declared.IsDeclared(i) || declared.IsDeclared(i + 1))
                set(ConstantAt(i), ConstantAt(i + 1));
        // Those that the compiler asked for.
        const SPromotedConstants& promoted = shader->program->promotedConstants;
        if (promoted.count == 0)
            return;
        const uint32_t* values = &shader->program->immediateConstants[promoted.firstImmediate];
        const auto sent = [&](uint32_t i) {
            return std::bit_cast<float>(i < promoted.count ? values[i] : Noise());
        };
        set({sent(0), sent(1), sent(2), sent(3)}, {sent(4), sent(5), sent(6), sent(7)});
    }

private:
    // Some come from buffers.
    Vec4 ConstantAt(uint32_t reg)
    {
        if (!shader->program->constantRegisters->IsDeclared(reg))
            return NoiseRow();
        const SPushedRegister pushed = shader->program->pushedConstants.Registers().Get(reg);
        Vec4 value = constants[reg];
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (const SBufferComponent& source = pushed.source[c]; pushed.run[c] != 0)
                value[c] = buffers.at(shader->bindings.layout.firstConstantBuffer + source.buffer)
                               .at(source.row)[source.component];
        return value;
    }
};

} // namespace OXA::TestTools
