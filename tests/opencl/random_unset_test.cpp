// Random kernels whose variables have a value on some ways only. Lanes remember which ones they have set, and
// read no others: a variable may share its register with what other ways need there. Some begin with the same
// value and are copied to others, so that ways share it where they meet, as behind early returns. Some ways
// are known, but only once the compiler has folded floats.
#include "frontend/kernel_client.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

#include <array>
#include <sstream>

namespace OXA::TestTools {
namespace {

constexpr uint32_t kVariables = 24, kFunctions = 2, kMostArms = 8, kMostDepth = 4;
constexpr uint32_t kAlwaysSet = 8;    // variables, the first ones
constexpr uint32_t kFirstCounter = 4; // registers of loops, in the main program and in functions
constexpr uint32_t kFirstVariable = kFirstCounter + 2 * kMostDepth;
constexpr uint32_t kNextRound = 69069; // lets a lane go another way there

struct Node
{
    enum Kind
    {
        Set,
        Copy, // of one that is always set
        Read,
        Call,
        Leave, // a function
        Branch,
        Choice,
        Loop,
        Kinds,
    };
    Kind kind;
    uint32_t number; // of a variable or function, or of the bits that the lanes part by
    bool isKnown;    // all go the same way
    std::vector<std::vector<Node>> arms = {};
};

uint32_t SourceOf(const Node& copy) { return (copy.number + 1) % kAlwaysSet; }

class Maker : public Draws
{
public:
    using Draws::Draws;

    std::vector<Node> Make(uint32_t depth, bool mayCall)
    {
        std::vector<Node> nodes;
        for (uint32_t count = 1 + Below(4); count > 0; --count) {
            Node node = {Node::Kind(Below(depth < kMostDepth ? Node::Kinds : Node::Branch)),
                         Below(kVariables), Below(3) == 0};
            if (node.kind == Node::Call || node.kind == Node::Leave)
                node.kind = mayCall ? Node::Call : Node::Leave;
            const uint32_t arms = node.kind == Node::Choice ? 2 + Below(kMostArms - 1) : 1;
            for (uint32_t i = 0; i < arms && node.kind >= Node::Branch; ++i)
                node.arms.push_back(Make(depth + 1, mayCall));
            nodes.push_back(std::move(node));
        }
        return nodes;
    }
};

std::string NameOf(uint32_t variable)
{
    return "r" + std::to_string(kFirstVariable + variable / 4) + "." + "xyzw"[variable % 4];
}

// r0.x parts the lanes, r1.x sums up what they read, and r2.x has a bit for each variable that is set. r2.y
// is the same constant for all.
void Write(const std::vector<Node>& nodes, uint32_t counter, std::ostream& text)
{
    for (const Node& node : nodes) {
        const std::string variable = NameOf(node.number);
        const uint32_t bit = 1u << node.number;
        const std::string rounds = "r" + std::to_string(counter) + ".x";
        const std::string way = node.isKnown ? "r2.y" : "r0.x";
        switch (node.kind) {
        case Node::Set:
            text << "MultiplyAddUInt " << variable << " = r0.x, " << 2 * node.number + 3
                 << ", r1.x\nOr r2.x = r2.x, " << bit << "\n";
            break;
        case Node::Copy:
            text << "Move " << variable << " = " << NameOf(SourceOf(node)) << "\nOr r2.x = r2.x, " << bit
                 << "\n";
            break;
        case Node::Read:
            text << "And r3.x = r2.x, " << bit << "\nIf.NonZero r3.x\nMultiplyAddUInt r1.x = r1.x, 5, "
                 << variable << "\nEndIf\n";
            break;
        case Node::Call:
            text << "Call #" << node.number % kFunctions << "\n";
            break;
        case Node::Leave:
            text << "And r3.x = " << way << ", " << bit << "\nIf.NonZero r3.x\nReturn\nEndIf\n";
            break;
        case Node::Branch:
            text << "And r3.x = " << way << ", " << bit << "\nIf.NonZero r3.x\n";
            Write(node.arms[0], counter + 1, text);
            text << "EndIf\n";
            break;
        case Node::Choice:
            text << "ShiftRightLogical r3.x = " << way << ", " << node.number
                 << "\nAnd r3.x = r3.x, 7\nSwitch r3.x\n";
            for (uint32_t i = 0; i < node.arms.size(); ++i) {
                text << "Case " << i << "\n";
                Write(node.arms[i], counter + 1, text);
                text << "Break\n";
            }
            text << "EndSwitch\n";
            break;
        default:
            text << "ShiftRightLogical " << rounds << " = " << way << ", " << node.number << "\nAnd "
                 << rounds << " = " << rounds << ", 3\nLoop\nBreakConditional.Zero " << rounds
                 << "\nMultiplyAddUInt r0.x = r0.x, " << kNextRound << ", 1\nAddInt " << rounds << " = "
                 << rounds << ", -1\n";
            Write(node.arms[0], counter + 1, text);
            text << "EndLoop\n";
        }
    }
}

using Functions = std::array<std::vector<Node>, kFunctions>;

struct Lane
{
    uint32_t way = 0, sum = 0, set = (1u << kAlwaysSet) - 1;
    std::array<uint32_t, kVariables> variables = {};
    uint32_t known = 0; // way

    // Whether it goes on behind them.
    bool Follow(const std::vector<Node>& nodes, const Functions& functions)
    {
        for (const Node& node : nodes) {
            const uint32_t bits = (node.isKnown ? known : way) >> node.number;
            bool goesOn = true;
            switch (node.kind) {
            case Node::Set:
                variables[node.number] = way * (2 * node.number + 3) + sum;
                set |= 1u << node.number;
                break;
            case Node::Copy:
                variables[node.number] = variables[SourceOf(node)];
                set |= 1u << node.number;
                break;
            case Node::Read:
                if ((set >> node.number & 1) != 0)
                    sum = 5 * sum + variables[node.number];
                break;
            case Node::Call:
                Follow(functions[node.number % kFunctions], functions);
                break;
            case Node::Leave:
                goesOn = (bits & 1) == 0;
                break;
            case Node::Branch:
                goesOn = (bits & 1) == 0 || Follow(node.arms[0], functions);
                break;
            case Node::Choice:
                goesOn = (bits & 7) >= node.arms.size() || Follow(node.arms[bits & 7], functions);
                break;
            default:
                for (uint32_t rounds = bits & 3; rounds > 0 && goesOn; --rounds) {
                    way = way * kNextRound + 1;
                    goesOn = Follow(node.arms[0], functions);
                }
            }
            if (!goesOn)
                return false;
        }
        return true;
    }
};

std::string FaultOf(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    Maker maker(seed);
    const uint32_t width = 8 << maker.Below(3), factor = maker.Below(1 << 28),
                   known = maker.Below(1 << 24); // floats hold it
    KernelClient client(family);
    client.level = level;
    client.kernel->SetRequiredSimdWidth(width);
    client.DeclareItems(width);
    client.kernel->DeclareTemporaryRegisters(kFirstVariable + kVariables / 4);
    if (maker.Below(2) != 0)
        client.LimitRegisters(32, width);
    Functions functions;
    for (std::vector<Node>& function : functions)
        function = maker.Make(kMostDepth - 1, false);
    std::vector<Node> main = maker.Make(0, true);
    for (uint32_t i = 0; i < kVariables; ++i)
        main.push_back({Node::Read, i, false});

    std::ostringstream text;
    text << "MultiplyAddUInt r0.x = v0.x, " << factor << ", " << factor
         << "\nMove r1.x = 0\nMove r2.x = " << (1u << kAlwaysSet) - 1 << "\n";
    text << "FloatToUInt r2.y = " << known << ".0\n";
    for (uint32_t i = 0; i < kAlwaysSet; ++i)
        text << "Move " << NameOf(i) << " = r0.x\n";
    Write(main, kFirstCounter, text);
    text << "ShiftLeft r3.x = v0.x, 2\nStoreRaw u0.x = r3.x, r1.x\nReturn\n";
    for (uint32_t i = 0; i < kFunctions; ++i) {
        text << "Label #" << i << "\n";
        Write(functions[i], kFirstCounter + kMostDepth, text);
        text << "Return\n";
    }
    client.Write(text.str());
    if (!Ok(client.Compile()))
        return "no kernel for\n" + text.str();

    std::vector<uint32_t> sums;
    for (uint32_t i = 0; i < width; ++i) {
        Lane lane{.way = i * factor + factor, .known = known};
        lane.variables.fill(lane.way);
        lane.Follow(main, functions);
        sums.push_back(lane.sum);
    }
    client.mayCopyUndefined = true;
    client.RunItems(width);
    return client.Buffer(0).Dwords() == sums ? "" : text.str();
}

TEST(OpenCLRandomUnset, VariablesKeepWhatLanesHaveSet) { ExpectNoFaultsOnFamilies(40, FaultOf); }

} // namespace
} // namespace OXA::TestTools
