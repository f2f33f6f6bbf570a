// Variables of every kind that are all alive at a time, as those of long programs are, and what they mean to
// one lane:
//
//     const ManyValues many(seed, 40, ManyValues::CountOf(seed));
//     text = many.Begin("v0.x") + ... + many.End("r0.x")
//     state = many.Follow(number, state);
#pragma once

#include <cstdint>
#include <string>

namespace OXA::TestTools {

class ManyValues
{
public:
    // `count` values in the registers from the first one on.
    ManyValues(uint32_t seed, uint32_t first, uint32_t count, bool hasHalves = true)
        : seed_(seed), first_(first), count_(count), hasHalves_(hasHalves)
    {
    }
    // None in half of the programs, in others about as many as there are flags or registers, or far more.
    static uint32_t CountOf(uint32_t seed)
    {
        const uint32_t choice = seed * 0xC2B2AE35 >> 25, kind = choice % 16;
        return kind < 8 ? 0 : kind < 14 ? 8 + choice / 16 * 4 : kind < 15 ? 40 + choice : 240;
    }
    // Calls of one function, with as many values across each. Together they would need more memory than there
    // is.
    static uint32_t CallsOf(uint32_t seed)
    {
        const uint32_t kind = seed * 0xC2B2AE35 >> 20 & 31;
        return kind < 26 ? 0 : kind < 31 ? 12 : 96;
    }
    static constexpr uint32_t kAcrossCalls = 12;

    uint32_t RegisterCount() const { return 2 + count_; }
    std::string Next() const { return Register(0) + ".x"; } // from which others may follow

    // All follow from one number.
    std::string Begin(const std::string& from) const
    {
        std::string text = "Move " + Next() + " = " + from + "\n";
        for (uint32_t i = 0; i < count_; ++i)
            text += BeginOne(i);
        return text;
    }
    std::string End(const std::string& state) const
    {
        std::string text;
        for (uint32_t i = 0; i < count_; ++i)
            text += EndOne(i, state);
        return text;
    }
    uint32_t Follow(uint32_t from, uint32_t state) const
    {
        for (uint32_t i = 0; i < count_; ++i) {
            from = from * kFactor + i;
            switch (KindOf(i)) {
            case kInteger:
                state ^= from;
                break;
            case kVector:
                state ^= from ^ 3 * from ^ 5 * from ^ 7 * from;
                break;
            case kFloat:
                state ^= from >> 12;
                break;
            case kHalf:
                state ^= from >> 22;
                break;
            case kDouble:
                state ^= from;
                break;
            case kFlag:
                state += from >> 31 ? i + 1 : 0;
                break;
            case kChosen:
                state ^= from >> 31 ? i + 1 : 77;
                break;
            }
        }
        return state;
    }

private:
    enum Kind : uint32_t
    {
        kInteger,
        kVector,
        kFloat,
        kHalf,
        kDouble,
        kFlag,
        kChosen, // a flag, too
    };
    static constexpr uint32_t kFactor = 1664525;

    // Some programs have flags only; multiples of six have all kinds.
    Kind KindOf(uint32_t i) const
    {
        const uint32_t choice = (seed_ + i) * 0x9E3779B9 >> 16;
        const auto kind = static_cast<Kind>(seed_ / 3 % 2 != 0 ? kFlag + choice % 2 : choice % 7);
        return kind == kHalf && !hasHalves_ ? kInteger : kind;
    }
    std::string Register(uint32_t number) const { return "r" + std::to_string(first_ + number); }
    std::string Scratch() const { return Register(1) + ".x"; }

    std::string BeginOne(uint32_t i) const
    {
        const std::string reg = Register(2 + i), number = reg + ".x = ", next = Next(), scratch = Scratch(),
                          step = "MultiplyAddInt " + next + " = " + next + ", " + std::to_string(kFactor) +
                                 ", " + std::to_string(i) + "\n";
        const auto shifted = [&](uint32_t by) {
            return step + "ShiftRightLogical " + scratch + " = " + next + ", " + std::to_string(by) + "\n";
        };
        switch (KindOf(i)) {
        case kInteger:
            return step + "Move " + number + next + "\n";
        case kVector:
            return step + "MultiplyAddInt " + reg + " = " + next + ", (1, 3, 5, 7), 0\n";
        case kFloat:
            return shifted(12) + "UIntToFloat " + number + scratch + "\n";
        case kHalf:
            return shifted(22) + "UIntToFloat half " + number + scratch + "\n";
        case kDouble:
            return step + "UIntToDouble " + reg + ".xy = " + next + "\n";
        case kFlag:
        case kChosen:
            return step + "CompareInt.Less " + number + next + ", 0\n";
        }
        return "";
    }
    std::string EndOne(uint32_t i, const std::string& state) const
    {
        const std::string reg = Register(2 + i), scratch = Scratch(), number = std::to_string(i + 1);
        const auto mix = [&](const std::string& value) {
            return "ExclusiveOr " + state + " = " + state + ", " + value + "\n";
        };
        switch (KindOf(i)) {
        case kInteger:
            return mix(reg + ".x");
        case kVector:
            return mix(reg + ".x") + mix(reg + ".y") + mix(reg + ".z") + mix(reg + ".w");
        case kFloat:
            return "FloatToUInt " + scratch + " = " + reg + ".x\n" + mix(scratch);
        case kHalf:
            return "FloatToUInt " + scratch + " = half " + reg + ".x\n" + mix(scratch);
        case kDouble:
            return "DoubleToUInt " + scratch + " = " + reg + "\n" + mix(scratch);
        case kFlag:
            return "If.NonZero " + reg + ".x\nAddInt " + state + " = " + state + ", " + number + "\nEndIf\n";
        case kChosen:
            return "ConditionalMove.NonZero " + scratch + " = " + reg + ".x, " + number + ", 77\n" +
                   mix(scratch);
        }
        return "";
    }

    const uint32_t seed_, first_, count_;
    const bool hasHalves_;
};

} // namespace OXA::TestTools
