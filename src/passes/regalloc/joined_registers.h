// Registers that another one stands for, see register_groups.h. The lifetimes of blocks still name them.
#pragma once

#include "support/union_find.h"
#include "support/word_set.h"

namespace OXA {

class CJoinedRegisters
{
public:
    // The classes have to stay as they are.
    ErrorCode Initialize(const UnionFind& classes)
    {
        classes_ = &classes;
        for (uint32_t reg = 0; reg < classes.Size(); ++reg)
            if (classes.Find(reg) != reg)
                joined_.SetBit(reg);
        return joined_.Status();
    }

    bool Empty() const { return joined_.MostWords() == 0; }
    // The register that stands for the class of this one.
    uint32_t ClassOf(uint32_t reg) const { return Empty() ? reg : classes_->Find(reg); }

    // Makes live hold what is alive, by the register that stands for each class.
    void FillWith(const WordSet& alive, WorkingSet& live) const
    {
        live.ClearAll();
        live.UnionWith(alive);
        joined_.ForEachCommon(alive, [&](uint32_t reg) {
            live.ClearBit(reg);
            live.SetBit(classes_->Find(reg));
        });
    }

private:
    const UnionFind* classes_ = nullptr;
    WorkingSet joined_;
};

} // namespace OXA
