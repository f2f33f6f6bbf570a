#include "ir/classes/control/control_flow.h"

#include "emit/flow_kernel.h"
#include "shared/branch_reach.h"
#include "shared/branching_program.h"
#include "shared/platform.h"
#include "shared/random_programs.h"

#include <random>

namespace OXA {
namespace {

using TestTools::Emission;
using TestTools::FlowKernel;
using TestTools::kFamilies;
using TestTools::Lanes;
using TestTools::Mixed;
using TestTools::Statement;
using TestTools::StatementGenerator;
using enum IROpcode;
using enum RenderCoreFamily;

// --- Structured programs

struct Lane
{
    uint32_t value;

    void Mix(uint32_t with) { value = Mixed(value, with); }
    bool Has(uint32_t bits, uint32_t) const { return value & bits; }
};

// Writes the program as translation does: a label stands behind the instruction that closes its block,
// and jumps out of a loop name the end of the innermost block first.
class Writer
{
public:
    explicit Writer(FlowKernel& kernel) : kernel_(kernel) {}

    void Write(const std::vector<Statement>& block)
    {
        for (const Statement& s : block)
            switch (s.kind) {
            case Statement::kMix:
                kernel_.Mix(s.value);
                break;
            case Statement::kIf:
                WriteIf(s);
                break;
            case Statement::kLoop:
                WriteLoop(s);
                break;
            case Statement::kBreak:
                WriteJump(s, LoopBreak, LoopBreakConditional, loops_.back().exit);
                break;
            case Statement::kContinue:
                WriteJump(s, LoopContinue, LoopContinueConditional, loops_.back().next);
                break;
            }
    }

private:
    struct Loop
    {
        uint32_t next, exit;
        size_t blocks;
    };

    void WriteIf(const Statement& s)
    {
        const uint32_t end = labels_++;
        blocks_.push_back(labels_++);
        kernel_.Test(s.value);
        kernel_.Flow(If, {blocks_.back(), end}, s.inverse);
        Write(s.body);
        if (!s.otherwise.empty()) {
            const uint32_t otherwise = std::exchange(blocks_.back(), labels_++);
            kernel_.Flow(Else, {blocks_.back()});
            kernel_.Place(otherwise);
            Write(s.otherwise);
        }
        kernel_.Place(blocks_.back());
        blocks_.pop_back();
        kernel_.Place(end);
        if (blocks_.empty()) {
            kernel_.Flow(EndIf, {labels_});
            kernel_.Place(labels_++);
        } else {
            kernel_.Flow(EndIf, {blocks_.back()});
        }
    }

    void WriteLoop(const Statement& s)
    {
        const uint32_t head = labels_++;
        const uint32_t counter = FlowKernel::kFirstCounter + static_cast<uint32_t>(loops_.size());
        kernel_.Set(counter, 0);
        blocks_.push_back(labels_++);
        loops_.push_back({labels_++, labels_++, blocks_.size()});
        kernel_.Flow(LoopStart);
        kernel_.Place(head);
        kernel_.Compare(ConditionModifier::Equal, counter, s.value);
        kernel_.Flow(LoopBreakConditional, {loops_.back().exit, loops_.back().exit});
        kernel_.Step(NativeOpcode::Add, counter, counter, Immediate(1));
        Write(s.body);
        kernel_.Place(blocks_.back());
        kernel_.Place(loops_.back().next);
        kernel_.Flow(LoopEnd, {head});
        kernel_.Place(loops_.back().exit);
        loops_.pop_back();
        blocks_.pop_back();
    }

    void WriteJump(const Statement& s, IROpcode always, IROpcode conditional, uint32_t target)
    {
        const uint32_t inner = loops_.back().blocks == blocks_.size() ? target : blocks_.back();
        if (s.value != 0)
            kernel_.Test(s.value);
        kernel_.Flow(s.value != 0 ? conditional : always, {inner, target}, s.value != 0 && s.inverse);
    }

    FlowKernel& kernel_;
    uint32_t labels_ = 0;
    std::vector<uint32_t> blocks_;
    std::vector<Loop> loops_;
};

void Check(FlowKernel& kernel, const std::vector<Statement>& program, uint32_t seed = 0)
{
    Writer(kernel).Write(program);
    std::vector<uint32_t> states = Lanes(kernel.width, seed);
    const std::vector<uint32_t> results = kernel.Run(states);
    for (uint32_t& state : states) {
        Lane lane{state};
        Follow(program, lane);
        state = lane.value;
    }
    EXPECT_EQ(results, states) << "family " << static_cast<uint32_t>(kernel.platform.renderCore) << ", width "
                               << kernel.width << ", program " << seed;
}

TEST(ControlFlow, LanesGoTheirOwnWaysThroughAnyProgram)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t width : {8u, 16u})
            for (const uint32_t seed : TestTools::Seeds(40)) {
                FlowKernel kernel(family, width);
                Check(kernel, StatementGenerator(seed).Block(3), seed);
            }
}

// As if the distance fields were much shorter than they are.
TEST(ControlFlow, CodeMovesWhereBranchesReachTooFar)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t seed : TestTools::Seeds(40)) {
            FlowKernel whole(family);
            whole.filling = 20;
            Check(whole, StatementGenerator(seed).Block(3), seed);

            SExecutionLimits limits;
            const uint32_t reach = whole.code.Count() / 12;
            TestTools::LimitBranches(limits, family, reach);
            FlowKernel kernel(family, 8, limits);
            kernel.filling = whole.filling;
            Check(kernel, StatementGenerator(seed).Block(3), seed);
        }
}

// Each block is longer than branches reach, but for the innermost ones.
TEST(ControlFlow, BlocksNestDeeperThanBranchesReach)
{
    const Statement mix{Statement::kMix, 11}, leave{Statement::kBreak, 3 << 7};
    std::vector<Statement> program = {mix};
    for (uint32_t depth = 0; depth < 80; ++depth) {
        const uint32_t bits = 0x7F << depth % 8;
        program = depth % 4 == 0   ? std::vector{mix, Statement{Statement::kIf, bits, false, program}, mix}
                  : depth % 4 == 1 ? std::vector{Statement{Statement::kIf, bits, true, {mix}, program}, mix}
                  : depth % 4 == 2
                      ? std::vector{Statement{Statement::kIf, bits, false, program, {mix}}}
                      : std::vector{Statement{Statement::kLoop, 1 + depth % 8 / 7, false, program}};
        if (depth % 4 == 3) {
            program[0].body.insert(program[0].body.begin(), {mix, leave});
            program[0].body.push_back(mix);
        }
    }
    for (const RenderCoreFamily family : kFamilies) {
        SExecutionLimits limits;
        TestTools::LimitBranches(limits, family, 60);
        FlowKernel kernel(family, 8, limits);
        Check(kernel, program);
        EXPECT_GT(kernel.code.Count(), 600u);
    }
}

// The lanes that enter a block under a flag.
std::vector<bool> Enter(FlowKernel& kernel, const std::vector<bool>& flags, void (*change)(CIRControlFlow&))
{
    std::vector<uint32_t> states(flags.begin(), flags.end());
    kernel.Test(1);
    kernel.Add<CIRControlFlow>(kernel.width == 16 ? "If(16) = L1, L1; r1" : "If = L1, L1; r1", change);
    kernel.Set(FlowKernel::kState, 2);
    kernel.Place(1);
    kernel.Flow(EndIf, {2});
    kernel.Place(2);
    std::vector<bool> entered;
    for (const uint32_t state : kernel.Run(states))
        entered.push_back(state == 2);
    return entered;
}

TEST(ControlFlow, Vec4BlocksFollowTheirFlagsOrOneComponent)
{
    const std::vector<bool> flags = {true, false, true, false, false, true, true, false};
    for (const RenderCoreFamily family : kFamilies) {
        FlowKernel each(family), second(family);
        EXPECT_EQ(Enter(each, flags, [](CIRControlFlow& ir) { ir.isVec4 = true; }), flags);
        EXPECT_EQ(Enter(second, flags,
                        [](CIRControlFlow& ir) {
                            ir.isVec4 = true;
                            ir.ExtraSource(0).swizzle = ReplicateSwizzle(1);
                        }),
                  std::vector<bool>({false, false, false, false, true, true, true, true}));
    }
}

// A pass that adds the second arm later names the label behind the block.
TEST(ControlFlow, AnElseForAllLanesAlikeEndsInFrontOfItsLabel)
{
    FlowKernel kernel(FamC);
    kernel.Add<CIRInstruction>("Else = L1", [](CIRInstruction& ir) { ir.uniformity = kUniform; });
    kernel.Mix(5);
    const uint32_t end = kernel.code.Count();
    kernel.Flow(EndIf, {1});
    kernel.Place(1);
    ASSERT_EQ(kernel.code.BindLabels(), ErrorCode::Success);
    ASSERT_EQ(kernel.code.WriteDistances(kernel.emitter.GetGeneration(), kernel.limits), ErrorCode::Success);
    EXPECT_EQ(kernel.code.Instructions()[0].word[3], end * sizeof(SNativeInstruction));
}

// Labels 1 to 3 are joins, and each jump names the next one behind it first.
TEST(ControlFlow, NewerGenerationsJumpToAnyLabel)
{
    constexpr uint32_t kCounter = FlowKernel::kFirstCounter;
    for (const RenderCoreFamily family : {FamC, FamD}) {
        FlowKernel kernel(family);
        kernel.Set(kCounter, 0);
        kernel.Place(1);
        kernel.Flow(GotoJoin, {2});
        kernel.Mix(5);
        kernel.Test(8);
        kernel.Flow(GotoConditional, {2, 2}, true);
        kernel.Mix(7);
        kernel.Step(NativeOpcode::Add, kCounter, kCounter, Immediate(1));
        kernel.Compare(ConditionModifier::Equal, kCounter, 3);
        kernel.Flow(GotoConditional, {2, 4}, true);
        kernel.Place(2);
        kernel.Flow(GotoJoin, {3});
        kernel.Test(16);
        kernel.Add<CIRControlFlow>("GotoConditional = L3, L1; r1",
                                   [](CIRControlFlow& ir) { ir.jumpsBack = true; });
        kernel.Place(3);
        kernel.Flow(GotoJoin, {4});
        kernel.Mix(11);
        kernel.Flow(Goto, {4, 4});
        kernel.Mix(13);
        kernel.Place(4);
        kernel.Flow(GotoJoin, {5});
        kernel.Place(5);

        std::vector<uint32_t> states = Lanes(8, 5);
        const std::vector<uint32_t> results = kernel.Run(states);
        for (uint32_t& state : states) {
            uint32_t counter = 0;
            do {
                state = Mixed(state, 5);
                if (!(state & 8)) {
                    state = Mixed(state, 7);
                    ++counter;
                }
            } while (counter < 3 && (state & 16));
            if (counter < 3)
                state = Mixed(state, 11);
        }
        EXPECT_EQ(results, states);
    }
    Emission old(FamB);
    EXPECT_FALSE(CreateInstruction(old, Goto, 8, {}));
}

TEST(ControlFlow, KernelsMayBeLongerThanTheirDistanceFields)
{
    const Statement mix{Statement::kMix, 11}, leave{Statement::kBreak, 5};
    const Statement choice{Statement::kIf, 3, true, {mix}, {mix, leave}};
    for (const RenderCoreFamily family : kFamilies) {
        FlowKernel kernel(family);
        kernel.filling = 17000;
        Check(kernel, {{Statement::kLoop, 3, false, {mix, choice, mix}}});
        EXPECT_GT(kernel.code.Count(), 65536u);
    }
}

} // namespace
} // namespace OXA
