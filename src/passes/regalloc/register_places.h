// The register file while values get their places, whichever allocator chooses them.
#pragma once

#include "passes/regalloc/register_groups.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <span>

namespace OXA {

class CIRProgram;
struct SCompileOptions;

struct SRegisterBudget
{
    uint32_t registers = 0;
    uint32_t extraRegisters = 0; // flags
    // Room for spilled values in the thread's memory; without a limit unless the caller names one.
    uint32_t scratchRegisters = INT32_MAX;
    uint32_t simdWidth = 0;
    // Otherwise a program that needs more registers is left as it is, for the driver to translate again.
    bool maySpill = true;
};

// How an allocator is to choose places.
struct SPlacingRules
{
    SPlacingRules(const CIRProgram& program, const SRegisterBudget& budget, const SCompileOptions& options);

    uint32_t registers;      // ordinary ones that there are
    uint32_t extraRegisters; // flags
    bool balancesBanks;
    bool rotates; // goes on behind the last place, so that neighbouring values don't wait for one another
    bool rotatesBehindSamples = false; // rotates only there, for their results come late
    bool repacks = false; // groups in the way of a run of registers may get other places, which takes longer
    bool maySpill;        // otherwise only flags are spilled, and constants, which are loaded again
    // Inputs that left their places have registers from this one on; 0 for none. See MoveInputs.
    uint32_t movedInputs = 0;
    uint32_t inputs; // registers of the payload, which come before all others
    // By register: 1 + the place that it had before others were spilled, or that it gets so that others have
    // room, see CValueMoves. 0 for none.
    const Array<uint32_t>* newPlaces = nullptr;
    bool keepsPlaces = false; // groups that have new places get them first, the others what is left

    // The place to try first. For a moved input that is where it arrives, which saves its copy.
    std::optional<uint32_t> OldPlaceOf(const SRegisterGroup& group) const
    {
        if (const uint32_t chosen = newPlaces ? newPlaces->Get(group.first) : 0)
            return chosen - 1;
        const uint32_t place = group.first - movedInputs;
        return movedInputs != 0 && place < inputs ? std::optional(place) : std::nullopt;
    }
};

struct SRegisterPlaces
{
    uint32_t limit = 0;      // registers that this file has
    uint32_t unplaced = 0;   // stands for no place; not below any limit
    Array<uint32_t>& places; // by register
};

// Sets of 64 places that lie side by side, the first one at a multiple of 64.
using PlaceBits = uint64_t;
constexpr uint32_t kPlaceBits = 64;

struct SRegisterSearch
{
    uint32_t start = 0; // behind the last register, the search goes on at the first one
    bool useBank = false;
    bool probe = false;                    // leaves the places as they are
    std::span<const PlaceBits> taken = {}; // places that are blocked for certain, set by set
};

constexpr uint32_t kBanks = 4;

// The bank that a place in the register file belongs to. An instruction reads two registers at once
// when their banks differ.
constexpr uint32_t BankOf(uint32_t place) { return (place >> 5 & 2) + (place & 1); }

constexpr uint32_t kBankSets = 4; // sets of places, behind which the banks repeat
// The places of each bank, by set.
constexpr auto kPlacesOfBanks = [] {
    std::array<std::array<PlaceBits, kBanks>, kBankSets> places{};
    for (uint32_t place = 0; place < kBankSets * kPlaceBits; ++place)
        places[place / kPlaceBits][BankOf(place)] |= PlaceBits{1} << place % kPlaceBits;
    return places;
}();

// The places of a set from one place up to another, which is not among them.
constexpr PlaceBits PlacesBetween(uint32_t set, uint32_t from, uint32_t to)
{
    const uint32_t first = set * kPlaceBits;
    PlaceBits places = ~PlaceBits{0};
    if (from > first)
        places <<= from - first;
    if (to < first + kPlaceBits)
        places &= ~(~PlaceBits{0} << (to - first));
    return places;
}

// An aligned group may start at every second place.
constexpr uint32_t Stride(const SRegisterGroup& group)
{
    return group.alignment == RegisterAlignment::Any ? 1 : 2;
}
constexpr uint32_t FirstStart(const SRegisterGroup& group)
{
    return group.alignment == RegisterAlignment::Odd;
}

constexpr bool MayStartAt(const SRegisterGroup& group, uint32_t place)
{
    return (place - FirstStart(group)) % Stride(group) == 0;
}

void Place(const SRegisterGroup& group, Array<uint32_t>& places, uint32_t start);
void Unplace(const SRegisterGroup& group, const SRegisterPlaces& file);

// Places the group at the first start that is not blocked, if possible in the bank that it would like.
// Returns the start, or the limit where all are blocked.
template <class IsBlocked>
uint32_t PlaceAtFirst(const SRegisterGroup& group, const SRegisterPlaces& file, const SRegisterSearch& search,
                      IsBlocked isBlocked)
{
    if (group.count > file.limit) // the end of the search would lie below 0
        return file.limit;
    uint8_t bank = search.useBank ? group.bank : kNoBank;
    if (bank != kNoBank && group.alignment != RegisterAlignment::Any)
        bank = (bank & 2) | FirstStart(group);

    constexpr PlaceBits kEven = 0x5555555555555555;
    const PlaceBits aligned = Stride(group) == 1 ? ~PlaceBits{0} : kEven << FirstStart(group);
    const auto wantedOf = [&](uint32_t set, uint32_t from, uint32_t to) {
        return PlacesBetween(set, from, to) & aligned &
               (set < search.taken.size() ? ~search.taken[set] : ~PlaceBits{0}) &
               (bank == kNoBank ? ~PlaceBits{0} : kPlacesOfBanks[set % kBankSets][bank]);
    };
    const auto searchUpTo = [&](uint32_t from, uint32_t to) {
        for (uint32_t set = from / kPlaceBits; set * kPlaceBits < to; ++set)
            for (PlaceBits left = wantedOf(set, from, to); left != 0; left &= left - 1)
                if (const uint32_t place = set * kPlaceBits + std::countr_zero(left); !isBlocked(place))
                    return place;
        return file.limit;
    };
    const uint32_t end = file.limit - group.count + 1;
    const uint32_t start = Stride(group) == 1 ? search.start : search.start & ~1u;
    const uint32_t wrapped = std::min(search.start, end);
    uint32_t found = file.limit;
    for (const auto& [from, to] : {std::pair(start, end), {0u, wrapped}})
        if (found == file.limit)
            found = searchUpTo(from, to);
    if (found == file.limit && bank != kNoBank) {
        // No start in this bank is free: takes the last one that the search would meet in any other.
        bank = kNoBank;
        const auto searchDownTo = [&](uint32_t from, uint32_t to) {
            for (uint32_t set = to / kPlaceBits + 1; set-- > from / kPlaceBits;)
                for (PlaceBits left = wantedOf(set, from, to); left != 0; left ^= std::bit_floor(left))
                    if (const uint32_t place = set * kPlaceBits + std::bit_width(left) - 1; !isBlocked(place))
                        return place;
            return file.limit;
        };
        found = searchDownTo(0, wrapped);
        if (found == file.limit)
            found = searchDownTo(start, end);
    }
    if (found != file.limit && !search.probe)
        Place(group, file.places, found);
    return found;
}

// The message that ends the thread lies at the end of the file.
void PlaceLastMessage(const CRegisterGroupSet& groups, const SRegisterPlaces& file);

// Operands name the places of their registers from here on. Fails when one has none.
ErrorCode ApplyPlaces(CIRProgram& program, const Array<uint32_t>& places, uint32_t registers,
                      uint32_t extraRegisters);

} // namespace OXA
