// What each message to a surface or to memory does, by its opcode: buffers, textures that are written, memory
// of the thread group, pointers. Translators find the opcode of an access here, its class everything else.
#pragma once

#include "device/hardware_info.h"
#include "ir/opcodes.h"
#include "native/message_codes.h"
#include "native/opcodes.h"

namespace OXA {

enum class SurfaceAction : uint8_t
{
    Other, // no message to a surface
    Read,
    Write,
    ElementRead, // 1, 2 or 4 bytes for each channel
    ElementWrite,
    BlockRead, // the same bytes for all channels
    SizeQuery,
    Atomic,
    FloatAtomic,      // SecondAtomicOperation; FamD
    HiddenCounter,    // atomic operation on the counter beside a buffer's data
    CounterMessage,   // the same through the stage's data, for all channels at once
    ByteRead,         // bytes of one block
    ByteCompareWrite, // changes those that pass a comparison
};

// What names the place in the surface. One value for each channel, the last one further back where a
// message has gaps.
enum class SurfaceAddress : uint8_t
{
    Nothing,
    Raw,        // byte offset
    Structured, // element, byte offset within it
    Shared,     // byte offset into the memory of the thread group
    Typed1D,
    Typed2D,
    Typed3D,
    Typed1DExtra, // one value more, in the fourth place
    Typed2DExtra,
    Typed3DExtra,
    Multisample2D, // five places, zeros behind the given ones
    Multisample2DArray,
    SharedStrided, // element of the thread group's memory, whose place in it is constant; FamD
    Address64,     // without a binding
    Composite,     // base, element, stride of an element, byte offset within it; FamD
    CompositeAddress64,
};

struct SurfaceAddressForm
{
    uint8_t sources = 0;
    uint8_t places = 0; // in the payload
    bool isTyped = false;
    bool endsWithLast = false; // zeros stand before the last source, not behind it
};
const SurfaceAddressForm& FormOf(SurfaceAddress address);

constexpr bool IsComposite(SurfaceAddress address)
{
    return address == SurfaceAddress::Composite || address == SurfaceAddress::CompositeAddress64;
}

struct SurfaceForm
{
    SurfaceAction action = SurfaceAction::Other;
    SurfaceAddress address = SurfaceAddress::Nothing;
    uint8_t operation = 0; // AtomicOperation, or SecondAtomicOperation
    bool returns = false;  // data, to destination 0

    bool IsAtomic() const
    {
        return action == SurfaceAction::Atomic || action == SurfaceAction::FloatAtomic ||
               action == SurfaceAction::HiddenCounter;
    }
    bool IsSigned() const
    {
        return action == SurfaceAction::Atomic &&
               (operation == static_cast<uint8_t>(AtomicOperation::MaximumSigned) ||
                operation == static_cast<uint8_t>(AtomicOperation::MinimumSigned));
    }
    // Values that an atomic operation takes besides the address.
    uint32_t OperandCount() const;
};
const SurfaceForm& SurfaceFormOf(IROpcode opcode);

// The message that the hardware has for a form.
Generation FirstGenerationOf(const SurfaceForm& form);
DataPortKind PortOf(const SurfaceForm& form, Generation generation);
ReadMessage ReadMessageOf(const SurfaceForm& form);
WriteMessage WriteMessageOf(const SurfaceForm& form, Generation generation, bool isVec4);

enum class SurfacePath : uint8_t
{
    Scalar,
    Vec4,
};

// The same atomic operation elsewhere. None for a combination that no message covers.
IROpcode AtomicOpcode(const SurfaceForm& form, SurfaceAddress address, SurfacePath path);

// Counts up or down: a counter beside the data of its buffer, or one among those that stages share.
IROpcode CounterOpcode(AtomicOperation operation, SurfacePath path, bool isShared);

} // namespace OXA
