/*
 * Implements an instruction that joins any number of sources into one result, for ordinary values
 * or, as HeadMergeFlag, for flags. For HeadMerge, facts about the result follow from the sources:
 * it is a constant if all of them hold the same one, and it joins a register set as soon as one
 * source isn't free of that set. Other opcodes get no constant here and leave the set to the base
 * class.
 */
#include "ir/classes/control/head_merge.h"

#include "ir/basic_block.h"
#include "ir/def_use.h"
#include "ir/propagation.h"

namespace OXA {

ErrorCode CIRKind36Instruction::Initialize(const SIRArguments& arguments)
{
    // The count must fit 16 bits. 70000 would become 4464, differ from the argument and be
    // refused.
    const auto sources = static_cast<uint16_t>(arguments.sources);
    if (sources != arguments.sources)
        return ErrorCode::Failure;
    if (opcode == IROpcode::HeadMergeFlag)
        return InitOperands({.extraSources = sources, .extraDestinations = 1});
    const ErrorCode status = InitOperands({.sources = sources, .destinations = 1});
    if (Ok(status))
        SetSpan(1);
    return status;
}

void CIRKind36Instruction::SetSpan(uint8_t registers)
{
    for (SIRSource& source : AllSources())
        source.span = registers;
    Destination(0).span = registers;
}

RefPtr<CIRInstruction> CIRKind36Instruction::Clone() const
{
    RefPtr<CIRInstruction> copy = CloneAs(*this);
    if (copy) {
        // The links belong to the original's place in its list. The copy is in no list yet, so it
        // must not keep them.
        auto* head = static_cast<CIRKind36Instruction*>(copy.Get());
        head->previousHead = head->nextHead = nullptr;
    }
    return copy;
}

ErrorCode CIRKind36Instruction::PropagateValues(SIRPropagation& propagation)
{
    if (opcode != IROpcode::HeadMerge || !block || !propagation.chains)
        return ErrorCode::Success;
    // Sources 5 and 5 make the result 5; 5 and 7 leave it unknown. Giving up returns Success,
    // because finding no constant is not an error.
    const SIRConstant* common = nullptr;
    for (const SIRSource& source : Sources()) {
        if (!source.IsRegister())
            return ErrorCode::Success;
        const CIRInstruction* definition = propagation.chains->Definition(source.reg);
        const SIRConstant* constant = propagation.constants.Find(source.reg);
        // What a caller passes belongs to the caller's function, and may still change there.
        if (!constant || !definition || !definition->block || definition->block->graph != block->graph)
            return ErrorCode::Success;
        if (common && *common != *constant)
            return ErrorCode::Success;
        common = constant;
    }
    // Still null only when there are no sources at all.
    if (!common)
        return ErrorCode::Success;
    return propagation.constants.Insert(Destination(0).reg,
                                        ConvertConstantForDestination(Destination(0), *common));
}

ErrorCode CIRKind36Instruction::AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers,
                                                     bool& changed) const
{
    if (opcode != IROpcode::HeadMerge)
        return CIRInstruction::AddDestinationsToSet(divisor, registers, changed);
    for (uint32_t i = 0; i < SourceCount(); ++i)
        if (!IsSourceFreeOfSet(i, divisor, registers))
            return MarkDestinationInSet(0, registers, changed);
    return ErrorCode::Success;
}

RefPtr<CIRInstruction> CreateKind36Instruction(const SIRHome& home, IROpcode opcode, uint32_t width,
                                               const SIRArguments& arguments)
{
    return NewInstruction<CIRKind36Instruction>(home, opcode, width, arguments);
}

RefPtr<CIRInstruction> CreateHeadMerge(const SIRHome& home, IROpcode opcode, uint32_t sources,
                                       uint32_t mergedRegister)
{
    // The opcode has to be one that creates this class, as the cast below doesn't check it.
    RefPtr<CIRInstruction> head = CreateInstruction(home, opcode, 0, {.sources = sources});
    if (head)
        static_cast<CIRKind36Instruction*>(head.Get())->mergedRegister = mergedRegister;
    return head;
}

} // namespace OXA
