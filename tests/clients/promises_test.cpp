// How large programs may be that each API promises to run, on any chip.
#include "frontend/bytecode_text.h"
#include "frontend/compute_client.h"
#include "frontend/direct3d12_client.h"
#include "frontend/direct3d_client.h"
#include "frontend/kernel_client.h"
#include "shared/random_programs.h"

namespace OXA::TestTools {
namespace {

using Usage = SHADER_USAGE;

constexpr uint32_t kMostItems = 1024; // of a group

BytecodeProgram GroupProgram(uint32_t items, uint32_t temporaries, const std::string& text)
{
    BytecodeProgram program(ProgramType::Compute);
    program.Add(Opcode::DclUavRaw, {MakeOperand(OperandType::UnorderedAccessView, 0, {0})});
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputThreadId, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {temporaries}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {items, 1, 1}});
    AddText(program, text);
    return program.Add(Opcode::Ret);
}

// --- Groups whose items wait for each other

constexpr char kWaits[] = "StoreRaw u0.x = v0.x, v0.x\nSynchronise.group\n";

bool CompilesInDirect3D(RenderCoreFamily family, uint32_t items)
{
    Direct3DClient client(family);
    SCompilerOutputCommon* output = nullptr;
    const bool isCompiled =
        client.functions.compileComputeShader(client.compiler, GroupProgram(items, 1, kWaits).Tokens(),
                                              nullptr, nullptr, OPTIMIZER_LEVEL::Default, &output);
    client.functions.deleteComputeOutput(&output);
    return isCompiled;
}

bool CompilesInDirect3D12(RenderCoreFamily family, uint32_t items)
{
    if (family != RenderCoreFamily::FamB && family != RenderCoreFamily::FamC)
        return true; // has no such driver
    Direct3D12Client client(family);
    client.Bind(D3D12RangeType::UnorderedAccessViews, SPipelineBinding::Kind::UnorderedAccessViews, 0, 1, 80);
    SCompilerOutputCommon* output = nullptr;
    const bool isCompiled = client.functions.compileComputeShader(
        client.compiler, GroupProgram(items, 1, kWaits).Tokens(), client.Pipeline(), nullptr, nullptr,
        OPTIMIZER_LEVEL::Default, &output);
    client.functions.deleteComputeOutput(&output);
    return isCompiled;
}

bool CompilesInOpenGL(RenderCoreFamily family, uint32_t items)
{
    ComputeClient client(family, {items, 1, 1}, PlatformOf(family).revision);
    client.DeclareInput(0, Usage::ThreadID);
    client.program->DeclareUAVRaw(0, false);
    client.Write(kWaits);
    return client.Compile();
}

// Runtimes of OpenCL tell how large groups may be: as the smallest part of the chip can run.
bool CompilesInOpenCL(RenderCoreFamily family, uint32_t items)
{
    KernelClient client(family, PlatformOf(family).revision);
    const SHardwareInfo& chip = client.compiler->hardware;
    client.DeclareItems(std::min(items, 32 * chip.threadsPerUnit * chip.unitsInFirstGroup));
    client.Write(kWaits);
    return Ok(client.Compile());
}

TEST(Promises, ChipsRunTheLargestGroups)
{
    const struct
    {
        const char* name;
        bool (*compiles)(RenderCoreFamily family, uint32_t items);
    } kClients[] = {{"Direct3D 11", CompilesInDirect3D},
                    {"Direct3D 12", CompilesInDirect3D12},
                    {"OpenGL", CompilesInOpenGL},
                    {"OpenCL", CompilesInOpenCL}};
    for (const uint32_t chip : Seeds(200, true))
        for (const RenderCoreFamily family : kFamilies)
            for (const uint32_t items : {kMostItems, 900u, 800u})
                for (const auto& client : kClients)
                    EXPECT_TRUE(client.compiles(family, items))
                        << client.name << ", " << items << " items, family " << static_cast<int>(family)
                        << ", chip " << chip;
}

} // namespace
} // namespace OXA::TestTools
