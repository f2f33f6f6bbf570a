// The instructions of one function while it is translated, before basic blocks exist.
#pragma once

#include "ir/instruction.h"
#include "ir/linked_list.h"

namespace OXA {

class CFlowGraphBuilder;

class CIRBlock : public RefCounted
{
public:
    explicit CIRBlock(const SIRHome& home) : home(home) {}

    const SIRHome& home;
    // Stamped into every instruction that is appended: the translator keeps the number of the IL
    // instruction here that it is working on.
    uint32_t sourceIndex = kNoSourceIndex;
    LinkedList<CIRInstruction> instructions;
    uint32_t length = 0; // with the instructions that have left
    // Takes over what is complete while the translation goes on, as long as the cache has it. Without one all
    // stays here.
    CFlowGraphBuilder* builder = nullptr;

    // Takes what a factory returned; an empty pointer means that it had no memory.
    ErrorCode AppendInstruction(RefPtr<CIRInstruction> instruction)
    {
        if (!instruction)
            return ErrorCode::OutOfMemory;
        instruction->sourceIndex = sourceIndex;
        instructions.Append(std::move(instruction));
        ++length;
        return ErrorCode::Success;
    }
};

} // namespace OXA
