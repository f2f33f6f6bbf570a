// The native code of every computing operation does what the table of meanings says. An opcode takes part as
// soon as its kind has a class that creates it.
#include "shared/ir_program_text.h"
#include "shared/operation_harness.h"
#include "shared/random_programs.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {

using enum RenderCoreFamily;

constexpr bool IsJudged(IRKind kind)
{
    switch (kind) {
    case IRKind::ScalarAlu:
    case IRKind::ScalarCompare:
    case IRKind::PackWide:
    case IRKind::UnpackWide:
    case IRKind::Vec4Alu:
    case IRKind::Vec4Compare:
        return true;
    default:
        return false;
    }
}
constexpr bool IsVec4(IRKind kind) { return kind == IRKind::Vec4Alu || kind == IRKind::Vec4Compare; }

std::vector<IROpcode> JudgedOperations()
{
    std::vector<IROpcode> opcodes;
    for (uint32_t i = 0; i < kIROpcodeCount; ++i) {
        const auto opcode = static_cast<IROpcode>(i);
        const SIROpcodeTraits& traits = TraitsOf(opcode);
        if (traits.name && IsJudged(traits.kind))
            opcodes.push_back(opcode);
    }
    return opcodes;
}

// 32-bit operations of the vec4 path that the scalar path lacks have their tests in vec4_alu_test.cpp.
TEST(OperationMeanings, CoverTheScalarPath)
{
    for (const IROpcode opcode : JudgedOperations()) {
        const SIROpcodeTraits& traits = TraitsOf(opcode);
        if (!IsVec4(traits.kind) || traits.Has(IRTrait::WideData)) {
            EXPECT_TRUE(MeaningOf(opcode)) << traits.name;
        }
    }
}

struct Chip
{
    RenderCoreFamily family;
    ProductFamily product{};
};
class ScalarOperations : public testing::TestWithParam<Chip>
{
protected:
    ScalarOperations() : harness(GetParam().family) { harness.platform.product = GetParam().product; }

    OperationHarness harness;
};

// All combinations of the values that are worth it, in plain registers.
TEST_P(ScalarOperations, ComputeWhatTheyMean)
{
    for (const IROpcode opcode : JudgedOperations()) {
        // Few serve no more than eight channels.
        const RefPtr<CIRInstruction> wide =
            IsVec4(TraitsOf(opcode).kind) ? nullptr : harness.CreateFor(opcode, 16);
        const RefPtr<CIRInstruction> ir = wide ? wide : harness.CreateFor(opcode, 8);
        const OperationMeaning* meaning = MeaningOf(opcode);
        const bool exists =
            meaning && meaning->judged != Judged::Never && harness.home.generation >= meaning->first;
        EXPECT_EQ(static_cast<bool>(ir), exists) << TraitsOf(opcode).name;
        if (!ir || meaning->judged != Judged::Alone)
            continue;
        for (uint32_t round = 0; round < OperationHarness::RoundsOf(opcode, ir->width) && !HasFailure();
             ++round) {
            harness.FillSources(*ir, round);
            harness.ExpectMeaning(*ir);
        }
    }
}

// Groups of a wider dispatch, disabled channels, predicates, and everything that operands may be.
TEST_P(ScalarOperations, ComputeTheSameWithAnyOperands)
{
    const Seeds rounds(24);
    const IRProgramText branch("b0");
    branch.Block(0).depths.branch = 1;
    branch.Block(0).halvesWideLogic = true;
    for (const IROpcode opcode : JudgedOperations())
        for (const uint32_t width : {4u, 8u, 16u, 32u}) {
            if (IsVec4(TraitsOf(opcode).kind) ? width > 8 : width < 8)
                continue;
            for (const uint32_t round : rounds) {
                const uint32_t seed = round * 10000 + width * 1000 + static_cast<uint32_t>(opcode);
                OperationHarness harness(AnyDevice(GetParam().family, seed), seed);
                harness.emitter.SetRegisterLayout(width == 4 ? RegisterLayout::Pairs : RegisterLayout::Whole);
                const RefPtr<CIRInstruction> ir = harness.CreateFor(opcode, width, harness.Chance());
                if (!ir || MeaningOf(opcode)->judged != Judged::Alone)
                    break;
                if (!IsVec4(ir->kind) && width < 32)
                    ir->channelGroup = static_cast<uint8_t>(harness.Next() % (32 / width) * (width / 8));
                harness.ChooseOperands(*ir);
                // Few operations serve 32 channels at once.
                if (width == 32 && !Ok(ir->EmitNativeCode(harness.emitter)))
                    break;
                harness.FillSources(*ir, harness.Next() % 1000);
                uint32_t channels = harness.Chance() ? kAllChannels : harness.Next() * 0x10101u;
                // Operations on 64-bit vectors know from their block that some vertices may not run.
                if (IsVec4(ir->kind) && ir->Has(IRTrait::WideData) && channels != kAllChannels)
                    channels = harness.Chance() ? 0x0F : 0xF0;
                if (channels != kAllChannels || harness.Chance())
                    ir->block = &branch.Block(0);
                const bool isRight = harness.ExpectMeaning(*ir, channels);
                ir->block = nullptr;
                if (!isRight)
                    break;
            }
        }
}

// Behind the last register there is nothing to read or write, not even for channels that don't count.
TEST_P(ScalarOperations, StayWithinTheRegisters)
{
    constexpr uint32_t kRegisters = 128;
    for (const IROpcode opcode : JudgedOperations())
        for (const uint32_t width : {8u, 16u}) {
            const bool isTooWide = IsVec4(TraitsOf(opcode).kind) && width > 8;
            const RefPtr<CIRInstruction> ir = isTooWide ? nullptr : harness.CreateFor(opcode, width);
            if (!ir || MeaningOf(opcode)->judged != Judged::Alone)
                continue;
            const auto expectAtEnd = [&](SIROperand& operand) {
                const SIROperand before = operand;
                if (operand.span != 0)
                    operand.reg = kRegisters - operand.span;
                harness.FillSources(*ir, harness.Next() % 1000);
                harness.ExpectMeaning(*ir);
                operand = before;
            };
            for (uint32_t i = 0; i < ir->SourceCount(); ++i)
                for (uint32_t round = 0; round < 4 && !ir->Source(i).isImmediate; ++round)
                    expectAtEnd(ir->Source(i));
            for (SIRDestination& destination : ir->Destinations())
                expectAtEnd(destination);
        }
}

INSTANTIATE_TEST_SUITE_P(, ScalarOperations,
                         // The last one reads 64-bit values only where narrow ones lie equally far apart.
                         testing::Values(Chip{FamA}, Chip{FamB}, Chip{FamC}, Chip{FamD},
                                         Chip{FamC, ProductFamily::LIM}));

} // namespace
} // namespace OXA::TestTools
