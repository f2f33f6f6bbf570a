#include "ir/classes/message/sampling.h"

#include "ir/emit/emit_helpers.h"
#include "ir/values/folding.h"
#include "ir/values/replacement.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

// In registers.
constexpr uint32_t LongestMessage(uint32_t channels) { return channels == 16 ? 11 : 15; }

// The message for level 0 that FamD has in place of one with a level; None where there is none.
constexpr IROpcode AtLevelZero(IROpcode opcode)
{
    switch (opcode) {
    case IROpcode::SampleLoad:
        return IROpcode::SampleLoadLodZero;
    case IROpcode::SampleLod:
        return IROpcode::SampleLodZero;
    case IROpcode::SampleCompareLod:
        return IROpcode::SampleCompareLodZero;
    default:
        return IROpcode::None;
    }
}

// Up to the last one that the message has. Those before it that it lacks leave gaps.
uint32_t CountParameters(const SamplerForm& form, const Sampling& sampling)
{
    uint32_t count = 0;
    for (uint32_t i = 0; i < form.parameters.size(); ++i)
        if (sampling.HasParameter(form.parameters[i]))
            count = i + 1;
    return count;
}

// FamD takes shorter answers without being told which components are left out.
constexpr bool NeedsNoMask(Generation generation, uint8_t components)
{
    return components == kAllComponents ||
           (generation == Generation::FamD && std::has_single_bit(components + 1u));
}

} // namespace

uint32_t WidestSample(IROpcode opcode, Generation generation, const Sampling& sampling)
{
    const SamplerForm* form = FindSamplerForm(opcode, generation);
    const bool isLong = form && 1 + 2 * CountParameters(*form, sampling) > LongestMessage(16);
    return isLong || TraitsOf(opcode).Has(IRTrait::FixedWidth) ? 8 : 16;
}

CIRSample::CIRSample(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments)
    : CIRMessage(home, TraitsOf(opcode).kind, opcode, width), form_(FindSamplerForm(opcode, home.generation)),
      vec4Form_(FindVec4SamplerForm(opcode, home.generation)), registersPerValue_(arguments.registers)
{
    if (arguments.sampling)
        sampling = *arguments.sampling;
}

bool Sampling::HasParameter(SamplerParameter parameter) const
{
    using enum SamplerParameter;
    const uint32_t directions = coordinates - isArray;
    switch (parameter) {
    case Nothing:
        return false;
    case U:
    case V:
    case R:
    case Q:
        return static_cast<uint32_t>(parameter) - static_cast<uint32_t>(U) < coordinates;
    case DvDx:
    case DvDy:
        return directions > 1;
    case DrDx:
    case DrDy:
        return directions > 2;
    case Clamp:
        return hasClamp;
    default:
        return true;
    }
}

uint32_t CIRSample::SourceOf(SamplerParameter parameter) const
{
    if (!form_ || !sampling.HasParameter(parameter))
        return kNoParameter;
    const auto found = std::ranges::find(form_->parameters, parameter);
    return found == form_->parameters.end() ? kNoParameter
                                            : static_cast<uint32_t>(found - form_->parameters.begin());
}

bool CIRSample::NeedsHeader() const
{
    if (IsVec4())
        return true;
    return !NeedsNoMask(home.generation, ComponentsReturned()) || form_->parameters.empty() ||
           sampling.asksHeader || sampling.goesToTarget || sampling.returnsStatus ||
           sampling.gatheredComponent || sampling.offsets != std::array<int8_t, 3>{} ||
           (sampling.stage == SHADER_TYPE::Compute &&
            home.hardware.Has(Workaround::ComputeSampleNeedsHeader)) ||
           // Whether 16-bit values come back is decided later.
           (home.generation == Generation::FamD && width == 16 &&
            home.hardware.Has(Workaround::PackedSampleNeedsHeader));
}

uint8_t CIRSample::ComponentsReturned() const
{
    const bool keepsAll =
        home.generation < Generation::FamD && home.hardware.Has(Workaround::KeepsMaskedSampleChannels);
    return keepsAll ? kAllComponents : sampling.components;
}

// Four texels are no components, and messages that return more than them are read as a whole.
uint8_t CIRSample::GetResultChannels() const
{
    switch (opcode) {
    case IROpcode::SampleInstrumented:
    case IROpcode::SampleGather:
    case IROpcode::SampleGatherCompare:
    case IROpcode::SampleGatherOffset:
    case IROpcode::SampleGatherOffsetCompare:
    case IROpcode::SampleCompareAlternate:
    case IROpcode::SampleCompareBiasAlternate:
    case IROpcode::SampleCompareLodAlternate:
        return 0;
    default:
        break;
    }
    if (home.hardware.Has(AdapterFeature::FirstVariant)) // whose samples come whole
        return 0;
    const bool isShorter =
        home.generation >= Generation::FamD || (!home.hardware.Has(Workaround::KeepsMaskedSampleChannels) &&
                                                (home.generation == Generation::FamC || width == 16));
    const bool isPlain = !IsVec4() && !sampling.returnsStatus && !sampling.goesToTarget;
    return isShorter && isPlain ? sampling.components : 0;
}

uint8_t CIRSample::ComponentsWorthAsking(uint8_t read) const
{
    if (!hasHeader_ && NeedsNoMask(home.generation, read))
        return read;
    // Parameters of so many registers go with all components.
    constexpr uint32_t kFullPayload = 8;
    const bool pays = hasHeader_ || std::popcount(read) <= 2;
    return pays && parameters_ * registersPerValue_ != kFullPayload ? read : kAllComponents;
}

RefPtr<CIRInstruction> CIRSample::WithComponents(uint8_t components) const
{
    Sampling fewer = sampling;
    fewer.components = components;
    return CopyAs(opcode, fewer);
}

RefPtr<CIRInstruction> CIRSample::AsColor() const
{
    Sampling color = sampling;
    color.goesToTarget = color.endsThread = true;
    return CopyAs(opcode, color);
}

RefPtr<CIRInstruction> CIRSample::Widened() const
{
    if (IsVec4() || sampling.returnsStatus || WidestSample(opcode, home.generation, sampling) < 16 ||
        (sampling.goesToTarget && home.hardware.Has(Workaround::OnlyPackedAtSimd16)))
        return {};
    Sampling all = sampling;
    if (home.generation < Generation::FamC) // eight channels have a register for each component anyway
        all.components = kAllComponents;
    RefPtr<CIRInstruction> wide = CopyAs(opcode, all, 16, 2);
    if (!wide)
        return {};
    const auto registers = static_cast<uint8_t>(As<CIRSample>(*wide).registersPerValue_);
    for (uint32_t i = 0; i < parameters_; ++i)
        if (Source(i).IsRegister() && !Source(i).elementSelected)
            wide->Source(i).span = registers;
    return wide;
}

uint32_t CIRSample::ResponseRegisters() const
{
    if (IsVec4())
        return 1;
    const uint32_t registers = ReturnsHalves() ? 1 : registersPerValue_;
    // Eight channels of the older units leave gaps for what nothing wants.
    const bool hasGaps = home.generation < Generation::FamC && width == 8;
    const uint32_t components = hasGaps ? 4 : static_cast<uint32_t>(std::popcount(ComponentsReturned()));
    return (components + (opcode == IROpcode::SampleInstrumented)) * registers + sampling.returnsStatus;
}

uint32_t CIRSample::HeaderControl() const
{
    const auto offset = [this](uint32_t i) { return static_cast<uint32_t>(sampling.offsets[i]) & 15; };
    const uint32_t common =
        offset(2) | offset(1) << 4 | offset(0) << 8 | (sampling.gatheredComponent.value_or(0) & 3u) << 16;
    constexpr uint32_t kStatus = 1 << 23;
    if (!IsVec4())
        return common | (~ComponentsReturned() & kAllComponents) << 12 |
               (sampling.returnsStatus ? kStatus : 0);
    constexpr uint32_t kWideAnswer = 1 << 22; // of messages for two objects
    return home.generation == Generation::FamD ? common | kWideAnswer : common;
}

// The last register of gradients is for a third direction, or for a reference.
std::string_view CIRSample::Vec4Payload() const
{
    const std::string_view payload = vec4Form_->payload;
    const bool isShorter =
        opcode == IROpcode::Vec4SampleGradient && !sampling.HasParameter(SamplerParameter::DrDx);
    return isShorter ? payload.substr(0, 2 * kVec4Letters) : payload;
}

uint32_t CIRSample::PayloadRegisters() const
{
    if (!IsVec4())
        return hasHeader_ + std::max(parameters_, 1u - hasHeader_) * registersPerValue_;
    const auto letters = static_cast<uint32_t>(Vec4Payload().size());
    return (1 + (letters + kVec4Letters - 1) / kVec4Letters) * registersPerValue_;
}

ErrorCode CIRSample::Initialize(const SIRArguments&)
{
    const bool hasMessage = IsVec4() ? vec4Form_ != nullptr : form_ != nullptr;
    const bool hasStatus = !IsVec4() && home.generation == Generation::FamD;
    const bool hasTargets = !IsVec4() && home.generation >= Generation::FamC;
    if (!hasMessage || (sampling.returnsStatus && !hasStatus) || (sampling.goesToTarget && !hasTargets) ||
        (sampling.endsThread && !sampling.goesToTarget) || (width > 8 && Has(IRTrait::FixedWidth)) ||
        sampling.coordinates > 4)
        return Refused();
    parameters_ = IsVec4() ? vec4Form_->sources : CountParameters(*form_, sampling);
    hasHeader_ = NeedsHeader();
    if (PayloadRegisters() > LongestMessage(width))
        return Refused();

    const ErrorCode status =
        InitOperands({.sources = static_cast<uint16_t>(HeaderSource() + hasHeader_), .destinations = 2});
    if (!Ok(status))
        return status;
    const auto value = static_cast<uint8_t>(IsVec4() ? 1 : registersPerValue_);
    for (uint32_t i = 0; i < parameters_; ++i) {
        if (IsVec4() || sampling.HasParameter(form_->parameters[i]))
            Source(i).span = value;
        else
            Source(i).MakeImmediate(0);
    }
    for (uint32_t i = parameters_; i < HeaderSource(); ++i)
        Source(i).span = 1;
    if (hasHeader_)
        Source(HeaderSource()).span = static_cast<uint8_t>(IsVec4() ? registersPerValue_ : 1);
    if (!sampling.goesToTarget)
        Destination(0).span = static_cast<uint8_t>(IsVec4() ? registersPerValue_ : ResponseRegisters());
    Destination(1).span = static_cast<uint8_t>(PayloadRegisters());
    return status;
}

bool CIRSample::IsEquivalentTo(const CIRInstruction& other) const
{
    const auto& message = As<CIRSample>(other);
    return sampling == message.sampling && accessVersion == message.accessVersion &&
           registersPerValue_ == message.registersPerValue_;
}

IRDataType CIRSample::GetSourceDataType(uint32_t source) const
{
    if (IsVec4() || source >= parameters_)
        return CIRMessage::GetSourceDataType(source);
    return form_->TakesInteger(form_->parameters[source]) ? IRDataType::U32 : IRDataType::F32;
}

// The status belongs to no channel.
uint32_t CIRSample::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    const bool isStatus = destination == 0 && sampling.returnsStatus && part + 1 == Destination(0).span;
    return isStatus ? Footprint::kWhole : CIRMessage::GetDestinationFootprint(destination, part);
}

ErrorCode CIRSample::Fold(SIRFolding& folding)
{
    if (IsVec4() || TiedSourceCount() != 0)
        return ErrorCode::Success;
    for (uint32_t i = 0; i < HeaderSource(); ++i)
        FoldSource(*this, i, folding);
    const uint32_t level = SourceOf(SamplerParameter::Level);
    const bool isAtZero =
        level != kNoParameter && Source(level).isImmediate && Source(level).Immediate() == 0;
    return isAtZero && home.generation == Generation::FamD ? UseLevelZero(folding) : ErrorCode::Success;
}

ErrorCode CIRSample::UseLevelZero(SIRFolding& folding)
{
    const IROpcode shorter = AtLevelZero(opcode);
    if (shorter == IROpcode::None)
        return ErrorCode::Success;
    folding.replacement = CopyAs(shorter, sampling);
    return folding.replacement ? ErrorCode::Success : ErrorCode::OutOfMemory;
}

// Parameters that the other form lacks are left out.
RefPtr<CIRInstruction> CIRSample::CopyAs(IROpcode form, const Sampling& what, uint32_t channels,
                                         uint32_t registersPerValue) const
{
    RefPtr<CIRInstruction> copy =
        CreateInstruction(home, form, channels, {.registers = registersPerValue, .sampling = &what});
    if (!copy)
        return {};
    auto& sample = As<CIRSample>(*copy);
    RunLike(sample, *this);
    for (uint32_t i = 0; i < parameters_; ++i) {
        const uint32_t place = sample.SourceOf(form_->parameters[i]);
        if (place != kNoParameter)
            sample.Source(place) = Source(i);
    }
    for (uint32_t i = parameters_; i < SourceCount(); ++i)
        sample.Source(i - parameters_ + sample.parameters_) = Source(i);
    if (!what.goesToTarget) {
        sample.Destination(0) = Destination(0);
        sample.Destination(0).span = static_cast<uint8_t>(sample.ResponseRegisters());
    }
    sample.Destination(1).reg = Destination(1).reg;
    sample.accessVersion = accessVersion;
    sample.batch = batch;
    sample.predicateInverse_ = predicateInverse_;
    return copy;
}

// The header changes on its way into the payload.
SIRTie CIRSample::GetTiedRegister(uint32_t destination, uint32_t offset) const
{
    if (destination != 1 || offset < hasHeader_ || parameters_ == 0)
        return {};
    offset -= hasHeader_;
    uint32_t source = offset / registersPerValue_;
    if (IsVec4()) {
        // The coordinates, where all of them come from one source.
        const bool isWhole = vec4Form_->payload.starts_with("0x0y0z0w");
        if (width == 4 || offset != 0 || !isWhole || Source(0).swizzle != kIdentitySwizzle)
            return {};
        source = 0;
    }
    return source < parameters_ ? TieToWhole(source, offset % registersPerValue_) : SIRTie();
}

void CIRSample::Emit(EmitContext& code) { IsVec4() ? EmitVec4Sample(code, *this) : EmitSample(code, *this); }

} // namespace OXA
