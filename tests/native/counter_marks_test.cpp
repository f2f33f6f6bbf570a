#include "native/counter_marks.h"

#include "native/code.h"
#include "native/finishing.h"
#include "native/function_jumps.h"
#include "profiling_info.h"
#include "shared/emission.h"
#include "shared/kernel/thread.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::ElementsAre;
using File = RegisterFile;
constexpr uint32_t kRecord = 5, kGroup = 0, kOwn = 21, kOwnNumber = 0xDEADBEE1;

// A record of three registers, and a measured part with a jump.
struct MeasuredKernel : TestTools::Emission
{
    explicit MeasuredKernel(RenderCoreFamily family, bool loadsDistance = false) : Emission(family)
    {
        for (uint32_t i = 0; i < 3; ++i)
            Move(File::General, kRecord + i, 0xDEADBEE0 + i, 8);
        Move(File::Architecture, kTime, 0xDEADBEE3, 1);
        const uint32_t label = code.NewLabel();
        EXPECT_TRUE(Ok(EmitJumpToLabel(emitter, label)));
        Move(File::General, 20, 0xDEADBEE4, 8); // a number of the program, as the next one
        EXPECT_TRUE(Ok(code.MarkLabel(label)));
        Move(File::General, kOwn, kOwnNumber, 8, loadsDistance ? label : kNoLabel);
        Move(File::Architecture, kTime, 0xDEADBEE4, 1);
    }

    // The registers of the record at the end.
    std::vector<std::array<uint32_t, 8>> Run(const SShaderProfilingInfo& profiling)
    {
        EXPECT_TRUE(Ok(FinishCode(emitter, {.profiling = &profiling})));
        constexpr uint32_t kPadding = 512;
        const auto* bytes = static_cast<const uint8_t*>(code.Bytes().Flatten());
        TestTools::NativeThread thread({bytes, code.Bytes().Size()},
                                       static_cast<TestTools::Family>(platform.renderCore));
        thread.SetRegister(kGroup, std::array<uint32_t, 8>{90, 91, 92, 93, 94, 95, 96, 97});
        thread.RunTo(code.Bytes().Size() - kPadding);
        if (!code.LoadsDistances()) { // which take the number's place
            EXPECT_THAT(thread.Register(kOwn), testing::Each(kOwnNumber));
        }
        return {thread.Register(kRecord), thread.Register(kRecord + 1), thread.Register(kRecord + 2)};
    }

private:
    static constexpr auto kTime = static_cast<uint32_t>(OXA::ArchitectureRegister::TimeCounter);

    void Move(File file, uint32_t reg, uint32_t value, uint32_t channels, uint32_t label = kNoLabel)
    {
        CNativeEncoder& move = emitter.Encoder(AccessMode::Align1);
        move.ResetToNop();
        move.SetOpcode(NativeOpcode::Move);
        move.SetExecSize(channels);
        move.SetMaskControl(MaskControl::AllChannels);
        move.SetDestination(file, reg, 0, NativeType::U32);
        move.SetSourceImmediate(0, value, ImmediateType::U32);
        EXPECT_TRUE(Ok(emitter.AppendNativeInstruction(move.Instruction(), {label})));
    }
};

// The code of the kernel: 0..2 name the registers, 3 starts the measured part, 4 jumps over 5, and 7 ends it.
TEST(CounterMarks, CountersFillTheRecord)
{
    for (const RenderCoreFamily family : TestTools::kFamilies) {
        SShaderProfilingInfo profiling{};
        profiling.mode = ProfilingMode::CountersMarked;
        const std::pair<uint32_t, uint32_t> counters[] = {{5, 256}, {6, 256}, {6, 1},  {2, 256},
                                                          {7, 256}, {4, 16},  {6, 32}, {3, 64},
                                                          {3, 3},   {5, 1},   {6, 256}};
        for (const auto& [position, kind] : counters) {
            profiling.positions[profiling.counterCount] = position;
            profiling.counterKinds[profiling.counterCount++] = kind;
        }
        // 16 bits each: only what runs, lies in the part and has a known kind. Time counts instructions.
        const std::vector<std::array<uint32_t, 8>> plain = MeasuredKernel(family).Run(profiling);
        EXPECT_THAT(plain[0], ElementsAre(0, 0, 0, 1 << 16, 11, 91 << 16, 96 | 97 << 16, 0));
        EXPECT_THAT(plain[1], ElementsAre(1, 0, 0, 0, 0, 0, 0, 0));

        // The time counts on from the one in the header.
        profiling.mode = ProfilingMode::AccumulatedMarked;
        const std::vector<std::array<uint32_t, 8>> sums = MeasuredKernel(family).Run(profiling);
        EXPECT_THAT(sums[0], ElementsAre(0, 13, 0, 0, 0, 1, 11, 0));
        EXPECT_THAT(sums[1], ElementsAre(0, 91, 96, 97, 0, 0, 1, 0));

        // The distance in a register counts from the move that loads it to the branch behind that.
        EXPECT_THAT(MeasuredKernel(family, true).Run(profiling), testing::Each(testing::Each(0u)));

        profiling.mode = ProfilingMode::Counters;
        EXPECT_THAT(MeasuredKernel(family).Run(profiling)[0], testing::Each(0xDEADBEE0));
    }
}

} // namespace
} // namespace OXA
