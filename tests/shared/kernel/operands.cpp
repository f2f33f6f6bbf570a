// Where the operands of a native instruction lie, lane by lane.
#include "shared/kernel/thread.h"

#include <algorithm>
#include <cstring>

namespace OXA::TestTools {

NativeThread::Store NativeThread::ArchitectureStore(unsigned reg, const Instruction& instruction)
{
    thread_local std::array<uint8_t, 32> answer;
    const unsigned kind = reg & 0xF0, index = reg & 15;
    if (kind == kAddressRegister && index == 0)
        return {address_.data(), 32, 0};
    if (kind == kAccumulator && index < accumulators_.size() / 32)
        return {accumulators_.data(), static_cast<unsigned>(accumulators_.size()), 32 * index};
    if (kind == kFlagRegister && index < 2)
        return {flags_.data(), 8, 4 * index};
    if ((kind == kChannelEnables || kind == kInstructionPointer) && index == 0) {
        const uint32_t value = kind == kChannelEnables ? mask_ : instruction.offset;
        std::memcpy(answer.data(), &value, 4);
        return {answer.data(), 4, 0};
    }
    const auto found = architecture_.find(kind);
    if (found == architecture_.end() || index)
        throw ExecutionError("architecture register " + std::to_string(reg));
    return {found->second.data(), 32, 0};
}

uint64_t NativeThread::Load(const Place& place, unsigned size, const Instruction& instruction)
{
    uint64_t value = 0;
    if (place.file == File::General) {
        const int64_t start = 32 * static_cast<int64_t>(place.reg) + place.byte, end = start + size;
        if (start < 0 || end > static_cast<int64_t>(registers_.size()))
            throw ExecutionError("read outside the general registers (byte " + std::to_string(start) + ")");
        Await(start / 32);
        if (!std::all_of(defined_.begin() + start, defined_.begin() + end,
                         [](bool defined) { return defined; }))
            Note(instruction, "reads r" + std::to_string(start / 32) + "." + std::to_string(start % 32 / 4) +
                                  ", which nothing has written");
        std::memcpy(&value, registers_.data() + start, size);
        return value;
    }
    if ((place.reg & 0xF0) == kNullRegister)
        return 0;
    const Store store = ArchitectureStore(place.reg, instruction);
    if (store.base + place.byte + size > store.size)
        throw ExecutionError("read beyond architecture register " + std::to_string(place.reg));
    std::memcpy(&value, store.bytes + store.base + place.byte, size);
    return value;
}

void NativeThread::StoreBits(const Place& place, unsigned size, uint64_t raw, const Instruction& instruction)
{
    if (place.file == File::General) {
        const int64_t start = 32 * static_cast<int64_t>(place.reg) + place.byte, end = start + size;
        if (start < 0 || end > static_cast<int64_t>(registers_.size()))
            throw ExecutionError("write outside the general registers (byte " + std::to_string(start) + ")");
        Await(start / 32);
        std::memcpy(registers_.data() + start, &raw, size);
        std::fill_n(defined_.begin() + start, size, true);
        return;
    }
    const unsigned kind = place.reg & 0xF0;
    if (kind == kNullRegister || kind == kTimeRegister) // time goes its own way
        return;
    if (kind == kChannelEnables) {
        mask_ = static_cast<uint32_t>(raw); // as system routines do; in a shader it would lose channels
        return;
    }
    const Store store = ArchitectureStore(place.reg, instruction);
    if (store.base + place.byte + size > store.size)
        throw ExecutionError("write beyond architecture register " + std::to_string(place.reg));
    std::memcpy(store.bytes + store.base + place.byte, &raw, size);
    if (store.bytes == accumulators_.data())
        accumulatorHigh_.erase((store.base + place.byte) / 4 * 4);
}

int NativeThread::Address(unsigned element, int offset) const
{
    if (element > 15)
        throw ExecutionError("address element " + std::to_string(element));
    uint16_t base;
    std::memcpy(&base, address_.data() + 2 * element, 2);
    return base + offset;
}

NativeThread::Layout NativeThread::LayoutOf(const Instruction& instruction) const
{
    bool wide = IsWide(instruction.destination->type), mixed = SizeOf(instruction.destination->type) > 2;
    for (const Source& source : instruction.sources) {
        mixed |= SizeOf(source.type) > 2;
        wide |= source.file != File::Immediate && IsWide(source.type);
    }
    if (wide && family_ == Family::A) { // the execution size counts 32-bit units there
        if (instruction.executionSize == 1)
            throw ExecutionError("64-bit operation with execution size 1");
        return {instruction.executionSize / 2, 2, true};
    }
    return {instruction.executionSize, wide && instruction.form != Instruction::Form::Align1 ? 2u : 1u,
            mixed};
}

unsigned NativeThread::Spacing(Type type, bool mixed) const
{
    const unsigned size = SizeOf(type);
    if (size >= 4 || !mixed)
        return size;
    return type == Type::F16 ? halfSpacing : 4;
}

NativeThread::Place NativeThread::SourcePlace(const Instruction&, const Source& source, unsigned lane,
                                              const Layout& layout) const
{
    const unsigned size = SizeOf(source.type), position = lane * layout.step;
    unsigned byte;
    if (source.swizzle) {
        if (source.replicate)
            return {source.file, source.reg, static_cast<int>(source.byte)};
        const unsigned group = position / 4, component = position % 4, select = (*source.swizzle)[component];
        if (size == 8 && ((select & 1) || (*source.swizzle)[component + 1] != select + 1))
            throw ExecutionError("the swizzle of a 64-bit source does not name a pair of components");
        byte = (group * source.verticalStride + select) * std::min(Spacing(source.type, layout.mixed), 4u);
    } else {
        const unsigned unit = layout.step == 2 && size == 8 ? 4 : size;
        const unsigned row = position / source.width, column = position % source.width;
        if (source.addressPerRow)
            return {source.file, 0,
                    Address(source.addressElement + row, source.addressOffset) +
                        static_cast<int>(column * source.horizontalStride * unit)};
        byte = (row * source.verticalStride + column * source.horizontalStride) * unit;
    }
    if (source.indirect)
        return {source.file, 0,
                Address(source.addressElement, source.addressOffset) + static_cast<int>(byte)};
    return {source.file, source.reg, static_cast<int>(source.byte + byte)};
}

std::optional<NativeThread::Place> NativeThread::DestinationPlace(const Instruction& instruction,
                                                                  unsigned lane, const Layout& layout) const
{
    const Destination& destination = *instruction.destination;
    const unsigned size = SizeOf(destination.type), position = lane * layout.step;
    unsigned byte;
    if (destination.mask) {
        if (!(*destination.mask >> position % 4 & (size == 8 ? 3 : 1)))
            return std::nullopt;
        byte = position * std::min(Spacing(destination.type, layout.mixed), 4u);
    } else {
        byte = position * destination.horizontalStride * (layout.step == 2 && size == 8 ? 4 : size);
    }
    if (destination.indirect)
        return Place{destination.file, 0,
                     Address(destination.addressElement, destination.addressOffset) + static_cast<int>(byte)};
    return Place{destination.file, destination.reg, static_cast<int>(destination.byte + byte)};
}

NativeThread::Value NativeThread::ReadImmediate(const Source& source, unsigned position) const
{
    const auto value = [](Type type, uint64_t raw) { return Value{type, raw, FromBits(raw, type)}; };
    const uint32_t raw = static_cast<uint32_t>(source.immediate);
    if (source.immediate64)
        return value(source.type == Type::F16 || source.type == Type::F32 ? Type::F64 : source.type,
                     source.immediate);
    switch (source.type) {
    case Type::U32:
    case Type::S32:
    case Type::F32:
        return value(source.type, raw);
    case Type::U16:
    case Type::S16:
    case Type::ImmediateF16:
        if (raw >> 16 != (raw & 0xFFFF))
            throw ExecutionError("16-bit immediate is not stored in both halves");
        return value(source.type == Type::ImmediateF16 ? Type::F16 : source.type, raw & 0xFFFF);
    case Type::S8: { // four 8-bit floats
        const uint32_t code = raw >> 8 * (position % 4) & 255;
        uint32_t bits = code >> 7 << 31;
        if (code & 0x7F)
            bits |= ((code >> 4 & 7) + 124) << 23 | (code & 15) << 19;
        return value(Type::F32, bits);
    }
    default: { // eight nibbles, signed under the code of 64-bit floats
        const uint32_t nibble = raw >> 4 * (position % 8) & 15;
        if (source.type == Type::F64)
            return value(Type::S16, (nibble ^ 8) - 8u);
        return value(Type::U16, nibble);
    }
    }
}

NativeThread::Value NativeThread::Read(const Instruction& instruction, unsigned index, unsigned lane,
                                       const Layout& layout)
{
    const Source& source = instruction.sources[index];
    Value value;
    if (source.file == File::Immediate) {
        unsigned position = lane * layout.step;
        // Eight nibbles stand for eight words side by side: a dword of the result takes two of them.
        if (const auto& destination = instruction.destination;
            source.type != Type::S8 && destination && !destination->mask)
            position = lane * destination->horizontalStride * SizeOf(destination->type) / 2;
        value = ReadImmediate(source, position);
    } else {
        value.type = source.type;
        value.raw = Load(SourcePlace(instruction, source, lane, layout), SizeOf(source.type), instruction);
        value.number = FromBits(value.raw, source.type);
    }
    value.number = WithSign(Flush(value.number, value.type), source);
    return value;
}

Number NativeThread::WithSign(Number number, const Source& source)
{
    if (number.isReal) {
        if (source.absolute && SignOf(number.real))
            number.real = -number.real;
        if (source.negate)
            number.real = -number.real;
    } else {
        if (source.absolute && number.integer < 0)
            number.integer = -number.integer;
        if (source.negate)
            number.integer = -number.integer;
    }
    return number;
}

// Denormal floats count as zero unless the control register keeps those of their size. Before FamD it has no
// bit for halves, which keep theirs.
bool NativeThread::KeepsDenormals(Type type) const
{
    const uint32_t modes = architecture_.at(kControlRegister)[0] | architecture_.at(kControlRegister)[1] << 8;
    constexpr uint32_t kHalf = 1 << 10, kSingle = 1 << 7, kDouble = 1 << 6;
    switch (type) {
    case Type::F64:
        return (modes & kDouble) != 0;
    case Type::F32:
        return (modes & kSingle) != 0;
    default:
        return family_ != Family::D || (modes & kHalf) != 0;
    }
}

Number NativeThread::Flush(const Number& number, Type type) const
{
    constexpr double kLargest = 0x1.FFFFFEp127;
    if (!number.isReal || !IsFloat(type) || number.IsNaN() || number.real == 0)
        return number;
    if (!IsFinite(number.real))
        return type == Type::F32 && !hasInfinities ? Number::Of(CopySign(kLargest, number.real)) : number;
    const Real size = SignOf(number.real) ? -number.real : number.real;
    return size < SmallestNormalOf(type) && !KeepsDenormals(type) ? Number::Of(CopySign(0, number.real))
                                                                  : number;
}

// What one of several operations in an instruction hands to the next.
Real NativeThread::StepResult(Real value) const
{
    return Flush(Number::Of(RoundTo(value, Type::F32, Rounding::Even)), Type::F32).real;
}

Rounding NativeThread::RoundingMode() const
{
    return static_cast<Rounding>(architecture_.at(kControlRegister)[0] >> 4 & 3);
}

uint64_t NativeThread::Encode(const Number& number, Type type, bool saturate) const
{
    if (!IsFloat(type))
        return ToIntegerBits(number, type, saturate);
    Real value = number.AsReal();
    if (saturate)
        value = !(value > 0) ? Real{0} : value > 1 ? Real{1} : value;
    const uint64_t raw = RoundToBits(value, type, RoundingMode());
    const Number flushed = Flush(FromBits(raw, type), type);
    return flushed.IsNaN() ? raw : RoundToBits(flushed.real, type, Rounding::Even);
}

// A move keeps the bits of a value that nothing changes, NaNs included.
uint64_t NativeThread::Move(const Instruction& instruction, const Value& value, const Source& source) const
{
    const Type target = instruction.destination->type;
    if (!instruction.saturate && !source.absolute && !source.negate && value.type == target)
        return value.raw;
    return Encode(value.number, target, instruction.saturate);
}

} // namespace OXA::TestTools
