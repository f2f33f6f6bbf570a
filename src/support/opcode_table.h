// Tables with a row for each opcode that is concerned, in ascending order. Check each with a static_assert.
#pragma once

#include <algorithm>
#include <iterator>
#include <span>

namespace OXA {

template <class Row, size_t kRows>
constexpr bool IsSortedByOpcode(const Row (&rows)[kRows])
{
    return std::ranges::adjacent_find(rows, std::ranges::greater_equal(), &Row::opcode) == std::end(rows);
}

// Null for an opcode without a row.
template <class Row, class Opcode>
constexpr const Row* FindRow(std::span<const Row> rows, Opcode opcode)
{
    const auto row = std::ranges::lower_bound(rows, opcode, {}, &Row::opcode);
    return row != rows.end() && row->opcode == opcode ? &*row : nullptr;
}
template <class Row, size_t kRows, class Opcode>
constexpr const Row* FindRow(const Row (&rows)[kRows], Opcode opcode)
{
    return FindRow(std::span<const Row>(rows), opcode);
}

} // namespace OXA
