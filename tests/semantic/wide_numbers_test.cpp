// Numbers of 64 bits, exact to the last bit: each operation on all pairs of values that are special for it.
#include "il/program.h"
#include "semantic/numbered_objects.h"
#include "shared/il_interpreter.h"
#include "shared/random_programs.h"
#include "translate/vec4/handlers.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <limits>
#include <random>

namespace OXA::TestTools {
namespace {

// The buffers are sized for kMostChannels objects of four dwords each, so a run must not return
// more objects than that.
constexpr uint32_t kResources = 16, kMostChannels = 32, kRunVertices = 16,
                   kVertices = NumberedObjects::kVertices;

struct Operation
{
    // The text has to be a single instruction that writes nothing but r4: IsOnVec4Path looks at
    // the first opcode only, and Compare reads r1 and r2 again after the run for its message.
    const char* text; // of r1, r2 and r3, with the result in r4
    // Picks kFloats or kIntegers as sources, and lets one NaN stand for another in the results. It
    // describes the sources, so conversions from integers to doubles have false here.
    bool isFloat = true;
    // Families before this one are skipped, by a comparison of the enumeration's values.
    RenderCoreFamily first = RenderCoreFamily::FamA;
};

// A 64-bit number takes two channels, so .zwxy swaps the two numbers of a register. Operations
// with a partial mask such as r4.zw also show that the other channels keep what r4 held before,
// which is r3.
constexpr Operation kOperations[] = {
    {"MultiplyAddDouble r4 = r1, r2, r1"},
    {"AddDouble r4 = r1, -r2"},
    {"DivideDouble r4 = r1, r2"},
    {"DivideDouble r4 = -r1.zwxy, |r2|"},
    {"DivideDouble sat r4.zw = r1, r2"},
    {"ReciprocalDouble r4 = r1"},
    {"ReciprocalDouble r4.xy = -r1.zwzw"},
    {"SquareRootDouble r4 = r1", true, RenderCoreFamily::FamC},
    {"SquareRootDouble r4.xy = |r1|", true, RenderCoreFamily::FamC},
    {"ConditionalMoveDouble r4 = r3, r1, r2"},
    {"ConditionalMoveDouble r4 = -r3.xzzz, r1, r2"},
    {"ConditionalMoveDouble r4.zw = -|r3|, -r1, |r2|"},
    {"CompareDouble.Less r4.xy = r1, r2"},
    {"CompareDouble.Equal r4.xz = r1, -r2"},
    {"CompareDouble.GreaterEqual r4.y = r1.zwzw, r2"},
    {"CompareDouble.NotEqual r4.xyz = r1, |r2|"},

    {"AddInt64 r4 = r1, r2", false},
    {"AddInt64 r4.zw = r1, -r2.xyxy", false},
    {"AddInt64 r4 = -r1.zwxy, r2", false},
    {"AddInt64 r4 = -r1, -r2.zwxy", false},
    {"AddInt64 r4 = |r1|, -|r2.zwxy|", false},
    {"SubtractUInt64 r4 = r1.zwxy, r2", false},
    {"CompareInt64.Less r4.xy = r1, r2", false},
    {"CompareInt64.Less r4.xz = -r1, r2.zwxy", false},
    {"CompareInt64.GreaterEqual r4.xz = r1, r2", false},
    {"CompareInt64.Equal r4.zw = r1, r2", false},
    {"CompareUInt64.NotEqual r4.xy = r1.zwxy, r2", false},
    {"CompareUInt64.Greater r4.xz = r1, r2", false},
    {"CompareUInt64.LessEqual r4.x = r1, r2", false},

    {"AddUInt64 r4 = r1, r2", false, RenderCoreFamily::FamC},
    {"MoveInt64 r4 = -r1", false, RenderCoreFamily::FamC},
    {"SelectInt64 r4 = r3, r1, r2", false, RenderCoreFamily::FamC},
    {"SelectInt64 r4 = -r3, r1, -r2", false, RenderCoreFamily::FamC},
    {"MaximumInt64 r4 = r1, r2", false, RenderCoreFamily::FamC},
    {"MinimumInt64 r4 = r1, r2", false, RenderCoreFamily::FamC},
    {"MinimumInt64 r4 = -r1, |r2|", false, RenderCoreFamily::FamC},
    {"MaximumUInt64 r4 = r1, r2", false, RenderCoreFamily::FamC},
    {"MinimumUInt64 r4 = r1, r2", false, RenderCoreFamily::FamC},
    {"And64 r4 = r1, r2", false, RenderCoreFamily::FamC},
    {"Or64 r4 = r1, r2", false, RenderCoreFamily::FamC},
    {"ExclusiveOr64 r4 = r1, r2", false, RenderCoreFamily::FamC},
    {"Not64 r4 = r1", false, RenderCoreFamily::FamC},
    {"ShiftLeft64 r4 = r1, r2", false, RenderCoreFamily::FamC},
    {"ShiftRightLogical64 r4 = r1, r2", false, RenderCoreFamily::FamC},
    {"ShiftRightArithmetic64 r4 = r1, r2", false, RenderCoreFamily::FamC},
    {"IntToInt64 r4 = r1", false, RenderCoreFamily::FamC},
    {"UIntToInt64 r4 = r1", false, RenderCoreFamily::FamC},
    {"IntToUInt64 r4 = r1", false, RenderCoreFamily::FamC},
    {"UIntToUInt64 r4 = r1", false, RenderCoreFamily::FamC},
    {"Int64ToUInt64 r4 = r1", false, RenderCoreFamily::FamC},
    {"UInt64ToInt64 r4 = r1", false, RenderCoreFamily::FamC},
    {"Int64ToInt r4.xy = r1", false, RenderCoreFamily::FamC},
    {"UInt64ToUInt r4.xy = r1", false, RenderCoreFamily::FamC},
    {"DoubleToInt16 r4.xy = r1"},
    {"DoubleToUInt16 r4.xy = r1"},
    {"DoubleToInt8 r4.xy = -r1"},
    {"DoubleToUInt8 r4.xy = r1"},
    {"Int16ToDouble r4 = r1", false},
    {"UInt16ToDouble r4 = r1", false},
    {"Int8ToDouble r4 = r1", false},
    {"UInt8ToDouble r4 = r1", false},
    {"Int16ToInt64 r4 = r1", false, RenderCoreFamily::FamC},
    {"UInt16ToInt64 r4 = r1", false, RenderCoreFamily::FamC},
    {"Int8ToInt64 r4 = r1", false, RenderCoreFamily::FamC},
    {"UInt8ToUInt64 r4 = r1", false, RenderCoreFamily::FamC},
    {"Int64ToInt16 r4.xy = r1", false, RenderCoreFamily::FamC},
    {"Int64ToUInt16 r4.xy = r1", false, RenderCoreFamily::FamC},
    {"UInt64ToInt8 r4.xy = r1", false, RenderCoreFamily::FamC},
    {"UInt64ToUInt8 r4.xy = r1", false, RenderCoreFamily::FamC},
    {"Int64ToDouble r4 = r1", false, RenderCoreFamily::FamC},
    {"Int64ToDouble r4 = -r1", false, RenderCoreFamily::FamC},
    {"UInt64ToDouble r4 = r1", false, RenderCoreFamily::FamC},
    {"Int64ToFloat r4.xy = r1", false, RenderCoreFamily::FamC},
    {"UInt64ToFloat r4.xy = r1", false, RenderCoreFamily::FamC},
    {"DoubleToInt64 r4 = r1", true, RenderCoreFamily::FamC},
    {"DoubleToUInt64 r4 = r1", true, RenderCoreFamily::FamC},
};

std::vector<uint64_t> SpecialFloats()
{
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    std::vector<uint64_t> values;
    // Besides zeros, infinities and NaN, these are values at the edges of the format: the largest
    // finite number, the smallest normal one (0x1p-1022), and denormal ones below it, down to the
    // last bit.
    for (double value :
         {0.0, -0.0, 1.0, -3.0, 10.0, 0x1.fffffffffffffp0, 0x1.0000000000001p0, 0x1.5555555555555p-3,
          0x1.fffffffffffffp1023, -0x1p1000, 0x1p-1022, 0x1.8p-1021, 0x0.0000000000001p-1022,
          0x0.8000000000003p-1022, 0x1.23456789abcdep-600, -0x1.fedcba9876543p500, kInfinity, -kInfinity,
          std::numeric_limits<double>::quiet_NaN()})
        values.push_back(std::bit_cast<uint64_t>(value));
    // Kept as bits, so that the sign of a zero is part of the value and results can be compared
    // exactly.
    return values;
}
const std::vector<uint64_t> kFloats = SpecialFloats();
// Many of these lie where the two halves of a number meet: 0xFFFFFFFF + 1 has to carry into the
// upper dword. As shift counts, 33 moves bits past a whole dword and 64 is the full width.
const std::vector<uint64_t> kIntegers = {0,
                                         1,
                                         ~0ull,
                                         1ull << 63,
                                         (1ull << 63) - 1,
                                         0xFFFFFFFF,
                                         0x100000000,
                                         0x80000000,
                                         0x7FFFFFFF80000000,
                                         0xFFFFFFFF00000000,
                                         0x0123456789ABCDEF,
                                         64,
                                         33,
                                         ~0ull - 40};

// A source that the program knows, and so the compiler.
struct Constant
{
    // The default matches none of the buffers, so neither SetConstant nor Check does anything
    // special then.
    uint32_t source = ~0u; // 0 for r1, 1 for r2
    uint64_t values[2] = {};
};

class WideRun
{
public:
    WideRun(const Operation& operation, RenderCoreFamily family, uint32_t channels,
            const Constant& constant = {})
        : operation_(operation), constant_(constant), compile_(family, channels)
    {
        // Resources and temporaries have to be declared before Write adds the instructions that
        // use them.
        SShaderILState& state = compile_.Program();
        compile_->shader->bindings.layout.firstResource = kResources;
        compile_->shader->bindings.layout.lastResource = kResources + 7;
        for (uint32_t i = 0; i < 5; ++i)
            state.temporaries->Declare(i);
        for (uint32_t i : {0, 1, 2})
            state.DeclareResource(i, SResourceProperties::Raw());
        // The shift by 4 turns r0 into a byte offset of 16 for each object: object 3 reads from
        // byte 48, which is dword 12, and Compare takes its operands from there, too. The constant
        // comes after the loads and so replaces what was loaded into its register.
        compile_.Write(R"(
            ShiftLeft r0 = r0, 4
            LoadRaw r1 = r0.x, t0
            LoadRaw r2 = r0.x, t1
            LoadRaw r3 = r0.x, t2
            Move r4 = r3
            )" + SetConstant() +
                       std::string(operation.text) + "\nMove o0 = r4");
    }

    void Check()
    {
        const std::vector<uint64_t>& values = operation_.isFloat ? kFloats : kIntegers;
        // Each round pairs the sources differently. Over all rounds, a number in the first buffer
        // meets each value of the list in the second.
        for (size_t shift = 0; shift < values.size(); ++shift) {
            const auto place = [&](uint32_t buffer, size_t i) {
                // The buffer repeats the constant, although the kernel overwrites what it loads
                // from there, because Compare takes the interpreter's operands from the buffers.
                if (buffer == constant_.source)
                    return constant_.values[i % 2];
                // The term i / size shifts the pairs once more whenever the list starts over. With
                // 19 floats and shift 0, i = 1 pairs value 1 with value 1, but i = 20 pairs value
                // 1 with value (20 + 1) % 19 = 2.
                return values[(i + (buffer == 1 ? shift + i / values.size() : 0)) % values.size()];
            };
            for (uint32_t buffer : {0, 1, 2}) {
                std::vector<uint32_t> dwords;
                for (uint32_t i = 0; i < 2 * kMostChannels; ++i) {
                    // The selectors go through 0, 1 and 2. Three values against two numbers per
                    // object let both halves of r3 take each of them: object 0 has 0 and 1, object
                    // 1 has 2 and 0.
                    const uint64_t value = buffer == 2 ? i % 3 : place(buffer, i);
                    // The lower dword comes first, as Value expects it.
                    dwords.push_back(static_cast<uint32_t>(value));
                    dwords.push_back(static_cast<uint32_t>(value >> 32));
                }
                buffers_[buffer] = dwords;
            }
            const std::vector<ObjectOutputs> objects = Run(buffers_);
            for (uint32_t object = 0; object < objects.size(); ++object)
                Compare(objects[object][0], object);
        }
    }

    std::vector<ObjectOutputs> Run(const std::vector<uint32_t> (&buffers)[3])
    {
        // The kernel is compiled in the first run and used again in later ones, which only
        // exchange the buffers.
        const bool isCompiled = compile_->IsCompiled() || Ok(compile_->Compile(OPTIMIZER_LEVEL::Default));
        EXPECT_TRUE(isCompiled);
        for (uint32_t i : {0, 1, 2})
            compile_->surfaces[kResources + i] = Surface::Buffer(buffers[i]);
        // After a failed compilation there are no objects, so the callers' loops compare nothing
        // and the failure above is what remains.
        return isCompiled ? compile_.RunObjects(kRunVertices) : std::vector<ObjectOutputs>();
    }

private:
    using Vector = ILInterpreter::Vector;

    // Writes both numbers as four dwords, the lower half of each first. The values 0x100000000 and
    // 1 for source 0 give "MoveUInt r1 = (0, 1, 1, 0)"; without a constant the loop never starts
    // and the text stays empty.
    std::string SetConstant() const
    {
        std::string text;
        for (uint32_t i = 0; i < 4 && constant_.source < 2; ++i)
            text += (i ? ", " : "MoveUInt r" + std::to_string(constant_.source + 1) + " = (") +
                    std::to_string(static_cast<uint32_t>(constant_.values[i / 2] >> 32 * (i % 2)));
        return text.empty() ? text : text + ")\n";
    }

    static uint64_t Value(const Vector& values, uint32_t number)
    {
        // The upper half is widened before the shift, since a 32-bit value can't be shifted by 32.
        // Dwords 0x89ABCDEF and 0x01234567 give 0x0123456789ABCDEF.
        return values[2 * number] | uint64_t{values[2 * number + 1]} << 32;
    }

    void Compare(const Vector& found, uint32_t object) const
    {
        // The interpreter runs the bare operation without the loads around it, so its registers
        // are set by hand from the buffers of the last run.
        const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
        ParseIL(operation_.text, *program);
        ILInterpreter interpreter(*program);
        for (uint32_t i : {0, 1, 2})
            std::copy_n(&buffers_[i][4 * object], 4,
                        interpreter.registers[{ILRegister::Temporary, i + 1}].begin());
        const auto read = [&](uint32_t number) {
            return interpreter.registers[{ILRegister::Temporary, number}];
        };
        // Mirrors the kernel's "Move r4 = r3", for operations that write only some channels of r4.
        interpreter.registers[{ILRegister::Temporary, 4}] = read(3);
        interpreter.Run();
        for (uint32_t number : {0, 1}) {
            const uint64_t expected = Value(read(4), number), result = Value(found, number);
            // False only for a float operation where both sides are NaN, whose bits may differ.
            // All else has to agree in each bit, so 0.0 and -0.0 are different results here.
            const bool isNumber = !operation_.isFloat || !std::isnan(std::bit_cast<double>(expected)) ||
                                  !std::isnan(std::bit_cast<double>(result));
            EXPECT_TRUE(!isNumber || result == expected)
                << std::hex << result << ", not " << expected << " for " << Value(read(1), number) << " and "
                << Value(read(2), number) << ", value " << number;
        }
    }

    // Only a reference, so the operation has to outlive this object.
    const Operation& operation_;
    const Constant constant_;
    NumberedObjects compile_;
    std::vector<uint32_t> buffers_[3];
};

// Floats that are as exact as 64-bit ones.
TEST(WideNumbers, HaveNarrowCompanions)
{
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    constexpr float kValues[] = {
        0.0f,           -0.0f,           1.0f,      -3.0f,     7.0f,        0x1.fffffep0f,    0x1.000002p0f,
        0x1.555556p-3f, 0x1.fffffep127f, -0x1p100f, 0x1p-126f, 0x1.8p-125f, 0x0.000002p-126f, 0x1.234568p-60f,
        kInfinity,      -kInfinity};
    struct Case
    {
        const char* text;
        float (*meaning)(float a, float b);
    };
    // In the saturated case, fmax returns its other argument for a NaN, so 0 / -0 is expected to
    // give 0 and not NaN.
    const Case cases[] = {
        {"DivideFloatMacro r4 = r1, r2", [](float a, float b) { return a / b; }},
        {"DivideFloatMacro sat r4 = r1, -|r2|",
         [](float a, float b) { return std::fmin(std::fmax(a / -std::fabs(b), 0.0f), 1.0f); }},
        {"SquareRootFloatMacro r4 = |r1|", [](float a, float) { return std::sqrt(std::fabs(a)); }},
    };
    for (const Case& test : cases)
        for (const uint32_t number : {0, 1, 2, 3}) {
            // The two low bits of number choose the combination: 0 is FamC with 8 channels, 3 is
            // FamD with 16.
            const RenderCoreFamily family = number & 1 ? RenderCoreFamily::FamD : RenderCoreFamily::FamC;
            const uint32_t channels = number & 2 ? 16 : 8;
            SCOPED_TRACE(testing::Message()
                         << test.text << ", family " << int(family) << ", channels " << channels);
            const Operation operation{test.text};
            WideRun run(operation, family, channels);
            // Sixteen shifts over sixteen values bring each value together with each other one and
            // with itself. At shift 2, the -3.0 at index 3 is divided by the value at index 5.
            for (size_t shift = 0; shift < std::size(kValues); ++shift) {
                std::vector<uint32_t> buffers[3];
                for (uint32_t i = 0; i < 4 * kMostChannels; ++i) {
                    buffers[0].push_back(std::bit_cast<uint32_t>(kValues[i % std::size(kValues)]));
                    buffers[1].push_back(std::bit_cast<uint32_t>(kValues[(i + shift) % std::size(kValues)]));
                    // The operations here don't read r3, but the program loads it and copies it to
                    // r4 in any case.
                    buffers[2].push_back(0);
                }
                const std::vector<ObjectOutputs> objects = run.Run(buffers);
                // Each object has four floats, so float i belongs to channel i % 4 of object i /
                // 4, just as it was loaded.
                for (uint32_t i = 0; i < 4 * objects.size(); ++i) {
                    const float a = std::bit_cast<float>(buffers[0][i]),
                                b = std::bit_cast<float>(buffers[1][i]);
                    const float expected = test.meaning(a, b),
                                result = std::bit_cast<float>(objects[i / 4][0][i % 4]);
                    // Unlike the comparison of bits in WideRun, == takes 0.0 and -0.0 as equal.
                    // NaN is never equal to itself and needs the second condition.
                    EXPECT_TRUE(result == expected || (std::isnan(result) && std::isnan(expected)))
                        << result << ", not " << expected << " for " << a << " and " << b;
                }
            }
        }
}

// Which has few operations on integers.
bool IsOnVec4Path(const Operation& operation, RenderCoreFamily family)
{
    const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    ParseIL(operation.text, *program);
    return FindVec4Row(GenerationOf(PlatformOf(family)), program->GetInstruction(0)->GetHeader().opcode);
}

TEST(WideNumbers, AreExact)
{
    for (const Operation& operation : kOperations)
        for (RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                        RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
            if (family < operation.first)
                continue;
            for (uint32_t channels : {kVertices, 8u, 16u, 32u}) {
                // A width of kVertices stands for the vec4 path, which is tried only if its table
                // for this generation has a row for the opcode.
                if (channels == kVertices && !IsOnVec4Path(operation, family))
                    continue;
                SCOPED_TRACE(testing::Message()
                             << operation.text << ", family " << int(family) << ", channels " << channels);
                WideRun(operation, family, channels).Check();
            }
        }
}

TEST(WideNumbers, AreExactBesideConstants)
{
    for (const uint32_t seed : Seeds(200)) {
        std::mt19937 random(seed);
        // Every choice comes from this one generator in a fixed order, so a seed always leads to
        // the same case. Another draw in between would change what the seeds stand for.
        const auto below = [&random](size_t limit) { return static_cast<uint32_t>((random() >> 4) % limit); };
        const Operation& operation = kOperations[below(std::size(kOperations))];
        // Relies on the four families having consecutive values.
        const auto family =
            static_cast<RenderCoreFamily>(static_cast<uint32_t>(RenderCoreFamily::FamA) + below(4));
        const uint32_t channels = std::array{kVertices, 8u, 16u, 32u}[below(4)];
        // Combinations that don't exist are dropped and not drawn again, so fewer cases run than
        // there are seeds.
        if (family < operation.first || (channels == kVertices && !IsOnVec4Path(operation, family)))
            continue;
        const std::vector<uint64_t>& values = operation.isFloat ? kFloats : kIntegers;
        // Only r1 or r2 becomes a constant, never the selector r3. The braces guarantee that the
        // draws happen from left to right.
        const Constant constant{below(2), {values[below(values.size())], values[below(values.size())]}};
        SCOPED_TRACE(testing::Message()
                     << "seed " << seed << ": " << operation.text << ", family " << int(family)
                     << ", channels " << channels << ", constant r" << constant.source + 1 << std::hex
                     << " = " << constant.values[0] << ", " << constant.values[1]);
        WideRun(operation, family, channels, constant).Check();
    }
}

} // namespace
} // namespace OXA::TestTools
