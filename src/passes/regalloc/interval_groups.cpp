#include "passes/regalloc/interval_groups.h"

#include <algorithm>

namespace OXA {

ErrorCode CIntervalGroups::Initialize()
{
    ErrorCode status = CRegisterGroupSet::Initialize();
    Merge(status, intervals_.Resize(registerCount));
    return status;
}

bool CIntervalGroups::Interferes(uint32_t a, uint32_t b) const
{
    const Interval x = intervals_.Get(classes.Find(a)), y = intervals_.Get(classes.Find(b));
    return a == b || (x.first <= y.last && y.first <= x.last);
}

void CIntervalGroups::JoinGroups(uint32_t from, uint32_t into, uint32_t offset)
{
    const SRegisterGroup gone = Group(from);
    const uint32_t target = Group(into).first + offset;
    CRegisterGroupSet::JoinGroups(from, into, offset);
    for (uint32_t i = 0; i < gone.count; ++i) {
        const Interval joined = intervals_[gone.first + i];
        Interval& whole = intervals_[target + i];
        whole = {std::min(whole.first, joined.first), std::max(whole.last, joined.last)};
    }
}

} // namespace OXA
