// What each pass gains for the time that it takes: how many instructions, registers and cycles more the
// benchmark's shaders have without it.
//
//     bench_pass_gains [--length 300] [--family 3] [--stage Pixel] [--shape Loops] [FILE ...]
//
// Files are shaders as the compiler of Direct3D leaves them, and take the place of the benchmark's own.
// Cycles are those of the latency model, as if every block ran once.
#include "native/emitter.h"
#include "native/finishing.h"
#include "native/post_pass/list_scheduler.h"
#include "pipeline/pass_pipeline.h"
#include "shaders.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <map>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace OXA {
namespace {

// By the names of the pipeline's steps. Others belong to them, or nothing works without them.
constexpr const char* kPasses[] = {
    "write masks",
    "unused results",
    "types of results",
    "partial writes",
    "moves",
    "component copies",
    "bytes",
    "unread words",
    "word pairs",
    "separate words",
    "small numbers",
    "rewriting, first round",
    "rewriting, second round",
    "rewriting, last round",
    "merged loads, early",
    "merged loads, late",
    "merged scattered loads",
    "constant-offset loads",
    "resource loads",
    "memory loads",
    "memory stores",
    "neighbouring reads",
    "folding",
    "equal values",
    "equal values in blocks",
    "plane equations",
    "narrow execution",
    "message operations",
    "unreachable code",
    "width of instructions",
    "constants in the payload",
    "sinking",
    "values of several arms",
    "hoisting from loops",
    "long latencies",
    "clusters",
    "chains of compares",
    "compares",
    "precision seeds",
    "precision",
    "accumulator",
    "schedule",
    "output channels",
    "redundant outputs",
    "links between blocks",
    "constant arms",
    "jumps and joins",
    "joins of loops",
};

// The clock adds up the processor time of this whole process, so waiting for a child costs next to
// nothing here. Two seconds and 500000 nanoseconds give 2000.5.
double Now() // of this process, in milliseconds
{
    timespec time;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
}

// Sums over the compiles of one process. They cross a pipe as raw bytes, so this has to stay a
// type of plain numbers, without pointers or strings.
struct Figures
{
    uint32_t compiles = 0;
    double instructions = 0, registers = 0, cycles = 0;
};

// WatchedPasses hands this to the pipeline, where it times the steps and refuses the one named by
// leftOut. A single start time serves them all, so AfterStep has to follow its own MayRun before
// the next step begins.
class Watcher : public IPipelineObserver
{
public:
    bool MayRun(const char* step, CPipelineRun&) override
    {
        start_ = Now();
        return !leftOut || std::strcmp(step, leftOut) != 0;
    }
    // The key is the text of the name, so repeated runs of a step add up over shaders and rounds.
    void AfterStep(const char* step, const CIRProgram&) override { spent[step] += Now() - start_; }

    // Null refuses nothing. CompileWithout sets it in the child, so the parent's own copy stays
    // null.
    const char* leftOut = nullptr;
    std::map<std::string, double> spent;
    Figures figures;

private:
    double start_ = 0;
};

Watcher g_watcher;

// Adds up the modelled lengths of the blocks. After a failure the remaining blocks are neither
// built nor scheduled, and that first failure is returned.
ErrorCode MeasureCycles(CNativeCodeEmitter& emitter, double& cycles)
{
    CDependencyGraph graph;
    ErrorCode status = ErrorCode::Success;
    uint32_t start = 0;
    for (const uint32_t end : emitter.Code()->BlockEnds()) {
        // An end is the index after a block's last instruction. Ends of 4, 4 and 9 give the blocks
        // 0 to 3, an empty one and 4 to 8; the empty one gets no graph.
        if (start < end && Ok(status))
            status = graph.Build({emitter.Code()->Instructions().subspan(start, end - start),
                                  emitter.Decoder(), LatenciesOf(emitter.GetGeneration()), false});
        CListScheduler scheduler(graph, false);
        if (start < end && Ok(status))
            status = scheduler.Run();
        cycles += scheduler.Length();
        // The start can't move back: after ends of 4 and 3 the next block still begins at 4, and
        // no instruction is measured twice.
        start = std::max(start, end);
    }
    return status;
}

} // namespace

// The linker sends the library's calls of these two through here.
#define PASSES "_ZN3OXA15RunPassPipelineERNS_10CIRProgramERKNS_16SPipelineRequestERNS_15SPipelineResultE"
// These strings are mangled names, with the parameters in them. When a signature changes in the
// library, the string and the linker's wrap option have to change with it.
#define FINISH "_ZN3OXA10FinishCodeERNS_18CNativeCodeEmitterERKNS_14FinishingStepsE"

// These two get no body here: under the linker's wrap option, a __real_ name leads to the
// library's own function.
ErrorCode RealPasses(CIRProgram&, const SPipelineRequest&, SPipelineResult&) asm("__real_" PASSES);
ErrorCode RealFinish(CNativeCodeEmitter&, const FinishingSteps&) asm("__real_" FINISH);
ErrorCode WatchedPasses(CIRProgram&, const SPipelineRequest&, SPipelineResult&) asm("__wrap_" PASSES);
ErrorCode MeasuredFinish(CNativeCodeEmitter&, const FinishingSteps&) asm("__wrap_" FINISH);

// Changes a copy, because the caller's request is const, and replaces whatever observer it had.
// Each call adds its pressure, even a failed one, so a compile that comes through here twice
// counts twice.
ErrorCode WatchedPasses(CIRProgram& program, const SPipelineRequest& request, SPipelineResult& result)
{
    SPipelineRequest watched = request;
    watched.observer = &g_watcher;
    const ErrorCode status = RealPasses(program, watched, result);
    g_watcher.figures.registers += result.pressure;
    return status;
}

// Counts before the finishing steps, so the figures describe the code as it is when it gets here.
// If the measurement fails, finishing is left out and the caller gets that failure.
ErrorCode MeasuredFinish(CNativeCodeEmitter& emitter, const FinishingSteps& steps)
{
    g_watcher.figures.instructions += emitter.Code()->Count();
    const ErrorCode status = MeasureCycles(emitter, g_watcher.figures.cycles);
    return Ok(status) ? RealFinish(emitter, steps) : status;
}

namespace {

using Bench::BenchShader;
using Shaders = std::vector<std::unique_ptr<BenchShader>>;

struct Choice
{
    uint32_t length = 300;
    RenderCoreFamily family = RenderCoreFamily::FamC;
    std::string stage = {}, shape = {}; // all when empty
};

// The inner loop stops at the first shape with functions, so a shape placed behind it in the enum
// is not reached. A name that matches nothing leaves the list empty.
Shaders MakeShaders(const Choice& choice)
{
    using namespace Bench;
    const auto isWanted = [](const std::string& wanted, const char* name) {
        return wanted.empty() || wanted == name;
    };
    Shaders shaders;
    for (uint32_t stage = 0; stage < std::size(kStageNames); ++stage)
        for (uint32_t shape = 0; !HasFunctions(static_cast<Shape>(shape)); ++shape)
            if (isWanted(choice.stage, kStageNames[stage]) && isWanted(choice.shape, kShapeNames[shape]))
                shaders.push_back(MakeShader({Api::OpenGL, static_cast<Stage>(stage),
                                              static_cast<Shape>(shape), choice.length, choice.family}));
    return shaders;
}

// In a process of its own: some steps only work behind others. Nothing is counted then.
Figures CompileWithout(const char* pass, const Shaders& shaders)
{
    int ends[2];
    Figures figures;
    if (pipe(ends) != 0)
        return figures;
    const pid_t child = fork();
    if (child == 0) {
        // A compile may not end without one of its steps. After 60 seconds of real time the signal
        // ends the child, nothing is sent, and the parent sees zero compiles.
        alarm(60);
        g_watcher.leftOut = pass;
        for (const auto& shader : shaders)
            g_watcher.figures.compiles += shader->Compile(OPTIMIZER_LEVEL::Default);
        const bool isSent =
            write(ends[1], &g_watcher.figures, sizeof figures) == static_cast<ssize_t>(sizeof figures);
        // Unlike exit, this doesn't flush stdio. The child has inherited the parent's buffered
        // output, often with a half-printed line of the table, which would otherwise appear twice.
        _exit(isSent ? 0 : 1);
    }
    // Has to come before the read: while the parent holds a writing end, a child that dies without
    // writing would leave the read waiting forever.
    close(ends[1]);
    if (read(ends[0], &figures, sizeof figures) != static_cast<ssize_t>(sizeof figures))
        figures = {};
    close(ends[0]);
    // After a failed fork this is -1, which waitpid would take to mean any child.
    if (child > 0)
        waitpid(child, nullptr, 0);
    return figures;
}

// Times the steps in this process with nothing left out, then gets the figures from children: one
// for the baseline and one for each listed pass that ran.
int Run(const Shaders& shaders)
{
    constexpr uint32_t kRounds = 5;
    double total = 0;
    for (uint32_t round = 0; round < kRounds; ++round)
        for (const auto& shader : shaders) {
            const double start = Now();
            shader->Compile(OPTIMIZER_LEVEL::Default);
            total += Now() - start;
        }
    const std::map<std::string, double> spent = std::move(g_watcher.spent);
    // The rounds above have added to the figures five times over. Children inherit them, so they
    // have to be zero before the first fork.
    g_watcher.figures = {};
    const Figures all = CompileWithout(nullptr, shaders);
    std::printf("%u of %zu shaders: %.0f instructions, %.0f registers, %.0f cycles, %.1f ms\n\n",
                all.compiles, shaders.size(), all.instructions, all.registers, all.cycles, total / kRounds);

    std::printf("%-26s %8s | without it: %12s %9s %7s\n", "pass", "time", "instructions", "registers",
                "cycles");
    for (const char* pass : kPasses) {
        const auto time = spent.find(pass);
        std::printf("%-26s ", pass);
        // The step never ran for these shaders, so there is nothing to leave out and no child is
        // started.
        if (time == spent.end()) {
            std::puts("       -");
            continue;
        }
        // Both times cover the same five rounds, so the rounds cancel out. The total is that of
        // whole compiles, not of the passes alone.
        std::printf("%7.2f%% | ", 100 * time->second / total);
        const Figures without = CompileWithout(pass, shaders);
        // Percent above the baseline: 110 against 100 gives +10, and a negative result means that
        // the figure is lower without the pass.
        const auto more = [](double value, double than) { return 100 * (value / than - 1); };
        // Sums over fewer shaders can't be compared. With 40 in the baseline, 37 are reported as 3
        // that don't compile, and a killed child as 40.
        if (without.compiles < all.compiles)
            std::printf("%u shaders don't compile\n", all.compiles - without.compiles);
        else
            std::printf("%+23.2f%% %+8.2f%% %+6.2f%%\n", more(without.instructions, all.instructions),
                        more(without.registers, all.registers), more(without.cycles, all.cycles));
    }
    std::puts("\nother steps");
    for (const auto& [step, time] : spent)
        if (std::ranges::find(kPasses, step) == std::end(kPasses))
            std::printf("%-26s %7.2f%%\n", step.c_str(), 100 * time / total);
    return 0;
}

} // namespace
} // namespace OXA

// Files are loaded after the last argument is read, so --family holds for them wherever it stands.
// Its number counts from 1, which is FamA.
int main(int count, char** arguments)
{
    using namespace OXA;
    Choice choice;
    std::vector<std::string> files;
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument == "--length" && i + 1 < count)
            choice.length = static_cast<uint32_t>(std::atoi(arguments[++i]));
        else if (argument == "--stage" && i + 1 < count)
            choice.stage = arguments[++i];
        else if (argument == "--shape" && i + 1 < count)
            choice.shape = arguments[++i];
        else if (argument == "--family" && i + 1 < count)
            choice.family = static_cast<RenderCoreFamily>(static_cast<int>(RenderCoreFamily::FamA) +
                                                          std::atoi(arguments[++i]) - 1);
        else
            files.push_back(argument);
    }
    Shaders shaders;
    for (const std::string& file : files)
        if (auto shader = Bench::LoadShader(file, choice.family))
            shaders.push_back(std::move(shader));
    // The test is for files named, not shaders loaded: if none of the named files loads, the run
    // is empty and doesn't fall back to the benchmark's own.
    return Run(files.empty() ? MakeShaders(choice) : std::move(shaders));
}
