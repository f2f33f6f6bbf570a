// How an operation of the input language is translated. Those that differ only in values share a handler.
#pragma once

#include "il_opcodes.h"
#include "ir/opcodes.h"
#include "ir/operand.h"

namespace OXA {

enum class LastSource : uint8_t
{
    AsItIs,
    Negated, // a subtraction is an addition
};

template <class Operation>
struct OperationRow
{
    ILOpcode operation;
    void (*handler)(Operation& op);
    IROpcode opcode = IROpcode::None;
    IRDataType type = IRDataType::None; // of the result
    uint8_t components = 0;             // that it reads beside those that the destination writes
    LastSource lastSource = LastSource::AsItIs;
    bool branches = false; // its IR has a conditional of its own
};

} // namespace OXA
