/*
 * Turns header steps into native instructions, in the order in which they are given. Steps that
 * copy or clear a block belong before those that fill its fields, since they overwrite whole
 * registers while a field step touches one element and leaves the rest. Field steps go through
 * PutField, which takes the native opcode from a table and folds immediates where it can. A flag
 * set by When guards only these field steps; block copies, clears and PutEach ignore it.
 */
#include "ir/classes/compute/header_writer.h"

namespace OXA {
namespace {

using Action = HeaderStep::Action;

// How a field step becomes one native instruction when its source is a register; PutField adjusts
// it for immediates.
struct FieldAction
{
    NativeOpcode opcode;
    // The field is then also the first operand of the instruction.
    bool changesField = false; // and does not replace it
    bool skipsZero = false;    // of an immediate
    bool takesNumber = false;  // beside the source
};
// Indexed by the distance from PutScaled, so the rows must follow the order of Action from there
// on. An action added in the middle of the enum needs its row at the same place here.
constexpr FieldAction kFieldActions[] = {
    /* PutScaled */ {NativeOpcode::ShiftLeft, false, true, true},
    /* PutSum */ {NativeOpcode::Add, false, false, true},
    /* Put */ {NativeOpcode::Move},
    /* PutGiven */ {NativeOpcode::Move, false, true},
    /* Insert */ {NativeOpcode::Or, true, true},
    /* AddGiven */ {NativeOpcode::Add, true, true},
    /* Set */ {NativeOpcode::Move},
    /* SetBits */ {NativeOpcode::Or, true},
    /* KeepBits */ {NativeOpcode::And, true},
    /* MoveUp */ {NativeOpcode::ShiftLeft, true},
};

// Bytes have no immediates of their own.
NativeOperand Number(NativeType type, uint32_t value)
{
    switch (type) {
    // The byte travels as a word with its upper half cleared: 0x1FF becomes 0xFF.
    case NativeType::U8:
        return Immediate(value & 0xFF).As(ImmediateType::U16);
    case NativeType::U16:
        return Immediate(value).As(ImmediateType::U16);
    case NativeType::S16:
        return Immediate(value).As(ImmediateType::S16);
    default:
        return Immediate(value).As(ImmediateType::U32);
    }
}

} // namespace

// What a source becomes on its way into the field, or the number of the step.
NativeOperand HeaderWriter::Value(const HeaderStep& step) const
{
    // From Set on, actions carry their number in the step and have no source to read.
    if (step.action >= Action::Set)
        return Number(step.type, step.value);
    const NativeOperand source = code_.Source(step.source).Plain();
    if (source.file != RegisterFile::Immediate) // one lane of it is counted in dwords
        return source.isScalar && !Is64Bit(step.type) ? PartOf(source, step.type, 0) : source.As(step.type);
    // Shift and sum are worked out here for an immediate, which is why PutField can use a plain
    // move. A source of 3 with a value of 4 gives 48 for PutScaled and 7 for PutSum.
    const uint32_t scaled = step.action == Action::PutScaled ? source.reg << step.value : source.reg;
    return Number(step.type, step.action == Action::PutSum ? scaled + step.value : scaled);
}

void HeaderWriter::Run(const HeaderStep& step)
{
    switch (step.action) {
    case Action::Copy:
    case Action::CopyNext:
        return CopyBlock(step);
    case Action::Clear:
        return Clear(step.destination);
    case Action::PutEach:
        return PutEach(step);
    default:
        return PutField(step);
    }
}

void HeaderWriter::CopyBlock(const HeaderStep& step)
{
    const SIRDestination& block = code_.ir.Destination(step.destination);
    const SIRSource& from = code_.ir.Source(step.source);
    // Anything but a whole block is a single value, which is then repeated in every register of
    // the destination.
    const bool isWhole = from.IsRegister() && !from.elementSelected;
    const uint32_t first = isWhole && step.action == Action::CopyNext ? block.span : 0;
    // The case that GetTiedSource aims for: the block already lies where it is wanted.
    if (isWhole && from.reg + first == block.reg)
        return;
    // A source with fewer registers than the block fills only its beginning; the registers after
    // that keep what they held.
    const uint32_t count = isWhole ? std::min<uint32_t>(block.span, from.span - first) : block.span;
    for (uint32_t i = 0; i < count; ++i)
        code_.SetUp(NativeOpcode::Move, NativeType::U32, 8)
            .Dst(GeneralRegister(block.reg + i))
            .Src(code_.Source(step.source, isWhole ? first + i : 0).Plain());
}

void HeaderWriter::Clear(uint32_t destination)
{
    const SIRDestination& block = code_.ir.Destination(destination);
    for (uint32_t i = 0; i < block.span; ++i)
        code_.SetUp(NativeOpcode::Move, NativeType::U32, 8)
            .Dst(GeneralRegister(block.reg + i))
            .Src(Immediate(0));
}

void HeaderWriter::PutDwords(uint32_t destination, std::span<const uint32_t> dwords)
{
    // For the dwords 0, 5 only one step is run, which sets element 1 to 5.
    for (uint8_t i = 0; i < dwords.size(); ++i)
        if (dwords[i] != 0)
            Run({Action::Set, static_cast<uint8_t>(destination), 0, NativeType::U32, i, dwords[i]});
}

void HeaderWriter::PutEach(const HeaderStep& step)
{
    const SIRSource& source = code_.ir.Source(step.source);
    uint32_t count = step.value;
    if (step.type == NativeType::U8 && source.isImmediate) { // equal bytes are written as dwords
        // Eight bytes of 0x12 become two dwords of 0x12121212. Count and element must therefore be
        // multiples of four.
        code_.SetUp(NativeOpcode::Move, NativeType::U32, count / 4)
            .Dst(GeneralRegister(code_.ir.Destination(step.destination).reg, step.element / 4))
            .Src(Immediate((source.Immediate() & 0xFF) * 0x01010101));
        return;
    }
    // Only eight bytes are taken for each register of the source, so a count of 16 from one
    // register shrinks to 8.
    if (step.type == NativeType::U8 && source.IsRegister() && !source.elementSelected)
        count = std::min(count, 8u * source.span);
    code_.SetUp(NativeOpcode::Move, step.type, count)
        .Dst(GeneralRegister(code_.ir.Destination(step.destination).reg, step.element))
        .Src(Value(step));
}

void HeaderWriter::PutField(const HeaderStep& step)
{
    FieldAction action =
        kFieldActions[static_cast<size_t>(step.action) - static_cast<size_t>(Action::PutScaled)];
    if (step.action < Action::Set && code_.ir.Source(step.source).isImmediate) {
        // Nothing is emitted for a zero, so the field keeps its content. For PutScaled this gives
        // a zero field only if the block was clear there.
        if (action.skipsZero && code_.ir.Source(step.source).Immediate() == 0)
            return;
        // Value has already worked the number in, so shifting or adding again would count it
        // twice.
        if (action.takesNumber)
            action = {NativeOpcode::Move};
    }
    const NativeOperand field = GeneralRegister(code_.ir.Destination(step.destination).reg, step.element);
    NativeStep native = code_.SetUp(action.opcode, step.type, 1);
    if (flag_)
        native.If(*flag_);
    native.Dst(field);
    if (action.changesField)
        native.Src(field);
    native.Src(Value(step));
    // With a register source the shift or sum happens at run time, and the number is its second
    // operand.
    if (action.takesNumber)
        native.Src(Number(NativeType::U16, step.value));
}

} // namespace OXA
