// Values that channels read from others, which may wait elsewhere. They must be there for all channels,
// though calls and merges copy values for those that run.
#include "ir/type_codes.h"
#include "passes/regalloc/scan/isolate_phis.h"
#include "passes/regalloc/scan/merge_queries.h"

#include <algorithm>

namespace OXA {
namespace {

bool ReturnsFromSubroutine(const CBasicBlock& block)
{
    const CIRInstruction* const last = block.Instructions().Last();
    return last && last->opcode == IROpcode::SubroutineReturn;
}

// Whether calls lead to the block, which then has a phi for each argument.
bool IsFunctionEntry(const CBasicBlock& block)
{
    return &block == block.graph->entry || block.isSubroutineEntry;
}

// Finds out whether one value reaches a place on all ways. Blocks know no callers: a subroutine seems to
// return behind every call, so that merges and arguments there seem to bring the values of all of them.
class CCommonValue
{
public:
    explicit CCommonValue(const CDefUseChains& chains) : chains_(chains) {}

    // A merge with its values, or a block where a value arrives without one.
    bool AddMerge(const CIRInstruction& phi)
    {
        return Add(*phi.block, phi.Destination(0).reg, [&](uint32_t i) { return phi.Source(i).reg; });
    }
    bool AddPlace(const CBasicBlock& block, uint32_t reg)
    {
        return Add(block, reg, [reg](uint32_t) { return reg; });
    }
    // 0: there are several.
    uint32_t Find()
    {
        for (uint32_t i = 0; i < ways_.Size(); ++i)
            if (!Follow(ways_[i]))
                return 0;
        return value_;
    }

private:
    struct SWay // along an edge
    {
        const CBasicBlock* from;
        const CBasicBlock* to;
        uint32_t reg; // that arrives
    };
    struct SPlace
    {
        const CBasicBlock* block;
        uint32_t reg;
        bool operator==(const SPlace&) const = default;
    };

    template <class ValueOf>
    bool Add(const CBasicBlock& block, uint32_t reg, ValueOf valueOf)
    {
        const SPlace place{&block, reg};
        if (places_.Contains(place))
            return true;
        steps_ += block.predecessors.Size();
        bool isAdded = places_.Size() < kMostPlaces && steps_ < kMostSteps && Ok(places_.PushBack(place));
        for (uint32_t i = 0; i < block.predecessors.Size() && isAdded; ++i)
            isAdded = Ok(ways_.PushBack({block.predecessors[i], &block, valueOf(i)}));
        return isAdded;
    }

    // False when the value is another one, or unknown.
    bool Follow(SWay way)
    {
        for (;;) {
            const CIRInstruction* const value = chains_.Definition(way.reg);
            if (!value || value->Has(IRTrait::Undefined))
                return false;
            if (value->IsPhi() && !IsFunctionEntry(*value->block))
                return AddMerge(*value);
            const CBasicBlock* const entry =
                value->IsPhi() && value->block->isSubroutineEntry ? value->block : nullptr;
            if (entry && !FindLastCall(way, *entry))
                return way.from && AddPlace(*way.to, way.reg);
            if (!entry || way.from == entry) {
                value_ = value_ == 0 ? way.reg : value_;
                return value_ == way.reg;
            }
            const BlockEdges& calls = entry->predecessors;
            way.reg =
                value->Source(static_cast<uint32_t>(std::ranges::find(calls, way.from) - calls.begin())).reg;
            way.to = entry;
        }
    }

    // Goes up to the last call of the subroutine, or to its entry from within it, through all others that ran
    // since. False where several calls may have been the last one.
    bool FindLastCall(SWay& way, const CBasicBlock& entry)
    {
        Array<const CBasicBlock*> callers; // of the subroutines around
        while (way.from && way.from != &entry) {
            const CBasicBlock* const call = ReturnsFromSubroutine(*way.from) ? way.to->previous : nullptr;
            if (call && !call->successors.Empty() && call->successors[0] == &entry) {
                way.from = call;
                return true;
            }
            if (++steps_ > kMostSteps || (call && !Ok(callers.PushBack(call)))) {
                way.from = nullptr;
                return false;
            }
            const CBasicBlock& block = *(way.to = way.from);
            if (block.isSubroutineEntry && !callers.Empty()) {
                way.from = callers.PopBack();
                continue;
            }
            way.from = block.predecessors.Size() == 1 ? block.predecessors[0] : block.ImmediateDominator();
            if (way.from && block.predecessors.Size() != 1 && ReturnsFromSubroutine(*way.from))
                return false;
        }
        return way.from != nullptr;
    }

    // Who looks further than this takes the value for several.
    static constexpr uint32_t kMostPlaces = 64, kMostSteps = 2000;

    const CDefUseChains& chains_;
    Array<SWay> ways_;
    Array<SPlace> places_; // whose ways are known
    uint32_t value_ = 0;
    uint32_t steps_ = 0;
};

bool NeedsThere(const CIRPhi& phi, const SWaitingPlace& place)
{
    return ArrivingIn(*place.block).TestBit(phi.Destination(0).reg);
}

// Whether channels that wait during some call still need what an earlier one brought.
bool IsNeededElsewhere(const CIRPhi& phi)
{
    const SWaitingPlace* place = phi.block->elsewhere;
    while (place && !NeedsThere(phi, *place))
        place = place->others;
    return place != nullptr;
}

} // namespace

// Whether the reader takes values of channels that may wait elsewhere. Who asks for a channel that runs finds
// one of this call's.
bool CIsolatePhisPass::ReadsWaitingChannels(const CIRInstruction& user, uint32_t reg) const
{
    const CIRInstruction* const channel =
        user.opcode == IROpcode::ChannelRead ? DefinitionOf(user.Source(1)) : nullptr;
    if (user.IsPhi() || (channel && channel->opcode == IROpcode::FirstEnabledChannel))
        return false;
    return (user.noMask && user.narrowingClass != kNarrowedToOneRun) || user.Has(IRTrait::ReadsAnyChannel) ||
           std::ranges::any_of(user.Sources(), [reg](const SIRSource& source) {
               return source.IsRegister(reg) && source.elementSelected;
           });
}

// Whether channels that wait at a place still have the value that came from there, though others have gone
// on. Where it is computed again, they have that of an earlier round or call.
bool CIsolatePhisPass::StaysFor(const CBasicBlock& place, const CIRInstruction& value) const
{
    if (!value.block || value.block == value.block->graph->entry) // declarations are in none
        return true;
    // Subroutines stand behind the end of the thread. Channels that jump back go on with the next round
    // before others are through with theirs.
    if (value.block->number > value.block->graph->exit->number || program.features.Has(IRFeature::Goto))
        return false;
    return GetBlockLoopDepth(*value.block) <= GetBlockLoopDepth(place);
}

// Whether channels that wait during a call still need what an earlier one brought, and that is another value.
bool CIsolatePhisPass::NeedsEarlierArgument(const CIRPhi& phi, const CBasicBlock& call,
                                            uint32_t argument) const
{
    constexpr uint32_t kMost = 16; // places, for there may be as many as calls
    const CIRInstruction* const value = chains.Definition(argument);
    uint32_t count = 0;
    for (const SWaitingPlace* place = call.elsewhere; place; place = place->others) {
        if (!NeedsThere(phi, *place))
            continue;
        CCommonValue earlier(chains);
        if (++count > kMost || !value || !StaysFor(*place->block, *value) ||
            !earlier.AddPlace(*place->block, phi.Destination(0).reg) || earlier.Find() != argument)
            return true;
    }
    return false;
}

// The value that reaches a merge on all ways; 0: there are several.
uint32_t CIsolatePhisPass::FindOnlyValue(const CIRPhi& phi) const
{
    CCommonValue common(chains);
    const uint32_t only = common.AddMerge(phi) ? common.Find() : 0;
    const CIRInstruction* const value = chains.Definition(only);
    const bool isAlike = value && value->Destination(0).IsRegister(only) &&
                         value->Destination(0).span == phi.Destination(0).span &&
                         value->Destination(0).packing == phi.Destination(0).packing;
    return isAlike ? only : 0;
}

// Behind a merge that leaves a value as it is, who looks at waiting channels reads the value itself: the
// merge has it for those that came there.
void CIsolatePhisPass::ReadPastMerge(const CIRPhi& merge)
{
    const uint32_t reg = merge.Destination(0).reg;
    Array<CIRInstruction*> readers;
    for (CIRInstruction& user : chains.UsersOf(reg))
        if (ReadsWaitingChannels(user, reg))
            Check(readers.PushBack(&user));
    const uint32_t value = readers.Empty() ? 0 : FindOnlyValue(merge);
    for (CIRInstruction* reader : readers)
        for (uint32_t i = 0; i < reader->AllSourceCount() && value != 0; ++i)
            if (reader->Source(i).IsRegister(reg))
                readsPastMerges_ |= SetSourceRegister(*reader, i, value);
}

// Blocks of memory are found by the first channel's address, and lanes read each other, also in functions
// that others have called without them. So these get the arguments of every call, but in recursive functions
// they may still need their own.
void CIsolatePhisPass::MarkArgumentsForAll(const CIRFunction& function)
{
    const auto isReadForAll = [this](const CIRPhi& phi) {
        const uint32_t reg = phi.Destination(0).reg;
        for (const CIRInstruction& user : chains.UsersOf(reg))
            if (ReadsWaitingChannels(user, reg))
                return true;
        return false;
    };
    Array<CIRPhi*> marked;
    const auto mark = [&](CIRPhi& phi) {
        if (phi.HasPhiMark())
            return;
        const bool isShared = phi.block->isSubroutineEntry && IsNeededElsewhere(phi);
        if (isShared && !MayBlend(phi))
            return;
        if (isShared)
            Check(blended_.Set(phi.Destination(0).reg));
        phi.SetPhiMark(true);
        Check(marked.PushBack(&phi));
    };
    for (CBasicBlock& block : function.flowGraph->Blocks())
        for (CIRPhi& phi : block.Phis()) {
            if (IsFunctionEntry(block) && isReadForAll(phi))
                mark(phi);
            else if (function.flowGraph->hasSubroutines && !IsFunctionEntry(block) && !phi.HasPhiMark())
                ReadPastMerge(phi);
        }
    // Callers may pass on arguments of their own.
    while (Ok(Status()) && !marked.Empty()) {
        CIRPhi& phi = *marked.PopBack();
        for (uint32_t i = 0; i < phi.AllSourceCount(); ++i) {
            CIRInstruction* const value = DefinitionOf(phi.Source(i));
            if (!value || !value->IsPhi())
                continue;
            if (IsFunctionEntry(*value->block))
                mark(As<CIRPhi>(*value));
            else if (const uint32_t only = value->block->graph->hasSubroutines && !value->HasPhiMark()
                                               ? FindOnlyValue(As<CIRPhi>(*value))
                                               : 0)
                readsPastMerges_ |= SetSourceRegister(phi, i, only);
        }
    }
}

// Whether BlendForCall has a form for the phi's values.
bool CIsolatePhisPass::MayBlend(const CIRPhi& phi) const
{
    constexpr uint32_t kChannelsInRegister = 8;
    const SIRDestination& value = phi.Destination(0);
    const uint32_t width = CopyWidth(program, phi);
    return phi.opcode == IROpcode::Phi && width <= 16 && value.span * kChannelsInRegister == width &&
           !value.IsPacked() && !value.halfStride && GetDataTypeBytes(value.type) == 4;
}

// The argument of a call for the channels that run, and for all others what they have from an earlier one.
uint32_t CIsolatePhisPass::BlendForCall(const CIRPhi& phi, CBasicBlock& block, uint32_t argument)
{
    const SIRDestination& before = phi.Destination(0);
    const CIRInstruction* const definition = chains.Definition(argument);
    if (argument == before.reg || !NeedsEarlierArgument(phi, block, argument))
        return argument;
    if (definition && definition->Has(IRTrait::Undefined))
        return before.reg;
    const uint32_t width = CopyWidth(program, phi);
    CIRInstruction* const place = block.FindEndPlace();
    RefPtr<CIRInstruction> running =
        CreateInstruction(program.home, IROpcode::EnabledChannelsToFlag, width, {});
    RefPtr<CIRInstruction> blend =
        CreateInstruction(program.home, IROpcode::ScalarSelect, width, {.registers = before.span});
    if (!Check(SuccessIf(running && blend, ErrorCode::OutOfMemory)))
        return argument;
    const uint32_t flag = program.NewRegister(), blended = program.NewRegister(before.span);
    ServeLike(phi, *running);
    running->noMask = false;
    running->ExtraDestination(0).reg = flag;
    ServeLike(phi, *blend);
    blend->Destination(0).reg = blended;
    blend->Destination(0).type = IRDataType::U32; // which keeps all bits
    blend->Source(0).reg = argument;
    blend->Source(1).reg = before.reg;
    blend->ExtraSource(0).reg = flag;
    Check(block.InsertInstructionBefore(place, std::move(running)));
    Check(block.InsertInstructionBefore(place, std::move(blend)));
    return blended;
}

} // namespace OXA
