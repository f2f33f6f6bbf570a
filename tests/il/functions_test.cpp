/*
 * Builds small call graphs and function lists and checks what the analysis and the lookups report.
 * The call graph tests create functions, push callees into their call records, run
 * AnalyzeCallDepth on the first function and then read the depth and the marks that it left on the
 * others. The list tests add functions and look them up by number or by index, the last of them
 * while allocations fail.
 */
#include "il/functions.h"

#include "shared/allocation_failure.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace OXA {
namespace {

using namespace TestTools;
using Function = RefPtr<CShaderILFunction>;
constexpr auto kVersion = SHADER_VERSION_TYPE::V3;
constexpr uint32_t kFunctions = 6;

// Functions A to F. A call is written "AB".
struct CallCase
{
    const char* what;
    std::vector<const char*> calls;
    uint32_t depth;        // below A
    std::string recursive; // functions on a cycle of calls
    std::string reaching;  // functions that lead to one
};

// The letter itself is the function number, so 'A' minus 'A' gives the position in the vector and
// NamesWith can turn a number back into a letter.
std::vector<Function> Linked(const CallCase& test)
{
    std::vector<Function> functions;
    for (char name = 'A'; name < static_cast<char>('A' + kFunctions); ++name)
        functions.push_back(CShaderILFunction::Create(kVersion, ILFunctionKind::Subroutine, name, nullptr));
    for (const char* call : test.calls)
        EXPECT_EQ(functions[call[0] - 'A']->Calls().callees.PushBack(functions[call[1] - 'A'].Get()),
                  ErrorCode::Success);
    return functions;
}

// Takes a pointer to the mark, so one helper serves both. Names come out in the order of the
// vector, so the expected strings have to be alphabetical.
std::string NamesWith(bool CShaderILFunction::CallGraph::*mark, const std::vector<Function>& functions)
{
    std::string names;
    for (const Function& function : functions)
        if (function->Calls().*mark)
            names += static_cast<char>(function->Number());
    return names;
}

TEST(CallGraph, KnowsDepthAndRecursion)
{
    using Calls = CShaderILFunction::CallGraph;
    // With cycles, the expected depths are those of a walk in call order in which a call back to a
    // function still being walked adds nothing. In the last case C ends at 0, B and D at 1 and A
    // at 2, although A, D, C, B would be a longer path.
    const CallCase kCases[] = {
        {"no calls", {}, 0, "", ""},
        {"chain", {"AB", "BC"}, 2, "", ""},
        {"two ways, the longer one second", {"AC", "AB", "BC", "CD"}, 3, "", ""},
        {"calls itself", {"AB", "BB"}, 1, "B", "AB"},
        {"main calls itself", {"AA"}, 0, "A", "A"},
        {"cycle through main", {"AB", "BA"}, 1, "AB", "AB"},
        {"callers of a cycle are not on it", {"AB", "BC", "CB", "AD", "DC", "DB"}, 3, "BC", "ABCD"},
        {"callers of callers neither", {"AB", "BC", "CC", "AD", "DB"}, 3, "C", "ABCD"},
        {"cycle closed late", {"AB", "BC", "CB", "BA", "AD", "DC"}, 2, "ABCD", "ABCD"},
    };
    for (const CallCase& test : kCases) {
        SCOPED_TRACE(test.what);
        const std::vector<Function> functions = Linked(test);
        functions[0]->AnalyzeCallDepth();
        EXPECT_EQ(functions[0]->Calls().depthBelow, test.depth);
        EXPECT_EQ(NamesWith(&Calls::recursive, functions), test.recursive);
        EXPECT_EQ(NamesWith(&Calls::reachesRecursion, functions), test.reaching);
        // F appears in no case, so it must stay unmarked.
        EXPECT_FALSE(functions[kFunctions - 1]->Calls().reachable);
    }
}

TEST(CallGraph, WalksChainsOfAnyLength)
{
    // Long enough that a walk with one nested C++ call per function would risk running out of
    // stack.
    constexpr uint32_t kLength = 100'000;
    std::vector<Function> chain;
    for (uint32_t number = 0; number < kLength; ++number) {
        chain.push_back(CShaderILFunction::Create(kVersion, ILFunctionKind::Subroutine, number, nullptr));
        if (number != 0) {
            ASSERT_EQ(chain[number - 1]->Calls().callees.PushBack(chain[number].Get()), ErrorCode::Success);
        }
    }
    chain[0]->AnalyzeCallDepth();
    EXPECT_EQ(chain[0]->Calls().depthBelow, kLength - 1);
}

TEST(FunctionList, FindsFunctionsByNumber)
{
    const RefPtr<CShaderILFunctionList> list = CShaderILFunctionList::Create();
    const auto add = [&](ILFunctionKind kind, uint32_t number) {
        const Function function = CShaderILFunction::Create(kVersion, kind, number, nullptr);
        EXPECT_EQ(list->AddFunction(function), ErrorCode::Success);
        // One reference is the local one and the other is the list's, which keeps the returned raw
        // pointer valid after this lambda ends.
        EXPECT_EQ(function->ReferenceCount(), 2u);
        return function.Get();
    };
    const CShaderILFunction* main = add(ILFunctionKind::Main, 9);
    add(ILFunctionKind::Subroutine, 9);
    const CShaderILFunction* first = add(ILFunctionKind::Subroutine, 2);
    const CShaderILFunction* last = add(ILFunctionKind::Subroutine, 9);
    EXPECT_EQ(list->GetFunction(0), main);
    // Three functions have the number 9, and the one added last wins.
    EXPECT_EQ(list->FindFunction(9), last);
    EXPECT_EQ(list->FindFunction(2), first);
    EXPECT_EQ(first->Index(), 2u);
    for (const uint32_t missing : {0u, 3u, 10u})
        EXPECT_EQ(list->FindFunction(missing), nullptr);
    EXPECT_EQ(list->GetFunction(4), nullptr);
    EXPECT_FALSE(Ok(list->AddFunction(nullptr)));
}

TEST(FunctionList, SurvivesEveryFailedAllocation)
{
    ForEachAllocationFailure([] {
        const RefPtr<CShaderILFunctionList> list = CShaderILFunctionList::Create();
        uint32_t added = 0;
        for (uint32_t number = 0; list && number < 40; ++number) {
            const Function function = CShaderILFunction::CreateVariant(kVersion, 1, number, nullptr);
            // The function may be null here if its own creation failed. AddFunction refuses null,
            // so that case counts as not added and the lookup below must find nothing.
            const bool isIn = Ok(list->AddFunction(function));
            added += isIn;
            ASSERT_EQ(list->FindFunction(number), isIn ? function.Get() : nullptr);
        }
        ASSERT_TRUE(!list || list->Size() == added);
    });
}

} // namespace
} // namespace OXA
