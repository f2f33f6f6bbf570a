#include "passes/memory/dword_access.h"

#include "ir/classes/control/declaration.h"
#include "ir/classes/message/memory_message.h"
#include "ir/classes/message/surface_access.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"

#include <algorithm>
#include <bit>
#include <tuple>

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
    for (;;) {
        int32_t added = 0;
        address.index = FindBase(pass, access, read, added, &known);
        address.added += address.scale * static_cast<uint32_t>(added);
        const CIRInstruction* const definition = pass.DefinitionOf(address.index);
        if (!definition || !ReadsPlainRegister(address.index) || definition->width != access.width ||
            definition->channelGroup != access.channelGroup || definition->IsPredicated() ||
            definition->TiedSourceCount() != 0 || definition->Destination(0).saturate ||
            !pass.FindsSameValues(*definition, access))
            break;
        if (const std::optional<Scaling> scaling = ScalingOf(pass, *definition, address.index.reg)) {
            // The scale becomes SReadKey::further, where 0 has another meaning.
            if (definition->Source(0).HasModifier() || address.scale * scaling->factor == 0)
                break;
            address.added += address.scale * scaling->added;
            address.scale *= scaling->factor;
            read = definition->Source(0);
        } else if (IsSum(*definition) && address.scale == 1 && !address.base.IsRegister()) {
            // Pointers are the same for all lanes, indices are not.
            const uint32_t base = definition->Source(1).elementSelected;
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
    ByteAddress asItIs;
    asItIs.index = access.Source(addressSource);
    return asItIs;
}

// --- Bounds

constexpr uint32_t kNoMerge = UINT32_MAX;

// How large a number may be that counts bytes or elements.
struct NumberBounds
{
    int64_t most = INT32_MAX; // as a number with a sign
    bool mayBeNegative = true;
    // In a loop, a number may come from the round before. Then it is larger than the merge at the loop's
    // begin, by so much at most.
    uint32_t merge = kNoMerge; // the outermost one
    int64_t added = 0;

    static NumberBounds UpTo(int64_t most)
    {
        return most <= INT32_MAX ? NumberBounds{.most = most, .mayBeNegative = false} : NumberBounds();
    }
    bool IsFromRoundBefore() const { return merge != kNoMerge; }

    // One of the two.
    NumberBounds Or(const NumberBounds& other) const
    {
        return {std::max(most, other.most), mayBeNegative || other.mayBeNegative,
                std::min(merge, other.merge), std::max(added, other.added)};
    }
    // Sums and products that may wrap around can be any number.
    NumberBounds Plus(const NumberBounds& other) const
    {
        if ((mayBeNegative && other.mayBeNegative) || (IsFromRoundBefore() && other.IsFromRoundBefore()) ||
            most + other.most > INT32_MAX)
            return {};
        return {most + other.most, mayBeNegative || other.mayBeNegative, std::min(merge, other.merge),
                IsFromRoundBefore()         ? added + other.most
                : other.IsFromRoundBefore() ? other.added + most
                                            : 0};
    }
    NumberBounds Times(const NumberBounds& other) const
    {
        const bool isKnown =
            !mayBeNegative && !other.mayBeNegative && !IsFromRoundBefore() && !other.IsFromRoundBefore();
        return isKnown ? UpTo(most * other.most) : NumberBounds();
    }
    // A number without a sign that is no larger than either.
    NumberBounds Least(const NumberBounds& other) const
    {
        const auto order = [](const NumberBounds& bounds) {
            return std::tuple(bounds.mayBeNegative, bounds.IsFromRoundBefore(), bounds.most);
        };
        const NumberBounds& best = order(other) < order(*this) ? other : *this;
        return best.mayBeNegative ? NumberBounds() : best;
    }
};

// Follows a number to what it was computed from.
class CBoundsFinder
{
public:
    explicit CBoundsFinder(const CPass& pass) : pass_(pass) {}

    NumberBounds BoundsOf(const SIRSource& value)
    {
        if (value.isImmediate) {
            const auto number = static_cast<int32_t>(value.Immediate());
            return {.most = number, .mayBeNegative = number < 0};
        }
        const CIRInstruction* const ir = pass_.DefinitionOf(value);
        if (!ir || value.HasModifier() || ir->IsPredicated() || ir->TiedSourceCount() != 0 || looksLeft_ == 0)
            return {};
        --looksLeft_;
        const auto source = [this, ir](uint32_t i) { return BoundsOf(ir->Source(i)); };
        switch (ir->opcode) {
        case ScalarLoadImmediate:
        case RegisterMove:
        case ScalarMove:
        case BroadcastElement:
            return source(0);
        case DeclarePayloadRegister:
            return BoundsOfPayload(As<CIRPayloadDeclaration>(*ir).payloadKind);
        case ComputeScaledIndex: { // the number of a thread: its group's times the size, and its own there
            const std::optional<uint32_t> size = pass_.GetConstantSourceValue(*ir, 2);
            return size ? NumberBounds::UpTo(int64_t{kMostGroups} * *size - 1) : NumberBounds();
        }
        case ComputeWidenWord:
            return source(0).Least(NumberBounds::UpTo(UINT16_MAX));
        case ScalarAddS32:
            return source(0).Plus(source(1));
        case ScalarShiftLeft: {
            const std::optional<uint32_t> shift = pass_.GetConstantSourceValue(*ir, 1);
            return shift ? source(0).Times(NumberBounds::UpTo(int64_t{1} << (*shift & 31))) : NumberBounds();
        }
        case ScalarShiftRight:
            return ShiftRight(source(0), pass_.GetConstantSourceValue(*ir, 1).value_or(0) & 31);
        case ScalarAnd:
        case ScalarMinimumU32:
            return source(0).Least(source(1));
        case ScalarMinimumS32:
            return LimitAbove(source(0), source(1));
        case ScalarMaximumS32: {
            const NumberBounds a = source(0), b = source(1);
            NumberBounds larger = a.Or(b);
            larger.mayBeNegative = a.mayBeNegative && b.mayBeNegative;
            return larger;
        }
        case ScalarMultiplyWideS32:
        case ScalarMultiplyWideU32:
            return ir->Destination(1).IsRegister(value.reg) ? source(0).Times(source(1)) : NumberBounds();
        case ScalarMultiplyAddS32:
        case ScalarMultiplyAddU32:
            return ir->Destination(0).IsRegister(value.reg) ? source(0).Times(source(1)).Plus(source(2))
                                                            : NumberBounds();
        case Phi:
            return BoundsOfMerge(*ir);
        default:
            return {};
        }
    }

private:
    static constexpr uint32_t kMostGroups = 1u << 16; // in a direction
    static constexpr uint32_t kMostThreads = 1024;    // of a group

    struct Merge
    {
        const CIRInstruction* ir;
        NumberBounds bounds;
    };

    static NumberBounds BoundsOfPayload(PayloadKind kind)
    {
        switch (kind) {
        case PayloadKind::ThreadHeader:
            return NumberBounds::UpTo(kMostGroups - 1);
        case PayloadKind::ComputeLocalId:
        case PayloadKind::ComputeLocalIndex:
            return NumberBounds::UpTo(kMostThreads - 1);
        default:
            return {};
        }
    }

    static NumberBounds ShiftRight(NumberBounds bounds, uint32_t shift)
    {
        if (bounds.mayBeNegative)
            return shift != 0 ? NumberBounds::UpTo(UINT32_MAX >> shift) : NumberBounds();
        bounds.most >>= shift;
        return bounds;
    }

    // A limit above says nothing of negative numbers.
    static NumberBounds LimitAbove(NumberBounds a, NumberBounds b)
    {
        const bool mayBeNegative = a.mayBeNegative || b.mayBeNegative;
        a.mayBeNegative = b.mayBeNegative = false;
        NumberBounds smaller = a.Least(b);
        smaller.mayBeNegative = mayBeNegative;
        return smaller;
    }

    // In a loop, a source leads back to the merge itself.
    NumberBounds BoundsOfMerge(const CIRInstruction& phi)
    {
        // Threads end long before that, whatever the loop counts.
        constexpr int64_t kMostRounds = 1 << 20;
        for (const Merge& known : merges_)
            if (known.ir == &phi)
                return known.bounds;
        const uint32_t index = merges_.Size();
        if (!Ok(merges_.PushBack({&phi, {.most = INT32_MIN, .mayBeNegative = false, .merge = index}})))
            return {};
        NumberBounds all = {.most = INT32_MIN, .mayBeNegative = false};
        for (const SIRSource& source : phi.Sources())
            if (all = all.Or(BoundsOf(source)); all.mayBeNegative && all.most == INT32_MAX)
                break;
        if (all.mayBeNegative && (all.most == INT32_MAX || all.IsFromRoundBefore()))
            all = {};
        else if (all.merge == index)
            all = NumberBounds::UpTo(all.most + kMostRounds * all.added);
        // What belongs to a loop around is only known there.
        merges_[index] = {all.IsFromRoundBefore() ? nullptr : &phi, all};
        return all;
    }

    const CPass& pass_;
    Array<Merge> merges_;
    uint32_t looksLeft_ = 64;
};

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
    if (address.added > INT32_MAX || address.added % kDwordBytes != 0)
        return false;
    key.further = address.scale;
    key.sources[0] = address.base;
    key.sources[1] = address.index;

    // The other sources belong to the key: an element, another surface, a header.
    uint32_t place = 2;
    for (uint32_t i = 0; i < ir.SourceCount(); ++i) {
        if (i == access->addressSource || i - access->firstData < access->dataCount)
            continue;
        if (place == key.sources.size())
            return false;
        key.sources[place++] = ir.Source(i);
    }
    const auto first = static_cast<uint32_t>(std::countr_zero(access->components));
    range = {static_cast<int32_t>(address.added / kDwordBytes + first),
             static_cast<uint32_t>(std::bit_width(access->components)) - first};
    return true;
}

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
    const SIRSource &base = key.sources[0], &index = key.sources[1];
    if (!base.IsRegister() && std::has_single_bit(key.further) &&
        elementOf(all.first) == elementOf(all.End() - 1))
        return true;
    // Numbers that are never negative end far from the last addresses, also with a constant besides.
    CBoundsFinder finder(pass);
    const NumberBounds none = NumberBounds::UpTo(0);
    const NumberBounds from = base.IsRegister() ? finder.BoundsOf(base) : none;
    const NumberBounds scaled =
        index.IsRegister() ? finder.BoundsOf(index).Times(NumberBounds::UpTo(key.further)) : none;
    return !from.Plus(scaled).mayBeNegative;
}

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
    for (uint32_t i = old.firstData + old.dataCount; i < like.SourceCount(); ++i)
        made->Source(i - old.dataCount + dataCount) = like.Source(i);
    for (SIRDestination& destination : made->Destinations())
        destination.reg = pass.NewRegister(destination.span);
    return made;
}

void SetPlace(CIRInstruction& access, const SIRSource& address, uint32_t offset)
{
    const SDwordAccess found = *FindDwordAccess(access);
    access.Source(found.addressSource) = address;
    if (found.stride != 0)
        As<CIRSurfaceAccess>(access).access.offset = static_cast<uint16_t>(offset);
}

} // namespace OXA
