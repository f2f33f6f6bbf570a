#include "ir/values/access_collector.h"

#include "ir/instruction.h"
#include "support/union_find.h"

namespace OXA {

void CChannelAccessCollector::Add(const SChannelAccess& access, uint32_t count)
{
    const uint32_t regular =
        access.isDestination ? instruction_.DestinationCount() : instruction_.SourceCount();
    Accesses& accesses = access.operand < regular ? regular_ : extra_;
    Array<SChannelAccess>& list = access.isWrite ? accesses.writes : accesses.reads;
    SChannelAccess entry = access;
    for (uint32_t i = 0; i < count; ++i, ++entry.channel)
        complete_ &= Ok(list.PushBack(entry));
}

void CChannelAccessCollector::AddDestinationWrite(uint32_t operand)
{
    AddDestinationWrite(operand, 0, instruction_.Destination(operand).span);
}

void CChannelAccessCollector::AddDestinationRead(uint32_t operand)
{
    AddDestinationRead(operand, 0, instruction_.Destination(operand).span);
}

void CChannelAccessCollector::AddSourceRead(uint32_t operand)
{
    AddSourceRead(operand, 0, instruction_.Source(operand).span);
}

void CChannelAccessCollector::AddDestinationWrite(uint32_t operand, uint32_t first, uint32_t count)
{
    Add({.operand = operand, .channel = first, .isDestination = true, .isWrite = true}, count);
}

void CChannelAccessCollector::AddDestinationRead(uint32_t operand, uint32_t first, uint32_t count)
{
    Add({.operand = operand, .channel = first, .isDestination = true}, count);
}

void CChannelAccessCollector::AddSourceRead(uint32_t operand, uint32_t first, uint32_t count)
{
    Add({.operand = operand, .channel = first}, count);
}

void CChannelAccessCollector::Clear()
{
    for (Accesses* accesses : {&regular_, &extra_}) {
        accesses->writes.Clear();
        accesses->reads.Clear();
    }
}

uint32_t CChannelAccessCollector::GetChannelIndex(const SChannelAccess& access) const
{
    const uint32_t reg = access.isDestination ? instruction_.Destination(access.operand).reg
                                              : instruction_.Source(access.operand).reg;
    return reg + access.channel;
}

uint32_t CChannelAccessCollector::FindChannelRoot(const SChannelAccess& access,
                                                  const UnionFind& classes) const
{
    return classes.Find(GetChannelIndex(access));
}

} // namespace OXA
