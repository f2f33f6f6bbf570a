// A client of OpenCL's part of the library, as short as it gets: writes a kernel, compiles it, shows what a
// runtime gets, and gives everything back.
#include "opencl_kernel.h"
#include "il_instruction.h"
#include "opencl.h"

#include <cstdio>

using namespace OXA;

namespace {

// The program, in the library's input language:
//
//     buffer[id] += 7;
constexpr SShaderSourceRegisterToken kId{ILRegister::Input, 0};
// Stands for a literal operand. The token holds no value itself: WriteKernel attaches the step's
// immediate to whichever source has this kind.
constexpr SShaderSourceRegisterToken kImmediate{ILRegister::Immediate, 1};
constexpr SShaderSourceRegisterToken kBuffer{ILRegister::UAV, 0};

struct Step
{
    ILOpcode operation;
    SShaderDestinationRegisterToken destination;
    SShaderSourceRegisterToken sources[2];
    // Read only when a source is of kind Immediate; here that means the shift by 2 and the
    // addition of 7. The other steps leave it at 0.
    uint32_t immediate = 0;
};

constexpr SShaderDestinationRegisterToken Result(uint32_t reg)
{
    return {ILRegister::Temporary, reg, SShaderWriteMask::X};
}
constexpr SShaderSourceRegisterToken Value(uint32_t reg) { return {ILRegister::Temporary, reg}; }

// For id 3, the shift makes byte offset 12 in temporary 0, the load brings the dword at byte 12
// into temporary 1, 7 is added there, and the store writes it back to byte 12. Temporary 0 has to
// survive until the store, so the sum goes into a register of its own.
constexpr Step kProgram[] = {
    {ILOpcode::ShiftLeft, Result(0), {kId, kImmediate}, 2}, // four bytes for each
    {ILOpcode::LoadRaw, Result(1), {Value(0), kBuffer}},
    {ILOpcode::AddInt, Result(1), {Value(1), kImmediate}, 7},
    {ILOpcode::StoreRaw, {ILRegister::UAV, 0, SShaderWriteMask::X}, {Value(0), Value(1)}},
    {ILOpcode::EndProgram, {}, {}},
};

ErrorCode WriteKernel(COpenCLKernelIfc& kernel)
{
    kernel.DeclareThreadGroupSize(64, 1, 1);
    kernel.DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
    // This is a count, not a register number: 2 covers temporaries 0 and 1, which the steps use.
    kernel.DeclareTemporaryRegisters(2);
    kernel.DeclareUAVRaw(0, false);
    for (const Step& step : kProgram) {
        CShaderInstruction instruction;
        instruction.SetHeader(step.operation);
        instruction.SetDestinationRegister(0, step.destination);
        for (uint32_t i = 0; i < 2; ++i) {
            instruction.SetSourceRegister(i, step.sources[i]);
            // Goes by the kind of the source, not by the opcode, so a new step with a literal
            // needs no change here. The address points into kProgram, which lives as long as the
            // process.
            if (step.sources[i].kind == ILRegister::Immediate)
                instruction.SetSourceImmediateValue(i, 0, &step.immediate);
        }
        // Stops at the first instruction that is refused and hands its status to main, which then
        // skips the compile.
        if (const ErrorCode status = kernel.AddInstruction(instruction, 0, 0); !Ok(status))
            return status;
    }
    return ErrorCode::Success;
}

void PrintRecord(const SCompilerOutputComputeShaderOpenCL_FamC& output)
{
    std::printf("kernel           %u bytes, %u work items in each thread\n", output.kernelBytes,
                output.simdWidth);
    std::printf("payload          %u registers of the driver, %u with constants\n", output.driverRegisters,
                output.constantRegisters);
    std::printf("memory           %u bytes for a group, %u for a thread\n", output.sharedMemoryBytes,
                output.scratchBytes);
}

} // namespace

int main()
{
    PLATFORM_STR platform = {};
    platform.renderCore = RenderCoreFamily::FamC;
    platform.product = ProductFamily::NEB;
    SBindingTableLayout layout = {}; // the buffer is entry 0
    for (SStageBindingLayout& stage : layout.stages)
        stage.lastUAV = 7;
    const _SOxaAdapterInfo adapter = {};

    CShaderCompiler* compiler = nullptr;
    CComputeShaderIfc* shader = nullptr;
    SCompilerOutputComputeShaderOpenCL_FamC* output = nullptr;
    // Each call needs what the one before it made, and && stops at the first failure. KernelOf
    // therefore sees a shader only after its creation has succeeded.
    const bool isCompiled =
        CreateShaderCompilerOpenCL(platform, layout, &adapter, nullptr, compiler) &&
        CreateComputeShaderOpenCL(SHADER_VERSION_TYPE::V4, shader) && Ok(WriteKernel(KernelOf(shader))) &&
        Ok(CompileComputeShaderOpenCL_FamC(OPTIMIZER_LEVEL::Default, compiler, shader, {}, output));
    if (isCompiled)
        PrintRecord(*output);
    else
        std::printf("failed\n");
    // Runs after failures too, when some of these pointers may still be null. The order is the
    // reverse of creation: record, shader, compiler.
    DeleteCompilerOutputComputeShaderOpenCL_FamC(output);
    DeleteComputeShaderOpenCL(shader);
    DeleteShaderCompilerOpenCL(compiler);
    return isCompiled ? 0 : 1;
}
