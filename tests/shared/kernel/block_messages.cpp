#include "shared/kernel/port_message.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace OXA::TestTools {

namespace {

using F = PortForm;
using A = PortAccess;

class BlockMessage : PortMessage
{
public:
    using PortMessage::PortMessage;

    Response Answer()
    {
        switch (sheet_.form) {
        case F::Fence:
            return Fence();
        case F::Scratch:
            return Scratch();
        case F::Block2D:
            return Block2D();
        case F::Paired:
            return Paired();
        default:
            return sheet_.flags & kAddress64 && control_ >= 16 ? PairOfBlocks() : Block();
        }
    }

private:
    void CopyOut(Response& response, unsigned byte, const uint8_t* from, unsigned size) const
    {
        for (unsigned i = 0; i < size; ++i) {
            uint8_t value = 0;
            if (from)
                Load(from + i, 1, &value);
            response.at((byte + i) / 32).Put((byte + i) % 32, value, 1);
        }
    }
    void CopyIn(uint8_t* to, unsigned byte, unsigned size) const
    {
        for (unsigned i = 0; i < size; ++i) {
            const uint8_t value = message_.payload.at(1 + (byte + i) / 32)[(byte + i) % 32];
            if (to)
                Store(to + i, 1, &value);
        }
    }
    void NeedDefined(unsigned first, unsigned bytes) const
    {
        for (unsigned dword = 0; 4 * dword < bytes; ++dword)
            message_.Dword(first + dword / 8, dword % 8);
    }

    // It keeps the order of the accesses in any case. That they are done, only an answer tells.
    Response Fence()
    {
        Expect(1);
        Response response(message_.ResponseLength());
        const auto isFenced = [who = Who()](const Accessor& writer) { return writer == who; };
        if (response.empty())
            units_.unseenMemory.ShowWhere(isFenced);
        else
            response.arrives = units_.unseenMemory.ShowLater(isFenced);
        return response;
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
            CopyOut(response, 0, Find(address, size), size);
            return response;
        }
        Expect(1 + registers);
        NeedDefined(1, size);
        CopyIn(Find(address, size), 0, size);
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
                uint8_t* bytes = Find(address, 16);
                for (unsigned c = 0; c < 4; ++c) {
                    const unsigned lane = 4 * object + c;
                    uint32_t value = 0;
                    if (!(message_.lanes >> lane & 1))
                        continue;
                    if (!isRead)
                        value = message_.Dword(header_ + 1 + row, lane);
                    if (bytes && isRead)
                        Load(bytes + 4 * c, 4, &value);
                    else if (bytes)
                        Store(bytes + 4 * c, 4, &value);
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
};

} // namespace

Response AnswerBlockMessage(SharedUnits& units, const Message& message, const PortSheet& sheet)
{
    return BlockMessage(units, message, sheet).Answer();
}

} // namespace OXA::TestTools
