// The interpreter that judges every kernel is itself judged here, on instruction words put together
// by hand and results worked out separately.
#include "kernel/code.h"
#include "shared/kernel/shared_units.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>

namespace OXA::TestTools {
namespace {

// Each case runs on every family with the same inputs in all eight channels. The answer is read
// from channel 5, so a result that reached only the first channels would not pass.
TEST(Interpreter, SingleOperationsWithAwkwardValues)
{
    struct Case
    {
        unsigned opcode, function;
        // The type belongs to the destination alone. Sources bring their own, which lets a float
        // go in and an integer come out.
        Type type;
        std::vector<std::pair<Type, uint32_t>> sources;
        // These are raw bits rather than a number, so that -0 and +0 differ and a float has to
        // match exactly.
        uint32_t expected;
    };
    const auto f = [](float value) { return std::pair{F32, Bits(value)}; };
    const auto s = [](int32_t value) { return std::pair{S32, static_cast<uint32_t>(value)}; };
    const auto u = [](uint32_t value) { return std::pair{U32, value}; };
    // The values sit at the edges of each rule. -1.5 is cut towards zero, 3e9 stops at the largest
    // S32, and 2.5 rounds to the even 2. 1e-39 is denormal and counts as 0. Floats from 16777216
    // on are 2 apart, so adding 1 is a tie that falls back, while adding 3 gives 16777219, a tie
    // that goes up to 16777220. A NaN loses against 2, and -0 counts as less than +0. A shift by
    // 33 moves one place. -7 divided by 2 is -3 with remainder -1.
    const Case cases[] = {
        {1, 0, S32, {f(-1.5f)}, ~0u},
        {1, 0, S32, {f(3e9f)}, 0x7FFFFFFF},
        {1, 0, U32, {f(-5)}, 0},
        {70, 0, F32, {f(2.5f)}, Bits(2)},
        {69, 0, F32, {f(-0.5f)}, Bits(-1)},
        {67, 0, F32, {f(-0.25f)}, Bits(0.75f)},
        {64, 0, F32, {f(1e-39f), f(0)}, 0},
        {64, 0, F32, {f(16777216), f(1)}, Bits(16777216)},
        {64, 0, F32, {f(16777216), f(3)}, Bits(16777220)},
        {2, 4, F32, {f(NAN), f(2)}, Bits(2)},
        {2, 5, F32, {f(0.0f), f(-0.0f)}, 0x80000000},
        {2, 4, S32, {s(-7), s(3)}, 3},
        {12, 0, U32, {u(0x80000000), u(31)}, ~0u},
        {8, 0, U32, {u(0x80000000), u(33)}, 0x40000000},
        {56, 1, F32, {f(-0.0f), f(0)}, Bits(-INFINITY)},
        {56, 12, S32, {s(-7), s(2)}, static_cast<uint32_t>(-3)},
        {56, 13, S32, {s(-7), s(2)}, ~0u},
        {56, 12, U32, {u(7), u(0)}, ~0u},
        {75, 0, U32, {u(0x8000)}, 16},
        {75, 0, U32, {s(-0x10000)}, 16},
        {76, 0, U32, {u(0x8000)}, 15},
        {75, 0, U32, {u(0)}, ~0u},
        {74, 0, U32, {u(0)}, 32},
        {23, 0, U32, {u(1)}, 0x80000000},
        {25, 0, U32, {u(8), u(4)}, 0xFF0},
        {19, 0, U32, {f(1)}, 0x3C00},
    };
    for (Family family : kFamilies)
        for (const Case& c : cases) {
            SCOPED_TRACE(testing::Message() << "opcode " << c.opcode << " function " << c.function);
            std::vector<Operand> operands;
            std::map<unsigned, std::vector<uint32_t>> registers;
            for (unsigned i = 0; i < c.sources.size(); ++i) {
                // Source i is read from register 2 + i. No case has more than two sources, so they
                // stay clear of register 10, which takes the result.
                operands.push_back(R(2 + i, c.sources[i].first));
                registers[2 + i].assign(8, c.sources[i].second);
            }
            NativeThread thread = Code(family)
                                      .Op(c.opcode, 8, R(10, c.type), operands, {.function = c.function})
                                      .Run(registers);
            EXPECT_EQ(thread.Register(10)[5], c.expected);
        }
}

// Eight channels run one loop for different numbers of rounds, so some have left it while others
// continue, skip to the next round or take either side of a branch. A round adds nothing when i %
// 4 is 0, 100 when it is 1, and i itself otherwise.
TEST(Interpreter, ChannelsOfALoopGoTheirOwnWays)
{
    // Channel 0 counts from 1 to 9 and collects 100 + 2 + 3 + 100 + 6 + 7 + 100 = 318. Channels 4
    // and 7 leave in their first round, since the increment has already taken them past the limit
    // (8 > 7 and 6 > 0). Channel 6 sees only 41 and ends with 100.
    const std::vector<uint32_t> start = {0, 1, 2, 3, 7, 12, 40, 5}, limits = {9, 9, 12, 3, 7, 30, 41, 0};
    for (Family family : kFamilies) {
        const unsigned i = 2, total = 3, limit = 4;
        Code code(family);
        // Jumps are in bytes, 16 to an instruction, counted from the jumping instruction itself:
        // number 2 leaves for 2 + 12 = 14, and 14 returns to 0. In number 9, jump leads to the
        // other side of the branch (12) and update to the place where both sides meet (13).
        // Whoever adds or removes an instruction must change every distance that spans it.
        code.Op(64, 8, R(i, S32), {R(i, S32), I(1, S32)})                            // 0 loop: ++i
            .Op(16, 8, A(0, F32), {R(i, S32), R(limit, S32)}, {.function = 3})       // 1
            .Op(40, 8, {}, {}, {.predicate = 1, .jump = 16 * 12, .update = 16 * 12}) // 2 leave when i > limit
            .Op(5, 8, R(5, U32), {R(i, U32), I(3)})                                  // 3
            .Op(16, 8, A(0, F32), {R(5, U32), I(0)}, {.flag = 1, .function = 1})     // 4
            .Op(34, 8, {}, {},
                {.flag = 1, .predicate = 1, .jump = 16 * 2, .update = 16 * 2})   // 5 if i % 4 == 0
            .Op(41, 8, {}, {}, {.jump = 16, .update = 16 * 8})                   // 6 continue
            .Op(37, 8, {}, {}, {.jump = 16 * 7})                                 // 7
            .Op(16, 8, A(0, F32), {R(5, U32), I(1)}, {.flag = 2, .function = 1}) // 8
            .Op(34, 8, {}, {},
                {.flag = 2, .predicate = 1, .jump = 16 * 3, .update = 16 * 4}) // 9 if i % 4 == 1
            .Op(64, 8, R(total, S32), {R(total, S32), I(100, S32)})            // 10
            .Op(36, 8, {}, {}, {.jump = 16 * 2, .update = 16 * 2})             // 11
            .Op(64, 8, R(total, S32), {R(total, S32), R(i, S32)})              // 12
            .Op(37, 8, {}, {}, {.jump = 16})                                   // 13
            .Op(39, 8, {}, {}, {.jump = -16 * 14});                            // 14
        // Register 3 needs its eight zeros because the program only adds to it. Bit 3 of the mask
        // is clear, so channel 3 takes no part.
        NativeThread thread =
            code.Run({{2, start}, {3, std::vector<uint32_t>(8)}, {4, limits}}, {}, 0b11110111);
        for (unsigned lane = 0; lane < 8; ++lane) {
            uint32_t expected = 0;
            // The count begins one above start because the program increments before it compares,
            // and the limit itself still takes part.
            for (int value = static_cast<int>(start[lane]) + 1;
                 lane != 3 && value <= static_cast<int>(limits[lane]); ++value)
                expected += value % 4 == 0 ? 0 : value % 4 == 1 ? 100 : value;
            EXPECT_EQ(thread.Register(3)[lane], expected) << "lane " << lane;
        }
        // The note is looked up only when the check fails, and then there is at least one to show.
        EXPECT_TRUE(thread.notes.empty()) << thread.notes[0];
    }
}

// The order of the three instructions matters: the first leaves a product in the accumulator, the
// second takes it up and yields the upper 32 bits, and the move then fetches the lower 32 bits
// from there.
TEST(Interpreter, WideProductsGoThroughTheAccumulator)
{
    const std::vector<uint32_t> a = {0, 1, ~0u, 0x7FFFFFFF, 0x80000000, 123456789, 0u - 987654321, 65536};
    const std::vector<uint32_t> b = {5, ~0u, ~0u, 0x7FFFFFFF, 0x80000000, 0u - 1000003, 77777777, 65537};
    for (Family family : kFamilies)
        for (Type type : {S32, U32}) {
            // Where IsNew holds, the first step multiplies by the low word of each dword only,
            // reached by stepping over every other word. The other families are given the whole
            // register.
            const Operand low = IsNew(family) ? R(11, U16, 0, kEveryOtherWord) : R(11, type);
            NativeThread thread =
                Code(family)
                    .Op(65, 8, A(0x20, type), {R(10, type), low})
                    .Op(73, 8, R(12, type), {R(10, type), R(11, type)}, {.accumulator = true})
                    .Op(1, 8, R(13, type), {A(0x20, type)})
                    .Run({{10, a}, {11, b}});
            for (unsigned lane = 0; lane < 8; ++lane) {
                // The sign changes only the upper half. In channel 2, ~0u times ~0u is
                // 0xFFFFFFFE00000001 for U32 and 1 for S32, so the lower half is 1 both times. The
                // factors are widened first to keep all 64 bits; even 0x80000000 squared as S32 is
                // 2^62 and fits.
                const uint64_t product = type == U32
                                             ? uint64_t{a[lane]} * b[lane]
                                             : static_cast<uint64_t>(int64_t{static_cast<int32_t>(a[lane])} *
                                                                     static_cast<int32_t>(b[lane]));
                EXPECT_EQ(thread.Register(12)[lane], product >> 32);
                EXPECT_EQ(thread.Register(13)[lane], static_cast<uint32_t>(product));
            }
        }
}

TEST(Interpreter, SwizzlesMasksAndReplicatedPredicatesOfBothVertices)
{
    // A register holds two vertices of four components. In both, w of a is greater than w of b (4
    // > 0.5 and 2 > 1) while x is not (1 < 2 and -1 < 4), so x of the result moves only if the
    // flag of w decides for the whole vertex.
    const std::vector<float> a = {1, 2, 3, 4, -1, 0.5f, 8, 2}, b = {2, 0, -1, 0.5f, 4, 4, 0.25f, 1};
    for (Family family : kFamilies) {
        Operand reversed = V(2, "wzyx");
        reversed.negate = true;
        Operand null = A(0, F32);
        // Register 10 starts as 9 throughout and is filled in pieces: mask 2 writes y, mask 4
        // writes z, and mask 9 writes x and w under the predicate. The comparison must precede
        // that move, which depends on its flags.
        NativeThread thread =
            Code(family)
                .Op(84, 8, Masked(10, 2), {V(2), V(3)}, {.align16 = true})
                .Op(85, 8, Masked(10, 4), {reversed, V(3)}, {.align16 = true})
                .Op(16, 8, null, {V(2), V(3)}, {.flag = 1, .function = 3, .align16 = true})
                .Op(1, 8, Masked(10, 9), {V(3, "yyyy")}, {.flag = 1, .predicate = 5, .align16 = true})
                .Op(64, 8, R(11), {V(2), I(0x48403000, S8)}, {.align16 = true}) // + (0, 1, 2, 3)
                .Run({{2, Dwords(a)}, {3, Dwords(b)}, {10, Dwords(std::vector<float>(8, 9))}});
        for (unsigned vertex : {0, 4}) {
            const float *x = &a[vertex], *y = &b[vertex];
            const float moved = x[3] > y[3] ? y[1] : 9;
            // In the first vertex y is 2 + 0 - 3 + 2 = 1. For z, a is reversed and negated, and
            // b's w is added without a factor: -(8 + 0 - 2) + 0.5 = -5.5.
            const float expected[] = {moved, x[0] * y[0] + x[1] * y[1] + x[2] * y[2] + x[3] * y[3],
                                      -(x[3] * y[0] + x[2] * y[1] + x[1] * y[2]) + y[3], moved};
            for (unsigned c = 0; c < 4; ++c) {
                EXPECT_EQ(thread.Floats(10)[vertex + c], expected[c]);
                EXPECT_EQ(thread.Floats(11)[vertex + c], x[c] + static_cast<float>(c));
            }
        }
    }
}

TEST(Interpreter, IndexedRegistersAndBufferMessages)
{
    // These byte offsets serve twice, as places in the table held by registers 20 to 23 and as
    // addresses in the buffer.
    const std::vector<uint32_t> offsets = {0, 4, 36, 64, 28, 100, 8, 32};
    std::vector<uint32_t> table(32);
    for (unsigned i = 0; i < 32; ++i)
        table[i] = 1000 + i;
    for (Family family : kFamilies) {
        SharedUnits units;
        std::vector<uint8_t>& memory = units.surfaces[3].bytes;
        for (uint32_t i = 0; i < 64; ++i)
            for (unsigned byte = 0; byte < 4; ++byte)
                memory.push_back(byte ? 0 : i);
        const bool isA = family == Family::A;
        const uint32_t read = isA ? 5 : 1, write = isA ? 13 : 9, eight = 2 << 12;
        const Options send{.function = isA ? 10u : 12u};
        Operand indexed = R(0, U32);
        indexed.addressPerLane = true;
        // A register has 32 bytes, so 20 * 32 is where register 20 begins, and 0x10001 repeats
        // that in both words of the constant. Channel 2 gets 640 + 36 = 676, which is byte 4 of
        // register 21 and so table[9]. The read has to come before the write: channel 5 reads
        // bytes 100 to 107, which channels 0 and 1 then overwrite.
        NativeThread thread =
            Code(family)
                .Op(64, 8, A(0x10, U16), {R(5, U16, 0, kEveryOtherWord), I(20 * 32 * 0x10001, U16)},
                    {.noMask = true})
                .Op(1, 8, R(6, U32), {indexed})
                .Op(49, 8, R(30, U32), {R(5, U32), I(3 | read << 14 | eight | 0xC << 8 | 1 << 25 | 2 << 20)},
                    send)
                .Op(64, 8, R(40, U32), {R(5, U32), I(100)})
                .Op(64, 8, R(41, U32), {R(30, U32), R(31, U32)})
                .Op(49, 8, A(0), {R(40, U32), I(3 | write << 14 | eight | 0xE << 8 | 2 << 25)}, send)
                .Run({{5, offsets}, {20, table}, {6, std::vector<uint32_t>(8, 7)}}, units.Target(), 0x7F);
        std::vector<uint8_t> expected(256);
        for (unsigned i = 0; i < 64; ++i)
            expected[4 * i] = i;
        for (unsigned lane = 0; lane < 7; ++lane) {
            EXPECT_EQ(thread.Register(6)[lane], table[offsets[lane] / 4]);
            // The read returns the numbers offset / 4 and offset / 4 + 1, whose sum is offset / 2
            // + 1. For offset 36 that is 9 + 10 = 19, stored at byte 136. No sum exceeds 51, so
            // one byte of each dword tells all.
            expected[100 + offsets[lane]] = offsets[lane] / 2 + 1;
        }
        // The mask 0x7F leaves out channel 7, which keeps the 7 put there beforehand.
        EXPECT_EQ(thread.Register(6)[7], 7u);
        EXPECT_EQ(memory, expected);
    }
}

// An instruction of FamA counts 64-bit channels by halves: it has four of them here, and as many flags.
TEST(Interpreter, PredicatesOfWideValues)
{
    // Taken in pairs these are four denormal doubles, so a move that flushed them to zero would be
    // noticed.
    const std::vector<uint32_t> values = {1, 2, 3, 4, 5, 6, 7, 8};
    const NativeThread thread =
        Code(Family::A)
            .Op(1, 1, A(0x30, U32), {I(0)}, {.noMask = true})
            .Op(1, 8, R(10, F64), {R(2, F64)},
                {.nibble = 1, .quarter = 1, .flag = 1, .predicate = 1, .inverse = true})
            .Run({{2, values}}, {}, 0xFFFF);
    EXPECT_TRUE(std::ranges::equal(thread.Register(10), values));
}

// Beside 32-bit values each half has a dword to itself, even if these are constants.
TEST(Interpreter, SpreadsHalvesBesideWiderConstants)
{
    Operand halves = Masked(10, 15);
    halves.type = F16;
    const NativeThread thread = Code(Family::C)
                                    .Op(1, 8, halves, {I(Bits(1), F32)}, {.align16 = true})
                                    .Run({{10, std::vector<uint32_t>(8)}});
    // Packed halves fill the first four dwords in pairs and leave the rest at 0. Otherwise each of
    // the eight dwords has 0x3C00, the half 1, in its lower word and keeps 0 above it.
    const bool isPacked = thread.halfSpacing == 2;
    for (uint32_t i = 0; i < 8; ++i)
        EXPECT_EQ(thread.Register(10)[i], !isPacked ? 0x3C00u : i < 4 ? 0x3C003C00u : 0);
}

TEST(Interpreter, RefusesWhatHasNoMeaning)
{
    // An empty string means that the program ran to its end. Only registers 2 and 3 have values,
    // and an exception of another kind is not caught here, so it fails the test.
    const auto refused = [](Code code) {
        try {
            code.Run({{2, std::vector<uint32_t>(8)}, {3, std::vector<uint32_t>(8)}});
            return std::string();
        } catch (const std::runtime_error& error) {
            return std::string(error.what());
        }
    };
    EXPECT_NE(refused(Code(Family::A).Op(66, 8, R(1), {R(2), R(3)})), "");
    EXPECT_NE(refused(Code(Family::A).Op(2, 8, R(1), {R(2), R(3)})), "") << "select without predicate";
    EXPECT_NE(refused(Code(Family::A).Op(46, 8)), "") << "goto does not exist there";
    EXPECT_NE(refused(Code(Family::A).Op(1, 16, R(127), {R(2)}, {.noMask = true})), "")
        << "beyond the registers";
    EXPECT_NE(refused(Code(Family::A).Op(49, 8, A(0), {R(2), I(0x02000000)}, {.function = 3})), "")
        << "nobody answers";

    constexpr unsigned kFirst = 1, kSecond = 2;
    for (const Family family : kFamilies) {
        const auto write = [&](unsigned reg, unsigned dependency) {
            return Code(family).Op(1, 8, R(reg), {R(2)}, {.dependency = dependency});
        };
        // A write marked kFirst opens a chain on register 10 and one marked kSecond closes it.
        // Other registers may be written in between, and register 10 may be read again afterwards.
        EXPECT_EQ(refused(write(10, kFirst)
                              .Op(1, 8, R(11), {R(2)})
                              .Op(1, 8, R(10), {R(3)}, {.dependency = kSecond})
                              .Op(1, 8, R(12), {R(10)})),
                  "");
        EXPECT_NE(refused(write(10, kFirst).Op(1, 8, R(11), {R(10)})), "") << "nobody sets the register free";
        EXPECT_NE(refused(write(10, kSecond)), "") << "an earlier message may still write it";

        // All leave a loop, and execution goes on at its end or in front of that.
        for (const int place : {1, 2}) {
            // The break has no predicate, so no channel stays in the loop. Place 2 is the loop's
            // last instruction, where update points too, and is accepted. Place 1 is the move in
            // front of it, which would run with noMask although every channel has left, and must
            // be refused.
            const std::string fault = refused(Code(family)
                                                  .Op(40, 8, {}, {}, {.jump = 16 * place, .update = 16 * 2})
                                                  .Op(1, 8, R(10), {R(2)}, {.noMask = true})
                                                  .Op(39, 8, {}, {}, {.jump = -16 * 2}));
            EXPECT_EQ(fault.empty(), place == 2) << fault;
        }
    }
}

} // namespace
} // namespace OXA::TestTools
