#include "ir/values/load_table.h"

#include <functional>
#include <tuple>

namespace OXA {
namespace {

// Opens a gap before the place and fills it.
template <class T>
ErrorCode InsertAt(Array<T>& entries, T* place, T value)
{
    const auto index = place - entries.begin();
    const ErrorCode status = entries.PushBack(std::move(value));
    if (Ok(status))
        std::rotate(entries.begin() + index, entries.end() - 1, entries.end());
    return status;
}

template <class T>
void EraseAt(Array<T>& entries, T* place)
{
    std::move(place + 1, entries.end(), place);
    entries.PopBack();
}

RefPtr<SLoadEntry>* FindPlace(const CLoadTable::Group& group, uint32_t offset)
{
    return std::ranges::lower_bound(group.entries, offset, {},
                                    [](const RefPtr<SLoadEntry>& entry) { return entry->offset; });
}

} // namespace

bool SLoadKey::Matches(const SLoadKey& other) const
{
    if (isAddressed != other.isAddressed || resourceWord0 != other.resourceWord0 ||
        resourceWord1 != other.resourceWord1 || hasIndex != other.hasIndex)
        return false;
    if (hasIndex && (indexRegister != other.indexRegister || indexField != other.indexField))
        return false;
    return !isAddressed ||
           (baseRegister == other.baseRegister && swizzle == other.swizzle && byteOffset == other.byteOffset);
}

bool SLoadKey::operator<(const SLoadKey& other) const
{
    // Fields that a key does not use count as equal.
    const auto order = [](const SLoadKey& key) {
        return std::tuple(key.hasIndex, key.hasIndex ? key.indexRegister : 0,
                          key.hasIndex ? key.indexField : 0, key.isAddressed, key.resourceWord0,
                          key.resourceWord1, key.isAddressed ? key.baseRegister : 0,
                          key.isAddressed ? key.swizzle : 0);
    };
    return order(*this) < order(other);
}

CLoadTable::Group* CLoadTable::FindGroup(const SLoadKey& key) const
{
    const auto [first, last] = std::ranges::equal_range(groups_, key, std::less<>(), &Group::key);
    const auto found =
        std::find_if(first, last, [&key](const Group& group) { return group.key.Matches(key); });
    return found == last ? nullptr : found;
}

ErrorCode CLoadTable::Insert(const SLoadKey& key, RefPtr<SLoadEntry> entry)
{
    if (!entry)
        return ErrorCode::OutOfMemory;
    Group* group = FindGroup(key);
    if (!group) {
        Group added{key, {}};
        ErrorCode status = added.entries.PushBack(std::move(entry));
        Merge(status, InsertAt(groups_, std::ranges::upper_bound(groups_, key, std::less<>(), &Group::key),
                               std::move(added)));
        return status;
    }
    RefPtr<SLoadEntry>* place = FindPlace(*group, entry->offset);
    if (place != group->entries.end() && (*place)->offset == entry->offset)
        return ErrorCode::Success;
    return InsertAt(group->entries, place, std::move(entry));
}

SLoadEntry* CLoadTable::FindEntry(const SLoadKey& key, uint32_t offset) const
{
    const Group* group = FindGroup(key);
    if (!group)
        return nullptr;
    const RefPtr<SLoadEntry>* place = FindPlace(*group, offset);
    return place != group->entries.end() && (*place)->offset == offset ? place->Get() : nullptr;
}

void CLoadTable::Remove(const SLoadKey& key, const SLoadEntry& entry)
{
    Group* group = FindGroup(key);
    if (!group)
        return;
    RefPtr<SLoadEntry>* place = FindPlace(*group, entry.offset);
    if (place == group->entries.end() || place->Get() != &entry)
        return;
    EraseAt(group->entries, place);
    if (group->entries.Empty())
        EraseAt(groups_, group);
}

} // namespace OXA
