/*
 * Turns the finished hull drivers into the record that a client reads. All three FillHullOutput
 * overloads go through Fill, which copies the shared kernel from the first program, unites the
 * findings of all programs, has the common part filled, and then adds the dispatch and patch
 * fields. Each overload adds what its own generation needs. A failed fill may leave blocks in the
 * record, so its owner still has to delete it.
 */
#include "driver/hull_output.h"

#include "driver/hull_driver.h"
#include "driver/vertex_stages.h"
#include "shader/function_offsets.h"
#include "shader/hull_shader.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

// What all generations have in common.
using Record = SCompilerOutputHullShader_FamA;

// Rounds up: 5 registers take 3 pairs, and 0 take none.
constexpr uint32_t PairsFor(uint32_t registers) { return (registers + 1) / 2; }

void DescribeDispatch(const CHullShader& shader, const CHullCompileDriver& driver, Record& output)
{
    const SHullDispatch& dispatch = driver.dispatch;
    const SHardwareInfo& hardware = shader.compiler->hardware;
    uint32_t scratchBytes = 0;
    // The programs are parts of one kernel, so a thread's scratch memory has to suit the one that
    // needs most, not their sum.
    for (const RefPtr<CHullProgramDriver>& program : driver.programs)
        scratchBytes = std::max(scratchBytes, program->scratchBytes);
    DescribeBindings(shader, scratchBytes, output);
    output.lastThread =
        CountTessellationThreads(shader, hardware.minHullThreads, hardware.maxHullThreads, scratchBytes) - 1;
    output.isPresent = 1;
    output.threads = dispatch.threads;
    output.fetchesInputs = output.hasInputHandles = dispatch.pullsInputs;
    output.payloadStart = driver.First().payloadStart;
    // With pushed inputs this is at least 1, even for points without any. With pulled inputs the
    // comparison itself is the number: 1 for OnePatch, 0 for other modes.
    output.inputReadLength = !dispatch.pullsInputs ? std::max(dispatch.PairsOfPoint(), 1u)
                                                   : dispatch.mode == SHullDispatch::Mode::OnePatch;
    output.headerPairs = dispatch.reportedHeaderPairs;
    output.hasDefaultLevels = dispatch.hasDefaultLevels;
}

void DescribePatch(const CHullShader& shader, const SHullDispatch& dispatch, Record& output)
{
    const SHullProperties& properties = *shader.properties;
    const uint32_t pairsOfPoint = PairsFor(dispatch.patch.outputs);
    output.patchConstantPairs = PairsFor(dispatch.patch.constants);
    // An entry is never empty, but entrySizeHalf below counts the pairs unclamped. Its + 2 is one
    // pair for the factors and one to round up: 3 outputs are 2 pairs, so 3 points and 1 patch
    // constant give (6 + 1 + 2) / 2 = 4.
    output.entrySize = std::max(pairsOfPoint, 1u);
    // With the pair of the tessellation factors.
    output.entrySizeHalf = (pairsOfPoint * dispatch.outputPoints + output.patchConstantPairs + 2) / 2;
    output.outputCount = shader.program->outputs->GetCount();
    output.outputControlPoints = dispatch.outputPoints;
    output.partitioning = static_cast<uint32_t>(properties.partitioning);
    output.outputPrimitive = static_cast<uint32_t>(properties.outputPrimitive);
    output.domain = static_cast<uint32_t>(properties.domain);
    output.mostTessellation = properties.mostTessellation;
}

// The shader itself has no inputs: its phases do.
void DescribeInputs(const SHullDispatch& dispatch, SCompilerOutputCommon& common)
{
    constexpr uint32_t kAllChannels = 0xF;
    common.declaredInputs = dispatch.inputs;
    // Entries are packed, one for each set bit and not for each register number: inputs 0b1011
    // fill the first three.
    std::fill_n(common.inputChannels, std::popcount(dispatch.inputs), kAllChannels);
}

void DescribeInstanceId(const CHullShader& shader, Record& output, bool hasChannels)
{
    // Only control point phases count. If several declare the id, the last one's register stays in
    // the record.
    for (const RefPtr<CHullPhase>& phase : shader.properties->programs) {
        const SSystemValueInput& id = phase->program->instanceId;
        if (phase->kind != SHullPhase::Kind::ControlPoints || !id.isDeclared)
            continue;
        output.hasInstanceId = 1;
        output.instanceIdRegister = id.reg;
        output.instanceIdChannels = hasChannels ? static_cast<uint32_t>(id.channels) : 0;
    }
}

ErrorCode Fill(CHullShader& shader, CHullCompileDriver& driver, Record& output)
{
    CHullProgramDriver& first = *driver.programs[0];
    ErrorCode status = CopyKernel(first.code.Bytes(), output.kernel, output.kernelBytes);
    // The loop visits the first program again, which changes nothing: OR and max give the same
    // result twice.
    SCompileFindings findings = first.findings;
    for (const RefPtr<CHullProgramDriver>& program : driver.programs) {
        findings.sendsToDataPort |= program->findings.sendsToDataPort;
        findings.emitsFence |= program->findings.emitsFence;
        findings.layeredUAVs |= program->findings.layeredUAVs;
        findings.reportedMinimum = std::max(findings.reportedMinimum, program->findings.reportedMinimum);
    }
    if (Ok(status))
        status = FillCommonOutput(shader, findings, output.common);
    // Distances are known to the program with which the kernel was finished.
    if (Ok(status) && output.common.functionOffsets) {
        // FillCommonOutput made the offsets from the shader's own program. The adopted temporary
        // releases that object at once, before the pointer is overwritten, so a failing Create
        // leaves null and nothing dangling.
        const CHullPhase& last = *shader.properties->programs.Back();
        RefPtr<CVFuncOffsets>::Adopt(output.common.functionOffsets);
        output.common.functionOffsets = CVFuncOffsets::Create(*last.program).Detach();
        status = SuccessIf(output.common.functionOffsets, ErrorCode::OutOfMemory);
    }
    // Has to follow FillCommonOutput, which adds bits to declaredInputs and writes inputChannels
    // from the shader's own declarations; here both are set from the dispatch. These last three
    // steps allocate nothing and run after a failure too.
    DescribeInputs(driver.dispatch, output.common);
    DescribeDispatch(shader, driver, output);
    DescribePatch(shader, driver.dispatch, output);
    return status;
}

} // namespace

ErrorCode FillHullOutput(CHullShader& shader, CHullCompileDriver& driver,
                         SCompilerOutputHullShader_FamA& output)
{
    ErrorCode status = Fill(shader, driver, output);
    Merge(status, driver.First().CopyInstructionMaps(output.common));
    output.common.usageMask = driver.programs.Back()->usedCounters;
    output.inputControlPoints = driver.dispatch.inputPoints;
    // Passing false keeps instanceIdChannels at 0; the FamC record gets the real mask.
    DescribeInstanceId(shader, output, false);
    return status;
}

ErrorCode FillHullOutput(CHullShader& shader, CHullCompileDriver& driver,
                         SCompilerOutputHullShader_FamC& output)
{
    const ErrorCode status = Fill(shader, driver, output);
    DescribeInstanceId(shader, output, true);
    return status;
}

ErrorCode FillHullOutput(CHullShader& shader, CHullCompileDriver& driver,
                         SCompilerOutputHullShader_FamD& output)
{
    const ErrorCode status = Fill(shader, driver, output);
    output.dispatchMode = static_cast<uint32_t>(driver.dispatch.mode);
    output.bringsPrimitiveId = driver.dispatch.bringsPrimitiveId;
    return status;
}

void DeleteHullOutput(SCompilerOutputHullShader_FamA*& output) { DeleteStageRecord(output); }
void DeleteHullOutput(SCompilerOutputHullShader_FamC*& output) { DeleteStageRecord(output); }
void DeleteHullOutput(SCompilerOutputHullShader_FamD*& output) { DeleteStageRecord(output); }

} // namespace OXA
