// Differences between neighbouring pixels: four channels are two by two of them.
#pragma once

namespace OXA {

class EmitContext;

// Each channel gets the difference of its pair of neighbours in x.
void EmitPairDifference(EmitContext& code);

} // namespace OXA
