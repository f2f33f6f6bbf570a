#include "native/kernel_join.h"

#include "native/arch_register_map.h"
#include "native/encoder.h"
#include "support/chunk_buffer.h"

#include <cstring>

namespace OXA {
namespace {

// Adds to the instruction pointer, and keeps the sum there or drops it.
SNativeInstruction AddToInstructionPointer(CNativeEncoder& encoder, const PLATFORM_STR& platform,
                                           ArchitectureRegister result)
{
    constexpr uint32_t kPlaceholder = 0xAABBCCDD;
    const CArchRegisterMap registers(GenerationOf(platform));
    const uint32_t pointer = registers.GetRegisterNumber(ArchitectureRegister::InstructionPointer);
    encoder.ResetToNop();
    encoder.SetOpcode(NativeOpcode::Add);
    encoder.SetExecSize(1);
    encoder.SetMaskControl(MaskControl::AllChannels);
    encoder.SetFlagRegister(0);
    encoder.SetPredicateControl(PredicateControl::Normal);
    encoder.SetDestination(RegisterFile::Architecture, registers.GetRegisterNumber(result), 0,
                           NativeType::U32);
    encoder.SetSourceOperand(0, RegisterFile::Architecture, pointer, 0, NativeType::U32);
    encoder.SetSourceImmediate(1, kPlaceholder, ImmediateType::U32);
    return encoder.Instruction();
}

} // namespace

SNativeInstruction MakeKernelSwitch(CNativeEncoder& align1, const PLATFORM_STR& platform)
{
    // No operation can write that one.
    return AddToInstructionPointer(align1, platform, ArchitectureRegister::TimeCounter);
}

ErrorCode JoinKernels(CChunkBuffer& first, CChunkBuffer& second, const PLATFORM_STR& platform)
{
    constexpr uint32_t kSmallestInstruction = 8;
    const uint32_t firstBytes = first.Size();
    const uint32_t secondBytes = second.Size();
    if (secondBytes == 0)
        return ErrorCode::Success;
    const RefPtr<CNativeEncoder> encoder = CreateAlign1Encoder(platform);
    const void* const appended = second.Flatten();
    void* const place = encoder && appended ? first.Allocate(secondBytes) : nullptr;
    if (!place)
        return ErrorCode::OutOfMemory;
    std::memcpy(place, appended, secondBytes);
    auto* const code = static_cast<uint8_t*>(first.Flatten());
    if (!code)
        return ErrorCode::OutOfMemory;

    // Later steps may have marked the instruction in its first word, which both share.
    constexpr uint32_t kOperands = 3;
    const SNativeInstruction placeholder = MakeKernelSwitch(*encoder, platform);
    SNativeInstruction jump =
        AddToInstructionPointer(*encoder, platform, ArchitectureRegister::InstructionPointer);
    for (uint32_t at = 0; at + sizeof placeholder <= firstBytes; at += kSmallestInstruction) {
        uint8_t* const operands = code + at + sizeof(uint32_t);
        if (std::memcmp(operands, placeholder.word + 1, kOperands * sizeof(uint32_t)) != 0)
            continue;
        jump.word[3] = firstBytes - at;
        std::memcpy(operands, jump.word + 1, kOperands * sizeof(uint32_t));
    }
    return ErrorCode::Success;
}

} // namespace OXA
