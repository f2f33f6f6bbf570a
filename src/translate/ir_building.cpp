#include "translate/ir_building.h"

#include "ir/flat_list.h"

namespace OXA {

CIRStep CIRBuilder::Op(IROpcode opcode, uint32_t channels, const SIRArguments& arguments)
{
    if (!Ok(status_))
        return {*this, nullptr};
    CIRInstruction* instruction = Append(CreateInstruction(block.home, opcode, channels, arguments));
    if (instruction)
        instruction->noMask |= noMask;
    return {*this, instruction};
}

CIRStep CIRBuilder::Repeat(const CIRInstruction& instruction)
{
    return {*this, Ok(status_) ? Append(instruction.Clone()) : nullptr};
}

CIRInstruction* CIRBuilder::Append(RefPtr<CIRInstruction> instruction)
{
    CIRInstruction* appended = instruction.Get();
    Check(block.AppendInstruction(std::move(instruction)));
    return appended;
}

void CIRBuilder::Label(uint32_t label) { Op(IROpcode::Label).Src(IRValue::Immediate(label)); }

// Handlers know the operands of what they create; a generation that lays an opcode out otherwise
// must not make them write past its operands.
SIRSource* CIRStep::TakeSource(uint32_t index)
{
    if (instruction_ && index >= instruction_->AllSourceCount())
        builder_.Refuse();
    return builder_ && instruction_ ? &instruction_->Source(index) : nullptr;
}

SIRDestination* CIRStep::TakeDestination(uint32_t index)
{
    if (instruction_ && index >= instruction_->AllDestinationCount())
        builder_.Refuse();
    return builder_ && instruction_ ? &instruction_->Destination(index) : nullptr;
}

namespace {

void Fill(SIRSource* source, const IRValue& value)
{
    if (!source)
        return;
    if (value.isImmediate) {
        source->MakeImmediate(value.reg);
        return;
    }
    if (!source->IsRegister())
        source->span = 1; // the layout left open whether it is an immediate
    source->reg = value.reg;
    source->swizzle = value.swizzle;
    source->negate = value.negate;
    source->absolute = value.absolute;
    source->element = value.element;
    if (value.elementSelected) { // of one register, however wide the instruction is
        source->elementSelected = true;
        source->span = 1;
    }
    source->quadReplicated |= value.quadReplicated;
}

void Fill(SIRDestination* destination, const IRTarget& target)
{
    if (!destination)
        return;
    destination->reg = target.reg;
    destination->writeMask = target.writeMask;
    destination->saturate = target.saturate;
    if (target.type != IRDataType::None)
        destination->type = target.type;
}

} // namespace

CIRStep& CIRStep::Dst(const IRTarget& target)
{
    Fill(TakeDestination(destinations_++), target);
    return *this;
}

CIRStep& CIRStep::Src(const IRValue& value)
{
    Fill(TakeSource(sources_++), value);
    return *this;
}

CIRStep& CIRStep::SkipDst()
{
    ++destinations_;
    return *this;
}

CIRStep& CIRStep::SkipSrc()
{
    ++sources_;
    return *this;
}

CIRStep& CIRStep::NoSrc()
{
    if (SIRSource* source = TakeSource(sources_++))
        *source = SIRSource();
    return *this;
}

CIRStep& CIRStep::ExtraDst(const IRTarget& target)
{
    if (instruction_)
        Fill(TakeDestination(instruction_->DestinationCount() + extraDestinations_++), target);
    return *this;
}

CIRStep& CIRStep::ExtraSrc(const IRValue& value)
{
    if (instruction_)
        Fill(TakeSource(instruction_->SourceCount() + extraSources_++), value);
    return *this;
}

CIRStep& CIRStep::Predicate(const IRValue& flag, bool inverse)
{
    if (instruction_)
        instruction_->SetPredicateInverse(inverse, 0);
    return ExtraSrc(flag);
}

CIRStep& CIRStep::NoMask()
{
    if (instruction_)
        instruction_->noMask = true;
    return *this;
}

CIRStep& CIRStep::ChannelGroup(uint8_t group)
{
    if (instruction_)
        instruction_->channelGroup = group;
    return *this;
}

CIRStep& CIRStep::Precise(bool precise)
{
    if (instruction_)
        instruction_->precise = precise;
    return *this;
}

CIRStep& CIRStep::Condition(ILComparison comparison)
{
    if (instruction_)
        instruction_->SetComparison(static_cast<Comparison>(comparison));
    return *this;
}

} // namespace OXA
