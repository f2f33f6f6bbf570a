// Registers whose values live from one position of the code to another.
#include "ir/program/translation_context.h"
#include "passes/analysis/lifetimes.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/copy_coalescing.h"
#include "passes/regalloc/scan/range_building.h"
#include "passes/regalloc/scan/range_placement.h"
#include "passes/regalloc/spill_costs.h"
#include "shared/ir_program_text.h"
#include "shared/processor_time.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>
#include <random>

namespace OXA {
namespace {

using testing::ElementsAre;

// Checks how the live ranges of registers are recorded, compared and built from programs, and
// which places registers get from them. A life is recorded backwards, as here: Need names its last
// position, then Begin its first one, with the register it copies, if any. Several lives of one
// register are therefore given latest first. Some tests fill CLiveRanges by hand in this way,
// others parse a program and let CRangeBuilder do it, in both cases after Initialize. For
// placement, the ranges then go to CRangePlacement, directly or through Placement, which yields
// one place for each group or none at all.
void Live(CLiveRanges& ranges, uint32_t reg, int32_t first, int32_t last,
          uint32_t original = CLiveRanges::kNone)
{
    ranges.Need(reg, last);
    ranges.Begin(reg, {.first = first, .original = original, .isWritten = true});
}

TEST(LiveRanges, ShareRegistersOneAfterTheOther)
{
    CLiveRanges ranges(8, nullptr);
    ASSERT_TRUE(Ok(ranges.Initialize()));
    ASSERT_TRUE(Ok(ranges.AddRange(0, 2, RegisterSpace::Ordinary)));
    ASSERT_TRUE(Ok(ranges.AddRange(4, 4, RegisterSpace::Ordinary)));
    Live(ranges, 0, 3, 7);
    Live(ranges, 1, 3, 5);
    Live(ranges, 5, 8, 9);
    Live(ranges, 6, 6, 6);
    // Both ends of a life count as in use. Register 0 ends at 7 and 5 begins at 8, so these two
    // may share, while 6 lives at a single position inside 3 to 7. A register interferes with
    // itself, too.
    EXPECT_FALSE(ranges.Interferes(0, 5));
    EXPECT_TRUE(ranges.Interferes(0, 6));
    EXPECT_TRUE(ranges.Interferes(5, 5));

    // The shared registers are in use as long as any of their values.
    ranges.JoinGroups(ranges.GroupOf(0), ranges.GroupOf(4), 1);
    // The offset of 1 lays the pair over the second and third of the four registers, so that 0
    // falls together with 5, and 1 with 6. The lives 3 to 7 and 8 to 9 then belong to one shared
    // register.
    EXPECT_EQ(ranges.GroupOf(1), ranges.GroupOf(6));
    // This life is added after the join, so the joined groups must still accept new ones.
    Live(ranges, 7, 4, 4);
    EXPECT_TRUE(ranges.Interferes(0, 7)) << "3 to 9";
    // Register 2 belongs to no added range and has no life, so there is nothing that 7 could
    // overlap.
    EXPECT_FALSE(ranges.Interferes(2, 7)) << "never alive";
}

// Values fit into the holes of others.
TEST(LiveRanges, HaveHoles)
{
    CLiveRanges ranges(4, nullptr);
    ASSERT_TRUE(Ok(ranges.Initialize()));
    // The later life goes in first, then the earlier one, which leaves positions 6 and 7 as a
    // hole. Register 1 fills exactly that hole, while 2 begins at 5, where 0 is still in use.
    Live(ranges, 0, 8, 9);
    Live(ranges, 0, 3, 5);
    Live(ranges, 1, 6, 7);
    Live(ranges, 2, 5, 7);
    EXPECT_FALSE(ranges.Interferes(0, 1));
    EXPECT_TRUE(ranges.Interferes(0, 2));
    // The first and last positions span all lives of the register, holes included.
    EXPECT_EQ(ranges.FirstOf(0), 3);
    EXPECT_EQ(ranges.LastOf(0), 9);
}

// While channels wait for others that run one loop after the other. Thousands of values may, in thousands of
// loops.
TEST(LiveRanges, HaveNoHolesBetweenLoopsWhileInUse)
{
    CLiveRanges ranges(4, nullptr);
    ASSERT_TRUE(Ok(ranges.Initialize()));
    // Need without Begin leaves the life of register 0 open towards the front, so it is in use
    // during both loops. Register 1 gets no such life and is only waited for.
    ranges.Need(0, 9);
    for (const uint32_t waiting : {0, 1})
        for (const int32_t loop : {7, 3})
            ranges.Wait(waiting, loop, loop + 1);
    Live(ranges, 2, 5, 6);
    const auto countParts = [&ranges](uint32_t reg) {
        uint32_t parts = 0;
        // The callback counts and yields false each time, so that the search goes on to the next
        // part instead of stopping at the first.
        ranges.FindPart(reg, [&parts](const CLiveRanges::Segment&) { return ++parts == 0; });
        return parts;
    };
    // One part is the use up to 9, the other covers both waits. If each wait kept a part of its
    // own while the register is in use, the parts would grow with the number of loops.
    EXPECT_EQ(countParts(0), 2u) << "in use, and awaited";
    // Nothing keeps register 1 in use between its waits, so they stay apart as 3 to 4 and 7 to 8.
    // Register 2 fits between them at 5 to 6.
    EXPECT_EQ(countParts(1), 2u);
    EXPECT_FALSE(ranges.Interferes(1, 2));
}

// An instruction reads before it writes, so that a value may end where another one takes its register.
TEST(LiveRanges, TakeOverOldValuesWhereTheyEnd)
{
    struct Case
    {
        const char* what;
        const char* program;
        // Pairs that must end in one class, because the first value ends at the instruction that
        // writes the second, or because one is a copy of the other.
        std::vector<std::pair<uint32_t, uint32_t>> same;
        // Pairs that must stay in different classes, since the first value is still needed when
        // the second is written.
        std::vector<std::pair<uint32_t, uint32_t>> apart;
    };
    // In the first case r1 ends where r3 is written, but r3 is read again after r4, so only the
    // first two join. In the last case r1..2 would end as the old value of r5..6. But its copy
    // r3..4, which is a source of the same instruction, shares its registers once the move is
    // gone, and so r5 must stay apart from r1.
    for (const Case& c : {
             Case{"components",
                  R"(
                 ChannelIndex r1
                 ChannelIndex r2
                 Vec4Move r3.x = r2, old r1.yzw
                 Vec4Move r4.y = r2, old r3.xzw
                 KeepAlive = r3
                 KeepAlive = r4)",
                  {{1, 3}},
                  {{3, 4}}}, // read later
             Case{"sixteen channels",
                  R"(
                 ChannelIndex(16) r1..2
                 ChannelIndex(16) r3..4
                 ScalarCompareU32(16) ; r9 = r1..2, 4 {less}
                 ScalarAddS32(16) r5..6 = r1..2, r1..2, old r3..4; r9 {predicated}
                 KeepAlive = r1..2
                 KeepAlive = r5..6)",
                  {{3, 5}, {4, 6}},
                  {{1, 5}}},
             Case{"predicates",
                  R"(
                 ChannelIndex r1
                 ScalarCompareU32 ; r2 = r1, 4 {less}
                 ScalarCompareU32 r3; r4 = r1, 2; r2 {less} {predicated}
                 ScalarSelect r5 = r1, 7; r4
                 KeepAlive = r5)",
                  {{2, 4}},
                  {}},
             Case{"whose copy is read again behind the first result",
                  R"(
                 ChannelIndex(16) r1..2
                 ScalarCompareU32(16) ; r9 = r1..2, 4 {less}
                 RegisterMove(16) r3..4 = r1..2
                 ScalarFraction(16) r5..6 = r3..4, old r1..2; r9 {predicated}
                 KeepAlive = r5..6)",
                  {{1, 3}},
                  {{1, 5}}},
         }) {
        SCOPED_TRACE(c.what);
        const TestTools::IRProgramText program(c.program);
        CTranslationContext context({}, 2);
        program->context = &context;
        CLiveRanges ranges(10, nullptr);
        // The order matters: the ranges need Initialize before groups are built, and the groups
        // must exist before CRangeBuilder records lives for them. Ten registers cover r0 to r9,
        // the highest that a case names.
        ASSERT_TRUE(Ok(program.status) && Ok(ranges.Initialize()) &&
                    Ok(BuildRegisterGroups(*program, {}, ranges)));
        ASSERT_TRUE(Ok(CRangeBuilder(*program, ranges, false).Run()));
        SCompileOptions options;
        // The last case depends on this option, as its r3..4 must join the r1..2 that it copies.
        options[CompileOption::CoalesceMoves] = 1;
        bool changed = false;
        ASSERT_TRUE(Ok(CCopyCoalescer(context, ranges, nullptr, options).Run(*program, changed)));
        for (const auto& [a, b] : c.same)
            EXPECT_TRUE(ranges.classes.Same(a, b)) << a << " and " << b;
        for (const auto& [a, b] : c.apart)
            EXPECT_FALSE(ranges.classes.Same(a, b)) << a << " and " << b;
    }
}

// As the messages with which a thread may end, that lie at the same place.
TEST(LiveRanges, AreThoseOfAllRegistersThatBecameOne)
{
    const TestTools::IRProgramText program(R"(
        ChannelIndex r1
        ChannelIndex r4
        KeepAlive = r1
        KeepAlive = r4
        ChannelIndex r2
        KeepAlive = r2)");
    CTranslationContext context({}, 1);
    program->context = &context;
    CLiveRanges ranges(5, nullptr);
    ASSERT_TRUE(Ok(program.status) && Ok(ranges.Initialize()) &&
                Ok(BuildRegisterGroups(*program, {}, ranges)));
    // Joined before the lives are built, so the builder has to record them for the shared
    // register. On its own, r2 is written only after the last read of r4. It overlaps r4 just
    // because r1 does.
    ranges.JoinGroups(ranges.GroupOf(1), ranges.GroupOf(2), 0);
    ASSERT_TRUE(Ok(CRangeBuilder(*program, ranges, false).Run()));
    EXPECT_TRUE(ranges.Interferes(2, 4)) << "as 1 does";
}

// Each block has registers that became one, as where thousands of pixels may be discarded.
TEST(LiveRanges, FollowTheLengthOfProgramsWithBlocks)
{
    // Builds a chain of blocks, each with one value that is written and read there, such as r0 in
    // b0 and r2 in b1. The odd registers don't occur in the program. They exist to be merged with
    // the even ones, so that there are as many joined classes as blocks.
    const auto secondsToBuild = [](uint32_t blocks) {
        std::string text;
        for (uint32_t i = 0; i < blocks; ++i) {
            const std::string value = "r" + std::to_string(2 * i);
            text += "b" + std::to_string(i) + (i + 1 < blocks ? " -> b" + std::to_string(i + 1) : "") +
                    "\n ChannelIndex " + value + "\n KeepAlive = " + value + "\n";
        }
        const TestTools::IRProgramText program(text);
        CTranslationContext context({}, 1);
        program->context = &context;
        const uint32_t registers = 2 * blocks;
        EXPECT_TRUE(Ok(program.status) && Ok(FindLifetimes(*program, {registers})));
        // The least of three runs counts, as other work on the machine can only make a run slower.
        double least = 1e9;
        for (uint32_t run = 0; run < 3; ++run) {
            // Each run gets fresh ranges, because the builder fills them. Setting them up and
            // merging stay outside the measured time.
            CLiveRanges ranges(registers, nullptr);
            EXPECT_TRUE(Ok(ranges.Initialize()) && Ok(BuildRegisterGroups(*program, {}, ranges)));
            for (uint32_t reg = 0; reg < registers; reg += 2)
                ranges.classes.Merge(reg, reg + 1);
            const double start = TestTools::ProcessorSeconds();
            EXPECT_TRUE(Ok(CRangeBuilder(*program, ranges, false).Run()));
            least = std::min(least, TestTools::ProcessorSeconds() - start);
        }
        return least;
    };
    // Ten times the blocks should take about ten times as long, whereas quadratic work would take
    // a hundred times. The factor of 35 lies between the two and leaves room for noise.
    EXPECT_LT(secondsToBuild(10000), 35 * secondsToBuild(1000));
}

// What callers keep shares no register with what the function writes. Its inputs end where it reads them.
TEST(LiveRanges, SurroundCalls)
{
    // r1 is alive across the call, r2 is what the function reads, and r3 is a result that the
    // caller reads after the return. r4 never leaves the function.
    const TestTools::IRProgramText program(R"(
        b0
          ChannelIndex r1
          ChannelIndex r2
          FunctionCall = 4, 0, r5
          ScalarAddS32 r6 = r1, r3
          KeepAlive = r6
        function 4
        b0
          ScalarAddS32 r3 = r2, 1
          ScalarAddS32 r4 = r3, 1
          KeepAlive = r4
    )");
    CTranslationContext context({}, 1);
    program->context = &context;
    constexpr uint32_t kRegisters = 7;
    CLiveRanges ranges(kRegisters, nullptr);
    ASSERT_TRUE(Ok(program.status) && Ok(FindLifetimes(*program, {kRegisters, true})) &&
                Ok(ranges.Initialize()) && Ok(BuildRegisterGroups(*program, {}, ranges)) &&
                Ok(CRangeBuilder(*program, ranges, false).Run()));
    // r1 must survive whatever the function writes, which gives the pairs with 3 and 4. r3 and r4
    // interfere although r3 is last read in the function where r4 is written, because the caller
    // reads r3 again.
    for (const auto& [a, b] : {std::pair(1, 2), {1, 3}, {1, 4}, {1, 5}, {3, 4}})
        EXPECT_TRUE(ranges.Interferes(a, b)) << a << " and " << b;
    // r2 ends at the addition that writes r3, so the result may take its register. Likewise r1 and
    // r3 both end where r6 is written.
    for (const auto& [a, b] : {std::pair(2, 3), {2, 4}, {2, 6}, {4, 6}, {1, 6}, {3, 6}})
        EXPECT_FALSE(ranges.Interferes(a, b)) << a << " and " << b;
}

// Runs one placement over ranges that a test has prepared and keeps its result. Several may be
// made from the same ranges to compare rules.
struct Placement
{
    Placement(CLiveRanges& ranges, const std::function<void(SPlacingRules&)>& change, bool goesBack = false)
    {
        // The rules and the context need a program, but the lives come from the given ranges
        // alone, so the smallest one will do.
        const TestTools::IRProgramText program("KeepAlive = r0");
        CTranslationContext context({}, 1);
        program->context = &context;
        SCompileOptions options;
        SPlacingRules rules(*program, {.registers = 8}, options);
        // Called after the defaults are set, so a test may replace the file of eight registers as
        // well as switch rules on.
        change(rules);
        const CDynamicBitSet settled;
        CRangePlacement placement(context, ranges, rules, settled);
        // This belongs to the placement and not to the rules, so the change above can't reach it
        // and it has a parameter of its own.
        placement.goesBack = goesBack;
        // The groups must be sorted before the run. Sorting may renumber them, so the results
        // below follow the sorted order, and tests that can't rely on it look up the index with
        // GroupOf.
        EXPECT_TRUE(Ok(ranges.SortGroups()) && Ok(placement.Run(nullptr, nullptr, {})));
        for (uint32_t i = 0; i < ranges.GroupCount() && placement.hasPlaces; ++i)
            places.push_back(placement.places[ranges.Group(i).first]);
    }
    std::vector<uint32_t> places; // of the groups; empty when one has none
};

// Whoever reads a sampled value waits for it, and so does what takes the registers of the message.
TEST(RangePlacement, SparesTheRegistersOfSamplesForAWhile)
{
    CLiveRanges ranges(6, nullptr);
    // The sample lies at position 25, where register 2 ends.
    ASSERT_TRUE(Ok(ranges.Initialize()) && Ok(ranges.samples.PushBack({25, 2})));
    for (uint32_t reg = 0; reg < 6; ++reg) {
        ASSERT_TRUE(Ok(ranges.AddRange(reg, 1, RegisterSpace::Ordinary)));
        Live(ranges, reg, 10 * static_cast<int32_t>(reg), 10 * static_cast<int32_t>(reg) + 5);
    }
    const auto places = [&ranges](bool rotates, bool behindSamples) {
        return Placement(ranges,
                         [=](SPlacingRules& rules) {
                             rules.rotates = rotates;
                             rules.rotatesBehindSamples = behindSamples;
                         })
            .places;
    };
    // No two lives overlap, as each ends at least five positions before the next begins. Without
    // rotation each value therefore finds place 0 free again.
    EXPECT_THAT(places(false, false), ElementsAre(0, 0, 0, 0, 0, 0));
    EXPECT_THAT(places(true, false), ElementsAre(0, 1, 2, 3, 4, 5));
    // Rotation begins only behind the sample at 25. The values that start at 0, 10 and 20 share
    // place 0, and those at 30, 40 and 50 get 0, 1 and 2.
    EXPECT_THAT(places(true, true), ElementsAre(0, 0, 0, 0, 1, 2));
}

// A pair finds no two places side by side until a value that came before it moves.
TEST(RangePlacement, MovesWhatStandsInTheWay)
{
    CLiveRanges ranges(7, nullptr);
    ASSERT_TRUE(Ok(ranges.Initialize()));
    // The first four values fill the file, and at 10 register 4 takes place 0, the first one free
    // again. At 15 the places 1 and 3 are free, but register 2 stands between them at 2, so the
    // pair of 5 and 6 doesn't fit.
    const std::pair<int32_t, int32_t> lives[] = {{0, 9},   {1, 9},   {2, 30}, {3, 9},
                                                 {10, 30}, {15, 20}, {15, 20}};
    for (uint32_t reg = 0; reg < 7; ++reg)
        Live(ranges, reg, lives[reg].first, lives[reg].second);
    for (uint32_t reg = 0; reg < 6; ++reg)
        ASSERT_TRUE(Ok(ranges.AddRange(reg, reg == 5 ? 2 : 1, RegisterSpace::Ordinary)));
    const auto places = [&ranges](bool repacks) {
        return Placement(ranges,
                         [=](SPlacingRules& rules) {
                             rules.registers = 4;
                             rules.repacks = repacks;
                         })
            .places;
    };
    EXPECT_THAT(places(false), ElementsAre());
    // Register 4 moves from place 0 to 3, which leaves 0 and 1 side by side for the pair.
    EXPECT_THAT(places(true), ElementsAre(0, 1, 2, 3, 3, 0));
}

// Short runs leave some registers free, and those that make room for them find their new places there, too.
TEST(RangePlacement, FindsNoPlaceForRunsLongerThanTheFile)
{
    constexpr uint32_t kLimit = 5;
    Array<uint32_t> places;
    for (uint32_t count = 1; count <= 8; ++count) {
        SRegisterGroup group;
        group.count = count;
        // The callback rejects no place, so only the length decides. Runs of up to five fit at 0.
        // For six to eight the result is the limit itself, one behind the last place, which means
        // that there is none.
        EXPECT_EQ(PlaceAtFirst(group, {.limit = kLimit, .places = places}, {.probe = true},
                               [](uint32_t) { return false; }),
                  count <= kLimit ? 0 : kLimit);
    }
}

// Branches lie in one another. Their values wait in a few places, where others are alive meanwhile, unless
// they are written for all channels.
TEST(RangePlacement, FindsRoomAmongThoseThatWait)
{
    constexpr int32_t kRegisters = 400, kStep = 10, kEnd = kRegisters * kStep;
    std::string text;
    for (int32_t reg = 0; reg < kRegisters; ++reg)
        text += "ChannelIndex r" + std::to_string(reg) + (reg % 7 == 0 ? " {no-mask}\n" : "\n");
    const TestTools::IRProgramText program(text);
    // The ranges keep a pointer to the footprints, which show how each register is written, here
    // every seventh with {no-mask}. They are declared outside the runs, so they outlive all ranges
    // that use them.
    CRegisterFootprints footprints;
    ASSERT_TRUE(Ok(program.status) && Ok(footprints.Reset(kRegisters)));
    for (const CIRInstruction& ir : program.Graph().entry->Instructions())
        footprints.Record(ir);
    std::mt19937 random(1);
    for (uint32_t run = 0; run < 20; ++run) {
        SCOPED_TRACE(run);
        CLiveRanges ranges(kRegisters, &footprints);
        ASSERT_TRUE(Ok(ranges.Initialize()));
        for (int32_t reg = 0; reg < kRegisters; ++reg) {
            ASSERT_TRUE(Ok(ranges.AddRange(reg, 1, RegisterSpace::Ordinary)));
            const int32_t start = reg * kStep, end = start + 1 + random() % 40;
            // The later a value starts, the earlier it comes back, as in nested branches. Register
            // 100 starts at 1000 and returns at 3000 to 3039, while register 110 starts at 1100
            // and returns at 2900 to 2939.
            const int32_t back = kEnd - start + random() % 40;
            // About two of three values wait, if their return lies behind their first life at all.
            // That fails for the second half of the registers, whose start has passed the middle
            // at 2000.
            if (random() % 3 != 0 && end + 1 < back) {
                // Again from back to front: the second life of ten positions, then the wait that
                // fills the gap, and last the first life below.
                ranges.Need(reg, back + kStep);
                ranges.Begin(reg, {.first = back});
                ranges.Wait(reg, end + 1, back - 1);
            }
            Live(ranges, reg, start, end);
        }
        // Near the middle some 130 values wait at once, so 60 registers can't suffice unless
        // waiting values share theirs with others.
        const auto change = [](SPlacingRules& rules) { rules.registers = 60; };
        const std::vector<uint32_t> places = Placement(ranges, change).places;
        // An empty list means that some value found no place, and the checks of pairs below would
        // read past its end.
        ASSERT_EQ(places.size(), kRegisters);
        for (int32_t reg = 0; reg < kRegisters; ++reg)
            for (int32_t other = 0; other < reg; ++other)
                EXPECT_FALSE(places[reg] == places[other] && ranges.Interferes(reg, other))
                    << reg << " and " << other;
    }
}

// Whoever finds its own place taken looks for one that nobody had.
TEST(RangePlacement, KeepsPlacesOfThoseThatFollow)
{
    CLiveRanges ranges(4, nullptr);
    ASSERT_TRUE(Ok(ranges.Initialize()));
    Array<uint32_t> newPlaces; // counted from 1
    for (const uint32_t place : {1, 1, 2, 3}) {
        // Read before the push, so that the size is the index of the new entry and the register at
        // once.
        const uint32_t reg = newPlaces.Size();
        ASSERT_TRUE(Ok(newPlaces.PushBack(place)) && Ok(ranges.AddRange(reg, 1, RegisterSpace::Ordinary)));
        Live(ranges, reg, static_cast<int32_t>(reg), 10);
    }
    const auto change = [&newPlaces](SPlacingRules& rules) {
        rules.newPlaces = &newPlaces;
        rules.keepsPlaces = true;
    };
    // All four are alive together until 10. Registers 0 and 1 both want place 0. Register 1 comes
    // second and takes 3, which nobody asked for, rather than 1 or 2, which would drive out
    // registers 2 and 3 in turn.
    EXPECT_THAT(Placement(ranges, change).places, ElementsAre(0, 3, 1, 2));
}

// Runs of four registers find no place between others, unless those choose theirs anew.
TEST(RangePlacement, GoesBackForRunsWithoutPlaces)
{
    constexpr uint32_t kRegisters = 200;
    std::mt19937 random(1);
    uint32_t placed[2] = {};
    for (uint32_t program = 0; program < 200; ++program) {
        SCOPED_TRACE(program);
        CLiveRanges ranges(kRegisters, nullptr);
        ASSERT_TRUE(Ok(ranges.Initialize()));
        for (uint32_t reg = 0; reg < kRegisters;) {
            // Runs of four begin only at multiples of four, so that the last one ends exactly at
            // 200.
            const uint32_t count = reg % 4 == 0 && random() % 2 == 0 ? 4 : 1;
            const int32_t start = static_cast<int32_t>(reg * 2), end = start + 1 + random() % 35;
            ASSERT_TRUE(Ok(ranges.AddRange(reg, count, RegisterSpace::Ordinary)));
            // This loop also advances the outer one. All registers of a run get the same life,
            // which is why comparing the first registers of groups is enough below.
            for (const uint32_t last = reg + count; reg < last; ++reg)
                Live(ranges, reg, start, end);
        }
        for (const bool goesBack : {false, true}) {
            const auto change = [](SPlacingRules& rules) {
                rules.registers = 17;
                rules.repacks = true;
            };
            const std::vector<uint32_t> places = Placement(ranges, change, goesBack).places;
            // Without places the list is empty. Such a program isn't counted, and the checks of
            // overlaps find nothing to compare.
            placed[goesBack] += !places.empty();
            std::vector<uint32_t> groups[17]; // by place: those that lie there
            for (uint32_t i = 0; i < places.size(); ++i)
                for (uint32_t part = 0; part < ranges.Group(i).count; ++part)
                    groups[places[i] + part].push_back(ranges.Group(i).first);
            for (const std::vector<uint32_t>& sharing : groups)
                for (uint32_t i = 1; i < sharing.size(); ++i)
                    for (uint32_t k = 0; k < i; ++k)
                        EXPECT_FALSE(ranges.Interferes(sharing[i], sharing[k])) << sharing[i];
        }
    }
    // Both ways see the same programs, so the difference comes from going back alone.
    EXPECT_GT(placed[1], placed[0]);
}

// Messages of spills and what they load can't leave again. Where they fill the file, some run of them finds
// no place in any order, unless those choose first that must stay.
TEST(RangePlacement, BeginsWithThoseThatStay)
{
    // Staying values take up at most 40 * 19 / 20 = 38 of the 40 registers at any position, so
    // they would always fit by number. What can fail is finding free registers side by side.
    constexpr uint32_t kRegisters = 1880, kFile = 40, kMostStaying = kFile * 19 / 20;
    constexpr uint32_t kCounts[] = {4, 4, 4, 2, 3, 1};
    const TestTools::IRProgramText program("KeepAlive = r0");
    CTranslationContext context({}, 1);
    program->context = &context;
    const SCompileOptions options;
    SPlacingRules rules(*program, {.registers = kFile}, options);
    rules.repacks = true;
    std::mt19937 random(1);
    uint32_t placed[2] = {};
    for (uint32_t run = 0; run < 20; ++run) {
        SCOPED_TRACE(run);
        // A group may begin at register 1879 and have four registers, so it can reach 1882. The
        // sets and costs get the same four extra entries.
        CLiveRanges ranges(kRegisters + 4, nullptr);
        CDynamicBitSet settled;
        CSpillCosts costs;
        ASSERT_TRUE(Ok(ranges.Initialize()) && Ok(settled.Resize(kRegisters + 4)) &&
                    Ok(costs.unspillable.Resize(kRegisters + 4)) && Ok(costs.data.Resize(kRegisters + 4)));
        std::vector<uint32_t> staying(kRegisters); // registers, by position
        // Groups that would overfill a position are skipped, and the limit on tries ends the loop
        // even if hardly any more fit.
        for (uint32_t reg = 0, tries = 0; reg < kRegisters && tries < 100 * kRegisters; ++tries) {
            const uint32_t count = kCounts[random() % std::size(kCounts)];
            // Starts stay below 1880 / 5 = 376 and lives end at most twelve positions later, well
            // within the array of positions.
            const uint32_t start = random() % (kRegisters / 5), end = start + 1 + random() % 12;
            const bool stays = random() % 3 != 0;
            const auto isFull = [&](uint32_t alive) { return alive + count > kMostStaying; };
            if (stays && std::any_of(&staying[start], &staying[end + 1], isFull))
                continue;
            for (uint32_t at = start; at <= end && stays; ++at)
                staying[at] += count;
            ASSERT_TRUE(Ok(ranges.AddRange(reg, count, RegisterSpace::Ordinary)));
            for (const uint32_t last = reg + count; reg < last; ++reg) {
                Live(ranges, reg, static_cast<int32_t>(start), static_cast<int32_t>(end));
                ASSERT_TRUE(!stays || Ok(settled.Set(reg)));
            }
        }
        ASSERT_TRUE(Ok(ranges.SortGroups()));
        for (const bool beginsWithStaying : {false, true}) {
            // Each way begins with an empty set, so that the second doesn't profit from what the
            // first one learned.
            CSparseSet urgent;
            bool hasPlaces = false;
            for (uint32_t order = 0; order < 10 && !hasPlaces; ++order) {
                CRangePlacement placement(context, ranges, rules, settled);
                placement.beginsWithStaying = beginsWithStaying;
                ASSERT_TRUE(Ok(placement.Run(&costs, nullptr, urgent)));
                hasPlaces = placement.hasPlaces;
                for (const uint32_t group : placement.homeless) {
                    // Groups that found no place are urgent in the next order. Removing one first
                    // enters it anew if it was urgent already.
                    urgent.Remove(group);
                    ASSERT_TRUE(Ok(urgent.Insert(group)));
                }
            }
            placed[beginsWithStaying] += hasPlaces;
        }
    }
    // Of the same 20 programs, more than 16 must succeed when staying values choose first, and
    // fewer than 14 otherwise. The second bound shows that the programs are hard enough to tell
    // the two ways apart.
    EXPECT_GT(placed[1], 16u);
    EXPECT_LT(placed[0], 14u);
}

// A run begins where most of its copies have nothing to do.
TEST(RangePlacement, FindsCopiedValuesInTheirPlaces)
{
    CLiveRanges ranges(7, nullptr);
    ASSERT_TRUE(Ok(ranges.Initialize()));
    for (uint32_t reg = 0; reg < 4; ++reg) {
        ASSERT_TRUE(Ok(ranges.AddRange(reg, 1, RegisterSpace::Ordinary)));
        Live(ranges, reg, static_cast<int32_t>(reg), 10);
    }
    ASSERT_TRUE(Ok(ranges.AddRange(4, 3, RegisterSpace::Ordinary)));
    // The copies come from places 3, 2 and 3. A run at 3 would match only its first register,
    // while one at 1 covers 1 to 3 and matches the second and third, so it begins at 1.
    for (const auto& [reg, original] : {std::pair(4u, 3u), {5u, 2u}, {6u, 3u}})
        Live(ranges, reg, 11, 20, original);
    EXPECT_THAT(Placement(ranges, [](SPlacingRules&) {}).places, ElementsAre(0, 1, 2, 3, 1));
}

// What follows a value that takes over another one's place goes on where the others had come.
TEST(RangePlacement, RotatesPastCopiedValues)
{
    CLiveRanges ranges(4, nullptr);
    ASSERT_TRUE(Ok(ranges.Initialize()));
    for (uint32_t reg = 0; reg < 4; ++reg)
        ASSERT_TRUE(Ok(ranges.AddRange(reg, 1, RegisterSpace::Ordinary)));
    for (const int32_t reg : {0, 1, 3})
        Live(ranges, static_cast<uint32_t>(reg), 10 * reg, 10 * reg + 9);
    // Register 2 copies 0, whose place nobody has taken since it ended at 9, and so goes back
    // there. Register 3 then gets place 2, which follows the 1 of register 1, and not the 1 that
    // follows 0.
    Live(ranges, 2, 20, 25, 0);
    EXPECT_THAT(Placement(ranges, [](SPlacingRules& rules) { rules.rotates = true; }).places,
                ElementsAre(0, 1, 0, 2));
}

// A message finds its header where an earlier one left it, unless that may still be reading it.
TEST(RangePlacement, FindsFilledPayloadsOnceTheyAreRead)
{
    CLiveRanges ranges(4, nullptr);
    ASSERT_TRUE(Ok(ranges.Initialize()));
    // Equal fillings mean equal contents. The message at 10 comes too soon after the one at 0 and
    // goes to place 1. The one at 50 can take place 0 again. The last one has another filling and
    // rotates on to 2.
    constexpr int32_t kStarts[] = {0, 10, 50, 60};
    constexpr uint32_t kFillings[] = {3, 3, 3, 5};
    for (uint32_t reg = 0; reg < 4; ++reg) {
        ASSERT_TRUE(Ok(ranges.AddRange(reg, 1, RegisterSpace::Ordinary)));
        Live(ranges, reg, kStarts[reg], kStarts[reg] + 1);
        ranges.fillings[reg] = {kFillings[reg]};
        ranges.Group(ranges.GroupOf(reg)).messages = 1;
    }
    EXPECT_THAT(Placement(ranges, [](SPlacingRules& rules) { rules.rotates = true; }).places,
                ElementsAre(0, 1, 0, 2));
}

// Of two earlier payloads with the same header, a message takes the one that also has a copy of its value.
TEST(RangePlacement, PrefersPayloadsWithMostOfWhatIsSent)
{
    CLiveRanges ranges(8, nullptr);
    ASSERT_TRUE(Ok(ranges.Initialize()));
    for (const uint32_t value : {0, 1}) {
        ASSERT_TRUE(Ok(ranges.AddRange(value, 1, RegisterSpace::Ordinary)));
        Live(ranges, value, static_cast<int32_t>(value), 200);
    }
    constexpr int32_t kStarts[] = {90, 100, 150};
    // The payloads go to places 2 and 4. The third one sends value 1 like the second, so it takes
    // 4, although the header at 2 is the same and that payload is free as well.
    constexpr uint32_t kValues[] = {0, 1, 1};
    for (uint32_t i = 0; i < 3; ++i) {
        const uint32_t payload = 2 + 2 * i;
        ASSERT_TRUE(Ok(ranges.AddRange(payload, 2, RegisterSpace::Ordinary)));
        ranges.Group(ranges.GroupOf(payload)).messages = 1;
        ranges.fillings[payload] = {3};
        ranges.fillings[payload + 1] = {4, true};
        Live(ranges, payload, kStarts[i], kStarts[i] + 1);
        Live(ranges, payload + 1, kStarts[i], kStarts[i] + 1, kValues[i]);
    }
    EXPECT_THAT(Placement(ranges, [](SPlacingRules& rules) { rules.rotates = true; }).places,
                ElementsAre(0, 1, 2, 4, 4));
}

// Other values go beside what the next message will want, or a later one that shares the payload. They go
// there where that is the last free place.
TEST(RangePlacement, LeavesPayloadsToLaterMessages)
{
    struct Case
    {
        bool isShared;
        uint32_t registers, place; // of the value between two messages
    };
    for (const auto& [isShared, registers, place] : {Case{false, 8, 1}, {false, 1, 0}, {true, 8, 1}}) {
        CLiveRanges ranges(3, nullptr);
        ASSERT_TRUE(Ok(ranges.Initialize()));
        // A shared payload is register 0 with two lives. Otherwise register 2 is a payload of its
        // own with the same filling.
        const uint32_t last = isShared ? 0 : 2;
        // When shared, both rounds name register 0, which leaves one group that counts two
        // messages.
        for (const uint32_t payload : {last, 0u}) {
            ASSERT_TRUE(Ok(ranges.AddRange(payload, 1, RegisterSpace::Ordinary)));
            ++ranges.Group(ranges.GroupOf(payload)).messages;
            ranges.fillings[payload] = {3};
        }
        ASSERT_TRUE(Ok(ranges.AddRange(1, 1, RegisterSpace::Ordinary)));
        // The later message is entered first, like the lives. Each position is the one right
        // behind the life of its payload.
        ASSERT_TRUE(Ok(ranges.payloads.PushBack({22, last})) && Ok(ranges.payloads.PushBack({2, 0})));
        Live(ranges, last, 20, 21);
        Live(ranges, 0, 0, 1);
        Live(ranges, 1, 10, 11);
        const std::vector<uint32_t> places = Placement(ranges, [&](SPlacingRules& rules) {
                                                 rules.registers = registers;
                                                 rules.repacks = isShared;
                                             }).places;
        ASSERT_FALSE(places.empty());
        // Looked up by register, because the shared case has only two groups.
        EXPECT_EQ(places[ranges.GroupOf(0)], 0);
        EXPECT_EQ(places[ranges.GroupOf(last)], 0);
        EXPECT_EQ(places[ranges.GroupOf(1)], place) << isShared << " of " << registers;
    }
}

// The second round of a loop reads what the first one left.
TEST(LiveRanges, SurroundLoopsWithoutAFirstValue)
{
    const TestTools::IRProgramText program(R"(
        b0 -> b1
          ChannelIndex r1
        b1 loop 1 -> b1, b2
          ScalarXor r2 = r1, 7
          KeepAlive = r2
          KeepAlive = r3
          ScalarXor r3 = r1, 9
          LoopEnd = 0
        b2
          KeepAlive = r1)");
    CTranslationContext context({}, 1);
    program->context = &context;
    CLiveRanges ranges(4, nullptr);
    ASSERT_TRUE(Ok(program.status) && Ok(ranges.Initialize()) && Ok(FindLifetimes(*program, {4, true})) &&
                Ok(CRangeBuilder(*program, ranges, false).Run()));
    // r2 is written and read before r3 is written, so one round alone shows no overlap. But r3 is
    // read at the top of the next round, so it lives on over the way back and through the life of
    // r2.
    EXPECT_TRUE(ranges.Interferes(2, 3));
}

} // namespace
} // namespace OXA
