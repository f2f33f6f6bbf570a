// What Direct3D 10 to 12 say of numbers at the edges: infinities, zeros of both signs, denormals, no numbers,
// the lowest integer. Kernels compute it from what they load as from literals, which the compiler knows.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"
#include "shared/process_floats.h"

#include <cmath>
#include <limits>

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Runs a table of operations with known results through real kernels, and compares the bits.
// ProgramOf puts the whole table into one program, as a vertex shader that reads constants and
// writes outputs, or as a compute shader that reads and writes a view. The fixture's two helpers
// lay out the sources in the order of AllSources, which ProgramOf counts on, run the kernel and
// cut out the results. The first test does so at three optimizer levels with each choice of
// literal and loaded sources. The second compiles under other floating point settings of the
// process and expects the same kernel.
constexpr uint32_t Bits(float value) { return std::bit_cast<uint32_t>(value); }

// Some patterns serve twice: kSign is negative zero and the lowest integer, kAll is true and the
// integer -1. kTiny is a denormal, 2^-127. Two of them would add up to 2^-126, a normal number, so
// a sum of 0 shows that the sources were flushed.
constexpr uint32_t kInfinity = 0x7F800000, kNan = 0x7FC00000, kSign = 0x80000000, kLargest = 0x7F7FFFFF,
                   kTiny = 0x00400000, kOne = 0x3F800000, kAll = ~0u;

// One operation on one channel. It has at most kMostSources sources, since source i may be loaded
// to temporary i and the result's temporary comes right behind them.
struct Case
{
    Opcode opcode;
    std::vector<uint32_t> sources;
    uint32_t result; // any NaN will do
    bool saturates = false;
    uint32_t unusedResults = 0; // in front of it
};

// Integers wrap or have fixed answers. UMul and IMul give the high half first: 2^31 * 2 = 2^32 has
// 1 there. With one unused result in front, the low half or the remainder is meant. Shifts count
// modulo 32, so 1 shifted by 33 is 2. A field that reaches past bit 31 is cut there: Bfi of 31
// bits at 4 keeps the low four bits of 5 and sets the others. MovC looks at bits, so a denormal or
// negative zero counts as true, while Ne flushes it and finds it equal to 0.
const Case kCases[] = {
    {Opcode::Add, {kInfinity, kInfinity | kSign}, kNan},
    {Opcode::Add, {kLargest, kLargest}, kInfinity},
    {Opcode::Add, {kTiny, kTiny}, 0},
    {Opcode::Add, {kNan, kOne}, 0, true},
    {Opcode::Mul, {kInfinity, 0}, kNan},
    {Opcode::Mul, {kTiny, Bits(-4)}, kSign},
    {Opcode::Mul, {kSign, kOne}, kSign},
    {Opcode::Mul, {kInfinity, Bits(-2)}, kInfinity | kSign},
    {Opcode::Mad, {kInfinity, 0, kOne}, kNan},
    {Opcode::Mad, {kLargest, Bits(2), kInfinity | kSign}, kInfinity | kSign},
    {Opcode::Div, {kOne, 0}, kInfinity},
    {Opcode::Div, {kOne, kSign}, kInfinity | kSign},
    {Opcode::Div, {0, 0}, kNan},
    {Opcode::Div, {kOne, kInfinity}, 0},
    {Opcode::Div, {kNan, kOne}, 0, true},
    {Opcode::Rcp, {0}, kInfinity},
    {Opcode::Rcp, {kSign}, kInfinity | kSign},
    {Opcode::Rcp, {kInfinity | kSign}, kSign},
    {Opcode::Rsq, {0}, kInfinity},
    {Opcode::Rsq, {Bits(-1)}, kNan},
    {Opcode::Rsq, {kInfinity}, 0},
    {Opcode::Sqrt, {kSign}, kSign},
    {Opcode::Sqrt, {Bits(-1)}, kNan},
    {Opcode::Log, {0}, kInfinity | kSign},
    {Opcode::Log, {kTiny}, kInfinity | kSign},
    {Opcode::Log, {Bits(-1)}, kNan},
    {Opcode::Log, {kInfinity}, kInfinity},
    {Opcode::Exp, {kInfinity | kSign}, 0},
    {Opcode::Exp, {kInfinity}, kInfinity},
    {Opcode::Exp, {Bits(200)}, kInfinity},
    {Opcode::Min, {kNan, kOne}, kOne},
    {Opcode::Min, {kOne, kNan}, kOne},
    {Opcode::Max, {kNan, Bits(-1)}, Bits(-1)},
    {Opcode::Max, {kInfinity | kSign, kNan}, kInfinity | kSign},
    {Opcode::Max, {kNan, kNan}, kNan},
    {Opcode::Mov, {kTiny}, kTiny},
    {Opcode::Mov, {kNan}, 0, true},
    {Opcode::Mov, {kInfinity}, kOne, true},
    {Opcode::Mov, {kInfinity | kSign}, 0, true},
    {Opcode::MovC, {kTiny, 5, 6}, 5},
    {Opcode::MovC, {kSign, 5, 6}, 5},
    {Opcode::Frc, {Bits(-0.25f)}, Bits(0.75f)},
    {Opcode::Frc, {Bits(16777216)}, 0},
    {Opcode::RoundNe, {Bits(2.5f)}, Bits(2)},
    {Opcode::RoundNe, {Bits(-0.5f)}, kSign},
    {Opcode::RoundNi, {Bits(-0.25f)}, Bits(-1)},
    {Opcode::RoundZ, {kInfinity}, kInfinity},
    {Opcode::RoundPi, {kNan}, kNan},
    {Opcode::Eq, {kNan, kNan}, 0},
    {Opcode::Ne, {kNan, kNan}, kAll},
    {Opcode::Lt, {kNan, kOne}, 0},
    {Opcode::Ge, {kNan, kOne}, 0},
    {Opcode::Ge, {kInfinity, kInfinity}, kAll},
    {Opcode::Eq, {0, kSign}, kAll},
    {Opcode::Lt, {0, kTiny}, 0},
    {Opcode::Ne, {kTiny, 0}, 0},
    {Opcode::Dp2, {kInfinity, 0}, kNan},
    {Opcode::Dp3, {kLargest, kOne}, kInfinity},

    {Opcode::FToI, {kNan}, 0},
    {Opcode::FToI, {kInfinity}, 0x7FFFFFFF},
    {Opcode::FToI, {Bits(-3e9f)}, kSign},
    {Opcode::FToI, {Bits(-1.75f)}, ~0u},
    {Opcode::FToU, {Bits(-1)}, 0},
    {Opcode::FToU, {kNan}, 0},
    {Opcode::FToU, {Bits(5e9f)}, kAll},
    {Opcode::IToF, {kSign}, Bits(-2147483648.0f)},
    {Opcode::UToF, {kAll}, Bits(4294967296.0f)},
    {Opcode::F32ToF16, {kInfinity | kSign}, 0xFC00},
    {Opcode::F32ToF16, {Bits(0x1p-24f)}, 1},
    {Opcode::F32ToF16, {Bits(-0x1p-20f)}, 0x8010},
    {Opcode::F32ToF16, {Bits(0x1p-26f)}, 0},
    {Opcode::F16ToF32, {0x8001}, Bits(-0x1p-24f)},
    {Opcode::F16ToF32, {0xABCD7C00}, kInfinity},
    {Opcode::F16ToF32, {0x7E00}, kNan},

    {Opcode::INeg, {kSign}, kSign},
    {Opcode::IMin, {kSign, 5}, kSign},
    {Opcode::IAdd, {0x7FFFFFFF, 1}, kSign},
    {Opcode::IMul, {kSign, 2}, kAll},
    {Opcode::IMul, {kSign, kSign}, 0, false, 1},
    {Opcode::UMul, {kSign, 2}, 1},
    {Opcode::UDiv, {7, 0}, kAll},
    {Opcode::UDiv, {7, 0}, kAll, false, 1},
    {Opcode::UDiv, {0, 0}, kAll},
    {Opcode::IShl, {1, 33}, 2},
    {Opcode::IShr, {kSign, 63}, kAll},
    {Opcode::UShr, {kSign, 32}, kSign},
    {Opcode::FirstBitHi, {0}, kAll},
    {Opcode::FirstBitLo, {0}, kAll},
    {Opcode::FirstBitSHi, {kAll}, kAll},
    {Opcode::FirstBitSHi, {0}, kAll},
    {Opcode::CountBits, {kAll}, 32},
    {Opcode::UBfe, {0, 4, kAll}, 0},
    {Opcode::UBfe, {32, 4, kAll}, 0},
    {Opcode::UBfe, {31, 8, kAll}, 0x00FFFFFF},
    {Opcode::IBfe, {8, 28, kSign}, 0xFFFFFFF8},
    {Opcode::Bfi, {32, 3, kAll, 5}, 5},
    {Opcode::Bfi, {31, 4, kAll, 5}, 0xFFFFFFF5},
};

// Temporaries 0 to 3 are for loaded sources and 4 is for the result, hence kMostSources + 1 of
// them in the declaration.
constexpr uint32_t kView = 1, kBuffer = 0, kMostSources = 4, kResult = kMostSources;

// Puts the sources of the cases one behind the other, in the order of the table and with repeats.
// ProgramOf counts places in the same order, so the two have to change together: the first case
// has places 0 and 1, the second 2 and 3.
std::vector<uint32_t> AllSources()
{
    std::vector<uint32_t> sources;
    for (const Case& c : kCases)
        sources.insert(sources.end(), c.sources.begin(), c.sources.end());
    return sources;
}

// Lanes have all sources in a view, and put the results behind them. Vertices have them in a buffer of
// constants, and the results leave as outputs. Bit i of the literals: source i is one.
BytecodeProgram ProgramOf(ProgramType type, uint32_t literals)
{
    const bool isVertex = type == ProgramType::Vertex;
    const auto sources = static_cast<uint32_t>(AllSources().size());
    BytecodeProgram program(type);
    if (isVertex) {
        program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, kBuffer, (sources + 3) / 4)});
        program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
        // Four cases share an output, a channel each, behind the position in output 0. Case 6 goes
        // to output 1 + 6 / 4 = 2, channel 2.
        for (uint32_t i = 0; i < std::size(kCases); i += 4)
            program.Add(Opcode::DclOutput, {Masked(Output, 1 + i / 4)});
    } else {
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {kView})});
        program.Add(Opcode::DclThreadGroup, {}, {.words = {8, 1, 1}});
    }
    program.Add(Opcode::DclTemps, {}, {.words = {kMostSources + 1}});
    if (isVertex)
        program.Add(Opcode::Mov, {Masked(Output, 0), Immediate(0)});
    // The place runs on over the cases and also passes sources that become literals, so a loaded
    // source has the same address whatever the literals are.
    for (uint32_t number = 0, place = 0; const Case& c : kCases) {
        std::vector<TokenList> operands(c.unusedResults, MakeOperand(Null, 0));
        operands.push_back(Masked(Temp, kResult, 1));
        // These three have two results. If the first is wanted, a null operand is added behind it.
        // If the second is, the list already has two entries, and this changes nothing.
        if (c.opcode == Opcode::UDiv || c.opcode == Opcode::IMul || c.opcode == Opcode::UMul)
            operands.resize(2, MakeOperand(Null, 0));
        for (uint32_t i = 0; i < c.sources.size(); ++i, ++place) {
            // The bit belongs to the source's position in its own case, so bits above the number
            // of its sources have no effect on it.
            if (literals >> i & 1) {
                operands.push_back(Immediate(c.sources[i]));
            } else if (isVertex) {
                // Place 6 is row 1, channel 2.
                operands.push_back(Element(ConstantBuffer, kBuffer, place / 4, Select(place % 4)));
            } else {
                // The load is added at once, so it stands in front of the operation, which is
                // added after the loop over its sources.
                program.Add(Opcode::LdRaw, {Masked(Temp, i, 1), Immediate(4 * place),
                                            MakeOperand(UnorderedAccessView, Swizzle(0), {kView})});
                operands.push_back(Selected(Temp, i, 0));
            }
        }
        // Bits 19 to 22 mark the four channels as precise, and bit 13 saturates. Without the
        // first, a compiler may take x * 0 for 0, and infinity times zero would lose its NaN.
        constexpr uint32_t kPrecise = 15 << 19, kSaturate = 1 << 13;
        program.Add(c.opcode, operands, {.controls = kPrecise | (c.saturates ? kSaturate : 0)});
        if (isVertex)
            program.Add(Opcode::Mov,
                        {Masked(Output, 1 + number / 4, 1 << number % 4), Selected(Temp, kResult, 0)});
        else
            program.Add(Opcode::StoreRaw, {MakeOperand(UnorderedAccessView, Mask(1), {kView}),
                                           Immediate(4 * (sources + number)), Selected(Temp, kResult, 0)});
        ++number;
    }
    program.Add(Opcode::Ret);
    return program;
}

class Direct3DEdgeNumbers : public testing::TestWithParam<RenderCoreFamily>
{
protected:
    Direct3DClient client{GetParam()};
    // Both helpers read this, so the test sets it before it calls them.
    OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default;

    // Fills the constant buffer, compiles, runs, and returns the dwords behind the header and the
    // position. An empty list means that the compile failed.
    std::vector<uint32_t> ResultsOfVertex(BytecodeProgram program)
    {
        constexpr uint32_t kHeaderRows = 2, kRows = kHeaderRows + 1 + (std::size(kCases) + 3) / 4;
        std::vector<Vec4>& buffer = client.buffers[kBuffer];
        const std::vector<uint32_t> sources = AllSources();
        buffer.resize((sources.size() + 3) / 4);
        std::memcpy(buffer.data(), sources.data(), sources.size() * sizeof(uint32_t));
        // Starts as zeros and has the full size, so rows that the kernel did not write count as 0
        // and are still compared.
        std::vector<uint32_t> results(4 * kRows);
        if (!client.CompileVertexShader(program.Tokens(), level))
            return {};
        const std::vector<Vec4> rows = client.Run().registers[0];
        // The smaller count keeps the copy inside both lists.
        std::memcpy(results.data(), rows.data(), std::min<size_t>(rows.size(), kRows) * sizeof(Vec4));
        // Skips 4 * 3 = 12 dwords. What is left is a multiple of four, so it may be longer than
        // the table, and the test asks only for enough results.
        return {results.begin() + 4 * (kHeaderRows + 1), results.end()};
    }
    // Runs one group whose lanes share a view. No address depends on the lane, so they all write
    // the same values to the same places, and their order does not matter.
    std::vector<uint32_t> ResultsOfLane(BytecodeProgram program)
    {
        SCompilerOutputCommon* output = nullptr;
        if (!client.functions.compileComputeShader(client.compiler, program.Tokens(), nullptr, nullptr, level,
                                                   &output))
            return {};
        std::vector<uint32_t> memory = AllSources();
        const auto sources = static_cast<uint32_t>(memory.size());
        // Room for the results, which the program stores at dword sources + number.
        memory.resize(sources + std::size(kCases));
        SharedUnits units;
        units.surfaces[kFirstView + kView] = Surface::Buffer(memory);
        RunThreadGroup(PlatformOf(GetParam()),
                       *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output), {}, {}, units);
        // Only after the run, which reads the record.
        client.functions.deleteComputeOutput(&output);
        memory = units.surfaces[kFirstView + kView].Dwords();
        return {memory.begin() + sources, memory.end()};
    }
};

// Two stages, three levels and 16 choices of literals make 96 programs for a family.
TEST_P(Direct3DEdgeNumbers, HaveResults)
{
    for (const ProgramType type : {ProgramType::Vertex, ProgramType::Compute})
        for (const OPTIMIZER_LEVEL each :
             {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full})
            for (uint32_t literals = 0; literals < 1 << kMostSources; ++literals) {
                level = each;
                const BytecodeProgram program = ProgramOf(type, literals);
                const std::vector<uint32_t> results =
                    type == ProgramType::Vertex ? ResultsOfVertex(program) : ResultsOfLane(program);
                ASSERT_GE(results.size(), std::size(kCases));
                for (uint32_t i = 0; i < std::size(kCases); ++i) {
                    // Where a NaN is expected, its sign and payload are free. Otherwise the bits
                    // have to match, so the two zeros differ here.
                    if (kCases[i].result == kNan && std::isnan(std::bit_cast<float>(results[i])))
                        continue;
                    EXPECT_EQ(results[i], kCases[i].result)
                        << "operation " << static_cast<uint32_t>(kCases[i].opcode) << " of "
                        << testing::PrintToString(kCases[i].sources) << ", literals " << literals
                        << ", level " << static_cast<uint32_t>(level) << ", stage "
                        << static_cast<uint32_t>(type);
                }
            }
}

TEST_P(Direct3DEdgeNumbers, AreTheSameForProcessesThatRoundOtherwise)
{
    // With every source a literal, the compiler itself can work out the results, and that is where
    // the settings of the process could get in.
    BytecodeProgram program = ProgramOf(ProgramType::Vertex, (1 << kMostSources) - 1);
    const auto compile = [&] {
        const SCompilerOutputVertexShader_FamA* const record =
            client.CompileVertexShader(program.Tokens()) ? &client.Record() : nullptr;
        // Copies the kernel, as the client's record may not outlast its next compile. The length
        // is passed because kernels can contain zero bytes.
        return record ? std::string(static_cast<const char*>(record->kernel), record->kernelBytes) : "";
    };
    const std::string expected = compile();
    // Two failed compiles would give equal empty strings and pass the comparison below.
    EXPECT_FALSE(expected.empty());
    std::string kernel;
    bool areUntouched;
    {
        const ProcessFloats floats;
        kernel = compile();
        // Asked while the other settings are still in force. The expectations wait until the block
        // has ended.
        areUntouched = floats.AreUntouched();
    }
    EXPECT_EQ(kernel, expected);
    EXPECT_TRUE(areUntouched);
}

INSTANTIATE_TEST_SUITE_P(Generations, Direct3DEdgeNumbers, testing::ValuesIn(kFamilies));

} // namespace
} // namespace OXA::TestTools
