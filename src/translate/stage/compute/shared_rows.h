// Registers that a message returned, on their way to the memory of the thread group, where each becomes a row
// of dwords.
#pragma once

#include "translate/scalar/operation.h"

namespace OXA {

class SharedRows
{
public:
    // Lane 0 of that register has the place of the first row: an address, or its distance from the begin of
    // the memory.
    SharedRows(ScalarOperation& op, uint32_t begin);

    void Write(uint32_t row, uint32_t reg);

private:
    uint32_t FindOffset(uint32_t begin);
    CIRStep Step(IROpcode opcode) { return op_.ir.Op(opcode, kLanes).NoMask(); }

    static constexpr uint32_t kLanes = 8;
    ScalarOperation& op_;
    const uint32_t binding_;
    const uint32_t address_;
};

// One for each register of a run.
uint32_t SplitAnswer(ScalarOperation& op, uint32_t first, uint32_t registers);

} // namespace OXA
