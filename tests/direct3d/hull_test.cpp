// What hull shaders of Direct3D 11 and 12 do beside splitting patches: they call subroutines and the client's
// methods, return early, and leave patches as they are.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d12_client.h"
#include "frontend/direct3d_client.h"
#include "frontend/interface_methods.h"
#include "frontend/patches.h"
#include "shared/allocation_failure.h"

namespace OXA::TestTools {
namespace {

using enum OperandType;
using testing::ElementsAre;

// Points of the patches that kInputs brings. Tests that check larger patches count their own.
constexpr uint32_t kPoints = 3;
// Constants begin at this row, and the control points follow at the next even one, with an even
// number of rows each. After one constant, a point p with a single output lies at kConstants + 2 +
// 2 * p; after four, at kConstants + 4 + 2 * p.
constexpr uint32_t kConstants = 2; // rows in front of them

// Compiles one hull shader at a time for the family that is the parameter, and runs it on a
// simulated thread. A test calls Compile first, then Run or Record, which both use the output that
// Compile left.
class Direct3DHull : public testing::TestWithParam<RenderCoreFamily>
{
protected:
    // Without output points the program has phases for the patch alone, and the tests then look at
    // nothing but constants.
    static BytecodeProgram Begin(uint32_t outputPoints = 0)
    {
        BytecodeProgram program(ProgramType::Hull);
        program.DeclarePatches(kPoints, outputPoints);
        return program;
    }
    // With 0 instances neither a count nor the instance's number is declared, so such a phase must
    // not read InputForkInstanceId. Two temporaries are there in both cases.
    static void BeginFork(BytecodeProgram& program, uint32_t instances)
    {
        program.Add(Opcode::HsForkPhase);
        if (instances != 0) {
            program.Add(Opcode::DclHsForkPhaseInstanceCount, {}, {.words = {instances}});
            program.Add(Opcode::DclInput, {MakeOperand(InputForkInstanceId, 0)});
        }
        program.Add(Opcode::DclTemps, {}, {.words = {2}});
    }

    // Frees the last output even if a failed assertion has left the test early.
    ~Direct3DHull() override { client.functions.deleteHullOutput(&output); }

    // May be called again and again. The former output goes first, so references from Record end
    // here.
    bool Compile(BytecodeProgram& program, const SD3D10SignatureSet* signatures = nullptr)
    {
        client.functions.deleteHullOutput(&output);
        return client.functions.compileHullShader(client.compiler, program.Tokens(), signatures, nullptr,
                                                  OPTIMIZER_LEVEL::Default, &output);
    }
    // All families are read through the record of FamA. What only another family has needs a cast
    // to its own type.
    const SCompilerOutputHullShader_FamA& Record() const
    {
        return *reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output);
    }
    // The points differ in what they bring: the first has two registers, the others one, of which
    // only x isn't 0. Results such as {4, 0, 0, 0} thus tell which point was read.
    const ControlPoints kInputs = {.inputs = {{Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}}, {Vec4{2}}, {Vec4{3}}}};
    // Gives the first patch, though some threads work on several. Tests that care for the others
    // call RunHull themselves.
    Rows Run()
    {
        SharedUnits units;
        client.PutConstantBuffers(*output, units);
        // A copy, since the constants of the driver belong to this one output and kInputs serves
        // all runs.
        ControlPoints points = kInputs;
        points.driverConstants = RowsOf(client.GatheredConstants(*output));
        return RunHull(Record(), GetParam(), points, units)[0];
    }

    Direct3DClient client{GetParam()};
    SCompilerOutputCommon* output = nullptr;
};

// Three instances write a register each, and all but the first return early.
BytecodeProgram MakeReturns(BytecodeProgram program)
{
    const TokenList instance = MakeOperand(InputForkInstanceId, Select(0));
    for (uint32_t reg = 0; reg < 4; ++reg)
        program.Add(Opcode::DclOutput, {Masked(Output, reg)});
    // The range covers the three registers that are chosen by number. The fourth is written
    // directly and stays outside.
    program.Add(Opcode::DclIndexRange, {Masked(Output, 0)}, {.words = {3}});
    // The number is needed twice: as an integer to choose the register and to decide on the
    // return, and as a float to be added.
    program.Add(Opcode::Mov, {Masked(Temp, 0, 1), instance});
    program.Add(Opcode::UToF, {Masked(Temp, 1), instance});
    // Instance 2 writes {3, 4, 5, 6} into register 2. Its number is both the index and the
    // summand, so a mix-up of instances shows in the place or in the value.
    program.Add(Opcode::Add, {MakeOperand(Output, Mask(15), {Index(Selected(Temp, 0, 0), 0)}),
                              Swizzled(Temp, 1), Immediate(std::array{1.0f, 2.0f, 3.0f, 4.0f})});
    // Returns if the number isn't 0. Just instance 0 comes to the next line, so register 3 has one
    // writer.
    program.Add(Opcode::RetC, {Selected(Temp, 0, 0)}, {1 << 18});
    program.Add(Opcode::Mov, {Masked(Output, 3), Immediate(std::array{9.0f, 8.0f, 7.0f, 6.0f})});
    program.Add(Opcode::Ret);
    return program;
}

// Rows 0 to 2 come from an instance each, and row 3 from instance 0 after the others might have
// returned.
void ExpectReturns(const Rows& patch)
{
    EXPECT_THAT(RowAt(patch, kConstants), ElementsAre(1, 2, 3, 4));
    EXPECT_THAT(RowAt(patch, kConstants + 1), ElementsAre(2, 3, 4, 5));
    EXPECT_THAT(RowAt(patch, kConstants + 2), ElementsAre(3, 4, 5, 6));
    EXPECT_THAT(RowAt(patch, kConstants + 3), ElementsAre(9, 8, 7, 6));
}

// Each instance goes on where the others have written, and keeps what they wrote.
TEST_P(Direct3DHull, InstancesOfAPhaseMayReturnEarly)
{
    BytecodeProgram program = Begin();
    BeginFork(program, 3);
    program = MakeReturns(program);
    ASSERT_TRUE(Compile(program));
    ExpectReturns(Run());
}

// Those that may return early have a program each, with all tables. So many, high numbers and long tables
// could take gigabytes.
TEST_P(Direct3DHull, InstancesHaveRoomTogether)
{
    // Four phases of a hundred instances fit with a short table under a low number. The others go
    // too far in one way each: a high number of the table, a long table, or 41 phases and so 4100
    // instances.
    const struct
    {
        uint32_t phases, table, entries;
        bool fit;
    } kCases[] = {{4, 40, 1, true}, {4, 0xFFFF, 1, false}, {4, 0, 60000, false}, {41, 0, 1, false}};
    for (const auto& [phases, table, entries, fit] : kCases) {
        BytecodeProgram program = Begin();
        // The tables need a body to name, and this is number 0.
        program.Add(Opcode::DclFunctionBody, {}, {.words = {0}});
        // The words are the table's number, its length and then its entries, which stay 0 and so
        // all name body 0.
        TokenList words(entries + 2);
        words[0] = table;
        words[1] = entries;
        program.Add(Opcode::DclFunctionTable, {}, {.words = words});
        for (uint32_t phase = 0; phase < phases; ++phase) {
            // These programs are compiled but not run, so it does no harm that MakeReturns has
            // registers for three instances only.
            BeginFork(program, 100);
            program = MakeReturns(program);
        }
        EXPECT_EQ(Compile(program), fit) << phases << " phases, table " << table;
    }
}

TEST_P(Direct3DHull, ReportsTheLackOfMemory)
{
    // A phase for control points and one whose instances return early, so that refusals meet the
    // code for both.
    BytecodeProgram program = Begin(kPoints);
    program.Add(Opcode::HsControlPointPhase);
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::Mov, {Masked(Output, 0), Immediate(std::array{1.0f, 2.0f, 3.0f, 4.0f})});
    program.Add(Opcode::Ret);
    BeginFork(program, 3);
    program = MakeReturns(program);
    // Taken before the first try, so that each round can be held against the same number.
    const uint32_t pages = ThreadPagesInUse();
    bool isRefused = true;
    // Each round lets one more allocation succeed, and so the refusal wanders through the whole
    // compilation. The loop ends with the first round in which nothing was refused, or at the
    // first failure, which later rounds would only repeat.
    for (uint64_t allowed = 0; isRefused && !HasFailure(); ++allowed) {
        SCOPED_TRACE(allowed);
        bool isCompiled = false;
        {
            // The braces end the refusals before the shader runs and before the checks, which may
            // allocate as well.
            const FailAllocation failure(allowed);
            isCompiled = Compile(program);
            // Must be asked while the object still lives.
            isRefused = failure.Happened();
        }
        // Some allocations only save time or space.
        EXPECT_EQ(isCompiled, output != nullptr);
        // A compilation may succeed in spite of a refusal, and then its program must work like any
        // other. If it fails, a refusal must have been the reason.
        if (isCompiled)
            ExpectReturns(Run());
        else
            EXPECT_TRUE(isRefused);
        // The output holds memory of its own, so it has to go before pages are counted.
        client.functions.deleteHullOutput(&output);
        EXPECT_EQ(ThreadPagesInUse(), pages);
    }
}

TEST_P(Direct3DHull, PhasesShareSubroutines)
{
    // Both the calls and the label itself use this operand, so their numbers can't differ.
    const TokenList label = MakeOperand(Label, 0, {4});
    BytecodeProgram program = Begin();
    // The phases read different points and write different registers, but hand their value to the
    // subroutine in the same temporary.
    for (uint32_t phase = 0; phase < 2; ++phase) {
        BeginFork(program, 0);
        program.Add(Opcode::DclInput, {Element(InputControlPoint, kPoints, 0, Mask(15))});
        program.Add(Opcode::DclOutput, {Masked(Output, phase)});
        program.Add(Opcode::Mov, {Masked(Temp, 0), Element(InputControlPoint, phase, 0)});
        program.Add(Opcode::Call, {label});
        program.Add(Opcode::Mov, {Masked(Output, phase), Swizzled(Temp, 0)}).Add(Opcode::Ret);
    }
    // Stands behind the last phase and belongs to neither. It doubles temporary 0 in place.
    program.Add(Opcode::Label, {label});
    program.Add(Opcode::Add, {Masked(Temp, 0), Swizzled(Temp, 0), Swizzled(Temp, 0)}).Add(Opcode::Ret);
    ASSERT_TRUE(Compile(program));
    const Rows patch = Run();
    // Point 0 is {1, 2, 3, 4} and point 1 is {2, 0, 0, 0}, and each is doubled.
    EXPECT_THAT(RowAt(patch, kConstants), ElementsAre(2, 4, 6, 8));
    EXPECT_THAT(RowAt(patch, kConstants + 1), ElementsAre(4, 0, 0, 0));
}

// Subroutines have the registers of their callers, and the number of the instance, which all else leaves
// alone.
TEST_P(Direct3DHull, SubroutinesWorkForTheirPhases)
{
    constexpr uint32_t kInstances = 3;
    // One subroutine for each kind of phase. Both work on registers that they share with the
    // caller, with no arguments or results declared.
    const TokenList forPoints = MakeOperand(Label, 0, {5}), forPatch = MakeOperand(Label, 0, {4});
    const TokenList instance = MakeOperand(InputForkInstanceId, Select(0));
    BytecodeProgram program = Begin(kPoints);
    program.Add(Opcode::HsControlPointPhase);
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::DclTemps, {}, {.words = {2}});
    // The phase doesn't set temporary 0 itself, so the output is right only if what the subroutine
    // wrote there arrives.
    program.Add(Opcode::Call, {forPoints});
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 0)}).Add(Opcode::Ret);

    BeginFork(program, kInstances);
    for (uint32_t reg = 0; reg < kInstances; ++reg)
        program.Add(Opcode::DclOutput, {Masked(Output, reg, 1)});
    program.Add(Opcode::DclOutput, {Masked(Output, kInstances)});
    // Only x of the first three registers is chosen by number. Register 3 is whole and is written
    // by the subroutine.
    program.Add(Opcode::DclIndexRange, {Masked(Output, 0, 1)}, {.words = {kInstances}});
    // With 0 in the temporary the branch below isn't taken. The number of the instance is thus
    // read first in code that is skipped, and must still be right in the subroutine and after it.
    program.Add(Opcode::Mov, {Masked(Temp, 0), Immediate(0)});
    program.Add(Opcode::If, {Selected(Temp, 0, 0)}, {1 << 18});
    program.Add(Opcode::Mov, {Masked(Temp, 0, 1), instance}).Add(Opcode::EndIf);
    program.Add(Opcode::Call, {forPatch});
    // Read again after the call, to see that the subroutine left the number alone.
    program.Add(Opcode::Mov, {Masked(Temp, 0, 1), instance});
    program.Add(Opcode::UToF, {Masked(Temp, 1, 1), instance});
    // Adds the number that the phase read to the one that the subroutine left in temporary 5, so
    // instance i gives 2 * i. A number lost on either side would change the sum.
    program.Add(Opcode::Add, {MakeOperand(Output, Mask(1), {Index(Selected(Temp, 0, 0), 0)}),
                              Selected(Temp, 1, 0), Selected(Temp, 5, 0)});
    program.Add(Opcode::Ret);
    program.Add(Opcode::HsJoinPhase);
    // The phase does nothing but declare six temporaries. The subroutine above uses number 5,
    // while its caller has declared just two.
    program.Add(Opcode::DclTemps, {}, {.words = {6}}).Add(Opcode::Ret);

    program.Add(Opcode::Label, {forPatch});
    // Fills temporaries 2 to 5, which lie beyond those that the calling phase declared.
    for (uint32_t reg = 2; reg < 6; ++reg)
        program.Add(Opcode::UToF, {Masked(Temp, reg), instance});
    // A subroutine may write outputs of its caller. All three instances write this one, and the
    // last, number 2, decides what remains.
    program.Add(Opcode::Mov, {Masked(Output, kInstances), Swizzled(Temp, 2)}).Add(Opcode::Ret);
    program.Add(Opcode::Label, {forPoints});
    program.Add(Opcode::Mov, {Masked(Temp, 0), Immediate(std::array{5.0f, 6.0f, 7.0f, 8.0f})});
    program.Add(Opcode::Ret);
    ASSERT_TRUE(Compile(program));
    const Rows patch = Run();
    // The constants are 0, 2 and 4.
    for (uint32_t i = 0; i < kInstances; ++i)
        EXPECT_EQ(RowAt(patch, kConstants + i)[0], 2 * i);
    EXPECT_THAT(RowAt(patch, kConstants + kInstances), ElementsAre(2, 2, 2, 2));
    // Four constants fill two pairs of rows, so the points begin four rows behind the first
    // constant.
    for (uint32_t point = 0; point < kPoints; ++point)
        EXPECT_THAT(RowAt(patch, kConstants + 4 + 2 * point), ElementsAre(5, 6, 7, 8));
}

TEST_P(Direct3DHull, PhasesCallTheMethodsThatTheClientBinds)
{
    // Equal to register 0 of the first point, so the control points and the patch are expected to
    // give the same result.
    constexpr Vec4 kValue = {1, 2, 3, 4};
    // First the phase for the patch calls alone, then the control points call as well, which gives
    // the program a second place to call from.
    for (const bool callsTwice : {false, true}) {
        BytecodeProgram program = Begin(callsTwice ? kPoints : 0);
        DeclareMethods(program);
        if (callsTwice) {
            program.Add(Opcode::HsControlPointPhase);
            program.Add(Opcode::DclOutput, {Masked(Output, 0)});
            program.Add(Opcode::DclTemps, {}, {.words = {1}});
            program.Add(Opcode::Mov, {Masked(Temp, 0), Immediate(kValue)});
            // The method takes its argument from temporary 0 and leaves its result there.
            CallMethod(program);
            program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 0)}).Add(Opcode::Ret);
        }
        BeginFork(program, 0);
        program.Add(Opcode::DclInput, {Element(InputControlPoint, kPoints, 0, Mask(15))});
        program.Add(Opcode::DclOutput, {Masked(Output, 0)});
        program.Add(Opcode::Mov, {Masked(Temp, 0), Element(InputControlPoint, 0, 0)});
        CallMethod(program);
        program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 0)}).Add(Opcode::Ret);
        // The bodies stand behind all phases, like subroutines.
        AddMethods(program);
        ASSERT_TRUE(Compile(program));
        // Method 0 doubles and method 1 squares: {1, 2, 3, 4} becomes {2, 4, 6, 8} or {1, 4, 9,
        // 16}. The program is compiled once for both, so the choice must come from what the client
        // binds.
        for (const auto& [method, expected] : {std::pair{0u, Vec4{2, 4, 6, 8}}, {1u, Vec4{1, 4, 9, 16}}}) {
            ChooseMethod(client, SHADER_TYPE::Hull, *output, method);
            const Rows patch = Run();
            EXPECT_EQ(RowAt(patch, kConstants), expected);
            // Without a phase for control points there are no points to look at, and the condition
            // ends the loop at once.
            for (uint32_t point = 0; callsTwice && point < kPoints; ++point)
                EXPECT_EQ(RowAt(patch, kConstants + 2 + 2 * point), expected);
        }
    }
}

// More than function tables have distances for. Phases that return early keep programs of their own, and some
// call the method within a subroutine.
TEST_P(Direct3DHull, AnyNumberOfPhasesMayCallMethods)
{
    // Each phase has one output, so the number of phases is also that of the constants.
    constexpr uint32_t kPhases = 6;
    const TokenList label = MakeOperand(Label, 0, {4});
    BytecodeProgram program = Begin();
    DeclareMethods(program);
    for (uint32_t phase = 0; phase < kPhases; ++phase) {
        BeginFork(program, 0);
        program.Add(Opcode::DclInput, {Element(InputControlPoint, kPoints, 0, Mask(15))});
        program.Add(Opcode::DclOutput, {Masked(Output, phase)});
        program.Add(Opcode::Mov, {Masked(Temp, 0), Element(InputControlPoint, 0, 0)});
        // Returns if x is 0. It is 1 for this point, so no phase really returns, but the compiler
        // can't know that.
        program.Add(Opcode::RetC, {Selected(Temp, 0, 0)}, {0 << 18});
        for (uint32_t i = 0; i < phase; ++i) // so that their methods are not equally far
            program.Add(Opcode::Add,
                        {Masked(Temp, 0), Swizzled(Temp, 0), Immediate(std::array{1.0f, 1.0f, 1.0f, 1.0f})});
        // Even phases call the method directly and odd ones through the subroutine, which holds a
        // call of its own behind all phases.
        if (phase % 2 == 0)
            CallMethod(program);
        else
            program.Add(Opcode::Call, {label});
        program.Add(Opcode::Mov, {Masked(Output, phase), Swizzled(Temp, 0)}).Add(Opcode::Ret);
    }
    program.Add(Opcode::Label, {label});
    CallMethod(program);
    program.Add(Opcode::Ret);
    AddMethods(program);
    ASSERT_TRUE(Compile(program));
    for (const uint32_t method : {0, 1}) {
        // Both methods are tried with the same program, so all six phases must follow the new
        // choice.
        ChooseMethod(client, SHADER_TYPE::Hull, *output, method);
        const Rows patch = Run();
        for (uint32_t phase = 0; phase < kPhases; ++phase) {
            // The argument is 1 plus one for each addition. Phase 3 hands over 4, and gets 8 from
            // method 0 and 16 from method 1.
            const float value = 1 + static_cast<float>(phase);
            EXPECT_EQ(RowAt(patch, kConstants + phase)[0], method == 0 ? 2 * value : value * value);
        }
    }
}

// Each table has a copy, and a phase may call none but the last.
TEST_P(Direct3DHull, TablesShareTheBodiesOfMethods)
{
    // Not the next free number, so a table can't be found by simply counting.
    constexpr uint32_t kTable = 4;
    BytecodeProgram program = Begin();
    DeclareMethods(program);
    // A second table with a single entry, body 1, which a table of DeclareMethods can name too.
    program.Add(Opcode::DclFunctionTable, {}, {.words = {kTable, 1, 1}});
    // Interface 1 accepts just this table. The phase calls through it, and interface 0 is bound
    // but not used.
    DeclareInterface(program, 1, 1, {kTable});
    BeginFork(program, 0);
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::Mov, {Masked(Temp, 0), Immediate({1, 2, 3, 4})});
    CallMethod(program, 0, 1);
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 0)}).Add(Opcode::Ret);
    AddMethods(program);
    ASSERT_TRUE(Compile(program));
    // Both interfaces need a choice, though only the second matters for the result, which is
    // squared and so comes from body 1.
    ChooseMethods(client, SHADER_TYPE::Hull, *output, {0, kTable});
    EXPECT_THAT(RowAt(Run(), kConstants), ElementsAre(1, 4, 9, 16));
}

// Each phase has the registers of its own methods, and not those of others.
TEST_P(Direct3DHull, MethodsWorkForTheirPhases)
{
    constexpr uint32_t kPhases = 2;
    BytecodeProgram program = Begin();
    // Body, table and interface i belong together, and just phase i calls them.
    for (uint32_t i = 0; i < kPhases; ++i) {
        program.Add(Opcode::DclFunctionBody, {}, {.words = {i}});
        program.Add(Opcode::DclFunctionTable, {}, {.words = {i, 1, i}});
        program.Add(Opcode::DclInterface, {}, {.words = {i, 1, 1 << 16 | 1, i}});
    }
    for (uint32_t i = 0; i < kPhases; ++i) {
        BeginFork(program, 0);
        // Phase i declares register i of the points and output i, and nothing of the other phase.
        // A body worked into the wrong phase would find neither its input nor its output.
        program.Add(Opcode::DclInput, {Element(InputControlPoint, kPoints, i, Mask(15))});
        program.Add(Opcode::DclOutput, {Masked(Output, i)});
        // Phases that return early keep programs of their own.
        program.Add(Opcode::RetC, {Element(InputControlPoint, 0, i, Select(0))}, {0 << 18});
        // The phase itself writes nothing, so its constant can come only from the method.
        CallMethod(program, 0, i);
        program.Add(Opcode::Ret);
    }
    // The bodies reach for inputs and outputs directly, with no temporary in between.
    for (uint32_t i = 0; i < kPhases; ++i) {
        program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {i})});
        program.Add(Opcode::Mov, {Masked(Output, i), Element(InputControlPoint, 0, i)}).Add(Opcode::Ret);
    }
    ASSERT_TRUE(Compile(program));
    ChooseMethods(client, SHADER_TYPE::Hull, *output, {0, 1});
    const Rows patch = Run();
    // Constant i is register i of the first point. Their x, 1 and 5, aren't 0, so neither phase
    // returned early.
    for (uint32_t i = 0; i < kPhases; ++i)
        EXPECT_EQ(RowAt(patch, kConstants + i), kInputs.inputs[0][i]);
}

// All phases find in the payload what one of them needs there, and the rest in the buffers.
TEST_P(Direct3DHull, PhasesHaveConstantsInCommon)
{
    // Eighty rows are read by both phases, while the control points need just rows 2 and 5.
    constexpr uint32_t kRows = 80, kLong = 30;
    // Row 5 is {50, 51, 52, 53}, so each number tells its row and channel.
    const auto row = [](uint32_t number) {
        const auto first = static_cast<float>(10 * number);
        return Vec4{first, first + 1, first + 2, first + 3};
    };
    for (const uint32_t steps : {0u, kLong}) { // of the control points, which decide how threads work
        BytecodeProgram program = Begin(kPoints);
        program.Add(Opcode::DclConstantBuffer, {MakeOperand(ConstantBuffer, Swizzle(), {1, kRows})});
        const auto constant = [](uint32_t number) {
            return MakeOperand(ConstantBuffer, Swizzle(), {1, number});
        };
        program.Add(Opcode::HsControlPointPhase);
        program.Add(Opcode::DclOutput, {Masked(Output, 0)});
        // Rows 2 and 5 add up to {70, 72, 74, 76}, which the points are compared with below.
        program.Add(Opcode::Add, {Masked(Output, 0), constant(2), constant(5)});
        // Adding 0 makes the phase longer without changing its result.
        for (uint32_t i = 0; i < steps; ++i)
            program.Add(Opcode::Add, {Masked(Output, 0), Swizzled(Output, 0), Immediate(0)});
        program.Add(Opcode::Ret);
        for (uint32_t phase = 0; phase < 2; ++phase) {
            BeginFork(program, 0);
            program.Add(Opcode::DclOutput, {Masked(Output, phase)});
            // Row 5 has 50 in x, so the return after this isn't taken.
            program.Add(Opcode::Mov, {Masked(Temp, 0), constant(5)});
            program.Add(Opcode::RetC, {Selected(Temp, 0, 0)}, {0 << 18}); // keeps them apart
            // Phase 1 begins at row 1 and reads row 0 last, so the two need the rows in a
            // different order. The maximum doesn't depend on it, but it is right only if row 79,
            // the largest, was read.
            for (uint32_t i = 0; i < kRows; ++i)
                program.Add(Opcode::Max, {Masked(Temp, 0), Swizzled(Temp, 0), constant((i + phase) % kRows)});
            program.Add(Opcode::Mov, {Masked(Output, phase), Swizzled(Temp, 0)}).Add(Opcode::Ret);
        }
        ASSERT_TRUE(Compile(program));
        // The client is the same in both rounds, so the rows of the first must go before new ones
        // are added.
        client.buffers[1].clear();
        for (uint32_t i = 0; i < kRows; ++i)
            client.buffers[1].push_back(row(i));
        const Rows patch = Run();
        for (uint32_t phase = 0; phase < 2; ++phase)
            EXPECT_EQ(RowAt(patch, kConstants + phase), row(kRows - 1));
        // Two constants fill one pair of rows, so the points begin two rows behind the first.
        for (uint32_t point = 0; point < kPoints; ++point)
            EXPECT_THAT(RowAt(patch, kConstants + 2 + 2 * point), ElementsAre(70, 72, 74, 76));
    }
}

// Whatever a thread works on: control points of one patch, of two or of eight.
TEST_P(Direct3DHull, PhasesSampleTextures)
{
    constexpr uint32_t kPlane = 3 << 11, kTexture = 2, kSampler = 1, kLongPhase = 12;
    const TokenList texture = Swizzled(Resource, kTexture), sampler = MakeOperand(Sampler, 0, {kSampler});
    // The longer phase decides how many patches a thread of FamD takes on, as the expected number
    // below shows: 8 if it is the patch's, 2 if it is the control points'.
    for (const bool isPatchLonger : {false, true}) {
        BytecodeProgram program(ProgramType::Hull);
        program.DeclarePatches(kPoints, kPoints);
        program.Add(Opcode::DclSampler, {sampler});
        program.Add(Opcode::DclResource, {MakeOperand(Resource, 0, {kTexture})}, {kPlane, {}, {0x5555}});

        // Both kinds of phase sample in the same way and differ in where place and level come
        // from. The long one then adds the place twelve times, which the expected values repeat.
        const auto sample = [&](const TokenList& place, const TokenList& level, bool isLong) {
            program.Add(Opcode::DclOutput, {Masked(Output, 0)});
            program.Add(Opcode::DclTemps, {}, {.words = {2}});
            program.Add(Opcode::Mov, {Masked(Temp, 0), place});
            // Takes the level from a register, so it can differ between the points and patches of
            // one thread.
            program.Add(Opcode::SampleL, {Masked(Temp, 1), Swizzled(Temp, 0), texture, sampler, level});
            for (uint32_t i = 0; i < (isLong ? kLongPhase : 0); ++i)
                program.Add(Opcode::Add, {Masked(Temp, 1), Swizzled(Temp, 1), Swizzled(Temp, 0)});
            program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 1)}).Add(Opcode::Ret);
        };
        program.Add(Opcode::HsControlPointPhase);
        program.Add(Opcode::DclInput, {MakeOperand(OutputControlPointId, 0)});
        program.Add(Opcode::DclInput, {Element(Input, kPoints, 0, Mask(15))});
        const Index own = MakeOperand(OutputControlPointId, Select(0));
        // Each control point samples at its own place, with its own y as the level.
        sample(Element(Input, own, 0), Element(Input, own, 0, Select(1)), !isPatchLonger);
        program.Add(Opcode::HsForkPhase);
        program.Add(Opcode::DclInput, {Element(InputControlPoint, kPoints, 0, Mask(15))});
        // The patch takes the place from point 1 and the level from point 2, so two inputs must be
        // found at once.
        sample(Element(InputControlPoint, 1, 0), Element(InputControlPoint, 2, 0, Select(0)), isPatchLonger);
        ASSERT_TRUE(Compile(program));

        SharedUnits units;
        // The simulated units know the texture by its place in the binding table, and the shader
        // by number 2.
        units.textures[kFirstResource + kTexture] = {.size = {64, 32, 1}, .levels = 4};
        // The patches of a thread have inputs that grow by 1 from one to the next. Point 1 of
        // patch 2 lies at {3.25, 3.5}.
        const auto place = [](uint32_t point, uint32_t patch) {
            const auto first = static_cast<float>(point + patch);
            return Vec4{first + 0.25f, first + 0.5f, 0, 1};
        };
        ControlPoints points;
        for (uint32_t point = 0; point < kPoints; ++point)
            points.inputs.push_back({place(point, 0)});
        const auto patches = RunHull(*reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output),
                                     GetParam(), points, units);
        // Threads of the other families work on one patch.
        EXPECT_EQ(patches.size(), GetParam() != RenderCoreFamily::FamD ? 1 : isPatchLonger ? 8 : 2);
        // Asks the simulated sampler for what the same request yields, so no texel needs to be
        // written down here. Only u and v are set, as the texture has two dimensions.
        const auto expect = [&](const Vec4& found, const Vec4& at, float level, bool isLong) {
            SampleRequest request{SampleOperation::Sample, SampleLevel::Given, kFirstResource + kTexture,
                                  kSampler};
            request.Set(SampleParameter::U, at[0]).Set(SampleParameter::V, at[1]);
            request.Set(SampleParameter::Level, level);
            // Two channels are enough, since the others would need the same request.
            for (uint32_t channel = 0; channel < 2; ++channel) {
                float expected = std::bit_cast<float>(request.Component(channel));
                // Adds one by one in the order of the shader. A single multiplication could round
                // differently, and the comparison is exact.
                for (uint32_t i = 0; i < (isLong ? kLongPhase : 0); ++i)
                    expected += at[channel];
                EXPECT_EQ(found[channel], expected);
            }
        };
        for (uint32_t patch = 0; patch < patches.size(); ++patch) {
            SCOPED_TRACE(testing::Message() << "patch " << patch << " of " << patches.size());
            // In patch 0 the level is x of point 2, so 2.25.
            expect(RowAt(patches[patch], kConstants), place(1, patch), place(2, patch)[0], isPatchLonger);
            for (uint32_t point = 0; point < kPoints; ++point)
                expect(RowAt(patches[patch], kConstants + 2 + 2 * point), place(point, patch),
                       place(point, patch)[1], !isPatchLonger);
        }
    }
}

// Vertices have them in front of their outputs, whether the shader reads them or not.
TEST_P(Direct3DHull, FindsInputsBehindDistances)
{
    constexpr uint32_t kManyPoints = 32, kRegisters = 5, kClipDistance = 2;
    // The plain input lies in the last register and the clip distance in the first. The shader
    // declares only the plain one, so nothing but the signature tells of the distance.
    const std::vector<SD3D10SignatureElement> elements = {{0, kRegisters - 1, 15, {}},
                                                          {kClipDistance, 0, 1, {}}};
    const SD3D10SignatureSet signatures = {{elements.data(), 2}, {}, {}};
    BytecodeProgram program(ProgramType::Hull);
    program.Add(Opcode::HsDecls);
    // The program is declared by hand, because it has no output points and its patches are larger
    // than those of Begin.
    program.Add(Opcode::DclInputControlPointCount, {}, {kManyPoints << 11});
    program.Add(Opcode::DclTessDomain, {}, {2 << 11});
    BeginFork(program, 0);
    // The last of five registers, for each of 32 points, so a wrong number of header rows would
    // lead to another row.
    program.Add(Opcode::DclInput, {Element(InputControlPoint, kManyPoints, kRegisters - 1, Mask(15))});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::Mov, {Masked(Output, 0), Element(InputControlPoint, 9, kRegisters - 1)})
        .Add(Opcode::Ret);
    // The same program is compiled with and without the signature. Only where the inputs lie may
    // change.
    for (const bool hasDistances : {false, true}) {
        ASSERT_TRUE(Compile(program, hasDistances ? &signatures : nullptr));
        // Makes sure that the inputs are fetched from memory. Those in the payload would have no
        // header to skip.
        EXPECT_TRUE(Record().fetchesInputs);
        ControlPoints points = {.headerRows = hasDistances ? 4u : 2u};
        for (uint32_t point = 0; point < kManyPoints; ++point) {
            // Five rows of zeros, of which the last gets the number of the point. A fetch of
            // another register would find 0, and one of another point a different w.
            points.inputs.emplace_back(kRegisters);
            points.inputs.back().back() = {1, 2, 3, static_cast<float>(point)};
        }
        SharedUnits units;
        // The 9 is the number of the point that the phase reads.
        EXPECT_THAT(RowAt(RunHull(Record(), GetParam(), points, units)[0], kConstants),
                    ElementsAre(1, 2, 3, 9));
    }
}

// The vertex shader may have passed them on.
TEST_P(Direct3DHull, FindsValuesThatTheHardwareGenerated)
{
    // Generated for vertices, while a hull shader can get it only as an ordinary input from the
    // stage before.
    constexpr uint32_t kVertexId = 6;
    BytecodeProgram program = Begin(kPoints);
    program.Add(Opcode::HsControlPointPhase);
    // The declaration names the generated value, but the number must come from register 0 of the
    // points.
    program.Add(Opcode::DclInputSgv, {Element(Input, kPoints, 0, Mask(15))}, {.words = {kVertexId}});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    // Each control point copies register 0 of point 2, {3, 0, 0, 0}.
    program.Add(Opcode::Mov, {Masked(Output, 0), Element(Input, 2, 0)}).Add(Opcode::Ret);
    BeginFork(program, 0);
    // The second phase reads another register under the same name, so the name can't stand for one
    // place.
    program.Add(Opcode::DclInputSgv, {Element(InputControlPoint, kPoints, 1, Mask(15))},
                {.words = {kVertexId}});
    program.Add(Opcode::DclInput, {Element(OutputControlPoint, kPoints, 0, Mask(15))});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    // Register 1 of point 0 is {5, 6, 7, 8}, and output point 1 holds the 3 that the first phase
    // copied, so x becomes 8.
    program.Add(Opcode::Add,
                {Masked(Output, 0), Element(InputControlPoint, 0, 1), Element(OutputControlPoint, 1, 0)});
    program.Add(Opcode::Ret);
    ASSERT_TRUE(Compile(program));
    EXPECT_THAT(RowAt(Run(), kConstants), ElementsAre(5 + 3, 6, 7, 8));
}

// Each kind of input has registers that a phase chooses among.
TEST_P(Direct3DHull, PhasesChooseRegisters)
{
    // Instances and registers differ in number, and three instances choose among five registers
    // with different offsets.
    constexpr uint32_t kInstances = 3, kRegisters = 5;
    // The range spans all registers that the phase declares, so each of them may be chosen by
    // number.
    const auto declare = [](BytecodeProgram& program, OperandType type, uint32_t points, uint32_t registers) {
        for (uint32_t reg = 0; reg < registers; ++reg)
            program.Add(Opcode::DclInput, {Element(type, points, reg, Mask(15))});
        program.Add(Opcode::DclIndexRange, {Element(type, points, 0, Mask(15))}, {.words = {registers}});
    };
    // The first holds the number of the instance or point, and the second is worked out from it to
    // choose something else.
    const TokenList chosen = Selected(Temp, 0, 0), other = Selected(Temp, 0, 1);
    // Small and large patches may get their inputs in different ways, and without optimization the
    // chosen numbers go through plain moves, so each pair of these is tried.
    for (const uint32_t count : {3u, 32u})
        for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
            BytecodeProgram program(ProgramType::Hull);
            program.DeclarePatches(count, count);
            program.Add(Opcode::HsControlPointPhase);
            program.Add(Opcode::DclInput, {MakeOperand(OutputControlPointId, 0)});
            declare(program, Input, count, kRegisters);
            for (uint32_t reg = 0; reg < 2; ++reg)
                program.Add(Opcode::DclOutput, {Masked(Output, reg)});
            program.Add(Opcode::DclTemps, {}, {.words = {1}});
            // Keeps the choice from 0 to 3, even for 32 points. With the offset of 1 below it ends
            // at register 4, the last.
            program.Add(Opcode::And,
                        {Masked(Temp, 0, 1), MakeOperand(OutputControlPointId, Select(0)), Immediate(3)});
            // The point is fixed and the register chosen with an offset, while the next output
            // chooses both.
            program.Add(Opcode::Mov, {Masked(Output, 0), Element(Input, 0, Index(chosen, 1))});
            program.Add(Opcode::Mov,
                        {Masked(Output, 1),
                         Element(Input, Index(MakeOperand(OutputControlPointId, Select(0))), Index(chosen))});
            program.Add(Opcode::Ret);

            BeginFork(program, kInstances);
            declare(program, InputControlPoint, count, kRegisters);
            declare(program, OutputControlPoint, count, 2);
            for (uint32_t i = 0; i < kInstances; ++i)
                program.Add(Opcode::DclOutput, {Masked(Output, i)});
            program.Add(Opcode::DclIndexRange, {Masked(Output, 0)}, {.words = {kInstances}});
            // Instance i adds register i + 2 of input point 1 to output i & 1 of control point 2.
            // That point has the number 2, so its outputs are register 3 of point 0 and register 2
            // of point 2.
            program.Add(Opcode::Mov, {Masked(Temp, 0, 1), MakeOperand(InputForkInstanceId, Select(0))});
            program.Add(Opcode::And, {Masked(Temp, 0, 2), chosen, Immediate(1)});
            program.Add(Opcode::Mov, {Masked(Temp, 1), Element(InputControlPoint, 1, Index(chosen, 2))});
            program.Add(Opcode::Add, {MakeOperand(Output, Mask(15), {Index(chosen, 0)}), Swizzled(Temp, 1),
                                      Element(OutputControlPoint, 2, Index(other))});
            program.Add(Opcode::Ret);

            program.Add(Opcode::HsJoinPhase);
            program.Add(Opcode::DclHsJoinPhaseInstanceCount, {}, {.words = {kInstances}});
            program.Add(Opcode::DclInput, {MakeOperand(InputJoinInstanceId, 0)});
            declare(program, InputControlPoint, count, kRegisters);
            for (uint32_t i = 0; i < kInstances; ++i) {
                // The join phase reads what the fork phase wrote and writes the three constants
                // behind it.
                program.Add(Opcode::DclInput, {Masked(InputPatchConstant, i)});
                program.Add(Opcode::DclOutput, {Masked(Output, kInstances + i)});
            }
            program.Add(Opcode::DclIndexRange, {Masked(InputPatchConstant, 0)}, {.words = {kInstances}});
            program.Add(Opcode::DclIndexRange, {Masked(Output, kInstances)}, {.words = {kInstances}});
            program.Add(Opcode::DclTemps, {}, {.words = {2}});
            program.Add(Opcode::Mov, {Masked(Temp, 0, 1), MakeOperand(InputJoinInstanceId, Select(0))});
            // Turns 0, 1, 2 into 1, 0, 3, and the minimum after it makes the 3 a 2. Each instance
            // so reads a constant that mostly isn't its own, and never one beyond the third.
            program.Add(Opcode::Xor, {Masked(Temp, 0, 2), chosen, Immediate(1)});
            program.Add(Opcode::UMin, {Masked(Temp, 0, 2), other, Immediate(2)});
            program.Add(Opcode::Mov,
                        {Masked(Temp, 1), Element(InputControlPoint, Index(chosen), Index(other))});
            // Adds the constant with the other number to what was read from the point with the
            // instance's number.
            program.Add(Opcode::Add,
                        {MakeOperand(Output, Mask(15), {Index(chosen, kInstances)}), Swizzled(Temp, 1),
                         MakeOperand(InputPatchConstant, Swizzle(), {Index(other)})});
            program.Add(Opcode::Ret);
            // The fixture's Compile has a fixed optimizer level, so this calls the client directly
            // and has to free the former output first.
            client.functions.deleteHullOutput(&output);
            ASSERT_TRUE(client.functions.compileHullShader(client.compiler, program.Tokens(), nullptr,
                                                           nullptr, level, &output));

            ControlPoints points;
            // Thousands tell the point, twenties the register and units the channel: point 2,
            // register 3, channel y is 2061.
            const auto input = [](uint32_t point, uint32_t reg) {
                const auto first = static_cast<float>(1000 * point + 20 * reg);
                return Vec4{first, first + 1, first + 2, first + 3};
            };
            for (uint32_t point = 0; point < count; ++point) {
                points.inputs.emplace_back();
                for (uint32_t reg = 0; reg < kRegisters; ++reg)
                    points.inputs.back().push_back(input(point, reg));
            }
            SharedUnits units;
            const std::vector<Rows> patches = RunHull(Record(), GetParam(), points, units);
            for (uint32_t patch = 0; patch < patches.size(); ++patch) // each of which has inputs of its own
                for (uint32_t c = 0; c < 4; ++c) {
                    // The inputs of each further patch in a thread are greater by 1.
                    const auto at = [&](uint32_t point, uint32_t reg) {
                        return input(point, reg)[c] + static_cast<float>(patch);
                    };
                    // What the fork phase should have written. In patch 0, x of constant 1 is 1060
                    // + 2040 = 3100, and x of constant 0 is 1040 + 60 = 1100.
                    const auto constant = [&](uint32_t i) {
                        return at(1, i + 2) + (i & 1 ? at(2, 2) : at(0, 3));
                    };
                    for (uint32_t i = 0; i < kInstances; ++i) {
                        // The same steps as the Xor and UMin of the shader. Instance 1 reads
                        // register 0 of its point and constant 0, so x in patch 0 is 1000 + 1100 =
                        // 2100.
                        const uint32_t place = std::min(i ^ 1, 2u);
                        EXPECT_EQ(RowAt(patches[patch], kConstants + i)[c], constant(i)) << count << " " << i;
                        EXPECT_EQ(RowAt(patches[patch], kConstants + kInstances + i)[c],
                                  at(i, place) + constant(place))
                            << count << " " << i;
                    }
                }
        }
}

// The last phases see what all others wrote. Some patches bring more inputs than a payload
// holds.
TEST_P(Direct3DHull, JoinPhasesChooseWhatTheyRead)
{
    constexpr uint32_t kInstances = 3;
    // Long phases for the control points make threads of FamD take two patches, and otherwise they
    // take eight, or one if the patch has 32 points. With 14 inputs for each of 4 points the
    // number stays the same as with 4.
    const struct
    {
        uint32_t points, inputs, steps; // of the control points' phase
        size_t patches;                 // that threads of FamD work on
    } cases[] = {{3, 5, 0, 8}, {32, 5, 0, 1}, {5, 5, 0, 8}, {4, 4, 40, 2}, {4, 14, 40, 2}};
    for (const auto& [count, inputs, steps, expectedPatches] : cases) {
        BytecodeProgram program(ProgramType::Hull);
        program.DeclarePatches(count, count);
        program.Add(Opcode::HsControlPointPhase);
        program.Add(Opcode::DclInput, {MakeOperand(OutputControlPointId, 0)});
        program.Add(Opcode::DclInput, {Element(Input, count, inputs - 1, Mask(15))});
        // Output 0 is left out, so the outputs of a point don't begin at its first row.
        program.Add(Opcode::DclOutput, {Masked(Output, 1)});
        program.Add(Opcode::Mov,
                    {Masked(Output, 1),
                     Element(Input, Index(MakeOperand(OutputControlPointId, Select(0))), inputs - 1)});
        // Adding 0 changes nothing but the length of the phase.
        for (uint32_t i = 0; i < steps; ++i)
            program.Add(Opcode::Add, {Masked(Output, 1), Swizzled(Output, 1), Immediate(0)});
        program.Add(Opcode::Ret);

        BeginFork(program, kInstances);
        // Only x of each constant is written, and the join phase declares no more than that.
        for (uint32_t reg = 0; reg < kInstances; ++reg)
            program.Add(Opcode::DclOutput, {Masked(Output, reg, 1)});
        program.Add(Opcode::DclIndexRange, {Masked(Output, 0, 1)}, {.words = {kInstances}});
        const TokenList instance = MakeOperand(InputForkInstanceId, Select(0));
        // The number serves as the index directly, without a temporary in between.
        program.Add(Opcode::UToF, {MakeOperand(Output, Mask(1), {Index(instance, 0)}), instance});
        program.Add(Opcode::Ret);

        program.Add(Opcode::HsJoinPhase);
        program.Add(Opcode::DclHsJoinPhaseInstanceCount, {}, {.words = {kInstances}});
        program.Add(Opcode::DclInput, {MakeOperand(InputJoinInstanceId, 0)});
        program.Add(Opcode::DclInput, {Element(OutputControlPoint, count, 1, Mask(15))});
        // The phase needs both the points as they came and the points as the first phase wrote
        // them, in addition to the constants.
        program.Add(Opcode::DclInput, {Element(InputControlPoint, count, 0, Mask(15))});
        for (uint32_t reg = 0; reg < kInstances; ++reg) {
            program.Add(Opcode::DclInput, {Masked(InputPatchConstant, reg, 1)});
            program.Add(Opcode::DclOutput, {Masked(Output, kInstances + reg)});
        }
        program.Add(Opcode::DclIndexRange, {Masked(InputPatchConstant, 0, 1)}, {.words = {kInstances}});
        program.Add(Opcode::DclIndexRange, {Masked(Output, kInstances)}, {.words = {kInstances}});
        program.Add(Opcode::DclTemps, {}, {.words = {2}});
        program.Add(Opcode::Mov, {Masked(Temp, 0, 1), MakeOperand(InputJoinInstanceId, Select(0))});
        const TokenList chosen = Selected(Temp, 0, 0);
        // Adds register 1 of the output point to register 0 of the input point, both chosen by the
        // number of the instance.
        program.Add(Opcode::Add, {Masked(Temp, 1), Element(OutputControlPoint, Index(chosen), 1),
                                  Element(InputControlPoint, Index(chosen), 0)});
        // The constant has just x, which is added to all four channels. The results go behind the
        // three constants of the fork phase.
        program.Add(Opcode::Add,
                    {MakeOperand(Output, Mask(15), {Index(chosen, kInstances)}), Swizzled(Temp, 1),
                     MakeOperand(InputPatchConstant, Select(0), {Index(chosen, 0)})});
        program.Add(Opcode::Ret);
        ASSERT_TRUE(Compile(program));

        // Tells the point in x and the register in y, while z and w are the same for all.
        const auto input = [](uint32_t point, uint32_t reg) {
            return Vec4{static_cast<float>(point), static_cast<float>(reg), 100, 1000};
        };
        ControlPoints points;
        for (uint32_t point = 0; point < count; ++point) {
            // Only the first and the last register are read, so those between stay 0.
            points.inputs.push_back(std::vector<Vec4>(inputs));
            points.inputs.back().front() = input(point, 0);
            points.inputs.back().back() = input(point, inputs - 1);
        }
        SharedUnits units;
        const auto patches = RunHull(*reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output),
                                     GetParam(), points, units);
        EXPECT_EQ(patches.size(), GetParam() == RenderCoreFamily::FamD ? expectedPatches : 1);
        // Both inputs grow by the number of the patch, which is therefore added twice, and the
        // constant adds i. For 5 inputs, patch 1 and instance 2, y is 0 + 4 + 2 + 2 = 8.
        for (uint32_t patch = 0; patch < patches.size(); ++patch)
            for (uint32_t i = 0; i < kInstances; ++i)
                for (uint32_t channel = 0; channel < 4; ++channel)
                    EXPECT_EQ(RowAt(patches[patch], kConstants + kInstances + i)[channel],
                              input(i, 0)[channel] + input(i, inputs - 1)[channel] +
                                  static_cast<float>(2 * patch + i))
                        << count << " points, patch " << patch << ", constant " << i;
    }
}

// Each of them finds what the ones before it wrote, whichever threads run them.
TEST_P(Direct3DHull, JoinPhasesReadOneAnother)
{
    // Each phase needs the one before it, and so the three form a chain that has to run in order.
    constexpr uint32_t kJoins = 3, kLong = 70;
    for (const uint32_t steps : {0u, kLong}) { // of the control points, which decide how threads work
        BytecodeProgram program = Begin(kPoints);
        program.Add(Opcode::HsControlPointPhase);
        program.Add(Opcode::DclOutput, {Masked(Output, 0)});
        program.Add(Opcode::Mov, {Masked(Output, 0), Immediate(0)});
        for (uint32_t i = 0; i < steps; ++i)
            program.Add(Opcode::Add, {Masked(Output, 0), Swizzled(Output, 0), Immediate(0)});
        program.Add(Opcode::Ret);
        BeginFork(program, 0);
        program.Add(Opcode::DclOutput, {Masked(Output, 0)});
        // The first link of the chain, which the join phases double one after the other.
        program.Add(Opcode::Mov, {Masked(Output, 0), Immediate(std::array{1.0f, 2.0f, 3.0f, 4.0f})});
        program.Add(Opcode::Ret);
        for (uint32_t join = 0; join < kJoins; ++join) {
            program.Add(Opcode::HsJoinPhase);
            // Phase number join reads constant join and writes the one after it, which is the
            // input of the next phase.
            program.Add(Opcode::DclInput, {Masked(InputPatchConstant, join)});
            program.Add(Opcode::DclOutput, {Masked(Output, join + 1)});
            const TokenList before = Swizzled(InputPatchConstant, join);
            // The first phase gets 30 additions, the next 20 and the last 10. If they ran at the
            // same time, the later ones would read before their input was there.
            for (uint32_t i = 0; i < (kJoins - join) * 10; ++i) // later ones would be done first
                program.Add(Opcode::Add, {Masked(Output, join + 1), before, Immediate(0)});
            program.Add(Opcode::Add, {Masked(Output, join + 1), before, before}).Add(Opcode::Ret);
        }
        ASSERT_TRUE(Compile(program));
        const Rows patch = Run();
        for (uint32_t join = 0; join < kJoins; ++join) {
            // The factors are 2, 4 and 8, so the last constant is {8, 16, 24, 32}. A phase that
            // read too early would break the chain from there on.
            const auto factor = static_cast<float>(2 << join);
            EXPECT_THAT(RowAt(patch, kConstants + 1 + join),
                        ElementsAre(factor, 2 * factor, 3 * factor, 4 * factor));
        }
    }
}

// Values that find no register wait in memory, in each phase anew, and the phases after it find their inputs.
TEST_P(Direct3DHull, PhasesMayNeedMemory)
{
    // More values than the registers can hold at the same time, as the check of scratchBytes
    // confirms.
    constexpr uint32_t kValues = 200;
    BytecodeProgram program = Begin(kPoints);
    // Builds the same body for both kinds of phase. Each temporary is the sum of the one before
    // and the input, so number i holds i + 1 times the input.
    const auto add = [&](const TokenList& input) {
        program.Add(Opcode::DclOutput, {Masked(Output, 0)});
        program.Add(Opcode::DclTemps, {}, {.words = {kValues + 1}});
        program.Add(Opcode::Mov, {Masked(Temp, 0), input});
        for (uint32_t i = 1; i <= kValues; ++i)
            program.Add(Opcode::Add, {Masked(Temp, i), Swizzled(Temp, i - 1), input});
        // Runs from the last temporary down to the first. As the first is read at the very end,
        // none can be given up before the sums are complete.
        for (uint32_t i = 1; i <= kValues; ++i) // which needs the first ones last
            program.Add(Opcode::Max, {Masked(Temp, 0), Swizzled(Temp, 0), Swizzled(Temp, kValues + 1 - i)});
        program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 0)}).Add(Opcode::Ret);
    };
    program.Add(Opcode::HsControlPointPhase);
    program.Add(Opcode::DclInput, {MakeOperand(OutputControlPointId, 0)});
    program.Add(Opcode::DclInput, {Element(Input, kPoints, 0, Mask(15))});
    // Each control point adds up its own input, and the phase for the patch that of point 2, so
    // the values kept in memory differ between them.
    add(Element(Input, Index(MakeOperand(OutputControlPointId, Select(0))), 0));
    program.Add(Opcode::HsForkPhase);
    program.Add(Opcode::DclInput, {Element(InputControlPoint, kPoints, 0, Mask(15))});
    add(Element(InputControlPoint, 2, 0));
    ASSERT_TRUE(Compile(program));

    const auto& record = *reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output);
    // Without this the test could pass with all values in registers and show nothing about memory.
    EXPECT_NE(record.scratchBytes, 0u);
    // The channels mix signs: point 0 of patch 0 has {0.5, -1, -0.5, 0}. The largest sum is the
    // last for positive numbers and the first for negative ones.
    const auto input = [](uint32_t point, uint32_t patch) {
        const auto number = static_cast<float>(point + patch);
        return Vec4{number + 0.5f, -1 + number, -0.5f + number, number};
    };
    ControlPoints points;
    for (uint32_t point = 0; point < kPoints; ++point)
        points.inputs.push_back({input(point, 0)});
    SharedUnits units;
    const auto patches = RunHull(record, GetParam(), points, units);
    // Repeats the sums one at a time, so that rounding is the same as in the shader. An input of
    // 0.5 ends at 201 * 0.5 = 100.5, while -1 stays -1.
    const auto expect = [&](const Vec4& found, const Vec4& from) {
        for (uint32_t channel = 0; channel < 4; ++channel) {
            float value = from[channel], most = value;
            for (uint32_t i = 0; i < kValues; ++i)
                most = std::max(most, value += from[channel]);
            EXPECT_EQ(found[channel], most);
        }
    };
    for (uint32_t patch = 0; patch < patches.size(); ++patch) {
        // One constant, then a pair of rows for each point, in each of the patches that the thread
        // worked on.
        expect(RowAt(patches[patch], kConstants), input(2, patch));
        for (uint32_t point = 0; point < kPoints; ++point)
            expect(RowAt(patches[patch], kConstants + 2 + 2 * point), input(point, patch));
    }
}

// Not all phases are there for what they hand on.
TEST_P(Direct3DHull, PhasesMayOnlyWriteViews)
{
    BytecodeProgram program = Begin();
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {0})});
    // The two phases have no outputs and write 16 bytes each, side by side, so the view shows
    // whether both have run.
    for (const Opcode phase : {Opcode::HsForkPhase, Opcode::HsJoinPhase}) {
        const uint32_t at = phase == Opcode::HsForkPhase ? 0 : 16;
        program.Add(phase);
        program.Add(Opcode::StoreRaw, {Masked(UnorderedAccessView, 0), Immediate(at),
                                       Immediate(std::array{1.0f, 2.0f, 3.0f, 4.0f})});
        program.Add(Opcode::Ret);
    }
    // A phase with an output stands beside them, so the patch has something to compare as well.
    BeginFork(program, 0);
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::Mov, {Masked(Output, 0), Immediate(std::array{5.0f, 6.0f, 7.0f, 8.0f})});
    program.Add(Opcode::Ret);
    ASSERT_EQ(Compile(program), GetParam() != RenderCoreFamily::FamA) << "which writes no views here";
    // For FamA the refusal was expected, and there is nothing to run.
    if (!output)
        return;
    SharedUnits units;
    // Exactly as long as the two writes together.
    units.surfaces[kFirstView] = Surface::Zeros(32);
    const Rows patch = RunHull(Record(), GetParam(), {.inputs = {{}, {}, {}}}, units)[0];
    EXPECT_THAT(RowAt(patch, kConstants), ElementsAre(5, 6, 7, 8));
    // Both phases write 1 to 4, so dword 5 is 2 again.
    for (uint32_t i = 0; i < 8; ++i)
        EXPECT_EQ(std::bit_cast<float>(units.surfaces[kFirstView].Dword(i)), 1 + i % 4) << i;
}

// Without outputs of their own, control points stay what they are. Views tell how often each phase ran.
TEST_P(Direct3DHull, ControlPointsPassUnchanged)
{
    // Different from the number of points, so the two counters can't be mistaken for one another.
    constexpr uint32_t kInstances = 4;
    const std::vector<SD3D10SignatureElement> elements = {{0, 0, 15, {}}, {0, 1, 15, {}}};
    const SD3D10Signature points = {elements.data(), 2};
    // Inputs and outputs share one signature. The program declares no outputs for its points, so
    // this alone tells which registers are to be passed on.
    const SD3D10SignatureSet signatures = {points, points, {}};
    // FamA writes no views, so its program lacks the two counting phases and has none for control
    // points at all.
    const bool hasViews = GetParam() != RenderCoreFamily::FamA;
    BytecodeProgram program = Begin(kPoints);
    // Each run of a phase adds 1 to the dword at this byte.
    const auto count = [&](uint32_t at) {
        program.Add(Opcode::AtomicIAdd,
                    {MakeOperand(UnorderedAccessView, 0, {0}), Immediate(at), Immediate(1)});
    };
    if (hasViews) {
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {0})});
        // This phase has an effect but no output, so it must run although the points are only
        // copied.
        program.Add(Opcode::HsControlPointPhase);
        count(0);
        program.Add(Opcode::Ret);
        program.Add(Opcode::HsForkPhase);
        program.Add(Opcode::DclHsForkPhaseInstanceCount, {}, {.words = {kInstances}});
        count(4);
        program.Add(Opcode::Ret);
    }
    BeginFork(program, 0);
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::Mov, {Masked(Output, 0), Immediate(std::array{9.0f, 8.0f, 7.0f, 6.0f})});
    program.Add(Opcode::Ret);
    ASSERT_TRUE(Compile(program, &signatures));
    SharedUnits units;
    units.surfaces[kFirstView] = Surface::Zeros(8);
    const std::vector<Rows> patches = RunHull(Record(), GetParam(), kInputs, units);
    const Rows& patch = patches[0];
    // Both counters grow with the number of patches that the thread worked on: by 3 for the points
    // and by 4 for the instances.
    if (hasViews) {
        EXPECT_THAT(units.surfaces[kFirstView].Dwords(),
                    ElementsAre(kPoints * patches.size(), kInstances * patches.size()));
    }
    EXPECT_THAT(RowAt(patch, kConstants), ElementsAre(9, 8, 7, 6));
    // One constant takes a pair of rows, and so the points begin at row 4.
    constexpr uint32_t kFirstPoint = kConstants + 2;
    // Each point has two registers and takes two rows, so point 2 lies four rows behind point 0.
    // It brought one register, and only that one is compared.
    EXPECT_THAT(RowAt(patch, kFirstPoint), ElementsAre(1, 2, 3, 4));
    EXPECT_THAT(RowAt(patch, kFirstPoint + 1), ElementsAre(5, 6, 7, 8));
    EXPECT_THAT(RowAt(patch, kFirstPoint + 4), ElementsAre(3, 0, 0, 0));
}

// Threads that work on two points have no message that tells what is mapped.
TEST(Direct3D11Hull, ControlPointsPassUnchangedBesideAnyMessage)
{
    constexpr uint32_t kPlane = 3 << 11, kTexture = 2;
    constexpr auto kFamily = RenderCoreFamily::FamD;
    const std::vector<SD3D10SignatureElement> elements = {{0, 0, 15, {}}};
    const SD3D10Signature signature = {elements.data(), 1};
    const SD3D10SignatureSet signatures = {signature, signature, {}};
    BytecodeProgram program(ProgramType::Hull);
    program.DeclarePatches(kPoints, kPoints);
    program.Add(Opcode::DclResource, {MakeOperand(Resource, 0, {kTexture})}, {kPlane, {}, {0x5555}});
    // There is no phase for control points, so the compiler has to supply the copy of the points
    // that the signature asks for.
    program.Add(Opcode::HsForkPhase).Add(Opcode::DclTemps, {}, {.words = {2}});
    // The temporary starts as 0 and is the address of the load. The load then puts its status into
    // x, so a nonzero result can't be a leftover.
    program.Add(Opcode::DclOutput, {Masked(Output, 0)}).Add(Opcode::Mov, {Masked(Temp, 0), Immediate(0)});
    program.Add(Opcode::LdFeedback,
                {Masked(Temp, 1), Masked(Temp, 0, 1), Swizzled(Temp, 0), Swizzled(Resource, kTexture)});
    // Hands on the status and not the texel, which remains unused.
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 0, 0)}).Add(Opcode::Ret);

    Direct3DClient client(kFamily);
    SCompilerOutputCommon* output = nullptr;
    ASSERT_TRUE(client.functions.compileHullShader(client.compiler, program.Tokens(), &signatures, nullptr,
                                                   OPTIMIZER_LEVEL::Default, &output));
    SharedUnits units;
    units.textures[kFirstResource + kTexture] = {.size = {64, 32, 1}};
    const ControlPoints points = {.inputs = {{Vec4{1, 2, 3, 4}}, {Vec4{2}}, {Vec4{3}}}};
    const Rows patch =
        RunHull(*reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output), kFamily, points, units)[0];
    // A status with all bits set is expected for the simulated texture.
    EXPECT_EQ(std::bit_cast<uint32_t>(RowAt(patch, kConstants)[0]), ~0u);
    // The feedback and the copy happen in one program, and neither may disturb the other.
    for (uint32_t point = 0; point < kPoints; ++point)
        EXPECT_EQ(RowAt(patch, kConstants + 2 + 2 * point), points.inputs[point][0]);
    client.functions.deleteHullOutput(&output);
}

// The pipeline says where buffers are, and brings the address of what the program has of its own.
TEST(Direct3D12Hull, PhasesFindTheirConstants)
{
    // The entry is where the pipeline places the buffers, and the other number is the address at
    // which the program's own constants will lie.
    constexpr uint32_t kEntry = 30, kOwnConstants = 0x20000;
    TokenList own;
    // Immediate constants are given as dwords, so the floats go in by their bits.
    for (const float value : {5.0f, 6.0f, 7.0f, 8.0f})
        own.push_back(std::bit_cast<uint32_t>(value));
    for (const RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC}) {
        BytecodeProgram program(ProgramType::Hull, 5, 1);
        program.DeclarePatches(1, 1);
        program.AddImmediateConstants(own);
        // The operand names the range 7, which covers registers 4 and 5. The shader reads register
        // 5, the second of them, so the offset within the range counts too.
        program.Add(Opcode::DclConstantBuffer, {MakeOperand(ConstantBuffer, Swizzle(), {7, 4, 5})},
                    {.words = {8, 0}});
        program.Add(Opcode::HsControlPointPhase);
        program.Add(Opcode::DclOutput, {Masked(Output, 0)});
        // Range 7, register 5, row 1.
        program.Add(Opcode::Mov, {Masked(Output, 0), MakeOperand(ConstantBuffer, Swizzle(), {7, 5, 1})});
        program.Add(Opcode::Ret);
        program.Add(Opcode::HsForkPhase);
        program.Add(Opcode::DclOutput, {Masked(Output, 0)});
        program.Add(Opcode::Mov, {Masked(Output, 0), MakeOperand(ImmediateConstantBuffer, Swizzle(), {0})});
        program.Add(Opcode::Ret);

        // Serves only to hold the buffers and put them into the units. The shader is compiled by
        // the other client.
        Direct3DClient client(family); // for its buffers
        Direct3D12Client newer(family);
        // Places the two registers from 4 on at the entries from kEntry on, so register 5 comes to
        // entry 31.
        newer.Bind(D3D12RangeType::ConstantBuffers, SPipelineBinding::Kind::ConstantBuffers, 4, 2, kEntry);
        SCompilerOutputCommon* output = nullptr;
        ASSERT_TRUE(newer.functions.compileHullShader(newer.compiler, program.Tokens(), newer.Pipeline(),
                                                      nullptr, nullptr, OPTIMIZER_LEVEL::Default, &output));
        // This client counts its buffers from kFirstConstantBuffer, which is therefore taken off.
        // Row 0 stays zero, so a read of the wrong row would show.
        client.buffers[kEntry + 1 - kFirstConstantBuffer] = {Vec4{}, Vec4{1, 2, 3, 4}};
        SharedUnits units;
        client.PutConstantBuffers(*output, units);
        units.memory[kOwnConstants].resize(64); // reads take whole blocks
        std::memcpy(units.memory[kOwnConstants].data(), own.data(), own.size() * sizeof(uint32_t));
        // The first dword of the driver's constants is the address of the program's own, carried
        // as the bits of a float.
        const ControlPoints points = {.inputs = {{Vec4{}}},
                                      .driverConstants = {{std::bit_cast<float>(kOwnConstants)}, {}}};
        const Rows patch = RunHull(*reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output), family,
                                   points, units)[0];
        // The constant comes from the program's own rows and the point from the bound buffer, so
        // each way to find constants is checked by itself.
        EXPECT_THAT(RowAt(patch, kConstants), ElementsAre(5, 6, 7, 8));
        EXPECT_THAT(RowAt(patch, kConstants + 2), ElementsAre(1, 2, 3, 4));
        // There is no fixture here to free the output, and each family makes one.
        newer.functions.deleteHullOutput(&output);
    }
}

// Runs each TEST_P above once for each of the four families. The two tests for single clients
// stand outside and name their families themselves.
INSTANTIATE_TEST_SUITE_P(Generations, Direct3DHull,
                         testing::Values(RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                         RenderCoreFamily::FamC, RenderCoreFamily::FamD));

} // namespace
} // namespace OXA::TestTools
