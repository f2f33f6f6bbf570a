// Every rule of the chips finds its breach: an instruction that they take, with one thing about it changed.
#include "kernel/code.h"
#include "shared/kernel/rules.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Builds small kernels from tables of instructions and has FindBreach judge them: a good kernel
// has to give an empty answer, and after one change the answer has to start with the rule that was
// broken. KernelOf assembles the lines of a case, ChipWith makes the chip, and the case's own
// function spoils a copy of the lines. The first table holds single instructions, the second
// sequences in which order, distance or pairing matters. Rules that belong to a workaround are
// tried on a chip that has it and on one that doesn't. The last checks turn to the bytes between
// and behind kernels.
struct Line
{
    unsigned opcode, lanes;
    // Stays empty for the branches in the tables. That differs from A(0), which is an operand and
    // stands for a result that nobody keeps.
    std::optional<Operand> to;
    std::vector<Operand> from;
    Options options = {};
};

// Two registers are filled, one of them is sent at the end.
std::vector<uint8_t> KernelOf(Family family, const std::vector<Line>& lines, size_t space = 512)
{
    Code code(family);
    for (const Line& line : lines)
        code.Op(line.opcode, line.lanes, line.to, line.from, line.options);
    // The lines under test are followed by a closing message. One of the long cases relies on
    // that: when its second send is removed, this is the next message behind the marked one.
    std::vector<uint8_t> bytes = code.End();
    // The added bytes are zeros. They belong to what is checked, as a kernel with too few of them
    // behind it is refused.
    bytes.resize(bytes.size() + space);
    return bytes;
}

// Without a fault the table stays empty, so the chip is held to the general rules of its family
// alone.
KernelChip ChipWith(Family family, std::optional<Workaround> fault = {})
{
    WorkaroundTable faults{};
    if (fault)
        faults.Set(*fault);
    PLATFORM_STR platform{};
    // The cast keeps the number, so Family has to count its members as RenderCoreFamily does;
    // otherwise a case would be judged by the rules of another chip.
    platform.renderCore = static_cast<RenderCoreFamily>(family);
    return KernelChip(platform, faults);
}

constexpr Options kSwitches{.thread = 2};
const Operand kNull = A(0, F32), kAccumulatorRegister = A(kAccumulator), kAddress = A(kAddressRegister),
              kControl = A(kControlRegister);

Operand AtAnAddress(Operand operand)
{
    operand.addressPerLane = true;
    return operand;
}

struct Case
{
    // Compared with the start of the answer, so details may follow it. A text may stand in several
    // cases where a rule can be broken in more than one way, as the one on the accumulator's eight
    // lanes of integers does.
    const char* rule;
    Family family;
    // Has to pass on the same chip that refuses the spoiled line, or the refusal would prove
    // nothing about the change.
    Line good;
    // The lambdas capture nothing, so they convert to a plain function pointer. The line is
    // changed in place, which is why the test hands over a copy.
    void (*spoil)(Line& line);
    // Set for the rules that hold just where the chip has this workaround. In this table their
    // texts begin with "this chip", and the test relies on that.
    std::optional<Workaround> fault = {};
};

// A register has 32 bytes, so 16 lanes of 32 bits fill two: from 126 they end with 127, from 127
// they would need a register 128. In descriptors, the bits from 25 on count the payload's
// registers and bits 20 to 24 those of the answer: 0x04100000 sends 126 and 127, 0x06100000 would
// send one more. In the case of the lower and upper half, the changed line writes register 5 with
// its lower lanes while the upper ones read it. Quarter 1 begins at lane 8, which is no multiple
// of 16.
const Case kCases[] = {
    {"a group of lanes begins at a multiple of its size",
     Family::C,
     {1, 16, R(2), {R(4)}, {.quarter = 2}},
     [](Line& line) { line.options.quarter = 1; }},
    {"lanes from 16 on name flags by the register alone",
     Family::D,
     {1, 8, R(2), {R(4)}, {.quarter = 2, .predicate = 1}},
     [](Line& line) { line.options.flag = 1; }},
    {"branches go by the mask",
     Family::B,
     {37, 8, {}, {}, {.jump = 16}},
     [](Line& line) { line.options.noMask = true; }},
    {"an immediate of 16 bits stands in both halves",
     Family::A,
     {1, 8, R(2, U16), {I(0x50005, U16)}},
     [](Line& line) { line.from[0].immediate = 5; }},
    {"an opcode has conditions of its own",
     Family::C,
     {5, 8, R(2, U32), {R(3, U32), R(4, U32)}, {.function = 2}},
     [](Line& line) { line.options.function = 3; }},
    {"an opcode has conditions of its own",
     Family::A,
     {16, 8, R(2), {R(3), R(4)}, {.function = 5}},
     [](Line& line) { line.options.function = 0; }},
    {"a select goes by a flag or by a condition",
     Family::A,
     {2, 8, R(2), {R(3), R(4)}, {.function = 5}},
     [](Line& line) { line.options.predicate = 1; }},
    {"messages alone keep the thread running",
     Family::A,
     {1, 8, R(2), {R(4)}},
     [](Line& line) { line.options.thread = 1; }},

    {"operands end with the last register",
     Family::B,
     {1, 16, R(2), {R(126)}},
     [](Line& line) { line.from[0].reg = 127; }},
    {"an operand covers two registers at most",
     Family::C,
     {1, 16, R(2), {R(4, U16, 0, kEveryOtherWord)}},
     [](Line& line) { line.from[0].type = U32; }},
    {"an operand in two registers has half of its lanes in each",
     Family::D,
     {64, 8, R(2), {R(4, F32, 16), R(6)}},
     [](Line& line) { line.from[0].byte = 4; }},
    {"sixteen lanes read no more registers than they write",
     Family::A,
     {64, 16, R(2), {R(4), R(6)}},
     [](Line& line) { line.to->type = U16; }},
    {"the lower half of the lanes writes nothing that the upper half reads",
     Family::C,
     {64, 16, R(4), {R(4), R(6)}},
     [](Line& line) { line.to->reg = 5; }},
    {"elements begin at a multiple of their size, and long ones at a dword",
     Family::B,
     {1, 1, R(2), {R(4, F32, 4)}},
     [](Line& line) { line.from[0].byte = 6; }},
    {"narrow results lie as far apart as what they are computed from",
     Family::C,
     {64, 8, R(2, U32), {R(4, U32), R(6, U32)}},
     [](Line& line) { line.to->type = U16; }},
    {"one source at most lies at an address",
     Family::D,
     {64, 8, R(2), {AtAnAddress(R(4)), R(6)}},
     [](Line& line) { line.from[1] = AtAnAddress(R(6)); }},
    {"rows of a source fit into the instruction",
     Family::C,
     {1, 8, R(2), {R(4, F32, 0, 0x8D)}},
     [](Line& line) { line.lanes = 4; }},
    {"the address register has eight elements, and sixteen from FamC on",
     Family::A,
     {1, 1, kAddress, {R(4, U32)}},
     [](Line& line) { line.to->byte = 16; }},
    {"who touches the control register lets the thread switch",
     Family::D,
     {1, 1, kControl, {R(4, U32)}, kSwitches},
     [](Line& line) { line.options.thread = 0; }},

    {"floats don't meet integers",
     Family::B,
     {64, 8, R(2), {R(3), R(4)}},
     [](Line& line) { line.from[1].type = S32; }},
    {"logic takes integers",
     Family::A,
     {6, 8, R(2, U32), {R(3, U32), R(4, U32)}},
     [](Line& line) { line.from[0].type = F32; }},
    {"functions of one number have no second one",
     Family::C,
     {56, 8, R(2), {R(3), kNull}, {.function = 1}},
     [](Line& line) { line.from[1] = R(4); }},
    {"functions of halves take them as vectors, for eight lanes",
     Family::D,
     {56, 8, R(2, F16), {V(4), kNull}, {.function = 2, .align16 = true}},
     [](Line& line) { line.lanes = 16; }},
    {"integers are divided for eight lanes",
     Family::D,
     {56, 8, R(2, U32), {R(4, U32), R(6, U32)}, {.function = 12}},
     [](Line& line) { line.lanes = 16; }},
    {"integers are divided as they are",
     Family::B,
     {56, 8, R(2, S32), {R(4, S32), R(6, S32)}, {.function = 12}},
     [](Line& line) { line.from[0].negate = true; }},
    {"other functions take floats",
     Family::A,
     {56, 8, R(2), {R(3), kNull}, {.function = 5}},
     [](Line& line) { line.from[0].type = U32; }},
    {"the accumulator has eight lanes of integers",
     Family::C,
     {78, 8, R(2, U32), {R(4, U32), R(6, U32)}, {.accumulator = true}},
     [](Line& line) { line.lanes = 16; }},
    {"the accumulator has eight lanes of integers",
     Family::D,
     {1, 8, R(2, U32), {kAccumulatorRegister}},
     [](Line& line) { line.lanes = 16; }},
    {"the accumulator has eight lanes of integers",
     Family::C,
     {2, 8, A(kAccumulator, S32), {R(4, S32), R(6, S32)}, {.function = 5}},
     [](Line& line) { line.lanes = 16; }},
    {"before FamC, the accumulator serves the lower half of sixteen lanes",
     Family::B,
     {78, 8, R(2, U32), {R(4, U32), R(6, U32)}, {.quarter = 2, .accumulator = true}},
     [](Line& line) { line.options.quarter = 3; }},
    {"this chip's accumulator has eight lanes",
     Family::D,
     {64, 8, R(2), {R(4), R(6)}, {.accumulator = true}},
     [](Line& line) { line.lanes = 16; },
     Workaround::AccumulatorInHalves},

    {"a message has a payload in general registers",
     Family::A,
     {49, 8, R(2, U32), {R(3, U32), I(0x02100000)}, {.function = 2}},
     [](Line& line) { line.from[1].immediate = 0x00100000; }},
    {"payloads and answers end with the last register",
     Family::B,
     {49, 8, R(2, U32), {R(126, U32), I(0x04100000)}, {.function = 2}},
     [](Line& line) { line.from[1].immediate = 0x06100000; }},
    {"an answer has a place, and only an answer has one",
     Family::C,
     {49, 8, R(2, U32), {R(3, U32), I(0x02100000)}, {.function = 2}},
     [](Line& line) { line.to = A(0); }},
    {"texels with gradients and those of views go to eight lanes at a time",
     Family::C,
     {49, 16, R(2, U32), {R(3, U32), I(0x16840000)}, {.function = 2}},
     [](Line& line) { line.from[1].immediate = 0x16844000; }},
    {"requests of sixteen texels have eleven registers at most",
     Family::D,
     {49, 16, R(2, U32), {R(3, U32), I(0x16800000)}, {.function = 2}},
     [](Line& line) { line.from[1].immediate = 0x18800000; }},

    {"this chip compares for eight lanes",
     Family::B,
     {16, 8, R(2), {R(4), R(6)}, {.function = 1}},
     [](Line& line) { line.lanes = 16; },
     Workaround::FlagWritesInHalves},
    {"this chip lets the thread switch where a compare has no result",
     Family::A,
     {16, 8, kNull, {R(4), R(6)}, {.function = 1, .thread = 2}},
     [](Line& line) { line.options.thread = 0; },
     Workaround::SwitchAfterFlagCompare},
    {"this chip makes whole numbers of halves for eight lanes",
     Family::D,
     {1, 8, R(2), {R(4, F16)}},
     [](Line& line) { line.lanes = 16; },
     Workaround::MixedPackingInHalves},
    {"this chip rounds to halves side by side for eight lanes",
     Family::D,
     {1, 8, R(2, F16), {R(4)}},
     [](Line& line) { line.lanes = 16; },
     Workaround::NoRoundedHalvesAtSimd16},
    {"this chip makes bit fields for eight lanes",
     Family::C,
     {25, 8, R(2, U32), {R(4, U32), R(6, U32)}},
     [](Line& line) { line.lanes = 16; },
     Workaround::BitFieldInsertInHalves},
    {"this chip has no sum of two products",
     Family::A,
     {86, 8, R(2), {V(4), V(6)}, {.align16 = true}},
     [](Line& line) { line.opcode = 87; },
     Workaround::Dot2AsDot3},
    {"this chip has no powers",
     Family::A,
     {56, 8, R(2), {R(4), R(6)}, {.function = 9}},
     [](Line& line) { line.options.function = 10; },
     Workaround::PowerThroughLogarithm},
    {"this chip has no macros for divisions and roots",
     Family::C,
     {56, 8, R(2), {R(4), R(6)}, {.function = 9}},
     [](Line& line) { line.options.function = 14; },
     Workaround::NoMacroDivide},
    {"this chip takes logarithms, powers and quotients of one size",
     Family::D,
     {56, 8, R(2), {V(4), kNull}, {.function = 2, .align16 = true}},
     [](Line& line) { line.to->type = F16; },
     Workaround::LogarithmOfOneSize},
    {"this chip makes halves of floats lane by lane",
     Family::C,
     {1, 8, R(2, F32), {V(4)}, {.align16 = true}},
     [](Line& line) { line.to->type = F16; },
     Workaround::FloatToHalfAlign1},
    {"this chip chooses among halves as they are",
     Family::D,
     {2, 8, R(2, F16), {R(4, F16), R(6, F16)}, {.function = 4}},
     [](Line& line) { line.from[0].negate = true; },
     Workaround::NoSignedHalvesInChoices},
    {"this chip takes no half as the second immediate",
     Family::D,
     {64, 8, R(2), {R(4), I(0, F32)}},
     [](Line& line) { line.from[1].type = ImmediateF16; },
     Workaround::NoHalfSecondImmediate},
    {"this chip multiplies whole integers by plain ones",
     Family::C,
     {65, 8, kAccumulatorRegister, {R(4, U32), R(6, U16, 0, kEveryOtherWord)}},
     [](Line& line) { line.from[1].negate = true; },
     Workaround::NoWideMultiplyModifiers},
    {"this chip compares no texels with gradients",
     Family::B,
     {49, 8, R(2, U32), {R(3, U32), I(0x02120000)}, {.function = 2}},
     [](Line& line) { line.from[1].immediate = 0x02134000; },
     Workaround::GradientCompareEmulated},
    {"this chip returns halves to sixteen lanes that sent a header",
     Family::D,
     {49, 16, R(2, U32), {R(3, U32), I(0x46880000)}, {.function = 2}},
     [](Line& line) { line.from[1].immediate = 0x44800000; },
     Workaround::PackedSampleNeedsHeader},
};

TEST(Rules, FindWhatChipsRefuse)
{
    for (const Case& c : kCases) {
        const KernelChip chip = ChipWith(c.family, c.fault);
        Line line = c.good;
        EXPECT_EQ(FindBreach(KernelOf(c.family, {line}), chip), "") << c.rule;
        c.spoil(line);
        EXPECT_THAT(FindBreach(KernelOf(c.family, {line}), chip), StartsWith(c.rule));
        if (c.fault) {
            // The spoiled line may still break a general rule of its family, so an empty answer
            // isn't asked for. It is enough that the text doesn't speak of "this chip", which
            // would mean that the workaround's rule applies without its entry in the table.
            EXPECT_THAT(FindBreach(KernelOf(c.family, {line}), ChipWith(c.family)),
                        testing::Not(HasSubstr("this chip")));
        }
    }
}

// --- Several lines

const Options kIf{.predicate = 1, .jump = 48, .update = 48}, kEndIf{.jump = 16};
// kMove writes register 2 and reads 4. kFar keeps away from registers 2 to 5, which the marked
// pairs of writes use, so it can stand between them without disturbing what they depend on.
const Line kMove{1, 8, R(2), {R(4)}}, kFar{1, 8, R(12), {R(14)}};

Line Send(unsigned target, unsigned payload, unsigned answer, const Options& options = {}, unsigned type = 0)
{
    // 0x02180000 is one register of payload (1 << 25), one of answer (1 << 20) and a header (1 <<
    // 19). The answer matters to the cases with fences: a later instruction waits for it by
    // reading its register.
    Line line{49, 8, R(answer, U32), {R(payload, U32), I(0x02180000 | type << 14)}, options};
    // Replaces any function that the caller's options hold; for a send, this field names the
    // target.
    line.options.function = target;
    return line;
}
Line End(unsigned target, unsigned payload)
{
    // The descriptor has a zero where the answer's registers are counted, so the destination must
    // be A(0): a place without an answer would be a breach of its own.
    return {49, 8, A(0), {R(payload, U32), I(0x82000010)}, {.function = target}};
}
// Jumps by adding to the instruction pointer, counted from the start of this very instruction.
// With 16 bytes to an instruction, GoOn(16) leads to the next one and GoOn(32) leaves one out. A
// single lane without the mask moves the thread whichever lanes are on.
Line GoOn(int bytes)
{
    return {64,
            1,
            A(kInstructionPointer),
            {A(kInstructionPointer), I(static_cast<uint32_t>(bytes))},
            {.noMask = true}};
}
struct LongCase
{
    const char* rule;
    Family family;
    std::vector<Line> good;
    void (*spoil)(std::vector<Line>& lines);
    // Unlike in the first table, a workaround's rule may share its text with a general one, as it
    // does for payloads that are left to later messages.
    std::optional<Workaround> fault = {};
};
// Puts the read at an address right behind the branch; in the good order a plain move keeps them
// apart.
void SwapInner(std::vector<Line>& lines) { std::swap(lines[1], lines[2]); }

// Distances count from the branch itself, 16 bytes to an instruction. kIf at byte 0 leads to the
// end at 48, so 32 names a move instead and 40 falls inside an instruction. The inner end at 32
// leads to 48; with a jump of 32 it would reach 64, past the outer end. The branch at byte 32 that
// goes back by 32 reaches the first of two joined sends, by 16 the second. Moving an answer's
// register onto itself waits for the fence, so the send has to stand behind both moves.
const LongCase kLongCases[] = {
    {"branches name the ends",
     Family::A,
     {{34, 8, {}, {}, kIf}, kMove, kMove, {37, 8, {}, {}, kEndIf}},
     [](std::vector<Line>& lines) { lines[0].options.update = 32; }},
    {"branches lead to",
     Family::D,
     {{34, 8, {}, {}, kIf}, kMove, kMove, {37, 8, {}, {}, kEndIf}},
     [](std::vector<Line>& lines) { lines[0].options.jump = 40; }},
    {"no jump passes a place where lanes wait",
     Family::B,
     {{34, 8, {}, {}, kIf},
      {34, 8, {}, {}, {.predicate = 1, .jump = 16, .update = 16}},
      {37, 8, {}, {}, kEndIf},
      {37, 8, {}, {}, kEndIf}},
     [](std::vector<Line>& lines) { lines[2].options.jump = 32; }},
    {"no jump passes a place where lanes wait",
     Family::D,
     {{46, 8, {}, {}, {.predicate = 1, .jump = 16, .update = 32}},
      {47, 8, {}, {}, kEndIf},
      {47, 8, {}, {}, kEndIf}},
     [](std::vector<Line>& lines) {
         // Stands at byte 16 and jumps to 48, past byte 32, which the first branch names in its
         // update and where its lanes wait.
         lines[1] = {46, 8, {}, {}, {.predicate = 1, .jump = 32, .update = 32}};
     }},
    {"no end of a branch leads past others",
     Family::C,
     {{34, 8, {}, {}, {.predicate = 1, .jump = 16, .update = 16}},
      {37, 8, {}, {}, kEndIf},
      {34, 8, {}, {}, {.predicate = 1, .jump = 16, .update = 16}},
      {37, 8, {}, {}, kEndIf},
      kMove},
     [](std::vector<Line>& lines) { lines[1].options.jump = 48; }},
    {"a thread ends whatever its lanes do",
     Family::C,
     {End(7, 127)},
     [](std::vector<Line>& lines) { lines[0].options.predicate = 1; }},
    {"this chip reads no address right behind a branch",
     Family::C,
     {{34, 8, {}, {}, kIf}, kMove, {1, 8, R(2), {AtAnAddress(R(4))}}, {37, 8, {}, {}, kEndIf}},
     SwapInner,
     Workaround::NopAfterBranchToIndirect},

    {"no branch leads between messages that go together",
     Family::A,
     {Send(2, 3, 4, {.thread = 1}), Send(2, 3, 5), {39, 8, {}, {}, {.predicate = 1, .jump = -32}}},
     [](std::vector<Line>& lines) { lines[2].options.jump = -16; }},
    {"nothing is sent before a fence has answered",
     Family::A,
     {Send(10, 3, 4, {}, 7),
      Send(5, 3, 5, {}, 7),
      Send(10, 3, 7, {}, 16), // to scratch memory, which no other thread sees
      {1, 8, R(4, U32), {R(4, U32)}},
      {1, 8, R(5, U32), {R(5, U32)}},
      Send(2, 3, 6)},
     [](std::vector<Line>& lines) { std::swap(lines[4], lines[5]); }},
    {"nothing is sent before a fence has answered", // behind a block that was too long to stand there
     Family::B,
     {Send(10, 3, 4, {}, 7), GoOn(32), Send(2, 3, 5), {1, 8, R(4, U32), {R(4, U32)}}},
     [](std::vector<Line>& lines) { lines[1] = GoOn(16); }},
    {"who leaves its payload to later messages",
     Family::D,
     {Send(2, 3, 4, {.accumulator = true}), kMove, Send(2, 3, 5)},
     [](std::vector<Line>& lines) { lines[1].to->reg = 3; }},
    {"who leaves its payload to later messages",
     Family::D,
     {Send(2, 3, 4, {.accumulator = true}),
      {34, 8, {}, {}, kIf},
      kMove,
      kMove,
      {37, 8, {}, {}, kEndIf},
      Send(2, 3, 5)},
     [](std::vector<Line>& lines) { lines[2] = Send(7, 120, 6); }},
    {"who leaves its payload to later messages",
     Family::D,
     {Send(7, 127, 4, {.accumulator = true}), Send(7, 127, 5)},
     [](std::vector<Line>& lines) { lines.pop_back(); },
     Workaround::NoReuseMarkBeforeThreadEnd},
    {"only alike and independent writes",
     Family::A,
     {{1, 4, R(2), {R(4)}, {.dependency = 1}}, kFar, {1, 4, R(2, F32, 16), {R(5)}, {.dependency = 2}}},
     [](std::vector<Line>& lines) { lines[2].from[0].reg = 2; }},
    {"only alike and independent writes",
     Family::D,
     {{1, 4, R(2), {R(4)}, {.dependency = 1}}, kFar, {1, 4, R(2, F32, 16), {R(5)}, {.dependency = 2}}},
     [](std::vector<Line>& lines) { lines[2].options.predicate = 1; }},
    {"only alike and independent writes", // of 64 bits, which take longer
     Family::C,
     {{1, 4, R(2, S64), {R(4, S64)}, {.dependency = 1}}, {1, 4, R(2, S64), {R(5, S64)}, {.dependency = 2}}},
     [](std::vector<Line>& lines) {
         // Both types become 32 bits wide, so that the second write is a plain one and no
         // conversion. It then fills 16 bytes of register 2, while the first fills 32, and the two
         // are no longer alike.
         lines[1].from[0].type = S32;
         lines[1].to = R(2, S32, 0);
     }},
    {"this chip's threads switch at flags and addresses that nobody reads",
     Family::D,
     {{16, 8, kNull, {R(4), R(6)}, {.function = 1, .thread = 2}}, kMove, End(5, 120)},
     [](std::vector<Line>& lines) { lines[0].options.thread = 0; },
     Workaround::MarksWritesBeforeThreadEnd},
};

TEST(Rules, FindWhatStandsInTheWrongPlace)
{
    for (const LongCase& c : kLongCases) {
        const KernelChip chip = ChipWith(c.family, c.fault);
        std::vector<Line> lines = c.good;
        EXPECT_EQ(FindBreach(KernelOf(c.family, lines), chip), "") << c.rule;
        c.spoil(lines);
        EXPECT_THAT(FindBreach(KernelOf(c.family, lines), chip), StartsWith(c.rule));
        if (c.fault) {
            // Stricter than for single lines: on a chip without the workaround, the spoiled
            // sequence has to pass altogether, so a change here mustn't break a general rule by
            // the way.
            EXPECT_EQ(FindBreach(KernelOf(c.family, lines), ChipWith(c.family)), "") << c.rule;
        }
    }
    // Kernels that were joined have as much between them.
    std::vector<uint8_t> joined = KernelOf(Family::A, {kMove});
    // The breach lies in the second kernel alone, where 16 lanes start at register 127. Finding it
    // shows that the check goes on behind the end of the first kernel and the zeros that follow
    // it.
    for (const uint8_t byte : KernelOf(Family::A, {{1, 16, R(2), {R(127)}}}))
        joined.push_back(byte);
    EXPECT_THAT(FindBreach(joined, ChipWith(Family::A)), StartsWith("operands end with the last register"));
    // 496 is one instruction of 16 bytes less than the default, which passes for the same line in
    // the first half of the joined kernels.
    EXPECT_THAT(FindBreach(KernelOf(Family::A, {kMove}, 496), ChipWith(Family::A)), StartsWith("512 bytes"));
}

} // namespace
} // namespace OXA::TestTools
