#include "passes/schedule/schedule_blocks.h"

#include "passes/analysis/number_accesses.h"

#include <algorithm>
#include <tuple>

namespace OXA {
namespace {

constexpr uint32_t kShortestBlock = 151;
constexpr uint32_t kShortestInLoop = 11;
constexpr uint32_t kMostCandidates = 64; // looked at for each instruction

// The registers for values. The reserve is what allocators and messages take beside them.
uint32_t WithoutReserve(uint32_t registers, uint32_t simdWidth)
{
    return registers - std::min(registers, simdWidth > 8 ? 20u : 4u);
}

} // namespace

CScheduleBlocksPass::CScheduleBlocksPass(CIRProgram& program, uint32_t registers)
    : CPass(program), budget_(WithoutReserve(registers, program.simdWidth)),
      threshold_(budget_ * (program.simdWidth == 8 ? 65 : 75) / 100), graph_(program), measure_(program)
{
}

void CScheduleBlocksPass::VisitFunction(CIRFunction& function)
{
    if (!program.valid.accessVersions && !Check(RunPass<CNumberAccessesPass>(program)))
        return;
    FindInnermostLoops(*function.flowGraph);
    CPass::VisitFunction(function);
}

void CScheduleBlocksPass::FindInnermostLoops(const CFlowGraph& graph)
{
    struct SPlace
    {
        const SRegion* region;
        const SRegion* loop; // the innermost one around it
    };
    CRegionTree regions; // the function's own tree is older than its blocks
    inInnermostLoop_.ClearAll();
    if (!program.valid.dominators || !Check(regions.Build(graph)) || !regions.IsStructured())
        return;
    CDynamicBitSet holdsLoop; // by region
    Array<SPlace> open, blocks;
    Check(open.PushBack({regions.Root(), nullptr}));
    while (!open.Empty() && Ok(Status())) {
        const SPlace at = open.PopBack();
        if (at.region->block)
            Check(blocks.PushBack(at));
        const SRegion* loop = IsLoop(at.region->kind) ? at.region : at.loop;
        if (loop != at.loop && at.loop)
            Check(holdsLoop.Set(at.loop->id));
        for (const SRegion& member : at.region->Members())
            Check(open.PushBack({&member, loop}));
    }
    for (const SPlace& at : blocks)
        if (at.loop && !holdsLoop.Test(at.loop->id))
            Check(inInnermostLoop_.Set(at.region->block->number));
}

void CScheduleBlocksPass::VisitBlock(CBasicBlock& block)
{
    const bool isInLoop = inInnermostLoop_.Test(block.number);
    if (block.Instructions().Count() < (isInLoop ? kShortestInLoop : kShortestBlock) ||
        !Check(graph_.Build(block, isInLoop)))
        return;
    block_ = &block;
    const uint32_t highest = measure_.Measure(block);
    alive_ = measure_.atStart;
    usesUpValues_ =
        block.depths.loop < 2 && (isInLoop || std::min(measure_.atStart, measure_.atEnd) > threshold_);
    Schedule();
    if (!Check(measure_.status) || std::ranges::is_sorted(order_))
        return;
    for (const uint32_t index : order_)
        block.MoveInstructionHere(*graph_.nodes[index].ir);
    const uint32_t now = measure_.Measure(block);
    if (now < budget_ || (now < highest && 2 * now < 3 * budget_)) {
        CountChange();
        return;
    }
    for (const SScheduleNode& node : graph_.nodes)
        block.MoveInstructionHere(*node.ir);
}

void CScheduleBlocksPass::Schedule()
{
    ready_.Clear();
    window_.Clear();
    order_.Clear();
    issued_ = taken_ = 0;
    for (uint32_t i = 0; i < graph_.nodes.Size(); ++i)
        if (graph_.nodes[i].waitsFor == 0)
            Check(ready_.PushBack(i));
    // No instruction waits for a later one, so some are always ready until all are issued.
    while (issued_ < graph_.nodes.Size() && Ok(Status())) {
        while (taken_ < ready_.Size() && window_.Size() < kMostCandidates)
            Check(window_.PushBack(ready_[taken_++]));
        if (Ok(Status()))
            Issue(ChooseNext());
    }
}

uint32_t CScheduleBlocksPass::ChooseNext() const
{
    using Find = uint32_t (CScheduleBlocksPass::*)(uint32_t) const;
    Find find = &CScheduleBlocksPass::FindCandidate;
    if ((this->*find)(kNotNumbered) == kNotNumbered)
        find = &CScheduleBlocksPass::FindFirst;
    const uint32_t first = (this->*find)(kNotNumbered);
    const uint32_t second = (this->*find)(first);
    return second != kNotNumbered && IsBetter(second, first) ? second : first;
}

// The instruction in the window that stands first in the program.
uint32_t CScheduleBlocksPass::FindFirst(uint32_t otherThan) const
{
    uint32_t first = kNotNumbered;
    for (const uint32_t index : window_)
        if (index != otherThan)
            first = std::min(first, index);
    return first;
}

// The instruction in the window that is worth most at the present pressure; none where all should wait.
uint32_t CScheduleBlocksPass::FindCandidate(uint32_t otherThan) const
{
    const bool isTight = IsTight();
    const bool keepsMoves = program.home.generation <= Generation::FamB;
    uint32_t best = kNotNumbered, most = isTight ? 1 : 0;
    for (const uint32_t index : window_) {
        const SScheduleNode& node = graph_.nodes[index];
        if (index == otherThan)
            continue;
        if (isTight && graph_.CompletesReader(node))
            return index;
        const bool mayWait = isTight || usesUpValues_ ? node.isAliveBehind || (!isTight && node.isLate)
                                                      : node.isLate || (keepsMoves && node.ir->IsMove());
        const uint32_t worth = isTight || usesUpValues_ ? node.level : issued_ - node.readySince;
        if (mayWait || worth <= most)
            continue;
        best = index;
        most = worth;
        if (!isTight && node.goesFirst)
            break;
    }
    return best;
}

uint32_t CScheduleBlocksPass::ScoreOf(const SScheduleNode& node) const
{
    const bool isTight = IsTight();
    uint32_t waited = issued_ - node.readySince;
    uint32_t score = 0;
    if (isTight)
        waited = node.ir->IsMove() && node.isAliveBehind ? 0 : 512 * waited;
    else if (node.goesFirst)
        score = 4096;
    else if (CountResults(*node.ir) == 0)
        score = 8192;
    if (waited != 0 && graph_.CompletesAllReaders(node))
        score += 1024;
    const bool isGood = isTight ? GrowthThrough(*node.ir) < 0 : !node.isLate;
    return score + waited + (!isGood ? 4 : isTight ? 64 : 16);
}

bool CScheduleBlocksPass::IsBetter(uint32_t index, uint32_t other) const
{
    const auto rank = [this](uint32_t at) { // the lowest wins
        const SScheduleNode& node = graph_.nodes[at];
        const uint32_t waits = node.hasOperandsAt > issued_ ? node.hasOperandsAt - issued_ : node.isLate;
        return std::tuple(~ScoreOf(node), IsTight() ? GrowthThrough(*node.ir) : 0, waits, ~node.needs,
                          ~node.neededBy, at);
    };
    return rank(index) < rank(other);
}

// Registers in which the instruction writes a value that is read later.
uint32_t CScheduleBlocksPass::CountResults(const CIRInstruction& ir) const
{
    uint32_t registers = 0;
    for (uint32_t i = 0; i < ir.DestinationCount() && !ir.IsPhi(); ++i) {
        const SIRDestination& result = ir.Destination(i);
        if (result.IsRegister() && !ir.IsScratchDestination(i) &&
            (graph_.ReadersLeft(result.reg) != 0 || block_->registers.liveOut.TestBit(result.reg)))
            registers += result.span;
    }
    return registers;
}

// How many more registers hold values behind the instruction than in front of it.
int32_t CScheduleBlocksPass::GrowthThrough(const CIRInstruction& ir) const
{
    int32_t growth = static_cast<int32_t>(CountResults(ir));
    const std::span<const SIRSource> sources = ir.Sources();
    for (uint32_t i = 0; i < sources.size(); ++i) {
        const SIRSource& source = sources[i];
        const auto isSame = [&source](const SIRSource& other) { return other.IsRegister(source.reg); };
        if (source.IsRegister() && !ir.IsPhi() && !block_->registers.liveOut.TestBit(source.reg) &&
            std::ranges::none_of(sources.first(i), isSame) &&
            graph_.ReadersLeft(source.reg) == std::ranges::count_if(ir.AllSources(), isSame))
            growth -= source.span;
    }
    return growth;
}

void CScheduleBlocksPass::Issue(uint32_t index)
{
    SScheduleNode& node = graph_.nodes[index];
    const int32_t growth = GrowthThrough(*node.ir);
    alive_ = growth < 0 && alive_ < static_cast<uint32_t>(-growth) ? 0 : alive_ + growth;
    graph_.EndReads(*node.ir);
    std::remove(window_.begin(), window_.end(), index);
    window_.PopBack();
    Check(order_.PushBack(index));
    const uint32_t hasResultsAt = issued_++ + node.latency;
    graph_.ForEachEdge(node, [&](const SScheduleEdge& edge) {
        SScheduleNode& target = graph_.nodes[edge.target];
        if (edge.carriesValue)
            target.hasOperandsAt = std::max(target.hasOperandsAt, hasResultsAt);
        if (--target.waitsFor != 0)
            return;
        target.readySince = issued_;
        target.isLate = target.hasOperandsAt > issued_;
        Check(ready_.PushBack(edge.target));
    });
}

} // namespace OXA
