/*
 * Sorts the register accesses of one instruction into four lists, by regular or extra operand and
 * by write or read, and resolves an access to its register or to the root of that register's
 * class.
 */
#include "ir/values/access_collector.h"

#include "ir/instruction.h"
#include "support/union_find.h"

namespace OXA {

void CChannelAccessCollector::Add(const SChannelAccess& access)
{
    // Extra operands are numbered behind the regular ones: with two sources, operand 2 is extra.
    const uint32_t regular =
        access.isDestination ? instruction_.DestinationCount() : instruction_.SourceCount();
    Accesses& accesses = access.operand < regular ? regular_ : extra_;
    // Stays false after one failure, as Clear leaves it alone.
    complete_ &= Ok((access.isWrite ? accesses.writes : accesses.reads).PushBack(access));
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
