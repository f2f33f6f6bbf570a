#include "il/debug_location_info.h"

#include <algorithm>
#include <utility>

namespace OXA {

ErrorCode CShaderDebugLocationInfo::AddLocation(uint32_t location, uint32_t fileIndex, uint32_t& index)
{
    index = entries_.Size();
    if (finished_)
        return ErrorCode::Failure;
    return entries_.PushBack(location | static_cast<uint64_t>(fileIndex) << 32);
}

ErrorCode CShaderDebugLocationInfo::CopyFrom(const CShaderDebugLocationInfo& source)
{
    if (!source.finished_ && !source.IsEmpty())
        return ErrorCode::Failure;
    if (source.IsEmpty())
        return ErrorCode::Success;
    Array<uint64_t> entries;
    if (!Ok(entries.Resize(source.entries_.Size())))
        return ErrorCode::OutOfMemory;
    std::ranges::copy(source.entries_, entries.begin());
    entries_ = std::move(entries);
    finished_ = true;
    return ErrorCode::Success;
}

} // namespace OXA
