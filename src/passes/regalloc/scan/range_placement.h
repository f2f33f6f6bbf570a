// Gives groups of registers their places in the order in which their values begin, and chooses the ones that
// must leave the register file where it is full.
//
// In the words of the literature: a place is a physical register, an occupant a live interval in it, and a
// gap a part of the code where the register is free. Values that leave are spilled, and homeless ones found
// no register.
#pragma once

#include "passes/regalloc/live_ranges.h"
#include "passes/regalloc/register_places.h"
#include "support/bit_set.h"
#include "support/sparse_set.h"

#include <algorithm>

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
          unplaced_(std::max(rules.registers, rules.extraRegisters))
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
    uint32_t registersUsed = 0;
    bool hasPlaces = false;   // for all that is not spilled
    Array<uint32_t> homeless; // the groups that found no place
    CDynamicBitSet spilled;
    bool hasSpills = false;
    Array<uint32_t> leaving; // by register, see SSpillRequest
    // Counts the free registers, see SSpillRequest::room. Spilled values take some only if they leave late.
    Array<uint32_t> FindRoom(bool leavesLate, ErrorCode& status) const;

private:
    static constexpr int32_t kNowhere = std::numeric_limits<int32_t>::min(); // in front of the whole program
    static constexpr float kNever = std::numeric_limits<float>::infinity();

    // A register that has a place, and the live interval in which it needs it.
    struct SOccupant
    {
        uint32_t reg = CLiveRanges::kNone;
        int32_t first = 0; // where the interval begins and ends
        int32_t last = 0;
        uint32_t longer = 0; // behind the index of the nearest earlier occupant that ends later; 0: none
    };
    // Where a value is written, and the register whose value it takes over, if any.
    struct SBeginning
    {
        int32_t position = kNowhere;
        uint32_t original = CLiveRanges::kNone;
    };
    struct SValue
    {
        uint32_t reg = 0;
        int32_t first = 0;
        int32_t last = 0;

        // Whether this value is alive where the other one is written, unless that one takes it over.
        bool IsInTheWayOf(const SBeginning& value) const
        {
            return first < value.position && value.position <= last && reg != value.original;
        }
    };
    class SOccupants
    {
    public:
        uint32_t CountBehind(int32_t position) const { return all_.Size() - CountUpTo(position); }
        // Where the next occupant begins.
        int32_t NextBehind(int32_t position) const
        {
            const uint32_t count = CountUpTo(position);
            return count < all_.Size() ? all_[count].first : std::numeric_limits<int32_t>::max();
        }
        void Add(const SOccupant& occupant, ErrorCode& status);
        bool Remove(uint32_t reg); // false when it is not among them
        void Clear() { all_.Clear(); }
        // Forgets the occupants that end in front of a position, once these may be half of all.
        void Pass(int32_t position);
        // Visits the occupants that begin behind `behind` and are needed somewhere from `first` to `last`,
        // until one is wanted. Those that begin last come first, for they are in the way most often.
        template <class Visit>
        const SOccupant* Find(int32_t first, int32_t last, Visit isWanted, int32_t behind) const
        {
            for (uint32_t i = CountUpTo(last); i > 0;) {
                const SOccupant& occupant = all_[i - 1];
                if (occupant.first <= behind)
                    break;
                if (occupant.last < first) {
                    i = occupant.longer;
                    continue;
                }
                if (isWanted(occupant))
                    return &occupant;
                --i;
            }
            return nullptr;
        }

    private:
        // Counts the occupants that begin at the position or in front of it.
        uint32_t CountUpTo(int32_t position) const
        {
            if (all_.Empty() || all_.Back().first <= position)
                return all_.Size();
            const SOccupant* later = std::ranges::upper_bound(all_, position, {}, &SOccupant::first);
            return static_cast<uint32_t>(later - all_.begin());
        }
        void MeasureFrom(uint32_t index);

        Array<SOccupant> all_; // in the order of the code
        uint32_t most_ = 0;    // with fewer occupants, Pass forgets none
    };
    // A part of the code in which a place is free. With a sample it is so only for registers that spare it
    // (see SpareEachOther): thousands of occupants may hold values there for channels that wait elsewhere.
    struct SGap
    {
        int32_t first = 0;
        int32_t last = kNowhere;
        uint32_t sample = CLiveRanges::kNone;

        bool Covers(int32_t start, int32_t end) const { return first <= start && end <= last; }
        bool IsEmpty() const { return last < first; }
        bool MaySpare() const { return sample != CLiveRanges::kNone; }
    };
    // The occupants of a place, in two lists. Where most groups keep their old places, the others are placed
    // in a second pass over the code. In a single list, each of them would move all occupants behind it.
    class SPlace
    {
    public:
        void Add(const SOccupant& occupant, ErrorCode& status)
        {
            last_ = std::max(last_, occupant.last);
            const bool fitsFirst = first_.CountBehind(occupant.first) <= others_.CountBehind(occupant.first);
            (fitsFirst ? first_ : others_).Add(occupant, status);
        }
        int32_t NextBehind(int32_t position) const
        {
            return std::min(first_.NextBehind(position), others_.NextBehind(position));
        }
        void Remove(uint32_t reg)
        {
            if (rival.reg == reg)
                rival = {};
            if (!first_.Remove(reg))
                others_.Remove(reg);
        }
        void Pass(int32_t position)
        {
            if (last_ < position) { // as most do
                first_.Clear();
                others_.Clear();
                return;
            }
            first_.Pass(position);
            others_.Pass(position);
        }
        template <class Visit>
        const SOccupant* Find(int32_t first, int32_t last, Visit isWanted, int32_t behind = kNowhere) const
        {
            if (last_ < first)
                return nullptr;
            const SOccupant* const found = others_.Find(first, last, isWanted, behind);
            return found ? found : first_.Find(first, last, isWanted, behind);
        }

        mutable SGap gap;
        mutable SOccupant rival; // the occupant that FindAmongMany last found in the way

    private:
        SOccupants first_;
        SOccupants others_;
        int32_t last_ = kNowhere; // no occupant is needed behind it
    };
    // The occupants of a crowded place. Where thousands of jumps lead around one another, as many values wait
    // in one place for channels that are elsewhere. A register that spares these, as the sample does, can
    // only conflict with them where they are alive.
    struct SCrowd
    {
        uint32_t sample = CLiveRanges::kNone; // the first register that joined
        SPlace alive;                         // registers that spare the sample, once for each live segment
        SPlace others;
    };
    struct SFile
    {
        Array<SPlace> all;
        mutable Array<SCrowd> crowds; // by place; empty until FindCrowd needs one
        Array<SValue> known;          // by place: a value that lies there
        uint32_t start = 0;           // of the next search

        // Places that are taken from behind `takenAfter` up to `takenUntil`, which most searches can skip.
        Array<PlaceBits> taken;
        int32_t takenAfter = 0;
        int32_t takenUntil = 0;

        void Take(uint32_t place)
        {
            taken[place / kPlaceBits] |= PlaceBits{1} << place % kPlaceBits;
            takenAfter = std::max(takenAfter, known[place].first);
        }
        void MayBeFree(uint32_t place) { taken[place / kPlaceBits] &= ~(PlaceBits{1} << place % kPlaceBits); }
    };

    // The part of a group's spill cost that is the same wherever it leaves.
    struct SLeaving
    {
        float surcharge = 0;
        float cost = 0;
        int32_t last = 0; // where the group is needed last
    };

    // Groups that are in the way of another one, and their places.
    struct SMoves
    {
        static constexpr uint32_t kMost = 4;
        struct
        {
            const SRegisterGroup* group;
            uint32_t place;
        } all[kMost];
        uint32_t count = 0;

        bool Contains(const SRegisterGroup& group) const
        {
            return std::any_of(all, all + count, [&group](const auto& move) { return move.group == &group; });
        }
    };

    bool PlaceFixedGroups();
    bool SpillInputs(const SPlace& place, uint32_t reg);
    bool IsOver() const { return !Ok(status_) || homeless.Size() > mostHomeless; }
    void KeepPlaces();
    void PlaceOthers();
    uint32_t GoBack(uint32_t index);
    SBeginning BeginningOf(const SRegisterGroup& group) const; // of its first register
    static void FindTaken(SFile& file, int32_t position);
    bool Place(const SRegisterGroup& group);
    // An occupant that must not share its place with the register; null when the place is free for it.
    const SOccupant* FindConflict(const SPlace& place, uint32_t reg) const
    {
        const int32_t first = ranges_.FirstOf(reg), last = ranges_.LastOf(reg);
        if (place.gap.Covers(first, last) &&
            (!place.gap.MaySpare() || ranges_.SpareEachOther(place.gap.sample, reg)))
            return nullptr;
        constexpr uint32_t kFew = 2;
        uint32_t asked = 0;
        const SOccupant* const found = place.Find(first, last, [&](const SOccupant& occupant) {
            return ++asked > kFew || ranges_.Interferes(occupant.reg, reg);
        });
        return asked <= kFew ? found : FindAmongMany(place, reg);
    }
    template <class Visit>
    const SOccupant* FindConflict(const SPlace& place, uint32_t reg, Visit isWanted) const
    {
        return place.Find(ranges_.FirstOf(reg), ranges_.LastOf(reg), [&](const SOccupant& occupant) {
            return ranges_.Interferes(occupant.reg, reg) && isWanted(occupant);
        });
    }
    const CLiveRanges::Segment* PartFrom(const SGap& gap, uint32_t reg, int32_t position) const;
    void FindGap(const SPlace& place, uint32_t reg) const;
    void Narrow(SGap& gap, uint32_t reg) const;
    const SOccupant* FindAmongMany(const SPlace& place, uint32_t reg) const;
    const SOccupant* FindFarConflict(const SPlace& place, uint32_t reg) const;
    const SCrowd* FindCrowd(const SPlace& place, const SFile& file) const; // null without memory
    ErrorCode Join(SCrowd& crowd, uint32_t reg) const;
    void Occupy(SFile& file, uint32_t reg);
    void Occupy(SFile& file, const SRegisterGroup& group);
    void Leave(SFile& file, const SRegisterGroup& group);
    uint32_t FindPlace(const SRegisterGroup& group, SFile& file, uint32_t limit,
                       const SRegisterSearch& search);
    bool IsFree(const SRegisterGroup& group, const SFile& file, uint32_t start, uint32_t i = 0) const;
    uint32_t PlaceWithOriginals(const SRegisterGroup& group, const SFile& file, uint32_t limit);
    bool Rotates() const;
    uint32_t Repack(const SRegisterGroup& group, SFile& file, uint32_t limit);
    bool CollectMoves(const SRegisterGroup& group, const SFile& file, uint32_t start, SMoves& others) const;
    bool Move(const SRegisterGroup& group, SFile& file, uint32_t limit, uint32_t start, const SMoves& others);
    SLeaving LeavingOf(const SRegisterGroup& group) const;
    float CostOf(uint32_t reg) const;
    bool IsFixed(const SRegisterGroup& group) const;
    bool MustStay(const SRegisterGroup& group) const; // where it is, unless it is spilled
    uint32_t MakeRoom(const SRegisterGroup& group, SFile& file, uint32_t limit);
    void Spill(const SRegisterGroup& group, SFile& file);

    const CTranslationContext& context_;
    const CLiveRanges& ranges_;
    const SPlacingRules& rules_;
    const CDynamicBitSet& settled_;
    const uint32_t unplaced_;
    const CSpillCosts* costs_ = nullptr;
    const CConstantDefinitions* constants_ = nullptr; // null when none may be loaded again
    ErrorCode status_ = ErrorCode::Success;
    SFile ordinary_;
    SFile extra_;
    Array<SLeaving> leavings_; // by register
    Array<float> leastCosts_;  // by place: what it costs at least to make room there
    uint32_t triedMoves_ = 0;
    CDynamicBitSet ahead_;         // groups that chose their places before the others
    uint32_t placedAgain_ = 0;     // groups
    int32_t banksFrom_ = kNowhere; // banks are balanced behind it
    int32_t start_ = kNowhere;     // of the group at hand
    int32_t reached_ = kNowhere;   // no group that is still to be placed starts in front of it
};

} // namespace OXA
