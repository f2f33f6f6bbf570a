// Gives every group of registers a place in the register file, and chooses the ones that must leave it.
#pragma once

#include "passes/regalloc/coloring/interference_graph.h"

namespace OXA {

class CConstantDefinitions;
class CSpillCosts;
class CTranslationContext;

class CGroupColoring
{
public:
    CGroupColoring(const CTranslationContext& context, CInterferenceGraph& graph, const CSpillCosts& costs,
                   const CConstantDefinitions* constants, const SPlacingRules& rules)
        : context_(context), graph_(graph), costs_(costs), constants_(constants), rules_(rules)
    {
    }

    // Urgent groups choose their places first, the last one of them before the others.
    ErrorCode Run(const CSparseSet& urgent);

    // By register; the place of a spilled one means nothing.
    Array<uint32_t> places;
    uint32_t registersUsed = 0;
    CDynamicBitSet spilled;
    bool spillsOrdinary = false;
    bool spillsExtra = false;
    bool HasSpills() const { return spillsOrdinary || spillsExtra; }
    // Whether all that was spilled may leave its registers.
    bool MayGoOn() const;
    // Whether any spilled value would take fewer registers in memory.
    bool GainsFromSpills() const;
    ErrorCode AddSpilledGroups(CSparseSet& groups) const;

private:
    // Groups of one demand form a list.
    struct Link
    {
        uint32_t previous = CRegisterGroupSet::kNoGroup;
        uint32_t next = CRegisterGroupSet::kNoGroup;
        uint32_t demand = 0;
    };

    uint32_t LimitOf(const SRegisterGroup& group) const
    {
        return group.space == RegisterSpace::Ordinary ? rules_.registers : rules_.extraRegisters;
    }
    // Places that the group and its neighbours need in the worst case.
    static uint32_t Demand(const SRegisterGroup& group)
    {
        return group.count + group.degree + (group.alignment != RegisterAlignment::Any);
    }
    bool IsCertain(uint32_t group) const
    {
        return Demand(graph_.Group(group)) <= LimitOf(graph_.Group(group));
    }

    ErrorCode PlaceFixedGroups();
    ErrorCode SpillOverlappedInputs();
    void CountPlaces();
    ErrorCode SortGroups();
    ErrorCode OrderGroups();
    ErrorCode Prefer(const CSparseSet& urgent);
    void AddToList(uint32_t group);
    void RemoveFromList(uint32_t group);
    uint32_t FindLeastDemand();
    ErrorCode PlaceGroups(RegisterSpace space);

    const CTranslationContext& context_;
    CInterferenceGraph& graph_;
    const CSpillCosts& costs_;
    const CConstantDefinitions* const constants_;
    const SPlacingRules& rules_;

    uint32_t unplaced_ = 0;
    CSparseSet fixed_;
    CSparseSet uncertain_;           // groups that may find no place, for they have too many neighbours
    Array<Link> links_;              // by group, for the uncertain ones
    Array<uint32_t> firstUncertain_; // by demand
    uint32_t leastDemand_ = 0;       // no uncertain group has less
    Array<uint32_t> certain_;        // groups that find a place whatever their neighbours get
    Array<uint32_t> order_;          // the last group gets its place first
};

} // namespace OXA
