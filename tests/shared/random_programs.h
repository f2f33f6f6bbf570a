// How tests go through random programs: PROGRAMS=5000 tries more of them, FIRST=300 begins with that one.
#pragma once

#include "driver/packing.h"
#include "ilrewrite/inlining.h"
#include "passes/base/merge_limits.h"
#include "shared/environment.h"
#include "shared/kernel/noise.h"
#include "shared/platform.h"
#include "shared/ran_calls.h"

#include <gtest/gtest.h>

#include <exception>
#include <string>
#include <utility>

namespace OXA::TestTools {

// The numbers of the programs, up to the first one that fails: `for (const uint32_t seed : Seeds(200))`. Each
// program may have a product of its own.
class Seeds
{
public:
    struct Iterator
    {
        uint32_t operator*() const
        {
            TakeNoiseFor(seed);
            if (hasProducts)
                TakeDeviceFor(seed);
            return seed;
        }
        Iterator& operator++()
        {
            RanCalls::EndProgram();
            return ++seed, *this;
        }
        bool operator!=(const Iterator& end) const
        {
            return seed != end.seed && !testing::Test::HasFailure();
        }

        uint32_t seed;
        bool hasProducts = false;
    };

    explicit Seeds(uint32_t usual, bool hasProducts = false) : range_(usual), hasProducts_(hasProducts) {}
    ~Seeds()
    {
        TakeNoiseFor(0);
        if (hasProducts_)
            TakeDeviceFor(0);
    }
    Iterator begin() const { return {range_.first, hasProducts_}; }
    Iterator end() const { return {range_.end}; }
    uint32_t Count() const { return range_.end - range_.first; }

private:
    const ProgramRange range_;
    const bool hasProducts_;
};

// While it lives, a limit of the compiler is another one.
template <class Number>
class ChangedLimit
{
public:
    ChangedLimit(Number& limit, Number changed) : limit_(limit), usual_(std::exchange(limit, changed)) {}
    ~ChangedLimit() { limit_ = usual_; }
    ChangedLimit(const ChangedLimit&) = delete;

private:
    Number& limit_;
    const Number usual_;
};

// While it lives, functions take the place of few calls.
class KeptCalls : ChangedLimit<int64_t>
{
public:
    static constexpr int64_t kAll = 0, kMost = 20; // instructions that may be copied

    explicit KeptCalls(int64_t mostCopies) : ChangedLimit(SInliningLimits::mostCopies, mostCopies) {}

    // In half of the programs. CALLS=1 in front of a test's call has all programs keep all of theirs.
    static KeptCalls Of(uint32_t seed)
    {
        static const bool keepsAll = NumberFrom("CALLS", 0) != 0;
        if (keepsAll)
            return KeptCalls(kAll);
        const uint32_t choice = seed * 0x9E3779B9 >> 30;
        return KeptCalls(choice == 0 ? kAll : choice == 1 ? kMost : SInliningLimits::mostCopies);
    }
};

// While it lives, functions of any length are packed behind each translation, as only long ones are
// otherwise. So are they in half of the programs.
class PackedFunctions : ChangedLimit<uint32_t>
{
public:
    explicit PackedFunctions(uint32_t seed)
        : ChangedLimit(SPackingLimits::shortest, seed * 0x9E3779B9 >> 29 & 1 ? 1 : SPackingLimits::shortest)
    {
    }
};

// While it lives, few ways that meet are merged as only many are otherwise. So are they in half of the
// programs.
class CrowdedMerges : ChangedLimit<uint32_t>
{
public:
    explicit CrowdedMerges(uint32_t seed)
        : ChangedLimit(SMergeLimits::mostWays,
                       seed * 0x9E3779B9 >> 28 & 1 ? 1 + seed % 3 : SMergeLimits::mostWays)
    {
    }
};

// TARGETS=1 in front of a test's call compiles each program for one target in place of all, and so tries many
// more programs in the same time.
inline bool IsLeftOut(uint32_t target, uint32_t targets, uint32_t seed)
{
    static const bool takesOne = NumberFrom("TARGETS", 0) == 1;
    return takesOne && (seed * 0x9E3779B9 >> 10) % targets != target;
}

// Whether a program is as long as those of real clients, where functions are inlined and loops unrolled, and
// may have as many values at once. One of eight is; LONG=1 in front of a test's call has all of them so.
inline bool IsLong(uint32_t seed)
{
    static const bool areAll = NumberFrom("LONG", 0) != 0;
    return areAll || seed * 0x85EBCA6B >> 29 == 0;
}

// `faultOf(seed)` tells what is wrong with a program, and is empty when nothing is. Three of them will do.
template <class FaultOf>
void ExpectNoFaults(uint32_t usual, const FaultOf& faultOf)
{
    const ProgramRange range(usual);
    for (uint32_t seed = range.first, failures = 0; seed < range.end && failures < 3; ++seed) {
        TakeDeviceFor(seed);
        TakeNoiseFor(seed);
        const KeptCalls kept = KeptCalls::Of(seed);
        const PackedFunctions packed(seed);
        const CrowdedMerges crowded(seed);
        if (const std::string fault = faultOf(seed); !fault.empty()) {
            ADD_FAILURE() << "program " << seed << ", " << fault;
            ++failures;
        }
        RanCalls::EndProgram();
    }
    TakeDeviceFor(0);
    TakeNoiseFor(0);
}

// `faultOf(seed, family, level)`: on every generation, at a level that follows from the seed. What it throws
// is a fault, too.
template <class FaultOf>
void ExpectNoFaultsOnFamilies(uint32_t usual, const FaultOf& faultOf)
{
    constexpr OPTIMIZER_LEVEL kLevels[] = {OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full,
                                           OPTIMIZER_LEVEL::None};
    const auto faultAt = [&](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) -> std::string {
        try {
            return faultOf(seed, family, level);
        } catch (const std::exception& error) {
            return error.what();
        }
    };
    ExpectNoFaults(usual, [&](uint32_t seed) {
        const OPTIMIZER_LEVEL level = kLevels[seed % 3];
        for (uint32_t i = 0; i < std::size(kFamilies); ++i) {
            if (IsLeftOut(i, std::size(kFamilies), seed))
                continue;
            if (const std::string fault = faultAt(seed, kFamilies[i], level); !fault.empty())
                return "family " + std::to_string(static_cast<int>(kFamilies[i])) + ", level " +
                       std::to_string(static_cast<int>(level)) + "\n" + fault;
        }
        return std::string();
    });
}

} // namespace OXA::TestTools
