// Arc sine and arc tangent near zero: y + y * s * P(s) / Q(s), where s is the square of the argument y. The
// vec4 path has instructions for the functions, the scalar path computes them step by step.
#pragma once

#include <cstddef>

namespace OXA {

// The coefficients stand from the highest power down; that of Q's is 1.
template <size_t kDegree>
struct ArcApproximation
{
    float p[kDegree];
    float q[kDegree];
};

inline constexpr ArcApproximation<2> kArcSineApproximation = {{-0.5011623f, 0.9152015f},
                                                              {-5.4786544f, 5.4912305f}};
inline constexpr ArcApproximation<3> kArcTangentApproximation = {{-0.82336295f, -5.674867f, -6.565555f},
                                                                 {11.335388f, 28.842468f, 19.696671f}};

// Above this, arcsin |x| = pi/2 - 2 arcsin sqrt((1 - |x|) / 2) comes closer.
inline constexpr float kSteepArcSine = 0.575f;

} // namespace OXA
