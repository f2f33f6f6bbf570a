/*
 * Encodes instructions, decodes them again and compares the text that WriteInstructionText makes
 * of them, so encoder, decoder and writer are tested together. The first test takes one encoder
 * through ordinary, indirect, branch and send forms and another through the form with three
 * sources. The second one looks at buffers that are too short or missing.
 */
#include "native/decoder.h"
#include "native/encoder.h"
#include "shared/native_text.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <cstring>

namespace OXA {
namespace {

using TestTools::Platform;
using enum RenderCoreFamily;
using File = RegisterFile;
using Type = NativeType;

std::string TextOf(const CNativeEncoder& code, RenderCoreFamily family)
{
    const auto decoder = CreateNativeDecoder(Platform(family));
    decoder->Decode(code.Instruction());
    char text[256];
    const size_t length = WriteInstructionText(*decoder, text, sizeof text);
    // The returned length counts the whole text even when it is cut, so equality also shows that
    // 256 bytes were enough.
    EXPECT_EQ(length, std::strlen(text));
    return text;
}

TEST(NativeText, SaysWhatAnInstructionDoes)
{
    const auto align1 = CreateAlign1Encoder(Platform(FamD)), align16 = CreateAlign16Encoder(Platform(FamD));
    CNativeEncoder& a = *align1;
    a.SetOpcode(NativeOpcode::Add);
    a.SetExecSize(8u);
    // Quarters have 8 channels, so quarter 1 reads as channel8.
    a.SetQuarterControl(1);
    a.SetMaskControl(MaskControl::AllChannels);
    a.SetPredicateControl(PredicateControl::Normal);
    a.SetPredicateInverse(true);
    // Predicate and condition share this flag, which is why f0.1 appears twice in the text.
    a.SetFlagRegister(1);
    a.SetCondModifier(ConditionModifier::Greater);
    a.SetSaturate(true);
    a.SetDestination(File::General, 12, 0, Type::F32);
    a.SetSourceOperand(0, File::General, 4, 2, Type::F32);
    a.SetSrcNegate(0, true);
    // The bits 0x3fc00000 are 1.5 as a float.
    a.SetSourceImmediate(1, 0x3fc00000, ImmediateType::F32);
    EXPECT_EQ(TextOf(a, FamD),
              "(!f0.1) add.greater.f0.1.sat(8) r12.0<1>:f32, -r4.2<8;8,1>:f32, 1.5:f32 {no-mask, channel8}");

    // Otherwise the predicate, the saturation and the other settings would show up in the next
    // text.
    a.ResetToNop();
    a.SetOpcode(NativeOpcode::Move);
    a.SetExecSize(8u);
    a.SetDestinationIndirect(File::General, 3, -32, Type::U16);
    // Byte 4 is element 1 of a u32 register, hence accumulator1.1.
    a.SetSource0Arf(static_cast<uint32_t>(ArchitectureRegister::Accumulator) + 1, 4);
    EXPECT_EQ(TextOf(a, FamD), "move(8) r[address.3-32]<1>:u16, accumulator1.1<8;8,1>:u32");

    a.ResetToNop();
    a.SetOpcode(NativeOpcode::If);
    a.SetExecSize(16u);
    a.Instruction().word[3] = 32;
    a.SetUpdateTargetField(static_cast<uint32_t>(-48));
    a.SetBranchControl(true);
    EXPECT_EQ(TextOf(a, FamD), "if(16) jump=32, update=-48 {branch-control}");

    // This replaces the whole instruction, so nothing of the branch above remains.
    a.Instruction() = TwoBlockSend(a.TargetOf(DataPortKind::CompositeSurface), 0x84200000);
    EXPECT_EQ(TextOf(a, FamD),
              "split-send.composite-surface(8) r40.0<1>:u32, r20.0:u32, r30.0:u32, message "
              "0x84200000 (2 registers, returns 2), extended 0x0 (2 registers) {end-of-thread}");

    CNativeEncoder& v = *align16;
    v.ResetToNop3Src();
    v.SetOpcode(NativeOpcode::MultiplyAdd);
    v.SetExecSize(8u);
    v.SetDestination3Src(1, 0, Type::F32);
    // Bits 0 and 2 stand for x and z.
    v.SetWriteMask3Src(0b0101);
    v.SetSource3Src(0, 2, 0, Type::F32);
    v.SetSource3Src(1, 3, 1, Type::F32);
    v.SetSourceReplicate3Src(1, true);
    v.SetSource3Src(2, 4, 0, Type::F16);
    v.SetSourceAbs3Src(2, true);
    EXPECT_EQ(TextOf(v, FamD),
              "multiply-add(8) r1.0.xz:f32, r2.0.xyzw:f32, r3.1.xyzw(replicated):f32, |r4.0.xyzw|:f16");
}

TEST(NativeText, StaysWithinTheBuffer)
{
    const auto code = CreateAlign1Encoder(Platform(FamA));
    const auto decoder = CreateNativeDecoder(Platform(FamA));
    decoder->Decode(code->Instruction());
    char text[8] = "1234567";
    // Five bytes hold four characters and the terminator, and the bytes behind them must stay as
    // they were. The result is still the full length of 15.
    EXPECT_EQ(WriteInstructionText(*decoder, text, 5), std::string("no-operation(1)").size());
    EXPECT_STREQ(text, "no-o");
    EXPECT_EQ(text[5], '6');
    // Without a buffer the call only measures.
    EXPECT_EQ(WriteInstructionText(*decoder, nullptr, 0), std::string("no-operation(1)").size());
}

} // namespace
} // namespace OXA
