#include "passes/regalloc/scan/isolate_phis.h"

#include "ir/classes/control/subroutine.h"
#include "ir/graph/flow_roles.h"
#include "ir/program/translation_context.h"
#include "ir/type_codes.h"
#include "passes/analysis/lifetimes.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/scan/merge_queries.h"

#include <algorithm>

namespace OXA {
namespace {

// The bits that a register holds in all channels; empty where an instruction computes them.
std::optional<uint32_t> FindLoadedBits(const CIRInstruction* definition)
{
    const bool isLoad = definition && (definition->opcode == IROpcode::ScalarLoadImmediate ||
                                       definition->opcode == IROpcode::ScalarMove);
    if (!isLoad || !definition->Source(0).isImmediate || definition->Source(0).IsPacked() ||
        definition->IsPredicated() || definition->precise || definition->AllSourceCount() != 1 ||
        definition->Destination(0).saturate || definition->Destination(0).IsPacked() ||
        GetDataTypeBytes(definition->Destination(0).type) != 4)
        return {};
    return definition->Source(0).Immediate();
}

// The block from which on a function may copy a value: that which writes it, or its start. Inputs and what
// callers wrote are there by then, and for a variable that nothing sets any place will do.
const CBasicBlock& FirstBlockOf(const CIRInstruction& definition, const CFlowGraph& graph)
{
    const bool isWrittenHere =
        definition.block && definition.block->graph == &graph && !definition.Has(IRTrait::Undefined);
    return isWrittenHere ? *definition.block : *graph.entry;
}

// Lets an instruction run for the phi's channels, with the same plans for other widths.
void ServeLike(const CIRInstruction& phi, CIRInstruction& ir)
{
    ir.sourceIndex = phi.sourceIndex;
    ir.uniformity = phi.uniformity;
    ir.widthPlan = phi.widthPlan;
    ir.channelGroup = phi.channelGroup;
    ir.noMask = phi.noMask || phi.HasPhiMark();
    if (ir.narrowingClass != kNarrowedToOneRun)
        ir.narrowingClass = phi.narrowingClass;
}

} // namespace

bool IsBareLoopEnd(const CBasicBlock& block)
{
    const CIRInstruction* last = block.Instructions().Last();
    if (!ClosesLoop(last) || block.HasPredecessor(block))
        return false;
    const CIRInstruction* before = last->previous; // tells for all: phis stand at the top
    return !before || before->IsPhi() || LeadsBlock(*before);
}

const CBasicBlock* FindOnlyPredecessor(const CBasicBlock& block)
{
    return block.predecessors.Size() == 1 && &block != block.graph->entry ? block.predecessors[0] : nullptr;
}

void CIsolatePhisPass::VisitProgram()
{
    // Lifetimes spare most copies, which would take the allocators far longer than finding them.
    const bool mayFindLifetimes = program.context && program.valid.dominators;
    if (mayFindLifetimes && !program.valid.liveness)
        Check(FindLifetimes(program, {.count = program.context->registers.Bound()}));
    Check(reads_.Resize(chains.DefinitionCount()));
    ForEachBlock(program, [this](CBasicBlock& block) { NoteInstructions(block); });
    for (const RefPtr<CIRFunction>& function : program.functions)
        if (function && !function->IsRecursive())
            MarkArgumentsForAll(*function);
    bool hasCopies = false;
    if (mayFindLifetimes)
        ForEachBlock(program, [&](CBasicBlock& block) { hasCopies |= CopyAheadOf(block); });
    if (hasCopies) {
        Check(FindLifetimes(program, {.count = program.context->registers.Bound()}));
        flagWriters_.Clear();
        ForEachBlock(program, [this](CBasicBlock& block) { NoteInstructions(block); });
    }
    CPass::VisitProgram();
    for (const uint32_t constant : constants_)
        if (CIRInstruction* load = chains.Definition(constant); load && !chains.HasUses(constant))
            load->block->RemoveInstruction(*load);
    for (CIRInstruction* ir : flagWriters_)
        if (Ok(Status()) && LeavesLoopInParts(*ir))
            CopyFlags(*ir);
}

// Collects all that the pass has to know of the instructions in one walk over the program.
void CIsolatePhisPass::NoteInstructions(CBasicBlock& block)
{
    uint32_t position = 0;
    const uint32_t first = flagWriters_.Size();
    Check(reads_.Note(block));
    for (CIRInstruction& ir : block.Instructions()) {
        ir.position = position += CMergeWebs::kStep;
        if (ir.TiedExtraSourceCount() != 0)
            Check(flagWriters_.PushBack(&ir));
        if (HoldsSharedData(ir))
            MarkMergesOf(ir);
        Check(reads_.Note(ir));
    }
    std::reverse(flagWriters_.begin() + first, flagWriters_.end());
}

void CIsolatePhisPass::VisitFunction(CIRFunction& function)
{
    CMergeWebs webs(program, reads_);
    // Listed first, for isolating them adds others.
    Array<CIRPhi*> phis;
    for (CBasicBlock& block : function.flowGraph->Blocks()) {
        webs.AddMerges(block);
        for (CIRPhi& phi : block.Phis())
            Check(phis.PushBack(&phi));
    }
    Check(webs.Status()); // phis may name a web that there was no memory for
    behindPhis_ = nullptr;
    apart_.Clear();
    uint32_t count = 0; // of phis that change
    for (CIRPhi* phi : phis) {
        const uint32_t known = apart_.Size();
        if (Ok(Status()))
            FindValuesApart(*phi, webs);
        if (apart_.Size() != known || !KeepsPlace(*phi, webs))
            phis[count++] = phi;
    }
    Check(phis.Resize(count));
    SValueApart* next = apart_.begin();
    for (CIRPhi* phi : phis) {
        SValueApart* const first = next;
        while (next != apart_.end() && next->phi == phi)
            ++next;
        if (Ok(Status()))
            Isolate(*phi, {first, next}, webs);
    }
    Check(webs.Status());
    if (program.functions.Size() > 1)
        VisitCalls(function);
}

// Phis at the start of a function have a source for every call of it, maybe thousands. So the chains forget
// and learn these uses once, not with each call.
void CIsolatePhisPass::VisitCalls(const CIRFunction& function)
{
    HashMap<uint64_t, CIRFunction*> callees;
    Array<CIRPhi*> merges;
    for (CBasicBlock& block : function.flowGraph->Blocks())
        ForEachCall(program, block, [&](const CIRInstruction&, CIRFunction& callee) {
            const auto name = reinterpret_cast<uintptr_t>(&callee);
            if (callees.Find(name))
                return;
            Check(callees.Insert(name, &callee));
            for (CIRPhi& phi : callee.flowGraph->entry->Phis())
                Check(merges.PushBack(&phi));
        });
    for (CIRPhi* phi : merges)
        chains.Unregister(*phi);
    for (CBasicBlock& block : function.flowGraph->Blocks()) {
        if (!block.holdsCall)
            continue;
        for (CIRInstruction& ir : block.Instructions().Reversed()) {
            const CIRFunction* callee = FindCallee(program, ir);
            if (!callee)
                continue;
            IsolateArguments(As<CIRSubroutine>(ir), *callee);
            CopyResults(As<CIRSubroutine>(ir), *callee);
        }
    }
    for (CIRPhi* phi : merges)
        Check(chains.Register(*phi));
}

// The block where one copy serves all ways on which the phi gets the value. It lies in front of loops around
// them, as switches are, which would repeat the copy.
CBasicBlock* CIsolatePhisPass::FindBlockAhead(const CIRPhi& phi, uint32_t value) const
{
    const CBasicBlock& block = *phi.block;
    CBasicBlock* ahead = nullptr;
    for (uint32_t source = 0; source < phi.AllSourceCount(); ++source) {
        const bool isFromHere = phi.Source(source).IsRegister(value);
        for (uint32_t way = phi.FirstWayOf(source); isFromHere && way < phi.PastWaysOf(source); ++way) {
            CBasicBlock* const predecessor = block.predecessors[way];
            if (!ahead)
                ahead = predecessor;
            while (ahead && !CFlowGraph::Dominates(*ahead, *predecessor))
                ahead = ahead->ImmediateDominator();
            if (!ahead)
                return nullptr;
        }
    }
    const CBasicBlock& first = FirstBlockOf(*chains.Definition(value), *block.graph);
    const auto mayStandIn = [&](const CBasicBlock& place) {
        return GetBlockLoopDepth(place) <= GetBlockLoopDepth(block) && !IsBareLoopEnd(place);
    };
    while (ahead && ahead != &first && !mayStandIn(*ahead))
        ahead = ahead->ImmediateDominator();
    // Channels may get the value each in its own round, in a block that doesn't lead here for all of them.
    return ahead && mayStandIn(*ahead) && CFlowGraph::Dominates(first, *ahead) ? ahead : nullptr;
}

// Variables that start with the same value share its register, which arrives from hundreds of cases at the
// phis of all of them. One copy for each phi, in front of the cases, takes the place of one in every case. So
// does one declaration for a variable that the cases leave unset. Returns whether there are any.
bool CIsolatePhisPass::CopyAheadOf(CBasicBlock& block)
{
    if (!CMergeWebs::IsCrowded(block))
        return false;
    CMergeWebs webs(program, reads_);
    CSparseSet taken;
    bool hasCopies = false;
    for (CIRPhi& phi : block.Phis())
        while (const uint32_t value = Ok(Status()) ? webs.FindValueToCopy(phi, taken) : 0) {
            CBasicBlock* const ahead = FindBlockAhead(phi, value);
            if (!ahead || !room_.Take(*ahead, phi, value))
                break;
            const uint32_t copy = program.NewRegister();
            InsertCopy(phi, *ahead, ahead->FindEndPlace(), copy, value);
            ReadCopy(phi, value, copy);
            for (const SIRSource& source : phi.AllSources())
                if (CIRPhi* const arm = FindMergedArm(phi, source, *ahead))
                    ReadCopy(*arm, value, copy);
            Check(reads_.byOneMerge.Set(copy));
            hasCopies = true;
        }
    Check(webs.Status());
    Check(room_.Status());
    return hasCopies;
}

// The phi behind a branch within one of the ways, as in the last case of a switch. Where the branch leaves
// the variable as it was, the copy has its register already.
CIRPhi* CIsolatePhisPass::FindMergedArm(const CIRPhi& phi, const SIRSource& source,
                                        const CBasicBlock& ahead) const
{
    CIRInstruction* const arm = source.IsRegister() ? chains.Definition(source.reg) : nullptr;
    const bool isBehindCopy = arm && arm->IsPhi() && arm->block->graph == ahead.graph &&
                              arm->block != &ahead && CFlowGraph::Dominates(ahead, *arm->block);
    return isBehindCopy && !chains.HasMoreUsesThan(source.reg, 1) && IsWrittenLike(*arm, phi) &&
                   CopyWidth(program, *arm) == CopyWidth(program, phi)
               ? &As<CIRPhi>(*arm)
               : nullptr;
}

void CIsolatePhisPass::ReadCopy(CIRPhi& phi, uint32_t value, uint32_t copy)
{
    const auto isFromHere = [value](const SIRSource& source) { return source.IsRegister(value); };
    if (std::ranges::none_of(phi.AllSources(), isFromHere))
        return;
    chains.Unregister(phi);
    for (SIRSource& source : phi.AllSources())
        if (isFromHere(source))
            source.reg = copy;
    Check(chains.Register(phi));
}

// Whether channels that wait while a subroutine runs still need what an earlier call brought.
bool CIsolatePhisPass::IsNeededElsewhere(const CIRInstruction& phi)
{
    if (!phi.block->isSubroutineEntry)
        return false;
    for (const SWaitingPlace* place = phi.block->elsewhere; place; place = place->others)
        if (ArrivingIn(*place->block).TestBit(phi.Destination(0).reg))
            return true;
    return false;
}

// Fields of a message header or an answer, or words of flags: whether a channel is enabled says nothing about
// the dword that has its number.
bool CIsolatePhisPass::HoldsSharedData(const CIRInstruction& ir)
{
    return ir.kind == IRKind::FieldWrite || ir.kind == IRKind::ComputeMessage ||
           (ir.kind == IRKind::ComputeSetup && ir.NeedsTiedSources()) ||
           (ir.opcode == IROpcode::DeclareRegisterBlock && ir.noMask);
}

// Whether the reader takes values of channels that may wait elsewhere. Who asks for one that runs finds that
// of this call.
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

// Blocks of memory are found by the first channel's address, and channels read others, also in functions that
// some have called without them. So these get the arguments of every call, unless they still need their own:
// in recursive functions, and behind calls of subroutines, which share their callers' registers.
void CIsolatePhisPass::MarkArgumentsForAll(const CIRFunction& function)
{
    const auto isReadForAll = [this](const CIRInstruction& phi) {
        const uint32_t reg = phi.Destination(0).reg;
        for (const CIRInstruction& user : chains.UsersOf(reg))
            if (ReadsWaitingChannels(user, reg))
                return true;
        return false;
    };
    Array<CIRInstruction*> marked;
    const auto mark = [&](CIRInstruction& phi) {
        if (phi.HasPhiMark() || !IsFunctionEntry(*phi.block) || IsNeededElsewhere(phi))
            return;
        phi.SetPhiMark(true);
        Check(marked.PushBack(&phi));
    };
    for (CBasicBlock& block : function.flowGraph->Blocks())
        if (IsFunctionEntry(block))
            for (CIRPhi& phi : block.Phis())
                if (isReadForAll(phi))
                    mark(phi);
    // Callers may pass on arguments of their own.
    while (Ok(Status()) && !marked.Empty())
        for (const SIRSource& source : marked.PopBack()->AllSources())
            if (CIRInstruction* value = source.IsRegister() ? chains.Definition(source.reg) : nullptr;
                value && value->IsPhi())
                mark(*value);
}

// A phi may hand its value on to other phis, in loops also to earlier ones.
void CIsolatePhisPass::MarkMergesOf(const CIRInstruction& value)
{
    Array<const CIRInstruction*> holders;
    Check(holders.PushBack(&value));
    while (Ok(Status()) && !holders.Empty()) {
        const CIRInstruction& holder = *holders.PopBack();
        const bool isAnswer = holder.kind == IRKind::ComputeMessage; // of which phis only get parts
        for (const SIRDestination& result : holder.AllDestinations()) {
            if (!result.IsRegister())
                continue;
            for (CIRInstruction& user : chains.UsersOf(result.reg)) {
                const bool isMarked =
                    isAnswer ? user.opcode == IROpcode::RegisterSplit : user.IsPhi() && !user.HasPhiMark();
                if (!isMarked)
                    continue;
                user.SetPhiMark(true);
                Check(holders.PushBack(&user));
            }
        }
    }
}

// A compare for some channels copies the other flags from an older register, those of all channels at once.
// Channels that have left the loop would lose the flags that they got in an earlier round.
bool CIsolatePhisPass::LeavesLoopInParts(const CIRInstruction& ir) const
{
    if (ir.TiedExtraSourceCount() == 0 || GetBlockLoopDepth(*ir.block) == 0)
        return false;
    for (const CIRInstruction& user : chains.UsersOf(ir.ExtraDestination(0).reg))
        if (user.block != ir.block)
            return true;
    return false;
}

void CIsolatePhisPass::CopyFlags(CIRInstruction& ir)
{
    chains.Unregister(ir);
    uint32_t& flags = ir.ExtraDestination(0).reg;
    const uint32_t wanted = std::exchange(flags, program.NewRegister());
    Check(chains.Register(ir));
    Check(
        SuccessIf(ir.block->InsertFlagCopyBefore(ir.next, ir.width, wanted, flags), ErrorCode::OutOfMemory));
    CountChange();
}

void CIsolatePhisPass::FindValuesApart(CIRPhi& phi, CMergeWebs& webs)
{
    const CBasicBlock& block = *phi.block;
    if (&block == block.graph->entry) // its callers take care of the sources
        return;
    if (!Check(AcceptIf(phi.WayCount() == block.predecessors.Size())))
        return;
    const uint32_t first = apart_.Size();
    for (uint32_t i = 0; i < phi.WayCount(); ++i) {
        const SIRSource& source = phi.FromWay(i);
        if (!source.IsRegister() || webs.Join(phi, i))
            continue;
        SValueApart value{.phi = &phi, .way = i, .last = i, .value = source.reg, .copy = 0};
        // Names for all of a thousand breaks would take time and memory. CopyOnWays asks again for the way
        // from the code in front.
        if (!webs.Has(phi) && apart_.Size() != first && SharesCopy(apart_.Back(), value) &&
            block.predecessors[apart_.Back().way] != block.previous) {
            apart_.Back().last = i;
            continue;
        }
        value.copy = program.NewRegister();
        webs.NameCopy(phi, i, value.copy);
        Check(apart_.PushBack(value));
    }
}

// Whether the copy for the way before serves this one as well: a value often arrives from several breaks of a
// loop, each right behind the other.
bool CIsolatePhisPass::SharesCopy(const SValueApart& before, const SValueApart& value)
{
    const CBasicBlock& first = *value.phi->block->predecessors[before.last];
    const CBasicBlock& next = *value.phi->block->predecessors[value.way];
    return before.value == value.value && value.phi->opcode == IROpcode::Phi &&
           FindOnlyPredecessor(next) == &first && !IsBareLoopEnd(first) && !IsBareLoopEnd(next);
}

// Whether the result needs no copy. From a loop's end, the next phis take it elsewhere.
bool CIsolatePhisPass::KeepsPlace(const CIRPhi& phi, const CMergeWebs& webs)
{
    return webs.KeepsResult(phi) || IsBareLoopEnd(*phi.block);
}

void CIsolatePhisPass::Isolate(CIRPhi& phi, std::span<SValueApart> apart, const CMergeWebs& webs)
{
    CBasicBlock& block = *phi.block;
    const uint32_t result = phi.Destination(0).reg;
    // The next round took its values from where they come, see MergeAtPhi.
    if (IsBareLoopEnd(block) && !chains.HasUses(result)) {
        block.RemoveInstruction(phi);
        return;
    }
    const bool keepsPlace = KeepsPlace(phi, webs);
    chains.Unregister(phi);
    if (!apart.empty())
        CopyOnWays(phi, apart, webs);
    if (!keepsPlace)
        phi.Destination(0).reg = program.NewRegister();
    Check(chains.Register(phi));
    if (!keepsPlace)
        InsertCopy(phi, block, FindPlaceBehindPhis(block), result, phi.Destination(0).reg);
}

void CIsolatePhisPass::CopyOnWays(CIRPhi& phi, std::span<SValueApart> apart, const CMergeWebs& webs)
{
    const CBasicBlock& block = *phi.block;
    // Of all ways into a block, that from the code in front of it comes first, but it lies behind the others:
    // the copy for the last of them may serve it.
    if (block.predecessors[apart.front().way] == block.previous)
        std::ranges::rotate(apart, apart.begin() + 1);
    const bool isShared = phi.SharesSources();
    if (isShared)
        Check(phi.ListWays(ways_));
    const std::span<SIRSource> ways = isShared ? std::span(ways_.begin(), ways_.Size()) : phi.AllSources();
    const SValueApart* before = nullptr;
    for (SValueApart& value : apart) {
        const uint32_t own = value.copy;
        if (webs.Has(phi))
            value.copy = webs.FindFirstCopy(phi, value.way, own);
        else if (before && SharesCopy(*before, value))
            value.copy = before->copy;
        for (uint32_t i = value.way; i <= value.last && Ok(Status()); ++i)
            if (ways[i].IsRegister())
                ways[i].reg = value.copy;
        if (value.copy == own)
            CopyAtEnd(phi, {block.predecessors[value.way], own, value.value});
        before = &value;
    }
    if (isShared && Ok(Status()))
        Check(phi.SetWays(ways_));
}

// Copies for earlier phis stand there already, and the next one goes in front of them.
CIRInstruction* CIsolatePhisPass::FindPlaceBehindPhis(const CBasicBlock& block)
{
    if (!behindPhis_ || behindPhis_->block != &block)
        return behindPhis_ = block.FindFirstNonLeadingInstruction(true);
    for (CIRInstruction* before = behindPhis_->previous; before && !before->IsPhi() && !LeadsBlock(*before);
         before = before->previous)
        behindPhis_ = before;
    return behindPhis_;
}

void CIsolatePhisPass::IsolateArguments(CIRSubroutine& call, const CIRFunction& callee)
{
    for (CIRPhi& phi : callee.flowGraph->entry->Phis()) {
        SIRSource& source = phi.Source(call.site);
        if (!source.IsRegister())
            continue;
        const uint32_t value = std::exchange(source.reg, program.NewRegister());
        InsertCopy(phi, *call.block, &call, source.reg, value);
    }
}

// Copies replace the declarations of the call's results, as far as these are read.
void CIsolatePhisPass::CopyResults(const CIRSubroutine& call, const CIRFunction& callee)
{
    uint32_t output = callee.registers.firstOutputName;
    uint32_t result = call.firstResult;
    for ([[maybe_unused]] const uint32_t reg : callee.registers.outputs) {
        CIRInstruction* declaration = chains.Definition(result++);
        CIRInstruction* value = chains.Definition(output++);
        if (!value)
            continue;
        if (value->IsMove() || value->opcode == IROpcode::FlagCopyPerChannel)
            value->precise = false; // kept for the callers until now
        if (!declaration)
            continue;
        const SIRDestination& destination =
            declaration->Destination(declaration->FindRegisterOperand(result - 1));
        CBasicBlock& block = *declaration->block;
        CIRInstruction* copy =
            value->ExtraDestinationCount()
                ? block.InsertFlagCopyBefore(declaration, value->width, destination.reg, output - 1)
                : block.InsertMoveBefore(declaration, value->width, destination, output - 1);
        if (!Check(SuccessIf(copy, ErrorCode::OutOfMemory)))
            return;
        copy->channelGroup = value->channelGroup;
        copy->noMask = declaration->noMask;
        block.RemoveInstruction(*declaration);
        CountChange();
    }
}

void CIsolatePhisPass::CopyAtEnd(const CIRPhi& phi, const SCopy& wanted)
{
    Check(copies_.PushBack(wanted));
    while (Ok(Status()) && !copies_.Empty()) {
        const SCopy copy = copies_.PopBack();
        if (IsBareLoopEnd(*copy.block))
            MergeAtPhi(phi, copy);
        else
            InsertCopy(phi, *copy.block, copy.block->FindEndPlace(), copy.to, copy.from);
    }
}

// Lets the predecessors of a bare loop end copy the value, each on its way.
void CIsolatePhisPass::MergeAtPhi(const CIRPhi& phi, const SCopy& copy)
{
    const BlockEdges& predecessors = copy.block->predecessors;
    const CIRInstruction* definition = chains.Definition(copy.from);
    const bool isMergedHere = definition && definition->IsPhi() && definition->block == copy.block;
    passesMergesBy_ |= isMergedHere;
    const auto arrivingFrom = [&](uint32_t i) {
        return isMergedHere ? As<CIRPhi>(*definition).FromWay(i).reg : copy.from;
    };
    if (predecessors.Size() == 1) {
        Check(copies_.PushBack({predecessors[0], copy.to, arrivingFrom(0)}));
        return;
    }
    RefPtr<CIRInstruction> merge = CreatePhi(program.home, phi.opcode, predecessors.Size(), 0);
    if (!Check(SuccessIf(bool(merge), ErrorCode::OutOfMemory)))
        return;
    As<CIRPhi>(*merge).SetSpan(phi.Destination(0).span);
    merge->Destination(0) = phi.Destination(0);
    merge->Destination(0).reg = copy.to;
    merge->width = phi.width;
    merge->SetPhiMark(phi.HasPhiMark());
    ServeLike(phi, *merge);

    for (uint32_t i = 0; i < predecessors.Size(); ++i) {
        const uint32_t reg = program.NewRegister();
        merge->Source(i).reg = reg;
        Check(copies_.PushBack({predecessors[i], reg, arrivingFrom(i)}));
    }
    Check(copy.block->InsertAtHead(std::move(merge)));
}

uint32_t CopyWidth(const CIRProgram& program, const CIRInstruction& phi)
{
    constexpr uint32_t kOneRun = 8;
    if (phi.narrowingClass == kNarrowedToOneRun || phi.widthPlan != WidthPlan::Widen)
        return kOneRun;
    return std::max<uint32_t>(phi.width, program.path.simdMode);
}

// Looks once at the readers of a constant, for hundreds of phis may have it in common.
bool CIsolatePhisPass::OnlyFeedsPhis(uint32_t constant)
{
    if (const bool* known = onlyFeedPhis_.Find(constant))
        return *known;
    const bool onlyFeedsPhis =
        chains.AllReads(constant, [](const CIRInstruction& reader, uint32_t) { return reader.IsPhi(); });
    Check(onlyFeedPhis_.Insert(constant, onlyFeedsPhis));
    if (onlyFeedsPhis)
        Check(constants_.PushBack(constant));
    return onlyFeedsPhis;
}

// One instruction, where a register for the constant would take two. Like a copy, it stays at the block's
// end: in front of it the register may hold another value of the phi.
void CIsolatePhisPass::LoadForPhi(const CIRInstruction& phi, CBasicBlock& block, CIRInstruction* place,
                                  uint32_t to, uint32_t constant)
{
    SIRDestination destination = phi.Destination(0);
    RefPtr<CIRInstruction> load = CreateInstruction(program.home, IROpcode::ScalarLoadImmediate,
                                                    CopyWidth(program, phi), {.registers = destination.span});
    if (load) {
        destination.reg = to;
        destination.type = load->Destination(0).type;
        load->Destination(0) = destination;
        load->Source(0).MakeImmediate(constant);
        ServeLike(phi, *load);
    }
    Check(block.InsertInstructionBefore(place, std::move(load)));
}

// Where the value was never written, as at early returns, any will do. The declaration stands for a copy: it
// names the same channels, for the phi to share its register.
void CIsolatePhisPass::DeclareForPhi(const CIRInstruction& phi, CBasicBlock& block, CIRInstruction* place,
                                     uint32_t to, IROpcode opcode)
{
    CIRInstruction* const declaration =
        block.InsertDeclarationBefore(place, to, phi.Destination(0).span, opcode);
    if (!Check(SuccessIf(declaration != nullptr, ErrorCode::OutOfMemory)))
        return;
    declaration->width = static_cast<uint8_t>(CopyWidth(program, phi));
    declaration->Destination(0).packing = phi.Destination(0).packing;
    declaration->Destination(0).halfStride = phi.Destination(0).halfStride;
    ServeLike(phi, *declaration);
}

void CIsolatePhisPass::InsertCopy(const CIRInstruction& phi, CBasicBlock& block, CIRInstruction* place,
                                  uint32_t to, uint32_t from)
{
    CountChange();
    const CIRInstruction* const definition = chains.Definition(from);
    if (definition && definition->Has(IRTrait::Undefined))
        return DeclareForPhi(phi, block, place, to, definition->opcode);
    const std::optional<uint32_t> constant = FindLoadedBits(definition);
    if (constant && phi.opcode == IROpcode::Phi && !phi.Destination(0).IsPacked() && OnlyFeedsPhis(from))
        return LoadForPhi(phi, block, place, to, *constant);
    // Copies for one phi differ in their registers only.
    if (copiedPhi_ == &phi) {
        RefPtr<CIRInstruction> copy = lastCopy_->Clone();
        if (copy) {
            copy->Destination(0).reg = to;
            copy->Source(0).reg = from;
        }
        Check(block.InsertInstructionBefore(place, std::move(copy)));
        return;
    }
    const bool isFlag = phi.opcode == IROpcode::PhiFlag;
    SIRDestination destination = phi.Destination(0);
    destination.reg = to;
    CIRInstruction* copy = isFlag ? block.InsertFlagCopyBefore(place, CopyWidth(program, phi), to, from)
                                  : block.InsertMoveBefore(place, CopyWidth(program, phi), destination, from);
    if (!Check(SuccessIf(copy != nullptr, ErrorCode::OutOfMemory)))
        return;
    ServeLike(phi, *copy);
    copiedPhi_ = isFlag ? nullptr : &phi;
    lastCopy_ = copy;
}

} // namespace OXA
