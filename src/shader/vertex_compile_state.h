// What the client's state asks of a vertex kernel. The shader object fills it for each compile; the
// translator and the payload layout read it.
#pragma once

#include <cstdint>

namespace OXA {

// How OpenGL stored an attribute that the kernel converts itself. The bits are the client's.
struct SVertexAttributeFormat
{
    uint32_t bits = 0;

    constexpr bool IsSigned() const { return bits & 1; }
    constexpr bool IsNormalized() const { return bits & 2; }
    constexpr bool StaysInteger() const { return bits & 4; }
    constexpr bool SwapsXZ() const { return bits & 8; }
    // An attribute with neither of these arrives as the program wants it. Packed means 10, 10, 10 and 2
    // bits when it is also an integer, and 16.16 fixed point in single channels when it isn't.
    constexpr bool IsInteger() const { return bits & 16; }
    constexpr bool IsPacked() const { return bits & 32; }
    constexpr uint8_t FixedPointChannels() const { return bits >> 6 & 15; }
};

struct SVertexCompileState
{
    static constexpr uint32_t kAttributes = 34;

    struct Attribute
    {
        bool isConverted = false;
        SVertexAttributeFormat format;
    };

    uint8_t clipPlanes = 0; // a bit for each plane of the client

    uint32_t controlPoints = 0; // OpenGL: of the patches that a domain shader gets; 0 leaves them to it

    bool fixesInputs = false;         // the payload says how each input is stored
    bool addsVertexId = false;        // the payload has a number to add to the vertex ID
    bool transformsPosition = false;  // the client's matrix makes the position, not the program
    bool transformsForPlanes = false; // a second matrix makes the position that planes clip
    bool writesExtraPosition = false; // on the screen, into an output of its own
    bool flipsExtraPosition = false;  // upside down
    bool clampsColors = false;
    bool keepsPositionInHeader = false; // a position that is the last output has no other place

    Attribute attributes[kAttributes];

    bool ConvertsAttributes() const
    {
        for (const Attribute& attribute : attributes)
            if (attribute.isConverted)
                return true;
        return false;
    }
};

} // namespace OXA
