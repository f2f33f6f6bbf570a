// A driver of OpenGL, as far as vertex shaders need one. It knows the library only by what it exports, and
// runs kernels as the compile's record says:
//
//     VertexClient client(RenderCoreFamily::FamA);
//     client.program->DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
//     client.program->DeclareOutput(0, SHADER_USAGE::Position, 0, SHADER_MASK::XYZW);
//     client.Write("Move o0 = v0");
//     ASSERT_TRUE(client.Compile());
//     client.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
//     const Vertices vertices = client.Run();
#pragma once

#include "frontend/gathered_constants.h"
#include "frontend/opengl_client.h"
#include "frontend/record_checks.h"

#include <map>
#include <vector>

namespace OXA::TestTools {

struct VertexStage
{
    using InputState = SCompilerInputStateVertexShaderOpenGL;
    using Builder = CVertexShaderIfc;
    using Output = SVertexOutputOpenGL<SCompilerOutputVertexShader_FamA>;
    using Records =
        std::tuple<SCompilerOutputVertexShaderOpenGL_FamA*, SCompilerOutputVertexShaderOpenGL_FamC*,
                   SCompilerOutputVertexShaderOpenGL_FamD*>;
    static int Create(Builder* program, void* compiler, void*& shader)
    {
        return CreateVertexShaderOpenGL(program, nullptr, compiler, shader);
    }
    static void Delete(void*& shader) { DeleteVertexShaderOpenGL(shader); }
    static int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, auto*& record)
    {
        return CompileVertexShaderOpenGL(shader, level, state, record);
    }
    static void DeleteRecord(auto*& record) { DeleteCompilerOutputVertexShaderOpenGL(record); }
};

class VertexClient : public OpenGLClient<VertexStage>
{
public:
    using OpenGLClient::OpenGLClient;

    bool Compile(const InputState* state = nullptr, OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default)
    {
        driverConstants_.clear();
        return OpenGLClient::Compile(state, level);
    }

    // Of the next run. What is missing is 0.
    std::map<uint32_t, std::array<Vec4, 2>> inputs; // of the two vertices
    uint32_t vertices = kMostVertices;              // that the thread has
    std::map<uint32_t, Vec4> constants;
    std::map<uint32_t, std::vector<Vec4>> buffers;
    std::map<unsigned, Surface> surfaces; // by their places in the binding table: kernels may write them
    // At a place that the record names.
    void SetDriverConstants(uint32_t offset, const std::vector<Vec4>& values)
    {
        ASSERT_LE(offset + values.size() * sizeof(Vec4), output->driverConstantBytes);
        driverConstants_.resize(output->driverConstantBytes / sizeof(Vec4));
        std::ranges::copy(values, driverConstants_.begin() + offset / sizeof(Vec4));
    }

    Vertices Run()
    {
        const SCompilerOutputVertexShader_FamA& core = *output->core;
        SharedUnits units;
        units.surfaces = surfaces;
        NativeThread thread({static_cast<const uint8_t*>(core.kernel), core.kernelBytes},
                            static_cast<Family>(family), units.Target(), LanesOf(vertices, IsScalar()));
        FillRegisters(thread);
        constexpr uint32_t kScratch = 0x5400, kFirstHandle = 0x100;
        units.PutScratch(kScratch, core.scratchBytes);
        thread.SetRegister(
            0, StageHeader(kFirstHandle, vertices == 1 ? Noise() : kFirstHandle + 1, 0, kScratch));
        std::vector<Vec4> payload = driverConstants_;
        payload.resize(output->driverConstantBytes / sizeof(Vec4));
        const std::vector<Vec4> registers = ConstantRegistersOf(*output, constants, buffers);
        payload.insert(payload.end(), registers.begin(), registers.end());
        EXPECT_EQ(payload.size() * sizeof(Vec4), output->driverConstantBytes + output->constantRegisterBytes);
        const bool isScalar = IsScalar();
        const uint32_t firstInput = core.payloadStart + static_cast<uint32_t>(payload.size()) / 2;
        for (uint32_t i = 0; i < SCompilerOutputCommon::kInputs && !isScalar; ++i)
            if (core.common.declaredInputs >> i & 1) {
                payload.insert(payload.end(), inputs[i].begin(), inputs[i].end());
                if (vertices == 1)
                    payload.back() = NoiseRow();
            }
        if (isScalar)
            FillScalarVertices(thread, units, inputs, core, firstInput, vertices);
        for (uint32_t i = 0; i < payload.size(); ++i)
            thread.SetFloats(core.payloadStart + i / 2, PairAt(payload, i & ~1u));
        thread.Run();
        surfaces = units.surfaces;
        EXPECT_THAT(thread.notes, testing::IsEmpty());
        ExpectBindingsOf(core, units, family);
        ExpectSizesOf(core, units, isScalar);
        return Vertices(units, CountRows(core), vertices);
    }
    // FamC and FamD may compile for eight vertices at a time.
    bool IsScalar() const
    {
        return family >= RenderCoreFamily::FamC &&
               static_cast<const SCompilerOutputVertexShader_FamC*>(output->core)->isScalar;
    }

private:
    static std::span<const float> PairAt(const std::vector<Vec4>& payload, uint32_t i)
    {
        return {payload[i].data(), 8};
    }

    std::vector<Vec4> driverConstants_;
};

} // namespace OXA::TestTools
