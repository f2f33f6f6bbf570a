// What handlers learn about the lanes of their thread.
#pragma once

#include "translate/scalar/operation.h"

namespace OXA {

// A bit for each lane whose source 0 compares so with zero, to component x. Lanes that wait elsewhere have
// none.
void LoadBallot(ScalarOperation& op, ILComparison comparison, uint32_t into);

} // namespace OXA
