/*
 * Replaces neighbouring dword reads by one wider read. Describe gives each read a key and a range
 * of dwords, Accepts limits how far a group may grow, and Merge builds the wide read in front of
 * the group's first one and hands its registers to the old reads' users. Reads that fetch one
 * value for all lanes are grouped apart in the late round: there each lane fetches a share of the
 * range, and moves spread the elements again. In both cases a table indexed by the distance from
 * the group's first dword links new registers to old reads.
 */
#include "passes/memory/combine_loads.h"

#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kMostDwords = 4; // for a lane
constexpr uint32_t kLanes = SLaneShares::kLanes;
constexpr uint32_t kMostForAll = kLanes * kMostDwords;
constexpr int32_t kDwordBytes = 4;
constexpr uint32_t kForAll = 0; // SReadKey::further, which is the scale of other reads

// Whether an instruction reads one value into all elements of a register.
bool ReadsForAllLanes(const CIRInstruction& ir)
{
    return ir.kind == IRKind::MemoryMessage && ir.noMask && ir.width == kLanes &&
           ir.narrowingClass == kNarrowedToOneRun;
}

// Only for reads that FindDwordAccess recognises, as the result is used without a test. Reads in a
// group have passed Describe.
uint8_t ComponentsOf(const CIRInstruction& read) { return FindDwordAccess(read)->components; }

} // namespace

// The late round passes the larger limit to the base class for all its groups, so Accepts has to
// hold ordinary ones to four dwords.
CCombineLoadsPass::CCombineLoadsPass(CIRProgram& program, LoadRound round)
    : CMergeReadsPass(program, round == LoadRound::Late ? kMostForAll : kMostDwords, kDwordAccessKinds),
      round_(round)
{
}

void CCombineLoadsPass::VisitProgram()
{
    // Grouping relies on the numbers given to the accesses, so the program is left alone when
    // there are none.
    if (NumberAccesses())
        CPass::VisitProgram();
}

bool CCombineLoadsPass::Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range)
{
    if (ir.GetResultChannels() == 0 || !DescribeDwordAccess(*this, ir, key, range, bases_))
        return false;
    // The changed key keeps these reads from sharing a group with reads of separate values for
    // each lane, which Merge treats differently.
    if (round_ == LoadRound::Late && ReadsForAllLanes(ir) && key.further == 1)
        key.further = kForAll;
    return true;
}

bool CCombineLoadsPass::Accepts(const Group& group, const CBasicBlock& block, const SReadRange& range) const
{
    const uint32_t most = group.key.further == kForAll ? kMostForAll : kMostDwords;
    return group.range.With(range).count <= most && CMergeReadsPass::Accepts(group, block, range) &&
           MayBeginTogether(*this, group.key, group.range, range);
}

void CCombineLoadsPass::Merge(const Group& group)
{
    if (group.reads.Size() < 2)
        return;
    const bool isForAll = group.key.further == kForAll;
    // Zero marks a dword that no read of the group wants, such as a gap between two reads.
    uint32_t values[kMostForAll] = {}; // the registers of the dwords that something reads
    if (isForAll)
        ReadAcrossLanes(group, values);
    else
        ReadComponents(group, values);
    for (const Read& read : group.reads) {
        const uint8_t components = ComponentsOf(*read.ir);
        uint32_t parts[kMostDwords], count = 0;
        // A range begins at the lowest component that is read, not at component 0. For a group
        // from dword 4 and a read of components 1 and 2 (0b0110) from dword 6, the parts are
        // values[2] and values[3].
        for (uint32_t c = 0; c < kMostDwords; ++c)
            if (components >> c & 1)
                parts[count++] =
                    values[read.range.first - group.range.first + c - std::countr_zero(components)];
        if (Ok(Status()))
            HandOver(*read.ir, {parts, count});
    }
    // The moves from ReadAcrossLanes get their users through HandOver, so this waits until all
    // reads are through.
    for (const uint32_t value : values)
        if (isForAll && value != 0 && Ok(Status()))
            ReadInPlace(*chains.Definition(value));
}

void CCombineLoadsPass::ReadComponents(const Group& group, std::span<uint32_t> values)
{
    CIRInstruction& first = *group.reads[0].ir;
    // Copied, and start is the dword at which component 0 of the first read would lie, whether it
    // is read or not.
    const SDwordAccess access = *FindDwordAccess(first);
    // The wide read begins where the first one does, if it covers the group from there.
    const int32_t start = group.reads[0].range.first - std::countr_zero(access.components);
    // If the first read takes component 1 at dword 5, start is 4. A group of dwords 5 to 7 then
    // fits with components 0b1110 and the address needs no addition. A group from dword 3 doesn't,
    // so the address moves by -4 bytes.
    const bool staysThere = group.range.first >= start && group.range.End() <= start + int32_t{kMostDwords};
    const int32_t place = staysThere ? start : group.range.first;
    uint8_t components = 0;
    for (const Read& read : group.reads) {
        const uint8_t own = ComponentsOf(*read.ir);
        // Shifts the read's lowest component to bit 0 and then to its place in the wide read:
        // 0b0110 from dword 6, with place at 4, becomes 0b1100.
        components |= own >> std::countr_zero(own) << (read.range.first - place);
    }

    const RefPtr<CIRInstruction> wide = CreateDwordAccess(*this, first, components);
    if (!Check(SuccessIf(static_cast<bool>(wide), ErrorCode::OutOfMemory)))
        return;
    const int32_t bytes = kDwordBytes * (place - start);
    // The distance may be negative. Added as unsigned it wraps around to the right offset: 16 and
    // -4 give 12.
    SetPlace(*wide, MoveAddress(first, access, bytes), access.offset + static_cast<uint32_t>(bytes));
    combinedNarrowLoads |= ReadsForAllLanes(first);
    if (!InsertBefore(first, wide))
        return;
    // The registers hold only the components that were asked for, without gaps. With 0b1011,
    // component 3 is in the third place, which is why next moves on for set bits alone.
    uint32_t next = TakeApart(*wide, static_cast<uint32_t>(std::popcount(components)));
    for (uint32_t c = 0; c < kMostDwords; ++c)
        if (components >> c & 1) {
            // If place is 4 and the group starts at 5, the difference wraps around and component 1
            // brings it back to index 0. Components before the group have no bit set, so they
            // never get here.
            values[static_cast<uint32_t>(place - group.range.first) + c] = next;
            next += access.registersPerValue;
        }
}

// Reads a group that all lanes want, a share of it in each lane.
void CCombineLoadsPass::ReadAcrossLanes(const Group& group, std::span<uint32_t> values)
{
    CIRInstruction& first = *group.reads[0].ir;
    const SDwordAccess access = *FindDwordAccess(first);
    const SLaneShares shares(group.range.count);
    const int32_t start = group.reads[0].range.first - std::countr_zero(access.components);
    const SIRSource address = MoveAddress(first, access, kDwordBytes * (group.range.first - start));

    const SIRSource lane = Compute(first, ChannelIndex, {});
    // Each lane starts its share at its own number times the share's size: with two dwords each,
    // lane 3 starts 24 bytes behind the group's beginning.
    SIRSource offset = Compute(first, ScalarMultiplyAddS32ByS16,
                               {lane, ImmediateSource(kDwordBytes * shares.size), ImmediateSource(0)});
    // Holds back lanes that would start behind the last allowed start. The instruction is left out
    // when even the last lane stays within it.
    if (shares.lastStart < (kLanes - 1) * shares.size)
        offset = Compute(first, ScalarMinimumU32, {offset, ImmediateSource(kDwordBytes * shares.lastStart)});
    if (access.hasWideAddress)
        offset = Compute(first, ScalarU32ToS64, {offset});
    const SIRSource own =
        Compute(first, access.hasWideAddress ? ScalarAddS64 : ScalarAddS32, {offset, address});

    const RefPtr<CIRInstruction> wide =
        CreateDwordAccess(*this, first, static_cast<uint8_t>((1 << shares.size) - 1));
    if (!Check(SuccessIf(static_cast<bool>(wide), ErrorCode::OutOfMemory)))
        return;
    wide->Source(access.addressSource) = own;
    if (!InsertBefore(first, wide))
        return;
    const uint32_t registers = TakeApart(*wide, shares.size);
    for (const Read& read : group.reads) {
        const uint8_t components = ComponentsOf(*read.ir);
        // c and place advance together, from the lowest component and the dword it stands for.
        for (uint32_t c = std::countr_zero(components), place = read.range.first - group.range.first;
             c < kMostDwords; ++c, ++place) {
            // Reads may overlap. The first to want a dword creates its move, and the others share
            // the register.
            if (!(components >> c & 1) || values[place] != 0)
                continue;
            const uint32_t reader = shares.LaneOf(place);
            // If lane 2 starts its share at dword 4, dword 5 is element 2 of the share's second
            // register.
            const SIRSource element = ElementOf(registers + place - shares.StartOf(reader), reader);
            values[place] = Compute(first, ScalarMove, {element}).reg;
        }
    }
}

// Lets the users of a move read the element itself, where they can.
void CCombineLoadsPass::ReadInPlace(CIRInstruction& move)
{
    // The move stays for users that can't read the element directly, and goes only when none is
    // left.
    bool allReplaced = false;
    const SIRSource element = move.Source(0);
    if (Check(PropagateRegisterIntoUses(move.Destination(0).reg, element.reg, element.element, false,
                                        allReplaced)) &&
        allReplaced)
        Remove(move);
}

SIRSource CCombineLoadsPass::MoveAddress(CIRInstruction& read, const SDwordAccess& access, int32_t bytes)
{
    const SIRSource& address = read.Source(access.addressSource);
    // An address with a stride isn't counted in plain bytes, so it stays as it is and the caller's
    // offset has to carry the distance.
    if (bytes == 0 || access.stride != 0)
        return address;
    if (address.isImmediate)
        return ImmediateSource(address.Immediate() + static_cast<uint32_t>(bytes));
    const IROpcode add = access.hasWideAddress ? ScalarAddS64 : ScalarAddS32;
    const CIRInstruction* const sum = ReadsPlainRegister(address) ? DefinitionOf(address) : nullptr;
    if (sum && sum->opcode == add && RunOnSameChannels(*sum, read) && sum->Source(1).isImmediate &&
        ReadsPlainRegister(sum->Source(0))) {
        // Folds the distance into an addition that made the address: x + 16 moved by -4 becomes x
        // + 12, and moved by -16 it is x itself. The rest is formed in 64 bits, and a negative or
        // too large one takes the general way below.
        const int64_t rest = int64_t{sum->Source(1).Immediate()} + bytes;
        if (rest == 0)
            return sum->Source(0);
        if (rest > 0 && rest <= INT32_MAX)
            return Compute(read, add, {sum->Source(0), ImmediateSource(static_cast<uint32_t>(rest))});
    }
    SIRSource distance = ImmediateSource(static_cast<uint32_t>(bytes));
    // For -4 the low half is 0xFFFFFFFC and the high half all ones. Without the high half, a
    // 64-bit address would move up by almost 4 GB instead of down by 4 bytes.
    if (access.hasWideAddress && bytes < 0) // the addition takes immediates as unsigned
        distance = Compute(read, ScalarLoadImmediate64, {distance, ImmediateSource(~0u)});
    return Compute(read, add, {address, distance});
}

// Puts the new instruction right in front of the reader, so successive calls stand in the order in
// which they were made and each can use the results before it. The reader must be a dword access,
// which sets the number of registers for the result.
SIRSource CCombineLoadsPass::Compute(CIRInstruction& reader, IROpcode opcode,
                                     std::initializer_list<SIRSource> sources)
{
    SIRSource result;
    RefPtr<CIRInstruction> ir =
        CreateFor(reader, opcode, {.registers = FindDwordAccess(reader)->registersPerValue},
                  {sources.begin(), sources.size()});
    // The destination is read before the instruction is moved away below. If none could be
    // created, the result stays as constructed.
    if (ir)
        static_cast<SIROperand&>(result) = ir->Destination(0);
    InsertBefore(reader, std::move(ir));
    return result;
}

} // namespace OXA
