/*
 * Translates one program instruction into scalar ones, each for a single component and half of the
 * channels. An operation usually fetches its sources into temporaries, computes into a result
 * temporary and stores that into the destination. In between, a step collects operands and
 * settings, and only its destructor makes the instructions. Values and flags are therefore named
 * as a whole, and each instruction works out its own registers from component, half and swizzle. A
 * step has to end before the next one begins, or the instructions come out in the wrong order.
 */
#include "translate/scalar/operation.h"

#include "il/il_state.h"
#include "il/opcode_table.h"
#include "ir/opcode_twins.h"
#include "ir/program/scalar_contexts.h"
#include "translate/scalar/operands.h"
#include "translate/scalar/translator.h"

#include <bit>

namespace OXA {
namespace {

// Stand for the instruction and its row in operations that belong to no instruction of the
// program.
const CShaderInstruction kNoInstruction;
constexpr ScalarRow kNoRow = {};

// What a result is computed for. An operation without one looks at the first component of its sources.
uint8_t WrittenComponents(const CShaderInstruction& il)
{
    const uint32_t destinations = GetOpcodeNumDestinations(il.GetHeader());
    // Without a destination the mask starts as X alone, otherwise empty. Several destinations add
    // up, so that sources are fetched for every component that one of them needs.
    uint8_t written = destinations == 0;
    for (uint32_t i = 0; i < destinations; ++i)
        written |= il.GetDestinationRegister(i).writeMask;
    return written;
}

} // namespace

// --- One instruction for each component and half

ScalarStep& ScalarStep::Dst(const IRTarget& target)
{
    // One operand too many refuses the translation, as dropping it would change the meaning.
    if (destinationCount_ < std::size(destinations_))
        destinations_[destinationCount_++] = target;
    else
        op_.Refuse();
    return *this;
}

ScalarStep& ScalarStep::Src(const IRValue& value)
{
    if (sourceCount_ < kMost)
        sources_[sourceCount_++] = value;
    else
        op_.Refuse();
    return *this;
}

ScalarStep& ScalarStep::ExtraDst(const IRTarget& flag)
{
    // Keeps the number of the flag only. Its register differs by component and half and is found
    // when the instructions are made.
    flagWritten_ = flag.reg;
    return *this;
}

ScalarStep& ScalarStep::ExtraSrc(const IRValue& flag)
{
    flagRead_ = flag.reg;
    return *this;
}

ScalarStep& ScalarStep::Predicate(const IRValue& flag, bool inverse)
{
    // The flag becomes an extra source, so a step can have either a predicate or another flag to
    // read, not both.
    arguments_.predicated = true;
    predicateInverse_ = inverse;
    return ExtraSrc(flag);
}

// The instructions of a step differ in their registers alone.
void ScalarStep::Make(uint32_t component, uint32_t value, uint32_t half)
{
    // The first instruction is built with all its settings. The others are copies of it in which
    // only the channel group, registers, elements and flags change, so whatever else varies by
    // component would be lost.
    if (!first_)
        return MakeFirst(component, value, half);
    // The builder may give no instruction, and then there is nothing to adjust.
    CIRInstruction* ir = op_.ir.Repeat(*first_).Get();
    if (!ir)
        return;
    ir->channelGroup = op_.ChannelGroup(half);
    for (uint32_t i = 0; i < destinationCount_; ++i)
        ir->Destination(i).reg = RegisterWritten(i, component, value, half);
    for (uint32_t i = 0; i < sourceCount_; ++i) {
        // The element changes as well, because a replicated vector keeps its components in one
        // register.
        const IRValue read = ValueRead(i, value, half);
        ir->Source(i).reg = read.reg;
        ir->Source(i).element = read.element;
    }
    if (flagRead_)
        ir->ExtraSource(0).reg = FlagRead(component, half);
    if (flagWritten_)
        ir->ExtraDestination(0).reg = op_.FlagRegister(*flagWritten_, component, half);
}

void ScalarStep::MakeFirst(uint32_t component, uint32_t value, uint32_t half)
{
    CIRStep step = op_.ir.Op(ScalarTwinOf(opcode_), arguments_);
    // Must be set before any operand is added: RegisterWritten and ValueRead ask it for the types.
    CIRInstruction* ir = first_ = step.Get();
    if (!ir)
        return;
    step.ChannelGroup(op_.ChannelGroup(half)).Precise(precise_);
    // Adds to the setting that the builder may have made and never clears it.
    ir->noMask |= noMask_;
    if (comparison_)
        ir->SetComparison(static_cast<Comparison>(*comparison_));
    for (uint32_t i = 0; i < destinationCount_; ++i) {
        IRTarget target = destinations_[i];
        target.reg = RegisterWritten(i, component, value, half);
        // A component has registers of its own here, so the instruction writes them in full and
        // the step's mask only decides which instructions exist.
        target.writeMask = kAllComponents;
        step.Dst(target);
        if (target.mayBeHalf && ir->kind == IRKind::ScalarAlu && i < ir->DestinationCount() &&
            ir->Destination(i).type == IRDataType::F32) {
            // A result that may be of half precision lies in words even when it is computed in
            // full, so that readers find one layout. The flag beside it says which it is.
            ir->Destination(i).packing = Packing::Word;
            ir->Destination(i).halfPrecision = target.isHalf;
        }
    }
    for (uint32_t i = 0; i < sourceCount_; ++i) {
        const IRValue read = ValueRead(i, value, half);
        step.Src(read);
        // Types are asked for arithmetic and comparisons only; other kinds never count as floating
        // point here.
        const bool isFloat = ir->kind == IRKind::ScalarAlu || ir->kind == IRKind::ScalarCompare
                                 ? IsFloat(ir->GetSourceDataType(i))
                                 : false;
        // Immediates and single elements are not laid out by channel, so they keep their own
        // packing.
        if (read.mayBeHalf && isFloat && !read.isImmediate && !read.elementSelected)
            ir->Source(i).packing = Packing::Word;
    }
    if (flagRead_) {
        // The predicate follows the ordinary sources, so before it is added their count is its
        // position.
        if (predicateInverse_)
            ir->SetPredicateInverse(true, ir->SourceCount());
        step.ExtraSrc(FlagRead(component, half));
    }
    if (flagWritten_)
        step.ExtraDst(op_.FlagRegister(*flagWritten_, component, half));
}

// A 64-bit result is found by the number of the value and a 32-bit one by the component, as one
// wide value covers two components.
uint32_t ScalarStep::RegisterWritten(uint32_t destination, uint32_t component, uint32_t value,
                                     uint32_t half) const
{
    const uint32_t reg = destinations_[destination].reg;
    return first_->Has(IRTrait::WideData) && Is64Bit(first_->GetDestinationDataType(destination))
               ? op_.context.WideRegisterOf(reg, value, half)
               : op_.context.RegisterOf(reg, component, half);
}

IRValue ScalarStep::ValueRead(uint32_t source, uint32_t value, uint32_t half) const
{
    IRValue read = sources_[source];
    if (read.quadReplicated) { // each component is one of the four
        // The swizzle picks within the four dwords: for a vector that starts at element 4,
        // component z is element 6.
        read = read.Element(read.element + SwizzleComponent(read.swizzle, value));
        read.swizzle = kIdentitySwizzle;
        read.quadReplicated = false;
    }
    // Immediates and chosen elements are the same for every component and stay as they are.
    if (!read.isImmediate && !read.elementSelected) {
        read.reg = first_->Has(IRTrait::WideData) && Is64Bit(first_->GetSourceDataType(source))
                       ? op_.context.WideRegisterOf(read.reg, value, half)
                       : op_.context.RegisterOf(read.reg, SwizzleComponent(read.swizzle, value), half);
        // The swizzle has just been used to find the register. Left in place, it would be applied
        // a second time.
        read.swizzle = kIdentitySwizzle;
    }
    return read;
}

// The program's predicate has a swizzle of its own, which PredicateFlag applies. Other flags go
// straight by component.
uint32_t ScalarStep::FlagRead(uint32_t component, uint32_t half) const
{
    return readsPredicate_ ? op_.PredicateFlag(component, half)
                           : op_.FlagRegister(*flagRead_, component, half);
}

// Calls the body with each component to compute, and with the value that it comes from. On 64-bit values an
// instruction serves two components. Where it gives 32 bits, the first component that is written receives
// the first value, the others the second.
template <class Body>
void ScalarStep::ForEachComponent(Body body) const
{
    const SIROpcodeTraits& traits = TraitsOf(ScalarTwinOf(opcode_));
    const bool isWide = traits.Has(IRTrait::WideData);
    // Also true for a wide comparison that writes flags alone, which has no result type to go by.
    const bool givesPairs = isWide && (destinationCount_ == 0 || Is64Bit(traits.resultType));
    uint8_t components = destinationCount_ == 0 ? kAllComponents : 0;
    for (uint32_t i = 0; i < destinationCount_; ++i)
        components |= destinations_[i].writeMask;
    // A step never goes beyond the components of its operation, even if its target allows all
    // four.
    components &= op_.components_;
    if (givesPairs) {
        for (const uint32_t value : {0, 1})
            if (components >> 2 * value & 0b11)
                body(2 * value, value);
        return;
    }
    // For wide sources with a 32-bit result, mask 0b1010 gives y the first value and w the second.
    for (uint32_t component = 0, first = std::countr_zero(components); component < 4; ++component)
        if (components >> component & 1)
            body(component, isWide ? component != first : component);
}

// This is where the instructions are made, at the end of the statement if the step is a temporary.
// A step that has been handed on makes none, or they would appear twice.
ScalarStep::~ScalarStep()
{
    if (isHandedOn_)
        return;
    arguments_.registers = op_.context.registersPerValue;
    // With neither a result nor flags there is nothing to do by component, so one instruction is
    // enough.
    if (destinationCount_ == 0 && !flagWritten_) { // the thread's own state
        Make(0, 0, 0);
        return;
    }
    // All components of one half come before those of the next. A step may be limited to one half.
    for (uint32_t half = 0; half < op_.HalfCount(); ++half)
        if (!op_.onlyHalf_ || *op_.onlyHalf_ == half)
            ForEachComponent([&](uint32_t component, uint32_t value) { Make(component, value, half); });
}

// --- The operation

ScalarOperation::ScalarOperation(CScalarTranslator& translator, CIRBuilder& ir, const CShaderInstruction& il,
                                 const ScalarRow& row)
    : translator(translator), ir(ir), il(il), row(row), setup(translator.setup), context(translator.context),
      stage(translator.stage), components_(WrittenComponents(il))
{
}

ScalarOperation::ScalarOperation(CScalarTranslator& translator, CIRBuilder& ir)
    : ScalarOperation(translator, ir, kNoInstruction, kNoRow)
{
    // Replaces the mask taken from the empty instruction, since no destination limits what is
    // computed here.
    components_ = kAllComponents;
}

bool ScalarOperation::ReadsWaitingLanes() const
{
    const ILOpcodeInfo& info = InfoOf(il.GetHeader());
    // Headers and blocks of memory take whole registers, also where the last thread of a group lacks lanes.
    const bool takesWhole = info.data.copied.end == 0;
    // Lanes that wait matter only to opcodes marked for it, and of those only if whole registers
    // are read or if lanes can wait at all.
    return info.Has(ILOpcodeInfo::ReadsWaitingLanes) && (takesWhole || MayLanesWait(translator));
}

uint32_t ScalarOperation::HalfCount() const { return context.halves; }

uint32_t ScalarOperation::RegisterOf(uint32_t value, uint32_t component, uint32_t half) const
{
    return context.RegisterOf(value, component, half);
}

uint8_t ScalarOperation::ChannelGroup(uint32_t half) const { return static_cast<uint8_t>(2 * half); }

// Takes two new registers for the parts and leaves the source alone. JoinEighths puts such a pair
// back together in the same order.
std::array<uint32_t, 2> ScalarOperation::SplitEighths(uint32_t reg, uint8_t group)
{
    const std::array<uint32_t, 2> eighths = {context.translated.Take(1), context.translated.Take(1)};
    CIRStep split = ir.Op(IROpcode::RegisterSplitHalves, {.parts = 2});
    split.ChannelGroup(group).Src(reg).Dst(eighths[0]).Dst(eighths[1]);
    return eighths;
}

void ScalarOperation::JoinEighths(uint32_t into, const std::array<uint32_t, 2>& eighths, uint8_t group)
{
    CIRStep join = ir.Op(IROpcode::RegisterJoin, {.parts = 2});
    join.ChannelGroup(group).Dst(into).Src(eighths[0]).Src(eighths[1]);
}

// The program's predicate is kept apart from the numbered flags, so its number must not reach
// their table.
uint32_t ScalarOperation::FlagRegister(uint32_t flag, uint32_t component, uint32_t half) const
{
    return flag == kProgramPredicate ? context.predicate(component, half)
                                     : context.flags(flag, component, half);
}

CIRStep ScalarOperation::One(IROpcode opcode, uint32_t half, const SIRArguments& arguments)
{
    // The number of registers is filled in here for everyone, so a value that the caller sets for
    // it has no effect.
    SIRArguments complete = arguments;
    complete.registers = context.registersPerValue;
    CIRStep step = ir.Op(opcode, complete);
    step.ChannelGroup(ChannelGroup(half));
    return step;
}

uint32_t ScalarOperation::FetchedSource(uint32_t source) const
{
    return context.sourceChannels(source, 0, 0, 0);
}
uint32_t ScalarOperation::SourceTemporary(uint32_t source) const
{
    // These temporaries follow those for results in the same table, so the two never overlap as
    // long as no destination has a number of kResults or more.
    return ResultTemporary(CScalarTranslationContext::kResults + source);
}
uint32_t ScalarOperation::ResultTemporary(uint32_t destination) const
{
    return context.resultChannels(destination, 0, 0, 0);
}
uint32_t ScalarOperation::Scratch(uint32_t index) const { return context.scratchChannels(index, 0, 0, 0); }

uint32_t ScalarOperation::NewValue() const { return context.TakeValue(); }

uint32_t ScalarOperation::SourceCount() const { return GetOpcodeNumSources(il.GetHeader()); }

// The given components come on top of those that the operation writes; they cannot reduce them.
void ScalarOperation::Fetch(uint32_t sources, uint8_t components)
{
    for (uint32_t i = 0; i < sources; ++i)
        FetchSource(i, components_ | components);
}

// Like Fetch, but lets arithmetic read a constant vector directly from its register, which saves a
// copy for each component.
void ScalarOperation::FetchFor(IROpcode opcode, uint32_t sources, uint8_t components)
{
    const SIROpcodeTraits& traits = TraitsOf(ScalarTwinOf(opcode));
    const bool isArithmetic = traits.kind == IRKind::ScalarAlu || traits.kind == IRKind::ScalarCompare;
    // Without a program to ask, precision is assumed to be in use.
    const bool mayUsePrecision = !setup.program || setup.program->use.usesPrecision;
    // Direct reads are left out for opcodes with fixed or wide sources, and for instructions that
    // use reduced precision. Those get their values in temporaries.
    const bool readsElements = isArithmetic && !traits.Has(IRTrait::FixedSources) &&
                               !traits.Has(IRTrait::WideData) && !(mayUsePrecision && il.UsesPrecision());
    const uint8_t mask = components_ | components;
    for (uint32_t i = 0; i < sources; ++i)
        if (const std::optional<IRValue> constant =
                readsElements ? ReadConstantVector(*this, i, mask) : std::nullopt)
            sources_[i] = *constant;
        else
            FetchSource(i, mask);
}

// Leads the mask through the swizzle: if x and y are wanted and both select z, only z has to be
// fetched.
uint8_t ScalarOperation::ComponentsRead(uint32_t source, uint8_t mask) const
{
    const uint8_t swizzle = il.GetSourceRegister(source).swizzle;
    uint8_t read = 0;
    for (uint32_t component = 0; component < 4; ++component)
        if (mask >> component & 1)
            read |= 1 << SwizzleComponent(swizzle, component);
    return read;
}

void ScalarOperation::FetchSource(uint32_t source, uint8_t mask)
{
    // There is a fixed number of places for sources, and one beyond them refuses the translation.
    if (source >= std::size(sources_))
        return Refuse();
    ForLanesRead([&] { sources_[source] = ReadScalarSource(*this, source, ComponentsRead(source, mask)); });
}

IRValue ScalarOperation::Source(uint32_t source) const
{
    // Swizzle and modifiers come from the instruction. Whether the value is a replicated vector,
    // and where it starts, is known only from the fetch and has to be copied over.
    IRValue value(sources_[source].reg, il.GetSourceRegister(source));
    value.quadReplicated = sources_[source].quadReplicated;
    value.element = sources_[source].element;
    return value;
}

// For opcodes that cannot negate or take the absolute value themselves, a move does it first.
IRValue ScalarOperation::SourceFor(IROpcode opcode, uint32_t source)
{
    const IRValue value = Source(source);
    const SIROpcodeTraits& traits = TraitsOf(ScalarTwinOf(opcode));
    if ((!value.negate && !value.absolute) || traits.Has(IRTrait::SourceModifiers) ||
        traits.Has(IRTrait::LikeResult))
        return value;
    // The type decides what negation means: the sign of a floating-point number, or the complement
    // of an integer.
    const IRDataType type = IsFloat(traits.sourceType) ? IRDataType::F32 : IRDataType::S32;
    const uint32_t into = SourceTemporary(source);
    ForLanesRead([&] { Op(IROpcode::ScalarMove).Dst({into, kAllComponents, type}).Src(value); });
    // The move has used up swizzle and modifiers, so the plain temporary is returned.
    return into;
}

ScalarStep ScalarOperation::Compute(IROpcode opcode, IRDataType type)
{
    return ComputeInto({ResultTemporary(), il.GetDestinationRegister(0), type}, opcode);
}

// Runs for all channels: the store asks for the program's predicate.
ScalarStep ScalarOperation::ComputeInto(const IRTarget& target, IROpcode opcode)
{
    ScalarStep step(*this, opcode, {});
    step.Dst(target).Precise(il.GetHeader().precise);
    return step;
}

// For values on the way to a result: the destination's mask and modifiers do not apply to them.
ScalarStep ScalarOperation::Intermediate(IROpcode opcode, uint32_t reg, IRDataType type)
{
    ScalarStep step(*this, opcode, {});
    step.Dst({reg, kAllComponents, type}).Precise(il.GetHeader().precise);
    return step;
}

// Writes a flag and no register. CompareInto writes a mask beside it and says so in its arguments.
ScalarStep ScalarOperation::Compare(IROpcode opcode, ILComparison comparison, const IRValue& a,
                                    const IRValue& b, uint32_t flag)
{
    ScalarStep step(*this, opcode, {});
    step.Condition(comparison).Src(a).Src(b).ExtraDst(flag).Precise(il.GetHeader().precise);
    return step;
}

ScalarStep ScalarOperation::CompareInto(const IRTarget& mask, IROpcode opcode, ILComparison comparison,
                                        const IRValue& a, const IRValue& b, uint32_t flag)
{
    ScalarStep step(*this, opcode, {.writesRegister = true});
    step.Condition(comparison).Dst(mask).Src(a).Src(b).ExtraDst(flag).Precise(il.GetHeader().precise);
    return step;
}

ScalarStep ScalarOperation::Select(const IRTarget& target, const IRValue& a, const IRValue& b, uint32_t flag)
{
    ScalarStep step(*this, IROpcode::Vec4Select, {});
    step.Dst(target).Src(a).Src(b).ExtraSrc(flag).Precise(il.GetHeader().precise);
    return step;
}

CIRStep ScalarOperation::Branch(IROpcode opcode)
{
    // After a branch other code may come next, where the reads made so far need not have happened.
    // They must not be taken as known any longer.
    translator.knownReads.EndRun();
    return ir.Op(opcode, ir.dispatched);
}

void ScalarOperation::Test(IROpcode opcode, ILComparison comparison, const IRValue& a, const IRValue& b)
{
    // A condition is a single value for each channel, so only X is compared.
    WithComponents(1, [&] { Compare(opcode, comparison, a, b); });
}

// Copies the component that the source names to component 0 of flag 0, where Tested looks for the
// condition. There is only predicate 0.
void ScalarOperation::LoadSourcePredicate(uint32_t source)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    if (token.number != 0)
        Refuse();
    for (uint32_t half = 0; half < HalfCount(); ++half)
        ir.Op(IROpcode::FlagCopy)
            .ChannelGroup(ChannelGroup(half))
            .ExtraSrc(context.predicate(SwizzleComponent(token.swizzle, 0), half))
            .ExtraDst(context.flags(0, 0, half));
}

IRValue ScalarOperation::Tested(uint8_t)
{
    if (HalfCount() == 1)
        return context.flags(0, 0, 0);
    // Two halves keep their flags apart, but a single instruction for all channels needs them in
    // one piece.
    const uint32_t joined = context.translated.Take(2);
    CIRStep join = ir.Op(IROpcode::FlagJoin, {.parts = 2});
    for (uint32_t half = 0; half < 2; ++half)
        join.ExtraSrc(context.flags(0, 0, half));
    join.ExtraDst(joined);
    return joined;
}

IRValue ScalarOperation::Component(uint32_t source, uint32_t number) const
{
    const IRValue value = Source(source);
    // Gives the register of the first half only.
    return context.RegisterOf(value.reg, SwizzleComponent(value.swizzle, number), 0);
}

IRValue ScalarOperation::ComponentForAll(uint32_t source, uint32_t number, bool mayDiffer)
{
    // If the channels surely agree, any of them will do. Otherwise the first running one decides,
    // and its value is read as one element for all.
    if (!mayDiffer)
        return Component(source, number);
    const uint32_t first = NewValue();
    ReadFirstChannel(*this, Source(source).Channel(number), first);
    return IRValue(first).Element(0);
}

IRTarget ScalarOperation::UnpredicatedResult(IRDataType type) const
{
    return {ResultTemporary(), il.GetDestinationRegister(0), type};
}

void ScalarOperation::StoreMasks()
{
    // Predicates are flags, so masks bound for them have to be turned into flags first.
    if (il.GetDestinationRegister(0).kind == ILRegister::Predicate)
        StorePredicate(ResultTemporary());
    else
        Store();
}

// A predicated instruction must leave the old flags in excluded channels. None chooses between flags, but
// masks can be chosen.
void ScalarOperation::StorePredicate(const IRValue& masks)
{
    if (il.GetDestinationRegister(0).number != 0)
        return Refuse();
    IRValue stored = masks;
    if (il.GetHeader().hasPredicate) {
        const IRTarget mask(NewValue(), kAllComponents, IRDataType::S32);
        // Where the old flag is set the ones stay, and elsewhere the selection makes them zero.
        // The move then replaces this by the new mask in channels that pass, so the comparison
        // below gives the others their old flag again.
        Op(IROpcode::Vec4Move).Dst(mask).Src(IRValue::Immediate(~0u));
        Select(mask, mask.reg, IRValue::Immediate(0u), kProgramPredicate);
        MoveIfPassed(mask).Src(masks);
        stored = mask.reg;
    }
    // Any bit set in the mask makes the flag true.
    Compare(IROpcode::Vec4CompareS32, ILComparison::NotEqual, stored, IRValue::Immediate(0u),
            kProgramPredicate);
}

bool ScalarOperation::IsWanted(uint32_t destination) const
{
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(destination);
    return token.kind != ILRegister::Null && token.writeMask != 0;
}

void ScalarOperation::FetchPair(uint32_t sources) { Fetch(sources); }

IRTarget ScalarOperation::PairTarget(uint32_t destination) const
{
    IRTarget target(ResultTemporary(destination), il.GetDestinationRegister(destination));
    // The target keeps its position, so the other destination stays where the opcode expects it.
    // With an empty mask, it adds no components.
    if (!IsWanted(destination))
        target.writeMask = 0;
    return target;
}

void ScalarOperation::KeepIndex(const RegisterIndex& index)
{
    // The first value wins: it was read before anything was stored, and a later one might not be
    // the same.
    if (keptIndices.Find(*index.addressing))
        return;
    const uint32_t value = NewValue();
    WithComponents(SShaderWriteMask::X, [&] {
        Op(IROpcode::Vec4Move).Dst({value, kAllComponents, IRDataType::S32}).Src(ReadIndex(*this, index));
    });
    keptIndices.Add(index, value);
}

// Stores may change registers that select the elements of later ones, so the indices are kept
// before the first store. Then the results follow in three rounds, by the order that StoreOrder
// gives each.
void ScalarOperation::StoreResults(uint32_t count)
{
    KeepIndices(*this, count);
    for (uint32_t order = 0; order < 3; ++order)
        for (uint32_t i = 0; i < count; ++i)
            if (IsWanted(i) && StoreOrder(il, i) == order)
                Store(i);
}

void ScalarOperation::Store(uint32_t destination)
{
    if (il.GetDestinationRegister(destination).kind != ILRegister::Null)
        WriteScalarDestination(*this, destination, ResultTemporary(destination));
}

void ScalarOperation::LoadDestination() { ReadScalarDestination(*this, 0, ResultTemporary()); }

// --- 64-bit values

namespace {

// A 64-bit value takes part if either of its two components is in the mask: 0b0100 gives value 1
// alone.
template <class Body>
void ForEachWideValue(const ScalarOperation& op, uint8_t components, Body body)
{
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        for (const uint32_t number : {0, 1})
            if (components >> 2 * number & 0b11)
                body(number, half);
}

} // namespace

IRValue ScalarOperation::Join(const IRValue& value)
{
    IRValue joined = context.TakeValue();
    // The modifiers move to the joined value and are left out of the parts, because negating two
    // dwords one by one does not negate the 64-bit value.
    joined.negate = value.negate;
    joined.absolute = value.absolute;
    ForEachWideValue(*this, components_, [&](uint32_t number, uint32_t half) {
        CIRStep join = One(IROpcode::ScalarPack64, half);
        join.Dst(context.WideRegisterOf(joined.reg, number, half));
        // The swizzle is applied while the parts are collected, so the joined value has none. The
        // first component becomes the lower dword.
        for (const uint32_t component : {2 * number, 2 * number + 1})
            join.Src(RegisterOf(value.reg, SwizzleComponent(value.swizzle, component), half));
    });
    return joined;
}

uint32_t ScalarOperation::JoinedFor(uint32_t) const { return context.TakeValue(); }

// The counterpart of Join: the lower dword goes to x or z and the upper one to y or w.
void ScalarOperation::Split(uint32_t joined, uint32_t into)
{
    ForEachWideValue(*this, components_, [&](uint32_t number, uint32_t half) {
        CIRStep split = One(IROpcode::ScalarUnpack64, half);
        split.Src(context.WideRegisterOf(joined, number, half));
        for (const uint32_t component : {2 * number, 2 * number + 1})
            split.Dst(RegisterOf(into, component, half));
    });
}

uint32_t ScalarOperation::PredicateFlag(uint32_t component, uint32_t half) const
{
    return context.predicate(SwizzleComponent(il.GetPredicateRegister().swizzle, component), half);
}

// Channels that fail the predicate keep what the target held, so it must have a value before.
ScalarStep ScalarOperation::MoveIfPassed(const IRTarget& target)
{
    ScalarStep step(*this, IROpcode::ScalarMove, {});
    // Flag 0 only marks that a flag is read. As the next line is set, FlagRead takes the program's
    // predicate in its place.
    step.Dst(target).Predicate(0u, il.GetPredicateRegister().negate);
    step.readsPredicate_ = true;
    return step;
}

} // namespace OXA
