// What the handlers of all operations have in common.
#include "translate/vec4/operation.h"

#include "il/opcode_table.h"
#include "ir/classes/alu/vec4_compare.h"
#include "ir/classes/control/control_flow.h"
#include "ir/program/vec4_contexts.h"
#include "native/encoder.h"
#include "translate/register_index.h"
#include "translate/vec4/operands.h"
#include "translate/vec4/translator.h"

namespace OXA {
namespace {

// Takes one instruction of the input program through a fixed course: sources, old destination
// values and the predicate go into temporaries, the handler computes there, and results are stored
// last, so that no result destroys an operand that is still needed. LoadPredicate fills flag 0,
// and ComputeInto later reads it without loading it. FetchFor decides which operands skip their
// temporaries; Source and ResultTemporary follow that decision, so it must come first. StorePair
// merges or orders two results that may share a register.
const CShaderInstruction kNoInstruction;
// Operations keep both of these by reference, so they have to outlive any object made by the
// two-argument constructor.
constexpr Vec4Row kNoRow = {};

// The registers of one value are numbered together, so that an instruction can take them as a run.
template <class Table>
uint32_t FirstPartOf(Table& table, uint32_t row, uint32_t registersPerValue)
{
    // The first request assigns the parts in order, and later ones get the same number back.
    // Callers add the part to it: the second half of a value is the result plus 1.
    if (!table.IsAssigned(row, 0))
        for (uint32_t i = 0; i < registersPerValue; ++i)
            table(row, i);
    return table(row, 0);
}

bool KeepsChannels(const CShaderInstruction& il, uint32_t destination = 0)
{
    // A store writes the whole register, so whatever the mask or the predicate leaves out must
    // already be in the temporary.
    return il.GetHeader().hasPredicate || il.GetDestinationRegister(destination).writeMask != kAllComponents;
}

enum class Overlap
{
    None,
    AtRunTime, // only an index knows
    Always,
};

// Whether both destinations are the same register, with other components of it.
Overlap FindOverlap(const CShaderInstruction& il)
{
    const ILRegister kind = il.GetDestinationRegister(0).kind;
    const auto a = RegisterIndex::OfDestination(il, 0);
    const auto b = RegisterIndex::OfDestination(il, 1);
    const bool areArrays = kind == ILRegister::Temporary;
    // For temporaries that are not plain the number names an array, so number and plainness must
    // agree before elements are compared. For other kinds the offset counts on from the number: 2
    // with offset 1 and 3 with none are both register 3.
    if (kind != il.GetDestinationRegister(1).kind ||
        (areArrays && (a.number != b.number || a.isPlain != b.isPlain)))
        return Overlap::None;
    if (!a.addressing && !b.addressing)
        return a.Fixed() == b.Fixed() ? Overlap::Always : Overlap::None;
    const bool haveOneIndex = a.addressing && b.addressing && *a.addressing == *b.addressing &&
                              a.addressingOffset == b.addressingOffset;
    if (!haveOneIndex)
        return Overlap::AtRunTime;
    return a.Fixed() == b.Fixed() ? Overlap::Always : Overlap::None;
}

// Whether components that are written wait for flags of others. A native flag decides for its own component
// or for all four.
bool MixesPredicate(const CShaderInstruction& il)
{
    const uint8_t swizzle = il.GetPredicateRegister().swizzle;
    // A replicated swizzle does not count, since one flag then decides for all four. Swizzle yxzw
    // counts for a write to x, which would wait for y, but not for a write to z alone.
    for (uint32_t i = 0; i < il.GetNumDestinations() && !IsReplicatedSwizzle(swizzle); ++i)
        for (uint32_t component = 0; component < kChannelCount; ++component)
            if (il.GetDestinationRegister(i).Writes(component) &&
                SwizzleComponent(swizzle, component) != component)
                return true;
    return false;
}

// The program has one predicate register.
void CopyPredicate(Vec4Operation& op, const SShaderSourceRegisterToken& from, uint32_t flag)
{
    if (from.number != 0)
        op.Refuse();
    op.Op(IROpcode::FlagCopy).ExtraSrc(op.context.predicate()).ExtraDst(op.Flag(flag));
}

} // namespace

Vec4Operation::Vec4Operation(CVec4Translator& translator, CIRBuilder& ir, const CShaderInstruction& il,
                             const Vec4Row& row)
    : translator(translator), ir(ir), il(il), row(row), setup(translator.setup), context(translator.context),
      stage(translator.stage)
{
}

Vec4Operation::Vec4Operation(CVec4Translator& translator, CIRBuilder& ir)
    : Vec4Operation(translator, ir, kNoInstruction, kNoRow)
{
}

uint32_t Vec4Operation::SourceCount() const { return GetOpcodeNumSources(il.GetHeader()); }

uint32_t Vec4Operation::RegistersPerValue() const { return context.registersPerValue; }

uint32_t Vec4Operation::SourceTemporary(uint32_t source) const
{
    return FirstPartOf(context.sourceTemporaries, source, RegistersPerValue());
}

uint32_t Vec4Operation::ResultTemporary(uint32_t destination) const
{
    if (resultIsInPlace_ && destination == 0)
        return context.temporaries(il.GetDestinationRegister(0).number);
    return FirstPartOf(context.resultTemporaries, destination, RegistersPerValue());
}

uint32_t Vec4Operation::AddressRegister(uint32_t index) const
{
    return FirstPartOf(context.addressRegisters, index, RegistersPerValue());
}

uint32_t Vec4Operation::NewValue() const
{
    const uint32_t value = context.translated.Take(RegistersPerValue());
    for (uint32_t part = 0; part < RegistersPerValue(); ++part)
        ir.Check(context.isNew.SetAt(value + part, true));
    return value;
}

uint32_t Vec4Operation::Flag(uint32_t index) const { return context.flags(index); }

IRValue Vec4Operation::Source(uint32_t source) const
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    return {sourcesInPlace_ >> source & 1 ? context.temporaries(token.number) : SourceTemporary(source),
            token};
}

IRValue Vec4Operation::ComponentForAll(uint32_t source, uint32_t number, bool)
{
    if (setup.HasHalfRegisters()) // one object at a time
        return Component(source, number);
    const uint32_t first = NewValue();
    ReadFirstChannel(*this, Component(source, number), first);
    return IRValue(first).Element(0);
}

IRValue Vec4Operation::SourceFor(IROpcode opcode, uint32_t source)
{
    const IRValue value = Source(source);
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    if ((!value.negate && !value.absolute) || traits.Has(IRTrait::SourceModifiers) ||
        traits.Has(IRTrait::LikeResult))
        return value;
    const IRDataType type = IsFloat(traits.sourceType) ? IRDataType::F32 : IRDataType::S32;
    // The move applies the modifiers and leaves the swizzle to the returned value: swizzled in
    // both steps, yxzw would cancel itself out. It writes the source's temporary even for a source
    // read in place, so the program's register keeps its value. A second call for a fetched source
    // would negate the negated copy again.
    const uint32_t into = SourceTemporary(source);
    Op(IROpcode::Vec4Move).Dst({into, kAllComponents, type}).Src(value.Swizzled(kIdentitySwizzle));
    return {into, value.swizzle};
}

void Vec4Operation::FetchFor(IROpcode, uint32_t sources, uint8_t components)
{
    const SShaderDestinationRegisterToken& result = il.GetDestinationRegister(0);
    // A sole result in a plain temporary can be computed where it belongs, unless the loop finds
    // it among the sources. For r1 = r1 + r2 both sources are read in place, but the result goes
    // through its temporary.
    resultIsInPlace_ = GetOpcodeNumDestinations(il.GetHeader()) == 1 &&
                       result.kind == ILRegister::Temporary && RegisterIndex::OfDestination(il, 0).isPlain;
    for (uint32_t i = 0; i < sources; ++i) {
        const SShaderSourceRegisterToken& source = il.GetSourceRegister(i);
        if (source.kind != ILRegister::Temporary || !RegisterIndex::OfSource(il, i).isPlain)
            continue;
        sourcesInPlace_ |= 1u << i;
        // Some instructions write a part of their result before they have read everything.
        resultIsInPlace_ &= source.number != result.number;
    }
    Fetch(sources, components);
}

void Vec4Operation::Fetch(uint32_t sources, uint8_t components)
{
    // The mask joins the components written with those read besides: a sum of products that writes
    // only x may still need y and z of an immediate.
    for (uint32_t i = 0; i < sources; ++i)
        if (!(sourcesInPlace_ >> i & 1))
            FetchSource(i, il.GetDestinationRegister(0).writeMask | components);
    if (KeepsChannels(il))
        PrepareDestination(0);
    if (il.GetHeader().hasPredicate)
        LoadPredicate();
}

CIRStep Vec4Operation::Compute(IROpcode opcode, IRDataType type)
{
    return ComputeInto({ResultTemporary(), il.GetDestinationRegister(0), type}, opcode);
}

CIRStep Vec4Operation::ComputeInto(const IRTarget& target, IROpcode opcode)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    CIRStep step = Op(opcode, {.predicated = header.hasPredicate});
    step.Dst(target).Precise(header.precise);
    if (header.hasPredicate) {
        const SShaderSourceRegisterToken& predicate = il.GetPredicateRegister();
        // LoadPredicate has already put mixed flags into the order of the components, so a swizzle
        // here would apply twice. Negation is left to this place in both cases.
        const IRValue flags = MixesPredicate(il) ? Flag() : IRValue(Flag(), predicate.Swizzle());
        step.Predicate(flags, predicate.negate);
    }
    return step;
}

CIRStep Vec4Operation::Intermediate(IROpcode opcode, uint32_t reg, IRDataType type)
{
    CIRStep step = Op(opcode);
    step.Dst({reg, kAllComponents, type}).Precise(il.GetHeader().precise);
    return step;
}

IRTarget Vec4Operation::UnpredicatedResult(IRDataType type) const
{
    // Destination 1's temporary serves as the register apart. It holds no old value, so all of it
    // is written, and the program's mask comes in with the move in StoreFrom.
    const bool isApart = il.GetHeader().hasPredicate;
    IRTarget result(ResultTemporary(isApart), il.GetDestinationRegister(0), type);
    if (isApart)
        result.writeMask = kAllComponents;
    return result;
}

void Vec4Operation::StoreFrom(const IRTarget& result)
{
    if (result.reg != ResultTemporary())
        Compute(IROpcode::Vec4Move, result.type).Src(result.reg);
    Store();
}

void Vec4Operation::FetchPair(uint32_t sources)
{
    for (uint32_t i = 0; i < sources; ++i)
        FetchSource(i, il.GetDestinationRegister(0).writeMask | il.GetDestinationRegister(1).writeMask);
    for (uint32_t i = 0; i < 2; ++i)
        if (IsWanted(i) && KeepsChannels(il, i))
            PrepareDestination(i);
    if (il.GetHeader().hasPredicate)
        LoadPredicate();
}

bool Vec4Operation::IsWanted(uint32_t destination) const
{
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(destination);
    return token.kind != ILRegister::Null && token.writeMask != 0;
}

IRTarget Vec4Operation::PairTarget(uint32_t destination) const
{
    IRTarget target(ResultTemporary(destination), il.GetDestinationRegister(destination));
    // There is no old value beside a result that goes nowhere.
    if (!IsWanted(destination))
        target.writeMask = kAllComponents;
    return target;
}

void Vec4Operation::KeepIndex(const RegisterIndex& index)
{
    const uint32_t value = NewValue();
    // The address register is only scratch, so the index moves on to a value of its own. The index
    // passed in must have an addressing register, as it is dereferenced here.
    LoadAddress(*this, 0, *index.addressing, index.addressingOffset);
    Move(*this, value, AddressRegister(0));
    keptIndices.Add(index, value);
}

void Vec4Operation::StorePair()
{
    if (!IsWanted(0) || !IsWanted(1)) {
        if (IsWanted(0) || IsWanted(1))
            Store(IsWanted(0) ? 0 : 1);
        return;
    }
    // Stores write whole registers, so that the second one would undo the first.
    const Overlap overlap = FindOverlap(il);
    if (overlap == Overlap::Always) {
        // With r1.xy and r1.zw, z and w join x and y in the first temporary, and one store writes
        // all four. The second temporary already holds old values where the predicate was false.
        Op(IROpcode::Vec4Move)
            .Dst({ResultTemporary(), il.GetDestinationRegister(1).WriteMask()})
            .Src(ResultTemporary(1));
        return Store();
    }
    // Both indices are read before either store, since the first could overwrite the register that
    // addresses the second.
    KeepIndices(*this, 2);
    const uint32_t first = StoreOrder(il, 1) < StoreOrder(il, 0), last = 1 - first;
    Store(first);
    if (overlap == Overlap::AtRunTime && KeepsChannels(il, last)) {
        // The first store may have changed the very register that the last one completes, so the
        // old value from FetchPair may be stale. The first temporary is free by now and holds the
        // last result while the old value is read again; the masked, predicated move then lays the
        // result over it.
        const uint32_t result = ResultTemporary(first);
        Op(IROpcode::RegisterMove).Dst(result).Src(ResultTemporary(last));
        PrepareDestination(last);
        IRTarget changed = PairTarget(last);
        changed.saturate = false; // it has been
        ComputeInto(changed, IROpcode::Vec4Move).Src(result);
    }
    Store(last);
}

CIRStep Vec4Operation::Compare(IROpcode opcode, ILComparison comparison, const IRValue& a, const IRValue& b,
                               uint32_t flag)
{
    CIRStep step = Op(opcode);
    step.Condition(comparison).Src(a).Src(b).ExtraDst(Flag(flag)).Precise(il.GetHeader().precise);
    return step;
}

CIRStep Vec4Operation::Select(const IRTarget& target, const IRValue& a, const IRValue& b, uint32_t flag)
{
    CIRStep step = Op(IROpcode::Vec4Select);
    step.Dst(target).Src(a).Src(b).ExtraSrc(Flag(flag)).Precise(il.GetHeader().precise);
    return step;
}

CIRStep Vec4Operation::Branch(IROpcode opcode)
{
    CIRStep step = Op(opcode);
    step.Set(&CIRControlFlow::isVec4, true);
    return step;
}

void Vec4Operation::JoinParts(uint32_t reg)
{
    const uint32_t parts = RegistersPerValue();
    if (parts == 1)
        return;
    // The parts are joined in place: reg is both the destination and the first source, so the
    // parts must lie side by side.
    CIRStep join = Op(IROpcode::RegisterJoinPacked, {.parts = parts});
    join.Dst(reg);
    for (uint32_t i = 0; i < parts; ++i)
        join.Src(reg + i);
}

void Vec4Operation::SplitParts(uint32_t reg)
{
    const uint32_t parts = RegistersPerValue();
    if (parts == 1)
        return;
    CIRStep split = Op(IROpcode::RegisterSplitHalves, {.parts = parts});
    split.Src(reg);
    for (uint32_t i = 0; i < parts; ++i)
        split.Dst(reg + i);
}

void Vec4Operation::LoadPredicate()
{
    const SShaderSourceRegisterToken& predicate = il.GetPredicateRegister();
    CopyPredicate(*this, predicate, 0);
    if (!MixesPredicate(il))
        return;
    // Nothing brings flags into another order, but masks can be read in any.
    const IRTarget masks(NewValue(), kAllComponents, IRDataType::S32);
    Op(IROpcode::Vec4Move).Dst(masks).Src(IRValue::Immediate(~0u));
    // With swizzle yxzw and the flag set for x alone, the masks are ~0 for x and 0 for the rest;
    // read through the swizzle, only y is ~0, and flag 0 ends up set for y alone.
    Select(masks, masks.reg, IRValue::Immediate(0u), 0);
    Compare(IROpcode::Vec4CompareS32, ILComparison::NotEqual, {masks.reg, predicate.Swizzle()},
            IRValue::Immediate(0u));
}

void Vec4Operation::LoadOldPredicate(uint32_t flag)
{
    Op(IROpcode::FlagCopy).ExtraSrc(context.predicate()).ExtraDst(Flag(flag));
}

// No instruction chooses between flags, but masks can be chosen.
void Vec4Operation::StorePredicate(const IRValue& masks)
{
    const IRTarget mask(ResultTemporary(), kAllComponents, IRDataType::S32);
    // The old flags become masks, the new masks move over them under the write mask and any
    // predicate in flag 0, and the mixture is compared back into flag 0 for Store. Components that
    // are not written thus keep their old flag. The new masks must not lie in destination 0's
    // temporary, which is overwritten first.
    LoadOldPredicate(1);
    Op(IROpcode::Vec4Move).Dst(mask).Src(IRValue::Immediate(~0u));
    Select(mask, mask.reg, IRValue::Immediate(0u), 1);
    Compute(IROpcode::Vec4Move, IRDataType::S32).Src(masks);
    Compare(IROpcode::Vec4CompareS32, ILComparison::NotEqual, mask.reg, IRValue::Immediate(0u));
    Store();
}

void Vec4Operation::LoadSourcePredicate(uint32_t source)
{
    CopyPredicate(*this, il.GetSourceRegister(source), source);
}

} // namespace OXA
