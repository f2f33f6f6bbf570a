// What one thread has written and others may still miss: each way to memory keeps writes to itself until a
// fence has emptied its cache. A kernel that leaves the fence out is right only where nobody looks too early.
//
// Memory has the new values from the start, and the old ones are kept here for those who may find them.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <unordered_map>

namespace OXA::TestTools {

enum class MemoryWay : uint8_t
{
    Memory,
    Texels,   // FamA and FamB have a second cache for them
    ReadOnly, // the sampler and the constant port never find what isn't fenced
};

struct Accessor
{
    unsigned thread = 0; // of its group
    MemoryWay way = MemoryWay::Memory;

    bool operator==(const Accessor&) const = default;
};

class UnseenWrites
{
public:
    // In front of each write; `old` is what the place holds.
    void Note(const Accessor& writer, uint64_t place, uint32_t old)
    {
        Write& write = writes_.try_emplace(place, Write{writer, old, 0}).first->second;
        write.writer = writer;
        write.number = ++count_;
    }
    uint32_t SeenBy(const Accessor& reader, uint64_t place, uint32_t now) const
    {
        if (writes_.empty())
            return now;
        const auto found = writes_.find(place);
        return found == writes_.end() || found->second.writer == reader ? now : found->second.old;
    }

    // The same for the bytes of memory.
    void Store(const Accessor& writer, uint8_t* place, unsigned size, const void* from)
    {
        for (unsigned i = 0; i < size; ++i)
            Note(writer, KeyOf(place + i), place[i]);
        std::memcpy(place, from, size);
    }
    void Load(const Accessor& reader, const uint8_t* place, unsigned size, void* to) const
    {
        auto* const bytes = static_cast<uint8_t*>(to);
        for (unsigned i = 0; i < size; ++i)
            bytes[i] = static_cast<uint8_t>(SeenBy(reader, KeyOf(place + i), place[i]));
    }
    // Atomic accesses happen where all caches meet.
    void Show(const uint8_t* place, unsigned size)
    {
        for (unsigned i = 0; i < size && !writes_.empty(); ++i)
            writes_.erase(KeyOf(place + i));
    }

    // What these have written, all see.
    template <class IsShown>
    void ShowWhere(const IsShown& isShown)
    {
        std::erase_if(writes_, [&](const auto& entry) { return isShown(entry.second.writer); });
    }
    // The same for those up to now, when an answer tells that they are done.
    template <class IsShown>
    std::function<void()> ShowLater(const IsShown& isShown)
    {
        if (writes_.empty())
            return {};
        return [this, isShown, last = count_] {
            std::erase_if(writes_, [&](const auto& entry) {
                return entry.second.number <= last && isShown(entry.second.writer);
            });
        };
    }

private:
    static uint64_t KeyOf(const uint8_t* place) { return reinterpret_cast<uintptr_t>(place); }

    struct Write
    {
        Accessor writer;
        uint32_t old;
        uint64_t number;
    };
    std::unordered_map<uint64_t, Write> writes_;
    uint64_t count_ = 0;
};

} // namespace OXA::TestTools
