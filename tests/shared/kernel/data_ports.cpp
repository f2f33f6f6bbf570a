// What messages do to buffers, typed surfaces and memory.
#include "shared/kernel/message_sheet.h"
#include "shared/kernel/shared_units.h"
#include "shared/kernel/unit_answers.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace OXA::TestTools {

namespace {

using F = PortForm;
using A = PortAccess;

constexpr unsigned kCompareExchange = 14;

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

// A message cut into its parts.
class PortMessage
{
public:
    PortMessage(SharedUnits& units, const Message& message, const PortSheet& sheet)
        : units_(units), message_(message), sheet_(sheet), header_(message.HasHeader()),
          binding_(message.Field(0, 7)), control_(message.Field(8, 13))
    {
    }

    Response Answer()
    {
        switch (sheet_.form) {
        case F::Fence:
            Expect(1);
            return Response(message_.ResponseLength());
        case F::Scratch:
            return Scratch();
        case F::Block:
        case F::ByteBlock:
            return sheet_.flags & kAddress64 && control_ >= 16 ? PairOfBlocks() : Block();
        case F::Block2D:
            return Block2D();
        case F::Paired:
            return Paired();
        default:
            ReadLayout();
            return isVec4_ ? Objects() : Channels();
        }
    }

private:
    [[noreturn]] void Refuse(const std::string& what) const
    {
        const FormSheet& form = SheetOf(sheet_.form);
        throw ExecutionError(std::string(form.name) + ": " + what + " (payload: " + form.payload +
                             "; response: " + form.response + ")");
    }
    void Expect(size_t registers) const
    {
        if (message_.payload.size() != registers)
            Refuse("the payload has " + std::to_string(message_.payload.size()) + " registers and takes " +
                   std::to_string(registers));
    }
    void NeedHeader() const
    {
        if (!header_)
            Refuse("the message needs a header");
    }
    bool IsAtomic() const { return sheet_.access >= A::Atomic; }
    bool HasNoTable() const
    {
        return (sheet_.flags & kAddress64) ||
               (binding_ != units_.sharedMemory &&
                (binding_ == 255 || (binding_ == 253 && IsNew(message_.family))));
    }

    // Channels, components and operands, as the control bits tell them.
    void ReadLayout()
    {
        const bool hasComponents = !IsAtomic() && (sheet_.form == F::Untyped || sheet_.form == F::Typed);
        const unsigned mode = control_ >> 4 & 3;
        isVec4_ = (sheet_.flags & kVec4) ||
                  (hasComponents && mode == 0 && (sheet_.form == F::Untyped || message_.family != Family::A));
        channels_ = 8;
        switch (sheet_.form) {
        case F::Typed:
            NeedHeader();
            isUpperHalf_ = IsAtomic() ? mode & 1 : mode >> 1;
            break;
        case F::Element:
            channels_ = (sheet_.flags & kAddress64 ? mode & 1 : control_ & 1) ? 16 : 8;
            break;
        case F::Scattered:
            if ((control_ & 3) < 2)
                Refuse("control " + std::to_string(control_));
            channels_ = control_ & 1 ? 16 : 8;
            break;
        default:
            if (hasComponents && mode == 3)
                Refuse("lane mode 3");
            channels_ = mode & (hasComponents ? 2 : 1) ? 8 : 16;
        }
        if (isVec4_ || (IsAtomic() && (sheet_.flags & kAddress64)))
            channels_ = 8;
        if (message_.executionSize > channels_)
            Refuse("a message of " + std::to_string(channels_) + " channels, sent for " +
                   std::to_string(message_.executionSize));
        perValue_ = channels_ / 8;
        if (!hasComponents)
            components_ = {0};
        else
            for (unsigned c = 0; c < 4; ++c)
                if (!(control_ >> c & 1))
                    components_.push_back(c);
        operation_ = control_ & 15;
        operands_ = !IsAtomic()                                              ? 0
                    : sheet_.form == F::Counter                              ? 0
                    : sheet_.access == A::FloatAtomic                        ? (operation_ == 3 ? 2 : 1)
                    : operation_ == kCompareExchange                         ? 2
                    : operation_ == 5 || operation_ == 6 || operation_ == 15 ? 0
                                                                             : 1;
        returns_ = IsAtomic() ? control_ >> 5 & 1 : sheet_.access == A::Read;
        if (!returns_ && message_.ResponseLength())
            Refuse("a response to a message that returns nothing");
        lanes_ = message_.lanes;
        // The header of a pixel kernel tells which of its pixels count.
        if (header_ && !isVec4_ && !HasNoTable() && !(sheet_.flags & kStrided) &&
            (sheet_.form == F::Untyped || sheet_.form == F::Typed || sheet_.form == F::Counter))
            lanes_ &= PixelMask();
    }

    uint32_t PixelMask() const
    {
        const uint32_t mask = message_.Dword(0, 7) & 0xFFFF;
        if (channels_ == 16)
            return mask;
        const bool isUpper =
            sheet_.form == F::Typed ? isUpperHalf_ : !units_.readsLowPixelMask && (message_.firstChannel & 8);
        return (isUpper ? mask >> 8 : mask) & 0xFF;
    }

    // A value of one byte to four dwords at an address; null where a forgiven one leads astray.
    uint8_t* At(uint64_t address, uint64_t second, unsigned size) const
    {
        if (sheet_.flags & kStrided) {
            const unsigned stride = (header_ ? message_.Dword(0, 0) : message_.Field(0, 6)) + 1;
            address = address * stride + message_.extendedDescriptor;
            if (!header_)
                return units_.Find(units_.sharedMemory, address, size);
            uint64_t base = message_.Dword(0, 5);
            if (sheet_.flags & kAddress64)
                base = base << 32 | message_.Dword(0, 4);
            return units_.FindMemory(base + address, size);
        }
        if (HasNoTable())
            return units_.FindMemory(address, size);
        const Surface& surface = units_.SurfaceAt(binding_);
        if (hasSecondAddress_) {
            if (second + size > surface.stride)
                return units_.OutOfBounds("byte " + std::to_string(second) + " of an element of " +
                                          std::to_string(surface.stride) + " bytes");
            address = address * surface.stride + second;
        }
        return units_.Find(binding_, address, size);
    }

    uint8_t* Texel(const std::vector<uint32_t>& coordinates) const
    {
        const Surface& surface = units_.SurfaceAt(binding_);
        if (surface.extent.empty())
            Refuse("binding-table index " + std::to_string(binding_) + " is no typed surface");
        uint64_t texel = 0;
        for (size_t i = std::max(coordinates.size(), surface.extent.size()); i-- > 0;) {
            const uint32_t at = i < coordinates.size() ? coordinates[i] : 0;
            const uint32_t extent = i < surface.extent.size() ? surface.extent[i] : 1;
            if (at >= extent)
                return units_.OutOfBounds("texel coordinate " + std::to_string(i) + " is " +
                                          std::to_string(static_cast<int32_t>(at)) + " of " +
                                          std::to_string(extent));
            texel = texel * extent + at;
        }
        return units_.Find(binding_, 4 * texel * surface.components, 4 * surface.components);
    }

    // Does what the message asks at a place; `data` gives its values, and `result` takes those returned.
    template <class Data, class Result>
    void Access(uint8_t* place, unsigned available, Data data, Result result) const
    {
        for (unsigned i = 0; i < components_.size(); ++i) {
            const unsigned c = components_[i];
            uint8_t* bytes = place && 4 * c < available ? place + 4 * c : nullptr;
            const unsigned size = std::min(available, 4u);
            uint32_t old = 0;
            if (bytes)
                std::memcpy(&old, bytes, size);
            uint32_t value = old;
            if (sheet_.access == A::Write) {
                value = data(i);
            } else if (IsAtomic()) {
                const uint32_t first = operands_ > 0 ? data(0) : 0, second = operands_ > 1 ? data(1) : 0;
                value = sheet_.access == A::FloatAtomic ? CombineFloats(operation_, old, first, second)
                                                        : Combine(operation_, old, first, second);
            }
            if (bytes)
                std::memcpy(bytes, &value, size);
            if (returns_)
                result(i, IsAtomic() && operation_ == 15 ? value : old);
        }
    }

    // Bytes of a value in one channel.
    unsigned Size() const
    {
        if (sheet_.form != F::Element)
            return 4;
        // Messages with 64-bit addresses tell the unit, too: a byte or a dword.
        const unsigned unit = sheet_.flags & kAddress64 && !(sheet_.flags & kStrided) && control_ & 1 ? 4 : 1;
        const unsigned size = unit << (control_ >> 2 & 3);
        if (size > 4)
            Refuse("elements of " + std::to_string(size) + " bytes");
        return size;
    }

    Response Channels()
    {
        const unsigned written =
            sheet_.access == A::Write ? static_cast<unsigned>(components_.size()) : operands_;
        const unsigned data = written * perValue_;
        const unsigned total = static_cast<unsigned>(message_.payload.size());
        if (total < header_ + data)
            Expect(header_ + data + perValue_);
        const unsigned addressing = total - header_ - data;
        const bool isWide = (sheet_.flags & kAddress64) && !(sheet_.flags & kStrided);
        const unsigned perAddress = perValue_ * (isWide ? 2 : 1);
        if (sheet_.form == F::Counter) {
            Expect(1);
        } else if (sheet_.form == F::Typed) {
            if (addressing < 1 || addressing > 5)
                Expect(header_ + data + 1);
        } else {
            hasSecondAddress_ = sheet_.form == F::Untyped && sheet_.flags == kPlain && !HasNoTable() &&
                                addressing == 2 * perAddress;
            if (addressing != perAddress && !hasSecondAddress_)
                Expect(header_ + data + perAddress);
            if (hasSecondAddress_ && !units_.SurfaceAt(binding_).stride)
                Refuse("two addresses for a buffer without a stride");
        }

        Response response = EmptyResponse(returns_ ? components_.size() * perValue_ : 0);
        for (unsigned lane = 0; lane < channels_; ++lane) {
            if (!(lanes_ >> lane & 1))
                continue;
            const auto value = [&](unsigned reg) { return message_.Dword(reg + lane / 8, lane % 8); };
            uint8_t* place;
            unsigned available = Size();
            if (sheet_.form == F::Counter) {
                place = reinterpret_cast<uint8_t*>(&units_.SurfaceAt(binding_).counter);
            } else if (sheet_.form == F::Typed) {
                std::vector<uint32_t> coordinates;
                for (unsigned i = 0; i < addressing; ++i)
                    coordinates.push_back(value(header_ + i));
                place = Texel(coordinates);
                available = 4 * units_.SurfaceAt(binding_).components;
            } else {
                uint64_t address =
                    isWide ? message_.Dword(header_ + lane / 4, 2 * (lane % 4)) |
                                 uint64_t{message_.Dword(header_ + lane / 4, 2 * (lane % 4) + 1)} << 32
                           : value(header_);
                if (sheet_.form == F::Scattered)
                    address = 4 * address + HeaderBase(4);
                if (sheet_.form == F::Untyped && !IsAtomic())
                    available = 4 * (components_.back() + 1);
                place = At(address, hasSecondAddress_ ? value(header_ + perAddress) : 0, available);
            }
            Access(
                place, available, [&](unsigned i) { return value(header_ + addressing + i * perValue_); },
                [&](unsigned i, uint32_t result) {
                    response[i * perValue_ + lane / 8].Put(lane % 8 * 4, result);
                });
        }
        return response;
    }

    // Two objects of four components side by side.
    Response Objects()
    {
        const bool hasData = sheet_.access == A::Write || operands_;
        const bool hasAddress = sheet_.form != F::Counter;
        Expect(header_ + hasAddress + hasData);
        Response response = EmptyResponse(returns_ ? 1 : 0);
        for (unsigned object = 0; object < 2; ++object) {
            if (!(lanes_ >> 4 * object & 15))
                continue;
            const auto value = [&](unsigned reg, unsigned c) { return message_.Dword(reg, 4 * object + c); };
            uint8_t* place;
            unsigned available = 4 * (components_.back() + 1);
            if (!hasAddress) {
                place = reinterpret_cast<uint8_t*>(&units_.SurfaceAt(binding_).counter);
            } else if (sheet_.form == F::Typed) {
                place = Texel({value(header_, 0), value(header_, 1), value(header_, 2)});
                available = 4 * units_.SurfaceAt(binding_).components;
            } else if (sheet_.flags & kAddress64) {
                place = At(value(header_, 0) | uint64_t{value(header_, 1)} << 32, 0, available);
            } else {
                hasSecondAddress_ = !HasNoTable() && units_.SurfaceAt(binding_).stride != 0;
                place = At(value(header_, 0), hasSecondAddress_ ? value(header_, 1) : 0, available);
            }
            Access(
                place, available,
                [&](unsigned i) {
                    return value(header_ + hasAddress, sheet_.access == A::Write ? components_[i] : i);
                },
                [&](unsigned i, uint32_t result) {
                    const unsigned lane = 4 * object + components_[i];
                    if (lanes_ >> lane & 1)
                        response[0].Put(4 * lane, result);
                });
        }
        return response;
    }

    // Where memory without a binding table begins, with the header's offset.
    uint64_t HeaderBase(unsigned unit) const
    {
        return HasNoTable() && header_
                   ? (message_.Dword(0, 5) & ~0x3FFu) + uint64_t{unit} * message_.Dword(0, 2)
                   : 0;
    }

    uint8_t* Run(uint64_t address, unsigned size) const
    {
        return HasNoTable() ? units_.FindMemory(address, size) : units_.Find(binding_, address, size);
    }

    void CopyOut(Response& response, unsigned byte, const uint8_t* from, unsigned size) const
    {
        for (unsigned i = 0; i < size; ++i)
            response.at((byte + i) / 32).Put((byte + i) % 32, from ? from[i] : 0, 1);
    }
    void CopyIn(uint8_t* to, unsigned byte, unsigned size) const
    {
        for (unsigned i = 0; i < size; ++i) {
            const uint8_t value = message_.payload.at(1 + (byte + i) / 32)[(byte + i) % 32];
            if (to)
                to[i] = value;
        }
    }
    void NeedDefined(unsigned first, unsigned bytes) const
    {
        for (unsigned dword = 0; 4 * dword < bytes; ++dword)
            message_.Dword(first + dword / 8, dword % 8);
    }

    Response Block()
    {
        NeedHeader();
        const unsigned code = control_ & 7;
        if (code == 1 || code > 4)
            Refuse("block size code " + std::to_string(code));
        const unsigned size = code == 0 ? 16 : 16u << (code - 1);
        const unsigned registers = (size + 31) / 32;
        const unsigned unit = sheet_.form == F::ByteBlock ? 1 : 16;
        const uint64_t address = sheet_.flags & kAddress64
                                     ? message_.Dword(0, 0) | uint64_t{message_.Dword(0, 1)} << 32
                                 : HasNoTable() ? HeaderBase(unit)
                                                : uint64_t{unit} * message_.Dword(0, 2);
        if (sheet_.access == A::Read) {
            Expect(1);
            Response response = EmptyResponse(registers);
            CopyOut(response, 0, Run(address, size), size);
            return response;
        }
        Expect(1 + registers);
        NeedDefined(1, size);
        CopyIn(Run(address, size), 0, size);
        return {};
    }

    // An address for each object: one row of 16 bytes, or four.
    Response PairOfBlocks()
    {
        NeedHeader();
        Expect(1);
        const unsigned rows = control_ == 19 ? 4 : 1;
        Response response = EmptyResponse(rows);
        for (unsigned object = 0; object < 2; ++object) {
            const uint64_t address =
                message_.Dword(0, 2 * object) | uint64_t{message_.Dword(0, 2 * object + 1)} << 32;
            for (unsigned row = 0; (message_.lanes >> 4 * object & 15) && row < rows; ++row)
                CopyOut(response, 32 * row + 16 * object, units_.FindMemory(address + 16 * row, 16), 16);
        }
        return response;
    }

    Response Paired()
    {
        const unsigned rows = (control_ & 3) == 2 ? 4 : 1;
        const bool isRead = sheet_.access == A::Read;
        Expect(header_ + 1 + (isRead ? 0 : rows));
        Response response = EmptyResponse(isRead ? rows : 0);
        for (unsigned object = 0; object < 2; ++object)
            for (unsigned row = 0; (message_.lanes >> 4 * object & 15) && row < rows; ++row) {
                const uint64_t address =
                    16 * (uint64_t{message_.Dword(header_, 4 * object)} + row) + HeaderBase(16);
                uint8_t* bytes = Run(address, 16);
                for (unsigned c = 0; c < 4; ++c) {
                    const unsigned lane = 4 * object + c;
                    uint32_t value = 0;
                    if (!(message_.lanes >> lane & 1))
                        continue;
                    if (!isRead)
                        value = message_.Dword(header_ + 1 + row, lane);
                    if (bytes)
                        std::memcpy(isRead ? reinterpret_cast<uint8_t*>(&value) : bytes + 4 * c,
                                    isRead ? bytes + 4 * c : reinterpret_cast<uint8_t*>(&value), 4);
                    if (isRead)
                        response[row].Put(4 * lane, value);
                }
            }
        return response;
    }

    Response Block2D()
    {
        NeedHeader();
        const Surface& surface = units_.SurfaceAt(binding_);
        if (!surface.pitch)
            Refuse("binding-table index " + std::to_string(binding_) + " has no pitch");
        const unsigned width = (message_.Dword(0, 2) & 0xFFFF) + 1, height = (message_.Dword(0, 2) >> 16) + 1;
        const unsigned pitch = std::max(std::bit_ceil(width), 4u), registers = (pitch * height + 31) / 32;
        const bool isRead = sheet_.access == A::Read;
        Expect(isRead ? 1 : 1 + registers);
        Response response = EmptyResponse(isRead ? registers : 0);
        for (unsigned row = 0; row < height; ++row) {
            const uint64_t x = message_.Dword(0, 0), y = uint64_t{message_.Dword(0, 1)} + row;
            uint8_t* bytes = x + width > surface.pitch
                                 ? units_.OutOfBounds("a block ends at byte " + std::to_string(x + width) +
                                                      " of a row of " + std::to_string(surface.pitch))
                                 : units_.Find(binding_, y * surface.pitch + x, width);
            if (isRead)
                CopyOut(response, row * pitch, bytes, width);
            else
                CopyIn(bytes, row * pitch, width);
        }
        return response;
    }

    // The thread's own memory, at an offset in registers.
    Response Scratch()
    {
        NeedHeader();
        const unsigned code = message_.Field(12, 13);
        const unsigned registers = code == 3 && !IsNew(message_.family) ? 4 : 1u << code;
        const bool isRead = sheet_.access == A::Read;
        Expect(isRead ? 1 : 1 + registers);
        if (!isRead && registers > 2)
            Refuse("writes take at most two registers");
        const uint64_t address = (message_.Dword(0, 5) & ~0x3FFu) + 32 * uint64_t{message_.Field(0, 11)};
        uint8_t* bytes = units_.FindMemory(address, 32 * registers);
        Response response = EmptyResponse(isRead ? registers : 0);
        for (unsigned dword = 0; dword < 8 * registers; ++dword) {
            if (isRead)
                CopyOut(response, 4 * dword, bytes ? bytes + 4 * dword : nullptr, 4);
            else if (message_.lanes >> dword & 1 && bytes)
                CopyIn(bytes + 4 * dword, 4 * dword, 4);
        }
        return response;
    }

    SharedUnits& units_;
    const Message& message_;
    const PortSheet& sheet_;
    const unsigned header_;
    const unsigned binding_;
    const unsigned control_;
    bool isVec4_ = false, isUpperHalf_ = false, returns_ = false, hasSecondAddress_ = false;
    unsigned channels_ = 8, perValue_ = 1, operation_ = 0, operands_ = 0;
    uint32_t lanes_ = 0;
    std::vector<unsigned> components_;
};

} // namespace

std::optional<Response> AnswerDataPort(SharedUnits& units, const Message& message)
{
    const PortSheet* sheet = FindPortMessage(message);
    return sheet ? std::optional(PortMessage(units, message, *sheet).Answer()) : std::nullopt;
}

} // namespace OXA::TestTools
