// Remembers which IR instruction each native instruction came from, for debuggers and profilers.
#pragma once

#include "client_types.h"
#include "support/arrays.h"

#include <span>

namespace OXA {

class CInstructionMapRecorder : public HeapAllocated
{
public:
    // Entries of a map that name no source instruction.
    static constexpr uint32_t kInstrumentation = 0xFFFFFFFE; // emitted by IRKind::Profiling
    static constexpr uint32_t kUnknown = 0xFFFFFFFF;

    static constexpr uint32_t kMaxMaps = 3;

    explicit CInstructionMapRecorder(SHADER_TYPE stage) : stage_(stage) {}

    // The next `count` native instructions come from IR instruction `source`.
    ErrorCode Record(uint32_t count, uint32_t source);

    // Follows a reordering of the code: its new order as runs of instructions of the old one.
    struct CodeRun
    {
        uint32_t first; // kUnknown: new instructions
        uint32_t count;
    };
    ErrorCode RemapToLayout(std::span<const CodeRun> runs);
    // Follows the insertion of an instruction that comes from none of the IR in front of each of the
    // given ones, which ascend. The code had so many before.
    ErrorCode InsertBefore(std::span<const uint32_t> places, uint32_t oldCount);

    // Closes the map of the kernel just emitted. A variant that has a map keeps it.
    ErrorCode FinishVariant(uint32_t variant);
    // Forgets the kernel that is being emitted.
    void Restart() { running_.Clear(); }
    // Forgets a kernel that is left out, finished or not.
    void Drop(uint32_t variant);

    // Gives the maps that the stage has to the caller, who frees them with FreeBytes.
    ErrorCode CopyMaps(uint32_t* (&maps)[kMaxMaps], uint32_t (&byteSizes)[kMaxMaps]) const;

private:
    struct Variant
    {
        Array<uint32_t> map;
        bool isClosed = false;
    };

    SHADER_TYPE stage_;
    Array<uint32_t> running_;
    Array<Variant> variants_;
};

} // namespace OXA
