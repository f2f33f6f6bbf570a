// Writes neighbouring dwords of memory by one message, which takes the place of the last of them.
#pragma once

#include "passes/memory/dword_access.h"

namespace OXA {

// Stays within a block: what is written behind a branch is written for more lanes. Nothing that may touch the
// same memory stands between the writes of a group.
class CCombineStoresPass : public CPass
{
public:
    using CPass::CPass;

private:
    static constexpr uint32_t kMostDwords = 4; // of a message
    static constexpr uint32_t kMostGroups = 8; // that are open at a time

    struct Store
    {
        CIRInstruction* ir;
        SReadRange range;
    };
    struct Group
    {
        SReadKey key;
        SReadRange range; // of all stores
        Array<Store> stores;
    };

    SValidAnalyses Keeps() const override
    {
        return {.dominators = true, .regions = true, .accessVersions = true};
    }
    void VisitBlock(CBasicBlock& block) override;
    void Add(const Store& store, const SReadKey& key);
    // Closes the groups that the instruction may touch, but for the one to be kept. Returns its new index.
    uint32_t CloseGroupsOn(const CIRInstruction& ir, const SReadKey* key, const SReadRange& range,
                           uint32_t kept);
    void Close(uint32_t index);
    void Combine(std::span<const Store> stores, std::span<const SIRSource> values);

    Array<Group> groups_; // the oldest first
    KnownBases bases_;
};

} // namespace OXA
