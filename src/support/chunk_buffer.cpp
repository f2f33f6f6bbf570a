/*
 * Keeps a byte buffer as a linked list of chunks, so that growth leaves earlier pointers alone
 * until Flatten joins the chunks into one. Allocate turns to MakeRoom when the current chunk is
 * full. Reset empties the chunks but leaves them linked, and MakeRoom tries the next of them
 * before it allocates.
 */
#include "support/chunk_buffer.h"

#include "support/heap.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace OXA {

CChunkBuffer::~CChunkBuffer()
{
    while (Chunk* chunk = first_) {
        first_ = chunk->next;
        FreeBytes(chunk);
    }
}

CChunkBuffer::Chunk* CChunkBuffer::NewChunk(uint32_t capacity)
{
    auto* chunk = static_cast<Chunk*>(AllocateBytes(sizeof(Chunk) + capacity));
    return chunk ? new (chunk) Chunk{nullptr, capacity, 0} : nullptr;
}

bool CChunkBuffer::MakeRoom(uint32_t bytes)
{
    constexpr uint32_t kChunkBytes = 4096, kMostChunkBytes = 1 << 20;
    if (bytes > UINT32_MAX - size_)
        return false;
    Chunk*& next = current_ ? current_->next : first_;
    if (!next || !next->HasRoom(bytes)) {
        // As much as is already written, between 4 KiB and 1 MiB, but no less than the request:
        // with 10000 bytes written, a request for 16 gets a chunk of 10000.
        Chunk* chunk = NewChunk(std::max(bytes, std::clamp(size_, kChunkBytes, kMostChunkBytes)));
        if (!chunk)
            return false;
        chunk->next = next;
        next = chunk;
    }
    // With the chunk's whole capacity checked here, Allocate can add to size_ without an overflow
    // check of its own.
    if (next->capacity > UINT32_MAX - size_)
        return false;
    current_ = next;
    return true;
}

void* CChunkBuffer::Flatten()
{
    if (size_ == 0)
        return nullptr;
    if (first_->used == size_)
        return first_->Data();
    Chunk* joined = NewChunk(size_);
    if (!joined)
        return nullptr;
    while (Chunk* chunk = first_) {
        std::memcpy(joined->Data() + joined->used, chunk->Data(), chunk->used);
        joined->used += chunk->used;
        first_ = chunk->next;
        FreeBytes(chunk);
    }
    first_ = current_ = joined;
    return joined->Data();
}

void CChunkBuffer::Truncate(uint32_t size) { size_ = first_->used = size; }

void CChunkBuffer::Reset()
{
    for (Chunk* chunk = first_; chunk; chunk = chunk->next)
        chunk->used = 0;
    current_ = first_;
    size_ = 0;
}

} // namespace OXA
