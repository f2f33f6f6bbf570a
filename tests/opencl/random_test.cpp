// Random kernels with branches and loops, whose lanes each go their own way through buffers.
#include "frontend/kernel_client.h"
#include "shared/branching_program.h"
#include "shared/kept_values.h"
#include "shared/many_values.h"
#include "shared/random_programs.h"

namespace OXA {
namespace {

using TestTools::KeptValues;
using TestTools::KernelClient;
using TestTools::ManyValues;
using TestTools::Statement;
using TestTools::StatementGenerator;
using TestTools::Surface;

using Block = std::vector<Statement>;

constexpr uint32_t kFunctions = 2, kCalls = 7;  // numbers that stand for a call are multiples of it
constexpr uint32_t kKeeps = 5, kFirstKept = 16; // others of these stand for a step with kept values
constexpr uint32_t kFirstAcross = kFirstKept + KeptValues::kRegisters; // calls, then the whole program
constexpr uint32_t kItems = 64, kGroup = 27, kGroups = 2, kFactor = 1664525;

uint32_t Called(uint32_t value, uint32_t first) { return first + value / kCalls % (kFunctions - first); }

// What a lane does with its number: it mixes values in, some of which it finds in a buffer that the number
// picks, and counts in a buffer where it has a place of its own.
struct Lane
{
    uint32_t state;
    uint32_t count;
    const std::vector<uint32_t>* buffers; // two of them
    const Block* functions = nullptr;
    KeptValues kept = {};
    uint32_t firstCallable = 0; // functions call those behind them

    void Mix(uint32_t value)
    {
        if (functions && value % kCalls == 0 && firstCallable < kFunctions) {
            const uint32_t called = Called(value, firstCallable),
                           first = std::exchange(firstCallable, called + 1);
            TestTools::Follow(functions[called], *this);
            firstCallable = first;
            return;
        }
        if (value / kCalls % kKeeps == 3)
            return kept.Follow(value / kCalls / kKeeps, state);
        state = state * kFactor + value;
        if (value % 3 == 0)
            state ^= buffers[state >> 2 & 1][state >> 5 & (kItems - 1)];
        if (value % 5 == 0) {
            const uint32_t old = count;
            count += state;
            state += old;
        }
    }
    bool Has(uint32_t bits, uint32_t) const { return (state & bits) != 0; }
};

// The number is in r0.x and the address of the lane's place in r5.
class Writer : public TestTools::BranchingText
{
public:
    // Functions call those from the given one on.
    Writer(uint32_t firstCounter, uint32_t firstCallable)
        : BranchingText("r1.x", firstCounter), firstCallable_(firstCallable)
    {
    }

    std::string Mix(uint32_t value) const override
    {
        if (value % kCalls == 0 && firstCallable_ < kFunctions)
            return "Call #" + std::to_string(Called(value, firstCallable_)) + "\n";
        if (value / kCalls % kKeeps == 3)
            return KeptValues::Text(kFirstKept, value / kCalls / kKeeps, "r0.x");
        std::string text = "MultiplyAddUInt r0.x = r0.x, 1664525, " + std::to_string(value) + "\n";
        if (value % 3 == 0)
            text += R"(
                And r1.x = r0.x, 4
                ConditionalMove.NonZero r2.xy = r1.xxxx, r4.xy, r3.xy
                ShiftRightLogical r1.x = r0.x, 5
                And r1.x = r1.x, 63
                ShiftLeft r1.x = r1.x, 2
                AddInt r2.x = r2.x, r1.x
                LoadElement r1.x = r2.xy, u0, 4
                ExclusiveOr r0.x = r0.x, r1.x
                )";
        if (value % 5 == 0)
            text += "MemoryAtomicAdd r1.x = u2, r5.xy, r0.x\nAddInt r0.x = r0.x, r1.x\n";
        return text;
    }

private:
    const uint32_t firstCallable_;
};

struct Kernel
{
    Block statements;
    Block functions[kFunctions] = {}; // if something calls them
    bool mainJumps = false, functionsJump = false;
    bool sharesFunctions = false;             // they run in the registers of their callers, if calls are kept
    uint32_t calls = 0;                       // of the first function, behind the rest
    ManyValues across = {0, kFirstAcross, 0}; // each of them
    ManyValues many = {0, kFirstAcross, 0};   // the whole program
    OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default;
    bool hasFewRegisters = false;

    bool Calls() const { return !functions[0].empty(); }
    std::string Text() const
    {
        Writer main(8, Calls() ? 0 : kFunctions);
        if (mainJumps)
            main.UseJumps();
        std::string text = KeptValues::Begin(kFirstKept) + many.Begin("r0.x") + main.Write(statements);
        for (uint32_t i = 0; i < calls; ++i)
            text += across.Begin("r0.x") + "Call #0\n" + across.End("r0.x");
        text += many.End("r0.x") + "StoreRaw u3.x = r6.x, r0.x\n";
        for (uint32_t i = 0; i < kFunctions && Calls(); ++i) {
            Writer called(12 + 2 * i, i + 1);
            if (functionsJump)
                called.UseJumps(1000 * (i + 1));
            text += "Return\nLabel #" + std::to_string(i) + "\n" + called.Write(functions[i]);
        }
        return Calls() ? text + "Return" : text;
    }
};

void ExpectMeaning(const Kernel& kernel, RenderCoreFamily family, uint32_t width,
                   ProfilingMode measured = ProfilingMode::None, uint32_t filters = 0)
{
    std::vector<uint32_t> buffers[2] = {std::vector<uint32_t>(kItems), std::vector<uint32_t>(kItems)};
    for (uint32_t i = 0; i < kItems; ++i) {
        buffers[0][i] = i * 0x9E3779B9;
        buffers[1][i] = ~i * 0x85EBCA6B;
    }
    KernelClient client(family);
    client.level = kernel.level;
    if (kernel.hasFewRegisters)
        client.LimitRegisters(30, width);
    client.ShareRegisters(kernel.sharesFunctions);
    client.kernel->SetRequiredSimdWidth(width);
    client.Measure(measured, filters != 0, filters == 2);
    client.kernel->DeclareThreadGroupSize(kGroup, 1, 1);
    client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
    client.kernel->DeclareTemporaryRegisters(kFirstAcross + kernel.across.RegisterCount() +
                                             kernel.many.RegisterCount());
    for (uint32_t uav = 0; uav < 4; ++uav)
        client.kernel->DeclareUAVRaw(uav, false);
    client.Write(R"(
        AddressOf r3.xy = u0
        AddressOf r4.xy = u1
        AddressOf r5.xy = u2
        ShiftLeft r6.x = v0.x, 2
        AddInt r5.x = r5.x, r6.x
        MultiplyAddUInt r0.x = v0.x, 40503, 12345
        )" + kernel.Text());
    ASSERT_EQ(client.Compile(), ErrorCode::Success);
    client.groupSize = {kGroup, 1, 1};
    client.Buffer(3) = Surface::Zeros(4 * kItems);
    const std::vector<uint32_t> zeros(kItems);
    const bool hasAddressSpace = family >= RenderCoreFamily::FamC;
    client.driverValues.resize(hasAddressSpace);
    const std::vector<uint32_t>* const contents[] = {&buffers[0], &buffers[1], &zeros};
    for (uint32_t i = 0; i < 3; ++i) {
        client.Buffer(i) = Surface::Buffer(*contents[i]);
        if (hasAddressSpace) {
            client.driverValues[0][i] = 0x10000000 * (i + 1);
            client.units.memory[client.driverValues[0][i]] = client.Buffer(i).bytes;
        }
    }
    client.mayCopyUndefined = true;
    client.Run({kGroups, 1, 1});
    EXPECT_EQ(client.units.surfaces[TestTools::kRecordCount].Dword(0) != 0,
              measured != ProfilingMode::None && filters != 2);
    const uint64_t counts = 0x30000000;
    if (hasAddressSpace)
        client.Buffer(2).bytes = client.units.memory[counts];
    for (uint32_t i = 0; i < kGroups * kGroup; ++i) {
        const uint32_t first = i * 40503 + 12345;
        Lane lane{first, 0, buffers, kernel.Calls() ? kernel.functions : nullptr};
        TestTools::Follow(kernel.statements, lane);
        for (uint32_t call = 0; call < kernel.calls; ++call) {
            const uint32_t before = lane.state;
            lane.Mix(0); // which calls the first function
            lane.state = kernel.across.Follow(before, lane.state);
        }
        lane.state = kernel.many.Follow(first, lane.state);
        EXPECT_EQ(client.Buffer(3).Dword(i), lane.state) << i;
        EXPECT_EQ(client.Buffer(2).Dword(i), lane.count) << i;
    }
}

RenderCoreFamily FamilyOf(uint32_t seed)
{
    return static_cast<RenderCoreFamily>(static_cast<uint32_t>(RenderCoreFamily::FamA) + seed % 4);
}

TEST(OpenCLRandomKernels, DoWhatTheyMean)
{
    for (const uint32_t seed : TestTools::Seeds(30, true)) {
        using TestTools::KeptCalls;
        const KeptCalls kept =
            ManyValues::CallsOf(seed) != 0 ? KeptCalls(KeptCalls::kAll) : KeptCalls::Of(seed);
        const TestTools::PackedFunctions packed(seed);
        const TestTools::CrowdedMerges crowded(seed);
        constexpr uint32_t kFirstMany = kFirstAcross + 2 + ManyValues::kAcrossCalls;
        Kernel kernel{.statements = StatementGenerator(seed).Block(2),
                      .across = {6 * seed, kFirstAcross, ManyValues::kAcrossCalls},
                      .many = {seed, kFirstMany, ManyValues::CountOf(seed)}};
        const uint32_t choice = seed * 0x27D4EB2F >> 8;
        kernel.level = static_cast<OPTIMIZER_LEVEL>(choice % 3);
        kernel.hasFewRegisters = choice / 4 % 3 == 0;
        kernel.sharesFunctions = seed / 4 % 3 != 0 && ManyValues::CallsOf(seed) == 0;
        const bool mayJump = FamilyOf(seed) >= RenderCoreFamily::FamC;
        kernel.mainJumps = mayJump && seed / 4 % 2 != 0;
        if (seed % 5 != 0) {
            for (uint32_t i = 0; i < kFunctions; ++i)
                kernel.functions[i] = StatementGenerator(seed * kFunctions + i).Block(1);
            kernel.functionsJump = mayJump && (seed / 8 % 2 != 0 || !kernel.mainJumps);
            kernel.calls = ManyValues::CallsOf(seed);
        }
        for (const uint32_t width : {8, 16, 32}) {
            if (TestTools::IsLeftOut(width / 16, 3, seed))
                continue;
            SCOPED_TRACE(testing::Message() << "kernel " << seed << ", width " << width);
            using enum ProfilingMode;
            constexpr ProfilingMode kModes[] = {None,           Counters,          Accumulated,   Threads,
                                                CountersMarked, AccumulatedMarked, ComputeThreads};
            ExpectMeaning(kernel, FamilyOf(seed), width, kModes[seed % std::size(kModes)], seed / 7 % 3);
        }
    }
}

// On early generations lanes that read different buffers take turns. The other arm has no part in that loop,
// and keeps what it computes.
TEST(OpenCLRandomKernels, TakeTurnsInOneArm)
{
    constexpr uint32_t kReads = 3 * 0x1234568, kCounts = 5 * 0x1234567;
    const std::vector<Statement> statements = {
        {.kind = Statement::kLoop,
         .value = 4,
         .body = {{.kind = Statement::kIf,
                   .value = 0x20000008,
                   .body = {{.kind = Statement::kMix, .value = kReads}},
                   .otherwise = {{.kind = Statement::kMix, .value = kCounts}}}}}};
    for (uint32_t family = 0; family < 4; ++family)
        for (const uint32_t width : {8, 16, 32})
            ExpectMeaning({statements}, FamilyOf(family), width);
}

// So they do in functions that share their callers' registers, where lanes that don't call wait with values.
TEST(OpenCLRandomKernels, TakeTurnsInSharedFunctions)
{
    const TestTools::KeptCalls kept(TestTools::KeptCalls::kAll);
    const Kernel kernel = {
        .statements = {{.kind = Statement::kMix, .value = 3315160038},
                       {.kind = Statement::kIf,
                        .value = 0x400040,
                        .inverse = true,
                        .body = {{.kind = Statement::kMix, .value = 2 * kCalls}}}},
        .functions = {{{.kind = Statement::kMix, .value = 1536}, {.kind = Statement::kMix, .value = 4718592}},
                      {}},
        .sharesFunctions = true};
    for (uint32_t family = 0; family < 4; ++family)
        for (const uint32_t width : {8, 16, 32})
            ExpectMeaning(kernel, FamilyOf(family), width);
}

// Threads of 32 lanes send two messages, of which one may have no lane left. Each takes the buffer from a
// lane of its own half.
TEST(OpenCLRandomKernels, HalvesFindTheirBuffers)
{
    const Kernel kernel = {.statements = {{.kind = Statement::kMix, .value = 4198400},
                                          {.kind = Statement::kMix, .value = kCalls}},
                           .functions = {{{.kind = Statement::kMix, .value = 1}},
                                         {{.kind = Statement::kLoop,
                                           .value = 4,
                                           .body = {{.kind = Statement::kMix, .value = 1911703075},
                                                    {.kind = Statement::kBreak, .value = 16400}}}}}};
    for (uint32_t family = 0; family < 4; ++family)
        for (const uint32_t width : {8, 16, 32})
            ExpectMeaning(kernel, FamilyOf(family), width);
}

} // namespace
} // namespace OXA
