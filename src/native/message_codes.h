// Every code that stands in a message descriptor, by name.
#pragma once

#include <cstdint>

namespace OXA {

// What a read asks of a data port. Each generation has its own message types for these.
enum class ReadMessage : uint8_t
{
    Block = 0,             // consecutive registers at an offset in 16-byte units
    PairedOffset = 1,      // 16 bytes for each half of a register, two offsets
    Block2D = 2,           // two-dimensional block
    Scattered = 3,         // one 32-bit value per channel
    BlockUnaligned = 6,    // consecutive registers at a byte offset
    Element = 7,           // one element of 1, 2 or 4 bytes per channel
    Untyped = 8,           // up to four 32-bit values per channel of a buffer
    Typed = 9,             // texel of a typed surface per channel
    FenceReply = 10,       // read that returns once earlier writes are done, used after a fence
    UntypedAddress64 = 11, // up to four 32-bit values per channel at 64-bit addresses
    ElementAddress64 = 12, // one element per channel at 64-bit addresses
    BlockAddress64 = 13,   // consecutive registers at a 64-bit address
    RenderTarget = 15,     // current values of an output target; FamD
};

// What a write or an atomic operation asks of a data port.
enum class WriteMessage : uint8_t
{
    Block = 0,                // consecutive registers at an offset in 16-byte units
    PairedOffset = 1,         // 16 bytes for each half of a register, two offsets
    Block2D = 2,              // two-dimensional block
    Scattered = 3,            // one 32-bit value per channel
    RenderTarget = 4,         // pixel output write
    Element = 8,              // one element of 1, 2 or 4 bytes per channel
    Untyped = 9,              // up to four 32-bit values per channel to a buffer
    Typed = 10,               // texel of a typed surface per channel
    UntypedAtomic = 11,       // atomic operation on a buffer
    TypedAtomic = 12,         // atomic operation on a typed surface
    Fence = 13,               // memory fence
    CounterAtomic = 14,       // atomic update of a surface's hidden counter
    Vec4CounterAtomic = 15,   // as CounterAtomic, vec4 payload
    Vec4UntypedAtomic = 16,   // as UntypedAtomic, vec4 payload
    Vec4TypedAtomic = 17,     // as TypedAtomic, vec4 payload
    UntypedAddress64 = 18,    // up to four 32-bit values per channel at 64-bit addresses
    ElementAddress64 = 19,    // one element per channel at 64-bit addresses
    AtomicAddress64 = 20,     // atomic operation at 64-bit addresses
    Vec4AtomicAddress64 = 21, // as AtomicAddress64, vec4 payload
    BlockAddress64 = 22,      // consecutive registers at a 64-bit address
    SecondAtomic = 23,        // see SecondAtomicOperation; FamD
    Unnamed24 = 24,
    SecondAtomicAddress64 = 25, // as SecondAtomic at 64-bit addresses; FamD
    Unnamed26 = 26,
};

// Message types of MessageTarget::Memory and, for reads, of the two read ports.
enum class MemoryMessage : uint8_t
{
#define MEMORY_MESSAGE(name, code, effect) name = code,
#include "native/messages.def"
};

// Message types of MessageTarget::Surface.
enum class SurfaceMessage : uint8_t
{
#define SURFACE_MESSAGE(name, code, effect) name = code,
#include "native/messages.def"
};

// Message types of MessageTarget::CompositeSurface.
enum class CompositeSurfaceMessage : uint8_t
{
#define COMPOSITE_SURFACE_MESSAGE(name, code, effect) name = code,
#include "native/messages.def"
};

// Message types of MessageTarget::RenderTarget.
enum class RenderTargetMessage : uint8_t
{
#define RENDER_TARGET_MESSAGE(name, code, effect) name = code,
#include "native/messages.def"
};

// Message types of FamD's read-only port that no other port shares.
enum class ReadPortMessage : uint8_t
{
#define READ_PORT_MESSAGE(name, code, effect) name = code,
#include "native/messages.def"
};

// How colours and pixels lie in the payload of a pixel output write.
enum class RenderTargetForm : uint8_t
{
    Lanes16 = 0,           // 16 pixels, one set of colours
    Lanes16Replicated = 1, // 16 pixels, one register of colour for all
    DualSourceLow = 2,     // 8 pixels, two sets of colours, lower half of the pixels
    DualSourceHigh = 3,    // 8 pixels, two sets of colours, upper half of the pixels
    Lanes8 = 4,            // 8 pixels, one set of colours
};

// Message types of MessageTarget::Sampler.
enum class SamplerMessage : uint8_t
{
#define SAMPLER_MESSAGE(name, code, effect) name = code,
#include "native/messages.def"
};

// Channels and parameter width of a sampler message.
enum class SamplerLanes : uint8_t
{
    Vec4 = 0,            // two vertices, a component in each channel
    Lanes8 = 1,          // 8 channels
    Lanes16 = 2,         // 16 channels
    ExtendedMessage = 3, // used by FamC's extended and fence messages
    Lanes8Half = 5,      // 8 channels, 16-bit parameters
    Lanes16Half = 6,     // 16 channels, 16-bit parameters
};

// What an atomic message does to memory.
enum class AtomicOperation : uint8_t
{
    And = 1,              // bitwise and
    Or = 2,               // bitwise or
    Xor = 3,              // bitwise exclusive or
    Exchange = 4,         // writes the new value
    Increment = 5,        // adds 1
    Decrement = 6,        // subtracts 1, returns the old value
    Add = 7,              // integer addition
    Subtract = 8,         // integer subtraction
    MaximumSigned = 10,   // signed maximum
    MinimumSigned = 11,   // signed minimum
    MaximumUnsigned = 12, // unsigned maximum
    MinimumUnsigned = 13, // unsigned minimum
    CompareExchange = 14, // writes the new value when memory equals the compare value
    PreDecrement = 15,    // subtracts 1, returns the new value
};

// Control bit of every atomic message whose answer something reads.
constexpr uint32_t kAtomicReturns = 32;

// The operations of WriteMessage::SecondAtomic.
enum class SecondAtomicOperation : uint8_t
{
    Unnamed1 = 1,
    Unnamed2 = 2,
    CompareExchange = 3, // second form of compare and exchange
};

// Operations of MessageTarget::StageData.
enum class StageDataOperation : uint8_t
{
    Vec4Write = 0,        // vec4 write of several data registers
    Vec4WritePatched = 1, // vec4 write of one data register, its header patched
    Vec4Read = 2,         // vec4 read, header not patched; no emitter uses it
    Vec4ReadPatched = 3,  // vec4 read, its header patched
    Unnamed4 = 4,
    CounterIncrement = 5, // adds 1 to a counter, returns the old value
    CounterAdd = 6,       // adds the header's dword 2 to a counter, returns the old value
    ScalarWrite = 7,      // write of the scalar path; FamC, FamD
    ScalarRead = 8,       // read of the scalar path; FamC, FamD
};

// Functions of MessageTarget::Gateway.
enum class GatewayFunction : uint8_t
{
    Unnamed3 = 3,
    Barrier = 4, // thread-group barrier
};

// Which weights MessageTarget::InterpolationWeights returns.
enum class InterpolationMode : uint8_t
{
    PixelOffset = 0,    // weights at an immediate x, y offset from the pixel
    Sample = 1,         // weights at the position of a sample
    Centroid = 2,       // weights at the centroid
    PerPixelOffset = 3, // weights at an x, y offset given for each pixel
};

// Control values of block messages.
enum class BlockSize : uint8_t
{
    Bytes16 = 0,  // half a register
    Bytes32 = 2,  // one register
    Bytes64 = 3,  // two registers
    Bytes128 = 4, // four registers
};

// The largest block within a run of registers.
constexpr uint32_t LargestBlock(uint32_t registers) { return registers >= 4 ? 4 : registers >= 2 ? 2 : 1; }
constexpr BlockSize BlockSizeOf(uint32_t registers)
{
    return registers == 4 ? BlockSize::Bytes128 : registers == 2 ? BlockSize::Bytes64 : BlockSize::Bytes32;
}

// Control bits 4 and 5 of untyped surface messages.
enum class SurfaceLanes : uint8_t
{
    Vec4 = 0,    // two vertices of four components
    Lanes16 = 1, // 16 channels
    Lanes8 = 2,  // 8 channels
};

// Control values of element messages for 8 channels; 16 channels add 1.
enum class ElementSize : uint8_t
{
    Bytes1 = 0, // 1 byte per channel
    Bytes2 = 4, // 2 bytes per channel
    Bytes4 = 8, // 4 bytes per channel
};

// Control values of messages with paired offsets.
enum class PairedSize : uint8_t
{
    Bytes16 = 0, // at each offset: one register in all
    Bytes64 = 2, // four registers in all
};

// Control values of scattered messages.
enum class ScatteredLanes : uint8_t
{
    Lanes8 = 2,  // 8 channels
    Lanes16 = 3, // 16 channels
};

} // namespace OXA
