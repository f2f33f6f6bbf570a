/*
 * Instructions are built with an encoder, passed through the emitter and then decoded or counted,
 * to see what the emitter changed, refused, left out or added. A Code makes the input, and an
 * Emission holds an emitter together with the code that it fills. The tests of whole kernels
 * follow a fixed order: append the instructions, mark the labels that the jumps name, end the
 * blocks, and call FinishCode last, when the labels have their places. Errors are gathered with
 * Merge, so a sequence runs to its end before its status is looked at.
 */
#include "native/finishing.h"

#include "native/code.h"
#include "shared/allocation_failure.h"
#include "shared/emission.h"
#include "shared/processor_time.h"

namespace OXA {
namespace {

using TestTools::Code;
using TestTools::Emission;
using enum RenderCoreFamily;

// The flag that the appended instruction names, or nothing when it was refused.
std::optional<uint32_t> AppendedFlag(RenderCoreFamily family, NativeOpcode opcode, uint32_t quarter,
                                     uint32_t flag)
{
    Emission emission(family);
    Code code(family);
    code.Op(opcode, 8, [&](CNativeEncoder& encoder) {
        encoder.SetQuarterControl(quarter);
        encoder.SetFlagRegister(flag);
        // Three-source instructions have a setter of their own for the flag. Both are called so
        // that one helper serves MultiplyAdd as well as Add and Compare.
        encoder.SetFlagRegister3Src(flag);
    });
    if (!Ok(emission.emitter.AppendNativeInstruction(code.instructions[0]))) {
        // A refusal must leave the code as it was, not with half an instruction in it.
        EXPECT_EQ(emission.code.Count(), 0u);
        return std::nullopt;
    }
    // The emitter's change shows only in the appended instruction; the one in Code keeps the flag
    // it was built with.
    emission.emitter.Decoder().Decode(emission.code.Instructions()[0]);
    return emission.emitter.Decoder().GetFlagRegister();
}

// Quarters 2 and 3 begin at channels 16 and 24. For them the emitter lowers an odd flag by one, 3
// to 2 and 1 to 0, while quarter 1 keeps the flag it was given.
TEST(NativeCodeEmitter, UpperChannelsNameTheLowerFlags)
{
    for (const RenderCoreFamily family : TestTools::kFamilies) {
        SCOPED_TRACE(static_cast<uint32_t>(family));
        EXPECT_EQ(AppendedFlag(family, NativeOpcode::Add, 1, 3), 3u);
        EXPECT_EQ(AppendedFlag(family, NativeOpcode::Add, 3, 3), 2u);
        EXPECT_EQ(AppendedFlag(family, NativeOpcode::MultiplyAdd, 2, 1), 0u);
        EXPECT_EQ(AppendedFlag(family, NativeOpcode::Compare, 2, 1), 0u);
        // Flag 2 is already the lower one of its pair, so upper channels have nothing to step down
        // to and the instruction is refused. With quarter 1, below, the same flag is accepted.
        EXPECT_EQ(AppendedFlag(family, NativeOpcode::Compare, 2, 2), std::nullopt);
        EXPECT_EQ(AppendedFlag(family, NativeOpcode::Compare, 1, 2), 2u);
    }
    // This move keeps flag 3 even in quarter 3, where Add gets flag 2: the rule depends on the
    // opcode too.
    EXPECT_EQ(AppendedFlag(FamB, NativeOpcode::MoveImmediate64, 3, 3), 3u);
}

TEST(NativeCodeEmitter, ControlRegistersSwitchThreads)
{
    // Appends one instruction to a fresh emission and returns the thread control that the emitter
    // gave it. None of the cases sets a thread control itself.
    const auto threadControl = [](NativeOpcode opcode, auto change, RenderCoreFamily family = FamC) {
        Emission emission(family);
        Code code(family);
        code.Op(opcode, 1, change);
        EXPECT_TRUE(Ok(emission.emitter.AppendNativeInstruction(code.instructions[0])));
        emission.emitter.Decoder().Decode(emission.code.Instructions()[0]);
        return emission.emitter.Decoder().GetThreadControl();
    };
    const auto writes = [](CNativeEncoder& code) { code.SetDestinationArf(0x80, 0); };
    const auto reads = [](CNativeEncoder& code) { code.SetSource0Arf(0x81, 4); };
    // This is the register number of the first case in another register file, so a check of the
    // number alone would fail here.
    const auto neither = [](CNativeEncoder& code) {
        code.SetDestination(RegisterFile::General, 0x80, 0, NativeType::U32);
    };
    EXPECT_EQ(threadControl(NativeOpcode::Move, writes), ThreadControl::Switch);
    EXPECT_EQ(threadControl(NativeOpcode::Move, reads), ThreadControl::Switch);
    EXPECT_EQ(threadControl(NativeOpcode::Move, neither), ThreadControl::Normal);
    // The bits of the destination are the same as for the move that switches, but the opcode
    // decides whether they count.
    EXPECT_EQ(threadControl(NativeOpcode::EndIf, writes), ThreadControl::Normal);
    // Where a second source would name its register, this one has its value.
    const auto loads = [](CNativeEncoder& code) {
        code.SetDestination(RegisterFile::General, 5, 0, NativeType::U32);
        // A register number starts at bit 5 of a source's word, and 0x1000 shifted down by 5 is
        // 0x80, the number used above. The emitter must see that the operand is an immediate
        // before it reads a register there.
        code.SetSourceImmediate(0, 0x1000, ImmediateType::U32);
    };
    for (const RenderCoreFamily family : TestTools::kFamilies)
        EXPECT_EQ(threadControl(NativeOpcode::Move, loads, family), ThreadControl::Normal);
}

// Block ends are indices of last instructions. Before the insertion they are 3, 8, 9 and 10: four
// instructions, then five, then two that stand alone. Calls of EndBlock with nothing new to close
// add no entry.
TEST(NativeCodeEmitter, BlocksEndWhereTheCodeStood)
{
    Emission emission(FamA);
    const auto append = [&](uint32_t count) {
        for (uint32_t i = 0; i < count; ++i)
            ASSERT_TRUE(Ok(emission.code.Append({})));
    };
    EXPECT_TRUE(Ok(emission.code.EndBlock())); // nothing yet
    append(4);
    EXPECT_TRUE(Ok(emission.code.EndBlock()));
    EXPECT_TRUE(Ok(emission.code.EndBlock())); // an empty block
    append(6);
    // The tenth instruction gets a block to itself, which takes two ends: 8 for the five in front
    // of it and 9 for itself. The next call adds only 10, since a block already ends at 9.
    EXPECT_TRUE(Ok(emission.code.IsolateLastInstruction()));
    append(1);
    EXPECT_TRUE(Ok(emission.code.IsolateLastInstruction()));
    // An end moves by the number of places at or before it: 3 becomes 4, 8 becomes 10, 9 becomes
    // 12 and 10 becomes 13. What is inserted before 4 joins the block that starts there, not the
    // one that ends at 3.
    constexpr uint32_t kPlaces[] = {0, 4, 9};
    EXPECT_TRUE(Ok(emission.code.InsertBefore(kPlaces, {})));
    const auto ends = emission.code.BlockEnds();
    EXPECT_EQ(std::vector(ends.begin(), ends.end()), (std::vector<uint32_t>{4, 10, 12, 13}));
}

// Payloads of neighbouring messages have much in common.
TEST(NativeCodeEmitter, LeavesOutMovesOfWhatIsThere)
{
    Code code(FamC);
    // The instruction is returned by value, so later calls that lengthen the list in Code cannot
    // disturb it.
    const auto move = [&code](uint32_t channels, uint32_t to, uint32_t element, auto source) {
        code.Op(NativeOpcode::Move, channels, [&](CNativeEncoder& step) {
            step.SetDestination(RegisterFile::General, to, element, NativeType::U32);
            source(step);
        });
        return code.instructions.back();
    };
    const auto from = [](uint32_t reg) {
        return [reg](CNativeEncoder& step) {
            step.SetSourceOperand(0, RegisterFile::General, reg, 0, NativeType::U32);
        };
    };
    const auto constant = [](uint32_t value) {
        return [value](CNativeEncoder& step) { step.SetSourceImmediate(0, value, ImmediateType::U32); };
    };
    // Sixteen channels of 32 bits fill two registers, so wide reads 20 and 21. That is why
    // ofUpper, which writes only 21, makes a repetition necessary. The moves called field, other
    // and third each write a single element of register 5, on top of what copy put there.
    const SNativeInstruction copy = move(8, 5, 0, from(1)), wide = move(16, 10, 0, from(20)),
                             field = move(1, 5, 2, constant(7)), other = move(1, 5, 2, constant(8)),
                             third = move(1, 5, 3, constant(7)), ofSource = move(8, 1, 0, from(3)),
                             ofResult = move(8, 5, 0, from(3)), ofUpper = move(8, 21, 0, from(3));
    const SNativeInstruction join =
        code.Op(NativeOpcode::EndIf, 8, [](CNativeEncoder&) {}).instructions.back();
    const SNativeInstruction output =
        code.Send(MessageTarget::StageData, 0, 5, 0x12080007).instructions.back();
    const SNativeInstruction answer =
        code.Send(MessageTarget::StageData, 5, 9, 0x02180056).instructions.back();
    // The element of register 5 that field and other write. A repeated copy may be left out
    // although this element differs, because the move behind it sets the element anyway.
    constexpr uint32_t kField = 2;
    struct Case
    {
        const char* name;
        std::vector<SNativeInstruction> steps;
        uint32_t appended;
        // A jump may arrive at a label with other values in the registers, so nothing known before
        // it holds behind it.
        bool areApart = false; // each behind a label
    };
    // In "a header" the second copy is left out because only element 2 differs, and then the
    // second field because 7 is still there, which leaves 2 of 4. With other at the end the 8 must
    // be written, hence 3. With third, element 3 has changed as well, so copy has to restore it
    // and all 4 stay.
    for (const Case& c : {
             Case{"again", {copy, copy}, 1},
             Case{"its source has changed", {copy, ofSource, copy}, 3},
             Case{"its result was replaced", {copy, ofResult, copy}, 3},
             Case{"one of two sources", {wide, ofUpper, wide}, 3},
             Case{"behind a label", {copy, copy}, 2, true},
             Case{"for other channels", {copy, join, copy, copy}, 3},
             Case{"behind outputs, which nothing may cross", {copy, output, copy}, 2},
             Case{"behind an answer that replaced it", {copy, answer, copy}, 3},
             Case{"a header", {copy, field, copy, field}, 2},
             Case{"a header, once more", {copy, field, copy, field, copy, field, copy, other}, 3},
             Case{"with another field", {copy, field, copy, other}, 3},
             Case{"that lacks one", {copy, third, copy, field}, 4},
         }) {
        // Each case starts with an emission that knows nothing about the registers.
        Emission emission(FamC);
        for (SNativeInstruction step : c.steps) {
            if (c.areApart) {
                EXPECT_TRUE(Ok(emission.code.MarkLabel(emission.code.NewLabel())));
            }
            EXPECT_TRUE(Ok(emission.emitter.AppendUnlessHeld(step, {}, step == copy ? kField : kNoElement)));
        }
        EXPECT_EQ(emission.code.Count(), c.appended) << c.name;
    }
}

TEST(NativeCodeEmitter, ExistsOnlyWhereNativeCodeDoes)
{
    const SHardwareFlags hardware;
    for (const RenderCoreFamily family : TestTools::kFamilies)
        EXPECT_TRUE(CreateNativeCodeEmitter(TestTools::Platform(family), hardware, {}));
    EXPECT_FALSE(CreateNativeCodeEmitter(TestTools::Platform(RenderCoreFamily::Next), hardware, {}));
}

TEST(NativeCodeEmitter, ReportsMissingMemory)
{
    Emission emission(FamC);
    // With this workaround each of the 100 math instructions below brings a no-operation with it,
    // so the insertion is among the steps that can run out of memory.
    emission.hardware.workarounds.Set(Workaround::NopAfterMath);
    Code code(FamC);
    code.Op(NativeOpcode::Math, 16, [](CNativeEncoder& math) { math.SetMathFunction(MathFunction::Power); })
        .Op(NativeOpcode::Move, 16,
            [](CNativeEncoder& move) { move.SetDestination(RegisterFile::General, 10, 0, NativeType::U32); })
        .Op(NativeOpcode::EndIf, 8, [](CNativeEncoder&) {});
    // Each run must end in one of two ways: OutOfMemory, or code of the full size. Another error
    // together with code cut short fails the test.
    const uint64_t failures = TestTools::ForEachAllocationFailure([&] {
        CNativeCode kernel;
        // The kernel lives for one run only, so the emitter has to be pointed at the new one
        // before anything is appended.
        emission.emitter.SetCode(&kernel);
        const uint32_t label = kernel.NewLabel();
        ErrorCode status = kernel.MarkLabel(label);
        // The loop goes on after a failure, so the emitter and the kernel also have to bear calls
        // that follow one.
        for (uint32_t i = 0; i < 300; ++i)
            Merge(status, emission.emitter.AppendNativeInstruction(code.instructions[i % 3],
                                                                   {i % 3 == 2 ? label : kNoLabel}));
        Merge(status, kernel.EndBlock());
        if (Ok(status))
            status = FinishCode(emission.emitter, {});
        constexpr uint32_t kSize = 300 * 16 + 100 * 8 + 512; // the no-operations are short
        EXPECT_TRUE(status == ErrorCode::OutOfMemory || kernel.Bytes().Size() == kSize);
    });
    // Had no allocation failed, the check above would have shown only that the ordinary path
    // works.
    EXPECT_GT(failures, 5u);
}

// Branches on hardware that wants a no-operation between them and indirect operands, in a kernel
// long enough to show any step that takes more than linear time.
TEST(NativeCodeEmitter, FinishesLongKernels)
{
    constexpr uint32_t kBlocks = 25000;
    Emission emission(FamC);
    emission.hardware.workarounds.Set(Workaround::NopAfterBranchToIndirect);
    Code code(FamC);
    code.Op(NativeOpcode::If, 8, [](CNativeEncoder&) {})
        .Op(NativeOpcode::Move, 8,
            [](CNativeEncoder& move) {
                // The indirect destination right behind the if is what calls for the no-operation.
                move.SetDestinationIndirect(RegisterFile::General, 0, 32, NativeType::U32);
                move.SetSourceOperand(0, RegisterFile::General, 2, 0, NativeType::U32);
            })
        .Op(NativeOpcode::Add, 8, [](CNativeEncoder&) {})
        .Op(NativeOpcode::EndIf, 8, [](CNativeEncoder&) {});

    const double start = TestTools::ProcessorSeconds();
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < kBlocks; ++i) {
        // The if jumps to the end-if, and the end-if to whatever follows it. Both labels are named
        // before they are marked, so the distances are known only once the code is finished.
        const uint32_t end = emission.code.NewLabel(), behind = emission.code.NewLabel();
        Merge(status, emission.emitter.AppendNativeInstruction(code.instructions[0], {end, end}));
        Merge(status, emission.emitter.AppendNativeInstruction(code.instructions[1]));
        Merge(status, emission.emitter.AppendNativeInstruction(code.instructions[2]));
        Merge(status, emission.code.MarkLabel(end));
        Merge(status, emission.emitter.AppendNativeInstruction(code.instructions[3], {behind}));
        Merge(status, emission.code.MarkLabel(behind));
        Merge(status, emission.code.EndBlock());
    }
    ASSERT_EQ(status, ErrorCode::Success);
    ASSERT_EQ(FinishCode(emission.emitter, {.isPixel = true, .schedules = true, .marksPayloadReuse = true}),
              ErrorCode::Success);
    EXPECT_LT(TestTools::ProcessorSeconds() - start, 5);

    const std::span<SNativeInstruction> finished = emission.code.Instructions();
    // Each block has its four appended instructions and one no-operation, all of 16 bytes. The
    // loop below relies on this when it steps by five, so a wrong size must stop the test here.
    ASSERT_EQ(finished.size_bytes(), kBlocks * 5 * 16 + 512u);
    for (uint32_t i = 0; i < kBlocks; ++i) {
        // The if is at 0, the no-operation at 1 and the end-if at 4, so the distance is 64 bytes.
        // It would be 48 if it had been worked out before the insertion.
        EXPECT_EQ(finished[i * 5].word[3], 4 * 16u); // over the no-operation
        EXPECT_EQ(NativeFields::kOpcode.Read(finished[i * 5 + 1]),
                  static_cast<uint32_t>(NativeOpcode::NoOperation));
    }
}

} // namespace
} // namespace OXA
