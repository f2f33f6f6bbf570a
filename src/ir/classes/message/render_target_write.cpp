/*
 * Gathers the outputs of pixels in one payload and sends it to a render target. The opcode says
 * which values come along: kGroups translates it to SRenderTargetValues and back, and PayloadPlan
 * works out from these and the access where the values lie. Initialize, MayBeHalf, GetTiedRegister
 * and Emit build that plan anew, so they agree only while opcode and access stay as they were at
 * Initialize. Emit places the values, then the header and its changes, and sends last. Widened and
 * WithHalves leave the instruction alone and return a changed copy through CopyAs.
 */
#include "ir/classes/message/render_target_write.h"

#include "device/products.h"
#include "ir/emit/emit_message.h"
#include "ir/values/replacement.h"

#include <array>

namespace OXA {
namespace {

using enum OutputRole;
using enum RenderTargetForm;

// Groups of opcodes that differ in what stands beside the colours: one bit of the place in the group for
// each such value.
struct Group
{
    // A group covers 1 << values opcodes from this one on, so the order within IROpcode matters.
    IROpcode first;
    uint8_t values; // how many of them
    uint8_t colors;
    RenderTargetForm form;
    bool stencil = false;
};

// Both lookups take the first row that fits. RenderTargetWriteClear without a mask and
// RenderTargetWriteClearChannel bring the same values, so RenderTargetWriteOf returns the former
// and never the latter.
constexpr Group kGroups[] = {
    {IROpcode::RenderTargetWriteWide, 3, 4, Lanes16},
    {IROpcode::RenderTargetWriteClear, 1, 1, Lanes16Replicated},
    {IROpcode::RenderTargetWriteDualLow, 2, 8, DualSourceLow},
    {IROpcode::RenderTargetWriteDualHigh, 2, 8, DualSourceHigh},
    {IROpcode::RenderTargetWriteNarrow, 3, 4, Lanes8},
    {IROpcode::RenderTargetWriteDualLowStencil, 2, 8, DualSourceLow, true},
    {IROpcode::RenderTargetWriteDualHighStencil, 2, 8, DualSourceHigh, true},
    {IROpcode::RenderTargetWriteNarrowStencil, 3, 4, Lanes8, true},
    {IROpcode::RenderTargetWriteClearChannel, 0, 1, Lanes16Replicated},
    {IROpcode::RenderTargetWriteWideNoColor, 3, 0, Lanes16},
    {IROpcode::RenderTargetWriteClearNoColor, 1, 0, Lanes16Replicated},
    {IROpcode::RenderTargetWriteNarrowNoColor, 3, 0, Lanes8},
    {IROpcode::RenderTargetWriteNarrowNoColorStencil, 3, 0, Lanes8, true},
};

constexpr PackedFormat kDenseWords{Packing::Word, true};
constexpr PackedFormat kDenseBytes{Packing::Byte, true, true};

// Depends on the order of RenderTargetForm: the forms for 16 channels have to come before those
// for 8.
bool IsWide(RenderTargetForm form) { return form <= Lanes16Replicated; }
bool IsDual(RenderTargetForm form) { return form == DualSourceLow || form == DualSourceHigh; }

// One value on its way into the payload.
struct Value
{
    OutputRole role;
    uint8_t source;
    uint8_t place; // its first register of the payload
    uint8_t registers;
    // Counted in words: 0 is the lower half of a register, 8 the upper.
    uint8_t element = 0; // two values share a register
};

// Where the values of a write come from and where they go.
class PayloadPlan
{
public:
    // Lays the values behind the header in the order of OutputRole. For Lanes16 with header, mask
    // and depth, and 32-bit colours, the mask is in register 2, the colours start at 3, 5, 7 and
    // 9, and depth fills 11 and 12, which makes 13 registers.
    PayloadPlan(IROpcode opcode, const RenderTargetAccess& access)
        : registers_(access.hasHeader ? kTargetHeaderRegisters : 0)
    {
        const SRenderTargetValues values = RenderTargetValuesOf(opcode);
        const uint32_t r = IsWide(values.form) ? 2 : 1;
        // A register holds 16 halves or 8 whole floats, so only whole floats for 16 channels need
        // two. A replicated colour is sent once and needs one.
        const uint32_t color = access.hasHalves || values.form == Lanes16Replicated ? 1 : r;
        const bool isDual = IsDual(values.form);
        const uint32_t upperHalf = 8;

        if (values.sourceAlpha)
            Add(SourceAlpha, color);
        // One register has room for 16 words of mask. DualSourceHigh puts its eight into the upper
        // half.
        if (values.mask)
            Add(Mask, 1, values.form == DualSourceHigh ? upperHalf : 0);
        // Without colours their room stays.
        const uint32_t firstColor = registers_;
        registers_ += color * (isDual ? 8 : values.form == Lanes16Replicated ? 1 : 4);
        for (uint32_t i = 0; i < values.colors; ++i) {
            // With halves the second set shares registers with the first: value 5 goes to the
            // register of value 1, from word 8 on.
            const bool isSecond = i >= 4;
            const bool sharesRegister = isSecond && access.hasHalves;
            Append(isSecond ? SecondColor : Color, firstColor + color * (sharesRegister ? i - 4 : i), color,
                   sharesRegister ? upperHalf : 0);
        }
        if (values.depth)
            Add(Depth, r);
        if (values.stencil)
            Add(Stencil, 1);
    }

    std::span<const Value> Values() const { return {values_.data(), count_}; }
    uint32_t Registers() const { return registers_; }

private:
    // The count so far becomes the number of the source, so the order of calls in the constructor
    // is also the order of the sources. The fullest write, two sets of colours with mask, depth
    // and stencil, has 11 values, which fits the array of 12.
    void Append(OutputRole role, uint32_t place, uint32_t registers, uint32_t element)
    {
        values_[count_] = {role, static_cast<uint8_t>(count_), static_cast<uint8_t>(place),
                           static_cast<uint8_t>(registers), static_cast<uint8_t>(element)};
        ++count_;
    }
    void Add(OutputRole role, uint32_t registers, uint32_t element = 0)
    {
        Append(role, registers_, registers, element);
        registers_ += registers;
    }

    std::array<Value, 12> values_{};
    size_t count_ = 0;
    uint32_t registers_;
};

constexpr bool IsColor(OutputRole role)
{
    return role == SourceAlpha || role == Color || role == SecondColor;
}

} // namespace

// An opcode outside the groups gives the defaults, which are Lanes16 and no values.
SRenderTargetValues RenderTargetValuesOf(IROpcode opcode)
{
    for (const Group& group : kGroups) {
        const uint32_t place = static_cast<uint32_t>(opcode) - static_cast<uint32_t>(group.first);
        // For an opcode before the group the unsigned difference wraps round to a huge number, so
        // this one test turns down opcodes on both sides of the group.
        if (place >> group.values != 0)
            continue;
        // The bits stand for source alpha, depth and mask; smaller groups lack the first ones.
        const uint32_t beside = place << (3 - group.values);
        // In a group with two values, place 1 becomes 1 << 1 = 2, which is depth, and place 2
        // becomes 4, which is the mask. Source alpha can't occur there.
        return {.sourceAlpha = (beside & 1) != 0,
                .mask = (beside & 4) != 0,
                .colors = group.colors,
                .depth = (beside & 2) != 0,
                .stencil = group.stencil,
                .form = group.form};
    }
    return {};
}

IROpcode RenderTargetWriteOf(const SRenderTargetValues& values)
{
    const uint32_t beside = values.sourceAlpha | values.depth << 1 | values.mask << 2;
    for (const Group& group : kGroups) {
        const uint32_t missing = 3 - group.values;
        // A smaller group fits only if the bits that it lacks are clear. Source alpha with two
        // sets of colours gives 1 >> 1 << 1 = 0 instead of 1, so no group fits and the result is
        // None.
        if (beside >> missing << missing == beside && group.colors == values.colors &&
            group.form == values.form && group.stencil == values.stencil)
            return static_cast<IROpcode>(static_cast<uint32_t>(group.first) + (beside >> missing));
    }
    return IROpcode::None;
}

CIRRenderTargetWrite::CIRRenderTargetWrite(const SIRHome& home, IROpcode opcode, uint32_t width,
                                           const SIRArguments& arguments)
    : CIRMessage(home, IRKind::RenderTargetWrite, opcode, width), isPredicated_(arguments.predicated)
{
    if (arguments.renderTarget)
        access = *arguments.renderTarget;
}

ErrorCode CIRRenderTargetWrite::Initialize(const SIRArguments&)
{
    const SRenderTargetValues values = RenderTargetValuesOf(opcode);
    const RenderTargetForm form = values.form;
    const bool hasSuchHalves = home.generation >= Generation::FamC && form != Lanes16Replicated;
    const bool canNameSample = home.generation == Generation::FamD && access.hasHeader;
    // Source alpha needs a header because Emit announces it with a bit in there. A replicated
    // colour has no form with halves.
    if (width != (IsWide(form) ? 16 : 8) || (access.hasHalves && !hasSuchHalves) ||
        (access.isPerSample && !canNameSample) || (values.sourceAlpha && !access.hasHeader))
        return Refused();

    const PayloadPlan plan(opcode, access);
    const size_t count = plan.Values().size();
    // Behind the values come the sample, if one is named, and the two registers of the header. A
    // predicate is counted apart, as an extra source.
    const size_t sources = count + access.isPerSample + (access.hasHeader ? kTargetHeaderRegisters : 0);
    const ErrorCode status = InitOperands(
        {.sources = static_cast<uint16_t>(sources), .destinations = 1, .extraSources = isPredicated_});
    if (!Ok(status))
        return status;
    for (const Value& value : plan.Values()) {
        SIRSource& source = Source(value.source);
        source.span = static_cast<uint8_t>(width / 8);
        // Sixteen packed words fill one register and eight fill half of it, so the span is 1 for
        // both widths.
        if (access.hasHalves && IsColor(value.role)) {
            source.span = 1;
            source.packing = Packing::Word;
            source.halfStride = true;
        }
    }
    for (size_t i = count; i < sources; ++i)
        Source(static_cast<uint32_t>(i)).span = 1;
    Destination(0).span = static_cast<uint8_t>(plan.Registers());
    return status;
}

// The result is empty if the instruction can't be created. The access may be a local of the
// caller, since the constructor copies what the pointer refers to.
RefPtr<CIRInstruction> CIRRenderTargetWrite::CopyAs(IROpcode form, uint32_t channels,
                                                    const RenderTargetAccess& what) const
{
    RefPtr<CIRInstruction> created =
        CreateInstruction(home, form, channels,
                          {.registers = channels / 8, .predicated = isPredicated_, .renderTarget = &what});
    if (!created)
        return {};
    auto& copy = As<CIRRenderTargetWrite>(*created);
    RunLike(copy, *this);
    copy.TakeOperandsOf(*this);
    // These are set after construction and aren't among the arguments. A new field of this sort
    // needs a line here too, or Widened and WithHalves lose it.
    copy.endsThread = endsThread;
    copy.isLastTarget = isLastTarget;
    copy.isHighHalf = isHighHalf;
    copy.lacksColor = lacksColor;
    copy.saturated = saturated;
    copy.predicateInverse_ = predicateInverse_;
    return created;
}

RefPtr<CIRInstruction> CIRRenderTargetWrite::Widened() const
{
    SRenderTargetValues values = RenderTargetValuesOf(opcode);
    if (values.form != Lanes8 || access.hasHalves)
        return {};
    values.form = Lanes16;
    // No group for 16 channels has stencil, so a write with stencil gets the opcode None here.
    return CopyAs(RenderTargetWriteOf(values), 16, access);
}

bool CIRRenderTargetWrite::MayBeHalf(uint32_t source) const
{
    // The plan numbers its values like the sources. A number beyond it belongs to the sample, the
    // header or something else that is no colour.
    const PayloadPlan plan(opcode, access);
    return !access.needsAllBits && HasPackedHalves(home.platform) &&
           RenderTargetValuesOf(opcode).form != Lanes16Replicated && source < plan.Values().size() &&
           IsColor(plan.Values()[source].role);
}

RefPtr<CIRInstruction> CIRRenderTargetWrite::WithHalves() const
{
    RenderTargetAccess what = access;
    what.hasHalves = true;
    return CopyAs(opcode, width, what);
}

// Names the source whose register could serve as this register of the payload bit for bit. Values
// that PutValue would change on their way get no tie.
SIRTie CIRRenderTargetWrite::GetTiedRegister(uint32_t, uint32_t offset) const
{
    const SRenderTargetValues values = RenderTargetValuesOf(opcode);
    // A replicated colour is rearranged rather than copied, and with halves in both sets two
    // sources share a register, so no single one could stand for it.
    if (noMask || values.form == Lanes16Replicated || (access.hasHalves && IsDual(values.form)))
        return {};
    const PayloadPlan plan(opcode, access);
    for (const Value& value : plan.Values()) {
        // An offset before the value wraps round and fails the same comparison as one behind it.
        // In a Lanes16 payload with the mask in register 2 and whole colours from 3 on, offset 6
        // is the second register of source 2.
        if (offset - value.place >= value.registers)
            continue;
        const bool changes = value.role == Mask || value.role == Stencil ||
                             (saturated >> static_cast<uint32_t>(value.role) & 1);
        const bool isHalf = access.hasHalves && IsColor(value.role);
        return changes
                   ? SIRTie{}
                   : TieToWhole(value.source, offset - value.place, isHalf ? kDenseWords : PackedFormat{});
    }
    // What gets here is the header, or the room of colours that the write doesn't have.
    return {};
}

namespace {

void PutValue(EmitContext& code, const CIRRenderTargetWrite& ir, const NativeOperand& payload,
              const Value& value)
{
    if (!ir.NeedsPayloadCopy(value.place, value.registers))
        return;
    NativeOperand place = payload.Next(value.place);
    // The role is the number of the bit: 4 in saturated cuts the Color values, 8 the SecondColor
    // values.
    place.saturate = ir.saturated >> static_cast<uint32_t>(value.role) & 1;
    NativeOperand source = code.Source(value.source);
    switch (value.role) {
    case Mask:
        code.SetUp(NativeOpcode::Move, NativeType::U16, ir.width)
            .Dst(place.In(kDenseWords).At(value.element))
            .Src(source);
        return;
    case Stencil:
        // The values are read as bytes of a register and written without gaps, so an immediate
        // isn't accepted.
        if (code.Require(source.file != RegisterFile::Immediate))
            code.Op(NativeOpcode::Move, NativeType::U32)
                .Dst(place.In(kDenseBytes))
                .Src(source.As(NativeType::U8));
        return;
    default:
        break;
    }
    const bool isHalf = ir.access.hasHalves && IsColor(value.role);
    // A plain value moves as an integer, so its bits arrive unchanged even if they aren't a float.
    // Cutting to 0..1, negation and absolute value have another meaning for integers and need the
    // float type.
    const bool isFloat = place.saturate || source.negate || source.absolute ||
                         (isHalf && source.file == RegisterFile::Immediate);
    if (isHalf) {
        place = place.In(kDenseWords).At(value.element);
        // Some chips can't round a whole float into packed halves.
        if (source.file == RegisterFile::Immediate)
            source = source.In(kDenseWords);
    }
    code.Op(NativeOpcode::Move, isFloat ? NativeType::F32 : NativeType::U32).Dst(place).Src(source);
}

// Shaders that clear a target have one colour for all pixels.
void PutCommonColor(EmitContext& code, const CIRRenderTargetWrite& ir, NativeOperand place,
                    const Value& value)
{
    place.saturate = ir.saturated >> static_cast<uint32_t>(value.role) & 1;
    const NativeType type = place.saturate ? NativeType::F32 : NativeType::U32;
    const NativeOperand source = code.Source(value.source).Plain();
    // The constant terms of an interpolated input, or the channels of a value.
    if (ir.opcode == IROpcode::RenderTargetWriteClearChannel)
        code.SetUp(NativeOpcode::Move, type, 8).Dst(place).Src(source);
    else
        code.SetUp(NativeOpcode::Move, type, 4).Dst(place).Src(source.At(3).Rows(8, 2, 4));
}

uint32_t ControlOf(const CIRRenderTargetWrite& ir)
{
    constexpr uint32_t kHighHalf = 8, kLastTarget = 16, kPerSample = 32;
    const RenderTargetForm form = RenderTargetValuesOf(ir.opcode).form;
    // The number of the form goes in as it is, so it has to stay below 8, where the flags begin.
    // Lanes8 doesn't get the bit for the high half even if isHighHalf is set.
    return static_cast<uint32_t>(form) | (ir.isHighHalf && form != Lanes8 ? kHighHalf : 0) |
           (ir.isLastTarget ? kLastTarget : 0) | (ir.access.isPerSample ? kPerSample : 0);
}

} // namespace

void CIRRenderTargetWrite::Emit(EmitContext& code)
{
    const PayloadPlan plan(opcode, access);
    const NativeOperand payload = code.Register(Destination(0).reg);
    const RenderTargetForm form = RenderTargetValuesOf(opcode).form;
    bool hasSourceAlpha = false;
    for (const Value& value : plan.Values()) {
        hasSourceAlpha |= value.role == SourceAlpha;
        if (value.role == Color && form == Lanes16Replicated)
            PutCommonColor(code, *this, payload.Next(value.place), value);
        else
            PutValue(code, *this, payload, value);
    }
    if (access.hasHeader) {
        constexpr uint32_t kHasSourceAlpha = 0x800;
        // The copy has to come before the two changes below, as it would overwrite them.
        PutTargetHeader(code, *this, access, payload);
        if (hasSourceAlpha)
            code.SetUp(NativeOpcode::Or, NativeType::U32, 1)
                .Dst(payload)
                .Src(payload.Element(0))
                .Src(Immediate(kHasSourceAlpha));
        // For target 0 dword 2 keeps what the copied header has there.
        if (access.target != 0)
            code.SetUp(NativeOpcode::Move, NativeType::U32, 1)
                .Dst(payload.At(2))
                .Src(Immediate(access.target));
    }

    // The length includes the header and the room of absent colours. It is the span that
    // Initialize gave the destination.
    const MessageShape shape{
        .payload = plan.Registers(), .header = access.hasHeader, .endOfThread = endsThread};
    const uint32_t binding =
        lacksColor ? code.emitter.NullSurfaceBinding() : code.emitter.RenderTargetBinding(access.target);
    const uint32_t descriptor =
        code.Descriptors().BuildOutputWriteDescriptor(shape, ControlOf(*this), binding, access.hasHalves);
    NativeStep send = code.Send(MessageTarget::RenderTarget, descriptor, {payload.reg, plan.Registers()},
                                width == 16 ? NativeType::U16 : NativeType::U32);
    send.Checked();
    if (isPredicated_)
        send.Predicated();
    if (batched)
        send.Thread(ThreadControl::KeepWithNext);
}

} // namespace OXA
