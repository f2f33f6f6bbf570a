/*
 * Turns a finished compute driver into the record that the client launches from, and frees that
 * record again. The kernel is copied first, then DescribeDispatch works out the threads of a
 * group, on which DescribePayload bases the size of the payload. FillLanes finally writes the
 * numbers of each lane into it, with LaneWalk supplying the places. This order matters, because
 * each step reads fields of the record that an earlier one has set.
 */
#include "driver/compute_output.h"

#include "device/compiler.h"
#include "driver/compute_driver.h"
#include "shader/compute_shader.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace OXA {
namespace {

using Record = SCompilerOutputComputeShader_FamA;

// Visits the lanes of a group in the order in which threads take them. Behind the last one it starts again.
class LaneWalk
{
public:
    // Keeps a reference to the size, which must outlive the walk. The dimension has to be 0, 1 or
    // 2.
    LaneWalk(const uint32_t (&size)[3], uint32_t firstDimension)
        : size_(size), order_(kOrders[firstDimension])
    {
    }

    uint32_t Number(LaneNumber number) const
    {
        // The index doesn't depend on the order of the walk. In a group of 4 by 2 by 3, place (1,
        // 1, 2) has the index (2 * 2 + 1) * 4 + 1 = 21.
        return number == LaneNumber::Index ? (place_[2] * size_[1] + place_[1]) * size_[0] + place_[0]
                                           : place_[static_cast<uint32_t>(number)];
    }
    void Step()
    {
        // Counts like an odometer: a dimension that reaches its size returns to 0 and carries into
        // the next. A group of 2 by 2 by 1 goes (0,0,0), (1,0,0), (0,1,0), (1,1,0) and starts
        // over.
        for (const uint32_t dimension : order_) {
            if (++place_[dimension] < size_[dimension])
                return;
            place_[dimension] = 0;
        }
    }

private:
    // Each row names the fastest dimension first.
    static constexpr uint32_t kOrders[3][3] = {{0, 1, 2}, {1, 0, 2}, {2, 1, 0}};

    const uint32_t (&size_)[3];
    const uint32_t (&order_)[3];
    uint32_t place_[3] = {};
};

void FillLanes(const CComputeShader& shader, const CComputeCompileDriver& driver, const Record& output)
{
    const uint32_t registerBytes = shader.compiler->hardware.registerBytes;
    const uint32_t sharedBytes = output.sharedRegisters * registerBytes;
    const bool repeatsShared = GenerationOf(shader.compiler->platform) == Generation::FamA;
    const uint32_t ownBytes = driver.laneNumbers.CountRegisters(driver.width) * registerBytes;
    const bool isWide = driver.laneNumbers.GetForm() == CLaneNumbers::Form::Dwords;

    auto* block = static_cast<uint8_t*>(output.payload) + sharedBytes;
    LaneWalk walk(shader.properties->group.size, output.firstDimension);
    for (uint32_t thread = 0; thread < output.threads; ++thread) {
        // The last thread may have lanes beyond the group, which get places from the start again:
        // with 20 lanes at width 16, the second thread's last 12 lanes repeat places 0 to 11.
        for (uint32_t lane = 0; lane < driver.width; ++lane, walk.Step())
            for (uint32_t i = 0; i < driver.laneNumbers.Count(); ++i) {
                const uint32_t number = walk.Number(driver.laneNumbers[i]);
                std::memcpy(block + driver.laneNumbers.OffsetOf(i, lane, driver.width), &number,
                            isWide ? sizeof(uint32_t) : sizeof(uint16_t));
            }
        // With 2 shared and 3 own registers of 32 bytes, own blocks start at bytes 64 and 160, or
        // at 64 and 224 where each thread repeats the shared part.
        block += ownBytes + (repeatsShared ? sharedBytes : 0);
    }
}

ErrorCode DescribePayload(const CComputeShader& shader, const CComputeCompileDriver& driver, Record& output)
{
    const uint32_t registerBytes = shader.compiler->hardware.registerBytes;
    const bool repeatsShared = GenerationOf(shader.compiler->platform) == Generation::FamA;
    output.sharedRegisters = driver.constantPairs + driver.driverValues;
    output.payloadRegisters =
        driver.laneNumbers.CountRegisters(driver.width) + (repeatsShared ? output.sharedRegisters : 0);
    // For 4 threads with 3 own and 2 shared registers of 32 bytes, that is 32 * (3 * 4 + 2) = 448
    // bytes, or 32 * 5 * 4 = 640 if the shared ones are repeated.
    output.payloadBytes = registerBytes * (output.payloadRegisters * output.threads +
                                           (repeatsShared ? 0 : output.sharedRegisters));
    output.firstDimension = driver.figures.firstGroupDimension;
    output.ownRegistersFirst = driver.ownRegistersFirst;
    output.swapsGroups = driver.swapsGroups;
    if (output.payloadBytes == 0)
        return ErrorCode::Success;
    output.payload = AllocateOutputBlock(output.payloadBytes, kKernelAlignment);
    if (!output.payload)
        return ErrorCode::OutOfMemory;
    FillLanes(shader, driver, output);
    return ErrorCode::Success;
}

void DescribeDispatch(const CComputeShader& shader, const CComputeCompileDriver& driver, Record& output)
{
    const SHardwareInfo& hardware = shader.compiler->hardware;
    const SComputeProperties& properties = *shader.properties;
    constexpr uint32_t kMostEntries = 31;
    output.samplerGroups =
        (shader.program->samplers->GetCount() + hardware.samplersPerGroup - 1) / hardware.samplersPerGroup;
    SBindingTableUse table = MeasureBindingTable(shader);
    if (properties.use.countsAccesses)
        table.AddCounters(shader);
    output.bindingTableEntries = std::min(table.entries, kMostEntries);
    output.simdWidth = std::countr_zero(driver.width / 8);
    output.groupThreads = properties.group.Product();
    // Rounded up, so that a partly filled thread counts: 20 lanes at width 16 take 2 threads.
    output.threads = (output.groupThreads + driver.width - 1) / driver.width;
    output.waitsForThreads = driver.Synchronizes(driver.width);
    output.scratchBytes = driver.scratchBytes;
    output.lastThread = hardware.threads - 1;
    output.reserved210[0] = output.reserved21C[0] = 1;
    const uint32_t granularity = hardware.sharedMemoryGranularity;
    // Rounded up to the granularity, then to a power of two: 5000 bytes at a granularity of 1024
    // become 5120, then 8192. Zero is handled apart because bit_ceil turns it into 1.
    output.sharedMemoryBytes =
        properties.sharedBytes == 0
            ? 0
            : std::bit_ceil((properties.sharedBytes + granularity - 1) / granularity * granularity);
}

} // namespace

ErrorCode FillComputeOutput(CComputeShader& shader, CComputeCompileDriver& driver, Record& output)
{
    ErrorCode status = FillKernelUp(driver.Code(), shader.compiler->hardware);
    if (Ok(status))
        status = CopyKernel(driver.Code(), output.kernel, output.kernelBytes);
    if (!Ok(status))
        return status;
    DescribeDispatch(shader, driver, output);
    status = DescribePayload(shader, driver, output);
    // Runs even if the payload failed.
    Merge(status, FillCommonOutput(shader, driver.findings, output.common));
    if (driver.isMeasured)
        Merge(status,
              driver.sourceMap.CopyMaps(output.common.instructionMaps, output.common.instructionMapBytes));
    output.common.usageMask = driver.usedCounters;
    return status;
}

void DeleteComputeOutput(Record*& output)
{
    if (!output)
        return;
    // What the record points to goes first, while its pointers can still be read.
    ReleaseCommonOutput(output->common);
    FreeOutputBlock(output->kernel);
    FreeOutputBlock(output->payload);
    FreeBytes(std::exchange(output, nullptr));
}

} // namespace OXA
