// Access to the fields of instructions. Nothing here is inline: drivers link to every accessor.
#include "il/debug_location_info.h"
#include "il/instruction_fields.h"

#include <cstring>

namespace OXA {

using Fields = ILInstructionFields;

uint32_t CShaderInstruction::GetLength() const { return length_; }
// Handed out by reference, so callers can change single flags of the header in place.
SShaderOpcodeToken& CShaderInstruction::GetHeader() { return header_; }
const SShaderOpcodeToken& CShaderInstruction::GetHeader() const { return header_; }
void CShaderInstruction::SetHeader(const SShaderOpcodeToken& header) { header_ = header; }
// This and GetNumSources return how many operands there is room for, not how many the opcode uses.
// For an ordinary instruction that is the inline capacity.
uint32_t CShaderInstruction::GetNumDestinations() const { return destinationCapacity_; }
uint32_t CShaderInstruction::GetNumSources() const { return sourceCapacity_; }

// The getters and the setter of a field that every operand has: tokens are handed out by reference.
// clang-format off
#define OXA_OPERAND_TOKEN(Token, Name)                                                                          \
    Token& CShaderInstruction::Get##Name(uint32_t index) { return Fields::k##Name.At(*this, index); }             \
    const Token& CShaderInstruction::Get##Name(uint32_t index) const { return Fields::k##Name.At(*this, index); } \
    void CShaderInstruction::Set##Name(uint32_t index, const Token& token) { Fields::k##Name.Set(*this, index, token); }
// Plain numbers are returned by value, so unlike tokens they change only through the setter.
#define OXA_OPERAND_VALUE(Value, Name)                                                                          \
    Value CShaderInstruction::Get##Name(uint32_t index) const { return Fields::k##Name.Get(*this, index); }       \
    void CShaderInstruction::Set##Name(uint32_t index, Value value) { Fields::k##Name.Set(*this, index, value); }

// Each line defines the accessors of one field and needs a constant of the same name with a
// leading k in ILInstructionFields. The type must match that field, as both go into the
// signatures.
OXA_OPERAND_TOKEN(SShaderDestinationRegisterToken, DestinationRegister)
OXA_OPERAND_TOKEN(SShaderSourceRegisterToken, DestinationIndirectRegister)
OXA_OPERAND_VALUE(int32_t, DestinationIndirectRegisterOffset)
OXA_OPERAND_VALUE(int32_t, DestinationIndirectOffset)
OXA_OPERAND_TOKEN(SShaderSourceRegisterToken, SourceRegister)
OXA_OPERAND_TOKEN(SShaderSourceRegisterToken, SourceIndirectRegister)
OXA_OPERAND_VALUE(int32_t, SourceIndirectRegisterOffset)
OXA_OPERAND_VALUE(int32_t, SourceIndirectOffset)
OXA_OPERAND_TOKEN(SShaderSourceRegisterToken, SourceAccessRegister)
OXA_OPERAND_VALUE(int32_t, SourceAccessRegisterOffset)
OXA_OPERAND_VALUE(int32_t, SourceAccessOffset)
OXA_OPERAND_VALUE(uint32_t, PrintfDataType)
OXA_OPERAND_VALUE(int32_t, PrintfDataSize)
// clang-format on

SShaderSourceRegisterToken& CShaderInstruction::GetPredicateRegister() { return predicate_; }
const SShaderSourceRegisterToken& CShaderInstruction::GetPredicateRegister() const { return predicate_; }
void CShaderInstruction::SetPredicateRegister(const SShaderSourceRegisterToken& token) { predicate_ = token; }

// A channel beyond the last reads as 0 instead of running past the array.
uint32_t CShaderInstruction::GetSourceImmediateValue(uint32_t index, uint32_t channel) const
{
    return channel < kChannelCount ? Fields::kImmediates.Get(*this, index).channels[channel] : 0;
}

void CShaderInstruction::SetSourceImmediateValue(uint32_t index, uint32_t channel, const void* value)
{
    // Find yields a pointer that can be null, and then the write is dropped without notice, as it
    // is for a channel out of range.
    Immediates* immediates = Fields::kImmediates.Find(*this, index);
    if (immediates && channel < kChannelCount)
        std::memcpy(&immediates->channels[channel], value, sizeof(uint32_t));
}

// Writing through these references does not update `hasAddressOffsets`; SetSourceAddressOffset
// does both.
int32_t& CShaderInstruction::GetSourceAddressOffsetU() { return addressOffsets_[0]; }
int32_t& CShaderInstruction::GetSourceAddressOffsetV() { return addressOffsets_[1]; }
int32_t& CShaderInstruction::GetSourceAddressOffsetW() { return addressOffsets_[2]; }
const int32_t& CShaderInstruction::GetSourceAddressOffsetU() const { return addressOffsets_[0]; }
const int32_t& CShaderInstruction::GetSourceAddressOffsetV() const { return addressOffsets_[1]; }
const int32_t& CShaderInstruction::GetSourceAddressOffsetW() const { return addressOffsets_[2]; }

void CShaderInstruction::SetSourceAddressOffset(int32_t u, int32_t v, int32_t w)
{
    addressOffsets_[0] = u;
    addressOffsets_[1] = v;
    addressOffsets_[2] = w;
    // The flag sits in the token of source 0, so a later SetSourceRegister(0) replaces it; set the
    // register first and the offsets after. The bitwise or is zero only if all three offsets are:
    // 1, -1 and 0 count as offsets, although their sum is 0.
    GetSourceRegister(0).hasAddressOffsets = (u | v | w) != 0;
}

SHADER_RESOURCE_TYPE CShaderInstruction::GetResourceType() const { return resourceType_; }
// Also marks the header as having a type. SetHeader overwrites that mark, so the header has to be
// set before the type.
void CShaderInstruction::SetResourceType(SHADER_RESOURCE_TYPE type)
{
    resourceType_ = type;
    header_.hasResourceType = true;
}

uint32_t CShaderInstruction::GetLabel() const { return label_; }
void CShaderInstruction::SetLabel(uint32_t label) { label_ = label; }
uint32_t CShaderInstruction::GetAddressableStreamOutNo() const { return streamOutNumber_; }
void CShaderInstruction::SetAddressableStreamOutNo(uint32_t number) { streamOutNumber_ = number; }
bool CShaderInstruction::GetIsSinglePassLoop() const { return singlePassLoop_; }
void CShaderInstruction::SetIsSinglePassLoop(bool singlePass) { singlePassLoop_ = singlePass; }
uint32_t CShaderInstruction::GetProfileInstructionIndex() const { return profileIndex_; }
void CShaderInstruction::SetProfileInstructionIndex(uint32_t index) { profileIndex_ = index; }
// Holds kNoILInstructionIndex until it is set. The three debug location getters below look up
// their data by this index.
uint32_t CShaderInstruction::GetILInstructionIndex() const { return ilInstructionIndex_; }
void CShaderInstruction::SetILInstructionIndex(uint32_t index) { ilInstructionIndex_ = index; }

// Read from the header, so the answer changes with SetHeader.
bool CShaderInstruction::ReturnsMappingStatus() const { return header_.returnsMappingStatus; }
bool CShaderInstruction::HasAddressSpaceArgument() const
{
    // Depends on the table entry of the opcode, not on the operands that are present.
    return InfoOf(header_).Has(ILOpcodeInfo::TakesAddressSpace);
}

bool CShaderInstruction::SupportsPredicate() const { return OpcodeSupportsPredicate(header_.opcode); }

uint32_t CShaderInstruction::GetILLineNumber(const CShaderDebugLocationInfo* info) const
{
    // Without debug information the result is 0, so callers can pass null and need no test of
    // their own. Column and file index behave alike.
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

} // namespace OXA
