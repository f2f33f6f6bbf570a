#include "shared/kernel/thread_group.h"

#include <algorithm>

namespace OXA::TestTools {

ThreadGroup::ThreadGroup(std::span<const uint8_t> code, Family family, MessageHandler units, unsigned threads,
                         uint32_t channels)
{
    const auto target = [this, units](const Message& message) {
        const auto response = ArriveAtBarrier(message);
        return response ? response : units(message);
    };
    for (unsigned i = 0; i < threads; ++i)
        threads_.emplace_back(code, family, target, channels).notifications = 0;
}

std::optional<Response> ThreadGroup::ArriveAtBarrier(const Message& message)
{
    constexpr unsigned kGateway = 3, kBarrier = 4, kHasCount = 1 << 15;
    if (message.target != kGateway || message.Field(0, 2) != kBarrier)
        return std::nullopt;
    const uint32_t control = message.Dword(0, 2);
    if (control & kHasCount && (control >> 9 & 63) != threads_.size())
        throw ExecutionError("a barrier for " + std::to_string(control >> 9 & 63) +
                             " threads in a group of " + std::to_string(threads_.size()));
    ++arrived_;
    return Response(message.ResponseLength());
}

void ThreadGroup::Run()
{
    while (true) {
        size_t ended = 0;
        for (NativeThread& thread : threads_)
            ended += thread.Advance();
        if (ended == threads_.size())
            return;
        if (arrived_ != threads_.size())
            throw ExecutionError(std::to_string(arrived_) + " of " + std::to_string(threads_.size()) +
                                 " threads reached a barrier, " + std::to_string(ended) + " ended");
        arrived_ = 0;
        for (NativeThread& thread : threads_)
            ++*thread.notifications;
    }
}

} // namespace OXA::TestTools
