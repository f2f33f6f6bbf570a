#include "il/program.h"

#include "il/hashing.h"
#include "il/instruction_fields.h"
#include "support/status.h"

#include <algorithm>
#include <utility>

namespace OXA {

void ReleaseShaderInstructionList(RefPtr<CShaderInstructionList>& list)
{
    if (list)
        list->Clear();
    list.Reset();
}

void CShaderInstructionList::Clear()
{
    for (CShaderInstruction* instruction : instructions_)
        delete instruction;
    Array<CShaderInstruction*>().Swap(instructions_);
    block_.Reset();
}

// Null without memory.
CShaderInstruction* CShaderInstructionList::NewInstruction()
{
    constexpr uint32_t kFew = 32; // which lie alone: short functions would reserve more than they need
    constexpr uint32_t kMostInBlock = 21200; // as large as a region of the pools, which follow
    const uint32_t count = instructions_.Size();
    if (std::max(count, packedCount_) < kFew)
        return new CShaderInstruction;
    if (!block_ || block_->IsFull()) {
        // A long program may take nearly all of its instructions over from another one.
        const uint32_t others = block_ ? 2 * block_->Capacity() : kFew;
        const uint32_t expected = packedCount_ > count ? packedCount_ - count : others;
        block_ = ILInstructionBlock::Create(std::min(expected, kMostInBlock));
    }
    return new (block_ ? block_->Take() : nullptr) CShaderInstruction;
}

void CShaderInstructionList::DropPacked()
{
    packed_.Reset();
    packedCount_ = 0;
}

// Takes the instruction over only when it succeeds.
ErrorCode CShaderInstructionList::Append(CShaderInstruction* instruction)
{
    if (!instruction)
        return ErrorCode::OutOfMemory;
    ErrorCode status = Unpack();
    if (Ok(status))
        status = instructions_.PushBack(instruction);
    if (Ok(status))
        DropPacked();
    return status;
}

ErrorCode CShaderInstructionList::AddNewInstruction(CShaderInstruction*& added)
{
    added = NewInstruction();
    const ErrorCode status = Append(added);
    if (!Ok(status))
        delete std::exchange(added, nullptr);
    return status;
}

ErrorCode CShaderInstructionList::AddInstruction(CShaderInstruction& instruction)
{
    CShaderInstruction* added;
    return AddInstructionAndGet(instruction, added);
}

ErrorCode CShaderInstructionList::AddInstructionAndGet(CShaderInstruction& instruction,
                                                       CShaderInstruction*& added)
{
    added = nullptr;
    const ErrorCode status = instruction.Compile(version_);
    return Ok(status) ? AddCheckedInstruction(instruction, added) : status;
}

ErrorCode CShaderInstructionList::AddCheckedInstruction(const CShaderInstruction& instruction,
                                                        CShaderInstruction*& added)
{
    added = nullptr;
    auto* copy = NewInstruction();
    if (!copy)
        return ErrorCode::OutOfMemory;
    ErrorCode status = copy->CopyInstruction(instruction);
    ILInstructionFields::TakeLength(*copy, instruction); // and needs no second look
    if (copy->GetILInstructionIndex() == CShaderInstruction::kNoILInstructionIndex)
        copy->SetILInstructionIndex(currentILIndex_);
    if (Ok(status))
        status = Append(copy);
    if (!Ok(status)) {
        delete copy;
        return status;
    }
    added = copy;
    return status;
}

ErrorCode CShaderInstructionList::MoveInstructionFrom(CShaderInstructionList& other, uint32_t index)
{
    CShaderInstruction* moved;
    return MoveInstructionFromAndGet(other, index, moved);
}

ErrorCode CShaderInstructionList::MoveInstructionFromAndGet(CShaderInstructionList& other, uint32_t index,
                                                            CShaderInstruction*& moved)
{
    moved = nullptr;
    CShaderInstruction* instruction = other.GetInstruction(index);
    if (!instruction)
        return kNoInstruction;
    const ErrorCode status = Append(instruction);
    if (!Ok(status))
        return status;
    moved = instruction;
    return other.DetachInstruction(index);
}

ErrorCode CShaderInstructionList::InsertInstructionsFrom(CShaderInstructionList& other,
                                                         const Array<uint32_t>& places)
{
    ErrorCode status = Unpack();
    uint32_t old = instructions_.Size(), to = old + places.Size();
    if (Ok(status))
        status = instructions_.Resize(to);
    if (!Ok(status))
        return status;
    for (uint32_t i = places.Size(); i-- > 0;) {
        while (old > places[i])
            instructions_[--to] = instructions_[--old];
        instructions_[--to] = std::exchange(other.instructions_[i], nullptr);
    }
    DropPacked();
    return ErrorCode::Success;
}

void CShaderInstructionList::RemoveInstructions(const Array<const CShaderInstruction*>& removed)
{
    uint32_t kept = 0, next = 0;
    for (CShaderInstruction* instruction : instructions_)
        if (next < removed.Size() && removed[next] == instruction) {
            delete instruction;
            ++next;
        } else {
            instructions_[kept++] = instruction;
        }
    if (next == 0)
        return;
    while (instructions_.Size() > kept)
        instructions_.PopBack();
    DropPacked();
}

ErrorCode CShaderInstructionList::DetachInstruction(uint32_t index)
{
    if (index >= instructions_.Size())
        return kNoInstruction;
    instructions_[index] = nullptr;
    return ErrorCode::Success;
}

ErrorCode CShaderInstructionList::SerializeInstructions()
{
    if (instructions_.Empty())
        return ErrorCode::Success;
    DropPacked();
    ErrorCode status = ErrorCode::Success;
    for (CShaderInstruction* instruction : instructions_) {
        status = instruction ? instruction->Compile(version_) : kNoInstruction;
        if (!Ok(status))
            break;
        void* bytes = packed_.Allocate(instruction->GetLength());
        status = bytes ? instruction->WriteToStream(bytes, instruction->GetLength()) : ErrorCode::OutOfMemory;
        if (!Ok(status))
            break;
    }
    if (Ok(status))
        packedCount_ = instructions_.Size();
    else
        DropPacked(); // a program cut short must not pass for the whole one
    return status;
}

ErrorCode CShaderInstructionList::Pack()
{
    const ErrorCode status = HasPackedInstructions() ? ErrorCode::Success : SerializeInstructions();
    if (Ok(status))
        Clear();
    return status;
}

void CShaderInstructionList::GiveAway()
{
    const uint32_t count = GetInstructionCount();
    Clear();
    DropPacked();
    packedCount_ = count;
}

ErrorCode CShaderInstructionList::Unpack()
{
    if (!instructions_.Empty() || !HasPackedInstructions())
        return ErrorCode::Success;
    const auto* bytes = static_cast<const unsigned char*>(packed_.Flatten());
    ErrorCode status = bytes ? instructions_.Reserve(packedCount_) : ErrorCode::OutOfMemory;
    for (uint32_t position = 0; Ok(status) && position < packed_.Size();) {
        auto* instruction = NewInstruction();
        if (!instruction) {
            status = ErrorCode::OutOfMemory;
            break;
        }
        status = instruction->ReadFromStream(bytes + position, packed_.Size() - position, version_);
        Merge(status, instructions_.PushBack(instruction)); // has room
        position += instruction->GetLength();
    }
    if (!Ok(status))
        Clear();
    return status;
}

uint64_t CShaderInstructionList::HashCode() const
{
    SequenceHash hash;
    for (const CShaderInstruction* instruction : instructions_) {
        if (!instruction)
            break;
        hash.Add(instruction->Hash());
    }
    return hash.Value();
}

} // namespace OXA
