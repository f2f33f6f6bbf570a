// What the handlers of all operations have in common.
#include "il_instruction.h"
#include "ir/classes/alu/vec4_compare.h"
#include "pipeline/vec4_contexts.h"
#include "translate/vec4/translator.h"

namespace OXA {
namespace {

// The registers of one value are numbered together, so that an instruction can take them as a run.
template <class Table>
uint32_t PartOf(Table& table, uint32_t row, uint32_t part, uint32_t registersPerValue)
{
    if (!table.IsAssigned(row, 0))
        for (uint32_t i = 0; i < registersPerValue; ++i)
            table(row, i);
    return table(row, part);
}

bool KeepsChannels(const CShaderInstruction& il)
{
    return il.GetHeader().hasPredicate || il.GetDestinationRegister(0).writeMask != kAllComponents;
}

} // namespace

uint32_t CVec4Translator::RegistersPerValue() const { return context.registersPerChannel; }

uint32_t CVec4Translator::SourceTemporary(uint32_t source, uint32_t part) const
{
    return PartOf(context.sourceTemporaries, source, part, RegistersPerValue());
}

uint32_t CVec4Translator::ResultTemporary(uint32_t destination, uint32_t part) const
{
    return PartOf(context.resultTemporaries, destination, part, RegistersPerValue());
}

uint32_t CVec4Translator::AddressRegister(uint32_t index, uint32_t part) const
{
    return PartOf(context.addressRegisters, index, part, RegistersPerValue());
}

uint32_t CVec4Translator::FlagRegister(uint32_t index) const { return context.flags(index); }

IRValue CVec4Translator::Source(const CShaderInstruction& il, uint32_t source) const
{
    return {SourceTemporary(source), il.GetSourceRegister(source)};
}

void CVec4Translator::FetchOperands(const CShaderInstruction& il, CIRBuilder& ir, uint32_t sources)
{
    for (uint32_t i = 0; i < sources; ++i)
        FetchSourceOperand(il, ir, i, il.GetDestinationRegister(0).writeMask);
    if (KeepsChannels(il))
        PrepareDestinationOperand(il, ir, 0);
    if (il.GetHeader().hasPredicate)
        LoadInstructionPredicate(il, ir);
}

CIRStep CVec4Translator::Compute(const CShaderInstruction& il, CIRBuilder& ir, IROpcode opcode,
                                 IRDataType type, uint32_t registers)
{
    return ComputeInto({ResultTemporary(), il.GetDestinationRegister(0), type}, il, ir, opcode, registers);
}

CIRStep CVec4Translator::ComputeInto(const IRTarget& target, const CShaderInstruction& il, CIRBuilder& ir,
                                     IROpcode opcode, uint32_t registers)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    CIRStep step = ir.Op(opcode, {.registers = registers, .predicated = header.hasPredicate});
    step.Dst(target).Precise(header.precise);
    if (header.hasPredicate) {
        const SShaderSourceRegisterToken& predicate = il.GetPredicateRegister();
        step.Predicate({FlagRegister(), predicate.Swizzle()}, predicate.negate);
    }
    return step;
}

CIRStep CVec4Translator::Compare(CIRBuilder& ir, IROpcode opcode, ILComparison comparison, const IRValue& a,
                                 const IRValue& b, uint32_t flag)
{
    CIRStep step = ir.Op(opcode);
    step.Set(&CIRKind10Instruction::SetComparison, static_cast<Comparison>(comparison));
    step.Src(a).Src(b).ExtraDst(FlagRegister(flag));
    return step;
}

void CVec4Translator::JoinParts(CIRBuilder& ir, uint32_t reg)
{
    const uint32_t parts = RegistersPerValue();
    if (parts == 1)
        return;
    CIRStep join = ir.Op(IROpcode::RegisterJoinPacked, {.parts = parts});
    join.Dst(reg);
    for (uint32_t i = 0; i < parts; ++i)
        join.Src(reg + i);
}

void CVec4Translator::SplitParts(CIRBuilder& ir, uint32_t reg)
{
    const uint32_t parts = RegistersPerValue();
    if (parts == 1)
        return;
    CIRStep split = ir.Op(IROpcode::RegisterSplitHalves, {.parts = parts});
    split.Src(reg);
    for (uint32_t i = 0; i < parts; ++i)
        split.Dst(reg + i);
}

// The program has one predicate register.
void CVec4Translator::LoadPredicate(CIRBuilder& ir, const SShaderSourceRegisterToken& from, uint32_t flag)
{
    if (from.number != 0)
        ir.Refuse();
    ir.Op(IROpcode::FlagCopy).ExtraSrc(context.predicate()).ExtraDst(FlagRegister(flag));
}

void CVec4Translator::LoadInstructionPredicate(const CShaderInstruction& il, CIRBuilder& ir, uint32_t flag)
{
    LoadPredicate(ir, il.GetPredicateRegister(), flag);
}

void CVec4Translator::LoadSourcePredicate(const CShaderInstruction& il, CIRBuilder& ir, uint32_t source)
{
    LoadPredicate(ir, il.GetSourceRegister(source), source);
}

} // namespace OXA
