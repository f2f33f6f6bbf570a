/*
 * Checks the table that files constant loads by what they read and at which offset, and the
 * requests that turn a message's resource into register numbers. The table tests insert entries
 * and look them up again, so the rules for keys, order and duplicates show in what is found. The
 * request test changes one message and one set of declarations step by step, and each step builds
 * on the state left by the one before.
 */
#include "ir/values/load_table.h"

#include "declarations.h"
#include "ir/emit/binding_requests.h"
#include "ir/message.h"
#include "shared/allocation_failure.h"
#include "shared/ir_home.h"

#include <gtest/gtest.h>
#include <random>

namespace OXA {
namespace {

// Returns null when the allocation fails, so callers in the failure test may pass a null entry on
// to Insert.
RefPtr<SLoadEntry> Entry(uint32_t offset)
{
    auto entry = MakeRef<SLoadEntry>();
    if (entry)
        entry->offset = offset;
    return entry;
}

TEST(LoadTable, KeepsEachOffsetOnceAndInOrder)
{
    const SLoadKey buffer1{.resourceWord0 = 1};
    const SLoadKey buffer2{.resourceWord0 = 2};
    CLoadTable table;
    // Offsets arrive out of order and 8 comes twice. The repeated insert still succeeds, but the
    // group keeps a single entry for it.
    for (const uint32_t offset : {8u, 0u, 4u, 8u})
        ASSERT_TRUE(Ok(table.Insert(buffer2, Entry(offset))));
    ASSERT_TRUE(Ok(table.Insert(buffer1, Entry(8))));

    ASSERT_EQ(table.end() - table.begin(), 2);
    // Groups are sorted by key, so buffer1 comes first although it was inserted last.
    EXPECT_EQ(table.begin()->key.resourceWord0, 1u);
    std::vector<uint32_t> offsets;
    for (const RefPtr<SLoadEntry>& entry : table.FindGroup(buffer2)->entries)
        offsets.push_back(entry->offset);
    EXPECT_EQ(offsets, std::vector<uint32_t>({0, 4, 8}));

    // Removal goes by the entry itself, not by its offset: buffer1 has an entry at 8 too, but not
    // this one, so nothing is removed.
    table.Remove(buffer1, *table.FindEntry(buffer2, 8));
    EXPECT_TRUE(table.FindEntry(buffer1, 8)) << "another entry with the same offset";
    table.Remove(buffer1, *table.FindEntry(buffer1, 8));
    // A group disappears together with its last entry.
    EXPECT_FALSE(table.FindGroup(buffer1));
}

TEST(LoadTable, TellsReadsApartByWhatTheyUse)
{
    const SLoadKey offset{.resourceWord0 = 1, .baseRegister = 5};
    const SLoadKey address{.resourceWord0 = 1, .isAddressed = true, .baseRegister = 5};
    struct Case
    {
        SLoadKey a, b;
        bool matches;
    };
    // The key is taken by value, so the change doesn't reach the original that the other rows use.
    auto with = [](SLoadKey key, auto change) {
        change(key);
        return key;
    };
    // A base register sets reads apart only when the key is addressed, where the byte offset
    // counts as well. The scaled and index registers make no difference in these keys.
    for (const Case& c : {
             Case{offset, with(offset, [](SLoadKey& k) { k.baseRegister = 6; }), true},
             Case{address, with(address, [](SLoadKey& k) { k.baseRegister = 6; }), false},
             Case{address, with(address, [](SLoadKey& k) { k.byteOffset = 6; }), false},
             Case{address, with(address, [](SLoadKey& k) { k.scaledRegister = 6; }), true},
             Case{address, with(address, [](SLoadKey& k) { k.indexRegister = 6; }), true},
             Case{address, offset, false},
         }) {
        CLoadTable table;
        ASSERT_TRUE(Ok(table.Insert(c.a, Entry(4))));
        EXPECT_EQ(table.FindEntry(c.b, 4) != nullptr, c.matches);
    }
}

TEST(LoadTable, FailsWithoutMemoryAndLosesNothing)
{
    TestTools::ForEachAllocationFailure([] {
        CLoadTable table;
        for (uint32_t i = 0; i < 40; ++i) {
            const SLoadKey key{.resourceWord0 = i % 3};
            // Only a reported success is checked. If Insert accepted a null entry or lost one
            // while growing, the lookup right after it would fail.
            if (Ok(table.Insert(key, Entry(i)))) {
                EXPECT_TRUE(table.FindEntry(key, i));
            }
        }
    });
}

// A memory message whose resource index, slot and dynamic flag can be set directly.
class Access : public CIRMessage
{
public:
    explicit Access(const SIRHome& home) : CIRMessage(home, IRKind::MemoryMessage, IROpcode::MemoryRead, 8) {}
    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    uint32_t GetResourceIndex() const override { return index; }
    uint32_t GetResourceSlot() const override { return slot; }
    bool HasDynamicDescriptor() const override { return isDynamic; }
    uint32_t index = 3;
    uint32_t slot = 12;
    bool isDynamic = false;
};

TEST(BindingRequest, NamesARegisterOfTheDeclaredRange)
{
    TestTools::IRHome home;
    const auto access = MakePooled<Access>(home.pool, home);
    SRegisterBinding wanted, last;
    SDeclaredBindings declared{.driverConstants = 3};
    // Index 3 equals the declared driver constants, so the request is marked as theirs and its
    // number is the index 3, not the slot 12.
    ASSERT_TRUE(Ok(BuildBindingRequest(*access, ILRegister::ConstantBuffer, declared, wanted)));
    EXPECT_EQ(wanted.number, 3u);
    EXPECT_EQ(wanted.use, SRegisterBinding::Use::DriverConstants);
    access->isDynamic = true;
    ASSERT_TRUE(Ok(BuildBindingRangeRequests(*access, ILRegister::UAV, declared, wanted, last)));
    // Without declared ranges, a dynamic descriptor may reach any register, so the request spans
    // the full range of 32-bit numbers.
    EXPECT_EQ(wanted.number, 0u);
    EXPECT_EQ(last.number, 0xFFFFFFFFu);

    declared.bindsRanges = true;
    // Ranges are asked for but none are given yet, so the request has to fail.
    EXPECT_EQ(BuildBindingRequest(*access, ILRegister::UAV, declared, wanted), ErrorCode::Failure);
    CShaderResourceDecl* ranges = nullptr;
    ASSERT_TRUE(Ok(CShaderResourceDecl::Create(128, ranges)));
    declared.ranges = ranges;
    ranges->Declare(3);
    // The message's index 3 selects this range. Its slot 12 lies within 10 to 20 and becomes the
    // number, while a range request returns both bounds.
    ranges->SetBounds(3, 10, 20);
    ranges->SetSpace(3, 2);
    ASSERT_TRUE(Ok(BuildBindingRequest(*access, ILRegister::UAV, declared, wanted)));
    EXPECT_EQ(wanted.number, 12u);
    EXPECT_EQ(wanted.space, 2u);
    ASSERT_TRUE(Ok(BuildBindingRangeRequests(*access, ILRegister::UAV, declared, wanted, last)));
    EXPECT_EQ(wanted.number, 10u);
    EXPECT_EQ(last.number, 20u);
    // The upper bound 20 still belongs to the range, so 21 is the first slot that is refused.
    access->slot = 21;
    EXPECT_EQ(BuildBindingRequest(*access, ILRegister::UAV, declared, wanted), ErrorCode::Failure);
    // Create hands out a raw pointer, and declared only borrows it, so it is released here after
    // the last request.
    CShaderResourceDecl::Delete(ranges);
}

} // namespace
} // namespace OXA
