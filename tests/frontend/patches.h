// What happens to a patch between its control points and the vertices of its surface. The hardware starts
// hull and domain kernels as their records say; both work on the patch's memory:
//
//     const Patch patch = RunHull(hullRecord, family, {.points = {...}});
//     const auto vertices = RunDomain(domainRecord, family, patch, places);
#pragma once

#include "frontend/record_checks.h"
#include "output_domain.h"
#include "output_hull.h"
#include "shared/kernel/thread_group.h"
#include "shared/platform.h"
#include "shared/vertices.h"

#include <gmock/gmock.h>

#include <vector>

namespace OXA::TestTools {

using Rows = std::vector<StageRow>;

inline Vec4 RowAt(const Rows& rows, size_t row) { return std::bit_cast<Vec4>(rows.at(row)); }

// What a domain has beside its control points: factors in the x components of the first patch constants.
struct Domain
{
    const char* name;
    uint32_t code;
    std::vector<uint32_t> systemValues;
    std::vector<uint32_t> dwords; // of the patch, where the hardware reads them
};
inline const Domain kDomains[] = {
    {"isoline", 1, {22, 21}, {6, 7}},
    {"triangle", 2, {17, 18, 19, 20}, {7, 6, 5, 4}},
    {"quad", 3, {11, 12, 13, 14, 15, 16}, {7, 6, 5, 4, 3, 2}},
};

constexpr uint32_t kPatchNumber = 77; // among those of the draw

struct ControlPoints
{
    std::vector<std::vector<Vec4>> inputs = {}; // of each point, by their rows behind the header
    // In place of them, whole vertices as the stage before has left them. The record tells how they begin.
    std::vector<std::vector<Vec4>> vertices = {};
    std::vector<Vec4> driverConstants = {};
    uint32_t primitive = kPatchNumber;
    std::optional<uint32_t> headerRows = {}; // in front of the inputs; else the record tells
    uint32_t mostPatches = kMostVertices;    // of a thread, which may have fewer than it could
};

// The memory of each patch that a thread works on: they differ in their inputs, to which the patch's number
// is added.
inline std::vector<Rows> RunHull(const SCompilerOutputHullShader_FamA& record, RenderCoreFamily family,
                                 const ControlPoints& points, SharedUnits& units)
{
    constexpr uint32_t kFirstHandle = 0x100, kFirstInput = 0x200, kScratch = 0x5400;
    const bool isD = family == RenderCoreFamily::FamD;
    const uint32_t mode = isD ? static_cast<const SCompilerOutputHullShader_FamD&>(record).dispatchMode : 0;
    const bool bringsIds =
        isD && static_cast<const SCompilerOutputHullShader_FamD&>(record).bringsPrimitiveId;
    const uint32_t patches = std::min(mode == 2 ? 8 : mode + 1, points.mostPatches);
    const uint32_t headerRows = points.headerRows.value_or(2 * record.headerPairs);
    std::vector<std::vector<Vec4>> vertices = points.vertices;
    for (const std::vector<Vec4>& inputs : points.inputs) {
        vertices.emplace_back(headerRows, NoiseRow());
        vertices.back().insert(vertices.back().end(), inputs.begin(), inputs.end());
    }
    const auto input = [&](uint32_t patch, uint32_t point, uint32_t reg) {
        const size_t row = headerRows + reg;
        Vec4 value = row < vertices[point].size() ? vertices[point][row] : NoiseRow();
        for (float& component : value)
            component += static_cast<float>(patch);
        return value;
    };
    const auto count = static_cast<uint32_t>(vertices.size());
    const uint32_t registers = 2 * record.inputReadLength;
    for (uint32_t patch = 0; patch < patches; ++patch)
        for (uint32_t point = 0; point < count; ++point) {
            Rows& rows = units.stageData[kFirstInput + 32 * patch + point];
            rows.resize(vertices[point].size(), std::bit_cast<StageRow>(NoiseRow()));
            for (uint32_t reg = 0; headerRows + reg < rows.size(); ++reg)
                rows[headerRows + reg] = std::bit_cast<StageRow>(input(patch, point, reg));
        }

    // The patch's memory is there from the beginning, with what earlier ones left. Points that have no
    // outputs take nothing of it.
    const uint32_t shared = 1 + record.patchConstantPairs,
                   pairs = shared + record.outputControlPoints * record.entrySize;
    EXPECT_THAT(record.entrySizeHalf, testing::AnyOf((shared + 1) / 2, (pairs + 1) / 2));
    for (uint32_t patch = 0; patch < patches; ++patch)
        units.stageData[kFirstHandle + patch].assign(std::min(2 * pairs, 4 * record.entrySizeHalf),
                                                     std::bit_cast<StageRow>(NoiseRow()));

    ThreadGroup group({static_cast<const uint8_t*>(record.kernel), record.kernelBytes},
                      static_cast<Family>(family), units.Target(), record.threads,
                      mode == 0 ? 0xFF : LanesOf(patches, mode == 2));
    group.barrier = 0x5000000;
    for (uint32_t i = 0; i < record.threads; ++i) {
        NativeThread& thread = group[i];
        FillRegisters(thread);
        const uint32_t scratch = kScratch + (i << 16);
        units.PutScratch(scratch, record.scratchBytes);
        // That of the barrier lies below that of the thread.
        const uint32_t numbers = (i << 4 | 5) << (family == RenderCoreFamily::FamA ? 12 : 13) | 0x9A5;
        thread.SetRegister(0, StageHeader(kFirstHandle,
                                          mode == 0      ? points.primitive
                                          : patches == 1 ? Noise()
                                                         : kFirstHandle + 1,
                                          numbers, scratch));
        uint32_t next = 1;
        const auto patchOf = [&](uint32_t lane) { return mode == 2 ? lane : mode == 1 ? lane / 4 : 0; };
        const auto fill = [&](auto valueOf) {
            std::array<uint32_t, 8> values;
            for (uint32_t lane = 0; lane < 8; ++lane)
                values[lane] = patchOf(lane) < patches ? valueOf(lane) : Noise();
            thread.SetRegister(next++, values);
        };
        if (mode == 2)
            fill([&](uint32_t lane) { return kFirstHandle + lane; });
        if (bringsIds)
            fill([&](uint32_t lane) { return points.primitive + patchOf(lane); });
        if (record.fetchesInputs) {
            const uint32_t handles = mode == 2 ? count : mode == 1 ? 1 : (count + 7) / 8;
            for (uint32_t h = 0; h < handles; ++h)
                fill([&](uint32_t lane) {
                    const uint32_t point = mode == 2 ? h : mode == 1 ? lane % 4 : 8 * h + lane;
                    return kFirstInput + 32 * patchOf(lane) + point;
                });
        }
        EXPECT_EQ(next, record.payloadStart);
        for (size_t k = 0; k + 1 < points.driverConstants.size(); k += 2)
            thread.SetFloats(next++, {points.driverConstants[k].data(), 8});
        if (record.fetchesInputs)
            continue;
        for (uint32_t point = 0; point < count; ++point)
            for (uint32_t reg = 0; reg < registers; ++reg) {
                const Vec4 a = input(0, point, reg), b = input(mode == 1, point, mode == 1 ? reg : reg + 1);
                if (mode == 2) {
                    for (uint32_t channel = 0; channel < 4; ++channel)
                        fill([&](uint32_t lane) {
                            return std::bit_cast<uint32_t>(input(lane, point, reg)[channel]);
                        });
                } else if (mode == 1 || reg % 2 == 0) {
                    fill(
                        [&](uint32_t lane) { return std::bit_cast<uint32_t>((lane < 4 ? a : b)[lane % 4]); });
                }
            }
    }
    group.Run();
    std::vector<Rows> memory;
    for (uint32_t i = 0; i < record.threads; ++i)
        EXPECT_THAT(group[i].notes, testing::IsEmpty());
    ExpectBindingsOf(record, units, family);
    for (uint32_t patch = 0; patch < patches; ++patch)
        memory.push_back(units.stageData[kFirstHandle + patch]);
    EXPECT_FALSE(units.stageData.contains(Noise()));
    for (const Rows& rows : memory)
        EXPECT_LE(rows.size(), 4 * record.entrySizeHalf);
    return memory;
}

// Pairs of rows that domain threads get from their patch.
inline uint32_t CountPatchPairs(const SCompilerOutputDomainShader_FamA& record, RenderCoreFamily family)
{
    const bool hasSecondKernel =
        family == RenderCoreFamily::FamD &&
        static_cast<const SCompilerOutputDomainShader_FamD&>(record).dispatchMode == 2;
    return record.inputReadLength >> hasSecondKernel;
}

// Vertices at the given points of the domain, as many as a thread works on or fewer.
inline std::vector<Rows> RunDomain(const SCompilerOutputDomainShader_FamA& record, RenderCoreFamily family,
                                   const Rows& patch, const std::vector<Vec4>& places, SharedUnits& units,
                                   const std::vector<Vec4>& driverConstants = {})
{
    constexpr uint32_t kFirstHandle = 0x100, kPatchHandle = 0x900, kScratch = 0x5400;
    const bool isScalar = family >= RenderCoreFamily::FamC &&
                          static_cast<const SCompilerOutputDomainShader_FamC&>(record).dispatchMode != 0;
    units.PutScratch(kScratch, record.scratchBytes);
    units.stageData[kPatchHandle] = patch;
    const uint32_t count = std::min(static_cast<uint32_t>(places.size()), isScalar ? kMostVertices : 2);
    NativeThread thread({static_cast<const uint8_t*>(record.kernel), record.kernelBytes},
                        static_cast<Family>(family), units.Target(), LanesOf(count, isScalar));
    FillRegisters(thread);
    thread.SetRegister(0, StageHeader(isScalar ? kPatchHandle : kFirstHandle,
                                      isScalar     ? kPatchNumber
                                      : count == 1 ? Noise()
                                                   : kFirstHandle + 1,
                                      0, kScratch));
    uint32_t next = 1;
    if (isScalar) {
        for (uint32_t axis = 0; axis < 4; ++axis) {
            std::array<uint32_t, 8> values;
            values.fill(Noise());
            for (uint32_t i = 0; i < count; ++i)
                values[i] = axis == 3 ? kFirstHandle + i : std::bit_cast<uint32_t>(places[i][axis]);
            thread.SetRegister(next++, values);
        }
    } else {
        std::array<Vec4, 2> both = {places[0], places[count - 1]};
        if (count == 1)
            both[1] = NoiseRow();
        both[0][3] = std::bit_cast<float>(kPatchHandle);
        both[1][3] = std::bit_cast<float>(kPatchNumber);
        thread.SetFloats(next++, {both[0].data(), 8});
    }
    EXPECT_EQ(next, record.payloadStart);
    for (size_t k = 0; k + 1 < driverConstants.size(); k += 2)
        thread.SetFloats(next++, {driverConstants[k].data(), 8});
    // In pairs of rows.
    for (uint32_t i = 0; i < CountPatchPairs(record, family); ++i) {
        std::array<uint32_t, 8> pair = {};
        for (uint32_t k = 0; k < 8; ++k)
            if (const size_t row = 2 * (record.inputReadOffset + i) + k / 4; row < patch.size())
                pair[k] = patch[row][k % 4];
        thread.SetRegister(next++, pair);
    }
    thread.Run();
    EXPECT_THAT(thread.notes, testing::IsEmpty());
    ExpectBindingsOf(record, units, family);
    std::vector<Rows> vertices;
    EXPECT_FALSE(units.stageData.contains(Noise()));
    for (uint32_t i = 0; i < count; ++i)
        vertices.push_back(units.stageData[kFirstHandle + i]);
    for (const Rows& rows : vertices)
        EXPECT_LE(rows.size(), 2 * record.entrySize);
    if (family >= RenderCoreFamily::FamC) { // by which the next stages find the outputs
        const auto& later = static_cast<const SCompilerOutputDomainShader_FamC&>(record);
        EXPECT_EQ(later.vertexHeaderPairs, record.clipDistances || record.cullDistances ? 2 : 1);
        EXPECT_EQ(later.vertexHeaderPairs + later.vertexOutputPairs, record.entrySize);
    }
    return vertices;
}
inline std::vector<Rows> RunDomain(const SCompilerOutputDomainShader_FamA& record, RenderCoreFamily family,
                                   const Rows& patch, const std::vector<Vec4>& places)
{
    SharedUnits units;
    return RunDomain(record, family, patch, places, units);
}

} // namespace OXA::TestTools
