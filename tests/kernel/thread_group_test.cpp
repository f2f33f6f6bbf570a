// Threads of a group see what the others wrote before a barrier.
#include "kernel/messages.h"
#include "shared/kernel/thread_group.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

constexpr unsigned kThreads = 3;
constexpr uint32_t kShared = 254, kEight = 2 << 12, kOne = 0xE << 8;
constexpr uint32_t kBarrier = 0x02008004;

// Each thread stores its number, waits, and reads its neighbour's.
Code Exchange(Family family, bool synchronises, uint32_t barrierMessages = 1)
{
    const bool isA = family == Family::A;
    const Options port{.function = isA ? 10u : 12u};
    const uint32_t read = (isA ? 5 : 1) << 14, write = (isA ? 13 : 9) << 14;
    Code code(family);
    code.Op(49, 8, A(0), {R(10, U32, 0, 0), I(write | kShared | kEight | kOne | 2 << 25)}, port);
    for (uint32_t i = 0; i < barrierMessages; ++i)
        code.Op(49, 8, A(0), {R(3, U32, 0, 0), I(kBarrier)}, {.noMask = true, .function = 3});
    if (synchronises)
        code.Op(48, 1, A(0x90), {A(0x90, U32, 0)}, {.noMask = true});
    return code.Op(49, 8, R(20, U32),
                   {R(12, U32, 0, 0), I(read | kShared | kEight | kOne | Returns(1) | 1 << 25)}, port);
}

void Start(ThreadGroup& group)
{
    for (uint32_t i = 0; i < kThreads; ++i) {
        group[i].SetRegister(3, std::vector<uint32_t>{0, 0, 1 << 15 | kThreads << 9, 0, 0, 0, 0, 0});
        group[i].SetRegister(10, std::vector<uint32_t>(8, 4 * i));
        group[i].SetRegister(11, std::vector<uint32_t>(8, 100 + i));
        group[i].SetRegister(12, std::vector<uint32_t>(8, 4 * ((i + 1) % kThreads)));
        group[i].SetRegister(127, std::vector<uint32_t>(8));
    }
}

TEST(ThreadGroups, ExchangeValuesAcrossABarrier)
{
    for (Family family : kFamilies)
        for (bool synchronises : {true, false}) {
            SharedUnits units;
            units.surfaces[kShared] = Surface::Zeros(64);
            ThreadGroup group(Exchange(family, synchronises).End(), family, units.Target(), kThreads);
            Start(group);
            group.Run();
            for (uint32_t i = 0; i < kThreads; ++i)
                EXPECT_EQ(group[i].Register(20)[0],
                          synchronises || i == kThreads - 1 ? 100 + (i + 1) % kThreads : 0);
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
    ThreadGroup group(Exchange(Family::C, true, 0).End(), Family::C, units.Target(), kThreads);
    Start(group);
    EXPECT_THAT(Refusal([&] { group.Run(); }), testing::HasSubstr("0 of 3 threads reached a barrier"));
}

} // namespace
} // namespace OXA::TestTools
