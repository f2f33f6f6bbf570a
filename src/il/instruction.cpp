// Construction of instructions and access to their operands.
#include "il_instruction.h"

#include "il/debug_location_info.h"
#include "il/instruction_fields.h"
#include "support/heap.h"
#include "support/status.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>

namespace OXA {

using Fields = ILInstructionFields;

CShaderInstruction::CShaderInstruction() : resourceType_(SHADER_RESOURCE_TYPE::Undeclared)
{
    const auto clear = [this](const auto& field) { this->*field.moreValues = nullptr; };
    Fields::ForEachDestinationField(clear);
    Fields::ForEachSourceField(clear);
    Init();
}

CShaderInstruction::~CShaderInstruction() { DeallocateExtendedRegisters(); }

void* CShaderInstruction::operator new(size_t bytes) noexcept { return AllocateBytes(bytes); }
void CShaderInstruction::operator delete(void* block) noexcept { FreeBytes(block); }

void CShaderInstruction::Init()
{
    DeallocateExtendedRegisters();
    const auto reset = [this](const auto& field) {
        std::ranges::fill(this->*field.inlineValues, field.initial);
    };
    Fields::ForEachDestinationField(reset);
    Fields::ForEachSourceField(reset);
    header_ = {};
    predicate_ = {};
    std::ranges::fill(addressOffsets_, 0);
    label_ = 0;
    length_ = 0;
    streamOutNumber_ = 0;
    singlePassLoop_ = false;
    profileIndex_ = 0;
    ilInstructionIndex_ = kNoILInstructionIndex;
    destinationCapacity_ = kInlineDestinations;
    sourceCapacity_ = kInlineSources;
}

void CShaderInstruction::DeallocateExtendedRegisters()
{
    const auto release = [this](const auto& field) {
        FreeBytes(this->*field.moreValues);
        this->*field.moreValues = nullptr;
    };
    Fields::ForEachDestinationField(release);
    Fields::ForEachSourceField(release);
}

ErrorCode CShaderInstruction::InitVariable(uint32_t numDestinations, uint32_t numSources)
{
    DeallocateExtendedRegisters();

    bool enoughMemory = true;
    const auto extend = [&](uint32_t count) {
        return [this, &enoughMemory, count](const auto& field) {
            const size_t inlineCount = std::size(this->*field.inlineValues);
            if (!enoughMemory || count <= inlineCount)
                return;
            using Value = std::remove_cvref_t<decltype(field.initial)>;
            auto* values = static_cast<Value*>(AllocateBytes((count - inlineCount) * sizeof(Value)));
            enoughMemory = values != nullptr;
            if (values)
                std::uninitialized_fill_n(values, count - inlineCount, field.initial);
            this->*field.moreValues = values;
        };
    };
    Fields::ForEachDestinationField(extend(numDestinations));
    Fields::ForEachSourceField(extend(numSources));

    if (!enoughMemory) {
        DeallocateExtendedRegisters();
        numDestinations = kInlineDestinations;
        numSources = kInlineSources;
    }
    destinationCapacity_ = numDestinations;
    sourceCapacity_ = numSources;
    return SuccessIf(enoughMemory, ErrorCode::OutOfMemory);
}

ErrorCode CShaderInstruction::CopyInstruction(const CShaderInstruction& source)
{
    if (&source == this)
        return ErrorCode::Success;
    if (IsVariableLengthOpcode(source.header_)) {
        const uint32_t destinations = GetOpcodeNumDestinations(source.header_);
        if (const ErrorCode status = InitVariable(destinations, source.sourceCapacity_); !Ok(status))
            return status;
    }
    const auto copy = [&](auto select) { select(*this) = select(source); };
    header_ = source.header_;
    Fields::VisitOperands(source, copy);
    Fields::VisitExtras(source, copy);
    Fields::VisitIndices(copy);
    return ErrorCode::Success;
}

void CShaderInstruction::CopySource(const CShaderInstruction& from, uint32_t fromIndex, uint32_t toIndex)
{
    SetSourceRegister(toIndex, from.GetSourceRegister(fromIndex));
    Fields::kImmediates.Set(*this, toIndex, Fields::kImmediates.Get(from, fromIndex));
    SetSourceIndirectRegister(toIndex, from.GetSourceIndirectRegister(fromIndex));
    SetSourceIndirectRegisterOffset(toIndex, from.GetSourceIndirectRegisterOffset(fromIndex));
    SetSourceIndirectOffset(toIndex, from.GetSourceIndirectOffset(fromIndex));
    SetSourceAccessRegister(toIndex, from.GetSourceAccessRegister(fromIndex));
    SetSourceAccessRegisterOffset(toIndex, from.GetSourceAccessRegisterOffset(fromIndex));
    SetSourceAccessOffset(toIndex, from.GetSourceAccessOffset(fromIndex));
}

void CShaderInstruction::CopyDestination(const CShaderInstruction& from, uint32_t fromIndex, uint32_t toIndex)
{
    SetDestinationRegister(toIndex, from.GetDestinationRegister(fromIndex));
    SetDestinationIndirectRegister(toIndex, from.GetDestinationIndirectRegister(fromIndex));
    SetDestinationIndirectRegisterOffset(toIndex, from.GetDestinationIndirectRegisterOffset(fromIndex));
    SetDestinationIndirectOffset(toIndex, from.GetDestinationIndirectOffset(fromIndex));
}

SShaderDestinationRegisterToken& CShaderInstruction::GetDestinationRegister(uint32_t index)
{
    return Fields::kDestination.At(*this, index);
}
const SShaderDestinationRegisterToken& CShaderInstruction::GetDestinationRegister(uint32_t index) const
{
    return Fields::kDestination.At(*this, index);
}
void CShaderInstruction::SetDestinationRegister(uint32_t index, const SShaderDestinationRegisterToken& token)
{
    Fields::kDestination.Set(*this, index, token);
}

SShaderSourceRegisterToken& CShaderInstruction::GetDestinationIndirectRegister(uint32_t index)
{
    return Fields::kDestinationIndirect.At(*this, index);
}
const SShaderSourceRegisterToken& CShaderInstruction::GetDestinationIndirectRegister(uint32_t index) const
{
    return Fields::kDestinationIndirect.At(*this, index);
}
void CShaderInstruction::SetDestinationIndirectRegister(uint32_t index,
                                                        const SShaderSourceRegisterToken& token)
{
    Fields::kDestinationIndirect.Set(*this, index, token);
}

int32_t CShaderInstruction::GetDestinationIndirectRegisterOffset(uint32_t index) const
{
    return Fields::kDestinationIndirectRegisterOffset.Get(*this, index);
}
void CShaderInstruction::SetDestinationIndirectRegisterOffset(uint32_t index, int32_t value)
{
    Fields::kDestinationIndirectRegisterOffset.Set(*this, index, value);
}

int32_t CShaderInstruction::GetDestinationIndirectOffset(uint32_t index) const
{
    return Fields::kDestinationIndirectOffset.Get(*this, index);
}
void CShaderInstruction::SetDestinationIndirectOffset(uint32_t index, int32_t value)
{
    Fields::kDestinationIndirectOffset.Set(*this, index, value);
}

SShaderSourceRegisterToken& CShaderInstruction::GetSourceRegister(uint32_t index)
{
    return Fields::kSource.At(*this, index);
}
const SShaderSourceRegisterToken& CShaderInstruction::GetSourceRegister(uint32_t index) const
{
    return Fields::kSource.At(*this, index);
}
void CShaderInstruction::SetSourceRegister(uint32_t index, const SShaderSourceRegisterToken& token)
{
    Fields::kSource.Set(*this, index, token);
}

SShaderSourceRegisterToken& CShaderInstruction::GetSourceIndirectRegister(uint32_t index)
{
    return Fields::kSourceIndirect.At(*this, index);
}
const SShaderSourceRegisterToken& CShaderInstruction::GetSourceIndirectRegister(uint32_t index) const
{
    return Fields::kSourceIndirect.At(*this, index);
}
void CShaderInstruction::SetSourceIndirectRegister(uint32_t index, const SShaderSourceRegisterToken& token)
{
    Fields::kSourceIndirect.Set(*this, index, token);
}

int32_t CShaderInstruction::GetSourceIndirectRegisterOffset(uint32_t index) const
{
    return Fields::kSourceIndirectRegisterOffset.Get(*this, index);
}
void CShaderInstruction::SetSourceIndirectRegisterOffset(uint32_t index, int32_t value)
{
    Fields::kSourceIndirectRegisterOffset.Set(*this, index, value);
}

int32_t CShaderInstruction::GetSourceIndirectOffset(uint32_t index) const
{
    return Fields::kSourceIndirectOffset.Get(*this, index);
}
void CShaderInstruction::SetSourceIndirectOffset(uint32_t index, int32_t value)
{
    Fields::kSourceIndirectOffset.Set(*this, index, value);
}

SShaderSourceRegisterToken& CShaderInstruction::GetSourceAccessRegister(uint32_t index)
{
    return Fields::kSourceAccess.At(*this, index);
}
const SShaderSourceRegisterToken& CShaderInstruction::GetSourceAccessRegister(uint32_t index) const
{
    return Fields::kSourceAccess.At(*this, index);
}
void CShaderInstruction::SetSourceAccessRegister(uint32_t index, const SShaderSourceRegisterToken& token)
{
    Fields::kSourceAccess.Set(*this, index, token);
}

int32_t CShaderInstruction::GetSourceAccessRegisterOffset(uint32_t index) const
{
    return Fields::kSourceAccessRegisterOffset.Get(*this, index);
}
void CShaderInstruction::SetSourceAccessRegisterOffset(uint32_t index, int32_t value)
{
    Fields::kSourceAccessRegisterOffset.Set(*this, index, value);
}

int32_t CShaderInstruction::GetSourceAccessOffset(uint32_t index) const
{
    return Fields::kSourceAccessOffset.Get(*this, index);
}
void CShaderInstruction::SetSourceAccessOffset(uint32_t index, int32_t value)
{
    Fields::kSourceAccessOffset.Set(*this, index, value);
}

uint32_t CShaderInstruction::GetPrintfDataType(uint32_t index) const
{
    return Fields::kPrintfDataType.Get(*this, index);
}
void CShaderInstruction::SetPrintfDataType(uint32_t index, uint32_t value)
{
    Fields::kPrintfDataType.Set(*this, index, value);
}

int32_t CShaderInstruction::GetPrintfDataSize(uint32_t index) const
{
    return Fields::kPrintfDataSize.Get(*this, index);
}
void CShaderInstruction::SetPrintfDataSize(uint32_t index, int32_t value)
{
    Fields::kPrintfDataSize.Set(*this, index, value);
}

uint32_t CShaderInstruction::GetSourceImmediateValue(uint32_t index, uint32_t channel) const
{
    return channel < kChannelCount ? Fields::kImmediates.Get(*this, index).channels[channel] : 0;
}

void CShaderInstruction::SetSourceImmediateValue(uint32_t index, uint32_t channel, const void* value)
{
    Immediates* immediates = Fields::kImmediates.Find(*this, index);
    if (immediates && channel < kChannelCount)
        std::memcpy(&immediates->channels[channel], value, sizeof(uint32_t));
}

void CShaderInstruction::SetSourceAddressOffset(int32_t u, int32_t v, int32_t w)
{
    addressOffsets_[0] = u;
    addressOffsets_[1] = v;
    addressOffsets_[2] = w;
    GetSourceRegister(0).hasAddressOffsets = (u | v | w) != 0;
}

void CShaderInstruction::SetResourceType(SHADER_RESOURCE_TYPE type)
{
    resourceType_ = type;
    header_.hasResourceType = true;
}

bool CShaderInstruction::HasAddressSpaceArgument() const
{
    return InfoOf(header_).Has(ILOpcodeInfo::TakesAddressSpace);
}

bool CShaderInstruction::SupportsPredicate() const { return OpcodeSupportsPredicate(header_.opcode); }

uint32_t CShaderInstruction::GetILLineNumber(const CShaderDebugLocationInfo* info) const
{
    return info ? info->GetLineNumber(ilInstructionIndex_) : 0;
}

uint32_t CShaderInstruction::GetILColumnNumber(const CShaderDebugLocationInfo* info) const
{
    return info ? info->GetColumnNumber(ilInstructionIndex_) : 0;
}

uint32_t CShaderInstruction::GetILFileIndex(const CShaderDebugLocationInfo* info) const
{
    return info ? info->GetFileIndex(ilInstructionIndex_) : 0;
}

ErrorCode CShaderInstruction::DebugPrint(char*, uint32_t) const { return ErrorCode::Success; }
ErrorCode CShaderInstruction::DebugPrint(const CShaderDebugLocationInfo*, char*, uint32_t) const
{
    return ErrorCode::Success;
}

} // namespace OXA
