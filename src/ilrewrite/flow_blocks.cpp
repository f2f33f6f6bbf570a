#include "ilrewrite/flow_blocks.h"

namespace OXA {

uint32_t CFlowBlocks::Add()
{
    if (blocks_.Empty()) {
        Check(blocks_.PushBack({}));
        Check(ways_.PushBack({}));
        Check(meetings_.PushBack({}));
    }
    Check(blocks_.PushBack({}));
    return Ok(status_) ? blocks_.Size() - 1 : 0;
}

void CFlowBlocks::Lead(uint32_t from, uint32_t to)
{
    if (from == 0 || to == 0 || !Ok(status_))
        return;
    Check(ways_.PushBack({from, to, blocks_[to].into, blocks_[from].out}));
    if (Ok(status_))
        blocks_[to].into = blocks_[from].out = ways_.Size() - 1;
}

void CFlowBlocks::FindDominators(uint32_t entry)
{
    if (!Ok(status_) || entry == 0)
        return;
    OrderFrom(entry);
    if (!Ok(status_))
        return;
    blocks_[entry].dominator = entry;
    for (bool isChanged = true; isChanged;) {
        isChanged = false;
        for (uint32_t i = reached_.Size() - 1; i-- > 0;)
            isChanged |= FindDominator(reached_[i]);
    }
    for (const uint32_t block : reached_) {
        FindMeetings(block);
        if (block == entry)
            continue;
        Block& parent = blocks_[blocks_[block].dominator];
        blocks_[block].sibling = parent.child;
        parent.child = block;
    }
}

// Each block stands behind all that it leads to, but for the ways back in loops.
void CFlowBlocks::OrderFrom(uint32_t entry)
{
    constexpr uint32_t kOpen = 0xFFFFFFFF;
    reached_.Clear();
    Check(open_.PushBack({entry, blocks_[entry].out}));
    blocks_[entry].order = kOpen;
    while (Ok(status_) && !open_.Empty()) {
        Step& top = open_.Back();
        if (top.way == 0) {
            Check(reached_.PushBack(top.block));
            blocks_[top.block].order = reached_.Size();
            open_.PopBack();
            continue;
        }
        const Way& way = ways_[top.way];
        top.way = way.nextOut;
        if (blocks_[way.to].order == 0) {
            blocks_[way.to].order = kOpen;
            Check(open_.PushBack({way.to, blocks_[way.to].out}));
        }
    }
}

// True when it isn't the one that was known. Each way goes up to where another one has passed, which leads to
// the block that is found: many ways into one block may share most of theirs.
bool CFlowBlocks::FindDominator(uint32_t block)
{
    uint32_t found = 0;
    ++search_;
    for (uint32_t way = blocks_[block].into; way != 0; way = ways_[way].nextInto) {
        uint32_t other = ways_[way].from;
        if (blocks_[other].dominator == 0)
            continue;
        found = found == 0 ? other : found;
        while (found != other && blocks_[other].passedBy != search_) {
            uint32_t& later = blocks_[found].order < blocks_[other].order ? found : other;
            blocks_[later].passedBy = search_;
            later = blocks_[later].dominator;
        }
    }
    const bool isNew = blocks_[block].dominator != found;
    blocks_[block].dominator = found;
    return isNew;
}

void CFlowBlocks::FindMeetings(uint32_t block)
{
    for (uint32_t way = blocks_[block].into; way != 0; way = ways_[way].nextInto)
        for (uint32_t other = ways_[way].from;
             blocks_[other].order != 0 && (other != blocks_[block].dominator);
             other = blocks_[other].dominator) {
            Block& before = blocks_[other];
            if (before.meetings != 0 && meetings_[before.meetings].block == block)
                break; // those above it know, too
            Check(meetings_.PushBack({block, before.meetings}));
            if (!Ok(status_))
                return;
            before.meetings = meetings_.Size() - 1;
        }
}

} // namespace OXA
