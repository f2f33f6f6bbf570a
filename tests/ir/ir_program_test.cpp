// Programs from the functions of a shader to native code.
#include "ir/flat_list.h"
#include "ir/program/scalar_contexts.h"
#include "shared/allocation_failure.h"
#include "shared/compile_host.h"
#include "shared/emission.h"
#include "shared/idle_translator.h"
#include "shared/ir_program_text.h"
#include "translate/translator.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using TestTools::CompileHost;
using TestTools::IRProgramText;

// Writes one instruction for each function, and remembers their order.
class Translator : public TestTools::IdleTranslator
{
public:
    using IdleTranslator::IdleTranslator;

    // Tests set the status to make program creation fail at this step.
    ErrorCode DeclarePayloadRegisters() override { return payloadStatus; }
    ErrorCode TranslateFunction(CShaderILFunction& function, CIRBlock& block) override
    {
        order.push_back(function.Number());
        // The register is named after the function, so both the recorded order and the text of a
        // flow graph tell whose body was written where.
        const std::string text = "ScalarMove r" + std::to_string(function.Number()) + " = 1";
        return block.AppendInstruction(TestTools::ParseInstruction(block.home, text));
    }

    std::vector<uint32_t> order;
    ErrorCode payloadStatus = ErrorCode::Success;
};

// Takes the context by reference, so callers have to create it first and check it for null before
// they call this.
STranslationSetup SetupOf(CTranslationContext& context, const SHardwareFlags& hardware)
{
    return {.context = context,
            .hardware = hardware,
            .platform = {ProductFamily::NEB, {}, RenderCoreFamily::FamC, 0, 0, 0, 0},
            .client = COMPILER_CLIENT_TYPE::Direct3D10,
            .stage = SHADER_TYPE::Pixel,
            .isVec4 = false,
            .simdMode = 8};
}

struct Compile
{
    // The functions have to be added to the host before this call. Each call makes a new context
    // and translator, so the recorded order starts empty.
    RefPtr<CIRProgram> Translate()
    {
        context = CPixelTranslationContext::Create({}, 1, 1);
        translator = MakeRef<Translator>(SetupOf(*context, hardware));
        return CIRProgram::Create(host, *translator, *context);
    }

    // Members are destroyed in reverse order, so the translator goes before the context, and both
    // go before the host.
    CompileHost host;
    SHardwareFlags hardware;
    RefPtr<CTranslationContext> context;
    RefPtr<Translator> translator;
};

TEST(IRProgram, TranslatesWhatIsCalledBeforeItsCallers)
{
    Compile compile;
    CompileHost& host = compile.host;
    host.AddFunction(ILFunctionKind::Main, 1);
    host.AddFunction(ILFunctionKind::Subroutine, 2);
    // A subroutine that is marked unreachable is neither translated nor given a place in the
    // program.
    host.AddFunction(ILFunctionKind::Subroutine, 3).Calls().reachable = false;
    CShaderILFunction& outer = host.AddFunction(ILFunctionKind::InterfaceBody, 10);
    CShaderILFunction& inner = host.AddFunction(ILFunctionKind::InterfaceBody, 11);
    CShaderILFunction& innermost = host.AddFunction(ILFunctionKind::InterfaceBody, 12);
    host.AddFunction(ILFunctionKind::InterfaceBody, 13).Calls().recursive = true;
    // The caller comes first, then the callee. Body 12 ends up with two callers, 10 and 11.
    CompileHost::AddCall(outer, inner);
    CompileHost::AddCall(outer, innermost);
    CompileHost::AddCall(inner, innermost);
    host.AddFunction(ILFunctionKind::Entry, 20).Calls().reachable = false;

    const auto program = compile.Translate();
    ASSERT_TRUE(program);
    // Interface bodies come first, callees before callers: 10 needs 11 and 11 needs 12, so the
    // order is 12, 11, 10, with 12 translated once although two bodies call it. Entry 20 follows
    // even though it is marked unreachable, then the main program and subroutine 2. Function 3 and
    // the recursive 13 are left out.
    EXPECT_THAT(compile.translator->order, ElementsAre(12, 11, 10, 20, 1, 2));
    ASSERT_EQ(program->functions.Size(), 2u) << "nobody calls the third one";
    EXPECT_TRUE(program->subroutines.Get(10));
    EXPECT_FALSE(program->subroutines.Get(13)) << "a recursive body can't be put into itself";
    EXPECT_EQ(program->embedded.Size(), 1u);

    // The main program sits at index 0 and subroutine 2 at index 1. The search by id skips the
    // main program, so a lookup of 1 finds nothing although that function exists.
    EXPECT_EQ(program->FindFunctionById(2), program->functions[1].Get());
    EXPECT_EQ(program->FindFunctionById(1), nullptr) << "the main program is never called";
}

TEST(IRProgram, PutsSharedBodiesIntoEveryFunction)
{
    Compile compile;
    compile.host.AddFunction(ILFunctionKind::Main, 1);
    compile.host.AddFunction(ILFunctionKind::Subroutine, 2);
    compile.host.AddFunction(ILFunctionKind::Shared, 30);
    const auto program = compile.Translate();
    ASSERT_TRUE(program);
    // A shared body is translated again for each function, right after that function's own code,
    // instead of once for the whole program.
    EXPECT_THAT(compile.translator->order, ElementsAre(1, 30, 2, 30));
    // The translator writes to r30 for function 30, so finding that register in the second
    // function proves that the body landed in its flow graph.
    EXPECT_THAT(TestTools::ToText(*program->functions[1]->flowGraph), HasSubstr("r30"));
}

TEST(IRProgram, DeclaresTheRegistersThatCallsReturnBy)
{
    Compile compile;
    compile.host.AddFunction(ILFunctionKind::Main, 1);
    auto program = compile.Translate();
    // The plain translator declares no payload registers, which leaves the list empty; this is the
    // baseline for the second program below.
    EXPECT_TRUE(program->declarations.IsEmpty());

    struct Translator4 : Translator
    {
        using Translator::Translator;
        ErrorCode DeclarePayloadRegisters() override
        {
            Context().returnStackSize = 9;
            Context().functionSlots = 2;
            // Reserves two register numbers in the context, one for each function slot, so that
            // later code doesn't get them too.
            Context().firstFunctionSlot = Context().translated.Take(2);
            return ErrorCode::Success;
        }
    };
    const auto context = CPixelTranslationContext::Create({}, 1, 1);
    Translator4 translator(SetupOf(*context, compile.hardware));
    program = CIRProgram::Create(compile.host, translator, *context);
    std::vector<uint32_t> spans;
    for (const CIRInstruction& ir : program->declarations)
        spans.push_back(ir.Destination(0).span);
    // The return stack is one declaration that spans nine registers, and each of the two function
    // slots has a declaration of one register behind it.
    EXPECT_THAT(spans, ElementsAre(9, 1, 1));
}

TEST(IRProgram, FailsWithItsTranslatorAndWithoutMemory)
{
    Compile compile;
    compile.host.AddFunction(ILFunctionKind::Main, 1);
    CompileHost::AddCall(compile.host.AddFunction(ILFunctionKind::InterfaceBody, 10),
                         compile.host.AddFunction(ILFunctionKind::InterfaceBody, 11));
    // The context and translator are made anew in each run, while the host with its functions is
    // built outside and shared by the runs.
    const uint64_t failures = TestTools::ForEachAllocationFailure([&] {
        const auto context = CPixelTranslationContext::Create({}, 1, 1);
        // The context may be null here, and SetupOf takes a reference, so it must be tested before
        // it is dereferenced.
        const auto translator =
            context ? MakeRef<Translator>(SetupOf(*context, compile.hardware)) : RefPtr<Translator>();
        if (!translator)
            return;
        const auto program = CIRProgram::Create(compile.host, *translator, *context);
        // Creation may fail, but a program that does come back has to hold its main function.
        EXPECT_TRUE(!program || program->functions.Get(0)) << "a program without its main function";
    });
    // Guards the loop itself: if hardly any allocation had been made to fail, the checks above
    // would pass without showing anything.
    EXPECT_GT(failures, 20u);

    const auto context = CPixelTranslationContext::Create({}, 1, 1);
    Translator translator(SetupOf(*context, compile.hardware));
    // Memory is plentiful now, so a null program can only come from the translator's own error,
    // which Create must not swallow.
    translator.payloadStatus = ErrorCode::Failure;
    EXPECT_FALSE(CIRProgram::Create(compile.host, translator, *context));
}

// Only hull kernels go on behind the functions that follow their main program.
TEST(IRProgram, JumpsOverTheFunctionsOfAHullKernel)
{
    constexpr const char* kMain = "NoOperation";
    constexpr const char* kWithFunction = R"(
          NoOperation
        function 2
          NoOperation)";
    struct Case
    {
        SHADER_TYPE stage;
        const char* text;
        std::vector<std::string> opcodes;
    };
    // The second and third rows share one text and differ only in the stage, so the extra jump
    // comes from the hull stage and not from the function. The first row shows that a hull program
    // without functions needs no jump.
    const Case cases[] = {
        {SHADER_TYPE::Hull, kMain, {"no-operation"}},
        {SHADER_TYPE::Hull, kWithFunction, {"no-operation", "jump", "no-operation"}},
        {SHADER_TYPE::Vertex, kWithFunction, {"no-operation", "no-operation"}},
    };
    for (const Case& c : cases) {
        // Each row has an emission of its own, so code and labels of one program don't run into
        // the next.
        TestTools::Emission emission(RenderCoreFamily::FamC);
        const IRProgramText program(c.text);
        program->subject.stage = c.stage;
        std::vector<std::string> opcodes;
        // The opcode ends at the first space or parenthesis. A line with neither is kept whole,
        // since substr then runs to the end.
        for (const std::string& line :
             emission.LinesFrom([&] { return program->EmitNativeCode(emission.emitter); }))
            opcodes.push_back(line.substr(0, line.find_first_of("( ")));
        EXPECT_EQ(opcodes, c.opcodes);
        // Resolves the jump's target, which fails if the jump was emitted but its label was never
        // placed.
        EXPECT_TRUE(Ok(emission.code.BindLabels()));
    }
}

} // namespace
} // namespace OXA
