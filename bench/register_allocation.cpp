// Programs of thousands of values, with and without room for them.
#include "ir/program/translation_context.h"
#include "passes/regalloc/coloring/graph_coloring.h"
#include "passes/regalloc/scan/linear_scan.h"
#include "shared/idle_translator.h"
#include "shared/plain_instruction.h"
#include "translate/translator.h"

#include <benchmark/benchmark.h>

#include <malloc.h>
#include <optional>
#include <random>

namespace OXA {
namespace {

// The payload is the thread's header.
struct Host : ICompileHost
{
    SCompileSubject Subject() const override { return {}; }
    CShaderILFunctionList* Functions(ILFunctionKind) const override { return nullptr; }
    void FillOptions(bool, SCompileOptions&) const override {}
    // The header's register is reserved before the declarations are placed, and a failure there
    // returns without placing them.
    ErrorCode LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes) override
    {
        const ErrorCode status = context.ReserveRegisters({PayloadKind::ThreadHeader, 0, 0});
        return Ok(status) ? context.PlaceDeclarations(classes) : status;
    }
};

// Builds a program straight in IR, without a shader or a real translator, and owns everything that
// it refers to. The context keeps the address of the host inside this object, so it must stay
// where it was built and not be copied or moved.
struct Compile
{
    // Every value is read again within the window, so about that many are alive at a time.
    Compile(uint32_t values, uint32_t window)
    {
        program = MakeRef<CIRProgram>(platform, hardware);
        context = MakeRef<CTranslationContext>(SRegisterCounts{}, 1u);
        context->Attach(program->home, program->declarations);
        context->host = &host;
        ErrorCode status = ErrorCode::Success;
        context->DeclareSpecialRegister(status, {PayloadKind::ThreadHeader, 0, 0}, 0);
        translator =
            MakeRef<TestTools::IdleTranslator>(STranslationSetup{.context = *context,
                                                                 .hardware = hardware,
                                                                 .platform = platform,
                                                                 .client = COMPILER_CLIENT_TYPE::Direct3D10,
                                                                 .stage = SHADER_TYPE::Pixel,
                                                                 .isVec4 = false,
                                                                 .simdMode = 8});
        program->context = context.Get();
        program->translator = translator.Get();

        auto function = MakeRef<CIRFunction>(*program, 0, true);
        function->flowGraph = MakeRef<CFlowGraph>(*program, *function);
        CFlowGraph& graph = *function->flowGraph;
        // The fixed seed yields the same program for the same arguments, so rounds and allocators
        // can be compared.
        std::mt19937 random(7);
        constexpr uint32_t kBlockLength = 25;
        // Values count from 1, because Append takes 0 as no result. A block opens at 1, 26, 51 and
        // so on, so the first value already finds one, and 1250 values fill 50 blocks.
        for (uint32_t value = 1; value <= values; ++value) {
            if (value % kBlockLength == 1)
                AddBlock(graph);
            // Picks one of the last window values: for 100 and a window of 60, one from 40 to 99.
            // Near the start the minimum keeps the difference from wrapping: value 1 can only get
            // 0.
            const auto earlier = [&] {
                return value - 1 - static_cast<uint32_t>(random() % std::min(value, window));
            };
            // The second source is the value exactly one window back, 40 for value 100. This read
            // keeps each value alive for the whole window, whatever the random one picks.
            Append(*graph.exit, IROpcode::ScalarAddS32, value,
                   {earlier(), value > window ? value - window : 0});
        }
        // The last values have no successor one window later, so they are read here: 1190 to 1250
        // for 1250 values and a window of 60. There must be at least as many values as the window
        // is wide, or the subtraction wraps.
        for (uint32_t value = values - window; value <= values; ++value)
            Append(*graph.exit, IROpcode::KeepAlive, 0, {value});
        // Comes after the last block, since the trees have to cover the finished graph. The
        // function then moves into the program, and the local pointer is not used again.
        Check(graph.ComputeTrees());
        Check(program->functions.PushBack(std::move(function)));
    }

    // The constructor has no benchmark state to report to, so a failure ends the process, in
    // release builds too.
    static void Check(ErrorCode status)
    {
        if (!Ok(status))
            std::abort();
    }
    // The first block becomes the entry and stays it, while the exit moves on to the newest, which
    // is where the constructor appends.
    static void AddBlock(CFlowGraph& graph)
    {
        CBasicBlock* block = graph.CreateBlockAfter(graph.exit, {});
        graph.entry = graph.entry ? graph.entry : block;
        graph.exit = block;
    }
    // A result of 0 makes an instruction without a destination, as KeepAlive needs. The operands
    // have to be set up with their counts before they can be filled in.
    void Append(CBasicBlock& block, IROpcode opcode, uint32_t result, std::initializer_list<uint32_t> sources)
    {
        auto ir = MakePooled<TestTools::PlainInstruction>(program->pool, program->home, opcode);
        Check(ir->InitOperands(
            {.sources = static_cast<uint16_t>(sources.size()), .destinations = result != 0}));
        if (result != 0)
            ir->Destination(0).reg = result;
        uint32_t index = 0;
        for (const uint32_t source : sources) {
            ir->Source(index).span = 1;
            ir->Source(index++).reg = source;
        }
        Check(block.AppendInstruction(std::move(ir)));
    }

    // That store spilled registers and load them again.
    uint32_t CountScratchMessages() const
    {
        uint32_t count = 0;
        for (const CBasicBlock& block : program->functions[0]->flowGraph->Blocks())
            for (const CIRInstruction& ir : block.Instructions())
                count += ir.IsSpill() || ir.IsFill();
        return count;
    }

    // Members are destroyed from the last to the first, so the host, platform and hardware outlive
    // the program, context and translator made with them.
    Host host;
    PLATFORM_STR platform{{}, {}, RenderCoreFamily::FamC, 0, 0, 0, 0};
    SHardwareFlags hardware;
    RefPtr<CIRProgram> program;
    RefPtr<CTranslationContext> context;
    RefPtr<CILTranslator> translator;
};

// Arguments: values, and how many are alive at a time.
template <class Allocator>
void AllocateRegisters(benchmark::State& state)
{
    SCompileOptions options;
    using enum CompileOption;
    // Both allocators get the same options, so their results differ by the algorithm alone.
    for (const CompileOption option :
         {CoalesceCopies, CoalesceMoves, BalanceBanks, RotateRegisters, LinkBlocks})
        options[option] = 1;
    // These live outside the loop because the program is gone when the counters are set. They hold
    // the figures of the last round that finished.
    uint32_t spills = 0;
    uint32_t messages = 0;
    size_t bytes = 0;
    std::optional<Compile> compile;
    for (auto _ : state) {
        state.PauseTiming();
        compile.emplace(static_cast<uint32_t>(state.range(0)), static_cast<uint32_t>(state.range(1)));
        // The heap serves large blocks by separate mappings, which count in hblkhd and not in
        // uordblks, so it takes both to see large tables.
        const size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
        state.ResumeTiming();
        // Setting up the allocator is part of the time. It still exists when the bytes are read
        // below, so they include what it holds by then.
        Allocator pass(*compile->program, {.registers = 128, .extraRegisters = 4}, options);
        Compile::Check(pass.Run());
        state.PauseTiming();
        // Tested before the figures are taken, so a program left without registers adds none.
        if (compile->program->awaitsRegisters) {
            state.SkipWithError("gave up");
            break;
        }
        bytes = mallinfo2().uordblks + mallinfo2().hblkhd - before; // what pools once had stays theirs
        spills = compile->context->scratch.spills;
        messages = compile->CountScratchMessages();
        // Frees the program while the clock stands still; the next round builds a new one, because
        // allocation has changed this one.
        compile.reset();
        state.ResumeTiming();
    }
    state.counters["spills"] = spills;
    state.counters["messages"] = messages;
    state.counters["bytes"] = benchmark::Counter(static_cast<double>(bytes), benchmark::Counter::kDefaults,
                                                 benchmark::Counter::OneK::kIs1024);
}
void ProgramSizes(benchmark::internal::Benchmark* benchmark)
{
    // Against the 128 registers above, 60 live values of one register each leave room and 200
    // don't. Five lengths with two windows make ten runs for each allocator.
    benchmark->Unit(benchmark::kMillisecond)->ArgsProduct({{1250, 2500, 5000, 10000, 20000}, {60, 200}});
}
BENCHMARK(AllocateRegisters<CGraphColoringRegisterPass>)->Apply(ProgramSizes);
BENCHMARK(AllocateRegisters<CLinearScanRegisterPass>)->Apply(ProgramSizes);

} // namespace
} // namespace OXA
