// Random kernels whose lanes look at each other and read rows of memory together, while some of them have
// gone another way.
#include "frontend/kernel_client.h"
#include "frontend/random_kernels.h"
#include "shared/kept_values.h"

#include <array>
#include <bit>
#include <sstream>

namespace OXA {
namespace {

using TestTools::KeptValues;
using TestTools::KernelClient;
using TestTools::Statement;
using TestTools::Surface;

constexpr uint32_t kItems = 50, kFactor = 1664525, kRows = 8, kPitch = 512;

uint32_t Texel(uint32_t x, uint32_t y) { return (y * kPitch / 4 + x) * 0x9E3779B9; }
std::vector<uint32_t> AllTexels()
{
    std::vector<uint32_t> texels(kRows * kPitch / 4);
    for (uint32_t i = 0; i < texels.size(); ++i)
        texels[i] = Texel(i, 0);
    return texels;
}

// What a number stands for, by its remainder.
enum Step : uint32_t
{
    Mix,
    Ballot,
    ActiveMask,
    Give,          // something of its own to functions
    TakeBack,      // that
    ReadFirst,     // of those who are there
    ReadOther,     // if it is there
    ReadNeighbour, // likewise
    ReadGiven,     // by another one, likewise
    ReadShown,     // by one that may have gone another way
    ReadRow,       // of a texture
    ReadShownRow,  // the one that all were shown together
    ReadRun,       // of a buffer
    Look,          // at another one and at what all vote, for later
    Use,           // that
    Keep,          // for another round or call
    Call,          // of a function that does some of these
    StepCount,
};

// The hardware has no way to the others of wider threads.
Step StepOf(uint32_t value, uint32_t width)
{
    const auto step = static_cast<Step>(value % StepCount);
    return width <= 16 || step < ReadFirst || step == ReadRow || step == ReadShownRow ? step : Mix;
}

// How much of a state the others see.
struct Part
{
    const char* size;
    uint32_t bits;
};
constexpr Part kParts[] = {{"", ~0u}, {"16", 0xFFFF}, {"8", 0xFF}};
const Part& PartOf(uint32_t value) { return kParts[value / StepCount / 32 % std::size(kParts)]; }
std::string CutTo(const Part& part)
{
    return part.bits == ~0u ? "" : "And r2.x = r2.x, " + std::to_string(part.bits) + "\n";
}
// Of runs and rows, which are read into one register or two.
bool IsLong(uint32_t value) { return value / StepCount / 32 % 4 == 1; }

std::vector<uint32_t> StepsOfFunction()
{
    return {ActiveMask, ReadFirst,    ReadOther + StepCount, ReadRow, ReadGiven + 3 * StepCount,
            ReadShown,  ReadShownRow, Keep + 37 * StepCount};
}

// Between two parts of the program, all are shown something else.
struct Shown
{
    uint32_t factor, row;
    uint32_t NumberOf(uint32_t item) const { return factor * item + row; }
};
constexpr Shown kShown[] = {{77, 1}, {99, 4}};

constexpr uint32_t kFirstKept = 20;

// The lanes of a thread go through a program together, each set with what its mask says.
struct Thread
{
    uint32_t width, first;
    std::vector<uint32_t> states, seen = std::vector<uint32_t>(width, 0);
    std::vector<uint32_t> given = std::vector<uint32_t>(width, 0);
    std::vector<KeptValues> kept = std::vector<KeptValues>(width);
    const Shown* shown = kShown;

    template <class Body>
    uint32_t Vote(uint32_t mask, Body holds) const
    {
        uint32_t votes = 0;
        for (uint32_t i = 0; i < width; ++i)
            votes |= uint32_t{(mask >> i & 1) != 0 && holds(states[i])} << i;
        return votes;
    }

    bool Has(uint32_t lane, uint32_t bits) const { return (states[lane] & bits) != 0; }
    void MeetBehind(std::span<const Statement>, uint32_t) {}
    void Mix(uint32_t value, uint32_t mask)
    {
        if (value % StepCount == Call) {
            for (const uint32_t step : StepsOfFunction())
                Mix(step, mask);
            return;
        }
        const std::vector<uint32_t> before = states;
        const uint32_t votes =
            Vote(mask, [value](uint32_t state) { return (state >> value / StepCount % 32 & 1) != 0; });
        const uint32_t distance = value / StepCount % width, row = value / StepCount % (kRows - 1);
        const bool isLong = IsLong(value);
        for (uint32_t i = 0; i < width; ++i) {
            if (!(mask >> i & 1))
                continue;
            const uint32_t other = (i + distance) % width;
            const bool isThere = mask >> other & 1;
            uint32_t found = value;
            switch (StepOf(value, width)) {
            case Ballot:
                found = votes;
                break;
            case ActiveMask:
                found = mask;
                break;
            case ReadFirst:
                found = before[std::countr_zero(mask)];
                break;
            case ReadOther:
                found = before[isThere ? other : i] & PartOf(value).bits;
                break;
            case ReadNeighbour:
                found = isThere ? before[other] & PartOf(value).bits : 0;
                break;
            case Give:
                given[i] = before[i] + value;
                continue;
            case TakeBack:
                found = given[i];
                break;
            case ReadGiven:
                found = isThere ? given[other] : 0;
                break;
            case ReadShown:
                found = shown->NumberOf(first + (value / StepCount % 2 != 0 ? i % 2 : 1));
                break;
            case ReadShownRow:
                found = Texel(first + i, shown->row) + Texel(first + i, shown->row + 1);
                break;
            case ReadRow:
                found = Texel(first + i, isLong ? 0 : row) + Texel(first + i, isLong ? 5 : row + 1);
                break;
            case Look:
                seen[i] = before[isThere ? other : i] + votes;
                continue;
            case Keep:
                kept[i].Follow(value / StepCount, states[i]);
                continue;
            case Use:
                found = seen[i];
                break;
            case ReadRun:
                found = Texel(first + i, 0) + Texel(first + (isLong ? 6 : 1) * width + i, 0);
                break;
            default:
                break;
            }
            states[i] = before[i] * kFactor + found;
        }
    }
};

// The state is in r0.x, the lane in r0.y and the number of lanes in r0.z. The places of rows are in r4 to r7,
// and that of the run is in r3. What functions are given is in r10, and what all are shown in r11.
class Writer : public TestTools::BranchingText
{
public:
    explicit Writer(uint32_t width) : BranchingText("r1.x", 12), width_(width) {}

    std::string Function() const
    {
        std::string text = "Label #0\n";
        for (const uint32_t step : StepsOfFunction())
            text += Mix(step);
        return text + "Return";
    }
    std::string Mix(uint32_t value) const override
    {
        if (value % StepCount == Call)
            return "Call #0\n";
        const uint32_t row = value / StepCount % (kRows - 1);
        const std::string distance = std::to_string(value / StepCount % width_),
                          bit = std::to_string(value / StepCount % 32),
                          place = "r" + std::to_string(4 + row / 2) + (row % 2 ? ".zw" : ".xy");
        const std::string next = "MultiplyAddUInt r0.x = r0.x, 1664525, ";
        const Part& part = PartOf(value);
        // Whether the other lane is there in r2.w, and its number in r2.z.
        const std::string findOther = "ActiveLaneMask r2.y =\nAddInt r2.z = r0.y, " + distance +
                                      "\nAddInt r2.w = r0.z, -1\nAnd r2.z = r2.z, r2.w\n"
                                      "ShiftRightLogical r2.w = r2.y, r2.z\nAnd r2.w = r2.w, 1\n";
        switch (StepOf(value, width_)) {
        case Ballot:
            return "ShiftRightLogical r2.x = r0.x, " + bit +
                   "\nAnd r2.x = r2.x, 1\nLaneBallot r2.x = r2.x\n" + next + "r2.x\n";
        case ActiveMask:
            return "ActiveLaneMask r2.x =\n" + next + "r2.x\n";
        case ReadFirst:
            return "ActiveLaneMask r2.x =\nFirstBitLow r2.x = r2.x\nLaneRead r2.x = r0.x, r2.x\n" + next +
                   "r2.x\n";
        case ReadOther:
            return findOther + "ConditionalMove.NonZero r2.z = r2.w, r2.z, r0.y\nLaneRead" + part.size +
                   " r2.x = r0.x, r2.z\n" + CutTo(part) + next + "r2.x\n";
        case ReadNeighbour:
            // Sixteen lanes have another way to the same.
            return findOther +
                   (width_ == 16 && value / StepCount / 128 % 2 != 0
                        ? "LaneWindow"
                        : std::string("LaneReadRelative") + part.size) +
                   " r2.x = r0.x, r0.x, " + distance + "\n" + CutTo(part) +
                   "ConditionalMove.NonZero r2.x = r2.w, r2.x, 0\n" + next + "r2.x\n";
        case Give:
            return "AddInt r10.x = r0.x, " + std::to_string(value) + "\n";
        case TakeBack:
            return next + "r10.x\n";
        case ReadGiven:
            return findOther + "LaneReadRelative r2.x = r10.x, r10.x, " + distance +
                   "\nConditionalMove.NonZero r2.x = r2.w, r2.x, 0\n" + next + "r2.x\n";
        case ReadShown:
            return (value / StepCount % 2 != 0 ? "And r2.x = r0.y, 1\nLaneRead r2.x = r11.x, r2.x\n"
                                               : "LaneRead r2.x = r11.x, 1\n") +
                   next + "r2.x\n";
        case ReadShownRow:
            return "ReadSurfaceRow r2.xy = r11.zw, u1\nAddInt r2.x = r2.x, r2.y\n" + next + "r2.x\n";
        case ReadRow:
            if (IsLong(value))
                return "ReadSurfaceRowWide r2.xyzw, r9.xy = r4.xy, u1\nAddInt r2.x = r2.x, r9.y\n" + next +
                       "r2.x\n";
            return "ReadSurfaceRow r2.xy = " + place + ", u1\nAddInt r2.x = r2.x, r2.y\n" + next + "r2.x\n";
        case Look:
            return findOther +
                   "ConditionalMove.NonZero r2.z = r2.w, r2.z, r0.y\nShiftRightLogical r2.x = r0.x, " + bit +
                   "\nAnd r2.x = r2.x, 1\nLaneRead r8.x = r0.x, r2.z\nLaneBallot r8.y = r2.x\n";
        case Keep:
            return KeptValues::Text(kFirstKept, value / StepCount, "r0.x");
        case Use:
            return "AddInt r2.x = r8.x, r8.y\n" + next + "r2.x\n";
        case ReadRun:
            if (IsLong(value))
                return "ReadBufferRunWide r2.xyzw, r9.xyzw = r3.xy, u2\nAddInt r2.x = r2.x, r9.z\n" + next +
                       "r2.x\n";
            return "ReadBufferRun r2.xy = r3.xy, u2\nAddInt r2.x = r2.x, r2.y\n" + next + "r2.x\n";
        default:
            return next + std::to_string(value) + "\n";
        }
    }

private:
    const uint32_t width_;
};

// Values that wait for the end in r14 to r17. In few registers others move to memory for them.
constexpr uint32_t kKept = 16, kFewRegisters = 20; // for eight lanes

uint32_t SumOfKept(uint32_t item)
{
    return kKept * item + kKept * (kKept - 1) / 2 + kShown[0].NumberOf(item) + kShown[1].NumberOf(item);
}

// The program in its parts. All lanes are together at the end of each.
std::array<std::vector<Statement>, 3> PartsOf(const std::vector<Statement>& statements)
{
    std::array<std::vector<Statement>, 3> parts;
    for (size_t i = 0; i < statements.size(); ++i)
        parts[i * parts.size() / statements.size()].push_back(statements[i]);
    return parts;
}

std::string FaultIn(const std::vector<Statement>& statements, const TestTools::KernelTarget& target,
                    bool hasFewRegisters)
{
    const uint32_t width = target.width;
    KernelClient client(target.family);
    if (hasFewRegisters)
        client.LimitRegisters(kFewRegisters, width);
    client.level = target.level;
    client.kernel->SetRequiredSimdWidth(width);
    client.kernel->DeclareThreadGroupSize(kItems, 1, 1);
    client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
    client.kernel->DeclareTemporaryRegisters(kFirstKept + KeptValues::kRegisters);
    client.kernel->DeclareUAVRaw(0, false);
    client.kernel->DeclareUAVTyped(1, SHADER_RESOURCE_TYPE::Texture2D,
                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
    client.kernel->DeclareUAVRaw(2, false);
    Writer writer(width);
    if (target.family >= RenderCoreFamily::FamC && target.seed / 4 % 2 != 0)
        writer.UseJumpsTogether();
    constexpr const char* kShownIn[] = {"r18", "r19"};
    std::string shown; // behind the place in r2.x
    for (uint32_t i = 0; i < std::size(kShown); ++i) {
        const std::string reg = kShownIn[i], row = std::to_string(kShown[i].row);
        shown += "MultiplyAddUInt " + reg + ".x = v0.x, " + std::to_string(kShown[i].factor) + ", " + row +
                 "\nMove " + reg + ".z = r2.x\nMove " + reg + ".w = " + row + "\n";
    }
    const auto parts = PartsOf(statements);
    std::string text;
    for (uint32_t i = 0; i < parts.size(); ++i)
        text += "Move r11 = " + std::string(kShownIn[i % 2]) + "\n" + writer.Write(parts[i]);
    const bool calls = text.find("Call") != text.npos;
    client.Write(R"(
        MultiplyAddUInt r0.x = v0.x, 40503, 12345
        LaneIndex r0.y =
        LaneCount r0.z =
        ShiftLeft r2.x = v0.x, 2
        AddressOf r3.xy = u2
        AddInt r3.x = r3.x, r2.x
        Move r4.xz = r2.x
        Move r5.xz = r2.x
        Move r6.xz = r2.x
        Move r7.xz = r2.x
        Move r4.yw = (0, 0, 0, 1)
        Move r5.yw = (0, 2, 0, 3)
        Move r6.yw = (0, 4, 0, 5)
        Move r7.yw = (0, 6, 0, 7)
        Move r8 = 0
        Move r10 = 0
        Move r14 = v0.x
        AddInt r14 = r14, (0, 1, 2, 3)
        AddInt r15 = r14, 4
        AddInt r16 = r14, 8
        AddInt r17 = r14, 12
        )" + shown +
                 KeptValues::Begin(kFirstKept) + text +
                 R"(
        AddInt r14 = r14, r15
        AddInt r14 = r14, r16
        AddInt r14 = r14, r17
        AddInt r14.xy = r14, r14.zwzw
        AddInt r0.x = r0.x, r14.x
        AddInt r0.x = r0.x, r14.y
        AddInt r0.x = r0.x, r18.x
        AddInt r0.x = r0.x, r19.x
        ShiftLeft r2.x = v0.x, 2
        StoreRaw u0.x = r2.x, r0.x
        )" + (calls ? "Return\n" + writer.Function() : ""));
    if (client.Compile() != ErrorCode::Success)
        return "no kernel for\n" + text;
    client.groupSize = {kItems, 1, 1};
    client.Buffer(0) = Surface::Zeros(4 * kItems);
    client.Buffer(1) = client.Buffer(2) = Surface::Buffer(AllTexels());
    client.Buffer(1).pitch = kPitch;
    if (target.family >= RenderCoreFamily::FamC) {
        constexpr uint32_t kAddress = 0x10000000;
        client.driverValues.emplace_back().fill(kAddress);
        client.units.memory[kAddress] = client.Buffer(2).bytes;
    }
    client.mayCopyUndefined = true;
    client.Run({1, 1, 1});
    for (uint32_t first = 0; first < kItems; first += width) {
        Thread thread{width, first, {}};
        for (uint32_t i = 0; i < width; ++i)
            thread.states.push_back((first + i) * 40503 + 12345);
        for (uint32_t i = 0; i < parts.size(); ++i) {
            thread.shown = &kShown[i % 2];
            FollowTogether(parts[i], thread, ~0u >> (32 - std::min(width, kItems - first)));
        }
        for (uint32_t i = 0; i < width && first + i < kItems; ++i)
            if (const uint32_t found = client.Buffer(0).Dword(first + i);
                found != thread.states[i] + SumOfKept(first + i)) {
                std::ostringstream fault;
                fault << "item " << first + i << " has " << found << " instead of "
                      << thread.states[i] + SumOfKept(first + i) << " after\n"
                      << text;
                return fault.str();
            }
    }
    return "";
}

std::string FaultOf(const std::vector<Statement>& statements, const TestTools::KernelTarget& target)
{
    const std::string fault = FaultIn(statements, target, false);
    return fault.empty() ? FaultIn(statements, target, true) : fault;
}

// It has the address of all, though it goes another way and counts there.
TEST(OpenCLRandomLanes, ReadRowsWithoutTheFirstOne)
{
    const std::vector<Statement> read = {{.kind = Statement::kMix, .value = StepCount + ReadRow}},
                                 count = {{.kind = Statement::kLoop, .value = 1}};
    for (const std::vector<Statement>& others : {{}, count})
        for (uint32_t family = 0; family < 4; ++family)
            for (const uint32_t width : {8, 16, 32}) {
                const TestTools::KernelTarget target = {TestTools::kFamilies[family], width,
                                                        OPTIMIZER_LEVEL::Default};
                EXPECT_EQ(FaultOf({{.kind = Statement::kIf,
                                    .value = 524352,
                                    .inverse = true,
                                    .body = others,
                                    .otherwise = read}},
                                  target),
                          "");
            }
}

struct CountingLoop
{
    const char* begin;
    const char* end; // where r1.z tells who leaves
    bool jumps;
};
constexpr CountingLoop kCountingLoops[] = {
    {"Loop", "If.NonZero r1.z\nBreak\nEndIf\nEndLoop", false},
    {"JumpTarget #0", "JumpConditional.Zero r1.z #0", true},
    {"JumpTarget #0", "JumpConditional.NonZero r1.z #1\nJump #0\nJumpTarget #1", true},
    {"Jump #0\nJumpTarget #2\nJumpConditional.NonZero r1.z #1\nJumpTarget #0", "Jump #2\nJumpTarget #1",
     true},
};
constexpr uint32_t kMostRounds = 20;

// What each lane has in r2.x. The first ones stay in the loop for longest, and go on to change what they show
// in r1.y.
std::vector<uint32_t> CountRounds(const CountingLoop& loop, const std::string& inLoop,
                                  const std::string& behind, RenderCoreFamily family, uint32_t width)
{
    KernelClient client(family);
    client.kernel->SetRequiredSimdWidth(width);
    client.kernel->DeclareThreadGroupSize(width, 1, 1);
    client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
    client.kernel->DeclareTemporaryRegisters(4);
    client.kernel->DeclareUAVRaw(0, false);
    client.kernel->DeclareUAVRaw(1, false);
    client.Write(std::string(R"(
        ShiftRightLogical r0.x = v0.x, 1
        AddInt r0.x = -r0.x, 20
        Move r1 = 0
        )") + loop.begin +
                 R"(
        AddInt r1.x = r1.x, 1
        MultiplyAddInt r1.y = v0.x, 100, r1.x
        )" + inLoop +
                 "\nCompareInt.GreaterEqual r1.z = r1.x, r0.x\n" + loop.end + "\n" + behind + R"(
        ShiftLeft r0.x = v0.x, 2
        StoreRaw u0.x = r0.x, r2.x)");
    if (client.Compile() != ErrorCode::Success)
        return {};
    std::vector<uint32_t> memory;
    for (uint32_t i = 0; i <= kMostRounds; ++i)
        memory.push_back(3 * i);
    client.Buffer(1) = Surface::Buffer(memory);
    client.RunItems(width);
    std::vector<uint32_t> results;
    for (uint32_t i = 0; i < width; ++i)
        results.push_back(client.Buffer(0).Dword(i));
    return results;
}

TEST(OpenCLRandomLanes, RememberWhatTheySawInTheirLastRound)
{
    struct Case
    {
        const char* what;
        const char* inLoop;
        const char* behind; // leaves the result in r2.x
        uint32_t (*expected)(uint32_t rounds);
    };
    const Case cases[] = {
        {"a value", "LaneRead r2.x = r1.y, 0", "AddInt r2.x = r2.x, 1", [](uint32_t n) { return n + 1; }},
        {"what was made of it", "LaneRead r2.x = r1.y, 0\nShiftLeft r2.x = r2.x, 1",
         "ShiftLeft r2.x = r2.x, 2", [](uint32_t n) { return 8 * n; }},
        {"its product", "LaneRead r2.x = r1.y, 0\nMultiplyInt null, r2.x = r2.x, r0.x",
         "AddInt r2.x = r2.x, r0.x", [](uint32_t n) { return n * n + n; }},
        {"what was made of two", "LaneRead r2.x = r1.y, 0\nLaneRead r2.y = r1.y, 1\nAddInt r2.xy = r2, 7",
         "AddInt r2.x = r2.x, r2.y", [](uint32_t n) { return 2 * n + 114; }},
        {"a value that is another one by now", "LaneRead r2.x = r1.y, 0",
         "LaneRead r2.y = r1.y, 0\nShiftLeft r2.y = r2.y, 8\nAddInt r2.x = r2.x, r2.y",
         [](uint32_t n) { return n + 256 * kMostRounds; }},
        {"memory where it led", "LaneRead r3.x = r1.y, 0\nShiftLeft r3.x = r3.x, 2\nLoadRaw r2.x = r3.x, u1",
         R"(LaneRead r3.y = r1.y, 0
            ShiftLeft r3.y = r3.y, 2
            LoadRaw r2.y = r3.y, u1.x
            ShiftLeft r2.y = r2.y, 8
            AddInt r2.x = r2.x, r2.y)",
         [](uint32_t n) { return 3 * n + 3 * 256 * kMostRounds; }},
    };
    for (const Case& c : cases)
        for (const CountingLoop& loop : kCountingLoops)
            for (uint32_t i = loop.jumps ? 4 : 0; i < 8; ++i) { // later generations have jumps
                const RenderCoreFamily family = TestTools::kFamilies[i / 2];
                std::vector<uint32_t> expected;
                for (uint32_t lane = 0; lane < (i % 2 ? 16u : 8u); ++lane)
                    expected.push_back(c.expected(kMostRounds - lane / 2));
                EXPECT_EQ(
                    CountRounds(loop, c.inLoop, c.behind, family, static_cast<uint32_t>(expected.size())),
                    expected)
                    << c.what << ", family " << int(family) << ", " << loop.end;
            }
}

// Every call brings its own address, which the first lane has, too.
TEST(OpenCLRandomLanes, FunctionsReadRowsWithoutTheFirstOne)
{
    constexpr uint32_t kLanes = 32, kLastRow = 4, kRowBefore = 2;
    std::string function = "Label #0\nReadSurfaceRow r2.x = r4.xy, u1\n";
    for (uint32_t i = 0; i < 80; ++i) // so that it stays one
        function += "MultiplyAddUInt r0.x = r0.x, 1664525, r2.x\n";
    constexpr std::pair<uint32_t, bool> kWays[] = {{8, false}, {16, false}, {32, false},
                                                   {8, true},  {16, true},  {32, true}};
    for (const RenderCoreFamily family : TestTools::kFamilies)
        for (const auto& [width, isShared] : kWays) {
            KernelClient client(family);
            client.ShareRegisters(isShared);
            client.kernel->SetRequiredSimdWidth(width);
            client.kernel->DeclareThreadGroupSize(kLanes, 1, 1);
            client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
            client.kernel->DeclareTemporaryRegisters(10);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareUAVTyped(1, SHADER_RESOURCE_TYPE::Texture2D,
                                           SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
            client.Write(R"(
                Move r0 = 0
                ShiftRightLogical r4 = v0.x, 31
                AddInt r4.y = r4.y, 1
                Call #0
                AddInt r4.y = r4.y, 1
                Call #0
                Move r6.y = r4.y
                AddInt r4.y = r4.y, 2
                Move r7.y = r4.y
                And r1.x = v0.x, 1
                If.NonZero r1.x
                    Call #0
                EndIf
                AddInt r2.x = r2.x, r6.y
                AddInt r2.x = r2.x, r7.y
                ShiftLeft r3.x = v0.x, 2
                StoreRaw u0.x = r3.x, r2.x
                Return
                )" + function +
                         "Return");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.Buffer(1) = Surface::Buffer(AllTexels());
            client.Buffer(1).pitch = kPitch;
            client.driverValues.resize(client.driverRegisters - 1);
            client.mayCopyUndefined = true;
            client.RunItems(kLanes);
            for (uint32_t i = 0; i < kLanes; ++i)
                EXPECT_EQ(client.Buffer(0).Dword(i),
                          Texel(i % width, i % 2 ? kLastRow : kRowBefore) + kLastRow + kRowBefore)
                    << "family " << int(family) << ", width " << width << ", lane " << i;
        }
}

TEST(OpenCLRandomLanes, LookAtEachOther) { TestTools::ExpectRandomKernelsToWork(16, FaultOf); }

} // namespace
} // namespace OXA
