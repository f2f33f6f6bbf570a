// What a vertex thread hands over, read back from its messages.
#pragma once

#include "shared/kernel/targets.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <vector>

namespace OXA::TestTools {

using Vec4 = std::array<float, 4>;

// The two vertices of a thread as they leave, the header first.
struct Vertices
{
    std::vector<Vec4> registers[2];
    std::vector<uint32_t> offsets; // of the messages, which end with the thread

    explicit Vertices(const StageOutputs& outputs)
    {
        for (const StageOutputs::Write& write : outputs.writes) {
            offsets.push_back(write.offset);
            EXPECT_EQ(write.endOfThread, &write == &outputs.writes.back());
            for (uint32_t i = 1; i < write.registers.size(); ++i)
                for (uint32_t vertex = 0; vertex < 2; ++vertex) {
                    Vec4 value;
                    for (uint32_t c = 0; c < 4; ++c)
                        value[c] = write.Float(i, 4 * vertex + c);
                    registers[vertex].push_back(value);
                }
        }
        EXPECT_FALSE(outputs.writes.empty());
    }

    uint32_t Bits(uint32_t vertex, uint32_t reg, uint32_t component) const
    {
        return std::bit_cast<uint32_t>(registers[vertex].at(reg)[component]);
    }
};

} // namespace OXA::TestTools
