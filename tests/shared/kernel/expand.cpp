#include "shared/kernel/expand.h"

namespace OXA::TestTools {

namespace {

constexpr uint32_t Bits(uint32_t value, unsigned low, unsigned high)
{
    return static_cast<uint32_t>(value >> low & ((uint64_t{1} << (high - low + 1)) - 1));
}

constexpr uint32_t kControl[] = {
    0x2,    0x4000, 0x4001, 0x4002, 0x4003,  0x4004,  0x4005,  0x4007,  0x4008,  0x4009,  0x400d,
    0x6000, 0x6001, 0x6002, 0x6003, 0x6004,  0x6005,  0x6007,  0x6009,  0x600d,  0x6010,  0x6100,
    0x8000, 0x8002, 0x8004, 0x8100, 0x16000, 0x16010, 0x18000, 0x18100, 0x28000, 0x28100,
};
constexpr uint32_t kTypesOld[] = {
    0x8001, 0x8020, 0x8021, 0x8061, 0x80bd, 0x82fd, 0x83a1, 0x83a5, 0x83bd, 0x8421, 0x8c20,
    0x8c21, 0x94a5, 0x9ca4, 0x9ca5, 0xf3bd, 0xf79d, 0xf7bc, 0xf7bd, 0xffbc, 0x20c,  0x803d,
    0x80a5, 0x8420, 0x94a4, 0x9c84, 0xa509, 0xdfbd, 0xffbd, 0xbdac, 0xa528, 0xad28,
};
constexpr uint32_t kTypesNew[] = {
    0x40001, 0x40040, 0x40041, 0x400c1, 0x4015d, 0x405dd, 0x40741, 0x40745, 0x4075d, 0x41041, 0x43040,
    0x43041, 0x45145, 0x47144, 0x47145, 0x5c75d, 0x5d71d, 0x5d75c, 0x5d75d, 0x5f75c, 0x40c,   0x4005d,
    0x40145, 0x41040, 0x45144, 0x47104, 0x49209, 0x5775d, 0x5f75d, 0x4f34c, 0x49248, 0x4b248,
};
constexpr uint32_t kSubregisters[] = {
    0x0,    0x1,    0x8,    0xf,    0x10,   0x80,   0x100,  0x180,  0x200,  0x210,  0x280,
    0x1000, 0x1001, 0x1081, 0x1082, 0x1083, 0x1084, 0x1087, 0x1088, 0x108e, 0x108f, 0x1180,
    0x11e8, 0x2000, 0x2180, 0x3000, 0x3c87, 0x4000, 0x5000, 0x6000, 0x7000, 0x701c,
};
constexpr uint32_t kSources[] = {
    0x0,   0x2,   0x10,  0x12,  0x18,  0x20,  0x28,  0x48,  0x50,  0x70,  0x78,
    0x300, 0x302, 0x308, 0x310, 0x312, 0x320, 0x328, 0x338, 0x340, 0x342, 0x348,
    0x350, 0x360, 0x368, 0x370, 0x371, 0x378, 0x468, 0x469, 0x46a, 0x588,
};
constexpr uint32_t kControlThreeC[] = {
    0x806001,
    0x6001,
    0x8001,
    0x8021,
};
constexpr uint32_t kControlThreeD[] = {
    0x806001,
    0x6001,
    0x8001,
    0x8041,
};
constexpr uint32_t kSourcesThree[] = {
    0x720f000,
    0x720f002,
    0x720f008,
    0x720f020,
};
constexpr uint32_t kSourcesThreeHigh = 0x0000e4e4;

std::array<uint32_t, 4> ExpandThreeSource(uint32_t c0, uint32_t c1, bool d)
{
    const uint32_t control = (d ? kControlThreeD : kControlThreeC)[Bits(c0, 8, 9)];
    const uint32_t key = kSourcesThree[Bits(c0, 10, 11)], high = kSourcesThreeHigh;
    return {
        Bits(c0, 0, 6) | Bits(control, 0, 20) << 8 | Bits(c0, 30, 31) << 30,
        Bits(control, 21, d ? 25 : 23) | Bits(key, 0, 18) << 5 | Bits(c0, 12, 18) << 24,
        Bits(c0, 28, 28) | Bits(key, 19, 26) << 1 | Bits(c1, 2, 4) << 9 | Bits(c1, 11, 17) << 12 |
            Bits(c1, 0, 0) << 21 | Bits(high, 0, 7) << 22 | Bits(c1, 5, 6) << 30,
        Bits(c1, 7, 7) | Bits(c1, 18, 24) << 1 | Bits(c1, 1, 1) << 10 | Bits(high, 8, 15) << 11 |
            Bits(c1, 8, 10) << 19 | Bits(c1, 25, 31) << 22,
    };
}

} // namespace

std::array<uint32_t, 4> ExpandCompacted(uint32_t c0, uint32_t c1, Family family, bool packsHalves)
{
    const uint32_t opcode = Bits(c0, 0, 6);
    if (opcode == 18 || opcode == 24 || opcode == 26 || (opcode >= 91 && opcode <= 93)) {
        if (!IsNew(family))
            throw DecodeError("compacted three-source opcode " + std::to_string(opcode));
        return ExpandThreeSource(c0, c1, packsHalves);
    }
    const uint32_t control = kControl[Bits(c0, 8, 12)];
    const uint32_t types = (IsNew(family) ? kTypesNew : kTypesOld)[Bits(c0, 13, 17)];
    const uint32_t subregisters = kSubregisters[Bits(c0, 18, 22)];
    const uint32_t source0 = kSources[Bits(c0, 30, 31) | Bits(c1, 0, 2) << 2];
    uint32_t d0 = opcode | Bits(c0, 7, 7) << 30 | Bits(c0, 23, 23) << 28 | Bits(c0, 24, 27) << 24;
    uint32_t d1 = Bits(subregisters, 0, 4) << 16 | Bits(c1, 8, 15) << 21;
    uint32_t d2 = Bits(subregisters, 5, 9) | Bits(c1, 16, 23) << 5 | source0 << 13;
    bool immediate;
    if (IsNew(family)) {
        d0 |= Bits(control, 0, 0) << 8 | Bits(control, 2, 3) << 9 | Bits(control, 4, 15) << 12 |
              Bits(control, 16, 16) << 31;
        d1 |= Bits(control, 1, 1) << 2 | Bits(control, 17, 18);
        d1 |= Bits(types, 0, 11) << 3 | Bits(types, 18, 20) << 29;
        d2 |= Bits(types, 12, 17) << 25;
        immediate = Bits(d1, 9, 10) == 3 || Bits(d2, 25, 26) == 3;
    } else {
        d0 |= Bits(control, 0, 15) << 8 | Bits(control, 16, 16) << 31;
        d2 |= Bits(control, 17, 18) << 25;
        d1 |= Bits(types, 0, 14) | Bits(types, 15, 17) << 29;
        immediate = Bits(d1, 5, 6) == 3 || Bits(d1, 10, 11) == 3;
    }
    uint32_t d3;
    if (immediate) {
        const uint32_t value = Bits(c1, 24, 31) | Bits(c1, 3, 7) << 8;
        d3 = static_cast<uint32_t>(static_cast<int32_t>(value << 19) >> 19);
    } else {
        d3 = Bits(subregisters, 10, 14) | Bits(c1, 24, 31) << 5 | kSources[Bits(c1, 3, 7)] << 13;
    }
    return {d0, d1, d2, d3};
}

} // namespace OXA::TestTools
