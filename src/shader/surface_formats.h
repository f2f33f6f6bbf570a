// Formats of typed surfaces. The hardware reads few of them: for the others the client's driver binds a
// surface a second time, in a format that has the same bits as unsigned integers, and the kernel makes the
// values.
#pragma once

#include "declaration_codes.h"
#include "device/hardware_info.h"

#include <optional>

namespace OXA {

enum class TexelValue : uint8_t
{
    AsRead,
    Float,
    Integer,
    SignedInteger,
    Normalized,       // 0 to 1
    SignedNormalized, // -1 to 1
};

// How the bits of a texel arrive in the components that a message reads.
enum class TexelFields : uint8_t
{
    Separate,
    Packed, // as many as a dword holds
    Word,   // all in the first one: 11, 11 and 10 bits, or 10, 10, 10 and 2
    Halves, // two for each value of 32 bits
    Wide,   // likewise, and a texel is two of those that are read
};

struct SurfaceFormat
{
    uint8_t code; // a SURFACE_FORMAT
    uint8_t readable;
    TexelValue value = TexelValue::AsRead;
    uint8_t components = 4; // that the format has
    uint8_t bits = 32;      // of a component; of the first one in a word
    TexelFields fields = TexelFields::Separate;
};

// Empty for a format that no kernel reads.
std::optional<SurfaceFormat> FindSurfaceFormat(SURFACE_FORMAT format, Generation generation);

} // namespace OXA
