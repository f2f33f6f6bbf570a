// What a vertex thread hands over, read back from its messages.
#pragma once

#include "output_vertex.h"
#include "shared/kernel/noise.h"
#include "shared/kernel/shared_units.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <vector>

namespace OXA::TestTools {

using Vec4 = std::array<float, 4>;

// Programs may hand on what they never wrote: it counts as written, with the bits of another thread.
inline void FillRegisters(NativeThread& thread)
{
    for (uint32_t reg = 0; reg < 128; ++reg)
        thread.SetRegister(reg, thread.Register(reg));
}

inline Vec4 NoiseRow()
{
    const float noise = std::bit_cast<float>(Noise());
    return {noise, noise, noise, noise};
}

constexpr uint32_t kSamplerStates = 0x5A5A5A5A; // where they lie

// The first register of a stage's threads. The hardware says where their scratch memory lies; the rest has a
// meaning to itself only, below that address, too.
inline std::array<uint32_t, 8> StageHeader(uint32_t first, uint32_t second, uint32_t third, uint32_t scratch)
{
    return {first, second, third, kSamplerStates, 0xA5A5A5A5, scratch | 0x2D3, 0x3C96E187, 0x70C31511};
}

constexpr uint32_t kMostVertices = 8; // of a thread; on the other path two

// Threads of random programs have some of the vertices, primitives or patches that they could have.
inline uint32_t PresentIn(uint32_t seed) { return seed % 4 == 1 ? 1 + seed / 4 % 7 : kMostVertices; }

// Threads may have fewer than they could. What they bring for the others is noise.
inline uint32_t LanesOf(uint32_t vertices, bool isScalar)
{
    return isScalar ? (1u << vertices) - 1 : vertices == 1 ? 0x0F : 0xFF;
}

// What a thread on the scalar path brings for eight vertices, of which two by turns are different: the
// handles of their data, and their inputs, component by component. `next` is the register behind the
// constants; inputs that find no room in the payload lie in the data of the stage.
template <class Inputs>
void FillScalarVertices(NativeThread& thread, SharedUnits& units, const Inputs& inputs,
                        const SCompilerOutputVertexShader_FamA& record, uint32_t next,
                        uint32_t vertices = kMostVertices)
{
    const bool isInPayload = record.inputReadLength != 0;
    constexpr uint32_t kFirstHandle = 0x100;
    std::array<uint32_t, 8> handles;
    handles.fill(Noise());
    for (uint32_t vertex = 0; vertex < vertices; ++vertex)
        handles[vertex] = kFirstHandle + vertex;
    thread.SetRegister(1, handles);
    uint32_t place = 0;
    for (uint32_t i = 0; i < 32; ++i) {
        if (!(record.common.declaredInputs >> i & 1))
            continue;
        const uint32_t channels = record.common.inputChannels[place++];
        const auto found = inputs.find(i);
        const std::array<Vec4, 2> pair = found == inputs.end() ? std::array<Vec4, 2>{} : found->second;
        for (uint32_t vertex = 0; vertex < vertices && !isInPayload; ++vertex)
            units.stageData[handles[vertex]].push_back(std::bit_cast<StageRow>(pair[vertex % 2]));
        for (uint32_t component = 0; component < 4 && isInPayload; ++component) {
            if (!(channels >> component & 1))
                continue;
            std::array<float, 8> values;
            values.fill(std::bit_cast<float>(Noise()));
            for (uint32_t vertex = 0; vertex < vertices; ++vertex)
                values[vertex] = pair[vertex % 2][component];
            thread.SetFloats(next++, values);
        }
    }
}

// The first two vertices of a thread as they leave, the header first. Messages of the scalar path may write
// one row more than the vertex has.
struct Vertices
{
    std::vector<Vec4> registers[2];
    uint32_t messages = 0; // the last of which ends the thread

    explicit Vertices(const SharedUnits& units, size_t mostRows = ~size_t{0}, uint32_t present = 2)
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
        EXPECT_EQ(units.stageData.count(Noise()), 0u);
        for (uint32_t vertex = 0; vertex < std::min(present, 2u); ++vertex)
            for (const StageRow& row : units.stageData.at(last->Dword(0, vertex)))
                if (registers[vertex].size() < mostRows)
                    registers[vertex].push_back(std::bit_cast<Vec4>(row));
    }

    uint32_t Bits(uint32_t vertex, uint32_t reg, uint32_t component) const
    {
        return std::bit_cast<uint32_t>(registers[vertex].at(reg)[component]);
    }
};

// A header of two rows, two for distances to planes, and the outputs.
inline size_t CountRows(const SCompilerOutputVertexShader_FamA& record)
{
    return 2 + record.outputCount + (record.clipDistances || record.cullDistances ? 2 : 0);
}

} // namespace OXA::TestTools
