#include "passes/regalloc/scan/range_building.h"

#include "ir/program/translation_context.h"
#include "ir/values/access_collector.h"
#include "ir/values/operand_edits.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/spill_code.h"

#include <algorithm>

namespace OXA {
namespace {

// An instruction reads at one position and writes at the next one: where an old value ends, the new one may
// take its register. Some write several registers in turn, and read the sources of each just before.
uint32_t StepsOf(const CIRInstruction& ir)
{
    uint32_t steps = 1;
    if (ir.IsMultiRegisterMove() || ir.width == 16)
        for (const SIRDestination& destination : ir.Destinations())
            steps = std::max<uint32_t>(steps, destination.span);
    return steps;
}

// Most instructions are: they have one result, and read nothing once its last register is written.
bool IsSimple(const CIRInstruction& ir)
{
    return ir.kind == IRKind::ScalarAlu && ir.DestinationCount() == 1 && ir.TiedSourceCount() == 0 &&
           ir.ExtraSourceCount() + ir.ExtraDestinationCount() == 0 &&
           (ir.HasRegisterAccessRecord() ? WritesInStep(ir) : !ReadsAfterWriting(ir));
}

// A move of whole registers to others.
bool IsPlainCopy(const CIRInstruction& ir)
{
    if (ir.opcode != IROpcode::RegisterMove || ir.AllSourceCount() != 1 || ir.AllDestinationCount() != 1)
        return false;
    const SIRSource& source = ir.Source(0);
    const SIRDestination& result = ir.Destination(0);
    return source.IsRegister() && source.span == result.span && !source.elementSelected &&
           result.writeMask == kAllComponents &&
           (source.reg + source.span <= result.reg || result.reg + result.span <= source.reg);
}

} // namespace

bool RunsAgain(const CIRProgram& program)
{
    const CFlowGraph& graph = *program.functions[0]->flowGraph;
    CDynamicBitSet passed; // blocks, by number
    if (program.functions.Size() > 1 || !Ok(passed.Resize(graph.BlockNumberLimit())))
        return true;
    return std::ranges::any_of(graph.Blocks(), [&passed](const CBasicBlock& block) {
        return !Ok(passed.Set(block.number)) ||
               std::ranges::any_of(block.successors,
                                   [&passed](const CBasicBlock* next) { return passed.Test(next->number); });
    });
}

// In which of its native instructions an instruction reads and writes each register.
class CAccessSteps final : public CChannelAccessCollector
{
public:
    struct SStep
    {
        SChannelAccess access;
        int32_t number;
    };

    using CChannelAccessCollector::CChannelAccessCollector;

    void EndInstruction() override
    {
        for (const Accesses* accesses : {&regular_, &extra_})
            for (const Array<SChannelAccess>* list : {&accesses->reads, &accesses->writes})
                for (const SChannelAccess& access : *list)
                    Merge(status, all.PushBack({access, count}));
        ++count;
        Clear();
    }

    Array<SStep> all;
    int32_t count = 0;
    ErrorCode status = ErrorCode::Success;
};

ErrorCode CRangeBuilder::Run()
{
    Merge(status_, joined_.Initialize(ranges_.classes));
    if (channelsWait_) {
        Merge(status_, waiting_.Initialize(ranges_.registerCount));
        Merge(status_, waitsUntil_.Resize(ranges_.registerCount));
    }
    ForEachFunction(program_, [this](const CIRFunction& function) {
        if (Ok(status_) && !visited_.Find(&function))
            VisitFunction(function);
    });
    ranges_.start = position_;
    Merge(status_, live_.Status());
    Merge(status_, arriving_.Status());
    Merge(status_, ranges_.Status());
    return status_;
}

// Visits a function with all that it calls, each callee where its last call stands. So a value that one
// function hands on to the next is alive in one stretch of the code, with its register free around that.
void CRangeBuilder::VisitFunction(const CIRFunction& function)
{
    Array<SOpenCall> open;
    const CBasicBlock* block = Enter(function);
    CIRInstruction* ir = block->Instructions().Last();
    while (Ok(status_)) {
        ir = VisitUpToCall(*block, ir);
        if (ir) {
            SOpenCall call{ir, {}};
            live_.ForEachWord([&](const SetWord& word) { Merge(status_, call.live.PushBack(word)); });
            Merge(status_, open.PushBack(std::move(call)));
            NoteCode(block->graph->function);
            block = Enter(*FindCallee(program_, *ir));
        } else if (block->previous) {
            block = block->previous;
            EnterBlock(*block);
        } else if (!open.Empty()) {
            const SOpenCall call = open.PopBack();
            ir = call.ir;
            block = ir->block;
            LeaveCallee(*FindCallee(program_, *ir), {{call.live.begin(), call.live.end()}, 0});
            MoveTo(block->elsewhere);
            continue;
        } else {
            break;
        }
        ir = block->Instructions().Last();
    }
    if (!Ok(status_))
        return;
    MoveTo(nullptr);
    // Inputs are there before the first instruction. Other registers that were never written may hold
    // anything until they are read, unless code runs again, as in loops and functions.
    const bool runsAgain = RunsAgain(program_);
    live_.ForEachBeside({}, [&](uint32_t reg) {
        const bool isThere = reg < program_.context->registers.base || runsAgain;
        ranges_.Begin(reg, {.first = isThere ? position_ - 1 : ranges_.FirstOf(reg), .isWritten = true});
    });
    live_.ClearAll();
    if (program_.functions.Size() > 1)
        position_ -= 2; // the inputs are this function's, too
    NoteCode(function);
}

// The function's own code runs from here on.
void CRangeBuilder::NoteCode(const CIRFunction& function)
{
    if (program_.functions.Size() > 1)
        Merge(status_, ranges_.code.PushBack({position_, &function}));
}

const CBasicBlock* CRangeBuilder::Enter(const CIRFunction& function)
{
    const CBasicBlock* const last = function.flowGraph->Blocks().Last();
    Merge(status_, visited_.Insert(&function, true));
    EnterBlock(*last);
    return last;
}

// Goes on at the call of the function, behind which the given registers were alive.
void CRangeBuilder::LeaveCallee(const CIRFunction& callee, const WordSet& behind)
{
    arriving_.ClearAll();
    arriving_.UnionWith(behind);
    for (const uint32_t result : callee.registers.results)
        arriving_.ClearBit(ClassOf(result));
    for (const uint32_t input : callee.registers.liveIn)
        arriving_.SetBit(ClassOf(input));
    Arrive();
    NoteCode(callee);
}

// Visits the last instruction and those before it, up to a call whose function has to be visited first.
CIRInstruction* CRangeBuilder::VisitUpToCall(const CBasicBlock& block, CIRInstruction* last)
{
    for (CIRInstruction& ir : LinkedList<CIRInstruction>::Backward(last)) {
        if (!Ok(status_))
            break;
        const CIRFunction* const callee = block.holdsCall ? FindCallee(program_, ir) : nullptr;
        if (callee && !visited_.Find(callee))
            return &ir;
        Visit(ir);
        ir.position = static_cast<uint32_t>(-position_); // from the end of the code
    }
    return nullptr;
}

// Enters code during which channels wait at these places, and notes which registers they need there.
void CRangeBuilder::MoveTo(const SWaitingPlace* places)
{
    if (!channelsWait_)
        return;
    Merge(status_, waiting_.MoveTo(
                       places, [this](uint32_t reg) { return ClassOf(reg); },
                       [this](uint32_t reg) { waitsUntil_[reg] = position_ - 1; },
                       [this](uint32_t reg) { ranges_.Wait(reg, position_, waitsUntil_[reg]); }));
}

// Enters a block at its end. What is alive there may be so in the next block of the code, or in others only.
void CRangeBuilder::EnterBlock(const CBasicBlock& block)
{
    if (&block == program_.functions[0]->flowGraph->exit && position_ == 0)
        return MoveTo(block.elsewhere);
    joined_.FillWith(block.registers.liveOut, arriving_);
    Arrive();
    // Where jumps take all channels along, none waits in every other block. Thousands of registers that go on
    // waiting there spare a segment each, for each of these blocks.
    constexpr uint32_t kMany = 1024;
    const bool keepsWaiting =
        !block.elsewhere && block.previous && block.previous->elsewhere && waiting_.Count() >= kMany;
    if (!keepsWaiting)
        MoveTo(block.elsewhere);
}

void CRangeBuilder::Arrive()
{
    live_.ForEachBeside(arriving_, [this](uint32_t reg) { ranges_.Begin(reg, {.first = position_}); });
    arriving_.ForEachBeside(live_, [this](uint32_t reg) { ranges_.Need(reg, position_ - 1); });
    std::swap(live_, arriving_);
}

void CRangeBuilder::Visit(CIRInstruction& ir)
{
    if (IsSimple(ir)) {
        VisitSimple<false>(ir);
        return;
    }
    if (joined_.Empty() && IsPlainCopy(ir)) {
        Merge(status_, ranges_.ties.PushBack(&ir));
        VisitSimple<true>(ir);
        return;
    }
    // Flags never take the register of a source.
    const bool writesFlagsOnly = ir.DestinationCount() == 0 && ir.ExtraSourceCount() == 0;
    if (!writesFlagsOnly && program_.emitter && ir.HasRegisterAccessRecord() && VisitSteps(ir))
        return;
    const int32_t start = position_ - 2 * static_cast<int32_t>(StepsOf(ir));
    const bool hasTies = ir.NeedsTiedSources();
    if (hasTies)
        Merge(status_, ranges_.ties.PushBack(&ir));
    if (!ir.IsCopyWithinClass(&ranges_.classes))
        VisitDestinations(ir, start, hasTies);
    if (ir.HasFixedLastSources())
        NoteFillings(ir);
    const CIRFunction* const callee = FindCallee(program_, ir);
    if (callee)
        VisitCall(ir, *callee, start);
    VisitSources(ir, start, hasTies, writesFlagsOnly);
    if (ir.IsClusterSource())
        Merge(status_, ranges_.samples.PushBack({start, ir.Destination(0).reg}));
    position_ = start;
    if (callee)
        Merge(status_, ranges_.calls.PushBack({position_, callee}));
}

template <bool isCopy>
void CRangeBuilder::VisitSimple(const CIRInstruction& ir)
{
    const SIRDestination& result = ir.Destination(0);
    const int32_t start = position_ - 2 * std::max<int32_t>(result.span, 1), lastWrite = position_ - 1;
    for (uint32_t part = 0; part < result.span; ++part) {
        const uint32_t reg = ClassOf(result.reg + part);
        if (!live_.TestBit(reg))
            ranges_.Need(reg, lastWrite);
        ranges_.Begin(reg, {.first = start + 2 * static_cast<int32_t>(part) + 1,
                            .original = isCopy ? ir.Source(0).reg + part : kNone,
                            .end = lastWrite,
                            .isWritten = true,
                            .isCopy = isCopy});
        live_.ClearBit(reg);
    }
    for (const SIRSource& source : ir.Sources()) {
        // The second eight channels read an element when the first have got their results.
        const bool isReadAgain = ir.width == 16 && source.elementSelected;
        const bool isInStep = !isReadAgain && source.span == result.span;
        int32_t read = isReadAgain ? lastWrite : source.span == 1 ? lastWrite - 1 : start;
        for (uint32_t part = 0; part < source.span; ++part, read += 2 * isInStep)
            if (const uint32_t reg = ClassOf(source.reg + part);
                ranges_.Need(reg, isCopy ? lastWrite : read, read))
                live_.SetBit(reg);
    }
    position_ = start;
}

// Returns false when the steps are not known. Instructions with known steps have no tied sources.
bool CRangeBuilder::VisitSteps(const CIRInstruction& ir)
{
    CAccessSteps steps(ir);
    if (!ir.RecordRegisterAccesses(*program_.emitter, steps))
        return false;
    Merge(status_, steps.status);
    const int32_t start = position_ - 2 * steps.count;
    for (const SIRDestination& destination : ir.AllDestinations())
        for (uint32_t part = 0; part < destination.span; ++part) {
            const uint32_t reg = ClassOf(destination.reg + part);
            if (!live_.TestBit(reg))
                ranges_.Need(reg, position_ - 1);
            live_.SetBit(reg);
        }
    for (const CAccessSteps::SStep& step : steps.all) {
        const uint32_t reg = steps.FindChannelRoot(step.access, ranges_.classes);
        if (!step.access.isWrite || !live_.TestBit(reg)) // an earlier step wrote it
            continue;
        const bool isExtra = step.access.operand >= ir.DestinationCount();
        ranges_.Begin(reg, {.first = start + 2 * step.number + 1,
                            .isWritten = true,
                            .ignoresChannels = isExtra && UsesWholeFlag(ir)});
        live_.ClearBit(reg);
    }
    for (const CAccessSteps::SStep& step : steps.all) {
        if (step.access.isDestination)
            continue;
        const uint32_t reg = steps.FindChannelRoot(step.access, ranges_.classes);
        ranges_.Need(reg, start + 2 * step.number);
        live_.SetBit(reg);
    }
    position_ = start;
    return true;
}

// The payload of a message lies in its last destination. What other channels or blocks put there is no use.
void CRangeBuilder::NoteFillings(const CIRInstruction& message)
{
    const uint32_t payload = message.DestinationCount() - 1;
    if (message.DestinationCount() == 0 || !message.IsScratchDestination(payload))
        return;
    constexpr uint32_t kSpread = 0x9E3779B1;
    const uint32_t header = (message.block->number + 1) * 8 * kSpread; // all channels have the same
    const uint32_t channels = header + message.channelGroup * kSpread;
    uint32_t constants = channels;
    for (const SIRSource& source : message.Sources())
        constants = ((source.isImmediate ? source.Immediate() : 1) ^ constants) * kSpread;
    const SIRDestination& sent = message.Destination(payload);
    ++ranges_.Group(ranges_.GroupOf(sent.reg)).messages;
    Merge(status_, ranges_.payloads.PushBack({position_, sent.reg}));
    for (uint32_t part = 0; part < sent.span; ++part) {
        CLiveRanges::SFilling& filling = ranges_.fillings[sent.reg + part];
        const SIRTie tie = message.GetTiedSource(payload, part);
        if (!tie)
            filling = {part < message.GetHeaderRegisterCount() ? header : constants + part * kSpread};
        else if (const SIRSource& source = message.Source(tie.source); source.isImmediate)
            filling = {(source.Immediate() ^ channels) * kSpread};
        else
            filling = {channels, true};
    }
}

// The register from which a destination takes its value, when both may be one.
uint32_t CRangeBuilder::TieOf(const CIRInstruction& ir, const SIRTie& tie, uint32_t destination,
                              uint32_t part) const
{
    if (!tie || !ir.Source(tie.source).IsRegister())
        return kNone;
    const uint32_t tied = ClassOf(ir.Source(tie.source).reg + tie.offset);
    if (!tie.IsCopy() && live_.TestBit(tied))
        return kNone;
    return MayTakeOver(ir, tie, destination, part, ranges_.classes) ? tied : kNone;
}

void CRangeBuilder::VisitDestinations(const CIRInstruction& ir, int32_t start, bool hasTies)
{
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i) {
        for (uint32_t part = 0; part < ir.Destination(i).span; ++part) {
            const uint32_t reg = ClassOf(ir.Destination(i).reg + part);
            const int32_t step = std::min(2 * static_cast<int32_t>(part) + 1, position_ - start - 1);
            const SIRTie tie = hasTies ? ir.GetTiedSource(i, part) : SIRTie{};
            if (!live_.TestBit(reg))
                ranges_.Need(reg, position_ - 1);
            ranges_.Begin(reg, {.first = start + step,
                                .original = TieOf(ir, tie, i, part),
                                .end = position_ - 1,
                                .isWritten = true,
                                .isCopy = tie.IsCopy(),
                                .ignoresChannels = i >= ir.DestinationCount() && UsesWholeFlag(ir)});
        }
    }
    for (const SIRDestination& destination : ir.AllDestinations())
        for (uint32_t part = 0; part < destination.span; ++part)
            live_.ClearBit(ClassOf(destination.reg + part));
}

// The results begin where the function wrote them, and its inputs end there.
void CRangeBuilder::VisitCall(const CIRInstruction& ir, const CIRFunction& callee, int32_t start)
{
    for (const uint32_t result : callee.registers.results)
        if (const uint32_t reg = ClassOf(result); live_.TestBit(reg)) {
            ranges_.Begin(reg, {.first = position_});
            live_.ClearBit(reg);
        }
    // The call notes where to return in a register that it names as a source, whatever channels run it.
    for (const SIRSource& source : ir.Sources())
        for (uint32_t part = 0; part < source.span; ++part) {
            const uint32_t reg = ClassOf(source.reg + part);
            if (!live_.TestBit(reg))
                ranges_.Need(reg, position_ - 1);
            ranges_.Begin(reg, {.first = start + 1, .isWritten = true, .ignoresChannels = true});
            live_.ClearBit(reg);
        }
    for (const uint32_t input : callee.registers.liveIn) {
        const uint32_t reg = ClassOf(input);
        if (ranges_.Need(reg, start))
            live_.SetBit(reg);
    }
}

void CRangeBuilder::VisitSources(const CIRInstruction& ir, int32_t start, bool hasTies, bool writesFlagsOnly)
{
    const int32_t lastWrite = position_ - 1;
    const uint32_t regular = ir.GetRegularSourceCount(), tied = ir.TiedSourceCount();
    const bool readsAllLate = !writesFlagsOnly && ReadsAfterWriting(ir);
    const bool readsAllAgain = !writesFlagsOnly && ((readsAllLate && ir.RequiresDistinctDestination()) ||
                                                    ir.HasRegisterAccessRecord());
    // Whether a source is still read when the first result is written, even if that one takes the place of
    // its old value.
    const auto isReadAgain = [&](uint32_t index) {
        if (hasTies && IsSourceTiedToDestination(ir, index))
            return tied > 1; // the other tied sources are copied first
        // The second eight channels read an element when the first have got their results.
        return index < ir.SourceCount() &&
               (readsAllAgain || (ir.width == 16 && ir.Source(index).elementSelected));
    };
    for (uint32_t i = 0; i < ir.AllSourceCount(); ++i) {
        const SIRSource& source = ir.Source(i);
        if (source.span == 0)
            continue;
        const bool isLate = readsAllLate || i - regular < tied;
        const bool isAgain = isReadAgain(i);
        // Each step reads its own bits of a predicate, which no other one writes.
        const bool isPredicate = i >= ir.SourceCount() && !UsesWholeFlag(ir);
        const bool isInStep =
            start != lastWrite - 1 && !isPredicate &&
            std::ranges::any_of(ir.Destinations(), [&source](const SIRDestination& destination) {
                return destination.span == source.span || source.span == 1;
            });
        for (uint32_t part = 0; part < source.span; ++part) {
            int32_t read = isAgain ? lastWrite : start;
            if (isInStep && !isAgain)
                read = source.span == 1 ? lastWrite - 1
                                        : std::min(start + 2 * static_cast<int32_t>(part), lastWrite - 1);
            const uint32_t reg = ClassOf(source.reg + part);
            if (ranges_.Need(reg, isLate ? lastWrite : read, read))
                live_.SetBit(reg);
        }
    }
}

} // namespace OXA
