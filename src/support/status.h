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

} // namespace OXA
