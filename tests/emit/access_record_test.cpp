// Instructions tell in which order their native code reads and writes registers. Whatever shares registers in
// this order without harm may share them.
#include "ir/values/access_collector.h"
#include "passes/regalloc/group_building.h"
#include "shared/operation_harness.h"

#include <gtest/gtest.h>

#include <map>

namespace OXA::TestTools {
namespace {

using enum RenderCoreFamily;

// Checks when the result of an instruction may lie in the registers of its sources, by running the
// instruction with such an overlap. AccessOrder collects the accesses that an instruction records
// and replays them on a model of the registers, to tell whether a placement of operands loses a
// value. The first test moves a destination onto a source and runs those placements that the
// replay permits. The second one puts results exactly on a source without asking the records, for
// scalar instructions that WritesInStep accepts.
class AccessOrder : public CChannelAccessCollector
{
public:
    using CChannelAccessCollector::CChannelAccessCollector;

    // Reads go in front of writes, because a native instruction reads its sources before it
    // writes. Clearing keeps them out of the next one.
    void EndInstruction() override
    {
        for (const SChannelAccess& read : regular_.reads)
            accesses_.push_back(read);
        for (const SChannelAccess& write : regular_.writes)
            accesses_.push_back(write);
        Clear();
    }

    // Whether each value is still there when it is read, if the operands lie where they do now.
    bool KeepsValues() const
    {
        // Maps each register to the value it holds. If two sources cover the same one, the later
        // source stays, and reading the earlier one counts as a loss.
        std::map<uint32_t, Value> registers;
        for (uint32_t i = 0; i < instruction_.SourceCount(); ++i)
            for (uint32_t part = 0; part < instruction_.Source(i).span; ++part)
                registers[instruction_.Source(i).reg + part] = {false, i, part};
        for (const SChannelAccess& access : accesses_) {
            const Value value{access.isDestination, access.operand, access.channel};
            Value& held = registers[GetChannelIndex(access)];
            // With source 1 and destination 0 both in register 10, a write leaves {true, 0, 0}
            // there. A later read expects {false, 1, 0} and fails.
            if (!access.isWrite && held != value)
                return false;
            held = value;
        }
        return true;
    }

private:
    using Value = std::tuple<bool, uint32_t, uint32_t>; // of a destination, its index, the register within it

    std::vector<SChannelAccess> accesses_;
};

class AccessRecords : public testing::TestWithParam<RenderCoreFamily>
{
};

TEST_P(AccessRecords, PermitOnlyHarmlessSharing)
{
    OperationHarness harness(GetParam());
    uint32_t told = 0, shared = 0;
    for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
        const auto opcode = static_cast<IROpcode>(number);
        const IRKind kind = TraitsOf(opcode).kind;
        if (kind == IRKind::Vec4Alu || kind == IRKind::Vec4Compare)
            continue;
        for (uint32_t round = 0; round < 100 && !HasFailure(); ++round) {
            const RefPtr<CIRInstruction> ir = harness.CreateFor(opcode, harness.Chance() ? 8 : 16);
            // Gives up on the opcode, not just on this round.
            if (!ir || MeaningOf(opcode)->judged != Judged::Alone || !ir->HasRegisterAccessRecord())
                break;
            AccessOrder order(*ir);
            // Recorded while the operands still lie apart. KeepsValues looks up their places
            // later, after the destination has moved.
            if (ir->DestinationCount() == 0 || !ir->RecordRegisterAccesses(harness.emitter, order))
                continue;
            ++told;
            const SIRSource& source = ir->Source(harness.Next() % ir->GetRegularSourceCount());
            SIRDestination& destination = ir->Destination(harness.Next() % ir->DestinationCount());
            // Slides the destination across the source. With a source of two registers at 10 and a
            // span of two, it starts at 9, 10, 11 or 12, the last of which just misses.
            destination.reg =
                source.reg + harness.Next() % (source.span + destination.span) - destination.span + 1;
            if (!source.IsRegister() || !order.KeepsValues())
                continue;
            ++shared;
            harness.FillSources(*ir, harness.Next() % 1000);
            harness.ExpectMeaning(*ir);
        }
    }
    // Keeps the test from passing because hardly any instruction got this far.
    EXPECT_GT(told, 1000u);
    EXPECT_GT(shared, told / 4);
}

// Allocators don't look at the native code of these.
TEST_P(AccessRecords, AreNotNeededWhereResultsMayReplaceSources)
{
    OperationHarness harness(GetParam());
    uint32_t replaced = 0;
    for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
        const auto opcode = static_cast<IROpcode>(number);
        if (TraitsOf(opcode).kind != IRKind::ScalarAlu)
            continue;
        for (uint32_t round = 0; round < 100 && !HasFailure(); ++round) {
            const RefPtr<CIRInstruction> ir = harness.CreateFor(opcode, harness.Chance() ? 8 : 16);
            if (!ir || MeaningOf(opcode)->judged != Judged::Alone)
                break;
            if (ir->GetRegularSourceCount() == 0 || !WritesInStep(*ir))
                continue;
            const SIRSource& source = ir->Source(harness.Next() % ir->GetRegularSourceCount());
            if (!source.IsRegister() || (source.elementSelected && ir->width != 8))
                continue;
            // Exactly on the source, not shifted. No replay decides here: each instruction that
            // gets this far has to give the right result.
            ir->Destination(0).reg = source.reg;
            ++replaced;
            harness.FillSources(*ir, harness.Next() % 1000);
            harness.ExpectMeaning(*ir);
        }
    }
    EXPECT_GT(replaced, 200u);
}

INSTANTIATE_TEST_SUITE_P(, AccessRecords, testing::Values(FamA, FamB, FamC, FamD));

} // namespace
} // namespace OXA::TestTools
