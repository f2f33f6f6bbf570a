// Threads of a group see what the others wrote before a barrier, if it isn't in a cache still.
#include "kernel/messages.h"
#include "shared/kernel/thread_group.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

constexpr unsigned kThreads = 3;
constexpr uint32_t kShared = 254, kBuffer = 3, kEight = 2 << 12, kOne = 0xE << 8;
constexpr uint32_t kBarrier = 0x02008004;

// The defaults describe an exchange through shared memory: one barrier message, a wait for the
// others and no fence.
struct Way
{
    uint32_t place = kShared;
    bool hasFence = false, awaitsFence = false, awaitsOthers = true;
    uint32_t barrierMessages = 1;
};

// Each thread stores its number, waits, and reads its neighbour's.
Code Exchange(Family family, const Way& way)
{
    constexpr uint32_t kFence = 7 << 14 | kHeader | 1 << 25, kFenceAnswer = 22;
    const bool isA = family == Family::A;
    const Options port{.function = isA ? 10u : 12u};
    const uint32_t read = (isA ? 5 : 1) << 14, write = (isA ? 13 : 9) << 14;
    Code code(family);
    // Two registers of payload: the addresses in register 10 and the values in 11.
    code.Op(49, 8, A(0), {R(10, U32, 0, 0), I(write | way.place | kEight | kOne | 2 << 25)}, port);
    if (way.hasFence)
        code.Op(49, 8, R(kFenceAnswer, U32), {R(3, U32, 0, 0), I(kFence | Returns(1))},
                {.noMask = true, .function = 10});
    // The copy goes nowhere. Reading the fence's answer is what makes the thread wait until it has
    // arrived.
    if (way.awaitsFence)
        code.Op(1, 8, A(0, U32), {R(kFenceAnswer, U32)}, {.noMask = true});
    for (uint32_t i = 0; i < way.barrierMessages; ++i)
        code.Op(49, 8, A(0), {R(3, U32, 0, 0), I(kBarrier)}, {.noMask = true, .function = 3});
    // Sending the barrier message doesn't stop the thread. Without this wait it goes on to read at
    // once.
    if (way.awaitsOthers)
        code.Op(48, 1, A(0x90), {A(0x90, U32, 0)}, {.noMask = true});
    return code.Op(49, 8, R(20, U32),
                   {R(12, U32, 0, 0), I(read | way.place | kEight | kOne | Returns(1) | 1 << 25)}, port);
}

void Start(ThreadGroup& group)
{
    // Each thread owns one dword, so addresses are multiples of 4. The neighbour wraps around:
    // thread 2 reads address 0 and should find 100. Register 3 tells the barrier how many threads
    // to expect.
    for (uint32_t i = 0; i < kThreads; ++i) {
        group[i].SetRegister(3, std::vector<uint32_t>{0, 0, 1 << 15 | kThreads << 9, 0, 0, 0, 0, 0});
        group[i].SetRegister(10, std::vector<uint32_t>(8, 4 * i));
        group[i].SetRegister(11, std::vector<uint32_t>(8, 100 + i));
        group[i].SetRegister(12, std::vector<uint32_t>(8, 4 * ((i + 1) % kThreads)));
        group[i].SetRegister(127, std::vector<uint32_t>(8));
    }
}

// How many threads miss what their neighbour wrote, in many orders of their turns.
uint32_t CountMisses(Family family, const Way& way)
{
    uint32_t misses = 0;
    for (uint32_t turn = 0; turn < 20; ++turn) {
        // Each turn takes other noise, and with it another order of the threads, on fresh memory.
        // A miss is a zero, which can't be confused with a value from 100 up.
        TakeNoiseFor(turn);
        SharedUnits units;
        units.surfaces[way.place] = Surface::Zeros(64);
        ThreadGroup group(Exchange(family, way).End(), family, units.Target(), kThreads);
        Start(group);
        const KernelsFor anything(std::nullopt);
        group.Run();
        for (uint32_t i = 0; i < kThreads; ++i)
            misses += group[i].Register(20)[0] != 100 + (i + 1) % kThreads;
    }
    // The noise outlives this function, so it is put back for whatever runs next.
    TakeNoiseFor(0);
    return misses;
}

TEST(ThreadGroups, ExchangeValuesAcrossABarrier)
{
    for (Family family : kFamilies) {
        EXPECT_EQ(CountMisses(family, {}), 0u);
        EXPECT_GT(CountMisses(family, {.awaitsOthers = false}), 0u);
        // A buffer needs the fence and the wait for its answer; either step missing shows up in at
        // least one of the twenty orders.
        EXPECT_GT(CountMisses(family, {kBuffer}), 0u);
        EXPECT_GT(CountMisses(family, {kBuffer, true}), 0u);
        EXPECT_EQ(CountMisses(family, {kBuffer, true, true}), 0u);
    }
}

TEST(ThreadGroups, CountFlags)
{
    SharedUnits units;
    Code code(Family::D);
    code.Op(49, 8, R(20, U32), {R(3, U32, 0, 0), I(kBarrier | Returns(1))}, {.noMask = true, .function = 3})
        .Op(48, 1, A(0x90), {A(0x90, U32, 0)}, {.noMask = true});
    ThreadGroup group(code.End(), Family::D, units.Target(), kThreads);
    Start(group);
    const KernelsFor anything(std::nullopt);
    // This replaces the register 3 that Start has set, so it must come after it. The threads bring
    // 1, 3 and 7, with one, two and three bits set, and each gets the sum, 6. The bits of 0xFF00
    // must not count, or every thread would add eight more.
    for (uint32_t i = 0; i < kThreads; ++i)
        group[i].SetRegister(3, std::vector<uint32_t>{0, 0, 1 << 30, 0xFF00u | ((2u << i) - 1), 0, 0, 0, 0});
    group.Run();
    for (uint32_t i = 0; i < kThreads; ++i)
        EXPECT_EQ(group[i].Register(20)[0] & 0xFFFF, 1u + 2 + 3);
}

TEST(ThreadGroups, FailWhereOthersNeverArrive)
{
    SharedUnits units;
    units.surfaces[kShared] = Surface::Zeros(64);
    // All threads wait and none has sent a barrier message, so Run has to give up with an error
    // instead of waiting forever.
    ThreadGroup group(Exchange(Family::C, {.barrierMessages = 0}).End(), Family::C, units.Target(), kThreads);
    Start(group);
    const KernelsFor anything(std::nullopt);
    EXPECT_THAT(Refusal([&] { group.Run(); }), testing::HasSubstr("0 of 3 threads reached a barrier"));
}

} // namespace
} // namespace OXA::TestTools
