// Compute shaders from bytecode to what their groups of threads write.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Runs a compute program group by group. A test builds the program, puts surfaces into units, and
// calls RunProgram, which compiles and runs it. The results are then in the same surfaces, since
// all groups share these units.
class Direct3DCompute : public testing::TestWithParam<RenderCoreFamily>
{
protected:
    Direct3DClient client{GetParam()};
    SharedUnits units;

    // Along x only.
    void RunProgram(BytecodeProgram& program, uint32_t groups)
    {
        // Ends the program itself, so tests leave out the last Ret.
        program.Add(Opcode::Ret);
        SCompilerOutputCommon* output = nullptr;
        ASSERT_TRUE(client.functions.compileComputeShader(client.compiler, program.Tokens(), nullptr, nullptr,
                                                          OPTIMIZER_LEVEL::Default, &output));
        for (uint32_t group = 0; group < groups; ++group)
            RunThreadGroup(GetParam(), *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output),
                           {}, {group, 0, 0}, units);
        // Only after the last group, since the threads run the kernel from this record.
        client.functions.deleteComputeOutput(&output);
        EXPECT_FALSE(output);
    }
};

// The lanes of a group hand each other their numbers, in the other direction.
TEST_P(Direct3DCompute, SharesMemoryBetweenLanes)
{
    constexpr uint32_t kLanes = 32, kGroups = 2;
    constexpr uint32_t kBarrier = 0b0011 << 11; // of the threads, and their memory
    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
    const TokenList memory = MakeOperand(ThreadGroupSharedMemory, Mask(1), {0});
    BytecodeProgram program(ProgramType::Compute);
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadId, Mask(1))});
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    // 32 elements of 4 bytes, one for each lane, so a lane's number is also the index of its
    // element.
    program.Add(Opcode::DclTgsmStructured, {MakeOperand(ThreadGroupSharedMemory, 0, {0})},
                {.words = {4, kLanes}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {kLanes, 1, 1}});
    program.Add(Opcode::StoreStructured, {memory, lane, Immediate(0), MakeOperand(InputThreadId, Select(0))});
    // Each lane goes on to read what another one wrote. Without the barrier it could read the
    // element before it is there.
    program.Add(Opcode::Sync, {}, {kBarrier});
    // 31 minus the lane's own number: lane 5 reads the element of lane 26.
    program.Add(Opcode::IAdd, {Masked(Temp, 0, 1), Immediate(kLanes - 1), Modified(lane, 1)});
    program.Add(Opcode::LdStructured, {Masked(Temp, 0, 1), Selected(Temp, 0, 0), Immediate(0),
                                       MakeOperand(ThreadGroupSharedMemory, Swizzle(0), {0})});
    // Raw views are addressed in bytes, so thread 37 writes at 148. The address goes into y,
    // because x holds the value that was just read.
    program.Add(Opcode::IShl, {Masked(Temp, 0, 2), MakeOperand(InputThreadId, Select(0)), Immediate(2)});
    program.Add(Opcode::StoreRaw,
                {MakeOperand(UnorderedAccessView, Mask(1), {1}), Selected(Temp, 0, 1), Selected(Temp, 0, 0)});

    units.surfaces[kFirstView + 1] = Surface::Zeros(4 * kLanes * kGroups);
    RunProgram(program, kGroups);
    // Thread 37 is lane 5 of group 1. It gets the number of lane 26 in the same group, 32 + 31 - 5
    // = 58.
    for (uint32_t i = 0; i < kLanes * kGroups; ++i)
        EXPECT_EQ(units.surfaces[kFirstView + 1].Dword(i), i / kLanes * kLanes + kLanes - 1 - i % kLanes);
}

INSTANTIATE_TEST_SUITE_P(Generations, Direct3DCompute,
                         testing::Values(RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                         RenderCoreFamily::FamC, RenderCoreFamily::FamD));

} // namespace
} // namespace OXA::TestTools
