/*
 * Builds single instructions with the encoder and asks the decoder what they mean: how many
 * registers their operands cover, whether they may branch and what a send carries. A table of
 * cases drives the register counts, since the same operands can cover different numbers of
 * registers in different families. The last test asks the opcode table directly which opcodes a
 * family has.
 */
#include "native/decoder.h"
#include "native/encoder.h"
#include "native/opcode_table.h"
#include "shared/native_text.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <functional>

namespace OXA {
namespace {

using TestTools::Platform;
using enum RenderCoreFamily;
using File = RegisterFile;
using Type = NativeType;

constexpr auto kAlign1 = AccessMode::Align1;
constexpr auto kAlign16 = AccessMode::Align16;

// Any mode other than kAlign1 gets the encoder for kAlign16.
RefPtr<CNativeEncoder> Encoder(RenderCoreFamily family, AccessMode mode = kAlign1)
{
    return mode == kAlign1 ? CreateAlign1Encoder(Platform(family)) : CreateAlign16Encoder(Platform(family));
}

// Registers that the destination and the sources of one instruction cover.
struct SpanCase
{
    const char* name;
    RenderCoreFamily family;
    AccessMode mode;
    NativeOpcode opcode;
    uint32_t channels;
    // Runs after the opcode and the channel count are set, so it may override both. The case with
    // two payload blocks replaces the whole instruction.
    std::function<void(CNativeEncoder&)> build;
    // The expected counts, in whole registers of 32 bytes. An operand that begins or ends inside a
    // register counts that register too.
    uint32_t destination;
    uint32_t source0;
    uint32_t source1;
};

// The element shifts the destination and source 0. Source 1 is one scalar at element 0 and so
// stays within one register for each type.
void Operands(CNativeEncoder& code, Type type, uint32_t element = 0)
{
    code.SetDestination(File::General, 10, element, type);
    code.SetSourceOperand(0, File::General, 20, element, type);
    code.SetSourceOperand(1, File::General, 30, 0, type);
    code.SetSrcRegion(1, kScalarRegion);
}

// Sixteen dwords take 64 bytes and thus two registers, while sixteen words fill just one. Starting
// one word later, they end at byte 34 and touch a second register. Eight channels of 64-bit
// elements count as four elements, or 32 bytes, on FamA, but as eight elements, or 64 bytes, on
// FamB.
const SpanCase kSpans[] = {
    {"dwords", FamA, kAlign1, NativeOpcode::Add, 16, [](auto& code) { Operands(code, Type::F32); }, 2, 2, 1},
    {"words", FamC, kAlign1, NativeOpcode::Add, 16, [](auto& code) { Operands(code, Type::U16); }, 1, 1, 1},
    {"words that run into the next register", FamC, kAlign1, NativeOpcode::Add, 16,
     [](auto& code) { Operands(code, Type::U16, 1); }, 2, 2, 1},
    {"two channels for each 64-bit element", FamA, kAlign1, NativeOpcode::Add, 8,
     [](auto& code) { Operands(code, Type::F64); }, 1, 1, 1},
    {"one channel for each 64-bit element", FamB, kAlign1, NativeOpcode::Add, 8,
     [](auto& code) { Operands(code, Type::F64); }, 2, 2, 1},
    {"strided dwords", FamB, kAlign1, NativeOpcode::Add, 8,
     [](auto& code) {
         Operands(code, Type::S32);
         // With a stride of two, the eight dwords start 8 bytes apart. The last one starts at byte
         // 56, in the second register.
         code.SetDstHorzStride(2);
         code.SetSrcRegion(0, {16, 8, 2});
     },
     2, 2, 1},
    {"architecture registers", FamA, kAlign1, NativeOpcode::Add, 16,
     [](auto& code) {
         // The null register as destination counts nothing and neither does an immediate, but the
         // flag register as source counts four.
         code.SetDestinationArf(static_cast<uint32_t>(ArchitectureRegister::Null), 0);
         code.SetSource0Arf(static_cast<uint32_t>(ArchitectureRegister::Flag), 0);
         code.SetSourceImmediate(1, 7, ImmediateType::U32);
     },
     0, 4, 0},
    {"plane equation", FamC, kAlign1, NativeOpcode::Plane, 16, [](auto& code) { Operands(code, Type::F32); },
     2, 1, 4},
    {"halves in the place of dwords", FamC, kAlign16, NativeOpcode::MultiplyAdd, 16,
     [](auto& code) {
         // On FamC each half takes the four bytes of a dword, so sixteen channels need two
         // registers just as the 32-bit source does.
         code.SetDestination3Src(1, 0, Type::F16);
         code.SetSource3Src(0, 2, 0, Type::F16);
         code.SetSource3Src(1, 3, 0, Type::F32);
     },
     2, 2, 2},
    {"halves side by side", FamD, kAlign16, NativeOpcode::MultiplyAdd, 16,
     [](auto& code) {
         // On FamD the halves are packed: sixteen of them take 32 bytes, one register, beside a
         // 32-bit source that takes two.
         code.SetDestination3Src(1, 0, Type::F16);
         code.SetSource3Src(0, 2, 0, Type::F32);
         code.SetSource3Src(1, 3, 0, Type::F16);
     },
     1, 2, 1},
    {"send", FamB, kAlign1, NativeOpcode::Send, 8,
     [](auto& code) {
         Operands(code, Type::U32);
         // Replaces the scalar source 1 by the descriptor. For a send the counts come from there
         // and not from types and regions: 3 from bit 25 on is the payload, 5 from bit 20 on is
         // what returns.
         code.SetSourceImmediate(1, 3u << 25 | 5u << 20, ImmediateType::U32);
     },
     5, 3, 0},
    {"send of two payload blocks", FamD, kAlign1, NativeOpcode::SplitSend, 8,
     [](auto& code) { code.Instruction() = TwoBlockSend(MessageTarget::Sampler, 3u << 25 | 5u << 20); }, 5, 3,
     2},
};

TEST(NativeDecoder, CountsTheRegistersOfOperands)
{
    for (const SpanCase& c : kSpans) {
        SCOPED_TRACE(c.name);
        const auto code = Encoder(c.family, c.mode);
        // Choosing the three-source layout has to come before the opcode, the channel count and
        // the operands are written.
        if (IsThreeSource(c.opcode))
            code->ResetToNop3Src();
        code->SetOpcode(c.opcode);
        code->SetExecSize(c.channels);
        c.build(*code);
        // The decoder must be of the same family as the encoder, because the counts depend on it.
        const auto decoder = CreateNativeDecoder(Platform(c.family));
        decoder->Decode(code->Instruction());
        EXPECT_EQ(decoder->GetDstRegCount(), c.destination);
        EXPECT_EQ(decoder->GetSrcRegCount(0), c.source0);
        EXPECT_EQ(decoder->GetSrcRegCount(1), c.source1);
    }
}

TEST(NativeDecoder, KnowsWhatMayLeaveTheStraightLine)
{
    const auto code = Encoder(FamC);
    const auto decoder = CreateNativeDecoder(Platform(FamC));
    // The register number is that of an architecture register even when the file is General. There
    // it is just a number and must not be taken for the instruction pointer.
    const auto isBranch = [&](NativeOpcode opcode, ArchitectureRegister reg, File file) {
        code->ResetToNop();
        code->SetOpcode(opcode);
        code->SetDestination(file, static_cast<uint32_t>(reg), 0, Type::S32);
        decoder->Decode(code->Instruction());
        return decoder->IsBranch();
    };
    constexpr auto kPointer = ArchitectureRegister::InstructionPointer;
    // With a general destination the opcode alone decides.
    EXPECT_TRUE(isBranch(NativeOpcode::Unnamed38, kPointer, File::General));
    EXPECT_FALSE(isBranch(NativeOpcode::Unnamed43, kPointer, File::General));
    EXPECT_TRUE(isBranch(NativeOpcode::GotoJoin, kPointer, File::General));
    EXPECT_FALSE(isBranch(NativeOpcode::Wait, kPointer, File::General));
    // An ordinary add becomes a branch by writing the instruction pointer. It needs both the file
    // and the number: the same number in the general file, or the accumulator, does not count.
    EXPECT_TRUE(isBranch(NativeOpcode::Add, kPointer, File::Architecture));
    EXPECT_FALSE(isBranch(NativeOpcode::Add, kPointer, File::General));
    EXPECT_FALSE(isBranch(NativeOpcode::Add, ArchitectureRegister::Accumulator, File::Architecture));
}

TEST(NativeDecoder, ReadsWhatSendsCarry)
{
    const auto code = Encoder(FamD);
    const auto decoder = CreateNativeDecoder(Platform(FamD));
    code->ResetToSend();
    code->SetSourceOperand(0, File::General, 9, 0, Type::U32);
    code->SetSourceImmediate(1, 0x82180001, ImmediateType::U32);
    code->SetExtendedDescriptor(0xabcd);
    code->SetSrcRegType(1, Type::F32); // must leave the extended descriptor alone
    code->SetAccWriteControl(true);    // no accumulator is written
    decoder->Decode(code->Instruction());
    EXPECT_EQ(decoder->GetExtendedDescriptor(), 0xabcdu);
    EXPECT_EQ(decoder->GetDescriptor(), 0x82180001u);
    EXPECT_EQ(decoder->GetSrcRegNumber(0), 9u);
    EXPECT_FALSE(decoder->GetAccWriteControl());

    // The descriptor now comes from a register and is known only at run time, so there is no value
    // to return. Decode is not called again: the expectation relies on the decoder looking at the
    // encoder's own instruction, not at a copy.
    code->SetSourceOperand(1, File::Architecture, static_cast<uint32_t>(ArchitectureRegister::Address), 0,
                           Type::U32);
    EXPECT_EQ(decoder->GetDescriptor(), std::nullopt);
}

TEST(NativeOpcodeTable, FollowsTheGenerations)
{
    // An opcode that a family lacks has an entry without traits.
    const auto has = [](RenderCoreFamily family, NativeOpcode opcode) {
        return GetOpcodeInfo(family, opcode).traits != 0;
    };
    // The pairs check both sides of a border: Goto begins with FamC, SplitSend with FamD.
    EXPECT_FALSE(has(FamB, NativeOpcode::Goto));
    EXPECT_TRUE(has(FamC, NativeOpcode::Goto));
    EXPECT_FALSE(has(FamC, NativeOpcode::SplitSend));
    EXPECT_TRUE(has(FamD, NativeOpcode::SplitSend));
    EXPECT_FALSE(has(FamA, NativeOpcode::MoveImmediate64));
    EXPECT_EQ(GetOpcodeInfo(FamB, NativeOpcode::MoveImmediate64).SourceCount(), 1u);
    EXPECT_EQ(GetOpcodeInfo(FamC, NativeOpcode::MaskedMove).SourceCount(), 2u);
    // Asking for a family without opcodes must give an empty entry, even for an opcode as common
    // as Add.
    EXPECT_FALSE(has(Next, NativeOpcode::Add));
}

} // namespace
} // namespace OXA
