/*
 * Packs each location into one 64-bit entry, file index on top, and refuses additions once
 * finished.
 */
#include "il/debug_location_info.h"

namespace OXA {

ErrorCode CShaderDebugLocationInfo::AddLocation(uint32_t location, uint32_t fileIndex, uint32_t& index)
{
    index = entries_.Size();
    if (finished_)
        return Refused();
    return entries_.PushBack(location | static_cast<uint64_t>(fileIndex) << 32);
}

} // namespace OXA
