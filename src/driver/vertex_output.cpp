/*
 * Turns a finished vertex compile into the record that the client receives, in one of three
 * layouts. The first two FillVertexOutput overloads go through Fill, which copies the kernel and
 * the common part and describes dispatch and vertex, and then set or overwrite what is particular
 * to their layout. The third runs the second on the same record and afterwards reworks the input
 * channels. A failed copy doesn't end the filling: the remaining fields are still written, and the
 * error comes back at the end.
 */
#include "driver/vertex_output.h"

#include "driver/vertex_driver.h"
#include "driver/vertex_stages.h"
#include "shader/vertex_shader.h"

#include <algorithm>

namespace OXA {
namespace {

// What all generations have in common.
using Record = SCompilerOutputVertexShader_FamA;

bool IsDirect3D9(const CVertexShader& shader)
{
    return shader.compiler->client == COMPILER_CLIENT_TYPE::Direct3D9;
}

void DescribeDispatch(const CVertexShader& shader, const CVertexCompileDriver& driver, Record& output)
{
    DescribeBindings(shader, driver.scratchBytes, output);
    output.payloadStart = driver.payloadStart;
    output.inputReadLength = driver.inputReadLength;
    output.entrySize = driver.entrySize;
    // Rounds up, so that an odd size isn't cut short: 5 pairs give 3.
    output.entrySizeHalf = (driver.entrySize + 1) / 2;
}

void DescribeVertex(const CVertexShader& shader, const SVertexCompileState& state, Record& output)
{
    const SShaderILState& program = *shader.program;
    output.outputCount = program.CountLeavingOutputs();
    // One that the program doesn't read has lost its place among the inputs.
    const auto arrives = [&](const SSystemValueInput& value) {
        return value.isDeclared && program.inputs->IsDeclared(value.reg);
    };
    output.hasInstanceId = arrives(program.instanceId);
    output.hasVertexId = arrives(program.vertexId);
    DescribeHeader(program, state, output);
}

// The common part is filled only once the kernel has been copied. The two descriptions need
// neither and run even after an error, which stays in the status for the caller.
ErrorCode Fill(CVertexShader& shader, CVertexCompileDriver& driver, const SVertexCompileState& state,
               Record& output)
{
    ErrorCode status = CopyKernel(driver.code.Bytes(), output.kernel, output.kernelBytes);
    if (Ok(status))
        status = FillCommonOutput(shader, driver.findings, output.common);
    DescribeDispatch(shader, driver, output);
    DescribeVertex(shader, state, output);
    return status;
}

// Inputs are packed for later generations: counts those that are declared before this one.
uint32_t PackedInput(const CShaderInputDecl& inputs, const SSystemValueInput& value)
{
    uint32_t before = 0;
    // An undeclared value ends the loop at once and gives 0. With inputs 0, 2 and 5 declared, a
    // value in register 5 has two before it and gets 2.
    for (uint32_t reg = 0; value.isDeclared && reg < value.reg; ++reg)
        before += inputs.IsDeclared(reg);
    return before;
}

} // namespace

ErrorCode FillVertexOutput(CVertexShader& shader, CVertexCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputVertexShader_FamA& output)
{
    const SShaderILState& program = *shader.program;
    ErrorCode status = Fill(shader, driver, state, output);
    Merge(status, driver.CopyInstructionMaps(output.common));
    output.common.usageMask = driver.usedCounters;
    const SHardwareInfo& hardware = shader.compiler->hardware;
    // The record holds the number of the last thread, hence one less than the count. The scratch
    // memory of a thread goes into that count.
    output.lastThread =
        CountThreads(hardware, hardware.minVertexThreads, hardware.maxVertexThreads, driver.scratchBytes) - 1;
    output.dispatchCode = IsDirect3D9(shader) && (program.declaresClipOutputs || state.clipPlanes) ? 2 : 1;
    output.instanceIdInput = program.instanceId.reg;
    output.vertexIdInput = program.vertexId.reg;
    output.extraAttributeOutput = program.extraAttributeOutput;
    // One past the highest register, gaps included: inputs 0 and 3 give 4.
    output.inputEnd = program.inputs->GetMaxNumber() + 1;
    return status;
}

ErrorCode FillVertexOutput(CVertexShader& shader, CVertexCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputVertexShader_FamC& output)
{
    const SShaderILState& program = *shader.program;
    // Has to come first, as it fills the common part, in which the next lines replace two values.
    const ErrorCode status = Fill(shader, driver, state, output);
    // Drivers of these generations count on the values of a kernel that has neither.
    output.common.reportedMinimum = SCompileFindings().reportedMinimum;
    output.common.emitsFence = false;
    // Unlike in the FamA record, scratch memory doesn't lower the number of threads.
    output.lastThread = shader.compiler->hardware.maxVertexThreads - 1;
    output.instanceIdInput = PackedInput(*program.inputs, program.instanceId);
    output.vertexIdInput = PackedInput(*program.inputs, program.vertexId);
    output.instanceIdChannels = static_cast<uint32_t>(program.instanceId.channels);
    output.vertexIdChannels = static_cast<uint32_t>(program.vertexId.channels);
    output.isScalar = driver.isScalar;
    // Counts the header in pairs, as the payload layout left it: 1, or 2 when the program has clip
    // outputs.
    output.dispatchMode = driver.headerPairs;
    output.dispatchValue = driver.outputPairs;
    output.lastInputEnd = program.inputs->GetMaxNumber() + 1;
    if (IsDirect3D9(shader))
        output.dispatchCode = output.dispatchMode;
    return status;
}

ErrorCode FillVertexOutput(CVertexShader& shader, CVertexCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputVertexShader_FamD& output)
{
    // The reference to the base selects the FamC overload. Passing output itself would call this
    // function again without end.
    SCompilerOutputVertexShader_FamC& shared = output;
    const ErrorCode status = FillVertexOutput(shader, driver, state, shared);
    SCompilerOutputCommon& common = output.common;
    common.fetchesInputs = !IsDirect3D9(shader) || driver.findings.prunesInputChannels;
    // The thread brings others only where it is told.
    const bool leavesOutChannels =
        driver.isScalar && driver.findings.prunesInputChannels && !driver.fetchesInputs;
    uint32_t(&inputChannels)[SCompilerOutputCommon::kInputs] = common.inputChannels;
    // Has to run before the loop below, which can turn empty masks into full ones and so hide that
    // the shader reads nothing. The first input then gets its lowest channel.
    if (driver.isScalar && shader.compiler->flags.Has(Workaround::VertexInputNeverEmpty) &&
        std::ranges::all_of(inputChannels, [](uint32_t channels) { return channels == 0; }))
        inputChannels[0] = 1;
    // Either the masks stay as they are, or each one becomes full, also that of an input which
    // isn't read: 0x3 stays 0x3 or turns into 0xF.
    for (uint32_t& channels : inputChannels)
        channels |= leavesOutChannels ? 0 : 0xF;
    return status;
}

void DeleteVertexOutput(SCompilerOutputVertexShader_FamA*& output) { DeleteStageRecord(output); }
void DeleteVertexOutput(SCompilerOutputVertexShader_FamC*& output) { DeleteStageRecord(output); }
void DeleteVertexOutput(SCompilerOutputVertexShader_FamD*& output) { DeleteStageRecord(output); }

} // namespace OXA
