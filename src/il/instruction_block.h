// Where instructions lie: each alone, or one behind the other once a program has some. The system needs less
// time for large blocks, and what comes behind the program gets their memory.
#pragma once

#include "il_instruction.h"
#include "support/ref_ptr.h"

namespace OXA {

// Ends with the last instruction that lies there, whichever programs they belong to by then.
class ILInstructionBlock : public RefCounted
{
public:
    // Empty without memory.
    static RefPtr<ILInstructionBlock> Create(uint32_t instructions)
    {
        void* const memory = AllocateBytes(sizeof(ILInstructionBlock) + instructions * sizeof(Place));
        return RefPtr(new (memory) ILInstructionBlock(instructions));
    }

    uint32_t Capacity() const { return capacity_; }
    bool IsFull() const { return used_ == capacity_; }
    // For the next instruction, which owns a reference from there on.
    void* Take()
    {
        Place& place = reinterpret_cast<Place*>(this + 1)[used_++];
        place.block = this;
        AddReference();
        return place.instruction;
    }

    // For an instruction without a block; null without memory.
    static void* PlaceAlone(size_t bytes) noexcept
    {
        auto* const place = static_cast<Place*>(AllocateBytes(offsetof(Place, instruction) + bytes));
        if (!place)
            return nullptr;
        place->block = nullptr;
        return place->instruction;
    }
    static void Free(void* instruction) noexcept
    {
        if (!instruction)
            return;
        void* const start = static_cast<std::byte*>(instruction) - offsetof(Place, instruction);
        if (const ILInstructionBlock* const block = static_cast<Place*>(start)->block)
            block->Release();
        else
            FreeBytes(start);
    }

private:
    struct Place
    {
        ILInstructionBlock* block;
        alignas(CShaderInstruction) std::byte instruction[sizeof(CShaderInstruction)];
    };

    explicit ILInstructionBlock(uint32_t capacity) : capacity_(capacity) {}
    ~ILInstructionBlock() override = default;

    const uint32_t capacity_;
    uint32_t used_ = 0;
};

} // namespace OXA
