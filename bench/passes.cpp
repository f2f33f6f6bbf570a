// How the time of passes grows with the program.
#include "passes/analysis/lifetimes.h"
#include "passes/analysis/uniform_values.h"
#include "passes/late/partial_writes.h"
#include "passes/late/trim_results.h"
#include "passes/late/trim_write_masks.h"
#include "passes/rewrite/rewrite.h"
#include "passes/ssa/resolve_phis.h"
#include "passes/ssa/unique_names.h"
#include "passes/transform/fold.h"
#include "passes/transform/propagate_moves.h"
#include "passes/transform/value_numbering.h"
#include "pipeline/pass_pipeline.h"
#include "shared/random_ir.h"
#include "shared/translated_program.h"

#include <benchmark/benchmark.h>

#include <memory>

namespace OXA {
namespace {

using TestTools::RandomIRProgram;

// Each round works on a program of its own, which takes no part in the time.
template <class Program, class Work>
void Measure(benchmark::State& state, Program makeProgram, Work work)
{
    for (auto _ : state) {
        state.PauseTiming();
        {
            // The inner scope ends the program's life while the clock stands still, so neither
            // building nor freeing it is measured.
            const auto program = makeProgram();
            state.ResumeTiming();
            // A program that failed to build is not given to the work; both kinds of failure end
            // in the same error.
            if (!Ok(program->status) || !Ok(work(**program)))
                state.SkipWithError("failed");
            state.PauseTiming();
        }
        // The next round begins with a pause, which needs a running clock.
        state.ResumeTiming();
    }
    // Gives the length to the fit that Complexity asks for in Lengths.
    state.SetComplexityN(state.range(0));
}

// For work that needs a program with chains. The text is made once from a fixed seed, so the
// rounds of one length all rebuild the same program.
template <class Work>
void MeasureOne(benchmark::State& state, Work work)
{
    const std::string text =
        RandomIRProgram(1, {.isVec4 = true, .length = static_cast<uint32_t>(state.range(0))});
    const auto makeProgram = [&text] {
        auto program = std::make_unique<TestTools::IRProgramText>(text);
        // Done while the program is made, so the chains are not part of the time. Their status
        // joins the program's, where Measure checks it.
        Merge(program->status, program->EnableChains());
        return program;
    };
    Measure(state, makeProgram, work);
}

// The arguments of the pass are template parameters, which leaves a plain function of the state
// for BENCHMARK to register.
template <class Pass, auto... arguments>
void OnePass(benchmark::State& state)
{
    MeasureOne(state, [](CIRProgram& program) { return RunPass<Pass>(program, arguments...); });
}

// Builds the regions of the first function only, on a flow graph that already exists.
void Regions(benchmark::State& state)
{
    MeasureOne(state, [](CIRProgram& program) {
        CFlowGraph& graph = *program.functions[0]->flowGraph;
        return graph.regions.Build(graph);
    });
}

void Pipeline(benchmark::State& state)
{
    // The second argument picks the kind of program, and both the text and its translation have to
    // agree on it.
    const bool isVec4 = state.range(1) != 0;
    const std::string text = RandomIRProgram(
        1, {.isVec4 = isVec4, .length = static_cast<uint32_t>(state.range(0)), .hasUniqueNames = false});
    const auto makeProgram = [&] { return std::make_unique<TestTools::TranslatedProgram>(text, isVec4); };
    Measure(state, makeProgram, [](CIRProgram& program) {
        const SExecutionLimits limits;
        SPipelineResult result;
        return RunPassPipeline(program, {.limits = limits, .simdWidth = 8}, result);
    });
}

// Lifetimes, names and phis, of a program as the translator leaves it.
void UniqueNames(benchmark::State& state)
{
    const std::string text =
        RandomIRProgram(1, {.length = static_cast<uint32_t>(state.range(0)), .hasUniqueNames = false});
    const auto makeProgram = [&] { return std::make_unique<TestTools::TranslatedProgram>(text, false); };
    Measure(state, makeProgram, [](CIRProgram& program) {
        // The later passes build on the lifetimes, so these come first. Without chains, the number
        // of values is the bound that the translation left, where Lifetimes can ask the chains.
        ErrorCode status = FindLifetimes(program, {program.context->translated.Bound()});
        Merge(status, RunPass<CUniqueNamesPass>(program, 8u));
        Merge(status, RunPass<CResolvePhisPass>(program));
        return status;
    });
}

void Lifetimes(benchmark::State& state)
{
    MeasureOne(state, [](CIRProgram& program) {
        return FindLifetimes(program, {program.chains.DefinitionCount()});
    });
}

// The range takes both ends and the powers of 4 between them: 1250, 4096, 16384, 65536 and 80000.
void Lengths(benchmark::internal::Benchmark* benchmark)
{
    benchmark->RangeMultiplier(4)->Range(1250, 80000)->Complexity()->Unit(benchmark::kMillisecond);
}

BENCHMARK(Regions)->Apply(Lengths);
BENCHMARK(Lifetimes)->Apply(Lengths);
BENCHMARK(UniqueNames)->Apply(Lengths);
BENCHMARK(OnePass<CUniformValuesPass, true>)->Apply(Lengths);
BENCHMARK(OnePass<CTrimWriteMasksPass>)->Apply(Lengths);
BENCHMARK(OnePass<CBypassPartialWritesPass>)->Apply(Lengths);
BENCHMARK(OnePass<CForwardPartialWritesPass>)->Apply(Lengths);
BENCHMARK(OnePass<CTrimResultsPass, TrimRound::Second>)->Apply(Lengths);
BENCHMARK(OnePass<CPropagateMovesPass>)->Apply(Lengths);
BENCHMARK(OnePass<CFoldPass>)->Apply(Lengths);
BENCHMARK(OnePass<CValueNumberingPass>)->Apply(Lengths);
BENCHMARK(OnePass<CRewritePass, RewriteRound::Second>)->Apply(Lengths);
// Four lengths with both kinds make eight runs. The values arrive as range(0) and range(1), in the
// order of these names.
BENCHMARK(Pipeline)
    ->ArgNames({"instructions", "vec4"})
    ->ArgsProduct({{1250, 5000, 20000, 80000}, {0, 1}})
    ->Unit(benchmark::kMillisecond);

} // namespace
} // namespace OXA
