#include "passes/motion/hoist_latency.h"

#include "ir/message.h"
#include "ir/values/access_versions.h"

#include <algorithm>

namespace OXA {
namespace {

// How many instructions a request passes at most. An answer that takes longer is waited for anyway.
constexpr uint32_t kFarthest = 256;

uint64_t KeyOf(const CIRInstruction& ir) { return reinterpret_cast<uintptr_t>(&ir); }

bool IsCandidate(const CIRInstruction& ir)
{
    return ir.IsReorderable() && !ir.IsPhi() && ir.ExtraSourceCount() == 0 &&
           ir.ExtraDestinationCount() == 0 && ir.TiedSourceCount() == 0;
}

uint32_t CountResults(const CIRInstruction& ir)
{
    uint32_t registers = 0;
    for (const SIRDestination& destination : ir.Destinations())
        registers += destination.span;
    return registers;
}

// Calls function(ir) for so many instructions, from the first one on.
template <class Function>
void ForEachOf(const CIRInstruction& first, uint32_t count, Function&& function)
{
    for (const CIRInstruction* ir = &first; ir && count-- > 0; ir = ir->next)
        function(*ir);
}

} // namespace

bool CHoistLatencyPass::MeasurePressure(const CBasicBlock& block)
{
    if (std::ranges::none_of(block.Instructions(), IsCandidate))
        return false;
    alive_.Clear();
    counted_.Clear();
    uint32_t pressure = 0, highest = 0, results = 0;
    for (const uint32_t reg : block.registers.liveOut) {
        const CIRInstruction* definition = chains.Definition(reg);
        if (!definition || program.extraRegisters.TestBit(reg) || !Check(counted_.Insert(reg)))
            continue;
        pressure += definition->Destination(definition->FindRegisterOperand(reg)).span;
    }
    for (const CIRInstruction& ir : block.Instructions().Reversed()) {
        uint32_t unread = 0;
        for (const SIRDestination& destination : ir.Destinations()) {
            if (!destination.IsRegister())
                continue;
            if (counted_.Contains(destination.reg)) {
                pressure -= destination.span;
                counted_.Remove(destination.reg);
            } else {
                unread += destination.span;
            }
        }
        for (const SIRSource& source : ir.Sources())
            if (source.IsRegister() && !counted_.Contains(source.reg) && Check(counted_.Insert(source.reg)))
                pressure += source.span;
        if (!Check(alive_.Insert(KeyOf(ir), pressure + unread)))
            return false;
        highest = std::max(highest, pressure + unread);
        if (IsCandidate(ir))
            results += CountResults(ir);
    }
    isTight_ = highest + results > registers_;
    return highest <= registers_;
}

// How many messages leave together with this one.
uint32_t CHoistLatencyPass::CountBatch(const CIRInstruction& first) const
{
    const uint32_t batch = keepsBatches_ ? BatchOf(first) : 0;
    uint32_t count = 1;
    for (const CIRInstruction* ir = first.next; ir && batch != 0 && BatchOf(*ir) == batch; ir = ir->next)
        ++count;
    return count;
}

// The instruction behind which a batch may move: the last one that it needs, or that writes where it reads,
// or the barrier. Null for the start of the block.
CIRInstruction* CHoistLatencyPass::FindPlace(const CIRInstruction& first, uint32_t count,
                                             const CIRInstruction* barrier) const
{
    CIRInstruction* place = first.previous;
    const auto isNeeded = [&](const CIRInstruction& ir) {
        bool found = false;
        ForEachOf(first, count, [&](const CIRInstruction& member) {
            found |= (ir.MustKeep() && CAccessVersions::MayMeet(ir, member)) ||
                     std::ranges::any_of(member.Sources(), [&](const SIRSource& source) {
                         return DefinitionOf(source) == &ir;
                     });
        });
        return found;
    };
    for (uint32_t distance = 0; place && place != barrier && !isNeeded(*place); place = place->previous)
        if (++distance == kFarthest)
            break;
    // The batch that is found there stays whole.
    const uint32_t batch = keepsBatches_ && place ? BatchOf(*place) : 0;
    while (batch != 0 && place->next != &first && BatchOf(*place->next) == batch)
        place = place->next;
    return place;
}

// Whether all instructions that a batch passes leave registers for its results, which are counted there then.
bool CHoistLatencyPass::FitsAt(const CIRInstruction& first, uint32_t count, const CIRInstruction* place)
{
    if (!isTight_)
        return true;
    uint32_t results = 0, freed = 0;
    counted_.Clear();
    ForEachOf(first, count, [&](const CIRInstruction& member) {
        results += CountResults(member);
        for (const SIRSource& source : member.Sources())
            if (source.IsRegister() && chains.OnlyUser(source.reg) == &member &&
                Check(counted_.Insert(source.reg)))
                freed += source.span;
    });
    for (const bool counts : {false, true})
        for (const CIRInstruction* passed = first.previous; passed != place; passed = passed->previous) {
            uint32_t* alive = alive_.Find(KeyOf(*passed));
            if (!alive)
                return false;
            const uint32_t now = *alive + results - std::min(freed, *alive);
            if (counts)
                *alive = now;
            else if (now > registers_)
                return false;
        }
    return true;
}

void CHoistLatencyPass::VisitBlock(CBasicBlock& block)
{
    if (!MeasurePressure(block))
        return;
    CIRInstruction* barrier = nullptr;
    for (CIRInstruction* ir = block.Instructions().First(); ir && Ok(Status());) {
        const uint32_t count = IsCandidate(*ir) && ir != barrier ? CountBatch(*ir) : 0;
        if (ir->IsFlowBoundary())
            barrier = ir;
        CIRInstruction* next = ir->next;
        for (uint32_t i = 1; i < count; ++i)
            next = next->next;
        if (count != 0 && ir->previous) {
            CIRInstruction* place = FindPlace(*ir, count, barrier);
            if (place != ir->previous) {
                if (!FitsAt(*ir, count, place))
                    return;
                for (uint32_t i = 0; i < count; ++i) {
                    CIRInstruction& moved = *ir;
                    ir = ir->next;
                    CIRInstruction* before = place ? place->next : block.Instructions().First();
                    block.MoveInstructionHere(moved, before);
                    place = &moved;
                    CountChange();
                }
            }
        }
        ir = next;
    }
}

} // namespace OXA
