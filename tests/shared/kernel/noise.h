// What chips leave where nobody has written: registers, flags, scratch memory and lanes that aren't there
// hold whatever earlier threads had. No kernel may count on any of it.
//
// Each random program meets another sort of it, and the same one whenever it runs.
#pragma once

#include <cstdint>
#include <cstring>

namespace OXA::TestTools {

inline uint32_t noiseInTurn = 0;
inline void TakeNoiseFor(uint32_t program) { noiseInTurn = program * 0x9E3779B1u >> 12; }

class NoiseSource
{
public:
    // Places with other numbers have other noise.
    explicit NoiseSource(uint32_t place = 0) : state_(uint64_t{noiseInTurn} << 32 | place) { (void)Bits(); }

    uint32_t Bits()
    {
        state_ = state_ * 0x5851F42D4C957F2D + 0x14057B7EF767814F;
        return static_cast<uint32_t>(state_ >> 32);
    }
    // Kernels are wrong in other ways with bits that mean nothing, floats that spread through all arithmetic,
    // and small numbers, which may pass for addresses.
    uint32_t Dword()
    {
        constexpr uint32_t kSign = 0x80000000, kInfinity = 0x7F800000, kNoNumber = 0x7FC00000;
        const uint32_t bits = Bits();
        switch (noiseInTurn % 8) {
        case 1:
            return kNoNumber | bits;
        case 2:
            return kInfinity | (bits & kSign);
        case 3:
            return bits >> 28;
        case 4:
            return ~0u;
        default:
            return bits;
        }
    }
    void Fill(void* bytes, size_t count)
    {
        for (size_t i = 0; i < count; i += sizeof(uint32_t)) {
            const uint32_t dword = Dword();
            std::memcpy(static_cast<uint8_t*>(bytes) + i, &dword,
                        count - i < sizeof dword ? count - i : sizeof dword);
        }
    }

private:
    uint64_t state_;
};

// The same for a whole program, so that a test finds it again where it mustn't be.
inline uint32_t Noise() { return NoiseSource().Dword(); }

} // namespace OXA::TestTools
