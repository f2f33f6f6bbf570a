// How a client has kernels measured. Each thread keeps a record, and writes it when it ends.
//
// The client binds two surfaces of its own: baseA and baseB of SStageBindingLayout, or driverSurfaces of
// SPipelineLayoutDesc. The first one takes the records, a structured buffer of dwords. Its hidden counter
// numbers them; on FamA and in OpenCL, the first dword of the second surface does.
//
// A record by its dwords:
//
//     Threads          0 to 1 start, 2 channels, 3 tag >> 4, 4 to 5 end, 6 and 7 state of the thread
//     Counters         0 identification, 1 start, 2 end and state (16 bits each), then 26 counters of 16 bits
//     Accumulated      0 identification, 1 state, 2 start, 3 end, then 20 counters of 32 bits
//     ComputeThreads   of OpenCL: 0 identification, 1 start, 2 end, 3 to 5 the thread's group, 6 and 7 state
//
// The identification is the tag, with twice the thread's channels in its low byte.
#pragma once

#include <cstddef>
#include <cstdint>

namespace OXA {

enum class ProfilingMode : uint32_t
{
    None = 0,
    Threads = 1,        // when each thread ran
    Counters = 2,       // and what instructions of the program count
    CountersMarked = 3, // the same at native instructions, by their number in the kernel
    Accumulated = 4,    // as 2, with times that add up
    AccumulatedMarked = 5,
    ComputeThreads = 8,
};

// What is written into a counter.
enum class CounterKind : uint32_t
{
    Time = 1,
    UpperTime = 2,
    GroupX = 16, // of the thread group; these three start with their value
    GroupY = 32,
    GroupZ = 64,
    ChannelMask = 128,
    Passage = 256,
};

// Clients hand it over as it is.
struct SShaderProfilingInfo
{
    static constexpr uint32_t kCounters = 26;

    ProfilingMode mode;
    uint32_t tag; // marks the written records
    uint32_t counterCount;
    uint32_t positions[kCounters];    // of the instructions at which the counters are written
    uint32_t counterKinds[kCounters]; // CounterKind; Direct3D's shaders take the time whatever it says
    // Low byte: only threads that pass the filters are measured, by fields of their state. The others run a
    // second kernel without all this.
    uint32_t filters;
    uint32_t stateHighField; // low 16 bits: the largest value of bits 12 to 15
    uint32_t stateMask;      // a bit for each value of bits 8 to 11
    uint32_t stateLowField;  // low 16 bits: the largest value of bits 0 to 2
    uint32_t carried59;
    uint32_t hasHeader; // in front of the written records, in the room of one
    uint32_t carried61[3];
    const char* kernelName; // whose kernel it is for

    // Clients may name modes that measure nothing.
    bool IsActive() const
    {
        return (mode > ProfilingMode::None && mode <= ProfilingMode::AccumulatedMarked) ||
               mode == ProfilingMode::ComputeThreads;
    }
    bool HasFilters() const { return (filters & 0xFF) != 0; }
    // Whether threads that are not measured run a kernel of their own.
    bool HasPlainKernel() const { return IsActive() && HasFilters(); }
    // Whether operations of the program that write counters have an effect.
    bool CountsInstructions() const
    {
        return mode == ProfilingMode::Counters || mode == ProfilingMode::Accumulated;
    }
    // The kernel says where it is measured, and its counters are put in when it is finished.
    bool IsMarked() const
    {
        return mode == ProfilingMode::CountersMarked || mode == ProfilingMode::AccumulatedMarked;
    }
};
static_assert(sizeof(SShaderProfilingInfo) == 264);
static_assert(offsetof(SShaderProfilingInfo, filters) == 55 * sizeof(uint32_t));
static_assert(offsetof(SShaderProfilingInfo, kernelName) == 64 * sizeof(uint32_t));

} // namespace OXA
