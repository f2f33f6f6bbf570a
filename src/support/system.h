// What the library asks of the operating system. No other file calls it.
#pragma once

#include <cstddef>
#include <pthread.h>

namespace OXA {

constexpr size_t kSegmentBytes = 0x10000;

// Zeroed memory of kSegmentBytes, aligned on its size; null when there is none.
void* AllocateSegment() noexcept;
void FreeSegment(void* segment) noexcept;

// The thread that holds the lock may enter it again, and leaves it as often as it entered.
class SystemLock
{
public:
    SystemLock() = default;
    SystemLock(const SystemLock&) = delete;
    SystemLock& operator=(const SystemLock&) = delete;

    void Enter() noexcept { pthread_mutex_lock(&mutex_); }
    // Never waits; false while another thread holds the lock.
    [[nodiscard]] bool TryEnter() noexcept { return pthread_mutex_trylock(&mutex_) == 0; }
    void Leave() noexcept { pthread_mutex_unlock(&mutex_); }

private:
    pthread_mutex_t mutex_ = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
};

class LockGuard
{
public:
    explicit LockGuard(SystemLock& lock) : lock_(lock) { lock_.Enter(); }
    ~LockGuard() { lock_.Leave(); }
    LockGuard(const LockGuard&) = delete;
    LockGuard& operator=(const LockGuard&) = delete;

private:
    SystemLock& lock_;
};

} // namespace OXA
