// Random kernels of OpenCL and OpenGL whose items work together: they hand each other values through the
// memory of their group, or through a buffer, and count in both. All of them go the same way through
// barriers.
#include "frontend/compute_client.h"
#include "frontend/kernel_client.h"
#include "frontend/random_kernels.h"
#include "frontend/stored_shader.h"
#include "shared/kept_values.h"
#include "shared/random_programs.h"

#include <algorithm>
#include <array>
#include <functional>
#include <numeric>
#include <span>
#include <sstream>

namespace OXA {
namespace {

using TestTools::ComputeClient;
using TestTools::KeptValues;
using TestTools::KernelClient;
using TestTools::KernelTarget;
using TestTools::Statement;
using TestTools::Surface;

// The kernels read these from u2. The first one seeds r12.x, on which all shared branches depend,
// and Part adds up all four.
constexpr std::array<uint32_t, 4> kCommon = {0x2545F491, 5, 60, 700}; // numbers that all have
// The kernel text spells these out: the factor as 1664525, the bins as 8 and as the mask 7. A
// change here needs the same change there. kMostItems must cover the largest size in Shape.
// KeptValues gets the registers from kFirstKept on, while the steps and the writer use lower ones.
constexpr uint32_t kMostItems = 1024, kBins = 8, kFactor = 1664525, kFirstKept = 15;

// What a number stands for, by its remainder.
enum Step : uint32_t
{
    // A value splits in two: value % StepCount picks the step and value / StepCount is its
    // parameter. With 34, the remainder by 11 is 1, an Exchange, and the quotient 3 is its
    // distance.
    Mix,
    Exchange,      // what each has
    ExchangeBytes, // in the memory of the group
    Count,         // in a bin that the state picks
    Greatest,      // of all in a bin
    Append,        // to a list of all
    Part,          // for a while, by the item's row
    Remember,      // in an array of the item's own
    Keep,          // for another round or call
    Call,          // of a function that does some of these
    Vote,          // at a barrier, where the hardware counts
    StepCount,
};

// Whether all go the same way, where they may wait for each other.
bool IsCommon(const Statement& s) { return s.form % 2 != 0; }

// Group runs this list and FaultOf writes it out as the function's body, so both sides stay in
// step. Call must not be in it, or Group::Run would call itself without end.
std::vector<uint32_t> StepsOfFunction()
{
    // Adding multiples of StepCount keeps the step and sets its parameter. All these numbers are
    // below 2^20, so MemoryFor gives them the memory of the group, g0 and g1.
    return {Exchange + StepCount * 3, Count,    Exchange + StepCount * 5,
            Append + StepCount * 2,   Remember, Keep + StepCount * 37};
}

// Where a step finds a value for each item, or each bin.
struct Memory
{
    const char* name;
    const char* scope; // of the barriers around it
    bool isTyped = false;

    // The address passes through r2.z, so a value may come from r2.x but not from r2.z.
    std::string Store(const std::string& number, const std::string& value) const
    {
        return Place(number) + (isTyped ? "StoreUavTyped " : "StoreRaw ") + name + (isTyped ? "" : ".x") +
               " = r2.z, " + value + "\n";
    }
    std::string Load(const std::string& number) const // into r2.x
    {
        return Place(number) + (isTyped ? "LoadUavTyped" : "LoadRaw") + " r2.x = r2.z, " + name + "\n";
    }
    // The operation brings its own trailing blank and, if it returns something, the register for
    // that too, as in "AtomicReturnAdd r2.x, ".
    std::string Update(const std::string& operation, const std::string& number,
                       const std::string& value) const
    {
        return Place(number) + operation + name + " = r2.z, " + value + "\n";
    }
    std::string Wait() const { return std::string("Synchronise.group.") + scope + "\n"; }

private:
    std::string Place(const std::string& number) const
    {
        // Raw memory is addressed in bytes, typed buffers by element: number 5 becomes 20 for g0
        // but stays 5 for u3.
        return (isTyped ? "Move r2.z = " : "ShiftLeft r2.z = ") + number + (isTyped ? "\n" : ", 2\n");
    }
};
constexpr Memory kExchanges[] = {{"g0", "shared"}, {"u1", "uavs"}, {"u3", "allUavs", true}},
                 kCounts[] = {{"g1", "shared"}, {"u4", "uavs"}, {"u5", "uavs", true}};
// Values below 2^20 get the first memory. TextOf passes value / 3 for the bins, so the two choices
// can differ: 0x300000 gives g0 for the exchange, but a third of it gives u4 for the counts.
const Memory& MemoryFor(uint32_t value, const Memory (&memories)[3]) { return memories[(value >> 20) % 3]; }

uint32_t SumOf(const std::array<uint32_t, 4>& numbers)
{
    return std::accumulate(numbers.begin(), numbers.end(), 0u);
}
// The sum of eight numbers that the odd rows build in r5 and r6 in Part. The order of adding does
// not matter, as unsigned sums wrap the same way in any order.
uint32_t MixedBits(uint32_t state)
{
    const std::array<uint32_t, 4> a = {state ^ 3, state ^ 5, state ^ 7, state ^ 9};
    return SumOf(a) + SumOf({a[0] ^ 30, a[1] ^ 50, a[2] ^ 70, a[3] ^ 90});
}

// What a kernel's number decides beside its statements.
struct Shape
{
    std::array<uint32_t, 3> size;
    bool votes;        // whether they can
    // The kernel masks an index with elements - 1 where Group takes a remainder. The two agree
    // only for powers of two.
    uint32_t elements; // of each item's array: a power of two

    // Items 0 to 7 clear one bin each, so a size with fewer than eight items would leave old
    // counts behind.
    explicit Shape(const KernelTarget& target) : votes(target.family == RenderCoreFamily::FamD)
    {
        // Each clears a bin. Some groups fit one thread, some have several rows in it, and some end within
        // one.
        constexpr std::array<uint32_t, 3> kSizes[] = {
            {9, 1, 1},  {50, 1, 1}, {16, 3, 1}, {11, 3, 1}, {8, 1, 1}, {1, 32, 1}, {2, 16, 1},
            {1, 1, 16}, {3, 2, 5},  {32, 1, 1}, {1, 8, 1},  {4, 4, 3}, {1, 48, 1}};
        // The largest groups take turns with arrays that no register file holds.
        constexpr std::array<uint32_t, 3> kLargeSizes[] = {{kMostItems, 1, 1}, {32, 32, 1}, {500, 2, 1}};
        // Seed 13 leaves 5, so it is large; 13 / 8 = 1 then picks {32, 32, 1}.
        const bool isLarge = target.seed % 8 == 5;
        size = isLarge ? kLargeSizes[target.seed / 8 % std::size(kLargeSizes)]
                       : kSizes[target.seed % std::size(kSizes)];
        // The shift is (seed / 8 % 3) * 2, so the large sizes come with 16, 64 and 256 elements in
        // turn. Seed 13 gets 16 << 2 = 64.
        elements = isLarge ? 16u << target.seed / 8 % 3 * 2 : 4;
    }
    uint32_t Items() const { return size[0] * size[1] * size[2]; }
};

// Works out on the host what one group should end with. It takes all items through a statement
// before the next one begins, which is what the barriers have to achieve in the kernel wherever
// items read each other's values.
struct Group
{
    explicit Group(const Shape& shape)
        : items(shape.Items()), width(shape.size[0]), height(shape.size[1]), votes(shape.votes),
          arrays(items, std::vector<uint32_t>(shape.elements))
    {
    }

    // These stand before the arrays because members are initialised in the order of their
    // declaration, and the arrays are sized by the items.
    const uint32_t items, width, height;
    const bool votes;
    std::array<uint32_t, kMostItems> states = {};
    std::vector<std::vector<uint32_t>> arrays;
    std::array<KeptValues, kMostItems> kept = {};
    // Follows r12.x. One number is enough for the group, as all items start it from the same value
    // and update it with the same forms.
    uint32_t common = kCommon[0];

    template <class Body>
    void ForEach(Body body)
    {
        // States are replaced in place, so a body that reads other items must use a copy made
        // beforehand.
        for (uint32_t i = 0; i < items; ++i)
            states[i] = body(i, states[i]);
    }
    // Where the same branch was taken by all, all follow the same statements. Returns the jump that left
    // them.
    Statement::Kind Run(const std::vector<Statement>& statements)
    {
        for (const Statement& s : statements) {
            // As a kind of jump, kMix means that there was none.
            Statement::Kind left = Statement::kMix;
            const bool isCommon = IsCommon(s);
            // This comes before the test and also for loops, breaks and continues, just as Writer
            // updates r12.x ahead of the kind's own text. Out of step, later branches would part
            // from the kernel's.
            if (s.kind != Statement::kMix && isCommon)
                common = common * kFactor + s.form;
            const bool holds = s.value == 0 || (common & s.value) != 0;
            if (s.kind == Statement::kMix) {
                Run(s.value);
            } else if (s.kind == Statement::kLoop) {
                // A continue only ends the body early, so the next round follows. Neither jump is
                // passed on, as each belongs to the innermost loop.
                for (uint32_t round = 0; round < s.value; ++round)
                    if (Run(s.body) == Statement::kBreak)
                        break;
            } else if (s.kind == Statement::kIf && isCommon) {
                // A jump inside the chosen branch is handed up, so that the loop around it sees
                // it.
                left = Run(holds ? s.body : s.otherwise);
            } else if (s.kind == Statement::kIf) {
                // Here items may part, so nothing inside may wait. The bodies of the statement are
                // not run; each item only changes its own state.
                ForEach([&](uint32_t, uint32_t state) {
                    return state & s.value ? state * kFactor + s.form : state ^ s.value;
                });
            } else if (isCommon && holds) {
                left = s.kind;
            }
            if (left != Statement::kMix)
                return left;
        }
        return Statement::kMix;
    }
    void Run(uint32_t value)
    {
        // What the items had before the step. Without the copy, item 0 would already be changed
        // when the last items read it.
        const std::array<uint32_t, kMostItems> before = states;
        // With 9 items and a distance of 3, item 7 reads from item (7 + 3) % 9 = 1.
        const auto other = [&](uint32_t i) { return before[(i + value / StepCount) % items]; };
        // Sums and maxima come out the same in any order, so the kernel's atomics may reach a bin
        // in any order. Both start from 0, which changes neither.
        const auto mixBins = [&](auto combine) {
            std::array<uint32_t, kBins> bins = {};
            for (uint32_t i = 0; i < items; ++i)
                bins[before[i] % kBins] = combine(bins[before[i] % kBins], before[i]);
            ForEach([&](uint32_t i, uint32_t state) { return state * kFactor + bins[i % kBins]; });
        };
        switch (value % StepCount) {
        case Exchange:
            return ForEach([&](uint32_t i, uint32_t state) { return state * kFactor + other(i); });
        case ExchangeBytes:
            return ForEach([&](uint32_t i, uint32_t state) { return state * kFactor + (other(i) & 0xFF); });
        case Count:
            return mixBins([](uint32_t a, uint32_t b) { return a + b; });
        case Greatest:
            return mixBins([](uint32_t a, uint32_t b) { return std::max(a, b); });
        case Append: {
            // Only the sum of the list is used, because the order in which items get their places
            // in it is not fixed.
            const uint32_t sum = std::accumulate(before.begin(), before.begin() + items, 0u);
            return ForEach([&](uint32_t, uint32_t state) { return state * kFactor + sum; });
        }
        case Part:
            return ForEach([&](uint32_t i, uint32_t state) {
                // The row's parity decides. In {11, 3, 1}, item 12 is in row 12 / 11 % 3 = 1 and
                // mixes its bits, while item 5 in row 0 adds the common numbers.
                return state * kFactor + (i / width % height % 2 != 0 ? MixedBits(state) : SumOf(kCommon));
            });
        case Remember:
            return ForEach([&](uint32_t i, uint32_t state) {
                const auto elements = static_cast<uint32_t>(arrays[i].size());
                // Writing comes before reading, so an item can get back what it has just stored.
                // With 4 elements, state 12345 is stored at 1 and then element 1543 % 4 = 3 is
                // read.
                arrays[i][state % elements] = state;
                return state * kFactor + arrays[i][state / 8 % elements];
            });
        case Keep:
            return ForEach([&](uint32_t i, uint32_t state) {
                kept[i].Follow(value / StepCount, state);
                return state;
            });
        case Call:
            // Each step takes its own copy of the states, so it sees what the one before it left.
            for (const uint32_t step : StepsOfFunction())
                Run(step);
            return;
        case Vote:
            if (votes) {
                // Counts the items whose state has the chosen bit. Value 43 is a Vote with 43 / 11
                // = 3, so it asks for bit 3. Only the items in use are looked at, not the rest of
                // the array.
                const auto count = std::ranges::count_if(std::span(before).first(items), [&](uint32_t state) {
                    return (state >> value / StepCount % 32 & 1) != 0;
                });
                return ForEach(
                    [&](uint32_t, uint32_t state) { return state * kFactor + static_cast<uint32_t>(count); });
            }
            [[fallthrough]];
        default:
            return ForEach([&](uint32_t, uint32_t state) { return state * kFactor + value; });
        }
    }
};

// The state is in r0.x, four times the item's number in r1.x, the number itself in r1.y, its row in r1.z.
std::string TextOf(uint32_t value, const Shape& shape, bool hasBytes)
{
    // The texts use r2 and above as scratch and must leave r1 alone, which holds the item's
    // numbers up to the end of the kernel.
    const uint32_t items = shape.Items();
    // Most steps end with this and r2.x, which gives the new state as in Group: state * kFactor +
    // what was found. Taking the remainder of the distance early changes nothing, since value /
    // StepCount is too small for the sum with an item's number to wrap.
    const std::string next = "MultiplyAddUInt r0.x = r0.x, 1664525, ",
                      distance = std::to_string(value / StepCount % items);
    // The division leaves its remainder in r2.x, so the number wraps around within the group.
    const std::string place =
        "AddInt r2.x = r1.y, " + distance + "\nDivideUInt r2.y, r2.x = r2.x, " + std::to_string(items) + "\n";
    const Memory &exchange = MemoryFor(value, kExchanges), &counts = MemoryFor(value / 3, kCounts);
    // The barrier keeps an item from counting in a bin that another has yet to clear.
    const std::string clear = "CompareUInt.Less r2.x = r1.y, 8\nIf.NonZero r2.x\n" +
                              counts.Store("r1.y", "0") + "EndIf\n" + counts.Wait();
    const auto countBy = [&](const std::string& operation) {
        // Three waits are needed with the one in the clearing: all bins are clear before the first
        // count, all counts are in before a bin is read, and all have read before a later step
        // clears the bins again.
        return clear + "And r2.x = r0.x, 7\n" + counts.Update(operation, "r2.x", "r0.x") + counts.Wait() +
               "And r2.x = r1.y, 7\n" + counts.Load("r2.x") + counts.Wait() + next + "r2.x\n";
    };
    switch (value % StepCount) {
    case Exchange:
        // The second wait matters as much as the first: without it, an item could go on to a later
        // step and overwrite a value that another has yet to read.
        return exchange.Store("r1.y", "r0.x") + exchange.Wait() + place + exchange.Load("r2.x") +
               exchange.Wait() + next + "r2.x\n";
    case ExchangeBytes:
        // Without byte access, whole states go through g0 and the mask keeps the low byte, so both
        // ways give what Group expects.
        if (!hasBytes)
            return "StoreRaw g0.x = r1.x, r0.x\nSynchronise.group.shared\n" + place +
                   "ShiftLeft r2.x = r2.x, 2\nLoadRaw r2.x = r2.x, g0\nSynchronise.group.shared\n"
                   "And r2.x = r2.x, 255\n" +
                   next + "r2.x\n";
        // The item's number is added to the address unscaled, as each item owns one byte of g2.
        return "AddressOf r3.xy = g2\nAddInt r3.x = r3.x, r1.y\nStoreByte g2.x = r3.xy, r0.x, 0\n"
               "Synchronise.group.shared\n" +
               place +
               "AddressOf r3.xy = g2\nAddInt r3.x = r3.x, r2.x\nLoadByte r2.x = r3.xy, g2, 0\n"
               "Synchronise.group.shared\n" +
               next + "r2.x\n";
    case Count:
        return countBy("AtomicAdd ");
    case Greatest:
        return countBy("AtomicMaximumUInt ");
    case Append: // then each adds one of them to the sum
        // Bin 0 counts the places handed out: the atomic returns the old count, so each item gets
        // a place of its own from 0 to items - 1. Bin 1 gathers the sum. The last barrier names
        // all kinds of memory, as the list and the bins may lie in different ones.
        return clear + counts.Update("AtomicReturnAdd r2.x, ", "0", "1") + exchange.Store("r2.x", "r0.x") +
               exchange.Wait() + exchange.Load("r1.y") + counts.Update("AtomicAdd ", "1", "r2.x") +
               counts.Wait() + counts.Load("1") + "Synchronise.group.shared.uavs.allUavs\n" + next + "r2.x\n";
    case Part: // some need what was loaded when the others have filled their registers
        return R"(
        LoadRaw r4 = 0, u2
        And r2.x = r1.z, 1
        If.NonZero r2.x
            ExclusiveOr r5 = r0.x, (3, 5, 7, 9)
            ExclusiveOr r6 = r5, (30, 50, 70, 90)
            AddInt r5 = r5, r6.yzwx
            AddInt r5.xy = r5, r5.zwzw
            AddInt r2.x = r5.x, r5.y
        Else
            AddInt r4.xy = r4, r4.zwzw
            AddInt r2.x = r4.x, r4.y
        EndIf
        )" + next +
               "r2.x\n";
    case Remember:
        // Both indices are masked to stay inside x20, and the shift by 3 is the division by 8 in
        // Group.
        return "And r2.x = r0.x, " + std::to_string(shape.elements - 1) +
               "\nMove x20[r2.x].x = r0.x\nShiftRightLogical r2.x = r0.x, 3\nAnd r2.x = r2.x, " +
               std::to_string(shape.elements - 1) + "\nMove r2.x = x20[r2.x].x\n" + next + "r2.x\n";
    case Keep:
        return KeptValues::Text(kFirstKept, value / StepCount, "r0.x");
    case Call:
        return "Call #0\n";
    case Vote:
        if (shape.votes)
            return "And r2.x = r0.x, " + std::to_string(1u << value / StepCount % 32) +
                   "\nSynchroniseWithResult.group.uavs.allUavs r2.x = r2.x\n" + next + "r2.x\n";
        [[fallthrough]];
    default:
        return next + std::to_string(value) + "\n";
    }
}

// Turns statements into text that takes the same way as Group::Run. The two must be changed
// together.
class Writer
{
public:
    Writer(const Shape& shape, bool hasBytes, bool jumps) : shape_(shape), hasBytes_(hasBytes), jumps_(jumps)
    {
    }

    std::string Write(const std::vector<Statement>& statements)
    {
        std::string text;
        for (const Statement& s : statements) {
            const std::string bits = std::to_string(s.value), form = std::to_string(s.form);
            if (s.kind != Statement::kMix && IsCommon(s)) {
                text += "MultiplyAddUInt r12.x = r12.x, 1664525, " + form + "\n";
                // Leaves the condition in r2.x for the text right after it, before any step can
                // overwrite it. A value of 0 stands for a condition that holds, so the mask is
                // replaced by 1.
                text += s.value == 0 ? "Move r2.x = 1\n" : "And r2.x = r12.x, " + bits + "\n";
            }
            if (s.kind == Statement::kMix)
                text += TextOf(s.value, shape_, hasBytes_);
            else if (s.kind == Statement::kLoop)
                text += WriteLoop(s);
            else if (s.kind == Statement::kIf && IsCommon(s))
                text += WriteIf(s);
            else if (s.kind == Statement::kIf)
                text += "And r2.x = r0.x, " + bits +
                        "\nIf.NonZero r2.x\nMultiplyAddUInt r0.x = r0.x, 1664525, " + form +
                        "\nElse\nExclusiveOr r0.x = r0.x, " + bits + "\nEndIf\n";
            else if (IsCommon(s))
                text += (s.kind == Statement::kBreak ? loops_.back().leave : loops_.back().goOn) + "\n";
        }
        return text;
    }

private:
    struct Loop
    {
        std::string leave, goOn; // where r2.x holds
    };

    // Some of what all go through together is made of jumps.
    bool Jumps(const Statement& s) const { return jumps_ && s.form % 3 != 0; }
    std::string TakeLabel() { return " #" + std::to_string(labels_++); }

    std::string WriteIf(const Statement& s)
    {
        // Both branches are written even though one is taken; r12.x is then updated only by
        // statements on the way that was taken, as in Group.
        const std::string body = Write(s.body), otherwise = Write(s.otherwise);
        if (!Jumps(s))
            return "If.NonZero r2.x\n" + body + "Else\n" + otherwise + "EndIf\n";
        const std::string other = TakeLabel(), end = TakeLabel();
        return "JumpConditional.Zero r2.x" + other + "\n" + body + "Jump" + end + "\nJumpTarget" + other +
               "\n" + otherwise + "JumpTarget" + end + "\n";
    }
    std::string WriteLoop(const Statement& s)
    {
        // Each depth has its own counter, from r8 on. A fifth loop inside four others would take
        // r12, which holds the common number.
        const std::string counter = "r" + std::to_string(8 + loops_.size()) + ".x",
                          begin = "Move " + counter + " = " + std::to_string(s.value) + "\n",
                          count = "\nAddInt " + counter + " = " + counter + ", -1\n";
        if (!Jumps(s)) {
            // The entry must be there while the body is written, as the jumps in it look for the
            // innermost loop, and must go before what follows the loop.
            loops_.push_back({"BreakConditional.NonZero r2.x", "ContinueConditional.NonZero r2.x"});
            const std::string body = Write(s.body);
            loops_.pop_back();
            // Testing and counting come before the body, so a continue cannot skip them. A value
            // of 3 gives three rounds, and 0 gives none.
            return begin + "Loop\nBreakConditional.Zero " + counter + count + body + "EndLoop\n";
        }
        const std::string next = TakeLabel(), end = TakeLabel();
        // A continue goes to the label before the test, where the counter is checked and lowered
        // for the next round.
        loops_.push_back({"JumpConditional.NonZero r2.x" + end, "JumpConditional.NonZero r2.x" + next});
        const std::string body = Write(s.body);
        loops_.pop_back();
        return begin + "JumpTarget" + next + "\nJumpConditional.Zero " + counter + end + count + body +
               "Jump" + next + "\nJumpTarget" + end + "\n";
    }

    const Shape& shape_;
    const bool hasBytes_, jumps_;
    uint32_t labels_ = 0;
    std::vector<Loop> loops_;
};

std::string ClearArray(uint32_t elements)
{
    std::string text;
    // Small arrays are cleared element by element; the larger ones go through the loop below.
    for (uint32_t i = 0; i < elements && elements <= 16; ++i)
        text += "Move x20[" + std::to_string(i) + "].x = 0\n";
    if (elements > 16)
        text = "Move r2.x = " + std::to_string(elements) +
               "\nLoop\nAddInt r2.x = r2.x, -1\nMove x20[r2.x].x = 0\nBreakConditional.Zero r2.x\nEndLoop\n";
    return text;
}

// Both clients declare inputs, variables of the group and typed buffers in their own way.
template <class Client, class Program>
std::string FaultOf(const std::vector<Statement>& statements, const KernelTarget& target, Client& client,
                    Program& program, bool hasBytes, const std::function<bool()>& compile)
{
    // Returns an empty string if all items agree with Group, or else what went wrong and the text
    // that led to it. The caller must already have declared v0 to v2, the memory of the group and
    // the typed buffers u3 and u5.
    const Shape shape(target);
    const uint32_t items = shape.Items();
    program.DeclareTemporaryRegisters(kFirstKept + KeptValues::kRegisters);
    program.DeclareIndexedTemporaryArray(20, shape.elements);
    for (const uint32_t buffer : {0, 1, 2, 4})
        program.DeclareUAVRaw(buffer, false);
    // Seeds 0 to 3 and 12 to 15 keep to structured forms on all families; 4 to 11 may use jumps
    // from FamC on.
    const bool jumps = target.family >= RenderCoreFamily::FamC && target.seed / 4 % 3 != 0;
    const std::string text = Writer(shape, hasBytes, jumps).Write(statements);
    std::string function;
    if (text.find("Call") != text.npos) {
        // The first Return ends the kernel itself, so that it does not run on into the function.
        function = "\nReturn\nLabel #0\n";
        for (const uint32_t step : StepsOfFunction())
            function += TextOf(step, shape, hasBytes);
        function += "Return";
    }
    // Numbers the items across groups in r1.w, which gives each its first state and, times four,
    // its place in u0. The multiplier 40503 and the 12345 must match the states that Group starts
    // with below.
    client.Write(R"(
        MultiplyAddUInt r1.w = v1.x, )" +
                 std::to_string(items) + R"(, v0.x
        MultiplyAddUInt r0.x = r1.w, 40503, 12345
        ShiftLeft r1.x = v0.x, 2
        Move r1.y = v0.x
        Move r1.z = v2.y
        LoadRaw r12.x = 0, u2
        )" + ClearArray(shape.elements) +
                 KeptValues::Begin(kFirstKept) + text +
                 R"(
        ShiftLeft r2.x = r1.w, 2
        StoreRaw u0.x = r2.x, r0.x)" +
                 function);
    if (!compile())
        return "no kernel for\n" + text;
    // Eight bytes an item: one number for each of the two groups.
    client.Buffer(0) = Surface::Zeros(8 * items);
    client.Buffer(1) = Surface::Zeros(4 * items);
    client.Buffer(2) = Surface::Buffer({kCommon.begin(), kCommon.end()});
    client.Buffer(3) = Surface::Typed({items}, 1);
    client.Buffer(4) = Surface::Zeros(4 * kBins);
    client.Buffer(5) = Surface::Typed({kBins}, 1);
    client.mayCopyUndefined = true;
    try {
        client.Run({2, 1, 1});
    } catch (const std::exception& error) {
        // The parentheses make a string of the second half first; what() and the literal alone are
        // plain pointers that cannot be added.
        return error.what() + (" after\n" + text);
    }
    for (uint32_t number = 0; number < 2; ++number) {
        // A new Group for each of the two, as arrays, kept values and the common number start
        // afresh. Item 0 of the second group starts from items * 40503 + 12345.
        Group group(shape);
        for (uint32_t i = 0; i < items; ++i)
            group.states[i] = (number * items + i) * 40503 + 12345;
        group.Run(statements);
        for (uint32_t i = 0; i < items; ++i)
            if (const uint32_t found = client.Buffer(0).Dword(number * items + i); found != group.states[i]) {
                std::ostringstream fault;
                fault << "item " << i << " has " << found << " instead of " << group.states[i] << " after\n"
                      << text;
                return fault.str();
            }
    }
    return "";
}

std::string FaultInOpenCL(const std::vector<Statement>& statements, const KernelTarget& target)
{
    const std::array<uint32_t, 3> size = Shape(target).size;
    const uint32_t items = Shape(target).Items();
    KernelClient client(target.family);
    client.level = target.level;
    client.groupSize = size;
    client.hasIndex = true;
    client.dimensions = 0b010;
    client.kernel->SetRequiredSimdWidth(target.width);
    client.kernel->DeclareThreadGroupSize(size[0], size[1], size[2]);
    // The masks must cover what the text reads: v0.x, v1.x and v2.y.
    client.kernel->DeclareInput(0, SHADER_USAGE::FlattenedThreadIDInGroup, SHADER_MASK::X);
    client.kernel->DeclareInput(1, SHADER_USAGE::ThreadGroupID, SHADER_MASK::X);
    client.kernel->DeclareInput(2, SHADER_USAGE::ThreadIDInGroup, SHADER_MASK::Y);
    // A number for each item, a number for each bin, and a single byte for each item in g2.
    client.kernel->DeclareRawSharedMemory(0, 4 * items, 4);
    client.kernel->DeclareRawSharedMemory(1, 4 * kBins, 4);
    client.kernel->DeclareRawSharedMemory(2, items, 4);
    for (const uint32_t buffer : {3, 5})
        client.kernel->DeclareUAVTyped(buffer, SHADER_RESOURCE_TYPE::Buffer,
                                       SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
    // Compiling is left to a callback because it has to wait until FaultOf has written the kernel.
    return FaultOf(statements, target, client, *client.kernel, true,
                   [&] { return client.Compile() == ErrorCode::Success; });
}

std::string FaultInOpenGL(const std::vector<Statement>& statements, const KernelTarget& target,
                          bool hasFewRegisters)
{
    const std::array<uint32_t, 3> size = Shape(target).size;
    const uint32_t items = Shape(target).Items();
    ComputeClient client(target.family, size);
    TestTools::LimitThreads(*static_cast<CShaderCompiler*>(client.compiler), items, target.width,
                            hasFewRegisters);
    client.DeclareInput(0, SHADER_USAGE::FlattenedThreadIDInGroup);
    client.DeclareInput(1, SHADER_USAGE::ThreadGroupID);
    client.DeclareInput(2, SHADER_USAGE::ThreadIDInGroup, SHADER_MASK::Y);
    // There is no g2 here, which is why FaultOf is told below that there are no bytes.
    client.program->DeclareTGSMRaw(0, 4 * items, 4);
    client.program->DeclareTGSMRaw(1, 4 * kBins, 4);
    for (const uint32_t buffer : {3, 5})
        client.program->DeclareUAVTyped(buffer, SHADER_RESOURCE_TYPE::Buffer, SURFACE_FORMAT::Undeclared, {},
                                        SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
    return FaultOf(statements, target, client, *client.program, false, [&] {
        TestTools::StoreAndRead(client);
        return client.Compile(nullptr, target.level);
    });
}

TEST(RandomGroups, WorkTogetherInOpenCL) { TestTools::ExpectRandomKernelsToWork(16, FaultInOpenCL); }
TEST(RandomGroups, WorkTogetherInOpenGL)
{
    TestTools::ExpectRandomKernelsToWork(16, [](const auto& statements, const KernelTarget& target) {
        const std::string fault = FaultInOpenGL(statements, target, false);
        // The second compilation, with few registers, is tried only if the first finds no fault,
        // so the fault that is reported is the first one.
        return fault.empty() ? FaultInOpenGL(statements, target, true) : fault;
    });
}

} // namespace
} // namespace OXA
