#include "passes/regalloc/bank_balancing.h"

#include "ir/program/ir_program.h"
#include "passes/regalloc/register_places.h"
#include "support/opcode_table.h"

#include <algorithm>
#include <array>

namespace OXA {
namespace {

// Which two of its three or four registers an instruction reads at the same time.
struct PairRow
{
    IROpcode opcode;
    uint8_t first; // source; the second one follows it
};

constexpr PairRow kPairs[] = {
    {IROpcode::Vec4MultiplyAdd, 0},
    {IROpcode::Vec4Interpolate, 1},
    {IROpcode::Vec4MultiplyAddF64, 0},
    {IROpcode::Vec4BitExtractU32, 1},
    {IROpcode::Vec4BitExtractS32, 1},
    {IROpcode::Vec4BitInsert, 2},
    {IROpcode::Vec4BitMerge, 1},
    {IROpcode::ScalarMultiplyAdd, 0},
    {IROpcode::ScalarInterpolate, 1},
    {IROpcode::ScalarMultiplyAddF64, 0},
    {IROpcode::ScalarBitExtractU32, 1},
    {IROpcode::ScalarBitExtractS32, 1},
    {IROpcode::ScalarBitInsert, 2},
    {IROpcode::ScalarBitMerge, 1},
    {IROpcode::ScalarSelectByZeroCompare, 1},
    {IROpcode::ScalarMacroMultiplyAdd, 0},
};
static_assert(IsSortedByOpcode(kPairs));

using BankCosts = std::array<uint32_t, kBanks>;

// How badly two banks go together. A register without a bank counts as the last one.
constexpr uint32_t Conflict(uint32_t a, uint32_t b)
{
    return ((a ^ b) % 2 == 0) + ((a < 2) == (b < 2)) + (a == b ? 3 : 0);
}
// By the bank of a register: what each bank costs a group that is read with it, at each of the group's
// registers. Where the register has no bank, the registers of the group take the last two rows in turns.
constexpr auto kConflicts = [] {
    std::array<BankCosts, kBanks + 2> costs{};
    for (uint32_t bank = 0; bank < costs.size(); ++bank)
        for (uint32_t other = 0; other < kBanks; ++other)
            costs[bank][other] =
                bank < kBanks ? Conflict(other, bank) : Conflict(other ^ (bank - kBanks), kNoBank);
    return costs;
}();

// The bank of the register at a distance from one with the given bank: groups alternate between two banks.
uint8_t BankAt(uint8_t bank, uint32_t distance)
{
    return bank == kNoBank ? bank : static_cast<uint8_t>(bank ^ (distance & 1));
}

// Counts how often each bank was chosen, so that ties go to the one in less use.
class BankChooser
{
public:
    uint8_t Choose(const BankCosts& costs) const
    {
        uint8_t best = 0;
        for (uint8_t bank = 1; bank < kBanks; ++bank)
            if (costs[bank] < costs[best] || (costs[bank] == costs[best] && used_[bank] < used_[best]))
                best = bank;
        return best;
    }
    void Use(uint8_t bank) { ++used_[bank]; }

private:
    uint32_t used_[kBanks] = {};
};

void ChooseBank(const CRegisterGroupSet& groups, const CRegisterPairs::Entry& entry,
                std::span<const uint32_t> partners, BankChooser& chooser)
{
    const uint32_t index = groups.GroupOf(entry.reg);
    if (index == CRegisterGroupSet::kNoGroup || groups.Group(index).bank != kNoBank)
        return;
    SRegisterGroup& group = groups.Group(index);
    BankCosts costs{};
    for (const uint32_t partner : partners) {
        const uint32_t other = groups.GroupOf(partner);
        if (other == CRegisterGroupSet::kNoGroup)
            continue;
        const uint8_t bank = BankAt(groups.Group(other).bank, partner - groups.Group(other).first);
        for (uint32_t i = 0; i < group.count; ++i) {
            const BankCosts& conflicts = kConflicts[bank != kNoBank ? bank : kBanks + i % 2];
            for (uint32_t candidate = 0; candidate < kBanks; ++candidate)
                costs[candidate] += conflicts[candidate];
        }
    }
    group.bank = chooser.Choose(costs);
    for (uint32_t i = 0; i < group.count; ++i)
        chooser.Use(BankAt(group.bank, i));
}

} // namespace

std::optional<SRegisterPair> FindPair(const CBasicBlock& block, const CIRInstruction& ir)
{
    const PairRow* const row = FindRow<kPairs>(ir.opcode);
    if (!row || row->first + 1u >= ir.SourceCount())
        return std::nullopt;
    const SIRSource &a = ir.Source(row->first), &b = ir.Source(row->first + 1);
    return a.IsRegister() && b.IsRegister() ? std::optional(SRegisterPair{a.reg, b.reg, block.graph})
                                            : std::nullopt;
}

ErrorCode CRegisterPairs::Build(std::span<SRegisterPair> read, const UnionFind& classes,
                                uint32_t registerBase, uint32_t registerCount)
{
    constexpr uint32_t kMany = 4;
    entries_.Clear();
    partners_.Clear();
    Array<uint32_t> registers; // in pairs; visiting all would take long for thousands of functions
    ErrorCode status = counts_.Resize(registerCount);
    if (!Ok(status))
        return status;
    for (SRegisterPair& pair : read) {
        const uint32_t a = classes.Find(pair.a), b = classes.Find(pair.b), last = std::max(a, b);
        const bool isPair = a != b && last >= registerBase && last < registerCount;
        pair.a = a;
        pair.b = isPair ? b : a;
        for (const uint32_t reg : {a, b})
            if (isPair && counts_[reg]++ == 0)
                Merge(status, registers.PushBack(reg));
    }
    std::ranges::sort(registers);

    // From here on a count says where the register's next partner goes.
    uint32_t total = 0;
    for (const bool wantsMany : {true, false}) {
        for (const uint32_t reg : registers) {
            const uint32_t count = counts_[reg];
            if ((count >= kMany) != wantsMany)
                continue;
            Merge(status, entries_.PushBack({reg, total, count}));
            total += count;
        }
    }
    for (const Entry& entry : entries_)
        counts_[entry.reg] = entry.firstPartner;
    Merge(status, partners_.Resize(total));
    if (!Ok(status))
        return status;
    for (const SRegisterPair& pair : read) {
        if (pair.a == pair.b)
            continue;
        partners_[counts_[pair.a]++] = pair.b;
        partners_[counts_[pair.b]++] = pair.a;
    }
    for (const uint32_t reg : registers)
        counts_[reg] = 0;
    return status;
}

ErrorCode BalanceGroupBanks(CRegisterGroupSet& groups, uint32_t registerBase)
{
    for (uint32_t i = 0; i < groups.GroupCount(); ++i) {
        SRegisterGroup& group = groups.Group(i);
        const bool isFixed = group.first < registerBase;
        group.bank = isFixed ? static_cast<uint8_t>(BankOf(group.first)) : kNoBank;
    }
    // Function by function, from the last one on.
    CRegisterPairs pairs;
    for (std::span<SRegisterPair> left = {groups.pairs.Data(), groups.pairs.Size()}; !left.empty();) {
        size_t first = left.size() - 1;
        while (first > 0 && left[first - 1].graph == left.back().graph)
            --first;
        const ErrorCode status =
            pairs.Build(left.subspan(first), groups.classes, registerBase, groups.registerCount);
        if (!Ok(status))
            return status;
        BankChooser chooser;
        for (const CRegisterPairs::Entry& entry : pairs.Entries())
            ChooseBank(groups, entry, pairs.PartnersOf(entry), chooser);
        left = left.first(first);
    }
    return ErrorCode::Success;
}

} // namespace OXA
