// Random kernels whose lanes part by small numbers, and look at those of others that went another way: what a
// condition says of a number holds for its own lanes only.
#include "frontend/kernel_client.h"
#include "shared/random_programs.h"

#include <array>
#include <random>
#include <sstream>

namespace OXA::TestTools {
namespace {

constexpr uint32_t kNumbers = 4; // r8.x to r11.x, each below 4
// Registers: r8 to r11 hold the numbers, r12 to r15 what MadeOf makes of them, and from r16 on
// stands one loop counter per depth. The ranges lie end to end, so more numbers need kFirstMade
// and kFirstCounter moved as well.
constexpr uint32_t kFirstNumber = 8, kFirstMade = 12, kFirstCounter = 16, kMostDepth = 4;
constexpr uint32_t kReads = 8, kConditions = 5; // ways to look at a number, and to part by it
// Form 2 reads r12.x and its like, which no Change writes, so it stays right for a number that has
// changed. It must remain the index of that entry in reads and in values.
constexpr uint32_t kReadsMade = 2;              // of them
constexpr uint32_t kChanging = 2;               // the first ones change on the way of some lanes

struct Node
{
    enum Kind
    {
        Read,
        Branch,
        Choice,
        Loop,
        Change,
        Kinds,
    };
    Kind kind;
    uint32_t number; // that the lanes part by, or that they look at
    uint32_t form;   // of the instruction
    uint32_t value;  // that the number is compared with, or the lane
    // A branch uses two arms, a choice three (the last is Default) and a loop the first alone.
    // Maker fills all three in any case.
    std::array<std::vector<Node>, 3> arms = {};
};

class Maker
{
public:
    explicit Maker(uint32_t seed) : random_(seed) {}

    // Nobody looks at what changed on the way here: for those that went another one, it means nothing.
    std::vector<Node> Make(uint32_t depth, uint32_t& changed)
    {
        std::vector<Node> nodes;
        for (uint32_t count = 1 + Below(3); count > 0; --count) {
            // Forms run below 40, a multiple of both kReads and kConditions, so the remainders are
            // about equally likely. Braces make the draws go from left to right, which keeps the
            // kernel of a seed the same.
            Node node = {Node::Kind(Below(Node::Kinds)), Below(kNumbers), Below(40), Below(4)};
            if (node.kind == Node::Change) {
                node.number %= kChanging;
                // Bit n stands for number n. Lanes that came this way no longer have the number
                // that Follow looks up for them in lanes.
                changed |= 1 << node.number;
            } else if (node.kind == Node::Read || depth == kMostDepth) {
                // At the greatest depth branches, choices and loops turn into reads, which ends
                // the recursion.
                node.kind = Node::Read;
                const bool isCall = node.form % kReads == kReads - 1;
                // A changed number is read through its made register instead. Calls for the first
                // two numbers are replaced as well, changed yet or not.
                if ((changed >> node.number & 1) != 0 || (isCall && node.number < kChanging))
                    node.form = kReadsMade;
            } else {
                MakeArms(node, depth, changed);
            }
            nodes.push_back(std::move(node));
        }
        return nodes;
    }
    uint32_t Below(uint32_t end) { return static_cast<uint32_t>(random_() % end); }

private:
    void MakeArms(Node& node, uint32_t depth, uint32_t& changed)
    {
        // A change late in a loop's body is seen by its beginning in the next round, so both
        // changing numbers count as changed from the start: (1 << 2) - 1 = 3.
        const uint32_t before = node.kind == Node::Loop ? (1 << kChanging) - 1 : changed;
        for (uint32_t i = 0; i < node.arms.size(); ++i) {
            // The second arm of a choice may run on into Default, so Default starts with what the
            // earlier arms changed. Other arms start from the state in front of the node.
            uint32_t changedThere = node.kind == Node::Choice && i == 2 ? changed : before;
            node.arms[i] = Make(depth + 1, changedThere);
            changed |= changedThere;
        }
    }

    std::mt19937 random_;
};

// What r12.x and its like have, and the elements of x0 that r8.x and its like choose.
constexpr uint32_t MadeOf(uint32_t number, uint32_t value) { return value * 70001 + number; }

void Write(const std::vector<Node>& nodes, uint32_t depth, std::ostream& text)
{
    for (const Node& node : nodes) {
        // The counter goes by depth, so that a loop within another does not overwrite its count.
        const std::string number = "r" + std::to_string(kFirstNumber + node.number) + ".x",
                          made = "r" + std::to_string(kFirstMade + node.number) + ".x",
                          counter = "r" + std::to_string(kFirstCounter + depth) + ".x";
        const auto arm = [&](uint32_t i) { Write(node.arms[i], depth + 1, text); };
        switch (node.kind) {
        case Node::Read: {
            // The order must match that of values in Follow. Each form leaves its result in r2.x,
            // the call too, through its function.
            const std::string lane = std::to_string(node.value),
                              reads[kReads] = {"LaneRead r2.x = " + number + ", " + lane,
                                               "LaneRead r2.x = half " + number + ", " + lane,
                                               "LaneRead r2.x = " + made + ", " + lane,
                                               "LaneRead r2.x = half " + made + ", " + lane,
                                               "LaneRead r2.x = x0[" + number + "].x, " + lane,
                                               "LaneRead r2.x = " + made + ", " + number,
                                               "LaneReadRelative r2.x = " + made + ", " + number + ", " +
                                                   lane,
                                               "Call #" + std::to_string(node.number)};
            // Multiplying by 5 first makes the sum depend on the order of the reads: 1 then 2
            // gives 7, 2 then 1 gives 11.
            text << reads[node.form % kReads] << "\nMultiplyAddUInt r1.x = r1.x, 5, r2.x\n";
            break;
        }
        case Node::Branch: {
            const std::string value = std::to_string(node.value),
                              conditions[kConditions] = {"IfCompareInt.Equal " + number + ", " + value,
                                                         "IfCompareUInt.NotEqual " + number + ", " + value,
                                                         "CompareInt.Equal r2.y = " + number + ", " + value +
                                                             "\nIf.NonZero r2.y",
                                                         "If.Zero " + number, "If.NonZero " + number};
            text << conditions[node.form % kConditions] << "\n";
            arm(0);
            text << "Else\n";
            arm(1);
            text << "EndIf\n";
            break;
        }
        case Node::Choice:
            // The second label is the next number round 4, so the two differ: with value 3 they
            // are 3 and 0.
            text << "Switch " << number << "\nCase " << node.value << "\n";
            arm(0);
            text << "Break\nCase " << (node.value + 1) % 4 << "\n";
            arm(1);
            text << (node.form % 5 == 0 ? "" : "Break\n") << "Default\n"; // or on into that
            arm(2);
            text << "Break\nEndSwitch\n";
            break;
        case Node::Change:
            // As 5 is 1 modulo 4, this adds value round 4: from 3 with value 2 comes 17, and 17 &
            // 3 = 1. The And keeps the number fit as an index into x0.
            text << "MultiplyAddUInt " << number << " = " << number << ", 5, " << node.value << "\nAnd "
                 << number << " = " << number << ", 3\n";
            break;
        default:
            // The count is a copy, as the body may change the number itself. A lane with 0 leaves
            // before its first round.
            text << "Move " << counter << " = " << number << "\nLoop\nBreakConditional.Zero " << counter
                 << "\n";
            arm(0);
            text << "AddInt " << counter << " = " << counter << ", -1\nEndLoop\n";
        }
    }
}

using Lane = std::array<uint32_t, kNumbers>;

// Others have what they had when all were together.
void Follow(const std::vector<Node>& nodes, const std::vector<Lane>& lanes, uint32_t lane, Lane& numbers,
            uint32_t& sum)
{
    for (const Node& node : nodes) {
        const uint32_t own = numbers[node.number];
        const auto arm = [&](uint32_t i) { Follow(node.arms[i], lanes, lane, numbers, sum); };
        switch (node.kind) {
        case Node::Read: {
            // MadeOf(1, 3) is 210004, whose low 16 bits are 13396, so here a half read of the made
            // register differs from a whole one.
            const uint32_t number = lanes[node.value][node.number], made = MadeOf(node.number, number),
                           next = lane + node.value, width = static_cast<uint32_t>(lanes.size());
            // All forms are worked out, also those not asked for, so the indices have to be in
            // range: node.value and own are below 4, the width is at least 8. A relative read past
            // the last lane goes on into the second operand: with width 8, lane 6 and value 3 it
            // gets the number of lane 1.
            const uint32_t values[kReads] = {number,
                                             number,
                                             made,
                                             made & 0xFFFF,
                                             MadeOf(0, number),
                                             MadeOf(node.number, lanes[own][node.number]),
                                             next < width ? MadeOf(node.number, lanes[next][node.number])
                                                          : lanes[next - width][node.number],
                                             lanes[1][node.number]};
            sum = 5 * sum + values[node.form % kReads];
            break;
        }
        case Node::Branch: {
            const bool holds[kConditions] = {own == node.value, own != node.value, own == node.value,
                                             own == 0, own != 0};
            arm(holds[node.form % kConditions] ? 0 : 1);
            break;
        }
        case Node::Choice: {
            const bool isSecond = own == (node.value + 1) % 4;
            arm(own == node.value ? 0 : isSecond ? 1 : 2);
            // Without its Break the second arm runs on into Default, so such a lane goes through
            // both.
            if (isSecond && node.form % 5 == 0)
                arm(2);
            break;
        }
        case Node::Change:
            numbers[node.number] = (5 * own + node.value) & 3;
            break;
        default:
            for (uint32_t rounds = own; rounds > 0; --rounds)
                arm(0);
        }
    }
}

// One for each number, which shows that of the second lane.
std::string Functions()
{
    std::string text;
    for (uint32_t n = 0; n < kNumbers; ++n)
        text += "Label #" + std::to_string(n) + "\nLaneRead r2.x = r" + std::to_string(kFirstNumber + n) +
                ".x, 1\nReturn\n";
    return text;
}

// Returns an empty string when the kernel compiles and stores the sums that Follow works out, else
// the program's text.
std::string FaultOf(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    Maker maker(seed);
    const uint32_t width = maker.Below(2) ? 8 : 16;
    KernelClient client(family);
    client.level = level;
    client.kernel->SetRequiredSimdWidth(width);
    client.DeclareItems(width);
    client.kernel->DeclareTemporaryRegisters(kFirstCounter + kMostDepth);
    client.kernel->DeclareIndexedTemporaryArray(0, 4);
    std::vector<Lane> lanes(width);
    std::vector<uint32_t> sums(width);
    std::ostringstream text;
    text << "Move r1.x = 0\n";
    for (uint32_t i = 0; i < 4; ++i)
        text << "Move x0[" << i << "].x = " << MadeOf(0, i) << "\n";
    for (uint32_t part = 0; part < 3; ++part) { // at whose begin all are together
        for (uint32_t n = 0; n < kNumbers; ++n) {
            // The products fit in 32 bits, as 16 * 65535 is below 1 << 20. With factor 5 and shift
            // 1, lane 2 gets 15 >> 1 = 7, and 7 & 3 = 3.
            const uint32_t factor = maker.Below(1 << 16), shift = maker.Below(14);
            const std::string number = "r" + std::to_string(kFirstNumber + n) + ".x";
            text << "MultiplyAddUInt " << number << " = v0.x, " << factor << ", " << factor
                 << "\nShiftRightLogical " << number << " = " << number << ", " << shift << "\nAnd " << number
                 << " = " << number << ", 3\nMultiplyAddUInt r" << kFirstMade + n << ".x = " << number
                 << ", 70001, " << n << "\n";
            for (uint32_t lane = 0; lane < width; ++lane)
                lanes[lane][n] = (lane * factor + factor) >> shift & 3;
        }
        // Every lane has just got new numbers, so nothing counts as changed. The sums go on from
        // part to part, as r1.x does.
        uint32_t changed = 0;
        // Make counts depth from 1 and Write from 0: loops at depths 1 to 3 use the counters r16
        // to r18.
        const std::vector<Node> nodes = maker.Make(1, changed);
        Write(nodes, 0, text);
        for (uint32_t lane = 0; lane < width; ++lane) {
            // A copy, as Follow changes it, while lanes has to keep the numbers from the start of
            // the part for the other lanes.
            Lane numbers = lanes[lane];
            Follow(nodes, lanes, lane, numbers, sums[lane]);
        }
    }
    client.Write(text.str() + "ShiftLeft r2.x = v0.x, 2\nStoreRaw u0.x = r2.x, r1.x\nReturn\n" + Functions());
    if (!Ok(client.Compile()))
        return "no kernel for\n" + text.str();
    client.mayCopyUndefined = true;
    client.RunItems(width);
    return client.Buffer(0).Dwords() == sums ? "" : text.str();
}

TEST(OpenCLRandomConditions, HoldForTheirOwnLanes) { ExpectNoFaultsOnFamilies(40, FaultOf); }

} // namespace
} // namespace OXA::TestTools
