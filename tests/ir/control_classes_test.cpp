// Labels, declarations and phis.
#include "ir/classes/control/declaration.h"
#include "ir/classes/control/phi.h"
#include "ir/values/folding.h"

#include "shared/ir_program_text.h"
#include "support/bit_set.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::IRProgramText;
using TestTools::ParseInstruction;

TEST(Phi, PassesOnWhatArrivesFromEverywhere)
{
    struct Case
    {
        const char* what;
        uint32_t first, second; // 0: unknown
        const char* merge;
        uint32_t merged;
    };
    // A merged value of 0 means that r3 gets no constant. Narrowing happens after the merge: 0x105
    // is 261, which saturates to 0xFF in a byte.
    for (const Case& c :
         {Case{"the same", 5, 5, "Phi r3 = r1, r2", 5}, Case{"different", 5, 6, "Phi r3 = r1, r2", 0},
          Case{"one unknown", 5, 0, "Phi r3 = r1, r2", 0},
          Case{"narrowed", 0x105, 0x105, "Phi r3:u32/byte.sat = r1, r2", 0xFF},
          Case{"undefined", 5, 5, "Phi r3 = r1, r7", 0}}) {
        SCOPED_TRACE(c.what);
        // The moves are there to give r1 and r2 a definition; the values folded come from the
        // table below. r7 has the constant 5 in that table but no definition, and this alone must
        // keep the phi from merging. Folding learns of it from the chains, so they are enabled
        // first.
        const IRProgramText program(std::string("b0 -> b1\nScalarMove r1 = 5\nScalarMove r2 = 5\nb1\n") +
                                    c.merge);
        ASSERT_TRUE(Ok(program.EnableChains()));
        CConstantRegisterTable constants;
        for (const auto& [reg, value] :
             {std::pair(1u, c.first), std::pair(2u, c.second), std::pair(7u, 5u)}) {
            if (value != 0) {
                ASSERT_TRUE(Ok(constants.Insert(reg, {.value = value})));
            }
        }
        SIRFolding propagation{constants, &program->chains};
        ASSERT_TRUE(Ok(program.Block(1).Instructions().First()->Fold(propagation)));
        const SIRConstant* merged = constants.Find(3);
        EXPECT_EQ(merged ? merged->value : 0, c.merged);
    }
}

TEST(Phi, IsAlignedWhenAllItsValuesAre)
{
    const IRProgramText program("b0");
    // Register 1 is the only one known to be unaligned at the start. The calls share this set and
    // add to it, so their order matters.
    CDynamicBitSet unaligned;
    ASSERT_TRUE(Ok(unaligned.Set(1)));
    const auto joins = [&](const char* merge) {
        // Reset for each call, so it tells only whether this call added something.
        bool changed = false;
        EXPECT_TRUE(Ok(ParseInstruction(program->home, merge)->AddDestinationsToSet(4, unaligned, changed)));
        return changed;
    };
    EXPECT_FALSE(joins("Phi r9 = r2, 8"));
    EXPECT_FALSE(joins("DeclareRegister r9"));
    // 6 is no multiple of 4, so r9 joins the set although r2 is aligned. In the next line it is
    // the register r1 that makes r8 unaligned.
    EXPECT_TRUE(joins("Phi r9 = r2, 6"));
    EXPECT_TRUE(joins("Phi r8 = r2, r1"));
    EXPECT_FALSE(joins("Phi r8 = r2, r1")) << "already there";
}

TEST(Phi, TakesAnyNumberOfPredecessors)
{
    const IRProgramText program("b0");
    // The sources of a PhiFlag are flags, which are counted as extra sources.
    const auto flag = CreatePhi(program->home, IROpcode::PhiFlag, 1000, 7);
    ASSERT_TRUE(flag);
    EXPECT_EQ(flag->ExtraSourceCount(), 1000u);
    // Too many predecessors give null, not a phi with fewer sources.
    EXPECT_FALSE(CreatePhi(program->home, IROpcode::Phi, 0x10001, 7));
}

// Thousands of variables may meet where a thousand cases end, each with something new on one way only.
TEST(Phi, KeepsOneSourceForEqualNeighbours)
{
    const IRProgramText program("b0");
    for (const IROpcode opcode : {IROpcode::Phi, IROpcode::PhiFlag}) {
        // Starts without sources. SetWays makes room for them later.
        const auto made = CreatePhi(program->home, opcode, 0, 7);
        ASSERT_TRUE(made);
        std::vector<SIRSource> ways(1000);
        const auto expect = [&ways](const CIRInstruction& ir, uint32_t sources) {
            const auto& phi = As<CIRPhi>(ir);
            EXPECT_EQ(phi.AllSourceCount(), sources);
            ASSERT_EQ(phi.WayCount(), ways.size());
            for (uint32_t way = 0; way < ways.size(); ++way)
                EXPECT_EQ(phi.FromWay(way), ways[way]) << way;
            Array<SIRSource> listed;
            EXPECT_TRUE(Ok(phi.ListWays(listed)));
            EXPECT_TRUE(std::ranges::equal(listed, ways));
            // The ways of a source run from FirstWayOf up to, but not including, PastWaysOf, so
            // both ends must lead back to the same source.
            for (uint32_t source = 0; source < sources; ++source)
                EXPECT_EQ(phi.SourceOf(phi.FirstWayOf(source)), phi.SourceOf(phi.PastWaysOf(source) - 1));
            const auto read = ParseInstruction(ir.home, TestTools::ToText(ir));
            EXPECT_TRUE(std::ranges::equal(read->AllSources(), ways)) << "in texts, each way has its own";
        };
        for (SIRSource& way : ways) {
            way.reg = 3;
            way.span = 1;
        }
        // Way 0 is r4, 1 to 499 are r3, 500 is r4 and 501 to 999 are r3: four sources for 1000
        // ways. Equal ways that are not neighbours do not share one, so r4 is kept twice.
        ways[0].reg = ways[500].reg = 4;
        EXPECT_TRUE(Ok(As<CIRPhi>(*made).SetWays(ways)));
        expect(*made, 4);
        // A copy needs the bounds of the runs as well as the sources, or its ways would be wrong.
        expect(*made->Clone(), 4);
        // Splits the last way off its run. SetWays replaces what the phi held before, which makes
        // five sources.
        ways[999].reg = 5;
        EXPECT_TRUE(Ok(As<CIRPhi>(*made).SetWays(ways)));
        expect(*made, 5);
        // The limit is on ways, not on sources: the added ones are all alike and would need just
        // one more source, yet 65536 ways are refused.
        ways.resize(0x10000);
        EXPECT_FALSE(Ok(As<CIRPhi>(*made).SetWays(ways)));
    }
}

TEST(Declaration, KnowsWhichChannelsAPayloadRegisterServes)
{
    const IRProgramText program("b0");
    struct Case
    {
        PayloadKind kind;
        uint32_t index, group;
        std::vector<uint32_t> footprints;
    };
    // For LinearPixel two parts in a row share a footprint, for SourceDepth each part has its own.
    // A channel group of 2 or an index of 1 raises the values by 2: 2, 2, 3, 3 becomes 4, 4, 5, 5.
    // The part behind those gives 1. Without a payload kind the footprint stays at 2.
    for (const Case& c :
         {Case{PayloadKind::LinearPixel, 0, 0, {2, 2, 3, 3, 1}},
          Case{PayloadKind::LinearPixel, 0, 2, {4, 4, 5, 5, 1}},
          Case{PayloadKind::SourceDepth, 0, 0, {2, 3, 1}}, Case{PayloadKind::SourceDepth, 1, 0, {4, 5, 1}},
          Case{PayloadKind::None, 0, 0, {2, 2}}}) {
        // Five registers, as many as the longest list has parts.
        const auto ir =
            CreateInstruction(program->home, IROpcode::DeclarePayloadRegister, 0, {.registers = 5});
        auto& declaration = As<CIRPayloadDeclaration>(*ir);
        declaration.payloadKind = c.kind;
        declaration.index = c.index;
        declaration.channelGroup = static_cast<uint8_t>(c.group);
        for (uint32_t part = 0; part < c.footprints.size(); ++part)
            EXPECT_EQ(declaration.GetDestinationFootprint(0, part), c.footprints[part])
                << static_cast<uint32_t>(c.kind) << ", " << part;
    }
}

} // namespace
} // namespace OXA
