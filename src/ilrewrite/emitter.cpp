#include "ilrewrite/emitter.h"

#include "il/opcode_table.h"

namespace OXA {

CILStep::~CILStep()
{
    if (instruction_)
        emitter_.Check(instruction_->Compile(emitter_.version_));
}

CILStep& CILStep::Dst(const SShaderDestinationRegisterToken& token)
{
    if (instruction_)
        instruction_->SetDestinationRegister(destinations_++, token);
    return *this;
}

CILStep& CILStep::Src(const SShaderSourceRegisterToken& token)
{
    if (instruction_)
        instruction_->SetSourceRegister(sources_++, token);
    return *this;
}

CILStep& CILStep::Src(const SImmediateSourceOperand& immediate)
{
    for (uint32_t c = 0; instruction_ && c < kChannelCount; ++c)
        instruction_->SetSourceImmediateValue(sources_, c, &immediate.values[c]);
    return Src(immediate.token);
}

CILStep& CILStep::DstOf(const CShaderInstruction& from, uint32_t index)
{
    if (instruction_)
        instruction_->CopyDestination(from, index, destinations_++);
    return *this;
}

CILStep& CILStep::DstOf(const CShaderInstruction& from, SShaderWriteMask mask)
{
    if (instruction_) {
        instruction_->CopyDestination(from, 0, destinations_);
        instruction_->GetDestinationRegister(destinations_++).writeMask = mask;
    }
    return *this;
}

CILStep& CILStep::SrcOf(const CShaderInstruction& from, uint32_t index)
{
    if (instruction_)
        instruction_->CopySource(from, index, sources_++);
    return *this;
}

CILStep& CILStep::SrcOf(const CShaderInstruction& from, uint32_t index, SShaderSwizzle swizzle)
{
    SrcOf(from, index);
    if (instruction_)
        instruction_->GetSourceRegister(sources_ - 1).swizzle = swizzle;
    return *this;
}

CILStep& CILStep::SrcIndex(const SShaderSourceRegisterToken& index, int32_t element)
{
    Src(index);
    if (instruction_)
        instruction_->SetSourceIndirectOffset(sources_ - 1, element);
    return *this;
}

CILStep& CILStep::Predicate(SShaderSourceRegisterToken predicate, bool inverse)
{
    predicate.negate ^= inverse;
    if (instruction_) {
        instruction_->GetHeader().hasPredicate = true;
        instruction_->SetPredicateRegister(predicate);
    }
    return *this;
}

CILStep& CILStep::PredicateOf(const CShaderInstruction& from)
{
    return from.GetHeader().hasPredicate ? Predicate(from.GetPredicateRegister()) : *this;
}

CILStep CILEmitter::Op(const SShaderOpcodeToken& header)
{
    CShaderInstruction* instruction = nullptr;
    if (Ok(status_))
        Check(program_.AddNewInstruction(instruction));
    if (instruction) {
        instruction->SetHeader(header);
        instruction->GetHeader().reserved |= marks_;
        instruction->SetILInstructionIndex(program_.GetCurrentILInstructionIndex());
    }
    return {*this, instruction};
}

void CILEmitter::InPlaceOf(const CShaderInstruction& instruction)
{
    program_.SetCurrentILInstructionIndex(instruction.GetILInstructionIndex());
    marks_ = 0;
}

void CILEmitter::InFrontOf(const CShaderInstruction& instruction)
{
    InPlaceOf(instruction);
    if (ServesWaitingLanes(instruction.GetHeader()))
        marks_ = kForAllLanes;
}

void CILEmitter::Move(CShaderInstructionList& from, uint32_t index)
{
    if (Ok(status_))
        Check(program_.MoveInstructionFrom(from, index));
    marks_ = 0;
}

void CILEmitter::Copy(const CShaderInstruction& instruction)
{
    CShaderInstruction* copy = nullptr;
    marks_ = 0;
    if (Ok(status_))
        Check(program_.AddNewInstruction(copy));
    if (copy)
        Check(copy->CopyInstruction(instruction)); // which was checked when it was written
}

CShaderInstruction* CILEmitter::Last() const
{
    return Ok(status_) ? program_.GetInstruction(program_.GetInstructionCount() - 1) : nullptr;
}

} // namespace OXA
