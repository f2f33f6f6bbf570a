#include "passes/regalloc/scratch_places.h"

#include "ir/program/translation_context.h"

#include <algorithm>

namespace OXA {

uint32_t CScratchPlaces::Take(const SRegisterGroup& group, uint32_t places, ErrorCode& status)
{
    if (!ranges_ || places >= std::size(rows_))
        return areas_.AddSpill(places);
    constexpr auto endsLater = [](const SRow& a, const SRow& b) { return a.end.last > b.end.last; };
    const int32_t start = ranges_->StartOf(group);
    const SEnd end = EndOf(group);
    Array<SRow>& rows = rows_[places];
    if (!rows.Empty() && rows[0].end.last < start) {
        std::ranges::pop_heap(rows, endsLater);
        rows.Back().end = end;
        const uint32_t place = rows.Back().place;
        std::ranges::push_heap(rows, endsLater);
        return place;
    }
    const auto shared = std::ranges::find_if(rows, [&](const SRow& row) {
        return end.writer && row.end.writer == end.writer && row.end.lastAtWriter < start;
    });
    if (shared != rows.end()) {
        const uint32_t place = shared->place;
        shared->end.lastAtWriter = end.lastAtWriter;
        shared->end.last = std::max(shared->end.last, end.last);
        std::ranges::make_heap(rows, endsLater);
        return place;
    }
    const uint32_t place = areas_.AddSpill(places);
    Merge(status, rows.PushBack({end, place}));
    if (Ok(status))
        std::ranges::push_heap(rows, endsLater);
    return place;
}

CScratchPlaces::SEnd CScratchPlaces::EndOf(const SRegisterGroup& group) const
{
    constexpr int32_t kNowhere = std::numeric_limits<int32_t>::min();
    SEnd end{kNowhere, WriterOf(group), kNowhere};
    for (uint32_t reg = group.first; reg < group.End(); ++reg) {
        end.last = std::max(end.last, ranges_->LastOf(reg));
        if (end.writer)
            ranges_->FindPart(reg, [&](const CLiveRanges::Segment& part) {
                end.lastAtWriter = std::max(end.lastAtWriter, ranges_->LastIn(*end.writer, part));
                return false;
            });
    }
    return end;
}

// The function that writes all of the group's values; null where there are several, or only one in all.
const CIRFunction* CScratchPlaces::WriterOf(const SRegisterGroup& group) const
{
    const CIRFunction* writer = nullptr;
    bool hasSeveral = ranges_->code.Empty();
    for (uint32_t reg = group.first; reg < group.End() && !hasSeveral; ++reg)
        ranges_->FindPart(reg, [&](const CLiveRanges::Segment& part) {
            if (!part.isWritten)
                return false;
            const CIRFunction* const other = ranges_->FunctionAt(part.first);
            hasSeveral = writer && writer != other;
            writer = other;
            return hasSeveral;
        });
    return hasSeveral ? nullptr : writer;
}

} // namespace OXA
