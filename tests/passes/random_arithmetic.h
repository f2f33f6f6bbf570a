// Short programs of float arithmetic for rewrite rules, full of what these must look at: signs, elements,
// saturated and predicated results, and values that are read again and again. Their numbers are powers of two
// and sums of a few, so that rounding hardly matters.
#pragma once

#include "shared/ir_interpreter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <random>
#include <sstream>
#include <string>
#include <vector>

namespace OXA::TestTools {

class RandomArithmetic
{
public:
    explicit RandomArithmetic(uint32_t seed) : random_(seed) {}

    std::string Program(uint32_t length)
    {
        // r3 grows, r4 has both signs, r5 is the same for all.
        std::string text = "ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n ScalarExp2 r3 = r2 \n"
                           "ScalarCompare ; r9 = r2, 4.0 {less} \n ScalarSelect r4:f32 = r3, -0.25; r9 \n"
                           "ScalarMove r5:f32 = 2.0 \n";
        values_ = {{3, true}, {4, true}, {5, true}};
        for (uint32_t i = 0; i < length; ++i)
            text += Operate() + "\n";
        for (uint32_t i = 0; i < 2; ++i)
            text += "KeepAlive = r" + std::to_string(values_[values_.size() - 1 - i].reg) + "\n";
        return text;
    }

private:
    struct Value
    {
        uint32_t reg;
        bool isPower; // of two, and no zero: what divides must be
    };
    struct Operation
    {
        const char* name;
        uint32_t sources;
        bool keepsPowers;
        uint32_t divisor = ~0u; // the source that divides
    };

    uint32_t Below(uint32_t limit) { return static_cast<uint32_t>(random_() >> 4) % limit; }

    std::string Source(bool needsPower, bool& isPower)
    {
        if (!needsPower && Below(8) == 0) {
            static constexpr const char* kNumbers[] = {"0", "1.0", "2.0", "0.5", "-1.0"};
            const uint32_t number = Below(std::size(kNumbers));
            isPower &= number != 0;
            return kNumbers[number];
        }
        Value value = values_[Below(3)];
        for (uint32_t tries = 0; tries < 4; ++tries) // mostly a new one
            if (const Value& other =
                    values_[values_.size() - 1 - Below(std::min<uint32_t>(4, values_.size()))];
                other.isPower || !needsPower)
                value = other;
        isPower &= value.isPower;
        std::string text = "r" + std::to_string(value.reg);
        if (Below(8) == 0)
            text += "[" + std::to_string(Below(8)) + "]";
        if (Below(8) == 0)
            text = "|" + text + "|";
        return Below(5) == 0 ? "-" + text : text;
    }

    std::string Operate()
    {
        static constexpr Operation kOperations[] = {
            {"ScalarMultiply", 2, true},  {"ScalarMultiply", 2, true},     {"ScalarAdd", 2, false},
            {"ScalarAdd", 2, false},      {"ScalarMultiplyAdd", 3, false}, {"ScalarReciprocal", 1, true, 0},
            {"ScalarDivide", 2, true, 1}, {"ScalarMaximum", 2, true},      {"ScalarMinimum", 2, true},
            {"ScalarMove", 1, true},      {"ScalarCompare", 2, true},
        };
        const Operation& operation = kOperations[Below(std::size(kOperations))];
        const bool selects = operation.name == std::string("ScalarCompare");
        bool isPower = operation.keepsPowers;
        std::string sources;
        for (uint32_t i = 0; i < operation.sources; ++i)
            sources += (i ? ", " : "") + Source(i == operation.divisor, isPower);
        std::string text;
        if (selects) {
            static constexpr const char* kConditions[] = {"less", "greater", "equal", "not equal"};
            const std::string flag = "r" + std::to_string(++names_);
            text = "ScalarCompare ; " + flag + " = " + sources + " {" +
                   kConditions[Below(std::size(kConditions))] + "} \n ";
            isPower = true;
            const std::string a = Source(false, isPower), b = Source(false, isPower);
            const std::string result = "r" + std::to_string(++names_);
            text += "ScalarSelect " + result + ":f32 = " + a + ", " + b + "; " + flag;
            values_.push_back({names_, isPower});
            return text;
        }
        const bool saturates = Below(10) == 0;
        // A maximum is a select and has no predicate.
        const bool isSelect =
            operation.name == std::string("ScalarMaximum") || operation.name == std::string("ScalarMinimum");
        const bool isPredicated = !saturates && !isSelect && Below(12) == 0;
        if (isPredicated) {
            const Value& old = values_[Below(static_cast<uint32_t>(values_.size()))];
            isPower &= old.isPower;
            sources += ", old r" + std::to_string(old.reg) + "; r9 {predicated}";
        }
        values_.push_back({++names_, isPower && !saturates});
        return text + operation.name + " r" + std::to_string(names_) + (saturates ? ":f32.sat" : ":f32") +
               " = " + sources;
    }

    std::mt19937 random_;
    std::vector<Value> values_;
    uint32_t names_ = 9;
};

// The same numbers, but for rounding. What isn't finite may become anything.
inline void ExpectSameNumbers(const std::string& actual, const std::string& expected)
{
    std::istringstream a(actual), b(expected);
    float size = 1;
    for (std::string x, y; a >> x && b >> y;) {
        if (x.size() != 8 || y.size() != 8)
            continue;
        const auto number = [](const std::string& text) {
            return std::bit_cast<float>(static_cast<uint32_t>(std::stoul(text, nullptr, 16)));
        };
        if (!std::isfinite(number(y)))
            continue;
        size = std::max(size, std::fabs(number(y)));
        EXPECT_NEAR(number(x), number(y), size * 1e-4f);
    }
}

} // namespace OXA::TestTools
