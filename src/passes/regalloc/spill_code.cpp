#include "passes/regalloc/spill_code.h"

#include "ir/program/translation_context.h"
#include "ir/spills.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/constant_definitions.h"
#include "passes/regalloc/scratch_places.h"
#include "passes/regalloc/spill_costs.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

IRDataType TypeOf(ScratchData data)
{
    switch (data) {
    case ScratchData::Words:
    case ScratchData::WideWords:
        return IRDataType::Bits16;
    case ScratchData::LowQwords:
    case ScratchData::HighQwords:
        return IRDataType::Bits64;
    default:
        return IRDataType::Bits32;
    }
}

uint32_t PlacesOf(ScratchData data) { return data == ScratchData::WideWords ? 2 : 1; }

// Whether the result also reaches channels that are not enabled, as blocks that are read from memory do.
bool WritesAllChannels(const CIRInstruction& ir, uint32_t destination, uint32_t part)
{
    using enum IROpcode;
    constexpr IROpcode kAlways[] = {BoundBlockRead, BoundBlockReadPrologue, AddressBlockRead};
    // It writes whole registers, where its width and channel group alone would mean a part.
    const bool isWider = ir.width >= 8 &&
                         ir.GetDestinationFootprint(destination, part) == Footprint::kWhole &&
                         ir.CIRInstruction::GetDestinationFootprint(destination, part) != Footprint::kWhole;
    return ir.noMask || isWider || std::ranges::find(kAlways, ir.opcode) != std::end(kAlways);
}

} // namespace

bool UsesWholeFlag(const CIRInstruction& ir) { return ir.noMask || ir.Has(IRTrait::WholeFlags); }

CSpillCode::CSpillCode(CIRProgram& program, const CRegisterGroupSet& groups, const CSpillCosts& costs,
                       const CConstantDefinitions* constants, const SSpillRequest& request,
                       SStoredValues& values)
    : program_(program), context_(*program.context), groups_(groups), costs_(costs), constants_(constants),
      request_(request), values_(values)
{
}

ErrorCode CSpillCode::Insert()
{
    Merge(status_, AssignPlaces());
    firstOfLoads = context_.registers.Bound();
    Merge(status_, firstUse_.Resize(groups_.registerCount));
    Merge(status_, values_.stored.Resize(groups_.registerCount));
    Merge(status_, joined_.Initialize(groups_.classes));
    if (!Ok(status_))
        return status_;
    std::ranges::fill(firstUse_, kNone);
    const bool needsHeader = LacksScratchHeader(program_);
    RefPtr<CIRInstruction> header = needsHeader ? CreateScratchHeader(program_) : nullptr;
    ForEachBlock(program_, [this](CBasicBlock& block) {
        if (Ok(status_))
            VisitBlock(block);
    });
    Merge(status_, live_.Status());
    if (needsHeader) {
        CBasicBlock& entry = *program_.functions[0]->flowGraph->entry;
        Insert(entry, entry.Instructions().First(), std::move(header), kNoSourceIndex);
    }
    for (uint32_t reg = request_.spilled.FindNext(0); reg < request_.spilled.Size();
         reg = request_.spilled.FindNext(reg + 1))
        if (!ConstantOf(GroupOf(reg)))
            Merge(status_, values_.stored.Set(reg));
    context_.allocated = context_.registers.Bound();
    return status_;
}

// How the register lies in scratch memory, also where an earlier round put it there.
ScratchData CSpillCode::DataOf(uint32_t reg) const
{
    return values_.whole.Test(reg) ? ScratchData::WholeQwords : costs_.data[reg];
}

// Calls visit(first, count, data) for each run of registers that hold one kind of data.
template <class Visit>
void CSpillCode::ForEachPiece(uint32_t first, uint32_t count, Visit visit) const
{
    for (uint32_t start = 0; start < count;) {
        const ScratchData kind = DataOf(first + start);
        const auto belongs = [&](ScratchData other) {
            return other == kind ||
                   (TypeOf(kind) == IRDataType::Bits64 && TypeOf(other) == IRDataType::Bits64);
        };
        uint32_t end = start + 1;
        while (end < count && belongs(DataOf(first + end)))
            ++end;
        visit(first + start, end - start, kind);
        start = end;
    }
}

// The instruction that loads the constant in the group; null where there is none.
const CIRInstruction* CSpillCode::ConstantOf(const SRegisterGroup& group) const
{
    return constants_ ? constants_->DefinitionOf(group) : nullptr;
}

// Whether the value is spilled only behind the instruction.
bool CSpillCode::IsInRegister(uint32_t reg, const CIRInstruction& ir) const
{
    return request_.leaving && ir.position > (*request_.leaving)[reg];
}

// Whether the source goes on reading the old register. Where a load is pending for later readers, it takes
// the loaded value as they do.
bool CSpillCode::Stays(const SIRSource& source, const CIRInstruction& ir) const
{
    const uint32_t reg = source.reg;
    const bool isStore = ir.IsSpill() || (ir.IsSplitStore() && ir.Destination(0).Covers(values_.places[reg]));
    if (isStore && values_.stored.Test(reg))
        return true;
    bool isPending = false;
    for (uint32_t part = 0; part < source.span; ++part)
        isPending |= pending_.Contains(reg + part);
    return IsInRegister(reg, ir) && !isPending;
}

// Whether the values lie where an earlier round put them. Flags need a new register once the one that kept
// them has gone to memory itself.
bool CSpillCode::HasPlace(const SRegisterGroup& group) const
{
    const auto hasLeft = [this](uint32_t flag) {
        const uint32_t keeper = values_.places[flag];
        return values_.stored.Test(keeper) || IsSpilled(keeper);
    };
    if (!values_.stored.Test(group.first))
        return false;
    for (uint32_t reg = group.first; reg < group.End() && group.space == RegisterSpace::Extra; ++reg)
        if (hasLeft(reg))
            return false;
    return true;
}

ErrorCode CSpillCode::AssignPlaces()
{
    ErrorCode status = values_.places.Resize(groups_.registerCount);
    Merge(status, values_.whole.Resize(groups_.registerCount));
    Array<std::pair<int32_t, uint32_t>> groups; // the first position of each one that leaves, and its index
    for (uint32_t i = 0; i < groups_.GroupCount(); ++i) {
        const SRegisterGroup& group = groups_.Group(i);
        if (group.count == 0 || !IsSpilled(group.first) || HasPlace(group) || ConstantOf(group))
            continue;
        const int32_t first = request_.ranges ? request_.ranges->StartOf(group) : 0;
        Merge(status, groups.PushBack({first, i}));
    }
    std::ranges::sort(groups);
    CScratchPlaces scratch(context_.scratch, request_.ranges);
    for (const auto& [first, group] : groups)
        if (Ok(status))
            status = AssignPlaces(groups_.Group(group), scratch);
    return status;
}

ErrorCode CSpillCode::AssignPlaces(const SRegisterGroup& group, CScratchPlaces& scratch)
{
    ErrorCode status = ErrorCode::Success;
    uint32_t places = 0;
    for (uint32_t reg = group.first; reg < group.End(); ++reg) {
        if (group.space == RegisterSpace::Extra)
            values_.places[reg] = program_.NewRegister(context_.registersPerValue);
        else
            places += PlacesOf(costs_.data[reg]);
        // Messages leave out channels by dword, so values in parts have to come apart for them.
        if (TypeOf(costs_.data[reg]) == IRDataType::Bits64 && !costs_.inParts.Test(reg))
            Merge(status, values_.whole.Set(reg));
    }
    if (places == 0)
        return status;
    uint32_t place = scratch.Take(group, places, status);
    for (uint32_t reg = group.first; reg < group.End(); ++reg) {
        values_.places[reg] = place;
        place += PlacesOf(costs_.data[reg]);
    }
    return status;
}

void CSpillCode::VisitBlock(CBasicBlock& block)
{
    joined_.FillWith(block.registers.liveOut, live_);
    for (CIRInstruction& ir : block.Instructions().Reversed()) {
        if (!Ok(status_))
            return;
        // What is read behind a call is loaded there, for the function may write it.
        if (!request_.sharesLoads || FindCallee(program_, ir))
            LoadPending();
        VisitDestinations(ir);
        if (!pending_.Empty() && FreesRegister(ir.AllSources(), live_))
            LoadPending();
        VisitSources(ir);
    }
    LoadPending();
    const CFlowGraph& graph = *block.graph;
    if (&block == graph.entry && graph.function.isMain)
        StoreInputs(block);
}

// Whether pending registers must be loaded behind this result: others of its group are pending, too, or it is
// the payload of a message, which only keeps a value from before.
bool CSpillCode::WaitsForOthers(const CIRInstruction& ir, uint32_t index) const
{
    const SIRDestination& destination = ir.Destination(index);
    if (!destination.IsRegister() || pending_.Empty())
        return false;
    const SRegisterGroup& group = GroupOf(destination.reg);
    bool waitsInside = false, waitsOutside = false;
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        (destination.Covers(reg) ? waitsInside : waitsOutside) |= pending_.Contains(reg);
    const bool isKept = index < ir.DestinationCount() && ir.IsScratchDestination(index);
    return waitsInside && (waitsOutside || isKept);
}

// Whether loads of the pending registers would leave no room for the message that stores this result.
bool CSpillCode::LacksRoom(const CIRInstruction& ir, uint32_t index) const
{
    const SIRDestination& destination = ir.Destination(index);
    const bool isStored = destination.IsRegister() && IsSpilled(destination.reg);
    const uint32_t message = isStored ? 1 + destination.span : 0;
    return request_.room && pending_.Size() + message > (*request_.room)[ir.position];
}

void CSpillCode::VisitDestinations(CIRInstruction& ir)
{
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i)
        if (WaitsForOthers(ir, i) || LacksRoom(ir, i))
            LoadPending();
    const bool isStored = ir.kind != IRKind::Declaration && !ir.IsCopyWithinClass(nullptr);
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i) {
        const SIRDestination destination = ir.Destination(i);
        for (uint32_t part = 0; part < destination.span; ++part) {
            live_.ClearBit(destination.reg + part);
            pending_.Remove(destination.reg + part);
        }
        if (isStored && destination.IsRegister() && IsSpilled(destination.reg)) {
            if (i >= ir.DestinationCount())
                for (uint32_t part = 0; part < destination.span; ++part)
                    StoreFlag(ir, destination.reg + part);
            else if (!ir.IsScratchDestination(i) && !values_.stored.Test(destination.reg))
                Store(ir, i);
        }
        std::fill_n(firstUse_.begin() + destination.reg, destination.span, kNone);
    }
}

void CSpillCode::VisitSources(CIRInstruction& ir)
{
    for (uint32_t i = 0; i < ir.AllSourceCount(); ++i) {
        const SIRSource& source = ir.Source(i);
        for (uint32_t part = 0; part < source.span; ++part)
            live_.SetBit(source.reg + part);
        if (!source.IsRegister() || !IsSpilled(source.reg) || Stays(source, ir))
            continue;
        for (uint32_t part = 0; part < source.span; ++part)
            Merge(status_, pending_.Insert(source.reg + part));
        Merge(status_, uses_.PushBack({&ir, i, firstUse_[source.reg]}));
        firstUse_[source.reg] = uses_.Size() - 1;
    }
}

void CSpillCode::Insert(CBasicBlock& block, CIRInstruction* place, RefPtr<CIRInstruction> instruction,
                        uint32_t sourceIndex)
{
    if (!instruction) {
        Merge(status_, program_.pool.Status());
        Merge(status_, Refused());
        return;
    }
    RenumberDestinations(*instruction, context_.registers);
    instruction->sourceIndex = sourceIndex;
    Merge(status_, block.InsertInstructionBefore(place, std::move(instruction)));
}

// --- Stores

void CSpillCode::Store(CIRInstruction& ir, uint32_t destination)
{
    const auto [reg, span] = std::pair(ir.Destination(destination).reg, ir.Destination(destination).span);
    if (ConstantOf(GroupOf(reg)))
        return;
    // Each half has eight channels, the second one those of the next channel group.
    const bool isHalf = ir.opcode == IROpcode::RegisterSplitHalves && ir.width == 16;
    const uint32_t channels = isHalf ? 8 : ir.width;
    const auto channelGroup = static_cast<uint8_t>(ir.channelGroup + (isHalf && destination != 0));
    CIRInstruction* const next = ir.next;
    for (uint32_t part = 0, end; part < span; part = end) {
        const bool isWhole = WritesAllChannels(ir, destination, part);
        for (end = part + 1; end < span && WritesAllChannels(ir, destination, end) == isWhole; ++end) {
        }
        const auto insert = [&](uint32_t first, uint32_t count, uint32_t width, bool noMask) {
            if (count == 0)
                return;
            const SScratchMove move{.reg = first,
                                    .registers = count,
                                    .place = values_.places[first],
                                    .width = width,
                                    .data = TypeOf(DataOf(first)),
                                    .channelGroup = static_cast<uint8_t>(channelGroup & ~(width / 8 - 1)),
                                    .noMask = noMask};
            Insert(*ir.block, next, CreateSpill(program_, move), ir.sourceIndex);
        };
        ForEachPiece(reg + part, end - part, [&](uint32_t first, uint32_t count, ScratchData data) {
            // Sixteen channels fill two registers. A third one must not be stored as if it belonged to the
            // first eight.
            const bool areAll = data == ScratchData::WholeQwords;
            const bool isWide = areAll || (channels > 8 && data != ScratchData::Words);
            const uint32_t pairs = areAll || (isWide && data == ScratchData::Dwords) ? count & ~1u : count;
            insert(first, pairs, isWide ? 16 : 8, isWhole || areAll);
            insert(first + pairs, count - pairs, 8, isWhole || areAll);
        });
    }
    const bool isReadLater = std::any_of(firstUse_.begin() + reg, firstUse_.begin() + reg + span,
                                         [](uint32_t use) { return use != kNone; });
    if (IsInRegister(reg, ir) && !isReadLater)
        return;
    // The result gets a register of its own. Otherwise all results of the old one would need the same place.
    const uint32_t written = program_.NewRegister(span);
    for (CIRInstruction* store = ir.next; store != next; store = store->next)
        store->Source(1).reg += written - reg;
    Rename({.first = reg, .count = span, .loaded = written}); // its next readers do without a load
    ir.Destination(destination).reg = written;
}

// Stores the spilled inputs where the program starts, for no instruction writes them.
void CSpillCode::StoreInputs(CBasicBlock& block)
{
    CIRInstruction* place = block.FindFirstNonLeadingInstruction(false);
    if (place && place->opcode == IROpcode::ScalarScratchHeader) // of an earlier round
        place = place->next;
    for (const uint32_t reg : block.registers.liveIn) {
        const uint32_t stored = groups_.classes.Find(reg);
        // Registers behind the payload have no value yet.
        const bool isInput = reg < context_.registers.base && !program_.extraRegisters.TestBit(reg);
        if (!isInput || !IsSpilled(stored) || values_.stored.Test(stored))
            continue;
        // The upper halves of 64-bit values go with the lower ones.
        const ScratchData data = DataOf(stored);
        if (data == ScratchData::HighQwords)
            continue;
        const SScratchMove move{.reg = stored,
                                .registers = data == ScratchData::LowQwords ? 2u : 1u,
                                .place = values_.places[stored],
                                .width = data == ScratchData::WideWords ? 16u : 8u,
                                .data = TypeOf(data),
                                .noMask = true};
        Insert(block, place, CreateSpill(program_, move), place ? place->sourceIndex : kNoSourceIndex);
    }
}

// Stores a flag as a number in each channel. Instructions for half a dispatch write half of the numbers.
void CSpillCode::StoreFlag(CIRInstruction& ir, uint32_t flag)
{
    const bool isWhole = UsesWholeFlag(ir);
    const uint32_t registers = context_.registersPerValue;
    const bool isHalf = registers == 2 && ir.width <= 8 && !isWhole;
    const uint32_t width = isHalf ? 8 : std::max<uint32_t>(registers * 8, ir.width);
    const uint32_t place = values_.places[flag] + (isHalf && ir.channelGroup % 2 != 0);
    // A flag that was spilled further on in an earlier round is stored already, unless nothing read the copy.
    for (const CIRInstruction* at = ir.next; at && at->opcode == IROpcode::FlagToInteger; at = at->next)
        if (at->Destination(0).reg == place)
            return;
    RefPtr<CIRInstruction> store = CreateInstruction(program_.home, IROpcode::FlagToInteger, width,
                                                     {.registers = isHalf ? 1 : registers});
    if (store) {
        store->Destination(0).reg = place;
        store->ExtraSource(0).reg = flag;
        store->noMask = isWhole;
        store->channelGroup = isHalf ? ir.channelGroup : ir.channelGroup & ~1u;
    }
    Insert(*ir.block, ir.next, std::move(store), ir.sourceIndex);
}

// --- Loads

void CSpillCode::LoadPending()
{
    while (!pending_.Empty() && Ok(status_)) {
        const Run run = TakeRun(*pending_.begin());
        const SRegisterGroup& group = GroupOf(run.first);
        const CIRInstruction* constant = ConstantOf(group);
        if (!run.user)
            continue;
        if (group.space == RegisterSpace::Extra)
            LoadFlags(run);
        else if (constant)
            LoadConstant(run, *constant);
        else
            Load(run);
        Rename(run);
    }
    pending_.Clear();
    uses_.Clear();
}

CSpillCode::Run CSpillCode::TakeRun(uint32_t reg)
{
    const SRegisterGroup& group = GroupOf(reg);
    uint32_t first = reg, end = reg + 1;
    while (first > group.first && pending_.Contains(first - 1))
        --first;
    while (end < group.End() && pending_.Contains(end))
        ++end;
    Run run;
    uint32_t earliest = kNone;
    for (uint32_t i = first; i < end; ++i) {
        pending_.Remove(i);
        if (const uint32_t use = firstUse_[i]; use != kNone && (earliest == kNone || use > earliest))
            earliest = use;
    }
    if (earliest != kNone)
        run.user = uses_[earliest].ir;
    // A constant is loaded as a whole, and so are 64-bit values.
    if (ConstantOf(group)) {
        first = group.first;
        end = group.End();
    }
    if (DataOf(first) == ScratchData::HighQwords)
        --first;
    if (DataOf(end - 1) == ScratchData::LowQwords)
        ++end;
    run.first = first;
    run.count = end - first;
    run.loaded = program_.NewRegister(run.count);
    return run;
}

void CSpillCode::Load(const Run& run)
{
    ForEachPiece(run.first, run.count, [&](uint32_t first, uint32_t count, ScratchData data) {
        const SScratchMove move{.reg = run.loaded + first - run.first,
                                .registers = count,
                                .place = values_.places[first],
                                .width = data == ScratchData::WideWords ? 16u : 8u,
                                .data = TypeOf(data)};
        Insert(*run.user->block, run.user, CreateFill(program_, move), run.user->sourceIndex);
    });
}

void CSpillCode::LoadConstant(const Run& run, const CIRInstruction& load)
{
    RefPtr<CIRInstruction> copy = load.Clone();
    if (copy) {
        copy->Destination(0).reg = run.loaded;
        copy->noMask = true; // a source may read one channel's element, enabled or not
    }
    Insert(*run.user->block, run.user, std::move(copy), run.user->sourceIndex);
}

// The channel group to load a flag for. A run may hold the flags of both halves of a dispatch. Joins, and
// what reads their results, take both: there the place in the operands tells the half.
uint8_t CSpillCode::ChannelsOfFlag(const Run& run, uint32_t flag) const
{
    for (uint32_t first = flag + 1; first-- > run.first;) // operands may begin in front of the flag
        for (uint32_t use = firstUse_[first]; use != kNone; use = uses_[use].next) {
            const CIRInstruction& reader = *uses_[use].ir;
            if (!reader.Source(uses_[use].source).Covers(flag))
                continue;
            const uint32_t half =
                reader.opcode == IROpcode::FlagJoin ? uses_[use].source - reader.SourceCount() : flag - first;
            return static_cast<uint8_t>((reader.channelGroup & ~1u) + 2 * half);
        }
    return run.user->channelGroup & ~1u;
}

void CSpillCode::LoadFlags(const Run& run)
{
    const uint32_t registers = context_.registersPerValue;
    bool isWhole = false;
    for (uint32_t i = 0; i < run.count; ++i)
        for (uint32_t use = firstUse_[run.first + i]; use != kNone; use = uses_[use].next)
            isWhole |= UsesWholeFlag(*uses_[use].ir);
    for (uint32_t i = 0; i < run.count; ++i) {
        RefPtr<CIRInstruction> load = CreateInstruction(program_.home, IROpcode::NonZeroToFlag, 8 * registers,
                                                        {.registers = registers});
        if (load) {
            load->Source(0).reg = values_.places[run.first + i];
            load->ExtraDestination(0).reg = run.loaded + i;
            load->noMask = isWhole;
            load->channelGroup = ChannelsOfFlag(run, run.first + i);
        }
        Insert(*run.user->block, run.user, std::move(load), run.user->sourceIndex);
    }
}

void CSpillCode::Rename(const Run& run)
{
    if (!Ok(status_)) // without memory, uses may be missing
        return;
    for (uint32_t reg = run.first; reg < run.first + run.count; ++reg) {
        for (uint32_t use = firstUse_[reg]; use != kNone; use = uses_[use].next)
            uses_[use].ir->Source(uses_[use].source).reg += run.loaded - run.first;
        firstUse_[reg] = kNone;
    }
}

} // namespace OXA
