/*
 * Checks when a compiler object can be created, and what becomes of small indexed arrays in a
 * shader. The first two tests look mainly at whether CShaderCompiler::Create returns an object,
 * once for pairs of family and product and once for binding table layouts on one fixed platform.
 * The last one declares arrays in a test shader, runs PromoteIndexedTempArrays on it and compares
 * the counts that the declaration then reports.
 */
#include "device/compiler.h"

#include "il/declarations_indexed_temp.h"
#include "ilrewrite/small_arrays.h"
#include "shared/test_shader.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using enum COMPILER_CLIENT_TYPE;

// Takes the family as a plain number so that the cases can also ask for ones that should be
// refused.
PLATFORM_STR Platform(uint32_t family, ProductFamily product)
{
    PLATFORM_STR platform = {};
    platform.renderCore = static_cast<RenderCoreFamily>(family);
    platform.product = product;
    return platform;
}
const PLATFORM_STR kFamA = Platform(9, ProductFamily::Product13);

TEST(CompilerObject, ExistsForHardwareThatItKnows)
{
    struct Case
    {
        uint32_t family;
        ProductFamily product;
        bool exists;
    };
    // 8 and 13 lie just outside the accepted run from 9 to 12. The last case has a good family, so
    // its product alone must cause the refusal.
    for (const Case& c : {Case{9, ProductFamily::Product13, true},
                          {10, ProductFamily::KRT, true},
                          {11, ProductFamily::NEB, true},
                          {12, ProductFamily::Product19, true},
                          {0x7ffffffe, ProductFamily::Next, true},
                          {8, ProductFamily::Product13, false},
                          {13, ProductFamily::Product19, false},
                          {9, ProductFamily{99}, false}}) {
        const auto compiler = CShaderCompiler::Create(OpenGL, Platform(c.family, c.product), {}, nullptr);
        EXPECT_EQ(static_cast<bool>(compiler), c.exists) << c.family;
        if (compiler) {
            EXPECT_EQ(compiler->hardware.generalRegisters, 128u);
        }
    }
}

TEST(CompilerObject, RefusesLayoutsWhoseRangesDoNotFit)
{
    // Writes words by their index straight into the stage's record and leaves the others zero. The
    // indices therefore depend on the layout of that structure.
    const auto isAccepted = [](SHADER_TYPE stage,
                               std::initializer_list<std::pair<uint32_t, uint32_t>> words) {
        SBindingTableLayout layout = {};
        auto* const record = reinterpret_cast<uint32_t*>(&layout.stages[static_cast<uint32_t>(stage)]);
        for (const auto& [word, value] : words)
            record[word] = value;
        return static_cast<bool>(CShaderCompiler::Create(OpenGL, kFamA, {}, &layout));
    };
    EXPECT_TRUE(isAccepted(SHADER_TYPE::Vertex, {}));
    // Here 7 + 2 just reaches 9, while 7 + 3 = 10 in the compute case below is too much. In the
    // case that overflows, -16 + 32 wraps to 16, which a plain comparison with the end would let
    // through.
    EXPECT_TRUE(isAccepted(SHADER_TYPE::Vertex, {{1, 7}, {2, 9}, {23, 2}, {24, 1}}));
    EXPECT_FALSE(isAccepted(SHADER_TYPE::Vertex, {{1, 8}, {2, 7}}));
    EXPECT_FALSE(isAccepted(SHADER_TYPE::Compute, {{1, 7}, {2, 9}, {23, 3}}));
    EXPECT_FALSE(isAccepted(SHADER_TYPE::Pixel, {{2, 9}, {24, 10}}));
    EXPECT_FALSE(isAccepted(SHADER_TYPE::Vertex, {{1, -16u}, {2, -8u}, {23, 32}})); // the sum overflows
    for (uint32_t first : {4, 6, 13, 15})
        EXPECT_FALSE(isAccepted(SHADER_TYPE::Hull, {{first, 1}})) << first;
}

TEST(SmallArrays, StayInRegisters)
{
    const auto promoted = [](RenderCoreFamily family, uint32_t arrays, uint32_t size, bool hasIndexedWrites) {
        const auto shader = TestTools::TestShader::Create({.family = family});
        CShaderIndexedTempDecl& declaration = *shader->program->indexedTemporaries;
        for (uint32_t array = 0; array < arrays; ++array) {
            declaration.Declare(array);
            declaration.SetArraySize(array, size);
            declaration.AddChannelMask(array, SHADER_MASK::X);
            if (hasIndexedWrites)
                declaration.SetKindFlag(array);
        }
        PromoteIndexedTempArrays(*shader->compiler, *shader);
        return std::vector<uint32_t>{declaration.GetMarkedCount(0), declaration.GetMarkedCount(1),
                                     declaration.GetMarkedCount(2), declaration.GetMarkedCount(3)};
    };
    using Counts = std::vector<uint32_t>;
    // Indexed writes make the difference on FamA, where the first two counts drop to zero, but not
    // on FamC. The last count is 3 in all of these cases.
    EXPECT_EQ(promoted(RenderCoreFamily::FamA, 4, 12, false), (Counts{3, 1, 0, 3}));
    EXPECT_EQ(promoted(RenderCoreFamily::FamA, 4, 12, true), (Counts{0, 0, 0, 3}));
    EXPECT_EQ(promoted(RenderCoreFamily::FamC, 4, 12, true), (Counts{3, 1, 0, 3}));
}

} // namespace
} // namespace OXA
