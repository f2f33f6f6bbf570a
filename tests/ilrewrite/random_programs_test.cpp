// Whatever a rewrite does to a program, the program does what it did.
#include "ilrewrite/ordered_accesses.h"
#include "ilrewrite/program_structure.h"
#include "ilrewrite/rewrites.h"
#include "shared/il_interpreter.h"
#include "shared/il_text.h"
#include "shared/random_il.h"
#include "shared/test_shader.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::Behaviour;
using TestTools::TestShader;
using TestTools::TextOfFunctions;

struct Rewrite
{
    const char* name;
    ErrorCode (*run)(CShader& shader);
};
const Rewrite kRewrites[] = {
    {"split only", [](CShader&) { return ErrorCode::Success; }},
    {"structured returns", [](CShader& shader) { return StructureReturns(*shader.program); }},
    {"repeat loops", [](CShader& shader) { return ConvertRepeatLoops(*shader.program); }},
    {"switches", [](CShader& shader) { return LowerSwitches(*shader.program); }},
    {"short sequences",
     [](CShader& shader) {
         return PeepholeOptimizeIL(*shader.program, shader.controls, shader.needsPrecise);
     }},
    {"constants",
     [](CShader& shader) {
         bool changed;
         return PropagateILConstants(*shader.program, true, changed);
     }},
    {"conditions only",
     [](CShader& shader) {
         bool changed;
         return PropagateILConstants(*shader.program, false, changed);
     }},
    {"arrays", [](CShader& shader) { return ScalarizeConstantIndexedTemps(*shader.program); }},
    {"indexed registers", [](CShader& shader) { return RefineIndexedRegisters(*shader.program, true); }},
};

TEST(RandomPrograms, DoTheSameAfterEachRewrite)
{
    for (uint32_t seed = 1; seed <= 45; ++seed) {
        for (const Rewrite& rewrite : kRewrites) {
            SCOPED_TRACE(rewrite.name);
            const RefPtr<TestShader> shader = TestShader::Create();
            SShaderILState& program = *shader->program;
            TestTools::WriteRandomProgram(program, seed, {.depth = seed % 3});
            ASSERT_EQ(shader->PrepareStage(), ErrorCode::Success);
            shader->FillControls();
            std::string before[2];
            for (uint32_t inputs = 0; inputs < 2; ++inputs)
                before[inputs] = Behaviour(program, inputs);
            ASSERT_EQ(SplitFunctions(*shader), ErrorCode::Success);
            const std::string old = TextOfFunctions(program);
            ASSERT_EQ(rewrite.run(*shader), ErrorCode::Success);
            for (uint32_t inputs = 0; inputs < 2; ++inputs)
                ASSERT_EQ(Behaviour(program, inputs), before[inputs]) << "seed " << seed << "\n"
                                                                      << old << "---- became\n"
                                                                      << TextOfFunctions(program);
        }
    }
}

} // namespace
} // namespace OXA
