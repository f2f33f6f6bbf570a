// Whole instructions against encodings worked out by hand from the field tables.
#include "native/encoder.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <functional>
#include <utility>
#include <vector>

namespace OXA {
namespace {

using TestTools::Platform;
using enum RenderCoreFamily;
using File = RegisterFile;
using Type = NativeType;

// One builder with the four words it must give for each family listed. A family that is not listed
// is not checked for that case.
struct Golden
{
    const char* name;
    AccessMode mode;
    std::function<void(CNativeEncoder&)> build;
    std::vector<std::pair<RenderCoreFamily, SNativeInstruction>> expected;
};

// Eight channels are stored as their logarithm, 3, at bit 21, which gives the 0x00600000 in many
// first words. Builders that reset the encoder do so before this call, so that the opcode set here
// stays.
void Start(CNativeEncoder& code, NativeOpcode opcode, uint32_t channels)
{
    code.SetOpcode(opcode);
    code.SetExecSize(channels);
}

const Golden kGoldens[] = {
    {"add of a register and an immediate",
     AccessMode::Align1,
     [](CNativeEncoder& code) {
         Start(code, NativeOpcode::Add, 8);
         // Register and byte form one number: 10 * 32 is 0x140, seen in the second word as 0x2140,
         // and the source's 4 * 32 is the 0x80 of the third. The immediate fills the last word, so
         // FamC and FamD keep its file and type at the top of the third, 0x3e8d in place of
         // 0x008d.
         code.SetDestination(File::General, 10, 0, Type::F32);
         code.SetSourceOperand(0, File::General, 4, 0, Type::F32);
         code.SetSourceImmediate(1, 0x3f800000, ImmediateType::F32);
     },
     {{FamA, {0x00600040, 0x21407fbd, 0x008d0080, 0x3f800000}},
      {FamB, {0x00600040, 0x21407fbd, 0x008d0080, 0x3f800000}},
      {FamC, {0x00600040, 0x21403ae8, 0x3e8d0080, 0x3f800000}},
      {FamD, {0x00600040, 0x21403ae8, 0x3e8d0080, 0x3f800000}}}},

    {"predicated saturating move to packed words of the second quarter, without mask",
     AccessMode::Align1,
     [](CNativeEncoder& code) {
         Start(code, NativeOpcode::Move, 8);
         code.SetQuarterControl(1);
         // FamA has this bit in the first word, as 0x200, while FamC has it in the second, as 0x4.
         code.SetMaskControl(MaskControl::AllChannels);
         code.SetPredicateControl(PredicateControl::Normal);
         code.SetPredicateInverse(true);
         // Flag 3 is the 0x06 at the top of FamA's third word, but the two lowest bits of FamC's
         // second word.
         code.SetFlagRegister(3);
         code.SetSaturate(true);
         // Elements count in units of the type: 6 * 32 + 6 * 2 is 204, or 0xcc. The source, with
         // 32-bit elements, gives 9 * 32 + 2 * 4, or 0x128.
         code.SetDestination(File::General, 6, 6, Type::U16);
         code.SetDstHorzStride(2);
         code.SetSourceOperand(0, File::General, 9, 2, Type::S32);
     },
     {{FamA, {0x80711201, 0x40cc00a9, 0x068d0128, 0}}, {FamC, {0x80711001, 0x40cc0a4f, 0x008d0128, 0}}}},

    {"vec4 move with a write mask, modifiers and a swizzle of the register's upper half",
     AccessMode::Align16,
     [](CNativeEncoder& code) {
         Start(code, NativeOpcode::Move, 8);
         code.SetDestination(File::General, 7, 0, Type::F32);
         code.SetDstWriteMask(0b0011);
         // Element 4 is byte 16, so the place is 3 * 32 + 16, or 0x70. Only the upper or lower
         // half can be named in this mode, which leaves the four bits below free for the swizzle.
         code.SetSourceOperandVec4(0, File::General, 3, 4, Type::F32);
         // The swizzle is split: its low half 0101 makes the 5 of 0x75, and its high half 1100 the
         // c of 0x006c. The last word shows the same split for the second source, which is not set
         // here: e and 4 are 0xe4, each channel in its own place.
         code.SetSrcSwizzle(0, 0b11'00'01'01);
         code.SetSrcAbsolute(0, true);
         code.SetSrcNegate(0, true);
     },
     {{FamA, {0x00600101, 0x20e303bd, 0x006c6075, 0x000e0004}},
      {FamC, {0x00600101, 0x20e33ae8, 0x006c6075, 0x000e0004}}}},

    {"multiply-add",
     AccessMode::Align16,
     [](CNativeEncoder& code) {
         code.ResetToNop3Src();
         Start(code, NativeOpcode::MultiplyAdd, 8);
         code.SetDestination3Src(20, 0, Type::F32);
         for (uint32_t source = 0; source < 3; ++source)
             code.SetSource3Src(source, source + 1, 0, Type::F32);
         // The negation of the last source is 0x200 in FamB's second word and 0x400 in FamD's.
         code.SetSourceNegate3Src(2, true);
     },
     {{FamB, {0x0060015b, 0x141e0200, 0x390011c8, 0x00c72004}},
      {FamD, {0x0060015b, 0x141e0400, 0x390011c8, 0x00c72004}}}},

    {"if with its second jump field",
     AccessMode::Align1,
     [](CNativeEncoder& code) {
         Start(code, NativeOpcode::If, 16);
         // The field takes the value as it is given. FamA keeps it in the upper half of the last
         // word, FamC in the whole third word.
         code.SetUpdateTargetField(6);
     },
     {{FamA, {0x00800022, 0, 0, 0x00060000}}, {FamC, {0x00800022, 0x00000600, 6, 0}}}},

    {"send to a data port",
     AccessMode::Align1,
     [](CNativeEncoder& code) {
         code.ResetToSend();
         Start(code, NativeOpcode::Send, 8);
         // The encoder is asked because the number depends on the family: it is 4 for FamA and
         // FamC but 9 for FamD, as the first words show.
         code.SetMessageTarget(code.TargetOf(DataPortKind::ReadPort));
         code.SetDestination(File::General, 12, 0, Type::U32);
         code.SetSourceOperand(0, File::General, 5, 0, Type::U32);
         code.SetSourceImmediate(1, 0x02180001, ImmediateType::U32);
         // Only FamD's words change with this. The digits are spread over the third word: d at bit
         // 0, c at bit 16, b at bit 21 and a at bit 27.
         code.SetExtendedDescriptor(0xabcd);
     },
     {{FamA, {0x04600031, 0x21800c21, 0x008d00a0, 0x02180001}},
      {FamC, {0x04600031, 0x21800208, 0x068d00a0, 0x02180001}},
      {FamD, {0x09600031, 0x21800208, 0x576c00ad, 0x02180001}}}},

    {"64-bit immediate",
     AccessMode::Align1,
     [](CNativeEncoder& code) {
         Start(code, NativeOpcode::Move, 4);
         code.SetDestination(File::General, 2, 0, Type::F64);
         // The low half goes to the third word and the high half to the fourth. The halves differ,
         // so swapping them would show.
         code.SetSourceImmediate64(0, 0x3ff0000000000001, ImmediateType::F64);
     },
     {{FamC, {0x00400001, 0x204056c8, 0x00000001, 0x3ff00000}}}},

    {"destination and source through the address register",
     AccessMode::Align1,
     [](CNativeEncoder& code) {
         Start(code, NativeOpcode::Move, 8);
         // FamA has ten bits for the offset, and -32 is 0x3e0 there. FamC gives one of them to a
         // wider address element, leaving 0x1e0, and puts the sign at 0x8000 in the lower half of
         // the word.
         code.SetDestinationIndirect(File::General, 2, -32, Type::U32);
         code.SetSourceIndirect(0, File::General, 1, 64, Type::U32);
     },
     {{FamA, {0x00600001, 0xabe00021, 0x008d8440, 0}}, {FamC, {0x00600001, 0xa5e08208, 0x008d8240, 0}}}},
};

TEST(NativeEncoder, EncodesWholeInstructions)
{
    for (const Golden& golden : kGoldens) {
        for (const auto& [family, expected] : golden.expected) {
            SCOPED_TRACE(testing::Message() << golden.name << ", family " << static_cast<int>(family));
            // Some builders do not reset, so they need an encoder that has held no other
            // instruction.
            const auto code = golden.mode == AccessMode::Align1 ? CreateAlign1Encoder(Platform(family))
                                                                : CreateAlign16Encoder(Platform(family));
            golden.build(*code);
            for (int i = 0; i < 4; ++i)
                EXPECT_EQ(code->Instruction().word[i], expected.word[i])
                    << "word " << i << ": " << std::hex << code->Instruction().word[i];
        }
    }
}

// Both factories give a null result for a family they cannot encode, including a number outside
// those the tests use.
TEST(NativeEncoder, ExistsForEveryGenerationWithNativeCode)
{
    EXPECT_TRUE(CreateAlign1Encoder(Platform(FamA)));
    EXPECT_TRUE(CreateAlign16Encoder(Platform(FamD)));
    EXPECT_FALSE(CreateAlign1Encoder(Platform(Next)));
    EXPECT_FALSE(CreateAlign16Encoder(Platform(static_cast<RenderCoreFamily>(8))));
}

} // namespace
} // namespace OXA
