/*
 * Checks the list that owns a shader's instructions through its two states, live objects and one
 * packed block of bytes. Filled builds the usual three-instruction program and StoredForm turns
 * its live instructions into bytes, so a program can be compared before and after Pack and Unpack.
 * The other tests add to a packed program, move instructions between lists, and make allocations
 * fail along the way. Throughout, an operation that fails has to leave the list as it was.
 */
#include "il/program.h"

#include "shared/allocation_failure.h"
#include "shared/il_program.h"

#include <gtest/gtest.h>

#include <malloc.h>
#include <vector>

namespace OXA {
namespace {

using namespace TestTools;
using Program = RefPtr<CShaderInstructionList>;

constexpr auto kVersion = SHADER_VERSION_TYPE::V3;

// Returns a value, so it can only use EXPECT: after a failed add the caller gets a shorter
// program.
Program Filled()
{
    Program program = CShaderInstructionList::Create(kVersion);
    for (const MakeInstruction make : kProgram) {
        CShaderInstruction instruction;
        make(instruction);
        EXPECT_EQ(program->AddInstruction(instruction), ErrorCode::Success);
    }
    return program;
}

std::vector<uint8_t> StoredForm(const CShaderInstructionList& program)
{
    std::vector<uint8_t> bytes;
    for (uint32_t index = 0; index < program.GetInstructionCount(); ++index) {
        const CShaderInstruction* instruction = program.GetInstruction(index);
        // A packed program still reports its count but hands out null, as does a place whose
        // instruction was moved away. The bytes end there.
        if (!instruction)
            break;
        const size_t start = bytes.size();
        // The room is made before writing, and &bytes[start] is valid only if the length is above
        // 0.
        bytes.resize(start + instruction->GetLength());
        EXPECT_EQ(instruction->WriteToStream(&bytes[start], instruction->GetLength()), ErrorCode::Success);
    }
    return bytes;
}

TEST(Program, ComesBackFromItsPackedFormUnchanged)
{
    const Program program = Filled();
    const uint64_t hash = program->HashCode();
    const std::vector<uint8_t> bytes = StoredForm(*program);
    ASSERT_EQ(bytes.size(), 28u + 40u + 12u);
    // A packed program hashes to 0, so the checks below mean something only if the live one
    // doesn't.
    EXPECT_NE(hash, 0u);

    // The second round shows that a program fresh from Unpack can be packed again.
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(program->Pack(), ErrorCode::Success);
        EXPECT_EQ(program->GetInstructionCount(), 3u);
        EXPECT_EQ(program->GetInstruction(0), nullptr);
        EXPECT_TRUE(program->HasPackedInstructions());
        EXPECT_EQ(program->HashCode(), 0u);

        // Not even an index for new instructions may change the ones that come back.
        program->SetCurrentILInstructionIndex(8);
        ASSERT_EQ(program->Unpack(), ErrorCode::Success);
        EXPECT_EQ(program->HashCode(), hash);
        EXPECT_EQ(StoredForm(*program), bytes);
    }
}

TEST(Program, GivesNewInstructionsItsIndexUnlessTheyHaveOne)
{
    const Program program = CShaderInstructionList::Create(kVersion);
    program->SetCurrentILInstructionIndex(7);
    CShaderInstruction move, ret;
    MakeMove(move);
    MakeReturn(ret);
    CShaderInstruction* added = nullptr;
    ASSERT_EQ(program->AddInstructionAndGet(move, added), ErrorCode::Success);
    EXPECT_EQ(added->GetILInstructionIndex(), 7u);
    ASSERT_EQ(program->AddInstructionAndGet(ret, added), ErrorCode::Success);
    // This one came with an index of its own, 3, and the list's 7 must not replace it.
    EXPECT_EQ(added->GetILInstructionIndex(), 3u);

    move.SetDestinationRegister(0, {ILRegister::Input, 0}); // inputs can't be written
    EXPECT_EQ(program->AddInstructionAndGet(move, added), ErrorCode::Failure);
    // The pointer still held the last instruction added, so a refused add has to clear it and not
    // just leave it alone.
    EXPECT_EQ(added, nullptr);
    EXPECT_EQ(program->GetInstructionCount(), 2u);
}

TEST(Program, KeepsWhatIsAddedToAPackedProgram)
{
    const Program program = Filled();
    ASSERT_EQ(program->Pack(), ErrorCode::Success);
    CShaderInstruction ret;
    MakeReturn(ret);
    ASSERT_EQ(program->AddInstruction(ret), ErrorCode::Success);
    // Three in packed form and one live beside them. The next Pack has to join the two, with the
    // newcomer last.
    EXPECT_EQ(program->GetInstructionCount(), 4u);
    ASSERT_EQ(program->Pack(), ErrorCode::Success);
    ASSERT_EQ(program->SerializeInstructions(), ErrorCode::Success);
    ASSERT_EQ(program->Unpack(), ErrorCode::Success);
    ASSERT_EQ(program->GetInstructionCount(), 4u);
    EXPECT_EQ(program->GetInstruction(3)->GetHeader().opcode, ILOpcode::Return);
}

TEST(Program, HandsInstructionsOver)
{
    const Program from = Filled(), to = CShaderInstructionList::Create(kVersion);
    // Makes the instructions ones that Unpack created, not ones that AddInstruction did.
    ASSERT_EQ(from->Pack(), ErrorCode::Success);
    ASSERT_EQ(from->Unpack(), ErrorCode::Success);
    const CShaderInstruction* second = from->GetInstruction(1);

    CShaderInstruction* moved = nullptr;
    ASSERT_EQ(to->MoveInstructionFromAndGet(*from, 1, moved), ErrorCode::Success);
    // The object itself changes hands, without a copy, so pointers to it stay good under the new
    // owner.
    EXPECT_EQ(moved, second);
    EXPECT_EQ(to->GetInstruction(0), second);
    // The place just emptied, the first index past the end, and the largest index there is.
    for (const uint32_t missing : {1u, 3u, ~0u})
        EXPECT_EQ(to->MoveInstructionFrom(*from, missing), CShaderInstructionList::kNoInstruction);
    EXPECT_EQ(to->GetInstructionCount(), 1u);

    // A program with a hole has no stored form, and nothing half-written takes its place.
    EXPECT_FALSE(Ok(from->SerializeInstructions()));
    EXPECT_FALSE(from->HasPackedInstructions());
    EXPECT_FALSE(Ok(from->Pack()));
    // Moving one out leaves a hole and doesn't shift those behind it, and the failed Pack must not
    // have dropped them.
    EXPECT_NE(from->GetInstruction(2), nullptr);
}

TEST(Program, OfAnyLengthLeavesBehindWhatItHandedOver)
{
    constexpr uint32_t kCount = 5000;
    Program from = CShaderInstructionList::Create(kVersion);
    const Program to = CShaderInstructionList::Create(kVersion);
    for (uint32_t i = 0; i < kCount; ++i) {
        CShaderInstruction move;
        move.SetHeader(ILOpcode::Move);
        // The register number records where each instruction came from.
        move.SetDestinationRegister(0, {ILRegister::Temporary, i});
        move.SetSourceRegister(0, {ILRegister::Input, 0});
        ASSERT_EQ(from->AddInstruction(move), ErrorCode::Success);
    }
    ASSERT_EQ(from->Pack(), ErrorCode::Success);
    ASSERT_EQ(from->Unpack(), ErrorCode::Success);
    for (uint32_t i = 0; i < kCount; i += 2)
        ASSERT_EQ(to->MoveInstructionFrom(*from, i), ErrorCode::Success);
    // Released before the moved ones are read, so they must not depend on the old list for their
    // memory. Index 4998 there is 2499 here.
    ReleaseShaderInstructionList(from);
    for (uint32_t i = 0; i < kCount; i += 2)
        ASSERT_EQ(to->GetInstruction(i / 2)->GetDestinationRegister(0).number, i);

    // However many came from there, a new one needs no room for as many.
    const auto inUse = [] {
        const struct mallinfo2 heap = mallinfo2();
        return heap.uordblks + heap.hblkhd;
    };
    const size_t before = inUse();
    CShaderInstruction* added;
    ASSERT_EQ(to->AddNewInstruction(added), ErrorCode::Success);
    // Less than the room of 500 instructions, although 2500 were moved in.
    EXPECT_LT(inUse(), before + kCount / 10 * sizeof(CShaderInstruction));
}

TEST(Program, SurvivesEveryFailedAllocation)
{
    ForEachAllocationFailure([] {
        const Program program = CShaderInstructionList::Create(kVersion);
        if (!program)
            return;
        uint32_t count = 0;
        for (const MakeInstruction make : kProgram) {
            CShaderInstruction instruction;
            make(instruction);
            // Counts only the adds that succeeded; the list must agree, so a failed one leaves no
            // trace.
            count += Ok(program->AddInstruction(instruction));
        }
        // Read right after the call whatever its outcome, so AddNewInstruction has to set it on
        // failure too.
        CShaderInstruction* added;
        count += Ok(program->AddNewInstruction(added));
        if (added)
            MakeReturn(*added);
        ASSERT_EQ(program->GetInstructionCount(), count);

        const uint64_t hash = program->HashCode();
        const bool isPacked = Ok(program->Pack());
        // Pack either finishes or changes nothing: the hash is 0 or still the old one.
        ASSERT_EQ(program->HashCode(), isPacked ? 0 : hash);
        // Also called when Pack failed and there is nothing to unpack, which has to count as
        // success.
        const bool isUnpacked = Ok(program->Unpack());
        // A failed Unpack must keep the packed bytes, or the second try would have nothing to work
        // from.
        ASSERT_TRUE(isUnpacked || Ok(program->Unpack())); // the second time there is memory
        ASSERT_EQ(program->HashCode(), hash);
    });
}

} // namespace
} // namespace OXA
