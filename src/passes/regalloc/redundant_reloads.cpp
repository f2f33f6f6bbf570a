#include "passes/regalloc/redundant_reloads.h"

#include "ir/classes/message/scratch.h"
#include "ir/program/translation_context.h"
#include "ir/values/other_channels.h"

#include <algorithm>

namespace OXA {
namespace {

const CIRScratch& Scratch(const CIRInstruction& ir) { return As<CIRScratch>(ir); }

// Whether the loaded registers are only read by enabled channels, each its own value. Looks no further than a
// load usually has readers.
bool IsReadPerChannel(const CIRInstruction& load, uint32_t first, uint32_t count)
{
    constexpr uint32_t kFar = 40;
    const CIRInstruction* at = load.next;
    for (uint32_t i = 0; i < kFar && at; ++i, at = at->next) {
        for (const SIRSource& source : at->Sources()) {
            const bool reads =
                source.IsRegister() && source.reg < first + count && first < source.reg + source.span;
            if (reads && ReadsOtherChannels(*at, source))
                return false;
        }
        for (const SIRDestination& destination : at->Destinations())
            if (destination.IsRegister() && destination.reg <= first &&
                first + count <= destination.reg + destination.span)
                return true;
    }
    // Loaded values don't leave their block.
    return !at;
}

} // namespace

void CRedundantReloadsPass::VisitBlock(CBasicBlock& block)
{
    if (!Check(inRegisters_.Resize(registers_)) || !Check(inFlags_.Resize(flags_)))
        return;
    const auto forgetAll = [this] {
        std::ranges::fill(inRegisters_, Copy{});
        std::ranges::fill(inFlags_, Copy{});
    };
    forgetAll();
    for (CIRInstruction& ir : block.Instructions()) {
        // Called subroutines use the same registers.
        if (ir.IsSubroutineInstruction() || ir.IsSubroutineOp())
            forgetAll();
        if (ir.IsFill()) {
            VisitFill(ir);
            continue;
        }
        if (ir.opcode == IROpcode::NonZeroToFlag) {
            VisitFlagLoad(ir);
            continue;
        }
        Forget(ir);
        if (ir.IsSpill())
            VisitSpill(ir);
        else if (ir.opcode == IROpcode::FlagToInteger)
            VisitFlagStore(ir);
    }
}

void CRedundantReloadsPass::Forget(const CIRInstruction& ir)
{
    const uint32_t registers = program.context->registersPerValue; // that keep a flag
    for (const SIRDestination& destination : ir.Destinations()) {
        for (uint32_t i = 0; i < destination.span; ++i)
            inRegisters_[destination.reg + i] = {};
        for (Copy& flag : inFlags_)
            for (uint32_t i = 0; i < registers; ++i)
                if (destination.Covers(flag.of + i))
                    flag = {};
    }
    for (uint32_t i = 0; i < ir.ExtraDestinationCount(); ++i)
        for (uint32_t part = 0; part < ir.ExtraDestination(i).span; ++part)
            inFlags_[ir.ExtraDestination(i).reg + part] = {};
}

// --- Scratch memory

uint32_t CRedundantReloadsPass::FindHolder(const CIRInstruction& fill) const
{
    const SIRDestination& loaded = fill.Destination(0);
    const uint32_t place = Scratch(fill).Place(), step = Scratch(fill).PlacesPerRegister();
    const bool mayBePart = IsReadPerChannel(fill, loaded.reg, loaded.span) && step == 1 &&
                           !loaded.halfStride && !fill.IsWideData();
    for (uint32_t first = 0; first + loaded.span <= registers_; ++first) {
        if (inRegisters_[first].of != place) // most registers need no closer look
            continue;
        const bool isElsewhere = first + loaded.span <= loaded.reg || loaded.reg + loaded.span <= first;
        uint32_t held = 0;
        while (held < loaded.span && inRegisters_[first + held].of == place + held * step &&
               (inRegisters_[first + held].isWhole || mayBePart))
            ++held;
        if (held == loaded.span && (isElsewhere || first == loaded.reg))
            return first;
    }
    return kNothing;
}

void CRedundantReloadsPass::VisitFill(CIRInstruction& fill)
{
    const uint32_t holder = FindHolder(fill);
    const SIRDestination loaded = fill.Destination(0);
    const uint32_t place = Scratch(fill).Place(), step = Scratch(fill).PlacesPerRegister();
    if (holder != loaded.reg)
        Forget(fill);
    for (uint32_t i = 0; i < loaded.span && holder != loaded.reg; ++i)
        inRegisters_[loaded.reg + i] = {place + i * step,
                                        holder == kNothing || inRegisters_[holder + i].isWhole};
    if (holder == kNothing)
        return;
    if (holder != loaded.reg)
        MoveInstead(fill, holder);
    fill.block->RemoveInstruction(fill);
    CountChange();
}

void CRedundantReloadsPass::MoveInstead(CIRInstruction& fill, uint32_t holder)
{
    for (uint32_t i = 0; i < fill.Destination(0).span; ++i) {
        const SIRDestination target{{.reg = fill.Destination(0).reg + i, .span = 1}};
        CIRInstruction* move = fill.block->InsertMoveBefore(&fill, 8, target, holder + i);
        if (!Check(SuccessIf(move != nullptr, ErrorCode::OutOfMemory)))
            return;
        move->noMask = true; // as the load
    }
}

void CRedundantReloadsPass::VisitSpill(const CIRInstruction& spill)
{
    const SIRSource& stored = spill.Source(1);
    const uint32_t place = Scratch(spill).Place(), step = Scratch(spill).PlacesPerRegister();
    for (Copy& copy : inRegisters_)
        if (copy.of - place < stored.span * step)
            copy = {};
    for (uint32_t i = 0; i < stored.span; ++i)
        inRegisters_[stored.reg + i] = {place + i * step, spill.noMask};
}

// --- Flags. A load is redundant only where its own flag has the value: a copy would reach all channels.

void CRedundantReloadsPass::VisitFlagLoad(CIRInstruction& load)
{
    const Copy loaded{load.Source(0).reg, load.noMask};
    const uint32_t flag = load.ExtraDestination(0).reg;
    if (inFlags_[flag].of == loaded.of && (inFlags_[flag].isWhole || !loaded.isWhole)) {
        load.block->RemoveInstruction(load);
        CountChange();
        return;
    }
    Forget(load);
    inFlags_[flag] = loaded;
}

void CRedundantReloadsPass::VisitFlagStore(const CIRInstruction& store)
{
    // A store for half of the channels copies only half of the flag.
    if (store.Destination(0).span == program.context->registersPerValue)
        inFlags_[store.ExtraSource(0).reg] = {store.Destination(0).reg, store.noMask};
}

} // namespace OXA
