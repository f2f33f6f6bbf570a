#include "il/debug_location_info.h"

#include <algorithm>

namespace OXA {

bool CShaderDebugLocationInfo::Reserve(uint32_t count)
{
    if (count <= capacity_)
        return true;
    const uint32_t capacity = std::max({count, capacity_ * 2, 32u});
    auto* entries = static_cast<uint64_t*>(AllocateBytes(capacity * sizeof(uint64_t)));
    if (!entries)
        return false;
    std::copy_n(entries_, count_, entries);
    FreeBytes(entries_);
    entries_ = entries;
    capacity_ = capacity;
    return true;
}

ErrorCode CShaderDebugLocationInfo::AddLocation(uint32_t location, uint32_t fileIndex, uint32_t& index)
{
    index = count_;
    if (finished_)
        return ErrorCode::Failure;
    if (!Reserve(count_ + 1))
        return ErrorCode::OutOfMemory;
    entries_[count_++] = location | static_cast<uint64_t>(fileIndex) << 32;
    return ErrorCode::Success;
}

ErrorCode CShaderDebugLocationInfo::Finalize()
{
    finished_ = true;
    return ErrorCode::Success;
}

ErrorCode CShaderDebugLocationInfo::CopyFrom(const CShaderDebugLocationInfo& source)
{
    if (!source.finished_ && !source.IsEmpty())
        return ErrorCode::Failure;
    if (source.IsEmpty() || &source == this)
        return ErrorCode::Success;
    if (!Reserve(source.count_))
        return ErrorCode::OutOfMemory;
    std::copy_n(source.entries_, source.count_, entries_);
    count_ = source.count_;
    finished_ = true;
    return ErrorCode::Success;
}

} // namespace OXA
