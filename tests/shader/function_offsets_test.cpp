/*
 * Checks how the chosen function tables become offsets in the buffer that interface calls read.
 * MakeShader builds a small program with tables and interfaces, CVFuncOffsets::Create takes the
 * layout from it, and UpdateCallBuffer writes the offsets for a list of chosen tables. Two further
 * tests repeat creation under failing allocations.
 */
#include "shader/function_offsets.h"

#include "driver/output_record.h"
#include "il/declarations_functions.h"
#include "shared/allocation_failure.h"
#include "shared/test_shader.h"

#include <gmock/gmock.h>

#include <map>
#include <vector>

namespace OXA {
namespace {

using namespace TestTools;
using testing::ElementsAre;
using testing::Pair;

// Two types that implement an interface of two methods; an array of two of it and a single one.
RefPtr<TestShader> MakeShader()
{
    // Returns null if the shader or one of its declarations fails, so the tests that make
    // allocations fail can stop early.
    RefPtr<TestShader> shader = TestShader::Create();
    if (!shader)
        return nullptr;
    SShaderILState& program = *shader->program;
    for (uint32_t body = 0; body < 4; ++body)
        program.functionBodies->Declare(body);
    // Table 4 gets bodies 0 and 1, table 7 gets bodies 2 and 3. The single interface takes one
    // type from the same list, so it knows table 4 alone.
    const uint32_t bodies[] = {0, 1, 2, 3}, both[] = {4, 7};
    const bool done =
        program.DeclareFunctionTable(4, 2, bodies) && program.DeclareFunctionTable(7, 2, bodies + 2) &&
        program.DeclareInterface(0, 2, 2, 2, both) && program.DeclareInterface(2, 1, 2, 1, both);
    if (!done)
        return nullptr;
    // Each offset tells where it came from: 701 is method 1 of table 7.
    for (uint32_t table : both) // as the finished kernel leaves them
        for (uint32_t method = 0; method < 2; ++method)
            program.functionTables->FindTable(table)->slots[method][0] = table * 100 + method;
    return shader;
}

// Leaves out zeros, which works because none of the offsets from MakeShader is zero.
std::map<uint32_t, uint32_t> Written(const std::vector<uint32_t>& buffer)
{
    std::map<uint32_t, uint32_t> written;
    for (uint32_t i = 0; i < buffer.size(); ++i)
        if (buffer[i] != 0)
            written[i] = buffer[i];
    return written;
}

TEST(FunctionOffsets, PutTheChosenFunctionsIntoTheCallBuffer)
{
    const auto shader = MakeShader();
    const auto offsets = CVFuncOffsets::Create(*shader->program);
    std::vector<uint32_t> buffer(shader->program->GetInterfaceSlotCount() * 4);
    // The methods of an array lie apart: one after the other for all its elements.
    const uint32_t tables[] = {7, 4, 4};
    EXPECT_TRUE(Ok(offsets->UpdateCallBuffer(buffer.data(), tables)));
    EXPECT_THAT(Written(buffer), ElementsAre(Pair(0, 700), Pair(4, 400), Pair(8, 701), Pair(12, 401),
                                             Pair(16, 400), Pair(20, 401)));

    std::ranges::fill(buffer, 0);
    EXPECT_TRUE(Ok(offsets->UpdateCallBuffer(buffer.data(), {})));
    // Table 9 does not exist, so the first element is skipped without an error and the second
    // still gets its offsets, at 4 and 12.
    const uint32_t unknown[] = {9, 7};
    EXPECT_TRUE(Ok(offsets->UpdateCallBuffer(buffer.data(), unknown)));
    EXPECT_THAT(Written(buffer), ElementsAre(Pair(4, 700), Pair(12, 701)));

    std::ranges::fill(buffer, 0);
    // Table 7 exists but is not among the types of the last interface. That is an error, and the
    // buffer must stay untouched.
    const uint32_t unfit[] = {9, 9, 7, 4}; // the last interface knows one type only
    EXPECT_FALSE(Ok(offsets->UpdateCallBuffer(buffer.data(), unfit)));
    EXPECT_TRUE(Written(buffer).empty());
}

TEST(FunctionOffsets, KnowTypesWithoutMethods)
{
    const auto shader = TestShader::Create();
    // A table with no methods may come with a null list of bodies.
    EXPECT_TRUE(shader->program->DeclareFunctionTable(0, 0, nullptr));
    const auto offsets = CVFuncOffsets::Create(*shader->program);
    ASSERT_TRUE(offsets);
    EXPECT_TRUE(offsets->tables[0].bodies.Empty());
}

// A record without them would let the kernel call whatever its buffer holds.
TEST(FunctionOffsets, BelongToEveryRecordThatIsComplete)
{
    ForEachAllocationFailure([] {
        const auto shader = MakeShader();
        if (!shader)
            return;
        // Cleared first, so functionOffsets is null if filling stops before it is set.
        SCompilerOutputCommon output = {};
        const ErrorCode status = FillCommonOutput(*shader, {}, output);
        // Success and the presence of the offsets must go together, in both directions.
        EXPECT_EQ(Ok(status), output.functionOffsets != nullptr);
        ReleaseCommonOutput(output);
    });
}

TEST(FunctionOffsets, SurviveRunningOutOfMemory)
{
    ForEachAllocationFailure([] {
        const auto shader = MakeShader();
        const auto offsets = shader ? CVFuncOffsets::Create(*shader->program) : nullptr;
        // Creation may fail, but an object that is returned must have its call sites complete.
        EXPECT_TRUE(!offsets || offsets->tables[1].callSites.Size() == 2);
    });
}

} // namespace
} // namespace OXA
