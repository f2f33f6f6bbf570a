#include "native/instruction_map.h"

#include <algorithm>
#include <cstring>

namespace OXA {

namespace {

constexpr uint32_t MapsOf(SHADER_TYPE stage)
{
    switch (stage) {
    case SHADER_TYPE::Geometry:
        return 2;
    case SHADER_TYPE::Pixel:
    case SHADER_TYPE::Compute:
        return 3;
    default:
        return 1;
    }
}

} // namespace

ErrorCode CInstructionMapRecorder::Record(uint32_t count, uint32_t source)
{
    const uint32_t first = running_.Size();
    const ErrorCode status = running_.Resize(first + count);
    if (Ok(status))
        std::fill(running_.begin() + first, running_.end(), source);
    return status;
}

ErrorCode CInstructionMapRecorder::RemapToLayout(std::span<const CodeRun> runs)
{
    Array<uint32_t> remapped;
    for (const CodeRun& run : runs)
        for (uint32_t i = 0; i < run.count; ++i) {
            const bool isOld = run.first < running_.Size() && i < running_.Size() - run.first;
            if (!Ok(remapped.PushBack(isOld ? running_[run.first + i] : kUnknown)))
                return ErrorCode::OutOfMemory;
        }
    running_.Swap(remapped);
    return ErrorCode::Success;
}

ErrorCode CInstructionMapRecorder::InsertBefore(std::span<const uint32_t> places, uint32_t oldCount)
{
    Array<CodeRun> runs;
    ErrorCode status = ErrorCode::Success;
    uint32_t from = 0;
    for (const uint32_t place : places) {
        Merge(status, runs.PushBack({from, place - from}));
        Merge(status, runs.PushBack({kUnknown, 1}));
        from = place;
    }
    Merge(status, runs.PushBack({from, oldCount - from}));
    return Ok(status) ? RemapToLayout({runs.Data(), runs.Size()}) : status;
}

ErrorCode CInstructionMapRecorder::FinishVariant(uint32_t variant)
{
    const ErrorCode status = variant < variants_.Size() ? ErrorCode::Success : variants_.Resize(variant + 1);
    if (Ok(status) && !variants_[variant].isClosed) {
        Variant& closed = variants_[variant];
        closed.map.Swap(running_);
        closed.isClosed = true;
    }
    running_.Clear();
    return status;
}

void CInstructionMapRecorder::Drop(uint32_t variant)
{
    Restart();
    if (variant < variants_.Size())
        variants_[variant] = {};
}

ErrorCode CInstructionMapRecorder::CopyMaps(uint32_t* (&maps)[kMaxMaps],
                                            uint32_t (&byteSizes)[kMaxMaps]) const
{
    for (uint32_t i = 0; i < std::min(MapsOf(stage_), variants_.Size()); ++i) {
        const Array<uint32_t>& map = variants_[i].map;
        if (map.Empty())
            continue;
        const uint32_t bytes = map.Size() * sizeof(uint32_t);
        maps[i] = static_cast<uint32_t*>(AllocateBytes(bytes));
        if (!maps[i])
            return ErrorCode::OutOfMemory;
        std::memcpy(maps[i], map.Data(), bytes);
        byteSizes[i] = bytes;
    }
    return ErrorCode::Success;
}

} // namespace OXA
