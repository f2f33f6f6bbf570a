// Where the samples of a pixel lie.
#pragma once

#include <cstdint>

namespace OXA {

// In sixteenths of a pixel from its centre: signed nibbles, the lowest first. The positions of n samples
// begin at nibble n.
struct SamplePositions
{
    uint32_t x;
    uint32_t y;
};
constexpr SamplePositions kSamplePositions[] = {
    {0x2A6EC400, 0x62EAC400},
    {0x739BD5F1, 0x97F5B13D},
    {0x352B4DF1, 0xB35EF2D1},
    {0x9678AC0E, 0x87C04A96},
};

} // namespace OXA
