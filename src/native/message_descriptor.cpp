// Which message types each generation has, and where the fields of a descriptor lie.
#include "native/message_descriptor.h"

#include <iterator>

namespace OXA {
namespace {

// Cuts a value to its width and moves it into place, so an oversized value loses its high bits and
// leaves its neighbours alone: Field(0x1F, 14, 4) sets bits 14 to 17, not 18. The width must stay
// below 32, or the shift that makes the mask is undefined.
constexpr uint32_t Field(uint32_t value, uint32_t shift, uint32_t width)
{
    return (value & ((1u << width) - 1)) << shift;
}
// The bool is widened to an unsigned word before the shift, which keeps a shift by 31 well
// defined.
constexpr uint32_t Flag(bool value, uint32_t shift) { return uint32_t{value} << shift; }

// Sits directly below the response length and above all that the builders put into the lower bits,
// so no type or mode field may reach bit 19.
constexpr uint32_t kHeaderBit = 1u << 19;

// Builds the part that the message kinds share, and the builders OR their own fields into it.
// Payload 2, response 4 and a header give 0x04000000 | 0x00400000 | 0x00080000 = 0x04480000.
uint32_t Shape(MessageShape shape)
{
    // Lengths beyond their fields wrap: the payload holds at most 15 registers and the response at
    // most 31, so a payload of 16 would be sent as 0. Bits 29 and 30 stay clear for builders that
    // put flags there.
    return Field(shape.payload, 25, 4) | Field(shape.response, 20, 5) | (shape.header ? kHeaderBit : 0) |
           Flag(shape.endOfThread, 31);
}

// The type field of a data-port message, whatever the unit. Without a type it reads all ones.
struct MessageType
{
    // Doubles as the mark of an empty table cell. The lookups compare against it, so no real
    // message type may have the code 0xFF.
    uint8_t code = 0xFF;

    constexpr MessageType() = default;
    // These constructors are implicit on purpose of the tables: one row can mix enums of different
    // units. After the conversion just the number is left, so equal codes of two units can no
    // longer be told apart.
    constexpr MessageType(MemoryMessage message) : code(static_cast<uint8_t>(message)) {}
    constexpr MessageType(SurfaceMessage message) : code(static_cast<uint8_t>(message)) {}
    constexpr MessageType(RenderTargetMessage message) : code(static_cast<uint8_t>(message)) {}
    constexpr MessageType(ReadPortMessage message) : code(static_cast<uint8_t>(message)) {}
    constexpr MessageType(CompositeSurfaceMessage message) : code(static_cast<uint8_t>(message)) {}
};

using Port = DataPortKind;
using Memory = MemoryMessage;
using Surface = SurfaceMessage;
using Target = RenderTargetMessage;
using Composite = CompositeSurfaceMessage;
// Marks a message that a generation lacks; the lookups pass over such a cell and go on searching.
constexpr MessageType kNone;

// One message on one port, with its type for three generations. The same message may stand in
// several rows, since it can move between ports: Typed is on the render-target port for FamA and
// on the surface port from FamB on.
struct ReadRow
{
    Port port;
    ReadMessage message;
    MessageType types[3]; // FamA, FamB, FamC
};

// clang-format off
constexpr ReadRow kReads[] = {
    {Port::Memory,         ReadMessage::Block,            {Memory::BlockRead, Memory::BlockRead, Memory::BlockRead}},
    {Port::Memory,         ReadMessage::PairedOffset,     {Memory::PairedOffsetRead, Memory::PairedOffsetRead, Memory::PairedOffsetRead}},
    {Port::Memory,         ReadMessage::Scattered,        {Memory::ScatteredRead, Memory::ScatteredRead, Memory::ScatteredRead}},
    {Port::Memory,         ReadMessage::BlockUnaligned,   {Memory::BlockReadUnaligned, Memory::BlockReadUnaligned, Memory::BlockReadUnaligned}},
    {Port::Memory,         ReadMessage::Element,          {Memory::ElementRead, Memory::ElementRead, Memory::ElementRead}},
    {Port::Memory,         ReadMessage::Untyped,          {Memory::UntypedRead, kNone, kNone}},
    {Port::RenderTarget,   ReadMessage::Block2D,          {Target::Block2DRead, Target::Block2DRead, kNone}},
    {Port::RenderTarget,   ReadMessage::Typed,            {Target::TypedRead, kNone, kNone}},
    {Port::ReadPort,       ReadMessage::Block2D,          {Target::Block2DRead, Target::Block2DRead, Target::Block2DRead}},
    {Port::ReadPort,       ReadMessage::BlockUnaligned,   {Memory::BlockReadUnaligned, Memory::BlockReadUnaligned, Memory::BlockReadUnaligned}},
    {Port::ReadPort,       ReadMessage::FenceReply,       {Memory::BlockRead, Memory::BlockRead, Memory::BlockRead}},
    {Port::BufferReadPort, ReadMessage::Block,            {Memory::BlockRead, Memory::BlockRead, Memory::BlockRead}},
    {Port::BufferReadPort, ReadMessage::PairedOffset,     {Memory::PairedOffsetRead, Memory::PairedOffsetRead, Memory::PairedOffsetRead}},
    {Port::BufferReadPort, ReadMessage::Scattered,        {Memory::ScatteredRead, Memory::ScatteredRead, Memory::ScatteredRead}},
    {Port::BufferReadPort, ReadMessage::BlockUnaligned,   {Memory::BlockReadUnaligned, Memory::BlockReadUnaligned, Memory::BlockReadUnaligned}},
    {Port::Surface,        ReadMessage::Block2D,          {kNone, kNone, Surface::Block2DRead}},
    {Port::Surface,        ReadMessage::Untyped,          {kNone, Surface::UntypedRead, Surface::UntypedRead}},
    {Port::Surface,        ReadMessage::Typed,            {kNone, Surface::TypedRead, Surface::TypedRead}},
    {Port::Surface,        ReadMessage::UntypedAddress64, {kNone, kNone, Surface::UntypedReadAddress64}},
    {Port::Surface,        ReadMessage::ElementAddress64, {kNone, kNone, Surface::ElementReadAddress64}},
    {Port::Surface,        ReadMessage::BlockAddress64,   {kNone, kNone, Surface::BlockReadAddress64}},
};

// Until FamC a write names its message only; the emitter sends it to the right port.
struct WriteRow
{
    // The key of the row. No port stands beside it, so a message needs exactly one row, and its
    // cells may come from different units, as Block2D shows with Target for FamA and Surface
    // afterwards.
    WriteMessage message;
    MessageType types[3];
};

// The cells follow the order FamA, FamB, FamC that ColumnOf counts in. FamD has its own table
// below, so a new write message for that generation belongs there.
constexpr WriteRow kWrites[] = {
    {WriteMessage::Block,               {Memory::BlockWrite, Memory::BlockWrite, Memory::BlockWrite}},
    {WriteMessage::PairedOffset,        {Memory::PairedOffsetWrite, Memory::PairedOffsetWrite, Memory::PairedOffsetWrite}},
    {WriteMessage::Block2D,             {Target::Block2DWrite, Surface::Block2DWrite, Surface::Block2DWrite}},
    {WriteMessage::Scattered,           {Memory::ScatteredWrite, Memory::ScatteredWrite, Memory::ScatteredWrite}},
    {WriteMessage::RenderTarget,        {Target::Write, Target::Write, Target::Write}},
    {WriteMessage::Element,             {Memory::ElementWrite, Memory::ElementWrite, Memory::ElementWrite}},
    {WriteMessage::Untyped,             {Memory::UntypedWrite, Surface::UntypedWrite, Surface::UntypedWrite}},
    {WriteMessage::Typed,               {Target::TypedWrite, Surface::TypedWrite, Surface::TypedWrite}},
    {WriteMessage::UntypedAtomic,       {Memory::UntypedAtomic, Surface::UntypedAtomic, Surface::UntypedAtomic}},
    {WriteMessage::TypedAtomic,         {Target::TypedAtomic, Surface::TypedAtomic, Surface::TypedAtomic}},
    {WriteMessage::Fence,               {Memory::Fence, Memory::Fence, Memory::Fence}},
    {WriteMessage::CounterAtomic,       {kNone, Surface::CounterAtomic, Surface::CounterAtomic}},
    {WriteMessage::Vec4CounterAtomic,   {kNone, Surface::Vec4CounterAtomic, Surface::Vec4CounterAtomic}},
    {WriteMessage::Vec4UntypedAtomic,   {kNone, Surface::Vec4UntypedAtomic, Surface::Vec4UntypedAtomic}},
    {WriteMessage::Vec4TypedAtomic,     {kNone, Surface::Vec4TypedAtomic, Surface::Vec4TypedAtomic}},
    {WriteMessage::UntypedAddress64,    {kNone, kNone, Surface::UntypedWriteAddress64}},
    {WriteMessage::ElementAddress64,    {kNone, kNone, Surface::ElementWriteAddress64}},
    {WriteMessage::AtomicAddress64,     {kNone, kNone, Surface::AtomicAddress64}},
    {WriteMessage::Vec4AtomicAddress64, {kNone, kNone, Surface::Vec4AtomicAddress64}},
    {WriteMessage::BlockAddress64,      {kNone, kNone, Surface::BlockWriteAddress64}},
};
// clang-format on

// FamD gives each message a layout of its own: which control bits it takes, and what stands in the
// low byte.
enum class LowByte : uint8_t
{
    // The low byte holds the binding-table index, cut to 8 bits.
    BindingIndex,
    // The low byte stays zero and the index given by the caller is ignored.
    Nothing,
    // The low byte holds a count taken from the control value's bits from 6 on; LowBits encodes
    // it.
    ElementCount,
};

// Says how DescriptorFamD spreads a control value over the descriptor. A control bit that is
// neither kept nor moved is dropped without notice.
struct ControlForm
{
    // The mask applies before the shift by 8, so the default lets control bits 0 to 5 through to
    // descriptor bits 8 to 13 and holds back a count that starts at bit 6.
    uint8_t kept = 0x3F; // control bits that stay where they are
    // Moved bits: control bit i lies at descriptor bit 8 + moved[i] - 1.
    uint8_t moved[3] = {};
    // Independent of the mask, which is why the element forms exist twice, with an index and with
    // a count.
    LowByte low = LowByte::BindingIndex;
};

constexpr ControlForm kWhole{};
// Three bits are enough for BlockSize, whose largest value is 4.
constexpr ControlForm kBlock{.kept = 0x07};
// Two bits hold the values of ScatteredLanes, 2 and 3, and of PairedSize, 0 and 2.
constexpr ControlForm kLanes{.kept = 0x03};
// Keeps bits 0, 2 and 3: bit 0 tells 16 channels from 8, and bits 2 and 3 carry ElementSize. Four
// bytes on 16 channels is 8 + 1 = 9 and passes unchanged; bit 1 is dropped.
constexpr ControlForm kElement{.kept = 0x0D};
constexpr ControlForm kElement64{.kept = 0x1F};
// Drops control bit 0 as well as the index, so descriptor bits 0 to 8 stay zero for a fence.
constexpr ControlForm kFence{.kept = 0x3E, .low = LowByte::Nothing};
// Nothing stays in place: control bits 0, 1 and 2 go to descriptor bits 8, 11 and 13. A control
// value of 7 becomes 0x100 | 0x800 | 0x2000 = 0x2900.
constexpr ControlForm kTargetRead{.kept = 0, .moved = {1, 4, 6}};
// Bits 0, 1, 4 and 5 stay, bit 2 moves up to descriptor bit 11 and bit 3 is dropped. A control
// value of 0x27 keeps 0x23 and gains bit 11, which gives 0x2B00.
constexpr ControlForm kSecondAtomic{.kept = 0x33, .moved = {0, 0, 4}};
constexpr ControlForm kCounted{.low = LowByte::ElementCount};
constexpr ControlForm kCountedElement{.kept = 0x0D, .low = LowByte::ElementCount};
constexpr ControlForm kCountedElement64{.kept = 0x1F, .low = LowByte::ElementCount};

// A row of FamD's tables, shared by reads and writes. Unlike the older write table it carries the
// port, so a message is found only when the caller names the right one.
template <class Message>
struct RowFamD
{
    Port port;
    Message message;
    MessageType type;
    ControlForm control;
};

// clang-format off
constexpr RowFamD<ReadMessage> kReadsFamD[] = {
    {Port::Memory,           ReadMessage::Block,            Memory::BlockRead,                kBlock},
    {Port::Memory,           ReadMessage::PairedOffset,     Memory::PairedOffsetRead,         kLanes},
    {Port::Memory,           ReadMessage::Scattered,        Memory::ScatteredRead,            kLanes},
    {Port::Memory,           ReadMessage::BlockUnaligned,   Memory::BlockReadUnaligned,       kBlock},
    {Port::Memory,           ReadMessage::Element,          Memory::ElementRead,              kElement},
    {Port::RenderTarget,     ReadMessage::RenderTarget,     Target::Read,                     kTargetRead},
    {Port::ReadPort,         ReadMessage::Block2D,          ReadPortMessage::Block2DRead,     kBlock},
    {Port::ReadPort,         ReadMessage::BlockUnaligned,   ReadPortMessage::Block2DRead,     kBlock},
    {Port::ReadPort,         ReadMessage::FenceReply,       Memory::BlockRead,                kBlock},
    {Port::BufferReadPort,   ReadMessage::Block,            Memory::BlockRead,                kBlock},
    {Port::BufferReadPort,   ReadMessage::PairedOffset,     Memory::PairedOffsetRead,         kBlock},
    {Port::BufferReadPort,   ReadMessage::Scattered,        Memory::ScatteredRead,            kLanes},
    {Port::BufferReadPort,   ReadMessage::BlockUnaligned,   Memory::BlockReadUnaligned,       kBlock},
    {Port::Surface,          ReadMessage::Block2D,          Surface::Block2DRead,             kWhole},
    {Port::Surface,          ReadMessage::Untyped,          Surface::UntypedRead,             kWhole},
    {Port::Surface,          ReadMessage::Typed,            Surface::TypedRead,               kWhole},
    {Port::Surface,          ReadMessage::UntypedAddress64, Surface::UntypedReadAddress64,    kWhole},
    {Port::Surface,          ReadMessage::ElementAddress64, Surface::ElementReadAddress64,    kElement64},
    {Port::Surface,          ReadMessage::BlockAddress64,   Surface::BlockReadAddress64,      kElement64},
    {Port::CompositeSurface, ReadMessage::Element,          Composite::ElementRead,           kCountedElement},
    {Port::CompositeSurface, ReadMessage::Untyped,          Composite::UntypedRead,           kCounted},
    {Port::CompositeSurface, ReadMessage::UntypedAddress64, Composite::UntypedReadAddress64,  kCounted},
    {Port::CompositeSurface, ReadMessage::ElementAddress64, Composite::ElementReadAddress64,  kCountedElement64},
};

// A port and message pair should stand here once, because the search stops at the first match.
// Untyped and element writes have a row for the surface or memory port and another for composite
// surfaces, with different types and low bytes.
constexpr RowFamD<WriteMessage> kWritesFamD[] = {
    {Port::Memory,           WriteMessage::Block,                 Memory::BlockWrite,               kBlock},
    {Port::Memory,           WriteMessage::PairedOffset,          Memory::PairedOffsetWrite,        kLanes},
    {Port::Memory,           WriteMessage::Scattered,             Memory::ScatteredWrite,           kLanes},
    {Port::Memory,           WriteMessage::Element,               Memory::ElementWrite,             kElement},
    {Port::Memory,           WriteMessage::Fence,                 Memory::Fence,                    kFence},
    {Port::RenderTarget,     WriteMessage::RenderTarget,          Target::Write,                    kWhole},
    {Port::Surface,          WriteMessage::Block2D,               Surface::Block2DWrite,            kBlock},
    {Port::Surface,          WriteMessage::Untyped,               Surface::UntypedWrite,            kWhole},
    {Port::Surface,          WriteMessage::Typed,                 Surface::TypedWrite,              kWhole},
    {Port::Surface,          WriteMessage::UntypedAtomic,         Surface::UntypedAtomic,           kWhole},
    {Port::Surface,          WriteMessage::TypedAtomic,           Surface::TypedAtomic,             kWhole},
    {Port::Surface,          WriteMessage::CounterAtomic,         Surface::CounterAtomic,           kWhole},
    {Port::Surface,          WriteMessage::Vec4CounterAtomic,     Surface::Vec4CounterAtomic,       kWhole},
    {Port::Surface,          WriteMessage::Vec4UntypedAtomic,     Surface::Vec4UntypedAtomic,       kWhole},
    {Port::Surface,          WriteMessage::Vec4TypedAtomic,       Surface::Vec4TypedAtomic,         kWhole},
    {Port::Surface,          WriteMessage::UntypedAddress64,      Surface::UntypedWriteAddress64,   kWhole},
    {Port::Surface,          WriteMessage::ElementAddress64,      Surface::ElementWriteAddress64,   kElement64},
    {Port::Surface,          WriteMessage::AtomicAddress64,       Surface::AtomicAddress64,         kWhole},
    {Port::Surface,          WriteMessage::Vec4AtomicAddress64,   Surface::Vec4AtomicAddress64,     kWhole},
    {Port::Surface,          WriteMessage::BlockAddress64,        Surface::BlockWriteAddress64,     kElement64},
    {Port::Surface,          WriteMessage::SecondAtomic,          Surface::SecondAtomic,            kSecondAtomic},
    {Port::Surface,          WriteMessage::Unnamed24,             Surface::Unnamed28,               kSecondAtomic},
    {Port::Surface,          WriteMessage::SecondAtomicAddress64, Surface::SecondAtomicAddress64,   kSecondAtomic},
    {Port::Surface,          WriteMessage::Unnamed26,             Surface::Unnamed30,               kSecondAtomic},
    {Port::CompositeSurface, WriteMessage::Element,               Composite::ElementWrite,          kCountedElement},
    {Port::CompositeSurface, WriteMessage::Untyped,               Composite::UntypedWrite,          kCounted},
    {Port::CompositeSurface, WriteMessage::UntypedAddress64,      Composite::UntypedWriteAddress64, kCounted},
    {Port::CompositeSurface, WriteMessage::ElementAddress64,      Composite::ElementWriteAddress64, kCountedElement64},
};
// clang-format on

// The last message that a generation's table of reads covers; types behind it are zero.
constexpr ReadMessage kLastReads[] = {ReadMessage::Typed, ReadMessage::FenceReply,
                                      ReadMessage::BlockAddress64};

// Turns a generation into an index for the three type columns. It is valid for FamA to FamC; the
// read and write builders turn FamD aside before they look anything up, as it has no column.
uint32_t ColumnOf(Generation generation)
{
    return static_cast<uint32_t>(generation) - static_cast<uint32_t>(Generation::FamA);
}

// Finds the type by port and message. On FamA an Untyped read at the surface port meets an empty
// cell, so the search runs to the end and takes the fallback.
uint32_t ReadType(Generation generation, Port port, ReadMessage message)
{
    const uint32_t column = ColumnOf(generation);
    for (const ReadRow& row : kReads)
        if (row.port == port && row.message == message && row.types[column].code != kNone.code)
            return row.types[column].code;
    // The fallback depends on the numeric order of ReadMessage. Up to the generation's last read
    // it is 0xFF, which the type field cuts to all ones; beyond that it is 0. On FamB,
    // UntypedAddress64 is 11 and the last read is 10, so the result is 0.
    return message <= kLastReads[column] ? kNone.code : 0;
}

// Searches by message alone, since the descriptor of these generations doesn't depend on the port.
uint32_t WriteType(Generation generation, WriteMessage message)
{
    for (const WriteRow& row : kWrites)
        if (row.message == message && row.types[ColumnOf(generation)].code != kNone.code)
            return row.types[ColumnOf(generation)].code;
    // A write that the generation lacks yields type 0, not all ones as for most reads.
    // CounterAtomic on FamA ends here.
    return 0;
}

// Puts together the layout of the older generations: index in bits 0 to 7, control in 8 to 13,
// type from 14. Payload 1, response 1, control 3 and index 5 give 0x02100305, to which the type is
// added.
uint32_t DataPortDescriptor(Generation generation, MessageShape shape, uint32_t type, uint32_t control,
                            uint32_t bindingIndex)
{
    // FamC's type field reaches up to bit 18, just under the header bit. With 4 bits, bit 18 stays
    // clear, and this also holds for FamD when an output write comes through here.
    const uint32_t typeBits = generation == Generation::FamC ? 5 : 4;
    return Shape(shape) | Field(type, 14, typeBits) | Field(control, 8, 6) | Field(bindingIndex, 0, 8);
}

// Fills the low byte of a FamD descriptor from either the index or the control value, never from
// both.
uint32_t LowBits(LowByte low, uint32_t control, uint32_t bindingIndex)
{
    switch (low) {
    case LowByte::BindingIndex:
        return Field(bindingIndex, 0, 8);
    case LowByte::ElementCount:
        // Bit 7 marks the count, which is stored less one: four elements arrive as 4 << 6 and
        // become 0x83. The range is 1 to 128; a count of 0 wraps round to 0xFF, the same as 128.
        return 0x80 | Field((control >> 6) - 1, 0, 7);
    case LowByte::Nothing:
        break;
    }
    return 0;
}

// Zero for a message that the port doesn't know.
template <class Message, size_t Count>
uint32_t DescriptorFamD(const RowFamD<Message> (&rows)[Count], MessageShape shape, Port port, Message message,
                        uint32_t control, uint32_t bindingIndex)
{
    // Both the port and the message must match. The table is passed as an array reference, so its
    // length comes from the type and rows can be added without a change here.
    for (const RowFamD<Message>& row : rows) {
        if (row.port != port || row.message != message)
            continue;
        // Composite surfaces have their type one bit higher, which leaves bit 14 clear.
        const uint32_t typeShift = port == Port::CompositeSurface ? 15 : 14;
        // The type isn't cut to a width here, so codes in the tables must fit below the header
        // bit. The control value is masked first, which keeps count bits from 6 on out of the
        // type.
        uint32_t descriptor = Shape(shape) | static_cast<uint32_t>(row.type.code) << typeShift |
                              (control & row.control.kept) << 8 |
                              LowBits(row.control.low, control, bindingIndex);
        // The index of the array is the control bit and the entry is its target plus one, so that
        // zero can mean "not moved". An entry of 4 gives 7 + 4 = descriptor bit 11.
        for (uint32_t bit = 0; bit < std::size(row.control.moved); ++bit)
            if (row.control.moved[bit])
                descriptor |= Field(control >> bit, 7 + row.control.moved[bit], 1);
        return descriptor;
    }
    // Even the lengths are missing here, whereas older generations wrap the shape round a type
    // they don't have.
    return 0;
}

// Shared by scratch reads and writes. Scratch messages have no binding-table index: the offset
// takes the low 12 bits, followed by the block code, the mode and the wide flag.
uint32_t ScratchDescriptor(MessageShape shape, bool wide, uint32_t mode, uint32_t blockCode, uint32_t offset)
{
    // Bit 18 is set for reads and writes alike, and bit 17 is left clear for the write builder. An
    // offset above 4095 wraps, so 4096 would address 0.
    return Shape(shape) | 1u << 18 | Flag(wide, 16) | Field(mode, 14, 2) | Field(blockCode, 12, 2) |
           Field(offset, 0, 12);
}

} // namespace

uint32_t CMessageDescriptorBuilder::BuildReadDescriptor(MessageShape shape, DataPortKind port,
                                                        ReadMessage message, uint32_t control,
                                                        uint32_t bindingIndex) const
{
    // Must come before ReadType, whose table has no column for FamD.
    if (generation_ == Generation::FamD)
        return DescriptorFamD(kReadsFamD, shape, port, message, control, bindingIndex);
    return DataPortDescriptor(generation_, shape, ReadType(generation_, port, message), control,
                              bindingIndex);
}

uint32_t CMessageDescriptorBuilder::BuildWriteDescriptor(MessageShape shape, DataPortKind port,
                                                         WriteMessage message, uint32_t control,
                                                         uint32_t bindingIndex) const
{
    if (generation_ == Generation::FamD)
        return DescriptorFamD(kWritesFamD, shape, port, message, control, bindingIndex);
    // The port is dropped here: WriteType picks the type from the message, and the caller has to
    // send it to the fitting unit.
    return DataPortDescriptor(generation_, shape, WriteType(generation_, message), control, bindingIndex);
}

uint32_t CMessageDescriptorBuilder::BuildOutputWriteDescriptor(MessageShape shape, uint32_t control,
                                                               uint32_t bindingIndex, bool half) const
{
    // The shape is a copy, so clearing the response leaves the caller's value alone. An output
    // write thus never announces returned registers, whatever was passed in.
    shape.response = 0;
    // Skips the tables, because their render-target rows hold this same type for all four
    // generations. The half flag is ignored before FamC.
    return DataPortDescriptor(generation_, shape, MessageType(Target::Write).code, control, bindingIndex) |
           Flag(half && generation_ >= Generation::FamC, 30);
}

uint32_t CMessageDescriptorBuilder::BuildScratchReadDescriptor(MessageShape shape, bool wide, uint32_t mode,
                                                               uint32_t blockCode, uint32_t offset) const
{
    return ScratchDescriptor(shape, wide, mode, blockCode, offset);
}

uint32_t CMessageDescriptorBuilder::BuildScratchWriteDescriptor(MessageShape shape, bool wide, uint32_t mode,
                                                                uint32_t blockCode, uint32_t offset) const
{
    // Bit 17 alone tells a write from a read; the common part never sets it.
    return ScratchDescriptor(shape, wide, mode, blockCode, offset) | 1u << 17;
}

// The index, sampler, message and lane fields fill bits 0 to 18 without a gap. A sampler number
// has 4 bits, so 16 would wrap to 0.
uint32_t CMessageDescriptorBuilder::BuildSamplerDescriptor(MessageShape shape, SamplerLanes lanes,
                                                           SamplerMessage message, uint32_t sampler,
                                                           uint32_t bindingIndex, bool halfResponse) const
{
    const uint32_t lanesCode = static_cast<uint32_t>(lanes);
    // Two bits of the lanes code go here, which covers values up to 3. Before FamC that is all
    // there is: Lanes8Half, 5, would come out as 1, the same as Lanes8.
    const uint32_t common = Shape(shape) | Field(lanesCode, 17, 2) |
                            Field(static_cast<uint32_t>(message), 12, 5) | Field(sampler, 8, 4) |
                            Field(bindingIndex, 0, 8);
    if (generation_ < Generation::FamC)
        return common;
    // The third bit of the lanes code stands apart at bit 29, above the payload length.
    // Lanes16Half, 6, sets bit 18 through its low part 2 and bit 29 through its high part 1.
    return common | Field(lanesCode >> 2, 29, 1) | Flag(halfResponse, 30);
}

uint32_t CMessageDescriptorBuilder::BuildExtendedDescriptor(uint32_t type, bool flag, uint32_t kind,
                                                            uint32_t variant, uint32_t control) const
{
    if (generation_ < Generation::FamC)
        return 0;
    // This word carries no shape, so its fields may use the bits where lengths stand elsewhere.
    // Bit 22 belongs to no field and stays clear.
    return Field(type, 28, 4) | Flag(flag, 27) | Field(kind, 25, 2) | Field(variant, 23, 2) |
           Field(control, 0, 22);
}

uint32_t CMessageDescriptorBuilder::BuildStageDataDescriptor(MessageShape shape, StageDataOperation operation,
                                                             uint32_t offset, StageDataFlags flags) const
{
    // FamC has more operations, so everything above them moved up by one bit.
    const uint32_t moved = generation_ >= Generation::FamC ? 1 : 0;
    // The header is forced on in the local copy, so callers needn't set it. The payload length is
    // taken as given.
    shape.header = true;
    // ScalarRead, 8, needs the fourth operation bit and would be cut to 0, Vec4Write, before FamC.
    // With offset 2 the offset field adds 0x10 on FamA and 0x20 on FamC. The side-effect flag must
    // go once the fields have moved, because bit 15 then holds the slot flag.
    return Shape(shape) | Field(static_cast<uint32_t>(operation), 0, 3 + moved) |
           Field(offset, 3 + moved, 11) | Flag(flags.slot, 14 + moved) | Flag(flags.descriptor, 16 + moved) |
           Flag(flags.sideEffect && !moved, 15);
}

uint32_t CMessageDescriptorBuilder::BuildThreadEndDescriptor() const
{
    // The same word on each generation: one register sent, nothing returned, end of thread, and
    // bit 4. Together that is 0x82000010.
    return Shape({.payload = 1, .endOfThread = true}) | Flag(true, 4);
}

uint32_t CMessageDescriptorBuilder::BuildSharedFunctionDescriptor(MessageShape shape, uint32_t type,
                                                                  uint32_t mode, uint32_t control,
                                                                  uint32_t form, uint32_t bindingIndex) const
{
    // The arguments don't follow the order of the bits: upwards from the index come control, form,
    // type and mode, ending at bit 16.
    return Shape(shape) | Field(type, 13, 2) | Field(mode, 15, 2) | Field(control, 8, 3) |
           Field(form, 11, 2) | Field(bindingIndex, 0, 8);
}

uint32_t CMessageDescriptorBuilder::BuildGatewayDescriptor(MessageShape shape, GatewayFunction function) const
{
    // Bit 15 follows from the response length, so a caller that wants no answer just leaves that
    // at zero. A barrier with payload 1 and no response is 0x02008004.
    return Shape(shape) | Flag(shape.response == 0, 15) | Flag(function == GatewayFunction::Unnamed3, 14) |
           Field(static_cast<uint32_t>(function), 0, 3);
}

uint32_t CMessageDescriptorBuilder::BuildInterpolationDescriptor(MessageShape shape, bool upperPixels,
                                                                 bool wide, InterpolationMode mode,
                                                                 bool isLinear, uint32_t position) const
{
    // The position goes in unchecked, whatever the mode, so callers leave it at 0 where the mode
    // has none. Sample 3 is passed as 0x30 and gives 0x1030 with mode Sample, before the shape and
    // flags.
    return Shape(shape) | Flag(upperPixels, 11) | Flag(wide, 16) | Field(static_cast<uint32_t>(mode), 12, 2) |
           Flag(isLinear, 14) | Field(position, 0, 8);
}

} // namespace OXA
