// The register allocators: whatever they do, every operand finds its value, and the program does what it did.
#include "ir/classes/message/memory_message.h"
#include "ir/classes/message/stage_message.h"
#include "ir/program/translation_context.h"
#include "passes/analysis/lifetimes.h"
#include "passes/regalloc/copy_coalescing.h"
#include "passes/regalloc/graph_coloring.h"
#include "passes/regalloc/isolate_phis.h"
#include "passes/regalloc/linear_scan.h"
#include "passes/regalloc/link_blocks.h"
#include "passes/regalloc/renumbering.h"
#include "passes/schedule/schedule_blocks.h"
#include "shared/allocation_checker.h"
#include "shared/allocation_failure.h"
#include "shared/compile_host.h"
#include "shared/emit_harness.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"
#include "shared/random_ir.h"

#include <gmock/gmock.h>

#include <map>
#include <random>

namespace OXA {
namespace {

using TestTools::AllocationChecker;
using TestTools::Behaviour;
using TestTools::IRProgramText;
using TestTools::ToText;

enum class Allocator
{
    GraphColoring,
    LinearScan, // and the other one where that gives up
};

struct Allocation
{
    Allocation(const std::string& text, bool isVec4, uint32_t simdMode = 8,
               RenderCoreFamily family = RenderCoreFamily::FamC)
        : program(text, family),
          context(MakeRef<CTranslationContext>(SRegisterCounts{}, simdMode == 16 ? 2u : 1u))
    {
        program->context = context.Get();
        context->Attach(program->home, program->declarations);
        context->host = &host;
        program->path = {.isVec4 = isVec4, .hasHalfRegisters = isVec4 && simdMode == 4, .simdMode = simdMode};
        using enum CompileOption;
        for (const CompileOption option :
             {CoalesceCopies, CoalesceMoves, CoalesceTypedMoves, CoalesceSplits, CoalesceJoins, BalanceBanks,
              RotateRegisters, LinkBlocks, SpillConstants})
            options[option] = 1;
    }
    // What arrives in the thread's payload.
    void Declare(PayloadKind kind, uint32_t reg, uint32_t span = 1)
    {
        ErrorCode status = ErrorCode::Success;
        context->DeclareSpecialRegister(status, {kind, 0, 0}, reg, span);
        EXPECT_TRUE(Ok(status));
    }
    // What the pipeline does ahead.
    void Prepare()
    {
        TakePhisApart();
        EXPECT_TRUE(Ok(RunPass<CLinkBlocksPass>(*program)));
    }
    void TakePhisApart()
    {
        ForEachRegisterOperand(*program, [this](const SIROperand& operand) {
            context->registers.used = std::max(context->registers.used, operand.reg + operand.span);
        });
        EXPECT_TRUE(Ok(program.EnableChains()));
        EXPECT_TRUE(Ok(RunPass<CIsolatePhisPass>(*program)));
    }
    // Returns the number of blocks that changed.
    uint32_t Schedule()
    {
        TakePhisApart();
        areApart = true;
        program->simdWidth = 8;
        ForEachFunction(*program, [](CIRFunction& function) {
            CFlowGraph& graph = *function.flowGraph;
            EXPECT_TRUE(Ok(graph.ComputeBlockOrders()) && Ok(graph.ComputeDominatorTree()));
        });
        program->valid.dominators = true;
        EXPECT_TRUE(Ok(FindLifetimes(*program, {.count = context->registers.Bound()})));
        CScheduleBlocksPass pass(*program, 24);
        EXPECT_TRUE(Ok(pass.Run()));
        return pass.Changes();
    }
    // False when the program needs more registers and may not use memory.
    bool Run(const SRegisterBudget& budget, Allocator allocator)
    {
        AllocationChecker checker(*program);
        if (areApart)
            EXPECT_TRUE(Ok(RunPass<CLinkBlocksPass>(*program)));
        else
            Prepare();
        if (allocator == Allocator::LinearScan) {
            CLinearScanRegisterPass pass(*program, budget, options);
            EXPECT_TRUE(Ok(pass.Run()));
            EXPECT_EQ(program->awaitsRegisters, !pass.hasPlaces);
            isScanned = pass.hasPlaces;
        }
        if (!isScanned) {
            CGraphColoringRegisterPass pass(*program, budget, options);
            EXPECT_TRUE(Ok(pass.Run()));
            EXPECT_EQ(program->awaitsRegisters, pass.overBudget);
            if (pass.overBudget)
                return false;
        }
        checker.Check(*program, {budget.registers, budget.extraRegisters});
        return true;
    }

    IRProgramText program;
    TestTools::CompileHost host;
    RefPtr<CTranslationContext> context;
    SCompileOptions options;
    bool isScanned = false; // by the fast allocator
    bool areApart = false;  // the phis
};

class RegisterAllocation : public testing::TestWithParam<Allocator>
{
protected:
    ~RegisterAllocation() override
    {
        EXPECT_TRUE(GetParam() != Allocator::LinearScan || scanned * 2 >= programs)
            << scanned << " of " << programs;
    }
    bool Allocate(Allocation& allocation, const SRegisterBudget& budget)
    {
        const bool isDone = allocation.Run(budget, GetParam());
        ++programs;
        scanned += allocation.isScanned || !isDone;
        return isDone;
    }

    uint32_t programs = 0;
    uint32_t scanned = 0; // most of them
};
INSTANTIATE_TEST_SUITE_P(, RegisterAllocation,
                         testing::Values(Allocator::GraphColoring, Allocator::LinearScan),
                         [](const auto& info) {
                             return info.param == Allocator::LinearScan ? "LinearScan" : "GraphColoring";
                         });

TEST_P(RegisterAllocation, KeepsWhatProgramsDo)
{
    for (uint32_t seed = 0; seed < 300; ++seed) {
        SCOPED_TRACE(seed);
        const bool isVec4 = seed % 2 == 1;
        const std::string text =
            TestTools::RandomIRProgram(seed, {.isVec4 = isVec4, .length = 40, .hasBroadcasts = seed % 4 > 1});
        Allocation allocation(text, isVec4);
        TestTools::IRInterpreter interpreter(*allocation.program);
        const std::string before = interpreter.Run();
        if (interpreter.readsAbsentChannels)
            continue;
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        EXPECT_TRUE(
            Allocate(allocation, {.registers = seed % 3 ? 7u : 40u, .extraRegisters = seed % 5 ? 4u : 1u}));
        EXPECT_EQ(Behaviour(*allocation.program), before);
        if (HasFailure()) {
            ADD_FAILURE() << text << ToText(allocation.program.Graph());
            return;
        }
    }
}

// Where channels leave a loop, the others go on and write registers in which those have a value.
TEST_P(RegisterAllocation, KeepsWideValuesOfChannelsThatLeft)
{
    uint32_t spills = 0;
    for (uint32_t seed = 0; seed < 200 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        const std::string text = TestTools::RandomIRProgram(
            seed, {.length = 10 + seed % 20, .partsInLoops = true, .hasWideValues = true});
        Allocation allocation(text, false);
        // So that values lie as close together as they may, and all that leave go to memory.
        allocation.options[CompileOption::RotateRegisters] = 0;
        allocation.options[CompileOption::SpillConstants] = 0;
        const std::string before = Behaviour(*allocation.program);
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        const bool maySpill = seed % 2 == 1;
        EXPECT_TRUE(Allocate(allocation,
                             {.registers = maySpill ? 12u : 20u, .extraRegisters = 4, .maySpill = maySpill}));
        spills += allocation.context->scratch.spills;
        EXPECT_EQ(Behaviour(*allocation.program), before);
    }
    EXPECT_NE(spills, 0u);
}

// Also where two values change places in every round: the copies of a merge share a register.
TEST_P(RegisterAllocation, KeepsWhatScheduledProgramsDo)
{
    Allocation swap(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 0
        b1 loop 1 -> b1, b2
          Phi r3 = r1, r4
          Phi r4 = r2, r3
          Phi r5 = r2, r6
          ScalarAddS32 r6 = r5, 1
          ScalarMove r10 = 7
          ScalarMove r11 = 8
          ScalarMove r12 = 9
          ScalarAddS32 r13 = r10, r11
          ScalarAddS32 r14 = r12, r13
          ScalarAddS32 r15 = r3, r14
          KeepAlive = r15
          KeepAlive = r4
          ScalarCompareU32 ; r7 = r6, 5 {less}
          LoopEndConditional = 0; r7
        b2
          KeepAlive = r3)",
                    false);
    const std::string expected = Behaviour(*swap.program);
    EXPECT_EQ(swap.Schedule(), 1u);
    swap.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(swap, {.registers = 12, .extraRegisters = 1}));
    EXPECT_EQ(Behaviour(*swap.program), expected);

    uint32_t scheduled = 0;
    for (uint32_t seed = 0; seed < 300 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        const bool isVec4 = seed % 4 == 1;
        Allocation allocation(
            TestTools::RandomIRProgram(seed, {.isVec4 = isVec4, .length = seed % 3 ? 60u : 400u}), isVec4);
        const std::string before = Behaviour(*allocation.program);
        scheduled += allocation.Schedule();
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        EXPECT_TRUE(Allocate(allocation, {.registers = seed % 3 ? 7u : 40u, .extraRegisters = 4}));
        EXPECT_EQ(Behaviour(*allocation.program), before);
    }
    EXPECT_GT(scheduled, 100u);
}

TEST_P(RegisterAllocation, KeepsValuesThatAreEasilyLost)
{
    struct Case
    {
        const char* what;
        const char* program;
    };
    for (const Case& c : {
             Case{"every round of a loop reads it", R"(
                 b0 -> b1
                   ChannelIndex r1
                   ScalarMove r2 = 0
                 b1 loop 1 -> b1, b2
                   Phi r3 = r2, r6
                   ScalarAddS32 r4 = r3, r1
                   ScalarXor r5 = r4, r1
                   KeepAlive = r5
                   ScalarAddS32 r6 = r3, 33
                   ScalarCompareU32 ; r7 = r6, 99 {less}
                   LoopEndConditional = 0; r7
                 b2
                   KeepAlive = r6)"},
             Case{"an old value is copied before the sources are read", R"(
                 ChannelIndex r1
                 ScalarAddS32 r2 = r1, 3
                 ScalarAddS32 r3 = r1, 9
                 ScalarCompareU32 ; r4 = r1, 4 {less}
                 ScalarAddS32 r5 = r2, r1, old r3; r4 {predicated}
                 KeepAlive = r3
                 KeepAlive = r5)"},
             Case{"its channel left the loop, and another round writes a register for all", R"(
                 b0 -> b1
                   ChannelIndex r1
                   ScalarMove r2 = 0
                 b1 loop 1 -> b2, b3
                   Phi r3 = r2, r4
                   ScalarMove r5 = 7 {no-mask}
                   ScalarAddS32 r4 = r3, r5
                   ScalarAddS32 r6 = r4, r1
                   ScalarCompareU32 ; r7 = r1, r4 {less}
                   LoopBreakConditional = 0, 0; r7
                 b2 loop 1 -> b1
                   LoopEnd = 0
                 b3
                   KeepAlive = r6)"},
             Case{"others read it in a channel that another branch runs for", R"(
                 b0 -> b1, b2
                   ChannelIndex r1
                   ScalarAddS32 r2 = r1, 5
                   ScalarCompareU32 ; r3 = r1, 4 {less}
                   If = L1; r3
                 b1 -> b3
                   ScalarAddS32 r4 = r1, 50
                   ScalarAddS32 r5 = r4, 50
                   ScalarAddS32 r6 = r4, r5
                   KeepAlive = r4
                   KeepAlive = r6
                   Else = L2
                 b2 -> b3
                   BroadcastElement r7 = r2[0]
                   KeepAlive = r7
                 b3
                   EndIf = L2)"},
         }) {
        SCOPED_TRACE(c.what);
        for (const uint32_t registers : {5, 6, 128}) {
            Allocation allocation(c.program, false);
            const std::string before = Behaviour(*allocation.program);
            allocation.Declare(PayloadKind::ThreadHeader, 1000);
            EXPECT_TRUE(Allocate(allocation, {.registers = registers, .extraRegisters = 2}));
            EXPECT_EQ(Behaviour(*allocation.program), before) << ToText(allocation.program.Graph());
        }
    }
}

// The hardware has read all sources when it writes, but for instructions of several steps.
TEST_P(RegisterAllocation, PutsResultsWhereSourcesEnd)
{
    TestTools::Emission emission(RenderCoreFamily::FamC);
    Allocation allocation(R"(
        ChannelIndex r1
        ScalarAddS32 r2 = r1, 5
        ScalarXor r3 = r2, r1
        ScalarMultiplyAdd r4 = r3, r3, r3
        KeepAlive = r4)",
                          false);
    allocation.program->emitter = &emission.emitter;
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 2, .extraRegisters = 1, .maySpill = false}));
    EXPECT_EQ(allocation.isScanned, GetParam() == Allocator::LinearScan);
}

// Flags have a bit for each channel, so those of one branch may lie where others wait for their own.
TEST_P(RegisterAllocation, SharesFlagsBetweenBranches)
{
    Allocation allocation(R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarCompareU32 ; r11 = r1, 1 {less}
          ScalarCompareU32 ; r12 = r1, 2 {less}
          ScalarCompareU32 ; r13 = r1, 3 {less}
          If = L1; r13
        b1 -> b3
          ScalarCompareU32 ; r14 = r1, 4 {less}
          ScalarCompareU32 ; r15 = r1, 5 {less}
          ScalarSelect r2 = r1, 6; r14
          ScalarSelect r3 = r1, 7; r15
          KeepAlive = r2
          KeepAlive = r3
          Else = L2
        b2 -> b3
          ScalarSelect r4 = r1, 8; r11
          ScalarSelect r5 = r1, 9; r12
          KeepAlive = r4
          KeepAlive = r5
        b3
          EndIf = L2)",
                          false);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 8, .extraRegisters = 3}));
    EXPECT_EQ(ToText(allocation.program.Graph()).find("FlagToInteger"), std::string::npos);
}

// But not what an instruction writes for all channels.
TEST_P(RegisterAllocation, KeepsFlagsOfOtherBranchesFromWholeWrites)
{
    TestTools::Emission emission(RenderCoreFamily::FamC);
    for (CNativeCodeEmitter* emitter : {&emission.emitter, static_cast<CNativeCodeEmitter*>(nullptr)}) {
        Allocation allocation(R"(
            b0 -> b1, b2
              ChannelIndex r1
              ScalarCompareU32 ; r11 = r1, 7 {less}
              ScalarCompareU32 ; r12 = r1, 3 {less}
              If = L1; r12
            b1 -> b3
              ScalarCompareU32 ; r13 = r1, 2 {less} {no-mask}
              ScalarSelect r2 = r1, 6; r13
              ScalarSelect r4 = r2, 9; r12
              KeepAlive = r4
              Else = L2
            b2 -> b3
              ScalarSelect r3 = r1, 8; r11
              KeepAlive = r3
            b3
              EndIf = L2)",
                              false);
        const std::string before = Behaviour(*allocation.program);
        allocation.program->emitter = emitter;
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        EXPECT_TRUE(Allocate(allocation, {.registers = 8, .extraRegisters = 2}));
        EXPECT_EQ(Behaviour(*allocation.program), before) << ToText(allocation.program.Graph());
    }
}

// Indexed reads find the values of an array through a table of their places.
TEST_P(RegisterAllocation, LeavesArraysWhereTablesPoint)
{
    std::string text =
        "ChannelIndex r0 \n ChannelIndex r1 \n ChannelIndex r2 \n ChannelIndex r3 \n ChannelIndex r4 \n";
    for (uint32_t i = 10; i < 20; ++i)
        text += "ScalarXor r" + std::to_string(i) + " = r1, " + std::to_string(i) + "\n";
    text += "AddressTableBuild r5 = r1, r2, r3 {no-mask} \n AddressTableRead r6 = r4, r5, r4, r1, r2, r3 \n";
    for (uint32_t i = 10; i < 20; ++i)
        text += "ScalarXor r" + std::to_string(i + 10) + " = r6, r" + std::to_string(i) + "\nKeepAlive = r" +
                std::to_string(i + 10) + "\n";
    text += "AddressTableRead r7 = r4, r5, r4, r1, r2, r3 \n KeepAlive = r7";
    Allocation allocation(text, false);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 12, .extraRegisters = 1}));
    EXPECT_NE(allocation.context->scratch.spills, 0u);
    const CIRInstruction* table = nullptr;
    for (const CIRInstruction& ir : allocation.program.Graph().entry->Instructions()) {
        if (ir.opcode == IROpcode::AddressTableBuild)
            table = &ir;
        for (uint32_t i = 0; i < 3 && ir.opcode == IROpcode::AddressTableRead; ++i)
            EXPECT_EQ(ir.Source(i + 3).reg, table->Source(i).reg) << ToText(allocation.program.Graph());
    }
}

// Writes change an array where it lies: a copy in memory would miss them.
TEST_P(RegisterAllocation, LeavesArraysWhereTheyAreWritten)
{
    std::string text = "DeclareRegisterBlock r40..43 \n ChannelIndex r1 \n";
    for (uint32_t i = 10; i < 20; ++i)
        text += "ScalarXor r" + std::to_string(i) + " = r1, " + std::to_string(i) + "\n";
    text += "RegisterArrayWrite r2 = r40..43, r1, r10 \n";
    for (uint32_t i = 10; i < 20; ++i)
        text += "ScalarXor r" + std::to_string(i + 10) + " = r1, r" + std::to_string(i) + "\nKeepAlive = r" +
                std::to_string(i + 10) + "\n";
    text += "RegisterArrayWrite r3 = r40..43, r1, r1 \n RegisterArrayRead r4 = r1, r40..43 \n KeepAlive = r4";
    Allocation allocation(text, false);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 12, .extraRegisters = 1}));
    EXPECT_NE(allocation.context->scratch.spills, 0u);
    std::set<uint32_t> places;
    for (const CIRInstruction& ir : allocation.program.Graph().entry->Instructions())
        if (ir.opcode == IROpcode::RegisterArrayWrite || ir.opcode == IROpcode::RegisterArrayRead)
            places.insert(ir.Source(ir.opcode == IROpcode::RegisterArrayRead).reg);
    EXPECT_EQ(places.size(), 1u) << ToText(allocation.program.Graph());
}

// What a compute program leaves in memory. Its registers are numbered as those of the hardware.
std::string RunOnMemory(const CIRProgram& program, RenderCoreFamily family)
{
    TestTools::EmitHarness harness(family);
    for (const uint32_t binding : {5, 7, 8}) {
        std::vector<uint32_t> dwords(64);
        for (uint32_t i = 0; i < dwords.size(); ++i)
            dwords[i] = (i * 2654435761u) >> binding;
        harness.units.surfaces[binding] = TestTools::Surface::Buffer(dwords);
    }
    std::vector<uint8_t>& offsets = harness.units.surfaces[6].bytes;
    for (uint32_t lane = 0; lane < 16; ++lane)
        offsets.push_back(static_cast<uint8_t>(lane * 7 % 16 * 16));

    LinkedList<CIRInstruction> code;
    for (CBasicBlock& block : program.functions[0]->flowGraph->Blocks())
        for (CIRInstruction& ir : block.Instructions()) {
            RefPtr<CIRInstruction> copy = ir.Clone();
            if (copy->opcode == IROpcode::MemoryReadElementLowered)
                static_cast<CIRMemoryMessage&>(*copy).access.elementBytes = 1;
            code.Append(std::move(copy));
        }
    harness.Run(code, 0xFDBF);
    std::string memory;
    for (const auto& [binding, surface] : harness.units.surfaces)
        memory.append(surface.bytes.begin(), surface.bytes.end());
    return memory;
}

// Channels that wait keep their values while others send messages.
TEST_P(RegisterAllocation, KeepsWhatMessagesReadAndWrite)
{
    constexpr const char* kProgram = R"(
        ChannelIndex(16) r1..2
        MemoryReadElementLowered(16) r3..4, r30..31 = 6, r1..2
        MemoryReadChannelsLowered(16) r10..17, r32..33 = 5, r3..4
        RegisterSplit(16) r20..21, r22..23, r24..25, r26..27 = r10..17
        ScalarCompareU32(16) ; r0 = r22..23, 0x4000000 {less}
        If(16) = L1, L1; r0
        MemoryAtomicXorLowered(16) r40..41, r34..37 = 5, r3..4, r22..23
        MemoryWriteChannelsLowered(16) r42..51 = 7, r3..4, r40..41, r20..21, r26..27, r24..25
        MemoryReadChannelsLowered(16) r62..69, r70..71 = 7, r3..4
        RegisterSplit(16) r72..73, r74..75, r76..77, r78..79 = r62..69
        MemoryWriteChannelsLowered(16) r80..89 = 5, r3..4, r74..75, r72..73, r40..41, r78..79
      L1:
        EndIf(16) = L2
      L2:
        MemoryWriteChannelsLowered(16) r52..61 = 8, r3..4, r26..27, r24..25, r22..23, r20..21)";
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t registers : {128, 40, 32}) {
            SCOPED_TRACE(testing::Message() << int(family) << " registers " << registers);
            Allocation allocation(kProgram, false, 16, family);
            const std::string expected = RunOnMemory(*allocation.program, family);
            ASSERT_TRUE(Allocate(allocation, {.registers = registers, .extraRegisters = 4}));
            EXPECT_EQ(RunOnMemory(*allocation.program, family), expected);
        }
}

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

TEST_P(RegisterAllocation, FailsCleanlyWithoutMemory)
{
    const std::string text = TestTools::RandomIRProgram(3, {.isVec4 = true, .length = 12});
    uint64_t failures = 0;
    for (bool happened = true; happened; ++failures) {
        Allocation allocation(text, true);
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        allocation.Prepare();
        const SRegisterBudget budget{.registers = 6, .extraRegisters = 4};
        CGraphColoringRegisterPass coloring(*allocation.program, budget, allocation.options);
        CLinearScanRegisterPass scan(*allocation.program, budget, allocation.options);
        CPass& pass = GetParam() == Allocator::LinearScan ? static_cast<CPass&>(scan) : coloring;
        const TestTools::FailAllocation failure(failures);
        const ErrorCode status = pass.Run();
        happened = failure.Happened();
        EXPECT_EQ(status, happened ? ErrorCode::OutOfMemory : ErrorCode::Success)
            << "allocation " << failures;
        EXPECT_NE(allocation.context->scratch.spills + happened, 0u);
    }
    EXPECT_GT(failures, 100u);
}

// Two objects share the registers, four channels for each. Messages are made of whole ones.
TEST_P(RegisterAllocation, PairsHalfRegistersForMessages)
{
    uint32_t spills = 0;
    for (uint32_t seed = 0; seed < 50; ++seed) {
        SCOPED_TRACE(seed);
        Allocation allocation(TestTools::RandomIRProgram(seed, {.isVec4 = true, .length = 40}), true, 4);
        allocation.Declare(PayloadKind::ThreadHeader, 1000, 2);
        EXPECT_TRUE(Allocate(allocation, {.registers = 14, .extraRegisters = 4}));
        ForEachRegisterOperand(*allocation.program, [](const SIROperand& operand) {
            EXPECT_TRUE(operand.span == 1 || operand.reg % 2 == 0);
        });
        spills += allocation.context->scratch.spills;
    }
    EXPECT_NE(spills, 0u);
}

// Flags that there is no room for go to ordinary registers.
TEST_P(RegisterAllocation, KeepsFlagsWithoutMemory)
{
    std::string text = "ChannelIndex r1\n";
    for (uint32_t i = 0; i < 6; ++i)
        text +=
            "ScalarCompareU32 ; r" + std::to_string(10 + i) + " = r1, " + std::to_string(i + 1) + " {less}\n";
    for (uint32_t i = 0; i < 6; ++i)
        text += "ScalarSelect r" + std::to_string(20 + i) + " = r1, " + std::to_string(90 + i) + "; r" +
                std::to_string(10 + i) + "\nKeepAlive = r" + std::to_string(20 + i) + "\n";
    Allocation allocation(text, false);
    const std::string before = Behaviour(*allocation.program);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 20, .extraRegisters = 2, .maySpill = false}));
    EXPECT_EQ(Behaviour(*allocation.program), before);
    EXPECT_EQ(allocation.context->scratch.spills, 0u);
}

// Flags of both halves of a dispatch that meet in a branch come back together, each for its own channels.
TEST_P(RegisterAllocation, FlagsComeBackForTheirHalf)
{
    std::string text = R"(
        ChannelIndex(16) r1..2
        ScalarCompareU32(16) ; r10 = r1..2, 5 {less}
        ScalarCompareU32(16) ; r11 = r1..2, 9 {less} {group 2}
        FlagJoin(32) ; r12..13 = ; r10, r11
)";
    for (uint32_t i = 0; i < 6; ++i)
        text += "ScalarCompareU32(16) ; r" + std::to_string(20 + i) + " = r1..2, " + std::to_string(i + 1) +
                " {less}\n";
    for (uint32_t i = 0; i < 6; ++i)
        text += "ScalarSelect(16) r" + std::to_string(40 + 2 * i) + ".." + std::to_string(41 + 2 * i) +
                " = r1..2, 90; r" + std::to_string(20 + i) + "\nKeepAlive(16) = r" +
                std::to_string(40 + 2 * i) + ".." + std::to_string(41 + 2 * i) + "\n";
    text += R"(
        ScalarSelect(16) r60..61 = r1..2, 7; r10
        ScalarSelect(16) r62..63 = r1..2, 8; r11 {group 2}
        KeepAlive(16) = r60..61
        KeepAlive(16) = r62..63
        If(32) = L1, L1; r12..13
      L1:
        EndIf(32) = L2
      L2:
        KeepAlive(16) = r1..2)";
    Allocation allocation(text, false, 16);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 40, .extraRegisters = 2, .maySpill = false}));
    std::map<uint32_t, uint32_t> groups; // by the register that keeps a flag
    for (CBasicBlock& block : allocation.program->functions[0]->flowGraph->Blocks())
        for (const CIRInstruction& ir : block.Instructions()) {
            if (ir.opcode == IROpcode::FlagToInteger)
                groups[ir.Destination(0).reg] = ir.channelGroup;
            if (ir.opcode == IROpcode::NonZeroToFlag) {
                EXPECT_EQ(ir.channelGroup, groups.at(ir.Source(0).reg)) << ToText(allocation.program.Graph());
            }
        }
    EXPECT_FALSE(groups.empty());
}

// Every second register of the payload is needed to the end, which leaves no four side by side.
TEST_P(RegisterAllocation, MovesInputsOutOfTheWay)
{
    const auto run = [this](uint32_t registers) {
        Allocation allocation(R"(
            ChannelIndex r1
            ScalarXor r2 = r1, 3
            ScalarXor r3 = r1, 5
            ScalarXor r4 = r1, 9
            RegisterJoinPacked r10..13 = r1, r2, r3, r4
            RegisterSplit r20, r21, r22, r23 = r10..13
            KeepAlive = r20
            KeepAlive = r21
            KeepAlive = r22
            KeepAlive = r23
            KeepAlive = r102
            KeepAlive = r104
            KeepAlive = r106)",
                              false);
        allocation.Declare(PayloadKind::ThreadHeader, 100);
        for (uint32_t i = 1; i < 7; ++i) // any others
            allocation.Declare(static_cast<PayloadKind>(static_cast<uint32_t>(PayloadKind::PixelHeader) + i),
                               100 + i);
        EXPECT_TRUE(Allocate(allocation, {.registers = registers, .extraRegisters = 1, .maySpill = false}));
        return Behaviour(*allocation.program);
    };
    EXPECT_EQ(run(9), run(128));
}

// A driver that can translate the shader in another way asks for that first. Constants are no reason to: they
// are loaded again where they are needed.
TEST_P(RegisterAllocation, NeedsMemoryForComputedValuesOnly)
{
    for (const char* definition : {"ScalarMove", "ChannelIndex"}) {
        const bool isConstant = std::string(definition) == "ScalarMove";
        SCOPED_TRACE(definition);
        constexpr uint32_t kValues = 20;
        std::string text;
        for (uint32_t i = 1; i <= kValues; ++i)
            text += definition + (" r" + std::to_string(i)) + (isConstant ? " = " + std::to_string(i) : "") +
                    "\n";
        // Read in their order, one after the other.
        for (uint32_t i = 1; i <= kValues; ++i)
            text += "ScalarXor r" + std::to_string(100 + i) + " = r" + std::to_string(i == 1 ? 1 : 99 + i) +
                    ", r" + std::to_string(i) + "\n";
        text += "KeepAlive = r" + std::to_string(100 + kValues) + "\n";
        for (const bool maySpill : {false, true}) {
            Allocation allocation(text, false);
            allocation.Declare(PayloadKind::ThreadHeader, 0);
            EXPECT_EQ(Allocate(allocation, {.registers = 8, .extraRegisters = 4, .maySpill = maySpill}),
                      isConstant || maySpill);
            EXPECT_EQ(allocation.context->scratch.spills != 0, !isConstant && maySpill);
        }
    }
}

// Programs of one block that name runs of registers: joins and splits, values of 16 channels, messages, old
// values of predicated instructions, and flags that are needed much later.
class WidePrograms
{
public:
    explicit WidePrograms(uint32_t seed) : random_(seed) {}

    std::string Run()
    {
        for (uint32_t i = 0; i < 4; ++i)
            Line("ChannelIndex " + Define(1) + " =");
        Line("ScalarCompareU32 ; " + Flag() + " = " + Any(1) + ", 3 {less}");
        for (uint32_t i = 0; i < 80; ++i)
            Operation();
        for (uint32_t span = 1; span <= 4; ++span)
            if (!values_[span].empty())
                Line("KeepAlive = " + Any(span));
        Line("Vec4StageWrite " + Define(5) + " = r0, " + Any(1) + ", " + Any(1) + ", " + Any(1) + ", " +
             Any(1));
        return text_;
    }

private:
    uint32_t Below(uint32_t limit) { return static_cast<uint32_t>(random_() % limit); }
    void Line(const std::string& line) { text_ += line + "\n"; }
    static std::string Name(uint32_t value, uint32_t span)
    {
        return "r" + std::to_string(value) + (span > 1 ? ".." + std::to_string(value + span - 1) : "");
    }
    std::string Define(uint32_t span)
    {
        names_ += 10;
        values_[span].push_back(names_);
        return Name(names_, span);
    }
    std::string Any(uint32_t span)
    {
        const std::vector<uint32_t>& values = values_[span];
        return Name(
            values[values.size() - 1 - Below(static_cast<uint32_t>(std::min<size_t>(values.size(), 9)))],
            span);
    }
    std::string Flag()
    {
        flags_.push_back(names_ += 10);
        return Name(names_, 1);
    }
    std::string AnyFlag() { return Name(flags_[Below(static_cast<uint32_t>(flags_.size()))], 1); }
    // The operands are chosen before the result, which is none of them.
    void Compute(const std::string& opcode, uint32_t span, const std::string& sources)
    {
        Line(opcode + " " + Define(span) + " = " + sources);
    }

    void Operation()
    {
        const uint32_t parts = 2 + Below(3);
        switch (Below(9)) {
        case 0: {
            std::string sources = Any(1);
            for (uint32_t i = 1; i < parts; ++i)
                sources += ", " + Any(1);
            return Compute("RegisterJoin", parts, sources);
        }
        case 1: {
            if (values_[parts].empty())
                return;
            const std::string whole = Any(parts);
            std::string results = Define(1);
            for (uint32_t i = 1; i < parts; ++i)
                results += ", " + Define(1);
            return Line("RegisterSplit " + results + " = " + whole);
        }
        case 2:
            return values_[2].empty() ? void() : Compute("ScalarXor(16)", 2, Any(2) + ", " + Any(2));
        case 3:
            return Compute("ScalarAddS32", 1,
                           Any(1) + ", " + Any(1) + ", old " + Any(1) + "; " + AnyFlag() + " {predicated}");
        case 4: {
            const std::string sources = Any(1) + ", 7 {less}";
            return Line("ScalarCompareU32 ; " + Flag() + " = " + sources);
        }
        case 5:
            return Compute("FlagToInteger", 1, "; " + AnyFlag());
        case 6: {
            const std::string sources = "r0, " + Any(1) + ", " + Any(1);
            names_ += 10;
            return Line("Vec4StageWrite " + Name(names_, 3) + " = " + sources);
        }
        case 7:
            return Compute("RegisterMove", 1, Any(1));
        default:
            return Compute("ScalarAddS32", 1, Any(1) + ", " + Any(1));
        }
    }

    std::mt19937 random_;
    std::string text_;
    uint32_t names_ = 0;
    std::vector<uint32_t> values_[6]; // by registers that they take
    std::vector<uint32_t> flags_;
};

TEST_P(RegisterAllocation, FindsRoomForRunsOfRegisters)
{
    for (uint32_t program = 0; program <= 200; ++program) {
        // In the last one a flag leaves twice, and nobody read it behind the first place.
        const uint32_t seed = program < 200 ? program : 1574;
        SCOPED_TRACE(seed);
        const std::string text = WidePrograms(seed).Run();
        const bool isVec4 = seed % 4 == 0; // which aligns pairs
        Allocation allocation(text, isVec4, isVec4 || seed % 2 ? 8 : 16);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        auto& last = static_cast<CIRVec4StageMessage&>(
            *allocation.program.Graph().Blocks().Last()->Instructions().Last());
        last.access.endOfThread = true;
        const uint32_t registers = seed % 3 == 0 ? 128 : 18 + seed % 6;
        EXPECT_TRUE(Allocate(allocation, {.registers = registers, .extraRegisters = seed % 2 ? 4u : 2u}));
        const uint32_t end = last.Destination(0).reg + last.Destination(0).span;
        EXPECT_TRUE(end == registers || end == registers - 1)
            << "sent from the end of the file, may be aligned";
        if (HasFailure()) {
            ADD_FAILURE() << text << ToText(allocation.program.Graph());
            return;
        }
    }
}

// Values that are only kept alive leave their registers, too, before the allocator gives up.
TEST(GraphColoring, EndsWhereRegistersAreShort)
{
    for (const auto& [seed, registers] :
         {std::pair(40u, 13u), {69u, 13u}, {26u, 14u}, {134u, 14u}, {56u, 15u}, {79u, 15u}, {138u, 15u}}) {
        SCOPED_TRACE(seed);
        Allocation allocation(WidePrograms(seed).Run(), false);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        static_cast<CIRVec4StageMessage&>(*allocation.program.Graph().entry->Instructions().Last())
            .access.endOfThread = true;
        EXPECT_TRUE(allocation.Run({.registers = registers, .extraRegisters = 4}, Allocator::GraphColoring));
    }
}

constexpr uint32_t kInputs = 16;

// The payload of r100 to r115 stays in its place. Returns whether the scan finds places alone.
bool ScanWithInputs(Allocation& allocation, uint32_t registers)
{
    allocation.Declare(PayloadKind::ThreadHeader, 100);
    for (uint32_t i = 1; i < kInputs; ++i) // any others
        allocation.Declare(static_cast<PayloadKind>(static_cast<uint32_t>(PayloadKind::PixelHeader) + i),
                           100 + i);
    allocation.Run({.registers = registers, .extraRegisters = 1, .maySpill = false}, Allocator::LinearScan);
    return allocation.isScanned;
}

// The payload fills the file. A value goes where its middle was, and when the inputs on both sides have
// ended, three registers are free on each. Then a run of four is written.
TEST(LinearScan, MovesValuesAsideForRunsOfRegisters)
{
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
        const uint32_t behind = 104 + test.registers;
        std::string text = std::string("KeepAlive = r100..115\n") + test.definition + "\n";
        for (const uint32_t first : {101u, behind})
            for (uint32_t reg = first; reg < first + 3; ++reg)
                text += "KeepAlive = r" + std::to_string(reg) + "\n";
        text +=
            std::string("RegisterJoin r20..23 = r112, r113, r112, r113\nKeepAlive = r20..23\nKeepAlive = ") +
            test.value + "\nKeepAlive = r100\nKeepAlive = r" + std::to_string(behind + 3) + "..115\n";
        text.insert(text.rfind("KeepAlive = r100"), test.user);
        const auto run = [&text](uint32_t registers, bool hasPlaces) {
            Allocation allocation(text, false);
            EXPECT_EQ(ScanWithInputs(allocation, registers), hasPlaces) << ToText(allocation.program.Graph());
            uint32_t place = 0; // that the table has
            for (const CIRInstruction& ir : allocation.program.Graph().entry->Instructions()) {
                if (ir.opcode == IROpcode::AddressTableBuild)
                    place = ir.Source(0).reg;
                EXPECT_TRUE(ir.opcode != IROpcode::AddressTableRead || ir.Source(3).reg == place)
                    << ToText(allocation.program.Graph());
            }
            const bool isRun = hasPlaces && place == 0; // tables are compared above
            return isRun ? Behaviour(*allocation.program) : "";
        };
        const std::string wanted = run(128, true);
        EXPECT_EQ(run(kInputs, test.hasPlaces), test.hasPlaces ? wanted : "");
    }
}

// The same, where the value is read behind the block of the run, or has two names.
TEST(LinearScan, MovesValuesAsideForGood)
{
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
        for (const uint32_t registers : {128u, kInputs}) {
            Allocation allocation(test.program, false);
            allocation.options[CompileOption::CoalesceMoves] = test.joinsCopies;
            EXPECT_TRUE(ScanWithInputs(allocation, registers)) << ToText(allocation.program.Graph());
            TestTools::IRInterpreter interpreter(*allocation.program);
            interpreter.sharesRegisters = true;
            const bool isFull = registers == kInputs;
            behaviours[isFull] = interpreter.Run();
            ForEachBlock(*allocation.program, [&](const CBasicBlock& block) {
                for (const CIRInstruction& ir : block.Instructions())
                    copies[isFull] += ir.opcode == IROpcode::RegisterMove && !ir.IsCopyWithinClass(nullptr);
            });
        }
        EXPECT_EQ(behaviours[0], behaviours[1]);
        EXPECT_EQ(copies[0] + test.copies, copies[1]);
    }
}

// Runs of registers get in each other's way, but most programs that fit find their places.
TEST(LinearScan, SpillsHardlyAnyProgramThatFits)
{
    uint32_t spilled = 0;
    for (uint32_t seed = 0; seed < 100; ++seed) {
        const std::string text = WidePrograms(seed).Run();
        const auto spills = [&](Allocator allocator, uint32_t registers) {
            Allocation allocation(text, false, seed % 2 ? 8 : 16);
            allocation.Declare(PayloadKind::ThreadHeader, 0);
            EXPECT_TRUE(allocation.Run({.registers = registers, .extraRegisters = 30}, allocator));
            return allocation.context->scratch.spills != 0;
        };
        uint32_t registers = 20;
        while (spills(Allocator::GraphColoring, registers))
            ++registers;
        spilled += spills(Allocator::LinearScan, registers + 2);
    }
    EXPECT_LE(spilled, 10u);
}

// The colouring then decides for itself what has to leave, and which copies to join.
TEST(LinearScan, LeavesNoTraceWhenItGivesUp)
{
    constexpr SRegisterBudget kBudget{.registers = 10, .extraRegisters = 4};
    uint32_t reverted = 0;
    for (uint32_t seed = 0; seed < 100 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        const std::string text = WidePrograms(seed).Run();
        Allocation allocation(text, false);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        AllocationChecker checker(*allocation.program);
        allocation.Prepare();
        CLinearScanRegisterPass pass(*allocation.program, kBudget, allocation.options);
        EXPECT_TRUE(Ok(pass.Run()));
        if (pass.hasPlaces)
            continue;
        ++reverted;
        EXPECT_EQ(allocation.context->scratch.spills, 0u);
        EXPECT_EQ(ToText(allocation.program.Graph()).find("Scratch"), std::string::npos);
        CGraphColoringRegisterPass coloring(*allocation.program, kBudget, allocation.options);
        EXPECT_TRUE(Ok(coloring.Run()));
        checker.Check(*allocation.program, {kBudget.registers, kBudget.extraRegisters});

        Allocation alone(text, false);
        alone.Declare(PayloadKind::ThreadHeader, 0);
        EXPECT_TRUE(alone.Run(kBudget, Allocator::GraphColoring));
        EXPECT_EQ(ToText(allocation.program.Graph()), ToText(alone.program.Graph()));
    }
    EXPECT_NE(reverted, 0u);
}

// Where its places don't suffice, it leaves a program that can still be coloured.
TEST(SingleBlockAllocation, KeepsValuesApart)
{
    uint32_t placed = 0;
    constexpr uint32_t kPrograms = 200;
    for (uint32_t seed = 0; seed < kPrograms && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        const std::string text = WidePrograms(seed).Run();
        const bool isVec4 = seed % 4 == 0;
        Allocation allocation(text, isVec4, isVec4 || seed % 2 ? 8 : 16);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        static_cast<CIRVec4StageMessage&>(*allocation.program.Graph().entry->Instructions().Last())
            .access.endOfThread = true;
        // These programs need their flags for long.
        const SRegisterBudget budget{.registers = seed % 3 == 0 ? 24u : 128u, .extraRegisters = 30};
        AllocationChecker checker(*allocation.program);
        allocation.Prepare();
        CLinearScanRegisterPass pass(*allocation.program, budget, allocation.options);
        EXPECT_TRUE(Ok(pass.Run()));
        placed += pass.hasPlaces;
        if (!pass.hasPlaces) {
            CGraphColoringRegisterPass coloring(*allocation.program, budget, allocation.options);
            EXPECT_TRUE(Ok(coloring.Run()));
        }
        EXPECT_FALSE(allocation.program->awaitsRegisters);
        checker.Check(*allocation.program, {budget.registers, budget.extraRegisters});
        if (HasFailure())
            ADD_FAILURE() << text << ToText(allocation.program.Graph());
    }
    EXPECT_GE(placed, kPrograms * 4 / 5);
}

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
