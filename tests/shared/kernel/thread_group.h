// The threads of one group. Chips run them side by side, and each gets on as it can: here they take turns of
// any length, in any order. What they share are the units behind their messages.
//
//     ThreadGroup group(code, Family::C, units.Target(), 4);
//     group[2].SetRegister(1, ids);
//     group.Run();
#pragma once

#include "shared/kernel/noise.h"
#include "shared/kernel/thread.h"

#include <deque>

namespace OXA::TestTools {

class ThreadGroup
{
public:
    // The last thread may have fewer channels than the others.
    ThreadGroup(std::span<const uint8_t> code, Family family, MessageHandler units, unsigned threads,
                uint32_t channels = 0xFF, uint32_t lastChannels = ~0u);
    ThreadGroup(const ThreadGroup&) = delete;

    NativeThread& operator[](size_t thread) { return threads_[thread]; }
    // Of the group, as the threads' headers have it in dword 2. Without one, no message is asked for it.
    std::optional<uint32_t> barrier;
    // Groups whose record tells of no barrier get none from the hardware.
    bool hasBarrier = true;
    // To the end of all threads. Fails when some wait at a barrier that others never reach.
    void Run();

private:
    std::optional<Response> ArriveAtBarrier(unsigned thread, const Message& message);
    void OpenBarrier();

    NativeThread* NextThread(NoiseSource& chance);

    std::deque<NativeThread> threads_;
    unsigned arrived_ = 0;
    // Who wants the number of channels whose flags are set.
    std::vector<std::pair<unsigned, unsigned>> counting_; // thread, register
    uint32_t count_ = 0;
};

} // namespace OXA::TestTools
