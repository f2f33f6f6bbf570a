#include "passes/analysis/wide_threads.h"

#include "ir/classes/message/memory_message.h"
#include "passes/base/program_walks.h"
#include "support/arrays.h"

#include <algorithm>

namespace OXA {
namespace {

uint32_t LoopDepthOf(const CIRProgram& program, const CBasicBlock& block)
{
    return program.features.Has(IRFeature::Goto) ? block.regionLoopDepth : block.depths.loop;
}

// The weight of a block doubles with each loop around it.
uint32_t WeightOf(uint32_t loopDepth, uint32_t deepest) { return 1u << std::min(loopDepth, deepest); }

uint32_t CountOrdinary(const CBasicBlock& block)
{
    return static_cast<uint32_t>(
        std::ranges::count_if(block.Instructions(), [](const CIRInstruction& ir) { return !ir.IsPhi(); }));
}

// The outermost loop that the walk is in, with all that lies in it.
struct LoopRegion
{
    uint32_t deepest = 0;
    uint32_t instructions = 0;
    bool readsShared = false; // in its first instructions
    bool partsLanes = false;

    // Short loops that access shared memory are quick.
    uint32_t Cost(uint32_t fewInstructions) const
    {
        return readsShared && instructions < fewInstructions ? 0 : deepest;
    }
};

bool AccessesSharedMemory(const CIRInstruction& ir)
{
    return ir.kind == IRKind::MemoryMessage &&
           As<CIRMemoryMessage>(ir).access.memory == ILRegister::SharedMemory;
}

// Whether lanes leave more loops one after the other, so that most of a wide thread waits, than together.
bool HasCostlyLoops(const CIRProgram& program)
{
    constexpr uint32_t kFewInstructions = 24;
    uint32_t parting = 0, together = 0;
    ForEachFunction(program, [&](const CIRFunction& function) {
        LoopRegion region;
        uint32_t depthBefore = 0;
        int32_t levelBefore = kUniform;
        for (const CBasicBlock* block : function.flowGraph->ForwardOrder()) {
            const uint32_t depth = LoopDepthOf(program, *block);
            if (depth > depthBefore) {
                if (depthBefore == 0)
                    region = {};
                region.partsLanes |= block->controlLevel != levelBefore;
                region.deepest = std::max(region.deepest, depth);
            }
            if (depth == 0 && depthBefore != 0)
                (region.partsLanes ? parting : together) += region.Cost(kFewInstructions);
            region.instructions += CountOrdinary(*block);
            depthBefore = depth;
            levelBefore = block->controlLevel;
            if (depth != 0 && region.instructions < kFewInstructions)
                region.readsShared |= std::ranges::any_of(block->Instructions(), AccessesSharedMemory);
        }
    });
    return parting > together;
}

bool HasManySamples(const CIRProgram& program)
{
    constexpr uint32_t kMany = 32, kDeepest = 4;
    uint32_t samples = 0;
    ForEachBlock(program, [&](const CBasicBlock& block) {
        const uint32_t weight = WeightOf(LoopDepthOf(program, block), kDeepest);
        for (const CIRInstruction& ir : block.Instructions())
            samples += ir.IsClusterSource() ? weight : 0;
    });
    return samples > kMany;
}

// What a wide thread has to do in a function, in quarters of an ordinary instruction.
class Density
{
public:
    Density(const CIRProgram& program, const CIRFunction& function) : program_(program), function_(function)
    {
    }

    bool IsHigh()
    {
        if (!CountResults())
            return false;
        for (const CBasicBlock& block : function_.flowGraph->Blocks())
            Add(block);
        constexpr uint32_t kMuchWork = 65, kManyMessages = 5, kDense = 10, kVeryDense = 30, kFewBlocks = 4;
        const uint64_t average = weights_ ? weighted_ / weights_ : 0;
        const bool loopsLightly = lightLoops_ >= 0.35 * static_cast<double>(loops_) &&
                                  lightLoops_ >= kFewBlocks && average < kVeryDense;
        return work_ >= kMuchWork && messages_ < kManyMessages && average >= kDense && !loopsLightly;
    }

private:
    // Counts the results of each block that phis read.
    bool CountResults()
    {
        if (!Ok(results_.Resize(function_.flowGraph->BlockNumberLimit())))
            return false;
        for (const CBasicBlock& block : function_.flowGraph->Blocks())
            for (const CIRInstruction& ir : block.Instructions()) {
                if (!ir.IsPhi())
                    continue;
                for (const SIRSource& source : ir.AllSources()) {
                    const CIRInstruction* definition =
                        source.IsRegister() ? program_.chains.Definition(source.reg) : nullptr;
                    if (definition && definition->block && definition->block->number < results_.Size())
                        ++results_[definition->block->number];
                }
            }
        return true;
    }

    void Add(const CBasicBlock& block)
    {
        constexpr uint32_t kDeepest = 16, kLight = 10;
        const uint32_t weight = WeightOf(LoopDepthOf(program_, block), kDeepest);
        uint32_t quarters = 0;
        for (const CIRInstruction& ir : block.Instructions())
            quarters += QuartersOf(ir, weight);
        const uint32_t work = quarters / 4 + results_.Get(block.number);
        if (work == 0)
            return;
        weights_ += weight;
        work_ += work;
        weighted_ += uint64_t{work} * weight;
        if (weight == 1)
            return;
        loops_ += weight / 2;
        lightLoops_ += work < kLight ? weight / 2 : 0;
    }

    // An instruction that computes one value for all lanes counts less.
    uint32_t QuartersOf(const CIRInstruction& ir, uint32_t weight)
    {
        using enum IROpcode;
        if (ir.kind == IRKind::RegisterSplit || ir.kind == IRKind::Label || ir.IsPhi() || ir.IsControlFlow())
            return 0;
        if (ir.narrowingClass != kNarrowedToOneRun)
            return 4;
        const bool isWideRead =
            ir.opcode == MemoryReadElementAddress64 || ir.opcode == MemoryReadChannelsAddress64;
        const bool isRead = ir.opcode == MemoryReadElementLowered || ir.opcode == MemoryReadChannelsLowered;
        messages_ += isWideRead ? 2 * weight : isRead ? weight : 0;
        return isWideRead || ir.IsWideData() ? 1 : 2;
    }

    const CIRProgram& program_;
    const CIRFunction& function_;
    Array<uint32_t> results_; // by block
    uint64_t weights_ = 0, work_ = 0, weighted_ = 0;
    uint64_t loops_ = 0, lightLoops_ = 0, messages_ = 0;
};

} // namespace

bool IsBetterNarrow(const CIRProgram& program, uint32_t pressure, uint32_t budget)
{
    using enum CompileOption;
    const SCompileOptions& options = program.options;
    if (options[RejectCostlyLoops] && HasCostlyLoops(program))
        return true;
    if (options[RejectManyClusters] && HasManySamples(program))
        return true;
    if (options[RejectPressure] && 4 * pressure > 3 * budget)
        return true;
    bool isDense = false;
    if (options[RejectDenseBlocks])
        ForEachFunction(program,
                        [&](const CIRFunction& function) { isDense |= Density(program, function).IsHigh(); });
    return isDense;
}

} // namespace OXA
