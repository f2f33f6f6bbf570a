/*
 * Checks how recorded byte positions of a call and its bodies become jump distances in the slots
 * of an interface's table. The class Subroutines is that table and also builds the limits and the
 * encoder that ResolveOffsets needs. A test records positions, may let the code around them move,
 * resolves one variant, and then looks at the slots, the rewritten call or the failure.
 */
#include "native/subroutine_positions.h"

#include "native/code.h"
#include "native/code_buffer.h"
#include "shared/interface_declarations.h"

#include <gtest/gtest.h>

#include <initializer_list>

namespace OXA {
namespace {

using enum RenderCoreFamily;

constexpr uint32_t kInstruction = sizeof(SNativeInstruction);

class Subroutines : public TestTools::InterfaceDeclarations
{
public:
    ErrorCode Resolve(const CSubroutinePositions& positions, uint32_t variant, TestTools::Code& code,
                      int32_t maxJumpDistance = 1000)
    {
        SExecutionLimits limits;
        limits.minJumpDistance = -maxJumpDistance;
        limits.maxJumpDistance = maxJumpDistance;
        CNativeEncoder encoder(*FindNativeGeneration(code.platform.renderCore), AccessMode::Align1);
        // The instructions go in by pointer, so resolving can rewrite a call in place, which the
        // test of far jumps looks at afterwards.
        return positions.ResolveOffsets(
            *this, variant, {code.instructions.data(), code.platform, limits, *code.decoder, encoder});
    }
};

// Takes places in instructions and records them in bytes.
void Record(CSubroutinePositions& positions, uint32_t call, uint32_t firstBody, uint32_t secondBody)
{
    EXPECT_TRUE(Ok(positions.RecordCall(Subroutines::kInterface, 0, call * kInstruction)));
    EXPECT_TRUE(Ok(positions.RecordBody(Subroutines::kBodies[0], firstBody * kInstruction)));
    EXPECT_TRUE(Ok(positions.RecordBody(Subroutines::kBodies[1], secondBody * kInstruction)));
}

TEST(SubroutinePositions, TablesTellTheDistanceFromTheCallToEachBody)
{
    for (RenderCoreFamily family : TestTools::kFamilies) {
        TestTools::Code code(family);
        Subroutines subroutines;
        CSubroutinePositions positions;
        positions.variant = 1;
        Record(positions, 2, 42, 1);
        // Only what lies beyond byte 16 moves. The call goes from instruction 2 to 3 and the first
        // body from 42 to 43, while the second stays at 1. That leaves 43 - 3 = 40 instructions or
        // 640 bytes, and 1 - 3 = -2 or -32 bytes.
        const auto moved = [](uint32_t position) { return position + (position > 16 ? kInstruction : 0); };
        positions.Relocate(moved, moved);
        ASSERT_TRUE(Ok(subroutines.Resolve(positions, 1, code)));
        // FamA counts these distances in 8 bytes, so its 640 becomes 80.
        const int32_t unit = family == FamA ? 8 : 1;
        EXPECT_EQ(subroutines.Slot(0, 1), 640u / unit);
        EXPECT_EQ(static_cast<int32_t>(subroutines.Slot(1, 1)), -32 / unit);
        EXPECT_EQ(subroutines.Slot(0, 0), 0u); // other variants

        // Without the call, its bodies stand behind it.
        ASSERT_TRUE(Ok(subroutines.Resolve(CSubroutinePositions(), 2, code)));
        EXPECT_EQ(subroutines.Slot(0, 2), 16u / unit);
    }
}

// As branches do.
TEST(SubroutinePositions, CallsLandOnWhatIsPutInFrontOfABody)
{
    TestTools::Code code(FamC);
    CNativeCode kernel;
    for (uint32_t i = 0; i < 4; ++i)
        ASSERT_TRUE(Ok(kernel.Append({})));
    Record(kernel.subroutines, 1, 3, 2);
    // Afterwards the call is instruction 2 and the second body 3. The first body itself is now 5,
    // but the call has to reach the new instruction at 4, which gives 4 - 2 = 2 and 3 - 2 = 1.
    constexpr uint32_t kPlaces[] = {1, 3};
    ASSERT_TRUE(Ok(kernel.InsertBefore(kPlaces, {})));
    Subroutines subroutines;
    ASSERT_TRUE(Ok(subroutines.Resolve(kernel.subroutines, 0, code)));
    EXPECT_EQ(subroutines.Slot(0, 0), 2 * kInstruction);
    EXPECT_EQ(subroutines.Slot(1, 0), kInstruction);
}

TEST(SubroutinePositions, CallsOfFamAThatReachTooFarJumpThroughTheirRegister)
{
    TestTools::Code code(FamA);
    code.Op(NativeOpcode::JumpToRegister, 1, [](CNativeEncoder& encoder) {
        encoder.SetSourceOperand(0, RegisterFile::General, 12, 3, NativeType::U32);
    });
    Subroutines subroutines;
    CSubroutinePositions positions;
    Record(positions, 0, 4, 40);
    // With a body beyond the limit, the slots hold plain bytes even on FamA: 40 instructions are
    // 640, not 80.
    ASSERT_TRUE(Ok(subroutines.Resolve(positions, 0, code, 20)));
    EXPECT_EQ(subroutines.Slot(0, 0), 4 * kInstruction);
    EXPECT_EQ(subroutines.Slot(1, 0), 40 * kInstruction);

    code.decoder->Decode(code.instructions[0]);
    EXPECT_EQ(code.decoder->Opcode(), NativeOpcode::Add);
    EXPECT_TRUE(code.decoder->IsBranch());
    EXPECT_EQ(code.decoder->GetSrcRegNumber(1), 12u);
    // The encoder was given element 3 of 32 bits, the decoder tells bytes: 3 * 4 = 12.
    EXPECT_EQ(code.decoder->GetSrcSubRegNumber(1), 12u);
    // What stands there now is no call any more.
    EXPECT_FALSE(Ok(subroutines.Resolve(positions, 0, code, 20)));
}

TEST(SubroutinePositions, ACallNeedsAllItsBodies)
{
    TestTools::Code code(FamC);
    Subroutines subroutines;
    CSubroutinePositions positions;
    EXPECT_TRUE(Ok(positions.RecordCall(Subroutines::kInterface, 0, 0)));
    // The second body gets no position, so resolving must fail.
    EXPECT_TRUE(Ok(positions.RecordBody(Subroutines::kBodies[0], 16)));
    EXPECT_FALSE(Ok(subroutines.Resolve(positions, 0, code)));
}

} // namespace
} // namespace OXA
