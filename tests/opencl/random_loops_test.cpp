// Random loops whose counter tells how often they run: compiles find that out, and make copies of most
// rounds.
#include "frontend/kernel_client.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

#include <optional>

namespace OXA::TestTools {
namespace {

// A seed draws one loop, which is written as kernel text and also run here in plain C++. Text()
// and Run() read the same drawn fields, so a change to the order of test, step and break has to be
// made in both. FaultOf compiles the text for one family and level, runs it for eight items and
// compares the rounds and the last counter, bit for bit, with those of Run(). Loops that do not
// end soon enough are left out before a kernel is built.
enum Type
{
    Signed,
    Unsigned,
    Float,
    Types,
};

// In the order of the results in Holds(), which takes the same index: 0 is Less in the text and a
// < b there.
constexpr const char* kRelations[] = {"Less", "LessEqual", "Greater", "GreaterEqual", "Equal", "NotEqual"};
template <class T>
bool Holds(uint32_t relation, T a, T b)
{
    const bool holds[] = {a<b, a <= b, a> b, a >= b, a == b, a != b};
    return holds[relation];
}

class Loop : Draws
{
public:
    explicit Loop(uint32_t seed)
        : Draws(seed), type_(Type(Below(Types))), relation_(Below(std::size(kRelations))),
          hasBoundFirst_(Below(2)), goesOnWhile_(Below(2)), isTestedLast_(Below(2)), stepsFirst_(Below(2)),
          stepsThroughCopy_(Below(2)), hasAnotherEnd_(Below(3) == 0), start_(Number()), bound_(Number()),
          step_(Below(3) ? Small(9, 4) : Number())
    {
    }

    // r2.x counts the rounds, r1.x is the loop's own counter.
    std::string Text() const
    {
        const std::string type = IsFloat() ? "Float" : type_ == Signed ? "Int" : "UInt";
        const std::string bound = TextOf(bound_), sum = " = r1.x, " + TextOf(step_) + "\n";
        const std::string step =
            "Add" + type + (stepsThroughCopy_ ? " r4.x" + sum + "Move r1.x = r4.x\n" : " r1.x" + sum);
        const std::string test = "Compare" + type + "." + kRelations[relation_] +
                                 " r3.x = " + (hasBoundFirst_ ? bound + ", r1.x\n" : "r1.x, " + bound + "\n");
        const std::string end =
            goesOnWhile_ ? "BreakConditional.Zero r3.x\n" : "BreakConditional.NonZero r3.x\n";
        const std::string round = "AddInt r2.x = r2.x, 1\n";
        const std::string body = isTestedLast_ ? end + round + step + test
                                 : stepsFirst_ ? step + test + end + round
                                               : test + end + round + step;
        const std::string other = "CompareInt.GreaterEqual r5.x = r2.x, 50\nBreakConditional.NonZero r5.x\n";
        // A loop tested last begins its body with the break, which looks at the r3.x of the round
        // before. The first round has none before it, so r3.x starts with what does not break: -1
        // for BreakConditional.Zero, 0 for NonZero.
        return "Move r1.x = " + TextOf(start_) +
               "\nMove r2.x = 0\nMove r3.x = " + (goesOnWhile_ ? "-1" : "0") + "\nLoop\n" + body +
               (hasAnotherEnd_ ? other : "") + "EndLoop\n";
    }

    // Rounds, and what the counter holds then. Nothing where there are too many.
    std::optional<std::array<uint32_t, 2>> Run() const
    {
        constexpr uint32_t kMostRounds = 400;
        uint32_t counter = Bits(start_), rounds = 0;
        // Start 0, bound 5, step 1, going on while Less: tested first this makes 5 rounds,
        // stepping before the test 4, and the counter ends at 5 in both. From start 5 a loop
        // tested last still makes 1 round and leaves 6.
        for (bool ends = false; rounds < kMostRounds;) {
            if (!isTestedLast_) {
                counter = stepsFirst_ ? Next(counter) : counter;
                ends = Ends(counter);
            }
            if (ends)
                return std::array{rounds, counter};
            ++rounds;
            if (isTestedLast_ || !stepsFirst_)
                counter = Next(counter);
            if (isTestedLast_)
                ends = Ends(counter);
            if (hasAnotherEnd_ && rounds >= 50)
                return std::array{rounds, counter};
        }
        return {};
    }

private:
    bool IsFloat() const { return type_ == Float; }
    int32_t Small(uint32_t count, int32_t middle) { return static_cast<int32_t>(Below(count)) - middle; }
    // Of floats sixteenths: all sums are exact.
    int32_t Number()
    {
        constexpr int32_t kEdges[] = {0, 1, -1, -2, INT32_MAX, INT32_MIN, INT32_MAX - 1, INT32_MIN + 1};
        return Below(4) || IsFloat() ? Small(IsFloat() ? 200 : 24, IsFloat() ? 100 : 8) : kEdges[Below(8)];
    }
    // Sixteenths have at most four decimals, so the six of std::to_string write them in full.
    static float Sixteenths(int32_t number) { return static_cast<float>(number) / 16; }
    uint32_t Bits(int32_t number) const
    {
        return IsFloat() ? std::bit_cast<uint32_t>(Sixteenths(number)) : static_cast<uint32_t>(number);
    }
    std::string TextOf(int32_t number) const
    {
        return IsFloat() ? std::to_string(Sixteenths(number)) : std::to_string(number);
    }
    uint32_t Next(uint32_t counter) const
    {
        // Signed counters are added as unsigned too: past INT32_MAX they wrap to INT32_MIN, where
        // a sum of int32_t would overflow.
        return IsFloat() ? std::bit_cast<uint32_t>(std::bit_cast<float>(counter) + Sixteenths(step_))
                         : counter + Bits(step_);
    }
    bool Ends(uint32_t counter) const
    {
        const auto test = [this]<class T>(T value, T bound) {
            return hasBoundFirst_ ? Holds(relation_, bound, value) : Holds(relation_, value, bound);
        };
        const uint32_t bound = Bits(bound_);
        const bool holds = IsFloat() ? test(std::bit_cast<float>(counter), std::bit_cast<float>(bound))
                           : type_ == Signed
                               ? test(static_cast<int32_t>(counter), static_cast<int32_t>(bound))
                               : test(counter, bound);
        // A condition that holds ends the loop, unless the loop goes on while it holds.
        return holds != goesOnWhile_;
    }

    // Members are set in this order, whatever the constructor's list says. type_ has to come
    // before the numbers, since Number() asks IsFloat(). Moving others changes which loop a seed
    // draws.
    const Type type_;
    const uint32_t relation_;
    const bool hasBoundFirst_, goesOnWhile_, isTestedLast_, stepsFirst_, stepsThroughCopy_, hasAnotherEnd_;
    const int32_t start_, bound_, step_;
};

std::string FaultOf(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    constexpr uint32_t kItems = 8;
    const Loop loop(seed);
    const auto expected = loop.Run();
    if (!expected)
        return "";
    KernelClient client(family);
    client.level = level;
    client.DeclareItems(kItems);
    client.kernel->DeclareTemporaryRegisters(7);
    client.Write(loop.Text() + "Move r2.y = r1.x\nShiftLeft r6.x = v0.x, 3\nStoreRaw u0.xy = r6.x, r2");
    if (!Ok(client.Compile()))
        return "no kernel for\n" + loop.Text();
    client.RunItems(kItems, 2 * 4);
    for (uint32_t i = 0; i < kItems; ++i)
        if (const std::array found = {client.Buffer(0).Dword(2 * i), client.Buffer(0).Dword(2 * i + 1)};
            found != *expected)
            return std::to_string(found[0]) + " rounds of\n" + loop.Text();
    return "";
}

TEST(OpenCLRandomLoops, RunAsOftenAsTheirCounterSays) { ExpectNoFaultsOnFamilies(300, FaultOf); }

} // namespace
} // namespace OXA::TestTools
