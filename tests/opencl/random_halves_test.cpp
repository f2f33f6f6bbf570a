// Random kernels that hand halves of memory on as floats and as bits, through branches and loops.
#include "frontend/pointer_client.h"
#include "shared/draws.h"
#include "shared/kernel/number.h"
#include "shared/random_programs.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <optional>

namespace OXA::TestTools {
namespace {

using Half = uint16_t;
using Halves = std::array<Half, kChannelCount>;

// Four places that do not overlap, as r5.y is 0 or 1 and picks x0[0] or x0[1]. An index here is
// also one into Item::registers: WriteAddressed relies on x0[2] being 3.
constexpr const char* kRegisters[] = {"r3", "r4", "x0[r5.y]", "x0[2]"};

// The state of one work item as the test models it. KernelWriter writes kernel text and returns a
// Step that does the same to an Item, so the two have to be changed together.
struct Item
{
    Halves registers[std::size(kRegisters)];
    uint32_t number;
    Halves inMemory = {};            // at r10
    std::optional<Halves> kept = {}; // for another round, in r6
};
// True where the item leaves the loop.
using Step = std::function<bool(Item&)>;

// All bits in registers are those of normal numbers, of which none needs rounding: an operation may take any
// value for what it likes.
class KernelWriter : Draws
{
public:
    KernelWriter(uint32_t seed, bool hasOnlyFloats) : Draws(seed), hasOnlyFloats_(hasOnlyFloats) {}

    // Writes one to five steps right away and returns them as one function to run later. any_of
    // stops at the first step that returns true, so the steps behind a taken break are skipped, as
    // in the kernel.
    Step WriteBlock(uint32_t depth, bool inLoop = false)
    {
        std::vector<Step> steps;
        for (uint32_t i = 0, count = 1 + Below(5); i < count; ++i)
            steps.push_back(WriteStep(depth, inLoop));
        return [steps](Item& item) {
            return std::ranges::any_of(steps, [&item](const Step& step) { return step(item); });
        };
    }

    std::string text;

private:
    struct Source
    {
        std::string text;
        std::function<Halves(const Item&)> read;
    };

    void Add(const std::string& line) { text += line + "\n"; }

    // Of what is copied, or taken for floats.
    Source MakeFloats()
    {
        if (Below(8) != 0)
            return MakeSource(true);
        Halves values;
        std::string name;
        for (Half& value : values) {
            // Runs from 0x4400, which is 4.0, to 0x53F0, which is 63.5. With the low four bits
            // zero, values are multiples of 0.0625, so the six decimals of std::to_string are
            // exact: 0x4410 becomes 4.062500.
            value = static_cast<Half>(0x4400 + 16 * Below(0x100)); // with few digits
            name += (name.empty() ? "half (" : ", ") +
                    std::to_string(static_cast<double>(FromBits(value, Type::F16).real));
        }
        return {name + ")", [values](const Item&) { return values; }};
    }
    Source MakeSource(bool mayNegate = false)
    {
        // Two bits of swizzle choose each component, the lowest two for x: 57 is 00 11 10 01 in
        // binary and gives yzwx.
        const uint32_t reg = Below(std::size(kRegisters)), swizzle = Below(256);
        // Flips the sign of a float, so it is left out for sources whose bits count as they are.
        // The integer negation in WriteOperation also needs a name without a minus.
        const bool negates = mayNegate && Below(4) == 0;
        std::string name = std::string("half ") + (negates ? "-" : "") + kRegisters[reg] + ".";
        for (uint32_t c = 0; c < kChannelCount; ++c)
            name += "xyzw"[swizzle >> 2 * c & 3];
        // Looks at the item when the step runs, after earlier steps have changed it.
        return {name, [=](const Item& item) {
                    Halves values;
                    for (uint32_t c = 0; c < kChannelCount; ++c)
                        values[c] = item.registers[reg][swizzle >> 2 * c & 3] ^ (negates ? 0x8000 : 0);
                    return values;
                }};
    }

    // Writes an operation with a random result and mask, and a predicate one time in four. Lines
    // that prepare r1.x, r2 or r8 must be added before the call.
    template <class Compute>
    Step Write(const std::string& operation, const std::string& sources, Compute compute)
    {
        const uint32_t reg = Below(std::size(kRegisters)), mask = 1 + Below(15);
        std::function<bool(const Item&)> passes = [](const Item&) { return true; };
        std::string predicate;
        if (Below(4) == 0) {
            // Takes r5.x and not r1.x, which may already hold the condition of the operation
            // itself, as with ConditionalMove. r5.y must stay as it is, since it indexes x0.
            passes = WriteCondition("r5.x");
            Add("CompareInt.NotEqual p0 = r5.x, 0");
            predicate = "(p0) ";
        }
        Add(predicate + operation + " " + ResultText(reg, mask) + " = " + sources);
        return [=](Item& item) {
            // The result is worked out as a copy before Replace writes, so a source may be the
            // very register that is written, with another swizzle.
            if (passes(item))
                Replace(item.registers[reg], mask, compute(item));
            return false;
        };
    }
    static std::string ResultText(uint32_t reg, uint32_t mask)
    {
        std::string text = std::string("half ") + kRegisters[reg] + ".";
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (mask >> c & 1)
                text += "xyzw"[c];
        return text;
    }
    static void Replace(Halves& values, uint32_t mask, const Halves& by)
    {
        for (uint32_t c = 0; c < kChannelCount; ++c)
            values[c] = mask >> c & 1 ? by[c] : values[c];
    }
    Step WriteSwap(const Source& a, const Source& b)
    {
        // first ^ 1 pairs r3 with r4 and x0[r5.y] with x0[2], so the two results are never the
        // same register.
        const uint32_t first = Below(std::size(kRegisters)), masks[] = {1 + Below(15), 1 + Below(15)};
        const auto swaps = WriteCondition();
        Add("SwapConditional " + ResultText(first, masks[0]) + ", " + ResultText(first ^ 1, masks[1]) +
            " = r1.x, " + a.text + ", " + b.text);
        return [=](Item& item) {
            // Both sources are read before either result is written, as a result may be a source
            // too.
            const Halves values[] = {a.read(item), b.read(item)};
            const bool isSwapped = swaps(item);
            Replace(item.registers[first], masks[0], values[isSwapped]);
            Replace(item.registers[first ^ 1], masks[1], values[!isSwapped]);
            return false;
        };
    }
    // Each component has the address of some component of x0[2].
    Step WriteAddressed(const Source& value)
    {
        const uint32_t first = Below(kChannelCount), reg = Below(std::size(kRegisters)), mask = 1 + Below(15);
        // Flipping bits of c gives each component a target of its own, so no two stores meet:
        // first = 1 gives 1, 0, 3, 2 and the byte addresses 36, 32, 44, 40.
        const auto place = [first](uint32_t c) { return c ^ first; };
        std::string addresses;
        for (uint32_t c = 0; c < kChannelCount; ++c)
            addresses += (c ? ", " : "(") + std::to_string(4 * (2 * kChannelCount + place(c)));
        Add("Move r2 = " + addresses + ")");
        if (Below(2)) {
            Add("LoadIndexedTemporary " + ResultText(reg, mask) + " = r2, x0");
            return [=](Item& item) {
                Halves values;
                for (uint32_t c = 0; c < kChannelCount; ++c)
                    values[c] = item.registers[3][place(c)];
                Replace(item.registers[reg], mask, values);
                return false;
            };
        }
        Add("StoreIndexedTemporary x0 = r2, " + value.text);
        return [=](Item& item) {
            const Halves values = value.read(item);
            for (uint32_t c = 0; c < kChannelCount; ++c)
                item.registers[3][place(c)] = values[c];
            return false;
        };
    }
    template <class Compute>
    static auto Each(const Source& a, const Source& b, Compute compute)
    {
        // Operations with one source pass it twice and ignore the second value.
        return [=](const Item& item) {
            Halves values = a.read(item);
            const Halves others = b.read(item);
            for (uint32_t c = 0; c < kChannelCount; ++c)
                values[c] = compute(values[c], others[c]);
            return values;
        };
    }

    // What the register says of the item.
    std::function<bool(const Item&)> WriteCondition(const std::string& reg = "r1.x")
    {
        // One or two of the six low bits, which cover numbers up to 63. With bits 5, item 4 passes
        // and item 10 does not. The next condition for the same register overwrites it, so its
        // user must come before that.
        const uint32_t bits = 1u << Below(6) | 1u << Below(6);
        Add("And " + reg + " = v0.x, " + std::to_string(bits));
        return [bits](const Item& item) { return (item.number & bits) != 0; };
    }

    Step WriteOperation()
    {
        // None of these can name r2 or r8, so the cases below are free to use those as scratch
        // registers.
        const Source a = MakeFloats(), b = MakeFloats(), plain = MakeSource();
        const uint32_t number = Below(3);
        switch (Below(18)) {
        case 0:
            return Write("MinimumFloat", a.text + ", " + b.text,
                         Each(a, b, [](Half x, Half y) { return Order(x) < Order(y) ? x : y; }));
        case 1:
            return Write("MaximumFloat", a.text + ", " + b.text,
                         Each(a, b, [](Half x, Half y) { return Order(x) > Order(y) ? x : y; }));
        case 2:
            return Write(
                "AddInt16", plain.text + ", " + std::to_string(number),
                Each(plain, plain, [number](Half x, Half) { return static_cast<Half>(x + number); }));
        case 3:
            return Write("And", plain.text + ", 32767",
                         Each(plain, plain, [](Half x, Half) { return static_cast<Half>(x & 0x7FFF); }));
        case 4: {
            const auto holds = WriteCondition();
            return Write("ConditionalMove.NonZero", "r1.x, " + a.text + ", " + b.text,
                         [=](const Item& item) { return (holds(item) ? a : b).read(item); });
        }
        case 5:
            // A normal half is exact as a float of 32 bits, so the way there and back returns the
            // same bits.
            Add("HalfToFloat r2 = " + plain.text);
            return Write("FloatToHalf", "r2", plain.read);
        case 6:
            return WriteSwap(a, plain);
        case 7:
            return WriteAddressed(plain);
        case 8:
            // An integer negation: 0x4400 becomes 0xBC00, where flipping the sign of the float
            // would give 0xC400. The minus goes between "half " and the register, hence the cut.
            return Write("MoveInt", "half -" + plain.text.substr(std::string_view("half ").size()),
                         Each(plain, plain, [](Half x, Half) { return static_cast<Half>(-x); }));
        case 9:
            return Write("PackComponents", a.text + ", " + plain.text + ", " + b.text + ", " + plain.text,
                         [=](const Item& item) {
                             const Halves other = plain.read(item);
                             return Halves{a.read(item)[0], other[0], b.read(item)[0], other[0]};
                         });
        case 10:
            // Three ways to put the same half into the upper and the lower word of r2. Whichever
            // word the mask or the shift then takes out is plain again.
            if (Below(2))
                Add("PackWords r2 = " + plain.text + ", " + plain.text);
            else if (Below(2))
                Add("UInt16ToUInt r8 = " + plain.text + "\nShiftLeft r2 = r8, 16\nOr r2 = r8, r2");
            else
                Add("ShiftLeft r2 = " + plain.text + ", 16\nOr r2 = " + plain.text + ", r2");
            return Write(number ? "And" : "ShiftRightLogical", number ? "r2, 65535" : "r2, 16", plain.read);
        case 11:
            // Doubling raises only the exponent, so multiplying by 0.5 gives a again without
            // rounding.
            Add("AddFloat half r2 = " + a.text + ", " + a.text);
            return Write("MultiplyFloat", "half r2, 0.5", a.read);
        case 12:
            // 2a * -1 + a is -a, again without rounding: 4 gives 8, and -8 + 4 = -4.
            Add("AddFloat half r2 = " + a.text + ", " + a.text);
            return Write("MultiplyAddFloat", "half r2, -1.0, " + a.text,
                         Each(a, a, [](Half x, Half) { return static_cast<Half>(x ^ 0x8000); }));
        case 13: // with a constant that has its sign, or only its bits
            // 60536 is 65536 - 5000, so both constants have the bits 0xEC78. The comparison is
            // signed: 0xC400 is -15360 and gives way to -5000, while halves without the sign bit
            // stay.
            return Write("MaximumInt", plain.text + (number ? ", half -5000" : ", half 60536"),
                         Each(plain, plain, [](Half x, Half) {
                             return static_cast<Half>(std::max<int>(static_cast<int16_t>(x), -5000));
                         }));
        case 14: // whole, while others take its bits
            Add("Move r2 = " + a.text + "\nAnd r8 = r2, 255");
            return Write("MoveFloat", "r2", a.read);
        case 15: // which stay as they are, though an operation takes them for floats
            // The model leaves out the sum in r2. What is stored is what was loaded, moved on by
            // one component, and its bits have to come through even where they form a NaN.
            Add("LoadElement half r8 = r10.xy, u0, 0\nAddFloat half r2 = half r8, half r8\n"
                "StoreElement u0 = r10.xy, half r8.yzwx, 0");
            return [](Item& item) {
                std::ranges::rotate(item.inMemory, item.inMemory.begin() + 1);
                return false;
            };
        case 16: // whole and negative, to memory
            // The And clears the sign and the negation sets it, so 0x4400 and 0xC400 both end up
            // in memory as 0xC400.
            Add("And half r8 = " + plain.text +
                ", 32767\nMove r2 = half -r8\n"
                "StoreElement u0 = r10.xy, half r2, 0");
            return [plain](Item& item) {
                item.inMemory = plain.read(item);
                for (Half& value : item.inMemory)
                    value |= 0x8000;
                return false;
            };
        default:
            return Write("Move", a.text, a.read);
        }
    }
    // None that would tell the compiler of 16 bits, but for conversions.
    Step WriteFloatOperation()
    {
        const Source a = MakeFloats(), b = MakeFloats();
        switch (Below(5)) {
        case 0:
            return Write("MinimumFloat", a.text + ", " + b.text,
                         Each(a, b, [](Half x, Half y) { return Order(x) < Order(y) ? x : y; }));
        case 1:
            Add("AddFloat half r2 = " + a.text + ", " + a.text);
            return Write("MultiplyFloat", "half r2, 0.5", a.read);
        case 2:
            return Write("MoveFloat", a.text, a.read);
        default:
            // r2 holds exactly the value of a half, so both conversions give the same bits.
            Add("MoveFloat r2 = " + a.text);
            return Write(Below(2) ? "FloatToHalf" : "FloatToHalfTowardZero", "r2", a.read);
        }
    }
    // Takes what an earlier round has left, if there was one, and leaves something for the next. Whether
    // there is anything says r7.x.
    Step WriteKept()
    {
        const Source next = MakeSource();
        const uint32_t reg = Below(std::size(kRegisters)), mask = 1 + Below(15);
        Add("If.NonZero r7.x\nMove " + ResultText(reg, mask) +
            " = half r6\nEndIf\nMove half r6 = " + next.text + "\nMove r7.x = 1");
        // Keeps the kernel's order: the register takes what was kept before next is read, as next
        // may read that very register. All such steps share r6 and r7.x, so one may take what
        // another left.
        return [=](Item& item) {
            if (item.kept)
                Replace(item.registers[reg], mask, *item.kept);
            item.kept = next.read(item);
            return false;
        };
    }
    // Turns sign and magnitude into an integer that sorts as the floats do: 0x4400 gives 17408,
    // 0xC400 gives -17408, and both zeros give 0.
    static int32_t Order(Half value) { return value & 0x8000 ? -(value & 0x7FFF) : value; }

    // Some lanes continue in front of the end. Where there are short integers, one counts the rounds, and has
    // other bits above it in its register. The condition may find it as a float in front of the loop and at
    // its end, but as an integer where lanes continue.
    Step WriteLoop(uint32_t depth)
    {
        // Form 0 is a plain loop with a count of 32 bits, 1 a while loop, 2 a repeat loop, 3 a
        // counted loop. There has to be at least one round, since a repeat loop tests at its end.
        const uint32_t rounds = 1 + Below(3), form = hasOnlyFloats_ ? 0 : Below(4);
        const bool mixes = (form == 1 || form == 2) && Chance();
        // The component goes by depth, so that nested loops keep separate counters: depth 2 has w,
        // depth 1 has z. It must not be x, which conditions write.
        const std::string place = std::string(1, "yzw"[depth]), counter = "r1." + place,
                          half = "half " + counter, next = "AddInt " + half + " = " + half + ", 65535",
                          other = "half r9." + place, asked = mixes ? other : half,
                          toFloat = "And r2.x = " + half + ", 65535\nUIntToFloat " + other + " = r2.x";
        // For 2 rounds the short counter starts as 3 + 65535 = 65538: its low 16 bits are 2, and a
        // bit above them is set.
        if (form == 0)
            Add("Move " + counter + " = " + std::to_string(rounds));
        else
            Add("Move " + half + " = " + std::to_string(rounds + 1) + "\n" + next);
        // A while loop asks before its first round, so the float has to be there already. A repeat
        // loop asks at its end, where it is made anyway.
        if (form == 1 && mixes)
            Add(toFloat);
        const std::string ends[] = {"EndLoop", "EndWhileLoop", "EndRepeatLoop.Zero " + asked,
                                    "EndCountedLoop"};
        // Forms 0 to 2 count down at the start of a round, so a lane that continues does not skip
        // it.
        Add(form == 0
                ? "Loop\nBreakConditional.Zero " + counter + "\nAddInt " + counter + " = " + counter + ", -1"
            : form == 1 ? "WhileLoop.NonZero " + asked + "\n" + next
            : form == 2 ? "RepeatLoop\n" + next
                        : "CountedLoop r9." + place + " = 0, " + half + ", 1");
        const Step body = WriteBlock(depth - 1, true);
        const auto continues = WriteCondition();
        // Lanes that continue reach the condition with this integer copy, the others with the
        // float made after rest. Both are zero for the same count, and zero is all that the
        // condition asks about.
        if (mixes)
            Add("Move " + other + " = " + half);
        Add("ContinueConditional.NonZero r1.x");
        const Step rest = WriteBlock(depth - 1, true);
        if (mixes)
            Add(toFloat);
        Add(ends[form]);
        return [=](Item& item) {
            // A true from body or rest is a break and ends the loop. An item that continues skips
            // rest but goes on to the next round.
            for (uint32_t i = 0; i < rounds && !body(item) && (continues(item) || !rest(item)); ++i)
                ;
            // A break ends the innermost loop only, so it is not passed on to the block around.
            return false;
        };
    }

    // By a short integer, which has other bits above it, and may be -1.
    Step WriteSwitch(uint32_t depth)
    {
        // The half is (v0.x & bits) - 1 in 16 bits. With bits 3, item 6 has 2 + 65535 = 65537,
        // thus 1, and takes Case 1, the label for first = 2. For first = 0 the label is -1 or
        // 65535, which are the same 16 bits.
        const uint32_t bits = Below(4), first = Below(3);
        Add("And r8.x = v0.x, " + std::to_string(bits) + "\nAddInt half r8.x = half r8.x, 65535\n" +
            "Switch half r8.x\nCase " +
            (first != 0 ? std::to_string(first - 1)
             : Below(2) ? "-1"
                        : "65535"));
        // Blocks in a switch are written as if outside a loop, so they hold no break for one
        // around the switch, and their results can be dropped below.
        const Step body = WriteBlock(depth - 1, false);
        const bool goesOn = Below(2);
        Add(goesOn ? "Default" : "Break\nDefault");
        const Step otherwise = WriteBlock(depth - 1, false);
        Add("EndSwitch");
        return [=](Item& item) {
            const bool isFirst = (item.number & bits) == first;
            if (isFirst)
                body(item);
            if (!isFirst || goesOn)
                otherwise(item);
            return false;
        };
    }

    // At depth 0 no branch, loop or switch is written, which ends the recursion.
    Step WriteStep(uint32_t depth, bool inLoop)
    {
        const uint32_t kind = Below(8);
        if (kind == 0 && inLoop) {
            // The condition itself is the step: true means that the item leaves the loop.
            const auto holds = WriteCondition();
            Add("BreakConditional.NonZero r1.x");
            return holds;
        }
        if (kind < 2 && depth != 0) {
            const auto holds = WriteCondition();
            Add("If.NonZero r1.x");
            const Step body = WriteBlock(depth - 1, inLoop);
            Add("Else");
            const Step otherwise = WriteBlock(depth - 1, inLoop);
            Add("EndIf");
            // Hands on the result of the arm, so that a break within it reaches the loop around.
            return [=](Item& item) { return (holds(item) ? body : otherwise)(item); };
        }
        if (kind == 2 && depth != 0)
            return WriteLoop(depth);
        // Stands in front of switches and kept halves, so kernels with only floats have neither.
        if (hasOnlyFloats_)
            return WriteFloatOperation();
        if (kind == 4 && depth != 0)
            return WriteSwitch(depth);
        return kind == 3 ? WriteKept() : WriteOperation();
    }

    const bool hasOnlyFloats_;
};

// How halves come to a kernel and leave it.
struct Way
{
    // Both go by the address in r0.xy and by r3 alone, so the test moves r4 to r3 before storing
    // it.
    const char* load;     // to r3
    const char* store;    // from r3
    bool isWhole = false; // as floats of 32 bits
};
constexpr Way kWays[] = {
    {"LoadElement half r3 = r0.xy, u0, 0\n", "StoreElement u0 = r0.xy, half r3, 0\n"},
    {"LoadElement half r3 = r0.xy, u0, 4\n", "StoreElement u0 = r0.xy, half r3, 4\n"}, // in dwords
    // Nothing in memory tells that the kernel has any.
    {"LoadElement r8.xy = r0.xy, u0, 0\nUnpackWords half r3.x, half r3.y = r8.x\n"
     "UnpackWords half r3.z, half r3.w = r8.y\n",
     "PackWords r8.x = half r3.x, half r3.y\nPackWords r8.y = half r3.z, half r3.w\n"
     "StoreElement u0.xy = r0.xy, r8.xy, 0\n"},
    {"LoadElement r8 = r0.xy, u0, 0\nFloatToHalf half r3 = r8\n",
     "MoveFloat r8 = half r3\nStoreElement u0 = r0.xy, r8, 0\n", true},
};

void Append(std::vector<uint32_t>& dwords, const Halves& halves, bool isWhole)
{
    // Whole floats take a dword each. Otherwise two halves share one, the first in the lower word:
    // 0x4400 and 0x4410 give 0x44104400.
    for (uint32_t c = 0; c < kChannelCount; c += isWhole ? 1 : 2)
        dwords.push_back(
            isWhole ? std::bit_cast<uint32_t>(static_cast<float>(FromBits(halves[c], Type::F16).real))
                    : halves[c] | halves[c + 1] << 16);
}

TEST(OpenCLRandomHalves, StayWhatTheyAre)
{
    constexpr uint32_t kItems = 64, kFewRegisters = 20;
    for (const uint32_t seed : Seeds(12, true)) {
        // Seeds go through the ways in turn, and round counts the full turns. Seed 11 has way 3
        // and round 2, so its kernel has only floats and is also short of registers.
        const uint32_t round = seed / std::size(kWays);
        const Way& way = kWays[seed % std::size(kWays)];
        const bool hasOnlyFloats = way.isWhole && round % 2 == 0;
        KernelWriter kernel(seed, hasOnlyFloats);
        const Step run = kernel.WriteBlock(2);
        SCOPED_TRACE(testing::Message() << "seed " << seed << "\n" << kernel.text);
        std::vector<uint32_t> values, expected;
        for (uint32_t i = 0; i < kItems; ++i) {
            Item item{.registers = {}, .number = i};
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                // From 0x4400 to 0x53FF, floats from 4 to just below 64, which meets the rule that
                // registers start with normal numbers.
                item.registers[0][c] = static_cast<Half>(0x4400 + (i * 0x3C5 + c * 0x1235) % 0x1000);
                // These may be any bits, as no step brings them into the modelled registers: y of
                // item 16 is 0x7E85, a NaN.
                item.inMemory[c] = static_cast<Half>(i * 0x3C5 + c * 0x4235);
            }
            // The start has to match the moves at the head of the kernel: r4 is r3.yzwx, x0[r5.y]
            // is r3 and x0[2] is r4.
            std::ranges::rotate_copy(item.registers[0], item.registers[0].begin() + 1,
                                     item.registers[1].begin());
            std::copy_n(item.registers, 2, item.registers + 2);
            // The input has to be taken before run changes the item. The place of r4 begins as
            // zeros and is filled by the second store.
            Append(values, item.registers[0], way.isWhole);
            Append(values, {}, way.isWhole);
            Append(values, item.inMemory, false);
            run(item);
            Append(expected, item.registers[0], way.isWhole);
            Append(expected, item.registers[1], way.isWhole);
            Append(expected, item.inMemory, false);
        }
        const std::string copy = hasOnlyFloats ? "\nMoveFloat half " : "\nMove half ";
        const uint32_t bytes = way.isWhole ? 16 : 8; // of a register
        ForEachClient(kItems, [&](PointerClient& client) {
            if (round % 3 == 2) // so that some halves wait in memory
                client.LimitRegisters(kFewRegisters, client.kernelWidth);
            client.kernel->DeclareTemporaryRegister(6);
            client.kernel->DeclareTemporaryRegister(7);
            client.kernel->DeclareTemporaryRegister(8);
            client.kernel->DeclareTemporaryRegister(9);
            client.kernel->DeclareTemporaryRegister(10);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareIndexedTemporaryArray(0, 3);
            // An item has 2 * bytes + 8 bytes, so 24 or 40: r3, r4, then its halves in memory.
            // r10.zw keeps the start while r0.xy moves on to the third part; r10.xy takes that
            // address, and r0.xy goes back for the load.
            client.Write("Move r7.x = 0\nAddressOf r0.xyzw = u0\nMultiplyAddUInt r2.x = v0.x, " +
                         std::to_string(2 * bytes + sizeof(Halves)) + ", 0\n" + AddOffset(client, "r2.x") +
                         "Move r10.zw = r0.xyxy\n" + AddOffset(client, std::to_string(2 * bytes)) +
                         "Move r10.xy = r0.xy\nMove r0.xy = r10.zw\n" + way.load + "And r5.y = v0.x, 1" +
                         copy + "r4 = half r3.yzwx" + copy + "x0[r5.y] = half r3" + copy +
                         "x0[2] = half r4\n" + kernel.text + way.store +
                         AddOffset(client, std::to_string(bytes)) + copy + "r3 = half r4\n" + way.store);
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.Bind(0, values);
            client.mayCopyUndefined = true; // beside halves
            client.Run({1, 1, 1});
            ASSERT_EQ(client.Contents(0), expected);
        });
        // ASSERT_EQ returns from the lambda only, so the loop over seeds has to be ended here
        // after a failure.
        if (HasFatalFailure())
            return;
    }
}

} // namespace
} // namespace OXA::TestTools
