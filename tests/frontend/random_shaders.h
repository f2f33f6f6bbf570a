// What tests of random shaders of Direct3D 10 and 11 have in common: for which targets their kernels are
// compiled, how their values start and are compared, and how a failure shows the smallest program that still
// fails, in the input language.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one, STATEMENTS=300 makes them longer.
#pragma once

#include "device/compiler.h"
#include "frontend/d3d10/translator.h"
#include "frontend/damaged_records.h"
#include "frontend/interface_methods.h"
#include "frontend/random_bytecode_parts.h"
#include "native/counter_code.h"
#include "profiling_info.h"
#include "shader/hull_shader.h"
#include "shared/allocation_failure.h"
#include "shared/branch_reach.h"
#include "shared/il_text.h"
#include "shared/random_programs.h"
#include "shared/step_finder.h"
#include "shared/unwatched_compiles.h"

#include <sstream>

namespace OXA::TestTools::RandomShaders {

using enum OperandType;

constexpr uint32_t kKeptNumbers = 63; // small enough for exact floats

// Many programs are measured, with counters all over the start of their kernel. Some threads run the plain
// one behind it.
inline SShaderProfilingInfo ProfilingFor(uint32_t seed)
{
    using enum ProfilingMode;
    constexpr ProfilingMode kModes[] = {None,        Threads,           Counters, CountersMarked,
                                        Accumulated, AccumulatedMarked, None,     None};
    const uint32_t choice = seed * 0x9E3779B9 >> 16;
    SShaderProfilingInfo info = {};
    info.mode = kModes[choice % std::size(kModes)];
    info.hasHeader = choice >> 3 & 1;
    info.filters = choice >> 4 & 1;
    info.stateMask = choice >> 5 & 1 ? ~0u : 0;
    info.stateHighField = info.stateLowField = 0xFFFF;
    for (uint32_t& position : info.positions) {
        info.counterKinds[info.counterCount] = static_cast<uint32_t>(CounterKind::Time);
        position = 2 * info.counterCount++;
    }
    return info;
}

struct Program
{
    BytecodeProgram bytecode;
    uint32_t seed = 0;
    SShaderProfilingInfo profiling = {};
    uint32_t statements = 0;
    uint32_t fewRegisters = 60; // beside the payload there is hardly room for one array
    bool callsMethods = false;
    bool usesCounters = false;
    bool tellsMapping = false;
    bool hasOwnConstants = false;
    bool isRecursive = false;
    bool hasMany = false; // values, whose operations stand in one row
    uint32_t present = kMostVertices;
    LanesState result = {};

    void Note(const RandomBytecode& generator)
    {
        seed = generator.seed;
        profiling = ProfilingFor(seed);
        statements = generator.Statements();
        hasMany |= generator.Setup().hasMany && ManyValues::CountOf(seed) != 0;
        callsMethods |= generator.CallsMethods();
        usesCounters |= generator.UsesCounters();
        isRecursive |= generator.Setup().isRecursive;
        tellsMapping = generator.Setup().tellsMapping;
        hasOwnConstants = generator.Setup().ownConstants != 0;
    }

    bool isUncertain = false; // in an earlier part
    bool IsCertain() const
    {
        return !isUncertain && std::ranges::none_of(result.lanes, &LaneState::isUncertain);
    }
};

struct Target
{
    RenderCoreFamily family;
    OPTIMIZER_LEVEL level;
    SIMD_LEVEL widths = SIMD_LEVEL::All; // pixels
    uint16_t revision = 5;               // the first chips run some programs for one object at a time
    bool hasPipeline = false;            // pixels: Direct3D 12

    bool Knows(Program& program) const
    {
        // Pipelines have no place for the client's choice, nor for functions that call themselves.
        return (hasPipeline ? !program.callsMethods && !program.isRecursive : !HasRanges(program.bytecode)) &&
               (family == RenderCoreFamily::FamD || !program.tellsMapping);
    }
};
constexpr Target kTargets[] = {
    {RenderCoreFamily::FamA, OPTIMIZER_LEVEL::None},
    {RenderCoreFamily::FamA, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::All, 0},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::NoSimd8},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Full},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::None},
    {RenderCoreFamily::FamC, OPTIMIZER_LEVEL::Default},
    {RenderCoreFamily::FamC, OPTIMIZER_LEVEL::None},
    {RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Default},
    {RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Full, SIMD_LEVEL::NoSimd8},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::All, 5, true},
    {RenderCoreFamily::FamC, OPTIMIZER_LEVEL::Full, SIMD_LEVEL::All, 5, true},
    {RenderCoreFamily::FamC, OPTIMIZER_LEVEL::None, SIMD_LEVEL::All, 5, true},
};

// Some programs keep most of their values in memory, or are longer than branches reach. Those of more
// statements have branches that nothing makes shorter. What measures a program has registers beside its own:
// without them, an array and the inputs that an index reaches may leave no room for an instruction.
constexpr uint32_t kMostInReach = 60;
inline void LimitRegisters(const Program& program, CShaderCompiler& compiler)
{
    if (program.seed / 4 % 8 == 5 && program.statements <= kMostInReach && !program.hasMany)
        LimitBranches(compiler.hardware, compiler.platform.renderCore, 250);
    if (program.statements % 3 == 2)
        compiler.hardware.generalRegisters = program.fewRegisters + CountReservedRegisters(program.profiling);
}

// Some programs call their functions through interfaces.
inline bool HasMethods(uint32_t seed) { return seed % 4 == 2; }
inline void BindMethods(const Program& program, Direct3DClient& client, SHADER_TYPE stage,
                        const SCompilerOutputCommon& output)
{
    if (program.callsMethods && output.functionOffsets) // otherwise there is no kernel
        ChooseMethods(client, stage, output,
                      {RandomBytecode::kTables.begin(), RandomBytecode::kTables.end()});
}

// Some are of model 5.1, for pipelines only.
inline bool HasRanges(uint32_t seed) { return seed % 4 == 3; }
inline BytecodeProgram ProgramFor(ProgramType type, uint32_t seed)
{
    constexpr uint32_t kFirstRegisters[] = {0, 3, 0, 100000, 0xFFFFFFD0}, kFirstSpaces[] = {0, 1, 0xFFFFFF00};
    BytecodeProgram program(type, 5, HasRanges(seed));
    if (HasRanges(seed)) {
        program.firstRegister = kFirstRegisters[seed / 4 % std::size(kFirstRegisters)];
        program.firstSpace = kFirstSpaces[seed / 4 % std::size(kFirstSpaces)];
    }
    return program;
}
inline bool IsRecursive(uint32_t seed) { return seed % 3 == 1 && !HasMethods(seed) && !HasRanges(seed); }
inline bool HasCounters(uint32_t seed) { return seed % 5 == 2; }
// Large tables end around the last vector that a driver can send with the threads, and far behind it.
inline uint32_t CountOwnConstants(uint32_t seed)
{
    constexpr uint32_t kCounts[] = {RandomBytecode::kRows, 256, 253, 1000, 254, 300, 255};
    return seed % 7 == 4 ? kCounts[seed / 7 % std::size(kCounts)] : 0;
}
inline bool TellsMapping(uint32_t seed) { return seed % 9 == 7 && !HasRanges(seed); }

// By all lanes together.
inline void CompareCounter(const std::map<uint32_t, Surface>& surfaces, uint32_t counted, std::ostream& fault)
{
    const auto own = surfaces.find(kFirstCounter + RandomBytecode::kElementView);
    const uint32_t count = own != surfaces.end()
                               ? own->second.Dword(0)
                               : surfaces.at(kFirstView + RandomBytecode::kElementView).counter,
                   expected = RandomBytecode::kFirstCount + counted;
    if (count != expected)
        fault << "counted to " << count << " instead of " << expected << "\n";
}

// Some programs need more registers than there are.
inline uint32_t CountStatements(uint32_t seed)
{
    return NumberFrom("STATEMENTS", IsLong(seed) ? 120 : seed % 10 == 9 ? 50 : 4 + seed % 10);
}

inline void FillBuffers(Direct3DClient& client)
{
    for (uint32_t buffer = 0; buffer < RandomBytecode::kConstantBuffers; ++buffer)
        for (uint32_t row = 0; row < RandomBytecode::kRows; ++row)
            client.buffers[buffer].push_back(std::bit_cast<Vec4>(RandomBytecode::ConstantOf(row, buffer)));
}

// What programs find in the binding table beside constants, with views for so many writers, and where
// measured kernels leave the records of their threads.
inline void BindResources(std::map<uint32_t, Texture>& textures, std::map<uint32_t, Surface>& surfaces,
                          uint32_t writers, RenderCoreFamily family, uint32_t firstTexture = kFirstResource)
{
    RandomBytecode::BindTextures(textures, firstTexture, family);
    RandomBytecode::BindBuffers(surfaces, family);
    RandomBytecode::BindViews(surfaces, writers, family);
    PutThreadRecords(surfaces);
}

// Each register begins with another component.
inline uint8_t TurnedBy(uint32_t i) { return SShaderSwizzle::Of(i, (i + 1) % 4, (i + 2) % 4, (i + 3) % 4); }

// What differs from the program's; output 1 has integers.
inline void Compare(const Dwords& is, const Dwords& wanted, uint32_t output, uint32_t lane,
                    std::ostream& fault)
{
    for (uint32_t c = 0; c < 4; ++c)
        if (is[c] != wanted[c] && wanted[c] != kUnwritten &&
            (output == 1 || std::bit_cast<float>(is[c]) != std::bit_cast<float>(wanted[c])))
            fault << "o" << output << "."
                  << "xyzw"[c] << " of " << lane << ": " << std::hex << is[c] << " instead of " << wanted[c]
                  << std::dec << "\n";
}

inline void DeclareOutputs(BytecodeProgram& code, uint32_t first, uint32_t count)
{
    for (uint32_t i = first; i < first + count; ++i)
        code.Add(Opcode::DclOutput, {Masked(Output, i)});
}
// What a program that returns early leaves.
inline void ClearOutputs(BytecodeProgram& code, uint32_t first, uint32_t count)
{
    for (uint32_t i = first; i < first + count; ++i)
        code.Add(Opcode::Mov, {Masked(Output, i), Immediate(0)});
}

inline Dwords ToIntegers(const Vec4& values)
{
    Dwords integers;
    for (uint32_t c = 0; c < 4; ++c)
        integers[c] = static_cast<uint32_t>(static_cast<int32_t>(values[c]));
    return integers;
}

// Reads one of several inputs: the program adds a number below a power of two to the place of the first.
struct ChosenInput
{
    uint32_t first = 0, choices = 2;
    std::function<TokenList(const Index& place, uint8_t swizzle)> operand;
    std::function<Vec4(const LaneState& lane, uint32_t place)> valueOf;
};
inline LaneStep ReadChosenInput(RandomBytecode& generator, BytecodeProgram& code, const ChosenInput& input)
{
    constexpr uint32_t kIndex = RandomBytecode::kScratch;
    const uint32_t into = generator.AnyInteger(), from = generator.AnyInteger(), channel = generator.Below(4),
                   mask = 1 + generator.Below(15), last = input.choices - 1;
    const auto swizzle = static_cast<uint8_t>(generator.Below(256));
    code.Add(Opcode::And, {Masked(Temp, kIndex, 8), Selected(Temp, from, channel), Immediate(last)});
    const TokenList chosen = Selected(Temp, kIndex, 3);
    code.Add(Opcode::FToI,
             {Masked(Temp, into, mask),
              input.operand(input.first ? Index(chosen, input.first) : Index(chosen), swizzle)});
    return generator.Store(into, mask, [=](const LaneState& lane) {
        const Dwords values =
            ToIntegers(input.valueOf(lane, input.first + (lane.temps[from][channel] & last)));
        Dwords swizzled;
        for (uint32_t c = 0; c < 4; ++c)
            swizzled[c] = values[swizzle >> 2 * c & 3];
        return swizzled;
    });
}

inline void DeclareOutputRange(BytecodeProgram& code, uint32_t first, uint32_t count)
{
    code.Add(Opcode::DclIndexRange, {Masked(Output, first)}, {.words = {count}});
}

// All temporaries follow from one input.
inline void StartFrom(BytecodeProgram& code, const std::function<TokenList(uint8_t swizzle)>& input)
{
    for (uint32_t i = 0; i < 3; ++i) {
        code.Add(Opcode::FToI, {Masked(Temp, 3 + i), input(TurnedBy(i))});
        code.Add(Opcode::And, {Masked(Temp, i), Swizzled(Temp, 3 + i), Immediate(kKeptNumbers)});
        code.Add(Opcode::IToF, {Masked(Temp, i), Swizzled(Temp, i)});
    }
}
inline void StartLane(LaneState& lane, const Vec4& input)
{
    for (uint32_t i = 0; i < 3; ++i)
        for (uint32_t c = 0; c < 4; ++c) {
            lane.temps[3 + i][c] = static_cast<uint32_t>(static_cast<int32_t>(input[(i + c) % 4]));
            lane.temps[i][c] =
                std::bit_cast<uint32_t>(static_cast<float>(lane.temps[3 + i][c] & kKeptNumbers));
        }
}

// ---

template <class Stage>
std::string ListingOf(typename Stage::Program& program)
{
    const Direct3DClient client(RenderCoreFamily::FamC);
    SShaderInputDescriptor bindings = {.hasLayout = true};
    bindings.layout = Direct3DLayout().stages[0];
    const auto shader = Stage::Shader::Create(client.compiler, bindings,
                                              HasRanges(program.bytecode) ? SHADER_VERSION_TYPE::V5
                                                                          : SHADER_VERSION_TYPE::V3);
    if (!Ok(Bytecode::TranslateBytecode(program.bytecode.Tokens(), *shader)))
        return "";
    if constexpr (std::is_same_v<typename Stage::Shader, CHullShader>) {
        std::string text;
        for (const RefPtr<SHullPhase>& phase : shader->properties->phases)
            text += "-- phase\n" + TextOf(*phase->program->mainProgram);
        return text;
    }
    return TextOf(*shader->program->mainProgram);
}

template <class Stage>
std::string FaultOf(typename Stage::Program& program, const Target& target)
{
    try {
        return Stage::FaultOf(program, target);
    } catch (const std::exception& error) {
        return error.what();
    }
}

// Leaves out what the fault doesn't need. Smaller programs may have another one, such as no kernel.
template <class Stage>
std::string Shrink(uint32_t seed, const Target& target, std::string fault)
{
    const auto isRefused = [](const std::string& text) { return text.starts_with("doesn't"); };
    std::set<uint32_t> leftOut;
    const uint32_t statements = Stage::Make(seed, leftOut).statements;
    for (uint32_t i = 0; i < statements; ++i) {
        const UnwatchedCompiles unwatched;
        leftOut.insert(i);
        auto smaller = Stage::Make(seed, leftOut);
        if (const std::string found = smaller.IsCertain() ? FaultOf<Stage>(smaller, target) : "";
            found.empty() || isRefused(found) != isRefused(fault))
            leftOut.erase(i);
        else
            fault = found;
    }
    auto smallest = Stage::Make(seed, leftOut);
    return "family " + std::to_string(static_cast<int>(target.family)) + ", level " +
           std::to_string(static_cast<int>(target.level)) + "\n" + ListingOf<Stage>(smallest) + fault +
           StepsToBlame([&] { return FaultOf<Stage>(smallest, target).empty(); });
}

template <class Stage>
void ExpectSoundKernels(uint32_t programs)
{
    ExpectNoFaults(programs, [](uint32_t seed) -> std::string {
        auto program = Stage::Make(seed, {});
        std::vector<Target> targets;
        std::ranges::copy_if(kTargets, std::back_inserter(targets),
                             [&](const Target& target) { return target.Knows(program); });
        for (uint32_t i = 0; i < targets.size() && program.IsCertain(); ++i) {
            if (IsLeftOut(i, static_cast<uint32_t>(targets.size()), seed))
                continue;
            if (const std::string fault = FaultOf<Stage>(program, targets[i]); !fault.empty())
                return Shrink<Stage>(seed, targets[i], fault);
        }
        return "";
    });
}

// Whatever applications send, and whatever a driver's records say, a compile ends with an answer.
template <class Stage>
void ExpectNoHarmFromDamage(uint32_t programs)
{
    constexpr uint32_t kInterface = 0xB000F; // with the longer records
    std::vector<std::unique_ptr<Direct3DClient>> clients;
    std::vector<std::unique_ptr<Direct3D12Client>> newest;
    for (const RenderCoreFamily family : kFamilies)
        clients.push_back(std::make_unique<Direct3DClient>(family, kInterface));
    for (const RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC})
        newest.push_back(std::make_unique<Direct3D12Client>(family));
    for (const uint32_t seed : Seeds(programs)) {
        auto program = Stage::Make(seed, {});
        const auto type = static_cast<ProgramType>(*program.bytecode.Tokens() >> 16);
        DamagedRecords damage(seed);
        std::mt19937 random(seed);
        for (uint32_t changes = random() % 4; changes > 0; --changes)
            DamageBytecode(program.bytecode.Words(), random);
        program.bytecode.Tokens(); // sets the length
        const TokenList exact = program.bytecode.Words();
        damage.Compile(*clients[random() % clients.size()], type, exact.data());
        damage.Compile(*newest[random() % newest.size()], type, exact.data());
    }
}

// One allocation of a compile fails. Its client gets a kernel or none, and everything back.
template <class Stage>
void ExpectNoHarmWithoutMemory(uint32_t programs)
{
    for (const uint32_t seed : Seeds(programs)) {
        auto program = Stage::Make(seed, {});
        const uint32_t* const tokens = program.bytecode.Tokens();
        const Direct3DClient client(kFamilies[seed / 2 % std::size(kFamilies)]);
        if (seed % 2 == 1) // so that values go through memory
            client.compiler->hardware.generalRegisters = 48;
        const auto compile = [&] {
            return CompileAndDelete(client, static_cast<ProgramType>(*tokens >> 16), tokens,
                                    {.level = OPTIMIZER_LEVEL::Full});
        };
        const uint32_t pages = ThreadPagesInUse();
        bool isRefused = !compile().empty(); // some have what this generation lacks
        for (uint64_t allowed = seed % 32; isRefused; allowed += allowed / 32 + 1) {
            SCOPED_TRACE(testing::Message() << "program " << seed << ", allocation " << allowed);
            const FailAllocation failure(allowed);
            const bool isCompiled = !compile().empty();
            isRefused = failure.Happened();
            EXPECT_TRUE(isCompiled || isRefused);
            EXPECT_EQ(ThreadPagesInUse(), pages);
        }
    }
}

// A compile depends on nothing that was compiled before: with others in between, it gives the same kernel.
template <class Stage>
void ExpectSameKernelsAgain(uint32_t programs)
{
    constexpr OPTIMIZER_LEVEL kLevels[] = {OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full,
                                           OPTIMIZER_LEVEL::None};
    const ProgramRange range(programs);
    for (const RenderCoreFamily family : kFamilies) {
        const Direct3DClient client(family), other(family);
        const auto compile = [&](const Direct3DClient& with, uint32_t seed) {
            auto program = Stage::Make(seed, {});
            const uint32_t* const tokens = program.bytecode.Tokens();
            return CompileAndDelete(with, static_cast<ProgramType>(*tokens >> 16), tokens,
                                    {.level = kLevels[seed % 3]});
        };
        std::vector<Code> kernels;
        for (uint32_t seed = range.first; seed < range.end; ++seed)
            kernels.push_back(compile(client, seed));
        for (uint32_t seed = range.end; seed-- > range.first; kernels.pop_back())
            EXPECT_TRUE(compile(seed % 2 ? client : other, seed) == kernels.back())
                << "program " << seed << ", family " << static_cast<int>(family);
    }
}

} // namespace OXA::TestTools::RandomShaders
