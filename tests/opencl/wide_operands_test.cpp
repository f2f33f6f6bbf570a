// Integers of 64 bits from registers and from the program, for all lanes and for those that a predicate
// chooses.
#include "frontend/kernel_client.h"

#include <algorithm>
#include <random>

namespace OXA::TestTools {
namespace {

using enum RenderCoreFamily;

struct Operation
{
    const char* name;
    uint64_t (*compute)(uint64_t a, uint64_t b);
    bool isCompare = false;
    bool isEverywhere = false; // FamA and FamB compute it with halves
};
constexpr int64_t Signed(uint64_t value) { return static_cast<int64_t>(value); }
constexpr uint64_t Mask(bool holds) { return holds ? ~0u : 0; }
constexpr Operation kOperations[] = {
    {"AddInt64", [](uint64_t a, uint64_t b) { return a + b; }, false, true},
    {"SubtractUInt64", [](uint64_t a, uint64_t b) { return a - b; }, false, true},
    {"MaximumInt64", [](uint64_t a, uint64_t b) { return Signed(a) > Signed(b) ? a : b; }},
    {"MinimumInt64", [](uint64_t a, uint64_t b) { return Signed(a) < Signed(b) ? a : b; }},
    {"MaximumUInt64", [](uint64_t a, uint64_t b) { return std::max(a, b); }},
    {"MinimumUInt64", [](uint64_t a, uint64_t b) { return std::min(a, b); }},
    {"And64", [](uint64_t a, uint64_t b) { return a & b; }},
    {"Or64", [](uint64_t a, uint64_t b) { return a | b; }},
    {"ExclusiveOr64", [](uint64_t a, uint64_t b) { return a ^ b; }},
    {"ShiftLeft64", [](uint64_t a, uint64_t b) { return a << (b & 63); }},
    {"ShiftRightLogical64", [](uint64_t a, uint64_t b) { return a >> (b & 63); }},
    {"ShiftRightArithmetic64",
     [](uint64_t a, uint64_t b) { return static_cast<uint64_t>(Signed(a) >> (b & 63)); }},
    {"CompareInt64.Less", [](uint64_t a, uint64_t b) { return Mask(Signed(a) < Signed(b)); }, true, true},
    {"CompareInt64.Equal", [](uint64_t a, uint64_t b) { return Mask(a == b); }, true, true},
    {"CompareUInt64.GreaterEqual", [](uint64_t a, uint64_t b) { return Mask(a >= b); }, true, true},
};
constexpr uint64_t kConstants[] = {
    0, 5, 0x7FFFFFFF, 0x80000001, ~uint64_t{2}, 0x100000000, 0x123456789ABCDEF0, uint64_t{1} << 63};
constexpr uint32_t kItems = 43, kOld = 77;

std::string Text(uint64_t constant)
{
    const std::string low = std::to_string(static_cast<uint32_t>(constant)),
                      high = std::to_string(constant >> 32);
    return "(" + low + ", " + high + ", " + low + ", " + high + ")";
}

// Each item has two numbers, and combines them with each other and with all constants on either side.
void ExpectResults(const Operation& operation, const std::string& predicate, RenderCoreFamily family,
                   uint32_t width)
{
    constexpr uint32_t kResults = 2 * std::size(kConstants) + 1;
    std::mt19937 random(width);
    std::vector<uint32_t> numbers;
    for (uint32_t i = 0; i < 4 * kItems; ++i)
        numbers.push_back(i % 3 ? random() : i % 2 * random() % 70);
    KernelClient client(family);
    client.kernel->SetRequiredSimdWidth(width);
    client.DeclareItems(kItems);
    client.kernel->DeclareUAVRaw(1, false);
    client.kernel->DeclareTemporaryRegisters(4);
    std::string text = "ShiftLeft r0.x = v0.x, 4\nLoadRaw r1 = r0.x, u1\nMultiplyAddUInt r0.x = v0.x, " +
                       std::to_string(8 * kResults) +
                       ", 0\nAnd r0.y = v0.x, 1\nCompareInt.NotEqual p0 = r0.y, 0\n";
    for (uint32_t i = 0; i < kResults; ++i) {
        const std::string constant = Text(kConstants[i / 2 % std::size(kConstants)]);
        const bool isLast = i == kResults - 1;
        text += "Move r2.xy = " + std::to_string(kOld) + "\n" + predicate + operation.name +
                (operation.isCompare ? " r2.x = " : " r2.xy = ") + (i % 2 ? constant : "r1.xy") + ", " +
                (i % 2 || isLast ? "r1.zw" : constant) +
                "\nStoreRaw u0.xy = r0.x, r2.xy\nAddInt r0.x = r0.x, 8\n";
    }
    client.Write(text);
    ASSERT_EQ(client.Compile(), ErrorCode::Success);
    client.Buffer(1) = Surface::Buffer(numbers);
    client.RunItems(kItems, 8 * kResults);

    constexpr uint64_t kOldHigh = uint64_t{kOld} << 32;
    for (uint32_t item = 0; item < kItems; ++item)
        for (uint32_t i = 0; i < kResults; ++i) {
            const auto number = [&](uint32_t which) {
                const uint32_t* const first = &numbers[4 * item + 2 * which];
                return first[0] | uint64_t{first[1]} << 32;
            };
            const uint64_t constant = kConstants[i / 2 % std::size(kConstants)];
            const uint64_t a = i % 2 ? constant : number(0);
            const uint64_t b = i % 2 || i == kResults - 1 ? number(1) : constant;
            const bool isLeftOut = !predicate.empty() && (item % 2 == 0) != (predicate[1] == '!');
            const uint64_t result = operation.compute(a, b) | (operation.isCompare ? kOldHigh : 0);
            const uint32_t place = 2 * (item * kResults + i);
            const uint64_t found = client.Buffer(0).Dword(place) | uint64_t{client.Buffer(0).Dword(place + 1)}
                                                                       << 32;
            EXPECT_EQ(found, isLeftOut ? kOldHigh | kOld : result)
                << "item " << item << ", " << std::hex << a << ", " << b;
        }
}

TEST(OpenCLWideOperands, ComeFromAnywhere)
{
    constexpr const char* kPredicates[] = {"", "(p0) ", "(!p0) "};
    uint32_t turn = 0;
    for (const Operation& operation : kOperations)
        for (const RenderCoreFamily family : kFamilies)
            for (const uint32_t width : {8, 16, 32}) {
                if (family < FamC && !operation.isEverywhere)
                    continue;
                const char* const predicate = kPredicates[turn++ * 2 / 3 % 3];
                SCOPED_TRACE(testing::Message() << predicate << operation.name << ", generation "
                                                << static_cast<int>(family) << ", width " << width);
                ExpectResults(operation, predicate, family, width);
            }
}

// Long programs that do little else have it done on the halves of each number.
TEST(OpenCLWideOperands, LogicStaysRightWhereItIsNearlyAll)
{
    constexpr uint32_t kNumbers = 6, kOperationsOfProgram = 1500, kLanes = 8;
    constexpr uint32_t kLogic = 6; // the first of three in the table
    for (const RenderCoreFamily family : {FamC, FamD})
        for (const uint32_t width : {8, 16, 32}) {
            std::mt19937 random(width);
            std::array<std::array<uint64_t, kNumbers>, kLanes> lanes;
            std::string text;
            for (uint32_t n = 0; n < kNumbers; ++n) {
                const uint64_t start = random() * uint64_t{0x100000001} + random();
                const std::string reg = "r" + std::to_string(n) + ".xy";
                text += "Move " + reg + " = " + Text(start) + "\nExclusiveOr64 " + reg + " = " + reg +
                        "xy, v0.xxxx\n";
                for (uint32_t lane = 0; lane < kLanes; ++lane)
                    lanes[lane][n] = start ^ (uint64_t{lane} << 32 | lane);
            }
            for (uint32_t i = 0; i < kOperationsOfProgram; ++i) {
                const uint32_t to = random() % kNumbers, from = random() % kNumbers, way = random() % 4;
                const Operation& operation = kOperations[kLogic + (i % 8 ? 2 : random() % 2)];
                const uint64_t constant = kConstants[random() % std::size(kConstants)];
                const std::string number = "r" + std::to_string(from) + ".xyxy",
                                  other = way < 2 ? Text(constant) : "r" + std::to_string(to) + ".xyxy";
                text += std::string(operation.name) + " r" + std::to_string(to) +
                        ".xy = " + (way % 2 ? other + ", " + number : number + ", " + other) + "\n";
                for (auto& numbers : lanes)
                    numbers[to] = operation.compute(numbers[from], way < 2 ? constant : numbers[to]);
            }
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.DeclareItems(kLanes);
            client.kernel->DeclareTemporaryRegisters(kNumbers + 1);
            text += "MultiplyAddUInt r6.x = v0.x, 48, 0\n";
            for (uint32_t n = 0; n < kNumbers; ++n)
                text += "StoreRaw u0.xy = r6.x, r" + std::to_string(n) + "\nAddInt r6.x = r6.x, 8\n";
            client.Write(text);
            ASSERT_TRUE(Ok(client.Compile()));
            client.RunItems(kLanes, 8 * kNumbers);
            for (uint32_t i = 0; i < kNumbers * kLanes; ++i) {
                const uint64_t high = client.Buffer(0).Dword(2 * i + 1);
                EXPECT_EQ(high << 32 | client.Buffer(0).Dword(2 * i), lanes[i / kNumbers][i % kNumbers]) << i;
            }
        }
}

} // namespace
} // namespace OXA::TestTools
