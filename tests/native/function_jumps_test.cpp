#include "native/function_jumps.h"

#include "native/code.h"
#include "native/instruction_map.h"
#include "shared/emission.h"
#include "shared/kernel/thread.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using TestTools::Emission;

// A main function that ends with a jump over another, and the end of the thread behind both. The
// kernel counts in register 5.
TEST(FunctionJumps, MainGoesOnBehindTheOtherFunctions)
{
    for (RenderCoreFamily family : TestTools::kFamilies) {
        Emission emission(family);
        emission.hardware.workarounds.Set(Workaround::SwitchAtCall);
        const auto append = [&](const std::vector<SNativeInstruction>& instructions) {
            for (SNativeInstruction instruction : instructions)
                ASSERT_TRUE(Ok(emission.emitter.AppendNativeInstruction(instruction)));
        };
        TestTools::Code count(family);
        count.Op(NativeOpcode::Add, 8, [](CNativeEncoder& code) {
            code.SetDestination(RegisterFile::General, 5, 0, NativeType::U32);
            code.SetSourceOperand(0, RegisterFile::General, 5, 0, NativeType::U32);
            code.SetSourceImmediate(1, 1, ImmediateType::U32);
        });

        const uint32_t end = emission.code.NewLabel();
        append(count.instructions);
        ASSERT_TRUE(Ok(EmitJumpToLabel(emission.emitter, end)));
        append(count.instructions);
        append(count.instructions);
        ASSERT_TRUE(Ok(emission.code.MarkLabel(end)));
        append(count.instructions);
        ASSERT_TRUE(Ok(InsertCallBeforeLast(emission.emitter)));
        ASSERT_TRUE(Ok(emission.code.BindLabels()));
        ASSERT_TRUE(Ok(emission.code.WriteDistances(emission.emitter.GetGeneration(), emission.limits)));

        const std::span<SNativeInstruction> code = emission.code.Instructions();
        EXPECT_EQ(NativeFields::kOpcode.Read(code[4]), static_cast<uint32_t>(NativeOpcode::Call));
        TestTools::NativeThread thread({reinterpret_cast<const uint8_t*>(code.data()), code.size_bytes()},
                                       static_cast<TestTools::Family>(family));
        thread.SetRegister(5, std::array<uint32_t, 8>{});
        thread.RunTo(static_cast<uint32_t>(code.size_bytes()));
        EXPECT_EQ(thread.Register(5)[0], 2u);
    }
}

// Neither comes from an IR instruction, and all that follows must keep its source and its block.
TEST(FunctionJumps, KeepTheSourceMapAndTheBlocksInStep)
{
    Emission emission(RenderCoreFamily::FamC);
    CInstructionMapRecorder map(SHADER_TYPE::Pixel);
    emission.emitter.sourceMap = &map;
    const auto append = [&](uint32_t source) {
        CNativeEncoder& move = emission.emitter.Encoder(AccessMode::Align1);
        move.ResetToNop();
        ASSERT_TRUE(Ok(emission.emitter.AppendNativeInstruction(move.Instruction())));
        ASSERT_TRUE(Ok(map.Record(1, source)));
    };
    append(1);
    append(2);
    ASSERT_TRUE(Ok(emission.code.EndBlock()));
    ASSERT_TRUE(Ok(InsertCallBeforeLast(emission.emitter)));
    EXPECT_THAT(emission.code.BlockEnds(), testing::ElementsAre(2));
    ASSERT_TRUE(Ok(EmitJumpToLabel(emission.emitter, emission.code.NewLabel())));
    append(3);
    constexpr uint32_t kUnknown = CInstructionMapRecorder::kUnknown;
    EXPECT_THAT(TestTools::MapOf(map), testing::ElementsAre(1, kUnknown, 2, kUnknown, 3));
}

} // namespace
} // namespace OXA
