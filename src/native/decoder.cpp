/*
 * Translates the bit fields of one native instruction into register files, numbers, types, regions
 * and register counts. Decode stores a pointer to the instruction and picks one of three forms;
 * the getters then choose the field by that form and by the layout of the generation. Decode must
 * therefore run before any getter, and the instruction must stay in memory as long as it is asked
 * about. A patched field shows at once, but a changed opcode needs another Decode, since the form
 * is settled there. The register counts at the end build on the other getters.
 */
#include "native/decoder.h"

#include "device/products.h"
#include "native/opcode_table.h"

#include <iterator>

namespace OXA {

namespace {

constexpr uint32_t kRegisterBytes = 32;
// Two bits for each component, the first one lowest: 3, 2, 1, 0 from the top, so that each
// component selects itself.
constexpr uint8_t kIdentitySelectors = 0xE4;

// Codes 0, 1, 2 and 3 mean strides of 0, 1, 2 and 4 elements.
constexpr uint32_t DecodeHorizontalStride(uint32_t code) { return code ? 1u << (code - 1) : 0; }

// The field's code is the index, so the order is fixed by the encoding. Codes behind the table
// read as F32.
constexpr NativeType kThreeSourceTypes[] = {NativeType::F32, NativeType::S32, NativeType::U32,
                                            NativeType::F64, NativeType::F16};
constexpr NativeType DecodeThreeSourceType(uint32_t code)
{
    return code < std::size(kThreeSourceTypes) ? kThreeSourceTypes[code] : NativeType::F32;
}

// With sixteen channels, count is 2 for a plain operand: an accumulator then gives 2, a flag 4,
// and the classes not listed here 1.
constexpr uint32_t RegistersOfClass(uint32_t reg, uint32_t count)
{
    switch (ClassOf(reg)) {
    case ArchitectureRegister::Null:
        return 0;
    case ArchitectureRegister::Accumulator:
        return count;
    case ArchitectureRegister::Flag:
        return 2 * count;
    default:
        return 1;
    }
}

// Registers touched by elements that lie in rows of `width`, a stride apart.
constexpr uint32_t RegistersOfRegion(uint32_t firstByte, uint32_t elementSize, uint32_t channels,
                                     uint32_t width, uint32_t horizontalStride, uint32_t verticalStride)
{
    // Finds the last byte touched and rounds up to registers. Sixteen 16-bit channels in rows of 8
    // with strides 1 and 8 end at element 7 + 8 = 15: from byte 0 that is 32 bytes or one
    // register, from byte 2 it is 34 bytes or two. The width must not be 0, and there must be at
    // least one channel.
    const uint32_t inRow = std::min(width, channels);
    const uint32_t lastRow = (channels - 1) / width;
    const uint32_t lastElement = (inRow - 1) * horizontalStride + lastRow * verticalStride;
    const uint32_t bytes = (firstByte / elementSize + 1 + lastElement) * elementSize;
    return (bytes + kRegisterBytes - 1) / kRegisterBytes;
}

} // namespace

// Keeps references to the generation and its layout, so both must outlive the decoder. Half
// elements need a field in the layout as well as a platform that is no exception.
CNativeDecoder::CNativeDecoder(const NativeGeneration& generation, const PLATFORM_STR& platform)
    : layout_(*generation.layout), generation_(generation),
      hasHalfElements_(layout_.threeSource.subregisterWord.width != 0 &&
                       !LacksHalvesInThreeSources(platform)),
      packsHalves_(HasPackedHalves(platform))
{
}

RefPtr<CNativeDecoder> CreateNativeDecoder(const PLATFORM_STR& platform)
{
    const NativeGeneration* generation = FindNativeGeneration(platform.renderCore);
    return generation ? MakeRef<CNativeDecoder>(*generation, platform) : nullptr;
}

void CNativeDecoder::Decode(const SNativeInstruction& instruction)
{
    // Has to be set first, because Opcode() already reads through it.
    instruction_ = &instruction;
    const NativeOpcode opcode = Opcode();
    form_ = OXA::IsThreeSource(opcode) ? Form::ThreeSource
            : OXA::IsSplitSend(opcode) ? Form::SplitSend
                                       : Form::TwoSource;
}

bool CNativeDecoder::IsBranch() const
{
    const NativeOpcode opcode = Opcode();
    // An addition counts as a jump if it writes the instruction pointer. For other opcodes the
    // table decides.
    if (opcode == NativeOpcode::Add)
        return GetDstRegFile() == RegisterFile::Architecture &&
               ClassOf(GetDstRegNumber()) == ArchitectureRegister::InstructionPointer;
    return GetOpcodeInfo(Family(), opcode).Has(kFlowControl);
}

bool CNativeDecoder::GetAccWriteControl() const
{
    return !(generation_.HasExtendedDescriptors() && IsAnySend()) && Get(NativeFields::kAccumulatorWrite);
}

// The offset has 10 bits in two's complement, with the top bit in a field of its own. Shifting it
// to the top of the word and back extends the sign: 0x1F8 with the sign set is 0x3F8, which
// becomes -8.
int32_t CNativeDecoder::IndirectOffset(const NativeLayout::Indirect& fields) const
{
    constexpr uint32_t kOffsetBits = 10;
    uint32_t offset = Get(fields.offset) | Get(fields.sign) << (kOffsetBits - 1);
    if (IsAlign16())
        offset &= ~0xfu; // mask or swizzle
    constexpr uint32_t kUnused = 32 - kOffsetBits;
    return static_cast<int32_t>(offset << kUnused) >> kUnused;
}

// Destination

RegisterFile CNativeDecoder::GetDstRegFile() const
{
    if (IsThreeSource())
        return RegisterFile::General;
    return static_cast<RegisterFile>(
        Get(IsSplitSend() ? NativeFields::kSplitDestinationFile : layout_.destination.file));
}

uint32_t CNativeDecoder::GetDstRegNumber() const
{
    return Get(IsThreeSource() ? NativeFields::kThreeSourceRegister : NativeFields::kDestinationRegister);
}

uint32_t CNativeDecoder::GetDstSubRegNumber() const
{
    if (IsThreeSource()) {
        // The field counts 32-bit steps, so 3 means byte 12. For a 16-bit float, 5 means byte 18:
        // the upper bits give 16 and the lowest one adds 2.
        const uint32_t dword = Get(NativeFields::kThreeSourceSubregister);
        // The lowest bit then stands for the odd 16-bit element.
        if (hasHalfElements_ && GetDstType() == NativeType::F16)
            return (dword & ~1u) << 2 | (dword & 1) << 1;
        return dword << 2;
    }
    const uint32_t byte = Get(NativeFields::kDestinationSubregister);
    // In these forms an operand starts at byte 0 or 16 of its register, so the lower bits are
    // dropped.
    return IsAlign16() || IsSplitSend() ? byte & 0x10 : byte;
}

NativeType CNativeDecoder::GetDstType() const
{
    return IsThreeSource() ? DecodeThreeSourceType(Get(layout_.threeSource.destinationType))
                           : static_cast<NativeType>(Get(layout_.destination.type));
}

uint32_t CNativeDecoder::GetDstHorzStride() const
{
    // The stride field is read in the align1 two-source form alone; elsewhere the elements lie
    // side by side.
    return form_ != Form::TwoSource || IsAlign16()
               ? 1
               : DecodeHorizontalStride(Get(NativeFields::kDestinationStride));
}

uint32_t CNativeDecoder::GetDstWriteMask() const
{
    return Get(IsThreeSource() ? NativeFields::kThreeSourceMask : NativeFields::kDestinationMask);
}

bool CNativeDecoder::IsDstIndirect() const
{
    return form_ == Form::TwoSource && Get(NativeFields::kDestinationIndirect);
}

// Sources

RegisterFile CNativeDecoder::GetSrcRegFile(uint32_t source) const
{
    // These operands have no file field to ask. The test also keeps the layout's Source() to
    // indices 0 and 1.
    if (IsThreeSource() || source > 1 || (IsSplitSend() && source == 0))
        return RegisterFile::General;
    return static_cast<RegisterFile>(
        Get(IsSplitSend() ? NativeFields::kSplitSource1File : layout_.Source(source).file));
}

uint32_t CNativeDecoder::GetSrcRegNumber(uint32_t source) const
{
    if (IsThreeSource())
        return NativeFields::kGroupRegister.Read(*instruction_, source);
    if (IsSplitSend() && source == 1)
        return Get(NativeFields::kSplitSource1Register);
    return GetSource(NativeFields::kSourceRegister, source);
}

uint32_t CNativeDecoder::GetSrcSubRegNumber(uint32_t source) const
{
    // Dword 3 with the word bit set gives 12 + 2 = byte 14. Without half elements the word bit
    // counts as 0.
    if (IsThreeSource()) {
        const uint32_t word =
            hasHalfElements_ ? layout_.threeSource.subregisterWord.Read(*instruction_, source) : 0;
        return NativeFields::kGroupSubregister.Read(*instruction_, source) << 2 | word << 1;
    }
    if (IsSplitSend() && source == 1)
        return 0;
    const uint32_t byte = GetSource(NativeFields::kSourceSubregister, source);
    return IsAlign16() || IsSplitSend() ? byte & 0x10 : byte;
}

NativeType CNativeDecoder::GetSrcType(uint32_t source) const
{
    if (IsThreeSource()) {
        // One type field serves the sources together. If it names a 32-bit or 16-bit float, a
        // source's own bit can choose between the two; a source without such a bit keeps the
        // common type.
        const NativeType common = DecodeThreeSourceType(Get(layout_.threeSource.sourceType));
        if (!hasHalfElements_ || (common != NativeType::F32 && common != NativeType::F16))
            return common;
        const NativeField isHalf = layout_.threeSource.isHalf[std::min(source, 3u)];
        if (!isHalf.width)
            return common;
        return Get(isHalf) ? NativeType::F16 : NativeType::F32;
    }
    // For these payloads and descriptors the type is fixed, and no type field is read.
    if (IsSplitSend() || (source == 1 && generation_.HasExtendedDescriptors() && IsAnySend()))
        return NativeType::U32;
    return source < 2 ? static_cast<NativeType>(Get(layout_.Source(source).type)) : NativeType::F32;
}

uint8_t CNativeDecoder::GetSrcSwizzle(uint32_t source) const
{
    if (IsThreeSource())
        return static_cast<uint8_t>(NativeFields::kGroupSwizzle.Read(*instruction_, source));
    if (source > 1 || !IsAlign16())
        return kIdentitySelectors;
    // Two selectors come from each field: 0x4 and 0xE give 0xE4, the identity that other forms
    // report.
    return static_cast<uint8_t>(GetSource(NativeFields::kSourceSwizzleXY, source) |
                                GetSource(NativeFields::kSourceSwizzleZW, source) << 4);
}

bool CNativeDecoder::GetSrcAbsolute(uint32_t source) const
{
    return IsThreeSource() ? Get(layout_.threeSource.absolute[std::min(source, 3u)])
                           : GetSource(NativeFields::kSourceAbsolute, source);
}

bool CNativeDecoder::GetSrcNegate(uint32_t source) const
{
    return IsThreeSource() ? Get(layout_.threeSource.negate[std::min(source, 3u)])
                           : GetSource(NativeFields::kSourceNegate, source);
}

bool CNativeDecoder::IsSrcReplicated(uint32_t source) const
{
    return IsThreeSource() && NativeFields::kGroupReplicate.Read(*instruction_, source);
}

uint32_t CNativeDecoder::GetSrcWidth(uint32_t source) const
{
    // A power of two and thus never 0, which RegistersOfRegion relies on when it divides by the
    // width.
    return 1u << GetSource(NativeFields::kSourceWidth, source);
}

uint32_t CNativeDecoder::GetSrcHorzStride(uint32_t source) const
{
    return DecodeHorizontalStride(GetSource(NativeFields::kSourceHorizontalStride, source));
}

bool CNativeDecoder::IsSrcIndirect(uint32_t source) const
{
    // An immediate in place of the other source fills these fields, too.
    if (IsThreeSource() || GetSrcRegFile(source) != RegisterFile::General)
        return false;
    if (IsSplitSend() && source == 1)
        return Get(NativeFields::kSplitSource1Indirect);
    return GetSource(NativeFields::kSourceIndirect, source);
}

// Sends

bool CNativeDecoder::IsDescriptorInRegister() const
{
    // A plain send has its descriptor in source 1, so the file of that source answers the
    // question. The split form has a bit for it.
    return IsSplitSend() ? Get(NativeFields::kSplitDescriptorInRegister)
                         : OXA::IsSend(Opcode()) && GetSrcRegFile(1) != RegisterFile::Immediate;
}

bool CNativeDecoder::IsExtendedDescriptorInRegister() const
{
    return IsSplitSend() && Get(NativeFields::kSplitExtendedInRegister);
}

std::optional<uint32_t> CNativeDecoder::GetDescriptor() const
{
    // Empty has two meanings, no send at all or a descriptor in a register; IsAnySend tells them
    // apart.
    if (!IsAnySend() || IsDescriptorInRegister())
        return std::nullopt;
    return Get(NativeFields::kDescriptor);
}

// Returns the field even if a register holds the descriptor, so callers have to ask
// IsExtendedDescriptorInRegister first.
uint32_t CNativeDecoder::GetExtendedDescriptor() const
{
    if (IsSplitSend())
        return Get(NativeFields::kSplitExtendedDescriptor);
    if (!generation_.HasExtendedDescriptors() || !IsAnySend())
        return 0;
    uint32_t descriptor = 0, shift = 0;
    // The parts are joined from the lowest up, each above the widths of those before it: parts of
    // 4 and 2 bits would fill bits 0 to 3 and 4 to 5.
    for (const NativeField& part : NativeFields::kExtendedDescriptorParts) {
        descriptor |= Get(part) << shift;
        shift += part.width;
    }
    return descriptor;
}

uint32_t CNativeDecoder::GetExtendedMessageLength() const
{
    return generation_.HasExtendedDescriptors() && IsAnySend() ? Get(NativeFields::kSplitExtendedLength) : 0;
}

// Register counts

// The count is that of 32-bit elements side by side.
uint32_t CNativeDecoder::AdjustForType(uint32_t count, NativeType type, uint32_t firstByte,
                                       bool isAlign16) const
{
    // FamA counts 64-bit elements as two channels.
    if (count == 1 && GetChannels() == 8 && Is64Bit(type) && Family() != RenderCoreFamily::FamA)
        return 2;
    // Sixteen packed 16-bit floats take 32 bytes, which is one register if they start at its first
    // byte. From a later byte they reach into the second, and the count stays at 2.
    if (count == 2 && GetChannels() == 16 && type == NativeType::F16 && isAlign16 && packsHalves_ &&
        firstByte == 0)
        return 1;
    return count;
}

uint32_t CNativeDecoder::GetDstRegCount() const
{
    const uint32_t channels = GetChannels(), count = RegistersOfChannels();
    // For a send the message decides, whatever the destination's file or type says.
    if (IsAnySend())
        return GetResponseLength();
    if (GetDstRegFile() == RegisterFile::Architecture)
        return RegistersOfClass(GetDstRegNumber(), count);

    const NativeType type = GetDstType();
    const uint32_t firstByte = GetDstSubRegNumber();
    if (IsThreeSource() || IsAlign16())
        return AdjustForType(count, type, firstByte, true);
    if (!IsDstIndirect()) {
        const uint32_t size = ElementSize(type), stride = GetDstHorzStride();
        // A destination is treated as a single row. Sixteen 16-bit elements with a stride of 2 end
        // at element 30, so they cover 62 bytes or two registers.
        if (size < 4)
            return RegistersOfRegion(firstByte, size, channels, channels, stride, 0);
        // Eight 32-bit elements with a stride of 2 spread over 64 bytes, although their channels
        // alone would count as one register.
        if (size * stride * channels > kRegisterBytes)
            return std::max(count, 2u);
    }
    return AdjustForType(count, type, firstByte, false);
}

// Of the align16 and three-source forms, where each channel has its own 32 bits.
uint32_t CNativeDecoder::CountLaneRegisters(uint32_t source) const
{
    const uint32_t count = RegistersOfChannels();
    if (count > 1 && !packsHalves_)
        return count; // of any type
    const NativeType type = GetSrcType(source);
    // A replicated component is read by all channels, so its place in the register does not
    // stretch the operand. For types other than F16 the start has no influence on the count.
    const bool startsLater = type == NativeType::F16 && !IsSrcReplicated(source);
    return AdjustForType(count, type, startsLater ? GetSrcSubRegNumber(source) : 0, true);
}

// The order of the cases matters: payload lengths, immediates and plane equations are settled
// before the region fields are used, which do not describe these operands.
uint32_t CNativeDecoder::GetSrcRegCount(uint32_t source) const
{
    if (IsThreeSource())
        return CountLaneRegisters(source);
    if (source == 0 && IsAnySend())
        return GetMessageLength();
    if (source == 1 && IsSplitSend())
        return GetExtendedMessageLength();
    const RegisterFile file = GetSrcRegFile(source);
    if (file == RegisterFile::Immediate)
        return 0;
    // A plane equation has its coefficients in one register and a pair of coordinates for each pixel.
    if (Opcode() == NativeOpcode::Plane)
        return source == 0 ? 1 : 2 * RegistersOfChannels();

    const uint32_t channels = GetChannels();
    const uint32_t stride = GetSrcHorzStride(source);
    uint32_t count = RegistersOfChannels();
    if (!IsAlign16()) {
        // A scalar reads one element whatever the number of channels. With a stride of 2, eight
        // channels span 16 elements and need at least two registers.
        if (IsScalar(source))
            count = 1;
        else if (stride > 1 && stride * channels > 8)
            count = std::max(count, 2u);
    }
    if (file == RegisterFile::Architecture)
        return RegistersOfClass(GetSrcRegNumber(source), count);
    if (IsAlign16())
        return CountLaneRegisters(source);

    const NativeType type = GetSrcType(source);
    const uint32_t size = ElementSize(type), firstByte = GetSrcSubRegNumber(source);
    // Must come before the region is computed: an indirect source may have AddressPerRow as its
    // vertical stride, which ElementsOf cannot turn into a number.
    if (IsSrcIndirect(source))
        return count;
    if (size < 4)
        return RegistersOfRegion(firstByte, size, channels, GetSrcWidth(source), stride,
                                 ElementsOf(GetSrcVertStride(source)));
    // A scalar must not pass through AdjustForType, which would count a single 64-bit element read
    // by eight channels as two registers.
    return IsScalar(source) ? 1 : AdjustForType(count, type, firstByte, false);
}

} // namespace OXA
