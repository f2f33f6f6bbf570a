/*
 * Checks the stored form of shader declarations: its exact bytes, reading it back, and refusing
 * bad input. A declaration is filled through its setters, written through a ByteWriter into a
 * vector, and read through a ByteReader into another declaration, whose getters or second stored
 * form are then compared. The constant buffer tests share the Buffers wrapper and the registers
 * set by DeclareTwo, so a change there alters what several tests expect. Later tests cut, damage
 * or starve the read and check that the target stays consistent.
 */
#include "il/declaration_stream.h"

#include "shared/allocation_failure.h"
#include "support/byte_stream.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

namespace OXA {
namespace {

using namespace TestTools;
using Bytes = std::vector<uint8_t>;

// Measures first, then writes into just as many bytes.
template <class Write>
Bytes Store(Write&& write)
{
    // Without a buffer the writer only counts, so the callback runs twice and has to produce the
    // same bytes both times.
    ByteWriter measure;
    write(measure);
    Bytes bytes(measure.Needed());
    ByteWriter writer(bytes.data(), bytes.size());
    write(writer);
    // EXPECT, because a fatal assertion returns without a value and cannot stand in a function
    // that returns bytes.
    EXPECT_TRUE(writer.Fits());
    return bytes;
}

struct Buffers
{
    explicit Buffers(uint32_t maxRegisters = 16)
    {
        EXPECT_EQ(CShaderConstantBufferDecl::Create(maxRegisters, declaration), ErrorCode::Success);
    }
    ~Buffers() { CShaderConstantBufferDecl::Delete(declaration); }
    // A copy would delete the same declaration a second time.
    Buffers(const Buffers&) = delete;

    // Gives a non-const pointer even from a const wrapper: const fixes which declaration is held,
    // not its contents.
    CShaderConstantBufferDecl* operator->() const { return declaration; }
    Bytes Store() const
    {
        // Qualified, since the member Store hides the free function.
        return OXA::Store([this](ByteWriter& stream) {
            EXPECT_EQ(WriteConstantBufferDecl(declaration, stream), ErrorCode::Success);
        });
    }
    ErrorCode Load(const Bytes& bytes)
    {
        ByteReader stream(bytes.data(), bytes.size());
        return ReadConstantBufferDecl(*declaration, true, stream);
    }

    CShaderConstantBufferDecl* declaration = nullptr;
};

// Register 3 comes first, so the order of declaration (3, 1) differs from the order by number (1,
// 3) and the stored index words can tell them apart.
void DeclareTwo(const Buffers& buffers)
{
    buffers->Declare(3);
    buffers->Declare(1);
    buffers->SetBounds(1, 0x11, 0x12);
    buffers->SetSpace(3, 0x13);
    buffers->SetSize(3, 0x14);
}

// Words, with single bytes marked by a count of their own.
Bytes Golden(std::initializer_list<std::vector<uint32_t>> runs)
{
    Bytes bytes;
    bool areWords = true;
    for (const std::vector<uint32_t>& run : runs) {
        // Low byte first: 0x13 becomes 13 00 00 00 in a run of words, but a single 13 in a run of
        // bytes.
        for (const uint32_t value : run)
            for (uint32_t byte = 0; byte < (areWords ? 4 : 1); ++byte)
                bytes.push_back(static_cast<uint8_t>(value >> 8 * byte));
        areWords = !areWords;
    }
    return bytes;
}

TEST(DeclarationStream, StoresEachFieldInItsPlace)
{
    constexpr uint32_t kNone = CShaderFiniteDecl::kUndeclared;
    const Buffers buffers(4);
    DeclareTwo(buffers);
    // A count of 4 records, then four words for each register: lower and upper bound, space, size.
    // Register 1 fills the second group, register 3 the last.
    const std::vector<uint32_t> records = {4, 0, 0, 0, 0, 0x11, 0x12, 0, 0, 0, 0, 0, 0, 0, 0, 0x13, 0x14};
    std::vector<uint32_t> order = {kNone, 1, kNone, 0};
    order.insert(order.end(), records.begin(), records.end());
    EXPECT_EQ(buffers.Store(), Golden({{1, 3, 4, 2}, {0, 1}, order}));

    buffers->Compress();
    std::vector<uint32_t> ranks = {kNone, 0, kNone, 1};
    ranks.insert(ranks.end(), records.begin(), records.end());
    // The first byte is now 1 and the list {1, 3} follows it. The index words turn from order of
    // declaration into rank by number.
    EXPECT_EQ(buffers.Store(), Golden({{1, 3, 4, 2}, {1}, {1, 3}, {1}, ranks}));
}

TEST(DeclarationStream, BringsDeclarationsBack)
{
    const struct
    {
        const char* name;
        void (*change)(CShaderConstantBufferDecl&);
    } kStates[] = {
        {"as declared", [](CShaderConstantBufferDecl&) {}},
        {"compressed", [](CShaderConstantBufferDecl& buffers) { buffers.Compress(); }},
        {"changed since",
         [](CShaderConstantBufferDecl& buffers) { buffers.UnDeclare(1), buffers.Declare(2); }},
    };
    const Buffers source;
    DeclareTwo(source);
    for (const auto& [name, change] : kStates) {
        SCOPED_TRACE(name);
        // Changes add up on the one source, so the third state starts from the compressed one and
        // its order in the table matters.
        change(*source.declaration);
        const Bytes bytes = source.Store();
        Buffers copy;
        // Loading has to replace what the target held, so register 9 must be gone afterwards.
        copy->Declare(9);
        ASSERT_EQ(copy.Load(bytes), ErrorCode::Success);
        EXPECT_EQ(copy->GetCount(), 2u);
        EXPECT_FALSE(copy->IsDeclared(9));
        EXPECT_EQ(copy->GetUBound(1), 0x12u);
        EXPECT_EQ(copy->GetSize(3), 0x14u);
        if (source->GetListOfDeclared())
            copy->Compress(); // down to the same number of records
        EXPECT_EQ(copy.Store(), bytes);
    }
}

TEST(DeclarationStream, StoresResourceRecordsApart)
{
    CShaderResourceDecl* resources = nullptr;
    ASSERT_EQ(CShaderResourceDecl::Create(128, resources), ErrorCode::Success);
    resources->Declare(0);
    resources->SetStride(0, 7);
    const Bytes section = Store([&](ByteWriter& stream) {
        EXPECT_EQ(WriteFiniteDecl(resources, stream), ErrorCode::Success);
        WriteResourceDeclRecords(resources, stream);
    });
    // Header, two marker bytes, one index word (the highest declared number is 0), the record
    // count, and 128 records of 32 bytes.
    EXPECT_EQ(section.size(), 4 * 4 + 2 + 4 + 4 + 128 * 32u);
    EXPECT_EQ(Store([](ByteWriter& stream) { WriteResourceDeclRecords(nullptr, stream); }), Bytes(4));
    ByteWriter measure;
    EXPECT_EQ(WriteFiniteDecl(nullptr, measure), ErrorCode::Failure);
    CShaderResourceDecl::Delete(resources);

    // Records come back whatever the maximum of the declaration that takes them.
    ASSERT_EQ(CShaderResourceDecl::Create(1, resources), ErrorCode::Success);
    ByteReader absent(section.data(), section.size());
    EXPECT_FALSE(Ok(ReadResourceDecl(*resources, false, absent)));
    EXPECT_EQ(resources->GetCount(), 0u);
    ByteReader stream(section.data(), section.size());
    EXPECT_EQ(ReadResourceDecl(*resources, true, stream), ErrorCode::Success);
    EXPECT_EQ(stream.Left(), 0u);
    EXPECT_EQ(resources->GetResourceDeclSize(), 128u);
    EXPECT_EQ(resources->GetResourceStride(0), 7u);
    CShaderResourceDecl::Delete(resources);
}

TEST(DeclarationStream, RefusesWhatIsCutShortOrLies)
{
    const Buffers source(4);
    DeclareTwo(source);
    source->Compress();
    const Bytes whole = source.Store();
    Buffers target;
    target->Declare(5);
    const Bytes before = target.Store();
    // Tries each proper prefix, from empty to one byte short; a refused load must leave register 5
    // and the rest of the target as they were.
    for (size_t size = 0; size < whole.size(); ++size) {
        ASSERT_FALSE(Ok(target.Load(Bytes(whole.begin(), whole.begin() + static_cast<ptrdiff_t>(size)))));
        ASSERT_EQ(target.Store(), before);
    }

    // Damage is refused or harmless: whatever was read can be used and stored again.
    std::mt19937 random(1);
    for (int round = 0; round < 20000; ++round) {
        Bytes damaged = whole;
        // One to three bytes change; about half of the new values lie in 0 to 4, close to real
        // counts, markers and register numbers.
        for (uint32_t changes = 1 + random() % 3; changes != 0; --changes)
            damaged[random() % damaged.size()] = static_cast<uint8_t>(random() % 2 ? random() : random() % 5);
        Buffers taken;
        if (!Ok(taken.Load(damaged)))
            continue;
        uint32_t declared = 0;
        for (uint32_t number = 0; number < taken->GetMaxRegisters() && number < 64; ++number)
            declared += taken->IsDeclared(number);
        ASSERT_EQ(declared, taken->GetCount());
        taken->UnDeclare(taken->GetMaxNumber());
        taken->Declare(0);
        taken.Store();
    }
}

TEST(DeclarationStream, SurvivesEveryFailedAllocation)
{
    const Buffers source(4);
    DeclareTwo(source);
    source->Compress();
    const Bytes whole = source.Store();
    const uint64_t failures = ForEachAllocationFailure([&] {
        CShaderConstantBufferDecl* declaration = nullptr;
        if (!Ok(CShaderConstantBufferDecl::Create(1, declaration)))
            return;
        ByteReader stream(whole.data(), whole.size());
        const ErrorCode status = ReadConstantBufferDecl(*declaration, true, stream);
        // Either both registers arrive or none: a read that runs out of memory must not leave a
        // half-filled declaration.
        ASSERT_EQ(declaration->GetCount(), Ok(status) ? 2u : 0u);
        CShaderConstantBufferDecl::Delete(declaration);
    });
    EXPECT_GT(failures, 4u);
}

} // namespace
} // namespace OXA
