// What messages do to buffers, typed surfaces and memory, channel by channel.
#include "shared/kernel/port_message.h"
#include "shared/kernel/unit_answers.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace OXA::TestTools {

namespace {

using F = PortForm;
using A = PortAccess;

// Access treats 15 apart as the one operation that returns the new value; 14 is the one in Combine
// that uses a second operand.
constexpr unsigned kPreDecrement = 15, kCompareExchange = 14;

// Returns what memory shall hold afterwards; Access decides whether the sender gets that or the
// old value. Steps wrap modulo 2^32, so decrementing 0 gives 0xFFFFFFFF. Cases 10 and 11 compare
// as signed, 12 and 13 as unsigned: with old 0xFFFFFFFF and first 1, case 10 picks 1 while case 12
// keeps 0xFFFFFFFF.
uint32_t Combine(unsigned operation, uint32_t old, uint32_t first, uint32_t second)
{
    const auto isLess = [](uint32_t a, uint32_t b) {
        return static_cast<int32_t>(a) < static_cast<int32_t>(b);
    };
    switch (operation) {
    case 1:
        return old & first;
    case 2:
        return old | first;
    case 3:
        return old ^ first;
    case 4:
        return first;
    case 5:
        return old + 1;
    case 6:
    case 15:
        return old - 1;
    case 7:
        return old + first;
    case 8:
        return old - first;
    case 10:
        return isLess(old, first) ? first : old;
    case 11:
        return isLess(first, old) ? first : old;
    case 12:
        return std::max(old, first);
    case 13:
        return std::min(old, first);
    case kCompareExchange:
        return old == first ? second : old;
    default:
        throw ExecutionError("atomic operation " + std::to_string(operation) + " has no meaning");
    }
}

// Compares as floats but hands back one of the given bit patterns untouched. A comparison with a
// NaN is false, which keeps the old value in all three cases; -0 and +0 compare equal, so case 3
// exchanges one for the other.
uint32_t CombineFloats(unsigned operation, uint32_t old, uint32_t first, uint32_t second)
{
    const float a = std::bit_cast<float>(old), b = std::bit_cast<float>(first);
    switch (operation) {
    case 1:
        return a < b ? first : old;
    case 2:
        return b < a ? first : old;
    case 3:
        return a == b ? second : old;
    default:
        throw ExecutionError("atomic float operation " + std::to_string(operation) + " has no meaning");
    }
}

// Values of each channel (who), or of each of two objects with four components.
class ChannelMessage : PortMessage
{
public:
    // Control bits change meaning with the access. For reads and writes of components, bits 0 to 3
    // mask components and bits 4 and 5 are the mode; for atomics, bits 0 to 3 are the operation
    // and bit 5 asks for a result. Mode 0 stands for two objects of four components, except in
    // typed messages of family A.
    ChannelMessage(SharedUnits& units, const Message& message, const PortSheet& sheet)
        : PortMessage(units, message, sheet), hasComponents_(!IsAtomic() && (Is(F::Untyped) || Is(F::Typed))),
          mode_(control_ >> 4 & 3), operation_(control_ & 15),
          isVec4_((sheet.flags & kVec4) ||
                  (hasComponents_ && mode_ == 0 && (Is(F::Untyped) || message.family != Family::A))),
          channels_(Channels()), perValue_(channels_ / 8),
          returns_(IsAtomic() ? control_ >> 5 & 1 : sheet.access == A::Read)
    {
        if (message.executionSize > channels_)
            Refuse("a message of " + std::to_string(channels_) + " channels, sent for " +
                   std::to_string(message.executionSize));
        // A set bit leaves its component out: control 0b1100 selects components 0 and 1. Forms
        // without such a mask work on component 0 alone.
        for (unsigned c = 0; c < 4; ++c)
            if (hasComponents_ ? !(control_ >> c & 1) : c == 0)
                components_.push_back(c);
        if (Is(F::Typed) || Is(F::Counter))
            NeedHeader();
        // Has to come after the loop above, because the length of a write's data depends on
        // components_.
        SplitPayload();
    }

    Response Answer()
    {
        // Three components for 16 channels take 3 * 2 = 6 registers; two objects of four
        // components share a single one.
        const size_t registers = isVec4_ ? 1 : components_.size() * perValue_;
        Response response = EmptyResponse(returns_ ? registers : 0);
        const uint32_t lanes = message_.lanes & PixelMask();
        for (unsigned who = 0; who < (isVec4_ ? 2 : channels_); ++who) {
            // An object counts as active when one of its four lanes is on, and each selected
            // component is then accessed. The lane test further down only holds back results, not
            // writes.
            if (!(isVec4_ ? lanes >> 4 * who & 15 : lanes >> who & 1))
                continue;
            for (unsigned i = 0; i < components_.size(); ++i) {
                const uint32_t result = Access(who, i);
                // Second component for channel 11 of 16: register 1 * 2 + 11 / 8 = 3, byte 11 % 8
                // * 4 = 12.
                const unsigned lane = isVec4_ ? 4 * who + components_[i] : who;
                if (returns_ && (lanes >> lane & 1))
                    response[isVec4_ ? 0 : i * perValue_ + lane / 8].Put(lane % 8 * 4, result);
            }
        }
        return response;
    }

private:
    bool Is(F form) const { return sheet_.form == form; }
    // Relies on the order of PortAccess: whatever stands at or after Atomic is taken as atomic.
    bool IsAtomic() const { return sheet_.access >= A::Atomic; }
    bool IsStrided() const { return sheet_.flags & kStrided; }
    // In a strided message the 64-bit flag widens the base in the header, not the value each
    // channel sends.
    bool HasWideAddresses() const { return (sheet_.flags & kAddress64) && !IsStrided(); }

    unsigned Channels() const
    {
        // These have no 16-channel variant, so their control bits aren't asked.
        if (isVec4_ || Is(F::Typed) || (IsAtomic() && HasWideAddresses()))
            return 8;
        if (Is(F::Element))
            return (sheet_.flags & kAddress64 ? mode_ : control_) & 1 ? 16 : 8;
        // Scattered messages need bit 1 set: control 2 means 8 channels and 3 means 16. For
        // messages with components, mode 3 has no meaning.
        if (Is(F::Scattered) ? (control_ & 2) == 0 : hasComponents_ && mode_ == 3)
            Refuse("control " + std::to_string(control_));
        if (Is(F::Scattered))
            return control_ & 1 ? 16 : 8;
        // With components, mode 1 means 16 channels and mode 2 means 8. Without them bit 0 of the
        // mode decides, and set means 8.
        return mode_ & (hasComponents_ ? 2 : 1) ? 8 : 16;
    }

    // Operands of an atomic operation.
    unsigned Operands() const
    {
        if (!IsAtomic() || Is(F::Counter))
            return 0;
        if (sheet_.access == A::FloatAtomic)
            return operation_ == 3 ? 2 : 1;
        // Steps need no operand, and compare-exchange takes the expected value first and the
        // replacement second, the order in which Combine receives them.
        const bool isStep = operation_ == 5 || operation_ == 6 || operation_ == kPreDecrement;
        return isStep ? 0 : operation_ == kCompareExchange ? 2 : 1;
    }

    // Finds out how many registers of addresses stand between header and data.
    void SplitPayload()
    {
        // The message doesn't say how long its addresses are, so they are what remains after
        // header and data. The clamp keeps a payload that is too short from wrapping round to a
        // huge count. A write of 2 components for 16 channels with 1 header register and 7 in
        // total leaves 7 - 5 = 2, one address per channel; with 9 in total it leaves 4, which is
        // two.
        const unsigned values =
            sheet_.access == A::Write ? static_cast<unsigned>(components_.size()) : Operands();
        const unsigned data = isVec4_ ? values != 0 : values * perValue_;
        const unsigned total = static_cast<unsigned>(message_.payload.size());
        const unsigned found = total - std::min(total, header_ + data);
        data_ = header_ + found;
        // Typed messages outside the four-component layout have 8 channels, so a coordinate fills
        // one register and found is their number.
        if (Is(F::Typed) && !isVec4_) {
            constexpr unsigned kMostCoordinates = 5;
            coordinates_ = found;
            if (found < 1 || found > kMostCoordinates)
                Expect(header_ + data + 1);
            return;
        }
        const unsigned address = Is(F::Counter) ? 0 : isVec4_ ? 1 : perValue_ * (HasWideAddresses() ? 2 : 1);
        if (Is(F::Untyped) && !HasNoTable() && !IsStrided()) {
            // Without a lane it reaches nothing, whatever it names.
            const bool hasStride =
                message_.lanes != 0 ? units_.SurfaceAt(binding_).stride != 0 : found == 2 * address;
            // Four-component messages fit both addresses into one register, so their length tells
            // nothing and the stride of the buffer decides. Otherwise the length decides, and a
            // buffer with a stride may still be addressed by a single plain offset.
            isStructured_ = isVec4_ ? hasStride : found == 2 * address;
            if (isStructured_ && !hasStride)
                Refuse("two addresses for a buffer without a stride");
        }
        if (isVec4_ || !isStructured_)
            Expect(header_ + data + address);
    }

    // The header of a pixel kernel tells which of its pixels count.
    uint32_t PixelMask() const
    {
        // All ones leave the lanes as they are, for messages to which the mask doesn't apply.
        if (!header_ || isVec4_ || (sheet_.flags & kAddress64) || IsStrided() || Is(F::Element) ||
            Is(F::Scattered))
            return ~0u;
        const uint32_t mask = message_.Dword(0, 7) & 0xFFFF;
        // An 8-channel message uses one half of the 16-bit mask. Typed ones choose it by their
        // mode, others by their first channel: mask 0xA5FF with first channel 8 gives 0xA5. With
        // readsLowPixelMask, untyped messages that expect a response take the low half regardless.
        const bool readsLow = units_.readsLowPixelMask && message_.ResponseLength() != 0;
        const bool isUpper =
            Is(F::Typed) ? mode_ & (IsAtomic() ? 1 : 2) : !readsLow && (message_.firstChannel & 8);
        return channels_ == 16 ? mask : (isUpper ? mask >> 8 : mask) & 0xFF;
    }

    // For channel 9 of 16, parameter 1 behind one header register lies in register 1 + 2 + 1 = 4,
    // dword 1.
    uint32_t Parameter(unsigned who, unsigned i) const
    {
        return isVec4_ ? message_.Dword(header_, 4 * who + i)
                       : message_.Dword(header_ + i * perValue_ + who / 8, who % 8);
    }
    uint64_t Address(unsigned who) const
    {
        if (!HasWideAddresses())
            return Parameter(who, 0);
        // A register holds four 64-bit addresses, low dword first: channel 5 finds its own in the
        // second register, dwords 2 and 3.
        const unsigned reg = header_ + (isVec4_ ? 0 : who / 4), dword = isVec4_ ? 4 * who : 2 * (who % 4);
        return message_.Dword(reg, dword) | uint64_t{message_.Dword(reg, dword + 1)} << 32;
    }
    uint32_t Data(unsigned who, unsigned i) const
    {
        // Here a component keeps its own slot even if others are masked out, whereas the layout
        // below closes the gaps. Atomic operands are numbered by i in both.
        if (isVec4_)
            return message_.Dword(data_, 4 * who + (IsAtomic() ? i : components_[i]));
        return message_.Dword(data_ + i * perValue_ + who / 8, who % 8);
    }

    // Bytes of a value in one channel.
    unsigned Size() const
    {
        if (!Is(F::Element))
            return 4;
        // Messages with 64-bit addresses tell the unit, too: a byte or a dword.
        const unsigned size = (HasWideAddresses() && control_ & 1 ? 4 : 1) << (control_ >> 2 & 3);
        if (size > 4)
            Refuse("elements of " + std::to_string(size) + " bytes");
        return size;
    }

    // Null where a forgiven access leads astray.
    uint8_t* Place(unsigned who, unsigned c) const
    {
        if (Is(F::Counter))
            return reinterpret_cast<uint8_t*>(&units_.SurfaceAt(binding_).counter);
        if (Is(F::Typed))
            return Texel(who, c);
        if (IsStrided())
            return Strided(Address(who), c);
        // These addresses count dwords, hence the factor of 4.
        if (Is(F::Scattered))
            return Find(4 * Address(who) + HeaderBase(4), 4);
        if (!isStructured_)
            return Find(HeaderBase(1) + Address(who) + 4 * c, Size());
        const unsigned stride = units_.SurfaceAt(binding_).stride;
        // Computed in 64 bits so that a huge offset can't wrap back into the element. The whole
        // dword has to fit: with a stride of 12, offset 8 and component 1 give byte 12, and 12 + 4
        // exceeds 12.
        const uint64_t byte = uint64_t{Parameter(who, 1)} + 4 * c;
        if (byte + 4 > stride)
            return units_.OutOfBounds("byte " + std::to_string(byte) + " of an element of " +
                                      std::to_string(stride) + " bytes");
        return Find(Address(who) * stride + byte, 4);
    }

    uint8_t* Strided(uint64_t element, unsigned c) const
    {
        // The stride is stored less one, so 15 means 16 bytes and element 3 starts at 48. Without
        // a header the address lies in shared memory; with one it is added to the base read from
        // there.
        const unsigned stride = (header_ ? message_.Dword(0, 0) : message_.Field(0, 6)) + 1;
        const uint64_t address = element * stride + message_.extendedDescriptor + 4 * c;
        if (!header_)
            return units_.Find(units_.sharedMemory, address, Size());
        const uint64_t high = message_.Dword(0, 5);
        const uint64_t base = sheet_.flags & kAddress64 ? high << 32 | message_.Dword(0, 4) : high;
        return units_.FindMemory(base + address, Size());
    }

    uint8_t* Texel(unsigned who, unsigned c) const
    {
        const Surface& surface = units_.SurfaceAt(binding_);
        if (surface.extent.empty())
            Refuse("binding-table index " + std::to_string(binding_) + " is no typed surface");
        // A component the surface lacks is no bounds error: reads give 0 and writes are dropped.
        if (c >= surface.components)
            return nullptr;
        uint64_t texel = 0;
        // Runs from the last coordinate to the first, so the first varies fastest: extents 8 by 4
        // with coordinates (3, 2) give 2 * 8 + 3 = 19. Missing coordinates count as 0, and surplus
        // ones must be 0 because their extent is 1.
        for (size_t i = std::max<size_t>(coordinates_, surface.extent.size()); i-- > 0;) {
            const uint32_t at = i < coordinates_ ? Parameter(who, static_cast<unsigned>(i)) : 0;
            const uint32_t extent = i < surface.extent.size() ? surface.extent[i] : 1;
            if (at >= extent)
                return units_.OutOfBounds("texel coordinate " + std::to_string(i) + " is " +
                                          std::to_string(static_cast<int32_t>(at)) + " of " +
                                          std::to_string(extent));
            texel = texel * extent + at;
        }
        return units_.Find(binding_, 4 * (texel * surface.components + c), 4);
    }

    // Kernels may send such a message for lanes that aren't there, whose places are anywhere.
    bool AddsNothing(unsigned who) const
    {
        constexpr unsigned kAdd = 7;
        return sheet_.access == A::Atomic && operation_ == kAdd && Data(who, 0) == 0 && !HasNoTable();
    }

    // Does what the message asks, and tells what it returns.
    uint32_t Access(unsigned who, unsigned i) const
    {
        // The flag is shared by all messages, so it is widened just for finding this place and
        // then put back.
        const bool forgives = units_.forgivesBounds;
        units_.forgivesBounds |= AddsNothing(who);
        uint8_t* place = Place(who, components_[i]);
        units_.forgivesBounds = forgives;
        const unsigned size = Size();
        // Stays 0 if there is no place, which is then the result of a read.
        uint32_t old = 0;
        if (place && IsAtomic())
            std::memcpy(&old, place, size);
        else if (place && sheet_.access == A::Read)
            Load(place, size, &old);
        if (sheet_.access == A::Read)
            return old;
        uint32_t value;
        if (sheet_.access == A::Write) {
            value = Data(who, i);
        } else {
            // Also computed without a place, so an operation without meaning still throws.
            const uint32_t first = Operands() > 0 ? Data(who, 0) : 0,
                           second = Operands() > 1 ? Data(who, 1) : 0;
            value =
                (sheet_.access == A::FloatAtomic ? CombineFloats : Combine)(operation_, old, first, second);
        }
        if (place && IsAtomic()) {
            std::memcpy(place, &value, size);
            units_.unseenMemory.Show(place, size);
        } else if (place) {
            Store(place, size, &value);
        }
        // Starting from 5, operations 6 and 15 both store 4, but 6 returns 5 and 15 returns 4.
        return operation_ == kPreDecrement ? value : old;
    }

    // Declaration order matters: Channels runs in the initializer of channels_ and reads the
    // fields above it, and perValue_ is derived from channels_.
    const bool hasComponents_;
    const unsigned mode_, operation_;
    const bool isVec4_;
    const unsigned channels_, perValue_; // registers of a value
    const bool returns_;
    std::vector<unsigned> components_;
    bool isStructured_ = false; // addresses are an element and a byte in it
    unsigned coordinates_ = 3;  // of a typed surface
    unsigned data_ = 0;         // first register behind them
};

} // namespace

// Yields nothing if FindPortMessage doesn't know the message.
std::optional<Response> AnswerDataPort(SharedUnits& units, const Message& message)
{
    const PortSheet* sheet = FindPortMessage(message);
    if (!sheet)
        return std::nullopt;
    // Noted before the message is carried out, so even one without lanes counts as a write.
    // Atomics count too; fences and scratch messages don't.
    if (sheet->access != A::Read && sheet->form != F::Fence && sheet->form != F::Scratch)
        units.written.insert(units.PlaceOf(message));
    constexpr F kByChannel[] = {F::Untyped, F::Typed, F::Element, F::Scattered, F::Counter};
    return std::ranges::count(kByChannel, sheet->form) ? ChannelMessage(units, message, *sheet).Answer()
                                                       : AnswerBlockMessage(units, message, *sheet);
}

} // namespace OXA::TestTools
