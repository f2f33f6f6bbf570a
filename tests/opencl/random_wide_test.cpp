// Random kernels with more numbers of 64 bits than a thread has registers, as hashes and simulations have.
// Each lane goes its own way, and those that wait elsewhere keep what they have in memory.
#include "frontend/kernel_client.h"
#include "frontend/random_kernels.h"

#include <algorithm>
#include <bit>
#include <span>
#include <sstream>
#include <vector>

namespace OXA::TestTools {
namespace {

constexpr uint32_t kItems = 43, kFactor = 1664525;
constexpr uint32_t kFirstCounter = 4, kFirst = 12; // registers of loops, and of the variables: each has two

// What a kernel does with two numbers: the text finds them in r2.xy and r2.zw, and leaves the result in
// r2.xy.
struct Operation
{
    const char* text;
    uint64_t (*compute)(uint64_t a, uint64_t b);
};
constexpr Operation kOnIntegers[] = {
    {"AddInt64 r2.xy = r2.xyxy, r2.zwzw\n", [](uint64_t a, uint64_t b) { return a + b; }},
    {"ExclusiveOr64 r2.xy = r2.xyxy, r2.zwzw\n", [](uint64_t a, uint64_t b) { return a ^ b; }},
    {"SubtractUInt64 r2.xy = r2.xyxy, r2.zwzw\n", [](uint64_t a, uint64_t b) { return a - b; }},
};
// These stay whole and small, and so exact.
template <class Choose>
uint64_t CountOn(uint64_t a, uint64_t b, Choose choose)
{
    return std::bit_cast<uint64_t>(choose(std::bit_cast<double>(a), std::bit_cast<double>(b)) + 1);
}
constexpr Operation kOnDoubles[] = {
    {"MinimumDouble r2.xy = r2.xyxy, r2.zwzw\nAddDouble r2.xy = r2.xyxy, (0, 1072693248, 0, 0)\n",
     [](uint64_t a, uint64_t b) { return CountOn(a, b, [](double x, double y) { return std::min(x, y); }); }},
    {"MaximumDouble r2.xy = r2.xyxy, r2.zwzw\nAddDouble r2.xy = r2.xyxy, (0, 1072693248, 0, 0)\n",
     [](uint64_t a, uint64_t b) { return CountOn(a, b, [](double x, double y) { return std::max(x, y); }); }},
};

struct Numbers
{
    explicit Numbers(const KernelTarget& target)
        : areDoubles(target.family <= RenderCoreFamily::FamB || target.seed / 4 % 4 == 0),
          operations(areDoubles ? std::span<const Operation>(kOnDoubles) : kOnIntegers),
          variables(640 / target.width)
    {
    }
    const bool areDoubles;
    const std::span<const Operation> operations;
    const uint32_t variables; // even

    // Half of the rounds of a hash: each number depends on the one before, and they are taken in reverse.
    uint32_t RowLength(uint32_t value) const { return value % 7 == 0 ? variables / 2 : 0; }
    const Operation& OperationFor(uint32_t value) const { return operations[value / 7 % operations.size()]; }
    uint32_t VariableFor(uint32_t value, uint32_t place) const
    {
        return (value >> 8 * place) % 251 % variables;
    }
    uint64_t New(uint32_t state) const
    {
        return areDoubles ? std::bit_cast<uint64_t>(static_cast<double>(state)) : state;
    }
    std::string TextOfNew(const std::string& result) const
    {
        return (areDoubles ? "UIntToDouble " : "UIntToInt64 ") + result + " = r0.x\n";
    }
};

// Functions call those behind them, and some lanes return early. Only the first has branches and loops of its
// own, and none in long programs and in those with loops in loops: they call it so often that their threads
// would run for millions of steps.
constexpr uint32_t kFunctions = 2, kCalls = 5; // numbers that stand for a call are multiples of it
constexpr uint32_t kReturns = 0x240;           // bits of lanes that stay

struct Function
{
    std::vector<Statement> first, rest;
};

uint32_t Called(uint32_t value, uint32_t first) { return first + value / kCalls % (kFunctions - first); }

struct Lane
{
    const Numbers& numbers;
    uint32_t state;
    const Function* functions = nullptr;
    uint32_t firstCallable = 0;
    std::vector<uint64_t> variables = std::vector<uint64_t>(numbers.variables);

    void Stir(uint64_t number, uint32_t value)
    {
        state = state * kFactor + value;
        state ^= static_cast<uint32_t>(number >> 32) ^ static_cast<uint32_t>(number);
    }
    void Mix(uint32_t value)
    {
        if (functions && value % kCalls == 0 && firstCallable < kFunctions) {
            const uint32_t called = Called(value, firstCallable);
            const uint32_t first = std::exchange(firstCallable, called + 1);
            Follow(functions[called].first, *this);
            if (Has(kReturns, 0))
                Follow(functions[called].rest, *this);
            firstCallable = first;
            return;
        }
        std::vector<uint64_t> row(numbers.RowLength(value));
        for (uint32_t i = 0; i < row.size(); ++i) {
            row[i] = numbers.OperationFor(value).compute(variables[i], numbers.New(state));
            Stir(row[i], i);
        }
        for (; !row.empty(); row.pop_back())
            Stir(row.back(), value);
        uint64_t& result = variables[numbers.VariableFor(value, 0)];
        result = numbers.OperationFor(value).compute(variables[numbers.VariableFor(value, 1)],
                                                     variables[numbers.VariableFor(value, 2)]);
        Stir(result, value);
    }
    bool Has(uint32_t bits, uint32_t) const { return (state & bits) != 0; }
};

class Writer : public BranchingText
{
public:
    Writer(const Numbers& numbers, uint32_t firstCounter, uint32_t firstCallable)
        : BranchingText("r1.x", firstCounter), numbers_(numbers), firstCallable_(firstCallable)
    {
    }

    static std::string NameOf(uint32_t variable, bool isRead)
    {
        const char* const parts[] = {".xy", ".zw"};
        const std::string part = parts[variable % 2];
        return "r" + std::to_string(kFirst + variable / 2) + part + (isRead ? part.substr(1) : "");
    }
    std::string Mix(uint32_t value) const override
    {
        if (value % kCalls == 0 && firstCallable_ < kFunctions)
            return "Call #" + std::to_string(Called(value, firstCallable_)) + "\n";
        std::string text;
        const uint32_t row = numbers_.RowLength(value);
        for (uint32_t i = 0; i < row; ++i)
            text += Move("r2.xy", i) + numbers_.TextOfNew("r2.zw") + numbers_.OperationFor(value).text +
                    "MoveInt " + NameOf(numbers_.variables + i, false) + " = r2.xyxy\n" + Stir(i);
        for (uint32_t i = row; i-- > 0;)
            text += Move("r2.xy", numbers_.variables + i) + Stir(value);
        return text + Move("r2.xy", numbers_.VariableFor(value, 1)) +
               Move("r2.zw", numbers_.VariableFor(value, 2)) + numbers_.OperationFor(value).text +
               "MoveInt " + NameOf(numbers_.VariableFor(value, 0), false) + " = r2.xyxy\n" + Stir(value);
    }

private:
    static std::string Move(const std::string& result, uint32_t variable)
    {
        return "MoveInt " + result + " = " + NameOf(variable, true) + "\n";
    }
    static std::string Stir(uint32_t value)
    {
        return "MultiplyAddUInt r0.x = r0.x, 1664525, " + std::to_string(value) +
               "\nExclusiveOr r0.x = r0.x, r2.x\nExclusiveOr r0.x = r0.x, r2.y\n";
    }

    const Numbers& numbers_;
    const uint32_t firstCallable_;
};

std::string FaultOf(const std::vector<Statement>& statements, const KernelTarget& target)
{
    const Numbers numbers(target);
    const bool calls = target.seed % 5 != 0;
    const bool jumps = target.family >= RenderCoreFamily::FamC && target.seed / 16 % 2 != 0;
    Function functions[kFunctions];
    Writer writer(numbers, kFirstCounter, calls ? 0 : kFunctions);
    if (jumps)
        writer.UseJumps();
    const uint32_t registers = numbers.variables / 2;
    std::string begin = "MultiplyAddUInt r0.x = v0.x, 40503, 12345\n", end;
    for (uint32_t i = 0; i < numbers.variables; ++i)
        begin += numbers.TextOfNew(Writer::NameOf(i, false)) + "MultiplyAddUInt r0.x = r0.x, 1664525, " +
                 std::to_string(i) + "\n";
    const std::string text = writer.Write(statements);
    std::string called;
    for (uint32_t i = 0; i < kFunctions && calls; ++i) {
        const uint32_t depth = i == 0 && !IsLong(target.seed) && DepthOf(target.seed) < 2 ? 1 : 0;
        functions[i] = {StatementGenerator(target.seed * 4 + 2 * i).Block(depth),
                        StatementGenerator(target.seed * 4 + 2 * i + 1).Block(depth)};
        Writer body(numbers, kFirstCounter + 3 + 2 * i, i + 1);
        if (jumps)
            body.UseJumps(1000 * (i + 1));
        called += "Return\nLabel #" + std::to_string(i) + "\n" + body.Write(functions[i].first) +
                  "And r1.x = r0.x, " + std::to_string(kReturns) + "\nIf.Zero r1.x\nReturn\nEndIf\n" +
                  body.Write(functions[i].rest);
    }
    if (text.find("Call") == text.npos)
        called.clear();
    else
        called += "Return\n";
    for (uint32_t i = 0; i < registers; ++i)
        end += "StoreRaw u0.xyzw = r1.x, r" + std::to_string(kFirst + i) + ".xyzw\nAddInt r1.x = r1.x, 16\n";

    KernelClient client(target.family);
    client.level = target.level;
    client.kernel->SetRequiredSimdWidth(target.width);
    client.ShareRegisters(target.seed / 32 % 3 != 0);
    client.DeclareItems(kItems);
    client.kernel->DeclareTemporaryRegisters(kFirst + 2 * registers);
    client.Write(begin + text + "MultiplyAddUInt r1.x = v0.x, " + std::to_string(16 * registers) + ", 0\n" +
                 end + called);
    if (!Ok(client.Compile()))
        return "no kernel for\n" + text + called;
    client.mayCopyUndefined = true;
    client.RunItems(kItems, 16 * registers);
    for (uint32_t i = 0; i < kItems; ++i) {
        Lane lane{numbers, i * 40503 + 12345, calls ? functions : nullptr};
        for (uint32_t variable = 0; variable < numbers.variables; ++variable) {
            lane.variables[variable] = numbers.New(lane.state);
            lane.state = lane.state * kFactor + variable;
        }
        Follow(statements, lane);
        for (uint32_t variable = 0; variable < numbers.variables; ++variable) {
            const uint32_t place = 2 * (i * numbers.variables + variable);
            const uint64_t found = client.Buffer(0).Dword(place) | uint64_t{client.Buffer(0).Dword(place + 1)}
                                                                       << 32;
            if (found == lane.variables[variable])
                continue;
            std::ostringstream fault;
            fault << Writer::NameOf(variable, false) << " of lane " << i << " is " << std::hex << found
                  << " instead of " << lane.variables[variable] << " after\n"
                  << text << called;
            return fault.str();
        }
    }
    return "";
}

TEST(OpenCLRandomWideNumbers, StayWithTheirLanes) { ExpectRandomKernelsToWork(24, FaultOf); }

} // namespace
} // namespace OXA::TestTools
