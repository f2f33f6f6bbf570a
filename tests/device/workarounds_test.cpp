/*
 * Checks the table of workaround flags that SetProductWorkarounds fills for a product and
 * revision. The helper Table builds a platform from a few numbers and returns the filled table,
 * which the tests compare as a whole, by single bits or by named flags. One product is pinned to
 * exact words; for others the tests check which bits hold everywhere, which revisions give equal
 * tables, and which flags depend on the feature bits or the platform value. The tests share no
 * state, since Table starts from an empty platform and a new table.
 */
#include "device/workarounds.h"

#include "shared/platform.h"

#include <gmock/gmock.h>

#include <initializer_list>
#include <vector>

namespace OXA {
namespace {

// A refusal by SetProductWorkarounds fails the test through EXPECT_TRUE but doesn't stop it, so
// the comparison that follows still runs on whatever the table holds. The core follows from the
// order of the products: up to Product15 it is FamA, behind it FamC.
WorkaroundTable Table(ProductFamily product, uint16_t revision, uint32_t features = 0,
                      uint32_t platformValue = 0)
{
    PLATFORM_STR platform = {};
    platform.product = product;
    platform.renderCore =
        product <= ProductFamily::Product15 ? RenderCoreFamily::FamA : RenderCoreFamily::FamC;
    platform.revision = revision;
    platform.platformValue = platformValue;
    WorkaroundTable table;
    EXPECT_TRUE(SetProductWorkarounds(platform, features, table));
    return table;
}

// The only product of which every flag is known.
TEST(Workarounds, Product19HasItsWholeTable)
{
    struct Word
    {
        uint32_t word, bits;
    };
    // Words that the list leaves out, such as 2 and 3, keep what a new WorkaroundTable holds, so
    // an unexpected flag in one of them breaks the equality too.
    WorkaroundTable expected;
    for (const Word& w : std::initializer_list<Word>{
             {1, 0x00004000},  {4, 0x00000040},  {5, 0x00000010},  {8, 0x10000000},  {9, 0x03a50024},
             {10, 0x03a00800}, {11, 0x48400900}, {12, 0x00000051}, {13, 0x40084010}, {14, 0x009c0f08},
             {15, 0x01a00200}, {16, 0x40000000}, {17, 0x04000800}, {22, 0x10000010}, {24, 0x00000800},
             {25, 0x00030000}, {26, 0x01880000}, {27, 0x00442804}, {28, 0x0000004a}, {29, 0x30000000},
             {30, 0x05180088}, {32, 0x007c0080}, {33, 0x04c00000}, {35, 0x00040080}, {36, 0x80137240},
             {37, 0x01400800}, {38, 0x00100028}, {39, 0xc1210043}, {40, 0xe390060c}, {41, 0x00007ec7},
             {42, 0x00001000},
         })
        expected.SetWordBits(w.word, w.bits);

    EXPECT_EQ(Table(ProductFamily::Product19, 2), expected);
    EXPECT_EQ(Table(ProductFamily::Product19, 31), expected);
    // The expected table grows from here on, so the order of the checks matters: revision 1 has
    // one bit more than revision 2, and revision 0 has that bit and a second one. Revision 20 gets
    // the same table as 0.
    expected.SetBit(WorkaroundBit(14, 2), true);
    EXPECT_EQ(Table(ProductFamily::Product19, 1), expected);
    expected.SetBit(WorkaroundBit(39, 25), true);
    EXPECT_EQ(Table(ProductFamily::Product19, 0), expected);
    EXPECT_EQ(Table(ProductFamily::Product19, 20), expected);
}

// What no product does without; anything else must be missing somewhere.
TEST(Workarounds, FewHoldForEveryRevisionOfEveryProduct)
{
    std::vector<uint32_t> common;
    for (uint32_t bit = 0; bit < 32 * kWorkaroundWords; ++bit) {
        // Once a table lacks the bit, the condition of the inner loop is false for the remaining
        // products too, so none of them can set isCommon back to true.
        bool isCommon = true;
        for (ProductFamily product : TestTools::kProducts)
            for (uint16_t revision = 0; revision < 32 && isCommon; ++revision)
                isCommon = Table(product, revision).TestBit(bit);
        if (isCommon)
            common.push_back(bit);
    }
    EXPECT_THAT(common,
                testing::ElementsAre(WorkaroundBit(11, 8), WorkaroundBit(24, 11), WorkaroundBit(32, 19),
                                     WorkaroundBit(32, 20), WorkaroundBit(32, 21), WorkaroundBit(32, 22),
                                     WorkaroundBit(33, 26)));
}

// Code that does without a workaround computes wrongly on hardware that needs it, so unknown products have
// it.
TEST(Workarounds, UnknownProductsGetTheSaferSequences)
{
    for (const Workaround flag : {Workaround::FlagWritesInHalves, Workaround::FloatToHalfAlign1,
                                  Workaround::AccumulatorProductAlign1, Workaround::NopAfterBranchToIndirect})
        for (const ProductFamily product : TestTools::kProducts)
            EXPECT_EQ(Table(product, 5).Has(flag), product != ProductFamily::Product19)
                << static_cast<uint32_t>(flag);
}

TEST(Workarounds, RevisionsThatShareASteppingShareATable)
{
    using enum ProductFamily;
    struct Case
    {
        ProductFamily product;
        uint16_t revision, same;
    };
    for (const Case& c : std::initializer_list<Case>{{TUL, 130, 8},
                                                     {TUL, 96, 0},
                                                     {LIM, 7, 40},
                                                     {LIM, 7, 65535},
                                                     {LIM, 0, 1},
                                                     {NEB, 10, 28},
                                                     {NEB, 33, 1}})
        EXPECT_EQ(Table(c.product, c.revision), Table(c.product, c.same)) << c.revision;
    EXPECT_EQ(Table(Next, 3), Table(NEB, 3));
    EXPECT_FALSE(Table(LIM, 32).Has(Workaround::OnlyPackedAtSimd16)); // whole revisions, not modulo 32

    // Revision 32 differs from revision 0 by a single bit: once that is cleared, the whole tables
    // must be equal.
    WorkaroundTable wrapped = Table(KRT, 32);
    EXPECT_TRUE(wrapped.TestBit(WorkaroundBit(5, 31)));
    wrapped.SetBit(WorkaroundBit(5, 31), false);
    EXPECT_EQ(wrapped, Table(KRT, 0));
}

TEST(Workarounds, AdapterAndPlatformSwitchSingleFlags)
{
    using enum ProductFamily;
    constexpr uint32_t kLevel5 = 1 << 5, kFeature19 = 1 << 19, kFeature20 = 1 << 20;
    EXPECT_TRUE(Table(Product13, 0).Has(Workaround::ConstantsThroughSampler));
    EXPECT_FALSE(Table(Product13, 0, kLevel5).Has(Workaround::ConstantsThroughSampler));
    EXPECT_TRUE(Table(KRT, 2).Has(Workaround::SingleAdjacencyPrimitive));
    EXPECT_FALSE(Table(KRT, 2, kLevel5).Has(Workaround::SingleAdjacencyPrimitive));
    EXPECT_TRUE(Table(NEB, 7, kFeature19).Has(Workaround::SpacesIndirectReads));
    EXPECT_FALSE(Table(NEB, 8, kFeature19).Has(Workaround::SpacesIndirectReads));
    EXPECT_TRUE(Table(OSK, 1, kFeature20).Has(Workaround::FenceReturnsData));
    EXPECT_FALSE(Table(OSK, 2, kFeature20).Has(Workaround::FenceReturnsData));
    // A platform value of 2 sets this bit for LIM, while Product15 has the same table for 3 as for
    // 0.
    EXPECT_TRUE(Table(LIM, 0, 0, 2).TestBit(WorkaroundBit(36, 1)));
    EXPECT_EQ(Table(Product15, 0, 0, 3), Table(Product15, 0));
}

} // namespace
} // namespace OXA
