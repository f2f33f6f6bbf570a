// The frame of the passes that read neighbouring memory at once. A pass tells in Describe what reads must
// have in common and where each reads, and in Merge makes one read of several:
//
//     bool Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range) override
//     {
//         if (ir.opcode != SomeRead)
//             return false;
//         key = KeyOf(ir);
//         key.sources[0] = FindBase(ir, ir.Source(0), range.first);
//         return true;
//     }
//
// The frame finds the groups. The first read of a group stands in front of all others on every way through
// the program, so whatever takes its place can serve them.
#pragma once

#include "ir/classes/factories.h"
#include "passes/analysis/value_sections.h"
#include "passes/base/pass.h"
#include "support/hash_map.h"

#include <algorithm>
#include <array>

namespace OXA {

// What reads must have in common to become one. For memory that may be written in between, the version of the
// access is a part of it: see CAccessVersions.
struct SReadKey
{
    IROpcode opcode = {};
    uint8_t width = 0;
    uint8_t channelGroup = 0;
    bool noMask = false;
    ILRegister resourceKind = {};
    uint32_t resourceIndex = 0;
    uint32_t resourceSlot = 0;
    uint32_t accessVersion = 0;
    uint32_t further = 0;               // whatever else the pass wants to be equal
    std::array<SIRSource, 4> sources{}; // the operands of the address, without added constants

    bool operator==(const SReadKey&) const = default;
    uint64_t Hash() const;
};

// Places that are read, in units of the pass.
struct SReadRange
{
    int32_t first = 0;
    uint32_t count = 1;

    int64_t End() const { return int64_t{first} + count; } // which int32_t may not hold
    SReadRange With(const SReadRange& other) const;
    bool operator==(const SReadRange&) const = default;
};

// Whether the reader takes a result as it was computed: all of it, and in every channel.
bool HasPlainResult(const CIRInstruction& ir, const SIRSource& reader);

// FindBase follows an operand back through additions of constants, and adds these up. In programs that count
// their addresses up, its ways would become longer and longer: known bases end them.
struct SKnownBase
{
    SIRSource base;
    int32_t added = 0;
};
using KnownBases = HashMap<uint64_t, SKnownBase>; // by what is read
SIRSource FindBase(const CPass& pass, const CIRInstruction& ir, const SIRSource& read, int32_t& added,
                   KnownBases* known = nullptr);

// How the lanes of a message share the reading of neighbouring places that all of them want. No lane reads
// behind the last place, for there may be nothing.
struct SLaneShares
{
    static constexpr uint32_t kLanes = 8;

    explicit SLaneShares(uint32_t places) : size((places + kLanes - 1) / kLanes), lastStart(places - size) {}
    uint32_t StartOf(uint32_t lane) const { return std::min(lane * size, lastStart); }
    uint32_t LaneOf(uint32_t place) const
    {
        return place < lastStart ? place / size : (lastStart + size - 1) / size;
    }

    const uint32_t size; // places for each lane
    const uint32_t lastStart;
};

class CMergeReadsPass : public CPass
{
public:
    // One message reads up to mostPlaces. Describe sees only instructions of these kinds.
    CMergeReadsPass(CIRProgram& program, uint32_t mostPlaces, const KindSet& kinds)
        : CPass(program), mostPlaces_(mostPlaces)
    {
        VisitOnly(kinds);
    }

    // The key of a read without `further` and the sources, for Describe.
    static SReadKey KeyOf(const CIRInstruction& ir);

protected:
    struct Read
    {
        CIRInstruction* ir;
        SReadRange range;
    };
    struct Group
    {
        SReadKey key;
        SReadRange range;  // of all reads
        Array<Read> reads; // the first one dominates the others
    };

    // Fills in the key and the range of a read. False for other instructions, and for reads to be left alone.
    virtual bool Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range) = 0;
    // Whether a read joins the group, whose first read dominates its block. By default, reads of other blocks
    // do so only where the group reads their places anyway.
    virtual bool Accepts(const Group& group, const CBasicBlock& block, const SReadRange& range) const
    {
        return group.reads[0].ir->block == &block || group.range.With(range) == group.range;
    }
    // Replaces the reads of a group by one. Groups with a single read come, too.
    virtual void Merge(const Group& group) = 0;

    // Finds the versions of accesses, for passes that read writable memory. False when that failed.
    bool NumberAccesses();

    // --- For Describe.
    SIRSource FindBase(const CIRInstruction& ir, const SIRSource& read, int32_t& added) const
    {
        return OXA::FindBase(*this, ir, read, added);
    }
    // The operand that was shifted left by so many bits to give this one; none when it is no such result.
    std::optional<SIRSource> FindShifted(const SIRSource& read, uint32_t bits) const;

    // --- For Merge.
    // An instruction for the channels of a read, with new registers. Empty when the pass has failed.
    RefPtr<CIRInstruction> CreateFor(const CIRInstruction& read, IROpcode opcode,
                                     const SIRArguments& arguments, std::span<const SIRSource> sources);
    // A value that all channels share, as an element of a register. None when there is no telling which
    // channel is enabled, or the pass has failed.
    std::optional<SIRSource> ReadOnce(CIRInstruction& read, const SIRSource& value);
    static SIRSource ElementOf(uint32_t reg, uint32_t element);
    // Splits the result of a wider read, which stands in its block, into equal parts. Returns the first
    // register of the first one, which the others follow.
    uint32_t TakeApart(CIRInstruction& wide, uint32_t parts);
    // Removes a read, whose users find the parts of its result in these registers.
    void HandOver(CIRInstruction& read, std::span<const uint32_t> values);

private:
    struct Opened : Group
    {
        uint64_t hash = 0;
        uint32_t older = 0; // the group before it with the same hash, counted from 1
    };

    void VisitFunction(CIRFunction& function) override;
    bool Visit(CIRInstruction& ir) override;
    Opened* FindGroup(const SReadKey& key, uint64_t hash, const CIRInstruction& ir, const SReadRange& range);
    void CloseGroups(uint32_t remaining);

    const uint32_t mostPlaces_;
    Array<Opened> groups_; // open for the block at hand
    HashMap<uint64_t, uint32_t> newest_;
    Array<uint32_t> groupsAtEnd_; // how many were open there, by the numbers of blocks
    CValueSections sections_;
};

} // namespace OXA
