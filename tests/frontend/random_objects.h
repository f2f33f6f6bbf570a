// Random programs of the input language for the objects of a stage, which have their number in r9.x. They
// compute floats in r0 to r2 and integers in r3; r4 and the rest of r9 are free for the stage.
#pragma once

#include "shared/statement_text.h"

#include <random>

namespace OXA::TestTools {

class RandomObjects
{
public:
    explicit RandomObjects(uint32_t seed) : random_(seed) {}
    virtual ~RandomObjects() = default;

    static constexpr const char* kStart =
        "Move r0 = (1.0, 0.5, -2.0, 3.0)\nMove r1 = 0\nMove r2 = 0.25\nMove r3 = 5\n";
    static constexpr uint32_t kTemporaries[] = {0, 1, 2, 3, 4, 9};

protected:
    uint32_t Below(uint32_t count) { return static_cast<uint32_t>(random_() >> 4) % count; }
    bool Chance(uint32_t of = 2) { return Below(of) == 0; }

    // --- What only the stage knows. Without an answer, the program does something else.
    virtual std::string ReadInput(bool isInteger) = 0;
    virtual std::string WriteOutput() = 0;
    // Out of the program.
    virtual std::string Leave() { return {}; }

    // --- Parts of instructions
    std::string Swizzle(uint32_t channels = 15)
    {
        std::string swizzle = ".";
        for (uint32_t i = 0; i < 4; ++i) {
            uint32_t c = Below(4);
            while (!(channels >> c & 1))
                c = (c + 1) % 4;
            swizzle += "xyzw"[c];
        }
        return swizzle;
    }
    std::string MaskText()
    {
        const uint32_t mask = Chance() ? 15 : 1 + Below(15);
        std::string text = ".";
        for (uint32_t c = 0; c < 4; ++c)
            if (mask >> c & 1)
                text += "xyzw"[c];
        return text;
    }
    std::string Value(bool isInteger)
    {
        const std::string sign = !isInteger && Chance(4) ? "-" : "";
        if (Chance())
            if (const std::string input = ReadInput(isInteger); !input.empty())
                return sign + input;
        if (isInteger)
            return Chance(3) ? std::to_string(Below(20)) : "r3" + Swizzle();
        if (Chance(5))
            return "(0.5, 2.0, -1.0, 0.25)";
        return sign + "r" + std::to_string(Below(3)) + Swizzle();
    }
    std::string Scalar() // decides for all components
    {
        std::string value = Value(false);
        if (value.back() == ')')
            return "0.5";
        value.resize(value.size() - 3);
        return value;
    }
    std::string TestBit() { return "And r9.z = r9.x, " + std::to_string(1u << Below(5)) + "\n"; }
    // A jump, or the start of a block, with what decides about it.
    std::string Condition(const std::string& start)
    {
        if (Chance(3))
            return start + "CompareFloat.Less " + Scalar() + ", " + Scalar();
        return TestBit() + start + (start == "If" || start == "Discard" ? "" : "Conditional") +
               (Chance() ? ".Zero" : ".NonZero") + " r9.z";
    }

    std::vector<StatementText> Block(uint32_t depth = 0, bool isInLoop = false)
    {
        std::vector<StatementText> block(depth == 0 ? 2 + Below(10) : 1 + Below(4));
        for (StatementText& statement : block)
            statement = Make(depth, isInLoop);
        return block;
    }

private:
    StatementText Make(uint32_t depth, bool isInLoop)
    {
        const uint32_t kind = Below(16);
        if (kind < 2 && depth < 2)
            return {Condition("If"), Block(depth + 1, isInLoop), "Else",
                    Chance() ? Block(depth + 1, isInLoop) : std::vector<StatementText>(), "EndIf"};
        if (kind == 2 && depth < 2 && !isInLoop)
            return {"And r9.w = r9.x, " + std::to_string(Below(4)) +
                        "\nLoop\nCompareInt.Less r9.z = r9.w, 0\nBreakConditional.NonZero r9.z\n"
                        "AddInt r9.w = r9.w, -1",
                    Block(depth + 1, true),
                    "",
                    {},
                    "EndLoop"};
        std::string line = kind < 5 ? Leave() : kind > 8 ? WriteOutput() : "";
        return {"", {}, "", {}, line.empty() ? Compute() : line};
    }

    std::string Compute()
    {
        const std::string into = "r" + std::to_string(Below(3)) + MaskText() + " = ";
        switch (Below(6)) {
        case 0:
            return "MultiplyFloat " + into + Value(false) + ", 0.5";
        case 1:
            return "MaximumFloat " + into + Value(false) + ", " + Value(false);
        case 2:
            return "AddInt r3" + MaskText() + " = " + Value(true) + ", " + Value(true);
        case 3:
            return "And r4 = " + Value(true) + ", 63\nUIntToFloat " + into + "r4";
        default:
            return "AddFloat " + into + Value(false) + ", " + Value(false);
        }
    }

    std::mt19937 random_;
};

} // namespace OXA::TestTools
