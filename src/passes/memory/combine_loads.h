// Reads neighbouring dwords of memory by one message, which takes the place of the first of them.
#pragma once

#include "passes/memory/dword_access.h"

namespace OXA {

enum class LoadRound : uint8_t
{
    Early,
    // By now, eight lanes read what is the same for all. Each can read another part of it.
    Late,
};

class CCombineLoadsPass : public CMergeReadsPass
{
public:
    explicit CCombineLoadsPass(CIRProgram& program, LoadRound round = LoadRound::Early);

    bool combinedNarrowLoads = false;

protected:
    // For passes that find other neighbours.
    CCombineLoadsPass(CIRProgram& program, uint32_t mostDwords)
        : CMergeReadsPass(program, mostDwords, kDwordAccessKinds), round_(LoadRound::Early)
    {
    }

    void VisitProgram() override;
    SValidAnalyses Keeps() const override
    {
        return {.dominators = true, .regions = true, .accessVersions = true};
    }
    bool Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range) override;
    bool Accepts(const Group& group, const CBasicBlock& block, const SReadRange& range) const override;
    void Merge(const Group& group) override;

    // The address of a read, that many bytes further on.
    SIRSource MoveAddress(CIRInstruction& read, const SDwordAccess& access, int32_t bytes);
    SIRSource Compute(CIRInstruction& reader, IROpcode opcode, std::initializer_list<SIRSource> sources);

private:
    // Both read the group at once, and tell the register of each dword that something wants.
    void ReadComponents(const Group& group, std::span<uint32_t> values);
    void ReadAcrossLanes(const Group& group, std::span<uint32_t> values);
    void ReadInPlace(CIRInstruction& move);

    const LoadRound round_;
    KnownBases bases_;
};

} // namespace OXA
