// An operand of a native instruction before its place in the instruction is known.
#pragma once

#include "native/encoder.h"

namespace OXA {

struct NativeOperand
{
    static constexpr uint8_t kOwnType = 0xFF; // the instruction's
    static constexpr uint8_t kAllInOrder = 0xE4;
    static constexpr uint8_t kAllWritten = 0xF;

    RegisterFile file = RegisterFile::General;
    uint32_t reg = 0; // the value of an immediate
    uint8_t element = 0;
    uint8_t type = kOwnType; // NativeType, or with hasImmediateType an ImmediateType
    bool hasImmediateType = false;

    // Every channel owns 32 bits of the register, and a narrower element lies in their low part
    // unless the format packs it tighter. Otherwise elements lie side by side.
    bool hasLanes = false;
    PackedFormat format;
    bool elementScaled = false; // the element counts narrow elements already
    bool readUnsigned = false;
    uint8_t firstChannel = 0; // of a part of a wider instruction

    // As a source
    bool negate = false;
    bool absolute = false;
    bool isScalar = false; // one element for all channels
    bool hasRegion = false;
    SourceRegion region = kScalarRegion;
    uint8_t swizzle = kAllInOrder; // align16: two bits for each of x, y, z, w

    // As a destination
    uint8_t writeMask = kAllWritten; // align16
    bool saturate = false;
    bool isResult = false; // of the IR instruction: written under its predicate

    // Register-indirect: the register is the address element, the offset counts bytes.
    bool isIndirect = false;
    bool hasAddressPerChannel = false; // from that element on; source 0 only
    int16_t offset = 0;

    constexpr NativeOperand operator-() const
    {
        NativeOperand operand = *this;
        operand.negate = !negate;
        return operand;
    }
    // Changes its sign as the other operand does.
    constexpr NativeOperand WithSignOf(const NativeOperand& other) const
    {
        NativeOperand operand = *this;
        operand.negate = other.negate;
        operand.absolute = other.absolute;
        return operand;
    }
    constexpr NativeOperand As(NativeType newType) const
    {
        NativeOperand operand = *this;
        operand.type = static_cast<uint8_t>(newType);
        return operand;
    }
    // For immediates whose type no register has; a register keeps its type.
    constexpr NativeOperand As(ImmediateType newType) const
    {
        NativeOperand operand = *this;
        if (file == RegisterFile::Immediate) {
            operand.type = static_cast<uint8_t>(newType);
            operand.hasImmediateType = true;
        }
        return operand;
    }
    constexpr NativeOperand Rows(uint32_t verticalStride, uint32_t width, uint32_t horizontalStride) const
    {
        NativeOperand operand = *this;
        operand.hasRegion = true;
        operand.isScalar = false;
        operand.region = {verticalStride, width, horizontalStride};
        return operand;
    }
    // One element, counted from this operand's first, for all channels.
    constexpr NativeOperand Element(uint32_t index) const
    {
        NativeOperand operand = At(index);
        operand.isScalar = true;
        return operand;
    }
    constexpr NativeOperand At(uint32_t elementsFurther) const
    {
        NativeOperand operand = *this;
        operand.element = static_cast<uint8_t>(element + elementsFurther);
        return operand;
    }
    constexpr NativeOperand Next(uint32_t registersFurther = 1) const
    {
        NativeOperand operand = *this;
        operand.reg += registersFurther;
        return operand;
    }
    constexpr NativeOperand Masked(uint8_t components) const
    {
        NativeOperand operand = *this;
        operand.writeMask = components;
        return operand;
    }
    // The place alone: no modifiers, swizzle or write mask, no saturation, not under the IR
    // instruction's predicate.
    constexpr NativeOperand Plain() const
    {
        NativeOperand operand = *this;
        operand.negate = operand.absolute = operand.saturate = operand.isResult = false;
        operand.swizzle = kAllInOrder;
        operand.writeMask = kAllWritten;
        return operand;
    }
    constexpr NativeOperand In(PackedFormat newFormat) const
    {
        NativeOperand operand = *this;
        operand.format = newFormat;
        return operand;
    }
    // Every channel reads its own element, in vec4 form too.
    constexpr bool HasPlainOrder() const { return !isScalar && !hasRegion && swizzle == kAllInOrder; }
    // A narrow element in each channel's own 32 bits.
    constexpr NativeOperand InLanes() const
    {
        NativeOperand operand = *this;
        operand.hasLanes = true;
        return operand;
    }
};

constexpr NativeOperand GeneralRegister(uint32_t reg, uint32_t element = 0)
{
    NativeOperand operand;
    operand.reg = reg;
    operand.element = static_cast<uint8_t>(element);
    return operand;
}
constexpr NativeOperand Immediate(uint32_t value)
{
    NativeOperand operand;
    operand.file = RegisterFile::Immediate;
    operand.reg = value;
    return operand;
}
// The address of a 32-bit element of a general register.
constexpr uint32_t ByteAddress(const NativeOperand& operand)
{
    return 32 * operand.reg + 4 * operand.element;
}
// The register at the byte address that an element of the address register holds, and an offset.
constexpr NativeOperand Indirect(uint32_t addressElement, int32_t offset = 0)
{
    NativeOperand operand;
    operand.isIndirect = true;
    operand.reg = addressElement;
    operand.offset = static_cast<int16_t>(offset);
    return operand;
}

// The same with an address for each channel, in consecutive elements.
constexpr NativeOperand IndirectPerChannel(uint32_t addressElement)
{
    NativeOperand operand = Indirect(addressElement);
    operand.hasAddressPerChannel = true;
    return operand;
}

} // namespace OXA
