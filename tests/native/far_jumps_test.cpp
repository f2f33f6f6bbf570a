/*
 * Kernels with an if that jumps over 20000 instructions are given to ReachFarTargets, which brings
 * such targets within reach by moving code and adding jumps. The tests then check that everything
 * that refers to a place in the code still fits: source map, block ends, subroutine positions and
 * the jumps themselves. The order matters: all code is appended and all labels are marked, then
 * BindLabels runs, and only after it ReachFarTargets.
 */
#include "native/far_jumps.h"

#include "native/function_jumps.h"
#include "native/instruction_map.h"
#include "shared/emission.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace OXA {
namespace {

// What points into the code follows it when it moves.
TEST(FarJumps, SourcesBlocksAndSubroutinesMoveAlong)
{
    constexpr uint32_t kLength = 20000, kBranch = 5, kBody = 6, kBlock = 100;
    constexpr uint32_t kBytes = sizeof(SNativeInstruction);
    TestTools::Emission emission(RenderCoreFamily::FamB);
    CInstructionMapRecorder map(SHADER_TYPE::Pixel);
    emission.emitter.sourceMap = &map;
    const uint32_t end = emission.code.NewLabel();
    CNativeEncoder& encoder = emission.emitter.Encoder(AccessMode::Align1);
    // The body is recorded before there is any code, as a byte position: instruction 6, right
    // behind the branch, at 96.
    ErrorCode status = emission.code.subroutines.RecordBody(0, kBody * kBytes);
    for (uint32_t i = 0; i < kLength; ++i) {
        encoder.ResetToNop();
        encoder.SetOpcode(i == kBranch ? NativeOpcode::If : NativeOpcode::Move);
        encoder.SetSourceImmediate(0, i, ImmediateType::U32); // each carries its number
        const JumpLabels labels = i == kBranch ? JumpLabels{end, end} : JumpLabels();
        Merge(status, emission.emitter.AppendNativeInstruction(encoder.Instruction(), labels));
        Merge(status, map.Record(1, i));
        // Blocks end behind instructions 99, 199 and so on, 200 in all. The instruction appended
        // after the loop lies behind the last of these ends.
        Merge(status, i % kBlock == kBlock - 1 ? emission.code.EndBlock() : ErrorCode::Success);
    }
    Merge(status, emission.code.MarkLabel(end));
    // The encoder still holds the last move of the loop, so this instruction carries the number
    // 19999 a second time, and the map is told the same number.
    Merge(status, emission.emitter.AppendNativeInstruction(encoder.Instruction()));
    Merge(status, map.Record(1, kLength - 1));
    Merge(status, emission.code.BindLabels());
    Merge(status, ReachFarTargets(emission.emitter));
    ASSERT_EQ(status, ErrorCode::Success);

    const std::span<const SNativeInstruction> code = emission.code.Instructions();
    // No Add is appended above, so each one found here is a jump that ReachFarTargets put in.
    const auto isJump = [&](uint32_t i) {
        return static_cast<NativeOpcode>(NativeFields::kOpcode.Read(code[i])) == NativeOpcode::Add;
    };
    // The loop appends 20000 instructions and the line behind it one more; the two jumps make
    // 20003.
    ASSERT_EQ(code.size(), kLength + 3) << "a jump to the moved code and one back";
    const std::vector<uint32_t> sources = TestTools::MapOf(map);
    ASSERT_EQ(sources.size(), code.size());
    // Added jumps come from no source line and must say so, while a move keeps its entry wherever
    // it goes.
    for (uint32_t i = 0; i < code.size(); ++i)
        ASSERT_EQ(sources[i], isJump(i) ? CInstructionMapRecorder::kUnknown : code[i].word[3]);

    const std::span<const uint32_t> blocks = emission.code.BlockEnds();
    // The 200 recorded ends must survive, and the change brings two more.
    EXPECT_EQ(blocks.size(), kLength / kBlock + 2);
    EXPECT_TRUE(std::is_sorted(blocks.begin(), blocks.end()));
    for (const uint32_t last : blocks)
        EXPECT_TRUE(isJump(last) || code[last].word[3] % kBlock == kBlock - 1);
    // Relocate serves only to visit the recorded positions here: each is checked and handed back
    // unchanged.
    const auto expectJump = [&](uint32_t position) {
        EXPECT_TRUE(isJump(position / kBytes));
        return position;
    };
    emission.code.subroutines.Relocate(expectJump, expectJump);
}

// Some chips want a call right in front of the main program's end.
TEST(FarJumps, LeaveTheCallInFrontOfTheEnd)
{
    constexpr uint32_t kLength = 20000;
    TestTools::Emission emission(RenderCoreFamily::FamA);
    const uint32_t end = emission.code.NewLabel(), behind = emission.code.NewLabel();
    CNativeEncoder& encoder = emission.emitter.Encoder(AccessMode::Align1);
    const auto append = [&](NativeOpcode opcode, const JumpLabels& labels = {}) {
        encoder.ResetToNop();
        encoder.SetOpcode(opcode);
        return emission.emitter.AppendNativeInstruction(encoder.Instruction(), labels);
    };
    // This distant target is what forces code to move; the moves in between are filler.
    ErrorCode status = append(NativeOpcode::If, {end, end});
    for (uint32_t i = 0; i < kLength; ++i)
        Merge(status, append(NativeOpcode::Move));
    Merge(status, emission.code.MarkLabel(end));
    Merge(status, append(NativeOpcode::EndIf, {behind}));
    Merge(status, emission.code.MarkLabel(behind));
    Merge(status, append(NativeOpcode::Send)); // the end
    // The call goes in front of whatever is last at this moment, so the return may only be
    // appended afterwards.
    Merge(status, InsertCallBeforeLast(emission.emitter));
    Merge(status, append(NativeOpcode::Return));
    Merge(status, emission.code.BindLabels());
    Merge(status, ReachFarTargets(emission.emitter));
    ASSERT_EQ(status, ErrorCode::Success);

    const std::span<const SNativeInstruction> code = emission.code.Instructions();
    // The if, the filler, the end-if, the send, the call and the return make 20005, so anything
    // above that was added to bridge the distance.
    EXPECT_GT(code.size(), kLength + 5) << "some has moved";
    const auto opcodeAt = [&](uint32_t i) {
        return static_cast<NativeOpcode>(NativeFields::kOpcode.Read(code[i]));
    };
    // The call is looked up in the jump list because its index is no longer known once code has
    // moved.
    const auto call =
        std::ranges::find(emission.code.Jumps(), NativeOpcode::Call,
                          [&](const CNativeCode::Jump& jump) { return opcodeAt(jump.instruction); });
    ASSERT_NE(call, emission.code.Jumps().end());
    // The target of the call is the instruction right behind it, which has to be the send still:
    // neither moved code nor an added jump may come between them.
    EXPECT_EQ(call->jump, call->instruction + 1);
    EXPECT_EQ(opcodeAt(call->jump), NativeOpcode::Send);
}

} // namespace
} // namespace OXA
