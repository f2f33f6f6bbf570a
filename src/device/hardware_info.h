// The GPU as the compiler sees it: its generation, its feature and workaround bits, and its counts
// and limits. All three are fixed when the compiler object is created.
#pragma once

#include "client_types.h"
#include "device/workarounds.h"
#include "support/status.h"

namespace OXA {

// Ordered: a later generation compares greater. Every per-generation choice starts here.
enum class Generation : uint8_t
{
    Unknown, // factories return nothing for it
    FamA,
    FamB,
    FamC,
    FamD,
};

// The next family counts as FamC; it is refused where native instructions are encoded.
constexpr Generation GenerationOf(RenderCoreFamily family)
{
    switch (family) {
    case RenderCoreFamily::FamA:
        return Generation::FamA;
    case RenderCoreFamily::FamB:
        return Generation::FamB;
    case RenderCoreFamily::FamC:
    case RenderCoreFamily::Next:
        return Generation::FamC;
    case RenderCoreFamily::FamD:
        return Generation::FamD;
    }
    return Generation::Unknown;
}

constexpr Generation GenerationOf(const PLATFORM_STR& platform) { return GenerationOf(platform.renderCore); }

// Bits of the adapter's feature word.
enum class AdapterFeature : uint8_t
{
    FirstVariant = 0,   // of products 13 and 14
    FoldsAddresses = 1, // of memory with tiles: bit 9 into bit 6
    CrowdsScratch = 3,  // tells compute threads places for their scratch memory that overlap
    Level5 = 5,         // configuration levels: how much of the full chip is there
    Level6 = 6,
    Level7 = 7,
    Level8 = 8,
    Level9 = 9,
    FewThreads = 14,
    Level15 = 15,
    Level16 = 16,
    Level17 = 17,
    Feature19 = 19, // both switch on workarounds
    Feature20 = 20,
};

struct SHardwareFlags
{
    uint32_t adapterFeatures = 0;
    WorkaroundTable workarounds;

    bool Has(Workaround flag) const { return workarounds.Has(flag); }
    bool Has(AdapterFeature feature) const
    {
        return (adapterFeatures >> static_cast<uint32_t>(feature) & 1) != 0;
    }
};

// What code generation needs to know of one execution unit and of the chip around it. Values
// that every product shares stand here, the others come from the generation's column and the
// configuration level.
struct SExecutionLimits
{
    uint32_t generalRegisters = 128;
    uint32_t registerBytes = 32;
    uint32_t allocationParameter = 4;
    uint32_t executionUnits = 0;
    uint32_t unitsInFirstGroup = 0;
    uint32_t groups = 0;
    uint32_t unitsWithSaveArea = 0;
    uint32_t threadsPerUnit = 0;
    uint32_t pooledUnits = 0;       // units that share a thread group on low-power chips
    uint32_t freeHeaderElement = 4; // of general register 0: shaders leave it to system routines
    int32_t minJumpDistance = 0;
    int32_t maxJumpDistance = 0;
    uint32_t minScratchBytes = 1024;
    uint32_t maxScratchBytes = 2097152; // of one thread
    uint32_t spillRegisters = 4096;     // of its scratch memory that plain messages reach
    uint32_t unrollBudget = 0;
    uint32_t pixelThreadBudget = 0;
    uint32_t kernelAlignment = 64;
    uint32_t lastBindingTableIndex = 0;
    uint32_t mergedLoadSizes[4] = {3, 2, 4, 8};   // a count, then the sizes
    uint32_t mergedComponentSizes[3] = {2, 1, 4}; // likewise
    uint32_t hasSystemScratch = 0;
};

struct SHardwareInfo : SExecutionLimits
{
    uint32_t minVertexThreads = 1;
    uint32_t maxVertexThreads = 0;
    uint32_t minHullThreads = 1;
    uint32_t maxHullThreads = 0;
    uint32_t minDomainThreads = 1;
    uint32_t maxDomainThreads = 0;
    uint32_t minGeometryThreads = 0;
    uint32_t maxGeometryThreads = 0;
    uint32_t minPixelThreads = 0;
    uint32_t maxPixelThreads = 0;
    uint32_t threads = 0; // of the whole chip
    uint32_t samplersPerGroup = 4;
    uint32_t sharedMemoryGranularity = 0;
    uint32_t scratchBudget = 4194304; // bytes for the memory of all threads
    uint32_t floatConstants = 256;
    uint32_t integerConstants = 0;
};

// Fills both records from what the client passed in. Fails for a product that the generation
// does not have.
ErrorCode DescribeHardware(const PLATFORM_STR& platform, const _SOxaAdapterInfo& adapter,
                           SHardwareFlags& flags, SHardwareInfo& info);

} // namespace OXA
