#include "native/kernel_join.h"

#include "native/finishing.h"
#include "shared/emit_harness.h"

namespace OXA {
namespace {

using namespace TestTools;

// Writes a value and ends the thread; before that, a switch lets some threads do the same in the other
// kernel.
void EmitKernel(Emission& emission, uint32_t value, bool hasSwitch)
{
    CNativeEncoder& encoder = emission.emitter.Encoder(AccessMode::Align1);
    const auto append = [&](const SNativeInstruction& instruction) {
        ASSERT_TRUE(Ok(emission.code.Append(SNativeInstruction(instruction))));
    };
    if (hasSwitch)
        append(MakeKernelSwitch(encoder, emission.platform));
    encoder.ResetToNop();
    encoder.SetOpcode(NativeOpcode::Move);
    encoder.SetExecSize(8);
    encoder.SetDestination(RegisterFile::General, 5, 0, NativeType::U32);
    encoder.SetSourceImmediate(0, value, ImmediateType::U32);
    append(encoder.Instruction());
    ASSERT_TRUE(Ok(AppendCodePadding(emission.code.Bytes())));
}

TEST(KernelJoin, ThreadsThatAreNotMeasuredRunTheSecondKernel)
{
    for (RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
        Emission first(family), second(family);
        EmitKernel(first, 1, true);
        EmitKernel(second, 2, false);
        const uint32_t firstBytes = first.code.Bytes().Size();
        for (bool isJoined : {false, true}) {
            if (isJoined) {
                ASSERT_TRUE(Ok(JoinKernels(first.code.Bytes(), second.code.Bytes(), first.platform)));
            }
            const std::span<const uint8_t> code = {static_cast<const uint8_t*>(first.code.Bytes().Flatten()),
                                                   first.code.Bytes().Size()};
            for (bool goesOn : {false, true}) {
                const bool isInSecond = isJoined && goesOn;
                NativeThread thread(code, static_cast<Family>(family));
                thread.SetFlag(0, goesOn);
                thread.RunTo(isInSecond ? firstBytes + 16 : 32);
                EXPECT_EQ(thread.Register(5)[0], isInSecond ? 2u : 1u);
            }
        }
    }
}

} // namespace
} // namespace OXA
