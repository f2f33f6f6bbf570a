#include "passes/regalloc/scratch_places.h"

#include "ir/program/translation_context.h"

#include <algorithm>

namespace OXA {

namespace {

constexpr uint32_t kNoRow = UINT32_MAX;
constexpr auto isFreeLater = [](const auto& a, const auto& b) { return a.last > b.last; };

} // namespace

uint32_t CScratchPlaces::Take(const SRegisterGroup& group, uint32_t places, ErrorCode& status)
{
    if (!ranges_ || places >= std::size(rows_))
        return areas_.AddSpill(places);
    SRows& rows = rows_[places];
    const int32_t start = ranges_->StartOf(group);
    SEnd end = EndOf(group);
    uint32_t row = TakeRow(rows, rows.forAll, nullptr, start);
    Heap* const ofWriter = row == kNoRow && end.writer ? rows.forWriters.Find(end.writer) : nullptr;
    if (ofWriter) {
        row = TakeRow(rows, *ofWriter, end.writer, start);
        if (row != kNoRow)
            end.last = std::max(end.last, rows.rows[row].end.last);
    }
    if (row == kNoRow) {
        row = rows.rows.Size();
        Merge(status, rows.rows.PushBack({end, areas_.AddSpill(places)}));
        if (!Ok(status))
            return 0;
    }
    rows.rows[row].end = end;
    Merge(status, Free(rows, row));
    return rows.rows[row].place;
}

// A row that is free from the position on. Those that were taken since they came to the heap are there once
// more.
uint32_t CScratchPlaces::TakeRow(const SRows& rows, Heap& heap, const CIRFunction* writer, int32_t start)
{
    while (!heap.Empty() && heap[0].last < start) {
        std::ranges::pop_heap(heap, isFreeLater);
        const SFree first = heap.PopBack();
        const SEnd& end = rows.rows[first.row].end;
        if (writer ? end.writer == writer && end.lastAtWriter == first.last : end.last == first.last)
            return first.row;
    }
    return kNoRow;
}

ErrorCode CScratchPlaces::Free(SRows& rows, uint32_t row)
{
    const SEnd& end = rows.rows[row].end;
    const auto add = [row](Heap& heap, int32_t last) {
        const ErrorCode status = heap.PushBack({last, row});
        if (Ok(status))
            std::ranges::push_heap(heap, isFreeLater);
        return status;
    };
    ErrorCode status = add(rows.forAll, end.last);
    if (end.writer && !rows.forWriters.Find(end.writer))
        Merge(status, rows.forWriters.Insert(end.writer, {}));
    if (end.writer && Ok(status))
        status = add(*rows.forWriters.Find(end.writer), end.lastAtWriter);
    return status;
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
