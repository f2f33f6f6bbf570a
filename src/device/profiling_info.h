// How a client has a kernel measured: each thread keeps a record in registers and writes it out at
// its end.
#pragma once

#include "client_types.h"

#include <cstddef>
#include <cstdint>

namespace OXA {

enum class ProfilingMode : uint32_t
{
    None = 0,
    Threads = 1,        // when each thread ran
    Counters = 2,       // and what instructions of the program count
    CountersMarked = 3, // with marks for a simulator in place of the counted values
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
    // The instruction of the client's program at which a counter is written.
    uint32_t positions[kCounters];
    uint32_t counterKinds[kCounters]; // CounterKind, as far as the compiler knows it
    // Low byte: only threads that pass the filters are measured. The others run a second kernel without all
    // this.
    uint32_t filters;
    uint32_t stateHighField; // low 16 bits
    uint32_t stateMask;
    uint32_t stateLowField; // low 16 bits
    uint32_t carried59;
    uint32_t hasHeader; // a header stands in front of the written records
    uint32_t carried61[3];
    const char* kernelName; // whose kernel it is for

    // Clients may name modes that measure nothing.
    bool IsActive() const
    {
        return (mode > ProfilingMode::None && mode <= ProfilingMode::AccumulatedMarked) ||
               mode == ProfilingMode::ComputeThreads;
    }
    // Whether threads that are not measured run a kernel of their own.
    bool HasPlainKernel() const { return IsActive() && filters != 0; }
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

    // A thread keeps its record in the last general registers, whichever program of its kernel runs. Those in
    // front of them are for the messages that write it.
    static constexpr uint32_t kMessageRegisters = 2;
    uint32_t RecordRegisters() const
    {
        constexpr uint8_t kOfMode[] = {0, 1, 2, 2, 3, 3, 0, 0, 1};
        return IsActive() ? kOfMode[static_cast<uint32_t>(mode)] : 0;
    }
    uint32_t ReservedRegisters() const { return IsActive() ? RecordRegisters() + kMessageRegisters : 0; }
};
static_assert(sizeof(SShaderProfilingInfo) == 264);
static_assert(offsetof(SShaderProfilingInfo, filters) == 55 * sizeof(uint32_t));
static_assert(offsetof(SShaderProfilingInfo, kernelName) == 64 * sizeof(uint32_t));

// What a profiling instruction needs to know beside its opcode.
struct SProfilingSetup
{
    const SShaderProfilingInfo& info; // outlives the instruction
    COMPILER_CLIENT_TYPE client;
    uint32_t counter = 0; // that it updates
};

} // namespace OXA
