// A buffer that only grows at its end and never moves what was written.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace OXA {

class CChunkBuffer
{
public:
    CChunkBuffer() = default;
    ~CChunkBuffer();
    CChunkBuffer(const CChunkBuffer&) = delete;
    CChunkBuffer& operator=(const CChunkBuffer&) = delete;

    uint32_t Size() const { return size_; }
    // Zeroed bytes at the end, aligned on 4 where all requests are multiples of 4; null without
    // memory.
    void* Allocate(uint32_t bytes)
    {
        if ((!current_ || !current_->HasRoom(bytes)) && !MakeRoom(bytes))
            return nullptr;
        void* start = current_->Data() + current_->used;
        current_->used += bytes;
        size_ += bytes;
        return std::memset(start, 0, bytes);
    }
    // All bytes written so far, in one piece and in order; null without memory or content. What
    // Allocate returned earlier is invalid from here on.
    void* Flatten();
    // Forgets all behind the first bytes. Comes right after Flatten.
    void Truncate(uint32_t size);
    // Forgets the content and keeps the memory for the next.
    void Reset();

private:
    struct Chunk
    {
        Chunk* next;
        uint32_t capacity;
        uint32_t used;

        unsigned char* Data() { return reinterpret_cast<unsigned char*>(this + 1); }
        bool HasRoom(uint32_t bytes) const { return capacity - used >= bytes; }
    };

    static Chunk* NewChunk(uint32_t capacity);
    bool MakeRoom(uint32_t bytes);

    Chunk* first_ = nullptr;
    Chunk* current_ = nullptr; // the chunks behind it are empty
    uint32_t size_ = 0;
};

} // namespace OXA
