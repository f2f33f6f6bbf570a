/*
 * Gathers the stores of a block that share a key into groups of at most four dwords, and turns
 * each run of neighbouring dwords that has several stores into one wider store. VisitBlock hands
 * the stores it can describe to Add, which joins an open group or opens one; other instructions
 * close the groups they may touch. Close splits a group into its runs, and Combine builds the
 * message. Groups are named by their index in groups_, which shifts down when an earlier one is
 * closed.
 */
#include "passes/memory/combine_stores.h"

#include "ir/values/access_versions.h"

#include <algorithm>

namespace OXA {
namespace {

bool Overlap(const SReadRange& a, const SReadRange& b) { return a.first < b.End() && b.first < a.End(); }

// A mask of 0b0111 passes, as 7 & 8 is 0, but 0b0110 doesn't, as 6 & 7 is 6. Masks that pass begin
// at bit 0, so that Combine can take over the address of the lowest store unchanged.
bool IsStoreWithoutGaps(const CIRInstruction& ir)
{
    const std::optional<SDwordAccess> access = FindDwordAccess(ir);
    return access && access->IsWrite() && (access->components & (access->components + 1)) == 0;
}

} // namespace

void CCombineStoresPass::VisitBlock(CBasicBlock& block)
{
    if (!block.kinds.HasAnyOf(kDwordAccessKinds))
        return;
    for (CIRInstruction* ir = block.Instructions().First(); ir && Ok(Status()); ir = ir->next) {
        SReadKey key;
        Store store{ir, {}};
        if (IsStoreWithoutGaps(*ir) && DescribeDwordAccess(*this, *ir, key, store.range, bases_)) {
            key.accessVersion = 0; // each write has its own
            Add(store, key);
        } else {
            // No group has the index kMostGroups, so none is spared here.
            CloseGroupsOn(*ir, nullptr, {}, kMostGroups);
        }
    }
    while (!groups_.Empty())
        Close(0);
}

void CCombineStoresPass::Add(const Store& store, const SReadKey& key)
{
    const auto* const found = std::ranges::find_if(groups_, [&](const Group& group) {
        return group.key == key && group.range.With(store.range).count <= kMostDwords &&
               MayBeginTogether(*this, key, group.range, store.range);
    });
    // Without a match this starts as the number of groups, and each closed group lowers both by
    // one, so that they are still equal afterwards.
    uint32_t joined =
        CloseGroupsOn(*store.ir, &key, store.range, static_cast<uint32_t>(found - groups_.begin()));
    if (joined == groups_.Size()) {
        if (joined == kMostGroups)
            Close(0);
        joined = groups_.Size();
        if (!Check(groups_.PushBack({key, store.range, {}})))
            return;
    }
    Group& group = groups_[joined];
    group.range = group.range.With(store.range);
    Check(group.stores.PushBack(store));
}

uint32_t CCombineStoresPass::CloseGroupsOn(const CIRInstruction& ir, const SReadKey* key,
                                           const SReadRange& range, uint32_t kept)
{
    // Goes backwards, so that Close moves only groups that were already looked at. If group 2 is
    // to be kept and group 0 closes, the kept one becomes 1.
    for (uint32_t i = groups_.Size(); i-- > 0;) {
        const Group& group = groups_[i];
        const bool isElsewhere = key && group.key == *key && !Overlap(group.range, range);
        if (i == kept || isElsewhere ||
            (!ir.IsFlowBoundary() && !CAccessVersions::MayMeet(*group.stores[0].ir, ir)))
            continue;
        Close(i);
        kept -= i < kept;
    }
    return kept;
}

// Makes one store of each run of neighbouring dwords in the group.
void CCombineStoresPass::Close(uint32_t index)
{
    const Group group = std::move(groups_[index]);
    std::move(groups_.begin() + index + 1, groups_.end(), groups_.begin() + index);
    groups_.PopBack();

    // Later stores overwrite earlier ones.
    SIRSource values[kMostDwords];
    // The additional entry stays false and ends a run that reaches the last dword.
    bool isWritten[kMostDwords + 1] = {};
    for (const Store& store : group.stores) {
        const uint32_t data = FindDwordAccess(*store.ir)->firstData;
        const auto place = static_cast<uint32_t>(store.range.first - group.range.first);
        for (uint32_t i = 0; i < store.range.count; ++i) {
            values[place + i] = store.ir->Source(data + i);
            isWritten[place + i] = true;
        }
    }
    for (uint32_t start = 0; start < kMostDwords; ++start) {
        uint32_t end = start;
        while (isWritten[end])
            ++end;
        if (end == start)
            continue;
        const SReadRange run{group.range.first + static_cast<int32_t>(start), end - start};
        Array<Store> members;
        for (const Store& store : group.stores)
            if (Overlap(store.range, run) && !Check(members.PushBack(store)))
                return;
        // A run that a single store covers stays as it is. Two stores to the same dword do count
        // as two, and only the later value is written.
        if (members.Size() > 1)
            Combine({members.begin(), members.Size()}, {&values[start], run.count});
        start = end;
    }
}

void CCombineStoresPass::Combine(std::span<const Store> stores, std::span<const SIRSource> values)
{
    CIRInstruction& last = *stores.back().ir;
    const CIRInstruction& lowest =
        *std::ranges::min_element(stores, {}, [](const Store& store) { return store.range.first; })->ir;
    const SDwordAccess access = *FindDwordAccess(last), begin = *FindDwordAccess(lowest);
    RefPtr<CIRInstruction> wide =
        CreateDwordAccess(*this, last, static_cast<uint8_t>((1 << values.size()) - 1));
    if (!Check(SuccessIf(static_cast<bool>(wide), ErrorCode::OutOfMemory)))
        return;
    SetPlace(*wide, lowest.Source(begin.addressSource), begin.offset);
    std::ranges::copy(values, wide->Sources().begin() + access.firstData);
    // The old stores go only once the new one is in place, so that a failure loses no write.
    if (InsertBefore(last, std::move(wide)))
        for (const Store& store : stores)
            Remove(*store.ir);
}

} // namespace OXA
