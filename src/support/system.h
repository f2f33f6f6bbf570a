// What the library asks of the operating system. No other file calls it.
#pragma once

#include <cstddef>
#include <pthread.h>

namespace OXA {

// The heap of the process. Everyone else allocates through support/heap.h.
void* SystemAllocate(size_t bytes) noexcept;
void* SystemAllocateZeroed(size_t bytes) noexcept;
void SystemFree(void* block) noexcept;
// The room that the block has, at least what was asked for.
size_t SystemBlockBytes(void* block) noexcept;

constexpr size_t kSegmentBytes = 0x10000;

// Zeroed memory of kSegmentBytes, aligned on its size; null when there is none.
void* AllocateSegment() noexcept;
void FreeSegment(void* segment) noexcept;

// A plain variable of each thread that is reached as fast as any other. The library is loaded by
// running programs, which have room for a few hundred bytes of such variables in all.
#define OXA_FAST_THREAD_LOCAL [[gnu::tls_model("initial-exec")]] constinit thread_local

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
