#include "native/encoder.h"

namespace OXA {

namespace {

RefPtr<CNativeEncoder> CreateEncoder(const PLATFORM_STR& platform, AccessMode mode)
{
    const NativeGeneration* generation = FindNativeGeneration(platform.renderCore);
    return generation ? MakeRef<CNativeEncoder>(*generation, mode) : nullptr;
}

} // namespace

RefPtr<CNativeEncoder> CreateAlign1Encoder(const PLATFORM_STR& platform)
{
    return CreateEncoder(platform, AccessMode::Align1);
}

RefPtr<CNativeEncoder> CreateAlign16Encoder(const PLATFORM_STR& platform)
{
    return CreateEncoder(platform, AccessMode::Align16);
}

void CNativeEncoder::SetImmediateSource(uint32_t source, uint32_t value, NativeType type, PackedFormat format,
                                        bool toUnsigned)
{
    const auto twice = [](uint32_t half) { return (half & 0xffff) * 0x10001; };
    const NativeType narrow = NarrowDataType(format, type, toUnsigned).type;
    switch (narrow) {
    case NativeType::U16:
    case NativeType::S16:
        SetSourceImmediate(source, twice(value), static_cast<ImmediateType>(narrow));
        break;
    // There are no 8-bit immediates: their type codes mean packed vectors. The 16-bit types hold
    // the same values.
    case NativeType::U8:
        SetSourceImmediate(source, twice(value & 0xff), ImmediateType::U16);
        break;
    case NativeType::S8:
        SetSourceImmediate(source, twice(static_cast<uint32_t>(static_cast<int8_t>(value))),
                           ImmediateType::S16);
        break;
    case NativeType::F16:
        SetSourceImmediate(source, twice(FloatBitsToHalf(value)), ImmediateType::F16);
        break;
    default:
        SetSourceImmediate(source, value, static_cast<ImmediateType>(narrow));
        break;
    }
}

void CNativeEncoder::SetExtendedDescriptor(uint16_t descriptor)
{
    if (!generation_.HasExtendedDescriptors())
        return;
    uint32_t rest = descriptor;
    for (const NativeField& part : NativeFields::kExtendedDescriptorParts) {
        Put(part, rest);
        rest >>= part.width;
    }
}

// Three bits hold the offset in dwords. Where 16-bit destinations exist, the lowest of them also
// stands for the odd 16-bit element; the destination's type tells which is meant.
void CNativeEncoder::SetDestinationSubreg3Src(uint32_t byteOffset)
{
    const uint32_t oddHalf = layout_.threeSource.subregisterWord.width ? (byteOffset >> 1) & 1 : 0;
    Put(NativeFields::kThreeSourceSubregister, (byteOffset >> 2) | oddHalf);
}

void CNativeEncoder::BuildMovNoMask(uint32_t destination, uint32_t source, uint32_t channels,
                                    const SourceRegion& region)
{
    ResetToNop();
    SetOpcode(NativeOpcode::Move);
    SetExecSize(channels);
    SetDestination(RegisterFile::General, destination, 0, NativeType::U32);
    SetSourceOperand(0, RegisterFile::General, source, 0, NativeType::U32);
    SetMaskControl(MaskControl::AllChannels);
    SetSrcRegion(0, region);
}

void CNativeEncoder::StartRelativeJump()
{
    constexpr auto kInstructionPointer = static_cast<uint32_t>(ArchitectureRegister::InstructionPointer);
    ResetToNop();
    SetOpcode(NativeOpcode::Add);
    SetExecSize(1);
    SetMaskControl(MaskControl::AllChannels);
    SetDestinationArf(kInstructionPointer, 0);
    SetSource0Arf(kInstructionPointer, 0);
}

} // namespace OXA
