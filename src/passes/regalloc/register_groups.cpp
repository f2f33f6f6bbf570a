#include "passes/regalloc/register_groups.h"

#include <algorithm>

namespace OXA {

ErrorCode CRegisterGroupSet::Initialize()
{
    ErrorCode status = classes.Initialize(registerCount);
    Merge(status, groupOf_.Resize(registerCount));
    std::ranges::fill(groupOf_, kNoGroup);
    return status;
}

void CRegisterGroupSet::SetGroup(uint32_t first, uint32_t end, uint32_t group)
{
    for (uint32_t reg = first; reg < end; ++reg)
        groupOf_[reg] = group;
}

ErrorCode CRegisterGroupSet::AddNewRange(uint32_t first, uint32_t count, RegisterSpace space)
{
    if (count > registerCount || first > registerCount - count)
        return Refused();
    uint32_t surviving = kNoGroup;
    uint32_t start = first;
    uint32_t end = first + count;
    for (uint32_t reg = first; reg < first + count; ++reg) {
        const uint32_t group = GroupOf(reg);
        if (group == kNoGroup)
            continue;
        if (surviving == kNoGroup)
            surviving = group;
        start = std::min(start, groups_[group].first);
        end = std::max(end, groups_[group].End());
    }
    if (surviving == kNoGroup) {
        const ErrorCode status = groups_.PushBack({.first = first, .count = count, .space = space});
        if (Ok(status)) // otherwise there is no such group
            SetGroup(first, end, groups_.Size() - 1);
        return status;
    }

    SRegisterGroup& grown = groups_[surviving];
    grown.alignment = Flipped(grown.alignment, grown.first - start);
    for (uint32_t reg = start; reg < end; ++reg) {
        const uint32_t group = groupOf_[reg];
        if (group == kNoGroup || group == surviving)
            continue;
        SRegisterGroup& gone = groups_[group];
        if (grown.alignment == RegisterAlignment::Any)
            grown.alignment = Flipped(gone.alignment, gone.first - start);
        reg = gone.End() - 1;
        gone.count = 0;
    }
    grown.first = start;
    grown.count = end - start;
    SetGroup(start, end, surviving);
    return ErrorCode::Success;
}

void CRegisterGroupSet::JoinGroups(uint32_t from, uint32_t into, uint32_t offset)
{
    SRegisterGroup& gone = groups_[from];
    SRegisterGroup& target = groups_[into];
    if (gone.alignment != RegisterAlignment::Any)
        target.alignment = Flipped(gone.alignment, offset);
    for (uint32_t i = 0; i < gone.count; ++i)
        classes.Merge(gone.first + i, target.first + offset + i);
    target.joined += gone.joined;
    target.messages += gone.messages;
    SetGroup(gone.first, gone.End(), into);
    gone.count = 0;
}

} // namespace OXA
