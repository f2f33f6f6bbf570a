// Kernels whose lanes jump, and meet at barriers, whatever order their blocks stand in.
#include "frontend/pointer_client.h"
#include "shared/branching_program.h"
#include "shared/draws.h"
#include "shared/failures.h"
#include "shared/random_programs.h"

#include <algorithm>
#include <numeric>
#include <sstream>

namespace OXA::TestTools {
namespace {

// Forty items fill five threads at width 8, but leave the last thread partly empty at widths 16
// and 32. kFactor stands again as a literal in the kernels' text, so both must change together.
// The labels must not meet: 0 to 5 for loop heads and ends, 1000 upwards for each Writer, then
// kFunction, then the ones Reorder makes up.
constexpr uint32_t kItems = 40, kFactor = 1664525, kFunction = 9000, kFirstFreeLabel = 10000;

using Block = std::vector<Statement>;

// The expected side of one lane: state follows r0.x through the kernel. Unsigned arithmetic wraps
// at 32 bits, just as MultiplyAddUInt does, so no step needs a mask.
struct Lane
{
    uint32_t state;
    void Mix(uint32_t value) { state = state * kFactor + value; }
    bool Has(uint32_t bits, uint32_t) const { return (state & bits) != 0; }
};

class Writer : public BranchingText
{
public:
    Writer() : BranchingText("r1.x", 8) {}
    std::string Mix(uint32_t value) const override
    {
        // The text of what Lane::Mix computes. If one of them changes alone, each expected result
        // goes wrong.
        return "MultiplyAddUInt r0.x = r0.x, 1664525, " + std::to_string(value) + "\n";
    }
};

// Goes down into both arms of each statement. Reorder cuts the text at lines that begin with Jump,
// so a structured construct left in it would have its halves moved apart.
void UseJumpsOnly(Block& block)
{
    for (Statement& statement : block) {
        statement.form = 1;
        UseJumpsOnly(statement.body);
        UseJumpsOnly(statement.otherwise);
    }
}

// All items go through it equally often. Behind the barrier, some go to the next round at once.
struct Loop
{
    // Rounds lie between 1 and 3. The mask skips has a single bit, tested in a lane's state after
    // the exchange, so lanes part on mixed values and not on their index.
    uint32_t rounds, skips;
    Block before, after;
};

// Builds one random kernel twice over: Text writes it as a program, Results computes what each
// item must end with. Both walk the same loops_, so a change to the shape of a round belongs in
// both. Text may draw again for Reorder, so a second call can give another order of blocks;
// Results draws nothing.
class JumpingKernel : Draws
{
public:
    explicit JumpingKernel(uint32_t seed)
        : Draws(seed), callsBarrier_(Below(3) == 0), isReordered_(Below(4) != 0)
    {
        for (uint32_t i = 0, count = 1 + Below(3); i < count; ++i) {
            // At most three loops draw from seeds 4 * seed to 4 * seed + 2, so kernels with
            // neighbouring seeds share no generator: seed 5 takes 20 to 22, seed 6 starts at 24.
            StatementGenerator generator(seed * 4 + i);
            // Braces evaluate their members from left to right. With a call's parentheses the
            // order of these draws would be open, and a seed could mean another kernel elsewhere.
            loops_.push_back({1 + Below(3), 1u << Below(32), generator.Block(Below(3)), generator.Block(1)});
            if (isReordered_) {
                UseJumpsOnly(loops_.back().before);
                UseJumpsOnly(loops_.back().after);
            }
        }
    }

    std::string Text()
    {
        // The same start as in Results: item 2 begins with 2 * 40503 + 12345 = 93351.
        std::string text = "MultiplyAddUInt r0.x = v0.x, 40503, 12345\n";
        for (uint32_t i = 0; i < loops_.size(); ++i) {
            const Loop& loop = loops_[i];
            Writer writer;
            writer.UseJumps(1000 * (i + 1));
            const std::string head = " #" + std::to_string(2 * i), end = " #" + std::to_string(2 * i + 1);
            // r7.x counts down before the body, so it is 0 in the last round and all lanes leave
            // right behind the exchange. In earlier rounds the lanes with the skip bit jump back
            // to the head at once, while the others run the block after it first. They must meet
            // again before the next exchange.
            text += "Move r7.x = " + std::to_string(loop.rounds) + "\nJumpTarget" + head +
                    "\nAddInt r7.x = r7.x, -1\n" + writer.Write(loop.before) +
                    (callsBarrier_ ? "Call #" + std::to_string(kFunction) + "\n" : kExchange) +
                    "JumpConditional.Zero r7.x" + end + "\nAnd r1.x = r0.x, " + std::to_string(loop.skips) +
                    "\nJumpConditional.NonZero r1.x" + head + "\n" + writer.Write(loop.after) + "Jump" +
                    head + "\nJumpTarget" + end + "\n";
        }
        // Must come before the lines below are added. The last block stays last, so the store that
        // follows is still what runs when the final loop has ended.
        text = isReordered_ ? Reorder(text) : text;
        text += "ShiftLeft r1.x = v0.x, 2\nStoreRaw u0.x = r1.x, r0.x\n";
        // The Return keeps lanes from running on into the function, which stands behind the end of
        // the kernel.
        if (callsBarrier_)
            text += "Return\nLabel #" + std::to_string(kFunction) + "\n" + kExchange + "Return";
        return text;
    }

    std::vector<uint32_t> Results() const
    {
        std::vector<Lane> lanes;
        for (uint32_t i = 0; i < kItems; ++i)
            lanes.push_back({i * 40503 + 12345});
        // Here round has the value that r7.x has after its decrement: for 3 rounds it is 2, 1, 0.
        for (const Loop& loop : loops_)
            for (uint32_t round = loop.rounds; round-- > 0;) {
                for (Lane& lane : lanes)
                    Follow(loop.before, lane);
                // The copy stands for shared memory behind the first barrier. Without it, item 1
                // would mix in the state that item 0 has only after its own mix.
                const std::vector<Lane> shared = lanes;
                // The kernel flips bit 2 of a byte address, which is bit 0 of the index: item 6
                // writes at 24 and reads at 28, from item 7. The number of items must stay even,
                // or the last one has no neighbour.
                for (uint32_t i = 0; i < kItems; ++i)
                    lanes[i].Mix(shared[i ^ 1].state);
                for (Lane& lane : lanes)
                    if (round != 0 && !lane.Has(loop.skips, 0))
                        Follow(loop.after, lane);
            }
        std::vector<uint32_t> results;
        for (const Lane& lane : lanes)
            results.push_back(lane.state);
        return results;
    }

private:
    // With the neighbour, which may be in another thread.
    static constexpr const char* kExchange = "ShiftLeft r1.x = v0.x, 2\n"
                                             "StoreRaw g0.x = r1.x, r0.x\n"
                                             "Synchronise.group.shared\n"
                                             "ExclusiveOr r1.x = r1.x, 4\n"
                                             "LoadRaw r1.x = r1.x, g0\n"
                                             "Synchronise.group.shared\n"
                                             "MultiplyAddUInt r0.x = r0.x, 1664525, r1.x\n";

    // The first and the last block stay.
    std::string Reorder(const std::string& text)
    {
        // A stretch of lines with one entry and one way on. The label names its entry, and next is
        // the label where control goes from its end, so parts can move without changing what runs.
        struct Part
        {
            std::string label, body, next;
        };
        std::vector<Part> parts;
        std::istringstream lines(text);
        bool isOpen = false;
        for (std::string line; std::getline(lines, line);) {
            const bool isTarget = line.starts_with("JumpTarget ");
            // A target opens a part even if the one before has no jump at its end. After a jump,
            // conditional or not, the next line opens one, too.
            if (!isOpen || isTarget) {
                // Made from the number of parts so far, so no two are alike. A target keeps its
                // own label, as jumps elsewhere name it; 11 is the length of "JumpTarget " with
                // its space.
                const std::string label = "#" + std::to_string(kFirstFreeLabel + parts.size());
                parts.push_back({isTarget ? line.substr(11) : label, "", ""});
            }
            // A conditional jump closes its part but stays in the body, since lanes that don't
            // take it go on to next. An unconditional one is dropped here and kept as next, to be
            // written again only where it is needed.
            isOpen = !line.starts_with("Jump") || isTarget;
            if (line.starts_with("Jump "))
                parts.back().next = line.substr(5);
            else if (!isTarget)
                parts.back().body += line + "\n";
        }
        // Has to happen before the shuffle, while the neighbour in the list is still the one that
        // control falls into.
        for (size_t i = 0; i + 1 < parts.size(); ++i)
            if (parts[i].next.empty())
                parts[i].next = parts[i + 1].label;
        // Swaps each place with one from 1 to i, so index 0, where the kernel starts, and the last
        // index are not touched. Even a single loop gives five parts or more, so the subtraction
        // can't wrap.
        for (size_t i = parts.size() - 2; i > 1; --i)
            std::swap(parts[i], parts[1 + Below(static_cast<uint32_t>(i))]);
        std::string reordered;
        for (size_t i = 0; i < parts.size(); ++i) {
            reordered += "JumpTarget " + parts[i].label + "\n" + parts[i].body;
            // Where the wanted part already stands right behind, control falls through and no jump
            // is written.
            if (i + 1 < parts.size() && parts[i].next != parts[i + 1].label)
                reordered += "Jump " + parts[i].next + "\n";
        }
        return reordered;
    }

    // Members are initialised in the order of these declarations, so callsBarrier_ takes the first
    // draw and isReordered_ the second. Swapping them changes the kernel of each seed.
    const bool callsBarrier_, isReordered_;
    std::vector<Loop> loops_;
};

TEST(OpenCLJumps, LeadToBarriersTogether)
{
    for (const uint32_t seed : Seeds(60, true)) {
        const KeptCalls kept = KeptCalls::Of(seed);
        JumpingKernel kernel(seed);
        const std::string text = kernel.Text();
        const std::vector<uint32_t> expected = kernel.Results();
        for (const uint32_t width : {8, 16, 32}) {
            // Dividing by 16 turns the widths 8, 16 and 32 into the indices 0, 1 and 2 out of 3.
            if (IsLeftOut(width / 16, 3, seed))
                continue;
            SCOPED_TRACE(testing::Message() << "kernel " << seed << ", width " << width << "\n" << text);
            // Family comes from the lowest bit and level from the rest, so six seeds in a row meet
            // all six pairs: 0 and 1 have level 0, 2 and 3 level 1, 4 and 5 level 2.
            KernelClient client(seed % 2 != 0 ? RenderCoreFamily::FamC : RenderCoreFamily::FamD);
            client.level = static_cast<OPTIMIZER_LEVEL>(seed / 2 % 3);
            client.kernel->SetRequiredSimdWidth(width);
            client.DeclareItems(kItems);
            client.kernel->DeclareRawSharedMemory(0, 4 * kItems, 4);
            client.kernel->DeclareTemporaryRegisters(14);
            client.Write(text);
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.mayCopyUndefined = true;
            if (const std::string failures = FailuresOf([&] { client.RunItems(kItems); }); !failures.empty())
                FAIL() << failures;
            for (uint32_t i = 0; i < kItems; ++i)
                ASSERT_EQ(client.Buffer(0).Dword(i), expected[i]) << i;
        }
    }
}

// Some lanes go round more often, and have the loop's last block behind what follows the loop.
TEST(OpenCLJumps, LeadToOperationsOfWholeThreadsTogether)
{
    constexpr uint32_t kCount = 64, kFirst = 1000;
    struct Row
    {
        const char* text; // r0 is the address of 16 items' numbers
        uint32_t (*expected)(uint32_t lane, uint32_t width);
    };
    // Both need whole threads. If the lanes that skip the loop went ahead alone, the mask at width
    // 16 would be 0x1111 and not 0xFFFF.
    constexpr Row kRows[] = {
        {"ReadBufferRun r3.x = r0.xy, u0", [](uint32_t lane, uint32_t) { return kFirst + lane; }},
        {"ActiveLaneMask r3.x =", [](uint32_t, uint32_t width) { return (1u << width) - 1; }},
    };
    for (const Row& row : kRows)
        ForEachClient(kCount, [&row](PointerClient& client) {
            // The shift in the second row is only defined for widths below 32, and a run of 16
            // numbers can't serve 32 lanes.
            if (client.family < RenderCoreFamily::FamC || client.kernelWidth == 32)
                return;
            SCOPED_TRACE(row.text);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareUAVRaw(1, false);
            // Items go round v0.x & 3 times, from none to three. All lanes of a thread compute the
            // same address in u0: items 16 to 31 get 1 << 6 = 64, the byte offset of number 16.
            client.Write("And r1.x = v0.x, 3\n"
                         "JumpTarget #1\n"
                         "JumpConditional.NonZero r1.x #2\n"
                         "ShiftRightLogical r2.x = v0.x, 4\n"
                         "ShiftLeft r2.x = r2.x, 6\n"
                         "AddressOf r0.xyzw = u0\n" +
                         AddOffset(client, "r2.x") + row.text +
                         "\nShiftLeft r2.x = v0.x, 2\n"
                         "AddressOf r0.xyzw = u1\n" +
                         AddOffset(client, "r2.x") +
                         "StoreElement u1.x = r0.xy, r3.x, 4\n"
                         "Return\n"
                         "JumpTarget #2\n"
                         "AddInt r1.x = r1.x, -1\n"
                         "Jump #1");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            std::vector<uint32_t> numbers(kCount);
            // Numbers repeat every 16 items, so the expected value depends on the lane alone,
            // whichever block of 16 the thread reads.
            for (uint32_t i = 0; i < kCount; ++i)
                numbers[i] = kFirst + i % 16;
            client.Bind(0, numbers);
            client.Bind(1, std::vector<uint32_t>(kCount));
            client.Run({1, 1, 1});
            const std::vector<uint32_t> results = client.Contents(1);
            for (uint32_t i = 0; i < kCount; ++i)
                ASSERT_EQ(results[i], row.expected(i % client.width, client.width)) << i;
        });
}

// Every second lane enters the loop behind its begin. A buffer says which element ends it.
TEST(OpenCLJumps, LeadIntoLoops)
{
    for (const RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t width : {8, 16, 32}) {
            SCOPED_TRACE(testing::Message()
                         << "generation " << static_cast<int>(family) << ", width " << width);
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.DeclareItems(kItems);
            client.kernel->DeclareConstantBuffer(0);
            client.kernel->DeclareTemporaryRegisters(4);
            client.kernel->DeclareIndexedTemporaryArray(0, 4);
            // Even lanes run five full rounds of 101, which makes 505. Odd ones miss the first
            // 100, so they get 1 + 4 * 101 = 405.
            client.Write(R"(
                Move x0[0] = 0
                Move x0[3] = 5
                Move r1.x = 0
                And r0.x = v0.x, 1
                JumpConditional.NonZero r0.x #1
                RepeatLoop
                    AddInt r1.x = r1.x, 100
                    JumpTarget #1
                    AddInt r1.x = r1.x, 1
                    AddInt x0[3].x = x0[3].x, -1
                EndRepeatLoop.Zero x0[cb0[0].y].x
                ShiftLeft r0.x = v0.x, 2
                StoreRaw u0.x = r0.x, r1.x)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            // The second dword is cb0[0].y, so the loop tests element 3. Element 0 holds 0 and
            // would end the loop after one round, which shows up as 101 or 1.
            client.units.surfaces[PlainLayout().stages[0].firstConstantBuffer] =
                Surface::Buffer({0, 3, 0, 0, 0, 0, 0, 0});
            client.RunItems(kItems);
            for (uint32_t i = 0; i < kItems; ++i)
                ASSERT_EQ(client.Buffer(0).Dword(i), i % 2 ? 405u : 505u) << i;
        }
}

// Even lanes leave the loop in its first round, odd ones in the second. What they see on their way out
// belongs to their round.
TEST(OpenCLJumps, LeaveLoopsRoundByRound)
{
    constexpr uint32_t kCount = 32, kEven = 0x55555555;
    struct Row
    {
        const char *begin, *arm, *end;
    };
    // The ways out differ: a jump out of a structured loop, a loop built from jumps alone, a
    // Break, and a jump that has another loop before it in the same arm.
    constexpr Row kRows[] = {
        {"Loop\nBreakConditional.Zero r1.x", "LaneBallot r1.z = r1.y\nJump #1", "EndLoop"},
        {"JumpTarget #2\nJumpConditional.Zero r1.x #1", "LaneBallot r1.z = r1.y\nJump #1", "Jump #2"},
        {"Loop", "LaneBallot r1.z = r1.y\nBreak", "EndLoop"},
        {"Loop\nBreakConditional.Zero r1.x",
         "Move r1.w = 3\nRepeatLoop\nAddInt r1.w = r1.w, -1\nEndRepeatLoop.NonZero r1.w\n"
         "LaneBallot r1.z = r1.y\nJump #1",
         "EndLoop"},
    };
    for (const Row& row : kRows)
        for (const RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD})
            for (const uint32_t width : {8, 16, 32}) {
                SCOPED_TRACE(testing::Message() << row.begin << "\n" << row.arm << "\nwidth " << width);
                KernelClient client(family);
                client.kernel->SetRequiredSimdWidth(width);
                client.DeclareItems(kCount);
                client.kernel->DeclareTemporaryRegisters(4);
                // r1.y is 1 in all lanes, so the ballot gives the mask of those that run it. Odd
                // lanes jump over the arm once, clear r0.x and take it in the next round. The
                // count in r1.x starts at 3 and is still above 0 by then, so it ends no loop.
                client.Write(std::string("And r0.x = v0.x, 1\nMove r1 = (3, 1, 0, 0)\n") + row.begin +
                             "\nAddInt r1.x = r1.x, -1\nJumpConditional.NonZero r0.x #0\n" + row.arm +
                             "\nJumpTarget #0\nMove r0.x = 0\n" + row.end +
                             "\nJumpTarget #1\nShiftLeft r2.x = v0.x, 2\nStoreRaw u0.x = r2.x, r1.z");
                ASSERT_EQ(client.Compile(), ErrorCode::Success);
                client.RunItems(kCount);
                for (uint32_t i = 0; i < kCount; ++i)
                    ASSERT_EQ(client.Buffer(0).Dword(i), kEven << i % 2 & ~0u >> (32 - width)) << i;
            }
}

// Clients may mark loops whose body runs once. Some of these end at the head of a second round.
TEST(OpenCLJumps, EndLoopsThatClientsMark)
{
    // The body runs once for odd items and not at all for even ones, as r0.x is v0.x & 1. Where
    // r0.x is cleared, it is the test at the head that stops the second round.
    constexpr const char* kLoops[] = {
        "WhileLoop.NonZero r0.x\n AddInt r1.x = r1.x, 5\n Move r0.x = 0\n EndWhileLoop",
        "CountedLoop r0.y = 0, r0.x, 1\n AddInt r1.x = r1.x, 5\n EndCountedLoop",
        "Loop\n BreakConditional.Zero r0.x\n AddInt r1.x = r1.x, 5\n Move r0.x = 0\n EndLoop",
        "RepeatLoop\n BreakConditional.Zero r0.x\n AddInt r1.x = r1.x, 5\n Move r0.x = 0\n EndLoop",
        "RepeatLoop\n BreakConditional.Zero r0.x\n AddInt r1.x = r1.x, 5\n EndRepeatLoop.Zero 0",
    };
    for (const char* loop : kLoops)
        for (const RenderCoreFamily family : kFamilies) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(family) << "\n" << loop);
            KernelClient client(family);
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(3);
            // Parsed into a list and not written to the client, so that each instruction can be
            // marked before the kernel takes it.
            const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
            ParseIL(std::string("And r0.x = v0.x, 1\nMove r1.x = v0.x\n") + loop +
                        "\nShiftLeft r2.x = v0.x, 2\nStoreRaw u0.x = r2.x, r1.x",
                    *program);
            for (uint32_t i = 0; i < program->GetInstructionCount(); ++i) {
                CShaderInstruction& il = *program->GetInstruction(i);
                il.SetIsSinglePassLoop(true); // counts on loops only
                ASSERT_EQ(client.kernel->AddInstruction(il, 0, 0), ErrorCode::Success);
            }
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.RunItems(kItems);
            for (uint32_t i = 0; i < kItems; ++i)
                ASSERT_EQ(client.Buffer(0).Dword(i), i + i % 2 * 5) << i;
        }
}

// A float chooses the case here: which one is only known when the switch has become a loop for its breaks.
TEST(OpenCLJumps, NeedNoLoopWhereTheirSwitchHasOneWay)
{
    for (const RenderCoreFamily family : kFamilies) {
        SCOPED_TRACE(static_cast<int>(family));
        KernelClient client(family);
        client.kernel->SetRequiredSimdWidth(16);
        client.DeclareItems(16);
        client.kernel->DeclareTemporaryRegisters(3);
        // The value 3 enters at Case 3, which has no Break and falls into Case 4. That one reads
        // back what was just stored, so the order of store and load counts as well.
        client.Write(R"(
            FloatToInt r0.x = 3.0
            Move r1.x = v0.x
            ShiftLeft r2.x = v0.x, 2
            Switch r0.x
            Case 1
                AddInt r1.x = r1.x, 5
                Break
            Case 3
                MultiplyAddUInt r1.x = r1.x, 3, 1
                StoreRaw u0.x = r2.x, r1.x
            Case 4
                LoadRaw r1.x = r2.x, u0
                AddInt r1.x = r1.x, 7
                StoreRaw u0.x = r2.x, r1.x
            EndSwitch)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        client.RunItems(16);
        EXPECT_EQ(client.Buffer(0).Dwords()[5], 5u * 3 + 1 + 7);
        // Only the Break in Case 1 asks for a loop, and that case is not taken, so no loop may be
        // left in the native code.
        for (const Instruction& native : DecodeAll(client.code, static_cast<Family>(family)))
            EXPECT_STRNE(native.name, "loop-end");
    }
}

} // namespace
} // namespace OXA::TestTools
