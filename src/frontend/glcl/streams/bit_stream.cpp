/*
 * Splits bit fields at byte boundaries, highest bit first; after a failure the writer adds nothing
 * more and the reader returns 0.
 */
#include "frontend/glcl/streams/bit_stream.h"

namespace OXA {

uint32_t CBitStreamWriter::Bits(uint32_t value, uint32_t count)
{
    for (uint32_t left = count; left != 0 && isGood_;) {
        const uint32_t taken = std::min(left, free_);
        left -= taken;
        free_ -= taken;
        // Puts the field's next highest bits right below those already pending: 5 in 3 bits makes
        // an empty byte 0xA0 and leaves 5 free.
        pending_ |= (value >> left & ((1u << taken) - 1)) << free_;
        if (free_ != 0)
            continue;
        sink_.Write(&pending_, 1);
        isGood_ = sink_.IsGood();
        pending_ = 0;
        free_ = 8;
    }
    return value;
}

bool CBitStreamWriter::Finish()
{
    if (free_ != 8)
        Bits(0, free_);
    return isGood_;
}

uint32_t CBitStreamReader::Bits(uint32_t, uint32_t count)
{
    // position_ never passes the end, so the difference can't wrap; a field that doesn't fit
    // consumes nothing.
    if (isGood_ && count > bytes_.size() * 8 - position_)
        Fail();
    if (!isGood_)
        return 0;
    uint64_t value = 0;
    for (uint32_t left = count; left != 0;) {
        const auto offset = static_cast<uint32_t>(position_ % 8);
        const uint32_t taken = std::min(left, 8 - offset);
        value = value << taken | (bytes_[position_ / 8] >> (8 - offset - taken) & ((1u << taken) - 1));
        position_ += taken;
        left -= taken;
    }
    return static_cast<uint32_t>(value);
}

} // namespace OXA
