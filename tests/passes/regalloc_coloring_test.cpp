// The colouring allocator alone: what it knows of registers, which copies it joins, and when it gives up.
#include "ir/classes/message/sampling.h"
#include "ir/classes/message/stage_message.h"
#include "passes/regalloc/copy_coalescing.h"
#include "passes/register_allocation.h"
#include "shared/processor_time.h"
#include "shared/random_ir.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using TestTools::Allocation;
using TestTools::Allocator;
using TestTools::IRProgramText;
using TestTools::ToText;
using TestTools::WidePrograms;

// Registers that an instruction reads together come from different banks, but not in these two stages.
TEST(GraphColoring, BalancesNoBanksInGeometryAndHullShaders)
{
    const auto allocate = [](SHADER_TYPE stage, bool balances) {
        Allocation allocation(R"(
            ChannelIndex r1
            ChannelIndex r2
            ChannelIndex r3
            ChannelIndex r4
            ScalarMultiplyAdd r5 = r1, r3, r2
            ScalarMultiplyAdd r6 = r2, r4, r5
            ScalarMultiplyAdd r7 = r1, r4, r6
            KeepAlive = r7)",
                              false);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        allocation.program->subject.stage = stage;
        allocation.options[CompileOption::BalanceBanks] = balances;
        EXPECT_TRUE(allocation.Run({.registers = 40, .extraRegisters = 4}, Allocator::GraphColoring));
        return ToText(allocation.program.Graph());
    };
    const std::string plain = allocate(SHADER_TYPE::Vertex, false);
    EXPECT_NE(allocate(SHADER_TYPE::Vertex, true), plain);
    EXPECT_EQ(allocate(SHADER_TYPE::Geometry, true), plain);
    EXPECT_EQ(allocate(SHADER_TYPE::Hull, true), plain);
}

// A block read fills its registers for channels that wait elsewhere, too. Copies of it may share them, but no
// value of such a channel.
TEST(RegisterFootprints, KnowWhatMessagesOverwrite)
{
    const IRProgramText program(R"(
        DeclareRegister r1
        BoundBlockRead r2, r3 = r0, 0
        ChannelIndex r4
        ChannelIndex r5
        ChannelIndex r6)");
    CRegisterFootprints footprints;
    ASSERT_TRUE(Ok(footprints.Reset(7)));
    ForEachBlock(*program, [&footprints](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            footprints.Record(ir);
    });
    EXPECT_TRUE(footprints.Agree(4, 6));
    for (const uint32_t reg : {1, 2}) {
        EXPECT_FALSE(footprints.Agree(reg, 6));
        EXPECT_TRUE(footprints.CanJoin(reg, 4));
        footprints.Join(reg, 3 + reg);
        EXPECT_EQ(footprints.Agree(3 + reg, 6), reg == 1);
    }
}

// Pixels beside the enabled ones have sampled in another branch already. Their place still counts, so that no
// value of that branch may take its register.
TEST(RegisterFootprints, KnowWhatSamplesReadForNeighbours)
{
    for (const bool servesNeighbours : {false, true}) {
        const IRProgramText program("ChannelIndex r1 \n ChannelIndex r2 \n Sample r10..13, r20..21 = r1, r1");
        CRegisterFootprints footprints;
        ASSERT_TRUE(Ok(footprints.Reset(22)));
        for (CIRInstruction& ir : program.Block(0).Instructions()) {
            if (ir.kind == IRKind::Sample)
                As<CIRSample>(ir).sampling.servesNeighbours = servesNeighbours;
            footprints.Record(ir);
        }
        EXPECT_EQ(footprints.Agree(1, 2), !servesNeighbours);
    }
}

// Counts how often a register becomes part of another group.
struct CountingGroups : CRegisterGroupSet
{
    using CRegisterGroupSet::CRegisterGroupSet;
    bool Interferes(uint32_t a, uint32_t b) const override { return a == b; }
    void JoinGroups(uint32_t from, uint32_t into, uint32_t offset) override
    {
        moved += Group(from).joined;
        CRegisterGroupSet::JoinGroups(from, into, offset);
    }
    uint32_t moved = 0;
};

// Each time that a group moves, its neighbours have to know.
TEST(CopyCoalescing, LeavesLargeGroupsWhereTheyAre)
{
    constexpr uint32_t kCopies = 500;
    std::string text = "ChannelIndex r1\n";
    for (uint32_t i = 1; i <= kCopies; ++i)
        text += "RegisterMove r" + std::to_string(i + 1) + " = r" + std::to_string(i) + "\n";
    text += "KeepAlive = r" + std::to_string(kCopies + 1);
    const Allocation allocation(text, false);
    CountingGroups groups(kCopies + 2);
    ASSERT_TRUE(Ok(groups.Initialize()) && Ok(BuildRegisterGroups(*allocation.program, {}, groups)));
    bool changed = false;
    CCopyCoalescer coalescer(*allocation.context, groups, nullptr, allocation.options);
    ASSERT_TRUE(Ok(coalescer.Run(*allocation.program, changed)));
    EXPECT_TRUE(changed && groups.classes.Same(1, kCopies + 1));
    EXPECT_LE(groups.moved, kCopies);
}

// Values that are only kept alive leave their registers, too, before the allocator gives up. What lives as
// short as it can stays there while others make room: its pieces would double the program in each round.
TEST(GraphColoring, EndsWhereRegistersAreShort)
{
    for (const auto& [seed, registers] : {std::pair(40u, 13u),
                                          {69u, 13u},
                                          {26u, 14u},
                                          {134u, 14u},
                                          {56u, 15u},
                                          {79u, 15u},
                                          {138u, 15u},
                                          {1317u, 9u}}) {
        SCOPED_TRACE(seed);
        Allocation allocation(WidePrograms(seed).Run(), false);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        const LinkedList<CIRInstruction>& code = allocation.program.Graph().entry->Instructions();
        As<CIRVec4StageMessage>(*code.Last()).access.endOfThread = true;
        const uint32_t before = code.Count();
        EXPECT_TRUE(allocation.Run({.registers = registers, .extraRegisters = 4}, Allocator::GraphColoring));
        EXPECT_LT(2 * code.Count(), 5 * before);
    }
}

// Some chips need a corrected header for the thread's memory. It keeps its register, however few there are:
// without it, no value could come back.
TEST(GraphColoring, KeepsTheHeaderOfSpills)
{
    const SHardwareFlags crowded{
        .adapterFeatures = 1u << static_cast<uint32_t>(AdapterFeature::CrowdsScratch), .workarounds = {}};
    for (const uint32_t seed : {0, 4, 6, 9}) {
        SCOPED_TRACE(seed);
        Allocation allocation(WidePrograms(seed).Run(), false, 8, RenderCoreFamily::FamC, crowded);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        allocation.program->subject.stage = SHADER_TYPE::Compute;
        allocation.Prepare();
        CGraphColoringRegisterPass pass(*allocation.program, {.registers = 9, .extraRegisters = 4},
                                        allocation.options);
        ASSERT_TRUE(Ok(pass.Run()) && !pass.overBudget);
        const CIRInstruction* ir = allocation.program.Graph().entry->Instructions().First();
        ASSERT_EQ(ir->opcode, IROpcode::ScalarScratchHeader);
        const uint32_t header = ir->Destination(0).reg;
        for (bool isThere = true; (ir = ir->next);) {
            const bool movesValue =
                ir->opcode == IROpcode::ScratchSpill || ir->opcode == IROpcode::ScratchFill;
            EXPECT_TRUE(!movesValue || (isThere && ir->Source(0).reg == header)) << ToText(*ir);
            for (uint32_t i = 0; i < ir->DestinationCount(); ++i)
                isThere &= !ir->Destination(i).IsRegister() || !ir->Destination(i).Covers(header);
        }
    }
}

// An instruction needs more registers than there are: whatever else is tried, it will never get them.
TEST(GraphColoring, GivesUpSoonWhereNobodyMayLeave)
{
    for (const char* reader : {"AddressTableBuild r50 = r1", "RegisterJoin r50..69 = r1"}) {
        SCOPED_TRACE(reader);
        std::string text, needy = reader;
        for (uint32_t i = 1; i <= 20; ++i)
            text += "ChannelIndex r" + std::to_string(i) + "\n";
        for (uint32_t i = 2; i <= 20; ++i)
            needy += ", r" + std::to_string(i);
        text += needy + " {no-mask}\nKeepAlive = r50\n";
        for (uint32_t i = 100; i < 300; ++i)
            text +=
                "ScalarAddS32 r" + std::to_string(i) + " = r1, 7\nKeepAlive = r" + std::to_string(i) + "\n";
        for (uint32_t i = 1; i <= 20; ++i)
            text += "KeepAlive = r" + std::to_string(i) + "\n";
        const auto secondsWith = [&text](uint32_t registers, ErrorCode expected) {
            Allocation allocation(text, false);
            allocation.Declare(PayloadKind::ThreadHeader, 1000);
            allocation.Prepare();
            CGraphColoringRegisterPass pass(
                *allocation.program, {.registers = registers, .extraRegisters = 1}, allocation.options);
            const double start = TestTools::ProcessorSeconds();
            EXPECT_EQ(pass.Run(), expected);
            return TestTools::ProcessorSeconds() - start;
        };
        EXPECT_LT(secondsWith(12, ErrorCode::Failure), 1000 * secondsWith(60, ErrorCode::Success));
    }
}

} // namespace
} // namespace OXA
