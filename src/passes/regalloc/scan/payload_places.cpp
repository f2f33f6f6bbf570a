#include "passes/regalloc/scan/payload_places.h"

#include <algorithm>

namespace OXA {

ErrorCode CPayloadPlaces::Resize(uint32_t places)
{
    const ErrorCode status = left_.Resize(places);
    return Ok(status) ? wanted_.Resize(places) : status;
}

// Empty for values that are computed in the payload itself.
CPayloadPlaces::SContent CPayloadPlaces::ContentOf(uint32_t reg) const
{
    const CLiveRanges::SFilling& filling = ranges_.fillings[reg];
    if (!filling.isCopy)
        return {filling.value};
    const CLiveRanges::Segment* const copy = ranges_.FirstSegment(reg);
    if (!copy || copy->original == CLiveRanges::kNone || ranges_.classes.Same(copy->original, reg))
        return {};
    return {filling.value, ranges_.classes.Find(copy->original)};
}

void CPayloadPlaces::Note(const SRegisterGroup& group, uint32_t start)
{
    for (uint32_t i = 0; i < group.count; ++i)
        left_[start + i] = ContentOf(group.first + i);
    payloads_[++count_ % payloads_.size()] = {group.first, start, group.count};
}

CPayloadPlaces::SRating CPayloadPlaces::Rate(const SRegisterGroup& group, const SPayload& earlier,
                                             int32_t position, bool mayWait) const
{
    constexpr int32_t kReadingTime = 36; // in positions, two for each instruction
    const SContent* const left = left_.begin() + earlier.start;
    const SContent* const wanted = wanted_.begin();
    uint32_t moves = 0;
    int32_t sent = position - kReadingTime;
    for (uint32_t i = 0, count = std::min(group.count, earlier.count); i < count; ++i) {
        const uint32_t last = earlier.first + i;
        if (left[i] != wanted[i] || wanted[i] == SContent{} || !file_.Holds(earlier.start + i, last) ||
            ranges_.LastOf(last) >= position)
            continue;
        ++moves;
        sent = std::max(sent, ranges_.LastOf(last));
    }
    return {moves, !mayWait || position - sent + 2 * static_cast<int32_t>(moves) >= kReadingTime};
}

uint32_t CPayloadPlaces::FindFilled(const SRegisterGroup& group, uint32_t limit, int32_t position,
                                    bool mayWait)
{
    bool isFilled = false;
    for (uint32_t i = 0; i < group.count; ++i) {
        wanted_[i] = ContentOf(group.first + i);
        isFilled |= wanted_[i] != SContent{};
    }
    if (!isFilled)
        return limit;
    uint32_t found = limit;
    SRating best;
    for (const SPayload& earlier : payloads_) {
        const uint32_t start = earlier.start;
        if (start + group.count > limit || !MayStartAt(group, start))
            continue;
        if (const SRating rating = Rate(group, earlier, position, mayWait);
            rating > best && file_.IsFree(group, start)) {
            best = rating;
            found = start;
        }
    }
    return best.isReady ? found : limit;
}

} // namespace OXA
