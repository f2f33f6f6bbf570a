// Random programs with blocks, loops and jumps out of them, to test what translates or emits branches.
#pragma once

#include "shared/unwatched_compiles.h"

#include <bit>
#include <cstddef>
#include <cstdint>
#include <random>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace OXA::TestTools {

struct Statement
{
    enum Kind
    {
        kMix,
        kIf,
        kLoop,
        kBreak,
        kContinue,
    };
    Kind kind;
    uint32_t value = 0; // what to mix in, the bits to test (0: no test), or the rounds of a loop
    bool inverse = false;
    std::vector<Statement> body = {};
    std::vector<Statement> otherwise = {};
    uint32_t component = 0; // to test, where the state has four
    uint32_t form = 0;      // below 12: for writers that can write a statement in several ways
};

class StatementGenerator
{
public:
    explicit StatementGenerator(uint32_t seed) : random_(seed) {}

    std::vector<Statement> Block(uint32_t depth, bool inLoop = false)
    {
        std::vector<Statement> block;
        for (uint32_t i = 0, count = 1 + Below(4); i < count; ++i) {
            block.push_back({Statement::kMix, Below(UINT32_MAX)});
            Statement statement{static_cast<Statement::Kind>(Below(inLoop ? 5 : 3))};
            const bool isIf = statement.kind == Statement::kIf, isLoop = statement.kind == Statement::kLoop;
            if (depth == 0 && (isIf || isLoop))
                continue;
            statement.value = isLoop ? 1 + Below(4) : 1u << Below(32) | 1u << Below(32);
            statement.inverse = Below(2);
            statement.component = Below(4);
            statement.form = Below(12);
            if (isIf || isLoop)
                statement.body = Arm(depth - 1, inLoop || isLoop);
            if (isIf && Below(2))
                statement.otherwise = Arm(depth - 1, inLoop);
            const bool leaves = statement.kind >= Statement::kBreak && Below(4) == 0;
            if (leaves)
                statement.value = 0;
            block.push_back(statement);
            if (leaves && Below(2)) // otherwise there is code that nobody gets to
                break;
        }
        return block;
    }

private:
    uint32_t Below(uint32_t limit) { return static_cast<uint32_t>(random_() % limit); }
    std::vector<Statement> Arm(uint32_t depth, bool inLoop)
    {
        return Below(10) ? Block(depth, inLoop) : std::vector<Statement>();
    }

    std::mt19937 random_;
};

// What the program means to a state, which has Mix(value) and Has(bits, component). Returns the jump that
// left the block.
template <class State>
Statement::Kind Follow(const std::vector<Statement>& block, State& state)
{
    for (const Statement& s : block) {
        const bool holds = s.value == 0 || state.Has(s.value, s.component) != s.inverse;
        Statement::Kind left = Statement::kMix;
        switch (s.kind) {
        case Statement::kMix:
            state.Mix(s.value);
            break;
        case Statement::kIf:
            left = Follow(holds ? s.body : s.otherwise, state);
            break;
        case Statement::kLoop:
            for (uint32_t i = 0; i < s.value; ++i)
                if (Follow(s.body, state) == Statement::kBreak)
                    break;
            break;
        default:
            left = holds ? s.kind : Statement::kMix;
        }
        if (left != Statement::kMix)
            return left;
    }
    return Statement::kMix;
}

// The same for lanes that go through the program together, each a bit of the mask. They have Has(lane, bits),
// Mix(value, mask), and MeetBehind(block, mask) for the place where those of a block come together again.
// Returns who comes to the end. Who goes on with the next round of a loop waits for it.
template <class Lanes>
uint32_t FollowTogether(const std::vector<Statement>& block, Lanes& lanes, uint32_t mask,
                        uint32_t* nextRound = nullptr)
{
    for (const Statement& s : block) {
        if (mask == 0)
            break;
        uint32_t chosen = 0;
        for (uint32_t rest = mask; rest != 0; rest &= rest - 1) {
            const auto lane = static_cast<uint32_t>(std::countr_zero(rest));
            chosen |= uint32_t{s.value == 0 || lanes.Has(lane, s.value) != s.inverse} << lane;
        }
        switch (s.kind) {
        case Statement::kMix:
            lanes.Mix(s.value, mask);
            break;
        case Statement::kIf:
            mask &= ~chosen;
            chosen = FollowTogether(s.body, lanes, chosen, nextRound); // first, for the others look at them
            mask = chosen | FollowTogether(s.otherwise, lanes, mask, nextRound);
            lanes.MeetBehind({&s, 1}, mask);
            break;
        case Statement::kLoop: {
            uint32_t active = mask, waiting = 0;
            for (uint32_t round = 0; round < s.value && active != 0; ++round) {
                lanes.MeetBehind(s.body, active);
                active = FollowTogether(s.body, lanes, active, &waiting);
                active |= std::exchange(waiting, 0);
            }
            lanes.MeetBehind(s.body, mask);
            break;
        }
        default:
            if (s.kind == Statement::kContinue && nextRound)
                *nextRound |= chosen;
            mask &= ~chosen;
        }
    }
    return mask;
}

// Takes away all that can go while the program fails.
template <class Fails>
void Shrink(std::vector<Statement>& program, const Fails& fails)
{
    const UnwatchedCompiles unwatched;
    const auto shrink = [&](auto& self, std::vector<Statement>& block) -> void {
        for (size_t i = 0; i < block.size();) {
            const std::vector<Statement> before = block;
            block.erase(block.begin() + static_cast<ptrdiff_t>(i));
            if (fails())
                continue;
            for (const auto* const part : {&before[i].body, &before[i].otherwise}) {
                block = before;
                block.insert(block.erase(block.begin() + static_cast<ptrdiff_t>(i)), part->begin(),
                             part->end());
                if (!part->empty() && fails())
                    break;
                block = before;
            }
            if (block.size() != before.size())
                continue;
            self(self, block[i].body);
            self(self, block[i].otherwise);
            ++i;
        }
    };
    for (size_t size = 0; size != program.size();) {
        size = program.size();
        shrink(shrink, program);
    }
}

// The program as text, with the state in r0.x. It tests in the free component, and counts rounds in the
// registers from the first counter on.
class BranchingText
{
public:
    BranchingText(std::string free, uint32_t firstCounter)
        : free_(std::move(free)), firstCounter_(firstCounter)
    {
    }
    virtual ~BranchingText() = default;
    // In place of many blocks and loops, and into and out of the others.
    void UseJumps(uint32_t firstLabel = 0)
    {
        usesJumps_ = true;
        labels_ = firstLabel;
    }
    // Only the ends of rounds lead back: who jumps there from the middle leaves the others behind.
    void UseJumpsTogether() { usesJumps_ = waitsForRounds_ = true; }

    std::string Write(const std::vector<Statement>& block)
    {
        std::string text;
        for (const Statement& s : block) {
            const bool jumps = usesJumps_ && s.form % 3 != 0;
            switch (s.kind) {
            case Statement::kMix:
                text += Mix(s.value);
                break;
            case Statement::kIf:
                text += jumps ? WriteJumpingIf(s) : WriteIf(s);
                break;
            case Statement::kLoop:
                text += WriteLoop(s, jumps);
                break;
            default:
                text += WriteLeaving(s, jumps);
            }
        }
        return text;
    }

    virtual std::string Mix(uint32_t value) const = 0;

private:
    struct Loop
    {
        std::string next, end; // labels of programs with jumps
        bool isConstruct;
    };

    std::string TakeLabel() { return " #" + std::to_string(labels_++); }

    std::string WriteIf(const Statement& s)
    {
        const std::string body = Test("If", s) + Write(s.body);
        return body + (s.otherwise.empty() ? "" : "Else\n" + Write(s.otherwise)) + "EndIf\n";
    }
    std::string WriteJumpingIf(const Statement& s)
    {
        const std::string otherwise = TakeLabel(), end = TakeLabel();
        Statement skip = s;
        skip.inverse = !s.inverse;
        return (s.value != 0 ? JumpIf(skip, otherwise) : "") + Write(s.body) + "Jump" + end + "\nJumpTarget" +
               otherwise + "\n" + Write(s.otherwise) + "JumpTarget" + end + "\n";
    }

    std::string WriteLoop(const Statement& s, bool jumps)
    {
        const std::string counter = "r" + std::to_string(firstCounter_ + loops_.size()) + ".x";
        const std::string begin = "Move " + counter + " = " + std::to_string(s.value) + "\n";
        const std::string count = "AddInt " + counter + " = " + counter + ", -1\n";
        const Loop loop = {usesJumps_ ? TakeLabel() : "", usesJumps_ ? TakeLabel() : "", !jumps};
        loops_.push_back(loop);
        const std::string body = count + Write(s.body);
        loops_.pop_back();
        const std::string next = "JumpTarget" + loop.next + "\n", end = "JumpTarget" + loop.end + "\n";
        const std::string head = waitsForRounds_ ? TakeLabel() : loop.next;
        if (jumps)
            return begin + "JumpTarget" + head + "\nJumpConditional.Zero " + counter + loop.end + "\n" +
                   body + (waitsForRounds_ ? next : "") + "Jump" + head + "\n" + end;
        return begin + "Loop\nBreakConditional.Zero " + counter + "\n" + body + (usesJumps_ ? next : "") +
               "EndLoop\n" + (usesJumps_ ? end : "");
    }

    // A loop or its round.
    std::string WriteLeaving(const Statement& s, bool jumps)
    {
        const std::string jump = s.kind == Statement::kBreak ? "Break" : "Continue";
        if (loops_.empty() || (loops_.back().isConstruct && !jumps))
            return s.value != 0 ? Test(jump + "Conditional", s) : jump + "\n";
        const std::string& target = s.kind == Statement::kBreak ? loops_.back().end : loops_.back().next;
        return s.value != 0 ? JumpIf(s, target) : "Jump" + target + "\n";
    }
    std::string JumpIf(const Statement& s, const std::string& target) const
    {
        std::string text = Test("JumpConditional", s);
        text.insert(text.size() - 1, target);
        return text;
    }

    std::string Test(const std::string& branch, const Statement& s) const
    {
        if (s.value == 0)
            return "Move " + free_ + " = 1\n" + branch + ".NonZero " + free_ + "\n";
        return "And " + free_ + " = r0.x, " + std::to_string(s.value) + "\n" + branch +
               (s.inverse ? ".Zero " : ".NonZero ") + free_ + "\n";
    }

    std::string free_;
    uint32_t firstCounter_;
    bool usesJumps_ = false, waitsForRounds_ = false;
    uint32_t labels_ = 0;
    std::vector<Loop> loops_;
};

} // namespace OXA::TestTools
