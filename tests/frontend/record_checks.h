// What drivers take from a record without ever seeing the kernel: whether the kernel keeps to it.
#pragma once

#include "client_types.h"
#include "output_vertex.h"
#include "shared/kernel/shared_units.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>

namespace OXA::TestTools {

// In the binding table: takes what has no colour to write.
constexpr unsigned kNullSurface = 12;

// Clients have the last places for surfaces of their own.
constexpr bool IsOfProgram(unsigned place)
{
    constexpr unsigned kFirstOwn = 240;
    return place < kFirstOwn;
}

// Where the record says that there are none.
inline void ForbidBranches(NativeThread& thread)
{
    thread.trace = [](const NativeThread&, const Instruction& instruction) {
        EXPECT_FALSE(instruction.jumpTarget) << "at " << instruction.offset;
    };
}

// What all stages tell of the memory that they reach.
inline void ExpectMemoryOf(const SCompilerOutputCommon& record, const SharedUnits& units)
{
    constexpr unsigned kMemory = 10, kSurface = 12;
    EXPECT_TRUE(record.hasUAVs || std::ranges::none_of(units.written, IsOfProgram));
    EXPECT_TRUE(record.sendsToDataPort || std::ranges::none_of(units.messages, [](const Message& message) {
                    return message.target == kMemory || message.target == kSurface;
                }));
}

// Clients make the table as long as the record says, and may fill only groups of entries that are in use.
// Pipelines of Direct3D 12 know theirs themselves.
template <class Record>
void ExpectBindingsOf(const Record& record, const SharedUnits& units, RenderCoreFamily family)
{
    constexpr unsigned kGroup = 32;
    for (const unsigned place : units.reached) {
        if (record.bindingTableEntries == 0 || !IsOfProgram(place) || place == kNullSurface)
            continue;
        EXPECT_LT(place, record.bindingTableEntries);
        EXPECT_TRUE(family == RenderCoreFamily::FamA || (record.bindingTableGroups >> place / kGroup & 1))
            << place;
    }
    ExpectMemoryOf(record.common, units);
}

// The hardware delivers so many inputs, and keeps so much room for what leaves. Threads for eight vertices
// fetch many inputs from there themselves.
inline void ExpectSizesOf(const SCompilerOutputVertexShader_FamA& record, const SharedUnits& units,
                          bool isScalar)
{
    constexpr uint32_t kMostInPayload = 16;
    const auto inputs = static_cast<uint32_t>(std::popcount(record.common.declaredInputs));
    const bool fetches = isScalar && inputs > kMostInPayload;
    uint32_t channels = 0;
    for (uint32_t i = 0; i < inputs && !fetches; ++i)
        channels += std::popcount(record.common.inputChannels[i]);
    // Some chips want one input of one channel even where nobody reads it.
    const bool isUnread = isScalar && channels == 1 && record.inputReadLength == 0;
    if (isUnread)
        return;
    EXPECT_EQ(record.inputReadLength, isScalar ? (channels + 7) / 8 : std::max((inputs + 1) / 2, 1u));
    for (const auto& [handle, rows] : units.stageData)
        EXPECT_LE(rows.size(), 2 * record.entrySize);
}

} // namespace OXA::TestTools
