#include "passes/regalloc/coloring/interference_rows.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

// Swaps rows and columns: first halves of the square, then quarters, and so on.
void Transpose(uint64_t (&rows)[64])
{
    uint64_t mask = 0xFFFFFFFF;
    for (uint32_t size = 32; size != 0; size /= 2, mask ^= mask << size)
        for (uint32_t i = 0; i < 64; i = ((i | size) + 1) & ~size) {
            const uint64_t swapped = (rows[i] >> size ^ rows[i | size]) & mask;
            rows[i] ^= swapped << size;
            rows[i | size] ^= swapped;
        }
}

} // namespace

ErrorCode InterferenceRows::Reset(CObjectAllocator& pool, uint32_t registers)
{
    Free();
    pool_ = &pool;
    registers_ = registers;
    tablesPerRow_ = (registers + kTableSide - 1) / kTableSide;
    return tables_.Resize(tablesPerRow_ * tablesPerRow_);
}

void InterferenceRows::Free()
{
    for (Table* table : tables_) {
        for (uint32_t row = 0; table && row < kSide; ++row)
            for (Square* square : table->squares[row])
                CObjectAllocator::Free(square);
        CObjectAllocator::Free(table);
    }
    tables_.Clear();
}

void InterferenceRows::Clear()
{
    for (uint32_t reg = 0; reg < registers_; reg += kSide)
        ForEachSquareFrom(reg, 0, [](Square& square, uint32_t) { square = {}; });
}

InterferenceRows::Square* InterferenceRows::AddSquare(uint32_t reg, uint32_t other)
{
    Table*& table = TableOf(reg, other);
    if (!table)
        if (void* memory = pool_->Allocate(sizeof(Table)))
            table = new (memory) Table{};
    void* memory = table ? pool_->Allocate(sizeof(Square)) : nullptr;
    if (!memory)
        return nullptr;
    const uint32_t row = reg / kSide % kSide, column = other / kSide % kSide;
    table->present[row] |= uint64_t{1} << column;
    return table->squares[row][column] = new (memory) Square{};
}

bool InterferenceRows::TestRange(uint32_t reg, uint32_t from, uint32_t to) const
{
    for (uint32_t first = from; first < to; first = (first / kSide + 1) * kSide)
        if (const Square* square = Find(reg, first)) {
            const uint32_t end = std::min(to, (first / kSide + 1) * kSide);
            if ((square->rows[reg % kSide] >> (first % kSide) << (kSide - (end - first))) != 0)
                return true;
        }
    return false;
}

void InterferenceRows::CompletePairs()
{
    for (uint32_t reg = 0; reg < registers_; reg += kSide)
        ForEachSquareFrom(reg, 0, [&](const Square& square, uint32_t other) {
            Square* opposite = other <= reg ? FindOrAdd(other, reg) : nullptr;
            if (!opposite)
                return;
            Square turned = square;
            Transpose(turned.rows);
            for (uint32_t i = 0; i < kSide; ++i)
                opposite->rows[i] |= turned.rows[i];
        });
}

void InterferenceRows::Move(uint32_t from, uint32_t into)
{
    ForEachSquareFrom(from, 0, [&](Square& square, uint32_t first) {
        const uint64_t neighbours = std::exchange(square.rows[from % kSide], 0);
        for (uint64_t word = neighbours; word != 0; word &= word - 1) {
            const uint32_t neighbour = first + static_cast<uint32_t>(std::countr_zero(word));
            Remove(neighbour, from);
            Add(neighbour, into);
        }
        if (neighbours != 0)
            if (Square* target = FindOrAdd(into, first))
                target->rows[into % kSide] |= neighbours;
    });
}

} // namespace OXA
