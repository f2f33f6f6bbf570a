// Tables of registers that get their numbers when somebody asks for them first.
//
//     NamedRegisters<4, 2> gather{names};       // 4 x 2 of them, in place
//     RegisterTable<2> inputs{names};           // sized later: inputs.Resize(count, 4)
//     const uint32_t reg = gather(channel, half);
//
// An index outside a table answers register 0 and takes no number.
#pragma once

#include "ir/register_numbers.h"
#include "support/arrays.h"

#include <algorithm>

namespace OXA {

// Where an entry lies in a table stored row after row; kNoEntry when it isn't one.
template <uint32_t Rank>
class TableShape
{
public:
    static constexpr uint32_t kNoEntry = UINT32_MAX;

    uint32_t extents[Rank ? Rank : 1] = {};

    template <class... Index>
    constexpr uint32_t EntryOf(Index... index) const
    {
        static_assert(sizeof...(Index) == Rank);
        uint32_t entry = 0;
        uint32_t dimension = 0;
        const bool inside = ((static_cast<uint32_t>(index) < extents[dimension] &&
                              (entry = entry * extents[dimension++] + static_cast<uint32_t>(index), true)) &&
                             ...);
        return inside ? entry : kNoEntry;
    }
};

template <uint32_t... Extents>
class NamedRegisters
{
public:
    explicit NamedRegisters(SRegisterNumbers& numbers) : numbers_(numbers) { Forget(); }
    NamedRegisters(const NamedRegisters&) = delete;
    NamedRegisters& operator=(const NamedRegisters&) = delete;

    template <class... Index>
    uint32_t operator()(Index... index)
    {
        const uint32_t entry = kShape.EntryOf(index...);
        return entry < kCount ? numbers_.Assign(entries_[entry]) : 0;
    }
    template <class... Index>
    bool IsAssigned(Index... index) const
    {
        const uint32_t entry = kShape.EntryOf(index...);
        return entry < kCount && entries_[entry] != kUnassignedRegister;
    }
    // Puts a register there that is known already.
    template <class... Index>
    void Set(uint32_t reg, Index... index)
    {
        if (const uint32_t entry = kShape.EntryOf(index...); entry < kCount)
            entries_[entry] = reg;
    }
    void Forget() { std::ranges::fill(entries_, kUnassignedRegister); }

private:
    static constexpr uint32_t kCount = (Extents * ... * 1);
    static constexpr TableShape<sizeof...(Extents)> kShape{{Extents...}};

    SRegisterNumbers& numbers_;
    uint32_t entries_[kCount];
};

enum class Numbering : uint8_t
{
    OneByOne,
    ByRow, // whoever asks for one register of a row numbers all, so that they lie side by side
};

template <uint32_t Rank>
class RegisterTable
{
public:
    explicit RegisterTable(SRegisterNumbers& numbers, Numbering numbering = Numbering::OneByOne)
        : numbers_(numbers), numbering_(numbering)
    {
    }

    // Forgets what the table held.
    template <class... Extent>
    ErrorCode Resize(Extent... extents)
    {
        static_assert(sizeof...(Extent) == Rank);
        entries_.Clear();
        shape_ = {};
        if (!Ok(entries_.Resize((static_cast<uint32_t>(extents) * ...))))
            return ErrorCode::OutOfMemory;
        shape_ = {{static_cast<uint32_t>(extents)...}};
        Forget();
        return ErrorCode::Success;
    }
    uint32_t Count(uint32_t dimension = 0) const { return shape_.extents[dimension]; }

    template <class... Index>
    uint32_t operator()(Index... index)
    {
        const uint32_t entry = shape_.EntryOf(index...);
        if (entry >= entries_.Size())
            return 0;
        if (numbering_ == Numbering::ByRow)
            AssignRow(entry);
        return numbers_.Assign(entries_[entry]);
    }
    template <class... Index>
    bool IsAssigned(Index... index) const
    {
        const uint32_t entry = shape_.EntryOf(index...);
        return entry < entries_.Size() && entries_[entry] != kUnassignedRegister;
    }
    template <class... Index>
    void Set(uint32_t reg, Index... index)
    {
        if (const uint32_t entry = shape_.EntryOf(index...); entry < entries_.Size())
            entries_[entry] = reg;
    }
    void Forget() { std::ranges::fill(entries_, kUnassignedRegister); }

private:
    void AssignRow(uint32_t entry)
    {
        const uint32_t size = entries_.Size() / shape_.extents[0];
        const uint32_t first = entry / size * size;
        if (entries_[first] == kUnassignedRegister)
            for (uint32_t i = first; i < first + size; ++i)
                numbers_.Assign(entries_[i]);
    }

    SRegisterNumbers& numbers_;
    const Numbering numbering_;
    TableShape<Rank> shape_;
    Array<uint32_t> entries_;
};

} // namespace OXA
