// One instruction of the input language.
#pragma once

#include "error_code.h"
#include "export.h"
#include "il_tokens.h"

#include <cstddef>
#include <cstdint>

namespace OXA {

class CShaderDebugLocationInfo; // positions in the client's source text, kept by the compiler

// Drivers fill an instruction operand by operand and hand it to a builder, which checks and copies
// it. Operands are counted from 0. A getter asked for an operand beyond the capacity answers with
// operand 0's token or with the value 0; a setter then does nothing.
//
// An operand's token says which of its further values exist: set SShaderSourceRegisterToken::
// hasIndirect together with the indirect register, hasIndirectOffset together with IndirectOffset,
// and so on. IndirectRegisterOffset is the offset of the indirect register, whose own token
// announces it. Values that no token announces are neither checked nor stored.
class OXA_EXPORT CShaderInstruction
{
public:
    static constexpr uint32_t kInlineDestinations = 4;
    static constexpr uint32_t kInlineSources = 8;
    static constexpr uint32_t kNoILInstructionIndex = 0xFFFFFFFF;

    CShaderInstruction();
    ~CShaderInstruction();
    CShaderInstruction(const CShaderInstruction&) = delete; // CopyInstruction tells whether it worked
    CShaderInstruction& operator=(const CShaderInstruction&) = delete;

    // Null when there is no memory.
    static void* operator new(size_t bytes) noexcept;
    static void* operator new(size_t, void* place) noexcept { return place; }
    static void operator delete(void* block) noexcept;
    static void operator delete(void*, void*) noexcept {}

    // Back to the state of a new instruction, except for the resource type.
    void Init();
    // Makes room for any number of operands. Only ILOpcode::Printf needs it, on a new instruction.
    ErrorCode InitVariable(uint32_t numDestinations, uint32_t numSources);
    // Gives the memory of InitVariable back; the operands that it held are gone.
    void DeallocateExtendedRegisters();

    // Checks the instruction against the rules of its opcode, and measures it (GetLength). Immediate
    // operands get the identity swizzle.
    ErrorCode Compile(SHADER_VERSION_TYPE version);

    // Copies the source into a new instruction. The copy has no length before it is compiled.
    ErrorCode CopyInstruction(const CShaderInstruction& source);
    // One operand with everything that belongs to it.
    void CopySource(const CShaderInstruction& from, uint32_t fromIndex, uint32_t toIndex);
    void CopyDestination(const CShaderInstruction& from, uint32_t fromIndex, uint32_t toIndex);

    // The stored form. A compiled instruction takes GetLength bytes; the next one follows directly.
    ErrorCode WriteToStream(void* buffer, uint32_t bufferSize) const;
    // Reads and compiles one instruction. A stream that is cut short or malformed is refused, and
    // the instruction is then as new. The form without a size trusts the stream to be whole.
    ErrorCode ReadFromStream(const void* stream, size_t streamSize, SHADER_VERSION_TYPE version);
    ErrorCode ReadFromStream(const void* stream, SHADER_VERSION_TYPE version);
    uint32_t GetLength() const;

    // Equal instructions have equal hashes, on every machine. Positions in the program don't count,
    // nor do the numbers of destination registers.
    uint64_t Hash() const;

    SShaderOpcodeToken& GetHeader();
    const SShaderOpcodeToken& GetHeader() const;
    void SetHeader(const SShaderOpcodeToken& header);

    // Room for operands: 4 and 8, or what InitVariable was asked for.
    uint32_t GetNumDestinations() const;
    uint32_t GetNumSources() const;

    SShaderDestinationRegisterToken& GetDestinationRegister(uint32_t index);
    const SShaderDestinationRegisterToken& GetDestinationRegister(uint32_t index) const;
    void SetDestinationRegister(uint32_t index, const SShaderDestinationRegisterToken& token);
    SShaderSourceRegisterToken& GetDestinationIndirectRegister(uint32_t index);
    const SShaderSourceRegisterToken& GetDestinationIndirectRegister(uint32_t index) const;
    void SetDestinationIndirectRegister(uint32_t index, const SShaderSourceRegisterToken& token);
    int32_t GetDestinationIndirectRegisterOffset(uint32_t index) const;
    void SetDestinationIndirectRegisterOffset(uint32_t index, int32_t offset);
    int32_t GetDestinationIndirectOffset(uint32_t index) const;
    void SetDestinationIndirectOffset(uint32_t index, int32_t offset);

    SShaderSourceRegisterToken& GetPredicateRegister();
    const SShaderSourceRegisterToken& GetPredicateRegister() const;
    void SetPredicateRegister(const SShaderSourceRegisterToken& token);

    SShaderSourceRegisterToken& GetSourceRegister(uint32_t index);
    const SShaderSourceRegisterToken& GetSourceRegister(uint32_t index) const;
    void SetSourceRegister(uint32_t index, const SShaderSourceRegisterToken& token);
    uint32_t GetSourceImmediateValue(uint32_t index, uint32_t channel) const;
    void SetSourceImmediateValue(uint32_t index, uint32_t channel, const void* value); // reads 4 bytes
    SShaderSourceRegisterToken& GetSourceIndirectRegister(uint32_t index);
    const SShaderSourceRegisterToken& GetSourceIndirectRegister(uint32_t index) const;
    void SetSourceIndirectRegister(uint32_t index, const SShaderSourceRegisterToken& token);
    int32_t GetSourceIndirectRegisterOffset(uint32_t index) const;
    void SetSourceIndirectRegisterOffset(uint32_t index, int32_t offset);
    int32_t GetSourceIndirectOffset(uint32_t index) const;
    void SetSourceIndirectOffset(uint32_t index, int32_t offset);
    SShaderSourceRegisterToken& GetSourceAccessRegister(uint32_t index);
    const SShaderSourceRegisterToken& GetSourceAccessRegister(uint32_t index) const;
    void SetSourceAccessRegister(uint32_t index, const SShaderSourceRegisterToken& token);
    int32_t GetSourceAccessRegisterOffset(uint32_t index) const;
    void SetSourceAccessRegisterOffset(uint32_t index, int32_t offset);
    int32_t GetSourceAccessOffset(uint32_t index) const;
    void SetSourceAccessOffset(uint32_t index, int32_t offset);

    // Sources of ILOpcode::Printf: an ILPrinted, and a size that pointers may have; others have -1.
    uint32_t GetPrintfDataType(uint32_t index) const;
    void SetPrintfDataType(uint32_t index, uint32_t type);
    int32_t GetPrintfDataSize(uint32_t index) const;
    void SetPrintfDataSize(uint32_t index, int32_t size);

    // Offsets in texels, -8 to 7, one set an instruction. The setter also announces them in source 0's token.
    int32_t& GetSourceAddressOffsetU();
    int32_t& GetSourceAddressOffsetV();
    int32_t& GetSourceAddressOffsetW();
    const int32_t& GetSourceAddressOffsetU() const;
    const int32_t& GetSourceAddressOffsetV() const;
    const int32_t& GetSourceAddressOffsetW() const;
    void SetSourceAddressOffset(int32_t u, int32_t v, int32_t w); // GatherOffset has an operand for -32 to 31

    // For operands whose resource is only known at run time. The setter announces it in the header.
    SHADER_RESOURCE_TYPE GetResourceType() const;
    void SetResourceType(SHADER_RESOURCE_TYPE type);

    // The function that a call names and a function body begins with.
    uint32_t GetLabel() const;
    void SetLabel(uint32_t label);
    // The output stream of geometry operations that name one.
    uint32_t GetAddressableStreamOutNo() const;
    void SetAddressableStreamOutNo(uint32_t number);
    // On the start of a loop: its body runs once.
    bool GetIsSinglePassLoop() const;
    void SetIsSinglePassLoop(bool singlePass);
    // The counter that a profiling operation writes.
    uint32_t GetProfileInstructionIndex() const;
    void SetProfileInstructionIndex(uint32_t index);
    // The instruction of the client's program that this one belongs to.
    uint32_t GetILInstructionIndex() const;
    void SetILInstructionIndex(uint32_t index);

    bool ReturnsMappingStatus() const;
    bool HasAddressSpaceArgument() const; // the memory operand stands for an address space, not a binding
    bool SupportsPredicate() const;

    // Position in the client's source text, 0 when it isn't known.
    uint32_t GetILLineNumber(const CShaderDebugLocationInfo* info) const;
    uint32_t GetILColumnNumber(const CShaderDebugLocationInfo* info) const;
    uint32_t GetILFileIndex(const CShaderDebugLocationInfo* info) const;

    // Sign of a source, whether it is a register or an immediate.
    void NegateSource(uint32_t index);
    void ForceNegativeSource(uint32_t index);
    void ForcePositiveSource(uint32_t index);

    // Passes the header's request for partial precision on to the destinations; true if there is one.
    bool ProcessPartialPrecision();
    void ResetPrecision();
    bool UsesPrecision() const;

    // Kept for clients that call them: they write nothing.
    ErrorCode DebugPrint(char* buffer, uint32_t size) const;
    ErrorCode DebugPrint(const CShaderDebugLocationInfo* info, char* buffer, uint32_t size) const;

private:
    friend struct ILInstructionFields;
    struct Immediates
    {
        uint32_t channels[kChannelCount];
    };

    // Drivers are compiled against this layout.
    SShaderOpcodeToken header_;
    SShaderDestinationRegisterToken destinations_[kInlineDestinations];
    SShaderSourceRegisterToken destinationIndirects_[kInlineDestinations];
    int32_t destinationIndirectRegisterOffsets_[kInlineDestinations];
    int32_t destinationIndirectOffsets_[kInlineDestinations];
    SShaderSourceRegisterToken predicate_;
    SShaderSourceRegisterToken sources_[kInlineSources];
    Immediates immediates_[kInlineSources];
    SShaderSourceRegisterToken sourceIndirects_[kInlineSources];
    int32_t sourceIndirectRegisterOffsets_[kInlineSources];
    int32_t sourceIndirectOffsets_[kInlineSources];
    SShaderSourceRegisterToken sourceAccesses_[kInlineSources];
    int32_t sourceAccessRegisterOffsets_[kInlineSources];
    int32_t sourceAccessOffsets_[kInlineSources];
    uint32_t printfDataTypes_[kInlineSources];
    int32_t printfDataSizes_[kInlineSources];

    // The same arrays continued, for operands beyond the inline ones.
    SShaderDestinationRegisterToken* moreDestinations_;
    SShaderSourceRegisterToken* moreDestinationIndirects_;
    int32_t* moreDestinationIndirectRegisterOffsets_;
    int32_t* moreDestinationIndirectOffsets_;
    SShaderSourceRegisterToken* moreSources_;
    Immediates* moreImmediates_;
    SShaderSourceRegisterToken* moreSourceIndirects_;
    int32_t* moreSourceIndirectRegisterOffsets_;
    int32_t* moreSourceIndirectOffsets_;
    SShaderSourceRegisterToken* moreSourceAccesses_;
    int32_t* moreSourceAccessRegisterOffsets_;
    int32_t* moreSourceAccessOffsets_;
    uint32_t* morePrintfDataTypes_;
    int32_t* morePrintfDataSizes_;

    int32_t addressOffsets_[3];
    uint32_t label_;
    SHADER_RESOURCE_TYPE resourceType_;
    uint32_t length_;
    uint32_t streamOutNumber_;
    uint32_t destinationCapacity_;
    uint32_t sourceCapacity_;
    bool singlePassLoop_;
    uint32_t profileIndex_;
    uint32_t ilInstructionIndex_;
};
static_assert(sizeof(CShaderInstruction) == 784);

} // namespace OXA
