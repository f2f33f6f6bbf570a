// Numbered blocks of a program, the ways between them, and which of them stand before others on all ways.
#pragma once

#include "support/arrays.h"

namespace OXA {

class CFlowBlocks
{
public:
    // Blocks are counted from 1; 0 is nowhere. Memory may have run out, see Status.
    uint32_t Add();
    void Lead(uint32_t from, uint32_t to);
    uint32_t Count() const { return blocks_.Size(); }
    ErrorCode Status() const { return status_; }

    // Links the blocks that the entry reaches in the tree of those that dominate them, and finds out where
    // each of them meets others. No two entries may reach the same block.
    void FindDominators(uint32_t entry);

    template <class Visit>
    void ForEachNext(uint32_t block, Visit visit) const
    {
        for (uint32_t way = blocks_[block].out; way != 0; way = ways_[way].nextOut)
            visit(ways_[way].to);
    }
    // The first blocks behind it that it doesn't dominate.
    template <class Visit>
    void ForEachMeeting(uint32_t block, Visit visit) const
    {
        for (uint32_t i = blocks_[block].meetings; i != 0; i = meetings_[i].next)
            visit(meetings_[i].block);
    }
    uint32_t FirstChild(uint32_t block) const { return blocks_[block].child; }
    uint32_t NextSibling(uint32_t block) const { return blocks_[block].sibling; }

private:
    struct Block
    {
        uint32_t into = 0, out = 0; // the last way
        uint32_t order = 0;         // among those that the entry reaches, from the last one on; 0 for others
        uint32_t dominator = 0, child = 0, sibling = 0;
        uint32_t meetings = 0;
        uint32_t passedBy = 0; // the last search for a dominator
    };
    struct Way
    {
        uint32_t from, to, nextInto, nextOut;
    };
    struct Meeting
    {
        uint32_t block, next;
    };
    struct Step
    {
        uint32_t block, way;
    };

    void Check(ErrorCode status) { Merge(status_, status); }
    void OrderFrom(uint32_t entry);
    bool FindDominator(uint32_t block);
    void FindMeetings(uint32_t block);

    ErrorCode status_ = ErrorCode::Success;
    Array<Block> blocks_;
    Array<Way> ways_;
    Array<Meeting> meetings_;
    Array<uint32_t> reached_; // the entry last
    Array<Step> open_;
    uint32_t search_ = 0;
};

} // namespace OXA
