// Programs in which something is wrong: they are refused, or become something that ends.
#include "shared/environment.h"
#include "shared/il_text.h"
#include "shared/random_il.h"
#include "shared/test_shader.h"

#include <gtest/gtest.h>

#include <iterator>

namespace OXA {
namespace {

using TestTools::TestShader;
using TestTools::TestShaderSetup;

class Damage
{
public:
    explicit Damage(uint32_t seed) : random_(seed) {}

    uint32_t Below(uint32_t limit) { return static_cast<uint32_t>(random_() % limit); }
    template <class Value, size_t count>
    Value OneOf(const Value (&values)[count])
    {
        return values[Below(count)];
    }

    // Leaves instructions out, repeats others, and changes some.
    void Copy(const CShaderInstructionList& from, CShaderInstructionList& to, SHADER_VERSION_TYPE version)
    {
        const uint32_t count = from.GetInstructionCount();
        for (uint32_t i = 0; i < count; ++i) {
            CShaderInstruction il;
            ASSERT_EQ(il.CopyInstruction(*from.GetInstruction(Below(1500) ? i : Below(count))),
                      ErrorCode::Success);
            if (Below(120) == 0)
                Change(il);
            if (Below(2500) != 0 && Ok(il.Compile(version))) {
                EXPECT_EQ(to.AddInstruction(il), ErrorCode::Success);
            }
        }
    }

private:
    void Change(CShaderInstruction& il)
    {
        SShaderSourceRegisterToken& source = il.GetSourceRegister(Below(3));
        SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
        const uint32_t number = Below(3) ? Below(40) : static_cast<uint32_t>(random_());
        switch (Below(7)) {
        case 0:
            il.GetHeader().opcode = static_cast<ILOpcode>(Below(608));
            break;
        case 1:
            source.kind = static_cast<ILRegister>(Below(12));
            break;
        case 2:
            source.number = number;
            break;
        case 3:
            source.hasIndirect = Below(2);
            source.hasIndirectOffset = Below(2);
            source.hasAccess = Below(2);
            break;
        case 4:
            destination.kind = static_cast<ILRegister>(Below(12));
            break;
        case 5:
            destination.number = number;
            break;
        default:
            il.SetSourceImmediateValue(Below(3), Below(kChannelCount), &number);
        }
    }

    std::mt19937 random_;
};

TEST(DamagedPrograms, AreRefusedOrPrepared)
{
    using enum COMPILER_CLIENT_TYPE;
    constexpr COMPILER_CLIENT_TYPE kClients[] = {Direct3D9, Direct3D10, Direct3D12, OpenGL, OpenCL};
    constexpr SHADER_TYPE kStages[] = {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel, SHADER_TYPE::Compute};
    constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamA, RenderCoreFamily::FamD};
    const uint32_t first = TestTools::NumberFrom("FIRST", 0), count = TestTools::NumberFrom("PROGRAMS", 200);
    uint32_t prepared = 0;
    for (uint32_t seed = first; seed < first + count; ++seed) {
        Damage damage(seed);
        const RefPtr<TestShader> shader = TestShader::Create({.stage = damage.OneOf(kStages),
                                                              .client = damage.OneOf(kClients),
                                                              .family = damage.OneOf(kFamilies)});
        SShaderILState& program = *shader->program;
        TestTools::WriteRandomProgram(program, seed, {.depth = 1 + seed % 3});
        for (uint32_t buffer = 0; buffer < 4; ++buffer)
            program.DeclareConstantBuffer(buffer);
        const RefPtr<CShaderInstructionList> whole =
            std::exchange(program.mainProgram, CShaderInstructionList::Create(program.version));
        damage.Copy(*whole, *program.mainProgram, program.version);

        using enum CompileControl;
        const struct
        {
            CompileControl control;
            uint32_t value;
        } controls[] = {{PredicationLimit, 20 * damage.Below(2)},
                        {PartialUnrollFactor, 1 + damage.Below(3)},
                        {PushRawLoads, damage.Below(2)},
                        {FoldConstantPointers, 1},
                        {LowerPrecisionOpcodes, 1},
                        {PushConstants, 1}};
        for (const auto& [control, value] : controls)
            EXPECT_EQ(shader->SetCompileControl(static_cast<uint32_t>(control), value), ErrorCode::Success);
        prepared += Ok(shader->compiler->PrepareShader(*shader));
    }
    EXPECT_GT(prepared, count / 3);
    EXPECT_LT(prepared, count);
}

} // namespace
} // namespace OXA
