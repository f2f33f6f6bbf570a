// A driver of OpenGL, as far as compute shaders need one. It knows the library only by what it exports, and
// runs the threads of each group as the compile's record says:
//
//     ComputeClient client(RenderCoreFamily::FamA, {64, 1, 1});
//     client.DeclareInput(0, SHADER_USAGE::ThreadID);
//     client.program->DeclareUAVRaw(0, false);
//     client.Write("StoreRaw u0.x = v0.x, v0.x");
//     ASSERT_TRUE(client.Compile());
//     client.Buffer(0) = Surface::Zeros(1024);
//     client.Run({4, 1, 1});
//     EXPECT_EQ(client.Buffer(0).Dword(7), 28u);
#pragma once

#include "frontend/compute_threads.h"
#include "frontend/opengl_client.h"

#include <cstring>

namespace OXA::TestTools {

// What OpenGLClient gets as its template argument to work with compute shaders: the types of this
// stage, and static functions that pass their arguments on to the library's exports.
struct ComputeStage
{
    using InputState = SCompilerInputStateComputeShaderOpenGL;
    using Builder = CComputeShaderIfc;
    using Output = SComputeOutputOpenGL<SCompilerOutputComputeShader_FamA>;
    using Records =
        std::tuple<SCompilerOutputComputeShaderOpenGL_FamA*, SCompilerOutputComputeShaderOpenGL_FamC*,
                   SCompilerOutputComputeShaderOpenGL_FamD*>;
    static int Create(Builder* program, void* compiler, void*& shader)
    {
        return CreateComputeShaderOpenGL(program, nullptr, compiler, shader);
    }
    static void Delete(void*& shader) { DeleteComputeShaderOpenGL(shader); }
    // A template over the type of the record, so that one function serves the different families.
    // The pointer goes by reference because the library sets it.
    static int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, auto*& record)
    {
        return CompileComputeShaderOpenGL(shader, level, state, record);
    }
    static void DeleteRecord(auto*& record) { DeleteCompilerOutputComputeShaderOpenGL(record); }
};

class ComputeClient : public OpenGLClient<ComputeStage>
{
public:
    using Size = std::array<uint32_t, 3>;
    // Places in the binding table. Those of the UAVs go from 64 to 71, so 70 is also what
    // Buffer(6) names; SharedRegisters fills it with the group counts if the record wants them in
    // a buffer.
    static constexpr unsigned kFirstUAV = 64, kGroupCountBuffer = 70;

    ComputeClient(RenderCoreFamily family, const Size& groupSize, uint16_t revision = 0)
        : ComputeClient(PlatformOf(family), groupSize, revision)
    {
    }
    // The platform is a copy, and the comma sets its revision before the base class gets it.
    ComputeClient(PLATFORM_STR platform, const Size& groupSize, uint16_t revision)
        : OpenGLClient((platform.revision = revision, platform), PlainLayout([](SStageBindingLayout& stage) {
                           stage.firstUAV = kFirstUAV;
                           stage.lastUAV = kFirstUAV + 7;
                           // The same place where RunThreadGroup puts the zeroed shared memory;
                           // kernel and simulation must agree on it.
                           stage.threadGroupMemory = kSharedMemory;
                       }))
    {
        program->DeclareThreadGroupSize(groupSize[0], groupSize[1], groupSize[2]);
    }

    void DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK mask = SHADER_MASK::X)
    {
        program->DeclareInput(reg, usage, mask);
    }
    // Reads the record, so a compile must have gone before. A simdWidth of 0, 1 or 2 gives 8, 16
    // or 32 lanes.
    unsigned Width() const { return 8u << output->core->simdWidth; }

    // By register number. Those that a kernel reads but the test didn't set are added with their
    // default value by SharedRegisters.
    std::map<uint32_t, Vec4> constants;
    bool mayCopyUndefined = false; // in lanes that a branch leaves out
    // Stays between groups and runs, so later groups see what earlier ones wrote.
    SharedUnits units;
    Surface& Buffer(unsigned uav) { return units.surfaces[kFirstUAV + uav]; }

    // From the first group on, where others went before.
    void Run(const Size& groups, const Size& first = {})
    {
        // Groups run one after another, x fastest. The start only shifts their numbers: Run({2, 1,
        // 1}, {4, 0, 0}) runs groups 4 and 5, and the program is still told a count of 2.
        for (uint32_t z = 0; z < groups[2]; ++z)
            for (uint32_t y = 0; y < groups[1]; ++y)
                for (uint32_t x = 0; x < groups[0]; ++x)
                    RunGroup({first[0] + x, first[1] + y, first[2] + z}, groups);
    }

    void RunGroup(const Size& group, const Size& groups)
    {
        // SharedRegisters may also put a surface into the units, which is done before the threads
        // start, as arguments are evaluated first. The 0 says that no pipeline has prepared
        // registers.
        RunThreadGroup(PlatformOf(family), *output->core, SharedRegisters(groups), group, units, 0,
                       mayCopyUndefined);
    }

private:
    // The driver's constants, and those of the program.
    std::vector<uint8_t> SharedRegisters(const Size& groups)
    {
        // Offsets in the record are bytes, the values dwords: an offset of 16 means values[4].
        // What nobody fills stays 0.
        std::vector<uint32_t> values(output->driverConstantBytes / sizeof(uint32_t));
        if (output->driverConstants[0] != kNoDriverConstants)
            std::ranges::copy(groups, values.begin() + output->driverConstants[0] / sizeof(uint32_t));
        if (output->driverConstants[1] != kNoDriverConstants) {
            // Here the kernel gets the place of a buffer instead of the counts, and reads them
            // from there.
            values[output->driverConstants[1] / sizeof(uint32_t)] = kGroupCountBuffer;
            units.surfaces[kGroupCountBuffer] =
                Surface::Buffer({groups[0], groups[1], groups[2], 0, 0, 0, 0, 0});
        }
        // Bit n stands for the registers 2n and 2n + 1. Pairs that are left out take no room:
        // 0b101 appends registers 0, 1, 4 and 5 directly behind the driver's constants.
        // RunThreadGroup checks the total size against the record.
        for (uint32_t pair = 0; pair < 32; ++pair)
            for (uint32_t i = 0; i < 2 && (output->constantRegisterPairs >> pair & 1); ++i)
                for (const float value : constants[2 * pair + i])
                    values.push_back(std::bit_cast<uint32_t>(value));
        std::vector<uint8_t> bytes(values.size() * sizeof(uint32_t));
        std::ranges::copy(std::as_bytes(std::span(values)), reinterpret_cast<std::byte*>(bytes.data()));
        return bytes;
    }
};

} // namespace OXA::TestTools
