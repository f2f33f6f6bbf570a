// An instruction that reads two registers of one bank takes a cycle more: values that are read
// together go to different banks.
#pragma once

#include "passes/regalloc/register_groups.h"

#include <optional>
#include <span>

namespace OXA {

class CBasicBlock;
class CIRInstruction;

// The registers that the instruction reads at the same time, if it reads three or more.
std::optional<SRegisterPair> FindPair(const CBasicBlock& block, const CIRInstruction& ir);

// The registers that the instructions of a function read in pairs, with their partners. Can be built again
// for the next function.
class CRegisterPairs
{
public:
    // The pairs get the registers that stand for their classes. Two registers below the base are no pair:
    // both lie in the thread's payload, where they can't change their banks.
    ErrorCode Build(std::span<SRegisterPair> read, const UnionFind& classes, uint32_t registerBase,
                    uint32_t registerCount);

    struct Entry
    {
        uint32_t reg = 0;
        uint32_t firstPartner = 0;
        uint32_t partners = 0; // each as often as the two are read together
    };
    // In the order in which registers get their banks: those with many partners first.
    std::span<const Entry> Entries() const { return {entries_.Data(), entries_.Size()}; }
    std::span<const uint32_t> PartnersOf(const Entry& entry) const
    {
        return {partners_.Data() + entry.firstPartner, entry.partners};
    }

private:
    Array<Entry> entries_;
    Array<uint32_t> partners_;
    Array<uint32_t> counts_; // by register; zero between functions
};

// Chooses the bank that each group would like to have. Groups below the base keep the bank where they lie.
ErrorCode BalanceGroupBanks(CRegisterGroupSet& groups, uint32_t registerBase);

} // namespace OXA
