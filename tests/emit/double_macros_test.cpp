// Quotients and roots of 64-bit floats on the vec4 path: two values a vertex.
#include "ir/classes/alu/wide_alu/double_macros.h"

#include "shared/emit_harness.h"
#include "shared/ir_program_text.h"

#include <bit>
#include <cmath>
#include <limits>

namespace OXA {
namespace {

using TestTools::EmitHarness;
using TestTools::Registers;

// A value that an operand holds.
struct Place
{
    Place(const EmitHarness& test, const SIROperand& operand, uint32_t index)
        : reg(test.emitter.MapRegisterIndex(operand.reg)),
          dword(test.emitter.MapElementOffset(operand.reg) + 2 * index)
    {
    }
    double In(const Registers& state) const
    {
        return std::bit_cast<double>(state.general[reg][dword] | uint64_t{state.general[reg][dword + 1]}
                                                                     << 32);
    }
    void Set(Registers& state, double value) const
    {
        const uint64_t bits = std::bit_cast<uint64_t>(value);
        state.general[reg][dword] = static_cast<uint32_t>(bits);
        state.general[reg][dword + 1] = static_cast<uint32_t>(bits >> 32);
    }

    const uint32_t reg;
    const uint32_t dword;
};

struct Case
{
    IROpcode opcode;
    bool isReciprocal;
    double constants[4]; // of sources; those of variables are 0
    uint32_t variables;  // bit i: source i varies
    double (*meaning)(double, double);
};

constexpr Case kCases[] = {
    {IROpcode::Vec4MacroDivideF64, false, {0, 0, 0, 1}, 0b11, [](double a, double b) { return a / b; }},
    {IROpcode::Vec4MacroDivideF64, true, {1, 0, 0, 1}, 0b10, [](double, double b) { return 1 / b; }},
    {IROpcode::Vec4MacroSqrtF64, false, {0, 0, 1, 0.5}, 0b01, [](double a, double) { return std::sqrt(a); }},
};

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kValues[] = {3, 7.1, 1e-20, 1234567.891, 0.1, 0, 2, kInfinity, 1e30, 5};

class DoubleMacros : public testing::TestWithParam<RenderCoreFamily>
{
protected:
    void Expect(const Case& c, uint32_t width, CBasicBlock* block, uint32_t channels)
    {
        EmitHarness test(GetParam());
        test.emitter.SetRegisterLayout(width == 4 ? RegisterLayout::Pairs : RegisterLayout::Whole);
        const RefPtr<CIRInstruction> ir = test.Create(c.opcode, width);
        ASSERT_TRUE(ir);
        As<CIRVec4DoubleMacro>(*ir).isReciprocal = c.isReciprocal;
        ir->block = block;
        for (uint32_t first = 0; first < std::size(kValues); ++first) {
            for (uint32_t source = 0; source < 4; ++source)
                for (uint32_t i = 0; i < width / 2; ++i) {
                    const bool varies = c.variables >> source & 1;
                    const double value = kValues[(first + i * (3 * source + 1)) % std::size(kValues)];
                    Place(test, ir->Source(source), i)
                        .Set(test.registers, varies ? value : c.constants[source]);
                }
            const Registers after = test.Run(*ir, channels);
            for (uint32_t i = 0; i < width / 2; ++i) {
                const double a = Place(test, ir->Source(0), i).In(test.registers);
                const double b = Place(test, ir->Source(1), i).In(test.registers);
                const Place result(test, ir->Destination(0), i);
                const bool runs = channels >> (4 * (i / 2)) & 1;
                const double expected = runs ? c.meaning(a, b) : result.In(test.registers);
                const double value = result.In(after);
                EXPECT_TRUE(value == expected || (std::isnan(value) && std::isnan(expected)))
                    << a << " and " << b << " give " << value << " instead of " << expected;
            }
        }
        ir->block = nullptr;
    }
};

TEST_P(DoubleMacros, AreExact)
{
    for (const Case& c : kCases)
        for (uint32_t width : {4, 8})
            Expect(c, width, nullptr, 0xFF);
}

// In a branch either vertex may be disabled.
TEST_P(DoubleMacros, ServeEnabledVerticesOnly)
{
    const TestTools::IRProgramText program("b0");
    program.Block(0).depths.branch = 1;
    for (const Case& c : kCases)
        for (uint32_t channels : {0x0F, 0xF0, 0xFF})
            Expect(c, 8, &program.Block(0), channels);
}

INSTANTIATE_TEST_SUITE_P(, DoubleMacros, testing::Values(RenderCoreFamily::FamC, RenderCoreFamily::FamD));

} // namespace
} // namespace OXA
