// What all messages to data ports have in common.
#pragma once

#include "shared/kernel/message_sheet.h"
#include "shared/kernel/shared_units.h"

#include <cstring>

namespace OXA::TestTools {

inline Accessor AccessorOf(const Message& message)
{
    using enum MemoryWay;
    const bool isReadOnly =
        message.target == 2 || message.target == 9 || (message.target == 4 && message.family != Family::D);
    return {message.thread, isReadOnly ? ReadOnly : message.target == 5 ? Texels : Memory};
}

class PortMessage
{
public:
    PortMessage(SharedUnits& units, const Message& message, const PortSheet& sheet)
        : units_(units), message_(message), sheet_(sheet), header_(message.HasHeader()),
          binding_(units.PlaceOf(message)), control_(message.Field(8, 13))
    {
    }

protected:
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

    // Memory is reached without the binding table.
    bool HasNoTable() const
    {
        return (sheet_.flags & kAddress64) || binding_ == 255 || (binding_ == 253 && IsNew(message_.family));
    }
    // Where it begins, with the header's offset.
    uint64_t HeaderBase(unsigned unit) const
    {
        return HasNoTable() && header_
                   ? (message_.Dword(0, 5) & ~0x3FFu) + uint64_t{unit} * message_.Dword(0, 2)
                   : 0;
    }
    uint8_t* Find(uint64_t address, unsigned size) const
    {
        return HasNoTable() ? units_.FindMemory(address, size) : units_.Find(binding_, address, size);
    }

    // The memory of a thread group has no cache in front of it, and scratch memory no other readers.
    bool IsCached() const
    {
        return sheet_.form != PortForm::Scratch && binding_ != units_.sharedMemory &&
               !((sheet_.flags & kStrided) && !header_);
    }
    Accessor Who() const { return AccessorOf(message_); }
    void Load(const uint8_t* place, unsigned size, void* to) const
    {
        if (IsCached())
            units_.unseenMemory.Load(Who(), place, size, to);
        else
            std::memcpy(to, place, size);
    }
    void Store(uint8_t* place, unsigned size, const void* from) const
    {
        if (IsCached())
            units_.unseenMemory.Store(Who(), place, size, from);
        else
            std::memcpy(place, from, size);
    }

    SharedUnits& units_;
    const Message& message_;
    const PortSheet& sheet_;
    const unsigned header_; // its registers
    const unsigned binding_;
    const unsigned control_;
};

// Blocks of bytes, whatever the channels.
Response AnswerBlockMessage(SharedUnits& units, const Message& message, const PortSheet& sheet);

} // namespace OXA::TestTools
