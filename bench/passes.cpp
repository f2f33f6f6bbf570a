// How the time of passes grows with the program.
#include "passes/late/partial_writes.h"
#include "passes/late/trim_results.h"
#include "passes/late/trim_write_masks.h"
#include "pipeline/pass_pipeline.h"
#include "shared/ir_program_text.h"
#include "shared/random_ir.h"

#include <benchmark/benchmark.h>

namespace OXA {
namespace {

template <class Work>
void Measure(benchmark::State& state, bool isVec4, Work work)
{
    const auto length = static_cast<uint32_t>(state.range(0));
    const std::string text = TestTools::RandomIRProgram(1, {.isVec4 = isVec4, .length = length});
    for (auto _ : state) {
        state.PauseTiming();
        {
            const TestTools::IRProgramText program(text);
            if (!Ok(program.EnableChains()))
                state.SkipWithError("no memory");
            state.ResumeTiming();
            if (!Ok(work(*program)))
                state.SkipWithError("failed");
            state.PauseTiming();
        }
        state.ResumeTiming();
    }
    state.SetComplexityN(length);
}

template <class Pass, auto... arguments>
void OnePass(benchmark::State& state)
{
    Measure(state, true, [](CIRProgram& program) { return RunPass<Pass>(program, arguments...); });
}

void Regions(benchmark::State& state)
{
    Measure(state, false, [](CIRProgram& program) {
        CFlowGraph& graph = *program.functions[0]->flowGraph;
        return graph.regions.Build(graph);
    });
}

void Pipeline(benchmark::State& state)
{
    Measure(state, state.range(1) != 0, [](CIRProgram& program) {
        for (uint32_t& option : program.options.values)
            option = 1;
        const SExecutionLimits limits;
        SPipelineResult result;
        return RunPassPipeline(program, {.limits = limits, .simdWidth = 8}, result);
    });
}

void Lengths(benchmark::internal::Benchmark* benchmark)
{
    benchmark->RangeMultiplier(4)->Range(1250, 80000)->Complexity()->Unit(benchmark::kMillisecond);
}

BENCHMARK(Regions)->Apply(Lengths);
BENCHMARK(OnePass<CTrimWriteMasksPass>)->Apply(Lengths);
BENCHMARK(OnePass<CBypassPartialWritesPass>)->Apply(Lengths);
BENCHMARK(OnePass<CForwardPartialWritesPass>)->Apply(Lengths);
BENCHMARK(OnePass<CTrimResultsPass, true>)->Apply(Lengths);
BENCHMARK(Pipeline)
    ->ArgNames({"instructions", "vec4"})
    ->ArgsProduct({{1250, 5000, 20000, 80000}, {0, 1}})
    ->Unit(benchmark::kMillisecond);

} // namespace
} // namespace OXA
