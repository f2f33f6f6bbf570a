#include "passes/regalloc/scan/copy_room.h"

#include "ir/graph/flow_graph.h"

#include <algorithm>

namespace OXA {

bool CCopyRoom::Take(const CBasicBlock& from, const CBasicBlock& to, uint32_t span, uint32_t ways)
{
    // The thread's header and messages need places that the measure doesn't tell of.
    constexpr uint32_t kOthers = 2;
    if (from_ != &from || to_ != &to)
        GoTo(from, to);
    const uint32_t others = kOthers * span;
    const bool hadRoom = std::max(needed_, merged_) + others <= registers_;
    const bool hasRoom = needed_ + taken_ + span + others <= registers_;
    if (hadRoom && !hasRoom && ways <= copiesLeft_) {
        copiesLeft_ -= ways;
        return false;
    }
    taken_ += span;
    return true;
}

void CCopyRoom::GoTo(const CBasicBlock& from, const CBasicBlock& to)
{
    if (taken_ != 0)
        for (const CBasicBlock* block = from_->next; block && block != to_; block = block->next)
            if (const uint32_t known = pressures_.Get(block->number); known != 0)
                Merge(measure_.status, pressures_.SetAt(block->number, known + taken_));
    if (from_ && from_->graph != from.graph)
        pressures_.Clear();
    if (to_ != &to) {
        measure_.Measure(to);
        merged_ = measure_.atStart;
    }
    from_ = &from;
    to_ = &to;
    taken_ = 0;
    needed_ = 0;
    // Where something goes through memory anyway, it doesn't matter how much.
    for (const CBasicBlock* block = from.next;
         block && block != &to && std::max(needed_, merged_) < registers_; block = block->next) {
        if (pressures_.Get(block->number) == 0)
            Merge(measure_.status, pressures_.SetAt(block->number, measure_.Measure(*block)));
        needed_ = std::max(needed_, pressures_.Get(block->number));
    }
}

} // namespace OXA
