// Which handler translates an operation of the input language on the scalar path, and with which values.
#include "ir/program/scalar_contexts.h"
#include "translate/common/operations.h"
#include "translate/scalar/translator.h"

#include <array>
#include <span>

namespace OXA {

const ScalarRow* FindScalarRow(Generation, ILOpcode opcode)
{
    using Table = std::array<const ScalarRow*, kILOpcodeCount>;
    constexpr auto with = [](Table table, std::span<const ScalarRow> rows) {
        for (const ScalarRow& row : rows)
            table[static_cast<uint32_t>(row.operation)] = &row;
        return table;
    };
    static constexpr Table all = with({}, kCommonOperations<ScalarOperation>);
    const auto index = static_cast<uint32_t>(opcode);
    return index < kILOpcodeCount ? all[index] : nullptr;
}

} // namespace OXA
