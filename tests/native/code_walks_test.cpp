/*
 * Tests three walks over finished native code: one inserts no-operations behind certain math, one
 * makes a write switch threads if nothing waited for it before the thread ends, and one marks
 * sends whose payload is sent again unchanged. The first works on an emitter that is filled
 * beforehand. The other two change the instructions of a Code in place and read them with its
 * decoder. Their tests look at the first instruction, which is the one that earns or loses the
 * mark through what follows it.
 */
#include "native/code_walks.h"

#include "native/code.h"
#include "native/no_operations.h"
#include "shared/emission.h"

#include <gtest/gtest.h>

#include <initializer_list>

namespace OXA {
namespace {

using TestTools::Code;
using enum RenderCoreFamily;

// Bits 25 and up hold the payload's length in registers, and bit 31 ends the thread.
constexpr uint32_t kOneRegister = 1u << 25;
constexpr uint32_t kThreadEnd = kOneRegister | 1u << 31;

// The destination is null, so the flag is the only thing written that a later instruction could
// wait for.
void CompareIntoFlag(Code& code, uint32_t flag)
{
    code.Op(NativeOpcode::Compare, 8, [&](CNativeEncoder& encoder) {
        encoder.SetDestinationArf(0, 0);
        encoder.SetSourceOperand(0, RegisterFile::General, 4, 0, NativeType::F32);
        encoder.SetCondModifier(ConditionModifier::Less);
        encoder.SetFlagRegister(flag);
    });
}

bool Switches(const SNativeInstruction& instruction)
{
    return NativeFields::kThreadControl.Read(instruction) == static_cast<uint32_t>(ThreadControl::Switch);
}

TEST(CodeWalks, DivisionsAndPowersPauseBeforeWideWrites)
{
    struct Case
    {
        MathFunction function;
        uint32_t channels; // of the instruction behind it
        size_t count;
    };
    // Only a division or power with sixteen channels behind it gets an instruction in between. The
    // sine and the eight-channel move show that both conditions are needed.
    for (const Case& c : std::initializer_list<Case>{{MathFunction::Divide, 16, 3},
                                                     {MathFunction::Power, 16, 3},
                                                     {MathFunction::Sine, 16, 2},
                                                     {MathFunction::Divide, 8, 2}}) {
        Code pair(FamC);
        for (NativeOpcode opcode : {NativeOpcode::Math, NativeOpcode::Move})
            pair.Op(opcode, opcode == NativeOpcode::Math ? 8 : c.channels, [&](CNativeEncoder& code) {
                code.SetDestination(RegisterFile::General, 10, 0, NativeType::F32);
                code.SetSourceOperand(0, RegisterFile::General, 2, 0, NativeType::F32);
                if (opcode == NativeOpcode::Math)
                    code.SetMathFunction(c.function);
            });
        TestTools::Emission emission(FamC);
        for (SNativeInstruction instruction : pair.instructions)
            ASSERT_TRUE(Ok(emission.emitter.AppendNativeInstruction(instruction)));
        ASSERT_TRUE(Ok(InsertNopsBehindMath(emission.emitter)));
        const std::span<const SNativeInstruction> code = emission.code.Instructions();
        ASSERT_EQ(code.size(), c.count);
        // The pair itself must stay unchanged and in order, with the addition between the two.
        EXPECT_EQ(code.front(), pair.instructions[0]);
        EXPECT_EQ(code.back(), pair.instructions[1]);
    }
}

TEST(CodeWalks, WritesThatNobodyWaitedForSwitchThreadsBeforeTheEnd)
{
    struct Case
    {
        const char* name;
        void (*between)(Code&);
        bool switches;
    };
    for (RenderCoreFamily family : {FamA, FamC})
        for (const Case& c : std::initializer_list<Case>{
                 {"nothing", [](Code&) {}, true},
                 {"another flag is read",
                  [](Code& code) {
                      code.Move(20, 0, 21, [](CNativeEncoder& encoder) {
                          encoder.SetPredicateControl(PredicateControl::Normal);
                          encoder.SetFlagRegister(0);
                      });
                  },
                  true},
                 {"the flag is a predicate",
                  [](Code& code) {
                      code.Move(20, 0, 21, [](CNativeEncoder& encoder) {
                          encoder.SetPredicateControl(PredicateControl::Normal);
                          encoder.SetFlagRegister(1);
                      });
                  },
                  false},
                 {"the flag is copied",
                  [](Code& code) {
                      code.Move(20, 0, 21, [](CNativeEncoder& encoder) {
                          encoder.SetSourceOperand(0, RegisterFile::Architecture, 0x30, 1, NativeType::U16);
                      });
                  },
                  false},
             }) {
            // The compare writes flag 1. Reading it, as a predicate or as a source, already waits
            // for the write, so no switch is needed; reading flag 0 doesn't help.
            Code code(family);
            CompareIntoFlag(code, 1);
            c.between(code);
            code.Send(MessageTarget::RenderTarget, 0, 2, kThreadEnd);
            MarkPendingWritesBeforeEndOfThread(code.instructions, *code.decoder);
            EXPECT_EQ(Switches(code.instructions[0]), c.switches) << c.name;
        }

    // A message takes its descriptor from the address register, predicated or not.
    const auto sendByAddress = [](Code& code, uint32_t descriptor) -> Code& {
        // The descriptor of 0 given to Send is only a placeholder, since the change puts the
        // address register in its place.
        return code
            .Op(NativeOpcode::Move, 1,
                [&](CNativeEncoder& encoder) {
                    encoder.SetDestinationArf(0x10, 0);
                    encoder.SetSourceImmediate(0, descriptor, ImmediateType::U32);
                })
            .Send(MessageTarget::Surface, 20, 2, 0, [](CNativeEncoder& encoder) {
                encoder.SetSourceOperand(1, RegisterFile::Architecture, 0x10, 0, NativeType::U32);
                encoder.SetPredicateControl(PredicateControl::Normal);
            });
    };
    Code addressed(FamC);
    // The first instruction is now the move into the address register. The send reads that
    // register and so waits for the move, which therefore needs no mark.
    sendByAddress(addressed, 0).Send(MessageTarget::RenderTarget, 0, 2, kThreadEnd);
    MarkPendingWritesBeforeEndOfThread(addressed.instructions, *addressed.decoder);
    EXPECT_FALSE(Switches(addressed.instructions[0]));

    // It may be the one that ends the thread.
    for (const uint32_t descriptor : {kOneRegister, kThreadEnd}) {
        // The end of the thread is visible only in the value moved into the address register, so
        // the walk has to follow it there. With kOneRegister the same send ends nothing and the
        // compare stays unmarked.
        Code last(FamC);
        CompareIntoFlag(last, 1);
        sendByAddress(last, descriptor);
        MarkPendingWritesBeforeEndOfThread(last.instructions, *last.decoder);
        EXPECT_EQ(Switches(last.instructions[0]), descriptor == kThreadEnd);
    }

    // Without an end there is nothing to wait for.
    Code open(FamC);
    CompareIntoFlag(open, 1);
    open.Send(MessageTarget::RenderTarget, 0, 2, kOneRegister);
    MarkPendingWritesBeforeEndOfThread(open.instructions, *open.decoder);
    EXPECT_FALSE(Switches(open.instructions[0]));
}

// The code is taken by value, so the marks land on a copy. Each block end is the index of the
// block's last instruction: {2} is one block of three instructions, {0, 1} two blocks of one each.
// On a send, the accumulator-write field carries the mark.
bool IsMarkedAsReused(Code code, std::initializer_list<uint32_t> blockEnds, bool skipsThreadEnd = false)
{
    MarkSendPayloadReuse(code.instructions, std::span(blockEnds.begin(), blockEnds.size()), skipsThreadEnd,
                         *code.decoder);
    return NativeFields::kAccumulatorWrite.Read(code.instructions[0]);
}

TEST(CodeWalks, UnchangedPayloadsOfOneTargetAreReused)
{
    constexpr MessageTarget kSampler = MessageTarget::Sampler;
    constexpr uint32_t kTwoRegisters = 2u << 25;
    const Code::Change intoRegister = [](CNativeEncoder& encoder) {
        encoder.SetSourceOperand(1, RegisterFile::Architecture, 0x10, 0, NativeType::U32);
    };
    const Code::Change predicated = [](CNativeEncoder& encoder) {
        encoder.SetPredicateControl(PredicateControl::Normal);
    };
    // The payload is registers 2 and 3, and the response goes to 10, clear of it.
    const auto first = [&] { return Code(FamC).Send(kSampler, 10, 2, kTwoRegisters | 1u << 20); };
    const auto again = [&](Code code) { return code.Send(kSampler, 11, 2, kTwoRegisters); };

    // Reading the payload in between does no harm, nor does sending a part of it to the same
    // target.
    EXPECT_TRUE(IsMarkedAsReused(again(first().Move(20, 0, 2)), {2}));
    EXPECT_TRUE(IsMarkedAsReused(again(first().Send(kSampler, 11, 3, kOneRegister)), {2}));
    // A write to the payload counts only before it is sent again: behind the second send it is
    // harmless, while the write to register 3 in the next line comes too early.
    EXPECT_TRUE(IsMarkedAsReused(again(first()).Move(2, 0, 20), {2}));
    EXPECT_FALSE(IsMarkedAsReused(again(first().Move(3, 0, 20)), {2}));
    // The same two sends in separate blocks: the search for the second one ends with the block.
    EXPECT_FALSE(IsMarkedAsReused(again(first()), {0, 1}));
    // Others don't wait for it, and nobody may be there to send.
    EXPECT_FALSE(IsMarkedAsReused(first().Send(MessageTarget::Memory, 11, 2, kTwoRegisters), {1}));
    EXPECT_FALSE(IsMarkedAsReused(first().Send(kSampler, 11, 2, kTwoRegisters, predicated), {1}));
    // So it is where the second half of the channels went elsewhere, but not where others are for all of
    // them.
    const auto forChannels = [](uint32_t channels, uint32_t quarter, MaskControl mask) -> Code::Change {
        // Captures by copy, because the change is called after forChannels has returned and its
        // parameters are gone.
        return [=](CNativeEncoder& encoder) {
            encoder.SetExecSize(ExecSizeToLog2(channels));
            encoder.SetQuarterControl(quarter);
            encoder.SetMaskControl(mask);
        };
    };
    constexpr MaskControl kEnabled = MaskControl::EnabledChannels, kAll = MaskControl::AllChannels;
    const auto inTurns = [&](const Code::Change& earlier, const Code::Change& later) {
        return IsMarkedAsReused(Code(FamC)
                                    .Send(kSampler, 10, 2, kTwoRegisters, earlier)
                                    .Send(kSampler, 11, 2, kTwoRegisters, later),
                                {1});
    };
    // The later send has to run for at least the channels of the earlier one. Channels 8 to 15
    // don't cover 0 to 7, eight don't cover sixteen, and enabled channels don't cover all of them.
    EXPECT_FALSE(inTurns(forChannels(8, 0, kEnabled), forChannels(8, 1, kEnabled)));
    EXPECT_FALSE(inTurns(forChannels(16, 0, kEnabled), forChannels(8, 0, kEnabled)));
    EXPECT_FALSE(inTurns(forChannels(8, 0, kAll), forChannels(8, 0, kEnabled)));
    // Sixteen channels include the second eight, and a send for all channels includes any that
    // were enabled.
    EXPECT_TRUE(inTurns(forChannels(8, 1, kEnabled), forChannels(16, 0, kEnabled)));
    EXPECT_TRUE(inTurns(forChannels(8, 1, kEnabled), forChannels(8, 0, kAll)));
    // Whoever writes the rest of the payload would not wait, be it in the next block.
    EXPECT_FALSE(IsMarkedAsReused(first().Send(kSampler, 11, 3, kOneRegister).Move(2, 0, 20), {2}));
    EXPECT_FALSE(IsMarkedAsReused(first().Send(kSampler, 11, 3, kOneRegister).Move(2, 0, 20), {1, 2}));
    // Register 2 is sent again too, but to another target, which doesn't count for the first send.
    EXPECT_FALSE(IsMarkedAsReused(
        first().Send(kSampler, 11, 3, kOneRegister).Send(MessageTarget::Memory, 12, 2, kOneRegister), {2}));
    // A response of unknown length may lie anywhere, and so may what a function writes.
    EXPECT_FALSE(IsMarkedAsReused(again(first().Send(kSampler, 2, 30, 0, intoRegister)), {2}));
    // The call shows no register that it writes, so it has to be taken as a possible write to the
    // payload.
    EXPECT_FALSE(IsMarkedAsReused(again(first().Op(NativeOpcode::Call, 2, [](CNativeEncoder&) {})), {2}));
    // The second send also ends the thread. It counts as a reuse by default, but with
    // skipsThreadEnd set it is passed over and the first send stays unmarked.
    EXPECT_TRUE(IsMarkedAsReused(first().Send(kSampler, 0, 2, kTwoRegisters | 1u << 31), {1}));
    EXPECT_FALSE(IsMarkedAsReused(first().Send(kSampler, 0, 2, kTwoRegisters | 1u << 31), {1}, true));
}

} // namespace
} // namespace OXA
