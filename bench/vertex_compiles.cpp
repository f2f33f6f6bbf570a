// What a client waits for: the compile of an OpenGL vertex shader, by the length and shape of its program.
// The counters tell the share of each phase, the time for one instruction and the most memory that a compile
// takes.
#include "device/compiler.h"
#include "il_instruction.h"
#include "native/finishing.h"
#include "opengl.h"
#include "pipeline/pass_pipeline.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdio>
#include <cstring>
#include <sys/wait.h>
#include <unistd.h>

namespace OXA {
namespace {

using Clock = std::chrono::steady_clock;

// The values index both g_spent and kPhaseNames, so a new phase goes before kPhaseCount and needs
// its name at the same place. Each phase has one wrapped function below, which charges its time
// here.
enum Phase
{
    kPreparation, // rewrites of the input program
    kTranslation, // from there to IR
    kPasses,      // optimisation and registers
    kEmission,    // native code
    kFinishing,   // jumps and what else needs the whole kernel
    kPhaseCount,
};
// The percent signs belong to the counter names, since CompileVertexShader reports each phase as
// its share of the total time.
constexpr const char* kPhaseNames[kPhaseCount] = {"prepare%", "translate%", "passes%", "emit%", "finish%"};

// Sums over all compiles since the last reset. CompileVertexShader clears it just before its loop,
// so that neither an earlier run nor the set-up of the client counts.
Clock::duration g_spent[kPhaseCount];

// Runs the work and charges its duration to the phase. The clock stops in a destructor, after the
// result has been made, so one template serves whatever type the work returns. If one phase ran
// within another, its time would count for both.
template <class Work>
auto Timed(Phase phase, Work work)
{
    // An aggregate: the order of its fields has to match the initialiser, which reads the clock
    // last, right before the work starts.
    struct Stop
    {
        ~Stop() { g_spent[phase] += Clock::now() - start; }
        Phase phase;
        Clock::time_point start;
    } stop{phase, Clock::now()};
    return work();
}

} // namespace

// The linker sends the library's calls of these five through here, so that the library itself needs no clock.
#define REAL(symbol) asm("__real_" symbol)
// The prefixes are those of the GNU linker's --wrap option, which has to be given for each symbol.
// It redirects references that an object file leaves undefined, thus not calls within the file
// that defines the function.
#define WRAP(symbol) asm("__wrap_" symbol)
// These are mangled names, which contain the parameter types. If the signature of one of the five
// functions changes, its string has to change too, along with the two declarations that use it.
#define PREPARE "_ZNK3OXA15CShaderCompiler13PrepareShaderERNS_7CShaderE"
#define TRANSLATE                                                                                            \
    "_ZN3OXA10CIRProgram6CreateERNS_12ICompileHostERNS_13CILTranslatorERNS_19CTranslationContextE"
#define PASSES "_ZN3OXA15RunPassPipelineERNS_10CIRProgramERKNS_16SPipelineRequestERNS_15SPipelineResultE"
#define EMIT "_ZN3OXA10CIRProgram14EmitNativeCodeERNS_18CNativeCodeEmitterE"
#define FINISH "_ZN3OXA10FinishCodeERNS_18CNativeCodeEmitterERKNS_14FinishingStepsE"

// Member functions are declared as free ones with the object as the first parameter, which is how
// the ABI passes it. The compiler can't check these declarations against the real functions.
ErrorCode RealPrepare(const CShaderCompiler*, CShader&) REAL(PREPARE);
RefPtr<CIRProgram> RealTranslate(ICompileHost&, CILTranslator&, CTranslationContext&) REAL(TRANSLATE);
ErrorCode RealPasses(CIRProgram&, const SPipelineRequest&, SPipelineResult&) REAL(PASSES);
ErrorCode RealEmit(CIRProgram*, CNativeCodeEmitter&) REAL(EMIT);
ErrorCode RealFinish(CNativeCodeEmitter&, const FinishingSteps&) REAL(FINISH);

// Declared apart from their definitions because GCC accepts an asm name on a declaration but not
// on a definition. They stay outside the unnamed namespace, as the linker has to find them from
// the library's objects.
ErrorCode TimedPrepare(const CShaderCompiler*, CShader&) WRAP(PREPARE);
RefPtr<CIRProgram> TimedTranslate(ICompileHost&, CILTranslator&, CTranslationContext&) WRAP(TRANSLATE);
ErrorCode TimedPasses(CIRProgram&, const SPipelineRequest&, SPipelineResult&) WRAP(PASSES);
ErrorCode TimedEmit(CIRProgram*, CNativeCodeEmitter&) WRAP(EMIT);
ErrorCode TimedFinish(CNativeCodeEmitter&, const FinishingSteps&) WRAP(FINISH);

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
ErrorCode TimedFinish(CNativeCodeEmitter& emitter, const FinishingSteps& steps)
{
    return Timed(kFinishing, [&] { return RealFinish(emitter, steps); });
}

namespace {

// Register numbers are taken modulo these counts, and Client::Write declares just as many
// registers of each kind.
constexpr uint32_t kTemporaries = 12, kInputs = 4, kConstants = 8;

SShaderSourceRegisterToken Temporary(uint32_t number)
{
    return {ILRegister::Temporary, number % kTemporaries};
}

// Programs repeat a pattern of so many instructions, at the end of which every construct is closed.
constexpr uint32_t kPatternLength = 24;

enum class Shape
{
    Arithmetic, // with a branch every 24 instructions
    Branches,   // a block for every six, with loops
    Calls,      // every four are a function, which calls the next one
};

// Lighting-like arithmetic over a dozen values.
void WriteComputation(CShaderInstruction& il, uint32_t number)
{
    // Instruction n writes temporary n % 12 and reads n + 5 and n + 7, which modulo 12 are the
    // registers of seven and five instructions before. So values depend on each other all along
    // the program. Number 4, for example, is a multiply-add into temporary 4 of temporary 9,
    // constant 4 and temporary 11.
    const SShaderSourceRegisterToken constant{ILRegister::Constant, number % kConstants};
    ILOpcode opcode = ILOpcode::MultiplyAddFloat;
    uint32_t sources = 3;
    // Multiples of five come first: 35 is a dot product, not a move. Number 14 is a move, and
    // since 14 % 11 is 3, it reads input 14 % 4 = 2.
    if (number % 5 == 0) {
        opcode = ILOpcode::Dot4;
        sources = 2;
    } else if (number % 7 == 0) {
        opcode = ILOpcode::Move;
        sources = 1;
    }
    il.SetHeader(opcode);
    il.SetDestinationRegister(0, {ILRegister::Temporary, number % kTemporaries});
    il.SetSourceRegister(0, number % 11 == 3 ? SShaderSourceRegisterToken{ILRegister::Input, number % kInputs}
                                             : Temporary(number + 5));
    if (sources > 1)
        il.SetSourceRegister(1, constant);
    if (sources > 2)
        il.SetSourceRegister(2, Temporary(number + 7));
}

// Serves the if as well as the break: both compare x of a temporary with y of a constant. The
// comparison is part of the opcode token and therefore set before the header is written.
void WriteComparison(CShaderInstruction& il, ILOpcode opcode, uint32_t number)
{
    SShaderOpcodeToken header = opcode;
    header.comparison = ILComparison::Less;
    il.SetHeader(header);
    il.SetSourceRegister(0, {ILRegister::Temporary, number % kTemporaries, SShaderSwizzle::XXXX});
    il.SetSourceRegister(1, {ILRegister::Constant, number % kConstants, SShaderSwizzle::YYYY});
}

// The number is the one that Write gives to the label of the function.
void WriteCall(CShaderInstruction& il, uint32_t function)
{
    il.SetHeader(ILOpcode::Call);
    il.SetLabel(function);
}

void WriteInstruction(CShaderInstruction& il, Shape shape, uint32_t number)
{
    const uint32_t step = number % kPatternLength;
    const bool hasLoops = shape == Shape::Branches;
    // With loops, the if spans steps 5 to 11 and the loop steps 12 to 23, with its break at 17.
    // Without them, one if spans steps 10 to 18. Number 34 is step 10, thus an if in Arithmetic
    // but a computation in Branches. Steps 0 to 4 open nothing in either shape, which Write relies
    // on for the remainder.
    if (step == (hasLoops ? 5 : 10))
        WriteComparison(il, ILOpcode::IfCompareFloat, number);
    else if (step == (hasLoops ? 11 : 18))
        il.SetHeader(ILOpcode::EndIf);
    else if (hasLoops && step == 12)
        il.SetHeader(ILOpcode::Loop);
    else if (hasLoops && step == 17)
        WriteComparison(il, ILOpcode::BreakCompareFloat, number);
    else if (hasLoops && step == 23)
        il.SetHeader(ILOpcode::EndLoop);
    else
        WriteComputation(il, number);
}

// Holds a program, a compiler and a shader for its whole life, so that Compile can run again and
// again without the cost of setting them up.
class Client
{
public:
    Client(uint32_t instructions, Shape shape)
    {
        PLATFORM_STR platform = {};
        // Compile declares its output as the record of this family, so the two have to change
        // together.
        platform.renderCore = RenderCoreFamily::FamA;
        platform.product = ProductFamily::Product13;
        const SBindingTableLayout layout = {};
        const _SOxaAdapterInfo adapter = {};
        // The order matters: the shader is created from the finished program and the compiler. The
        // chain stops at the first failure, which leaves the later handles null and makes each
        // Compile return false.
        isReady_ = Ok(CVertexShaderIfc::Create(SHADER_VERSION_TYPE::V4, program_)) &&
                   Write(instructions, shape) &&
                   CreateShaderCompilerOpenGL(&platform, &layout, &adapter, compiler_) &&
                   CreateVertexShaderOpenGL(program_, nullptr, compiler_, shader_);
    }
    ~Client()
    {
        // In reverse order of creation, as the shader was made from the other two.
        DeleteVertexShaderOpenGL(shader_);
        DeleteShaderCompilerOpenGL(compiler_);
        s_shader* program = program_;
        FreeShaderOpenGL(program);
    }

    bool Compile(OPTIMIZER_LEVEL level)
    {
        // The output is deleted within the call, so repeated compiles don't pile up memory. The
        // benchmark's total includes this deletion, which belongs to none of the timed phases.
        SCompilerOutputVertexShaderOpenGL_FamA* output = nullptr;
        const bool isCompiled = isReady_ && CompileVertexShaderOpenGL(shader_, level, nullptr, output);
        DeleteCompilerOutputVertexShaderOpenGL(output);
        return isCompiled;
    }

private:
    // Writes declarations, a move into each temporary, the body, the moves to the outputs and, for
    // Calls, the functions behind the main program. The moves and the end add 15 instructions to
    // the requested number, which weighs on the time per instruction of short programs.
    bool Write(uint32_t instructions, Shape shape)
    {
        for (uint32_t i = 0; i < kInputs; ++i)
            program_->DeclareInput(i, i ? SHADER_USAGE::Color : SHADER_USAGE::Position, SHADER_MASK::XYZW);
        program_->DeclareOutput(0, SHADER_USAGE::Position, 0, SHADER_MASK::XYZW);
        program_->DeclareOutput(1, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
        for (uint32_t i = 0; i < kConstants; ++i)
            program_->DeclareConstantRegister(i);
        bool isWritten = true;
        // Each instruction starts from a fresh object. A failure is remembered while the writing
        // goes on, and makes the client unusable at the end.
        const auto add = [&](auto write) {
            CShaderInstruction il;
            write(il);
            isWritten &= Ok(program_->AddInstruction(il));
        };
        const auto move = [&](const SShaderDestinationRegisterToken& to,
                              const SShaderSourceRegisterToken& from) {
            add([&](CShaderInstruction& il) {
                il.SetHeader(ILOpcode::Move);
                il.SetDestinationRegister(0, to);
                il.SetSourceRegister(0, from);
            });
        };
        // The body reads temporaries before it writes them, number 0 for instance temporary 5, so
        // all of them get a value first.
        for (uint32_t i = 0; i < kTemporaries; ++i) {
            program_->DeclareTemporaryRegister(i);
            move({ILRegister::Temporary, i}, {ILRegister::Input, i % kInputs});
        }
        const bool calls = shape == Shape::Calls;
        // Whatever exceeds whole patterns is filled with numbers 0 to 4, which are plain
        // computations, so no if or loop stays open. Of 100 instructions, 96 follow the pattern
        // and the last four get the numbers 1 to 4. A program of 10 has no whole pattern and
        // consists of computations alone.
        const uint32_t whole = instructions - instructions % kPatternLength;
        for (uint32_t i = 0; i < instructions && !calls; ++i)
            add([&](CShaderInstruction& il) { WriteInstruction(il, shape, i < whole ? i : i % 5); });
        // Needs function 0 to exist, hence a length of at least four. The shortest that is used
        // here is 10.
        if (calls)
            add([](CShaderInstruction& il) { WriteCall(il, 0); });
        move({ILRegister::Output, 0}, Temporary(0));
        move({ILRegister::Output, 1}, Temporary(1));
        // Ends the main program ahead of the first label.
        if (calls)
            add([](CShaderInstruction& il) { il.SetHeader(ILOpcode::Return); });
        // Label, computation, call and return make four instructions; the last function has no
        // call. A length of 10 gives two functions, one of 10000 a chain of calls 2500 deep.
        for (uint32_t function = 0, functions = instructions / 4; function < functions && calls; ++function) {
            add([&](CShaderInstruction& il) {
                il.SetHeader(ILOpcode::Label);
                il.SetLabel(function);
            });
            add([&](CShaderInstruction& il) { WriteComputation(il, function); });
            if (function + 1 < functions)
                add([&](CShaderInstruction& il) { WriteCall(il, function + 1); });
            add([](CShaderInstruction& il) { il.SetHeader(ILOpcode::Return); });
        }
        add([](CShaderInstruction& il) { il.SetHeader(ILOpcode::EndProgram); });
        return isWritten;
    }

    CVertexShaderIfc* program_ = nullptr;
    void* compiler_ = nullptr;
    void* shader_ = nullptr;
    bool isReady_ = false;
};

// Reads a line such as "VmRSS:   1234 kB" and gives 1234. The name comes without its colon, and
// the blank in the format skips tabs and spaces. The result is 0 if the file can't be opened or
// has no such line.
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

// In a process of its own, because a heap keeps what it once had.
double PeakKilobytes(uint32_t instructions, Shape shape, OPTIMIZER_LEVEL level)
{
    int ends[2];
    if (pipe(ends) != 0)
        return 0;
    const pid_t child = fork();
    if (child == 0) {
        // A short compile first, so that what the library allocates once is already part of the
        // memory before.
        Client(10, shape).Compile(level);
        Client client(instructions, shape);
        // VmRSS is what the process holds now, VmHWM the most it has held. The client exists by
        // then, so its program isn't counted as memory of the compile.
        const double before = StatusInKilobytes("VmRSS");
        client.Compile(level);
        const double peak = StatusInKilobytes("VmHWM") - before;
        const bool isSent = write(ends[1], &peak, sizeof peak) == sizeof peak;
        // Unlike exit, this neither flushes output buffers copied from the parent, which would
        // print their contents twice, nor runs its exit handlers.
        _exit(isSent ? 0 : 1);
    }
    double peak = 0;
    // Must precede the read: while the parent held a writing end itself, a child that died without
    // an answer would leave it waiting forever. A failed fork skips both the read and the wait,
    // and the result is 0.
    close(ends[1]);
    const bool isReceived = child > 0 && read(ends[0], &peak, sizeof peak) == sizeof peak;
    close(ends[0]);
    if (child > 0)
        waitpid(child, nullptr, 0);
    return isReceived ? peak : 0;
}

void CompileVertexShader(benchmark::State& state, Shape shape)
{
    const auto instructions = static_cast<uint32_t>(state.range(0));
    const auto level = static_cast<OPTIMIZER_LEVEL>(state.range(1));
    // Measured ahead of the timed part. The child has its own copy of g_spent, so its compiles
    // don't show up in the phases.
    const double peak = PeakKilobytes(instructions, shape, level);
    Client client(instructions, shape);
    // The library may call this function several times while it looks for a number of iterations.
    for (Clock::duration& spent : g_spent)
        spent = {};
    const Clock::time_point start = Clock::now();
    for (auto _ : state)
        if (!client.Compile(level)) {
            state.SkipWithError("the compile failed");
            return;
        }
    const Clock::duration total = Clock::now() - start;
    // Shares of the wall time of the whole loop, by the same clock: 3 ms of 12 ms give 25. What
    // lies outside the phases is missing from their sum.
    for (uint32_t phase = 0; phase < kPhaseCount; ++phase)
        state.counters[kPhaseNames[phase]] =
            100.0 * static_cast<double>(g_spent[phase].count()) / static_cast<double>(total.count());
    // Two compiles of 1000 instructions in 4000 microseconds give 2. The divisor is the requested
    // length, without what Write adds.
    state.counters["us/instruction"] = std::chrono::duration<double, std::micro>(total).count() /
                                       static_cast<double>(state.iterations()) / instructions;
    state.counters["peakKB"] = peak;
}
// Lengths grow tenfold from 10 up to and including the longest. The order of names and lists is
// that of state.range(0) and state.range(1).
void Lengths(benchmark::internal::Benchmark* benchmark, const std::vector<int64_t>& levels, int64_t longest)
{
    std::vector<int64_t> lengths;
    for (int64_t length = 10; length <= longest; length *= 10)
        lengths.push_back(length);
    benchmark->ArgNames({"instructions", "level"})
        ->ArgsProduct({lengths, levels})
        ->Unit(benchmark::kMillisecond);
}
// Four lengths at three levels make twelve runs. The numbers are cast to OPTIMIZER_LEVEL.
BENCHMARK_CAPTURE(CompileVertexShader, Arithmetic, Shape::Arithmetic)->Apply([](auto* benchmark) {
    Lengths(benchmark, {0, 1, 2}, 10000);
});
BENCHMARK_CAPTURE(CompileVertexShader, Branches, Shape::Branches)->Apply([](auto* benchmark) {
    Lengths(benchmark, {1}, 100000);
});
BENCHMARK_CAPTURE(CompileVertexShader, Calls, Shape::Calls)->Apply([](auto* benchmark) {
    Lengths(benchmark, {1}, 10000);
});

} // namespace
} // namespace OXA
