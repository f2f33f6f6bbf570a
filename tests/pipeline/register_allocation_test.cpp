// Groups of registers, the places that keep them apart, and their banks.
#include "passes/regalloc/bank_balancing.h"
#include "passes/regalloc/coloring/interference_graph.h"
#include "passes/regalloc/group_building.h"
#include "shared/allocation_failure.h"
#include "shared/ir_program_text.h"

#include <gmock/gmock.h>

#include <numeric>
#include <random>

namespace OXA {
namespace {

using testing::ElementsAre;

// Builds small interference graphs by hand and checks how registers form groups, how groups are
// joined, weighed and placed, and which banks they get. Graph adds the places and shortcuts that
// the tests need: Add forms the groups, AddInterference says which registers must be kept apart,
// and only then are degrees computed or places sought. A place found for a group is written to the
// shared places, where the search for the next group sees it. The last test builds its groups from
// a program instead.
struct GraphMemory // outlives the graph
{
    CObjectAllocator pool;
};

// Bases are constructed in the order given here and destroyed in reverse, so the pool exists
// before the graph takes it and until the graph is gone.
struct Graph : GraphMemory, CInterferenceGraph
{
    explicit Graph(uint32_t registers) : CInterferenceGraph(pool, registers)
    {
        EXPECT_TRUE(Ok(Initialize()));
        EXPECT_TRUE(Ok(places.Resize(registers)));
        std::ranges::fill(places, kUnplaced);
    }
    // The pairs are completed after each addition, so a test may ask in either direction at once.
    void AddInterference(uint32_t a, uint32_t b)
    {
        AddNeighbour(a, b);
        CompleteInterferences();
    }
    // Registers that are in use at the same time.
    void AddClique(const std::vector<uint32_t>& registers)
    {
        // Asking for a < b enters a pair once and never a register with itself: {0, 2, 3} gives
        // three pairs.
        for (const uint32_t a : registers)
            for (const uint32_t b : registers)
                if (a < b)
                    AddInterference(a, b);
    }
    // The alignment is set on the whole group that now holds first, so a range that touches an
    // older group would replace that group's requirement.
    SRegisterGroup& Add(uint32_t first, uint32_t count, RegisterAlignment alignment = RegisterAlignment::Any)
    {
        EXPECT_TRUE(Ok(AddRange(first, count, RegisterSpace::Ordinary)));
        SRegisterGroup& group = Group(GroupOf(first));
        group.alignment = alignment;
        return group;
    }
    // Returns the limit itself if no place is free; otherwise the place found is also written to
    // places, unless the search is a probe.
    uint32_t Find(const SRegisterGroup& group, uint32_t limit, SRegisterSearch search = {})
    {
        return PlaceWhereFree(group, {limit, kUnplaced, places}, search);
    }

    // Above every limit used here, so it can't be mistaken for a register.
    static constexpr uint32_t kUnplaced = 1000;
    Array<uint32_t> places;
};

// What a test needs to know of a group.
std::string Describe(const SRegisterGroup& group)
{
    // Indexed by the value of the alignment, so the order has to match that of RegisterAlignment.
    constexpr const char* kAlignments[] = {"", " even", " odd"};
    return std::to_string(group.first) + "+" + std::to_string(group.count) +
           kAlignments[static_cast<uint32_t>(group.alignment)];
}

// An instruction may name the register once more before anybody looks at the status.
TEST(RegisterGroups, HaveNoRegistersWithoutMemory)
{
    Graph graph(100);
    const TestTools::FailAllocation failure(1); // the first ones find room
    ErrorCode status = ErrorCode::Success;
    uint32_t reg = 0;
    // The counter still goes up after the call that fails and before the status is looked at, so
    // the register that got no memory is reg - 1.
    for (; reg < graph.registerCount && Ok(status); ++reg)
        status = graph.AddRange(reg, 1, RegisterSpace::Ordinary);
    ASSERT_EQ(status, ErrorCode::OutOfMemory);
    EXPECT_EQ(graph.GroupOf(reg - 1), Graph::kNoGroup);
    EXPECT_EQ(graph.AddRange(reg - 1, 1, RegisterSpace::Ordinary), ErrorCode::Success);
}

TEST(RegisterGroups, GrowOverWhateverTheyTouch)
{
    Graph graph(20);
    graph.Add(4, 2, RegisterAlignment::Even);
    graph.Add(8, 2, RegisterAlignment::Even);
    graph.Add(12, 1);
    // Covers 3 to 8 and touches the groups at 4 and 8, which makes one group from 3 to 9. Since 4
    // lies one behind the new start and has to be even, the start has to be odd; 8, five behind
    // it, agrees. The register at 12 isn't touched.
    ASSERT_TRUE(Ok(graph.AddRange(3, 6, RegisterSpace::Ordinary)));
    EXPECT_EQ(Describe(graph.Group(graph.GroupOf(9))), "3+7 odd") << "4 and 5 still start evenly";
    EXPECT_EQ(graph.GroupOf(3), graph.GroupOf(9));
    EXPECT_EQ(Describe(graph.Group(graph.GroupOf(12))), "12+1");
    EXPECT_EQ(graph.GroupOf(10), CRegisterGroupSet::kNoGroup);
    // Would need register 20, but the graph ends at 19.
    EXPECT_FALSE(Ok(graph.AddRange(19, 2, RegisterSpace::Ordinary)));

    // A requirement is not lost when another group takes this one in.
    graph.Add(15, 1);
    graph.Add(16, 2, RegisterAlignment::Even);
    // The odd start is derived from the group at 16, which lies one behind 15 and must stay even.
    ASSERT_TRUE(Ok(graph.AddRange(15, 2, RegisterSpace::Ordinary)));
    EXPECT_EQ(Describe(graph.Group(graph.GroupOf(17))), "15+3 odd");
}

TEST(InterferenceGraph, JoinedGroupsHaveTheNeighboursOfBoth)
{
    Graph graph(10);
    graph.Add(0, 2, RegisterAlignment::Even);
    graph.Add(4, 4);
    graph.AddInterference(1, 9);
    graph.AddInterference(4, 8);
    // Register 0 comes to lie one behind the start of the other group, so 0 shares a place with 5
    // and 1 with 6. The neighbour 9 of register 1 is therefore a neighbour of 6 from now on and no
    // longer found under 1. As 5 must be even like 0, the joined group starts at an odd place.
    graph.JoinGroups(graph.GroupOf(0), graph.GroupOf(4), 1);
    EXPECT_TRUE(graph.Interferes(6, 9)) << "1 lies where 6 lies";
    EXPECT_TRUE(graph.Interferes(9, 6));
    EXPECT_FALSE(graph.Interferes(9, 1));
    EXPECT_TRUE(graph.Interferes(4, 8));
    // A register interferes with itself, even one that belongs to no group.
    EXPECT_TRUE(graph.Interferes(3, 3));
    EXPECT_TRUE(graph.classes.Same(0, 5));
    EXPECT_EQ(graph.GroupOf(1), graph.GroupOf(7));
    EXPECT_EQ(Describe(graph.Group(graph.GroupOf(4))), "4+4 odd");
}

TEST(InterferenceGraph, CountsThePlacesThatNeighboursTake)
{
    Graph graph(12);
    graph.Add(0, 1);
    graph.Add(2, 2, RegisterAlignment::Even);
    graph.Add(4, 4);
    const auto degree = [&graph](uint32_t reg) { return graph.Group(graph.GroupOf(reg)).degree; };
    // Both halves of the pair are neighbours of register 0, so wherever the pair lies, it takes
    // two places from that one.
    graph.AddClique({0, 2, 3});
    graph.AddInterference(2, 4); // wide may start anywhere but at 2 ...
    graph.AddInterference(3, 7); // ... and 1 less to 4 more
    ASSERT_TRUE(Ok(graph.ComputeDegrees()));
    EXPECT_EQ(degree(0), 2u);
    // The pair's start rules out one start of the wide group, its second half another one two
    // lower; the one between counts as well, which makes three.
    EXPECT_EQ(degree(4), 3u);
    EXPECT_EQ(degree(2), (2 + 1) + (3 + 1u)) << "aligned registers leave gaps";
    CSparseSet waiting;
    ASSERT_TRUE(Ok(waiting.Insert(graph.GroupOf(0))) && Ok(waiting.Insert(graph.GroupOf(4))));
    // Takes the share of the removed group off the degrees of the groups that still wait: 2 - 2
    // and 3 - 3 leave nothing.
    ASSERT_TRUE(Ok(graph.RemoveGroup(graph.GroupOf(2), waiting)));
    EXPECT_EQ(degree(0), 0u);
    EXPECT_EQ(degree(4), 0u);
}

TEST(InterferenceGraph, FindsAPlaceBetweenTheNeighbours)
{
    Graph graph(10);
    const SRegisterGroup& pair = graph.Add(0, 2);
    // Both halves of the pair meet 4, 5 and 6, which sit at 0, 3 and 6. That leaves room for two
    // registers at 1, at 4 and from 7 on.
    graph.AddClique({0, 1, 4, 5, 6});
    graph.places[4] = 0;
    graph.places[5] = 3;
    graph.places[6] = 6;
    struct Case
    {
        RegisterAlignment alignment;
        uint8_t bank;
        uint32_t start;
        uint32_t limit;
        uint32_t place;
    };
    // A place must end below the limit: with limit 8 the pair can't start at 7, and the search
    // wraps around to 1. With limits 2 and 1 nothing fits, and the limit comes back. An even group
    // that starts looking at 5 begins at 4, and an odd one that starts at 2 begins at 3, where 3
    // and 5 are taken and 7 is free.
    const Case cases[] = {
        {RegisterAlignment::Any, kNoBank, 0, 16, 1}, {RegisterAlignment::Any, kNoBank, 5, 16, 7},
        {RegisterAlignment::Any, kNoBank, 5, 8, 1}, // goes on at the beginning
        {RegisterAlignment::Any, kNoBank, 2, 5, 1},  {RegisterAlignment::Any, kNoBank, 0, 2, 2},
        {RegisterAlignment::Any, kNoBank, 0, 1, 1},  {RegisterAlignment::Even, kNoBank, 5, 16, 4},
        {RegisterAlignment::Odd, kNoBank, 2, 16, 7}, {RegisterAlignment::Any, 0, 0, 16, 4},
        {RegisterAlignment::Any, 2, 0, 100, 64}, // registers from 64 on
        {RegisterAlignment::Any, 2, 0, 6, 4},    // none there: the last free one
        {RegisterAlignment::Odd, 0, 0, 16, 1},   // the odd bank of that half
    };
    for (const Case& c : cases) {
        // A copy, so that the alignment and bank of one case don't leak into the next.
        SRegisterGroup group = pair;
        group.alignment = c.alignment;
        group.bank = c.bank;
        EXPECT_EQ(graph.Find(group, c.limit, {.start = c.start, .useBank = true, .probe = true}), c.place)
            << "case " << &c - cases;
    }
    // The probes above wrote nothing. The search that follows isn't a probe and places both
    // registers of the pair, at 1 and 2.
    EXPECT_EQ(graph.places[0], Graph::kUnplaced);
    EXPECT_EQ(graph.Find(pair, 16), 1u);
    EXPECT_EQ(graph.places[1], 2u);
}

TEST(InterferenceGraph, MakesRoomAtTheLowestPrice)
{
    struct Case
    {
        const char* what;
        bool mayMove;
        float ownCost;
        std::vector<uint32_t> unspillable;
        std::vector<uint32_t> places; // of the group, then of its neighbours
        std::vector<uint32_t> spilled;
    };
    constexpr uint32_t kNone = Graph::kUnplaced;
    // Registers 1 and 2 don't meet, so where moving is allowed 1 can join 2 at place 1 and leave 0
    // to the group. Without moves the lowest cost decides among 4, 3 and the group's own: 3 makes
    // register 2 go, an own cost of 1 makes the group itself go. A register that can't be spilled
    // is passed over, however cheap it is.
    const Case cases[] = {
        {"a neighbour has somewhere else to go", true, 9, {}, {0, 1, 1}, {}},
        {"the cheapest neighbour leaves", false, 9, {}, {1, 0, kNone}, {2}},
        {"nobody is cheaper", false, 1, {}, {kNone, 0, 1}, {0}},
        {"one can't be spilled", false, 9, {2}, {0, kNone, 1}, {1}},
        {"the group itself can't be spilled", false, 1, {0}, {1, 0, kNone}, {2}},
    };
    for (const Case& c : cases) {
        Graph graph(4);
        graph.Add(0, 1).cost = c.ownCost;
        graph.Add(1, 1).cost = 4;
        graph.Add(2, 1).cost = 3;
        graph.AddInterference(0, 1);
        graph.AddInterference(0, 2);
        graph.places[1] = 0;
        graph.places[2] = 1;
        // A third register is free, but the group may not take it.
        graph.Add(3, 1);
        graph.AddInterference(0, 3);
        graph.places[3] = 2;

        CDynamicBitSet unspillable;
        CDynamicBitSet spilled;
        CSparseSet fixed;
        bool spilledSome = false;
        // Register 3 may neither move nor be spilled, so the three places below the limit can't
        // simply be shared out.
        ASSERT_TRUE(Ok(unspillable.Set(3)) && Ok(fixed.Insert(graph.GroupOf(3))));
        for (const uint32_t reg : c.unspillable)
            ASSERT_TRUE(Ok(unspillable.Set(reg)));
        ASSERT_TRUE(Ok(graph.PlaceWithEviction(graph.GroupOf(0), {3, kNone, graph.places},
                                               {c.mayMove, fixed, unspillable, spilled, spilledSome})));
        EXPECT_THAT(std::vector(graph.places.begin(), graph.places.begin() + 3),
                    testing::ElementsAreArray(c.places))
            << c.what;
        // Includes register 3, which is in no list and so has to keep its place.
        for (uint32_t reg = 0; reg < 4; ++reg)
            EXPECT_EQ(spilled.Test(reg), std::ranges::count(c.spilled, reg) == 1) << c.what << reg;
        EXPECT_EQ(spilledSome, !c.spilled.empty()) << c.what;
    }
}

// Whatever is placed, and in whatever order, neighbours never share a register.
TEST(InterferenceGraph, NeverPlacesNeighboursOnTopOfEachOther)
{
    // A fixed seed and the raw numbers of the generator give the same graphs on every platform, so
    // a failure can be repeated.
    std::mt19937 random(1);
    for (uint32_t round = 0; round < 50; ++round) {
        constexpr uint32_t kRegisters = 60;
        constexpr uint32_t kLimit = 16;
        Graph graph(kRegisters);
        for (uint32_t reg = 0; reg < kRegisters;) {
            // Groups of one to four registers, the last one cut off at the end of the range.
            const uint32_t count = std::min<uint32_t>(1 + random() % 4, kRegisters - reg);
            graph.Add(reg, count, static_cast<RegisterAlignment>(random() % 3)).cost = random() % 10;
            reg += count;
        }
        for (uint32_t i = 0; i < 400; ++i) {
            const uint32_t a = random() % kRegisters;
            const uint32_t b = random() % kRegisters;
            // Registers of one group lie side by side and never share a place, so only pairs from
            // different groups are entered.
            if (graph.GroupOf(a) != graph.GroupOf(b))
                graph.AddInterference(a, b);
        }
        ASSERT_TRUE(Ok(graph.ComputeDegrees()));
        CDynamicBitSet none;
        CDynamicBitSet spilled;
        CSparseSet fixed;
        const SRegisterPlaces file{kLimit, Graph::kUnplaced, graph.places};
        for (uint32_t i = 0; i < graph.GroupCount(); ++i) {
            bool spilledSome = false;
            // Eviction is tried only for a group that found no free place; it may move neighbours
            // in even rounds and has to spill in odd ones.
            if (graph.Find(graph.Group(i), kLimit) != kLimit)
                continue;
            ASSERT_TRUE(
                Ok(graph.PlaceWithEviction(i, file, {round % 2 == 0, fixed, none, spilled, spilledSome})));
        }
        for (uint32_t i = 0; i < graph.GroupCount(); ++i) {
            const SRegisterGroup& group = graph.Group(i);
            const uint32_t place = graph.places[group.first];
            // Spilled groups are unplaced and have no alignment to keep; for the others the parity
            // of the start has to fit.
            EXPECT_TRUE(place == Graph::kUnplaced || group.alignment == RegisterAlignment::Any ||
                        place % 2 == (group.alignment == RegisterAlignment::Odd));
        }
        uint32_t placed = 0;
        for (uint32_t a = 0; a < kRegisters; ++a) {
            placed += graph.places[a] < kLimit;
            for (uint32_t b = 0; b < a; ++b)
                EXPECT_FALSE(graph.Interferes(a, b) && graph.places[a] == graph.places[b] &&
                             graph.places[a] != Graph::kUnplaced)
                    << a << " and " << b;
        }
        // Leaving everything unplaced would pass the checks above, so more than 20 of the 60
        // registers must have a place.
        EXPECT_GT(placed, kRegisters / 3);
    }
}

TEST(BankBalancing, SeparatesWhatIsReadTogether)
{
    // Register 10 meets four others and comes first; 9 lies in the payload, in bank 1.
    const TestTools::IRProgramText program(R"(
        ScalarMultiplyAdd r20 = r10, r11, r1
        ScalarMultiplyAdd r20 = r12, r10, r1
        ScalarMultiplyAdd r20 = r10, r13, r1
        ScalarMultiplyAdd r20 = r10, r9, r1
        ScalarInterpolate r20 = r1, r14, r11
        ScalarMultiplyAdd r20 = r15, r15, r1
        ScalarMultiplyAdd r20 = r8, r9, r1
    )");
    Graph graph(30);
    ASSERT_TRUE(Ok(BuildRegisterGroups(*program, {}, graph)));
    // Registers below 10 are the payload. They enter only as partners of others: 9 is listed
    // because of 10, while r8 with r9 gives no pair, since both are already fixed.
    CRegisterPairs pairs;
    ASSERT_TRUE(Ok(pairs.Build({graph.pairs.Data(), graph.pairs.Size()}, UnionFind(), 10, 30)));
    std::vector<uint32_t> order;
    for (const CRegisterPairs::Entry& entry : pairs.Entries())
        order.push_back(entry.reg);
    // 15 is missing because it is paired only with itself, and 8 because it meets nothing but
    // another payload register. 14 is there through the ScalarInterpolate, whose second and third
    // sources make the pair.
    EXPECT_THAT(order, ElementsAre(10, 9, 11, 12, 13, 14));
    // In the order of the instructions that read them together with 10.
    EXPECT_THAT(pairs.PartnersOf(pairs.Entries()[0]), ElementsAre(11, 12, 13, 9));

    ASSERT_TRUE(Ok(BalanceGroupBanks(graph, 10)));
    const auto bank = [&graph](uint32_t reg) { return uint32_t{graph.Group(graph.GroupOf(reg)).bank}; };
    // The payload's place is given, so its bank can't be chosen; 10 has to give way to 9, then 11,
    // 12 and 13 to 10, and 14 to 11.
    EXPECT_EQ(bank(9), BankOf(9));
    EXPECT_EQ(bank(15), kNoBank) << "one register read twice is no pair";
    for (const auto& [a, b] : {std::pair{10u, 9u}, {10u, 11u}, {10u, 12u}, {10u, 13u}, {14u, 11u}})
        EXPECT_NE(bank(a), bank(b)) << a << " and " << b;
}

} // namespace
} // namespace OXA
