#include "native/emitter.h"

#include "support/chunk_buffer.h"

#include <cstring>

namespace OXA {

CNativeCodeEmitter::CNativeCodeEmitter(const PLATFORM_STR& platform, const SHardwareFlags& hardware,
                                       const SExecutionLimits& limits)
    : platform_(platform), hardware_(hardware), limits_(limits), descriptors_(GenerationOf(platform)),
      archRegisters_(GenerationOf(platform))
{
}

ErrorCode CNativeCodeEmitter::Initialize()
{
    decoder_ = CreateNativeDecoder(platform_);
    encoders_[static_cast<size_t>(AccessMode::Align1)] = CreateAlign1Encoder(platform_);
    encoders_[static_cast<size_t>(AccessMode::Align16)] = CreateAlign16Encoder(platform_);
    return SuccessIf(decoder_ && encoders_[0] && encoders_[1], ErrorCode::OutOfMemory);
}

ErrorCode CNativeCodeEmitter::AppendNativeInstruction(SNativeInstruction& instruction)
{
    if (!code_)
        return ErrorCode::Failure;
    void* place = code_->Allocate(sizeof instruction);
    if (!place)
        return ErrorCode::OutOfMemory;
    std::memcpy(place, &instruction, sizeof instruction);
    return ErrorCode::Success;
}

} // namespace OXA
