#include "passes/analysis/uniform_values.h"

#include "ir/classes/control/control_flow.h"
#include "ir/classes/control/declaration.h"
#include "ir/classes/message/memory_message.h"
#include "ir/graph/flow_roles.h"

#include <algorithm>

namespace OXA {
namespace {

// Levels settle within a few rounds. A value whose level changes even later is taken for varying.
constexpr uint32_t kPatience = 11;

// Where so many branches decide whether a block runs, channels are taken to part at one of them.
constexpr uint32_t kManyBranches = 64;

constexpr uint8_t kNotNarrow = 0; // CIRInstruction::narrowingClass
constexpr uint8_t kNarrowInLoop = 1;
constexpr uint8_t kNarrow = 2;

bool ReplicatesComponent(uint8_t swizzle) { return swizzle == ReplicateSwizzle(swizzle); }

// An instruction that wasn't visited yet counts as uniform.
uint32_t KnownLevelOf(const CIRInstruction& ir)
{
    return static_cast<uint32_t>(ir.uniformity == kUniformityUnset ? kUniform : ir.uniformity);
}

// Whether the channels here are those that called a subroutine in the block before.
bool IsOnlyBehindCall(const CBasicBlock& block)
{
    const CIRInstruction* const last = block.previous ? block.previous->Instructions().Last() : nullptr;
    return last && last->opcode == IROpcode::SubroutineCall && block.predecessors.Size() == 1;
}

void RaiseTo(uint32_t& level, uint32_t other) { level = std::max(level, other); }

} // namespace

CUniformValuesPass::CUniformValuesPass(CIRProgram& program, bool marksClasses)
    : CPass(program), marksClasses_(marksClasses), isVec4_(program.path.isVec4),
      simdMode_(program.path.simdMode)
{
}

void CUniformValuesPass::VisitFunction(CIRFunction& function)
{
    graph_ = function.flowGraph.Get();
    places_.Clear();
    returns_.Clear();
    branchLevels_.Clear();
    if (!Check(decidingBranches_.Find(*graph_, kManyBranches)) ||
        !Check(places_.Resize(graph_->BlockCount())) || !Check(loops_.Resize(graph_->BlockCount())) ||
        !Check(branchLevels_.Resize(graph_->BlockCount())) || !Check(open_.Reset(*graph_)))
        return;
    hasLoops_ = false;
    followsCode_ = graph_->hasSubroutines && !graph_->hasGotos;
    const Array<CBasicBlock*>& code = graph_->Tables().code;
    for (CBasicBlock* block : followsCode_ ? std::span(code.begin(), code.end()) : graph_->ForwardOrder()) {
        FindLoop(*block);
        if (const CIRInstruction* last = block->Instructions().Last();
            last && last->opcode == IROpcode::SubroutineReturn)
            Check(returns_.PushBack(block));
        block->controlLevel = kUniform;
        block->holdsUniformValue = false;
        if (function.knowsUniformity)
            for (CIRInstruction& ir : block->Instructions())
                ir.uniformity = kUniform;
    }
    if (graph_->hasGotos)
        Check(FindLoopsWithSeveralEntries());
    function.knowsUniformity = true;
    rounds_ = 0;
    // Without loops one round will do: every value comes behind those that it depends on.
    do {
        isStable_ = true;
        CPass::VisitFunction(function);
        ++rounds_;
    } while (!isStable_ && hasLoops_ && Ok(Status()));
}

void CUniformValuesPass::VisitBlock(CBasicBlock& block)
{
    const auto old = static_cast<Level>(block.controlLevel);
    if (graph_->hasGotos)
        FindIfApart(block);
    block.controlLevel = static_cast<int32_t>(Settle(old, std::max(old, FindControlLevel(block))));
    if (rounds_ != 0) {
        for (CIRInstruction* ir : open_.Of(block))
            Visit(*ir);
        return;
    }
    for (CIRInstruction& ir : block.Instructions()) {
        Visit(ir);
        if (hasLoops_ && ir.uniformity != kVarying)
            Check(open_.Add(ir));
    }
}

CUniformValuesPass::Level CUniformValuesPass::Settle(Level before, Level now)
{
    if (now == before)
        return now;
    isStable_ = false;
    return rounds_ < kPatience ? now : kNowhere;
}

// A value that varies needs another round only if the phi of a loop reads it, or if it decides where control
// goes: all other readers come behind it.
void CUniformValuesPass::SettleAsVarying(const CIRInstruction& ir)
{
    isStable_ &= !ir.IsControlFlow() && !ir.IsSubroutineInstruction();
    if (!isStable_)
        return;
    for (const SIRDestination& result : ir.AllDestinations())
        if (result.IsRegister())
            for (const CIRInstruction& user : chains.UsersOf(result.reg))
                isStable_ &= !user.IsPhi() || user.block->order > ir.block->order;
}

// --- Loops.

// A subroutine seems to return behind every call. So a loop with calls seems to have other ways in, which its
// dominators allow for, but not its place in the code.
const CBasicBlock* CUniformValuesPass::BlockBefore(const CBasicBlock& block) const
{
    return followsCode_ ? block.previous : block.ImmediateDominator();
}

// A block is in the loop of the one before, unless it is a header itself, or its depth says that loops have
// ended. The blocks in front of it know their loops already.
void CUniformValuesPass::FindLoop(const CBasicBlock& block)
{
    const CBasicBlock* const before = BlockBefore(block);
    const uint32_t depth = GetBlockLoopDepth(block);
    const bool isStart = !before || GetBlockLoopDepth(*before) < depth;
    const bool isReachedAgain =
        std::ranges::any_of(graph_->Tables().predecessors.Of(block.number),
                            [&](uint32_t from) { return places_[from].order >= block.order; });
    const bool isHeader = isReachedAgain && (isStart || !followsCode_);
    places_[block.number] = {block.order, depth};
    const CBasicBlock* around = before ? LoopOf(*before).header : nullptr;
    while (around && GetBlockLoopDepth(*around) + isHeader > depth)
        around = LoopOf(*around).around;
    hasLoops_ |= isReachedAgain;
    Loop& loop = LoopOf(block);
    loop = isHeader ? Loop{&block, around} : Loop{around, around ? LoopOf(*around).around : nullptr};
    loop.start = isStart ? &block : &FindStart(*before, depth);
}

// Marks loops none of whose blocks dominates the others. Up to the jump back, their blocks run while the
// channels that didn't jump wait.
ErrorCode CUniformValuesPass::FindLoopsWithSeveralEntries()
{
    Array<uint32_t> begins, ends; // by the place of the block in reverse postorder
    ErrorCode status = begins.Resize(graph_->BlockCount());
    Merge(status, ends.Resize(graph_->BlockCount()));
    if (!Ok(status))
        return status;
    for (const CBasicBlock& block : graph_->Blocks()) {
        const CIRInstruction* const jump = block.Instructions().Last();
        if (RoleOf(jump) != FlowRole::Goto || !JumpsBack(*jump))
            continue;
        for (const CBasicBlock* target : block.successors) {
            if (target == block.next || CFlowGraph::Dominates(*target, block))
                continue;
            ++begins[target->order];
            ++ends[block.order];
        }
    }
    uint32_t loops = 0;
    for (const CBasicBlock& block : graph_->Blocks()) {
        loops += begins[block.order];
        LoopOf(block).isApart = loops != 0;
        loops -= ends[block.order];
    }
    return status;
}

// Takes a step for each depth, not for each block: a loop may have thousands of branches.
const CBasicBlock& CUniformValuesPass::FindStart(const CBasicBlock& block, uint32_t depth) const
{
    const CBasicBlock* start = LoopOf(block).start;
    for (const CBasicBlock* before; (before = BlockBefore(*start)) && GetBlockLoopDepth(*before) >= depth;)
        start = LoopOf(*before).start;
    return *start;
}

bool CUniformValuesPass::IsInSameLoop(const CBasicBlock& block, const CBasicBlock& as) const
{
    const CBasicBlock* const loop = LoopOf(as).header;
    const CBasicBlock* at = LoopOf(block).header;
    while (at && at != loop)
        at = LoopOf(*at).around;
    return at == loop;
}

// --- Levels.

// Whether a value of this level is still uniform in the block.
bool CUniformValuesPass::Holds(Level level, const CBasicBlock& block) const
{
    const CBasicBlock& from = BlockOf(level);
    const uint32_t depth = GetBlockLoopDepth(block);
    if (level <= block.order)
        return CFlowGraph::Dominates(from, block) && IsInSameLoop(block, from) &&
               !IsBehindReturn(from, block);
    // The block lies before the level's, so a loop must lead back here. Other ways in would mix its rounds.
    const auto isAhead = [&block](const CBasicBlock* before) { return before->order <= block.order; };
    if (!CFlowGraph::Dominates(block, from) || std::ranges::all_of(block.predecessors, isAhead))
        return false;
    return std::ranges::all_of(block.predecessors, [&](const CBasicBlock* before) {
        const uint32_t depthBefore = GetBlockLoopDepth(*before);
        if (before->order <= block.order)
            return depthBefore < depth;
        return before != &from && CFlowGraph::Dominates(from, *before) && depthBefore >= depth &&
               IsInSameLoop(*before, from); // channels leave an inner loop in different rounds
    });
}

bool CUniformValuesPass::IsBehindReturn(const CBasicBlock& from, const CBasicBlock& block) const
{
    return std::ranges::any_of(returns_, [&](const CBasicBlock* last) {
        return last != &block && CFlowGraph::Dominates(from, *last) && CFlowGraph::Dominates(*last, block);
    });
}

CUniformValuesPass::Level CUniformValuesPass::Meet(Level a, Level b) const
{
    if (a == b || b == kEverywhere)
        return a;
    if (a == kEverywhere)
        return b;
    if (a == kNowhere || b == kNowhere)
        return kNowhere;
    if (Holds(a, BlockOf(b)))
        return b;
    return Holds(b, BlockOf(a)) ? a : kNowhere;
}

CUniformValuesPass::Level CUniformValuesPass::MeetIn(const CBasicBlock& block, Level a, Level b) const
{
    const Level level = Meet(a, b);
    return level == kEverywhere || level == kNowhere || Holds(level, block) ? level : kNowhere;
}

// --- Blocks.

// Whether some channels jump back to the header by themselves, and begin the next round while others are
// still in this one. At the end of an ordinary loop they wait for each other.
bool CUniformValuesPass::JumpsBackApart(const CBasicBlock& header) const
{
    return std::ranges::any_of(header.predecessors, [&](const CBasicBlock* before) {
        return before->order >= header.order && RoleOf(before->Instructions().Last()) == FlowRole::Goto &&
               (before->controlLevel != kUniform || branchLevels_[before->order] != kEverywhere);
    });
}

// Channels that run apart in a loop do so in inner ones, too. With gotos, their headers may come first.
void CUniformValuesPass::FindIfApart(const CBasicBlock& block)
{
    Loop& loop = LoopOf(block);
    const CBasicBlock* const outer = loop.header == &block ? loop.around : loop.header;
    if (loop.isApart || !(JumpsBackApart(block) || (outer && LoopOf(*outer).isApart)))
        return;
    loop.isApart = true;
    isStable_ = false;
}

// The loop behind which all channels that came to it meet in this block; null if some went elsewhere.
const CBasicBlock* CUniformValuesPass::FindLoopThatEnds(const CBasicBlock& block) const
{
    const uint32_t depth = GetBlockLoopDepth(block);
    const CBasicBlock* loop = nullptr;
    for (const uint32_t before : graph_->Tables().predecessors.Of(block.number)) {
        if (places_[before].depth <= depth)
            continue;
        const CBasicBlock* const start = &FindStart(*graph_->Tables().code[before], depth + 1);
        if (!BlockBefore(*start) || (loop && start != loop))
            return nullptr;
        loop = start;
    }
    const bool meetsAll = loop && CFlowGraph::PostDominates(block, *loop) &&
                          CFlowGraph::PostDominates(*loop, *BlockBefore(*loop));
    return meetsAll ? loop : nullptr;
}

CUniformValuesPass::Level CUniformValuesPass::FindControlLevel(const CBasicBlock& block) const
{
    const auto levelOf = [](const CBasicBlock& other) { return static_cast<Level>(other.controlLevel); };
    if (LoopOf(block).isApart)
        return kNowhere;
    // A subroutine runs for those channels that call it, which may do so within a loop.
    if (block.isSubroutineEntry)
        return block.predecessors.Size() == 1 ? levelOf(*block.predecessors[0]) : block.order;
    if (IsOnlyBehindCall(block) && levelOf(*block.previous) == kEverywhere)
        return kEverywhere;
    if (const CBasicBlock* loop = FindLoopThatEnds(block))
        return levelOf(*BlockBefore(*loop));

    const CBasicBlock* dominator = block.ImmediateDominator();
    const uint32_t depth = GetBlockLoopDepth(block);
    // Where both arms of a branch meet.
    if (dominator && dominator->ImmediatePostDominator() == &block && GetBlockLoopDepth(*dominator) == depth)
        return levelOf(*dominator);
    if (dominator && GetBlockLoopDepth(*dominator) > depth)
        dominator = BlockBefore(FindStart(*dominator, depth + 1));
    const Level around = dominator ? Meet(levelOf(block), levelOf(*dominator)) : levelOf(block);
    const Level level = MeetBranches(block, around);
    return level == kNowhere ? block.order : level;
}

// Combines the level with those of the branches that decide whether the block runs. Of those that dominate it
// the nearest will do: the others decide about that one. A loop's header may decide about itself.
CUniformValuesPass::Level CUniformValuesPass::MeetBranches(const CBasicBlock& block, Level level) const
{
    if (decidingBranches_.IsCut(block))
        return kNowhere;
    const CBasicBlock* nearest = nullptr;
    decidingBranches_.ForEach(block, [&](const CBasicBlock& branch) {
        if (&branch != &block && CFlowGraph::Dominates(branch, block) &&
            (!nearest || branch.order > nearest->order))
            nearest = &branch;
    });
    decidingBranches_.ForEach(block, [&](const CBasicBlock& branch) {
        if (&branch == nearest || &branch == &block || !CFlowGraph::Dominates(branch, block))
            level = Meet(branchLevels_[branch.order], level);
    });
    return level;
}

// --- Instructions.

bool CUniformValuesPass::IsVaryingByNature(const CIRInstruction& ir) const
{
    using enum IROpcode;
    // Each channel returns to where it came from.
    if (ir.opcode == SubroutineReturn && ir.block->successors.Size() > 1)
        return true;
    switch (ir.kind) {
    case IRKind::PixelAuxiliary:
    case IRKind::ComputeMessage:
    // Every channel has its own arrays, whatever the index.
    case IRKind::ArrayElementRead:
    case IRKind::IndexedArray:
    case IRKind::RegisterBlockCopy:
    // The dword that changes belongs to one object.
    case IRKind::FieldWrite:
    // Each half of the register belongs to another patch.
    case IRKind::HalfRegisterMove:
        return true;
    case IRKind::SurfaceRead:
    case IRKind::Vec4SurfaceRead:
    case IRKind::MemoryMessage:
        return ir.MustKeep(); // atomic operations answer one channel after the other
    case IRKind::Sample:
        return ir.Has(IRTrait::FixedPayload) && program.home.generation >= Generation::FamC;
    // The results of these depend on their sources alone, but for kVaryingOpcodes.
    case IRKind::Transfer:
    case IRKind::RegisterJoin:
    case IRKind::RegisterSplit:
    case IRKind::ControlFlow:
    case IRKind::Subroutine:
    case IRKind::EndOfThread:
    case IRKind::Synchronise:
    case IRKind::Scratch:
    case IRKind::Vec4Alu:
    case IRKind::Vec4Compare:
    case IRKind::Vec4Sample:
    case IRKind::Vec4BufferRead:
    case IRKind::Vec4StageMessage:
    case IRKind::ScalarAlu:
    case IRKind::ScalarCompare:
    case IRKind::BlockTransfer:
    case IRKind::PackWide:
    case IRKind::UnpackWide:
    case IRKind::SurfaceWrite:
    case IRKind::RenderTargetWrite:
    case IRKind::Declaration:
    case IRKind::Label:
    case IRKind::NoOperation:
    case IRKind::Phi:
    case IRKind::ComputeSetup:
    case IRKind::TimeRead:
    case IRKind::Profiling:
    case IRKind::Vec4SurfaceWrite:
    case IRKind::ScalarStageMessage:
    case IRKind::RenderTargetRead:
        break;
    }
    static constexpr OpcodeSet kVaryingOpcodes = {
        DeclareRegisterBlock, ChannelIndex, Vec4LoadPackedImmediate, ScalarInsertElement,
        ScalarConstantVector, ScalarReadFixedRegister,
        // A word has a bit for each channel.
        FlagLoadWord, FlagLoadWordOrNot, FlagAndWords,
        // All pixels ask for the same sample, and each has weights of its own there.
        BarycentricsAtSampleNonPerspective, BarycentricsAtSamplePerspective};
    return kVaryingOpcodes.Has(ir.opcode) || ir.IsScratchArrayRead() || ir.IsFill();
}

// Whether all channels read the same elements, whatever the register holds.
bool CUniformValuesPass::IsSharedRead(const SIRSource& source) const
{
    return source.elementSelected ||
           (source.quadReplicated && (isVec4_ || ReplicatesComponent(source.swizzle)));
}

CUniformValuesPass::Level CUniformValuesPass::LevelOf(const CIRInstruction& definition,
                                                      const CBasicBlock& user) const
{
    if (definition.opcode != IROpcode::DeclarePayloadRegister)
        return definition.block && definition.block->graph == user.graph ? KnownLevelOf(definition)
                                                                         : kNowhere;
    if (!user.graph->function.isMain)
        return kNowhere;
    const auto& payload = As<CIRPayloadDeclaration>(definition);
    const bool isHeader =
        payload.payloadKind == PayloadKind::ThreadHeader || payload.payloadKind == PayloadKind::PixelHeader;
    // All channels of a thread lie along the marked dimension: their IDs in the others are the same.
    const SGroupDimensions& group = program.groupDimensions;
    const bool isAcrossThreads = payload.payloadKind == PayloadKind::ComputeLocalId &&
                                 !payload.holdsSeveral && group.holdsThreads &&
                                 payload.index < std::size(group.marked) && !group.marked[payload.index];
    return (isHeader && isVec4_ && simdMode_ == 8) || isAcrossThreads ? kEverywhere : kNowhere;
}

CUniformValuesPass::Level CUniformValuesPass::MeetSources(const CIRInstruction& ir) const
{
    Level level = kEverywhere;
    if (isVec4_ && simdMode_ == 4) // one object a thread
        return level;
    for (uint32_t i = FirstValueSource(ir); i < ir.AllSourceCount() && level != kNowhere; ++i) {
        const SIRSource& source = ir.Source(i);
        if (!source.IsRegister() || (i < ir.SourceCount() && IsSharedRead(source)))
            continue;
        if (const CIRInstruction* definition = chains.Definition(source.reg))
            level = MeetIn(*ir.block, level, LevelOf(*definition, *ir.block));
    }
    return level;
}

// A phi that chooses among values from before a branch tells the ways apart, and varies as they do. A value
// from further up a way counts, too, when some channels have left that way since, or part at its end.
CUniformValuesPass::Level CUniformValuesPass::MeetWays(const CIRPhi& head) const
{
    const CBasicBlock& block = *head.block;
    if (block.predecessors.Empty())
        return kEverywhere;
    uint32_t valuesFromBefore = 0;
    for (uint32_t i = 0; i < head.WayCount(); ++i) {
        const SIRSource& source = head.FromWay(i);
        const CIRInstruction* definition = source.IsRegister() ? chains.Definition(source.reg) : nullptr;
        if (!definition)
            continue;
        const CBasicBlock* const from = definition->block;
        const CBasicBlock* const way = i < block.predecessors.Size() ? block.predecessors[i] : nullptr;
        const bool isShortened =
            from && way && way->order < block.order &&
            (from->controlLevel != way->controlLevel || branchLevels_[way->order] == kNowhere);
        valuesFromBefore += !from || isShortened || (from != &block && CFlowGraph::Dominates(*from, block));
    }
    if (valuesFromBefore < 2)
        return kEverywhere;
    const int32_t first = block.predecessors[0]->controlLevel;
    const bool areAlike = std::ranges::all_of(
        block.predecessors, [first](const CBasicBlock* before) { return before->controlLevel == first; });
    return areAlike ? static_cast<Level>(first) : kNowhere;
}

bool CUniformValuesPass::Visit(CIRInstruction& ir)
{
    const Level old = KnownLevelOf(ir);
    if (old == kNowhere)
        return false;
    const CBasicBlock& block = *ir.block;
    Level level = IsVaryingByNature(ir) ? kNowhere : MeetSources(ir);
    const Level ways = ir.IsPhi() && level != kNowhere ? MeetWays(As<CIRPhi>(ir)) : kEverywhere;
    if (level != kNowhere) {
        if (ways > level)
            level = MeetIn(block, level, ways);
        level = MeetIn(block, level, static_cast<Level>(block.controlLevel));
    }
    if (level == kNowhere)
        SettleAsVarying(ir);
    else
        level = Settle(old, level);
    if (ir.IsControlFlow() || ir.IsSubroutineInstruction())
        RaiseTo(branchLevels_[block.order], level);
    ir.uniformity = static_cast<int32_t>(level);
    if (ir.narrowingClass != kNarrowedToOneRun)
        ir.narrowingClass = ChooseClass(ir, level, ways) & 3;
    ir.block->holdsUniformValue |= ir.narrowingClass != kNotNarrow;
    return false;
}

// --- What one channel could compute for all.

uint8_t CUniformValuesPass::ChooseClass(const CIRInstruction& ir, Level level, Level ways) const
{
    if (level == kNowhere || !ir.IsUniformCandidate())
        return kNotNarrow;
    if (level == kEverywhere)
        return kNarrow;
    if (!marksClasses_ || ir.ExtraSourceCount() != 0 || ir.IsPredicated() || ir.MustKeep())
        return kNotNarrow;
    // Channels that leave a loop keep the value of their last round, and those that miss a call its results.
    if ((GetBlockLoopDepth(*ir.block) != 0 || !returns_.Empty()) && !HoldsForUsers(ir))
        return kNotNarrow;
    return IsCarriedByLoop(ir, ways) ? kNarrowInLoop : kNarrow;
}

bool CUniformValuesPass::IsCarriedByLoop(const CIRInstruction& ir, Level ways) const
{
    const uint32_t order = ir.block->order;
    if (ways != kEverywhere && ways >= order)
        return true;
    return std::ranges::any_of(ir.AllSources(), [&](const SIRSource& source) {
        const CIRInstruction* definition = source.IsRegister() ? chains.Definition(source.reg) : nullptr;
        return definition && (definition->narrowingClass == kNarrowInLoop ||
                              (ir.IsPhi() && definition->block && definition->block->order >= order));
    });
}

bool CUniformValuesPass::HoldsForUsers(const CIRInstruction& ir) const
{
    const auto control = static_cast<Level>(ir.block->controlLevel);
    for (const SIRDestination& destination : ir.AllDestinations())
        if (destination.IsRegister())
            for (const CIRInstruction& user : chains.UsersOf(destination.reg))
                if (user.block->graph != graph_ || !Holds(control, *user.block))
                    return false;
    return true;
}

} // namespace OXA
