// Short programs of float arithmetic for rewrite rules, full of what these must look at: signs, elements,
// saturated and predicated results, and values that are read again and again. Their numbers are powers of two
// and sums of a few, so that rounding hardly matters.
#pragma once

#include "shared/draws.h"
#include "shared/ir_interpreter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <sstream>
#include <string>
#include <vector>

namespace OXA::TestTools {

// Writes random programs as text, one operation at a time, and compares the numbers that such
// programs leave. Both generators keep a list of the values defined so far, draw sources from it
// and enter each result, so a later operation can read an earlier one. Floats also remember which
// values may serve as divisors, while integers remember flags and their last constant. Everything
// follows from the seed and the order of the draws, so one more draw anywhere changes all that
// comes after it. The last two values are kept alive, which makes their results visible.
class RandomArithmetic : Draws
{
public:
    // With hasHalves some results are stored as words. The name of the path is put before most
    // operations.
    explicit RandomArithmetic(uint32_t seed, bool isVec4 = false, bool hasHalves = false)
        : Draws(seed), isVec4_(isVec4), hasHalves_(hasHalves), path_(isVec4 ? "Vec4" : "Scalar")
    {
    }

    // On the scalar path r3 is two to the power of the channel: channel 2 has 4 and channel 6 has
    // 64. r4 is the same below channel 4 and -0.25 from there on. r9 stays in use after that, as
    // the flag of all predicated operations.
    std::string Program(uint32_t length)
    {
        // r3 grows, r4 has both signs, r5 is the same for all.
        return Program(length, "ChannelIndex r1 \n" + path_ + "U32ToF32 r2 = r1 \n" + path_ +
                                   "Exp2 r3 = r2 \n" + path_ + "Move r5:f32 = 2.0 \n" +
                                   (isVec4_ ? "Vec4Move r4.yw:f32 = -r3, old r3.xz \n"
                                            : "ScalarCompare ; r9 = r2, 4.0 {less} \n"
                                              "ScalarSelect r4:f32 = r3, -0.25; r9 \n"));
    }
    // The caller fills r3 to r5 before the program runs.
    std::string ProgramOfInputs(uint32_t length)
    {
        // The three inputs are entered as powers of two, so whatever fills them must give powers
        // without a zero, of either sign, or divisions stop being exact. Only the scalar path
        // needs r9, since nothing in Vec4 programs is predicated.
        return Program(length, isVec4_ ? "" : "ScalarCompare ; r9 = r3, r4 {less} \n");
    }

private:
    std::string Program(uint32_t length, std::string text)
    {
        // The first three entries stay powers for good, and Source() relies on that when it needs
        // a divisor.
        values_ = {{3, true}, {4, true}, {5, true}};
        for (uint32_t i = 0; i < length; ++i)
            text += Operate() + "\n";
        // There are at least the three inputs, so two values exist even for a length of 0.
        for (uint32_t i = 0; i < 2; ++i) {
            const Value& value = values_[values_.size() - 1 - i];
            text += "KeepAlive = r" + std::to_string(value.reg) + value.packing + "\n";
        }
        return text;
    }

    struct Value
    {
        uint32_t reg;
        bool isPower; // of two, and no zero: what divides must be
        const char* packing = "";
    };
    // How an operation is drawn. Its result counts as a power of two only if keepsPowers is set
    // and each of its sources is one. The default divisor matches no index, so no source is
    // restricted.
    struct Operation
    {
        const char* name;
        uint32_t sources;
        bool keepsPowers;
        uint32_t divisor = ~0u; // the source that divides
    };

    // Returns the text of one source and clears isPower if that source isn't a power of two. It
    // never sets isPower, so a caller can pass the same variable for several sources and learn
    // whether all of them are.
    std::string Source(bool needsPower, bool& isPower)
    {
        // Constants are left out where a divisor is needed, because two of them are zeros.
        if (!needsPower && Below(8) == 0) {
            static constexpr const char* kNumbers[] = {"0", "0x80000000", "1.0", "2.0", "0.5", "-1.0"};
            const uint32_t number = Below(std::size(kNumbers));
            // The first two are 0 and -0, the others are powers of two.
            isPower &= number > 1;
            return kNumbers[number];
        }
        // One of the inputs to begin with. These are powers, so the result is right for a divisor
        // even if none of the four tries finds another.
        Value value = values_[Below(3)];
        for (uint32_t tries = 0; tries < 4; ++tries) // mostly a new one
            if (const Value& other =
                    values_[values_.size() - 1 - Below(std::min<uint32_t>(4, values_.size()))];
                other.isPower || !needsPower)
                value = other;
        isPower &= value.isPower;
        std::string text = "r" + std::to_string(value.reg);
        // Vec4 sources get a random order of components. Scalar ones may take a single element,
        // which gives all channels the same number.
        if (isVec4_ && Below(3) == 0)
            text +=
                std::string(".") + "xyzw"[Below(4)] + "xyzw"[Below(4)] + "xyzw"[Below(4)] + "xyzw"[Below(4)];
        else if (!isVec4_ && Below(8) == 0)
            text += "[" + std::to_string(Below(8)) + "]";
        // The packing stands behind the element, and the signs go around both, as in
        // -|r12[3]/word|.
        text += value.packing;
        if (Below(8) == 0)
            text = "|" + text + "|";
        return Below(5) == 0 ? "-" + text : text;
    }

    // Two values by one number each, and then by another. Some of these are the same.
    std::string Scale()
    {
        const std::string operation = Below(2) ? "Multiply" : "Add";
        // Both values use the same two registers. In the round called same they also use the same
        // element, in the other round the elements are drawn separately and agree only by chance.
        const uint32_t registers[] = {3 + Below(3), 3 + Below(3)}, same = Below(2), element = Below(8);
        std::string text;
        for (uint32_t i = 0; i < 2; ++i) {
            // Products of powers are powers, sums aren't.
            bool isPower = operation == "Multiply";
            std::string value = Source(false, isPower);
            // With same = 1 and element 2 this may give r10 = r4 * r3[5] and r11 = r10 * r5[2],
            // then r12 = r3 * r3[1] and r13 = r12 * r5[2]. The factor r5[2] is common to both.
            for (uint32_t k = 0; k < 2; ++k) {
                const std::string number = "r" + std::to_string(registers[k]) + "[" +
                                           std::to_string(k == same ? element : Below(8)) + "]";
                const std::string sources = Below(2) ? value + ", " + number : number + ", " + value;
                value = "r" + std::to_string(++names_);
                text += "Scalar" + operation + " " + value + ":f32 = " + sources + " \n ";
            }
            // Only the second result is entered. The one between has a single reader, so rules may
            // change it freely.
            values_.push_back({names_, isPower});
        }
        return text;
    }

    // Writes one operation, with whatever must come before it to keep its sources in range, and
    // enters the result in values_. Multiply and Add stand twice in the table and so come up twice
    // as often.
    std::string Operate()
    {
        if (!isVec4_ && Below(16) == 0)
            return Scale();
        static constexpr Operation kOperations[] = {
            {"Multiply", 2, true},  {"Multiply", 2, true},     {"Add", 2, false},
            {"Add", 2, false},      {"MultiplyAdd", 3, false}, {"Reciprocal", 1, true, 0},
            {"Divide", 2, true, 1}, {"Maximum", 2, true},      {"Minimum", 2, true},
            {"Move", 1, true},      {"Compare", 2, true},      {"Rsqrt", 1, true, 0},
            {"Dot2", 2, false},     {"Dot3", 2, false},        {"Dot4", 2, false},
            {"Sqrt", 1, true},      {"Fraction", 1, false},    {"Interpolate", 3, false},
            {"Step", 2, false},
        };
        const Operation* chosen = &kOperations[Below(std::size(kOperations))];
        // Step is written with scalar instructions, and dot products exist for Vec4 only.
        const auto isOfOtherPath = [this](const std::string& name) {
            return isVec4_ ? name == "Step" : name.starts_with("Dot");
        };
        // Draws again until the operation fits the path.
        while (isOfOtherPath(chosen->name))
            chosen = &kOperations[Below(std::size(kOperations))];
        const Operation& operation = *chosen;
        const std::string name = operation.name;
        const bool selects = name == "Compare" && !isVec4_;
        bool isPower = operation.keepsPowers;
        std::string sources;
        // The index tells Source() which one divides: the only source of Reciprocal and Rsqrt, the
        // second of Divide.
        for (uint32_t i = 0; i < operation.sources; ++i)
            sources += (i ? ", " : "") + Source(i == operation.divisor, isPower);
        std::string text;
        if (name == "Sqrt" || name == "Rsqrt") { // of a positive number
            const std::string size = "r" + std::to_string(++names_);
            // A maximum with 0.25 takes away zeros and negative numbers, for which a root would be
            // infinite or no number.
            text = path_ + "Maximum " + size + ":f32 = " + sources + ", 0.25 \n ";
            sources = size;
        }
        if (name == "Interpolate") { // by a weight between 0 and 1
            const std::string weight = "r" + std::to_string(++names_);
            text = path_ + "Move " + weight + ":f32.sat = " + Source(false, isPower) + " \n ";
            // Replaces the first source and keeps the rest from the first comma on: r3, -r4, r5
            // becomes r10, -r4, r5.
            sources = weight + sources.substr(sources.find(','));
        }
        if (selects || name == "Step") {
            static constexpr const char* kConditions[] = {"less", "greater", "equal", "not equal"};
            const std::string flag = "r" + std::to_string(++names_);
            // The end of the comparison, shared by both forms. They differ in whether a mask is
            // written before the flag.
            const std::string rest =
                flag + " = " + sources + " {" + kConditions[Below(std::size(kConditions))] + "} \n ";
            // The mask is all ones or zero, so And with the bits of 1.0 leaves 1.0 or 0. As it may
            // be 0, the result can't become a divisor.
            if (name == "Step") { // 1 or 0
                const std::string mask = "r" + std::to_string(++names_);
                values_.push_back({++names_, false});
                return "ScalarCompare " + mask + "; " + rest + "ScalarAnd r" + std::to_string(names_) +
                       " = " + mask + ", 1.0";
            }
            text = "ScalarCompare ; " + rest;
            // Starts again, because the result is one of the two selected values and what was
            // compared has no part in it.
            isPower = true;
            const std::string a = Source(false, isPower), b = Source(false, isPower);
            const std::string result = "r" + std::to_string(++names_);
            text += "ScalarSelect " + result + ":f32 = " + a + ", " + b + "; " + flag;
            values_.push_back({names_, isPower});
            return text;
        }
        const bool saturates = Below(10) == 0;
        // A maximum is a select and has no predicate.
        const bool isSelect = name == "Maximum" || name == "Minimum";
        const bool isPredicated = !isVec4_ && !saturates && !isSelect && Below(12) == 0;
        // Where r9 is false the old value remains, so the result is a power only if that one is,
        // too.
        if (isPredicated) {
            const Value& old = values_[Below(static_cast<uint32_t>(values_.size()))];
            isPower &= old.isPower;
            sources += ", old r" + std::to_string(old.reg) + old.packing + "; r9 {predicated}";
        }
        std::string written;
        // x and z are computed, y and w come from an older value, which therefore has a say in
        // isPower as well.
        if (isVec4_ && Below(4) == 0) { // some components only
            const Value& old = values_[Below(static_cast<uint32_t>(values_.size()))];
            isPower &= old.isPower;
            written = ".xz";
            sources += ", old r" + std::to_string(old.reg) + ".yw";
        }
        const char* packing = hasHalves_ && !isPredicated && Below(4) == 0 ? "/word" : "";
        // Saturation turns negative numbers into 0, so such a result may not divide.
        values_.push_back({++names_, isPower && !saturates && name != "Compare", packing});
        // A Compare arrives here on the Vec4 path only, and is written as a sum. That is why the
        // line before doesn't count it as a power.
        return text + path_ + (name == "Compare" ? "Add" : name) + " r" + std::to_string(names_) + written +
               ":f32" + packing + (saturates ? ".sat" : "") + " = " + sources;
    }

    const bool isVec4_;
    const bool hasHalves_; // some results
    const std::string path_;
    std::vector<Value> values_;
    // The highest register number so far, so results start at r10. The names below belong to the
    // inputs and the flag.
    uint32_t names_ = 9;
};

// The same for integers: shifts by whole bytes, masks and fields, sums with constants, compares and what
// selects by them.
class RandomIntegers : Draws
{
public:
    explicit RandomIntegers(uint32_t seed, bool isMixed = false) : Draws(seed), isMixed_(isMixed) {}

    // The constants spread bits over all four bytes, for the rules about bytes and fields. Where
    // r2 is 0x1357, r3 becomes 0x7f80ed52.
    std::string Program(uint32_t length)
    {
        return Program(length,
                       "ScalarMultiplyAddS32ByS16 r2 = r1, 0x1357, 0 \n ScalarXor r3 = r2, 0x7f80fe05 \n");
    }
    // The caller fills r3 and r4 before the program runs.
    std::string ProgramOfInputs(uint32_t length) { return Program(length, "ScalarMove r2:s32 = r4 \n"); }

private:
    std::string Program(uint32_t length, const std::string& values)
    {
        // r9 is true for the first four channels. It is the oldest entry of flags_, so predicates
        // can use it before any other comparison was made.
        std::string text = "ChannelIndex r1 \n" + values + "ScalarCompareS32 ; r9 = r1, 4 {less} \n";
        for (uint32_t i = 0; i < length; ++i)
            text += Operate() + "\n";
        for (uint32_t i = 0; i < 2; ++i)
            text += "KeepAlive = " + Whole(values_[values_.size() - 1 - i]) + "\n";
        return text;
    }

    static constexpr const char* kPackings[] = {"/word", "/byte"};
    // A register with the packing that it was written with. Readers repeat it, except where
    // isMixed_ lets them take less.
    struct Stored
    {
        uint32_t reg;
        const char* packing;
    };

    // Often the same one again, for rules ask whether two are equal.
    std::string Constant()
    {
        // The shift counts 32 and 40 go past the last bit of 32-bit values, and the masks cover a
        // byte, a word or everything.
        static constexpr const char* kConstants[] = {"0",  "1",  "4",  "8",    "16",     "24",
                                                     "31", "32", "40", "0xff", "0xffff", "0xffffffff"};
        // In half of the calls the constant stays what it was, so two shifts in a row often have
        // equal counts.
        if (Below(2))
            constant_ = kConstants[Below(std::size(kConstants))];
        return constant_;
    }

    std::string Value()
    {
        const uint32_t recent = std::min<uint32_t>(3, static_cast<uint32_t>(values_.size()));
        // Half of the reads take the newest value, a quarter one of the last three and a quarter
        // one of r1 to r3. That makes chains long enough for rules that look at several
        // instructions.
        const Stored& value = Below(2)   ? values_.back()
                              : Below(2) ? values_[values_.size() - 1 - Below(recent)]
                                         : values_[Below(3)];
        // Only values that were stored whole are read in part.
        const bool readsLess = isMixed_ && *value.packing == 0 && Below(16) == 0;
        return "r" + std::to_string(value.reg) + (Below(10) ? "" : "[" + std::to_string(Below(8)) + "]") +
               (readsLess ? kPackings[Below(2)] : value.packing);
    }
    static std::string Whole(const Stored& value) { return "r" + std::to_string(value.reg) + value.packing; }

    // The next result. Some keep only their lowest bits.
    std::string Result(bool mayPack)
    {
        // One result in twelve is packed if the caller allows it.
        values_.push_back({++names_, !mayPack || Below(12) ? "" : kPackings[Below(2)]});
        return Whole(values_.back());
    }

    std::string Defined()
    {
        // The name is entered at once, before its instruction is written. So callers must draw
        // their sources first, or an operation could read the register that it is about to define.
        // The same holds for Result().
        values_.push_back({++names_, ""});
        return "r" + std::to_string(names_);
    }

    // Parts of a value, and what is put together from them.
    std::string Repack()
    {
        static constexpr const char* kBytes[] = {"UnpackByteLowest", "UnpackByteSecond", "UnpackByteThird",
                                                 "UnpackByteHighest"};
        static constexpr const char* kWords[] = {"UnpackWordLow", "UnpackWordHigh"};
        // In order, the parts put together give the whole value again, which a rule may notice.
        // Otherwise each part is drawn and may come twice or not at all.
        const bool isBytes = Below(2), isInOrder = Below(2);
        const uint32_t count = isBytes ? 4 : 2;
        const std::string whole = Value();
        std::string text, sources, parts;
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t part = isInOrder ? i : Below(count);
            const std::string value = Defined();
            text += std::string((isBytes ? kBytes : kWords)[part]) + " " + value + " = " + whole + " \n ";
            // One part in sixteen is replaced by some other value, so that what looks like a plain
            // copy sometimes isn't one.
            sources += (i ? ", " : "") + (Below(16) ? value : Value());
            parts += ", 0";
        }
        // Words in order become r10 = low word, r11 = high word and r12 = r10, r11, 0, 0. As many
        // zeros follow as there are parts.
        return text + (isBytes ? "PackBytes " : "PackWords ") + Defined() + " = " + sources + parts;
    }

    // Compares that are combined and tested again, some of them where an older flag says so.
    std::string Test()
    {
        static constexpr const char* kJoins[] = {"And", "Or", "Xor"};
        // Writes one comparison and enters its flag. An empty result asks for the flag alone, and
        // any other also gets the mask of all ones or nothing.
        const auto compare = [this](std::string result, const std::string& sources) {
            static constexpr const char* kConditions[] = {"less", "greater", "equal", "not equal"};
            const std::string flag = "r" + std::to_string(++names_);
            std::string predicate;
            if (Below(4) == 0) { // which takes a register to copy it
                result += (result.empty() ? "r" : ", r") + std::to_string(++names_);
                predicate = "; " + flags_.back() + (Below(2) ? " {predicated}" : " {inversely predicated}");
            }
            // Entered only after the predicate was chosen, so a comparison depends on an older
            // flag and not on its own.
            flags_.push_back(flag);
            return std::string("ScalarCompare") + (Below(2) ? "S32 " : "U32 ") + result + "; " + flag +
                   " = " + sources + predicate + " {" + kConditions[Below(4)] + "} \n ";
        };
        // The shortest form compares into mask r10 and flag r11, compares r10 with 0 or 1 into
        // r12, and selects r13 by r12. Up to three more comparisons may be joined to the mask in
        // between.
        std::string text, truth = Defined();
        text = compare(truth, Whole(values_[Below(3)]) + ", " + std::to_string(Below(8)));
        const char* const join = kJoins[Below(3)]; // mostly the same for all
        // The number is drawn once here, from none to three.
        for (uint32_t others = Below(4); others != 0; --others) {
            const std::string other = Defined(), joined = Defined();
            text += compare(other, Whole(values_[Below(3)]) + ", " + std::to_string(Below(8)));
            text += std::string("Scalar") + (Below(8) ? join : kJoins[Below(3)]) + " " + joined + " = " +
                    truth + ", " +
                    (Below(8)   ? other
                     : Below(2) ? "0xffffffff"
                                : "0") +
                    " \n ";
            truth = joined;
        }
        // Keeps the lowest bit, so that the truth is 1 or 0 instead of all ones or nothing, and
        // the last comparison with 0 or 1 has another meaning.
        if (Below(3) == 0) {
            const std::string bit = Defined();
            text += "ScalarAnd " + bit + " = " + truth + ", 1 \n ";
            truth = bit;
        }
        text += compare("", truth + ", " + std::to_string(Below(2)));
        // Drawn before the result is named, and selected by the flag that the comparison above has
        // just entered.
        const std::string a = Value(), b = Value();
        return text + "ScalarSelect " + Defined() + ":s32 = " + a + ", " + b + "; " + flags_.back();
    }

    // With signs and limits.
    std::string Compute()
    {
        static constexpr const char* kOperations[] = {
            "SubtractU32",    "AddS32",         "AddU32",      "MinimumS32",  "MaximumU32",
            "MultiplyAddS32", "MultiplyAddU32", "QuotientU32", "QuotientS32", "RemainderU32",
            "CountBits",      "FirstBitHigh",   "ShiftLeft",   "MaximumS32",  "Move"};
        const std::string name = kOperations[Below(std::size(kOperations))];
        // Sorts the operations by name: sums may saturate, products take three sources, and the
        // last group only one. Signs are for signed operations other than quotients.
        const bool isSum = name.starts_with("Add") || name.starts_with("Subtract"),
                   isProduct = name.starts_with("MultiplyAdd"),
                   isOne = name == "CountBits" || name == "FirstBitHigh" || name == "Move",
                   takesSigns = name.ends_with("S32") && name.find("Quotient") == name.npos;
        const auto value = [&] {
            const std::string number = takesSigns && Below(4) == 0 ? "|" + Value() + "|" : Value();
            return takesSigns && Below(3) == 0 ? "-" + number : number;
        };
        std::string sources = value();
        // Adds none, one or two sources to the first. Two of three of these are constants.
        for (uint32_t i = isOne ? 2 : isProduct ? 0 : 1; i < 2; ++i)
            sources += ", " + (Below(3) ? Constant() : value());
        // Chips see the opposite of the lowest integer before they saturate, the interpreter doesn't.
        const bool saturates = isSum && Below(3) == 0 && sources.find_first_of("-|") == sources.npos;
        // Products write a second register. It isn't entered in values_, so no later operation
        // reads it.
        const std::string scratch = isProduct ? ", r" + std::to_string(++names_) : "";
        return "Scalar" + name + " " + Defined() + (saturates ? ".sat" : "") + scratch + " = " + sources;
    }

    // Writes one operation and enters what later ones may read. In mixed programs one call in
    // sixteen goes to Repack() or Test(), and one in eight of the rest to Compute().
    std::string Operate()
    {
        if (isMixed_ && Below(16) == 0)
            return Below(2) ? Repack() : Test();
        if (Below(8) == 0)
            return Compute();
        static constexpr const char* kOperations[] = {
            "ShiftLeft", "ShiftRight", "ShiftRight", "ShiftRightSigned", "And",           "And",
            "Or",        "Xor",        "AddS32",     "AddU32",           "BitExtractU32", "BitExtractS32",
            "BitInsert", "Compare",    "MaximumS32", "MinimumU32",       "Not",
        };
        static constexpr const char* kConversions[] = {
            "S32ToF32", "S32ToF32", "U32ToF32", "U32ToF32", "U8ToU32",         "U16ToU32",       "S8ToS32",
            "S16ToS32", "S32ToU32", "U32ToS32", "S32ToS16", "MultiplyWideS32", "MultiplyWideU32"};
        static constexpr const char* kConditions[] = {"less", "greater", "equal", "not equal"};
        // Conversions appear in mixed programs only, in about one of six operations.
        const std::string name = isMixed_ && Below(6) == 0 ? kConversions[Below(std::size(kConversions))]
                                                           : kOperations[Below(std::size(kOperations))];
        const bool takesSigns = name == "AddS32" || name == "MaximumS32" || name == "MultiplyWideS32";
        const auto value = [&] { return (isMixed_ && takesSigns && Below(8) == 0 ? "-" : "") + Value(); };
        const std::string a = value();
        // Three of four second sources are constants, as most rules for shifts and masks need one.
        // It is drawn even for operations that read a single source.
        const std::string b = Below(4) ? Constant() : value();
        if (name == "Compare") {
            const std::string flag = "r" + std::to_string(++names_), result = "r" + std::to_string(++names_);
            const std::string compare = std::string("ScalarCompare") + (Below(2) ? "S32 " : "U32 ");
            const std::string rest =
                flag + " = " + a + ", " + (Below(2) ? b : "0") + " {" + kConditions[Below(4)] + "}";
            // The mask itself becomes the value. In half of the cases the text is replaced by a
            // comparison with a flag alone and a select, which writes the same register.
            std::string text = compare + result + "; " + rest; // all ones or nothing
            if (Below(2))
                text = compare + "; " + rest + " \n ScalarSelect " + result + ":s32 = " + Value() + ", " +
                       (Below(2) ? Constant() : Value()) + "; " + flag;
            // Entered after the select has drawn its sources, so it can't read its own result.
            values_.push_back({names_, ""});
            flags_.push_back(flag);
            return text;
        }
        std::string sources = a + ", " + b;
        if (name.starts_with("MultiplyWide")) {
            // There are three destinations, but only the lower half is entered as a value. The
            // names are taken in another order than they are written: the first such product
            // writes r10, r12, r11.
            const std::string upper = "r" + std::to_string(++names_), needed = "r" + std::to_string(++names_),
                              lower = Defined();
            return "Scalar" + name + " " + upper + ", " + lower + ", " + needed + " = " + sources;
        }
        if (name == "S32ToS16") { // whose upper half nobody reads
            const std::string word = "r" + std::to_string(++names_);
            return "ScalarS32ToS16 " + word + " = " + a + " \n ScalarS16ToS32 " + Defined() + " = " + word;
        }
        // Brings the sources into the form of each operation. Names that end in ToF32 also contain
        // To, so they must be asked for first, or their sign would get lost.
        if (name == "Not")
            sources = a;
        else if (name.ends_with("ToF32"))
            sources = (Below(6) ? "" : "-") + a;
        else if (name.find("To") != name.npos)
            sources = a;
        else if (name.starts_with("BitExtract"))
            sources = Constant() + ", " + Constant() + ", " + a;
        else if (name == "BitInsert")
            sources = Constant() + ", " + Constant() + ", " + a + ", " + b;
        // Leaves out BitInsert, whose four sources already fill the instruction, and the maximum
        // and minimum, whose names start with M.
        const bool isPredicated = name != "BitInsert" && !name.starts_with("M") && Below(6) == 0;
        // The old value is r1, r2 or r3, which are stored whole and written before all operations.
        // flags_ starts with r9 and never shrinks, so there is one to choose.
        if (isPredicated)
            sources += ", old r" + std::to_string(1 + Below(3)) + "; " +
                       flags_[flags_.size() - 1 - Below(std::min<uint32_t>(2, flags_.size()))] +
                       (Below(2) ? " {predicated}" : " {inversely predicated}");
        const bool isFloat = name.ends_with("ToF32");
        if (isFloat && !isPredicated && Below(12) == 0) {
            // Operations on integers find whole floats only: who wants the bits of a half converts to them.
            const std::string half = "r" + std::to_string(++names_) + "/word";
            return "Scalar" + name + " " + half + " = " + sources + " \n KeepAlive = " + half;
        }
        // Floats and predicated results stay whole. The latter keep parts of an old value that is
        // whole itself.
        return "Scalar" + name + " " + Result(!isPredicated && !isFloat) + " = " + sources;
    }

    const bool isMixed_; // integers become floats, and some readers take the lowest bits only
    // The three values that each program starts with. Value() and Test() count on their places at
    // the front.
    std::vector<Stored> values_ = {{1, ""}, {2, ""}, {3, ""}};
    std::vector<std::string> flags_ = {"r9"};
    const char* constant_ = "0";
    uint32_t names_ = 9;
};

// How far two lists of numbers lie apart, by the size of the largest. What isn't finite may become anything.
inline float DistanceOf(const std::string& actual, const std::string& expected)
{
    std::istringstream a(actual), b(expected);
    // Starting at 1, size makes the distance absolute for small numbers and relative for large
    // ones. After an expected 32, a difference of 0.0032 counts as 0.0001.
    float size = 1, distance = 0;
    for (std::string x, y; a >> x && b >> y;) {
        // Numbers are the eight hexadecimal digits of a float's bits, as in 3f800000 for 1.0.
        // Names and signs between them have other lengths and are passed over.
        if (x.size() != 8 || y.size() != 8)
            continue;
        const auto number = [](const std::string& text) {
            return std::bit_cast<float>(static_cast<uint32_t>(std::stoul(text, nullptr, 16)));
        };
        // Decided by the expected number alone. If only the actual one isn't finite, the distance
        // becomes infinite.
        if (!std::isfinite(number(y)))
            continue;
        size = std::max(size, std::fabs(number(y)));
        const float difference = std::fabs(number(x) - number(y)) / size;
        // A NaN compares as not greater, so max() would drop it and keep the old distance.
        // Therefore it is turned into infinity first.
        distance = std::isnan(difference) ? INFINITY : std::max(distance, difference);
    }
    return distance;
}

// The same numbers, but for rounding.
inline void ExpectSameNumbers(const std::string& actual, const std::string& expected, float tolerance = 1e-4f)
{
    EXPECT_LE(DistanceOf(actual, expected), tolerance) << actual << "\n" << expected;
}

} // namespace OXA::TestTools
