// Memory that a program reaches through addresses in registers.
//
// On FamA and FamB an address has two parts: component x is the byte in a buffer, y the buffer's place in the
// binding table. Later chips have one space for all buffers, where an address is a number of 32 bits in x, or
// of 64 in x and y. Components z and w repeat the two.
//
// The memory of the thread group and that of a single lane are buffers of their own, which count their bytes
// from zero. In programs with pointers that may lead anywhere they are windows of the address space, too.
#pragma once

#include "ir/classes/message/memory_message.h"
#include "translate/scalar/operation.h"

namespace OXA {

bool HasAddressSpace(const ScalarOperation& op);
bool HasWideAddresses(const ScalarOperation& op);

// Whether addresses of this memory lie in a window.
bool HasWindow(const ScalarOperation& op, ILRegister memory);
// Adds the window's begin to the address.
void EnterWindow(ScalarOperation& op, ILRegister memory, uint32_t address);
// Sets the flag for addresses in the window. How far they lie behind its begin goes to `distance`.
void TestWindow(ScalarOperation& op, ILRegister memory, const IRValue& address, uint32_t distance);

// Where a message goes.
struct PointedPlace
{
    std::optional<uint32_t> binding; // nothing: component y of the address
    IRValue address;
    uint32_t header; // its register
    bool isWide = false;
    ILRegister memory = ILRegister::Pointer; // as messages have it
};
PointedPlace FindPlace(ScalarOperation& op, ILRegister memory, const IRValue& address, SurfaceAction action);

// An element of an array that begins at the address: the sum of all bytes leads to it.
struct PointedElement
{
    IRValue index = 0;
    uint32_t stride = 1;
    uint32_t offset = 0; // within the element
};

struct PointerAccess
{
    IROpcode opcode; // the form with 32 bits for an address
    MemoryAccess form = {};
    IRValue address = 0;
    std::optional<PointedElement> element = {}; // FamD
    std::optional<uint32_t> predicate = {};     // the component whose flag it asks

    IRValue data[kChannelCount] = {0, 0, 0, 0}; // component x of each
    uint32_t dataCount = 0;
    void Add(const IRValue& value) { data[dataCount++] = value; }
};

// For all lanes. What is read goes to the components of `into`. Where only an address tells whether it means
// the thread group's memory, both have their messages, in the arms of a branch.
void AccessMemory(ScalarOperation& op, ILRegister memory, const PointerAccess& access, uint32_t into);

} // namespace OXA
