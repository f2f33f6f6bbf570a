// What cached pixel kernels ask the samplers for, see copyCachedPixelShader. Messages with two blocks occur
// in no kernel that the compiler makes today.
#include "frontend/d3d9/sampler_patches.h"
#include "frontend/direct3d9_client.h"
#include "native/code.h"
#include "shared/native_text.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {

using enum RenderCoreFamily;

// Of sampler 3. Channels: 1 for eight, 2 for sixteen.
constexpr uint32_t Descriptor(uint32_t message, uint32_t channels, uint32_t registers)
{
    // Four colour channels come back, each in one register for eight pixels and in two for
    // sixteen, so the answer takes 4 or 8 registers. Sampler 3 is also the entry that Patched sets
    // in its modes.
    return registers << 25 | 4 * channels << 20 | channels << 17 | message << 12 | 3 << 8 | 7;
}

// Takes the code by value, since the patch writes into the instructions in place and one kernel is
// tried with several modes. Just the first instruction is turned into text, so that is what a
// comparison sees.
std::string Patched(Code code, uint32_t mode)
{
    uint32_t modes[16];
    // Under mode 1 a comparing message keeps its form. If the patch looked at another sampler's
    // entry, the message would stay unchanged and modes 0 and 2 would fail.
    std::ranges::fill(modes, 1u);
    modes[3] = mode;
    const std::span<SNativeInstruction> kernel = code.instructions;
    const std::span bytes(reinterpret_cast<uint8_t*>(kernel.data()), kernel.size_bytes());
    EXPECT_TRUE(Tokens::PatchSamplerMessages(bytes, modes, code.platform));
    code.decoder->Decode(kernel[0]);
    char text[256];
    WriteInstructionText(*code.decoder, text, sizeof text);
    return text;
}

// Mode 0 turns message 3 into 0 and mode 2 turns it into 8, both without the reference. For
// sixteen pixels that is two registers: a payload of 5 at register 10 becomes one of 3 at 12.
TEST(Direct3D9Patches, DropTheReferenceInFront)
{
    for (const RenderCoreFamily family : {FamB, FamC, FamD}) {
        const auto sample = [&](uint32_t message, uint32_t channels, uint32_t payload, uint32_t registers) {
            Code code(family);
            code.Send(MessageTarget::Sampler, 40, payload, Descriptor(message, channels, registers));
            return code;
        };
        const Code compares = sample(3, 2, 10, 5);
        EXPECT_EQ(Patched(compares, 0), Patched(sample(0, 2, 12, 3), 1));
        EXPECT_EQ(Patched(compares, 1), Patched(sample(3, 2, 10, 5), 1));
        EXPECT_EQ(Patched(compares, 2), Patched(sample(8, 2, 12, 3), 1));
        // Two values of two registers each go here: 10 + 4 is 14, and 7 - 4 leaves 3.
        for (const uint32_t atLevel : {5, 6}) // or with a bias, which stands in front, too
            EXPECT_EQ(Patched(sample(atLevel, 2, 10, 7), 2), Patched(sample(8, 2, 14, 3), 1));
    }
}

// The first block then is empty.
TEST(Direct3D9Patches, JoinMessagesOfTwoBlocks)
{
    for (const bool isChecked : {false, true}) {
        Code split(FamD), joined(FamD);
        // The single register of the first block is the reference for eight pixels. Without it,
        // the second block is the whole payload, which an ordinary send of two registers from 30
        // on can express.
        split.instructions = {TwoBlockSend(MessageTarget::Sampler, Descriptor(3, 1, 1))};
        if (isChecked)
            NativeFields::kOpcode.Write(split.instructions[0],
                                        static_cast<uint32_t>(NativeOpcode::SplitSendChecked));
        joined.Send(MessageTarget::Sampler, 40, 30, Descriptor(0, 1, 2), [&](CNativeEncoder& code) {
            if (isChecked)
                code.SetOpcode(NativeOpcode::SendChecked);
        });
        EXPECT_EQ(Patched(split, 0), Patched(joined, 1));
    }
}

// Messages at one place have the same payload. A copy may leave a part of the later one out.
TEST(Direct3D9Patches, MessagesOfCachedKernelsStandForThemselves)
{
    Direct3D9Client client(FamD);
    client.level = OPTIMIZER_LEVEL::None;
    std::string text = "ps_3_0; dcl_texcoord v0; ", samples = "mov r0, v0";
    for (uint32_t i = 0; i < 8; ++i) {
        const std::string sampler = "s" + std::to_string(i);
        text += "dcl_2d " + sampler + "; ";
        // All eight lookups have the same coordinates, so their payloads can be shared between
        // messages to different samplers.
        samples += "; texld r1, v0, " + sampler + "; add r0, r0, r1";
        client.pixelState.compares[i] = 1;
    }
    text += samples + "; mov oC0, r0";
    for (const bool isCached : {false, true}) {
        client.pixelState.isCached = isCached;
        ASSERT_TRUE(client.Compile(text));
        const SCompilerOutputPixelKernels& code = client.PixelRecord().code;
        uint32_t sends = 0, marked = 0; // whose payload a later one reads again
        // A compacted instruction takes half the size, so the step depends on what was just read.
        // Each pass copies a full instruction, and the condition keeps that copy within the
        // kernel.
        for (uint32_t at = 0; at + sizeof(SNativeInstruction) <= code.kernelBytes[0];) {
            SNativeInstruction instruction;
            std::memcpy(&instruction, static_cast<const uint8_t*>(code.kernels[0]) + at, sizeof instruction);
            const bool isCompacted = NativeFields::kCompacted.Read(instruction);
            const auto opcode = static_cast<NativeOpcode>(NativeFields::kOpcode.Read(instruction));
            at += isCompacted ? sizeof instruction / 2 : sizeof instruction;
            if (isCompacted || !IsSend(opcode))
                continue;
            ++sends;
            marked += NativeFields::kAccumulatorWrite.Read(instruction);
        }
        // At least one for each sampler; other messages of the kernel count, too.
        EXPECT_GE(sends, 8u);
        // The kernel that isn't cached must have marks, or their absence in the cached one would
        // prove nothing.
        EXPECT_EQ(marked == 0, isCached);
    }
}

} // namespace
} // namespace OXA::TestTools
