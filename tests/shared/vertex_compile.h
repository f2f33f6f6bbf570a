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

#include "device/compiler.h"
#include "driver/vertex_output.h"
#include "shader/vertex_compile_state.h"
#include "shader/vertex_shader.h"
#include "shared/platform.h"
#include "shared/vertices.h"

#include <gmock/gmock.h>

#include <bit>
#include <cstring>
#include <map>

namespace OXA::TestTools {

class VertexCompile
{
public:
    explicit VertexCompile(RenderCoreFamily family,
                           COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::OpenGL,
                           SHADER_VERSION_TYPE version = SHADER_VERSION_TYPE::V4)
        : family(family)
    {
        const PLATFORM_STR platform = PlatformOf(family);
        compiler = MakeRef<CShaderCompiler>(client, platform);
        EXPECT_TRUE(Ok(DescribeHardware(platform, {}, compiler->flags, compiler->hardware)));
        shader = CVertexShader::Create(compiler.Get(), {}, version);
    }
    ~VertexCompile() { DeleteOutput(); }

    const RenderCoreFamily family;
    RefPtr<CShaderCompiler> compiler;
    RefPtr<CVertexShader> shader;
    SVertexCompileState state;
    const SCompilerOutputVertexShader_FamA* output = nullptr; // what all generations have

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
    ErrorCode Compile(OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default)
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

    std::span<const uint8_t> Kernel() const
    {
        return {static_cast<const uint8_t*>(output->kernel), output->kernelBytes};
    }

    // Of the next run. What a vertex misses here is 0.
    std::map<uint32_t, std::array<Vec4, 2>> inputs; // of the two vertices
    std::map<uint32_t, Vec4> constants;
    std::map<uint32_t, std::vector<Vec4>> buffers; // by their place in the binding table

    // As the client's driver does: the payload's place and the inputs that the kernel reads come from the
    // record, the constants from the program's declaration.
    Vertices Run()
    {
        constexpr uint32_t kScratch = 0x5400;
        SharedUnits units;
        for (const auto& [binding, values] : buffers) {
            std::vector<uint8_t>& bytes = units.surfaces[binding].bytes;
            bytes.resize(16 * values.size());
            std::memcpy(bytes.data(), values.data(), bytes.size());
        }
        units.memory[kScratch].resize(output->scratchBytes);
        NativeThread thread(Kernel(), static_cast<Family>(family), units.Target());
        FillRegisters(thread);
        thread.SetRegister(0, std::array<uint32_t, 8>{1, 2, 0, 0, 0, kScratch, 0, 0});
        uint32_t reg = output->payloadStart;
        const auto set = [&](const Vec4& low, const Vec4& high) {
            thread.SetRegister(reg++, {low[0], low[1], low[2], low[3], high[0], high[1], high[2], high[3]});
        };
        const CShaderFiniteDecl& declared = *shader->program->constantRegisters;
        for (uint32_t i = 0; declared.GetCount() != 0 && i <= declared.GetMaxNumber(); i += 2)
            if (declared.IsDeclared(i) || declared.IsDeclared(i + 1))
                set(constants[i], constants[i + 1]);
        // Those that the compiler asked for.
        const SPromotedConstants& promoted = shader->program->promotedConstants;
        if (promoted.count != 0) {
            const uint32_t* values = &shader->program->immediateConstants[promoted.firstImmediate];
            const auto sent = [&](uint32_t i) {
                return i < promoted.count ? std::bit_cast<float>(values[i]) : 0.0f;
            };
            set({sent(0), sent(1), sent(2), sent(3)}, {sent(4), sent(5), sent(6), sent(7)});
        }
        for (uint32_t i = 0; i < SCompilerOutputCommon::kInputs; ++i)
            if (output->common.declaredInputs >> i & 1)
                set(inputs[i][0], inputs[i][1]);
        thread.Run();
        EXPECT_THAT(thread.notes, testing::IsEmpty());
        return Vertices(units);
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
