// The edges of an interference graph: a row of bits for each register.
#pragma once

#include "support/arrays.h"
#include "support/object_pool.h"

#include <bit>

namespace OXA {

// Registers that are alive at the same time have numbers close to each other, but for a few that live long.
// So the bit matrix is cut into small squares, of which only those with edges exist: the memory grows with
// the program, not with its square.
class InterferenceRows
{
public:
    InterferenceRows() = default;
    InterferenceRows(const InterferenceRows&) = delete;
    InterferenceRows& operator=(const InterferenceRows&) = delete;
    ~InterferenceRows() { Free(); }

    // Drops all edges, and makes room for this many registers.
    ErrorCode Reset(CObjectAllocator& pool, uint32_t registers);
    void Clear();

    bool Test(uint32_t reg, uint32_t other) const
    {
        const Square* square = Find(reg, other);
        return square && (square->rows[reg % kSide] >> (other % kSide) & 1) != 0;
    }
    // Whether the register has neighbours from one number up to below another.
    bool TestRange(uint32_t reg, uint32_t from, uint32_t to) const;
    // When memory runs out, the pool's status says so, and the edge is left out.
    void Add(uint32_t reg, uint32_t other)
    {
        if (Square* square = FindOrAdd(reg, other))
            square->rows[reg % kSide] |= uint64_t{1} << (other % kSide);
    }
    void Remove(uint32_t reg, uint32_t other)
    {
        if (Square* square = Find(reg, other))
            square->rows[reg % kSide] &= ~(uint64_t{1} << (other % kSide));
    }

    // Adds each edge that only the row of its higher register has to the row of the lower one.
    void CompletePairs();

    // The neighbours of one register become those of another.
    void Move(uint32_t from, uint32_t into);

    // Calls visit for every neighbour from a number on. The row must stay as it is meanwhile.
    template <class Visit>
    void ForEachFrom(uint32_t reg, uint32_t from, Visit visit) const
    {
        ForEachSquareFrom(reg, from, [&](const Square& square, uint32_t first) {
            uint64_t word = square.rows[reg % kSide];
            if (first < from)
                word &= ~uint64_t{0} << (from - first);
            for (; word != 0; word &= word - 1)
                visit(first + static_cast<uint32_t>(std::countr_zero(word)));
        });
    }

private:
    static constexpr uint32_t kSide = 64; // of a square in bits, and of a table in squares
    static constexpr uint32_t kTableSide = kSide * kSide;

    struct Square
    {
        uint64_t rows[kSide];
    };
    struct Table
    {
        uint64_t present[kSide]; // by row of squares
        Square* squares[kSide][kSide];
    };

    Table*& TableOf(uint32_t reg, uint32_t other) const
    {
        return tables_[reg / kTableSide * tablesPerRow_ + other / kTableSide];
    }
    Square* Find(uint32_t reg, uint32_t other) const
    {
        const Table* table = TableOf(reg, other);
        return table ? table->squares[reg / kSide % kSide][other / kSide % kSide] : nullptr;
    }
    Square* FindOrAdd(uint32_t reg, uint32_t other)
    {
        Square* square = Find(reg, other);
        return square ? square : AddSquare(reg, other);
    }
    Square* AddSquare(uint32_t reg, uint32_t other);

    // Visits the squares in the register's row, each with the number of its first column.
    template <class Visit>
    void ForEachSquareFrom(uint32_t reg, uint32_t from, Visit visit) const
    {
        const uint32_t row = reg / kSide % kSide;
        for (uint32_t i = from / kTableSide; i < tablesPerRow_; ++i) {
            const Table* table = TableOf(reg, i * kTableSide);
            if (!table)
                continue;
            uint64_t present = table->present[row];
            if (i == from / kTableSide)
                present &= ~uint64_t{0} << (from / kSide % kSide);
            for (; present != 0; present &= present - 1) {
                const auto column = static_cast<uint32_t>(std::countr_zero(present));
                visit(*table->squares[row][column], i * kTableSide + column * kSide);
            }
        }
    }
    void Free();

    CObjectAllocator* pool_ = nullptr;
    uint32_t registers_ = 0;
    uint32_t tablesPerRow_ = 0;
    Array<Table*> tables_;
};

} // namespace OXA
