// Asks how large the numbers can be from which addresses are computed.
#pragma once

#include "passes/base/pass.h"
#include "support/arrays.h"

#include <algorithm>
#include <tuple>

namespace OXA {

// How large a number may be that counts bytes or elements.
struct NumberBounds
{
    static constexpr uint32_t kNoMerge = UINT32_MAX;

    int64_t most = INT32_MAX; // as a number with a sign
    bool mayBeNegative = true;
    // In a loop, a number may come from the round before. Then it is larger than the merge at the loop's
    // begin, by so much at most.
    uint32_t merge = kNoMerge; // the outermost one
    int64_t added = 0;

    static NumberBounds UpTo(int64_t most)
    {
        return most <= INT32_MAX ? NumberBounds{.most = most, .mayBeNegative = false} : NumberBounds();
    }
    bool IsFromRoundBefore() const { return merge != kNoMerge; }

    // One of the two.
    NumberBounds Or(const NumberBounds& other) const
    {
        return {std::max(most, other.most), mayBeNegative || other.mayBeNegative,
                std::min(merge, other.merge), std::max(added, other.added)};
    }
    // Sums and products that may wrap around can be any number.
    NumberBounds Plus(const NumberBounds& other) const
    {
        if ((mayBeNegative && other.mayBeNegative) || (IsFromRoundBefore() && other.IsFromRoundBefore()) ||
            most + other.most > INT32_MAX)
            return {};
        return {most + other.most, mayBeNegative || other.mayBeNegative, std::min(merge, other.merge),
                IsFromRoundBefore()         ? added + other.most
                : other.IsFromRoundBefore() ? other.added + most
                                            : 0};
    }
    NumberBounds Times(const NumberBounds& other) const
    {
        const bool isKnown =
            !mayBeNegative && !other.mayBeNegative && !IsFromRoundBefore() && !other.IsFromRoundBefore();
        return isKnown ? UpTo(most * other.most) : NumberBounds();
    }
    // A number without a sign that is no larger than either.
    NumberBounds Least(const NumberBounds& other) const
    {
        const auto order = [](const NumberBounds& bounds) {
            return std::tuple(bounds.mayBeNegative, bounds.IsFromRoundBefore(), bounds.most);
        };
        const NumberBounds& best = order(other) < order(*this) ? other : *this;
        return best.mayBeNegative ? NumberBounds() : best;
    }
};

// Follows a number to what it was computed from.
class CBoundsFinder
{
public:
    explicit CBoundsFinder(const CPass& pass) : pass_(pass) {}

    NumberBounds BoundsOf(const SIRSource& value);

private:
    struct Merge
    {
        const CIRInstruction* ir;
        NumberBounds bounds;
    };

    NumberBounds BoundsOfMerge(const CIRInstruction& phi);

    const CPass& pass_;
    Array<Merge> merges_;
    uint32_t looksLeft_ = 64;
};

} // namespace OXA
