#include "passes/transform/merge_word_pairs.h"

#include "ir/classes/control/phi.h"
#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"
#include "passes/analysis/remove_dead_code.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kMostMerges = 64; // pairs of phis that one value comes through

bool IsPlain(const CIRInstruction& ir)
{
    return !ir.IsPredicated() && ir.TiedSourceCount() == 0 &&
           std::ranges::all_of(ir.Sources(), ReadsPlainDwords);
}

} // namespace

bool CMergeWordPairsPass::Visit(CIRInstruction& ir)
{
    if (ir.opcode == ScalarUnpack64)
        return IsPlain(ir) && SplitJoined(ir);
    return ir.opcode == ScalarPack64 && IsPlain(ir) && ReadMerged(ir);
}

// low(pack(x, y)) is x.
bool CMergeWordPairsPass::SplitJoined(CIRInstruction& split)
{
    const CIRInstruction* pack = DefinitionOf(split.Source(0));
    if (!pack || pack->opcode != ScalarPack64 || !IsPlain(*pack) || !MayShareChannels(*pack, split))
        return false;
    for (uint32_t word = 0; word < 2; ++word)
        if (split.Destination(word).IsRegister() &&
            !Rename(split.Destination(word).reg, pack->Source(word).reg))
            return false;
    Remove(split);
    return true;
}

bool CMergeWordPairsPass::ReadMerged(CIRInstruction& pack)
{
    const uint32_t low = pack.Source(0).reg, high = pack.Source(1).reg;
    const CIRInstruction* merge = chains.Definition(low);
    if (!merge || !merge->IsPhi() || !MayShareChannels(*merge, pack) || !FollowAll(low, high))
        return false;
    const uint32_t whole = Find(low, high)->whole;
    if (!Rename(pack.Destination(0).reg, whole))
        return false;
    Remove(pack);
    return true;
}

const CMergeWordPairsPass::Merge* CMergeWordPairsPass::Find(uint32_t low, uint32_t high) const
{
    const uint32_t place = places_.Get(low);
    if (place % 2 == 0) // unknown, or a high word
        return nullptr;
    const Merge& merge = merges_[place / 2];
    return merge.words[1]->Destination(0).IsRegister(high) ? &merge : nullptr;
}

// Whether two phis of the low and the high words define the registers. New ones wait in merges_.
bool CMergeWordPairsPass::Follow(uint32_t low, uint32_t high)
{
    if (Find(low, high))
        return true;
    const uint32_t registers[] = {low, high};
    Merge merge{};
    for (uint32_t word = 0; word < 2; ++word) {
        CIRInstruction* definition = chains.Definition(registers[word]);
        if (!definition || definition->opcode != Phi || !IsPlain(*definition) ||
            definition->Destination(0).IsPacked() || places_.Get(registers[word]) != 0)
            return false;
        merge.words[word] = As<CIRPhi>(definition);
    }
    if (low == high || merge.words[0]->block != merge.words[1]->block ||
        !MayShareChannels(*merge.words[0], *merge.words[1]) || !Check(merges_.PushBack(merge)))
        return false;
    for (uint32_t word = 0; word < 2; ++word)
        Check(places_.SetAt(registers[word], 2 * merges_.Size() - 1 + word));
    return Ok(Status());
}

const CIRInstruction* CMergeWordPairsPass::FindSplit(const CIRPhi& merge, uint32_t low, uint32_t high) const
{
    const CIRInstruction* split = chains.Definition(low);
    const bool isSplit = split && split->opcode == ScalarUnpack64 && split == chains.Definition(high) &&
                         IsPlain(*split) && split->Destination(0).IsRegister(low) &&
                         split->Destination(1).IsRegister(high) && MayShareChannels(*split, merge) &&
                         split->Destination(0).span == merge.Destination(0).span;
    return isSplit ? split : nullptr;
}

// Adds phis of whole values when all words that the phis of words merge come from such values.
bool CMergeWordPairsPass::FollowAll(uint32_t low, uint32_t high)
{
    const uint32_t known = merges_.Size();
    bool areWords = Follow(low, high);
    for (uint32_t i = known; i < merges_.Size() && areWords; ++i) {
        const CIRPhi &first = *merges_[i].words[0], &second = *merges_[i].words[1];
        for (uint32_t way = 0; way < first.WayCount() && areWords; ++way) {
            const uint32_t a = first.FromWay(way).reg, b = second.FromWay(way).reg;
            areWords = FindSplit(first, a, b) || Follow(a, b);
        }
        areWords &= merges_.Size() - known <= kMostMerges;
    }
    if (!areWords) {
        Forget(known);
        return false;
    }
    for (uint32_t i = known; i < merges_.Size(); ++i)
        merges_[i].whole = NewRegister();
    for (uint32_t i = known; i < merges_.Size(); ++i)
        Add(merges_[i]);
    return Ok(Status());
}

void CMergeWordPairsPass::Forget(uint32_t size)
{
    while (merges_.Size() > size)
        for (const CIRPhi* merged : merges_.PopBack().words)
            if (merged->Destination(0).reg < places_.Size())
                places_[merged->Destination(0).reg] = 0;
}

void CMergeWordPairsPass::Add(Merge& merge)
{
    CIRPhi &low = *merge.words[0], &high = *merge.words[1];
    RefPtr<CIRInstruction> whole = low.Clone();
    if (whole) {
        As<CIRPhi>(*whole).SetSpan(2 * low.Destination(0).span);
        whole->Destination(0).reg = merge.whole;
        whole->Destination(0).type = IRDataType::S64;
        Array<SIRSource> ways;
        Check(As<CIRPhi>(*whole).ListWays(ways));
        for (uint32_t i = 0; i < ways.Size(); ++i) {
            const uint32_t a = low.FromWay(i).reg, b = high.FromWay(i).reg;
            const CIRInstruction* split = FindSplit(low, a, b);
            ways[i].reg = split ? split->Source(0).reg : Find(a, b)->whole;
        }
        Check(As<CIRPhi>(*whole).SetWays(ways));
    }
    InsertBefore(low, std::move(whole));
}

// Removes the phis of words that only read each other around a loop.
void CMergeWordPairsPass::RemoveUnread()
{
    Array<CIRPhi*> read;
    Array<bool> isRead;
    Check(isRead.Resize(2 * merges_.Size()));
    const auto keep = [&](uint32_t reg) {
        const uint32_t place = places_.Get(reg);
        if (place == 0 || !Ok(Status()) || isRead[place - 1])
            return;
        isRead[place - 1] = true;
        Check(read.PushBack(merges_[(place - 1) / 2].words[(place - 1) % 2]));
    };
    for (const Merge& merge : merges_)
        for (const CIRPhi* words : merge.words)
            for (const CIRInstruction& user : chains.UsersOf(words->Destination(0).reg))
                if (!user.IsPhi() || places_.Get(user.Destination(0).reg) == 0)
                    keep(words->Destination(0).reg);
    while (!read.Empty() && Ok(Status()))
        for (const SIRSource& source : read.PopBack()->Sources())
            keep(source.reg);
    for (uint32_t i = 0; i < isRead.Size() && Ok(Status()); ++i)
        if (!isRead[i])
            Remove(*merges_[i / 2].words[i % 2]);
}

void CMergeWordPairsPass::VisitProgram()
{
    CPass::VisitProgram();
    if (Changes() == 0 || !Ok(Status()))
        return;
    RemoveUnread();
    Check(RunPass<CRemoveDeadCodePass>(program));
}

} // namespace OXA
