// Numbers as the interpreter computes with them: integers exactly, floats with more precision than
// any type of the hardware, so that every result is rounded once, where the hardware rounds.
#pragma once

#include "shared/kernel/decode.h"

namespace OXA::TestTools {

using Real = __float128;
using Integer = __int128;

struct Number
{
    bool isReal = false;
    Real real = 0;
    Integer integer = 0;

    Number() = default;
    static Number Of(Real value)
    {
        Number number;
        number.isReal = true;
        number.real = value;
        return number;
    }
    static Number OfInteger(Integer value)
    {
        Number number;
        number.integer = value;
        return number;
    }
    Real AsReal() const { return isReal ? real : static_cast<Real>(integer); }
    bool IsNaN() const { return isReal && real != real; }
};

enum class Rounding
{
    Even,
    Up,
    Down,
    ToZero
};

bool IsFinite(Real value);
bool SignOf(Real value);
Real CopySign(Real size, Real sign);
// a * b + c, of which no rounding to a type of the hardware makes a difference, though some digits may be
// missing: the last one is odd then.
Real MultiplyAdd(Real a, Real b, Real c);
extern const Real kInfinity;
extern const Real kNaN;

Number FromBits(uint64_t raw, Type type);
Real SmallestNormalOf(Type type); // a float's

// The bits of a float type nearest to the value in the given direction.
uint64_t RoundToBits(Real value, Type type, Rounding mode);
Real RoundTo(Real value, Type type, Rounding mode);

// The bits of a result stored as an integer type: floats are cut to whole numbers and clamped.
uint64_t ToIntegerBits(const Number& value, Type type, bool saturate);
Integer LowestOf(Type type);
Integer HighestOf(Type type);

} // namespace OXA::TestTools
