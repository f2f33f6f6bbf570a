/*
 * Copies what a finished driver holds into the record that the client reads. The records build on
 * each other: Fill writes the part that all generations share, the FamC overload adds its fields
 * to that, and the FamD overload hands its record to the FamC one before it corrects the fields
 * that a second kernel changes. Kernels are copied, so any change to their code has to come before
 * the copy.
 */
#include "driver/domain_output.h"

#include "driver/domain_driver.h"
#include "driver/vertex_stages.h"
#include "shader/domain_shader.h"

namespace OXA {
namespace {

// What all generations have in common.
using Record = SCompilerOutputDomainShader_FamA;

void DescribeDispatch(const CDomainShader& shader, const CDomainCompileDriver& driver, Record& output)
{
    const SHardwareInfo& hardware = shader.compiler->hardware;
    DescribeBindings(shader, driver.scratchBytes, output);
    // The field holds the number of the last thread, counted from zero, hence one less than the
    // count.
    output.lastThread = CountTessellationThreads(shader, hardware.minDomainThreads, hardware.maxDomainThreads,
                                                 driver.scratchBytes) -
                        1;
    output.isPresent = output.isEnabled = 1;
    output.payloadStart = driver.payloadStart;
    // Three pairs of constants that the payload doesn't bring are skipped, and reading starts at
    // 4. If it brings them, reading starts at 1, right behind the factors.
    output.inputReadLength = driver.patch.DeliveredPairs();
    // The tessellation factors stand first, and what the program reads of the patch itself next.
    output.inputReadOffset = 1 + driver.patch.PairsOfConstants() - driver.patch.DeliveredConstants();
}

void DescribeVertex(const CDomainShader& shader, const CDomainCompileDriver& driver,
                    const SVertexCompileState& state, Record& output)
{
    const SShaderILState& program = *shader.program;
    const SDomainProperties& properties = *shader.properties;
    output.entrySize = driver.entrySize;
    // Rounded up: five pairs give three.
    output.entrySizeHalf = (driver.entrySize + 1) / 2;
    output.outputCount = program.outputs->GetCount();
    DescribeHeader(program, state, output);
    // The enumerators go out as plain numbers, so their values are part of the record's format.
    output.domain = static_cast<uint32_t>(properties.domain);
    output.partitioning = static_cast<uint32_t>(properties.partitioning);
    output.outputPrimitive = static_cast<uint32_t>(properties.outputPrimitive);
}

ErrorCode Fill(CDomainShader& shader, CDomainCompileDriver& driver, const SVertexCompileState& state,
               Record& output)
{
    ErrorCode status = CopyKernel(driver.code.Bytes(), output.kernel, output.kernelBytes);
    if (Ok(status))
        status = FillCommonOutput(shader, driver.findings, output.common);
    // Runs after a failed copy too, as it needs nothing but the shader and the driver. The status
    // tells the caller whether the record counts.
    DescribeDispatch(shader, driver, output);
    DescribeVertex(shader, driver, state, output);
    return status;
}

} // namespace

ErrorCode FillDomainOutput(CDomainShader& shader, CDomainCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputDomainShader_FamA& output)
{
    ErrorCode status = Fill(shader, driver, state, output);
    Merge(status, driver.CopyInstructionMaps(output.common));
    output.common.usageMask = driver.usedCounters;
    // Clip distances lengthen the header here for OpenGL alone, whereas the FamC record counts
    // them for every client.
    const bool isOpenGL = shader.compiler->client == COMPILER_CLIENT_TYPE::OpenGL;
    output.headerPairs = shader.program->hasClipOutputs && isOpenGL ? 2 : 1;
    return status;
}

ErrorCode FillDomainOutput(CDomainShader& shader, CDomainCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputDomainShader_FamC& output)
{
    constexpr uint32_t kTwoPoints = 0, kEightPoints = 1;
    const ErrorCode status = Fill(shader, driver, state, output);
    output.dispatchMode = driver.isScalar ? kEightPoints : kTwoPoints;
    output.reportsDispatch = driver.isScalar && shader.compiler->flags.Has(Workaround::ReportsDomainDispatch);
    output.vertexHeaderPairs = shader.program->hasClipOutputs ? 2 : 1;
    // Two outputs share a pair, so five take three.
    output.vertexOutputPairs = (output.outputCount + 1) / 2;
    return status;
}

ErrorCode FillDomainOutput(CDomainShader& shader, CDomainCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputDomainShader_FamD& output)
{
    constexpr uint32_t kWithSecondKernel = 2;
    CChunkBuffer &first = driver.code.Bytes(), &second = driver.secondCode.Bytes();
    ErrorCode status = ErrorCode::Success;
    if (second.Size() != 0) {
        // Both kernels are filled up before either is copied; the first is copied further down,
        // within the FamC overload.
        for (CChunkBuffer* const code : {&first, &second})
            Merge(status, FillKernelUp(*code, shader.compiler->hardware));
        if (Ok(status))
            status = CopyKernel(second, output.secondKernel, output.secondKernelBytes);
    }
    if (Ok(status))
        status =
            FillDomainOutput(shader, driver, state, static_cast<SCompilerOutputDomainShader_FamC&>(output));
    // Has to follow the FamC overload, which has just written the mode and the length for the
    // first kernel alone. Six pairs become thirteen registers.
    if (second.Size() != 0) {
        output.dispatchMode = kWithSecondKernel;
        // As the second kernel finds them: it has a register for each row of two patches, and one to spare.
        output.inputReadLength = 2 * output.inputReadLength + 1;
    }
    return status;
}

void DeleteDomainOutput(SCompilerOutputDomainShader_FamA*& output) { DeleteStageRecord(output); }
void DeleteDomainOutput(SCompilerOutputDomainShader_FamC*& output) { DeleteStageRecord(output); }
void DeleteDomainOutput(SCompilerOutputDomainShader_FamD*& output)
{
    // The second kernel goes first, because DeleteStageRecord frees the record that points to it.
    // Reading that pointer needs a record, hence the test.
    if (output)
        FreeOutputBlock(output->secondKernel);
    DeleteStageRecord(output);
}

} // namespace OXA
