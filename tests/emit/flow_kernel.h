// Kernels whose flow is IR instructions, with something for each lane to compute in between.
#pragma once

#include "ir/classes/control/label.h"
#include "ir/emit/emit_helpers.h"
#include "native/finishing.h"
#include "shared/emission.h"
#include "shared/ir_program_text.h"
#include "shared/kernel/rules.h"
#include "shared/kernel/thread.h"
#include "shared/plain_instruction.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {

// Its state is one value a lane.
struct FlowKernel : Emission
{
    explicit FlowKernel(RenderCoreFamily family, uint32_t width = 8)
        : FlowKernel(family, width, LimitsOf(family))
    {
    }
    FlowKernel(RenderCoreFamily family, uint32_t width, const SExecutionLimits& limits)
        : Emission(family, limits), width(width),
          plain(MakePooled<PlainInstruction>(pool, *this, IROpcode::Vec4Add, width)), emit(emitter, *plain)
    {
    }

    // Blocks end where others may begin.
    void EndBlock() { ASSERT_EQ(code.EndBlock(), ErrorCode::Success); }
    void Place(uint32_t label)
    {
        EndBlock();
        ASSERT_EQ(CreateLabel(*this, label)->EmitNativeCode(emitter), ErrorCode::Success);
    }
    // As ParseInstruction reads them; fields of its class may be set before the emission.
    template <class Kind>
    void Add(std::string_view instruction, void (*change)(Kind&))
    {
        const RefPtr<CIRInstruction> ir = ParseInstruction(*this, instruction);
        ASSERT_TRUE(ir) << instruction;
        change(static_cast<Kind&>(*ir));
        ASSERT_EQ(ir->EmitNativeCode(emitter), ErrorCode::Success) << instruction;
        EndBlock();
    }
    void Add(std::string_view instruction)
    {
        Add<CIRInstruction>(instruction, [](CIRInstruction&) {});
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
        EndBlock();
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
        Finish();
        return Execute(states);
    }
    void Finish(const FinishingSteps& steps = {.schedules = true})
    {
        ASSERT_EQ(emit.Status(), ErrorCode::Success);
        emit.Send(OXA::MessageTarget::ThreadEnd, 0x82000010, {127, 1}).NoMask();
        ASSERT_EQ(FinishCode(emitter, steps), ErrorCode::Success);
    }
    std::vector<uint32_t> Execute(const std::vector<uint32_t>& states,
                                  const std::map<unsigned, std::vector<uint32_t>>& registers = {})
    {
        if (testing::Test::HasFatalFailure())
            return {};
        const auto bytes = std::as_bytes(code.Instructions());
        NativeThread thread({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()},
                            static_cast<Family>(platform.renderCore), {}, width == 16 ? 0xFFFF : 0xFF);
        thread.SetRegister(2 * kState, states);
        thread.SetRegister(127, std::vector<uint32_t>(8));
        for (const auto& [reg, value] : registers)
            thread.SetRegister(reg, value);
        const KernelsFor anything(std::nullopt);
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
    RefPtr<PlainInstruction> plain;
    EmitContext emit;
};

inline uint32_t Mixed(uint32_t state, uint32_t value) { return (state ^ state >> 3) + value; }

inline std::vector<uint32_t> Lanes(uint32_t width, uint32_t seed)
{
    std::vector<uint32_t> states(width);
    for (uint32_t lane = 0; lane < width; ++lane)
        states[lane] = (lane + 1) * 0x9E3779B9u ^ seed * 0x85EBCA6Bu;
    return states;
}

} // namespace OXA::TestTools
