#include "native/function_jumps.h"

#include "native/code.h"
#include "shared/emission.h"
#include "shared/kernel/targets.h"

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

} // namespace
} // namespace OXA
