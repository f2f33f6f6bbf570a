// Calls, returns, arrays and outputs.
#include "ilrewrite/ordered_accesses.h"
#include "ilrewrite/rewrites.h"
#include "shared/il_shader.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::ElementsAre;
using TestTools::ILShader;
using TestTools::Lines;

// Runs single rewrites on small programs written as text and compares the text, the declarations
// or the marks that come out. ILShader takes the text, and Split divides it into the functions on
// which the passes work. Declarations that a pass relies on, such as function tables or consumed
// outputs, are made on the program state before the split. In the expected texts r10 and above are
// temporaries that a pass has added, and -- stands between functions.
TEST(CallGraph, KnowsDepthsAndCallSites)
{
    ILShader shader(R"(
        Call #1
        Call #1
        Return
        Label #1
        Call #2
        Return
        Label #2
        Return
        Label #3
        Call #3
        Call #2
        Return
    )");
    shader.Split();
    SShaderILState& program = shader;
    // A second run starts over.
    for (int run = 0; run < 2; ++run) {
        ASSERT_EQ(BuildCallGraph(program), ErrorCode::Success);
        const auto calls = [&](uint32_t f) -> CShaderILFunction::CallGraph& {
            return program.functions[0]->GetFunction(f)->Calls();
        };
        EXPECT_EQ(calls(0).depthBelow, 2u);
        // Two calls of the same function make one callee, while callSites counts both.
        EXPECT_EQ(calls(0).callees.Size(), 1u);
        EXPECT_EQ(calls(1).callSites, 2u);
        EXPECT_EQ(calls(2).callSites, 1u); // nobody calls the third one
        // Callers include function 3, although nothing reaches it; callSites leaves its call out.
        EXPECT_EQ(calls(2).callers.Size(), 2u);
        EXPECT_TRUE(calls(2).reachable);
        EXPECT_FALSE(calls(3).reachable);
    }
}

// The graph can't know which table a selector picks at run time, so it takes method 1 of both:
// body 5 from the first table and 6 from the second. The main program then has two callees and a
// depth of one.
TEST(CallGraph, FollowsInterfacesToAllTheirBodies)
{
    const char* const program = R"(
        InterfaceCall 0, 1 #0
        Return
        InterfaceBodyLabel #5
        InterfaceBodyReturn
        InterfaceBodyLabel #6
        InterfaceBodyReturn
    )";
    for (bool isComplete : {true, false}) {
        ILShader shader(program);
        SShaderILState& state = shader;
        // In the incomplete case the second table names body 7, which has no label in the program,
        // so BuildCallGraph has to fail.
        const uint32_t bodies[2][2] = {{5, 5}, {5, isComplete ? 6u : 7u}};
        const uint32_t tables[] = {0, 1};
        for (uint32_t table : tables)
            ASSERT_TRUE(state.DeclareFunctionTable(table, 2, bodies[table]));
        ASSERT_TRUE(state.DeclareInterface(0, 1, 2, 2, tables));
        shader.Split();
        EXPECT_EQ(Ok(BuildCallGraph(state)), isComplete);
        if (isComplete) {
            EXPECT_EQ(state.GetMainFunction()->Calls().callees.Size(), 2u);
            EXPECT_EQ(state.GetMainFunction()->Calls().depthBelow, 1u);
        }
    }
}

struct Case
{
    const char* name;
    const char* before;
    const char* after;
};

// An early return becomes a break out of a RepeatLoop around the whole body, which
// EndRepeatLoop.Zero 0 lets run just once. Inside another loop or a switch a break gets no further
// than that construct, so r10.x is set to 1 first and tested behind it to leave the RepeatLoop
// too. A conditional return sets r10.x under its own condition, hence the predicated Move. A
// single return at the end needs none of this.
TEST(StructuredReturns, LeaveOneReturnAtTheEnd)
{
    for (const Case& c : {
             Case{"plain", R"(Move r0 = v0
                              Return)",
                  R"(Move r0 = v0
                     Return)"},
             Case{"conditional", R"(ReturnConditional.Zero r1.x
                                    Move r0 = v0
                                    Return)",
                  R"(RepeatLoop
                     BreakConditional.Zero r1.x
                     Move r0 = v0
                     EndRepeatLoop.Zero 0
                     Return)"},
             Case{"in a loop", R"(
                 Loop
                     If.Zero r1.x
                         Return
                     EndIf
                 EndLoop
                 Return)",
                  R"(Move r10.x = 0
                     RepeatLoop
                     Loop
                     If.Zero r1.x
                     Move r10.x = 1
                     Break
                     EndIf
                     EndLoop
                     BreakConditional.NonZero r10.x
                     EndRepeatLoop.Zero 0
                     Return)"},
             Case{"under a predicate", R"(
                 Switch r0.x
                 Default
                     ReturnConditional.Zero p0.y
                 EndSwitch
                 Return)",
                  R"(Move r10.x = 0
                     RepeatLoop
                     Switch r0.x
                     Default
                     (!p0.y) Move r10.x = 1
                     BreakConditional.Zero p0.y
                     EndSwitch
                     BreakConditional.NonZero r10.x
                     EndRepeatLoop.Zero 0
                     Return)"},
         }) {
        SCOPED_TRACE(c.name);
        ILShader shader(c.before);
        shader.Split();
        EXPECT_EQ(StructureReturns(shader), ErrorCode::Success);
        EXPECT_EQ(shader.Text(), Lines(c.after));
    }

    // Other functions begin with their label.
    ILShader shader(R"(Return
                       InterfaceBodyLabel #4
                       InterfaceBodyReturnConditional.Zero r1.x
                       InterfaceBodyReturn)");
    // The main program already ends in its one return and stays as it is. In the body the loop
    // opens behind the label, and the last return keeps its interface form.
    shader.Split();
    EXPECT_EQ(StructureReturns(shader), ErrorCode::Success);
    EXPECT_EQ(shader.Text(), Lines(R"(Return
                                      --
                                      InterfaceBodyLabel #4
                                      RepeatLoop
                                      BreakConditional.Zero r1.x
                                      EndRepeatLoop.Zero 0
                                      InterfaceBodyReturn)"));
}

// x0 is reached by constant indices only, so each element in use gets a register: x0[3] becomes
// r10 and x0[0] becomes r11. Function #1 must read the same r10, since the main program wrote the
// element. One access through r0.x is enough to keep x1 an array, its constant access included.
TEST(ScalarizedArrays, BecomeTemporariesUnlessTheyAreIndexed)
{
    ILShader shader(R"(
        Move x0[3] = v0
        Move x1[1] = x0[0]
        Move r1 = x1[r0.x]
        Call #1
        Return
        Label #1
        Move r2 = x0[3].yxzw
        Return
    )");
    shader.Split();
    EXPECT_EQ(ScalarizeConstantIndexedTemps(shader), ErrorCode::Success);
    EXPECT_EQ(shader.Text(), Lines(R"(Move r10 = v0
                                      Move x1[1] = r11
                                      Move r1 = x1[r0.x]
                                      Call #1
                                      Return
                                      --
                                      Label #1
                                      Move r2 = r10.yxzw
                                      Return)"));
    EXPECT_FALSE(shader.Program().indexedTemporaries->IsDeclared(0));
    EXPECT_TRUE(shader.Program().indexedTemporaries->IsDeclared(1));

    // No more elements than fit into a kernel, unless the array stays.
    ILShader tooLong("Move x0[4096] = v0");
    tooLong.Split();
    EXPECT_EQ(ScalarizeConstantIndexedTemps(tooLong), ErrorCode::Failure);
    ILShader staying(R"(Move x0[4096] = v0
                        Move r1 = x0[r0.x])");
    staying.Split();
    EXPECT_EQ(ScalarizeConstantIndexedTemps(staying), ErrorCode::Success);
}

TEST(IndexedRegisters, AreDeclaredAsTheProgramUsesThem)
{
    ILShader shader(R"(
        Move x0[3] = v0
        Move r1.xy = x0[r0.x].zw
        Move x1[r2.x] = o1
        Return
    )");
    SShaderILState& program = shader;
    program.DeclareIndexedInputs(0, 2);
    program.DeclareIndexedOutputs(1, 1);
    program.DeclareIndexedOutputs(3, 3);
    shader.Split();
    EXPECT_EQ(RefineIndexedRegisters(program, true), ErrorCode::Success);
    const CShaderIndexedTempDecl& arrays = *program.indexedTemporaries;
    // The only write goes to element 3, so four elements are enough, whatever r0.x holds.
    EXPECT_EQ(arrays.GetArraySize(0), 4u);
    // The write fills four channels, but only z and w are read.
    EXPECT_EQ(arrays.GetChannelMask(0), SHADER_MASK::Z | SHADER_MASK::W);
    EXPECT_FALSE(arrays.GetKindFlag(0));
    // A write through r2.x may hit any element, so this array can't shrink.
    EXPECT_EQ(arrays.GetArraySize(1), ILShader::kArraySize);
    EXPECT_TRUE(arrays.GetKindFlag(1));
    // No instruction indexes an input or output through a register, so the declared ranges go.
    EXPECT_FALSE(program.inputs->HasIndexing());
    EXPECT_FALSE(program.outputs->HasIndexing());

    // What lies between indexed outputs belongs to them.
    ILShader indexed(R"(Move o1[r0.x] = v0
                        Return)");
    SShaderILState& second = indexed;
    second.DeclareIndexedOutputs(1, 1);
    second.DeclareIndexedOutputs(3, 3);
    indexed.Split();
    EXPECT_EQ(RefineIndexedRegisters(second, true), ErrorCode::Success);
    EXPECT_TRUE(second.outputs->IsIndexed(2));
    EXPECT_FALSE(second.outputs->IsIndexed(0));
}

TEST(UnconsumedOutputs, AreNotWritten)
{
    const char* const program =
        R"(Move o0 = v0
           Move o1 = v1
           Move o2 = v2
           AddFloat o3 = v3, v3
           Return)";
    const auto remove = [](const std::string& text) {
        ILShader shader(text);
        // There is one mask for each set bit of 0b1101, so the second belongs to o2, and o1 has
        // none. The write of o1 therefore vanishes, o2 keeps x and y, and o0 is written in full
        // despite its empty mask.
        const uint32_t channels[] = {0b0000, 0b0011, 0b1111}; // of o0, o2 and o3
        SetConsumedOutputs(shader, 0b1101, channels);
        shader.Split();
        EXPECT_EQ(RemoveUnconsumedOutputs(shader), ErrorCode::Success);
        return shader.Text();
    };
    // The position is for the hardware.
    EXPECT_EQ(remove(program), Lines(R"(Move o0 = v0
                                        Move o2.xy = v2
                                        AddFloat o3 = v3, v3
                                        Return)"));
    // What the program reads back is still computed, in all functions alike.
    EXPECT_EQ(remove(R"(Move o1 = v1
                        Call #1
                        Return
                        Label #1
                        Move o2 = o1
                        Return)"),
              Lines(R"(Move r10 = v1
                       Call #1
                       Return
                       --
                       Label #1
                       Move o2 = r10
                       Return)"));

    ILShader all(program);
    // With everything consumed no channel masks are needed, and each entry comes out with all bits
    // set.
    SetConsumedOutputs(all, kAllOutputsConsumed, nullptr);
    EXPECT_THAT(all.Program().consumedOutputs, testing::Each(0xFFFFFFFF));
}

// Names the ordered stores by their first source operand, in program order. The tests give the
// stores in question different immediates there, so a result such as 0, 8 tells which ones were
// marked. Just the main function is searched.
std::vector<uint32_t> MarkedStores(const ILShader& shader)
{
    std::vector<uint32_t> marked;
    CShaderInstructionList& main = *shader.Program().GetMainFunction()->GetInstructions();
    for (uint32_t i = 0; i < main.GetInstructionCount(); ++i)
        if (main.GetInstruction(i)->GetHeader().scope == ILScope::Ordered)
            marked.push_back(main.GetInstruction(i)->GetSourceImmediateValue(0, 0));
    return marked;
}

// Behind the marker, stores to u2 are requests, which the pass carries out and removes. Without
// the marker the same stores are ordinary writes, so the text must stay as it was and u2 declared.
TEST(ShaderExtensions, CarryOutRequests)
{
    const std::string marker = R"(
        StoreStructured u2.xyz = 0, 76, (2053402998, 1819503720, 1853126757, 0)
        StoreStructured u2.x = 0, 88, 0
    )";
    struct Case
    {
        const char* name;
        const char* requests;
        std::vector<uint32_t> ordered; // the places of stores
        bool keepsView = false;
    };
    // The request's second value decides what is ordered: with 1 it is the stores to u1, even the
    // one before the request, with 200 the store to u0 as well. Stores before Synchronise stay
    // unmarked. In the last case the counter increment begins a new request, so the 5 stored
    // earlier doesn't go with the 10.
    const Case cases[] = {
        {"accesses to one view behind the synchronisation take turns",
         R"(Synchronise
            StoreRaw u1 = 0, r1
            StoreRaw u0 = 4, r1
            StoreStructured u2 = 0, 0, (1, 1, 0, 0)
            StoreRaw u1 = 8, r1)",
         {0, 8}},
        {"all accesses do",
         R"(StoreRaw u1 = 0, r1
            Synchronise
            StoreRaw u0 = 4, r1
            StoreStructured u2 = 0, 0, (1, 200, 0, 0)
            StoreRaw u1 = 8, r1)",
         {4, 8}},
        {"a value stays", "StoreStructured u2.x = 0, 12, 5\nStoreStructured u2.x = 0, 0, 10", {}, true},
        {"a new request has no value yet",
         R"(StoreStructured u2.x = 0, 12, 5
            CounterIncrement r0.x, u2 =
            StoreStructured u2.x = 0, 0, 10)",
         {}},
    };
    for (const Case& c : cases)
        for (const bool isMarked : {true, false}) {
            SCOPED_TRACE(c.name);
            ILShader shader((isMarked ? marker : "") + c.requests, {.stage = SHADER_TYPE::Pixel});
            shader.Program().DeclareUAV(2, SResourceProperties::Structured(864));
            const std::string before = shader.Split().Text();
            EXPECT_EQ(LowerShaderExtensions(shader, nullptr), ErrorCode::Success);
            EXPECT_EQ(MarkedStores(shader), isMarked ? c.ordered : std::vector<uint32_t>());
            const bool hasView = shader.Text().find("u2") != std::string::npos;
            EXPECT_EQ(hasView, c.keepsView || !isMarked);
            EXPECT_EQ(shader.Program().uavs->IsDeclared(2), hasView);
            if (!isMarked) {
                EXPECT_EQ(shader.Text(), before);
            }
        }
}

TEST(OrderedAccesses, AreMarkedToTheEndOfTheBlock)
{
    const char* const program = R"(
        StoreRaw u1 = 0, r1
        If.Zero r0.x
            OrderedAccessBegin
            StoreRaw u1 = 1, r1
            Loop
                StoreStructured u0 = 2, 0, r1
                Break
            EndLoop
        EndIf
        StoreRaw u1 = 3, r1
        Return
    )";
    // The begin stands inside the If, so stores 1 and 2 are marked, the latter in a nested loop
    // and to another view. Store 3 comes after EndIf and is free again.
    ILShader begin(program);
    EXPECT_EQ(MarkAccessesAfterOrderingBegin(begin.Split()), ErrorCode::Success);
    EXPECT_THAT(MarkedStores(begin), ElementsAre(1u, 2u));

    ILShader declared(program);
    // Here the declaration decides: all stores to u1 are marked, before and after the begin, but
    // not store 2 to u0.
    declared.Program().uavs->SetRasterizerOrdered(1, true);
    EXPECT_EQ(MarkRasterizerOrderedAccesses(declared.Split()), ErrorCode::Success);
    EXPECT_THAT(MarkedStores(declared), ElementsAre(0u, 1u, 3u));
}

} // namespace
} // namespace OXA
