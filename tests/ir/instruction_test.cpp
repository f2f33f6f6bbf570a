/*
 * Checks what one instruction says about its own operands and channels: which old values it has to
 * read, which channels a written register depends on, whether it is a copy, whether its values are
 * multiples of a divisor. A test takes an instruction with default operands from Make, sets just
 * the fields its question depends on, and compares the answers before and after a change. Calls
 * that alter the instruction, such as AddTiedSources and AssignSharedScratchRegisters, are also
 * repeated, to show that a second run keeps the result of the first.
 */
#include "ir/classes/factories.h"
#include "ir/register_numbers.h"

#include "shared/allocation_failure.h"
#include "shared/ir_home.h"
#include "shared/plain_instruction.h"
#include "support/bit_set.h"
#include "support/union_find.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::IRHome;
using TestTools::PlainInstruction;

class Instruction : public testing::Test
{
protected:
    // Instructions are locals of the test bodies, and the fixture is destroyed after the body has
    // returned, so this pool outlives them.
    IRHome home;

    RefPtr<PlainInstruction> Make(IROpcode opcode, const SIROperandCounts& counts, uint32_t width = 8)
    {
        auto instruction = MakePooled<PlainInstruction>(home.pool, home, opcode, width);
        // ASSERT_TRUE can't stand here because it returns without a value. A failure is recorded
        // and the instruction is handed out all the same.
        EXPECT_TRUE(Ok(instruction->InitOperands(counts)));
        return instruction;
    }
};

TEST_F(Instruction, TiesTheOldValueOfWhatItWritesInPart)
{
    // Destination 1 keeps its default mask, which counts as a full write, so only destination 0
    // has components left to preserve.
    const auto ir = Make(IROpcode::Vec4Add, {.sources = 2, .destinations = 2, .extraSources = 1});
    ir->Destination(0).reg = 40;
    ir->Destination(0).span = 2;
    ir->Destination(0).writeMask = 0b0011;
    ir->Destination(1).reg = 50;
    ir->ExtraSource(0).reg = 7;

    ir->AddTiedSources();
    ir->AddTiedSources(); // a second call changes nothing

    // Each destination has a tied slot at its own index, even one that needs no old value; that
    // slot just names no register. The regular count stays at 2 because tied sources are counted
    // apart.
    ASSERT_EQ(ir->TiedSourceCount(), 2u);
    EXPECT_EQ(ir->GetRegularSourceCount(), 2u);
    EXPECT_EQ(ir->TiedSource(0).reg, 40u);
    EXPECT_EQ(ir->TiedSource(0).span, 2u);
    // The tied mask is the complement of the write mask: 0b0011 is written, so 0b1100 has to come
    // from the old value.
    EXPECT_EQ(ir->TiedSource(0).TiedMask(), 0b1100u);
    EXPECT_FALSE(ir->TiedSource(1).IsRegister()) << "a full write needs no old value";
    EXPECT_EQ(ir->ExtraSource(0).reg, 7u) << "the predicate stays behind the sources";

    // Asks about the second register of destination 0. The answer's source is an index into all
    // sources: two regular ones come first, so tied slot 0 is source 2, and the offset 1 picks r41
    // within r40 and r41.
    const SIRTie tie = ir->GetTiedSource(0, 1);
    EXPECT_EQ(tie.code, SIRTie::kOldValue);
    EXPECT_EQ(tie.source, 2u);
    EXPECT_EQ(tie.offset, 1u);
    EXPECT_FALSE(ir->GetTiedSource(1, 0));
}

TEST_F(Instruction, TiesEverythingUnderAPredicateButNoScratchRegister)
{
    const auto ir = Make(IROpcode::Vec4Add, {.sources = 1, .destinations = 2, .extraDestinations = 1});
    // Under a predicate, channels that are switched off keep what the register held before, so
    // even a full write depends on the old value.
    ir->predicated = true;
    // This is the index of a destination, not a register number. Nobody needs the old contents of
    // a scratch register, so it gets no tie in spite of the predicate.
    ir->scratchDestination = 0;
    ir->Destination(1).reg = 50;
    ir->ExtraDestination(0).reg = 3;

    ir->AddTiedSources();

    EXPECT_FALSE(ir->TiedSource(0).IsRegister());
    EXPECT_EQ(ir->TiedSource(1).reg, 50u);
    EXPECT_EQ(ir->TiedSource(1).TiedMask(), kAllComponents);
    ASSERT_EQ(ir->TiedExtraSourceCount(), 1u);
    // The tie of an extra destination is the last source of them all. Destination numbers run on
    // in the same way: after the regular destinations 0 and 1, the extra one is number 2.
    EXPECT_EQ(ir->Source(ir->AllSourceCount() - 1).reg, 3u);
    EXPECT_EQ(ir->GetTiedSource(2, 0).source, ir->AllSourceCount() - 1);
}

TEST_F(Instruction, ClonesWithOperandsOfItsOwn)
{
    const auto ir = Make(IROpcode::ScalarAdd, {.sources = 300, .destinations = 1});
    ir->Source(299).reg = 5;
    ir->precise = true;
    ir->sourceIndex = 7;
    // The link points at the instruction itself so that a clone which copied it would show a value
    // other than null.
    ir->next = ir.Get();
    ir->predicated = true;
    ir->AddTiedSources();

    const RefPtr<CIRInstruction> copy = ir->Clone();
    // The original changes after the clone is made, so operands shared between the two would show
    // 6 in the copy.
    ir->Source(299).reg = 6;
    EXPECT_EQ(copy->Source(299).reg, 5u);
    EXPECT_EQ(copy->TiedSourceCount(), 1u);
    EXPECT_TRUE(copy->precise);
    EXPECT_EQ(copy->sourceIndex, 7u) << "maps of inlined functions and of wider kernels have it from here";
    EXPECT_EQ(copy->next, nullptr);
    // The copy belongs to this one pointer alone; a reference count taken over from the original
    // would keep it from ever being released.
    EXPECT_EQ(copy->ReferenceCount(), 1u);
}

TEST_F(Instruction, SurvivesEveryFailedAllocation)
{
    TestTools::ForEachAllocationFailure([] {
        // The home is made inside the lambda, so each run starts from a fresh pool instead of the
        // fixture's.
        IRHome own;
        const auto ir = MakePooled<PlainInstruction>(own.pool, own, IROpcode::ScalarAdd);
        // Giving up is a valid outcome here. What must not happen is an instruction that reports
        // success but lacks some of its 400 sources.
        if (!ir || !Ok(ir->InitOperands({.sources = 400, .destinations = 1})))
            return;
        ir->Source(399).reg = 5;
        // A clone is either null or complete, and a failed attempt leaves the operands of the
        // original as they were.
        const RefPtr<CIRInstruction> copy = ir->Clone();
        if (copy) {
            EXPECT_EQ(copy->Source(399).reg, 5u);
        }
        EXPECT_EQ(ir->Source(399).reg, 5u);
    });
}

TEST_F(Instruction, FindsComponentsThatNobodyWrites)
{
    const auto ir = Make(IROpcode::Vec4Add, {.sources = 1, .destinations = 1});
    // Source and destination start with each component reading itself and a full mask, so nothing
    // is read that isn't written.
    EXPECT_FALSE(ir->HasSwizzleMaskConflict());
    ir->Destination(0).writeMask = 0b0111;
    EXPECT_TRUE(ir->HasSwizzleMaskConflict()) << "component w reads w";
    // Now each component reads z, which the mask 0b0111 includes, so the missing w no longer
    // matters.
    ir->Source(0).swizzle = ReplicateSwizzle(2);
    EXPECT_FALSE(ir->HasSwizzleMaskConflict());
}

TEST_F(Instruction, NamesTheChannelsUnderWhichARegisterIsWritten)
{
    struct Case
    {
        uint32_t width, group, span, part;
        bool wide, half;
        uint32_t footprint;
    };
    // Rows that differ in one field show what the footprint depends on: with 8 channels, group 1
    // gives 3 and group 4 gives 1, and half stride alone turns that 3 into 7.
    for (const Case& c : {
             Case{8, 1, 1, 0, false, false, 3},
             Case{8, 1, 1, 0, false, true, 7},
             Case{8, 3, 2, 1, true, false, 19},
             Case{8, 4, 1, 0, false, false, 1},
             Case{16, 0, 2, 1, false, false, 3},
             Case{16, 2, 2, 1, false, false, 5},
             Case{16, 2, 1, 0, false, true, 11},
             Case{16, 2, 4, 3, true, false, 19},
             Case{16, 1, 2, 0, false, false, 1},
             Case{32, 0, 4, 0, false, false, 1},
             Case{4, 0, 1, 0, false, false, 2},
         }) {
        const auto ir = Make(IROpcode::ScalarAdd, {.destinations = 1}, c.width);
        ir->channelGroup = static_cast<uint8_t>(c.group);
        ir->wide = c.wide;
        ir->Destination(0).span = static_cast<uint8_t>(c.span);
        ir->Destination(0).halfStride = c.half;
        EXPECT_EQ(ir->GetDestinationFootprint(0, c.part), c.footprint)
            << c.width << " channels, group " << c.group << ", register " << c.part;
        // Without the mask the write no longer depends on which channels run, so the same
        // instruction now has the whole footprint, whatever its group, span or stride.
        ir->noMask = true;
        EXPECT_EQ(ir->GetDestinationFootprint(0, c.part), Footprint::kWhole);
    }
}

// Passes that widen, place or narrow values ask this of everything that copies them.
TEST_F(Instruction, CopiesAreAsWideAsTheirValueAndMayBeUniform)
{
    using enum IROpcode;
    for (const IROpcode opcode : {RegisterMove, BroadcastElement, TypedMove}) {
        SCOPED_TRACE(TraitsOf(opcode).name);
        const auto copy = CreateInstruction(home, opcode, 8, {.registers = 2});
        ASSERT_TRUE(copy);
        EXPECT_TRUE(copy->IsUniformCandidate());
        EXPECT_FALSE(copy->IsWideData());
        // Width is worked out from the current type, not fixed at creation. Eight 64-bit values
        // spread over two registers make four channels in each, so register 1 answers to the
        // second group of four, kNibble + 1.
        copy->Destination(0).type = IRDataType::S64;
        EXPECT_TRUE(copy->IsWideData());
        EXPECT_EQ(copy->GetDestinationFootprint(0, 1), Footprint::kNibble + 1);
    }
    // Every channel of a table is an entry of its own.
    EXPECT_FALSE(TraitsOf(AddressTableBuild).Has(IRTrait::UniformCandidate));
}

// The message asks about the pixels that run where it stands.
TEST_F(Instruction, InterpolatesWhereTheProgramSays)
{
    using enum IROpcode;
    for (const IROpcode opcode :
         {PixelEvaluateOffset, PixelEvaluateOffsetImmediate, PixelEvaluateSample, PixelEvaluateCentroid})
        EXPECT_FALSE(Make(opcode, {.destinations = 1})->IsMovable()) << TraitsOf(opcode).name;
}

TEST_F(Instruction, ChoosesTheQuarterOfEachNativeHalf)
{
    // Groups count in steps of eight channels. Group 2 of a 16-channel instruction splits into
    // eights at 2 and 3; on 16 native channels there is nothing to split, so it stays at 2.
    const auto ir = Make(IROpcode::ScalarAdd, {}, 16);
    ir->channelGroup = 2;
    EXPECT_EQ(ir->QuarterControl(8, 0), 2u);
    EXPECT_EQ(ir->QuarterControl(8, 1), 3u);
    EXPECT_EQ(ir->QuarterControl(16, 1), 2u);
    ir->channelGroup = 0;
    EXPECT_EQ(ir->QuarterControl(8, 1), 1u);
}

TEST_F(Instruction, RecognisesCopiesOfARegisterOntoItself)
{
    UnionFind classes;
    ASSERT_TRUE(Ok(classes.Initialize(100)));
    const auto join = Make(IROpcode::RegisterJoin, {.sources = 2, .destinations = 1}, 16);
    join->Destination(0).reg = 10;
    join->Destination(0).span = 2;
    // The join writes r10 and r11 from r10 and r20. The first register is already in place, so the
    // answer rests on whether r20 and r11 count as one.
    join->Source(0).reg = 10;
    join->Source(1).reg = 20;
    join->Source(0).span = join->Source(1).span = 1;
    EXPECT_FALSE(join->IsCopyWithinClass(nullptr));
    EXPECT_FALSE(join->IsCopyWithinClass(&classes));
    // Once r20 and r11 share a class, both parts are copies onto themselves.
    classes.Merge(20, 11);
    EXPECT_TRUE(join->IsCopyWithinClass(&classes));

    const auto add = Make(IROpcode::ScalarAdd, {.sources = 1, .destinations = 1});
    EXPECT_FALSE(add->IsCopyWithinClass(nullptr));
}

TEST_F(Instruction, KnowsMultiplesOfADivisor)
{
    const auto ir = Make(IROpcode::ScalarAddS32, {.sources = 2, .destinations = 1});
    // An immediate is judged by its value: 12 is a multiple of 4 but not of 8. A register is
    // judged by membership in the set, which holds the registers not known to be multiples.
    ir->Source(0).MakeImmediate(12);
    ir->Source(1).reg = 5;
    ir->Source(1).span = 1;
    ir->Destination(0).reg = 9;
    CDynamicBitSet unaligned;
    EXPECT_TRUE(ir->IsSourceFreeOfSet(0, 4, unaligned));
    EXPECT_FALSE(ir->IsSourceFreeOfSet(0, 8, unaligned));
    EXPECT_TRUE(ir->IsSourceFreeOfSet(1, 4, unaligned));
    ASSERT_TRUE(Ok(unaligned.Set(5)));
    EXPECT_FALSE(ir->IsSourceFreeOfSet(1, 4, unaligned));

    bool changed = false;
    // Source 1 is r5, which is in the set, so the sum in r9 can't be relied on to be a multiple of
    // 4 and joins it.
    EXPECT_TRUE(Ok(ir->AddDestinationsToSet(4, unaligned, changed)));
    EXPECT_TRUE(changed && unaligned.Test(9));
    // Cleared by hand, so that a true left from the first call can't pass for the answer of the
    // second. A call that adds nothing leaves it false, which lets a loop over instructions come
    // to an end.
    changed = false;
    EXPECT_TRUE(Ok(ir->AddDestinationsToSet(4, unaligned, changed)));
    EXPECT_FALSE(changed);
}

TEST_F(Instruction, GivesScratchDestinationsRegistersThatNobodyElseHas)
{
    const auto ir = Make(IROpcode::ScalarAdd, {.destinations = 2});
    ir->scratchDestination = 1;
    ir->Destination(0).reg = 5;
    ir->Destination(1).span = 3;
    SRegisterNumbers numbers{.base = 100};
    // Only the scratch destination is renumbered: its three registers start at the base 100, which
    // moves the bound to 103.
    RenumberDestinations(*ir, numbers);
    EXPECT_EQ(ir->Destination(0).reg, 5u);
    EXPECT_EQ(ir->Destination(1).reg, 100u);
    EXPECT_EQ(numbers.Bound(), 103u);

    // The first call takes four shared registers, 103 to 106, and the second reuses them, so the
    // bound stops at 107. A span of 5 doesn't fit into four and gets numbers of its own from 107.
    SSharedScratch shared{.count = 4};
    for (int i = 0; i < 2; ++i)
        AssignSharedScratchRegisters(*ir, shared, numbers);
    EXPECT_EQ(ir->Destination(1).reg, 103u);
    EXPECT_EQ(numbers.Bound(), 107u);
    ir->Destination(1).span = 5;
    AssignSharedScratchRegisters(*ir, shared, numbers);
    EXPECT_EQ(ir->Destination(1).reg, 107u) << "more than are shared";
}

} // namespace
} // namespace OXA
