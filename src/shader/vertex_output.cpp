/*
 * Copies the results of a finished vertex compile into the record for the client, and frees such
 * records again. FillVertexOutput first does the steps that can fail: the kernel, the common part,
 * then the source maps. Only when they succeed does it write the plain numbers for dispatch and
 * for the vertex. A failure leaves what was already copied in the record, so its owner must still
 * delete it. One template deletes the records of the different generations, with VertexPart
 * finding the fields that they share.
 */
#include "shader/vertex_output.h"

#include "compiler/compiler.h"
#include "driver/vertex_driver.h"
#include "shader/vertex_compile_state.h"
#include "shader/vertex_shader.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

using Record = SCompilerOutputVertexShader_FamA;

ErrorCode CopyKernel(CChunkBuffer& code, Record& output)
{
    const void* const bytes = code.Flatten();
    output.kernel = bytes ? CopyToOutputBlock(bytes, code.Size(), kKernelAlignment) : nullptr;
    // Tied to the pointer, so that a failed copy never leaves a size without a kernel.
    output.kernelBytes = output.kernel ? code.Size() : 0;
    return SuccessIf(output.kernel, ErrorCode::OutOfMemory);
}

// As many as have room for their scratch memory.
uint32_t CountThreads(const SHardwareInfo& hardware, uint32_t scratchBytes)
{
    // Also keeps the division below from a zero divisor.
    if (scratchBytes == 0)
        return hardware.maxVertexThreads;
    // The minimum is applied last and wins over the budget. With at most 100 threads, at least 8
    // and a budget of 1000, 50 bytes of scratch give 20 threads, and 500 bytes give 8 rather than
    // 2.
    return std::max(std::min(hardware.maxVertexThreads, hardware.scratchBudget / scratchBytes),
                    hardware.minVertexThreads);
}

void DescribeDispatch(const CVertexShader& shader, const CVertexCompileDriver& driver, Record& output)
{
    const SHardwareInfo& hardware = shader.compiler->hardware;
    const SBindingTableUse table = MeasureBindingTable(shader);
    // Rounds up: with 4 samplers in a group, 5 samplers need 2 groups, and none need 0.
    output.samplerGroups =
        (shader.program->samplers->GetCount() + hardware.samplersPerGroup - 1) / hardware.samplersPerGroup;
    output.bindingTableEntries = table.entries;
    // On earlier generations the field keeps the zero that CompileShader allocated it with.
    if (GenerationOf(shader.compiler->platform) >= Generation::FamB)
        output.bindingTableGroups = table.groups;
    output.scratchBytes = driver.scratchBytes;
    output.payloadStart = driver.payloadStart;
    output.inputReadLength = driver.inputReadLength;
    // The number of the last thread, not a count: 20 threads give 19. The count must therefore be
    // at least 1.
    output.lastThread = CountThreads(hardware, driver.scratchBytes) - 1;
    output.entrySize = driver.entrySize;
    // In units twice as large, rounded up: a size of 5 gives 3.
    output.entrySizeHalf = (driver.entrySize + 1) / 2;
}

void DescribeVertex(const CVertexShader& shader, const SVertexCompileState& state, Record& output)
{
    const SShaderILState& program = *shader.program;
    output.outputCount = program.outputs->GetCount();
    output.hasInstanceId = program.instanceId.isDeclared;
    output.hasVertexId = program.vertexId.isDeclared;
    output.instanceIdInput = program.instanceId.reg;
    output.vertexIdInput = program.vertexId.reg;
    // The client's planes replace the program's own clip channels; the two are not merged.
    output.clipDistances = state.clipPlanes ? state.clipPlanes : program.clipDistanceChannels;
    output.cullDistances = program.cullDistanceChannels;
    const bool hasDistances = program.declaresClipOutputs || state.clipPlanes;
    const bool isDirect3D9 = shader.compiler->client == COMPILER_CLIENT_TYPE::Direct3D9;
    // Code 2 needs both a Direct3D 9 client and clip distances, from either the program or the
    // client's planes.
    output.dispatchCode = isDirect3D9 && hasDistances ? 2 : 1;
    output.extraAttributeOutput = program.extraAttributeOutput;
    // One past the highest input register: inputs up to 3 give 4.
    output.inputEnd = program.inputs->GetMaxNumber() + 1;
    output.writesViewportIndex = program.hasViewportIndexOutput;
    output.writesRenderTargetIndex = program.hasRenderTargetIndexOutput;
}

Record& VertexPart(Record& output) { return output; }
Record& VertexPart(SCompilerOutputVertexShader_FamC& output) { return output.vertex; }

template <class Output>
void Delete(Output*& output)
{
    if (!output)
        return;
    Record& vertex = VertexPart(*output);
    // What the record points to has to go first, while its pointers can still be read.
    ReleaseCommonOutput(vertex.common);
    FreeOutputBlock(vertex.kernel);
    // The caller's pointer becomes null, so a second call returns at once.
    FreeBytes(std::exchange(output, nullptr));
}

} // namespace

ErrorCode FillVertexOutput(CVertexShader& shader, CVertexCompileDriver& driver,
                           const SVertexCompileState& state, Record& output)
{
    ErrorCode status = CopyKernel(driver.code.Bytes(), output);
    if (Ok(status))
        status = FillCommonOutput(shader, driver.findings, output.common);
    // The maps are copied even when an earlier step failed, so a failed record can own them as
    // well.
    Merge(status,
          driver.sourceMap.CopyMaps(output.common.instructionMaps, output.common.instructionMapBytes));
    if (!Ok(status))
        return status;
    output.common.usageMask = driver.usedCounters;
    DescribeDispatch(shader, driver, output);
    DescribeVertex(shader, state, output);
    return status;
}

void DeleteVertexOutput(SCompilerOutputVertexShader_FamA*& output) { Delete(output); }
void DeleteVertexOutput(SCompilerOutputVertexShader_FamC*& output) { Delete(output); }
void DeleteVertexOutput(SCompilerOutputVertexShader_FamD*& output) { Delete(output); }

} // namespace OXA
