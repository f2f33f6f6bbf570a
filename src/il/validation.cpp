// The rules that an instruction must keep before the compiler accepts it.
#include "il/instruction_fields.h"
#include "support/status.h"

namespace OXA {

using Fields = ILInstructionFields;

namespace {

template <class... Value>
constexpr uint64_t SetOf(Value... values)
{
    return (0 | ... | (uint64_t{1} << static_cast<uint32_t>(values)));
}
template <class Value>
constexpr bool In(uint64_t set, Value value)
{
    return (set >> static_cast<uint32_t>(value) & 1) != 0;
}

// Registers that may address others.
constexpr uint64_t kAddresses =
    SetOf(ILRegister::Temporary, ILRegister::Input, ILRegister::ConstantBuffer, ILRegister::Constant,
          ILRegister::OutputControlPointID, ILRegister::ForkInstanceID, ILRegister::JoinInstanceID,
          ILRegister::PrimitiveID, ILRegister::GeometryInstanceID, ILRegister::ThreadID,
          ILRegister::ThreadGroupID, ILRegister::ThreadIDInGroup, ILRegister::ThreadIndexInGroup);

// Data with a sign.
constexpr uint64_t kTakesModifiers = SetOf(ILData::Float, ILData::Int, ILData::Int16, ILData::Int8,
                                           ILData::Double, ILData::Int64, ILData::Untyped);
constexpr uint64_t kTakesModifiersOnConstants =
    SetOf(ILData::Float, ILData::Int, ILData::Double, ILData::Untyped);

bool IsMemory(ILRegister kind) { return kind >= ILRegister::UAV && kind <= ILRegister::UAVOrPrivateMemory; }

bool HasModifiers(const SShaderSourceRegisterToken& token) { return token.negate || token.absolute; }
bool IsIndexed(const SShaderSourceRegisterToken& token)
{
    return token.hasAddressOffsets || token.hasIndirect || token.hasIndirectOffset;
}

// One component of a plain register.
bool IsAddress(const SShaderSourceRegisterToken& token)
{
    return In(kAddresses, token.kind) && token.Swizzle().IsReplicate() && !HasModifiers(token) &&
           !token.hasAddressOffsets && !token.hasIndirect;
}

bool HeaderIsValid(const SShaderOpcodeToken& header)
{
    // The first two opcodes do nothing, and have no operand that could be wrong.
    return header.opcode != ILOpcode::None && header.opcode != ILOpcode::Unnamed405 &&
           static_cast<uint32_t>(header.opcode) < kILOpcodeCount &&
           (!OpcodeNeedsComparison(header) ||
            (header.comparison != ILComparison::None && header.comparison <= ILComparison::LessEqual)) &&
           (!OpcodeNeedsTest(header) || (header.test != ILTest::None && header.test <= ILTest::NonZero));
}

bool DestinationIsValid(const CShaderInstruction& instruction, uint32_t d)
{
    const SShaderDestinationRegisterToken& token = instruction.GetDestinationRegister(d);
    const ILOperandPlaces& places = InfoOf(instruction.GetHeader()).places;
    if (IsMemory(token.kind))
        return d < places.memoryDestinations;
    switch (token.kind) {
    case ILRegister::Temporary:
    case ILRegister::Output:
    case ILRegister::PatchOutput:
        return !token.hasIndirect || IsAddress(instruction.GetDestinationIndirectRegister(d));
    case ILRegister::Predicate:
    case ILRegister::Null:
    case ILRegister::StencilReference:
    case ILRegister::PairedValue:
        return true;
    case ILRegister::Pointer:
        return d == 0 && places.pointerDestination;
    default:
        return false;
    }
}

bool PredicateIsValid(const SShaderSourceRegisterToken& token)
{
    return token.kind == ILRegister::Predicate && !token.absolute && !IsIndexed(token);
}

bool PrintfDataIsValid(const CShaderInstruction& instruction, uint32_t s)
{
    const auto type = static_cast<ILPrinted>(instruction.GetPrintfDataType(s));
    const int32_t size = instruction.GetPrintfDataSize(s);
    if (type == ILPrinted::Pointer)
        return size >= -1 && instruction.GetSourceRegister(s).kind == ILRegister::Pointer;
    return type > ILPrinted::None && type <= ILPrinted::Pair8 && size == -1;
}

// Registers that programs index freely.
bool RegisterFileIsValid(const CShaderInstruction& instruction, uint32_t s,
                         const SShaderSourceRegisterToken& token, SHADER_VERSION_TYPE version)
{
    if (HasModifiers(token) && !In(kTakesModifiers, GetOpcodeSourceDataType(instruction.GetHeader(), s)))
        return false;
    // Before arrays of constant buffers, only buffer 0 could be chosen at run time.
    const bool mayChooseBuffer =
        token.kind != ILRegister::ConstantBuffer || version == SHADER_VERSION_TYPE::V5;
    if (token.hasAccess) {
        if (!IsAddress(instruction.GetSourceAccessRegister(s)) || (!mayChooseBuffer && token.number != 0))
            return false;
    } else if (token.hasAccessOffset && !mayChooseBuffer) {
        return false;
    }
    return !token.hasIndirect || IsAddress(instruction.GetSourceIndirectRegister(s));
}

// Samplers and resources: bound objects, which only an array of them can index.
bool BindingIsValid(const CShaderInstruction& instruction, uint32_t s,
                    const SShaderSourceRegisterToken& token, SHADER_VERSION_TYPE version)
{
    if (HasModifiers(token) || token.hasAddressOffsets)
        return false;
    if ((token.hasAccess || token.hasAccessOffset) && version != SHADER_VERSION_TYPE::V5)
        return false;
    if (!token.hasIndirect)
        return !token.hasIndirectOffset;
    return token.number == 0 && IsAddress(instruction.GetSourceIndirectRegister(s));
}

bool ImmediateIsValid(const SShaderSourceRegisterToken& token)
{
    return (token.number == 1 || token.number == kChannelCount) && !HasModifiers(token) &&
           !IsIndexed(token) && (token.swizzle == SShaderSwizzle::XYZW || token.Swizzle().IsReplicate());
}

bool SourceIsValid(const CShaderInstruction& instruction, uint32_t s, const SShaderSourceRegisterToken& token,
                   SHADER_VERSION_TYPE version)
{
    const SShaderOpcodeToken& header = instruction.GetHeader();
    const ILOpcodeInfo& info = InfoOf(header);
    const ILOperandPlaces& places = info.places;
    if (IsMemory(token.kind))
        return Contains(places.memory, s);
    switch (token.kind) {
    case ILRegister::Temporary:
    case ILRegister::Input:
    case ILRegister::Output:
    case ILRegister::ConstantBuffer:
    case ILRegister::PatchConstant:
    case ILRegister::OutputControlPoint:
    case ILRegister::PatchOutput:
        return RegisterFileIsValid(instruction, s, token, version);
    case ILRegister::Sampler:
        return places.sampler != 0 && s == places.sampler && BindingIsValid(instruction, s, token, version);
    case ILRegister::Resource:
        return ((places.resource != 0 && s == places.resource) || Contains(places.moreResources, s)) &&
               (!token.hasIndirect || header.hasResourceType) &&
               BindingIsValid(instruction, s, token, version);
    case ILRegister::Constant:
        return (!HasModifiers(token) || In(kTakesModifiersOnConstants, GetOpcodeSourceDataType(header, s))) &&
               !IsIndexed(token);
    case ILRegister::Predicate:
        return s == 0 && info.Has(ILOpcodeInfo::TestsPredicate) && token.Swizzle().IsReplicate();
    case ILRegister::Immediate:
        return ImmediateIsValid(token);
    case ILRegister::PrimitiveID:
    case ILRegister::OutputControlPointID:
    case ILRegister::ForkInstanceID:
    case ILRegister::JoinInstanceID:
    case ILRegister::DomainPoint:
    case ILRegister::GeometryInstanceID:
    case ILRegister::CoverageMask:
    case ILRegister::StageValue:
        return !IsIndexed(token);
    case ILRegister::Rasterizer:
        return s == 0 && info.Has(ILOpcodeInfo::AsksRasterizer) && !HasModifiers(token) && !IsIndexed(token);
    case ILRegister::ThreadID:
    case ILRegister::ThreadGroupID:
    case ILRegister::ThreadIDInGroup:
    case ILRegister::ThreadIndexInGroup:
    case ILRegister::Carried36:
    case ILRegister::PairedValue:
        return true;
    case ILRegister::Pointer:
        return Contains(places.pointers, s);
    case ILRegister::CycleCounter: // two halves of one value
        return !HasModifiers(token) && !IsIndexed(token) && token.Selector(0) <= 1 && token.Selector(1) <= 1;
    default:
        return false;
    }
}

} // namespace

ErrorCode CShaderInstruction::Compile(SHADER_VERSION_TYPE version)
{
    uint32_t length = 0;
    const auto measure = [&](auto select) { length += sizeof(select(*this)); };
    bool valid = true;
    // Each part is refused by itself, and named here, so that a debugger shows which one it was.
    const auto accept = [&valid](bool isAccepted, [[maybe_unused]] const auto& part) {
        valid &= Ok(AcceptIf(isAccepted));
    };
    accept(HeaderIsValid(header_), header_);
    length += sizeof header_;
    // An invalid instruction stays too short, so that it can't be stored.
    const uint32_t destinations = GetOpcodeNumDestinations(header_), sources = Fields::NumSources(*this);
    for (uint32_t d = 0; d < destinations; ++d) {
        accept(DestinationIsValid(*this, d), GetDestinationRegister(d));
        if (valid)
            Fields::VisitDestination(*this, d, measure);
    }
    Fields::VisitPredicate(*this, measure);
    if (header_.hasPredicate)
        accept(PredicateIsValid(predicate_), predicate_);
    const bool isVariable = IsVariableLengthOpcode(header_);
    if (isVariable)
        length += sizeof sourceCapacity_;
    for (uint32_t s = 0; s < sources; ++s) {
        SShaderSourceRegisterToken& source = GetSourceRegister(s);
        if (isVariable)
            accept(PrintfDataIsValid(*this, s), source);
        accept(SourceIsValid(*this, s, source, version), source);
        if (source.kind == ILRegister::Immediate)
            source.swizzle = SShaderSwizzle::XYZW; // the values stand in their channels
        if (!valid)
            continue;
        if (isVariable)
            Fields::VisitPrintfData(s, measure);
        Fields::VisitSource(*this, s, measure);
    }
    Fields::VisitExtras(*this, measure);
    Fields::VisitIndices(measure);
    length_ = length;
    return valid ? ErrorCode::Success : ErrorCode::Failure;
}

} // namespace OXA
