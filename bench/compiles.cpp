// What a client waits for: the compile of a shader, by its stage and by the length and shape of its program.
// The counters tell the share of each phase, the time for one instruction and the most memory that a compile
// takes. All times are the processor's, whatever else the machine does.
#include "device/compiler.h"
#include "pipeline/pass_pipeline.h"
#include "shaders.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <map>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <tuple>
#include <unistd.h>

namespace OXA {
namespace {

using Bench::Shape;
using Bench::Stage;

struct Clock
{
    using duration = std::chrono::nanoseconds;
    static duration now()
    {
        timespec time;
        clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
        return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
    }
};

enum Phase
{
    kPreparation, // rewrites of the input program
    kTranslation, // from there to IR
    kPasses,      // optimisation and registers
    kEmission,    // native code; jumps and what else needs the whole kernel belong to the rest
    kPhaseCount,
};
constexpr const char* kPhaseNames[kPhaseCount] = {"prepare%", "translate%", "passes%", "emit%"};

Clock::duration g_spent[kPhaseCount];

template <class Work>
auto Timed(Phase phase, Work work)
{
    struct Stop
    {
        ~Stop() { g_spent[phase] += Clock::now() - start; }
        Phase phase;
        Clock::duration start;
    } stop{phase, Clock::now()};
    return work();
}

} // namespace

// The linker sends the library's calls of these four through here, so that the library itself needs no clock.
#define REAL(symbol) asm("__real_" symbol)
#define WRAP(symbol) asm("__wrap_" symbol)
#define PREPARE "_ZNK3OXA15CShaderCompiler13PrepareShaderERNS_7CShaderE"
#define TRANSLATE                                                                                            \
    "_ZN3OXA10CIRProgram6CreateERNS_12ICompileHostERNS_13CILTranslatorERNS_19CTranslationContextE"
#define PASSES "_ZN3OXA15RunPassPipelineERNS_10CIRProgramERKNS_16SPipelineRequestERNS_15SPipelineResultE"
#define EMIT "_ZN3OXA10CIRProgram14EmitNativeCodeERNS_18CNativeCodeEmitterE"

ErrorCode RealPrepare(const CShaderCompiler*, CShader&) REAL(PREPARE);
RefPtr<CIRProgram> RealTranslate(ICompileHost&, CILTranslator&, CTranslationContext&) REAL(TRANSLATE);
ErrorCode RealPasses(CIRProgram&, const SPipelineRequest&, SPipelineResult&) REAL(PASSES);
ErrorCode RealEmit(CIRProgram*, CNativeCodeEmitter&) REAL(EMIT);

ErrorCode TimedPrepare(const CShaderCompiler*, CShader&) WRAP(PREPARE);
RefPtr<CIRProgram> TimedTranslate(ICompileHost&, CILTranslator&, CTranslationContext&) WRAP(TRANSLATE);
ErrorCode TimedPasses(CIRProgram&, const SPipelineRequest&, SPipelineResult&) WRAP(PASSES);
ErrorCode TimedEmit(CIRProgram*, CNativeCodeEmitter&) WRAP(EMIT);

ErrorCode TimedPrepare(const CShaderCompiler* compiler, CShader& shader)
{
    return Timed(kPreparation, [&] { return RealPrepare(compiler, shader); });
}
RefPtr<CIRProgram> TimedTranslate(ICompileHost& host, CILTranslator& translator, CTranslationContext& context)
{
    return Timed(kTranslation, [&] { return RealTranslate(host, translator, context); });
}
ErrorCode TimedPasses(CIRProgram& program, const SPipelineRequest& request, SPipelineResult& result)
{
    return Timed(kPasses, [&] { return RealPasses(program, request, result); });
}
ErrorCode TimedEmit(CIRProgram* program, CNativeCodeEmitter& emitter)
{
    return Timed(kEmission, [&] { return RealEmit(program, emitter); });
}

namespace {

double StatusInKilobytes(const char* name)
{
    double kilobytes = 0;
    if (std::FILE* status = std::fopen("/proc/self/status", "r")) {
        char line[128];
        while (std::fgets(line, sizeof line, status))
            if (std::strncmp(line, name, std::strlen(name)) == 0)
                std::sscanf(line + std::strlen(name), ": %lf", &kilobytes);
        std::fclose(status);
    }
    return kilobytes;
}

struct PeakRequest
{
    Bench::ShaderSpec spec;
    OPTIMIZER_LEVEL level;
};

double PeakKilobytes(const PeakRequest& request)
{
    Bench::ShaderSpec small = request.spec;
    small.length = 10;
    Bench::MakeShader(small)->Compile(request.level);
    const auto shader = Bench::MakeShader(request.spec);
    const double before = StatusInKilobytes("VmRSS");
    shader->Compile(request.level);
    return StatusInKilobytes("VmHWM") - before;
}

// A process that never compiles starts another one for each measurement, because the heap and the library
// keep what they once had, and so does the measure of the system.
class PeakMeter
{
public:
    PeakMeter()
    {
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0)
            return;
        channel_ = ends[0];
        if (fork() == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            Serve(ends[1]);
        }
    }
    double Measure(const PeakRequest& request) const
    {
        double peak = 0;
        const bool isDone = write(channel_, &request, sizeof request) == sizeof request &&
                            read(channel_, &peak, sizeof peak) == sizeof peak;
        return isDone ? peak : 0;
    }

private:
    [[noreturn]] static void Serve(int channel)
    {
        PeakRequest request;
        while (read(channel, &request, sizeof request) == sizeof request) {
            double peak = 0;
            if (fork() == 0) {
                peak = PeakKilobytes(request);
                _exit(write(channel, &peak, sizeof peak) == sizeof peak ? 0 : 1);
            }
            int result = 0;
            wait(&result);
            if (result != 0 && write(channel, &peak, sizeof peak) != sizeof peak)
                break;
        }
        _exit(0);
    }
    int channel_ = -1;
};

void Compile(benchmark::State& state, Bench::ShaderSpec spec, OPTIMIZER_LEVEL level)
{
    spec.length = static_cast<uint32_t>(state.range(0));
    static const PeakMeter meter; // starts before this process compiles anything
    static std::map<std::tuple<Bench::Api, Stage, Shape, uint32_t, RenderCoreFamily, OPTIMIZER_LEVEL>, double>
        peaks;
    const auto [peak, isNew] =
        peaks.try_emplace({spec.api, spec.stage, spec.shape, spec.length, spec.family, level});
    if (isNew)
        peak->second = meter.Measure({spec, level});
    const auto shader = Bench::MakeShader(spec);
    if (!shader->Compile(level)) {
        state.SkipWithError("the compile failed");
        return;
    }
    for (Clock::duration& spent : g_spent)
        spent = {};
    const Clock::duration start = Clock::now();
    for (auto _ : state)
        shader->Compile(level);
    const Clock::duration total = Clock::now() - start;
    for (uint32_t phase = 0; phase < kPhaseCount; ++phase)
        state.counters[kPhaseNames[phase]] =
            100.0 * static_cast<double>(g_spent[phase].count()) / static_cast<double>(total.count());
    state.counters["us/instruction"] = std::chrono::duration<double, std::micro>(total).count() /
                                       static_cast<double>(state.iterations()) / spec.length;
    state.counters["peakKB"] = peak->second;
}

// Of FamC, where vertices take the scalar path; and of FamA, where they take the other one.
const struct
{
    RenderCoreFamily family;
    const char* name;
    std::vector<Bench::Stage> stages;
} kGenerations[] = {
    {RenderCoreFamily::FamA, "FamA", {Stage::Vertex}},
    {RenderCoreFamily::FamC,
     "FamC",
     {Stage::Vertex, Stage::Hull, Stage::Domain, Stage::Geometry, Stage::Pixel, Stage::Compute}},
};

// Each of so many values is merged with what all the others' branches leave of it, or is still needed
// wherever they are: the longest programs would take minutes.
int64_t LongestOf(Shape shape)
{
    switch (shape) {
    case Shape::RoundValues: // each loop begins with a merge of all values that change inside
        return 1000;
    case Shape::LoopValues:
    case Shape::IfValues:
    case Shape::NestedValues:
    case Shape::ElseValues:
    case Shape::CaseValues:
    case Shape::WayValues:
    case Shape::HalfValues:
    case Shape::Jumps:
    case Shape::Quotients:
        return 10000;
    default:
        return 100000;
    }
}

// Filters choose: --benchmark_filter=Direct3D/FamC/Pixel/Loops/1000/
const bool g_isRegistered = [] {
    const auto add = [](const Bench::ShaderSpec& spec, const char* generation, OPTIMIZER_LEVEL level,
                        int64_t longest) {
        const auto nameOf = [](auto& names, auto value) { return names[static_cast<uint32_t>(value)]; };
        const std::string name =
            std::string(nameOf(Bench::kApiNames, spec.api)) + "/" + generation + "/" +
            nameOf(Bench::kStageNames, spec.stage) + "/" + nameOf(Bench::kShapeNames, spec.shape) +
            (level == OPTIMIZER_LEVEL::Default ? "" : "/level" + std::to_string(int(level)));
        benchmark::RegisterBenchmark(name.c_str(), Compile, spec, level)
            ->RangeMultiplier(10)
            ->Range(100, longest)
            ->Unit(benchmark::kMillisecond);
    };
    using enum Bench::Api;
    for (const Bench::Api api : {OpenGL, Direct3D})
        for (const auto& generation : kGenerations)
            for (const Stage stage : generation.stages)
                for (Shape shape = {}; !IsOfOpenGL(shape); shape = static_cast<Shape>(int(shape) + 1))
                    add({api, stage, shape, 0, generation.family}, generation.name, OPTIMIZER_LEVEL::Default,
                        LongestOf(shape));
    for (const Shape shape : {Shape::Loops, Shape::TightArrays, Shape::LoopValues, Shape::IfValues,
                              Shape::ElseValues, Shape::CaseValues, Shape::RoundValues, Shape::WayValues,
                              Shape::Procedures, Shape::Jumps, Shape::HalfValues})
        add({OpenCL, Stage::Compute, shape, 0, RenderCoreFamily::FamC}, "FamC", OPTIMIZER_LEVEL::Default,
            LongestOf(shape));
    const Bench::ShaderSpec vertex = {OpenGL, Stage::Vertex, Shape::Branches, 0, RenderCoreFamily::FamA};
    add(vertex, "FamA", OPTIMIZER_LEVEL::None, 10000);
    add(vertex, "FamA", OPTIMIZER_LEVEL::Full, 10000);
    add({OpenGL, Stage::Pixel, Shape::Choices, 0, RenderCoreFamily::FamC}, "FamC", OPTIMIZER_LEVEL::Default,
        10000);
    add({Direct3D, Stage::Pixel, Shape::Interfaces, 0, RenderCoreFamily::FamC}, "FamC",
        OPTIMIZER_LEVEL::Default, 100000);
    for (const Shape shape : {Shape::Calls, Shape::CallPairs, Shape::Functions, Shape::SameCalls})
        add({OpenGL, Stage::Vertex, shape, 0, RenderCoreFamily::FamA}, "FamA", OPTIMIZER_LEVEL::Default,
            100000);
    return true;
}();

} // namespace
} // namespace OXA
