/*
 * Brings surface accesses and memory messages into one form, so that passes can compare and widen
 * them without knowing the message. FindDwordAccess picks out the accesses that fit.
 * DescribeDwordAccess builds on it: it takes the address apart into base, scaled index and
 * constant, puts the first two into the key and turns the constant into a range of dwords. Once a
 * pass has chosen a group, with MayBeginTogether guarding the bounds, CreateDwordAccess makes the
 * wider message and SetPlace gives it an address.
 */
#include "passes/memory/dword_access.h"

#include "ir/classes/message/memory_message.h"
#include "ir/classes/message/surface_access.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "passes/analysis/number_bounds.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;
using enum SurfaceAddress;

constexpr uint32_t kDwordBytes = 4;

bool MovesDwords(const SurfaceForm& form)
{
    return form.action == SurfaceAction::Read || form.action == SurfaceAction::Write;
}

std::optional<SDwordAccess> FindSurfaceAccess(const CIRSurfaceAccess& ir)
{
    const SurfaceForm& form = ir.Form();
    const bool countsBytes = form.address == Raw || form.address == Structured || form.address == Shared ||
                             form.address == SharedStrided || form.address == Address64;
    if (!MovesDwords(form) || !countsBytes || ir.access.isPredicated || ir.access.isSingleLane ||
        ir.access.isChecked)
        return {};
    // The comparison is itself the number of the source: 1 for structured accesses, 0 for the
    // others. Source 0 of a structured access thus ends up in the key with the remaining sources.
    return SDwordAccess{.components = ir.access.components,
                        .registersPerValue = static_cast<uint8_t>(ir.RegistersPerValue()),
                        .addressSource = form.address == Structured,
                        .hasWideAddress = form.address == Address64,
                        .stride = form.address == SharedStrided ? ir.access.stride : 0u,
                        .offset = ir.access.offset,
                        .firstData = ir.FirstDataSource(),
                        .dataCount = ir.DataCount()};
}

std::optional<SDwordAccess> FindMemoryAccess(const CIRMemoryMessage& ir)
{
    const SurfaceForm& form = ir.Form();
    const bool countsBytes = form.address == Raw || form.address == Address64;
    if (ir.IsGeneral() || !MovesDwords(form) || !countsBytes || ir.access.isPredicated ||
        ir.access.isSingleLane)
        return {};
    return SDwordAccess{.components = ir.access.components,
                        .registersPerValue = static_cast<uint8_t>(ir.RegistersPerValue()),
                        .addressSource = ir.AddressSource(),
                        .hasWideAddress = form.address == Address64,
                        .firstData = ir.FirstDataSource(),
                        .dataCount = ir.DataCount()};
}

// --- Addresses: base + index * scale + added

struct ByteAddress
{
    SIRSource base;
    SIRSource index;
    uint32_t scale = 1;
    uint32_t added = 0;
};

// An operation that gives source 0 * factor + added.
struct Scaling
{
    uint32_t factor;
    uint32_t added = 0;
};

// Tells how the result follows from source 0 if the other operands are constant. Some of these
// instructions have several results, so the register that the address reads must be the one that
// the factor applies to.
std::optional<Scaling> ScalingOf(const CPass& pass, const CIRInstruction& ir, uint32_t result)
{
    const auto scale = [&](uint32_t factor, uint32_t addedSource) -> std::optional<Scaling> {
        const std::optional<uint32_t> added = pass.GetConstantSourceValue(ir, addedSource);
        return added ? std::optional(Scaling{factor, *added}) : std::nullopt;
    };
    const std::optional<uint32_t> constant =
        ir.SourceCount() > 1 ? pass.GetConstantSourceValue(ir, 1) : std::nullopt;
    switch (ir.opcode) {
    case ScalarShiftLeft:
    case ScalarShiftLeftAlternate:
        // Only the low five bits of the shift count: 4 gives the factor 16, and 33 gives 2.
        if (constant)
            return Scaling{1u << (*constant & 31)};
        break;
    case ScalarMultiplyWideS32:
    case ScalarMultiplyWideU32:
        if (constant && ir.Destination(1).IsRegister(result))
            return Scaling{*constant};
        break;
    case ScalarMultiplyAddS32:
    case ScalarMultiplyAddU32:
        if (constant && ir.Destination(0).IsRegister(result))
            return scale(*constant, 2);
        break;
    case ScalarMultiplyAddS32ByS16:
        // The constant is a signed word. 0xFFFE means -2 and becomes the factor 0xFFFFFFFE, which
        // gives the same product in 32 bits.
        if (constant)
            return scale(static_cast<uint32_t>(static_cast<int16_t>(*constant)), 2);
        break;
    // An offset that wraps around leads to no memory, so that widening may be ignored.
    case ScalarS32ToS64:
    case ScalarU32ToS64:
        return Scaling{1};
    default:
        break;
    }
    return {};
}

// A sum with an immediate isn't split here, as constants are what FindBase takes off.
bool IsSum(const CIRInstruction& ir)
{
    return (ir.opcode == ScalarAddS32 || ir.opcode == ScalarAddS64) && !ir.Source(1).isImmediate &&
           !ir.Source(0).HasModifier() && !ir.Source(1).HasModifier();
}

ByteAddress FindAddress(const CPass& pass, const CIRInstruction& access, uint32_t addressSource,
                        KnownBases& known)
{
    ByteAddress address;
    SIRSource read = access.Source(addressSource);
    // Each round takes off constants, then one scaling or one sum. For ((i + 2) << 4) + 8, the
    // first round finds 8 and the factor 16, and the second adds 16 * 2. That leaves the index i,
    // the scale 16 and 40 added bytes.
    for (;;) {
        int32_t added = 0;
        address.index = FindBase(pass, access, read, added, &known);
        address.added += address.scale * static_cast<uint32_t>(added);
        const CIRInstruction* const definition = pass.DefinitionOf(address.index);
        // The search goes past a definition only if it runs for the same lanes as the access and
        // its sources still have the same values there. Otherwise the definition's result remains
        // the index.
        if (!definition || !ReadsPlainRegister(address.index) || definition->width != access.width ||
            definition->channelGroup != access.channelGroup || definition->IsPredicated() ||
            definition->TiedSourceCount() != 0 || definition->Destination(0).saturate ||
            !pass.FindsSameValues(*definition, access))
            break;
        if (const std::optional<Scaling> scaling = ScalingOf(pass, *definition, address.index.reg)) {
            // The scale becomes SReadKey::further, where 0 has another meaning.
            if (definition->Source(0).HasModifier() || address.scale * scaling->factor == 0)
                break;
            // Uses the scale found before this operation, so it has to come before the scale is
            // updated.
            address.added += address.scale * scaling->added;
            address.scale *= scaling->factor;
            read = definition->Source(0);
        } else if (IsSum(*definition) && address.scale == 1 && !address.base.IsRegister()) {
            // Pointers are the same for all lanes, indices are not.
            const uint32_t base = definition->Source(1).elementSelected;
            // The base is added without a factor, which is why a sum counts only while the scale
            // is 1. Source 1 becomes the base if it is a single element, otherwise source 0 does,
            // and the search goes on in the other one.
            address.base = definition->Source(base);
            read = definition->Source(1 - base);
        } else {
            break;
        }
    }
    // Places in front of the address may lie outside of the buffer, and mustn't share a message with those
    // inside: such an access keeps its address as it is.
    if (address.added <= INT32_MAX)
        return address;
    // An added -4 arrives here as 0xFFFFFFFC. The whole address then becomes the index, with scale
    // 1 and nothing added.
    ByteAddress asItIs;
    asItIs.index = access.Source(addressSource);
    return asItIs;
}

} // namespace

std::optional<SDwordAccess> FindDwordAccess(const CIRInstruction& ir)
{
    switch (ir.kind) {
    case IRKind::SurfaceRead:
    case IRKind::SurfaceWrite:
        return FindSurfaceAccess(As<CIRSurfaceAccess>(ir));
    case IRKind::MemoryMessage:
        return FindMemoryAccess(As<CIRMemoryMessage>(ir));
    default:
        return {};
    }
}

// After false, key and range may be filled in part and mean nothing.
bool DescribeDwordAccess(const CPass& pass, const CIRInstruction& ir, SReadKey& key, SReadRange& range,
                         KnownBases& known)
{
    const std::optional<SDwordAccess> access = FindDwordAccess(ir);
    if (!access || access->components == 0 || ir.TiedSourceCount() != 0)
        return false;
    key = CMergeReadsPass::KeyOf(ir);
    key.resourceSlot = As<CIRMessage>(ir).GetResourceSlot();

    ByteAddress address;
    const SIRSource& source = ir.Source(access->addressSource);
    if (access->stride != 0) { // only other parts of the same structure are neighbours
        address.index = source;
        address.scale = access->stride;
        address.added = access->offset;
    } else if (source.isImmediate) {
        address.added = source.Immediate();
    } else {
        address = FindAddress(pass, ir, access->addressSource, known);
    }
    // Places are counted in dwords, so the bytes must be a multiple of 4. The limit also leaves
    // room in an int32_t for the component that is added to the quotient.
    if (address.added > INT32_MAX || address.added % kDwordBytes != 0)
        return false;
    key.further = address.scale;
    key.sources[0] = address.base;
    key.sources[1] = address.index;

    // The other sources belong to the key: an element, another surface, a header.
    uint32_t place = 2;
    // The data of a write stays out of the key, or stores of different values would never meet.
    // The subtraction is unsigned: a source in front of firstData wraps around to a huge number
    // and so isn't skipped.
    for (uint32_t i = 0; i < ir.SourceCount(); ++i) {
        if (i == access->addressSource || i - access->firstData < access->dataCount)
            continue;
        // Nothing may be left out of the comparison, so an access with more sources than the key
        // can hold stays alone.
        if (place == key.sources.size())
            return false;
        key.sources[place++] = ir.Source(i);
    }
    const auto first = static_cast<uint32_t>(std::countr_zero(access->components));
    // With 16 bytes added and the components 0b0110, first is 1 and the range becomes {5, 2},
    // which is dwords 5 and 6. A gap within the mask is part of the range: 0b1001 covers four
    // dwords.
    range = {static_cast<int32_t>(address.added / kDwordBytes + first),
             static_cast<uint32_t>(std::bit_width(access->components)) - first};
    return true;
}

// Tests only raw addresses outside of OpenCL, and only if the two ranges begin at different
// dwords. One of two proofs is enough: all dwords lie in one element, or the address without its
// constant can't be negative.
bool MayBeginTogether(const CPass& pass, const SReadKey& key, const SReadRange& group,
                      const SReadRange& range)
{
    // OpenCL leaves open what a kernel does that accesses memory out of bounds.
    if (pass.program.isOpenCL || SurfaceFormOf(key.opcode).address != Raw || group.first == range.first)
        return true;
    // One message will do if all lie in the same element, as elements begin at multiples of their size. Only
    // where that is a power of two does the last one end where the addresses do.
    const auto elementOf = [&key](int64_t dword) { return kDwordBytes * dword / key.further; };
    const SReadRange all = group.With(range);
    // With elements of 16 bytes, dwords 4 to 7 all lie in element 1, while dwords 3 and 4 lie in
    // elements 0 and 1. A base register could move these borders, so the test applies only without
    // one.
    const SIRSource &base = key.sources[0], &index = key.sources[1];
    if (!base.IsRegister() && std::has_single_bit(key.further) &&
        elementOf(all.first) == elementOf(all.End() - 1))
        return true;
    // Numbers that are never negative end far from the last addresses, also with a constant besides.
    CBoundsFinder finder(pass);
    // A constant address has neither base nor index. Both bounds are then 0, and it passes.
    const NumberBounds none = NumberBounds::UpTo(0);
    const NumberBounds from = base.IsRegister() ? finder.BoundsOf(base) : none;
    const NumberBounds scaled =
        index.IsRegister() ? finder.BoundsOf(index).Times(NumberBounds::UpTo(key.further)) : none;
    return !from.Plus(scaled).mayBeNegative;
}

// The new access isn't in a block yet, so the caller has to insert it. It takes over the access
// version, which lets the passes that use it declare the numbering of accesses as still valid.
RefPtr<CIRInstruction> CreateDwordAccess(const CPass& pass, const CIRInstruction& like, uint8_t components)
{
    RefPtr<CIRInstruction> made;
    if (like.kind == IRKind::MemoryMessage) {
        MemoryAccess access = As<CIRMemoryMessage>(like).access;
        access.components = components;
        made = CreateInstruction(like.home, like.opcode, like.width, {.memory = &access});
    } else {
        SurfaceAccess access = As<CIRSurfaceAccess>(like).access;
        access.components = components;
        made = CreateInstruction(
            like.home, like.opcode, like.width,
            {.registers = As<CIRSurfaceAccess>(like).RegistersPerValue(), .surface = &access});
    }
    if (!made)
        return {};
    RunLike(*made, like);
    made->uniformity = like.uniformity;
    made->narrowingClass = like.narrowingClass;
    made->widthPlan = like.widthPlan;
    made->SetAccessVersion(like.GetAccessVersion());
    const SDwordAccess old = *FindDwordAccess(like);
    const uint32_t dataCount = FindDwordAccess(*made)->dataCount;
    for (uint32_t i = 0; i < old.firstData; ++i)
        made->Source(i) = like.Source(i);
    // Sources behind the data move with its size: if one data source becomes four, source 3 goes
    // to 3 - 1 + 4 = 6.
    for (uint32_t i = old.firstData + old.dataCount; i < like.SourceCount(); ++i)
        made->Source(i - old.dataCount + dataCount) = like.Source(i);
    // The old access still writes its own registers until it is removed, so the results can't
    // share them.
    for (SIRDestination& destination : made->Destinations())
        destination.reg = pass.NewRegister(destination.span);
    return made;
}

// Without a stride, the offset argument is ignored. The address must suit the first component of
// the access, as nothing is corrected here.
void SetPlace(CIRInstruction& access, const SIRSource& address, uint32_t offset)
{
    const SDwordAccess found = *FindDwordAccess(access);
    access.Source(found.addressSource) = address;
    if (found.stride != 0)
        As<CIRSurfaceAccess>(access).access.offset = static_cast<uint16_t>(offset);
}

} // namespace OXA
