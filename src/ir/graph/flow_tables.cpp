/*
 * Keeps the edges of a flow graph in two flat arrays: first_ tells where each block's run in
 * targets_ begins, and one closing entry ends the last run. Fill and Append leave that entry in
 * place. Reverse needs it in its input, which must be another table that has been filled.
 */
#include "ir/graph/flow_tables.h"

#include "ir/graph/basic_block.h"

namespace OXA {

ErrorCode CEdgeTable::Fill(std::span<CBasicBlock* const> code)
{
    const auto blocks = static_cast<uint32_t>(code.size());
    Clear();
    ErrorCode status = first_.Reserve(blocks + 1);
    Merge(status, targets_.Reserve(2 * blocks));
    for (const CBasicBlock* block : code) {
        Merge(status, first_.PushBack(targets_.Size()));
        for (const CBasicBlock* successor : block->successors)
            Merge(status, targets_.PushBack(successor->number));
    }
    Merge(status, first_.PushBack(targets_.Size()));
    return status;
}

ErrorCode CEdgeTable::Reverse(const CEdgeTable& edges)
{
    const uint32_t blocks = edges.first_.Size() - 1;
    first_.Clear();
    ErrorCode status = first_.Resize(blocks + 2);
    Merge(status, targets_.Resize(edges.targets_.Size()));
    if (!Ok(status))
        return status;
    // Each block's place is that of the next one until its edges fill it.
    for (const uint32_t target : edges.targets_)
        ++first_[target + 2];
    for (uint32_t i = 2; i < first_.Size(); ++i)
        first_[i] += first_[i - 1];
    // Here first_[t + 1] is where the run of t starts, and filling moves it to where t + 1 starts.
    // Edges 0 to 1, 0 to 2 and 1 to 2 take first_ from 0,0,0,1,3 to 0,0,1,3,3, and the last entry
    // is then dropped.
    for (uint32_t block = 0; block < blocks; ++block)
        for (const uint32_t target : edges.Of(block))
            targets_[first_[target + 1]++] = block;
    first_.PopBack();
    return status;
}

void CEdgeTable::Clear()
{
    first_.Clear();
    targets_.Clear();
}

ErrorCode CEdgeTable::Append(const CEdgeTable& edges)
{
    // The closing entry goes because the other table's first offset takes its place.
    if (!first_.Empty())
        first_.PopBack();
    const uint32_t blocks = first_.Size(), before = targets_.Size();
    ErrorCode status = first_.Reserve(blocks + edges.first_.Size());
    Merge(status, targets_.Reserve(before + edges.targets_.Size()));
    for (const uint32_t first : edges.first_)
        Merge(status, first_.PushBack(before + first));
    for (const uint32_t target : edges.targets_)
        Merge(status, targets_.PushBack(blocks + target));
    return status;
}

} // namespace OXA
