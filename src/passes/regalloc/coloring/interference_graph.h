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

    // Most pairs are found many times, so only the row of the higher register gets them at first.
    void AddNeighbour(uint32_t reg, uint32_t other) { rows_.Add(std::max(reg, other), std::min(reg, other)); }
    void CompleteInterferences() { rows_.CompletePairs(); }
    void ClearInterferences() { rows_.Clear(); }
    bool Interferes(uint32_t a, uint32_t b) const override;
    bool RangesInterfere(const SRegisterGroup& a, const SRegisterGroup& b) const;
    void JoinGroups(uint32_t from, uint32_t into, uint32_t offset) override;

    // How many places the neighbours of each group can take away from it.
    ErrorCode ComputeDegrees();
    // Takes the group out of the degrees of its uncertain neighbours: those that may miss a place.
    ErrorCode RemoveGroup(uint32_t group, const CSparseSet& uncertain);
    // The neighbours whose degrees the last RemoveGroup changed.
    const Array<uint32_t>& LastNeighbours() const { return changed_; }

    // What spilling the group costs, relative to its degree; no value if all its registers are unspillable.
    static std::optional<float> SpillCost(const SRegisterGroup& group, const CDynamicBitSet& unspillable);

    // Allocates memory for searches up to the limit, which have no way to tell that it ran out.
    ErrorCode PrepareSearch(uint32_t limit)
    {
        hemmedIn_.Clear();
        return blocked_.Resize(limit);
    }
    // Places the group where it fits between its neighbours, unless the search only probes. Returns the
    // start, or the limit where it fits nowhere. Registers without a place block none.
    uint32_t PlaceWhereFree(const SRegisterGroup& group, const SRegisterPlaces& file,
                            const SRegisterSearch& search);

    // Places a group that fits nowhere: moves neighbours that are in its way (not the fixed ones), or else
    // spills those at one start if that is cheaper than spilling the group itself.
    struct Eviction
    {
        bool mayMove = false;
        const CSparseSet& fixedGroups;
        const CDynamicBitSet& unspillable; // registers
        CDynamicBitSet& spilled;           // gets what is spilled
        bool& spilledSome;
    };
    ErrorCode PlaceWithEviction(uint32_t group, const SRegisterPlaces& file, const Eviction& eviction);

private:
    struct Candidate;
    struct Neighbour // none while `high` is below `low`
    {
        int32_t low = 0;
        int32_t high = -1;
    };

    template <class Visitor>
    void ForEachRun(uint32_t reg, uint32_t from, Visitor visit) const;
    ErrorCode NoteNeighbour(uint32_t other, int32_t low, int32_t high);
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
    Array<Neighbour> neighbours_; // by group: the range of distances that NoteNeighbour was told
    Array<uint32_t> noted_;       // groups that have one
    Array<uint32_t> changed_;     // groups, by the last RemoveGroup
    Array<uint8_t> blocked_;      // by place
    CSparseSet hemmedIn_;         // groups that found no other place when they were last asked to move
};

} // namespace OXA
