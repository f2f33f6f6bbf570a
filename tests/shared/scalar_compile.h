// Compiles a vertex shader on the scalar path for any width, in a stage without anything of its own: inputs
// arrive one component a register, and outputs go to shared memory. So the path can be tested on programs,
// apart from what each stage puts around them. A program may use the first bytes of shared memory itself.
#pragma once

#include "shared/program_compile.h"

namespace OXA::TestTools {

class ScalarCompile : public ProgramCompile
{
public:
    // 8, 16 or 32 channels.
    ScalarCompile(RenderCoreFamily family, COMPILER_CLIENT_TYPE client, uint32_t channels,
                  SHADER_VERSION_TYPE version = SHADER_VERSION_TYPE::V4);
    ~ScalarCompile() override;

    ErrorCode Compile(OPTIMIZER_LEVEL level) override;
    bool IsCompiled() const override { return driver_.Get(); }
    std::span<const uint8_t> Kernel() const override { return kernel_; }
    std::vector<ObjectOutputs> RunObjects() override;

    const uint32_t channels;
    static constexpr uint32_t kGroupMemory = 254; // in the binding table
    static constexpr uint32_t kGroupBytes = 1024; // for the program

private:
    class Shader;
    class Driver;
    class Stage;
    RefPtr<Driver> driver_;
    std::vector<uint8_t> kernel_;
};

} // namespace OXA::TestTools
