// Constants at an index that the program computes: the scalar path reads each dword with a message of its
// own.
#pragma once

#include "passes/memory/merge_reads.h"

namespace OXA {

class CScatteredReadsPass : public CMergeReadsPass
{
protected:
    CScatteredReadsPass(CIRProgram& program, uint32_t mostPlaces)
        : CMergeReadsPass(program, mostPlaces, {IRKind::Transfer})
    {
    }

    // The dword that is read, counted from the vector at the index, which is the key's first source.
    std::optional<int32_t> FindPlace(const CIRInstruction& read, SReadKey& key) const;
};

// Each channel reads the components of its vector at once.
class CMergeScatteredReadsPass : public CScatteredReadsPass
{
public:
    explicit CMergeScatteredReadsPass(CIRProgram& program) : CScatteredReadsPass(program, 4) {}

private:
    bool Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range) override;
    bool Accepts(const Group& group, const CBasicBlock& block, const SReadRange& range) const override;
    void Merge(const Group& group) override;
};

// Two of the messages that the pass above makes for eight channels become one for sixteen, where their
// vectors lie a known distance apart.
class CPairVectorLoadsPass : public CMergeReadsPass
{
public:
    explicit CPairVectorLoadsPass(CIRProgram& program)
        : CMergeReadsPass(program, UINT32_MAX, {IRKind::Transfer})
    {
    }

private:
    bool Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range) override;
    bool Accepts(const Group& group, const CBasicBlock& block, const SReadRange& range) const override;
    void Merge(const Group& group) override;
};

// Where all channels have one index, a message reads one or two vectors for all of them.
class CShareScatteredReadsPass : public CScatteredReadsPass
{
public:
    // Which reads may share a message. 5: those of two vectors, wherever they are. Below that, the second
    // vector must be read in the first one's block, at 1 and 2 all must, and at 1 there is no second vector.
    CShareScatteredReadsPass(CIRProgram& program, uint32_t freedom)
        : CScatteredReadsPass(program, UINT32_MAX), freedom_(freedom)
    {
    }

private:
    bool Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range) override;
    bool Accepts(const Group& group, const CBasicBlock& block, const SReadRange& range) const override;
    void Merge(const Group& group) override;

    bool IsThereWithoutChannels(const SIRSource& source) const;
    // FindWidePlace is FindPlace for buffers whose address of 64 bits comes with the payload.
    std::optional<int32_t> FindWidePlace(const CIRInstruction& read, SReadKey& key) const;

    const uint32_t freedom_;
};

} // namespace OXA
