#include "passes/regalloc/interval_groups.h"

#include <algorithm>

namespace OXA {

ErrorCode CIntervalGroups::Initialize()
{
    ErrorCode status = CRegisterGroupSet::Initialize();
    Merge(status, values_.Resize(registerCount));
    return status;
}

void CIntervalGroups::Use(uint32_t reg, int32_t position)
{
    Interval& interval = IntervalOf(reg);
    interval = {std::min(interval.first, position), std::max(interval.last, position)};
}

void CIntervalGroups::Write(uint32_t reg, int32_t position)
{
    Value& value = values_[classes.Find(reg)];
    value.lastWrite = position;
    value.original = kNone;
    Use(reg, position);
}

void CIntervalGroups::TakeOver(uint32_t old, uint32_t reg, bool isCopy)
{
    Value& value = values_[classes.Find(reg)];
    const int32_t position = value.lastWrite;
    if (value.alive.first != position)
        return;
    if (isCopy)
        value.original = old;
    uint32_t& heir = values_[classes.Find(old)].heir;
    if (heir == kNone || values_[classes.Find(heir)].lastWrite != position) // one at a time
        heir = reg;
}

bool CIntervalGroups::IsHeir(uint32_t old, uint32_t reg) const
{
    const Value &x = values_[old], &y = values_[reg];
    return x.heir != kNone && classes.Same(x.heir, reg) && x.alive.last == y.alive.first;
}

bool CIntervalGroups::IsCopy(uint32_t old, uint32_t reg) const
{
    const Value &x = values_[old], &y = values_[reg];
    return y.original != kNone && classes.Same(y.original, old) && x.lastWrite < y.alive.first &&
           x.lastCopy != y.alive.first;
}

bool CIntervalGroups::Interferes(uint32_t a, uint32_t b) const
{
    const uint32_t one = classes.Find(a), other = classes.Find(b);
    if (one == other)
        return true;
    const Interval &x = IntervalOf(one), &y = IntervalOf(other);
    return x.first <= y.last && y.first <= x.last && !IsHeir(one, other) && !IsHeir(other, one) &&
           !IsCopy(one, other) && !IsCopy(other, one);
}

void CIntervalGroups::JoinGroups(uint32_t from, uint32_t into, uint32_t offset)
{
    const SRegisterGroup gone = Group(from);
    const uint32_t target = Group(into).first + offset;
    for (uint32_t i = 0; i < gone.count; ++i) {
        const uint32_t a = gone.first + i, b = target + i;
        const Value x = values_[a], y = values_[b];
        const bool isCopied = IsCopy(a, b), isCopy = IsCopy(b, a);
        Value& whole = values_[b];
        whole.alive = {std::min(x.alive.first, y.alive.first), std::max(x.alive.last, y.alive.last)};
        whole.heir = x.alive.last > y.alive.last ? x.heir : y.heir;
        // A copy writes nothing new.
        whole.lastWrite = isCopied ? x.lastWrite : isCopy ? y.lastWrite : std::max(x.lastWrite, y.lastWrite);
        whole.lastCopy = isCopied ? y.alive.first : isCopy ? x.alive.first : std::max(x.lastCopy, y.lastCopy);
        whole.original = isCopied ? x.original : isCopy ? y.original : kNone;
    }
    CRegisterGroupSet::JoinGroups(from, into, offset);
}

} // namespace OXA
