// Runs the threads of a compute group as the compile's record says, for the clients of all interfaces.
#pragma once

#include "client_types.h"
#include "device/compiler.h"
#include "frontend/record_checks.h"
#include "output_compute.h"
#include "shared/kernel/shared_units.h"
#include "shared/kernel/thread_group.h"
#include "shared/platform.h"

#include <gmock/gmock.h>

#include <array>
#include <bit>
#include <cstring>
#include <vector>

namespace OXA::TestTools {

constexpr unsigned kSharedMemory = 254; // in the binding table

// FamD has twice as many barriers.
inline uint32_t BarrierOf(RenderCoreFamily family)
{
    return family == RenderCoreFamily::FamD ? 0x85000000 : 0x05000000;
}

// As a chip has them that holds one such group at once, with threads of so many lanes. With few registers
// most values go through memory, and many of them lie far off.
inline void LimitThreads(CShaderCompiler& compiler, uint32_t groupLanes, uint32_t threadLanes,
                         bool hasFewRegisters)
{
    constexpr uint32_t kFewPlaces = 40; // of spilled values that messages reach in the usual way
    if (hasFewRegisters) {
        compiler.hardware.generalRegisters = threadLanes == 8 ? 64 : 80; // an array may take 40 of them
        compiler.hardware.spillRegisters = kFewPlaces;
    }
    const uint32_t threads = (groupLanes + threadLanes - 1) / threadLanes;
    compiler.hardware.unitsInFirstGroup = 1;
    // With a thread more they may have 16, too.
    compiler.hardware.threadsPerUnit = std::max(threads + (threadLanes == 16), 2u);
}

// Where the threads of a group have their scratch memory: 2^n KB each. What lies between them is nobody's.
// Some chips leave nothing there, and tell threads places that are made for n + 1 KB.
struct ScratchPlaces
{
    uint32_t first, bytes;
    bool isCrowded;

    uint32_t Kilobytes() const { return std::max(bytes / 1024, 1u); }
    uint32_t Of(uint32_t thread) const { return first + thread * (isCrowded ? 1 : 2) * 1024 * Kilobytes(); }
    uint32_t SizeField() const { return static_cast<uint32_t>(std::countr_zero(Kilobytes())); }
    // The lowest bits have the thread's number.
    uint32_t ToldTo(uint32_t thread) const
    {
        return thread + (isCrowded ? first + thread * 1024 * (SizeField() + 1) : Of(thread));
    }
};

// The first register of a thread. The rest of it has a meaning to the hardware only.
inline std::array<uint32_t, 8> ThreadHeader(uint32_t barrier, const std::array<uint32_t, 3>& group,
                                            const ScratchPlaces& scratch, uint32_t thread)
{
    return {0x70C31511,
            group[0],
            barrier | 0x30A5C3E7,
            0x5A5A5A50 | scratch.SizeField(),
            0xA5A5A5A5,
            scratch.ToldTo(thread),
            group[1],
            group[2]};
}

// Half of a group's last thread may have no lanes. What the kernel reads for all of them at once may then lie
// anywhere.
inline bool HasEmptyHalf(uint32_t groupLanes, uint32_t width)
{
    return width == 32 && (groupLanes - 1) % width < width / 2;
}

// `shared` has the registers that the driver fills, which are the same for all threads. It begins with those
// that a pipeline of Direct3D 12 prepares, which the record doesn't count.
inline void RunThreadGroup(const PLATFORM_STR& platform, const SCompilerOutputComputeShader_FamA& core,
                           const std::vector<uint8_t>& shared, const std::array<uint32_t, 3>& group,
                           SharedUnits& units, uint32_t preparedRegisters = 0, bool mayCopyUndefined = false)
{
    constexpr uint32_t kRegisterBytes = 32, kScratch = 0x5400;
    const RenderCoreFamily family = platform.renderCore;
    EXPECT_EQ(core.kernelBytes % 64, 0u); // where another kernel may begin
    if (core.sharedMemoryBytes != 0)
        units.surfaces[kSharedMemory] = Surface::Zeros(core.sharedMemoryBytes);
    std::vector<uint8_t> payload(core.payloadBytes);
    if (core.payload)
        std::memcpy(payload.data(), core.payload, payload.size());
    ASSERT_EQ(shared.size(), (core.sharedRegisters + preparedRegisters) * kRegisterBytes);

    // The group may end within a thread.
    const uint32_t width = 8u << core.simdWidth, last = core.groupThreads - (core.threads - 1) * width;
    ThreadGroup threads({static_cast<const uint8_t*>(core.kernel), core.kernelBytes},
                        static_cast<Family>(family), units.Target(), core.threads, ~0u >> (32 - width),
                        ~0u >> (32 - last));
    threads.barrier = BarrierOf(family);
    threads.hasBarrier = core.waitsForThreads;
    units.forgivesBounds |= HasEmptyHalf(core.groupThreads, width);
    size_t place = family == RenderCoreFamily::FamA ? 0 : core.sharedRegisters * kRegisterBytes;
    const bool isCrowded = AdapterOf(platform).features >> int(AdapterFeature::CrowdsScratch) & 1;
    const ScratchPlaces scratch{kScratch, core.scratchBytes, isCrowded};
    for (uint32_t i = 0; i < core.threads; ++i) {
        units.PutScratch(scratch.Of(i), core.scratchBytes);
        threads[i].halfSpacing = HalfSpacingOf(platform);
        threads[i].SetRegister(0, ThreadHeader(*threads.barrier, group, scratch, i));
        // Some bring everything in one piece, which the driver has filled.
        if (family == RenderCoreFamily::FamA)
            std::ranges::copy(shared, payload.begin() + place);
        const uint32_t bytes = core.payloadRegisters * kRegisterBytes;
        std::vector<uint8_t> own(payload.begin() + place, payload.begin() + place + bytes);
        place += bytes;
        if (family != RenderCoreFamily::FamA)
            own.insert(core.ownRegistersFirst ? own.end() : own.begin(), shared.begin(), shared.end());
        std::vector<uint32_t> dwords(own.size() / sizeof(uint32_t));
        std::ranges::copy(own, reinterpret_cast<uint8_t*>(dwords.data()));
        for (uint32_t reg = 0; reg < dwords.size() / 8; ++reg)
            threads[i].SetRegister(1 + reg, std::span(dwords).subspan(8 * reg, 8));
    }
    EXPECT_EQ(place, payload.size());
    threads.Run();
    ExpectMemoryOf(core.common, units);
    // Lanes behind the end of the group have nothing in them.
    const uint32_t whole = core.threads - (last != width);
    for (uint32_t i = 0; i < whole && !mayCopyUndefined; ++i)
        EXPECT_THAT(threads[i].notes, testing::IsEmpty());
}

} // namespace OXA::TestTools
