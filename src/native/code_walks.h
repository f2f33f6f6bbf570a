// Walks over finished code that tell the hardware which results and payloads matter later.
#pragma once

#include "native/decoder.h"

#include <span>

namespace OXA {

bool EndsThread(const CNativeDecoder& instruction);

// A flag or address register that is written and never read again may still be on its way when the
// thread ends. Such writes switch threads, which waits for them.
void MarkPendingWritesBeforeEndOfThread(std::span<SNativeInstruction> code, CNativeDecoder& decoder);

// Marks every send whose whole payload later sends of the same target read again, unchanged, in the
// same block: whoever writes there next waits for these. Block ends are the ascending indices of each
// block's last instruction. Some products don't count the send that ends the thread.
void MarkSendPayloadReuse(std::span<SNativeInstruction> code, std::span<const uint32_t> blockEnds,
                          bool skipsThreadEnd, CNativeDecoder& decoder);

} // namespace OXA
