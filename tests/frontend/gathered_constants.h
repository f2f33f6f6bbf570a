// The constants that a driver copies from their buffers into a thread's registers, as the record lists them.
#pragma once

#include "output_common.h"
#include "shared/vertices.h"

#include <bit>
#include <map>
#include <vector>

namespace OXA::TestTools {

inline std::vector<Vec4> RowsOf(const std::vector<float>& values)
{
    std::vector<Vec4> rows(values.size() / 4);
    for (size_t i = 0; i < values.size(); ++i)
        rows[i / 4][i % 4] = values[i];
    return rows;
}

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
    values.resize(record.gatheredRegisters * 8, std::bit_cast<float>(Noise()));
    return values;
}

inline std::vector<Vec4> GatheredConstants(const SCompilerOutputCommon& record,
                                           const std::map<uint32_t, std::vector<Vec4>>& buffers)
{
    return RowsOf(GatheredConstants(
        record, [&buffers](uint32_t slot) -> const std::vector<Vec4>& { return buffers.at(slot); }));
}

// What an OpenGL driver sends behind its own constants: those of the program, then the gathered ones.
template <class Output>
std::vector<Vec4> ConstantRegistersOf(const Output& output, const std::map<uint32_t, Vec4>& constants,
                                      const std::map<uint32_t, std::vector<Vec4>>& buffers)
{
    std::vector<Vec4> values;
    for (uint32_t pair = 0; values.size() < 2 * output.remainingRegisterBlocks; ++pair)
        for (uint32_t i = 2 * pair; output.constantRegisterPairs >> pair & 1 && i < 2 * pair + 2; ++i) {
            const auto found = constants.find(i);
            values.push_back(found == constants.end() ? Vec4{} : found->second);
        }
    const std::vector<Vec4> gathered = GatheredConstants(output.core->common, buffers);
    values.insert(values.end(), gathered.begin(), gathered.end());
    return values;
}

} // namespace OXA::TestTools
