// What a domain kernel reads of its patch, in registers of the program.
#pragma once

#include <cstdint>

namespace OXA {

struct SDomainPatch
{
    uint32_t points = 0;           // that control the surface
    uint32_t inputs = 0;           // of each
    uint32_t constants = 0;        // of the patch
    bool indexesConstants = false; // at run time
    // What the payload brings. Threads fetch the rest from the memory of the patch.
    bool bringsConstants = false;
    bool bringsPoints = true;
    // FamD: the thread works on four points of each of two patches, which have half of every register that
    // objects share.
    bool isOneOfTwo = false;

    uint32_t PairsOfPoint() const { return (inputs + 1) / 2; }
    uint32_t PairsOfConstants() const { return (constants + 1) / 2; }
    uint32_t DeliveredConstants() const { return bringsConstants ? PairsOfConstants() : 0; }
    uint32_t DeliveredPoints() const { return bringsPoints ? points : 0; }
    uint32_t DeliveredPairs() const { return DeliveredPoints() * PairsOfPoint() + DeliveredConstants(); }

    bool HasFetches() const { return !bringsPoints || indexesConstants; }

    // Each of two patches has half a register for a vec4, one alone has halves for two of them.
    uint32_t Vec4sOfRegister() const { return isOneOfTwo ? 1 : 2; }
    uint32_t RegistersOfPoint() const { return 2 * PairsOfPoint() / Vec4sOfRegister(); }
    uint32_t RegistersOfConstants() const { return 2 * PairsOfConstants() / Vec4sOfRegister(); }

    // Rows of that memory: the tessellation factors, the constants, then each point.
    static constexpr uint32_t kFactorRows = 2;
    uint32_t FirstRowOfPoints() const { return kFactorRows + 2 * PairsOfConstants(); }
    uint32_t RowsOfPoint() const { return 2 * PairsOfPoint(); }
};

} // namespace OXA
