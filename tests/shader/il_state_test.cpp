/*
 * Declares registers, buffers and shared memory on a shader state and checks what the state
 * records about them. MakeState gives a state with its stage declarations, which the tests for
 * inputs, outputs, shared memory and operands build on. The last test resolves operands to
 * register numbers, which depends on the shader version and on the ranges declared before.
 */
#include "shader/il_state.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

// The 34 inputs and 34 outputs are the limits that the test of indexed ranges counts with. A
// failed creation is reported here, but the state is still returned.
RefPtr<SShaderILState> MakeState(SHADER_VERSION_TYPE version = SHADER_VERSION_TYPE::V4)
{
    RefPtr<SShaderILState> state = SShaderILState::Create(version, {});
    EXPECT_TRUE(state && Ok(state->CreateStageDeclarations(34, 34)));
    return state;
}

TEST(ShaderILState, HasRoomForTheConstantBuffersOfTheLayout)
{
    struct Case
    {
        bool hasLayout;
        uint32_t first, last, registers;
    };
    // Without a layout there are 16 registers, whatever the range says. With one, both ends count:
    // 8 to 23 makes 16 and 0 to 3 makes 4. A range that ends before it starts makes 0, and one
    // without an end is cut to kBindingTableEnd, where last - first + 1 would wrap around to 0.
    for (const Case& c : {Case{false, 0, 0, 16},
                          {true, 8, 23, 16},
                          {true, 0, 3, 4},
                          {true, 5, 2, 0},
                          {true, 0, 0xFFFFFFFF, kBindingTableEnd}}) {
        SShaderInputDescriptor bindings{.hasLayout = c.hasLayout};
        bindings.layout.firstConstantBuffer = c.first;
        bindings.layout.lastConstantBuffer = c.last;
        const auto state = SShaderILState::Create(SHADER_VERSION_TYPE::V4, bindings);
        EXPECT_EQ(state->constantBuffers->GetMaxRegisters(), c.registers) << c.first << " to " << c.last;
    }
}

TEST(ShaderILState, NotesWhatSpecialInputsAndOutputsThereAre)
{
    const auto state = MakeState();
    state->DeclareInput(2, SHADER_USAGE::InstanceID, SHADER_MASK::Y);
    state->DeclareInput(3, SHADER_USAGE::InstanceID, SHADER_MASK::X);
    EXPECT_TRUE(state->instanceId.isDeclared);
    EXPECT_EQ(state->instanceId.reg, 2u); // the first one counts
    EXPECT_EQ(state->instanceId.channels, SHADER_MASK::Y);
    EXPECT_FALSE(state->vertexId.isDeclared);

    state->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
    EXPECT_FALSE(state->hasClipOutputs);
    state->DeclareOutput(2, SHADER_USAGE::ClipDistance, SHADER_MASK::X | SHADER_MASK::Y);
    // Clip and cull distances may share a register, so the channels have to be told apart by usage
    // and not by register.
    state->DeclareOutput(2, SHADER_USAGE::CullDistance, SHADER_MASK::Z);
    state->DeclareOutput(5, SHADER_USAGE::ClipDistance, SHADER_MASK::W);
    EXPECT_TRUE(state->hasClipOutputs);

    state->CompressDeclarations();
    EXPECT_TRUE(state->declaresClipOutputs);
    // The channels of registers 2 and 5 are merged into one mask: X and Y from the first and W
    // from the second give 0b1011.
    EXPECT_EQ(state->clipDistanceChannels, 0b1011u);
    EXPECT_EQ(state->cullDistanceChannels, 0b0100u);
    // Packing closes the gaps between declared outputs: 0, 2 and 5 become 0, 1 and 2. Output 1
    // isn't declared and stays at 0, so a 0 alone doesn't tell that an output exists.
    EXPECT_EQ(state->packedOutputs[0], 0);
    EXPECT_EQ(state->packedOutputs[1], 0);
    EXPECT_EQ(state->packedOutputs[2], 1);
    EXPECT_EQ(state->packedOutputs[5], 2);
}

TEST(ShaderILState, IndexedRangesEndWithTheDeclaration)
{
    const auto state = MakeState();
    state->DeclareIndexedInputs(1, 3);
    // This range overlaps the first one in register 3 and runs far past the last register.
    // Registers 1 to 33 remain, each counted once, which makes 33.
    state->DeclareIndexedInputs(3, 0xFFFFFFFF);
    EXPECT_EQ(state->inputs->GetNumIndexedInputRegisters(), 33u);
    EXPECT_FALSE(state->inputs->IsIndexed(0));
    EXPECT_TRUE(state->inputs->IsIndexed(33));
}

TEST(ShaderILState, SharedMemoryIsDeclaredOnceInWholeDwords)
{
    const auto state = MakeState();
    // 6 bytes aren't whole dwords, so nothing is declared and the number stays free for the next
    // call.
    state->DeclareSharedMemory(0, 6);
    EXPECT_FALSE(state->sharedMemory->IsDeclared(0));
    state->DeclareSharedMemory(0, 8);
    // The second valid declaration is ignored, so the size stays at 8.
    state->DeclareSharedMemory(0, 16);
    EXPECT_EQ(state->sharedMemory->GetResourceStride(0), 8u);
}

// With register spaces, an operand names a register within the range that its declaration binds.
TEST(ShaderILState, FindsTheRegisterBehindAnOperand)
{
    struct Case
    {
        SHADER_VERSION_TYPE version;
        SResourceOperand operand;
        bool found;
        uint32_t number;
    };
    using enum ILRegister;
    // V4 takes the operand's number as the register, declared or not. V5 looks up the declaration
    // by number and then wants an element within its range: for 10 to 19, both 10 and 19 are
    // found, while 9 and 20 are refused. Without an element, only the operand whose flag is set
    // resolves, to the start of the range.
    for (const Case& c : {
             Case{SHADER_VERSION_TYPE::V4, {Resource, 7, false, {}}, true, 7},
             {SHADER_VERSION_TYPE::V5, {Resource, 7, false, {}}, false, 0}, // not declared
             {SHADER_VERSION_TYPE::V5, {Resource, 1, false, 10}, true, 10},
             {SHADER_VERSION_TYPE::V5, {Resource, 1, false, 19}, true, 19},
             {SHADER_VERSION_TYPE::V5, {Resource, 1, false, 20}, false, 0},
             {SHADER_VERSION_TYPE::V5, {Resource, 1, false, 9}, false, 0},
             {SHADER_VERSION_TYPE::V5, {Resource, 1, false, {}}, false, 0},
             {SHADER_VERSION_TYPE::V5, {Resource, 1, true, {}}, true, 10},
             {SHADER_VERSION_TYPE::V5, {Resource, 2, false, 0xFFFFFFF0}, true, 0xFFFFFFF0}, // unbounded
             {SHADER_VERSION_TYPE::V5, {Temporary, 1, true, {}}, false, 0},
         }) {
        SCOPED_TRACE(testing::Message() << static_cast<uint32_t>(c.operand.kind) << " " << c.operand.number
                                        << " " << c.operand.element.value_or(0));
        const auto state = MakeState(c.version);
        const SRegisterRange range = {10, 19, 3};
        const SRegisterRange unbounded = {0, 0xFFFFFFFF, 0};
        state->DeclareResource(1, SResourceProperties::Raw(), &range);
        state->DeclareResource(2, SResourceProperties::Structured(16), &unbounded);
        SRegisterBinding binding;
        ASSERT_EQ(Ok(state->ResolveBinding({}, c.operand, binding)), c.found);
        // The number is compared only after success, as a refused operand has no register to
        // compare.
        if (c.found) {
            EXPECT_EQ(binding.number, c.number);
            EXPECT_EQ(binding.use, SRegisterBinding::Use::Ordinary);
        }
    }

    SShaderInputDescriptor bindings{.hasLayout = true};
    bindings.layout.immediateConstantSlot = 14;
    SRegisterBinding binding;
    // Slot 14 is never declared as a constant buffer here. The layout alone makes it the one with
    // the driver's constants.
    EXPECT_TRUE(Ok(MakeState()->ResolveBinding(bindings, {ConstantBuffer, 14, false, {}}, binding)));
    EXPECT_EQ(binding.use, SRegisterBinding::Use::DriverConstants);
}

} // namespace
} // namespace OXA
