// Which operands an opcode has: rows that the kinds' classes own, read by CIRInstruction::LayOutOperands.
#pragma once

#include "ir/opcodes.h"

#include <array>
#include <initializer_list>
#include <span>

namespace OXA {

// Registers that an operand covers: a fixed number, or a multiple of what one value takes at the
// instruction's width (one for 8 channels of 32 bits, two for 16).
struct SIRSpan
{
    uint8_t fixed = 0;
    uint8_t values = 0;

    constexpr SIRSpan(int fixed) : fixed(static_cast<uint8_t>(fixed)) {}
    constexpr SIRSpan(int fixed, int values)
        : fixed(static_cast<uint8_t>(fixed)), values(static_cast<uint8_t>(values))
    {
    }
    constexpr uint8_t Registers(uint32_t registersPerValue) const
    {
        return static_cast<uint8_t>(fixed + values * registersPerValue);
    }
};

constexpr SIRSpan Values(int count) { return {0, count}; }
constexpr SIRSpan kValue = Values(1);
constexpr SIRSpan kNoRegister = 0; // an immediate, or set later

// The spans of a run of operands.
struct SIRSpans
{
    static constexpr uint32_t kMax = 12;

    uint8_t count = 0;
    std::array<SIRSpan, kMax> spans = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};

    constexpr SIRSpans() = default;
    constexpr SIRSpans(std::initializer_list<SIRSpan> list)
    {
        for (SIRSpan span : list)
            spans[count++] = span;
    }
    static constexpr SIRSpans Same(uint32_t number, SIRSpan span)
    {
        SIRSpans all;
        for (; all.count < number; ++all.count)
            all.spans[all.count] = span;
        return all;
    }
    constexpr SIRSpans With(uint32_t index, SIRSpan span) const
    {
        SIRSpans changed = *this;
        changed.spans[index] = span;
        return changed;
    }
};

enum class PredicateSource : uint8_t
{
    WhenPredicated, // the first extra source, if the instruction is predicated
    Always,
    Never,
};

// One opcode, or a run of them.
struct IROpcodes
{
    IROpcode first;
    IROpcode last;

    constexpr IROpcodes(IROpcode only) : first(only), last(only) {}
    constexpr IROpcodes(IROpcode first, IROpcode last) : first(first), last(last) {}
};

// An operation with one result needs none when its row in ir/opcodes says the
// number of its sources.
struct SIROperandLayout
{
    IROpcodes opcodes;
    SIRSpans destinations = {};
    SIRSpans sources = {};
    PredicateSource predicate = PredicateSource::WhenPredicated;
    SIRSpans extraSources = {}; // behind the predicate
    SIRSpans extraDestinations = {};
};

// Rows stand in ascending order; check each table with a static_assert.
constexpr bool IsOrdered(std::span<const SIROperandLayout> rows)
{
    for (size_t i = 0; i < rows.size(); ++i)
        if (rows[i].opcodes.first > rows[i].opcodes.last ||
            (i > 0 && rows[i].opcodes.first <= rows[i - 1].opcodes.last))
            return false;
    return true;
}

// Null when the table has no row for the opcode: the class then asks the one it derives from.
const SIROperandLayout* FindLayout(std::span<const SIROperandLayout> rows, IROpcode opcode);

} // namespace OXA
