// Variables of random programs that have no value until some branch, round or call gives them one, and what
// they mean to one lane:
//
//     text = KeptValues::Begin(16) + ... + KeptValues::Text(16, value, "r0.x") + ...
//     kept.Follow(value, state);
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace OXA::TestTools {

class KeptValues
{
public:
    static constexpr uint32_t kRegisters = 5; // that the program needs, from the first one on

    // What stands for the same step with the given variable.
    static uint32_t WithVariable(uint32_t value, uint32_t variable)
    {
        return value / kVariables * kVariables + variable % kVariables;
    }
    static std::string Begin(uint32_t first) { return "Move " + Register(first, kTold) + " = 0\n"; }
    // The last register tells which variables have a value: it is one that all share, where they may belong
    // to a function. The program takes what there is, leaves the next value, or both. With one variable it
    // computes whether there are values or not.
    static std::string Text(uint32_t first, uint32_t value, const std::string& state)
    {
        const Choice choice(value);
        const std::string kept = Register(first, choice.variable) + ".x",
                          isKept = Told(first, choice.variable), unsure = Register(first, kUnsure) + ".x",
                          isSure = Told(first, kUnsure);
        if (choice.adds)
            return "AddInt " + unsure + " = " + unsure + ", " + kept + "\nAnd " + isSure + " = " + isSure +
                   ", " + isKept + "\n";
        std::string text;
        if (choice.takes)
            text =
                "If.NonZero " + isKept + "\nExclusiveOr " + state + " = " + state + ", " + kept + "\nEndIf\n";
        if (choice.leaves)
            text += "AddInt " + kept + " = " + state + ", 1\nMove " + isKept + " = 1\n";
        return text;
    }

    void Follow(uint32_t value, uint32_t& state)
    {
        const Choice choice(value);
        std::optional<uint32_t>&kept = kept_[choice.variable], &unsure = kept_[kUnsure];
        if (choice.adds) {
            unsure = unsure && kept ? std::optional(*unsure + *kept) : std::nullopt;
            return;
        }
        if (choice.takes && kept)
            state ^= *kept;
        if (choice.leaves)
            kept = state + 1;
    }

private:
    static constexpr uint32_t kVariables = 4, kUnsure = kVariables - 1, kTold = kVariables;
    struct Choice
    {
        explicit Choice(uint32_t value)
            : variable(value % kVariables), adds(value / 4 % 4 == 0), takes(value / 16 % 4 != 0),
              leaves(value / 16 % 4 != 1)
        {
        }
        uint32_t variable;
        bool adds, takes, leaves;
    };
    static std::string Register(uint32_t first, uint32_t number)
    {
        return "r" + std::to_string(first + number);
    }
    static std::string Told(uint32_t first, uint32_t variable)
    {
        return Register(first, kTold) + "." + "xyzw"[variable];
    }

    std::array<std::optional<uint32_t>, kVariables> kept_;
};

} // namespace OXA::TestTools
