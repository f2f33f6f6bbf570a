/*
 * Remembers what earlier message payloads left in their places, so that a later payload can go
 * where its contents already lie. Note records a placed payload, Want lists what another one
 * needs, and Rate compares the two for FindFilled and KeepForNext. Rate reads whatever Want last
 * wrote to wanted_, so Want must run first for the same group.
 */
#include "passes/regalloc/scan/payload_places.h"

#include <algorithm>
#include <functional>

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
    // Without an original, or with one in the payload's own class, there is no move to spare.
    if (!copy || copy->original == CLiveRanges::kNone || ranges_.classes.Same(copy->original, reg))
        return {};
    return {filling.value, ranges_.classes.Find(copy->original)};
}

void CPayloadPlaces::Note(const SRegisterGroup& group, uint32_t start)
{
    for (uint32_t i = 0; i < group.count; ++i)
        left_[start + i] = ContentOf(group.first + i);
    // A payload at the same start replaces the older entry; otherwise slots are reused in turn.
    // Unused entries have count 0, so Rate finds no moves in them.
    auto earlier = std::ranges::find(payloads_, start, &SEarlier::start);
    if (earlier == payloads_.end())
        earlier = payloads_.begin() + ++count_ % payloads_.size();
    *earlier = {group.first, start, group.count};
}

// Notes what a message moves to its payload. Returns how many registers that fills.
uint32_t CPayloadPlaces::Want(const SRegisterGroup& group)
{
    uint32_t filled = 0;
    for (uint32_t i = 0; i < group.count; ++i) {
        wanted_[i] = ContentOf(group.first + i);
        filled += wanted_[i] != SContent{};
    }
    return filled;
}

CPayloadPlaces::SRating CPayloadPlaces::Rate(const SRegisterGroup& group, const SEarlier& earlier,
                                             int32_t position, bool mayWait) const
{
    constexpr int32_t kReadingTime = 36; // in positions, two for each instruction
    const SContent* const left = left_.begin() + earlier.start;
    const SContent* const wanted = wanted_.begin();
    uint32_t moves = 0;
    int32_t sent = position - kReadingTime;
    for (uint32_t i = 0, count = std::min(group.count, earlier.count); i < count; ++i) {
        const uint32_t last = earlier.first + i;
        // Two empty contents compare equal but say nothing about the values, so they don't count
        // as a spared move.
        if (left[i] != wanted[i] || wanted[i] == SContent{} || !file_.Holds(earlier.start + i, last) ||
            ranges_.LastOf(last) >= position)
            continue;
        ++moves;
        sent = std::max(sent, ranges_.LastOf(last));
    }
    // If the latest read of a matching register is 20 positions back, 8 spared moves make the
    // place ready (20 + 16 = 36), but 7 don't.
    return {moves, !mayWait || position - sent + 2 * static_cast<int32_t>(moves) >= kReadingTime};
}

uint32_t CPayloadPlaces::FindFilled(const SRegisterGroup& group, uint32_t limit, int32_t position,
                                    bool mayWait)
{
    const SRating perfect{Want(group), true};
    uint32_t found = limit;
    SRating best;
    for (const SEarlier& earlier : payloads_) {
        if (best == perfect)
            break;
        const uint32_t start = earlier.start;
        if (start + group.count > limit || !MayStartAt(group, start))
            continue;
        // Moves compare before readiness: an unready place that spares 5 moves displaces a ready
        // one that spares 3, and the result is then the limit.
        if (const SRating rating = Rate(group, earlier, position, mayWait);
            rating > best && file_.IsFree(group, start)) {
            best = rating;
            found = start;
        }
    }
    return best.isReady ? found : limit;
}

int32_t CPayloadPlaces::LastOf(const SRegisterGroup& group) const
{
    int32_t last = COccupiedPlaces::kNowhere;
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        last = std::max(last, ranges_.LastOf(reg));
    return last;
}

void CPayloadPlaces::KeepForNext(const SRegisterGroup& group, uint32_t start, bool mayWait)
{
    kept_ = {};
    const int32_t last = LastOf(group);
    // The search needs payloads sorted by falling end; the entry before the bound is the nearest
    // later message. With ends -2, -10, -20 and last -15, that is -10.
    const auto behind =
        std::ranges::lower_bound(ranges_.payloads, last + 1, std::greater(), &CLiveRanges::SPayload::end);
    if (behind == ranges_.payloads.begin())
        return;
    const SRegisterGroup& next = ranges_.Group(ranges_.GroupOf(behind[-1].first));
    const int32_t position = ranges_.StartOf(next);
    if (position <= last || next.count > wanted_.Size() || Want(next) == 0)
        return;
    const SRating rating = Rate(next, {group.first, start, group.count}, position, mayWait);
    if (rating.isReady)
        kept_ = {next.first, start, next.count, position, rating.moves};
}

void CPayloadPlaces::KeepBeginning(const SRegisterGroup& group, uint32_t start)
{
    Want(group);
    const SContent* const wanted = wanted_.begin();
    // Stops at the first empty content: A, B, empty, C keeps two places. If the first is empty,
    // moves is 0 and SparedBy spares nothing.
    const uint32_t count =
        static_cast<uint32_t>(std::find(wanted, wanted + group.count, SContent{}) - wanted);
    kept_ = {group.first, start, count, LastOf(group), count};
}

} // namespace OXA
