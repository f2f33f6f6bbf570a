// Gives groups of registers their places in the order in which their values begin, and chooses the ones that
// must leave the register file where it is full.
//
// In the words of the literature: a place is a physical register, values that leave are spilled, and homeless
// ones found no register.
#pragma once

#include "passes/regalloc/scan/payload_places.h"
#include "support/bit_set.h"
#include "support/hash_map.h"
#include "support/sparse_set.h"

#include <algorithm>
#include <span>

namespace OXA {

class CConstantDefinitions;
class CSpillCosts;
class CTranslationContext;

class CRangePlacement
{
public:
    // Settled registers were spilled already.
    CRangePlacement(const CTranslationContext& context, const CLiveRanges& ranges, const SPlacingRules& rules,
                    const CDynamicBitSet& settled)
        : context_(context), ranges_(ranges), rules_(rules), settled_(settled),
          unplaced_(std::max(rules.registers, rules.extraRegisters)), ordinary_(ranges), extra_(ranges),
          payloads_(ranges, ordinary_)
    {
    }

    // Urgent groups are placed first, the last one of them before the others. With the costs, groups may be
    // spilled to make room for those that find no place.
    ErrorCode Run(const CSpillCosts* costs, const CConstantDefinitions* constants, const CSparseSet& urgent);

    Array<uint32_t> places;             // by register; a spilled one has its place until it leaves
    uint32_t mostHomeless = UINT32_MAX; // gives up where more groups find no place
    // A group that finds no place is placed before those in front of it, which spares a long program another
    // order. Needs groups that may be repacked, and none that keep their places or are spilled.
    bool goesBack = false;
    // Behind the urgent groups, those that can't leave the register file choose their places, long ones
    // first. All others make way for them. Needs the costs.
    bool beginsWithStaying = false;
    uint32_t registersUsed = 0;
    bool hasPlaces = false;   // for all that is not spilled
    Array<uint32_t> homeless; // the groups that found no place
    CDynamicBitSet spilled;
    bool hasSpills = false;
    Array<uint32_t> leaving; // by register, see SSpillRequest
    // Counts the free registers, see SSpillRequest::room. Spilled values take some only if they leave late.
    Array<uint32_t> FindRoom(bool leavesLate, ErrorCode& status) const;

private:
    static constexpr int32_t kNowhere = COccupiedPlaces::kNowhere;
    static constexpr float kNever = std::numeric_limits<float>::infinity();

    // The part of a group's spill cost that is the same wherever it leaves.
    struct SLeaving
    {
        float surcharge = 0;
        float cost = 0;
        int32_t last = 0; // where the group is needed last
    };

    // Groups that are in the way of another one, and their places. That one comes behind them.
    struct SMoves
    {
        static constexpr uint32_t kMost = 4;
        struct SMove
        {
            const SRegisterGroup* group;
            uint32_t place;
            uint32_t newPlace;
        } all[kMost + 1];
        uint32_t count = 0;

        bool Contains(const SRegisterGroup& group) const
        {
            return std::any_of(all, all + count, [&group](const auto& move) { return move.group == &group; });
        }
    };

    bool PlaceFixedGroups();
    bool SpillInputs(uint32_t reg);
    bool IsOver() const { return !Ok(status_) || homeless.Size() > mostHomeless; }
    void PlaceAhead(uint32_t index);
    void PlaceStaying();
    void KeepPlaces();
    void PlaceOthers();
    uint32_t GoBack(uint32_t index);
    bool Place(const SRegisterGroup& group);
    void Occupy(COccupiedPlaces& file, const SRegisterGroup& group);
    void Leave(COccupiedPlaces& file, const SRegisterGroup& group);
    uint32_t FindPlace(const SRegisterGroup& group, COccupiedPlaces& file, uint32_t limit,
                       const SRegisterSearch& search, const SPlaceRun& spared);
    uint32_t PlaceWithOriginals(const SRegisterGroup& group, const COccupiedPlaces& file, uint32_t limit,
                                const SPlaceRun& spared);
    uint32_t PlaceWhereFilled(const SRegisterGroup& group, uint32_t limit);
    void NotePayload(const SRegisterGroup& group);
    bool Rotates() const;
    uint32_t Repack(const SRegisterGroup& group, COccupiedPlaces& file, uint32_t limit);
    bool CollectMoves(const SRegisterGroup& group, const COccupiedPlaces& file, uint32_t start,
                      SMoves& others) const;
    bool Move(const SRegisterGroup& group, COccupiedPlaces& file, uint32_t limit, uint32_t start,
              SMoves& others);
    bool FitsBeside(const SMoves& others, uint32_t index, uint32_t place) const;
    uint32_t FindNewPlace(const SMoves& others, uint32_t index, const COccupiedPlaces& file, uint32_t limit);
    std::span<const uint32_t> FindFreeStarts(const SRegisterGroup& group, const COccupiedPlaces& file);
    SLeaving LeavingOf(const SRegisterGroup& group) const;
    float CostOf(uint32_t reg) const;
    bool IsFixed(const SRegisterGroup& group) const;
    bool MustStay(const SRegisterGroup& group) const; // where it is, unless it is spilled
    uint32_t MakeRoom(const SRegisterGroup& group, COccupiedPlaces& file, uint32_t limit);
    void Spill(const SRegisterGroup& group, COccupiedPlaces& file);

    const CTranslationContext& context_;
    const CLiveRanges& ranges_;
    const SPlacingRules& rules_;
    const CDynamicBitSet& settled_;
    const uint32_t unplaced_;
    const CSpillCosts* costs_ = nullptr;
    const CConstantDefinitions* constants_ = nullptr; // null when none may be loaded again
    ErrorCode status_ = ErrorCode::Success;
    COccupiedPlaces ordinary_;
    COccupiedPlaces extra_;
    CPayloadPlaces payloads_;
    uint32_t nextStart_ = 0;   // among the ordinary places, where the next search begins
    Array<SLeaving> leavings_; // by register
    Array<float> leastCosts_;  // by place: what it costs at least to make room there
    uint32_t triedMoves_ = 0;
    // What FindFreeStarts found since a group left its place: the number of starts, then these.
    Array<uint32_t> freeStarts_;
    HashMap<uint32_t, uint32_t> startsOf_; // where they begin, by the group's first register

    CDynamicBitSet ahead_;         // groups that chose their places before the others
    uint32_t placedAgain_ = 0;     // groups
    int32_t banksFrom_ = kNowhere; // banks are balanced behind it
    int32_t start_ = kNowhere;     // of the group at hand
};

} // namespace OXA
