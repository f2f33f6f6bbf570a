/*
 * Exercises the declaration classes through their public operations: which register numbers count
 * as declared, what Compress leaves, and how setters pack fields into records. Most tests create a
 * declaration with Make, which ties its lifetime to Owned, then set fields and compare getters or
 * the raw words of a record. The number tests run the same random steps on several classes against
 * a std::set. Compress matters for order, since it trims the registers and fixes the list of
 * declared numbers. The last test repeats creation and use while allocations fail.
 */
#include "declarations.h"

#include "il/declarations_functions.h"
#include "il/declarations_in_out.h"
#include "il/declarations_indexed_temp.h"
#include "shared/allocation_failure.h"
#include "support/arrays.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <memory>
#include <random>
#include <set>
#include <vector>

namespace OXA {
namespace {

using namespace TestTools;

template <class Declaration>
struct Deleter
{
    // Goes through the static Delete of the class instead of a delete expression. unique_ptr skips
    // this call when it holds null.
    void operator()(Declaration* declaration) const { Declaration::Delete(declaration); }
};
template <class Declaration>
using Owned = std::unique_ptr<Declaration, Deleter<Declaration>>;

template <class Declaration>
Owned<Declaration> Make(uint32_t maxRegisters)
{
    Declaration* declaration = nullptr;
    // A failed Create is reported but does not stop the test here, because a fatal assertion
    // cannot be used in a function that returns a value.
    EXPECT_EQ(Declaration::Create(maxRegisters, declaration), ErrorCode::Success);
    return Owned<Declaration>(declaration);
}

// The words of a record, as drivers and stored shaders see them.
template <class Record>
std::vector<uint32_t> Words(const Record& record)
{
    // Record has to be a whole number of 32-bit words and trivially copyable, as memcpy moves
    // sizeof(Record) bytes into a vector sized by the division.
    std::vector<uint32_t> words(sizeof(Record) / sizeof(uint32_t));
    std::memcpy(words.data(), &record, sizeof(Record));
    return words;
}

// Drivers call these through the table of the class.
struct Slots : CShaderConstantBufferDecl
{
    // Relies on the Itanium C++ ABI as used on x86-64, where a pointer to a virtual member
    // function starts with the byte offset of its table entry plus one. With 8-byte pointers, slot
    // 7 is stored as 57, and (57 - 1) / 8 gives 7 again. Only the first word of the member pointer
    // is copied; the adjustment of the object pointer behind it is not needed.
    template <class Operation>
    static size_t Of(Operation operation)
    {
        size_t offset; // of the entry, plus one
        std::memcpy(&offset, &operation, sizeof(offset));
        return (offset - 1) / sizeof(void*);
    }
    static std::vector<size_t> InOrder()
    {
        return {Of(&Slots::Declare),  Of(&Slots::IsDeclared), Of(&Slots::UnDeclare), Of(&Slots::GetCount),
                Of(&Slots::Compress), Of(&Slots::Initialize), Of(&Slots::Resize),    Of(&Slots::SetBounds),
                Of(&Slots::SetSpace), Of(&Slots::GetLBound),  Of(&Slots::GetUBound), Of(&Slots::GetSpace)};
    }
};

// Callers that use the table by position depend on these numbers. A virtual function added before
// Initialize, for example, would move it from slot 7 to 8 and shift all that follow.
TEST(Declarations, KeepTheOrderOfTheirVirtualOperations)
{
    // The destructor takes the slots 5 and 6.
    EXPECT_EQ(Slots::InOrder(), (std::vector<size_t>{0, 1, 2, 3, 4, 7, 8, 9, 10, 11, 12, 13}));
}

TEST(RangeDeclaration, CoversAllBetweenItsEnds)
{
    // CShaderDecl::Create takes no maximum, so Make does not fit and the lambda does its work.
    const Owned<CShaderDecl> range = [] {
        CShaderDecl* declaration = nullptr;
        EXPECT_EQ(CShaderDecl::Create(declaration), ErrorCode::Success);
        return Owned<CShaderDecl>(declaration);
    }();
    EXPECT_EQ(range->GetCount(), 0u);
    EXPECT_FALSE(range->IsDeclared(0));
    range->Declare(5);
    range->Declare(2);
    // Declaring 5 and 2 spans 2 to 5, four numbers, and so 3 counts as declared although nobody
    // named it.
    EXPECT_EQ(range->GetCount(), 4u);
    EXPECT_TRUE(range->IsDeclared(3));
    EXPECT_FALSE(range->IsDeclared(6));
    // The answer lies above both the range and the argument: 0 gives 6, although 0 itself is free,
    // and 9 gives 10.
    EXPECT_EQ(range->GetNextUndeclared(0), 6u);
    EXPECT_EQ(range->GetNextUndeclared(9), 10u);
}

// Declares and undeclares at random, and compares every answer with a plain set.
template <class Declaration>
void CompareWithSet(uint32_t maxRegisters, uint32_t numbers)
{
    // Seeded with the range of numbers, so each run of the test repeats the same steps and a
    // failure can be reproduced.
    std::mt19937 random(numbers);
    for (int round = 0; round < 50; ++round) {
        const Owned<Declaration> declaration = Make<Declaration>(maxRegisters);
        // Only a declaration created with 0 is taken to grow. With a maximum of 20 and numbers up
        // to 24, the registers 20 to 24 must be ignored, and the set leaves them out too.
        const bool grows = declaration->GetMaxRegisters() < numbers && maxRegisters == 0;
        std::set<uint32_t> declared;
        for (int step = 0; step < 40; ++step) {
            const uint32_t number = random() % numbers;
            if (random() % 3 != 0) {
                declaration->Declare(number);
                if (grows || number < declaration->GetMaxRegisters())
                    declared.insert(number);
            } else {
                // Often hits a number that is not declared; that must leave the count alone, as
                // erase does for the set.
                declaration->UnDeclare(number);
                declared.erase(number);
            }
            ASSERT_EQ(declaration->GetCount(), declared.size());
            ASSERT_EQ(declaration->IsDeclared(number), declared.contains(number));
            // An empty set has no first or last element to compare with.
            if (!declared.empty()) {
                ASSERT_EQ(declaration->GetMinNumber(), *declared.begin());
                ASSERT_EQ(declaration->GetMaxNumber(), *declared.rbegin());
            }
        }

        declaration->Compress();
        const uint32_t* list = nullptr;
        uint32_t count = 0;
        declaration->GetListOfDeclared(list, count);
        // The list comes out in ascending order whatever the order of declaration, since a
        // std::set iterates that way.
        ASSERT_EQ(std::vector<uint32_t>(list, list + count),
                  std::vector<uint32_t>(declared.begin(), declared.end()));
        uint32_t rank = 0;
        // The index words now hold positions in that list: for declared numbers 2, 5 and 9 they
        // are 0, 1 and 2.
        for (const uint32_t number : declared)
            ASSERT_EQ(declaration->GetDeclaredIndexList()[number], rank++);
        // Compress cuts the registers right after the highest declared number, so 9 leaves 10.
        // With nothing declared the value is compared with itself, which leaves the size open.
        ASSERT_EQ(declaration->GetMaxRegisters(),
                  declared.empty() ? declaration->GetMaxRegisters() : *declared.rbegin() + 1);
    }
}

TEST(FiniteDeclaration, AgreesWithASet)
{
    CompareWithSet<CShaderFiniteDecl>(20, 25);
    CompareWithSet<CShaderInOutDecl>(20, 25);
    CompareWithSet<CShaderFunctionTableDecl>(0, 700);
    CompareWithSet<CShaderIndexedTempDecl>(0, 9);
}

TEST(FiniteDeclaration, GrowsToThePowerOfTwoAboveTheRegister)
{
    const auto growing = Make<CShaderIndexedTempDecl>(0);
    // A maximum of 0 asks for a growing declaration, which starts with two registers in this
    // class.
    EXPECT_EQ(growing->GetMaxRegisters(), 2u);
    growing->Declare(4);
    EXPECT_EQ(growing->GetMaxRegisters(), 8u);
    // The largest number has no successor to size for; it is ignored, and neither size nor count
    // moves.
    growing->Declare(~0u);
    EXPECT_EQ(growing->GetMaxRegisters(), 8u);
    EXPECT_EQ(growing->GetCount(), 1u);

    uint32_t number = 0;
    EXPECT_TRUE(growing->GetNextUndeclared(4, number));
    EXPECT_EQ(number, 5u);
    // Declares 4 a second time on the way, then leaves all eight registers taken.
    for (uint32_t declared = 0; declared < 8; ++declared)
        growing->Declare(declared);
    // With no free register left, the search itself makes room: it answers 8 and doubles the
    // registers to 16. A fixed declaration that is full answers false instead.
    EXPECT_TRUE(growing->GetNextUndeclared(0, number));
    EXPECT_EQ(number, 8u);
    EXPECT_EQ(growing->GetMaxRegisters(), 16u);

    const auto fixed = Make<CShaderFiniteDecl>(1);
    fixed->Declare(0);
    EXPECT_FALSE(fixed->GetNextUndeclared(0, number));

    CShaderFiniteDecl* senseless = nullptr; // would take gigabytes
    EXPECT_EQ(CShaderFiniteDecl::Create(~0u, senseless), ErrorCode::OutOfMemory);
    EXPECT_EQ(senseless, nullptr);
}

TEST(FiniteDeclaration, NeverListsMoreThanItHolds)
{
    const auto declaration = Make<CShaderFiniteDecl>(8);
    declaration->Declare(1);
    declaration->Declare(6);
    declaration->Compress();
    // Register 3 fits below the new maximum of 7, so it is declared and counted, but the list
    // still shows the state at the time of Compress. Its length must come from the list, not from
    // GetCount, or readers would run past its end.
    declaration->Declare(3);
    EXPECT_EQ(declaration->GetCount(), 3u);
    const uint32_t* list = nullptr;
    uint32_t count = 0;
    declaration->GetListOfDeclared(list, count);
    EXPECT_EQ(std::vector<uint32_t>(list, list + count), (std::vector<uint32_t>{1, 6}));

    const auto empty = Make<CShaderInputDecl>(8);
    // Compressing with nothing declared leaves no registers at all, so later declarations and
    // setters have to do nothing instead of writing to missing storage.
    empty->Compress();
    empty->Declare(0);
    EXPECT_FALSE(empty->IsDeclared(0));
    EXPECT_FALSE(empty->IsValid());
    empty->SetMask(0, SHADER_MASK::X);
    EXPECT_EQ(empty->GetMask(0), SHADER_MASK::None);
}

TEST(InputDeclaration, RecordsInputs)
{
    using Usage = SHADER_USAGE;
    const struct
    {
        uint32_t number;
        SHADER_CHANNEL channel;
        Usage usage;
        uint32_t usageIndex;
    } kChannels[] = {
        {2, SHADER_CHANNEL::X, Usage::TextureCoordinate, 3},
        {2, SHADER_CHANNEL::Z, Usage::PrimitiveID, 0},
        {3, SHADER_CHANNEL::W, Usage::InstanceID, 0},
        {5, SHADER_CHANNEL::Y, Usage::InstanceID, 1},
        {4, SHADER_CHANNEL::Y, Usage::VertexID, 0},
        {8, SHADER_CHANNEL::X, Usage::FogFactor, 0},                      // no such register
        {1, static_cast<SHADER_CHANNEL>(4), Usage::TextureCoordinate, 1}, // no such channel
    };
    // No register is declared in this test: the setters write their records without it.
    const auto inputs = Make<CShaderInputDecl>(8);
    for (const auto& [number, channel, usage, usageIndex] : kChannels) {
        inputs->SetMask(number, MaskOf(channel));
        inputs->SetUsage(number, channel, usage);
        inputs->SetUsageIndex(number, channel, usageIndex);
    }
    inputs->SetInterpolationMode(2, SHADER_INTERPOLATION_MODE::LinearSample);
    inputs->SetIndexed(2, true);
    inputs->AddUse(2, SShaderSwizzle::Of(0, 0, 2, 2), false);
    inputs->AddUse(2, SShaderSwizzle::WWWW, true);

    // Usages and their indices take one byte per channel: X has 09 and index 3, Z has 1A in the
    // third byte. The swizzle 0, 0, 2, 2 marks the bytes of X and Z in the fifth word, and WWWW,
    // added with true, marks the last byte of the sixth. The lowest digit of 0x175 is the mask X
    // and Z, 1 + 4.
    EXPECT_EQ(Words(inputs->GetInputDeclElement(2)),
              (std::vector<uint32_t>{0x175, 0x4, 0x001A0009, 0x00000003, 0x00010001, 0x01000000}));
    // Register 1 was only given a channel that does not exist and mask bits from it, and register
    // 8 lies past the end; both read as zero records.
    EXPECT_EQ(Words(inputs->GetShaderInputDecl(1)), std::vector<uint32_t>(6));
    EXPECT_EQ(Words(inputs->GetShaderInputDecl(8)), std::vector<uint32_t>(6));
    EXPECT_EQ(inputs->GetUsage(2, SHADER_CHANNEL::Z), Usage::PrimitiveID);
    EXPECT_EQ(inputs->GetUsage(2, static_cast<SHADER_CHANNEL>(4)), Usage::None);
    // InstanceID was set on 3 and then on 5; the later one is remembered.
    EXPECT_EQ(inputs->GetInstanceIDRegisterNum(), 5u);
    EXPECT_EQ(inputs->GetVertexIDRegisterNum(), 4u);
    // FogFactor was only set on register 8, which does not exist, so it must not leave a trace
    // here either.
    EXPECT_FALSE(inputs->HasFogFactor());
}

TEST(OutputDeclaration, RecordsOutputs)
{
    const auto outputs = Make<CShaderInOutDecl>(8);
    outputs->SetUsage(2, SHADER_CHANNEL::X, SHADER_USAGE::SecondaryColor, 0);
    outputs->SetUsage(2, SHADER_CHANNEL::Y, SHADER_USAGE::TextureCoordinate, 15);
    outputs->SetMask(2, SHADER_MASK::X | SHADER_MASK::Y);
    outputs->SetIndexed(2, true);
    outputs->SetInvariant(2);
    // In 0x33 the low digit is the mask X and Y; the two bits above it come from the indexed and
    // invariant marks. The second word holds one usage byte per channel, and index 15 of Y lands
    // in the second byte of the third, as 0x0F00.
    EXPECT_EQ(Words(outputs->GetElementRef(2)), (std::vector<uint32_t>{0x33, 0x0000090E, 0x00000F00}));
}

template <class Declaration>
void CheckMaskAndIndexing()
{
    const auto declaration = Make<Declaration>(8);
    declaration->SetMask(1, SHADER_MASK::X | SHADER_MASK::Z);
    // None clears what was collected, whereas other masks are added: Y and then W leave both.
    declaration->SetMask(1, SHADER_MASK::None);
    EXPECT_EQ(declaration->GetMask(1), SHADER_MASK::None);
    declaration->SetMask(1, SHADER_MASK::Y);
    declaration->SetMask(1, SHADER_MASK::W);
    EXPECT_EQ(declaration->GetMask(1), SHADER_MASK::Y | SHADER_MASK::W);

    for (const uint32_t number : {1u, 2u}) {
        declaration->Declare(number);
        declaration->SetIndexed(number, true);
    }
    // Clearing a mark that was never set must not cancel another one. If it were subtracted from
    // the two marks set above, clearing 1 would already end the indexing while 2 still has it.
    declaration->SetIndexed(3, false); // was not indexed
    declaration->SetIndexed(1, false);
    EXPECT_TRUE(declaration->HasIndexing());
    declaration->SetIndexed(2, false);
    EXPECT_FALSE(declaration->HasIndexing());
    declaration->SetIndexed(8, true); // no such register
    EXPECT_FALSE(declaration->HasIndexing());
}

TEST(InputAndOutputDeclarations, CollectChannelsAndIndexedRegisters)
{
    CheckMaskAndIndexing<CShaderInputDecl>();
    CheckMaskAndIndexing<CShaderInOutDecl>();
}

TEST(ResourceDeclaration, PacksEachFieldInItsPlace)
{
    using Decl = CShaderResourceDecl;
    // Steps build on each other, as all of them write to register 3 of one declaration; each row
    // expects the fields of the rows before it, and words not named are zero. The format 0x1A5
    // keeps only its low eight bits, 0xA5, so it cannot spill into the access bits above. Setting
    // a count clears the bit that SetTGSMVariable set, which takes 0xFAA56 back to 0x7AA56.
    const struct
    {
        const char* field;
        void (*set)(Decl&);
        std::array<uint32_t, 8> words;
    } kFields[] = {
        {"type", [](Decl& d) { d.SetResourceType(3, SHADER_RESOURCE_TYPE::Texture3D); }, {6}},
        {"format", [](Decl& d) { d.SetSurfaceFormat(3, static_cast<SURFACE_FORMAT>(0x1A5)); }, {0xA56}},
        {"access", [](Decl& d) { d.SetUAVAccessMode(3, static_cast<SHADER_UAV_ACCESS_MODE>(2)); }, {0x2A56}},
        {"return", [](Decl& d) { d.SetReturnType(3, SHADER_RESOURCE_RETURN_TYPE::Raw); }, {0x1AA56}},
        {"coherent", [](Decl& d) { d.SetAccessCoherency(3, true); }, {0x3AA56}},
        {"ordered", [](Decl& d) { d.SetRasterizerOrdered(3, true); }, {0x7AA56}},
        {"variable", [](Decl& d) { d.SetTGSMVariable(3); }, {0xFAA56}},
        {"count", [](Decl& d) { d.SetByteOrStructCount(3, 11); }, {0x7AA56, 0, 11}},
        {"stride", [](Decl& d) { d.SetStride(3, 10); }, {0x7AA56, 10, 11}},
        {"offset", [](Decl& d) { d.SetOffset(3, 12); }, {0x7AA56, 10, 11, 12}},
        {"alignment", [](Decl& d) { d.SetAlignment(3, 13); }, {0x7AA56, 10, 11, 12, 13}},
        {"bounds", [](Decl& d) { d.SetBounds(3, 14, 15); }, {0x7AA56, 10, 11, 12, 13, 14, 15}},
        {"space", [](Decl& d) { d.SetSpace(3, 16); }, {0x7AA56, 10, 11, 12, 13, 14, 15, 16}},
    };
    const auto resources = Make<Decl>(128);
    for (const auto& [field, set, words] : kFields) {
        SCOPED_TRACE(field);
        set(*resources);
        EXPECT_EQ(Words(resources->GetResourceDeclElement(3)),
                  std::vector<uint32_t>(words.begin(), words.end()));
    }
    // True because the count was set after the variable mark and replaced it.
    EXPECT_TRUE(resources->IsTGSMFixed(3));

    // Registers without a record.
    resources->SetBounds(128, 1, 2);
    EXPECT_EQ(resources->GetResourceDeclSize(), 128u);
    EXPECT_EQ(resources->GetUBound(128), 0u);
    // Past the last record getters answer with fixed defaults instead of reading on.
    EXPECT_EQ(resources->GetReturnType(200), SHADER_RESOURCE_RETURN_TYPE::Float);
    EXPECT_EQ(resources->GetResourceType(200), SHADER_RESOURCE_TYPE::Undeclared);
    EXPECT_FALSE(resources->IsTGSMFixed(200));
}

TEST(ResourceDeclaration, OnlySamplersKeepAllRecords)
{
    // The type 0x1A is wider than its field: only the low four bits, 0xA, come back below.
    const auto samplers = Make<CShaderSamplerDecl>(32);
    samplers->SetSamplerType(20, static_cast<SHADER_SAMPLER_TYPE>(0x1A));
    samplers->SetBounds(20, 1, 2);
    const auto buffers = Make<CShaderConstantBufferDecl>(16);
    buffers->SetBounds(2, 1, 2);
    buffers->SetSpace(2, 3);
    buffers->SetSize(2, 4);
    buffers->SetSize(9, 4);
    EXPECT_EQ(Words(buffers->GetResourceDeclElement(2)), (std::vector<uint32_t>{1, 2, 3, 4}));
    // Compress is called through the common base; being virtual, it still follows the rule of each
    // class. Buffers shrink to records 0 to 2 and lose record 9, while samplers keep record 20,
    // although only register 2 is declared.
    for (CShaderResourceBaseDecl* declaration : {static_cast<CShaderResourceBaseDecl*>(samplers.get()),
                                                 static_cast<CShaderResourceBaseDecl*>(buffers.get())}) {
        declaration->Declare(2);
        declaration->Compress();
    }
    EXPECT_EQ(samplers->GetSamplerType(20), static_cast<SHADER_SAMPLER_TYPE>(0xA));
    EXPECT_EQ(samplers->GetUBound(20), 2u);
    EXPECT_EQ(buffers->GetResourceDeclSize(), 3u);
    EXPECT_EQ(buffers->GetSize(2), 4u);
    EXPECT_EQ(buffers->GetSize(9), 0u);
}

TEST(FunctionTableDeclaration, KeepsListsOfBodies)
{
    const auto tables = Make<CShaderFunctionTableDecl>(0);
    const uint32_t bodies[] = {4, 5, 6};
    // Filled with nines so that the zeros checked below must have been written by GetTable.
    uint32_t slot[3] = {9, 9, 9};
    // A table needs its number declared first; declaring the number alone does not yet give it a
    // table.
    EXPECT_FALSE(tables->DeclareTable(200, 3, bodies));
    tables->Declare(200); // beyond the first 128
    EXPECT_FALSE(tables->GetTable(200, 0, slot));
    EXPECT_FALSE(tables->DeclareTable(200, 3, nullptr));
    // A count this large has to be refused before its size in bytes can overflow or the three
    // bodies are read past their end.
    EXPECT_FALSE(tables->DeclareTable(200, ~0u, bodies));
    ASSERT_TRUE(tables->DeclareTable(200, 3, bodies));
    ASSERT_TRUE(tables->GetTable(200, 2, slot));
    EXPECT_EQ(slot[0] | slot[1] | slot[2], 0u);
    EXPECT_FALSE(tables->GetTable(200, 3, slot));
    EXPECT_EQ(tables->FindTable(200)->bodies[2], 6u);
    EXPECT_EQ(tables->FindTable(128), nullptr);

    // A second declaration replaces the whole table, its length included, and UnDeclare then drops
    // it.
    ASSERT_TRUE(tables->DeclareTable(200, 1, &bodies[1]));
    EXPECT_EQ(tables->FindTable(200)->bodyCount, 1u);
    tables->UnDeclare(200);
    EXPECT_EQ(tables->FindTable(200), nullptr);
}

TEST(InterfaceDeclaration, SharesTheRecordOfAnArray)
{
    const auto interfaces = Make<CShaderInterfaceDecl>(0);
    const uint32_t tables[] = {7, 8};
    SShaderInterfaceDeclType record, last;
    // 253 is past the highest number an interface may take, 252. The second call is refused
    // because the product of its two counts is far too large.
    EXPECT_FALSE(interfaces->DeclareInterface(253, 1, 1, 2, tables, 0, record));
    EXPECT_FALSE(interfaces->DeclareInterface(4, 3, ~0u, ~0u, tables, 0, record));

    interfaces->Declare(4);
    ASSERT_TRUE(interfaces->DeclareInterface(4, 3, 5, 2, tables, 10, record));
    // An array of 3 starting at 4 declares 4, 5 and 6; number 4 was declared already and is not
    // counted twice.
    EXPECT_EQ(interfaces->GetCount(), 3u);
    EXPECT_EQ(record.tables[1], 8u);
    // Five times two body entries, checked at the last one, index 9: they start out as undeclared,
    // and the method slots as zero.
    EXPECT_EQ(record.bodies[5 * 2 - 1], CShaderFiniteDecl::kUndeclared);
    EXPECT_EQ(record.methodSlots[4], 0u);
    EXPECT_TRUE(interfaces->GetInterface(6, last));
    // Equal words mean equal pointers too, so the elements of the array share one set of lists.
    EXPECT_EQ(Words(last), Words(record));

    // Another interface in the first place leaves the rest of the array whole.
    ASSERT_TRUE(interfaces->DeclareInterface(4, 1, 1, 1, tables, 0, record));
    // Reads through the record fetched earlier for number 6: the lists must live on while 5 and 6
    // still use them.
    EXPECT_EQ(last.tables[1], 8u);
    interfaces->Declare(252);
    ASSERT_TRUE(interfaces->DeclareInterface(252, 9, 1, 1, tables, 0, record));
    // Nine elements from 252 would run past the last number, so only 252 itself joins 4, 5 and 6.
    EXPECT_EQ(interfaces->GetCount(), 4u);
}

TEST(IndexedTemporaryDeclaration, CountsTheMarksOfItsArrays)
{
    const auto arrays = Make<CShaderIndexedTempDecl>(0);
    arrays->SetKindFlag(0);
    arrays->MarkChannel(0, 0, 0);
    EXPECT_FALSE(arrays->GetKindFlag(0)); // no array yet

    arrays->Declare(5);
    arrays->SetArraySize(5, 12);
    arrays->SetKindFlag(5);
    arrays->SetExcluded(5);
    arrays->AddChannelMask(5, SHADER_MASK::X);
    arrays->AddChannelMask(5, SHADER_MASK::Z);
    // Marking the same place twice must count once.
    for (int twice = 0; twice < 2; ++twice)
        arrays->MarkChannel(5, 1, 3);
    // Both positions run from 0 to 3; a 4 in either place is ignored and must not spill into a
    // neighbouring byte.
    arrays->MarkChannel(5, 4, 0);
    arrays->MarkChannel(5, 0, 4);
    arrays->ResetArraySize(5, 13);
    // The first word is the size, replaced by 13. Four words of marks follow, one byte per
    // channel, so position 1, 3 is the top byte of the third word. The last word starts with the
    // mask X and Z, 5, then one byte for each of the two flags.
    EXPECT_EQ(Words(*arrays->GetRecordPointer(5)),
              (std::vector<uint32_t>{13, 0, 0x01000000, 0, 0, 0x00010105}));
    EXPECT_EQ(arrays->GetMarkedCount(1), 1u);
    EXPECT_TRUE(arrays->IsChannelMarked(5, 1, 3));
    EXPECT_FALSE(arrays->IsChannelMarked(5, 4, 0));

    arrays->SetArraySize(5, 0);
    arrays->UnDeclare(5);
    // Once the array is gone its marks must be gone from the totals as well.
    EXPECT_EQ(arrays->GetMarkedCount(1), 0u);
    EXPECT_EQ(arrays->GetRecordPointer(5), nullptr);
}

template <class Declaration>
void CreateAndUse()
{
    Declaration* declaration = nullptr;
    const ErrorCode status = Declaration::Create(8, declaration);
    // Create has two outcomes: success with an object, or OutOfMemory with a null pointer.
    ASSERT_EQ(declaration != nullptr, Ok(status));
    if (!declaration) {
        ASSERT_EQ(status, ErrorCode::OutOfMemory);
        return;
    }
    declaration->Declare(1);
    // Lies beyond the eight registers, so a growing class has to allocate here. Declare reports no
    // status; whether or not it finds memory, register 1 must survive it and the Compress after
    // it.
    declaration->Declare(1000);
    declaration->Compress();
    ASSERT_TRUE(declaration->IsDeclared(1));
    Declaration::Delete(declaration);
    // Delete takes the pointer by reference and clears it.
    ASSERT_EQ(declaration, nullptr);
}

TEST(Declarations, SurviveEveryFailedAllocation)
{
    ForEachAllocationFailure(CreateAndUse<CShaderFiniteDecl>);
    ForEachAllocationFailure(CreateAndUse<CShaderInputDecl>);
    ForEachAllocationFailure(CreateAndUse<CShaderInOutDecl>);
    ForEachAllocationFailure(CreateAndUse<CShaderResourceDecl>);
    ForEachAllocationFailure(CreateAndUse<CShaderSamplerDecl>);
    ForEachAllocationFailure(CreateAndUse<CShaderConstantBufferDecl>);
    ForEachAllocationFailure(CreateAndUse<CShaderFunctionBodyDecl>);
    ForEachAllocationFailure(CreateAndUse<CShaderFunctionTableDecl>);
    ForEachAllocationFailure(CreateAndUse<CShaderInterfaceDecl>);
    ForEachAllocationFailure(CreateAndUse<CShaderIndexedTempDecl>);
}

} // namespace
} // namespace OXA
