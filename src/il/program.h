// One program of the input language: the main program of a shader, or the body of a function.
#pragma once

#include "il/instruction_block.h"
#include "support/arrays.h"
#include "support/chunk_buffer.h"
#include "support/ref_ptr.h"

namespace OXA {

// Holds the instructions as objects while they are worked on and packed, in their stored form,
// while the shader waits. Unpacked objects may be edited for one compile: the packed form stays
// behind them, and Pack returns to it. Adding an instruction changes the program itself, so that
// the packed form goes and Pack makes a new one. Of a program that was given away only the length
// stays known.
class CShaderInstructionList : public RefCounted
{
public:
    // What the operations by index answer for an index without an instruction.
    static constexpr ErrorCode kNoInstruction{};

    explicit CShaderInstructionList(SHADER_VERSION_TYPE version) : version_(version) {}
    static RefPtr<CShaderInstructionList> Create(SHADER_VERSION_TYPE version)
    {
        return MakeRef<CShaderInstructionList>(version);
    }

    // Deletes the instruction objects. A packed program stays.
    void Clear();

    // Checks the instruction and appends a copy.
    ErrorCode AddInstruction(CShaderInstruction& instruction);
    ErrorCode AddInstructionAndGet(CShaderInstruction& instruction, CShaderInstruction*& added);
    // The same for one that another program holds, which has checked it.
    ErrorCode AddCheckedInstruction(const CShaderInstruction& instruction, CShaderInstruction*& added);
    // Appends an empty instruction, for the caller to fill.
    ErrorCode AddNewInstruction(CShaderInstruction*& added);

    // Takes an instruction over from another program, which keeps an empty slot in its place.
    ErrorCode MoveInstructionFrom(CShaderInstructionList& other, uint32_t index);
    ErrorCode MoveInstructionFromAndGet(CShaderInstructionList& other, uint32_t index,
                                        CShaderInstruction*& moved);
    // Takes over all of another program's instructions: each stands in front of the one that now has its
    // place. Places ascend, up to the end. If this fails, nothing has changed.
    ErrorCode InsertInstructionsFrom(CShaderInstructionList& other, const Array<uint32_t>& places);
    // Deletes some of the instructions, which stand in the order of the program.
    void RemoveInstructions(const Array<const CShaderInstruction*>& removed);
    // Empties a slot without deleting its instruction: who took the pointer owns it.
    ErrorCode DetachInstruction(uint32_t index);

    // The number of slots, or of packed instructions when there are no objects.
    uint32_t GetInstructionCount() const
    {
        return instructions_.Empty() ? packedCount_ : instructions_.Size();
    }
    CShaderInstruction* GetInstruction(uint32_t index) const { return instructions_.Get(index); }
    bool IsEmpty() const { return instructions_.Empty() && packed_.Size() == 0; }
    bool HasPackedInstructions() const { return packedCount_ != 0; }

    // Instructions are added with this index when they have none of their own.
    uint32_t GetCurrentILInstructionIndex() const { return currentILIndex_; }
    void SetCurrentILInstructionIndex(uint32_t index) { currentILIndex_ = index; }

    // Writes the packed form anew, and keeps the objects.
    ErrorCode SerializeInstructions();
    // Leaves only the packed form.
    ErrorCode Pack();
    // Leaves only the number of instructions.
    void GiveAway();
    // Brings the objects back. Does nothing when there are any.
    ErrorCode Unpack();

    // The hash of the instruction objects. A program that is only packed has 0.
    uint64_t HashCode() const;

private:
    ~CShaderInstructionList() override { Clear(); }
    CShaderInstruction* NewInstruction();
    ErrorCode Append(CShaderInstruction* instruction);
    void DropPacked();

    SHADER_VERSION_TYPE version_;
    uint32_t currentILIndex_ = CShaderInstruction::kNoILInstructionIndex;
    Array<CShaderInstruction*> instructions_; // owned; null where one was taken out
    RefPtr<ILInstructionBlock> block_;        // for the next ones
    CChunkBuffer packed_;
    uint32_t packedCount_ = 0;
};

// Ends a program: also holders of further references find it without objects.
void ReleaseShaderInstructionList(RefPtr<CShaderInstructionList>& list);

} // namespace OXA
