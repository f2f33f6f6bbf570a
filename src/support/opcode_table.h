// Tables with a row for each opcode that is concerned, in ascending order. Check each with a static_assert.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <iterator>

namespace OXA {

template <class Row, size_t kRows>
constexpr bool IsSortedByOpcode(const Row (&rows)[kRows])
{
    return std::ranges::adjacent_find(rows, std::ranges::greater_equal(), &Row::opcode) == std::end(rows);
}

// For each opcode from the table's first to its last: the number of its row, counted from 1, or 0. Compiles
// look up rows for every instruction, many times.
template <const auto& kTable>
constexpr auto kRowNumbers = [] {
    constexpr auto kFirst = static_cast<size_t>(std::begin(kTable)->opcode);
    constexpr auto kLast = static_cast<size_t>(std::prev(std::end(kTable))->opcode);
    static_assert(std::size(kTable) <= UINT8_MAX && kLast - kFirst < 4096);
    std::array<uint8_t, kLast - kFirst + 1> numbers{};
    for (size_t row = 0; row < std::size(kTable); ++row)
        numbers[static_cast<size_t>(kTable[row].opcode) - kFirst] = static_cast<uint8_t>(row + 1);
    return numbers;
}();

// Null for an opcode without a row.
template <const auto& kTable, class Opcode>
constexpr auto FindRow(Opcode opcode) -> decltype(std::begin(kTable))
{
    const size_t place = static_cast<size_t>(opcode) - static_cast<size_t>(std::begin(kTable)->opcode);
    const uint32_t number = place < kRowNumbers<kTable>.size() ? kRowNumbers<kTable>[place] : 0;
    return number != 0 ? &kTable[number - 1] : nullptr;
}

} // namespace OXA
