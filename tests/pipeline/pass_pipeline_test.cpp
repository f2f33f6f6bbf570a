// The pass pipeline: which steps run when, what a failure ends, and what the steps that it owns note.
#include "ir/program/scalar_contexts.h"
#include "passes/base/recompute_features.h"
#include "pipeline/driver_steps.h"
#include "pipeline/pipeline_steps.h"
#include "pipeline/step_table.h"
#include "shared/compile_host.h"
#include "shared/ir_program_text.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::ElementsAre;
using TestTools::IRProgramText;

// Drives runs of the pipeline over tiny programs and checks which steps ran, what they left in the
// result and which decisions they made. The first tests pass a table of steps to CPipelineRun::Run
// and read the names that this observer collected or the retries that were asked for. The later
// ones call single step functions on a prepared program, with the state that earlier steps would
// have left set by hand. Where a step needs to know what the payload holds, WithPayload declares
// it first.
class StepNames : public IPipelineObserver
{
public:
    // Called once a step is done; a step that fails is not reported, so its name is missing from
    // the list.
    void AfterStep(const char* step, const CIRProgram&) override { names.push_back(step); }
    std::vector<std::string> names;
};

// Members are initialised in the order of their declaration: request takes limits and the address
// of steps, so it has to stay behind both.
struct Pipeline
{
    explicit Pipeline(const char* text = "KeepAlive = r1", const CompileOptionSet& without = {})
        : program(text), request{.limits = limits, .simdWidth = 8, .without = without, .observer = &steps}
    {
    }
    // The run works on the fixture's own program, request and result, so the result can still be
    // read when the run was only a temporary. The tests set options, limits and width before they
    // call this.
    CPipelineRun Start() { return CPipelineRun(*program, request, result); }

    IRProgramText program;
    SExecutionLimits limits;
    StepNames steps;
    SPipelineRequest request;
    SPipelineResult result;
};

void Nothing(CPipelineRun&) {}
// Marks the program the way a pass with changes does; the run's own flag, which the conditions ask
// for, follows from it.
void Change(CPipelineRun& run) { run.program.features.Set(IRFeature::Changed); }
void FailStep(CPipelineRun& run) { run.status = ErrorCode::OutOfMemory; }

TEST(PassPipeline, RunsWhatBelongsToAStepOnlyWithIt)
{
    // "plain" changes nothing, so its first follower is skipped. "changes" is wanted because
    // FoldConstants is on and SinkPlanes isn't, and "more" stands between it and the last follower
    // to show that the answer survives a follower without changes. "unwanted" takes its follower
    // along even though that one is wanted always. "fails" ends the run, so neither its follower
    // nor "too late" is reached.
    constexpr SPipelineStep kSteps[] = {
        Step("plain", Always, Nothing),
        Then("after a change", Is<&CPipelineRun::changed>, Nothing),
        Step("changes", On<CompileOption::FoldConstants> && !On<CompileOption::SinkPlanes>, Change),
        Then("more", Always, Nothing),
        Then("after the change", Is<&CPipelineRun::changed>, Nothing),
        Step("unwanted", Is<&CPipelineRun::isVec4> || Has<IRFeature::Loop>, Nothing),
        Then("of the unwanted", Always, Nothing),
        Step("fails", Always, FailStep),
        Then("behind the failure", Always, Nothing),
        Step("too late", Always, Nothing),
    };
    Pipeline pipeline;
    pipeline.program->options[CompileOption::FoldConstants] = 1;
    CPipelineRun run = pipeline.Start();
    run.Run(kSteps);
    EXPECT_EQ(run.status, ErrorCode::OutOfMemory);
    EXPECT_THAT(pipeline.steps.names, ElementsAre("plain", "changes", "more", "after the change"));
}

// The driver compiles once more without what made the program too large, and that is final.
TEST(PassPipeline, AsksForOneRetryOnly)
{
    using enum CompileOption;
    constexpr SPipelineStep kSteps[] = {
        Step("sinks", On<SinkInstructions>, Change),
        Then("may go", Always, RetryWithout<SinkInstructions>),
        Step("hoists", On<HoistFromLoops>, Change),
        Then("may go", Always, RetryWithout<HoistFromLoops>),
    };
    Pipeline first;
    for (const CompileOption option : {SinkInstructions, HoistFromLoops, RequestRetries})
        first.program->options[option] = 1;
    CPipelineRun run = first.Start();
    run.Run(kSteps);
    // Both followers have asked: a first compilation gathers every step that may be to blame, not
    // just the first.
    EXPECT_EQ(first.result.retryWithout.count(), 2u);

    // Hoisting is taken out of the set again so that the second run still has a step that could
    // ask for a retry.
    first.result.retryWithout.reset(static_cast<uint32_t>(HoistFromLoops));
    Pipeline second("KeepAlive = r1", first.result.retryWithout);
    // The option to sink is switched on here as well; that "sinks" doesn't run is due to the
    // request's set alone.
    for (const CompileOption option : {SinkInstructions, HoistFromLoops, RequestRetries})
        second.program->options[option] = 1;
    second.Start().Run(kSteps);
    EXPECT_THAT(second.steps.names, ElementsAre("hoists", "may go"));
    // "may go" ran behind "hoists", yet asked for nothing, because this compilation already goes
    // without something.
    EXPECT_TRUE(second.result.retryWithout.none());
}

// What needs too many registers before anything moves would be compiled a second time for nothing.
TEST(PassPipeline, BlamesStepsOnlyWhereTheProgramHadRoom)
{
    for (const bool hasRoom : {true, false}) {
        // The three values are alive together after the last move, which makes the pressure 3:
        // below a limit of 4, above a limit of 2.
        Pipeline pipeline("ScalarMove r1 = 1 \n ScalarMove r2 = 2 \n ScalarMove r3 = 3 \n KeepAlive = r1 \n "
                          "KeepAlive = r2 \n KeepAlive = r3");
        pipeline.program->options[CompileOption::RequestRetries] = 1;
        pipeline.limits.generalRegisters = hasRoom ? 4 : 2;
        CPipelineRun run = pipeline.Start();
        // Set by hand, because only the motion steps run here.
        run.narrowsInBranches = true;
        run.Run(kMotionSteps);
        EXPECT_TRUE(Ok(run.status));
        EXPECT_EQ(run.pressure, 3u);
        EXPECT_EQ(run.result.retryWithout.test(static_cast<size_t>(CompileOption::MarkUniformClasses)),
                  hasRoom);
    }
}

// That holds for every step that moves code.
TEST(PassPipeline, BlamesNoMovesWithoutRoom)
{
    using enum CompileOption;
    for (const bool hasRoom : {true, false}) {
        Pipeline pipeline;
        pipeline.program->options[RequestRetries] = 1;
        CPipelineRun run = pipeline.Start();
        run.changed = true;
        // The bool counts as 1 or 0. One register below the limit is still room, a pressure equal
        // to the limit is none, so this tests the very edge.
        run.pressure = run.registers - hasRoom;
        // Picks the followers out of the real table by name and runs them without the steps they
        // belong to; run.changed was set above to stand for those. The name is compared as a
        // string, since comparing two char pointers would compare addresses.
        for (const SPipelineStep& step : kMotionSteps)
            if (step.name == std::string("may go") && step.isWanted(run))
                step.run(run);
        for (const CompileOption moves : {HoistFromLoops, HoistLatency, ClusterInstructions})
            EXPECT_EQ(run.result.retryWithout.test(static_cast<size_t>(moves)), hasRoom)
                << static_cast<int>(moves);
    }
}

TEST(PassPipeline, ChoosesTheAllocator)
{
    enum Choice
    {
        kGraph,
        kLinear,
        kSingleBlock,
    };
    struct Case
    {
        const char* what;
        const char* program;
        SHADER_TYPE stage;
        // Zero selects the vec4 path.
        uint32_t width;
        uint32_t widest; // registers that an instruction names
        bool allowsLinearScan;
        Choice choice;
    };
    constexpr const char* kOneBlock = "b0 \n KeepAlive = r1";
    constexpr const char* kBranch = "b0 -> b1, b2 \n If = 0, 0; r9 \n b1 -> b2 \n b2 \n KeepAlive = r1";
    constexpr const char* kLoop = "LoopStart \n L1: \n LoopBreakConditional = L2, L3; r9 \n L2: \n"
                                  "LoopEnd = L1 \n L3: \n KeepAlive = r1";
    // Linear scan is chosen only for the pixel shader with a branch, its option on and no loop;
    // changing any one of these leads back to the graph. For a single block the size of the widest
    // instruction counts: at width 8 three registers pass and four don't, while at width 16 four
    // still pass.
    const Case cases[] = {
        {"a pixel shader", kBranch, SHADER_TYPE::Pixel, 8, 2, true, kLinear},
        {"its option is off", kBranch, SHADER_TYPE::Pixel, 8, 2, false, kGraph},
        {"another stage", kBranch, SHADER_TYPE::Compute, 8, 2, true, kGraph},
        {"a loop", kLoop, SHADER_TYPE::Pixel, 8, 2, true, kGraph},
        {"a single block", kOneBlock, SHADER_TYPE::Compute, 8, 3, true, kSingleBlock},
        {"with a large message", kOneBlock, SHADER_TYPE::Compute, 8, 4, true, kGraph},
        {"which is none for a wide dispatch", kOneBlock, SHADER_TYPE::Compute, 16, 4, true, kSingleBlock},
        {"on the vec4 path", kOneBlock, SHADER_TYPE::Vertex, 0, 0, true, kGraph},
    };
    for (const Case& c : cases) {
        Pipeline pipeline(c.program);
        pipeline.program->subject.stage = c.stage;
        pipeline.program->options[CompileOption::AnalyzeRegions] = 1;
        pipeline.program->options[CompileOption::LinearScan] = c.allowsLinearScan;
        pipeline.request.simdWidth = c.width;
        CPipelineRun run = pipeline.Start();
        // The decisions below look at what the program contains, and no earlier step has noted
        // that here.
        EXPECT_TRUE(Ok(RunPass<CRecomputeFeaturesPass>(run.program)));
        // The texts name only small operands, so the size of the message is put in by hand.
        run.widestInstruction = c.widest;
        FindRegions(run);
        ConsiderLinearScan(run);
        ConsiderSingleBlockAllocator(run);
        EXPECT_TRUE(Ok(run.status));
        // The three checks together make sure that exactly one allocator is chosen; coloring the
        // graph is what remains when neither of the others applies.
        EXPECT_EQ(run.usesLinearScan, c.choice == kLinear) << c.what;
        EXPECT_EQ(run.usesSingleBlockAllocator, c.choice == kSingleBlock) << c.what;
        EXPECT_EQ(run.ColorsGraph(), c.choice == kGraph) << c.what;
    }
}

TEST(PassPipeline, LaysThreadsAlongAFullDimension)
{
    constexpr uint32_t kNone = SGroupDimensions::kNone;
    struct Case
    {
        SThreadGroup group;
        std::optional<IRFeature> preferred;
        uint32_t chosen;
        uint32_t marked;
    };
    // Sizes 16 and 32 count as full and so does 0, while 1, 3, 5, 7 and 8 don't. Without a
    // preference the lowest full dimension wins, and dimension 0 is the fallback with nothing
    // marked. A preference for the second index chooses 1 even where its size of 8 isn't full, but
    // then marks nothing. The last member of the group, where true, overrides that preference.
    const Case cases[] = {
        {{true, {8, 16, 1}}, {}, 1, 1},
        {{true, {3, 5, 7}}, {}, 0, kNone},
        {{true, {32, 16, 1}}, {}, 0, 0},
        {{true, {3, 5, 0}}, {}, 2, 2},
        {{false, {16, 16, 16}}, {}, 0, kNone},
        {{true, {32, 16, 1}}, IRFeature::SecondIndexPreferred, 1, 1},
        {{true, {32, 8, 1}}, IRFeature::SecondIndexPreferred, 1, kNone},
        {{true, {32, 16, 1}, true}, IRFeature::SecondIndexPreferred, 0, 0},
        {{true, {32, 16, 1}}, IRFeature::FirstIndexPreferred, 1, kNone},
    };
    // A copy, because ArrangeThreadGroup writes swapsXAndY into the group it gets.
    for (Case c : cases) {
        const IRProgramText program("KeepAlive = r1");
        if (c.preferred)
            program->features.Set(*c.preferred);
        ArrangeThreadGroup(*program, 16, c.group);
        SCOPED_TRACE(testing::PrintToString(c.group.size));
        EXPECT_EQ(program->groupDimensions.chosen, c.chosen);
        EXPECT_EQ(program->groupDimensions.lowestMarked, c.marked);
        EXPECT_EQ(c.group.swapsXAndY, c.preferred == IRFeature::FirstIndexPreferred);
    }
}

// A program whose payload is declared, as translators do it.
struct WithPayload
{
    // The program keeps a pointer to the context, which therefore has to outlive this object.
    // Chains are enabled here because Declare enters definitions into them.
    WithPayload(CTranslationContext& context, const char* text) : program(text)
    {
        context.Attach(program->home, program->declarations);
        program->context = &context;
        EXPECT_TRUE(Ok(program.EnableChains()));
    }
    // Makes the declaration the definition of reg, so that a step that asks where the register
    // comes from finds the payload item. If declaring fails, the chains are left alone.
    void Declare(const SPayloadItem& item, uint32_t reg)
    {
        ErrorCode status = ErrorCode::Success;
        CIRInstruction* declaration = program->context->DeclareSpecialRegister(status, item, reg);
        EXPECT_TRUE(Ok(status) && Ok(program->chains.SetDefinition(reg, declaration)));
    }
    IRProgramText program;
};

TEST(PassPipeline, PrefersTheDimensionThatPlacesLack)
{
    // r11 is computed from local index 0 and r12 from local index 1. Y is preferred where the
    // places use r11 but not r12, as in "r11, r9". A bare r1 doesn't count, since no
    // ComputeScaledIndex lies between it and the write.
    const struct
    {
        const char* places;
        bool prefersY;
    } cases[] = {
        {"r11, r12", false}, {"r11, r11", true}, {"r12, r12", false}, {"r11, r9", true}, {"r1, r9", false},
    };
    for (const auto& c : cases) {
        CTranslationContext context({}, 1);
        const std::string text = std::string(R"(
            ComputeScaledIndex r11 = r8[1], r1, 16
            ComputeScaledIndex r12 = r8[6], r2, 16
            SurfaceWriteTyped2D = r20, r21, r22, r23, )") +
                                 c.places;
        WithPayload test(context, text.c_str());
        test.Declare({PayloadKind::ComputeLocalId, 0, 0}, 1);
        test.Declare({PayloadKind::ComputeLocalId, 1, 0}, 2);
        FindPreferredDimension(*test.program);
        EXPECT_EQ(test.program->features.Has(IRFeature::SecondIndexPreferred), c.prefersY) << c.places;
    }
}

TEST(PassPipeline, CountsGroupsAlongYFirst)
{
    CTranslationContext context({}, 1);
    // Only elements 1 and 6 of the thread header trade places. Element 5 stays, and so does r4[1],
    // because r4 isn't the header.
    WithPayload test(context, R"(
        ScalarAddS32 r2 = r1[1], r1[6]
        ScalarAddS32 r3 = r1[5], r4[1])");
    test.Declare({PayloadKind::ThreadHeader}, 1);
    test.program->features.Set(IRFeature::FirstIndexPreferred);
    SThreadGroup group;
    ArrangeThreadGroup(*test.program, 8, group);
    const std::string text = TestTools::ToText(test.program.Graph());
    EXPECT_THAT(text, testing::HasSubstr("r1[6], r1[1]"));
    EXPECT_THAT(text, testing::HasSubstr("r1[5], r4[1]"));
}

TEST(PassPipeline, NotesWhichInputsAPixelShaderReads)
{
    const auto context = CPixelTranslationContext::Create({}, 1, 1);
    ASSERT_TRUE(context);
    // Four elements belong to one channel, and the last number of the declaration is the
    // register's first channel. So r1[0] and r1[3] are both channel 0 of attribute 0, r2[4] is
    // channel 2 + 1 = 3, and the mask is 0b1001. r3 is read whole and covers channels 0 and 1; r4
    // is declared but never read.
    WithPayload test(*context, R"(
        ScalarAdd r9 = r1[0], r1[3]
        ScalarAdd r8 = r2[4], r9
        ScalarAdd r7 = r3, r8)");
    test.Declare({PayloadKind::PixelAttribute, 0, 0}, 1);
    test.Declare({PayloadKind::PixelAttribute, 0, 2}, 2);
    test.Declare({PayloadKind::PixelAttribute, 5, 0}, 3);
    test.Declare({PayloadKind::PixelAttribute, 6, 0}, 4);
    MarkInputsRead(*test.program);
    EXPECT_EQ(context->inputChannelsRead[0], 0b1001);
    EXPECT_EQ(context->inputChannelsRead[5], 0b0011);
    EXPECT_EQ(context->inputChannelsRead[6], 0);
}

TEST(PassPipeline, HalvesLogicWhereMostOfALongKernelIsWide)
{
    struct Case
    {
        uint32_t wide;
        uint32_t narrow;
        bool mayHalve;
        bool halves;
    };
    // 1000 instructions are too few even if all are wide. 900 of 1200 is exactly three quarters
    // and not enough, 901 of 1201 is just above. The last case differs from the third only in its
    // option.
    for (const Case& c : {Case{1000, 0, true, false},
                          {900, 300, true, false},
                          {901, 300, true, true},
                          {901, 300, false, false}}) {
        std::string text;
        for (uint32_t i = 0; i < c.wide + c.narrow; ++i)
            text += i < c.wide ? "ScalarAddS64 r1:s64 = r2, r3\n" : "ScalarAddS32 r1:s32 = r2, r3\n";
        Pipeline pipeline(text.c_str());
        pipeline.program->subject.stage = SHADER_TYPE::Compute;
        pipeline.program->options[CompileOption::HalveWideLogic] = c.mayHalve;
        // Runs just the last entry of the table, so the step that decides on halving has to stay
        // at its end.
        pipeline.Start().Run(kAllocationSteps.last(1));
        EXPECT_EQ(pipeline.program.Block(0).halvesWideLogic, c.halves)
            << c.wide << " of " << c.wide + c.narrow;
    }
}

} // namespace
} // namespace OXA
