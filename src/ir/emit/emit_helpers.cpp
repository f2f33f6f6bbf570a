/*
 * Turns the chained calls of one emitter statement into one native instruction. The step's
 * constructor resets a shared encoder and sets opcode, size and channels; Dst, Src and the
 * condition calls then fill in fields, and the destructor appends the result or closes the step in
 * the access record. EmitContext supplies the operands and holds what the steps share: the current
 * part of the channels, the status and the record. Operands are described in lanes and elements,
 * and Locate turns them into register, element and stride before they are encoded. The moves for
 * tied sources at the end are ordinary steps built on this.
 */
#include "ir/emit/emit_helpers.h"

#include "ir/emit/access_record.h"

#include <algorithm>
#include <bit>

namespace OXA {

// Where an operand lies once its type is known. Elements are counted in that type.
struct NativeStep::Place
{
    // PlaceOf carries full registers out of the element into this number, so the element stays
    // within one register of 32 bytes.
    uint32_t reg;
    uint32_t element;
    NativeType type;
    uint32_t stride; // from element to element
};

namespace {

// The three-source form belongs to the align16 encoder.
AccessMode EncoderOf(NativeOpcode opcode, AccessMode mode)
{
    // This changes the encoder alone. The step's mode_ keeps what the caller asked for, so the
    // later tests of mode_ still see Align1 for a three-source Op.
    return IsThreeSource(opcode) ? AccessMode::Align16 : mode;
}

bool IsCompare(NativeOpcode opcode)
{
    return opcode == NativeOpcode::Compare || opcode == NativeOpcode::CompareNan;
}

} // namespace

// Zero channels means the width of the current part. The float shortcut is ruled out with a
// record, because it bypasses Locate, where accesses are recorded, and for parts that start above
// channel 0, because DwordOf adds no channel offset.
NativeStep::NativeStep(EmitContext& code, Form form, AccessMode mode, NativeOpcode opcode, NativeType type,
                       uint32_t channels)
    : code_(code), encoder_(code.emitter.Encoder(EncoderOf(opcode, mode))), form_(form), mode_(mode),
      type_(type), channels_(static_cast<uint8_t>(channels ? channels : code.Width())),
      takesFloats_(IsThreeSource(opcode) && type == NativeType::F32 && !code.record_ && code.partStart_ == 0)
{
    assert(!code.isBuilding_ && "the previous instruction's statement has not ended");
    code.isBuilding_ = true;

    // The reset has to come before any field is set, as the encoder still holds the previous
    // instruction. PutThreeSourceModifiers relies on it too: it sets modifier bits but does not
    // clear them.
    if (form == Form::Send)
        encoder_.ResetToSend();
    else if (IsThreeSource(opcode))
        encoder_.ResetToNop3Src();
    else
        encoder_.ResetToNop();
    encoder_.SetOpcode(opcode);
    // Four channels of F64 on FamA are encoded as size 8. channels_ itself stays 4, and the record
    // gets that number.
    encoder_.SetExecSize(CountsHalves(type) ? 2 * channels_ : uint32_t{channels_});
    // Set-up steps ignore which channels are enabled, so they take neither the quarter nor the
    // mask setting of the IR instruction.
    if (form == Form::SetUp) {
        NoMask();
        return;
    }
    encoder_.SetQuarterControl(code.QuarterOfPart(channels_));
    // A quarter is eight channels, so a part of four needs the nibble as well. The part that
    // starts at channel 12 has 12 / 8 = 1 in its quarter and 12 & 4 = 4 here; the one at channel 8
    // has the same quarter and 0.
    if (code.partWidth_ == 4 && code.ir.width > 4 && channels_ <= 4)
        encoder_.SetNibControl(code.partStart_ & 4);
    // This is just the default: a NoMask call later in the statement replaces it, as in
    // MoveTiedSourceVec4.
    NoMask(code.ir.noMask);
}

// FamA counts the channels of 64-bit values, and the elements in their regions, in halves of 32 bits.
bool NativeStep::CountsHalves(NativeType type) const
{
    return Is64Bit(type) && code_.emitter.GetGeneration() == Generation::FamA;
}

NativeStep::NativeStep(EmitContext& code, AccessMode mode, MathFunction function, NativeType type,
                       uint32_t channels)
    : NativeStep(code, Form::Operation, mode, NativeOpcode::Math, type, channels)
{
    // The delegated constructor has already reset the encoder, so the function is not wiped again.
    encoder_.SetMathFunction(function);
}

// Runs at the end of the full statement, when the fields are complete. A step that failed, or that
// follows a failure, is dropped here, so status_ keeps the first error.
NativeStep::~NativeStep()
{
    code_.isBuilding_ = false;
    if (code_.record_)
        code_.record_->EndStep(channels_);
    else if (Ok(code_.status_))
        code_.status_ = code_.emitter.AppendUnlessHeld(encoder_.Instruction(), labels_, replacedElement_);
}

// Finds the place of an operand and records the access on the way. The shortcut covers plain
// dwords from channel 0: element 10 becomes the next register, element 2.
inline NativeStep::Place NativeStep::Locate(const NativeOperand& operand, bool isWritten)
{
    const NativeType type = TypeOf(operand);
    const bool isWhole = operand.format.packing == Packing::Dword && !operand.format.halfStride;
    const Place place = isWhole && operand.firstChannel == 0 && GetDataTypeSize(type, 1) == 4 // most operands
                            ? Place{operand.reg + operand.element / 8, operand.element % 8u, type, 1}
                            : PlaceOf(operand, type);
    if (code_.record_)
        RecordElements(operand, place, isWritten);
    return place;
}

// Example: words with lanes, no half stride, type unchanged by the format, element 0, first
// channel 12. The stride is 4 / 2 = 2, the lane 12 & 7 = 4 and the element 4 * 2 = 8. Channel 12
// adds 12 >> 3 = 1 register, and 8 is below the 16 words of a register, so the place is the next
// register, element 8.
NativeStep::Place NativeStep::PlaceOf(const NativeOperand& operand, NativeType type) const
{
    const NarrowType narrow = NarrowDataType(operand.format, type, operand.readUnsigned);
    const uint32_t bytes = GetDataTypeSize(narrow.type, 1);
    const bool isDense = operand.format.halfStride && bytes < 4;
    uint32_t stride = narrow.ratio;
    // Operands with lanes keep one value per dword, so a word steps by 2 and a byte by 4. With
    // half stride the lanes are 16 bits wide and the steps are 1 and 2.
    if (operand.hasLanes && narrow.type == type && bytes < 4)
        stride = isDense ? std::max(2 / bytes, 1u) : 4 / bytes;

    // As powers of two, because this runs for every operand.
    const uint32_t lanesInRegister = Is64Bit(type) ? 2 : isDense ? 4 : 3;
    const uint32_t lane = operand.firstChannel & ((1u << lanesInRegister) - 1);
    // An element that is already counted in the narrow type, as PartOf makes it, must not be
    // multiplied by the stride again.
    const uint32_t element = operand.element * (operand.elementScaled ? 1 : stride) + lane * stride;
    // The base-2 logarithm of the elements in 32 bytes: 3 for dwords, 4 for words, 2 for 64-bit
    // values.
    const uint32_t elementsInRegister = 5 - std::countr_zero(std::max(bytes, 1u));
    return {operand.reg + (operand.firstChannel >> lanesInRegister) + (element >> elementsInRegister),
            element & ((1u << elementsInRegister) - 1), narrow.type, stride};
}

// Has to describe the same elements that Dst and the source methods encode. A change to the
// regions there needs the same change here.
void NativeStep::RecordElements(const NativeOperand& operand, const Place& place, bool isWritten)
{
    if (operand.file != RegisterFile::General)
        return;
    // The registers behind an address are not known here, nor is the length of a payload, so the
    // record gives up as a whole. For a message it is the payload source that gets here, since Dst
    // returns early.
    if (operand.isIndirect || form_ == Form::Send)
        return code_.record_->GiveUp();
    constexpr uint32_t kRow = 8;
    SourceRegion region{kRow * place.stride, kRow, place.stride};
    if (operand.isScalar)
        region = kScalarRegion;
    else if (operand.hasRegion)
        region = operand.region;
    // A destination has no rows, just a horizontal stride. From its region only that is kept: a
    // stride of 2 becomes {16, 8, 2}.
    if (operand.hasRegion && isWritten)
        region = {kRow * region.horizontalStride, kRow, region.horizontalStride};
    // In a 64-bit step on FamA a region counts two elements a channel, while the record counts
    // channels. For a 32-bit operand {8, 8, 1} becomes {8, 4, 2}: four channels, each at every
    // second element.
    if (CountsHalves(type_) && !Is64Bit(place.type) && region.width > 1)
        region = {region.verticalStride, region.width / 2, 2 * region.horizontalStride};
    // The start is a byte offset over the whole register file: register 3, dword element 2 gives
    // 32 * 3 + 8 = 104.
    code_.record_->Add({.first = 32 * place.reg + GetDataTypeSize(place.type, place.element),
                        .region = region,
                        .bytes = Is64Bit(place.type) ? 8 : GetDataTypeSize(place.type, 1),
                        .isWritten = isWritten});
}

// Condition and predicate of an instruction share this one field, so the last call decides the
// register for both.
void NativeStep::SetFlag(uint32_t flag, bool isWritten)
{
    if (code_.record_)
        code_.record_->AddFlag(flag, isWritten);
    if (IsThreeSource(encoder_.Opcode()))
        encoder_.SetFlagRegister3Src(flag);
    else
        encoder_.SetFlagRegister(flag);
}

// --- Destination

NativeStep& NativeStep::Dst(uint32_t index)
{
    return PutFloatResult(index) ? *this : Dst(code_.Destination(index));
}
NativeStep& NativeStep::Dst(uint32_t index, NativeType type)
{
    // A type given by the caller takes the general way, because takesFloats_ has tested just the
    // type of the instruction.
    return Dst(code_.Destination(index).As(type));
}

NativeStep& NativeStep::Dst(const NativeOperand& operand)
{
    // A response fills whole registers.
    if (form_ == Form::Send) {
        // Locate is not called, so the first channel of a part has no effect here. Who splits a
        // message has to name the register of each response, for example with registersFurther.
        encoder_.SetDestination(operand.file, operand.reg, operand.element, TypeOf(operand));
        return *this;
    }
    const Place place = Locate(operand, true);
    if (IsThreeSource(encoder_.Opcode())) {
        encoder_.SetDestination3Src(place.reg, place.element, place.type);
        encoder_.SetWriteMask3Src(operand.writeMask);
    } else if (operand.isIndirect) {
        encoder_.SetDestinationIndirect(RegisterFile::General, operand.reg, operand.offset, place.type);
    } else {
        encoder_.SetDestination(operand.file, place.reg, place.element, place.type);
        if (mode_ == AccessMode::Align16)
            encoder_.SetDstWriteMask(operand.writeMask);
        else
            encoder_.SetDstHorzStride(operand.hasRegion ? operand.region.horizontalStride : place.stride);
    }
    encoder_.SetSaturate(operand.saturate);
    // The null register is an architecture register too, so a compare made for its flags alone
    // takes this branch.
    if (IsCompare(encoder_.Opcode()) && operand.file == RegisterFile::Architecture &&
        code_.emitter.Hardware().Has(Workaround::SwitchAfterFlagCompare))
        Thread(ThreadControl::Switch);
    // Results get the IR predicate without a call, but set-up steps and messages do not. An If
    // earlier in the statement wins over it.
    if (operand.isResult && form_ == Form::Operation && !isPredicated_ && code_.ir.IsPredicated())
        Predicated();
    return *this;
}

// --- Sources

NativeStep& NativeStep::Src(uint32_t index)
{
    return PutFloatSource(index) ? *this : Src(code_.Source(index));
}
NativeStep& NativeStep::Src(uint32_t index, NativeType type) { return Src(code_.Source(index).As(type)); }

NativeStep& NativeStep::Src(const NativeOperand& operand)
{
    // The order of the Src calls alone decides which source an operand becomes.
    const uint32_t source = sources_++;
    const bool isThreeSource = IsThreeSource(encoder_.Opcode());
    const bool isRegister = operand.file != RegisterFile::Immediate;
    // An immediate takes the place of source 1's fields, and three sources leave no place at all.
    if (hasImmediate_ || (isThreeSource && operand.file != RegisterFile::General))
        code_.Fail();
    else if (!isRegister)
        PutImmediate(source, operand);
    else if (isThreeSource)
        PutThreeSource(source, operand);
    else
        PutSource(source, operand);
    return *this;
}

void NativeStep::PutImmediate(uint32_t source, const NativeOperand& operand)
{
    // From here on a further Src fails the instruction, so an immediate has to be the last source.
    hasImmediate_ = true;
    if (operand.hasImmediateType) {
        const auto type = static_cast<ImmediateType>(operand.type);
        const bool isHalf = type == ImmediateType::U16 || type == ImmediateType::S16;
        // A 16-bit immediate fills both halves of the dword: 0x1234 becomes 0x12341234.
        encoder_.SetSourceImmediate(source, isHalf ? (operand.reg & 0xffff) * 0x10001 : operand.reg, type);
        return;
    }
    encoder_.SetImmediateSource(source, operand.reg, TypeOf(operand), operand.format, operand.readUnsigned);
}

void NativeStep::PutSource(uint32_t source, const NativeOperand& operand)
{
    const Place place = Locate(operand, false);
    encoder_.SetSrcNegate(source, operand.negate);
    encoder_.SetSrcAbsolute(source, operand.absolute);
    if (operand.isIndirect) {
        encoder_.SetSourceIndirect(source, operand.file, operand.reg, operand.offset, place.type);
    } else if (mode_ == AccessMode::Align16) {
        // Align16 sources take a swizzle in place of a full region, so of a given region only the
        // vertical stride is used.
        encoder_.SetSourceOperandVec4(source, operand.file, place.reg, place.element, place.type);
        encoder_.SetSrcSwizzle(source, operand.swizzle);
        if (operand.hasRegion)
            encoder_.SetSrcVertStride(source, operand.region.verticalStride);
        return;
    } else {
        encoder_.SetSourceOperand(source, operand.file, place.reg, place.element, place.type);
    }
    // A row has what fills a register, eight elements at most.
    const uint32_t row = std::min<uint32_t>(channels_, Is64Bit(place.type) ? 4 : 8);
    // Four elements that repeat for each group of four channels. The stride comes from the place,
    // because narrow types lie apart: words in dword lanes get {0, 4, 2}.
    const bool isQuad = operand.hasRegion && operand.region.verticalStride == 0 && operand.region.width == 4;
    // The first match wins, so the order matters. A 64-bit scalar on FamA takes {0, 2, 1}, which
    // reads both of its 32-bit halves for each channel, where the usual scalar region would repeat
    // the lower half.
    if (operand.hasAddressPerChannel)
        encoder_.SetSrc0RegionVxH(1, 0);
    else if (operand.isScalar)
        encoder_.SetSrcRegion(source, CountsHalves(place.type) ? SourceRegion{0, 2, 1} : kScalarRegion);
    else if (isQuad)
        encoder_.SetSrcRegion(source, {0, 4, place.stride});
    else if (operand.hasRegion)
        encoder_.SetSrcRegion(source, operand.region);
    else if (row != 1 && (place.stride != 1 || row < std::min<uint32_t>(channels_, 8)))
        encoder_.SetSrcRegion(source, {row * place.stride, row, place.stride});
}

// Counts dwords from the start of the register file, eight to a register: mapped register 5 with
// offset 0 and element 3 gives 43.
uint32_t NativeStep::DwordOf(const SIROperand& operand) const
{
    return 8 * code_.emitter.MapRegisterIndex(operand.reg) + code_.emitter.MapElementOffset(operand.reg) +
           operand.element;
}

// Whole registers of floats are most of what multiplications with an addition work on. They need nothing of
// what else an operand can be.
bool NativeStep::PutFloatSource(uint32_t index)
{
    if (!takesFloats_)
        return false;
    const SIRSource& source = code_.ir.Source(index);
    // Whatever needs a stride, a region, an immediate or the accumulator goes the general way.
    // Nothing has been encoded and sources_ has not moved yet, so Src can start afresh after
    // false.
    if (source.IsPacked() || source.halfStride || source.isImmediate || source.quadReplicated ||
        code_.ir.IsSourceMarked(index))
        return false;
    encoder_.SetFloatSource3Src(sources_, DwordOf(source));
    PutThreeSourceModifiers(sources_++, source, source.elementSelected);
    return true;
}

bool NativeStep::PutFloatResult(uint32_t index)
{
    if (!takesFloats_)
        return false;
    // An implicit destination lies in the accumulator, as Destination shows, and DwordOf can name
    // general registers only.
    const SIRDestination& result = code_.ir.Destination(index);
    if (result.IsPacked() || result.halfStride || (index == 0 && code_.ir.HasImplicitDestination()))
        return false;
    // From here on this mirrors the end of Dst. A change to write mask, saturation or predication
    // has to be made in both.
    encoder_.SetFloatDestination3Src(DwordOf(result));
    encoder_.SetWriteMask3Src(result.writeMask);
    encoder_.SetSaturate(result.saturate);
    if (form_ == Form::Operation && !isPredicated_ && code_.ir.IsPredicated())
        Predicated();
    return true;
}

void NativeStep::PutThreeSource(uint32_t source, const NativeOperand& operand)
{
    // This form repeats one element, but no row of four.
    if (operand.hasRegion && operand.region.verticalStride == 0) {
        // A swizzle that names one component four times is the same as a scalar: with z
        // everywhere, swizzle & 3 is 2 and element 2 is used. Clearing hasRegion keeps the inner
        // call from coming here again.
        if (IsReplicatedSwizzle(operand.swizzle)) {
            NativeOperand element = operand.Element(operand.swizzle & 3);
            element.hasRegion = false;
            return PutThreeSource(source, element);
        }
        // Up to four channels read the row just once, so nothing has to repeat.
        if (channels_ > 4)
            code_.Fail();
    }
    const Place place = Locate(operand, false);
    encoder_.SetSource3Src(source, place.reg, place.element, place.type);
    PutThreeSourceModifiers(source, operand, operand.isScalar);
}

// A new instruction has none of these.
template <class Operand>
void NativeStep::PutThreeSourceModifiers(uint32_t source, const Operand& operand, bool isScalar)
{
    if (operand.negate)
        encoder_.SetSourceNegate3Src(source, true);
    if (operand.absolute)
        encoder_.SetSourceAbs3Src(source, true);
    // A replicated element leaves nothing for a swizzle to choose, so just one of the two is set.
    if (isScalar)
        encoder_.SetSourceReplicate3Src(source, true);
    else if (operand.swizzle != NativeOperand::kAllInOrder)
        encoder_.SetSwizzle3Src(source, operand.swizzle);
}

// --- Condition and predicate

NativeStep& NativeStep::Condition(ConditionModifier condition)
{
    encoder_.SetCondModifier(condition);
    // A predicated step keeps the register of its predicate, because setting the flag destination
    // would redirect the predicate as well.
    if (!isPredicated_ && code_.ir.ExtraDestinationCount() > 0)
        SetFlag(code_.ir.ExtraDestination(0).reg, true);
    return *this;
}

// Unlike the form without a flag, this one sets the register on a predicated step too, and the
// predicate then reads the same register.
NativeStep& NativeStep::Condition(ConditionModifier condition, uint32_t flag)
{
    encoder_.SetCondModifier(condition);
    SetFlag(flag, true);
    return *this;
}

// Belongs before Dst, which then leaves the IR predicate out. After Dst it still replaces the
// encoded fields, but a record would already hold the flag of the IR instruction.
NativeStep& NativeStep::If(uint32_t flag, bool inverse, PredicateControl control)
{
    isPredicated_ = true;
    encoder_.SetPredicateControl(control);
    encoder_.SetPredicateInverse(inverse);
    SetFlag(flag, false);
    return *this;
}

NativeStep& NativeStep::Predicated(PredicateControl control)
{
    // There is no test here for a flag source, so a direct caller has to know that the IR
    // instruction is predicated.
    const SIRSource& flag = code_.ir.ExtraSource(0);
    // Relies on the component controls being consecutive: a swizzle with z everywhere gives
    // ComponentX + 2.
    if (mode_ == AccessMode::Align16 && IsReplicatedSwizzle(flag.swizzle))
        control = static_cast<PredicateControl>(static_cast<uint8_t>(PredicateControl::ComponentX) +
                                                (flag.swizzle & 3));
    return If(flag.reg, code_.ir.GetPredicateInverse(), control);
}

// --- Messages

NativeStep& NativeStep::Checked()
{
    encoder_.SetOpcode(NativeOpcode::SendChecked);
    return *this;
}

NativeStep::NativeStep(EmitContext& code, AccessMode mode, MessageTarget target,
                       const MessageDescriptor& descriptor, const MessagePayload& payload, NativeType type,
                       uint32_t channels)
    : NativeStep(code, Form::Send, mode, NativeOpcode::Send, type, channels)
{
    encoder_.SetMessageTarget(target);
    // Null stands until the caller's own Dst overwrites it. The payload has to be the first Src
    // and the descriptor the second, since an immediate allows no source after it.
    Dst(code.Null());
    Src(GeneralRegister(payload.reg));
    if (descriptor.inAddressRegister)
        Src(code.Address().As(NativeType::U32));
    else
        Src(Immediate(descriptor.value).As(ImmediateType::U32));
    // Last, because on FamD the payload's region lies in the same bits.
    encoder_.SetExtendedDescriptor(descriptor.extended);
}

// --- EmitContext

uint32_t EmitContext::QuarterOfPart(uint32_t channels) const
{
    // An undivided instruction takes the quarter the IR gives it. A part adds its own start to the
    // channel group: the upper half of sixteen channels gets 8 / 8 = 1 more.
    if (partWidth_ == ir.width)
        return ir.QuarterControl(channels, ir.secondHalf);
    return ir.channelGroup + partStart_ / 8;
}

NativeStep EmitContext::Op(NativeOpcode opcode, NativeType type, uint32_t channels)
{
    // The braces build the step directly in the caller's statement. It cannot be copied, and a
    // second object would append the instruction twice.
    return {*this, NativeStep::Form::Operation, AccessMode::Align1, opcode, type, channels};
}
NativeStep EmitContext::Vec4Op(NativeOpcode opcode, NativeType type, uint32_t channels)
{
    return {*this, NativeStep::Form::Operation, AccessMode::Align16, opcode, type, channels};
}
NativeStep EmitContext::Math(MathFunction function, NativeType type)
{
    return {*this, AccessMode::Align1, function, type, 0};
}
NativeStep EmitContext::Vec4Math(MathFunction function, NativeType type, uint32_t channels)
{
    return {*this, AccessMode::Align16, function, type, channels};
}
NativeStep EmitContext::SetUp(NativeOpcode opcode, NativeType type, uint32_t channels)
{
    return {*this, NativeStep::Form::SetUp, AccessMode::Align1, opcode, type, channels};
}
NativeStep EmitContext::Vec4SetUp(NativeOpcode opcode, NativeType type, uint32_t channels)
{
    return {*this, NativeStep::Form::SetUp, AccessMode::Align16, opcode, type, channels};
}
NativeStep EmitContext::Send(MessageTarget target, const MessageDescriptor& descriptor,
                             const MessagePayload& payload, NativeType type, uint32_t channels)
{
    return {*this, AccessMode::Align1, target, descriptor, payload, type, channels};
}
NativeStep EmitContext::Vec4Send(MessageTarget target, const MessageDescriptor& descriptor,
                                 const MessagePayload& payload, uint32_t channels)
{
    return {*this, AccessMode::Align16, target, descriptor, payload, NativeType::U32, channels};
}

NativeOperand EmitContext::Register(uint32_t irRegister) const
{
    NativeOperand operand =
        GeneralRegister(emitter.MapRegisterIndex(irRegister), emitter.MapElementOffset(irRegister));
    // With lanes, PlaceOf spreads narrow types to one value a dword. A bare GeneralRegister, such
    // as a payload, lacks this.
    operand.hasLanes = true;
    return operand;
}

NativeOperand EmitContext::Architecture(ArchitectureRegister kind, uint32_t index, uint32_t element) const
{
    NativeOperand operand = GeneralRegister(emitter.ArchRegister(kind, index), element);
    // RecordElements passes over this file. Flags that steer or receive a test are recorded by
    // SetFlag instead.
    operand.file = RegisterFile::Architecture;
    return operand;
}

NativeOperand EmitContext::Source(uint32_t index, uint32_t registersFurther) const
{
    const SIRSource& source = ir.Source(index);
    NativeOperand operand;
    // A marked source is read from the accumulator. Each eight channels have their own, so
    // channels 8 to 15 read number 1, but a scalar is shared by all parts and stays in number 0.
    if (source.isImmediate)
        operand = Immediate(source.Immediate());
    else if (ir.IsSourceMarked(index))
        operand = Accumulator(source.elementSelected ? 0 : partStart_ / 8).At(source.element);
    else
        operand = Register(source.reg + registersFurther).At(source.element);

    operand.hasLanes = true;
    operand.format = {source.packing, source.halfStride};
    operand.elementScaled = source.elementScaled;
    operand.readUnsigned = source.readUnsigned;
    operand.negate = source.negate;
    operand.absolute = source.absolute;
    operand.isScalar = source.elementSelected;
    operand.swizzle = source.swizzle;
    // Scalars and repeated rows are the same for each part and must not move with it. The
    // accumulator has already taken the part into its index, so only general registers get the
    // first channel.
    if (source.quadReplicated)
        operand = operand.Rows(0, 4, 1);
    else if (!source.elementSelected && operand.file == RegisterFile::General)
        operand.firstChannel = static_cast<uint8_t>(partStart_);
    return operand;
}

NativeOperand EmitContext::Destination(uint32_t index, uint32_t registersFurther) const
{
    const SIRDestination& destination = ir.Destination(index);
    NativeOperand operand;
    if (index == 0 && ir.HasImplicitDestination()) {
        operand = Accumulator(partStart_ / 8);
    } else {
        // The further registers are added before the mapping, so they count IR registers and not
        // native ones.
        operand = Register(destination.reg + registersFurther).At(destination.element);
        operand.firstChannel = static_cast<uint8_t>(partStart_);
    }
    operand.hasLanes = true;
    operand.format = {destination.packing, destination.halfStride};
    operand.writeMask = destination.writeMask;
    operand.saturate = destination.saturate;
    // This mark is what makes Dst apply the IR predicate.
    operand.isResult = true;
    return operand;
}

NativeOperand PartOf(const NativeOperand& value, NativeType type, uint32_t part)
{
    const uint32_t bytes = GetDataTypeSize(type, 1);
    if (value.file == RegisterFile::Immediate) {
        // Part 2 of 0x11223344 as bytes is 0x22. The type has to be narrower than a dword, as the
        // mask would otherwise shift by 32.
        const uint32_t bits = value.reg >> (8 * bytes * part) & ((1u << 8 * bytes) - 1);
        return type == NativeType::F16 ? Immediate(bits * 0x10001).As(ImmediateType::F16)
                                       : Immediate(bits).As(ImmediateType::U32);
    }
    NativeOperand operand = value.As(type);
    // The element of the value counts dwords: word 1 of element 3 is 3 * 2 + 1 = 7. The scaled
    // mark keeps PlaceOf from multiplying it again, while the lanes still step from channel to
    // channel.
    operand.element = static_cast<uint8_t>(value.element * (4 / bytes) + part);
    operand.elementScaled = true;
    return operand;
}

// --- Tied sources

namespace {

bool IsTiedElsewhere(const CIRInstruction& ir, uint32_t destination)
{
    // The index is checked against both counts before either list is read. Equal registers need no
    // copy.
    return destination < std::min(ir.TiedSourceCount(), ir.DestinationCount()) &&
           ir.TiedSource(destination).IsRegister() && ir.Destination(destination).IsRegister() &&
           ir.TiedSource(destination).reg != ir.Destination(destination).reg;
}

} // namespace

void MoveTiedSources(EmitContext& code)
{
    for (uint32_t i = 0; i < code.ir.TiedSourceCount(); ++i) {
        if (!IsTiedElsewhere(code.ir, i))
            continue;
        // Tied sources are numbered behind the regular ones.
        const uint32_t tied = code.ir.GetRegularSourceCount() + i;
        if (code.ir.IsWideData() && Is64Bit(code.ir.GetDestinationDataType(i))) {
            code.ForEachWidePart([&] {
                code.Op(NativeOpcode::Move, NativeType::F64)
                    .Dst(code.Destination(i).Plain())
                    .Src(code.Source(tied).Plain());
            });
            continue;
        }
        // One move may cover several registers: at width 16 and an execution width of 8 it covers
        // two, so a span of 4 takes moves at registers 0 and 2. Narrower instructions still
        // advance by one.
        const uint32_t registersPerMove = std::max(code.ir.width / code.emitter.GetExecutionWidth(), 1u);
        for (uint32_t reg = 0; reg < code.ir.Destination(i).span; reg += registersPerMove)
            code.Op(NativeOpcode::Move, NativeType::U32)
                .Dst(code.Destination(i, reg).Plain())
                .Src(code.Source(tied, reg).Plain());
    }
}

void MoveTiedSourceVec4(EmitContext& code, uint32_t destination)
{
    if (!IsTiedElsewhere(code.ir, destination))
        return;
    const SIRSource& tied = code.ir.TiedSource(destination);
    // A tied source of two registers takes eight channels, any other the current width.
    // NoMask(false) overrides the IR setting, so disabled channels are not written, and the mask
    // limits the copy to the components the tied source names.
    code.Vec4Op(NativeOpcode::Move, NativeType::U32, tied.span == 2 ? 8 : 0)
        .NoMask(false)
        .Dst(code.Destination(destination).Plain().Masked(tied.TiedMask()))
        .Src(code.Register(tied.reg).At(tied.element));
}

} // namespace OXA
