// The places of a register file, and which registers need each of them when. Whoever gives registers their
// places asks here whether one is free: millions of times in a long program, where a place has had thousands
// of registers. So whatever is private here serves quick answers, and changes none.
//
// In the words of the literature: a place is a physical register, an occupant a live interval in it, and a
// gap a part of the code where the register is free.
#pragma once

#include "passes/regalloc/live_ranges.h"
#include "passes/regalloc/register_places.h"

#include <algorithm>
#include <limits>

namespace OXA {

struct SPlaceRun
{
    uint32_t first = 0; // may lie in front of 0, where the count reaches beyond that
    uint32_t count = 0;

    bool Contains(uint32_t place) const { return place - first < count; }
};

class COccupiedPlaces
{
public:
    static constexpr uint32_t kNone = CLiveRanges::kNone;                    // of all registers
    static constexpr int32_t kNowhere = std::numeric_limits<int32_t>::min(); // in front of the whole program

    explicit COccupiedPlaces(const CLiveRanges& ranges) : ranges_(ranges) {}
    ErrorCode Resize(uint32_t places);
    uint32_t Size() const { return all_.Size(); }

    ErrorCode Add(uint32_t reg, uint32_t place);
    void Remove(uint32_t reg, uint32_t place);
    // Registers that are added from now on start no earlier, so that those that end in front may be
    // forgotten.
    void Pass(int32_t position) { passed_ = position; }

    // A register that must not share its place with this one; kNone when the place is free for it.
    uint32_t FindConflict(uint32_t reg, uint32_t place) const
    {
        const SOccupant* const found = FindOccupant(all_[place], reg);
        return found ? found->reg : kNone;
    }
    // Whether a register was the last one that got this place, as far as that is known without a search.
    bool Holds(uint32_t place, uint32_t reg) const { return known_[place].reg == reg; }
    // Visits the registers that are in the way of a group, if it starts there, until one is wanted. Returns
    // whether one was.
    template <class Visit>
    bool VisitConflicts(const SRegisterGroup& group, uint32_t start, Visit isWanted) const
    {
        for (uint32_t i = 0; i < group.count; ++i) {
            const uint32_t reg = group.first + i;
            if (all_[start + i].Find(
                    ranges_.FirstOf(reg), ranges_.LastOf(reg), [&](const SOccupant& occupant) {
                        return ranges_.Interferes(occupant.reg, reg) && isWanted(occupant.reg);
                    }))
                return true;
        }
        return false;
    }
    bool IsFree(const SRegisterGroup& group, uint32_t start) const { return IsFreeFrom(0, group, start); }
    // Places the group at the first free start that the search finds, and that isn't spared. Returns that, or
    // the limit.
    uint32_t PlaceWhereFree(const SRegisterGroup& group, const SRegisterPlaces& file, SRegisterSearch search,
                            const SPlaceRun& spared);
    // Visits all starts up to the limit, each with a register that is in the group's way there, if one is
    // known without a search; otherwise kNone.
    template <class Visit>
    void ForEachStart(const SRegisterGroup& group, uint32_t limit, Visit visit) const
    {
        const SBeginning beginning = BeginningOf(group);
        for (uint32_t start = FirstStart(group); start + group.count <= limit; start += Stride(group))
            visit(start, known_[start].IsInTheWayOf(beginning) ? known_[start].reg : kNone);
    }

private:
    // A register that has a place, and the live interval in which it needs it.
    struct SOccupant
    {
        uint32_t reg = kNone;
        int32_t first = 0; // where the interval begins and ends
        int32_t last = 0;
        uint32_t longer = 0; // behind the index of the nearest earlier occupant that ends later; 0: none
    };
    // Where a value is written, and the register whose value it takes over, if any.
    struct SBeginning
    {
        int32_t position = kNowhere;
        uint32_t original = kNone;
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
        bool Remove(uint32_t reg, int32_t first); // false when it is not among them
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
        uint32_t sample = kNone;

        bool Covers(int32_t start, int32_t end) const { return first <= start && end <= last; }
        bool IsEmpty() const { return last < first; }
        bool MaySpare() const { return sample != kNone; }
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
        void Remove(uint32_t reg, int32_t first)
        {
            if (rival.reg == reg)
                rival = {};
            if (!first_.Remove(reg, first))
                others_.Remove(reg, first);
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
        uint32_t sample = kNone; // the first register that joined
        SPlace alive;            // registers that spare the sample, once for each live segment
        SPlace others;
    };

    bool IsFreeFrom(uint32_t i, const SRegisterGroup& group, uint32_t start) const
    {
        for (; i < group.count; ++i)
            if (FindOccupant(all_[start + i], group.first + i))
                return false;
        return true;
    }
    // An occupant that must not share its place with the register; null when the place is free for it.
    const SOccupant* FindOccupant(const SPlace& place, uint32_t reg) const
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
    const SOccupant* FindAmongMany(const SPlace& place, uint32_t reg) const;
    const SOccupant* FindFarConflict(const SPlace& place, uint32_t reg) const;
    const CLiveRanges::Segment* PartFrom(const SGap& gap, uint32_t reg, int32_t position) const;
    void FindGap(const SPlace& place, uint32_t reg) const;
    void Narrow(SGap& gap, uint32_t reg) const;
    const SCrowd* FindCrowd(const SPlace& place) const; // null without memory
    ErrorCode Join(SCrowd& crowd, uint32_t reg) const;
    SBeginning BeginningOf(const SRegisterGroup& group) const; // of its first register
    void FindTaken(int32_t position);
    void Take(uint32_t place)
    {
        taken_[place / kPlaceBits] |= PlaceBits{1} << place % kPlaceBits;
        takenAfter_ = std::max(takenAfter_, known_[place].first);
    }
    void MayBeFree(uint32_t place) { taken_[place / kPlaceBits] &= ~(PlaceBits{1} << place % kPlaceBits); }

    const CLiveRanges& ranges_;
    int32_t passed_ = kNowhere;
    // By place:
    Array<SPlace> all_;
    mutable Array<SCrowd> crowds_; // empty until FindCrowd needs one
    Array<SValue> known_;          // a value that lies there

    // Places that are taken from behind `takenAfter_` up to `takenUntil_`, which most searches can skip.
    Array<PlaceBits> taken_;
    int32_t takenAfter_ = 0;
    int32_t takenUntil_ = 0;
};

} // namespace OXA
