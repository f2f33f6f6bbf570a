// The constants that a driver copies from their buffers into a thread's registers, as the record lists them.
#pragma once

#include "output_common.h"

#include <vector>

namespace OXA::TestTools {

// rowsOf(slot) gives a buffer.
template <class RowsOf>
std::vector<float> GatheredConstants(const SCompilerOutputCommon& record, const RowsOf& rowsOf)
{
    std::vector<float> values;
    for (uint32_t i = 0; i < record.gatherCount; ++i) {
        const uint32_t entry = record.gathers[i];
        if ((entry >> 4 & 15) == 0)
            continue; // fills the list up
        const auto& rows = rowsOf(entry & 15);
        for (uint32_t channel = 0; channel < 4; ++channel)
            if (entry >> (4 + channel) & 1)
                values.push_back(rows.at(entry >> 8)[channel]);
    }
    values.resize(record.gatheredRegisters * 8);
    return values;
}

} // namespace OXA::TestTools
