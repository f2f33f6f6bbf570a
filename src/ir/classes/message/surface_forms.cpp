/*
 * Packs what is known of surface and memory opcodes into short row tables and unrolls them at
 * compile time into kForms, which is indexed by opcode. SurfaceFormOf reads a form from it, and
 * FirstGenerationOf, PortOf, ReadMessageOf and WriteMessageOf turn that form into what the
 * hardware needs. AtomicOpcode goes the other way, from a form and a new address back to an
 * opcode, through the same atomic rows. Both directions count forward from the first opcode of a
 * group, so these tables and the order of IROpcode have to change together.
 */
#include "ir/classes/message/surface_forms.h"

#include <algorithm>
#include <array>
#include <span>

namespace OXA {
namespace {

using enum IROpcode;
using enum SurfaceAction;
using enum SurfaceAddress;

// One row describes exactly one opcode, so these opcodes may stand anywhere in IROpcode, unlike
// the atomic groups further down.
struct AccessRow
{
    IROpcode opcode;
    SurfaceAction action;
    SurfaceAddress address;
    // Rows that leave this out get the zero value, which says nothing by itself: the action
    // decides whether the operation has a meaning. Here the counter rows fill it in.
    AtomicOperation operation = {};
};

// clang-format off
constexpr AccessRow kAccesses[] = {
    {SurfaceReadResource,               Read,           Raw},
    {SurfaceReadRaw,                    Read,           Raw},
    {SurfaceReadShared,                 Read,           Shared},
    {SurfaceReadResourceStructured,     Read,           Structured},
    {SurfaceReadStructured,             Read,           Structured},
    {SurfaceReadTyped1D,                Read,           Typed1D},
    {SurfaceReadTyped2D,                Read,           Typed2D},
    {SurfaceReadTyped3D,                Read,           Typed3D},
    {SurfaceReadSharedStrided,          Read,           SharedStrided},
    {SurfaceReadTypedMultisample2D,     Read,           Multisample2D},
    {SurfaceReadTypedMultisample2DArray, Read,          Multisample2DArray},
    {SurfaceReadResourceAddress64,      Read,           Address64},
    {SurfaceReadRawAddress64,           Read,           Address64},
    {SurfaceByteRead,                   ByteRead,       Nothing},

    {SurfaceWriteRaw,                   Write,          Raw},
    {SurfaceWriteShared,                Write,          Shared},
    {SurfaceWriteStructured,            Write,          Structured},
    {SurfaceWriteTyped1D,               Write,          Typed1D},
    {SurfaceWriteTyped2D,               Write,          Typed2D},
    {SurfaceWriteTyped3D,               Write,          Typed3D},
    {SurfaceWriteTyped1DExtra,          Write,          Typed1DExtra},
    {SurfaceWriteTyped2DExtra,          Write,          Typed2DExtra},
    {SurfaceWriteTyped3DExtra,          Write,          Typed3DExtra},
    {SurfaceWriteSharedStrided,         Write,          SharedStrided},
    {SurfaceWriteTypedMultisample2D,    Write,          Multisample2D},
    {SurfaceWriteTypedMultisample2DArray, Write,        Multisample2DArray},
    {SurfaceWriteRawAddress64,          Write,          Address64},
    {SurfaceByteCompareWrite,           ByteCompareWrite, Nothing},

    {SurfaceCounterIncrement,           HiddenCounter,  Nothing, AtomicOperation::Increment},
    {SurfaceCounterDecrement,           HiddenCounter,  Nothing, AtomicOperation::PreDecrement},
    {SurfaceCounterAdd,                 CounterMessage, Nothing, AtomicOperation::Add},
    {SurfaceCounterSubtract,            CounterMessage, Nothing, AtomicOperation::Subtract},

    {Vec4BufferReadRaw,                 Read,           Raw},
    {Vec4BufferReadStructured,          Read,           Structured},
    {Vec4SurfaceReadResource,           Read,           Raw},
    {Vec4SurfaceReadResourceStructured, Read,           Structured},
    {Vec4SurfaceReadRaw,                Read,           Raw},
    {Vec4SurfaceReadStructured,         Read,           Structured},
    {Vec4SurfaceReadTyped1D,            Read,           Typed1D},
    {Vec4SurfaceReadTyped2D,            Read,           Typed2D},
    {Vec4SurfaceReadTyped3D,            Read,           Typed3D},
    {Vec4SurfaceReadResourceAddress64,  Read,           Address64},
    {Vec4SurfaceReadRawAddress64,       Read,           Address64},
    {Vec4SurfaceWriteRaw,               Write,          Raw},
    {Vec4SurfaceWriteStructured,        Write,          Structured},
    {Vec4SurfaceWriteTyped1D,           Write,          Typed1D},
    {Vec4SurfaceWriteTyped2D,           Write,          Typed2D},
    {Vec4SurfaceWriteTyped3D,           Write,          Typed3D},
    {Vec4SurfaceWriteRawAddress64,      Write,          Address64},

    {Vec4SurfaceCounterIncrement,       HiddenCounter,  Nothing, AtomicOperation::Increment},
    {Vec4SurfaceCounterDecrement,       HiddenCounter,  Nothing, AtomicOperation::PreDecrement},
    {Vec4SurfaceCounterMessageIncrement, CounterMessage, Nothing, AtomicOperation::Increment},
    {Vec4SurfaceCounterMessageDecrement, CounterMessage, Nothing, AtomicOperation::Decrement},

    {MemoryResourceSize,                SizeQuery,      Nothing},
    {MemoryRead,                        Read,           Raw},
    {MemoryWrite,                       Write,          Raw},
    {MemoryReadAddress64,               Read,           Address64},
    {MemoryWriteAddress64,              Write,          Address64},
    {MemoryReadComposite,               Read,           Composite},
    {MemoryWriteComposite,              Write,          Composite},
    {MemoryReadCompositeAddress64,      Read,           CompositeAddress64},
    {MemoryWriteCompositeAddress64,     Write,          CompositeAddress64},

    {MemoryResourceSizeLowered,         SizeQuery,      Nothing},
    {MemoryReadElementLowered,          ElementRead,    Raw},
    {MemoryReadChannelsLowered,         Read,           Raw},
    {MemoryReadBlockLowered,            BlockRead,      Raw},
    {MemoryWriteElementLowered,         ElementWrite,   Raw},
    {MemoryWriteChannelsLowered,        Write,          Raw},
    {MemoryReadElementAddress64,        ElementRead,    Address64},
    {MemoryReadChannelsAddress64,       Read,           Address64},
    {MemoryWriteElementAddress64,       ElementWrite,   Address64},
    {MemoryWriteChannelsAddress64,      Write,          Address64},
    {MemoryReadElementComposite,        ElementRead,    Composite},
    {MemoryReadChannelsComposite,       Read,           Composite},
    {MemoryWriteElementComposite,       ElementWrite,   Composite},
    {MemoryWriteChannelsComposite,      Write,          Composite},
    {MemoryReadElementCompositeAddress64,   ElementRead,  CompositeAddress64},
    {MemoryReadChannelsCompositeAddress64,  Read,         CompositeAddress64},
    {MemoryWriteElementCompositeAddress64,  ElementWrite, CompositeAddress64},
    {MemoryWriteChannelsCompositeAddress64, Write,        CompositeAddress64},
};

// Atomic operations come in groups of one opcode for each address, of which a row names the first.
constexpr SurfaceAddress kScalarGroup[] = {Raw, Structured, Shared, Typed1D, Typed2D, Typed3D};
// Shared is missing, so the typed places move up by one: Typed1D is place 3 among the scalar
// opcodes but place 2 here. The order must be that of the Vec4 opcodes in IROpcode.
constexpr SurfaceAddress kVec4Group[] = {Raw, Structured, Typed1D, Typed2D, Typed3D};

// Bits that add up to an index into AtomicRow::first. An atomic on the Vec4 path that returns data
// and has a 64-bit address is 1 + 2 + 4 = 7, the last column.
enum AtomicColumn : uint8_t
{
    Returning = 1,
    OnVec4 = 2,
    AtAddress64 = 4,
    ColumnCount = 8,
};

// Stands for up to eight groups of opcodes that share an operation. Both kForms and AtomicOpcode
// expand it, so a row added here works in both directions.
struct AtomicRow
{
    AtomicOperation operation;
    // None marks a column without an opcode, and both users of the table test for it before they
    // count on from the entry. The columns with AtAddress64 name a single opcode, not the start of
    // a group.
    IROpcode first[ColumnCount]; // by the bits of AtomicColumn
    // When false, place 0 of the group is the one that exists, and counting further would land on
    // opcodes that belong to something else.
    bool hasGroups = true;       // otherwise raw buffers only
};

// In each row the upper line holds columns 0 to 3 (plain, returning, Vec4, Vec4 returning) and the
// lower line holds 4 to 7, the same four with 64-bit addresses. Exchange and PreDecrement have
// None in the even columns, as they have no opcode that drops the old value.
constexpr AtomicRow kAtomics[] = {
    {AtomicOperation::And, {
        SurfaceAtomicAndRaw,           SurfaceAtomicAndReturnRaw,           Vec4SurfaceAtomicAndRaw,           Vec4SurfaceAtomicAndReturnRaw,
        SurfaceAtomicAndAddress64,     SurfaceAtomicAndReturnAddress64,     Vec4SurfaceAtomicAndAddress64,     Vec4SurfaceAtomicAndReturnAddress64}},
    {AtomicOperation::Or, {
        SurfaceAtomicOrRaw,            SurfaceAtomicOrReturnRaw,            Vec4SurfaceAtomicOrRaw,            Vec4SurfaceAtomicOrReturnRaw,
        SurfaceAtomicOrAddress64,      SurfaceAtomicOrReturnAddress64,      Vec4SurfaceAtomicOrAddress64,      Vec4SurfaceAtomicOrReturnAddress64}},
    {AtomicOperation::Xor, {
        SurfaceAtomicXorRaw,           SurfaceAtomicXorReturnRaw,           Vec4SurfaceAtomicXorRaw,           Vec4SurfaceAtomicXorReturnRaw,
        SurfaceAtomicXorAddress64,     SurfaceAtomicXorReturnAddress64,     Vec4SurfaceAtomicXorAddress64,     Vec4SurfaceAtomicXorReturnAddress64}},
    {AtomicOperation::Exchange, {
        None,                          SurfaceAtomicExchangeReturnRaw,      None,                              Vec4SurfaceAtomicExchangeReturnRaw,
        None,                          SurfaceAtomicExchangeReturnAddress64, None,                             Vec4SurfaceAtomicExchangeReturnAddress64}},
    {AtomicOperation::Add, {
        SurfaceAtomicAddRaw,           SurfaceAtomicAddReturnRaw,           Vec4SurfaceAtomicAddRaw,           Vec4SurfaceAtomicAddReturnRaw,
        SurfaceAtomicAddAddress64,     SurfaceAtomicAddReturnAddress64,     Vec4SurfaceAtomicAddAddress64,     Vec4SurfaceAtomicAddReturnAddress64}},
    {AtomicOperation::MaximumSigned, {
        SurfaceAtomicMaxSignedRaw,     SurfaceAtomicMaxSignedReturnRaw,     Vec4SurfaceAtomicMaxSignedRaw,     Vec4SurfaceAtomicMaxSignedReturnRaw,
        SurfaceAtomicMaxSignedAddress64, SurfaceAtomicMaxSignedReturnAddress64, Vec4SurfaceAtomicMaxSignedAddress64, Vec4SurfaceAtomicMaxSignedReturnAddress64}},
    {AtomicOperation::MinimumSigned, {
        SurfaceAtomicMinSignedRaw,     SurfaceAtomicMinSignedReturnRaw,     Vec4SurfaceAtomicMinSignedRaw,     Vec4SurfaceAtomicMinSignedReturnRaw,
        SurfaceAtomicMinSignedAddress64, SurfaceAtomicMinSignedReturnAddress64, Vec4SurfaceAtomicMinSignedAddress64, Vec4SurfaceAtomicMinSignedReturnAddress64}},
    {AtomicOperation::MaximumUnsigned, {
        SurfaceAtomicMaxUnsignedRaw,   SurfaceAtomicMaxUnsignedReturnRaw,   Vec4SurfaceAtomicMaxUnsignedRaw,   Vec4SurfaceAtomicMaxUnsignedReturnRaw,
        SurfaceAtomicMaxUnsignedAddress64, SurfaceAtomicMaxUnsignedReturnAddress64, Vec4SurfaceAtomicMaxUnsignedAddress64, Vec4SurfaceAtomicMaxUnsignedReturnAddress64}},
    {AtomicOperation::MinimumUnsigned, {
        SurfaceAtomicMinUnsignedRaw,   SurfaceAtomicMinUnsignedReturnRaw,   Vec4SurfaceAtomicMinUnsignedRaw,   Vec4SurfaceAtomicMinUnsignedReturnRaw,
        SurfaceAtomicMinUnsignedAddress64, SurfaceAtomicMinUnsignedReturnAddress64, Vec4SurfaceAtomicMinUnsignedAddress64, Vec4SurfaceAtomicMinUnsignedReturnAddress64}},
    {AtomicOperation::CompareExchange, {
        SurfaceAtomicCompareExchangeRaw, SurfaceAtomicCompareExchangeReturnRaw, Vec4SurfaceAtomicCompareExchangeRaw, Vec4SurfaceAtomicCompareExchangeReturnRaw,
        SurfaceAtomicCompareExchangeAddress64, SurfaceAtomicCompareExchangeReturnAddress64, Vec4SurfaceAtomicCompareExchangeAddress64, Vec4SurfaceAtomicCompareExchangeReturnAddress64}},
    {AtomicOperation::PreDecrement, {
        None,                          SurfaceAtomicPreDecrementReturnRaw,  None,                              Vec4SurfaceAtomicPreDecrementReturnRaw,
        None,                          SurfaceAtomicPreDecrementReturnAddress64, None,                         Vec4SurfaceAtomicPreDecrementReturnAddress64}, false},
};

// Compute programs have these in one order for each address. The answer may be unused.
constexpr AtomicOperation kMemoryAtomics[] = {
    AtomicOperation::Add,             AtomicOperation::Increment,       AtomicOperation::Subtract,
    AtomicOperation::MaximumSigned,   AtomicOperation::MinimumSigned,   AtomicOperation::MaximumUnsigned,
    AtomicOperation::MinimumUnsigned, AtomicOperation::And,             AtomicOperation::Or,
    AtomicOperation::Xor,             AtomicOperation::Exchange,        AtomicOperation::CompareExchange,
};
// Each row stands for twelve opcodes in a row, one for each entry of kMemoryAtomics in that order.
// Inserting an operation there without the matching opcode in all three groups would shift the
// meaning of those behind it.
constexpr struct
{
    IROpcode first;
    SurfaceAddress address;
} kMemoryAtomicGroups[] = {
    {MemoryAtomicAdd,          Raw},
    {MemoryAtomicAddLowered,   Raw},
    {MemoryAtomicAddAddress64, Address64},
};
// These are spelled out one by one, so nothing depends on how their opcodes are ordered. The rows
// themselves change order between Raw and Address64, which does no harm because each names its
// opcode.
constexpr struct
{
    IROpcode opcode;
    SecondAtomicOperation operation;
    SurfaceAddress address;
} kMemoryFloatAtomics[] = {
    {MemoryAtomicFloatCode2,                    SecondAtomicOperation::Unnamed2,        Raw},
    {MemoryAtomicFloatCode1,                    SecondAtomicOperation::Unnamed1,        Raw},
    {MemoryAtomicCompareExchangeSecond,         SecondAtomicOperation::CompareExchange, Raw},
    {MemoryAtomicFloatCode1Address64,           SecondAtomicOperation::Unnamed1,        Address64},
    {MemoryAtomicFloatCode2Address64,           SecondAtomicOperation::Unnamed2,        Address64},
    {MemoryAtomicCompareExchangeSecondAddress64, SecondAtomicOperation::CompareExchange, Address64},
};

// Counted from the front of kScalarGroup, whose first three entries are Raw, Structured and
// Shared. Reordering that array would change the float atomics too.
constexpr uint32_t kFloatAtomicPlaces = 3; // raw, structured and shared buffers
// As with AtomicRow, the opcode is the one for raw buffers, and those for structured and shared
// memory follow it directly. There are no columns, since these opcodes neither return data nor
// exist on the Vec4 path.
constexpr struct
{
    SecondAtomicOperation operation;
    IROpcode first;
} kFloatAtomics[] = {
    {SecondAtomicOperation::Unnamed1,        SurfaceAtomicFloatFirstRaw},
    {SecondAtomicOperation::Unnamed2,        SurfaceAtomicFloatSecondRaw},
    {SecondAtomicOperation::CompareExchange, SurfaceAtomicCompareExchangeSecondRaw},
};

// Indexed by the value of SurfaceAddress, so the entries must keep the order of the enum; the
// assertion below checks their number, not their order. Typed1DExtra takes 2 sources in 4 places
// with zeros between them, giving x, 0, 0, last. Multisample2D takes 3 sources in 5 places with
// two zeros behind. A composite address takes 4 sources but fills one place.
constexpr SurfaceAddressForm kAddresses[] = {
    /* Nothing */            {},
    /* Raw */                {1, 1},
    /* Structured */         {2, 2},
    /* Shared */             {1, 1},
    /* Typed1D */            {1, 1, true},
    /* Typed2D */            {2, 2, true},
    /* Typed3D */            {3, 3, true},
    /* Typed1DExtra */       {2, 4, true, true},
    /* Typed2DExtra */       {3, 4, true, true},
    /* Typed3DExtra */       {4, 4, true, true},
    /* Multisample2D */      {3, 5, true},
    /* Multisample2DArray */ {4, 5, true},
    /* SharedStrided */      {1, 1},
    /* Address64 */          {1, 1},
    /* Composite */          {4, 1},
    /* CompositeAddress64 */ {4, 1},
};
// clang-format on
static_assert(std::size(kAddresses) == static_cast<size_t>(CompositeAddress64) + 1);

// The addresses in the order in which a column's opcodes follow each other. Only the OnVec4 bit
// matters, so callers may pass a whole column number or just that bit.
constexpr std::span<const SurfaceAddress> GroupOf(uint32_t column)
{
    return column & OnVec4 ? std::span<const SurfaceAddress>(kVec4Group) : kScalarGroup;
}
// Relies on the opcodes of a group being neighbours in IROpcode. Nothing checks this, so callers
// have to keep the count within the group.
constexpr IROpcode Behind(IROpcode first, uint32_t count)
{
    return static_cast<IROpcode>(static_cast<uint32_t>(first) + count);
}

// Runs entirely in the compiler and leaves a constant table, so a lookup costs one index. The
// loops write separate families of opcodes; if two rows ever named the same opcode, the later loop
// would win silently.
constexpr auto kForms = [] {
    // The slot of None is the last one and no row fills it, so it keeps the default action Other.
    // So does the slot of any opcode that no row mentions, which is how opcodes that are not
    // surface messages are told apart.
    std::array<SurfaceForm, static_cast<size_t>(None) + 1> forms{};
    // An index past the end is an error in constant evaluation, so a row with an opcode beyond
    // None stops the build instead of writing outside the table.
    const auto at = [&forms](IROpcode opcode) -> SurfaceForm& { return forms[static_cast<size_t>(opcode)]; };
    // Whether data comes back follows from the action: the three kinds of write return nothing,
    // while reads, size queries and counters do. A new action that writes has to be added to this
    // condition.
    for (const AccessRow& row : kAccesses)
        at(row.opcode) = {row.action, row.address, static_cast<uint8_t>(row.operation),
                          row.action != Write && row.action != ElementWrite &&
                              row.action != ByteCompareWrite};
    for (const AtomicRow& row : kAtomics)
        for (uint32_t column = 0; column < ColumnCount; ++column) {
            // Without this test the loop below would count on from None and write past the end of
            // the table.
            if (row.first[column] == None)
                continue;
            // Starts with Address64, which is right for the upper four columns; the others replace
            // the address for each opcode of the group.
            SurfaceForm form{Atomic, Address64, static_cast<uint8_t>(row.operation),
                             (column & Returning) != 0};
            // With a 64-bit address there is one opcode for each column, so the group must not be
            // walked.
            if (column & AtAddress64) {
                at(row.first[column]) = form;
                continue;
            }
            const std::span<const SurfaceAddress> group = GroupOf(column);
            // For Add in column 3 the group is kVec4Group, so i = 2 gives the third opcode from
            // Vec4SurfaceAtomicAddReturnRaw the address Typed1D. In column 1 the same i would mean
            // Shared.
            for (uint32_t i = 0; i < (row.hasGroups ? group.size() : 1); ++i) {
                form.address = group[i];
                at(Behind(row.first[column], i)) = form;
            }
        }
    // The opcode two behind SurfaceAtomicFloatFirstRaw gets kScalarGroup[2], which is Shared.
    for (const auto& row : kFloatAtomics)
        for (uint32_t i = 0; i < kFloatAtomicPlaces; ++i)
            at(Behind(row.first, i)) = {FloatAtomic, kScalarGroup[i], static_cast<uint8_t>(row.operation),
                                        false};
    // MemoryAtomicAdd + 2, for example, becomes Subtract. They are all marked as returning, so a
    // destination is expected even where its value goes unused.
    for (const auto& group : kMemoryAtomicGroups)
        for (uint32_t i = 0; i < std::size(kMemoryAtomics); ++i)
            at(Behind(group.first, i)) = {Atomic, group.address, static_cast<uint8_t>(kMemoryAtomics[i]),
                                          true};
    for (const auto& row : kMemoryFloatAtomics)
        at(row.opcode) = {FloatAtomic, row.address, static_cast<uint8_t>(row.operation), true};
    return forms;
}();

} // namespace

// The address must be one of the enumerators; the index is not checked.
const SurfaceAddressForm& FormOf(SurfaceAddress address) { return kAddresses[static_cast<size_t>(address)]; }

// Accepts any opcode. The reference points into the constant table and stays valid for the whole
// run.
const SurfaceForm& SurfaceFormOf(IROpcode opcode)
{
    // Values above None are drawn back to the slot of None, whose action is Other, so callers need
    // no range check of their own.
    return kForms[std::min(static_cast<size_t>(opcode), kForms.size() - 1)];
}

// The operation byte belongs to one of two enums, and the action says which. That is why float
// atomics are settled before the value is read as an AtomicOperation.
uint32_t SurfaceForm::OperandCount() const
{
    if (action == FloatAtomic)
        return operation == static_cast<uint8_t>(SecondAtomicOperation::CompareExchange) ? 2 : 1;
    // Counters end here with 0, even though their form carries an operation.
    if (action != Atomic)
        return 0;
    switch (static_cast<AtomicOperation>(operation)) {
    // The value to compare with and the new value.
    case AtomicOperation::CompareExchange:
        return 2;
    // The step is fixed at one, so nothing is passed along.
    case AtomicOperation::Increment:
    case AtomicOperation::PreDecrement:
        return 0;
    default:
        return 1;
    }
}

// The address is looked at before the action, because some addresses set the limit whatever is
// done there. A plain write to Address64 gives FamC, a float atomic there FamD, and a raw ByteRead
// falls through to the second switch and gives FamB.
Generation FirstGenerationOf(const SurfaceForm& form)
{
    switch (form.address) {
    case Address64:
        return form.action == FloatAtomic ? Generation::FamD : Generation::FamC;
    case SharedStrided:
    case Composite:
    case CompositeAddress64:
    case Multisample2D:
    case Multisample2DArray:
        return Generation::FamD;
    default:
        break;
    }
    switch (form.action) {
    case FloatAtomic:
        return Generation::FamD;
    case CounterMessage:
    case ByteRead:
    case ByteCompareWrite:
        return Generation::FamB;
    default:
        return Generation::FamA;
    }
}

// The order of the tests matters. An element read at a composite address must reach
// CompositeSurface before the element rule is tried, and an element access with Address64 is no
// Raw one, so it goes on to the choice by generation.
DataPortKind PortOf(const SurfaceForm& form, Generation generation)
{
    if (form.address == SharedStrided || IsComposite(form.address))
        return DataPortKind::CompositeSurface;
    const bool isElement = form.action == ElementRead || form.action == ElementWrite;
    if (form.action == BlockRead || (isElement && form.address == Raw))
        return DataPortKind::Memory;
    // FamA has no unit of its own for surfaces.
    if (generation != Generation::FamA)
        return DataPortKind::Surface;
    // Addresses without a surface format, Nothing among them, end at Memory, so on FamA a hidden
    // counter goes there as well.
    return FormOf(form.address).isTyped ? DataPortKind::RenderTarget : DataPortKind::Memory;
}

// Meant for forms that read: apart from ElementRead the action is not looked at, and the address
// alone decides. Multisample addresses count as typed.
ReadMessage ReadMessageOf(const SurfaceForm& form)
{
    const bool isAddress64 = form.address == Address64 || form.address == CompositeAddress64;
    // Has to come first, or an element read with a 64-bit address would be taken for an untyped
    // read of whole channels.
    if (form.action == ElementRead)
        return isAddress64 ? ReadMessage::ElementAddress64 : ReadMessage::Element;
    if (isAddress64)
        return ReadMessage::UntypedAddress64;
    return FormOf(form.address).isTyped ? ReadMessage::Typed : ReadMessage::Untyped;
}

// Covers writes and atomics alike. Plain writes, hidden counters and float atomics are settled in
// the switch; integer atomics and counter messages leave it and are chosen by address and path at
// the end.
WriteMessage WriteMessageOf(const SurfaceForm& form, Generation generation, bool isVec4)
{
    const bool isTyped = FormOf(form.address).isTyped;
    const bool isAddress64 = form.address == Address64 || form.address == CompositeAddress64;
    switch (form.action) {
    case Write:
        return isAddress64 ? WriteMessage::UntypedAddress64
               : isTyped   ? WriteMessage::Typed
                           : WriteMessage::Untyped;
    case ElementWrite:
        return isAddress64 ? WriteMessage::ElementAddress64 : WriteMessage::Element;
    // The form of a counter has the address Nothing, so the rules at the end would see an ordinary
    // untyped atomic. That is right for FamA alone; later generations have messages of their own
    // for the counter.
    case HiddenCounter:
        // FamA has a surface for it.
        if (generation == Generation::FamA)
            return WriteMessage::UntypedAtomic;
        return isVec4 ? WriteMessage::Vec4CounterAtomic : WriteMessage::CounterAtomic;
    case FloatAtomic:
        return isAddress64 ? WriteMessage::SecondAtomicAddress64 : WriteMessage::SecondAtomic;
    default:
        break;
    }
    // No 64-bit address is typed in kAddresses, so this test and the next one never compete.
    if (isAddress64)
        return isVec4 ? WriteMessage::Vec4AtomicAddress64 : WriteMessage::AtomicAddress64;
    if (isTyped)
        return isVec4 ? WriteMessage::Vec4TypedAtomic : WriteMessage::TypedAtomic;
    return isVec4 ? WriteMessage::Vec4UntypedAtomic : WriteMessage::UntypedAtomic;
}

// Keeps the operation and the returning of the form but takes the address from the argument;
// form.address is ignored. Add with data returned, at Typed2D on the Vec4 path, is column 3 and
// place 3, so the result is three behind Vec4SurfaceAtomicAddReturnRaw.
IROpcode AtomicOpcode(const SurfaceForm& form, SurfaceAddress address, SurfacePath path)
{
    const bool isVec4 = path == SurfacePath::Vec4;
    const std::span<const SurfaceAddress> group = GroupOf(isVec4 ? OnVec4 : 0);
    // An address outside the group gives the size of the group, which the comparisons below
    // reject. Shared on the Vec4 path thus gives 5 and ends as None.
    const auto place = static_cast<uint32_t>(std::ranges::find(group, address) - group.begin());
    if (form.action == FloatAtomic) {
        const auto row = std::ranges::find(kFloatAtomics, static_cast<SecondAtomicOperation>(form.operation),
                                           [](const auto& atomic) { return atomic.operation; });
        // The table has no Vec4 or returning variants of these, so such a request gives None, not
        // an opcode that drops the answer.
        const bool exists = row != std::end(kFloatAtomics) && !isVec4 && !form.returns;
        return exists && place < kFloatAtomicPlaces ? Behind(row->first, place) : None;
    }
    const auto row =
        std::ranges::find(kAtomics, static_cast<AtomicOperation>(form.operation), &AtomicRow::operation);
    // Operations that only compute memory knows, such as Increment and Subtract, have no row in
    // kAtomics and end here.
    if (form.action != Atomic || row == std::end(kAtomics))
        return None;
    const IROpcode first = row->first[(form.returns ? Returning : 0) | (isVec4 ? OnVec4 : 0) |
                                      (address == Address64 ? AtAddress64 : 0)];
    // Address64 is in neither group, so its place is past the end and must not be used; the column
    // already names the opcode.
    if (first == None || address == Address64)
        return first;
    // Without groups just place 0 passes, which is Raw.
    return place < (row->hasGroups ? group.size() : 1) ? Behind(first, place) : None;
}

// Anything other than Increment counts down, so callers have to pass one of the two directions.
IROpcode CounterOpcode(AtomicOperation operation, SurfacePath path, bool isShared)
{
    // Indexed by Vec4 path, then shared, then down. The shared scalar pair is Add and Subtract
    // while the shared Vec4 pair is Increment and Decrement, so the forms of the results differ in
    // their operation.
    constexpr IROpcode kCounters[2][2][2] = {
        {{SurfaceCounterIncrement, SurfaceCounterDecrement}, {SurfaceCounterAdd, SurfaceCounterSubtract}},
        {{Vec4SurfaceCounterIncrement, Vec4SurfaceCounterDecrement},
         {Vec4SurfaceCounterMessageIncrement, Vec4SurfaceCounterMessageDecrement}}};
    return kCounters[path == SurfacePath::Vec4][isShared][operation != AtomicOperation::Increment];
}

} // namespace OXA
