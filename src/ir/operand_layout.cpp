#include "ir/operand_layout.h"

#include "ir/instruction.h"

namespace OXA {

const SIROperandLayout* FindLayout(std::span<const SIROperandLayout> rows, IROpcode opcode)
{
    // The last row that begins at the opcode or before it. No branch of the search depends on the rows.
    const SIROperandLayout* row = rows.data();
    for (size_t count = rows.size(); count > 1;) {
        const size_t half = count / 2;
        row += row[half].opcodes.first <= opcode ? half : 0;
        count -= half;
    }
    return !rows.empty() && row->opcodes.first <= opcode && opcode <= row->opcodes.last ? row : nullptr;
}

ErrorCode CIRInstruction::LayOutOperands(std::span<const SIROperandLayout> rows, uint32_t registersPerValue,
                                         bool predicated)
{
    const SIROperandLayout* row = FindLayout(rows, opcode);
    const uint32_t sources = TraitsOf(opcode).sources;
    if (!row && sources == 0)
        return Refused();
    if (!row) {
        const ErrorCode status = InitOperands(
            {.sources = static_cast<uint16_t>(sources), .destinations = 1, .extraSources = predicated});
        if (Ok(status)) {
            const uint8_t value = kValue.Registers(registersPerValue);
            Destination(0).span = value;
            for (SIRSource& source : Sources())
                source.span = value;
        }
        return status;
    }
    const bool hasPredicate = row->predicate == PredicateSource::Always ||
                              (row->predicate == PredicateSource::WhenPredicated && predicated);
    const ErrorCode status = InitOperands({
        .sources = row->sources.count,
        .destinations = row->destinations.count,
        .extraSources = static_cast<uint8_t>(row->extraSources.count + hasPredicate),
        .extraDestinations = row->extraDestinations.count,
    });
    if (!Ok(status))
        return status;
    const auto setSpans = [registersPerValue](const SIRSpans& spans, auto operands) {
        for (uint32_t i = 0; i < spans.count; ++i)
            operands[i].span = spans.spans[i].Registers(registersPerValue);
    };
    setSpans(row->destinations, Destinations());
    setSpans(row->sources, Sources());
    setSpans(row->extraSources, AllSources().subspan(SourceCount() + hasPredicate));
    setSpans(row->extraDestinations, AllDestinations().subspan(DestinationCount()));
    return status;
}

} // namespace OXA
