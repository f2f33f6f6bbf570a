// Compiles vertex shaders and runs their kernels:
//
//     VertexCompile vertex(RenderCoreFamily::FamA);
//     vertex.shader->DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
//     vertex.shader->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
//     vertex.Add(ILOpcode::Move, {ILRegister::Output, 0}, {{ILRegister::Input, 0}});
//     ASSERT_EQ(vertex.Compile(), ErrorCode::Success);
//     vertex.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
//     const Vertices vertices = vertex.Run();
#pragma once

#include "driver/vertex_output.h"
#include "shader/vertex_compile_state.h"
#include "shared/kernel/rules.h"
#include "shared/program_compile.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {

class VertexCompile : public ProgramCompile
{
public:
    explicit VertexCompile(RenderCoreFamily family,
                           COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::OpenGL,
                           SHADER_VERSION_TYPE version = SHADER_VERSION_TYPE::V4)
        : ProgramCompile(family, client, version)
    {
    }
    ~VertexCompile() override { DeleteOutput(); }

    SVertexCompileState state;
    const SCompilerOutputVertexShader_FamA* output = nullptr; // what all generations have

    // Of two vertices a thread, on every generation: no other path converts attributes.
    void KeepOnVec4Path() { state.attributes[SVertexCompileState::kAttributes - 1].isConverted = true; }

    void Add(ILOpcode opcode, const SShaderDestinationRegisterToken& destination,
             const std::vector<SShaderSourceRegisterToken>& sources)
    {
        CShaderInstruction il;
        il.SetHeader(opcode);
        il.SetDestinationRegister(0, destination);
        for (uint32_t i = 0; i < sources.size(); ++i)
            il.SetSourceRegister(i, sources[i]);
        EXPECT_TRUE(Ok(shader->AddInstruction(il)));
    }
    ErrorCode Compile() { return Compile(OPTIMIZER_LEVEL::Default); }
    ErrorCode Compile(OPTIMIZER_LEVEL level) override
    {
        DeleteOutput();
        ErrorCode status;
        if (family <= RenderCoreFamily::FamB)
            status = shader->Compile(level, state, recordAB_);
        else if (family == RenderCoreFamily::FamC)
            status = shader->Compile(level, state, recordC_);
        else
            status = shader->Compile(level, state, recordD_);
        output = recordAB_ ? recordAB_ : recordC_ ? recordC_ : recordD_;
        return status;
    }

    bool IsCompiled() const override { return output; }
    std::span<const uint8_t> Kernel() const override
    {
        return {static_cast<const uint8_t*>(output->kernel), output->kernelBytes};
    }

    // As the client's driver does: the payload's place and the inputs that the kernel reads come from the
    // record, the constants from the program's declaration.
    Vertices Run()
    {
        constexpr uint32_t kScratch = 0x5400, kFirstHandle = 0x100;
        SharedUnits units;
        PutResources(units);
        units.PutScratch(kScratch, output->scratchBytes);
        const uint32_t count = !lacksObjects ? kMostVertices : IsScalar() ? kMostVertices - 3 : 1;
        NativeThread thread(Kernel(), static_cast<Family>(family), units.Target(),
                            LanesOf(count, IsScalar()));
        thread.halfSpacing = HalfSpacingOf(compiler->platform);
        const KernelsFor chip(KernelChip(compiler->platform, compiler->flags.workarounds));
        FillRegisters(thread);
        units.samplerStates = 0x3000;
        thread.SetRegister(0, std::array<uint32_t, 8>{kFirstHandle, count == 1 ? Noise() : kFirstHandle + 1,
                                                      0, *units.samplerStates, 0, kScratch, 0, 0});
        uint32_t reg = output->payloadStart;
        const auto set = [&](const Vec4& low, const Vec4& high) {
            thread.SetRegister(reg++, {low[0], low[1], low[2], low[3], high[0], high[1], high[2], high[3]});
        };
        PutConstants(set);
        for (const std::array<uint32_t, 8>& values : descriptors)
            thread.SetRegister(reg++, values);
        for (uint32_t i = 0; i < SCompilerOutputCommon::kInputs && !IsScalar(); ++i)
            if (output->common.declaredInputs >> i & 1)
                set(inputs[i][0], count == 1 ? NoiseRow() : inputs[i][1]);
        if (IsScalar())
            FillScalarVertices(thread, units, inputs, *output, reg, count);
        thread.Run();
        EXPECT_THAT(thread.notes, testing::IsEmpty());
        samples = std::move(units.samples);
        TakeBuffers(units);
        return Vertices(units, CountRows(*output), count);
    }
    // FamC and FamD may compile for eight vertices at a time.
    bool IsScalar() const
    {
        return family >= RenderCoreFamily::FamC &&
               static_cast<const SCompilerOutputVertexShader_FamC*>(output)->isScalar;
    }
    std::vector<ObjectOutputs> RunObjects() override
    {
        constexpr uint32_t kHeaderAndPosition = 2;
        const Vertices vertices = Run();
        std::vector<ObjectOutputs> objects;
        for (const std::vector<Vec4>& registers : vertices.registers) {
            if (registers.empty())
                break;
            ObjectOutputs& object = objects.emplace_back();
            for (uint32_t i = kHeaderAndPosition; i < registers.size(); ++i)
                object.push_back(std::bit_cast<std::array<uint32_t, 4>>(registers[i]));
        }
        return objects;
    }

private:
    void DeleteOutput()
    {
        output = nullptr;
        DeleteVertexOutput(recordAB_);
        DeleteVertexOutput(recordC_);
        DeleteVertexOutput(recordD_);
    }

    SCompilerOutputVertexShader_FamA* recordAB_ = nullptr;
    SCompilerOutputVertexShader_FamC* recordC_ = nullptr;
    SCompilerOutputVertexShader_FamD* recordD_ = nullptr;
};

} // namespace OXA::TestTools
