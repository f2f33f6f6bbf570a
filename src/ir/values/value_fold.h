// Arithmetic on constants as the hardware does it, so that a folded value is the one that the program
// would have computed: denormals count as zeros of their sign unless they are kept, and every NaN is
// the same.
#pragma once

#include <optional>

namespace OXA {

bool IsDenormal(float value);
// A zero of the same sign for a denormal, unless those are kept.
float FlushDenormal(float value, bool keepsDenormals);

float FoldFloatAdd(float a, float b, bool keepsDenormals);
float FoldFloatMultiply(float a, float b, bool keepsDenormals);
float FoldFloatDivide(float a, float b, bool keepsDenormals);
float FoldFloatMad(float a, float b, float c, bool keepsDenormals); // a * b + c, rounded once
float FoldFloatRsq(float x, bool keepsDenormals);

// A NaN loses against any number, and -0 is below +0. Nothing among denormals: some hardware takes them for
// zeros, and some hands them on as they are.
std::optional<float> FoldFloatMax(float a, float b);
std::optional<float> FoldFloatMin(float a, float b);

} // namespace OXA
