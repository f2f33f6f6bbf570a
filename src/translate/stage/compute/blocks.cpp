// Blocks of memory that all lanes access together. Each has as many elements as lanes for every value; rows
// of a texture lie one below the other, and runs of a buffer one behind the other. The address is that of
// lane 0.
#include "il/opcode_table.h"
#include "ir/classes/message/block_transfer.h"
#include "ir/program/scalar_contexts.h"
#include "translate/common/memory_access.h"
#include "translate/stage/compute/operations.h"
#include "translate/stage/compute/pointers.h"
#include "translate/stage/compute/translator.h"

#include <array>
#include <bit>
#include <optional>

namespace OXA {
namespace {

using enum IROpcode;

// Small elements have the low part of a component in the program, and lie side by side in memory.
struct Elements
{
    uint32_t bytes = 4;
    IRDataType type = IRDataType::U32;
    Packing packing = Packing::Dword;

    // The operation says how long they are, or the program does where it declares the precision of its data.
    Elements(const ScalarOperation& op, ILPrecision precision)
    {
        // These assignments go through the private constructor below. Without a match the defaults
        // stay, which are whole dwords.
        if (op.row.type == IRDataType::U16 || precision == ILPrecision::Bits16)
            *this = {2, IRDataType::U16, Packing::Word};
        else if (op.row.type == IRDataType::U8 || precision == ILPrecision::Bits8)
            *this = {1, IRDataType::U8, Packing::Byte};
    }
    bool AreWhole() const { return packing == Packing::Dword; }

    // What a message returned, to the program.
    void Widen(ScalarOperation& op, uint32_t into, uint32_t value, uint32_t half) const
    {
        CIRStep move = op.One(ScalarMove, half);
        move.Dst({into, kAllComponents, IRDataType::U32}).Src(value);
        // There may be no instruction to adjust. Where there is one, reading unsigned clears the
        // upper part: the word 0x8001 arrives as 0x00008001, not as 0xFFFF8001.
        if (CIRInstruction* const ir = move.Get()) {
            ir->Source(0).packing = packing;
            ir->Source(0).readUnsigned = true;
        }
    }

private:
    constexpr Elements(uint32_t bytes, IRDataType type, Packing packing)
        : bytes(bytes), type(type), packing(packing)
    {
    }
};

// Values up to the last one that the program names. Those behind the fourth have an operand of their own.
uint32_t CountValues(ScalarOperation& op, uint32_t mask, uint32_t furtherMask)
{
    // Gaps in the mask count, because the block in memory has none: x and z alone make 3 values.
    // With a further mask the first four count in full, so a further mask of x and y makes 6.
    const uint32_t count =
        furtherMask != 0 ? kChannelCount + std::bit_width(furtherMask) : std::bit_width(mask);
    // A block moves for all lanes together, so a predicate for single lanes is refused, as is a
    // block of no values.
    if (count == 0 || op.il.GetHeader().hasPredicate)
        op.Refuse();
    return count;
}

uint32_t CountRead(ScalarOperation& op)
{
    // The second destination adds values only if the opcode has one and the program wants it.
    const bool isWide = GetOpcodeNumDestinations(op.il.GetHeader()) == 2;
    return CountValues(op, op.il.GetDestinationRegister(0).writeMask,
                       isWide && op.IsWanted(1) ? op.il.GetDestinationRegister(1).writeMask : 0);
}

uint32_t CountWritten(ScalarOperation& op)
{
    const uint32_t mask = op.il.GetDestinationRegister(0).writeMask;
    // With three sources the mask speaks of the second data operand, and the first is written
    // whole: a mask of x means 5 values. An empty mask falls to the other branch, where the count
    // of 0 is refused.
    const bool isWide = op.SourceCount() == 3 && mask != 0; // nothing can't be written
    return isWide ? CountValues(op, kAllComponents, mask) : CountValues(op, mask, 0);
}

IRValue ReadAddress(ScalarOperation& op) { return ReadMemorySource(op, 0, SShaderWriteMask::XY); }

uint32_t ResultOf(ScalarOperation& op, uint32_t value, uint32_t half = 0)
{
    // Value 5 is component y of the second temporary: 5 / 4 = 1 and 5 % 4 = 1.
    return op.RegisterOf(op.ResultTemporary(value / kChannelCount), value % kChannelCount, half);
}

// Gives each value of an answer its component.
void SplitValues(ScalarOperation& op, const Elements& elements, uint32_t answer, uint32_t count,
                 uint32_t half)
{
    const uint32_t registers = op.context.registersPerValue;
    // Small elements need a stop between the message and the result, since they still have to be
    // widened. With 2 registers per value, three values stand at narrow, narrow + 2 and narrow +
    // 4.
    const uint32_t narrow = elements.AreWhole() ? 0 : op.context.translated.Take(count * registers);
    CIRStep split = op.One(RegisterSplit, half, {.parts = count});
    split.Src(answer);
    for (uint32_t i = 0; i < count; ++i)
        split.Dst(elements.AreWhole() ? ResultOf(op, i, half) : narrow + i * registers);
    if (elements.AreWhole())
        return;
    if (CIRInstruction* const ir = split.Get()) {
        // The split must know the packing on both sides, because the parts of the answer are as
        // tightly packed as memory.
        ir->Source(0).packing = elements.packing;
        for (uint32_t i = 0; i < count; ++i)
            ir->Destination(i).packing = elements.packing;
    }
    for (uint32_t i = 0; i < count; ++i)
        elements.Widen(op, ResultOf(op, i, half), narrow + i * registers, half);
}

void StoreValues(ScalarOperation& op, uint32_t count)
{
    // Rounds up to whole temporaries: 5 values take (5 + 3) / 4 = 2.
    op.StoreResults((count + kChannelCount - 1) / kChannelCount);
}

// The values that a write sends. The constructor reads the operands ahead of the message, and
// Register then finds one value in them. It keeps a reference to the operation and must not
// outlive it.
class BlockData
{
public:
    BlockData(ScalarOperation& op, uint32_t count) : op_(op)
    {
        values_[0] = ReadMemorySource(op, 1, kAllComponents);
        // The third source is read only when values reach it, as the operation need not have one.
        if (count > kChannelCount)
            values_[1] = ReadMemorySource(op, 2, kAllComponents);
    }
    uint32_t Register(uint32_t value, uint32_t half) const
    {
        const IRValue& from = values_[value / kChannelCount];
        // The swizzle is resolved here, because a message takes plain registers: value 6 is
        // whatever the second operand has as its z.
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

    // Finds the place of a buffer and the register with the address of lane 0. Both may emit
    // instructions, so a block is built before the message that uses it.
    BufferBlock(ScalarOperation& op, ILRegister memory, SurfaceAction action, const Elements& elements)
        : place(FindPlace(op, memory, ReadAddress(op), action))
    {
        // Two halves have registers that don't lie side by side, and no message is as short as eight bytes.
        if (op.HalfCount() != 1 || elements.bytes == 1)
            op.Refuse();
        if (memory != ILRegister::UAV && memory != ILRegister::Resource &&
            memory != ILRegister::ConstantBuffer)
            op.Refuse();
        address = op.RegisterOf(place.address.reg, SwizzleComponent(place.address.swizzle, 0), 0);
        if (place.isWide)
            op.WithComponents(SShaderWriteMask::XY, [&] {
                // The address of lane 0 counts even where that lane is inactive, so the parts are
                // joined for all lanes. For the same reason the messages run without a mask.
                op.ForAllLanes(
                    [&] { address = op.context.WideRegisterOf(op.Join(place.address).reg, 0, 0); });
            });
    }
    // Sources go by position: binding and header come last, after the address and, for a write,
    // after the data.
    void AddPlace(ScalarOperation& op, CIRStep& step) const
    {
        const uint32_t entry =
            op.RegisterOf(place.address.reg, SwizzleComponent(place.address.swizzle, 1), 0);
        // A binding known now goes in as a number. Otherwise component y of the address holds it,
        // and the element of lane 0 speaks for all lanes.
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
    // The 0 merely stands in after a refusal, so that the empty optional is not read.
    return binding.value_or(0);
}

// The hardware has rows of up to 32 bytes, which are eight lanes, or sixteen with words. Calls the body for
// those of each message, with the registers of their place.
class TextureRows
{
public:
    TextureRows(ScalarOperation& op, ILRegister memory, uint32_t number, uint32_t rows,
                const Elements& elements)
        : lanes(elements.AreWhole() ? 8 : op.setup.simdMode), op_(op), place_(ReadAddress(op)),
          rows_(static_cast<uint16_t>(rows)), rowBytes_(static_cast<uint16_t>(lanes * elements.bytes)),
          type_(elements.type), isResource_(memory == ILRegister::Resource),
          binding_(FindTexture(op, memory, number))
    {
        // Bytes are refused, which leaves rows of 32 bytes for 8 dwords or 16 words, and 16 bytes
        // for 8 words.
        if (elements.bytes == 1)
            op.Refuse();
    }

    // Must stay declared ahead of rowBytes_, whose initializer uses it.
    const uint32_t lanes; // of a message

    template <class Body>
    void ForEachMessage(Body body)
    {
        // Dwords with 16 lanes need two messages for each half, small elements one.
        const uint32_t parts = op_.setup.simdMode / lanes;
        for (uint32_t half = 0; half < op_.HalfCount(); ++half)
            for (uint32_t part = 0; part < parts; ++part) {
                x_ = op_.context.translated.Take(op_.context.registersPerValue);
                // Each message starts where the one before it ended, counted in bytes from lane 0.
                // With 16 lanes of dwords, half 1 and part 0 start at (1 * 2 + 0) * 32 = 64. No
                // mask applies, since lane 0 may be inactive.
                op_.One(ScalarAddS32, 0)
                    .NoMask()
                    .Dst(x_)
                    .Src(Coordinate(0))
                    .Src(IRValue::Immediate((half * parts + part) * rowBytes_));
                body(half, part);
            }
    }
    // Works only inside the body of ForEachMessage, which sets x_. The caller adds what is left:
    // the destination of a read or the data of a write, and then AddPlace.
    CIRStep Send(IROpcode opcode, uint32_t half, uint32_t part)
    {
        const uint32_t registers = lanes / 8;
        // A row counts one register for 8 lanes and two for 16, and the block has that many for
        // each of its rows.
        CIRStep step = op_.ir.Op(
            opcode, lanes, {.registers = registers, .blockRegisters = rows_ * registers, .data = type_});
        step.NoMask()
            .ChannelGroup(static_cast<uint8_t>(op_.ChannelGroup(half) + part))
            .Src(x_)
            .Src(Coordinate(1));
        return step.Set(&CIRBlockTransfer::block,
                        {.rowBytes = rowBytes_, .rows = rows_, .usesReadPort = isResource_});
    }
    void AddPlace(CIRStep& step) const
    {
        step.Src(IRValue::Immediate(binding_)).Src(op_.context.threadHeader());
    }

private:
    uint32_t Coordinate(uint32_t component) const
    {
        // The coordinates come from the first half for all messages, because the whole block has
        // one address.
        return op_.RegisterOf(place_.reg, SwizzleComponent(place_.swizzle, component), 0);
    }

    ScalarOperation& op_;
    const IRValue place_;
    const uint16_t rows_, rowBytes_;
    const IRDataType type_;
    const bool isResource_;
    const uint32_t binding_;
    uint32_t x_ = 0;
};

// A rectangle of texels. Its rows fill the registers of one value after the other.
struct TextureBlock
{
    uint32_t values = 0; // that the rows reach, for each lane
    CIRBlockTransfer::Block shape;

    // Sources say how many elements a row has, and how many rows there are. The operation has room for so
    // many values, which may be more than any message moves.
    TextureBlock(ScalarOperation& op, uint32_t mostValues, uint32_t widthSource, const Elements& elements,
                 bool isResource)
    {
        constexpr uint32_t kMostRowBytes = 32, kMostBytes = 256, kUnit = 4;
        const uint32_t columns = op.il.GetSourceImmediateValue(widthSource, 0);
        // The cap keeps the product from wrapping: 0x40000001 columns of 4 bytes would come out as
        // 4. Capped at 33 columns, it still exceeds 32 bytes and is refused below.
        const uint32_t rowBytes = elements.bytes * std::min(columns, kMostRowBytes + 1);
        const uint32_t rows = op.il.GetSourceImmediateValue(widthSource + 1, 0);
        const uint32_t valueBytes = elements.bytes * op.setup.simdMode;
        // Rows must be whole dwords of at most 32 bytes. The limit on their number takes the width
        // rounded up to a power of two: 12 bytes count as 16, so 256 / 16 = 16 rows fit. This test
        // precedes the last product, which therefore stays small.
        if (op.HalfCount() != 1 || op.il.GetHeader().hasPredicate || rowBytes == 0 || rowBytes % kUnit != 0 ||
            rows == 0 || rowBytes > kMostRowBytes || rows > kMostBytes / std::bit_ceil(rowBytes) ||
            rowBytes * rows > valueBytes * mostValues)
            op.Refuse();
        shape = {.rowBytes = static_cast<uint16_t>(rowBytes),
                 .rows = static_cast<uint16_t>(rows),
                 .usesReadPort = isResource};
        // A value that is filled in part counts as whole: 96 bytes at 64 for each value make 2.
        // The minimum keeps the count within the operands there are.
        values = std::min(mostValues, (shape.Bytes() + valueBytes - 1) / valueBytes);
    }
};

} // namespace

void TranslateBufferBlockRead(ScalarOperation& op)
{
    // One message fetches all values into consecutive registers, SplitValues hands them to the
    // result temporaries, and StoreValues passes those to the program.
    const uint32_t count = CountRead(op), registers = op.context.registersPerValue;
    const Elements elements(op, op.il.GetDestinationRegister(0).precision);
    const BufferBlock block(op, op.il.GetSourceRegister(1).kind, SurfaceAction::Read, elements);
    const uint32_t values = op.context.translated.Take(count * registers);
    CIRStep read = op.One(block.place.isWide ? BlockReadAddress64 : BlockReadLinear, 0,
                          {.blockRegisters = count * registers, .data = elements.type});
    read.NoMask().Dst(values).Src(block.address);
    block.AddPlace(op, read);
    SplitValues(op, elements, values, count, 0);
    StoreValues(op, count);
}

void TranslateBufferBlockWrite(ScalarOperation& op)
{
    constexpr uint32_t kUnit = 4; // 16 bytes
    const uint32_t count = CountWritten(op);
    const BlockData data(op, count);
    const Elements elements(op, op.il.GetSourceRegister(1).precision);
    const BufferBlock block(op, op.il.GetDestinationRegister(0).kind, SurfaceAction::Write, elements);
    uint32_t address = block.address;
    if (!block.place.isWide) {
        // This message counts its offset in units of 16 bytes, so 64 becomes 4 and the low four
        // bits are lost: the offset must be a multiple of 16. The read takes bytes, as do wide
        // addresses. The shifted offset gets a register of its own, because the old one may belong
        // to the program.
        address = op.context.translated.Take(op.context.registersPerValue);
        op.One(ScalarShiftRight, 0).NoMask().Dst(address).Src(block.address).Src(IRValue::Immediate(kUnit));
    }
    CIRStep write = op.One(block.place.isWide ? BlockWriteAddress64 : BlockWriteLinear, 0,
                           {.blockRegisters = count * op.context.registersPerValue, .data = elements.type});
    write.NoMask().Src(address);
    // The data stand between the address and the place, one source for each value.
    for (uint32_t i = 0; i < count; ++i)
        write.Src(data.Register(i, 0));
    block.AddPlace(op, write);
}

void TranslateTextureRowRead(ScalarOperation& op)
{
    // Each value is one row of the texture, so the count of values is also the number of rows.
    const uint32_t count = CountRead(op);
    const SShaderSourceRegisterToken& texture = op.il.GetSourceRegister(1);
    const Elements elements(op, op.il.GetDestinationRegister(0).precision);
    TextureRows rows(op, texture.kind, texture.number, count, elements);
    const bool isWhole = op.setup.simdMode == rows.lanes;
    // For each value, the registers of its two groups of eight lanes, kept until both have
    // arrived. The next half overwrites them after the join.
    std::array<uint32_t, 2> eighths[2 * kChannelCount] = {};
    rows.ForEachMessage([&](uint32_t half, uint32_t part) {
        const uint32_t answer = op.context.translated.Take(count * rows.lanes / 8);
        CIRStep read = rows.Send(BlockRead2D, half, part);
        read.Dst(answer);
        rows.AddPlace(read);
        // Small elements all end here, as their message covers the lanes of a half. The path below
        // thus sees whole dwords and needs no widening.
        if (isWhole)
            return SplitValues(op, elements, answer, count, half);
        CIRStep split = op.ir.Op(RegisterSplit, 8, {.parts = count});
        split.ChannelGroup(static_cast<uint8_t>(op.ChannelGroup(half) + part)).Src(answer);
        for (uint32_t i = 0; i < count; ++i)
            split.Dst(eighths[i][part] = op.context.translated.Take(1));
        // At part 1 both groups are there, and each value is joined to its full width.
        for (uint32_t i = 0; i < count && part == 1; ++i)
            op.JoinEighths(ResultOf(op, i, half), eighths[i], op.ChannelGroup(half));
    });
    StoreValues(op, count);
}

void TranslateTextureRowWrite(ScalarOperation& op)
{
    const uint32_t count = CountWritten(op);
    const BlockData data(op, count);
    const SShaderDestinationRegisterToken& texture = op.il.GetDestinationRegister(0);
    const Elements elements(op, op.il.GetSourceRegister(1).precision);
    TextureRows rows(op, texture.kind, texture.number, count, elements);
    rows.ForEachMessage([&](uint32_t half, uint32_t part) {
        uint32_t values[2 * kChannelCount] = {};
        for (uint32_t i = 0; i < count; ++i) {
            values[i] = data.Register(i, half);
            // A message of eight lanes takes its own group out of each value. The splits are made
            // before Send, so that they stand ahead of the message that reads them.
            if (op.setup.simdMode != rows.lanes)
                op.ForAllLanes([&] { values[i] = op.SplitEighths(values[i], op.ChannelGroup(half))[part]; });
        }
        CIRStep write = rows.Send(BlockWrite2D, half, part);
        for (uint32_t i = 0; i < count; ++i)
            write.Src(values[i]);
        rows.AddPlace(write);
    });
}

void TranslateTextureBlockRead(ScalarOperation& op)
{
    const SShaderSourceRegisterToken& texture = op.il.GetSourceRegister(1);
    const Elements elements(op, op.il.GetDestinationRegister(0).precision);
    // The width is source 2 and the number of rows source 3. There is room for four values in each
    // destination of the opcode.
    const TextureBlock block(op, kChannelCount * GetOpcodeNumDestinations(op.il.GetHeader()), 2, elements,
                             texture.kind == ILRegister::Resource);
    const uint32_t binding = FindTexture(op, texture.kind, texture.number);
    const IRValue place = ReadAddress(op);
    const uint32_t registers = block.values * op.context.registersPerValue;
    const uint32_t answer = op.context.translated.Take(registers);
    // One message is enough, since TextureBlock refuses operations in two halves.
    CIRStep read = op.One(BlockRead2D, 0, {.blockRegisters = registers, .data = elements.type});
    read.NoMask()
        .Set(&CIRBlockTransfer::block, block.shape)
        .Dst(answer)
        .Src(op.RegisterOf(place.reg, SwizzleComponent(place.swizzle, 0), 0))
        .Src(op.RegisterOf(place.reg, SwizzleComponent(place.swizzle, 1), 0))
        .Src(IRValue::Immediate(binding))
        .Src(op.context.threadHeader());
    // The split follows registers, not rows: with 16-byte rows and 64 bytes for each value, the
    // first value holds rows 0 to 3.
    SplitValues(op, elements, answer, block.values, 0);
    StoreValues(op, block.values);
}

void TranslateTextureBlockWrite(ScalarOperation& op)
{
    // The address, the width and the number of rows come first. The sources after them hold four
    // values each.
    constexpr uint32_t kFirstData = 3;
    const SShaderDestinationRegisterToken& texture = op.il.GetDestinationRegister(0);
    const Elements elements(op, op.il.GetSourceRegister(kFirstData).precision);
    const TextureBlock block(op, kChannelCount * (op.SourceCount() - kFirstData), 1, elements, false);
    const uint32_t binding = FindTexture(op, texture.kind, texture.number);
    const IRValue place = ReadAddress(op);
    // Room for four data operands, which is 16 values; the operation must not have more.
    IRValue data[4] = {0, 0, 0, 0};
    // Reads just the operands that the rectangle reaches: 5 values take two of them.
    for (uint32_t i = 0; i * kChannelCount < block.values; ++i)
        data[i] = ReadMemorySource(op, kFirstData + i, kAllComponents);
    CIRStep write =
        op.One(BlockWrite2D, 0,
               {.blockRegisters = block.values * op.context.registersPerValue, .data = elements.type});
    write.NoMask()
        .Set(&CIRBlockTransfer::block, block.shape)
        .Src(op.RegisterOf(place.reg, SwizzleComponent(place.swizzle, 0), 0))
        .Src(op.RegisterOf(place.reg, SwizzleComponent(place.swizzle, 1), 0));
    for (uint32_t i = 0; i < block.values; ++i) {
        const IRValue& value = data[i / kChannelCount];
        write.Src(op.RegisterOf(value.reg, SwizzleComponent(value.swizzle, i % kChannelCount), 0));
    }
    write.Src(IRValue::Immediate(binding)).Src(op.context.threadHeader());
}

} // namespace OXA
