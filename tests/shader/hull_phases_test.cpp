/*
 * Builds a hull shader from one control point phase and some fork phases, lets PreparePhases
 * combine them, and compares the instruction counts of the fork programs that come out. Prepare
 * does the building, and the test gives the phases as lengths and output registers. The length of
 * the control point phase decides whether the fork phases are spread over several programs.
 */
#include "shader/hull_shader.h"

#include "shared/test_shader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace OXA {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using Kind = SHullPhase::Kind;

struct Phase
{
    uint32_t instructions;
    uint32_t reg; // that it writes
    uint32_t instances = 1;
};

// How long the programs are that the kernel gets for the patch.
std::vector<uint32_t> Prepare(uint32_t forPoints, const std::vector<Phase>& phases)
{
    const RefPtr<CShaderCompiler> compiler =
        TestTools::TestShader::CreateCompiler({.client = COMPILER_CLIENT_TYPE::Direct3D10});
    const RefPtr<CHullShader> shader = CHullShader::Create(compiler.Get(), {}, SHADER_VERSION_TYPE::V4);
    shader->properties->outputControlPoints = 3;
    const auto add = [&](Kind kind, const Phase& phase) {
        EXPECT_TRUE(Ok(shader->BeginPhase(kind)));
        shader->CurrentPhase()->instances = phase.instances;
        // Only a phase with other than one instance is marked as reading its instance number.
        shader->CurrentPhase()->readsInstance = phase.instances != 1;
        shader->DeclareInput(0, SHADER_USAGE::None, SHADER_MASK::XYZW);
        shader->DeclareOutput(phase.reg, SHADER_USAGE::None, SHADER_MASK::XYZW);
        for (uint32_t i = 0; i < phase.instructions; ++i) {
            CShaderInstruction il;
            il.SetHeader(ILOpcode::Move);
            il.SetDestinationRegister(0, {ILRegister::Output, phase.reg});
            il.SetSourceRegister(0, {ILRegister::Input, 0});
            EXPECT_TRUE(Ok(shader->AddInstruction(il)));
        }
    };
    add(Kind::ControlPoints, {forPoints, 0});
    for (const Phase& phase : phases)
        add(Kind::Fork, phase);
    EXPECT_TRUE(Ok(shader->PreparePhases()));
    std::vector<uint32_t> lengths;
    for (const RefPtr<CHullPhase>& program : shader->properties->programs)
        if (program->kind == Kind::Fork)
            lengths.push_back(program->instructions);
    return lengths;
}

TEST(HullPhases, BecomeFewProgramsOfAboutTheSameLength)
{
    constexpr uint32_t kOneThread = 10, kSeveralThreads = 100; // instructions for the control points
    // Everything lands in one program: 20 + 40 + 3 * 30 = 150, as the last phase counts once for
    // each of its instances.
    EXPECT_THAT(Prepare(kOneThread, {{20, 0}, {40, 1}, {30, 2, 3}}), ElementsAre(150));
    // 20 and 25 are joined to 45, while 50 and 60 stay alone.
    EXPECT_THAT(Prepare(kSeveralThreads, {{20, 0}, {25, 1}, {50, 2}, {60, 3}}), ElementsAre(45, 50, 60));
    EXPECT_THAT(Prepare(kSeveralThreads, {{15, 0}, {60, 1}}), ElementsAre(75)); // not worth a thread
    // The phases of 20 and 24 both write register 0 and share a program of 44, where the case
    // above joined 20 with 25.
    EXPECT_THAT(Prepare(kSeveralThreads, {{20, 0}, {25, 1}, {60, 2}, {24, 0}}), ElementsAre(44, 25, 60));
    std::vector<Phase> many;
    for (uint32_t reg = 0; reg < 20; ++reg)
        many.push_back({30, reg});
    // Twenty phases with a register each don't get a program each.
    EXPECT_EQ(Prepare(kSeveralThreads, many).size(), 16u); // threads of a patch
}

} // namespace
} // namespace OXA
