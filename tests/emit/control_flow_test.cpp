#include "ir/classes/control/label.h"
#include "ir/emit_helpers.h"
#include "native/finishing.h"
#include "shared/emission.h"
#include "shared/kernel/targets.h"
#include "shared/plain_instruction.h"

#include <gmock/gmock.h>

#include <random>

namespace OXA {
namespace {

using TestTools::Emission;
using enum IROpcode;
using enum RenderCoreFamily;

constexpr RenderCoreFamily kFamilies[] = {FamA, FamB, FamC, FamD};

// A kernel whose flow is IR instructions; what it computes between them is a state for each lane.
struct Kernel : Emission
{
    explicit Kernel(RenderCoreFamily family, uint32_t width = 8)
        : Kernel(family, width, TestTools::LimitsOf(family))
    {
    }
    Kernel(RenderCoreFamily family, uint32_t width, const SExecutionLimits& limits)
        : Emission(family, limits), width(width),
          plain(MakePooled<TestTools::PlainInstruction>(pool, *this, Vec4Add, width)), emit(emitter, *plain)
    {
    }

    void Place(uint32_t label)
    {
        ASSERT_EQ(CreateLabel(*this, label)->EmitNativeCode(emitter), ErrorCode::Success);
    }
    void Flow(IROpcode opcode, std::initializer_list<uint32_t> labels = {}, bool inverse = false)
    {
        const RefPtr<CIRInstruction> ir = CreateInstruction(*this, opcode, width, {});
        ASSERT_TRUE(ir);
        ASSERT_EQ(ir->SourceCount(), labels.size());
        uint32_t source = 0;
        for (const uint32_t label : labels)
            ir->Source(source++).MakeImmediate(label);
        if (ir->ExtraSourceCount() != 0)
            ir->ExtraSource(0).reg = kFlag;
        ir->SetPredicateInverse(inverse, 0);
        ASSERT_EQ(ir->EmitNativeCode(emitter), ErrorCode::Success);
    }

    // state = (state ^ state >> 3) + value
    void Mix(uint32_t value)
    {
        for (uint32_t i = 0; i < filling; ++i)
            emit.SetUp(NativeOpcode::NoOperation, NativeType::U32, 1);
        Step(NativeOpcode::ShiftRight, kScratch, kState, Immediate(3));
        Step(NativeOpcode::Xor, kState, kState, Register(kScratch));
        Step(NativeOpcode::Add, kState, kState, Immediate(value));
    }
    // The flag tells for each lane whether the state has one of the bits.
    void Test(uint32_t bits)
    {
        Step(NativeOpcode::And, kScratch, kState, Immediate(bits));
        Compare(ConditionModifier::NotEqual, kScratch, 0);
    }
    void Compare(ConditionModifier condition, uint32_t reg, uint32_t value)
    {
        emit.Op(NativeOpcode::Compare, NativeType::U32)
            .Condition(condition, kFlag)
            .Dst(emit.Null())
            .Src(Register(reg))
            .Src(Immediate(value));
    }
    void Step(NativeOpcode opcode, uint32_t to, uint32_t from, const NativeOperand& operand)
    {
        emit.Op(opcode, NativeType::U32).Dst(Register(to)).Src(Register(from)).Src(operand);
    }
    void Set(uint32_t reg, uint32_t value)
    {
        emit.Op(NativeOpcode::Move, NativeType::U32).Dst(Register(reg)).Src(Immediate(value));
    }
    // Values of the test take two registers each.
    static NativeOperand Register(uint32_t value) { return GeneralRegister(2 * value); }

    // The states at the end.
    std::vector<uint32_t> Run(const std::vector<uint32_t>& states)
    {
        EXPECT_EQ(emit.Status(), ErrorCode::Success);
        emit.Send(MessageTarget::ThreadEnd, 0x82000010, {127, 1}).NoMask();
        if (FinishCode(emitter, {}) != ErrorCode::Success) {
            ADD_FAILURE();
            return {};
        }
        const auto bytes = std::as_bytes(code.Instructions());
        TestTools::NativeThread thread({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()},
                                       static_cast<TestTools::Family>(platform.renderCore),
                                       TestTools::ThreadEnd, width == 16 ? 0xFFFF : 0xFF);
        thread.SetRegister(2 * kState, states);
        thread.SetRegister(127, std::vector<uint32_t>(8));
        thread.Run();
        EXPECT_THAT(thread.notes, testing::IsEmpty());
        std::vector<uint32_t> results;
        for (uint32_t i = 0; i < width / 8; ++i)
            for (const uint32_t value : thread.Register(2 * kState + i))
                results.push_back(value);
        return results;
    }

    static constexpr uint32_t kFlag = 1, kState = 1, kScratch = 2, kFirstCounter = 3;

    const uint32_t width;
    uint32_t filling = 0; // instructions that make it longer
    RefPtr<TestTools::PlainInstruction> plain;
    EmitContext emit;
};

uint32_t Mixed(uint32_t state, uint32_t value) { return (state ^ state >> 3) + value; }

std::vector<uint32_t> Lanes(uint32_t width, uint32_t seed)
{
    std::vector<uint32_t> states(width);
    for (uint32_t lane = 0; lane < width; ++lane)
        states[lane] = (lane + 1) * 0x9E3779B9u ^ seed * 0x85EBCA6Bu;
    return states;
}

// --- Structured programs

struct Statement
{
    enum Kind
    {
        kMix,
        kIf,
        kLoop,
        kBreak,
        kContinue,
    };
    Kind kind;
    uint32_t value = 0; // what to mix in, or the bits to test; 0: always
    bool inverse = false;
    bool hasElse = false;
    std::vector<Statement> body = {};
    std::vector<Statement> otherwise = {};
};

class Generator
{
public:
    explicit Generator(uint32_t seed) : random_(seed) {}

    std::vector<Statement> Block(uint32_t depth, bool inLoop)
    {
        std::vector<Statement> block;
        for (uint32_t i = 0, count = 1 + Below(4); i < count; ++i) {
            block.push_back({Statement::kMix, Below(UINT32_MAX)});
            const auto kind = static_cast<Statement::Kind>(Below(inLoop ? 5 : 3));
            if (depth == 0 && (kind == Statement::kIf || kind == Statement::kLoop))
                continue;
            Statement statement{kind,
                                kind == Statement::kLoop ? 1 + Below(4) : 1u << Below(32) | 1u << Below(32)};
            statement.inverse = Below(2);
            if (kind == Statement::kIf || kind == Statement::kLoop)
                statement.body = Block(depth - 1, inLoop || kind == Statement::kLoop);
            if (kind == Statement::kIf && Below(2)) {
                statement.hasElse = true;
                statement.otherwise = Block(depth - 1, inLoop);
            }
            const bool jumps = kind == Statement::kBreak || kind == Statement::kContinue;
            if (jumps && Below(4) == 0)
                statement.value = 0;
            block.push_back(statement);
            if (statement.value == 0 && jumps)
                break;
        }
        return block;
    }

private:
    uint32_t Below(uint32_t limit) { return static_cast<uint32_t>(random_() % limit); }

    std::mt19937 random_;
};

// What the program means to one lane. Returns the jump that left the block.
Statement::Kind Follow(const std::vector<Statement>& block, uint32_t& state)
{
    for (const Statement& s : block) {
        const bool holds = s.value == 0 || ((state & s.value) != 0) != s.inverse;
        Statement::Kind left = Statement::kMix;
        switch (s.kind) {
        case Statement::kMix:
            state = Mixed(state, s.value);
            break;
        case Statement::kIf:
            left = Follow(holds ? s.body : s.otherwise, state);
            break;
        case Statement::kLoop:
            for (uint32_t i = 0; i < s.value; ++i)
                if (Follow(s.body, state) == Statement::kBreak)
                    break;
            break;
        default:
            left = holds ? s.kind : Statement::kMix;
        }
        if (left != Statement::kMix)
            return left;
    }
    return Statement::kMix;
}

// Writes the program as translation does: a label stands behind the instruction that closes its block,
// and jumps out of a loop name the end of the innermost block first.
class Writer
{
public:
    explicit Writer(Kernel& kernel) : kernel_(kernel) {}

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
        if (s.hasElse) {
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
        const uint32_t counter = Kernel::kFirstCounter + static_cast<uint32_t>(loops_.size());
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

    Kernel& kernel_;
    uint32_t labels_ = 0;
    std::vector<uint32_t> blocks_;
    std::vector<Loop> loops_;
};

void Check(Kernel& kernel, const std::vector<Statement>& program, uint32_t seed = 0)
{
    Writer(kernel).Write(program);
    std::vector<uint32_t> states = Lanes(kernel.width, seed);
    const std::vector<uint32_t> results = kernel.Run(states);
    for (uint32_t& state : states)
        Follow(program, state);
    EXPECT_EQ(results, states) << "family " << static_cast<uint32_t>(kernel.platform.renderCore) << ", width "
                               << kernel.width << ", program " << seed;
}

TEST(ControlFlow, LanesGoTheirOwnWaysThroughAnyProgram)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t width : {8u, 16u})
            for (uint32_t seed = 0; seed < 100 && !testing::Test::HasFailure(); ++seed) {
                Kernel kernel(family, width);
                Check(kernel, Generator(seed).Block(3, false), seed);
            }
}

// As if the distance fields were much shorter than they are.
TEST(ControlFlow, CodeMovesWhereBranchesReachTooFar)
{
    for (const RenderCoreFamily family : kFamilies)
        for (uint32_t seed = 0; seed < 100 && !testing::Test::HasFailure(); ++seed) {
            Kernel whole(family);
            whole.filling = 20;
            Check(whole, Generator(seed).Block(3, false), seed);

            SExecutionLimits limits;
            const uint32_t reach = whole.code.Count() / 5;
            limits.maxJumpDistance = static_cast<int32_t>(reach * (family < FamC ? 2 : 16));
            limits.minJumpDistance = -limits.maxJumpDistance;
            Kernel kernel(family, 8, limits);
            kernel.filling = whole.filling;
            Check(kernel, Generator(seed).Block(3, false), seed);
        }
}

TEST(ControlFlow, KernelsMayBeLongerThanTheirDistanceFields)
{
    const Statement mix{Statement::kMix, 11}, leave{Statement::kBreak, 5};
    const Statement choice{Statement::kIf, 3, true, true, {mix}, {mix, leave}};
    for (const RenderCoreFamily family : kFamilies) {
        Kernel kernel(family);
        kernel.filling = 17000;
        Check(kernel, {{Statement::kLoop, 3, false, false, {mix, choice, mix}}});
        EXPECT_GT(kernel.code.Count(), 65536u);
    }
}

} // namespace
} // namespace OXA
