#include "passes/regalloc/scan/range_pressure.h"

#include "ir/program/translation_context.h"
#include "passes/regalloc/constant_definitions.h"
#include "passes/regalloc/live_ranges.h"
#include "support/hash_map.h"

#include <algorithm>

namespace OXA {
namespace {

// Registers that are alive at some place, or that begin to be.
struct SAlive
{
    int32_t ordinary = 0;
    int32_t flags = 0;

    int32_t& Of(RegisterSpace space) { return space == RegisterSpace::Ordinary ? ordinary : flags; }
};

SAlive Without(const SAlive& alive, const SAlive& others)
{
    return {std::max(alive.ordinary - others.ordinary, 0), std::max(alive.flags - others.flags, 0)};
}

// A function keeps what any of its callers needs behind a call. Only one of them waits at a time, though, so
// that the values of different callers share their registers.
class CCallers
{
public:
    explicit CCallers(const CLiveRanges& ranges)
        : ranges_(ranges), code_(ranges.code.Size()), calls_(ranges.calls.Size())
    {
    }

    // Goes on to a position, with all that is alive there. Returns what of it only other callers need.
    SAlive MoveTo(int32_t position, const SAlive& alive, ErrorCode& status)
    {
        for (; code_ != 0 && ranges_.code[code_ - 1].position <= position; --code_) {
            const CIRFunction* const function = ranges_.code[code_ - 1].function;
            const SAlive* const most = most_.Find(function);
            const SAlive* const known = idle_.Find(function);
            current_ = known ? *known : most ? Without(alive, *most) : SAlive{};
            if (!known)
                Merge(status, idle_.Insert(function, current_));
        }
        for (; calls_ != 0 && ranges_.calls[calls_ - 1].position <= position; --calls_) {
            const SAlive needed = Without(alive, current_);
            SAlive* const most = most_.Find(ranges_.calls[calls_ - 1].function);
            if (most)
                *most = {std::max(most->ordinary, needed.ordinary), std::max(most->flags, needed.flags)};
            else
                Merge(status, most_.Insert(ranges_.calls[calls_ - 1].function, needed));
        }
        return current_;
    }

private:
    const CLiveRanges& ranges_;
    uint32_t code_, calls_;                    // places that lie further on
    HashMap<const CIRFunction*, SAlive> most_; // alive where a function is called
    HashMap<const CIRFunction*, SAlive> idle_; // what a function keeps for callers that don't wait
    SAlive current_;                           // of the function that the position lies in
};

} // namespace

SRangePressure MeasurePressure(const CLiveRanges& ranges, const CTranslationContext& context,
                               uint32_t flagRegisters, const CConstantDefinitions* leftOut, ErrorCode& status)
{
    Array<SAlive> changes; // at each position, counted from the end of the code
    Merge(status,
          changes.Resize(static_cast<uint32_t>(2 - ranges.start))); // inputs are there before it starts
    if (!Ok(status))
        return {};
    for (uint32_t i = 0; i < ranges.GroupCount(); ++i) {
        const SRegisterGroup& group = ranges.Group(i);
        if (leftOut && group.count != 0 && leftOut->DefinitionOf(group))
            continue;
        for (uint32_t reg = group.first; reg < group.End(); ++reg)
            ranges.ForEachSegment(reg, [&](const CLiveRanges::Segment& segment) {
                // A result that may take the register of its old value needs no other one as long as that
                // value is alive.
                const bool isShared =
                    segment.original != CLiveRanges::kNone && !ranges.classes.Same(segment.original, reg);
                const int32_t first =
                    isShared ? std::max(segment.first, ranges.LastOf(segment.original) + 1) : segment.first;
                if (first > segment.last)
                    return;
                ++changes[static_cast<uint32_t>(-first)].Of(group.space);
                --changes[static_cast<uint32_t>(-segment.last - 1)].Of(group.space);
            });
    }
    CCallers callers(ranges);
    SAlive alive;
    SRangePressure most{context.registers.base, context.registers.base};
    const auto countOrdinary = [&](const SAlive& needed) {
        const uint32_t flags = static_cast<uint32_t>(needed.flags);
        const uint32_t moved = flags > flagRegisters ? flags - flagRegisters : 0;
        return static_cast<uint32_t>(needed.ordinary) + moved * context.registersPerValue;
    };
    for (uint32_t i = changes.Size(); i-- > 0 && Ok(status);) {
        alive.ordinary += changes[i].ordinary;
        alive.flags += changes[i].flags;
        if (ranges.code.Empty() && changes[i].ordinary <= 0 && changes[i].flags <= 0)
            continue; // nothing begins here
        const SAlive idle = callers.MoveTo(-static_cast<int32_t>(i), alive, status);
        most.highest = std::max(most.highest, countOrdinary(Without(alive, idle)));
        most.ofAllCallers = std::max(most.ofAllCallers, countOrdinary(alive));
    }
    return most;
}

} // namespace OXA
