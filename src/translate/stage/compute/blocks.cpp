// Blocks of memory that all lanes access together. Each has as many elements as lanes for every value; rows
// of a texture lie one below the other, and runs of a buffer one behind the other. The address is that of
// lane 0.
#include "il/opcode_table.h"
#include "ir/classes/message/block_transfer.h"
#include "ir/program/scalar_contexts.h"
#include "translate/scalar/memory_access.h"
#include "translate/stage/compute/operations.h"
#include "translate/stage/compute/pointers.h"
#include "translate/stage/compute/translator.h"

#include <array>
#include <bit>
#include <optional>

namespace OXA {
namespace {

using enum IROpcode;

// Values up to the last one that the program names. Those behind the fourth have an operand of their own.
uint32_t CountValues(ScalarOperation& op, uint32_t mask, uint32_t furtherMask)
{
    const uint32_t count =
        furtherMask != 0 ? kChannelCount + std::bit_width(furtherMask) : std::bit_width(mask);
    if (count == 0 || op.il.GetHeader().hasPredicate)
        op.Refuse();
    return count;
}

uint32_t CountRead(ScalarOperation& op)
{
    const bool isWide = GetOpcodeNumDestinations(op.il.GetHeader()) == 2;
    return CountValues(op, op.il.GetDestinationRegister(0).writeMask,
                       isWide && op.IsWanted(1) ? op.il.GetDestinationRegister(1).writeMask : 0);
}

uint32_t CountWritten(ScalarOperation& op)
{
    const uint32_t mask = op.il.GetDestinationRegister(0).writeMask;
    return op.SourceCount() == 3 ? CountValues(op, kAllComponents, mask) : CountValues(op, mask, 0);
}

uint32_t ResultOf(ScalarOperation& op, uint32_t value, uint32_t half = 0)
{
    return op.RegisterOf(op.ResultTemporary(value / kChannelCount), value % kChannelCount, half);
}

void StoreValues(ScalarOperation& op, uint32_t count)
{
    for (uint32_t i = 0; i < (count + kChannelCount - 1) / kChannelCount; ++i)
        if (op.IsWanted(i))
            op.Store(i);
}

class BlockData
{
public:
    BlockData(ScalarOperation& op, uint32_t count) : op_(op)
    {
        values_[0] = ReadMemorySource(op, 1, kAllComponents);
        if (count > kChannelCount)
            values_[1] = ReadMemorySource(op, 2, kAllComponents);
    }
    uint32_t Register(uint32_t value, uint32_t half) const
    {
        const IRValue& from = values_[value / kChannelCount];
        return op_.RegisterOf(from.reg, SwizzleComponent(from.swizzle, value % kChannelCount), half);
    }

private:
    ScalarOperation& op_;
    IRValue values_[2] = {0, 0};
};

// --- Buffers

struct BufferBlock
{
    PointedPlace place;
    uint32_t address; // its register

    BufferBlock(ScalarOperation& op, ILRegister memory, bool isRead)
        : place(FindPlace(op, memory, ReadMemorySource(op, 0, SShaderWriteMask::XY), isRead))
    {
        if (op.HalfCount() != 1) // whose registers don't lie side by side
            op.Refuse();
        if (memory != ILRegister::UAV && memory != ILRegister::Resource &&
            memory != ILRegister::ConstantBuffer)
            op.Refuse();
        address = op.RegisterOf(place.address.reg, SwizzleComponent(place.address.swizzle, 0), 0);
        if (place.isWide)
            op.WithComponents(SShaderWriteMask::XY,
                              [&] { address = op.context.WideRegisterOf(op.Join(place.address).reg, 0, 0); });
    }
    void AddPlace(ScalarOperation& op, CIRStep& step) const
    {
        const uint32_t entry =
            op.RegisterOf(place.address.reg, SwizzleComponent(place.address.swizzle, 1), 0);
        step.Src(place.binding ? IRValue::Immediate(*place.binding) : IRValue(entry).Element(0))
            .Src(place.header);
    }
};

// --- Textures

// A plain texture's place in the binding table.
uint32_t FindTexture(ScalarOperation& op, ILRegister memory, uint32_t number)
{
    const SHADER_RESOURCE_TYPE shape = op.stage.GetResourceType(memory, number);
    const bool isPlain =
        shape == SHADER_RESOURCE_TYPE::Texture2D || shape == SHADER_RESOURCE_TYPE::Texture2DAlternate;
    std::optional<uint32_t> binding;
    if (isPlain && (memory == ILRegister::Resource || memory == ILRegister::UAV))
        binding = static_cast<const CComputeShaderTranslator&>(op.stage).FindBinding(memory, number);
    if (!binding)
        op.Refuse();
    return binding.value_or(0);
}

// The hardware has rows of up to 32 bytes, which are eight lanes. Calls the body for those of each message,
// with the registers of their place.
class TextureRows
{
public:
    TextureRows(ScalarOperation& op, ILRegister memory, uint32_t number, uint32_t rows)
        : op_(op), place_(ReadMemorySource(op, 0, SShaderWriteMask::XY)), rows_(static_cast<uint16_t>(rows)),
          isResource_(memory == ILRegister::Resource), binding_(FindTexture(op, memory, number))
    {
    }

    template <class Body>
    void ForEachMessage(Body body)
    {
        const uint32_t eighths = op_.setup.simdMode / 8;
        for (uint32_t half = 0; half < op_.HalfCount(); ++half)
            for (uint32_t eighth = 0; eighth < eighths; ++eighth) {
                x_ = op_.context.translated.Take(op_.context.registersPerValue);
                op_.One(ScalarAddS32, 0)
                    .Dst(x_)
                    .Src(Coordinate(0))
                    .Src(IRValue::Immediate((half * eighths + eighth) * kRowBytes));
                body(half, eighth);
            }
    }
    CIRStep Send(IROpcode opcode, uint32_t half, uint32_t eighth)
    {
        CIRStep step = op_.ir.Op(opcode, 8, {.blockRegisters = rows_});
        step.ChannelGroup(static_cast<uint8_t>(op_.ChannelGroup(half) + eighth)).Src(x_).Src(Coordinate(1));
        return step.Set(&CIRBlockTransfer::block,
                        {.rowBytes = kRowBytes, .rows = rows_, .usesReadPort = isResource_});
    }
    void AddPlace(CIRStep& step) const
    {
        step.Src(IRValue::Immediate(binding_)).Src(op_.context.threadHeader());
    }

private:
    static constexpr uint16_t kRowBytes = 32;

    uint32_t Coordinate(uint32_t component) const
    {
        return op_.RegisterOf(place_.reg, SwizzleComponent(place_.swizzle, component), 0);
    }

    ScalarOperation& op_;
    const IRValue place_;
    const uint16_t rows_;
    const bool isResource_;
    const uint32_t binding_;
    uint32_t x_ = 0;
};

// A rectangle of texels. Its rows fill the registers of one value after the other.
struct TextureBlock
{
    uint32_t values = 4; // for each lane
    CIRBlockTransfer::Block shape;

    // Sources say how many elements a row has, and how many rows there are.
    TextureBlock(ScalarOperation& op, uint32_t widthSource, bool isResource)
    {
        constexpr uint32_t kElementBytes = 4, kMostRowBytes = 32, kMostBytes = 256;
        switch (op.il.GetHeader().opcode) {
        case ILOpcode::ReadBlock8:
        case ILOpcode::WriteBlock8:
            values = 8;
            break;
        case ILOpcode::ReadBlock16:
        case ILOpcode::WriteBlock16:
            values = 16;
            break;
        default:
            break;
        }
        const uint32_t rowBytes = kElementBytes * op.il.GetSourceImmediateValue(widthSource, 0);
        const uint32_t rows = op.il.GetSourceImmediateValue(widthSource + 1, 0);
        const uint32_t room = kElementBytes * op.setup.simdMode * values;
        if (op.HalfCount() != 1 || op.il.GetHeader().hasPredicate || rowBytes == 0 || rows == 0 ||
            rowBytes > kMostRowBytes || rows > kMostBytes / std::bit_ceil(rowBytes) || rowBytes * rows > room)
            op.Refuse();
        shape = {.rowBytes = static_cast<uint16_t>(rowBytes),
                 .rows = static_cast<uint16_t>(rows),
                 .usesReadPort = isResource};
    }
};

} // namespace

void TranslateBufferBlockRead(ScalarOperation& op)
{
    const uint32_t count = CountRead(op), registers = op.context.registersPerValue;
    const BufferBlock block(op, op.il.GetSourceRegister(1).kind, true);
    const uint32_t values = op.context.translated.Take(count * registers);
    CIRStep read = op.One(block.place.isWide ? BlockReadAddress64 : BlockReadLinear, 0,
                          {.blockRegisters = count * registers});
    read.Dst(values).Src(block.address);
    block.AddPlace(op, read);
    CIRStep split = op.One(RegisterSplit, 0, {.parts = count});
    split.Src(values);
    for (uint32_t i = 0; i < count; ++i)
        split.Dst(ResultOf(op, i));
    StoreValues(op, count);
}

void TranslateBufferBlockWrite(ScalarOperation& op)
{
    constexpr uint32_t kUnit = 4; // 16 bytes
    const uint32_t count = CountWritten(op);
    const BlockData data(op, count);
    const BufferBlock block(op, op.il.GetDestinationRegister(0).kind, false);
    uint32_t address = block.address;
    if (!block.place.isWide) {
        address = op.context.translated.Take(op.context.registersPerValue);
        op.One(ScalarShiftRight, 0).Dst(address).Src(block.address).Src(IRValue::Immediate(kUnit));
    }
    CIRStep write = op.One(block.place.isWide ? BlockWriteAddress64 : BlockWriteLinear, 0,
                           {.blockRegisters = count * op.context.registersPerValue});
    write.Src(address);
    for (uint32_t i = 0; i < count; ++i)
        write.Src(data.Register(i, 0));
    block.AddPlace(op, write);
}

void TranslateTextureRowRead(ScalarOperation& op)
{
    const uint32_t count = CountRead(op);
    const SShaderSourceRegisterToken& texture = op.il.GetSourceRegister(1);
    TextureRows rows(op, texture.kind, texture.number, count);
    std::array<uint32_t, 2> eighths[2 * kChannelCount] = {};
    rows.ForEachMessage([&](uint32_t half, uint32_t eighth) {
        const uint32_t answer = op.context.translated.Take(count);
        CIRStep read = rows.Send(BlockRead2D, half, eighth);
        read.Dst(answer);
        rows.AddPlace(read);
        const bool isWhole = op.setup.simdMode == 8;
        CIRStep split = op.ir.Op(RegisterSplit, 8, {.parts = count});
        split.ChannelGroup(static_cast<uint8_t>(op.ChannelGroup(half) + eighth)).Src(answer);
        for (uint32_t i = 0; i < count; ++i)
            split.Dst(eighths[i][eighth] = isWhole ? ResultOf(op, i, half) : op.context.translated.Take(1));
        for (uint32_t i = 0; i < count && eighth == 1; ++i)
            op.JoinEighths(ResultOf(op, i, half), eighths[i], op.ChannelGroup(half));
    });
    StoreValues(op, count);
}

void TranslateTextureRowWrite(ScalarOperation& op)
{
    const uint32_t count = CountWritten(op);
    const BlockData data(op, count);
    const SShaderDestinationRegisterToken& texture = op.il.GetDestinationRegister(0);
    TextureRows rows(op, texture.kind, texture.number, count);
    rows.ForEachMessage([&](uint32_t half, uint32_t eighth) {
        uint32_t values[2 * kChannelCount] = {};
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t whole = data.Register(i, half);
            values[i] =
                op.setup.simdMode == 8 ? whole : op.SplitEighths(whole, op.ChannelGroup(half))[eighth];
        }
        CIRStep write = rows.Send(BlockWrite2D, half, eighth);
        for (uint32_t i = 0; i < count; ++i)
            write.Src(values[i]);
        rows.AddPlace(write);
    });
}

void TranslateTextureBlockRead(ScalarOperation& op)
{
    const SShaderSourceRegisterToken& texture = op.il.GetSourceRegister(1);
    const TextureBlock block(op, 2, texture.kind == ILRegister::Resource);
    const uint32_t binding = FindTexture(op, texture.kind, texture.number);
    const IRValue place = ReadMemorySource(op, 0, SShaderWriteMask::XY);
    const uint32_t registers = block.values * op.context.registersPerValue;
    const uint32_t answer = op.context.translated.Take(registers);
    op.One(BlockRead2D, 0, {.blockRegisters = registers})
        .Set(&CIRBlockTransfer::block, block.shape)
        .Dst(answer)
        .Src(op.RegisterOf(place.reg, SwizzleComponent(place.swizzle, 0), 0))
        .Src(op.RegisterOf(place.reg, SwizzleComponent(place.swizzle, 1), 0))
        .Src(IRValue::Immediate(binding))
        .Src(op.context.threadHeader());
    CIRStep split = op.One(RegisterSplit, 0, {.parts = block.values});
    split.Src(answer);
    for (uint32_t i = 0; i < block.values; ++i)
        split.Dst(ResultOf(op, i));
    StoreValues(op, block.values);
}

void TranslateTextureBlockWrite(ScalarOperation& op)
{
    constexpr uint32_t kFirstData = 3;
    const SShaderDestinationRegisterToken& texture = op.il.GetDestinationRegister(0);
    const TextureBlock block(op, 1, false);
    const uint32_t binding = FindTexture(op, texture.kind, texture.number);
    const IRValue place = ReadMemorySource(op, 0, SShaderWriteMask::XY);
    IRValue data[4] = {0, 0, 0, 0};
    for (uint32_t i = 0; i < block.values / kChannelCount; ++i)
        data[i] = ReadMemorySource(op, kFirstData + i, kAllComponents);
    CIRStep write = op.One(BlockWrite2D, 0, {.blockRegisters = block.values * op.context.registersPerValue});
    write.Set(&CIRBlockTransfer::block, block.shape)
        .Src(op.RegisterOf(place.reg, SwizzleComponent(place.swizzle, 0), 0))
        .Src(op.RegisterOf(place.reg, SwizzleComponent(place.swizzle, 1), 0));
    for (uint32_t i = 0; i < block.values; ++i) {
        const IRValue& value = data[i / kChannelCount];
        write.Src(op.RegisterOf(value.reg, SwizzleComponent(value.swizzle, i % kChannelCount), 0));
    }
    write.Src(IRValue::Immediate(binding)).Src(op.context.threadHeader());
}

} // namespace OXA
