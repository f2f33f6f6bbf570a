// Operands of the register transfers and what passes learn from them.
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/values/folding.h"
#include "shared/allocation_failure.h"
#include "shared/ir_home.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

using enum IROpcode;

// Registers of the destinations, then of the sources; the extra ones stand behind a semicolon.
std::string Spans(const CIRInstruction& ir)
{
    // The semicolon stands before the first extra operand even when there is no regular one. Spans
    // 2 and 1 with one regular operand give "2; 1", a lone extra operand gives "; 1", and an empty
    // list gives nothing.
    const auto list = [](const auto& operands, uint32_t regular) {
        std::string text;
        for (uint32_t i = 0; i < operands.size(); ++i)
            text += (i == regular ? "; " : i == 0 ? "" : " ") + std::to_string(operands[i].span);
        return text;
    };
    return list(ir.AllDestinations(), ir.DestinationCount()) + " = " +
           list(ir.AllSources(), ir.SourceCount());
}

TEST(TransferOperands, FollowFromTheOpcodeAndItsArguments)
{
    struct Case
    {
        IROpcode opcode;
        uint32_t width;
        SIRArguments arguments;
        std::string spans;
    };
    const IRHome home;
    for (const Case& c : {
             Case{RegisterMove, 16, {.registers = 2}, "2 = 2"},
             Case{FlagCopyPerChannel, 16, {.registers = 2}, "2; 1 = ; 1"},
             Case{FlagToInteger, 16, {.registers = 2}, "2 = ; 1"},
             Case{NonZeroToFlag, 16, {.registers = 2}, "; 1 = 2"},
             Case{ChannelRead, 32, {.registers = 2}, "1 4 = 2 2 1"},
             Case{RoundingModeUp, 8, {}, " = "},
             Case{AddressTableRead, 8, {.sources = 2, .arrayRegisters = 4}, "1 = 1 4 1 1 1"},
             Case{AddressTableBuild, 8, {.sources = 9, .arrayRegisters = 4}, "4 = 1 1 1 1 1 1 1 1 1"},
             Case{RegisterArrayRead, 16, {.registers = 2, .arrayRegisters = 6}, "2 = 2 6"},
             Case{RegisterArrayReplace, 8, {.arrayRegisters = 6}, "6 = 6 1 1"},
             // Header, offsets, immediate, address, index; the payload has header and offsets.
             Case{BoundScatteredRead,
                  8,
                  {.registers = 2, .usesBindingTable = false, .dynamicIndex = true},
                  "2 3 = 1 2 0 1 1"},
             Case{BoundScatteredRead, 8, {}, "1 1 = 1 0"},
             Case{BoundBlockRead, 4, {.registers = 4}, "4 2 = 2 0"},
             Case{SamplerLoad, 16, {.registers = 8}, "8 2 = 2 0"},
             Case{ScratchScatteredWrite, 16, {.registers = 2}, "5 = 1 2 2 0"},
             Case{RegisterSplitHalves, 16, {.registers = 1}, "1 1 = 2"},
             Case{RegisterJoin, 16, {.registers = 2, .parts = 3}, "6 = 2 2 2"},
             Case{FlagJoin, 16, {}, "2; 2 = ; 1 1"},
         }) {
        SCOPED_TRACE(TraitsOf(c.opcode).name);
        const auto ir = CreateInstruction(home, c.opcode, c.width, c.arguments);
        ASSERT_TRUE(ir);
        EXPECT_EQ(Spans(*ir), c.spans);
        // Creates the instruction again while allocations fail. The result is ignored, as only
        // getting through without a crash counts.
        ForEachAllocationFailure([&] { CreateInstruction(home, c.opcode, c.width, c.arguments); });
    }
    // Counts that are too large give no instruction at all. 300 does not fit into eight bits, nor
    // 0x10000 into sixteen.
    EXPECT_FALSE(CreateInstruction(home, RegisterSplit, 8, {.parts = 300}));
    EXPECT_FALSE(CreateInstruction(home, AddressTableBuild, 8, {.sources = 0x10000}));
}

TEST(TransferOperands, CarryConstantsToTheirDestinations)
{
    const IRHome home;
    for (IROpcode opcode : {RegisterMove, FlagCopy, RegisterSplit}) {
        SCOPED_TRACE(TraitsOf(opcode).name);
        const auto ir = CreateInstruction(home, opcode, 8, {});
        ir->Source(0).reg = 1;
        for (uint32_t i = 0; i < ir->AllDestinationCount(); ++i)
            ir->Destination(i).reg = 10 + i;
        CConstantRegisterTable constants;
        // The constant is entered for one component, not for the whole register. The copy must
        // pass on exactly that: the lookup with 1 finds 7 in each destination, and the lookup of
        // the whole register finds nothing.
        ASSERT_TRUE(Ok(constants.Insert(1, 1, {.value = 7})));
        SIRFolding propagation{.constants = constants};
        EXPECT_EQ(ir->Fold(propagation), ErrorCode::Success);
        // Folding only adds to the table here. The instruction itself stays and is not replaced.
        EXPECT_FALSE(propagation.replacement);
        for (const SIRDestination& destination : ir->AllDestinations()) {
            ASSERT_TRUE(constants.Find(destination.reg, 1));
            EXPECT_EQ(constants.Find(destination.reg, 1)->value, 7u);
            EXPECT_FALSE(constants.Find(destination.reg)) << "known for one component only";
        }
    }
}

TEST(TransferOperands, WriteKnownValuesIntoArraysDirectly)
{
    const IRHome home;
    const auto ir = CreateInstruction(home, RegisterArrayReplace, 8, {.arrayRegisters = 4});
    ir->Source(2).reg = 3;
    CConstantRegisterTable constants;
    ASSERT_TRUE(Ok(constants.Insert(3, {.value = 7})));
    SIRFolding propagation{.constants = constants};
    EXPECT_EQ(ir->Fold(propagation), ErrorCode::Success);
    EXPECT_FALSE(ir->Source(2).isImmediate) << "the index is not known";
    ir->Source(1).MakeImmediate(2);
    // The same instruction is folded a second time, so the first attempt must succeed without
    // changing it. Only a known index tells which element is written, and then the value 7 takes
    // the place of register 3.
    EXPECT_EQ(ir->Fold(propagation), ErrorCode::Success);
    EXPECT_TRUE(ir->Source(2).isImmediate);
    EXPECT_EQ(ir->Source(2).Immediate(), 7u);
}

TEST(TransferOperands, ShareRegistersWithTheSourcesTheyCopy)
{
    const IRHome home;
    const auto split = CreateInstruction(home, RegisterSplit, 8, {.parts = 3});
    split->Destination(1).span = 2;
    // Destinations follow each other in the source. Destination 0 takes one register and
    // destination 1 now takes two, so destination 2 starts at 3 and its register 1 is at offset 4.
    EXPECT_EQ(split->GetTiedSource(2, 1).offset, 4u);

    const auto join = CreateInstruction(home, RegisterJoin, 16, {.registers = 2, .parts = 3});
    // Each source has two registers, so register 3 of the result is register 3 % 2 = 1 of source 3
    // / 2 = 1.
    EXPECT_EQ(join->GetTiedSource(0, 3).source, 1u);
    EXPECT_EQ(join->GetTiedSource(0, 3).offset, 1u);

    const auto flags = CreateInstruction(home, FlagJoin, 16, {});
    EXPECT_FALSE(flags->GetTiedSource(0, 0)) << "a general register for the work";
    // The extra operands count on after the regular ones: destination 1 is the joined flags, and
    // their second half comes from source 1.
    EXPECT_EQ(flags->GetTiedSource(1, 1).source, 1u);

    // Nothing is added to the offsets, so the message may send them where they are.
    const auto read = CreateInstruction(home, BoundPairedOffsetReadVec4, 8, {});
    read->Source(1).MakeImmediate(0);
    EXPECT_TRUE(read->GetTiedSource(1, 0));
    read->Source(0).swizzle = ReplicateSwizzle(0); // the only component that the message reads
    EXPECT_TRUE(read->GetTiedSource(1, 0));
    read->Source(0).swizzle = ReplicateSwizzle(1);
    EXPECT_FALSE(read->GetTiedSource(1, 0));
    read->Source(0).swizzle = ReplicateSwizzle(0);
    // The swizzle is back at the first component, so the refusal comes from the 16 alone. A sum
    // has to be computed into a register of its own, which the source cannot share.
    read->Source(1).MakeImmediate(16);
    EXPECT_FALSE(read->GetTiedSource(1, 0));
}

TEST(TransferOperands, TellWhatMessagesRead)
{
    const IRHome home;
    const auto address = [](const CIRInstruction& ir) { return As<CIRTransfer>(ir).GetReadAddress(); };
    const auto read =
        CreateInstruction(home, BoundScatteredRead, 8, {.usesBindingTable = false, .dynamicIndex = true});
    // Source 0 is the header and no part of the address, so the four parts start at source 1.
    // Comparing pointers shows that they are the instruction's own operands and not copies.
    EXPECT_EQ(address(*read).offset, &read->Source(1));
    EXPECT_EQ(address(*read).position, &read->Source(2));
    EXPECT_EQ(address(*read).memory, &read->Source(3));
    EXPECT_EQ(address(*read).index, &read->Source(4));

    const auto block = CreateInstruction(home, BoundBlockRead, 8, {});
    // A block read has no offsets for single channels. The parts that it lacks are null, so
    // callers have to test each pointer before use.
    EXPECT_FALSE(address(*block).offset);
    EXPECT_EQ(address(*block).position, &block->Source(1));
    EXPECT_FALSE(address(*block).memory || address(*block).index);
}

// Their results reach into the channels of others, with a mask or without.
TEST(TransferOperands, WriteForAllWhatOneChannelHas)
{
    const IRHome home;
    for (const IROpcode opcode : {FirstEnabledChannel, ChannelRead}) {
        const auto ir = CreateInstruction(home, opcode, 8, {});
        ir->noMask = false;
        // A pass that took these results for masked ones could keep another value in the idle
        // channels of the same register, and it would be overwritten.
        EXPECT_EQ(ir->GetDestinationFootprint(0, 0), Footprint::kWhole);
    }
}

TEST(TransferOperands, TellWhichChannelsASplitWrites)
{
    const IRHome home;
    const auto halves = CreateInstruction(home, RegisterSplitHalves, 16, {.registers = 2});
    halves->channelGroup = 2;
    EXPECT_EQ(halves->GetDestinationFootprint(1, 1), 19u);
    halves->noMask = true;
    // Only noMask has changed since the call before, so the footprint depends on it as well as on
    // the channel group. An answer from before the change is out of date.
    EXPECT_EQ(halves->GetDestinationFootprint(1, 1), 1u);

    using enum IRDataType;
    // The source takes the type on which its destinations agree. Bits32 and None give way to a
    // float type, while F32 and S32 contradict each other and leave None.
    for (const auto& [first, second, merged] :
         {std::tuple{Bits32, F32, F32}, std::tuple{F32, S32, None}, std::tuple{None, F16, F16}}) {
        halves->Destination(0).type = first;
        halves->Destination(1).type = second;
        EXPECT_EQ(halves->GetSourceDataType(0), merged);
    }
}

} // namespace
} // namespace OXA::TestTools
