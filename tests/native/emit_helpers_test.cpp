/*
 * Runs the emit helpers on hand-made instructions and compares the text of the native code they
 * append. Each test sets registers, swizzles, packing or ties on an IR instruction, then passes a
 * small emit function to LinesOf, which wraps both in an EmitContext and returns the new lines,
 * with the status if it failed. The emit functions name operands by index, so registers, regions
 * and modifiers in the expected text come from the IR instruction and the layout of the emitter.
 * Several tests change the same instruction between two calls, so their steps depend on their
 * order.
 */
#include "ir/emit/emit_message.h"

#include "shared/emission.h"
#include "shared/plain_instruction.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::ElementsAre;
using TestTools::Emission;
using TestTools::PlainInstruction;
using enum RenderCoreFamily;
using Lines = std::vector<std::string>;

// The examples of ir/emit/emit_helpers.h.
void EmitVec4TwoSources(EmitContext& code, NativeOpcode opcode, NativeType type)
{
    // The numbers are indices of operands. Write mask, swizzles, modifiers and predicate come
    // along from the IR instruction.
    code.Vec4Op(opcode, type).Dst(0).Src(0).Src(1);
}

void EmitMultiplyAdd32(EmitContext& code, NativeType type)
{
    // The body runs once for each eight channels, so an instruction of sixteen channels gives six
    // native ones. Each half must finish with the accumulator before the next one overwrites it.
    code.ForEachHalf([&] {
        // The first step multiplies by the low 16 bits of source 1 only and leaves a partial
        // product in the accumulator.
        code.Op(NativeOpcode::Multiply, type)
            .Dst(code.Accumulator())
            .Src(0)
            .Src(code.Source(1).As(NativeType::U16));
        // Completes the product from that partial one, so nothing that writes the accumulator may
        // come between. The high half goes to the null register, as only the low 32 bits in the
        // accumulator are needed.
        code.Op(NativeOpcode::MultiplyHigh, type).WriteAccumulator().Dst(code.Null()).Src(0).Src(1);
        code.Op(NativeOpcode::Add, type).Dst(0).Src(code.Accumulator()).Src(2);
    });
}

void EmitStageWrite(EmitContext& code, const CIRMessage& message, uint32_t offset)
{
    PayloadWriter payload(code, message);
    // The order of the calls is the order in the payload: the header comes first, the other
    // sources behind it.
    payload.Header(code.Source(0));
    // Has to come before the send, whose descriptor takes the length from the shape of the
    // payload.
    payload.AddSources(1, message.GetRegularSourceCount());
    payload
        .Send(MessageTarget::StageData, code.Descriptors().BuildStageDataDescriptor(
                                            payload.Shape(), StageDataOperation::Vec4Write, offset))
        .NoMask(code.emitter.HasRegisterPairs());
}

// Its last destination is the payload. As far as the allocator could, it holds the sources already:
// one register each, or two for the header in the layout of register pairs.
class StageMessage : public CIRMessage
{
public:
    StageMessage(const SIRHome& home, uint32_t width)
        : CIRMessage(home, IRKind::Vec4StageMessage, IROpcode::Vec4Add, width)
    {
    }
    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool NeedsTiedSources() const override { return true; }
    // Maps a register of the payload to the source that belongs there. With a header of two
    // registers, element 1 is the second register of source 0 and element 3 is source 2. With a
    // header of one, element 3 is source 3.
    SIRTie GetTiedRegister(uint32_t, uint32_t element) const override
    {
        const uint32_t header = Source(0).span;
        return element < header ? SIRTie{SIRTie::kOverlaps, 0, element}
                                : SIRTie{SIRTie::kOverlaps, element - header + 1, 0};
    }
};

// Can be called again on the same emission, as it returns only the lines of this call.
template <class Emit>
Lines LinesOf(Emission& emission, const CIRInstruction& ir, Emit emit)
{
    return emission.LinesFrom([&] {
        EmitContext code(emission.emitter, ir);
        emit(code);
        return code.Status();
    });
}

struct Operands
{
    uint32_t sources;
    uint8_t destinations = 1;
    // These become the extra sources, and a predicated instruction takes its flag register from
    // the first of them.
    uint16_t flagSources = 0;
};

// Destinations from register 10 on, sources from register 20 on, ten apart.
RefPtr<PlainInstruction> Instruction(Emission& emission, uint32_t width, const Operands& operands)
{
    // The opcode is just a filler, since the emit functions choose the native one. The memory
    // comes from the pool of the emission, so the tests declare the emission before the
    // instruction.
    auto ir = MakePooled<PlainInstruction>(emission.pool, emission, IROpcode::Vec4Add, width);
    // Makes room for the operands and thus has to come before their registers are set.
    EXPECT_EQ(ir->InitOperands({.sources = static_cast<uint16_t>(operands.sources),
                                .destinations = operands.destinations,
                                .extraSources = operands.flagSources}),
              ErrorCode::Success);
    for (uint32_t i = 0; i < operands.destinations; ++i)
        ir->Destination(i).reg = 10 + i;
    for (uint32_t i = 0; i < operands.sources; ++i) {
        ir->Source(i).reg = 20 + 10 * i;
        ir->Source(i).span = 1;
    }
    return ir;
}

TEST(EmitHelpers, Vec4OperationTakesEverythingFromTheInstruction)
{
    Emission emission(FamA);
    auto ir = Instruction(emission, 8, {.sources = 2, .flagSources = 1});
    // Bit 0 stands for x and bit 2 for z, hence the xz in the text.
    ir->Destination(0).writeMask = 0b0101;
    ir->Destination(0).saturate = true;
    // Two bits for each component, the lowest first: 0x1B holds 3, 2, 1, 0, which reads wzyx.
    ir->Source(0).swizzle = 0x1B;
    ir->Source(0).negate = true;
    ir->Source(1).quadReplicated = true;
    ir->predicated = true;
    // Flag registers are counted in halves: 1 is f0.1, and 2 would be f1.0.
    ir->ExtraSource(0).reg = 1;
    ir->ExtraSource(0).swizzle = ReplicateSwizzle(1);
    const auto emit = [](EmitContext& code) {
        EmitVec4TwoSources(code, NativeOpcode::Multiply, NativeType::F32);
    };
    EXPECT_THAT(
        LinesOf(emission, *ir, emit),
        ElementsAre("(f0.1.y) multiply.sat(8) r10.0.xz:f32, -r20.0.wzyx:f32, r30.0.xyzw(replicated):f32"));

    // A message goes out for a vertex or not at all: one component of the flag decides.
    EXPECT_THAT(LinesOf(emission, *ir,
                        [](EmitContext& code) {
                            code.Vec4Send(MessageTarget::Surface, 0x02000000, {20, 1}).Predicated();
                        }),
                ElementsAre(testing::StartsWith("(f0.1.y) send.surface(8)")));

    // Two vertices in a register: odd numbers name its upper half.
    emission.emitter.SetRegisterLayout(RegisterLayout::Pairs);
    ir->predicated = false;
    ir->width = 4;
    // Drops the write mask and the saturation of the first part. Source 0 keeps its swizzle and
    // its sign for the second.
    ir->Destination(0) = SIRDestination{};
    // In pairs, number 11 is the upper half of register 5 and prints as r5.4. Number 20 of source
    // 0 is the lower half of register 10.
    ir->Destination(0).reg = 11;
    // These are the bits of 1.0 as a 32-bit float.
    ir->Source(1).MakeImmediate(0x3f800000);
    EXPECT_THAT(LinesOf(emission, *ir, emit),
                ElementsAre("multiply(4) r5.4.xyzw:f32, -r10.0.wzyx:f32, 1:f32"));
}

TEST(EmitHelpers, HalvesAdvanceByThemselves)
{
    Emission emission(FamC);
    auto ir = Instruction(emission, 16, {.sources = 3});
    // A selected element is one scalar for all channels, so it stays at r30 in both halves while
    // source 0 moves on from r20 to r21. Dword 3 starts at word 6, which is why the 16-bit read
    // names r30.6.
    ir->Source(1).elementSelected = true;
    ir->Source(1).element = 3;
    ir->Source(2).MakeImmediate(7);
    EXPECT_THAT(
        LinesOf(emission, *ir, [](EmitContext& code) { EmitMultiplyAdd32(code, NativeType::U32); }),
        ElementsAre(
            "multiply(8) accumulator0.0<1>:u32, r20.0<8;8,1>:u32, r30.6<0;1,0>:u16",
            "multiply-high(8) null<1>:u32, r20.0<8;8,1>:u32, r30.3<0;1,0>:u32 {accumulator-write}",
            "add(8) r10.0<1>:u32, accumulator0.0<8;8,1>:u32, 0x7:u32",
            "multiply(8) accumulator0.0<1>:u32, r21.0<8;8,1>:u32, r30.6<0;1,0>:u16 {channel8}",
            "multiply-high(8) null<1>:u32, r21.0<8;8,1>:u32, r30.3<0;1,0>:u32 {channel8, accumulator-write}",
            "add(8) r11.0<1>:u32, accumulator0.0<8;8,1>:u32, 0x7:u32 {channel8}"));
}

TEST(EmitHelpers, NarrowElementsLieWhereTheFormatSays)
{
    Emission emission(FamD);
    auto ir = Instruction(emission, 16, {.sources = 2});
    // The words keep the spacing of dwords, so the stride is two and the upper half begins in the
    // next register, r21.
    ir->Source(0).packing = Packing::Word; // the low word of each dword
    ir->Source(1).packing = Packing::Word; // sixteen words in one register
    // Without gaps the upper eight words follow in the same register, at r30.8.
    ir->Source(1).halfStride = true;
    // Overrides the sign of the operation's type: the add works on s32, yet this source is read as
    // u16.
    ir->Source(1).readUnsigned = true;
    // Each byte lies in a dword of its own, which gives the stride of four and puts the upper half
    // in r11.
    ir->Destination(0).packing = Packing::Byte;
    const auto add = [](EmitContext& code) {
        // With the upper half first, the instruction for channel 8 onwards must appear before the
        // one for the lower channels.
        code.ForEachHalf([&] { code.Op(NativeOpcode::Add, NativeType::S32).Dst(0).Src(0).Src(1); },
                         EmitContext::Order::UpperFirst);
        // Stands outside the halves and so stays one move of sixteen channels. InLanes gives each
        // 16-bit result the place of a dword, hence the stride of two.
        code.Op(NativeOpcode::Move, NativeType::F32)
            .Dst(GeneralRegister(50).As(NativeType::F16).InLanes())
            .Src(GeneralRegister(51, 4).As(NativeType::U8));
    };
    EXPECT_THAT(LinesOf(emission, *ir, add),
                ElementsAre("add(8) r11.0<4>:s8, r21.0<16;8,2>:s16, r30.8<8;8,1>:u16 {channel8}",
                            "add(8) r10.0<4>:s8, r20.0<16;8,2>:s16, r30.0<8;8,1>:u16",
                            "move(16) r50.0<2>:f16, r51.4<8;8,1>:u8"));
}

TEST(EmitHelpers, AddressesChooseRegisters)
{
    Emission emission(FamC);
    auto ir = Instruction(emission, 8, {.sources = 2});
    const auto read = [](EmitContext& code) {
        // Addresses count bytes: register 20 begins at 32 * 20 = 640, or 0x280. The offset of each
        // channel is the low word of its dword in source 1, read with a stride of two.
        code.Op(NativeOpcode::Add, NativeType::U16)
            .Dst(code.Address())
            .Src(code.Source(1).As(NativeType::U16))
            .Src(Immediate(32 * code.Source(0).reg));
        // Takes an address for each channel from the eight just computed, whereas the next move
        // uses one address for the whole operand.
        code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(IndirectPerChannel(0));
        // Element(0) turns the indirect source into a scalar, which shows in the region <0;1,0>.
        code.Op(NativeOpcode::Move, NativeType::U32).Dst(Indirect(1)).Src(Indirect(2).Element(0));
    };
    EXPECT_THAT(LinesOf(emission, *ir, read),
                ElementsAre("add(8) address0.0<1>:u16, r30.0<16;8,2>:u16, 0x280:u16",
                            "move(8) r10.0<1>:u32, r[address.0+0]<each;1,0>:u32",
                            "move(8) r[address.1+0]<1>:u32, r[address.2+0]<0;1,0>:u32"));
}

TEST(EmitHelpers, ThreeSourcesAndTiedOnes)
{
    Emission emission(FamB);
    auto ir = Instruction(emission, 16, {.sources = 3, .flagSources = 1});
    ir->predicated = true;
    ir->ExtraSource(0).reg = 2;
    ir->Source(0).absolute = true;
    // The multiply-add names the sources in the order 2, 0, 1, so this scalar comes first in the
    // text, as element 5 of r40 repeated for all channels.
    ir->Source(2).elementSelected = true;
    ir->Source(2).element = 5;
    // Makes the place for the tied source, which must exist before its register is set.
    ir->AddTiedSources();
    // Differs from the destination r10, so a move is needed. With equal registers the value would
    // already be in place.
    ir->TiedSource(0).reg = 60;
    EXPECT_THAT(LinesOf(emission, *ir,
                        [](EmitContext& code) {
                            // Has to run before the operation: channels that the predicate
                            // switches off keep what this move brought. The move itself is not
                            // predicated.
                            MoveTiedSources(code);
                            code.Op(NativeOpcode::MultiplyAdd, NativeType::F32).Dst(0).Src(2).Src(0).Src(1);
                        }),
                ElementsAre("move(16) r10.0<1>:u32, r60.0<8;8,1>:u32",
                            "(f1.0) multiply-add(16) r10.0.xyzw:f32, r40.5.xyzw(replicated):f32, "
                            "|r20.0.xyzw|:f32, r30.0.xyzw:f32"));
    // For a tied source the swizzle field serves as the write mask of the move: bits 1 and 2 give
    // yz.
    ir->TiedSource(0).swizzle = 0b0110;
    EXPECT_THAT(LinesOf(emission, *ir,
                        [](EmitContext& code) {
                            // Emits the move for the tied source itself and then runs the given
                            // function.
                            WithTiedSourcesVec4(
                                code, [&] { EmitVec4TwoSources(code, NativeOpcode::Add, NativeType::S32); });
                        }),
                ElementsAre("move(16) r10.0.yz:u32, r60.0.xyzw:u32",
                            "(f1.0) add(16) r10.0.xyzw:s32, |r20.0.xyzw|:s32, r30.0.xyzw:s32"));
}

TEST(EmitHelpers, PayloadMovesOnlyWhatIsElsewhere)
{
    for (const bool isPaired : {false, true}) {
        SCOPED_TRACE(isPaired);
        Emission emission(FamB);
        // The layout decides what the register numbers mean, so it is set before anything is
        // emitted.
        emission.emitter.SetRegisterLayout(isPaired ? RegisterLayout::Pairs : RegisterLayout::Whole);
        auto ir = MakePooled<StageMessage>(emission.pool, emission, 8);
        ASSERT_EQ(ir->InitOperands({.sources = 6, .destinations = 1}), ErrorCode::Success);
        // Without pairs the payload fills 40 to 45, so the header in 40 and the last source in 45
        // are in place and just four moves remain. In pairs, 20 and 21 are the halves of r10 and
        // go together in one move, and 30, used twice, is read through a region that repeats its
        // half.
        constexpr uint32_t kRegisters[] = {40, 20, 21, 30, 30, 45};
        for (uint32_t i = 0; i < 6; ++i)
            ir->Source(i).reg = kRegisters[i];
        ir->Source(0).span = isPaired ? 2 : 1;
        ir->Destination(0).reg = 40;
        // Seven are needed in pairs, two for the header and one for each other source. These are
        // half registers, so the message counts four whole ones.
        ir->Destination(0).span = 7;
        // The offset 5 appears from bit 3 of the descriptor on, as 0x28, and the length from bit
        // 25 on: six registers give 0x0C000000.
        const Lines lines = LinesOf(emission, *ir, [&](EmitContext& code) { EmitStageWrite(code, *ir, 5); });
        if (isPaired)
            EXPECT_THAT(lines, ElementsAre("move(8) r21.0<1>:u32, r10.0<4;4,1>:u32 {no-mask}",
                                           "move(8) r22.0<1>:u32, r15.0<0;4,1>:u32 {no-mask}",
                                           "move(4) r23.0<1>:u32, r22.4<4;4,1>:u32 {no-mask}",
                                           "send.stage-data(8) null<1>:u32, r20.0:u32, message 0x08080028 (4 "
                                           "registers, returns 0) {no-mask}"));
        else
            EXPECT_THAT(lines, ElementsAre("move(8) r41.0<1>:u32, r20.0<8;8,1>:u32",
                                           "move(8) r42.0<1>:u32, r21.0<8;8,1>:u32",
                                           "move(8) r43.0<1>:u32, r30.0<8;8,1>:u32",
                                           "move(8) r44.0<1>:u32, r30.0<8;8,1>:u32",
                                           "send.stage-data(8) null<1>:u32, r40.0:u32, message 0x0c080028 (6 "
                                           "registers, returns 0)"));
    }
}

TEST(EmitHelpers, DescriptorsThatTheRunTimeCompletes)
{
    Emission emission(FamD);
    auto ir = Instruction(emission, 8, {.sources = 2});
    ir->Source(1).element = 2;
    const auto send = [](EmitContext& code) {
        // The value is known only at run time, so the code first limits it to 5 with a select and
        // then adds it to the constant part. One descriptor serves the whole message, so both
        // steps use one channel and ignore the mask.
        const MessageDescriptor descriptor = DynamicDescriptor(code, 0x0C0A02FE, code.Source(1), 5);
        // The payload is given by hand as two registers from r20 on.
        code.Send(MessageTarget::Memory, descriptor, {20, 2}).Dst(0);
    };
    EXPECT_THAT(LinesOf(emission, *ir, send),
                ElementsAre("select.less.f0.0(1) accumulator0.0<1>:u32, r30.2<0;1,0>:u32, 0x5:u32 {no-mask}",
                            "add(1) address0.0<1>:u32, accumulator0.0<0;1,0>:u32, 0xc0a02fe:u32 {no-mask}",
                            "send.memory(8) r10.0<1>:u32, r20.0:u32, message in address register"));
    // With an immediate the descriptor is worked out while emitting, so a single move replaces the
    // select and the add.
    ir->Source(1).MakeImmediate(7);
    EXPECT_THAT(LinesOf(emission, *ir, send),
                ElementsAre("move(1) address0.0<1>:u32, 0xc0a0203:u32 {no-mask}",
                            "send.memory(8) r10.0<1>:u32, r20.0:u32, message in address register"));
}

TEST(EmitHelpers, TheFirstFailureSticks)
{
    Emission emission(FamA);
    auto ir = Instruction(emission, 8, {.sources = 2});
    ir->Source(0).MakeImmediate(1);
    const auto emit = [](EmitContext& code) {
        code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(0);
        code.Op(NativeOpcode::ShiftLeft, NativeType::U32).Dst(0).Src(0).Src(1); // has no place for both
        // Valid by itself, but it must not appear: after the failed shift the context emits
        // nothing more and keeps the status.
        code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(1);
    };
    EXPECT_THAT(LinesOf(emission, *ir, emit), ElementsAre("move(8) r10.0<1>:u32, 0x1:u32", "status 2"));
    // Without code to append to, the first move fails already, so no line comes before the status.
    emission.emitter.SetCode(nullptr);
    EXPECT_THAT(LinesOf(emission, *ir, emit), ElementsAre("status 2"));
}

} // namespace
} // namespace OXA
