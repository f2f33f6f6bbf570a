// The fast allocator: where it finds places, and what it leaves to the colouring.
#include "ir/classes/message/stage_message.h"
#include "passes/regalloc/scan/range_building.h"
#include "passes/regalloc/scan/range_placement.h"
#include "passes/regalloc/scan/value_moves.h"
#include "passes/register_allocation.h"
#include "shared/ir_interpreter.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>
#include <set>

namespace OXA {
namespace {

using TestTools::Allocation;
using TestTools::AllocationChecker;
using TestTools::Allocator;
using TestTools::Behaviour;
using TestTools::ToText;
using TestTools::WidePrograms;

// Both the number of payload registers, r100 to r115, and the size of the small register file
// below. With 16 registers the inputs leave no gap, so a value finds a place only where an input
// has ended.
constexpr uint32_t kInputs = 16;

// The payload of r100 to r115.
void DeclareInputs(Allocation& allocation)
{
    allocation.Declare(PayloadKind::ThreadHeader, 100);
    for (uint32_t i = 1; i < kInputs; ++i) // any others
        allocation.Declare(static_cast<PayloadKind>(static_cast<uint32_t>(PayloadKind::PixelHeader) + i),
                           100 + i);
}

// The payload stays in its place. Returns whether the scan finds places alone.
bool ScanWithInputs(Allocation& allocation, uint32_t registers)
{
    // The payload must be declared before the allocator runs. What Run returns is dropped on
    // purpose: with maySpill off, the question is whether the scan itself found places, and
    // isScanned answers that.
    DeclareInputs(allocation);
    allocation.Run({.registers = registers, .extraRegisters = 1, .maySpill = false}, Allocator::LinearScan);
    return allocation.isScanned;
}

// The payload fills the file. A value goes where its middle was, and when the inputs on both sides have
// ended, three registers are free on each. Then a run of four is written.
TEST(LinearScan, MovesValuesAsideForRunsOfRegisters)
{
    // One value and the text that defines it. The registers it takes decide which inputs end
    // early, so that the gap in the middle has just its size.
    struct Case
    {
        const char* value;
        const char* definition;
        uint32_t registers; // that it takes
        bool hasPlaces;     // otherwise too many would have to move
        const char* user = "";
    };
    constexpr Case kCases[] = {
        {"r10", "ScalarXor r10 = r112, r113", 1, true},
        {"r10..11", "RegisterJoin r10..11 = r113, r112", 2, true},
        // The table itself may move.
        {"r10", "ScalarXor r10 = r112, r113\nAddressTableBuild r30 = r10, r112, r113 {no-mask}", 2, true,
         "AddressTableRead r31 = r112, r30, r112, r10, r112, r113\nKeepAlive = r31\n"},
        {"r10..12", "RegisterJoin r10..12 = r113, r112, r113", 3, false},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.definition);
        // First input behind the middle. For one register it is r105: r104 ends at the first
        // KeepAlive and leaves the middle, r101 to r103 and r105 to r107 end next. For two
        // registers the middle is r104 and r105, and the second group starts at r106.
        const uint32_t behind = 104 + test.registers;
        std::string text = std::string("KeepAlive = r100..115\n") + test.definition + "\n";
        for (const uint32_t first : {101u, behind})
            for (uint32_t reg = first; reg < first + 3; ++reg)
                text += "KeepAlive = r" + std::to_string(reg) + "\n";
        // The run needs four registers in a row, but the value still separates two groups of
        // three. It is read again behind the run, so it has to move rather than end. r100 and the
        // inputs from behind + 3 on stay alive, which keeps the outer registers taken: r108 to
        // r115 for a value of one register.
        text +=
            std::string("RegisterJoin r20..23 = r112, r113, r112, r113\nKeepAlive = r20..23\nKeepAlive = ") +
            test.value + "\nKeepAlive = r100\nKeepAlive = r" + std::to_string(behind + 3) + "..115\n";
        // The first line of the text also begins with this string, as it keeps r100..115 alive.
        // Only a search from the end finds the read behind the run, so that the table is used
        // after the value may have moved.
        text.insert(text.rfind("KeepAlive = r100"), test.user);
        // Allocates the same text afresh for each size of the file, since allocation changes the
        // program. The result is the behaviour of a program that was placed, or an empty string
        // where no places were found or a table was built.
        const auto run = [&text](uint32_t registers, bool hasPlaces) {
            Allocation allocation(text, false);
            EXPECT_EQ(ScanWithInputs(allocation, registers), hasPlaces) << ToText(allocation.program.Graph());
            uint32_t place = 0; // that the table has
            for (const CIRInstruction& ir : allocation.program.Graph().entry->Instructions()) {
                // A table names the register its value had when it was built. Each further build
                // replaces the place, so the read is compared with the latest one: if the value
                // moved afterwards and the table stayed as it was, the two registers would differ.
                if (ir.opcode == IROpcode::AddressTableBuild)
                    place = ir.Source(0).reg;
                EXPECT_TRUE(ir.opcode != IROpcode::AddressTableRead || ir.Source(3).reg == place)
                    << ToText(allocation.program.Graph());
            }
            const bool isRun = hasPlaces && place == 0; // tables are compared above
            return isRun ? Behaviour(*allocation.program) : "";
        };
        // With 128 registers nothing has to move, which gives the behaviour to compare with. The
        // full file must then behave the same, or report that it has no places. For the table both
        // strings are empty, and the comparison inside the lambda does the work.
        const std::string wanted = run(128, true);
        EXPECT_EQ(run(kInputs, test.hasPlaces), test.hasPlaces ? wanted : "");
    }
}

// Multiply-adds had best read registers of different banks. With a wish for one, results of samples would
// soon come back to the same places, and wait for the earlier ones.
TEST(LinearScan, KeepsResultsOfSamplesApart)
{
    // Sixteen samples, from r200 to r350 in steps of ten, each with four results and one sum. Even
    // if nothing were used twice, they would take 80 registers, beside 16 inputs and r2. That is
    // 97 of 128, so there is room to keep all results apart.
    std::string text = "ScalarMultiply r2 = r112, r113 \n";
    for (uint32_t first = 200; first < 360; first += 10) {
        const std::string result = "r" + std::to_string(first), sum = "r" + std::to_string(first + 4);
        text += "Sample " + result + ".." + std::to_string(first + 3) + " = r2, r2 \n ScalarMultiplyAdd " +
                sum + " = " + result + ", r112, r2 \n KeepAlive = " + sum + "\n";
    }
    Allocation allocation(text, false);
    ASSERT_TRUE(ScanWithInputs(allocation, 128));
    // A set keeps equal registers once. It is as large as the number of samples only if no two
    // results start at the same register.
    std::set<uint32_t> places;
    uint32_t samples = 0;
    for (const CIRInstruction& ir : allocation.program.Graph().entry->Instructions()) {
        if (!ir.IsClusterSource())
            continue;
        places.insert(ir.Destination(0).reg);
        ++samples;
    }
    EXPECT_EQ(places.size(), samples) << ToText(allocation.program.Graph());
}

// The same, where the value is read behind the block of the run, or has two names.
TEST(LinearScan, MovesValuesAsideForGood)
{
    // The layout for a value of one register from the test above: r104 ends first and leaves its
    // place to r10, then three inputs end on either side. The copy r11 gives the value a second
    // name, which only the first case reads.
    const std::string start = R"(
          KeepAlive = r100..115
          ScalarXor r10 = r112, r113
          RegisterMove r11 = r10
          KeepAlive = r101
          KeepAlive = r102
          KeepAlive = r103
          KeepAlive = r105
          KeepAlive = r106
          KeepAlive = r107
          )";
    const std::string run = R"(
          RegisterJoin r20..23 = r112, r113, r112, r113
          KeepAlive = r20..23
          )";
    const std::string end = R"(
          KeepAlive = r100
          KeepAlive = r108..115)";
    // The number of copies is what the full file needs beyond the roomy one. The first case
    // switches off the joining of copies, so that r10 and r11 remain two names; moving the value
    // must then serve the reads of both.
    struct Case
    {
        const char* what;
        std::string program;
        uint32_t copies;
        bool joinsCopies = true;
    };
    for (const Case& test : {
             Case{"two names", start + run + "KeepAlive = r11 \n KeepAlive = r10" + end, 1, false},
             Case{"another block", "b0 -> b1" + start + run + "\n b1 \n KeepAlive = r10" + end, 1},
             // Those that skip the run copy it, too.
             Case{"behind a branch",
                  "b0 -> b1, b2" + start + "ScalarCompareU32 ; r30 = r112, r113 {less} \n If = 0, 0; r30" +
                      "\n b1 -> b2" + run + "\n b2 \n KeepAlive = r10" + end,
                  2},
             // In front of the loop.
             Case{"every round of a loop",
                  "b0 -> b1" + start + R"(
                      ScalarMove r40 = 0
                      LoopStart
                    b1 loop 1 -> b2, b1
                      Phi r41 = r40, r42
                      KeepAlive = r10)" +
                      run +
                      R"(
                      ScalarAddS32 r42 = r41, 1
                      ScalarCompareU32 ; r30 = r42, 3 {less}
                      LoopEndConditional = 0; r30
                    b2)" +
                      end,
                  1},
         }) {
        SCOPED_TRACE(test.what);
        std::string behaviours[2];
        uint32_t copies[2] = {};
        // The roomy file comes first and fills index 0, the full one index 1. Copies that the
        // program has anyway appear in both counts, so the difference is what making room has
        // cost.
        for (const uint32_t registers : {128u, kInputs}) {
            Allocation allocation(test.program, false);
            allocation.options[CompileOption::CoalesceMoves] = test.joinsCopies;
            EXPECT_TRUE(ScanWithInputs(allocation, registers)) << ToText(allocation.program.Graph());
            TestTools::IRInterpreter interpreter(*allocation.program);
            // Set for programs that have been allocated. The random programs further down are
            // interpreted without it before allocation and with it afterwards.
            interpreter.sharesRegisters = true;
            const bool isFull = registers == kInputs;
            behaviours[isFull] = interpreter.Run();
            ForEachBlock(*allocation.program, [&](const CBasicBlock& block) {
                // Moves whose source and destination have come to the same class cost nothing and
                // are left out. Otherwise a joined copy would count like one that was added to
                // move a value.
                for (const CIRInstruction& ir : block.Instructions())
                    copies[isFull] += ir.opcode == IROpcode::RegisterMove && !ir.IsCopyWithinClass(nullptr);
            });
        }
        EXPECT_EQ(behaviours[0], behaviours[1]);
        // Behind a branch the difference is two: the path with the run copies the value, and so
        // does the path around it, because the common block b2 reads it from one register. In the
        // loop one copy is enough, as it stands in front and not in each round.
        EXPECT_EQ(copies[0] + test.copies, copies[1]);
    }
}

// Thousands of registers wait for one arm of a branch while the other one runs. In front of it all of them
// are free up to where they are written.
TEST(LinearScan, ManyRegistersWaitNoLongerThanTheyAreNeeded)
{
    // All of them are written in b1 and read in b3. The empty block b2 lies between the two in the
    // text, although no path through b2 reads them.
    constexpr uint32_t kMany = 2000;
    std::string written, read;
    for (uint32_t reg = 0; reg < kMany; ++reg) {
        written += "ScalarXor r" + std::to_string(reg) + " = 1, 2\n";
        read += "KeepAlive = r" + std::to_string(reg) + "\n";
    }
    Allocation allocation("b0 -> b1\nb1 -> b2, b3\n" + written + "b2 -> b4\nb3 -> b4\n" + read + "b4\n",
                          false);
    // Only the analysis runs here, no allocator. The ranges need their storage first, then the
    // groups, then the builder that enters the segments; the chain of conditions stops at the
    // first step that fails.
    allocation.Analyze();
    CLiveRanges ranges(allocation.context->registers.Bound(), nullptr);
    ASSERT_TRUE(Ok(ranges.Initialize()) && Ok(BuildRegisterGroups(*allocation.program, {}, ranges)) &&
                Ok(CRangeBuilder(*allocation.program, ranges, true).Run()));
    for (uint32_t reg = 0; reg < kMany; ++reg) {
        // At the start of the code no register may count as used. The second check ties the
        // beginning of the whole range to that of its first segment, so that the gap for the other
        // arm cannot pull it forward.
        ASSERT_TRUE(ranges.WaitFrom(reg, ranges.start)) << reg;
        ASSERT_EQ(ranges.FirstOf(reg), ranges.FirstSegment(reg)->first) << reg;
    }
}

// In front of any instruction, in branches and loops, and whoever still needs the values.
TEST(LinearScan, MovesValuesOfRandomPrograms)
{
    // Sixty registers are meant to be enough for every seed: the placement below has to succeed
    // before a group is taken out again.
    constexpr SRegisterBudget kBudget{.registers = 60, .extraRegisters = 60};
    const TestTools::Seeds programs(1000);
    uint32_t moved = 0;
    for (const uint32_t seed : programs) {
        SCOPED_TRACE(seed);
        // The length runs from 10 to 49. The divisors 3, 7, 4 and 5 have no common factor, so 420
        // successive seeds meet each combination of the four switches.
        const std::string text = TestTools::RandomIRProgram(seed, {.length = 10 + seed % 40,
                                                                   .hasBroadcasts = seed % 3 == 0,
                                                                   .partsInLoops = seed % 7 > 2,
                                                                   .hasWideValues = seed % 4 == 1,
                                                                   .hasPredicates = seed % 5 == 0});
        Allocation allocation(text, false);
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        CIRProgram& program = *allocation.program;
        CTranslationContext& context = *allocation.context;
        // The behaviour has to be recorded before Prepare and the later steps change the program.
        // Programs that read channels nobody wrote are skipped, because their result may depend on
        // what a register held before, and that changes with the places.
        TestTools::IRInterpreter interpreter(program);
        const std::string before = interpreter.Run();
        if (interpreter.readsAbsentChannels)
            continue;
        allocation.Prepare();
        program.chains.enabled = false;
        // Renumbering comes first, since the lifetimes and the ranges below take their size from
        // the number of names in the context.
        ASSERT_TRUE(Ok(RenumberRegisters(program)) && Ok(FindLifetimes(program, {context.allocated, true})));
        CRegisterFootprints footprints;
        CLiveRanges ranges(context.allocated, &footprints);
        ASSERT_TRUE(Ok(ranges.Initialize()) && Ok(BuildRegisterGroups(program, {}, ranges, &footprints)) &&
                    Ok(CRangeBuilder(program, ranges, true).Run()) && Ok(ranges.SortGroups()));
        // Both sets stay empty: the placement is told of no settled register, and the moves of no
        // fixed one.
        const CDynamicBitSet settled, fixed;
        const SPlacingRules rules(program, kBudget, allocation.options);
        CRangePlacement placement(context, ranges, rules, settled);
        ASSERT_TRUE(Ok(placement.Run(nullptr, nullptr, {})) && placement.hasPlaces);

        // The factor spreads the choice over the groups, so that room is wanted at different
        // positions of the code. Groups without registers and those outside the ordinary space
        // have nothing to test here.
        const SRegisterGroup& group = ranges.Group(seed * 7 % ranges.GroupCount());
        if (group.count == 0 || group.space != RegisterSpace::Ordinary)
            continue;
        const int32_t start = ranges.FirstOf(group.first); // those that begin later have no place yet
        // Goes back to the moment when the scan reaches this group. Valid places are 0 to 59, so
        // 60 means none. The comparison includes equality, which takes the place from the chosen
        // group too and from whatever begins together with it.
        for (uint32_t reg = 0; reg < ranges.registerCount; ++reg)
            if (ranges.FirstOf(reg) >= start)
                placement.places[reg] = kBudget.registers;
        Array<uint32_t> newPlaces;
        ErrorCode status = ErrorCode::Success;
        // That no room was made is a valid outcome and is not an error; status alone reports
        // errors. The program must behave as before in either case, so the comparison below
        // doesn't depend on the result.
        moved += CValueMoves(program, ranges, &footprints, fixed, placement.places, kBudget.registers)
                     .MakeRoom(group, newPlaces, status);
        EXPECT_TRUE(Ok(status));
        TestTools::IRInterpreter after(program);
        after.sharesRegisters = true;
        EXPECT_EQ(after.Run(), before);
        if (HasFailure())
            ADD_FAILURE() << text << ToText(allocation.program.Graph());
    }
    // Asks for more than a quarter of the seeds, 251 if there are 1000. Skipped programs count in
    // the total as well. Without this bound the test would pass even if nothing ever moved.
    EXPECT_GT(moved * 4, programs.Count());
}

// Runs of registers get in each other's way, but most programs that fit find their places.
TEST(LinearScan, SpillsHardlyAnyProgramThatFits)
{
    uint32_t spilled = 0;
    const TestTools::Seeds seeds(100);
    for (const uint32_t seed : seeds) {
        const std::string text = WidePrograms(seed).Run();
        // Builds a new allocation each time, because the previous run has rewritten its program.
        // Odd seeds use a width of 8, even ones 16.
        const auto spills = [&](Allocator allocator, uint32_t registers) {
            Allocation allocation(text, false, seed % 2 ? 8 : 16);
            allocation.Declare(PayloadKind::ThreadHeader, 0);
            EXPECT_TRUE(allocation.Run({.registers = registers, .extraRegisters = 30}, allocator));
            return allocation.context->scratch.spills != 0;
        };
        // Finds the smallest file, from 20 registers on, in which the colouring spills nothing.
        // The scan then gets two registers more than that.
        uint32_t registers = 20;
        while (spills(Allocator::GraphColoring, registers))
            ++registers;
        spilled += spills(Allocator::LinearScan, registers + 2);
    }
    // One spilling program in ten is accepted, 10 for 100 seeds. The lower limit of 1 matters for
    // short runs: with 5 seeds the division gives 0, and a single spill would fail the test.
    EXPECT_LE(spilled, std::max(seeds.Count() / 10, 1u));
}

// Messages reach a part of it only, which long programs would leave otherwise.
TEST(LinearScan, UsesScratchMemoryAgain)
{
    const auto spills = [](uint32_t sections) {
        constexpr uint32_t kValues = 16; // alive at a time
        std::string text = "ChannelIndex r1 \n";
        uint32_t next = 2;
        const auto add = [&](const std::string& sources) {
            text += "ScalarAddS32 r" + std::to_string(next++) + " = " + sources + " \n";
        };
        // The first loop writes 16 values, r2 to r17 in the first section. The second one adds
        // them up in the same order: r18 = r17 + r2, r19 = r18 + r3 and so on. So all 16 are alive
        // between the loops, more than 12 registers hold, while only r1 passes from one section to
        // the next.
        for (uint32_t section = 0; section < sections; ++section) {
            for (uint32_t i = 0; i < kValues; ++i)
                add("r1, " + std::to_string(next));
            for (uint32_t i = 0; i < kValues; ++i)
                add("r" + std::to_string(next - 1) + ", r" + std::to_string(next - kValues));
            text += "KeepAlive = r" + std::to_string(next - 1) + " \n";
        }
        Allocation allocation(text, false);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        EXPECT_TRUE(allocation.Run({.registers = 12, .extraRegisters = 4}, Allocator::LinearScan));
        return allocation.context->scratch.spills;
    };
    EXPECT_NE(spills(1), 0u);
    // If each section took memory of its own, 50 sections would need 25 times as much as two. At
    // most twice as much is accepted.
    EXPECT_LE(spills(50), 2 * spills(2));
}

// What an access costs grows with each loop around it, up to infinity. The colouring would follow otherwise,
// which takes many times as long.
TEST(LinearScan, SpillsValuesOfAnyLoop)
{
    constexpr uint32_t kValues = 20;
    const auto value = [](uint32_t number) { return "r" + std::to_string(number); };
    // The depth appears only in the header of b1. The text has a single loop for each of these
    // numbers, so the program stays equally short and only the cost of its accesses grows.
    for (const uint32_t depth : {1u, 20u, 38u, 39u, 500u}) {
        SCOPED_TRACE(depth);
        std::string text = "b0 -> b1 \n ChannelIndex r1 \n";
        for (uint32_t i = 0; i < kValues; ++i)
            text += "ScalarAddS32 " + value(100 + i) + " = r1, " + std::to_string(i) + "\n";
        text += "ScalarMove r40 = 0 \n LoopStart \n b1 loop " + std::to_string(depth) +
                " -> b2, b1 \n Phi r41 = r40, r42 \n ScalarAddS32 r42 = r41, 1 \n";
        // A chain that reads each value once per round: r200 = r100 ^ r42, r201 = r101 ^ r200, up
        // to r219. As the next round needs r100 to r119 again, all 20 stay alive throughout the
        // loop, and 14 registers cannot hold them.
        for (uint32_t i = 0; i < kValues; ++i)
            text += "ScalarXor " + value(200 + i) + " = " + value(100 + i) + ", " +
                    (i == 0 ? "r42" : value(199 + i)) + "\n";
        text += "KeepAlive = " + value(199 + kValues) +
                "\n ScalarCompareU32 ; r30 = r42, 3 {less} \n LoopEndConditional = 0; r30 \n b2 \n"
                "KeepAlive = r42";
        Allocation allocation(text, false);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        EXPECT_TRUE(allocation.Run({.registers = 14, .extraRegisters = 4}, Allocator::LinearScan));
        // Both must hold: the scan kept the program instead of passing it to the colouring, and it
        // did so by spilling.
        EXPECT_TRUE(allocation.isScanned) << ToText(allocation.program.Graph());
        EXPECT_NE(allocation.context->scratch.spills, 0u);
    }
}

// Where the driver can do without the kernel, nobody analyses a long program again for each value that might
// make room.
TEST(LinearScan, GivesUpLongProgramsWhereManyRunsLackPlaces)
{
    // A section is repeated with its own register names. The first two cases lie on both sides of
    // the limit for optional kernels, 8 runs and 9. The third has 9 runs as well, but isn't
    // optional and so must find its places.
    struct Case
    {
        const char* what;
        std::string_view section; // # stands for what is the same in the names of its registers
        uint32_t sections;
        bool isOptional;
        bool hasPlaces;
        uint32_t registers = kInputs;
    };
    // Every second input is needed to the end: until they move, no two free registers lie side by side.
    constexpr std::string_view kRun = R"(
        ScalarXor(16) r#0..#1 = r101, 3
        KeepAlive = r#0..#1)";
    for (const Case& test : {
             Case{"a few runs", kRun, 8, true, true},
             {"many runs", kRun, 9, true, false},
             {"many runs, but no other kernel", kRun, 9, false, true},
             {"flags, which have room elsewhere", R"(
                  ScalarCompareU32 ; r#0 = r101, 3 {less}
                  ScalarCompareU32 ; r#1 = r101, 5 {less}
                  FlagToInteger r#2 = ; r#0
                  KeepAlive = r#2
                  FlagToInteger r#3 = ; r#1
                  KeepAlive = r#3)",
              9, true, true},
             // As long as values go behind the last one, each run finds another value in its middle, and
             // there are more runs than tries to move one. From the first place on, all of them fit.
             {"gaps", R"(
                  ChannelIndex r#0
                  ScalarXor(16) r#1..#2 = r101, 3
                  KeepAlive = r#1..#2
                  KeepAlive = r#0)",
              1250, true, true, kInputs + 2},
         }) {
        SCOPED_TRACE(test.what);
        std::string text;
        uint32_t next = 100000;
        for (uint32_t i = 0; i < test.sections; ++i) {
            // Fills the program up to about the same length whatever the number of sections: 1250
            // pairs in front of each of 8, 1111 for 9, and 8 for 1250. Their names start at
            // 100000, above the highest name of a section, r22492.
            for (uint32_t others = 10000 / test.sections; others != 0; --others, ++next)
                text += "\nChannelIndex r" + std::to_string(next) + "\nKeepAlive = r" + std::to_string(next);
            for (const char c : test.section)
                text += c == '#' ? std::to_string(1000 + i) : std::string(1, c);
        }
        // The odd inputs, r101 to r115, are read at the very end. The even ones have no reader in
        // this text, so their registers are free between the others.
        for (uint32_t i = 1; i < kInputs; i += 2)
            text += "\nKeepAlive = r" + std::to_string(100 + i);
        Allocation allocation(text, false);
        DeclareInputs(allocation);
        // The checker gets the program before Prepare and the pass change it, and again in Check,
        // so it has to be created here.
        AllocationChecker checker(*allocation.program);
        allocation.Prepare();
        const SRegisterBudget budget{.registers = test.registers, .extraRegisters = 1, .maySpill = false};
        CLinearScanRegisterPass pass(*allocation.program, budget, allocation.options);
        // Both switches must be set before Run. Lacking places is no error: Run succeeds in all
        // cases, and hasPlaces tells how it went. Only a program with places is checked against
        // the budget.
        pass.onlyPlaces = true;
        pass.isOptional = test.isOptional;
        EXPECT_TRUE(Ok(pass.Run()) && pass.isLong);
        EXPECT_EQ(pass.hasPlaces, test.hasPlaces);
        if (pass.hasPlaces)
            checker.Check(*allocation.program, {budget.registers, budget.extraRegisters});
    }
}

// The colouring then decides for itself what has to leave, and which copies to join.
TEST(LinearScan, LeavesNoTraceWhenItGivesUp)
{
    // Counts by kind how often the scan gave up: index 1 for single blocks, index 0 for programs
    // with branches. The last line wants both above zero, as a kind that always found places would
    // have tested nothing.
    uint32_t reverted[2] = {};
    for (const uint32_t seed : TestTools::Seeds(100)) {
        SCOPED_TRACE(seed);
        const bool isSingleBlock = seed % 2 == 0;
        const std::string text = isSingleBlock
                                     ? WidePrograms(seed).Run()
                                     : TestTools::RandomIRProgram(
                                           seed, {.length = 40, .hasPredicates = true, .hasMessages = true});
        // Small files, so that the scan often fails: 10 registers for a single block, 20 for the
        // random programs.
        const SRegisterBudget budget{.registers = isSingleBlock ? 10u : 20u, .extraRegisters = 4};
        const uint32_t header = isSingleBlock ? 0 : 1000;
        Allocation allocation(text, false);
        allocation.Declare(PayloadKind::ThreadHeader, header);
        AllocationChecker checker(*allocation.program);
        allocation.Prepare();
        // Renumbering here keeps it out of the comparison. The names are counted afterwards, so
        // that any further name must come from the pass.
        EXPECT_TRUE(Ok(RenumberRegisters(*allocation.program)));
        const uint32_t names = allocation.context->allocated;
        CLinearScanRegisterPass pass(*allocation.program, budget, allocation.options);
        EXPECT_TRUE(Ok(pass.Run()));
        if (pass.hasPlaces)
            continue;
        ++reverted[isSingleBlock];
        EXPECT_EQ(allocation.context->scratch.spills, 0u);
        EXPECT_EQ(allocation.context->allocated, names);
        EXPECT_EQ(allocation.context->registers.Bound(), names);
        EXPECT_EQ(ToText(allocation.program.Graph()).find("Scratch"), std::string::npos);
        // The colouring continues on the program that the scan has left, without another Prepare.
        // An allocation that never saw the scan then has to give the same text, which would reveal
        // any copy, spill or name left behind.
        CGraphColoringRegisterPass coloring(*allocation.program, budget, allocation.options);
        EXPECT_TRUE(Ok(coloring.Run()));
        checker.Check(*allocation.program, {budget.registers, budget.extraRegisters});

        Allocation alone(text, false);
        alone.Declare(PayloadKind::ThreadHeader, header);
        EXPECT_TRUE(alone.Run(budget, Allocator::GraphColoring));
        EXPECT_EQ(ToText(allocation.program.Graph()), ToText(alone.program.Graph()));
    }
    EXPECT_THAT(reverted, testing::Each(testing::Ne(0u)));
}

// Where its places don't suffice, it leaves a program that can still be coloured.
TEST(SingleBlockAllocation, KeepsValuesApart)
{
    uint32_t placed = 0;
    const TestTools::Seeds seeds(200);
    for (const uint32_t seed : seeds) {
        SCOPED_TRACE(seed);
        const std::string text = WidePrograms(seed).Run();
        // Every fourth seed is a vec4 program, which has a width of 8 like the odd seeds. The
        // remaining even ones use 16.
        const bool isVec4 = seed % 4 == 0;
        Allocation allocation(text, isVec4, isVec4 || seed % 2 ? 8 : 16);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        As<CIRVec4StageMessage>(*allocation.program.Graph().entry->Instructions().Last()).access.endOfThread =
            true;
        // These programs need their flags for long.
        const SRegisterBudget budget{.registers = seed % 3 == 0 ? 24u : 128u, .extraRegisters = 30};
        AllocationChecker checker(*allocation.program);
        allocation.Prepare();
        CLinearScanRegisterPass pass(*allocation.program, budget, allocation.options);
        EXPECT_TRUE(Ok(pass.Run()));
        placed += pass.hasPlaces;
        // The colouring takes over the same program, as in real use of the two passes. Whichever
        // of them finishes, no register may still be awaited, and the checker compares the result
        // with the program from before Prepare.
        if (!pass.hasPlaces) {
            CGraphColoringRegisterPass coloring(*allocation.program, budget, allocation.options);
            EXPECT_TRUE(Ok(coloring.Run()));
        }
        EXPECT_FALSE(allocation.program->awaitsRegisters);
        checker.Check(*allocation.program, {budget.registers, budget.extraRegisters});
        if (HasFailure())
            ADD_FAILURE() << text << ToText(allocation.program.Graph());
    }
    // Four fifths have to be placed by the scan alone, 160 of 200 seeds. Otherwise the colouring
    // could hide a scan that rarely works.
    EXPECT_GE(placed, seeds.Count() * 4 / 5);
}

// A copy and its source may share a register although both are read later, as neither changes and
// they hold the same value. So r1 and r2 take one register and r3 another, which makes a pressure
// of 2, and of the six instructions only the RegisterMove disappears.
TEST(SingleBlockAllocation, DropsCopiesOfValuesThatStay)
{
    Allocation allocation(R"(
        ChannelIndex r1
        RegisterMove r2 = r1
        ScalarAddS32 r3 = r2, r1
        KeepAlive = r1
        KeepAlive = r2
        KeepAlive = r3)",
                          false);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    allocation.Prepare();
    CLinearScanRegisterPass pass(*allocation.program, {.registers = 8, .extraRegisters = 1},
                                 allocation.options);
    EXPECT_TRUE(Ok(pass.Run()) && pass.hasPlaces);
    EXPECT_EQ(pass.pressure, 2u);
    EXPECT_EQ(allocation.program.Graph().entry->Instructions().Count(), 5u);
}

} // namespace
} // namespace OXA
