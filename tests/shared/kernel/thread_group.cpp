#include "shared/kernel/thread_group.h"

#include <bit>

namespace OXA::TestTools {

ThreadGroup::ThreadGroup(std::span<const uint8_t> code, Family family, MessageHandler units, unsigned threads,
                         uint32_t channels, uint32_t lastChannels)
{
    for (unsigned i = 0; i < threads; ++i) {
        const auto handler = [this, units, i](const Message& message) {
            const auto response = ArriveAtBarrier(i, message);
            return response ? response : units(message);
        };
        threads_.emplace_back(code, family, handler, channels & (i + 1 == threads ? lastChannels : ~0u), i)
            .notifications = 0;
    }
}

std::optional<Response> ThreadGroup::ArriveAtBarrier(unsigned thread, const Message& message)
{
    constexpr unsigned kGateway = 3, kBarrier = 4;
    constexpr uint32_t kHasThreads = 1 << 15, kCounts = 1 << 30;
    if (message.target != kGateway || message.Field(0, 2) != kBarrier)
        return std::nullopt;
    if (!hasBarrier)
        throw ExecutionError("a barrier that the record doesn't tell of");
    const uint32_t control = message.Dword(0, 2);
    constexpr uint32_t kNumber = 0x8F000000;
    if (barrier && (control & kNumber) != *barrier)
        throw ExecutionError("a message to the barrier of another group");
    if (control & kHasThreads && (control >> 9 & 63) != threads_.size())
        throw ExecutionError("a barrier for " + std::to_string(control >> 9 & 63) +
                             " threads in a group of " + std::to_string(threads_.size()));
    if (control & kCounts) {
        const uint32_t channels = static_cast<uint32_t>((uint64_t{1} << message.executionSize) - 1);
        count_ += std::popcount(message.Dword(0, 3) & channels);
        counting_.emplace_back(thread, message.response);
    }
    if (++arrived_ == threads_.size())
        OpenBarrier();
    return EmptyResponse(message.ResponseLength());
}

// Answers come when all threads are there. Above the count they hold something else.
void ThreadGroup::OpenBarrier()
{
    constexpr uint32_t kSomethingElse = 0xABCD0000;
    for (const auto& [thread, reg] : counting_)
        threads_[thread].SetRegister(reg, std::array<uint32_t, 8>{kSomethingElse | count_});
    counting_.clear();
    count_ = 0;
    arrived_ = 0;
    for (NativeThread& thread : threads_)
        ++*thread.notifications;
}

// Any of those that can go on; null when none can.
NativeThread* ThreadGroup::NextThread(NoiseSource& chance)
{
    const size_t first = chance.Bits() % threads_.size();
    for (size_t i = 0; i < threads_.size(); ++i)
        if (NativeThread& thread = threads_[(first + i) % threads_.size()]; thread.CanGoOn())
            return &thread;
    return nullptr;
}

void ThreadGroup::Run()
{
    constexpr uint32_t kLongestTurn = 10; // as a power of two
    NoiseSource chance;
    size_t ended = 0;
    while (NativeThread* const thread = NextThread(chance))
        ended += thread->Advance(1u << chance.Bits() % kLongestTurn);
    if (ended != threads_.size())
        throw ExecutionError(std::to_string(arrived_) + " of " + std::to_string(threads_.size()) +
                             " threads reached a barrier, " + std::to_string(ended) + " ended");
}

} // namespace OXA::TestTools
