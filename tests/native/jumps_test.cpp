#include "ir/classes/control/label.h"
#include "ir/emit/emit_helpers.h"

#include "shared/emission.h"
#include "shared/kernel/thread.h"
#include "shared/plain_instruction.h"
#include "shared/platform.h"

#include <numeric>

namespace OXA {
namespace {

using TestTools::Emission;
using TestTools::kFamilies;
using TestTools::PlainInstruction;
using enum RenderCoreFamily;
using enum NativeOpcode;

// A kernel without IR: the instruction only says how many channels run.
struct Kernel : Emission
{
    explicit Kernel(RenderCoreFamily family)
        : Emission(family), ir(MakePooled<PlainInstruction>(pool, *this, IROpcode::Vec4Add, 8)),
          emit(emitter, *ir)
    {
    }

    ErrorCode WriteDistances() { return code.WriteDistances(GenerationOf(platform), limits); }
    ErrorCode Resolve()
    {
        const ErrorCode status = code.BindLabels();
        return Ok(status) ? WriteDistances() : status;
    }

    uint32_t Label()
    {
        const uint32_t label = emit.NewLabel();
        emit.MarkLabel(label);
        return label;
    }
    void Compare(uint32_t flag, ConditionModifier condition, uint32_t reg, const NativeOperand& value)
    {
        emit.Op(NativeOpcode::Compare, NativeType::S32)
            .Condition(condition, flag)
            .Dst(emit.Null())
            .Src(GeneralRegister(reg))
            .Src(value);
    }
    void Add(uint32_t reg, uint32_t value)
    {
        emit.Op(NativeOpcode::Add, NativeType::S32)
            .Dst(GeneralRegister(reg))
            .Src(GeneralRegister(reg))
            .Src(Immediate(value));
    }
    void Nops(uint32_t count)
    {
        for (uint32_t i = 0; i < count; ++i)
            emit.SetUp(NoOperation, NativeType::U32, 1);
    }

    RefPtr<PlainInstruction> ir;
    EmitContext emit;
};

// Each lane counts from its own start to its own limit, skips every fourth number and stops early at
// a sum of 100.
uint32_t Expected(uint32_t start, uint32_t limit)
{
    uint32_t sum = 0;
    for (uint32_t i = start; i < limit;) {
        ++i;
        if (i % 4 == 0)
            continue;
        if (i % 2 == 1)
            sum += 10;
        else if ((sum += 1) > 100)
            break;
    }
    return sum;
}

void EmitLoop(Kernel& kernel)
{
    constexpr uint32_t kIndex = 2, kSum = 3, kLimit = 4, kBits = 5;
    EmitContext& emit = kernel.emit;
    const uint32_t next = emit.NewLabel(), end = emit.NewLabel();
    const uint32_t top = kernel.Label();
    kernel.Compare(0, ConditionModifier::GreaterEqual, kIndex, GeneralRegister(kLimit));
    emit.Op(LoopBreak, NativeType::U32).If(0).Jump(next).Update(end);
    kernel.Add(kIndex, 1);
    emit.Op(And, NativeType::U32).Dst(GeneralRegister(kBits)).Src(GeneralRegister(kIndex)).Src(Immediate(3));
    kernel.Compare(0, ConditionModifier::Equal, kBits, Immediate(0));
    emit.Op(LoopContinue, NativeType::U32).If(0).Jump(next).Update(next);

    emit.Op(And, NativeType::U32).Dst(GeneralRegister(kBits)).Src(GeneralRegister(kIndex)).Src(Immediate(1));
    kernel.Compare(1, ConditionModifier::NotEqual, kBits, Immediate(0));
    const uint32_t otherwise = emit.NewLabel(), joined = emit.NewLabel(), behind = emit.NewLabel();
    emit.Op(If, NativeType::U32).If(1).Jump(otherwise).Update(joined);
    kernel.Add(kSum, 10);
    emit.Op(Else, NativeType::U32).Jump(joined).Update(joined);
    emit.MarkLabel(otherwise);
    kernel.Add(kSum, 1);
    kernel.Compare(0, ConditionModifier::Greater, kSum, Immediate(100));
    emit.Op(LoopBreak, NativeType::U32).If(0).Jump(joined).Update(end);
    emit.MarkLabel(joined);
    emit.Op(EndIf, NativeType::U32).Jump(behind);
    emit.MarkLabel(behind);

    emit.MarkLabel(next);
    emit.Op(LoopEnd, NativeType::U32).Jump(top);
    emit.MarkLabel(end);
}

enum class Moves
{
    Nothing,
    Some,
    All, // and branches skip what is inserted
};

TEST(Jumps, LanesFindTheirWayThroughNestedBlocks)
{
    constexpr uint32_t kStarts[] = {0, 1, 2, 3, 4, 5, 1, 7};
    constexpr uint32_t kLimits[] = {0, 3, 4, 9, 9, 30, 100, 90};
    for (const RenderCoreFamily family : kFamilies)
        for (const Moves moves : {Moves::Nothing, Moves::Some, Moves::All}) {
            SCOPED_TRACE(testing::Message()
                         << static_cast<uint32_t>(family) << ", moves " << static_cast<uint32_t>(moves));
            Kernel kernel(family);
            kernel.Nops(3);
            EmitLoop(kernel);
            ASSERT_EQ(kernel.emit.Status(), ErrorCode::Success);
            ASSERT_EQ(kernel.Resolve(), ErrorCode::Success);
            if (moves != Moves::Nothing) {
                std::vector<uint32_t> places{0, 3, 5, 9, 12, 14, 15, 19};
                if (moves == Moves::All) {
                    places.resize(kernel.code.Count());
                    std::iota(places.begin(), places.end(), 0);
                }
                const SNativeInstruction nop = kernel.code.Instructions()[0];
                ASSERT_EQ(kernel.code.InsertBefore(places, nop, moves == Moves::All), ErrorCode::Success);
                ASSERT_EQ(kernel.WriteDistances(), ErrorCode::Success);
            }
            const auto bytes = std::as_bytes(kernel.code.Instructions());
            TestTools::NativeThread thread({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()},
                                           static_cast<TestTools::Family>(family));
            thread.SetRegister(2, kStarts);
            thread.SetRegister(3, std::vector<uint32_t>(8));
            thread.SetRegister(4, kLimits);
            thread.RunTo(static_cast<uint32_t>(bytes.size()));
            for (uint32_t lane = 0; lane < 8; ++lane)
                EXPECT_EQ(thread.Register(3)[lane], Expected(kStarts[lane], kLimits[lane]))
                    << "lane " << lane;
            EXPECT_TRUE(thread.notes.empty()) << thread.notes[0];
        }
}

// The distance fields of one branch that stands behind one instruction and names a label two
// instructions further on.
TEST(Jumps, EveryGenerationCountsInItsOwnUnits)
{
    struct Distances
    {
        uint32_t update, jump; // words 2 and 3
    };
    struct Case
    {
        NativeOpcode opcode;
        Distances expected[4]; // by generation
    };
    for (const Case& c : {
             Case{Jump, {{0, 2}, {0, 16}, {0, 16}, {0, 16}}}, // from the next instruction
             Case{Call, {{0, 4}, {0, 32}, {0, 32}, {0, 32}}},
             Case{Branch, {{0, 4 | 4 << 16}, {0, 4 | 4 << 16}, {32, 32}, {32, 32}}},
             Case{Move, {{0, 2 | 2 << 16}, {0, 16}, {0, 16}, {0, 16}}}, // loads it for the next instruction
         })
        for (uint32_t i = 0; i < 4; ++i) {
            SCOPED_TRACE(testing::Message() << "opcode " << static_cast<uint32_t>(c.opcode) << ", " << i);
            Kernel kernel(kFamilies[i]);
            kernel.Nops(1);
            const uint32_t label = kernel.emit.NewLabel();
            kernel.emit.Op(c.opcode, NativeType::U32)
                .Jump(label)
                .Update(c.opcode == Branch ? label : kNoLabel);
            kernel.Nops(1);
            kernel.emit.MarkLabel(label);
            kernel.Nops(1);
            ASSERT_EQ(kernel.Resolve(), ErrorCode::Success);
            const SNativeInstruction& branch = kernel.code.Instructions()[1];
            EXPECT_EQ(branch.word[3], c.expected[i].jump);
            EXPECT_EQ(i < 2 ? 0 : branch.word[2], c.expected[i].update);
        }
}

TEST(Jumps, LabelsOfTheIRHaveAnyNumber)
{
    for (const uint32_t number : {0u, 0x10001u, 0x7FFFFFFFu}) {
        Kernel kernel(FamA);
        const RefPtr<CIRInstruction> label = CreateLabel(kernel, number);
        kernel.emit.Op(EndIf, NativeType::U32).Jump(number);
        kernel.Nops(1);
        ASSERT_EQ(label->EmitNativeCode(kernel.emitter), ErrorCode::Success);
        kernel.Label(); // one of the emitters' own at the same place
        kernel.Nops(1);
        ASSERT_EQ(kernel.Resolve(), ErrorCode::Success);
        EXPECT_EQ(kernel.code.Instructions()[0].word[3], 4u);
    }
}

TEST(Jumps, BadOnesFail)
{
    const auto status = [](RenderCoreFamily family, auto emit) {
        Kernel kernel(family);
        emit(kernel);
        return kernel.Resolve();
    };
    EXPECT_EQ(status(FamC, [](Kernel& k) { k.emit.Op(EndIf, NativeType::U32).Jump(5); }), ErrorCode::Failure);
    // A loop exit must name the place behind a loop's end.
    EXPECT_EQ(status(FamC,
                     [](Kernel& k) {
                         const uint32_t label = k.Label();
                         k.emit.Op(LoopBreak, NativeType::U32).Jump(label).Update(label);
                         k.Nops(3);
                     }),
              ErrorCode::Failure);
    for (const uint32_t between : {16380u, 16390u}) {
        const auto far = [&](Kernel& k) {
            const uint32_t label = k.Label();
            k.Nops(between);
            k.emit.Op(EndIf, NativeType::U32).Jump(label);
        };
        EXPECT_EQ(status(FamB, far), between < 16384 ? ErrorCode::Success : ErrorCode::Failure);
        EXPECT_EQ(status(FamD, far), ErrorCode::Success);
    }
    // A distance that the next instruction takes from a register has a sign, too.
    for (const uint32_t between : {16383u, 16384u}) {
        const auto far = [&](Kernel& k) {
            const uint32_t label = k.emit.NewLabel();
            k.emit.Op(Move, NativeType::U32).Jump(label);
            k.Nops(between); // it counts from the first of them
            k.emit.MarkLabel(label);
            k.Nops(1);
        };
        EXPECT_EQ(status(FamA, far), between < 16384 ? ErrorCode::Success : ErrorCode::Failure);
        EXPECT_EQ(status(FamB, far), ErrorCode::Success);
    }
}

} // namespace
} // namespace OXA
