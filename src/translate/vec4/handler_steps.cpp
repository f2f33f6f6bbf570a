// What the handlers of all operations have in common.
#include "il_instruction.h"
#include "ir/classes/alu/vec4_compare.h"
#include "ir/program/vec4_contexts.h"
#include "native/encoder.h"
#include "translate/vec4/register_index.h"
#include "translate/vec4/translator.h"

namespace OXA {
namespace {

// The registers of one value are numbered together, so that an instruction can take them as a run.
template <class Table>
uint32_t PartOf(Table& table, uint32_t row, uint32_t part, uint32_t registersPerValue)
{
    // The whole row is numbered on the first request, from part 0 upward, whichever part is asked
    // for. A request that began with part 1 would otherwise break the run. Just part 0 is tested,
    // so a row must be filled through here and not part by part.
    if (!table.IsAssigned(row, 0))
        for (uint32_t i = 0; i < registersPerValue; ++i)
            table(row, i);
    return table(row, part);
}

// True if the instruction can leave something of destination 0 as it was. The result temporary
// then has to start with the old value, because the store writes the whole register back.
bool KeepsChannels(const CShaderInstruction& il)
{
    return il.GetHeader().hasPredicate || il.GetDestinationRegister(0).writeMask != kAllComponents;
}

// Both destinations are the same register, with other components of it.
bool NamesOneRegister(const CShaderInstruction& il)
{
    const auto a = SVec4RegisterIndex::OfDestination(il, 0);
    const auto b = SVec4RegisterIndex::OfDestination(il, 1);
    // The two negations compare whether there is addressing at all. After that test the last line
    // may dereference both, since a has addressing and b therefore has it too.
    if (il.GetDestinationRegister(0).kind != il.GetDestinationRegister(1).kind || a.number != b.number ||
        a.offset != b.offset || !a.addressing != !b.addressing)
        return false;
    return !a.addressing || (*a.addressing == *b.addressing && a.addressingOffset == b.addressingOffset);
}

} // namespace

uint32_t CVec4Translator::RegistersPerValue() const { return context.registersPerValue; }

// The first call for a source also assigns its registers in the shared context, although the
// method is const.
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

// Emits nothing. It joins the temporary with the swizzle and the sign modifiers of the operand, so
// they take effect where the value is read. The operand must have been fetched before that step.
IRValue CVec4Translator::Source(const CShaderInstruction& il, uint32_t source) const
{
    return {SourceTemporary(source), il.GetSourceRegister(source)};
}

// Gives the operand in a form that the opcode can take. Where the opcode has no modifiers, they
// are applied to the temporary in place and the returned value is free of them. Call it once for
// such a source: a second call would start from the token again and turn -x back into x.
IRValue CVec4Translator::SourceFor(IROpcode opcode, const CShaderInstruction& il, CIRBuilder& ir,
                                   uint32_t source)
{
    const IRValue value = Source(il, source);
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    if ((!value.negate && !value.absolute) || traits.Has(IRTrait::SourceModifiers) ||
        traits.Has(IRTrait::LikeResult))
        return value;
    // The type decides what a minus does. The bits of 1.0f, 0x3F800000, become 0xBF800000 as F32,
    // but 0xC0800000 as S32.
    const IRDataType type = IsFloat(traits.sourceType) ? IRDataType::F32 : IRDataType::S32;
    ir.Op(IROpcode::Vec4Move).Dst({value.reg, kAllComponents, type}).Src(value.Swizzled(kIdentitySwizzle));
    // The move kept the components in their places, so the swizzle still has to be applied here.
    // Done in both places, a swizzle of yxzw would cancel itself.
    return {value.reg, value.swizzle};
}

// Emits what has to come before the computation: copies of the sources, the old value of the
// destination if part of it survives, and the flag of the predicate. Extra components are for
// operations that read more than they write, such as one that writes x from a whole vector.
void CVec4Translator::FetchOperands(const CShaderInstruction& il, CIRBuilder& ir, uint32_t sources,
                                    uint8_t components)
{
    for (uint32_t i = 0; i < sources; ++i)
        FetchSourceOperand(il, ir, i, il.GetDestinationRegister(0).writeMask | components);
    // Without the old value, the store would put undefined components into the program's register.
    if (KeepsChannels(il))
        PrepareDestinationOperand(il, ir, 0);
    if (il.GetHeader().hasPredicate)
        LoadInstructionPredicate(il, ir);
}

// The step that makes the final result of destination 0. It fills the result temporary, and the
// program's register changes only with the store that follows.
CIRStep CVec4Translator::Compute(const CShaderInstruction& il, CIRBuilder& ir, IROpcode opcode,
                                 IRDataType type)
{
    return ComputeInto({ResultTemporary(), il.GetDestinationRegister(0), type}, il, ir, opcode);
}

// Begins a step under the predicate of the instruction and returns it without sources, which the
// caller appends in the order of the opcode. The flag read here must have been loaded earlier, as
// the fetching methods do for predicated instructions.
CIRStep CVec4Translator::ComputeInto(const IRTarget& target, const CShaderInstruction& il, CIRBuilder& ir,
                                     IROpcode opcode)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    CIRStep step = ir.Op(opcode, {.predicated = header.hasPredicate});
    step.Dst(target).Precise(header.precise);
    if (header.hasPredicate) {
        const SShaderSourceRegisterToken& predicate = il.GetPredicateRegister();
        step.Predicate({FlagRegister(), predicate.Swizzle()}, predicate.negate);
    }
    return step;
}

// For values between the fetch and the final step. It takes neither the write mask nor the
// predicate, so that a later step can read any component. For the same reason it must not aim at a
// result temporary that holds an old value still needed.
CIRStep CVec4Translator::Intermediate(const CShaderInstruction& il, CIRBuilder& ir, IROpcode opcode,
                                      uint32_t reg, IRDataType type)
{
    CIRStep step = ir.Op(opcode);
    step.Dst({reg, kAllComponents, type}).Precise(il.GetHeader().precise);
    return step;
}

// For sequences whose last step cannot be predicated. With a predicate they write a second
// temporary in full, and the old value in the first one stays intact until StoreFrom merges the
// two.
IRTarget CVec4Translator::UnpredicatedResult(const CShaderInstruction& il, IRDataType type) const
{
    // The flag serves as the index below: false names temporary 0, true names temporary 1.
    const bool isApart = il.GetHeader().hasPredicate;
    IRTarget result(ResultTemporary(isApart), il.GetDestinationRegister(0), type);
    if (isApart)
        result.writeMask = kAllComponents;
    return result;
}

void CVec4Translator::StoreFrom(const CShaderInstruction& il, CIRBuilder& ir, const IRTarget& result)
{
    // The result was computed apart. This move brings it over under the predicate and the write
    // mask, so that the old value remains wherever either of them excludes a component.
    if (result.reg != ResultTemporary())
        Compute(il, ir, IROpcode::Vec4Move, result.type).Src(result.reg);
    StoreDestinationOperand(il, ir, 0);
}

void CVec4Translator::FetchPairOperands(const CShaderInstruction& il, CIRBuilder& ir, uint32_t sources)
{
    const bool hasPredicate = il.GetHeader().hasPredicate;
    const SShaderDestinationRegisterToken* destinations[] = {&il.GetDestinationRegister(0),
                                                             &il.GetDestinationRegister(1)};
    // Both results come from the same sources, so a component is needed if either destination
    // writes it: masks x and zw ask for x, z and w.
    for (uint32_t i = 0; i < sources; ++i)
        FetchSourceOperand(il, ir, i, destinations[0]->writeMask | destinations[1]->writeMask);
    // A destination that goes nowhere has no old value to load, and one that is wholly overwritten
    // without a predicate needs none.
    for (uint32_t i = 0; i < 2; ++i)
        if (IsWanted(*destinations[i]) && (hasPredicate || destinations[i]->writeMask != kAllComponents))
            PrepareDestinationOperand(il, ir, i);
    if (hasPredicate)
        LoadInstructionPredicate(il, ir);
}

IRTarget CVec4Translator::PairTarget(const CShaderInstruction& il, uint32_t destination) const
{
    IRTarget target(ResultTemporary(destination), il.GetDestinationRegister(destination));
    // There is no old value beside a result that goes nowhere.
    if (!IsWanted(il.GetDestinationRegister(destination)))
        target.writeMask = kAllComponents;
    return target;
}

// For r2.x and r2.y, temporary 0 holds the old r2 with the new x, and temporary 1 the old r2 with
// the new y. The move takes y over into temporary 0, and a single store then writes both.
// Different registers are stored one by one.
void CVec4Translator::StorePair(const CShaderInstruction& il, CIRBuilder& ir)
{
    const bool wanted[] = {IsWanted(il.GetDestinationRegister(0)), IsWanted(il.GetDestinationRegister(1))};
    // Stores write whole registers, so that the second one would undo the first.
    if (wanted[0] && wanted[1] && NamesOneRegister(il))
        ir.Op(IROpcode::Vec4Move)
            .Dst({ResultTemporary(), il.GetDestinationRegister(1).WriteMask()})
            .Src(ResultTemporary(1));
    else if (wanted[1])
        StoreDestinationOperand(il, ir, 1);
    if (wanted[0])
        StoreDestinationOperand(il, ir, 0);
}

// Leaves the outcome in the flag. The step has no ordinary destination yet, which a caller can
// still add to the returned step.
CIRStep CVec4Translator::Compare(CIRBuilder& ir, IROpcode opcode, ILComparison comparison, const IRValue& a,
                                 const IRValue& b, uint32_t flag)
{
    CIRStep step = ir.Op(opcode);
    // The cast relies on both enumerations giving the same number to the same comparison.
    step.Set(&CIRVec4Compare::SetComparison, static_cast<Comparison>(comparison));
    step.Src(a).Src(b).ExtraDst(FlagRegister(flag));
    return step;
}

// Takes the flag as a source and not as a predicate, so the step writes whatever the target's mask
// allows. The flag index must be the one that was given to Compare.
CIRStep CVec4Translator::Select(CIRBuilder& ir, const IRTarget& target, const IRValue& a, const IRValue& b,
                                uint32_t flag)
{
    CIRStep step = ir.Op(IROpcode::Vec4Select);
    step.Dst(target).Src(a).Src(b).ExtraSrc(FlagRegister(flag));
    return step;
}

// Turns the registers of a value into one packed run, in place, as messages take it. This relies
// on the consecutive numbers from PartOf: two parts are read from reg and reg + 1. Steps that work
// on separate parts need SplitParts first.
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

// The reverse of JoinParts, for answers that arrive as one run. A value of one register has the
// right form already.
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
    // A native flag decides for its own component or for all four.
    const uint8_t swizzle = il.GetPredicateRegister().swizzle;
    // A replicated swizzle such as yyyy is one decision for all components and passes. Otherwise
    // each written component must be decided by its own flag: yxzw passes with mask z, but not
    // with mask x, which would ask for y.
    for (uint32_t i = 0; i < il.GetNumDestinations() && !IsReplicatedSwizzle(swizzle); ++i)
        for (uint32_t component = 0; component < 4; ++component)
            if ((il.GetDestinationRegister(i).writeMask >> component & 1) &&
                SwizzleComponent(swizzle, component) != component)
                ir.Refuse();
    LoadPredicate(ir, il.GetPredicateRegister(), flag);
}

void CVec4Translator::LoadSourcePredicate(const CShaderInstruction& il, CIRBuilder& ir, uint32_t source)
{
    // The source index is also the flag index, so predicates from different sources lie in
    // different flags.
    LoadPredicate(ir, il.GetSourceRegister(source), source);
}

} // namespace OXA
