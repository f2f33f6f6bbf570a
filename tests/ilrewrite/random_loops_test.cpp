// Loops at random, with all that decides how often they run: how the counter starts, steps and is tested,
// what else writes it, and what else leaves the loop. Unrolled, wholly or partly, they do what they did.
#include "ilrewrite/rewrites.h"
#include "shared/draws.h"
#include "shared/il_interpreter.h"
#include "shared/il_shader.h"
#include "shared/random_programs.h"

namespace OXA {
namespace {

using TestTools::ILShader;
using TestTools::Seeds;

// The seed reaches the program as an input and also through c1.x and c3.x, so two runs with
// different seeds also differ in how often loops run.
std::string DoneBy(SShaderILState& program, uint32_t seed)
{
    TestTools::ILInterpreter interpreter(program);
    interpreter.seed = seed;
    interpreter.keepsSignOfZero = false;
    // Bounds of loops, also such that the counter can't get past
    interpreter.registers[{ILRegister::Constant, 1}] = {seed, 4, 0, 7};
    // These lie next to the ends of the signed and unsigned ranges. A counter that goes from 0 in
    // steps of 2 reaches 0x7FFFFFFE and then wraps to 0x80000000, so as a signed number it never
    // gets greater than the bound.
    interpreter.registers[{ILRegister::Constant, 2}] = {0x7FFFFFFE, 0x80000001, 0xFFFFFFFE, 1};
    // Registers hold plain 32-bit words, so the floats go in bit by bit and are not converted to
    // integers.
    interpreter.registers[{ILRegister::Constant, 3}] = std::bit_cast<TestTools::ILInterpreter::Vector>(
        std::array{0.3f * static_cast<float>(seed), 2.1f, -1.2f, 4.0f});
    return interpreter.Run();
}

// Loops of depth n count in register n. All of them write what they know to the memory at r9.x.
class LoopWriter : TestTools::Draws
{
public:
    explicit LoopWriter(uint32_t seed) : Draws(seed) {}

    // Sets up r5 and r6, which serve as integer and float bounds, and then writes loops up to
    // three deep. With a depth of 2 the outer loop counts in r2 and those inside it in r1 and r0.
    // The closing stores show what the counters held at the end.
    std::string Write()
    {
        text_ = "Move r5 = (3, 1, 4, 2)\nMove r6 = (1.0, 2.5, 0.5, 3.0)\n";
        const uint32_t depth = Below(3);
        Below(2) ? WriteLoop(depth) : WritePlainLoop(depth);
        return text_ + "StoreRaw u1 = r9.x, r0\nStoreRaw u1 = r9.x, r1\nStoreRaw u1 = r9.x, r2\n";
    }

private:
    // All texts are built before one is chosen, so calls nested in the arguments draw numbers even
    // if their text is not taken. A text added anywhere therefore changes the programs of all
    // seeds that come past it.
    template <class... Texts>
    std::string OneOf(Texts... texts)
    {
        const std::string all[] = {texts...};
        return all[Below(sizeof...(texts))];
    }
    void Add(const std::string& line) { text_ += line + "\n"; }
    // The address moves on by the 16 bytes of one register before each store, so each round leaves
    // its own trace and a round too many or too few is seen.
    void Trace(const std::string& value)
    {
        Add("AddInt r9.x = r9.x, 16");
        Add("StoreRaw u1 = r9.x, " + value);
    }

    // Counts up to a bound, and has no other way out.
    void WritePlainLoop(uint32_t depth)
    {
        const bool isFloat = Below(4) == 0;
        // The flag is never in the register of the counter, and the bound c2 is left out. Nothing
        // else ends these loops, so a bound that can't be passed would keep them running. The .w
        // of the counters can serve as a bound since only .x, .y and .z are ever stepped, and it
        // holds 6.
        const std::string counters = "r" + std::to_string(depth),
                          counter = counters + OneOf(".x", ".y", ".z"),
                          flag = OneOf("r3", "r4") + OneOf(".x", ".y", ".w"),
                          bound = isFloat ? OneOf("(1.0, 2.0, 3.0, 4.0)", "1.5", "r6", "c3", "c3.yzwx")
                                          : OneOf("(1, 2, 3, 4)", "5", "r5", "r5.x", "r5.yzwx",
                                                  counters + ".w", "c1", "c1.yzwx"),
                          step = (isFloat ? "AddFloat " : "AddInt ") + counter + " = " + counter + ", " +
                                 (isFloat ? OneOf("1.0", "0.1", "0.7") : OneOf("1", "1", "2", "3"));
        const bool isLast = Below(2), isEqual = Below(2), endsWithZero = Below(2), stepsFirst = Below(2);
        // Indexed by isLast, endsWithZero and isEqual, so that all eight forms run while the
        // counter is below the bound, or up to it if isEqual is set. From 0 in steps of 1 with a
        // bound of 5, ".GreaterEqual" with a break on non-zero gives 5 rounds and ".Greater" gives
        // 6. Operands swapped by isLast need the mirrored relation.
        constexpr const char* kRelations[2][2][2] = {
            {{".GreaterEqual ", ".Greater "}, {".Less ", ".LessEqual "}},
            {{".LessEqual ", ".Less "}, {".Greater ", ".GreaterEqual "}}};
        Add("Move " + counters + " = (0, 1, 0, 6)");
        Add("Move " + counter + " = " + (isFloat ? OneOf("0", "0.4") : OneOf("0", "1", "3")));
        Add("Loop");
        Add("Compare" + (isFloat ? "Float" : OneOf("Int", "UInt")) +
            kRelations[isLast][endsWithZero][isEqual] + flag + " = " +
            (isLast ? bound + ", " + counter : counter + ", " + bound));
        Add((endsWithZero ? "BreakConditional.Zero " : "BreakConditional.NonZero ") + flag);
        // The step comes either before the trace or behind the inner loop. The number of rounds is
        // the same, but the traced counter differs by one step.
        if (stepsFirst)
            Add(step);
        Trace(OneOf(counters, flag));
        if (depth != 0 && Below(2))
            WritePlainLoop(depth - 1);
        if (!stepsFirst)
            Add(step);
        Add("EndLoop");
    }

    // Unlike the plain loop, this one may test a flag that lies in the counter's own register, run
    // in the wrong direction or never meet its bound. WriteBody makes sure that it ends.
    void WriteLoop(uint32_t depth)
    {
        const std::string counters = "r" + std::to_string(depth),
                          counter = counters + OneOf(".x", ".y", ".z"),
                          flag = OneOf("r3", "r4", counters) + OneOf(".x", ".y", ".w");
        const bool isFloat = Below(4) == 0;
        const auto number = [&] {
            return isFloat ? OneOf("0", "1.0", "3.0", "2.5") : OneOf("0", "1", "4", "-2", "(1, 2, 3, 4)");
        };
        const auto source = [&] { return OneOf(counter, counter, counters); };
        const std::string step = isFloat ? OneOf("0.5", "1.0", "-1.0", "0.1", "-0.7")
                                         : OneOf("1", "1", "2", "-1", "3"),
                          add =
                              (isFloat ? "AddFloat " : "AddInt ") + counter + " = " + source() + ", " + step,
                          bound = OneOf(number(), number(), (isFloat ? "r6" : "r5") + OneOf("", ".x", ".y"),
                                        isFloat ? "c3" : OneOf("c1", "c2", "c2.yzwx"),
                                        counters + OneOf(".x", ".w")),
                          exit = "BreakConditional" + OneOf(".Zero ", ".NonZero "),
                          compare =
                              "Compare" + (isFloat ? "Float" : OneOf("Int", "UInt")) +
                              OneOf(".Less ", ".LessEqual ", ".Greater ", ".GreaterEqual ", ".NotEqual ") +
                              flag + " = " + (Below(3) ? source() + ", " + bound : bound + ", " + counter);
        Add("Move " + source() + " = " + number());
        // This matters most for the form that is tested last, whose first test reads the flag
        // before any compare has written it.
        if (Below(2))
            Add("Move " + flag + " = " + OneOf("1", "1", "0"));
        // Chooses where the step and the test stand. 0 is a counted loop, 1 and 2 have their own
        // branches, and 3 to 7 test at the top and differ in what surrounds the test.
        const uint32_t form = Below(8);
        if (form == 0) {
            Add("CountedLoop " + counter + " = " + OneOf("0", "1", "-2") + ", " +
                OneOf("3", "0", "5", "r5.x") + ", " + OneOf("1", "2"));
            WriteBody(depth);
            return Add("EndCountedLoop");
        }
        Add("Loop");
        if (form == 1) { // tested last
            // The flag comes from the compare at the end of the round before.
            Add(exit + flag);
            WriteBody(depth);
            Add(add);
            Add(compare);
        } else if (form == 2) { // down to 0
            Add(add);
            Add(exit + counter);
            WriteBody(depth);
        } else {
            // Form 3 steps before the test. Form 4 copies the counter into r6.z, which is part of
            // a float bound, so the bound may change while the loop runs. The others add an empty
            // line.
            Add(form == 3 ? add : form == 4 ? "Move r6.z = " + counter : "");
            Add(compare);
            Add(exit + flag);
            Add(form == 5 ? add : "");
            WriteBody(depth);
            // Forms 4, 6 and 7 step here, as 3 and 5 have done so above. A Continue in the body
            // skips this step.
            Add(form != 3 && form != 5 ? add : "");
        }
        Add("EndLoop");
    }

    void WriteBody(uint32_t depth)
    {
        const std::string counters = "r" + std::to_string(depth);
        // It ends, whatever the counter does.
        const std::string rounds = std::string("r8.") + "xyz"[depth];
        // The count must stand ahead of the random pieces, because a Continue among them would
        // skip it. Nothing clears r8 between two runs of an inner loop, so the 12 rounds are
        // shared by all runs of loops at this depth.
        Add("AddInt " + rounds + " = " + rounds + ", 1");
        Add("CompareInt.Greater r7.x = " + rounds + ", 12");
        Add("BreakConditional.NonZero r7.x");
        Trace(counters);
        for (uint32_t i = Below(3); i > 0; --i) {
            if (depth != 0 && Below(3) == 0)
                WriteLoop(depth - 1);
            // Each piece disturbs what an unroller might assume: another way out, a skipped step,
            // a write to the counter or to the bound in r5, also under a predicate. The index for
            // x0 is masked to 0 to 7.
            Add(OneOf("BreakConditional.NonZero " + OneOf("v0.x", "v1.y", counters + ".x"),
                      "ContinueConditional.Zero " + OneOf("v0.x", counters + ".x"),
                      "If.NonZero " + OneOf("v0.x", counters + ".y") + "\n" +
                          OneOf("Break", "Continue", "Move " + counters + ".w = 1",
                                "AddInt " + counters + " = " + counters + ", 1") +
                          "\nEndIf",
                      "Switch " + counters + ".x\nCase 1\n" + OneOf("Break", "Continue") +
                          "\nDefault\nAddInt r9.y = r9.y, 1\nEndSwitch",
                      "Move " + counters + OneOf(".w", ".x", ".yz") + " = " +
                          OneOf("2", "r5", counters + ".x"),
                      "Move r5" + OneOf(".w", ".x") + " = r5.y", "Break",
                      "CompareInt.Less p0 = " + counters + ", 3\n(p0" + OneOf("", ".x", ".y") + ") " +
                          OneOf("AddInt ", "SubtractUInt ") + counters + " = " + counters + ", 1",
                      "DivideUInt r9.z, " + counters + OneOf(".x", ".w") + " = " + counters + ", 3",
                      "And r7.y = " + counters + ".x, 7\nMove x0[r7.y] = r9"));
        }
    }

    // Grows by one line with each Add. Write starts it afresh.
    std::string text_;
};

TEST(RandomLoops, DoTheSameWhenTheyAreUnrolled)
{
    const Seeds programs(1000);
    uint32_t unrolled = 0;
    for (const uint32_t seed : programs) {
        const std::string text = LoopWriter(seed).Write();
        // Unrolling changes the program in place, so each factor starts again from the text.
        for (const uint32_t factor : {1, 2, 3, 5}) {
            ILShader shader(text);
            // Two sets of inputs, so that a bound known only at run time can't be taken for a
            // constant unnoticed.
            const std::string before[] = {DoneBy(shader, 1), DoneBy(shader, 2)};
            shader.Split();
            const SUnrollLimits limits{.loop = 512, .function = 4096, .partialFactor = factor};
            bool changed = true, isFolded;
            // Folding constants after a round may make the bounds of further loops known, so
            // unrolling gets up to three tries. It stops when a round finds nothing to unroll.
            for (uint32_t round = 0; round < 3 && changed; ++round) {
                ASSERT_EQ(UnrollLoops(shader, limits, changed), ErrorCode::Success);
                ASSERT_EQ(PropagateILConstants(shader, true, isFolded), ErrorCode::Success);
                unrolled += changed;
            }
            for (uint32_t inputs : {1, 2})
                ASSERT_TRUE(DoneBy(shader, inputs) == before[inputs - 1])
                    << "seed " << seed << ", factor " << factor << "\n"
                    << text << "---- became\n"
                    << shader.Text();
        }
    }
    // Counts rounds that changed something, over all four factors. Without it the test would also
    // pass if no loop were ever unrolled.
    EXPECT_GT(unrolled, programs.Count());
}

TEST(RandomLoops, DoTheSameWhenTheyAreCut)
{
    const Seeds programs(1000);
    uint32_t cut = 0;
    for (const uint32_t seed : programs) {
        ILShader shader(LoopWriter(seed).Write());
        // Both the behaviour and the text are kept from before the split, as everything below
        // works on the same shader.
        const std::string before[] = {DoneBy(shader, 1), DoneBy(shader, 2)}, text = shader.Text();
        bool changed = false;
        ASSERT_EQ(LowerSwitches(shader.Split()), ErrorCode::Success);
        // Takes limits from 1 to 4 in turn, small enough that even these short loops get divided.
        ASSERT_EQ(DivideLongLoops(shader, 1 + seed % 4, changed), ErrorCode::Success);
        cut += changed;
        for (uint32_t inputs : {1, 2})
            ASSERT_TRUE(DoneBy(shader, inputs) == before[inputs - 1]) << "seed " << seed << "\n"
                                                                      << text << "---- became\n"
                                                                      << shader.Text();
    }
    // At least a quarter of the programs must really have been cut, or the comparisons would say
    // little.
    EXPECT_GT(cut, (programs.Count()) / 4);
}

} // namespace
} // namespace OXA
