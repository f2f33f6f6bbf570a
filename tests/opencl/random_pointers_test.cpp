// Random kernels whose lanes carry pointers through branches, loops and functions, and read what they lead
// to.
#include "frontend/pointer_client.h"
#include "frontend/random_kernels.h"
#include "shared/kept_values.h"

#include <array>
#include <sstream>

namespace OXA {
namespace {

using TestTools::KeptValues;
using TestTools::PointerClient;
using TestTools::Statement;
using TestTools::Surface;

constexpr uint32_t kItems = 43, kFactor = 1664525, kPointers = 4, kBytes = 8192;

// What a number stands for, by its remainder.
enum Step : uint32_t
{
    Mix,
    Begin,   // somewhere in a buffer
    Advance, // by a constant
    AdvanceByState,
    Copy,
    Choose,
    Read,
    Distance, // between pointers to the first buffer
    Compare,
    Keep, // for another round or call
    Call, // of a function that does some of these
    StepCount,
};

struct Comparison
{
    const char* name;
    bool (*holds)(uint32_t a, uint32_t b);
};
constexpr Comparison kComparisons[] = {
    {"Less", [](uint32_t a, uint32_t b) { return a < b; }},
    {"LessEqual", [](uint32_t a, uint32_t b) { return a <= b; }},
    {"Greater", [](uint32_t a, uint32_t b) { return a > b; }},
    {"GreaterEqual", [](uint32_t a, uint32_t b) { return a >= b; }},
    {"Equal", [](uint32_t a, uint32_t b) { return a == b; }},
    {"NotEqual", [](uint32_t a, uint32_t b) { return a != b; }},
};

// The first half of the pointers only leads to the first buffer.
struct Choice
{
    Step step;
    uint32_t to, from, other, amount, buffer;

    explicit Choice(uint32_t value) : step(static_cast<Step>(value % StepCount))
    {
        uint32_t bits = value / StepCount;
        const auto take = [&bits](uint32_t limit) { return std::exchange(bits, bits / limit) % limit; };
        to = take(kPointers);
        const uint32_t readable = to < kPointers / 2 ? kPointers / 2 : kPointers;
        from = take(readable);
        other = take(readable);
        amount = take(16);
        buffer = to < kPointers / 2 ? 0 : take(2);
        if (step == Distance)
            from = to % (kPointers / 2), other %= kPointers / 2;
    }
    const Comparison& Comparing() const { return kComparisons[amount % std::size(kComparisons)]; }
};
std::vector<uint32_t> StepsOfFunction()
{
    return {Read + 3 * StepCount, AdvanceByState, Copy + 17 * StepCount, Keep + 37 * StepCount};
}
constexpr uint32_t kFirstKept = 14;

uint32_t Dword(uint32_t buffer, uint32_t number)
{
    return (number + 1) * (buffer == 0 ? 0x9E3779B9 : 0x85EBCA6B);
}

struct Lane
{
    struct Pointer
    {
        uint32_t buffer = 0, byte = kBytes / 2;
        uint32_t Place() const { return buffer * 4 * kBytes + byte; }
    };
    uint32_t state;
    std::array<Pointer, kPointers> pointers = {};
    KeptValues kept = {};

    void Mix(uint32_t value)
    {
        const Choice c(value);
        Pointer& to = pointers[c.to];
        const Pointer from = pointers[c.from], other = pointers[c.other];
        switch (c.step) {
        case Begin:
            to = {c.buffer, kBytes / 2 + 4 * c.amount};
            break;
        case Advance:
            to = {from.buffer, from.byte + 4 * c.amount - 32};
            break;
        case AdvanceByState:
            to = {from.buffer, from.byte + (state & 28)};
            break;
        case Copy:
            to = from;
            break;
        case Choose:
            to = state >> c.amount & 1 ? from : other;
            break;
        case Read:
            state = state * kFactor + Dword(to.buffer, to.byte / 4);
            break;
        case Distance:
            state = state * kFactor + (from.byte - other.byte);
            break;
        case Compare:
            state = state * kFactor + (c.Comparing().holds(from.Place(), other.Place()) ? ~0u : 0);
            break;
        case Keep:
            kept.Follow(value / StepCount, state);
            break;
        case Call:
            for (const uint32_t step : StepsOfFunction())
                Mix(step);
            break;
        default:
            state = state * kFactor + value;
        }
    }
    bool Has(uint32_t bits, uint32_t) const { return (state & bits) != 0; }
};

class Writer : public TestTools::BranchingText
{
public:
    Writer() : BranchingText("r1.x", 8) {}

    std::string Function() const
    {
        std::string text = "Return\nLabel #0\n";
        for (const uint32_t step : StepsOfFunction())
            text += Mix(step);
        return text + "Return";
    }
    std::string Mix(uint32_t value) const override
    {
        const Choice c(value);
        const auto name = [](uint32_t pointer) { return "pointer" + std::to_string(pointer); };
        const std::string to = name(c.to) + " = ", from = name(c.from), both = from + ", " + name(c.other),
                          next = "MultiplyAddUInt r0.x = r0.x, 1664525, ";
        switch (c.step) {
        case Begin:
            return "AddressOf " + to + "u" + std::to_string(c.buffer) + "\nPointerAddOffset " + to +
                   name(c.to) + ", " + std::to_string(kBytes / 2 + 4 * c.amount) + "\n";
        case Advance:
            return "PointerAddOffset " + to + from + ", " +
                   std::to_string(4 * static_cast<int>(c.amount) - 32) + "\n";
        case AdvanceByState:
            return "And r2.x = r0.x, 28\nPointerAddOffset " + to + from + ", r2.x\n";
        case Copy:
            return "Move " + to + from + "\n";
        case Choose:
            return "And r2.x = r0.x, " + std::to_string(1u << c.amount) + "\nConditionalMove.NonZero " + to +
                   "r2.x, " + both + "\n";
        case Read:
            return "LoadElement r2.x = " + name(c.to) + ", u0.xxxx, 4\n" + next + "r2.x\n";
        case Distance:
            return "PointerDifference r2.x = " + both + "\n" + next + "r2.x\n";
        case Compare:
            return "PointerCompare." + std::string(c.Comparing().name) + " r2.x = " + both + "\n" + next +
                   "r2.x\n";
        case Keep:
            return KeptValues::Text(kFirstKept, value / StepCount, "r0.x");
        case Call:
            return "Call #0\n";
        default:
            return next + std::to_string(value) + "\n";
        }
    }
};

std::string FaultOf(const std::vector<Statement>& statements, const TestTools::KernelTarget& target,
                    uint32_t addressBytes)
{
    PointerClient client(target.family, addressBytes);
    client.ShareRegisters(target.seed / 4 % 2 != 0);
    client.level = target.level;
    if (target.level == OPTIMIZER_LEVEL::Full) // most values wait in memory
        client.LimitRegisters(20, target.width);
    client.kernel->SetRequiredSimdWidth(target.width);
    client.kernel->DeclareThreadGroupSize(kItems, 1, 1);
    client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
    client.kernel->DeclareTemporaryRegisters(kFirstKept + KeptValues::kRegisters);
    for (uint32_t i = 0; i < kPointers; ++i)
        client.kernel->DeclarePointer(i);
    for (uint32_t uav = 0; uav < 3; ++uav)
        client.kernel->DeclareUAVRaw(uav, false);
    Writer writer;
    const std::string text = writer.Write(statements);
    std::string begin = "MultiplyAddUInt r0.x = v0.x, 40503, 12345\n" + KeptValues::Begin(kFirstKept);
    for (uint32_t i = 0; i < kPointers; ++i) {
        const std::string pointer = "pointer" + std::to_string(i);
        begin += "AddressOf " + pointer + " = u0\nPointerAddOffset " + pointer + " = " + pointer + ", " +
                 std::to_string(kBytes / 2) + "\n";
    }
    client.Write(begin + text + "ShiftLeft r2.x = v0.x, 2\nStoreRaw u2.x = r2.x, r0.x\n" +
                 (text.find("Call") != text.npos ? writer.Function() : ""));
    if (client.Compile() != ErrorCode::Success)
        return "no kernel for\n" + text;
    client.groupSize = {kItems, 1, 1};
    for (uint32_t buffer : {0, 1}) {
        std::vector<uint32_t> dwords(kBytes / 4);
        for (uint32_t i = 0; i < dwords.size(); ++i)
            dwords[i] = Dword(buffer, i);
        client.Bind(buffer, dwords);
    }
    client.Buffer(2) = Surface::Zeros(4 * kItems);
    client.mayCopyUndefined = true;
    client.Run({1, 1, 1});
    for (uint32_t i = 0; i < kItems; ++i) {
        Lane lane{i * 40503 + 12345};
        TestTools::Follow(statements, lane);
        if (const uint32_t found = client.Buffer(2).Dword(i); found != lane.state) {
            std::ostringstream fault;
            fault << "item " << i << " has " << found << " instead of " << lane.state << " with addresses of "
                  << addressBytes << " bytes after\n"
                  << text;
            return fault.str();
        }
    }
    return "";
}

TEST(OpenCLRandomPointers, LeadWhereTheyShould)
{
    TestTools::ExpectRandomKernelsToWork(
        24, [](const std::vector<Statement>& statements, const TestTools::KernelTarget& target) {
            std::string fault = FaultOf(statements, target, 0);
            for (const uint32_t addressBytes : {4, 8})
                if (fault.empty() && target.family >= RenderCoreFamily::FamC)
                    fault = FaultOf(statements, target, addressBytes);
            return fault;
        });
}

} // namespace
} // namespace OXA
