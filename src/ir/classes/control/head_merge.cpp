#include "ir/classes/control/head_merge.h"

namespace OXA {

ErrorCode CIRKind36Instruction::Initialize(const SIRArguments& arguments)
{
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
        auto* head = static_cast<CIRKind36Instruction*>(copy.Get());
        head->previousHead = head->nextHead = nullptr;
    }
    return copy;
}

IRDataType CIRKind36Instruction::GetSourceDataType(uint32_t) const
{
    return opcode == IROpcode::HeadMerge ? Destination(0).type : IRDataType::None;
}

RefPtr<CIRInstruction> CreateKind36Instruction(const SIRHome& home, IROpcode opcode, uint32_t width,
                                               const SIRArguments& arguments)
{
    return NewInstruction<CIRKind36Instruction>(home, opcode, width, arguments);
}

RefPtr<CIRInstruction> CreateHeadMerge(const SIRHome& home, IROpcode opcode, uint32_t sources,
                                       uint32_t mergedRegister)
{
    RefPtr<CIRInstruction> head = CreateInstruction(home, opcode, 0, {.sources = sources});
    if (head)
        static_cast<CIRKind36Instruction*>(head.Get())->mergedRegister = mergedRegister;
    return head;
}

} // namespace OXA
