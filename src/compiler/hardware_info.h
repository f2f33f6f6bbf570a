// The GPU as the compiler sees it: its generation, its feature and workaround bits, and its counts
// and limits. All three are fixed when the compiler object is created.
#pragma once

#include "client_types.h"
#include "compiler/workarounds.h"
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
    FirstVariant = 0, // of products 13 and 14
    Level5 = 5,       // configuration levels: how much of the full chip is there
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

// What code generation needs to know of one execution unit and of the chip around it.
// Every word is part of the record; those named "carried" have no reader.
struct SExecutionLimits
{
    uint32_t clipDistances;
    uint32_t generalRegisters;
    uint32_t allocationParameter;
    uint32_t executionUnits;
    uint32_t unitsInFirstGroup;
    uint32_t unitsPerGroup;
    uint32_t groups;
    uint32_t unitsWithSaveArea;
    uint32_t threadsPerUnit;
    uint32_t pooledUnits; // units that share a thread group on low-power chips
    uint32_t carried40[3];
    int32_t minJumpDistance;
    int32_t maxJumpDistance;
    uint32_t minScratchBytes;
    uint32_t carried46[2];
    uint32_t unrollBudget;
    uint32_t pixelThreadBudget;
    uint32_t kernelAlignment;
    uint32_t lastBindingTableIndex;
    uint32_t mergedLoadSizes[4];      // a count, then the sizes
    uint32_t mergedComponentSizes[3]; // likewise
    uint32_t joinsGroups;
};

struct SHardwareInfo : SExecutionLimits
{
    uint32_t minVertexThreads;
    uint32_t maxVertexThreads;
    uint32_t minHullThreads;
    uint32_t maxHullThreads;
    uint32_t carried4;
    uint32_t carried5;
    uint32_t minDomainThreads;
    uint32_t maxDomainThreads;
    uint32_t minGeometryThreads;
    uint32_t maxGeometryThreads;
    uint32_t minPixelThreads;
    uint32_t maxPixelThreads;
    uint32_t minComputeThreads;
    uint32_t maxComputeThreads;
    uint32_t carried14;
    uint32_t threads; // of the whole chip
    uint32_t carried16;
    uint32_t levelBytes;
    uint32_t carried18;
    uint32_t pushConstantBytes;
    uint32_t samplersPerGroup;
    uint32_t carried21;
    uint32_t registerBytes;
    uint32_t sharedMemoryGranularity;
    uint32_t carried24;
    uint32_t scratchBudget;
    uint32_t carried26;
    uint32_t floatConstants;
    uint32_t integerConstants;
    uint32_t boolConstants;
};

// Fills both records from what the client passed in. Fails for a product that the generation
// does not have.
ErrorCode DescribeHardware(const PLATFORM_STR& platform, const _SOxaAdapterInfo& adapter,
                           SHardwareFlags& flags, SHardwareInfo& info);

} // namespace OXA
