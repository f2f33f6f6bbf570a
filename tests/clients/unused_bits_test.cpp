// Bits of the exported records that have no name. The compiler has marks of its own there.
#include "frontend/compute_client.h"
#include "frontend/kernel_client.h"

namespace OXA::TestTools {
namespace {

constexpr uint32_t kItems = 16;

// Parses into a program that serves only as a source, so that the bits can be set in each header
// before the client gets the instruction. The way to add one is passed in because kernels and
// shaders take different arguments.
template <class Client, class AddInstruction>
void WriteWithUnusedBits(Client& client, AddInstruction add)
{
    const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    // Odd lanes set 2 and call the subroutine, which makes it 7; even lanes keep 1. This has a
    // branch, a call and a label pass through with the bits set.
    ParseIL("Move r0.x = 1\nAnd r1.x = v0.x, 1\nIf.NonZero r1.x\nMove r0.x = 2\nCall #0\nEndIf\n"
            "ShiftLeft r1.x = v0.x, 2\nStoreRaw u0.x = r1.x, r0.x\nReturn\n"
            "Label #0\nAddInt r0.x = r0.x, 5\nReturn",
            *program);
    for (uint32_t i = 0; i < program->GetInstructionCount(); ++i) {
        program->GetInstruction(i)->GetHeader().reserved = 31;
        ASSERT_TRUE(Ok(add(*program->GetInstruction(i))));
    }
    client.Buffer(0) = Surface::Zeros(4 * kItems);
}

template <class Client>
void ExpectLanesOfTheirOwn(Client& client)
{
    client.mayCopyUndefined = true;
    client.Run({1, 1, 1});
    // Lane 3 has 1 + 1 * 6 = 7 and lane 4 has 1. A branch or call taken by the wrong lanes would
    // change one of these.
    for (uint32_t i = 0; i < kItems; ++i)
        EXPECT_EQ(client.Buffer(0).Dword(i), 1 + i % 2 * 6) << i;
}

TEST(UnusedBits, OfInstructionsMeanNothing)
{
    for (const RenderCoreFamily family : kFamilies) {
        KernelClient kernel(family);
        kernel.DeclareItems(kItems);
        kernel.kernel->DeclareTemporaryRegisters(2);
        WriteWithUnusedBits(kernel,
                            [&](CShaderInstruction& il) { return kernel.kernel->AddInstruction(il, 0, 0); });
        ASSERT_TRUE(Ok(kernel.Compile()));
        kernel.groupSize = {kItems, 1, 1};
        ExpectLanesOfTheirOwn(kernel);

        // The shader has to declare u0 itself, with the same program and the same results
        // expected.
        ComputeClient shader(family, {kItems, 1, 1});
        shader.DeclareInput(0, SHADER_USAGE::ThreadID);
        shader.program->DeclareTemporaryRegisters(2);
        shader.program->DeclareUAVRaw(0, false);
        WriteWithUnusedBits(shader,
                            [&](CShaderInstruction& il) { return shader.program->AddInstruction(il); });
        ASSERT_TRUE(shader.Compile());
        ExpectLanesOfTheirOwn(shader);
    }
}

} // namespace
} // namespace OXA::TestTools
