// Shorter kernels: what has an 8-byte form takes it, and everything behind moves up.
#include "compiler/native/compaction.h"

#include "native/code_buffer.h"

#include <algorithm>
#include <cstring>

namespace OXA {

ErrorCode CNativeCode::Compact(const PLATFORM_STR& platform, const SExecutionLimits& limits)
{
    const std::span<const SNativeInstruction> code = Instructions();
    // Kernels that branch by a distance in a register keep the form in which it was counted.
    const bool loadsDistances = std::ranges::any_of(Jumps(), [&](const Jump& jump) {
        return static_cast<NativeOpcode>(NativeFields::kOpcode.Read(code[jump.instruction])) ==
               NativeOpcode::Move;
    });
    if (code.empty() || loadsDistances)
        return ErrorCode::Success;

    const CInstructionCompactor compactor(platform);
    if (!Ok(positions_.Resize(Count() + 1)))
        return ErrorCode::OutOfMemory;
    uint32_t end = 0;
    for (uint32_t i = 0; i < code.size(); ++i) {
        positions_[i] = end;
        end += compactor.Compact(code[i]) ? kCompactedBytes : sizeof(SNativeInstruction);
    }
    positions_.Back() = end;

    // Distances only become smaller, so that what was short enough for them still is.
    ErrorCode status = WriteDistances(GenerationOf(platform), limits);
    if (!Ok(status))
        return status;
    auto* const start = static_cast<std::byte*>(bytes_.Flatten());
    for (uint32_t i = 0; i < code.size(); ++i) {
        SNativeInstruction instruction = code[i]; // what moves up may lie over it
        const uint32_t bytes = positions_[i + 1] - positions_[i];
        if (bytes == kCompactedBytes) {
            const std::optional<SNativeInstruction> compacted = compactor.Compact(instruction);
            Merge(status, SuccessIf(compacted.has_value(), ErrorCode::Failure));
            instruction = compacted.value_or(instruction);
        }
        std::memcpy(start + positions_[i], &instruction, bytes);
    }
    bytes_.Truncate(end);
    constexpr uint32_t kLongBytes = sizeof(SNativeInstruction);
    const auto moved = [&](uint32_t position) { return positions_[position / kLongBytes]; };
    subroutines.Relocate(moved, moved);
    return status;
}

} // namespace OXA
