// Where measured kernels write the records of their threads.
#pragma once

#include "client_types.h"
#include "shared/kernel/shared_units.h"

#include <map>

namespace OXA::TestTools {

constexpr uint32_t kThreadRecords = 248, kRecordCount = 249; // in the binding table

inline void PlaceThreadRecords(SStageBindingLayout& stage)
{
    stage.baseA = kThreadRecords;
    stage.baseB = kRecordCount;
}

// With room for some more than there are already.
inline void PutThreadRecords(std::map<unsigned, Surface>& surfaces, uint32_t records = 0)
{
    constexpr uint32_t kDwords = 4000;
    surfaces[kThreadRecords] = Surface::Structured(std::vector<uint32_t>(kDwords), 4);
    surfaces[kThreadRecords].counter = records;
    surfaces[kRecordCount] = Surface::Buffer({records, 0, 0, 0});
}

} // namespace OXA::TestTools
