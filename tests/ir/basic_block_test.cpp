// Whatever enters, leaves or moves between blocks: chains, features and lists stay true.
#include "ir/program/translation_context.h"
#include "shared/allocation_failure.h"
#include "shared/ir_program_text.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <set>

namespace OXA {
namespace {

using TestTools::IRProgramText;
using TestTools::ParseInstruction;
using TestTools::ToText;

// Few registers, so that random instructions often share them. ExpectTrueChains looks at r0 to r11
// only, so a program checked by it should keep to these.
constexpr uint32_t kRegisters = 12;

// Compares the chains with what the instructions of the program say.
void ExpectTrueChains(const IRProgramText& program)
{
    // One entry for each register and instruction that reads it. Repeats within an instruction are
    // dropped by the set below: ScalarAdd r1 = r2, r2 is one user of r2, not two.
    std::multiset<std::pair<uint32_t, const CIRInstruction*>> uses;
    for (const CBasicBlock& block : program.Graph().Blocks()) {
        uint32_t heads = 0;
        for (const CIRInstruction& instruction : block.Instructions()) {
            EXPECT_EQ(instruction.block, &block);
            // Only this direction is checked: a kind that is present must be in the set, but the
            // set may still hold kinds whose last instruction has gone.
            EXPECT_TRUE(block.kinds.Has(instruction.kind));
            heads += instruction.IsPhi();
            std::set<uint32_t> read;
            for (const SIRSource& source : instruction.AllSources())
                if (source.IsRegister())
                    read.insert(source.reg);
            for (const uint32_t reg : read)
                uses.insert({reg, &instruction});
        }
        // Equal counts mean that no phi stands where Phis() does not reach it.
        EXPECT_EQ(std::distance(block.Phis().begin(), block.Phis().end()), heads);
    }
    const CDefUseChains& chains = program->chains;
    for (uint32_t reg = 0; reg < kRegisters; ++reg) {
        std::multiset<std::pair<uint32_t, const CIRInstruction*>> recorded;
        for (const CIRInstruction& user : chains.UsersOf(reg))
            recorded.insert({reg, &user});
        // The pairs of one register lie side by side, between its pair with a null pointer and
        // that of the next register. Both multisets are sorted alike, so the order of users within
        // a chain does not matter.
        const auto [first, last] =
            std::pair(uses.lower_bound({reg, nullptr}), uses.lower_bound({reg + 1, nullptr}));
        EXPECT_TRUE(std::ranges::equal(recorded, std::ranges::subrange(first, last))) << "r" << reg;
        EXPECT_EQ(chains.CountUses(reg), recorded.size());
        EXPECT_TRUE(chains.HasUseCount(reg, static_cast<uint32_t>(recorded.size())));
        EXPECT_FALSE(chains.HasMoreUsesThan(reg, static_cast<uint32_t>(recorded.size())));
        // A register without a recorded definition is passed over. Operands are numbered with the
        // destinations first, so an index below their count means that the instruction really
        // writes the register.
        if (const CIRInstruction* definition = chains.Definition(reg)) {
            EXPECT_LT(definition->FindRegisterOperand(reg), definition->AllDestinationCount());
        }
    }
}

TEST(BasicBlock, KeepsChainsTrueThroughRandomEdits)
{
    // The seed is fixed so that a failing sequence of edits can be repeated.
    std::mt19937 random(7);
    const auto reg = [&random] { return "r" + std::to_string(random() % kRegisters); };
    const IRProgramText program("b0 -> b1\nb1 -> b2\nb2");
    ASSERT_TRUE(Ok(program.EnableChains()));
    // Walks 0 to Count() steps from the first instruction. With three instructions, 0 to 2 steps
    // end on one of them and 3 steps lead past the last, to null, which stands for the end of the
    // block. An empty block gives null.
    const auto anyInstruction = [&](const CBasicBlock& block) {
        CIRInstruction* at = block.Instructions().First();
        for (uint32_t steps = random() % (block.Instructions().Count() + 1); at && steps > 0; --steps)
            at = at->next;
        return at;
    };
    for (uint32_t step = 0; step < 3000; ++step) {
        CBasicBlock& block = program.Block(random() % 3);
        CIRInstruction* place = anyInstruction(block);
        const bool isPhi = random() % 4 == 0; // which may have any number of sources
        switch (random() % 7) {
        case 0:
        case 1: {
            // An add gets two sources, a phi eight. The place is drawn without regard to the kind,
            // so a phi may be asked for behind an add, and an add in front of a phi.
            std::string text = (isPhi ? "Phi " : "ScalarAdd ") + reg() + " = " + reg() + ", " + reg();
            for (uint32_t more = isPhi ? 6 : 0; more > 0; --more)
                text += ", " + reg();
            ASSERT_TRUE(Ok(block.InsertInstructionBefore(place, ParseInstruction(program->home, text))));
            break;
        }
        case 2:
            if (place)
                block.RemoveInstruction(*place);
            break;
        case 3:
            // The target is drawn on its own: it may be the block that the place is already in,
            // and the place may be null.
            program.Block(random() % 3).MoveInstructionsFrom(place);
            break;
        case 4:
            // Both numbers may be the same, and the chains must stay true then too.
            ASSERT_TRUE(Ok(program->chains.ReplaceRegister(random() % kRegisters, random() % kRegisters)));
            break;
        case 5:
            // Adds and phis both have a source 0. The chains are passed along because the register
            // that stood there may lose a user.
            if (place)
                place->SetSourceImmediate(0, 1, &program->chains);
            break;
        default:
            // Instructions are marked first and taken out together. The purge follows in the same
            // step, so no later edit meets a marked instruction.
            for (CIRInstruction& instruction : block.Instructions())
                instruction.removed = random() % 8 == 0;
            block.PurgeRemovedInstructions();
        }
        // The comparison walks the whole program, so it is made at every fiftieth step only. The
        // last one in the loop is at step 2950; the one behind the loop covers the 49 edits after
        // it.
        if (step % 50 == 0)
            ExpectTrueChains(program);
    }
    ExpectTrueChains(program);
}

TEST(BasicBlock, PutsPhisBehindWhatMustStandFirst)
{
    const IRProgramText program(R"(
      b0 -> b1
      b1
      L1:
        EndIf = L1
        ScalarMove r1 = 1)");
    CBasicBlock& block = program.Block(1);
    // Each goes to the head in turn, so the PhiFlag, inserted later, ends up in front of the Phi.
    // Both must stay behind the label and the EndIf.
    for (const char* head : {"Phi r2 = r3", "PhiFlag ; r4 = ; r5"})
        ASSERT_TRUE(Ok(block.InsertAtHead(ParseInstruction(program->home, head))));
    EXPECT_EQ(ToText(program.Graph()), ToText(IRProgramText(R"(
      b0 -> b1
      b1
      L1:
        EndIf = L1
        PhiFlag ; r4 = ; r5
        Phi r2 = r3
        ScalarMove r1 = 1)")
                                                  .Graph()));
    // With true, phis are passed over as well, which leaves the ScalarMove.
    EXPECT_EQ(block.FindFirstNonLeadingInstruction(true), block.Instructions().Last());
}

TEST(BasicBlock, MakesCopiesAndDeclarations)
{
    const IRProgramText program("b0\nScalarAdd r1 = r2, r3");
    CTranslationContext context({}, 1);
    // Registers below 50 count as taken, so the flag copy finds its temporary at r50..51, two
    // registers for 16 channels.
    context.registers.used = 50;
    program->context = &context;
    CBasicBlock& block = program.Block(0);
    CIRInstruction* place = block.Instructions().First();
    place->sourceIndex = 7;
    SIRDestination packed;
    packed.reg = 10;
    packed.span = 2;
    packed.packing = Packing::Word;
    packed.type = IRDataType::F32;
    // Only the first source register is given. Span and packing come from the destination, which
    // makes it r20..21/word.
    ASSERT_TRUE(block.InsertMoveBefore(place, 16, packed, 20));
    ASSERT_TRUE(block.InsertFlagCopyBefore(place, 16, 30, 31));
    ASSERT_TRUE(block.InsertDeclarationBefore(place, 40, 2));
    EXPECT_EQ(ToText(program.Graph()), R"(b0
  RegisterMove(16) r10..11:f32/word = r20..21/word
  FlagCopyPerChannel(16) r50..51; r30 =; r31
  DeclareRegister(0) r40..41
  ScalarAdd(8) r1:f32 = r2, r3
)");
    // The move now comes first, and it must carry the source index of the instruction it was put
    // in front of.
    EXPECT_EQ(block.Instructions().First()->sourceIndex, 7u);
}

TEST(BasicBlock, FindsItsEndInFrontOfTheJump)
{
    // The second text names the instruction to insert in front of; an empty one means null, so
    // that new code goes behind everything. EndIf, GotoJoin and FunctionEntry have to stay in
    // front of new code. An If of 8 channels is itself the place, even behind a FlagJoin(16) whose
    // flag it reads. An If(32) is wider than that join, so nothing may come between the two and
    // the place moves up to the FlagJoin.
    const std::pair<const char*, const char*> cases[] = {
        {"", ""},
        {"ScalarAdd r1 = r2, r3", ""},
        {"ScalarAdd r1 = r2, r3 \n LoopEnd = 0", "LoopEnd"},
        {"EndIf = 0", ""},
        {"GotoJoin = 0", ""},
        {"FunctionEntry", ""},
        {"FlagJoin(16) ; r1 = ; r2, r3 \n If = 0, 0; r1", "If"},
        {"FlagJoin(16) ; r1 = ; r2, r3 \n If(32) = 0, 0; r1", "FlagJoin"},
    };
    for (const auto& [text, expected] : cases) {
        const IRProgramText program(std::string("b0\n") + text);
        const CIRInstruction* place = program.Block(0).FindEndPlace();
        EXPECT_EQ(place ? TraitsOf(place->opcode).name : std::string(), expected) << text;
    }
}

TEST(BasicBlock, RecordsWhatTheProgramHolds)
{
    struct Case
    {
        const char* instruction;
        std::vector<IRFeature> features;
    };
    using enum IRFeature;
    // The lists are complete, so what is absent counts too. A 16 wide add of words is PlainWidth16
    // and has TypedOperands, but is no PlainAdd; with whole registers and a flag it is the other
    // way round. A phi records neither Alu nor Width8, although it is as wide as the first add.
    for (const Case& c : {
             Case{"ScalarAdd r1 = r2, r3", {Alu, PlainAdd, Width8, MovesOrPhis}},
             Case{"ScalarAdd(16) r1..2/word = r2..3, r4..5", {Alu, PlainWidth16, TypedOperands, MovesOrPhis}},
             Case{"ScalarAdd(16) r1 = r2, r3; r4", {Alu, PlainAdd, MovesOrPhis}},
             Case{"Phi r1 = r2", {MovesOrPhis}},
             Case{"BoundBlockRead r1 = 0", {GroupedRead, Reorderable, Width8, MovesOrPhis}},
             Case{"SubroutineCall = L1", {ControlFlow, SubroutineCall, Width8}},
             Case{"MemoryRead r1 = 0, r2",
                  {SurfaceRead, LongLatency, MovesOrPhis, SynchronisedMemory, UnalignedAccess, Width8}},
             Case{"MemoryWrite = 0, r2",
                  {SurfaceWrite, MovesOrPhis, SynchronisedMemory, UnalignedAccess, Width8}},
             Case{"MemoryAtomicAdd = 0, r2",
                  {SurfaceWrite, SurfaceAccess, MovesOrPhis, SynchronisedMemory, Width8}},
         }) {
        SCOPED_TRACE(c.instruction);
        CIRFeatures features;
        const TestTools::IRProgramText program("b0");
        features.Record(*ParseInstruction(program->home, c.instruction));
        // Asks for every feature up to SubroutineCall, so one recorded by mistake fails just as a
        // missing one does. A feature numbered behind it would not be looked at.
        for (uint32_t i = 0; i <= static_cast<uint32_t>(SubroutineCall); ++i) {
            const auto feature = static_cast<IRFeature>(i);
            EXPECT_EQ(features.Has(feature), std::ranges::count(c.features, feature) != 0) << "feature " << i;
        }
    }
}

TEST(BasicBlock, NoticesThreadsThatEndEarly)
{
    // The same instruction ends the thread early in b0, which goes on to b1, but not in b1, which
    // has no successor.
    for (const uint32_t number : {0u, 1u}) {
        const IRProgramText program("b0 -> b1\nb1");
        ASSERT_TRUE(
            Ok(program.Block(number).AppendInstruction(ParseInstruction(program->home, "EndOfThread"))));
        EXPECT_EQ(program->features.Has(IRFeature::EarlyEndOfThread), number == 0);
    }
}

TEST(BasicBlock, SurvivesFailuresOfEveryAllocation)
{
    // The body is repeated with allocations failing at different points, so it must look at each
    // result before it builds on it; a failure just ends that round. Calls, a loop, an embedded
    // program and a subroutine are in the text to reach many kinds of allocation.
    const uint64_t failures = TestTools::ForEachAllocationFailure([] {
        const IRProgramText program(R"(
            InterfaceCall = r1, 0, 0 {calls 4 4}
          L1:
            LoopStart
          L2:
            LoopBreakConditional = L3, L4; r9
            ScalarAdd r1 = r1, 1
          L3:
            LoopEnd = L2
          L4:
            ScalarMove r3 = 3
          L5/1:
            EndOfThread
          embedded 1
            ScalarMove r7 = 7
          subroutine 4
            ScalarMove r2 = 2
            InterfaceReturn = 0)");
        if (!Ok(program.status) || !Ok(program.EnableChains()))
            return;
        CBasicBlock& block = program.Block(0);
        // These registers lie far above those of the text, so the chains meet numbers that are new
        // to them.
        if (!Ok(block.AppendInstruction(ParseInstruction(program->home, "ScalarAdd r500 = r600, r700"))))
            return;
        block.RemoveInstruction(*block.Instructions().Last());
        (void)program.Graph().SplitBlocks();
    });
    // Guards the test itself: if hardly any allocation failed, surviving would prove nothing.
    EXPECT_GT(failures, 50u);
}

} // namespace
} // namespace OXA
