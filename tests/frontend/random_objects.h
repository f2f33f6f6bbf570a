// Random programs of the input language for the objects of a stage, which have their number in r9.x. They
// compute floats in r0 to r2, integers in r3 and floats of 64 bits in r11; r4 and the rest of r9 are free for
// the stage.
#pragma once

#include "shared/draws.h"
#include "shared/kept_values.h"
#include "shared/statement_text.h"

namespace OXA::TestTools {

class RandomObjects : protected Draws
{
    static constexpr uint32_t kFirstKept = 12; // of the registers for what another round or call finds

public:
    explicit RandomObjects(uint32_t seed) : Draws(seed) {}
    virtual ~RandomObjects() = default;

    static inline const std::string kStart =
        "Move r0 = (1.0, 0.5, -2.0, 3.0)\nMove r1 = 0\nMove r2 = 0.25\nMove r3 = 5\nMove r11 = 0\n" +
        KeptValues::Begin(kFirstKept);
    // With functions that a smaller program has lost.
    static std::string Whole(std::string program)
    {
        for (uint32_t i = 1; i <= kFunctions; ++i)
            if (const std::string label = "Label #" + std::to_string(i); program.find(label) == program.npos)
                program += "Return\n" + label + "\n";
        return program + "Return\nEndProgram\n";
    }
    static constexpr uint32_t kFunctions = 2;
    static constexpr uint32_t kTemporaries[] = {0, 1, 2, 3, 4, 9, 10, 11, 12, 13, 14, 15, 16};

protected:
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

    // Programs that have these begin with an array, of which they declare so many elements, and end with
    // functions.
    uint32_t AddFunctions(std::vector<StatementText>& program)
    {
        for (function_ = 1; function_ <= kFunctions; ++function_)
            program.push_back({"Return\nLabel #" + std::to_string(function_), Block(1), "", {}, ""});
        function_ = 0;
        std::string start;
        for (uint32_t i = 0; i < elements_; ++i)
            start += "Move x0[" + std::to_string(i) + "] = (0.5, -1.0, 2.0, " + std::to_string(i) + ".0)\n";
        program.insert(program.begin(), {"", {}, "", {}, start});
        return elements_;
    }
    void ChooseFunctions(bool mayRecurse = true)
    {
        elements_ = 4 + Below(37);
        isRecursive_ = mayRecurse && Chance(3);
    }
    bool IsInFunction() const { return function_ != 0; }

private:
    // Functions call those behind them; of some programs, all call each other, as often as r10.x says.
    std::string Call()
    {
        const uint32_t first = isRecursive_ ? 1 : function_ + 1;
        if (elements_ == 0 || first > kFunctions)
            return "";
        const std::string callee = " #" + std::to_string(first + Below(kFunctions + 1 - first)),
                          calls = function_ == 0 ? "Move r10.x = " + std::to_string(Below(4)) + "\n" : "";
        if (!isRecursive_ && Chance())
            return calls + "Call" + callee;
        return calls +
               "AddInt r10.x = r10.x, -1\nCompareInt.GreaterEqual r9.z = r10.x, 0\n"
               "CallConditional.NonZero r9.z" +
               callee;
    }
    // Functions may find what they left before.
    std::string CallTwice()
    {
        const std::string first = Call();
        return first.empty() || function_ != 0 ? first : first + "\n" + Call();
    }
    std::string Keep()
    {
        const uint32_t value = Below(1 << 16);
        std::string text =
            KeptValues::Text(kFirstKept, Chance() ? KeptValues::WithVariable(value, function_) : value,
                             std::string("r3.") + "xyzw"[Below(4)]);
        text.pop_back(); // its last line ends like that of others
        return text;
    }
    std::string UseArray()
    {
        const std::string element = "x0[r10.w+" + std::to_string(Below(elements_ - 3)) + "]";
        return "And r10.w = r9.x, 3\nMove " +
               (Chance() ? element + MaskText() + " = " + Value(false)
                         : "r" + std::to_string(Below(3)) + MaskText() + " = " + element + Swizzle());
    }

    StatementText Make(uint32_t depth, bool isInLoop)
    {
        const uint32_t kind = Below(16);
        if (kind < 2 && depth < 2)
            return {Condition("If"), Block(depth + 1, isInLoop), "Else",
                    Chance() ? Block(depth + 1, isInLoop) : std::vector<StatementText>(), "EndIf"};
        if (kind == 2 && depth < 2 && !isInLoop) {
            constexpr const char* kCounters[] = {"r9.w", "r10.y", "r10.z"}; // of each function
            const std::string counter = kCounters[function_];
            return {"And " + counter + " = r9.x, " + std::to_string(Below(4)) +
                        "\nLoop\nCompareInt.Less r9.z = " + counter +
                        ", 0\nBreakConditional.NonZero r9.z\nAddInt " + counter + " = " + counter + ", -1",
                    Block(depth + 1, true),
                    "",
                    {},
                    "EndLoop"};
        }
        if (elements_ != 0 && Chance(5))
            return {"", {}, "", {}, Chance(3) ? UseArray() : CallTwice()};
        if (Chance(function_ != 0 ? 4 : 12))
            return {"", {}, "", {}, Keep()};
        std::string line = kind < 5 ? Leave() : kind > 8 ? WriteOutput() : "";
        return {"", {}, "", {}, line.empty() ? Compute() : line};
    }

    std::string Compute()
    {
        const std::string into = "r" + std::to_string(Below(3)) + MaskText() + " = ";
        switch (Below(8)) {
        case 0:
            return "MultiplyFloat " + into + Value(false) + ", 0.5";
        case 1:
            return "MaximumFloat " + into + Value(false) + ", " + Value(false);
        case 2:
            return "AddInt r3" + MaskText() + " = " + Value(true) + ", " + Value(true);
        case 3:
            return "And r4 = " + Value(true) + ", 63\nUIntToFloat " + into + "r4";
        case 4: { // halves have room for these
            const std::string half = "half r4" + Swizzle();
            return "And r4 = " + Value(true) +
                   ", 31\nUIntToFloat half r4 = r4\nMultiplyAddFloat half r4 = " + half + ", " +
                   (Chance() ? "0.5" : half) + ", -2.0\nMove " + into + half;
        }
        case 5: {
            constexpr const char* kSteps[] = {
                "MultiplyDouble r11 = r11, (0, 1071644672, 0, 1072693248)", // 0.5, 1
                "AddDouble r11.xy = r11, r11.zw", "MaximumDouble r11 = r11, r11.zwxy",
                "RoundDownDouble r11.zw = r11"};
            return std::string("FloatToDouble r11") + (Chance() ? ".xy" : ".zw") + " = " + Value(false) +
                   "\n" + kSteps[Below(std::size(kSteps))] + "\nDoubleToFloat " + into + "r11";
        }
        default:
            return "AddFloat " + into + Value(false) + ", " + Value(false);
        }
    }

    uint32_t elements_ = 0; // of the array
    bool isRecursive_ = false;
    uint32_t function_ = 0; // that is written; 0: the main program
};

} // namespace OXA::TestTools
