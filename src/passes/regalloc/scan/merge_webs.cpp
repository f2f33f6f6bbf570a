#include "passes/regalloc/scan/merge_webs.h"

#include "ir/values/other_channels.h"
#include "passes/regalloc/group_building.h"
#include "passes/regalloc/scan/merge_queries.h"

#include <algorithm>
#include <array>
#include <utility>

namespace OXA {
namespace {

bool Precedes(const CMergeWebs::SValue& a, const CMergeWebs::SValue& b) { return a.Order() < b.Order(); }

// Only for an `above` that precedes the other value.
bool Dominates(const CMergeWebs::SValue& above, const CMergeWebs::SValue& value)
{
    return value.first < above.last;
}

// Behind a copy there are only the instructions that end its block.
bool IsReadBehind(uint32_t reg, const CMergeWebs::SValue& copy)
{
    for (const CIRInstruction* ir = copy.block->Instructions().Last(); ir && ir->position > copy.place;
         ir = ir->previous)
        if (std::ranges::any_of(ir->AllSources(),
                                [reg](const SIRSource& source) { return source.IsRegister(reg); }))
            return true;
    return false;
}

} // namespace

ErrorCode CMergeWebs::SReads::Resize(uint32_t registers)
{
    ErrorCode status = inParts.Resize(registers);
    Merge(status, unmasked.Resize(registers));
    Merge(status, crowded.Resize(registers));
    Merge(status, behindCalls.Resize(registers));
    Merge(status, byOneMerge.Resize(registers));
    return status;
}

ErrorCode CMergeWebs::SReads::Note(const CBasicBlock& block)
{
    ErrorCode status = ErrorCode::Success;
    if (block.isSubroutineEntry && block.predecessors.Size() > 1)
        for (const uint32_t reg : ArrivingIn(block))
            Merge(status, behindCalls.Set(reg));
    return status;
}

ErrorCode CMergeWebs::SReads::Note(const CIRInstruction& ir)
{
    ErrorCode status = ErrorCode::Success;
    if (ir.IsPhi()) // they read whole values, often hundreds of them
        return status;
    for (const SIRSource& source : ir.Sources())
        if (source.IsRegister() && CrossesChannels(source))
            Merge(status, inParts.Set(source.reg));
    if (ReadsDisabledChannels(ir))
        for (const SIRSource& source : ir.AllSources())
            if (source.IsRegister())
                Merge(status, unmasked.Set(source.reg));
    return status;
}

// --- Phis

// The copies for all phis of a block stand in the same places.
void CMergeWebs::AddMerges(CBasicBlock& block)
{
    for (CIRPhi& phi : block.Phis())
        phi.value = 0;
    if (!knowsLifetimes_ || block.Phis() == block.Phis().end() || &block == block.graph->entry ||
        !HasNumber(block))
        return;
    if (IsBareLoopEnd(block)) {
        if (IsCrowded(block))
            AddRounds(block);
        return;
    }
    if (!FindCopies(block)) {
        for (CIRPhi& phi : block.Phis()) {
            if (!IsCrowded(block) || !MayAddToMany(phi))
                continue;
            AddToMany(phi);
            if (!Has(phi) && Ok(status_))
                AddToUsualValue(phi);
        }
        return;
    }
    bool mayServeThread = true;
    for (const SValue& copy : copies_)
        mayServeThread &= MayServeThread(*copy.block);
    for (CIRPhi& phi : block.Phis())
        if (phi.opcode == IROpcode::Phi && (!phi.noMask || (ServesThread(phi) && mayServeThread)) &&
            !phi.HasPhiMark() && Ok(status_))
            Add(phi);
}

bool CMergeWebs::FindCopies(const CBasicBlock& block)
{
    const uint32_t first = values_.Size();
    SWeb web;
    const bool hasFew =
        !IsCrowded(block) && std::ranges::all_of(block.predecessors, [&](const CBasicBlock* predecessor) {
            return AddCopies(web, *predecessor);
        });
    copies_.Clear();
    for (uint32_t i = web.first; i != 0 && hasFew; i = values_[i].next)
        Merge(status_, copies_.PushBack(values_[i]));
    Merge(status_, values_.Resize(first));
    return hasFew && Ok(status_);
}

void CMergeWebs::Add(CIRPhi& phi)
{
    const CBasicBlock& block = *phi.block;
    const uint32_t result = phi.Destination(0).reg;
    SValue merged{.block = &block, .reg = result};
    bool keepsResult = IsReadPlainly(phi, *block.graph);
    for (uint32_t i = 0; i < copies_.Size() && keepsResult; ++i)
        keepsResult = !Dominates(block, *copies_[i].block) || !Meets(merged, copies_[i]);
    if (!keepsResult)
        merged.reg = 0;
    SWeb web{.first = copies_.Empty() ? 0 : values_.Size(), .count = copies_.Size()};
    for (SValue& copy : copies_) {
        copy.next = &copy == &copies_.Back() ? 0 : values_.Size() + 1;
        Merge(status_, values_.PushBack(copy));
    }
    if (!Ok(status_) || !Insert(web, merged))
        return;
    phi.value = webs_.Size();
    if (keepsResult)
        Merge(status_, webOf_.SetAt(result, phi.value));
    Merge(status_, webs_.PushBack(web));
}

bool CMergeWebs::AddCopies(SWeb& web, const CBasicBlock& predecessor)
{
    const auto addAtEnd = [&](const CBasicBlock& block) {
        return !IsBareLoopEnd(block) && Insert(web, {.block = &block, .place = EndOf(block)});
    };
    const CBasicBlock& copying = CopyingBlock(predecessor);
    if (&copying != &predecessor || !IsBareLoopEnd(predecessor))
        return addAtEnd(copying);
    return !IsCrowded(predecessor) && Insert(web, {.block = &predecessor}) &&
           std::ranges::all_of(predecessor.predecessors,
                               [&](const CBasicBlock* before) { return addAtEnd(*before); });
}

// False when the web has too many values, or one that is written at the same time.
bool CMergeWebs::Insert(SWeb& web, const SValue& value)
{
    if (web.count == kMostValues || !HasNumber(*value.block) || !Ok(status_))
        return false;
    SValue added = value;
    added.first = value.block->dominators.first;
    added.last = value.block->dominators.last;
    uint32_t* link = &web.first;
    while (*link != 0 && Precedes(values_[*link], added))
        link = &values_[*link].next;
    if (*link != 0 && !Precedes(added, values_[*link]))
        return false;
    added.next = std::exchange(*link, values_.Size());
    ++web.count;
    Merge(status_, values_.PushBack(added)); // may move `*link`
    return Ok(status_);
}

// --- Values that arrive

uint32_t CMergeWebs::FindWeb(uint32_t web) const
{
    while (webs_[web].joined != 0)
        web = webs_[web].joined;
    return web;
}

// Reads of other channels' elements may find those of another value of the web. What a called function reads
// must last up to the call, although no instruction of this function reads it.
bool CMergeWebs::IsReadPlainly(const CIRInstruction& definition, const CFlowGraph& graph) const
{
    const uint32_t reg = definition.Destination(0).reg;
    if (reads_.inParts.Test(reg) || reads_.behindCalls.Test(reg) ||
        (!definition.noMask && reads_.unmasked.Test(reg)))
        return false;
    if (program_.functions.Size() == 1)
        return true;
    for (const CIRInstruction& user : program_.chains.UsersOf(reg))
        if (user.block->graph != &graph || (user.IsPhi() && user.block == graph.entry))
            return false;
    return true;
}

// The web of a source, a new one if it has none yet; 0 when the source needs its copy.
uint32_t CMergeWebs::WebOfValue(uint32_t reg, const CIRPhi& phi)
{
    if (reads_.crowded.Test(reg))
        return 0;
    if (program_.chains.HasMoreUsesThan(reg, kMostUses)) {
        Merge(status_, reads_.crowded.Set(reg));
        return 0;
    }
    return WebOfPlainValue(reg, phi);
}

uint32_t CMergeWebs::WebOfPlainValue(uint32_t reg, const CIRPhi& phi)
{
    const CIRInstruction* definition = program_.chains.Definition(reg);
    const uint32_t web = webOf_.Get(reg);
    if (!definition || !definition->block || definition->block->graph != phi.block->graph ||
        !IsWrittenLike(*definition, phi))
        return 0;
    const bool isCopyAhead = reads_.byOneMerge.Test(reg) && MayWriteFor(phi, *definition->block);
    if (web == 0 && !isCopyAhead && !IsPlainComputation(*definition))
        return 0;
    const uint32_t width = definition->IsPhi() ? CopyWidth(program_, *definition) : definition->width;
    if (width != CopyWidth(program_, phi))
        return 0;
    if (web != 0)
        return FindWeb(web);
    return IsReadPlainly(*definition, *phi.block->graph) ? AddValue(*definition, reg) : 0;
}

// Returns a new web with this value alone; 0 where there is no memory for it.
uint32_t CMergeWebs::AddValue(const CIRInstruction& definition, uint32_t reg)
{
    SWeb single;
    if (!Insert(single, {.block = definition.block, .place = definition.position, .reg = reg}))
        return 0;
    const uint32_t added = webs_.Size();
    Merge(status_, webOf_.SetAt(reg, added));
    Merge(status_, webs_.PushBack(single));
    return Ok(status_) ? added : 0;
}

bool CMergeWebs::Join(const CIRPhi& phi, uint32_t way)
{
    if (!Has(phi) || !Ok(status_))
        return false;
    if (webs_[phi.value].holdsRepeated)
        if (const uint32_t known = webOf_.Get(phi.FromWay(way).reg);
            known != 0 && FindWeb(known) == FindWeb(phi.value))
            return true;
    const CBasicBlock& copying = CopyingBlock(*phi.block->predecessors[way]);
    if (IsBareLoopEnd(copying))
        return false;
    const uint32_t web = FindWeb(phi.value);
    const uint32_t other = WebOfValue(phi.FromWay(way).reg, phi);
    if (other == 0 || other == web || webs_[web].count + webs_[other].count > kMostValues)
        return false;
    SCopies own;
    if (const uint32_t copy = FindCopy(web, copying); copy != 0)
        own.Add(copy);
    if (!MayShare(webs_[web].first, webs_[other].first, own))
        return false;
    Unite(web, other);
    return true;
}

uint32_t CMergeWebs::FindCopy(uint32_t web, const CBasicBlock& copying) const
{
    uint32_t copy = webs_[web].first;
    while (copy != 0 && (values_[copy].block != &copying || !values_[copy].IsCopy()))
        copy = values_[copy].next;
    return copy;
}

// --- Copies that are left

void CMergeWebs::NameCopy(const CIRPhi& phi, uint32_t way, uint32_t name)
{
    const CBasicBlock& predecessor = *phi.block->predecessors[way];
    if (!Has(phi) || IsBareLoopEnd(predecessor))
        return;
    if (const uint32_t copy = FindCopy(FindWeb(phi.value), predecessor); copy != 0) {
        values_[copy].reg = phi.FromWay(way).reg;
        values_[copy].name = name;
    }
}

// One value often arrives from several breaks of a loop, or ends of nested arms, each right behind the other.
uint32_t CMergeWebs::FindFirstCopy(const CIRPhi& phi, uint32_t way, uint32_t name) const
{
    const uint32_t web = FindWeb(phi.value), value = phi.FromWay(way).reg;
    const CBasicBlock* block = phi.block->predecessors[way];
    while (const CBasicBlock* const before = FindOnlyPredecessor(*block)) {
        const uint32_t earlier = FindCopy(web, *before);
        if (earlier == 0 || values_[earlier].reg != value)
            break;
        bool isWrittenBetween = false;
        for (uint32_t i = webs_[web].first; i != 0; i = values_[i].next)
            isWrittenBetween |= values_[i].block == block && !values_[i].IsCopy();
        if (isWrittenBetween)
            break;
        name = values_[earlier].name;
        block = before;
    }
    return name;
}

// Whether the first value is alive where the second one is written, which it dominates.
bool CMergeWebs::Meets(const SValue& first, const SValue& second) const
{
    if (first.block == second.block && first.place == second.place)
        return true;
    const uint32_t reg = first.Register();
    if (reg == 0)
        return false;
    const CBasicBlock& block = *second.block;
    const SBlockRegisters& known = block.registers;
    if (reg >= known.liveOut.Size())
        return true;
    if (second.place == 0)
        return ArrivingIn(block).TestBit(reg);
    if (known.liveOut.TestBit(reg))
        return true;
    if (second.IsCopy())
        return IsReadBehind(reg, second);
    for (const CIRInstruction& user : program_.chains.UsersOf(reg)) {
        if (user.block != &block || user.IsPhi())
            continue;
        if (user.position == second.place) {
            // What writes in step may put its result in the register of a source, also for more channels.
            if (!WritesInStep(user))
                return true;
        } else if (user.position > second.place || (mayBeReordered_ && second.Register() != 0)) {
            return true;
        }
    }
    return false;
}

// Goes down the dominator tree. Where a value meets one that was written further above, it also meets those
// in between, so that only neighbours from different webs are compared.
bool CMergeWebs::MayShare(uint32_t a, uint32_t b, const SCopies& without)
{
    struct SAbove
    {
        const SValue* value;
        bool isOfFirst;
    };
    std::array<SAbove, kMostValues> above;
    uint32_t count = 0;
    joinedCount_ = 0;
    while (a != 0 || b != 0) {
        const bool isOfFirst = b == 0 || (a != 0 && Precedes(values_[a], values_[b]));
        uint32_t& next = isOfFirst ? a : b;
        const uint32_t at = std::exchange(next, values_[next].next);
        if (without.Has(at))
            continue;
        const SValue& value = values_[at];
        while (count != 0 && !Dominates(*above[count - 1].value, value))
            --count;
        if (count != 0 && above[count - 1].isOfFirst != isOfFirst && Meets(*above[count - 1].value, value))
            return false;
        above[count++] = {&value, isOfFirst};
        joined_[joinedCount_++] = at;
    }
    return true;
}

// Makes one web of the two that MayShare compared last, with their values in its order.
void CMergeWebs::Unite(uint32_t web, uint32_t other)
{
    uint32_t* link = &webs_[web].first;
    for (uint32_t i = 0; i < joinedCount_; ++i) {
        *link = joined_[i];
        link = &values_[joined_[i]].next;
    }
    *link = 0;
    webs_[web].count = joinedCount_;
    webs_[other].joined = web;
}

} // namespace OXA
