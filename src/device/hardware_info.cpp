// The counts and limits of each generation and how configuration levels and adapters change them.
#include "device/hardware_info.h"

#include <iterator>

namespace OXA {
namespace {

using Field = uint32_t SHardwareInfo::*;

struct GenerationRow
{
    // A pointer to member, so that one loop can fill fields of both SHardwareInfo and its base.
    Field field;
    uint32_t values[4]; // FamA to FamD
};

// clang-format off
constexpr GenerationRow kDefaults[] = {
    {&SHardwareInfo::maxVertexThreads,        {    128,     280,     504,     336}},
    {&SHardwareInfo::maxHullThreads,          {    128,     256,     504,     336}},
    {&SHardwareInfo::maxDomainThreads,        {    128,     280,     504,     336}},
    {&SHardwareInfo::minGeometryThreads,      {      1,       1,       2,       2}},
    {&SHardwareInfo::maxGeometryThreads,      {    128,     256,     504,     336}},
    {&SHardwareInfo::minPixelThreads,         {      8,       8,       2,       2}},
    {&SHardwareInfo::maxPixelThreads,         {    172,     204,      64,      64}},
    {&SHardwareInfo::threads,                 {    128,     140,     329,     329}},
    {&SHardwareInfo::sharedMemoryGranularity, {   4096,    4096,    4096,    1024}},
    {&SHardwareInfo::integerConstants,        {     16,      16,      32,      32}},
    {&SHardwareInfo::executionUnits,          {     16,      20,      47,      47}},
    {&SHardwareInfo::unitsInFirstGroup,       {      8,      10,       7,       7}},
    {&SHardwareInfo::groups,                  {      2,       2,       6,       6}},
    {&SHardwareInfo::unitsWithSaveArea,       {     16,      64,      64,      64}},
    {&SHardwareInfo::threadsPerUnit,          {      8,       7,       7,       7}},
    {&SHardwareInfo::unrollBudget,            {  32768,   49152,   49152,   49152}},
    {&SHardwareInfo::pixelThreadBudget,       {   8192,   16384,   16384,   16384}},
    {&SHardwareInfo::lastBindingTableIndex,   {    253,     249,     252,     239}},
    {&SHardwareInfo::hasSystemScratch,        {      0,       0,       1,       1}},
};
// clang-format on

SHardwareInfo DefaultsOf(Generation generation)
{
    // Fields without a row in kDefaults keep the initial values of their declarations, such as 128
    // general registers.
    SHardwareInfo info;
    // FamA gives column 0 and FamD column 3. Unknown would wrap to a huge index, so the caller has
    // to refuse it first.
    const uint32_t column = static_cast<uint32_t>(generation) - static_cast<uint32_t>(Generation::FamA);
    for (const GenerationRow& row : kDefaults)
        info.*row.field = row.values[column];
    // Jump fields hold 16 bits on the first two generations.
    const bool shortJumps = generation <= Generation::FamB;
    // The wide range is symmetric, while the short one goes from -32768 to 32767.
    info.minJumpDistance = shortJumps ? INT16_MIN : -INT32_MAX;
    info.maxJumpDistance = shortJumps ? INT16_MAX : INT32_MAX;
    return info;
}

// What a configuration level has in place of the full chip. Zero keeps the default.
struct Level
{
    AdapterFeature feature;
    uint32_t units, unitsInFirstGroup, groups, threads;
    uint32_t stageThreads = 0; // of vertex, hull, domain and geometry alike
    uint32_t threadsPerUnit = 0;
    uint32_t pooledUnits = 0;
};

void SetStageThreads(SHardwareInfo& info, uint32_t threads)
{
    info.maxVertexThreads = info.maxHullThreads = info.maxDomainThreads = info.maxGeometryThreads = threads;
}

// Since zero means "keep", a level can't set a field to 0.
void Override(uint32_t& value, uint32_t replacement)
{
    if (replacement)
        value = replacement;
}

void Apply(const Level& level, SHardwareInfo& info)
{
    Override(info.executionUnits, level.units);
    Override(info.unitsInFirstGroup, level.unitsInFirstGroup);
    Override(info.groups, level.groups);
    Override(info.threads, level.threads);
    Override(info.threadsPerUnit, level.threadsPerUnit);
    Override(info.pooledUnits, level.pooledUnits);
    if (level.stageThreads)
        SetStageThreads(info, level.stageThreads);
}

// Levels are listed by precedence: an adapter that reports several gets the first.
template <size_t Count>
void ApplyFirst(const Level (&levels)[Count], const SHardwareFlags& flags, SHardwareInfo& info)
{
    // At most one level applies, and without a match the record stays as it is. A TUL adapter with
    // Level5 and Level8 gets 8 units, not 16.
    for (const Level& level : levels)
        if (flags.Has(level.feature))
            return Apply(level, info);
}

using enum AdapterFeature;
// The zeros keep the 2 groups that AdjustFamC sets beforehand. Threads are units times the default
// of 7: 8 * 7 = 56.
constexpr Level kLevelsTUL[] = {
    {Level5, 8, 4, 0, 56},
    {Level7, 12, 6, 0, 84},
    {Level8, 16, 8, 0, 112},
};
constexpr Level kLevelsFamC[] = {
    {Level5, 12, 6, 2, 84},
    {Level6, 18, 6, 3, 126},
    {Level7, 23, 7, 3, 161},
};
// Level7 to Level9 keep 7 units in the first group. The last three rows lower threadsPerUnit to 6,
// which their totals follow: 18 * 6 = 108. They also replace the stage threads and pool units,
// which the rows above leave alone.
constexpr Level kLevelsFamD[] = {
    {Level5, 12, 6, 2, 84},
    {Level6, 18, 6, 3, 126},
    {Level7, 23, 0, 3, 161},
    {Level8, 47, 0, 6, 329},
    {Level9, 71, 0, 9, 497},
    {Level15, 18, 6, 3, 108, 112, 6, 9},
    {Level16, 12, 6, 2, 72, 56, 6, 12},
    {Level17, 24, 8, 3, 144, 112, 6, 12},
};

void SetPixelThreads(SHardwareInfo& info, uint32_t least, uint32_t most)
{
    info.minPixelThreads = least;
    info.maxPixelThreads = most;
}

// Writes all three values as they come, zeros too, unlike Override. The thread count isn't derived
// from them, so callers set it themselves.
void SetUnits(SHardwareInfo& info, uint32_t units, uint32_t unitsInFirstGroup, uint32_t groups)
{
    info.executionUnits = units;
    info.unitsInFirstGroup = unitsInFirstGroup;
    info.groups = groups;
}

void AdjustFamA(const SHardwareFlags& flags, const PLATFORM_STR& platform, SHardwareInfo& info)
{
    if (flags.Has(Level5)) {
        SetStageThreads(info, 36);
        SetPixelThreads(info, 4, 48);
        SetUnits(info, 6, 6, 1);
        info.threads = 36;
        info.threadsPerUnit = 6;
    }
    // Stands behind Level5 so that the product wins when both apply. It has to set threadsPerUnit
    // back to 8, because the level leaves 6 there; 4 units * 8 = 32 threads.
    if (platform.product == ProductFamily::Product15) {
        SetStageThreads(info, 36);
        SetPixelThreads(info, 4, 48);
        SetUnits(info, 4, 4, 1);
        info.threads = 32;
        info.unitsWithSaveArea = 4;
        info.threadsPerUnit = 8;
    }
    // Comes last to cap what the level or product chose. Hull and domain threads keep their
    // values.
    if (flags.Has(FewThreads))
        info.maxVertexThreads = info.maxGeometryThreads = info.maxPixelThreads = 30;
}

// The levels add up here: a larger one keeps what a smaller one set and it doesn't.
void AdjustFamB(const SHardwareFlags& flags, SHardwareInfo& info)
{
    // unitsInFirstGroup keeps its default of 10, as all 10 units are in the one group.
    if (flags.Has(Level5)) {
        SetStageThreads(info, 70);
        SetPixelThreads(info, 4, 102);
        info.threads = 70;
        info.executionUnits = 10;
        info.groups = 1;
    }
    // Stage and pixel threads aren't touched: with Level5 they stay at 70 and 102, without it at
    // the defaults of the generation.
    if (flags.Has(Level6)) {
        SetUnits(info, 12, 6, 2);
        info.threads = 84;
    }
    // 40 units in 4 groups are 10 for each, the default that unitsInFirstGroup keeps if Level8 is
    // the only level.
    if (flags.Has(Level8)) {
        SetPixelThreads(info, 16, 408);
        info.threads = 280;
        info.executionUnits = 40;
        info.groups = 4;
    }
}

// Both counts must be there; an adapter that gives just one of them is treated as if it gave none,
// and the level's values stand.
bool CountsUnits(const _SOxaAdapterInfo& adapter)
{
    return adapter.executionUnits != 0 && adapter.threads != 0;
}

void AdjustFamC(const SHardwareFlags& flags, const _SOxaAdapterInfo& adapter, const PLATFORM_STR& platform,
                SHardwareInfo& info)
{
    // These values replace the column of the generation before a level is applied, because the
    // levels of TUL leave groups and stage threads as they find them.
    if (platform.product == ProductFamily::TUL) {
        SetStageThreads(info, 80);
        SetUnits(info, 16, 8, 2);
        info.threads = 112;
        ApplyFirst(kLevelsTUL, flags, info);
        // Counts from the adapter win over the level, so they come after it. Halving fits because
        // groups is 2 here whichever level applied: 12 units give 6 in the first group.
        if (CountsUnits(adapter)) {
            SetUnits(info, adapter.executionUnits, adapter.executionUnits / 2, info.groups);
            info.threads = adapter.threads;
        }
    } else {
        ApplyFirst(kLevelsFamC, flags, info);
    }
    if (flags.Has(Workaround::NoJoinedGroups))
        info.hasSystemScratch = 0;
    if (flags.Has(Workaround::EightGeometryThreads))
        info.minGeometryThreads = 8;
    if (platform.product == ProductFamily::NEB && CountsUnits(adapter)) {
        // The adapter's group count is taken only with Level8, and only if it doesn't exceed the
        // count found so far. The test for zero also protects the division below. With 40 units
        // and 5 groups the first group gets 8; if the 6 default groups stay, 40 / 6 gives 6.
        const bool fewerGroups = flags.Has(Level8) && adapter.groups != 0 && adapter.groups <= info.groups;
        const uint32_t groups = fewerGroups ? adapter.groups : info.groups;
        SetUnits(info, adapter.executionUnits, adapter.executionUnits / groups, groups);
        info.threads = adapter.threads;
    }
}

void AdjustFamD(const SHardwareFlags& flags, const _SOxaAdapterInfo& adapter, SHardwareInfo& info)
{
    ApplyFirst(kLevelsFamD, flags, info);
    if (CountsUnits(adapter)) {
        // Otherwise the groups of the level or the default remain. None of these is 0, so the
        // division below has a valid divisor.
        if (adapter.useGroups != 0 && adapter.groups != 0)
            info.groups = adapter.groups;
        // With an odd count, one unit is missing from the first group.
        const uint32_t odd = adapter.executionUnits % 2;
        // Rounding up to an even count first gives the size of a full group: 23 units in 3 groups
        // make 24 / 3 = 8, and the first group then has 7.
        SetUnits(info, adapter.executionUnits, (adapter.executionUnits + odd) / info.groups, info.groups);
        // With more groups than units the quotient can be 0, as for 1 unit in 3 groups, and the
        // decrement would wrap.
        if (odd && info.unitsInFirstGroup)
            --info.unitsInFirstGroup;
        info.threads = adapter.threads;
    }
    if (flags.Has(Workaround::EightGeometryThreads))
        info.minGeometryThreads = 8;
}

// The features that each pair of generations takes over from the adapter.
constexpr uint32_t kFeaturesFamAB = 0x3FFFF;
// Leaves out bits 14 and 18, so FewThreads has no effect from FamC on. Bits 19 and 20 pass here,
// while the mask of FamA and FamB ends at bit 17.
constexpr uint32_t kFeaturesFamCD = 0x1BBFFF;

} // namespace

// Flags come before the counts, because the adjustments read levels and workarounds from them. If
// the product is refused, flags has already been overwritten, but info is untouched.
ErrorCode DescribeHardware(const PLATFORM_STR& platform, const _SOxaAdapterInfo& adapter,
                           SHardwareFlags& flags, SHardwareInfo& info)
{
    const Generation generation = GenerationOf(platform);
    if (generation == Generation::Unknown)
        return Refused();
    const bool later = generation >= Generation::FamC;
    flags = {};
    flags.adapterFeatures = adapter.features & (later ? kFeaturesFamCD : kFeaturesFamAB);
    // Gets the masked features, so a bit that the generation doesn't take over can't influence the
    // workarounds.
    if (!SetProductWorkarounds(platform, flags.adapterFeatures, flags.workarounds))
        return Refused();
    // The client's overrides only add workarounds to those of the product. Bit 0 counts from FamC
    // on, bit 1 for every generation.
    if (later && (adapter.workaroundOverrides & 1) != 0)
        flags.workarounds.Set(Workaround::ReportsResourceUse);
    if ((adapter.workaroundOverrides & 2) != 0)
        flags.workarounds.Set(Workaround::NoRefactoring);

    // Replaces the whole record, so it must precede the adjustments, which change only some fields
    // and rely on the defaults for the rest.
    info = DefaultsOf(generation);
    switch (generation) {
    case Generation::FamA:
        AdjustFamA(flags, platform, info);
        break;
    case Generation::FamB:
        AdjustFamB(flags, info);
        break;
    case Generation::FamC:
        AdjustFamC(flags, adapter, platform, info);
        break;
    default:
        AdjustFamD(flags, adapter, info);
    }
    return ErrorCode::Success;
}

} // namespace OXA
