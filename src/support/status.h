// How statuses combine within the library.
#pragma once

#include "error_code.h"

namespace OXA {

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
constexpr ErrorCode SuccessIf(bool done, ErrorCode otherwise)
{
    return done ? ErrorCode::Success : otherwise;
}

// What can't be compiled, at least this way. To see who says so, let a debugger stop here:
// `break OXA::Refused`. Those who only hand a failure on return ErrorCode::Failure.
#ifdef NDEBUG
constexpr ErrorCode Refused() { return ErrorCode::Failure; }
#else
ErrorCode Refused();
#endif
constexpr ErrorCode AcceptIf(bool isAccepted) { return isAccepted ? ErrorCode::Success : Refused(); }

} // namespace OXA
