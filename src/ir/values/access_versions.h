// Tells for two accesses to the same memory whether a write may lie between them: each access gets a version,
// and versions grow along every path on which something is written.
#pragma once

#include "ir/graph/instruction_index.h"

namespace OXA {

// The versions of one function.
class CAccessVersions : public RefCounted
{
public:
    explicit CAccessVersions(const CFlowGraph& graph) : graph_(graph) {}
    ErrorCode Compute();

    // Accesses to the same item may meet in memory.
    static constexpr uint32_t kUntracked = 0xFFFFFFFF;
    uint32_t ItemOf(const CIRInstruction& ir) const;
    // By a pointer, which may go where others do.
    static bool LeadsAnywhere(const CIRInstruction& ir) { return MemoryOf(ir) == Pointers; }
    // Whether two accesses may go to the same place, for all that their resources tell.
    static bool MayMeet(const CIRInstruction& a, const CIRInstruction& b);
    // The version that an access at the start or the end of the block would get.
    uint32_t AtStartOf(const CBasicBlock& block, uint32_t item) const { return At(block, item).atStart; }
    uint32_t AtEndOf(const CBasicBlock& block, uint32_t item) const { return At(block, item).atEnd; }

private:
    enum Memory : uint8_t
    {
        UnorderedAccess, // all of it: clients may bind one buffer in several places
        Shared,          // by the thread group; an item for each variable
        Pointers,
        StageData,
        OutputTargets,
        Resources, // where the program writes none of them
        MemoryCount,
        None,
    };
    struct Version
    {
        uint32_t atStart = 0;
        uint32_t atEnd = 0;
        bool loopWrites = false; // behind the block, and then comes back to it
    };
    static Memory MemoryOf(const CIRInstruction& ir);
    bool IsTracked(Memory memory) const { return memory < (resourcesChange_ ? MemoryCount : Resources); }
    Version& At(const CBasicBlock& block, uint32_t item) const
    {
        return versions_[block.number * itemCount_ + item];
    }
    ErrorCode Find(CInstructionIndex& accesses);
    ErrorCode NumberItems(const CInstructionIndex& accesses);
    void EnterBlock(const CBasicBlock& block);
    void NumberAccesses(const CInstructionIndex& accesses, const CBasicBlock& block);
    bool FindLoopWrites();

    const CFlowGraph& graph_;
    uint32_t firstItems_[MemoryCount + 1] = {};
    uint32_t itemCount_ = 0;
    bool resourcesChange_ = false; // while the function runs
    Array<Version> versions_;
};

} // namespace OXA
