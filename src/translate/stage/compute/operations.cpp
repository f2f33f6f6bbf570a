#include "translate/stage/compute/operations.h"

namespace OXA {
namespace {

// clang-format off
constexpr ScalarRow kRows[] = {
    {ILOpcode::Synchronise, TranslateSynchronise},
};
// clang-format on

} // namespace

const ScalarRow* FindComputeRow(ILOpcode opcode)
{
    for (const ScalarRow& row : kRows)
        if (row.operation == opcode)
            return &row;
    return nullptr;
}

} // namespace OXA
