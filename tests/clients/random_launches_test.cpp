// Random kernels of OpenCL and OpenGL whose items branch, count and read by the numbers that tell their
// place, in groups of any shape. What all items of a thread have in common depends on how a group falls into
// threads.
#include "frontend/compute_client.h"
#include "frontend/pointer_client.h"
#include "frontend/random_kernels.h"
#include "shared/kept_values.h"

#include <algorithm>
#include <array>
#include <random>
#include <span>
#include <sstream>

namespace OXA {
namespace {

using TestTools::ComputeClient;
using TestTools::KeptValues;
using TestTools::KernelTarget;
using TestTools::PointerClient;
using TestTools::Statement;
using TestTools::Surface;
using Size = std::array<uint32_t, 3>;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// The text that LaunchText writes spells these out as literals: 1664525 for kFactor, and the masks
// 3, 63, 31 and 15 for kElements, kBins, kSide and kConstants. Change both sides together, and
// keep the masked sizes powers of two, or "And" no longer equals the remainder that Item takes.
constexpr uint32_t kFactor = 1664525, kElements = 4, kBins = 64, kRows = 4096, kSide = 32, kConstants = 16;
// Three usages of three components make numbers 0 to 8, and the flattened index is number 9.
// Registers from r15 on belong to the kept values.
constexpr uint32_t kNumbers = 10, kIndex = 9, kFirstKept = 15;
// The order matters: number n is component n % 3 of entry n / 3 here, and the entry's place is
// also its input register. Number 5 is thus v1.z, the third component of ThreadIDInGroup. FaultOf
// fills Item::numbers by the same scheme.
constexpr Usage kUsages[] = {Usage::ThreadID, Usage::ThreadIDInGroup, Usage::ThreadGroupID,
                             Usage::FlattenedThreadIDInGroup};

// Behind the last one there is nothing.
uint32_t RowOf(uint32_t dword) { return dword < kRows ? (dword + 7) * 0x9E3779B9 : 0; }

// What a number stands for, by its remainder.
enum Step : uint32_t
{
    Add,
    Read,      // some neighbours, at a distance that grows with a number
    ReadByTwo, // numbers, as in a picture
    ReadTexel, // likewise, in a real one
    ReadConstant,
    Remember, // in an array of the item's own
    Keep,     // for another round
    Count,    // in a bin for all with the same number
    // A new step needs a case in both Item::Run and LaunchText::Write. Left out of both, it falls
    // to their defaults and just mixes in the number, so no test would notice. It also changes
    // what each random value means.
    StepCount,
};

// Item and LaunchText both decode a statement's value through this type, which keeps the expected
// result and the program text in agreement about the same random number.
struct Choice // what a random value says
{
    // The value is read as digits of mixed base, lowest first, so the order of the calls to Take
    // is part of the meaning. For 1001, the step is 1001 % 8 = 1 (Read) and 125 is left; then
    // number = 5, other = 2, distance = 1 + 1 = 2, and with nothing left begin = 0 and components
    // = 1.
    explicit Choice(uint32_t value)
        : rest_(value / StepCount), step(static_cast<Step>(value % StepCount)), bits(value / StepCount)
    {
        for (uint32_t* const part : {&number, &other})
            *part = Take(kNumbers);
        distance = 1 + Take(4);
        begin = Take(8);
        components = 1 + Take(4);
    }

private:
    // Returns the lowest digit in base limit and drops it from the rest. Once the rest is used up,
    // further digits are 0.
    uint32_t Take(uint32_t limit)
    {
        const uint32_t part = rest_ % limit;
        rest_ /= limit;
        return part;
    }
    // Must stay declared before step and bits only in so far as the initializer list follows the
    // same order; Take uses it up in the constructor's body.
    uint32_t rest_;

public:
    Step step;
    // All that is left after the step, overlapping the digits below. Only Keep uses it.
    uint32_t bits;
    uint32_t number = 0, other = 0, distance = 0, begin = 0, components = 0;
};
// Dword offsets of three loads. With up to four components each they cover 0 to 3, 8 to 11 and 4
// to 7, so they touch without overlapping, but not in rising order.
constexpr uint32_t kReads[] = {0, 8, 4};

// Branches test the state, some bits of a number, or its size.
enum Test : uint32_t
{
    State,
    Bit,
    Less,
    TestCount
};
// The kind of test takes the remainder of form, so the quotient is free to help pick the number.
// Form 7 with component 2 tests a bit (7 % 3 = 1) of number (2 + 8) % 10 = 0.
uint32_t TestedNumber(const Statement& s) { return (s.form / TestCount + 4 * s.component) % kNumbers; }
// One of 1, 2, 4, 8 or 16. Less uses the same value as its limit, so a value of 7 asks either for
// bit 4 or for a number below 4.
uint32_t TestedBit(const Statement& s) { return 1u << s.value % 5; }

// Runs the statements on the CPU for one item, as the reference for what the kernel has to
// compute. Each step must match what LaunchText writes for it, including the order in which values
// are mixed.
struct Item
{
    std::array<uint32_t, kNumbers> numbers;
    // Shared by all items of the launch, while the other members belong to one item.
    std::array<uint32_t, kBins>& bins;
    uint32_t state = 1;
    std::array<uint32_t, kElements> elements = {};
    KeptValues kept = {};

    // Multiplying before adding makes the state depend on the order of the values as well as on
    // the values, with arithmetic that wraps at 32 bits as MultiplyAddUInt does.
    void Mix(uint32_t value) { state = state * kFactor + value; }
    bool Holds(const Statement& s) const
    {
        // Zero means no condition at all, so it holds even if inverse is set. LaunchText::Write
        // tests for the same case before it chooses ".Zero".
        if (s.value == 0)
            return true;
        const uint32_t number = numbers[TestedNumber(s)];
        const bool holds = s.form % TestCount == State ? (state & s.value) != 0
                           : s.form % TestCount == Bit ? (number & TestedBit(s)) != 0
                                                       : number < TestedBit(s);
        return holds != s.inverse;
    }
    // Returns how the list was left: kMix if it ran to its end, otherwise the break or continue
    // that ended it. An If passes that on to its caller, and the nearest loop consumes it. A
    // continue needs no handling in the loop, because leaving the body early already starts the
    // next round.
    Statement::Kind Run(const std::vector<Statement>& statements)
    {
        for (const Statement& s : statements) {
            Statement::Kind left = Statement::kMix;
            if (s.kind == Statement::kMix) {
                Run(Choice(s.value));
            } else if (s.kind == Statement::kLoop) {
                // Taken once before the loop, as the counter register is. The number gives 0 to 3
                // rounds, so items of one thread may leave at different times.
                const uint32_t rounds = s.inverse ? numbers[TestedNumber(s)] % 4 : s.value;
                for (uint32_t i = 0; i < rounds; ++i)
                    if (Run(s.body) == Statement::kBreak)
                        break;
            } else if (s.kind == Statement::kIf) {
                left = Run(Holds(s) ? s.body : s.otherwise);
            } else if (Holds(s)) {
                left = s.kind;
            }
            if (left != Statement::kMix)
                return left;
        }
        return Statement::kMix;
    }
    void Run(const Choice& choice)
    {
        const uint32_t number = numbers[choice.number], other = numbers[choice.other];
        switch (choice.step) {
        case Read:
        case ReadByTwo:
            // Places are in dwords here and in bytes in the text: 8 * other corresponds to a shift
            // by 5, as 8 * 4 = 32.
            for (const uint32_t place : kReads)
                for (uint32_t c = 0; c < choice.components; ++c)
                    Mix(RowOf(number * choice.distance + (choice.step == Read ? 0 : 8 * other) +
                              choice.begin + place + c));
            break;
        case ReadTexel:
            // A texel is four dwords, and x runs fastest. The last one, (31, 31), is vector 1023,
            // whose last component is row 4 * 1023 + 3 = 4095, just inside kRows.
            return ForEachComponent(choice, number % kSide + other % kSide * kSide);
        case ReadConstant:
            return ForEachComponent(choice, number % kConstants + 1);
        case Remember:
            // Stores before it loads, so if both numbers fall on the same element the item gets
            // its current state back. An element not yet written gives 0.
            elements[number % kElements] = state;
            Mix(elements[other % kElements]);
            break;
        case Keep:
            kept.Follow(choice.bits, state);
            break;
        case Count:
            // The sum doesn't depend on the order in which items arrive, and the old value isn't
            // mixed into the state. Otherwise the expected result would depend on scheduling.
            bins[number % kBins] += state;
            Mix(1);
            break;
        default:
            Mix(number);
        }
    }

private:
    void ForEachComponent(const Choice& choice, uint32_t vector)
    {
        for (uint32_t c = 0; c < choice.components; ++c)
            Mix(RowOf(4 * vector + c));
    }
};

// Writes the same statements as program text. r0.x holds the state, r2 to r6 are scratch or
// addresses, loop counters start at r10, and x20 is the item's array.
class LaunchText
{
public:
    explicit LaunchText(bool hasPointers) : hasPointers_(hasPointers) {}

    // By usage: those that the program reads.
    std::array<uint32_t, std::size(kUsages)> channels = {};

    // Depth counts the loops around the statements, not the branches, and gives each nested loop
    // its own counter from r10 on. A sixth level would reach r15, where the kept values begin.
    std::string Write(const std::vector<Statement>& statements, uint32_t depth = 0)
    {
        std::string text;
        for (const Statement& s : statements) {
            if (s.kind == Statement::kMix) {
                text += Write(Choice(s.value));
            } else if (s.kind == Statement::kLoop) {
                const std::string counter = "r" + std::to_string(10 + depth) + ".x";
                text += s.inverse ? "And " + counter + " = " + Name(TestedNumber(s)) + ", 3\n"
                                  : "Move " + counter + " = " + std::to_string(s.value) + "\n";
                // The counter goes down before the body, since a continue in the body would skip
                // anything placed after it.
                text += "Loop\nBreakConditional.Zero " + counter + "\nAddInt " + counter + " = " + counter +
                        ", -1\n" + Write(s.body, depth + 1) + "EndLoop\n";
            } else {
                text += WriteTested(s);
                const std::string test =
                    std::string(s.value != 0 && s.inverse ? ".Zero" : ".NonZero") + " r2.x\n";
                if (s.kind == Statement::kIf)
                    text +=
                        "If" + test + Write(s.body, depth) + "Else\n" + Write(s.otherwise, depth) + "EndIf\n";
                else
                    text += (s.kind == Statement::kBreak ? "BreakConditional" : "ContinueConditional") + test;
            }
        }
        return text;
    }

private:
    // Besides naming the register it records the component as read. FaultOf declares inputs from
    // that record, so every number has to be named through here, and all text must be written
    // before the inputs are declared.
    std::string Name(uint32_t number)
    {
        channels[number / 3] |= 1 << number % 3;
        return "v" + std::to_string(number / 3) + "." + "xyz"[number % 3];
    }
    // Leaves the plain condition in r2.x, without inverse, which the caller expresses by testing
    // for zero instead. Steps use r2.x as scratch too, so the branch has to follow at once.
    std::string WriteTested(const Statement& s) // into r2.x
    {
        if (s.value == 0)
            return "Move r2.x = 1\n";
        const std::string bit = std::to_string(TestedBit(s));
        return s.form % TestCount == State ? "And r2.x = r0.x, " + std::to_string(s.value) + "\n"
               : s.form % TestCount == Bit
                   ? "And r2.x = " + Name(TestedNumber(s)) + ", " + bit + "\n"
                   : "CompareUInt.Less r2.x = " + Name(TestedNumber(s)) + ", " + bit + "\n";
    }
    std::string Write(const Choice& choice)
    {
        const std::string number = Name(choice.number);
        const auto mix = [](const std::string& value) {
            return "MultiplyAddUInt r0.x = r0.x, 1664525, " + value + "\n";
        };
        const std::string channels = std::string("xyzw").substr(0, choice.components);
        std::string text;
        switch (choice.step) {
        case ReadTexel:
        case ReadConstant:
            text = choice.step == ReadConstant
                       ? "And r3.x = " + number + ", 15\nMove r4." + channels + " = cb0[r3.x+1]\n"
                       : "And r3.x = " + number + ", 31\nAnd r3.y = " + Name(choice.other) +
                             ", 31\nLoadUavTyped r4." + channels + " = r3.xy, u3\n";
            for (const char channel : channels)
                text += mix(std::string("r4.") + channel);
            return text;
        case Read:
        case ReadByTwo: {
            // The factor turns dwords into bytes: a distance of 2 advances 8 bytes per number.
            text = "MultiplyAddUInt r3.x = " + number + ", " + std::to_string(4 * choice.distance) + ", 0\n";
            if (choice.step == ReadByTwo)
                text += "ShiftLeft r3.y = " + Name(choice.other) + ", 5\nAddInt r3.x = r3.x, r3.y\n";
            for (const uint32_t place : kReads) {
                text += "AddInt r3.z = r3.x, " + std::to_string(4 * (choice.begin + place)) + "\n" +
                        (hasPointers_ ? "AddInt r6.x = r5.x, r3.z\nMove r6.y = r5.y\nLoadElement r4." +
                                            channels + " = r6.xy, u1, 4\n"
                                      : "LoadRaw r4." + channels + " = r3.z, u1\n");
                for (const char channel : channels)
                    text += mix(std::string("r4.") + channel);
            }
            return text;
        }
        case Remember:
            return "And r2.x = " + number + ", 3\nMove x20[r2.x].x = r0.x\nAnd r2.x = " + Name(choice.other) +
                   ", 3\nMove r2.x = x20[r2.x].x\n" + mix("r2.x");
        case Keep:
            return KeptValues::Text(kFirstKept, choice.bits, "r0.x");
        case Count:
            return "And r2.x = " + number + ", 63\nShiftLeft r2.x = r2.x, 2\nAtomicAdd u2 = r2.x, r0.x\n" +
                   mix("1");
        default:
            return mix(number);
        }
    }

    const bool hasPointers_; // to what it reads, in r5.xy
};

struct Launch
{
    // All choices come from one generator, so the seed alone repeats a launch. Adding, removing or
    // moving a draw changes the launches of existing seeds.
    explicit Launch(uint32_t seed)
    {
        std::mt19937 random(seed);
        const auto below = [&random](uint32_t limit) { return static_cast<uint32_t>(random() >> 4) % limit; };
        constexpr uint32_t kLengths[] = {1, 2, 3, 4, 7, 8, 16, 24, 32, 33, 48, 64}, kMostItems = 96;
        // Often as long as some threads are wide, in any direction.
        const uint32_t longest = below(3);
        size[longest] = below(2) == 0 ? 8u << below(4) : kLengths[below(std::size(kLengths))];
        // The other sides are drawn from 1, 2, 3, 4 and 7, and stay 1 if the group would exceed 96
        // items. Beside a length of 48, a 2 still fits, but a 3 would make 144.
        for (uint32_t i = 0; i < 3; ++i)
            if (const uint32_t length = kLengths[below(5)]; i != longest && Items() * length <= kMostItems)
                size[i] = length;
        for (uint32_t i = 0; i < 3; ++i) {
            groups[i] = 1 + below(i == 0 ? 3 : 2);
            offset[i] = below(30);
        }
        // Large first groups make for large numbers, which send most reads far behind the last
        // row, where 0 is expected. Such reads need a surface with bounds, so the pointers below
        // are kept to launches that start at 0. There the largest number is 2 * 64 + 63 + 29 =
        // 220, and the farthest read is dword 220 * 4 + 8 * 220 + 7 + 8 + 3 = 2658, below kRows.
        if (below(4) == 0)
            first = {below(100000), below(100000), below(100000)};
        isDeclared = below(4) != 0;
        asksForStrides = below(2) != 0;
        // Which know no end.
        hasPointers = first == Size{} && below(2) != 0;
    }
    uint32_t Items() const { return size[0] * size[1] * size[2]; }
    Size size = {1, 1, 1}, groups = {}, first = {}, offset = {};
    bool isDeclared, asksForStrides, hasPointers;
};

// Returns an empty string if the kernel did what Item predicts, otherwise a description with the
// group's shape and the program text. Callers declare the typed surface 3 themselves, since its
// declaration differs between the two kinds of program.
template <class Client, class Program>
std::string FaultOf(const std::vector<Statement>& statements, const Launch& launch, Client& client,
                    Program& program, const std::function<bool()>& compile)
{
    program.DeclareTemporaryRegisters(kFirstKept + KeptValues::kRegisters);
    program.DeclareIndexedTemporaryArray(20, kElements);
    for (const uint32_t buffer : {0, 1, 2})
        program.DeclareUAVRaw(buffer, false);
    program.DeclareConstantBuffer(0);
    constexpr bool isOpenCL = std::is_same_v<Client, PointerClient>;
    LaunchText writer(isOpenCL && launch.hasPointers);
    // Registers and array start with the values that a new Item has: a state of 1 and elements of
    // 0.
    std::string text = "Move r0.x = 1\n" + KeptValues::Begin(kFirstKept);
    if (isOpenCL && launch.hasPointers)
        text += "AddressOf r5.xy = u1\n";
    for (uint32_t i = 0; i < kElements; ++i)
        text += "Move x20[" + std::to_string(i) + "].x = 0\n";
    text += writer.Write(statements);
    // Each takes the next place.
    text += "AtomicReturnAdd r2.x, u0 = 0, 4\nAddInt r2.x = r2.x, 4\nStoreRaw u0.x = r2.x, r0.x\n";
    for (uint32_t i = 0; i < std::size(kUsages); ++i)
        if (writer.channels[i] != 0)
            program.DeclareInput(i, kUsages[i], static_cast<Mask>(writer.channels[i]));
    // Tells the client which place values the kernel takes, one bit per dimension, from the
    // channels that the text named.
    if constexpr (isOpenCL) {
        client.hasIndex = writer.channels[3] != 0;
        client.dimensions = writer.channels[0] | writer.channels[1];
    }
    client.Write(text);
    std::ostringstream shape;
    shape << "groups of " << launch.size[0] << " " << launch.size[1] << " " << launch.size[2]
          << (launch.isDeclared ? ", declared" : "") << "\n"
          << text;
    if (!compile())
        return "no kernel for " + shape.str();
    const uint32_t items = launch.Items() * launch.groups[0] * launch.groups[1] * launch.groups[2];
    std::vector<uint32_t> rows(kRows);
    for (uint32_t i = 0; i < kRows; ++i)
        rows[i] = RowOf(i);
    // Dword 0 is the counter that hands out places, and each item adds one dword behind it. The
    // first item gets offset 0 back, adds 4 and so writes dword 1.
    client.Buffer(0) = Surface::Zeros(4 * (items + 1));
    client.Buffer(1) = Surface::Buffer(rows);
    client.Buffer(3) = Surface::Typed({kSide, kSide});
    // Buffer, picture and constants all begin with the same rows, so RowOf can predict every kind
    // of read.
    std::ranges::copy(std::span(client.Buffer(1).bytes).first(client.Buffer(3).bytes.size()),
                      client.Buffer(3).bytes.begin());
    client.units.surfaces[TestTools::PlainLayout()[SHADER_TYPE::Compute].firstConstantBuffer] =
        client.Buffer(1);
    client.Buffer(2) = Surface::Zeros(4 * kBins);
    if constexpr (isOpenCL)
        for (uint32_t buffer = 0; buffer < 3 && client.HasAddressSpace(); ++buffer)
            client.Bind(buffer, client.Buffer(buffer).Dwords());
    client.mayCopyUndefined = client.units.forgivesBounds = true;
    try {
        client.Run(launch.groups, launch.first);
    } catch (const std::exception& error) {
        return error.what() + (" in " + shape.str());
    }
    std::vector<uint32_t> expected, found;
    std::array<uint32_t, kBins> bins = {};
    for (uint32_t i = 0; i < items; ++i) {
        // Items count x first, then y, then z, and groups likewise. In a group of 4 x 3 x 2, index
        // 17 is x = 17 % 4 = 1, y = 4 % 3 = 1 and z = 4 / 3 = 1.
        const uint32_t index = i % launch.Items(), group = i / launch.Items();
        const Size own = {index % launch.size[0], index / launch.size[0] % launch.size[1],
                          index / launch.size[0] / launch.size[1]},
                   of = {group % launch.groups[0], group / launch.groups[0] % launch.groups[1],
                         group / launch.groups[0] / launch.groups[1]};
        Item item{{}, bins};
        for (uint32_t c = 0; c < 3; ++c) {
            item.numbers[6 + c] = launch.first[c] + of[c];
            item.numbers[3 + c] = own[c];
            // Needs the group's number from two lines above. It is the place in the whole launch,
            // with the offset added, while the group's own number leaves the offset out.
            item.numbers[c] = item.numbers[6 + c] * launch.size[c] + own[c] + launch.offset[c];
        }
        item.numbers[kIndex] = index;
        item.Run(statements);
        expected.push_back(item.state);
        found.push_back(client.Buffer(0).Dword(1 + i));
    }
    // Items take their places in whatever order they finish, so only the sorted states can be
    // compared. A mismatch doesn't tell which item went wrong.
    std::ranges::sort(expected);
    std::ranges::sort(found);
    if (found != expected)
        return "other results in " + shape.str();
    // Counts never enter an item's state, so a wrong atomic shows only here.
    for (uint32_t i = 0; i < kBins; ++i)
        if (client.Buffer(2).Dword(i) != bins[i])
            return "other counts in " + shape.str();
    return "";
}

std::string FaultInOpenCL(const std::vector<Statement>& statements, const KernelTarget& target)
{
    const Launch launch(target.seed);
    const bool hasAddressSpace = target.family >= RenderCoreFamily::FamC;
    PointerClient client(target.family, hasAddressSpace ? target.seed / 4 % 3 * 4 : 0);
    client.level = target.level;
    client.groupSize = launch.size;
    client.offset = launch.offset;
    client.kernel->SetRequiredSimdWidth(target.width);
    // Either the compiler knows the shape of the group, or the kernel has to work with a size that
    // it gets only at launch.
    if (launch.isDeclared)
        client.kernel->DeclareThreadGroupSize(launch.size[0], launch.size[1], launch.size[2]);
    else
        client.kernel->DeclareVariableThreadGroupSize();
    constexpr auto kOption = static_cast<uint32_t>(CompileOption::CombineStridedLoads);
    EXPECT_TRUE(Ok(static_cast<COpenCLKernel*>(client.kernel)
                       ->shader->SetCompileOption(kOption, launch.asksForStrides)));
    client.kernel->DeclareUAVTyped(3, SHADER_RESOURCE_TYPE::Texture2D,
                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
    return FaultOf(statements, launch, client, *client.kernel,
                   [&] { return client.Compile() == ErrorCode::Success; });
}

std::string FaultInOpenGL(const std::vector<Statement>& statements, const KernelTarget& target)
{
    Launch launch(target.seed);
    // No offset is passed to this client, so the expected numbers must not include one.
    launch.offset = {};
    ComputeClient client(target.family, launch.size);
    TestTools::LimitThreads(*static_cast<CShaderCompiler*>(client.compiler), launch.Items(), target.width,
                            target.seed % 3 == 0);
    client.program->DeclareUAVTyped(3, SHADER_RESOURCE_TYPE::Texture2D, SURFACE_FORMAT::Undeclared, {},
                                    SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
    return FaultOf(statements, launch, client, *client.program,
                   [&] { return client.Compile(nullptr, target.level); });
}

TEST(RandomLaunches, GoByTheirPlaceInOpenCL) { TestTools::ExpectRandomKernelsToWork(20, FaultInOpenCL); }
TEST(RandomLaunches, GoByTheirPlaceInOpenGL) { TestTools::ExpectRandomKernelsToWork(20, FaultInOpenGL); }

} // namespace
} // namespace OXA
