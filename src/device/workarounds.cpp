// Which products have which workarounds, by revision.
#include "device/workarounds.h"

#include "device/hardware_info.h"

#include <algorithm>

namespace OXA {
namespace {

// One column a product; product 13 comes in two variants that the adapter tells apart.
enum Column
{
    // The order counts: a column's value is its index into ProductRow::revisions and its bit in
    // ConditionalRow::products, and SetProductWorkarounds takes P16 and what follows as the later
    // products. A new column needs an entry at the same place in each row of kProductRows.
    P13A,
    P13B,
    P14,
    P15,
    P16,
    P17,
    P18,
    P19,
    P21,
    ColumnCount,
    // Equal to ColumnCount, so it is one past the last valid index. It has to be sorted out before
    // a row is indexed or a shift made with it.
    NoColumn = ColumnCount,
};

// A set of revisions, one bit each. Revisions count modulo 32, and 16 to 27 are early samples
// without a number of their own: they get whatever any early revision needs.
using Revisions = uint32_t;
constexpr Revisions All = 0xFFFFFFFF;
constexpr Revisions No = 0;
// Bits 16 to 27. Till and Only add them, so a sample matches even a row that names a single early
// revision.
constexpr Revisions Samples = 0x0FFF0000;
// Revisions 0 to last, and the samples. Till(2) is (2 << 2) - 1 = 7, together 0x0FFF0007. Shifting
// 2 instead of 1 keeps last = 31 valid: the bit drops out, and 0 - 1 gives all ones.
constexpr Revisions Till(uint32_t last) { return Samples | ((2u << last) - 1); }
// The shift binds before the |, so Only(2) is 0x0FFF0004: revision 2 and the samples, but not 0 or
// 1.
constexpr Revisions Only(uint32_t one) { return Samples | 1u << one; }
// Product 21 compares whole revisions and has no such samples.
constexpr Revisions First2 = 3;

// A flag without a reader. The tables hold all that is known of a product.
constexpr Workaround Silent(uint32_t word, uint32_t bit)
{
    // The result has no enumerator. The cast is still well defined because Workaround has a fixed
    // underlying type, which can hold any value of WorkaroundBit. Silent(8, 3) is bit 8 * 32 + 3 =
    // 259.
    return static_cast<Workaround>(WorkaroundBit(word, bit));
}

// A row decides its flag for each product: it is switched on where the revision is in the
// product's set and off where it isn't. If two rows named the same flag, the later one would win.
struct ProductRow
{
    Workaround flag;
    // In the order of Column. Entries left out at the end would become 0, which is the same as No.
    Revisions revisions[ColumnCount];
};

// No product is known to have a flag without a row. Where only one of the later products is known to
// have a flag, the others of its kind have it, too.
// clang-format off
constexpr ProductRow kProductRows[] = {
    //                                        13A      13B      14       15       16       17       18       19       21
    {Workaround::MaximumKeepsDenormals,        {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::PowerThroughLogarithm,        {Till(0), Till(0), No     , No     , No     , No     , No     , No     , No}},
    {Workaround::NoTexelLoadOffsets,           {Till(0), Till(0), No     , No     , No     , No     , No     , No     , No}},
    {Silent(8, 3),                             {All    , All    , No     , All    , No     , No     , No     , No     , No}},
    {Workaround::Dot2AsDot3,                   {Till(0), Till(0), No     , No     , No     , No     , No     , No     , No}},
    {Workaround::FractionAbsolute,             {All    , All    , No     , All    , No     , No     , No     , No     , No}},
    {Workaround::FractionBelowOne,             {All    , All    , No     , All    , No     , No     , No     , No     , No}},
    {Workaround::PackedThreadIds,              {Till(0), Till(0), No     , No     , No     , No     , No     , No     , No}},
    {Workaround::CentroidFromPayloadSelection, {All    , All    , No     , All    , No     , No     , No     , No     , No}},
    {Workaround::CallBeforeMainEnd,            {Till(2), Only(2), No     , No     , No     , No     , No     , No     , No}},
    {Workaround::RotatesStripTriangles,        {All    , All    , No     , All    , All    , All    , No     , No     , No}},
    {Workaround::VertexFormatFixUp,            {All    , All    , All    , All    , No     , No     , No     , No     , No}},
    {Workaround::SetsMessageExpansion,         {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::ConstantsThroughSampler,      {All    , All    , No     , Till(4), No     , No     , No     , No     , No}},
    {Workaround::MergesComponentReads,         {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::ArrayIndexAlsoInZ,            {No     , No     , All    , No     , No     , No     , No     , No     , No}},
    {Workaround::PullsLargePatches,            {No     , No     , Till(2), No     , No     , No     , No     , No     , No}},
    {Workaround::SingleAdjacencyPrimitive,     {No     , No     , Till(2), No     , No     , No     , No     , No     , No}},
    {Workaround::NoJoinedGroups,               {No     , No     , No     , No     , Till(0), Till(2), No     , No     , No}},
    {Workaround::GradientCompareEmulated,      {All    , All    , No     , All    , No     , No     , No     , No     , No}},
    {Workaround::SwitchAfterFlagCompare,       {All    , All    , All    , All    , No     , No     , No     , No     , No}},
    {Workaround::HullInSingleThread,           {No     , No     , All    , No     , No     , No     , No     , No     , No}},
    {Workaround::NopAtGeometryLabel,           {All    , All    , No     , All    , No     , No     , No     , No     , No}},
    {Silent(10, 21),                           {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::LimitsGeometryConstants,      {No     , No     , No     , No     , No     , No     , All    , All    , All}},
    {Workaround::SwitchAtCall,                 {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::CallsEndNativeBlocks,         {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::DoubleMathExpanded,           {All    , All    , All    , No     , Till(0), No     , No     , No     , No}},
    {Workaround::MixedPackingInHalves,         {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::NoReuseMarkBeforeThreadEnd,   {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::OnlyPackedAtSimd16,           {No     , No     , No     , No     , No     , Till(3), Till(3), All    , First2}},
    {Workaround::NoHalfSecondImmediate,        {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::ReportsDomainDispatch,        {No     , No     , No     , No     , Till(0), No     , No     , No     , No}},
    {Workaround::ClosesOpenStrips,             {No     , No     , No     , No     , Till(0), Till(2), No     , No     , No}},
    {Workaround::CentroidFromPayload,          {No     , No     , All    , No     , No     , No     , No     , No     , No}},
    {Workaround::BindingsBeforeThreadIds,      {No     , No     , No     , No     , Till(0), No     , No     , No     , No}},
    {Workaround::NoHullGeometryControl12,      {No     , No     , No     , No     , Till(0), No     , No     , No     , No}},
    {Workaround::ReportsSampledResources,      {All    , All    , All    , Till(4), Till(0), No     , No     , No     , No}},
    {Workaround::EightGeometryThreads,         {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::MultisampleLayoutsFromFour,   {All    , All    , All    , All    , No     , No     , No     , No     , No}},
    {Workaround::SingleObjectForPrimitiveId,   {Till(0), Till(0), No     , No     , No     , No     , No     , No     , No}},
    {Silent(25, 24),                           {Till(0), Till(0), No     , No     , No     , No     , No     , No     , No}},
    {Workaround::MarksWritesBeforeThreadEnd,   {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::VertexInputNeverEmpty,        {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::HalfRuleForBlends,            {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::NoWideMultiplyModifiers,      {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::UntypedStructuredAccess,      {No     , No     , No     , No     , All    , All    , All    , All    , All}},
    {Workaround::LimitsNestedUnrolling,        {No     , No     , No     , No     , No     , All    , No     , No     , No}},
    // Some products need these, but all that is known is that product 19 doesn't. A product that could do
    // without only loses time.
    {Workaround::FlagWritesInHalves,           {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::SharedMemoryState,            {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::HeaderForFlatBinding,         {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::BitFieldInsertInHalves,       {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::AccumulatorInHalves,          {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::FloatToHalfAlign1,            {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::AccumulatorProductAlign1,     {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::NopAfterBranchToIndirect,     {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::ImmediateVectorInParts,       {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::Immediate64InParts,           {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::NoSelectByZeroCompare,        {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::SendWithConditionSequence,    {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::NoSignedHalvesInChoices,       {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::NoRoundedHalvesAtSimd16,       {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::LogarithmOfOneSize,            {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::PowerOfOneSize,                {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::DivisionOfOneSize,             {All    , All    , All    , All    , All    , All    , All    , No     , All}},
    {Workaround::NoNarrowMultiplyHigh,         {All    , All    , All    , All    , All    , All    , All    , No     , All}},
};
// clang-format on

// Flags without a reader, kept so that the table holds all that is known of a product.
struct WordBits
{
    // Index into the table's words. SetWordBits doesn't check it, so it has to stay below
    // kWorkaroundWords.
    uint8_t word;
    // Several flags of the word at once; 0x00780000 stands for bits 19 to 22.
    uint32_t bits;
};

// Set for each product that has a column, whatever its revision.
constexpr WordBits kSilentEverywhere[] = {
    {11, 0x00000100},
    {24, 0x00000800},
    {32, 0x00780000},
    {33, 0x04000000},
};

// Added to kSilentEverywhere, not in place of it. Words 11, 24, 32 and 33 repeat bits from there,
// which does no harm because SetWordBits only ORs bits in.
constexpr WordBits kSilentProduct19[] = {
    {1, 0x00004000},  {5, 0x00000010},  {8, 0x10000000},  {9, 0x03a50000},  {10, 0x00000800},
    {11, 0x40000900}, {12, 0x00000001}, {13, 0x40084010}, {14, 0x009c0f00}, {15, 0x01a00200},
    {16, 0x40000000}, {17, 0x04000800}, {22, 0x10000010}, {24, 0x00000800}, {25, 0x00030000},
    {26, 0x01880000}, {27, 0x00442804}, {28, 0x0000004a}, {29, 0x30000000}, {30, 0x05180088},
    {32, 0x007c0080}, {33, 0x04c00000}, {35, 0x00040080}, {36, 0x80037200}, {37, 0x01400000},
    {38, 0x00100008}, {39, 0xc1210043}, {40, 0xe290060c}, {41, 0x00007ec7}, {42, 0x00001000},
};

// Flags that also depend on what the adapter or the platform value says.
struct Condition
{
    uint32_t featureMask;  // any of these adapter features,
    uint32_t platformMask; // or any of these bits of the platform value
    // One hit in either mask is enough. A mask of 0 never matches, so a condition built by AnyOf
    // ignores the platform value and one built by PlatformBit ignores the features.
    constexpr bool Holds(uint32_t features, uint32_t platformValue) const
    {
        return (features & featureMask) != 0 || (platformValue & platformMask) != 0;
    }
};

// Takes at least one feature, as a fold over | has no value for an empty pack.
template <class... Features>
constexpr Condition AnyOf(Features... features)
{
    // Enumerators of AdapterFeature are bit numbers, not masks, and have to be below 32 for the
    // shift to be valid.
    return {((1u << static_cast<uint32_t>(features)) | ...), 0};
}
// Takes a bit number as well: PlatformBit(1) tests the mask 2.
constexpr Condition PlatformBit(uint32_t bit) { return {0, 1u << bit}; }

// One bit for each column. Products(P16, P21) is 1 << 4 | 1 << 8 = 0x110.
constexpr uint32_t Products(auto... columns) { return ((1u << columns) | ...); }

// Unlike a ProductRow, a row that doesn't apply leaves its flag as it was. It applies only if
// product, revision and condition all match.
struct ConditionalRow
{
    uint32_t products;
    Condition condition;
    Workaround flag;
    Revisions revisions;
    // False takes away a flag that kProductRows has set, such as ConstantsThroughSampler on
    // product 13 with Level5.
    bool on = true;
};

using enum AdapterFeature;
// Several rows may name one flag under different conditions, and any that applies sets it:
// Silent(14, 21) on P18 holds for all revisions with Level5 or Level7, but only up to revision 9
// and for the samples with Level8. A plain mask such as 0x7F means revisions 0 to 6 without the
// samples.
constexpr ConditionalRow kConditionalRows[] = {
    {Products(P13A, P13B), AnyOf(Level5), Silent(20, 8), All},
    {Products(P13A, P13B), AnyOf(Level5), Workaround::ConstantsThroughSampler, All, false},
    {Products(P13A, P13B), AnyOf(Level7), Silent(4, 4), Till(0)},
    {Products(P14), AnyOf(Level5), Silent(27, 19), All},
    {Products(P14), AnyOf(Level5), Workaround::SingleAdjacencyPrimitive, All, false},
    {Products(P14), AnyOf(Level8), Silent(42, 0), All},
    {Products(P14), AnyOf(Level8, Level9), Silent(36, 23), 0x7F},
    {Products(P16, P17, P18, P19, P21), AnyOf(Level8, Level9), Silent(33, 25), All},
    {Products(P16), AnyOf(Level8), Silent(13, 31), Till(5)},
    {Products(P16), AnyOf(Level8), Silent(20, 28), Till(0)},
    {Products(P16), AnyOf(Feature19), Workaround::SpacesIndirectReads, Till(7)},
    {Products(P17), AnyOf(Feature19), Workaround::SpacesIndirectReads, Till(2)},
    {Products(P18, P19, P21), AnyOf(Feature19), Workaround::SpacesIndirectReads, All},
    {Products(P16), AnyOf(Feature20), Workaround::FenceReturnsData, All},
    {Products(P18), AnyOf(Feature20), Workaround::FenceReturnsData, Till(1)},
    {Products(P16), PlatformBit(0), Silent(14, 14), Till(6)},
    {Products(P16, P21), PlatformBit(1), Silent(36, 1), All},
    {Products(P17), PlatformBit(0), Silent(34, 28), All},
    {Products(P18), AnyOf(Level5, Level7), Silent(14, 21), All},
    {Products(P18), AnyOf(Level5, Level7), Silent(42, 15), All},
    {Products(P18), AnyOf(Level8), Silent(14, 21), Till(9)},
    {Products(P18), AnyOf(Level8), Silent(42, 15), Till(9)},
    {Products(P18), AnyOf(Level8, Level9), Silent(14, 22), All},
    {Products(P18), AnyOf(Level8, Level9), Silent(17, 14), Till(4)},
    {Products(P18), AnyOf(Level8, Level9), Silent(40, 14), Till(4)},
    {Products(P18), AnyOf(Level9), Silent(5, 2), All},
    {Products(P18), PlatformBit(1), Silent(3, 19), All},
    {Products(P19), AnyOf(Level8, Level9), Silent(17, 14), All},
    {Products(P19), AnyOf(Level8, Level9), Silent(40, 14), All},
    {Products(P19), PlatformBit(0), Silent(35, 12), All},
};

// Product and generation have to fit together. A product reported with a generation on the wrong
// side of FamC gets NoColumn, which makes SetProductWorkarounds fail.
Column ColumnOf(const PLATFORM_STR& platform, bool firstVariant)
{
    const bool later = GenerationOf(platform) >= Generation::FamC;
    switch (platform.product) {
    case ProductFamily::Product13:
        // Only here does the variant choose between two columns.
        return later ? NoColumn : firstVariant ? P13A : P13B;
    case ProductFamily::KRT:
        return later ? NoColumn : P14;
    case ProductFamily::Product15:
        // Product 15 has a column only if the adapter doesn't report the first variant.
        return later || firstVariant ? NoColumn : P15;
    case ProductFamily::NEB:
    case ProductFamily::Next:
        // Both products share the column P16, so a change to its entries affects the two of them.
        return later ? P16 : NoColumn;
    case ProductFamily::TUL:
        return later ? P17 : NoColumn;
    case ProductFamily::OSK:
        return later ? P18 : NoColumn;
    case ProductFamily::Product19:
        return later ? P19 : NoColumn;
    case ProductFamily::LIM:
        return later ? P21 : NoColumn;
    case ProductFamily::Product20:
        // A product without a column ends like a value that no case names.
        break;
    }
    return NoColumn;
}

// Product 17 numbers its revisions by package; several share one stepping. Others stand for
// themselves.
uint32_t SteppingTUL(uint32_t revision)
{
    struct Range
    {
        // Both bounds belong to the range. They have to fit in 8 bits; the largest now is 207.
        uint8_t first, last, stepping;
    };
    static constexpr Range kRanges[] = {
        {0, 3, 0},   {4, 7, 1},     {8, 15, 2},  {128, 143, 2}, {16, 31, 3},   {144, 159, 3},
        {32, 47, 4}, {160, 175, 4}, {48, 55, 5}, {64, 79, 6},   {192, 207, 6},
    };
    // The ranges don't overlap, so their order doesn't matter. Revision 135 lies in 128 to 143 and
    // gives stepping 2.
    for (const Range& range : kRanges)
        if (revision >= range.first && revision <= range.last)
            return range.stepping;
    // A revision between the ranges, such as 100, goes back unchanged, and RevisionBit then takes
    // it modulo 32, here 4.
    return revision;
}

// Gives exactly one bit, so that an & with a row's set tells whether the revision belongs to it.
// The column must not be NoColumn, which would be treated like a product with plain revisions.
Revisions RevisionBit(Column column, uint32_t revision)
{
    // Large revisions gather in bit 31 instead of wrapping around. Modulo 32, revision 33 would
    // become 1 and wrongly match First2.
    if (column == P21)
        return 1u << std::min(revision, 31u);
    // The stepping has to be found before the modulo: revision 160 of product 17 is stepping 4,
    // while 160 % 32 would make it 0 and give it the flags of the first revision.
    return 1u << ((column == P17 ? SteppingTUL(revision) : revision) % 32);
}

// The array is taken by reference so that its length is deduced. Bits are only added; none is
// cleared.
template <size_t Count>
void SetWords(WorkaroundTable& table, const WordBits (&words)[Count])
{
    for (const WordBits& word : words)
        table.SetWordBits(word.word, word.bits);
}

// Flags without a reader that follow the revision in a way of their own.
void SetOddSilentFlags(Column column, const PLATFORM_STR& platform, Revisions revision,
                       WorkaroundTable& table)
{
    if (column == P14) {
        // Compares the whole revision, not its bit: 32 counts as nonzero here, although
        // RevisionBit maps it to bit 0.
        table.Set(Silent(5, 31), platform.revision != 0);
        // These two follow the second revision, which nothing else here reads.
        table.Set(Silent(35, 22), platform.secondRevision % 32 >= 2);
        table.Set(Silent(35, 23), platform.secondRevision % 32 >= 2);
    }
    if (column == P19) {
        SetWords(table, kSilentProduct19);
        // Till brings in the samples, so they get both flags, as revision 0 does. Revision 1 gets
        // only the first.
        table.Set(Silent(14, 2), (revision & Till(1)) != 0);
        table.Set(Silent(39, 25), (revision & Till(0)) != 0);
    }
}

} // namespace

// Goes from the general to the particular: fixed words, then the rows by revision, then the rows
// with conditions, which may overrule those before. The table has to be cleared first, since the
// words and most conditional rows only add flags, and old ones would stay.
bool SetProductWorkarounds(const PLATFORM_STR& platform, uint32_t adapterFeatures, WorkaroundTable& table)
{
    // Bit 0 of the adapter features tells the variant. The conditional rows test the same features
    // word.
    const Column column = ColumnOf(platform, (adapterFeatures & 1) != 0);
    // Leaves before the table is touched, and before NoColumn could serve as an index past the end
    // of a row.
    if (column == NoColumn)
        return false;
    const Revisions revision = RevisionBit(column, platform.revision);

    SetWords(table, kSilentEverywhere);
    SetOddSilentFlags(column, platform, revision, table);
    // Writes each flag on or off, so a later step is needed for exceptions to these rows.
    for (const ProductRow& row : kProductRows)
        table.Set(row.flag, (row.revisions[column] & revision) != 0);
    // Only the later products know a platform value.
    const uint32_t platformValue = column >= P16 ? platform.platformValue : 0;
    // Has to follow the loop above, or the rows that switch a flag off would be undone. On P14 at
    // revision 1, Till(2) sets SingleAdjacencyPrimitive there, and with Level5 it is removed here.
    for (const ConditionalRow& row : kConditionalRows)
        if ((row.products >> column & 1) && (row.revisions & revision) &&
            row.condition.Holds(adapterFeatures, platformValue))
            table.Set(row.flag, row.on);
    // True means that the product has a column, even if none of the conditional rows applied.
    return true;
}

} // namespace OXA
