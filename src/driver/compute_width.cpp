// How many lanes a thread of a compute kernel has.
#include "device/compiler.h"
#include "device/products.h"
#include "driver/compute_driver.h"
#include "il/declarations_indexed_temp.h"
#include "shader/compute_compile_state.h"
#include "shader/compute_shader.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

// FamA counts the threads of a group that need not wait for each other in up to three directions, each with
// so many at most.
constexpr uint32_t kMostInDirection = 64;

// Whether that many threads fill a rectangle.
bool FillsRectangle(uint32_t threads)
{
    if (threads % 2 == 0)
        return true;
    for (uint32_t side = 3; side * side <= threads; side += 2)
        if (threads % side == 0)
            return true;
    return false;
}

} // namespace

uint32_t CComputeCompileDriver::GroupSize() const
{
    const SThreadGroupSize& group = properties_.group;
    if (group.isDeclared)
        return group.Product();
    const bool isChosenLater = group.isVariable && compiler_.client == COMPILER_CLIENT_TYPE::OpenCL;
    return isChosenLater ? std::min(8 * MostThreads(), SThreadGroupSize::kMostThreads) : 0;
}

// That each part of the chip can hold of one group.
uint32_t CComputeCompileDriver::MostThreads() const
{
    const SExecutionLimits& limits = compiler_.hardware;
    const uint32_t ordinary = limits.threadsPerUnit * limits.unitsInFirstGroup;
    if (!PoolsUnits(compiler_.platform) || !state_.limitsThreads)
        return ordinary;
    const uint32_t pooled = limits.pooledUnits != 0 ? limits.threadsPerUnit * limits.pooledUnits : ordinary;
    return state_.mostThreads != 0 ? std::min(pooled, state_.mostThreads) : pooled;
}

bool CComputeCompileDriver::Synchronizes(uint32_t lanes) const
{
    return properties_.use.sharesResults || (properties_.use.hasBarrier && GroupSize() > lanes);
}

// That some part of the chip can hold of one group: where units are missing, others may have more of them
// than the first one. Direct3D and OpenGL promise groups of 1,024 items on every chip: at the greatest width
// all of it counts.
uint32_t CComputeCompileDriver::MostThreadsSomewhere(uint32_t lanes) const
{
    if (PoolsUnits(compiler_.platform) && state_.limitsThreads)
        return MostThreads();
    const SExecutionLimits& chip = compiler_.hardware;
    const bool isPromised = compiler_.client != COMPILER_CLIENT_TYPE::OpenCL && lanes == 32;
    const uint32_t parts = isPromised ? 1 : std::max(chip.groups, 1u);
    const uint32_t units = std::max(chip.pooledUnits, (chip.executionUnits + parts - 1) / parts);
    return std::max(MostThreads(), chip.threadsPerUnit * units);
}

// Threads that wait for each other have to run together. Runtimes that require a width know how many fit.
bool CComputeCompileDriver::HasRoom(uint32_t lanes) const
{
    return properties_.requiredWidth != 0 || !Synchronizes(lanes) ||
           GroupSize() <= lanes * MostThreadsSomewhere(lanes);
}

uint32_t CComputeCompileDriver::NeededWidth() const
{
    const uint32_t size = GroupSize(), most = MostThreads();
    uint32_t lanes = size <= 8 * most ? 8 : size <= 16 * most ? 16 : 32;
    if (lanes == 32 && properties_.use.excludesWidth32 && HasRoom(16))
        lanes = 16;
    if (GenerationOf(compiler_.platform) == Generation::FamA) {
        if (lanes == 32 && !KeepsWidestThreads(compiler_.platform) && !Synchronizes(32))
            lanes = 16;
        if (lanes == 16 && !Synchronizes(16)) {
            const uint32_t threads = (size + 7) / 8;
            const bool fits = size % 8 != 0 ? threads <= kMostInDirection
                                            : threads > kMostInDirection && FillsRectangle(threads);
            lanes = fits ? 8 : 16;
        }
    }
    constexpr uint32_t kLargeGroup = 512; // 64 threads of eight lanes
    const bool isLarge = GenerationOf(compiler_.platform) == Generation::FamD && size > kLargeGroup;
    return std::max(lanes, isLarge ? 16u : LeastWidth());
}

// Where nothing else decides.
uint32_t CComputeCompileDriver::LeastWidth() const
{
    return properties_.use.needsWidth16 || properties_.use.sharesRequests ? 16 : 8;
}

CComputeCompileDriver::WidthChoice CComputeCompileDriver::ChooseWidth() const
{
    WidthChoice choice{NeededWidth(), 16};
    if (compiler_.client == COMPILER_CLIENT_TYPE::OpenCL) {
        if (properties_.requiredWidth != 0)
            choice = {properties_.requiredWidth, properties_.requiredWidth};
        else
            choice = {Synchronizes(8) ? choice.needed : LeastWidth(), 32};
    } else if (choice.needed == 32 ||
               (choice.needed == 16 && Synchronizes(16) && GroupSize() > 16 * MostThreads() * 85 / 100)) {
        choice.first = 32;
    }
    // Arrays that find registers in a narrower kernel only would go to memory.
    const CShaderIndexedTempDecl& arrays = *program_.indexedTemporaries;
    const auto marks = [&](uint32_t lanes) { return arrays.GetMarkedCount(std::countr_zero(lanes / 8)); };
    for (uint32_t lanes = 16; lanes >= choice.needed && lanes >= 8; lanes /= 2)
        if (choice.first > lanes && marks(choice.first) < marks(lanes))
            choice.first = lanes;
    return choice;
}

// Whether a kernel is worth its compile that is wider than need be.
bool CComputeCompileDriver::AllowsWidth(uint32_t lanes) const
{
    const bool isOpenCL = compiler_.client == COMPILER_CLIENT_TYPE::OpenCL;
    const uint32_t instructions = program_.mainProgram->GetInstructionCount();
    if (program_.use.hasCalls || (properties_.group.isDeclared && properties_.group.Product() <= lanes / 2))
        return false;
    if (lanes == 16)
        return instructions <= 8192;
    constexpr uint32_t kMostPrivateBytes = 256;
    return !properties_.use.excludesWidth32 && !properties_.use.sharesRequests &&
           instructions <= (isOpenCL ? 2048u : 4096u) && properties_.privateBytes <= kMostPrivateBytes;
}

} // namespace OXA
