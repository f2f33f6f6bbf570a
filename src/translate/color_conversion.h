// Between red, green, blue and a luma with two chroma values, as three published standards have it.
#pragma once

#include <cstdint>

namespace OXA {

class CShaderInstruction;

struct SColorConversion
{
    // Of the result's components, in order; each multiplies the components of the source.
    float rows[3][3];
    // Of luma and the chroma values. They are added behind the conversion to them, and subtracted
    // before the conversion back.
    float offsets[3];
};

// By the operation and the standard that the instruction names. Null when there is no such standard.
const SColorConversion* FindColorConversion(const CShaderInstruction& il);

} // namespace OXA
