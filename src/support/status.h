// The result of every fallible operation.
#pragma once

#include <cstdint>

namespace OXA {

// A bit word, because clients and the compiler's own layers test single bits of it: bit 0 set
// means success, whatever the other bits say. Test with Ok, never by comparing.
enum class [[nodiscard]] ErrorCode : uint32_t
{
    Success = 1,
    Failure = 2, // unsupported input, or a step that failed
    OutOfMemory = 4,
    Busy = 8, // the shader object is being compiled by another thread
};

constexpr bool Ok(ErrorCode status) { return (static_cast<uint32_t>(status) & 1) != 0; }

// The status after a failure: keeps what earlier failures said and is no success any more.
constexpr ErrorCode Fail(ErrorCode status, ErrorCode reason)
{
    return static_cast<ErrorCode>((static_cast<uint32_t>(status) & ~1u) | static_cast<uint32_t>(reason));
}

// The first failure of a sequence sticks, so that a sequence tests once, at its end.
constexpr void Merge(ErrorCode& sequence, ErrorCode step)
{
    if (Ok(sequence) && !Ok(step))
        sequence = step;
}

// For steps that answer with a pointer or a flag instead of a status.
constexpr ErrorCode SuccessIf(bool done, ErrorCode otherwise) { return done ? ErrorCode::Success : otherwise; }

} // namespace OXA
