// Reads the fields of native instructions.
#pragma once

#include "native/instruction_format.h"
#include "native/packing.h"
#include "support/ref_ptr.h"

#include <algorithm>
#include <optional>

namespace OXA {

// Elements from row to row; not for AddressPerRow.
constexpr uint32_t ElementsOf(VerticalStride stride)
{
    return stride == VerticalStride::Elements0 ? 0 : 1u << (static_cast<uint32_t>(stride) - 1);
}

// Looks at one instruction at a time, in the caller's memory: what the caller patches there is
// what the getters answer. Sources that an instruction lacks give neutral answers.
class CNativeDecoder : public RefCounted
{
public:
    CNativeDecoder(const NativeGeneration& generation, const PLATFORM_STR& platform);

    void Decode(const SNativeInstruction& instruction);

    const SNativeInstruction& Instruction() const { return *instruction_; }
    RenderCoreFamily Family() const { return generation_.family; }
    NativeOpcode Opcode() const { return static_cast<NativeOpcode>(Get(NativeFields::kOpcode)); }
    bool IsAlign16() const { return Get(NativeFields::kAccessMode); }
    bool IsThreeSource() const { return form_ == Form::ThreeSource; }
    bool IsSplitSend() const { return form_ == Form::SplitSend; }
    bool IsAnySend() const { return IsSplitSend() || OXA::IsSend(Opcode()); }
    bool IsBranch() const; // any opcode that may leave the straight line of execution

    // Control fields
    ExecutionSize GetExecSize() const
    {
        return static_cast<ExecutionSize>(Get(NativeFields::kExecutionSize));
    }
    uint32_t GetChannels() const { return 1u << Get(NativeFields::kExecutionSize); }
    uint32_t GetQuarterControl() const { return Get(NativeFields::kQuarterControl); }
    bool GetNibControl() const { return Get(layout_.nibbleControl); }
    MaskControl GetMaskControl() const { return static_cast<MaskControl>(Get(layout_.maskControl)); }
    ThreadControl GetThreadControl() const
    {
        return static_cast<ThreadControl>(Get(NativeFields::kThreadControl));
    }
    DependencyControl GetDependencyControl() const
    {
        return static_cast<DependencyControl>(Get(layout_.dependencyControl));
    }
    bool GetAccWriteControl() const; // the bit means something else on FamD's sends
    bool GetSaturate() const { return Get(NativeFields::kSaturate); }
    PredicateControl GetPredicateControl() const
    {
        return static_cast<PredicateControl>(Get(NativeFields::kPredicateControl));
    }
    bool GetPredicateInverse() const { return Get(NativeFields::kPredicateInverse); }
    uint32_t GetFlagRegister() const // register * 2 + sub-register
    {
        return Get(IsThreeSource() ? layout_.threeSource.flagRegister : layout_.flagRegister);
    }
    ConditionModifier GetCondModifier() const
    {
        return static_cast<ConditionModifier>(Get(NativeFields::kFunction));
    }
    MathFunction GetMathFunction() const { return static_cast<MathFunction>(Get(NativeFields::kFunction)); }
    MessageTarget GetSendTarget() const { return static_cast<MessageTarget>(Get(NativeFields::kFunction)); }
    uint32_t GetJumpTargetField() const { return Get(layout_.jumpTarget); }
    uint32_t GetUpdateTargetField() const { return Get(layout_.updateTarget); }

    // Destination
    RegisterFile GetDstRegFile() const;
    uint32_t GetDstRegNumber() const;
    uint32_t GetDstSubRegNumber() const; // in bytes
    NativeType GetDstType() const;
    uint32_t GetDstElementSize() const { return ElementSize(GetDstType()); }
    uint32_t GetDstHorzStride() const; // in elements
    uint32_t GetDstWriteMask() const;  // align16 and three-source forms
    bool IsDstIndirect() const;
    uint32_t GetDstAddressSubreg() const { return Get(layout_.destination.indirect.address); }
    int32_t GetDstIndirectOffset() const { return IndirectOffset(layout_.destination.indirect); }
    // General registers that the operand covers, counted from its first; 0 for the null register.
    uint32_t GetDstRegCount() const;

    // Sources
    RegisterFile GetSrcRegFile(uint32_t source) const;
    uint32_t GetSrcRegNumber(uint32_t source) const;
    uint32_t GetSrcSubRegNumber(uint32_t source) const; // in bytes
    NativeType GetSrcType(uint32_t source) const;
    ImmediateType GetImmediateType(uint32_t source) const
    {
        return static_cast<ImmediateType>(GetSrcType(source));
    }
    uint32_t GetSrcElementSize(uint32_t source) const { return ElementSize(GetSrcType(source)); }
    uint8_t GetSrcSwizzle(uint32_t source) const; // align16 and three-source forms
    bool GetSrcAbsolute(uint32_t source) const;
    bool GetSrcNegate(uint32_t source) const;
    bool IsSrcReplicated(uint32_t source) const; // three-source form: one component for all
    // Three-source form: all operands are 32-bit floats, as they are most of the time.
    bool HasOnlyFloats() const
    {
        const NativeLayout::ThreeSource& fields = layout_.threeSource;
        return IsThreeSource() &&
               (Get(fields.destinationType) | Get(fields.sourceType) | Get(fields.isHalf[1]) |
                Get(fields.isHalf[2])) == static_cast<uint32_t>(ThreeSourceType::F32);
    }
    // Codes as they stand, because one of them is no number of elements.
    VerticalStride GetSrcVertStride(uint32_t source) const
    {
        return static_cast<VerticalStride>(GetSource(NativeFields::kSourceVerticalStride, source));
    }
    uint32_t GetSrcWidth(uint32_t source) const;      // in elements
    uint32_t GetSrcHorzStride(uint32_t source) const; // in elements
    bool IsSrcIndirect(uint32_t source) const;
    uint32_t GetSrcAddressSubreg(uint32_t source) const
    {
        return Get(layout_.Source(source).indirect.address);
    }
    int32_t GetSrcIndirectOffset(uint32_t source) const
    {
        return IndirectOffset(layout_.Source(source).indirect);
    }
    uint32_t GetSrcRegCount(uint32_t source) const;

    // Sends
    // The descriptor, unless a register holds it until the send runs.
    std::optional<uint32_t> GetDescriptor() const;
    bool IsDescriptorInRegister() const;
    bool IsExtendedDescriptorInRegister() const;
    uint32_t GetExtendedDescriptor() const;
    uint32_t GetExtendedMessageLength() const;
    uint32_t GetMessageLength() const { return Get(NativeFields::kMessageLength); }
    uint32_t GetResponseLength() const { return Get(NativeFields::kResponseLength); }

private:
    enum class Form : uint8_t
    {
        TwoSource,
        ThreeSource,
        SplitSend,
    };

    uint32_t Get(NativeField field) const { return field.Read(*instruction_); }
    uint32_t GetSource(NativeField field, uint32_t source) const
    {
        return Get(NativeFields::OfSource(field, source));
    }
    static uint32_t ElementSize(NativeType type) { return std::max(GetDataTypeSize(type, 1), 1u); }
    int32_t IndirectOffset(const NativeLayout::Indirect& fields) const;

    // Every channel reads the same element.
    bool IsScalar(uint32_t source) const
    {
        return GetSrcVertStride(source) == VerticalStride::Elements0 && GetSrcHorzStride(source) == 0;
    }
    uint32_t RegistersOfChannels() const { return std::max(GetChannels() / 8, 1u); }
    uint32_t CountLaneRegisters(uint32_t source) const;
    uint32_t AdjustForType(uint32_t count, NativeType type, uint32_t firstByte, bool isAlign16) const;

    const NativeLayout& layout_;
    const NativeGeneration& generation_;
    bool hasHalfElements_; // three-source operands can be 16-bit floats and start at odd ones
    bool packsHalves_;     // 16-bit floats lie side by side in the align16 and three-source forms, too
    const SNativeInstruction* instruction_ = nullptr;
    Form form_ = Form::TwoSource;
};

// Null for a family without native code, or without memory.
RefPtr<CNativeDecoder> CreateNativeDecoder(const PLATFORM_STR& platform);

} // namespace OXA
