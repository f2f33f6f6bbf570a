/*
 * Tests a single instruction and the opcode table that tells how many operands it has and of what
 * type. An instruction starts with fixed room for 4 destinations and 8 sources, and InitVariable
 * adds more, so many tests read and write on both sides of that border, with and without memory.
 * Flags in the tokens announce companion data such as index registers. Passes like ResetPrecision
 * go by these flags and by the opcode's operand count, while copying an operand takes everything
 * along.
 */
#include "il/debug_location_info.h"
#include "il/opcode_table.h"
#include "il_instruction.h"
#include "shared/allocation_failure.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

TEST(Instruction, StartsNeutral)
{
    const CShaderInstruction instruction;
    EXPECT_EQ(instruction.GetHeader().Bits(), 0u);
    EXPECT_EQ(instruction.GetNumDestinations(), 4u);
    EXPECT_EQ(instruction.GetNumSources(), 8u);
    // The neutral destination token writes all four channels: its mask 0xF stands at bit 6 of the
    // high half, which gives 0x3C0. The source token below has the swizzle XYZW.
    EXPECT_EQ(instruction.GetDestinationRegister(3).Bits(), 0x000003C000000000u);
    EXPECT_EQ(instruction.GetSourceAccessRegister(7).Bits(), 0x0000390000000000u);
    EXPECT_EQ(instruction.GetPrintfDataSize(7), -1);
    EXPECT_EQ(instruction.GetILInstructionIndex(), 0xFFFFFFFF);
    EXPECT_EQ(getShaderWriteMask()[2], SShaderWriteMask::Z);
}

TEST(Instruction, AnswersForOperandsBeyondItsRoom)
{
    CShaderInstruction instruction;
    instruction.SetSourceRegister(0, {ILRegister::Input, 6});
    // Source 9 doesn't exist yet, so this write goes nowhere and must not harm source 0. Reading a
    // register beyond the room gives source 0, here with the number 6, whereas an offset reads as
    // 0.
    instruction.SetSourceRegister(9, {ILRegister::Input, 7});
    instruction.SetSourceIndirectOffset(9, 5);
    EXPECT_EQ(instruction.GetSourceRegister(9).number, 6u);
    EXPECT_EQ(instruction.GetSourceIndirectOffset(9), 0);

    ASSERT_EQ(instruction.InitVariable(2, 12), ErrorCode::Success);
    const uint32_t values[] = {11, 12};
    instruction.SetSourceImmediateValue(9, 2, &values[0]);
    instruction.SetSourceImmediateValue(10, 2, &values[1]);
    EXPECT_EQ(instruction.GetSourceImmediateValue(9, 2), 11u);
    EXPECT_EQ(instruction.GetSourceImmediateValue(10, 2), 12u);
    // New room that nobody wrote to holds neutral tokens. It doesn't fall back to source 0, since
    // index 11 now exists.
    EXPECT_EQ(instruction.GetSourceRegister(11), SShaderSourceRegisterToken());
    EXPECT_EQ(instruction.GetPrintfDataSize(11), -1);

    // A count this large is refused before the present room is given up, so the values set above
    // survive.
    EXPECT_EQ(instruction.InitVariable(2, 1u << 27), ErrorCode::Failure);
    EXPECT_EQ(instruction.GetSourceImmediateValue(10, 2), 12u);

    // The room stays announced, but nothing stands behind it any more.
    instruction.DeallocateExtendedRegisters();
    // The count still includes source 11, so the index alone can't decide whether storage exists.
    // The write is dropped, and reads fall back as they did before InitVariable.
    instruction.SetSourceRegister(11, {ILRegister::Input, 8});
    EXPECT_EQ(instruction.GetSourceRegister(11).number, 6u);
    EXPECT_EQ(instruction.GetSourceImmediateValue(10, 2), 0u);
}

TEST(Instruction, KeepsNoRoomWhenMemoryRunsOut)
{
    CShaderInstruction original;
    ASSERT_EQ(original.InitVariable(6, 12), ErrorCode::Success);
    original.SetHeader(ILOpcode::Printf);
    const uint64_t failures = TestTools::ForEachAllocationFailure([&] {
        CShaderInstruction instruction;
        // Either the whole room is there or none of it: after a failure the count must be back at
        // 8, as other code relies on it for its bounds.
        if (instruction.InitVariable(6, 12) == ErrorCode::OutOfMemory)
            EXPECT_EQ(instruction.GetNumSources(), 8u);
        else
            EXPECT_EQ(instruction.GetNumSources(), 12u);
        // Must be harmless in both cases, with room for source 11 and without.
        instruction.SetSourceRegister(11, {ILRegister::Input, 8});
    });
    // Depends on how many allocations the room is split into, so it changes with the storage of
    // the instruction.
    EXPECT_EQ(failures, 14u);
    TestTools::ForEachAllocationFailure([&] {
        CShaderInstruction copy;
        const ErrorCode status = copy.CopyInstruction(original);
        EXPECT_TRUE(Ok(status) || status == ErrorCode::OutOfMemory);
        EXPECT_EQ(copy.GetNumSources(), Ok(status) ? 12u : 8u);
    });
}

TEST(Instruction, CopiesOperandsWhole)
{
    CShaderInstruction from;
    SShaderSourceRegisterToken source{ILRegister::Input, 3, SShaderSwizzle::ZZZZ};
    source.hasIndirect = true;
    from.SetSourceRegister(1, source);
    from.SetSourceIndirectRegister(1, {ILRegister::Temporary, 4});
    from.SetSourceAccessOffset(1, 17); // not announced, and copied all the same
    from.SetDestinationRegister(2, {ILRegister::Output, 5});
    from.SetDestinationIndirectOffset(2, 18);

    CShaderInstruction to;
    // The arguments are the instruction to copy from, the index there and the index here: source 1
    // becomes source 6.
    to.CopySource(from, 1, 6);
    to.CopyDestination(from, 2, 0);
    EXPECT_EQ(to.GetSourceRegister(6), source);
    EXPECT_EQ(to.GetSourceIndirectRegister(6).number, 4u);
    EXPECT_EQ(to.GetSourceAccessOffset(6), 17);
    EXPECT_EQ(to.GetDestinationRegister(0).number, 5u);
    EXPECT_EQ(to.GetDestinationIndirectOffset(0), 18);
}

TEST(Instruction, AnnouncesAddressOffsetsOnlyWhenThereAreAny)
{
    CShaderInstruction instruction;
    // One offset other than zero is enough to set the flag. Setting three zeros takes it back, so
    // the token doesn't announce data without effect.
    instruction.SetSourceAddressOffset(0, -1, 0);
    EXPECT_TRUE(instruction.GetSourceRegister(0).hasAddressOffsets);
    EXPECT_EQ(instruction.GetSourceAddressOffsetV(), -1);
    instruction.SetSourceAddressOffset(0, 0, 0);
    EXPECT_FALSE(instruction.GetSourceRegister(0).hasAddressOffsets);
}

TEST(Instruction, ChangesTheSignOfRegistersAndImmediates)
{
    CShaderInstruction instruction;
    instruction.SetHeader(ILOpcode::AddFloat);
    instruction.SetSourceRegister(0, {ILRegister::Temporary, 0});
    // On a register, the sign is a matter of modifiers: the absolute value, then negated. Negating
    // again leaves the plain absolute value, and forcing positive clears the negation but keeps
    // the absolute value.
    instruction.ForceNegativeSource(0);
    EXPECT_TRUE(instruction.GetSourceRegister(0).absolute && instruction.GetSourceRegister(0).negate);
    instruction.NegateSource(0);
    EXPECT_FALSE(instruction.GetSourceRegister(0).negate);
    instruction.ForceNegativeSource(0);
    instruction.ForcePositiveSource(0);
    EXPECT_TRUE(instruction.GetSourceRegister(0).absolute && !instruction.GetSourceRegister(0).negate);

    struct Case
    {
        ILOpcode opcode;
        uint32_t value[2], negated[2], negative[2], positive[2]; // channels x and y
    };
    // For immediates the value itself is rewritten, in the way the opcode reads it. Floats change
    // the top bit, 0x3F800000 to 0xBF800000, and integers take the two's complement, 5 to
    // 0xFFFFFFFB. A 64-bit value has its low half in x: a double changes its sign in y alone,
    // while negating the integer 2 carries into y and gives 0xFFFFFFFE, 0xFFFFFFFF.
    for (const Case& c : {
             Case{ILOpcode::AddFloat,
                  {0x3F800000, 0xBF800000},
                  {0xBF800000, 0x3F800000},
                  {0xBF800000, 0xBF800000},
                  {0x3F800000, 0x3F800000}},
             Case{ILOpcode::AddUInt, {5, 0xFFFFFFFB}, {0xFFFFFFFB, 5}, {0xFFFFFFFB, 0xFFFFFFFB}, {5, 5}},
             // Distances in texels and numbers of samples, of what else takes floats.
             Case{ILOpcode::GatherOffset, {5, 0xFFFFFFFB}, {0xFFFFFFFB, 5}, {0xFFFFFFFB, 0xFFFFFFFB}, {5, 5}},
             Case{ILOpcode::SamplePosition,
                  {5, 0xFFFFFFFB},
                  {0xFFFFFFFB, 5},
                  {0xFFFFFFFB, 0xFFFFFFFB},
                  {5, 5}},
             // One 64-bit value in both channels.
             Case{ILOpcode::AddDouble, {1, 0x3FF00000}, {1, 0xBFF00000}, {1, 0xBFF00000}, {1, 0x3FF00000}},
             Case{ILOpcode::AddInt64, {2, 0}, {0xFFFFFFFE, 0xFFFFFFFF}, {0xFFFFFFFE, 0xFFFFFFFF}, {2, 0}},
         }) {
        SCOPED_TRACE(static_cast<uint32_t>(c.opcode));
        // Sets up opcode, register and values anew for each change, since the change before has
        // overwritten them. Channels z and w repeat x and y, so a 64-bit opcode sees two equal
        // pairs.
        const auto expect = [&](void (CShaderInstruction::*change)(uint32_t), const uint32_t(&expected)[2]) {
            instruction.SetHeader(c.opcode);
            instruction.SetSourceRegister(1, {ILRegister::Immediate, 4});
            for (uint32_t channel = 0; channel < kChannelCount; ++channel)
                instruction.SetSourceImmediateValue(1, channel, &c.value[channel % 2]);
            (instruction.*change)(1);
            for (uint32_t channel = 0; channel < kChannelCount; ++channel)
                EXPECT_EQ(instruction.GetSourceImmediateValue(1, channel), expected[channel % 2]) << channel;
        };
        expect(&CShaderInstruction::NegateSource, c.negated);
        expect(&CShaderInstruction::ForceNegativeSource, c.negative);
        expect(&CShaderInstruction::ForcePositiveSource, c.positive);
    }
}

TEST(Instruction, ResetsEveryPrecisionItUses)
{
    using Token = SShaderSourceRegisterToken;
    // Each entry returns a reference to one place where a precision can hide, so the loop can set
    // it without knowing which it is.
    constexpr Token& (*kTokens[])(CShaderInstruction&) = {
        [](CShaderInstruction& i) -> Token& { return i.GetPredicateRegister(); },
        [](CShaderInstruction& i) -> Token& { return i.GetSourceRegister(1); },
        [](CShaderInstruction& i) -> Token& { return i.GetSourceIndirectRegister(1); },
        [](CShaderInstruction& i) -> Token& { return i.GetSourceAccessRegister(1); },
        [](CShaderInstruction& i) -> Token& { return i.GetDestinationIndirectRegister(0); },
    };
    CShaderInstruction instruction;
    instruction.SetHeader(ILOpcode::AddFloat);
    // The flags are needed for the test to mean anything: a predicate, index or access register
    // that isn't announced isn't in use, and its precision wouldn't count.
    instruction.GetHeader().hasPredicate = true;
    instruction.GetSourceRegister(1).hasIndirect = instruction.GetSourceRegister(1).hasAccess = true;
    instruction.GetDestinationRegister(0).hasIndirect = true;
    for (const auto token : kTokens) {
        // From the second round on, this also proves that ResetPrecision cleared the token of the
        // round before.
        EXPECT_FALSE(instruction.UsesPrecision());
        token(instruction).precision = ILPrecision::Bits8;
        EXPECT_TRUE(instruction.UsesPrecision());
        instruction.ResetPrecision();
    }
    instruction.GetSourceRegister(2).precision = ILPrecision::Bits8; // an addition has two sources
    EXPECT_FALSE(instruction.UsesPrecision());

    EXPECT_FALSE(instruction.ProcessPartialPrecision());
    instruction.GetHeader().partialPrecision = true;
    EXPECT_TRUE(instruction.ProcessPartialPrecision());
    // The header flag reaches the destination that an addition has. The unused second one keeps
    // full precision.
    EXPECT_EQ(instruction.GetDestinationRegister(0).precision, ILPrecision::Bits16);
    EXPECT_EQ(instruction.GetDestinationRegister(1).precision, ILPrecision::Full);
}

TEST(Instruction, KnowsItsPlaceInTheSourceText)
{
    CShaderInstruction instruction;
    // Without a table of locations the answer is 0, not a failure.
    EXPECT_EQ(instruction.GetILLineNumber(nullptr), 0u);

    const RefPtr<CShaderDebugLocationInfo> locations = CShaderDebugLocationInfo::Create();
    uint32_t index = 0;
    ASSERT_EQ(locations->AddLocation(1, 0, index), ErrorCode::Success);
    ASSERT_EQ(locations->AddLocation(5 | 2 << 24, 3, index), ErrorCode::Success);
    EXPECT_EQ(index, 1u);
    instruction.SetILInstructionIndex(index);
    EXPECT_EQ(instruction.GetILLineNumber(locations.Get()), 0u) << "the table isn't finished";

    // Locations can be looked up from here on; before this call the answer is 0 even for a valid
    // index.
    locations->Finalize();
    EXPECT_EQ(instruction.GetILLineNumber(locations.Get()), 5u);
    EXPECT_EQ(instruction.GetILColumnNumber(locations.Get()), 2u);
    EXPECT_EQ(instruction.GetILFileIndex(locations.Get()), 3u);
    // Two locations were added, so 2 is the first index past the end.
    instruction.SetILInstructionIndex(2);
    EXPECT_EQ(instruction.GetILLineNumber(locations.Get()), 0u);
}

TEST(OpcodeTable, CountsWhatTheHeaderAsksFor)
{
    SShaderOpcodeToken load = ILOpcode::LoadTexel;
    EXPECT_EQ(GetOpcodeNumDestinations(load), 1u);
    // The mapping status is returned in a destination of its own, so the count depends on the
    // header and not on the opcode alone.
    load.returnsMappingStatus = true;
    EXPECT_EQ(GetOpcodeNumDestinations(load), 2u);
    load.opcode = ILOpcode::SampleProjected; // never tells
    EXPECT_EQ(GetOpcodeNumDestinations(load), 1u);

    EXPECT_EQ(GetOpcodeSourceDataType(ILOpcode::CompareSelectFloat, 1), ILData::Float);
    // The type belongs to the operand, not to the instruction: this opcode takes a float as source
    // 1 and leaves source 3 untyped.
    EXPECT_EQ(GetOpcodeSourceDataType(ILOpcode::CompareSelectFloat, 3), ILData::Untyped);
    EXPECT_EQ(GetOpcodeSourceDataType(ILOpcode::AtomicMaximumInt, 1), ILData::Int);
    EXPECT_EQ(GetOpcodeSourceDataType(ILOpcode::AtomicMaximumInt, 100), ILData::None);

    // An opcode outside the table has no operands and takes no predicate, so a loop over its
    // operands does nothing.
    const auto unknown = SShaderOpcodeToken::FromBits(1000);
    EXPECT_EQ(GetOpcodeNumDestinations(unknown) + GetOpcodeNumSources(unknown), 0u);
    EXPECT_FALSE(OpcodeSupportsPredicate(unknown.opcode));
}

} // namespace
} // namespace OXA
