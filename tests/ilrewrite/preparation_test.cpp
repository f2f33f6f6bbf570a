/*
 * Prepares small IL programs, or runs single steps of the preparation on them, and checks the
 * status, text or behaviour that results. The structure tests compare functions as text, with a
 * line of two dashes between them. Others interpret a program before Prepare and again afterwards,
 * because Prepare changes it in place, and demand the same result. The tests that let allocations
 * fail prepare the same shader twice, which holds the code to one rule: a preparation begins anew
 * and builds on nothing that an earlier one left half done.
 */
#include "il/declarations_functions.h"
#include "ilrewrite/rewrites.h"
#include "shared/allocation_failure.h"
#include "shared/environment.h"
#include "shared/il_interpreter.h"
#include "shared/il_shader.h"
#include "shared/random_il.h"

namespace OXA {
namespace {

using TestTools::Behaviour;
using TestTools::ILShader;
using TestTools::Lines;
using TestTools::TestShader;
using TestTools::TestShaderSetup;
using enum COMPILER_CLIENT_TYPE;

// The compiler is taken from the shader itself, so a test that sets another one there prepares for
// that one from then on.
ErrorCode Prepare(CShader& shader) { return shader.compiler->PrepareShader(shader); }

// A Return at the outer level ends a function, and what follows up to the next label belongs to
// none and is dropped: "Move r0 = v0" disappears behind the first Return, while the code from
// Label #7 on becomes a second function. A Return inside a loop ends nothing, since the loop is
// still open.
TEST(ProgramStructure, CutsProgramsIntoFunctions)
{
    struct Case
    {
        const char* name;
        const char* program;
        // The expected text, main program first. EndProgram is not part of it.
        const char* functions;
    };
    for (const Case& c : {
             Case{"main only", R"(Move r0 = v0
                                  EndProgram)",
                  "Move r0 = v0"},
             Case{"without an end", "Move r0 = v0", "Move r0 = v0"},
             Case{"code behind the end", R"(Move r0 = v0
                                            EndProgram
                                            Move r1 = v0)",
                  "Move r0 = v0"},
             Case{"code behind a return", R"(
                 Return
                 Move r0 = v0
                 Label #7
                 Move r1 = v0
                 Return
                 EndProgram)",
                  R"(Return
                     --
                     Label #7
                     Move r1 = v0
                     Return)"},
             Case{"return in a loop", R"(Loop
                                         Return
                                         EndLoop
                                         Return)",
                  R"(Loop
                     Return
                     EndLoop
                     Return)"},
         })
        EXPECT_EQ(ILShader(c.program).Split().Text(), Lines(c.functions)) << c.name;
}

// The status alone decides here. Each construct needs the end of its own kind before its function
// is over: EndLoop closes a RepeatLoop but not a WhileLoop, an If has one Else at most, and a Case
// can't stand in an If within its Switch. In the case whose If returns on both sides nothing
// reaches the end of the function, so it needs no Return behind EndIf.
TEST(ProgramStructure, RefusesWhatIsNotClosed)
{
    struct Case
    {
        const char* program;
        bool isWhole;
    };
    for (const Case& c : {
             Case{R"(Continue
                     Loop
                     Continue
                     Return)",
                  false},
             Case{R"(Loop
                     Continue
                     EndIf
                     EndLoop)",
                  false},
             Case{R"(Loop
                     Move r0 = v0)",
                  false},
             Case{R"(If.Zero r0.x
                     Else
                     Else
                     EndIf)",
                  false},
             Case{R"(WhileLoop r0.x
                     EndLoop)",
                  false},
             Case{"EndLoop", false},
             Case{R"(Switch r0.x
                     Default
                     If.Zero r1.x
                     Case 3
                     EndIf
                     EndSwitch)",
                  false},
             // A function that runs on into the next one
             Case{R"(Call #0
                     Return
                     Label #0
                     Move r0 = v0)",
                  false},
             Case{R"(Return
                     InterfaceBodyLabel #0
                     Return)",
                  false},
             Case{R"(Call #0
                     Return
                     Label #0
                     If.Zero r0.x
                     Return
                     Else
                     Return
                     EndIf)",
                  true},
             Case{R"(RepeatLoop
                     Break
                     EndLoop)",
                  true},
         }) {
        SCOPED_TRACE(c.program);
        ILShader shader(c.program);
        EXPECT_EQ(Prepare(shader), c.isWhole ? ErrorCode::Success : ErrorCode::Failure);
    }
}

// Two function tables name the same body #5. For Direct3D10 the split must give the second table a
// body of its own, which gets the next number, 6. For OpenCL the same program has to be refused.
TEST(ProgramStructure, CopiesSharedBodies)
{
    const char* const program = R"(Return
                                   InterfaceBodyLabel #5
                                   InterfaceBodyReturn)";
    for (COMPILER_CLIENT_TYPE client : {Direct3D10, OpenCL}) {
        ILShader shader(program, {.client = client});
        const uint32_t body = 5, tables[] = {0, 1};
        shader.Program().functionBodies->Declare(body);
        // Both tables have one entry, and it is the same body in each, which is what forces the
        // copy.
        for (uint32_t table : tables)
            ASSERT_TRUE(shader.Program().DeclareFunctionTable(table, 1, &body));
        ASSERT_TRUE(shader.Program().DeclareInterface(0, 1, 1, 2, tables));
        EXPECT_EQ(Ok(SplitFunctions(shader)), client == Direct3D10);
        if (client == Direct3D10) {
            EXPECT_EQ(shader.Text(), Lines(R"(Return
                                              --
                                              InterfaceBodyLabel #5
                                              InterfaceBodyReturn
                                              --
                                              InterfaceBodyLabel #6
                                              InterfaceBodyReturn)"));
        }
    }
}

// Those that are still called.
TEST(ProgramStructure, ConvertsSubroutines)
{
    // Only Label #3 is called by nobody, so it is missing from the result, and its call of #2 goes
    // with it. Function #2 stays because #1 calls it, and each converted return carries the number
    // of its function.
    ILShader shader(R"(Call #1
                       Return
                       Label #3
                       Call #2
                       Return
                       Label #1
                       Call #2
                       Return
                       Label #2
                       Return)");
    shader.Split();
    EXPECT_EQ(BuildCallGraph(shader), ErrorCode::Success);
    EXPECT_EQ(ConvertSubroutines(shader), ErrorCode::Success);
    EXPECT_EQ(shader.Text(), Lines(R"(Kind5FunctionCall #1
                                      Return
                                      --
                                      Kind5FunctionLabel #1
                                      Kind5FunctionCall #2
                                      Kind5FunctionReturn #1
                                      --
                                      Kind5FunctionLabel #2
                                      Kind5FunctionReturn #2)"));
    // The converted function must still be found by its old number, now as a shared one.
    EXPECT_NE(shader.Program().FindFunction(ILFunctionKind::Shared, 1), nullptr);

    const char* const recursive = R"(Call #1
                                     Return
                                     Label #1
                                     Call #1
                                     Return)";
    // Neither conditional calls nor conditional returns can be converted, nor can a function that
    // calls itself. The call graph is still built for all three, so the refusal has to come from
    // the conversion.
    for (const char* program : {"CallConditional.Zero r0.x #1", "ReturnConditional.Zero r0.x", recursive}) {
        ILShader refused(program);
        refused.Split();
        EXPECT_EQ(BuildCallGraph(refused), ErrorCode::Success);
        EXPECT_EQ(ConvertSubroutines(refused), ErrorCode::Failure) << program;
    }
}

// An instruction without an index gets that of the one before it plus one, and an index that is
// there stays, even if it is lower: 7, none, none, 3 becomes 7, 8, 9, 3.
TEST(ProgramStructure, NumbersInstructionsOn)
{
    constexpr uint32_t kNone = CShaderInstruction::kNoILInstructionIndex;
    ILShader shader(R"(Move r0 = v0
                       Move r1 = v0
                       Move r2 = v0
                       Move r3 = v0)");
    CShaderInstructionList& main = *shader.Program().mainProgram;
    const uint32_t indices[] = {7, kNone, kNone, 3}, expected[] = {7, 8, 9, 3};
    for (uint32_t i = 0; i < 4; ++i)
        main.GetInstruction(i)->SetILInstructionIndex(indices[i]);
    EXPECT_EQ(FillILInstructionIndices(shader), ErrorCode::Success);
    for (uint32_t i = 0; i < 4; ++i)
        EXPECT_EQ(main.GetInstruction(i)->GetILInstructionIndex(), expected[i]);
}

TEST(Preparation, KeepsWhatProgramsDo)
{
    const uint32_t first = TestTools::NumberFrom("FIRST", 100);
    // The seed picks the controls as well as the program: predication limits of 0, 3, 6 or 9 and
    // unroll factors of 1 to 3. Seed 101, for example, sets a limit of 3 and a factor of 3. By
    // default seeds 100 to 139 run, each with all five setups.
    for (uint32_t seed = first; seed < first + TestTools::NumberFrom("PROGRAMS", 40); ++seed) {
        for (const TestShaderSetup& setup :
             {TestShaderSetup{.client = OpenGL},
              {.client = Direct3D9},
              {.stage = SHADER_TYPE::Pixel, .family = RenderCoreFamily::FamC},
              {.stage = SHADER_TYPE::Pixel, .client = Direct3D12, .family = RenderCoreFamily::FamB},
              {.stage = SHADER_TYPE::Compute, .client = OpenCL, .family = RenderCoreFamily::FamD}}) {
            const RefPtr<TestShader> shader = TestShader::Create(setup);
            // Off unless the client asks for them.
            const auto set = [&shader](CompileControl control, uint32_t value) {
                EXPECT_EQ(shader->SetCompileControl(static_cast<uint32_t>(control), value),
                          ErrorCode::Success);
            };
            set(CompileControl::PredicationLimit, seed % 4 * 3);
            set(CompileControl::PartialUnrollFactor, 1 + seed % 3);
            SShaderILState& program = *shader->program;
            // Recursion is written only for these two clients, and there only for odd seeds, so
            // that both kinds of program occur.
            const bool mayRecur = setup.client == OpenGL || setup.client == Direct3D10;
            TestTools::WriteRandomProgram(program, seed,
                                          {.hasRecursion = mayRecur && seed % 2, .depth = seed % 3});
            // Behaviour and text have to be taken now, since Prepare overwrites the program. The
            // text serves the failure message.
            const std::string before = Behaviour(program);
            const std::string text = TestTools::TextOf(*program.mainProgram);
            ASSERT_EQ(Prepare(*shader), ErrorCode::Success);
            const std::string after = TestTools::TextOfFunctions(program);
            ASSERT_EQ(Behaviour(program), before) << seed << "\n" << text << "---- became\n" << after;

            // Each compile prepares its shader again.
            ASSERT_EQ(Prepare(*shader), ErrorCode::Success);
            // A second preparation must arrive at the same text. If it started from the rewritten
            // functions instead, rewrites such as unrolling could apply twice.
            EXPECT_EQ(TestTools::TextOfFunctions(program), after);
        }
    }
}

// Behind the constants that the client declared, as far as its registers go.
TEST(Preparation, PushesConstantsIntoFreeRegisters)
{
    // Both setups ask for pushed constants, but only the OpenCL one gets them: its cb1[2] becomes
    // c72, behind the declared c70. In the default setup the read from the buffer has to stay.
    for (const TestShaderSetup& setup :
         {TestShaderSetup{}, {.stage = SHADER_TYPE::Compute, .client = OpenCL}}) {
        ILShader shader("StoreRaw u1 = 0, cb1[2]\nEndProgram", setup);
        shader.Program().constantRegisters->Declare(70);
        EXPECT_EQ(shader.shader->SetCompileControl(static_cast<uint32_t>(CompileControl::PushConstants), 1),
                  ErrorCode::Success);
        EXPECT_EQ(Prepare(shader), ErrorCode::Success);
        EXPECT_EQ(shader.Text(),
                  Lines(setup.client == OpenCL ? "StoreRaw u1 = 0, c72" : "StoreRaw u1 = 0, cb1[2]"));
    }
}

// The next attempt begins anew, and either fails or finds the whole program.
TEST(Preparation, ReportsTheLackOfMemory)
{
    // This has an array, a loop, a conditional return and a call, so that many steps have
    // something to allocate. r2.x goes 1, 2, 3, 4 and the program returns at 4, after three calls
    // of #1.
    const char* const text = R"(
        Move x0[1] = v0
        MultiplyFloat r1 = x0[1], c0
        AddFloat r1 = r1, v1
        Move r2.x = 0
        Loop
            AddInt r2.x = r2.x, 1
            CompareInt.Greater r3.x = r2.x, 3
            ReturnConditional.NonZero r3.x
            Call #1
        EndLoop
        Return
        Label #1
        AddFloat o1 = o1, r1
        Return
        EndProgram
    )";
    // Each attempt needs a shader that no earlier failure has touched.
    const auto create = [&] { return std::make_unique<ILShader>(text, TestShaderSetup{.client = OpenGL}); };
    const std::string expected = Behaviour(*create());
    uint32_t failures = 0;
    // Each round lets the failure come one allocation later. The loop ends with the first
    // preparation that gets through without meeting it.
    for (uint64_t allowed = 0;; ++allowed) {
        const std::unique_ptr<ILShader> shader = create();
        ErrorCode status;
        bool happened;
        {
            // The braces end the failure's life before the second Prepare and the interpreter run,
            // which need memory again.
            TestTools::FailAllocation failure(allowed);
            status = Prepare(*shader);
            happened = failure.Happened();
        }
        if (!happened)
            break;
        // A failed allocation need not fail the preparation, so successes are not counted. They
        // are still held to the expected behaviour below.
        failures += !Ok(status);
        // Declarations may stay as long as they were.
        if (Ok(status) || Ok(Prepare(*shader))) {
            EXPECT_EQ(Behaviour(*shader), expected) << allowed;
        }
    }
    // Makes sure that the failure was really reported at many places, as the loop would also pass
    // if each were swallowed.
    EXPECT_GT(failures, 20u);
}

// Runtimes of OpenCL may go on with another GPU then, which keeps fewer arrays in registers.
TEST(Preparation, BeginsAnewForAnotherGPU)
{
    // The array x0 is written at an index known only at run time and read at constant ones, so it
    // stays a real array whose place depends on the GPU.
    const auto create = [](const TestShaderSetup& setup) {
        constexpr uint32_t kSize = 4; // for which there is room
        auto shader = std::make_unique<ILShader>(R"(Move r0.x = v1.x
                                                    Move x0[r0.x] = v0
                                                    If.NonZero r0.x
                                                    Move o1 = x0[1]
                                                    EndIf
                                                    Move o2 = x0[2]
                                                    EndProgram)",
                                                 setup);
        shader->Program().indexedTemporaries->SetArraySize(0, kSize);
        return shader;
    };
    // Gives the number of marked arrays for each row of the declaration type, which tells where
    // preparation has decided to keep them.
    const auto marks = [](const ILShader& shader) {
        std::array<uint32_t, SShaderIndexedTempDeclType::kRows> counts;
        for (uint32_t row = 0; row < counts.size(); ++row)
            counts[row] = shader.Program().indexedTemporaries->GetMarkedCount(row);
        return counts;
    };
    TestShaderSetup setup = {.stage = SHADER_TYPE::Compute, .client = OpenCL};
    // This has to be created before the family is changed below, because it stands for the first
    // GPU.
    const RefPtr<CShaderCompiler> compiler = TestShader::CreateCompiler(setup);
    const auto fresh = create(setup);
    ASSERT_EQ(Prepare(*fresh), ErrorCode::Success);
    setup.family = RenderCoreFamily::FamC;
    const auto other = create(setup);
    ASSERT_EQ(Prepare(*other), ErrorCode::Success);
    // The two GPUs must decide differently, or marks left over from the wrong one could not be
    // noticed.
    ASSERT_NE(marks(*other), marks(*fresh));
    bool isRefused = true;
    // Runs until a preparation meets no failure. The flag is set inside, so that last round is
    // still carried out.
    for (uint64_t allowed = 0; isRefused; ++allowed) {
        const auto shader = create(setup);
        {
            const TestTools::FailAllocation failure(allowed);
            (void)Prepare(*shader);
            isRefused = failure.Happened();
        }
        // A packed program has been prepared to its end, so there is no broken attempt to begin
        // anew from.
        if (shader->Program().isPacked)
            continue;
        // From here on the shader belongs to the first GPU. Its marks must equal those of a shader
        // that never saw the other one.
        shader->shader->compiler = compiler.Get();
        ASSERT_EQ(Prepare(*shader), ErrorCode::Success);
        EXPECT_EQ(marks(*shader), marks(*fresh)) << allowed;
    }
}

// isPacked must stay unset after a failure. An empty program shows that success alone doesn't set
// it either, so code that needs a packed program has to ask for the flag.
TEST(Preparation, FailsForProgramsThatNameWhatTheyDoNotHave)
{
    ILShader shader(R"(Move r200 = v0
                       EndProgram)");
    EXPECT_EQ(Prepare(shader), ErrorCode::Failure);
    EXPECT_FALSE(shader.Program().isPacked);

    ILShader empty("");
    EXPECT_EQ(Prepare(empty), ErrorCode::Success);
    EXPECT_FALSE(empty.Program().isPacked);
}

} // namespace
} // namespace OXA
