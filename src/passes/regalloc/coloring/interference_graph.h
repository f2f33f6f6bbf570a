// Which registers hold values at the same time, and the search for places that keep them apart.
#pragma once

#include "passes/regalloc/coloring/interference_rows.h"
#include "passes/regalloc/register_places.h"
#include "support/bit_set.h"
#include "support/sparse_set.h"

#include <algorithm>
#include <optional>

namespace OXA {

class CInterferenceGraph : public CRegisterGroupSet
{
public:
    CInterferenceGraph(CObjectAllocator& pool, uint32_t registers) : CRegisterGroupSet(registers), pool_(pool)
    {
    }
    ErrorCode Initialize() override;

    // Most neighbours are found many times, so only one of the two gets to know the other at once.
    void AddNeighbour(uint32_t reg, uint32_t other) { rows_.Add(std::max(reg, other), std::min(reg, other)); }
    void CompleteInterferences() { rows_.CompletePairs(); }
    void ClearInterferences() { rows_.Clear(); }
    bool Interferes(uint32_t a, uint32_t b) const override;
    bool RangesInterfere(const SRegisterGroup& a, const SRegisterGroup& b) const;
    void JoinGroups(uint32_t from, uint32_t into, uint32_t offset) override;

    // How many places the neighbours of each group can take away from it.
    ErrorCode ComputeDegrees();
    // Those of its neighbours that still wait for a place no longer count it.
    ErrorCode RemoveGroup(uint32_t group, const CSparseSet& waiting);
    // Those that the last call met, and maybe others.
    const CSparseSet& LastNeighbours() const { return touched_; }

    // Of a register, relative to the others; nothing for a group whose registers are all in the set.
    static std::optional<float> SpillCost(const SRegisterGroup& group, const CDynamicBitSet& unspillable);

    // Makes room for searches up to the limit, which have no way to tell that memory ran out.
    ErrorCode PrepareSearch(uint32_t limit)
    {
        hemmedIn_.Clear();
        return blocked_.Resize(limit);
    }
    // Where the group fits between its neighbours, or the limit. Registers without a place block none.
    uint32_t FindFreeRegister(const SRegisterGroup& group, const SRegisterPlaces& file,
                              const SRegisterSearch& search);

    // For a group that fits nowhere: moves its neighbours (not the fixed ones), or else spills those of
    // one place when that is cheaper than the group itself.
    struct Eviction
    {
        bool mayMove = false;
        const CSparseSet& fixedGroups;
        const CDynamicBitSet& unspillable; // registers
        CDynamicBitSet& spilled;           // takes the registers
        bool& spilledSome;
    };
    ErrorCode PlaceWithEviction(uint32_t group, const SRegisterPlaces& file, const Eviction& eviction);

private:
    struct Candidate;
    struct Neighbour
    {
        int32_t low = 0;
        int32_t high = 0;
    };

    ErrorCode ForgetNeighbours();
    ErrorCode NoteNeighbour(uint32_t other, int32_t distance);
    template <class Visitor>
    void ForEachNoted(Visitor visit);
    template <class Visitor>
    ErrorCode ForEachNeighbour(uint32_t group, uint32_t firstRegister, Visitor visit);
    ErrorCode CollectCandidates(uint32_t group, const SRegisterPlaces& file, const Eviction& eviction,
                                Array<Candidate>& candidates);
    ErrorCode MoveNeighbours(const SRegisterGroup& group, uint32_t start, const SRegisterPlaces& file,
                             const Array<uint32_t>& neighbours, bool& placed);
    ErrorCode PlaceWithNeighbours(const SRegisterGroup& group, const SRegisterPlaces& file,
                                  const Array<Candidate>& candidates, bool& placed);

    CObjectAllocator& pool_;
    InterferenceRows rows_;
    // Scratch, by group: how far its registers lie from the group that asks.
    Array<Neighbour> neighbours_;
    CSparseSet touched_;
    Array<uint8_t> blocked_; // by place
    CSparseSet hemmedIn_;    // groups that had no other place to go to when somebody last asked
};

} // namespace OXA
