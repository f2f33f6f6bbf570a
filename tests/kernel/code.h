// Kernels put together from instruction words by hand, so that the model is judged apart from the library's
// encoder.
#pragma once

#include "shared/kernel/rules.h"
#include "shared/kernel/thread.h"

#include <bit>

namespace OXA::TestTools {

using enum Type;

constexpr Family kFamilies[] = {Family::A, Family::B, Family::C, Family::D};

// Regions by execution size: rows of up to eight consecutive elements.
constexpr uint32_t kRegions[] = {0, 0x45, 0x69, 0x8D, 0x8D, 0x8D};
// Regions that tests pass explicitly, in place of the one that follows from the size.
constexpr uint32_t kScalar = 0, kEveryOtherWord = 0xAE;

// Describes a destination or a source alike. mask and stride are read for destinations; region,
// immediate, swizzle, negate and addressPerLane are read for sources.
struct Operand
{
    unsigned file = 1;
    unsigned reg = 0;
    Type type = F32;
    unsigned byte = 0;
    // A negative value picks the region from kRegions by execution size. Zero cannot serve as that
    // mark, because it is kScalar.
    int region = -1;
    uint32_t immediate = 0;
    // Has to name four channels out of x, y, z and w. If set, it takes the place of byte, region
    // and addressPerLane.
    const char* swizzle = nullptr;
    bool negate = false;
    bool addressPerLane = false;
    unsigned mask = 15;
    unsigned stride = 1;
};

inline Operand R(unsigned reg, Type type = F32, unsigned byte = 0, int region = -1)
{
    return {1, reg, type, byte, region};
}
inline Operand A(unsigned reg, Type type = U32, int region = -1) { return {0, reg, type, 0, region}; }
inline Operand I(uint32_t value, Type type = U32) { return {3, 0, type, 0, -1, value}; }
inline Operand V(unsigned reg, const char* swizzle = "xyzw")
{
    Operand operand = R(reg);
    operand.swizzle = swizzle;
    return operand;
}
// The mask reaches the instruction only together with Options::align16; otherwise the byte offset
// is encoded in the same bits.
inline Operand Masked(unsigned reg, unsigned mask)
{
    Operand operand = R(reg);
    operand.mask = mask;
    return operand;
}

struct Options
{
    bool noMask = false;
    unsigned nibble = 0;
    unsigned quarter = 0;
    unsigned flag = 0;
    unsigned predicate = 0;
    bool inverse = false;
    unsigned function = 0;
    bool accumulator = false;
    bool saturate = false;
    bool align16 = false;
    unsigned dependency = 0;
    unsigned thread = 0;
    // Optional, because a jump of 0 is not the same as an instruction without a jump.
    std::optional<int> jump = {};
    int update = 0;
};

class Code
{
public:
    explicit Code(Family family) : family_(family) {}

    // Encodes one instruction of 16 bytes, appends it and returns the object, so that calls can be
    // chained. It takes at most two sources, since word 2 + i has to exist for each.
    Code& Op(unsigned opcode, unsigned size, std::optional<Operand> destination = {},
             std::vector<Operand> sources = {}, const Options& o = {})
    {
        const bool isNew = IsNew(family_);
        // The size is encoded as its power of two, so 8 becomes 3 and 16 becomes 4. It has to be a
        // power of two up to 32, as the code also indexes kRegions.
        const unsigned sizeCode = std::countr_zero(size);
        std::array<uint32_t, 4> w{};
        w[0] = opcode | o.align16 << 8 | o.predicate << 16 | o.inverse << 20 | sizeCode << 21 |
               o.function << 24 | o.accumulator << 28 | static_cast<uint32_t>(o.saturate) << 31;
        // Bit 9 of the first word is part of the dependency field on the new families but the
        // no-mask bit on the others. So no-mask, nibble and flag each have a different place by
        // family, and moving one of them alone would make fields overlap.
        w[0] |= o.quarter << 12 | o.thread << 14 | o.dependency << (isNew ? 9 : 10);
        w[0] |= isNew ? o.nibble << 11 : static_cast<unsigned>(o.noMask) << 9;
        w[1] |= isNew ? o.flag | o.noMask << 2 : o.nibble << 15;
        w[2] |= isNew ? 0 : o.flag << 25;
        if (destination) {
            const unsigned type = static_cast<unsigned>(destination->type);
            w[1] |= destination->file << (isNew ? 3 : 0) | type << (isNew ? 5 : 2) | destination->reg << 21 |
                    destination->stride << 29;
            w[1] |= (o.align16 ? destination->mask : destination->byte) << 16;
        }
        for (unsigned i = 0; i < sources.size(); ++i)
            PlaceSource(w, i, sources[i], sizeCode);
        // Runs after the sources are placed and assigns whole words, so a jump replaces what a
        // source has put there. New families take both distances as they are. The others hold them
        // divided by 8 in the halves of the last word: jump 32 and update 48 give 4 and 6, and -32
        // gives 0xFFFC.
        if (o.jump && isNew) {
            w[1] |= 3 << 9;
            w[2] = o.update;
            w[3] = *o.jump;
        } else if (o.jump) {
            w[3] = (*o.jump / 8 & 0xFFFF) | (o.update / 8 & 0xFFFF) << 16;
        }
        const auto* bytes = reinterpret_cast<const uint8_t*>(w.data());
        bytes_.insert(bytes_.end(), bytes, bytes + 16);
        return *this;
    }

    // FamD: a message in two parts.
    Code& SplitSend(unsigned target, unsigned response, unsigned first, unsigned second,
                    unsigned secondLength, uint32_t descriptor)
    {
        // The first register is split from its length by five bits in the third word, and the
        // second one sits in the word of the response.
        const uint32_t w[] = {51u | 3 << 21 | target << 24, 3u << 3 | second << 12 | response << 21,
                              secondLength | first << 5, descriptor};
        const auto* bytes = reinterpret_cast<const uint8_t*>(w);
        bytes_.insert(bytes_.end(), bytes, bytes + 16);
        return *this;
    }
    // With the message that ends the thread.
    const std::vector<uint8_t>& End()
    {
        // Appends the message at each call, so the code is finished once End or Run has been
        // called.
        Op(49, 8, A(0), {R(127, U32), I(0x82000010)}, {.function = 7});
        return bytes_;
    }

    NativeThread Run(const std::map<unsigned, std::vector<uint32_t>>& registers, MessageHandler target = {},
                     uint32_t channels = 0xFF)
    {
        NativeThread thread(End(), family_, std::move(target), channels);
        const KernelsFor anything(std::nullopt);
        // Clears the register that the final message reads. The caller's registers come afterwards
        // and may replace it.
        thread.SetRegister(127, std::vector<uint32_t>(8));
        for (const auto& [reg, dwords] : registers)
            thread.SetRegister(reg, dwords);
        thread.Run();
        return thread;
    }

private:
    void PlaceSource(std::array<uint32_t, 4>& w, unsigned i, const Operand& source, unsigned sizeCode) const
    {
        // The first two entries are for the sources of the new families, the last two for those of
        // the others, hence the row 2 + i. New families describe source i in word 1 + i, the
        // others describe both in word 1.
        constexpr unsigned kFileShift[] = {9, 25, 5, 10}, kTypeShift[] = {11, 27, 7, 12};
        const unsigned row = IsNew(family_) ? i : 2 + i;
        w[IsNew(family_) ? 1 + i : 1] |= source.file << kFileShift[row] | static_cast<unsigned>(source.type)
                                                                              << kTypeShift[row];
        // An immediate fills the last word, which is also where source 1 goes. It must therefore
        // be the last source.
        if (source.file == 3) {
            w[3] = source.immediate;
            return;
        }
        uint32_t word = source.reg << 5 | source.negate << 14;
        if (source.swizzle) {
            uint32_t selects[4];
            // Turns letters into numbers from 0 to 3. For "xyzw" these are 0, 1, 2 and 3, placed
            // at bits 0, 2, 16 and 18.
            for (int c = 0; c < 4; ++c)
                selects[c] = std::string("xyzw").find(source.swizzle[c]);
            word |= selects[0] | selects[1] << 2 | selects[2] << 16 | selects[3] << 18 | 3 << 21;
        } else if (source.addressPerLane) {
            word |= 1 << 15 | 15 << 21;
        } else {
            word |= source.byte | (source.region < 0 ? kRegions[sizeCode] : source.region) << 16;
        }
        // Merged and not assigned, because on the older families this word already holds the flag.
        w[2 + i] |= word;
    }

    Family family_;
    std::vector<uint8_t> bytes_;
};

inline uint32_t Bits(float value) { return std::bit_cast<uint32_t>(value); }

inline std::vector<uint32_t> Dwords(std::vector<float> values)
{
    std::vector<uint32_t> dwords;
    for (float value : values)
        dwords.push_back(Bits(value));
    return dwords;
}

} // namespace OXA::TestTools
