// Two edits of finished code that keep its size: sends of one batch move next to each other, and
// neighbours that write different parts of one register stop waiting for each other.
#pragma once

#include "native/decoder.h"

#include <span>

namespace OXA {

// Moves each send that is marked to stay with its successor down to the next send without the mark.
// A send stays where it is when something on its way needs its result, changes what it sends, or
// belongs to another block. The last instruction of a block has no such mark, nor has one in front of a
// branch that ends it. Block ends are the ascending indices of the last instructions.
void GatherBatchedSends(std::span<SNativeInstruction> code, std::span<const uint32_t> blockEnds,
                        CNativeDecoder& decoder);

// Sets the dependency control of adjacent instructions that write one general register in the same
// shape: the second one doesn't wait for the register, and the first one doesn't free it. So both belong
// to one block, or one might run without the other.
// Comes before GatherBatchedSends: the marks belong to the order in which code was emitted.
void MarkIndependentWrites(std::span<SNativeInstruction> code, std::span<const uint32_t> blockEnds,
                           const PLATFORM_STR& platform, CNativeDecoder& decoder);

} // namespace OXA
