#include "native/kernel_padding.h"

#include "support/chunk_buffer.h"

namespace OXA {

ErrorCode AppendCodePadding(CChunkBuffer& code)
{
    constexpr uint32_t kPaddingBytes = 512;
    if (code.Size() == 0)
        return ErrorCode::Failure;
    return SuccessIf(code.Allocate(kPaddingBytes) && code.Flatten(), ErrorCode::OutOfMemory);
}

} // namespace OXA
