// Builds native instructions, one at a time and in place.
#pragma once

#include "native/instruction_format.h"
#include "native/packing.h"
#include "support/ref_ptr.h"

#include <bit>
#include <iterator>

namespace OXA {

// As std::has_single_bit, which calls a routine that counts bits.
constexpr bool IsPowerOfTwo(uint32_t number) { return number != 0 && (number & (number - 1)) == 0; }

constexpr ExecutionSize ExecSizeToLog2(uint32_t channels)
{
    return IsPowerOfTwo(channels) && channels <= 32 ? static_cast<ExecutionSize>(std::countr_zero(channels))
                                                    : ExecutionSize::Channels1;
}

// The codes of a region's element counts: vertical stride, width, horizontal stride.
constexpr uint32_t EncodeElementCount(uint32_t count)
{
    return IsPowerOfTwo(count) && count <= 256 ? std::bit_width(count) : 0;
}
constexpr uint32_t EncodeRegionWidth(uint32_t width)
{
    return IsPowerOfTwo(width) && width <= 16 ? std::countr_zero(width) : 0;
}
constexpr uint32_t EncodeHorizontalStride(uint32_t stride)
{
    return stride <= 4 ? EncodeElementCount(stride) : 0;
}

// True when the four selectors are equal.
constexpr bool IsReplicatedSwizzle(uint8_t swizzle) { return swizzle == (swizzle & 3) * 0x55; }

// A source region <vertical stride; width, horizontal stride> in elements.
struct SourceRegion
{
    uint32_t verticalStride;
    uint32_t width;
    uint32_t horizontalStride;
};
inline constexpr SourceRegion kScalarRegion{0, 1, 0};

// One encoder makes instructions of one access mode; the compile has one of each. Every instruction
// starts with a reset. Then come opcode and execution size, because quarter control and regions
// follow them, then the rest in any order. Values are cut to the width of their field.
class CNativeEncoder : public RefCounted
{
public:
    CNativeEncoder(const NativeGeneration& generation, AccessMode mode)
        : layout_(*generation.layout), generation_(generation), mode_(mode)
    {
        ResetToNop();
    }

    SNativeInstruction& Instruction() { return instruction_; }
    const SNativeInstruction& Instruction() const { return instruction_; }

    // Starting an instruction
    void ResetToNop() { instruction_ = layout_.nop[static_cast<size_t>(mode_)]; }
    void ResetToSend() { instruction_ = layout_.send[static_cast<size_t>(mode_)]; }
    void ResetToNop3Src() { instruction_ = kThreeSourceNop; }

    // Control fields
    void SetOpcode(NativeOpcode opcode)
    {
        Put(NativeFields::kOpcode, opcode);
        ApplyOpcodeDefaults(opcode);
    }
    void ApplyOpcodeDefaults(NativeOpcode opcode)
    {
        if (layout_.jumpsAreImmediates && HasJumpTarget(opcode))
            SetSrcRegFile(0, RegisterFile::Immediate);
    }
    NativeOpcode Opcode() const { return static_cast<NativeOpcode>(Get(NativeFields::kOpcode)); }

    void SetExecSize(ExecutionSize size) { Put(NativeFields::kExecutionSize, size); }
    void SetExecSize(uint32_t channels) { SetExecSize(ExecSizeToLog2(channels)); }
    // Which eight of the dispatch's channels come first. In the align1 form only sizes that fit a
    // quarter keep it.
    void SetQuarterControl(uint32_t quarter)
    {
        constexpr uint32_t kSizesWithQuarter = 0b11101;
        if (mode_ == AccessMode::Align1 &&
            (quarter > 3 || !(kSizesWithQuarter >> Get(NativeFields::kExecutionSize) & 1)))
            quarter = 0;
        Put(NativeFields::kQuarterControl, quarter);
    }
    void SetNibControl(bool upperHalf) { Put(layout_.nibbleControl, upperHalf); }
    void SetMaskControl(MaskControl control) { Put(layout_.maskControl, control); }
    void SetThreadControl(ThreadControl control) { Put(NativeFields::kThreadControl, control); }
    // FamA and FamB leave the marking to the pass over the finished code.
    void SetDependencyControl(DependencyControl control)
    {
        if (layout_.emittersMarkDependencies)
            Put(layout_.dependencyControl, control);
    }
    void SetBranchControl(bool set) { Put(layout_.branchControl, set); }
    void SetAccWriteControl(bool write) { Put(NativeFields::kAccumulatorWrite, write); }
    void SetSaturate(bool saturate) { Put(NativeFields::kSaturate, saturate); }
    void SetMarker(bool marked) { Put(NativeFields::kMarker, marked); }

    void SetPredicateControl(PredicateControl control) { Put(NativeFields::kPredicateControl, control); }
    void SetPredicateInverse(bool inverse) { Put(NativeFields::kPredicateInverse, inverse); }
    void SetFlagRegister(uint32_t flag) { Put(layout_.flagRegister, flag); } // register * 2 + sub-register

    // One field with three meanings, depending on the opcode.
    void SetCondModifier(ConditionModifier condition) { Put(NativeFields::kFunction, condition); }
    void SetMathFunction(MathFunction function) { Put(NativeFields::kFunction, function); }
    void SetMessageTarget(MessageTarget target) { Put(NativeFields::kFunction, target); }
    MessageTarget TargetOf(DataPortKind port) const
    {
        const auto index = static_cast<size_t>(port);
        return index < std::size(generation_.dataPorts) ? generation_.dataPorts[index] : MessageTarget::None;
    }

    void SetUpdateTargetField(uint32_t distance) { Put(layout_.updateTarget, distance); }

    // Destination
    void SetDstRegFile(RegisterFile file) { Put(layout_.destination.file, file); }
    void SetDstRegType(NativeType type) { Put(layout_.destination.type, type); }
    void SetDstHorzStride(uint32_t elements)
    {
        Put(NativeFields::kDestinationStride, EncodeHorizontalStride(elements));
    }
    void SetDstWriteMask(uint32_t components) { Put(NativeFields::kDestinationMask, components); } // align16
    void SetDestination(RegisterFile file, uint32_t reg, uint32_t element, NativeType type)
    {
        SetDstRegFile(file);
        SetDstRegType(type);
        PlaceDestination(reg, GetDataTypeSize(type, element));
    }
    void SetDestinationArf(uint32_t reg, uint32_t subregisterBytes)
    {
        SetDstRegFile(RegisterFile::Architecture);
        SetDstRegType(NativeType::U32);
        PlaceDestination(reg, subregisterBytes);
    }
    void SetDestinationIndirect(RegisterFile file, uint32_t addressElement, int32_t offset, NativeType type)
    {
        SetDstRegFile(file);
        SetDstRegType(type);
        PlaceIndirect(layout_.destination.indirect, addressElement, offset);
        Put(NativeFields::kDestinationIndirect, 1);
        if (mode_ == AccessMode::Align1)
            Put(NativeFields::kDestinationStride, HorizontalStride::Elements1);
    }

    // Sources 0 and 1; others are ignored
    void SetSrcRegFile(uint32_t source, RegisterFile file) { Put(layout_.Source(source).file, file); }
    void SetSrcRegType(uint32_t source, NativeType type)
    {
        PutSourceType(source, static_cast<uint32_t>(type));
    }
    void SetSrcRegType(uint32_t source, ImmediateType type)
    {
        PutSourceType(source, static_cast<uint32_t>(type));
    }
    void SetSrcAbsolute(uint32_t source, bool absolute)
    {
        PutSource(NativeFields::kSourceAbsolute, source, absolute);
    }
    void SetSrcNegate(uint32_t source, bool negate)
    {
        PutSource(NativeFields::kSourceNegate, source, negate);
    }

    // Direct register with the region that the execution size implies. Modifiers stay.
    void SetSourceOperand(uint32_t source, RegisterFile file, uint32_t reg, uint32_t element, NativeType type)
    {
        SetSrcRegFile(source, file);
        SetSrcRegType(source, type);
        PutSource(NativeFields::kSourceRegion, source, RegionOfSize());
        PlaceSource(source, reg, GetDataTypeSize(type, element));
    }
    void SetSource0Arf(uint32_t reg, uint32_t subregisterBytes)
    {
        SetSourceOperand(0, RegisterFile::Architecture, reg, 0, NativeType::U32);
        PlaceSource(0, reg, subregisterBytes);
    }
    // Align16: the register's upper half when the element lies there; swizzle and modifiers stay.
    void SetSourceOperandVec4(uint32_t source, RegisterFile file, uint32_t reg, uint32_t element,
                              NativeType type)
    {
        SetSrcRegFile(source, file);
        SetSrcRegType(source, type);
        PutSource(NativeFields::kSourceVerticalStride, source, VerticalStride::Elements4);
        PutSource(NativeFields::kSourceSubregister.Above(4), source, GetDataTypeSize(type, element) >> 4);
        PutSource(NativeFields::kSourceRegister, source, reg);
        PutSource(NativeFields::kSourceIndirect, source, 0);
    }
    void SetSourceIndirect(uint32_t source, RegisterFile file, uint32_t addressElement, int32_t offset,
                           NativeType type)
    {
        if (mode_ == AccessMode::Align1)
            PutSource(NativeFields::kSourceRegion, source, RegionOfSize());
        else
            PutSource(NativeFields::kSourceVerticalStride, source, VerticalStride::Elements8);
        SetSrcRegFile(source, file);
        SetSrcRegType(source, type);
        PlaceIndirect(layout_.Source(source).indirect, addressElement, offset);
        PutSource(NativeFields::kSourceIndirect, source, 1);
    }

    void SetSrcRegion(uint32_t source, SourceRegion region)
    {
        SetSrcVertStride(source, region.verticalStride);
        PutSource(NativeFields::kSourceWidth, source, EncodeRegionWidth(region.width));
        PutSource(NativeFields::kSourceHorizontalStride, source,
                  EncodeHorizontalStride(region.horizontalStride));
    }
    void SetSrcVertStride(uint32_t source, uint32_t elements)
    {
        PutSource(NativeFields::kSourceVerticalStride, source, EncodeElementCount(elements));
    }
    // An indirect source with one address for each row of channels.
    void SetSrc0RegionVxH(uint32_t width, uint32_t horizontalStride)
    {
        SetSrcRegion(0, {0, width, horizontalStride});
        PutSource(NativeFields::kSourceVerticalStride, 0, VerticalStride::AddressPerRow);
    }
    void SetSrcSwizzle(uint32_t source, uint8_t swizzle) // align16; two bits for each of x, y, z, w
    {
        PutSource(NativeFields::kSourceSwizzleXY, source, swizzle);
        PutSource(NativeFields::kSourceSwizzleZW, source, swizzle >> 4);
    }

    // Immediates: whichever source they are, they fill word 3
    void SetSourceImmediate(uint32_t source, uint32_t value, ImmediateType type)
    {
        Put(NativeFields::kImmediate, value);
        SetSrcRegFile(source, RegisterFile::Immediate);
        SetSrcRegType(source, type);
    }
    void SetSourceImmediate64(uint32_t source, uint64_t value, ImmediateType type)
    {
        Put(NativeFields::kImmediateLow, static_cast<uint32_t>(value));
        SetSourceImmediate(source, static_cast<uint32_t>(value >> 32), type);
    }
    // A 32-bit value in the form that the operand's format asks for.
    void SetImmediateSource(uint32_t source, uint32_t value, NativeType type, PackedFormat format = {},
                            bool toUnsigned = false);

    // Sends
    // FamD; nothing on the others. Comes after source 0, whose region lies in the same bits.
    void SetExtendedDescriptor(uint16_t descriptor);

    // Three-source form
    void SetDestination3Src(uint32_t reg, uint32_t element, NativeType type)
    {
        SetDestinationType3Src(type);
        Put(NativeFields::kThreeSourceRegister, reg);
        SetDestinationSubreg3Src(GetDataTypeSize(type, element));
    }
    void SetDestinationType3Src(NativeType type)
    {
        Put(layout_.threeSource.destinationType, TypeCode3Src(type));
    }
    void SetDestinationSubreg3Src(uint32_t byteOffset);
    void SetWriteMask3Src(uint32_t components) { Put(NativeFields::kThreeSourceMask, components); }
    // Of 32-bit floats, which a new instruction takes and returns. The place counts the dwords of all
    // registers.
    void SetFloatDestination3Src(uint32_t dword) { Put(NativeFields::kThreeSourceDword, dword); }
    void SetFloatSource3Src(uint32_t source, uint32_t dword)
    {
        NativeFields::kGroupDword.Write(instruction_, source, dword);
    }

    void SetSource3Src(uint32_t source, uint32_t reg, uint32_t element, NativeType type)
    {
        const uint32_t byteOffset = GetDataTypeSize(type, element);
        // The odd 16-bit element, where there are any, has the next bit.
        ThreeSourceField place = NativeFields::kGroupDword;
        const uint32_t dword = (reg << 3 | ((byteOffset >> 2) & 7)) & place.Mask();
        const uint32_t oddHalf = (byteOffset >> 1 & 1) << place.width;
        place.width += layout_.threeSource.subregisterWord.width;
        place.Write(instruction_, source, dword | oddHalf);
        SetSourceType3Src(source, type);
    }
    // All sources share one type, but for a mark that makes sources 1 and 2 16-bit floats.
    void SetSourceType3Src(uint32_t source, NativeType type)
    {
        const NativeField isHalf = layout_.threeSource.isHalf[source < 3 ? source : 3];
        if (isHalf.width)
            Put(isHalf, type == NativeType::F16);
        else
            Put(layout_.threeSource.sourceType, TypeCode3Src(type));
    }
    void SetSwizzle3Src(uint32_t source, uint8_t swizzle)
    {
        NativeFields::kGroupSwizzle.Write(instruction_, source, swizzle);
    }
    void SetSourceReplicate3Src(uint32_t source, bool replicate)
    {
        NativeFields::kGroupReplicate.Write(instruction_, source, replicate);
    }
    void SetSourceAbs3Src(uint32_t source, bool absolute)
    {
        Put(layout_.threeSource.absolute[source < 3 ? source : 3], absolute);
    }
    void SetSourceNegate3Src(uint32_t source, bool negate)
    {
        Put(layout_.threeSource.negate[source < 3 ? source : 3], negate);
    }
    void SetFlagRegister3Src(uint32_t flag) { Put(layout_.threeSource.flagRegister, flag); }

    // Whole instructions
    // A move from the first dwords of a general register to those of another, whatever channels run.
    void BuildMovNoMask(uint32_t destination, uint32_t source, uint32_t channels, const SourceRegion& region);
    // An addition to the instruction pointer, for all channels: source 1 is the distance in bytes.
    void StartRelativeJump();

private:
    static constexpr SNativeInstruction kThreeSourceNop{{0x0000017e, 0x001e0000, 0x390001c8, 0x00072000}};

    template <class Value>
    void Put(NativeField field, Value value)
    {
        field.Write(instruction_, static_cast<uint32_t>(value));
    }
    template <class Value>
    void PutSource(NativeField field, uint32_t source, Value value)
    {
        Put(NativeFields::OfSource(field, source), value);
    }
    uint32_t Get(NativeField field) const { return field.Read(instruction_); }

    void PutSourceType(uint32_t source, uint32_t type)
    {
        // FamD keeps a part of the extended descriptor there.
        if (source == 1 && generation_.HasExtendedDescriptors() && IsSend(Opcode()))
            return;
        Put(layout_.Source(source).type, type);
    }

    void PlaceDestination(uint32_t reg, uint32_t byteOffset)
    {
        Put(NativeFields::kDestinationRegister, reg);
        Put(NativeFields::kDestinationIndirect, 0);
        if (mode_ == AccessMode::Align16) {
            Put(NativeFields::kDestinationSubregister.Above(4), byteOffset >> 4);
        } else {
            Put(NativeFields::kDestinationSubregister, byteOffset);
            Put(NativeFields::kDestinationStride, HorizontalStride::Elements1);
        }
    }
    void PlaceSource(uint32_t source, uint32_t reg, uint32_t byteOffset)
    {
        PutSource(NativeFields::kSourceSubregister, source, byteOffset);
        PutSource(NativeFields::kSourceRegister, source, reg);
        PutSource(NativeFields::kSourceIndirect, source, 0);
    }
    void PlaceIndirect(const NativeLayout::Indirect& fields, uint32_t addressElement, int32_t offset)
    {
        const auto bits = static_cast<uint32_t>(offset);
        if (mode_ == AccessMode::Align16 && fields.offset.width)
            Put(fields.offset.Above(4), bits >> 4);
        else
            Put(fields.offset, bits);
        Put(fields.sign, bits >> 9);
        Put(fields.address, addressElement);
    }

    // Rows of up to eight elements that lie side by side; one channel reads one element.
    uint32_t RegionOfSize() const
    {
        constexpr uint16_t kPackedRegions[] = {0, 0x45, 0x69, 0x8d, 0x8d, 0x8d, 0, 0};
        return kPackedRegions[Get(NativeFields::kExecutionSize)];
    }

    static constexpr ThreeSourceType TypeCode3Src(NativeType type)
    {
        switch (type) {
        case NativeType::S32:
            return ThreeSourceType::S32;
        case NativeType::U32:
            return ThreeSourceType::U32;
        case NativeType::F64:
            return ThreeSourceType::F64;
        case NativeType::F16: // too wide for FamA's and FamB's field, which then says F32
            return ThreeSourceType::F16;
        default:
            return ThreeSourceType::F32;
        }
    }

    const NativeLayout& layout_;
    const NativeGeneration& generation_;
    AccessMode mode_;
    SNativeInstruction instruction_;
};

// Null for a family without native code, or without memory.
RefPtr<CNativeEncoder> CreateAlign1Encoder(const PLATFORM_STR& platform);
RefPtr<CNativeEncoder> CreateAlign16Encoder(const PLATFORM_STR& platform);

} // namespace OXA
