/*
 * Rewrites sampler messages in a kernel's machine code, in place, so that samples which compare
 * with a reference become plain ones or gathers. PatchSamplerMessages walks the instructions and
 * finds the mode of the sampler that a message names, and Replacement picks the new message, if
 * there is one. DropParameter then takes what the new message lacks from the front of the payload.
 * Instructions keep their size, so nothing behind them moves.
 */
#include "frontend/d3d9/sampler_patches.h"

#include "native/decoder.h"
#include "native/message_codes.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace OXA::Tokens {
namespace {

// Of a message's descriptor.
constexpr NativeField kSampler{3, 8, 4}, kMessage{3, 12, 5}, kLanes{3, 17, 2};

constexpr uint32_t kPlain = 0, kGather = 2; // modes

// Without a value the message stays as it is: it doesn't compare, or its mode is neither 0 nor 2.
// Mode 0 keeps a bias or level, mode 2 turns all three rows into Gather.
std::optional<SamplerMessage> Replacement(SamplerMessage message, uint32_t mode)
{
    using enum SamplerMessage;
    constexpr struct
    {
        SamplerMessage comparing, plain;
    } kRows[] = {{SampleCompare, Sample}, {SampleCompareBias, SampleBias}, {SampleCompareLod, SampleLod}};
    for (const auto& row : kRows)
        if (row.comparing == message)
            return mode == kPlain    ? std::optional(row.plain)
                   : mode == kGather ? std::optional(Gather)
                                     : std::nullopt;
    return {};
}

// A message of two blocks whose first one held nothing but the reference becomes one of a single block.
SNativeInstruction JoinBlocks(const SNativeInstruction& from, uint32_t message)
{
    using namespace NativeFields;
    constexpr uint32_t kKept = 0x1FF003EF, kPlainDestination = 0x20000200, kPlainSources = 0x068D0000;
    SNativeInstruction to = from;
    const auto opcode = static_cast<NativeOpcode>(kOpcode.Read(from));
    kOpcode.Write(to, static_cast<uint32_t>(opcode == NativeOpcode::SplitSend ? NativeOpcode::Send
                                                                              : NativeOpcode::SendChecked));
    to.word[1] = (from.word[1] & kKept) | kPlainDestination;
    to.word[2] = kPlainSources;
    // Read from `from`, since two words of `to` are replaced by now.
    kSourceRegister.Write(to, kSplitSource1Register.Read(from));
    kMessage.Write(to, message);
    kMessageLength.Write(to, kSplitExtendedLength.Read(from));
    return to;
}

// What stands in front of the coordinates, as the reference does: the message begins behind it. A header
// would stand there before it, but no product has these messages bring one
// (Workaround::PackedSampleNeedsHeader).
void DropParameter(SNativeInstruction& instruction, SamplerMessage message)
{
    using namespace NativeFields;
    const auto opcode = static_cast<NativeOpcode>(kOpcode.Read(instruction));
    // One parameter takes `lanes` registers: with 2, a payload of 8 from register 10 on becomes
    // one of 6 from register 12 on.
    const uint32_t lanes = kLanes.Read(instruction), length = kMessageLength.Read(instruction) - lanes;
    const auto code = static_cast<uint32_t>(message);
    if (length == 0 && IsSplitSend(opcode)) {
        instruction = JoinBlocks(instruction, code);
        return;
    }
    kSourceRegister.Write(instruction, kSourceRegister.Read(instruction) + lanes);
    kMessage.Write(instruction, code);
    kMessageLength.Write(instruction, length);
}

} // namespace

bool PatchSamplerMessages(std::span<uint8_t> kernel, const uint32_t* samplerModes,
                          const PLATFORM_STR& platform)
{
    constexpr size_t kCompactedBytes = 8;
    const RefPtr<CNativeDecoder> decoder = CreateNativeDecoder(platform);
    if (!decoder)
        return false;
    for (size_t at = 0; at + kCompactedBytes <= kernel.size();) {
        SNativeInstruction instruction = {};
        // A compacted instruction at the end may have fewer bytes behind it than a full one; the
        // rest of the copy stays zero, and the same count is written back.
        const size_t bytes = std::min(sizeof instruction, kernel.size() - at);
        std::memcpy(&instruction, &kernel[at], bytes);
        if (NativeFields::kCompacted.Read(instruction)) { // no sampler's descriptor is that short
            at += kCompactedBytes;
            continue;
        }
        decoder->Decode(instruction);
        if (decoder->IsAnySend() && decoder->GetSendTarget() == MessageTarget::Sampler &&
            !decoder->IsDescriptorInRegister()) {
            // The field has four bits, so the caller's array needs 16 entries.
            const uint32_t mode = samplerModes[kSampler.Read(instruction)];
            const auto message = static_cast<SamplerMessage>(kMessage.Read(instruction));
            if (const std::optional<SamplerMessage> other = Replacement(message, mode)) {
                DropParameter(instruction, *other);
                // The first call may have joined the blocks. The opcode is a single send then, and
                // this call only moves on within the block that is left.
                if (*other == SamplerMessage::Gather && message != SamplerMessage::SampleCompare)
                    DropParameter(instruction, *other); // the bias or the level
                std::memcpy(&kernel[at], &instruction, bytes);
            }
        }
        at += sizeof instruction;
    }
    return true;
}

} // namespace OXA::Tokens
