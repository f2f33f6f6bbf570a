// Operations that change nothing take no instruction.
#include "frontend/pixel_client.h"
#include "frontend/vertex_client.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::PixelClient;
using TestTools::VertexClient;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

template <class Client>
std::vector<TestTools::Instruction> InstructionsOf(const Client& client, std::span<const uint8_t> kernel)
{
    return TestTools::DecodeAll(kernel, static_cast<TestTools::Family>(client.family));
}

TEST(IdleOperations, TakeNoInstructionForPixels)
{
    // c0 is the same for all pixels, so r0.x is too. The check with LaneRead rests on that.
    const std::string color = "MoveFloat r0.x = -c0.x\n", write = "Move o2 = r0.xxxx\n";
    for (const RenderCoreFamily family : TestTools::kFamilies) {
        // Each call compiles the program with a new client and returns the instructions of kernel
        // 0, the only one asked for. With firstColor 2 just o2 is declared, with 0 it's o0 to o2.
        // A failed compile is an EXPECT, since an ASSERT can't leave a lambda that returns a
        // value.
        const auto kernelOf = [&](const std::string& program, uint32_t firstColor) {
            PixelClient client(family);
            client.program->DeclareConstantRegister(0);
            client.program->DeclareTemporaryRegisters(1);
            for (uint32_t i = firstColor; i < 3; ++i)
                client.program->DeclareOutput(i, Usage::Color, i, Mask::XYZW);
            client.Write(program);
            EXPECT_TRUE(client.Compile(nullptr, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::Simd8Only));
            return InstructionsOf(client, client.Kernel(0));
        };
        const size_t plain = kernelOf(color + write, 2).size();
        // Lane 3 holds the same r0.x as the other lanes, so reading it must cost nothing over the
        // plain program.
        EXPECT_EQ(kernelOf(color + "LaneRead r0.x = r0.x, 3\n" + write, 2).size(), plain) << "all have it";
        // o1 and o2 get values, while o0 is declared but not written: two sends, not three.
        EXPECT_EQ(std::ranges::count_if(kernelOf(color + write + "Move o1 = c0", 0),
                                        &TestTools::Instruction::IsSend),
                  2)
            << "a colour that nothing computes";
    }
}

// Nobody reads what was there.
TEST(IdleOperations, TakeNoInstructionForVertices)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
        SCOPED_TRACE(static_cast<int>(family));
        std::vector<size_t> lengths;
        // The second program also puts the old value into r0.x, which the Move to o0 doesn't read.
        for (const char* atomic : {"AtomicAdd u0 = 4, 1\n", "AtomicReturnAdd r0.x, u0 = 4, 1\n"}) {
            VertexClient client(family);
            client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
            client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegisters(1);
            client.program->DeclareUAVRaw(0, false);
            client.Write(std::string(atomic) + "Move o0 = v0");
            // The kernel is read through output->core next, so a failed compile has to end the
            // test here.
            ASSERT_TRUE(client.Compile());
            const auto& core = *client.output->core;
            const std::span code(static_cast<const uint8_t*>(core.kernel), core.kernelBytes);
            lengths.push_back(InstructionsOf(client, code).size());
        }
        // Just the number of instructions is compared, not what they are.
        EXPECT_EQ(lengths[0], lengths[1]);
    }
}

} // namespace
} // namespace OXA
