#include "passes/regalloc/coloring/interference_graph.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <utility>

namespace OXA {

// A start in the register file, and the neighbours that lie in the way there.
struct CInterferenceGraph::Candidate
{
    Array<uint32_t> occupants;
    bool canMoveThem = false;
};

namespace {

uint32_t DegreeFrom(const SRegisterGroup& group, uint32_t places)
{
    return places + (group.alignment != RegisterAlignment::Any);
}

ErrorCode AddTo(CDynamicBitSet& set, const SRegisterGroup& group)
{
    ErrorCode status = ErrorCode::Success;
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        Merge(status, set.Set(reg));
    return status;
}

} // namespace

ErrorCode CInterferenceGraph::Initialize()
{
    const ErrorCode status = CRegisterGroupSet::Initialize();
    return Ok(status) ? rows_.Reset(pool_, registerCount) : status;
}

bool CInterferenceGraph::Interferes(uint32_t a, uint32_t b) const { return a == b || rows_.Test(a, b); }

bool CInterferenceGraph::RangesInterfere(const SRegisterGroup& a, const SRegisterGroup& b) const
{
    for (uint32_t i = a.first; i < a.End(); ++i)
        if (rows_.TestRange(i, b.first, b.End()))
            return true;
    return false;
}

void CInterferenceGraph::JoinGroups(uint32_t from, uint32_t into, uint32_t offset)
{
    const SRegisterGroup gone = Group(from);
    const uint32_t target = Group(into).first + offset;
    CRegisterGroupSet::JoinGroups(from, into, offset);
    for (uint32_t i = 0; i < gone.count; ++i)
        rows_.Move(gone.first + i, target + i);
}

// Visits the neighbours of one register from another one on, each with its first and last register there: in
// a row, those of a group stand side by side.
template <class Visitor>
void CInterferenceGraph::ForEachRun(uint32_t reg, uint32_t from, Visitor visit) const
{
    uint32_t group = kNoGroup, first = 0, last = 0;
    rows_.ForEachFrom(reg, from, [&](uint32_t other) {
        if (const uint32_t next = GroupOf(other); next != group) {
            if (group != kNoGroup)
                visit(group, first, last);
            group = next;
            first = other;
        }
        last = other;
    });
    if (group != kNoGroup)
        visit(group, first, last);
}

// Notes the distances between registers that interfere, each counted from the first one of its group.
ErrorCode CInterferenceGraph::NoteNeighbour(uint32_t other, int32_t low, int32_t high)
{
    Neighbour& neighbour = neighbours_[other];
    const bool isNew = neighbour.high < neighbour.low;
    neighbour = isNew ? Neighbour{low, high}
                      : Neighbour{std::min(neighbour.low, low), std::max(neighbour.high, high)};
    return isNew ? noted_.PushBack(other) : ErrorCode::Success;
}

// Visits the noted neighbours, each with the number of places that the two groups can take from each other,
// and forgets them.
template <class Visitor>
void CInterferenceGraph::ForEachNoted(Visitor visit)
{
    for (const uint32_t other : noted_) {
        const Neighbour neighbour = std::exchange(neighbours_[other], {});
        visit(other, static_cast<uint32_t>(neighbour.high - neighbour.low + 1));
    }
    noted_.Clear();
}

// Visits the neighbours that have registers from the given one on, as ForEachNoted does.
template <class Visitor>
ErrorCode CInterferenceGraph::ForEachNeighbour(uint32_t group, uint32_t firstRegister, Visitor visit)
{
    const SRegisterGroup& asking = Group(group);
    if (asking.count == 1) {
        ForEachRun(asking.first, firstRegister, [&](uint32_t other, uint32_t first, uint32_t last) {
            if (other != group)
                visit(other, last - first + 1);
        });
        return ErrorCode::Success;
    }
    ErrorCode status = neighbours_.Resize(GroupCount());
    for (uint32_t i = 0; i < asking.count && Ok(status); ++i)
        ForEachRun(asking.first + i, firstRegister, [&](uint32_t other, uint32_t first, uint32_t last) {
            const uint32_t zero = Group(other).first + i;
            if (other != group)
                Merge(status, NoteNeighbour(other, static_cast<int32_t>(first - zero),
                                            static_cast<int32_t>(last - zero)));
        });
    if (Ok(status))
        ForEachNoted(visit);
    return status;
}

ErrorCode CInterferenceGraph::ComputeDegrees()
{
    for (uint32_t i = 0; i < GroupCount(); ++i)
        Group(i).degree = 0;
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < GroupCount() && Ok(status); ++i) {
        SRegisterGroup& group = Group(i);
        status = ForEachNeighbour(i, group.End(), [&](uint32_t other, uint32_t places) {
            group.degree += DegreeFrom(group, places);
            Group(other).degree += DegreeFrom(Group(other), places);
        });
    }
    return status;
}

ErrorCode CInterferenceGraph::RemoveGroup(uint32_t group, const CSparseSet& uncertain)
{
    // A group has many neighbours, of which in the end hardly one is uncertain: then the uncertain ones are
    // tested.
    constexpr uint32_t kFewToAsk = 32;
    changed_.Clear();
    ErrorCode status = ErrorCode::Success;
    const auto forget = [&](uint32_t other, uint32_t places) {
        if (!uncertain.Contains(other))
            return;
        SRegisterGroup& neighbour = Group(other);
        neighbour.degree -= std::min(neighbour.degree, DegreeFrom(neighbour, places));
        Merge(status, changed_.PushBack(other));
    };
    SRegisterGroup& gone = Group(group);
    gone.degree = 0;
    if (uncertain.Size() > kFewToAsk) {
        const ErrorCode visited = ForEachNeighbour(group, 0, forget);
        Merge(status, visited);
        return status;
    }
    status = neighbours_.Resize(GroupCount());
    for (const uint32_t other : uncertain)
        for (uint32_t i = 0; i < gone.count; ++i)
            for (uint32_t k = 0; k < Group(other).count && Ok(status); ++k)
                if (rows_.Test(gone.first + i, Group(other).first + k))
                    status = NoteNeighbour(other, static_cast<int32_t>(k - i), static_cast<int32_t>(k - i));
    if (Ok(status))
        ForEachNoted(forget);
    return status;
}

std::optional<float> CInterferenceGraph::SpillCost(const SRegisterGroup& group,
                                                   const CDynamicBitSet& unspillable)
{
    uint32_t reg = group.first;
    while (reg < group.End() && unspillable.Test(reg))
        ++reg;
    if (reg == group.End())
        return {};
    // Other sizes need several scratch messages.
    const bool isOneMessage = std::has_single_bit(group.count) && group.count <= 8;
    return group.cost / std::max(group.savedDegree, 1u) * (isOneMessage ? 1.0f : 100.0f);
}

uint32_t CInterferenceGraph::PlaceWhereFree(const SRegisterGroup& group, const SRegisterPlaces& file,
                                            const SRegisterSearch& search)
{
    if (!Ok(blocked_.Resize(std::max(blocked_.Size(), file.limit))))
        return file.limit;
    std::fill_n(blocked_.begin(), file.limit, 0);
    for (uint32_t i = 0; i < group.count; ++i) {
        rows_.ForEachFrom(group.first + i, 0, [&](uint32_t reg) {
            const uint32_t start = file.places[reg] - i;
            const bool isOwn = reg - group.first < group.count;
            if (!isOwn && start < file.limit)
                blocked_[start] = 1;
        });
    }
    return PlaceAtFirst(group, file, search, [this](uint32_t place) { return blocked_[place] != 0; });
}

ErrorCode CInterferenceGraph::CollectCandidates(uint32_t index, const SRegisterPlaces& file,
                                                const Eviction& eviction, Array<Candidate>& candidates)
{
    const SRegisterGroup& group = Group(index);
    ErrorCode status = candidates.Resize(file.limit - group.count + 1);
    if (!Ok(status))
        return status;
    for (Candidate& candidate : candidates)
        candidate.canMoveThem = eviction.mayMove;

    const auto addOccupant = [&](Candidate& candidate, uint32_t other) {
        Array<uint32_t>& occupants = candidate.occupants;
        if (!occupants.Empty() && occupants.Back() == other)
            return;
        // Each occupant looks for a new place by itself, so that no two may interfere. With many it hardly
        // works out.
        constexpr uint32_t kMostToMove = 32;
        if (candidate.canMoveThem)
            candidate.canMoveThem = !eviction.fixedGroups.Contains(other) && occupants.Size() < kMostToMove &&
                                    std::ranges::none_of(occupants, [&](uint32_t occupant) {
                                        return RangesInterfere(Group(occupant), Group(other));
                                    });
        Merge(status, occupants.PushBack(other));
    };
    const ErrorCode visited = ForEachNeighbour(index, 0, [&](uint32_t other, uint32_t) {
        const SRegisterGroup& neighbour = Group(other);
        for (uint32_t i = 0; i < group.count; ++i) {
            const uint32_t own = group.first + i;
            for (uint32_t reg = neighbour.first; reg < neighbour.End(); ++reg) {
                const uint32_t start = file.places[reg] - i;
                if (start < candidates.Size() && MayStartAt(group, start) && rows_.Test(own, reg))
                    addOccupant(candidates[start], other);
            }
        }
    });
    Merge(status, visited);
    return status;
}

// Places the group at this start if all neighbours that lie there find other places.
ErrorCode CInterferenceGraph::MoveNeighbours(const SRegisterGroup& group, uint32_t start,
                                             const SRegisterPlaces& file, const Array<uint32_t>& neighbours,
                                             bool& placed)
{
    Place(group, file.places, start);
    Array<uint32_t> newPlaces;
    for (const uint32_t neighbour : neighbours) {
        const uint32_t place = PlaceWhereFree(Group(neighbour), file, {.useBank = true, .probe = true});
        if (place == file.limit) {
            Unplace(group, file);
            return hemmedIn_.Insert(neighbour);
        }
        if (!Ok(newPlaces.PushBack(place)))
            return ErrorCode::OutOfMemory;
    }
    for (uint32_t i = 0; i < newPlaces.Size(); ++i)
        Place(Group(neighbours[i]), file.places, newPlaces[i]);
    placed = true;
    return ErrorCode::Success;
}

ErrorCode CInterferenceGraph::PlaceWithNeighbours(const SRegisterGroup& group, const SRegisterPlaces& file,
                                                  const Array<Candidate>& candidates, bool& placed)
{
    // Groups that live long are in the way of most others, and searches for their places take longest. Those
    // that found none before are tried again only when nothing else helps.
    ErrorCode status = ErrorCode::Success;
    const auto isHemmedIn = [this](uint32_t occupant) { return hemmedIn_.Contains(occupant); };
    for (const bool asksAll : {false, true})
        for (uint32_t start = FirstStart(group); start < candidates.Size() && !placed && Ok(status);
             start += Stride(group))
            if (const Candidate& candidate = candidates[start];
                candidate.canMoveThem && (asksAll || std::ranges::none_of(candidate.occupants, isHemmedIn)))
                status = MoveNeighbours(group, start, file, candidate.occupants, placed);
    return status;
}

ErrorCode CInterferenceGraph::PlaceWithEviction(uint32_t index, const SRegisterPlaces& file,
                                                const Eviction& eviction)
{
    const SRegisterGroup& group = Group(index);
    Array<Candidate> candidates;
    ErrorCode status = ErrorCode::Success;
    bool placed = false;
    if (group.count <= file.limit)
        status = CollectCandidates(index, file, eviction, candidates);
    if (Ok(status) && eviction.mayMove)
        status = PlaceWithNeighbours(group, file, candidates, placed);
    if (!Ok(status) || placed)
        return status;

    // A group that gains nothing from being spilled may evict any others that do.
    constexpr float kAnything = std::numeric_limits<float>::infinity();
    float cheapest = SpillCost(group, eviction.unspillable).value_or(kAnything);
    uint32_t winner = candidates.Size();
    for (uint32_t start = FirstStart(group); start < candidates.Size(); start += Stride(group)) {
        float cost = 0;
        for (const uint32_t occupant : candidates[start].occupants)
            cost += SpillCost(Group(occupant), eviction.unspillable).value_or(kAnything);
        if (cost < cheapest) {
            cheapest = cost;
            winner = start;
        }
    }

    eviction.spilledSome = true;
    if (winner == candidates.Size())
        return AddTo(eviction.spilled, group);
    for (const uint32_t occupant : candidates[winner].occupants) {
        Unplace(Group(occupant), file);
        Merge(status, AddTo(eviction.spilled, Group(occupant)));
    }
    Place(group, file.places, winner);
    return status;
}

} // namespace OXA
