// How the registers of the input program are read and written on the scalar path, by kind. Handlers reach
// them by the verbs of ScalarOperation alone.
#pragma once

#include "translate/scalar/operation.h"

namespace OXA {

// The value that holds the given components of a source: the program's register itself where it has one, and
// nothing is copied.
uint32_t ReadScalarSource(ScalarOperation& op, uint32_t source, uint8_t components);
// The program's register. Empty for one that no result can simply be moved to.
std::optional<IRTarget> FindScalarDestination(ScalarOperation& op, uint32_t destination);
// What the operation computed, to where the program wants it. Channels that the program's predicate leaves
// out keep what is there.
void WriteScalarDestination(ScalarOperation& op, uint32_t destination, uint32_t from);

} // namespace OXA
