// What the compiler computes from constants is what chips compute from the same numbers in memory.
#include "frontend/kernel_client.h"
#include "frontend/random_kernels.h"
#include "shared/draws.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <sstream>

namespace OXA::TestTools {
namespace {

using Op = ILOpcode;

constexpr uint32_t kItems = 40, kMostSteps = 4;

// Chips have last bits of their own in some of these results, and the others ask for constants.
constexpr Op kLeftOut[] = {Op::ArcCosine,
                           Op::ArcSine,
                           Op::ArcTangent,
                           Op::Cosine,
                           Op::DivideFloat,
                           Op::ExponentBase2,
                           Op::ExponentNatural,
                           Op::LogarithmBase2,
                           Op::LogarithmNatural,
                           Op::Power,
                           Op::ReciprocalFloat,
                           Op::ReciprocalSquareRootFloat,
                           Op::Sine,
                           Op::SineCosineLegacy,
                           Op::SineCosine,
                           Op::SquareRootFloat,
                           Op::Tangent,
                           Op::DivideFloatMacro,
                           Op::SquareRootFloatMacro,
                           Op::YuvToRgb,
                           Op::RgbToYuv};

bool IsPlain(Op opcode)
{
    const ILOpcodeInfo& info = InfoOf(opcode);
    bool isPlain = info.sources != 0 && info.destinations != 0 && info.data.result != ILData::None &&
                   !Is64Bit(info.data.result) && !info.data.mixesChannels && !info.places.NameMemory() &&
                   !IsFlowControl(opcode) && !info.Has(ILOpcodeInfo::ReadsNeighbours) &&
                   !info.Has(ILOpcodeInfo::ReadsMatrix) && !info.Has(ILOpcodeInfo::OfWholeThread) &&
                   std::ranges::find(kLeftOut, opcode) == std::end(kLeftOut);
    for (uint32_t s = 0; s < info.sources; ++s)
        isPlain &= !Is64Bit(info.data[s]);
    // Those on pairs of halves may be of numbers that are none, and pixels have the last ones for themselves.
    for (const char* const others : {"HalfPair", "Pointer", "Evaluate", "ReadRenderTarget", "Unnamed"})
        isPlain &= NameOf(opcode).find(others) == std::string_view::npos;
    return isPlain;
}
const std::vector<Op>& PlainOperations()
{
    static const std::vector<Op> operations = [] {
        std::vector<Op> found;
        for (uint32_t i = 0; i < kILOpcodeCount; ++i)
            if (IsPlain(static_cast<Op>(i)))
                found.push_back(static_cast<Op>(i));
        return found;
    }();
    return operations;
}

// None that an operation on floats could give so small that some chips take it for 0. No product lies in the
// middle between two halves: beside something small, that counts for chips that round the sum once, but not
// where it was a float before.
constexpr float kFloats[] = {0.0f,     -0.0f,         1.0f,           -1.5f,         0.1f,  0.5f,    2.5f,
                             3.0f,     65504.0f,      65521.0f,       1e-7f,         6e-8f, 3e-8f,   -6e-5f,
                             0.33333f, 2147483648.0f, -2147483648.0f, 4294967296.0f, 1e15f, -129.0f, 127.5f};
constexpr uint32_t kIntegers[] = {0,       1,          2,          3,          7,          8,         15,
                                  16,      31,         32,         33,         0x7F,       0x80,      0xFF,
                                  0x100,   ~0u,        ~1u,        0xFFFFFF80, 0x7FFF,     0x8000,    0xFFFF,
                                  0x10000, 0x7FFFFFFF, 0x80000000, 0x80000001, 0xFFFF8000, 0x12345678};

// How large the number in a register is, as the text of programs says it.
struct Size
{
    const char* text;
    uint32_t bits;

    bool IsWhole() const { return bits == 32; }
};
constexpr Size kSizes[] = {{"", 32}, {"half ", 16}, {"byte ", 8}};

struct Result
{
    ILData data;
    Size size;
    bool readsHalf = false;

    bool IsHalf() const { return size.bits == 16 && (data == ILData::Float || data == ILData::Half); }
    bool IsFloat() const { return data == ILData::Float || IsHalf(); }
};

// Steps with a result in a component each, of any size. They take two floats and two integers from r4, and
// earlier results. In r6 are the bits of these.
struct Chain : private Draws
{
    explicit Chain(uint32_t seed) : Draws(seed)
    {
        const std::vector<Op>& operations = PlainOperations();
        const uint32_t count = 1 + seed / operations.size() % kMostSteps;
        for (uint32_t i = 0; i < count; ++i)
            AddStep(operations[i == 0 ? seed % operations.size() : Below(operations.size())], i);
        for (uint32_t i = 0; i < kItems * kChannelCount; ++i)
            numbers.push_back(i % kChannelCount < 2
                                  ? std::bit_cast<uint32_t>(kFloats[Below(std::size(kFloats))])
                                  : kIntegers[Below(std::size(kIntegers))]);
    }

    std::string text;
    std::vector<uint32_t> numbers;
    std::vector<Result> gives; // of each step

private:
    void AddStep(Op opcode, uint32_t component)
    {
        const ILOpcodeInfo& info = InfoOf(opcode);
        // What is copied keeps its size.
        const uint32_t copied = component != 0 ? Below(component) : 0;
        const bool copies = info.data.result == ILData::Untyped;
        Result result = copies && component != 0 ? gives[copied] : Result{info.data.result, kSizes[0]};
        if (!copies && Chance())
            result.size = kSizes[Below(info.data.result == ILData::Float ? 2 : 3)];
        text += NameOf(opcode);
        if (info.Has(ILOpcodeInfo::CarriesComparison))
            text += kRelations[Below(std::size(kRelations))];
        if (info.Has(ILOpcodeInfo::CarriesTest))
            text += Chance() ? ".Zero" : ".NonZero";
        for (uint32_t d = 0, written = Below(info.destinations); d < info.destinations; ++d)
            text += (d ? ", " : " ") + (d != written
                                            ? "null"
                                            : (info.data.result == ILData::Float && Chance(6) ? "sat " : "") +
                                                  std::string(result.size.text) + "r5." + "xyzw"[component]);
        const size_t sources = text.size();
        for (uint32_t s = 0; s < info.sources; ++s)
            text += (s ? ", " : " = ") + (info.data[s] == ILData::Untyped && !result.size.IsWhole()
                                              ? ResultText(copied)
                                              : SourceText(info.data[s], component));
        result.readsHalf = text.find("half ", sources) != std::string::npos;
        gives.push_back(result);
        // What is rounded in a mode of its own is the same float for all that read it.
        const bool isRounded = opcode != Op::MoveFloat && NameOf(opcode).starts_with("MoveFloat") && Chance();
        text += (isRounded ? "\nMoveFloat r6." : "\nOr r6.") + std::string(1, "xyzw"[component]) + " = " +
                ResultText(component) + (isRounded ? "\n" : ", 0\n");
    }
    std::string SourceText(ILData data, uint32_t component)
    {
        const bool isFloat = data == ILData::Float, hasSign = isFloat && Chance(4);
        const uint32_t result = component != 0 ? Below(component) : 0;
        const bool readsResult = component != 0 && Chance() && (!isFloat || gives[result].IsFloat()) &&
                                 (data != ILData::Untyped || gives[result].size.IsWhole());
        const std::string sign = !hasSign ? "" : Chance() ? "|" : "-";
        return (readsResult ? ResultText(result, sign) : sign + "r4." + "xyzw"[Below(isFloat ? 2 : 4)]) +
               (sign == "|" ? sign : "");
    }
    std::string ResultText(uint32_t component, const std::string& sign = "") const
    {
        return gives[component].size.text + sign + "r5." + "xyzw"[component];
    }
};

std::vector<uint32_t> ResultsOf(const Chain& chain, RenderCoreFamily family, OPTIMIZER_LEVEL level,
                                uint32_t width, bool areKnown)
{
    KernelClient client(family);
    client.level = level;
    client.kernel->SetRequiredSimdWidth(width);
    client.DeclareItems(areKnown ? 1 : kItems);
    client.kernel->DeclareUAVRaw(1, false);
    client.kernel->DeclareTemporaryRegisters(7);
    std::string text = "ShiftLeft r0.x = v0.x, 4\nMove r5 = 0\nMove r6 = 0\n";
    for (uint32_t i = 0; i < kItems && areKnown; ++i) {
        text += "Move r4 = (";
        for (uint32_t c = 0; c < kChannelCount; ++c)
            text += (c ? ", " : "") + std::to_string(chain.numbers[kChannelCount * i + c]);
        text += ")\n" + chain.text + "StoreRaw u0 = " + std::to_string(16 * i) + ", r6\n";
    }
    client.Write(areKnown ? text : text + "LoadRaw r4 = r0.x, u1\n" + chain.text + "StoreRaw u0 = r0.x, r6");
    if (client.Compile() != ErrorCode::Success)
        return {};
    client.groupSize = {areKnown ? 1 : kItems, 1, 1};
    client.Buffer(0) = Surface::Zeros(16 * kItems);
    client.Buffer(1) = Surface::Buffer(chain.numbers);
    client.mayCopyUndefined = true;
    client.Run({1, 1, 1});
    return client.Buffer(0).Dwords();
}

bool IsNotANumber(uint32_t value, const Result& result)
{
    return result.data == ILData::Half || result.IsHalf()
               ? (value & 0x7FFF) > 0x7C00
               : !IsInteger(result.data) && std::isnan(std::bit_cast<float>(value));
}

// Behind what is no number, any bits may follow. So may any number behind a half on late chips, which round
// some of them where they are computed, and others where they are read.
std::string FaultOf(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    const Chain chain(seed);
    const std::vector<uint32_t> known = ResultsOf(chain, family, level, 8u << seed % 3, true),
                                computed = ResultsOf(chain, family, level, 8u << seed % 3, false);
    if (known.size() != computed.size())
        return "no kernel for\n" + chain.text;
    for (uint32_t i = 0; i < known.size(); ++i) {
        const uint32_t component = i % kChannelCount;
        const bool mayDiffer =
            component < chain.gives.size() && (IsNotANumber(known[i], chain.gives[component]) ||
                                               (known[i] != computed[i] && chain.gives[component].readsHalf &&
                                                family >= RenderCoreFamily::FamC));
        if (mayDiffer) {
            i |= kChannelCount - 1;
        } else if (known[i] != computed[i]) {
            std::ostringstream fault;
            fault << std::hex << known[i] << " is known, and " << computed[i] << " computed in component "
                  << component << " from";
            for (uint32_t c = 0; c < kChannelCount; ++c)
                fault << " " << chain.numbers[i - component + c];
            return fault.str() + " by\n" + chain.text;
        }
    }
    return "";
}

TEST(OpenCLFolds, GiveWhatChipsCompute) { ExpectNoFaultsOnFamilies(400, FaultOf); }

} // namespace
} // namespace OXA::TestTools
