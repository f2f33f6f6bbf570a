// A buffer that only grows at its end and never moves what was written.
#pragma once

#include <cstddef>
#include <cstdint>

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
    void* Allocate(uint32_t bytes);
    // All bytes written so far, in one piece and in order; null without memory or content. What
    // Allocate returned earlier is invalid from here on.
    void* Flatten();
    // Forgets all behind the first bytes. Comes right after Flatten.
    void Truncate(uint32_t size);
    // Forgets the content and keeps the memory for the next.
    void Reset();

private:
    struct Chunk;

    static Chunk* NewChunk(uint32_t capacity);

    Chunk* first_ = nullptr;
    Chunk* current_ = nullptr; // the chunks behind it are empty
    uint32_t size_ = 0;
};

} // namespace OXA
