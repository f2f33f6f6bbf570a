// What a vertex thread hands over, read back from its messages.
#pragma once

#include "shared/kernel/shared_units.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <random>
#include <vector>

namespace OXA::TestTools {

using Vec4 = std::array<float, 4>;

// What a kernel does not write holds the bits of another thread.
inline void FillRegisters(NativeThread& thread)
{
    std::mt19937 random;
    for (uint32_t reg = 0; reg < 128; ++reg) {
        std::array<uint32_t, 8> bits;
        for (uint32_t& dword : bits)
            dword = static_cast<uint32_t>(random());
        thread.SetRegister(reg, bits);
    }
}

// The two vertices of a thread as they leave, the header first.
struct Vertices
{
    std::vector<Vec4> registers[2];
    uint32_t messages = 0; // the last of which ends the thread

    explicit Vertices(const SharedUnits& units)
    {
        constexpr uint32_t kStageData = 6;
        const Message* last = nullptr;
        for (const Message& message : units.messages)
            if (message.target == kStageData) {
                EXPECT_FALSE(last && last->endOfThread);
                last = &message;
                ++messages;
            }
        EXPECT_TRUE(last && last->endOfThread);
        if (!last)
            return;
        for (uint32_t vertex = 0; vertex < 2; ++vertex)
            for (const StageRow& row : units.stageData.at(last->Dword(0, vertex)))
                registers[vertex].push_back(std::bit_cast<Vec4>(row));
    }

    uint32_t Bits(uint32_t vertex, uint32_t reg, uint32_t component) const
    {
        return std::bit_cast<uint32_t>(registers[vertex].at(reg)[component]);
    }
};

} // namespace OXA::TestTools
