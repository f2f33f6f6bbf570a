/*
 * Checks how DescribeHardware turns a platform and an adapter's report into flags and limits. A
 * Gpu holds the input in short form, With makes variants of the four base chips, and Describe
 * fills the real structures and returns the status along with both results. The tests then compare
 * unit and thread counts, workarounds, feature flags and refusals.
 */
#include "device/hardware_info.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <vector>

namespace OXA {
namespace {

using enum AdapterFeature;

// The defaults stand for an adapter that reports no features and no counts. Tests that care about
// an early chip set the revision themselves.
struct Gpu
{
    ProductFamily product;
    RenderCoreFamily family;
    uint16_t revision = 2;
    std::vector<AdapterFeature> features = {};
    uint32_t units = 0, threads = 0, useGroups = 0, groups = 0;
    uint32_t overrides = 0;
};

// The flags and limits mean something only if the status is good, so tests that expect success in
// doubtful cases look at it first.
struct Description
{
    ErrorCode status;
    SHardwareFlags flags;
    SHardwareInfo info;
};

Description Describe(const Gpu& gpu)
{
    PLATFORM_STR platform = {};
    platform.product = gpu.product;
    platform.renderCore = gpu.family;
    platform.revision = gpu.revision;
    _SOxaAdapterInfo adapter = {};
    // The enumerator is the number of the bit, so it has to be below 32.
    for (AdapterFeature feature : gpu.features)
        adapter.features |= 1u << static_cast<uint32_t>(feature);
    adapter.executionUnits = gpu.units;
    adapter.threads = gpu.threads;
    adapter.useGroups = gpu.useGroups;
    adapter.groups = gpu.groups;
    adapter.workaroundOverrides = gpu.overrides;
    Description description;
    description.status = DescribeHardware(platform, adapter, description.flags, description.info);
    return description;
}

const Gpu kFamA = {ProductFamily::Product13, RenderCoreFamily::FamA};
const Gpu kFamB = {ProductFamily::KRT, RenderCoreFamily::FamB};
const Gpu kFamC = {ProductFamily::NEB, RenderCoreFamily::FamC};
const Gpu kFamD = {ProductFamily::Product19, RenderCoreFamily::FamD};

// Replaces the features and all four counts, also those left at zero, but keeps product, family,
// revision and overrides of the chip it is given.
Gpu With(Gpu gpu, std::vector<AdapterFeature> features, uint32_t units = 0, uint32_t threads = 0,
         uint32_t useGroups = 0, uint32_t groups = 0)
{
    gpu.features = std::move(features);
    gpu.units = units;
    gpu.threads = threads;
    gpu.useGroups = useGroups;
    gpu.groups = groups;
    return gpu;
}

TEST(HardwareInfo, LevelsAndAdapterCountsShapeTheChip)
{
    const Gpu tul = {ProductFamily::TUL, RenderCoreFamily::FamC};
    const Gpu product15 = {ProductFamily::Product15, RenderCoreFamily::FamA};
    struct Case
    {
        const char* name;
        Gpu gpu;
        uint32_t units, first, groups, threads, vertexThreads;
    };
    // In these rows the first group has the units divided by the groups, rounded down: 47 units in
    // 6 groups give 7, and a single unit in 6 groups gives 0. Seven reported groups on FamC come
    // out as 6, so the same 24 units have 4 in the first group instead of 8.
    for (const Case& c : std::initializer_list<Case>{
             {"FamA", kFamA, 16, 8, 2, 128, 128},
             {"FamA small", With(kFamA, {Level5}), 6, 6, 1, 36, 36},
             {"FamA product 15", product15, 4, 4, 1, 32, 36},
             {"FamB", kFamB, 20, 10, 2, 140, 280},
             {"FamB levels add up", With(kFamB, {Level5, Level8}), 40, 10, 4, 280, 70},
             {"FamC", kFamC, 47, 7, 6, 329, 504},
             {"FamC counted", With(kFamC, {Level8}, 24, 168, 0, 3), 24, 8, 3, 168, 504},
             {"FamC too many groups", With(kFamC, {Level8}, 24, 168, 0, 7), 24, 4, 6, 168, 504},
             {"TUL counted", With(tul, {Level5}, 10, 60), 10, 5, 2, 60, 80},
             {"FamD first level wins", With(kFamD, {Level5, Level8}), 12, 6, 2, 84, 336},
             {"FamD low power", With(kFamD, {Level16}), 12, 6, 2, 72, 56},
             {"FamD odd units", With(kFamD, {}, 23, 161, 1, 3), 23, 7, 3, 161, 336},
             {"FamD one unit", With(kFamD, {}, 1, 7), 1, 0, 6, 7, 336},
         }) {
        SCOPED_TRACE(c.name);
        const Description gpu = Describe(c.gpu);
        ASSERT_TRUE(Ok(gpu.status));
        EXPECT_EQ(gpu.info.executionUnits, c.units);
        EXPECT_EQ(gpu.info.unitsInFirstGroup, c.first);
        EXPECT_EQ(gpu.info.groups, c.groups);
        EXPECT_EQ(gpu.info.threads, c.threads);
        EXPECT_EQ(gpu.info.maxVertexThreads, c.vertexThreads);
    }
}

TEST(HardwareInfo, WorkaroundsReachTheLimits)
{
    // A copy that differs from kFamC in its revision alone, 0 instead of 2, so the change in
    // hasSystemScratch comes from that.
    Gpu earlyC = kFamC;
    earlyC.revision = 0;
    EXPECT_EQ(Describe(earlyC).info.hasSystemScratch, 0u);
    EXPECT_EQ(Describe(kFamC).info.hasSystemScratch, 1u);
    EXPECT_EQ(Describe(kFamD).info.minGeometryThreads, 8u);
}

// Both chips ask for FewThreads and Feature19 and set the two lowest override bits, yet each
// family takes only its own share. FamD drops FewThreads, FamA drops Feature19 and the override
// for ReportsResourceUse.
TEST(HardwareInfo, TakesTheFeaturesAndOverridesOfItsGeneration)
{
    Gpu gpu = With(kFamD, {FewThreads, Feature19, Feature20});
    gpu.overrides = 3;
    const SHardwareFlags late = Describe(gpu).flags;
    EXPECT_FALSE(late.Has(FewThreads));
    EXPECT_TRUE(late.Has(Feature19));
    EXPECT_TRUE(late.Has(Workaround::ReportsResourceUse));
    EXPECT_TRUE(late.Has(Workaround::NoRefactoring));

    gpu = With(kFamA, {FewThreads, Feature19});
    // Set again because the assignment above replaced the whole Gpu, and kFamA has no overrides.
    gpu.overrides = 3;
    const SHardwareFlags early = Describe(gpu).flags;
    EXPECT_TRUE(early.Has(FewThreads));
    EXPECT_FALSE(early.Has(Feature19));
    EXPECT_FALSE(early.Has(Workaround::ReportsResourceUse));
    EXPECT_TRUE(early.Has(Workaround::NoRefactoring));
}

// Most of these pair a product with a family it does not belong to. The last pair is accepted in
// the table of counts above, so here it is the feature FirstVariant that brings the failure.
TEST(HardwareInfo, RefusesProductsThatTheGenerationDoesNotHave)
{
    for (const Gpu& gpu : {
             Gpu{ProductFamily::Product20, RenderCoreFamily::FamD},
             Gpu{ProductFamily::NEB, RenderCoreFamily::FamA},
             Gpu{ProductFamily::KRT, RenderCoreFamily::FamC},
             Gpu{ProductFamily::Product13, static_cast<RenderCoreFamily>(8)},
             With({ProductFamily::Product15, RenderCoreFamily::FamA}, {FirstVariant}),
         })
        EXPECT_EQ(Describe(gpu).status, ErrorCode::Failure);
}

} // namespace
} // namespace OXA
