// Reads of buffers that may become one: those that agree in all but their offset, in order of it.
#pragma once

#include "ir/operand.h"
#include "support/arrays.h"
#include "support/ref_ptr.h"

#include <algorithm>

namespace OXA {

class CIRInstruction;

// What a read has in common with those that it may be merged with.
struct SLoadKey
{
    uint32_t resourceWord0 = 0;
    uint32_t resourceWord1 = 0;
    bool isAddressed = false;           // reads at a register address, not at an immediate offset
    uint32_t baseRegister = 0;          // that the address comes from
    uint32_t scaledRegister = 0;        // that holds the address; not compared
    uint8_t swizzle = kIdentitySwizzle; // of the address
    bool hasIndex = false;              // the resource itself is named by a register
    uint32_t indexRegister = 0;
    uint32_t indexField = 0;
    uint32_t byteOffset = 0;              // folded out of the address
    CIRInstruction* mergedLoad = nullptr; // the read that took the place of the group; not compared

    bool Matches(const SLoadKey& other) const;
    // Groups stand in this order. Keys that match are equal in it, but not the other way round.
    bool operator<(const SLoadKey& other) const;
};

// One offset that is read.
struct SLoadEntry : RefCounted
{
    static constexpr uint32_t kNoRegister = 65535;

    uint32_t offset = 0;
    uint32_t blockNumber = 0;
    bool isCovered = false;     // part of a run
    uint32_t reg = kNoRegister; // that holds the value once it was read
    uint32_t runLength = 0;     // of a run's first entry
    uint32_t leaderOffset = 0;  // of that first entry
};

class CLoadTable
{
public:
    struct Group
    {
        SLoadKey key;
        Array<RefPtr<SLoadEntry>> entries; // by offset
    };

    // An entry whose offset the group holds already is dropped.
    ErrorCode Insert(const SLoadKey& key, RefPtr<SLoadEntry> entry);
    SLoadEntry* FindEntry(const SLoadKey& key, uint32_t offset) const;
    // Takes out this very entry, and its group when that is left empty.
    void Remove(const SLoadKey& key, const SLoadEntry& entry);

    Group* FindGroup(const SLoadKey& key) const;
    Group* begin() const { return groups_.begin(); }
    Group* end() const { return groups_.end(); }
    bool IsEmpty() const { return groups_.Empty(); }
    void Clear() { groups_.Clear(); }

private:
    Array<Group> groups_;
};

} // namespace OXA
